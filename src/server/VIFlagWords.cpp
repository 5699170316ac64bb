/*
 * Reads and writes the words that hold a VI's switches, each picked by a VIWord. A write stores
 * the word first. For the words that running programs look at, it then passes the new options to
 * the VI's data spaces through ApplyVIOptions. After that it refreshes the window if the panel has
 * one, and finally it calls itself for the clones. Reads change nothing, so a caller can read a
 * word, alter some bits and write the result back.
 */
#include "server/VIFlagWords.h"

#include "execsys/CodeProcs.h"
#include "execsys/DataSpace.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "panel/Above.h"
#include "panel/Toolbar.h"
#include "panel/WindowAreas.h"
#include "panel/WindowState.h"
#include "vi/VI.h"
#include "windows/Windows.h"

uint64_t GetVIFlagWord(const VirtualInstrument& vi, VIWord word) {
    switch (word) {
        case VIWord::kWindowFlags:
            return vi.windowFlags;
        case VIWord::kHiddenButtons:
            return vi.hiddenButtons;
        case VIWord::kInstrState:
            return vi.GetInstrState();
        case VIWord::kFlags:
            return vi.flags.GetBits();
        case VIWord::kFlags2:
            return vi.flags2.GetBits();
        case VIWord::kFlags3:
            return vi.flags3.GetBits();
        case VIWord::kFlags4:
            return vi.flags4.GetBits();
        case VIWord::kFlags5:
            return vi.flags5.GetBits();
        case VIWord::kFlags7:
            return vi.flags7.GetBits();
        case VIWord::kWindowKind:
            return vi.windowKind;
    }
    // A number outside the enumeration reads as 0, and SetVIFlagWord stores nothing for it.
    return 0;
}

// Tells the VI's programs whether the panel opens for calls, and which steps follow a run.
static void TellPrograms(const VirtualInstrument& vi) {
    // Parallel data spaces have a header each, so the whole chain is walked. A VI without data
    // spaces is left alone.
    for (DataSpace* one = vi.Execution().DataBlock(); one; one = one->NextParallel()) ApplyVIOptions(one->Header());
}
// Notes the size of the screen for which the panel is made, when the panel follows that size.
static void NoteScreen(const VirtualInstrument& vi, uint16_t before, uint16_t now) {
    constexpr uint16_t kFollowsScreen = 0x400;
    OHExtension* const panel = vi.GetFPHeap() ? HeapExtension(vi.GetFPHeap()) : nullptr;
    // The exclusive or leaves 0x400 only when that bit flips: 0x400 to 0x480 gives 0x80 and
    // returns, while 0x480 to 0x80 gives 0x400 and goes on.
    if (!panel || !((before ^ now) & kFollowsScreen)) return;
    // Stays empty when the bit was switched off, so a size of 0 by 0 is stored then.
    Rect screen = {};
    if (now & kFollowsScreen) WGetScreenInfo(1, &screen, nullptr);
    panel->screenRes = {int16_t(RectHeight(&screen)), int16_t(RectWidth(&screen))};
}
static void SetWindowFlags(VirtualInstrument& vi, uint16_t flags) {
    constexpr uint16_t kBands = kFrameStatePanel | kFrameMenuBar;
    // The icon pane bit is derived and not taken from the caller: it is on exactly when both bits
    // of kBands are on.
    flags = uint16_t((flags & kBands) == kBands ? flags | kFrameIconPane : flags & ~uint16_t{kFrameIconPane});
    // Has to come before the assignment, since it compares the old word with the new one.
    NoteScreen(vi, vi.windowFlags, flags);
    vi.windowFlags = flags;
}
void ChangeInstrState(VirtualInstrument& vi, uint64_t state) {
    SetVIFlagWord(vi, state, VIWord::kInstrState);
}
void SetVIFlagWord(VirtualInstrument& vi, uint64_t value, VIWord word) {
    // The flag words take the lower 32 bits and the window words 16, while the state of
    // kInstrState takes the full 64.
    const auto bits = static_cast<uint32_t>(value);
    switch (word) {
        case VIWord::kWindowFlags:
            SetWindowFlags(vi, static_cast<uint16_t>(value));
            break;
        case VIWord::kHiddenButtons:
            vi.hiddenButtons = static_cast<uint16_t>(value);
            break;
        case VIWord::kInstrState:
            vi.SetInstrState(value);
            TellPrograms(vi);
            break;
        case VIWord::kFlags:
            vi.flags = MakeVIFlags(bits);
            TellPrograms(vi);
            break;
        case VIWord::kFlags2:
            vi.flags2 = MakeVIFlags2(bits);
            TellPrograms(vi);
            break;
        case VIWord::kFlags3:
            vi.flags3 = MakeVIFlags3(bits);
            break;
        case VIWord::kFlags4:
            vi.flags4 = MakeVIFlags4(bits);
            break;
        case VIWord::kFlags5:
            vi.flags5 = MakeVIFlags5(bits);
            break;
        case VIWord::kFlags7:
            vi.flags7 = MakeVIFlags7(bits);
            break;
        case VIWord::kWindowKind:
            vi.windowKind = static_cast<uint16_t>(value);
            break;
    }
    // The window belongs to the topmost panel, so a panel shown inside another one is refreshed
    // too.
    if (ObjectHeap* const heap = vi.GetFPHeap(); heap && HeapGetWindow(HeapGetTop(heap))) {
        if (word == VIWord::kWindowFlags || word == VIWord::kWindowKind) SetVIWindowState(heap, kRefreshLook);
        if (word == VIWord::kHiddenButtons) InvalidateToolbar(heap);
    }
    if (word == VIWord::kHiddenButtons || word == VIWord::kFlags3) return;  // clones have their own words of these
    // The same link leads from the VI to its first clone and from one clone to the next, so
    // HasClones decides whether a walk may start here.
    for (VirtualInstrument* clone = vi.HasClones() ? vi.NextClone() : nullptr; clone; clone = clone->NextClone()) {
        // Clones don't get a plain copy of two words: kFlags loses the reentrant bit, and the
        // state loses the mark of an edited panel and gains viIsClosed. The nested call also tells
        // the clone's data spaces and refreshes its window.
        SetVIFlagWord(*clone,
                      word == VIWord::kFlags        ? value & ~uint64_t{viReentrant.GetBits()}
                      : word == VIWord::kInstrState ? (value & ~viPanelIsEdited) | viIsClosed
                                                    : value,
                      word);
    }
}
