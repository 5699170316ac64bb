/*
 * Checks the flat form that FlattenToVIFlexData gives a value and UnFlattenFromVIFlexData reads
 * back, against literal bytes and by round trips. Many tests go through two helpers of the
 * fixture: Flat turns a value into a string of bytes, and Reread turns bytes into a value of the
 * type they describe and flattens it again, so that equal strings stand for an equal value. Other
 * tests hand the reader a block, a type or separate value bytes, register an image flattener, pass
 * variants through the PEMSOFlex functions, or feed in damaged and oversized buffers, for which an
 * error code must come back.
 */
#include "tdcore/FlexData.h"

#include "Fuzz.h"
#include "Texts.h"
#include "Values.h"
#include "data/StartWaveforms.h"
#include "mgcore/PathRef.h"
#include "qxrt/Paths.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDDataType.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDOMIdImp.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDVariant.h"

using namespace std::string_literals;

namespace {

class FlexDataTest : public testing::Test {
protected:
    // The length is passed on with the bytes, since the form is full of zeros. A failure is only
    // recorded, as ASSERT cannot be used in a function that returns a value, and the caller then
    // compares whatever the blob holds.
    static std::string Flat(const TDImpPtr& type, const void* data, bool lossless = false) {
        CZDLBlob blob;
        EXPECT_EQ(0, FlattenToVIFlexData(&blob, type, data, true, true, lossless));
        return {blob.GetData(), static_cast<size_t>(blob.GetLength())};
    }
    // The same bytes again after reading; 42 for bytes that cannot be read.
    static MgErr Reread(const std::string& bytes, std::string* again, bool lossless = false) {
        // With no type and no data given, the reader finds the type in the bytes and allocates the
        // block, which then has to be disposed of here.
        TDImpPtr type;
        void* data = nullptr;
        FlexReadOptions options;
        options.lossless = lossless;
        const MgErr err =
            UnFlattenFromVIFlexData(&type, &data, bytes.data(), static_cast<int64_t>(bytes.size()), options);
        if (err) return err;
        if (again) *again = Flat(type, data, lossless);
        if (data) QXDataPtr{type, data}.Dispose();
        return kErrNone;
    }
    StartTypes m_types;
    StartWaveforms m_waveforms;
};

// The bytes start with the whole length, low byte first, and a zero fills them up to an even
// length. For abc that is 4 + 2 for the type + 4 for the length of the text + 3 + 1 = 14 = 0x0E.
// The array puts a 6-byte description of its element before its count of 3.
TEST_F(FlexDataTest, ValuesHaveTheirForm) {
    const int8_t five = 5;
    EXPECT_EQ("\x08\0\0\0\0\1\5\0"s, Flat(GetInt8TDR(), &five));
    LongText text("abc");
    EXPECT_EQ("\x0E\0\0\0\0\x09\3\0\0\0abc\0"s, Flat(GetStringTDR(), text.Var()));
    QXLocalArray bytes(kTCUInt8);
    const uint8_t numbers[] = {1, 2, 3};
    bytes.SetNumericArray(kTCUInt8, numbers, 3);
    EXPECT_EQ("\x16\0\0\0\0\x08\1\0\6\0\0\0\1\1\3\0\0\0\1\2\3\0"s, Flat(bytes.type, bytes.data));

    Value path(GetPathTDR());
    auto* const place = static_cast<Path*>(path.Data());
    *place = FEmptyPath(*place);
    for (const char* name : {"a", "bc"}) ASSERT_EQ(0, FAppendName(*place, ShortText(name)));
    // After the two type bytes and two zeros comes the number of names, 2, then each name behind
    // its length in one byte.
    EXPECT_EQ("\x10\0\0\0\5\x09\0\0\2\0\1a\2bc\0"s, Flat(GetPathTDR(), place));
    std::string again;
    EXPECT_EQ(0, Reread(Flat(GetPathTDR(), place), &again));
    EXPECT_EQ(Flat(GetPathTDR(), place), again);
    *place = FEmptyPath(*place);
    (*place)->AppendUpDir().Append("a");  // "/../a"
    EXPECT_EQ(0, Reread(Flat(GetPathTDR(), place), &again));
    EXPECT_EQ(Flat(GetPathTDR(), place), again);

    QXDataPtr cluster{
        (MakeClusterTD() << MakeBooleanTD("b") << MakeNumericTD(kTCInt32, "n") << MakeVariantTD("v")).Canonical()};
    cluster.Allocate();
    cluster.Element(1).SetInt32(7);
    // The names b, n and v do not reach the bytes. The Boolean is followed by a filler byte, which
    // puts the 7 at an even offset, and the empty variant carries its own length of 10, in which
    // the four bytes of that length are counted.
    EXPECT_EQ("\x30\0\0\0\1\x08\3\0\6\0\0\0\2\1\6\0\0\0\0\3\6\0\0\0\2\x09\0\0\7\0\0\0\x0A\0\0\0\5\3\0\0\0\0"s.substr(4),
              Flat(cluster.type, cluster.data).substr(4));
    cluster.Dispose();
}

TEST_F(FlexDataTest, RowsOfFlatClustersAreMovedWhole) {
    QXLocalArray rows(MakeArrayTD(1, (MakeClusterTD() << GetBooleanTDR() << GetInt16TDR()).Canonical()));
    ASSERT_EQ(0, rows.SetArraySize(2));
    // The numbers become 7 and 8, and the second row also gets a true Boolean. That one is 1 in
    // memory but FF in the bytes, where each row takes four: Boolean, filler and 16-bit number.
    for (const int32_t i : {0, 1}) rows.Element(i).Element(1).SetInt32(i + 7);
    *static_cast<uint8_t*>(rows.Element(1).data) = 1;
    const std::string flat = Flat(rows.type, rows.data);
    EXPECT_EQ("\x28\0\0\0\0\x08\1\0\x14\0\0\0\1\x08\2\0\6\0\0\0\2\1\6\0\0\0\0\2\2\0\0\0\0\0\7\0\xFF\0\x08\0"s, flat);
    std::string again;
    EXPECT_EQ(0, Reread(flat, &again));
    EXPECT_EQ(flat, again);
}

// The caller may bring both the type and the block. A type that fits gets the value written in
// place; another one is refused with 42, without a conversion, and the block keeps its 2.
TEST_F(FlexDataTest, ValuesGoIntoBlocksOfTheirType) {
    const int32_t seven = 7;
    const std::string flat = Flat(GetInt32TDR(), &seven);
    int32_t number = 0;
    double real = 2;
    TDImpPtr type = GetInt32TDR();
    void* data = &number;
    EXPECT_EQ(0, UnFlattenFromVIFlexData(&type, &data, flat.data(), static_cast<int64_t>(flat.size()), {}));
    EXPECT_EQ(7, number);
    type = GetFloat64TDR();
    data = &real;
    EXPECT_EQ(42, UnFlattenFromVIFlexData(&type, &data, flat.data(), static_cast<int64_t>(flat.size()), {}));
    EXPECT_EQ(2, real);
}

TEST_F(FlexDataTest, WhatIsReadIsWrittenTheSame) {
    QxVariant* variant = nullptr;
    const double number = 2.5;
    QxVariantSetContents(&variant, &number, &GetFloat64TDR());
    QxVariantCStrSetI32Attr(&variant, "a", 7);
    const TDWFixedPoint fixed = MakeFixedPointTD();
    fixed->SetEncoding(true, 12, 4);
    fixed->FitRange(FXP::FromDouble(-1), FXP::FromDouble(1), FXP::FromDouble(0.25), nullptr, 0);
    const TDImpPtr types[] = {
        GetBooleanTDR(),        GetComplexExtTDR(),
        GetTimestampTDR(),      GetPathTDR(),
        GetStringTDR(),         fixed.Canonical(),
        MakeInt16WaveformTD(),  MakeDigitalWaveformTD(),
        MakeExpressDynamicTD(), MakeArrayTD(2, (MakeClusterTD() << GetInt8TDR() << GetFloat64TDR()).Canonical())};
    TDWMultiContainer all = MakeClusterTD();
    // The same types are tried one by one and gathered into one cluster, so that each also has to
    // be read from behind others.
    for (const TDImpPtr& type : types) {
        all << type;
        Value value(type);
        const std::string flat = Flat(type, value.Data());
        std::string again;
        EXPECT_EQ(0, Reread(flat, &again)) << type.TypeCode();
        EXPECT_EQ(flat, again) << type.TypeCode();
    }
    Value everything((all << GetVariantTDR()).Canonical());
    // Ten types go before the variant, so it is field 10. A type added to the list moves it, and
    // this index must follow.
    auto** inside =
        reinterpret_cast<QxVariant**>(static_cast<uint8_t*>(everything.Data()) + everything.Type().EltOffset(10));
    std::swap(*inside, variant);
    for (const bool lossless : {false, true}) {
        const std::string flat = Flat(everything.Type(), everything.Data(), lossless);
        std::string again;
        EXPECT_EQ(0, Reread(flat, &again, lossless));
        EXPECT_EQ(flat, again);
    }
    const std::string top = Flat(GetVariantTDR(), inside);
    // The block of attributes begins with 0x18 = 24, which counts itself: 4 + 2 + 12 for the name
    // + 2 + 4 for the value 7. The 12 is made up likewise: 4 + 2 + 4 for the length of the name +
    // 1 + 1 filler. The type of the contents follows the attributes.
    EXPECT_EQ("\x02\x40\x18\0\0\0\3\x40\x0C\0\0\0\0\x09\1\0\0\0a\0\0\3\7\0\0\0\2\4"s, top.substr(4, 28));
}

// Programs use variants without a value as tables of names.
TEST_F(FlexDataTest, VariantsWithNothingButAttributesTravelInArrays) {
    Value array(MakeArrayTD(1, GetVariantTDR()));
    ASSERT_EQ(0, SetArraySizeFromTDPtr(array.Type(), static_cast<UHandle*>(array.Data()), 2));
    *reinterpret_cast<int32_t*>(*array.As<UHandle>()) = 2;
    // Only the first element gets an attribute, so a variant with attributes and an empty one
    // stand in the same array.
    ASSERT_EQ(0, QxVariantCStrSetI32Attr(reinterpret_cast<QxVariant**>(ArrayElts(array.Type(), array.As<UHandle>())),
                                         "key", 7));
    for (const bool lossless : {false, true}) {
        const std::string flat = Flat(array.Type(), array.Data(), lossless);
        // After the 7 come 5 and 3 where the type of the contents would be, the same pair that an
        // empty variant has in ValuesHaveTheirForm.
        EXPECT_NE(std::string::npos, flat.find("key\0\0\3\7\0\0\0\5\3"s));
        std::string again;
        EXPECT_EQ(0, Reread(flat, &again, lossless));
        EXPECT_EQ(flat, again);
    }
}

// In clusters they stay behind, and nothing else does. Variants alone and in arrays are refused with them.
TEST_F(FlexDataTest, AttributesWithoutAFormDoNotStopTheRest) {
    // A set has no flat form. As attribute m it stands by name between a and z, and z holds a
    // variant with a set of its own, so leaving one out is tried at the top and one level down.
    const Value set(MakeSetTD(GetInt32TDR()));
    const int32_t five = 5;
    for (const bool hasValue : {false, true})
        for (const TDImpPtr& type :
             {GetVariantTDR(), (MakeClusterTD() << GetVariantTDR()).Canonical(), MakeArrayTD(1, GetVariantTDR())}) {
            Value value(type);
            if (type.IsArray()) SetArraySize(GetVariantTDR(), static_cast<UHandle*>(value.Data()), 1);
            auto** const variant = reinterpret_cast<QxVariant**>(type.IsArray() ? ArrayElts(type, value.As<UHandle>())
                                                                                : static_cast<uint8_t*>(value.Data()));
            if (hasValue) QxVariantSetContents(variant, &five, &GetInt32TDR());
            QxVariant* inner = nullptr;
            ASSERT_EQ(0, QxVariantSetContents(&inner, &five, &GetInt32TDR()));
            std::string plain;
            // The order matters: the pass without sets records plain, and the pass with them adds
            // to the same variant, which must still give the same bytes in a cluster.
            for (const bool withSets : {false, true}) {
                if (withSets) {
                    ASSERT_EQ(
                        0, QxVariant::SetAttributeInHolder(&inner, "set", const_cast<Value&>(set).Data(), set.Type()));
                    ASSERT_EQ(
                        0, QxVariant::SetAttributeInHolder(variant, "m", const_cast<Value&>(set).Data(), set.Type()));
                }
                ASSERT_EQ(0, QxVariantCStrSetI32Attr(variant, "a", 7));
                // Set again in each pass, so that z gets inner with the set that was just put into
                // it.
                ASSERT_EQ(0, QxVariant::SetAttributeInHolder(variant, "z", &inner, GetVariantTDR()));
                if (withSets && !type.IsCluster()) {
                    CZDLBlob blob;
                    // Outside a cluster nothing is left out, and the whole call fails with 42.
                    EXPECT_EQ(42, FlattenToVIFlexData(&blob, type, value.Data(), true, true, false));
                    continue;
                }
                const std::string flat = Flat(type, value.Data());
                if (!withSets) plain = flat;
                EXPECT_EQ(plain, flat) << type.TypeCode() << " " << hasValue;
            }
            QxVariantDestroy(inner);
        }
}

TEST_F(FlexDataTest, VariantsInClustersKeepTheirAttributes) {
    Value cluster((MakeClusterTD() << GetVariantTDR()).Canonical());
    auto** const inside = static_cast<QxVariant**>(cluster.Data());
    const int32_t five = 5;
    ASSERT_EQ(0, QxVariantSetContents(inside, &five, &GetInt32TDR()));
    const std::string plain = Flat(cluster.Type(), cluster.Data());
    const Value set(MakeSetTD(GetInt32TDR()));  // has no form: the rest goes without it
    ASSERT_EQ(0, QxVariant::SetAttributeInHolder(inside, "set", const_cast<Value&>(set).Data(), set.Type()));
    EXPECT_EQ(plain, Flat(cluster.Type(), cluster.Data()));
    ASSERT_EQ(0, QxVariantCStrSetI32Attr(inside, "a", 7));
    const std::string flat = Flat(cluster.Type(), cluster.Data());
    // Skips 18 bytes: 4 for the whole length, 4 + 6 for the cluster and its one field, and 4 for
    // the variant's own length. The attributes come next and the contents, 5, last.
    EXPECT_EQ("\x02\x40\x18\0\0\0\3\x40\x0C\0\0\0\0\x09\1\0\0\0a\0\0\3\7\0\0\0\0\3\5\0\0\0"s, flat.substr(18));
    std::string again;
    EXPECT_EQ(0, Reread(flat, &again));
    EXPECT_EQ(flat, again);
}

// The bytes for another module are the variant's own length, 10, then the type and the value of
// its contents. The caller disposes of them with DSDisposePtr.
TEST_F(FlexDataTest, VariantsTravelToOtherModules) {
    QxVariant *variant = nullptr, *back = nullptr;
    const int32_t five = 5;
    QxVariantSetContents(&variant, &five, &GetInt32TDR());
    void* bytes = nullptr;
    int32_t length = 0;
    ASSERT_EQ(0, QxVarToPEMSOFlex(variant, &bytes, &length));
    EXPECT_EQ("\x0A\0\0\0\0\3\5\0\0\0"s, std::string(static_cast<char*>(bytes), static_cast<size_t>(length)));
    EXPECT_EQ(1, PEMSOFlexToQxVar(bytes, 0, &back));
    ASSERT_EQ(0, PEMSOFlexToQxVar(bytes, length, &back));
    EXPECT_TRUE(QxVariantGetType(back)->IsVariant());
    int32_t number = 0;
    EXPECT_EQ(0, QxVariantGetContents(back, &number, &GetInt32TDR()));
    EXPECT_EQ(5, number);
    DSDisposePtr(static_cast<UPtr>(bytes));
    // Leaves a variant that exists but has no contents, so that the error is about the contents
    // and not about a missing variant.
    QxVariantSetToEmpty(&variant);
    QxVariantAllocateIfNeeded(&variant);
    EXPECT_EQ(static_cast<MgErr>(0x80004005), QxVarToPEMSOFlex(variant, &bytes, &length));
    QxVariantDestroy(variant);
    QxVariantDestroy(back);
}

// Gives "cat" for any refnum of its type, once for each call that asked for the size.
class CatFlattener final : public IFlexImageFlattener {
public:
    // Registers the object itself, so the destructor has to take the pointer back, or later tests
    // could call an object that is gone.
    CatFlattener() { SetFlexImageFlattener(this); }
    ~CatFlattener() { SetFlexImageFlattener(nullptr); }
    // Without a destination the call asks for the size, and otherwise for the bytes. Each question
    // adds one to sized and each delivery takes one off, so bytes that were not asked about first
    // are refused, and 0 at the end means that the calls came in pairs.
    MgErr FlattenVisionImage(const void*, uint8_t* destination, uint32_t* size) override {
        if (destination && !sized) return 42;
        sized += destination ? -1 : 1;
        if (destination) std::memcpy(destination, "cat", 3);
        *size = 3;
        return 0;
    }
    MgErr UnflattenVisionImage(void*, const uint8_t* bytes, uint32_t size) override {
        return std::string(reinterpret_cast<const char*>(bytes), size) == "cat" ? 0 : 42;
    }
    const TDImpPtr& GetVisionImageType() override { return m_type; }
    int sized = 0;

private:
    const TDImpPtr m_type = MakeEphemeralRefnumTD(NewOMIdOfKind(kRefnumUserDefinedTagFlatten)).Canonical();
};

TEST_F(FlexDataTest, ImagesAreAskedForTheirSizeAndTheirBytes) {
    CatFlattener flattener;
    const uint64_t refnum = 1;
    const std::string flat = Flat(flattener.GetVisionImageType(), &refnum);
    EXPECT_EQ("\x0E\0\0\0\6\x09\3\0\0\0cat\0"s, flat);
    EXPECT_EQ(0, flattener.sized);
    EXPECT_EQ(0, Reread(flat, nullptr));

    QxVariant* variant = nullptr;
    ASSERT_EQ(0, QxVariant::SetAttributeInHolder(&variant, "image", &refnum, flattener.GetVisionImageType()));
    EXPECT_NE(std::string::npos, Flat(GetVariantTDR(), &variant).find("cat"));
    EXPECT_EQ(0, flattener.sized);
    QxVariantDestroy(variant);

    // The library keeps nothing when another part of the value can't be sent.
    Value pair((MakeClusterTD() << flattener.GetVisionImageType() << MakeSetTD(GetInt32TDR())).Canonical());
    CZDLBlob blob;
    // The image stands before the set that makes the call fail, so its size may have been asked
    // for by then. The 0 shows that no such question was left without its bytes.
    EXPECT_EQ(42, FlattenToVIFlexData(&blob, pair.Type(), pair.Data(), false, true, false));
    EXPECT_EQ(0, flattener.sized);
}

TEST_F(FlexDataTest, DamagedBuffersAreRefused) {
    Value value((MakeClusterTD() << GetStringTDR() << MakeArrayTD(1, GetVariantTDR()) << MakeFloat64WaveformTD()
                                 << GetPathTDR())
                    .Canonical());
    const std::string good = Flat(value.Type(), value.Data());
    // Tries each beginning of the sound bytes, from nothing up to one byte short.
    for (size_t size = 0; size < good.size(); size++) EXPECT_EQ(42, Reread(good.substr(0, size), nullptr)) << size;
    std::string deep = "\xFF\xFF\xFF\x7F"s;
    // Each turn opens a cluster with one field inside the one before, and claims far more bytes
    // than follow. The reader has to give up with 42 rather than run out of stack on 2000 levels.
    for (int i = 0; i < 2000; i++) deep += "\1\x08\1\0\xFF\xFF\xFF\0"s;
    EXPECT_EQ(42, Reread(deep, nullptr));
    // 50000 clusters of a byte and 3000 values without any.
    const uint32_t descriptionSize = 8 + 6 + 3000 * 6;
    // The outer length 0x7FFFFFFF exceeds the buffer, which alone is no error, as the last call of
    // this test shows. The field count B9 0B is 0x0BB9 = 3001: one byte and 3000 fields that take
    // no space.
    std::string idle = "\xFF\xFF\xFF\x7F\0\x08\1\0"s + std::string(reinterpret_cast<const char*>(&descriptionSize), 4) +
                       "\1\x08\xB9\x0B\6\0\0\0\0\1"s;
    for (int i = 0; i < 3000; i++) idle += "\6\0\0\0\1\0"s;
    // 50000 clusters at two bytes each do fit into the 100000 bytes, but would mean 50000 * 3000 =
    // 150 million empty values, so comparing sizes is not enough to refuse them.
    EXPECT_EQ(42, Reread(idle + "\x50\xC3\0\0"s + std::string(100000, '\1'), nullptr));
    EXPECT_EQ(0, Reread(idle + "\1\0\0\0\1\0"s, nullptr));
}

TEST_F(FlexDataTest, CountsMustFitWhatElementsTakeAtLeast) {
    const auto cluster = [](int fields) {  // of 64-bit numbers, in an array
        const uint32_t size = 8 + fields * 6;
        std::string type =
            "\xFF\xFF\xFF\x7F\0\x08\1\0"s + std::string(reinterpret_cast<const char*>(&size), 4) + "\1\x08"s;
        type += {static_cast<char>(fields), static_cast<char>(fields >> 8)};
        for (int i = 0; i < fields; i++) type += "\6\0\0\0\0\4"s;
        return type;
    };
    // Claims 65536 elements of 10000 * 8 = 80000 bytes each where the bytes of one follow. The
    // product, 5242880000, would wrap around in 32 bits.
    EXPECT_EQ(42, Reread(cluster(10000) + "\0\0\1\0"s + std::string(80000, '\1'), nullptr));
    EXPECT_EQ(0, Reread(cluster(10000) + "\1\0\0\0"s + std::string(80000, '\1'), nullptr));

    // An element that takes no bytes sets no limit on the count, so such an array has to be let
    // through.
    Value value(MakeArrayTD(1, GetEmptyClusterTDR()));  // of 100000 that take nothing
    ASSERT_EQ(0, SetArraySizeFromTDPtr(value.Type(), static_cast<UHandle*>(value.Data()), 100000, true));
    *reinterpret_cast<int32_t*>(*value.As<UHandle>()) = 100000;
    std::string again;
    EXPECT_EQ(0, Reread(Flat(value.Type(), value.Data()), &again));
    EXPECT_EQ(Flat(value.Type(), value.Data()), again);
}

TEST_F(FlexDataTest, TheValuesMayStandElsewhere) {
    const int32_t seven = 7;
    const std::string flat = Flat(GetInt32TDR(), &seven),
                      values = "\xFF\xFF\xFF\x7F\x08\0\0\0"s;  // a length that is too large
    FlexReadOptions options;
    // The type still comes from flat, but the value is read from here, the 8 instead of the 7.
    // Three bytes are too few for the number and give 42.
    options.values = values.data() + 4;
    for (const int64_t length : {4, 3}) {
        options.valuesLength = length;
        TDImpPtr type;
        void* data = nullptr;
        EXPECT_EQ(length == 4 ? 0 : 42,
                  UnFlattenFromVIFlexData(&type, &data, flat.data(), static_cast<int64_t>(flat.size()), options));
        if (!data) continue;
        EXPECT_EQ(8, *static_cast<int32_t*>(data));
        QXDataPtr{type, data}.Dispose();
    }
}

TEST_F(FlexDataTest, FixedAndBoundedValuesKeepTheirRoom) {
    const auto arrayOf = [](const TDImpPtr& element, int32_t size) {
        const TDImpPtr type = MakeArrayTDWithDims(1, element);
        type.SetDimSize(0, size);
        return type.Canonical();
    };
    constexpr int32_t kBounded = 50, kFixed = TDArrayBaseImp::Fixed(50);
    QXDataPtr source{
        (MakeClusterTD() << MakeArrayTD(1, GetStringTDR()) << MakeArrayTD(1, GetInt32TDR()) << GetStringTDR())
            .Canonical()};
    source.Allocate();
    ASSERT_EQ(0, SetArraySize(GetStringTDR(), static_cast<UHandle*>(source.Element(0).data), 2));
    ASSERT_EQ(0, SetArraySize(GetInt32TDR(), static_cast<UHandle*>(source.Element(1).data), 60));
    LongText text("abcdef");
    ASSERT_EQ(0, GetStringTDR().CopyData(text.Var(), source.Element(2).data));
    const std::string flat = Flat(source.type, source.data);
    source.Dispose();

    FlexReadOptions options;
    // The bytes hold 2 texts, 60 numbers and abcdef. Read as these types, the bounded array keeps
    // its 2 elements, the fixed one drops to 50, and the text is cut to 4 characters.
    options.expected = (MakeClusterTD() << arrayOf(GetStringTDR(), kBounded) << arrayOf(GetInt32TDR(), kFixed)
                                        << MakeStringTD(nullptr, 4))
                           .Canonical();
    QXDataPtr read{};
    ASSERT_EQ(0,
              UnFlattenFromVIFlexData(&read.type, &read.data, flat.data(), static_cast<int64_t>(flat.size()), options));
    const auto sizeOf = [&](uint32_t i) {
        return *reinterpret_cast<int32_t*>(**static_cast<UHandle*>(read.Element(i).data));
    };
    EXPECT_EQ(2, sizeOf(0));
    EXPECT_EQ(50, sizeOf(1));
    EXPECT_EQ("abcd", StrOf(*static_cast<LStrHandle*>(read.Element(2).data)));
    EXPECT_EQ(0, read.type.ResetToDefaultData(read.data));  // which visits all the room that the types promise
    read.Dispose();
}

TEST_F(FlexDataTest, VariantsInVariantsKeepTheirDepth) {
    for (const TDImpPtr& type :
         {GetVariantTDR(), (MakeClusterTD() << GetVariantTDR()).Canonical(), MakeArrayTD(1, GetVariantTDR())})
        for (int depth = 0; depth < 4; depth++) {
            QxVariant* variant = nullptr;
            const int32_t five = 5;
            QxVariantSetContents(&variant, &five, &GetInt32TDR());
            // Each turn makes the variant its own contents, one level deeper; depth 0 leaves the
            // number directly inside.
            for (int i = 0; i < depth; i++) QxVariantSetVariant(&variant, variant);
            Value value(type);
            if (type.IsArray()) SetArraySize(GetVariantTDR(), static_cast<UHandle*>(value.Data()), 1);
            // The elements begin 8 bytes into the block, behind the count and the filler that
            // aligns the pointers.
            void* const place = type.IsArray() ? *value.As<UHandle>() + 8 : value.Data();
            std::memcpy(place, &variant, sizeof variant);
            const std::string flat = Flat(type, value.Data(), true);
            std::string again;
            EXPECT_EQ(0, Reread(flat, &again, true));
            EXPECT_EQ(flat, again) << type.TypeCode() << " " << depth;
        }
}

TEST_F(FlexDataTest, FuzzedBuffersDoNoHarm) {
    QxVariant* variant = nullptr;
    LongText text("text");
    QxVariantSetContents(&variant, text.Var(), &GetStringTDR());
    QxVariantCStrSetI32Attr(&variant, "a", 7);
    QxVariantSetVariant(&variant, variant);
    QxVariantCStrSetStringAttr(&variant, "b", text.Get());
    const TDWFixedPoint fixed = MakeFixedPointTD();
    fixed->SetEncoding(true, 12, 4);
    fixed->SetEncodingFlags(fixed->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    fixed->FitRange(FXP::FromDouble(-1), FXP::FromDouble(1), FXP::FromDouble(0.25), nullptr, 0);
    Value value((MakeClusterTD() << GetVariantTDR() << MakeArrayTD(1, GetVariantTDR())
                                 << MakeArrayTD(2, fixed.Canonical())
                                 << MakeArrayTD(1, (MakeClusterTD() << GetBooleanTDR() << GetFloat64TDR()).Canonical())
                                 << GetFloatExtTDR() << MakeFloat64WaveformTD() << GetPathTDR() << GetStringTDR())
                    .Canonical());
    std::swap(*static_cast<QxVariant**>(value.Data()), variant);
    for (const int array : {1, 2, 3}) {
        auto* place = reinterpret_cast<UHandle*>(static_cast<uint8_t*>(value.Data()) + value.Type().EltOffset(array));
        const TDImpPtr& type = GetEltTDR(value.Type(), array);
        ASSERT_EQ(0, SetArraySizeFromTDPtr(type, place, 4, false));
        // Two dimensions need two sizes, 2 * 2 for the four elements that room was made for.
        if (array == 2) reinterpret_cast<int32_t*>(**place)[0] = reinterpret_cast<int32_t*>(**place)[1] = 2;
    }
    const std::string sound = Flat(value.Type(), value.Data());
    uint32_t read = 0;
    const uint32_t buffers = Fuzz(3000, [&](FuzzRandom& random) {
        const std::string bytes = Damaged(sound, random);
        QxVariant* back = nullptr;
        // Sometimes holds back the last byte, so that lengths one short of the buffer are tried as
        // well.
        const MgErr err = PEMSOFlexToQxVar(bytes.data(), static_cast<int32_t>(bytes.size() - random() % 2), &back);
        EXPECT_TRUE(!err || err == 42 || err == 2) << err;
        read += !err;
        CZDLBlob again;
        // Whatever could be read is also written again, to try the writer on values that come from
        // damaged bytes.
        if (back) back->WriteFlexData(&again);
        QxVariantDestroy(back);
    });
    // More than one buffer in twenty must still be read, or the damage would mostly end at the
    // first checks and hardly try the rest of the reader.
    EXPECT_GT(read, buffers / 20);
}

}  // namespace
