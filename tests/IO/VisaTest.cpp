/*
 * Runs the VISA calls against a test library with instruments that echo, stay mute, open slowly or
 * have registers. A refnum stands for a name at first; the call that needs a session opens it, and
 * closing leaves a refnum that can be opened again. Transfers may stay pending: a call with a
 * record begins one, and further calls with the same record ask for it until it ends. The thread
 * tests do this from several programs at once, where a slow instrument must hold up nobody else.
 */
#include "IO/Visa.h"

#include <atomic>
#include <thread>

#include "IO/Instruments.h"
#include "UTF8Desktop.h"

using VisaTest = InstrumentTest;

TEST_F(VisaTest, AProgramAsksWhoAnswers) {
    const UTF8Desktop desktop;
    RefObject* const refnum = Instrument("TCPIP0::echo::INSTR");
    uint32_t session = 1;
    // A refnum that has only a name has session 0, and asking for it is no error.
    EXPECT_EQ(0, VCookieToSesn(refnum, &session));
    EXPECT_EQ(0u, session);
    EXPECT_EQ(0, Write(refnum, "*IDN?\n"));  // opens it
    EXPECT_EQ("Example,Echo,1,2.3", Read(refnum));
    EXPECT_EQ(0, VCookieToSesn(refnum, &session));
    EXPECT_NE(0u, session);
    EXPECT_EQ(0, VisaClose(refnum));
    EXPECT_EQ(kViNullObject, VisaClose(refnum));
    EXPECT_EQ(int32_t(0xBFFF0011), Write(Instrument("no such thing"), "x"));
    // A warning at opening doesn't count as a failure, so the write goes on and gives 0.
    EXPECT_EQ(0, Write(Instrument("TCPIP0::off::INSTR"), "x"));  // opened with a warning
    EXPECT_TRUE(desktop.Rounds() && desktop.HasLetters()) << "whatever the drivers have done";
    // The address belongs to something that is no refnum, and the call has to find that out
    // without using it as one.
    EXPECT_EQ(kViInvalidObject, VisaClear(reinterpret_cast<RefObject*>(&types), &types, 0));
}

TEST_F(VisaTest, FurtherSessionsHaveNumbersThatAreUsedAgain) {
    RefObject* const first = Instrument("GPIB0::7::INSTR");
    RefObject* opened[4] = {};
    // The last argument decides: false gives back the session that is there, under the same
    // refnum, and true makes a further one.
    EXPECT_EQ(0, VisaOpen(first, 0, 0, &types, 0, &opened[0], false));
    EXPECT_EQ(0, VisaOpen(first, 0, 0, &types, 0, &opened[1], false));
    EXPECT_EQ(first, opened[0]);
    EXPECT_EQ(first, opened[1]);
    // Each further session is opened from the one before. The numbers still count from the
    // instrument's plain name, so the second is "(2)" and not "(1) (1)".
    for (int i : {2, 3}) EXPECT_EQ(0, VisaOpen(opened[i - 1], 0, 0, &types, 0, &opened[i], true));
    EXPECT_EQ("GPIB0::7::INSTR (1)", NameOf(opened[2]));
    EXPECT_EQ("GPIB0::7::INSTR (2)", NameOf(opened[3]));
    AutoDSHandle<RefObjArray**> all(reinterpret_cast<RefObjArray**>(DSNewHClr(8)));
    EXPECT_EQ(0, VGetAllOpenSessions(all.Get()));
    // The three are the first session and the two further ones; opening it twice without the flag
    // has added nothing.
    EXPECT_EQ(3, (*all)->cnt);
    EXPECT_EQ(0, VisaClose(opened[2]));
    EXPECT_EQ(0, Write(opened[2], "x"));  // the same instrument again
    EXPECT_EQ(0, VisaClose(opened[2]));
    // 1 is free again and 2 is still taken, so the lowest free number is used.
    EXPECT_EQ(0, VisaOpen(first, 0, 0, &types, 0, &opened[2], true));
    EXPECT_EQ("GPIB0::7::INSTR (1)", NameOf(opened[2]));

    int32_t board = -1;
    EXPECT_EQ(0, VisaCallNeedsUnitAccess(opened[3], nullptr, nullptr, &board, &types, 0));
    EXPECT_EQ(0, board);
    const LongText other("GPIB3::1::INSTR");
    // The name alone is enough here, and the board comes from it: 3 for GPIB3, as 0 for GPIB0
    // above.
    RefObject* unopened = nullptr;
    const LStrHandle name = other.Get();
    EXPECT_EQ(0, VisaCallNeedsUnitAccess(nullptr, &unopened, &name, &board, &types, 0));
    EXPECT_EQ(3, board);
}

