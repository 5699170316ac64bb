/*
 * Turns changes of a DebuggerState into objects that can be run, compared, logged, flattened and
 * read back. Methods that consist of numbers share one class and differ by their row in kRows,
 * while Fire and EnQPendingNode carry a list and a record. During static initialization a reader
 * is registered for each id. A reader must take the values in the order in which Flatten wrote
 * them after the part of RMethod, and Run passes them on to the DebuggerState.
 */
#include "debugger/DebuggerMethods.h"

#include <algorithm>

#include "debugger/DebuggerState.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"

namespace {

// Describes one method of numbers. A new one needs a row here, and also a reader in kReaders if
// other machines are to send it.
struct NumbersRow {
    DebuggerMethodId id;
    uint32_t flags;
    uint8_t count;     // how many numbers the method has
    uint8_t compared;  // how many of them IsEqual compares
    // The lambdas in the rows capture nothing, so they convert to this plain pointer and the table
    // can be constexpr.
    void (*run)(DebuggerState& state, const uint32_t (&numbers)[3]);
    const char* name;
    const char* texts[3];  // the text before each number
    const char* end;
};
using Numbers = const uint32_t (&)[3];

constexpr NumbersRow kRows[] = {
    {kChangeUserBreakPoints,
     0,
     3,
     2,
     [](DebuggerState& state, Numbers n) { state.ChangeUserBreakPoints(int32_t(n[0]), uint8_t(n[1]), n[2]); },
     "ChangeUserBreakPoints",
     {"idx=", ", m_val=", ", m_set="},
     ")"},
    {kChangeDebugState,
     0,
     2,
     2,
     [](DebuggerState& state, Numbers n) { state.ChangeDebugState(n[0], n[1]); },
     "ChangeDebugState",
     {"idx=", ", m_set="},
     ")"},
    {kShowBreakNodeIdx,
     0,
     2,
     2,
     [](DebuggerState& state, Numbers n) { state.ShowBreakNodeIdx(n[0], n[1]); },
     "ShowBreakNodeIdx",
     {"m_soIdx=", ", m_isNode= "},
     ")"},
    {kStartHilitingMethod,
     0,
     2,
     2,
     [](DebuggerState& state, Numbers n) { state.StartHiliting(int32_t(n[0]), int32_t(n[1])); },
     "StartHiliting",
     {"m_lastNIdx = ", ", m_nIdx = "},
     ")"},
    {kSetTmpBreakPtAtCallerNIdx,
     0,
     0,
     0,
     [](DebuggerState& state, Numbers) { state.SetTmpBreakPtAtCallerNIdx(); },
     "SetTmpBreakPtAtCallerNIdx",
     {},
     ")"},
    {kSubVICallMethod,
     0,
     3,
     1,
     [](DebuggerState& state, Numbers n) { state.SubVICall(n[0], n[1], n[2]); },
     "SubVICall",
     {nullptr, "m_soIdx=", ", m_isNode= "},
     ")"},
    {kSetOpenFPWhenSteppedIn,
     kRMethodServerRequest,
     2,
     1,
     [](DebuggerState& state, Numbers n) { state.SetOpenFPWhenSteppedIn(int32_t(n[0]), n[1]); },
     "SetOpenFPWhenSteppedIn",
     {"m_subVINodeIdx = ", " m_hierarchic = "},
     ")"},
};
// The id must have a row, because the result of the search is dereferenced without a test for the
// end.
const NumbersRow& RowOf(uint32_t id) {
    return *std::find_if(std::begin(kRows), std::end(kRows), [id](const NumbersRow& row) { return row.id == id; });
}

// The id is a template argument because a reader isn't told which method it reads. Numbers that
// the method doesn't have stay 0.
template <DebuggerMethodId id>
std::shared_ptr<const RMethod> ReadNumbers(BinDataReader& in, uint32_t) {
    uint32_t n[3] = {};
    const NumbersRow& row = RowOf(id);
    if (id == kStartHilitingMethod) {
        // The previous node isn't sent, so it becomes -1 once the row casts it to int32_t. Only
        // the node itself is read, which matches Flatten.
        n[0] = UINT32_MAX;
        n[1] = in.Read<uint32_t>();
    } else {
        for (uint8_t i = 0; i < row.count; i++) n[i] = in.Read<uint32_t>();
    }
    return std::make_shared<NumbersMethod>(id, n[0], n[1], n[2]);
}

std::shared_ptr<const RMethod> ReadFire(BinDataReader& in, uint32_t) {
    const int32_t count = std::max(in.Read<int32_t>(), 0);
    // The count comes from the stream, so it is checked against the bytes that are left before
    // memory is allocated for it. With 10 bytes left, a count of 2 passes and 3 is refused.
    if (static_cast<size_t>(count) > in.GetInputBuf()->BytesLeft() / sizeof(int32_t)) return nullptr;
    std::vector<int32_t> elements(static_cast<size_t>(count));
    for (int32_t& one : elements) one = in.Read<int32_t>();
    return std::make_shared<FireMethod>(std::move(elements));
}
std::shared_ptr<const RMethod> ReadEnQPendingNode(BinDataReader& in, uint32_t) {
    PendingNodeRef node = ReadPendingNode(in);
    return node ? std::make_shared<EnQPendingNodeMethod>(std::move(node)) : nullptr;
}

// The initializer runs for its side effect: it registers the readers before main, or when the
// library is loaded.
const bool gAreRegistered = [] {
    static constexpr std::pair<DebuggerMethodId, RMethodReader> kReaders[] = {
        {kChangeUserBreakPoints, ReadNumbers<kChangeUserBreakPoints>},
        {kChangeDebugState, ReadNumbers<kChangeDebugState>},
        {kFire, ReadFire},
        {kEnQPendingNode, ReadEnQPendingNode},
        {kShowBreakNodeIdx, ReadNumbers<kShowBreakNodeIdx>},
        {kStartHilitingMethod, ReadNumbers<kStartHilitingMethod>},
        {kSetTmpBreakPtAtCallerNIdx, ReadNumbers<kSetTmpBreakPtAtCallerNIdx>},
        {kSubVICallMethod, ReadNumbers<kSubVICallMethod>},
        {kSetOpenFPWhenSteppedIn, ReadNumbers<kSetOpenFPWhenSteppedIn>},
    };
    for (const auto& [id, reader] : kReaders) RegisterRMethod(id, reader);
    return true;
}();

}  // namespace

