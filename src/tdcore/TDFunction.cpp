/*
 * Describes the connector pane of a function as a type: its terminals are the elements of the base
 * container, and beside them stand one table word per terminal, lists of thralls, a pattern,
 * flags, a timestamp and perhaps a recursive element. FlatTDSize, WriteTDBody, ReadTDBody and
 * ResolveEltIndices all depend on one record layout, so a change to one of them concerns the
 * others. The setters clear the cached hash because ComputeHash covers what they change. A pane
 * has no values, so the data methods do nothing or refuse. The functions at the end work on
 * references and give neutral answers for types that aren't functions.
 */
#include "tdcore/TDFunction.h"

#include <algorithm>
#include <string>

#include "mgcore/DebugStream.h"
#include "tdcore/ITDVisitor.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TD80ReadWrite.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

namespace {

constexpr uint32_t kFirstWideEntries = 0x10004017;  // earlier data have 16 bits for a terminal
constexpr uint32_t kFirstWithSlices = 0x11004030;
// Reading lists begins earlier than writing them. Versions from 0x08006015 to 0x08008005 may bring
// lists along, which ReadThralls takes in, but output for those versions gets a size of 0 and no
// lists.
constexpr uint32_t kFirstWrittenThralls = 0x08008006;
constexpr uint32_t kLastWithoutThralls = 0x08006014;
// From here on thralls are saved plus 1, so that 0 can end a list.
constexpr uint32_t kFirstThrallsFromOne = 0x08206010;
constexpr uint32_t kFirstWithFlag12 = 0x13002077;
// A thrall is saved as one byte holding its number plus 1. 254 becomes 255, the largest byte; 255
// would wrap round to 0 and end the list too early.
constexpr uint32_t kMostThrall = 254;

// The cast is unchecked, so callers must know already that the type is a function, from IsFunction
// or from the base class comparison.
const TDFunctionImp& Function(const TDImp& type) {
    return static_cast<const TDFunctionImp&>(type);
}
// Null for other kinds of type. The functions on references build their neutral answers on this.
const TDFunctionImp* Ask(const TDImpPtr& type) {
    return type.IsFunction() ? &Function(*type) : nullptr;
}

// Logs a warning and hands back the given answer, so that a method without meaning for panes can
// refuse in a single statement.
template <class T>
T Refuse(const char* message, T answer) {
    DbgMsg(kDWarn) << message;
    return answer;
}

}  // namespace

uint32_t FunctionPtabMask(uint32_t version) {
    return version < kFirstWithSlices ? 0xF8E0 : 0x2F8E0;
}
// The direction decides which bits count. Outputs also keep 0x3C051F, which covers the in-place
// index in bits 0 to 4 and 18 to 21; inputs keep 0x18200 instead. If 0x3001F belongs to an input,
// it becomes 0x30000 from version 0x11004030 on, and 0x10000 before that, as bit 17 is unknown
// there.
uint32_t MaskFunctionPtabEntry(uint32_t entry, uint32_t version) {
    return entry & (FunctionPtabMask(version) | (entry & kPtabOutput ? 0x3C051F : 0x18200));
}

// The allocation doesn't throw, so a lack of memory shows up as an empty reference that the caller
// has to test.
TDImpPtr TDFunctionImp::MakeNew() const {
    return TDImpPtr(new (std::nothrow) TDFunctionImp);
}
TD_ACCEPT(TDFunctionImp, Function)

