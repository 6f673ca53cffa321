#include "concurrent/pel.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <atomic>
#include <bit>
#include <chrono>
#include <memory>
#include <ostream>
#include <thread>
#include <vector>

#include "concurrent/pel_kernel.h"
#include "support/test_env.h"

namespace KAV_ENGINE {
namespace {

constexpr Status kBroken = kBadStream;

struct Team {
    int32_t workers;
    int32_t callerParticipates;
    int32_t stealOnly;
};

void PrintTo(const Team& team, std::ostream* out) {
    *out << team.workers << (team.callerParticipates ? " with caller" : "")
         << (team.stealOnly ? " stealing" : "");
}

// A caller that takes part alone: queued commands run in order, and only while it waits.
constexpr Team kCallerAlone = {1, 1, 0};

class PelTest : public testing::Test {
  protected:
    PelTest() : pel_(new Pel), pel(pel_.get()) { construct_Pel(pel, env); }
    ~PelTest() override { EXPECT_EQ(kOk, destruct_Pel(pel)); }

    void start(const Team& team) {
        pel->params.numWorkers = team.workers;
        pel->params.callerParticipates = team.callerParticipates;
        pel->params.stealOnly = pel->params.pinEachWorker = team.stealOnly;
        ASSERT_EQ(kOk, Pel_init(pel));
    }

    PelEvent enqueue(Status* result, std::vector<PelEvent> waitList = {}) {
        PelEvent event = ~0u;
        EXPECT_EQ(kOk, Pel_enqueueTask(pel, &asTask<returnArgument>, result,
                                       static_cast<int32_t>(waitList.size()), waitList.data(), &event));
        return event;
    }
    static Status returnArgument(Status* result, PelWorkerContext*) { return *result; }

    uint32_t infoOf(PelEvent event) {
        uint32_t result = ~0u;
        EXPECT_EQ(kOk, Pel_getEventInfo(pel, event, 0, &result));
        return result;
    }

