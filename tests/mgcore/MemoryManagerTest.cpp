/*
 * Exercises handles, pointer blocks, the buffer cache and the memory statistics, and compares
 * return codes, sizes, addresses, contents and captured messages. A handle points to the data
 * pointer, so data are reached by one more dereference, and that has to be done again after a
 * resize, which may move the block. Memory settings hold for the whole process, so the tests that
 * need others go through InOtherSettings, which runs them in a child process and reads its exit
 * code. The thread tests fill blocks with values of their own and count mismatches, so that a lost
 * or shared block shows up as a number.
 */
#include "mgcore/MemoryManager.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "DebugCapture.h"
#include "TestApp.h"
#include "mgcore/MemoryManagerPriv.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/TrackedMallocFree.h"

namespace {

// Reads the master pointer, so the handle must be live. The result holds only until the next call
// that may move the data.
uintptr_t Address(UHandle h) {
    return reinterpret_cast<uintptr_t>(*h);
}

// Offset is the distance from the data back to the aligned address modulo the alignment: 12 bytes
// with offset 4 start at 4 modulo 8 and so end on a multiple of 8. For 1024 bytes, offset 8 means
// an address of 56 modulo 64. The pair 2052 and 2053 shows that a size which is no multiple of 4
// gets offset 0.
TEST(MemoryManagerTest, AlignsByTheSizeRule) {
    const struct {
        size_t size, alignment, offset;
    } cases[] = {
        {0, 8, 0},     {16, 8, 0},    {12, 8, 4},    {1020, 8, 4},
        {1024, 64, 8}, {2052, 64, 4}, {2053, 64, 0}, {1 << 20, 4096, 8},
    };
    for (const auto& c : cases) {
        const AutoDSHandle<> h(DSNewHandle(c.size));
        EXPECT_EQ(0u, (Address(h.Get()) + c.offset) % c.alignment) << c.size;
        EXPECT_EQ(static_cast<int64_t>(c.size), DSGetHandleSize(h.Get()));
    }
    const AutoDSHandle<> odd(DSNewAlignedHClr(100, 20, 3));  // 20 becomes 32, 3 becomes 4
    // With the rounded values the data start at 28 modulo 32.
    EXPECT_EQ(0u, (Address(odd.Get()) + 4) % 32);
}

TEST(MemoryManagerTest, MovesDataToANewAlignment) {
    // The last of the 100 bytes is the marker: a move that copies too little loses it first. The
    // size stays 100 throughout, so only the alignment can cause a move.
    const AutoDSHandle<> h(DSNewHClr(100));
    (*h)[99] = 7;
    // The alignments go up and down, so a block is also asked for less than it has. In the last
    // case the offset is larger than half the alignment: the data must lie at 131072 - 65544 =
    // 65528 modulo 131072.
    const struct { size_t alignment, offset; } cases[] = {{4096, 0}, {65536, 4}, {64, 8}, {8, 4}, {131072, 65536 + 8}};
    for (const auto& c : cases) {
        ASSERT_EQ(0, DSSetAlignedHandleSize(h.Get(), 100, c.alignment, c.offset));
        EXPECT_EQ(0u, (Address(h.Get()) + c.offset) % c.alignment) << c.alignment;
        EXPECT_EQ(7, (*h)[99]) << c.alignment;
    }
}

TEST(MemoryManagerTest, ResizingKeepsTheContents) {
    AutoDSHandle<> h(DSNewHandle(12));
    std::memcpy(*h, "hello worlds", 12);
    // Goes from a small block through a medium one to 3145728 bytes and back to 12. Only the first
    // 12 bytes are common to all four sizes, so only they are compared.
    for (size_t size : {size_t{16}, size_t{5000}, size_t{3 << 20}, size_t{12}}) {
        ASSERT_EQ(0, DSSetHSzClr(h.Get(), size));
        EXPECT_EQ(0, std::memcmp(*h, "hello worlds", 12)) << size;
        // The last byte was added by this resize and has to be cleared. At 12 bytes the last byte
        // belongs to the text instead.
        if (size > 12) {
            EXPECT_EQ(0, (*h)[size - 1]) << size;
        }
    }
}

TEST(MemoryManagerTest, KnowsLiveHandles) {
    UHandle h = DSNewHandle(8);
    // The address of a local variable is aligned and readable like a handle, yet was not given out
    // by the memory manager.
    UHandle fake = reinterpret_cast<UHandle>(&h);
    EXPECT_EQ(0, DSCheckHandle(h));
    EXPECT_EQ(0, DSDisposeHandle(h));
    DebugCapture capture;
    // Four kinds of bad handle: disposed of, foreign, a tiny address, and one byte into a master
    // pointer. No handle may be made between the disposal above and this loop, since h could then
    // become live again.
    for (UHandle bad :
         {h, fake, reinterpret_cast<UHandle>(8), reinterpret_cast<UHandle>(reinterpret_cast<char*>(h) + 1)}) {
        EXPECT_EQ(3, DSCheckHandle(bad));
        EXPECT_EQ(3, DSDisposeHandle(bad));
        EXPECT_EQ(0, DSGetHandleSize(bad));
        EXPECT_EQ(3, DSSetHandleSize(bad, 9));
        EXPECT_FALSE(IsDSHandle(bad));
    }
    EXPECT_TRUE(capture.Has(kDPrintf, "MemoryManager: Memory error 3 in DSDisposeHandle"));
    // A null handle is no error: disposing of it succeeds and its size is 0.
    EXPECT_EQ(0, DSDisposeHandle(nullptr));
    EXPECT_EQ(0, DSGetHandleSize(nullptr));
}

TEST(MemoryManagerTest, RefusesSizesThatCannotBe) {
    // SIZE_MAX - 8 leaves room for only 8 more bytes, so adding anything larger to the size would
    // wrap around to a small request.
    EXPECT_EQ(nullptr, DSNewHandle(SIZE_MAX - 8));
    EXPECT_EQ(nullptr, DSNewAlignedHandle(16, size_t{1} << 63, 0));
    const AutoDSHandle<> h(DSNewHandle(8));
    // Error 2 is the refusal of the size. The handle stays usable with its 8 bytes, as the size
    // read at the end shows.
    EXPECT_EQ(2, DSSetAlignedHandleSize(h.Get(), 16, size_t{1} << 62, SIZE_MAX));
    EXPECT_EQ(2, DSSetHandleSize(h.Get(), SIZE_MAX - 40));
    EXPECT_EQ(8, DSGetHandleSize(h.Get()));
}

TEST(MemoryManagerTest, CopiesAndVariables) {
    UHandle var = nullptr;
    ASSERT_EQ(0, DSSetHandleFromBytes(&var, "abc", 3));
    UHandle copy = nullptr;
    ASSERT_EQ(0, DSCopyHandle(&copy, var));
    EXPECT_NE(var, copy);
    EXPECT_EQ(0, std::memcmp(*copy, "abc", 3));
    // Size 0 leaves the variable null instead of pointing to an empty handle.
    EXPECT_EQ(0, DSResizeHandleVar(&var, 0));
    EXPECT_EQ(nullptr, var);
    EXPECT_EQ(3, DSCopyHandle(&var, reinterpret_cast<UHandle>(&copy)));

    // DSHandToHand puts a new handle into the variable and leaves the old one alive, so first has
    // to own the old one before the call.
    const AutoDSHandle<> first(copy);
    ASSERT_EQ(0, DSHandToHand(&copy));
    EXPECT_NE(first.Get(), copy);
    EXPECT_EQ(0, std::memcmp(*copy, "abc", 3));
    DebugCapture capture;
    // Source and destination are the same handle: the call succeeds, changes nothing and warns.
    EXPECT_EQ(0, DSCopyHandle(&copy, copy));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "Should call DSHandToHand. This is a no-op"));
    // Copying from null is a way to empty the variable, and duplicating null gives null.
    EXPECT_EQ(0, DSCopyHandle(&copy, nullptr));
    EXPECT_EQ(nullptr, copy);
    EXPECT_EQ(0, DSHandToHand(&copy));
    EXPECT_EQ(nullptr, copy);
}

