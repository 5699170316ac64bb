/*
 * Drives an element buffer directly, then queues and notifiers through their refnums, both from a
 * host (a null element) and from small programs that pause and resume. The calls that may wait
 * share one convention: 0 means the calling element now waits and its code must return,
 * kDidNotWait means the work was done at once, and other codes are failures. A resumed program
 * finds the outcome in its RelaunchData and its value, and continues at the resumeState it set
 * before the call. Programs report their end in shared counters such as gDone, which the threaded
 * tests await before they free what the programs use. Some tests start threads to provoke races;
 * others run without them and step the elements by hand, so that the order is fixed.
 */
#include <deque>
#include <string>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "Texts.h"
#include "context/ContextService.h"
#include "context/Contexts.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ElementRunner.h"
#include "execsys/Programs.h"
#include "mgcore/Strings.h"
#include "objmgr/RefnumPredicates.h"
#include "sync/ElementBuffer.h"
#include "sync/SyncObjects.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"
#include "windows/MainLoop.h"

namespace {

// For waits that have no time limit or are not expected to reach it; such a wait must be ended by
// an element, a notification or a release.
void NoTimeout(void*) {}

// Runs the same random adds and takes on the buffer and on a std::deque, which serves as the model
// for order and count.
TEST(ElementBufferTest, KeepsTheOrderWhileItGrows) {
    // A maximum of -1 sets no limit, so no Add below may be refused however long the buffer gets.
    CircularQXDataBuffer buffer(GetInt32TDR(), -1, false);
    std::deque<int32_t> expected;
    // The fixed seed and the wrapping 32-bit arithmetic give the same sequence in each run, so a
    // failure can be repeated.
    uint32_t random = 1;
    for (int32_t i = 0; i < 20000; i++) {
        random = random * 1664525 + 1013904223;
        int32_t value = i;
        // The top two bits are nonzero in about three of four rounds. Adds thus outnumber takes
        // and the buffer grows to roughly 10000 elements, while takes in between keep moving its
        // front.
        if (random >> 30) {
            const bool atBack = random >> 28 & 1;
            EXPECT_EQ(0, buffer.Add(&value, atBack, false));
            atBack ? expected.push_back(i) : expected.push_front(i);
        } else if (buffer.TakeFront(&value, false) != kErrBufferEmpty) {
            ASSERT_EQ(expected.front(), value);
            expected.pop_front();
        }
        ASSERT_EQ(static_cast<int32_t>(expected.size()), buffer.Count());
    }
    // The array handle starts with its int32 count, so values[0] is the length and the elements
    // begin at values + 1.
    UHandle all = nullptr;
    EXPECT_EQ(0, buffer.GetAll(GetInt32ArrayTDR(), &all, false));
    const auto* values = reinterpret_cast<const int32_t*>(*all);
    EXPECT_EQ(expected, std::deque<int32_t>(values + 1, values + 1 + values[0]));
    DSDisposeHandle(all);
    // Of a type that differs in nothing that matters to the bytes.
    all = nullptr;
    CircularQXDataBuffer unsignedOnes(GetUInt32TDR(), -1, false);
    uint32_t value = 7;
    EXPECT_EQ(0, unsignedOnes.Add(&value, true, false));
    EXPECT_EQ(0, unsignedOnes.GetAll(GetInt32ArrayTDR(), &all, false));
    EXPECT_EQ(7, reinterpret_cast<const int32_t*>(*all)[1]);
    DSDisposeHandle(all);
}

// Elements that are arrays themselves are handed out as an array of clusters, with one block in
// each cluster.
TEST(ElementBufferTest, ArraysComeInAClusterEach) {
    CircularQXDataBuffer blocks(GetInt32ArrayTDR(), -1, false);
    for (const int32_t number : {7, 8}) {
        Value block(GetInt32ArrayTDR());
        auto* const array = static_cast<UHandle*>(block.Data());
        ASSERT_EQ(0, SetArraySizeFromTDPtr(GetInt32ArrayTDR(), array, 1));
        // The copy overwrites the whole start of the handle: a count of 1, then the single
        // element. It needs the array to have been sized for one element first.
        const int32_t content[] = {1, number};
        std::memcpy(**array, content, sizeof content);
        EXPECT_EQ(0, blocks.Add(array, true, false));
    }
    // Builds the type of a one-dimensional array whose elements are clusters holding just the
    // given type.
    const auto arrayOf = [](const TDImpPtr& element) {
        return MakeArrayTD(1, (MakeClusterTD() << element).Canonical());
    };
    Value all(arrayOf(GetInt32ArrayTDR())), texts(arrayOf(GetStringTDR()));
    auto* const array = static_cast<UHandle*>(all.Data());
    // The call that keeps the elements must come first, because the second round still expects
    // both blocks.
    for (const bool keep : {true, false}) {
        ASSERT_EQ(0, blocks.GetAll(all.Type(), array, keep));
        EXPECT_EQ(2, *reinterpret_cast<int32_t*>(**array));
        // A cluster of one handle is as large as the handle, so stepping by one UHandle reaches
        // the second cluster; index 1 then skips the block's own count and finds the 8.
        const auto* const second = reinterpret_cast<const UHandle*>(ArrayElts(all.Type(), *array)) + 1;
        EXPECT_EQ(8, reinterpret_cast<const int32_t*>(**second)[1]);
        // Blocks of numbers don't fit clusters of strings. The same refusal is expected after the
        // round that doesn't keep the elements.
        EXPECT_EQ(42, blocks.GetAll(texts.Type(), static_cast<UHandle*>(texts.Data()), true));
    }
}

TEST(ElementBufferTest, AFullOneRefusesOrGivesAway) {
    CircularQXDataBuffer buffer(GetStringTDR(), 2, false);
    // Returns the error code followed by whatever text the caller's variable holds afterwards.
    // This shows who owns the string: "0" means the buffer took it, "115c" means error 115 with
    // "c" left to the caller, and "0a" means success with the displaced "a" given back.
    const auto add = [&buffer](const char* text, bool atBack, bool lossy) {
        LongText value(text);
        const MgErr err = buffer.Add(value.Var(), atBack, lossy);
        return std::to_string(err) + (value.Get() ? value.Str() : "");
    };
    EXPECT_EQ("0", add("a", true, false));
    EXPECT_EQ("0", add("b", true, false));
    EXPECT_EQ("115c", add("c", true, false));
    // A lossy add to a full buffer drops the element at the opposite end: adding at the back
    // pushes out the front "a", and adding at the front pushes out the back "c".
    EXPECT_EQ("0a", add("c", true, true));   // b c
    EXPECT_EQ("0c", add("d", false, true));  // d b
    UHandle all = nullptr;
    const TDImpPtr strings = MakeArrayTD(1, GetStringTDR());
    EXPECT_EQ(0, buffer.GetAll(strings, &all, true));
    EXPECT_EQ("d", StrOf((*reinterpret_cast<LStrArrayHandle>(all))->elt[0]));
    EXPECT_EQ("b", StrOf((*reinterpret_cast<LStrArrayHandle>(all))->elt[1]));
    // A refused type must leave both the buffer and the caller's handle alone: the count is still
    // 2, and the handle is freed below as the array of strings it was before.
    EXPECT_EQ(42, buffer.GetAll(GetInt32ArrayTDR(), &all, true));
    EXPECT_EQ(2, buffer.Count());
    strings.DeflateDataEx(&all, true);
}

// Holds the queue and notifier service for the length of a test, and one type map whose ids the
// calls use to name element and array types.
class SyncObjectsThreadTest : public ExecSystemThreadTest {
protected:
    SyncObjectsThreadTest() {
        EXPECT_EQ(0, GetQueuesAndNotifiersService()->Acquire());
        types.AddTD(GetInt32TDR(), 0, &number);
        types.AddTD(GetStringTDR(), 0, &text);
        types.AddTD(GetInt32ArrayTDR(), 0, &numbers);
    }
    ~SyncObjectsThreadTest() override { GetQueuesAndNotifiersService()->Release(); }
    // Obtains a refnum as a host would and checks the outcome against the expected error. When
    // that is a failure, the result is normally the initial 0 and of no use.
    uint32_t Queue(const char* name, int32_t maximum = -1, MgErr expected = 0, bool create = true) {
        const LongText nameText(name);
        // The handle still belongs to nameText, which therefore has to outlive the call.
        const LStrHandle handle = nameText.Get();
        uint32_t refnum = 0;
        EXPECT_EQ(expected, QueueObtain(nullptr, &handle, &types, static_cast<int32_t>(number), create, nullptr,
                                        &refnum, maximum, 0))
            << name;
        return refnum;
    }
    MgErr Send(uint32_t notifier, int32_t value) { return NotifierSend(nullptr, notifier, &value, &types, -1, 0); }
    uint32_t Notifier(const char* name) {
        const LongText nameText(name);
        const LStrHandle handle = nameText.Get();
        uint32_t refnum = 0;
        EXPECT_EQ(0, NotifierObtain(nullptr, &handle, &types, static_cast<int32_t>(number), 1, nullptr, &refnum, 0));
        return refnum;
    }
    static int32_t Count(uint32_t queue) {
        // Starts at -1 so that a status call that writes nothing isn't mistaken for an empty
        // queue.
        int32_t count = -1;
        QueueStatus(nullptr, queue, nullptr, nullptr, nullptr, &count, nullptr, nullptr, -1, nullptr, 0, 0);
        return count;
    }

