// What each kind of event tells the programs that get it. Whoever raises events builds them with these records:
//
//     RaiseEvent<MouseMoveD>(EventsOfControl(control), kMouseMoveEvent, where);
//
// Compiled code reads the records: their fields lie as gEventDataTDs describes them. What a record has beyond that
// stands at its end. Records own what they hold, and copies get their own.
#pragma once
#include <new>
#include <utility>

#include "events/ProgramEvents.h"
#include "qxrt/Paths.h"
#include "qxrt/Windows.h"
#include "tdcore/TDImpPtr.h"

// Programs can answer a question by discarding what the user wants to do, or by changing it. All other events tell what
// has happened.
enum EventTypeCode : uint32_t {
    kValueChangeEvent = 0x40000002,
    kPanelCloseQuestion = 0x80000003,
    kAppInstanceCloseQuestion = 0x80000004,
    kUserMenuSelectionEvent = 0x40000005,
    kMenuSelectionQuestion = 0x80000006,
    kMouseDownQuestion = 0x80000007,
    kMouseUpEvent = 0x40000008,
    kMouseMoveEvent = 0x40000009,
    kKeyDownQuestion = 0x8000000A,
    kKeyRepeatQuestion = 0x8000000B,
    kKeyUpEvent = 0x4000000C,
    kListBoxDoubleClickEvent = 0x4000000D,
    kMouseLeaveEvent = 0x4000000E,
    kMouseEnterEvent = 0x4000000F,
    kTreeItemOpenQuestion = 0x80000010,
    kTreeItemCloseQuestion = 0x80000011,
    kMouseDownEvent = 0x40000012,
    kPanelResizeEvent = 0x40000013,
    kTreeDropQuestion = 0x80000014,
    kTreeDragQuestion = 0x80000015,
    kTreeDoubleClickEvent = 0x40000016,
    kKeyDownEvent = 0x40000017,
    kKeyRepeatEvent = 0x40000018,
    kPanelCloseEvent = 0x40000019,
    kAppInstanceCloseEvent = 0x4000001A,
    kAppMenuSelectionEvent = 0x4000001B,
    kTreeDropEvent = 0x4000001C,
    kTreeDragEvent = 0x4000001D,
    kTreeItemOpenEvent = 0x4000001E,
    kTreeItemCloseEvent = 0x4000001F,
    kMenuActivationQuestion = 0x80000020,
    kVIActivationEvent = 0x40000021,
    kVIRedrawForNavEvent = 0x40000022,
    kVIScrollEvent = 0x40000023,
    kVIWillBePurgedEvent = 0x40000024,
    kScaleRangeChangeEvent = 0x40000025,
    kPlotAttributeChangeEvent = 0x40000026,
    kCursorGrabQuestion = 0x80000027,
    kCursorGrabEvent = 0x40000028,
    kCursorMoveEvent = 0x40000029,
    kCursorReleaseEvent = 0x4000002A,
    kDragStartingEvent = 0x4000002B,
    kDragStartingQuestion = 0x8000002C,
    kDragEndedEvent = 0x4000002D,
    kDragSourceUpdateQuestion = 0xA000002E,
    kFacadeDataChangeEvent = 0x4000002F,
    kFacadeDirectionChangeEvent = 0x40000030,
    kFacadeDisplayStateChangeEvent = 0x40000031,
    kFacadeExecStateChangeEvent = 0x40000032,
    kShortcutMenuActivationQuestion = 0x80000033,
    kUserShortcutMenuSelectionEvent = 0x40000034,
    kShortcutMenuSelectionQuestion = 0x80000035,
    kAppShortcutMenuSelectionEvent = 0x40000036,
    kCellEditQuestion = 0x80000037,
    kCellEditEvent = 0x40000038,
    kDragEnterQuestion = 0xA0000039,
    kDragOverQuestion = 0xA000003A,
    kPaneSizeEvent = 0x4000003C,
    kDragLeaveEvent = 0x4000003D,
    kDropQuestion = 0xA000003E,
    kApplicationNotification = 0x40000040,
    kOSOpenDocumentEvent = 0x40000041,
    kControlNotification1 = 0x40000042,  // the third of these: the control's menu was closed without a choice
    kControlNotification2 = 0x40000043,
    kControlNotification3 = 0x40000044,
    kContextHelpUpdatedEvent = 0x40000048,
    kSelectionChangeEvent = 0x40000049,
    kWindowOpenedQuestion = 0x8000004A,
    kAutoscaleRangeChangeEvent = 0x4000004C,
    kPlotMenuSelectionQuestion = 0x8000004D,
    kCursorMenuSelectionQuestion = 0x8000004F,
    kCursorMenuSelectionEvent = 0x40000050,
    kMouseWheelEvent = 0x40000051,
    kBookmarkInfoChangedEvent = 0x40000052,
    kVIDeactivationEvent = 0x40000053,
    kAutoErrorOccurredEvent = 0x40000054,
    kVIRedrawEvent = 0x40000055,
    kAppCursorChangedEvent = 0x40000056,
};

