/*
 * Compares the texts that name types and compiler routines with fixed expectations. TypeSignature
 * writes nested types inside the brackets of their array or cluster, and RoutineSignature puts the
 * routine's own prefix in front of such a text.
 */
#include "execsys/TypeSignature.h"

#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/Values.h"

namespace {

TEST(TypeSignatureTest, NamesTypesAsTheCompilerDoes) {
    // Must live as long as the types below are in use.
    const StartTypes start;
    const TDImpPtr numbers = MakeArrayTD(1, GetInt32TDR()),
                   cluster = (MakeClusterTD() << GetFloat64TDR() << GetStringTDR() << numbers).Canonical();
    const TDWFixedPoint fixed = MakeFixedPointTD();
    // Signed, 16 bits, 8 of them for the integer: the step is 1/256 = 0.00390625, and the range
    // goes from -128 to 128 - 1/256, written as 127.996.
    fixed->SetEncoding(true, 16, 8);
    const struct {
        TDImpPtr type;
        const char* text;
    } cases[] = {
        {numbers, "[1,iL]"},
        {MakeArrayTD(2, GetBooleanTDR()), "[2,B]"},
        {cluster, "{fD,S,[1,iL]}"},
        {MakeUserEventRefnumTD(cluster), "rf"},
        {MakeQXObjRefnumTD(), "rfO"},
        {GetPathTDR(), "P"},
        {GetVoidTDR(), "v"},
        {TDImpPtr(), "N"},
        {fixed.Canonical(), "fxp<-_,16,8,-128,127.996,0.00390625>"},
    };
    // A null type is a valid argument too, and has the text N.
    for (const auto& c : cases) EXPECT_EQ(c.text, TypeSignature(c.type));
    EXPECT_EQ("cmp00.N.{fD,S,[1,iL]}", RoutineSignature(kEqualElements, cluster));
    EXPECT_EQ("cmp05!.iL", RoutineSignature(kCompareElements, GetInt32TDR()));
    EXPECT_EQ("alif.S", RoutineSignature(kNewElement, GetStringTDR()));
}

}  // namespace