    DSTM types;
    // Ids within types, filled in by the constructor: an int32, a string and an array of int32.
    // The last is the form in which remaining elements are handed over.
    uint32_t number = 0, text = 0, numbers = 0;
};

// Converting a queue refnum to text gives its name in the context it belongs to, and a neutral
// phrase in another one.
TEST_F(SyncObjectsThreadTest, PeopleReadItsNameInItsOwnApplication) {
    const StartTypes started;
    const AppTexts texts;
    const TDImpPtr type = MakeContainerRefnumTDW(kRefnumQueue, GetInt32TDR());
    const uint32_t queue = Queue("jobs");
    for (const auto& [context, text] :
         {std::pair(uint64_t{0}, "jobs - 0x"), {3, "refnum of another application - 0x"}}) {
        // Sets the context for the conversions in this scope; after the loop it has to be 0 again,
        // which is checked below.
        const RefnumConversionContext names(context);
        Value shown(GetStringTDR());
        EXPECT_EQ(0, type.CopyDataConvert(GetStringTDR(), &queue, shown.Data(), kConvertProbe));
        // A position of 0 means the text begins with the expected words. The digits after "0x"
        // vary, so they are left out of the comparison.
        EXPECT_EQ(0u, StrOf(shown.As<LStrHandle>()).find(text)) << StrOf(shown.As<LStrHandle>());
    }
    EXPECT_EQ(0u, GetRefnumConversionContext());
    const DebugCapture reports;
    Value shown(GetStringTDR());
    // Without kConvertProbe the same conversion is refused.
    EXPECT_EQ(kErrBadArg, type.CopyDataConvert(GetStringTDR(), &queue, shown.Data())) << "that is for people alone";
}

// Two refnums of one name lead to the same elements but have separate lifetimes, until a forced
// release ends the queue for all of them.
TEST_F(SyncObjectsThreadTest, RefnumsOfOneNameShareAQueue) {
    // The last of the three has an empty name and gets a queue of its own, which the steps on
    // "jobs" must not touch.
    const uint32_t a = Queue("jobs"), b = Queue("jobs", -1, 0, false), other = Queue("");
    EXPECT_NE(a, b);
    Queue("others", -1, kErrNoSuchName, false);
    // A maximum of 0 is refused, unlike -1, which sets no limit.
    Queue("none", 0, kErrEmptyQueue);
    const LongText name("jobs");
    const LStrHandle handle = name.Get();
    EXPECT_EQ(kErrWrongElementType,
              QueueObtain(nullptr, &handle, &types, static_cast<int32_t>(text), 1, nullptr, nullptr, -1, 0));
    int32_t value = 7;
    EXPECT_EQ(0, QueueLossyEnqueue(nullptr, a, &value, nullptr, 0));
    EXPECT_EQ(1, Count(b));
    EXPECT_EQ(0, Count(other));
    // A release with 0 gives up this refnum alone: a is refused from now on, while b still finds
    // the element.
    EXPECT_EQ(0, QueueRelease1(nullptr, a, 0, nullptr, nullptr, -1, nullptr, 0));
    EXPECT_EQ(1, QueueLossyEnqueue(nullptr, a, &value, nullptr, 0));
    EXPECT_EQ(1, Count(b));
    const uint32_t c = Queue("jobs");
    UHandle remaining = nullptr;
    LongText itsName;
    // A release with 1 ends the whole queue. It hands over the element that is left and the name,
    // and it makes c invalid although nobody released c.
    EXPECT_EQ(0, QueueRelease1(nullptr, b, 1, &remaining, &types, static_cast<int32_t>(numbers), itsName.Var(), 0));
    EXPECT_EQ("jobs", itsName.Str());
    EXPECT_EQ(7, reinterpret_cast<int32_t*>(*remaining)[1]);
    DSDisposeHandle(remaining);
    EXPECT_FALSE(IsAQueueRefnum(0, c));
    EXPECT_EQ(1, CallIsARefnumFunction(kRefnumQueue, 0, other, 0));
    EXPECT_EQ(0, CallIsARefnumFunction(kRefnumNotifier, 0, other, 0));
    // The name went with the queue, so a lookup that may not create finds nothing.
    Queue("jobs", -1, kErrNoSuchName, false);
}

// Names belong to an application context: a host shares them with a program in the main context,
// but not with one whose VI lives elsewhere.
TEST_F(SyncObjectsThreadTest, HostsShareThemWithTheVIsOfTheApplication) {
    ASSERT_EQ(0, GetMainLoopService()->Acquire());
    ASSERT_EQ(0, GetContextService()->Acquire());
    // This code isn't run here. The programs are needed for their topQE, from which the calls
    // learn the VI and its context.
    const RunProc code = [](DSHeader*, QE*, int64_t) -> int64_t { return 0; };
    Program ofApplication({code}), ofOther({code});
    const TestContext other;
    // Both VIs have the same name, so the context is the one thing that can make the lookups
    // differ.
    ofApplication->vi = NewTestVI("A.vi", GetMainContextNumber());
    ofOther->vi = NewTestVI("A.vi", other);
    const LongText name("jobs");
    const LStrHandle handle = name.Get();
    const uint32_t queue = Queue("jobs"), notifier = Notifier("jobs");
    // Passes 0 for create, so a queue unknown in the program's context is reported instead of
    // being made there.
    const auto find = [&](const Program& program, uint32_t* refnum) {
        return QueueObtain(&program->topQE, &handle, &types, static_cast<int32_t>(number), 0, nullptr, refnum, -1, 0);
    };
    uint32_t its = 0;
    EXPECT_EQ(kErrNoSuchName, find(ofOther, &its));
    EXPECT_EQ(0, find(ofApplication, &its));
    int32_t value = 7;
    EXPECT_EQ(0, QueueLossyEnqueue(&ofApplication->topQE, its, &value, nullptr, 0));
    EXPECT_EQ(1, Count(queue));
    EXPECT_EQ(0, NotifierSend(&ofApplication->topQE, notifier, &value, &types, -1, 0)) << "it got the refnum";
    EXPECT_EQ(0, QueueRelease1(nullptr, its, 1, nullptr, nullptr, -1, nullptr, 0));
    // The VIs refer to contexts, so they go before the context service is released.
    for (const Program* program : {&ofApplication, &ofOther}) DisposeInstrument(*(*program)->vi);
    GetContextService()->Release();
    GetMainLoopService()->Release();
}

// They have no clump that could pause.
TEST_F(SyncObjectsThreadTest, HostsDoNotWait) {
    const uint32_t queue = Queue("", 1), notifier = Notifier("");
    RelaunchData record = {};
    int32_t value = 7;
    uint32_t seen = 0;
    EXPECT_EQ(0, InitRelaunchData(&record, nullptr, queue, 0, NoTimeout, nullptr, 0, 0));
    // The time limit of -1 would pause a program without end; a host gets the error at once.
    EXPECT_EQ(kErrNothingThere, QueueDequeue(nullptr, queue, &value, -1, &record, 0));
    // The queue has room for one element: the first call succeeds without waiting, and the second
    // finds it full and reports that instead of pausing.
    EXPECT_EQ(kDidNotWait, QueueEnqueue(nullptr, queue, 2, &value, -1, &record));
    EXPECT_EQ(kErrBufferFull, QueueEnqueue(nullptr, queue, 2, &value, -1, &record));
    EXPECT_EQ(kErrNothingThere, NotifierWait(nullptr, notifier, &value, -1, &record, 1, 0, &seen));
    EXPECT_EQ(kErrNothingThere,
              NotifierWaitMany(nullptr, &notifier, 1, -1, nullptr, -1, nullptr, &record, 0, &seen, nullptr, nullptr));
    EXPECT_EQ(0, UninitRelaunchData(&record));
}

// As when memory is full.
TEST_F(SyncObjectsThreadTest, ElementsThatReleaseCannotHandOverStay) {
    const uint32_t mine = Queue("results"), others = Queue("results");
    int32_t value = 7;
    EXPECT_EQ(0, QueueLossyEnqueue(nullptr, others, &value, nullptr, 0));
    UHandle remaining = nullptr;
    // The 42 comes from asking for a string where an array of int32 is needed.
    EXPECT_EQ(42, QueueRelease1(nullptr, mine, 1, &remaining, &types, static_cast<int32_t>(text), nullptr, 0));
    EXPECT_FALSE(IsAQueueRefnum(0, others));
    EXPECT_EQ(1, Count(mine));
    // With the right type the elements come out. No force is needed now, since this is the last
    // refnum and the queue ends with it.
    EXPECT_EQ(0, QueueRelease1(nullptr, mine, 0, &remaining, &types, static_cast<int32_t>(numbers), nullptr, 0));
    EXPECT_EQ(7, reinterpret_cast<int32_t*>(*remaining)[1]);
    DSDisposeHandle(remaining);
    EXPECT_FALSE(IsAQueueRefnum(0, mine));
    Queue("results", -1, kErrNoSuchName, false);
}

// Numbers go through a small queue from several clumps to several others.
struct Worker {
    Program program;
    // Lives in the Worker because a waiting program is reached through it long after the call that
    // began the wait has returned.
    RelaunchData record = {};
    // InitRelaunchData gets the address of value, so whoever ends a wait can write the element
    // straight into it. For Produce, left is both the countdown and the next number to send.
    int32_t value = 0, left = 0;
    uint32_t refnum;

