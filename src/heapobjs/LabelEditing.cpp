/*
 * Carries out text editing in labels: presses and drags of the mouse, keys, clipboard commands,
 * and the layout that follows a change. Events for a label run through LabelTextDoit and
 * TextObjDoit to the key handlers, while those for a control's text enter at LabelPartDoit, which
 * settles the key focus first. The steps share the heap extension's editObject, the label's
 * kTextHasChanged flag, and the reply, in which kReplyTrackOn says that the edit goes on. While a
 * label draws other cells of an array, its edited text waits in gAside until DoEditText restores
 * it.
 */
#include "heapobjs/LabelEditing.h"

#include <algorithm>
#include <climits>
#include <string>
#include <utility>
#include <vector>

#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DDO.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/UnitLabels.h"
#include "mgcore/MemoryManager.h"
#include "vi/NewVI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Selections.h"

static constexpr uint32_t kFits = kFitsWidth | kFitsHeight;

static bool IsSeen(const Label* label) {
    return HeapGetWindow(label->heap) && !label->IsHidden();
}
bool IsReturnKey(const WEvent& event) {
    const uint16_t key = event.input.virtualKey;
    const uint32_t character = event.input.character;
    return IsKey(event) && (key == vkReturn || (key == vkAscii && (character == '\n' || character == '\r')));
}

// Goes by the heap's editObject alone, so a label can count as edited though its text record is no
// longer active.
bool LabelIsEdited(const Label* label) {
    const OHExtension* const extension = HeapExtension(label->heap);
    return extension && extension->editObject == label;
}
Label* EditedLabel(const ObjectHeap* heap) {
    const OHExtension* const extension = HeapExtension(heap);
    BasicObject* const edited = extension ? extension->editObject : nullptr;
    return ObjIsKindOf(edited, kLabelClass) ? static_cast<Label*>(edited) : nullptr;
}
void SetTextHasChanged(Label* label, bool changed) {
    if (changed == bool(label->objFlags & kTextHasChanged)) return;
    // Toggling is right only because the function has returned already when the flag has the
    // wanted value.
    label->objFlags ^= kTextHasChanged;
    InvalidateToolbar(label->heap);
}
// Does nothing when the text isn't active, so calling it twice is harmless. It leaves editObject
// and kTextHasChanged as they are: the caller has to deal with a pending change.
void EndLabelEdit(Label* label) {
    if (!label->textRec || !TIsActive(label->textRec)) return;
    const ObjCoordSystemScope port(label);
    TDeactivate(label->textRec, IsSeen(label));
    BasicObject* const array = FindOwningArray(label);
    // Numbers show how they begin, and all cells of an array their texts.
    if (array || label->IsKindOf(kNumericLabelClass)) TScrollToOffset(label->textRec, 0, false);
    if (array) oUpdate(array, 0);  // cells without an element become grey again
    InvalObj(label->heap, &label->bounds);
}
static void ShowEdit(Label* label, int32_t start, int32_t end) {
    const ObjCoordSystemScope port(label);
    int32_t oldStart, oldEnd;
    // The old selection must be read before TSetSelection replaces it, as the comparison below
    // depends on it.
    TGetSelection(label->textRec, &oldStart, &oldEnd);
    // What the mouse has selected stays below it, though the selection may end out of sight.
    const bool isOfMouse = TIsActive(label->textRec) && start == oldStart && end == oldEnd;
    TSetSelection(label->textRec, start, end);
    // Only the start of an edit updates the array, so this test has to come before TActivate.
    if (BasicObject* const array = TIsActive(label->textRec) ? nullptr : FindOwningArray(label)) oUpdate(array, 0);
    TActivate(label->textRec, IsSeen(label));
    // Callers pass INT_MAX for the whole text. With five characters in the label, the scroll goes
    // to offset 5.
    if (!isOfMouse) TScrollToOffset(label->textRec, std::min(end, (*label->GetText())->cnt), IsSeen(label));
    RedrawWhatCovers(label);
}

// The edited text, and those that are scrolled, while their labels draw other cells of an array.
struct TextAside {
    Label* label;
    // Owned by this entry until RestoreEdit gives it back to the label or ForgetEdit disposes of
    // it.
    TextRecord* text;
    Rect bounds;  // the label's place at that time: it moves with the other text
};
// Allocated once and not destroyed at exit, so it outlives the other static objects.
static std::vector<TextAside>& gAside = *new std::vector<TextAside>;
static auto FindAside(const Label* label) {
    return std::ranges::find(gAside, label, &TextAside::label);
}

