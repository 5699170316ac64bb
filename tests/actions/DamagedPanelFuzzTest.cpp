// Whatever a panel's file says, clicks on it and questions about its objects do no harm.
#include <memory>

#include "Fuzz.h"
#include "actions/MouseDispatch.h"
#include "actions/PanelClick.h"
#include "actions/Requests.h"
#include "data/StartWaveforms.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/ResizeParts.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/PanelOpening.h"
#include "protocols/ParamVectors.h"
#include "saveload/HeapStream.h"
#include "server/RequestTypes.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainer.h"
#include "undo/Transactions.h"
#include "vi/VIFactory.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/TrackingLoop.h"

namespace {

// Writes a panel with two overlapping buttons, a pane that refers to both, and three key bindings.
// Each control takes a run of uids from its own base: 10 is the FPDCO, 11 its ddo and 12 to 15 the
// parts; 20 to 25 repeat this for the second. KeysDoNoHarm picks its victims from these numbers,
// so renumbering here must be followed there.
std::string PanelOfBooleans() {
    HeapStream out;
    // The uid is passed in, as the caller keeps the numbers of a control together. Every part made
    // here gets 20 by 40, the size of the control it lies in.
    const auto part = [&](int heapClass, int uid, int id, int master, int howGrow) {
        out.Object(kArrayElementTag, heapClass, uid).Int(SaveTag("partID"), id);
        out.Int(SaveTag("masterPart"), master).Int(SaveTag("howGrow"), howGrow);
        out.Shorts(SaveTag("bounds"), {0, 0, 20, 40});
        out.Close(kArrayElementTag);
    };
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 2);
    for (const int uid : {10, 20}) {
        // A typeDesc is the place, counted from 1, of a type in the order in which Load adds them:
        // 1 is the Boolean, 2 the Int32, 3 the Int16, 4 the time stamp and 5 the pair of Booleans.
        // Changing that order changes what all these panels mean.
        out.Object(kArrayElementTag, kFPDCOClass, uid).Int(SaveTag("typeDesc"), 1);
        out.Object(SaveTag("ddo"), kBooleanClass, uid + 1).Int(SaveTag("objFlags"), uid == 10 ? 0 : 0x40000);
        out.Int(SaveTag("typeDesc"), 1).Shorts(SaveTag("bounds"), {uid, uid, uid + 20, uid + 40});
        // The count precedes the elements, so it has to be changed together with them. Here the
        // four are button, label, text and annex.
        out.Array(SaveTag("partsList"), 4);
        // The two controls differ in the class of their button part, so that both classes get
        // clicks.
        part(uid == 10 ? kMultiCosmeticClass : kBigMultiCosmeticClass, uid + 2, kButtonPart, 0, 0);
        part(kCosmeticClass, uid + 3, kLabelPart, kButtonPart, 0x1005);
        out.Object(kArrayElementTag, kMultiLabelClass, uid + 4).Int(SaveTag("partID"), kButtonTextPart);
        out.Int(SaveTag("masterPart"), kButtonPart).Int(SaveTag("howGrow"), 0x0F).Int(SaveTag("objFlags"), 0x10);
        // The texts stand one after another, each behind a byte with its length: 3 for "off", 2
        // for "on". The octal escapes end by themselves, as the letter o is no octal digit.
        out.Shorts(SaveTag("bounds"), {5, 5, 15, 35}).Value(SaveTag("buf"), "\3off\2on").Close(kArrayElementTag);
        part(kAnnexClass, uid + 5, kAnnexPart, 0, 0);
        out.Close(SaveTag("partsList")).Close(SaveTag("ddo")).Close(kArrayElementTag);
    }
    out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 3);
    out.Shorts(SaveTag("bounds"), {0, 0, 100, 100}).Shorts(SaveTag("origin"), {0, 0}).Array(SaveTag("partsList"), 1);
    part(kCosmeticClass, 4, kContentPart, 0, 0);
    out.Close(SaveTag("partsList")).Array(SaveTag("zPlaneList"), 2);
    out.Reference(kArrayElementTag, 10).Reference(kArrayElementTag, 20).Close(SaveTag("zPlaneList"));
    out.Close(SaveTag("paneHierarchy"));
    out.Object(SaveTag("keyMappingList"), KeyMapList::kClass, 5).Array(SaveTag("bindings"), 3);
    // The bindings take the keys F1, F2 and F3. The first names the ddo 11 and the other two name
    // 21, so one object has two bindings. KeysDoNoHarm sends just these three function keys by
    // name.
    for (const int i : {0, 1, 2}) {
        out.Open(kArrayElementTag, {{kClassAttribute, 700}}).Int(0, vkF1 + i).Int(1, 0).Int(2, 0);
        out.Reference(3, i ? 21 : 11).Int(4, i).Close(kArrayElementTag);
    }
    out.Close(SaveTag("bindings")).Close(SaveTag("keyMappingList"));
    out.Close(SaveTag("root")).Close(kRootObjectTag);
    return out.Bytes();
}

