/*
 * Remembers which object has the key focus, the path to it and the selection in its text, and
 * restores them by sending an action event through the panel's top heap. The constructor takes the
 * state; Return rebuilds the path in a context of its own and does nothing if the control or the
 * path is gone.
 */
#include "panel/UsersPlace.h"

#include "QXManager/DisplayFormat.h"
#include "QXManager/TextRecord.h"
#include "actions/Requests.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/Label.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "panel/Above.h"
#include "panel/KeyFocus.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

UsersPlace::UsersPlace(ObjectHeap* heap) {
    const ObjectHeap* const top = HeapGetTop(heap);
    NewDoEventContext context;
    if (FindWayToFocus(top)) m_path = KeptPath(context.First());
    const BasicObject* const inner = FindKeyNavigationOwner(top);
    const BasicObject* const control = inner ? inner : FocusOf(top);
    m_control = KeptObject(control);
    const Label* const text = control ? EditedLabel(control->heap) : nullptr;
    m_text = text ? text->textRec : nullptr;
    if (!m_text) return;
    TGetSelection(m_text, &m_start, &m_end);
    if (!text->IsKindOf(kNumericLabelClass)) return;
    const bool isToEnd = m_end == (*text->GetText())->cnt;
    const LStrHandle format = static_cast<const NumericLabel*>(text)->format;
    const bool isDate = format && FormatTextToKCode(TextOf(format)) >= kAbsoluteTimeKCode;
    // A date whose selection ends before the end of the text doesn't count as typed, so that
    // Return keeps the selected part even after a command.
    m_isTypedNumber = text->objFlags & kTextHasChanged && (isToEnd || !isDate);  // who types minutes stays there
    if (isToEnd && !m_start) m_end = INT32_MAX;  // also what a program adds to a number that is selected as a whole
}
void UsersPlace::Return(bool afterCommand) const {
    BasicObject* const control = Control();
    NewDoEventContext context;
    if (!control || !m_path.Restore(context.First())) return;
    ObjectHeap* const top = HeapGetTop(control->heap);
    ActionRecord record;
    record.heap = top;
    record.event.what = weKey;
    record.event.window = HeapGetWindow(top);
    record.event.input.virtualKey = vkAttrFocus;
    const bool isDone = afterCommand && m_isTypedNumber;
    // After a command a typed number is selected from 0 to INT32_MAX, so that the next digit
    // replaces it.
    record.text = {control->heap, control, m_text, isDone ? 0 : m_start, isDone ? INT32_MAX : m_end, 0};
    const ObjWatcher lives(control);
    const uint32_t reply = HeapDoitEx(top, context.First(), kEventAction, record);
    // Handling the action may dispose of the control or move the focus; the reply is then dropped.
    if (lives && FocusOf(control->heap) == control)
        DlgDispatchEvent(top, context.First(), reply, &record, kEventAction);
}