bool Label::PutEditAside() {
    // A label has at most one entry here. A second call must not put the copy aside, or the user's
    // text would no longer be the one that is restored.
    if (FindAside(this) != gAside.end()) return true;
    if (!gPanelState.arrayElement) return false;
    TextRecord* const copy = TDuplicate(textRec, false);
    if (!copy) return false;
    TScrollToOffset(copy, 0, false);  // the other cells show their texts from the beginning
    // The label goes on with the copy, and the entry takes the original with its selection and
    // edit state. If the copy can't be made, the label keeps its text and the caller gets false.
    gAside.push_back({this, std::exchange(textRec, copy), bounds});
    return true;
}
// Drops what the heap and gAside know of this label, so that neither keeps a pointer to it. The
// label's present textRec is left to the caller.
void Label::ForgetEdit() {
    if (const auto aside = FindAside(this); aside != gAside.end()) {
        TDispose(aside->text);
        gAside.erase(aside);
    }
    OHExtension* const extension = HeapExtension(heap);
    if (extension && extension->editObject == this) extension->editObject = nullptr;
}
static void RestoreEdit(Label* label) {
    const auto aside = FindAside(label);
    if (aside == gAside.end()) return;
    // The entry is copied first, because erasing it makes the iterator invalid.
    const TextAside its = *aside;
    gAside.erase(aside);
    TDispose(std::exchange(label->textRec, its.text));
    // The label may have moved to another cell in the meantime. If its top was 10 when the text
    // was put aside and is 50 now, the text moves down by 40.
    TOffset(label->textRec,
            {int16_t(label->bounds.top - its.bounds.top), int16_t(label->bounds.left - its.bounds.left)});
}
void DoEditText(ObjectHeap* heap, BasicObject* target) {
    // Loops over a copy of the list, since RestoreEdit erases from gAside. A null target stands
    // for all labels of the heap; otherwise the target is the label itself or an owner of it.
    for (const TextAside& one : std::vector(gAside))
        if (one.label->heap == heap && (!target || target == one.label || IsOwnerOf(target, one.label)))
            RestoreEdit(one.label);
}

// Texts and sizes.

static uint32_t Refit(Label* label) {
    if (!(label->objFlags & kFits)) return 0;
    const Rect before = label->bounds;
    // Updated before and after the fit, so that both the old place and the new one are redrawn.
    oUpdate(label, 0);
    label->Size(nullptr, 0);
    // Whoever handles the reply finds the bounds from before the fit here, whether or not they
    // have changed.
    gPanelState.lastRect = before;
    oUpdate(label, 0);
    return DEqualRect(&before, &label->bounds) ? 0 : uint32_t{kReplyResized};
}
// A null text keeps the present one and only lays it out again, as after a change of flags. A
// label without a text record gives 0, not a failure.
uint32_t InterpretLabel(Label* label, const uint8_t* text, int32_t length) {
    if (!label->textRec) return 0;
    if (text && label->SetText(text, length)) return kReplyFailed;
    if (!text) TInvalLayout(label->textRec);
    oUpdate(label, 0);
    return Refit(label);
}
uint32_t InterpretLabel(Label* label, const LStr& text) {
    return InterpretLabel(label, text.str, text.cnt);
}
uint32_t InterpretLabel(Label* label, const std::string& text) {
    // The pointer from data() is never null, so an empty string empties the label instead of
    // asking for a new layout.
    return InterpretLabel(label, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()));
}

static Label* TextPartOf(BasicObject* control, int32_t partID) {
    Part* const part = control->IsKindOf(kGrouperClass) ? FindPart(control, partID) : nullptr;
    return ObjIsKindOf(part, kLabelClass) ? static_cast<Label*>(part) : nullptr;
}

