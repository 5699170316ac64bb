// The three converters are constants: they exist before any code runs and never end.
#include "mgcore/Endianizer.h"

#include <cstring>

#include "mgcore/DebugStream.h"
#include "mgcore/FloatingPointSupport.h"

namespace {

// Reads the whole value into a local before anything is written, so source and destination may be
// the same address, which ExtendedOut() of the non-swapping converter relies on. Going through
// memcpy on both sides also lets either pointer be unaligned.
template <class T>
void CopyReversed(const void* source, void* destination) {
    T value;
    std::memcpy(&value, source, sizeof value);
    value = ReverseBytes(value);
    std::memcpy(destination, &value, sizeof value);
}

// Handles one element after the other, each read completely before it is written. A run can
// therefore be reversed in place, but areas that overlap by a part of their length would overwrite
// elements not yet read.
template <class T>
void CopyRunReversed(const void* source, void* destination, size_t count) {
    const auto* from = static_cast<const uint8_t*>(source);
    auto* to = static_cast<uint8_t*>(destination);
    for (size_t i = 0; i < count; i++) CopyReversed<T>(from + i * sizeof(T), to + i * sizeof(T));
}

// An extended number takes 10 bytes as a native value and 16 in the stored form that
// FlattenExtended() writes.
constexpr size_t kExtendedInMemory = 10, kExtendedStored = 16;

// The stored side is big-endian, the native side little-endian, so in and out are the same
// reversal with the arguments exchanged. Extended numbers are the exception: the flattening
// functions already produce and expect big-endian bytes, and no reversal is added.
class _SwappingEndianizer final : public Endianizer {
public:
    constexpr ~_SwappingEndianizer() override {}  // not defaulted: only so can the constants below be made
    uint16_t Get16(const void* stored) const override {
        uint16_t value;
        // The stored bytes 0x12 0x34 load as 0x3412 on a little-endian machine and become 0x1234.
        CopyReversed<uint16_t>(stored, &value);
        return value;
    }
    uint32_t Get32(const void* stored) const override {
        uint32_t value;
        CopyReversed<uint32_t>(stored, &value);
        return value;
    }
    void Copy16In(const void* stored, void* value) const override { CopyReversed<uint16_t>(stored, value); }
    void Copy32In(const void* stored, void* value) const override { CopyReversed<uint32_t>(stored, value); }
    void Copy64In(const void* stored, void* value) const override { CopyReversed<uint64_t>(stored, value); }
    void ExtendedIn(const void* stored, void* value) const override { UnflattenExtended(stored, value); }
    void Copy128In(const void* stored, void* value) const override { CopyReversed<unsigned __int128>(stored, value); }
    void Copy16Out(const void* value, void* stored) const override { CopyReversed<uint16_t>(value, stored); }
    void Copy32Out(const void* value, void* stored) const override { CopyReversed<uint32_t>(value, stored); }
    void Copy64Out(const void* value, void* stored) const override { CopyReversed<uint64_t>(value, stored); }
    void ExtendedOut(const void* value, void* stored) const override { FlattenExtended(value, stored); }
    void Copy128Out(const void* value, void* stored) const override { CopyReversed<unsigned __int128>(value, stored); }
    uint32_t ExtendedSize() const override { return kExtendedStored; }
    bool IsSwapping() const override { return true; }
};

// Plain copies do for integers, as the stored order is that of memory. Extended numbers still have
// the 16-byte stored form, only with its bytes in opposite order, so they take a detour through
// the big-endian form. The class is not final because the native converter inherits its integer
// functions.
class _NonSwappingEndianizer : public Endianizer {
public:
    constexpr ~_NonSwappingEndianizer() override {}
    uint16_t Get16(const void* stored) const override {
        uint16_t value;
        std::memcpy(&value, stored, sizeof value);
        return value;
    }
    uint32_t Get32(const void* stored) const override {
        uint32_t value;
        std::memcpy(&value, stored, sizeof value);
        return value;
    }
    void Copy16In(const void* stored, void* value) const override { std::memcpy(value, stored, 2); }
    void Copy32In(const void* stored, void* value) const override { std::memcpy(value, stored, 4); }
    void Copy64In(const void* stored, void* value) const override { std::memcpy(value, stored, 8); }
    void ExtendedIn(const void* stored, void* value) const override {
        uint8_t bigEndian[kExtendedStored];
        // The stored bytes are const, so they are turned round in a local buffer before
        // UnflattenExtended() sees them.
        CopyReversed<unsigned __int128>(stored, bigEndian);
        UnflattenExtended(bigEndian, value);
    }
    void Copy128In(const void* stored, void* value) const override { std::memcpy(value, stored, 16); }
    void Copy16Out(const void* value, void* stored) const override { std::memcpy(stored, value, 2); }
    void Copy32Out(const void* value, void* stored) const override { std::memcpy(stored, value, 4); }
    void Copy64Out(const void* value, void* stored) const override { std::memcpy(stored, value, 8); }
    void ExtendedOut(const void* value, void* stored) const override {
        FlattenExtended(value, stored);
        // Turns the 16 bytes round where they lie; the destination must have room for all 16
        // although the value has 10.
        CopyReversed<unsigned __int128>(stored, stored);
    }
    void Copy128Out(const void* value, void* stored) const override { std::memcpy(stored, value, 16); }
    uint32_t ExtendedSize() const override { return kExtendedStored; }
    bool IsSwapping() const override { return false; }
};

// Differs from its base only for extended numbers, which stay the raw 10 bytes. The three
// overrides belong together: ExtendedSize() has to tell the number of bytes that the other two
// read and write.
class _NativeEndianizer final : public _NonSwappingEndianizer {
public:
    constexpr ~_NativeEndianizer() override {}
    void ExtendedIn(const void* stored, void* value) const override { std::memcpy(value, stored, kExtendedInMemory); }
    void ExtendedOut(const void* value, void* stored) const override { std::memcpy(stored, value, kExtendedInMemory); }
    uint32_t ExtendedSize() const override { return kExtendedInMemory; }
};

// The Get functions below hand out pointers to these objects, so callers must not delete them.
constexpr _SwappingEndianizer gSwapping;
constexpr _NonSwappingEndianizer gNonSwapping;
constexpr _NativeEndianizer gNative;

}  // namespace

