/*
 * Keeps a history of events that have left their queues and turns it, together with what still
 * waits, into arrays of texts for a watching program. RecordEvent and RecordTimeout add rows, and
 * TellEventWatcher signals the watcher's occurrence. NoteEventNode and NoteReaderOfQueue note who
 * reads which queue; from that GetQXEventQueueDebugData forms one group per program. It copies the
 * rows while it holds the locks and only then makes the texts, on the UI thread. A look empties
 * the history, so a past row is reported once at most. Locks are taken in the order oracle,
 * queues, history.
 */
#include "events/EventInspector.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>

#include "context/ContextParts.h"
#include "events/Above.h"
#include "events/EventRecords.h"
#include "execsupp/TextResults.h"
#include "execsys/DSHeader.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Events.h"
#include "qxrt/Time.h"
#include "tdcore/StaticTDR.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdutils/tdprint/TDPrint.h"
#include "typedesc/TDTable.h"
#include "typedesc/TypeText.h"
#include "vi/VI.h"

// The occurrence of the program that watches; 0 while nobody does.
std::atomic<MagicCookie> gEventWatcher{0};

namespace {

constexpr size_t kNameBytes = 255, kSourceBytes = 511, kDataBytes = 2047;

// Shares the event, so that its data outlives the entry in the queue. The marks belong to the
// entry and are copied; left out and flushed become one mark.
struct Row {  // an event, as it is or was in a queue
    uint32_t queue;
    EventPtr event;
    uint64_t ref;
    bool isAhead, isLeftOut, isDiscarded, isNotHandled;
    Row(uint32_t id, const QueuedEventEntry& entry)
        : queue(id),
          event(entry.event),
          ref(entry.ref),
          isAhead(entry.isAhead),
          isLeftOut(entry.isLeftOut || entry.isFlushed),
          isDiscarded(entry.isDiscarded),
          isNotHandled(entry.isNotHandled) {}
};
struct History {
    std::mutex mutex;  // taken after those of queues
    std::deque<Row> rows;
};
History& TheHistory() {
    // Never freed, so that a thread that still records while the process ends doesn't meet a
    // destroyed mutex.
    static History& history = *new History;
    return history;
}

std::string NameOfNode(const DSHeader* program) {
    return program && program->vi ? GetVIDisplayName(program->vi) : std::string();
}
bool IsPrivate(const EventQueueReader& reader) {
    return GetContextFlags(reader.context) & kPrivateContext;
}

struct RowTexts {
    std::string name, source, data;
};
RowTexts TextsOf(const Row& row) {
    constexpr int32_t kEventTypes = 178, kMarks = 18608;
    constexpr uint32_t kTimeoutType = 1;
    const EventD& event = row.event->Data();
    uint32_t type = 0;
    EventToEventTypeEnum(static_cast<int32_t>(event.type), &type);
    const TDImpPtr& types = LazyInitTDRTableEntry(kEventTypes);
    const ConstPStr known = types ? types.GetEnum()->ItemName(type) : nullptr;
    // A type without an item of its own gets the text of item 0; without the table the name stays
    // empty.
    const ConstPStr name = known || !types ? known : types.GetEnum()->ItemName(0);
    RowTexts texts;
    if (name) texts.name.assign(reinterpret_cast<const char*>(name + 1), name[0]);
    // RecordTimeout uses the flags of a time-out as a counter: with 12 in them, " (x 12)" is added
    // to the name.
    if (type == kTimeoutType && event.flags > 1) texts.name += " (x " + std::to_string(event.flags) + ")";
    // The order must match the strings of kMarks: isAhead adds string 1, isNotHandled string 4.
    const bool marks[] = {row.isAhead, row.isLeftOut, row.isDiscarded, row.isNotHandled};
    for (int32_t i = 0; i < 4; i++)
        if (marks[i]) texts.name += GetAppIndString(kMarks, i + 1);
    if (event.flags & (kOfVI | kOfControl)) texts.source = NameOfPanelObject(static_cast<uint32_t>(row.ref));
    if (const auto [valueType, value] = row.event->Value(); valueType) {
        const ConstPStr label = valueType.GetName();
        if (label[0]) texts.source.assign(reinterpret_cast<const char*>(label + 1), label[0]);
        if (const TDPrint* const printer = TDPrint::GetSingletonInstance())
            printer->ConvertToString(valueType, value, &texts.data, kDataBytes);
    }
    if (texts.source.empty()) texts.source = "-";
    if (texts.name.size() > kNameBytes) texts.name.resize(kNameBytes);
    if (texts.source.size() > kSourceBytes) texts.source.resize(kSourceBytes);
    if (texts.data.size() > kDataBytes) texts.data.resize(kDataBytes);
    return texts;
}

// An event structure with the queues that it reads.
struct Group {
    // Only a key for comparisons: the program may have ended, so the pointer must not be followed.
    const DSHeader* program;
    uint64_t context;
    std::string name;
    std::vector<uint32_t> queues;
    std::vector<Row> past, waiting;
};

// Needs the oracle's lock, as it reads and changes readers. Several event structures of one
// program share a group; known leads from the program to the index of that group.
std::vector<Group> FindGroups(EventOracle& oracle) {
    std::vector<Group> groups;
    const auto readerOf = [&](uint32_t id) -> EventQueueReader& { return EventQueues::Reader(oracle.queues[id]); };
    std::map<const DSHeader*, size_t> known;
    for (uint32_t id = 1; id < oracle.queues.size(); id++) {
        EventQueueReader& reader = readerOf(id);
        // A program that has ended still counts if NoteEventNode kept its name, so that its last
        // events can be shown.
        const bool isShown = reader.program && (reader.runs || !reader.name.empty()) && !IsPrivate(reader);
        if (isShown && !known.contains(reader.program)) {
            if (reader.runs) reader.name = NameOfNode(reader.program);
            known.emplace(reader.program, groups.size());
            groups.push_back({reader.program, reader.context, reader.name, {}, {}, {}});
        }
        // A queue that another event structure looks into goes by that one's program: with
        // lookedFrom 3, queue 7 is looked up under the program of queue 3 instead of its own.
        const DSHeader* const program = reader.lookedFrom && reader.lookedFrom < oracle.queues.size()
                                            ? readerOf(reader.lookedFrom).program
                                            : reader.program;
        const auto found = known.find(program);
        if (program && found != known.end()) groups[found->second].queues.push_back(id);
    }
    return groups;
}

// Copies all events that there are, so that their texts can be made without a lock.
std::vector<Group> Collect(EventOracle& oracle, uint32_t* next) {
    const std::unique_lock lock(oracle.mutex);
    std::vector<Group> groups = FindGroups(oracle);
    std::deque<Row> past;
    {
        History& history = TheHistory();
        const std::lock_guard hold(history.mutex);
        // Leaves the history empty for the next look. Rows whose queue is in no group are dropped
        // with past.
        past.swap(history.rows);
    }
    for (Group& group : groups) {
        std::copy_if(past.begin(), past.end(), std::back_inserter(group.past), [&](const Row& row) {
            return std::find(group.queues.begin(), group.queues.end(), row.queue) != group.queues.end();
        });
        std::vector<EventQueue*> queues;
        // In the order of group.queues, because place is used below as an index into that vector.
        for (const uint32_t id : group.queues) queues.push_back(&oracle.queues[id]);
        QueueCursors cursors(queues, true);
        uint32_t place = 0;
        while (const QueuedEventEntry* const entry = cursors.Next(&place))
            group.waiting.emplace_back(group.queues[place], *entry);
    }
    for (EventQueue& queue : oracle.queues) {  // programs that have ended were reported for the last time
        EventQueueReader& reader = EventQueues::Reader(queue);
        const uint32_t from = reader.lookedFrom;
        // The second half is for queues that another structure looked into: their record goes once
        // that structure has stopped or its queue no longer exists.
        if ((reader.program && !reader.runs) ||
            (from && (from >= oracle.queues.size() || !EventQueues::Reader(oracle.queues[from]).runs)))
            reader = {};
    }
    if (next) *next = oracle.sequence;
    return groups;
}

// Makes the handle of an array, with the sizes in front. The caller owns the elements, also after a failure.
UHandle NewArray(std::initializer_list<size_t> sizes, size_t elementBytes) {
    // The header is rounded up to a multiple of 8: one size needs 4 bytes and two need 8, and both
    // give 8. The memory is cleared, so elements that a failure leaves unfilled are null.
    size_t count = 1, at = 0;
    for (const size_t size : sizes) count *= size;
    const size_t header = (4 * sizes.size() + 7) & ~size_t{7};
    const UHandle array = DSNewHClr(header + count * elementBytes);
    if (!array) throw std::bad_alloc();
    for (const size_t size : sizes) reinterpret_cast<int32_t*>(*array)[at++] = static_cast<int32_t>(size);
    return array;
}
template <class T>
T* Elements(UHandle array) {
    // Holds for one or two sizes only; with three, NewArray would make a header of 16 bytes.
    return reinterpret_cast<T*>(*array + 8);
}
void SetTextOrThrow(LStrHandle* text, const std::string& value) {
    if (SetText(text, value)) throw std::bad_alloc();
}

// An element of the array that TypeOfGroups describes, so the fields must keep the order of that
// cluster.
struct GroupData {
    UHandle lines, table;
};
// Number, queue, time, reference, name, source and data, in the order in which numbersOf fills
// them.
constexpr size_t kColumns = 7;

const TDImpPtr& TypeOfGroups() {
    static StaticTDR holder;
    return holder.Get([] { return TypeFromText("array cluster { array string, array 2 string }"); });
}

// With the system on which the program runs. On the UI thread.
std::string FullName(const Group& group) {
    // The context may be gone by now, since the oracle's lock is no longer held; the name then
    // stands alone.
    const QXContext* const context = QXContext::Find(group.context);
    const CompNode::Ptr node = context ? context->Parts().node : nullptr;
    const std::string system = node && node->GetSystem() ? node->GetSystem()->GetName() : std::string();
    return system.empty() ? group.name : group.name + " [" + system + "]";
}

// Makes one text per past event, with its columns joined by tabs, and a table row per waiting
// event. data must lie in the caller's array, so that what was made before an exception still has
// an owner.
void Fill(const Group& group, bool withTimeouts, GroupData* data) {
    const auto numbersOf = [](const Row& row, const char* format, std::string* texts) {
        const uint32_t numbers[] = {row.event->Data().sequence, row.queue, row.event->Data().time};
        for (int i = 0; i < 3; i++) texts[i] = std::to_string(numbers[i]);
        char ref[16];
        // The cast keeps the lower 32 bits, so 8 digits and the final zero fit: 0x1A2B becomes
        // 00001a2b.
        std::snprintf(ref, sizeof ref, format, static_cast<uint32_t>(row.ref));
        texts[3] = ref;
        RowTexts its = TextsOf(row);
        texts[4] = std::move(its.name);
        texts[5] = std::move(its.source);
        texts[6] = std::move(its.data);
    };
    constexpr const char* kReference = "%08x";
    const RefnumConversionContext names(group.context);
    std::vector<const Row*> past;
    // Chosen before the array is made, which needs the final count. Waiting events are shown
    // whatever the option says.
    for (const Row& row : group.past)
        if (withTimeouts || row.event->Data().type != kTimeoutEvent) past.push_back(&row);
    data->lines = NewArray({past.size()}, sizeof(LStrHandle));
    std::string texts[kColumns];
    for (size_t i = 0; i < past.size(); i++) {
        numbersOf(*past[i], kReference, texts);
        std::string line = texts[0];
        for (size_t j = 1; j < kColumns; j++) line += '\t' + texts[j];
        SetTextOrThrow(&Elements<LStrHandle>(data->lines)[i], line);
    }
    data->table = NewArray({group.waiting.size(), kColumns}, sizeof(LStrHandle));
    for (size_t i = 0; i < group.waiting.size(); i++) {
        numbersOf(group.waiting[i], kReference, texts);
        // Rows lie one after the other: column 3 of row 2 is element 2 * 7 + 3 = 17.
        for (size_t j = 0; j < kColumns; j++)
            SetTextOrThrow(&Elements<LStrHandle>(data->table)[i * kColumns + j], texts[j]);
    }
}

}  // namespace

