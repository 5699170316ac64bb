// Reference-counted text that passes COM-style interfaces. A new object has the count 1.
#pragma once
#include <string>

#include "wuq_shared/ComSupport.h"

template <class CharT>
struct CharTraits {};
template <>
struct CharTraits<char> {
    using Interface = IZDStr;
    static constexpr const InterfaceId& kId = kIZDStrId;
};
template <>
struct CharTraits<wchar_t> {
    using Interface = IZDWStr;
    static constexpr const InterfaceId& kId = kIZDWStrId;
};

template <class CharT, class Traits>
class CZDStrBase final : public Traits::Interface {
public:
    CZDStrBase() = default;
    explicit CZDStrBase(std::basic_string<CharT> text) : m_text(std::move(text)) {}
    // Converts the text to the encoding of the process's locale, with "?" for missing characters. Throws as
    // ConvertToNarrow does.
    explicit CZDStrBase(const IZDWStr& text) requires(sizeof(CharT) == 1);

    HResult QueryInterface(const InterfaceId& id, void** object) override;
    uint32_t AddRef() override { return LockedIncrement(&m_references); }
    uint32_t Release() override;
    const CharT* GetData() const override { return m_text.data(); }
    int32_t GetLength() const override { return static_cast<int32_t>(m_text.size()); }
    CharT* GetWritableData() override { return m_text.data(); }
    HResult SetLength(int32_t length, bool reallocate = true) override;  // new elements are 0

private:
    ~CZDStrBase() override = default;
    uint32_t m_references = 1;
    std::basic_string<CharT> m_text;
};

extern template class CZDStrBase<char, CharTraits<char>>;
extern template class CZDStrBase<wchar_t, CharTraits<wchar_t>>;