// Members of records that own what they hold. They throw bad_alloc when there is no memory for a copy.
class EventText {
public:
    EventText() = default;
    EventText(LStrHandle text);  // copies the text, like the next two
    EventText(ConstPStr text);
    EventText(const char* text, size_t length);
    EventText(const EventText& other) : EventText(other.m_text) {}
    EventText(EventText&& other) noexcept : m_text(other.Release()) {}
    EventText& operator=(EventText other) noexcept {
        std::swap(m_text, other.m_text);
        return *this;
    }
    ~EventText();
    LStrHandle Get() const { return m_text; }  // null for an empty one
    LStrHandle Release() { return std::exchange(m_text, nullptr); }

private:
    LStrHandle m_text = nullptr;
};
class EventPath {
public:
    EventPath() = default;
    EventPath(Path path);  // copies the path; null when that fails
    EventPath(const EventPath& other) : EventPath(other.m_path) {}
    EventPath& operator=(const EventPath&) = delete;
    ~EventPath();
    Path Get() const { return m_path; }

private:
    Path m_path = nullptr;
};
// Owns the handle of an array. TypeOf answers the type of the array.
template <const TDImpPtr& (*TypeOf)()>
class EventArray {
public:
    EventArray() = default;
    explicit EventArray(UHandle array) {
        if (array && TypeOf().CopyData(&array, &m_array)) throw std::bad_alloc();
    }
    EventArray(const EventArray& other) : EventArray(other.m_array) {}
    EventArray& operator=(const EventArray&) = delete;
    ~EventArray() {
        if (m_array) TypeOf().DeflateDataEx(&m_array, true);
    }
    UHandle Get() const { return m_array; }

private:
    UHandle m_array = nullptr;
};
const TDImpPtr& TypeOfTexts();
const TDImpPtr& TypeOfPaths();
const TDImpPtr& TypeOfObjectRefs();
const TDImpPtr& TypeOfDragData();  // clusters of the data's name and the data, a variant
using EventTexts = EventArray<TypeOfTexts>;
using EventPaths = EventArray<TypeOfPaths>;
using EventObjectRefs = EventArray<TypeOfObjectRefs>;
using EventDragData = EventArray<TypeOfDragData>;

struct EventPoint {
    int32_t h, v;
    EventPoint(Point p) : h(p.h), v(p.v) {}
};
struct EventRect {
    int16_t left, top, right, bottom;
    EventRect(const Rect& r) : left(r.left), top(r.top), right(r.right), bottom(r.bottom) {}
};
// The keys that are held down, taken from an event's modifiers.
struct EventKeys {
    uint8_t keys[5];
    explicit EventKeys(uint32_t modifiers);
    uint32_t Modifiers() const;
};
struct EventBits {  // two of the modifiers
    uint8_t first, second;
    EventBits(uint32_t modifiers, uint32_t bit1, uint32_t bit2)
        : first((modifiers & bit1) != 0), second((modifiers & bit2) != 0) {}
};

// The records. Each is built from the header and its own fields.
struct PlainEventD : EventD {  // for closing, redrawing, entering, leaving, and other events without more to tell
    static constexpr int32_t kSlot = 0;
    explicit PlainEventD(const EventD& header) : EventD(header) {}
};
using FPClosingD = PlainEventD;
using FacadeVIEvtD = PlainEventD;
using MouseEnterD = PlainEventD;
using MouseLeaveD = PlainEventD;
using VIRedrawD = PlainEventD;
using VIRedrawForNavD = PlainEventD;
using VIWillBePurgedD = PlainEventD;

