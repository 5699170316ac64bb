// Stands for a machine's VISA library, with instruments in memory:
//
//     GPIB0::7::INSTR, TCPIP0::echo::INSTR   answer "*IDN?" with who they are, and all else with itself
//     TCPIP0::zeros::INSTR                   sends as many zeros as are wanted
//     TCPIP0::mute::INSTR                    never answers; a read that is ended still writes, 300 ms later
//     PXI0::1::INSTR                         has 16 bytes of memory; each trigger is an event
//     TCPIP0::off::INSTR                     opens with a warning; its driver changes the thread's modes
//     TCPIP0::slow::INSTR                    opens, and enables events, when somebody writes to another one; like a
//                                            serial port it can't be opened twice; nobody may lock it
#include <cfenv>
#include <chrono>
#include <clocale>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "IO/VisaLibrary.h"

namespace {

// The casts make these codes negative, as failures are: 0xBFFF0011 becomes -1073807343.
constexpr ViStatus kNotFound = int32_t(0xBFFF0011), kBusy = int32_t(0xBFFF0072), kBadSession = kViInvalidObject;
constexpr uint32_t kTriggerEvent = 0x3FFF200A, kExclusiveLock = 1;
// What a search can list. The zeros and off instruments can be opened by name, but viFindRsrc
// doesn't tell of them.
const char* const kNames[] = {"GPIB0::7::INSTR", "PXI0::1::INSTR", "TCPIP0::echo::INSTR", "TCPIP0::mute::INSTR",
                              "TCPIP0::slow::INSTR"};

// Waits in its session's queue until viWaitOnEvent moves it to gEvents, where viGetAttribute reads
// it by number. A trigger sets the type alone.
struct Event {
    uint32_t type = 0;
    ViJobId job = 0;
    ViStatus status = 0;
    uint32_t count = 0;
};
struct Job {
    ViJobId id;
    uint8_t* bytes;
    uint32_t count;
};
// Lives in gSessions and is changed under gMutex. The shared pointer lets viClose take it off the
// map and still finish with it.
struct Session {
    std::string name;  // empty: a resource manager
    // Bytes written and not yet read; reads take them from the front.
    std::string answer;
    std::deque<Event> events;
    std::vector<Job> reads;  // one at most
    // These threads hold a bare pointer to the session, so they must be joined before it goes.
    std::vector<std::thread> late;
    std::map<uint32_t, uint64_t> attributes = {{kViTimeoutValue, 2000}};
    uint8_t memory[16] = {};
    bool isMapped = false;
    bool tellsCompletion = false;
    bool Is(const char* part) const { return name.find(part) != std::string::npos; }
};
struct List {
    std::vector<std::string> names;
    // Starts at 1 because viFindRsrc itself hands out name 0.
    size_t next = 1;
};

std::mutex gMutex;
std::condition_variable gChanged;
// Sessions, events and lists draw their numbers from gLast, so viClose can tell from the number
// alone what it is to close.
std::map<ViSession, std::shared_ptr<Session>> gSessions;
std::map<ViSession, Event> gEvents;
std::map<ViSession, List> gLists;
ViSession gLast = 100;
ViJobId gLastJob;
uint32_t gWrites;
bool gSlowIsTaken;

// Gives null for an unknown number, which the callers turn into kBadSession.
std::shared_ptr<Session> Find(ViSession number) {  // with the mutex
    const auto found = gSessions.find(number);
    return found == gSessions.end() ? nullptr : found->second;
}
// Adds to what is still unread: "ab" and then "cd" are read as "abcd". Counting the write and
// waking the waiters is what lets the slow instrument go on.
void Answer(Session& session, const uint8_t* bytes, uint32_t count) {
    const std::string text(reinterpret_cast<const char*>(bytes), count);
    gWrites++;
    gChanged.notify_all();
    // Looks at the beginning only, so "*IDN?" with a line end behind it gets the identity too.
    session.answer += text.rfind("*IDN?", 0) == 0 ? "Example,Echo,1,2.3" : text;
}
// Ends the waiting read once there is both a read and something to give it. Readers and writers
// both call this, so either may come first. With room for 4 bytes and 10 in the answer, 4 are
// copied, 6 stay, and the event counts 4.
void FinishRead(Session& session) {
    if (session.reads.empty() || session.answer.empty()) return;
    // A copy, as pop_back destroys the original.
    const Job job = session.reads.back();
    session.reads.pop_back();
    const auto count = uint32_t(std::min<size_t>(job.count, session.answer.size()));
    std::memcpy(job.bytes, session.answer.data(), count);
    session.answer.erase(0, count);
    session.events.push_back({kViIOCompletion, job.id, 0, count});
    gChanged.notify_all();
}

// Waits up to 10 seconds for a write to whatever session. The count is taken at the call, so
// earlier writes don't matter. The mutex is free during the wait, or nobody could write.
bool HasSomebodyWritten(std::unique_lock<std::mutex>& hold) {  // from now on
    return gChanged.wait_for(hold, std::chrono::seconds(10), [before = gWrites] { return gWrites != before; });
}

}  // namespace