    // Finds the Worker by the pointer its constructor stored in the program. A Worker must
    // therefore stay at its address, which is why the vectors below hold unique_ptrs.
    static Worker* Of(const QE* element) { return *reinterpret_cast<Worker**>(&element->owner->infoPtr4); }
    Worker(RunProc code, uint32_t refnum, int32_t left, OccurProc timeout, uint32_t clumps = 0)
        : program({code}, 1, 1, clumps), left(left), refnum(refnum) {
        program->infoPtr4 = this;
        EXPECT_EQ(0, InitRelaunchData(&record, &program->topQE, refnum, 0, timeout, &value, 0, 0));
    }
    ~Worker() { UninitRelaunchData(&record); }

    // Sends left, left - 1 and so on down to 1; a start of 3 sends 3, 2, 1. The count goes down
    // after the call, so a number that met a full queue is offered again on resumption.
    static int64_t Produce(DSHeader*, QE* element, int64_t) {
        Worker* const me = Of(element);
        while (me->left) {
            me->value = me->left;
            const MgErr err = QueueEnqueue(element, me->refnum, 2, &me->value, -1, &me->record);
            if (!err) return 0;  // there was no room; it tries again
            EXPECT_EQ(kDidNotWait, err);
            me->left--;
        }
        gDone++;
        return 0;
    }
    static std::atomic<int64_t> sum;
    // Adds up what it receives until the queue is released. An element reaches it in two ways:
    // written into value while it waited (state 2), or taken at once (kDidNotWait). Both lead to
    // the same summing step, the first through the loop's initial condition and the second through
    // its increment.
    static int64_t Consume(DSHeader*, QE* element, int64_t state) {
        constexpr int64_t kServed = 2;
        Worker* const me = Of(element);
        for (bool isThere = state == kServed;; isThere = true) {
            if (isThere) {
                // When a release ended the wait, value holds no new element and must not be added.
                if (me->record.isReleased) {
                    gDone++;
                    return 0;
                }
                sum += me->value;
            }
            // Set before the call, because another thread may resume this element as soon as it
            // waits, even before QueueDequeue has returned here.
            element->resumeState = kServed;
            const MgErr err = QueueDequeue(element, me->refnum, &me->value, -1, &me->record, 0);
            if (!err) return 0;
            if (err != kDidNotWait) {  // released meanwhile
                gDone++;
                return 0;
            }
        }
    }
};
std::atomic<int64_t> Worker::sum;

// Eight producers and five consumers share a queue of three places, so both sides often have to
// wait. The sum shows whether a number was lost or counted twice.
TEST_F(SyncObjectsThreadTest, NoElementIsLostBetweenThreads) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    constexpr int32_t kProducers = 8, kConsumers = 5, kEach = 2000;
    const uint32_t queue = Queue("", 3);
    Worker::sum = 0;
    std::vector<std::unique_ptr<Worker>> workers;
    for (int32_t i = 0; i < kConsumers + kProducers; i++) {
        workers.push_back(
            std::make_unique<Worker>(i < kConsumers ? Worker::Consume : Worker::Produce, queue, kEach, NoTimeout));
        EnQRunQ(&workers.back()->program->topQE);
    }
    // The order matters: the producers must be done and the queue drained before the release, or
    // elements still in it would go with it. The release is also what makes the consumers finish.
    WaitFor(kProducers);
    while (Count(queue)) ThSleep(1);
    EXPECT_EQ(0, QueueRelease1(nullptr, queue, 0, nullptr, nullptr, -1, nullptr, 0));
    WaitFor(kProducers + kConsumers);
    // Each producer contributes 2000 * 2001 / 2 = 2001000, so eight of them give 16008000.
    EXPECT_EQ(int64_t{kProducers} * kEach * (kEach + 1) / 2, Worker::sum);
    FinishExec();
}