// A number, a ring and a time stamp with a display of its own.
std::string PanelOfNumbers() {
    HeapStream out;
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 3);
    for (const int i : {1, 2, 3}) {
        // The bases 10, 20 and 30 also serve as the top left corners. The controls thus lie at 10,
        // 20 and 30 along the diagonal on which ClicksDoNoHarm moves its pointer, and they
        // overlap.
        const int uid = 10 * i;
        static constexpr int kClasses[] = {kNumericClass, kRingClass, kTimeStampClass};
        // Uses types 2, 3 and 4 of Load, which are Int32 for the number, Int16 for the ring and
        // the time stamp for the last.
        out.Object(kArrayElementTag, kFPDCOClass, uid).Int(SaveTag("typeDesc"), i + 1);
        out.Object(SaveTag("ddo"), kClasses[i - 1], uid + 1).Int(SaveTag("typeDesc"), i + 1);
        out.Shorts(SaveTag("bounds"), {uid, uid, uid + 20, uid + 40}).Int(SaveTag("dsw"), 0x1E0);
        out.Array(SaveTag("partsList"), 4);
        for (const int id : {kIncrementPart, kDecrementPart})
            out.Object(kArrayElementTag, kCosmeticClass, uid + 1 + id)
                .Int(SaveTag("partID"), id)
                .Shorts(SaveTag("bounds"), {0, 30, 20, 40})
                .Close(kArrayElementTag);
        out.Object(kArrayElementTag, kNumericLabelClass, uid + 5).Int(SaveTag("partID"), kNumberTextPart);
        out.Value(SaveTag("format"), i == 3 ? "%<%H:%M:%S%3u>T" : "%.2f").Shorts(SaveTag("bounds"), {0, 0, 20, 30});
        out.Open(SaveTag("textRec"), {{kClassAttribute, 1}}).Int(2, 0).Value(3, "").Shorts(4, {0, 0, 20, 30});
        out.Value(5, HeapStream::Number(0xFFFFFF)).Close(SaveTag("textRec")).Close(kArrayElementTag);
        out.Object(kArrayElementTag, kMultiLabelClass, uid + 6).Int(SaveTag("partID"), kRingTextPart);
        out.Shorts(SaveTag("bounds"), {5, 5, 15, 35}).Value(SaveTag("buf"), "\3off\2on").Close(kArrayElementTag);
        out.Close(SaveTag("partsList"));
        // Limits are given for the plain number alone, and values and disabled items for the ring
        // alone. The ring has two values, 7 and 8, one for each of the texts "off" and "on".
        if (i == 1) out.Int(SaveTag("StdNumMin"), 0).Int(SaveTag("StdNumMax"), 9);
        if (i == 2) {
            out.Array(SaveTag("ringSparseValues"), 2).Int(kArrayElementTag, 7).Int(kArrayElementTag, 8);
            out.Close(SaveTag("ringSparseValues")).Array(SaveTag("ringDisabledIndicies"), 1).Int(kArrayElementTag, 1);
            out.Close(SaveTag("ringDisabledIndicies"));
        }
        out.Close(SaveTag("ddo")).Close(kArrayElementTag);
    }
    out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kPaneClass, 3);
    out.Shorts(SaveTag("bounds"), {0, 0, 100, 100}).Shorts(SaveTag("origin"), {0, 0}).Array(SaveTag("zPlaneList"), 3);
    for (const int uid : {10, 20, 30}) out.Reference(kArrayElementTag, uid);
    out.Close(SaveTag("zPlaneList")).Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
    return out.Bytes();
}

