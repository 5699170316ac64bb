/*
 * Reads integers with one scanner for both plain text and streams, which offer it the same three
 * operations. Scan skips spaces, takes a sign and gathers the digits into an unsigned magnitude
 * with an overflow flag; Fitted then turns these into a value of the wanted type. The 32-bit
 * functions cut the 64-bit result down, so a large unsigned 32-bit value comes back as a negative
 * number with the same bits.
 */
#include "mgcore/IntegerText.h"

namespace {

struct Cursor {
    const char* at;
    char Current() const { return *at; }
    void Advance() { at++; }
    void Move(int32_t count) { at += count; }
};

int32_t DigitValue(char c, int32_t base) {  // -1 for a character that is no digit of the base
    // Setting this bit turns capitals into small letters. In base 16 'F' gives 15, while 'G' gives
    // 16 and is refused.
    const char letter = static_cast<char>(c | 0x20);
    const int32_t value = c >= '0' && c <= '9' ? c - '0' : letter >= 'a' && letter <= 'z' ? letter - 'a' + 10 : base;
    return value < base ? value : -1;
}

// Puts a magnitude and a sign into an integer type of so many bits.
int64_t Fitted(uint64_t magnitude, bool overflow, bool negative, bool isSigned, int32_t bits, int32_t base) {
    // For 8 bits this is 255. bits must be from 1 to 64, as a shift by 64 is undefined.
    const uint64_t all = ~uint64_t{0} >> (64 - bits);  // the highest unsigned value; halved, the highest signed one
    if (base == 10) {
        if (!isSigned) return negative ? 0 : static_cast<int64_t>(overflow || magnitude > all ? all : magnitude);
        // The negative side reaches one further: for 8 bits "200" gives 127 and "-200" gives -128.
        const uint64_t limit = all / 2 + negative;
        if (overflow || magnitude > limit) magnitude = limit;
        return static_cast<int64_t>(negative ? -magnitude : magnitude);
    }
    uint64_t pattern = overflow || magnitude > all ? (isSigned ? all / 2 : all) : magnitude;
    if (negative) pattern = -pattern;
    if (!isSigned) return static_cast<int64_t>(pattern & all);
    // Copies the top bit of the type into all higher bits: for 8 bits 0x80 becomes -128.
    return static_cast<int64_t>(pattern << (64 - bits)) >> (64 - bits);
}

template <class Source>
int64_t Scan(Source& source, int32_t count, int32_t type, int32_t base, bool unsignedForm) {
    int32_t read = 0;
    const auto next = [&] {
        // Spaces and the sign count as well, both against the limit and for going back.
        source.Advance();
        read++;
    };
    while (read < count && source.Current() == ' ') next();
    bool negative = false;
    if (!unsignedForm && read < count && (source.Current() == '+' || source.Current() == '-')) {
        negative = source.Current() == '-';
        next();
    }
    const int32_t before = read;
    uint64_t magnitude = 0;
    bool overflow = false;
    for (int32_t digit; read < count && (digit = DigitValue(source.Current(), base)) >= 0; next()) {
        // Reading goes on after an overflow, so the cursor still ends behind the last digit read;
        // the flag stays set and the wrapped magnitude is not used.
        overflow |= __builtin_mul_overflow(magnitude, static_cast<uint64_t>(base), &magnitude);
        overflow |= __builtin_add_overflow(magnitude, static_cast<uint64_t>(digit), &magnitude);
    }
    if (read == before) {
        // Gives back spaces and sign, too: "  -x" moves back by 3.
        source.Move(-read);
        return 0;
    }
    return Fitted(magnitude, overflow, negative, NumTypeClass(type) == kNumClassSigned, 8 * NumTypeSize(type), base);
}

}  // namespace

int64_t TextToInt64(const char** cursor, int32_t count, int32_t type, int32_t base, bool unsignedForm) {
    Cursor source{*cursor};
    const int64_t value = Scan(source, count, type, base, unsignedForm);
    *cursor = source.at;
    return value;
}
int32_t TextToInt(const char** cursor, int32_t count, int32_t type, int32_t base, bool unsignedForm) {
    return static_cast<int32_t>(TextToInt64(cursor, count, type, base, unsignedForm));
}
int64_t StreamToInt64(IntegerTextStream& stream, int32_t count, int32_t type, int32_t base, bool unsignedForm) {
    return Scan(stream, count, type, base, unsignedForm);
}
int32_t StreamToInt(IntegerTextStream& stream, int32_t count, int32_t type, int32_t base, bool unsignedForm) {
    return static_cast<int32_t>(StreamToInt64(stream, count, type, base, unsignedForm));
}