TEST(MemoryManagerTest, RecoversAndSwapsHandles) {
    const AutoDSHandle<> a(DSNewHandle(100)), b(DSNewHandle(2000));
    UPtr data = *a;
    EXPECT_EQ(a.Get(), DSRecoverHandle(data));
    // The swap exchanges the blocks under the two handles, not the handles. The data that were
    // under a are now found from b, and a reports the 2000 bytes of b.
    EXPECT_EQ(0, DSSwapHandles(a.Get(), b.Get()));
    EXPECT_EQ(b.Get(), DSRecoverHandle(data));
    EXPECT_EQ(2000, DSGetHandleSize(a.Get()));
    DebugCapture capture;
    // Only the start of the data leads back to the handle; an address 8 bytes further in gives
    // null and a message.
    EXPECT_EQ(nullptr, DSRecoverHandle(data + 8));
    EXPECT_TRUE(capture.Has(kDAbort, "Pointer passed to BRecoverHandle not linked to master pointer!"));
}

TEST(MemoryManagerTest, ResizesASpanWithinAHandle) {
    UHandle h = nullptr;
    ASSERT_EQ(0, DSSetHandleFromBytes(&h, "a longer text", 13));
    // The cursor stands on "longer", whose 6 bytes are the span to be replaced.
    uint8_t* cursor = *h + 2;
    // The span grows from 6 to 2000 bytes, so the size becomes 13 - 6 + 2000 = 2007. The cursor is
    // passed by address because the data may move; afterwards it has the same distance from the
    // new start.
    ASSERT_EQ(0, HandleResizeSpan(&h, &cursor, 6, 2000));
    EXPECT_EQ(*h + 2, cursor);
    EXPECT_EQ(2007, DSGetHandleSize(h));
    std::memcpy(cursor, "new", 3);
    // Cuts the span down to the 3 bytes written: 2007 - 2000 + 3 = 10, the length of "a new text".
    // The tail " text" has to move both times.
    ASSERT_EQ(0, HandleResizeSpan(&h, &cursor, 2000, 3));
    EXPECT_EQ("a new text", std::string(reinterpret_cast<char*>(*h), DSGetHandleSize(h)));
    // A span of 100 bytes from the cursor would run past the 10 bytes there are, which is error 1.
    EXPECT_EQ(1, HandleResizeSpan(&h, &cursor, 100, 0));
    DSDisposeHandle(h);
}