#define VISA(name) extern "C" ViStatus name

// The rounding mode belongs to the calling thread, but setlocale reaches the whole process.
static void LoadCarelessDriver() {
    std::fesetround(FE_DOWNWARD);
    setlocale(LC_ALL, "C");
}
VISA(viOpenDefaultRM)(ViSession* session) {
    LoadCarelessDriver();
    const std::lock_guard hold(gMutex);
    gSessions[*session = ++gLast] = std::make_shared<Session>();
    return 0;
}
// Takes exact names only. Where it fails, the caller's session number stays as it was.
VISA(viOpen)(ViSession, const char* name, uint32_t accessMode, uint32_t, ViSession* session) {
    if (std::strstr(name, "off")) LoadCarelessDriver();
    for (const char* each :
         {"TCPIP0::zeros::INSTR", "TCPIP0::off::INSTR", kNames[0], kNames[1], kNames[2], kNames[3], kNames[4]}) {
        if (std::strcmp(each, name)) continue;
        std::unique_lock hold(gMutex);
        if (std::strstr(name, "slow")) {
            // Marked as taken before the wait, which gives up the mutex: a second opening in that
            // time gets kBusy.
            if (std::exchange(gSlowIsTaken, true)) return kBusy;
            // Without a write in time, or with an exclusive lock wanted, the mark is taken back so
            // that a later opening can try again.
            gSlowIsTaken = HasSomebodyWritten(hold) && accessMode != kExclusiveLock;
            if (!gSlowIsTaken) return kViTimeout;
        }
        gSessions[*session = ++gLast] = std::make_shared<Session>();
        gSessions[*session]->name = name;
        // A positive status is a warning: the session exists and has to be closed.
        return std::strstr(name, "off") ? 0x3FFF007D : 0;
    }
    return kNotFound;
}
// Closes events and search lists as well as sessions, since they share one range of numbers.
VISA(viClose)(ViSession number) {
    std::shared_ptr<Session> session;
    {
        const std::lock_guard hold(gMutex);
        if (gEvents.erase(number) || gLists.erase(number)) return 0;
        session = Find(number);
        gSessions.erase(number);
        if (session && session->Is("slow")) gSlowIsTaken = false;
    }
    if (!session) return kBadSession;
    // Joined without the mutex, because the late threads need it to finish; holding it here would
    // lock up both. The local pointer keeps the session alive until then.
    for (std::thread& each : session->late) each.join();
    return 0;
}

// Never waits: with no answer there it reports a timeout at once, whatever kViTimeoutValue says.
VISA(viRead)(ViSession number, uint8_t* bytes, uint32_t count, uint32_t* returned) {
    const std::lock_guard hold(gMutex);
    const auto session = Find(number);
    if (!session) return kBadSession;
    if (session->Is("zeros")) return std::memset(bytes, 0, *returned = count), 0;
    if (session->answer.empty()) return kViTimeout;
    *returned = uint32_t(std::min<size_t>(count, session->answer.size()));
    std::memcpy(bytes, session->answer.data(), *returned);
    // What didn't fit stays for the next read.
    session->answer.erase(0, *returned);
    return 0;
}
VISA(viWrite)(ViSession number, const uint8_t* bytes, uint32_t count, uint32_t* returned) {
    const std::lock_guard hold(gMutex);
    const auto session = Find(number);
    if (!session) return kBadSession;
    Answer(*session, bytes, *returned = count);
    // A read begun earlier with viReadAsync gets this answer now.
    FinishRead(*session);
    return 0;
}
// The caller's buffer must last until the completion event, as bytes may come with a later write.
// A second read meanwhile gets kViInProgress.
VISA(viReadAsync)(ViSession number, uint8_t* bytes, uint32_t count, ViJobId* job) {
    const std::lock_guard hold(gMutex);
    const auto session = Find(number);
    if (!session) return kBadSession;
    if (!session->reads.empty()) return kViInProgress;
    session->reads.push_back({* job = ++gLastJob, bytes, count});
    // For mute the read stays open until viTerminate's thread or a later write ends it.
    if (!session->Is("mute")) FinishRead(*session);
    return 0;
}
VISA(viWriteAsync)(ViSession number, const uint8_t* bytes, uint32_t count, ViJobId* job) {
    const std::lock_guard hold(gMutex);
    const auto session = Find(number);
    if (!session) return kBadSession;
    // Queued before the answer is handled, so the write's completion comes ahead of that of a read
    // it satisfies.
    session->events.push_back({kViIOCompletion, *job = ++gLastJob, 0, count});
    // Mute drops the bytes, though the event above reports them all as sent.
    if (!session->Is("mute")) Answer(*session, bytes, count);
    FinishRead(*session);
    gChanged.notify_all();
    return 0;
}
// Accepts only the job of the open read and returns at once. The read stays listed for now, so a
// new one is still refused, and the buffer must outlive the delay.
VISA(viTerminate)(ViSession number, uint16_t, ViJobId id) {
    const std::lock_guard hold(gMutex);
    const auto session = Find(number);
    if (!session || session->reads.empty() || session->reads.back().id != id) return kBadSession;
    const Job job = session->reads.back();
    session->late.emplace_back([job, raw = session.get()] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        const std::lock_guard again(gMutex);
        // Fills the whole buffer although the event reports 0 bytes: who frees it too early gets
        // memory overwritten.
        std::memset(job.bytes, 'x', job.count);
        raw->reads.clear();
        raw->events.push_back({kViIOCompletion, job.id, kViAborted, 0});
    });
    return 0;
}

