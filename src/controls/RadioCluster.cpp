/*
 * Lets a cluster of Boolean buttons act as one number that tells which button is pressed. The
 * buttons have no stored values: DataPtr works out a byte for each from the number. While the user
 * operates a button, Doit lets it write into such a byte, and TakePress then turns the byte into a
 * new number, with backup, redrawing and events. Arrow keys first move the focus and then press
 * the button it has reached. gShown, gOther and gOperated are shared by all such clusters.
 */
#include "controls/RadioCluster.h"

#include <algorithm>
#include <initializer_list>

#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "panel/KeyFocus.h"
#include "panel/PanelEvents.h"
#include "qxrt/Errors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<RadioCluster> gClass(kRadioButtonsClass, "Radio Buttons", kClusterClass, "DDO ");

static const SaveField kFields[] = {
    Saved<&RadioCluster::tdOffset>("tdOffset", kSaveInt32),
    Saved<&RadioCluster::dsOffset>("dsOffset", kSaveInt32),
};
const HeapObjSaveTable& RadioCluster::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &StdCluster::Table());
    return table;
}

int32_t RadioCluster::PressedIndex(const void* value) const {
    // The number isn't an index: RadioValueToIndex translates it. The result is -1 for no value, a
    // negative number or an index past the last element, so callers need to test only for that.
    const int32_t number = value ? QXDataPtr{ObjGetTDR(this), const_cast<void*>(value)}.GetInt32() : -1;
    const int32_t index = number < 0 ? -1 : RadioValueToIndex(this, number);
    return index < ElementCount() ? index : -1;
}

// What the buttons read and write as their values. The one that the user operates keeps what it has written until he is
// done.
static uint8_t gShown, gOther;
// Set by Doit for the length of one action. It is only compared, never followed, so it does no
// harm if the button goes meanwhile.
static const BasicObject* gOperated;

// False for other controls, which damaged panels may have among the buttons.
static bool IsButton(const BasicObject* element) {
    // An element without a type counts as a button.
    const TDImpPtr type = ObjGetTDR(element);
    return !type || type.IsBoolean();
}

void* RadioCluster::DataPtr(BasicObject* button, int32_t mode) {
    // Asks DDO directly with the cluster as the part, to get the number itself.
    void* const value = DDO::DataPtr(this, mode);
    if (!value || !button || button == this) return value;
    const int32_t index = IndexOf(button);
    if (index < 0 || !IsButton(button)) return nullptr;
    // Recomputing the byte here would undo what the button has just written, as the number doesn't
    // change before TakePress.
    if (button == gOperated) return &gShown;
    // Defaults have a byte of their own, so a button's default and shown value can be held at the
    // same time. Otherwise a pointer is good only until the next request: with button 2 pressed,
    // asking for button 2 and then for button 0 turns the same byte from 1 to 0.
    uint8_t& cell = mode == kDataDefault || mode == kDataDefaultSaved ? gOther : gShown;
    if (&cell == &gShown && gOperated) {
        static uint8_t beside;  // for a button that is drawn while another one is operated
        beside = index == PressedIndex(value);
        return &beside;
    }
    cell = index == PressedIndex(value);
    return &cell;
}

uint32_t RadioCluster::DisplayVal(const void* old, const void* value, int32_t form) {
    // Indexes are compared, so two numbers that press the same button, or none, need no drawing
    // unless the panel asks for it.
    const bool isSame = old && value && PressedIndex(old) == PressedIndex(value);
    return isSame && !gPanelState.displayUnchanged ? 0 : StdCluster::DisplayVal(old, value, form);
}
uint32_t RadioCluster::ShowElement(DDO* button, int32_t index, const void* old, const void* value, int32_t form) {
    if (!IsButton(button)) return 0;
    // From index 1 to 2, button 1 gets 1 and 0, button 2 gets 0 and 1, and the rest 0 and 0.
    // Without an old value the button is given null, not 0, so that it can't take itself for
    // unchanged.
    const uint8_t was = old && index == PressedIndex(old), is = index == PressedIndex(value);
    return button->DisplayVal(old ? &was : nullptr, &is, form);
}
void RadioCluster::Invalidate(int32_t mode) {
    // In mode 1 only the elements are marked, and not the area of the cluster around them.
    if (mode != 1) return StdCluster::Invalidate(mode);
    for (int32_t i = 0; i < ElementCount(); i++) {
        if (DDO* const button = ElementAt(i)) oUpdate(button, mode);
    }
}

