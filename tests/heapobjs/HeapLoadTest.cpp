/*
 * Builds saved panels in memory, loads them and checks the objects that come out. HeapStream
 * writes nested elements and gives their bytes; LoadedPanel makes a VI and a heap and runs
 * LoadHeap on those bytes; the tests then find objects by the uids they wrote, and draw, move or
 * measure them. The streams include forward references, objects that contain themselves, fields of
 * the wrong type, older versions and damaged bytes. Tests that count drawing share the static list
 * in Probe and have to clear it before they draw.
 */
#include "heapobjs/HeapLoad.h"

#include <gtest/gtest.h>

#include <memory>

#include "DebugCapture.h"
#include "QXManager/Images.h"
#include "QXManager/TextRecord.h"
#include "Texts.h"
#include "heapobjs/DDO.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjMap.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/SavedText.h"
#include "saveload/HeapStream.h"
#include "saveload/LoadContext.h"
#include "vi/VIFactory.h"
#include "vi/VISettings.h"

namespace {

// The version that panels are loaded with unless a test names an older one. Some fields are read
// differently below certain versions, so the expected numbers depend on it.
constexpr uint32_t kVersion = 0x22308000;

// Tells when it is drawn. In the place of another class, as long as a test needs it.
constexpr int32_t kProbeClass = 352;
// The list of uids is static because the loader creates the objects and the test holds none of
// them. It grows with each draw and keeps the order of the calls.
struct Probe final : Cosmetic {
    void Draw(void*, int32_t) override { drawn.push_back(uid); }
    static std::vector<uint32_t> drawn;
};
std::vector<uint32_t> Probe::drawn;
// The order of the members matters: other has to fetch the class registered so far before probe
// puts Probe in its place, or the destructor would put Probe back instead of the former class.
// Declare a ProbeScope before the panel, so that the class is there when objects are created and
// is restored only after the panel is gone.
struct ProbeScope {
    ~ProbeScope() { RegisterHeapClass(other); }
    const HeapClass* const other = HeapClassById(kProbeClass);
    const HeapClassRegistration<Probe> probe{kProbeClass, "Probe", kCosmeticClass, "COSM"};
};

// The members are initialized in the order they are declared, so the VI and the heap exist before
// the constructor's body joins them and loads. A failed load is only kept in err, and the test has
// to look at it. root stays null when the loaded root is missing or is no grouper, so check it
// before use. The struct does not free the heap itself.
struct LoadedPanel {
    explicit LoadedPanel(const std::string& bytes, uint32_t version = kVersion) {
        // The version goes both into the VI's settings, before anything is loaded, and to the
        // loader itself.
        vi->Settings().savedVersion = version;
        EXPECT_EQ(0, vi->SetFPHeap(heap));
        err = LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), version, nullptr);
        BasicObject* object = HeapExtension(heap)->root;
        if (ObjIsKindOf(object, kGrouperClass)) root = static_cast<Grouper*>(object);
    }
    const std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 4);
    MgErr err;
    Grouper* root = nullptr;
};

// A part's own fields, and the beginning of a list of parts.
void Part1(HeapStream& out, int partID, std::initializer_list<int> bounds) {
    out.Int(SaveTag("partID"), partID).Shorts(SaveTag("bounds"), bounds);
}

// The extension with a grouper, which has a control with a label and a description, and a frame that the control is
// the owner of in no way.
std::string SmallPanel() {
    // The number given to Array is the count of the elements that follow, so it has to change when
    // a part is added or removed here. Tests rely on the uids: 9 is the control, 11 the frame and
    // 12 the description.
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1);
    out.Shorts(SaveTag("minPanelSize"), {40, 50}).Int(SaveTag("heapFlags"), 0x3000001);
    out.Object(SaveTag("root"), kGrouperClass, 2).Int(SaveTag("objFlags"), 5);
    out.Array(SaveTag("partsList"), 3);
    {
        out.Object(kArrayElementTag, kNumericClass, 9);
        out.Array(SaveTag("partsList"), 1).Object(kArrayElementTag, kLabelClass, 10);
        Part1(out, kLabelPart, {0, 0, 10, 30});
        out.Close(kArrayElementTag).Close(SaveTag("partsList"));
        Part1(out, 0, {0, 0, 20, 30});
        // Object 12 comes later in the stream, so this reference can't be resolved when it is
        // read. The loader has to connect it once the object exists.
        out.Reference(SaveTag("description"), 12).Int(SaveTag("typeDesc"), 3).Int(SaveTag("MouseWheelSupport"), 2);
        out.Int(999, 1);  // what a later version has added
        out.Close(kArrayElementTag);
    }
    {
        out.Object(kArrayElementTag, kCosmeticClass, 11);
        Part1(out, 7, {20, 10, 40, 60});
        out.Value(SaveTag("fgColor"), HeapStream::Number(0xFF8000)).Close(kArrayElementTag);
    }
    {
        // The description is an element of the grouper's partsList like the control and the frame,
        // which is why that list has three entries.
        out.Object(kArrayElementTag, kStringListClass, 12).Array(SaveTag("strings"), 1);
        out.Value(kArrayElementTag, "what it is for").Close(SaveTag("strings")).Close(kArrayElementTag);
    }
    out.Close(SaveTag("partsList")).Close(SaveTag("root")).Close(kRootObjectTag);
    return out.Bytes();
}