void Endianizer::CopyRun(const void* source, void* destination, size_t count, size_t widthBytes) const {
    // An empty run may come with null pointers, which memmove must not be given even for zero
    // bytes.
    if (count == 0) return;
    // Width 1 has no case because a single byte has no order; it leaves the switch and is copied
    // below like a run that needs no swapping.
    if (IsSwapping()) switch (widthBytes) {
            case 2:
                return CopyRunReversed<uint16_t>(source, destination, count);
            case 4:
                return CopyRunReversed<uint32_t>(source, destination, count);
            case 8:
                return CopyRunReversed<uint64_t>(source, destination, count);
            case 16:
                return CopyRunReversed<unsigned __int128>(source, destination, count);
        }
    // memmove, unlike memcpy, allows both addresses to be the same. Three values of width 4 make
    // 12 bytes.
    std::memmove(destination, source, count * widthBytes);
}

const Endianizer* GetSwappingEndianizer() {
    return &gSwapping;
}
const Endianizer* GetNonSwappingEndianizer() {
    return &gNonSwapping;
}
const Endianizer* GetNativeEndianizer() {
    return &gNative;
}

const Endianizer* EndianizerForByteOrder(uint16_t order) {
    if (order == 1) return GetNativeEndianizer();
    if (order == 2) return GetNonSwappingEndianizer();
    // 0 is a regular number for big-endian and passes silently; 3, for instance, is reported and
    // then treated like 0.
    if (order) DbgMsg(kDWarn) << "Unknown endianness, assuming big endian";
    return GetSwappingEndianizer();
}
