// A state machine reads each processor's trace. A state looks at the current record of the kernel, and makes an event
// of it, goes to another state, or does both. Some records give several events with the same time.
#include "mgcore/linux/tracing/EventGenerator.h"

#include <array>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/linux/tracing/RawTraceProcessor.h"
#include "mgcore/linux/tracing/ThreadInfoMap.h"
#include "mgcore/linux/tracing/TraceFiles.h"

namespace LinuxTracing {

namespace {

constexpr uint32_t kEventBit = 0x80000000;  // set in every id but 0
constexpr uint32_t kCorruptThread = 40000;  // plus the processor: the id of the thread that stands for a damaged page
constexpr uint32_t kOwnEntry = 0x71787274;  // "qxrt": marks events that the engine has written into the trace
enum EventCode : uint32_t {
    kThreadSwitch = 6,
    kPriorityRaised = 16,
    kPriorityLowered = 17,
    kThreadList = 20,
    kThreadSleeps = 1286,
    kThreadRunsAgain = 1288,
};

struct Event {
    uint32_t id = 0;
    uint64_t time = 0;
    uint32_t threadId = 0;
    uint32_t paramCount = 0;
    std::vector<uint32_t> params;
    // Ends the loop in Run. The id can't serve for this, since OutOfEvents delivers an event whose
    // id is 0.
    bool made = false;
};

// Shared by the generators of all processors, because a thread may sleep on one and run again on
// another. It is never deleted, so it can still be used during exit.
ThreadInfoMap& Threads() {
    static auto* const threads = new ThreadInfoMap;
    return *threads;
}

int32_t PriorityClass(int32_t kernelPriority) {
    // For the kernel a lower number is more urgent; here a higher class is. The rows must stay in
    // falling order, as the first match wins: 120 gives -15, 100 gives 0, 98 gives 1, and 6 or
    // less falls through to 15.
    constexpr struct { int32_t above, priorityClass; } kClasses[] = {{119, -15}, {109, -2}, {99, 0}, {89, 1}, {6, 2}};
    for (const auto& row : kClasses)
        if (kernelPriority > row.above) return row.priorityClass;
    return 15;
}

// Turns the trace of one processor into events. Run calls the current state until one has made an
// event. Each state must choose its successor through GoTo or Advance. While a record still has
// events to give, the reader stays on it and the next state reads the same fields again.
class EventGenerator {
public:
    using State = void (EventGenerator::*)(Event* event);

    explicit EventGenerator(uint32_t cpu) : m_reader(cpu) {}
    bool Start(bool dropFirstPage);
    uint64_t Time() const { return m_reader.Time(); }
    uint32_t Cpu() const { return m_reader.Cpu(); }
    void Run(Event* event);  // runs until there is an event

    void ReadCurrentEvent(Event* event);
    void UnknownEvent(Event* event);
    void Marker(Event* event);
    void RawMarker(Event* event);
    void QXEvent(Event* event);
    void SchedSwitch(Event* event);
    void SchedSwitch_SleepDone(Event* event);
    void SchedSwitch_Sleep(Event* event);
    void SchedPISetprio(Event* event);
    void CorruptionRecovery(Event* event);
    void CorruptionRecovery_Start(Event* event);
    void CorruptionRecovery_Done(Event* event);
    void OutOfEvents(Event* event);

private:
    // Notes the change even when the state stays the same, so that Run can tell a deliberate
    // repetition from a forgotten transition.
    void GoTo(State state) {
        m_state = state;
        m_stateChanged = true;
    }
    // Leaves the current record, so a state must have read all the fields it needs before it calls
    // this.
    void Advance() {
        m_reader.Advance();
        GoTo(m_reader.IsOpen() ? &EventGenerator::ReadCurrentEvent : &EventGenerator::OutOfEvents);
    }
    // Only fills the event. The caller must still choose the next state.
    void Make(Event* event, uint32_t code, uint64_t time, uint32_t threadId, std::vector<uint32_t> params = {}) {
        event->id = code | kEventBit;
        event->time = time;
        event->threadId = threadId;
        event->paramCount = static_cast<uint32_t>(params.size());
        event->params = std::move(params);
        event->made = true;
        // CorruptionRecovery_Start takes this as the moment at which the damage begins.
        m_lastTime = time;
    }

