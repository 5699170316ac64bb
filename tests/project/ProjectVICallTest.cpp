#include "project/ProjectVICall.h"

#include "project/ProjectModel.h"
#include "server/CalledVIs.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/Values.h"
#include "wuq_shared/zd/pemso/InterfaceRef.h"

namespace {

int64_t Answer(DSHeader* program, QE*, int64_t) {
    Param<uint8_t>(program, 1) = !Param<uint8_t>(program, 0);
    Param<uint32_t>(program, 3) = Param<uint32_t>(program, 2);
    return kEndOfDiagram;
}

using ProjectVICallThreadTest = CallsThreadTest;

// Modules have one function for bytes and one for words, whatever those mean.
TEST_F(ProjectVICallThreadTest, BooleansAndReferencesGoInAndOut) {
    const StartTypes running;
    const TDImpPtr reference = NewRefnumTDOfKind(kRefnumOccurrence).Canonical();
    CalledVI answer(Answer, *context, {}, "Answer.vi",
                    {{GetBooleanTDR(), false}, {GetBooleanTDR(), true}, {reference, false}, {reference, true}});
    InterfaceRef<IqxVirtualInstrumentCall3> call;
    ASSERT_EQ(kHResultOK, NewVICall(answer.vi, call.Var()));
    for (const uint32_t given : {0u, 2u}) {
        int32_t isNot = -1;
        uint32_t refnum = 0;
        EXPECT_EQ(kHResultOK, call->SetBool(0, given));
        EXPECT_EQ(kHResultOK, call->SetU32(2, 0x12345678 + given));
        EXPECT_EQ(kHResultOK, call->RunDefault());
        EXPECT_EQ(kHResultOK, call->GetI8(1, &isNot));
        EXPECT_EQ(kHResultOK, call->GetU32(3, &refnum));
        EXPECT_EQ(!given, isNot);
        EXPECT_EQ(0x12345678 + given, refnum);
    }
    EXPECT_EQ(kHResultBadArg, call->SetU32(0, 1)) << "a byte has no room for it";
}

}  // namespace
