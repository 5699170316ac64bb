// What the shortcut menus of all controls offer.
#include "controls/DataMenu.h"

#include "AppTexts.h"
#include "controls/DescriptionDialog.h"
#include "controls/MeasureData.h"
#include "controls/String.h"
#include "controls/TypeDef.h"
#include "dialogs/DialogUser.h"
#include "dialogs/Dialogs.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjNames.h"
#include "menus/MenuItems.h"
#include "panel/TextOnPanel.h"
#include "panel/VIWindows.h"
#include "panelmenus/MenuDefinitions.h"
#include "tdcore/TDMeasureData.h"
#include "typedesc/Table.h"
#include "vicontrols/DIdereda.h"

namespace {

// Gives each test a standard VI with a full panel, and reads what a shortcut menu offers as plain
// item ids. TearDown undoes SetUp backwards: the VI goes before the menus, and the menus before
// their texts. From then on panel points to nothing.
class DataMenuThreadTest : public DialogUserTest {
protected:
    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(DialogUserTest::SetUp());
        ShutDownQXMenuMgr();  // other tests have menus without texts
        m_texts = std::make_unique<AppTexts>();
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        panel = MakeFullPanel(*vi);
    }
    void TearDown() override {
        vi.reset();
        ShutDownQXMenuMgr();
        m_texts.reset();
        DialogUserTest::TearDown();
    }
    // Lets the clicked object fill an empty menu as for a running panel, then copies the ids in
    // menu order, because the menu is disposed of before the return. Items count from 1, and
    // separators are left out, so tests compare just the choices.
    static std::vector<int32_t> ItemsOf(BasicObject* clicked) {
        BaseMenu* menu = nullptr;
        EXPECT_EQ(0, NewListMenu(&menu, nullptr, 1));
        ActionRecord record;
        record.popUp = {{menu, menu}, 1, 0, kBuildMenuForRunning, -1, 0, nullptr};
        oInternalPopUp(clicked, record);
        std::vector<int32_t> items;
        for (int32_t i = 1; i <= MenuCountItems(menu); i++)
            if (!MenuGetItem(menu, i)->IsSeparator()) items.push_back(int32_t(MenuGetItem(menu, i)->GetItemID()));
        DisposeMenu(menu);
        return items;
    }
    // When ASSERT_EQ fails, it leaves only this helper; the test that called it goes on.
    static void Describe(BasicObject* object, const char* text, ObjText which) {
        ASSERT_EQ(0, SetObjDescriptionString(object, *LongText(text), which));
    }
    // The length comes from cnt, not from a closing zero. An object without the text gives "",
    // just as one with an empty text does.
    static std::string TextOf(const BasicObject* object, ObjText which) {
        const LStr* const text = GetObjDescriptionString(object, which);
        return text ? std::string(reinterpret_cast<const char*>(text->str), size_t(text->cnt)) : "";
    }
    std::unique_ptr<VirtualInstrument> vi;
    SuperCluster* panel = nullptr;

private:
    std::unique_ptr<AppTexts> m_texts;
};

TEST_F(DataMenuThreadTest, WrappersOfferWhatOthersDo) {
    constexpr Rect kPlace = {10, 10, 30, 110};
    const std::vector<int32_t> kAll = {kReinitializeItem, kCutDataItem, kCopyDataItem, kPasteDataItem,
                                       kDescriptionItem};
    // Locals end with the test's body, before TearDown runs. That is why the last line resets the
    // VI by hand.
    const OpenTable types;
    auto* const definition = AddControl<TypeDef>(panel, kTypeDefClass, GetInt32TDR(), kPlace);
    auto* const inner = AddPart<DDO>(definition, kDDOClass, kTypeDefControlPart, kPlace);
    auto* const waveform = AddControl<StdMeasureData>(panel, kMeasurementClass, MakeFloat64WaveformTD(), kPlace);
    auto* const fields = AddPart<DDO>(waveform, kDDOClass, kWrappedValuePart, kPlace);
    // AddPart takes no type, so each part gets that of its wrapper here.
    inner->typeDesc = definition->typeDesc;
    fields->typeDesc = waveform->typeDesc;
    for (BasicObject* const clicked : {static_cast<BasicObject*>(definition), static_cast<BasicObject*>(inner),
                                       static_cast<BasicObject*>(waveform), static_cast<BasicObject*>(fields)})
        EXPECT_EQ(kAll, ItemsOf(clicked)) << ObjClassId(clicked);
    vi.reset();  // before its types
}