void TDFunctionImp::SetPattern(uint16_t pattern) {
    ClearHash();
    m_pattern = pattern;
}
void TDFunctionImp::SetFunctionFlags(uint16_t flags) {
    ClearHash();
    m_functionFlags = flags;
}
// Doesn't add a terminal. The table and the elements are separate lists, and the caller has to
// keep them at the same length. The cached first dynamic input is dropped because the new entry
// may be the first match.
MgErr TDFunctionImp::AppendPtabEntry(uint32_t entry) {
    ClearHash();
    m_firstDynamicInput = kUnknownInput;
    m_ptab.push_back(entry);
    return kErrNone;
}
MgErr TDFunctionImp::SetPtabEntry(uint32_t entry, uint32_t index) {
    if (index >= m_ptab.size()) return kErrBadArg;
    ClearHash();
    m_firstDynamicInput = kUnknownInput;
    m_ptab[index] = entry;
    return kErrNone;
}
void TDFunctionImp::GetTimestamp(uint32_t* seconds, uint32_t* milliseconds) const {
    if (seconds) *seconds = m_timeSeconds;
    if (milliseconds) *milliseconds = m_timeMilliseconds;
}
// The times are saved and dumped only while kFunctionHasTimestamp is set, which this doesn't do.
// They count in the hash and in comparisons either way.
void TDFunctionImp::SetTimestamp(uint32_t seconds, uint32_t milliseconds) {
    ClearHash();
    m_timeSeconds = seconds;
    m_timeMilliseconds = milliseconds;
}
// With recursive types switched off the element is hidden, even if one is held. Copying and saving
// go through here and so follow the switch.
TDImpPtr TDFunctionImp::RecursiveElement() const {
    return gTDSwitches.recursiveTypesEnabled ? m_recursiveElement : TDImpPtr();
}
// Keeps the flag in step with the element, since the flag alone tells a reader that an element
// index follows in the record. An empty reference clears both.
MgErr TDFunctionImp::SetRecursiveElement(const TDImpPtr& element) {
    if (!gTDSwitches.recursiveTypesEnabled) return kErrNotSupported;
    SetFunctionFlags(static_cast<uint16_t>(element ? m_functionFlags | kFunctionIsRecursive
                                                   : m_functionFlags & ~kFunctionIsRecursive));
    m_recursiveElement = element;
    return kErrNone;
}
bool TDFunctionImp::HasFunctionExtra() const {
    return static_cast<bool>(RecursiveElement());
}

// Searches the table once and caches the answer until an entry changes; 0xFFFF means that no input
// is dynamic. Relaxed atomics are enough: threads that race here compute the same number from the
// same table, and no other data depend on seeing the store.
uint16_t TDFunctionImp::FirstDynamicInput() const {
    uint32_t found = __atomic_load_n(&m_firstDynamicInput, __ATOMIC_RELAXED);
    if (found == kUnknownInput) {
        const auto entry = std::find_if(m_ptab.begin(), m_ptab.end(),
                                        [](uint32_t e) { return (e & (kPtabDynamic | kPtabOutput)) == kPtabDynamic; });
        found = entry == m_ptab.end() ? 0xFFFF : static_cast<uint16_t>(entry - m_ptab.begin());
        __atomic_store_n(&m_firstDynamicInput, found, __ATOMIC_RELAXED);
    }
    return static_cast<uint16_t>(found);
}

// The rotation grows with each number, so order matters. Starting from 0, the entries 1 and 2 give
// 2 and then 16, while 2 and 1 give 4 and then 20.
uint32_t TDFunctionImp::ComputeHash() const {
    uint32_t hash =
        TDMultiContainerImp::ComputeHash() + static_cast<uint32_t>(int32_t{static_cast<int16_t>(m_pattern)}) +
        static_cast<uint32_t>(int32_t{static_cast<int16_t>(m_functionFlags)}) + m_timeSeconds + m_timeMilliseconds;
    uint32_t step = 0;
    const auto add = [&](uint32_t value) { hash = RotateLeft32(hash + value, ++step); };
    for (const uint32_t entry : m_ptab) add(entry);
    for (const auto& [terminal, thralls] : m_thralls) {
        add(terminal);
        for (const uint16_t thrall : thralls) add(thrall);
    }
    return m_recursiveElement ? hash + m_recursiveElement->Hash() : hash;
}

// The recursive elements are compared only when both sides hold one. If just one side does, the
// difference has to show in the flags, which SetRecursiveElement changes along with the element.
bool TDFunctionImp::IsEqual(const TDImp& other) const {
    if (this == &other) return true;
    if (!TDMultiContainerImp::IsEqual(other)) return false;
    const TDFunctionImp& theirs = Function(other);
    return m_pattern == theirs.m_pattern && m_functionFlags == theirs.m_functionFlags &&
           m_timeSeconds == theirs.m_timeSeconds && m_timeMilliseconds == theirs.m_timeMilliseconds &&
           m_ptab == theirs.m_ptab && m_thralls == theirs.m_thralls &&
           (!m_recursiveElement || !theirs.m_recursiveElement ||
            m_recursiveElement->IsEqual(*theirs.m_recursiveElement));
}