// Takes only the history's lock, so the caller may hold those of queues. When memory runs out the
// row is lost, and the caller isn't told.
void RecordEvent(uint32_t queue, const QueuedEventEntry& entry) try {
    History& history = TheHistory();
    const std::lock_guard hold(history.mutex);
    history.rows.emplace_back(queue, entry);
} catch (const std::bad_alloc&) {
}

void TellEventWatcher() {
    MagicCookie watcher = gEventWatcher;
    // A nonzero result of Occur ends the watching. The exchange works only if the same watcher is
    // still set, so one that was set meanwhile stays, and so does the history.
    if (!watcher || !Occur(watcher) || !gEventWatcher.compare_exchange_strong(watcher, 0)) return;
    // Declared before the lock and so destroyed after it: the events go when others can use the
    // history again.
    std::deque<Row> dropped;
    History& history = TheHistory();
    const std::lock_guard hold(history.mutex);
    dropped.swap(history.rows);
}

// With a null node, program is ignored and the record decides. If events are watched, the record
// of a stopped reader stays with its name until Collect has reported it; otherwise it is cleared
// at once.
void NoteEventNode(uint32_t id, const DSHeader* program, const void* node) {
    EventOracle& oracle = TheEventOracle();
    const std::unique_lock lock(oracle.mutex);
    if (id >= oracle.queues.size()) return;
    EventQueueReader& reader = EventQueues::Reader(oracle.queues[id]);
    if (node)
        reader = {program, node, 0, true, {}, DataSpaceContext(program)};
    else if (AreEventsWatched() && !IsPrivate(reader))
        reader.name = NameOfNode(reader.program);
    else
        reader = {};
    reader.runs = node;
}

