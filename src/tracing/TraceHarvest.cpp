// Hands out the desktop trace: the records as clusters, and the meanings of their numbers. The types are those of
// typedesc/TraceTypes.h.
#include <algorithm>
#include <cstring>

#include "context/ContextParts.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "tdcore/TDArray.h"
#include "tracing/TracingState.h"
#include "typedesc/TraceTypes.h"

namespace {

// Must match the type from GetTraceEventBufferTDR byte for byte, because MakeElements casts the
// array's data to it. The fields before text fill 32 bytes without gaps (16 + 4 + 8 + 4), the
// seven words end at byte 68, and the handle's alignment pads the element to 72.
struct TraceEvent {
    ATime128 time;
    uint16_t type, subType;
    uint32_t chain, program;
    uint16_t thread, processor;
    LStrHandle text;
    uint32_t other[7];
};
static_assert(sizeof(TraceEvent) == 72 && offsetof(TraceEvent, text) == 32);
// Four bytes of padding follow program, since the handle behind it is aligned to 8: 4 + 4 + 8 + 8
// makes 24.
struct DataSpaceMap {
    uint32_t program;
    LStrHandle name;
    Path path;
};
static_assert(sizeof(DataSpaceMap) == 24);
struct CallChainMap {
    uint32_t chain, program, caller;
};
struct TraceData {
    LStrHandle name;
    UHandle events, legend, chains;
    uint8_t hasOverflowed;
};

// Makes an array of so many new elements.
template <class Element>
MgErr MakeElements(const TDImpPtr& type, UHandle* array, size_t count, Element** elements) {
    // Sizing to 0 first keeps elements of an array that the caller passed in from being carried
    // over. The count in front of the elements is written by hand after each sizing. For a count
    // of 0, *elements becomes null and must not be used.
    MgErr err = SetArraySizeFromTDPtr(type, array, 0);
    if (!err && *array) *reinterpret_cast<int32_t*>(**array) = 0;
    if (!err) err = SetArraySizeFromTDPtr(type, array, count);
    if (err) return err;
    if (*array) *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(count);
    *elements = count ? reinterpret_cast<Element*>(ArrayElts(type, *array)) : nullptr;
    return kErrNone;
}

using Slots = std::vector<TraceSlot>;

// Joins the payload of a record, up to `size` bytes. The links between its slots may be wrong, if two threads have
// written to the same slot.
std::string Collect(const Slots& slots, size_t first, size_t size) {
    std::string payload;
    for (size_t at = first;;) {
        const TraceSlot& slot = slots[at];
        payload.append(reinterpret_cast<const char*>(slot.payload),
                       std::min<size_t>(size - payload.size(), TraceSlot::kPayload));
        if (payload.size() == size || !slot.link) return payload;
        // A link is the distance in bytes to the next slot. The walk ends with what it has if the
        // link is no multiple of the slot size, leads past the end, or hits a slot that begins a
        // record. Links only lead forwards, so even a garbled chain can't go round in circles.
        at += slot.link / sizeof slot;
        if (slot.link % sizeof slot || at >= slots.size() || slots[at].header != TraceSlot::kContinues) break;
    }
    DbgMsg(kDWarnInternal) << "Bad offset while harvesting chained trace record in KWTracingState::GetEventBuffer.";
    return payload;
}

// Clamping the start keeps substr from throwing when the payload was cut short. The view is valid
// only as long as the payload.
std::string_view Tail(const std::string& payload, size_t from) {
    return std::string_view(payload).substr(std::min(from, payload.size()));
}
// Reads a text behind its length byte. count: the length plus one, or 0 when there is no text.
std::string TextOf(const Slots& slots, size_t at, size_t offset, uint32_t count, const char* what) {
    constexpr uint32_t kMost = 256;
    if (!count) return {};
    // For the user string "abc" the offset is 20 and the count 4, so 24 bytes are expected: five
    // words, the length byte 3 and the three characters.
    const size_t expected = offset + std::min(count, kMost);
    const std::string payload = Collect(slots, at, expected);
    if (payload.size() != expected)
        DbgMsg(kDDump) << "KWTracingState::GetEventBuffer: " << what << ": expected " << expected << "; consumed "
                       << payload.size();
    const std::string_view text = Tail(payload, offset);
    return text.empty() ? std::string() : std::string(text.substr(1, static_cast<uint8_t>(text[0])));
}

}  // namespace

