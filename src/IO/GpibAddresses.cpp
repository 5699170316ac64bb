// Addresses and commands of GPIB as users write them.
#include <cstring>

#include "IO/GpibBoards.h"

constexpr int32_t kBadText = 30, kBadCommand = 38, kBadBoard = 39;
// kNoAddress is one past the last usable address and stands for none: MakeAddress takes it for
// both parts, ParseAddressString for the primary one.
constexpr uint32_t kMostAddress = 30, kNoAddress = 31;

namespace {
class TextReader {
public:
    // A null handle gives two null pointers, so the reader is at its end from the start.
    explicit TextReader(LStrHandle text)
        : m_at(text ? (*text)->str : nullptr), m_end(text ? m_at + (*text)->cnt : nullptr) {}
    bool IsAtEnd() const { return m_at >= m_end; }
    int32_t Peek() const { return IsAtEnd() ? -1 : *m_at; }
    bool Skip(char c) {
        if (Peek() != c) return false;
        m_at++;
        return true;
    }
    void SkipBlanks() {
        while (Peek() == ' ' || Peek() == '\t') m_at++;
    }
    // From 100000 on, further digits are only passed over. The result is at most 999999: no
    // overflow, yet still too large for an address.
    bool ReadNumber(uint32_t* value) {  // without digits the value stays; large numbers stop growing
        const uint8_t* const start = m_at;
        uint32_t number = 0;
        for (; Peek() >= '0' && Peek() <= '9'; m_at++)
            if (number < 100000) number = number * 10 + uint32_t(*m_at - '0');
        if (m_at > start) *value = number;
        return m_at > start;
    }
    const uint8_t* At() const { return m_at; }
    int32_t Left() const { return int32_t(m_end - m_at); }
    void Advance(int32_t count) { m_at += count; }

private:
    const uint8_t* m_at;
    const uint8_t* const m_end;
};

// The primary address is the low byte, the secondary one with 0x60 the high byte: 5 and 2 give
// 0x6205. Secondary 0 gives 0x6005 and so differs from having none.
uint16_t AddressOf(uint32_t primary, uint32_t secondary) {
    return uint16_t(primary | (0x60 | secondary) << 8);
}
}  // namespace

// Answers the primary address, or -1 without a device, which alone is no error: an empty text and
// "31" both mean the board itself.
int32_t ParseAddressString(LStrHandle text, int32_t* board, uint16_t* address, int32_t* error) {
    *board = 0;
    *address = kGpibBoardItself;
    *error = 0;
    TextReader in(text);
    if (in.IsAtEnd()) return -1;
    const auto fail = [error] { return *error = kBadText, -1; };
    uint32_t primary = 0, secondary = 0;
    // The first number is a board if a colon follows, else the primary address. Behind the colon
    // the address may be missing.
    bool hasPrimary = in.ReadNumber(&primary);
    if (hasPrimary && in.Skip(':')) {
        if (primary >= uint32_t{kGpibBoards}) return fail();
        *board = int32_t(primary);
        hasPrimary = in.ReadNumber(&primary);
    } else if (!hasPrimary) {
        return fail();
    }
    if (hasPrimary && primary > kNoAddress) return fail();
    const bool hasDevice = hasPrimary && primary <= kMostAddress;
    if (hasDevice) *address = uint16_t(primary);
    if (in.Skip('+')) {
        const bool hasSecondary = in.ReadNumber(&secondary);
        // A plus at the very end is accepted as no secondary address. On failure the address is
        // reset, since the primary one has already been stored.
        if ((hasSecondary && secondary > kMostAddress) || (!hasSecondary && !in.IsAtEnd())) {
            *address = kGpibBoardItself;
            return fail();
        }
        if (hasSecondary && hasDevice) *address = AddressOf(primary, secondary);
    }
    // Text left over is an error, but the address read so far stands: "5x" answers 5 and sets the
    // error.
    if (!in.IsAtEnd()) *error = kBadText;
    return hasDevice ? int32_t(primary) : -1;
}

