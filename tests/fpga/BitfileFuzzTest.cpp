// Damaged bitfiles of all ages, and values of any type packed into words of any number.
#include "Bitfiles.h"
#include "Fuzz.h"
#include "fpga/OldBitfile.h"
#include "qxrt/Bitfiles.h"
#include "qxrt/PackedBits.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDFixedPoint.h"

namespace {

class BitfileFuzzTest : public BitfileTest {
protected:
    void ReadAll(const std::string& bytes) {
        folder.Write("a.bit", bytes);
        const std::string path = folder / "a.bit";
        BitfileParser* parser = nullptr;
        FPGABitfile_GetBitfileParser(&parser, path.c_str());
        DmaChannelInfo* channels = nullptr;
        FPGABitfileGet_DmaChannelInfo(parser, &channels);
        FPGABitfileGet_Destroy_DmaChannelInfo(channels);
        FPGAQxAll all = {};
        FPGAQxBitfileGet_All(parser, &all, 0);
        UHandle bitstream = nullptr;
        FPGAQxBitfileGet_Bitstream(parser, &bitstream);
        FPGABitfile_DeleteBitfileParser(parser);
        LStrHandle text = nullptr;
        FPGAQxBitfileGet_Utf8BitfileContents(path.c_str(), &text);
        for (const LStrHandle one : {text, all.info.timeStamp, all.info.compilationStatus, all.vi.name,
                                     all.project.targetClass, all.project.compilationResults})
            DSDisposeHandle(reinterpret_cast<UHandle>(one));
        for (const UHandle one :
             {bitstream, all.info.signatureRegister, all.info.signatureGuids, all.info.signatureNames,
              all.info.bitstreamMD5, all.vi.icon.image, all.vi.icon.mask, all.vi.icon.colors})
            DSDisposeHandle(one);
        if (!all.vi.registers) return;
        ReleaseRegisters(&all.vi.registers);
    }
    // As a file without registers does it.
    void ReleaseRegisters(UHandle* registers) {
        folder.Write("none.bit", TestBitfile().Xml());
        BitfileParser* parser = nullptr;
        EXPECT_EQ(0, FPGABitfile_GetBitfileParser(&parser, (folder / "none.bit").c_str()));
        EXPECT_EQ(0, FPGAQxBitfileGet_RegisterMapInfo(parser, registers, 1));
        FPGABitfile_DeleteBitfileParser(parser);
        DSDisposeHandle(*registers);
    }
    std::string RandomType(FuzzRandom& random, int depth) {
        static constexpr const char* kPlain[] = {"Boolean", "I8",  "U8",  "I16", "U16",    "I32", "U32",
                                                 "I64",     "U64", "SGL", "DBL", "String", "EXT"};
        const std::string number = std::to_string(random() % 3 || !hasHugeArrays ? random() % 70 : random());
        if (depth && random() % 3 == 0)
            return "<Array><Size>" + number + "</Size><Type>" + RandomType(random, depth - 1) + "</Type></Array>";
        if (depth && random() % 2) {
            std::string elements;
            for (uint32_t left = random() % 4; left; left--) elements += RandomType(random, depth - 1);
            return "<Cluster><Name>c</Name><TypeList>" + elements + "</TypeList></Cluster>";
        }
        if (random() % 4 == 0)
            return "<FXP><Signed>true</Signed><WordLength>" + number + "</WordLength><IntegerWordLength>" +
                   std::to_string(static_cast<int32_t>(random() % 100) - 50) +
                   "</IntegerWordLength><IncludeOverflowStatus>true</IncludeOverflowStatus></FXP>";
        return std::string("<") + kPlain[random() % std::size(kPlain)] + "/>";
    }
    bool hasHugeArrays = true;
};

TEST_F(BitfileFuzzTest, DamagedFilesDoNoHarm) {
    Fuzz(300, [&](FuzzRandom& random) {
        TestBitfile file;
        file.version = std::to_string(random() % 5 + 1) + ".0";
        for (uint32_t left = random() % 4; left; left--)
            file.registers += RegisterXml("r", random() % 2 ? "" : "2230800000000001000500020000010000000000000000",
                                          RandomType(random, 4));
        ReadAll(random() % 4 ? Damaged(file.Xml(), random) : file.Xml());
    });
}

TEST_F(BitfileFuzzTest, DamagedOldFilesDoNoHarm) {
    Fuzz(300, [&](FuzzRandom& random) {
        const uint32_t version = random() % 7 + 1;
        QXLocalValue bitfile(GetOldBitfileTDR(static_cast<BitfileLayout>(version <= 3 ? 0 : version - 3))),
            envelope(GetBitfileEnvelopeTDR());
        for (const char* name : {"VI", "Project"}) {  // arrays of some elements
            const int32_t index = bitfile.type.FindEltByName(name);
            const QXDataPtr part = bitfile.Element(index);
            QXDataPtr list = part.Element(name[0] == 'V' ? 1 : 0);
            EXPECT_TRUE(!list.type.IsArray() || !list.SetArraySize(static_cast<int32_t>(random() % 3)));
        }
        envelope.Element(0).SetInt32(static_cast<int32_t>(version));
        const std::string inner = Saved(bitfile.type, bitfile.data, 1, kOldBitfileData);
        EXPECT_EQ(0, envelope.Element(3).SetString(random() % 4 ? Damaged(inner, random) : inner));
        const std::string outer = Saved(envelope.type, envelope.data, 1, kOldBitfileData);
        ReadAll(random() % 4 ? outer : Damaged(outer, random));
    });
}

TEST_F(BitfileFuzzTest, AnyTypeIsPackedWithinItsWords) {
    hasHugeArrays = false;  // this test makes their values
    Fuzz(300, [&](FuzzRandom& random) {
        const std::string text = "<Bitfile><BitfileVersion>4</BitfileVersion>" + RandomType(random, 3) + "</Bitfile>";
        folder.Write("type.bit", text);
        BitfileParser types;
        TDImpPtr type;
        if (TryBitfile([&] {
                types.Load(folder / "type.bit");
                type = ReadBitfileDatatype(types, *types.Find("Bitfile").children[1]).Canonical();
            }))
            return;
        if (type.DataSize() > 100000) return;
        QxVariant *value = nullptr, *back = nullptr;
        if (!QxVariantSetContents(&value, nullptr, &type)) {
            UHandle words = random() % 2 ? DSNewHClr(random() % 40) : nullptr;
            BitwiseFlattenTDR(0, &value, &words);
            if (words && DSGetHandleSize(words) >= 4 && random() % 3 == 0)
                *reinterpret_cast<int32_t*>(*words) = static_cast<int32_t>(random());
            BitwiseUnflattenTDR(0, &words, &value, &back);
            DSDisposeHandleVar(&words);
        }
        delete value;
        delete back;
    });
}

}  // namespace
