// The end of the image network, whose graph makes a coarse plane of gains: here they are applied to the
// client's image. Its buffers have the fixed sizes of kernels/image_gain.h:
//
//        inputs                    outputs
//   0    that of the graph         the graph's gains, which become those for luma
//   1    the image                 the resulting image
//   2    two tables of factors     the gains for chroma
#pragma once
#include <span>

#include "include/tarsine_nn_graph.h"

// 0 where the buffers will do. Else what a graph says of such buffers: -1 for too few, 6 for one that is too
// small.
int check_image_buffers(std::span<tarsine_nn_tensordef const> inputs,
                        std::span<tarsine_nn_tensordef const> outputs);

// Fills all three outputs, and describes the last two. The buffers must have passed the check.
void finish_image(std::span<tarsine_nn_tensordef const> inputs, std::span<tarsine_nn_tensordef> outputs);
