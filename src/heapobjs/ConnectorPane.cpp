/*
 * Keeps a front panel's connector pane: the number of a pattern, and for each terminal a cell and
 * the UID of its control. Loading reads the saved fields first, and EndLoadData then completes
 * them from the pattern resource, turned to the saved permutation. ConnectorPatternOf gives a
 * pattern for a VI even when its panel is of no use, falling back on the resource and then on the
 * VI's type. The terminals are one array that the pane owns: SetCount allocates it, CompleteCopy
 * duplicates it, Dispose frees it, and the properties read from it.
 */
#include "heapobjs/ConnectorPane.h"

#include <algorithm>

#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjMap.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/SuperCluster.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Errors.h"
#include "saveload/ObjectLoaders.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFunction.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

// Patterns.

void ConnectorPattern::Turn(uint8_t to) {
    // A permutation's lowest two bits count quarter turns clockwise, and the value 4 adds a
    // top-to-bottom mirroring after them. So the old mirroring is taken off first, the difference
    // in turns follows, and the new mirroring comes last. From 5 to 2: unmirror, then (2 - 5) & 3
    // = 1 turn.
    constexpr uint8_t kMirrored = 4, kTurns = 3;
    const auto height = int16_t(box.bottom - box.top), width = int16_t(box.right - box.left);
    const auto mirror = [&] {
        for (ConnectorTerminal& one : terminals) {
            const Rect r = one.cell;
            one.cell = {int16_t(height - r.bottom), r.left, int16_t(height - r.top), r.right};
        }
    };
    if (to == permutation) return;
    if (permutation & kMirrored) mirror();
    for (int32_t turns = (to - permutation) & kTurns; turns > 0; turns--)
        for (ConnectorTerminal& one : terminals) {
            // The top of a cell comes from its old left side, and its left from the old bottom:
            // {0, 0, 16, 8} in a box of 32 becomes {0, 16, 8, 32}, at the top right.
            const Rect r = one.cell;
            one.cell = {r.left, int16_t(width - r.bottom), r.right, int16_t(width - r.top)};
        }
    if (to & kMirrored) mirror();
    permutation = to;
}

// The big-endian form of a pattern: i32 number | box, 4 x i16 | u8 symmetry | u8 permutation | u8 inputs |
//     u8 terminals, and for each terminal u32 control | u16 unused | u16 pattern word | cell, 4 x i16
static uint32_t ReadBig(const uint8_t* at, int32_t bytes) {
    uint32_t value = 0;
    for (int32_t i = 0; i < bytes; i++) value = value << 8 | at[i];
    return value;
}
static Rect ReadBigRect(const uint8_t* at) {
    const auto side = [at](int32_t i) { return int16_t(ReadBig(at + 2 * i, 2)); };
    return {side(0), side(1), side(2), side(3)};
}
MgErr LoadConnectorPattern(int32_t number, ConnectorPattern* pattern) {
    constexpr size_t kHeader = 16, kTerminal = 16;
    UHandle data = nullptr;
    const MgErr err = RGet(MGApp() ? MGApp()->GetAppResFile() : 0, FourCC("CPAN"), number, &data);
    if (err || !data) return err ? err : MgErr{kErrNoMemory};
    const uint8_t* const bytes = *data;
    const auto size = size_t(DSGetHandleSize(data));
    // The header must be there before its last byte can be read as the count. Then 4 terminals
    // need 16 + 64 = 80 bytes: with 79, 63 / 16 gives 3 and the pattern is refused.
    if (size < kHeader || (size - kHeader) / kTerminal < bytes[15]) return kErrGeneric;
    // Filled in apart, so the caller's pattern stays as it was when loading fails.
    ConnectorPattern read;
    read.number = int32_t(ReadBig(bytes, 4));
    read.box = ReadBigRect(bytes + 4);
    read.symmetry = bytes[12];
    read.permutation = bytes[13];
    read.inputs = bytes[14];
    for (int32_t i = 0; i < bytes[15]; i++) {
        const uint8_t* const at = bytes + kHeader + size_t(i) * kTerminal;
        read.terminals.push_back({ReadBig(at, 4), 0, uint16_t(ReadBig(at + 6, 2)), ReadBigRect(at + 8)});
    }
    *pattern = std::move(read);
    return kErrNone;
}
MgErr BuildConnectorPattern(PaneCode code, ConnectorPattern* pattern) {
    if (const MgErr err = LoadConnectorPattern(code.PatternNumber(), pattern)) return err;
    pattern->Turn(uint8_t(code.Modifier()));
    return kErrNone;
}

