/*
 * Counts votes for the matrix unit and delays switching it off, so that runs in quick succession
 * find it powered. Requests are handled under one lock; the first vote switches the unit on, and
 * the last one to go only signals a thread, which switches it off after a quiet period. The thread
 * is started by whichever request finds it not running. When the last client leaves, it is told to
 * end and is joined, and the unit goes off at once if no vote is left.
 */
#include "src/os_drel/nn_rsrc_perf.h"

#include <mutex>

#include "include/log.h"
#include "include/nn_sync.h"
#include "include/os_drel.h"
#include "platform/vek.h"

int kro_power_set(void* client, bool enable) {
  VEK_power_request request;
  request.type = VEK_power_request::matrix_unit;
  request.enable = enable;
  return VEK_power_set(client, &request);
}

namespace {

enum signal_bits : uint32_t { voted_on = 1, last_vote_gone = 2, leave = 8, any_signal = 0xF };
constexpr uint64_t HYSTERESIS_USEC = 300'000, UNLIMITED = 3752996400000000;
constexpr size_t STACK_BYTES = 8192;
constexpr int SHOULD_BE_ON = 26;

// Votes under its own address.
class Voter {
 public:
  int request(VoterRequest r) {
    std::lock_guard guard(lock_);
    // A failed start does not fail the request. The next request tries again, and until then
    // vote_off switches the unit off without delay.
    if (!running_) running_ = start() == 0;
    switch (r) {
      case VoterRequest::vote_on:
        return vote_on();
      case VoterRequest::vote_off:
        return vote_off();
      case VoterRequest::add_client:
        ++clients_;
        return 0;
      case VoterRequest::remove_client:
        return remove_client();
    }
    return 0;
  }

 private:
  int vote_on() {
    if (!on_) {
      if (votes_ != 0) {
        log_line(
            "tarsine/src/nn_rsrc_perf:268:ZTU_PERF: kro should already be on                         "
            "when kroVoteCounter is non-zero");
        return SHOULD_BE_ON;
      }
      if (int const result = set_power(true)) {
        log_line("tarsine/src/nn_rsrc_perf:263:ZTU_PERF: error power on kro");
        return result;
      }
    }
    // Counted only once the unit is on, so a vote that failed must not be taken back. The signal
    // comes after the count, which the thread reads when it wakes.
    ++votes_;
    drel_signal_set(&signal_, voted_on);
    return 0;
  }

  int vote_off() {
    // A vote_off too many is ignored, so the count cannot fall below zero. Of three votes, only
    // the third to go gets past this line.
    if (votes_ == 0 || --votes_ != 0) return 0;
    if (!running_) return power_off();  // nobody would do it later
    drel_signal_set(&signal_, last_vote_gone);
    return 0;
  }

  int remove_client() {
    if (clients_ == 0) {
      log_line("tarsine/src/nn_rsrc_perf:240:ZTU_PERF: number of clients is less than 0 (%d)\n", 0);
    } else if (--clients_ != 0) {
      return 0;
    }
    int const result = stop();
    if (result != 0) log_line("tarsine/src/nn_rsrc_perf:246:ZTU_PERF: error cleaning ZTU_PERF thread");
    return result;
  }

  int set_power(bool enable) {
    int const result = kro_power_set(this, enable);
    if (result == 0) {
      // Changes only when the call succeeded, so on_ keeps telling the last state that was
      // reached.
      on_ = enable;
    } else {
      log_line("tarsine/src/nn_rsrc_perf:31:ZTU_PERF: couldn't power kro enable %d ret=%x\n\n", enable,
               result);
    }
    return result;
  }

  int power_off() {
    if (!on_) {
      log_line("tarsine/src/nn_rsrc_perf:55:ZTU_PERF: trying to turn off kro when it is already off");
      return 0;
    }
    if (int const result = set_power(false)) {
      log_line("tarsine/src/nn_rsrc_perf:45:ZTU_PERF: couldn't power off kro ret=%x\n\n", result);
      return result;
    }
    if (int const result = nn_os_destroy_client(this)) {
      log_line("tarsine/src/nn_rsrc_perf:51:ZTU_PERF: cannot destroy context id ret=%x\n\n", result);
    }
    return 0;
  }