// Leaves out the recursive element, because check-out needs a stripped copy of it and check-in the
// canonical form. The flags are assigned directly; SetPattern and SetTimestamp clear the target's
// hash for all of these fields.
void TDFunctionImp::CopyFunction(TDFunctionImp& target) const {
    target.SetPattern(m_pattern);
    target.m_functionFlags = m_functionFlags;
    target.SetTimestamp(m_timeSeconds, m_timeMilliseconds);
    target.m_ptab = m_ptab;
    target.m_thralls = m_thralls;
    target.m_firstDynamicInput = kUnknownInput;
}
void TDFunctionImp::MemberCheckOut(TDImp& target) const {
    TDMultiContainerImp::MemberCheckOut(target);
    auto& copy = static_cast<TDFunctionImp&>(target);
    CopyFunction(copy);
    copy.m_recursiveElement = RecursiveElement().StrippedCopy();
    // An empty result is fine when there was no element to begin with. Only when there was one has
    // the copy failed, and then the whole copy is given up.
    if (RecursiveElement() && !copy.m_recursiveElement) AbandonCopy();
}
void TDFunctionImp::MemberCheckIn(TDImp& target) const {
    TDMultiContainerImp::MemberCheckIn(target);
    auto& copy = static_cast<TDFunctionImp&>(target);
    CopyFunction(copy);
    copy.m_recursiveElement = RecursiveElement().Canonical();
    if (RecursiveElement() && !copy.m_recursiveElement) AbandonCopy();
}

// Saved body: elements | u16 flags | u16 pattern | an entry for each terminal | u16 size of the thralls and their lists
// | [u32 seconds, u32 milliseconds] | [index of the recursive element].

size_t TDFunctionImp::ThrallSize() const {
    size_t size = NumElts();
    for (const auto& [terminal, thralls] : m_thralls)
        if (terminal < NumElts()) size += thralls.size();
    return size;
}

MgErr TDFunctionImp::FlatTDSize(size_t* size, TDDataWriter& writer, int32_t* index) const {
    // Has to mirror WriteTDBody: 4 bytes for flags and pattern, the entries, and 2 bytes for the
    // size of the thralls. Three wide entries without thralls or extras make 4 + 12 + 2 = 18
    // bytes, three narrow ones 4 + 6 + 2 = 12. The base class adds its own part.
    const uint32_t version = writer.GetVersion();
    *size += 4 + m_ptab.size() * (version < kFirstWideEntries ? 2 : 4) + 2;
    if (!m_thralls.empty() && version >= kFirstWrittenThralls) *size += ThrallSize();
    if (m_functionFlags & kFunctionHasTimestamp) *size += 8;
    // The index has a variable size, so the writer is asked for it. A negative answer is counted
    // as index 0.
    if (const TDImpPtr recursive = RecursiveElement())
        *size += VariableSizeFieldSize(static_cast<uint32_t>(std::max(writer.IndexOf(*recursive), 0)));
    return TDMultiContainerImp::FlatTDSize(size, writer, index);
}

MgErr TDFunctionImp::FlattenTD(TDDataWriter& writer, int32_t* index) const {
    // The recursive element goes out before the function itself, because the body refers to it by
    // its index. Its index isn't needed here, as WriteTDBody looks it up again.
    if (const TDImpPtr recursive = RecursiveElement()) {
        int32_t ignored;
        if (const MgErr err = recursive.FlattenTD(writer, &ignored)) return err;
    }
    return TDMultiContainerImp::FlattenTD(writer, index);
}

void TDFunctionImp::WriteThralls(TDDataWriter& writer) const {
    // A size of 0 stands for the whole map: no list and no end marks follow, whatever the number
    // of terminals.
    if (m_thralls.empty() || writer.GetVersion() < kFirstWrittenThralls) {
        writer.WriteUInt16(0);
        return;
    }
    writer.WriteUInt16(static_cast<uint16_t>(ThrallSize()));
    // Goes by terminal number, not through the map, because a list is recognised only by its
    // place. With three terminals, and thralls 4 and 7 on terminal 1, the bytes are 0, 5, 8, 0, 0,
    // and the size before them is 5.
    for (uint32_t terminal = 0; terminal < NumElts(); terminal++) {
        const auto found = m_thralls.find(static_cast<uint16_t>(terminal));
        if (found != m_thralls.end())
            for (const uint16_t thrall : found->second) writer.WriteUInt8(static_cast<uint8_t>(thrall + 1));
        writer.WriteUInt8(0);
    }
}

