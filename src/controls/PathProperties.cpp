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
#include "heapobjs/PropCall.h"
#include "qxrt/Errors.h"

static constexpr PropRow kRows[] = {
    {0x6336800, 0x6336804, kPropAnyType, kPropLookFlags},
    {0x6336805, 0x6336805, kPropTextRef, kPropRefFlags},
    {0x6336806, 0x6336818, kPropAnyType, kPropLookFlags},
};
static const PropRows gProperties(11, kRows);

uint32_t StdPath::Property(PropCall& call) {
    enum Id : uint32_t {
        kTextSize = 0x6336802,
        kTextWidth,
        kTextHeight,
        kText,
        kBrowseOptions5,
        kBrowsePrompt,
        kBrowsePattern,
        kBrowseMode,
        kBrowseStart,
        kButtonShows,
        kButtonDisabled,
        kBrowsePatternLabel,
        kUnused,
        kSize,
        kWidth,
        kHeight,
        kScrollbar,
        kBrowseButtonText,
        kButtonBounds,
        kTakesDrops,
        kBrowseOptions6,
        kShowsAll,
        kIsShortened,
    };
    static_assert(kIsShortened == 0x6336818);
    const uint32_t id = call.Id();
    if (id < kTextSize || id > kIsShortened || id == kUnused) return DDO::Property(call);
    call.partID = partID;
    call.partOrder = partOrder;
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);
    Label* const text = TextOfBox(this);
    switch (id) {
        case kTextSize:
        case kTextWidth:
        case kTextHeight:
            return PartSizeProperty(this, kTextPart, 0, PropPair(id - kTextSize), call);
        case kText:
            return PropertyOfSubObject(text, 0, call);
        case kBrowseOptions5:
        case kBrowseOptions6:
            return BrowseOptionsProperty(id == kBrowseOptions5 ? 5 : 6, call);
        case kBrowsePrompt:
            return BrowseOptionProperty(kPrompt, call);
        case kBrowsePattern:
            return BrowseOptionProperty(kPattern, call);
        case kBrowseMode:
            return BrowseOptionProperty(kSelectionMode, call);
        case kBrowseStart:
            return BrowseOptionProperty(kStartPath, call);
        case kBrowsePatternLabel:
            return BrowseOptionProperty(kPatternLabel, call);
        case kBrowseButtonText:
            return BrowseOptionProperty(StdPath::kButtonText, call);
        case kSize:
        case kWidth:
        case kHeight:
            return PartSizeProperty(this, kMainPart, 0, PropPair(id - kSize), call);
        case kScrollbar:
            if (call.IsRead()) return call.Give(text && TGetFlags(text->textRec) & kVerticalBar);
            return text ? SetTextVScrollbar(text, call.TakeBool()) : call.Fail(kErrNoPart);
        case kTakesDrops:
            return DragOptionProperty(this, Annex::kDropText, call);
        case kShowsAll:
            if (call.IsRead()) return call.Give(!(objFlags & kAbbreviates));
            objFlags = call.TakeBool() ? objFlags & ~uint32_t{kAbbreviates} : objFlags | kAbbreviates;
            oUpdate(this, 0);
            SetHeapDocMod(heap, kPartRestyled);
            return kReplyRedrawn;
        case kIsShortened: {
            if (!call.IsRead()) return call.Fail(kErrReadOnly);
            ShowPath(ShownValueOf(this));
            return call.Give(text && ShowsShortPath());
        }
        default:
            return ButtonProperty(id - kButtonShows, call);
    }
}

uint32_t StdPath::BrowseOptionProperty(int32_t member, PropCall& call) {
    if (MgErr err = AllocBrowseOptions()) return call.Fail(err);
    QXDataPtr option = BrowseOption(member);
    QXDataPtr value = call.Value();
    if (!value.data) return 0;
    if (member == kSelectionMode) {
        if (call.IsRead()) return call.Give(FileDialogModeIndex(option.GetInt32()));
        option.SetInt32(FileDialogModeCode(value.GetInt32()));
    } else if (MgErr err = call.IsRead() ? value.CopyFrom(option) : option.CopyFrom(value)) {
        return call.Fail(err);
    }
    if (!call.IsRead()) SetHeapDocMod(heap, kLooksChanged);
    return 0;
}
uint32_t StdPath::BrowseOptionsProperty(int32_t members, PropCall& call) {
    const QXDataPtr all = call.Value();
    if (!all.data) return 0;
    if (!all.type.IsCluster() || all.ArrayElementCount() != members) return call.Fail(kErrBadArg);
    for (int32_t i = 0; i < members; i++) {
        const QXDataPtr value = all.Element(i);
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

uint32_t StdPath::ButtonProperty(uint32_t id, PropCall& call) {
    enum { kShows = 0, kDisabled = 1, kBounds = 9 };
    Part* const button = FindPart(this, kBrowsePart);
    if (!button) return call.Fail(kErrNoPart);
    switch (id) {
        case kShows:
            if (call.IsRead()) return call.Give(!button->IsHidden());
            if (call.TakeBool() == !button->IsHidden()) return 0;
            ShowHidePart(this, kBrowsePart, call.TakeBool());
            SetHeapDocMod(heap, kPartRestyled);
            MakeRoomForButton();
            return kReplyRedrawn | kReplyLookChanged | kReplyResized;
        case kDisabled: {
            const int32_t state = call.TakeInt32();
            if (call.IsRead()) return call.Give(int32_t(ObjDisabledState(button, true)));
            if (state < 0 || state > int32_t(kObjIsGreyed)) return call.Fail(kErrBadValue);
            button->objFlags &= ~uint32_t{kObjGreyed | kObjDisabled};
            if (state) button->objFlags |= state == int32_t(kObjIsGreyed) ? kObjGreyed | kObjDisabled : kObjDisabled;
            oUpdate(button, 0);
            return kReplyRedrawn;
        }
        case kBounds: {  // left, top, right and bottom, on the panel
            if (!call.IsRead()) return call.Fail(kErrReadOnly);
            Rect place = button->bounds;
            ObjRectToOutermostPane(button, &place);
            const QXDataPtr value = call.Value();
            if (!value.data) return 0;
            if (!value.type.IsCluster() || value.ArrayElementCount() != 4) return call.Fail(kErrBadArg);
            const int16_t edges[] = {place.left, place.top, place.right, place.bottom};
            for (int32_t i = 0; i < 4; i++) value.Element(i).SetInt32(edges[i]);
            return 0;
        }
        default:
            return call.Fail(kErrNotServed);
    }
}
