/*
 * Writes a library, its member VIs and a user.vi that links to the library into a folder, then
 * loads user.vi and looks at what came with it. Save() lays out the files, Load() brings in
 * user.vi, and FindXCtlInterfaceLinkObj() finds the library that was loaded on the way. Faults in
 * the library show up in its IsBroken() and as an exec state of 0 in the VI. Each VI is disposed
 * of before files change for the next load, so that the library is read afresh.
 */
#include "abilities/InterfaceLinkObj.h"

#include "UDClass/SavedClasses.h"
#include "execsys/LoadingPrograms.h"
#include "libraries/LibraryLoading.h"
#include "linker/CloseOperation.h"
#include "linker/ExplainVI.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "typedesc/Table.h"

namespace {

constexpr char kLibrary[] = "Knob.qxxc";

class InterfaceLinkObjThreadTest : public LoadingProgramsThreadTest {
protected:
    // The library with VIs for these roles, and a VI that has such a control.
    void Save(const std::vector<std::string>& abilities, const std::string& more = {}) {
        std::string text = "<?xml version='1.0' encoding='UTF-8'?>\n<DIdereda QXVersion=\"22308000\">\n";
        for (const std::string& ability : abilities) {
            // These two roles are types, saved as controls: "Data" becomes Data.ctt, while "Init"
            // becomes the VI Init.vit.
            const bool isType = ability == "Data" || ability == "State";
            const std::string file = ability + (isType ? ".ctt" : ".vit");
            if (isType)
                SaveControl(folder, file.c_str(), GetInt32TDR(), {}, kLibrary);
            else
                SaveMember(file);
            // The role stands in a property of the item, apart from the file name, so a file such
            // as Later.vi can have any role.
            text += Item(file, "Ability VI", SavedProperty("ZD.XItem.Name", "Str", ability));
        }
        folder.Write(kLibrary, text + more + "</DIdereda>");
        const std::string path = folder / kLibrary;
        // The number agrees with the links that the function adds, one here and two for the
        // damaged VI below. The function captures path by reference, so it must run before Save()
        // returns.
        const SavedMore links{{}, 1, [&](SavedLinks& out) {
                                  out.AddBasic("VIXC", kLibrary, 0, path.c_str());
                                  for (int i = 0; i < 4; i++) out.writer.WriteUInt16(1);
                                  out.writer.WriteUInt32(0);
                              }};
        SaveVI<EndsAtOnce>(folder, "user.vi", 1, nullptr, 0, false, false, links);
    }
    void SaveMember(const std::string& file) {
        const std::string path = folder / kLibrary;
        const SavedMore more{
            {}, 1, [&](SavedLinks& out) { out.AddBasic("VILB", kLibrary, 0, path.c_str()); }, kLibrary};
        SaveVI<EndsAtOnce>(folder, file.c_str(), 1, nullptr, 0, false, false, more);
    }
    // Name and type go into the XML unescaped, so they must be free of its special characters;
    // content may be markup itself, such as a saved property.
    static std::string Item(const std::string& name, const std::string& type, const std::string& content) {
        return "<Item Name=\"" + name + "\" Type=\"" + type + "\" URL=\"../" + name + "\">" + content + "</Item>\n";
    }
    LinkIdentity Id(const char* name) { return LinkId(name, *context, (folder / name).c_str()); }
    VirtualInstrument* Load() {
        MgErr err;
        VirtualInstrument* const vi = LoadVIByIdentity(Id("user.vi"), kLoadQuietly | kLoadSearchesNot, &err);
        // A VI that can't run still loads without an error, so tests look at its exec state as
        // well.
        EXPECT_EQ(0, err);
        return vi;
    }
    OpenTable types;
};

TEST_F(InterfaceLinkObjThreadTest, AVIBringsTheLibraryOfItsControlsWithAllItsVIs) {
    Save({"Data", "State", "Facade", "Init"});
    VirtualInstrument* const vi = Load();
    ASSERT_TRUE(vi);
    XCtlInterfaceLinkObj* const library = FindXCtlInterfaceLinkObj(Id(kLibrary));
    ASSERT_TRUE(library);
    for (const int32_t ability : {kXCtlData, kXCtlState, kXCtlFacade, kXCtlInit})
        EXPECT_TRUE(library->GetAbilityVI(ability)) << ability;
    TDImpPtr type;
    EXPECT_EQ(0, library->GetAbilityVIType(kXCtlState, &type));
    // CmpTD gives false for equal types; Save() has stored the state as an Int32.
    EXPECT_FALSE(type.CmpTD(GetInt32TDR()));
    // The facade is a VI rather than a type, which is told by 1 instead of 0.
    EXPECT_EQ(1, library->GetAbilityVIType(kXCtlFacade, &type));
    EXPECT_EQ(library->GetAbilityVI(kXCtlInit), library->GetComponent("Init.vit"));
    EXPECT_FALSE(library->IsBroken());
    EXPECT_NE(0u, vi->GetExecState()) << ExplainWhyVINotRunnable(*vi);

    EXPECT_TRUE(DisposeInstrument(*vi));
    EXPECT_FALSE(FindXCtlInterfaceLinkObj(Id(kLibrary))) << "nobody needs it any more";
}

TEST_F(InterfaceLinkObjThreadTest, WhatMakesALibraryUselessIsTold) {
    // Three faults at once: no facade, a property folder with nothing in it, and a method whose
    // file is never written.
    Save({"Data", "State", "Init"},
         "<Item Name=\"Speed\" Type=\"Property Folder\"></Item>" + Item("Gone.vi", "Method VI", ""));
    VirtualInstrument* vi = Load();
    ASSERT_TRUE(vi);
    XCtlInterfaceLinkObj* const library = FindXCtlInterfaceLinkObj(Id(kLibrary));
    ASSERT_TRUE(library);
    EXPECT_TRUE(library->IsBroken());
    EXPECT_EQ(0u, vi->GetExecState());
    AbilityErrors errors;
    EXPECT_FALSE(library->Validate(&errors));
    std::vector<std::string> found;
    for (const auto& one : errors.all) found.push_back(std::to_string(one.code) + one.name);
    std::sort(found.begin(), found.end());
    // Character 4 is the last digit of a five-digit code, so codes that end in 2 are dropped,
    // while 62003, 62010 and 62014 stay. The rest keeps its sorted order, whatever order
    // Validate() used.
    found.erase(std::remove_if(found.begin(), found.end(), [](const auto& one) { return one[4] == '2'; }), found.end());
    EXPECT_EQ(std::vector<std::string>({"62003Facade", "62010Gone.vi", "62014Speed"}), found);
    EXPECT_TRUE(DisposeInstrument(*vi));

    std::filesystem::remove(folder / kLibrary);
    vi = Load();
    ASSERT_TRUE(vi);
    EXPECT_EQ(0u, vi->GetExecState()) << "it is missing";
    EXPECT_TRUE(DisposeInstrument(*vi));
}

TEST_F(InterfaceLinkObjThreadTest, AnAbilityOfALaterVersionMayBeThereButNotMissing) {
    // "Dream" is a role that the library doesn't know; that alone must not break it, but an absent
    // file must.
    const std::string later = Item("Later.vi", "Ability VI", SavedProperty("ZD.XItem.Name", "Str", "Dream"));
    for (const bool isThere : {true, false}) {
        Save({"Data", "State", "Facade", "Init"}, later);
        if (isThere) SaveMember("Later.vi");
        VirtualInstrument* const vi = Load();
        ASSERT_TRUE(vi);
        EXPECT_EQ(isThere, !FindXCtlInterfaceLinkObj(Id(kLibrary))->IsBroken());
        EXPECT_EQ(isThere, vi->GetExecState() != 0);
        EXPECT_TRUE(DisposeInstrument(*vi));
        // Otherwise the second round would still find the file of the first. In that round there
        // is nothing to remove, which isn't an error.
        std::filesystem::remove(folder / "Later.vi");
    }
}

TEST_F(InterfaceLinkObjThreadTest, ALibraryStaysWhileOneOfItsVIsCannotBeLoaded) {
    Save({"Data", "State", "Facade", "Init"}, Item("Bad.vi", "Method VI", ""));
    const std::string path = folder / kLibrary;
    const SavedMore damaged{
        {},
        2,
        [&](SavedLinks& out) { out.AddBasic("VILB", kLibrary, 0, path.c_str()).AddBasic("????", kLibrary, 0); },
        kLibrary};
    SaveVI<EndsAtOnce>(folder, "Bad.vi", 1, nullptr, 0, false, false, damaged);
    VirtualInstrument* const vi = Load();
    ASSERT_TRUE(vi);
    const XCtlInterfaceLinkObj* const library = FindXCtlInterfaceLinkObj(Id(kLibrary));
    ASSERT_TRUE(library);
    // One bad member doesn't take the others along: Init is there, and only Bad.vi has no
    // component.
    EXPECT_TRUE(library->GetAbilityVI(kXCtlInit));
    EXPECT_FALSE(library->GetComponent("Bad.vi"));
    EXPECT_TRUE(DisposeInstrument(*vi));

    // Now the library is loaded directly, without a VI that uses it, and must outlast the failure
    // of Bad.vi all the same.
    const LoadStateScope load(Id(kLibrary), kLoadQuietly | kLoadSearchesNot);
    MgErr err;
    QXLibrary* const alone = LoadQXLibraryFile(&err, Id(kLibrary), load.Get());
    ASSERT_TRUE(alone) << err;
    EXPECT_EQ(alone, FindXCtlInterfaceLinkObj(Id(kLibrary))) << "nobody else uses it";
    // No VI is there to take the library along when it goes, so the test closes it itself.
    EXPECT_TRUE(TryClose(*alone));
}

}  // namespace
