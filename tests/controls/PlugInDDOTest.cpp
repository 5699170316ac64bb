/*
 * Runs controls whose drawing, values, clicks and menus come from functions of a plug-in library,
 * and checks the calls in both directions. The first fixture writes descriptions and libraries
 * into a temporary folder, loads a panel from a stream of saved objects and looks at what the
 * control took from its library. The second puts callbacks of the test straight into a control and
 * calls the exported functions from inside a callback, as they answer just for the control that is
 * being called. The callbacks capture nothing, so globals carry data between them and the tests.
 */
#include "controls/PlugInDDO.h"

#include <stdexcept>

#include "AppTexts.h"
#include "CompiledLibrary.h"
#include "DebugCapture.h"
#include "TestApp.h"
#include "UTF8Desktop.h"
#include "archives/OpenArchives.h"
#include "controls/ColorMenu.h"
#include "controls/ColorPanel.h"
#include "controls/PlugInLibraries.h"
#include "execsys/VIRuns.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelOfVI.h"
#include "panel/TextOnPanel.h"
#include "panel/WhileMenuIsOpen.h"
#include "panelmenus/AppMenus.h"
#include "qxrt/ImageFiles.h"
#include "saveload/SavedVI.h"
#include "vi/FPDCODataInterface.h"

namespace {

// The library's functions see the last two as 3 and 5, so callbacks compare with the small numbers
// while tests ask with the large ones.
constexpr uint32_t kRed = 0xC00000, kOwnProperty = 0x47814003, kOwnMethod = 0x47813C05;

// A panel of 100 by 100 that a plug-in control fills.
class PlugInDDOThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        ASSERT_EQ(0, GetPlugInLibrariesService()->Acquire());
        std::filesystem::create_directory(folder.Path() / "PlugInControls");
        MGSetApp(&app);
        // Class names are looked up from the folder of this path: Dial leads to
        // PlugInControls/Dial beside engine.
        MGSetAppPath((folder / "engine").c_str());
    }
    // The programs go before the service is released, since their controls may still have
    // instances of a library. The application is a member of this fixture, so the global pointer
    // to it is taken back before the fixture goes.
    void TearDown() override {
        vi.reset();
        program.reset();
        GetPlugInLibrariesService()->Release();
        TextOnPanelTest::TearDown();
        MGSetAppPath(nullptr);
        MGSetApp(nullptr);
    }
    void Describe(const std::string& name, const std::string& text) const {
        folder.Write("PlugInControls/" + name, text);
    }
    // The five lines are a signature, a number that the library's function receives, the library,
    // the function and the control's definition. They end in CR LF here and in LF elsewhere, and
    // both must be read. The library is found from the running program, whose folder has it under
    // tests.
    void DescribeDial() const {
        const auto library = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/dial.so";
        Describe("Dial", "PlugInControl\r\n1\r\n" + library.string() + "\r\nLoadDial\r\nDial.ctl\r\n");
    }
    PlugInDDO* Load(const std::string& className, RFReader* resources = nullptr) {
        // Replaces the program of an earlier Load, so a control from that one must not be used
        // after this line.
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        return LoadPanel(*vi, className, resources);
    }
    // As panels are saved: with a black decoration in the control's place. The program may name the library in an item.
    static PlugInDDO* LoadPanel(VirtualInstrument& vi, const std::string& className, RFReader* resources = nullptr,
                                int item = 0) {
        TDImpPtr type = GetFloat64TDR().StrippedCopy();
        EXPECT_EQ(0, type.SetName((ConstPStr) "\5Speed"));
        SetPanelTypes(vi, {type});
        HeapStream out;
        // The numbers 1, 2, 3, 10, 11 and 12 are the objects' IDs in this heap. The pane refers to
        // 10, and the control and its decoration are fetched below by 11 and 12, so these have to
        // agree. What is opened is closed in reverse order.
        out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
        out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 10).Int(SaveTag("typeDesc"), 1);
        out.Object(SaveTag("ddo"), PlugInDDO::kClass, 11).Int(SaveTag("typeDesc"), 1).Int(SaveTag("tdOffset"), item);
        out.Shorts(SaveTag("bounds"), {0, 0, 100, 100}).Value(SaveTag("className"), className);
        // The test that passes a reader has stored the library's data as a resource with this ID.
        if (resources) out.Int(SaveTag("plugInData"), 7);
        out.Array(SaveTag("partsList"), 1).Object(kArrayElementTag, kCosmeticClass, 12).Int(SaveTag("partID"), 9);
        out.Shorts(SaveTag("bounds"), {0, 0, 100, 100}).Close(kArrayElementTag).Close(SaveTag("partsList"));
        out.Close(SaveTag("ddo")).Close(kArrayElementTag).Close(SaveTag("ddoList"));
        out.Object(SaveTag("paneHierarchy"), kPaneClass, 3).Shorts(SaveTag("bounds"), {0, 0, 100, 200});
        out.Array(SaveTag("zPlaneList"), 1).Reference(kArrayElementTag, 10).Close(SaveTag("zPlaneList"));
        out.Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        EXPECT_EQ(0, vi.SetFPHeap(heap));
        EXPECT_EQ(0, LoadHeap(heap, kBinary2, out.Bytes().data(), out.Bytes().size(), 0x22308000, resources));
        HeapExtension(heap)->pBounds = {0, 0, 100, 200};
        auto* const frame = static_cast<Cosmetic*>(HeapUIDToObj(heap, 12));
        frame->image = GetPanelImage(346);
        // With both colors 0 the decoration is black, so a pixel of 0 tells that the saved parts
        // are shown.
        frame->fgColor = frame->bgColor = 0;
        return static_cast<PlugInDDO*>(HeapUIDToObj(heap, 11));
    }
    uint32_t At(int x, int y) const { return WindowsFixture::PixelAt(window, x, y); }

    const TempFolder folder;
    TestApp app;
};

