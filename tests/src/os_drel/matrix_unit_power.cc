#include <gtest/gtest.h>

#include <thread>

#include "include/os_drel.h"
#include "platform/testing.h"
#include "tests/support/silence.h"

using std::chrono::milliseconds;
using std::this_thread::sleep_for;

namespace {

struct MatrixUnitPowerThreaded : testing::Test {
  MatrixUnitPowerThreaded() {
    nn_os_init_perf_hysteresis(false);  // the setting is that of the last graph, and outlives it
    platform::take_power_votes();
  }

  void run() {
    EXPECT_EQ(nn_os_kro_power_on(&graph), 0);
    EXPECT_TRUE(platform::matrix_unit_powered());
    nn_os_kro_power_off(&graph);
  }
  int graph = 0;
};

}  // namespace

TEST_F(MatrixUnitPowerThreaded, GoesWithEveryRunWithoutHysteresis) {
  run();
  EXPECT_FALSE(platform::matrix_unit_powered());
  platform::fail_once("VEK_power_set", 9);
  EXPECT_EQ(test::printed_by([&] { EXPECT_EQ(nn_os_kro_power_on(&graph), 9); }),
            "tarsine/src/os_drel:125:ZTU_PERF: couldn't power kro enable 1 ret=9\n\n");
}

TEST_F(MatrixUnitPowerThreaded, StaysBetweenRunsThatFollowEachOther) {
  nn_os_init_perf_hysteresis(true);
  for (int i = 0; i < 1000; ++i) run();
  sleep_for(milliseconds(50));
  TimePoint const last_run;
  run();
  constexpr uint64_t patience = 20'000'000;
  while (platform::matrix_unit_powered()) {
    ASSERT_LT(TimePoint().usec_after(last_run), patience) << "it stays on";
    sleep_for(milliseconds(5));
  }
  EXPECT_GE(TimePoint().usec_after(last_run), 300'000u);
  EXPECT_EQ(platform::take_power_votes().size(), 2u) << "one vote on, one off";
  nn_os_deinit_perf_hysteresis();
}

TEST_F(MatrixUnitPowerThreaded, EndsWithTheLastClient) {
  nn_os_init_perf_hysteresis(true);
  nn_os_init_perf_hysteresis(true);
  run();
  nn_os_deinit_perf_hysteresis();
  EXPECT_TRUE(platform::matrix_unit_powered());
  nn_os_deinit_perf_hysteresis();
  EXPECT_FALSE(platform::matrix_unit_powered());
  EXPECT_EQ(test::printed_by([&] { nn_os_deinit_perf_hysteresis(); }),
            "tarsine/src/nn_rsrc_perf:240:ZTU_PERF: number of clients is less than 0 (0)\n");
}

TEST_F(MatrixUnitPowerThreaded, GoesAtOnceWhereNoThreadCouldDoItLater) {
  std::string const said = test::printed_by([&] {
    platform::fail_once("drel_thread_create", 12);
    nn_os_init_perf_hysteresis(true);
    platform::fail_once("drel_malloc", 1);
    EXPECT_EQ(nn_os_kro_power_on(&graph), 0);
    platform::fail_once("drel_malloc", 1);
    nn_os_kro_power_off(&graph);
  });
  EXPECT_EQ(said,
            "tarsine/src/nn_rsrc_perf:164:ZTU_PERF:Could not create voter thread:: 12\n"
            "tarsine/src/nn_rsrc_perf:147:ZTU_PERF:Could not allocate thread stack\n"
            "tarsine/src/nn_rsrc_perf:147:ZTU_PERF:Could not allocate thread stack\n");
  EXPECT_FALSE(platform::matrix_unit_powered());
  nn_os_deinit_perf_hysteresis();
}
