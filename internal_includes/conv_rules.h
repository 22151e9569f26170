// What rules for several kinds of convolutions make. The operands have the names "Activations", "Weights" and
// "Stride".
#pragma once
#include "include/rule_families.h"

namespace rules {

// Whether the image has every pixel that the filter sees. The loop in real numbers does without the others.
Cond covered(Ref const& image);

// Whether VTCM has room for what the layer reads and writes there, and for each change of layout before it.
Cond fits_matrix_unit();

// The image with the padding of a "same" convolution.
Tree padded_to_same();

// The image as the matrix unit reads it with stride 2: for each slice of channels, one of every phase that
// the filter needs.
Tree image_in_phases();

// An op of the matrix unit, for which image, weights and scales move into VTCM. Its result stays there.
Tree on_matrix_unit(std::string_view op, Tree image, Tree scales, Trees const& further = {});

}  // namespace rules
