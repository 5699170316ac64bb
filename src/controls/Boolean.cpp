#include "controls/Boolean.h"

#include <algorithm>
#include <utility>

#include "heapobjs/Above.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SystemControls.h"
#include "heapobjs/TrackedObject.h"
#include "mgcore/Settings.h"
#include "panel/KeyMap.h"
#include "tdcore/SharedTDs.h"
#include "undo/Backups.h"
#include "vi/VIDisposal.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<StdBool> gClass(kBooleanClass, "Boolean", kDDOClass, "DDO ");

static const SaveField kFields[] = {Saved<&StdBool::MinButSize>("MinButSize", kSavePoint)};
const HeapObjSaveTable& StdBool::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

static bool gPointerInside;  // the pointer is over the Boolean that is held
static bool gBeforePress;    // the value before the press, which comes back on release

static bool ValueAt(const void* data) {
    return *static_cast<const uint8_t*>(data) != 0;
}

// The number of the face to show: 0 for false, 1 for true; while the button is held and will change, 3 and 2.
int16_t StdBool::Look(const void* value) const {
    const bool isTrue = value && ValueAt(value);
    const bool willChange = objFlags & kOnRelease && GetTrackedObj() == this && gPointerInside;
    return willChange ? int16_t(isTrue ? 2 : 3) : int16_t(isTrue);
}

// The text and the faces show the value of the Boolean, never one of their own.
void* StdBool::DataPtr(BasicObject* part, int32_t mode) {
    return part && part != this ? nullptr : DDO::DataPtr(this, mode);
}

MgErr StdBool::EndLoadData(HeapLoad& load) {
    // Files of these versions lack the last of six images of the desktop's buttons.
    constexpr uint32_t kFirstWithout = 0x8202000, kFirstWithAll = 0x8208003;
    constexpr int32_t kLastFace = 5;
    static constexpr int32_t kMissing[] = {0, 273, 688, 686};
    MultiCosmetic* const button = load.version >= kFirstWithout && load.version < kFirstWithAll ? Button() : nullptr;
    if (button && button->count == kLastFace + 1 && !button->entries[kLastFace].image) {
        const BooleanLook look = BooleanSystemLook(this, kLastFace);
        if (look != kOwnLook) button->entries[kLastFace].image = GetPanelImage(kMissing[look]);
    }
    return DDO::EndLoadData(load);
}

BasicObject* StdBool::Init(Point place, int16_t templateId) {
    if (!DDO::Init(place, templateId) || UseType(GetBooleanTDR())) return nullptr;
    dsw = 0;
    Part* const text = FindPart(this, kButtonPart) ? BoolTextInButton(this) : nullptr;
    if (text) {
        CentrePart(text, FindPart(this, kButtonPart)->bounds);
        Size(nullptr, kButtonTextPart);
    }
    RememberButtonSize();
    return this;
}

uint32_t StdBool::Redisplay() {
    const void* value = owner ? owner->DataPtr(this, kDataShown) : nullptr;
    return value ? DisplayObjNow(this, nullptr, value, 0) : uint32_t{kReplyFailed};
}
uint32_t StdBool::SetValue(bool newValue) {
    void* const value = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!value || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    *static_cast<uint8_t*>(value) = newValue;
    return kReplyValueChanged | Redisplay();
}

bool IsLatchedBoolean(const BasicObject* control) {
    return ObjClassId(control) == kBooleanClass && control->objFlags & StdBool::kLatches;
}
bool IsHeldUntilReleased(const BasicObject* control) {
    return ObjClassId(control) == kBooleanClass && control->objFlags & StdBool::kBackOnRelease &&
           IsBoolTracked(control);
}
// Whether a program takes back each press. It doesn't do so within clusters, and dialogs of the engine have none.
bool StdBool::IsLatched() const {
    return objFlags & kLatches && IsTopLevelDDO(this, true) && GetPanelDataSpace(heap);
}
uint32_t StdBool::Toggle() {
    const void* const value = owner ? owner->DataPtr(this, kDataWritten) : nullptr;
    if (!value) return kReplyFailed;
    const bool was = ValueAt(value);
    const VirtualInstrument* const vi = IsLatched() ? HeapGetVI(heap) : nullptr;
    // Until the program has taken a press, the next one is a press, too, and doesn't take it back.
    const bool staysPressed = vi && IsVIInUse(*vi) && was != ValueAt(owner->DataPtr(this, kDataDefault));
    return SetValue(staysPressed ? was : !was);
}

