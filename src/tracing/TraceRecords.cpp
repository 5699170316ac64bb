// Writes the records of the desktop trace. A record begins with two words: the chain of callers that led to the
// program, and the program. Three more words depend on the kind; a text follows behind its length byte.
#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <iterator>

#include "execsys/DSHeader.h"
#include "execsys/ExecObservers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Tracing.h"
#include "tracing/TracingState.h"

namespace {

// The most that the length byte can tell.
constexpr uint32_t kLongestText = 255;

bool IsThere(const void* object, const char* message) {
    if (!object) DbgMsg(kDWarnInternal) << message;
    return object != nullptr;
}
// The context must be tested first, since the other two tests go through it.
bool IsWanted(const TracedContext& its, const DSHeader* program, uint32_t kind) {
    return its && its->Wants(kind) && !its->IsFilteredOut(program);
}

// Builds the record in a buffer on the stack and writes it to the context's ring. The buffer holds
// 8 + 28 + 1 + 255 = 292 bytes and isn't checked: callers may pass at most seven words and must
// cut the text to kLongestText.
void Put(const TracedContext& its, DSHeader* program, uint32_t kind, uint32_t subKind,
         std::initializer_list<uint32_t> words, const std::string_view* text = nullptr) {
    uint8_t payload[2 * sizeof(uint32_t) + 7 * sizeof(uint32_t) + 1 + kLongestText];
    uint32_t chain = 0;
    // The chain stays 0 for kEventOccurred, and also when the lookup fails; the record is written
    // all the same.
    if (kind != KWT::kEventOccurred) TryMgErr([&] { chain = its->GetCallChainID(program); });
    const uint32_t head[] = {chain, program->traceId};
    uint32_t size = sizeof head;
    std::memcpy(payload, head, sizeof head);
    for (const uint32_t word : words) {
        std::memcpy(payload + size, &word, sizeof word);
        size += sizeof word;
    }
    if (text) {
        payload[size++] = static_cast<uint8_t>(text->size());
        std::memcpy(payload + size, text->data(), text->size());
        size += static_cast<uint32_t>(text->size());
    }
    // The kind goes into the upper half of the header and the lower 16 bits of subKind into the
    // other, where GetEventBuffer takes them apart again.
    its->ring.Write(kind << 16 | (subKind & 0xFFFF), payload, size);
}

// The trace's numbers for events of panels; the index is the kind within the event's code.
constexpr uint8_t kEventCodes[] = {0,  1,  58, 41, 3,  31, 30, 33, 37, 36, 23, 25, 26, 27, 35, 34, 57, 55,
                                   32, 42, 53, 51, 49, 22, 24, 40, 2,  29, 52, 50, 56, 54, 28, 0,  0,  0,
                                   0,  44, 43, 7,  6,  8,  9,  18, 19, 13, 17, 10, 11, 12, 21, 45, 48, 47,
                                   46, 5,  4,  14, 16, 38, 39, 15, 20, 60, 61, 62, 63, 64, 65, 0,  0,  0};
// Drops the upper three bits of the type, then maps what is left. Kinds within the table use it;
// beyond it, 80 gives 0, 90 stays 90, and 1000 or more gives 59.
uint32_t EventCode(uint32_t type) {
    constexpr uint32_t kKind = 0x1FFFFFFF, kFirstOwn = 87, kUserEvent = 1000, kUserEventsCode = 59;
    const uint32_t kind = type & kKind;
    if (kind < std::size(kEventCodes)) return kEventCodes[kind];
    return kind >= kUserEvent ? kUserEventsCode : kind >= kFirstOwn ? kind : 0;
}

}  // namespace

void KWT::Trace_DSEvent(DSHeader* program, uint32_t kind, uint32_t node) {
    if (!IsThere(program, "Null DSHeader* in Trace_DSEvent!")) return;
    const TracedContext its(program);
    // The node is put second, between zeros, so that it has the same place as in the records of
    // Trace_QEEvent.
    if (IsWanted(its, program, kind)) Put(its, program, kind, 0, {0, node, 0});
}

void KWT::Trace_QEEvent(QE* element, uint32_t kind, uint32_t node) {
    if (!IsThere(element, "Null QElement* in Trace_QEEvent!")) return;
    const TracedContext its(element->owner);
    if (IsWanted(its, element->owner, kind)) Put(its, element->owner, kind, 0, {element->index, node, 0});
}

void KWT::TraceQueueNotifier(QE* element, uint32_t kind, uint32_t object, uint32_t node, uint32_t outcome,
                             const uint32_t* status) {
    // Unlike in the other functions, a missing element is no cause for a warning here.
    if (!element) return;
    DSHeader* const program = element->owner;
    const TracedContext its(program);
    if (!IsWanted(its, program, kind)) return;
    // With the status the record has seven words, the most that Put can take. The outcome travels
    // in the header, so only its lower 16 bits are kept.
    if (status)
        Put(its, program, kind, outcome, {object, element->index, node, status[0], status[1], status[2], status[3]});
    else
        Put(its, program, kind, outcome, {object, element->index, node});
}

void KWT::Trace_EvtStructEvent(DSHeader* program, uint32_t kind, const TracedEvent* event) {
    if (!IsThere(program, "Null DSHeader* in Trace_EvtStructEvent!")) return;
    const TracedContext its(program);
    constexpr uint32_t kTimeout = 1;
    if (!IsWanted(its, program, kind)) return;
    // A null event stands for a timeout, which is recorded only if the context shows timeouts.
    if (event)
        Put(its, program, kind, 0, {EventCode(event->type), event->uid, event->refnum});
    else if (its->ShowsTimeouts())
        Put(its, program, kind, 0, {kTimeout, 0, 0});
}

