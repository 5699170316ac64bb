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

// Names for the bits. The numbers are stored in files and known to other machines: never change them.
constexpr VIFlags viHasErrors = MakeVIFlags(0x400003);   // any of these bits
constexpr VIFlags viMissesSomething = MakeVIFlags(0x4);  // something that the VI refers to is missing
constexpr VIFlags viUsesBadVI = MakeVIFlags(0x8);
constexpr VIFlags viNotReservable = MakeVIFlags(0x10);  // callers can't reserve the VI
constexpr VIFlags viCallsRunInClones = MakeVIFlags(0x20);
constexpr VIFlags viClosesAfterCall = MakeVIFlags(0x40);
constexpr VIFlags viUsesClonePool = MakeVIFlags(0x80);  // for reentrant VIs
constexpr VIFlags viKeepsPanel = MakeVIFlags(0x100);
constexpr VIFlags viLoadedToRun = MakeVIFlags(0x200);  // the VI can't be edited
constexpr VIFlags viShowsPanelWhenLoaded = MakeVIFlags(0x400);
constexpr VIFlags viHasBadLinks = MakeVIFlags(0x80000800);  // any of these bits
constexpr VIFlags viSuspendOnCall = MakeVIFlags(0x1000);
constexpr VIFlags viIsLocked = MakeVIFlags(0x2000);  // the VI can't be changed; also set for the clipboard
constexpr VIFlags viRunsWhenOpened = MakeVIFlags(0x4000);
constexpr VIFlags viShowsWhenCalled = MakeVIFlags(0x8000);
constexpr VIFlags viCodeReleased = MakeVIFlags(0x10000);
constexpr VIFlags viSubroutine = MakeVIFlags(0x20000);
constexpr VIFlags viNeedsPanelData = MakeVIFlags(0x40000);  // programs don't find such VIs in lists
constexpr VIFlags viNeedsCompile = MakeVIFlags(0x80000);    // meanwhile rings also show their undefined item
constexpr VIFlags viTypeDef = MakeVIFlags(0x100000);
constexpr VIFlags viStrictTypeDef = MakeVIFlags(0x200000);
constexpr VIFlags viAnyTypeDef = viTypeDef | viStrictTypeDef;
constexpr VIFlags viIsChanging = MakeVIFlags(0x800000);     // for type definitions: their instances follow later
constexpr VIFlags viHasClones = MakeVIFlags(0x1000000);     // the clones are made when the VI is loaded
constexpr VIFlags viBadVILibrary = MakeVIFlags(0x2000000);  // see vi/BadVI.h
constexpr VIFlags viTemplate = MakeVIFlags(0x4000000);
constexpr VIFlags viReportsErrors = MakeVIFlags(0x20000000);  // for errors that the VI's code doesn't handle
constexpr VIFlags viSavesLinks = MakeVIFlags(0x40000000);
constexpr VIFlags viReentrant = viCallsRunInClones | viHasClones;  // either bit

constexpr VIFlags2 vi2PartOfApplication =
    MakeVIFlags2(0x4);  // for masters: their clones are not flagged with the callers
constexpr VIFlags2 vi2InFlaggedHierarchy = MakeVIFlags2(0x8);
constexpr VIFlags2 vi2Malleable = MakeVIFlags2(0x20);
constexpr VIFlags2 vi2UndoRuns = MakeVIFlags2(0x100);
constexpr VIFlags2 vi2MayBeInlined = MakeVIFlags2(0x200);
constexpr VIFlags2 vi2CodeIsApart = MakeVIFlags2(0x400);  // the VI's file only has the source
constexpr VIFlags2 vi2Small = MakeVIFlags2(0x800);
constexpr VIFlags2 vi2AbortRuns = MakeVIFlags2(0x1000);  // set while a failed action is taken back
constexpr VIFlags2 vi2FreesAfterCalls = MakeVIFlags2(0x4000);
constexpr VIFlags2 vi2HasOldCode = MakeVIFlags2(0x8000);  // the VI was changed after its code was made
constexpr VIFlags2 vi2AlwaysInline = MakeVIFlags2(0x20000);
constexpr VIFlags2 vi2OldKind = MakeVIFlags2(0x80000);  // in early files: the VI has a kind of its own now
constexpr VIFlags2 vi2ShowsValuesFirst = MakeVIFlags2(0x1000000);
constexpr VIFlags2 vi2PrivateData =
    MakeVIFlags2(0x8000000);  // a control with the data of a class, in the file of the class
constexpr VIFlags2 vi2IsInstance = MakeVIFlags2(0x10000000);  // made from another VI, and saved in that one's file
constexpr VIFlags2 vi2NeverInline = MakeVIFlags2(0x20000000);

constexpr VIFlags3 vi3NeedsPanelData = MakeVIFlags3(0x1);
constexpr VIFlags3 vi3GoesWithOthers = MakeVIFlags3(0x20);
constexpr VIFlags3 vi3DisposingVI = MakeVIFlags3(0x80);
constexpr VIFlags3 vi3InTransaction = MakeVIFlags3(0x200);
constexpr VIFlags3 vi3KeepsPanel = MakeVIFlags3(0x400);
constexpr VIFlags3 vi3HasNewName = MakeVIFlags3(0x2000);
constexpr VIFlags3 vi3AsksForNames = MakeVIFlags3(0x4000);
constexpr VIFlags3 vi3IsDebuggedElsewhere =
    MakeVIFlags3(0x10000);  // then links keep their names, and probes keep all values
