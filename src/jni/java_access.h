// Reaching into Java's strings, arrays, objects, buffers and bitmaps. Everything here takes null and the
// wrong kind of object, leaves no exception pending, and gives back what it took when it goes out of scope.
#pragma once

#include <jni.h>

#include <initializer_list>

#include "jni/heap_array.h"
#include "jni/status.h"

// Begins the definition of a native method. Its declaration, and its manual, is
// java/kavori/KavoriZelvan3.java.
#define KAV_NATIVE extern "C" JNIEXPORT

namespace bridge {

// A virtual machine promises a native method only sixteen of these at a time.
template <class Reference = jobject>
class LocalRef {
  public:
    LocalRef(JNIEnv* env, jobject reference) : env_(env), reference_(static_cast<Reference>(reference)) {}
    LocalRef(const LocalRef&) = delete;
    ~LocalRef() {
        if (reference_) env_->DeleteLocalRef(reference_);
    }

    operator Reference() const { return reference_; }

  private:
    JNIEnv* env_;
    Reference reference_;
};

// A string in real UTF-8: JNI's own variant would name another file than Java does for characters beyond
// U+FFFF. A string that holds a NUL is refused, since C would cut it short.
class JavaString {
  public:
    enum Presence { kRequired, kOptional };

    JavaString(JNIEnv* env, jstring string, Presence presence = kRequired);

    Status status() const { return status_; }
    const char* get() const { return bytes_.get(); }  // null after a failure, and for a string left out
    int32_t length() const { return length_; }

  private:
    HeapArray<char> bytes_;
    int32_t length_ = 0;
    Status status_ = kOk;
};

// False for null.
bool hasLength(JNIEnv* env, jarray array, int64_t least);

// Into the first elements of an array that is known to have them.
void store(JNIEnv* env, jintArray array, std::initializer_list<jint> values);
void store(JNIEnv* env, jdoubleArray array, std::initializer_list<jdouble> values);

// The elements of an array that has at least `least` of them.
class JavaBytes {
  public:
    enum Access : jint { kRead = JNI_ABORT, kWrite = 0 };

    JavaBytes(JNIEnv* env, jbyteArray array, int64_t least, Access access);
    JavaBytes(const JavaBytes&) = delete;
    ~JavaBytes();

    Status status() const { return status_; }
    uint8_t* data() const { return reinterpret_cast<uint8_t*>(elements_); }

  private:
    JNIEnv* env_;
    jbyteArray array_;
    Access access_;
    jbyte* elements_ = nullptr;
    Status status_ = kInvalidArgument;
};

// The fields of an object of any class, by name. One that is missing reads as 0 or null, and makes this
// false.
class JavaFields {
  public:
    JavaFields(JNIEnv* env, jobject object);

    explicit operator bool() const { return isComplete_; }

    jint getInt(const char* name);
    jlong getLong(const char* name);
    jdouble getDouble(const char* name);
    void setInt(const char* name, jint value);

    template <class Reference = jobject>
    LocalRef<Reference> getObject(const char* name, const char* signature) {
        const jfieldID field = find(name, signature);
        return {env_, field ? env_->GetObjectField(object_, field) : nullptr};
    }

  private:
    jfieldID find(const char* name, const char* signature);

    JNIEnv* env_;
    jobject object_;
    LocalRef<jclass> class_;
    bool isComplete_;
};

// All of a buffer, whatever its position and limit; nothing for one that is null or not direct.
struct DirectBuffer {
    uint8_t* data = nullptr;
    int64_t capacity = 0;
};
DirectBuffer directBuffer(JNIEnv* env, jobject buffer);

// Pixels of four bytes, which need not be aligned.
struct Pixels {
    uint8_t* data;
    int32_t width, height;
    int32_t stride;  // bytes
};

class LockedBitmap {
  public:
    LockedBitmap(JNIEnv* env, jobject bitmap);
    LockedBitmap(const LockedBitmap&) = delete;
    ~LockedBitmap();

    Status status() const { return status_; }  // the platform's own code where it refuses
    const Pixels& pixels() const { return pixels_; }

  private:
    Status lock();

    JNIEnv* env_;
    jobject bitmap_;
    Pixels pixels_ = {};
    Status status_;
};

}  // namespace bridge