bool IsEventQueueOf(uint32_t id, const DSHeader* program, const void* node) {
    EventOracle& oracle = TheEventOracle();
    const std::shared_lock lock(oracle.mutex);
    if (!id || id >= oracle.queues.size()) return false;
    const EventQueueReader& reader = EventQueues::Reader(oracle.queues[id]);
    // A stopped reader may keep its program and node until the next look, so those two alone don't
    // show that it still reads.
    return reader.program == program && reader.node == node && reader.runs;
}

void NoteReaderOfQueue(uint32_t id, uint32_t readerQueue) {
    EventOracle& oracle = TheEventOracle();
    const std::unique_lock lock(oracle.mutex);
    if (id < oracle.queues.size()) EventQueues::Reader(oracle.queues[id]).lookedFrom = readerQueue;
}

void RecordTimeout(uint32_t queue) try {
    constexpr uint32_t kToldAgain = 10000;
    if (!AreEventsWatched()) return;
    {
        History& history = TheHistory();
        const std::lock_guard hold(history.mutex);
        if (!history.rows.empty() && history.rows.back().queue == queue) {
            // The last row of the same queue counts further time-outs. Collect takes rows out of
            // the history, so one whose text is being made is no longer changed here.
            EventD& last = history.rows.back().event->Data();
            // Most time-outs end here without a signal. When the counter goes from 9999 to 10000
            // the remainder is 0, so a new row begins and the watcher is told.
            if (last.type == kTimeoutEvent && ++last.flags % kToldAgain) return;
        }
        QueuedEventEntry entry;
        entry.event = std::make_shared<EventOf<PlainEventD>>(MakeEventD(EventSource(), kTimeoutEvent));
        // Takes its number from the counter of the oracle, so that time-outs can be placed among
        // other events.
        entry.event->Data().sequence = TheEventOracle().sequence++;
        history.rows.emplace_back(queue, entry);
    }
    // Outside the block, because it may lock the history's mutex itself, which one thread must not
    // take twice.
    TellEventWatcher();
} catch (const std::bad_alloc&) {
}

