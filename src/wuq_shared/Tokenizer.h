// Splits a text at any of a set of delimiters. A run of delimiters counts as one, unless empty tokens are kept. After
// the last token comes an empty one.
#pragma once
#include "wuq_shared/String.h"

namespace zd::pemso {

template <class StringT>
class Tokenizer {
public:
    Tokenizer(const StringT& text, const StringT& delimiters, bool keepEmpty)
        : m_text(text), m_delimiters(delimiters), m_keepEmpty(keepEmpty) {
        SkipDelimiters();
    }

    StringT NextToken() {
        const uint32_t begin = m_position;
        const uint32_t end = m_text.FindFirstOf(m_delimiters.CStr(), begin);
        m_position = end == kNpos ? m_text.Length() : end + 1;
        SkipDelimiters();
        return m_text.Substr(begin, end == kNpos ? kNpos : end - begin);
    }

private:
    void SkipDelimiters() {
        if (m_keepEmpty) return;
        m_position = m_text.FindFirstNotOf(m_delimiters.CStr(), m_position);
        if (m_position == kNpos) m_position = m_text.Length();
    }

    StringT m_text;
    StringT m_delimiters;
    uint32_t m_position = 0;
    bool m_keepEmpty;
};

}  // namespace zd::pemso
