// The calls of the tone mapping: what they refuse, and what they leave behind when they fail.
#include <set>
#include <vector>

#include "interface/wdr2/context.h"
#include "interface/wdr2/tone_mapper.h"

namespace KAV_ENGINE {
namespace {

// Drives the C calls of the tone mapping with arguments at and beyond their limits and compares
// the status each returns. The first tests cover sizes, buffers, levels and picture records,
// mostly through a ToneMapper that holds one instance. The Wdr2Failures tests then make set-up or
// drawing fail by size, by a short buffer, by a missing entry point or by a full heap. Their
// fixture notes the thread count in the shared `platform` before each test and compares it,
// together with the EGL state, once the instance is gone.
constexpr int32_t kSide = 16;

// The handle's value is the address of the instance itself, so tests can look at parameters and
// heap directly. After finalize the result is null.
Wdr2Instance* instanceOf(kavori_Wdr2* handle) {
    return reinterpret_cast<Wdr2Instance*>(*handle);
}

// The tests below compare a used picture with a new noise(), so this has to give the same pixels
// each time.
Picture noise(int32_t width = kSide, int32_t height = kSide) {
    Picture picture(width, height);
    picture.noise();
    return picture;
}

TEST(Wdr2Calls, OnlyEvenSemiplanarPicturesHaveABufferSize) {
    const struct {
        int32_t width, height;
        const char* format;
        // What initialize returns for the row. The buffer size call answers each row with the same
        // 0xFFFFFFFF and so does not tell the reasons apart.
        Status initialized;
    } cases[] = {
        {16, 16, "YUV420_PLANAR", kUnsupported},
        {16, 16, "unknown", kUnsupported},
        {16, 16, nullptr, kUnsupported},
        {17, 16, kUFirst, kInvalidArgument},
        {16, 19, kUFirst, kInvalidArgument},
        {14, 16, kUFirst, kInvalidArgument},
        {16, -16, kUFirst, kInvalidArgument},
        {18000, 18000, kUFirst, kOutOfMemory},
        {32768, 32768, kUFirst, kOutOfMemory},
        {8000000, 16, kUFirst, kOutOfMemory},
        {INT32_MAX - 1, INT32_MAX - 1, kUFirst, kOutOfMemory},
    };
    // INT32_MAX - 1 is even and 32768 squared is 2^30, twice which is one more than INT32_MAX.
    // These rows therefore pass the check for even sides and have to be caught by a size computed
    // in more than 32 bits.
    std::vector<uint8_t> buffer(1 << 20);
    for (const auto& c : cases) {
        kavori_Wdr2 handle = nullptr;
        EXPECT_EQ(0xFFFFFFFF, kavori_Wdr2_getBufferSize(c.width, c.height, c.format)) << c.width;
        EXPECT_EQ(c.initialized,
                  kavori_Wdr2_initialize(&handle, buffer.data(), 1 << 20, c.width, c.height, c.format))
            << c.width;
        EXPECT_EQ(nullptr, handle);
    }
    // Records are a little larger with 64-bit pointers.
    const double expected = 2 * 1920 * 1080 + 16 * 480 * 270 + 10949056 + 1024 + 89188;
    // The centre is moved up by the tolerance, so the size may exceed the expected 17260068 by up
    // to 20000 bytes but may not fall below it.
    EXPECT_NEAR(expected + 10000, kavori_Wdr2_getBufferSize(1920, 1080, "YVU420_SEMIPLANAR"), 10000);
}

TEST(Wdr2Calls, InitializeChecksItsBufferAndLevel) {
    std::vector<uint8_t> buffer(kavori_Wdr2_getBufferSize(kSide, kSide, kUFirst));
    const auto size = static_cast<int32_t>(buffer.size());
    kavori_Wdr2 handle = nullptr;
    const kavori_Wdr2_InitParams params = {9, 9, 9, 9, 9, 0, 9, {1, 2, 3}};
    // Fixes size, format and parameters, so that each call below differs from a good one in a
    // single argument.
    const auto initialize = [&](kavori_Wdr2* wdr, void* memory, int32_t bytes, int32_t gammaLevel) {
        return kavori_Wdr2_initializeWithParameter2(wdr, memory, bytes, kSide, kSide, kUFirst, gammaLevel,
                                                    &params);
    };
    EXPECT_EQ(kInvalidArgument, initialize(nullptr, buffer.data(), size, 5));
    EXPECT_EQ(kBadWorkBuffer, initialize(&handle, nullptr, size, 5));
    // 89188 bytes are still refused as a bad buffer. Somewhat larger ones get further and end in
    // kOutOfMemory, as ABufferThatRunsOutAnywhereIsGivenBack shows.
    for (const int32_t bytes : {-1, 0, 89187, 89188})
        EXPECT_EQ(kBadWorkBuffer, initialize(&handle, buffer.data(), bytes, 5));
    for (const int32_t level : {-1, 11})
        EXPECT_EQ(kInvalidArgument, initialize(&handle, buffer.data(), size, level));
    EXPECT_EQ(nullptr, handle);

    ASSERT_EQ(kOk, initialize(&handle, buffer.data(), size, 10));
    // The instance lies at the very start of the caller's memory, so `buffer` has to outlive the
    // handle.
    EXPECT_EQ(static_cast<void*>(buffer.data()), handle);
    const Wdr2InitParams& taken = instanceOf(&handle)->parameters.init;
    EXPECT_FLOAT_EQ(3.4f, taken.gamma);
    // 3.4, 4 and 1 are not among the 9s and the 0 handed in, so initialize puts its own values in
    // their place, while the 3 in the last field comes through as given.
    EXPECT_TRUE(taken.movingAverageLength == 4 && taken.expandHistogram == 1 && taken.reserved[2] == 3);

    Picture picture = noise();
    const kavori_ImageData record = picture.record();
    // Neither startPicture nor startMovie has been called yet, so even good records are refused,
    // and with a status of their own.
    EXPECT_EQ(kInvalidState, kavori_Wdr2_exec(&handle, &record, nullptr, &record));
    EXPECT_EQ(kOk, kavori_Wdr2_finalize(&handle));
    // Finalize clears the handle, so a finalized one is answered like a null pointer, and a second
    // finalize is refused too.
    for (const auto call : {kavori_Wdr2_startPicture, kavori_Wdr2_startMovie, kavori_Wdr2_finalize}) {
        EXPECT_EQ(kInvalidArgument, call(&handle));
        EXPECT_EQ(kInvalidArgument, call(nullptr));
    }
}

TEST(Wdr2Calls, LevelsKeepToTheirRanges) {
    const struct {
        int32_t (*set)(kavori_Wdr2*, int32_t);
        int32_t (*get)(kavori_Wdr2*, int32_t*);
        int32_t atFirst, highest;
    } levels[] = {
        {kavori_Wdr2_setFilterSizeRate, kavori_Wdr2_getFilterSizeRate, 8, 100},
        {kavori_Wdr2_setSigmaLevel, kavori_Wdr2_getSigmaLevel, 5, 10},
        {kavori_Wdr2_setShadowContrastLevel, kavori_Wdr2_getShadowContrastLevel, 5, 10},
        {kavori_Wdr2_setHighlightContrastLevel, kavori_Wdr2_getHighlightContrastLevel, 5, 10},
        {kavori_Wdr2_setGainLevel, kavori_Wdr2_getGainLevel, 6, 10},
    };
    ToneMapper mapper(kSide, kSide, 7);
    const auto valueOf = [&](auto get) {
        // Begins at -1, which is no level, so a getter that writes nothing cannot pass.
        int32_t value = -1;
        EXPECT_EQ(kOk, get(mapper, &value));
        return value;
    };
    EXPECT_EQ(7, valueOf(kavori_Wdr2_getGammaLevel));
    for (const auto& level : levels) {
        // Has to come before the setters, since it reads the value the instance began with.
        EXPECT_EQ(level.atFirst, valueOf(level.get));
        // The highest value is set last, and the refused ones after it must not replace it. Sigma,
        // for example, begins at 5, takes 0 and 10, refuses -1 and 11, and still reads 10.
        for (const int32_t good : {0, level.highest}) EXPECT_EQ(kOk, level.set(mapper, good));
        for (const int32_t bad : {-1, level.highest + 1}) EXPECT_EQ(kInvalidArgument, level.set(mapper, bad));
        EXPECT_EQ(level.highest, valueOf(level.get));
        EXPECT_EQ(kInvalidArgument, level.get(mapper, nullptr));
    }

    const Wdr2Levels chosen = {.gamma = 0,
                               .filterSizeRate = 30,
                               .sigma = 10,
                               .shadowContrast = 1,
                               .highlightContrast = 5,
                               .gain = 9};
    Wdr2ExecParams exec;
    kavori_Wdr2_levelsToExecParams(&chosen, &exec);
    // Gain 9 becomes 5.5, which fits 1 + level / 2. Contrast levels 1 and 5 become 0.4 and 2
    // percent, so 0.4 for each level, and the filter size passes through unchanged.
    EXPECT_EQ((std::vector{5.5f, 0.4f, 2.0f, 30.0f}),
              (std::vector{exec.gain, exec.shadowPercent, exec.highlightPercent, exec.filterSizePercent}));
    EXPECT_FLOAT_EQ(11.0f / 30, exec.sigma);
}

TEST(Wdr2Calls, ExecTakesOnlyPicturesOfItsSize) {
    ToneMapper mapper(kSide, kSide);
    Picture picture = noise();
    const kavori_ImageData good = picture.record();
    kavori_ImageData bad[] = {good, good, good, good};
    // Changed by 2 so that the sides stay even, and it is the difference from the instance's 16
    // that counts.
    bad[0].width += 2;
    bad[1].height -= 2;
    bad[2].planes[0] = bad[3].planes[1] = nullptr;
    // Each bad record is tried as output, as next picture and as input, with good ones in the
    // other places. The next picture alone may be null.
    for (const kavori_ImageData& record : bad) {
        EXPECT_EQ(kInvalidArgument, kavori_Wdr2_exec(mapper, &record, nullptr, &good));
        EXPECT_EQ(kInvalidArgument, kavori_Wdr2_exec(mapper, &good, &record, &good));
        EXPECT_EQ(kInvalidArgument, kavori_Wdr2_exec(mapper, &good, nullptr, &record));
    }
    EXPECT_EQ(kInvalidArgument, kavori_Wdr2_exec(mapper, nullptr, nullptr, &good));
    EXPECT_EQ(kInvalidArgument, kavori_Wdr2_exec(mapper, &good, nullptr, nullptr));
    // `good` points at these pixels and was the output of several refused calls, so they must all
    // have been refused before anything was drawn.
    EXPECT_TRUE(noise() == picture);
}

TEST(Wdr2Calls, TheBufferSizeIsEnoughForEveryShape) {
    // Besides the smallest size these are sides that 4 does not divide and long strips in both
    // directions. The first pair names its type so that the list can be deduced.
    for (const auto& [width, height] : {std::pair{16, 16}, {18, 16}, {8190, 16}, {18, 8190}}) {
        ToneMapper mapper(width, height);
        Picture picture = noise(width, height), next = picture;
        ASSERT_EQ(kOk, kavori_Wdr2_setFilterSizeRate(mapper, 100));
        // Maps in place at the largest filter size and analyses a next picture as well, so the
        // memory for that has to fit in the computed size too.
        EXPECT_EQ(kOk, mapper.exec(picture, &next, picture)) << width << "x" << height;
    }
}

// No worker stays in the buffer, and no context in EGL.
class Wdr2Failures : public testing::Test {
  protected:
    // EGL keeps a current context for each thread, so this looks at the thread of the test. Call
    // it when the instance is finalized or its initialize has failed.
    void expectNothingLeft() const {
        EXPECT_EQ(threadsBefore_, platform.threads);
        EXPECT_EQ(EGL_NO_CONTEXT, eglGetCurrentContext());
        EXPECT_FALSE(exists(platform.lastContext, platform.lastSurface));
    }