// Lengthening and shortening by all amounts, over all borders of the size rule.
TEST(MemoryManagerTest, KeepsContentsThroughManySizes) {
    const AutoDSHandle<> h(DSNewHandle(0));
    size_t size = 0;
    uint32_t random = 1;
    for (int i = 0; i < 3000; i++) {
        // A fixed start value and arithmetic that wraps at 32 bits give the same sequence in each
        // run, so a failure can be repeated. The shift below drops the low bits, which repeat soon
        // in such generators.
        random = random * 1664525 + 1013904223;
        // One step in ten may go up to 2499999 bytes, the others stay below 3000, where the size
        // rule has most of its borders.
        const size_t next = (random >> 8) % (i % 10 ? 3000 : 2500000);
        ASSERT_EQ(0, DSSetHandleSize(h.Get(), next));
        const size_t kept = size < next ? size : next;
        // Samples at most eight places spread over the bytes that both sizes share, because
        // comparing each byte after each step would be slow. Nothing is checked if either size is
        // 0.
        for (size_t at = 0; at < kept; at += 1 + kept / 7) ASSERT_EQ(uint8_t(at * 31), (*h)[at]) << size << " " << next;
        for (size_t at = 0; at < next; at++) (*h)[at] = uint8_t(at * 31);
        size = next;
        const size_t alignment = size < 1024 ? 8 : size < 1048576 ? 64 : 4096;
        const auto liesAt = [&](size_t offset) { return (Address(h.Get()) + offset) % alignment == 0; };
        // Accepts any of the offsets 0, 8 and 4, not just the one a new handle of this size would
        // get. Offset 4 is allowed only if the size is no multiple of 8.
        ASSERT_TRUE(liesAt(0) || liesAt(8) || (size % 8 && liesAt(4))) << size;
    }
}

