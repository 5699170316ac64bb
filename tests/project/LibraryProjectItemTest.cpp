// The libraries that lie hidden in VIs, with all that an installed engine has.
#include "project/LibraryProjectItem.h"

#include <algorithm>
#include <filesystem>

#include "context/ContextService.h"
#include "debugger/ErrorTools.h"
#include "editor/InstalledVI.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/RenameVI.h"
#include "linker/VILinkObj.h"
#include "project/InstalledProject.h"
#include "project/ProjectItemLinks.h"
#include "project/VariableItems.h"
#include "qxrt/Files.h"
#include "saveload/SavedVI.h"
#include "tdcore/NamedTypes.h"
#include "tdcore/QualifiedName.h"
#include "variable/VariableManager.h"
#include "vi/Above.h"
#include "vi/VIDisposal.h"

namespace {

// Two function blocks that both have a limit; the VI may list no other files, and no variables of its own.
constexpr const char* kBlocks = R"(<Library QXVersion="22308000">
    <Item Name="Motor" Type="IIO Function Block"><Item Name="limit" Type="Variable">
        <Property Name="type" Type="Str">Network</Property><Property Name="featurePacks" Type="Str">Network</Property>
        <Property Name="Network:UseBuffering" Type="Str">True</Property></Item></Item>
    <Item Name="Valve" Type="Folder"><Item Name="limit" Type="Variable"/></Item>
    <Item Name="alone" Type="Variable"/><Item Name="Other.vi" Type="VI" URL="../Other.vi"/></Library>)";
// Holds less than kBlocks: no Valve, and no settings for limit. Whatever shows up beyond this was
// read from the VI's file.
constexpr const char* kSavedItems = R"(<Item Name="Pump.vi" Type="VI" URL="../Pump.vi">
    <Item Name="Motor" Type="IIO Function Block"><Item Name="limit" Type="Variable"/></Item></Item>)";

// NamesProperty is a plain function and can't capture anything, so the test passes its wish
// through this.
uint8_t gIsCancelled;

class HiddenLibraryTest : public InstalledProjectTest {
protected:
    void SetUp() override {
        InstalledProjectTest::SetUp();
        gDebugSwitches.unattended = 1;
    }
    // The project has to be gone before the link objects are counted, and the engine must still
    // run for both. A test that ends its project itself sets the member to null, or EndCreation
    // would be called twice.
    void TearDown() override {
        if (project) project->EndCreation();
        PumpThrice();
        EXPECT_TRUE(ListLinkObjs(kVariableLink).empty());
        EXPECT_TRUE(ListLinkObjs(kLibraryLink).empty());
        gDebugSwitches.unattended = 0;
        InstalledProjectTest::TearDown();
    }
    // The library's text goes into the finished VI file as resource "HIDL" number 0, so the VI
    // must be saved and the file opened again first.
    void SavePump(const std::string& library, const SavedMore& more = {}) {
        SaveVI<LoadedVI::Run>(folder, "Pump.vi", 1, nullptr, 0, false, false, more);
        PathRef path = P(folder / "Pump.vi");
        uint32_t file = 0;
        ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
        EXPECT_EQ(0, RAdd(HandleOf(library), file, FourCC("HIDL"), 0, nullptr));
        EXPECT_EQ(0, RCloseFile(file));
    }
    // Gives null both when the project fails to load and when no VI item named Pump.vi is found.
    // The search covers all descendants, so the VI may also lie within a library.
    CProjItemVI* Open(const std::string& items) {  // on this machine
        project = InstalledProjectTest::Open("<Item Name=\"My Computer\" Type=\"My Computer\">" + items + "</Item>");
        return project ? dynamic_cast<CProjItemVI*>(project->FindDescendantByName("Pump.vi")) : nullptr;
    }
    // Writes each item as its name and its children in brackets, in order: a block Motor with one
    // variable gives "Motor(limit())".
    static std::string TreeBelow(const CProjectItem& item) {
        std::string names;
        for (ProjectItemIterator all(&item); const CProjectItem* const one = all.Next();)
            names += one->GetName() + "(" + TreeBelow(*one) + ")";
        return names;
    }
    CProject* project = nullptr;
};

