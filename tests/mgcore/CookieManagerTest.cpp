/*
 * Checks jars that hand out numbered cookies for small records and must refuse a cookie once it is
 * disposed. A cookie combines a slot with a generation, so a slot can be used again without making
 * old cookies valid. The tests go through the C functions and the class templates, fill a jar to
 * its limit, list its cookies and count references. The last one lets reader threads race a writer
 * that keeps replacing the shared cookie.
 */
#include "mgcore/CookieManager.h"

#include <cstring>
#include <set>
#include <thread>
#include <vector>

#include "DebugCapture.h"
#include "mgcore/MemoryManager.h"

namespace {

// The low 20 bits of a cookie are its slot and the 12 above them its generation: 0x300005 is slot
// 5 of generation 3. Generations run from 1 to 4095, so 0 is never a valid cookie.
constexpr uint32_t kSlots = 1u << 20;

uint32_t Slot(MagicCookie cookie) {
    return cookie % kSlots;
}
uint32_t Generation(MagicCookie cookie) {
    return cookie / kSlots;
}

TEST(CookieManagerTest, RefusesStaleCookies) {
    MagicCookieJar jar = MCNewJar();
    uint64_t info = 11, out = 0;
    const MagicCookie first = MCNewCookie(jar, &info);
    info = 22;
    const MagicCookie second = MCNewCookie(jar, &info);
    EXPECT_EQ(0u, Slot(first));
    EXPECT_EQ(1u, Slot(second));
    // The generation counts on through the jar and not for each slot. After 4095 comes 1, as 4095
    // % 4095 + 1 shows.
    EXPECT_EQ(Generation(first) % 4095 + 1, Generation(second));

    EXPECT_EQ(0, MCDisposeCookie(jar, first, &out));
    EXPECT_EQ(11u, out);
    info = 33;
    const MagicCookie third = MCNewCookie(jar, &info);
    void* ptr = &out;
    // A disposed cookie, two with generation 0, and two that have the generation of a live cookie
    // but a slot that was never given out.
    for (MagicCookie bad : {first, MagicCookie{0}, MagicCookie{1}, third + 70, third + 100000}) {
        // Set to something else in each round, to show that a refused call clears the result.
        out = 5;
        EXPECT_EQ(1, MCGetCookieInfo(jar, bad, &out));
        EXPECT_EQ(0u, out);
        EXPECT_EQ(1, MCGetCookieInfoPtr(jar, bad, &ptr));
        EXPECT_EQ(nullptr, ptr);
        EXPECT_EQ(1, MCSetCookieInfo(jar, bad, &info));
        EXPECT_EQ(1, MCDisposeCookie(jar, bad, nullptr));
        EXPECT_FALSE(MCIsACookie(jar, bad));
    }
    EXPECT_EQ(0, MCGetCookieInfo(jar, third, &out));
    EXPECT_EQ(33u, out);
    info = 22;
    EXPECT_EQ(second, MCGetCookieForInfo(jar, &info));
    // The record 11 went with the first cookie, so the search finds only live ones.
    info = 11;
    EXPECT_EQ(0u, MCGetCookieForInfo(jar, &info));
    DebugCapture capture;
    MCDisposeJar(jar);
    EXPECT_TRUE(capture.Has(kDPrintf, "Disposing jar with 2 cookies remaining"));
}

TEST(CookieManagerTest, GenerationsNeverReachZero) {
    CookieJar<uint64_t> jar;
    ASSERT_EQ(0, jar.Create());
    uint32_t last = 0;
    // More rounds than the 4095 generations, so the step from 4095 to 1 is taken.
    for (int i = 0; i < 5000; ++i) {
        const MagicCookie cookie = jar.NewCookie(1);
        if (last) {
            ASSERT_EQ(last == 4095 ? 1 : last + 1, Generation(cookie));
        }
        last = Generation(cookie);
        ASSERT_EQ(0, jar.DisposeCookie(cookie));
    }
    jar.Dispose();
}

// A program keeps the number of a file that it has closed, and opens others, one after the other or a few at a time.
TEST(CookieManagerTest, OldCookiesDontComeAgainAmongAMillionNewOnes) {
    for (const size_t atOnce : {1, 2, 15}) {
        CookieJar<uint64_t> jar;
        ASSERT_EQ(0, jar.Create());
        const MagicCookie old = jar.NewCookie(1);
        jar.DisposeCookie(old);
        std::vector<MagicCookie> open(atOnce);
        // Generations alone would repeat about 244 times in a million cookies. The old number
        // stays unused only if its slot isn't given out again at the same generation.
        for (size_t i = 0; i < 1000000; i++) {
            MagicCookie& next = open[i % atOnce];
            // In the first rounds the entry is still 0, and disposing that gives 1; later ones
            // must give 0.
            ASSERT_EQ(next == 0, jar.DisposeCookie(next));
            next = jar.NewCookie(2);
            ASSERT_NE(old, next) << i;
        }
        jar.Dispose();
    }
}

TEST(CookieManagerTest, FillsEverySlotThenRefuses) {
    CookieJar<uint64_t> jar;
    ASSERT_EQ(0, jar.Create());
    MagicCookie sample = 0;
    for (uint32_t i = 0; i < kSlots; ++i) {
        const MagicCookie cookie = jar.NewCookie(i);
        // A new jar gives out its slots in order, from 0 to 1048575.
        ASSERT_EQ(i, Slot(cookie));
        ASSERT_NE(0u, Generation(cookie));
        if (i == 777777) sample = cookie;
    }
    EXPECT_EQ(0u, jar.NewCookie(1));
    EXPECT_EQ(kSlots, jar.JarSize());
    uint64_t out = 0;
    EXPECT_EQ(0, jar.DisposeCookie(sample, &out));
    EXPECT_EQ(777777u, out);
    // The jar is full but for this slot, so the new cookie has to take it.
    EXPECT_EQ(777777u, Slot(jar.NewCookie(1)));
    jar.Dispose();
    EXPECT_FALSE(jar.IsValid());
    EXPECT_EQ(0u, jar.NewCookie(1));
}

TEST(CookieManagerTest, BigJarsCopyExactlyTheirSize) {
    MagicCookieJar jar = MCNewBigJar(20);
    const char info[] = "abcdefghijklmnopqrstuvwxyz";
    const MagicCookie cookie = MCNewCookie(jar, info);
    char out[24];
    // The dashes show where a copy ends: after 20 characters, the record size of the jar, the last
    // four must still be there.
    std::memset(out, '-', sizeof out);
    EXPECT_EQ(0, MCGetCookieInfo(jar, cookie, out));
    EXPECT_EQ("abcdefghijklmnopqrst----", std::string(out, 24));
    // From g to z there are exactly 20 letters, so the copy ends with the last one.
    EXPECT_EQ(0, MCSetCookieInfo(jar, cookie, info + 6));
    std::memset(out, '-', sizeof out);
    EXPECT_EQ(0, MCDisposeCookie(jar, cookie, out));
    EXPECT_EQ("ghijklmnopqrstuvwxyz----", std::string(out, 24));
    MCDisposeJar(jar);
    EXPECT_EQ(nullptr, MCNewBigJar(UINT32_MAX));
}

TEST(CookieManagerTest, ListsLiveCookies) {
    BaseCookieJar jar;
    CookieList list;
    // A jar that wasn't created yet gives a list without an error.
    EXPECT_EQ(0, jar.GetCookieList(&list));
    ASSERT_EQ(0, jar.Create(8, 0));
    CountedCookieHandle counted = nullptr;
    EXPECT_EQ(0, MCGetCookieList(jar.GetJar(), &counted));
    // Just the count: an empty list is a handle of 4 bytes.
    EXPECT_EQ(4, DSGetHandleSize(reinterpret_cast<UHandle>(counted)));
    DSDisposeHandle(reinterpret_cast<UHandle>(counted));

    MagicCookie cookies[100];
    for (uint64_t i = 0; i < 100; ++i) cookies[i] = jar.NewCookie(&i);
    for (int i = 0; i < 98; ++i) jar.DisposeCookie(&cookies[i], nullptr);
    ASSERT_EQ(0, jar.GetCookieList(&list));
    ASSERT_EQ(2, CookieListCount(&list));
    EXPECT_EQ(cookies[98], CookieListGetAt(&list, 0));
    EXPECT_EQ(cookies[99], CookieListGetAt(&list, 1));
    // An index past the end reads as 0, while setting a bad index gives 1. An entry added by a
    // resize also reads as 0.
    EXPECT_EQ(0u, CookieListGetAt(&list, 2));
    EXPECT_EQ(1, CookieListSetAt(&list, -1, 7));
    EXPECT_EQ(1, CookieListResize(&list, -1));
    EXPECT_EQ(0, CookieListResize(&list, 3));
    EXPECT_EQ(0u, CookieListGetAt(&list, 2));
    CookieListDispose(&list);
    jar.Dispose();
}

TEST(CookieManagerTest, LastReferenceDisposes) {
    RefCountedCookieJar<uint64_t> jar;
    ASSERT_EQ(0, jar.Create());
    const MagicCookie cookie = jar.NewCookie(7);
    uint64_t out = 0;
    EXPECT_TRUE(jar.AcquireCookie(cookie, &out));
    EXPECT_EQ(7u, out);
    // ReleaseCookie gives the count from before the call. A new cookie has one reference and the
    // acquire added one, so 2 and 1 follow; the 1 disposes it, and the next call finds nothing.
    EXPECT_EQ(2u, jar.ReleaseCookie(cookie));
    EXPECT_EQ(1u, jar.ReleaseCookie(cookie));
    EXPECT_EQ(0u, jar.ReleaseCookie(cookie));
    EXPECT_FALSE(jar.AcquireCookie(cookie, &out));
    EXPECT_EQ(0u, out);
    EXPECT_EQ(0u, jar.JarSize());

    const MagicCookie full = jar.NewCookie(8);
    // With the first reference this makes 1048575, the highest count. The refused acquire after it
    // leaves the cookie valid.
    for (uint32_t i = 1; i < kSlots - 1; ++i) ASSERT_TRUE(jar.AcquireCookie(full, &out));
    EXPECT_FALSE(jar.AcquireCookie(full, &out));  // one more reference would wrap the count
    EXPECT_EQ(0, jar.GetCookieInfo(full, &out));
    EXPECT_EQ(kSlots - 1, jar.ReleaseCookie(full));
    EXPECT_EQ(0, jar.DisposeCookie(full));  // whatever references there are
    jar.Dispose();
}

// Readers hold on to cookies that another thread keeps disposing and whose slots it reuses.
TEST(CookieManagerThreadTest, ReadersNeverSeeAnotherRecord) {
    RefCountedCookieJar<uint64_t> jar;
    ASSERT_EQ(0, jar.Create());
    MagicCookie shared = 0;
    bool stop = false;
    uint32_t wrong = 0;
    std::thread readers[3];
    for (std::thread& reader : readers)
        reader = std::thread([&] {
            while (!__atomic_load_n(&stop, __ATOMIC_RELAXED)) {
                const MagicCookie cookie = __atomic_load_n(&shared, __ATOMIC_ACQUIRE);
                uint64_t info = 0;
                // The record of a cookie says its generation.
                if (!jar.GetCookieInfo(cookie, &info) && info != Generation(cookie)) __atomic_fetch_add(&wrong, 1, 0);
                if (!jar.AcquireCookie(cookie, &info)) continue;
                // A reader that got a reference must see the record of its own cookie. A failed
                // call is no error here, as the writer may have disposed the cookie in between.
                if (info != Generation(cookie)) __atomic_fetch_add(&wrong, 1, 0);
                jar.ReleaseCookie(cookie);
            }
        });
    MagicCookie cookie = jar.NewCookie(0);
    for (int i = 0; i < 40000; ++i) {
        const MagicCookie old = cookie;
        // Only this thread makes cookies, so it can tell the next generation and store it as the
        // record before the cookie exists.
        cookie = jar.NewCookie(Generation(old) % 4095 + 1);
        // Pairs with the acquire load of the readers, so they see the finished record behind the
        // cookie. The very first cookie is never shared; its record is 0 and would count as wrong.
        __atomic_store_n(&shared, cookie, __ATOMIC_RELEASE);
        // Odd rounds dispose the cookie even while readers hold it. Even rounds drop only the
        // writer's reference, and a reader may be the last to let go.
        if (i % 2)
            jar.DisposeCookie(old);
        else
            jar.ReleaseCookie(old);
    }
    __atomic_store_n(&stop, true, __ATOMIC_RELAXED);
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(0u, wrong);
    // All readers have ended and returned their references, so only the writer's own is left.
    EXPECT_EQ(1u, jar.ReleaseCookie(cookie));
    EXPECT_EQ(0u, jar.JarSize());
    jar.Dispose();
}

}  // namespace
