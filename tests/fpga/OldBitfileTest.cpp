#include "fpga/OldBitfile.h"

#include "Bitfiles.h"
#include "Texts.h"
#include "qxrt/Bitfiles.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDCluster.h"
#include "typedesc/OldTD.h"

namespace {

// An element of a cluster by the names that lead to it; a number is that of an array's element.
QXDataPtr In(QXDataPtr value, std::initializer_list<const char*> names) {
    for (const char* const name : names) {
        if (value.type.IsArray()) {
            const int32_t index = std::atoi(name);
            EXPECT_TRUE(value.ArrayElementCount() > index || !value.SetArraySize(index + 1));
            value = value.Element(index);
            continue;
        }
        const int32_t index = *name ? value.type.FindEltByName(name) : 1;
        EXPECT_LE(0, index) << name;
        value = value.Element(index);
    }
    return value;
}

class OldBitfileTest : public BitfileTest {
protected:
    ~OldBitfileTest() override {
        if (parser) FPGABitfile_DeleteBitfileParser(parser);
    }
    // The file holds the layout's value.
    MgErr Open(uint32_t version, const QXDataPtr& value) {
        QXLocalValue envelope(GetBitfileEnvelopeTDR());
        In(envelope, {"Version"}).SetInt32(static_cast<int32_t>(version));
        EXPECT_EQ(0, In(envelope, {"XML"}).SetString(Saved(value.type, value.data, 1, kOldBitfileData)));
        EXPECT_EQ(0, In(envelope, {"Bitstream"}).SetNumericArray(kTCUInt8, "\1\2\3\4", 4));
        folder.Write("old.bit", Saved(envelope.type, envelope.data, 1, kOldBitfileData));
        if (parser) FPGABitfile_DeleteBitfileParser(parser);
        return FPGABitfile_GetBitfileParser(&parser, (folder / "old.bit").c_str());
    }
    static void SetVariant(const QXDataPtr& slot, const QXDataPtr& value) {
        EXPECT_EQ(0, QxVariantSetContents(static_cast<QxVariant**>(slot.data), value.data, &value.type));
    }
    BitfileParser* parser = nullptr;
};

TEST_F(OldBitfileTest, TellsWhyAFileCannotBeRead) {
    const LongText missing(folder / "none.bit"), text("");
    EXPECT_EQ(7, FPGAReadPreVersion1Bitfile(missing.Get(), text.Get()));
}

TEST_F(OldBitfileTest, TheOldestLayoutReadsLikeANewFile) {
    QXLocalValue old(GetOldBitfileTDR(BitfileLayout::k03));
    EXPECT_EQ(0, In(old, {"Bitfile", "Signature"}).SetNumericArray(kTCUInt8, "\x0A\x0B", 2));
    EXPECT_EQ(0, In(old, {"VI", "Name"}).SetString("Main <1>\x01.vi"));
    const QXDataPtr control = In(old, {"VI", "", "0"});
    EXPECT_EQ(0, In(control, {"Name"}).SetString("count"));
    *static_cast<uint8_t*>(In(control, {"Indicator"}).data) = 1;
    *static_cast<uint8_t*>(In(control, {"Hidden"}).data) = 2;
    In(control, {"Address"}).SetInt32(40);
    AutoDSHandle<> words;
    const TDImpPtr type = MakeNumericTD(kTCInt16, "count").Canonical();
    ASSERT_EQ(0, TDRToOldTDHandle(type, words.Var(), false));
    const int32_t wordCount = *reinterpret_cast<int32_t*>(*words.Get());
    EXPECT_EQ(0, In(control, {"Type Descriptor (Full)"}).SetNumericArray(kTCInt16, *words.Get() + 4, wordCount));

    const auto addChannel = [&](const char* entry, const char* name, int32_t version) {
        const QXDataPtr data = In(old, {"Project", "Provider Data Array", entry});
        In(data, {"version"}).SetInt32(version);
        EXPECT_EQ(0, In(data, {"Description"}).SetString("dma channels"));
        QXLocalValue channel(version < 2 ? GetOldDmaChannelTDR() : GetTypedDmaChannelTDR());
        EXPECT_EQ(0, In(channel, {"Name"}).SetString(name));
        In(channel, {"Depth"}).SetInt32(1023);
        SetVariant(In(data, {"Data"}), channel);
    };
    addChannel("0", "b", 1);
    addChannel("1", "A&B", 0);
    addChannel("2", "flag", 2);  // a Boolean

    ASSERT_EQ(0, Open(2, old));
    BitfileAll all;
    DmaChannelInfo dma;
    ASSERT_EQ(0, TryBitfile([&] {
                  ReadRecord(*parser, &all);
                  ReadRecord(*parser, &dma);
              }));
    EXPECT_EQ("\x0A\x0B", all.info.signatureNames);
    EXPECT_EQ(1u, all.info.bitstreamVersion) << "that of the last channel";
    EXPECT_EQ("Main <1> .vi", all.vi.name);
    ASSERT_EQ(2u, all.vi.registers.size());
    TDImpPtr read;
    EXPECT_EQ(0, ReadFlattenedTypeBytes(all.vi.registers[0].flattenedType, &read));
    EXPECT_EQ(0, read.Compare(type));
    EXPECT_TRUE(all.vi.registers[0].indicator && !all.vi.registers[0].hidden);
    EXPECT_EQ(40u, all.vi.registers[0].offset);
    EXPECT_EQ("DiagramReset", all.vi.registers[1].name);
    EXPECT_EQ(32764u, all.vi.registers[1].offset);
    EXPECT_TRUE(all.vi.registers[1].internal);
    ASSERT_EQ(3u, dma.channels.size());
    EXPECT_EQ("A&B", dma.channels[0].name);
    EXPECT_EQ(4294967295.0, dma.channels[0].maximum);
    EXPECT_EQ(7u, dma.channels[0].subType);
    EXPECT_EQ(1023u, dma.channels[1].numberOfElements);
    EXPECT_EQ(0u, dma.channels[2].subType);
    EXPECT_EQ(1.0, dma.channels[2].maximum);
    EXPECT_EQ("08d6c05a21512a79a1dfeb9d2a8f262f", parser->GetText("Bitfile/BitstreamMD5"));

    EXPECT_EQ(1, Open(8, old));
    EXPECT_NE(0, Open(7, old)) << "another layout";
}

TEST_F(OldBitfileTest, AnExistingTreeGetsTheChannels) {
    QXLocalValue old(GetOldBitfileTDR(BitfileLayout::k06));
    const QXDataPtr dma = In(old, {"Project", "Provider Data Array", "1"}),
                    tree = In(old, {"Project", "Provider Data Array", "0"});
    QXLocalValue text(GetStringTDR()), channel(GetOldDmaChannelTDR());
    EXPECT_EQ(
        0, text.SetString(
               "<CompilationResults><ZdFpga><RegisterBlock name=\"F\"></RegisterBlock></ZdFpga></CompilationResults>"));
    EXPECT_EQ(0, In(tree, {"Description"}).SetString("TarResTree_CompilationResults"));
    SetVariant(In(tree, {"Data"}), text);
    EXPECT_EQ(0, In(dma, {"Description"}).SetString("DMA Channels"));
    EXPECT_EQ(0, In(channel, {"Name"}).SetString("F"));
    SetVariant(In(dma, {"Data"}), channel);
    ASSERT_EQ(0, Open(6, old));
    const std::string block = std::string(kCompilationResults) + "/ZdFpga/RegisterBlock";
    EXPECT_EQ("ZdQxFpgaF", parser->Find(block).GetAttribute("NAME"));
    DmaChannelInfo info;
    EXPECT_EQ(0, TryBitfile([&] { ReadRecord(*parser, &info); }));
    EXPECT_EQ(1u, info.channels.size());
    RegisterMapInfo map;
    EXPECT_EQ(0, TryBitfile([&] { ReadRecord(*parser, &map); }));
    EXPECT_TRUE(map.registers.empty());
}

TEST_F(OldBitfileTest, TypesBecomeTheirDescription) {
    QXLocalValue old(GetOldBitfileTDR(BitfileLayout::kLast));
    EXPECT_EQ(0, In(old, {"Project", "CompilationResults"}).SetString("<CompilationResults/>"));
    const QXDataPtr internal = In(old, {"VI", "", "1"}), control = In(old, {"VI", "", "0"});
    BitfileBytes flat;
    EXPECT_EQ(0, FlattenTypeToBytes((MakeClusterTD("both") << GetUInt8TDR() << GetFixedPointTDR()).Canonical(), &flat));
    EXPECT_EQ(0, In(control, {"FlattenedType"}).SetString(flat));
    *static_cast<uint8_t*>(In(internal, {"Internal"}).data) = 1;
    In(internal, {"Size"}).SetInt32(64);
    ASSERT_EQ(0, Open(7, old));
    const auto& registers = parser->Find("Bitfile/VI/RegisterList").children;
    ASSERT_EQ(2u, registers.size());
    EXPECT_EQ("both", parser->GetText("Datatype/Cluster/Name", registers[0].get()));
    EXPECT_EQ("false", parser->GetText("Datatype/Cluster/TypeList/FXP/IncludeOverflowStatus", registers[0].get()));
    EXPECT_EQ("2", parser->GetText("Datatype/Array/Size", registers[1].get()));

    EXPECT_EQ(0, FlattenTypeToBytes(GetFloat64TDR(), &flat));
    EXPECT_EQ(0, In(control, {"FlattenedType"}).SetString(flat));
    EXPECT_EQ(1, Open(7, old)) << "no register has such a type";
}

}  // namespace