TEST_F(PlugInDDOThreadTest, ADialIsTurnedByTheMouseAndByItsProgram) {
    DescribeDial();
    PlugInDDO* const dial = Load("Dial");
    ASSERT_NE(nullptr, dial->instance);
    Open();
    const auto value = [&] { return static_cast<double*>(dial->owner->DataPtr(dial, 0)); };
    EXPECT_NE(kRed, At(75, 50));
    // Red shows where the dial points. A click right of the middle gives 8.3 and red at the right;
    // a value of 5 gives red straight above the middle, and the right loses it.
    ClickAt(90, 50);
    EXPECT_EQ(8.3, *value());
    EXPECT_EQ(kRed, At(75, 50));
    *value() = 5;
    oDisplayVal(dial->owner, nullptr, value(), 0);
    WindowsFixture::Pump();
    EXPECT_EQ(kRed, At(50, 25));
    EXPECT_NE(kRed, At(75, 50));
    dial->objFlags |= kObjIndicator;
    ClickAt(90, 50);
    EXPECT_EQ(5, *value()) << "only its program turns it now";
}

TEST_F(PlugInDDOThreadTest, ADialInAClusterHasAValueOfItsOwn) {
    DescribeDial();
    // Both elements lie in one block of data, so the dials have to tell their places apart: the
    // first has the first double, the second the next. The new and the shown value lead to the
    // same place.
    const TDImpPtr type = (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical();
    auto* const cluster = AddControl<StdCluster>(panel, kClusterClass, type, {0, 0, 100, 200});
    cluster->ddoList = NewObjList(cluster->heap, 0);
    PlugInDDO* dials[2];
    for (PlugInDDO*& dial : dials) {
        dial = static_cast<PlugInDDO*>(NewObject(cluster->heap, 0, PlugInDDO::kClass));
        // NewObject gives a bare control, so its owner, type and place in the list are set by hand
        // before it gets a library. Inserting at the end keeps the dials in the order of the
        // type's elements.
        dial->owner = cluster;
        dial->typeDesc = AddTypeToVI(cluster->heap, GetFloat64TDR());
        ASSERT_EQ(0, ObjListInsert(&cluster->ddoList, dial, ObjList::kAtEnd));
        ASSERT_EQ(0, dial->UseLibrary(P(folder / "PlugInControls/Dial")));
    }
    auto* const values = static_cast<double*>(cluster->owner->DataPtr(cluster, 0));
    for (const int32_t which : {kPlugInNewValue, kPlugInShownValue}) {
        EXPECT_EQ(&values[0], dials[0]->DataPtr(nullptr, which)) << which;
        EXPECT_EQ(&values[1], dials[1]->DataPtr(nullptr, which)) << which;
    }
}

TEST_F(PlugInDDOThreadTest, WithoutASoundLibraryAControlShowsItsParts) {
    const UTF8Desktop desktop;
    // Refuse changes the rounding mode and the locale before it fails, which the checks on desktop
    // further down look for. Crash reads from address 8 and Abort runs into a trap, so these two
    // raise signals rather than exceptions.
    Compile(folder, "PlugInControls/libbad.so",
            "#include <cfenv>\n#include <clocale>\n"
            "extern \"C\" int Refuse() { fesetround(FE_DOWNWARD); setlocale(LC_ALL, \"C\"); return 77; } "
            "extern \"C\" int Throw() { throw 1; } "
            "extern \"C\" int RefuseOnce() { static int calls; return calls++ ? 0 : 77; } "
            "extern \"C\" int Crash() { return *(volatile int*)8; } extern \"C\" int Abort() { __builtin_trap(); }");
    const std::string begin = "PlugInControl\n1\nlibbad.so\n", end = "\nx.ctl\n";
    // A refusal hands on the function's own 77, while the exception and both signals become 1097.
    // A description that lacks lines, has another signature or is far too long gives 42. NoLibrary
    // has no line end after its last line and still gets as far as the search for the library,
    // error 7. The long name has 256 letters, one more than a length byte can count.
    const struct {
        const char* name;
        std::string description;
        MgErr err;
    } cases[] = {{"Refuse", begin + "Refuse" + end, 77},
                 {"Throw", begin + "Throw" + end, 1097},
                 {"Crash", begin + "Crash" + end, 1097},
                 {"Abort", begin + "Abort" + end, 1097},
                 {"NoFunction", begin + "None" + end, 15},
                 {"NoLibrary", "PlugInControl\n1\nlibnobodyhasthis.so\nLoad\nx.ctl", 7},
                 {"FourLines", begin + "Refuse", 42},
                 {"Signature", "PlugInControl", 42},
                 {"OtherFile", "PlugInControk\n1\na\nb\nc", 42},
                 {"LongName", "PlugInControl\n1\n" + std::string(256, 'a') + "\nb\nc", 2},
                 {"TooLong", begin + "Refuse" + end + std::string(9999, '\n'), 42}};
    for (const auto& c : cases) {
        Describe(c.name, c.description);
        DebugCapture log;
        PlugInDDO* const control = Load(c.name);
        EXPECT_EQ(nullptr, control->callbacks) << c.name;
        EXPECT_TRUE(log.Has(3, "The plug-in of a control, \"" + std::string(c.name) + "\", can't be used: error " +
                                   std::to_string(c.err)))
            << c.name;
    }
    // Class names without a description, an empty one and names with path parts leave the control
    // without callbacks, too.
    for (const char* name : {"Missing", "", "..", "../PlugInControls/Refuse"})
        EXPECT_EQ(nullptr, Load(name)->callbacks) << name;
    // A failure isn't remembered: the second Load calls the function again. Its counter has to
    // survive in between, so the library must stay in memory; loaded afresh, it would count from 0
    // and refuse again.
    Describe("Once", begin + "RefuseOnce" + end);
    EXPECT_EQ(nullptr, Load("Once")->callbacks);
    EXPECT_NE(nullptr, Load("Once")->callbacks) << "it has got what it lacked";
    EXPECT_TRUE(desktop.HasLetters());
    EXPECT_TRUE(desktop.Rounds());
    // Black in the middle is the saved decoration. The click has no check of its own; it just has
    // to get through on a control without callbacks.
    Load("Crash");
    Open();
    EXPECT_EQ(0u, At(50, 50));
    ClickAt(50, 50);
}

TEST_F(PlugInDDOThreadTest, WhatWasSavedWithAControlGoesToItsLibraryAndCopiesGetTheirOwn) {
    // The library counts its living instances in left. An instance is an int: load takes the first
    // byte of the saved data, 'A', and copy adds one to the original's, which gives 'B'. Property
    // 3 returns the count, and as that isn't 0 here, it also tells the caller that the property is
    // known.
    Compile(folder, "PlugInControls/libkeeper.so",
            "#include \"qxrt/PlugInControls.h\"\n"
            "static int left;"
            "static PlugInInstance* Make(int kind) { return left++, (PlugInInstance*)new int(kind); }"
            "extern \"C\" MgErr Load(const char*, uint32_t, int32_t number, PlugInCallbacks* can, uint32_t) {"
            "  if (number != -5) return 1;"
            "  can->load = [](PlugInInstance*, UHandle data) { return Make(**data); };"
            "  can->copy = [](PlugInInstance* from) { return Make(*(int*)from + 1); };"
            "  can->dispose = [](PlugInInstance* its) -> MgErr { delete (int*)its; return left--, 0; };"
            "  can->property = [](PlugInInstance* its, PlugInValue* value, MgErr*, uint32_t*) -> uint32_t {"
            "    return *(int*)value->data = value->id == 3 ? left : -1; };"
            "  return 0; }",
            EnginesHeaders());
    // The function refuses any number but -5, so the second line has to reach it with its sign.
    Describe("Keeper", "PlugInControl\n-5\nlibkeeper.so\nLoad\nx.ctl");
    ASSERT_EQ(0, GetResourceManagerService()->Acquire());
    uint32_t file = 0;
    ASSERT_EQ(0, RCreateMemFile(&file, 0, 0));
    EXPECT_EQ(0, RFReadWrite(file).AddFromPtr("A", 1, FourCC("STR "), 7, nullptr));
    {
        // The reader goes at the end of this block, before the file that it reads is closed.
        RFReader resources(file);
        PlugInDDO* const control = Load("Keeper", &resources);
        const auto kindOf = [](const PlugInDDO* one) { return *reinterpret_cast<int*>(one->instance); };
        ASSERT_NE(nullptr, control->instance);
        EXPECT_EQ('A', kindOf(control));
        PropRequest left(GetInt32TDR());
        {
            // While this scratch is reserved, it leads from the original to its copy, which is how
            // ObjGetScratch finds the new control.
            const AutoReserveScratch scratch(control->heap, kCloneScratch);
            EXPECT_EQ(0, control->CopyToHeap(control->heap, {}, 0));
            auto* const copy = static_cast<PlugInDDO*>(ObjGetScratch(control));
            ASSERT_NE(nullptr, copy);
            EXPECT_EQ('B', kindOf(copy));
            left.Read(control, {kOwnProperty});
            EXPECT_EQ(2, left.value.GetInt32());
            // The copy is taken apart here so that its instance goes and the count falls from 2 to
            // 1; the original keeps its own.
            copy->DisposeAll();
            copy->DisposeFieldData();
            DisposeObject(copy);
        }
        left.Read(control, {kOwnProperty});
        EXPECT_EQ(1, left.value.GetInt32());
    }
    RCloseFile(file);
    GetResourceManagerService()->Release();
}

TEST_F(PlugInDDOThreadTest, WhoSavesAControlLearnsItsLibraryFromTheProgramOrWhenThePanelOpens) {
    program = std::make_unique<LoadedVI>(nullptr);
    program->Init();
    const TDImpPtr names = (MakeClusterTD() << GetStringTDR() << GetStringTDR()).Canonical();
    uint32_t item = 0;
    // The program has the names of the library and the function as two strings in one item of its
    // data, and tdOffset in the saved control gives that item. Nothing describes a class called
    // Missing, so the names can't come from a description.
    ASSERT_EQ(0, program->space->AddValue(names, 0, &item));
    auto* const texts = reinterpret_cast<LStrHandle*>(program->space->Value(item));
    texts[0] = StdStringToLStrHandle("libdial.so");
    texts[1] = StdStringToLStrHandle("Load");
    const PlugInDDO* const known = LoadPanel(program->vi, "Missing", nullptr, int(item));
    EXPECT_EQ("libdial.so", LStrHandleToStdString(known->libraryFile));
    EXPECT_EQ("Load", LStrHandleToStdString(known->function));

    DescribeDial();
    PlugInDDO* const dial = Load("Dial");
    // Loading alone leaves the names empty; they are filled in when the owner hears that its panel
    // opens. The library's path is absolute here, hence the check of just its end.
    EXPECT_EQ(nullptr, dial->function);
    constexpr int32_t kPanelOpens = 55;
    ObjMessage opens;
    EXPECT_EQ(0u, oMessage(dial->owner, kPanelOpens, opens));
    EXPECT_EQ("LoadDial", LStrHandleToStdString(dial->function));
    EXPECT_TRUE(LStrHandleToStdString(dial->libraryFile).ends_with("/dial.so"));
}

TEST_F(PlugInDDOThreadTest, NewControlsGetTheTypeOfTheDefinitionOrWhatTheLibraryWants) {
    // create may change the type that it is given: a type code of 10, DBL, becomes 3, a 32-bit
    // whole number, and other types pass unchanged. The pointer that it returns serves as an
    // instance, which no function of this library reads.
    Compile(folder, "PlugInControls/libcount.so",
            "#include \"qxrt/PlugInControls.h\"\n"
            "extern \"C\" MgErr Load(const char*, uint32_t, int32_t, PlugInCallbacks* can, uint32_t) {"
            "  can->create = [](UHandle type) {"  // whole numbers rather than DBL
            "    if ((*type)[2] == 10) (*type)[2] = 3;"
            "    return (PlugInInstance*)*type; };"
            "  return 0; }",
            EnginesHeaders());
    Describe("Count", "PlugInControl\n1\nlibcount.so\nLoad\nCount.ctl");
    const StartTypes types;
    const AppTexts texts;
    ASSERT_EQ(0, GetArchiveService()->Acquire());
    SavedMore definition;
    definition.kind = kControlVI;
    definition.terminals = {{GetUInt16TDR(), false}};
    SaveVI<nullptr>(folder, "PlugInControls/Count.ctl", 1, nullptr, 0, true, false, definition);
    // The type stands in the control, its owner and the owner's data, and a change by the library
    // has to reach all three.
    const auto typeOf = [](const PlugInDDO* control) {
        const auto* const owner = static_cast<const FPDCO*>(control->owner);
        EXPECT_EQ(owner->GetTDR().TypeCode(), owner->data->Type().TypeCode());
        return ObjGetTDR(control).TypeCode();
    };
    const uint8_t picture[4 * 4 * 4] = {};
    PathRef file = P(folder / "PlugInControls/Count.png");
    ASSERT_EQ(0, QXImageDataToPNG(&file, -1, 4, 4, 32, picture, nullptr, 0));

    PlugInDDO* const control = Load("Count");
    EXPECT_EQ(kTCInt32, typeOf(control));
    EXPECT_NE(0, FindPlugInLibrary("Count")->picture);
    // A control without a type takes the 16-bit one of the terminal in Count.ctl. Its code isn't
    // 10, so create leaves it as it is.
    control->typeDesc = 0;
    EXPECT_EQ(0, control->UseLibrary(P(folder / "PlugInControls/Count")));
    EXPECT_EQ(kTCUInt16, typeOf(control));
    EXPECT_NE(0, control->UseLibrary(P(folder / "PlugInControls/None")));
    EXPECT_EQ(nullptr, control->callbacks);

    DebugCapture log;
    // This program comes with a DBL terminal, so the library's wish for whole numbers is turned
    // down and logged.
    program = std::make_unique<LoadedVI>(nullptr, std::vector<Terminal>{{GetFloat64TDR(), false}});
    program->Init();
    EXPECT_EQ(kTCFloat64, typeOf(LoadPanel(program->vi, "Count"))) << "its code knows no other type";
    EXPECT_TRUE(log.Has(2, "bad type"));
    GetArchiveService()->Release();
}

TEST_F(PlugInDDOThreadTest, EditedPanelsShowWhereItIsAndOfferItsExtraParts) {
    constexpr uint32_t kWhite = 0xFFFFFF;
    constexpr int32_t kCosmetic = 9;
    const AppTexts texts;
    PlugInDDO* const control = Load("Missing");
    auto* const extra = AddPart<Cosmetic>(control, kCosmeticClass, kPlugInSecondExtraPart, {0, 0, 10, 10});
    extra->masterPart = kCosmetic;
    PlugInCallbacks drawsNothing = {};
    // The comma sets the mode and then returns 0 for success; callbacks below use the same form.
    drawsNothing.mode = [](PlugInInstance*, int32_t, uint32_t* mode) -> MgErr { return *mode = kPlugInNothing, 0; };
    control->callbacks = &drawsNothing;
    Open();
    EXPECT_NE(kWhite, At(50, 90));
    vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
    oUpdate(control, 0);
    WindowsFixture::Pump();
    EXPECT_EQ(kWhite, At(50, 90));
    // drawsNothing ends with this test but the control lives until TearDown, so the pointer has to
    // be taken back.
    control->callbacks = nullptr;
    // The extra part's entry is the last in the menu, and choosing it again undoes the first
    // choice.
    ChooseLast(50, 50, 3);
    EXPECT_TRUE(extra->IsHidden());
    ChooseLast(50, 50, 3);
    EXPECT_FALSE(extra->IsHidden());
}

// Functions of a library that lies in the test.
std::function<void(PlugInInstance*)> gAsk;
// Just its address matters: it stands for the instance that a library names when it asks about its
// control.
int gOwn;

// Needs no library file: the control points straight at the callbacks in can, which tests fill in.
// WhileCalled reads property 3, and the property callback then runs gAsk, so that code runs while
// a call to the library is under way.
class PlugInExportsThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        can.property = [](PlugInInstance* instance, PlugInValue* value, MgErr* err, uint32_t*) -> uint32_t {
            if (value->id != 3) return 0;
            // A write puts the type code into the error, by which a test sees the type that the
            // value came with.
            if (!value->isRead) *err = value->typeCode;
            if (gAsk) gAsk(instance);
            return 1;
        };
        control = AddControl<PlugInDDO>(panel, PlugInDDO::kClass, GetFloat64TDR(), {0, 0, 100, 100});
        control->callbacks = &can;
        control->instance = own;
    }
    void TearDown() override {
        gAsk = nullptr;
        TextOnPanelTest::TearDown();
    }
    // The library claims the control but answers a click with no action, so the panel goes on with
    // it and can open the menu.
    void LeaveClicksToThePanel() {
        can.mode = [](PlugInInstance*, int32_t, uint32_t* mode) -> MgErr { return *mode = kPlugInItself, 0; };
        can.mouse = [](PlugInInstance*, int32_t, int32_t, uint32_t, const Rect*, PlugInEvent*,
                       uint32_t* action) -> MgErr { return *action = kPlugInNoAction, 0; };
    }
    // ask may refer to locals of the test, so gAsk must not keep it after the read.
    void WhileCalled(std::function<void(PlugInInstance*)> ask) {
        gAsk = std::move(ask);
        PropRequest(GetInt32TDR()).Read(control, {kOwnProperty});
        gAsk = nullptr;
    }

    PlugInInstance* const own = reinterpret_cast<PlugInInstance*>(&gOwn);
    PlugInCallbacks can = {};
    PlugInDDO* control = nullptr;
};