// Programs that send numbered elements, or take them.
struct Numbered : Worker {
    static constexpr int32_t kSenders = 6, kEach = 1000;
    // For each element: how often it arrived, or its sender heard that it didn't.
    static inline std::atomic<int32_t> fates[kSenders * kEach], sent, disorder;
    const int32_t end, timeoutMs;
    int32_t last[kSenders] = {};  // of each sender

    Numbered(RunProc code, uint32_t refnum, int32_t first, OccurProc timeout, int32_t timeoutMs)
        : Worker(code, refnum, first, timeout, 1), end(first + kEach), timeoutMs(timeoutMs) {
        // Comes last in the constructor, since a thread may start the program at once and needs
        // all members in place.
        EnQRunQ(program.Clump(0));
    }
    void Abort() {
        // When RemQEVIEntry returns the program, its queueMutex is held and has to be released
        // here; when it returns none, there is nothing to release.
        if (RemQEVIEntry(nullptr, reinterpret_cast<VIEntry*>(&program->entryMutex)))
            ThMutexRelease(program->queueMutex);
    }
    // Common start of both codes. The first run registers a cleanup that fires the record's
    // handler, so that aborting the clump ends a wait as running out of time does. Later runs come
    // in with state 2.
    static Numbered* Begin(QE* element, int64_t state) {
        auto* const me = static_cast<Numbered*>(Of(element));
        if (state == 1)
            RTSetCleanupProc([](void* record) { FireOccurHdlr(static_cast<RelaunchData*>(record)->handler); },
                             &me->record, kCleanOnClumpAbort);
        element->resumeState = 2;
        return me;
    }
    static int64_t Send(DSHeader*, QE* element, int64_t state) {
        Numbered* const me = Begin(element, state);
        // The wait ended without the element being accepted, so the sender counts it as heard and
        // goes on to the next number. If there is data, the wait ended because of room, and the
        // loop offers the same number again.
        if (state == 2 && me->record.hasNoData) fates[me->left++]++;
        for (; me->left < me->end; me->left++) {
            me->value = me->left;
            const MgErr err = QueueEnqueue(element, me->refnum, 2, &me->value, me->timeoutMs, &me->record);
            if (!err) return 0;
            // An accepted element adds nothing here, as its arrival will count it; other results
            // mean that the sender heard of the failure.
            fates[me->left] += err != kDidNotWait;
        }
        sent++;
        return 0;
    }
    // Numbers of one sender must rise for each receiver. If 1003 arrives after 1005, last[1] is
    // 1005 and disorder goes up by one. Each receiver brings its own array, as arrivals at
    // different receivers have no order between them.
    static void Arrive(int32_t number, int32_t* last) {
        fates[number]++;
        disorder += number < std::exchange(last[number / kEach], number);
    }
    static int64_t Take(DSHeader*, QE* element, int64_t state) {
        Numbered* const me = Begin(element, state);
        // A wait that ended with an element is treated like a call that got one at once, so the
        // loop counts the value first. In other cases the 0 skips the counting and leads straight
        // to QueueDequeue.
        MgErr err = state == 2 && !me->record.hasNoData ? MgErr{kDidNotWait} : MgErr{kErrNone};
        do {
            if (err) Arrive(me->value, me->last);
            // Looked at after the counting, so an element that was handed over just before the
            // abort is still accounted for.
            if (element->rAction) break;
            err = QueueDequeue(element, me->refnum, &me->value, me->timeoutMs, &me->record, 0);
            if (!err) return 0;
        } while (err == kDidNotWait);
        gDone++;
        return 0;
    }
};

