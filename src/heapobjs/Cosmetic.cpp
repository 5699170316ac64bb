/*
 * Draws and edits a panel object that consists of one image in two colours. The object owns its
 * image: Dispose gives it up, and CompleteCopy gets a copy one of its own. Loading, moving and
 * sizing pass the bounds on to the image, so that the two stay in step. Mouse turns a click into
 * an action and fills in the record, and Doit carries out actions, among them colours, properties
 * and the next frame of an animation.
 */
#include "heapobjs/Cosmetic.h"

#include <algorithm>

#include "QXManager/Colors.h"
#include "heapobjs/Animations.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/TrackedObject.h"
#include "panes/Pane.h"
#include "panes/PaneHierarchy.h"
#include "qxrt/Errors.h"
#include "qxrt/Images.h"
#include "qxrt/Time.h"
#include "vi/VI.h"

static HeapClassRegistration<Cosmetic> gClass(kCosmeticClass, "Cosmetic", kPartClass, "COSM");

static const SaveField kFields[] = {
    SavedByClass("image"),
    Saved<&Cosmetic::fgColor>("fgColor", kSaveColor),
    Saved<&Cosmetic::bgColor>("bgColor", kSaveColor),
};
const HeapObjSaveTable& Cosmetic::Table() {
    static const HeapObjSaveTable table(kFields, &Part::Table());
    return table;
}

SaveLoadErr Cosmetic::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    return tag.id == SaveTag("image") ? LoadImageField(load, &image) : Part::LoadObjectData(load, tag, field);
}

MgErr Cosmetic::EndLoadData(HeapLoad& load) {
    // Image and bounds are separate fields, so the image can be placed only after both are loaded.
    PlacePanelImage(image, bounds);
    return Part::EndLoadData(load);
}

uint32_t Cosmetic::OffsetBy(Point offset) {
    const Rect old = bounds;
    const uint32_t reply = Part::OffsetBy(offset);
    // A copy of the bounds, so the call below cannot change them; Size passes the bounds
    // themselves.
    Rect now = bounds;
    if (owner) MovePanelImage(image, old, &now);  // a copy without an owner still shares the original's image
    return reply;
}
uint32_t Cosmetic::Size(const Rect* r, int32_t changedPart) {
    const Rect old = bounds;
    const uint32_t reply = Part::Size(r, changedPart);
    MovePanelImage(image, old, &bounds);
    return reply;
}

MgErr Cosmetic::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // A set scratch means that the object already has its copy, so a second call makes no other.
    if (ObjGetScratch(this)) return kErrNone;
    if (MgErr err = BasicObject::CopyToHeap(to, offset, flags)) return err;
    BasicObject* copy = ObjGetScratch(this);
    // Must come before OffsetBy, which would otherwise move the image that the copy still shares
    // with the original. CompleteCopy moves the copy's image later.
    copy->owner = nullptr;
    copy->OffsetBy(offset);  // a virtual call, which also moves what derived classes add
    return kErrNone;
}

uint32_t Cosmetic::SetColors(int32_t, int32_t, uint32_t fore, uint32_t back, uint32_t mask) {
    constexpr uint32_t kFore = 0x100, kBack = 0x200, kNewColors = 0x100;
    const uint32_t newFore = mask & kFore ? fore : fgColor, newBack = mask & kBack ? back : bgColor;
    // Colours not chosen by mask keep their values. Without a change there is no redraw, and the
    // reply is 0.
    if (newFore == fgColor && newBack == bgColor) return 0;
    fgColor = newFore;
    bgColor = newBack;
    oUpdate(this, 0);
    return kNewColors;
}

MgErr Cosmetic::Dispose(int32_t) {
    QXDisposeImage(std::exchange(image, 0));
    return kErrNone;
}
MgErr Cosmetic::CompleteCopy(BasicObject* source, int32_t mode) {
    const MgErr err = QXCopyImage(&image);
    // The copy started with the source's handle. If it kept that after a failure, disposing of the
    // copy would dispose of the original's image.
    if (err) image = 0;
    Rect now = bounds;
    // Starts from the source's bounds, since the copy's bounds have moved but its image has not.
    MovePanelImage(image, static_cast<const Cosmetic*>(source)->bounds, &now);
    const MgErr failed = Part::CompleteCopy(source, mode);
    return err ? err : failed;
}