TEST_F(PlugInExportsThreadTest, ALibraryAsksOnlyAboutTheControlThatItIsCalledFor) {
    const char* const kStranger = "PlugIn confused, instances not same, or nothing current";
    Rect place;
    void* value = nullptr;
    DebugCapture log;
    // Outside a call there is no current control, and even the right instance is refused with 1.
    EXPECT_EQ(1, GetPIBounds(own, 0, 0, &place));
    EXPECT_TRUE(log.Has(3, kStranger));
    EXPECT_EQ(1, CallInstrumentForPIPre());
    WhileCalled([&](PlugInInstance* instance) {
        EXPECT_EQ(own, instance);
        // The same text was logged above, so the old messages have to go before it is looked for
        // again.
        DebugCapture::Messages().clear();
        EXPECT_EQ(1, GetPIBounds(nullptr, 0, 0, &place));
        EXPECT_TRUE(log.Has(3, kStranger));
        EXPECT_EQ(0, GetPIBounds(own, 0, 0, &place));
        EXPECT_EQ(100, place.right);
        // A selector out of range is logged yet succeeds, with the address of the control's own
        // data. A part that doesn't exist is logged and fails.
        EXPECT_EQ(0, GetPIDataPtr(own, 0, 0, 9, &value));
        EXPECT_TRUE(log.Has(3, "data selector out of range"));
        EXPECT_EQ(control->owner->DataPtr(control, 0), value);
        EXPECT_EQ(1, GetPIDataPtr(own, 5, 0, 0, &value));
        EXPECT_TRUE(log.Has(3, "bad partID/partOrder"));
        EXPECT_EQ(0, CallInstrumentForPIPre());
        EXPECT_EQ(0, CallInstrumentForPIPost());
    });
}