// Ends an edit, and restores the text from before.
static uint32_t CancelEdit(Label* label, uint32_t reply) {
    // Read before the flag is cleared below, because both ways of restoring the text depend on it.
    const bool hasChanged = label->objFlags & kTextHasChanged;
    if (hasChanged && IsUnitLabel(label->partID)) {  // the value tells other texts
        InterpretLabel(label, RememberUnitLabelText(label));
    }
    SetTextHasChanged(label, false);
    EndLabelEdit(label);
    BasicObject* const control = label->owner;
    if (hasChanged && ObjIsKindOf(control, kDDOClass) && control->owner) {
        // The value is the same as before the edit and only the text differs, so displayUnchanged
        // is set for the time of this call. A control without an owner has no value to fetch.
        const PanelStateScope again(gPanelState.displayUnchanged, true);
        if (const void* value = control->owner->DataPtr(control, kDataShown)) DisplayObjNow(control, nullptr, value, 0);
    }
    return (reply & ~uint32_t{kReplyTrackOn}) | kReplyFailed;
}

static uint32_t Commit(Label* label, bool finishes, uint32_t reply) {
    constexpr uint32_t kNameChanged = 0x80000004;
    // Enter keeps the edit going while the heap takes all input; vkFinish ends it in any case.
    const bool staysEdited = HeapTakesAllInput(label->heap) && !finishes;
    if (!staysEdited) {
        reply &= ~uint32_t{kReplyTrackOn};
        EndLabelEdit(label);
    }
    // An unchanged text ends here, without kReplyTextEdited or a modified document.
    if (!(label->objFlags & kTextHasChanged)) return reply;
    SetTextHasChanged(label, false);
    // Names and ring texts count as a changed name, while captions and labels of their own count
    // as restyled parts. Other parts, such as the text of a number, don't mark the document here.
    if (label->partID == kLabelPart || label->partID == kTextRingPart)
        SetHeapDocMod(label->heap, kNameChanged);
    else if (!label->partID || label->partID == kBoundingPart || label->partID == kCaptionPart ||
             label->partID == kOtherLabelPart)
        SetHeapDocMod(label->heap, kPartRestyled);
    if (label->objFlags & kFitsWidth) {
        Refit(label);
        // Set even when this Refit finds nothing to do: Type has already fitted the label at each
        // key without reporting it, except for tab captions.
        reply |= kReplyResized;
    }
    oUpdate(label, 0);
    return reply | kReplyTextEdited;
}

// Notes that the text has changed, after cutting or pasting.
static uint32_t NoteEdited(Label* label, uint32_t reply) {
    SetTextHasChanged(label, true);
    // Unlike Type, this reports a new size at once, for any label.
    return reply | Refit(label) | kReplyTyped;
}

bool TextCanTakeUnicode(const Label* label, bool warn) {
    // Ring texts and names are the only parts that refuse Unicode characters. With warn set, the
    // refusal can be heard.
    if (label->partID != kRingTextPart && label->partID != kLabelPart) return true;
    if (warn) WBeep();
    return false;
}

static bool HasSelection(Label* label) {
    return TGetSelection(label->textRec, nullptr, nullptr);
}

namespace {

class ClipboardText {  // a text record for reading and writing the clipboard
public:
    // The record only carries text, so its place and colours don't matter. TNew may give null,
    // which Get passes on; callers that need the record have to check.
    explicit ClipboardText(std::string_view text = {}) {
        constexpr Rect kAnyPlace = {16, 16, 32, 32};
        m_text = TNew(&kAnyPlace, kWrapWords, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()),
                      gStandardFonts.application, 0, 0xFFFFFF);
    }
    ~ClipboardText() {
        if (m_text) TDispose(m_text);
    }
    // A copy would dispose of the same text record a second time.
    ClipboardText(const ClipboardText&) = delete;
    ClipboardText& operator=(const ClipboardText&) = delete;
    TextRecord* Get() const { return m_text; }
    bool Read() const {
        // Room for the count alone makes a valid empty string once cnt is 0, and TGetClipboard
        // fills it. A failure here, in the clipboard or in TSetText makes Read return false.
        const AutoDSHandle<LStrHandle> text(reinterpret_cast<LStrHandle>(DSNewHandle(sizeof(int32_t))));
        if (!m_text || !text) return false;
        (*text)->cnt = 0;
        if (TGetClipboard(text.Get())) return false;
        return !TSetText(m_text, (*text)->str, (*text)->cnt);
    }
    void Write() const {  // does nothing for an empty selection
        const LStrHandle text = m_text ? TGetText(m_text) : nullptr;
        // When the clipboard refuses the text, the objects copied before are kept.
        if (!text || !(*text)->cnt || TSetClipboard(text)) return;
        DisposeClipboardVI();  // the objects that were copied before, and their classes, aren't needed any more
    }

private:
    TextRecord* m_text;
};

}  // namespace

