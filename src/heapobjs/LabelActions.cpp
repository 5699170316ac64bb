// How labels handle the mouse and the keys. Texts in controls get their events through these functions, too.
#include "QXManager/TextRecord.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/LabelLinks.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/UnitLabels.h"

static bool ShowsValue(const Label* label) {
    return label->partID >= kNumberTextPart && label->partID <= kRingTextPart;
}
// Whether the mouse may edit the label: comments and names only while the panel is edited.
static bool IsEditableByMouse(const Label* label) {
    if (label->objFlags & kNoTextEdit) return false;
    // This part depends on whether it can be operated, not on whether the panel is being edited.
    if (label->partID == kSecondTextPart) return PartIsOperable(label);
    return ShowsValue(label) || IsUnitLabel(label->partID) || (HeapTakesAllInput(label->heap) && !gPanelState.typeDef);
}

uint32_t Label::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    constexpr int32_t kIBeam = 11, kLyingIBeam = 70;
    const uint32_t action = Cosmetic::Mouse(tool, at, record);
    if (!action || !textRec || (tool.kind != kPressTool && tool.kind != kOtherTool)) return action;
    const int32_t place = TFindPart(textRec, tool.where);
    // A press on a link is used up by opening it, so it neither starts an edit nor moves the
    // caret.
    if (tool.kind == kPressTool && place == kInText && OpenLinkAt(this, tool.where)) return kSwallowedAction;
    const bool inBar = place == kInVerticalBar || place == kInHorizontalBar;
    if (tool.kind == kOtherTool) {
        if (IsMainTextPart(this) && !(TGetFlags(textRec) & kPasswordText)) ShowClippedTextTip(this, tool.where);
        if (inBar || !IsEditableByMouse(this)) return action;
        record.cursor = place != kInText ? 0 : TGetFlags(textRec) & kRotatedText ? kLyingIBeam : kIBeam;
        return action;
    }
    const bool isBesideSwitch = partID == kTrueLabelPart || partID == kFalseLabelPart;
    if (isBesideSwitch && !HeapTakesAllInput(heap)) return action;  // a click there sets the switch
    // A press in a scroll bar gets through even when the label can't be edited, so that a long
    // text can still be scrolled.
    if (!inBar && (!IsEditableByMouse(this) || place == kOutsideText)) return kSwallowedAction;
    record.text = {heap, this, textRec, 0, 0, 0};
    return kEventAction;
}

uint32_t Label::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (action == kMenuCommandAction && LabelIsEdited(this)) return DoTextCommand(this, at, record);
    if (action != kEventAction) return Cosmetic::Doit(at, action, record);
    const bool isEdited = LabelIsEdited(this);  // before the event, which may end the edit
    // The reply starts with kReplyTrackOn for a label under edit. The handlers take the bit away
    // when the edit ends and add it when one begins.
    return IsHidden() ? 0 : LabelTextDoit(this, record, isEdited ? uint32_t{kReplyTrackOn} : 0);
}

// Moves a name to its place in new controls: above the control, at its left edge; for tab controls, below.
static uint32_t ToDefaultPlace(Label* label, MethodCall&) {
    BasicObject* const owner = label->owner;
    if ((label->partID != kLabelPart && label->partID != kCaptionPart) || !owner) return 0;
    const uint32_t wasHidden = label->objFlags & kObjHidden;
    // The label is hidden while its owner is measured, then gets back the bit it had before, so a
    // label that was hidden stays so.
    label->objFlags |= kObjHidden;
    Rect main = {}, whole = {};
    owner->GetRect(&main, 2);
    owner->GetRect(&whole, 3);
    label->objFlags = (label->objFlags & ~uint32_t{kObjHidden}) | wasHidden;
    const Rect& now = label->bounds;
    // With a control whose whole rectangle starts at 100 and a label 20 high, top is 80, and the
    // label ends where the control begins. Under a tab control, it starts at the bottom edge.
    const int32_t top = ObjClassId(owner) == kTabControlClass ? whole.bottom : whole.top - RectHeight(&now);
    oUpdate(label, 0);
    // The reference now follows the live bounds, so the offset has to be worked out before the
    // label moves. The updates on both sides cover the old place and the new.
    label->OffsetBy({int16_t(top - now.top), int16_t(main.left - now.left)});
    oUpdate(label, 0);
    SetHeapDocMod(label->heap, kObjAdopted);
    return kReplyResized;
}
static constexpr MethodRow kMethods[] = {{0x632D400, By<ToDefaultPlace>, kPropNoData, kPropLookFlags | kMethodForViewers}};
static const MethodRows gMethods(kTextRefClass, kMethods);

uint32_t Label::Message(int32_t code, ObjMessage& message) {
    if (code != kFontsMessage) return Cosmetic::Message(code, message);
    const Rect before = bounds;
    oUpdate(this, 0);
    if (Size(nullptr, 0)) return kReplyFailed;
    // A label that keeps its bounds reports nothing and leaves the document unmodified, though its
    // place has been updated by then.
    if (DEqualRect(&before, &bounds)) return 0;
    oUpdate(this, 0);
    message.partID = partID;
    message.partOrder = partOrder;
    SetHeapDocMod(heap, kLabelFitted);
    return kReplyResized;
}