// Whether the pointer is where a release counts: a text beside the button counts, too, and what was pressed.
static bool IsOverButton(StdBool* object, int32_t pressedPart, Point where) {
    const Part* const button = FindPart(object, kButtonPart);
    Rect whole;
    object->GetRect(&whole, 0);
    if (!button) return DPtInRect(PackPoint(where), &whole);
    const auto isOver = [&](int32_t partID) {
        const Part* const part = FindPart(object, partID);
        return part && !part->IsHidden() && DPtInRect(PackPoint(where), &part->bounds);
    };
    return isOver(kButtonPart) || isOver(kButtonTextPart) || isOver(pressedPart);
}

// Follows the mouse while it holds the button. Replies without kReplyTrackOn end that.
uint32_t StdBool::PressForRelease(const ActionRecord& record) {
    const int32_t event = record.event.what;
    const bool isInside = event == weMouseDown || IsOverButton(this, record.partID, record.where);
    if (event == weMouseUp || event == weAbortTrack) {
        const bool changes = std::exchange(gPointerInside, false) && isInside && event == weMouseUp;
        return changes ? Toggle() : Redisplay();
    }
    SetTrackedObj(this);
    if (event == weMouseDown) gPointerInside = false;
    if (isInside == gPointerInside) return kReplyTrackOn;
    gPointerInside = isInside;
    return kReplyTrackOn | Redisplay();
}
// Whether a click belongs to the press before it, with which the program has ended: it would take it in its next run.
// While it runs, quick clicks on "Next" are presses of their own.
bool StdBool::IsSamePress(const ActionRecord& record) const {
    return record.event.input.modifiers & (kDoubleClick | kTripleClick) && !IsVIInUse(*HeapGetVI(heap));
}
uint32_t StdBool::Press(const ActionRecord& record) {
    const int32_t event = record.event.what;
    const void* const value = owner ? owner->DataPtr(this, kDataShown) : nullptr;
    if (!value) return kReplyFailed;
    const int32_t ownLabel = ValueAt(value) ? kTrueLabelPart : kFalseLabelPart;
    // A click on the text of the present value changes nothing.
    if (event == weMouseDown && (record.partID == ownLabel || (IsLatched() && IsSamePress(record)))) return 0;
    const bool isUp = event == weMouseUp || event == weAbortTrack;
    if (objFlags & kOnRelease) return PressForRelease(record);
    if (!(objFlags & kBackOnRelease)) return event == weMouseDown && !FindOwningCollection(this) ? Toggle() : 0;
    if (event == weMouseDown) {
        SetTrackedObj(this);
        gBeforePress = ValueAt(value);
        return kReplyTrackOn | Toggle();
    }
    if (!isUp) return kReplyTrackOn;
    if (!(objFlags & kLatches)) SetTrackedObj(nullptr);
    if (!owner->DataPtr(this, kDataIfThere)) return 0;
    return objFlags & kLatches ? uint32_t{kReplyValueChanged} : SetValue(gBeforePress);
}

