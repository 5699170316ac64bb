#include "wuq_shared/FlexElements.h"

#include <bit>
#include <cstring>

namespace {

constexpr uint16_t kClassMask = 0xE000;
constexpr uint16_t kAttribute = 0x4000;
constexpr uint16_t kMarker = 0x8000;

enum TypeCode : uint16_t { kArray = 0x800, kList = 0x801, kFixedPoint = 0x802, kFixedPointWithRange = 0x803 };

// Reads numbers at offsets from an element. A number beyond the packet is read as 0, and marks the element as damaged.
class Fields {
public:
    Fields(const void* element, const void* end)
        : m_begin(static_cast<const uint8_t*>(element)), m_room(static_cast<const uint8_t*>(end) - m_begin) {}

    template <class T>
    int64_t At(int64_t offset) {
        T value = 0;
        if (offset < 0 || offset > m_room - static_cast<int64_t>(sizeof value))
            m_damaged = true;
        else
            std::memcpy(&value, m_begin + offset, sizeof value);
        return value;
    }
    int32_t Size(int64_t size) const {
        return m_damaged || size <= 0 || size > m_room || size > INT32_MAX ? 0 : static_cast<int32_t>(size);
    }
    bool Damaged() const { return m_damaged; }

private:
    const uint8_t* m_begin;
    int64_t m_room;
    bool m_damaged = false;
};

// 2 i16 entries | 4 the entries, each beginning with its own i32 size. An empty list has the size of a list with one
// entry.
int32_t ListSize(Fields& fields) {
    int64_t offset = 4;
    int64_t size = fields.At<int32_t>(offset);
    for (int64_t left = fields.At<int16_t>(2) - 1; left > 0 && size > 0; left--) {
        offset += size;
        size = fields.At<int32_t>(offset);
    }
    return size > 0 ? fields.Size(offset + size) : 0;
}

// 10 minimum, maximum and delta, each: 2 u16 word length in bits | 8 the word, made even.
int32_t FixedPointWithRangeSize(Fields& fields) {
    int64_t size = 10;
    for (int part = 0; part < 3; part++) {
        const int32_t word = FlexWordLengthToBytes(static_cast<uint16_t>(fields.At<uint16_t>(size + 2)));
        if (!word) return 0;
        size += 8 + (word + 1) / 2 * 2;
    }
    return fields.Size(size);
}

}  // namespace

int32_t FlexElementSize(const void* element, const void* end) {
    Fields fields(element, end);
    const auto tag = static_cast<uint16_t>(fields.At<uint16_t>(0));
    if (fields.Damaged()) return 0;
    switch (tag & kClassMask) {
        case kAttribute:
            return fields.Size(2 + fields.At<int32_t>(2));
        case kMarker:
            return 2;
        case 0:
            break;
        default:
            return 0;
    }
    switch (tag) {
        case kArray:
            return fields.Size(4 + fields.At<int32_t>(4));
        case kList:
            return ListSize(fields);
        case kFixedPoint:
            return fields.Size(10);
        case kFixedPointWithRange:
            return FixedPointWithRangeSize(fields);
        default:
            return 2;
    }
}

const uint8_t* FlexNextElement(const void* element, const void* end, uint16_t* tag) {
    if (tag) *tag = 0;
    const int32_t size = FlexElementSize(element, end);
    if (!size) return nullptr;
    const uint8_t* next = static_cast<const uint8_t*>(element) + size;
    if (tag) *tag = static_cast<uint16_t>(Fields(next, end).At<uint16_t>(0));
    return next;
}

const uint8_t* FlexSkipAttributes(const void* header, const void* end) {
    const auto* element = static_cast<const uint8_t*>(header);
    if (static_cast<const uint8_t*>(end) - element < 4) return nullptr;
    for (element += 4; element; element = FlexNextElement(element, end)) {
        Fields fields(element, end);
        const int64_t tag = fields.At<uint16_t>(0);
        if (fields.Damaged()) return nullptr;
        if (!(tag & kClassMask)) return element;
    }
    return nullptr;
}

const uint8_t* FlexFindAttribute(const void* start, const void* end, uint16_t number) {
    for (auto* element = static_cast<const uint8_t*>(start); element; element = FlexNextElement(element, end)) {
        const int64_t tag = Fields(element, end).At<uint16_t>(0);
        if (!(tag & kClassMask)) return nullptr;
        if (tag == kAttribute + number) return FlexElementSize(element, end) ? element : nullptr;
    }
    return nullptr;
}

const uint8_t* FlexFindAttributePayload(const void* element, const void* end, uint16_t number) {
    const uint8_t* found = FlexFindAttribute(element, end, number);
    return found ? found + 2 : nullptr;
}

int32_t FlexWordLengthToBytes(uint16_t bits) {
    if (bits > 32768) return 0;
    return bits <= 8 ? 1 : static_cast<int32_t>(std::bit_ceil(uint32_t{bits}) / 8);
}