static uint32_t Cut(Label* label, TextRecord* to, uint32_t reply) {
    // Without a selection, nothing is cut and the text doesn't count as changed.
    if (!HasSelection(label)) return reply;
    TCut(label->textRec, to, IsSeen(label));
    return NoteEdited(label, reply);
}
std::string_view WithoutLineEnd(std::string_view text) {
    // "12\r\n" becomes "12", while a break inside the text stays. For a text of line ends alone,
    // the search gives npos, and npos + 1 wraps to 0, so the result is empty.
    return text.substr(0, text.find_last_not_of("\t\r\n") + 1);
}
// In such a label, Return commits the text instead of starting a new line, and pasted text is
// taken as one line.
static bool HasOneLine(const Label* label) {
    return label->objFlags & kReturnEnds || IsUnitLabel(label->partID);
}
static bool TakesOneLine(const Label* label, TextRecord* from) {
    if (HasOneLine(label)) return true;
    // The end of a copied line belongs to no number or path.
    const bool isLine = label->IsKindOf(kNumericLabelClass) || ObjIsKindOf(label->owner, kPathClass);
    const LStrHandle text = isLine ? TGetText(from) : nullptr;
    // For a number, "3.5\r\n" counts as one line, but "3\n4" doesn't, because a break remains
    // after the end is stripped.
    return text && WithoutLineEnd(TextOf(text)).find_first_of("\r\n") == std::string_view::npos;
}
static uint32_t Paste(Label* label, TextRecord* from, uint32_t reply) {
    if (!from) {
        DbgMsg(kDWarn) << "PasteText failed";
        return reply;
    }
    TPaste(from, label->textRec, IsSeen(label), false, TakesOneLine(label, from));
    return NoteEdited(label, reply);
}

// Tells keys that change the text from those that only move in it. Type sets kTextHasChanged on
// this answer, so a key wrongly included would mark an untouched text as edited.
static bool EditsText(const InputEvent& key) {
    const bool isShortcut = key.modifiers & kMenuModifier;  // whether the key is a menu shortcut, in any alphabet
    switch (key.virtualKey) {
        case vkDelete:
        case vkClear:
            return true;
        case vkUnicodeChar:
        case vk2ByteChar:
        case vk4ByteChar:
            return !isShortcut;
        case vkAscii:
            // Backspace with the menu key deletes a word.
            return key.character && (!isShortcut || key.character == '\b');
        default:
            return false;
    }
}
static bool MovesInText(uint16_t key) {
    // The ranges take in every code between their ends, so they depend on the numbering of the
    // virtual keys.
    return (key >= vkUp && key <= vkRight) || (key >= vkHome && key <= vkPageDown);
}

static uint32_t Type(Label* label, const InputEvent& key, uint32_t reply) {
    const bool edits = EditsText(key);
    // Keys that neither edit nor move, such as menu shortcuts, don't reach the text record.
    if (!edits && !MovesInText(key.virtualKey)) return reply;
    if (key.virtualKey == vkUnicodeChar && !TextCanTakeUnicode(label, true)) return reply;
    TKey(label->textRec, key.virtualKey, key.character, key.modifiers, IsSeen(label));
    // Moving the caret leaves the change flag and the size alone.
    if (!edits) return reply;
    SetTextHasChanged(label, true);
    const uint32_t resized = Refit(label);
    // Other labels are resized when the edit ends.
    return reply | kReplyTyped | (label->partID == kTabCaptionPart ? resized : 0);
}