// A bar between two panes; in the first a cluster with a type definition, in the other one radio buttons.
std::string PanelOfContainers() {
    HeapStream out;
    // Parts get their uids from this counter, while containers, buttons and panes have fixed ones
    // up to 35. Starting at 100 keeps the two apart. All parts end well below 200, where
    // PropertiesOfAnyTypeDoNoHarm stops looking for objects.
    int uid = 100;
    const auto part = [&](int heapClass, int id, std::initializer_list<int> place, int flags = 0) {
        out.Object(kArrayElementTag, heapClass, uid++).Int(SaveTag("objFlags"), flags).Int(SaveTag("partID"), id);
        out.Shorts(SaveTag("bounds"), place).Close(kArrayElementTag);
    };
    // Must be called between the opening and closing of a ddoList, as it writes one whole element.
    // The button is 10 high and 20 wide, so tops of 2 and 14 leave a gap of 2 between neighbours.
    const auto button = [&](int own, int top) {
        out.Object(kArrayElementTag, kBooleanClass, own).Int(SaveTag("typeDesc"), 1);
        out.Shorts(SaveTag("bounds"), {top, 2, top + 10, 22}).Array(SaveTag("partsList"), 1);
        part(kMultiCosmeticClass, kButtonPart, {0, 0, 10, 20});
        out.Close(SaveTag("partsList")).Close(kArrayElementTag);
    };
    // Writes a pane with a 40 by 40 content, a bar 10 wide on its right and one 10 high below it,
    // which together fill 50 by 50. The objects shown are only referred to, since they are written
    // elsewhere. Each pane, also those around the radio buttons, names the cluster 11 as its
    // growObj.
    const auto pane = [&](int own, int tag, std::initializer_list<int> place, std::initializer_list<int> objects) {
        out.Object(tag, kPaneClass, own).Shorts(SaveTag("bounds"), place).Int(SaveTag("paneFlags"), 0xC52);
        out.Shorts(SaveTag("minPaneSize"), {5, 5}).Shorts(SaveTag("origin"), {0, 0}).Array(SaveTag("partsList"), 3);
        part(kCosmeticClass, kContentPart, {0, 0, 40, 40});
        part(kCosmeticClass, kVerticalBarPart, {0, 40, 40, 50});
        part(kCosmeticClass, kHorizontalBarPart, {40, 0, 50, 40});
        out.Close(SaveTag("partsList")).Array(SaveTag("zPlaneList"), int(objects.size()));
        for (const int object : objects) out.Reference(kArrayElementTag, object);
        out.Close(SaveTag("zPlaneList")).Reference(SaveTag("growObj"), 11).Close(tag);
    };
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    out.Array(SaveTag("ddoList"), 2);
    for (const int own : {10, 30}) {
        const bool isRadio = own == 30;
        // The cluster has type 5, the pair of Booleans, which fits its two elements. The radio
        // buttons have type 2, a single Int32 for both buttons.
        out.Object(kArrayElementTag, kFPDCOClass, own).Int(SaveTag("typeDesc"), isRadio ? 2 : 5);
        out.Object(SaveTag("ddo"), isRadio ? kRadioButtonsClass : kClusterClass, own + 1);
        out.Int(SaveTag("typeDesc"), isRadio ? 2 : 5).Int(SaveTag("objFlags"), isRadio ? 0x4000000 : 0x1600000);
        out.Shorts(SaveTag("bounds"), {0, 0, 40, 40}).Array(SaveTag("partsList"), 2);
        part(kCosmeticClass, kContentPart, {0, 0, 40, 40});
        part(kCosmeticClass, kFramePart, {0, 0, 40, 40});
        out.Close(SaveTag("partsList")).Array(SaveTag("ddoList"), 2);
        button(own + 2, 2);
        if (isRadio) {
            button(own + 3, 14);
        } else {
            // The second element of the cluster is wrapped: 13 is the type definition and the
            // button 14 is a part in it. Hence a click there has to find 14, one level deeper than
            // for its neighbour 12.
            out.Object(kArrayElementTag, kTypeDefClass, own + 3).Int(SaveTag("typeDesc"), 1);
            out.Shorts(SaveTag("bounds"), {14, 2, 24, 22}).Array(SaveTag("partsList"), 1);
            out.Object(kArrayElementTag, kBooleanClass, own + 4).Int(SaveTag("partID"), kTypeDefControlPart);
            out.Int(SaveTag("typeDesc"), 1).Shorts(SaveTag("bounds"), {0, 0, 10, 20}).Array(SaveTag("partsList"), 1);
            part(kMultiCosmeticClass, kButtonPart, {0, 0, 10, 20});
            out.Close(SaveTag("partsList")).Close(kArrayElementTag).Close(SaveTag("partsList"));
            out.Close(kArrayElementTag);
        }
        out.Close(SaveTag("ddoList"));
        pane(own + 5, SaveTag("paneHierarchy"), {0, 0, 50, 50}, {own + 2, own + 3});
        out.Close(SaveTag("ddo")).Close(kArrayElementTag);
    }
    out.Close(SaveTag("ddoList")).Object(SaveTag("paneHierarchy"), kSplitterClass, 3);
    // The panes and the bar share the width without overlap: 0 to 50, 50 to 54 and 54 to 104. A
    // point in the right pane is therefore 54 further right than the same point in the left one.
    out.Shorts(SaveTag("bounds"), {0, 0, 100, 104}).Array(SaveTag("partsList"), 1);
    part(kCosmeticClass, 102, {0, 50, 100, 54});
    out.Close(SaveTag("partsList"));
    pane(4, SaveTag("topOrLeft"), {0, 0, 100, 50}, {10});
    pane(5, SaveTag("botOrRight"), {0, 54, 100, 104}, {30});
    out.Int(SaveTag("splitterFlags"), 5).Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
    return out.Bytes();
}

