/*
 * Tests clusters, the types made of a row of elements: where each element lies, how values are
 * saved, read, copied, converted and compared, and which special shapes are recognized. Of builds
 * the shared type that most tests start from, and Value holds data of such a type. Two themes
 * return: a cluster remembers what it has worked out, which must stay right across layouts, later
 * additions and threads, and plain numbers without gaps can be saved in one piece while other
 * clusters go element by element. The fixture fixes the maximum alignment at 8, on which the
 * native offsets depend.
 */
#include "tdcore/TDCluster.h"

#include <thread>

#include "DebugCapture.h"
#include "Texts.h"
#include "Values.h"
#include "tdcore/ITargetPlatformAlignment.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOther.h"
#include "tdcore/TDUtility.h"

using namespace std::string_literals;

namespace {

// A target whose maximum alignment and mode the test picks. Codes other than Float64 and Int16 get
// an alignment of 1, so a test that lays out another wide number for a target has to add its code
// first.
struct Platform final : ITargetPlatformAlignment {
    Platform(uint32_t most, bool whole = false) : m_most(most), m_whole(whole) {}
    uint32_t GetDataSpaceAlignment() const override { return m_most; }
    uint32_t GetMaxDataAlignment() const override { return m_most; }
    uint32_t GetPlatformAlignmentMode() const override { return m_whole; }
    uint32_t GetPointerSize() const override { return 8; }
    uint32_t GetPlatformCode() const override { return 0; }
    uint32_t GetNumericAlignment(uint16_t code) const override {
        return code == kTCFloat64 ? 8 : code == kTCInt16 ? 2 : 1;
    }
    uint32_t m_most;
    bool m_whole;
};

class TDClusterTest : public testing::Test {
protected:
    TDClusterTest() { gTDSwitches.defaultMaxAlignment = 8; }
    ~TDClusterTest() override { gTDSwitches = m_saved; }