TEST_F(VisaTest, ANumberIsFreeAlsoWhenProgramsHaveTakenTurns) {
    RefObject *const first = Instrument("TCPIP0::echo::INSTR"), *second = nullptr;
    EXPECT_EQ(0, Write(first, "x"));
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(0, VisaOpen(first, 0, 0, &types, 0, &second, true));
        EXPECT_EQ("TCPIP0::echo::INSTR (1)", NameOf(second));
        EXPECT_EQ(0, VisaClose(second));
        // The access is given back after the session has gone. If that kept the number, the second
        // round would get "(2)".
        VisaAccess(&second, nullptr, kUnitRelease, false, nullptr);
    }
}

TEST_F(VisaTest, ASessionOfOthersGetsARefnum) {
    RefObject *refnum = nullptr, *again = nullptr;
    EXPECT_EQ(0, SesnToCookieTD(4711, m_visa, &refnum));
    // Only the first 15 characters are compared, because what follows the bracket isn't the same
    // each time.
    EXPECT_EQ("_unnamedTask< (", NameOf(refnum).substr(0, 15));
    // The same session number gives the same refnum, so one session never has two owners.
    EXPECT_EQ(0, SesnToCookieTD(4711, m_visa, &again));
    EXPECT_EQ(refnum, again);
    uint64_t session = 0;
    EXPECT_EQ(0, CookieToSesnByTD(refnum, &session, m_visa));
    EXPECT_EQ(4711u, session);
    // The type has to be that of a refnum; a plain number is refused with 1.
    EXPECT_EQ(1, CookieToSesnByTD(refnum, &session, GetInt32TDR()));
    EXPECT_EQ(0, DisposeSesnByTD(m_visa, &refnum));
    EXPECT_EQ(kViNullObject, VisaClose(refnum));
}

class VisaTransfersTest : public InstrumentTest {
protected:
    struct Node {  // of a program
        LongText data;
        uint32_t count = 0;
        VisaAsyncRecord record{0, 1, 0, 0};
    };
    MgErr Call(Node& node, RefObject* refnum, bool reads) {
        return reads ? VisaRead(refnum, node.data.Var(), 100, &node.count, &node.record, &types, 0)
                     : VisaWrite(refnum, node.data.Var(), &node.count, &node.record, &types, 0);
    }
    // Each call gives 0, even when the transfer fails, as the failure is only in record.status.
    // The number of rounds is limited so that a transfer that never ends fails the test and
    // doesn't stop it.
    void Finish(Node& node, RefObject* refnum, bool reads) {
        node.record.phase = 2;
        for (int i = 0; node.record.pending && i < 10000; i++) EXPECT_EQ(0, Call(node, refnum, reads));
        EXPECT_EQ(0u, node.record.pending);
    }
};