uint32_t StdBool::TakeKey(const ActionRecord& record) {
    const void* const value = owner ? owner->DataPtr(this, kDataShown) : nullptr;
    if (!value) return kReplyFailed;
    constexpr uint32_t kOnlyEndsEdit = 0x100;  // see CommitHeapKeyFocus: nobody has pressed Enter
    const uint16_t key = record.event.input.virtualKey;
    if (key == vkEnter && record.event.input.modifiers & kOnlyEndsEdit) return 0;
    if (key == vkEnter || key == vkReturn) return EnterToggles(this) ? Toggle() : 0;
    if (key != vkAscii || record.event.input.modifiers & kCommandModifiers) return 0;  // "f" switches off, Ctrl+F not
    switch (record.event.input.character) {
        case '\n':
        case '\r':
            return EnterToggles(this) ? Toggle() : 0;
        case ' ':
            return Toggle();
        case '+':
        case '1':
        case 'T':
        case 't':
            return ValueAt(value) ? 0 : SetValue(true);
        case '-':
        case '0':
        case 'F':
        case 'f':
            return ValueAt(value) ? SetValue(false) : 0;
        default:
            return 0;
    }
}

// A text within the button keeps its distance from the edges. The button grows with it, and shrinks with it again to
// the size that the user gave it.
constexpr int32_t kMarginWidth = 8, kMarginHeight = 4;

static int32_t Width(const Rect& r) {
    return r.right - r.left;
}
static int32_t Height(const Rect& r) {
    return r.bottom - r.top;
}
static Rect Widened(const Rect& r, int32_t width, int32_t height) {  // by so much at each edge
    return {PinnedAdd16(r.top, -height), PinnedAdd16(r.left, -width), PinnedAdd16(r.bottom, height),
            PinnedAdd16(r.right, width)};
}

void StdBool::RememberButtonSize() {
    if (const Part* button = FindPart(this, kButtonPart))
        MinButSize = {int16_t(Height(button->bounds)), int16_t(Width(button->bounds))};
}
uint32_t StdBool::SizeButton(const Rect& r) {
    Part* const button = FindPart(this, kButtonPart);
    const Rect old = button->bounds;
    if (const uint32_t err = button->Size(&r, 0)) return err;
    oUpdate(button, 0);
    gPanelState.lastRect = old;
    return DDO::Size(nullptr, kButtonPart);
}

uint32_t StdBool::Size(const Rect* r, int32_t changedPart) {
    Part* const button = FindPart(this, kButtonPart);
    const Part* const text = changedPart == kButtonTextPart && button ? BoolTextInButton(this) : nullptr;
    if (text) {
        const int32_t wider = Width(text->bounds) + kMarginWidth - Width(button->bounds);
        const int32_t higher = Height(text->bounds) + kMarginHeight - Height(button->bounds);
        if (wider > 0 || higher > 0)
            return SizeButton(Widened(button->bounds, wider > 0 ? wider / 2 : 0, higher > 0 ? higher / 2 : 0));
    }
    const uint32_t err = DDO::Size(r, changedPart);
    Part* const labels[] = {FindPart(this, kTrueLabelPart), FindPart(this, kFalseLabelPart)};
    constexpr uint16_t kBesideButton = 15;
    if (err || !button || !labels[0] || !labels[1] || labels[0]->howGrow != kBesideButton ||
        labels[1]->howGrow != kBesideButton)
        return err;
    // The first label stands beside the upper half of the button, the second beside the lower half.
    constexpr int32_t kGap = 3;
    const int32_t quarter = Height(button->bounds) / 4;
    for (int32_t i = 0; i < 2; i++) {
        const Rect& place = labels[i]->bounds;
        const int32_t middle = button->bounds.top + (i ? 3 * quarter : quarter);
        labels[i]->OffsetBy(
            {int16_t(middle - (place.top + place.bottom) / 2), int16_t(button->bounds.right + kGap - place.left)});
    }
    bounds = UnionOfPartRects(this);
    return 0;
}

uint32_t StdBool::FitButtonToText() {
    const Part* const button = FindPart(this, kButtonPart);
    const Part* const text = button ? BoolTextInButton(this) : nullptr;
    if (!text) return 0;
    const int32_t width = Width(button->bounds), height = Height(button->bounds);
    const int32_t narrower = std::min(width - Width(text->bounds) - kMarginWidth, width - MinButSize.h);
    const int32_t lower = std::min(height - Height(text->bounds) - kMarginHeight, height - MinButSize.v);
    if (narrower <= 0 && lower <= 0) return Size(nullptr, kButtonTextPart);
    return SizeButton(Widened(button->bounds, -std::max(narrower, 0) / 2, -std::max(lower, 0) / 2));
}