MgErr TDFunctionImp::WriteTDBody(TDDataWriter& writer) const {
    // These checks come before the first write, so a refused type leaves nothing of its body
    // behind. The size must fit in 16 bits and each thrall, plus 1, in a byte.
    for (const auto& [terminal, thralls] : m_thralls)
        if (ThrallSize() > UINT16_MAX ||
            std::any_of(thralls.begin(), thralls.end(), [](uint16_t t) { return t > kMostThrall; }))
            return kErrBadArg;  // records have no room for so many
    // The flag promises an element index at the end of the record. Without an element to write, as
    // when recursive types are switched off, a reader would take whatever follows for that index.
    if (m_functionFlags & kFunctionIsRecursive && !RecursiveElement()) return kErrNotSupported;
    if (const MgErr err = TDMultiContainerImp::WriteTDBody(writer)) return err;
    // The flags must stay the first field behind the elements, since ResolveEltIndices reads them
    // there.
    writer.WriteUInt16(m_functionFlags);
    writer.WriteUInt16(m_pattern);
    const uint32_t version = writer.GetVersion();
    // No count is saved. ReadTDBody expects as many entries as there are elements, so a table of
    // another length would shift all the fields behind it.
    for (const uint32_t entry : m_ptab) {
        // Narrow entries keep just their low 16 bits, so the upper part of an in-place index is
        // lost: 35, held as 0x40003, is saved as 3.
        if (version < kFirstWideEntries)
            writer.WriteUInt16(static_cast<uint16_t>(entry));
        else
            writer.WriteUInt32(MaskFunctionPtabEntry(entry, version));
    }
    WriteThralls(writer);
    if (m_functionFlags & kFunctionHasTimestamp) {
        writer.WriteUInt32(m_timeSeconds);
        writer.WriteUInt32(m_timeMilliseconds);
    }
    if (const TDImpPtr recursive = RecursiveElement()) WriteEltIndex(*recursive, writer);
    return writer.Status();
}

MgErr TDFunctionImp::ReadThralls(TDDataReader& reader) {
    const uint32_t version = reader.GetVersion();
    const size_t size = version > kLastWithoutThralls ? reader.ReadUInt16() : 0;
    if (!size) return reader.Status();
    // What to subtract from a saved byte: 1 for data that count thralls from one, otherwise 0. A
    // saved 5 means thrall 4 in the first case and 5 in the second.
    const uint8_t first = version >= kFirstThrallsFromOne;
    size_t read = 0;
    // The number of elements steers the loop, not the size. Each byte counts in read, end marks
    // and repeated thralls included, though a repeated thrall enters the list only once. A read
    // error ends both loops.
    for (uint32_t terminal = 0; terminal < NumElts() && !reader.Status(); terminal++)
        for (uint8_t thrall; read++, (thrall = reader.ReadUInt8()) != 0 && !reader.Status();) {
            std::vector<uint16_t>& list = m_thralls[static_cast<uint16_t>(terminal)];
            const uint16_t value = thrall - first;
            if (std::find(list.begin(), list.end(), value) == list.end()) list.push_back(value);
        }
    // The size serves as a check only. A mismatch is logged and the lists are kept; for data
    // before thralls were counted from one it isn't even logged.
    if (read != size && first && !reader.Status())
        DbgMsg(kDWarn) << "How could we have read more bytes than the size of the thrall map?";
    return reader.Status();
}

MgErr TDFunctionImp::ReadTDBody(TDDataReader& reader) {
    // The base class must go first: it reads the elements, and NumElts then sets how many entries
    // and thrall lists to expect.
    if (const MgErr err = TDMultiContainerImp::ReadTDBody(reader)) return err;
    const uint32_t version = reader.GetVersion();
    m_functionFlags = reader.ReadUInt16();
    // Data from before this version can't have meant anything by bit 12, so it is cleared rather
    // than passed on.
    if (version < kFirstWithFlag12) m_functionFlags &= ~kFunctionFlagBit12;
    m_pattern = reader.ReadUInt16();
    m_ptab.clear();
    m_ptab.reserve(NumElts());
    // Testing the status in each round stops the loop at the first read error, so a damaged record
    // doesn't fill the table with useless entries.
    for (uint32_t i = 0; i < NumElts() && !reader.Status(); i++)
        m_ptab.push_back(
            MaskFunctionPtabEntry(version < kFirstWideEntries ? reader.ReadUInt16() : reader.ReadUInt32(), version));
    if (const MgErr err = ReadThralls(reader)) return err;
    if (m_functionFlags & kFunctionHasTimestamp) {
        m_timeSeconds = reader.ReadUInt32();
        m_timeMilliseconds = reader.ReadUInt32();
    }
    // The flag decides whether an index is there at all. With recursive types switched off the
    // record is refused, since dropping the element would leave a flag without one.
    if (m_functionFlags & kFunctionIsRecursive) {
        if (!gTDSwitches.recursiveTypesEnabled) return kErrNotSupported;
        m_recursiveElement = reader.ReadEltTD();
        if (!m_recursiveElement) return kErrGeneric;
    }
    return reader.Status();
}