// Global because the hooks below are lambdas without captures.
std::vector<std::string> gTrace;

TEST(MemoryManagerTest, TellsItsHooksAndCounts) {
    // The counters are shared with the other tests in the process, so only the differences are
    // compared.
    MemCounters before, after;
    GetMemCounters(&before);
    gTrace.clear();
    SetAllocationTraceHook([](int32_t operation, MgErr err, UHandle, size_t size, size_t oldCapacity) {
        gTrace.push_back(std::to_string(operation) + " " + std::to_string(err) + " " + std::to_string(size) + " " +
                         std::to_string(oldCapacity));
    });
    const OutOfMemoryProc old = SetOutOfMemoryProc([](size_t size) { gTrace.push_back("no " + std::to_string(size)); });
    UHandle h = DSNewHandle(10);
    DSSetHandleSize(h, 3000);
    DSDisposeHandle(h);
    // Refused on purpose: the out-of-memory hook hears of it first, then the trace hook with error
    // 2. It does not count as a handle, hence the difference of one below.
    DSNewHandle(SIZE_MAX - 8);
    // Both hooks go before the comparison, so that nothing that follows can add to the trace.
    SetAllocationTraceHook(nullptr);
    SetOutOfMemoryProc(old);
    // Each entry reads operation, error, size and old capacity. "1 0 3000 10" is the resize from
    // 10 to 3000 bytes, which is also the one move counted below.
    EXPECT_EQ((std::vector<std::string>{"0 0 10 0", "1 0 3000 10", "2 0 3000 0", "2 0 0 0", "no 18446744073709551607",
                                        "0 2 18446744073709551607 0"}),
              gTrace);
    GetMemCounters(&after);
    EXPECT_EQ(before.handles + 1, after.handles);
    EXPECT_EQ(before.resizes + 1, after.resizes);
    EXPECT_EQ(before.moves + 1, after.moves);
    SetMemCounters({7, 0, 0, 0});
    GetMemCounters(&after);
    EXPECT_EQ(7u, after.handles);
}

class BufferCacheTest : public testing::Test {
protected:
    // The service is held for the length of one test. Handles owned by locals of the test body are
    // disposed of before the destructor here runs, so they are gone before Release.
    BufferCacheTest() { EXPECT_EQ(0, GetMemoryManagerService()->Acquire()); }
    ~BufferCacheTest() override { GetMemoryManagerService()->Release(); }
};

TEST_F(BufferCacheTest, GivesBackABlockOfTheSameSize) {
    UHandle h = DSNewHandleCache(20000);
    const UPtr data = *h;
    EXPECT_EQ(0, DSDisposeHandleCache(h));
    // The order matters: the request for 20008 bytes comes first, while the block of 20000 is
    // still in the cache, and must not receive it. The second request has the exact size and gets
    // it, cleared.
    const AutoDSHandle<> other(DSNewHandleCache(20008)), same(DSNewHClrCache(20000));
    EXPECT_NE(data, *other);
    EXPECT_EQ(data, *same);
    EXPECT_EQ(0, (*same)[19999]);

    // Of six blocks the oldest goes.
    UHandle all[6];
    // The sizes run from 30000 to 30040 in steps of 8, so each block can be told apart by its
    // size.
    for (int i = 0; i < 6; i++) all[i] = DSNewHandle(30000 + 8 * i);
    const UPtr second = *all[1];
    for (UHandle one : all) DSDisposeHandleCache(one);
    // The second block, of 30008 bytes, is the oldest that must still be there after six were
    // given back.
    const AutoDSHandle<> again(DSNewHandleCache(30008));
    EXPECT_EQ(second, *again);
}