MgErr MakeAddress(uint16_t primary, uint16_t secondary, uint16_t* address) {
    *address = kGpibBoardItself;
    // Without a primary address the secondary one must be absent too. The address then stays the
    // board itself.
    if (primary > kMostAddress) return primary == kNoAddress && secondary == kNoAddress ? kErrNone : MgErr{kBadCommand};
    *address = secondary <= kMostAddress ? AddressOf(primary, secondary) : primary;
    return secondary <= kNoAddress ? kErrNone : MgErr{kBadCommand};
}

void ParseMiscString(LStrHandle text, int32_t* board, int32_t* command, uint16_t* address, int16_t* value,
                     const uint8_t** bytes, int32_t* length, int32_t* error) {
    enum Argument { kNone, kSwitch, kBytes, kByte, kByteAndAddress, kAddress, kMaybeAddress, kAnyAddress };
    // The index in this table is what *command returns, so reordering entries changes the results.
    // kCount means that no command was recognized.
    static constexpr struct {
        char name[4];
        Argument argument;
    } kCommands[] = {
        {"cac", kSwitch},  {"cmd", kBytes},          {"dma", kSwitch},       {"gts", kSwitch},
        {"ist", kSwitch},  {"llo", kNone},           {"loc", kMaybeAddress}, {"off", kAnyAddress},
        {"pct", kAddress}, {"ppc", kByteAndAddress}, {"ppu", kNone},         {"rpp", kNone},
        {"rsc", kSwitch},  {"rsv", kByte},           {"sic", kNone},         {"sre", kSwitch},
    };
    constexpr int32_t kCount = int32_t(std::size(kCommands));
    *board = 0;
    *command = kCount;
    *address = kGpibBoardItself;
    *value = 0;
    *bytes = nullptr;
    *length = 0;
    *error = 0;
    const auto fail = [error](int32_t code) { *error = code; };
    TextReader in(text);
    in.SkipBlanks();
    uint32_t number = 0;
    if (in.ReadNumber(&number)) {
        if (!in.Skip(':') || number >= uint32_t{kGpibBoards}) return fail(kBadBoard);
        *board = int32_t(number);
        in.SkipBlanks();
    }
    // The comparison and the Advance below both take three bytes unchecked, so this test must come
    // first.
    if (in.Left() < 3) return fail(kBadCommand);
    for (*command = 0; *command < kCount && std::memcmp(kCommands[*command].name, in.At(), 3); ++*command) {
    }
    if (*command == kCount) return fail(kBadCommand);
    in.Advance(3);

    const Argument argument = kCommands[*command].argument;
    switch (argument) {
        case kNone:
            return;
        case kSwitch:
            in.SkipBlanks();
            if (in.Peek() != '0' && in.Peek() != '1') return fail(kBadCommand);
            *value = int16_t(in.Peek() - '0');
            return;
        case kBytes:
            // Exactly one blank is skipped, as further ones belong to the data. *bytes points into
            // the text itself and is valid only while that stays in place.
            if (!in.Skip(' ')) return fail(kBadCommand);
            *bytes = in.At();
            *length = in.Left();
            return;
        case kByte:
        case kByteAndAddress:
            // The value is the raw byte, not a number in digits: "rsv A" gives 65.
            if (!in.Skip(' ') || in.IsAtEnd()) return fail(kBadCommand);
            *value = int16_t(in.Peek());
            in.Advance(1);
            if (argument == kByte) return;
            break;
        case kAddress:
        case kMaybeAddress:
        case kAnyAddress:
            break;
    }
    in.SkipBlanks();
    const bool isNeeded = argument == kAddress || argument == kByteAndAddress;
    if (in.IsAtEnd()) return isNeeded ? fail(kBadCommand) : void();
    // For kAnyAddress, text that isn't a number is ignored and the address stays the board itself.
    if (!in.ReadNumber(&number)) return argument == kAnyAddress ? void() : fail(kBadCommand);
    if (number > kMostAddress) return fail(kBadCommand);
    uint32_t secondary = 0;
    *address = uint16_t(number);
    // A plus without digits leaves the primary address alone, without an error.
    if (!in.Skip('+') || !in.ReadNumber(&secondary)) return;
    if (secondary > kMostAddress) {  // this would be another device's address
        *address = kGpibBoardItself;
        return fail(kBadCommand);
    }
    *address = AddressOf(number, secondary);
}