VISA(viEnableEvent)(ViSession number, uint32_t type, uint16_t, uint32_t) {
    std::unique_lock hold(gMutex);
    const auto session = Find(number);
    if (!session) return kBadSession;
    // Holds up only the trigger event; other types are enabled on the slow instrument without a
    // wait.
    if (session->Is("slow") && type == kTriggerEvent && !HasSomebodyWritten(hold)) return kViTimeout;
    // Only this type is remembered, as viWaitOnEvent asks for no other.
    if (type == kViIOCompletion) session->tellsCompletion = true;
    return 0;
}
VISA(viDisableEvent)(ViSession, uint32_t, uint16_t) {
    return 0;
}
// Drops what is queued. Events already handed out keep their numbers, and an open read can still
// add its completion.
VISA(viDiscardEvents)(ViSession number, uint32_t type, uint16_t) {
    const std::lock_guard hold(gMutex);
    const auto session = Find(number);
    if (!session) return kBadSession;
    std::erase_if(session->events, [type](const Event& event) { return event.type == type; });
    return 0;
}
// Hands out the oldest event of the wanted type and leaves others in the queue.
VISA(viWaitOnEvent)(ViSession number, uint32_t type, uint32_t timeoutMs, uint32_t* outType, ViSession* out) {
    std::unique_lock hold(gMutex);
    // Fixed once, so that being woken for something else doesn't lengthen the wait. With a timeout
    // of 0, an event already queued is still found.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeoutMs);
    for (;;) {
        // Looked up on every turn, because the session may have been closed while the wait had
        // given up the mutex.
        const auto session = Find(number);
        if (!session) return kBadSession;
        if (type == kViIOCompletion && !session->tellsCompletion) return kViNotEnabled;
        for (auto event = session->events.begin(); event != session->events.end(); ++event) {
            if (event->type != type) continue;
            // Copied under a new number before the erase below; it stays there until viClose gets
            // that number.
            gEvents[*out = ++gLast] = *event;
            *outType = type;
            session->events.erase(event);
            return 0;
        }
        if (gChanged.wait_until(hold, end) == std::cv_status::timeout) return kViTimeout;
    }
}
VISA(viAssertTrigger)(ViSession number, uint16_t) {
    const std::lock_guard hold(gMutex);
    const auto session = Find(number);
    if (!session) return kBadSession;
    session->events.push_back({kTriggerEvent});
    gChanged.notify_all();
    return 0;
}

