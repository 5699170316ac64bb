// How panels tell running programs what their user does, and ask them whether he may. For the UI thread.
//
// Whoever raises other events asks FPHeapHasEventHandling first, then calls RaiseEvent or RaiseQuestion with a record
// out of events/EventRecords.h. Programs may close the panel meanwhile.
#pragma once
#include "events/EventRecords.h"
#include "heapobjs/Above.h"  // the events that objects raise, too

class BasicObject;
class VirtualInstrument;
struct DoitStep;

EventSource EventsOfPanel(ObjectHeap* heap);

// Behind the numbers of an event of the mouse or a key there is room in its data for whose program was asked last.
constexpr int kAskedPanel = 7, kAskedControl = 8;
constexpr int kGivenTo = 8;  // of a key: the control that a program wants to have it
// For whoever follows the mouse and has missed the release of the button; programs have heard of it.
WEvent MissedReleaseOf(WEvent press);

// A window's event that comes back when programs have let it pass.
class HeldWindowEvent : public FilterEventData {
public:
    HeldWindowEvent(ObjectHeap* panel, const WEvent& event);
    void CarryOut(EventD& answer) override;

protected:
    virtual bool Change(EventD&, WEvent*) { return true; }  // by what programs have changed; false: it doesn't come
    ObjectHeap* const m_panel;                              // of the window
    const WEvent m_event;
};

// Around the handling of a key. One that a program has given to another control finds that with the focus, which then
// goes back.
class GivenKeyScope {
public:
    GivenKeyScope(const WEvent& key, ObjectHeap* heap);
    ~GivenKeyScope();
    GivenKeyScope(const GivenKeyScope&) = delete;
    GivenKeyScope& operator=(const GivenKeyScope&) = delete;
    bool Reaches() const { return m_reaches; }  // false: that control has gone, or takes no keys

private:
    bool m_reaches = true;
    ObjectHeap* m_panel = nullptr;           // where the focus is another one now
    const BasicObject* m_control = nullptr;  // which has it
    uint32_t m_before = 0;                   // who had it
};

// The next three answer true when a program is asked. Then the caller leaves the event, which comes back under one of
// the codes wePostFilter... and is to be given to the same functions again.
bool RaisePanelMouseEvents(ObjectHeap* heap, const WEvent& event);
bool RaiseControlMouseEvents(ObjectHeap* heap, DoitStep path,
                             const WEvent& event);  // of all that the path leads through
// Of the panel, of the control that has the keys, and of those in the panel that this shows.
bool RaiseKeyEvents(ObjectHeap* heap, const WEvent& key);
bool IsKeyDownRegistered(ObjectHeap* heap);                 // for one of them
int32_t CodeBeforeQuestion(int32_t what);                   // what an event was that has come back; any other as it is
void RaiseWindowEnterLeave(ObjectHeap* heap, bool enters);  // the mouse

// Of whom events of the mouse at the end of the path are, from the outermost pane or control inwards; without the panel
// where it begins.
std::vector<EventSource> EventSourcesOnPath(DoitStep path, Point inWindow);
Point PointForSource(const EventSource& source, Point inWindow);  // in the coordinates of its panel

// All of these answer whether somebody got the event.
// A program has given a part of a control the value that it had, and wants that to be heard: the part and the clusters
// between both tell of it.
void RaiseRepeatedValue(BasicObject* part);
// The same of a cluster that gets a value: its elements that keep theirs, listed before that and told of afterwards.
// Those that change are told of with the cluster.
std::vector<BasicObject*> ListRepeatedElements(const BasicObject* control, const TDImpPtr& type, const void* before,
                                               const void* now);
void RaiseRepeatedElements(const BasicObject* control, const std::vector<BasicObject*>& elements);
bool OpenDocumentApplicationEvent(Path document);
bool RaiseVIActivation(VirtualInstrument* vi, bool isActive);
bool FireVIRedraw(ObjectHeap* heap);  // the panel of a running program shows something new
bool FireVIRedrawForNav();            // for who shows small pictures of panels: one runs, or ends
// The numbers of a scale are kept without its multiplier and offset.
bool FireScaleRangeChangeEvent(const EventSource& graph, uint32_t type, int16_t scaleKind, uint32_t index, uint32_t ref,
                               const ScaleRange& kept, double multiplier, double offset);