static uint32_t TakeKey(Label* label, ActionRecord& record, uint32_t reply) {
    // Works on a copy, so the caller's event still holds the Return key after it has been
    // translated.
    InputEvent key = record.event.input;
    if (IsReturnKey(record.event)) {
        // In a label of one line, Return turns into Enter and commits. Elsewhere it becomes the
        // character '\n', which Type inserts.
        key.virtualKey = HasOneLine(label) ? vkEnter : vkAscii;
        key.character = '\n';
    }
    // The other modifiers are masked out, but the comparisons below are exact: Shift and the menu
    // key together match neither.
    const uint32_t modifiers = key.modifiers & (kShiftModifier | kMenuModifier);
    switch (key.virtualKey) {
        case vkEnter:
            return Commit(label, false, reply);
        case vkFinish:
            return Commit(label, true, reply);
        case vkEscape:
            return CancelEdit(label, reply);
        case vkFocusForward:
        case vkFocusBackward:  // leads from a unit, or the end of a scale, to the next control
            // This reply replaces the one so far. For other labels the key has no effect here, and
            // the edit goes on.
            return IsUnitLabel(label->partID) || label->partID == kScaleLabelPart ? uint32_t{kReplyNotTaken} : reply;
        case vkRestore:
            RestoreEdit(label);
            return reply;
        case vkFlashCaret:
            TCaretBlink(label->textRec);
            return reply;
        case vkCut:
            // The record in the event is where cut text goes and pasted text comes from;
            // DoTextCommand supplies it.
            return Cut(label, record.text.record, reply);
        case vkCopy:
            if (record.text.record) TCopy(label->textRec, record.text.record);
            return reply;
        case vkPaste:
            return Paste(label, record.text.record, reply);
        case vkInsert: {
            const ClipboardText clipboard;
            // Reading the clipboard comes last in the condition, so it happens only when the text
            // can be pasted.
            if (modifiers == kShiftModifier && PartIsOperable(label) && clipboard.Read())
                return Paste(label, clipboard.Get(), reply);
            if (modifiers == kMenuModifier && HasSelection(label)) {
                TCopy(label->textRec, clipboard.Get());
                clipboard.Write();
            }
            return reply;
        }
        case vkDelete:
            // Shift+Delete cuts to the clipboard only with a selection. Without one, it goes on to
            // Type as an ordinary Delete.
            if (modifiers == kShiftModifier && HasSelection(label)) {
                const ClipboardText clipboard;
                const uint32_t cut = Cut(label, clipboard.Get(), reply);
                // Has to follow Cut, which fills the record that is written here.
                clipboard.Write();
                return cut;
            }
            return Type(label, key, reply);
        default:
            return Type(label, key, reply);
    }
}

uint32_t TextObjDoit(Label* label, ActionRecord& record, uint32_t reply) {
    // Everything below needs a text record, so this check covers the key handlers and ShowEdit as
    // well.
    if (!label->textRec) return reply;
    if (IsKey(record.event)) return TakeKey(label, record, reply);
    const bool isDragged = record.text.flags & kSelectsByMouse;
    switch (record.event.what) {
        case weMouseDown: {
            // Setting the focus can run code that disposes of the label, so the watcher must exist
            // before the call and be asked before the label is used again.
            const ObjWatcher lives(label);
            if (SetKeyFocus(label->heap, label, 0, label) || !lives) return reply & ~uint32_t{kReplyTrackOn};
            ShowEdit(label, record.text.start, record.text.end);
            return reply | kReplyTrackOn;
        }
        case weMouseMove:
        case weMouseIdle:
            if (isDragged) TDragTo(label->textRec, record.where);
            return reply | kReplyTrackOn;
        default:
            if (isDragged && record.event.what == weMouseUp) TDragTo(label->textRec, record.where);
            // Any other event ends a drag, and a release of the button first takes the selection
            // to the last position. The edit itself goes on.
            record.text.flags &= ~kSelectsByMouse;
            return reply | kReplyTrackOn;
    }
}
uint32_t LabelTextDoit(Label* label, ActionRecord& record, uint32_t reply) {
    const ObjCoordSystemScope port(label);
    record.partID = label->partID;
    record.partOrder = label->partOrder;
    const ObjWatcher lives(label);
    reply = TextObjDoit(label, record, reply);
    // The event may have disposed of the label, so it is touched again only if the watcher says it
    // lives.
    if (lives) RedrawWhatCovers(label);
    return reply;
}

// Parts of controls.

static bool IsForAnyText(const InputEvent& key) {  // whether an indicator's text accepts the key, too
    switch (key.virtualKey) {
        case vkEnter:
        case vkCopy:
        case vkRestore:
        case vkFinish:
        case vkEscape:
        case vkFlashCaret:
            return true;
        case vkInsert:
            // With the menu key, Insert copies, which an indicator allows. With Shift it would
            // paste.
            return key.modifiers & kMenuModifier;
        default:
            return MovesInText(key.virtualKey);
    }
}

