// Events of panels: they tell running programs what the user does, or ask them whether he may. For the UI thread.
//
// To raise an event that has no function here, ask FPHeapHasEventHandling first, then call RaiseEvent or RaiseQuestion
// with a record of events/EventRecords.h. Programs may close the panel meanwhile.
#pragma once
#include <memory>

#include "events/EventRecords.h"
#include "heapobjs/Above.h"  // also declares the events that objects raise

class BasicObject;
class UsersPlace;
class VirtualInstrument;
struct DoitStep;

EventSource EventsOfPanel(ObjectHeap* heap);
bool HearsOfClosing(ObjectHeap* heap);  // whether the panel's program has a case for that

// Places in the data of mouse and key events, behind the event's own numbers: they tell whose program was asked last.
constexpr int kAskedPanel = 7, kAskedControl = 8;
constexpr int kGivenTo = 8;  // for keys: the control to which a program has given the key
// The release that a loop which follows the mouse has missed. Programs have been told of it already.
WEvent MissedReleaseOf(WEvent press);

// An event of a window that comes back when programs have let it pass.
class HeldWindowEvent : public FilterEventData {
public:
    HeldWindowEvent(ObjectHeap* panel, const WEvent& event);
    void CarryOut(EventD& answer) override;

protected:
    virtual bool Change(EventD&, WEvent*) { return true; }  // takes over changes; false: drops the event
    ObjectHeap* const m_panel;                              // the panel of the window
    const WEvent m_event;
};

// Use it while a key is handled. When a program has given the key to another control, that control has the focus until
// this goes.
class GivenKeyScope {
public:
    GivenKeyScope(const WEvent& key, ObjectHeap* heap);
    ~GivenKeyScope();
    GivenKeyScope(const GivenKeyScope&) = delete;
    GivenKeyScope& operator=(const GivenKeyScope&) = delete;
    bool Reaches() const { return m_reaches; }  // false: the control has gone, or takes no keys

private:
    bool m_reaches = true;
    ObjectHeap* m_panel = nullptr;           // the panel whose focus has been moved
    const BasicObject* m_control = nullptr;  // the control with the focus now
    std::unique_ptr<UsersPlace> m_before;    // where the user was before
};

// The next three functions answer true when a program is being asked. Then the caller drops the event. It comes back
// under one of the codes wePostFilter..., and must be given to the same functions again.
bool RaisePanelMouseEvents(ObjectHeap* heap, const WEvent& event);
bool RaiseControlMouseEvents(ObjectHeap* heap, DoitStep path,
                             const WEvent& event);  // raises the events of all objects on the path
// Raises the key events of the panel, of the control that has the keys, and of the panel in it, if it shows one.
bool RaiseKeyEvents(ObjectHeap* heap, const WEvent& key);
bool IsKeyDownRegistered(ObjectHeap* heap);  // for any of these objects
// The original code of an event that has come back; other codes stay.
int32_t CodeBeforeQuestion(int32_t what);
void RaiseWindowEnterLeave(ObjectHeap* heap, bool enters);  // for the mouse
void RaiseLeaveOfControls();                                // the mouse has gone to the bars above the panel

// Finds the objects whose mouse events belong to the end of the path, from the outermost pane or control inwards, but
// without the panel where the path begins.
std::vector<EventSource> EventSourcesOnPath(DoitStep path, Point inWindow);
Point PointForSource(const EventSource& source, Point inWindow);  // in the coordinates of the source's panel

// For a program that gives a cluster a value, and wants that to be an event: the elements that keep their values are
// listed before, and raise their events afterwards. Elements that change raise theirs with the cluster.
std::vector<BasicObject*> ListRepeatedElements(const BasicObject* control, const TDImpPtr& type, const void* before,
                                               const void* now);
void RaiseRepeatedElements(const BasicObject* control, const std::vector<BasicObject*>& elements);

// All functions from here on answer whether somebody got the event.
bool OpenDocumentApplicationEvent(Path document);
bool RaiseVIActivation(VirtualInstrument* vi, bool isActive);
bool FireVIRedraw(ObjectHeap* heap);  // the panel of a running program shows something new
bool FireVIRedrawForNav();            // for programs that show small pictures of panels: a VI starts or ends
// kept: the range without the scale's multiplier and offset.
bool FireScaleRangeChangeEvent(const EventSource& graph, uint32_t type, int16_t scaleKind, uint32_t index, uint32_t ref,
                               const ScaleRange& kept, double multiplier, double offset);