// Adds the time since the start of the trace to its absolute start. A packed time has seconds in
// its upper 32 bits and nanoseconds in the lower ones. A time before the start counts as the start
// itself.
ATime128 KWTracingState::Absolute(PackedElapsedTime time) const {
    constexpr int64_t kSecond = 1000000000;
    const auto nanoseconds = [](PackedElapsedTime t) {
        return static_cast<int64_t>(t >> 32) * kSecond + static_cast<int64_t>(t & UINT32_MAX);
    };
    const int64_t since = std::max(nanoseconds(time) - nanoseconds(m_startElapsed), int64_t{0});
    const auto rest = static_cast<unsigned __int128>(since % kSecond);
    ATime128 absolute = m_start;
    // The fraction counts units of 2^-64 seconds, so half a second becomes 2^63. The shifted value
    // needs the 128 bits.
    const uint64_t fraction = static_cast<uint64_t>((rest << 64) / kSecond);
    absolute.fraction += fraction;
    // An unsigned sum that is smaller than one of its parts has wrapped, which makes one more
    // second: 0.75 + 0.5 leaves 0.25 and carries 1.
    absolute.seconds += since / kSecond + (absolute.fraction < fraction);
    return absolute;
}

MgErr KWTracingState::GetEventBuffer(UHandle* events, uint8_t* overflowed) {
    using namespace KWT;
    bool isOver;
    uint64_t toldEnds;  // names that ended before this harvest; later records may still use them
    {
        const std::lock_guard lock(m_mutex);
        // Yields the mark left by the previous call and leaves the present one for the next. With
        // marks of 5 and then 8, this call passes 5 to DropNamesLocked.
        toldEnds = std::exchange(m_nameEndsRead, m_nameEnds);
    }
    const Slots slots = ring.Harvest(&isOver);
    *overflowed = isOver;
    const auto isRecord = [](const TraceSlot& slot) { return slot.header != TraceSlot::kContinues; };
    TraceEvent* event;
    const auto count = static_cast<size_t>(std::count_if(slots.begin(), slots.end(), isRecord));
    if (const MgErr err = MakeElements(GetTraceEventBufferTDR(), events, count, &event)) return err;
    for (size_t i = 0; i < slots.size(); i++) {
        const TraceSlot& slot = slots[i];
        if (!isRecord(slot)) continue;
        uint32_t words[9];
        // The first two words are the chain and the program, as Put writes them; up to seven more
        // depend on the kind. Write fills the unused rest of a slot with zeros, so short records
        // give zeros here.
        std::memcpy(words, slot.payload, sizeof words);
        const uint32_t kind = slot.header >> 16;
        event->time = Absolute(slot.time);
        event->type = static_cast<uint16_t>(kind);
        event->subType = static_cast<uint16_t>(slot.header);
        event->chain = words[0];
        event->program = words[1];
        event->thread = slot.thread;
        event->processor = slot.processor;
        std::string text;
        // Tells how many words behind the program are values. Kinds with a text of their own have
        // fewer, since their later words hold the text and, for two of them, its count.
        size_t values = std::size(event->other);
        if (kind == kUserString) {
            values = 2;
            text = TextOf(slots, i, 20, words[4], "UserStringTraceRecord");
        } else if (kind == kErrorIO) {
            values = 3;
            text = TextOf(slots, i, 24, words[5], "ErrorClusterPayload");
        } else if (kind >= kFirstNodeKind && kind < kKinds) {
            values = 2;
            // DAzavTrace writes the text's size into words[3] and no length byte, so the text
            // begins right at byte 16. The size may be garbled, hence the limit by what the
            // harvested slots can hold.
            text = Tail(Collect(slots, i, std::min<size_t>(16 + size_t{words[3]}, slots.size() * 40)), 16);
        } else if (kind >= kFirstQueueKind && kind <= kLastQueueKind) {
            const std::lock_guard lock(m_mutex);
            // Queue records carry only the number of their object; its name is looked up now. This
            // must come before DropNamesLocked below.
            if (const auto name = m_names.find(words[2]); name != m_names.end()) text = name->second.text;
        }
        std::copy_n(words + 2, values, event->other);
        if (!text.empty())
            if (const MgErr err = StdStringToLStrHandleSafe(text, &event->text)) return err;
        event++;
    }
    const std::lock_guard lock(m_mutex);
    DropNamesLocked(toldEnds);
    return kErrNone;
}