// A panel as programs have it: its controls belong to data controllers, and lie in its pane with a frame behind them.
std::string PanelWithPane() {
    // Controller 10 has control 11 with probe 12, and controller 20 has control 21 with probe 22.
    // The pane lists the controllers by reference only, front to back, with probe 30 behind them.
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 2);
    for (const int32_t uid : {10, 20}) {
        out.Object(kArrayElementTag, kFPDCOClass, uid).Object(SaveTag("ddo"), kNumericClass, uid + 1);
        // These are probes only while a ProbeScope is alive. Otherwise the class that is
        // registered under this number is created.
        out.Array(SaveTag("partsList"), 1).Object(kArrayElementTag, kProbeClass, uid + 2).Close(kArrayElementTag);
        out.Close(SaveTag("partsList")).Close(SaveTag("ddo")).Close(kArrayElementTag);
    }
    out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 3).Array(SaveTag("zPlaneList"), 5);
    out.Reference(kArrayElementTag, 20).Reference(kArrayElementTag, 10);
    out.Object(kArrayElementTag, kProbeClass, 30).Close(kArrayElementTag);
    // Following these two while drawing would never end: the pane would draw itself, or the panel
    // that draws the pane. The expected drawing order shows that they add nothing.
    out.Reference(kArrayElementTag, 3).Reference(kArrayElementTag, 2);  // itself, and what it is in
    out.Close(SaveTag("zPlaneList")).Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
    return out.Bytes();
}

// Files may have the controls in the list of their values, as above, or where they lie.
TEST(LoadDataTest, ControlsThatAreSavedInTheirPaneHaveTheirPlacesInTheProgram) {
    // Here ddoList has only references, and the controllers are written in full inside the pane,
    // so the references come before their objects.
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 2).Reference(kArrayElementTag, 20).Reference(kArrayElementTag, 10);
    out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 3);
    out.Shorts(SaveTag("bounds"), {30, 0, 100, 100}).Array(SaveTag("zPlaneList"), 2);
    for (const int32_t uid : {10, 20}) {
        out.Object(kArrayElementTag, kFPDCOClass, uid).Object(SaveTag("ddo"), kNumericClass, uid + 1);
        out.Shorts(SaveTag("bounds"), {uid, 0, uid + 10, 50}).Close(SaveTag("ddo")).Close(kArrayElementTag);
    }
    out.Close(SaveTag("zPlaneList")).Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
    const LoadedPanel panel(out.Bytes());
    ASSERT_EQ(0, panel.err);
    for (const uint32_t uid : {10, 20}) {
        const auto* const controller = static_cast<FPDCO*>(HeapUIDToObj(panel.heap, uid));
        // The index comes from ddoList, not from the order in the pane: 20 is listed first and has
        // index 0, 10 has index 1.
        EXPECT_EQ(uid == 10, controller->GetDCOIndex());
        EXPECT_EQ(3u, controller->owner->uid);
        ASSERT_TRUE(controller->ddo);
        // The pane's top of 30 is not added: the control of controller 10 keeps 10 and does not
        // become 40.
        EXPECT_EQ(int16_t(uid), static_cast<const Part*>(controller->ddo)->bounds.top) << "it counts from the pane";
    }
}