// Holds copies of both values, in blocks.
struct ValueChangedD : EventD {
    static constexpr int32_t kSlot = 2;
    void *oldValue, *newValue;
    TDImpPtr valueType;
    ValueChangedD(const EventD& header, const void* oldOne, const void* newOne, const TDImpPtr& type);
    ValueChangedD(const ValueChangedD& other) : ValueChangedD(other, other.oldValue, other.newValue, other.valueType) {}
    ValueChangedD& operator=(const ValueChangedD&) = delete;
    ~ValueChangedD();
};

struct AppCloseD : EventD {
    static constexpr int32_t kSlot = 1;
    uint8_t quitValue;  // as the raiser gives it
    uint8_t force = 0;
    AppCloseD(const EventD& header, uint8_t quit) : EventD(header), quitValue(quit) {}
};

struct MenuSelectedD : EventD {
    static constexpr int32_t kSlot = 3;
    uint32_t menu;
    EventText tag, path;
    MenuSelectedD(const EventD& header, uint32_t menuRef, EventText itemTag, EventText itemPath)
        : EventD(header), menu(menuRef), tag(std::move(itemTag)), path(std::move(itemPath)) {}
};
struct MenuActivationD : EventD {
    static constexpr int32_t kSlot = 14;
    uint32_t menu;
    MenuActivationD(const EventD& header, uint32_t menuRef) : EventD(header), menu(menuRef) {}
};

// Events of the mouse. The place is in the coordinates of the panel that the event comes from.
struct MouseEventD : EventD {
    static constexpr int32_t kSlot = 4;
    EventPoint where;
    uint16_t button;  // 1 the left one, 2 the right one, 3 the middle one
    EventBits bits;
    EventKeys keys;
    MouseEventD(const EventD& header, Point place, uint32_t mouseButton, uint32_t modifiers)
        : EventD(header),
          where(place),
          button(static_cast<uint16_t>(mouseButton)),
          bits(modifiers, 0x800, 0x20),
          keys(modifiers) {}
};
using MouseDownD = MouseEventD;
using MouseUpD = MouseEventD;
struct MouseMoveD : EventD {
    static constexpr int32_t kSlot = 5;
    EventPoint where;
    MouseMoveD(const EventD& header, Point place) : EventD(header), where(place) {}
};
struct MouseWheelD : EventD {
    static constexpr int32_t kSlot = 33;
    EventPoint where;
    int32_t amount;
    uint16_t axis;  // the flag inverted: 1 for 0, and 0 for 1
    uint8_t buttons[3], platform;
    EventKeys keys;
    MouseWheelD(const EventD& header, Point place, int32_t wheelAmount, uint32_t flag, uint32_t modifiers);
};

// Events of the keyboard. focus: the reference to the control that has the keys, or 0.
struct KeyEventD : EventD {
    static constexpr int32_t kSlot = 6;
    uint16_t character, virtualKey, scanCode;
    EventBits bits;
    EventKeys keys;
    uint32_t focus;
    KeyEventD(const EventD& header, const InputEvent& key, uint32_t focusRef);
};
using KeyDownD = KeyEventD;
using KeyRepeatD = KeyEventD;
struct KeyUpD : EventD {
    static constexpr int32_t kSlot = 7;
    uint16_t scanCode;
    EventBits bits;
    EventKeys keys;
    uint32_t focus;
    KeyUpD(const EventD& header, const InputEvent& key, uint32_t focusRef)
        : EventD(header),
          scanCode(key.scanCode),
          bits(key.modifiers, 0x80, 0x20),
          keys(key.modifiers),
          focus(focusRef) {}
};
uint16_t EventVirtualKey(uint16_t virtualKey);       // turns the code of an InputEvent into that for programs
uint16_t InputVirtualKey(uint16_t eventVirtualKey);  // and back again

