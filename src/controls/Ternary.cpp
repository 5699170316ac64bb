/*
 * Draws and operates a check box whose integer value shows as off, on or mixed. Mouse turns a
 * press on the box or its text into a track action, Doit hands the events of that action to Press,
 * and a release inside leads to Advance, which backs up and writes the next value. The toggle
 * action and the space key reach Advance through Doit as well. While the button is held, Press
 * keeps the tracked object and gPointerInside current, and Face needs both to pick what Draw
 * shows. The property rows at the end give programs access to the texts and settings.
 */
#include "controls/Ternary.h"

#include <algorithm>
#include <string>
#include <vector>

#include "controls/TextBoxes.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/TrackedObject.h"
#include "panel/ControlProperties.h"
#include "panel/KeyMap.h"
#include "qxrt/Errors.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<Ternary> gClass(kTernaryClass, "Ternary", kDDOClass, "DDO ");

static constexpr int32_t kStates = 3;
// One flag serves all check boxes, so it means something only together with GetTrackedObj. Press
// sets it on each event and clears it at the release.
static bool gPointerInside;  // the pointer is over the check box that is held

BasicObject* Ternary::Init(Point, int16_t) {
    DbgMsg(kDWarn) << "Three-state check boxes come with their panels";
    return nullptr;
}
MultiLabel* Ternary::Text() const {
    // The class is tested before the cast, because the part with this ID may be absent or of
    // another class. Callers have to expect null.
    Part* const text = FindPart(this, kCheckTextPart);
    return ObjIsKindOf(text, kMultiLabelClass) ? static_cast<MultiLabel*>(text) : nullptr;
}

// Reduces a stored integer to one of the three states, so that the result can serve as an index of
// a face. Null and types that aren't integers give off, and any integer besides 0 and 1 gives
// mixed: 7 and -1 both become 2.
int32_t Ternary::StateOf(const void* value) const {
    const TDImpPtr type = ObjGetTDR(this);
    if (!value || !type.IsInteger()) return kOff;
    const int32_t state = QXDataPtr{type, const_cast<void*>(value)}.GetInt32();
    return state == kOff || state == kOn ? state : int32_t{kMixed};
}
// Each state has a second face, for while the check box is held. One text may serve all states.
int16_t Ternary::Face(int32_t id, int32_t state) const {
    // With a single text there is no second entry to choose, so index 0 serves every state, held
    // or not.
    if (id == kCheckTextPart && Text() && Text()->TextCount() == 1) return 0;
    // The held faces follow the three plain ones: mixed is 2, and 2 + 3 = 5 while held. The test
    // for the tracked object keeps other check boxes from drawing as held when they are redrawn at
    // the same time.
    return int16_t(gPointerInside && GetTrackedObj() == this ? state + kStates : state);
}

void Ternary::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    // A caller without a value at hand passes null, and then the value comes from the owner.
    const int32_t shown = StateOf(data ? data : ShownValueOf(this)),
                  state = ObjBlinkDrawState(this, CheckDrawState(heap, mode));
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        const int32_t id = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object)->partID : 0;
        int16_t face = Face(id, shown);
        // Just the text and the box, and these only if their class can hold several faces, get the
        // index of the face as their data. Other parts get null.
        const bool hasFaces = (id == kCheckTextPart && object->IsKindOf(kMultiLabelClass)) ||
                              (id == kCheckBoxPart && object->IsKindOf(kMultiCosmeticClass)) ||
                              (id == kCheckBoxPart && object->IsKindOf(kBigMultiCosmeticClass));
        DrawPart(this, hasFaces ? &face : nullptr, object, state);
    });
    DrawMarks();
}
uint32_t Ternary::DisplayVal(const void* old, const void* value, int32_t) {
    if (!value) return kReplyFailed;
    // States are compared, not raw integers: going from 2 to 9 stays mixed and needs no redraw. A
    // null old value skips the comparison and so forces one.
    if (!ObjIsShown(this) || (old && !gPanelState.displayUnchanged && StateOf(old) == StateOf(value))) return 0;
    oUpdate(this, 1);
    for (const int32_t id : {kCheckTextPart, kCheckBoxPart})
        if (Part* const part = FindPart(this, id)) oUpdate(part, 0);
    return kReplyRedrawn;
}