TEST_F(VisaTransfersTest, ReadsAndWritesOfASessionEachGetTheirOwn) {
    RefObject* const refnum = Instrument("TCPIP0::echo::INSTR");
    Node reading, second, writing;
    writing.data = LongText("*IDN?");
    // Two reads wait before anything is written. The reply to "*IDN?" goes to the first one, 18
    // characters; the second gets nothing of it and waits for "later". The write between them has
    // a buffer of its own, which still holds its 5 characters at the end.
    EXPECT_EQ(0, Call(reading, refnum, true));
    EXPECT_EQ(1u, reading.record.pending);
    EXPECT_EQ(0, Call(second, refnum, true));  // its turn comes when the first one has ended
    EXPECT_EQ(1u, second.record.pending);
    EXPECT_EQ(0, Call(writing, refnum, false));
    Finish(reading, refnum, true);
    EXPECT_EQ("Example,Echo,1,2.3", reading.data.Str());
    EXPECT_EQ(18u, reading.count);
    Finish(writing, refnum, false);
    EXPECT_EQ(5u, writing.count);
    EXPECT_EQ("*IDN?", writing.data.Str());
    EXPECT_EQ(0, Write(refnum, "later"));
    Finish(second, refnum, true);
    EXPECT_EQ("later", second.data.Str());
    for (const Node* node : {&reading, &second, &writing}) EXPECT_EQ(0, node->record.status);
}

TEST_F(VisaTransfersTest, ARefnumMayGetAnotherSession) {
    RefObject* refnum = Instrument("TCPIP0::echo::INSTR");
    Node before, after;
    EXPECT_EQ(0, Call(before, refnum, true));
    uint32_t former = 0;
    VCookieToSesn(refnum, &former);
    ViSession other = 0;
    // This session is opened in the library directly, so the refnum doesn't know it until the next
    // call puts it in the place of the former one.
    EXPECT_EQ(0, VisaCall(Visa().viOpen, VisaDefaultSession(), "TCPIP0::echo::INSTR", 0u, 0u, &other));
    EXPECT_EQ(0, VNewSesnCore(nullptr, other, &refnum, m_visa));
    // The read belongs to the former session. It ends as aborted and doesn't take what the new
    // session receives, which is left for the read after it.
    Finish(before, refnum, true);
    EXPECT_EQ(kViAborted, before.record.status);
    EXPECT_EQ(0, Call(after, refnum, true));
    EXPECT_EQ(0, Write(refnum, "new"));
    Finish(after, refnum, true);
    EXPECT_EQ("new", after.data.Str());
    // The refnum has lost this session, so closing the refnum would not close it.
    EXPECT_EQ(0, VisaCall(Visa().viClose, former));
}

TEST_F(VisaTransfersTest, ASessionThatIsForgottenMayWriteLate) {
    RefObject* const refnum = Instrument("TCPIP0::mute::INSTR");
    Node node;
    EXPECT_EQ(0, Call(node, refnum, true));
    uint32_t session = 0;
    VCookieToSesn(refnum, &session);
    // This forgets the refnum but doesn't close the session, so the read is still going on in the
    // library. Its buffer has to stay valid memory after the program has been told that the read
    // was aborted.
    VDisposeSesn(refnum);
    Finish(node, refnum, true);
    EXPECT_EQ(kViAborted, node.record.status);
    uint32_t count = 0;
    const uint8_t question = '?';
    EXPECT_EQ(0, VisaCall(Visa().viWrite, session, &question, 1u, &count));  // the answer goes where the read wanted it
    EXPECT_EQ(0, VisaCall(Visa().viClose, session));
}

TEST_F(VisaTransfersTest, WhoNeverAnswersTimesOut) {
    RefObject* const refnum = Instrument("TCPIP0::mute::INSTR");
    EXPECT_EQ(0, VisaSetAttribute(refnum, kViTimeoutValue, 20, &types, 0));
    Node node;
    EXPECT_EQ(0, Call(node, refnum, true));
    Finish(node, refnum, true);
    EXPECT_EQ(kViTimeout, node.record.status);
    EXPECT_EQ(0u, node.count);
    // Nothing was read, so no text was made either.
    EXPECT_EQ(nullptr, node.data.Get());
    EXPECT_EQ(0, VisaClose(refnum));  // the library has written until now

    Node aborted, closed;
    EXPECT_EQ(0, Call(aborted, refnum, true));
    // Phase 3 gives the transfer up: one call is enough, without waiting for the timeout.
    aborted.record.phase = 3;
    EXPECT_EQ(0, Call(aborted, refnum, true));
    EXPECT_EQ(0u, aborted.record.pending);
    EXPECT_EQ(0, VisaClose(refnum));
    EXPECT_EQ(0, Call(closed, refnum, true));
    EXPECT_EQ(0, VisaClose(refnum));
    // The session was closed under the read. Asking on must not open the instrument anew as a
    // first call would, hence the session of 0 below.
    Finish(closed, refnum, true);  // and does not open it
    EXPECT_EQ(kViAborted, closed.record.status);
    uint32_t session = 0;
    VCookieToSesn(refnum, &session);
    EXPECT_EQ(0u, session);
}