// Makes a pattern from a VI's type: inputs on the left, outputs on the right, in as many columns as they need.
static ConnectorPattern MakeUpPattern(const TDImpPtr& function) {
    constexpr int32_t kSide = 32, kMostRows = 8;
    ConnectorPattern made;
    const auto count = int32_t(std::min<uint32_t>(function.NumElts(), ConnectorPattern::kMostTerminals));
    int32_t used[2] = {}, placed[2] = {};  // for inputs, and for outputs
    const auto isOutput = [&](int32_t i) { return FunctionEltHas(function, uint32_t(i), kPtabOutput); };
    for (int32_t i = 0; i < count; i++) used[isOutput(i)]++;
    made.inputs = uint8_t(used[0]);
    // The fuller side sets the number of columns for both. With 10 inputs and 3 outputs that is
    // (10 + 7) / 8 = 2 columns, each 32 / 4 = 8 wide. Dividing by twice the columns leaves half
    // the box to each side.
    const int32_t columns = std::max(1, (std::max(used[0], used[1]) + kMostRows - 1) / kMostRows),
                  width = std::max(1, std::min(kSide / 4, kSide / (2 * columns)));
    for (int32_t i = 0; i < count; i++) {
        const bool out = isOutput(i);
        // Each side fills its columns from the outer edge inward. Of 10 inputs in 5 rows, the one
        // at 7 goes to row 2 of the second column, from 12 to 19 down and 8 to 16 across. Row 3
        // begins at 19 again, so rounding leaves no gap between cells.
        const int32_t rows = std::max(1, (used[out] + columns - 1) / columns), at = placed[out]++;
        const int32_t row = at % rows, inward = at / rows * width;
        const int32_t left = out ? kSide - width - inward : inward;
        made.terminals.push_back(
            {0,
             0,
             0,
             {int16_t(row * kSide / rows), int16_t(left), int16_t((row + 1) * kSide / rows), int16_t(left + width)}});
    }
    return made;
}
// Whether the pattern's places are possible: a file may contain anything.
static bool IsSound(const ConnectorPattern& pattern) {
    constexpr int32_t kLargest = 256;
    const Rect& box = pattern.box;
    if (DEmptyRect(&box) || box.bottom - box.top > kLargest || box.right - box.left > kLargest) return false;
    return std::all_of(pattern.terminals.begin(), pattern.terminals.end(), [&box](const ConnectorTerminal& one) {
        const Rect& cell = one.cell;
        // The order of the sides needs its own test: a cell with its top at 20 and its bottom at
        // 10 lies within a box of 32 too. An empty cell passes.
        return cell.top >= box.top && cell.left >= box.left && cell.bottom <= box.bottom && cell.right <= box.right &&
               cell.top <= cell.bottom && cell.left <= cell.right;
    });
}
// Tries three sources in turn: the panel's terminals, if there are as many as in the type; the
// pattern resource that the type names; and a pattern made up from the type. Without a function
// type the pattern comes back as it was created.
ConnectorPattern ConnectorPatternOf(const VirtualInstrument& vi) {
    const TDImpPtr function = vi.GetMasterVI()->Settings().conPaneType;
    ConnectorPattern pattern;
    if (!function.IsFunction()) return pattern;
    const uint32_t count = function.NumElts();
    const ConnectorPane* const pane = vi.GetFPHeap() ? FindConnectorPane(vi.GetFPHeap()) : nullptr;
    if (pane && pane->nConnections == count) {
        pattern.number = pane->conId;
        pattern.box = pane->sizeRect;
        pattern.symmetry = pane->symmetry;
        pattern.permutation = pane->permutation;
        pattern.inputs = pane->nInputs;
        pattern.terminals.assign(pane->cons, pane->cons + count);
    }
    if (pattern.terminals.size() != count || !IsSound(pattern))
        if (BuildConnectorPattern(FunctionPaneInfo(function), &pattern) || pattern.terminals.size() != count)
            pattern = MakeUpPattern(function);
    // The flags come from the type whatever the source was. The loop goes by the pattern's size
    // because a made-up one stops at kMostTerminals, which may be less than count.
    for (uint32_t i = 0; i < pattern.terminals.size(); i++) pattern.terminals[i].flags = FunctionPtabEntry(function, i);
    return pattern;
}

