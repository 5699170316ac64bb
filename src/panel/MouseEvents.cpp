// Mouse events for programs: those of the panels under the mouse, and of the controls. A click may be a question for
// several of them, from the panel inwards; after each answer the click comes back to the window.
#include <algorithm>
#include <memory>
#include <vector>

#include "heapobjs/CoordSystems.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectRefArrays.h"
#include "panel/Above.h"
#include "panel/ObjectTips.h"
#include "panel/PanelEvents.h"
#include "panes/PaneHierarchy.h"
#include "vi/Above.h"
#include "windows/EventQueue.h"

namespace {

// One receiver of an event and the mouse place. The place stays in window coordinates and is
// turned into the receiver's own only when an event is raised, because a panel and a control in
// one of its panes may count from different origins.
struct UnderMouse {
    EventSource source;
    Point mouse;  // the place in the window

    bool Wants(uint32_t type) const { return IsEventRegistered(source, type); }
    Point Where() const { return PointForSource(source, mouse); }
};

// A click arrives as weMouseDown or wePopupClick, and HeldClick::Change gives it one of these two
// types after an answer. So they mark a click that has been through at least one question.
bool HasAgreed(const WEvent& event) {
    return event.what == wePostFilterMouseDown || event.what == wePostFilterPopupClick;
}
// Compares the marks that HeldClick::Change left in the event. Both must fit, since a uid is
// looked up within its panel.
bool WasAsked(const WEvent& event, const EventSource& source) {
    return event.data[kAskedPanel] == reinterpret_cast<uintptr_t>(source.heap) &&
           event.data[kAskedControl] == source.uid;
}

// A click that waits for a program's answer. It remembers who was asked, so that the returning
// click is told to that one and then goes on inwards instead of starting over.
class HeldClick final : public HeldWindowEvent {
public:
    HeldClick(ObjectHeap* panel, const WEvent& click, const EventSource& asked)
        : HeldWindowEvent(panel, click), m_asked(asked) {}

private:
    bool Change(EventD& answer, WEvent* event) override {
        constexpr uint32_t kButtons = 0x400 | 0x4000 | 0x2000, kDouble = 0x800, kPlatform = 0x20;
        constexpr uint32_t kButton[] = {0, 0x400, 0x4000, 0x2000};
        const auto& click = static_cast<const MouseEventD&>(answer);
        // The click's data as they were before the program answered. The comparisons below carry
        // over only what differs, so whatever the program left alone survives.
        const MouseEventD before(answer, m_event.input.where, m_event.input.character, m_event.input.modifiers);
        InputEvent& input = event->input;
        bool opensMenu = m_event.what == wePopupClick || m_event.what == wePostFilterPopupClick;
        // Only a changed button decides anew whether a menu opens; otherwise the kind of the
        // original click stays. A change from 1 to 2 gives wePostFilterPopupClick, character 2,
        // and 0x4000 in place of 0x400. Buttons above 3 get no button bit.
        if (click.button != before.button) {
            opensMenu = click.button == 2;
            input.character = click.button;
            input.modifiers = (input.modifiers & ~kButtons) | (click.button <= 3 ? kButton[click.button] : 0);
        }
        event->what = opensMenu ? wePostFilterPopupClick : wePostFilterMouseDown;
        // The original keys are cleared before those of the answer are set, so a key that the
        // program took away is really gone, while unrelated bits stay.
        input.modifiers = (input.modifiers & ~before.keys.Modifiers()) | click.keys.Modifiers();
        if (click.bits.first != before.bits.first) input.modifiers ^= kDouble;
        if (click.bits.second != before.bits.second) input.modifiers ^= kPlatform;
        event->data[kAskedPanel] = reinterpret_cast<uintptr_t>(m_asked.heap);
        event->data[kAskedControl] = m_asked.uid;
        return true;
    }
    const EventSource m_asked;
};

void TellOfClick(const UnderMouse& target, const WEvent& click) {
    if (target.Wants(kMouseDownEvent))
        RaiseEvent<MouseDownD>(target.source, kMouseDownEvent, target.Where(), click.input.character,
                               click.input.modifiers);
}
// Asks a program about a click, or tells it. True: it is being asked.
bool AskAboutClick(ObjectHeap* panel, const UnderMouse& target, const WEvent& click) {
    const auto hold = [&] { return std::make_unique<HeldClick>(panel, click, target.source); };
    if (target.Wants(kMouseDownQuestion) &&
        RaiseQuestion<MouseDownD>(target.source, kMouseDownQuestion, hold, target.Where(), click.input.character,
                                  click.input.modifiers))
        return true;
    // No question is pending, so no answer will bring this click back and the program is told now.
    // After an answer, the two Raise functions below do the telling.
    TellOfClick(target, click);
    return false;
}

// Who only watches the panel scrolls it, and doesn't lead the program's mouse.
bool IsOperatedHere(ObjectHeap* heap) {
    return !IsControlledElsewhere(HeapGetVI(HeapGetTop(heap)));
}
// Tells a program about all mouse events but clicks and moves.
void TellOfMouse(const UnderMouse& target, const WEvent& event) {
    const InputEvent& input = event.input;
    // A release made by MissedReleaseOf has a mark in kAskedPanel and stops here.
    if (event.what == weMouseUp && !event.data[kAskedPanel] && target.Wants(kMouseUpEvent))
        RaiseEvent<MouseUpD>(target.source, kMouseUpEvent, target.Where(), input.character, input.modifiers);
    if (event.what == weMouseWheel && IsOperatedHere(target.source.heap) && target.Wants(kMouseWheelEvent))
        RaiseEvent<MouseWheelD>(target.source, kMouseWheelEvent, target.Where(), static_cast<int32_t>(input.wheelDelta),
                                uint32_t(input.wheelAxis == 1), input.modifiers);
}

// True for objects that have mouse events: controls, panes and splitters.
bool HasEvents(const DoitRec& step) {
    // Splitters are judged first, by their exact class and part, whatever the kind of the step.
    // Everything else needs a step of kDDOKind.
    if (ObjClassId(step.object) == kSplitterClass) return step.part == 0 || step.part == 2;
    return step.kind == kDDOKind && (step.object->IsKindOf(kDDOClass) || IsPanelPane(step.object));
}
std::vector<UnderMouse> OnPath(DoitStep path, Point where) {
    std::vector<UnderMouse> found;
    for (const EventSource& source : EventSourcesOnPath(path, where)) found.push_back({source, where});
    return found;
}

// An object that the mouse was over last. The list goes from the window inwards. The object's panel may have gone
// since, and another may lie in its place.
class Hovered {
public:
    explicit Hovered(const EventSource& source)
        : m_source(source), m_panel(std::make_unique<ObjWatcher>(HeapExtension(source.heap))) {}
    bool Is(const EventSource& source) const { return *m_panel && m_source == source; }
    void Leave() const {
        if (*m_panel) RaiseEvent<MouseLeaveD>(m_source, kMouseLeaveEvent);
    }

private:
    EventSource m_source;
    // Held by pointer, so the watcher keeps its address while the vector moves its entries.
    std::unique_ptr<ObjWatcher> m_panel;
};
// What the mouse was over last, shared by all panels. It is never freed, so no watcher in it is
// destroyed at exit.
std::vector<Hovered>& gHovered = *new std::vector<Hovered>;

void LeaveHovered(size_t count) {  // keeps the outermost objects, so many
    while (gHovered.size() > count) {
        // The innermost object leaves first. It is off the list before its program is told, so
        // that whatever looks at the list meanwhile finds it in order. With four entries and a
        // count of 2, the fourth leaves, then the third.
        const Hovered left = std::move(gHovered.back());
        gHovered.pop_back();
        left.Leave();
    }
}
void TellOfMove(const UnderMouse& target) {
    if (target.Wants(kMouseMoveEvent)) RaiseEvent<MouseMoveD>(target.source, kMouseMoveEvent, target.Where());
}
void Hover(const std::vector<UnderMouse>& now) {
    // Counts the outer objects that both lists share. When the mouse goes from pane, cluster, knob
    // to pane, cluster, slider, this gives 2: the knob is left, the slider is entered, and all
    // three are told of the move.
    size_t same = 0;
    while (same < now.size() && same < gHovered.size() && gHovered[same].Is(now[same].source)) same++;
    LeaveHovered(same);
    for (size_t i = 0; i < now.size() && IsValidObjHeap(now[i].source.heap); i++) {  // programs may close the panel
        if (i >= same) {
            // Listed before the program is told, so that a later LeaveHovered finds what was
            // entered.
            gHovered.emplace_back(now[i].source);
            RaiseEvent<MouseEnterD>(now[i].source, kMouseEnterEvent);
        }
        TellOfMove(now[i]);
    }
}

}  // namespace