static uint32_t TakeControlKey(DDO* control, Label* label, ActionRecord& record, uint32_t reply) {
    const InputEvent& key = record.event.input;
    const bool isAttrFocus = key.virtualKey == vkHotKeyFocus || key.virtualKey == vkAttrFocus;
    // These two keys count only when the reply so far has kReplyTrackOn.
    if (isAttrFocus && !(reply & kReplyTrackOn)) return reply;
    OHExtension* const extension = HeapExtension(label->heap);
    // Checked before editObject is set, so a control without the key focus can't take over the
    // edit of the heap.
    if (!extension || extension->keyFocus != control) {
        DbgMsg(kDPrintf) << "a key for the text of " << FormatHeapObj(control) << ", which has not the focus";
        return reply;
    }
    if (isAttrFocus || key.virtualKey == vkFocusForward || key.virtualKey == vkFocusBackward) {
        // The focus enters this text, with the selection that the event brings.
        extension->editObject = label;
        ShowEdit(label, record.text.start, record.text.end);
        record.partID = label->partID;
        return reply | kReplyTrackOn;
    }
    if (!LabelIsEdited(label) && key.virtualKey != vkFinish &&
        key.virtualKey != vkEnter) {  // the control got the focus from a program, not by a click
        extension->editObject = label;
        // Selects the whole text, so the first typed character replaces it. Enter and vkFinish are
        // left out above because they would only end the edit that starts here.
        ShowEdit(label, 0, INT_MAX);
    }
    // An indicator still lets the user copy, move the caret and end the edit, but not type.
    return PartIsOperable(control) || IsForAnyText(key) ? LabelTextDoit(label, record, reply) : reply;
}
static uint32_t TakeControlPress(DDO* control, Label* label, const ActionRecord& record, uint32_t reply) {
    constexpr uint32_t kOfFocus = 0x10;
    const ObjWatcher lives(label);
    if (SetKeyFocus(control->heap, control, PartIsOperable(control), label)) {
        // A refused focus ends any edit in progress, unless the label went away during the call.
        if (lives) EndLabelEdit(label);
        return reply & ~uint32_t{kReplyTrackOn};
    }
    if (!lives) return 0;
    ShowEdit(label, record.text.start, record.text.end);
    if (HeapTakesAllInput(control->heap)) control->DrawOutline({}, kOfFocus);
    return reply | kReplyTrackOn;
}

uint32_t LabelPartDoit(DDO* control, Label* label, int32_t partID, ActionRecord& record, uint32_t reply) {
    // Both bits must be set: a label that updates at once reports each change right away, without
    // waiting for Enter, but reports nothing when the text is unchanged.
    constexpr uint32_t kEndsWithValue = kTextHasChanged | kUpdatesAtOnce;
    if (!label) label = TextPartOf(control, partID);
    if (!label || !label->textRec) return reply;
    // The branches below test key for non-zero, so they count on noVirtualKey being 0 for mouse
    // events.
    const uint16_t key = IsKey(record.event) ? record.event.input.virtualKey : uint16_t{noVirtualKey};
    if (label->IsHidden() || label->objFlags & kNoTextEdit) {
        // A label may become hidden or locked during an edit. Enter and vkFinish still get
        // through, so that the edit can end.
        if (!LabelIsEdited(label) || (key != vkEnter && key != vkFinish)) return reply;
        DbgMsg(kDPrintf) << "---> Active text in a label with hiddenMask or noTextEditMask!  " << FormatHeapObj(control)
                         << " <---";
    }
    if (reply & kReplyNotTaken) {  // the keys go to another control
        if (reply & kReplyKeyUsed) return reply;
        // The focus is leaving, so the edit ends here, and a change that is still pending is
        // reported as if Enter had been pressed.
        EndLabelEdit(label);
        record.partID = int16_t(partID);
        record.partOrder = 0;
        if (!(label->objFlags & kTextHasChanged)) return reply;
        SetTextHasChanged(label, false);
        return reply | kReplyTextEdited;
    }
    const ObjWatcher lives(label);
    if (key)
        reply = TakeControlKey(control, label, record, reply);
    else if (record.event.what == weMouseDown)
        reply = TakeControlPress(control, label, record, reply);
    else
        reply = LabelTextDoit(label, record, reply);
    // The watcher is asked first, because the flags may be read only while the label exists.
    if (!lives || (label->objFlags & kEndsWithValue) != kEndsWithValue) return reply;
    SetTextHasChanged(label, false);
    return reply | kReplyTextEdited;
}