TEST_F(PlugInExportsThreadTest, TheLibraryChoosesAmongTheCursorsThatThereAre) {
    constexpr int32_t kArrow = -1, kTurns = 64;
    Open();
    WhileCalled([&](PlugInInstance*) {
        for (const int32_t cursor : {kTurns, kArrow}) EXPECT_EQ(0, SetPIMouseCursor(own, cursor)) << cursor;
        // The arrow was set last, and the refused cursors must leave it in place. Of those, -2
        // lies just below the arrow's -1.
        const int32_t shown = (*window)->cursor;
        for (const int32_t cursor : {123456789, -2, INT32_MIN})
            EXPECT_EQ(kErrBadArg, SetPIMouseCursor(own, cursor)) << cursor;
        EXPECT_EQ(shown, (*window)->cursor);
    });
}

TEST_F(PlugInExportsThreadTest, ProgramsReachTheLibrarysPropertiesAndMethodsAndThoseOfAllControls) {
    // The answer is the first of the values and the arguments follow, so one argument makes a
    // count of 2, and 2 * 21 gives 42. With another count the library reports 99. Returning 1 says
    // that it knows the method.
    can.method = [](PlugInInstance*, uint32_t id, PlugInValue* values, int32_t count, MgErr* err, uint32_t*) {
        if (id != 5) return 0u;
        if (count == 2) *static_cast<int32_t*>(values[0].data) = 2 * *static_cast<int32_t*>(values[1].data);
        *err = count == 2 ? 0 : 99;
        return 1u;
    };
    PropRequest number(GetInt32TDR()), isVisible(GetBooleanTDR());
    number.Write(control, {kOwnProperty});
    EXPECT_EQ(3, number.error) << "what the library says: the type";
    // The library returns 0 for this property, so the control answers it itself.
    isVisible.Read(control, {0x6332000});
    EXPECT_EQ(0, isVisible.error);
    EXPECT_TRUE(*static_cast<uint8_t*>(isVisible.value.data));

    const QXLocalValue answer(GetInt32TDR()), argument(GetInt32TDR());
    *static_cast<int32_t*>(argument.data) = 21;
    EXPECT_EQ(0, CallMethod(control, kOwnMethod, {answer, argument}));
    EXPECT_EQ(42, answer.GetInt32());
    EXPECT_EQ(99, CallMethod(control, kOwnMethod, {}));
}

