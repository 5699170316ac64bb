// The bytes of a stream of heap objects, and the position of a reader in them. The bytes stay the caller's, and don't
// change.
#pragma once
#include "mgcore/MgTypes.h"

class LoadContext {
public:
    LoadContext(const void* bytes, size_t size) : m_start(static_cast<const uint8_t*>(bytes)), m_end(m_start + size) {}

    bool IsAtEnd() const { return m_next == m_end; }
    size_t BytesLeft() const { return size_t(m_end - m_next); }
    const uint8_t* Take(size_t count) {  // null when fewer bytes are left
        if (count > BytesLeft()) return nullptr;
        const uint8_t* bytes = m_next;
        m_next += count;
        return bytes;
    }
    const uint8_t* CutEnd(size_t count) {  // takes the last bytes off the stream; null when fewer are left
        return count > BytesLeft() ? nullptr : m_end -= count;
    }

    // These are for readers of text. White space is blanks, tabs and line feeds; a character is -1 at the end.
    int Peek() const { return m_next == m_end ? -1 : *m_next; }
    void Advance() { m_next++; }  // skips the character that Peek has given
    void SkipSpace();
    // Skips the text, or stays when it isn't there; a blank in the text stands for any white space, or none.
    bool Match(const char* text);
    uint32_t ReadToken(char* out,
                       // Reads up to the next white space; answers the length, also of a text that is cut.
                       uint32_t room);
    uint32_t ReadName(char* out, uint32_t room);  // like ReadToken, for letters, digits and "_"
    bool ReadDecimal(int64_t* out);               // also reads a sign; numbers with too many digits wrap around
    bool ReadDecimal(int32_t* out);
    bool ReadHex(uint32_t* out);                    // reads up to 8 digits
    bool ReadHexBytes(uint8_t* out, size_t count);  // reads two digits for each byte
    // Reads numbers such as "( 1 , 2 )", with any white space.
    bool ReadNumbers(const char* before, int32_t* out, uint32_t count);

    void GetLineAndColumn(int32_t* line, int32_t* column) const;

private:
    const uint8_t* m_start;
    const uint8_t* m_next = m_start;
    const uint8_t* m_end;
};
