/*
 * Checks references by which programs share a value: internal ones, into which a value is moved,
 * and external ones, which describe memory that belongs to somebody else. A program fills a record
 * with the references it wants and locks them together. Lock answers 1 if the program may go on;
 * on 0 the program is in a queue, is run again later and must then call Lock once more, or cancel.
 * Deletion, cleanup and the creation of external references also depend on which element the
 * calling thread runs, which the fixture's Run sets. A deleted value stays until those who still
 * use it are done.
 */
#include "sync/DataValueReferences.h"

#include <cstring>

#include "DebugCapture.h"
#include "Texts.h"
#include "execsys/CleanupProcs.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/Programs.h"
#include "mgcore/Settings.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TestClasses.h"
#include "typedesc/DSTM.h"
#include "vi/VIKinds.h"

namespace {

// What a program locks at a time: up to four references to numbers, each with an output.
class Locks {
public:
    // The record and its elements point into this object, so it must stay where it was made.
    // Element i always belongs to outputs[i], own[i] and errors[i].
    Locks(std::vector<uint32_t> refnums, uint32_t type, uint8_t referenceType = kInternalReference) {
        m_record->count = static_cast<int32_t>(refnums.size());
        for (size_t i = 0; i < refnums.size(); i++) {
            DVRLockElement& element = m_record->elements[i];
            element.refnum = refnums[i];
            element.output = &outputs[i];
            element.ownData = &own[i];
            element.error = &errors[i];
            element.type = type;
            element.referenceType = referenceType;
        }
    }
    // To be called before Lock, which reads the flag from each element. It returns the object so
    // that both can be written in one expression.
    Locks& ReadOnly() {
        for (int32_t i = 0; i < m_record->count; i++) m_record->elements[i].state |= DVRLockElement::kReadOnly;
        return *this;
    }
    ~Locks() {
        // An element that failed may have got a text in its error cluster, which belongs to
        // whoever owns the record.
        for (ErrorCluster& error : errors) DSDisposeHandleVar(reinterpret_cast<UHandle*>(&error.source));
    }
    DVRLockRecord* operator->() const { return m_record; }
    uint32_t Lock(QE* clump) { return DataValueReferenceLock(m_record, clump, &error, 0); }
    void Unlock(QE* clump) { DataValueReferenceUnlock(m_record, clump); }
    void Cancel(QE* clump) { DataValueReferenceCancelLock(m_record, clump); }
    int32_t& Number(size_t i) { return *static_cast<int32_t*>(outputs[i]); }
    DVRLockRecord* Get() const { return m_record; }

    // After a lock each points to the value to work on: the shared one, or the element's own data
    // if it didn't get the reference.
    void* outputs[4] = {};
    // What an element works on if its lock fails, so that the program has a valid value in any
    // case. Eight bytes do for numbers; for a string the test sets another place.
    int64_t own[4] = {};
    ErrorCluster errors[4] = {};
    uint32_t error = 0;

private:
    // Room for the head of the record and four elements. It has to be aligned, as it is used as a
    // record that holds pointers.
    alignas(8) uint8_t m_bytes[16 + 4 * sizeof(DVRLockElement)] = {};
    DVRLockRecord* const m_record = reinterpret_cast<DVRLockRecord*>(m_bytes);
};

// Tells by gDone how often a program was run, which shows that one that waited in a queue was let
// out of it.
int64_t CountRun(DSHeader*, QE*, int64_t) {
    gDone++;
    return 0;
}

class DataValueReferencesThreadTest : public ExecSystemThreadTest {
protected:
    // AddTD stores the index of each type in the member given to it; the tests name types by these
    // indices.
    DataValueReferencesThreadTest() {
        EXPECT_EQ(0, InitCleanupProcManager());
        types.AddTD(GetInt32TDR(), 0, &number);
        types.AddTD(GetStringTDR(), 0, &text);
        types.AddTD(GetInt32ArrayTDR(), 0, &numbers);
        types.AddTD(MakeArrayTD(2, GetInt32TDR()), 0, &matrix);
        types.AddTD(MakeSubArrayTD(1, GetInt32TDR()), 0, &view);
        types.AddTD(GetInt64TDR(), 0, &wide);
    }
    ~DataValueReferencesThreadTest() override {
        SetCurrentEContext(nullptr);
        // The threads are stopped before the service goes, since a program still running could use
        // it. It is released only if Begin got as far as acquiring it.
        FinishExec();
        if (isStarted) GetDataValueReferencesService()->Release();
        DisposeCleanupProcManager();
    }
    void Begin(const std::string& settings = "") {
        // The settings have to be there before the service is acquired.
        Start(settings);
        ASSERT_EQ(0, GetDataValueReferencesService()->Acquire());
        isStarted = true;
        for (Program* program : {&a, &b}) {
            (*program)->typeMap = &types;
            (*program)->dsExecSystemIndex = RunQIndexFor(1, 1);  // they were made before the execution systems
        }
        DataValueStoreInit(a.Get());
    }
    // The reference takes the number during the call, so the address of a parameter will do.
    uint32_t New(int32_t value) {
        uint32_t refnum = 0;
        EXPECT_EQ(0, NewDataValueReference(a.Get(), &refnum, &value, number));
        return refnum;
    }
    MgErr Delete(uint32_t refnum) { return DeleteDataValueReference(a.Get(), refnum, nullptr, number, 0); }
    // The calling thread runs an element, as if it was a program's.
    void Run(QE* element) {
        // The thread keeps a pointer to this context until Run(nullptr), which is why it is a
        // member and not a local.
        context.currentElement = element;
        SetCurrentEContext(element ? &context : nullptr);
    }

