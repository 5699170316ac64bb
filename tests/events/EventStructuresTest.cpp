/*
 * Follows user events from their creation to the end of their handling. An event is made, a
 * registration ties it to a queue, a post puts a copy of the value into the queue of each
 * registration, and a node finds the pending event, reads it and reports that it is done. Node
 * plays the compiled event structure, while the fixture holds the event service and the table of
 * types that the calls refer to by number. Much of the rest concerns what happens when these steps
 * overlap, as when a registration is freed or changed while its event is being handled.
 */
#include <thread>

#include "Texts.h"
#include "context/ContextService.h"
#include "context/Contexts.h"
#include "events/DynamicEvents.h"
#include "events/EventInspector.h"
#include "events/UserEvents.h"
#include "execsupp/TextResults.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/Programs.h"
#include "qxrt/Synchronization.h"
#include "qxrt/Time.h"
#include "sync/SyncObjects.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"
#include "windows/MainLoop.h"

namespace {

// What a compiler makes of an event structure with a case for user events, and one for the time-out.
struct Node {
    // Has the layout of EventNodeInfo and is passed as one by Info(). The handle has room for two
    // leading words and two cases of 48 bytes, 104 bytes together, which is just what the 26 words
    // in the constructor fill.
    struct {
        MagicCookie wakeUp = AllocOccur();
        uint32_t reserved = 0;
        uint32_t** cases = reinterpret_cast<uint32_t**>(DSNewHClr(8 + 2 * 48));
    } info;
    // Passed as an EventNodeRecord. GetEventRTData leaves a pointer to the event in it, which
    // belongs to the queue and is readable until the event is done.
    struct {
        void* unused;
        EventD* event;
        uint32_t unused2[9];
        int32_t count;
    } record = {};
    uint32_t queue = 0;

    Node() {
        // Two cases follow the count. The first word of each is the number that GetEventRTData
        // returns: 5 for a user event and 9 for the time-out.
        const uint32_t cases[] = {2,
                                  0,
                                  5,
                                  1,
                                  0,
                                  kSourceUserEvent,
                                  kUserEventCode,
                                  0,
                                  0,
                                  0,
                                  0,
                                  0,
                                  1,
                                  0,  //
                                  9,
                                  0,
                                  0,
                                  0,
                                  kTimeoutEvent,
                                  kOfApplication,
                                  0,
                                  0,
                                  0,
                                  0,
                                  0,
                                  0};
        std::memcpy(*info.cases, cases, sizeof cases);
        EXPECT_EQ(0, EventNodeRTInit(nullptr, Info(), &queue, nullptr, 1));
    }
    ~Node() {
        // The same call with a final 0 undoes the one in the constructor. It still gets the info,
        // so the occurrence and the cases are freed after it.
        EXPECT_EQ(0, EventNodeRTInit(nullptr, Info(), &queue, nullptr, 0));
        DeallocOccur(info.wakeUp);
        DSDisposeHandle(reinterpret_cast<UHandle>(info.cases));
    }
    const EventNodeInfo* Info() const { return reinterpret_cast<const EventNodeInfo*>(&info); }

    // The number of the next event, and its registration; -1 when there is none.
    int32_t Take(std::vector<uint32_t> refnums, int32_t* registration = nullptr, uint32_t* from = nullptr) {
        DynEventRegInfo** its;
        // Starts as the node's own queue and is replaced by the queue in which an event was found.
        // That one is needed below to read the event and to finish it.
        uint32_t id = queue, type, source, flags;
        uint64_t ref;
        const int32_t position = GetPendingEventRTInfo(&id, static_cast<int32_t>(refnums.size()), refnums.data(), &its,
                                                       &type, &source, &flags, &ref);
        // The position counts from 1 in the list of refnums, and 0 means that nothing is pending.
        if (registration) *registration = position;
        const int32_t which =
            GetEventRTData(nullptr, Info(), id, reinterpret_cast<EventNodeRecord*>(&record), position > 0, 0, 0, 0);
        if (which < 0) return -1;
        EXPECT_EQ(5, which);
        EXPECT_EQ(ref, record.event->ref);
        // The value isn't stored in the record itself: right behind the header lies a pointer to
        // it.
        const int32_t value = **reinterpret_cast<int32_t**>(record.event + 1);
        // With from, the event stays taken and the caller must call EventNodeDoneProcessing with
        // that queue, which lets a test act in the middle of the handling.
        if (from)
            *from = id;  // the caller is done later
        else
            EventNodeDoneProcessing(id, record.event, nullptr, 0, 0, 0, 0, nullptr, 0, 0);
        return value;
    }
};

// Holds the event service for the length of a test and a table with the types in use. The members
// number, refnum, refnums and text are positions in that table, filled in by AddTD.
class EventsThreadTest : public ExecSystemThreadTest {
protected:
    EventsThreadTest() {
        EXPECT_EQ(0, GetEventService()->Acquire());
        types.AddTD(GetInt32TDR(), 0, &number);
        types.AddTD(MakeUserEventRefnumTD(GetInt32TDR()), 0, &refnum);
        types.AddTD(MakeArrayTD(1, MakeUserEventRefnumTD(GetInt32TDR())), 0, &refnums);
        types.AddTD(GetStringTDR(), 0, &text);
    }
    ~EventsThreadTest() override { EXPECT_EQ(0, GetEventService()->Release()); }