    // Answers a field of the current record. Every record begins with: u16 type | u8 flags | u8 preemptions | i32
    // thread | 8 more bytes.
    template <class T>
    T Field(uint32_t offset) const {
        // A record that is too short throws, which Run answers with the recovery from corruption.
        // States can therefore read fields without checks of their own.
        if (offset + sizeof(T) > m_reader.DataSize()) ThrowMgErr(kErrBadFlattened, "trace entry is too short");
        T value;
        // Copied byte by byte, since the record need not be aligned for T.
        std::memcpy(&value, m_reader.Data() + offset, sizeof value);
        return value;
    }
    std::string Text(uint32_t offset, uint32_t most) const {
        if (offset > m_reader.DataSize()) ThrowMgErr(kErrBadFlattened, "trace entry is too short");
        const uint32_t left = m_reader.DataSize() - offset;
        const char* text = reinterpret_cast<const char*>(m_reader.Data() + offset);
        // Ends at the first zero byte, at most characters or at the end of the record, whichever
        // comes first. A name that fills its 16 bytes needs no zero at its end.
        return {text, strnlen(text, left < most ? left : most)};
    }
    // The idle tasks of all processors have the same id. Newer kernels add the processor to their names: "swapper/2".
    uint32_t ThreadAt(uint32_t nameOffset, uint32_t idOffset) const {
        const std::string name = Text(nameOffset, 16);
        // Gives each processor an idle thread of its own. With the kernel's shared id, they would
        // all be mixed up as one thread in the map.
        return name == "swapper" || name.starts_with("swapper/") ? IdleThreadId(Cpu()) : Field<uint32_t>(idOffset);
    }
    void Dump() const;

