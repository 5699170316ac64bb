#include "fpga/BitfileParser.h"

#include <cstring>

#include "Bitfiles.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Bitfiles.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"
#include "wuq_shared/String.h"

namespace {

class BitfileParserTest : public BitfileTest {
protected:
    ~BitfileParserTest() override {
        if (parser) FPGABitfile_DeleteBitfileParser(parser);
    }
    MgErr Open(const std::string& bytes) {
        if (parser) FPGABitfile_DeleteBitfileParser(parser);
        folder.Write("a.bit", bytes);
        return FPGABitfile_GetBitfileParser(&parser, (folder / "a.bit").c_str());
    }
    template <class Record>
    MgErr Read(Record* record) {
        return TryBitfile([&] { ReadRecord(*parser, record); });
    }
    std::string Text(const char* names) {
        std::string text = "(none)";
        TryBitfile([&] { text = parser->GetText(names); });
        return text;
    }
    BitfileParser* parser = nullptr;
};

TEST_F(BitfileParserTest, ReadsAllThatAFileSays) {
    TestBitfile file;
    file.registers = RegisterXml("count", "", "<I16><Name>count</Name></I16>");
    ASSERT_EQ(0, Open(file.Xml()));
    BitfileAll all;
    ASSERT_EQ(0, Read(&all));
    EXPECT_EQ(std::string("\x00\xAF\xF1", 3), all.info.signatureRegister) << "an odd number of digits";
    EXPECT_EQ("\x01", all.info.signatureNames);
    EXPECT_EQ("a < b", all.info.compilationStatus);
    EXPECT_EQ(2u, all.info.bitstreamVersion);
    EXPECT_EQ("Ma\xC3\x9F.vi", all.vi.name);
    EXPECT_EQ(std::vector<uint32_t>{0x00010203}, all.vi.icon.colors);
    EXPECT_EQ(-8, all.vi.icon.imageDepth);
    EXPECT_EQ(-1, all.vi.icon.top);
    EXPECT_TRUE(all.project.allowImplicitEnableRemoval);
    EXPECT_EQ(0u, all.project.compilationResults.find("<?xml"));
    EXPECT_NE(std::string::npos,
              all.project.compilationResults.find("<BaseAddressOnDevice>98307</BaseAddressOnDevice>"));
    ASSERT_EQ(1u, all.vi.registers.size());
    const RegisterInfo& count = all.vi.registers[0];
    EXPECT_TRUE(count.indicator && count.synchronous && count.accessMayTimeout && count.grouped && !count.hidden);
    EXPECT_EQ(12u, count.offset);
    EXPECT_EQ(0, count.mechanicalAction);
    EXPECT_EQ(std::vector<uint32_t>{3}, count.groupIds);
    BitstreamBytes bitstream;
    EXPECT_EQ(0, Read(&bitstream));
    EXPECT_EQ("\x01\x02\x03\x04", bitstream.bytes);
}

TEST_F(BitfileParserTest, VersionsDecideHowAFileIsRead) {
    const struct {
        const char *version, *oldest;
        MgErr expected;
    } cases[] = {{"4.1", "", 0},       {"9.0", "5", 0}, {"9.0", "6", -61069},
                 {"4.0", "5", -61069}, {"2.0", "", 0},  {"1.0", "", 0}};
    for (const auto& one : cases) {
        TestBitfile file;
        file.version = one.version;
        file.oldestCompatible = one.oldest;
        EXPECT_EQ(one.expected, Open(file.Xml())) << one.version << " " << one.oldest;
        EXPECT_TRUE(one.expected || Text("bitfile/BitfileVersion") == "4.0");
    }
    // The tags lie across the borders of what is read at once.
    for (size_t length = 2048 - 110; length < 2048; length += 9) {
        TestBitfile file;
        file.oldestCompatible = "6";
        std::string text = file.Xml();
        text.insert(text.find("<BitfileVersion>"), std::string(length - text.find("<BitfileVersion>"), ' '));
        ASSERT_EQ(-61069, Open(text)) << length;
    }
    EXPECT_EQ(1, FPGABitfile_GetBitfileParser(nullptr, "x"));
    FPGABitfile_DeleteBitfileParser(parser);
    EXPECT_EQ(1, FPGABitfile_GetBitfileParser(&parser, (folder / "none").c_str()));
    EXPECT_NE(nullptr, parser);
}

TEST_F(BitfileParserTest, OlderFilesGetWhatTheyLack) {
    TestBitfile file;
    file.version = "2.0";
    ASSERT_EQ(0, Open(file.Xml()));
    EXPECT_EQ("08d6c05a21512a79a1dfeb9d2a8f262f", Text("Bitfile/BitstreamMD5"));
    const BitfileElement& project = parser->Find("Bitfile/Project");
    EXPECT_EQ("AllowImplicitEnableRemoval", project.children.back()->name);
    EXPECT_EQ("false", project.children.back()->text);
    file.bitstream = "AQI";
    EXPECT_EQ(-61070, Open(file.Xml()));

    LStrHandle text = nullptr;
    file.version = "4.0";
    Open(file.Xml());
    EXPECT_EQ(0, FPGAQxBitfileGet_Utf8BitfileContents((folder / "a.bit").c_str(), &text));
    EXPECT_EQ(file.Xml(), std::string(reinterpret_cast<char*>((*text)->str), static_cast<size_t>((*text)->cnt)));
    EXPECT_EQ(1, FPGAQxBitfileGet_Utf8BitfileContents((folder / "none").c_str(), &text));
    EXPECT_EQ(0, (*text)->cnt);
    DSDisposeHandle(reinterpret_cast<UHandle>(text));

    zd::pemso::NarrowString path((folder / "a.bit").c_str()), contents("before");
    EXPECT_EQ(0, FPGABitfileGet_BitfileContents(&path, &contents));
    EXPECT_EQ(file.Xml(), contents.CStr());
    path.Append("x");
    EXPECT_EQ(1, FPGABitfileGet_BitfileContents(&path, &contents));
    EXPECT_TRUE(contents.IsEmpty());
}

TEST_F(BitfileParserTest, DamageBehindWhatIsAskedForIsNoMatter) {
    TestBitfile file;
    file.end = std::string(5000, ' ') + "<a><b></a>";
    file.bitstream.assign(20000, 'A');
    ASSERT_EQ(0, Open(file.Xml()));
    EXPECT_EQ("now", Text("Bitfile/TimeStamp"));
    EXPECT_EQ(nullptr, parser->FindOptional("Bitfile/VI/Nothing")) << "the end of the VI tells";
    BitstreamBytes bitstream;
    EXPECT_EQ(0, Read(&bitstream));
    EXPECT_EQ("(none)", Text("Bitfile/More"));
    EXPECT_EQ("now", Text("Bitfile/TimeStamp")) << "what has been read stays";

    std::string deep = "<Bitfile><BitfileVersion>4.0</BitfileVersion>";
    for (int i = 0; i < 300; i++) deep += "<a>";
    EXPECT_EQ(-61499, Open(deep));
    EXPECT_EQ(-61499,
              Open("<!DOCTYPE Bitfile [<!ENTITY a \"b\">]><Bitfile><BitfileVersion>4.0</BitfileVersion></Bitfile>"));
}

TEST_F(BitfileParserTest, TypesComeFromTheirDescription) {
    const struct {
        const char* described;
        uint16_t code;  // 0: no type
    } cases[] = {
        {"<I16><Name>count</Name></I16>", kTCInt16},
        {"<EXT/>", 0},
        {"<Array><Size>8</Size><Type><Boolean/></Type></Array>", kTCArray},
        {"<Array><Size>8 </Size><Type><Boolean/></Type></Array>", 0},
        {"<Array><Size>50000000</Size><Type><U64/></Type></Array>", 0},  // hundreds of MB
        {"<Array><Size>50000000</Size><Type><String/></Type></Array>", 0},
        {"<Array><Size>4294967295</Size><Type><Array><Size>4294967295</Size><Type><U8/></Type></Array></Type></Array>",
         0},
        {"<FXP><Signed>true</Signed><WordLength>12</WordLength><IntegerWordLength>-4</IntegerWordLength>"
         "<IncludeOverflowStatus>true</IncludeOverflowStatus></FXP>",
         kTCFixedPoint},
        {"<EnumU8><StringList><String>off</String><String>on</String></StringList></EnumU8>", kTCEnumUInt8},
        {"<EnumU8><StringList/></EnumU8>", 0},
        {"<Cluster><TypeList><SGL/><DBL/></TypeList></Cluster>", kTCCluster},
        {"<Cluster><TypeList><SGL/><EXT/></TypeList></Cluster>", 0},
    };
    TestBitfile file;
    for (const auto& one : cases) file.registers += RegisterXml("r", "", one.described);
    ASSERT_EQ(0, Open(file.Xml()));
    RegisterMapInfo map;
    ASSERT_EQ(0, Read(&map));
    for (size_t i = 0; i < std::size(cases); i++) {
        const BitfileBytes& bytes = map.registers[i].flattenedType;
        TDImpPtr type;
        EXPECT_EQ(cases[i].code != 0, !bytes.empty() && !ReadFlattenedTypeBytes(bytes, &type)) << cases[i].described;
        EXPECT_EQ(cases[i].code ? cases[i].code : uint16_t{kTCNull}, type.TypeCode());
        EXPECT_TRUE(!type.IsArray() || type.DimSize(0) == TDArrayBaseImp::Fixed(8));
        EXPECT_TRUE(!type.IsFixedPoint() || type.IntegerWordLength() == -4);
    }
}

TEST_F(BitfileParserTest, SubControlsFindTheirTypesInTheCluster) {
    const auto control = [](const char* first, const char* second) {
        return "<SubControl>" + XmlElement("Name", second) + XmlElement("FlattenedType", "") +
               XmlElement("TypedefPath", "") +
               XmlElement("ClusterInformation", "<NameHierarchy><Name>" + std::string(first) + "</Name><Name>" +
                                                    second +
                                                    "</Name></NameHierarchy><ItemOrder><Item>1</Item></ItemOrder>") +
               "</SubControl>";
    };
    TestBitfile file;
    file.registers = RegisterXml(
        "Both", "", "<Cluster><TypeList><U16><Name>low</Name></U16><I8><Name>high</Name></I8></TypeList></Cluster>",
        XmlElement("SubControlList", control("BOTH", "low") + control("other", "low") + control("both", "none")));
    ASSERT_EQ(0, Open(file.Xml()));
    RegisterMapInfo map;
    ASSERT_EQ(0, Read(&map));
    ASSERT_EQ(3u, map.registers[0].subControls.size());
    TDImpPtr type;
    EXPECT_EQ(0, ReadFlattenedTypeBytes(map.registers[0].subControls[0].flattenedType, &type));
    EXPECT_EQ(kTCUInt16, type.TypeCode());
    EXPECT_TRUE(map.registers[0].subControls[1].flattenedType.empty());
    EXPECT_TRUE(map.registers[0].subControls[2].flattenedType.empty());
}

TEST_F(BitfileParserTest, TypeDefinitionsAreFoundBesideTheBitfile) {
    folder.Write("there.ctl", "");
    const std::string bitfile = folder / "a.bit", there = folder / "there.ctl";
    EXPECT_EQ(there, ResolveTypedefRef("/none/x.ctl", " there.ctl\n", bitfile).path);
    EXPECT_EQ(there, ResolveTypedefRef(there, "other.ctl", bitfile).path);
    EXPECT_EQ("/none/x.ctl", ResolveTypedefRef("/none/x.ctl", " ", bitfile).path);
    EXPECT_FALSE(ResolveTypedefRef("", "", bitfile).hasTypedef);
}

TEST_F(BitfileParserTest, ChannelsAreThoseThatUsersSee) {
    const auto channel = [](const char* name, const char* visible, const char* type, const char* implementation) {
        return "<Channel name=\"" + std::string(name) + "\">" + XmlElement("UserVisible", visible) +
               XmlElement("NumberOfElements", "1023") + XmlElement("Number", "2") + XmlElement("ControlSet", "0") +
               XmlElement("Implementation", implementation) +
               XmlElement("DataType", XmlElement("SubType", type) +
                                          "<Signed>false</Signed><WordLength>32</WordLength>"
                                          "<IntegerWordLength>32</IntegerWordLength>"
                                          "<Maximum>4294967295</Maximum><Minimum>0</Minimum>"
                                          "<Delta> 0.25</Delta>") +
               "</Channel>";
    };
    TestBitfile file;
    file.channels = channel("a", "false", "U32", "x") + channel("b", "true", "DBL", "x") + "<Other/>" +
                    channel("c", "true", " u32 ", "ZDfpgaHostToTarget") + "<Channel><UserVisible/></Channel>";
    ASSERT_EQ(0, Open(file.Xml()));
    DmaChannelInfo info;
    ASSERT_EQ(0, Read(&info));
    ASSERT_EQ(1u, info.channels.size());
    EXPECT_EQ("c", info.channels[0].name);
    EXPECT_EQ(7u, info.channels[0].subType);
    EXPECT_EQ(1u, info.channels[0].implementation);
    EXPECT_EQ(4294967295.0, info.channels[0].maximum);
    EXPECT_EQ(0.25, info.channels[0].delta);
    file.channels += channel("d", "true", "U8", "x");
    ASSERT_EQ(0, Open(file.Xml()));
    DmaChannelInfo* record = nullptr;
    EXPECT_EQ(-61499, FPGABitfileGet_DmaChannelInfo(parser, &record));
    EXPECT_EQ(nullptr, record);
}

TEST_F(BitfileParserTest, ProgramsGetValuesOfTheirOwn) {
    TestBitfile file;
    file.registers = RegisterXml("one", "", "<U8/>") + RegisterXml("two", "", "<U8/>");
    ASSERT_EQ(0, Open(file.Xml()));
    FPGAQxAll all = {};
    for (int time = 0; time < 2; time++) {  // the second call releases what the first gave
        ASSERT_EQ(0, FPGAQxBitfileGet_All(parser, &all, 1));
        const auto* const registers = reinterpret_cast<FPGAQxRegister*>(*all.vi.registers + 8);
        EXPECT_EQ(2, *reinterpret_cast<int32_t*>(*all.vi.registers));
        EXPECT_EQ(0, std::memcmp((*registers[1].name)->str, "two", 3));
        EXPECT_EQ(12u, registers[1].offset);
        EXPECT_TRUE(registers[1].accessMayTimeout && !registers[1].registerNode && !registers[1].hasTypedef);
        EXPECT_EQ(1, *reinterpret_cast<int32_t*>(*registers[1].groupNames));
        EXPECT_EQ(0, std::memcmp((*all.project.compilationResults)->str, "\n<CompilationResults>", 20));
        EXPECT_EQ(-1, all.vi.icon.top);
    }
    file.registers.clear();
    ASSERT_EQ(0, Open(file.Xml()));
    EXPECT_EQ(0, FPGAQxBitfileGet_All(parser, &all, 0));
    EXPECT_EQ(0, *reinterpret_cast<int32_t*>(*all.vi.registers));
    EXPECT_EQ(1, FPGAQxBitfileGet_All(parser, nullptr, 1));
    EXPECT_EQ(1, FPGAQxBitfileGet_Icon(nullptr, &all.vi.icon));
}

}  // namespace