TEST(LoadDataTest, APanelDrawsWhatLiesInItsPaneFromTheBack) {
    const ProbeScope probes;
    LoadedPanel panel(PanelWithPane());
    ASSERT_EQ(0, panel.err);
    ASSERT_TRUE(ObjIsKindOf(panel.root, kFrontPanelClass));
    Probe::drawn.clear();
    panel.root->Draw(nullptr, 4);
    // The list is drawn from its end: 30 lies behind, then come controller 10 with probe 12 and
    // controller 20 with probe 22.
    EXPECT_EQ((std::vector<uint32_t>{30, 12, 22}), Probe::drawn);
    // Hiding control 11 also hides its probe 12, though the probe's own flags are unchanged.
    HeapUIDToObj(panel.heap, 11)->objFlags |= kObjHidden;
    Probe::drawn.clear();
    panel.root->Draw(nullptr, 4);
    EXPECT_EQ((std::vector<uint32_t>{30, 22}), Probe::drawn);
}

// Lines are stored with their ends; the others get them from their place. Both follow the object that shows them, and
// each has its own.
TEST(LoadDataTest, LinesKnowTheirEnds) {
    // Objects 10 and 11 store their ends, from upper right to lower left; 12 stores none. The
    // bounds reach one past the last point, so the 41 and 61 belong to ends at 40 and 60. For 12
    // the line runs at half the height, (20 + 41) / 2 = 30, from 10 to 60.
    constexpr int32_t kImageRecord = 600, kId = 0, kFirstEnd = 3, kSecondEnd = 4, kLine = 232, kLevelLine = 367;
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kGrouperClass, 2);
    out.Array(SaveTag("partsList"), 3);
    for (const int uid : {10, 11, 12}) {
        out.Object(kArrayElementTag, kCosmeticClass, uid);
        Part1(out, 0, {20, 10, 41, 61});
        out.Open(SaveTag("image"), {{kClassAttribute, kImageRecord}}).Int(kId, uid == 12 ? -kLevelLine : -kLine);
        if (uid != 12) out.Shorts(kFirstEnd, {20, 60}).Shorts(kSecondEnd, {40, 10});
        out.Close(SaveTag("image")).Close(kArrayElementTag);
    }
    out.Close(SaveTag("partsList")).Close(SaveTag("root")).Close(kRootObjectTag);
    LoadedPanel panel(out.Bytes());
    ASSERT_EQ(0, panel.err);
    const auto ends = [&](uint32_t uid) {
        Point p[2] = {};
        EXPECT_EQ(0, IProcImagePoints(static_cast<Cosmetic*>(HeapUIDToObj(panel.heap, uid))->image, p, nullptr));
        return std::vector<int>{p[0].v, p[0].h, p[1].v, p[1].h};
    };
    EXPECT_EQ((std::vector<int>{20, 60, 40, 10}), ends(10));
    EXPECT_EQ((std::vector<int>{30, 10, 30, 60}), ends(12));
    // Object 11 has the same image number and the same ends as 10. Only 10 may move, which would
    // fail if the two shared one image.
    HeapUIDToObj(panel.heap, 10)->OffsetBy({5, -3});
    EXPECT_EQ((std::vector<int>{25, 57, 45, 7}), ends(10));
    EXPECT_EQ((std::vector<int>{20, 60, 40, 10}), ends(11));
    // The right edge goes from 61 to 101, so the end at 60 goes to 100 while the one at the left
    // edge stays at 10.
    const Rect wider = {20, 10, 41, 101};
    HeapUIDToObj(panel.heap, 11)->Size(&wider, 0);
    EXPECT_EQ((std::vector<int>{20, 100, 40, 10}), ends(11));
}

