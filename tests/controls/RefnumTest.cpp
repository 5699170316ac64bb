/*
 * Builds refnums, names of instruments, variants, check boxes and waveforms on a panel and checks
 * how they behave. A typical test adds a control and its parts to the fixture's panel, calls Open,
 * and then clicks, types, pastes, or sends property and method requests. It reads the outcome from
 * the control's data, its type or the text it shows. Parts go in before Open, and services that
 * references or types need are acquired before the calls that use them. The waveform tests run in
 * a fixture of their own, which sets up the measurement classes around the panel.
 */
#include "controls/Refnum.h"

#include "controls/Boolean.h"
#include "controls/ClassObject.h"
#include "controls/CtlRefs.h"
#include "controls/DataClipboard.h"
#include "controls/IOName.h"
#include "controls/MeasureData.h"
#include "controls/Numeric.h"
#include "controls/String.h"
#include "controls/Ternary.h"
#include "controls/VariantControl.h"
#include "data/MeasurementData.h"
#include "execsupp/RefObjList.h"
#include "heapobjs/Above.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PropCallHelper.h"
#include "mgcore/ServiceRegistry.h"
#include "objmgr/ObjectManager.h"
#include "panel/KeyMap.h"
#include "panel/PanelOfVI.h"
#include "panel/TextOnPanel.h"
#include "qxrt/Variant.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainerRefnum.h"
#include "tdcore/TDIVIOMId.h"
#include "tdcore/TDMeasureData.h"
#include "tdcore/TDMeasureDataImp.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDUtility.h"
#include "tdcore/TDVariant.h"
#include "tdcore/Values.h"
#include "typedesc/ObjectClasses.h"
#include "typedesc/Table.h"
#include "windows/Input.h"
#include "windows/Selections.h"

