// What holds for every operation: no result depends on bands, pitches or in-place use, and nothing outside
// the pixels is touched.
#include <functional>

#include "image_proc/arithmetic.h"
#include "image_proc/filters.h"
#include "image_proc/image_proc_test.h"
#include "image_proc/to_bytes.h"

namespace KAV_ENGINE {
namespace {

// One row of the table that the tests loop over. Equal formats and a ratio of 1 to 1 also mark an
// operation as fit for in-place use.
struct Operation {
    const char* name;
    ImageFormat dst, src;
    int32_t numerator, denominator;  // of the destination's size to the source's
    Status (*run)(ImageProc* proc, Image* dst, Image* src);
};

// Gives a library function the one signature that Operation::run can point to; the arguments
// convert inside the call, so Function may take a const source.
template <auto Function>
Status plain(ImageProc* proc, Image* dst, Image* src) {
    return Function(proc, dst, src);
}
// Sigma is passed in tenths because floating-point template arguments are not available before
// C++20: 12 means 1.2 and 160 means 16.
template <auto Function, int kTenths>
Status blur(ImageProc* proc, Image* dst, Image* src) {
    return Function(proc, dst, src, kTenths / 10.0);
}

constexpr auto kResize = plain<ImageProc_resizeImage>;
constexpr auto kConvert = plain<ImageProc_cvt>;
constexpr auto kShrink = plain<ImageProc_shrinkImage>;

// The hash below runs through the results in this order, so adding, removing or moving a row
// changes the expected number. Rows with different formats take part in the comparison of bands
// and pitches, but not in the in-place or constant-image checks.
const Operation kOperations[] = {
    {"enlarge", kUint8, kUint8, 8, 5, kResize},
    {"enlarge", kYuv420Planar, kYuv420Planar, 8, 5, kResize},
    {"enlarge", kYuv420Semiplanar, kYuv420Semiplanar, 8, 5, kResize},
    {"enlarge", kUint16, kUint16, 8, 5, kResize},
    {"enlarge", kRgb888, kRgb888, 8, 5, kResize},
    {"enlarge", kRgba8888, kRgba8888, 8, 5, kResize},
    {"enlarge", kBgra8888, kBgra8888, 8, 5, kResize},
    {"reduce", kUint8, kYuv420Semiplanar, 3, 5, kResize},
    {"reduce", kYvu420Semiplanar, kYvu420Semiplanar, 3, 5, kResize},
    {"reduce", kInt32, kInt32, 3, 5, kResize},
    {"reduce", kUint88, kUint88, 3, 5, kResize},
    {"shrink", kUint8, kUint8, 2, 5, kShrink},
    {"shrink", kYuv420Semiplanar, kYuv420Semiplanar, 2, 5, kShrink},
    {"shrink", kRgb888, kRgb888, 2, 5, kShrink},
    {"convert", kRgba8888, kYuv420Semiplanar, 1, 1, kConvert},
    {"convert", kBgr888, kYvu420Semiplanar, 1, 1, kConvert},
    {"convert", kYuv420Semiplanar, kRgb888, 1, 1, kConvert},
    {"convert", kYuv420Semiplanar, kYuv420Semiplanar, 1, 1, kConvert},
    {"convert", kFloat, kUint8, 1, 1, kConvert},
    {"convert", kRgb888, kUint8, 1, 1, kConvert},
    {"small blur", kUint8, kUint8, 1, 1, blur<ImageProc_gaussBlur2, 12>},
    {"small blur", kUint16, kUint16, 1, 1, blur<ImageProc_gaussBlur2, 12>},
    {"small blur", kYuv420Semiplanar, kYuv420Semiplanar, 1, 1, blur<ImageProc_gaussBlur2, 12>},
    {"blur", kRgb888, kRgb888, 1, 1, blur<ImageProc_gaussBlur2, 30>},
    {"blur", kUint16, kUint16, 1, 1, blur<ImageProc_gaussBlur2, 30>},
    {"blur", kUint88, kUint88, 1, 1, blur<ImageProc_gaussBlur2, 30>},
    {"blur", kYuv420Semiplanar, kYuv420Semiplanar, 1, 1, blur<ImageProc_gaussBlur2, 30>},
    {"large blur", kUint8, kUint8, 1, 1, blur<ImageProc_pgaussBlur, 160>},
    {"large blur", kYuv420Semiplanar, kYuv420Semiplanar, 1, 1, blur<ImageProc_pgaussBlur, 160>},
};

class Operations : public ImageProcTest {};

// Each operation runs first on the calling thread with tight rows, which gives the reference, then
// on workers with padded source and destination, and last in place where that is possible.
// Equality among the runs finds dependence on bands or pitch; the hash finds changes that affect
// them all alike.
TEST_F(Operations, GiveTheSameBytesForAnyCutPitchAndPlace) {
    constexpr int32_t kSizes[][2] = {{1, 1}, {2, 3}, {7, 5}, {17, 9}, {36, 41}, {75, 70}};
    uint32_t hash = 2166136261;  // of all results, which are the same on every machine
    for (const Operation& operation : kOperations) {
        for (const auto& [width, height] : kSizes) {
            SCOPED_TRACE(testing::Message() << operation.name << " " << Image_getImageFormatStr(operation.src)
                                            << " " << width << "x" << height);
            // Division cuts the size and at least one pixel remains: at 3 to 5, a side of 1 would
            // become 0 and is raised to 1, while 36 becomes 21.
            const auto scaled = [&](int32_t side) {
                return std::max(side * operation.numerator / operation.denominator, 1);
            };
            TestImage src(operation.src, width, height), padded(operation.src, width, height, 11);
            // The same seed must give both sources the same pixels despite their pitches, or the
            // later comparisons would mean nothing.
            src.noise(1);
            padded.noise(1);
            TestImage result(operation.dst, scaled(width), scaled(height));
            TestImage banded(operation.dst, scaled(width), scaled(height), 7);
            ASSERT_EQ(kOk, operation.run(&proc_, result, src));
            ASSERT_EQ(kOk, operation.run(&parallel_, banded, padded));
            EXPECT_EQ(result.bytes(), banded.bytes());
            // Hashing one result is enough, as the banded one has just been compared with it. The
            // value is carried from one operation and size to the next.
            hash = result.hash(hash);
            // This run comes last because it overwrites its source. It needs a destination of the
            // same format and size.
            if (operation.dst == operation.src && operation.numerator == operation.denominator) {
                ASSERT_EQ(kOk, operation.run(&parallel_, padded, padded));
                EXPECT_EQ(result.bytes(), padded.bytes()) << "in place";
            }
        }
    }
    EXPECT_EQ(3657350555u, hash);
}

// Whatever the sizes, chroma included, a constant image stays what it is.
TEST_F(Operations, KeepConstantImages) {
    for (const Operation& operation : kOperations) {
        // A change of format has no constant to compare with. 16-bit samples are left out because
        // truncation in their blurs may return slightly less than the constant.
        if (operation.dst != operation.src || operation.dst == kUint16) continue;
        for (const int32_t value : {1, 255}) {
            SCOPED_TRACE(testing::Message()
                         << operation.name << " " << Image_getImageFormatStr(operation.src) << " " << value);
            TestImage src(operation.src, 45, 37);
            src.noise(1, 1);
            for (int32_t p = 0; p < 3; ++p) src.set(std::vector<uint8_t>(src.plane(p).size(), value), p);
            // Bytes of 255 would make each int32_t sample -1, so real samples replace them. 255 <<
            // 22 is 1069547520, large enough to strain the interpolation and still within int32_t.
            if (operation.src == kInt32) src.set(std::vector<int32_t>(45 * 37, value << 22));
            // At 8 to 5 the destination is 72x59 and at 2 to 5 it is 18x14, so the odd sizes make
            // chroma planes round up as well.
            TestImage dst(operation.dst, 45 * operation.numerator / operation.denominator,
                          37 * operation.numerator / operation.denominator);
            ASSERT_EQ(kOk, operation.run(&proc_, dst, src));
            if (operation.src == kInt32) {
                for (const int32_t sample : dst.plane<int32_t>()) ASSERT_EQ(value << 22, sample);
            } else {
                for (const uint8_t sample : dst.bytes()) ASSERT_EQ(value, sample);
            }
        }
    }
}

// These take an image for what they need, whatever its format says, as long as it has the bytes.
TEST_F(Operations, RefusePixelsThatAreTooNarrow) {
    constexpr int32_t kSide = 6;
    // These are the fixed operands that the cases share. Their contents change from case to case,
    // which does no harm because only statuses are checked.
    TestImage bytes(kUint8, kSide, kSide), words(kUint16, kSide, kSide), ints(kInt32, kSide, kSide),
        yuv(kYuv420Semiplanar, kSide, kSide);
    ImageProc* proc = &proc_;
    // Each case puts the image under test in one operand's place and lists formats that must pass
    // and formats that must fail there. An empty refused list means that the case only checks
    // acceptance. For the 16-bit blurs, kUint88 or kInt16 will do, but kUint8 has half the bytes
    // needed.
    const struct {
        std::function<Status(Image*)> run;
        std::vector<ImageFormat> taken, refused;
    } cases[] = {
        {[&](Image* x) { return ImageProc_filterGaussianBlur3x3_uint16(proc, x, words, 1); },
         {kInt16, kYuv422Yuyv, kInt32},
         {kUint8, kYuv420Semiplanar, kBayer10M8L2PackedRggb}},
        {[&](Image* x) { return ImageProc_filterGaussianBlur5x5_uint16(proc, words, x, 1); },
         {kInt16},
         {kUint8}},
        {[&](Image* x) { return ImageProc_filterGaussianBlur7x7_uint16(proc, x, x, 1); },
         {kUint88},
         {kUint8}},
        {[&](Image* x) { return ImageProc_filterGaussianBlur7x7_uint88(proc, x, x, 1); },
         {kUint16},
         {kUint8}},
        {[&](Image* x) { return ImageProc_ImageFloat_clearY(proc, x, 1); }, {kInt32, kRgba8888}, {kRgb888}},
        {[&](Image* x) { return ImageProc_ImageInt32_toUint8(proc, bytes, x, 0, 0); }, {kFloat}, {kUint16}},
        {[&](Image* x) { return ImageProc_ImageFloat_toUint8(proc, bytes, x, 0, 9); }, {kInt32}, {kRgb888}},
        {[&](Image* x) { return ImageProc_add(proc, ints, ints, x); }, {kFloat}, {kUint8, kRgb888}},
        {[&](Image* x) { return ImageProc_sub(proc, words, words, x); }, {kUint88}, {kUint8}},
        {[&](Image* x) { return ImageProc_add(proc, ints, bytes, x); }, {kUint8, kYuv420Planar}, {}},
        {[&](Image* x) { return ImageProc_add(proc, yuv, yuv, x); }, {kUint8}, {}},
        {[&](Image* x) { return ImageProc_abssub(proc, bytes, yuv, x); },
         {kYvu420Semiplanar, kYuv422Semiplanar},
         {kYuv420Planar, kYuv422Planar, kYuv444Planar}},
        {[&](Image* x) { return ImageProc_split2rgb888_yuv420semiplanar(proc, bytes, bytes, bytes, x); },
         {kYvu422Semiplanar},
         {kYuv420Planar, isKnownFormat(kYuv9Uv) ? kYuv9Uv : kYuv444Planar}},
        {[&](Image* x) { return ImageProc_cvtImageRgb888(proc, yuv, x); }, {kYuv444Yuv}, {kRgb565, kUint8}},
    };
    for (const auto& c : cases) {
        // The pointer difference is the index of the case in the table, which tells a failure
        // apart from others with the same format.
        SCOPED_TRACE(&c - cases);
        for (const ImageFormat format : c.taken)
            EXPECT_EQ(kOk, c.run(TestImage(format, kSide, kSide))) << Image_getImageFormatStr(format);
        for (const ImageFormat format : c.refused) {
            EXPECT_EQ(kInvalidArgument, c.run(TestImage(format, kSide, kSide)))
                << Image_getImageFormatStr(format);
        }
    }

    // An operand with no named format must still be accepted, so the check for width may not turn
    // kNoFormat into a refusal.
    TestImage nameless(ints);
    nameless->format = kNoFormat;
    EXPECT_EQ(kOk, ImageProc_add(proc, ints, ints, nameless));
}

TEST_F(Operations, ReportExhaustedHeaps) {
    // A heap over no memory at all makes every allocation fail. Each operation needs working
    // memory and has to pass the failure on as kOutOfMemory; the two gaussBlur2 calls use the
    // sigmas of a small and a larger blur.
    Heap2 empty;
    construct_Heap2(&empty, nullptr, 0);
    ImageProc proc;
    construct_ImageProc(&proc, &empty);
    TestImage image(kUint8, 40, 40), half(kUint8, 20, 20);
    EXPECT_EQ(kOutOfMemory, ImageProc_resizeImage(&proc, half, image));
    EXPECT_EQ(kOutOfMemory, ImageProc_gaussBlur2(&proc, image, image, 1.2));
    EXPECT_EQ(kOutOfMemory, ImageProc_gaussBlur2(&proc, image, image, 3));
    EXPECT_EQ(kOutOfMemory, ImageProc_pgaussBlur(&proc, image, image, 3));
}

}  // namespace
}  // namespace KAV_ENGINE