TEST_F(VisaTest, EventsLocksAndAttributes) {
    constexpr uint32_t kTrigger = 0x3FFF200A, kQueue = 1;
    RefObject* const refnum = Instrument("PXI0::1::INSTR");
    EXPECT_EQ(kViInvalidEvent, VisaEnableEvent(refnum, kViIOCompletion, kQueue, 0, &types, 0));
    EXPECT_EQ(kViMechanismNotSupported, VisaEnableEvent(refnum, kTrigger, 2, 0, &types, 0));
    EXPECT_EQ(0, VisaEnableEvent(refnum, kTrigger, kQueue, 0, &types, 0));
    EXPECT_EQ(0, VisaAssertTrigger(refnum, 0, &types, 0));
    uint32_t type = 0;
    RefObject* event = nullptr;
    VisaAsyncRecord record{0, 0, 0, 0};
    EXPECT_EQ(0, VisaWaitOnEvent(refnum, kViAllEnabledEvents, 1000, &types, 0, &type, &event, &record));
    EXPECT_EQ(kTrigger, type);
    EXPECT_EQ("PXI0::1::INSTREvent (", NameOf(event).substr(0, 21));
    // Closing an event ends its refnum for good, while that of an instrument can be used again.
    EXPECT_EQ(0, VisaClose(event));
    EXPECT_FALSE(IsValidRefObj(event));
    // Phase 1 begins to wait and returns at once with the wait pending, phase 2 asks whether it
    // has ended, and phase 0 above waited within the call.
    record.phase = 1;
    EXPECT_EQ(0, VisaWaitOnEvent(refnum, kTrigger, 10, &types, 0, &type, &event, &record));
    EXPECT_EQ(1u, record.pending);
    record.phase = 2;
    MgErr status = 0;
    while (record.pending) status = VisaWaitOnEvent(refnum, kTrigger, 10, &types, 0, &type, &event, &record);
    EXPECT_EQ(kViTimeout, status);
    EXPECT_EQ(0, VisaAssertTrigger(refnum, 0, &types, 0));
    record.phase = 3;  // the program has been aborted, and leaves the event to the next one
    EXPECT_EQ(kViTimeout, VisaWaitOnEvent(refnum, kTrigger, 10, &types, 0, &type, &event, &record));
    // The trigger is still in the queue, so the next wait gets it. Had the aborted call taken it,
    // nobody could close its refnum.
    EXPECT_EQ(nullptr, event);
    record.phase = 0;
    EXPECT_EQ(0, VisaWaitOnEvent(refnum, kTrigger, 10, &types, 0, &type, &event, &record));
    EXPECT_EQ(0, VisaClose(event));
    EXPECT_EQ(0, VisaDisableEvent(refnum, kViAllEnabledEvents, kQueue, &types, 0));
    EXPECT_EQ(kViNotEnabled, VisaWaitOnEvent(refnum, kViAllEnabledEvents, 0, &types, 0, &type, nullptr, nullptr));

    const LongText wanted("abc");
    LongText key, name, text;
    EXPECT_EQ(0, VisaLock(refnum, 0, 2, wanted.Get(), key.Var(), &types, 0));
    EXPECT_EQ("abc", key.Str());
    EXPECT_EQ(0, VisaGetAttribute(refnum, kViResourceName, name.Var(), kTCString, &types, 0));
    EXPECT_EQ("PXI0::1::INSTR", name.Str());
    constexpr uint32_t kModelName = 0xBFFF0077;  // has none
    // The instrument doesn't have this attribute. That gives success with an empty text, which
    // also replaces the name left from before.
    EXPECT_EQ(0, VisaGetAttribute(refnum, kModelName, name.Var(), kTCString, &types, 0));
    EXPECT_EQ("", name.Str());
    for (const uint32_t code : {kTCUInt16, kTCEnumUInt16}) {
        // The second field stands directly behind the 16 bits that are asked for. It keeps its 99
        // only if the value is narrowed before it is stored.
        struct {
            uint16_t value, after = 99;
        } small;
        EXPECT_EQ(0, VisaGetAttribute(refnum, kViTimeoutValue, &small, code, &types, 0));
        EXPECT_EQ(2000, small.value);
        EXPECT_EQ(99, small.after);  // the library writes 32 bits
    }
    const ErrorCluster error = {1, kViTimeout, nullptr};
    EXPECT_EQ(0, VisaStatusDesc(refnum, &error, text.Var(), &types, 0));
    EXPECT_EQ("status BFFF0015", text.Str());

    LStrArrayHandle names = nullptr;
    uint32_t count = 0;
    EXPECT_EQ(0, VisaFindRsrc(nullptr, &names, &count, 6));
    ASSERT_EQ(5u, count);
    EXPECT_EQ("PXI0::1::INSTR", StrOf((*names)->elt[1]));
    LStrArraySetSize(&names, 0);
}