TEST(LoadDataTest, APanelIsLoadedWithAllItsObjects) {
    LoadedPanel panel(SmallPanel());
    ASSERT_EQ(0, panel.err);
    const OHExtension* extension = HeapExtension(panel.heap);
    EXPECT_EQ(40, extension->minPanelSize.v);
    EXPECT_EQ(0x1000000u, panel.heap->flags);  // the others are not saved
    ASSERT_TRUE(ObjIsKindOf(panel.root, kGrouperClass));
    // The stream has 5; the 0x800 is not in it and is there after loading.
    EXPECT_EQ(0x805u, panel.root->objFlags);
    ASSERT_EQ(3, panel.root->partsList->count);

    BasicObject* control = HeapUIDToObj(panel.heap, 9);
    ASSERT_TRUE(ObjIsKindOf(control, kNumericClass));
    EXPECT_EQ(panel.root, control->owner);
    EXPECT_EQ(3u, control->TypeDescIndex());
    EXPECT_EQ(2, static_cast<DDO*>(control)->mouseWheelSupport);
    LongText text;
    EXPECT_EQ(0, CLStrObjGetString(control->GetDescription(), 0, text.Var()));
    EXPECT_EQ("what it is for", text.Str());
    Rect r = {};
    EXPECT_TRUE(control->GetLabelRect(&r));
    EXPECT_EQ(30, r.right);

    const Part* frame = FindPart(panel.root, 7);
    ASSERT_NE(nullptr, frame);
    EXPECT_EQ(0xFF8000u, static_cast<const Cosmetic*>(frame)->fgColor);
    EXPECT_EQ(60, frame->bounds.right);
}

TEST(LoadDataTest, ABadFieldCostsNoMoreThanItself) {
    HeapStream out;
    // The root object is a grouper here, without an extension around it. The loader takes this
    // form too, and the grouper is still found as the root of the heap's extension.
    out.Object(kRootObjectTag, kGrouperClass, 1).Array(SaveTag("partsList"), 3);
    out.Object(kArrayElementTag, kCosmeticClass, 2).Int(SaveTag("partID"), 5);
    out.Value(SaveTag("bounds"), "bad").Int(SaveTag("partOrder"), 1).Close(kArrayElementTag);
    out.Object(kArrayElementTag, 2, 3).Int(SaveTag("partID"), 5).Close(kArrayElementTag);  // no such class
    out.Object(kArrayElementTag, kCosmeticClass, 4).Int(SaveTag("partID"), 6).Close(kArrayElementTag);
    out.Close(SaveTag("partsList")).Close(kRootObjectTag);
    DebugCapture messages;
    LoadedPanel panel(out.Bytes());
    ASSERT_EQ(0, panel.err);
    // Finding part 5 with order 1 shows that partOrder was read although it follows the bad
    // bounds.
    EXPECT_NE(nullptr, FindPart(panel.root, 5, 1));
    // An object of an unknown class leaves an empty place in the list, so the later parts keep
    // their index. Code that walks partsList has to expect null.
    EXPECT_EQ(nullptr, panel.root->partsList->At(1));
    EXPECT_NE(nullptr, FindPart(panel.root, 6));
    EXPECT_TRUE(messages.Has(kDPrintf, "LoadObjectData error 5, UID 2, tag 'bounds' (14), dpid 9"));
}

TEST(LoadDataTest, ReferencesToObjectsThatAreNotThereStayEmpty) {
    HeapStream out;
    out.Object(kRootObjectTag, kDDOClass, 1).Reference(SaveTag("description"), 77);
    // The first part is the object itself and the second does not exist. The self reference is
    // kept in the list, so drawing and moving have to guard against it.
    out.Array(SaveTag("partsList"), 2).Reference(kArrayElementTag, 1).Reference(kArrayElementTag, 78);
    out.Close(SaveTag("partsList")).Close(kRootObjectTag);
    DebugCapture messages;
    LoadedPanel panel(out.Bytes());
    ASSERT_EQ(0, panel.err);
    EXPECT_EQ(nullptr, panel.root->GetDescription());
    EXPECT_EQ(panel.root, panel.root->partsList->At(0));
    panel.root->Draw(nullptr, 4);  // a part of itself would never end
    EXPECT_EQ(0u, panel.root->OffsetBy({1, 1}));
}

// An empty stream and one without its last three bytes both end too early and give 4. Data after
// the root object, or a first element with another tag, gives 42.
TEST(LoadDataTest, RefusesStreamsThatAreNoPanel) {
    const std::string good = SmallPanel();
    const struct {
        const char* what;
        std::string bytes;
        MgErr err;
    } cases[] = {{"nothing", "", 4},
                 {"more than a panel", good + good, 42},
                 {"another element", HeapStream().Object(5, kGrouperClass, 1).Close(5).Bytes(), 42},
                 {"cut", good.substr(0, good.size() - 3), 4}};
    DebugCapture messages;
    for (const auto& c : cases) EXPECT_EQ(c.err, LoadedPanel(c.bytes).err) << c.what;
}

