/*
 * Measures how long and how often parts of compiled code run, with counters that lie in the
 * program's own data space. InitProfileSlots finds them and notes their place in the header; the
 * callbacks then stamp a start, add up the time and count the runs by slot number.
 * GetProfileResults joins each slot with its node in the loaded profile and builds an array of
 * clusters. Times are stored in a format that depends on the timer's kind, so a slot must be
 * begun, ended and read with kinds of the same format.
 */
#include "execsys/CodeProfile.h"

#include <cstring>
#include <ctime>

#include "execsys/CodeProcs.h"
#include "execsys/VIProgram.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"

namespace {

struct Slot {
    uint64_t start, total;  // in the format of the timer's kind
    uint64_t count;
    uint32_t node;
    uint32_t tag;
};
static_assert(sizeof(Slot) == 32);
constexpr uint32_t kTag = FourCC("QMTB");
constexpr uint64_t kSecond = 1000000000;

// The offset of the slots in the data space, and their number.
struct Slots {
    uint32_t offset, count;
};
// The pair is kept in a reserved field of the header, whose size the assertion compares. It is
// returned by reference, so InitProfileSlots can assign through it.
Slots& SlotsIn(DSHeader* program) {
    static_assert(sizeof(Slots) == sizeof program->reserved576[1]);
    return reinterpret_cast<Slots&>(program->reserved576[1]);
}
// Checks nothing: without slots the offset is 0 and the result points at the header. Compare the
// slot number with the count first.
Slot* SlotsOf(DSHeader* program) {
    return reinterpret_cast<Slot*>(reinterpret_cast<uint8_t*>(program) + SlotsIn(program).offset);
}

constexpr bool IsPacked(uint32_t timer) {  // the high half holds the seconds, not the first one
    return timer == 3 || timer == 4;
}
uint64_t Nanoseconds(uint64_t time, uint32_t timer) {
    const uint64_t first = time & UINT32_MAX, second = time >> 32;
    return IsPacked(timer) ? second * kSecond + first : first * kSecond + second;
}
// 2.5 seconds become 2 << 32 | 500000000 for kinds 3 and 4, and 500000000 << 32 | 2 for the
// others. Seconds beyond 32 bits are lost.
uint64_t FromNanoseconds(uint64_t time, uint32_t timer) {
    const uint64_t seconds = time / kSecond, rest = time % kSecond;
    return IsPacked(timer) ? seconds << 32 | rest : rest << 32 | (seconds & UINT32_MAX);
}
// The base is taken on the first call and holds whole seconds, so the first result is below about
// one second. Differences between two calls don't depend on it.
uint64_t Now() {  // counts from about the engine's start, since seconds have 32 bits
    static const time_t base = [] {
        timespec now;
        clock_gettime(CLOCK_MONOTONIC, &now);
        return now.tv_sec;
    }();
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<uint64_t>(now.tv_sec - base) * kSecond + static_cast<uint64_t>(now.tv_nsec);
}
// The subtraction wraps for 0, so one comparison accepts exactly the kinds 1 to 4.
bool Times(uint32_t timer) {
    return timer - 1 < 4;
}

// Null for a slot that doesn't exist: other values may lie at its place.
Slot* FindSlot(DSHeader* program, uint32_t slot, const char* caller) {
    if (program) [[likely]]
        return slot < SlotsIn(program).count ? SlotsOf(program) + slot : nullptr;
    DbgMsg(kDWarnInternal) << "GeneratedCodeProfiler::" << caller << " NULL dsp, probably old code, recompile the vi";
    return nullptr;
}

}  // namespace

MgErr CodeProfile::Read(QXDataReader& in) {
    constexpr size_t kLeastNode = 20;
    timeKind = in.ReadUInt32();
    for (bool& flag : flags) flag = in.ReadUInt8();
    const int32_t count = in.ReadInt32();
    if (in.Status()) return in.Status();
    if (count < 0) return kErrNoMemory;
    // Checked before the memory is requested, so a damaged count can't ask for far more than the
    // input could fill: 100 bytes left admit at most 5 nodes.
    if (static_cast<size_t>(count) > in.GetInputBuf()->BytesLeft() / kLeastNode) return kErrPastEnd;
    return TryMgErr([&] {
        nodes.resize(static_cast<size_t>(count));
        for (Node& node : nodes) {
            for (uint32_t& number : node.numbers) number = in.ReadUInt32();
            in.ReadLStrString(node.name);
        }
        // Errors inside the loop surface here, and the nodes may then be filled in part.
        return in.Status();
    });
}