void KWT::Trace_MemoryEvent(DSHeader* program, uint32_t kind, MgErr err, size_t size, size_t before) {
    if (!IsThere(program, "Null DSHeader* in Trace_MemoryEvent")) return;
    const TracedContext its(program);
    // The larger of both sizes must exceed the threshold, so shrinking a big block counts too:
    // with a threshold of 1000, going from 5000 to 10 is recorded, while 1000 itself is not. The
    // comparison uses the full sizes, the record their lower 32 bits.
    if (!IsWanted(its, program, kind) || std::max(size, before) <= its->MemoryThreshold()) return;
    Put(its, program, kind, 0,
        {static_cast<uint32_t>(err), static_cast<uint32_t>(size), static_cast<uint32_t>(before)});
}

void KWT::Trace_UserEventEvent(DSHeader* program, uint32_t kind, uint32_t refnum, uint32_t node) {
    if (!IsThere(program, "Null DSHeader* in Trace_UserEventEvent!")) return;
    const TracedContext its(program);
    if (IsWanted(its, program, kind)) Put(its, program, kind, 0, {refnum, node, 0});
}

// Without an error cluster, the code and status are 0 and the text is empty. Handled errors are
// recorded only if the context asks for them.
void KWT::Trace_ErrorIO(uint32_t errorKind, DSHeader* program, const ErrorCluster* error, uint32_t node) {
    constexpr uint32_t kHandled = 1;
    if (!IsThere(program, "Null DSHeader* in Trace_ErrorIO")) return;
    const TracedContext its(program);
    if (!IsWanted(its, program, kErrorIO) || (errorKind == kHandled && !its->tellsHandledErrors)) return;
    const LStrHandle source = error ? error->source : nullptr;
    const std::string_view whole =
        source ? std::string_view(reinterpret_cast<const char*>((*source)->str), static_cast<size_t>((*source)->cnt))
               : std::string_view();
    const std::string_view text = whole.substr(0, kLongestText);
    // The fourth word is the text's length plus one, and the length byte is written even for an
    // empty text. For "abc" the word is 4 and the payload has 24 + 4 = 28 bytes, just what TextOf
    // expects.
    Put(its, program, kErrorIO, errorKind,
        {static_cast<uint32_t>(error ? error->code : 0), node, error ? error->status & 1u : 0,
         static_cast<uint32_t>(text.size()) + 1},
        &text);
}

void KWT::Trace_CleanupProcLeak(DSHeader* program, uint32_t leakKind, uint32_t argument) {
    if (!IsThere(program, "Null DSHeader* in Trace_CleanupProcLeak!")) return;
    const TracedContext its(program);
    // The kind of leak is the first value of the record, not its subtype.
    if (IsWanted(its, program, kLeak)) Put(its, program, kLeak, 0, {leakKind, argument, 0});
}

void KWT::Trace_DSUserStringPtrLen(DSHeader* program, uint32_t first, uint32_t second, const void* text,
                                   uint32_t size) {
    if (!IsThere(program, "Null DSHeader* in Trace_DSUserStringPtrLen!")) return;
    const TracedContext its(program);
    if (!IsWanted(its, program, kUserString)) return;
    const std::string_view kept(static_cast<const char*>(text), text ? std::min(size, kLongestText) : 0);
    const uint32_t count = static_cast<uint32_t>(kept.size());
    // An empty or missing text gives a count of 0 and no length byte, which TextOf takes as no
    // text. This differs from Trace_ErrorIO, whose count is at least 1.
    Put(its, program, kUserString, 0, {first, second, count ? count + 1 : 0}, count ? &kept : nullptr);
}

// Builds its payload without Put, because the text may be longer than a length byte can tell. The
// size is the fourth word instead, and Write cuts what doesn't fit into the ring.
void KWT::DAzavTrace(DSHeader* program, uint32_t kind, std::string_view text, uint32_t value) {
    if (!IsThere(program, "Null DSHeader* in DAzavTrace")) return;
    const TracedContext its(program);
    if (!IsWanted(its, program, kind)) return;
    constexpr size_t kEnd = 3;
    // Looking up the chain and building the string may throw; then the record is dropped and the
    // caller notices nothing.
    TryMgErr([&] {
        const uint32_t head[] = {its->GetCallChainID(program), program->traceId, value,
                                 static_cast<uint32_t>(text.size())};
        std::string payload(reinterpret_cast<const char*>(head), sizeof head);
        // The zeros aren't counted in the size: a text of 5 bytes makes 16 + 5 + 3 = 24, of which
        // the harvest reads 21.
        payload.append(text).append(kEnd, '\0');
        its->ring.Write(kind << 16, payload.data(), static_cast<uint32_t>(payload.size()));
    });
}

// Succeeds without doing anything while nothing is traced. A null program means the current one;
// if there is none either, kErrGeneric is returned. Both the pointer to the handle and the handle
// may be null, which records an empty text.
MgErr KWT_TraceUserString(DSHeader* program, uint32_t first, const LStrHandle* text, uint32_t second) {
    if (!gVITracingEnabled) return kErrNone;
    if (!program) program = GetCurrentDataSpace();
    if (!program) return kErrGeneric;
    const LStr* const its = text && *text ? **text : nullptr;
    KWT::Trace_DSUserStringPtrLen(program, first, second, its ? its->str : nullptr,
                                  its ? static_cast<uint32_t>(its->cnt) : 0);
    return kErrNone;
}

// Reads the elapsed clock and adds no start time, unlike KWTracingState::Absolute, so the result
// is no date.
void GetHiResRelativeSeconds(double* seconds) {
    ElapsedTimeSpec now;
    ElapsedNow(&now);
    *seconds = ElapsedToSeconds(&now);
}
