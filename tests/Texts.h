// Short and long strings for tests.
#pragma once
#include <cstring>
#include <string>

#include "mgcore/MemoryManager.h"

class ShortText {  // a buffer for any short string
public:
    // The first byte is the length and 255 are left for the text, so the text may have at most 255
    // characters.
    ShortText(const std::string& text = "") : m_bytes{static_cast<uint8_t>(text.size())} {
        std::memcpy(m_bytes + 1, text.data(), text.size());
    }
    ShortText(const char* text) : ShortText(std::string(text)) {}
    operator PStr() { return m_bytes; }
    std::string Str() const { return {reinterpret_cast<const char*>(m_bytes + 1), m_bytes[0]}; }

private:
    uint8_t m_bytes[256];
};
inline std::string StrOf(ConstPStr p) { return {reinterpret_cast<const char*>(p + 1), p[0]}; }

inline std::string StrOf(LStrHandle h) {
    // A null handle gives "(null)", so that a comparison can tell it from an empty string.
    return h ? std::string(reinterpret_cast<const char*>((*h)->str), static_cast<size_t>((*h)->cnt)) : "(null)";
}
class LongText : public AutoDSHandle<LStrHandle> {
public:
    LongText() = default;
    // The 4 bytes more are for the count in front of the text: "abc" takes 7 bytes, with a count
    // of 3.
    LongText(const std::string& text) : AutoDSHandle(reinterpret_cast<LStrHandle>(DSNewHandle(text.size() + 4))) {
        (*Get())->cnt = static_cast<int32_t>(text.size());
        std::memcpy((*Get())->str, text.data(), text.size());
    }
    std::string Str() const { return StrOf(Get()); }
};