size_t TDFunctionImp::ResolveEltIndices(TDBodyCursor& cursor) const {
    // The base class has to move the cursor past the elements first, so that the next two bytes
    // are the flags.
    const size_t appended = TDMultiContainerImp::ResolveEltIndices(cursor);
    // The index of a recursive element stands at the end, behind fields of any length. So such records are never
    // cached.
    if (cursor.ReadNumber(2) & kFunctionIsRecursive) cursor.failed = true;
    return appended;
}

void TDFunctionImp::Dump(const char* prefix) const {
    const std::string inner = std::string(prefix) + "\t";
    const char* p = inner.c_str();
    DbgMsg(kDPrintf) << p << "type = function";
    DbgMsg(kDPrintf) << p << "pattern = " << DbgFmtNum("0x%04x", m_pattern);
    DbgMsg(kDPrintf) << p << "flags = " << DbgFmtNum("0x%04x", m_functionFlags);
    if (m_functionFlags & kFunctionHasTimestamp) {
        DbgMsg(kDPrintf) << p << "timestamp seconds = " << DbgFmtNum("0x%08x", m_timeSeconds);
        DbgMsg(kDPrintf) << p << "timestamp milliseconds = " << DbgFmtNum("0x%08x", m_timeMilliseconds);
    }
    DbgMsg(kDPrintf) << p << "number of ptab elements = " << static_cast<uint32_t>(m_ptab.size());
    for (size_t i = 0; i < m_ptab.size(); i++)
        DbgMsg(kDPrintf) << p << "\tptab element " << static_cast<uint32_t>(i) << " = "
                         << DbgFmtNum("0x%08x", m_ptab[i]);
    DbgMsg(kDPrintf) << p << "thrall map has " << static_cast<uint32_t>(m_thralls.size()) << " elements";
    // Looks at the member itself and not at RecursiveElement, so an element that is held but
    // switched off still shows.
    if (m_recursiveElement) {
        DbgMsg(kDPrintf) << p << "recursive element = {";
        m_recursiveElement->Dump(p);
        DbgMsg(kDPrintf) << p << "\t}";
    }
    TDMultiContainerImp::Dump(p);
}

// Collects difference bits. Unequal timestamp flags or element counts end the comparison at once;
// differences in the pane's own fields only add kTDPaneDiffers, and the terminals are then
// compared one by one.
uint32_t TDFunctionImp::CmpTD(const TDImp& other, uint32_t options, uint32_t) const {
    constexpr uint32_t kDecided = kTDEltCountsDiffer | kTDDimsDiffer | kTDDifferent | kTDValueDecides;
    if (!other.IsFunction()) return kTDDifferent;
    const TDFunctionImp& theirs = Function(other);
    uint32_t result = (options & kCmpFlags) && m_functionFlags != theirs.m_functionFlags ? uint32_t{kTDDifferent} : 0;
    if ((m_functionFlags ^ theirs.m_functionFlags) & kFunctionHasTimestamp) return kTDDifferent;
    if (NumElts() != theirs.NumElts()) return kTDEltCountsDiffer;
    // The interned flag is left out, so that an interned type and a copy that isn't can still
    // compare as the same.
    if (!(options & kCmpTerminalsOnly) &&
        (((Flags() ^ other.Flags()) & ~uint32_t{kTDInterned}) || m_functionFlags != theirs.m_functionFlags))
        result |= kTDPaneDiffers;
    if (m_pattern != theirs.m_pattern) result |= kTDPaneDiffers;
    // A table shorter than the number of elements reads as 0 for the missing entries.
    const auto entry = [](const TDFunctionImp& function, uint32_t i) {
        return i < function.m_ptab.size() ? function.m_ptab[i] : 0;
    };
    // When only terminals matter, just the bits in 0x9100 count. 0x8001 and 0x8002 differ in the
    // bits 0x0003, so they pass then, but count as a different pane otherwise.
    for (uint32_t i = 0; i < NumElts(); i++)
        if (((entry(*this, i) ^ entry(theirs, i)) & (options & kCmpTerminalsOnly ? 0x9100 : ~0u)) != 0)
            result |= kTDPaneDiffers;
    const bool sameThralls = m_thralls == theirs.m_thralls;
    if (!sameThralls && !(options & kCmpIgnoreThralls)) result |= kTDPaneDiffers;
    // True when both sides have the same thralls, at least one list, and the caller hasn't asked
    // to ignore them. Only then may the class of an output differ below.
    const bool shared = sameThralls && !m_thralls.empty() && !(options & kCmpIgnoreThralls);
    // Both permissions are taken out before the terminals are compared, because they hold for
    // single terminals. A lenient terminal gets kCmpDispatchMayDiffer back, whichever of the two
    // allowed it.
    const uint32_t inner = options & ~(kCmpDispatchMayDiffer | kCmpClassesMayDiffer);
    for (uint32_t i = 0; i < NumElts(); i++) {
        const TDImpPtr &mine = EltAt(i), &their = theirs.EltAt(i);
        const bool output = entry(*this, i) & kPtabOutput;
        // A terminal is lenient if it is dynamic and dispatch may differ, or if classes may differ
        // and it qualifies: an input when both sides are class or dynamic refnums, an output when
        // it has a list in the shared thralls.
        const bool lenient = ((options & kCmpDispatchMayDiffer) && (entry(*this, i) & kPtabDynamic)) ||
                             ((options & kCmpClassesMayDiffer) &&
                              (output ? shared && theirs.m_thralls.count(static_cast<uint16_t>(i))
                                      : IsClassOrDynamicRefnum(mine) && IsClassOrDynamicRefnum(their)));
        uint32_t bits = CompareTD(*mine, *their, lenient ? inner | kCmpDispatchMayDiffer : inner);
        if (options & kCmpTerminalLengthsMayDiffer) bits &= ~kTDLengthsDiffer;
        result |= bits;
        // These bits settle the outcome, so the remaining terminals are skipped. A milder bit such
        // as kTDPaneDiffers lets the loop go on, as a later terminal may still differ more.
        if (result & kDecided) break;
    }
    return result;
}