// Operating.

DDO* RadioCluster::ButtonOn(DoitStep at) const {
    // Looks ahead with Peek and leaves the path where it is, since Doit still has to pass it on.
    // The element may be any number of steps down.
    for (DoitStep step = at.Peek(); step && step->kind; step = step.Peek()) {
        const int32_t index = IndexOf(step->object);
        if (index >= 0) return ElementAt(index);
    }
    return nullptr;
}

// Tells programs that one button has been released and another one pressed.
void RadioCluster::RaiseButtonChanges(int32_t before, int32_t now) {
    if (before == now || !FPHeapHasEventHandling(heap)) return;
    // What is called below may remove the cluster, so this is asked again before each of the two
    // events.
    const ObjWatcher self(this);
    GiveValueAhead(this);
    const auto tell = [&](int32_t index, uint8_t is) {
        const DDO* const element = self ? ElementAt(index) : nullptr;
        const BasicObject* const wrapped = element ? GetWrappedDDO(element) : nullptr;
        const uint8_t was = !is;
        if (element)
            RaiseEvent<ValueChangedD>(EventsOfControl(wrapped ? wrapped : element), kValueChangeEvent, &was, &is,
                                      GetBooleanTDR());
    };
    // The release is told before the press. From 1 to 2, button 1 goes from true to false and then
    // button 2 from false to true.
    tell(before, false);
    tell(now, true);
}

uint32_t RadioCluster::TakePress(DDO* button, bool isPressed) {
    // The number still holds the state before the press. When a release isn't allowed, drawing
    // from it shows the button pressed again.
    void* const data = DDO::DataPtr(this, kDataWritten);
    const int32_t index = IndexOf(button), before = PressedIndex(data);
    if (!data || index < 0) return kReplyFailed;
    // One button must stay pressed.
    if (!isPressed && !(objFlags & kMayHaveNone)) return DisplayObjNow(this, nullptr, data, 0);
    // Releasing the pressed button leaves none, -1. Releasing one that wasn't pressed changes
    // nothing: with 2 pressed, a release of 3 keeps 2.
    const int32_t now = isPressed ? index : index == before ? -1 : before;
    // The backup must come before the number is written, and if it fails the number stays as it
    // was.
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    QXDataPtr{ObjGetTDR(this), data}.SetInt32(now < 0 ? 0 : RadioIndexToValue(this, now));
    const ObjWatcher self(this);
    const uint32_t reply = kReplyValueChanged | DisplayObjNow(this, nullptr, data, 0);
    if (self) RaiseButtonChanges(before, now);
    return reply;
}

static bool IsKeyFor(const ActionRecord& record, std::initializer_list<uint16_t> keys) {
    const bool isKey = IsKey(record.event);
    for (const uint16_t key : keys) {
        if (isKey && record.event.input.virtualKey == key) return true;
    }
    return false;
}

