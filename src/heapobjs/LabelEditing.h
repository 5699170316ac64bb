// Typing into the texts of a panel: those in strings, numbers, paths and time stamps, and labels of their own. A click
// or Tab gives a control the focus and begins the edit; the heap extension's editObject is the label then. Enter, and
// anything that removes the focus, ends it: the reply has kReplyTextEdited when the text has changed, and the control
// takes over its label's text. Escape shows the old value again. For the UI thread.
//
//     uint32_t StdPath::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
//         uint32_t reply = DDO::Doit(at, action, record);
//         if (action == kEventAction && isForItself) reply = LabelPartDoit(this, nullptr, kTextPart, record, reply);
//         if (reply & kReplyTextEdited) ... take the label's text as the new value, and answer kReplyValueChanged
#pragma once
#include <string>
#include <string_view>

#include "heapobjs/Actions.h"
#include "heapobjs/Label.h"

class DDO;

enum EditedLabelFlags : uint32_t {
    kNoTextEdit = 0x400,
    kEditedWhenPlaced = 0x100000,
    kReturnEnds = 0x200000,        // Return ends the edit as Enter does, rather than beginning a line
    kUpdatesAtOnce = 0x400000,     // each key changes the control's value
    kTextHasChanged = 0x20000000,  // the text has changed since the edit began
};
constexpr uint32_t kReplyTyped = 0x20000000;  // a reply of labels: the text has changed
constexpr uint32_t kSelectsByMouse = 0x1;     // a bit of ActionRecord::text.flags: the button is still down

// Gives an event to the text of a control, after the control itself has answered `reply`. Null label: the part with
// that id; does nothing when there is none.
uint32_t LabelPartDoit(DDO* control, Label* label, int32_t partID, ActionRecord& record, uint32_t reply);
// Gives an event to a label that stands alone. LabelPartDoit uses it, too.
uint32_t LabelTextDoit(Label* label, ActionRecord& record, uint32_t reply);
// Works as LabelTextDoit. The port must be the label's already.
uint32_t TextObjDoit(Label* label, ActionRecord& record, uint32_t reply);

bool LabelIsEdited(const Label* label);
Label* EditedLabel(const ObjectHeap* heap);  // null: no label is edited
// Notes whether the text has changed since the edit began. The panel's toolbar shows a button for that.
void SetTextHasChanged(Label* label, bool changed);
void EndLabelEdit(Label* label);  // removes the caret; the control isn't told of the typed text
bool IsReturnKey(const WEvent& event);

// Replaces the text; without one, lays the text out again. A label that fits its text changes its size, and answers
// kReplyResized.
uint32_t InterpretLabel(Label* label, const uint8_t* text, int32_t length);
uint32_t InterpretLabel(Label* label, const LStr& text);
uint32_t InterpretLabel(Label* label, const std::string& text);
void SelectTextRange(Label* label, int32_t start, int32_t end);  // gives it the focus, and scrolls to the selection
bool EditWholeText(Label* label);  // for labels without a control; whether the label is edited now

// Puts a text in place of the label's, as by pasting it over all of that, and Enter. The reply has kReplyTextEdited.
uint32_t PasteOverText(Label* label, std::string_view text);
// Cuts, copies or pastes in the text with the focus: kCutCommand and so on.
uint32_t DoTextCommand(BasicObject* object, DoitStep at, const ActionRecord& record);
// Removes the line end that spreadsheets copy with a number, and the tab of tables.
std::string_view WithoutLineEnd(std::string_view text);
bool TextCanTakeUnicode(const Label* label, bool warn);

// Brings back the edited text of a label. In arrays, which draw all elements with one control, the label shows other
// texts during the drawing: see Label::PutEditAside. Null label: any label of the heap.
void DoEditText(ObjectHeap* heap, BasicObject* target = nullptr);

// Change the layout of a part's text. They answer reply bits.
uint32_t SetSizeToText(Label* label, bool relayout);
void ClearSizeToText(Label* label);
uint32_t SetTextVScrollbar(Label* label, bool on);
uint32_t SetTextHScrollbar(Label* label, bool on);
void SetTextOverflowGradient(Label* label, bool on);
uint32_t ToggleTextOverflowGradient(Label* label);
uint32_t SetTextJustify(Label* label, uint32_t bits);

bool IsMainTextPart(const Label* label);  // whether it shows the value of a string, a number or a ring
// Shows the whole text in a tip when the pointer is near an edge where the text is cut off.
void ShowClippedTextTip(Label* label, Point where);
