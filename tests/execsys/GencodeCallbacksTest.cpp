#include "execsys/GencodeCallbacksRegistry.h"

#include "DebugCapture.h"
#include "data/ErrorMerge.h"
#include "data/MatrixRoutines.h"
#include "execsupp/tlssupp.h"
#include "execsys/Above.h"
#include "execsys/Clumps.h"
#include "gencode/CallbackModules.h"
#include "mgcore/FloatingPointSupport.h"
#include "mgcore/Strings.h"
#include "mgcore/X87.h"
#include "qxrt/Automation.h"
#include "qxrt/FileIO.h"
#include "qxrt/Kernels.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/NetworkRoutines.h"
#include "qxrt/TypedData.h"
#include "qxrt/Variant.h"
#include "sync/DataValueReferences.h"

using namespace gencode;

namespace {

class GencodeCallbacksTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        DebugCapture capture;  // the tests of another shard's process have entered none, those of this one may have
        EXPECT_EQ(0, InitGencodeCallbacks());
    }
    static Routine Resolved(uint32_t module, uint32_t index, int32_t expected = 0) {
        const uint32_t reference = module << 16 | index;
        Routine routine = nullptr;
        EXPECT_EQ(expected, ResolveGencodeCallback(&reference, &routine)) << module << ' ' << index;
        return routine;
    }
};

// One routine of each stretch of the tables, so that a missing or doubled entry shows.
TEST_F(GencodeCallbacksTest, EveryRoutineHasItsIndex) {
    const struct { uint32_t module, index; Routine routine;
    } cases[] = {
        {1, 9, CallToNonexistentRoutine},
        {1, 59, ROUTINE(ResetToDefaultDataDSTM)},
        {1, 84, ROUTINE(FlatArrayResize)},
        {1, 289, ROUTINE(GetVariantPtrIfValid)},
        {1, 445, ROUTINE(DSNewAlignedHandle)},
        {1, 381, ROUTINE(RTBuildMatrixAppendMatrix_RealToComplex)},
        {1, 408, ROUTINE(EnterDS)},
        {1, 449, ROUTINE(MergeErrorsAsJSON)},
        {1, 455, ROUTINE(SingleExternalDataValueReferenceUnlock)},
        {4, 7, Resolved(4, 7)},
        {4, 27, ROUTINE(X87SumFloat80)},
        {5, 10, CallToNonexistentRoutine},
        {5, 11, ROUTINE(RTfAbsS)},
        {5, 20, ROUTINE(RTfSqrtS)},
        {5, 113, ROUTINE(RTfGetMantExpS)},
        {5, 124, ROUTINE(RTfRemX)},
        {5, 125, ROUTINE(RTcRecipS)},
        {5, 172, ROUTINE(RTcSinCosX)},
        {5, 173, ROUTINE(RTfIsNanS)},
        {5, 217, ROUTINE(RTfiScaleX)},
        {5, 219, ROUTINE(RTQRemuQ)},
        {5, 225, ROUTINE(RTcMulX)},
        {5, 246, ROUTINE(RTfMaxMinX)},
        {12, 3, ROUTINE(RTFPClose)},
        {12, 24, ROUTINE(FPIsARefnumDSP)},
        {12, 37, ROUTINE(FPReadBinaryInPlace)},
        {24, 1, ROUTINE(LHStrCmp)},
        {24, 34, ROUTINE(LHStrEqual)},
        {48, 32, ROUTINE(Float64ToUInt64)},
        {48, 45, ROUTINE(ToPolarFloat32)},
        {48, 80, ROUTINE(Atan2Float80)},
        {48, 82, ROUTINE(Float80ToUInt64)},
        {48, 100, CallToNonexistentRoutine},
        {48, 141, CallToNonexistentRoutine},
        {51, 2, ROUTINE(TLSStartCover)},
        {51, 11, ROUTINE(NCTLSIsSecure)},
        {32, 2, ROUTINE(ClearVariantCookie)},
        {32, 26, ROUTINE(OleGetInterfacePtrFromTypeDescriptor)},
        {35, 1, ROUTINE(IrdaDiscover)},
        {40, 2, ROUTINE(BtOpenConCover)},
    };
    for (const auto& c : cases) EXPECT_EQ(c.routine, Resolved(c.module, c.index)) << c.module << ' ' << c.index;
    EXPECT_EQ(23, GetLLVMCallbacks()->FindRoutine(CallToNonexistentRoutine));
    EXPECT_EQ(-1, GetLLVMCallbacks()->FindRoutine(ROUTINE(LHStrCmp)));
    for (const ICallbackModule* module :
         {GetMathCallbacks(), GetX86FPUCallbacks(), GetStringCallbacks(), GetLLVMCallbacks()})
        EXPECT_EQ(-1, module->FindRoutine(nullptr)) << module->GetModuleName();
}

// Code that refers to a module without calling it must load.
TEST_F(GencodeCallbacksTest, ModulesWithoutRoutinesResolve) {
    const struct { uint32_t module, last; } cases[] = {
        {2, 7},
    };
    for (const auto& c : cases) EXPECT_EQ(CallToNonexistentRoutine, Resolved(c.module, c.last));
}

TEST_F(GencodeCallbacksTest, UnknownReferencesGiveThePlaceholder) {
    DebugCapture capture;
    EXPECT_EQ(CallToNonexistentRoutine, Resolved(3, 0, 1));
    EXPECT_TRUE(capture.Has(3, "No callbacks found for category 3"));
    EXPECT_EQ(CallToNonexistentRoutine, Resolved(24, 36, 1));
    EXPECT_EQ(CallToNonexistentRoutine, Resolved(24, 0xFFFF, 1));
    EXPECT_TRUE(capture.Has(3, "Callback routine not found."));
    CallToNonexistentRoutine();
    EXPECT_TRUE(capture.Has(4, "Call to nonexistent Qarnix routine"));
    EXPECT_EQ(0, RegisterGencodeCallbacks(GetMathCallbacks()));
    EXPECT_TRUE(capture.Has(0, "Replaced callbacks for category ID 5 (MathCallbacks)"));
}

}  // namespace
