// The JPEG segment that describes a panorama as a part of the full sphere, for viewers that can show it so.
#include <algorithm>
#include <cstring>

#include "core/numbers.h"
#include "interface/zelvan3/context.h"
#include "interface/zelvan3/msg.h"

using namespace KAV_ENGINE;

namespace {

constexpr int32_t kLeastCapacity = 4096, kLongestSegment = 0xFFFF;

constexpr char kIdentifier[] = "http://ns.adobe.com/xap/1.0/";  // its terminator is part of the segment
constexpr char kBeforeDates[] =
    "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\" x:xmptk=\"Kavori Zelvan XMP core 1.0\">\n"
    "  <rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">\n"
    "    <rdf:Description rdf:about=\"\"\n"
    "        xmlns:GPano=\"http://ns.google.com/photos/1.0/panorama/\"\n"
    "      GPano:UsePanoramaViewer=\"%s\"\n"
    "      GPano:ProjectionType=\"equirectangular\"\n"
    "      GPano:PoseHeadingDegrees=\"0.0\"\n"
    "      GPano:CroppedAreaLeftPixels=\"%d\"\n"
    "      GPano:FullPanoWidthPixels=\"%d\"\n";
constexpr char kBetweenDates[] =
    "      GPano:CroppedAreaImageHeightPixels=\"%d\"\n"
    "      GPano:FullPanoHeightPixels=\"%d\"\n"
    "      GPano:SourcePhotosCount=\"%d\"\n"
    "      GPano:CroppedAreaImageWidthPixels=\"%d\"\n";
constexpr char kAfterDates[] =
    "      GPano:CroppedAreaTopPixels=\"%d\"\n"
    "      GPano:LargestValidInteriorRectLeft=\"0\"\n"
    "      GPano:LargestValidInteriorRectTop=\"%d\"\n"
    "      GPano:LargestValidInteriorRectWidth=\"%d\"\n"
    "      GPano:LargestValidInteriorRectHeight=\"%d\"/>\n"
    "  </rdf:RDF>\n"
    "</x:xmpmeta>\n";

// The width of the sphere that a picture of this width is a part of. A picture that goes all the way round
// has to fill it, also after its edges were rounded to even.
int32_t sphereWidth(const Zelvan3Context& context, int32_t width, bool isPadded) {
    constexpr int32_t kRounding = 2;
    const int32_t clipped = context.clipRect[kRight] - context.clipRect[kLeft];
    const bool isLoop = context.endStatus == kLoopClosed;
    const int32_t turn = isLoop ? clipped : columnsOfTurn(context);
    const bool goesRound = isLoop || (!isPadded && clipped == turn);
    return goesRound && width >= turn - kRounding ? width : std::max(turn, width);
}

// Viewers expect the sphere to be twice as wide as high, and the picture to lie within it.
kavori_Zelvan3_GalleryInfo placeOnSphere(const Zelvan3Context& context, int32_t width, int32_t height,
                                         bool isPadded) {
    const int32_t wholeWidth = std::max(sphereWidth(context, width, isPadded), 2 * alignUp(height, 2));
    const int32_t wholeHeight = wholeWidth / 2 & ~1;
    if (isPadded) return {wholeWidth, wholeHeight, 0, 0, wholeWidth, wholeHeight};
    return {wholeWidth, wholeHeight, (wholeWidth - width) / 2, (wholeHeight - height) / 2, width, height};
}

// The characters that would end an attribute's value or begin markup are written as entities.
Status writeDate(Msg* packet, const char* name, const char* date) {
    Status status = Msg_sprintf(packet, "      GPano:%s=\"", name);
    for (; *date && status == kOk; ++date) {
        const char plain[] = {*date, 0};
        status = Msg_sprintf(packet, "%s",
                             *date == '"'   ? "&quot;"
                             : *date == '<' ? "&lt;"
                             : *date == '&' ? "&amp;"
                                            : plain);
    }
    return status | Msg_sprintf(packet, "\"\n");
}

Status writeSegment(const Zelvan3Context& context, uint8_t* buffer, int32_t* size, const char* firstDate,
                    const char* lastDate, const kavori_Zelvan3_GalleryInfo& info) {
    constexpr int32_t kPacketStart = 4 + sizeof kIdentifier;
    Msg packet;
    construct_Msg(&packet, reinterpret_cast<char*>(buffer) + kPacketStart, *size - kPacketStart);
    Status status = Msg_sprintf(&packet, kBeforeDates, context.attachCount >= 2 ? "True" : "False",
                                info.cropLeft, info.wholeWidth);
    status |= writeDate(&packet, "FirstPhotoDate", firstDate);
    status |= Msg_sprintf(&packet, kBetweenDates, info.cropHeight, info.wholeHeight, context.attachCount,
                          info.cropWidth);
    status |= writeDate(&packet, "LastPhotoDate", lastDate);
    status |= Msg_sprintf(&packet, kAfterDates, info.cropTop, info.cropTop, info.cropWidth, info.cropHeight);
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
            const kavori_Zelvan3_GalleryInfo place =
                placeOnSphere(context, static_cast<int32_t>(width), static_cast<int32_t>(height), isPadded);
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
