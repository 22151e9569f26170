#include "platform/user_dma.h"

#include <cstring>
#include <vector>

#include "platform/testing.h"

constexpr uint32_t two_dimensional = 1;  // as a descriptor's type

static void move_rows(user_dma_descriptor_2d const& d) {
  auto src = static_cast<char const*>(d.src);
  auto dst = static_cast<char*>(d.dst);
  for (uint32_t row = 0; row < d.roiheight; ++row, src += d.srcstride, dst += d.dststride) {
    std::memmove(dst, src, d.roiwidth);
  }
}

static void complete(user_dma_descriptor* chain) {
  for (auto* d = chain; d; d = d->next) {
    if (d->type() == two_dimensional) {
      move_rows(static_cast<user_dma_descriptor_2d const&>(*d));
    } else {
      std::memmove(d->dst, d->src, d->length());
    }
    d->control.store(d->control.load(std::memory_order_relaxed) | user_dma_descriptor::done,
                     std::memory_order_release);
  }
}

static constinit std::atomic<bool> held{false};
static thread_local std::vector<user_dma_descriptor*> waiting;

platform::slow_transfers::slow_transfers() { held = true; }
platform::slow_transfers::~slow_transfers() { held = false; }

void user_dma_start(user_dma_descriptor* chain) {
  if (held)
    waiting.push_back(chain);
  else
    complete(chain);
}
void user_dma_link(user_dma_descriptor*, user_dma_descriptor* chain) { user_dma_start(chain); }

uint32_t user_dma_poll() {
  if (!waiting.empty()) {
    user_dma_descriptor* const oldest = waiting.front();
    waiting.erase(waiting.begin());
    complete(oldest);
  }
  return 0;
}
uint32_t user_dma_wait() {
  while (!waiting.empty()) user_dma_poll();
  return 0;
}