    TestEnv env;
    std::unique_ptr<Pel> pel_;
    Pel* pel;
};

class PelTeamTest : public PelTest, public testing::WithParamInterface<Team> {};

INSTANTIATE_TEST_SUITE_P(Teams, PelTeamTest,
                         testing::Values(kCallerAlone, Team{4, 1, 0}, Team{3, 0, 0}, Team{4, 1, 1},
                                         Team{3, 0, 1}));

TEST_P(PelTeamTest, RunsEveryItemOnce) {
    start(GetParam());
    for (const int32_t count : {1, 3, 10, 1000}) {
        std::vector<std::atomic<int32_t>> runs(static_cast<size_t>(count));
        const auto run = [&](int32_t index) {
            ++runs[static_cast<size_t>(index)];
            return index == count - 1 ? kBroken : index == 0 ? kSkipped : kOk;
        };
        EXPECT_EQ(count == 1 ? kBroken : kBroken | kSkipped, forItems(pel, count, run));
        for (const auto& runsOfItem : runs) ASSERT_EQ(1, runsOfItem);
    }
}

// Each thread waits for the others; one alone would wait in vain.
TEST_P(PelTeamTest, WorksOnAllThreadsAtOnce) {
    start(GetParam());
    const int32_t count = GetParam().workers;
    std::atomic<int32_t> met = 0;
    const auto meet = [&](int32_t) {
        ++met;
        for (int32_t i = 0; i < 5000 && met < count; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return met == count ? kOk : kBroken;
    };
    EXPECT_EQ(kOk, forItems(pel, count, meet));
}

uint32_t processorsOfThisThread() {
    cpu_set_t set;
    EXPECT_EQ(0, sched_getaffinity(0, sizeof set, &set));
    uint32_t mask = 0;
    for (uint32_t cpu = 0; cpu < 32; ++cpu) mask |= CPU_ISSET(cpu, &set) ? 1u << cpu : 0;
    return mask;
}

TEST_F(PelTest, GivesTheCallerItsProcessorsBack) {
    // On a thread of its own, which may take processors that the program was not started with.
    std::thread([this] {
        ASSERT_EQ(kOk, Syscall_setThreadAffinityMask(env, ~0u));
        const uint32_t all = processorsOfThisThread();
        const uint32_t first = 1u << std::countr_zero(all), last = std::bit_floor(all);
        const struct {
            const char* name;
            int32_t callerParticipates, pinEachWorker;
            uint32_t cpuMask, callerRestoreMask, kernelRunsOn, callerEndsOn;
        } cases[] = {{"all of them", 1, 0, last, 0, last, all},
                     {"those that it names", 1, 1, all, first, last, first},
                     {"nobody is pinned", 1, 0, 0, last, first, first},
                     {"it only waits", 0, 1, last, 0, last, first}};
        for (const auto& c : cases) {
            ASSERT_EQ(kOk, Syscall_setThreadAffinityMask(env, first));
            pel->params.numWorkers = 1;
            pel->params.callerParticipates = c.callerParticipates;
            pel->params.pinEachWorker = c.pinEachWorker;
            pel->params.cpuMask = c.cpuMask;
            pel->params.callerRestoreMask = c.callerRestoreMask;
            ASSERT_EQ(kOk, Pel_init(pel));
            uint32_t ranOn = 0;
            EXPECT_EQ(kOk, forItems(pel, 1, [&](int32_t) { return ranOn = processorsOfThisThread(), kOk; }));
            EXPECT_EQ(c.kernelRunsOn, ranOn) << c.name;
            EXPECT_EQ(c.callerEndsOn, processorsOfThisThread()) << c.name;
        }
    }).join();
}

TEST_P(PelTeamTest, KernelsMayRunKernels) {
    start(GetParam());
    constexpr int32_t kOuter = 300;  // more waits than the smallest pool has commands
    constexpr int32_t kInner = 5;
    std::atomic<int32_t> runs[kOuter] = {};
    EXPECT_EQ(kBroken, forItems(pel, kOuter, [&](int32_t outer) {
                  return forItems(pel, kInner,
                                  [&](int32_t) { return ++runs[outer], outer == 0 ? kBroken : kOk; });
              }));
    for (const auto& runsOfItem : runs) ASSERT_EQ(kInner, runsOfItem);

    auto executeInner = [&](int32_t outer) {
        auto count = [&](int32_t) { return ++runs[outer], kOk; };
        return Pel_execute(pel, &perItem<callBody<decltype(count)>>, &count, kInner);
    };
    EXPECT_EQ(kOk, Pel_execute(pel, &perItem<callBody<decltype(executeInner)>>, &executeInner, kOuter));
    for (const auto& runsOfItem : runs) ASSERT_EQ(2 * kInner, runsOfItem);
    EXPECT_EQ(kPelCommands, pel->freeCount);
}

struct Step {
    std::atomic<bool> ended;
    const Step* awaited[2];
};
Status runStep(Step* step, PelWorkerContext*) {
    for (const Step* awaited : step->awaited) {
        if (awaited && !awaited->ended) return kBroken;
    }
    step->ended = true;
    return kOk;
}

TEST_P(PelTeamTest, TasksStartAfterWhatTheyAwait) {
    start(GetParam());
    constexpr int32_t kSteps = 200;
    Step steps[kSteps] = {};
    PelEvent events[kSteps];
    for (int32_t i = 0; i < kSteps; ++i) {
        const PelEvent waitList[] = {i < 7 ? 0 : events[i - 3], i < 7 ? 0 : events[i - 7]};
        if (i >= 7) steps[i].awaited[0] = &steps[i - 3], steps[i].awaited[1] = &steps[i - 7];
        ASSERT_EQ(kOk,
                  Pel_enqueueTask(pel, &asTask<runStep>, &steps[i], i >= 7 ? 2 : 0, waitList, &events[i]));
    }
    EXPECT_EQ(kOk, pelWait(pel, kSteps, events));
    for (int32_t i = 0; i < kSteps; ++i) {
        EXPECT_EQ(0u, infoOf(events[i])) << i;
        EXPECT_EQ(kOk, Pel_releaseEvent(pel, events[i]));
    }
    EXPECT_EQ(kPelCommands, pel->freeCount);
}

TEST_P(PelTeamTest, WaitsUntilTheWorkHasEnded) {
    pel->params.waitTimeoutMillis = 5;
    start(GetParam());
    std::atomic<int32_t> ended = 0;
    const auto sleep = [&](int32_t) {
        std::this_thread::sleep_for(std::chrono::milliseconds(30));
        return ++ended, kOk;
    };
    EXPECT_EQ(kOk, forItems(pel, 2, sleep));
    EXPECT_EQ(2, ended);
    auto sleepAgain = sleep;
    EXPECT_EQ(kOk, Pel_execute(pel, &perItem<callBody<decltype(sleepAgain)>>, &sleepAgain, 2));
    EXPECT_EQ(4, ended);
}

Status waitForFlag(std::atomic<bool>* flag, PelWorkerContext*) {
    while (!*flag) std::this_thread::yield();
    return kOk;
}

TEST_F(PelTest, ATimedWaitGivesUpWhileTheWorkGoesOn) {
    pel->params.waitTimeoutMillis = 5;
    start({1, 0, 0});
    std::atomic<bool> go = false;
    PelEvent event;
    ASSERT_EQ(kOk, Pel_enqueueTask(pel, &asTask<waitForFlag>, &go, 0, nullptr, &event));
    EXPECT_EQ(kTimedOut, Pel_waitForEvents(pel, 1, &event));
    EXPECT_EQ(kTimedOut, Pel_finish(pel));
    EXPECT_EQ(uint32_t{kPending}, infoOf(event));
    go = true;
    EXPECT_EQ(kOk, pelWait(pel, 1, &event));
    EXPECT_EQ(kOk, Pel_releaseEvent(pel, event));
}

TEST_F(PelTest, AFailureSkipsTheChainBehindIt) {
    start(kCallerAlone);
    Status fails = kBroken;
    Status succeeds = kOk;
    const PelEvent first = enqueue(&fails);
    const PelEvent second = enqueue(&succeeds, {first, first});
    const PelEvent third = enqueue(&succeeds, {second});
    const PelEvent other = enqueue(&succeeds);
    EXPECT_EQ(0u, first);
    EXPECT_EQ(3u, other);
    EXPECT_EQ(uint32_t{kPending}, infoOf(first));

    EXPECT_EQ(kOk, Pel_waitForEvents(pel, 1, &third));
    EXPECT_EQ(uint32_t(kBroken), infoOf(first));
    EXPECT_EQ(uint32_t(kBroken | kSkipped), infoOf(second));
    EXPECT_EQ(uint32_t(kBroken | kSkipped), infoOf(third));
    EXPECT_EQ(0u, infoOf(other));

    const PelEvent late = enqueue(&succeeds, {first});
    EXPECT_EQ(kOk, Pel_finish(pel));
    EXPECT_EQ(0u, infoOf(late)) << "the failure was complete before";
}

TEST_F(PelTest, NoItemsMakeABarrier) {
    if (!kPelKinds) GTEST_SKIP();
    start(kCallerAlone);
    Status fails = kBroken;
    const PelEvent first = enqueue(&fails);
    PelEvent barrier;
    ASSERT_EQ(kOk, Pel_enqueueKernel(pel, &asTask<returnArgument>, &fails, 0, 1, &first, &barrier));
    EXPECT_EQ(kOk, Pel_waitForEvents(pel, 1, &barrier));
    EXPECT_EQ(uint32_t(kBroken), infoOf(barrier));
}

TEST_F(PelTest, EventsLiveAsLongAsTheyAreHeld) {
    start(kCallerAlone);
    Status succeeds = kOk;
    const PelEvent event = enqueue(&succeeds);
    EXPECT_EQ(kOk, Pel_retainEvent(pel, event));
    EXPECT_EQ(kOk, Pel_releaseEvent(pel, event));
    EXPECT_EQ(kOk, Pel_finish(pel));
    EXPECT_EQ(0u, infoOf(event));
    EXPECT_EQ(kOk, Pel_releaseEvent(pel, event));
    EXPECT_EQ(kInvalidState, Pel_releaseEvent(pel, event));
    EXPECT_EQ(kInvalidState, Pel_retainEvent(pel, event));

    // The record serves another command now, which the old event does not name.
    for (int32_t i = 1; i < kPelCommands; ++i) Pel_releaseEvent(pel, enqueue(&succeeds));
    const PelEvent successor = enqueue(&succeeds);
    EXPECT_EQ(event + kPelCommands, successor);
    uint32_t result;
    EXPECT_EQ(kInvalidState, Pel_getEventInfo(pel, event, 0, &result));
    EXPECT_EQ(kOk, Pel_waitForEvents(pel, 1, &event));
    EXPECT_EQ(uint32_t{kPending}, infoOf(successor));
}

TEST_F(PelTest, ASubmissionHelpsWhenThePoolsAreFull) {
    start(kCallerAlone);
    Status succeeds = kOk;
    constexpr int32_t kListed = 10;
    std::vector<PelEvent> events;
    for (int32_t i = 0; i < kPelCommands + kPelDependents / kListed + 20; ++i) {
        const bool waits = i % 16 != 0 && events.size() >= kListed;
        const PelEvent event = enqueue(
            &succeeds, waits ? std::vector(events.end() - kListed, events.end()) : std::vector<PelEvent>());
        events.push_back(event);
        ASSERT_EQ(kOk, Pel_releaseEvent(pel, event));
    }
    EXPECT_EQ(kOk, Pel_finish(pel));
    EXPECT_EQ(kPelCommands, pel->freeCount);
}

TEST_F(PelTest, StartsAgainAfterDroppingCommands) {
    start(kCallerAlone);
    Status succeeds = kOk;
    enqueue(&succeeds);
    EXPECT_EQ(kOk, Pel_recycle(pel));
    EXPECT_EQ(kOk, Pel_recycle(pel));
    ASSERT_EQ(kOk, Pel_init(pel));
    EXPECT_EQ(0u, enqueue(&succeeds));
    EXPECT_EQ(kOk, Pel_finish(pel));
}

TEST_F(PelTest, NeedsSixteenThreadsAtMost) {
    PelParams params;
    EXPECT_EQ(kOk, Pel_getParams(pel, &params));
    EXPECT_EQ(1, params.numWorkers);

    pel->params.numWorkers = 17;
    pel->params.callerParticipates = 0;
    EXPECT_EQ(kInvalidArgument, Pel_init(pel));
    pel->params.callerParticipates = 1;
    EXPECT_EQ(kOk, Pel_init(pel));
    EXPECT_EQ(17, Pel_getNumberOfWorkers(pel));
    pel->params.numWorkers = 0;
    EXPECT_EQ(kOk, Pel_init(pel));
    EXPECT_EQ(std::min(Syscall_getNumberOfProcessors(env), 16), Pel_getNumberOfWorkers(pel));
}

TEST_F(PelTest, ListsTheHighestProcessorsFirst) {
    pel->params.cpuMask = 0b0111;
    start({5, 1, 0});
    EXPECT_EQ((std::vector<uint8_t>{2, 1, 0, 2, 1}), std::vector<uint8_t>(pel->cpuList, pel->cpuList + 5));
    pel->params.cpuMask = 0;
    start({4, 1, 0});
    EXPECT_EQ((std::vector<uint8_t>{3, 2, 1, 0, 3}), std::vector<uint8_t>(pel->cpuList, pel->cpuList + 5));
}

TEST_F(PelTest, CallsTheHooksOnEveryThread) {
    std::atomic<int32_t> inside = 0;
    pel->params.threadHookArg = &inside;
    pel->params.onThreadStart = [](void* arg) { *static_cast<std::atomic<int32_t>*>(arg) += 1; };
    pel->params.onThreadExit = [](void* arg) { *static_cast<std::atomic<int32_t>*>(arg) += 100; };
    Pel_resetParams(pel);
    start({4, 1, 0});
    EXPECT_EQ(kOk, Pel_recycle(pel));
    EXPECT_EQ(303, inside);
}

TEST_F(PelTest, DoesNothingBeforeItIsInitialised) {
    Status fails = kBroken;
    EXPECT_EQ(kOk, Pel_enqueueTask(pel, &asTask<returnArgument>, &fails, 0, nullptr, nullptr));
    EXPECT_EQ(kOk, Pel_finish(pel));
    EXPECT_EQ(kBroken, forItems(pel, 3, [](int32_t index) { return index == 2 ? kBroken : kOk; }))
        << "but this runs on the calling thread";
}

struct Calls {
    int32_t items;
    int32_t end;
};
Status countItem(Calls* calls, int32_t index, PelWorkerContext* context) {
    calls->end = index + 1;
    return context->pel ? kFatal : (++calls->items, kOk);
}

TEST(PelInline, RunsByKind) {
    Calls calls = {};
    EXPECT_EQ(kOk, Pel_execute(nullptr, &perItem<countItem>, &calls, 7));
    EXPECT_EQ(7, calls.items);
    EXPECT_EQ(7, calls.end);

    const PelKernelDesc range = {runItems<countItem>,
                                 {.range =
                                      [](void* arg, int32_t begin, int32_t end, PelWorkerContext*) {
                                          *static_cast<Calls*>(arg) = {begin, end};
                                          return kBroken;
                                      }},
                                 kPelWholeRange};
    if (kPelKinds) {
        EXPECT_EQ(kBroken, Pel_execute(nullptr, &range, &calls, 9));
        EXPECT_EQ(0, calls.items);
        EXPECT_EQ(9, calls.end);
    }
    EXPECT_EQ(kPelKinds ? kOk : kInvalidArgument, Pel_execute(nullptr, &range, &calls, 0));
    EXPECT_EQ(kInvalidArgument, Pel_execute(nullptr, &range, &calls, -1));
    EXPECT_EQ(kInvalidArgument, Pel_execute(nullptr, nullptr, &calls, 1));
    EXPECT_EQ(kInvalidArgument, Pel_enqueueTask(nullptr, &range, &calls, 1, nullptr, nullptr));
}

}  // namespace
}  // namespace KAV_ENGINE
