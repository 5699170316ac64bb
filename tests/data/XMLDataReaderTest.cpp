/*
 * Reads XML text into typed data and checks the outcome, mostly by writing the value out again and
 * comparing the texts. Again is at the centre: it returns the written text or, on failure, the
 * error number as a string, so that tables can list values and errors side by side. Element, Val
 * and Group nest to build the input. AllKinds supplies sample values to the round trip and to the
 * fuzzing at the end. Between these, the tests cover inferred types, sizes, duplicates, depth,
 * older forms and what a target holds after a failure.
 */
#include "data/XMLDataReader.h"

#include <cmath>

#include "../InterfaceToData/Interfaces.h"
#include "../data/StartWaveforms.h"
#include "DebugCapture.h"
#include "Fuzz.h"
#include "XMLValues.h"
#include "qxrt/Strings.h"
#include "qxrt/TypedData.h"
#include "tdcore/GCollection.h"
#include "tdcore/NamedTypes.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDString.h"
#include "tdcore/TDUtilityCompare.h"
#include "typedesc/DSTM.h"
#include "typedesc/TDArrayInterface.h"

using namespace std::string_literals;

namespace {

class XMLDataReaderTest : public XMLTest {
protected:
    // Null data has the text checked without storing a value, which Check relies on. The temporary
    // LongText lives until the call has returned, so its handle stays valid for the whole read.
    static MgErr Read(const std::string& text, const TDImpPtr& type, void* data, const void* prototype = nullptr) {
        return UnFlattenFromXML(LongText(text).Get(), type, data, prototype, 0);
    }
    static MgErr Check(const std::string& text, const TDImpPtr& type) { return Read(text, type, nullptr); }
    // The name is empty but present, because an I32 without its Name element is an error, 1105.
    static std::string Element(const std::string& name, const std::string& body) {
        return "<" + name + "><Name></Name>" + body + "</" + name + ">";
    }
    static std::string Val(const std::string& name, const std::string& value) {
        return Element(name, "<Val>" + value + "</Val>");
    }
    // count is written as given and not derived from elements, so a test can state a wrong number.
    static std::string Group(const std::string& name, int count, const std::string& elements) {
        return Element(name, "<NumElts>" + std::to_string(count) + "</NumElts>" + elements);
    }
    // What a value is written as when it has been read.
    static std::string Again(const std::string& text, const TDImpPtr& type) {
        Value value(type);
        const MgErr err = Read(text, type, value.Data());
        return err ? std::to_string(err) : TextAt(type, value.Data(), XMLDataWriter::kWithAttributes);
    }
    // The Val with two arguments hides the inherited one, which takes a written text and returns
    // what stands in its Val element; this name reaches it.
    static std::string ValOf(const std::string& text) { return XMLTest::Val(text); }

private:
    DebugCapture m_quiet;  // each failure is reported
};

// A value of every kind that can be read back, and what makes it.
class AllKinds {
public:
    // The fractions survive decimal text exactly, 0.015625 being 1/64. The timestamp combines -5
    // seconds with a fraction of one half, which is -4.5.
    AllKinds() {
        Add(GetInt8TDR(), int8_t{-128});
        Add(GetUInt64TDR(), UINT64_MAX);
        Add(GetFloat32TDR(), 0.015625f);
        Add(GetFloat64TDR(), -12.5);
        Add(GetFloatExtTDR(), 2.5L);
        Add(GetComplex128TDR(), std::array{0.015625, -3.0});
        Add(GetComplex64TDR(), std::array{1.5f, -2.0f});
        Add(GetBooleanTDR(), uint8_t{1});
        Add(GetStringTDR(), LongText("a<b>&amp;&lt;\n").Release());
        Add(GetVariantTDR(), MakeVariant(GetInt32TDR(), int32_t{7}));
        Add(GetTimestampTDR(), ATime128{uint64_t{1} << 63, -5});
        int32_t member = 3;
        GSet* const set = NewGSet(0, GetInt32TDR(), 0);
        set->Insert(&member, kGCopy, nullptr);
        Add(MakeSetTD(GetInt32TDR()), set);
        // The & has to be escaped when the key is written and restored when it is read.
        const LongText key("k&");
        GMap* const map = NewGMap(0, GetStringTDR(), GetInt32TDR(), 0);
        LStrHandle keyHandle = key.Get();
        map->Insert(&keyHandle, kGCopy, &member, kGCopy, nullptr, nullptr);
        Add(MakeMapTD(GetStringTDR(), GetInt32TDR()), map);
        UHandle array = nullptr;
        const TDImpPtr texts = MakeArrayTD(2, GetStringTDR());
        // Makes space for 2 strings; the sizes 1 and 2 are stored in front of them afterwards, and
        // their product has to match that number. Text goes into the second string alone.
        SetArraySizeFromTDPtr(texts, &array, 2);
        reinterpret_cast<int32_t*>(*array)[0] = 1;
        reinterpret_cast<int32_t*>(*array)[1] = 2;
        LStrFromPtr(reinterpret_cast<LStrHandle*>(ArrayElts(texts, array)) + 1, 1, "x");
        Add(texts, array);
    }
    // Moves handles and pointers into the new value by their bits, so the caller gives them up and
    // must not free them.
    template <class T>
    void Add(const TDImpPtr& type, T plain) {
        auto value = std::make_unique<Value>(type);
        // What the value holds by default is given up first, since memcpy would overwrite its
        // handles and lose them.
        value->Type().DeflateDataEx(value->Data(), true);
        // The smaller size counts, as a C++ type may be padded to more bytes than the data of its
        // described type.
        std::memcpy(value->Data(), &plain, std::min<size_t>(sizeof plain, type.DataSize()));
        values.push_back(std::move(value));
    }
    template <class T>
    static QxVariant* MakeVariant(const TDImpPtr& type, const T& value) {
        QxVariant* variant = nullptr;
        QxVariantSetContents(&variant, &value, &type);
        // The < in the names needs escaping. Sorted as text, the names with 10 and 11 come before
        // the one with 2, unlike their numbers.
        for (int i = 1; i <= 11; i++) QxVariantCStrSetI32Attr(&variant, ("attr<"s + std::to_string(i)).c_str(), i);
        return variant;
    }
    std::vector<std::unique_ptr<Value>> values;
};

TEST_F(XMLDataReaderTest, ReadsWhatIsWritten) {
    AllKinds all;
    for (const auto& value : all.values) {
        const std::string text = TextAt(value->Type(), value->Data(), XMLDataWriter::kWithAttributes);
        EXPECT_EQ(text, Again(text, value->Type()));
        // The same in a variant, whose type follows from the text.
        const std::string wrapped = "<QxVariant>\n<Name></Name>\n" + text + "</QxVariant>\n";
        // A variant is written as a QxVariant element already, so reading it as a variant adds no
        // second wrapper. Reading wrapped, in contrast, must keep the additional level.
        EXPECT_EQ(value->Type().IsVariant() ? text : wrapped, Again(text, GetVariantTDR()));
        EXPECT_EQ(wrapped, Again(wrapped, GetVariantTDR()));
    }
}

TEST_F(XMLDataReaderTest, PicturesMayHoldAnything) {
    const TDImpPtr both = (MakeClusterTD() << TDImpPtr(new TDPictImp) << GetInt32TDR()).Canonical();
    for (const char* bytes : {"<!--", "a<!-- b -->c", "</Val>", "</Val></Val>", "</Str"}) {
        // The bytes go in unescaped, so a comment mark or an end tag among them has to count as
        // picture data. The I32 behind the picture shows whether its true end was found.
        const std::string text = Group("Cluster", 2, Val("String", bytes) + Val("I32", "7"));
        // Comments around the element are skipped, and <!---> is a complete comment in itself.
        const std::string again = Again("<!-- a picture -->" + text + "<!--->", both);
        EXPECT_EQ(bytes, again.substr(again.find("<Val>") + 5, std::strlen(bytes))) << again;
        EXPECT_NE(again.npos, again.find("<Val>7</Val>")) << again;
    }
    // The comment is never closed and swallows the rest of the text.
    EXPECT_EQ("1104", Again("<!-- " + Val("String", "a"), GetPictTDR()));
}

// A U32 element serves for an I32 as long as the number fits: 7 does, but 4000000000 is above
// 2147483647 and gives 1108. An I32 element for an I64, or a DBL for a Float32, gives 1106 even
// for 7.
TEST_F(XMLDataReaderTest, ElementsServeForRelatedTypes) {
    // Floating-point overflow is an error, while underflow gives 0. Rounded to 15 digits, the
    // largest double is written as 1.79769313486232E+308, slightly more than its true value of
    // about 1.7976931348623157E+308. The reader has to take that text back, yet refuse
    // 1.7976931348624E+308.
    const struct {
        // Escapes are undone once, so an escaped ampersand followed by lt; stays text and does not
        // turn into a < sign. The quot escape is not undone, so its ampersand is escaped when the
        // string is written.
        std::string text;
        // Enum numbers are limited to a range: with two names, 9 is read as 2 and -1 as 0. The
        // Choice elements must equal the names in the type, or the result is 1107.
        TDImpPtr type;
        // The cut at 60 characters falls right behind the inner I32 element, so the QxVariant
        // around it has no end tag. Tags are compared exactly: i32 in lower case and a blank
        // before the closing bracket both give 1103.
        std::string expected;  // the value, or the error
    } cases[] = {
        {Val("U32", "7"), GetInt32TDR(), "7"},
        {Val("EL", "7"), GetInt32TDR(), "7"},
        {Val("U32", "4000000000"), GetInt32TDR(), "1108"},
        {Val("I32", "7"), GetInt64TDR(), "1106"},
        {Val("DBL", "7"), GetFloat32TDR(), "1106"},
        {Val("I8", " +7 "), GetInt8TDR(), "7"},
        {Val("I8", "7x"), GetInt8TDR(), "1108"},
        {Val("I8", ""), GetInt8TDR(), "1108"},
        {Val("DBL", "1e999"), GetFloat64TDR(), "1108"},
        {Val("DBL", "1e-999"), GetFloat64TDR(), "0.00000000000000"},
        {Val("DBL", "-1.79769313486232E+308"), GetFloat64TDR(),
         "-1.79769313486232E+308"},  // the largest, as it is written
        {Val("DBL", "1.7976931348624E+308"), GetFloat64TDR(), "1108"},
        {Val("DBL", "-inf"), GetFloat64TDR(), "-Inf"},
        {Val("Boolean", "2"), GetBooleanTDR(), "1"},
        {Val("DAQChannel", "a&amp;lt;&quot;"), GetStringTDR(), "a&amp;lt;&amp;quot;"},
        {Element("String", "<Val/>"), GetStringTDR(), ""},
        {Val("String", "&lt;"), TDImpPtr(new TDPictImp), "&lt;"},
        {Val("Path", "&lt;Not A Path&gt;"), GetPathTDR(), "&lt;Not A Path&gt;"},
        {Element("EB", "<Choice>a&amp;</Choice><Choice>b</Choice><Val>9</Val>"), Enum(kTCUInt8, {"a&", "b"}), "2"},
        {Element("EB", "<Choice>a&amp;</Choice><Choice>b</Choice><Val>-1</Val>"), Enum(kTCUInt8, {"a&", "b"}), "0"},
        {Element("EB", "<Choice>a</Choice><Choice>b</Choice><Val>1</Val>"), Enum(kTCUInt8, {"a&", "b"}), "1107"},
        {Element("QxVariant", Element("QxVariant", Val("I32", "5"))), GetInt32TDR(), "5"},
        {Element("QxVariant", ""), GetInt32TDR(), "0"},
        {Element("QxVariant", Val("I32", "5")).substr(0, 60), GetInt32TDR(), "1105"},
        {Val("I32", "5"), GetVoidTDR(), "1109"},
        {"<!--a--><I32 ><Name/><Val>1</Val></I32 >", GetInt32TDR(), "1103"},
        {"<I32><Name/><Val>1</Val>", GetInt32TDR(), "1104"},
        {"<i32><Name/><Val>1</Val></i32>", GetInt32TDR(), "1103"},
        {"<I32><Val>1</Val></I32>", GetInt32TDR(), "1105"},
        {"\n <!-- <I32> --> <I32><!--><Name/>\n<Val>1<!-- and -->2</Val></I32>", GetInt32TDR(), "12"},
        {"<I32><Name/><Val>1<!-<!--x-->- y -->3</Val></I32>", GetInt32TDR(), "13"},  // one comment makes another
        {"<!-- " + Val("I32", "1"), GetInt32TDR(), "1104"},
        {"", GetInt32TDR(), "1103"},
    };
    // Comments are removed until none is left. Taking <!--x--> out of <!-<!--x-->- y --> leaves
    // <!-- y -->, which goes in turn, so the 1 and the 3 around it join to 13.
    for (const auto& c : cases) {
        // A written value begins with < and an error number does not, which is how one expected
        // column serves for both.
        const std::string again = Again(c.text, c.type);
        EXPECT_EQ(c.expected, again.starts_with('<') ? ValOf(again) : again) << c.text;
    }
    // A null text has an error of its own, 1102, different from the 1103 of an empty one.
    EXPECT_EQ(1102, UnFlattenFromXML(nullptr, GetInt32TDR(), nullptr, nullptr, 0));
}

TEST_F(XMLDataReaderTest, ArraysFollowTheirSizes) {
    const TDImpPtr matrix = MakeArrayTD(2, GetUInt8TDR());
    const auto sized = [](const char* rows, const char* columns, const std::string& elements) {
        return Element("Array", "<Dimsize>"s + rows + "</Dimsize><Dimsize>" + columns + "</Dimsize>" + elements);
    };
    const std::string one = Val("U8", "1"), empty = Again(sized("0", "0", one), matrix);
    // With 0 rows the contents are skipped, and the 7 columns are not kept: the result equals that
    // of 0 by 0.
    EXPECT_EQ(empty, Again(sized("0", "7", Element("Array", "") + one), matrix));  // whatever stands in it
    EXPECT_EQ(empty, Again(sized("3", "0", ""), matrix));
    // Here the leading size is not 0, so the contents are not skipped, and an element where the
    // end tag should be gives 1104.
    EXPECT_EQ("1104", Again(sized("3", "0", one), matrix));
    EXPECT_NE(std::string::npos,
              Again(sized("2", "1", one + one), matrix).find("<Dimsize>2</Dimsize>\n<Dimsize>1</Dimsize>\n<U8>"));
    // Two elements are needed and one is there, so the end tag stands where an element should
    // start.
    EXPECT_EQ("1103", Again(sized("2", "1", one), matrix));
    EXPECT_EQ("1108", Again(sized("-2", "1", one), matrix));
    // The product of the sizes is about 4.6E+18 elements, which is refused with 74.
    EXPECT_EQ("74", Again(sized("2147483647", "2147483647", one), matrix));
    EXPECT_EQ("1103", Again(sized("1", "1000000000", one), matrix));  // refused before it needs memory

    const TDImpPtr fixed = MakeArrayTDWithDims(1, GetInt32TDR());
    // The size is set before Canonical() is called below. Exactly 2 elements are accepted; 1 and 3
    // both give 1108.
    ASSERT_EQ(0, fixed.SetDimSize(0, TDArrayBaseImp::Fixed(2)));
    const auto row = [](int count) {
        std::string text = "<Dimsize>" + std::to_string(count) + "</Dimsize>";
        for (int i = 0; i < count; i++) text += Val("I32", "4");
        return Element("Array", text);
    };
    EXPECT_EQ("4", ValOf(Again(row(2), fixed.Canonical())));
    EXPECT_EQ("1108", Again(row(3), fixed.Canonical()));
    EXPECT_EQ("1108", Again(row(1), fixed.Canonical()));
}

TEST_F(XMLDataReaderTest, CollectionsRefuseEqualMembers) {
    Value set(MakeSetTD(GetInt32TDR())), map(MakeMapTD(GetStringTDR(), GetInt32TDR()));
    const std::string five = Val("I32", "5"), pair = "<KeyValPair>" + Val("String", "a") + five + "</KeyValPair>";
    // Equal members are refused and not merged, with 130 for the set and 131 for equal keys in the
    // map, although the values are equal too. The half-built collection must be gone afterwards,
    // leaving a null pointer.
    EXPECT_EQ(130, Read(Group("Set", 2, five + five), set.Type(), set.Data()));
    EXPECT_EQ(nullptr, set.As<GSet*>());
    EXPECT_EQ(131, Read(Group("Map", 2, pair + pair), map.Type(), map.Data()));
    EXPECT_EQ(nullptr, map.As<GMap*>());
    EXPECT_EQ(0, Read(Group("Set", 1, five), set.Type(), set.Data()));
    EXPECT_EQ(0, Read(Group("Set", 1, Val("I32", "6")), set.Type(), set.Data()));  // the old member is gone
    EXPECT_EQ(1u, set.As<GSet*>()->Size());
}

TEST_F(XMLDataReaderTest, FailuresLeaveADefaultValue) {
    const TDImpPtr type = (MakeClusterTD() << GetStringTDR() << GetInt32TDR()).Canonical();
    Value value(type);
    const std::string text = Val("String", "a"), number = Val("I32", "5");
    ASSERT_EQ(0, Read(Group("Cluster", 2, text + number), type, value.Data()));
    EXPECT_EQ(0, Check(Group("Cluster", 2, text + number), type));
    // NumElts has to agree with the type: 3 for a cluster of 2 members gives 1108, even without a
    // target.
    EXPECT_EQ(1108, Check(Group("Cluster", 3, text + number), type));
    // The string is read before the number fails, and value still has the string of the first read
    // as well. Neither may remain, so the string is compared with that of a fresh value.
    EXPECT_EQ(1108, Read(Group("Cluster", 2, text + Val("I32", "x")), type, value.Data()));
    EXPECT_EQ(ValOf(TextAt(type, Value(type).Data())), ValOf(TextAt(type, value.Data())));
    DSTM map;
    uint32_t index;
    ASSERT_EQ(0, map.AddTD(type, 0, &index));
    // Here the type is named by its index in a DSTM. Reading into the value that the failure left
    // behind shows that it can still be used.
    EXPECT_EQ(0, UnFlattenQXXMLDSTM(LongText(Group("Cluster", 2, text + number)).Get(), &map, index, value.Data(),
                                    nullptr, nullptr));
    EXPECT_EQ("a", ValOf(TextAt(type, value.Data())));
}

TEST_F(XMLDataReaderTest, VariantsInferTheirTypes) {
    // With no type given, the elements have to tell it. Empty contents and an empty Default
    // element mean void, but the short form <Default/> gives 1103. WDT and Refnum do not tell
    // enough and give 1720, while a Set is recognized even with 0 members.
    const struct {
        std::string contents;
        std::string expected;
    } cases[] = {
        {Element("Default", ""), "void"},
        {"", "void"},
        {"<Default/>", "1103"},
        {Val("DAQChannel", "a"), "1103"},
        {Element("WDT", ""), "1720"},
        {Element("Refnum", "<Val>0x1</Val>"), "1720"},
        {Group("Set", 0, ""), "set"},
        {Group("Cluster", 300,
               [] {
                   std::string all;
                   for (int i = 0; i < 300; i++) all += Val("U8", "1");
                   return all;
               }()),
         "cluster"},
        // Elements of the same name inside the later members of an array.
        {Element("Array", "<Dimsize>2</Dimsize>" +
                              Group("Cluster", 1, Element("Array", "<Dimsize>1</Dimsize>" + Val("I8", "1"))) +
                              Group("Cluster", 1, Element("Array", "<Dimsize>1</Dimsize>" + Val("I8", "1")))),
         "array"},
    };
    for (const auto& c : cases) {
        Value value(GetVariantTDR());
        const MgErr err = Read(Element("QxVariant", c.contents), value.Type(), value.Data());
        // After an error there may be no variant to ask, so its type is taken on success alone.
        const TDImpPtr type = err ? TDImpPtr() : value.As<QxVariant*>()->Type();
        // The kinds are tried in turn and the last name stands for a type that is none of the
        // others, so a case of a new kind needs a branch here.
        EXPECT_EQ(c.expected, err                ? std::to_string(err)
                              : type.IsVoid()    ? "void"
                              : type.IsCluster() ? "cluster"
                              : type.IsArray()   ? "array"
                                                 : "set") << c.contents;
    }
    // Two attributes with the same name are refused with 1108; the second does not replace the
    // first.
    const std::string attribute = "<Name>a</Name>" + Element("QxVariant", Val("I8", "1"));
    EXPECT_EQ("1108",
              Again(Element("QxVariant", Val("I8", "1") + "<Attributes>" + attribute + attribute + "</Attributes>"),
                    GetVariantTDR()));

    // A prototype gives the type in place of the text, and keeps its own value.
    const QXLocalValue prototype(GetVariantTDR());
    auto** const sample = static_cast<QxVariant**>(prototype.data);
    const TDImpPtr channel = GetTagTDR();
    // Null contents with a type: the prototype is there to tell what type is meant.
    ASSERT_EQ(0, QxVariantSetContents(sample, nullptr, &channel));
    Value value(GetVariantTDR());
    // In the table above, a DAQChannel element inside a QxVariant was refused with 1103. With the
    // prototype to name the type, the element is read, and the variant holds a tag.
    ASSERT_EQ(0, Read(Val("DAQChannel", "a"), value.Type(), value.Data(), prototype.data));
    EXPECT_TRUE(value.As<QxVariant*>()->Type().IsTag());
    // The text means void, which is not the type of the prototype, so the two disagree.
    EXPECT_EQ(1106, Read(Element("QxVariant", "<Default/>"), value.Type(), value.Data(), prototype.data));
}

TEST_F(XMLDataReaderTest, WaveformsInVariantsMayHaveWaveformsAsAttributes) {
    const TDImpPtr waveform = MakeFloat64WaveformTD(),
                   type = (MakeClusterTD() << waveform << GetInt32TDR()).Canonical();
    Value value(type);
    // The waveform is the first member of the cluster, so the data pointer of the cluster is also
    // that of its WaveformRec.
    QxVariant** const attributes = &static_cast<WaveformRec*>(value.Data())->attributes;
    ASSERT_EQ(0, QxVariant::SetAttributeInHolder(attributes, "reference", Value(waveform).Data(), waveform));
    const std::string text =
        "<QxVariant>\n<Name></Name>\n" + TextAt(type, value.Data(), XMLDataWriter::kWithAttributes) + "</QxVariant>\n";
    EXPECT_EQ(text, Again(text, GetVariantTDR()));
}

// Its elements are read for their type until one tells it.
TEST_F(XMLDataReaderTest, AnArrayOfSetsWithABrokenOneIsRefused) {
    // A Set with 0 members does not tell what it would hold, so the next element has to be looked
    // at. That one is no set and lacks its Name, and the read must fail cleanly there.
    const std::string array =
        Element("Array", "<Dimsize>2</Dimsize>" + Group("Set", 0, "") + "<I32><Val>1</Val></I32>");
    EXPECT_NE(0, Check(Element("QxVariant", array), GetVariantTDR()));
}

TEST_F(XMLDataReaderTest, DeepTextsAreRefused) {
    for (const char* name : {"QxVariant", "Cluster"}) {
        std::string text, end;
        // Start and end tags match, 100000 deep, and the answer is 1106: the reader has to give up
        // at some depth before the stack runs out. Clusters need a NumElts element, variants do
        // not.
        for (int i = 0; i < 100000; i++) {
            text += "<"s + name + "><Name/>" + (*name == 'C' ? "<NumElts>1</NumElts>" : "");
            end += "</"s + name + ">";
        }
        EXPECT_EQ(1106, Check(text + end, GetVariantTDR()));
    }
}

TEST_F(XMLDataReaderTest, FixedPointFormatsMustAgree) {
    // The blanks around the 4 are accepted. Minimum, Maximum and Delta are passed over whatever
    // they contain, as the x in one of them shows.
    const auto number = [](const char* wordLength, const char* sign, const char* value) {
        return Element("FXP", "<WordLength>"s + wordLength + "</WordLength><IntegerLength> 4 </IntegerLength><Sign>" +
                                  sign + "</Sign><Val>" + value +
                                  "</Val><Minimum/><Maximum>x</Maximum><Delta><Val/></Delta>");
    };
    const TDImpPtr type = Fixed(true, 8, 4);
    // -0X18 is -24, so the sign stands before the prefix and the prefix may be in upper case.
    // Eight signed bits hold -128 to 127, which makes 0x7F the largest that passes; 0x80 is
    // refused below.
    EXPECT_EQ("-0x0000000000000018", ValOf(Again(number("8", "SIGNED", "-0X18"), type)));
    EXPECT_EQ("0x000000000000007f", ValOf(Again(number("8", "signed", "0x7F"), type)));
    // Word length and sign must equal those of the type, and the number needs both its prefix and
    // at least one digit.
    for (const std::string& bad :
         {number("9", "signed", "0x1"), number("8", "unsigned", "0x1"), number("8", "signed", "0x80"),
          number("8", "signed", "1"), number("8", "signed", "0x")})
        EXPECT_EQ("1108", Again(bad, type)) << bad;
    // As a variant, the value takes its format from the text, and writing it again must give the
    // same format and number.
    const std::string text = Text(type, int64_t{-1});
    EXPECT_EQ("<QxVariant>\n<Name></Name>\n" + text + "</QxVariant>\n", Again(text, GetVariantTDR()));

    const TDWFixedPoint withStatus = MakeFixedPointTD();
    withStatus->SetEncoding(true, 8, 4);
    withStatus->SetEncodingFlags(withStatus->EncodingFlags() | TDFixedPointImp::kIncludeOverflow);
    Value value(withStatus.Canonical());
    // Set beforehand, so that the read has something to clear. The text comes from a type without
    // this status, and reading it must leave no overflow.
    SetFixedPointOverflow(value.Type(), value.Data(), true);
    EXPECT_EQ(0, Read(text, value.Type(), value.Data()));
    EXPECT_FALSE(GetFixedPointOverflow(value.Type(), value.Data()));
}

TEST_F(XMLDataReaderTest, RefnumsMustBeOfTheirKind) {
    const TDImpPtr menu = NewRefnumTDOfKind(kRefnumMenu);
    // The digits are read in either case and written as eight in lower case. RefKind may be left
    // out, but when it is there it must be the kind of the type, or the result is 1106.
    EXPECT_EQ("0x000000ab", ValOf(Again(Element("Refnum", "<RefKind>Menu</RefKind><Val>0xAB</Val>"), menu)));
    EXPECT_EQ("0x000000ab", ValOf(Again(Element("Refnum", "<Val>0xab</Val>"), menu)));
    EXPECT_EQ("1106", Again(Element("Refnum", "<RefKind>Queue</RefKind><Val>0xab</Val>"), menu));
    // RefType is accepted for a QX Object below, but for a menu it is an element out of place,
    // 1105.
    EXPECT_EQ("1105", Again(Element("Refnum", "<RefType>Menu</RefType><Val>0xab</Val>"), menu));
    EXPECT_EQ("1108", Again(Element("Refnum", "<Val></Val>"), menu));
    // Nine hexadecimal digits are more than 32 bits hold.
    EXPECT_EQ("1108", Again(Element("Refnum", "<Val>0x123456789</Val>"), menu));
    const std::string application = "<RefKind>QX Object</RefKind><RefType>Application</RefType>";
    EXPECT_EQ("0x00000001", ValOf(Again(Element("Refnum", application + "<Val>0x1</Val>"), MakeQXObjRefnumTDW(1))));
    EXPECT_EQ("1105", Again(Element("Refnum", application + "<RefClsIdStr>a</RefClsIdStr><Val>0x1</Val>"),
                            MakeQXObjRefnumTDW(1)));
    // For this kind, a number that cannot be read is no error but becomes 0.
    EXPECT_EQ("0x00000000", ValOf(Again(Element("Refnum", "<Val>0xzz</Val>"),
                                        NewRefnumTDOfKind(kRefnumTevrin))));  // a session of another run
}

TEST_F(XMLDataReaderTest, ArraysBehindInterfacesAreRead) {
    const auto array = NewArray(GetInt32TDR(), {2}, std::vector<int32_t>{7, 8});
    const TDImpPtr type = MakeArrayInterfaceTD(1, GetInt32TDR());
    IQXArray* const pointer = array.Get();
    const std::string text = Text(type, pointer);
    EXPECT_EQ(0u,
              text.find("<ArrayInterface>\n<Name></Name>\n<Dimsize>2</Dimsize>\n<I32>\n<Name></Name>\n<Val>7</Val>"));
    const auto other = NewArray(GetInt32TDR(), {1}, std::vector<int32_t>{1});
    // target points at an array that already has one element. The reader resizes and fills that
    // very object, which is why the result is looked up through other.
    IQXArray* target = other.Get();
    XMLDataReader reader(text.data(), text.size(), kRunningVersion, 0);
    EXPECT_EQ(0, reader.ReadData(type, &target, nullptr));
    EXPECT_EQ((std::vector<int32_t>{7, 8}), EltsOf<int32_t>(other.Get()));

    const TDImpPtr fixed = MakeArrayInterfaceTDUninterned(1, GetInt32TDR(), nullptr);
    ASSERT_EQ(0, fixed.SetDimSize(0, TDArrayBaseImp::Fixed(2)));
    // The fixed size of 2 agrees with the Dimsize in the text and leaves no trace when it is
    // written.
    EXPECT_EQ(text, Again(text, fixed.Canonical()));
}

TEST_F(XMLDataReaderTest, OldWaveformsBecomeNewOnes) {
    Value wave(GetMDTClass(kMDTFloat64Waveform)->GetTDR());
    std::string old = WithOldWaveform(TextAt(wave.Type(), wave.Data()), "2.5");
    ASSERT_EQ(0, Read(old, wave.Type(), wave.Data()));
    // The start time comes first in the waveform, so its data can be read as an ATime128. 2.5 is 2
    // seconds and one half, and the half is 1 << 63 of 2 to the power 64.
    const auto t0 = wave.As<ATime128>();
    EXPECT_EQ(2, t0.seconds);
    EXPECT_EQ(uint64_t{1} << 63, t0.fraction);
    // The older form is recognized by this member name, which is 9 characters long. Under another
    // name the same text fits no waveform and gives 1106.
    old.replace(old.find("hi res t0"), 9, "another");
    EXPECT_EQ(1106, Read(old, wave.Type(), wave.Data()));
}

TEST_F(XMLDataReaderTest, ClustersOfOtherVersionsMatchByName) {
    const TDImpPtr type =
        (MakeClusterTD() << Named(GetStringTDR(), "b") << Named(GetFloat64TDR(), "c") << Named(GetInt32TDR(), "a"))
            .Canonical();
    Value value(type);
    // The error returned and the one kept in the reader must agree, and a successful read may
    // leave no text over.
    const auto read = [&](const std::string& text) {
        XMLDataReader reader(text.data(), text.size(), kRunningVersion, 0);
        const MgErr err = reader.ReadClusterByName(type, value.Data(), nullptr);
        EXPECT_EQ(err, reader.GetError());
        EXPECT_TRUE(err || !reader.Left());
        return err;
    };
    const std::string a = "<I32><Name>a</Name><Val>5</Val></I32>", b = "<String><Name>b</Name><Val>x</Val></String>";
    // The members stand in another order than in the type, old is unknown to it and is skipped
    // although its E8 has no value, and c is missing. None of this is an error, nor is a NumElts
    // of 9 for 3 elements.
    ASSERT_EQ(0, read(Group("Cluster", 9, a + "<E8><Name>old</Name></E8>" + b)));
    const std::string text = TextAt(type, value.Data());
    EXPECT_EQ("x", ValOf(text));
    EXPECT_NE(std::string::npos, text.find("<Name>a</Name>\n<Val>5</Val>"));
    // A cluster without members changes nothing, so the text taken before must come out again.
    for (const char* unchanged : {"<Cluster/>", "<Cluster>\n</Cluster>"}) EXPECT_EQ(0, read(unchanged));
    EXPECT_EQ(text, TextAt(type, value.Data()));
    // Where the type knows the name, the element has to fit: Other for an I32 gives 1106, unlike
    // the unknown name above. A lone element where the cluster should begin gives the same.
    EXPECT_EQ(1106, read(Group("Cluster", 1, "<Other><Name>a</Name></Other>")));
    EXPECT_EQ(1106, read(a));

    const auto version = [](const std::string& text, uint16_t parts[4]) {
        const std::string element = "<Version>" + text + "</Version>";
        XMLDataReader reader(element.data(), element.size(), kRunningVersion, 0);
        return XMLReadVersionElement(reader, parts);
    };
    uint16_t parts[4];
    // An empty part between dots counts as 0. Still, there must be four parts made of digits, and
    // 70000 is above the 65535 that a uint16_t holds.
    EXPECT_EQ(0, version("1..3.4", parts));
    EXPECT_EQ((std::vector<uint16_t>{1, 0, 3, 4}), std::vector<uint16_t>(parts, parts + 4));
    for (const char* bad : {"1.2.3", "", "1.2.3.x", "70000.0.0.0"}) EXPECT_EQ(1108, version(bad, parts)) << bad;
}

// Texts with pieces cut out, doubled and exchanged, read as what they were and as variants.
TEST_F(XMLDataReaderTest, FuzzedTextsDoNoHarm) {
    AllKinds all;
    std::vector<std::string> texts;
    for (const auto& value : all.values)
        texts.push_back(TextAt(value->Type(), value->Data(), XMLDataWriter::kWithAttributes));
    Value wave(GetMDTClass(kMDTFloat64Waveform)->GetTDR());
    // Added last, so its index equals all.values.size(), and that is how its type is found below.
    texts.push_back(TextAt(wave.Type(), wave.Data()));
    EXPECT_LT(0u, Fuzz(5000, [&](FuzzRandom& random) {
        const size_t which = random() % texts.size();
        std::string text = texts[which];
        // i starts at 0 to 3, which makes 4 to 1 changes. An erase can leave the text empty, and
        // the loop has to stop then, as a remainder by 0 is undefined.
        for (uint32_t i = random() % 4; i < 4 && !text.empty(); i++) {
            // Searching for < from a random place makes the pieces begin at a tag. When none
            // follows, this change is left out.
            const size_t at = text.find('<', random() % text.size()), length = random() % 40;
            const std::string& other = texts[random() % texts.size()];
            const size_t from = other.find('<', random() % other.size());
            if (at == std::string::npos) continue;
            switch (random() % 4) {
                case 0: text.erase(at, length); break;
                // One of nine characters that matter in tags and numbers; the remainder by 9
                // leaves out the terminating zero of the literal.
                case 1: text[random() % text.size()] = static_cast<char>("<>/&09-xA"[random() % 9]); break;
                case 2: if (from != std::string::npos) text.insert(at, other.substr(from, random() % 200)); break;
                default: text.insert(at, text.substr(at, length)); break;
            }
        }
        const TDImpPtr& type = random() % 2                ? GetVariantTDR()
                               : which < all.values.size() ? all.values[which]->Type()
                                                           : wave.Type();
        Value value(type);
        // The error is ignored on purpose: a damaged text may be read or refused, but the value
        // has to be valid either way.
        Read(text, type, value.Data());
        EXPECT_EQ(0u, type.VerifyData(value.Data()));
    }));
}

}  // namespace
