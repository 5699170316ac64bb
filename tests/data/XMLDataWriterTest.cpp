/*
 * Checks the XML text that XMLDataWriter and the flatten functions give for values of many types.
 * Most tests build a type descriptor, pass it with a value to Text or TextAt of the fixture, and
 * compare the whole text, or through Val just the first value in it. Null data is a case of its
 * own: the element still appears, but its value is empty or left out. The last two tests use the
 * writer and the flatten functions directly, to check where the text goes, how lengths are counted
 * and what an error leaves behind.
 */
#include "data/XMLDataWriter.h"

#include <cmath>
#include <limits>

#include "DebugCapture.h"
#include "UDClass/OMUDClassMgr.h"
#include "XMLValues.h"
#include "data/MeasurementData.h"
#include "tdcore/GCollection.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDDotNetRefnum.h"
#include "tdcore/TDFixedPoint.h"
#include "tdcore/TDSimpleRefnums.h"
#include "tdcore/TDString.h"

using namespace std::string_literals;

namespace {

class XMLDataWriterTest : public XMLTest {};

// Doubles get 14 decimals and singles 5, and the exponent form appears below 0.1: 0.05 becomes
// 5.00000000000000E-2 while 0.1 stays 0.10000000000000. Zero keeps the plain form, and a negated
// NaN shows no sign. The two complex widths join their parts differently: the wide one puts a plus
// even before a negative imaginary part, the narrow one writes only the minus.
TEST_F(XMLDataWriterTest, NumbersHaveTheirFormats) {
    const struct {
        std::string expected, text;
    } cases[] = {
        {"<I8>\n<Name>n</Name>\n<Val>-128</Val>\n</I8>\n", Number<int8_t>(kTCInt8, -128)},
        {"<U8>\n<Name>n</Name>\n<Val>255</Val>\n</U8>\n", Number<uint8_t>(kTCUInt8, 255)},
        {"<I64>\n<Name>n</Name>\n<Val>-9223372036854775808</Val>\n</I64>\n", Number<int64_t>(kTCInt64, INT64_MIN)},
        {"<U64>\n<Name>n</Name>\n<Val>18446744073709551615</Val>\n</U64>\n", Number<uint64_t>(kTCUInt64, UINT64_MAX)},
        {"5.00000000000000E-2", Val(Number(kTCFloat64, 0.05))},
        {"0.10000000000000", Val(Number(kTCFloat64, 0.1))},
        {"-0.10000000000000", Val(Number(kTCFloat64, -0.1))},
        {"0.00000000000000", Val(Number(kTCFloat64, 0.0))},
        {"12.50000000000000", Val(Number(kTCFloat64, 12.5))},
        {"NaN", Val(Number(kTCFloat64, -std::nan("")))},
        {"-Inf", Val(Number(kTCFloat64, -std::numeric_limits<double>::infinity()))},
        {"-9.99000E-2", Val(Number(kTCFloat32, -0.0999f))},
        {"0.10000", Val(Number(kTCFloat32, 0.1f))},
        {"1.00000000000000E-2 +2.00000000000000E-2 i", Val(Number(kTCComplex128, std::array{0.01, 0.02}))},
        {"1.00000000000000E-2 +-3.00000000000000 i", Val(Number(kTCComplex128, std::array{0.01, -3.0}))},
        {"1.50000 -2.00000 i", Val(Number(kTCComplex64, std::array{1.5f, -2.0f}))},
    };
    for (const auto& c : cases) EXPECT_EQ(c.expected, c.text);
    // Units are not written, so that the element is that of the plain type.
    const TDImpPtr metres = MakeNumericTD(kTCFloat64);
    // The units are taken out, extended and set back on the same type, which turns its code from
    // kTCFloat64 into kTCUnitFloat64. The assertion on the code makes sure that the text below
    // really comes from a type with units.
    TDWUnits units(metres.GetUnits());
    units << TDUnit{2, 1};
    ASSERT_EQ(0, metres.SetUnits(units.Get()));
    ASSERT_EQ(kTCUnitFloat64, metres.TypeCode());
    EXPECT_EQ("<DBL>\n<Name></Name>\n<Val>1.00000000000000</Val>\n</DBL>\n", Text(metres, 1.0));
}

// Names and string values have their markup characters escaped, while the value of a picture goes
// out unchanged although its element is also called String. The byte E4 passes through as it is,
// so the writer does not convert the character set.
TEST_F(XMLDataWriterTest, TextsAreEscapedButPictures) {
    const LongText text("a<b&c>");
    const TDImpPtr label = MakeStringTD("<&\xE4");
    EXPECT_EQ("<String>\n<Name>&lt;&amp;\xE4</Name>\n<Val>a&lt;b&amp;c&gt;</Val>\n</String>\n",
              Text(label, text.Get()));
    EXPECT_EQ("<String>\n<Name></Name>\n<Val>a<b&c></Val>\n</String>\n", Text(TDImpPtr(new TDPictImp), text.Get()));
    EXPECT_EQ("<DAQChannel>\n<Name></Name>\n<Val>a&lt;b&amp;c&gt;</Val>\n</DAQChannel>\n",
              Text(GetTagTDR(), text.Get()));
    // A null string handle counts as an empty string: the Val element is there with nothing in it.
    EXPECT_EQ("<String>\n<Name></Name>\n<Val></Val>\n</String>\n", Text(GetStringTDR(), LStrHandle{}));
    Value path(GetPathTDR());
    Path file = nullptr;
    // A folder name of 300 characters is longer than a single length byte could count, so a
    // shortened name would show up in the comparison.
    const std::string folders(300, 'c');
    // The length 305 is the 5 characters of "/a&b/" plus the 300 of the folder name, and has to
    // change together with them.
    ASSERT_EQ(0, FTextToPath(("/a&b/" + folders).c_str(), 305, &file));
    FPathCpy(path.As<Path>(), file);
    FDestroyPath(&file);
    EXPECT_EQ("<Path>\n<Name></Name>\n<Val>/a&amp;b/" + folders + "</Val>\n</Path>\n",
              TextAt(GetPathTDR(), path.Data()));
    // The same path value is now made invalid. Its text contains angle brackets that the writer
    // escapes, and Val returns them still escaped.
    FNotAPath(path.As<Path>());
    EXPECT_EQ("&lt;Not A Path&gt;", Val(TextAt(GetPathTDR(), path.Data())));
}

TEST_F(XMLDataWriterTest, EnumerationsHaveTheirItems) {
    // The items stand for 0 and 1, so 7 lies beyond them. The number is written all the same,
    // without an error and without a check against the items.
    const uint16_t beyond = 7;
    EXPECT_EQ("<EW>\n<Name></Name>\n<Choice>off</Choice>\n<Choice>a&amp;b</Choice>\n<Val>7</Val>\n</EW>\n",
              Text(Enum(kTCUInt16, {"off", "a&b"}), beyond));
    EXPECT_EQ("<EB>\n<Name></Name>\n<Choice>x</Choice>\n<Val></Val>\n</EB>\n", TextAt(Enum(kTCUInt8, {"x"}), nullptr));
}

TEST_F(XMLDataWriterTest, ContainersHoldElements) {
    const TDImpPtr matrix = MakeArrayTD(2, GetUInt8TDR(), "m");
    // The 14 bytes are two dimension sizes of 4 bytes each, followed by 2 * 3 = 6 elements of one
    // byte, which is why the elements start at offset 8.
    AutoDSHandle<> array(DSNewHClr(14));
    auto* sizes = reinterpret_cast<int32_t*>(*array);
    sizes[0] = 2;
    sizes[1] = 3;
    // Each element holds its own position in memory, so the digits 0 to 5 in the expected text
    // prove that elements are written in storage order.
    for (uint8_t i = 0; i < 6; i++) (*array)[8 + i] = i;
    std::string expected = "<Array>\n<Name>m</Name>\n<Dimsize>2</Dimsize>\n<Dimsize>3</Dimsize>\n";
    for (const char* digit : {"0", "1", "2", "3", "4", "5"})
        expected += "<U8>\n<Name></Name>\n<Val>"s + digit + "</Val>\n</U8>\n";
    EXPECT_EQ(expected + "</Array>\n", Text(matrix, array.Get()));
    const std::string empty =
        "<Array>\n<Name>m</Name>\n<Dimsize>0</Dimsize>\n<Dimsize>0</Dimsize>\n<U8>\n<Name></Name>\n<Val></Val>\n</"
        "U8>\n</Array>\n";
    // The sizes are now 2 and 0. As soon as one dimension is 0 the array has no elements, and both
    // sizes are written as 0. One element without a value follows, which still tells the element
    // type. A null handle gives the same text.
    sizes[1] = 0;
    EXPECT_EQ(empty, Text(matrix, array.Get()));
    EXPECT_EQ(empty, Text(matrix, UHandle{}));

    const TDImpPtr cluster = (MakeClusterTD("c") << GetBooleanTDR() << GetInt32TDR()).Canonical();
    // The struct must have the memory layout of the cluster, with the number at offset 4 after the
    // padding. The flag is 4 and not 1 to show that a nonzero boolean is written as 1.
    const struct { uint8_t flag; int32_t number; } record{4, -1};
    EXPECT_EQ("<Cluster>\n<Name>c</Name>\n<NumElts>2</NumElts>\n<Boolean>\n<Name></Name>\n<Val>1</Val>\n</Boolean>\n"
              "<I32>\n<Name></Name>\n<Val>-1</Val>\n</I32>\n</Cluster>\n", Text(cluster, record));
    EXPECT_EQ("<Cluster>\n<Name>c</Name>\n<NumElts>2</NumElts>\n<Boolean>\n<Name></Name>\n<Val></Val>\n</Boolean>\n"
              "<I32>\n<Name></Name>\n<Val></Val>\n</I32>\n</Cluster>\n", TextAt(cluster, nullptr));

    const TDImpPtr set = MakeSetTD(GetInt32TDR()), map = MakeMapTD(GetUInt8TDR(), GetBooleanTDR());
    // Null data and a null collection differ. Without data the NumElts element is missing, whereas
    // for the map the data is the address of a null pointer, which counts as a collection of 0
    // elements.
    EXPECT_EQ("<Set>\n<Name></Name>\n</Set>\n", TextAt(set, nullptr));
    EXPECT_EQ("<Map>\n<Name></Name>\n<NumElts>0</NumElts>\n</Map>\n", Text(map, static_cast<GMap*>(nullptr)));
    Value members(set, NewGSet(0, GetInt32TDR(), 0));
    // The larger number goes in first, yet -5 comes out before 5: the text follows the order of
    // the set and not that of insertion.
    for (int32_t member : {5, -5}) members.As<GSet*>()->Insert(&member, kGCopy, nullptr);
    EXPECT_EQ(
        "<Set>\n<Name></Name>\n<NumElts>2</NumElts>\n<I32>\n<Name></Name>\n<Val>-5</Val>\n</I32>\n<I32>\n<Name></"
        "Name>\n<Val>5</Val>\n</I32>\n</Set>\n",
        TextAt(set, members.Data()));
    Value pairs(map, NewGMap(0, GetUInt8TDR(), GetBooleanTDR(), 0));
    uint8_t one = 1;
    // The same byte serves as key and as value, read once as an unsigned number and once as a
    // boolean.
    pairs.As<GMap*>()->Insert(&one, kGCopy, &one, kGCopy, nullptr, nullptr);
    EXPECT_EQ("<Map>\n<Name></Name>\n<NumElts>1</NumElts>\n<KeyValPair>\n<U8>\n<Name></Name>\n<Val>1</Val>\n</U8>\n"
              "<Boolean>\n<Name></Name>\n<Val>1</Val>\n</Boolean>\n</KeyValPair>\n</Map>\n", TextAt(map, pairs.Data()));
    // Types without a form of their own become a Default element with a name only. The data passed
    // along does not show in the text.
    for (const TDImpPtr& other : {GetVoidTDR(), TDImpPtr(new TDBooleanU16Imp)})
        EXPECT_EQ("<Default>\n<Name></Name>\n</Default>\n", Text(other, one));
}

TEST_F(XMLDataWriterTest, VariantsHaveContentsAndPerhapsAttributes) {
    // A null variant has no contents element unless attributes are asked for. With that option a
    // Default element takes the place of the contents.
    EXPECT_EQ("<QxVariant>\n<Name></Name>\n</QxVariant>\n", Text(GetVariantTDR(), static_cast<QxVariant*>(nullptr)));
    EXPECT_EQ("<QxVariant>\n<Name></Name>\n<Default>\n<Name></Name>\n</Default>\n</QxVariant>\n",
              Text(GetVariantTDR(), static_cast<QxVariant*>(nullptr), XMLDataWriter::kWithAttributes));
    Value variant(GetVariantTDR());
    auto** holder = static_cast<QxVariant**>(variant.Data());
    const int32_t number = 5;
    ASSERT_EQ(0, QxVariantSetContents(holder, &number, &GetInt32TDR()));
    ASSERT_EQ(0, QxVariantCStrSetBoolAttr(holder, "a<", 1));
    // The closing tag is left off so that both expectations can share this beginning: one closes
    // the variant at once, the other puts the attributes in between.
    const std::string contents = "<QxVariant>\n<Name></Name>\n<I32>\n<Name></Name>\n<Val>5</Val>\n</I32>\n";
    EXPECT_EQ(contents + "</QxVariant>\n", TextAt(GetVariantTDR(), variant.Data()));
    // Attributes follow the contents, and the value of each is written as a variant of its own.
    // Without the option they are left out silently, as the expectation before shows.
    EXPECT_EQ(
        contents +
            "<Attributes>\n<Name>a&lt;</Name>\n<QxVariant>\n<Name></Name>\n<Boolean>\n<Name></Name>\n<Val>1</Val>\n"
            "</Boolean>\n</QxVariant>\n</Attributes>\n</QxVariant>\n",
        TextAt(GetVariantTDR(), variant.Data(), XMLDataWriter::kWithAttributes));
}

TEST_F(XMLDataWriterTest, FixedPointNumbersTellTheirFormat) {
    const TDImpPtr type = Fixed(true, 8, 4);
    const std::string format = "<WordLength>8</WordLength>\n<IntegerLength>4</IntegerLength>\n";
    // Values are raw integers written as sign and magnitude in 16 hexadecimal digits. With 8 bits,
    // 4 of them integer bits, -24 is -0x18 and stands for -24 / 16 = -1.5. The limits are -128 and
    // 127, and the delta is one raw step.
    EXPECT_EQ("<FXP>\n<Name></Name>\n" + format + "<Sign>Signed</Sign>\n<Val>-0x0000000000000018</Val>\n"
              "<Minimum>-0x0000000000000080</Minimum>\n<Maximum>0x000000000000007f</Maximum>\n<Delta>\n" + format +
              "<Val>0x0000000000000001</Val>\n</Delta>\n</FXP>\n", Text(type, int64_t{-24}));
    // All 64 bits are in use here and the type is unsigned, so the set top bit must not turn into
    // a minus sign.
    EXPECT_EQ("0xfffffffffffffff0", Val(Text(Fixed(false, 64, 64), ~uint64_t{15})));
    // Without data the limits and the delta disappear along with the value, and only the encoding
    // remains.
    EXPECT_EQ("<FXP>\n<Name></Name>\n" + format + "<Sign>Signed</Sign>\n</FXP>\n", TextAt(type, nullptr));
}

TEST_F(XMLDataWriterTest, RefnumsTellTheirKind) {
    const auto refnum = [](const std::string& info, const std::string& value) {
        return "<Refnum>\n<Name></Name>\n" + info + "<Val>" + value + "</Val>\n</Refnum>\n";
    };
    const uint64_t value = 0xAB;
    EXPECT_EQ(refnum("<RefKind>Menu</RefKind>\n", "0x000000ab"), Text(NewRefnumTDOfKind(kRefnumMenu), value));
    EXPECT_EQ(refnum("<RefKind>Menu</RefKind>\n", ""), TextAt(NewRefnumTDOfKind(kRefnumMenu), nullptr));
    EXPECT_EQ(refnum("<RefKind>QX Object</RefKind>\n<RefType>Application</RefType>\n", "0x000000ab"),
              Text(MakeQXObjRefnumTDW(1), value));
    // The value handed in is 0xAB again, but this kind writes zero instead of the bits it was
    // given.
    EXPECT_EQ(refnum("<RefKind>Tevrin</RefKind>\n", "0x00000000"),
              Text(NewRefnumTDOfKind(kRefnumTevrin), value));                                         // a session
    EXPECT_EQ(refnum("<RefKind>VISA</RefKind>\n", ""), Text(NewRefnumTDOfKind(kRefnumVisa), value));  // without a name
    const TDOMIdImpPtr dotNet = GetOMIdFactory(kRefnumDotNet)->NewOMId(kRefnumDotNet, 1);
    EXPECT_EQ(0, TDOMIdWrite<TDDotNetOMIdImp>(dotNet)->SetType("A.B", "Lib"));
    // Only the part around the .NET type is searched for, so the text before and the value after
    // it are left open.
    EXPECT_NE(std::string::npos, Text(GetRefnumFactory(kRefnumDotNet)->NewTD(dotNet, 1), value)
                                     .find("</RefKind>\n<DotNetType>\n<Name>A.B</Name>\n</DotNetType>\n<Val>"));
    // A refnum type built on a null id reports its kind as Unknown and gets an empty value even
    // though data is present.
    EXPECT_EQ(refnum("<RefKind>Unknown</RefKind>\n", ""), Text(TDImpPtr(new TDMenuRefnumImp(TDOMIdImpPtr())), value));
}

TEST_F(XMLDataWriterTest, MeasurementDataAreTheirClusters) {
    // Finding the text at position 0 means that it starts this way. The four numbers inside the
    // timestamp are not compared.
    EXPECT_EQ(0u, Text(GetTimestampTDR(), ATime128{0, 5})
                      .find("<Timestamp>\n<Name></Name>\n<Cluster>\n<Name></Name>\n<NumElts>4</NumElts>\n<I32>"));
    Value wave(GetMDTClass(kMDTFloat64Waveform)->GetTDR());
    const std::string text = TextAt(wave.Type(), wave.Data());
    EXPECT_EQ(0u, text.find("<DBLWaveform>\n<Name></Name>\n<Cluster>\n"));
    EXPECT_TRUE(text.ends_with("</Cluster>\n</DBLWaveform>\n"));
}

TEST_F(XMLDataWriterTest, TextGoesIntoAHandleABlockOrNowhere) {
    const int32_t number = 5;
    const std::string expected = "<I32>\n<Name></Name>\n<Val>5</Val>\n</I32>\n";
    const auto length = static_cast<uint32_t>(expected.size());
    XMLDataWriter counter;
    // A writer without a destination only counts. The number it returns, 40 here, is the size that
    // a real destination needs.
    EXPECT_EQ(length, counter.WriteData(GetInt32TDR(), &number, false));
    EXPECT_EQ(length, counter.Length());

    AutoDSHandle<> handle(DSNewHandle(4));
    XMLDataWriter growing(handle.Get());
    EXPECT_EQ(5u, growing.WriteBytes("<I32>", 5));
    // Growing adds 4096 bytes beyond what is needed, so the handle is larger than its text.
    // Length, not the handle size, tells where the text ends.
    EXPECT_EQ(5 + 4096, DSGetHandleSize(handle.Get()));
    // The result counts the bytes written and not those read: "a<b" has 3 characters, but its
    // escaped form has 6.
    EXPECT_EQ(6u, growing.WriteEscaped("a<b", 3));
    EXPECT_EQ("<I32>a&lt;b", std::string(reinterpret_cast<char*>(*handle), growing.Length()));

    DebugCapture capture;
    char block[64] = {};
    {
        // The limit is 30 of the 40 bytes needed, so the text cannot fit. The writer lives in a
        // block of its own, and the message about its error is looked for only after it has been
        // destroyed.
        XMLDataWriter fixed(block, length - 10);
        fixed.WriteData(GetInt32TDR(), &number, false);
        EXPECT_EQ(74, fixed.Error());
        // The error sticks: once the space has run out, even a single byte is refused.
        EXPECT_EQ(0u, fixed.WriteBytes("a", 1));
    }
    // The block began as zeros and is longer than the limit, so it still ends in a null and can be
    // read as a string. It has to hold a beginning of the expected text.
    EXPECT_EQ(0u, expected.find(block));
    EXPECT_TRUE(capture.Has(kDPrintf, "XMLDataWriter finished with 74 error"));
}

TEST_F(XMLDataWriterTest, WholeTextsReplaceTheStringOnlyWhenTheySucceed) {
    const int32_t number = 5;
    LongText text("before");
    const LStrHandle handle = text.Get();
    EXPECT_EQ(0, FlattenToXML(nullptr, GetInt32TDR(), &number, 0, false));
    ASSERT_EQ(0, GetXMLDataInterface()->Flatten(text.Var(), GetInt32TDR(), &number, 0));
    // The caller's handle stays the same and only its contents are replaced, so copies of the
    // handle remain valid.
    EXPECT_EQ(handle, text.Get());
    EXPECT_EQ("5", Val(text.Str()));
    // The handle is exactly as large as the 4 bytes of the count plus the text. The spare room
    // that a growing writer adds has been given back.
    EXPECT_EQ(int64_t{4} + (*handle)->cnt, DSGetHandleSize(reinterpret_cast<UHandle>(handle)));
    uint32_t size = 0;
    EXPECT_EQ(0, FlatXMLSize(GetInt32TDR(), &number, &size, 0, false));
    EXPECT_EQ(size, static_cast<uint32_t>((*handle)->cnt));
    // Without the manager of classes their instances cannot be written. Other suites of a process may have left it.
    if (OMUDClassMgr::Get()) return;
    DebugCapture capture;
    const std::string kept = text.Str();
    // A failure returns its error and leaves the earlier text of the string untouched, with no
    // partial output.
    EXPECT_EQ(53, FlattenToXML(text.Var(), GetRootUDClassInstTD(), &size, 0, false));
    EXPECT_EQ(kept, text.Str());
}

}  // namespace
