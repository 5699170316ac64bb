/*
 * Scans text by moving m_next over the bytes. Peek answers -1 at the end, which is no space, digit
 * or letter, so the loops stop there without a check of their own. Match, ReadDecimal and
 * ReadNumbers go back to where they began when they fail, so that a caller can try something else;
 * ReadHexBytes doesn't.
 */
#include "saveload/LoadContext.h"
#include "mgcore/Strings.h"

static bool IsSpace(int c) {
    return c == ' ' || c == '\t' || c == '\n';
}
static int HexDigit(int c) {
    if (IsDigit(c)) return c - '0';
    // Setting this bit makes capitals small: 'B' becomes 'b', which gives 11. The -1 of the end
    // stays -1.
    const int letter = c | 0x20;
    return letter >= 'a' && letter <= 'f' ? letter - 'a' + 10 : -1;
}

void LoadContext::SkipSpace() {
    while (IsSpace(Peek())) m_next++;
}

bool LoadContext::Match(const char* text) {
    const uint8_t* const start = m_next;
    for (; *text; text++) {
        if (*text == ' ') {
            // Succeeds without any white space, too, so a blank in the text never makes the match
            // fail.
            SkipSpace();
        } else if (Peek() == uint8_t(*text)) {
            m_next++;
        } else {
            m_next = start;
            return false;
        }
    }
    return true;
}

template <class Wanted>
static uint32_t ReadWhile(LoadContext& in, Wanted wanted, char* out, uint32_t room) {
    uint32_t length = 0;
    for (int c; (c = in.Peek()) >= 0 && wanted(c); in.Advance(), length++) {
        // Keeps a place for the closing zero. With room 4, "abcdef" gives "abc" and the answer 6,
        // and all six characters are skipped. room must be at least 1.
        if (length + 1 < room) out[length] = char(c);
    }
    out[length < room ? length : room - 1] = 0;
    return length;
}
uint32_t LoadContext::ReadToken(char* out, uint32_t room) {
    return ReadWhile(
        *this, [](int c) { return !IsSpace(c); }, out, room);
}
uint32_t LoadContext::ReadName(char* out, uint32_t room) {
    return ReadWhile(
        *this, [](int c) { return IsDigit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || c == '_'; }, out, room);
}

bool LoadContext::ReadDecimal(int64_t* out) {
    const uint8_t* const start = m_next;
    const bool negative = Peek() == '-';
    if (negative || Peek() == '+') m_next++;
    if (!IsDigit(Peek())) {
        m_next = start;
        return false;
    }
    // Unsigned, because overflow of a signed number would be undefined. This also lets the lowest
    // int64_t be read, whose digits alone don't fit the signed type.
    uint64_t value = 0;
    for (; IsDigit(Peek()); m_next++) value = value * 10 + uint64_t(Peek() - '0');
    *out = int64_t(negative ? 0 - value : value);
    return true;
}
// Keeps the low 32 bits: 4294967297 gives 1.
bool LoadContext::ReadDecimal(int32_t* out) {
    int64_t value;
    if (!ReadDecimal(&value)) return false;
    *out = int32_t(value);
    return true;
}

bool LoadContext::ReadHex(uint32_t* out) {
    uint32_t value = 0;
    int digits = 0;
    // A ninth digit stays in the stream. Without any digit, neither out nor the position changes.
    for (int digit; digits < 8 && (digit = HexDigit(Peek())) >= 0; digits++, m_next++)
        value = value << 4 | uint32_t(digit);
    if (digits) *out = value;
    return digits > 0;
}
// On failure the bytes read so far stay in out, and the position stays at the character that is no
// digit.
bool LoadContext::ReadHexBytes(uint8_t* out, size_t count) {
    for (size_t i = 0; i < count; i++) {
        const int high = HexDigit(Peek());
        if (high < 0) return false;
        m_next++;
        const int low = HexDigit(Peek());
        if (low < 0) return false;
        m_next++;
        out[i] = uint8_t(high << 4 | low);
    }
    return true;
}

// The opening parenthesis has to be part of before; the closing one is matched here. A failure
// restores the position, but out may already hold some of the numbers.
bool LoadContext::ReadNumbers(const char* before, int32_t* out, uint32_t count) {
    const uint8_t* const start = m_next;
    bool good = Match(before);
    for (uint32_t i = 0; good && i < count; i++) good = Match(i ? " , " : " ") && ReadDecimal(out + i);
    if (good && Match(" )")) return true;
    m_next = start;
    return false;
}

// Counts from the start of the stream at each call, in bytes. Lines begin at 1 and columns at 0.
void LoadContext::GetLineAndColumn(int32_t* line, int32_t* column) const {
    *line = 1;
    *column = 0;
    for (const uint8_t* at = m_start; at < m_next; at++) {
        *column = *at == '\n' ? 0 : *column + 1;
        *line += *at == '\n';
    }
}