// A 3-D picture, a place for a component, and the pane that says which terminals they are.
std::string PanelOfRareObjects() {
    HeapStream out;
    // Leaves the object open and returns the stream, so that the caller can add fields of its own.
    // The caller then has to close the array element.
    const auto part = [&out](int heapClass, int uid, int id) -> HeapStream& {
        return out.Object(kArrayElementTag, heapClass, uid).Int(SaveTag("partID"), id);
    };
    out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
    // The connector pane comes before the ddoList, so its terminals refer to 10 and 20 before
    // these objects are read. The two terminals lie side by side, each 16 wide and 32 high.
    out.Object(SaveTag("conPane"), kConnectorPaneClass, 5).Int(SaveTag("conId"), 4801);
    out.Int(SaveTag("permutation"), 5).Array(SaveTag("cons"), 2);
    for (const int i : {0, 1}) {
        out.Open(kArrayElementTag, {{kClassAttribute, 500}}).Reference(0, 10 + 10 * i).Int(1, i);
        out.Shorts(3, {0, 16 * i, 32, 16 * i + 16}).Close(kArrayElementTag);
    }
    out.Close(SaveTag("cons")).Close(SaveTag("conPane")).Array(SaveTag("ddoList"), 2);
    out.Object(kArrayElementTag, kFPDCOClass, 10).Int(SaveTag("typeDesc"), 2).Object(SaveTag("ddo"), 305, 11);
    out.Int(SaveTag("typeDesc"), 2).Shorts(SaveTag("bounds"), {0, 0, 30, 50}).Array(SaveTag("partsList"), 1);
    part(352, 12, kScenePart).Shorts(SaveTag("bounds"), {0, 0, 30, 50}).Open(SaveTag("sceneView")).Array(1, 16);
    for (int i = 0; i < 16; i++) out.Int(kArrayElementTag, i);
    out.Close(1).Open(2).Int(0, 1).Int(1, 2).Int(2, 3).Close(2).Int(3, 2).Int(4, 1).Int(5, 0x40400000);
    out.Close(SaveTag("sceneView")).Close(kArrayElementTag).Close(SaveTag("partsList")).Close(SaveTag("ddo"));
    out.Close(kArrayElementTag).Object(kArrayElementTag, kFPDCOClass, 20).Int(SaveTag("typeDesc"), 2);
    out.Object(SaveTag("ddo"), kActiveXContainerClass, 21).Int(SaveTag("typeDesc"), 2);
    out.Shorts(SaveTag("bounds"), {30, 0, 60, 50}).Open(SaveTag("embedToken"), {{kClassAttribute, 900}});
    out.Int(0, 7).Int(1, 3).Close(SaveTag("embedToken")).Value(SaveTag("streamData"), "its state");
    out.Array(SaveTag("partsList"), 1);
    part(kCosmeticClass, 22, kContentPart).Shorts(SaveTag("bounds"), {30, 0, 60, 50}).Close(kArrayElementTag);
    out.Close(SaveTag("partsList")).Close(SaveTag("ddo")).Close(kArrayElementTag).Close(SaveTag("ddoList"));
    out.Object(SaveTag("paneHierarchy"), kPaneClass, 3).Shorts(SaveTag("bounds"), {0, 0, 100, 100});
    out.Shorts(SaveTag("origin"), {0, 0}).Array(SaveTag("zPlaneList"), 2);
    for (const int uid : {10, 20}) out.Reference(kArrayElementTag, uid);
    out.Close(SaveTag("zPlaneList")).Close(SaveTag("paneHierarchy")).Close(SaveTag("root")).Close(kRootObjectTag);
    return out.Bytes();
}