constexpr VIFlags3 vi3Clone = MakeVIFlags3(0x40000);
constexpr VIFlags3 vi3InRequest = MakeVIFlags3(0x400000);
constexpr VIFlags3 vi3KeepsNothing = MakeVIFlags3(0x2000000);  // changed objects don't keep their values
constexpr VIFlags3 vi3NotesNothing = MakeVIFlags3(0x4000000);  // changes of objects aren't noted
constexpr VIFlags3 vi3ClonesKeepPanels = MakeVIFlags3(0x10000000);
constexpr VIFlags3 vi3OfThisProcess = MakeVIFlags3(0x1E80E681);  // all flags about the VI's state in memory

constexpr VIFlags4 vi4HasTemplatesName = MakeVIFlags4(0x1000);  // for template copies without a name of their own
constexpr VIFlags4 vi4Bad = MakeVIFlags4(0x4000);
constexpr VIFlags4 vi4KeepsPanel = MakeVIFlags4(0x280000);  // either bit
constexpr VIFlags4 vi4LoadMark = MakeVIFlags4(0x2000000);

constexpr VIFlags5 vi5ShowsNoUpdates = MakeVIFlags5(0x1);
constexpr VIFlags5 vi5ForClones = MakeVIFlags5(0x9);  // copied from master to clone
constexpr VIFlags5 vi5OtherThanClassSays = MakeVIFlags5(0x8000000);
constexpr VIFlags5 vi5IgnoresFile = MakeVIFlags5(0x10000000);  // also ignores changes of the file
constexpr VIFlags5 vi5OfMaster = MakeVIFlags5(0x40000000);     // not copied to clones

constexpr VIFlags6 vi6LeavesMemory = MakeVIFlags6(0x10);
constexpr VIFlags6 vi6KeepsUndo = MakeVIFlags6(0x40);
constexpr VIFlags6 vi6HasHiddenLibrary = MakeVIFlags6(0x400);  // the VI's file contains a library
constexpr VIFlags6 vi6IsBeingLoaded = MakeVIFlags6(0x800);
constexpr VIFlags6 vi6Bad = MakeVIFlags6(0x2000);
constexpr VIFlags6 vi6PanelIsReferred = MakeVIFlags6(0x80000);  // references need the panel: it stays in memory
constexpr VIFlags6 vi6WasRenamed = MakeVIFlags6(0x400000);
constexpr VIFlags6 vi6LaysOutPanes = MakeVIFlags6(0x2000000);  // also set during some loads
constexpr VIFlags6 vi6HasSourceDate = MakeVIFlags6(0x8000000);
constexpr VIFlags6 vi6IgnoresLibrary = MakeVIFlags6(0x80000000);  // also ignores whether the library lists the VI
constexpr VIFlags6 vi6ForClones = vi6HasHiddenLibrary | MakeVIFlags6(0x4000000) | vi6IgnoresLibrary;

constexpr VIFlags7 vi7ObjOperation = MakeVIFlags7(0x4);  // the panel is being changed, without undo
constexpr VIFlags7 vi7IsDescribed = MakeVIFlags7(0x10);
constexpr VIFlags7 vi7HasItsCode = MakeVIFlags7(0x20);     // the VI's file says that it contains code
constexpr VIFlags7 vi7HasViewers = MakeVIFlags7(0x10000);  // for masters: somebody views the VI or a clone
constexpr VIFlags7 vi7ShowsRemoteVI =
    MakeVIFlags7(0x2000000);  // the panel shows a VI on another machine; callees aren't loaded
constexpr VIFlags7 vi7TemplateCopy = MakeVIFlags7(0x4000000);
constexpr VIFlags7 vi7MalleableInstance = MakeVIFlags7(0x8000000);      // made for the types of a caller
constexpr VIFlags7 vi7SuppressTransactions = MakeVIFlags7(0x80000000);  // requests become part of the open transaction
constexpr VIFlags7 vi7OfMaster = vi7SuppressTransactions | vi7ObjOperation | MakeVIFlags7(0x1);  // not copied to clones

// Bits of the instrument state.
constexpr uint64_t viKeepsValues = 0x1;  // for probes that are added later
constexpr uint64_t viLogsAtCompletion = 0x20;
constexpr uint64_t viDebugCapable = 0x200;
constexpr uint64_t viShowsLoggedData = 0x800;
constexpr uint64_t viRunning = 0x2000;
constexpr uint64_t viReserved = 0x13000;  // for running; any of these bits
constexpr uint64_t viPrintsAtCompletion = 0x8000;
constexpr uint64_t viValuesOutsideProgram = 0x40000;
constexpr uint64_t viPanelIsEdited = 0x80000;
constexpr uint64_t viImportsStrings = 0x400000;
constexpr uint64_t viShowsOtherValues = viShowsLoggedData | viImportsStrings;  // the panel's aren't the program's
constexpr uint64_t viIsClosed = 0x800000;                                      // the VI is still in memory
constexpr uint64_t viIsRemote = 0x2000000;
constexpr uint64_t viUntilRequestEnds = 0x10000000;
constexpr uint64_t viKeepsItsPanel = 0x20000000;
constexpr uint64_t viHasDebugCode = 0x40000000;
constexpr uint64_t viStateOfThisProcess = viKeepsItsPanel | 0x884A4803;  // the bits about the VI's state in memory
// The seven words of a VI, in this order.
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
