// 128-bit identifiers: keys of variables, projects and classes, and text in documents.
#pragma once
#include "mgcore/QXGuid.h"
#include "wuq_shared/String.h"

namespace zd::pemso {

class Guid {
public:
    constexpr Guid() = default;  // a fixed value that means "not set"; it isn't all zeros
    explicit constexpr Guid(const QXGuidType& value) : m_value(value) {}
    // "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}" in either case; anything else throws BadGuidString.
    explicit Guid(const WideString& text);
    void CreateNew();
    bool IsDefault() const { return *this == Guid(); }
    void ToString(WideString* text) const;  // in capitals
    const QXGuidType& Value() const { return m_value; }

    bool operator==(const Guid& other) const;
    bool operator<(const Guid& other) const;  // compares the bytes in memory

private:
    QXGuidType m_value{0x5DCB1616, 0x8ADE, 0x4496, {0x8D, 0x70, 0x89, 0x5D, 0x84, 0x03, 0x4A, 0x17}};
};

inline constexpr Guid NullGuid{QXGuidType{}};  // all zeros

// Returns 0, or 1 and a guid of zeros when the text is malformed.
int32_t GuidFromWideCStr(const wchar_t* text, QXGuidType* guid);

}  // namespace zd::pemso