  private:
    // GoogleTest makes a new fixture for each test, so this is the count just before the test's
    // own body runs.
    const int32_t threadsBefore_ = platform.threads;
};

TEST_F(Wdr2Failures, APictureBeyondTheGpuIsRefused) {
    // The width passes the argument checks and fails later, hence kFailure and not
    // kInvalidArgument. The temporary mapper is gone by the end of this statement, before the next
    // one looks for leftovers.
    EXPECT_EQ(kFailure, ToneMapper(40000, 16).status());
    expectNothingLeft();
}

TEST_F(Wdr2Failures, ABufferThatRunsOutAnywhereIsGivenBack) {
    std::vector<uint8_t> buffer(200000);
    kavori_Wdr2 handle = nullptr;
    std::set<Status> outcomes;
    // Steps of 900 bytes let the memory run out at many different points of the set-up. The loop
    // ends with the first size that works, and the same buffer is used again after each failure.
    for (int32_t size = 89188; !handle && size < 200000; size += 900) {
        outcomes.insert(kavori_Wdr2_initialize(&handle, buffer.data(), size, 18, kSide, kUFirst));
        if (!handle) expectNothingLeft();
    }
    // All three outcomes have to occur and no other may, so running out of memory must not show up
    // as kFailure.
    EXPECT_EQ((std::set{kBadWorkBuffer, kOutOfMemory, kOk}), outcomes);
    EXPECT_EQ(kOk, kavori_Wdr2_finalize(&handle));
}

TEST_F(Wdr2Failures, WhicheverGlCallFailsIsToldOfAndUndone) {
    // The OR of all calls in the life of an instance.
    const auto live = [] {
        ToneMapper mapper(kSide, kSide);
        if (mapper.status() != kOk) return mapper.status();
        Picture picture = noise();
        const Status status = mapper.exec(picture, nullptr, picture);
        // Holds both ways: a failed exec leaves the picture as it was, and a successful one
        // changes it.
        EXPECT_EQ(status != kOk, noise() == picture);
        const Status finalized = kavori_Wdr2_finalize(mapper);
        EXPECT_EQ(nullptr, instanceOf(mapper));
        // A failure in either call shows in the result. As the caller expects exactly kFailure,
        // neither call may return a different error.
        return status | finalized;
    };
    const FreshEntryPoints all;
    ASSERT_EQ(kOk, live());
    expectNothingLeft();
    // A copy, so that the look-ups of the runs below cannot change the list being walked.
    const std::vector<std::string> used = platform.lookUps;
    // Without this an empty list would let the loop pass without testing anything.
    ASSERT_GT(used.size(), 40u);
    for (const std::string& name : used) {
        SCOPED_TRACE(name);
        // Withholds a single entry point until the end of this round. The trace names it if a
        // check fails.
        const FreshEntryPoints without(name);
        EXPECT_EQ(kFailure, live());
        expectNothingLeft();
    }
}

TEST_F(Wdr2Failures, NothingIsDrawnFromAFailedAnalysis) {
    ToneMapper mapper(kSide, kSide);
    Picture first = noise(), second(kSide, kSide, [](int32_t x, int32_t) { return 4 * x; }),
            out(kSide, kSide);
    // Mapped before startMovie, so `expected` comes from an analysis of `second` itself.
    const Picture blank = out, expected = mapper.map(second);
    const auto withoutHeap = [&](Picture* next, Picture& in) {
        // Takes the largest free block until none is left, so that exec finds no memory.
        // Afterwards the blocks go back, and the same instance can work on.
        Heap2* heap = &instanceOf(mapper)->env.heap;
        std::vector<void*> blocks;
        while (Heap2_getFreeSize(heap) > 0) blocks.push_back(Heap2_malloc(heap, Heap2_getFreeSize(heap)));
        const Status status = mapper.exec(out, next, in);
        for (void* block : blocks) Heap2_free(heap, block);
        return status;
    };
    ASSERT_EQ(kOk, kavori_Wdr2_startMovie(mapper));
    // The movie has just begun and there is no analysis yet, so exec has to make one for `first`,
    // fails, and must leave `out` blank.
    EXPECT_EQ(kOutOfMemory, withoutHeap(nullptr, first));
    EXPECT_TRUE(blank == out);

    // Announcing `first` as its own successor leaves its analysis ready. What fails in the next
    // call is therefore the analysis of `second`.
    mapper.map(first, &first);
    EXPECT_EQ(kOutOfMemory, withoutHeap(&second, first));
    // An exec without a new analysis would go on with the old one. Equality shows that the failed
    // one was dropped and `second` analysed afresh.
    EXPECT_TRUE(expected == mapper.map(second)) << "it had to be analysed after all";
}

}  // namespace
}  // namespace KAV_ENGINE