// An order for sorting; other must be a function, as the cast isn't checked. Flags compare as
// signed 16-bit numbers, so 0x8000 comes before 0x0001, and their difference always fits in 32
// bits.
int32_t TDFunctionImp::Compare(const TDImp& other) const {
    const TDFunctionImp& theirs = Function(other);
    if (const int32_t order = PaneCode(m_pattern).Compare(PaneCode(theirs.m_pattern))) return order;
    if (const int32_t order = static_cast<int16_t>(m_functionFlags) - static_cast<int16_t>(theirs.m_functionFlags))
        return order;
    if (m_timeSeconds != theirs.m_timeSeconds) return m_timeSeconds < theirs.m_timeSeconds ? -1 : 1;
    if (m_timeMilliseconds != theirs.m_timeMilliseconds) return m_timeMilliseconds < theirs.m_timeMilliseconds ? -1 : 1;
    if (const int32_t order = TDMultiContainerImp::Compare(other)) return order;
    if (m_ptab != theirs.m_ptab) {
        // A shorter table comes first, whatever its entries; only tables of equal length are
        // compared entry by entry.
        if (m_ptab.size() != theirs.m_ptab.size()) return m_ptab.size() < theirs.m_ptab.size() ? -1 : 1;
        return m_ptab < theirs.m_ptab ? -1 : 1;
    }
    // A function without a recursive element comes before one that has it, and two without are
    // equal here. Past this test both elements exist.
    if (!m_recursiveElement || !theirs.m_recursiveElement)
        return int32_t{!!m_recursiveElement} - int32_t{!!theirs.m_recursiveElement};
    return m_recursiveElement.Compare(theirs.m_recursiveElement);
}

// A pane without terminals is valid. The recursive element isn't looked at.
bool TDFunctionImp::IsValid() const {
    for (uint32_t i = 0; i < NumElts(); i++)
        if (!EltAt(i).IsValid()) return false;
    return true;
}
bool TDFunctionImp::ContainsGeneric() const {
    for (uint32_t i = 0; i < NumElts(); i++)
        if (EltAt(i).IsGeneric() || EltAt(i).ContainsGeneric()) return true;
    return false;
}

// Connector panes have no values.