TEST_F(BufferCacheTest, ABlockTakenAgainHasItsWholeSize) {
    // The setting keeps the block when the handle shrinks to 18000 bytes. Without a new size on
    // reuse, the cached block would still report 18000. It is global, so it is switched off again
    // at the end.
    SetNeverShrinkBuffers(true);
    UHandle h = DSNewHandle(20000);
    DSSetHandleSize(h, 18000);  // in the same block
    DSDisposeHandleCache(h);
    const AutoDSHandle<> again(DSNewHandleCache(20000));
    EXPECT_EQ(20000, DSGetHandleSize(again.Get()));
    SetNeverShrinkBuffers(false);
}

// What runs with other settings has a process of its own, because the settings are fixed for all blocks.
void InOtherSettings(const char* variable, const char* value, void (*run)()) {
    // The variable has to be set before ReadMemorySettings looks at it. Failed expectations in the
    // child do not reach the parent by themselves, so the exit code carries them: 0 means none
    // failed. _exit skips the destructors of static objects inherited from the parent. run is a
    // plain function pointer, so the tests pass lambdas without captures and share data through
    // statics.
    EXPECT_EXIT(
        {
            setenv(variable, value, 1);
            ReadMemorySettings();
            run();
            _exit(testing::Test::HasFailure());
        },
        testing::ExitedWithCode(0), "");
}

TEST(MemoryGuardsTest, FindDamageWhenABlockIsUsed) {
    InOtherSettings("QXGuardBytes", "check", [] {
        DebugCapture capture;
        // Counts the messages that contain the text and then empties the list, so each call judges
        // only what was said since the previous one.
        const auto said = [&](const char* text) {  // once
            int found = 0;
            for (const auto& message : capture.Messages()) found += message.text.find(text) != std::string::npos;
            capture.Messages().clear();
            return found == 1;
        };
        // Byte 100 is the first one behind the data. Flipping the same bit twice restores the
        // guard, so that each step starts with an intact block.
        UHandle h = DSNewHandle(100);
        EXPECT_EQ(0, DSCheckHandle(h));
        (*h)[100] ^= 1;
        EXPECT_EQ(3, DSCheckHandle(h));
        EXPECT_TRUE(said("Memory corruption detected:  buffer overrun at pointer "));
        (*h)[100] ^= 1;
        ASSERT_EQ(0, DSSetHandleSize(h, 5000));
        EXPECT_EQ(0, DSCheckHandle(h));
        (*h)[-1] ^= 1;
        // A disposal that finds damage returns 3 and leaves the block in place, which is why h can
        // still be repaired and used below.
        EXPECT_EQ(3, DSDisposeHandle(h));
        EXPECT_TRUE(said("buffer underrun at pointer "));
        (*h)[-1] ^= 1;
        // Both writes change two digits inside a guard, one in front of the data and one behind
        // the 5000 bytes. This is reported as a block from another version, not as an overrun or
        // underrun.
        std::memcpy(*h - 5, "13", 2);
        std::memcpy(*h + 5003, "13", 2);
        EXPECT_EQ(3, DSCheckHandle(h));
        EXPECT_TRUE(said("was passed from Qarnix version 13"));

        UPtr p = DSNewPtr(7);
        p[7] = 0;
        EXPECT_EQ(3, DSCheckPtr(p));
        EXPECT_TRUE(said("(pointer block of 7 bytes)"));
        // This message stays in the list, but it names 7 bytes, so the count for the block of 9
        // bytes below is still one.
        EXPECT_EQ(3, DSDisposePtr(p));
        // Blocks from TrackedMalloc have the same guards; here the damage is found by the freeing
        // call.
        auto* tracked = static_cast<uint8_t*>(TrackedMalloc(9));
        tracked[9] = 0;
        TrackedFree(tracked);
        EXPECT_TRUE(said("(pointer block of 9 bytes)"));
    });
}

