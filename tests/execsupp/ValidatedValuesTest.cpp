/*
 * Checks a store of boxed 32-bit values, reached by number through runtime_ueh and by the engine's
 * functions for registered blocks. Boxes can be made only while the store is open, and each is
 * valid until it is taken. Opening the store anew makes the older boxes invalid.
 */
#include "RefObjects.h"
#include "execsupp/RegisteredBlocks.h"
#include "qxrt/Application.h"

namespace {

enum : int32_t { kNewBox = 13, kTakeBox = 14, kIsBox = 15, kOpen = 16, kClose = 17 };

template <class A, class B, class C>
int64_t Call(int32_t selector, A a, B b, C c) {
    return runtime_ueh(selector, (uint64_t)a, (uint64_t)b, (uint64_t)c);
}

class ValidatedValues : public RefObjects {
protected:
    static uint32_t* New(uint32_t value, int64_t expected = 0) {
        // Starts as a pointer that isn't null, so a null result must come from the call.
        uint32_t* box = &value;
        EXPECT_EQ(expected, Call(kNewBox, 0, &value, &box));
        return box;
    }
    // Flag 1 frees the box along with taking it; with 0 its memory is left to the caller. A box
    // that isn't valid gives UINT32_MAX, while the call itself still returns 0.
    static uint32_t Take(uint32_t* box, int32_t flags) {
        uint32_t value = 0;
        EXPECT_EQ(0, Call(kTakeBox, flags, box, &value));
        return value;
    }
    static bool IsBox(uint32_t* box) {
        uint8_t is = 2;
        EXPECT_EQ(0, Call(kIsBox, 0, box, &is));
        return is;
    }
};

TEST_F(ValidatedValues, BoxesAreValidUntilTheyAreTaken) {
    EXPECT_EQ(nullptr, New(1, 2));  // nobody has opened them
    EXPECT_EQ(1, Call(kClose, 0, 0, 0));
    EXPECT_EQ(0, Call(kOpen, 0, 0, 0));
    uint32_t *const a = New(70), *const b = New(80), *const c = New(90);
    EXPECT_TRUE(IsBox(a));
    EXPECT_EQ(70u, Take(a, 0));
    EXPECT_FALSE(IsBox(a));
    EXPECT_EQ(UINT32_MAX, Take(a, 1));
    EXPECT_EQ(70u, *a);  // it was not freed
    DSDisposePtr(reinterpret_cast<UPtr>(a));
    EXPECT_EQ(80u, Take(b, 1));
    EXPECT_EQ(1, Call(kOpen, 0, 0, 0));  // anew
    EXPECT_FALSE(IsBox(c));
    New(100);
    EXPECT_EQ(0, Call(kClose, 0, 0, 0));  // frees what is left
    EXPECT_EQ(UINT32_MAX, Take(c, 1));
}

TEST_F(ValidatedValues, AreTheEnginesRegisteredBlocks) {
    void* block = &block;
    NewRegisteredBlock(&block, 5);
    EXPECT_EQ(nullptr, block);
    EXPECT_EQ(-1, CheckRegisteredBlock(&block, 0, 0));
    EXPECT_EQ(0, Call(kOpen, 0, 0, 0));
    NewRegisteredBlock(&block, 5);
    // The second argument asks for a check that the block is registered, and the third takes it
    // out of the store. Here it stays, so UnregisterBlock finds it once.
    EXPECT_EQ(5, CheckRegisteredBlock(block, 1, 0));
    EXPECT_EQ(1, UnregisterBlock(block));
    EXPECT_EQ(0, UnregisterBlock(block));
    EXPECT_EQ(-1, CheckRegisteredBlock(block, 1, 1));
    // Without the check the value is read from a block no longer registered. Its memory still
    // exists, since unregistering doesn't free it.
    EXPECT_EQ(5, CheckRegisteredBlock(block, 0, 1));
    DSDisposePtr(static_cast<UPtr>(block));
    NewRegisteredBlock(&block, 6);
    EXPECT_EQ(6, CheckRegisteredBlock(block, 1, 1));
    EXPECT_EQ(0, UnregisterBlock(block));
}

}  // namespace
