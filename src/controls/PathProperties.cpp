// What programs can ask of paths and change in them.
#include <algorithm>
#include <iterator>
#include <string>

#include "QXManager/TextRecord.h"
#include "controls/PathControl.h"
#include "controls/TextBoxes.h"
#include "dialogs/FileModes.h"
#include "heapobjs/Annex.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PartProperties.h"
#include "qxrt/Errors.h"

uint32_t StdPath::BrowseOptionProperty(int32_t member, PropCall& call) {
    // The record is made even for a read, since BrowseOption has no data without one. A first read
    // thus gives the control options of its own.
    if (MgErr err = AllocBrowseOptions()) return call.Fail(err);
    QXDataPtr option = BrowseOption(member);
    QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (member == kSelectionMode) {
        // Programs see the mode as an index, while the record holds a code, so it is converted
        // both ways. The other members are copied as they are.
        if (call.IsRead()) return call.Give(FileDialogModeIndex(option.GetInt32()));
        option.SetInt32(FileDialogModeCode(value.GetInt32()));
    } else if (MgErr err = call.IsRead() ? value.CopyFrom(option) : option.CopyFrom(value)) {
        return call.Fail(err);
    }
    // A read must not mark the panel as changed.
    if (!call.IsRead()) SetHeapDocMod(heap, kLooksChanged);
    return 0;
}
uint32_t StdPath::BrowseOptionsProperty(int32_t members, PropCall& call) {
    const QXDataPtr all = call.Value();
    if (!all.data) return 0;
    // The value must be a cluster of exactly that many elements, in the order of BrowseMember, as
    // the position alone chooses the option. With 5 members the button's text is left out, with 6
    // it is included.
    if (!all.type.IsCluster() || all.ArrayElementCount() != members) return call.Fail(kErrBadArg);
    for (int32_t i = 0; i < members; i++) {
        const QXDataPtr value = all.Element(i);
        // Each element is handed on as a call of its own: a copy of the entry with the element's
        // type and data, so BrowseOptionProperty works as for a single option. When one fails,
        // those written before it stay written.
        PropEntry one = *call.prop;
        one.type = value.type;
        one.data = value.data;
        PropCall each = call;
        each.prop = &one;
        BrowseOptionProperty(i, each);
        if (each.error) return call.Fail(each.error);
    }
    return 0;
}

uint32_t StdPath::IsShortenedProperty(PropCall& call) {
    // The label may still hold the text of an earlier value or width, so it is filled anew before
    // its text is compared with the whole path.
    ShowPath(ShownValueOf(this));
    return call.Give(TextOfBox(this) && ShowsShortPath());
}
static uint32_t ShowsAll(StdPath* control, PropCall& call) {
    if (call.IsRead()) return call.Give(!(control->objFlags & StdPath::kAbbreviates));
    // The flag has the opposite sense: true clears kAbbreviates. The text is not changed here;
    // ShowPath fits it again when the control is drawn.
    control->objFlags = call.TakeBool() ? control->objFlags & ~uint32_t{StdPath::kAbbreviates}
                                        : control->objFlags | StdPath::kAbbreviates;
    oUpdate(control, 0);
    SetHeapDocMod(control->heap, kPartRestyled);
    return kReplyRedrawn;
}

static uint32_t ButtonShows(StdPath* control, PropCall& call) {
    const Part* const button = FindPart(control, kBrowsePart);
    if (!button) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(!button->IsHidden());
    // Setting the state it already has must neither mark the panel as changed nor move the text.
    if (call.TakeBool() == !button->IsHidden()) return 0;
    ShowHidePart(control, kBrowsePart, call.TakeBool());
    SetHeapDocMod(control->heap, kPartRestyled);
    // This looks at whether the button is hidden, so it has to follow ShowHidePart.
    control->MakeRoomForButton();
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}
static uint32_t ButtonDisabled(StdPath* control, PropCall& call) {
    Part* const button = FindPart(control, kBrowsePart);
    if (!button) return call.Fail(kErrNoPart);
    if (call.IsRead()) return call.Give(int32_t(ObjDisabledState(button, true)));
    const int32_t state = call.TakeInt32();
    if (state < 0 || state > int32_t(kObjIsGreyed)) return call.Fail(kErrBadValue);
    // Both flags are cleared first, so that 0 enables the button. kObjIsGreyed then sets both, a
    // state between them only kObjDisabled.
    button->objFlags &= ~uint32_t{kObjGreyed | kObjDisabled};
    if (state) button->objFlags |= state == int32_t(kObjIsGreyed) ? kObjGreyed | kObjDisabled : kObjDisabled;
    oUpdate(button, 0);
    return kReplyRedrawn;
}
// The place of the button on the panel.
static uint32_t ButtonBounds(StdPath* control, PropCall& call) {
    Part* const button = FindPart(control, kBrowsePart);
    if (!button) return call.Fail(kErrNoPart);
    Rect place = button->bounds;
    ObjRectToOutermostPane(button, &place);
    return !call.Value().data || GiveRect(call.Value(), place) ? 0 : call.Fail(kErrBadArg);
}

// A row with two numbers covers a run: 0x6336802 to 0x6336804 share the handler for the size of
// the text part. Rows 0x6336806 and 0x6336816 set the same options at once, with 5 and with 6
// members.
static constexpr PropRow kRows[] = {
    {0x6336800, By<PropertyAs, kControlValue>, kPropAnyType, kPropStateFlags},
    {0x6336801, By<PropertyAs, kControlDefaultValue>, kPropAnyType, kPropStateFlags},
    {0x6336802, 0x6336804, By<PartSizeProperty, kTextPart, 0>},
    {0x6336805, By<PropertyOfPart, kTextPart, 0u>, kPropTextRef, kPropRefFlags},
    {0x6336806, By<&StdPath::BrowseOptionsProperty, 5>},
    {0x6336807, By<&StdPath::BrowseOptionProperty, StdPath::kPrompt>},
    {0x6336808, By<&StdPath::BrowseOptionProperty, StdPath::kPattern>},
    {0x6336809, By<&StdPath::BrowseOptionProperty, StdPath::kSelectionMode>},
    {0x633680A, By<&StdPath::BrowseOptionProperty, StdPath::kStartPath>},
    {0x633680B, By<ButtonShows>},
    {0x633680C, By<ButtonDisabled>},
    {0x633680D, By<&StdPath::BrowseOptionProperty, StdPath::kPatternLabel>},
    {0x633680E, By<PropertyAs, kControlSignalValue>, kPropAnyType, kPropStateFlags},
    {0x633680F, 0x6336811, By<PartSizeProperty, kMainPart, 0>},
    {0x6336812, By<TextBarProperty>},
    {0x6336813, By<&StdPath::BrowseOptionProperty, StdPath::kButtonText>},
    {0x6336814, By<ButtonBounds>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x6336815, By<DragOptionProperty, Annex::kDropText>},
    {0x6336816, By<&StdPath::BrowseOptionsProperty, 6>},
    {0x6336817, By<ShowsAll>},
    {0x6336818, By<&StdPath::IsShortenedProperty>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
};
static const PropRows gProperties(kPathRefClass, kRows);
