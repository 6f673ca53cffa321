// The JPEG segment that describes a panorama as a part of the full sphere, for viewers that can show it so.
#include <algorithm>
#include <cstring>

#include "core/numbers.h"
#include "interface/zelvan3/context.h"
#include "interface/zelvan3/msg.h"
#include "math/raw_double.h"
#include "qpanorama4/stitch/canvas_geometry.h"

using namespace KAV_ENGINE;

namespace {

constexpr int32_t kLeastCapacity = 4096, kLongestSegment = 0xFFFF;

constexpr char kIdentifier[] = "http://ns.adobe.com/xap/1.0/";  // its terminator is part of the segment
constexpr char kPacket[] =
    "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\" x:xmptk=\"Kavori Zelvan XMP core 1.0\">\n"
    "  <rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">\n"
    "    <rdf:Description rdf:about=\"\"\n"
    "        xmlns:GPano=\"http://ns.google.com/photos/1.0/panorama/\"\n"
    "      GPano:UsePanoramaViewer=\"%s\"\n"
    "      GPano:ProjectionType=\"equirectangular\"\n"
    "      GPano:PoseHeadingDegrees=\"0.0\"\n"
    "      GPano:CroppedAreaLeftPixels=\"%d\"\n"
    "      GPano:FullPanoWidthPixels=\"%d\"\n"
    "      GPano:FirstPhotoDate=\"%s\"\n"
    "      GPano:CroppedAreaImageHeightPixels=\"%d\"\n"
    "      GPano:FullPanoHeightPixels=\"%d\"\n"
    "      GPano:SourcePhotosCount=\"%d\"\n"
    "      GPano:CroppedAreaImageWidthPixels=\"%d\"\n"
    "      GPano:LastPhotoDate=\"%s\"\n"
    "      GPano:CroppedAreaTopPixels=\"%d\"\n"
    "      GPano:LargestValidInteriorRectLeft=\"0\"\n"
    "      GPano:LargestValidInteriorRectTop=\"%d\"\n"
    "      GPano:LargestValidInteriorRectWidth=\"%d\"\n"
    "      GPano:LargestValidInteriorRectHeight=\"%d\"/>\n"
    "  </rdf:RDF>\n"
    "</x:xmpmeta>\n";

struct Size {
    int32_t width, height;
};

// How many columns of the canvas a full turn takes: what it was laid out with where the sweep goes along
// them, the scale of the frames otherwise.
int32_t turnOf(const Zelvan3Context& context) {
    const QPanorama4Image& stage = context.qpanorama.imageStage;
    if (stage.axis == kAxisX) return stage.canvasSize[4] & ~1;
    const double w = context.inputWidth, h = context.inputHeight;
    return toInt32(RawDouble_sqrt(w * w + h * h) / context.aovDiagonal * 360.0) & ~1;
}

// The full sphere for a picture of this width. Viewers expect it to be twice as wide as high.
Size sphereOf(const Zelvan3Context& context, int32_t width, bool isFullTurn) {
    const int32_t whole = isFullTurn ? width : std::max(turnOf(context), width);
    return {whole, whole / 2};
}

Status writeSegment(const Zelvan3Context& context, uint8_t* buffer, int32_t* size, const char* firstDate,
                    const char* lastDate, const kavori_Zelvan3_GalleryInfo& info) {
    constexpr int32_t kPacketStart = 4 + sizeof kIdentifier;
    Msg packet;
    construct_Msg(&packet, reinterpret_cast<char*>(buffer) + kPacketStart, *size - kPacketStart);
    const Status status =
        Msg_sprintf(&packet, kPacket, context.attachCount >= 2 ? "True" : "False", info.cropLeft,
                    info.wholeWidth, firstDate, info.cropHeight, info.wholeHeight, context.attachCount,
                    info.cropWidth, lastDate, info.cropTop, info.cropTop, info.cropWidth, info.cropHeight);
    const int32_t length = kPacketStart - 2 + Msg_len(&packet);  // without the marker
    if (status != kOk || length > kLongestSegment) return kInvalidArgument;
    const uint8_t head[] = {0xFF, 0xE1, static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length)};
    std::copy_n(head, 4, buffer);
    std::memcpy(buffer + 4, kIdentifier, sizeof kIdentifier);
    *size = length + 2;
    return kOk;
}

// `isPadded`: the picture was padded to the whole sphere.
Status writeGalleryData(kavori_Zelvan3* panorama, uint8_t* buffer, int32_t* size,
                        const kavori_Zelvan3_Rect* rect, const char* firstDate, const char* lastDate,
                        kavori_Zelvan3_GalleryInfo* info, bool isPadded) {
    if (size && *size < kLeastCapacity) return kInvalidArgument;
    return withContext(
        panorama, kAfterEnd, {buffer, size, rect, firstDate, lastDate},
        [&](const Zelvan3Context& context) -> Status {
            const int64_t width = int64_t{rect->right} - rect->left,
                          height = int64_t{rect->bottom} - rect->top;
            if (width != static_cast<uint16_t>(width) || height != static_cast<uint16_t>(height)) {
                return kInvalidArgument;  // larger than a JPEG picture, or turned inside out
            }
            const Size crop = {static_cast<int32_t>(width), static_cast<int32_t>(height)};
            const bool isCutToOneTurn = !isPadded && context.sweptAngle == 360.0;
            const Size whole =
                sphereOf(context, crop.width, context.endStatus == kLoopClosed || isCutToOneTurn);
            kavori_Zelvan3_GalleryInfo place = {whole.width, whole.height, 0, 0, whole.width, whole.height};
            if (!isPadded) {
                place.cropLeft = (whole.width - crop.width) / 2;
                place.cropTop = std::max((whole.height - crop.height) / 2, 0);
                place.cropWidth = crop.width;
                place.cropHeight = crop.height;
            }
            if (info) *info = place;
            return writeSegment(context, buffer, size, firstDate, lastDate, place);
        });
}

}  // namespace

int32_t kavori_Zelvan3_getGalleryData(kavori_Zelvan3* panorama, uint8_t* buffer, int32_t* size,
                                      const kavori_Zelvan3_Rect* rect, const char* firstPhotoDate,
                                      const char* lastPhotoDate, kavori_Zelvan3_GalleryInfo* info) {
    return writeGalleryData(panorama, buffer, size, rect, firstPhotoDate, lastPhotoDate, info, false);
}

int32_t kavori_Zelvan3_getGalleryData2(kavori_Zelvan3* panorama, uint8_t* buffer, int32_t* size,
                                       const kavori_Zelvan3_Rect* rect, const char* firstPhotoDate,
                                       const char* lastPhotoDate, kavori_Zelvan3_GalleryInfo* info) {
    return writeGalleryData(panorama, buffer, size, rect, firstPhotoDate, lastPhotoDate, info, true);
}