TEST(MemoryGuardsTest, DamagedChainsAreReportedWithoutTheLock) {
    InOtherSettings("QXHandleCheck", "all", [] {
        alarm(20);  // a report under the lock would never end
        // Static, so that the lambda without captures can reach it.
        static std::vector<UHandle> all(10000);
        const auto makeAll = [] {
            for (UHandle& h : all) h = DSNewHandle(1);
        };
        // After all are made and disposed of, a freed master pointer holds the link to the next
        // free one with the low bit set. The value 1 is therefore the end of a chain, and
        // replacing it with the pointer's own address closes the chain into a loop.
        makeAll();
        for (UHandle h : all) DSDisposeHandle(h);
        for (UHandle h : all)  // the last one of each chain goes on to itself
            if (reinterpret_cast<uintptr_t>(*h) == 1) *h = reinterpret_cast<UPtr>(reinterpret_cast<uintptr_t>(h) | 1);
        static int reports;
        SetDebugOutputProc([](const char*, int32_t, int32_t, uint32_t, const char* text, void*) {
            // The counter goes up only for the matching text. The first report continues below and
            // makes handles, which needs the lock; later ones return here but are still counted.
            if (std::strcmp(text, "freemaster chain isn't NULL terminated!") || reports++) return;
            SetMemoryChecking(false);
            for (int i = 0; i < 6000; i++) DSNewHandle(1);  // more than the thread has free
        });
        // Switched on only after the chains are damaged, so that the check below is what finds
        // them.
        SetMemoryChecking(true);
        EXPECT_EQ(0, DSHeapCheck(0));
        EXPECT_EQ(1, reports);
    });
}

TEST(MemoryGuardsTest, AreChosenByKind) {
    // The value is compared with its case: "check" turns guards on in the test above, while
    // "Check" leaves memory plain.
    InOtherSettings("QXGuardBytes", "Check", [] { EXPECT_TRUE(gMemorySettings.plain); });
    InOtherSettings("QXGuardBytes_Ptr", "alloc", [] {
        UPtr p = DSNewPtr(7);
        // The mark directly follows the 7 bytes, without padding.
        EXPECT_EQ(0, std::memcmp(p + 7, "ZEK14MEM", 8));
        p[7] = 0;
        EXPECT_EQ(0, DSDisposePtr(p));  // written, but not looked at
        // The variable for pointers leaves the mode of handles at 0.
        EXPECT_EQ(0, gMemorySettings.handleMode);
    });
    InOtherSettings("QXHandleCheck", "resize", [] { EXPECT_EQ(1, gMemorySettings.checkLevel); });
}

TEST(MemoryManagerServiceTest, ReportsAndFreesWhatIsLeft) {
    InOtherSettings("QXHandleCheck", "all", [] {  // all handles go with the service, also those of other tests
        ASSERT_EQ(0, GetMemoryManagerService()->Acquire());
        UHandle h = DSNewHandle(100);
        DebugCapture capture;
        GetMemoryManagerService()->Release();
        EXPECT_TRUE(capture.Has(kDPrintf, "Recovered 1 Handles for 100 bytes."));
        // Has to come before the next handle is made, which might take over the same master
        // pointer and make h look live again.
        EXPECT_EQ(3, DSDisposeHandle(h));
        UHandle next = DSNewHandle(5);  // a host may start the engine again
        EXPECT_EQ(0, DSCheckHandle(next));
        EXPECT_EQ(0, DSDisposeHandle(next));
    });
}