// Makes a release from a copy of the press, with the same place and modifiers. The 1 is no panel;
// it only has to differ from 0, so that TellOfMouse raises no mouse-up event.
WEvent MissedReleaseOf(WEvent press) {
    press.what = weMouseUp;
    press.data[kAskedPanel] = 1;
    return press;
}

// Lists who can have events along the path, outermost first. Hover relies on this order to compare
// lists, and clicks are passed on in it.
std::vector<EventSource> EventSourcesOnPath(DoitStep path, Point inWindow) {
    std::vector<EventSource> found;
    for (; path && path->kind; path = path.Peek()) {
        DoitRec step = *path;
        if (step.kind == FourCC("FPSC") && step.part == kObjectItself) {  // beside all objects, the pane counts
            BasicObject* const panes = GetPaneHierarchy(step.object->heap);
            // Only the local copy of the step changes, so the walk goes on along the real path.
            // Without a pane the object is null and the step adds nothing.
            step = {panes ? panes->PaneAtPoint(inWindow) : nullptr, kDDOKind, kObjectItself, 0};
        }
        if (step.kind == FourCC("SUBP")) {
            // The index of such a step is a panel's address, not a number, and is checked before
            // use.
            auto* const inner = reinterpret_cast<ObjectHeap*>(step.index);
            if (IsValidObjHeap(inner) && FPHeapHasEventHandling(inner)) found.push_back(EventsOfPanel(inner));
        } else if (step.object && FPHeapHasEventHandling(step.object->heap) && HasEvents(step)) {
            found.push_back(EventsOfControl(step.object));
            // Programs name the control in a type definition, whose label belongs to the definition.
            const BasicObject* const inner = WithoutTypeDef(step.object);
            const DoitStep next = path.Peek();
            // If the next step is a control itself, the inner control gets its turn there; adding
            // it here too would raise its events twice.
            const bool leadsThere = next && next->kind == kDDOKind;
            if (inner && inner != step.object && !leadsThere) found.push_back(EventsOfControl(inner));
        }
    }
    return found;
}
Point PointForSource(const EventSource& source, Point inWindow) {
    // A uid of 0 stands for the panel. A control that can't be found is treated like the panel,
    // with the coordinates of the top left pane.
    BasicObject* const control = source.uid ? HeapUIDToObj(source.heap, source.uid) : nullptr;
    if (control)
        GlobalPointToOwningPane(control, &inWindow);
    else
        GlobalPointToTopLeftPane(source.heap, &inWindow);
    return inWindow;
}