std::vector<uint64_t> gHeard;

TEST_F(PlugInExportsThreadTest, TheLibraryHearsMessagesAndCallsOfCompiledCode) {
    constexpr int32_t kOfLibraries = 82, kOther = 83;
    can.message = [](PlugInInstance*, uint32_t after, uint32_t message, PlugInMessage* its, uint32_t) {
        gHeard = {after, message};
        its->partID = 7;
        return uint32_t{kReplyResized};
    };
    ObjMessage message;
    // 83 isn't passed on, or the callback's kReplyResized would come back. With 82 the library can
    // also change the message: its partID is 7 afterwards.
    EXPECT_EQ(0u, control->Message(kOther, message));
    EXPECT_EQ(kReplyResized, control->Message(kOfLibraries, message));
    EXPECT_EQ((std::vector<uint64_t>{1, 82}), gHeard);
    EXPECT_EQ(7, message.partID);

    uint32_t refnum = 0;
    ASSERT_EQ(0, GetObjRefnum(control, 0, -1, 0, nullptr, &refnum));
    // The values start behind the refnum: 1 is at index 0, 11 at 10 and 12 at 11. Without a
    // function the call gives 53, and so does the refnum 0. Once both functions are there,
    // callOfCode is preferred.
    const auto call = [](uint32_t ref) { return PlugInDDOGenCodeCallBack(ref, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12); };
    EXPECT_EQ(53, call(refnum));
    can.callOfOlderCode = [](PlugInInstance*, const uint64_t* values) { return MgErr(values[10]); };
    EXPECT_EQ(11, call(refnum));
    can.callOfCode = [](PlugInInstance*, const uint64_t* values) { return MgErr(values[11]); };
    EXPECT_EQ(12, call(refnum));
    EXPECT_EQ(53, call(0));
}