VISA(viGetAttribute)(ViSession number, uint32_t attribute, void* value) {
    const std::lock_guard hold(gMutex);
    // Writes as many bytes as its argument's type has, so the casts below decide how wide the
    // caller's variable must be.
    const auto put = [value](auto number) { return std::memcpy(value, &number, sizeof number), 0; };
    if (const auto event = gEvents.find(number); event != gEvents.end()) {
        const Event& e = event->second;
        return attribute == kViJobId           ? put(e.job)
               : attribute == kViEventStatus   ? put(e.status)
               : attribute == kViReturnedCount ? put(e.count)
                                               : -1;
    }
    const auto session = Find(number);
    if (!session) return kBadSession;
    switch (attribute) {
        case kViResourceName:
            return std::strcpy(static_cast<char*>(value), session->name.c_str()), 0;
        case kViInterfaceType:
            return put(uint16_t(session->Is("GPIB") ? kViGPIB : 6));
        case kViInterfaceNumber:
            return put(uint16_t{0});
        case kViWindowAccess:
            return put(uint16_t{3});
        case kViResourcesChanged:
            return put(uint16_t{0});
        default:
            // An attribute nobody has set reads as 0, and the timeout as 2000 at first. Stored
            // values have 64 bits, of which the lower 32 are given.
            return put(uint32_t(session->attributes[attribute]));
    }
}
// Stores whatever it gets. The attributes with a case of their own in viGetAttribute don't show
// it.
VISA(viSetAttribute)(ViSession number, uint32_t attribute, uint64_t value) {
    const std::lock_guard hold(gMutex);
    const auto session = Find(number);
    if (!session) return kBadSession;
    session->attributes[attribute] = value;
    return 0;
}
// Cuts at 256 characters with the end mark; kNotFound reads "status BFFF0011".
VISA(viStatusDesc)(ViSession, ViStatus status, char* text) {
    std::snprintf(text, 256, "status %08X", uint32_t(status));
    return 0;
}

extern "C" [[gnu::visibility("default")]] bool visaSearchHangs;
bool visaSearchHangs = false;  // as long as a test says so
extern "C" [[gnu::visibility("default")]] const char* visaNewInstrument;
const char* visaNewInstrument = nullptr;  // a test has switched it on
// Gives the first name itself and the rest through viFindNext. "?*" at the start finds all five,
// while other patterns must equal a name.
VISA(viFindRsrc)(ViSession, const char* pattern, ViSession* list, uint32_t* count, char* name) {
    // Waits before taking the mutex, so other calls still work during a search that hangs. The
    // load is atomic as another thread changes the flag.
    while (__atomic_load_n(&visaSearchHangs, __ATOMIC_RELAXED))
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const std::lock_guard hold(gMutex);
    List found;
    for (const char* each : kNames)
        if (!std::strncmp(pattern, "?*", 2) || !std::strcmp(pattern, each)) found.names.push_back(each);
    // Added whatever the pattern is, so it can be the only one found.
    if (visaNewInstrument) found.names.push_back(visaNewInstrument);
    if (found.names.empty()) return kNotFound;
    std::strcpy(name, found.names[0].c_str());
    *count = uint32_t(found.names.size());
    gLists[*list = ++gLast] = found;
    return 0;
}
// At the end it answers kNotFound and leaves the name alone. An unknown number makes an empty
// list, with the same result.
VISA(viFindNext)(ViSession number, char* name) {
    const std::lock_guard hold(gMutex);
    List& list = gLists[number];
    if (list.next >= list.names.size()) return kNotFound;
    std::strcpy(name, list.names[list.next++].c_str());
    return 0;
}
VISA(viParseRsrc)(ViSession, const char* name, uint16_t* type, uint16_t* number) {
    *type = std::strncmp(name, "GPIB", 4) ? 6 : 1;
    *number = uint16_t(name[4] - '0');
    return 0;
}

// Grants each lock and keeps no record. The key is the wanted one, or an invented one if none is
// named.
VISA(viLock)(ViSession, uint32_t, uint32_t, const char* wanted, char* key) {
    if (key) std::strcpy(key, wanted ? wanted : "made up");
    return 0;
}
VISA(viUnlock)(ViSession) {
    return 0;
}
VISA(viClear)(ViSession) {
    return 0;
}

// The pointer leads into the session itself and is good only while that is open. The address is
// ignored, but more than 16 bytes are refused.
VISA(viMapAddress)(ViSession number, uint16_t, ViBusAddress, ViBusSize size, uint16_t, void*, void** at) {
    const std::lock_guard hold(gMutex);
    const auto session = Find(number);
    if (!session || size > 16) return kBadSession;
    *at = session->memory;
    return 0;
}
VISA(viUnmapAddress)(ViSession) {
    return 0;
}
// Reads four bytes, so in the mapped memory the place may be at most 12 bytes in.
VISA(viPeek32)(ViSession, void* at, uint32_t* value) {
    return std::memcpy(value, at, sizeof *value), 0;
}
// Makes values from the offset: 100 with a count of 3 gives 100, 101, 102, and past 65535 they
// begin again at 0. Offsets 666 and 667 report failures after the values are written.
VISA(viMoveIn16)(ViSession, uint16_t, ViBusAddress offset, ViBusSize count, uint16_t* to) {
    for (ViBusSize i = 0; i < count; i++) to[i] = uint16_t(offset + i);
    return offset == 666 ? kViIOError : offset == 667 ? kViTimeout : 0;
}