// The slot starts with its own number as its node, which is how FillResults later finds the name
// and numbers in the profile.
void GeneratedCodeProfiler::InitCallback(DSHeader* program, uint32_t slot) {
    if (Slot* const its = FindSlot(program, slot, "InitCallback")) *its = {0, 0, 0, slot, kTag};
}
void GeneratedCodeProfiler::BeginCallback(DSHeader* program, uint32_t slot, uint32_t timer) {
    Slot* const its = FindSlot(program, slot, "BeginCallback");
    if (its && Times(timer)) its->start = FromNanoseconds(Now(), timer);
}
void GeneratedCodeProfiler::EndCallback(DSHeader* program, uint32_t slot, uint32_t timer) {
    Slot* const its = FindSlot(program, slot, "EndCallback");
    if (!its) return;
    if (Times(timer)) {
        // Times are added as nanoseconds and then packed again, because packed halves don't carry:
        // 0.7 s and 0.6 s would leave 1300000000 in the half for nanoseconds. With an unknown kind
        // no time is added, but the run still counts.
        const uint64_t took = Now() - Nanoseconds(its->start, timer);
        its->total = FromNanoseconds(Nanoseconds(its->total, timer) + took, timer);
    }
    its->count++;
}

void InitProfileSlots(DSHeader* program, const uint32_t* codeInfo) {
    enum { kCount = 46, kItem = 47 };
    const uint32_t count = codeInfo[kCount], item = codeInfo[kItem];
    // Slots among the shared values are refused, since clones would mix their counts there. A
    // refused or missing table is no error: the count becomes 0, and FindSlot then turns every
    // slot away.
    const bool isOwn = count && !(item & DSTM::kSecondTable);
    const uint32_t offset = isOwn ? DSItemOffset(program, item, count * uint64_t{sizeof(Slot)}, alignof(Slot)) : 0;
    SlotsIn(program) = {offset, offset ? count : 0};
}

static MgErr FillResults(DSHeader* program, const CodeProfile& profile, QXDataPtr array) {
    const uint32_t count = SlotsIn(program).count;
    if (const MgErr err = array.SetArraySize(static_cast<int32_t>(count))) return err;
    // Kinds 2 and 4 are converted to nanoseconds; for other kinds the total is passed on as
    // stored. With kind 4, 1 << 32 | 5 becomes 1000000005.
    const bool isTime = profile.timeKind == 2 || profile.timeKind == 4;
    for (uint32_t i = 0; i < count; i++) {
        const Slot& slot = SlotsOf(program)[i];
        static const CodeProfile::Node kNobody;
        const bool isKnown = slot.node < profile.nodes.size();
        if (!isKnown) DbgMsg(kDWarn) << "node data index out of range!";
        const CodeProfile::Node& node = isKnown ? profile.nodes[slot.node] : kNobody;
        const QXDataPtr result = array.Element(static_cast<int32_t>(i));
        const auto set = [&result](int32_t element, const auto& value) {
            // Copies as many bytes as the value has, so each value must be as wide as its element
            // in the cluster that GetProfileResults declares.
            std::memcpy(result.Element(element).data, &value, sizeof value);
        };
        set(0, slot.count);
        set(1, isTime ? Nanoseconds(slot.total, profile.timeKind) : slot.total);
        for (int32_t number = 0; number < 4; number++) set(2 + number, node.numbers[number]);
        if (const MgErr err = result.Element(6).SetString(node.name)) return err;
    }
    return kErrNone;
}

MgErr GetProfileResults(DSHeader* program, QXDataPtr array) {
    const VIProgram* const loaded = program ? program->vi->GetMasterVI()->Program() : nullptr;
    if (!loaded || !loaded->profile) {
        DbgMsg(kDWarn) << "missing parameter";
        return kErrBadArg;
    }
    // The order is fixed by the element numbers in FillResults: count, total, four numbers, name.
    const TDImpPtr node = MakeClusterTD() << GetUInt64TDR() << GetInt64TDR() << GetUInt32TDR() << GetUInt32TDR()
                                          << GetUInt32TDR() << GetUInt32TDR() << GetStringTDR();
    // Filled apart from the caller's array, which is therefore not touched if filling fails.
    QXLocalValue results(MakeArrayTD(1, node.Canonical()).Canonical());
    const MgErr err = FillResults(program, *loaded->profile, results);
    return err ? err : array.CopyFrom(results);
}

// The first two slots are for the code itself.
void ResetProfileCounters(DSHeader* program) {
    for (uint32_t i = 2; i < SlotsIn(program).count; i++) {
        Slot& slot = SlotsOf(program)[i];
        // node and tag stay, so the slot still leads to its entry in the profile.
        slot.start = slot.total = slot.count = 0;
    }
}