    RawTraceProcessor m_reader;
    State m_state = &EventGenerator::ReadCurrentEvent;
    bool m_stateChanged = false;
    uint64_t m_lastTime = 0;  // the time of the last event
};

// sched_switch:        16 name before | 32 i32 thread | 36 i32 priority | 40 i64 state | 48 name after | 64 | 68
// sched_pi_setprio:    16 name | 32 i32 thread | 36 i32 old priority | 40 i32 new priority
// print:               16 u64 instruction | 24 text
// bprint:              16 u64 instruction | 24 u64 format | 32 data; of our own: u32 event code, then its data
enum Offset : uint32_t {
    // The fields named Prev serve sched_pi_setprio too, whose thread has its name and id at the
    // same places, 16 and 32.
    kThread = 4,
    kPrevName = 16,
    kPrevThread = 32,
    kPrevPriority = 36,
    kPrevState = 40,
    kNextName = 48,
    kNextThread = 64,
    kNextPriority = 68,
    kOldPriority = 36,
    kNewPriority = 40,
    kInstruction = 16,
    kPrintText = 24,
    kOwnCode = 32,
    kOwnData = 36,
};

// The kernel assigns the numbers of its events at every start.
struct Registration {
    const char* path;
    EventGenerator::State state;
    // 0 means that the kernel's number couldn't be found. RegistryLookup passes over such entries.
    uint32_t typeId = 0;
};

uint32_t ReadTypeId(const char* path) {
    const std::string name = std::string("/tracing/events/") + path + "/format";
    std::string line;
    uint32_t id = 0;
    // Opened only to tell a missing file from one without an id, so that each gets its own
    // message.
    std::FILE* file = std::fopen(TracePath(name).c_str(), "re");
    if (!file) {
        DbgMsg(kDWarn) << "unable to open file " << TracePath(name).c_str();
        return 0;
    }
    std::fclose(file);
    if (!FindTraceLine(name, "ID: ", &line) || std::sscanf(line.c_str(), "ID: %u", &id) != 1)
        DbgMsg(kDWarn) << "Registry::setHandler -- no id for path=" << path;
    return id;
}

EventGenerator::State RegistryLookup(uint32_t typeId) {
    // Filled at the first lookup and kept as long as the process runs. An event whose number can't
    // be read then stays unknown, and its records go to UnknownEvent.
    static const auto registry = [] {
        std::array<Registration, 4> entries = {{{"sched/sched_switch", &EventGenerator::SchedSwitch},
                                                {"sched/sched_pi_setprio", &EventGenerator::SchedPISetprio},
                                                {"ftrace/print", &EventGenerator::Marker},
                                                {"ftrace/bprint", &EventGenerator::RawMarker}}};
        for (Registration& entry : entries) {
            entry.typeId = ReadTypeId(entry.path);
            if (!entry.typeId) DbgMsg(kDWarn) << "Unable to look up ID for event path: " << entry.path;
        }
        return entries;
    }();
    for (const Registration& entry : registry)
        if (entry.typeId && entry.typeId == typeId) return entry.state;
    return nullptr;
}

bool EventGenerator::Start(bool dropFirstPage) {
    // False means that there is no trace for this processor, which ends the loop in TraceReset.
    if (!m_reader.Open()) return false;
    // Reads one page more and leaves it unused, for a processor whose buffer overran during the
    // capture.
    if (dropFirstPage) m_reader.ReadPage();
    m_reader.ReadPage();
    m_reader.PlaceOnData();
    return true;
}

void EventGenerator::Run(Event* event) {
    // Some states make no event, such as those for unknown records and for text markers, so one
    // call may pass over many records.
    while (!event->made) {
        m_stateChanged = false;
        try {
            (this->*m_state)(event);
            if (!m_stateChanged) {
                DbgMsg(kDWarnInternal) << "EventGenerator: state machine didn't transition. "
                                       << "(We'll assume we should call advanceEvent().)";
                // Keeps a state that forgot its transition from looking at the same record
                // forever.
                Advance();
            }
        } catch (const QXExcept& error) {
            DbgMsg(kDWarn) << "EventGenerator cpu=" << Cpu() << " err=" << error.GetErrorCode() << " "
                           << error.GetDetail();
            // If the state had already made its event before the error, the loop ends and the
            // caller still gets that event. The recovery then begins with the next call.
            m_state = &EventGenerator::CorruptionRecovery;
        }
    }
}

void EventGenerator::Dump() const {
    std::string hex;
    char digits[4];
    for (uint32_t i = 0; i < m_reader.DataSize(); i++) {
        std::snprintf(digits, sizeof digits, "%02x", m_reader.Data()[i]);
        hex += digits;
    }
    DbgMsg(kDDump) << "trace entry: " << hex.c_str();
}

void EventGenerator::ReadCurrentEvent(Event*) {
    if (!m_reader.IsOpen()) return GoTo(&EventGenerator::OutOfEvents);
    // The type is looked up for each record. A number that isn't registered gives null, and the
    // record is dumped and passed over.
    const State state = RegistryLookup(Field<uint16_t>(0));
    GoTo(state ? state : &EventGenerator::UnknownEvent);
}

void EventGenerator::UnknownEvent(Event*) {
    Dump();
    Advance();
}

void EventGenerator::Marker(Event*) {
    DbgMsg(kDPrintf) << "marker ip=" << Field<uint64_t>(kInstruction) << " " << Text(kPrintText, UINT32_MAX).c_str();
    Advance();
}

void EventGenerator::RawMarker(Event*) {
    // Other programs can write records of this kind too. Only those with the engine's mark in the
    // place of the instruction address are decoded.
    if (Field<uint64_t>(kInstruction) == kOwnEntry) return GoTo(&EventGenerator::QXEvent);
    Dump();
    Advance();
}

void EventGenerator::QXEvent(Event* event) {
    // Reading the code has made sure that the record has at least 36 bytes, so the subtraction
    // can't go below zero. The order of the two declarations matters.
    const uint32_t code = Field<uint32_t>(kOwnCode), bytes = m_reader.DataSize() - kOwnData;
    // Rounded up to whole words: 6 bytes of data give 2 parameters, and the last 2 bytes stay
    // zero.
    std::vector<uint32_t> params((bytes + 3) / 4);
    if (bytes) std::memcpy(params.data(), m_reader.Data() + kOwnData, bytes);
    const uint32_t count = static_cast<uint32_t>(params.size());
    Make(event, code, m_reader.Time(), Field<uint32_t>(kThread), std::move(params));
    if (code == kThreadList) {  // written without data, which are added here
        event->params = Threads().Serialize();
        event->paramCount = count;
    }
    Advance();
}

void EventGenerator::SchedSwitch(Event* event) {
    const uint32_t previous = ThreadAt(kPrevName, kPrevThread), next = ThreadAt(kNextName, kNextThread);
    // Whether the next thread slept must be asked before the updates below, which mark it as
    // awake. Of the previous thread's state only the lowest bit counts as sleep: 1 does, 0 and 2
    // don't.
    const bool previousSleeps = Field<int64_t>(kPrevState) & 1, nextSlept = Threads().IsSleeping(next);
    const uint64_t time = m_reader.Time();
    Threads().Update(next, Text(kNextName, 16), PriorityClass(Field<int32_t>(kNextPriority)), time, false);
    Threads().Update(previous, Text(kPrevName, 16), PriorityClass(Field<int32_t>(kPrevPriority)), time, previousSleeps);
    Make(event, kThreadSwitch, time, next);
    // One record gives up to three events: the switch, the end of the next thread's sleep and the
    // start of the previous one's. The last state in the chain advances the reader.
    if (nextSlept)
        GoTo(&EventGenerator::SchedSwitch_SleepDone);
    else if (previousSleeps)
        GoTo(&EventGenerator::SchedSwitch_Sleep);
    else
        Advance();
}

void EventGenerator::SchedSwitch_SleepDone(Event* event) {
    Make(event, kThreadRunsAgain, m_reader.Time(), ThreadAt(kNextName, kNextThread));
    // The reader is still on the switch, so the previous thread's state can be read once more.
    if (Field<int64_t>(kPrevState) & 1)
        GoTo(&EventGenerator::SchedSwitch_Sleep);
    else
        Advance();
}

void EventGenerator::SchedSwitch_Sleep(Event* event) {
    Make(event, kThreadSleeps, m_reader.Time(), ThreadAt(kPrevName, kPrevThread));
    Advance();
}

void EventGenerator::SchedPISetprio(Event* event) {
    const uint32_t thread = ThreadAt(kPrevName, kPrevThread);
    const int32_t before = PriorityClass(Field<int32_t>(kOldPriority)),
                  now = PriorityClass(Field<int32_t>(kNewPriority));
    Threads().Update(thread, Text(kPrevName, 16), now, m_reader.Time(), false);
    // Classes are compared, not the kernel's numbers. From 120 to 98 the class goes from -15 to 1,
    // which is a raise. A change within one class, as from 98 to 95, counts as lowered. The
    // parameters are the thread, the old class and the new one.
    Make(event, before < now ? kPriorityRaised : kPriorityLowered, m_reader.Time(), thread,
         {thread, static_cast<uint32_t>(before), static_cast<uint32_t>(now)});
    Advance();
}

// Shows a damaged page as a thread of its own, which runs from the last good event to the next page.
void EventGenerator::CorruptionRecovery(Event*) {
    DbgMsg(kDPrintf) << "\t\tCORRUPTION RECOVERY";
    GoTo(&EventGenerator::CorruptionRecovery_Start);
}

void EventGenerator::CorruptionRecovery_Start(Event* event) {
    // One such thread for each processor: on processor 3 its id is 40003. The name is what a
    // reader of the log sees for the gap.
    Threads().Update(kCorruptThread + Cpu(), "CORRUPT TRACE", 15, 0, false);
    Make(event, kThreadRunsAgain, m_lastTime, kCorruptThread + Cpu());
    GoTo(&EventGenerator::CorruptionRecovery_Done);
}

void EventGenerator::CorruptionRecovery_Done(Event* event) {
    // What is left of the damaged page is given up, since the start of the next record can't be
    // found in it.
    m_reader.ReadPage();
    if (!m_reader.IsOpen()) return GoTo(&EventGenerator::OutOfEvents);
    // Made before PlaceOnData, so that the gap ends with the time the reader has right after
    // loading the page.
    Make(event, kThreadSleeps, m_reader.Time(), kCorruptThread + Cpu());
    m_reader.PlaceOnData();
    GoTo(&EventGenerator::ReadCurrentEvent);
}

void EventGenerator::OutOfEvents(Event* event) {
    *event = {};
    // Lets Run return although there is nothing to tell. The state then chooses itself, so further
    // calls give the same empty event.
    event->made = true;
    GoTo(&EventGenerator::OutOfEvents);
}

std::vector<std::unique_ptr<EventGenerator>> gGenerators;
std::vector<bool> gOverruns;  // indexed by processor

// Writes the parameters and the processor into the caller's handle.
void StoreParams(uint32_t** params, const std::vector<uint32_t>& values, uint32_t cpu) {
    const size_t count = values.size() + 1;
    // The handle's memory may move when it grows, so the pointer is fetched from params again
    // below.
    if (DSSetHandleSize(reinterpret_cast<UHandle>(params), (count + 1) * sizeof(uint32_t))) {
        DbgMsg(kDWarn) << "setArraySizeForParams(" << count << "): FAILED";
        return;
    }
    (*params)[0] = static_cast<uint32_t>(count);
    if (!values.empty()) std::memcpy(*params + 1, values.data(), values.size() * sizeof(uint32_t));
    (*params)[count] = cpu;
}

}  // namespace

void SetOverrun(uint32_t cpu, bool overran) {
    // Processors may be reported in any order. Those skipped count as not overrun.
    if (gOverruns.size() <= cpu) gOverruns.resize(cpu + 1);
    gOverruns[cpu] = overran;
}

bool TraceReset() {
    gGenerators.clear();
    // What is known of the threads comes from the trace itself. A new pass must start without it,
    // or threads would seem asleep from the end of the last one.
    Threads().Clear();
    for (uint32_t cpu = 0;; cpu++) {
        auto generator = std::make_unique<EventGenerator>(cpu);
        try {
            if (!generator->Start(cpu < gOverruns.size() && gOverruns[cpu])) break;
        } catch (const QXExcept& error) {
            DbgMsg(kDWarn) << "reset(cpu=" << cpu << "): got exception :" << error.GetDetail()
                           << " err=" << error.GetErrorCode();
            // All or nothing: a damaged start on one processor discards the others too, instead of
            // giving a log with a processor missing.
            gGenerators.clear();
            return false;
        }
        gGenerators.push_back(std::move(generator));
    }
    if (gGenerators.empty()) DbgMsg(kDWarn) << "Unable to open ANY CPU traces";
    return !gGenerators.empty();
}

int32_t TraceNextRecord(bool reset, uint32_t* id, uint32_t* timeHigh, uint32_t* timeLow, uint32_t* threadId,
                        uint32_t* paramCount, uint32_t** params) {
    if (reset && !TraceReset()) return 0;
    EventGenerator* next = nullptr;
    for (const auto& generator : gGenerators)
        if (generator->Time() < (next ? next->Time() : kNoTime)) next = generator.get();
    Event event;
    if (next) next->Run(&event);
    const uint32_t cpu = next ? next->Cpu() : UINT32_MAX;
    *id = event.id;
    *timeHigh = static_cast<uint32_t>(event.time >> 32);
    *timeLow = static_cast<uint32_t>(event.time);
    *threadId = event.threadId;
    *paramCount = event.paramCount;
    // Without a generator the processor is written as UINT32_MAX.
    if (params) StoreParams(params, event.params, cpu);
    DbgMsg(kDPrintf) << "\t\t---->"
                     << " cpu=" << cpu << " id=" << *id << " timestampH=" << *timeHigh << " timestampL=" << *timeLow
                     << " threadId=" << *threadId << " paramCnt=" << *paramCount;
    return 1;
}

}  // namespace LinuxTracing