// Reads and then writes each property through one PropRequest, so the write starts from whatever
// the read left there. Errors are not looked at, because BroadcastCall passes in objects of many
// classes and the whole list is put to each of them.
void AskForProperties(BasicObject* object) {
    static const TDImpPtr kColors = (MakeClusterTD() << GetUInt32TDR() << GetUInt32TDR()).Canonical();
    const struct {
        TDImpPtr type;
        std::vector<uint32_t> ids;
    } requests[] = {{GetInt32TDR(), {0x6333802}},
                    {MakeArrayTD(1, GetStringTDR()), {0x6333804}},
                    {MakeArrayTD(1, kColors), {0x6333805}},
                    {GetBooleanTDR(), {0x6333806, 0x632CC06}},
                    {GetBooleanTDR(), {0x6333807}},
                    {GetBooleanTDR(), {0x633380A}},
                    {GetInt32TDR(), {0x632CC01}},
                    {GetFloat64TDR(), {0x633B006}},
                    {GetInt32TDR(), {0x633B00E}},
                    {GetStringTDR(), {0x633B00F}},
                    {MakeArrayTD(1, GetStringTDR()), {0x633C807}},
                    {MakeArrayTD(1, GetInt32TDR()), {0x633E001}},
                    {MakeArrayTD(1, GetInt32TDR()), {0x633C808}},
                    {GetInt32TDR(), {0x6347c06}},
                    {GetBooleanTDR(), {0x6347c09}},
                    {GetInt32TDR(), {0x18166800}},
                    {kColors, {0x18166805}},
                    {GetInt32TDR(), {0x18166807}},
                    {GetInt32TDR(), {0x7A90C801}},
                    {GetInt32TDR(), {0x7A90C806}}};
    for (const auto& one : requests) {
        PropRequest request(one.type);
        request.Read(object, one.ids);
        request.Write(object, one.ids);
    }
}

// Puts one object through queries, sizing, growing, properties and finally actions. The questions
// come first because the actions need a doit path, and the method ends early where none can be
// built.
void AskAndAct(BasicObject* object) {
    Rect r = {};
    object->GetRect(&r, 0);
    ObjLocalToGlobalRect(object, &r);
    ObjIsShown(object);
    ObjOrOwnerIsGreyed(object, true);
    // The class is asked first, since an object of any class can arrive here. The sizing below is
    // guarded in the same way.
    if (object->IsKindOf(kPartClass)) GetObjCanvasColor(object, kCanvasColor);
    if (object->IsKindOf(kDDOClass)) {
        const Rect larger = {0, 0, 50, 70};
        object->Size(&larger, 0);
        // A null rectangle is tried as well, together with the number of a part that the object
        // may not have.
        object->Size(nullptr, kButtonPart);
    }
    GrowRecord grow = {};
    object->PrepareGrow(0, grow);
    AskForProperties(object);
    // The context has to exist before ObjBuildDoitPath and live until the last HeapDoit, because
    // its first step is the start of the path that each action below follows.
    NewDoEventContext context;
    if (!ObjBuildDoitPath(object)) return;
    // One record serves press, move, release and all later actions, so what one of them stores in
    // it is still there for the next.
    ActionRecord record;
    for (const int32_t what : {weMouseDown, weMouseMove, weMouseUp}) {
        record.event.what = what;
        HeapDoitEx(object->heap, context.First(), kTrackAction, record);
    }
    for (const uint32_t action : {kToggleAction, kStepUpAction, kStepDownAction})
        HeapDoit(object->heap, context.First(), action, record);
    record.event.what = weKey;
    for (const uint16_t key : {vkReturn, vkFocusForward, vkHotKeyFocus, vkFinish}) {
        record.event.input.virtualKey = key;
        HeapDoit(object->heap, context.First(), kEventAction, record);
    }
}

// Makes a VI with five types and reads the bytes into its panel heap. The types come first because
// the objects name them by number, and the heap belongs to a VI before any object is read.
// LoadHeap answers 0 for success; when it fails, the result is null and the new VI ends here, so
// callers have to check for null.
std::unique_ptr<VirtualInstrument> Load(const std::string& bytes) {
    std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    EXPECT_EQ(0, gTypeManager->NewInstrTypeRec(vi->Settings()));
    const TDImpPtr pair = (MakeClusterTD() << GetBooleanTDR() << GetBooleanTDR()).Canonical();
    for (const TDImpPtr& type : {GetBooleanTDR(), GetInt32TDR(), GetInt16TDR(), GetTimestampTDR(), pair})
        EXPECT_EQ(0, gTypeManager->AddType(vi->Settings(), type, nullptr));
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    EXPECT_EQ(0, vi->SetFPHeap(heap));
    const bool isLoaded = !LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr);
    return isLoaded ? std::move(vi) : nullptr;
}
std::unique_ptr<VirtualInstrument> LoadDamaged(const std::string& panel, FuzzRandom& random) {
    // One round in twenty gets the panel undamaged, so the working paths are run too.
    return Load(random() % 20 ? Damaged(panel, random) : panel);
}

