#include "typedesc/TypeUtilities.h"

#include <zlib.h>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "Texts.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResFileIO.h"
#include "mgcore/qxresfile.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/Values.h"
#include "typedesc/ITypeDesc.h"
#include "typedesc/OldTD.h"
#include "typedesc/TypeText.h"

TEST(TypeUtilities, ElementsAreNumberedInDepth) {
    StartTypes types;
    const TDImpPtr cluster = TypeFromText("cluster { cluster { i32 \"x\", i8 \"y\" } \"C\", bool \"B\" }");
    const struct {
        const char* name;
        int32_t offset;
    } kElements[] = {{"C", 0}, {"x", 0}, {"y", 4}, {"B", 8}};
    TDImpPtr found;
    for (uint32_t i = 0; i < 4; i++) {
        EXPECT_EQ(kElements[i].offset, FindEltByDepthFirstIndex(cluster, i, &found)) << i;
        std::string name;
        found->NameAttr()->GetText(&name);
        EXPECT_EQ(kElements[i].name, name);
    }
    EXPECT_EQ(-1, FindEltByDepthFirstIndex(cluster, 4, &found));
    EXPECT_FALSE(found);
}

TEST(TypeUtilities, TypeDefinitionsGetTheirPath) {
    StartTypes types;
    QualifiedName name;
    name.Insert(std::string("a.ctl"), 0);
    const TDImpPtr element = GetInt32TDR().StrippedCopy();
    element->SetTypedefAttr(MakeTypedefAttr(name, 0));
    TDImpPtr type = MakeArrayTD(1, element).Canonical();
    PathRef path("/lib/a.ctl", PathRefFormatUnix());
    EXPECT_EQ(0, SetTypedefPathByName(&type, name, &path));
    EXPECT_EQ("/lib/a.ctl", GetEltTDRFromContainer(type)->TypedefAttr()->GetPath()->ToString());
}

TEST(TypeUtilities, ATypeAsATree) {
    StartTypes types;
    AppTexts texts;
    LongText text("Types:\n");
    EXPECT_EQ(0, TDRToText(text.Var(), TypeFromText("cluster { i32 \"x\", array string }"), 0, 0, kTDRTextCompact));
    EXPECT_EQ("Types:\ncluster of 2 elements\n    'x': 32-bit signed integer\n    1-D array of\n        string\n",
              text.Str());

    DebugCapture capture;
    std::string many = "cluster { i32";
    for (int i = 0; i < 150; i++) many += ", i32";
    DbgPrintTDR(TypeFromText((many + " }").c_str()));
    ASSERT_EQ(3u, DebugCapture::Messages().size());
    EXPECT_EQ(0u, DebugCapture::Messages()[2].text.find("_TDR(3/3):"));
}

TEST(TypeUtilities, ForExternalCode) {
    StartTypes types;
    QxVariant variant;
    const int32_t value = 7;
    variant.SetContents(&value, GetInt32TDR());
    AutoDSPtr<> record(GetTypeFromQxVariant(&variant));
    EXPECT_TRUE(ConvertOldTDToTDR(record.Get(), 0, kRunningVersion).IsSame(GetInt32TDR()));
    EXPECT_EQ(0, ResetTypeInQxVariant(&variant));
    EXPECT_TRUE(variant.IsEmpty());
    EXPECT_EQ(kErrBadArg, ResetTypeInQxVariant(nullptr));
    const TDImpPtr a = GetInt32TDR(), b = GetStringTDR();
    EXPECT_EQ(0u, CompareTDRForCopy(&a, &a));
    EXPECT_EQ(256u, CompareTDRForCopy(&a, nullptr));
    EXPECT_NE(0u, CompareTDRForCopy(&a, &b));
}

TEST(TypeUtilities, ConsolidatedListsAreCompressed) {
    StartTypes types;
    TMTypeList saved, loaded;
    saved.Append(GetInt32TDR());
    saved.Append(GetStringTDR());
    PersistTDData persist(kRunningVersion);
    AutoDSHandle<> flat;
    ASSERT_EQ(0, FlattenListOfTypes(persist, saved, nullptr, flat.Var(), false));
    const size_t size = DSGetHandleSize(flat.Get());
    std::string packed(4 + compressBound(size), '\0');
    packed[3] = static_cast<char>(size);
    uLongf length = packed.size() - 4;
    compress(reinterpret_cast<Bytef*>(&packed[4]), &length, *flat, size);

    QXResFile file;
    ASSERT_EQ(0, file.OpenNew(0, 0));
    ASSERT_EQ(0, file.AddCopy(packed.data(), static_cast<uint32_t>(4 + length), FourCC("VCTP"), 1, nullptr));
    ASSERT_EQ(0, file.AddCopy("damaged!", 8, FourCC("VCTP"), 2, nullptr));
    EXPECT_FALSE(LoadConsolidatedTypeList(file, FourCC("VCTP"), 1, 0, kRunningVersion, &loaded).failed);
    EXPECT_EQ(2, loaded.Count());
    EXPECT_EQ(74, LoadConsolidatedTypeList(file, FourCC("VCTP"), 2, 0, kRunningVersion, &loaded).err);
    EXPECT_EQ(15, LoadConsolidatedTypeList(file, FourCC("VCTP"), 3, 0, kRunningVersion, &loaded).err);
    EXPECT_FALSE(LoadConsolidatedTypeList(file, FourCC("VCTP"), 3, 0, 0x08602038, &loaded).failed);
    file.Close();
}

TEST(TypeDescInterface, CollectionsWaitWhileTheyAreHeldBack) {
    StartTypes types;
    const auto types2 = [] { return GetRegisteredDictionaries()[0]->Count(); };
    ITypeDesc& interface = *GetTypeDescInterface();
    interface.HoldTDGarbageCollection(true);
    const uint32_t before = types2();
    MakeStringTD("nobody needs this").Canonical();
    interface.CollectTDGarbage();
    EXPECT_EQ(before + 1, types2());
    interface.HoldTDGarbageCollection(false);
    EXPECT_LE(types2(), before);
}