uint32_t TDFunctionImp::DataSize(const ITargetPlatformAlignment*) const {
    // Answers 0 without a warning, unlike Alignment, so asking for the size of a pane is allowed.
    return 0;
}
uint32_t TDFunctionImp::Alignment(const ITargetPlatformAlignment*) const {
    return Refuse("What's the caller doing?", 0u);
}
MgErr TDFunctionImp::InflateDefData(void*, bool, bool, HandleAllocationInterface*) const {
    return Refuse("InflateDefData makes no sense on a function TD!", MgErr{kErrBadArg});
}
int64_t TDFunctionImp::DeflateData(void*, void*, bool, HandleAllocationInterface*) const {
    return Refuse("DeflateData makes no sense on a function TD!", int64_t{0});
}
int64_t TDFunctionImp::ShrinkData(void*, void*, bool, HandleAllocationInterface*) const {
    return Refuse("ShrinkData makes no sense on a function TD!", int64_t{0});
}
size_t TDFunctionImp::FlatDataSize(QXDataWriter&, const void*) const {
    return Refuse("why are we flattening a function TD?", size_t{0});
}
size_t TDFunctionImp::ReadData(QXDataReader&, void*, size_t, MgErr* status) const {
    *status = kErrBadArg;
    return Refuse("ReadData makes no sense on a functions TD!", size_t{0});
}
// Writes nothing and leaves the status as it was, whereas ReadData sets kErrBadArg. The caller
// can't tell from the status that nothing was written.
size_t TDFunctionImp::WriteData(QXDataWriter&, const void*, size_t, MgErr*) const {
    return 0;
}
MgErr TDFunctionImp::CopyData(const void*, void*, uint32_t, uint64_t) const {
    return Refuse("CopyData makes no sense on a function TD!", MgErr{kErrBadArg});
}
MgErr TDFunctionImp::CopyDataConvertCore(const TDImpPtr&, const void*, void*, uint32_t) const {
    return Refuse("CopyDataConvert makes no sense on a function TD!", MgErr{kErrBadArg});
}
MgErr TDFunctionImp::ResetToDefaultData(void*) const {
    return Refuse("ResetToDefaultData makes no sense on a function TD!", MgErr{kErrBadArg});
}

void RegisterFunctionFactory() {
    // Static because the registration gets only its address, so the factory has to outlive this
    // call.
    static TDSimpleFactory<TDFunctionImp> factory(GetEmptyFunctionTDR);
    RegisterTypeFactory(kTCFunction, &factory);
}
TDImpPtr MakeEmptyFunctionTD() {
    return TDImpPtr(new (std::nothrow) TDFunctionImp);
}
// One shared, canonical empty pane. To get one for changing, call MakeEmptyFunctionTD.
const TDImpPtr& GetEmptyFunctionTDR() {
    static StaticTDR holder;
    return holder.Get([] { return MakeEmptyFunctionTD().Canonical(); });
}

// Functions on references.

uint32_t FunctionPtabCount(const TDImpPtr& function) {
    const TDFunctionImp* f = Ask(function);
    return f ? static_cast<uint32_t>(f->Ptab().size()) : 0;
}
uint32_t FunctionPtabEntry(const TDImpPtr& function, uint32_t index) {
    // The count is 0 for types that aren't functions, so no index passes the test and Ask can't be
    // null behind it.
    return index < FunctionPtabCount(function) ? Ask(function)->Ptab()[index] : 0;
}
// Copies at most count entries but answers how many there are: with 5 entries and a count of 3, it
// copies 3 and answers 5. A count of 0 copies nothing and so just asks for the number.
uint32_t FunctionPtabEntries(const TDImpPtr& function, uint32_t* entries, uint32_t count) {
    const uint32_t all = FunctionPtabCount(function);
    if (all) std::copy_n(Ask(function)->Ptab().begin(), std::min(count, all), entries);
    return all;
}
MgErr AppendFunctionPtabEntry(const TDImpPtr& function, uint32_t entry) {
    const TDWrite<TDFunctionImp> f(function);
    return f ? f->AppendPtabEntry(entry) : MgErr{kErrGeneric};
}
// A reference that can't be opened for writing gives kErrGeneric, an index beyond the table
// kErrBadArg.
MgErr SetFunctionPtabEntry(const TDImpPtr& function, uint32_t entry, uint32_t index) {
    const TDWrite<TDFunctionImp> f(function);
    return f ? f->SetPtabEntry(entry, index) : MgErr{kErrGeneric};
}
uint32_t FunctionEltInPlaceIndex(const TDImpPtr& function, uint32_t index) {
    const uint32_t entry = FunctionPtabEntry(function, index);
    // The index has nine bits: the low five stand in bits 0 to 4, the other four in bits 18 to 21.
    // 0x40003 gives 3 + 32 = 35.
    return (entry & 31) | (entry >> 13 & 0x1E0);
}
bool FunctionEltHasInPlaceRef(const TDImpPtr& function, uint32_t index) {
    // Index 0 stands for no reference. If kPtabInPlace is set, the index bits don't count as one
    // either.
    return !FunctionEltHas(function, index, kPtabInPlace) && FunctionEltInPlaceIndex(function, index);
}
uint16_t FunctionFirstDynamicInput(const TDImpPtr& function) {
    const TDFunctionImp* f = Ask(function);
    return f ? f->FirstDynamicInput() : uint16_t{0xFFFF};
}