// Five bit patterns are applied to every byte of both panels, one change per load. A change may
// make the load fail or leave a panel that still loads; in that case it is drawn, moved, walked
// and resized. The results aren't compared: what counts is that each call returns.
TEST(LoadDataTest, DamagedPanelsDoNoHarm) {
    DebugCapture messages;
    const std::string small = SmallPanel(), whole = PanelWithPane();
    for (size_t i = 0; i < small.size() + whole.size(); i++) {
        for (const uint8_t change : {0x01, 0x08, 0x20, 0x80, 0xFF}) {
            std::string bytes = i < small.size() ? small : whole;
            char& damaged = bytes[i < small.size() ? i : i - small.size()];
            // None of the patterns is zero, so the byte always differs from the good one. bytes is
            // a fresh copy each time, so changes don't add up.
            damaged = char(uint8_t(damaged) ^ change);
            LoadedPanel panel(bytes);
            if (panel.err || !panel.root) continue;
            panel.root->Draw(nullptr, 4);
            panel.root->OffsetBy({1, 2});
            ObjTraversal walk = {ObjTraversal::kBefore,
                                 [](BasicObject*, ObjTraversal&, ObjTraversal::Options) { return 0u; }};
            oTraverse(panel.root, walk);
            panel.root->Size(nullptr, 0);
        }
        // Thousands of loads report into the same capture, so it is emptied after each byte to
        // keep it from growing.
        messages.Messages().clear();
    }
}

TEST(LoadDataTest, ADataControllerHasItsOwnControlOnly) {
    HeapStream out;
    out.Object(kRootObjectTag, kGrouperClass, 1).Array(SaveTag("partsList"), 2);
    for (const int32_t uid : {2, 4}) {
        out.Object(kArrayElementTag, kFPDCOClass, uid).Array(SaveTag("termList"), 2);
        // Both terms refer to the grouper that holds the controller. Such references are kept, and
        // termList still counts 2.
        out.Reference(kArrayElementTag, 1).Reference(kArrayElementTag, 1).Close(SaveTag("termList"));
        if (uid == 2) {
            out.Object(SaveTag("ddo"), kNumericClass, 3);
            Part1(out, 0, {1, 2, 3, 4});
            out.Close(SaveTag("ddo"));
        } else {
            // A controller that took itself for its control would ask itself for its rectangle
            // without end.
            out.Reference(SaveTag("ddo"), 4);  // itself
        }
        out.Close(kArrayElementTag);
    }
    DebugCapture messages;
    LoadedPanel panel(out.Close(SaveTag("partsList")).Close(kRootObjectTag).Bytes());
    ASSERT_EQ(0, panel.err);
    Rect r = {};
    BasicObject *good = HeapUIDToObj(panel.heap, 2), *bad = HeapUIDToObj(panel.heap, 4);
    good->GetRect(&r, 0);
    EXPECT_EQ(4, r.right);
    EXPECT_EQ(2, static_cast<FPDCO*>(good)->termList->count);
    EXPECT_EQ(1u, good->SetIndicator(true));
    EXPECT_TRUE(static_cast<FPDCO*>(good)->ddo->objFlags & kObjIndicator);
    // r still has the 4 from the good controller, so the 0 shows that the call writes an empty
    // rectangle and doesn't leave r alone.
    bad->GetRect(&r, 0);
    EXPECT_EQ(0, r.right);
}

// In the stream each rectangle counts from its owner; in memory the corners are added up. With the
// current version the control's top is 10 + 1 = 11 and its part's 11 + 5 = 16. With the older
// version the grouper's 10 is left out, which gives 1 and 1 + 5 = 6. The controller between them
// has no bounds and adds nothing.
TEST(LoadDataTest, RectanglesCountFromTheOwnersCorner) {
    HeapStream out;
    out.Object(kRootObjectTag, kGrouperClass, 1);
    Part1(out, 0, {10, 20, 100, 200});
    out.Array(SaveTag("partsList"), 1)
        .Object(kArrayElementTag, kFPDCOClass, 2)
        .Object(SaveTag("ddo"), kNumericClass, 3);
    Part1(out, 0, {1, 2, 30, 40});
    out.Array(SaveTag("partsList"), 1).Object(kArrayElementTag, kCosmeticClass, 4);
    Part1(out, 0, {5, 6, 7, 8});
    out.Close(kArrayElementTag).Close(SaveTag("partsList")).Close(SaveTag("ddo")).Close(kArrayElementTag);
    const std::string bytes = out.Close(SaveTag("partsList")).Close(kRootObjectTag).Bytes();
    const struct {
        uint32_t version;
        int control, part;
    } cases[] = {{kVersion, 11, 16}, {0x08604008, 1, 6}};
    for (const auto& c : cases) {
        LoadedPanel panel(bytes, c.version);
        EXPECT_EQ(c.control, static_cast<Part*>(HeapUIDToObj(panel.heap, 3))->bounds.top);
        EXPECT_EQ(c.part, static_cast<Part*>(HeapUIDToObj(panel.heap, 4))->bounds.top);
    }
}

