/*
 * Tests the GVariantTDR functions, which read or change the type held in a variant. A test builds
 * a variant with TypeVariant, hands its address to a modifying call and reads the type back with
 * the matching query, or looks at it directly. In general 0 means success and another code
 * failure, while a few functions answer yes or no instead. Elements and Names build the arrays
 * that go in; arrays that a query creates are for the test to dispose of.
 */
#include "qxrt/VariantTypes.h"

#include "../data/XMLValues.h"
#include "../tdcore/TestClasses.h"
#include "DebugCapture.h"
#include "mgcore/Settings.h"
#include "tdcore/NamedTypes.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDFunction.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDTag.h"
#include "typedesc/Table.h"

namespace {

// A variable with a variant of a type, or with an empty one.
class TypeVariant {
public:
    TypeVariant() = default;
    TypeVariant(const TDImpPtr& type) { EXPECT_EQ(0, QxVariantSetContents(&m_variant, nullptr, &type)); }
    // Only the address of the value is passed on, so T must have the layout that the type
    // describes.
    template <class T>
    TypeVariant(const TDImpPtr& type, const T& value) {
        EXPECT_EQ(0, QxVariantSetContents(&m_variant, &value, &type));
    }
    TypeVariant(const TypeVariant&) = delete;
    ~TypeVariant() { QxVariantDestroy(m_variant); }
    // Gives the address of the member, so a call can replace the variant or set it to null, and
    // the destructor deals with what is there in the end. A temporary works as an argument too, as
    // it lives until the full expression ends.
    operator QxVariant**() { return &m_variant; }
    QxVariant* Get() const { return m_variant; }
    const TDImpPtr& Type() const { return *QxVariantGetType(m_variant); }
    template <class T>
    T As() const {
        // Nothing checks T against the type. A fixed-point number, for example, has to be read as
        // int64_t.
        return *static_cast<T*>(m_variant->Data());
    }

private:
    QxVariant* m_variant = nullptr;
};

// Builds a counted array in a handle: the header up to elt, then the elements without a gap.
// Array's elt must have Element as its element type, or the size and the copy don't fit.
template <class Array, class Element>
class Elements {  // an array to put in
public:
    Elements(const std::vector<Element>& elements)
        : m_array(reinterpret_cast<Array**>(DSNewHClr(offsetof(Array, elt) + elements.size() * sizeof(Element)))) {
        (*m_array)->cnt = static_cast<int32_t>(elements.size());
        std::copy(elements.begin(), elements.end(), (*m_array)->elt);
    }
    Elements(const Elements&) = delete;
    // Frees the array alone. Variants whose pointers were put in still belong to their TypeVariant
    // objects, which must live as long as the array is used.
    ~Elements() { DSDisposeHandle(reinterpret_cast<UHandle>(m_array)); }
    operator Array**() { return m_array; }

private:
    Array** m_array;
};

class Names {
public:
    // Sizes the array first and then fills its places; Release hands each string over to the
    // array, so LongText no longer disposes of it.
    Names(const std::vector<const char*>& names) {
        LStrArraySetSize(&m_array, static_cast<int32_t>(names.size()));
        for (size_t i = 0; i < names.size(); i++) (*m_array)->elt[i] = LongText(names[i]).Release();
    }
    ~Names() { LStrArraySetSize(&m_array, 0); }
    operator LStrArrayHandle() { return m_array; }
    LStrArrayHandle* Var() { return &m_array; }
    // Puts ";" after each name, so "a" and "b" give "a;b;". A null array and an empty one both
    // give an empty text.
    std::string Str() const {
        std::string all;
        for (int32_t i = 0; m_array && i < (*m_array)->cnt; i++) all += StrOf((*m_array)->elt[i]) + ";";
        return all;
    }

private:
    LStrArrayHandle m_array = nullptr;
};

class GVariantTypeDataTest : public XMLTest {};

TEST_F(GVariantTypeDataTest, NamesAndTypeDefinitions) {
    // The outputs start with leftovers, so the checks below show that they are cleared, not just
    // left alone, when there is no type to describe. An empty variant is a success, a null pointer
    // a failure.
    uint16_t code = 9;
    LongText name("old");
    GVariantTypedef info{LongText("old").Release(), 7};
    TypeVariant variant;
    EXPECT_EQ(0, GVariantTDR_GetInfo(variant, &code, name.Var(), &info));
    EXPECT_EQ(0, code);
    EXPECT_EQ(1, GVariantTDR_GetInfo(nullptr, &code, name.Var(), &info));
    EXPECT_EQ("", name.Str());
    EXPECT_EQ("", StrOf(info.name));
    EXPECT_EQ(0u, info.flags);

    TypeVariant number(GetInt32TDR(), int32_t{5});
    LongText owner("Lib:Type");
    // Borrows the string of owner, which therefore has to outlive the definition. The string in
    // info is the test's own and is disposed of below.
    const GVariantTypedef definition{owner.Get(), 3};
    ASSERT_EQ(0, GVariantTDR_ModifyName(number, "n", &definition));
    // Changing the name resets the value: the 5 from above is gone.
    EXPECT_EQ(0, number.As<int32_t>());
    EXPECT_EQ(0, GVariantTDR_GetInfo(number, &code, name.Var(), &info));
    EXPECT_EQ(kTCInt32, code);
    EXPECT_EQ("n", name.Str());
    EXPECT_EQ("Lib:Type", StrOf(info.name));
    EXPECT_EQ(3u, info.flags);
    EXPECT_EQ(1, GVariantTDR_ContainsTypeDef(number));
    EXPECT_EQ(0, GVariantTDR_ContainsTypeDef(nullptr));
    const int32_t six = 6;
    // With a null type the new value goes in under the type that the variant already has.
    QxVariantSetContents(number, &six, nullptr);
    ASSERT_EQ(0, GVariantTDR_DisconnectFromTypeDef(number));
    EXPECT_EQ(6, number.As<int32_t>());  // with its value
    EXPECT_EQ(0, GVariantTDR_ContainsTypeDef(number));
    const GVariantTypedef none{};
    GVariantTDR_ModifyName(number, "m", &definition);
    // A definition with a null name and no flags takes the typedef away. The line before had to
    // attach one again, as the disconnecting above removed it.
    ASSERT_EQ(0, GVariantTDR_ModifyName(number, "m", &none));
    EXPECT_FALSE(number.Type().HasTypedef());
    DSDisposeHandle(reinterpret_cast<UHandle>(info.name));

    TypeVariant cluster((MakeClusterTD("c") << Named(GetInt32TDR(), "a")).Canonical());
    // With 1 only the name of the cluster itself goes and the element keeps "a"; with 0, below,
    // the names inside go as well.
    ASSERT_EQ(0, GVariantTDR_ScrubTypeNames(cluster, 1));
    EXPECT_TRUE(!cluster.Type().HasName() && GetEltTDR(cluster.Type(), 0).HasName());
    ASSERT_EQ(0, GVariantTDR_ScrubTypeNames(cluster, 0));
    EXPECT_FALSE(GetEltTDR(cluster.Type(), 0).HasName());
    uint32_t isGeneric, kind;
    ASSERT_EQ(0, GVariantTDR_ModifyGenericity(cluster, 1));
    EXPECT_EQ(0, GVariantTDR_GetGenericity(cluster, &isGeneric, &kind));
    EXPECT_EQ(1u, isGeneric);
}

TEST_F(GVariantTypeDataTest, Numbers) {
    const struct {
        TDImpPtr type;
        uint32_t representation;
    } cases[] = {{GetUInt64TDR(), 13},        {GetInt64TDR(), 12},     {GetInt8TDR(), 5},
                 {Enum(kTCUInt16, {"a"}), 7}, {GetComplexExtTDR(), 9}, {Fixed(true, 8, 4), 14}};
    for (const auto& c : cases) {
        uint32_t representation;
        EXPECT_EQ(0, GVariantTDR_GetNumericInfo(TypeVariant(c.type), &representation));
        EXPECT_EQ(c.representation, representation);
    }
    TypeVariant number(GetFloatExtTDR());
    // Each pair is a unit and its exponent, so this is metres to the power 1 times seconds to the
    // power -1, a speed.
    Elements<GUnitArray, GVariantUnit> speed({{2, 1}, {3, -1}});  // metres, seconds
    ASSERT_EQ(0, GVariantTDR_ModifyNumeric(number, nullptr, speed));
    GUnitArray** units = nullptr;
    ASSERT_EQ(0, GVariantTDR_GetUnitInfo(number, &units));
    ASSERT_EQ(2, (*units)->cnt);
    EXPECT_TRUE((*units)->elt[0].code == 2 && (*units)->elt[1].exponent == -1);
    // Null for the units means none, so it removes those set above instead of keeping them.
    ASSERT_EQ(0, GVariantTDR_ModifyNumeric(number, nullptr, nullptr));
    EXPECT_FALSE(number.Type().HasUnits());
    // A string has no units: the call fails, but the array from the earlier call stays allocated
    // with a count of 0 and still has to be disposed of.
    EXPECT_EQ(1, GVariantTDR_GetUnitInfo(TypeVariant(GetStringTDR()), &units));
    EXPECT_EQ(0, (*units)->cnt);
    DSDisposeHandle(reinterpret_cast<UHandle>(units));

    TypeVariant choice(GetUInt8TDR());
    Names before({"kept"}), items({"a", "b"});
    // For a number without names the query succeeds and leaves the output as it was, unlike
    // GVariantTDR_GetInfo, which clears its outputs.
    EXPECT_EQ(0, GVariantTDR_GetEnumInfo(choice, before.Var()));
    EXPECT_EQ("kept;", before.Str());
    ASSERT_EQ(0, GVariantTDR_ModifyNumeric(choice, items, nullptr));
    EXPECT_EQ(0, GVariantTDR_GetEnumInfo(choice, before.Var()));
    EXPECT_EQ("a;b;", before.Str());
    TypeVariant wide(GetUInt64TDR());  // has no code of its own for numbers with names
    uint32_t representation;
    // Giving names succeeds here as well, but the representation stays at 13, the one of the plain
    // type in the table above.
    ASSERT_EQ(0, GVariantTDR_ModifyNumeric(wide, items, nullptr));
    EXPECT_EQ(0, GVariantTDR_GetNumericInfo(wide, &representation));
    EXPECT_EQ(13u, representation);
}

TEST_F(GVariantTypeDataTest, FixedPointNumbersAreConfigured) {
    const OpenTable table;
    // The calls get just the address of this local struct, so the order and widths of its fields
    // have to be what they expect.
    struct {
        uint8_t isSigned;
        uint32_t wordLength;
        int32_t integerLength;
    } encoding{0, 12, 5};
    double range[] = {0, 1, 0.25};
    uint8_t overflow = 1;
    TypeVariant number(Fixed(true, 8, 4));
    ASSERT_EQ(0, GVariantTDR_ModifyNumericFxpBitInfo(number, &encoding));
    ASSERT_EQ(0, GVariantTDR_ModifyNumericFxpIncludeOverflowStatus(number, &overflow));
    // Wiped so that the values checked below can only come from the query.
    encoding = {};
    overflow = 0;
    ASSERT_EQ(0, GVariantTDR_GetNumericFxpInfo(number, &encoding, range, &overflow));
    EXPECT_TRUE(!encoding.isSigned && encoding.wordLength == 12 && encoding.integerLength == 5 && overflow == 1);
    // The third number of the range is the step: 12 bits with 5 before the point leave 7 behind
    // it, and 2^-7 is 1/128.
    EXPECT_EQ(1 / 128.0, range[2]);
    range[0] = 0, range[1] = 1, range[2] = 0.25;
    ASSERT_EQ(0, GVariantTDR_ModifyNumericFxpRangeInfo(number, range));
    // From 0 to 1 in steps of 0.25 there are five values, 0 to 4 as integers, which take 3 bits.
    EXPECT_EQ(3u, number.Type().NumBits());
    EXPECT_EQ(1, GVariantTDR_ModifyNumericFxpRangeInfo(TypeVariant(GetInt32TDR()), range));
}

TEST_F(GVariantTypeDataTest, Containers) {
    TypeVariant array(MakeArrayTD(1, GetInt32TDR())), element;
    // One size per dimension: the first is fixed at 2, and -1 leaves the second variable. Two
    // sizes turn the array of one dimension into one of two.
    Elements<GInt32Array, int32_t> sizes({TDArrayBaseImp::Fixed(2), -1});
    ASSERT_EQ(0, GVariantTDR_ModifyArray(array, TypeVariant(GetUInt8TDR()), sizes));
    GInt32Array** found = nullptr;
    ASSERT_EQ(0, GVariantTDR_GetArrayInfo(array, element, &found));
    EXPECT_TRUE((*found)->cnt == 2 && (*found)->elt[0] == TDArrayBaseImp::Fixed(2) && (*found)->elt[1] == -1);
    EXPECT_EQ(kTCUInt8, element.Type().TypeCode());
    DSDisposeHandle(reinterpret_cast<UHandle>(found));
    EXPECT_EQ(0, GVariantTDR_ModifyColumnVector(array, 1));  // there are two dimensions
    // The call returned 0 and yet emptied the variant, so its result alone doesn't tell whether a
    // type is left.
    EXPECT_EQ(nullptr, array.Get());
    TypeVariant vector(MakeArrayTD(1, GetInt32TDR()));
    uint8_t isColumn = 0;
    // Other values than 1 count as true as well: the 2 reads back as 1.
    EXPECT_EQ(0, GVariantTDR_ModifyColumnVector(vector, 2));
    EXPECT_EQ(0, GVariantTDR_GetColumnVectorInfo(vector, &isColumn));
    EXPECT_EQ(1, isColumn);
    // An array can't be the element of an array. The failure also costs the variant its old type.
    EXPECT_EQ(1, GVariantTDR_ModifyArray(vector, TypeVariant(MakeArrayTD(1, GetInt32TDR())), nullptr));
    EXPECT_EQ(nullptr, vector.Get());

    TypeVariant cluster(GetEmptyClusterTDR()), text(GetStringTDR()), number(GetInt32TDR());
    // A null variant keeps its place: three elements come back, and the third is null again.
    Elements<GVariantArray, QxVariant*> parts({text.Get(), number.Get(), nullptr});
    ASSERT_EQ(0, GVariantTDR_ModifyCluster(cluster, parts));
    GVariantArray** elements = nullptr;
    ASSERT_EQ(0, GVariantTDR_GetClusterInfo(cluster, &elements));
    ASSERT_EQ(3, (*elements)->cnt);
    EXPECT_TRUE(QxVariantGetType((*elements)->elt[1])->IsSame(GetInt32TDR()) && !(*elements)->elt[2]);
    EXPECT_EQ(1, GVariantTDR_GetClusterInfo(number, &elements));  // which also frees the elements
    EXPECT_EQ(0, (*elements)->cnt);
    DSDisposeHandle(reinterpret_cast<UHandle>(elements));

    TypeVariant map(MakeMapTD(GetInt32TDR(), GetInt32TDR())), set(MakeSetTD(GetInt32TDR())), key, value;
    ASSERT_EQ(0, GVariantTDR_ModifyMapCollection(map, text, number));
    ASSERT_EQ(0, GVariantTDR_GetMapCollectionInfo(map, key, value));
    EXPECT_TRUE(key.Type().IsString() && value.Type().IsNumeric());
    ASSERT_EQ(0, GVariantTDR_ModifySetCollection(set, text));
    ASSERT_EQ(0, GVariantTDR_GetSetCollectionInfo(set, key));
    EXPECT_TRUE(key.Type().IsString());
    // A map isn't a set. The failing query empties key, which still held the string type from the
    // call before.
    EXPECT_EQ(1, GVariantTDR_GetSetCollectionInfo(map, key));
    EXPECT_EQ(nullptr, key.Get());
}

TEST_F(GVariantTypeDataTest, TextsTagsAndMeasurementData) {
    uint32_t size;
    uint16_t kind;
    TypeVariant cluster, data;
    LongText name;
    EXPECT_EQ(0, GVariantTDR_GetStringInfo(TypeVariant(GetStringTDR()), &size));
    // A string without a fixed length reports the largest number instead of a size.
    EXPECT_EQ(UINT32_MAX, size);
    EXPECT_EQ(0, GVariantTDR_GetMDTInfo(TypeVariant(GetTimestampTDR()), &kind, cluster));
    EXPECT_TRUE(kind == kMDTTimestamp && cluster.Type().IsCluster());
    TypeVariant tag(MakeUserDefinedTagTD(ShortText("class")));
    ASSERT_EQ(0, GVariantTDR_ModifyUserDefinedTag(tag, "other", TypeVariant(GetInt32TDR(), int32_t{4})));
    ASSERT_EQ(0, GVariantTDR_GetUserDefinedTagInfo(tag, name.Var(), data));
    EXPECT_EQ("other", name.Str());
    EXPECT_EQ(4, data.As<int32_t>());
    EXPECT_EQ(0, GVariantTDR_GetTagInfo(tag, &kind));
    EXPECT_EQ(kTagUserDefined, kind);
    // Fails with a code of its own and, unlike the failing calls on arrays, leaves the type in
    // place.
    EXPECT_EQ(1072, GVariantTDR_ModifyTag(tag, 1));
    EXPECT_TRUE(tag.Type().IsUserDefinedTag());
}

TEST_F(GVariantTypeDataTest, Refnums) {
    TypeVariant refnum, contained;
    uint16_t kind;
    uint32_t classId;
    LongText text("old"), className, payload;
    // Starts from an empty variant: the call makes the whole type and doesn't need a refnum to
    // begin with.
    ASSERT_EQ(0, GVariantTDR_ModifyRefnum(refnum, kRefnumQueue, 0, TypeVariant(GetInt32TDR())));
    ASSERT_EQ(0, GVariantTDR_GetRefnumInfo(refnum, &kind, &classId, contained, text.Var()));
    EXPECT_TRUE(kind == kRefnumQueue && !classId && contained.Type().IsNumeric());
    // A queue has no text to report, so "old" is cleared.
    EXPECT_EQ("", text.Str());
    ASSERT_EQ(0, GVariantTDR_ModifyRefnumContainedType(refnum, TypeVariant(GetStringTDR())));
    GVariantTDR_GetRefnumInfo(refnum, &kind, &classId, contained, text.Var());
    EXPECT_TRUE(contained.Type().IsString());
    // No contained type is given here, but class 11 brings its own, which the query reports as a
    // path.
    ASSERT_EQ(0, GVariantTDR_ModifyRefnum(refnum, kRefnumQXObj, 11, nullptr));
    GVariantTDR_GetRefnumInfo(refnum, &kind, &classId, contained, text.Var());
    EXPECT_TRUE(classId == 11 && contained.Type().IsPath());
    // An unknown kind fails and empties the variant, so the next call builds its refnum from
    // nothing again.
    EXPECT_EQ(1, GVariantTDR_ModifyRefnum(refnum, 99, 0, nullptr));
    EXPECT_EQ(nullptr, refnum.Get());

    ASSERT_EQ(0, GVariantTDR_ModifyRefnum(refnum, kRefnumUserDefinedTag, 0, nullptr));
    ASSERT_EQ(
        0, GVariantTDR_ModifyUserDefinedTagRefnum(refnum, "payload", "value", TypeVariant(GetInt32TDR(), int32_t{4})));
    ASSERT_EQ(0, GVariantTDR_GetUserDefinedTagRefnumInfo(refnum, payload.Var(), text.Var(), contained));
    EXPECT_EQ("payload value 4", payload.Str() + " " + text.Str() + " " + std::to_string(contained.As<int32_t>()));
    // A refnum of a built-in kind is accepted by this query too, and gets its class name from the
    // kind.
    EXPECT_EQ(0, GVariantTDR_GetUserDefinedRefnumInfo(TypeVariant(NewRefnumTDOfKind(kRefnumVisa)), payload.Var(),
                                                      className.Var(), contained));
    EXPECT_EQ("VISA", className.Str());
    int32_t same, a, b;
    EXPECT_EQ(0, GVariantTDR_GetUserDefinedClassRelationship("p", "c", "p", "c", &same, &a, &b));
    EXPECT_TRUE(same && !a && !b);
}

TEST_F(GVariantTypeDataTest, ConnectorPanes) {
    TypeVariant pane(GetInt32TDR()), text(GetStringTDR());
    // Entries and terminals belong together by index, one of each for the single terminal.
    Elements<GUInt32Array, uint32_t> entries({kPtabOutput});
    Elements<GVariantArray, QxVariant*> terminals({text.Get()});
    // The fraction comes first, then the seconds. With just its highest bit set, the fraction
    // would show a loss of width on the way.
    const ATime128 time{uint64_t{1} << 63, 12};
    // The last four arguments alternate between 0 and 1, so two neighbours that were swapped would
    // show in the flags read back.
    ASSERT_EQ(0, GVariantTDR_ModifyVI(pane, 4815, 3, &time, entries, terminals, 0, 1, 0, 1));
    uint16_t pattern, paneVariant;
    ATime128 read;
    GUInt32Array** readEntries = nullptr;
    GVariantArray** readTerminals = nullptr;
    GIndexListArray** followers = nullptr;
    uint8_t flags[4];
    ASSERT_EQ(0, GVariantTDR_GetVIInfo(pane, &pattern, &paneVariant, &read, &readEntries, &readTerminals, flags,
                                       flags + 1, flags + 2, flags + 3, &followers));
    EXPECT_TRUE(pattern == 4815 && paneVariant == 3 && read.seconds == 12 && read.fraction == time.fraction);
    // The list of followers has an entry for the one terminal, although none was passed in.
    EXPECT_TRUE((*readEntries)->cnt == 1 && (*readEntries)->elt[0] == kPtabOutput && (*followers)->cnt == 1);
    EXPECT_TRUE(QxVariantGetType((*readTerminals)->elt[0])->IsString());
    EXPECT_TRUE(!flags[0] && flags[1] && !flags[2] && flags[3]);
    EXPECT_EQ(1, GVariantTDR_GetVIInfo(text, &pattern, &paneVariant, &read, &readEntries, &readTerminals, flags,
                                       flags + 1, flags + 2, flags + 3, &followers));
    // The failing query before leaves the three handles to the test, which frees the arrays here.
    for (void* array :
         {static_cast<void*>(readEntries), static_cast<void*>(readTerminals), static_cast<void*>(followers)})
        DSDisposeHandle(static_cast<UHandle>(array));
    // Entries without terminals are refused.
    EXPECT_EQ(1, GVariantTDR_ModifyVI(pane, 4815, 3, &time, entries, nullptr, 0, 0, 0, 0));
}

TEST_F(GVariantTypeDataTest, ClassesMustBeInMemory) {
    DebugCapture capture;
    TestClasses classes;
    TypeVariant variant(classes.A()->InstanceTD()), parent;
    GVariantArray** interfaces = nullptr;
    GMemberVIArray** members = nullptr;
    LongText name;
    Names qualified({});
    ASSERT_EQ(0, GVariantTDR_GetQXClassInfo(variant, name.Var(), qualified.Var()));
    // The name is the bare "A"; the qualified name is a list with the library in front, "Lib" and
    // then "A".
    EXPECT_EQ("A Lib;A;", name.Str() + " " + qualified.Str());
    EXPECT_EQ(1, GVariantTDR_GetQXClassInfo(TypeVariant(GetInt32TDR()), name.Var(), qualified.Var()));
    EXPECT_EQ(nullptr, name.Get());
    EXPECT_EQ(53, GVariantTDR_GetQXClassDefaultPaletteInfo(variant, nullptr));
    EXPECT_EQ(53,
              GVariantTDR_GetQXClassParentInterfacesInfo(variant, &interfaces));  // their libraries cannot be asked yet
    // From here on the class counts as not loaded, and queries that need it fail with 1373.
    classes.inMemory = false;
    EXPECT_EQ(1373, GVariantTDR_GetQXClassParentAndMemberVIInfo(variant, parent, &members));

    Elements<GVariantArray, QxVariant*> parts({variant.Get()});
    TypeVariant cluster(GetEmptyClusterTDR());
    EXPECT_EQ(0, GVariantTDR_ModifyCluster(cluster, parts));  // with something that stands for the class
    // The call succeeded, but the missing class is still reported as a message, which is why
    // capture has to exist before it.
    EXPECT_TRUE(
        capture.Has(kDDump, "CreateQxVariantFromTDRNoPH (GVariantTypeData) error=1373 (kQXE_UDClassNotInMemory)"));
    // Without placeholders the same call has to fail, and the cluster that it made before is lost.
    SetSetting("GVariantTDR.AllowVariantsWithPlaceholders", 0);
    EXPECT_EQ(1373, GVariantTDR_ModifyCluster(cluster, parts));
    EXPECT_EQ(nullptr, cluster.Get());
    // Allows placeholders again, as the setting lies outside this test's variants and would
    // otherwise stay changed.
    SetSetting("GVariantTDR.AllowVariantsWithPlaceholders", 1);
}

TEST_F(GVariantTypeDataTest, ElementsOfClustersAreFoundByName) {
    const TDImpPtr inner = (MakeClusterTD("in") << Named(GetInt32TDR(), "x") << Named(GetStringTDR(), "y")).Canonical();
    // Two elements are named "in", and the first is a Boolean. The path "in", "x" can only be
    // followed if the search goes on to the cluster.
    TypeVariant cluster((MakeClusterTD() << Named(GetBooleanTDR(), "in") << inner).Canonical()), value;
    EXPECT_EQ(0,
              GVariantTDR_SetClusterElementValue(cluster, TypeVariant(GetInt32TDR(), int32_t{8}), Names({"in", "x"})));
    // The element "y" is a string and doesn't take a number.
    EXPECT_EQ(1,
              GVariantTDR_SetClusterElementValue(cluster, TypeVariant(GetInt32TDR(), int32_t{9}), Names({"in", "y"})));
    ASSERT_EQ(0, GVariantTDR_GetClusterElementValue(cluster, value, Names({"in", "x"})));
    EXPECT_EQ(8, value.As<int32_t>());
    EXPECT_EQ(1, GVariantTDR_GetClusterElementValue(cluster, value, Names({"in", "z"})));
    EXPECT_EQ(1, GVariantTDR_GetClusterElementValue(cluster, value, nullptr));
}

TEST_F(GVariantTypeDataTest, RandomNumbersSuitTheType) {
    const TDImpPtr fixed = Fixed(true, 8, 4), choice = Enum(kTCUInt8, {"a", "b", "c"});
    TypeVariant cluster((MakeClusterTD() << choice << fixed << GetBooleanTDR()).Canonical());
    TypeVariant least(GetFloat64TDR(), -0.5), most(GetFloat64TDR(), 0.5), same(GetFloat64TDR(), 0.5);
    bool seen[3] = {};
    // With three equally likely names, the chance that one is missing after 200 draws is far below
    // 1e-30, so the check after the loop doesn't fail by luck.
    for (int i = 0; i < 200; i++) {
        ASSERT_EQ(0, GVariantTDR_GetRandomNumberForType(cluster, least, most));
        const auto* const data = static_cast<uint8_t*>(cluster.Get()->Data());
        ASSERT_LT(data[0], 3);
        seen[data[0]] = true;
        int64_t word;
        // Copied out, as the offset within the cluster need not suit the alignment of int64_t.
        std::memcpy(&word, data + cluster.Type().EltOffset(1), sizeof word);
        // Eight bits with four before the point make steps of 1/16, so the limits -0.5 and 0.5 are
        // -8 and 8 as integers. The upper one isn't reached.
        ASSERT_TRUE(word >= -8 && word < 8) << word;
    }
    EXPECT_TRUE(seen[0] && seen[1] && seen[2]);
    TypeVariant number(fixed);
    // Equal limits leave a single value: 0.5 times 16 is 8.
    ASSERT_EQ(0, GVariantTDR_GetRandomNumberForType(number, same, same));
    EXPECT_EQ(8, number.As<int64_t>());
    EXPECT_EQ(1, GVariantTDR_GetRandomNumberForType(TypeVariant(GetStringTDR()), nullptr, nullptr));
}

}  // namespace