    DSTM types;
    uint32_t number, text, numbers, matrix, view, wide;
    Program a{{CountRun}}, b{{CountRun}};
    EContext context;
    bool isStarted = false;
};

TEST_F(DataValueReferencesThreadTest, AValueMovesInAndOut) {
    Begin();
    LongText value("kept");
    // Kept to tell a move from a copy: the variable must lose this very handle when the reference
    // is made, and get it back when the reference is deleted.
    const LStrHandle handle = value.Get();
    uint32_t refnum = 0;
    ASSERT_EQ(0, NewDataValueReference(a.Get(), &refnum, value.Var(), text));
    EXPECT_NE(handle, value.Get());
    EXPECT_TRUE(IsLiveDataValueReference(0, refnum, kInternalReference));
    EXPECT_FALSE(IsLiveDataValueReference(0, refnum, kExternalReference));
    EXPECT_EQ(0, DeleteDataValueReference(a.Get(), refnum, value.Var(), text, kInternalReference));
    EXPECT_EQ(handle, value.Get());
    EXPECT_FALSE(IsLiveDataValueReference(0, refnum, kInternalReference));
    // A reference that was deleted and the refnum 0 are refused alike, and the output is cleared
    // from 7 to 0 instead of keeping its old value.
    for (const uint32_t gone : {refnum, 0u}) {
        int32_t output = 7;
        EXPECT_EQ(kErrReferenceInvalid, DeleteDataValueReference(a.Get(), gone, &output, number, kInternalReference));
        EXPECT_EQ(0, output);
    }

    // A wrong type deletes it as well. Without a check only what would destroy other data is refused.
    for (const bool checks : {false, true}) {
        SetDataValueReferenceTypeCheckingEnabled(checks);
        // The reference holds a number but is deleted as a text. The old text must not stay in the
        // output, and the second deletion finds nothing, so the first one did its work despite the
        // error.
        LongText output("old");
        refnum = New(5);
        EXPECT_EQ(kErrReferenceType, DeleteDataValueReference(a.Get(), refnum, output.Var(), text, kInternalReference));
        EXPECT_EQ(0u, output.Get() ? output.Str().size() : 0);
        EXPECT_EQ(kErrReferenceInvalid, Delete(refnum));
    }
    // The caller need not take the refnum. The variable serves here only as the four bytes of the
    // value.
    EXPECT_EQ(0, NewDataValueReference(a.Get(), nullptr, &refnum, number));
}

TEST_F(DataValueReferencesThreadTest, ARecordLocksEachReferenceOnce) {
    Begin("DataValueReferenceTypeCheckingEnabled=True\n");
    const uint32_t one = New(1), two = New(2), gone = New(3);
    Delete(gone);
    Locks locks({two, one, gone, two}, number);
    // Marks the own data: element 2 fails and must have it reset to 0, while element 1 has to see
    // the shared 1 and not its 99.
    locks.own[1] = locks.own[2] = 99;
    ASSERT_EQ(1u, locks.Lock(&a->topQE));
    // With several references in a record the errors stay with the elements; the caller's error
    // remains 0.
    EXPECT_EQ(0u, locks.error);
    // Reference two stands first and last in the record. The last gets the lock; the first gets an
    // error and a copy of the 2 in its own data, so writing to it would not change the shared
    // value.
    const struct {
        int32_t code, value;
    } expected[] = {{kErrReferenceRepeated, 2}, {0, 1}, {kErrReferenceInvalid, 0}, {0, 2}};
    for (size_t i = 0; i < 4; i++) {
        EXPECT_EQ(expected[i].code, locks.errors[i].code) << i;
        EXPECT_EQ(expected[i].value, locks.Number(i)) << i;
    }
    EXPECT_EQ(&locks.own[0], locks.outputs[0]);
    // Written through the element that has the lock, so this 20 is what the next one to lock two
    // must find.
    locks.Number(3) = 20;
    locks.Unlock(&a->topQE);

    // The record can be used again; a single one reports its error to the caller as well.
    Locks single({two}, text);
    LongText own("old");
    // A failed element falls back on its own data, which must be of the type it asks for. So the
    // eight bytes are replaced by a text.
    single->elements[0].ownData = own.Var();
    EXPECT_EQ(1u, single.Lock(&a->topQE));
    EXPECT_EQ(static_cast<uint32_t>(kErrReferenceType), single.error);
    EXPECT_EQ(own.Var(), single.outputs[0]);
    single.Unlock(&a->topQE);
    // With the right type the same record works, now for another program. That it gets the lock
    // also shows that the failed one left none behind.
    single->elements[0].type = number;
    EXPECT_EQ(1u, single.Lock(&b->topQE));
    EXPECT_EQ(20, single.Number(0));
    single.Unlock(&b->topQE);
    // With nothing to lock there is nothing to wait for.
    Locks none({}, number);
    EXPECT_EQ(1u, none.Lock(&a->topQE));
}

TEST_F(DataValueReferencesThreadTest, WhoCannotHaveTheLockWaits) {
    Begin();
    // A program that waited is put in a queue to be run, so there must be a thread to run it.
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    const uint32_t refnum = New(1);
    Locks outer({refnum}, number), inner({refnum}, number), other({refnum}, number);
    ASSERT_EQ(1u, outer.Lock(&a->topQE));
    // The same element may lock a reference again while it has it, as nested structures do. Each
    // lock needs its own unlock.
    ASSERT_EQ(1u, inner.Lock(&a->topQE));
    inner.Unlock(&a->topQE);
    ASSERT_EQ(0u, other.Lock(&b->topQE));  // the outer structure still has it
    // Cancelling takes b out of the lock's queue and has it run, which WaitFor counts as its first
    // run.
    other.Cancel(&b->topQE);
    WaitFor(1);
    // Unlocking after a cancel frees nothing, as this record never had the lock: the next attempt
    // still has to wait for outer.
    other.Unlock(&b->topQE);

    ASSERT_EQ(0u, other.Lock(&b->topQE));
    // No element is set for this thread, so the deletion counts as somebody else's. The refnum is
    // invalid from now on, but the holder keeps its value, and b, which was waiting already, still
    // gets its turn and finds the 5.
    EXPECT_EQ(0, Delete(refnum));  // by somebody who does not have it
    EXPECT_EQ(kErrReferenceInvalid, Delete(refnum));
    EXPECT_EQ(1, outer.Number(0));
    outer.Number(0) = 5;
    outer.Unlock(&a->topQE);
    WaitFor(2);
    ASSERT_EQ(1u, other.Lock(&b->topQE));
    EXPECT_EQ(5, other.Number(0));
    other.Unlock(&b->topQE);
    EXPECT_FALSE(IsLiveDataValueReference(0, refnum, kInternalReference));

    // Who is being aborted waits for nobody, and works on a value of its own.
    const uint32_t taken = New(3);
    Locks holder({taken}, number), aborted({taken}, number);
    ASSERT_EQ(1u, holder.Lock(&a->topQE));
    // Marks b as being aborted. Lock then answers 1 although a has the lock, together with an
    // error and the element's own data.
    b->topQE.rAction = 1;
    EXPECT_EQ(1u, aborted.Lock(&b->topQE));
    EXPECT_EQ(static_cast<uint32_t>(kErrReferenceInvalid), aborted.error);
    EXPECT_EQ(&aborted.own[0], aborted.outputs[0]);
    aborted.Unlock(&b->topQE);
    b->topQE.rAction = 0;
    // Who deletes it does not get what another one works on.
    int32_t output = 9;
    // Now b deletes what a has locked. The value can't be moved out under its user, so b gets an
    // error and 0, while a keeps its 3 until it unlocks.
    Run(&b->topQE);
    EXPECT_EQ(kErrReferenceInvalid, DeleteDataValueReference(b.Get(), taken, &output, number, kInternalReference));
    EXPECT_EQ(0, output);
    EXPECT_EQ(3, holder.Number(0));
    holder.Unlock(&a->topQE);
    EXPECT_FALSE(IsLiveDataValueReference(0, taken, kInternalReference));
    // If nobody else has it, the value is moved out, whether b has the lock itself or not. The
    // lock goes with the reference, so own isn't unlocked.
    for (const bool isLocked : {false, true}) {
        const uint32_t moved = New(4);
        Locks own({moved}, number);
        EXPECT_EQ(1u, isLocked ? own.Lock(&b->topQE) : 1u);
        EXPECT_EQ(0, DeleteDataValueReference(b.Get(), moved, &output, number, kInternalReference));
        EXPECT_EQ(4, output);
        EXPECT_FALSE(IsLiveDataValueReference(0, moved, kInternalReference));
    }
    Run(nullptr);

    // Several look at a time. Who deletes it loses the lock.
    const uint32_t shared = New(2);
    Locks first({shared}, number), second({shared}, number);
    EXPECT_EQ(1u, first.ReadOnly().Lock(&a->topQE));
    // Two that only look share the lock, so b doesn't wait for a.
    EXPECT_EQ(1u, second.ReadOnly().Lock(&b->topQE));
    second.Unlock(&b->topQE);
    Run(&a->topQE);
    EXPECT_EQ(0, Delete(shared));
    Run(nullptr);
    EXPECT_FALSE(IsLiveDataValueReference(0, shared, kInternalReference));
    // The deletion by a took its lock away already; the unlock that the structure still does must
    // cope with that.
    first.Unlock(&a->topQE);
}

// Programs that add to two values at a time, some in the one order and some in the other.
struct Adder {
    static constexpr int32_t kTimes = 300;
    Program program{{Run}};
    Locks locks;
    // Kept outside of Run, as the program leaves it whenever it must wait and later starts again
    // from its top.
    int32_t left = kTimes;