TEST(LoadDataTest, TheTextOfALabel) {
    HeapStream out;
    // The fields of a saved text have small numbers as tags: 2 is the mode, 3 the text, 4 the view
    // and 6 the runs. In a run, 8 is the start, 9 the font and 10 the color. The first run leaves
    // out its start and the second its font.
    out.Open(5, {{kClassAttribute, 1}}).Int(2, 4).Value(3, "red blue").Shorts(4, {1, 2, 3, 4});
    out.Array(6, 2);
    out.Open(kArrayElementTag, {{kClassAttribute, 0}}).Int(9, 7).Value(10, HeapStream::Number(0xFF0000));
    out.Close(kArrayElementTag);
    out.Open(kArrayElementTag, {{kClassAttribute, 0}}).Int(8, 4).Value(10, HeapStream::Number(0xFF));
    out.Close(kArrayElementTag).Close(6).Close(5);
    const std::string bytes = out.Bytes();
    // Each call makes its own context and reader, so both functions read the same bytes from the
    // beginning. The reader has to enter element 5 before take can read what is in it. A failed
    // ASSERT_EQ leaves only this lambda, not the test, so record is checked again below.
    const auto read = [&bytes](const auto& take) {
        LoadContext context(bytes.data(), bytes.size());
        const std::unique_ptr<LoadFormat> reader(MakeHeapLoader(kBinary2, 0, context));
        const SLTag field[] = {{5, "field"}, kEndOfTags}, *tag;
        ASSERT_EQ(kSLDone, reader->BeginObjectInTable(field, &tag));
        HeapLoad load(*reader, nullptr, kVersion, nullptr);
        EXPECT_EQ(kSLDone, take(load));
    };
    TextRecord* record = nullptr;
    read([&record](HeapLoad& load) { return LoadTextField(load, &record); });
    ASSERT_TRUE(record);  // also without fonts: programs find controls by it
    EXPECT_EQ("red blue", StrOf(TGetText(record)));
    // The record that LoadTextField hands out belongs to the caller and has to be disposed of.
    TDispose(record);
    SavedText text;
    read([&text](HeapLoad& load) { return ReadSavedText(load, &text); });
    EXPECT_EQ("red blue", StrOf(text.text.Get()));
    EXPECT_EQ(4, text.mode);
    EXPECT_EQ(3, text.view.bottom);
    ASSERT_EQ(2u, text.runs.size());
    EXPECT_EQ(7, text.runs[0].font);
    // The second run starts at offset 4, the \"b\" of \"blue\".
    EXPECT_EQ(4, text.runs[1].start);
    EXPECT_EQ(0xFFu, text.runs[1].color);
}

// The two older versions differ by one and mark the limit: at 0x08002174 the place is read but
// type 1 becomes 3, and just below it both fields stay 0. The extension has no root object here,
// so only its own fields are looked at.
TEST(LoadDataTest, WindowPlacesOfOlderVersions) {
    const auto place = [](uint32_t version) {
        HeapStream out;
        out.Object(kRootObjectTag, kExtensionClass, 1).Int(SaveTag("pRuntimeType"), 1).Int(SaveTag("pRuntimeTop"), 9);
        LoadedPanel panel(out.Close(kRootObjectTag).Bytes(), version);
        return std::pair{int(HeapExtension(panel.heap)->pRuntimeType), int(HeapExtension(panel.heap)->pRuntimeTop)};
    };
    EXPECT_EQ(std::pair(1, 9), place(kVersion));
    EXPECT_EQ(std::pair(3, 9), place(0x08002174));
    EXPECT_EQ(std::pair(0, 0), place(0x08002173));
}

}  // namespace
