// Which operations join the executor, and which leave it to their caller.
#include "image_proc/arithmetic.h"
#include "image_proc/filters.h"
#include "image_proc/image_proc_test.h"

namespace KAV_ENGINE {
namespace {

using Operation = Status (*)(ImageProc* proc, Image* dst, const Image* src);

template <auto kOperation, int32_t... kNumbers>
Status ofOne(ImageProc* proc, Image* dst, const Image* src) {
    return kOperation(proc, dst, src, kNumbers...);
}
template <auto kOperation, int32_t... kNumbers>
Status ofTwo(ImageProc* proc, Image* dst, const Image* src) {
    return kOperation(proc, dst, src, src, kNumbers...);
}

enum Joins { kNever, kWithSeveralWorkers, kAlways };

constexpr struct {
    Operation run;
    ImageFormat dst, src;
    Joins joins;
} kCases[] = {
    {ofOne<ImageProc_abs>, kFloat, kFloat, kNever},
    {ofTwo<ImageProc_add>, kUint8, kUint8, kNever},
    {ofTwo<ImageProc_add>, kFloat, kFloat, kAlways},
    {ofTwo<ImageProc_sub>, kUint8, kYuv420Semiplanar, kNever},
    {ofTwo<ImageProc_sub>, kFloat, kFloat, kAlways},
    {ofTwo<ImageProc_abssub>, kFloat, kFloat, kNever},
    {ofTwo<ImageProc_abssub>, kYuv420Semiplanar, kYuv420Semiplanar, kNever},
    {ofTwo<ImageProc_abssub>, kUint8, kYuv420Semiplanar, kAlways},
    {ofTwo<ImageProc_mul>, kUint16, kUint16, kNever},
    {ofTwo<ImageProc_mul>, kFloat, kFloat, kAlways},
    {ofTwo<ImageProc_div>, kInt32, kInt32, kNever},
    {ofTwo<ImageProc_div>, kFloat, kFloat, kAlways},
    {ofTwo<ImageProc_mla>, kFloat, kFloat, kAlways},
    {ofTwo<ImageProc_max>, kFloat, kFloat, kNever},
    {ofTwo<ImageProc_min>, kInt32, kUint8, kNever},
    {ofTwo<ImageProc_min>, kUint8, kUint8, kAlways},
    {ofOne<ImageProc_n_add, 1>, kFloat, kFloat, kNever},
    {ofOne<ImageProc_n_shift, 1>, kUint8, kUint8, kNever},
    {ofOne<ImageProc_n_shift, -1>, kUint16, kInt32, kNever},
    {ofOne<ImageProc_n_shift, 1>, kUint8, kUint16, kAlways},
    {ofOne<ImageProc_n_shift, -1>, kUint16, kYvu420Semiplanar, kAlways},
    {ofOne<ImageProc_boxBlur, 3>, kUint8, kUint8, kNever},
    {ofOne<ImageProc_filterLaplacian>, kUint8, kUint8, kNever},
    {ofOne<ImageProc_filterLaplacian>, kUint16, kUint16, kNever},
    {ofOne<ImageProc_filterLaplacian>, kFloat, kFloat, kNever},
    {ofOne<ImageProc_filterRankMax5x5>, kUint8, kUint8, kNever},
    {ofOne<ImageProc_filterRankMax3x3>, kUint8, kUint8, kAlways},
    {ofOne<ImageProc_filterSharpen, 1024>, kUint8, kUint8, kWithSeveralWorkers},
    {ofOne<ImageProc_filterAveraging3x3>, kUint8, kUint8, kWithSeveralWorkers},
    {ofOne<ImageProc_filterGaussianBlur3x3_uint16, 1>, kUint16, kUint16, kWithSeveralWorkers},
    {ofOne<ImageProc_filterGaussianBlur5x5_uint16, 1>, kUint16, kUint16, kWithSeveralWorkers},
};

using ExecutorUse = ImageProcTest;

// The failure of a task that was forked beforehand goes to whoever joins first.
TEST_F(ExecutorUse, OperationsOnTheCallingThreadLeaveTheCallersTasksAlone) {
    for (const int32_t workers : {1, 2}) {
        ParallelExecutor executor;
        construct_ParallelExecutor(&executor, env_);
        executor.callerParticipates = workers - 1;
        executor.requestedWorkers = 1;
        ASSERT_EQ(kOk, ParallelExecutor_init(&executor, 1, 64));
        ImageProc proc = {env_.heap(), &executor};
        for (const auto& c : kCases) {
            SCOPED_TRACE(testing::Message() << "case " << &c - kCases << ", workers " << workers);
            const bool joins = c.joins == kAlways || (c.joins == kWithSeveralWorkers && workers > 1);
            const TaskFunction fail = [](void*) { return kFailure; };
            EXPECT_EQ(kOk, ParallelExecutor_fork(&executor, fail, nullptr, 0));
            EXPECT_EQ(joins ? kFailure : kOk, c.run(&proc, TestImage(c.dst, 8, 64), TestImage(c.src, 8, 64)));
            EXPECT_EQ(joins ? kOk : kFailure, ParallelExecutor_join(&executor));
        }
        destruct_ParallelExecutor(&executor);
    }
}

}  // namespace
}  // namespace KAV_ENGINE