// Events of lists and trees.
struct ListBoxDblClkD : MouseEventD {
    static constexpr int32_t kSlot = 8;
    uint32_t item;
    ListBoxDblClkD(const EventD& header, Point place, uint32_t modifiers, uint32_t index)
        : MouseEventD(header, place, 1, modifiers), item(index) {}
};
struct TreeDblClkD : MouseEventD {
    static constexpr int32_t kSlot = 13;
    EventText tag;
    uint32_t clickCode;
    TreeDblClkD(const EventD& header, Point place, uint32_t modifiers, EventText itemTag, uint32_t code)
        : MouseEventD(header, place, 1, modifiers), tag(std::move(itemTag)), clickCode(code) {}
};
struct TreeItemOpenCloseD : EventD {
    static constexpr int32_t kSlot = 9;
    EventText tag;
    TreeItemOpenCloseD(const EventD& header, EventText itemTag) : EventD(header), tag(std::move(itemTag)) {}
};
struct TreeDropD : EventD {
    static constexpr int32_t kSlot = 10;
    EventText tag, parentTag;
    uint8_t option;  // as the raiser gives it
    EventKeys keys;
    TreeDropD(const EventD& header, EventText itemTag, EventText parent, uint8_t raisersOption, uint32_t modifiers)
        : EventD(header),
          tag(std::move(itemTag)),
          parentTag(std::move(parent)),
          option(raisersOption),
          keys(modifiers) {}
};
struct TreeDragD : TreeDropD {
    static constexpr int32_t kSlot = 12;
    uint8_t isDrag = 1;
    using TreeDropD::TreeDropD;
};
struct SCLCellEditD : EventD {  // for a list
    static constexpr int32_t kSlot = 23;
    EventText text;
    int32_t row;
    SCLCellEditD(const EventD& header, EventText cellText, int32_t cellRow)
        : EventD(header), text(std::move(cellText)), row(cellRow) {}
};
struct MCLCellEditD : EventD {  // for a list with columns, and for a table
    static constexpr int32_t kSlot = 24;
    EventText text;
    int32_t row, column;
    MCLCellEditD(const EventD& header, EventText cellText, int32_t cellRow, int32_t cellColumn)
        : EventD(header), text(std::move(cellText)), row(cellRow), column(cellColumn) {}
};
struct TreeCellEditD : EventD {
    static constexpr int32_t kSlot = 25;
    EventText tag, text;
    int32_t column;
    TreeCellEditD(const EventD& header, EventText itemTag, EventText cellText, int32_t cellColumn)
        : EventD(header), tag(std::move(itemTag)), text(std::move(cellText)), column(cellColumn) {}
};

// Events of dragging and dropping.
struct DragStartingD : MouseEventD {
    static constexpr int32_t kSlot = 18;
    EventDragData data;
    uint32_t allowed;  // as the raiser gives it
    DragStartingD(const EventD& header, Point place, uint32_t button, uint32_t modifiers, UHandle dragData,
                  uint32_t allowedEffects)
        : MouseEventD(header, place, button, modifiers), data(dragData), allowed(allowedEffects) {}
};
struct DropTargetD : MouseEventD {
    static constexpr int32_t kSlot = 21;
    EventTexts names;  // the names of the dragged data
    uint8_t accept = 0;
    DropTargetD(const EventD& header, Point place, uint32_t button, uint32_t modifiers, UHandle dataNames)
        : MouseEventD(header, place, button, modifiers), names(dataNames) {}
};
struct DropTargetLeaveD : EventD {
    static constexpr int32_t kSlot = 22;
    EventTexts names;
    DropTargetLeaveD(const EventD& header, UHandle dataNames) : EventD(header), names(dataNames) {}
};
struct DragEndedD : EventD {
    static constexpr int32_t kSlot = 20;
    uint16_t effect;                   // as the raiser gives it
    std::shared_ptr<const void> data;  // what was dragged: the program can still read it
    DragEndedD(const EventD& header, uint16_t dragEffect, std::shared_ptr<const void> dragged)
        : EventD(header), effect(dragEffect), data(std::move(dragged)) {}
};
struct GiveFeedbackD : EventD {
    static constexpr int32_t kSlot = 19;
    uint16_t effect;
    uint32_t cursor = 0;
    GiveFeedbackD(const EventD& header, uint16_t dragEffect) : EventD(header), effect(dragEffect) {}
};