TEST_F(PlugInExportsThreadTest, AFunctionThatThrowsHasFailed) {
    can.property = [](PlugInInstance*, PlugInValue*, MgErr*, uint32_t*) -> uint32_t { throw 42; };
    can.act = [](PlugInInstance*, uint32_t, uint32_t, PlugInEvent*, uint32_t*) -> MgErr {
        throw std::out_of_range("point 7 of 5");
    };
    PropRequest isVisible(GetBooleanTDR());
    // The library is asked first even for a property that all controls have, so its exception
    // becomes the error of the request.
    isVisible.Read(control, {0x6332000});
    EXPECT_EQ(kErrExternalException, isVisible.error);
    DebugCapture log;
    ActionRecord record;
    EXPECT_EQ(kReplyFailed, control->Doit({}, kTrackAction, record));
    EXPECT_TRUE(log.Has(3, "The plug-in of a control, \"\", has thrown an exception: point 7 of 5"));
    // A call that ends in an exception has to leave the stack of contexts too, or its control
    // would still count as the one being called.
    EXPECT_EQ(nullptr, PlugInCallContext::Innermost());
}

TEST_F(PlugInExportsThreadTest, NumbersAndLettersStayRightWhateverTheLibraryHasDone) {
    const UTF8Desktop desktop;
    // The locale holds for the whole process and the rounding mode for the thread, so both would
    // outlast the callback if they weren't put back after it.
    WhileCalled([](PlugInInstance*) {
        setlocale(LC_ALL, "C");
        std::fesetround(FE_DOWNWARD);
    });
    EXPECT_TRUE(desktop.HasLetters());
    EXPECT_TRUE(desktop.Rounds());
}

