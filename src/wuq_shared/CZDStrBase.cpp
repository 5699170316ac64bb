#include "wuq_shared/CZDStrBase.h"

#include "wuq_shared/CharsetConversion.h"

template <class CharT, class Traits>
CZDStrBase<CharT, Traits>::CZDStrBase(const IZDWStr& text) requires(sizeof(CharT) == 1) {
    const wchar_t* begin = text.GetData();
    const int32_t length = text.GetLength();
    m_text.resize(size_t{4} * static_cast<size_t>(length));
    char* end = m_text.data() + m_text.size();
    m_text.resize(zd::pemso::ConvertToNarrow(begin, begin + length, "", m_text.data(), &end));
}

template <class CharT, class Traits>
HResult CZDStrBase<CharT, Traits>::QueryInterface(const InterfaceId& id, void** object) {
    const bool known = IsIUnknownId(id) || id == Traits::kId;
    *object = known ? this : nullptr;
    if (!known) return kHResultNoInterface;
    AddRef();
    return kHResultOK;
}

template <class CharT, class Traits>
uint32_t CZDStrBase<CharT, Traits>::Release() {
    const uint32_t references = LockedDecrement(&m_references);
    if (!references) delete this;
    return references;
}

template <class CharT, class Traits>
HResult CZDStrBase<CharT, Traits>::SetLength(int32_t length, bool) {
    if (length < 0) return kHResultNoMemory;
    try {
        m_text.resize(static_cast<size_t>(length));
        return kHResultOK;
    } catch (const std::exception&) {
        return kHResultNoMemory;
    }
}

template class CZDStrBase<char, CharTraits<char>>;
template class CZDStrBase<wchar_t, CharTraits<wchar_t>>;
