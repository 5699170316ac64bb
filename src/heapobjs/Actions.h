// The actions by which the mouse, the keys and programs operate the objects of a panel, and the data for them. A press
// of the mouse is offered to the panel's root, which offers it to what lies under it, and so on: `Mouse` answers the
// action to take, and leaves the way to the object in a path. `Doit` then goes that way with the action.
#pragma once
#include "heapobjs/BasicObject.h"
#include "qxrt/Drawing.h"
#include "qxrt/Windows.h"

class BaseMenu;
struct TextRecord;

constexpr int32_t kMostDoitSteps = 240;  // an object that lies deeper isn't hit

// The destination of a step. For elements of lists and arrays, the step's index tells which one.
enum DoitPart : uint32_t {
    kPartByIndex = 0,
    kElementOfList = 1,
    kObjectItself = 2,
    kInnerElement = 3,  // an element of an array, or the panel that a subpanel shows
    kListRow = 4,
};

struct DoitRec {  // a step on the way from the panel's root to an object
    BasicObject* object;
    uint32_t kind;  // the kind of its class: 'FPSC', 'DCO ', 'DDO ', 'COSM', 'GNRC'; 'SUBP'; 0 ends the path
    uint32_t part;  // DoitPart
    int64_t index;
};

class DoitPath;

// A position in a path, which stays valid while the path grows. It converts to false when there is no path, and beyond
// the last step that a path can have: functions that get such a position answer 0.
struct DoitStep {
    DoitPath* path = nullptr;
    int32_t index = 0;

    DoitRec* operator->() const;
    DoitRec& operator*() const;
    DoitStep Next() const;  // the next step; ends the path there
    DoitStep Peek() const;  // the next step, unchanged
    explicit operator bool() const { return path && index < kMostDoitSteps; }
    bool operator==(const DoitStep&) const = default;
};

class DoitPath {
public:
    DoitPath() { m_steps[0] = {}; }
    DoitPath(const DoitPath& other) { *this = other; }
    DoitPath& operator=(const DoitPath& other);  // copies the steps up to the path's end
    DoitStep First() { return {this, 0}; }

private:
    friend struct DoitStep;
    DoitRec m_steps[kMostDoitSteps + 1];  // the last one always ends the path
};

inline DoitRec& DoitStep::operator*() const {
    return path->m_steps[index];
}
inline DoitRec* DoitStep::operator->() const {
    return &**this;
}
inline DoitStep DoitStep::Peek() const {
    return {path, *this ? index + 1 : index};
}
inline DoitStep DoitStep::Next() const {
    const DoitStep next = Peek();
    if (path) next->kind = 0;
    return next;
}

// Fills in a step, and ends the path behind it.
void InitDoitRec(DoitStep at, BasicObject* object, uint32_t kind, uint32_t part, int64_t index);
constexpr uint32_t kDDOKind = FourCC("DDO ");
inline void EndAtControl(DoitStep at, BasicObject* control) {
    InitDoitRec(at, control, kDDOKind, kObjectItself, 0);
}
inline bool IsForItself(DoitStep at) {  // the way ends at the control, not at one of its parts
    return at && at->part == kObjectItself && at->kind == kDDOKind;
}
void ResetDoitRec(DoitStep at);  // makes its own object the end of the path