TEST_F(VisaTest, RegistersAndWindows) {
    RefObject* const refnum = Instrument("PXI0::1::INSTR");
    uint32_t value = 7;
    // Without a window there is nothing to read, and the value is cleared so that the 7 isn't
    // taken for a result.
    EXPECT_EQ(kViInvalidObject, VisaPeekXX(refnum, 0, &value, 7));
    EXPECT_EQ(0u, value);
    EXPECT_EQ(0, VisaMapAddress(refnum, 1, 0, 16, 0, nullptr, &types, 0));
    EXPECT_EQ(kViWindowMapped, VisaMapAddress(refnum, 1, 0, 16, 0, nullptr, &types, 0));
    value = 0x11223344;
    EXPECT_EQ(0, VisaPokeXX(refnum, 12, &value, 7));
    // The window has 16 bytes and the value 4, so 12 is the last offset that fits and 13 would end
    // at 17. For 0xFFFFFFFC the end is 0 in 32 bits, so a check of offset plus size alone would
    // let it pass.
    for (const uint32_t offset : {13u, 16u, 0xFFFFFFFCu})
        EXPECT_EQ(kViInvalidOffset, VisaPeekXX(refnum, offset, &value, 7));
    uint8_t byte = 0;
    // A single byte fits at 15. It is the highest one of 0x11223344, since the lowest, 0x44, is
    // stored at 12.
    EXPECT_EQ(0, VisaPeekXX(refnum, 15, &byte, 5));
    EXPECT_EQ(0x11, byte);
    EXPECT_EQ(0, VisaUnmapAddress(refnum));
    EXPECT_EQ(kViWindowNotMapped, VisaUnmapAddress(refnum));

    AutoDSHandle array;
    const auto words = [&array] { return *reinterpret_cast<int32_t*>(*array); };
    EXPECT_EQ(0, VisaMInXX(refnum, 1, 100, 3, array.Var(), 6, &types, 0));
    EXPECT_EQ(3, words());
    // The count takes the place of two 16-bit values, so index 4 is the third element. The library
    // gives 100, 101 and 102 for this offset.
    EXPECT_EQ(102, reinterpret_cast<uint16_t*>(*array)[4]);
    EXPECT_EQ(kViIOError, VisaMInXX(refnum, 1, 666, 3, array.Var(), 6, &types, 0));
    EXPECT_EQ(3, words());  // what was read until then
    // Unlike the error before, a timeout leaves no elements, so the 3 of the previous call must
    // not remain.
    EXPECT_EQ(kViTimeout, VisaMInXX(refnum, 1, 667, 3, array.Var(), 6, &types, 0));
    EXPECT_EQ(0, words());
    EXPECT_EQ(kErrNotInFile, VisaGpibSIC(refnum, &types, 0));
    EXPECT_EQ(kViInvalidMask, VisaFlush(refnum, 1, &types, 0));
}