TEST_F(HiddenLibraryTest, IsShownOnceItsVIIsInMemory) {
    SavePump(kBlocks);
    CProjItemVI* const item = Open(R"(<Item Name="Pump.vi" Type="VI" URL="../Pump.vi"/>)");
    ASSERT_TRUE(item);
    // Loading the project doesn't look into the VI when the project's text lists nothing below it.
    EXPECT_EQ(TreeBelow(*item), "");
    MgErr err = kErrNone;
    VirtualInstrument* vi = item->Resolve(&err);
    ASSERT_TRUE(vi);
    // The items are added in a turn of the main loop, not within Resolve.
    Pump();
    // The variable alone at the library's top level and Other.vi are left out; the blocks and what
    // they contain are shown.
    ASSERT_EQ(TreeBelow(*item), "Motor(limit())Valve(limit())");
    // What comes from the VI's file is no change of the user's, so the project needn't be saved
    // for it.
    EXPECT_FALSE(project->GetDocument()->IsModified());
    CProjectItem* const limit = item->GetFirstChild()->GetFirstChild();
    // Kept to prove later that the same item survives the VI's closing and reloading, rather than
    // an equal one made anew.
    const QXGuidType id = limit->GetGUID();
    ASSERT_TRUE(limit->GetVariableHandle());
    EXPECT_TRUE(zd::variable::VariableManager::Instance()
                    .GetVariable(limit->GetVariableHandle())
                    ->IsAttributeTrue("Network:UseBuffering"));
    EXPECT_EQ(limit->GetLinkIdentity().GetDisplayString(), "Pump.vi:Motor:limit");
    EXPECT_TRUE(LookupLinkObj(limit->GetLinkIdentity(), kVariableLink));
    // The VI's item counts as the library around limit only for kAny; kReal passes over hidden
    // libraries, and there is no other here.
    EXPECT_EQ(limit->GetLibraryItem(LibraryOf::kAny), item);
    EXPECT_FALSE(limit->GetLibraryItem(LibraryOf::kReal));

    QXLibrary* const library = item->GetConnectedLibrary();
    // Counts the VI's links to this very library. A second one would mean that connecting again
    // had added to the link instead of finding it.
    const auto refsToLibrary = [&](const VirtualInstrument& its) {
        return std::ranges::count_if(its.linkObj->GetHeldLinkRefs(), [&](const LinkRef* ref) {
            return ref->GetType() == kVIToHiddenLibrary && ref->GetRefee() == library;
        });
    };
    ASSERT_TRUE(library && library->isHidden);
    EXPECT_TRUE(limit->GetLibraryMembership()->member->GetIdentity().Matches(limit->GetLinkIdentity()));
    EXPECT_EQ(refsToLibrary(*vi), 1);
    EXPECT_TRUE(library->GetFile().Compare(P(folder / "Pump.vi"), PathRef::kExact));
    // Connecting is repeatable: the library is there already, and the count below stays at 1.
    EXPECT_EQ(item->LoadAndConnectLibrary(), kErrNone);
    EXPECT_EQ(refsToLibrary(*vi), 1);

    // The VI leaves; what the project shows stays.
    CloseVI(*vi);
    Pump();
    EXPECT_FALSE(GetLinkTarget(*item));
    // The item keeps its library without the VI, so the variables stay usable. The VI loaded next
    // must link to this same object, not to a second copy.
    EXPECT_EQ(item->GetConnectedLibrary(), library);
    vi = item->Resolve(&err);
    ASSERT_TRUE(vi);
    Pump();
    EXPECT_EQ(refsToLibrary(*vi), 1);
    EXPECT_EQ(FindProjectItemByGUID(id), limit);

    // The new identity stays in the VI's context; only the file name differs.
    const LinkIdentity renamed =
        LinkIdentity::InitFromPath(AutoPath(P(folder / "Fan.vi")), vi->Identity().GetContext());
    EXPECT_EQ(ChangeVIName(*vi, renamed), kErrNone);
    Pump();
    // The VI's name is the first part of the library's and of each variable's identity, so
    // "Pump.vi:Motor:limit" has to become "Fan.vi:Motor:limit" everywhere, in the lookup tables
    // and the library's members too.
    EXPECT_EQ(library->GetIdentity().GetQualifiedName()[0], "Fan.vi");
    EXPECT_EQ(item->GetConnectedLibrary(), library);
    EXPECT_EQ(limit->GetLinkIdentity().GetDisplayString(), "Fan.vi:Motor:limit");
    EXPECT_TRUE(LookupLinkObj(limit->GetLinkIdentity(), kVariableLink));
    EXPECT_TRUE(limit->GetLibraryMembership()->member->GetIdentity().Matches(limit->GetLinkIdentity()));
    CloseVI(*vi);
}

