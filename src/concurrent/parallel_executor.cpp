#include "concurrent/parallel_executor.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "concurrent/executor_on_pel.h"
#include "concurrent/pel_kernel.h"

namespace KAV_ENGINE {
namespace {

// Ends the workers. A range operation is announced by the executor's own address instead, once for each
// index.
int32_t stopMarker;

void* argumentsOf(ParallelExecutorTask* task) {
    return task + 1;
}

Heap2* heapOf(ParallelExecutor* executor) {
    return &executor->env->heap;
}

void pin(const ParallelExecutor* executor, int32_t worker) {
    if (!executor->pinWorkers) return;
    const int32_t count = executor->processorCount;
    const int32_t processor = count ? executor->processorList[worker % count] : worker;
    Syscall_setThreadAffinityMask(executor->env, processor < 32 ? 1u << processor : 0);
}

void runRangeIndex(ParallelExecutor* executor) {
    const int32_t index = AtomicInt32_getAndIncrement(&executor->nextRangeIndex);
    const Status result = executor->rangeKernel(executor->rangeArg, index, executor->rangeCount);
    __atomic_fetch_or(&executor->rangeResult, result, __ATOMIC_SEQ_CST);
}

void runRecord(ParallelExecutor* executor, void* record) {
    if (record == executor) return runRangeIndex(executor);
    auto* task = static_cast<ParallelExecutorTask*>(record);
    task->result = atomicGet(&executor->isShutDown) ? kSkipped : task->function(argumentsOf(task));
}

Status workerMain(void* arg) {
    auto* executor = static_cast<ParallelExecutor*>(arg);
    const int32_t worker = AtomicInt32_getAndIncrement(&executor->nextWorkerIndex);
    for (;;) {
        pin(executor, worker);  // again after each task, which may have changed it
        void* record = LinkedBlockingQueue_take(&executor->taskQueue);
        if (record == &stopMarker) {
            LinkedBlockingQueue_put(&executor->taskQueue, record);  // for the other workers
            return kOk;
        }
        runRecord(executor, record);
        LinkedBlockingQueue_put(&executor->doneQueue, record);
    }
}

// Brings the workers up to the number that the settings ask for.
Status startWorkers(ParallelExecutor* executor) {
    const int32_t caller = executor->callerParticipates ? 1 : 0;
    int32_t wanted = std::max(executor->requestedWorkers, executor->startedThreads);
    if (executor->requestedWorkers < 0 && wanted == 0) {
        wanted = Syscall_getNumberOfProcessors(executor->env) - caller;
    }
    wanted = std::min({wanted, executor->taskQueue.capacity - caller, executor->maxThreads});
    return startThreads(executor->threads, &executor->startedThreads, wanted, workerMain, executor);
}

// Ends the workers once the task queue is empty.
Status stopWorkers(ParallelExecutor* executor) {
    LinkedBlockingQueue_put(&executor->taskQueue, &stopMarker);
    const Status status = joinThreads(executor->threads, executor->startedThreads);
    executor->startedThreads = 0;
    return LinkedBlockingQueue_poll(&executor->taskQueue) == &stopMarker ? status : status | kInvalidState;
}

// The next record that has run: on the calling thread if that takes part and finds one waiting, else on a
// worker.
void* takeFinished(ParallelExecutor* executor) {
    void* record = executor->callerParticipates ? LinkedBlockingQueue_poll(&executor->taskQueue) : nullptr;
    if (!record) return LinkedBlockingQueue_take(&executor->doneQueue);
    runRecord(executor, record);
    return record;
}

// Pins a participating caller like a worker while it works.
class CallerAffinity {
  public:
    explicit CallerAffinity(ParallelExecutor* executor) : executor_(executor) {
        if (changes()) pin(executor, 0);
    }
    ~CallerAffinity() {
        constexpr uint32_t kAllProcessors = 0xFFFFFFFF;
        const uint32_t mask = executor_->callerMask ? executor_->callerMask : kAllProcessors;
        if (changes()) Syscall_setThreadAffinityMask(executor_->env, mask);
    }
    CallerAffinity(const CallerAffinity&) = delete;
    CallerAffinity& operator=(const CallerAffinity&) = delete;

  private:
    bool changes() const { return executor_->callerParticipates && executor_->pinWorkers; }