namespace {

class RefnumThreadTest : public TextOnPanelTest {};

TEST_F(RefnumThreadTest, ItOwnsTheControlThatShowsItsType) {
    auto* const refnum = AddControl<StdRefNum>(panel, kRefNumClass, MakeQXObjRefnumTD().Canonical(), {0, 0, 40, 60});
    AddPart<Cosmetic>(refnum, kCosmeticClass, kContentPart, {10, 10, 30, 50});
    // The contained control is linked from both sides: its owner names the refnum, and the
    // refnum's ddo names it. ContainedControl needs both links, since clearing the owner at the
    // end yields null although ddo still points there.
    auto* const its = static_cast<StdNumeric*>(NewObject(panel->heap, 0, kNumericClass));
    its->owner = refnum;
    its->bounds = {12, 12, 28, 48};
    refnum->ddo = its;
    Open();
    EXPECT_EQ(its, refnum->ContainedControl());
    // The inner control depicts a type and has no value, so the refnum answers with null where a
    // container with data would give an address.
    EXPECT_EQ(nullptr, refnum->DataPtr(its, 0));
    // Moving the refnum has to carry the inner control along: its top goes from 12 to 12 + 5 = 17.
    EXPECT_EQ(0u, refnum->OffsetBy({5, 5}));
    EXPECT_EQ(17, its->bounds.top);
    its->owner = nullptr;  // as in a damaged file
    EXPECT_EQ(nullptr, refnum->ContainedControl());
}

TEST_F(RefnumThreadTest, ItShowsAnIconInPlaceOfItsType) {
    auto* const refnum = AddControl<StdRefNum>(panel, kRefNumClass, MakeQXObjRefnumTD().Canonical(), {0, 0, 40, 60});
    // Asked while ddo is still unset, so there is no inner control to exchange for an icon.
    EXPECT_EQ(1u, ToggleCtlRefStyle(refnum)) << "it has none";
    AddPart<Cosmetic>(refnum, kCosmeticClass, kContentPart, {5, 5, 35, 55});
    Part* const frame = AddPart<Cosmetic>(refnum, kCosmeticClass, kFramePart, {0, 0, 40, 60});
    auto* const its = static_cast<StdNumeric*>(NewObject(panel->heap, 0, kNumericClass));
    its->owner = refnum;
    // 80 high and 100 wide, larger than the refnum, so the frame must visibly grow around it.
    its->bounds = {5, 5, 85, 105};
    refnum->ddo = its;
    // The first toggle fits the frame to the type. The content lies 5 inside the frame on every
    // side, so the frame becomes 80 + 10 = 90 high and 100 + 10 = 110 wide. The second gives the
    // icon's 48 by 76, and the third must come back to 90 by 110, which shows that margins don't
    // add up from one toggle to the next.
    for (const bool isIcon : {false, true, false}) {
        EXPECT_FALSE(ToggleCtlRefStyle(refnum) & kReplyFailed);
        EXPECT_EQ(isIcon ? 48 : 90, RectHeight(&frame->bounds));
        EXPECT_EQ(isIcon ? 76 : 110, RectWidth(&frame->bounds));
    }
}

TEST_F(RefnumThreadTest, ReferencesToControlsTellTheTypeOfItsValue) {
    // The type table, the object info and the object manager are ready before a class id is
    // requested. The end of the test gives them back in the opposite order, the table last as it
    // leaves scope.
    const OpenTable table;
    GetObjInfoTableIdx();
    ASSERT_EQ(0, GetObjMgrService()->Acquire());
    // Null can mean that the control has no class id or that its id carries no element type. Where
    // the difference matters, as for the text below, the id is checked on its own first.
    const auto elementOf = [](BasicObject* control) -> TDImpPtr {
        const TDOMIdImpPtr id = GetCtlRefClassId(control);
        // The cast is unchecked and relies on the id of a control being one of a container.
        return id ? static_cast<const TDContainerOMIdBaseImp*>(id.Get())->GetElementTD() : TDImpPtr();
    };
    auto* const number = AddControl<StdNumeric>(panel, kNumericClass, GetInt16TDR(), {});
    EXPECT_EQ(kTCInt16, elementOf(number).TypeCode());
    auto* const text = AddControl<DDO>(panel, kStringClass, GetStringTDR(), {});
    EXPECT_TRUE(GetCtlRefClassId(text));
    EXPECT_FALSE(elementOf(text)) << "there is but one type of texts";
    auto* const button = AddControl<DDO>(panel, kBooleanClass, GetBooleanTDR(), {});
    EXPECT_EQ(kTCBoolean, elementOf(button).TypeCode());
    // The same button is asked twice: once it latches, its reference no longer tells a value type,
    // though nothing else about it has changed.
    button->objFlags |= StdBool::kLatches;
    EXPECT_FALSE(elementOf(button));
    auto* const cluster = AddControl<StdCluster>(panel, kClusterClass, GetEmptyClusterTDR(), {});
    EXPECT_TRUE(IsStrictCtlObject(cluster)) << "without elements";
    EXPECT_FALSE(IsStrictCtlObject(number));
    EXPECT_EQ(0, GetObjMgrService()->Release());
    DisposeObjInfoTableIdx();
}

// Names of instruments are text, whatever lists there are.
TEST_F(RefnumThreadTest, ANameOfAnInstrumentIsTyped) {
    auto* const name = AddControl<StdTag>(panel, kTagClass, GetTagTDR(), {0, 0, 20, 100});
    AddText(name, kTextPart, {0, 0, 20, 100});
    Open();
    // Clicks are given as x, y, while rectangles are top, left, bottom, right. So 50, 10 is the
    // middle of a field 20 high and 100 wide.
    ClickAt(50, 10);
    Type("dev1");
    Key(XK_KP_Enter);
    EXPECT_EQ("dev1", TextIn(name));

    CopyTextToClipboard("dev2");  // as another program does
    // Pasting replaces the whole name: "dev1" is gone afterwards, not extended.
    EXPECT_TRUE(CanPasteDataInto(name));
    PasteDataInto(name);
    EXPECT_EQ("dev2", TextIn(name));

    Part* const button = AddPart<Cosmetic>(name, kCosmeticClass, kDropDownPart, {0, 80, 20, 100});
    // An indicator and then a control again: the drop-down button has to be back at the end,
    // whatever happened to it in between.
    for (const bool indicator : {true, false}) name->SetIndicator(indicator);
    EXPECT_FALSE(button->IsHidden());
}

TEST_F(RefnumThreadTest, ProgramsSayWhichInstrumentsItNames) {
    constexpr uint32_t kSetClassOfSession = 0x6354B000, kSetClassOfDriver = 0x667CB800;
    RegisterRefnumFactories();
    const TDImpPtr before = MakeCanonicalRefnumTD(MakeCanonicalIOOMId(kRefnumVisa, "Instr"));
    auto* const refnum = AddControl<StdRefNum>(panel, kRefNumClass, before, {0, 0, 40, 60});
    auto* const name = AddPart<StdTag>(refnum, kTagClass, kRefnumNamePart, {0, 0, 20, 60});
    name->tagType = kTagVISA;
    AddText(name, kTextPart, {0, 0, 20, 60});
    Open();
    // The class name travels as the second argument, with the first slot left empty. The result is
    // the error of the call, 0 on success.
    const auto set = [&](BasicObject* object, uint32_t method, const std::string& className) {
        QXLocalValue text(GetStringTDR());
        text.SetString(className);
        return CallMethod(object, method, {{}, text});
    };
    // Reads the name from the refnum's current type at every call, so it shows what a method did
    // to the type itself.
    const auto className = [&] { return std::string(IOClassName(GetOMIdPtr(ObjGetTDR(refnum)))); };
    EXPECT_EQ(0, set(refnum, kSetClassOfSession, "Serial Instr"));
    EXPECT_EQ("Serial Instr", className());
    // Sent to the name part, not to the refnum, yet it is the refnum's type that has to change.
    EXPECT_EQ(0, set(name, 0x43106C00, "GPIB Instr")) << "its second id";
    EXPECT_EQ("GPIB Instr", className());
    // A class of drivers doesn't suit a refnum that was made for VISA, so the call has to fail.
    // Which error it gives is left open.
    EXPECT_NE(0, set(refnum, kSetClassOfDriver, "zdScope"));
    EXPECT_EQ(kErrBadArg, set(refnum, kSetClassOfSession, std::string(254, 'x')));
    // While the instrument runs, its types are fixed and the call is refused with 1073. The class
    // is still "GPIB Instr" afterwards, so none of the three failed calls left a trace.
    vi->Execution().SetVIRunning();
    EXPECT_EQ(1073, set(refnum, kSetClassOfSession, "Instr"));
    vi->Execution().SetVIIdle();
    EXPECT_EQ("GPIB Instr", className());

    // The properties below are requested with the list of object references in place; it is
    // released at the end of the test.
    ASSERT_EQ(0, GetRefObjListService()->Acquire());
    constexpr uint32_t kName = 0x634640E, kSignalName = 0x6346411;
    // Either id writes the same name. Reading goes through kName in both passes, so the second
    // pass shows that kSignalName reached the text that kName reads.
    for (const uint32_t id : {kName, kSignalName}) {
        const std::string wanted = id == kName ? "COM5" : "task";
        PropRequest text(GetStringTDR()), same(GetStringTDR());
        text.value.SetString(wanted);
        text.Write(refnum, {id});
        EXPECT_EQ(0, text.error);
        same.Read(refnum, {kName});
        std::string read;
        same.value.GetString(&read);
        EXPECT_EQ(wanted, read);
    }
    // Filled in by hand as if the item had just been chosen in the menu. The menu is that of the
    // name part, but the value that must become empty is the refnum's.
    ActionRecord menu;
    menu.heap = name->heap;
    menu.popUp.phase = kItemChosen;
    menu.popUp.section = -1;
    menu.popUp.itemID = kReinitializeItem;
    oInternalPopUp(name, menu);
    PropRequest text(GetStringTDR());
    text.Read(refnum, {kName});
    std::string read;
    text.value.GetString(&read);
    EXPECT_EQ("", read) << "the menu is for the refnum";

    // The name is empty after the menu's item, so a new one is written first. Otherwise the check
    // for an empty name would hold even if the keys did nothing.
    text.value.SetString("task");
    text.Write(refnum, {kName});
    ClickAt(30, 10);
    // INT_MAX as the end takes in the text whatever its length. Backspace then empties it and
    // Enter hands the empty name over to the value.
    SelectTextRange(EditedLabel(panel->heap), 0, INT_MAX);
    Key(XK_BackSpace);
    Key(XK_KP_Enter);
    text.Read(refnum, {kName});
    text.value.GetString(&read);
    EXPECT_EQ("", read) << "its user has deleted the name";

    CopyTextToClipboard("COM6");
    // The refnum itself is the target here, and it passes the text on to its name.
    EXPECT_TRUE(CanPasteDataInto(refnum));
    PasteDataInto(refnum);
    text.Read(refnum, {kName});
    text.value.GetString(&read);
    EXPECT_EQ("COM6", read);
    GetRefObjListService()->Release();
}

// Their parts would take the keys.
TEST_F(RefnumThreadTest, TabPassesOverNamesAndWaveformsThatSkipIt) {
    constexpr uint32_t kSkipsTab = 0x6332021;
    constexpr Rect kPlaces[] = {{0, 0, 20, 100}, {30, 0, 50, 100}, {60, 0, 80, 100}, {90, 0, 110, 100}};
    // The panel's types refer to this table, but the instrument belongs to the fixture and would
    // outlive a local. That is why vi is reset as the last step, while the table still exists.
    const OpenTable types;
    const auto addText = [&](const Rect& place) {
        auto* const text = AddControl<StdString>(panel, kStringClass, GetStringTDR(), place);
        AddText(text, kTextPart, place);
        return text;
    };
    StdString* const first = addText(kPlaces[0]);
    auto* const refnum = AddControl<StdRefNum>(
        panel, kRefNumClass, MakeCanonicalRefnumTD(MakeCanonicalIOOMId(kRefnumVisa, "Instr")), kPlaces[1]);
    // The name takes up the refnum's whole place, as the cluster does with the waveform below. The
    // focus therefore lands on these parts and not on the controls that own them.
    auto* const name = AddPart<StdTag>(refnum, kTagClass, kRefnumNamePart, kPlaces[1]);
    AddText(name, kTextPart, kPlaces[1]);
    auto* const waveform = AddControl<StdMeasureData>(panel, kMeasurementClass, MakeFloat64WaveformTD(), kPlaces[2]);
    auto* const fields = AddPart<StdCluster>(waveform, kClusterClass, kWrappedValuePart, kPlaces[2]);
    // The cluster uses the waveform's own type, so it stands for the same value.
    fields->typeDesc = waveform->typeDesc;
    StdString* const last = addText(kPlaces[3]);
    Open();
    // The click puts the focus into the first text, from where Tab goes on. Each stop is checked
    // before the key is sent, so one more Tab follows the last stop; the click of the next round
    // makes up for it.
    const auto expectWay = [&](const std::vector<BasicObject*>& way) {
        ClickAt(50, 10);
        for (BasicObject* const next : way) {
            EXPECT_EQ(next, HeapExtension(panel->heap)->keyFocus);
            Key(XK_Tab);
        }
    };
    expectWay({first, name, fields, last});
    // The property is set on the owning controls, while the focus would go to their parts. The
    // parts have to heed their owner's flag.
    for (BasicObject* const control : {static_cast<BasicObject*>(refnum), static_cast<BasicObject*>(waveform)}) {
        PropRequest skips(GetBooleanTDR());
        *static_cast<uint8_t*>(skips.value.data) = true;
        skips.Write(control, {kSkipsTab});
        EXPECT_EQ(0, skips.error);
    }
    // With both skipped, Tab goes from the first text to the last and then round to the first
    // again.
    expectWay({first, last, first});
    vi.reset();  // before its types
}

TEST_F(RefnumThreadTest, ValuesOfADriversClassThatProgramsSetCanBeSaved) {
    constexpr uint32_t kSetClassOfDriver = 0x667CB800;
    const StartTypes types;
    const TDImpPtr before = MakeCanonicalRefnumTD(MakeCanonicalIVIOMId("IviScope"));
    auto* const refnum = AddControl<StdRefNum>(panel, kRefNumClass, before, {0, 0, 40, 60});
    QXLocalValue text(GetStringTDR());
    text.SetString("IviDmm");
    EXPECT_EQ(0, CallMethod(refnum, kSetClassOfDriver, {{}, text}));
    // The type goes out to its saved form and is read again, so the class set by the method must
    // be part of what is saved, not just of what is in memory.
    const TDImpPtr read = LoadType(SavedType(ObjGetTDR(refnum)));
    ASSERT_TRUE(read) << "a variant has its type with it";
    EXPECT_STREQ("IviDmm", IOClassName(GetOMIdPtr(read)));
}

TEST_F(RefnumThreadTest, AVariantShowsAsTextThatNobodyChanges) {
    auto* const variant = AddControl<StdQxVariant>(panel, kVariantClass, MakeVariantTD().Canonical(), {0, 0, 60, 180});
    variant->objFlags |= StdQxVariant::kShowsType | StdQxVariant::kShowsData;
    Label* const text = AddText(variant, kTextPart, {0, 0, 60, 180});
    // The control's data is a pointer to a variant, so the contents are set through its address.
    // This happens before Open, so the text has something to show.
    auto* const value = static_cast<QxVariant**>(variant->owner->DataPtr(variant, 0));
    const int32_t number = 1234;
    ASSERT_EQ(0, QxVariantSetContents(value, &number, &GetInt32TDR()));
    Open();
    // The text also holds the type, so the test looks for the digits within it and keeps the whole
    // as the reference for the end.
    const std::string shown = StrOf(text->GetText());
    EXPECT_NE(std::string::npos, shown.find("1234")) << shown;
    ClickAt(50, 10);
    Type("x");
    Key(XK_Home);
    Key(XK_End, ShiftMask);
    Key(XK_KP_Begin);  // clears what is selected elsewhere
    EXPECT_EQ(shown, StrOf(text->GetText()));
}

// A click goes on from off to on, to neither, and to off again.
TEST_F(RefnumThreadTest, AThreeStateCheckBox) {
    auto* const box = AddControl<Ternary>(panel, kTernaryClass, GetUInt8TDR(), {0, 0, 20, 60});
    AddPart<Cosmetic>(box, kCosmeticClass, Ternary::kCheckBoxPart, {0, 0, 13, 13});
    Open();
    // The byte in the panel's data is watched directly, so the checks don't depend on how the box
    // is drawn.
    const auto* const value = static_cast<const uint8_t*>(box->owner->DataPtr(box, 0));
    // From 0 the clicks give 1, 2 and then 0 again, so the box is off when the two-state part
    // begins.
    for (const int expected : {1, 2, 0}) {
        ClickAt(5, 5);
        EXPECT_EQ(expected, *value);
    }
    box->objFlags |= Ternary::kHasTwoStates;
    for (const int expected : {1, 0}) {
        ClickAt(5, 5);
        EXPECT_EQ(expected, *value);
    }
    // Pressed inside the 13 by 13 box, but released at x = 50, outside it. The value stays 0
    // because the press alone doesn't count.
    SendButton(window, ButtonPress, 5, 5);  // let go beside it
    SendButton(window, MotionNotify, 50, 50);
    SendButton(window, ButtonRelease, 50, 50);
    WindowsFixture::Pump();
    EXPECT_EQ(0, *value);

    QXKey key;
    key.code = vkF5;
    ASSERT_EQ(0, KeyMap(panel->heap).bind(key, box, KeyAction::Toggle));
    // The first pass toggles 0 to 1 and then hides the box. The second must leave it at 1: with
    // two states, a key that still worked would bring it back to 0.
    for (const char* const when : {"shown", "hidden"}) {
        Key(XK_F5);
        EXPECT_EQ(1, *value) << when;
        box->objFlags |= kObjHidden;
    }
}

// Has the measurement classes ready while a test runs. They come after the panel in SetUp and go
// after it in TearDown, so they are still there when the panel is taken down.
class MeasureDataThreadTest : public TextOnPanelTest {
protected:
    void SetUp() override {
        // A fatal failure in the base leaves just that function, so the macro is needed to stop
        // here as well.
        ASSERT_NO_FATAL_FAILURE(TextOnPanelTest::SetUp());
        ASSERT_EQ(0, InitMDTClasses());
    }
    void TearDown() override {
        TextOnPanelTest::TearDown();
        UninitMDTClasses();
    }
};

// The control of its fields has the value as a cluster.
TEST_F(MeasureDataThreadTest, AWaveformShowsItsFields) {
    const TDImpPtr type = MakeFloat64WaveformTD();
    auto* const waveform = AddControl<StdMeasureData>(panel, kMeasurementClass, type, {0, 0, 60, 100});
    auto* const fields = AddPart<DDO>(waveform, kNumericClass, kWrappedValuePart, {0, 0, 60, 100});
    fields->typeDesc = AddTypeToVI(panel->heap, GetFloat64TDR());
    EXPECT_EQ(nullptr, waveform->DataPtr(fields, 0));  // a damaged file can have a control of another type there
    // With the waveform's type the part gets the address of the waveform's value itself, without
    // an offset.
    fields->typeDesc = waveform->typeDesc;
    EXPECT_EQ(waveform->owner->DataPtr(waveform, 0), waveform->DataPtr(fields, 0));
}

// Files may name the waveform's own type for the cluster of its fields.
TEST_F(MeasureDataThreadTest, FieldsOfSavedWaveformsHaveTheirValues) {
    // These are the places in the list given to SetPanelTypes, counted from 1, as the saved
    // typeDesc entries refer to them.
    enum Type { kWaveform = 1, kFields, kNumber };
    const TDImpPtr type = MakeFloat64WaveformTD();
    for (const Type ofFields : {kWaveform, kFields}) {
        const std::unique_ptr<VirtualInstrument> saved(CreateVI(kStandardVI, {}, nullptr));
        SetPanelTypes(*saved, {type, MeasureElementTD(type), GetFloat64TDR()});
        // Writes the nested objects by hand, with their ids last: panel 2, its data object 3,
        // waveform 4, cluster 5, numbers 6 and 7. What is opened must be closed from the inside
        // out, and the counts given to Array must match the objects that follow.
        HeapStream out;
        out.Object(kRootObjectTag, kExtensionClass, 1).Object(SaveTag("root"), kFrontPanelClass, 2);
        out.Array(SaveTag("ddoList"), 1).Object(kArrayElementTag, kFPDCOClass, 3).Int(SaveTag("typeDesc"), kWaveform);
        out.Object(SaveTag("ddo"), kMeasurementClass, 4).Int(SaveTag("typeDesc"), kWaveform);
        out.Array(SaveTag("partsList"), 1).Object(kArrayElementTag, kClusterClass, 5);
        out.Int(SaveTag("partID"), kWrappedValuePart).Int(SaveTag("typeDesc"), ofFields).Array(SaveTag("ddoList"), 2);
        for (const int32_t uid : {6, 7})
            out.Object(kArrayElementTag, kNumericClass, uid).Int(SaveTag("typeDesc"), kNumber).Close(kArrayElementTag);
        out.Close(SaveTag("ddoList")).Close(kArrayElementTag).Close(SaveTag("partsList")).Close(SaveTag("ddo"));
        out.Close(kArrayElementTag).Close(SaveTag("ddoList")).Close(SaveTag("root")).Close(kRootObjectTag);
        ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
        EXPECT_EQ(0, saved->SetFPHeap(heap));
        const std::string bytes = out.Bytes();
        ASSERT_EQ(0, LoadHeap(heap, kBinary2, bytes.data(), bytes.size(), 0x22308000, nullptr));
        auto* const fields = static_cast<StdCluster*>(HeapUIDToObj(heap, 5));
        // Object 3 holds the data, and the cluster's owner is the waveform, so this is the start
        // of the waveform's record. Bytes are used so that the offset of a field can be added
        // below.
        auto* const value = static_cast<uint8_t*>(HeapUIDToObj(heap, 3)->DataPtr(fields->owner, 0));
        ASSERT_TRUE(value);
        // The second element is a number and so is dt, so it gets that field's address. The first
        // one is a number too, but the record has a time in its place, hence null.
        EXPECT_EQ(value + offsetof(WaveformRec, dt), fields->DataPtr(fields->ElementAt(1), 0));
        EXPECT_EQ(nullptr, fields->DataPtr(fields->ElementAt(0), 0)) << "a number is no time";
    }
}

}  // namespace
