/*
 * Checks sorting, binary search, lists of object pointers and the reversal of byte order. The
 * sorting tests compare with the standard library or with known results and share two comparison
 * functions that count their calls. The list tests work on one handle per test and read it back as
 * a string of letters, so each step can be compared at a glance.
 */
#include "mgcore/Sorting.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "DebugCapture.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Numerics.h"

namespace {

// Both comparison functions add to it, so a test that reads it must set it to 0 first.
int32_t gCompares;
int32_t CompareFirstByte(const void* a, const void* b) {
    gCompares++;
    return *static_cast<const uint8_t*>(a) - *static_cast<const uint8_t*>(b);
}
// The difference must fit into int32_t, which holds for the keys here: they stay within a few
// thousand.
int32_t CompareI32(const void* a, const void* b) {
    gCompares++;
    return *static_cast<const int32_t*>(a) - *static_cast<const int32_t*>(b);
}

TEST(QSortTest, SortsElementsOfAnySize) {
    for (int32_t size : {1, 2, 4, 5, 6, 8, 16, 20}) {
        for (int32_t count : {0, 1, 2, 3, 4, 5, 200}) {
            // The extra byte 0xEE behind the last element shows a write past the end, as it is
            // part of the comparison.
            std::vector<uint8_t> bytes(static_cast<size_t>(size * count) + 1, 0xEE);
            // All bytes of an element are equal, so sorting single bytes gives the same result as
            // sorting whole elements. With size 4 the elements are filled with 0, 77, 154, then
            // 231 % 200 = 31. 77 and 200 share no factor, so even 200 elements all differ.
            for (size_t i = 0; i < bytes.size() - 1; i++) bytes[i] = i / static_cast<size_t>(size) * 77 % 200;
            std::vector<uint8_t> expected = bytes;
            std::sort(expected.begin(), expected.end() - 1);
            QSort(bytes.data(), count, size, CompareFirstByte);
            EXPECT_EQ(expected, bytes) << count << " elements of " << size;
        }
    }
}

TEST(QSortTest, StaysFastForOrderedAndEqualKeys) {
    const struct { const char* what; int32_t (*key)(int32_t); } cases[] = {
        {"ordered", [](int32_t i) { return i; }}, {"backwards", [](int32_t i) { return -i; }},
        {"equal", [](int32_t) { return 7; }}, {"up and down", [](int32_t i) { return i < 2000 ? i : 4000 - i; }},
    };
    for (const auto& c : cases) {
        std::vector<int32_t> keys(4000);
        for (int32_t i = 0; i < 4000; i++) keys[static_cast<size_t>(i)] = c.key(i);
        gCompares = 0;
        QSort(keys.data(), 4000, 4, CompareI32);
        EXPECT_TRUE(std::is_sorted(keys.begin(), keys.end())) << c.what;
        // 4000 keys need about 48000 comparisons at n log n, but some 8 million if every pair is
        // compared. The limit lies between them and catches a sort that turns quadratic.
        EXPECT_LT(gCompares, 200000) << c.what;
    }
}

TEST(QSortTest, SortsAColumnAndPassesAnArgument) {
    int32_t rows[][2] = {{3, 1}, {1, 2}, {2, 3}};
    // Sorts keys of 4 bytes that lie 8 bytes apart and moves nothing else. If whole rows moved,
    // rows[0][1] would be 2.
    QSort2(rows, 3, 4, 8, CompareI32);
    EXPECT_EQ(1, rows[0][0]);
    EXPECT_EQ(1, rows[0][1]) << "the second column stays";
    int32_t direction = -1;
    // The lambda captures nothing, so the direction has to come through the argument. With -1 the
    // order turns round and 3 comes first.
    const CompareWithArgProc compare = [](const void* a, const void* b, void* arg) {
        return CompareI32(a, b) * *static_cast<int32_t*>(arg);
    };
    QSortWithArg(rows, 3, 8, compare, &direction);
    EXPECT_EQ(3, rows[0][0]);
}

TEST(BinSearchTest, TellsWhereAMissingKeyGoes) {
    const int32_t keys[] = {1, 3, 7};
    // A missing key gives -(place) - 1: 5 belongs at index 2, so the result is -3. The extra 1
    // keeps a missing key at place 0 (-1) apart from one found there (0).
    const struct { int32_t key, count, result; } cases[] = {{7, 3, 2}, {1, 3, 0}, {5, 3, -3}, {0, 3, -1}, {9, 3, -4},
    {5, 0, -1}};
    for (const auto& c : cases) EXPECT_EQ(c.result, BinSearch(keys, c.count, 4, &c.key, CompareI32)) << c.key;
}

class HObjListTest : public testing::Test {
protected:
    // The address alone identifies an object and is never read through. All subtracts the start of
    // the array to get the letter back.
    void* Object(char c) { return m_objects + c; }
    std::string All() {
        std::string all;
        for (int32_t i = 0; i < (*m_list)->cnt; i++) {
            const char* object = static_cast<char*>((*m_list)->obj[i]);
            all += object ? static_cast<char>(object - m_objects) : '-';
        }
        // Checked at every look at the list: the handle grows and shrinks in steps of 16 bytes.
        EXPECT_EQ(0, DSGetHandleSize(reinterpret_cast<UHandle>(m_list.Get())) % 16);
        return all;
    }
    char m_objects[128];
    AutoDSHandle<HObjListHandle> m_list{reinterpret_cast<HObjListHandle>(DSNewHClr(16))};
};

TEST_F(HObjListTest, KeepsItsOrder) {
    const HObjListHandle list = m_list.Get();
    const struct { char object; int32_t position; const char* all; } steps[] = {
        {'b', kHObjListEnd, "b"}, {'a', -5, "ab"}, {'d', 100, "abd"}, {'c', 2, "abcd"},
    };
    for (const auto& s : steps) {
        EXPECT_EQ(0, HObjListInsert(list, Object(s.object), s.position));
        EXPECT_EQ(s.all, All());
    }
    // The front is index 0, which turns abcd into cabd. The second call finds c there already and
    // returns 0. Swapping the ends then gives dabc.
    EXPECT_EQ(1, HObjListBringToFront(list, Object('c')));
    EXPECT_EQ(0, HObjListBringToFront(list, Object('c')));
    HObjListSwap(list, 0, 3);
    EXPECT_EQ("dabc", All());
    EXPECT_EQ(Object('c'), HObjListDelete(list, kHObjListEnd));
    EXPECT_EQ(1, HObjListSearchDelete(list, Object('a')));
    EXPECT_EQ(0, HObjListSearchDelete(list, Object('a')));
    EXPECT_EQ("db", All());
    HObjListDelete(list, 0);
    HObjListDelete(list, 0);
    // Deleting from an empty list gives null, and the handle is back at its first size.
    EXPECT_EQ(nullptr, HObjListDelete(list, 0));
    EXPECT_EQ(16, DSGetHandleSize(reinterpret_cast<UHandle>(list)));
}

TEST_F(HObjListTest, DropsNullEntries) {
    for (char c : {'a', '-', 'b', '-', '-', '-', 'c'})
        HObjListInsert(m_list.Get(), c == '-' ? nullptr : Object(c), kHObjListEnd);
    EXPECT_EQ("a-b---c", All());
    EXPECT_EQ(0, HCompactObjList(m_list.Get()));
    EXPECT_EQ("abc", All());
    // Compacting also gives memory back: the count and three pointers of 8 bytes no longer fit
    // into 16 bytes, but they do into 32.
    EXPECT_EQ(32, DSGetHandleSize(reinterpret_cast<UHandle>(m_list.Get())));
}

TEST_F(HObjListTest, ReportsWrongUse) {
    DebugCapture capture;
    // The list is empty, so even position 0 is out of range. The search in a null list makes the
    // second message.
    HObjListSwap(m_list.Get(), 0, 1);
    EXPECT_TRUE(capture.Has(4, "HObjListSwap: pos out of range"));
    EXPECT_EQ(-1, HObjListSearch(nullptr, nullptr));
    EXPECT_EQ(2u, DebugCapture::Messages().size());
}

TEST(ByteOrderTest, ReversesInPlace) {
    uint32_t word = 0x11223344;
    // Only the two halves trade places. RevBL then reverses all four bytes of that new value, and
    // returns it too.
    SwapWL(&word);
    EXPECT_EQ(0x33441122u, word);
    EXPECT_EQ(0x22114433u, RevBL(&word));
    uint64_t quad = 0x0102030405060708;
    RevBQ(&quad);
    EXPECT_EQ(0x0807060504030201u, quad);
}

}  // namespace