// The arrow keys press the next button, or the one before.
uint32_t RadioCluster::PressNext(bool isForward, ActionRecord& record) {
    const ObjWatcher self(this);
    // The arrow becomes a key for the focus, so the usual search decides which button comes next;
    // the press then follows the focus.
    record.event.input.virtualKey = isForward ? vkFocusForward : vkFocusBackward;
    record.event.input.modifiers &= ~uint32_t{kShiftModifier};
    const uint32_t reply = ChooseNewKbdFocus(this, record);
    const OHExtension* const extension = self ? HeapExtension(heap) : nullptr;
    // The focus may be on something inside a button, so the loop climbs until it meets an element
    // of this cluster. Outside the cluster it ends at null, and nothing is pressed.
    BasicObject* focus = extension ? extension->keyFocus : nullptr;
    while (focus && IndexOf(focus) < 0 && focus != this) focus = focus->owner;
    const int32_t index = focus ? IndexOf(focus) : -1;
    // The arrow counts as taken even when no other button was reached, so it isn't offered to
    // anything else.
    if (index < 0 || index == PressedIndex(DDO::DataPtr(this, kDataShown))) return reply & ~uint32_t{kReplyNotTaken};
    return (reply & ~uint32_t{kReplyNotTaken}) | TakePress(ElementAt(index), true);
}
// Whether a key for the cluster gives the focus to a button. Tab passes by when the cluster is to be skipped, and goes
// on when the cluster itself has the focus.
bool RadioCluster::LeadsToButton(const ActionRecord& record) const {
    if (IsKeyFor(record, {vkFocusInto, vkHotKeyFocus, vkAttrFocus})) return true;
    return IsKeyFor(record, {vkFocusForward, vkFocusBackward}) && !TabPassesOver(this, record.event.input.virtualKey) &&
           FocusOf(heap) != this;
}
// Gives the focus to the pressed button, or else to the first. Where that takes none, only Tab goes on.
uint32_t RadioCluster::OfferFocusToPressed(ActionRecord& record) {
    // Keys that lead in, and Tab in either direction, all become a forward step, so the search
    // starts at the chosen button. With none pressed, -1 is raised to 0.
    if (!IsKeyFor(record, {vkHotKeyFocus, vkAttrFocus})) record.event.input.virtualKey = vkFocusForward;
    return OfferKeyFocus(ElementAt(std::max(PressedIndex(DDO::DataPtr(this, kDataShown)), 0)), record);
}
// Tab leaves the cluster, and doesn't go on to its next button.
uint32_t RadioCluster::MoveFocusOn(uint32_t reply, ActionRecord& record) {
    // A key that the button hasn't used keeps its reply and moves nothing.
    return reply & kReplyKeyUsed ? StdCluster::MoveFocusOn(reply, record) : reply;
}

uint32_t RadioCluster::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    // Inside a refnum the cluster behaves as a plain one, without any of the handling of buttons
    // below.
    if (!at || FindOwningRefNum(this)) return StdCluster::Doit(at, action, record);
    DDO* const button = ButtonOn(at);
    // Tested once for all keys below. A cluster that can't be operated lets them through to the
    // ordinary handling.
    const bool isKey = action == kEventAction && CanOperateForAction(this, action, record) && PartIsOperable(this);
    if (button && isKey && IsKeyFor(record, {vkDown, vkRight})) return PressNext(true, record);
    if (button && isKey && IsKeyFor(record, {vkUp, vkLeft})) return PressNext(false, record);
    if (!button && isKey && LeadsToButton(record))
        return IsOwnerOf(this, FocusOf(heap)) ? uint32_t{kReplyTrackOn} : OfferFocusToPressed(record);

    const ObjWatcher self(this);
    uint32_t reply;
    bool isPressed;
    {
        // DataPtr gives the operated button gShown without computing it, so it must hold the
        // button's present state before the action begins.
        if (button && action != kPropertyAction)
            gShown = IndexOf(button) == PressedIndex(DDO::DataPtr(this, kDataShown));
        // The scope ends before TakePress, so that drawing there computes every button from the
        // new number, the operated one included. gShown must be read inside, as later requests
        // overwrite it.
        const PanelStateScope<const BasicObject*> operated(gOperated, action == kPropertyAction ? nullptr : button);
        reply = StdCluster::Doit(at, action, record);
        isPressed = gShown;
    }
    if (!self || reply & kReplyFailed || action == kPropertyAction || !(reply & kReplyValueChanged) || !button)
        return reply;
    const uint32_t taken = TakePress(button, isPressed);
    // If the press wasn't accepted, the button's claim that the value has changed is taken out of
    // the reply, since the number is still the old one.
    return taken & kReplyValueChanged ? reply | taken : (reply & ~uint32_t{kReplyValueChanged}) | taken;
}

static uint32_t MayHaveNone(RadioCluster* buttons, PropCall& call) {
    return call.Give(bool(buttons->objFlags & RadioCluster::kMayHaveNone));
}
static constexpr PropRow kRows[] = {
    {0x57EC2C00, By<MayHaveNone>, kPropBool, kPropLookFlags | kPropOfEditors},
    {0x57EC2C01, Refuse<kErrNotServed>},
};
static const PropRows gProperties(kRadioButtonsRefClass, kRows);