void Ternary::GetRect(Rect* out, int32_t selector) {
    DDO::GetRect(out, selector);
    // Selector 3 asks for a rectangle that also takes in the visible text, with one pixel more on
    // each side. A text from 10 to 50 counts as 9 to 51. For other selectors the result of
    // DDO::GetRect stands.
    const Part* const text = selector == 3 ? FindPart(this, kCheckTextPart) : nullptr;
    if (!text || text->IsHidden()) return;
    Rect place = text->bounds;
    DInsetRect(&place, -1, -1);
    DUnionRect(&place, out);
}
uint32_t Ternary::ResetPartSize() {
    constexpr int32_t kSize = 13;
    Part* const box = FindPart(this, kCheckBoxPart);
    if (!box) return 0;
    // The bounds are copied, since Size changes them and the reply depends on comparing before
    // with after. The name old, in contrast, refers to the live bounds of the box, so place has to
    // be worked out before the box is sized.
    const Rect before = bounds, &old = box->bounds;
    // The top left corner stays where it is. The additions are pinned to 16 bits, so a box near
    // the end of the coordinate range can't wrap round to negative numbers.
    const Rect place = {old.top, old.left, PinnedAdd16(old.top, kSize), PinnedAdd16(old.left, kSize)};
    if (box->Size(&place, 0)) return kReplyFailed;
    Size(nullptr, 0);
    return DEqualRect(&before, &bounds) ? 0 : uint32_t{kReplyResized};
}

// What the user does.

uint32_t Ternary::Advance() {
    // Moves the value on by one step and shows it. The backup comes before the write, and if it
    // fails, or there is no integer to write to, the value stays as it was.
    void* const data = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    const TDImpPtr type = ObjGetTDR(this);
    if (!data || !type.IsInteger() || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    const int32_t state = StateOf(data);
    // The cycle is off, on, mixed, off, or just off and on with kHasTwoStates. A mixed value goes
    // to off in both cases, so a 2 left over from three states disappears at the next click.
    const int32_t next = state == kOff ? kOn : state == kMixed || objFlags & kHasTwoStates ? kOff : kMixed;
    QXDataPtr{type, data}.SetInt32(next);
    return kReplyValueChanged | DisplayObjNow(this, nullptr, data, 0);
}
uint32_t Ternary::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    // DDO::Mouse goes first, and record.partID is read after it. Its answer is kept for everything
    // but a press on the text or the box of a control that can be operated and isn't disabled.
    const uint32_t action = DDO::Mouse(tool, at, record);
    const bool isPress = tool.kind == kPressTool && (record.partID == kCheckTextPart || record.partID == kCheckBoxPart);
    if (!action || !isPress || !PartIsOperable(this) || ObjIsDisabled(this, true)) return action;
    EndAtControl(at, this);
    record.track.heap = heap;
    record.track.object = this;
    return kTrackAction;
}
uint32_t Ternary::Press(int32_t event, Point where) {
    const auto isOver = [&](int32_t id) {
        const Part* const part = FindPart(this, id);
        return part && !part->IsHidden() && DPtInRect(PackPoint(where), &part->bounds);
    };
    // The hit test uses the present bounds of both parts at each event, so the pointer may slide
    // from the box to its text without leaving the control. The old flag is saved before it is
    // overwritten below.
    const bool isInside = isOver(kCheckTextPart) || isOver(kCheckBoxPart), wasInside = gPointerInside;
    const bool isUp = event == weMouseUp || event == weAbortTrack;
    // Tracked object and flag are cleared before Advance, so the new value is drawn with its plain
    // face and not the held one.
    SetTrackedObj(isUp ? nullptr : this);
    gPointerInside = isInside && !isUp;
    // A click counts if the pointer was inside at the previous event and at the release. An
    // aborted track ends here without changing the value.
    if (isUp && wasInside && isInside && event == weMouseUp) return Advance();
    // Redraws when the pointer crosses the edge, as only then does the face differ. Answering
    // kReplyTrackOn asks for further events until the button is up.
    if (wasInside != gPointerInside) oUpdate(this, 0);
    return isUp ? 0 : uint32_t{kReplyTrackOn};
}
uint32_t Ternary::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = at && at->part == kObjectItself;
    // DDO::Doit may delete the control. Without this watcher the lines after the call could read
    // members of an object that is gone.
    const ObjWatcher self(this);
    const uint32_t reply = DDO::Doit(at, action, record);
    if (!self || reply & kReplyFailed) return reply;
    if (reply & kReplyTextEdited && record.partID == kCheckTextPart) SetHeapDocMod(heap, kLooksChanged);
    const bool mayChange = PartIsOperable(this) && !ObjIsHidden(this, true) && !ObjIsDisabled(this, true);
    if (!isForItself || !mayChange) return reply;
    // The track bit of the base class is removed, so Press alone decides whether tracking goes on.
    // Otherwise it could continue after the release.
    if (action == kTrackAction) return (reply & ~uint32_t{kReplyTrackOn}) | Press(record.event.what, record.where);
    if (action == kToggleAction) return reply | Advance();
    const bool isKey = record.event.what == weKey;  // one that is held switches once
    const InputEvent& key = record.event.input;
    // Space with a command modifier is left alone, as it may be a shortcut.
    const bool isSpace = key.virtualKey == vkAscii && key.character == ' ' && !(key.modifiers & kCommandModifiers);
    return action == kEventAction && isKey && isSpace && !(reply & kReplyNotTaken) ? reply | Advance() : reply;
}

