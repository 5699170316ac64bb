/*
 * Asks AutoOpen and AutoClose for error codes where no automation object exists. Each type goes
 * into one table first, because the calls name it by the index that AddTD hands out and get the
 * value by address. The codes depend on the type and on whether the value is zero.
 */
#include "mgcore/MemoryManager.h"
#include "qxrt/Automation.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"

namespace {

TEST(ActiveXCallbacksTest, NothingOpensAndNothingWasOpen) {
    const StartTypes running;
    const TDImpPtr automation = NewRefnumTDOfKind(kRefnumAuto);
    DSTM types;
    uint32_t number, refnum, other, array;
    ASSERT_EQ(0, types.AddTD(GetInt32TDR(), 0, &number));
    ASSERT_EQ(0, types.AddTD(automation, 0, &refnum));
    ASSERT_EQ(0, types.AddTD(NewRefnumTDOfKind(kRefnumOccurrence), 0, &other));
    ASSERT_EQ(0, types.AddTD(MakeArrayTD(1, automation), 0, &array));
    uint32_t value = 0;
    EXPECT_EQ(3001, AutoOpen(&types, refnum, &value, 0, 0));
    EXPECT_EQ(1, AutoOpen(&types, number, &value, 0, 0));
    EXPECT_EQ(1045, AutoClose(&types, refnum, &value));
    value = 7;
    EXPECT_EQ(3001, AutoClose(&types, refnum, &value));
    EXPECT_EQ(1043, AutoClose(&types, other, &value));
    EXPECT_EQ(0, AutoClose(&types, number, &value));
    AutoDSHandle<> elements(DSNewHClr(12));
    EXPECT_EQ(0, AutoClose(&types, array, elements.Var())) << "an empty array";
    // The leading int32 counts the elements, so this makes two zero refnums: 4 + 2 * 4 = 12 bytes.
    // They give the same 1045 as a single zero one.
    reinterpret_cast<int32_t*>(*elements.Get())[0] = 2;
    EXPECT_EQ(1045, AutoClose(&types, array, elements.Var()));
}

}  // namespace