void Cosmetic::Draw(void*, int32_t mode) {
    constexpr uint32_t kCanvasBehind = kNoColor + 0x37;
    if (IsHidden() || !image) return;
    // With this value in either colour, the image is not drawn; the background is painted instead.
    if (fgColor == kCanvasBehind || bgColor == kCanvasBehind) {
        return PaintBackground(bounds, kNoColor, false);
    }
    const BlinkColors shown = mode == kDrawBlinkOn ? GetBlinkColors() : BlinkColors{fgColor, bgColor};
    // Packs the foreground into the low 32 bits and the background into the high ones.
    const ColorPair colors = shown.fore | uint64_t{shown.back} << 32;
    constexpr ColorPair kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
    IDraw(image, nullptr, &bounds, colors, kBlackOnWhite);
    ALAddAnimationToList(this);
}

void Cosmetic::DrawOutline(Point offset, uint32_t mode) {
    constexpr uint32_t kStaysPut = 0x100, kHasNoFrame = 0x2000, kOfMoving = 0x7, kInvalidate = 0x20;
    // kStaysPut suppresses the outline only for the modes in kOfMoving, kHasNoFrame for every
    // mode.
    if ((objFlags & kStaysPut && mode & kOfMoving) || objFlags & kHasNoFrame) return;
    Rect frame = bounds;
    DOffsetRect(&frame, offset.h, offset.v);
    // The frame lies one pixel outside: bounds from 10 to 20 give a frame from 9 to 21.
    DInsetRect(&frame, -1, -1);
    if (mode & kInvalidate)
        InvalObj(heap, &frame);
    else
        DFrameRect(&frame);
}

uint32_t Cosmetic::PrepareGrow(uint32_t options, GrowRecord& grow) {
    constexpr uint32_t kSizedByOwner = 0x20, kGrowsFreely = 0x1;
    constexpr uint16_t kWholeFrame = 0x4;
    constexpr int32_t kLargest = 16000;
    if (objFlags & kSizedByOwner) return Part::PrepareGrow(options, grow);
    grow.growable = 1;
    grow.modifiers = options & kGrowsFreely ? kWholeFrame : uint16_t{0};
    grow.handlesArea = bounds;
    const VirtualInstrument* const vi = HeapGetVI(heap);
    grow.minHeight = grow.minWidth = vi && vi->GetKind() == kControlVI ? 1 : 5;
    // The limit is never below the present size: a height of 20000 gives 20000, not 16000, so a
    // large object is not forced to shrink.
    grow.maxHeight = int16_t(std::max<int32_t>(kLargest, RectHeight(&bounds)));
    grow.maxWidth = int16_t(std::max<int32_t>(kLargest, RectWidth(&bounds)));
    grow.verticalStep = grow.horizontalStep = 1;
    return PassGrowInfoToOwner(this, options, grow, true);
}

// Takes clicks only where the image has pixels. The mouse is followed on parts that can be pressed.
uint32_t Cosmetic::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (tool.kind == kHitTestTool) return Part::Mouse(tool, at, record);
    if (!at || IsHidden() || !DPtInRect(PackPoint(tool.where), &bounds)) return 0;
    if (image && IPtInImage(PackPoint(tool.where), image, &bounds) != 1) return 0;
    InitDoitRec(at, this, FourCC("COSM"), kObjectItself, 0);
    // From here on the click counts as taken; Doit does nothing for kSwallowedAction.
    if (partID == kTabEditPart) return kSwallowedAction;
    if (tool.kind & 1) {  // only until the pointer moves, since another object may lie over a part of this one
        record.cursor = 0;
        return kIdleAction;
    }
    // Only an object without a part id opens its own pop-up menu; on a part, the click is
    // swallowed.
    if (tool.kind == kPopUpTool && !(objFlags & kObjNoPopUp) && !partID) {
        record.popUp.object = this;
        return kPopUpAction;
    }
    if (tool.kind != kPressTool || !PartIsOperable(this)) return kSwallowedAction;
    record.track = {heap, this, tool.where, 0};
    return kTrackAction;
}