// The object.

static HeapClassRegistration<ConnectorPane> gClass(kConnectorPaneClass, "Connector Pane", -1, "GNRC");

static const SaveField kFields[] = {
    Saved<&ConnectorPane::conId>("conId", kSaveInt32),
    Saved<&ConnectorPane::sizeRect>("sizeRect", kSaveRect),
    Saved<&ConnectorPane::symmetry>("symmetry", kSaveInt8),
    Saved<&ConnectorPane::permutation>("permutation", kSaveInt8),
    SavedByClass("nInputs"),
    SavedByClass("nConnections"),
    SavedByClass("cons"),
};
const HeapObjSaveTable& ConnectorPane::SaveTable() const {
    static const HeapObjSaveTable table(kFields);
    return table;
}

// Replaces the terminals with cleared ones; the old contents aren't carried over, but they stay
// when memory runs out. There is room for at least one, so cons isn't null even for a count of 0.
bool ConnectorPane::SetCount(int32_t count) {
    const size_t size = sizeof(ConnectorTerminal) * size_t(std::max(count, 1));
    auto* const made = static_cast<ConnectorTerminal*>(static_cast<void*>(DSNewPClr(size)));
    if (!made) return false;
    if (cons) DSDisposePtr(reinterpret_cast<UPtr>(cons));
    cons = made;
    nConnections = uint8_t(count);
    return true;
}

static const SLTag kConnectionClass[] = {{500, "ConpaneConnection"}, kEndOfTags};
static const SLTag kConnectionFields[] = {
    {0, "ConnectionDCO"}, {1, "ConNum"}, {2, "Flags"}, {3, "TermRect"}, kEndOfTags};

// Reads the cons list straight into the pane. SetSize must have made the array before LoadElement
// takes a reference to one of its terminals.
class ConnectionsLoader final : public IGenericArrayLoader {
public:
    explicit ConnectionsLoader(ConnectorPane& pane) : m_pane(pane) {}

private:
    struct Connection final : ISpecificObjectLoader {
        explicit Connection(ConnectorTerminal& terminal)
            : ISpecificObjectLoader(kConnectionClass, 500, kConnectionFields), to(terminal) {}
        SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
            int32_t number = 0;
            int16_t word = 0;
            SaveLoadErr err = kSLDone;
            switch (field.id) {
                case 0:
                    err = reader.ReadReferenceUID(&number);
                    if (!err) to.control = uint32_t(number);
                    return err;
                case 3:
                    return reader.ReadRect(&to.cell);
                default:
                    // ConNum and the flags are read only to get past them; nothing is stored. word
                    // stays 0 for ConNum, so the warning is for flags with a bit beside the
                    // lowest: 2 warns, 1 doesn't.
                    err = field.id == 1 ? reader.ReadInt32(&number) : reader.ReadInt16(&word);
                    if (word & ~1) DbgMsg(kDWarn) << "Nonzero connector flags, value " << word << ", ignoring.";
                    return err;
            }
        }
        ConnectorTerminal& to;
    };
    SaveLoadErr SetSize(int32_t count) override {
        if (count > ConnectorPattern::kMostTerminals) return kSLWrongContent;
        return m_pane.SetCount(count) ? kSLDone : kSLNoMemory;
    }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
        return Connection(m_pane.cons[index]).Load(reader);
    }
    ConnectorPane& m_pane;
};

