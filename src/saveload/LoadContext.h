// The bytes of a stream of heap objects, and how far a reader has come. They are borrowed and stay as they are.
#pragma once
#include "mgcore/MgTypes.h"

class LoadContext {
public:
    LoadContext(const void* bytes, size_t size) : m_start(static_cast<const uint8_t*>(bytes)), m_end(m_start + size) {}

    bool IsAtEnd() const { return m_next == m_end; }
    size_t BytesLeft() const { return size_t(m_end - m_next); }
    const uint8_t* Take(size_t count) {  // null when there are fewer
        if (count > BytesLeft()) return nullptr;
        const uint8_t* bytes = m_next;
        m_next += count;
        return bytes;
    }
    const uint8_t* CutEnd(
        size_t count) {  // the last bytes, which are then no longer part of it; null when they are fewer
        return count > BytesLeft() ? nullptr : m_end -= count;
    }

    // For readers of text. White space is blanks, tabs and line feeds; a character is -1 at the end.
    int Peek() const { return m_next == m_end ? -1 : *m_next; }
    void Advance() { m_next++; }  // past the character that Peek gave
    void SkipSpace();
    bool Match(const char* text);  // or stays where it is; a blank in the text is any white space, or none
    uint32_t ReadToken(char* out,
                       uint32_t room);            // up to the next white space; the length, of which out gets what fits
    uint32_t ReadName(char* out, uint32_t room);  // the same for letters, digits and "_"
    bool ReadDecimal(int64_t* out);               // with a sign; more digits than fit wrap around
    bool ReadDecimal(int32_t* out);
    bool ReadHex(uint32_t* out);                                         // up to 8 digits
    bool ReadHexBytes(uint8_t* out, size_t count);                       // two digits each
    bool ReadNumbers(const char* before, int32_t* out, uint32_t count);  // "( 1 , 2 )", with any white space

    void GetLineAndColumn(int32_t* line, int32_t* column) const;

private:
    const uint8_t* m_start;
    const uint8_t* m_next = m_start;
    const uint8_t* m_end;
};
