// What the mouse, the keys and programs ask of the objects of a panel, and what goes with it. A press of the mouse is
// offered to the panel's root, which offers it to what lies under it, and so on: `Mouse` answers the action to take,
// and leaves the way to the object in a path. `Doit` then goes that way with the action.
#pragma once
#include "heapobjs/BasicObject.h"
#include "qxrt/Drawing.h"
#include "qxrt/Windows.h"

class BaseMenu;
struct TextRecord;

constexpr int32_t kMostDoitSteps = 240;  // an object that lies deeper isn't hit

// Where a step leads. Of an element of a list and of an array the index says which.
enum DoitPart : uint32_t {
    kPartByIndex = 0,
    kElementOfList = 1,
    kObjectItself = 2,
    kInnerElement = 3,  // of an array; of a subpanel the heap that it shows
    kListRow = 4,
};

struct DoitRec {  // a step on the way from the panel's root to an object
    BasicObject* object;
    uint32_t kind;  // of its class: 'FPSC', 'DCO ', 'DDO ', 'COSM', 'GNRC'; 'SUBP'; 0 ends the path
    uint32_t part;  // DoitPart
    int64_t index;
};

class DoitPath;

// A place in a path, good while the path grows. Steps beyond the last that a path can have are false: whoever is given
// such a one answers 0. So is a step of no path at all.
struct DoitStep {
    DoitPath* path = nullptr;
    int32_t index = 0;

    DoitRec* operator->() const;
    DoitRec& operator*() const;
    DoitStep Next() const;  // and ends the path there
    DoitStep Peek() const;  // the next one as it is
    explicit operator bool() const { return path && index < kMostDoitSteps; }
    bool operator==(const DoitStep&) const = default;
};

class DoitPath {
public:
    DoitPath() { m_steps[0] = {}; }
    DoitPath(const DoitPath& other) { *this = other; }
    DoitPath& operator=(const DoitPath& other);  // to its end
    DoitStep First() { return {this, 0}; }

private:
    friend struct DoitStep;
    DoitRec m_steps[kMostDoitSteps + 1];  // the last always ends it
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

// Makes it the last step, to this.
void InitDoitRec(DoitStep at, BasicObject* object, uint32_t kind, uint32_t part, int64_t index);
void ResetDoitRec(DoitStep at);  // the last one, to the object that it names

// `Mouse` answers one of these, and `Doit` gets it. Objects have more among themselves.
enum PanelAction : uint32_t {
    kNoAction = 0,  // nothing is there
    kSwallowedAction = 1,
    kIdleAction = 2,  // the pointer rests: which cursor, and how far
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
    kImportStringsAction = 53,  // the first of the VI itself, as the next two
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
    kPanelMessageAction = 142,  // a key that the panel has for itself
    kUnusedKeyAction = 144,     // one that the focus didn't want
    kStepUpAction = 146,
    kStepDownAction = 147,
    kPlainAction = 148,  // without a transaction
    kCursorMenuAction = 151,
    kLinkAction = 162,
    kWheelAction = 166,
    kHitAction = 167,  // a hit test has found its object
};

enum EditCommand : int32_t { kCutCommand = 667, kCopyCommand = 668, kPasteCommand = 669 };

// Of popUp.phase and popUp.itemID of a shortcut menu.
enum ShortcutMenuPhase : int32_t { kBuildMenu, kBuildMenuForRunning, kItemChosen, kItemChosenInside };
enum ShortcutItem : int32_t {  // some of the application's: see panelmenus/AppMenus.h
    kDescriptionItem = 1,
    kReinitializeItem = 6,
    kCutDataItem = 124,
    kCopyDataItem = 125,
    kPasteDataItem = 126,
};

enum ToolKind : int32_t {
    kPopUpTool = 0,
    kPressTool = 2,  // kinds that are odd say that nothing was pressed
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

// A value that is being stepped, as long as its arrow is held: see controls/IncDec.h.
struct StepRecord {
    int32_t state = 0;             // StepState; 0: none
    int32_t start = -1, end = -1;  // what is selected in the control's text; -1: it isn't edited
    uint16_t radix = 10, mode = 0;
    uint32_t startMs = 0, progress = 0;
    int32_t ticks = 0;
    void* data = nullptr;  // where the control has its value
    alignas(16) uint8_t value[16] = {}, least[16] = {}, most[16] = {}, increment[16] = {}, working[16] = {};
};

// What goes with an action. It is made new for each event; the numbers say for which actions a field is.
struct ActionRecord : ObjMessage {  // partID, partOrder: of what was hit, or has answered
    WEvent event = {};
    ObjectHeap* heap = nullptr;
    Point where = {};
    Rect rect = {};
    Region region = nullptr;
    int32_t cursor = 0;  // 2: where the pointer rests; 10, 11: the new size; 12: what is grabbed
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
    } grab = {};  // 12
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