// Damaged types may turn into those of waveforms.
class Managers {
    // Declared before the waveforms, so it is built first and destroyed last: the type manager is
    // there for as long as they are. Each test likewise makes its Managers before any VI, which
    // then goes first.
    struct Types {
        Types() { EXPECT_EQ(0, NewTypeManager()); }
        ~Types() { DisposeTypeManager(); }
    } m_types;
    StartWaveforms m_waveforms;
};

TEST(DamagedPanelFuzzTest, WithoutDamageButtonsWorkWhereverTheyLie) {
    const Managers managers;
    {
        const auto vi = Load(PanelOfContainers());
        ASSERT_NE(nullptr, vi);
        static constexpr struct {
            Point where;
            // The last two points lie at 64, which is 10 within the right pane that starts at 54.
            // The second finds 14 and not 13, the button in the type definition instead of the
            // definition itself.
            int32_t uid;
        } kButtons[] = {{{5, 10}, 12}, {{18, 10}, 14}, {{5, 64}, 32}, {{18, 64}, 33}};
        for (const auto& button : kButtons) {
            NewDoEventContext context;
            ActionRecord record;
            BasicObject* const root = HeapExtension(vi->GetFPHeap())->root;
            EXPECT_EQ(kTrackAction, root->Mouse({kPressTool, button.where, 0}, context.First(), record)) << button.uid;
            // Mouse leaves the path to what was hit in the steps of the context. Following it
            // until the next step is missing or has no kind gives the innermost object, which is
            // the button part; its owner is the button.
            DoitStep last = context.First();
            while (last.Peek() && last.Peek()->kind) last = last.Peek();
            ASSERT_NE(nullptr, last->object->owner);
            EXPECT_EQ(button.uid, int32_t(last->object->owner->uid));
        }
    }
}

// As a control's library may have it, while it is asked what the mouse hits. In the place of buttons.
struct ClosesItsPanel final : DDO {
    uint32_t Mouse(const ToolRecord& tool, DoitStep, ActionRecord&) override {
        // This may take away the object whose method is running, so nothing after it touches a
        // member. The constant 0 then claims that nothing was hit, and the caller has to notice by
        // itself that the panel has gone.
        if (DPtInRect(PackPoint(tool.where), &bounds)) HeapGetVI(heap)->SetFPHeap(nullptr);
        return 0;
    }
};
TEST(PanelUnderTheMouseTest, ItMayGoBeforeAnyAnswer) {
    const Managers managers;
    // Kept so that the real class can be registered again at the end. Other tests in the same
    // process load buttons under this id.
    const HeapClass* const buttons = HeapClassById(kBooleanClass);
    {
        const HeapClassRegistration<ClosesItsPanel> others(kBooleanClass, "ClosesItsPanel", kDDOClass, "DDO ");
        for (const Point where : {Point{5, 10}, {18, 10}, {5, 64}, {18, 64}}) {
            for (const int32_t what : {weMouseMove, weMouseDown, wePopupClick, weMouseWheel}) {
                // Each hit uses up its panel, so every pair of point and event needs a fresh one.
                // The points are those of the four buttons in PanelOfContainers.
                const auto vi = Load(PanelOfContainers());
                ASSERT_NE(nullptr, vi);
                WEvent event = {};
                event.what = what;
                event.input.where = where;
                DoMouse(&event, vi->GetFPHeap(), false);
                EXPECT_EQ(nullptr, vi->GetFPHeap()) << where.v << ' ' << where.h;
            }
        }
    }
    // Comes after the block, when the temporary registration has already ended and can no longer
    // undo this one.
    RegisterHeapClass(buttons);
}

TEST(DamagedPanelFuzzTest, ClicksDoNoHarm) {
    const Managers managers;
    const std::string panels[] = {PanelOfBooleans(), PanelOfNumbers(), PanelOfRareObjects(), PanelOfContainers()};
    int32_t acted = 0;
    Fuzz(5000, [&](FuzzRandom& random) {
        // Values 0 to 12 divided by 4 give each of the first three panels four chances in thirteen
        // and the containers one.
        const auto vi = LoadDamaged(panels[random() % 13 / 4], random);
        if (!vi) return;
        ObjectHeap* const heap = vi->GetFPHeap();
        for (const int32_t what : {weMouseMove, weMouseDown, wePopupClick, weMouseWheel}) {
            // Five points on the diagonal, from 0 to 48, with four kinds of event make twenty
            // mouse events for each panel before its objects are asked one by one.
            for (int16_t at = 0; at < 60; at += 12) {
                WEvent event = {};
                event.what = what;
                event.input.where = {at, at};
                acted += DoMouse(&event, heap, false) == kTrackAction;
            }
        }
        BroadcastCall(heap, AskAndAct);
    });
    // Without this the test would also pass if damage made every panel fail to load or ignore the
    // mouse.
    EXPECT_GT(acted, 1000) << "most panels still answer";
}

