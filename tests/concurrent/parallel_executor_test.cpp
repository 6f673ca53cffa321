#include "concurrent/parallel_executor.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <vector>

#include "concurrent/bands.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

constexpr Status kBroken = kBadStream;

Status returnArgument(void* arg) {
    return *static_cast<Status*>(arg);
}

class ExecutorTest : public testing::Test {
  protected:
    ExecutorTest() { construct_ParallelExecutor(&executor, env); }
    ~ExecutorTest() override { EXPECT_EQ(kOk, destruct_ParallelExecutor(&executor)); }

    void start(int32_t workers, int32_t callerParticipates, int32_t queueCapacity) {
        executor.requestedWorkers = workers;
        executor.callerParticipates = callerParticipates;
        ASSERT_EQ(kOk, ParallelExecutor_init(&executor, 8, queueCapacity));
    }
    Status fork(Status result) {
        return ParallelExecutor_fork(&executor, returnArgument, &result,
                                     sizeof result);  // copied: `result` ends here
    }

    TestEnv env;
    ParallelExecutor executor;
};

TEST_F(ExecutorTest, JoinsTheResultsOfAllTasks) {
    start(3, 0, 8);
    for (const Status result : {kOk, kSkipped, kBroken}) EXPECT_EQ(kOk, fork(result));
    EXPECT_EQ(kBroken | kSkipped, ParallelExecutor_join(&executor));
    EXPECT_EQ(kOk, ParallelExecutor_join(&executor));
    EXPECT_EQ(0, ParallelExecutor_getNumberOfTasks(&executor));
}

TEST_F(ExecutorTest, RefusesAForkThatDoesNotFit) {
    EXPECT_EQ(kInvalidState, fork(kOk)) << "not initialised";
    start(0, 1, 4);
    for (int32_t i = 0; i < 4; ++i) EXPECT_EQ(kOk, fork(i == 2 ? kBroken : kOk));
    EXPECT_EQ(kInvalidState, fork(kOk));
    EXPECT_EQ(kBroken, ParallelExecutor_join(&executor));
    EXPECT_EQ(kInvalidArgument, ParallelExecutor_fork(&executor, returnArgument, nullptr, 4));

    executor.callerParticipates = 0;
    EXPECT_EQ(kInvalidArgument, ParallelExecutor_init(&executor, 8, 4)) << "nobody would run a task";
}

struct Tree {
    ParallelExecutor* executor;
    std::atomic<int32_t>* count;
    int32_t depth;
};
Status grow(void* arg) {
    Tree tree = *static_cast<Tree*>(arg);
    ++*tree.count;
    if (tree.depth-- == 0) return kOk;
    return ParallelExecutor_fork(tree.executor, grow, &tree, sizeof tree) |
           ParallelExecutor_fork(tree.executor, grow, &tree, sizeof tree);
}

TEST_F(ExecutorTest, OneJoinAwaitsTasksThatTasksFork) {
    for (const auto& [workers, caller] : {std::pair{3, 0}, {3, 1}, {0, 1}}) {
        start(workers, caller, 64);
        std::atomic<int32_t> count = 0;
        const Tree tree = {&executor, &count, 5};
        EXPECT_EQ(kOk, ParallelExecutor_fork(&executor, grow, &tree, sizeof tree));
        EXPECT_EQ(kOk, ParallelExecutor_join(&executor));
        EXPECT_EQ(63, count);
    }
}

TEST_F(ExecutorTest, ShutDownItSkipsWhatIsQueued) {
    start(0, 1, 4);
    EXPECT_EQ(kOk, fork(kBroken));
    EXPECT_EQ(kOk, ParallelExecutor_shutdown(&executor));
    EXPECT_EQ(kSkipped, fork(kOk));
    EXPECT_EQ(kSkipped, destruct_ParallelExecutor(&executor));
    construct_ParallelExecutor(&executor, env);
}

Status countIndex(void* arg, int32_t index, int32_t count) {
    ++static_cast<std::atomic<int32_t>*>(arg)[index];
    return index == 1 ? kBroken : count > 20 ? kSkipped : kOk;
}

TEST_F(ExecutorTest, ExecutesNothingBeforeItIsInitialised) {
    std::atomic<int32_t> runs[3] = {};
    EXPECT_EQ(kInvalidState, ParallelExecutor_execute(&executor, countIndex, runs, 3, nullptr));
    EXPECT_EQ(0, runs[0]);
}