// Two rounds build a chain: the first inner VI hangs under the DIdereda control, the second under
// a subpanel on the first one's panel. A plain control in either must offer what the outermost
// host offers, which in round two lies two levels up.
TEST_F(DataMenuThreadTest, ControlsWithinOneThatIsMadeOfVIsLeaveTheItemsToIt) {
    std::unique_ptr<VirtualInstrument> shown[2];  // its facade, and the panel in a subpanel there
    BasicObject* host = AddControl<DIdereda>(panel, kDIderedaClass, GetInt32TDR(), {0, 0, 60, 180});
    const std::vector<int32_t> its = ItemsOf(host);
    EXPECT_FALSE(its.empty());
    for (auto& inner : shown) {
        inner.reset(CreateVI(kStandardVI, {}, nullptr));
        SuperCluster* const within = MakeFullPanel(*inner);
        ASSERT_EQ(0, HeapSetParentHeapAndObjID(within->heap, host->heap, host->uid));
        EXPECT_EQ(its, ItemsOf(AddControl<DDO>(within, kDDOClass, GetInt32TDR(), {0, 0, 20, 80})));
        host = AddControl<StdSubPanel>(within, kSubPanelClass, GetInt32TDR(), {0, 0, 60, 180});
    }
    // These VIs end with the body, while the panel above them lives until TearDown. The links are
    // cut first, so that no inner heap still names a parent when the VIs go.
    for (auto& inner : shown) HeapSetParentHeapAndObjID(inner->GetFPHeap(), nullptr, 0);
}

TEST_F(DataMenuThreadTest, ADescriptionIsChangedWhereThePanelIsEdited) {
    enum Item : int32_t { kOK = 1, kCancel, kDescription, kTip = 5 };
    auto* const control = AddControl<DDO>(panel, kDDOClass, GetInt32TDR(), {10, 10, 30, 110});
    Describe(control, "How fast it turns.", kDescriptionText);
    Describe(control, "Speed", kTipStripText);
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    const WindHandle window = HeapGetWindow(vi->GetFPHeap());
    // The round without editing must come first: the dialog is expected to open with "Speed" both
    // times, and the second round replaces that text.
    for (const bool isEdited : {false, true}) {
        if (isEdited) vi->SetInstrState(vi->GetInstrState() | viPanelIsEdited);
        // The answer has to be ready before EditDescriptionAndTip opens the dialog. It changes
        // only the tip, so the description must come out of both rounds as it was.
        AnswerNext(window, [&](WindHandle asking) {
            ObjectHeap* const dialog = HeapFromWindow(asking);
            EXPECT_EQ("How fast it turns.", DlgGetCtrlValText(dialog, kDescription));
            EXPECT_EQ("Speed", DlgGetCtrlValText(dialog, kTip));
            DlgSetCtrlValText(dialog, kTip, "Turns per second");
            DlgQuit(dialog, 1);
        });
        EditDescriptionAndTip(control);
        EXPECT_EQ(isEdited ? "Turns per second" : "Speed", TextOf(control, kTipStripText));
    }
    EXPECT_EQ("How fast it turns.", TextOf(control, kDescriptionText));
}

TEST_F(DataMenuThreadTest, AControlIsNamedAsItsPanelNamesIt) {
    constexpr int32_t kCaption = 4;
    constexpr Rect kPlace = {10, 10, 30, 110};
    auto* const pump = AddControl<TypeDef>(panel, kTypeDefClass, GetInt32TDR(), kPlace);
    auto* const inner = AddPart<DDO>(pump, kDDOClass, kTypeDefControlPart, kPlace);
    // The labels differ, so the caption shows whose was taken: the dialog is opened for the inner
    // control, yet it must name the definition around it, "Pump 3".
    for (const auto& [control, name] : {std::pair<Grouper*, const char*>{inner, "Pump"}, {pump, "Pump 3"}})
        AddText(control, kLabelPart, kPlace)->SetText(reinterpret_cast<const uint8_t*>(name), int32_t(strlen(name)));
    ASSERT_TRUE(OpenFrontPanel(vi.get(), true));
    AnswerNext(HeapGetWindow(vi->GetFPHeap()), [&](WindHandle asking) {
        EXPECT_EQ("Description of \"Pump 3\":", DlgGetCtrlValText(HeapFromWindow(asking), kCaption));
        DlgQuit(HeapFromWindow(asking), 1);
    });
    EditDescriptionAndTip(inner);
}

}  // namespace