// Programs elsewhere may ask for any property, with any type where no class tells one.
TEST(DamagedPanelFuzzTest, PropertiesOfAnyTypeDoNoHarm) {
    const Managers managers;
    const std::string panels[] = {PanelOfBooleans(), PanelOfNumbers(), PanelOfRareObjects(), PanelOfContainers()};
    const TDImpPtr pair = (MakeClusterTD() << GetStringTDR() << GetStringTDR()).Canonical();
    const TDImpPtr types[] = {GetBooleanTDR(),
                              GetInt32TDR(),
                              GetInt8TDR(),
                              GetFloat64TDR(),
                              GetStringTDR(),
                              GetPathTDR(),
                              GetVariantTDR(),
                              pair,
                              GetVoidTDR(),
                              MakeArrayTD(1, GetStringTDR()),
                              MakeArrayTD(1, GetInt8TDR()),
                              MakeArrayTD(2, GetInt32TDR()),
                              MakeArrayTD(1, pair)};
    // A random offset of 0 to 69 is added to one of these, so ids that no class knows are asked
    // for too.
    constexpr uint32_t kFirstIds[] = {0x6327800,  0x632A800,  0x632B3FF,  0x632B411,  0x632C000, 0x632CC00,
                                      0x632D800,  0x632E400,  0x632F000,  0x6332000,  0x6332C00, 0x6333801,
                                      0x6336800,  0x6337401,  0x633A400,  0x633B000,  0x633C800, 0x6347C01,
                                      0x18166800, 0x7A90C800, 0x57EC2C00, 0x239A8400, 0x50F27400};
    int32_t answered = 0;
    Fuzz(300, [&](FuzzRandom& random) {
        const auto vi = Load(panels[random() % 4]);
        if (!vi) return;
        // Uids are kept instead of pointers, since a request may remove objects. Each one is
        // looked up again before use and skipped if it has gone.
        std::vector<uint32_t> all;
        for (uint32_t uid = 1; uid < 200; uid++)
            if (HeapUIDToObj(vi->GetFPHeap(), uid)) all.push_back(uid);
        for (int32_t i = 0; i < 300; i++) {
            BasicObject* const object = HeapUIDToObj(vi->GetFPHeap(), all[random() % all.size()]);
            if (!object) continue;
            const uint32_t id = kFirstIds[random() % std::size(kFirstIds)] + random() % 70;
            const TDImpPtr wanted = QXObjClassPropertyTD(GetQXObjClass(object, 0, false), id);
            const TDImpPtr& type = types[random() % std::size(types)];
            // Where the class tells a type for the property, only a type that can serve as it is
            // passed on. Where it tells none, any type goes through.
            if (wanted && !ServesAs(type, wanted)) continue;
            PropRequest request(type);
            random() % 2 ? request.Read(object, {id}) : request.Write(object, {id});
            answered += !request.error;
        }
    });
    EXPECT_GT(answered, 1000);
}

TEST(DamagedPanelFuzzTest, KeysDoNoHarm) {
    const Managers managers;
    const std::string panels[] = {PanelOfBooleans(), PanelOfNumbers(), PanelOfContainers()};
    int32_t handled = 0;
    Fuzz(3000, [&](FuzzRandom& random) {
        // The buttons and the numbers get four rounds in nine each, the containers one.
        const uint32_t which = random() % 9 / 4;
        const auto vi = LoadDamaged(panels[which], random);
        if (!vi) return;
        ObjectHeap* const heap = vi->GetFPHeap();
        constexpr uint16_t kKeys[] = {vkFocusForward, vkFocusBackward, vkAscii, vkAscii, vkF1,        vkF2,
                                      vkF3,           vkReturn,        vkEnter, vkCopy,  vkFocusInto, vkFocusOutOf,
                                      vkHotKeyFocus};
        for (int32_t i = 0; i < 12; i++) {
            WEvent event = {};
            event.what = random() % 8 ? weKey : weKeyRepeat;
            // Seven times in eight the key is one from the list, where vkAscii stands twice to
            // come up twice as often. Otherwise it is any code from 0 to 79.
            event.input.virtualKey = random() % 8 ? kKeys[random() % std::size(kKeys)] : uint16_t(random() % 80);
            event.input.character = random() % 2 ? ' ' : '\t';
            // Three keys in four come without modifiers; the rest get a random mix of the lowest
            // six bits.
            event.input.modifiers = random() % 4 ? 0 : random() % 64;
            handled += HandlePanelKey(event, heap);
            // Only the panel of buttons loses objects, about once in sixteen keys. The uids tried
            // are 10 to 25, which covers both controls with their parts; those that name nothing
            // are skipped.
            if (which || random() % 16) continue;
            BasicObject* const victim = HeapUIDToObj(heap, 10 + random() % 16);
            if (!victim) continue;
            // The victim is first taken out of its owner, either from the ddo field or from the
            // partsList. If neither holds it, it stays, because disposing of it would leave the
            // owner with a dead pointer.
            if (ObjIsKindOf(victim->owner, kFPDCOClass))
                static_cast<FPDCO*>(victim->owner)->ddo = nullptr;
            else if (!ObjIsKindOf(victim->owner, kGrouperClass) || !static_cast<Grouper*>(victim->owner)->partsList ||
                     !ObjListRemove(static_cast<Grouper*>(victim->owner)->partsList, victim))
                continue;
            victim->DisposeAll();
            victim->DisposeFieldData();
            DisposeObject(victim);
            break;  // the others may still name it
        }
        // Ends an edit that the keys may have begun while the heap still exists, also after an
        // object was removed in the middle of it.
        FinishKeyFocusEdit(heap);
    });
    EXPECT_GT(handled, 1000) << "most panels still answer";
}