TEST_F(HiddenLibraryTest, IsReadWhenTheProjectWasSavedWithIt) {
    SavePump(kBlocks);
    CProjItemVI* const item = Open(kSavedItems);
    ASSERT_TRUE(item);
    // Items saved below the VI make the project read the library while loading, so no Pump is
    // needed. Valve, which the project's text lacks, is filled in from the file.
    EXPECT_EQ(TreeBelow(*item), "Motor(limit())Valve(limit())");
    EXPECT_FALSE(GetLinkTarget(*item)) << "the VI isn't needed";
    const CProjectItem* const limit = item->GetFirstChild()->GetFirstChild();
    ASSERT_TRUE(limit->GetVariableHandle());
    // This setting stands only in the VI's file, so it proves that the saved variable was matched
    // with the library's.
    EXPECT_TRUE(zd::variable::VariableManager::Instance()
                    .GetVariable(limit->GetVariableHandle())
                    ->IsAttributeTrue("Network:UseBuffering"));

    // Another file in the place of that one.
    SaveVI<LoadedVI::Run>(folder, "Fan.vi", 1);
    // Fan.vi has no hidden library. The old one is let go, and the items below leave with it, even
    // those that the project was saved with.
    item->SetURL(P(folder / "Fan.vi"));
    Pump();
    EXPECT_FALSE(item->GetConnectedLibrary());
    EXPECT_EQ(TreeBelow(*item), "");
}

TEST_F(HiddenLibraryTest, GoesWhenItsItemGetsANamesakeOfTheVI) {
    SavePump(R"(<Library QXVersion="22308000"><Item Name="Fan" Type="Folder"><Item Name="speed" Type="Variable"/></Item>
        </Library>)");
    const std::string other = folder / "other";
    std::filesystem::create_directory(other);
    // Moved away before the next SavePump, which writes to the same path. Two files named Pump.vi
    // with different libraries are left.
    std::filesystem::rename(folder / "Pump.vi", other + "/Pump.vi");
    SavePump(kBlocks);
    CProjItemVI* const item = Open(kSavedItems);
    ASSERT_TRUE(item);
    EXPECT_EQ(TreeBelow(*item), "Motor(limit())Valve(limit())");
    // The file name stays the same, so a comparison of names alone wouldn't notice the change.
    // After the VI is loaded, the items of the old file must have given way to Fan and speed.
    item->SetURL(P(other + "/Pump.vi"));
    MgErr err = kErrNone;
    VirtualInstrument* const vi = item->Resolve(&err);
    ASSERT_TRUE(vi);
    Pump();
    EXPECT_EQ(TreeBelow(*item), "Fan(speed())");
    CloseVI(*vi);
}

TEST_F(HiddenLibraryTest, IsNoBusinessOfTheLibraryAroundTheVI) {
    // The VI names Tools.qxlib as its owner and the library lists the VI, so both sides of the
    // membership agree.
    SavePump(kBlocks, {.owner = "Tools.qxlib"});
    folder.Write("Tools.qxlib", R"(<Library QXVersion="22308000"><Item Name="Pump.vi" Type="VI" URL="../Pump.vi"/>
        </Library>)");
    CProjItemVI* const item = Open(R"(<Item Name="Tools.qxlib" Type="Library" URL="../Tools.qxlib"/>)");
    ASSERT_TRUE(item);
    MgErr err = kErrNone;
    VirtualInstrument* const vi = item->Resolve(&err);
    ASSERT_TRUE(vi);
    Pump();
    ASSERT_EQ(TreeBelow(*item), "Motor(limit())Valve(limit())");
    // From the VI's own item, kReal leads to the library around the VI, not to the one hidden in
    // it.
    auto* const tools = dynamic_cast<QXLibrary*>(item->GetLibraryLinkObj(LibraryOf::kReal));
    ASSERT_TRUE(tools && !tools->isHidden);
    // Makes the outer library's items be compared again. Those below the VI aren't among its
    // members and must not be removed as strangers.
    tools->ItemsChanged();
    ASSERT_EQ(TreeBelow(*item), "Motor(limit())Valve(limit())");

    // The user moves a variable to the other function block.
    CProjectItem* const moved = item->GetFirstChild()->GetFirstChild();
    EXPECT_EQ(moved->GetLinkIdentity().GetDisplayString(), "Tools.qxlib:Pump.vi:Motor:limit");
    // Valve has a limit already, so the variable gets another name before it moves; otherwise two
    // siblings would share one.
    moved->SetName("least");
    // A successful move returns the item itself, so pointers to it stay valid.
    ASSERT_EQ(moved->MoveItem(InsertAt::kEnd, nullptr, item->GetLastChild()), moved);
    EXPECT_EQ(TreeBelow(*item), "Motor()Valve(limit()least())");
    ASSERT_TRUE(moved->GetLibraryMembership());
    // The membership in the hidden library has to follow the move, or the variable would still be
    // listed under Motor.
    EXPECT_EQ(moved->GetLibraryMembership()->GetParent()->GetName(), "Valve");
    EXPECT_TRUE(LookupLinkObj(moved->GetLinkIdentity(), kVariableLink));
    // The outer library still has Pump.vi as its only child; the moved variable wasn't entered
    // there.
    EXPECT_EQ(tools->root.GetChildren().size(), 1u);
    CloseVI(*vi);
}