// Properties.

// One text for all states, or one for each, and then one for each while the check box is held.
uint32_t Ternary::TextsProperty(PropCall& call) {
    constexpr int32_t kTexts = 2 * kStates;
    MultiLabel* const text = Text();
    QXDataPtr value = call.Value();
    if (!text) return call.Fail(kErrNoPart);
    if (!value.data || !value.type.IsArray()) return 0;
    if (call.IsRead()) {
        // Reading gives as many elements as there are texts, and each is copied by its length
        // byte, since these are Pascal strings.
        if (const MgErr err = value.SetArraySize(text->TextCount())) return call.Fail(err);
        for (int32_t i = 0; i < text->TextCount(); i++) {
            ConstPStr const one = CPStrIndex(text->buf, i);
            const std::string shown(reinterpret_cast<const char*>(one + 1), one[0]);
            if (const MgErr err = value.Element(i).SetString(shown)) return call.Fail(err);
        }
        return 0;
    }
    const int64_t given = value.ArrayElementCount();
    // One text or at least six are accepted. None, or two to five, fail, and with eight the first
    // six are used.
    if (given != 1 && given < kTexts) return call.Fail(kErrWrongTextCount);
    // All strings are fetched before the label is touched, so an element that can't be read leaves
    // the old texts whole.
    std::vector<std::string> texts(given == 1 ? 1 : kTexts);
    for (size_t i = 0; i < texts.size(); i++)
        if (const MgErr err = value.Element(int32_t(i)).GetString(&texts[i])) return call.Fail(err);
    // Entries are removed or added at the end until the count fits, and the loop after that fills
    // them. Going from six to one takes out the entries 5 down to 1.
    constexpr uint8_t kEmpty[] = {0};
    while (text->TextCount() > int32_t(texts.size())) CPStrRemove(text->buf, text->TextCount() - 1);
    while (text->TextCount() < int32_t(texts.size()))
        if (const MgErr err = CPStrInsert(text->buf, kEmpty, text->TextCount())) return call.Fail(err);
    for (size_t i = 0; i < texts.size(); i++)
        if (const MgErr err = text->SetEntry(int32_t(i), texts[i])) return call.Fail(err);
    // Updates before and after the new size cover the old area as well as the new one, for the
    // text may shrink or grow.
    oUpdate(this, 0);
    // The index may point past a shortened list: 4 is pulled back to 0 when one text is left.
    text->ReplaceText(std::clamp(text->index, 0, text->TextCount() - 1));
    text->Size(nullptr, 0);
    oUpdate(this, 0);
    call.partID = kCheckTextPart;
    call.partOrder = 0;
    SetHeapDocMod(heap, kLooksChanged);
    return kReplyRedrawn | kReplyLookChanged | kReplyResized;
}

// The flag is the reverse of the property: a clear bit means three states. Switching to two leaves
// a mixed value in place until Advance replaces it.
static uint32_t HasThreeStates(Ternary* box, PropCall& call) {
    if (call.IsRead()) return call.Give(!(box->objFlags & Ternary::kHasTwoStates));
    box->objFlags = call.TakeBool() ? box->objFlags & ~Ternary::kHasTwoStates : box->objFlags | Ternary::kHasTwoStates;
    SetHeapDocMod(box->heap, kLooksChanged);
    return kReplyLookChanged;
}
// The size can be read but not set, in keeping with the fixed 13 by 13 of ResetPartSize.
static uint32_t BoxSize(Ternary* box, PropPair which, PropCall& call) {
    return call.IsRead() ? PartSizeProperty(box, Ternary::kCheckBoxPart, 0, which, call)
                         : call.Fail(kErrFixedSizeOfButton);
}

static constexpr PropRow kRows[] = {
    {0x33AFA000, By<&Ternary::TextsProperty>},
    {0x33AFA001, By<HasThreeStates>},
    {0x33AFA002, 0x33AFA004, By<BoxSize>},
    {0x33AFA005, By<PropertyOfPart, Ternary::kCheckTextPart, 0u>, kPropTextRef, kPropRefFlags},
    {0x33AFA006, By<KeyBindingProperty, KeyAction::Toggle>},
};
static const PropRows gProperties(kTernaryRefClass, kRows);
