/*
 * Checks copying into an array of fixed size, comparing two numbers by type, and the search for
 * damaged guard bytes inside nested values. The first two report misuse as a warning in the debug
 * output, which DebugCapture collects. The last needs other memory settings than the rest of the
 * program and so runs in a child process.
 */
#include <cmath>

#include "Arrays.h"
#include "DebugCapture.h"
#include "mgcore/MemoryManagerPriv.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"

namespace {

TEST(ArraySupportTest, CopiesBetweenArraysOfFixedSize) {
    DSTM types;
    const uint32_t array = AddType(types, GetInt32ArrayTDR()), number = AddType(types, GetInt32TDR());
    PlainArray<int32_t> from({2}, {1, 2}), to({3}, {7, 8, 9});
    // The destination keeps its three elements: two are copied and the 9 becomes 0 instead of
    // staying.
    EXPECT_EQ(0, CopyArrayFixedSizeDSTM(&types, array, from.Var(), array, to.Var()));
    EXPECT_EQ((std::vector<int32_t>{1, 2, 0}), to.Elements());
    const DebugCapture capture;
    EXPECT_EQ(1, CopyArrayFixedSizeDSTM(&types, number, from.Var(), array, to.Var()));
    EXPECT_EQ(1, CopyArrayFixedSizeDSTM(&types, array, from.Var(), number, to.Var()));
    EXPECT_TRUE(capture.Has(kDWarn, "CopyArrayFixedSizeDSTM: Destination must be array. Got = 0x0003"));
    EXPECT_TRUE(capture.Has(kDWarn, "CopyArrayFixedSizeDSTM: Source must be array. Got = 0x0003"));
}

TEST(ArraySupportTest, ComparesNumbers) {
    const int8_t small[] = {-100, 100};
    const double reals[] = {1, 2, NAN};
    // Read as unsigned, -100 would be 156 and come out as the larger one.
    EXPECT_EQ(-1, CompareNumeric(GetInt8TDR(), small, small + 1));
    EXPECT_EQ(1, CompareNumeric(GetFloat64TDR(), reals + 1, reals));
    // NaN counts as equal to itself here, unlike with ==. Against 1 it just has to differ; the
    // sign is left open.
    EXPECT_EQ(0, CompareNumeric(GetFloat64TDR(), reals + 2, reals + 2));
    EXPECT_NE(0, CompareNumeric(GetFloat64TDR(), reals + 2, reals));
    const DebugCapture capture;
    // A type that isn't a number and a null pointer also give 0, so just the warning tells them
    // from equal values.
    EXPECT_EQ(0, CompareNumeric(GetStringTDR(), small, small));
    EXPECT_EQ(0, CompareNumeric(GetInt8TDR(), nullptr, small));
    EXPECT_TRUE(capture.Has(kDWarn, "CompareNumeric: tc=0x0030?"));
    EXPECT_TRUE(capture.Has(kDWarn, "Null passed to CompareNumericForRing"));
}

TEST(ArraySupportTest, FindsDamageInsideOfValues) {
    EXPECT_TRUE(CheckMMGuardBytes(nullptr, GetStringTDR()));  // nobody checks
    // The settings are read again in the child before the handles are made, and the parent keeps
    // its own. Flipping str[3] of "abc" changes the byte right behind the text; flipping it again
    // repairs it for the next check. Damage has to be found through cluster, array and string, and
    // in the copy that a variant's attribute holds. Failed expectations in the child reach the
    // parent through the exit code.
    EXPECT_EXIT(
        {
            setenv("QXGuardBytes", "check", 1);
            ReadMemorySettings();
            struct {
                int32_t number = 0;
                UHandle texts;
            } value;
            LongText text("abc");
            PlainArray<LStrHandle> array({2}, {nullptr, text.Get()});
            value.texts = array.Get();
            TDWMultiContainer cluster = MakeClusterTD();
            cluster << GetInt32TDR() << MakeArrayTD(1, GetStringTDR());
            QxVariant* variant = nullptr;
            QxVariant inner;
            EXPECT_EQ(0, inner.SetContents(&value, cluster.Canonical()));
            EXPECT_EQ(0, QxVariant::SetAttributeInHolder(&variant, "name", &value, cluster.Canonical()));
            EXPECT_TRUE(CheckMMGuardBytes(&value, cluster));
            EXPECT_TRUE(CheckMMGuardBytes(&variant, GetVariantTDR()));

            (*text)->str[3] ^= 1;
            EXPECT_FALSE(CheckMMGuardBytes(&value, cluster));
            (*text)->str[3] ^= 1;
            auto* copy = static_cast<decltype(value)*>(variant->GetAttributes().begin()->second->Data());
            LStrHandle held = reinterpret_cast<LStrHandle*>(*copy->texts + 8)[1];
            (*held)->str[3] ^= 1;
            EXPECT_FALSE(CheckMMGuardBytes(&variant, GetVariantTDR()));
            (*held)->str[3] ^= 1;
            EXPECT_FALSE(CheckMMGuardBytes(nullptr, GetStringTDR()));
            _exit(testing::Test::HasFailure());
        },
        testing::ExitedWithCode(0), "");
}

}  // namespace
