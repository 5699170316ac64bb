/*
 * Runs a table of type pairs through HasSameLayout, each in both orders, because the answer may
 * not depend on which type comes first. What counts is the shape of the data in memory and behind
 * its pointers, not the type's own kind.
 */
#include "tdcore/TDDataType.h"

#include <gtest/gtest.h>

#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDString.h"
#include "tdcore/TDTag.h"

// Whoever reads a value as another type would take a pointer for what it isn't.
TEST(HasSameLayoutTest, PointersLeadToTheSameKindOfValue) {
    // Canonical clusters of two elements, to see that a difference in the second one is found.
    const auto pair = [](const TDImpPtr& a, const TDImpPtr& b) { return (MakeClusterTD() << a << b).Canonical(); };
    const TDImpPtr number = GetInt32TDR(), text = GetStringTDR(), path = GetPathTDR(), variant = GetVariantTDR(),
                   row = MakeArrayTD(1, number), table = MakeArrayTD(2, number);
    // Arrays of 32-bit integers and floats match since their elements are equally large, while
    // 64-bit elements or another number of dimensions do not. A cluster of one text is laid out
    // like the text itself. Sets and maps are judged by their elements, keys and values.
    const struct {
        TDImpPtr a, b;
        bool isSame;
    } cases[] = {{text, GetPictTDR(), true},
                 {text, GetTagTDR(), true},
                 {text, path, false},
                 {text, variant, false},
                 {text, row, false},
                 {path, variant, false},
                 {text, GetUInt64TDR(), false},
                 {row, MakeArrayTD(1, GetFloat32TDR()), true},
                 {row, MakeArrayTD(1, GetInt64TDR()), false},
                 {row, table, false},
                 {MakeArrayTD(1, text), MakeArrayTD(1, path), false},
                 {pair(number, text), pair(number, GetPictTDR()), true},
                 {pair(number, text), pair(number, path), false},
                 {(MakeClusterTD() << text).Canonical(), text, true},
                 {(MakeClusterTD() << text).Canonical(), path, false},
                 {MakeSetTD(number), MakeSetTD(GetUInt32TDR()), true},
                 {MakeSetTD(number), MakeSetTD(text), false},
                 {MakeMapTD(text, number), MakeMapTD(text, text), false}};
    for (const auto& c : cases) {
        EXPECT_EQ(c.isSame, HasSameLayout(c.a, c.b)) << &c - cases;
        EXPECT_EQ(c.isSame, HasSameLayout(c.b, c.a)) << &c - cases;
    }
}