    uint32_t Make() {
        const uint32_t event = UserEventCreate(nullptr, &types, number, 0);
        EXPECT_NE(0u, event);
        return event;
    }
    // With 1 in first the event goes to the end of the queue, and with 0 it goes before those that
    // wait.
    MgErr Post(uint32_t event, int32_t value, uint32_t first = 1) {
        return UserEventPost(nullptr, event, &types, number, &value, first, 0);
    }
    // Makes a registration with a single entry. The type says what value points to, either one
    // refnum or an array of them. The registration's number is returned even if an error was
    // expected.
    uint32_t Register(void* value, uint32_t type, MgErr expected = 0) {
        uint32_t registration = 0;
        DynEventRegInfo** const record = DynEventAllocRegInfo(1, 0, &registration);
        DynEventEntry& entry = (*record)->entries[0];
        entry.type = kUserEventCode;
        entry.source = kSourceUserEvent;
        entry.types = &types;
        entry.valueType = static_cast<int32_t>(type);
        entry.parameterType = -1;
        entry.value = value;
        EXPECT_EQ(expected, DynEventRegister(nullptr, registration, record, 1, 0));
        return registration;
    }
    // The address is that of a parameter that is gone after the return, so this relies on the
    // registration having a value of its own by then.
    uint32_t Register(uint32_t event) { return Register(&event, refnum); }
    static MgErr Free(uint32_t registration) { return DynEventFreeRegInfo(nullptr, 1, &registration, 0, 0, 0); }

