/*
 * Reads and writes properties of panel controls by numeric ID, and checks the reply flags of a
 * write, the error in the request and the state of the control afterwards. A PropRequest holds a
 * value of one type and serves several reads and writes in a row, so what one step leaves in it is
 * the input of the next. A reply of 0 may mean that nothing had to change or that the value was
 * refused; the error tells which. The Boolean tests use the three controls of the base fixture,
 * while the text tests add their own controls and then open the panel.
 */
#include "AppTexts.h"
#include "controls/String.h"
#include "heapobjs/Above.h"
#include "heapobjs/Annex.h"
#include "heapobjs/PropCallHelper.h"
#include "heapobjs/WizardData.h"
#include "panel/BooleansOnPanel.h"
#include "panel/KeyFocus.h"
#include "panel/KeyMap.h"
#include "panel/TextOnPanel.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDContainer.h"

namespace {

constexpr uint32_t kVisible = 0x6332000, kDisabled = 0x6332001, kFocus = 0x6332002, kBlinking = 0x6332003,
                   kVariant = 0x633200D, kDescription = 0x633200F, kFocusKey = 0x6332010, kValue = 0x6332012,
                   kTypeDefStatus = 0x633201A, kIndex = 0x6332040, kWheel = 0x633203F, kPosition = 0x632A800,
                   kLeft = 0x632A801, kBounds = 0x632A80A, kSize = 0x632A803, kSelected = 0x632A809;

class ControlPropertiesTest : public BooleansOnPanelTest {
protected:
    // Refers to the request's own value: assigning sets what the next Write sends, and after a
    // Read it is the result. The request must have been made with the Boolean type.
    static uint8_t& Bool(PropRequest& request) { return *static_cast<uint8_t*>(request.value.data); }
    bool Is(uint32_t id, int which = 0) {
        PropRequest request(GetBooleanTDR());
        request.Read(booleans[which], {id});
        EXPECT_EQ(0, request.error);
        return Bool(request);
    }
    // Expects the write to succeed, so a value that should be refused needs a request of its own.
    uint32_t Set(uint32_t id, bool on, int which = 0) {
        PropRequest request(GetBooleanTDR());
        Bool(request) = on;
        const uint32_t reply = request.Write(booleans[which], {id});
        EXPECT_EQ(0, request.error);
        return reply;
    }
};

TEST_F(ControlPropertiesTest, ControlsHideAndShow) {
    constexpr uint32_t kAll = kReplyRedrawn | kReplyLookChanged | kReplyResized;
    EXPECT_TRUE(Is(kVisible));
    EXPECT_EQ(0u, Set(kVisible, true)) << "it is so already";
    // The control must have the focus before it is hidden, because hiding has to take it away, as
    // the check of keyFocus below shows.
    ASSERT_EQ(0, SetKeyFocus(vi->GetFPHeap(), booleans[0], 0, nullptr));
    EXPECT_EQ(kAll, Set(kVisible, false));
    EXPECT_TRUE(booleans[0]->IsHidden());
    EXPECT_EQ(nullptr, HeapExtension(vi->GetFPHeap())->keyFocus);
    EXPECT_FALSE(Is(kVisible));
    EXPECT_EQ(kAll, Set(kVisible, true));
}

TEST_F(ControlPropertiesTest, ControlsAreDisabledAndGreyed) {
    PropRequest state(GetInt16TDR());
    // The steps build on one another. The second repeats state 1 and so replies 0, the third adds
    // kObjGreyed, and the last clears both flags. A redraw is reported just where the grey
    // changes, from 1 to 2 and from 2 to 0.
    const struct {
        int32_t state;
        uint32_t reply, flags;
    } kSteps[] = {
        {1, kReplyLookChanged, kObjDisabled},
        {1, 0, kObjDisabled},
        {2, kReplyLookChanged | kReplyRedrawn, kObjDisabled | kObjGreyed},
        {0, kReplyLookChanged | kReplyRedrawn, 0},
    };
    for (const auto& step : kSteps) {
        state.value.SetInt32(step.state);
        EXPECT_EQ(step.reply, state.Write(booleans[0], {kDisabled}));
        EXPECT_EQ(step.flags, booleans[0]->objFlags & (kObjDisabled | kObjGreyed));
        state.Read(booleans[0], {kDisabled});
        EXPECT_EQ(step.state, state.value.GetInt32());
    }
    // The states go from 0 to 2; a 3 is refused by the error, with the reply 0.
    state.value.SetInt32(3);
    EXPECT_EQ(0u, state.Write(booleans[0], {kDisabled}));
    EXPECT_EQ(kErrBadValue, state.error);
}

TEST_F(ControlPropertiesTest, ValuesAreReadAndWritten) {
    PropRequest value(GetBooleanTDR());
    Bool(value) = true;
    EXPECT_EQ(kReplyValueChanged, value.Write(booleans[1], {kValue}));
    EXPECT_EQ("010", Values());
    EXPECT_EQ(0u, value.Write(booleans[1], {kValue})) << "it has that value";
    // Set to false first, so that the true found afterwards can come only from the read.
    Bool(value) = false;
    value.Read(booleans[1], {kValue});
    EXPECT_TRUE(Bool(value));

    PropRequest variant(GetVariantTDR());
    variant.Read(booleans[1], {kVariant});
    EXPECT_EQ(0, variant.error);
    // The variant still holds the true of the second Boolean, so writing it to the third turns
    // "010" into "011".
    variant.Write(booleans[2], {kVariant});
    EXPECT_EQ("011", Values());
    PropRequest text(GetStringTDR());
    ASSERT_EQ(0, text.value.SetString("true"));
    // The variant now holds a text instead of a Boolean. Its write to the first control must fail
    // and leave the values as they were.
    ASSERT_EQ(0, text.value.type.CopyDataConvert(variant.value.type, text.value.data, variant.value.data));
    EXPECT_EQ(0u, variant.Write(booleans[0], {kVariant}));
    EXPECT_NE(0, variant.error) << "a text is no Boolean";
    EXPECT_EQ("011", Values());
}

TEST_F(ControlPropertiesTest, ControlsMove) {
    // The cluster of two integers serves both position and size: element 0 is the left edge or the
    // width, element 1 the top or the height.
    PropRequest left(GetInt32TDR()), place((MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical());
    left.Read(booleans[1], {kLeft});
    EXPECT_EQ(10, left.value.GetInt32());
    left.value.SetInt32(100);
    // kReplyResized comes with a plain move too, although the size stays 50 by 20 as read below.
    EXPECT_EQ(kReplyLookChanged | kReplyResized | kReplyRedrawn, left.Write(booleans[1], {kLeft}));
    EXPECT_EQ(0u, left.Write(booleans[1], {kLeft}));
    place.Read(booleans[1], {kPosition});
    EXPECT_EQ(100, place.value.Element(0).GetInt32());
    EXPECT_EQ(35, place.value.Element(1).GetInt32());
    EXPECT_EQ(100, booleans[1]->bounds.left);
    place.Read(booleans[1], {kSize});
    EXPECT_EQ(50, place.value.Element(0).GetInt32());
    EXPECT_EQ(20, place.value.Element(1).GetInt32());
    EXPECT_EQ(0u, place.Write(booleans[1], {kSize}));
    EXPECT_EQ(kErrReadOnly, place.error);

    // Bounds are held in 16 bits. 65546 would wrap to 10 if it were just cut off; it must stop at
    // 32767 - 50 = 32717, where the right edge still fits. INT32_MIN stops at -32768, and the 100
    // shows that the control can be moved back from there. The width must stay 50 throughout.
    for (const auto& [wanted, found] : {std::pair{65536 + 10, INT16_MAX - 50}, {INT32_MIN, INT16_MIN}, {100, 100}}) {
        left.value.SetInt32(wanted);
        left.Write(booleans[1], {kLeft});
        left.Read(booleans[1], {kLeft});
        EXPECT_EQ(found, left.value.GetInt32()) << wanted;
        place.Read(booleans[1], {kSize});
        EXPECT_EQ(50, place.value.Element(0).GetInt32()) << wanted;
    }
}

TEST_F(ControlPropertiesTest, AKeyIsBoundByItsName) {
    const AppTexts texts;
    PropRequest key((MakeClusterTD() << GetBooleanTDR() << GetBooleanTDR() << GetStringTDR()).Canonical());
    // Written in lower case and read back as "Home", so the case of the letters does not count and
    // the name is given in its standard spelling.
    ASSERT_EQ(0, key.value.Element(2).SetString("home"));
    EXPECT_EQ(kReplyLookChanged, key.Write(booleans[0], {kFocusKey}));
    EXPECT_EQ(0u, key.Write(booleans[0], {kFocusKey})) << "it has that key";
    // Overwritten so that the name compared below can come only from the read.
    ASSERT_EQ(0, key.value.Element(2).SetString(""));
    key.Read(booleans[0], {kFocusKey});
    std::string name;
    ASSERT_EQ(0, key.value.Element(2).GetString(&name));
    EXPECT_EQ("Home", name);

    *static_cast<uint8_t*>(key.value.Element(1).data) = true;
    EXPECT_EQ(0u, key.Write(booleans[0], {kFocusKey}));
    EXPECT_EQ(kErrBadValue, key.error) << "not with Shift";
    ASSERT_EQ(0, key.value.Element(2).SetString(""));
    *static_cast<uint8_t*>(key.value.Element(1).data) = false;
    // The refused write has left the earlier binding alone, so this one still has a change to
    // report.
    EXPECT_EQ(kReplyLookChanged, key.Write(booleans[0], {kFocusKey}));
    // The binding is kept in the key map of the panel, so it must be gone there as well.
    EXPECT_TRUE(KeyMap(vi->GetFPHeap()).all().empty());
}

TEST_F(ControlPropertiesTest, OtherPropertiesOfControls) {
    PropRequest number(GetInt32TDR());
    // Controls are counted from 0, so the third Boolean has index 2.
    number.Read(booleans[2], {kIndex});
    EXPECT_EQ(2, number.value.GetInt32());
    number.value.SetInt32(4);
    // Here an error comes together with a reply other than 0, so a caller has to look at both.
    EXPECT_EQ(kReplyLookChanged, number.Write(booleans[2], {kWheel}));
    EXPECT_EQ(kErrBadValue, number.error);
    number.Read(booleans[2], {0x6332006});
    EXPECT_EQ(kErrNoObjectProperty, number.error);

    Set(kBlinking, true);
    EXPECT_TRUE(Is(kBlinking));
    Set(kBlinking, false);
    HeapExtension(vi->GetFPHeap())->selection = NewObjList(vi->GetFPHeap(), 0);
    // The first control is selected twice on purpose. It must not enter the list a second time, or
    // the one deselection below could leave it selected.
    for (const int which : {0, 1, 0}) Set(kSelected, true, which);
    EXPECT_TRUE(Is(kSelected, 0) && Is(kSelected, 1));
    Set(kSelected, false);
    EXPECT_FALSE(Is(kSelected));
    EXPECT_TRUE(Is(kSelected, 1));

    PropRequest text(GetStringTDR());
    ASSERT_EQ(0, text.value.SetString("Opens the valve."));
    text.Write(booleans[0], {kDescription});
    // A second request, so that the text found is not simply the one left from the write.
    PropRequest same(GetStringTDR());
    same.Read(booleans[0], {kDescription});
    std::string read;
    ASSERT_EQ(0, same.value.GetString(&read));
    EXPECT_EQ("Opens the valve.", read);
    // The request still holds the first control's text, which this read has to replace.
    same.Read(booleans[1], {kDescription});
    ASSERT_EQ(0, same.value.GetString(&read));
    EXPECT_EQ("", read);
}

TEST_F(ControlPropertiesTest, WhatAWizardKeptIsRead) {
    constexpr uint32_t kWizardData = 0x6332019;
    const TDImpPtr number = GetInt32TDR();
    PropRequest kept((MakeClusterTD() << number << number << number << GetStringTDR()).Canonical());
    kept.Read(booleans[0], {kWizardData});
    EXPECT_EQ(0, kept.error) << "there is none";
    // The property is reached by way of the control's Annex part, so this object has no effect
    // until wizData of that part points to it.
    auto* const data = static_cast<WizardData*>(NewObject(vi->GetFPHeap(), 0, kWizardDataClass));
    data->wizID = 1;
    data->wizVersion = 2;
    data->wizDataID = 3;
    LStrFromPtr(&data->wizDataH, 4, "kept");
    AddPart<Annex>(booleans[0], kAnnexClass, kAnnexPart, {})->wizData = data;
    kept.Read(booleans[0], {kWizardData});
    EXPECT_EQ(0, kept.error);
    // wizID, wizVersion and wizDataID were set to 1, 2 and 3 and must come in this order as
    // elements 0 to 2; the text follows as element 3.
    for (int32_t i = 0; i < 3; i++) EXPECT_EQ(i + 1, kept.value.Element(i).GetInt32());
    std::string text;
    EXPECT_EQ(0, kept.value.Element(3).GetString(&text));
    EXPECT_EQ("kept", text);
}

class TextPropertyTest : public TextOnPanelTest {};

TEST_F(TextPropertyTest, AHiddenTextShowsWhatItGotMeanwhile) {
    auto* const string = AddControl<StdString>(panel, kStringClass, GetStringTDR(), {20, 20, 40, 150});
    Label* const text = AddText(string, kTextPart, {20, 20, 40, 150});
    Open();
    PropRequest visible(GetBooleanTDR()), value(GetStringTDR());
    // No value has been set yet, so this relies on a new request holding false, which hides the
    // control.
    visible.Write(string, {kVisible});
    ASSERT_EQ(0, value.value.SetString("later"));
    EXPECT_EQ(kReplyValueChanged, value.Write(string, {kValue}));
    EXPECT_EQ("later", TextIn(string));
    *static_cast<uint8_t*>(visible.value.data) = true;
    visible.Write(string, {kVisible});
    // Looks at the label's own text: showing the control must bring it up to date with a value
    // that came while it was hidden.
    EXPECT_EQ("later", StrOf(text->GetText()));
}

// A program that has called a panel goes on before the window manager has chosen the next window.
TEST_F(TextPropertyTest, AProgramGivesTheKeysToAControlAsSoonAsThePanelInFrontHasClosed) {
    auto* const string = AddControl<StdString>(panel, kStringClass, GetStringTDR(), {20, 20, 40, 150});
    AddText(string, kTextPart, {20, 20, 40, 150});
    Open();
    const std::unique_ptr<VirtualInstrument> called(CreateVI(kStandardVI, {}, nullptr));
    MakeFullPanel(*called);
    ASSERT_TRUE(OpenFrontPanel(called.get(), true));
    WindowsFixture::Pump();
    PropRequest hasKeys(GetBooleanTDR());
    *static_cast<uint8_t*>(hasKeys.value.data) = true;
    // The called panel was opened last and is in front, so a program must not pull the keys to a
    // control behind it.
    hasKeys.Write(string, {kFocus});
    EXPECT_EQ(nullptr, HeapExtension(panel->heap)->keyFocus) << "the user works on the other one";

    ClosePanel(called->GetFPHeap());
    // This is the moment under test: the front panel has closed, but the other window is not
    // active yet. A Pump before the write could activate it and the test would show nothing.
    ASSERT_FALSE(WIsActive(window));
    hasKeys.Write(string, {kFocus});
    Type("a");
    EXPECT_EQ(0, FinishKeyFocusEdit(panel->heap));
    EXPECT_EQ("a", TextIn(string));
}

}  // namespace
