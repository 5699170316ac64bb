/*
 * Shows a variant as read-only text in a label that is part of the control. Drawing, a newly
 * arriving value and an edit that got through each convert the variant anew: CopyText makes a text
 * handle, and its callers show it and release it. Mouse and Doit let the DDO base class act first
 * and then add scrolling and text events, except that Doit stops keys that would change the text
 * before the base class sees them.
 */
#include "controls/VariantControl.h"

#include "UDClass/ClassDataVisitor.h"
#include "controls/TextBoxes.h"
#include "heapobjs/Label.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Variant.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<StdQxVariant> gClass(kVariantClass, "QxVariant", kDDOClass, "DDO ");

BasicObject* StdQxVariant::Init(Point, int16_t) {
    DbgMsg(kDWarn) << "Variants come with their panels";
    return nullptr;
}
uint32_t StdQxVariant::Size(const Rect* r, int32_t changedPart) {
    if (changedPart) changedPart = AdjustMaster(this, changedPart);
    return DDO::Size(r, changedPart);
}

// The value is the address of a QxVariant pointer, not the pointer itself. The flags become mode
// bits: type alone gives 1, data alone 2, both 3. When the conversion reports an error, whatever
// handle it left is released here, so that callers get either usable text or null.
LStrHandle StdQxVariant::CopyText(const void* value) const {
    LStrHandle text = nullptr;
    if (!value || !ObjGetTDR(this).IsVariant()) return nullptr;
    const int32_t mode = (objFlags & kShowsType ? 1 : 0) | (objFlags & kShowsData ? 2 : 0);
    if (!QxVariantGetContentsAsText(*static_cast<QxVariant* const*>(value), mode, &text)) return text;
    DSDisposeHandle(reinterpret_cast<UHandle>(text));
    return nullptr;
}
void StdQxVariant::ShowText(const void* value) {
    static constexpr LStr kNone = {};
    Label* const label = TextOfBox(this);
    if (!label) return;
    const LStrHandle text = CopyText(value);
    // Without text the label is emptied, so that it doesn't go on showing the former value.
    label->ShowText(text ? **text : kNone);
    DSDisposeHandle(reinterpret_cast<UHandle>(text));
}

void StdQxVariant::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    const void* const value = data ? data : ShownValueOf(this);
    // Must come before the parts are drawn, because the label is drawn as one of them.
    ShowText(value);
    const int32_t state = CheckDrawState(heap, mode);
    ForEachPartFromBack([&](BasicObject* part) {
        if (!part->IsHidden() || gPanelState.drawEverything) DrawPart(this, nullptr, part, state);
    });
    DrawMarks();
    const TDImpPtr type = ObjGetTDR(this);
    if (value && type.IsVariant() && ContainsPlaceholderData(type, value))  // objects in it whose class is missing
        PaintBackgroundInContainer(this, bounds, GetObjCanvasColor(this, kCanvasColor), true);
}
uint32_t StdQxVariant::DisplayVal(const void*, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "StdQxVariant::DisplayVal: no execute data";
        return kReplyFailed;
    }
    Label* const label = ObjIsShown(this) ? TextOfBox(this) : nullptr;
    // The conversion is skipped when nobody can see the label. The reply is then 0, which isn't a
    // failure.
    const LStrHandle text = label && !label->IsHidden() ? CopyText(value) : nullptr;
    // The "or" keeps a greyed state that is already set, even if this object and its owners aren't
    // greyed.
    const PanelStateScope greyed(gPanelState.displayToGreyed,
                                 gPanelState.displayToGreyed || ObjOrOwnerIsGreyed(this, true));
    const uint32_t reply = text ? label->DisplayVal(nullptr, *text, 0) : 0;
    DSDisposeHandle(reinterpret_cast<UHandle>(text));
    return reply;
}

uint32_t StdQxVariant::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = DDO::Mouse(tool, at, record);
    // A hit test gets the base class's answer unchanged, without scrolling or moving the event
    // target.
    if (tool.kind == kHitTestTool) return action;
    if (action == kWheelAction) return TextBoxWheelAction(this, at, record);
    if (action == kEventAction && record.partID == kTextPart) PutTextEventTarget(this, at, record);
    return action;
}
static bool ChangesText(const WEvent& event) {
    if (!IsKey(event)) return false;
    switch (event.input.virtualKey) {
        case vkInsert:  // with Control, Insert copies
            return !(event.input.modifiers & kMenuModifier);
        case vkClear:
        case vkDelete:
        case vkAscii:
        case vkUnicodeChar:
        case vk2ByteChar:
        case vk4ByteChar:
        case vkCut:
        case vkPaste:
            return true;
        default:
            return false;
    }
}
uint32_t StdQxVariant::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = at && at->part == kObjectItself;
    if (action == kEventAction && ChangesText(record.event)) return 1;
    // Handling the action may delete this object. The watcher then turns false, and no member may
    // be used any more; hence the test after each call that can run such handling.
    const ObjWatcher self(this);
    uint32_t reply = DDO::Doit(at, action, record);
    if (!self || reply & kReplyFailed || !isForItself) return reply;
    if (action == kScrollAction) return reply | ScrollTextBox(this, record);
    if (action == kEventAction) reply = LabelPartDoit(this, nullptr, kTextPart, record, reply);
    if (!self || !(reply & kReplyTextEdited)) return reply;
    // If the label was edited all the same, the variant's own text is put back, and the flag is
    // removed so that the caller doesn't hear of an edit.
    ShowText(ShownValueOf(this));
    return reply & ~uint32_t{kReplyTextEdited};
}