SaveLoadErr ConnectorPane::BeginLoadData(HeapLoad&) {
    sizeRect = {0, 0, 32, 32};
    return kSLDone;
}
SaveLoadErr ConnectorPane::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    int32_t count;  // the number of terminals, from the saved list
    if (tag.id == SaveTag("nInputs") || tag.id == SaveTag("nConnections")) return load.reader.ReadInt32(&count);
    return tag.id == SaveTag("cons") ? ConnectionsLoader(*this).Load(load.reader)
                                     : BasicObject::LoadObjectData(load, tag, field);
}
// Takes what the file leaves out from the pattern. Places in the file take precedence.
MgErr ConnectorPane::EndLoadData(HeapLoad&) {
    constexpr uint8_t kPermutations = 8;
    // Turn knows 8 permutations, 0 to 7: four turns, each with or without mirroring.
    permutation %= kPermutations;
    ConnectorPattern pattern;
    // A pattern that can't be loaded is no failure: the pane keeps what the file gave.
    if (LoadConnectorPattern(conId, &pattern)) return kErrNone;
    pattern.Turn(permutation);
    symmetry = pattern.symmetry;
    nInputs = pattern.inputs;
    sizeRect = pattern.box;
    if (!cons && !SetCount(int32_t(pattern.terminals.size()))) return kErrNoMemory;
    // The counts may differ. With 12 terminals in the file and 11 in the pattern, the last one
    // keeps what was read.
    for (size_t i = 0; i < std::min<size_t>(nConnections, pattern.terminals.size()); i++) {
        cons[i].pattern = pattern.terminals[i].pattern;
        if (DEmptyRect(&cons[i].cell)) cons[i].cell = pattern.terminals[i].cell;
    }
    return kErrNone;
}

// Copies the terminals. Their UIDs stay good: only whole panels are copied, for clones, which keep all UIDs.
MgErr ConnectorPane::CompleteCopy(BasicObject*, int32_t) {
    // The copy starts with the source's pointer. It is taken out before SetCount, which would
    // otherwise free the source's terminals, and the count goes to 0 so that running out of memory
    // leaves an empty pane.
    const ConnectorTerminal* const from = std::exchange(cons, nullptr);
    const int32_t count = std::exchange(nConnections, uint8_t{0});
    if (!from) return kErrNone;
    if (!SetCount(count)) return kErrNoMemory;
    std::copy_n(from, count, cons);
    return kErrNone;
}
MgErr ConnectorPane::Dispose(int32_t) {
    if (cons) DSDisposePtr(reinterpret_cast<UPtr>(std::exchange(cons, nullptr)));
    nConnections = 0;
    return kErrNone;
}
uint32_t ConnectorPane::Traverse(ObjTraversal& walk) {
    // The walk goes no deeper than the pane: the function gets just the pane itself, before, after
    // or both as the options ask. kReplyEndsWalk from the first call prevents the second.
    const uint32_t reply = walk.options & ObjTraversal::kBefore ? walk.function(this, walk, ObjTraversal::kBefore) : 0;
    if (reply & kReplyEndsWalk || !(walk.options & ObjTraversal::kAfter)) return reply;
    return reply | walk.function(this, walk, ObjTraversal::kAfter);
}
void ConnectorPane::GetRect(Rect* out, int32_t) {  // the connector pane's place in the window, beside the menus
    Rect pane;
    *out = {};
    GetIconPaneRect(heap, &pane, out);
}

ConnectorTerminal* ConnectorPane::Terminal(int32_t index) {
    if (index >= 0 && index < nConnections) return &cons[index];
    DbgMsg(kDWarn) << "scratch inplace info not big enough";
    return nullptr;
}
void ConnectorPane::ToggleTerminalShown(int32_t index) {
    constexpr uint32_t kShown = 0x100, kCleared = 0x366FF;
    // kCleared leaves out 0x100, so the flipped bit survives while the bits in kCleared go: flags
    // of 0x101 become 0, and 0 becomes 0x100.
    if (ConnectorTerminal* const terminal = Terminal(index)) terminal->flags = (terminal->flags ^ kShown) & ~kCleared;
}