// Repeats the same traffic with a different disturbance each time, and demands that each of the
// 6000 numbers either arrives exactly once or is reported to its sender.
TEST_F(SyncObjectsThreadTest, EachElementArrivesOnceOrItsSenderHears) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    ASSERT_EQ(0, InitCleanupProcManager());
    const OccurProc endRead = [](void* record) { QueueTimeoutRead(static_cast<RelaunchData*>(record)); };
    const OccurProc endWrite = [](void* record) { QueueTimeoutWrite(static_cast<RelaunchData*>(record)); };
    const auto type = static_cast<int32_t>(numbers);
    for (const std::string_view meanwhile :
         {"time is over", "a host takes some", "somebody takes all", "takers are aborted", "senders are aborted",
          "a refnum goes", "the queue goes"}) {
        gDone = Numbered::sent = Numbered::disorder = 0;
        for (auto& fate : Numbered::fates) fate = 0;
        // Two refnums of one queue with three places; takers and senders are spread over both, so
        // that one refnum can go while the other stays in use.
        const uint32_t queue = Queue("jobs", 3), other = Queue("jobs", 3);
        const int32_t timeoutMs = meanwhile == "time is over" ? 0 : -1;
        std::vector<std::unique_ptr<Numbered>> takers, senders;
        const auto take = [&](uint32_t refnum) {
            takers.push_back(std::make_unique<Numbered>(Numbered::Take, refnum, 0, endRead, timeoutMs));
        };
        for (const uint32_t refnum : {queue, other, queue}) take(refnum);
        for (int32_t i = 0; i < Numbered::kSenders; i++)
            senders.push_back(std::make_unique<Numbered>(Numbered::Send, i % 2 ? queue : other, i * Numbered::kEach,
                                                         endWrite, timeoutMs));
        int32_t last[Numbered::kSenders] = {}, value;
        UHandle all = nullptr;
        // Counts what a flush or release handed over, then frees it. The handle is used again in
        // later rounds, so this has to happen before the next call fills it.
        const auto arrive = [&] {
            const auto* const its = all ? reinterpret_cast<const int32_t*>(*all) : nullptr;
            for (int32_t i = 0; its && i < its[0]; i++) Numbered::Arrive(its[i + 1], last);
            DSDisposeHandleVar(&all);
        };
        // Goes on until all senders are finished. The limit of 20000 rounds, with a pause of 1 ms
        // in each, keeps a lost wake-up from hanging the test.
        for (size_t round = 0; Numbered::sent < Numbered::kSenders && round < 20000; round++, ThSleep(1)) {
            RelaunchData record = {};
            if (meanwhile == "a host takes some") {
                if (QueueDequeue(nullptr, other, &value, -1, &record, 0) == kDidNotWait) Numbered::Arrive(value, last);
            } else if (meanwhile == "somebody takes all") {
                QueueFlush(nullptr, other, &types, type, &all, 0);
            } else if (meanwhile == "takers are aborted") {
                // Adds a taker before the oldest is aborted, so three remain to keep the senders
                // going: in round 0 a fourth joins and number 0 is told to stop.
                take(queue);
                takers[round]->Abort();
            } else if (meanwhile == "senders are aborted" && round < 3) {
                senders[round]->Abort();
            } else if (meanwhile == "a refnum goes" && round == 2) {
                // Without force the queue lives on through the other refnum; programs that use
                // this one have to end with an error.
                QueueRelease1(nullptr, other, 0, nullptr, nullptr, -1, nullptr, 0);
            } else if (meanwhile == "the queue goes" && round == 2) {
                // With force both refnums go. The elements still in the queue land in all and are
                // counted by arrive below.
                QueueRelease1(nullptr, other, 1, &all, &types, type, nullptr, 0);
            }
            arrive();
        }
        // Collects what is still queued and ends the takers that wait. They must all be finished
        // before the fates are compared and the programs are destroyed.
        QueueRelease1(nullptr, queue, 1, &all, &types, type, nullptr, 0);
        arrive();
        WaitFor(static_cast<int32_t>(takers.size()));
        EXPECT_EQ(std::size(Numbered::fates), std::count(std::begin(Numbered::fates), std::end(Numbered::fates), 1))
            << meanwhile;
        EXPECT_EQ(0, Numbered::disorder) << meanwhile;
    }
    FinishExec();
    DisposeCleanupProcManager();
}