    Adder(DSTM* types, std::vector<uint32_t> refnums, uint32_t type) : locks(std::move(refnums), type) {
        program->typeMap = types;
        // Leads the static Run back to its Adder, which therefore must not move; the test keeps
        // each in a unique_ptr.
        program->infoPtr4 = this;
    }
    static int64_t Run(DSHeader* header, QE* element, int64_t) {
        Adder* const me = static_cast<Adder*>(header->infoPtr4);
        while (me->left) {
            // Both locks are had or none. On 0 the thread is given back, and the program is run
            // again when it is its turn; nothing was added yet, so no addition is lost or done
            // twice.
            if (!me->locks.Lock(element)) return 0;
            me->locks.Number(0)++;
            me->locks.Number(1)++;
            me->left--;
            me->locks.Unlock(element);
        }
        gDone++;
        return 0;
    }
};

TEST_F(DataValueReferencesThreadTest, OppositeOrdersDoNotDeadlock) {
    Begin();
    // Threads at four levels, so that programs really lock at the same time.
    for (int32_t level = 0; level < 4; level++) ASSERT_EQ(0, StartThreadsFor(level, 1));
    const uint32_t one = New(0), two = New(0);
    std::vector<std::unique_ptr<Adder>> adders;
    // Odd ones lock one before two, even ones two before one. If each held its first while it
    // waited for its second, WaitFor(16) would never be satisfied.
    for (int32_t i = 0; i < 16; i++)
        adders.push_back(std::make_unique<Adder>(
            &types, i % 2 ? std::vector<uint32_t>{one, two} : std::vector<uint32_t>{two, one}, number));
    for (const auto& adder : adders) EnQRunQ(&adder->program->topQE);
    WaitFor(16);
    for (const uint32_t refnum : {one, two}) {
        int32_t sum = 0;
        EXPECT_EQ(0, DeleteDataValueReference(a.Get(), refnum, &sum, number, kInternalReference));
        // 16 programs add 300 times each, which gives 4800 for either value. Less would mean that
        // two had worked on it at once.
        EXPECT_EQ(16 * Adder::kTimes, sum);
    }
    // The threads must be done with the programs before the adders are destroyed, which happens
    // before the fixture's destructor runs.
    FinishExec();
}

TEST_F(DataValueReferencesThreadTest, GoWithTheProgramThatMadeThem) {
    Begin();
    MgErr err;
    StandardVI vi{LinkIdentity()};
    const auto space = DataSpace::Create(&err, &vi, &types, nullptr);
    DSHeader* const header = space->Header();
    ASSERT_EQ(0, InitVIEntry(header));
    header->caller = &header->topQE;
    // The references are made through a, but their cleanup is noted for the program that the
    // thread runs, which is the one in this data space.
    Run(&header->topQE);
    const uint32_t left = New(1), deleted = New(2), held = New(3);
    EXPECT_EQ(3u, CountCleanupProcs());
    Delete(deleted);
    Locks locks({held}, number);
    ASSERT_EQ(1u, locks.Lock(&b->topQE));
    Delete(held);
    // Three were noted and two have been deleted. A deletion takes the note away at once, even if
    // somebody still has the value locked, so the cleanup can't touch it again.
    EXPECT_EQ(1u, CountCleanupProcs());
    // Only left is still noted, and goes. The value of held is kept by b's lock alone until b
    // unlocks.
    CallCleanupProcs(space.get());
    EXPECT_FALSE(IsLiveDataValueReference(0, left, kInternalReference));
    EXPECT_EQ(3, locks.Number(0));
    locks.Unlock(&b->topQE);
    EXPECT_FALSE(IsLiveDataValueReference(0, held, kInternalReference));
    Run(nullptr);
    DisposeVIEntry(header);
}

TEST_F(DataValueReferencesThreadTest, ADowncastNeedsTheClassOrADescendant) {
    const StartTypes start;
    TestClasses classes;
    Begin("DataValueReferenceTypeCheckingEnabled=True\n");
    uint32_t typeA = 0, typeB = 0, refnum = 0;
    types.AddTD(classes.A()->InstanceTD(), 0, &typeA);
    types.AddTD(classes.B()->InstanceTD(), 0, &typeB);
    const auto check = [&](uint32_t type) { return DataValueReferenceCheckValidityOfDowncast(a.Get(), &refnum, type); };
    // The refnum is still 0 here.
    EXPECT_EQ(kErrReferenceInvalid, check(typeA));
    // The reference is made for class A both times. What decides is the class of the object in it:
    // one of B passes as an A and as a B, one of A only as an A.
    for (const bool isB : {false, true}) {
        UDClassInst* object = classes.New(isB ? classes.B() : classes.A());
        ASSERT_EQ(0, NewDataValueReference(a.Get(), &refnum, &object, typeA));
        EXPECT_EQ(0, check(typeA));
        EXPECT_EQ(isB ? 0 : kErrNotOfClass, check(typeB));
        EXPECT_EQ(kErrNotOfClass, check(number));
        Locks locks({refnum}, typeA);
        EXPECT_EQ(1u, locks.Lock(&a->topQE));
        EXPECT_EQ(0u, locks.error);
        locks.Unlock(&a->topQE);
        EXPECT_EQ(0, Delete(refnum));
        if (object) classes.ReleaseInst(object, false);
    }
    // Every instance that was made is gone again, so deleting the reference also released the
    // object in it.
    EXPECT_EQ(0, classes.live);
}

// External memory.

std::string gCalls;
// A callback is a plain function and can't carry data, so its letter and its answer are made part
// of the template.
template <char name, MgErr answer>
MgErr Note(ExternalDataValueReferenceData*) {
    gCalls += name;
    return answer;
}
void NoteRelease(ExternalDataValueReferenceData*) {
    gCalls += 'r';
}

TEST_F(DataValueReferencesThreadTest, ExternalMemoryIsUsedInPlace) {
    Begin();
    ASSERT_EQ(0, StartThreadsFor(1, 1));
    gCalls.clear();
    uint32_t refnum = 0, unlocked = 0, id = 7;
    ExternalDataValueReferenceData *record = nullptr, *again = nullptr;
    {
        // No element runs on this thread yet, so there is no context to keep external references
        // in, and these calls answer 1.
        DebugCapture capture;
        EXPECT_EQ(1, EDVR_CreateReference(&refnum, &record));
        EXPECT_EQ(1, EDVR_AddRef(1, &record));
        EXPECT_TRUE(
            capture.Has(3, "Couldn't get EDVRStore. Perhaps we were called outside of a VI's execution context."));
        EXPECT_EQ(1, EDVR_GetCurrentContext(&id));
    }
    Run(&a->topQE);
    // The id is kept, as the calls further down that end in WithContext are made while no element
    // runs.
    ASSERT_EQ(0, EDVR_GetCurrentContext(&id));
    ASSERT_EQ(0, EDVR_CreateReference(&refnum, &record));
    ASSERT_EQ(0, EDVR_CreateReferenceNoLock(&unlocked, &again));
    Run(nullptr);
    int32_t memory[2][3] = {{1, 2, 3}, {4, 5, 6}};
    for (ExternalDataValueReferenceData* one : {record, again}) {
        one->rank = 2;
        one->data = memory;
        // Each dimension has its size and the bytes from one item to the next: 2 rows of 3 * 4 =
        // 12 bytes, and 3 numbers of 4 bytes in each.
        one->dims[0] = {2, 12};
        one->dims[1] = {3, 4};
        one->release = NoteRelease;
    }

    // Without a lock all have it at a time. With one, only those that look; with a callback not even those.
    int32_t cancelled = 0;
    // Locks for a and then for b, and answers whether b got it while a still had it: 1 for both at
    // a time, 0 if b had to wait.
    const auto lockBoth = [&](uint32_t one, bool readOnly) {
        Locks first({one}, view, kExternalReference), second({one}, view, kExternalReference);
        if (readOnly) first.ReadOnly(), second.ReadOnly();
        EXPECT_EQ(1u, SingleExternalDataValueReferenceLock(first.Get(), &a->topQE, &first.error, 0));
        const uint32_t both = SingleExternalDataValueReferenceLock(second.Get(), &b->topQE, &second.error, 0);
        if (!both) {
            second.Cancel(&b->topQE);
            // The count goes up with each cancel, since gDone is never reset here. b must have run
            // before its element can be queued again.
            WaitFor(++cancelled);  // until it has run it is in a queue
        }
        SingleExternalDataValueReferenceUnlock(second.Get(), &b->topQE);
        SingleExternalDataValueReferenceUnlock(first.Get(), &a->topQE);
        return both;
    };
    EXPECT_EQ(1u, lockBoth(unlocked, false));
    EXPECT_EQ(0u, lockBoth(refnum, false));
    EXPECT_EQ(1u, lockBoth(refnum, true));
    record->postLock = Note<'p', 0>;
    record->preUnlock = Note<'u', 77>;
    EXPECT_EQ(0u, lockBoth(refnum, true));

    Locks locks({refnum}, view, kExternalReference);
    ASSERT_EQ(1u, locks.Lock(&a->topQE));
    // The output is the place in the record that describes the memory, so the program works on the
    // memory itself and not on a copy.
    EXPECT_EQ(&record->data, locks.outputs[0]);
    // Locking doesn't call the callbacks; these two calls do. The 77 that preUnlock answers goes
    // to the element's error, and the lock is still held.
    DataValueReferencePostLock(locks.Get(), &a->topQE, 0);
    DataValueReferencePreUnlock(locks.Get(), &a->topQE, 0);
    EXPECT_EQ("pu", gCalls);
    EXPECT_EQ(77, locks.errors[0].code);
    // It answers the callback's error but frees the lock nevertheless, as b gets it right after.
    EXPECT_EQ(77, EDVR_UnlockRefWithContext(refnum, id));
    Locks next({refnum}, view, kExternalReference);
    EXPECT_EQ(1u, next.Lock(&b->topQE));
    next.Unlock(&b->topQE);
    // The lock was freed by refnum above, so the record has nothing left to give back.
    locks.Unlock(&a->topQE);

    // Deletion copies the memory; the release follows the last reference.
    ASSERT_EQ(0, EDVR_AddRefWithContext(refnum, id, &again));
    EXPECT_EQ(record, again);
    gCalls.clear();
    UHandle output = nullptr;
    EXPECT_EQ(0, DeleteDataValueReference(a.Get(), refnum, &output, matrix, kExternalReference));
    // An array of its own begins with its sizes, 2 and 3, followed by the numbers row by row.
    const int32_t expected[] = {2, 3, 1, 2, 3, 4, 5, 6};
    ASSERT_NE(nullptr, output);
    EXPECT_EQ(0, std::memcmp(expected, *output, sizeof expected));
    EXPECT_EQ("", gCalls);
    EXPECT_EQ(0, EDVR_ReleaseRefWithContext(refnum, id));
    EXPECT_EQ("r", gCalls);
    EXPECT_EQ(1, EDVR_AddRefWithContext(refnum, id, nullptr));

    SetDataValueReferenceTypeCheckingEnabled(1);
    // As with internal ones, a wrong type is an error but deletes the reference all the same,
    // which the second 'r' shows.
    EXPECT_EQ(kErrReferenceType, DeleteDataValueReference(a.Get(), unlocked, &output, numbers, kExternalReference));
    EXPECT_EQ("rr", gCalls);
    DSDisposeHandleVar(&output);
}

TEST_F(DataValueReferencesThreadTest, ExternalMemoryIsKeptForItsUsers) {
    SetSetting("EDVRCacheSize", 0);  // those in the cache are not counted
    Begin();
    SetSetting("EDVRCacheSize", 8);
    gCalls.clear();
    Run(&a->topQE);
    uint32_t refnum = 0;
    ExternalDataValueReferenceData* record = nullptr;
    ASSERT_EQ(0, EDVR_CreateReferenceNoLock(&refnum, &record));
    record->release = NoteRelease;
    Locks first({refnum}, view, kExternalReference), second({refnum}, view, kExternalReference);
    EXPECT_EQ(1u, first.Lock(&a->topQE));
    EXPECT_EQ(1u, second.Lock(&b->topQE));
    // The thread runs a's element, so by deleting the reference a gives up its own lock. Only b
    // still uses the memory; hence the release comes with b's unlock, and a's unlock after it does
    // nothing more.
    EXPECT_EQ(0, DeleteDataValueReference(a.Get(), refnum, nullptr, view, kExternalReference));
    EXPECT_EQ("", gCalls);
    second.Unlock(&b->topQE);
    EXPECT_EQ("r", gCalls);
    first.Unlock(&a->topQE);

    // What is left goes with the application context.
    ASSERT_EQ(0, EDVR_CreateReference(&refnum, &record));
    record->release = NoteRelease;
    ASSERT_EQ(0, EDVR_AddRef(refnum, nullptr));
    // Neither the reference nor the one added to it was given back. The store releases the memory
    // regardless of how many are open, and only once: the first 'r' is from above.
    ReleaseDVRStores(0);
    EXPECT_EQ("rr", gCalls);
    EXPECT_FALSE(IsLiveDataValueReference(0, refnum, kExternalReference));
    Run(nullptr);
}

TEST_F(DataValueReferencesThreadTest, WritesToExternalMemoryKeepItsSize) {
    Begin();
    int32_t memory[4] = {9, 9, 9, 9};
    // Four numbers that lie 4 bytes apart.
    SliceRec external = {reinterpret_cast<uint8_t*>(memory), {{4, 4}}};
    // The source is an array of three: 4 bytes for its size and 3 * 4 for the numbers make 16.
    UHandle source = DSNewHandle(16);
    const int32_t values[] = {3, 1, 2, 3};
    std::memcpy(*source, values, sizeof values);
    const auto write = [&](uint32_t to, ErrorCluster* error) {
        return ExternalDataValueReferenceWriteCopyHelper(&types, to, &external, numbers, &source, error, 0, a.Get(), 0);
    };
    ErrorCluster error = {};
    EXPECT_EQ(0, write(view, &error));
    // Three numbers for a place of four: the size can't change, so this is an error, but what
    // there is gets written and the rest is set to 0.
    EXPECT_EQ(kErrExternalSize, error.code);
    EXPECT_EQ((std::vector<int32_t>{1, 2, 3, 0}), std::vector<int32_t>(memory, memory + 4));
    DebugCapture capture;
    // An array that owns its memory can't be the destination. There is no error cluster either, so
    // the answer and the log have to tell.
    EXPECT_EQ(1, write(numbers, nullptr));
    EXPECT_TRUE(
        capture.Has(2, "ExternalDataValueReferenceWriteCopyHelper: Destination must be subarray. Got = 0x0040"));
    DSDisposeHandleVar(&source);
    DSDisposeHandleVar(reinterpret_cast<UHandle*>(&error.source));
}

}  // namespace
