// The seven words of flags of a VI. Each has a type of its own, so that a mask of one is never applied to another. The
// first two are saved with the VI; the others say what happens to it in memory.
#pragma once
#include <cstdint>

template <int word>
class VIFlagWord {
public:
    constexpr VIFlagWord() = default;
    constexpr explicit VIFlagWord(uint32_t mask) : m_bits(mask) {}
    constexpr uint32_t GetBits() const { return m_bits; }
    constexpr explicit operator bool() const { return m_bits != 0; }
    constexpr VIFlagWord operator~() const { return VIFlagWord(~m_bits); }
    constexpr VIFlagWord operator&(VIFlagWord other) const { return VIFlagWord(m_bits & other.m_bits); }
    constexpr VIFlagWord operator|(VIFlagWord other) const { return VIFlagWord(m_bits | other.m_bits); }
    constexpr VIFlagWord& operator&=(VIFlagWord other) { return *this = *this & other; }
    constexpr VIFlagWord& operator|=(VIFlagWord other) { return *this = *this | other; }
    constexpr bool operator==(const VIFlagWord&) const = default;

private:
    uint32_t m_bits = 0;
};

using VIFlags = VIFlagWord<1>;
using VIFlags2 = VIFlagWord<2>;
using VIFlags3 = VIFlagWord<3>;
using VIFlags4 = VIFlagWord<4>;
using VIFlags5 = VIFlagWord<5>;
using VIFlags6 = VIFlagWord<6>;
using VIFlags7 = VIFlagWord<7>;

template <int word>
constexpr VIFlagWord<word> MakeVIFlagWord(uint32_t mask) {
    return VIFlagWord<word>(mask);
}
inline constexpr auto& MakeVIFlags = MakeVIFlagWord<1>;
inline constexpr auto& MakeVIFlags2 = MakeVIFlagWord<2>;
inline constexpr auto& MakeVIFlags3 = MakeVIFlagWord<3>;
inline constexpr auto& MakeVIFlags4 = MakeVIFlagWord<4>;
inline constexpr auto& MakeVIFlags5 = MakeVIFlagWord<5>;
inline constexpr auto& MakeVIFlags6 = MakeVIFlagWord<6>;
inline constexpr auto& MakeVIFlags7 = MakeVIFlagWord<7>;

// The bits that have a name so far. They are stored in files: never renumber them.
constexpr VIFlags viNotReservable = MakeVIFlags(0x10);  // as a VI that others call
constexpr VIFlags viCallsRunInClones = MakeVIFlags(0x20);
constexpr VIFlags viUsesClonePool = MakeVIFlags(0x80);  // when it is reentrant
constexpr VIFlags viLoadedToRun = MakeVIFlags(0x200);   // not to be edited
constexpr VIFlags viSuspendOnCall = MakeVIFlags(0x1000);
constexpr VIFlags viCodeReleased = MakeVIFlags(0x10000);
constexpr VIFlags viSubroutine = MakeVIFlags(0x20000);
constexpr VIFlags viHasClones = MakeVIFlags(0x1000000);            // they are made when it is loaded
constexpr VIFlags viReportsErrors = MakeVIFlags(0x20000000);       // that its code doesn't handle
constexpr VIFlags viReentrant = viCallsRunInClones | viHasClones;  // either bit

constexpr VIFlags2 vi2AlwaysInline = MakeVIFlags2(0x20000);
constexpr VIFlags2 vi2IsInstance = MakeVIFlags2(0x10000000);  // made from another one, and saved in its file

constexpr VIFlags3 vi3DisposingVI = MakeVIFlags3(0x80);
constexpr VIFlags3 vi3Clone = MakeVIFlags3(0x40000);

constexpr VIFlags6 vi6LeavesMemory = MakeVIFlags6(0x10);

// As they lie in a VI, one after the other.
struct VIFlagWords {
    VIFlags flags;
    VIFlags2 flags2;
    VIFlags3 flags3;
    VIFlags4 flags4;
    VIFlags5 flags5;
    VIFlags6 flags6;
    VIFlags7 flags7;

    template <int word>
    VIFlagWord<word>& Get() {
        if constexpr (word == 1)
            return flags;
        else if constexpr (word == 2)
            return flags2;
        else if constexpr (word == 3)
            return flags3;
        else if constexpr (word == 4)
            return flags4;
        else if constexpr (word == 5)
            return flags5;
        else if constexpr (word == 6)
            return flags6;
        else
            return flags7;
    }
};
static_assert(sizeof(VIFlagWords) == 7 * sizeof(uint32_t));
