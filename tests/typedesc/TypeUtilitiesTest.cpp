/*
 * Checks the helpers that search, print, convert and load type descriptors. Types come from a
 * short text through TypeFromText or from shared getters, and results are compared by offset, text
 * or IsSame. The cases for consolidated lists share a fixture with a resource file of its own: Add
 * writes a compressed list into it, and the loaders read it back under several versions and
 * options. A StartTypes object is made before the first type in each case, as a local or as the
 * first member of the fixture.
 */
#include "typedesc/TypeUtilities.h"

#include <zlib.h>

#include "AppTexts.h"
#include "DebugCapture.h"
#include "Texts.h"
#include "data/ITypeDesc.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResFileIO.h"
#include "mgcore/Settings.h"
#include "mgcore/qxresfile.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/Values.h"
#include "typedesc/OldTD.h"
#include "typedesc/TypeText.h"

TEST(TypeUtilities, ElementsAreNumberedInDepth) {
    StartTypes types;
    const TDImpPtr cluster = TypeFromText("cluster { cluster { i32 \"x\", i8 \"y\" } \"C\", bool \"B\" }");
    // Depth first puts a cluster before its own elements, so C is 0, x is 1, y is 2 and B is 3. B
    // lies at 8 and not at 5, because the inner cluster is padded to the alignment of its i32.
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
    // One past the last element. Besides the -1, found must be cleared, as it still holds B from
    // the loop.
    EXPECT_EQ(-1, FindEltByDepthFirstIndex(cluster, 4, &found));
    EXPECT_FALSE(found);
}

TEST(TypeUtilities, TypeDefinitionsGetTheirPath) {
    StartTypes types;
    QualifiedName name;
    name.Insert(std::string("a.ctl"), 0);
    const TDImpPtr element = GetInt32TDR().StrippedCopy();
    element->SetTypedefAttr(MakeTypedefAttr(name, 0));
    // The name sits on the element and not on the array, so SetTypedefPathByName has to look
    // inside the container. It gets the address of type, and the result is read back from there.
    TDImpPtr type = MakeArrayTD(1, element).Canonical();
    PathRef path("/lib/a.ctl", PathRefFormatUnix());
    EXPECT_EQ(0, SetTypedefPathByName(&type, name, &path));
    EXPECT_EQ("/lib/a.ctl", GetEltTDRFromContainer(type)->TypedefAttr()->GetPath()->ToString());
}

TEST(TypeUtilities, ATypeAsATree) {
    StartTypes types;
    AppTexts texts;
    LongText text("Types:\n");
    // The text is appended, so the heading already in the handle must stay in front.
    EXPECT_EQ(0, TDRToText(text.Var(), TypeFromText("cluster { i32 \"x\", array string }"), 0, 0, kTDRTextCompact));
    EXPECT_EQ("Types:\ncluster of 2 elements\n    'x': 32-bit signed integer\n    1-D array of\n        string\n",
              text.Str());

    QualifiedName name;
    name.Insert(std::string("a.ctl"), 0);
    const TDImpPtr defined = GetInt32TDR().StrippedCopy();
    const TDTypedefImpPtr definition = MakeTypedefAttr(name, 0x12);
    PathRef path("/lib/a.ctl", PathRefFormatUnix());
    definition->SetPath(&path);
    defined->SetTypedefAttr(definition);
    LongText full, names;
    // The 8 is the offset printing starts from and shows as @0x0008 on the first line. The element
    // of the array counts from 0 again.
    EXPECT_EQ(0, TDRToText(full.Var(), MakeArrayTD(1, defined), 0, 8, kTDRTextFull));
    EXPECT_EQ(
        "@0x0008: 1-D array of\n    @0x0000: type definition 'a.ctl'{0x12, \"/lib/a.ctl\"} 32-bit signed integer\n",
        full.Str());
    EXPECT_EQ(0, TDRToText(names.Var(), TypeFromText("array tag 5"), 1, 0, kTDRTextFull));
    EXPECT_NE(std::string::npos, names.Str().find("\n          tag class="));  // with the margin of its line

    DebugCapture capture;
    std::string many = "cluster { i32";
    // Makes 151 elements, whose description is too long for one debug message. It is cut into
    // three, and each part must tell its place, as in 3/3.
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
    // 0 means that the data can be copied as it is. With no second type the answer is a difference
    // of 256, not a crash.
    EXPECT_EQ(256u, CompareTDRForCopy(&a, nullptr));
    EXPECT_NE(0u, CompareTDRForCopy(&a, &b));
    // A cluster around a single i32 counts as equal to the bare i32 here.
    const TDImpPtr wrapped = TypeFromText("cluster { i32 }");
    EXPECT_EQ(0u, CompareTDRForCopy(&wrapped, &a));
}

class ConsolidatedTypes : public testing::Test {
protected:
    // EXPECT and not ASSERT, because a constructor can not return a value and gtest's ASSERT
    // macros need a plain void function.
    ConsolidatedTypes() { EXPECT_EQ(0, m_file.OpenNew(0, 0)); }
    ~ConsolidatedTypes() override { m_file.Close(); }

