#include "project/ProjectVICall.h"

#include "project/ProjectModel.h"
#include "project/ProjectTexts.h"
#include "server/CalledVIs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/Values.h"
#include "windows/ManagerSettings.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

constexpr uint16_t kItemRefClass = 74;

uint32_t gHidesAlerts;

int64_t Answer(DSHeader* program, QE*, int64_t) {
    gHidesAlerts = gManagerSettings.noOneButtonAlerts && gManagerSettings.noTwoButtonAlerts;
    Param<uint8_t>(program, 1) = !Param<uint8_t>(program, 0);
    Param<uint32_t>(program, 3) = Param<uint32_t>(program, 2);
    for (const int32_t in : {4, 6}) std::swap(Param<UHandle>(program, in), Param<UHandle>(program, in + 1));
    return kEndOfDiagram;
}

using ProjectVICallThreadTest = CallsThreadTest;

// Modules have one function for bytes and one for words, whatever those mean.
TEST_F(ProjectVICallThreadTest, BooleansReferencesAndArraysGoInAndOut) {
    const StartTypes running;
    const TDImpPtr reference = NewRefnumTDOfKind(kRefnumOccurrence).Canonical();
    const TDImpPtr references = MakeArrayTD(1, MakeQXObjRefnumTDW(kItemRefClass).Canonical());
    const TDImpPtr texts = MakeArrayTD(1, GetStringTDR());
    CalledVI answer(Answer, *context, {}, "Answer.vi",
                    {{GetBooleanTDR(), false},
                     {GetBooleanTDR(), true},
                     {reference, false},
                     {reference, true},
                     {references, false},
                     {references, true},
                     {texts, false},
                     {texts, true}});
    InterfaceRef<IqxVirtualInstrumentCall3> call;
    ASSERT_EQ(kHResultOK, NewVICall(answer.vi, call.Var()));
    for (const uint32_t given : {0u, 2u}) {
        int32_t isNot = -1;
        uint32_t refnum = 0;
        EXPECT_EQ(kHResultOK, call->SetBool(0, given));
        EXPECT_EQ(kHResultOK, call->SetU32(2, 0x12345678 + given));
        const uint32_t refnums[] = {7 + given, 0x87654321};
        EXPECT_EQ(kHResultOK, call->SetU32Array(4, 2, refnums));
        const wchar_t* const names[] = {L"one", L"", L"three"};
        EXPECT_EQ(kHResultOK, call->SetStringArray(6, 3, names));
        EXPECT_EQ(kHResultOK, call->RunDefault());
        EXPECT_EQ(kHResultOK, call->GetI8(1, &isNot));
        EXPECT_EQ(kHResultOK, call->GetU32(3, &refnum));
        EXPECT_EQ(!given, isNot);
        EXPECT_EQ(0x12345678 + given, refnum);
        uint32_t* all = nullptr;
        uint32_t count = 0;
        EXPECT_EQ(kHResultOK, call->GetU32Array(5, &all, &count));
        EXPECT_EQ((std::vector<uint32_t>{7 + given, 0x87654321}), std::vector(all, all + count));
        free(all);
        wchar_t** back = nullptr;
        EXPECT_EQ(kHResultOK, call->GetStringArray(7, &back, &count));
        EXPECT_EQ(3u, count);
        for (uint32_t i = 0; i < count; i++) EXPECT_EQ(Utf8FromWide(names[i]), TakeWideStr(back[i]));
        free(back);
    }
    EXPECT_EQ(kHResultBadArg, call->SetU32(0, 1)) << "a byte has no room for it";

    for (const uint32_t given : {0u, 1u}) {
        int32_t isNot = -1;
        EXPECT_EQ(kHResultOK, call->ResetParameters());
        EXPECT_EQ(kHResultOK, call->SetBool(0, given));
        EXPECT_EQ(kHResultOK, call->RunDefault());
        EXPECT_EQ(kHResultOK, call->GetI8(1, &isNot));
        EXPECT_EQ(!given, isNot) << "results come as before";
    }

    for (const uint32_t hides : {1u, 0u}) {
        EXPECT_EQ(kHResultOK, call->Run(1, hides));
        EXPECT_EQ(hides, gHidesAlerts);
        EXPECT_FALSE(gManagerSettings.noOneButtonAlerts || gManagerSettings.noTwoButtonAlerts);
    }
}

}  // namespace