void SelectTextRange(Label* label, int32_t start, int32_t end) {
    // The text in a grid belongs to the control around the grid, and that control takes the focus.
    // A label outside a control takes it itself.
    BasicObject* control = ObjIsKindOf(label->owner, kGridClass) ? label->owner->owner : label->owner;
    if (!ObjIsKindOf(control, kDDOClass)) control = label;
    if (!label->textRec || ObjIsHidden(label, true) || ObjIsDisabled(control, true)) return;
    const ObjWatcher lives(label);
    if (SetKeyFocus(label->heap, control, 0, label) || !lives) return;
    ShowEdit(label, start, end);
    const ObjCoordSystemScope port(label);
    // ShowEdit may have scrolled to the end of the range; this brings its start into view.
    TScrollToOffset(label->textRec, start, IsSeen(label));
}
bool EditWholeText(Label* label) {
    if (!label->textRec || ObjIsHidden(label, true) || ObjIsDisabled(label, true)) return false;
    ActionRecord press;
    press.heap = label->heap;
    press.event.what = weMouseDown;
    // Acts as a press that selects from 0 to INT_MAX. The last field is 0, so later mouse events
    // don't drag the selection.
    press.text = {label->heap, label, label->textRec, 0, INT_MAX, 0};
    return LabelTextDoit(label, press, 0) & kReplyTrackOn;
}

// The clipboard.

uint32_t PasteOverText(Label* label, std::string_view text) {
    const ClipboardText pasted(text);
    if (!label->textRec || !pasted.Get()) return kReplyFailed;
    // With everything selected, the paste replaces the old text instead of adding to it.
    TSetSelection(label->textRec, 0, INT_MAX);
    ActionRecord key;
    key.heap = label->heap;
    key.event.what = weKey;
    key.event.input.virtualKey = vkPaste;
    key.text.record = pasted.Get();
    const uint32_t reply = LabelTextDoit(label, key, 0);
    key.event.input.virtualKey = vkFinish;
    // The reply to the paste goes into the second event, so the caller gets the bits of both. The
    // paste has set kTextHasChanged, so vkFinish commits the text and ends the edit.
    return LabelTextDoit(label, key, reply);
}
uint32_t DoTextCommand(BasicObject* object, DoitStep at, const ActionRecord& record) {
    const int32_t command = record.popUp.itemID;
    if (command < kCutCommand || command > kPasteCommand) return 0;
    const ClipboardText clipboard;
    if (!clipboard.Get()) return kReplyFailed;
    // With nothing to paste, the edit simply goes on.
    if (command == kPasteCommand && !clipboard.Read()) return kReplyTrackOn;
    ActionRecord key;
    key.heap = record.heap;
    key.event = record.event;
    key.event.what = weKey;
    // Keys and menu commands must have the same order: the command after kCutCommand gives vkCut +
    // 1.
    key.event.input.virtualKey = uint16_t(vkCut + (command - kCutCommand));
    // What the menu event held in these fields must not act as a typed character or a modifier.
    key.event.input.character = key.event.input.modifiers = 0;
    key.text.record = clipboard.Get();
    // Goes through the object's own Doit, where a label handles kEventAction as a key for its
    // text.
    const uint32_t reply = object->Doit(at, kEventAction, key);
    // Cutting and copying have filled the record by now. Without a selection it is still empty,
    // and Write leaves the clipboard alone.
    if (command != kPasteCommand) clipboard.Write();
    return reply;
}

// Layout.

uint32_t SetSizeToText(Label* label, bool relayout) {
    // Only a label with both flags counts as fitted, so one with a single flag gets the other
    // here.
    if ((label->objFlags & kFits) == kFits || !label->textRec) return 0;
    label->objFlags |= kFits;
    // A frame that follows the text in both directions needs no scroll bars.
    TSetFlags(label->textRec, TGetFlags(label->textRec) & ~uint32_t{kVerticalBar | kHorizontalBar}, false);
    return relayout ? InterpretLabel(label, nullptr, 0) : 0;
}
void ClearSizeToText(Label* label) {
    constexpr uint32_t kWrapsAnywhere = 0x1000000;
    if ((label->objFlags & kFits) != kFits || !label->textRec) return;
    label->objFlags &= ~kFits;
    const uint32_t flags = TGetFlags(label->textRec);
    // Only the layout that fits the frame to the text is replaced. A label that already wraps
    // keeps its way of wrapping.
    if ((flags & kTextLayout) == kFitToText) {
        const uint32_t layout = label->objFlags & kWrapsAnywhere ? kWrapAnywhere : kWrapWords;
        TSetFlags(label->textRec, (flags & ~uint32_t{kTextLayout}) | layout, false);
    }
    Rect frame;
    // The label keeps the frame it has at this moment, set again under the new flags.
    TGetOuterRect(label->textRec, &frame);
    TSetRect(label->textRec, &frame);
}