    static TDImpPtr Of(const std::vector<TDImpPtr>& elements, const char* name = nullptr) {
        TDWMultiContainer cluster = MakeClusterTD(name);
        for (const TDImpPtr& element : elements) cluster << element;
        return cluster.Canonical();
    }

private:
    const TDSwitches m_saved = gTDSwitches;
};

TEST_F(TDClusterTest, PlacesElementsByTheirAlignment) {
    const Platform four(4), packed(1), whole(8, true);
    const TDImpPtr bytes = Of({GetUInt8TDR(), GetFloat64TDR()}), ends = Of({GetFloat64TDR(), GetUInt8TDR()}),
                   nested = Of({GetUInt8TDR(), Of({GetUInt8TDR(), GetInt16TDR()}), GetUInt8TDR()});
    // Native: the byte is at 0, the Float64 moves from 1 to 8 and ends at 16. With at most 4 it
    // lies at 4 and ends at 12, though the type still reports its natural alignment of 8. With the
    // whole maximum the inner cluster starts at 8 and is itself filled up to 8 bytes, so the last
    // byte lies at 16 and the size is rounded from 17 to 24.
    const struct {
        const char* what;
        TDImpPtr type;
        const Platform* layout;
        uint32_t offset1, size, alignment;
    } cases[] = {
        {"native", bytes, nullptr, 8, 16, 8},
        {"at most 4", bytes, &four, 4, 12, 8},
        {"packed", bytes, &packed, 1, 9, 1},
        {"gap at the end", ends, nullptr, 8, 16, 8},
        {"cluster inside", nested, nullptr, 2, 8, 2},
        {"whole maximum", nested, &whole, 8, 24, 8},
        {"empty", GetEmptyClusterTDR(), nullptr, 0, 0, 1},
    };
    for (const auto& c : cases) {
        // The same type is asked under several layouts in turn, so a result kept for one must not
        // answer for another.
        for (int again = 0; again < 2; again++) {  // worked out, then known
            EXPECT_EQ(c.offset1, c.type.EltOffsetEx(1, c.layout)) << c.what;
            EXPECT_EQ(c.size, c.type.DataSize(c.layout)) << c.what;
            EXPECT_EQ(c.alignment, c.type->Alignment(c.layout)) << c.what;
        }
    }
    // An index past the last element gives 0, not the size.
    EXPECT_EQ(0u, bytes.EltOffset(2));
    // The start is added to the finished offset, 100 + 8. Aligning from 100 onwards would give
    // 104.
    EXPECT_EQ(108u, bytes.EltOffset(1, 100));
    // The inner cluster counts as well as its two elements: 1 + (1 + 2) + 1.
    EXPECT_EQ(5u, nested.CountClusterEltsDeep());

    // The size is asked between the two additions, so a remembered 4 has to be dropped when the
    // Float64 arrives: it goes to 8 and ends at 16.
    const TDImpPtr growing = MakeClusterTD();
    growing.AppendEltTD(MakeNumericTD(kTCInt32));
    EXPECT_EQ(4u, growing.DataSize());
    growing.AppendEltTD(GetFloat64TDR());
    EXPECT_EQ(16u, growing.DataSize());
    DebugCapture capture;
    EXPECT_EQ(0u, bytes.EltOffsetByName("x"));
    EXPECT_TRUE(capture.Has(kDWarn, "Could not find x to get the offset!"));
}

TEST_F(TDClusterTest, HugeSizesNeitherWrapNorInflate) {
    TDImpPtr huge = Of({GetFloat64TDR(), GetFloat64TDR()});
    // Doubles 16 bytes thirty times, to 2^34, which 32 bits cannot hold. Each level uses the one
    // below twice, so few types are needed.
    for (int i = 0; i < 30; i++) huge = Of({huge, huge});
    EXPECT_EQ(0x80000000u, huge.DataSize());
    // Adding to sizes already at the limit must not wrap either: twice 0x80000000 plus 1 would
    // come out as 1.
    EXPECT_EQ(0x80000000u, Of({huge, huge, GetUInt8TDR()}).DataSize());
    // The refusal must come before a write, as the target here is the type variable itself.
    EXPECT_EQ(2, huge.InflateDefData(&huge, false, true));
}

TEST_F(TDClusterTest, ValuesOwnWhatTheirElementsOwn) {
    const TDImpPtr type = Of({GetUInt8TDR(), GetStringTDR(), Of({GetInt16TDR(), GetStringTDR()})});
    Value a(type), b(type);
    // Fourteen bytes: 7, "ab", 0x0102 and "c". The gaps that alignment leaves in memory are not
    // saved.
    const std::string saved = "\7\0\0\0\2ab\1\2\0\0\0\1c"s;
    ASSERT_EQ(0, Load(type, saved, a.Data()));
    EXPECT_EQ(saved, Saved(type, a.Data()));
    EXPECT_EQ(saved.size(), FlatSize(type, a.Data()));
    // Null data is saved as the default value: 1 + 4 + 2 + 4 zero bytes.
    EXPECT_EQ("\0\0\0\0\0\0\0\0\0\0\0"s, Saved(type, nullptr));

    ASSERT_EQ(0, type.CopyData(a.Data(), b.Data()));
    // The copy is checked only after the source has been emptied, so a text that both shared would
    // show up.
    ASSERT_EQ(0, type.ResetToDefaultData(a.Data()));
    EXPECT_EQ(saved, Saved(type, b.Data()));
    EXPECT_EQ(0u, type.VerifyData(b.Data()));
    EXPECT_NE(0, Load(type, saved.substr(0, saved.size() - 1), b.Data()));
}

TEST_F(TDClusterTest, SavesPlainNumbersAsTheyLieInMemory) {
    // The first has 8 bytes of numbers in 8 bytes of memory. The second has only 6 in 8, because
    // its size is rounded up to the alignment of the Int32, and so cannot be saved in one piece.
    const TDImpPtr plain = Of({GetInt32TDR(), Of({GetInt16TDR(), GetInt16TDR()})}),
                   gap = Of({GetInt32TDR(), GetInt16TDR()}), single = Of({plain});
    EXPECT_EQ(8u, FlatClusterSize(plain));
    EXPECT_EQ(0u, FlatClusterSize(gap));
    // A Boolean keeps a cluster from being saved whole, even without a gap.
    EXPECT_EQ(0u, FlatClusterSize(Of({GetBooleanTDR()})));
    // Twelve numbers fill three values of 8 bytes. The cluster with a gap saves 3 * 6 = 18 bytes
    // and leaves out 4, 8 and 12.
    const int16_t values[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    const struct { const TDImpPtr& type; size_t bytes; } cases[] = {{plain, 24}, {gap, 18}, {single, 24}};
    for (const auto& c : cases) {
        HandleOutputBuf out(64);
        QXDataWriter writer(&out, kRunningVersion, GetNonSwappingEndianizer());
        MgErr err = kErrNone;
        EXPECT_EQ(c.bytes, c.type.WriteData(writer, values, 3, &err));
        AutoDSHandle<> bytes(out.ReleaseHandle(true));
        ASSERT_EQ(static_cast<int64_t>(c.bytes), DSGetHandleSize(bytes.Get()));
        EXPECT_EQ(c.bytes == 24, !std::memcmp(values, *bytes, c.bytes));

        int16_t read[12] = {};
        MemInputBuf in(*bytes, c.bytes);
        QXDataReader reader(&in, kRunningVersion, 0, GetNonSwappingEndianizer());
        EXPECT_EQ(c.bytes, c.type.ReadData(reader, read, 3, &err));
        EXPECT_EQ(0, err);
        // Index 10 is the last number that belongs to a value in all three cases; with the gap,
        // index 11 is filling.
        EXPECT_EQ(values[10], read[10]);
    }
    EXPECT_EQ("\0\2\0\1\0\3\0\4"s, Saved(plain, values));
}

TEST_F(TDClusterTest, ReadsEnumerationsWithinTheirItemsInEveryByteOrder) {
    TDWEnum items{TDEnumImpPtr(new TDEnumImp)};
    items << "off" << "on";
    const TDImpPtr inner = MakeClusterTD() << MakeEnumTD(kTCUInt16, items.Get()) << MakeNumericTD(kTCUInt16);
    const TDImpPtr type = (MakeClusterTD() << inner << MakeNumericTD(kTCInt32)).Canonical();
    // The enumeration has the items 0 and 1, so the saved 9 is read as 1, the last item. The plain
    // number next to it keeps its 9. Without bytes to swap, copying the whole cluster would be
    // tempting but would let the 9 through.
    const uint16_t saved[] = {9, 9, 5, 0, 1, 9, 5, 0};
    uint16_t read[8];
    MemInputBuf in(saved, sizeof saved);
    QXDataReader reader(&in, kRunningVersion, 0, GetNonSwappingEndianizer());
    MgErr err = kErrNone;
    EXPECT_EQ(sizeof saved, type.ReadData(reader, read, 2, &err));
    EXPECT_EQ(0, err);
    EXPECT_EQ((std::vector<uint16_t>{1, 9, 5, 0, 1, 9, 5, 0}), std::vector<uint16_t>(read, read + 8));
}

TEST_F(TDClusterTest, CopiesForOldBooleans) {
    const TDImpPtr type = Of({GetBooleanTDR(), GetBooleanTDR(), GetInt32TDR()});
    struct { uint8_t a, b; uint16_t gap; int32_t n; } source{1, 0, 0, 77};
    struct { uint16_t a, b; int32_t n; } old{};
    // The last argument asks for Booleans of two bytes. Two of them take the room of two short
    // ones and the gap, so the number is at 4 on both sides, but the second Boolean moves from 1
    // to 2.
    ASSERT_EQ(0, type.CopyData(&source, &old, 1));
    EXPECT_NE(0, old.a);
    EXPECT_EQ(0, old.b);
    EXPECT_EQ(77, old.n);
}

TEST_F(TDClusterTest, ConvertsElementByElement) {
    const TDImpPtr small = Of({GetUInt8TDR(), GetInt16TDR()}), large = Of({GetFloat64TDR(), GetInt32TDR()});
    struct { uint8_t a; int16_t b; } source{200, -5};
    struct { double a; int32_t b; } converted{};
    ASSERT_EQ(0, small.CopyDataConvert(large, &source, &converted));
    EXPECT_EQ(200.0, converted.a);
    EXPECT_EQ(-5, converted.b);

    // An array as target gets one element for each in the cluster: a length of 2, then 200 and -5
    // as Int32.
    Value array(GetInt32ArrayTDR());
    ASSERT_EQ(0, small.CopyDataConvert(array.Type(), &source, array.Data()));
    EXPECT_EQ("\0\0\0\2\0\0\0\xC8\xFF\xFF\xFF\xFB"s, Saved(array.Type(), array.Data()));

    DebugCapture capture;
    EXPECT_EQ(1, Of({GetInt32TDR(), GetInt32TDR(), GetInt32TDR()}).CopyDataConvert(small, &source, &converted));
    EXPECT_TRUE(capture.Has(kDWarn, "CopyDataConvert elts=2, eltsSrc=3"));
    EXPECT_EQ(1, small.CopyDataConvert(GetInt32TDR(), &source, &converted));
    EXPECT_TRUE(capture.Has(kDWarn, "CopyDataConvert:  destination is not a cluster!"));
}

TEST_F(TDClusterTest, ComparesElements) {
    const TDImpPtr two = Of({GetInt32TDR(), GetInt32TDR()});
    // A different number of elements gives 0x1000, and another kind of type 0x100. The cluster's
    // own name does not count, and the names of elements do only with kCmpNamesBelow.
    EXPECT_EQ(0x1000u, two.CmpTD(Of({GetInt32TDR()})));
    EXPECT_EQ(0x100u, two.CmpTD(GetInt32TDR()));
    EXPECT_EQ(0u, GetEmptyClusterTDR().CmpTD(Of({}, "other")));
    EXPECT_EQ(0x8000u, two.CmpTD(Of({GetInt32TDR(), MakeNumericTD(kTCInt32, "n")}), kCmpNamesBelow));
}

TEST_F(TDClusterTest, MayBeTheSavedFormOfACollection) {
    // A collection is saved as a count and an array of its items. Since an array cannot have
    // arrays as elements, a set of arrays matches only with each item in a cluster, and a map with
    // key and value as a pair.
    const auto saved = [](const TDImpPtr& item) { return Of({GetUInt32TDR(), MakeArrayTD(1, item)}); };
    const TDImpPtr numbers = GetInt32ArrayTDR(), pair = Of({GetInt32TDR(), GetStringTDR()});
    const struct { const char* what; TDImpPtr cluster, collection; bool same; } cases[] = {
        {"set", saved(GetInt32TDR()), MakeSetTD(GetInt32TDR()), true},
        {"other element", saved(GetStringTDR()), MakeSetTD(GetInt32TDR()), false},
        {"set of arrays", saved(Of({numbers})), MakeSetTD(numbers), true},
        {"map", saved(pair), MakeMapTD(GetInt32TDR(), GetStringTDR()), true},
        {"no count", Of({MakeArrayTD(1, GetInt32TDR())}), MakeSetTD(GetInt32TDR()), false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.same, !c.cluster.CmpTD(c.collection, kCmpAsSaved)) << c.what;
        // Without kCmpAsSaved even a fitting pair stays different.
        EXPECT_NE(0u, c.cluster.CmpTD(c.collection)) << c.what;
    }
}

TEST_F(TDClusterTest, KnowsSpecialShapes) {
    const auto n = [](uint16_t code, const char* name = nullptr) { return MakeNumericTD(code, name); };
    EXPECT_TRUE(GetErrorIOTDR().IsErrorCluster());
    // The lenient check accepts a UInt16 in place of the usual code, but not a Float32.
    const TDImpPtr lenient = Of({GetBooleanTDR(), GetUInt16TDR(), GetStringTDR()});
    EXPECT_FALSE(lenient.IsErrorCluster());
    EXPECT_TRUE(lenient.IsErrorCluster(true));
    EXPECT_FALSE(Of({GetBooleanTDR(), GetFloat32TDR(), GetStringTDR()}).IsErrorCluster(true));

    const TDImpPtr head = Of({n(7, "a"), MakePtrTD("b"), n(7, "c")}, "udf");
    // Starts from a cluster that matches and changes one thing at a time: the name of the fourth
    // element, or the type code of the third.
    const auto shape = [&](const char* third, uint16_t code) {
        return Of({head, n(10), n(code, "dfd"), n(10, third), n(10, "old"), n(10, "ext")});
    };
    EXPECT_TRUE(shape("txd", 10).MatchesClusterShapeA());
    EXPECT_FALSE(shape("old", 10).MatchesClusterShapeA());
    EXPECT_FALSE(shape("txd", 9).MatchesClusterShapeA());

    // With no element to object, the empty cluster passes as numeric and of fixed size, and yet it
    // is not valid.
    EXPECT_TRUE(GetEmptyClusterTDR().IsNumericCluster());
    EXPECT_FALSE(GetEmptyClusterTDR().IsValid());
    EXPECT_TRUE(GetEmptyClusterTDR().IsFixedSize());
    EXPECT_FALSE(lenient.IsNumericCluster());
    EXPECT_FALSE(lenient.IsFixedSize());
    const TDImpPtr generic = n(3);
    generic.SetGeneric(true);
    EXPECT_TRUE(Of({Of({generic})}).ContainsGeneric());
    EXPECT_FALSE(lenient.ContainsGeneric());
}

TEST_F(TDClusterTest, ClearsTheEphemeralMarkWithoutTouchingSharedElements) {
    const TDImpPtr element = MakeNumericTD(kTCInt32);
    element.Ephemeralize();
    // Both the shared type and the one it came from carry the mark. Clearing it in the cluster has
    // to put another type in place of the shared one, since others may hold that and must not see
    // it change.
    const TDImpPtr shared = element.Canonical();
    const TDImpPtr cluster = MakeClusterTD();
    cluster.AppendEltTD(shared);
    cluster.AppendEltTD(element);
    EXPECT_TRUE(cluster.IsEphemeral());
    EXPECT_TRUE(cluster.UnEphemeralize());
    EXPECT_FALSE(cluster.IsEphemeral());
    EXPECT_TRUE(shared.IsEphemeral());
}

// The hundred names make hundred separate types that have worked out nothing yet, and eight
// threads walk them in the same order, so that first questions can meet. The fixture is not used
// here, so the maximum alignment is not set: the size may be 12 or 16, while the offset 8 holds
// either way.
TEST(TDClusterThreadTest, ThreadsShareWhatAClusterHasWorkedOut) {
    std::vector<TDImpPtr> types;
    for (int i = 0; i < 100; i++)
        types.push_back((MakeClusterTD(std::to_string(i).c_str()) << GetFloat64TDR() << GetInt32TDR()).Canonical());
    std::vector<std::thread> threads;
    for (int t = 0; t < 8; t++)
        threads.emplace_back([&types] {
            for (const TDImpPtr& type : types) {
                EXPECT_EQ(8u, type.EltOffset(1));
                EXPECT_EQ(0u, type.ShapeCode());
                EXPECT_TRUE(type.IsNumericCluster());
                EXPECT_GE(type.DataSize(), 12u);
            }
        });
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