TEST_F(ExecutorTest, ExecutesEveryIndexOnce) {
    std::unique_ptr<Pel> pel(new Pel);
    construct_Pel(pel.get(), env);
    pel->params.numWorkers = 3;
    ASSERT_EQ(kOk, Pel_init(pel.get()));

    const struct {
        int32_t workers, callerParticipates;
        Pel* pel;
    } cases[] = {{3, 0, nullptr}, {2, 1, nullptr}, {0, 1, nullptr}, {1, 0, pel.get()}};
    for (const auto& c : cases) {
        executor.pel = c.pel;
        start(c.workers, c.callerParticipates, 4);
        for (const int32_t count : {30, 3}) {  // more than the queue holds, and fewer
            std::atomic<int32_t> runs[30] = {};
            uint32_t results = 0;
            EXPECT_EQ(kOk, ParallelExecutor_execute(&executor, countIndex, runs, count, &results));
            EXPECT_EQ(uint32_t(count > 20 ? kBroken | kSkipped : kBroken), results);
            for (int32_t i = 0; i < 30; ++i) EXPECT_EQ(i < count, runs[i]);
        }
    }
    std::atomic<int32_t> runs[30] = {};
    EXPECT_EQ(kOk, ParallelExecutor_execute(&executor, countIndex, runs, 0, nullptr))
        << "once for each worker";
    EXPECT_EQ(1, runs[2]);
    EXPECT_EQ(0, runs[3]);
    destruct_ParallelExecutor(&executor);
    construct_ParallelExecutor(&executor, env);
    EXPECT_EQ(kOk, destruct_Pel(pel.get()));
}

TEST_F(ExecutorTest, PassesRecordsThroughItsQueues) {
    start(2, 0, 4);
    Status result = kBroken;
    ParallelExecutorTask* task = ParallelExecutor_newTask(&executor, returnArgument, &result, sizeof result);
    ASSERT_EQ(1, ParallelExecutor_put(&executor, task));
    EXPECT_EQ(task, ParallelExecutor_take(&executor));
    EXPECT_EQ(kBroken, task->result);
    EXPECT_EQ(nullptr, ParallelExecutor_poll(&executor));
    EXPECT_EQ(kOk, ParallelExecutor_deleteTask(&executor, task));

    task = ParallelExecutor_newTask_v1(&executor, returnArgument, sizeof result);
    EXPECT_EQ(kOk, ParallelExecutor_fork_v1(&executor, task));
    EXPECT_EQ(kOk, ParallelExecutor_join(&executor)) << "the argument block was cleared";
}

TEST(Executor, RunsAtOnceWithoutARecord) {
    Status result = kBroken;
    EXPECT_EQ(kBroken, ParallelExecutor_fork(nullptr, returnArgument, &result, sizeof result));
    EXPECT_EQ(kOk, ParallelExecutor_join(nullptr));
    EXPECT_EQ(-1, ParallelExecutor_getNumberOfTasks(nullptr));
    EXPECT_EQ(8 * 24 + 2 * 96 + 1024 * 256, ParallelExecutor_getBufferSize(8, 8, 248, 1024));
    EXPECT_EQ(-1, ParallelExecutor_getBufferSize(0, 8, 248, 1024));
    EXPECT_EQ(-1, ParallelExecutor_getBufferSize(8, 1 << 29, 248, 1024)) << "beyond 31 bits";
}

template <class Workers>
void expectEveryRowOnce(Workers* workers, const Bands& bands) {
    std::vector<std::atomic<int32_t>> rows(static_cast<size_t>(bands.rows));
    const Status status = forBands(workers, bands, [&](Band band) {
        EXPECT_TRUE(band.begin % bands.alignment == 0 && band.begin < band.end && band.index < bands.count);
        for (int32_t y = band.begin; y < band.end; ++y) ++rows[static_cast<size_t>(y)];
        return band.end == bands.rows ? kBroken : kOk;
    });
    EXPECT_EQ(kBroken, status);
    for (const auto& row : rows) ASSERT_EQ(1, row);
}

TEST_F(ExecutorTest, BandsCoverEveryRowOnce) {
    start(3, 0, 2);  // most of the bands do not fit into the queue and run on the caller
    std::unique_ptr<Pel> pel(new Pel);
    construct_Pel(pel.get(), env);
    pel->params.numWorkers = 3;
    ASSERT_EQ(kOk, Pel_init(pel.get()));

    for (const int32_t rows : {1, 15, 33, 1079}) {
        for (const BandRule rule : {BandRule{}, BandRule{1, 1}, BandRule{32, 8}}) {
            expectEveryRowOnce(&executor, cutRows(&executor, rows, rule));
            expectEveryRowOnce(pel.get(), cutRows(pel.get(), rows, rule));
        }
    }
    expectEveryRowOnce(static_cast<Pel*>(nullptr), cutRows(nullptr, 100));
    expectEveryRowOnce(static_cast<ParallelExecutor*>(nullptr), cutRows(nullptr, 100));
    expectEveryRowOnce(&executor, Bands{40, 4, 32});  // with empty bands
    EXPECT_EQ(kOk, forBands(&executor, 0, [](Band) { return kBroken; }));
    EXPECT_EQ(kOk, destruct_Pel(pel.get()));
}

}  // namespace
}  // namespace KAV_ENGINE
