/*
 * Gives native code access to Java strings, arrays, fields, direct buffers and bitmaps, and
 * reports trouble as a status instead of a pending Java exception where a lookup or an array
 * access fails. Strings are copied and converted at once, so nothing of them stays held. Array
 * elements and bitmap pixels are held from constructor to destructor, and the destructor releases
 * just what was obtained. Callers look at the status before they use the data.
 */
#include "jni/java_access.h"

#include <algorithm>
#include <span>

#include "jni/android.h"

namespace bridge {

namespace {

constexpr int64_t kMostBytesPerUnit = 3;  // of UTF-8, for a unit of UTF-16

constexpr bool isLeadSurrogate(char32_t unit) {
    return unit >> 10 == 0xD800 >> 10;
}

constexpr bool isTrailSurrogate(char32_t unit) {
    return unit >> 10 == 0xDC00 >> 10;
}

// Takes one character off the front. Half a pair becomes a question mark, as it does in Java's own paths.
char32_t takeCharacter(std::span<const jchar>* units) {
    // The span must not be empty.
    const char32_t first = units->front();
    *units = units->subspan(1);
    if (!isLeadSurrogate(first) && !isTrailSurrogate(first)) return first;
    // A lead without its trail uses up one unit, so the unit after it is read as a character of
    // its own by the next call.
    if (isTrailSurrogate(first) || units->empty() || !isTrailSurrogate(units->front())) return '?';
    const char32_t second = units->front();
    *units = units->subspan(1);
    // Each half carries 10 bits. D83D and DE00 give 0x10000 + 0xF400 + 0x200 = 0x1F600.
    return 0x10000 + ((first & 0x3FF) << 10) + (second & 0x3FF);
}

// Writes 1 to 4 bytes without a terminator and returns the place behind them. 0xE9 needs one
// following byte and becomes C3 A9.
char* putUtf8(char* out, char32_t character) {
    constexpr uint8_t kLeadBits[] = {0x00, 0xC0, 0xE0, 0xF0};
    int32_t following = character < 0x80 ? 0 : character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    *out++ = static_cast<char>(kLeadBits[following] | character >> 6 * following);
    while (following-- > 0) *out++ = static_cast<char>(0x80 | (character >> 6 * following & 0x3F));
    return out;
}

}  // namespace

JavaString::JavaString(JNIEnv* env, jstring string, Presence presence) {
    if (!string) {
        status_ = presence == kOptional ? kOk : kInvalidArgument;
        return;
    }
    const jsize count = env->GetStringLength(string);
    // The extra unit lets an empty string through, as allocate() returns null for a count of 0.
    const HeapArray<jchar> copy = allocate<jchar>(int64_t{count} + 1);
    // Three bytes per unit are enough, since a surrogate pair makes 4 bytes from two units. The
    // block comes filled with zeros, so the extra byte ends the string.
    HeapArray<char> bytes = allocate<char>(count * kMostBytesPerUnit + 1);
    if (!copy || !bytes) {
        status_ = kOutOfMemory;
        return;
    }
    env->GetStringRegion(string, 0, count, copy.get());
    std::span<const jchar> units(copy.get(), count);
    // A zero inside would cut the text short for whoever reads it as a C string, and a path would
    // name another file.
    if (std::find(units.begin(), units.end(), 0) != units.end()) {
        status_ = kInvalidArgument;
        return;
    }
    char* end = bytes.get();
    while (!units.empty()) end = putUtf8(end, takeCharacter(&units));
    length_ = static_cast<int32_t>(end - bytes.get());
    // Handed over last, so a string that was refused leaves no bytes behind.
    bytes_ = std::move(bytes);
}

// ---------------------------------------------------------------------------------------------- arrays

bool hasLength(JNIEnv* env, jarray array, int64_t least) {
    return array && env->GetArrayLength(array) >= least;
}

// Writes from index 0. Java raises an exception if the array is shorter than the values, so
// callers check hasLength() first.
void store(JNIEnv* env, jintArray array, std::initializer_list<jint> values) {
    env->SetIntArrayRegion(array, 0, static_cast<jsize>(values.size()), values.begin());
}

void store(JNIEnv* env, jdoubleArray array, std::initializer_list<jdouble> values) {
    env->SetDoubleArrayRegion(array, 0, static_cast<jsize>(values.size()), values.begin());
}

JavaBytes::JavaBytes(JNIEnv* env, jbyteArray array, int64_t least, Access access)
    : env_(env), array_(array), access_(access) {
    if (!hasLength(env, array, least)) return;
    elements_ = env->GetByteArrayElements(array, nullptr);
    // A failed call can leave an exception pending, with which most other JNI calls are not
    // allowed. The status tells of it instead.
    if (!elements_) env->ExceptionClear();
    status_ = elements_ ? kOk : kOutOfMemory;
}

JavaBytes::~JavaBytes() {
    // access_ is passed on as the JNI release mode, so the values of Access have to be such modes:
    // they decide whether changes are copied back.
    if (elements_) env_->ReleaseByteArrayElements(array_, elements_, access_);
}

// --------------------------------------------------------------------------------------------- objects

JavaFields::JavaFields(JNIEnv* env, jobject object)
    : env_(env),
      object_(object),
      class_(env, object ? env->GetObjectClass(object) : nullptr),
      isComplete_(object != nullptr) {}

// After one missing field, further lookups give null without asking Java. A caller can therefore
// read several fields in a row and check once at the end whether all were there.
jfieldID JavaFields::find(const char* name, const char* signature) {
    if (!isComplete_) return nullptr;
    const jfieldID field = env_->GetFieldID(class_, name, signature);
    if (!field) env_->ExceptionClear();
    isComplete_ = field != nullptr;
    return field;
}

// A missing field reads as 0, which a present one may hold too; isComplete_ tells them apart.
jint JavaFields::getInt(const char* name) {
    const jfieldID field = find(name, "I");
    return field ? env_->GetIntField(object_, field) : 0;
}

jlong JavaFields::getLong(const char* name) {
    const jfieldID field = find(name, "J");
    return field ? env_->GetLongField(object_, field) : 0;
}

jdouble JavaFields::getDouble(const char* name) {
    const jfieldID field = find(name, "D");
    return field ? env_->GetDoubleField(object_, field) : 0.0;
}

void JavaFields::setInt(const char* name, jint value) {
    if (const jfieldID field = find(name, "I")) env_->SetIntField(object_, field, value);
}

// ---------------------------------------------------------------------------------- buffers and bitmaps

DirectBuffer directBuffer(JNIEnv* env, jobject buffer) {
    // The address is null for a buffer that is not direct. Address and capacity cover the whole
    // buffer, whatever its position and limit, and stay valid while the Java object lives.
    void* data = buffer ? env->GetDirectBufferAddress(buffer) : nullptr;
    if (!data) return {};
    return {static_cast<uint8_t*>(data), env->GetDirectBufferCapacity(buffer)};
}

// lock() runs while status_ is being initialised and uses env_ and bitmap_, so these two must be
// declared before it.
LockedBitmap::LockedBitmap(JNIEnv* env, jobject bitmap) : env_(env), bitmap_(bitmap), status_(lock()) {}

LockedBitmap::~LockedBitmap() {
    if (status_ == kOk) AndroidBitmap_unlockPixels(env_, bitmap_);
}

Status LockedBitmap::lock() {
    if (!bitmap_) return kInvalidArgument;
    AndroidBitmapInfo info = {};
    // Negative results of the bitmap library are passed on unchanged as the status.
    if (const int result = AndroidBitmap_getInfo(env_, bitmap_, &info); result < 0) return result;
    // A pixel has 4 bytes. Dividing the stride avoids the overflow that width * 4 could have.
    if (info.format != kBitmapRgba8888 || info.stride / 4 < info.width) return kInvalidArgument;
    void* data = nullptr;
    if (const int result = AndroidBitmap_lockPixels(env_, bitmap_, &data); result < 0) return result;
    pixels_ = {static_cast<uint8_t*>(data), static_cast<int32_t>(info.width),
               static_cast<int32_t>(info.height), static_cast<int32_t>(info.stride)};
    return kOk;
}

}  // namespace bridge