TEST(MemoryManagerServiceTest, LocksTheMemoryOfRealTimeTargets) {
    const struct {
        const char *never, *message;
    } cases[] = {{"0", "Locking all process memory."}, {"1", "Locking all process memory: inhibited by INI token."}};
    for (const auto& c : cases) {
        // Static because the lambda below captures nothing. It is set before the child starts,
        // which then sees the value of this round.
        static const char* message;
        message = c.message;
        InOtherSettings("QXRT_NEVER_MLOCK", c.never, [] {
            TestApp app;
            app.realTime = true;
            DebugCapture capture;
            EXPECT_EQ(0, GetMemoryManagerService()->Acquire());
            // The two texts differ right after "memory", in a full stop or a colon, so neither
            // contains the other.
            EXPECT_TRUE(capture.Has(kDPrintf, message));
            GetMemoryManagerService()->Release();
        });
    }
}

TEST(MemoryStatsTest, KnowsTheMachine) {
    MemStatsRecord stats;
    EXPECT_EQ(0, DSMemStats(&stats));
    EXPECT_GT(stats.totPhysSize, stats.totFreeSize);
    EXPECT_GT(stats.totFreeSize, 0u);
    EXPECT_GT(stats.totAllocSize, 1000000u);
    uint32_t high, low;
    // Outputs that are not wanted may be null. The size comes in two halves, put together below as
    // high * 2^32 + low.
    EXPECT_EQ(0, DSMemStats2(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &high, &low,
                             nullptr, nullptr));
    EXPECT_EQ(stats.totPhysSize, uint64_t{high} << 32 | low);
    SetMemoryChecking(true);
    EXPECT_EQ(0, DSHeapCheck(1));
    const AutoDSHandle<> h(DSNewHandle(8));
    // The handle is made while checking is on and disposed of after it is off, when the scope
    // ends.
    SetMemoryChecking(false);
}

TEST(MemoryStatsTest, SwapsBlocks) {
    std::string a(700, 'a'), b(700, 'b');
    // The two places differ in their alignment, and bytes stay on both sides: 1 + 650 + 49 and 5 +
    // 650 + 45 make 700 each. Those neighbours must keep their letter.
    SwapBlock(&a[1], &b[5], 650);
    EXPECT_EQ("a" + std::string(650, 'b') + std::string(49, 'a'), a);
    EXPECT_EQ("bbbbb" + std::string(650, 'a') + std::string(45, 'b'), b);
}

// More handles than several blocks of master pointers hold, so that blocks are added while others check.
TEST(MemoryManagerThreadTest, HandlesStayTrueWhileOthersAreMade) {
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; t++) {
        // t is captured by value, since the loop variable changes while the threads start.
        threads.emplace_back([t] {
            std::vector<UHandle> all(10000);
            for (UHandle& h : all) {
                h = DSNewHandle(8);
                std::memset(*h, t, 8);
            }
            for (int i = 0; i < 10000; i += 3) {  // freed ones are made again, here or on another thread
                DSDisposeHandle(all[i]);
                all[i] = DSNewHandle(8);
                std::memset(*all[i], t, 8);
            }
            // Mismatches are summed and reported once per thread. The byte compared is the
            // thread's own number, so a handle given to two threads would show up here.
            int wrong = 0;
            for (UHandle h : all) wrong += DSCheckHandle(h) != 0 || DSGetHandleSize(h) != 8 || (*h)[7] != t;
            for (UHandle h : all) wrong += DSDisposeHandle(h) != 0;
            EXPECT_EQ(0, wrong);
        });
    }
    for (std::thread& thread : threads) thread.join();
}