class VisaThread : public InstrumentTest {};
TEST_F(VisaThread, WhoIsSlowToAnswerStopsNobody) {
    RefObject *const slow = Instrument("TCPIP0::slow::INSTR"), *const other = Instrument("TCPIP0::echo::INSTR");
    // -1 stands for an opening that hasn't ended yet.
    std::atomic<MgErr> opened = -1;
    std::thread opening([&] {
        const MgErr err = Write(slow, "x");
        opened = err ? err : VisaEnableEvent(slow, 0x3FFF200A, 1, 0, &types, 0);
    });
    // The other instrument is opened, used and closed for as long as the slow one takes. A lock
    // held during the slow opening would block these calls.
    for (int i = 0; opened == -1 && i < 1000000; i++) {
        EXPECT_EQ(0, Write(other, "y"));
        EXPECT_EQ("y", Read(other));
        EXPECT_EQ(0, VisaClose(other));
    }
    opening.join();
    EXPECT_EQ(0, opened);
}

TEST_F(VisaThread, ProgramsThatNeedAnInstrumentAtOnceShareItsSession) {
    RefObject *const slow = Instrument("TCPIP0::slow::INSTR"), *const other = Instrument("TCPIP0::echo::INSTR");
    for (int round = 0; round < 10; round++) {
        std::atomic<int> begun = 0, done = 0;
        const auto program = [&] {
            begun++;
            EXPECT_EQ(0, Write(slow, "x"));
            done++;
        };
        // Its result isn't checked, since it depends on who comes first. Whatever it is, both
        // writes have to succeed.
        std::thread whoLocks([&] {
            RefObject* opened = nullptr;
            begun++;
            VisaOpen(slow, 1, 0, &types, 0, &opened, false);  // fails when it comes first, and nobody else with it
            done++;
        });
        std::thread first(program), second(program);
        while (begun < 3) std::this_thread::yield();
        while (done < 3) EXPECT_EQ(0, Write(other, ""));
        for (std::thread* const each : {&whoLocks, &first, &second}) each->join();
        // A single close is enough because the programs shared one session, and the next round
        // starts with a closed instrument again.
        EXPECT_EQ(0, VisaClose(slow));
    }
}

TEST_F(VisaThread, WindowsGoWhileOthersLookIntoThem) {
    RefObject* const refnum = Instrument("PXI0::1::INSTR");
    std::atomic<bool> ends = false;
    std::atomic<int> seen = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; i++)
        threads.emplace_back([&] {
            while (!ends) {
                uint32_t value = 0;
                // Failing is normal here, as the window is often gone. What matters is that a read
                // either succeeds or is refused while the memory is being freed.
                if (!VisaPeekXX(refnum, 4, &value, 7)) seen++;
            }
        });
    // At least 300 rounds, and more only until some read has succeeded, since otherwise the
    // threads might never have met a window. Windows go by unmapping in odd rounds and by closing
    // in even ones, and the mapping at the start of the next round fails if either leaves one
    // behind.
    for (int i = 0; i < 300 || (!seen && i < 100000); i++) {
        EXPECT_EQ(0, VisaMapAddress(refnum, 1, 0, 16, 0, nullptr, &types, 0));
        std::this_thread::yield();
        if (i % 2) {
            EXPECT_EQ(0, VisaUnmapAddress(refnum));
        } else {
            EXPECT_EQ(0, VisaClose(refnum));  // which frees the memory
        }
    }
    ends = true;
    for (std::thread& thread : threads) thread.join();
    EXPECT_LT(0, seen);
}