uint32_t DebuggerMethod::TargetKind() const {
    return DebuggerState::kKind;
}
// The cast is valid only for a target of the kind that TargetKind names.
void DebuggerMethod::Execute(RemoteObj& target) const {
    Run(static_cast<DebuggerState&>(target));
}

NumbersMethod::NumbersMethod(DebuggerMethodId its, uint32_t first, uint32_t second, uint32_t third)
    : DebuggerMethod(its, RowOf(its).flags), numbers{first, second, third} {}
void NumbersMethod::Run(DebuggerState& state) const {
    RowOf(id).run(state, numbers);
}
void NumbersMethod::Flatten(BinDataWriter& out, const RReceiver& receiver) const {
    RMethod::Flatten(out, receiver);
    // Starts at 1 for StartHiliting, whose first number is the previous node, and at 0 for the
    // others.
    for (uint8_t i = id == kStartHilitingMethod; i < RowOf(id).count; i++) out.Write(numbers[i]);
}
// The ids are compared before the cast, since only an equal id proves that the other object has
// numbers. Equality can ignore trailing numbers: for ChangeUserBreakPoints, {5, 8, 1} equals {5,
// 8, 0}, so setting and clearing the same flag at the same node count as equal. Two
// SetTmpBreakPtAtCallerNIdx are equal whenever their ids are.
bool NumbersMethod::IsEqual(const RMethod& other) const {
    if (id != other.id) return false;
    const uint32_t* const its = static_cast<const NumbersMethod&>(other).numbers;
    // Here the node is the second number, which a comparison from the start of the array can't
    // single out.
    if (id == kSubVICallMethod) return numbers[1] == its[1];
    return std::equal(numbers, numbers + RowOf(id).compared, its);
}
void NumbersMethod::Dump(const char* prefix) const {
    const NumbersRow& row = RowOf(id);
    std::string text = std::string(prefix) + row.name + "(";
    for (size_t i = 0; i < row.count; i++) {
        // A number without a text is left out, such as the first one of SubVICall.
        if (!row.texts[i]) continue;
        // The object index is printed unsigned and the other numbers signed, so that a previous
        // node of UINT32_MAX appears as -1.
        const bool isObject = id == kShowBreakNodeIdx && !i;
        text += row.texts[i] + (isObject ? std::to_string(numbers[i]) : std::to_string(int32_t(numbers[i])));
    }
    DbgMsg(kDPrintf) << text.c_str() << row.end;
}

void FireMethod::Run(DebuggerState& state) const {
    state.Fire(qeIndexes);
}
void FireMethod::Flatten(BinDataWriter& out, const RReceiver& receiver) const {
    RMethod::Flatten(out, receiver);
    out.Write(static_cast<int32_t>(qeIndexes.size()));
    for (const int32_t index : qeIndexes) out.Write(index);
}
bool FireMethod::IsEqual(const RMethod& other) const {
    return id == other.id && qeIndexes == static_cast<const FireMethod&>(other).qeIndexes;
}
// Six elements are printed whole. From seven on, the first seven appear, followed by the total:
// nine elements end in ",...) nELt=9".
void FireMethod::Dump(const char* prefix) const {
    constexpr size_t kMostWhole = 6;
    const size_t count = qeIndexes.size();
    std::string text = std::string(prefix) + (count ? "Fire(qeIndex = " : "Fire(EmptyList");
    for (size_t i = 0; i < std::min(count, kMostWhole + 1); i++) text += (i ? ", " : "") + std::to_string(qeIndexes[i]);
    text += count > kMostWhole ? ",...) nELt=" + std::to_string(count) : ")";
    DbgMsg(kDPrintf) << text.c_str();
}

void EnQPendingNodeMethod::Run(DebuggerState& state) const {
    state.EnQPendingNode(node);
}
void EnQPendingNodeMethod::Flatten(BinDataWriter& out, const RReceiver& receiver) const {
    RMethod::Flatten(out, receiver);
    WritePendingNode(out, *node);
}
// Two methods are equal if they have the same node. After being sent, a node is another record with the same contents.
bool EnQPendingNodeMethod::IsEqual(const RMethod& other) const {
    return id == other.id &&
           (node == static_cast<const EnQPendingNodeMethod&>(other).node ||
            node->words.qeIndex == static_cast<const EnQPendingNodeMethod&>(other).node->words.qeIndex);
}
void EnQPendingNodeMethod::Dump(const char* prefix) const {
    DbgMsg(kDPrintf) << prefix << "EnPendingNode(pNode->qeIndex =" << node->words.qeIndex << ")";
}