// The desktop's radio buttons and check boxes have one size.
uint32_t StdBool::ResetPartSize() {
    constexpr int16_t kSize = 13;
    const BooleanLook look = BooleanSystemLook(this);
    if (look != kSystemRadioButton && look != kSystemCheckBox) return 0;
    const Rect before = bounds;
    Part* const button = FindPart(this, kButtonPart);
    const Rect& old = button->bounds;
    const Rect place = {old.top, old.left, PinnedAdd16(old.top, kSize), PinnedAdd16(old.left, kSize)};
    if (button->Size(&place, 0)) return kReplyFailed;
    Size(nullptr, 0);
    return DEqualRect(&before, &bounds) ? 0 : uint32_t{kReplyResized};
}

uint32_t StdBool::ShowHide(int32_t partID, int32_t mode, ActionRecord& record, int32_t* status) {
    if (partID != kButtonTextPart) return DDO::ShowHide(partID, mode, record, status);
    int32_t unused = kShowHideNothing;
    int32_t& changed = status ? *status : unused;
    changed = kShowHideNothing;
    Part* const text = FindPart(this, partID);
    const uint32_t reply = text ? text->ShowHide(partID, mode, record, &changed) : 0;
    if (changed == kShowHideNothing) return reply;
    SetHeapDocMod(heap, kPartRestyled);
    return reply | kReplyResized;
}

// These messages change a text, or arrange the parts: the button keeps the size that the user has set.
static bool KeepsButtonSize(int32_t code) {
    return code == kExportStringsMessage || code == kImportStringsMessage || code == kResetSizesMessage;
}
uint32_t StdBool::Message(int32_t code, ObjMessage& message) {
    const ObjWatcher self(this);
    const uint32_t reply = DDO::Message(code, message);
    if (!self || !(reply & kReplyResized)) return reply;
    if ((code == kFontsMessage || code == kImportStringsMessage) && BoolTextInButton(this)) {
        oUpdate(this, 0);
        FitButtonToText();
        oUpdate(this, 0);
    }
    if (!(reply & kReplyEndsMessage) && !KeepsButtonSize(code)) RememberButtonSize();
    return reply;
}

// Whether the part belongs to the button, so that a press on it counts. The Boolean's name doesn't.
static bool IsPressedPart(int32_t partID) {
    switch (partID) {
        case kButtonPart:
        case kButtonTextPart:
        case kTrueLabelPart:
        case kFalseLabelPart:
        case kButtonGlyphPart:
        case kButtonGrowPart:
        case kThirdButtonPart:
            return true;
        default:
            return false;
    }
}
uint32_t StdBool::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const bool isForItself = at && at->part == kObjectItself;
    const ObjWatcher self(this);
    const uint32_t reply = DDO::Doit(at, action, record);
    if (!self) return reply;
    if (reply & kReplyResized && !KeepsButtonSize(action)) RememberButtonSize();
    if (reply & (kReplyFailed | kReplyReplace)) return reply;
    if (reply & kReplyTextEdited && record.partID == kButtonTextPart) SetHeapDocMod(heap, kLooksChanged);
    if (action == kTrackAction && reply & kReplyTrackOn) {
        const uint32_t pressed = IsPressedPart(record.partID) ? Press(record) : 0;
        if (self && pressed && !(pressed & (kReplyTrackOn | kReplyFailed))) TakeFocusAfterClick();
        return (reply & ~uint32_t{kReplyTrackOn}) | pressed;
    }
    if (!isForItself || !PartIsOperable(this)) return reply;
    if (action == kToggleAction) return ObjIsHidden(this, true) || ObjIsDisabled(this, true) ? reply : reply | Toggle();
    const bool isKey = record.event.what == weKey;  // one that is held switches once
    return action == kEventAction && isKey && !(reply & kReplyNotTaken) ? reply | TakeKey(record) : reply;
}