    // Stores the types as resource 1 of the given kind: four bytes with the unpacked size, then
    // the flattened list as zlib data.
    void Add(uint32_t resourceType, std::initializer_list<TDImpPtr> types) {
        TMTypeList list;
        for (const TDImpPtr& type : types) list.Append(type);
        PersistTDData persist(kRunningVersion);
        AutoDSHandle<> flat;
        ASSERT_EQ(0, FlattenListOfTypes(persist, list, nullptr, flat.Var(), false));
        const size_t size = DSGetHandleSize(flat.Get());
        std::string packed(4 + compressBound(size), '\0');
        // The size is big-endian and only its last byte is filled in, so a list must flatten to at
        // most 255 bytes.
        packed[3] = static_cast<char>(size);
        // Goes into compress as the room there is and comes back as the bytes used. Only these are
        // stored, not the whole of compressBound.
        uLongf length = packed.size() - 4;
        compress(reinterpret_cast<Bytef*>(&packed[4]), &length, *flat, size);
        ASSERT_EQ(0, m_file.AddCopy(packed.data(), static_cast<uint32_t>(4 + length), resourceType, 1, nullptr));
    }
    StartTypes m_types;
    QXResFile m_file;
};

TEST_F(ConsolidatedTypes, AreCompressed) {
    Add(FourCC("VCTP"), {GetInt32TDR(), GetStringTDR()});
    ASSERT_EQ(0, m_file.AddCopy("damaged!", 8, FourCC("VCTP"), 2, nullptr));
    TMTypeList loaded;
    EXPECT_FALSE(LoadConsolidatedTypeList(m_file, FourCC("VCTP"), 1, 0, kRunningVersion, &loaded).failed);
    EXPECT_EQ(2, loaded.Count());
    EXPECT_EQ(74, LoadConsolidatedTypeList(m_file, FourCC("VCTP"), 2, 0, kRunningVersion, &loaded).err);
    EXPECT_EQ(15, LoadConsolidatedTypeList(m_file, FourCC("VCTP"), 3, 0, kRunningVersion, &loaded).err);
    // The same absent list that gives error 15 for the running version is no failure for a file
    // this old.
    EXPECT_FALSE(LoadConsolidatedTypeList(m_file, FourCC("VCTP"), 3, 0, 0x08602038, &loaded).failed);
}

TEST_F(ConsolidatedTypes, AreReadWithoutTheVI) {
    Add(FourCC("VCTP"), {GetInt32TDR(), GetStringTDR()});
    Add(FourCC("VCTO"), {GetPathTDR()});
    const auto load = [&](int32_t id, ConsolidatedTypeLoader::Options options) {
        // A version of 0 means that the case does not care, so each call below names just the
        // options it is about.
        if (!options.version) options.version = kRunningVersion;
        const ConsolidatedTypeLoader loader(m_file, id, options);
        return loader.Error() ? -1 : loader.Types().Count();
    };
    EXPECT_EQ(2, load(1, {}));
    EXPECT_EQ(-1, load(2, {}));
    EXPECT_EQ(0, load(1, {.skipFile = true}));
    EXPECT_EQ(0, load(1, {.version = 0x08602038}));  // saved before there were such lists
    EXPECT_EQ(1, load(1, {.preferObjTypes = true}));
    EXPECT_EQ(2, load(1, {.version = 0x22307FFF, .preferObjTypes = true}));
    // With the setting off the preference has no effect, and the two types of VCTP come back
    // instead of the one of VCTO. It must be set to 1 again for what runs later.
    SetSetting("sourceOnlyEnabled", 0);
    EXPECT_EQ(2, load(1, {.preferObjTypes = true}));
    SetSetting("sourceOnlyEnabled", 1);

    // What refers to the list is read with it.
    TMTypeList table, read;
    table.Append(GetStringTDR());
    ConsolidatedTypeLoader loader(m_file, 1, {.version = kRunningVersion});
    // The writer gets the address of this copy, so it is declared before the writer and outlives
    // it. The flat data refers to entries of the list, and only a reader that has the same list,
    // as loader.Persist() does, can resolve them.
    TMTypeList all = loader.Types();
    PersistTDData writer(&all, 0, kRunningVersion);
    AutoDSHandle<> flat;
    ASSERT_EQ(0, FlattenListOfTypes(writer, table, nullptr, flat.Var(), false));
    EXPECT_EQ(0, UnFlattenListOfTypes(loader.Persist(), flat.Get(), read, nullptr, false));
    EXPECT_TRUE(read.GetTD(0).IsSame(GetStringTDR()));
}

TEST(TypeDescInterface, CollectionsWaitWhileTheyAreHeldBack) {
    StartTypes types;
    const auto types2 = [] { return GetRegisteredDictionaries()[0]->Count(); };
    ITypeDesc& interface = *GetTypeDescInterface();
    interface.HoldTDGarbageCollection(true);
    const uint32_t before = types2();
    MakeStringTD("nobody needs this").Canonical();
    // Nothing refers to the new type any more, but it must survive this call because collection is
    // held back.
    interface.CollectTDGarbage();
    EXPECT_EQ(before + 1, types2());
    interface.HoldTDGarbageCollection(false);
    // Letting go makes up for the collection. The count may fall below the old one, since earlier
    // garbage goes as well.
    EXPECT_LE(types2(), before);
}

TEST(TypeDescInterface, MakesTypes) {
    StartTypes types;
    ITypeDesc& interface = *GetTypeDescInterface();
    const TDImpPtr array = interface.MakeArrayInterfaceTDR(2, GetInt32TDR(), "a");
    EXPECT_TRUE(array.IsArrayInterface() && array.IsInterned());
    EXPECT_EQ(2u, array.NumDims());
    const TDImpPtr cluster = TypeFromText("cluster { i32 }");
    EXPECT_TRUE(interface.ConvertTDRefnums(cluster).IsSame(cluster));
    EXPECT_TRUE(interface.ConvertTDRefnums(GetTimestampTDR()).IsCluster());
}