TEST_F(PlugInExportsThreadTest, PartsThatAreClustersHaveElements) {
    constexpr int16_t kPart = 8001;
    auto* const cluster = AddPart<StdCluster>(control, kClusterClass, kPart, {10, 10, 90, 90});
    auto* const element = static_cast<DDO*>(NewObject(control->heap, 0, kDDOClass));
    element->owner = cluster;
    element->bounds = {20, 20, 30, 40};
    cluster->ddoList = NewObjList(control->heap, 0);
    ASSERT_EQ(0, ObjListInsert(&cluster->ddoList, element, ObjList::kAtEnd));
    WhileCalled([&](PlugInInstance*) {
        Rect place;
        uint32_t shows = 2;
        // The cluster has one element, so 1 is past the end. For bounds -1 is refused as well,
        // whereas IsPIClusterPartShown takes it and finds the cluster itself still shown.
        EXPECT_EQ(1, GetPIClusterPartBounds(own, kPart, 0, 1, &place));
        EXPECT_EQ(1, GetPIClusterPartBounds(own, kPart, 0, -1, &place));
        EXPECT_EQ(0, MoveToPIClusterPart(own, kPart, 0, 0, {50, 60}));
        // Width comes first: 60 + 5 is 65 at the right, and 50 + 7 is 57 at the bottom.
        EXPECT_EQ(0, SetPIClusterPartSize(own, kPart, 0, 0, 5, 7));
        EXPECT_EQ(0, GetPIClusterPartBounds(own, kPart, 0, 0, &place));
        EXPECT_EQ(std::tuple(50, 60, 57, 65), std::tuple(place.top, place.left, place.bottom, place.right));
        EXPECT_EQ(0, ShowHidePIClusterPart(own, kPart, 0, 0, 0));
        EXPECT_EQ(0, IsPIClusterPartShown(own, kPart, 0, 0, &shows));
        EXPECT_EQ(0u, shows);
        EXPECT_EQ(0, IsPIClusterPartShown(own, kPart, 0, -1, &shows));
        EXPECT_EQ(1u, shows);
        EXPECT_EQ(0, SetPIClusterPartPopUp(own, kPart, 0, 0, 0));
        EXPECT_TRUE(element->objFlags & kObjNoPopUp);
        EXPECT_EQ(0, ShowHidePIPart(own, kPart, 0, 0));
        EXPECT_TRUE(cluster->IsHidden());
    });
}

uint32_t gMode, gDisplayMode;
std::string gShown;

TEST_F(PlugInExportsThreadTest, ItDrawsAllOfItselfOrOverItsParts) {
    constexpr uint32_t kBlack = 0;
    auto* const part = AddPart<Cosmetic>(control, kCosmeticClass, 9, {0, 0, 50, 50});
    part->image = GetPanelImage(346);
    can.mode = [](PlugInInstance*, int32_t partID, uint32_t* mode) -> MgErr {
        return *mode = partID ? uint32_t{kPlugInWithPanel} : gMode, 0;
    };
    can.draw = [](PlugInInstance*, int32_t, int32_t, uint32_t, const void* value, int32_t, const Rect* place,
                  const PlugInPort* port) -> MgErr {
        EXPECT_NE(0u, port->drawable);
        // Half of the given place turns red, 50 of the control's 100 but 25 of the part's 50, so
        // the red edge tells which of them was drawn.
        Rect half = *place;
        half.right = int16_t(half.right / 2);
        DSelectNormPen(kRed, 0);
        if (value) DPaintRect(&half);
        return 0;
    };
    can.data = [](PlugInInstance*, int32_t, int32_t, int32_t, void**) -> MgErr { return 0; };
    can.displayMode = [](PlugInInstance*, int32_t partID, uint32_t* mode) -> MgErr {
        return *mode = partID ? uint32_t{kPlugInDrawsNew} : gDisplayMode, 0;
    };
    can.display = [](PlugInInstance*, int32_t partID, int32_t, uint32_t, const void*, const void* value,
                     const Rect*) -> MgErr {
        gShown += std::to_string(partID) + '=' + std::to_string(int(*static_cast<const double*>(value))) + ' ';
        return 0;
    };
    gMode = kPlugInItself | kPlugInBuffered;
    Open();
    const auto at = [&](int x) { return WindowsFixture::PixelAt(window, x, 10); };
    EXPECT_EQ(kRed, at(40));
    EXPECT_NE(kRed, at(60));
    // The part's black now covers the control's red up to 50, and the library then draws over the
    // part up to 25. That leaves red at 10 and black at 40.
    gMode = kPlugInWithPanel;
    oUpdate(control, 0);
    WindowsFixture::Pump();
    EXPECT_EQ(kRed, at(10));
    EXPECT_EQ(kBlack, at(40));

    auto* const value = static_cast<double*>(control->owner->DataPtr(control, 0));
    gShown.clear();
    // The value goes to 1, 2 and 3. In the first mode display isn't called; in the second it is
    // called for the control, giving 0=2, and in the third for the part, giving 9=3.
    for (const uint32_t mode : {kPlugInNothing, kPlugInItself, kPlugInWithPanel}) {
        gDisplayMode = mode;
        *value += 1;
        oDisplayVal(control->owner, nullptr, value, 0);
    }
    EXPECT_EQ("0=2 9=3 ", gShown);
}

struct Chosen {
    int32_t menu, item;
};
std::vector<Chosen> gChosen;
BaseMenu* gSpeeds;
int32_t gSubMenu;

