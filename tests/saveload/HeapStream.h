// Writes streams of heap objects in the usual binary form.
#pragma once
#include <initializer_list>
#include <string>

#include "saveload/Tags.h"

// Calls are chained and append to one string. Nothing checks that the tags nest or that an array
// has as many elements as it announces, so the caller must see to both.
class HeapStream {
public:
    struct Attribute {
        int32_t name, value;
    };
    HeapStream& Open(int32_t tag, std::initializer_list<Attribute> attributes = {}) {  // until Close
        return Tag(tag, 0, attributes, 0, "");
    }
    HeapStream& Close(int32_t tag) { return Tag(tag, 2, {}, 0, ""); }
    // The size code 6 says that a length precedes the payload.
    HeapStream& Value(int32_t tag, const std::string& payload) { return Tag(tag, 1, {}, 6, payload); }
    // The value is in the size code itself, 7 for true and 0 for false, so no payload follows.
    HeapStream& Bool(int32_t tag, bool value) { return Tag(tag, 1, {}, value ? 7 : 0, ""); }
    // Has the identity but no class, which tells it from the object itself.
    HeapStream& Reference(int32_t tag, int32_t uid) { return Tag(tag, 1, {{kUIDAttribute, uid}}, 0, ""); }
    HeapStream& Object(int32_t tag, int32_t heapClass, int32_t uid) {
        return Open(tag, {{kClassAttribute, heapClass}, {kUIDAttribute, uid}});
    }
    HeapStream& Array(int32_t tag, int32_t elements) { return Open(tag, {{kElementsAttribute, elements}}); }
    HeapStream& Int(int32_t tag, int32_t value) { return Value(tag, Number(value)); }
    HeapStream& Shorts(int32_t tag, std::initializer_list<int> values) {
        std::string payload;
        // Keeps the lower two bytes of each number: 50 becomes 00 32, and four sides make 8 bytes.
        for (const int value : values) payload += Number(value).substr(2);
        return Value(tag, payload);
    }
    const std::string& Bytes() const { return m_bytes; }

    static std::string Number(int32_t value) {
        std::string bytes;
        for (int shift = 24; shift >= 0; shift -= 8) bytes += char(value >> shift);
        return bytes;
    }

private:
    HeapStream& Tag(int32_t tag, int kind, std::initializer_list<Attribute> attributes, int sizeCode,
                    const std::string& payload) {
        // Tags from -31 to 991 fit into the ten bits of the header. For others these bits hold
        // 1023, and the tag follows in four bytes.
        const int32_t id = tag + 31;
        const bool isShort = id >= 0 && id < 1023;
        // For Int(3, 2) this is 6 << 13, 1 << 10 and 34, so C4 22, followed by the length 04 and
        // the bytes 00 00 00 02.
        const int header = sizeCode << 13 | (attributes.size() ? 0x1000 : 0) | kind << 10 | (isShort ? id : 1023);
        m_bytes += Number(header).substr(2);
        if (!isShort) m_bytes += Number(tag);
        if (attributes.size()) m_bytes += char(attributes.size());
        for (const Attribute& one : attributes) {
            m_bytes += char(one.name);
            // A value has only two bytes here, so classes, identities and element counts must fit
            // into 16 bits.
            m_bytes += Number(one.value).substr(2);
        }
        // Lengths up to 253 take one byte. From 254 on, FE announces four bytes: 300 is written as
        // FE 00 00 01 2C.
        if (sizeCode == 6)
            m_bytes +=
                payload.size() < 254 ? std::string(1, char(payload.size())) : "\xFE" + Number(int32_t(payload.size()));
        m_bytes += payload;
        return *this;
    }
    std::string m_bytes;
};