// A wait of 20 ms ends with hasNoData set and isReleased clear, which tells running out of time
// from the end of the queue.
TEST_F(SyncObjectsThreadTest, WaitsEndWithTheirTime) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    const RunProc code = [](DSHeader*, QE* element, int64_t state) -> int64_t {
        Worker* const me = Worker::Of(element);
        element->resumeState = 2;
        // The expected 0 of a wait that has begun also serves as the return value of the code.
        if (state == 1) return QueueDequeue(element, me->refnum, &me->value, 20, &me->record, 0);
        EXPECT_EQ(1u, me->record.hasNoData);
        EXPECT_EQ(0u, me->record.isReleased);
        EXPECT_EQ(kErrNothingThere, QueueFetchNoWait(element, me->refnum, &me->value, 0, &me->record, 0));
        gDone++;
        return 0;
    };
    const uint32_t queue = Queue("");
    // The time-out procedure has to match the kind of wait: QueueTimeoutRead for a dequeue here,
    // NotifierTimeout for the notifiers below.
    Worker worker(code, queue, 0, [](void* record) { QueueTimeoutRead(static_cast<RelaunchData*>(record)); });
    EnQRunQ(&worker.program->topQE);
    WaitFor(1);
    // For none of no notifiers, too.
    const RunProc forNone = [](DSHeader*, QE* element, int64_t state) -> int64_t {
        Worker* const me = Worker::Of(element);
        // Static because the wait goes on after this function has returned, when a local variable
        // would be gone.
        static uint32_t seen;
        element->resumeState = 2;
        if (state == 1)
            return NotifierWaitMany(element, nullptr, 0, 20, nullptr, -1, nullptr, &me->record, 0, &seen, nullptr,
                                    nullptr);
        EXPECT_EQ(1u, me->record.hasNoData);
        gDone++;
        return 0;
    };
    Worker other(forNone, 0, 0, [](void* record) { NotifierTimeout(static_cast<RelaunchData*>(record)); });
    EnQRunQ(&other.program->topQE);
    WaitFor(2);
    FinishExec();
}

// What counts as new depends on the caller's seen counter. The steps share one counter and so
// build on each other.
TEST_F(SyncObjectsThreadTest, ANotificationIsSeenOnce) {
    const uint32_t a = Notifier("a"), b = Notifier("b");
    RelaunchData record = {};
    Program program({[](DSHeader*, QE*, int64_t) -> int64_t { return 0; }});
    InitRelaunchData(&record, &program->topQE, a, 1, NoTimeout, nullptr, 0, 0);
    int32_t value = 0;
    uint32_t seen = 0;
    const auto wait = [&](uint32_t notifier, bool ignorePrevious = false) {
        return NotifierWaitNoWait(nullptr, notifier, &value, 0, &record, 1, ignorePrevious, &seen);
    };
    EXPECT_EQ(kErrNothingThere, wait(a));
    Send(a, 1);
    Send(a, 2);
    // Ignoring what was sent before gives nothing, though 1 and 2 have been sent; the 3 that
    // follows is then new.
    EXPECT_EQ(kErrNothingThere, wait(a, true));
    Send(a, 3);
    EXPECT_EQ(kDidNotWait, wait(a));
    EXPECT_EQ(3, value);
    EXPECT_EQ(kErrNothingThere, wait(a));
    EXPECT_EQ(0, NotifierCancel(nullptr, a, &types, static_cast<int32_t>(number), &value, 0));
    // Setting the counter back would make a stored notification count as new again. That nothing
    // is found shows that the cancel removed it.
    seen = 0;
    EXPECT_EQ(kErrNothingThere, wait(a));

    // Of several, those that are new.
    const uint32_t both[] = {a, b, 0};
    UHandle notifications = nullptr;
    CountedCookieHandle refnums = nullptr;
    const auto waitMany = [&](int32_t count) {
        return NotifierWaitMany(nullptr, both, count, 0, &types, static_cast<int32_t>(numbers), &notifications, &record,
                                0, &seen, nullptr, &refnums);
    };
    EXPECT_EQ(kErrNothingThere, waitMany(2));
    ASSERT_TRUE(refnums) << "the program puts the refnum there that ends its wait";
    EXPECT_EQ(0, (*refnums)->cnt);
    Send(b, 4);
    Send(a, 5);
    EXPECT_EQ(kDidNotWait, waitMany(2));
    const auto* values = reinterpret_cast<const int32_t*>(*notifications);
    // The array holds its count and then the values in the order of the refnums, not of sending: b
    // sent 4 before a sent 5, yet the 5 comes first.
    EXPECT_EQ((std::vector<int32_t>{2, 5, 4}), std::vector<int32_t>(values, values + 3));
    EXPECT_EQ(b, (*refnums)->cookies[1]);
    EXPECT_EQ(kErrNothingThere, waitMany(1));
    EXPECT_EQ(1, (*refnums)->cnt) << "there is no room for both any more";
    // An invalid refnum among the three makes the call fail, and the list of refnums then names
    // it: one entry, 0.
    EXPECT_EQ(1, waitMany(3));
    EXPECT_EQ(1, (*refnums)->cnt);
    EXPECT_EQ(0u, (*refnums)->cookies[0]);
    DSDisposeHandle(notifications);
    DSDisposeHandle(reinterpret_cast<UHandle>(refnums));

    SeqCountMap* map = nullptr;
    // The history keeps its own record of what was seen, apart from the counter used above. The 4
    // is therefore new to the empty map, once.
    EXPECT_EQ(kDidNotWait, NotifierWaitWithHist(nullptr, b, &value, 0, &record, 1, 0, &map));
    EXPECT_EQ(4, value);
    EXPECT_EQ(kErrNothingThere, NotifierWaitWithHistNoWait(nullptr, b, &value, 0, &record, 1, 0, &map));
    UninitSeqCountMap(&map);
    EXPECT_EQ(nullptr, map);
    UninitRelaunchData(&record);
}