// True means that the panel's program is being asked and the click is held until it answers.
bool RaisePanelMouseEvents(ObjectHeap* heap, const WEvent& event) {
    if (!FPHeapHasEventHandling(heap)) return false;
    const UnderMouse panel{EventsOfPanel(heap), event.input.where};
    if (event.what == weMouseDown || event.what == wePopupClick) return AskAboutClick(heap, panel, event);
    // Clicks that were answered for a control don't match here, so the panel isn't told again
    // after each answer.
    if (HasAgreed(event) && WasAsked(event, panel.source)) TellOfClick(panel, event);
    if (event.what == weMouseMove && IsOperatedHere(heap)) TellOfMove(panel);
    TellOfMouse(panel, event);
    return false;
}

// A quick check, since mostly no program wants to know where the mouse is.
static bool MovesMayBeWanted() {
    for (const uint32_t type : {kMouseMoveEvent, kMouseEnterEvent, kMouseLeaveEvent})
        if (MayBeRegistered(kSourceInterface, type)) return true;
    return false;
}

// Tips and context help are served before any check for programs, because they work without one.
// True means that a control's program is being asked and the click is held.
bool RaiseControlMouseEvents(ObjectHeap* heap, DoitStep path, const WEvent& event) {
    const bool hasTextTip = KeepTextTip();
    if (event.what == weMouseMove) {
        if (!hasTextTip) FollowTips(heap, path, event);
        FollowContextHelp(heap, path, event.input.where);
    } else {
        EndObjectTip();
    }
    const bool isClick = event.what == weMouseDown || event.what == wePopupClick || HasAgreed(event);
    if (!isClick && event.what != weMouseUp && event.what != weMouseMove && event.what != weMouseWheel) return false;
    if (event.what == weMouseMove && !MovesMayBeWanted()) {
        // With nobody registered, no leave events are due. Once a program registers, everything
        // under the mouse counts as newly entered.
        gHovered.clear();
        return false;
    }
    const std::vector<UnderMouse> targets = OnPath(path, event.input.where);
    if (event.what == weMouseMove) {
        // A panel controlled elsewhere gets no moves, so its objects are left rather than kept as
        // entered.
        if (IsOperatedHere(heap))
            Hover(targets);
        else
            LeaveHovered(0);
        return false;
    }
    if (!isClick) {
        for (const UnderMouse& target : targets) TellOfMouse(target, event);
        return false;
    }
    auto next = targets.begin();
    // A fresh click, or one answered for the panel, starts at the outermost target. One answered
    // for a control is told to that control and goes on behind it. If the control is no longer on
    // the path, next reaches the end and nobody else is asked.
    if (HasAgreed(event) && !WasAsked(event, EventsOfPanel(heap))) {
        next =
            std::find_if(next, targets.end(), [&](const UnderMouse& target) { return WasAsked(event, target.source); });
        if (next != targets.end()) TellOfClick(*next++, event);
    }
    const ObjWatcher panel(HeapExtension(heap));
    // A question ends the loop, and its answer brings the click back to resume. If pane and knob
    // both have questions, the click comes three times: the pane is asked; the pane is told and
    // the knob asked; the knob is told.
    for (; panel && next != targets.end(); ++next)
        if (AskAboutClick(heap, *next, event)) return true;
    return false;
}

void RaiseLeaveOfControls() {
    LeaveHovered(0);
}
void RaiseWindowEnterLeave(ObjectHeap* heap, bool enters) {
    if (!enters) EndObjectTip();
    // Controls are left before the panel's own event, and on entering too, when the list may still
    // hold objects of another panel.
    LeaveHovered(0);
    if (!FPHeapHasEventHandling(heap)) return;
    if (enters)
        RaiseEvent<MouseEnterD>(EventsOfPanel(heap), kMouseEnterEvent);
    else
        RaiseEvent<MouseLeaveD>(EventsOfPanel(heap), kMouseLeaveEvent);
}