TEST_F(PlugInExportsThreadTest, TheLibraryAddsToTheControlsMenuAndHearsWhatWasChosen) {
    LeaveClicksToThePanel();
    can.menu = [](PlugInInstance* instance, PlugInMenu* menu) -> uint32_t {
        // The callback has two uses: with a menu it adds items, without one it hears what was
        // chosen.
        if (!menu->menu) {
            gChosen.push_back({menu->chosenMenu, menu->chosenItem});
            return 0;
        }
        int32_t position = 0;
        const ConstPStr items[] = {(ConstPStr) "\4Slow", (ConstPStr) "\4Fast", nullptr};
        EXPECT_EQ(0, InsertPIMenuItem(menu->menu, 41, -1, (ConstPStr) "\4Grey", &position));
        EXPECT_EQ(0, DisablePIMenuItem(menu->menu, position));
        EXPECT_EQ(0, InsertPIMenuItem(menu->menu, 42, -1, (ConstPStr) "\4Turn", &position));
        EXPECT_EQ(0, InsertPIMenuItem(menu->menu, 43, -1, (ConstPStr) "\5Speed", &position));
        // This callback runs for both openings of the control's menu, while one submenu serves
        // them and is destroyed at the end of the test. InsertPIMenu gets the address of a copy,
        // so gSpeeds keeps its pointer for that.
        const MgErr made = gSpeeds ? 0 : CreatePIMenu(&gSpeeds, items, instance, &gSubMenu);
        EXPECT_EQ(0, made);
        BaseMenu* hanging = gSpeeds;
        EXPECT_EQ(0, InsertPIMenu(&hanging, menu->menu, position));
        return 0;
    };
    gChosen.clear();
    Open();
    // End goes to Speed, the last item, and Up from there to Turn. From Speed, Right opens the
    // submenu, where End reaches Fast, its second item.
    constexpr KeySym kTurn[] = {XK_End, XK_Up, XK_Return}, kFast[] = {XK_End, XK_Right, XK_End, XK_Return};
    ChooseInMenu(kTurn, 50, 50, 3);
    ASSERT_EQ(1u, gChosen.size());
    EXPECT_EQ(42, gChosen[0].item);
    ChooseInMenu(kFast, 50, 50, 3);
    ASSERT_EQ(2u, gChosen.size());
    // A choice in the submenu comes as the submenu's number and a place counted from 1, whereas
    // Turn came with the 42 that it was inserted with.
    EXPECT_EQ(std::pair(gSubMenu, 2), std::pair(gChosen[1].menu, gChosen[1].item));
    DestroyPIMenu(std::exchange(gSpeeds, nullptr));
}

std::vector<uint32_t> gPicked;
uint32_t gSince;  // when the colors were not to be seen

TEST_F(PlugInExportsThreadTest, UsersPickColorsInTheControlsMenu) {
    LeaveClicksToThePanel();
    can.menu = [](PlugInInstance* instance, PlugInMenu* menu) -> uint32_t {
        const auto pick = [](uint32_t fore, uint32_t, uint32_t flags, void*) -> int32_t {
            // Colors that aren't final yet are passed over, so one pick leaves one entry.
            if (flags & kColorFinal) gPicked.push_back(fore);
            return 8;
        };
        if (!menu->menu) return uint32_t(FinishPIGlobalColorMenu(instance, menu->chosenMenu, menu->chosenItem));
        int32_t position = 0;
        EXPECT_EQ(0, InsertPIMenuItem(menu->menu, 44, -1, (ConstPStr) "\5Color", &position));
        EXPECT_EQ(0, InsertPIGlobalColorMenu(menu->menu, position, 0, 0, kPicksForeground, pick, nullptr));
        return 0;
    };
    gPicked.clear();
    Open();
    const auto colors = [] { return static_cast<ColorPanel*>(MenuMgrGetMenu(kColorMenu)); };
    const std::function<void()> click = [&] {
        Rect r = {};
        colors()->GetItemRect(kFullSpectrum, &r);
        Click(colors()->window, r.left + 141, r.top + 12);
    };
    const std::function<void()> open = [&] {
        SendKey(XK_End);
        SendKey(XK_Right);
    };
    // The keys and the click are arranged before the menu is opened, since they have to happen
    // while it is open.
    WhileMenuIsOpen(open);
    // The event carries the address of click as a number, so click has to live until the event has
    // run.
    const auto run = [](uint64_t act, uint64_t, uint64_t, uint64_t) {
        (*reinterpret_cast<const std::function<void()>*>(act))();
    };
    const auto isTooEarly = [](uint64_t, uint64_t, uint64_t, uint64_t) {
        constexpr uint32_t kOpensOnlyMs = 300;  // as long a click doesn't choose
        const BaseMenu* const menu = MenuMgrGetMenu(kColorMenu);
        // As long as the color menu has no window, the count starts anew. If it was last missing
        // at 1000 ms, the click waits until 1300.
        if (!menu || !MenuGetWindow(menu)) gSince = MilliSecs();
        return MilliSecs() - gSince < kOpensOnlyMs;
    };
    PostUserProcEvent(run, reinterpret_cast<uint64_t>(&click), 0, 0, 0, false, isTooEarly);
    Click(window, 50, 50, 3);
    WindowsFixture::Pump();
    EXPECT_EQ(std::vector<uint32_t>{0x00DAFF}, gPicked);
}

}  // namespace