struct DamagedWindowFuzzTest : WindowsFixture {};

TEST_F(DamagedWindowFuzzTest, TheyShowAndTakeClicksInTheirWindows) {
    const Managers managers;
    ASSERT_TRUE(WStartUserInterface());
    const std::string panels[] = {PanelOfBooleans(), PanelOfRareObjects(), PanelOfContainers()};
    Fuzz(60, [&](FuzzRandom& random) {
        const auto vi = LoadDamaged(panels[random() % 3], random);
        if (!vi || !OpenFrontPanel(vi.get(), true)) return;
        const WindHandle window = HeapGetWindow(vi->GetFPHeap());
        Pump();
        // Clicks at 5, 15 and so on to 55 along the diagonal, with the window's events handled
        // before and after.
        for (int at = 5; at < 60; at += 10) Click(window, at, at, 1 + random() % 3);
        Pump();
        BroadcastCall(vi->GetFPHeap(), [](BasicObject* object) { oUpdate(object, 2); });
        Pump();
    });
}

// Programs may close a panel, unload it or end its VI at any moment, also while the mouse is held on it.
TEST_F(DamagedWindowFuzzTest, TheyMayGoUnderTheMouse) {
    const Managers managers;
    ASSERT_TRUE(WStartUserInterface());
    const std::string panels[] = {PanelOfBooleans(), PanelOfContainers()};
    // Static so that the lambda below can reach it without a capture: the posted event carries
    // plain numbers only, and the VI may have to be ended from within it.
    static std::unique_ptr<VirtualInstrument> vi;
    const auto end = [](uint64_t way, uint64_t, uint64_t, uint64_t) {
        // The event can arrive when the VI or its panel is already gone, and then there is nothing
        // to end.
        if (!vi || !vi->GetFPHeap()) return;
        if (way == 0) ClosePanel(vi->GetFPHeap());
        if (way == 1) vi->SetFPHeap(nullptr);
        if (way == 2) vi.reset();
    };
    Fuzz(60, [&](FuzzRandom& random) {
        // The VI of the round before lives until the new one is loaded and is destroyed by this
        // assignment.
        vi = LoadDamaged(panels[random() % 2], random);
        if (!vi || !OpenFrontPanel(vi.get(), true)) return;
        const WindHandle window = HeapGetWindow(vi->GetFPHeap());
        Pump();
        const uint32_t last = random() % 4;
        for (uint32_t step = 0; step <= last; step++) {
            const int at = 5 + int(random() % 50);
            SendButton(window, ButtonPress, at, at);
            // Posted behind the last press and ahead of any release, so that the panel goes while
            // the button is held. One to four presses are made, and the earlier ones are always
            // released.
            if (step == last) PostUserProcEvent(end, random() % 3, 0, 0, 0);
            // The last press is released only half the time. Tracking has to end even if no
            // release ever follows.
            if (step < last || random() % 2) SendButton(window, ButtonRelease, at, at);
            if (step == last || random() % 2) Pump();
        }
        EXPECT_FALSE(WIsTracking());
        // If the VI has survived, the interrupted tracking must not have left a transaction open
        // on it.
        EXPECT_TRUE(!vi || !(vi->flags3 & vi3InTransaction));
    });
    // A static would otherwise live until the program exits, long after the managers of this test
    // are gone.
    vi.reset();
}

}  // namespace