// Element i of names and of data belong to the same group. After an error the handles may hold
// unfinished arrays, which are the caller's to dispose of.
MgErr GetQXEventQueueDebugData(const MagicCookie* occurrence, UHandle* names, UHandle* data, uint32_t* next,
                               uint32_t options, int32_t version) {
    constexpr int32_t kVersion = 2;
    constexpr uint32_t kWithTimeouts = 1;
    if (version != kVersion || !names || !data) return kErrBadArg;
    TypeOfTexts().DeflateDataEx(names, true);
    TypeOfGroups().DeflateDataEx(data, true);
    try {
        const std::vector<Group> groups = Collect(TheEventOracle(), next);
        *names = NewArray({groups.size()}, sizeof(LStrHandle));
        *data = NewArray({groups.size()}, sizeof(GroupData));
        // Only the UI thread may read the texts of controls, and look at contexts.
        const MgErr err = CallOnUIThread([&]() -> MgErr {
            // Caught in here, so that no exception has to pass through CallOnUIThread.
            try {
                for (size_t i = 0; i < groups.size(); i++) {
                    SetTextOrThrow(&Elements<LStrHandle>(*names)[i], FullName(groups[i]));
                    Fill(groups[i], options & kWithTimeouts, &Elements<GroupData>(*data)[i]);
                }
                return kErrNone;
            } catch (const std::bad_alloc&) {
                return kErrNoMemory;
            }
        });
        if (err) return err;
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
    // Set only after success, so a failed call leaves the earlier watcher in place. A null pointer
    // leaves it too, while an occurrence of 0 stops the watching.
    if (occurrence) gEventWatcher = *occurrence;
    return kErrNone;
}