    StartTypes start;
    DSTM types;
    uint32_t number = 0, refnum = 0, refnums = 0, text = 0;
};

TEST_F(EventsThreadTest, ReachWhoRegistered) {
    Node node;
    const uint32_t a = Make(), b = Make(), ofA = Register(a), alsoOfA = Register(a), ofB = Register(b);
    EXPECT_EQ(0, Post(a, 1));
    EXPECT_EQ(0, Post(b, 2));
    int32_t value = 3;
    EXPECT_EQ(0, PostQXUserEvent(a, &value));
    EXPECT_EQ(0, Post(b, 4, 0)) << "before the others";
    int32_t registration;
    // The 4 was posted last but put in front, so it comes first, from the second registration in
    // the list. The rest then comes in the order of posting, across both queues.
    EXPECT_EQ(4, node.Take({ofA, ofB}, &registration));
    EXPECT_EQ(2, registration);
    // Destroying an event doesn't take back what was posted: 1 and 3 are still delivered. Only new
    // posts fail, with 1.
    EXPECT_EQ(0, UserEventDestroy(nullptr, a, 0));
    EXPECT_EQ(0, UserEventDestroy(nullptr, a, 0));
    EXPECT_EQ(1, Post(a, 5));
    EXPECT_EQ(1, PostQXUserEvent(0, &value));
    for (const int32_t expected : {1, 2, 3, -1}) EXPECT_EQ(expected, node.Take({ofA, ofB}));
    // A second registration for the same event has a queue of its own, so what the node took from
    // ofA is still here.
    for (const int32_t expected : {1, 3, -1}) EXPECT_EQ(expected, node.Take({alsoOfA}));
    EXPECT_EQ(0, Free(ofB));
    EXPECT_EQ(1, Free(ofB));
    EXPECT_EQ(0, Post(b, 6)) << "to nobody";

    // The time-out has a case of its own.
    EXPECT_EQ(9, GetEventRTData(nullptr, node.Info(), node.queue, reinterpret_cast<EventNodeRecord*>(&node.record), 0,
                                0, 1, 0));
    EXPECT_EQ(nullptr, node.record.event);
}

// Programs end on the thread of the user interface, where a dialog's program may be running meanwhile.
TEST_F(EventsThreadTest, GoWithTheProgramThatMadeThemWhateverRuns) {
    ASSERT_EQ(0, GetMainLoopService()->Acquire());
    ASSERT_EQ(0, GetContextService()->Acquire());
    ASSERT_EQ(0, InitCleanupProcManager());
    {
        const TestContext dialogs;
        MgErr err;
        VirtualInstrument* const vi = NewTestVI("A.vi", GetMainContextNumber());
        VirtualInstrument* const dialog = NewTestVI("B.vi", dialogs);
        const auto space = DataSpace::Create(&err, vi, &types, nullptr);
        DSHeader* const header = space->Header();
        ASSERT_EQ(0, InitVIEntry(header));
        header->caller = &header->topQE;
        Program other({[](DSHeader*, QE*, int64_t) -> int64_t { return 0; }});
        other->vi = dialog;
        EContext thread;
        SetCurrentEContext(&thread);
        // The current element decides for which program a call is made. Here it is the one that
        // will own the event, later the dialog's.
        thread.currentElement = &header->topQE;
        const uint32_t event = Make();
        EXPECT_EQ(0, Post(event, 1));
        thread.currentElement = &other->topQE;
        // The dialog belongs to another context, so the event isn't its to post to, although it
        // exists.
        EXPECT_EQ(1500, Post(event, 1));
        // The cleanup goes by the data space it is given, not by the current element, which is
        // still the dialog's. The answer below therefore changes from 1500 to 1, as the event is
        // gone.
        CallCleanupProcs(space.get());
        EXPECT_EQ(1, Post(event, 1));
        // The execution context is a local variable and must not stay current beyond this block.
        SetCurrentEContext(nullptr);
        DisposeVIEntry(header);
        for (VirtualInstrument* const one : {vi, dialog}) DisposeInstrument(*one);
    }
    DisposeCleanupProcManager();
    GetContextService()->Release();
    GetMainLoopService()->Release();
}

// Who watches sees the programs of users, each with its system.
TEST_F(EventsThreadTest, AreShownWithTheirSystem) {
    ASSERT_EQ(0, GetMainLoopService()->Acquire());
    ASSERT_EQ(0, GetContextService()->Acquire());
    Start();
    MagicCookie watcher = AllocOccur();
    UHandle names = nullptr, data = nullptr;
    {
        const TestContext hidden(kPrivateContext);
        const auto idle = [](DSHeader*, QE*, int64_t) -> int64_t { return 0; };
        Program shown({idle}), secret({idle});
        shown->vi = NewTestVI("A.vi", GetMainContextNumber());
        secret->vi = NewTestVI("B.vi", hidden);
        const Node first, second;
        for (const bool runs : {true, false}) {  // its end is shown, too
            NoteEventNode(first.queue, runs ? shown.Get() : nullptr, runs ? first.Info() : nullptr);
            NoteEventNode(second.queue, runs ? secret.Get() : nullptr, runs ? second.Info() : nullptr);
            ASSERT_EQ(0, GetQXEventQueueDebugData(&watcher, &names, &data, nullptr, 0, 2));
            // Two nodes were noted but one name is listed, as the second program lives in a
            // private context. The count stands at the start, and the first string handle follows
            // at 8.
            ASSERT_EQ(1, *reinterpret_cast<int32_t*>(*names));
            EXPECT_EQ("A.vi [Default QXSystem]", TextOf(*reinterpret_cast<const LStrHandle*>(*names + 8)));
        }
        for (const Node* const one : {&first, &second}) NoteEventNode(one->queue, nullptr, one->Info());
        for (VirtualInstrument* const one : {shown->vi, secret->vi}) DisposeInstrument(*one);
    }
    DeallocOccur(watcher);
    watcher = 0;
    EXPECT_EQ(0, GetQXEventQueueDebugData(&watcher, &names, &data, nullptr, 0, 2));
    DSDisposeHandle(names);
    DSDisposeHandle(data);
    FinishExec();
    GetContextService()->Release();
    GetMainLoopService()->Release();
}

TEST_F(EventsThreadTest, SeveralAtOnceAndAgain) {
    Node node;
    const uint32_t events[] = {Make(), Make(), Make()};
    // An array of refnums in memory: a count of 2 and two numbers, 12 bytes in all.
    UHandle array = DSNewHandle(12);
    const uint32_t two[] = {2, events[0], events[1]};
    std::memcpy(*array, two, 12);
    uint32_t registration = Register(&array, refnums);
    for (int i = 0; i < 3; i++) Post(events[i], i);
    // The third event isn't in the array, so its post reaches nobody here.
    for (const int32_t expected : {0, 1, -1}) EXPECT_EQ(expected, node.Take({registration}));

    // Another value takes the place of the one before.
    DynEventRegInfo** const record = DynEventAllocRegInfo(1, 0, &registration);
    // The second place changes from event 1 to event 2. The entry also names the value it had
    // before, so that the registration can let go of what is no longer wanted.
    reinterpret_cast<uint32_t*>(*array)[2] = events[2];
    (*record)->entries[0].previous = (*record)->entries[0].value;
    (*record)->entries[0].value = &array;
    EXPECT_EQ(0, DynEventRegister(nullptr, registration, record, 1, 0));
    for (int i = 0; i < 3; i++) Post(events[i], i);
    for (const int32_t expected : {0, 2, -1}) EXPECT_EQ(expected, node.Take({registration}));
    DSDisposeHandle(array);
    LStrHandle none = nullptr;
    // A string is no event refnum, so registering it must fail with 1.
    Register(&none, text, 1);
}

TEST_F(EventsThreadTest, AreFlushed) {
    Node node;
    const uint32_t a = Make(), b = Make(), ofBoth[] = {Register(a), Register(b)};
    // Odd numbers go to a and even ones to b, so each registration gets three of the six.
    const auto post = [&] {
        for (int i = 1; i <= 6; i++) Post(i % 2 ? a : b, i);
    };
    // Removes waiting events from both registrations and returns how many went. A null pointer in
    // only means all events, and keep is the number of newest ones that stay.
    const auto flush = [&](const void* only, int32_t keep, uint32_t type) {
        uint32_t count = 0;
        EXPECT_EQ(0, FlushEventQueue(0, 2, ofBoth, 0, only, 0, &types, type, 0, keep, &count));
        return count;
    };
    post();
    uint32_t handled;
    EXPECT_EQ(1, node.Take({ofBoth[0], ofBoth[1]}, nullptr, &handled));
    // Event 1 is being handled and doesn't count. Of 2 to 6 the newest two stay, so 2, 3 and 4 go.
    EXPECT_EQ(3u, flush(nullptr, 2, 0)) << "not the one that is handled";
    EventNodeDoneProcessing(handled, node.record.event, nullptr, 0, 0, 0, 0, nullptr, 0, 0);
    for (const int32_t expected : {5, 6, -1}) EXPECT_EQ(expected, node.Take({ofBoth[0], ofBoth[1]}));
    post();
    // A negative number to keep leaves nothing, and all six are removed.
    EXPECT_EQ(6u, flush(nullptr, INT32_MIN, 0));
    post();
    EXPECT_EQ(3u, flush(&a, 0, refnum));
    for (const int32_t expected : {2, 4, 6, -1}) EXPECT_EQ(expected, node.Take({ofBoth[0], ofBoth[1]}));
    // Other values beside the refnum don't matter. An array may be a view of another.
    post();
    struct {
        LStrHandle name;
        uint32_t event;
    } named = {nullptr, b};
    // A view consists of a pointer and its dimension, here one element with a step of 4 bytes. It
    // names a without having an array of its own.
    struct {
        const uint32_t* first;
        SubArrayDim dim;
    } const view = {&a, {1, 4}};
    uint32_t type = 0;
    types.AddTD((MakeClusterTD() << GetStringTDR() << MakeUserEventRefnumTD(GetInt32TDR())).Canonical(), 0, &type);
    EXPECT_EQ(3u, flush(&named, 0, type));
    types.AddTD(MakeSubArrayTD(1, MakeUserEventRefnumTD(GetInt32TDR())), 0, &type);
    // The events of b went with the cluster before. Of 1, 3 and 5 the newest stays, so two are
    // removed.
    EXPECT_EQ(2u, flush(&view, 1, type));
    for (const int32_t expected : {5, -1}) EXPECT_EQ(expected, node.Take({ofBoth[0], ofBoth[1]}));
    post();
    const uint32_t none = 12345;
    uint32_t count = 0;
    EXPECT_EQ(0, FlushEventQueue(0, 2, ofBoth, 0, &b, kTCRefnum, nullptr, 0, 0, 0, &count)) << "no type is needed";
    EXPECT_EQ(3u, count);
    for (const int32_t expected : {1, 3, 5, -1}) EXPECT_EQ(expected, node.Take({ofBoth[0], ofBoth[1]}));
    // A number that is no registration gives 1055.
    EXPECT_EQ(1055, FlushEventQueue(0, 1, &none, node.queue, nullptr, 0, nullptr, 0, 0, 0, &count));
}

// A program may make the event for a part of an array, and post others. The event has an array of its own.
TEST_F(EventsThreadTest, ViewsArePostedAsWhatTheyShow) {
    uint32_t view = 0;
    types.AddTD(MakeSubArrayTD(1, GetInt32TDR()), 0, &view);
    const uint32_t event = UserEventCreate(nullptr, &types, view, 0), registration = Register(event);
    int32_t numbers[] = {1, 2, 3, 4};
    struct {
        // The view begins at the second number and has two elements, 4 bytes apart, so it shows 2
        // and 3.
        const int32_t* first;
        SubArrayDim dim;
    } part = {&numbers[1], {2, 4}};
    EXPECT_EQ(0, UserEventPost(nullptr, event, &types, view, &part, 1, 0));
    // Changed after the post. The event must still have the 2, which it can only have from a copy.
    numbers[1] = 0;
    EventQueue* const queue = QueueOfRegistration(registration);
    const EventD* const posted = queue->Look(true).data;
    ASSERT_NE(nullptr, posted);
    const UHandle array = **reinterpret_cast<UHandle* const*>(posted + 1);
    const auto* const values = reinterpret_cast<const int32_t*>(*array);
    // The posted handle is an ordinary array: its count, 2, and then the values 2 and 3.
    EXPECT_EQ((std::vector<int32_t>{2, 2, 3}), std::vector<int32_t>(values, values + 3));
    queue->Done();
    EXPECT_EQ(0, Free(registration));
}

// A program waits once for each event. Looking while another one still handles the front uses up such a wait.
TEST_F(EventsThreadTest, WhoSharesThemIsWokenForEachThatHeMissed) {
    Node quick, slow;
    const uint32_t event = Make(), registration = Register(event);
    const MagicCookie posted = AllocOccur();
    int32_t woken = 0;
    const MagicCookie handler = AllocOccurHdlrStrict(
        posted, [](void* count) { ++*static_cast<int32_t*>(count); }, &woken);
    // Waits again as long as the handler is called at once, and counts the calls. The -1 makes
    // sure of a first round. The last wait finds nothing and stays open, so it is cancelled before
    // the count is returned.
    const auto waits = [&] {  // how often it goes on at once
        woken = 0;
        for (int32_t before = -1; before != woken;) {
            before = woken;
            OnOccurrence(handler, 0);
        }
        CancelOnOccur(handler);
        return woken;
    };
    EXPECT_EQ(0, QueueOfRegistration(registration)->Observe(posted));
    for (const int32_t value : {1, 2, 3}) Post(event, value);
    EXPECT_EQ(3, waits());
    uint32_t from = 0;
    EXPECT_EQ(1, slow.Take({registration}, nullptr, &from));
    // The quick node also gets event 1, which is then done for it but not for the slow one. Until
    // that one finishes, 2 and 3 are held back and two looks are in vain.
    for (const int32_t expected : {1, -1, -1}) EXPECT_EQ(expected, quick.Take({registration}));
    EventNodeDoneProcessing(from, slow.record.event, nullptr, 0, 0, 0, 0, nullptr, 0, 0);
    for (const int32_t expected : {2, 3}) {
        // Each look in vain used up one wait, so the event that comes next has to wake the node
        // anew, once for 2 and once for 3.
        EXPECT_EQ(1, waits()) << "and not for all that wait each time";
        EXPECT_EQ(expected, quick.Take({registration}));
    }
    EXPECT_EQ(0, waits());
    DeallocOccurHdlr(handler);
    DeallocOccur(posted);
}

TEST_F(EventsThreadTest, ARegistrationMayEndWhileItsEventIsHandled) {
    Node node;
    const uint32_t event = Make(), registration = Register(event);
    Post(event, 1);
    Post(event, 2);
    uint32_t queue;
    EXPECT_EQ(1, node.Take({registration}, nullptr, &queue));
    // The registration is gone at once for its owner, but its queue has to last until the event is
    // done, because the node still reads from it.
    EXPECT_EQ(0, Free(registration));
    EXPECT_EQ(1, **reinterpret_cast<int32_t**>(node.record.event + 1));
    uint32_t next = 0;
    // A new registration must not get the number of the old queue yet. It may after
    // EventNodeDoneProcessing, and the second attempt does get it.
    QueueOfRegistration(Register(event), &next);
    EXPECT_NE(queue, next) << "still in use";
    EventNodeDoneProcessing(queue, node.record.event, nullptr, 0, 0, 0, 0, nullptr, 0, 0);
    QueueOfRegistration(Register(event), &next);
    EXPECT_EQ(queue, next);
}

// Compiled code looks there for the case that the event belongs to.
TEST_F(EventsThreadTest, WhatARegistrationSaysStaysWhileItsEventIsHandled) {
    const uint32_t event = Make(), registration = Register(event);
    Post(event, 1);
    DynEventRegInfo** record;
    uint32_t queue = 0, type, source, flags;
    uint64_t ref;
    // Finding the event also takes it, so from here until Done the record must stay as it is.
    ASSERT_EQ(1, GetPendingEventRTInfo(&queue, 1, &registration, &record, &type, &source, &flags, &ref));
    EXPECT_EQ(0, Free(registration));
    // Making and freeing another registration would overwrite the record if its memory had already
    // been given away.
    EXPECT_EQ(0, Free(Register(event)));
    ASSERT_EQ(1, (*record)->count);
    EXPECT_EQ(event, *static_cast<const uint32_t*>((*record)->entries[0].value));
    FindEventQueue(queue)->Done();
}

TEST_F(EventsThreadTest, AQueueIsFreeWhenItsEventIsGivenBack) {
    uint32_t queue;
    const uint32_t event = Make(), registration = Register(event);
    EventQueue* const its = QueueOfRegistration(registration, &queue);
    Post(event, 1);
    ASSERT_NE(nullptr, its->Look(true).data);
    EXPECT_EQ(0, Free(registration));
    // Puts the event back instead of finishing it. With the registration freed, the queue must
    // become available in this way as well.
    its->GiveBack();
    uint32_t next = 0;
    QueueOfRegistration(Register(event), &next);
    EXPECT_EQ(queue, next);
}

// One is done with an event while the other is about to read it.
TEST_F(EventsThreadTest, TwoMayHandleTheEventsOfARegistration) {
    Node one, other;
    const uint32_t event = Make(), registration = Register(event);
    Post(event, 1);
    Post(event, 2);
    DynEventRegInfo** record;
    uint32_t queue = 0, type, source, flags;
    uint64_t ref;
    // Takes event 1 for the other node but doesn't read it yet, which leaves a gap for the first
    // node to handle the same event completely.
    ASSERT_EQ(1, GetPendingEventRTInfo(&queue, 1, &registration, &record, &type, &source, &flags, &ref));
    EXPECT_EQ(1, one.Take({registration}));
    auto* const data = reinterpret_cast<EventNodeRecord*>(&other.record);
    // The event is still there, as the queue keeps it until both are done with it. Only then does
    // 2 move to the front.
    ASSERT_EQ(5, GetEventRTData(nullptr, other.Info(), queue, data, 1, 0, 0, 0));
    EXPECT_EQ(1, **reinterpret_cast<int32_t**>(other.record.event + 1));
    EXPECT_EQ(-1, one.Take({registration})) << "has handled it";
    EventNodeDoneProcessing(queue, other.record.event, nullptr, 0, 0, 0, 0, nullptr, 0, 0);
    EXPECT_EQ(2, one.Take({registration}));
}

// A program registers again, with its events in other places. Others raise them meanwhile.
TEST_F(EventsThreadTest, MayBeRegisteredInAnotherPlace) {
    Node node;
    const uint32_t events[] = {Make(), Make(), Make()};
    uint32_t registration = 0;
    DynEventRegInfo** const record = DynEventAllocRegInfo(2, 0, &registration);
    // Registers the pair in the given order and passes the values before as previous. The array
    // given ends with this call, so the entries must not point into it when the next call uses
    // them.
    const auto registerFor = [&](size_t first, size_t second) {
        uint32_t given[] = {events[first], events[second]};
        for (int i = 0; i < 2; i++) {
            DynEventEntry& entry = (*record)->entries[i];
            entry.type = kUserEventCode;
            entry.source = kSourceUserEvent;
            entry.types = &types;
            entry.valueType = static_cast<int32_t>(refnum);
            entry.parameterType = -1;
            entry.previous = std::exchange(entry.value, &given[i]);
        }
        EXPECT_EQ(0, DynEventRegister(nullptr, registration, record, 1, 0));
    };
    // Each line registers two events and lists what is heard when 0, 1 and 2 are posted. Exchanged
    // places change nothing, and an event named twice, as in {2, 2}, is heard once.
    const struct {
        size_t first, second;
        std::vector<int32_t> heard;
    } kCases[] = {{0, 1, {0, 1, -1}}, {1, 0, {0, 1, -1}}, {0, 2, {0, 2, -1}},
                  {2, 2, {2, -1}},    {2, 1, {1, 2, -1}}, {0, 0, {0, -1}}};
    for (const auto& one : kCases) {
        registerFor(one.first, one.second);
        for (int32_t i = 0; i < 3; i++) EXPECT_EQ(0, Post(events[i], i));
        for (const int32_t expected : one.heard)
            EXPECT_EQ(expected, node.Take({registration})) << one.first << one.second;
    }

    constexpr int32_t kPosted = 3000;
    registerFor(0, 1);
    std::atomic<bool> ends{false};
    std::thread raiser([&] {
        for (int32_t i = 0; i < kPosted; i++) EXPECT_EQ(0, Post(events[0], i));
        ends = true;
    });
    // Event 0 is in one of the two places at any time while they are exchanged. None of its 3000
    // posts may be lost, doubled or out of order, which the last loop checks.
    for (size_t i = 0; !ends; i++) registerFor(i % 2, 1 - i % 2);
    raiser.join();
    for (int32_t i = 0; i < kPosted; i++) ASSERT_EQ(i, node.Take({registration}));
}

TEST_F(EventsThreadTest, WakeWhoReadsTheirRegistrationInAnotherPlace) {
    Node node;
    const uint32_t events[] = {Make(), Make()}, of[] = {Register(events[0]), Register(events[1])};
    bool isAwake = false;
    const MagicCookie handler = AllocOccurHdlr(
        node.info.wakeUp, [](void* awake) { *static_cast<bool*>(awake) = true; }, &isAwake);
    // Keeps what the node read before between the calls, so each check can compare the new order
    // of registrations with the last one.
    uint32_t read[2] = {};
    for (const auto& [first, second] : {std::pair(0, 1), {1, 0}, {0, 0}, {1, 0}}) {
        const uint32_t given[] = {of[first], of[second]};
        DynEventCheckRegInfo(2, given, read, node.info.wakeUp);
        for (const int which : {first, second}) {
            isAwake = false;
            OnOccurrence(handler, 1);
            EXPECT_EQ(0, Post(events[which], which));
            // Gives the handler its turn on this thread before isAwake is looked at.
            OccServiceCurrentThread();
            EXPECT_TRUE(isAwake) << first << second << which;
            EXPECT_EQ(which, node.Take({of[0], of[1]}));
        }
    }
    DeallocOccurHdlr(handler);
}

TEST_F(EventsThreadTest, TheSameValueMayBeRegisteredAgain) {
    Node node;
    const uint32_t event = Make();
    uint32_t registration = Register(event);
    DynEventRegInfo** const record = DynEventAllocRegInfo(1, 0, &registration);
    DynEventEntry& entry = (*record)->entries[0];
    // Old and new value are the same here. Letting go of the old one must not end the registration
    // that the new one needs.
    entry.previous = entry.value;
    EXPECT_EQ(0, DynEventRegister(nullptr, registration, record, 1, 0));
    Post(event, 4);
    EXPECT_EQ(4, node.Take({registration}));
    // A value that is missing ends the registration, and nothing of the caller's is kept.
    char text[] = "text";
    entry.previous = std::exchange(entry.value, nullptr);
    entry.text = text;
    EXPECT_EQ(2, DynEventRegister(nullptr, registration, record, 1, 0));
    // The entry must no longer refer to the caller's text, which goes out of scope with this test,
    // even though the call failed.
    EXPECT_NE(text, entry.text);
    EXPECT_EQ(0, Free(registration));
}

TEST_F(EventsThreadTest, ComeFromManyThreads) {
    Node node;
    uint32_t registration = Register(Make());
    const uint32_t event =
        static_cast<uint32_t>(*static_cast<uint32_t*>((*DynEventAllocRegInfo(1, 0, &registration))->entries[0].value));
    constexpr int32_t kThreads = 4, kEach = 500;
    std::vector<std::thread> threads;
    // Each thread posts a range of its own: thread 2 posts 1000 to 1499. The reader gets thread
    // and place back by division, so 1234 is number 234 of thread 2.
    for (int32_t i = 0; i < kThreads; i++)
        threads.emplace_back([event, i] {
            for (int32_t value = i * kEach; value < (i + 1) * kEach; value++)
                EXPECT_EQ(0, PostQXUserEvent(event, &value));
        });
    std::vector<int32_t> last(kThreads, -1);
    for (int32_t left = kThreads * kEach; left > 0;) {
        const int32_t value = node.Take({registration});
        // Nothing is there yet, as the threads are still posting. Only real events count towards
        // the end.
        if (value < 0) continue;
        left--;
        // Events of different threads may mix in any way, but those of one thread must keep their
        // order.
        EXPECT_LT(last[static_cast<size_t>(value / kEach)], value % kEach) << "each thread's in order";
        last[static_cast<size_t>(value / kEach)] = value % kEach;
    }
    for (std::thread& thread : threads) thread.join();
}

// A program may free a registration while another one, which shares it, looks for events there.
TEST_F(EventsThreadTest, ARegistrationMayEndWhileOthersLook) {
    const uint32_t event = Make();
    std::atomic<uint32_t> shared{0};
    std::atomic<bool> ends{false};
    std::thread other([&] {
        while (!ends) {
            // May be 0 or already freed when it is used, and the lookup then has to find nothing.
            // If it does find an event, Done is needed to let go of the queue.
            const uint32_t registration = shared;
            DynEventRegInfo** its;
            uint32_t queue = 0, type, source, flags;
            uint64_t ref;
            if (GetPendingEventRTInfo(&queue, 1, &registration, &its, &type, &source, &flags, &ref))
                FindEventQueue(queue)->Done();
        }
    });
    for (int32_t i = 0; i < 500; i++) {
        shared = Register(event);
        EXPECT_EQ(0, Post(event, i));
        EXPECT_EQ(0, Free(shared));
    }
    ends = true;
    other.join();
}

// Event structures may wait for what is sent through a notifier, also by another of its refnums.
TEST_F(EventsThreadTest, ComeFromNotifiers) {
    ASSERT_EQ(0, GetQueuesAndNotifiersService()->Acquire());
    uint32_t notifier = 0, sendersOwn = 0, registration = 0;
    const LongText text("news");
    const LStrHandle name = text.Get();
    // Both refnums are obtained under the same name and so lead to one notifier.
    for (uint32_t* const refnum : {&notifier, &sendersOwn})
        ASSERT_EQ(0, NotifierObtain(nullptr, &name, &types, static_cast<int32_t>(number), 1, nullptr, refnum, 0));
    DynEventRegInfo** const record = DynEventAllocRegInfo(1, 0, &registration);
    DynEventEntry& entry = (*record)->entries[0];
    entry.type = kUserEventCode;
    entry.source = kSourceNotifier;
    entry.parameterType = -1;
    // Here the refnum itself stands in the pointer, not its address, and no type is given.
    entry.value = reinterpret_cast<void*>(uintptr_t{notifier});
    EXPECT_EQ(0, DynEventRegister(nullptr, registration, record, 1, 0));
    EventQueue* const queue = QueueOfRegistration(registration);
    for (int32_t value : {8, 9})
        EXPECT_EQ(0, NotifierSend(nullptr, value == 8 ? notifier : sendersOwn, &value, &types,
                                  static_cast<int32_t>(number), 0));
    for (const int32_t expected : {8, 9}) {
        const EventD* const event = queue->Look(true).data;
        ASSERT_NE(nullptr, event);
        // The 9 was sent through the other refnum, but the event carries the one that was
        // registered, which is the one the receiver knows.
        EXPECT_EQ(notifier, event->ref);
        EXPECT_EQ(expected, **reinterpret_cast<int32_t* const*>(event + 1));
        queue->Done();
    }
    EXPECT_EQ(0, Free(registration));
    EXPECT_EQ(0, NotifierRelease1(nullptr, notifier, 1, nullptr, nullptr, -1, nullptr, 0));
    EXPECT_EQ(0, GetQueuesAndNotifiersService()->Release());
}

}  // namespace