// A program waits for two notifiers; a send to the second must wake it and also take it off the
// first.
TEST_F(SyncObjectsThreadTest, ASendWakesWhoWaitsForSeveral) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    // The code is a plain function without captures and the wait outlives its first run, so what
    // both need is static. The values are set anew here because statics keep them between runs.
    static uint32_t refnums[2];
    refnums[0] = Notifier("");
    refnums[1] = Notifier("");
    static uint32_t seen;
    seen = 0;
    static CountedCookieHandle list;
    // Room for the count and two refnums, 4 bytes each. The struct is initialised with the first
    // refnum, and the second is stored behind it.
    list = reinterpret_cast<CountedCookieHandle>(DSNewHandle(12));
    **list = {2, {refnums[0]}};
    (*list)->cookies[1] = refnums[1];
    const RunProc code = [](DSHeader*, QE* element, int64_t state) -> int64_t {
        Worker* const me = Worker::Of(element);
        element->resumeState = 2;
        if (state == 1)
            return NotifierWaitMany(element, refnums, 2, -1, nullptr, -1, nullptr, &me->record, 0, &seen, &list,
                                    nullptr);
        EXPECT_EQ(refnums[1], me->record.refnum);
        // No array for notifications was passed, so the value arrives where InitRelaunchData was
        // told to put it.
        EXPECT_EQ(9, me->value);
        int32_t waiting;
        EXPECT_EQ(0, NotifierStatus(nullptr, refnums[0], nullptr, &waiting, nullptr, -1, nullptr, 0));
        EXPECT_EQ(0, waiting);
        EXPECT_EQ(0, NotifierSpecialTimeoutForMultiple(refnums[0], me->record.occurrence));
        gDone++;
        return 0;
    };
    Worker worker(code, 0, 0, NoTimeout);
    EnQRunQ(&worker.program->topQE);
    // The send has to come after the wait has begun; otherwise the notification would already be
    // there and the program would not pause at all.
    for (int32_t waiting = 0; !waiting; ThSleep(1))
        NotifierStatus(nullptr, refnums[0], nullptr, &waiting, nullptr, -1, nullptr, 0);
    Send(refnums[1], 9);
    WaitFor(1);
    FinishExec();
    DSDisposeHandle(reinterpret_cast<UHandle>(list));
}

// A consumer that is served by a producer directly leaves room for the next one. Who only asks doesn't: a producer that
// is woken in vain would lose its turn to the next.
TEST_F(SyncObjectsThreadTest, ProducersDoNotWaitWhileThereIsRoom) {
    // With no threads, elements run just when RunElements is called, which makes the order of
    // wake-ups exact.
    Start("execThreadsPerQueue=0\n");
    const uint32_t queue = Queue("", 1);
    int32_t value = 0;
    {
        EXPECT_EQ(0, QueueLossyEnqueue(nullptr, queue, &value, nullptr, 0));
        Worker first(Worker::Produce, queue, 1, NoTimeout), second(Worker::Produce, queue, 2, NoTimeout),
            third(Worker::Produce, queue, 3, NoTimeout);
        for (const Worker* worker : {&first, &second, &third}) EnQRunQ(&worker->program->topQE);
        RunElements(GetCurrentEContext(), false);
        RelaunchData record = {};
        // The producers send 1, then 2 1, then 3 2 1, behind the 0 already queued. One that has
        // more to send lines up again at the end: first sends 1, second 2, third 3, second 1,
        // third 2, third 1.
        for (const int32_t expected : {0, 1, 2, 3, 1, 2, 1}) {
            EXPECT_EQ(kDidNotWait, QueueDequeue(nullptr, queue, &value, -1, &record, 0));
            EXPECT_EQ(expected, value);
            // Asks again before the woken producer has run, and finds nothing.
            EXPECT_EQ(kErrNothingThere, QueueDequeue(nullptr, queue, &value, -1, &record, 0));
            RunElements(GetCurrentEContext(), false);
        }
        gDone = value = 0;
    }
    Worker::sum = 0;
    EXPECT_EQ(0, QueueLossyEnqueue(nullptr, queue, &value, nullptr, 0));
    Worker a(Worker::Produce, queue, 1, NoTimeout), b(Worker::Produce, queue, 1, NoTimeout),
        c(Worker::Produce, queue, 1, NoTimeout), consumer(Worker::Consume, queue, 0, NoTimeout);
    for (const Worker* worker : {&a, &b, &c, &consumer}) EnQRunQ(&worker->program->topQE);
    // Woken to make use of the room, but its program ends instead.
    a.left = 0;
    // With left at 0, a ends without sending. b and c each bring a 1 to the consumer, which also
    // took the 0, so the sum is 2 and three programs are done while the consumer waits.
    RunElements(GetCurrentEContext(), false);
    EXPECT_EQ(3, gDone);
    EXPECT_EQ(2, Worker::sum);
    EXPECT_EQ(0, QueueRelease1(nullptr, queue, 0, nullptr, nullptr, -1, nullptr, 0));
    RunElements(GetCurrentEContext(), false);
    EXPECT_EQ(4, gDone);
}

// Looking at an element without taking it frees no place, so it must not disturb the line of
// waiting producers.
TEST_F(SyncObjectsThreadTest, WhoOnlyLooksLeavesWaitingProducersInOrder) {
    Start("execThreadsPerQueue=0\n");
    const uint32_t queue = Queue("", 1);
    int32_t value = 7;
    EXPECT_EQ(0, QueueLossyEnqueue(nullptr, queue, &value, nullptr, 0));
    Worker first(Worker::Produce, queue, 1, NoTimeout), second(Worker::Produce, queue, 2, NoTimeout);
    for (const Worker* worker : {&first, &second}) EnQRunQ(&worker->program->topQE);
    RunElements(GetCurrentEContext(), false);
    RelaunchData record = {};
    for (const int32_t expected : {7, 1, 2}) {
        // First looks, then takes. If the look woke the first producer in vain, that one would
        // line up behind the second, and 2 would come before 1.
        for (const int32_t looks : {1, 0}) {
            EXPECT_EQ(kDidNotWait, QueueFetchNoWait(nullptr, queue, &value, 0, &record, looks));
            EXPECT_EQ(expected, value);
            RunElements(GetCurrentEContext(), false);
        }
    }
}

// Sends to either notifier and time-outs come at once; each wait ends once, and the clump runs on one thread at a time.
struct Double {
    static uint32_t refnums[2];
    static CountedCookieHandle list;
    static uint32_t seen;
    // How many threads are in the guarded part of Run; it must be 1 right after the increment.
    static std::atomic<int32_t> inside;
    static constexpr int64_t kRounds = 3000;