// Changes of sizes.
struct PaneSizeD : EventD {
    static constexpr int32_t kSlot = 26;
    EventRect before, now;
    PaneSizeD(const EventD& header, const Rect& old, const Rect& r) : EventD(header), before(old), now(r) {}
};
enum class PanelChange : uint32_t { kMinimized = 0, kMaximized = 1, kSized = 2 };  // kSized also stands for restoring
struct PanelSizedD : EventD {
    static constexpr int32_t kSlot = 11;
    EventRect before, now;  // on the screen
    PanelChange change;
    uint32_t previousState;  // normal, minimized, maximized
    PanelSizedD(const EventD& header, const Rect& old, const Rect& r, PanelChange changed, int32_t previous)
        : EventD(header),
          before(old),
          now(r),
          change(changed),
          previousState(previous == kMinimizedWindow   ? 1
                        : previous == kMaximizedWindow ? 2
                                                       : 0) {}
};

// Events of graphs.
struct ScaleRange {
    double minimum, maximum, increment, minorIncrement, start;
};
struct GraphScaleRngChgD : EventD {
    static constexpr int32_t kSlot = 15;
    int16_t kind;
    uint32_t scale, scaleRef;
    ScaleRange range;
    GraphScaleRngChgD(const EventD& header, int16_t scaleKind, uint32_t index, uint32_t ref, const ScaleRange& now)
        : EventD(header), kind(scaleKind), scale(index), scaleRef(ref), range(now) {}
};
using GraphAutoScaleRngChgD = GraphScaleRngChgD;
struct PlotAttributes {
    uint32_t color;
    uint8_t pointStyle, lineWidth, lineStyle, interpolation, fillPattern;
    int16_t fillMode;
    uint32_t fillColor, pointColor;
    uint8_t flag, bits[4];
};
struct PlotAttrChgD : EventD {
    static constexpr int32_t kSlot = 16;
    uint32_t plot, option;
    PlotAttributes before, now;
    PlotAttrChgD(const EventD& header, uint32_t index, uint32_t raisersOption, const PlotAttributes& old,
                 const PlotAttributes& attributes)
        : EventD(header), plot(index), option(raisersOption), before(old), now(attributes) {}
};
struct CursorEventD : EventD {
    static constexpr int32_t kSlot = 17;
    uint32_t cursor, cursorRef, plot, point;
    double x, y;
    CursorEventD(const EventD& header, uint32_t index, uint32_t ref, uint32_t cursorPlot, uint32_t cursorPoint,
                 double cursorX, double cursorY)
        : EventD(header), cursor(index), cursorRef(ref), plot(cursorPlot), point(cursorPoint), x(cursorX), y(cursorY) {}
};

// Events of shortcut menus. object: the reference to what was clicked.
struct PopUpActivationD : EventD {
    static constexpr int32_t kSlot = 28;
    uint32_t menu;
    EventPoint where;
    uint32_t object;
    PopUpActivationD(const EventD& header, uint32_t menuRef, Point place, uint32_t objectRef)
        : EventD(header), menu(menuRef), where(place), object(objectRef) {}
};
struct PopUpSelectedD : EventD {
    static constexpr int32_t kSlot = 27;
    uint32_t menu;
    EventText tag, path;
    EventPoint where;
    uint32_t object;
    PopUpSelectedD(const EventD& header, uint32_t menuRef, EventText itemTag, EventText itemPath, Point place,
                   uint32_t objectRef)
        : EventD(header),
          menu(menuRef),
          tag(std::move(itemTag)),
          path(std::move(itemPath)),
          where(place),
          object(objectRef) {}
};