// Counts the terminals that have a list, not the thralls in them. It is the room that
// FunctionThrallKeys needs for all keys.
uint32_t FunctionThrallMapSize(const TDImpPtr& function) {
    const TDFunctionImp* f = Ask(function);
    return f ? static_cast<uint32_t>(f->Thralls().size()) : 0;
}
void FunctionThrallKeys(const TDImpPtr& function, uint16_t* keys, uint32_t count) {
    const TDFunctionImp* f = Ask(function);
    if (!f) return;
    for (const auto& [terminal, thralls] : f->Thralls()) {
        if (!count--) return;
        *keys++ = terminal;
    }
}
// The pointers lead straight into the type's own list, so they hold only as long as the type lives
// and its thralls don't change. Without a list both are null, which makes an empty range.
void FunctionThrallList(const TDImpPtr& function, uint32_t index, const uint16_t** begin, const uint16_t** end) {
    const TDFunctionImp* f = Ask(function);
    const std::vector<uint16_t>* list = nullptr;
    if (f) {
        const auto found = f->Thralls().find(static_cast<uint16_t>(index));
        if (found != f->Thralls().end()) list = &found->second;
    }
    if (begin) *begin = list ? list->data() : nullptr;
    if (end) *end = list ? list->data() + list->size() : nullptr;
}
bool FunctionEltIsThralledTo(const TDImpPtr& function, uint32_t index, uint32_t master) {
    const uint16_t *begin, *end;
    FunctionThrallList(function, index, &begin, &end);
    // The length is tested before the first thrall is read, since begin may be null.
    return FunctionEltHas(function, index, kPtabOutput) && end - begin == 1 && *begin == master;
}
// Writes, for example, 2[0 3 ] for terminal 2 with thralls 0 and 3. The first byte holds the
// length and no zero follows; longer text is cut at 255 characters, so the buffer needs up to 256
// bytes.
void FunctionThrallText(const TDImpPtr& function, PStr text) {
    std::string all;
    if (const TDFunctionImp* f = Ask(function))
        for (const auto& [terminal, thralls] : f->Thralls()) {
            all += std::to_string(terminal) + "[";
            for (const uint16_t thrall : thralls) all += std::to_string(thrall) + " ";
            all += "]";
        }
    text[0] = static_cast<uint8_t>(std::min(all.size(), size_t{255}));
    std::copy_n(all.begin(), text[0], text + 1);
}

PaneCode FunctionPaneInfo(const TDImpPtr& function) {
    const TDFunctionImp* f = Ask(function);
    return f ? PaneCode(f->Pattern()) : PaneCode::None();
}
void SetFunctionPaneInfo(const TDImpPtr& function, PaneCode code) {
    // If the type can't be opened for writing, nothing happens and the caller isn't told. The
    // setters for flags and timestamp do the same.
    if (const TDWrite<TDFunctionImp> f{function}) f->SetPattern(code.Raw());
}
uint16_t FunctionFlags(const TDImpPtr& function) {
    const TDFunctionImp* f = Ask(function);
    return f ? f->FunctionFlags() : uint16_t{0};
}
void SetFunctionFlags(const TDImpPtr& function, uint16_t flags) {
    if (const TDWrite<TDFunctionImp> f{function}) f->SetFunctionFlags(flags);
}
void FunctionTimestamp(const TDImpPtr& function, uint32_t* seconds, uint32_t* milliseconds) {
    // For types that aren't functions the two numbers stay untouched, so the caller should set
    // them beforehand.
    if (const TDFunctionImp* f = Ask(function)) f->GetTimestamp(seconds, milliseconds);
}
void SetFunctionTimestamp(const TDImpPtr& function, uint32_t seconds, uint32_t milliseconds) {
    if (const TDWrite<TDFunctionImp> f{function}) f->SetTimestamp(seconds, milliseconds);
}
TDImpPtr FunctionRecursiveElement(const TDImpPtr& function) {
    const TDFunctionImp* f = Ask(function);
    return f ? f->RecursiveElement() : TDImpPtr();
}