    // state is the number of the round. It goes up by one whether the wait ended at once (the
    // loop) or later (resumeState), so the run ends at exactly kRounds.
    static int64_t Run(DSHeader*, QE* element, int64_t state) {
        Worker* const me = Worker::Of(element);
        for (;; state++) {
            EXPECT_EQ(1, ++inside);
            if (state > 1)
                for (const uint32_t refnum : refnums) NotifierSpecialTimeoutForMultiple(refnum, me->record.occurrence);
            // Has to come before the wait, for once that begins, another thread may already run
            // this code again.
            inside--;
            if (state == kRounds) {
                gDone++;
                return 0;
            }
            element->resumeState = state + 1;
            // The time limit alternates between 0 and 1 ms, so that time-outs fall together with
            // the sends of the other two programs.
            const MgErr err = NotifierWaitMany(element, refnums, 2, static_cast<int32_t>(state % 2), nullptr, -1,
                                               nullptr, &me->record, 1, &seen, &list, nullptr);
            if (!err) return 0;
            EXPECT_EQ(kDidNotWait, err);
        }
    }
};
uint32_t Double::refnums[2], Double::seen;
CountedCookieHandle Double::list;
std::atomic<int32_t> Double::inside;

TEST_F(SyncObjectsThreadTest, AWaitForSeveralEndsOnce) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    Double::list = reinterpret_cast<CountedCookieHandle>(DSNewHandle(12));
    (*Double::list)->cnt = 2;
    Double::seen = 0;
    for (int32_t i = 0; i < 2; i++) (*Double::list)->cookies[i] = Double::refnums[i] = Notifier("");
    // Sends without pause until the waiting program has counted itself in gDone, then counts
    // itself too; hence the three that are awaited below.
    const RunProc sends = [](DSHeader*, QE* element, int64_t) -> int64_t {
        int32_t value = 1;
        while (!gDone) NotifierSend(element, Worker::Of(element)->refnum, &value, nullptr, -1, 0);
        gDone++;
        return 0;
    };
    Worker waits(Double::Run, 0, 0, [](void* record) { NotifierTimeout(static_cast<RelaunchData*>(record)); });
    Worker a(sends, Double::refnums[0], 0, NoTimeout), b(sends, Double::refnums[1], 0, NoTimeout);
    for (const Worker* worker : {&waits, &a, &b}) EnQRunQ(&worker->program->topQE);
    WaitFor(3);
    FinishExec();
    DSDisposeHandle(reinterpret_cast<UHandle>(Double::list));
}

// An element must pass over a waiting program that is being aborted and go to the next one in
// line.
TEST_F(SyncObjectsThreadTest, AnAbortedProgramGetsNoElement) {
    Start("execThreadsPerQueue=0\n");
    const uint32_t queue = Queue("");
    Worker::sum = 0;
    Worker aborted(Worker::Consume, queue, 0, NoTimeout), next(Worker::Consume, queue, 0, NoTimeout);
    EnQRunQ(&aborted.program->topQE);
    EnQRunQ(&next.program->topQE);
    RunElements(GetCurrentEContext(), false);
    // Marks the element as aborted by hand while it still stands first in line.
    aborted.program->topQE.rAction = 1;
    aborted.program->topQE.resumeState = 3;  // it would look at the record; here it only ends
    int32_t value = 5;
    EXPECT_EQ(0, QueueLossyEnqueue(nullptr, queue, &value, nullptr, 0));
    // The element is in place before next has run again: the enqueue itself wrote it there.
    EXPECT_EQ(5, next.value);
    EXPECT_EQ(0, aborted.value);
    EXPECT_EQ(1u, aborted.record.hasNoData);
    EXPECT_EQ(0, QueueRelease1(nullptr, queue, 0, nullptr, nullptr, -1, nullptr, 0));
    RunElements(GetCurrentEContext(), false);
    // After the release, next adds its 5 and then fails to get another, while aborted fails at its
    // first call; so both end.
    EXPECT_EQ(2, gDone);
}

// However the abort and the beginning of the wait fall together, the wait ends.
TEST_F(SyncObjectsThreadTest, AnAbortEndsWaits) {
    Start();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    ASSERT_EQ(0, InitCleanupProcManager());
    const RunProc code = [](DSHeader*, QE* element, int64_t state) -> int64_t {
        Worker* const me = Worker::Of(element);
        element->resumeState = 2;
        if (state == 1) {
            // Registered before the wait begins, so that an abort during the wait finds a way to
            // end it.
            RTSetCleanupProc([](void* record) { FireOccurHdlr(static_cast<RelaunchData*>(record)->handler); },
                             &me->record, kCleanOnClumpAbort);
            return QueueDequeue(element, me->refnum, &me->value, -1, &me->record, 0);
        }
        EXPECT_EQ(1u, me->record.hasNoData);
        gDone++;
        return 0;
    };
    const uint32_t queue = Queue("");
    for (int32_t i = 1; i <= 200 && !HasFailure(); i++) {
        Worker worker(
            code, queue, 0, [](void* record) { QueueTimeoutRead(static_cast<RelaunchData*>(record)); }, 1);
        QE* const clump = worker.program.Clump(0);
        // The record was set up with the program's topQE, but here it is the clump that runs and
        // waits.
        worker.record.clump = clump;
        EnQRunQ(clump);
        const std::atomic<int32_t> none{0};
        // Delays the abort by 0 to 24500 turns, as 7 % 50 * 500 = 3500, so that it falls before,
        // during or after the start of the wait. Reading the atomic keeps the loop from being
        // optimised away.
        for (int32_t spin = i % 50 * 500; spin > none; spin--) continue;
        auto* const entry = reinterpret_cast<VIEntry*>(&worker.program->entryMutex);
        // Returns the program with its queueMutex held, which the next line gives back.
        EXPECT_EQ(worker.program.Get(), RemQEVIEntry(nullptr, entry));
        ThMutexRelease(worker.program->queueMutex);
        // One more program must end in each round, and it must do so before its Worker goes out of
        // scope.
        WaitFor(i);
    }
    FinishExec();
    DisposeCleanupProcManager();
}

}  // namespace