// The answers of `Mouse`, and what `Doit` is to do. Some classes define more for their own parts.
enum PanelAction : uint32_t {
    kNoAction = 0,  // no object wants the event
    kSwallowedAction = 1,
    kIdleAction = 2,  // the pointer rests: chooses the cursor, and the area in which it stays
    kPlaceAction = 3,
    kPopUpAction = 4,  // opens the shortcut menu, and carries out what was chosen there
    kColorAction = 6,
    kGrowAction = 10,
    kResizeAction = 11,
    kGrabAction = 12,
    kTrackAction = 14,  // again and again while the button is down, until the reply lacks kReplyTrackOn
    kEventAction = 15,  // a click or a key, for text and for the focus
    kPopUpClickAction = 22,
    kDropAction = 34,
    kMenuCommandAction = 45,  // popUp.itemID: kCutCommand and so on
    kNoCallAction = 50,
    kImportStringsAction = 53,  // an action of the VI itself, as are the next two
    kNothingAction = 56,
    kVIPropertiesAction = 57,
    kResizeByAction = 64,
    kPropertyAction = 70,
    kMethodAction = 71,
    kButtonAction = 80,
    kBlinkAction = 101,
    kLegendMenuAction = 115,
    kRemoteChangeAction = 124,
    kScrollAction = 126,
    kCursorLegendMenuAction = 128,
    kToggleAction = 132,
    kAnnotationMenuAction = 134,
    kCursorHookAction = 137,
    kPanelMessageAction = 142,  // a key that the panel handles itself
    kUnusedKeyAction = 144,     // a key that the object with the focus didn't want
    kStepUpAction = 146,
    kStepDownAction = 147,
    kPlainAction = 148,  // runs without a transaction
    kCursorMenuAction = 151,
    kLinkAction = 162,
    kWheelAction = 166,
    kHitAction = 167,  // a hit test has found its object
};

enum EditCommand : int32_t { kCutCommand = 667, kCopyCommand = 668, kPasteCommand = 669 };

// The values of popUp.phase and popUp.itemID for shortcut menus.
enum ShortcutMenuPhase : int32_t { kBuildMenu, kBuildMenuForRunning, kItemChosen, kItemChosenInside };
enum ShortcutItem : int32_t {  // some items of the application's menus: see panelmenus/AppMenus.h
    kDescriptionItem = 1,
    kReinitializeItem = 6,
    kCutDataItem = 124,
    kCopyDataItem = 125,
    kPasteDataItem = 126,
};

enum ToolKind : int32_t {
    kPopUpTool = 0,
    kPressTool = 2,  // odd kinds mean that no button was pressed
    kOtherTool = 3,
    kDragTool = 22,
    kWheelTool = 26,
    kHitTestTool = 28,
};
struct ToolRecord {  // an event as objects see it
    int32_t kind;    // ToolKind
    Point where;     // in the coordinates of whoever is asked
    uint32_t modifiers;
};

// The state of a value that changes as long as the user holds its arrow: see controls/IncDec.h.
struct StepRecord {
    int32_t state = 0;             // StepState; 0: no arrow is held
    int32_t start = -1, end = -1;  // the selection in the control's text; -1: the text isn't edited
    uint16_t radix = 10, mode = 0;
    uint32_t startMs = 0, progress = 0;
    int32_t ticks = 0;
    void* data = nullptr;  // the control's value
    alignas(16) uint8_t value[16] = {}, least[16] = {}, most[16] = {}, increment[16] = {}, working[16] = {};
};

// The data that go with an action, made anew for each event. The numbers are the PanelActions that use a field.
struct ActionRecord : ObjMessage {  // partID, partOrder: the part that was hit, or has answered
    WEvent event = {};
    ObjectHeap* heap = nullptr;
    Point where = {};
    Rect rect = {};
    Region region = nullptr;
    int32_t cursor = 0;  // for 2, as rect and region; rect is the new size for 10 and 11, and what is grabbed for 12
    struct {
        ObjectHeap* heap;
        BasicObject* object;
        Point where;
        uint32_t startMs;
    } track = {};  // 14
    struct {
        ObjectHeap* heap;
        BasicObject* object;
        TextRecord* record;
        int32_t start, end;
        uint32_t flags;
    } text = {};  // 15
    struct {
        uint32_t mask, fore, back;
    } colors = {};  // 6
    struct {
        BaseMenu* menus[3];
        int32_t level, section, phase, menuID, itemID;
        BasicObject* object;
    } popUp = {};  // 4
    struct {
        BasicObject* object;
        int32_t count;
    } hit = {};  // 167
    struct {
        BasicObject* object;
        uint32_t options, mode;
    } grab = {};      // 12
    StepRecord step;  // 14, 146, 147
    struct {
        int32_t vertical, horizontal;
    } scroll = {};  // 126: down and to the right; 166: notches of the wheel, up and to the right
    struct {
        uint32_t nextMs;
        bool stop, greyed;
        uint32_t greyColor;
    } frame = {};                  // 101
    PropCall* property = nullptr;  // 70
    MethodCall* method = nullptr;  // 71
};