uint32_t Cosmetic::AdvanceAnimation(ActionRecord& record) {
    constexpr uint32_t kNever = 0x7FFFFFFF;
    if (IsHidden() || !image) {
        // Ends the animation. Draw, which returns early on the same condition, enters the object
        // in the list again once it shows.
        record.frame.nextMs = kNever;
        record.frame.stop = true;
        return 0;
    }
    Draw(nullptr, kDrawAll);
    // Must follow Draw, which would paint over the grey.
    if (record.frame.greyed) PaintRectOrGreyOut(bounds, record.frame.greyColor, true);
    record.frame.nextMs = uint32_t(IGetCurFrameDelay(image, MilliSecs()));
    return 0;
}
uint32_t Cosmetic::Doit(DoitStep, uint32_t action, ActionRecord& record) {
    switch (action) {
        case kPopUpAction:
            return objFlags & kObjNoPopUp ? 0 : oInternalPopUp(this, record);
        case kColorAction:
            if (!CosmeticIsOperablePart(this) || !record.colors.mask) return 0;
            return SetColors(0, 0, record.colors.fore, record.colors.back, record.colors.mask);
        case kTrackAction:
            SetTrackedObj(this);
            return kReplyTrackOn;
        case kPropertyAction:
            return record.property ? Property(*record.property) : 0;
        case kMethodAction:
            return record.method ? Method(*record.method) : 0;
        case kBlinkAction:
            return AdvanceAnimation(record);
        default:
            return 0;
    }
}
uint32_t Cosmetic::InternalPopUp(ActionRecord& record) {
    record.popUp.section++;
    return 0;
}

static uint32_t Size(Cosmetic* cosmetic, PropPair which, PropCall& call) {
    return ObjSizeProperty(cosmetic, cosmetic, {1, 1}, which, call);
}
static uint32_t Colors(Cosmetic* cosmetic, PropPair which, PropCall& call) {
    // Any cosmetic gives its colours, but only operable parts take new ones.
    if (!call.IsRead() && !CosmeticIsOperablePart(cosmetic)) return call.Fail(kErrNoColors);
    return CosmeticColorsProperty(cosmetic, which, call);
}
uint32_t CosmeticVisibleProperty(Cosmetic* cosmetic, PropCall& call) {
    if (call.IsRead()) return call.Give(!cosmetic->IsHidden());
    // Setting the present state again neither redraws nor marks the panel as changed.
    if (call.TakeBool() == !cosmetic->IsHidden()) return 0;
    // Called before and after the flag flips: one of the two calls finds the object shown, so its
    // area is updated on hiding as well as on showing.
    oUpdate(cosmetic, 0);
    cosmetic->objFlags ^= kObjHidden;
    oUpdate(cosmetic, 0);
    SetHeapDocMod(cosmetic->heap, kLooksChanged);
    if (cosmetic->partID >= kNumberTextPart && cosmetic->partID <= kRingTextPart) call.partID = 0;
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}
static uint32_t OwningPane(Cosmetic* cosmetic, PropCall& call) {
    return call.IsRead() ? PropertyOfSubObject(FindOwningPane(cosmetic), 0, call) : call.Fail(kErrReadOnly);
}

static constexpr PropRow kRows[] = {
    {0x632CC00, 0x632CC02, By<Size>},
    {0x632CC03, 0x632CC05, By<Colors>},
    {0x632CC06, By<CosmeticVisibleProperty>, kPropBool, kPropStateFlags},
    {0x632CC07, By<OwningPane>, kPropPaneRef, kPropRefFlags},
};
static const PropRows gProperties(kDecorationRefClass, kRows);

uint32_t Cosmetic::Traverse(ObjTraversal& walk) {
    // Leaves out a named part together with whatever Part::Traverse would visit from it.
    if (partID && walk.options & ObjTraversal::kSkipNamedParts) return 0;
    return Part::Traverse(walk);
}
