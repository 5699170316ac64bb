/*
 * Tests sets and maps from single insertions to whole values: order and uniqueness, saving and
 * loading, conversion, and the tables that collections of one element type share. Add and Put
 * create the collection in a Value on first use, because an empty one may be a null pointer. Most
 * tests then compare saved bytes, which show the elements in sorted order behind their count. Much
 * turns on when two keys are the same, since that decides whether an insertion adds, replaces or
 * fails.
 */
#include "tdcore/TDCollection.h"

#include <cmath>
#include <thread>

#include "DebugCapture.h"
#include "Texts.h"
#include "Values.h"
#include "tdcore/GDataDispatchTable.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtilityCompare.h"

using namespace std::string_literals;

namespace {

class TDCollectionTest : public testing::Test {
protected:
    // The collection in a value; made when it is null.
    template <class T>
    static void Add(Value& set, T element, bool expectPresent = false) {
        auto** value = static_cast<GSet**>(set.Data());
        if (!*value) *value = NewGSet(0, GetEltTDRFromContainer(set.Type()), 0);
        bool present = false;
        // The set says through present whether an equal element was there, which is no error when
        // inserting, unlike in saved data.
        EXPECT_EQ(0, (*value)->Insert(&element, kGCopy, &present));
        EXPECT_EQ(expectPresent, present);
    }
    static void Put(Value& map, const std::string& key, double value) {
        auto** slot = static_cast<GMap**>(map.Data());
        if (!*slot) *slot = NewGMap(0, GetStringTDR(), GetFloat64TDR(), 0);
        LongText text(key);
        // With kGCopy the map keeps its own copy, which it needs because the text ends with this
        // call.
        EXPECT_EQ(0, (*slot)->Insert(text.Var(), kGCopy, &value, kGCopy, nullptr, nullptr));
    }
    StartTypes m_types;
};

TEST_F(TDCollectionTest, SetsKeepUniqueElementsInOrder) {
    Value numbers(MakeSetTD(GetInt32TDR())), reals(MakeSetTD(GetFloat64TDR())), texts(MakeSetTD(GetStringTDR()));
    for (const int32_t n : {5, -3, 7}) Add(numbers, n);
    Add(numbers, 5, true);
    // Signed order puts -3, saved as FFFFFFFD, before 5 and 7.
    EXPECT_EQ("\0\0\0\3\xFF\xFF\xFF\xFD\0\0\0\5\0\0\0\7"s, Saved(numbers.Type(), numbers.Data()));
    for (const double n : {2.5, -1.0}) Add(reals, n);
    Add(reals, -1.0, true);
    LongText b("B"), a("a"), ab("ab");
    for (LongText* text : {&ab, &a, &b}) Add(texts, text->Get());
    // A null handle counts as the empty text and comes first. The rest follow by their bytes, so
    // "B" precedes "a".
    Add(texts, LStrHandle{});
    EXPECT_EQ("\0\0\0\4\0\0\0\0\0\0\0\1B\0\0\0\1a\0\0\0\2ab"s, Saved(texts.Type(), texts.Data()));

    for (Value* value : {&numbers, &reals, &texts}) {
        Value read(value->Type()), copy(value->Type());
        const std::string saved = Saved(value->Type(), value->Data());
        EXPECT_EQ(saved.size(), FlatSize(value->Type(), value->Data()));
        EXPECT_EQ(0, Load(value->Type(), saved, read.Data()));
        EXPECT_EQ(0, value->Type().CopyData(read.Data(), copy.Data()));
        EXPECT_EQ(0, CompareDataTDR(value->Type(), value->Data(), copy.Data(), 1, 0));
        // Stopping at any byte must fail, inside the count, a length or an element, while the
        // target still holds the result of the load before.
        for (size_t size = 0; size < saved.size(); size++)
            EXPECT_NE(0, Load(value->Type(), saved.substr(0, size), read.Data())) << size;
        // Without a target the bytes are still read through and checked for success.
        EXPECT_EQ(0, Load(value->Type(), saved, nullptr));
    }
}

TEST_F(TDCollectionTest, DuplicatesAndFalseCountsInSavedDataAreErrors) {
    Value set(MakeSetTD(GetInt16TDR())), voids(MakeSetTD(GetVoidTDR())), map(MakeMapTD(GetInt8TDR(), GetInt8TDR()));
    // The third element repeats the 1, which gives 130. The two read before it stay in the set.
    EXPECT_EQ(130, Load(set.Type(), "\0\0\0\3\0\1\0\2\0\1"s, set.Data()));
    EXPECT_EQ(2u, set.As<GSet*>()->Size());
    // The count promises over two billion elements but the data has bytes for one, so the load has
    // to fail rather than make room for them all.
    EXPECT_EQ(116, Load(set.Type(), "\x7F\0\0\0\0\1"s, set.Data()));
    // Void elements take no bytes, so the length of the data cannot expose a false count. The
    // second one equals the first, though, and that ends the load at once.
    EXPECT_EQ(130, Load(voids.Type(), "\x7F\xFF\xFF\xFF"s, voids.Data()));
    // A repeated key in a map has its own error, 131, even when the values differ.
    EXPECT_EQ(131, Load(map.Type(), "\0\0\0\2\1\5\1\6"s, map.Data()));
}

TEST_F(TDCollectionTest, MapsFindAndReplaceValues) {
    Value map(MakeMapTD(GetStringTDR(), GetFloat64TDR())), copy(map.Type());
    Put(map, "b", 2);
    Put(map, "a", 1);
    Put(map, "b", 3);
    GMap& values = *map.As<GMap*>();
    EXPECT_EQ(2u, values.Size());
    LongText b("b"), c("c");
    EXPECT_EQ(3, *static_cast<double*>(values.Lookup(b.Var())));
    EXPECT_EQ(nullptr, values.Lookup(c.Var()));
    const std::string saved = Saved(map.Type(), map.Data());
    ASSERT_EQ(0, Load(map.Type(), saved, copy.Data()));
    EXPECT_EQ(0, CompareDataTDR(map.Type(), map.Data(), copy.Data(), 1, 0));

    // Starts at 9 to show that Remove writes in both cases: the removed 3, and then 0 for a key
    // that is missing.
    double old = 9;
    bool missing = false;
    values.Remove(b.Var(), &old, &missing);
    EXPECT_EQ(3, old);
    values.Remove(b.Var(), &old, &missing);
    EXPECT_TRUE(missing);
    EXPECT_EQ(0, old);
    // The copy still has "b", and a map that is only the beginning of another comes before it.
    EXPECT_LT(CompareDataTDR(map.Type(), map.Data(), copy.Data(), 1, 0), 0);
}

// Instruments and libraries have other bytes for "true" than 1.
TEST_F(TDCollectionTest, EveryTrueIsTheSameInAKey) {
    const TDImpPtr key = (MakeClusterTD() << GetBooleanTDR() << GetInt8TDR()).Canonical();
    Value map(MakeMapTD(key, GetInt32TDR()));
    auto*& values = *static_cast<GMap**>(map.Data());
    values = NewGMap(0, key, GetInt32TDR(), 0);
    // The first three are inserted with the values 0 to 2. The fourth is the first key with
    // another byte for true, and the fifth is the second key likewise, so i % 3 is the value that
    // each must find.
    uint8_t keys[][2] = {{1, 5}, {0xFF, 3}, {0, 4}, {0xFF, 5}, {1, 3}};
    for (int32_t i = 0; i < 3; i++) ASSERT_EQ(0, values->Insert(keys[i], kGCopy, &i, kGCopy, nullptr, nullptr));
    EXPECT_EQ(3u, values->Size());
    for (int32_t i = 0; i < 5; i++) {
        const auto* const found = static_cast<int32_t*>(values->Lookup(keys[i]));
        EXPECT_TRUE(found && *found == i % 3) << i;
    }
}

TEST_F(TDCollectionTest, NumbersAsKeysComeInOrder) {
    Value map(MakeMapTD(GetFloat64TDR(), GetInt32TDR())), copy(map.Type());
    auto*& values = *static_cast<GMap**>(map.Data());
    values = NewGMap(0, GetFloat64TDR(), GetInt32TDR(), 0);
    // The second NaN replaces the first and 0 replaces -0.0, so seven insertions leave five
    // entries, and the values 1 and 5 are gone. NaN equals nothing by ordinary comparison; as a
    // key it needs a fixed place, which is the last.
    double keys[] = {2, NAN, -1, 0.5, NAN, -0.0, 0};
    for (int32_t i = 0; i < 7; i++) ASSERT_EQ(0, values->Insert(&keys[i], kGCopy, &i, kGCopy, nullptr, nullptr));
    // Goes through saved bytes, so a NaN must also count as equal to itself when the two maps are
    // compared.
    ASSERT_EQ(0, Load(map.Type(), Saved(map.Type(), map.Data()), copy.Data()));
    EXPECT_EQ(0, CompareDataTDR(map.Type(), map.Data(), copy.Data(), 1, 0));

    std::string order;
    GIterator at = nullptr;
    ASSERT_EQ(0, copy.As<GMap*>()->NewIterator(&at));
    for (GMap& read = *copy.As<GMap*>(); !read.IterAtEnd(at); read.IterNext(at))
        order += std::to_string(*static_cast<int32_t*>(read.IterValue(at)));
    values->DisposeIterator(&at);
    EXPECT_EQ("26304", order);  // -1, 0, 0.5, 2, NaN
}

// Variants that differ only in a set which an attribute holds.
TEST_F(TDCollectionTest, VariantsAsElementsDifferByTheirAttributes) {
    Value variants(MakeSetTD(GetVariantTDR()));
    for (const int32_t n : {2, 1, 3}) {
        Value numbers(MakeSetTD(GetInt32TDR())), element(GetVariantTDR());
        Add(numbers, n);
        EXPECT_EQ(0, QxVariant::SetAttributeInHolder(static_cast<QxVariant**>(element.Data()), "set", numbers.Data(),
                                                     numbers.Type()));
        // Each variant has to be new to the set, so comparing them must reach down into the sets
        // held by their attributes.
        Add(variants, element.As<QxVariant*>());
    }
    EXPECT_EQ(3u, variants.As<GSet*>()->Size());
}

TEST_F(TDCollectionTest, ConvertedElementsFindTheirNewPlace) {
    // Replaces a value by its remainder, which makes different elements equal, or stops with 5 at
    // a chosen value.
    struct Change final : GDataConverter {
        MgErr Convert(void* data) override {
            auto& value = *static_cast<uint8_t*>(data);
            if (value == failsAt) return 5;
            value = value % divisor;
            return 0;
        }
        uint8_t divisor = 4, failsAt = 255;
    } change;
    Value set(MakeSetTD(GetUInt8TDR()));
    for (const uint8_t n : {1, 5, 6, 7}) Add(set, n);
    bool collided = false;
    change.failsAt = 6;
    EXPECT_EQ(5, set.As<GSet*>()->Transform(change, &collided));
    // The failure at 6 leaves the whole set as it was: 5 has not become 1.
    EXPECT_EQ("\0\0\0\4\1\5\6\7"s, Saved(set.Type(), set.Data()));
    change.failsAt = 255;
    EXPECT_EQ(0, set.As<GSet*>()->Transform(change, &collided));
    // 1 and 5 both become 1, so one of them is dropped, and 6 and 7 become 2 and 3.
    EXPECT_TRUE(collided);
    EXPECT_EQ("\0\0\0\3\1\2\3"s, Saved(set.Type(), set.Data()));
}

// A number with a unit counts as one without, and a name as a text, but collections store them in different ways.
TEST_F(TDCollectionTest, CollectionsThatStoreDifferentlyTakeEachOthersElements) {
    const TDImpPtr metres = MakeNumericTD(kTCFloat64);
    ASSERT_EQ(0, metres.SetUnits((TDWUnits(metres.GetUnits()) << TDUnit{3, 1}).Get()));
    const struct {
        TDImpPtr from, to;
    } cases[] = {{MakeMapTD(metres.Canonical(), GetInt32TDR()), MakeMapTD(GetFloat64TDR(), GetInt32TDR())},
                 {MakeSetTD(GetStringTDR()), MakeSetTD(MakeTagTDWithName(5, nullptr).Canonical())},
                 {MakeMapTD(GetStringTDR(), GetInt32TDR()),
                  MakeMapTD(MakeTagTDWithName(5, nullptr).Canonical(), GetInt32TDR())}};
    for (const auto& c : cases)
        for (const bool back : {false, true}) {
            // Each pair is tried in both directions, since either side may be the one that has to
            // store its elements anew.
            const TDImpPtr &from = back ? c.to : c.from, &to = back ? c.from : c.to;
            const bool numbers = GetEltTDR(MapEntryClusterTD(from), 0).IsNumeric();
            // The texts are "a" and "bc". For the numbers, the keys 1.0 and 2.0 have the values 5
            // and 6, and the map from texts gets the same two values.
            std::string saved = numbers ? "\0\0\0\2"s : "\0\0\0\2\0\0\0\1a\0\0\0\2bc"s;
            if (numbers) saved += "\x3F\xF0\0\0\0\0\0\0\0\0\0\5\x40\0\0\0\0\0\0\0\0\0\0\6"s;
            if (!numbers && from.IsMapCollection()) saved = "\0\0\0\2\0\0\0\1a\0\0\0\5\0\0\0\2bc\0\0\0\6"s;
            Value value(from), copy(to), again(to);
            ASSERT_EQ(0, Load(from, saved, value.Data()));
            EXPECT_EQ(0, from.CopyDataConvert(to, value.Data(), copy.Data()));
            // CopyData of the target type is handed a collection stored the other way and has to
            // cope with that too, not only CopyDataConvert.
            EXPECT_EQ(0, to.CopyData(value.Data(), again.Data()));
            EXPECT_EQ(0, from.CopyDataConvert(to, value.Data(), again.Data())) << "over what is there";
            EXPECT_EQ(saved, Saved(to, copy.Data()));
            EXPECT_EQ(saved, Saved(to, again.Data()));
            // The two are stored differently but must compare as the same, whether order or only
            // equality is asked for.
            for (const int32_t equality : {0, 1})
                EXPECT_EQ(0, CompareDataTDR(to, copy.Data(), value.Data(), 1, equality));
            QxVariant variant;
            ASSERT_EQ(0, variant.SetContents(value.Data(), from));
            // A variant that holds the one type must give its contents out as the other, over what
            // the copy already has.
            EXPECT_EQ(0, QxVariantGetContents(&variant, copy.Data(), &to));
            EXPECT_EQ(saved, Saved(to, copy.Data()));
        }
}

TEST_F(TDCollectionTest, ElementsOfOtherTypesAreRefused) {
    const TDImpPtr numbers = MakeSetTD(GetInt32TDR()), texts = MakeSetTD(GetStringTDR());
    Value set(numbers), other(texts);
    // With no element to convert, the types are not put to the test; the 5 added next makes the
    // same call fail.
    EXPECT_EQ(0, numbers.CopyDataConvert(texts, set.Data(), other.Data())) << "an empty one";
    Add(set, 5);
    EXPECT_EQ(1, numbers.CopyDataConvert(texts, set.Data(), other.Data()));
}

TEST_F(TDCollectionTest, TypesCompareByTheirElements) {
    const TDImpPtr integers = MakeSetTD(GetInt32TDR()), reals = MakeSetTD(GetFloat64TDR());
    EXPECT_EQ(0x100u, integers.CmpTD(reals));
    // The name of a set is no part of the comparison.
    EXPECT_EQ(0u, integers.CmpTD(MakeSetTD(GetInt32TDR(), "named")));
    EXPECT_EQ(0x100u, MakeMapTD(GetInt32TDR(), GetInt32TDR()).CmpTD(MakeMapTD(GetInt32TDR(), GetFloat64TDR())));
    // A map type may be made before its parts are known and is not valid until then. Setting the
    // value alone leaves the key void.
    const TDImpPtr map = NewMapTD({}, {});
    EXPECT_FALSE(map.IsValid());
    EXPECT_EQ(0, SetMapValueTD(map, GetInt32TDR()));
    EXPECT_TRUE(GetEltTDR(map, 0).IsVoid());
    // A sub-array cannot be an element, and the result is a null type.
    EXPECT_FALSE(MakeSetTD(MakeSubArrayTD(1, GetInt32TDR())));
    EXPECT_TRUE(GetTypeFactory(kTCSet)->Prototype(kTCSet).IsSetCollection());
}

TEST_F(TDCollectionTest, CollectionsOfOneTypeShareATable) {
    GDataDispatchTable* first = GetGDataDispatchTable(GetFloat64TDR(), nullptr);
    // This call takes a second reference to the same table, which is why two releases follow.
    EXPECT_EQ(first, GetGDataDispatchTable(GetFloat64TDR(), nullptr));
    first->Release();
    first->Release();
}

using GDataDispatchTableThreadTest = TDCollectionTest;

// Four threads take and release the same two tables, so the last release of one can meet a new
// request for it. The other suite name lets a test filter pick this out.
TEST_F(GDataDispatchTableThreadTest, TablesComeAndGoOnAnyThread) {
    std::thread threads[4];
    for (std::thread& thread : threads)
        thread = std::thread([] {
            for (int i = 0; i < 500; i++) {
                GDataDispatchTable* table = GetGDataDispatchTable(i % 2 ? GetFloat64TDR() : GetFloat32TDR(), nullptr);
                GData data = nullptr;
                EXPECT_EQ(0, table->NewData(&data));
                // The data goes back while the table is still held, as it is the table that
                // disposes of it.
                table->DisposeData(&data);
                table->Release();
            }
        });
    for (std::thread& thread : threads) thread.join();
}

TEST_F(TDCollectionTest, AStringMapKeepsWhatItsConvertersMade) {
    struct Change final : GDataConverter {
        MgErr Convert(void* data) override {
            // The change is made in the text itself, not in a copy, so it cannot simply be dropped
            // when a later key fails. The keys must not be empty, as their first character is
            // overwritten.
            LStrHandle& text = *static_cast<LStrHandle*>(data);
            if (StrOf(text) == failsAt) return 5;
            (*text)->str[0] = 'x';
            return 0;
        }
        std::string failsAt;
    } change;
    Value map(MakeMapTD(GetStringTDR(), GetFloat64TDR()));
    // Each value is the code of its key's first letter and so tells later which entry has
    // survived.
    for (const char* key : {"a", "b", "x"}) Put(map, key, key[0]);
    GMap& values = *map.As<GMap*>();
    change.failsAt = "b";
    // Unlike the set of numbers above, the map does not go back to its old state. It has to be in
    // order again with the keys as they are now, or the lookups below would miss.
    EXPECT_EQ(5, values.Transform(&change, nullptr, nullptr));
    LongText x("x"), b("b");
    EXPECT_EQ(2u, values.Size());  // "a" became "x"; the old "x" found its place taken
    EXPECT_EQ('a', *static_cast<double*>(values.Lookup(x.Var())));
    EXPECT_EQ('b', *static_cast<double*>(values.Lookup(b.Var())));
}

TEST_F(TDCollectionTest, ShowThemselvesAsClusters) {
    Value set(MakeSetTD(GetInt32TDR())), map(MakeMapTD(GetStringTDR(), GetFloat64TDR()));
    for (const int32_t n : {5, 3}) Add(set, n);
    Put(map, "b", 2.5);
    const TDImpPtr entry = (MakeClusterTD() << MakeStringTD() << MakeNumericTD(kTCInt16)).Canonical();
    Value numbers((MakeClusterTD() << GetInt32TDR() << GetFloat64ArrayTDR()).Canonical());
    Value entries((MakeClusterTD() << GetInt32TDR() << MakeArrayTD(1, entry)).Canonical());
    constexpr uint32_t kProbe = 4;
    EXPECT_EQ(0, set.Type().CopyDataConvert(numbers.Type(), set.Data(), numbers.Data(), kProbe));
    // The number of elements appears twice, in the Int32 and as the length of the array, followed
    // by 3 and 5 as Float64.
    EXPECT_EQ("\0\0\0\2\0\0\0\2\x40\x08\0\0\0\0\0\0\x40\x14\0\0\0\0\0\0"s, Saved(numbers.Type(), numbers.Data()));
    EXPECT_EQ(0, map.Type().CopyDataConvert(entries.Type(), map.Data(), entries.Data(), kProbe));
    // The value 2.5 arrives as 2 in the Int16 of the entry.
    EXPECT_EQ("\0\0\0\1\0\0\0\1\0\0\0\1b\0\2"s, Saved(entries.Type(), entries.Data()));

    // Arrays as elements, each in a cluster.
    const std::string arrays = "\0\0\0\2\0\0\0\0\0\0\0\1\0\0\0\7"s;
    Value rows(MakeSetTD(MakeArrayTD(1, GetInt32TDR())));
    const TDImpPtr row = (MakeClusterTD() << MakeArrayTD(1, GetInt32TDR())).Canonical();
    Value table((MakeClusterTD() << GetInt32TDR() << MakeArrayTD(1, row)).Canonical());
    EXPECT_EQ(0, Load(rows.Type(), arrays, rows.Data()));
    EXPECT_EQ(0, rows.Type().CopyDataConvert(table.Type(), rows.Data(), table.Data(), kProbe));
    // A cluster around a row adds no bytes, so the table saves as the set does, with the count
    // once more in front.
    EXPECT_EQ("\0\0\0\2"s + arrays, Saved(table.Type(), table.Data()));

    Value one((MakeClusterTD() << GetInt32TDR()).Canonical());
    // A cluster with a place for the count but none for the elements is refused.
    EXPECT_EQ(1, set.Type().CopyDataConvert(one.Type(), set.Data(), one.Data(), kProbe));
    DebugCapture capture;
    int32_t number = 7;
    EXPECT_EQ(1, set.Type().CopyDataConvert(GetInt32TDR(), set.Data(), &number, kProbe));
    EXPECT_TRUE(capture.Has(kDWarn, "Sets are expected to always be probed by clusters."));
}

}  // namespace