    ParallelExecutor* executor_;
};

void listProcessors(ParallelExecutor* executor) {
    executor->processorCount = 0;
    for (int32_t i = 0; i < 32; ++i) {
        if (executor->processorMask >> i & 1) {
            executor->processorList[executor->processorCount++] = static_cast<uint8_t>(i);
        }
    }
}

Status initThreads(ParallelExecutor* executor, int32_t maxThreads, int32_t queueCapacity) {
    Status status = LinkedBlockingQueue_init(&executor->taskQueue, queueCapacity);
    if (status == kOk) status = LinkedBlockingQueue_init(&executor->doneQueue, queueCapacity);
    if (status != kOk) return status;

    listProcessors(executor);
    HeapBlock<Thread> threads(heapOf(executor), maxThreads);
    if (!threads) return kOutOfMemory;
    for (int32_t i = 0; i < maxThreads; ++i) construct_Thread(&threads[i], executor->env);
    executor->threads = threads.get();
    executor->maxThreads = maxThreads;
    executor->nextWorkerIndex = executor->callerParticipates ? 1 : 0;
    status = startWorkers(executor);
    if (status == kOk) {
        threads.release();
        return kOk;
    }
    status |= stopWorkers(executor);
    executor->threads = nullptr;
    executor->maxThreads = 0;
    return status;
}

ParallelExecutorTask* makeTask(ParallelExecutor* executor, TaskFunction function, int64_t argsSize) {
    if (!executor || !function || executor->pel) return nullptr;
    HeapBlock<uint8_t> block(heapOf(executor),
                             int64_t{sizeof(ParallelExecutorTask)} + std::max<int64_t>(argsSize, 0));
    if (!block) return nullptr;
    auto* task = reinterpret_cast<ParallelExecutorTask*>(block.release());
    *task = {kOk, function};
    return task;
}

// The three ways of queueing a record, and of taking a finished one.
template <class Insert>
int32_t insertTask(ParallelExecutor* executor, ParallelExecutorTask* task, Insert insert) {
    if (!executor || !task || executor->pel) return 0;
    AtomicInt32_getAndIncrement(&executor->pendingTasks);
    const int32_t queued = insert(&executor->taskQueue, task);
    if (!queued) AtomicInt32_getAndDecrement(&executor->pendingTasks);
    return queued;
}

template <class Remove>
ParallelExecutorTask* removeTask(ParallelExecutor* executor, Remove remove) {
    if (!executor || executor->pel) return nullptr;
    void* task = remove(&executor->doneQueue);
    if (task) AtomicInt32_getAndDecrement(&executor->pendingTasks);
    return static_cast<ParallelExecutorTask*>(task);
}

Status executeOnWorkers(ParallelExecutor* executor, RangeKernel kernel, void* arg, int32_t count,
                        uint32_t* results) {
    if (atomicGet(&executor->pendingTasks) > 0) return kInvalidState;  // between a fork and its join
    startWorkers(executor);
    if (count < 1) count = executor->startedThreads + (executor->callerParticipates ? 1 : 0);
    executor->rangeKernel = kernel;
    executor->rangeArg = arg;
    executor->rangeCount = count;
    executor->rangeResult = 0;
    executor->nextRangeIndex = 0;

    int32_t queued = 0;
    while (queued < count && LinkedBlockingQueue_offer(&executor->taskQueue, executor)) ++queued;
    for (int32_t i = queued; i < count; ++i) runRangeIndex(executor);
    CallerAffinity affinity(executor);
    for (; queued > 0; --queued) takeFinished(executor);
    *results = static_cast<uint32_t>(atomicGet(&executor->rangeResult));
    return kOk;
}

}  // namespace

int32_t ParallelExecutor_getBufferSize(int32_t maxThreads, int32_t queueCapacity, int32_t maxArgBytes,
                                       int32_t maxTasks) {
    if (maxThreads < 1 || queueCapacity < 1 || maxArgBytes < 0 || maxTasks < 0) return -1;
    const int64_t queueSize = LinkedBlockingQueue_getBufferSize(queueCapacity);
    if (queueSize < 0) return -1;
    constexpr int64_t kThreadSize = 24;
    constexpr int64_t kTaskSize = 8;
    const int64_t size = maxThreads * kThreadSize + 2 * queueSize + maxTasks * (maxArgBytes + kTaskSize);
    return size <= std::numeric_limits<int32_t>::max() ? static_cast<int32_t>(size) : -1;
}

Status construct_ParallelExecutor(ParallelExecutor* executor, Env* env) {
    if (!executor) return kInvalidArgument;
    *executor = {};
    executor->env = env;
    executor->requestedWorkers = -1;
    executor->pinWorkers = 1;
    const Status status = construct_LinkedBlockingQueue(&executor->taskQueue, env);
    return status != kOk ? status : construct_LinkedBlockingQueue(&executor->doneQueue, env);
}

Status ParallelExecutor_init(ParallelExecutor* executor, int32_t maxThreads, int32_t queueCapacity) {
    if (!executor || maxThreads < 1 || queueCapacity < 1) return kInvalidArgument;
    if (executor->requestedWorkers == 0 && !executor->callerParticipates) return kInvalidArgument;
    const Status status = ParallelExecutor_recycle(executor);
    if (status != kOk) return status;
    return executor->pel ? initOnPel(executor, queueCapacity)
                         : initThreads(executor, maxThreads, queueCapacity);
}

Status ParallelExecutor_recycle(ParallelExecutor* executor) {
    if (!executor) return kInvalidArgument;
    const ParallelExecutorSettings settings = *executor;
    Status status = destruct_ParallelExecutor(executor);
    if (status != kOk) return status;
    status = construct_ParallelExecutor(executor, settings.env);
    static_cast<ParallelExecutorSettings&>(*executor) = settings;
    return status;
}

Status destruct_ParallelExecutor(ParallelExecutor* executor) {
    if (!executor) return kInvalidArgument;
    Status status = ParallelExecutor_shutdown(executor);
    status |= ParallelExecutor_join(executor);
    if (executor->threads) {
        status |= stopWorkers(executor);
        Heap2_free(heapOf(executor), executor->threads);
    }
    if (executor->taskPool) Heap2_free(heapOf(executor), executor->taskPool);
    status |= destruct_LinkedBlockingQueue(&executor->taskQueue);
    status |= destruct_LinkedBlockingQueue(&executor->doneQueue);
    *executor = {};
    return status;
}

Status ParallelExecutor_shutdown(ParallelExecutor* executor) {
    if (!executor) return kInvalidArgument;
    AtomicInt32_getAndSet(&executor->isShutDown, 1);
    return kOk;
}

Status ParallelExecutor_fork(ParallelExecutor* executor, TaskFunction function, const void* args,
                             uint32_t argsSize) {
    if (!function || (argsSize > 0 && !args)) return kInvalidArgument;
    if (!executor) return function(const_cast<void*>(args));
    if (atomicGet(&executor->isShutDown)) return kSkipped;
    if (executor->pel) return forkOnPel(executor, function, args, argsSize);

    ParallelExecutorTask* task = makeTask(executor, function, argsSize);
    if (!task) return kOutOfMemory;
    if (argsSize > 0) std::memcpy(argumentsOf(task), args, argsSize);
    const Status status = ParallelExecutor_fork_v1(executor, task);
    if (status != kOk) ParallelExecutor_deleteTask(executor, task);
    return status;
}

Status ParallelExecutor_fork_v1(ParallelExecutor* executor, ParallelExecutorTask* task) {
    if (!executor || !task) return kInvalidArgument;
    if (executor->pel) return kUnsupported;
    const Status started = startWorkers(executor);
    const bool runs = executor->startedThreads > 0 || executor->callerParticipates;
    return runs && ParallelExecutor_offer(executor, task) ? kOk : started | kInvalidState;
}

Status ParallelExecutor_join(ParallelExecutor* executor) {
    uint32_t results = 0;
    return ParallelExecutor_join2(executor, &results) | static_cast<Status>(results);
}

Status ParallelExecutor_join2(ParallelExecutor* executor, uint32_t* results) {
    uint32_t ored = 0;
    Status status = kOk;
    if (executor && executor->pel) {
        status = joinOnPel(executor, &ored);
    } else if (executor && atomicGet(&executor->pendingTasks) > 0) {
        CallerAffinity affinity(executor);
        do {
            auto* task = static_cast<ParallelExecutorTask*>(takeFinished(executor));
            ored |= static_cast<uint32_t>(task->result);
            ParallelExecutor_deleteTask(executor, task);
        } while (AtomicInt32_decrementAndGet(&executor->pendingTasks) > 0);
    }
    if (results) *results = ored;
    return status;
}

Status ParallelExecutor_execute(ParallelExecutor* executor, RangeKernel kernel, void* arg, int32_t count,
                                uint32_t* results) {
    if (!kernel) return kInvalidArgument;
    uint32_t ored = 0;
    Status status;
    if (executor && !executor->threads && !executor->taskPool) {
        status = kInvalidState;  // not initialised
    } else if (executor && !executor->pel) {
        status = executeOnWorkers(executor, kernel, arg, count, &ored);
    } else {
        Pel* pel = executor ? executor->pel : nullptr;
        if (count < 1) count = Pel_getNumberOfWorkers(pel);
        status = forItems(pel, count, [&](int32_t index) {
            __atomic_fetch_or(&ored, static_cast<uint32_t>(kernel(arg, index, count)), __ATOMIC_SEQ_CST);
            return kOk;
        });
    }
    if (results) *results = ored;
    return status;
}

ParallelExecutorTask* ParallelExecutor_newTask(ParallelExecutor* executor, TaskFunction function,
                                               const void* args, int32_t argsSize) {
    if (argsSize != 0 && !args) return nullptr;
    ParallelExecutorTask* task = makeTask(executor, function, argsSize);
    if (task && argsSize > 0) std::memcpy(argumentsOf(task), args, static_cast<size_t>(argsSize));
    return task;
}

ParallelExecutorTask* ParallelExecutor_newTask_v1(ParallelExecutor* executor, TaskFunction function,
                                                  int32_t argsSize) {
    ParallelExecutorTask* task = makeTask(executor, function, argsSize);
    if (task && argsSize > 0) std::memset(argumentsOf(task), 0, static_cast<size_t>(argsSize));
    return task;
}

Status ParallelExecutor_deleteTask(ParallelExecutor* executor, ParallelExecutorTask* task) {
    if (!executor || !task) return kInvalidArgument;
    if (executor->pel) return kUnsupported;
    return Heap2_free(heapOf(executor), task);
}

int32_t ParallelExecutor_put(ParallelExecutor* executor, ParallelExecutorTask* task) {
    return insertTask(executor, task, LinkedBlockingQueue_put);
}

int32_t ParallelExecutor_offer(ParallelExecutor* executor, ParallelExecutorTask* task) {
    return insertTask(executor, task, LinkedBlockingQueue_offer);
}

int32_t ParallelExecutor_offerMillis(ParallelExecutor* executor, ParallelExecutorTask* task, int32_t millis) {
    return insertTask(executor, task, [millis](LinkedBlockingQueue* queue, void* record) {
        return LinkedBlockingQueue_offerMillis(queue, record, millis);
    });
}

ParallelExecutorTask* ParallelExecutor_take(ParallelExecutor* executor) {
    return removeTask(executor, LinkedBlockingQueue_take);
}

ParallelExecutorTask* ParallelExecutor_poll(ParallelExecutor* executor) {
    return removeTask(executor, LinkedBlockingQueue_poll);
}

ParallelExecutorTask* ParallelExecutor_pollMillis(ParallelExecutor* executor, int32_t millis) {
    return removeTask(executor, [millis](LinkedBlockingQueue* queue) {
        return LinkedBlockingQueue_pollMillis(queue, millis);
    });
}

int32_t ParallelExecutor_getNumberOfTasks(ParallelExecutor* executor) {
    return executor && !executor->pel ? atomicGet(&executor->pendingTasks) : -1;
}

int32_t ParallelExecutor_getNumberOfWaitingTasks(ParallelExecutor* executor) {
    return executor && !executor->pel ? LinkedBlockingQueue_size(&executor->taskQueue) : -1;
}

int32_t ParallelExecutor_getNumberOfFinishedTasks(ParallelExecutor* executor) {
    return executor && !executor->pel ? LinkedBlockingQueue_size(&executor->doneQueue) : -1;
}

}  // namespace KAV_ENGINE