// Blocks of all small sizes that grow and shrink, and are made again from what others have left. Each is full of one
// value, which another one would overwrite if they overlapped.
TEST(MemoryManagerThreadTest, SmallDataGrowAndShrink) {
    std::vector<std::thread> threads;
    for (uint32_t t = 0; t < 2; t++) {
        // Each thread starts its sequence from its own number, so the two take different steps.
        threads.emplace_back([random = t]() mutable {
            struct {
                UHandle h = DSNewHandle(0);
                size_t size = 0;
                uint8_t value = 0;
            } all[50];
            int wrong = 0;
            for (uint32_t i = 0; i < 50000; i++) {
                random = random * 1664525 + 1013904223;
                auto& one = all[(random >> 8) % 50];
                if (i % 17 == 0) {
                    wrong += DSDisposeHandle(one.h) != 0;
                    // Assigning an empty value runs the member initializers again and thereby
                    // makes a new handle. The old one has to be disposed of first, because its
                    // pointer is overwritten.
                    one = {};
                }
                // Two steps in three grow by 0 to 12 bytes; the third jumps to a size below 1500,
                // which may be larger or smaller.
                const size_t size = i % 3 ? one.size + i % 13 : (random >> 16) % 1500;
                wrong += DSSetHandleSize(one.h, size) != 0;
                // Only the bytes that both sizes share must still have the old value. If either is
                // 0 there is nothing to compare and the check passes.
                wrong +=
                    !std::all_of(*one.h, *one.h + std::min(one.size, size), [&](uint8_t b) { return b == one.value; });
                one.size = size;
                one.value = static_cast<uint8_t>(i);
                std::memset(*one.h, one.value, size);
            }
            for (auto& one : all) wrong += DSDisposeHandle(one.h) != 0;
            EXPECT_EQ(0, wrong);
        });
    }
    for (std::thread& thread : threads) thread.join();
}

// Texts and arrays that loops append to, byte by byte.
TEST(MemoryManagerThreadTest, DataThatGrowInSmallStepsSeldomMove) {
    const size_t end = kAddressSanitizer ? 5000 : 200000;  // there they move with every step
    UHandle h = DSNewHandle(4);
    size_t moves = 0;
    for (size_t size = 5; size < end; size++) {
        const uint8_t* before = *h;
        ASSERT_EQ(0, DSSetHandleSize(h, size));
        moves += *h != before;
        (*h)[size - 1] = static_cast<uint8_t>(size * 7);
    }
    // The byte at index i was written when the size was i + 1. The first four were not written, so
    // the check starts at 4.
    for (size_t i = 4; i < end - 1; i++) ASSERT_EQ(uint8_t((i + 1) * 7), (*h)[i]);
    // With AddressSanitizer the bound is met even if each of the 4995 steps moves the data.
    EXPECT_LT(moves, kAddressSanitizer ? end : 500);  // small ones follow their size: twice in 8 steps
    DSDisposeHandle(h);
}

// AddressSanitizer moves data with every resize; here they stay in their block while it has room.
TEST(MemoryManagerThreadTest, LargeDataGrowAndShrink) {
    std::vector<std::thread> threads;
    for (int t = 0; t < 2; t++) {
        threads.emplace_back([t] {
            UHandle h = DSNewHClr(4);
            std::vector<uint8_t> expected(4);
            // The vector is the model: like DSSetHSzClr it fills new bytes with zero. The last
            // byte of each size gets a mark, which later growth leaves inside the data.
            const auto resize = [&](size_t size) {
                ASSERT_EQ(0, DSSetHSzClr(h, size));
                expected.resize(size);
                (*h)[size - 1] = expected[size - 1] = static_cast<uint8_t>(size / 100 + t);
            };
            // Grows by a seventh each time: 100000, 114285, 130611 and so on. Then come small
            // cuts, one cut to half, and small growth into the room that this may have left.
            for (size_t size = 100000; size < 12000000; size += size / 7) resize(size);
            for (int i = 0; i < 10; i++) resize(expected.size() - 4096);
            resize(expected.size() / 2);
            for (int i = 0; i < 40; i++) resize(expected.size() + 5000);
            EXPECT_EQ(expected.size(), static_cast<size_t>(DSGetHandleSize(h)));
            EXPECT_EQ(0, std::memcmp(*h, expected.data(), expected.size()));
            DSDisposeHandle(h);
        });
    }
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
