/*
 * Tests how a MethodSignature is loaded from big-endian bytes, compared with a function type and
 * edited. A signature is one lone terminal and a list of input/output pairs, where -1 means that
 * no terminal is there. The fixture keeps the type manager open around each test, since the
 * function type is built in the test body.
 */
#include "vi/MethodSignature.h"

#include <gtest/gtest.h>

#include "mgcore/DataBuffers.h"
#include "mgcore/Endianizer.h"
#include "tdcore/QXData.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDFunction.h"
#include "typedesc/InstrTypes.h"

namespace {

using Pairs = std::vector<MethodSignature::Pair>;

struct MethodSignatureTest : testing::Test {
    void SetUp() override { ASSERT_EQ(0, NewTypeManager()); }
    void TearDown() override { DisposeTypeManager(); }
    static MgErr Load(const std::string& bytes, MethodSignature* out) {
        MemInputBuf in(bytes.data(), bytes.size());
        QXDataReader reader(&in, kRunningVersion, 0, GetSwappingEndianizer());
        return out->Load(reader);
    }
    // Inputs 0 and 1, outputs 2 and 3; 1 and 3 are Booleans, the others numbers.
    static TDImpPtr Function() {
        TDImpPtr function = MakeEmptyFunctionTD();
        for (const TDImpPtr& type : {GetInt32TDR(), GetBooleanTDR(), GetInt32TDR(), GetBooleanTDR()})
            EXPECT_EQ(0, function.AppendEltTD(type));
        // Flags follow the order of the elements above, so the last two become outputs. The braces
        // around kPtabOutput give the whole list one type, which the loop needs.
        for (const uint32_t flags : {0u, 0u, uint32_t{kPtabOutput}, uint32_t{kPtabOutput}})
            EXPECT_EQ(0, AppendFunctionPtabEntry(function, flags));
        return function;
    }
};

TEST_F(MethodSignatureTest, IsReadFromFiles) {
    MethodSignature signature;
    // Two bytes hold the lone terminal, four the number of pairs, then two each side: 0003,
    // 00000001, 0001, FFFF. The length is passed because the text contains zero bytes.
    EXPECT_EQ(0, Load(std::string("\0\3\0\0\0\1\0\1\xff\xff", 10), &signature));
    EXPECT_EQ(3, signature.lone);
    ASSERT_EQ(1u, signature.pairs.size());
    EXPECT_EQ(1, signature.pairs[0].input);
    EXPECT_EQ(-1, signature.pairs[0].output);
    EXPECT_NE(0, Load(std::string("\0\3\x7f\xff\xff\xff\0\1", 8), &signature)) << "more than there is";
    // A failed load leaves an empty signature, neither the 3 it began with nor the pair of the
    // load before.
    EXPECT_EQ(-1, signature.lone);
    EXPECT_TRUE(signature.pairs.empty());
    // A count of -1 is no error, and the lone terminal is still taken.
    EXPECT_EQ(0, Load(std::string("\0\2\xff\xff\xff\xff", 6), &signature));
    EXPECT_EQ(2, signature.lone);
}

TEST_F(MethodSignatureTest, FitsAFunctionOrNot) {
    const TDImpPtr function = Function();
    // The two answers are independent: {1, 2} is allowed but joins different types, while {1, 3}
    // beside a lone 3 fits by type but uses 3 twice.
    const struct {
        int16_t lone;
        Pairs pairs;
        bool isAllowed, fits;
    } kCases[] = {
        {-1, {}, true, true},
        {3, {{0, 2}}, true, true},
        {-1, {{1, 2}}, true, false},  // a Boolean is no number
        {0, {}, false, false},        // an input
        {3, {{1, 3}}, false, true},   // used twice
        {-1, {{0, 2}, {0, -1}}, false, false},
        {4, {}, false, false},
        {-1, {{28, -1}}, false, false},
        {-1, {{32767, 32767}}, false, false},
    };
    for (const auto& one : kCases) {
        MethodSignature signature;
        signature.lone = one.lone;
        signature.pairs = one.pairs;
        const auto i = &one - kCases;
        EXPECT_EQ(one.isAllowed, !signature.Check(function)) << i;
        EXPECT_EQ(one.fits, signature.Fits(function)) << i;
    }
}

TEST_F(MethodSignatureTest, FollowsATerminalThatChangesItsDirection) {
    MethodSignature signature;
    signature.lone = 3;
    signature.pairs = {{0, -1}, {1, 2}};
    EXPECT_EQ(-1, signature.FindTerminal(3, false));
    EXPECT_EQ(0, signature.FindTerminal(3, true));
    signature.FlipTerminal(0, false);
    // The free side of the pair takes the terminal, so {0, -1} becomes {-1, 0}.
    EXPECT_EQ(-1, signature.pairs[0].input);
    EXPECT_EQ(0, signature.pairs[0].output);
    signature.FlipTerminal(1, false);  // its other side is taken
    EXPECT_EQ(-1, signature.pairs[1].input);
    EXPECT_EQ(2, signature.pairs[1].output);
    signature.FlipTerminal(3, true);
    EXPECT_EQ(-1, signature.lone);
    // Positions count from 1, so this pair lands at index 0. With three pairs then present,
    // position 5 is refused and adds nothing, which is why the last pair ends up at index 3.
    EXPECT_EQ(0, signature.InsertPair({5, 6}, 1));
    EXPECT_EQ(5, signature.pairs[0].input);
    EXPECT_EQ(1, signature.InsertPair({}, 5));
    EXPECT_EQ(0, signature.InsertPair({7, 8}, kLastPair));
    EXPECT_EQ(8, signature.pairs[3].output);
}

}  // namespace