TEST_F(HiddenLibraryTest, ADamagedOneCostsNothingElse) {
    // A reader that calls itself for each level would need 100000 nested calls here and could run
    // out of stack. The items are never closed either, so the text is also incomplete.
    const std::string deep = [] {
        std::string text = "<Library QXVersion=\"22308000\">";
        for (int i = 0; i < 100000; i++) text += "<Item Name=\"a\" Type=\"Folder\">";
        return text;
    }();
    const std::string twice = R"(<Item Name="a" Type="Folder"/>)";
    // Covers an empty text, a cut one, zero bytes, deep nesting, a higher version than the others
    // here, a different root element and two siblings of one name. The zero bytes need a length,
    // as a plain literal would end at the first.
    const std::string texts[] = {"",
                                 "<",
                                 std::string(40, '\0'),
                                 deep,
                                 "<Library QXVersion=\"99999999\"/>",
                                 "<QXClass QXVersion=\"22308000\"/>",
                                 "<Library QXVersion=\"22308000\">" + twice + twice + "</Library>"};
    for (const std::string& text : texts) {
        SavePump(text);
        CProjItemVI* const item = Open(kSavedItems);
        ASSERT_TRUE(item) << text.substr(0, 50);
        // The items from the project's text remain, without Valve, since nothing could be read
        // from the VI.
        EXPECT_EQ(TreeBelow(*item), "Motor(limit())") << text.substr(0, 50);
        EXPECT_FALSE(item->GetConnectedLibrary()) << text.substr(0, 50);
        EXPECT_FALSE(item->GetFirstChild()->GetFirstChild()->GetVariableHandle()) << "nobody knows its settings";
        project->EndCreation();
        // Ended already, so TearDown must not end it again. The pumping lets it close before the
        // next round writes and opens the same project path.
        project = nullptr;
        PumpThrice();
        std::filesystem::remove(folder / "Pump.vi");
    }
}

// Runs as the dialog's diagram. The numbers follow the order of the terminals in the test below: 0
// name in, 1 canceled, 2 direction, 3 name out. Swapping the two handles passes the proposed name
// on without a copy and leaves each handle with one owner.
int64_t NamesProperty(DSHeader* program, QE*, int64_t) {
    Param<uint16_t>(program, 2) = 2;
    Param<uint8_t>(program, 1) = gIsCancelled;
    std::swap(Param<LStrHandle>(program, 0), Param<LStrHandle>(program, 3));
    return kEndOfDiagram;
}
TEST_F(HiddenLibraryTest, UsersNameNewProperties) {
    folder.Write("C.qxlib", R"(<Library QXVersion="22308000"><Item Name="Property" Type="Folder"/></Library>)");
    Open(R"(<Item Name="C.qxlib" Type="Library" URL="../C.qxlib"/>)");
    ASSERT_TRUE(project);
    CProjItemLibrary* const library = AsLibraryItem(project->FindDescendantByName("C.qxlib"));
    ASSERT_TRUE(library);
    std::string name = "before";
    CProjItemLibrary::PropertyDirection direction = CProjItemLibrary::kRead;
    EXPECT_EQ(7, library->NewProperty(&name, &direction, 255)) << "the dialog isn't installed";
    PathRef path;
    ASSERT_EQ(0, FResDir(&path));
    // The path and the context must be those where NewProperty looks for the dialog. The flag
    // tells outputs (true) from inputs, and the names are those of the dialog's terminals.
    InstalledVI dialog(NamesProperty,
                       {{Named(GetStringTDR(), "Prop Name In"), false},
                        {Named(GetBooleanTDR(), "canceled?"), true},
                        {Named(GetUInt16TDR(), "Prop Dir"), true},
                        {Named(GetStringTDR(), "Prop Name Out"), true}},
                       path.Append("plugins").Append("xinterface").Append("New Property Dialog.vi"),
                       GetMainContextNumber());
    ASSERT_EQ(0, MakeEmptyPanel(dialog.GetVI(), 0));
    gIsCancelled = 1;
    // Cancelling gives 43 and leaves the caller's name alone, although the dialog has filled in
    // its outputs.
    EXPECT_EQ(43, library->NewProperty(&name, &direction, 255));
    EXPECT_EQ("before", name);
    gIsCancelled = 0;
    EXPECT_EQ(0, library->NewProperty(&name, &direction, 255));
    // The dialog returns the name it was offered, so this is the proposal itself: "Property" is
    // taken by the folder, and the caller's "before" isn't used.
    EXPECT_EQ("Property (1)", name) << "there is one of the usual name";
    EXPECT_EQ(CProjItemLibrary::kWritten, direction);
    EXPECT_EQ(0, library->NewProperty(&name, &direction, 8));
    // The same number comes again, as the call before only chose a name and added no item to the
    // library.
    EXPECT_EQ("Property (1)", name);
}

}  // namespace