// Events of the application.
struct SelectionChgD : EventD {
    static constexpr int32_t kSlot = -1;
    EventObjectRefs objects;
    SelectionChgD(const EventD& header, UHandle selection);  // null: nothing is selected
};
struct OSOpenDocD : EventD {
    static constexpr int32_t kSlot = -1;
    EventPath path;
    OSOpenDocD(const EventD& header, Path document) : EventD(header), path(document) {}
};
struct VIActivationD : EventD {
    static constexpr int32_t kSlot = -1;
    EventText name;
    uint32_t isFirst;  // 1 when the raiser's flag is clear
    uint32_t application;
    VIActivationD(const EventD& header, EventText viName, bool flag, uint32_t applicationRef)
        : EventD(header), name(std::move(viName)), isFirst(!flag), application(applicationRef) {}
};
using VIDeactivationD = VIActivationD;
struct ContextHelpUpdatedD : EventD {
    static constexpr int32_t kSlot = -1;
    EventPath path;
    EventText tag, label, caption, description;
    ContextHelpUpdatedD(const EventD& header, Path helpPath, EventText helpTag, EventText labelText,
                        EventText captionText, EventText descriptionText)
        : EventD(header),
          path(helpPath),
          tag(std::move(helpTag)),
          label(std::move(labelText)),
          caption(std::move(captionText)),
          description(std::move(descriptionText)) {}
};
struct BookmarkInfoChangedD : EventD {
    static constexpr int32_t kSlot = -1;
    EventPaths paths;
    EventTexts names;
    BookmarkInfoChangedD(const EventD& header, UHandle somePaths, UHandle someNames)
        : EventD(header), paths(somePaths), names(someNames) {}
};
struct WindowOpenedD : EventD {
    static constexpr int32_t kSlot = -1;
    EventText title;
    uint32_t window, application;  // as the raiser gives them
    WindowOpenedD(const EventD& header, EventText windowTitle, uint32_t first, uint32_t second)
        : EventD(header), title(std::move(windowTitle)), window(first), application(second) {}
};
struct VIScrollD : EventD {
    static constexpr int32_t kSlot = -1;
    EventRect visible;
    VIScrollD(const EventD& header, const Rect& r) : EventD(header), visible(r) {}
};
struct AppCursorChangedD : EventD {
    static constexpr int32_t kSlot = 34;
    uint32_t cursor;
    uint64_t value;
    EventText name;
    AppCursorChangedD(const EventD& header, uint32_t number, uint64_t raisersValue, EventText cursorName)
        : EventD(header), cursor(number), value(raisersValue), name(std::move(cursorName)) {}
};
struct AutoErrorOccurredD : EventD {
    static constexpr int32_t kSlot = -1;
    uint32_t status;
    int32_t code;
    EventText source;
    AutoErrorOccurredD(const EventD& header, bool isError, int32_t errorCode, EventText errorSource)
        : EventD(header), status(isError), code(errorCode), source(std::move(errorSource)) {}
};

// An event with one of these records.
template <class Record>
class EventOf final : public Event {
public:
    template <class... Fields>
    explicit EventOf(const EventD& header, Fields&&... fields) : m_record(header, std::forward<Fields>(fields)...) {}
    explicit EventOf(const Record& record) : m_record(record) {}
    EventD& Data() override { return m_record; }
    EventPtr Copy() const override { return std::make_shared<EventOf>(m_record); }
    int32_t Slot() const override { return Record::kSlot; }
    Record& Get() { return m_record; }

private:
    Record m_record;
};

// Raises an event when somebody has registered for it, and answers whether somebody got it. Ask IsEventRegistered first
// when it takes time to find the fields.
template <class Record, class... Fields>
bool RaiseEvent(const EventSource& source, uint32_t type, Fields&&... fields) try {
    if (!IsEventRegistered(source, type)) return false;
    return OccurEvent(std::make_shared<EventOf<Record>>(MakeEventD(source, type), std::forward<Fields>(fields)...));
} catch (const std::bad_alloc&) {
    return false;
}

// Asks programs whether the user may do something. True: the programs decide now, and the raiser does nothing more.
// makeAction makes the FilterEventData that carries it out later; it is called only when somebody has registered.
template <class Record, class Action, class... Fields>
bool RaiseQuestion(const EventSource& source, uint32_t type, Action&& makeAction, Fields&&... fields) try {
    if (!IsEventRegistered(source, type)) return false;
    const auto event = std::make_shared<EventOf<Record>>(MakeEventD(source, type), std::forward<Fields>(fields)...);
    event->action = makeAction();
    return OccurEvent(event);
} catch (const std::bad_alloc&) {
    return false;
}
