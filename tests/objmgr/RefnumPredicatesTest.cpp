/*
 * Checks the table of functions that answer whether a number is a valid refnum of some kind:
 * registering one, calling it, and the kinds that are known from the start.
 */
#include "objmgr/RefnumPredicates.h"

#include "DebugCapture.h"
#include "tdcore/TDOMIdImp.h"

TEST(RefnumPredicatesTest, TheLastFunctionOfAKindAnswers) {
    DebugCapture capture;
    EXPECT_EQ(0, RegisterIsARefnumFunction(-7, [](int64_t, int64_t, int64_t) -> int64_t { return 1; }));
    EXPECT_EQ(0, RegisterIsARefnumFunction(
                     -7, [](int64_t a, int64_t refnum, int64_t b) { return 100 * a + 10 * refnum + b; }));
    // 100 * 1 + 10 * 2 + 3: the second function has replaced the first, and the arguments arrive
    // in their order.
    EXPECT_EQ(123, CallIsARefnumFunction(-7, 1, 2, 3));
    EXPECT_EQ(0, CallIsARefnumFunction(-8, 1, 2, 3));
    EXPECT_TRUE(capture.Has(3, "CallIsARefnumFunction : bad refnum kind = -8"));
    EXPECT_EQ(1, RegisterIsARefnumFunction(-7, nullptr));
    EXPECT_TRUE(capture.Has(2, "RegisterIsARefnumFunction : fnPtr should not be NULL"));
}

TEST(RefnumPredicatesTest, KindsWithoutAServiceOfTheirOwnAreKnown) {
    DebugCapture capture;
    for (const int32_t kind : {kRefnumOccurrence, kRefnumTCPNetConn, kRefnumAuto, kRefnumQXObj, kRefnumMenu,
                               kRefnumTevrin, kRefnumUDPNetConn, kRefnumIrdaNetConn, kRefnumBlueTooth})
        EXPECT_EQ(0, CallIsARefnumFunction(kind, 0, 0, 0)) << kind;
    // An unknown kind answers 0 as well, so the missing message is what shows that these are
    // known.
    EXPECT_TRUE(capture.Messages().empty());
}