ConnectorPane* FindConnectorPane(const ObjectHeap* panel) {
    const OHExtension* const extension = HeapExtension(panel);
    BasicObject* const root = extension ? extension->root : nullptr;
    // Each cast follows a test of the class, so a heap without a front panel, or a front panel
    // without a connector pane, gives null.
    BasicObject* const pane = ObjIsKindOf(root, kFrontPanelClass) ? static_cast<SuperCluster*>(root)->conPane : nullptr;
    return ObjIsKindOf(pane, kConnectorPaneClass) ? static_cast<ConnectorPane*>(pane) : nullptr;
}

// For programs.

static uint32_t Controls(ConnectorPane* pane, PropCall& call) {
    const HeapObjVector* const objects = ObjHeapObjMap(pane->heap);
    std::vector<BasicObject*> controls;
    for (int32_t i = 0; i < pane->nConnections; i++) {
        BasicObject* control =
            objects && pane->cons[i].control ? objects->GetObjID(int32_t(pane->cons[i].control)) : nullptr;
        if (ObjIsKindOf(control, kFPDCOClass)) control = static_cast<FPDCO*>(control)->ddo;
        // Terminals without a control in this heap still get an entry, a null, so that an index
        // means the same here as in Cells.
        controls.push_back(control && control->heap == pane->heap ? control : nullptr);
    }
    return GiveObjRefs(controls, call);
}
static uint32_t Cells(ConnectorPane* pane, PropCall& call) {
    if (!call.prop->data) return 0;
    const TDImpPtr& type = call.prop->type;
    const TDImpPtr element = type.IsArray() ? GetEltTDRFromContainer(type) : TDImpPtr();
    if (!element.IsCluster() || element.NumElts() != 4) return call.Fail(kErrBadArg);
    QXDataPtr array = call.Value();
    if (const MgErr err = array.SetArraySize(pane->nConnections)) return call.Fail(err);
    for (int32_t i = 0; i < pane->nConnections; i++) {
        const Rect& cell = pane->cons[i].cell;
        // The caller's order is left, top, right, bottom, while a Rect begins with its top.
        const int16_t sides[] = {cell.left, cell.top, cell.right, cell.bottom};
        for (int32_t side = 0; side < 4; side++) array.Element(i).Element(side).SetInt32(sides[side]);
    }
    return 0;
}
static uint32_t Pattern(ConnectorPane* pane, PropCall& call) {
    return call.Give(pane->conId);
}
static uint32_t Terminals(ConnectorPane* pane, PropCall& call) {
    return call.Give(int32_t{pane->nConnections});
}
static uint32_t IsLocked(ConnectorPane* pane, PropCall& call) {
    const VirtualInstrument* const vi = HeapGetVI(pane->heap);
    return call.Give(vi && !(vi->flags5 & MakeVIFlags5(0x80)));
}

static constexpr PropRow kRows[] = {
    {0x239A8400, By<Pattern>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x239A8401, By<Terminals>, kPropAnyType, kPropLookFlags | kPropNotWritten},
    {0x239A8402, By<IsLocked>, kPropAnyType, kPropLookFlags | kPropOfEditors},
    {0x239A8403, By<Controls>, kPropAnyType, kPropLookFlags | kPropNotWritten},
    {0x239A8404, By<Cells>, kPropAnyType, kPropLookFlags | kPropNotWritten},
    {0x239A8405, Refuse<kErrNotServed>},
};
static constexpr MethodRow kMethods[] = {{0x239A8000, 0x239A8007, RefuseCall<kErrNotServed>}};
static const PropRows gProperties(kConnectorPaneRefClass, kRows);
static const MethodRows gMethods(kConnectorPaneRefClass, kMethods);

uint32_t ConnectorPane::Doit(DoitStep, uint32_t action, ActionRecord& record) {
    // Serves just properties and methods; other actions, and those without a call in the record,
    // get 0.
    if (action == kPropertyAction) return record.property ? Property(*record.property) : 0;
    return action == kMethodAction && record.method ? Method(*record.method) : 0;
}