// Hands out only the programs added since the last successful call: with m_legendRead at 5 and
// m_nextLegend at 8, those from 5 to 7. The mark moves only at the end, so after an error the next
// call starts from the same program.
MgErr KWTracingState::GetDSLegend(UHandle* legend) {
    const std::lock_guard lock(m_mutex);
    const auto first = m_legend.lower_bound(m_legendRead);
    DataSpaceMap* map;
    const auto count = static_cast<size_t>(std::distance(first, m_legend.end()));
    if (const MgErr err = MakeElements(GetTraceDSLegendTDR(), legend, count, &map)) return err;
    for (auto entry = first; entry != m_legend.end(); ++entry, map++) {
        map->program = entry->first;
        const LinkIdentity& vi = entry->second.vi;
        MgErr err = StdStringToLStrHandleSafe(vi.GetDisplayString(), &map->name);
        if (!err) err = PathRef(vi.GetPath()).CopyToPath(&map->path);
        if (err) return err;
    }
    m_legendRead = m_nextLegend;
    return kErrNone;
}

MgErr KWTracingState::GetCallChainTable(UHandle* chains) {
    const std::lock_guard lock(m_mutex);
    std::map<uint32_t, Chain> added;
    // The chains are not keyed by their numbers, so all are searched, and the temporary map sorts
    // the new ones by number.
    for (const auto& [chain, id] : m_chains)
        if (id >= m_chainsRead) added.emplace(id, chain);
    CallChainMap* map;
    if (const MgErr err = MakeElements(GetTraceCallChainTableTDR(), chains, added.size(), &map)) return err;
    for (const auto& [id, chain] : added) *map++ = {id, chain.program, chain.caller};
    m_chainsRead = m_nextChain;
    return kErrNone;
}

// Events are taken first. Put asks for a chain's number before it writes the record, so the table
// read afterwards can include the chains of these events. The first error skips the remaining
// parts.
static MgErr GetContextTrace(KWTracingState& state, TraceData* out) {
    return TryMgErr([&] {
        MgErr err = state.GetEventBuffer(&out->events, &out->hasOverflowed);
        if (!err) err = state.GetDSLegend(&out->legend);
        return err ? err : state.GetCallChainTable(&out->chains);
    });
}

// Makes one element for each traced context. An error in one context doesn't stop the others; the
// first error is returned, together with what was filled in.
MgErr KWT::GetTraces(UHandle* traces) {
    std::vector<const QXContext*> traced;
    if (const MgErr err = TryMgErr([&] {
            for (const QXContext* const context : QXContext::All())
                if (IsEnabled(context->GetNumber())) traced.push_back(context);
        }))
        return err;
    TraceData* out;
    MgErr first = MakeElements(GetTraceMasterClusterArrayTDR(), traces, traced.size(), &out);
    if (first) return first;
    for (const QXContext* const context : traced) {
        const TracedContext its(context->GetNumber());
        const CompNode* const node = context->Parts().node.get();
        MgErr err = TryMgErr([&] {
            // Without a node or a system the name begins with the slash, as in "/Main".
            const std::string system = node && node->GetSystem() ? node->GetSystem()->GetName() : std::string();
            return StdStringToLStrHandleSafe(system + "/" + context->GetName(), &out->name);
        });
        if (!err) err = GetContextTrace(*its.operator->(), out);
        if (!first) first = err;
        out++;
    }
    return first;
}