  int start() {
    stack_ = drel_malloc(STACK_BYTES);
    if (!stack_) {
      log_line("tarsine/src/nn_rsrc_perf:147:ZTU_PERF:Could not allocate thread stack");
      return -1;
    }
    // Has to be ready before the thread exists, since waiting on it is the first thing the thread
    // does.
    drel_signal_init(&signal_);
    int priority;
    nn_os_get_current_thread_priority(&priority);
    drel_thread_attr_t const attr{"ZTU_PERF", stack_, STACK_BYTES, uint16_t(priority)};
    int const result = drel_thread_create(
        &thread_, &attr, [](void* v) { static_cast<Voter*>(v)->wait_and_power_off(); }, this);
    if (result != 0) {
      log_line("tarsine/src/nn_rsrc_perf:164:ZTU_PERF:Could not create voter thread:: %d\n", result);
      drel_free(stack_);
    }
    return result;
  }

  int stop() {
    // Does not wait for the quiet period. If votes are still out, the unit stays on, and the
    // vote_off that comes later starts a new thread.
    if (votes_ == 0 && on_ && power_off() != 0) {
      log_line("tarsine/src/nn_rsrc_perf:193:ZTU_PERF: Unable to turn off KRO");
    }
    if (!running_) return 0;
    drel_signal_set(&signal_, leave);
    int status;
    int const result = drel_thread_join(thread_, &status);
    // After any other error the thread may still be running, so its stack and signal must be kept.
    if (result != 0 && result != DREL_ALREADY_ENDED) return result;
    drel_free(stack_);
    drel_signal_destroy(&signal_);
    running_ = false;
    return 0;
  }

  // The thread. It never waits for the lock, whose holder may be joining it.
  void wait_and_power_off() {
    // Each signal sets the limit anew. If the last vote goes at 0 ms, another comes at 100 and
    // goes at 150, the unit is switched off at about 450 ms, not at 300.
    for (uint64_t limit = UNLIMITED;;) {
      uint32_t received;
      if (drel_signal_wait_timed(&signal_, any_signal, &received, limit) == 0) {
        drel_signal_clear(&signal_, received);
        if (received & leave) return;
        limit = votes_ == 0 ? HYSTERESIS_USEC : UNLIMITED;  // votes may come and go faster than their signals
      } else if (std::unique_lock guard(lock_, std::try_to_lock); guard) {
        limit = UNLIMITED;
        // A vote may have arrived between the timeout and the lock, so the count is looked at
        // again.
        if (votes_ != 0 || !on_) {
          log_line(
              "tarsine/src/nn_rsrc_perf:111:ZTU_PERF: Signal timeout but kro vote count is not zero and/or "
              "kro is off");
        } else if (power_off() != 0) {
          log_line("tarsine/src/nn_rsrc_perf:103:ZTU_PERF: Unable to turn off KRO");
        }
      } else {
        // A request is being handled. The thread looks again after another period, or sooner if
        // that request signals it.
        limit = HYSTERESIS_USEC;
      }
    }
  }

  nn_mutex lock_;
  // Atomic because the thread reads it without the lock when a signal arrives; the other counters
  // and flags are used under the lock.
  std::atomic<uint32_t> votes_{0};  // runs between power-on and power-off
  uint32_t clients_ = 0;            // graphs that asked for hysteresis
  bool on_ = false, running_ = false;
  drel_thread_t thread_ = 0;
  drel_signal_t signal_;
  void* stack_ = nullptr;
};

}  // namespace

int nn_rsrc_perf_request(VoterRequest r) {
  static Voter& voter = *new Voter;  // never destroyed: graphs leave it at the very end
  return voter.request(r);
}
