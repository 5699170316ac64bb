/*
 * Calls the set and map routines by number, as compiled code does, and checks their results on
 * null, filled and copied collections. The fixture supplies a table of four types, which the
 * routines that make collections and iterators look up by index. Sets and maps made by the
 * routines are deleted by the tests, and iterators go back through the routine for their type.
 */
#include <cstring>

#include "execsys/CallbackModule.h"
#include "execsys/GencodeCallbacksRegistry.h"
#include "gencode/CallbackModules.h"
#include "tdcore/GCollection.h"
#include "tdcore/TDCollection.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"

namespace {

// As compiled code calls them: by index.
template <class Result, class... Arguments>
Result Call(int16_t index, Arguments... arguments) {
    // The argument types are deduced and become the signature of the cast, so nothing checks them
    // against the routine. That is why callers write uint32_t{kGCopy}, 0u or a static_cast for
    // null: a plain int or nullptr would give another signature.
    const gencode::Routine routine = gencode::GetCollectionsCallbacks()->GetRoutine(index);
    return reinterpret_cast<Result (*)(Arguments...)>(routine)(arguments...);
}

class CollectionsCallbacksTest : public testing::Test {
protected:
    CollectionsCallbacksTest() {
        for (const TDImpPtr& type :
             {GetInt32TDR(), GetFloat64TDR(), MakeSetTD(GetInt32TDR()), MakeMapTD(GetInt32TDR(), GetFloat64TDR())}) {
            uint32_t index;
            EXPECT_EQ(0, m_types.AddTD(type, 0, &index));
        }
    }
    // These values are the positions at which the constructor adds its types, and the constructor
    // drops the indices it gets. Adding or moving a type there means changing this list in step.
    enum TypeIndex : uint32_t { kInt32, kFloat64, kSet, kMap };
    const DSTM* Types() const { return &m_types; }
    template <class T>
    static void* Address(T& value) { return &value; }

private:
    // Stands ahead of m_types so that it is built before the table and destroyed after it.
    StartTypes m_start;
    DSTM m_types;
};

TEST_F(CollectionsCallbacksTest, NullIsAnEmptyCollection) {
    GSet* none = nullptr;
    GMap* noMap = nullptr;
    int32_t element = 1;
    double value = 7;
    bool missing = false;
    EXPECT_EQ(0u, Call<uint64_t>(0, none));
    EXPECT_TRUE(Call<uint8_t>(1, none));
    // An insertion has nowhere to go without a set, so it is the one call here that fails, with 1.
    EXPECT_EQ(1, Call<MgErr>(3, none, Address(element), uint32_t{kGCopy}, &missing));
    EXPECT_FALSE(Call<uint8_t>(9, none, Address(element)));
    Call<void>(7, none, Address(element), &missing);
    EXPECT_TRUE(missing);
    missing = false;
    // With a null map the value stays at 7. A real map without the key sets it to zero instead, as
    // MapsGiveTheirPairs shows.
    EXPECT_EQ(0, Call<MgErr>(21, noMap, Address(element), Address(value), &missing));
    EXPECT_TRUE(missing);
    EXPECT_EQ(7, value);
    // At the end of a walk, and so at once for null, routine 34 returns its last argument. Routine
    // 35 returns its third, as its fourth is the room for a pair.
    EXPECT_EQ(Address(value), Call<void*>(34, none, GIterator{}, Address(value)));
    EXPECT_EQ(Address(value), Call<void*>(35, noMap, GIterator{}, Address(value), Address(element)));
    EXPECT_EQ(nullptr, gencode::GetCollectionsCallbacks()->GetRoutine(40));
}

TEST_F(CollectionsCallbacksTest, SetsAreFilledCopiedAndWalked) {
    GSet *set = nullptr, *copy = nullptr, *empty = nullptr;
    const void* nothing = nullptr;
    for (GSet** place : {&set, &empty})
        ASSERT_EQ(0, Call<MgErr>(2, place, 0u, Types(), uint32_t{kInt32}, nothing, nothing));
    GSet* const same = set;
    // A place that already holds a set keeps it, so making one twice neither replaces nor leaks
    // it.
    EXPECT_EQ(0, Call<MgErr>(2, &set, 0u, Types(), uint32_t{kInt32}, nothing, nothing));
    EXPECT_EQ(same, set);
    // The second 5 is a duplicate and adds nothing, which leaves two elements, walked below as 3
    // and then 5.
    for (int32_t element : {5, 3, 5})
        EXPECT_EQ(0, Call<MgErr>(3, set, Address(element), uint32_t{kGCopy}, static_cast<bool*>(nullptr)));
    EXPECT_EQ(2u, Call<uint64_t>(0, set));
    EXPECT_EQ(0, Call<int32_t>(6, static_cast<GSet*>(nullptr), empty, uint8_t{0}));
    EXPECT_EQ(-1, Call<int32_t>(6, empty, set, uint8_t{0}));

    ASSERT_EQ(0, Call<MgErr>(4, set, &copy));
    EXPECT_EQ(0, Call<int32_t>(6, set, copy, uint8_t{1}));
    GIterator iterator = nullptr;
    // Order matters from here: 36 makes the iterator for the type, 33 sets it to the start, 34
    // gives an element and steps on, and 38 frees it and clears the pointer.
    ASSERT_EQ(0, Call<MgErr>(36, Types(), uint32_t{kSet}, 0u, &iterator));
    Call<void>(33, copy, iterator);
    EXPECT_EQ(3, *Call<const int32_t*>(34, copy, iterator, nothing));
    EXPECT_EQ(5, *Call<const int32_t*>(34, copy, iterator, nothing));
    EXPECT_EQ(nullptr, Call<const int32_t*>(34, copy, iterator, nothing));
    Call<void>(38, Types(), uint32_t{kSet}, 0u, &iterator);
    EXPECT_EQ(nullptr, iterator);

    // The place still holds the copy with 3 and 5. Copying null over it must leave a real, empty
    // set there, not a null one.
    ASSERT_EQ(0, Call<MgErr>(4, static_cast<GSet*>(nullptr), &copy));
    ASSERT_TRUE(copy);
    EXPECT_TRUE(Call<uint8_t>(1, copy));
    for (GSet* made : {set, copy, empty}) delete made;
}

TEST_F(CollectionsCallbacksTest, MapsGiveTheirPairs) {
    GMap* map = nullptr;
    const void* nothing = nullptr;
    bool* unasked = nullptr;
    ASSERT_EQ(0, Call<MgErr>(16, &map, 0u, Types(), uint32_t{kInt32}, uint32_t{kFloat64}, nothing, nothing, nothing));
    for (int32_t key : {2, 1}) {
        double value = key * 1.5;
        EXPECT_EQ(0, Call<MgErr>(17, map, Address(key), uint32_t{kGCopy}, Address(value), uint32_t{kGCopy}, unasked,
                                 unasked));
    }
    int32_t key = 2;
    EXPECT_EQ(3, *Call<double*>(23, map, Address(key)));
    GIterator iterator = nullptr;
    ASSERT_EQ(0, Call<MgErr>(37, Types(), uint32_t{kMap}, 0u, &iterator));
    Call<void>(32, map, iterator);
    // Has the native layout of a key followed by its value, with whatever padding the double
    // needs.
    struct {
        int32_t key;
        double value;
    } pair;
    EXPECT_EQ(Address(pair), Call<void*>(35, map, iterator, static_cast<void*>(nullptr), Address(pair)));
    EXPECT_TRUE(pair.key == 1 && pair.value == 1.5);
    // Routine 35 has stepped past key 1, so the key at the iterator is now 2.
    EXPECT_EQ(2, *Call<const int32_t*>(30, map, iterator));
    Call<void>(39, Types(), uint32_t{kMap}, 0u, &iterator);
    EXPECT_EQ(nullptr, iterator);

    double value = 9;
    bool missing = false;
    key = 4;
    EXPECT_EQ(0, Call<MgErr>(21, map, Address(key), Address(value), &missing));
    EXPECT_TRUE(missing && value == 0);
    delete map;
}

}  // namespace
