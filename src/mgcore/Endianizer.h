// Byte-order converters between stored bytes and native values. They are stateless and serve all threads.
#pragma once
#include "mgcore/MgTypes.h"

template <class T>
    requires requires(T value) { value & 1; }  // any integer, 128 bits included
constexpr T ReverseBytes(T value) {
    if constexpr (sizeof(T) == 2) return static_cast<T>(__builtin_bswap16(value));
    if constexpr (sizeof(T) == 4) return static_cast<T>(__builtin_bswap32(value));
    if constexpr (sizeof(T) == 8) return static_cast<T>(__builtin_bswap64(value));
    if constexpr (sizeof(T) == 16) return static_cast<T>(__builtin_bswap128(value));
    return value;
}

// "In" makes a native value of stored bytes, "out" stored bytes of a native value; the source comes first. Neither side
// needs to be aligned. The order of the virtual functions is fixed.
class Endianizer {
public:
    constexpr virtual ~Endianizer() = default;
    virtual uint16_t Get16(const void* stored) const = 0;
    virtual uint32_t Get32(const void* stored) const = 0;
    virtual void Copy16In(const void* stored, void* value) const = 0;
    virtual void Copy32In(const void* stored, void* value) const = 0;
    virtual void Copy64In(const void* stored, void* value) const = 0;
    virtual void ExtendedIn(const void* stored, void* value) const = 0;  // this and the next one: a value has 10 bytes,
    virtual void Copy128In(const void* stored, void* value) const = 0;   // its stored form has ExtendedSize()
    virtual void Copy16Out(const void* value, void* stored) const = 0;
    virtual void Copy32Out(const void* value, void* stored) const = 0;
    virtual void Copy64Out(const void* value, void* stored) const = 0;
    virtual void ExtendedOut(const void* value, void* stored) const = 0;
    virtual void Copy128Out(const void* value, void* stored) const = 0;
    virtual uint32_t ExtendedSize() const = 0;
    virtual bool IsSwapping() const = 0;

    // Many values at once, in either direction: the fast way for arrays. The width is 1, 2, 4, 8 or 16 bytes; source
    // and destination are the same address or do not overlap.
    void CopyRun(const void* source, void* destination, size_t count, size_t widthBytes) const;
};

const Endianizer* GetSwappingEndianizer();     // big-endian: flattened data, resource files, protocols
const Endianizer* GetNonSwappingEndianizer();  // little-endian
const Endianizer* GetNativeEndianizer();       // as in memory: little-endian, extended numbers in their 10 bytes
// Takes the numbers of compiled code: 0 big-endian, 1 native, 2 little-endian. Other numbers are reported, and give
// big-endian.
const Endianizer* EndianizerForByteOrder(uint16_t order);