static uint32_t SwitchTextFlag(Label* label, uint32_t flag, bool on) {
    const uint32_t flags = label->textRec ? TGetFlags(label->textRec) : 0;
    if (!label->textRec || bool(flags & flag) == on) return 0;
    // The line above has found the flag in the other state, so the XOR sets or clears just this
    // bit.
    TSetFlags(label->textRec, flags ^ flag, false);
    oUpdate(label, 0);
    SetHeapDocMod(label->heap, kPartRestyled);
    return kReplyLookChanged;
}
uint32_t SetTextVScrollbar(Label* label, bool on) {
    return SwitchTextFlag(label, kVerticalBar, on);
}
uint32_t SetTextHScrollbar(Label* label, bool on) {
    return SwitchTextFlag(label, kHorizontalBar, on);
}
// Unlike the toggle below, this neither updates the label nor marks the document as modified.
void SetTextOverflowGradient(Label* label, bool on) {
    if (!label->textRec) return;
    const uint32_t flags = TGetFlags(label->textRec) & ~uint32_t{kOverflowMarks};
    TSetFlags(label->textRec, on ? flags | kOverflowMarks : flags, false);
}
uint32_t ToggleTextOverflowGradient(Label* label) {
    if (!label || !label->textRec) {
        DbgMsg(kDWarn) << "Null string text object";
        return 0;
    }
    return SwitchTextFlag(label, kOverflowMarks, !(TGetFlags(label->textRec) & kOverflowMarks));
}

uint32_t SetTextJustify(Label* label, uint32_t bits) {
    constexpr uint32_t kJustification = kAlignRight | kAlignCenter;
    if (!label->textRec) return 0;
    const auto centre = [&] {
        const Rect& r = label->bounds;
        return Point{int16_t((r.top + r.bottom) / 2), int16_t((r.left + r.right) / 2)};
    };
    const Point before = centre();
    SetHeapDocMod(label->heap, kPartRestyled);
    oUpdate(label, 0);
    // Bits other than these two are ignored, and clear bits remove the old alignment.
    const uint32_t flags = TGetFlags(label->textRec) & ~kJustification;
    TSetFlags(label->textRec, flags | (bits & kJustification), false);
    const uint32_t reply = InterpretLabel(label, nullptr, 0);
    const Point now = centre();
    // A new layout may change the size, so the label moves back to its old centre. If it spanned
    // 10 to 30 and now spans 10 to 50, the centre went from 20 to 30, and it moves left by 10.
    if (now.h != before.h || now.v != before.v) label->OffsetBy({int16_t(before.v - now.v), int16_t(before.h - now.h)});
    oUpdate(label, 0);
    return reply | kReplyLookChanged;
}

bool IsMainTextPart(const Label* label) {
    // A label without an owner gets 0 here and so is nobody's main text.
    switch (label->owner ? ObjClassId(label->owner) : 0) {
        case kRingClass:
            return label->partID == kRingTextPart;
        case kNumericClass:
        case kTimeStampClass:
            return label->partID == kNumberTextPart;
        case kStringClass:
        case kComboBoxClass:
            return label->partID == kTextPart;
        default:
            return false;
    }
}
void ShowClippedTextTip(Label* label, Point where) {
    constexpr int32_t kEdge = 10;
    Rect outer, content;
    if (!label->textRec || TIsActive(label->textRec)) return;
    TGetTextBounds(label->textRec, &outer, &content);
    // A tip needs both text cut off at a side and the pointer near that side. With the outer edge
    // at 200 and text running to 260, it appears from 190 on.
    const bool atLeft = content.left < outer.left && where.h < outer.left + kEdge;
    const bool atRight = content.right > outer.right && where.h >= outer.right - kEdge;
    if (!atLeft && !atRight) return;
    // GetText gives null only without a text record, which has been ruled out above.
    const LStr& text = **label->GetText();
    ShowTextTip(label, label->bounds, text.str, text.cnt, TGetFont(label->textRec));
}
