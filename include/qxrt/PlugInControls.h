/* Controls of your own for panels, in a shared library: a plug-in. It draws them and takes the mouse; their values are
 * the panel's. examples/dial is a whole one.
 *
 *     MgErr Mode(PlugInInstance* control, int32_t partID, uint32_t* mode) { return *mode = kPlugInItself, 0; }
 *
 *     MgErr LoadDial(const char* engine, uint32_t version, int32_t number, PlugInCallbacks* callbacks, uint32_t size) {
 *         callbacks->mode = Mode; // and draw, mouse, act
 *         return 0;
 *     }
 *
 * A panel names the control by a description file: that of examples/dial is called Dial. It lies in the folder
 * PlugInControls among the engine's own files (/usr/local/lib/qxrt), and has five lines: "PlugInControl", a number for
 * the first function, the library's file, the name of that function, and the type definition of the value that new
 * controls have. The library lies beside it, or where the system finds libraries; the type definition, if there is one,
 * lies beside it, as does a picture of the control, Dial.png.
 *
 * The first function is called once. When it fails, throws or crashes, or there is no library, the control shows the
 * parts that were saved with it, and the log says why. Another function that throws has failed, and the log says so.
 * Everything here belongs to the user-interface thread. */
#ifndef QXRT_PLUGINCONTROLS_H
#define QXRT_PLUGINCONTROLS_H

#include "qxrt/Rectangles.h"
#include "qxrt/Strings.h"

#ifdef __cplusplus
class BaseMenu;
extern "C" {
#else
typedef struct BaseMenu BaseMenu;
#endif

struct _XDisplay;
typedef struct PlugInInstance PlugInInstance; /* the library's data for a control: any pointer */

/* Who does something. A control is first asked for part 0, then for its parts. */
enum {
    kPlugInNothing = 0,        /* nobody does it */
    kPlugInItself = 1,         /* the library does it */
    kPlugInWithPanel = 2,      /* panel and library do it part by part, each time the panel first */
    kPlugInRedraws = 3,        /* for new values: draws the control again */
    kPlugInDrawsNew = 4,       /* for a part's new value: the panel draws it, then the library */
    kPlugInBuffered = 0x10000, /* added for drawing: draws into an image first, to avoid flicker */
};

/* The different values of a control. */
enum {
    kPlugInNewValue = 0, /* the value that is going to be changed */
    kPlugInDefaultValue = 1,
    kPlugInShownValue = 2,
    kPlugInProgramValue = 4 /* the present value in the running program */
};

/* Some of the actions of panels. */
enum {
    kPlugInNotHit = 0,
    kPlugInNoAction = 1,
    kPlugInIdle = 2,   /* the pointer doesn't move over the control */
    kPlugInTrack = 14, /* repeated while the mouse button is pressed */
    kPlugInInput = 15  /* a click or a key for the control with the keyboard focus */
};
/* The control's answers to an action; they can be added. */
enum {
    kPlugInTracksOn = 0x1,
    kPlugInValueChanged = 0x8, /* sends the new value to the program */
    kPlugInFailed = 0x10,
    kPlugInRedraw = 0x20000
};

/* What the user does. Points are in the coordinates of the control's rectangle. */
typedef struct {
    /* 1 button pressed, 2 released, 3 moved, 4 pointer at rest, 5 ends without a release, 6 key, 7 repeated key. */
    int32_t kind;
    Point where;
    uint32_t modifiers; /* 0x2 Shift, 0x10 Control, 0x40 Alt */
    uint32_t character; /* the character of the key */
    /* 4 Up, 5 Down, 6 Left, 7 Right, 8 Insert, 9 Delete, 10 Home, 11 End, 12 Page Up, 13 Page Down, 27 a character. */
    uint16_t virtualKey, reserved;
    int32_t partID, partOrder; /* the part of the control that it is for, or 0 */
    int32_t cursor;            /* the cursor to show while the pointer rests */
} PlugInEvent;

typedef struct { /* for drawing through X: where the control is drawn now */
    struct _XDisplay* display;
    unsigned long drawable;
    int32_t depth; /* bits per pixel */
    Point origin;  /* the coordinates of the first pixel */
    Rect clip;
} PlugInPort;

/* A property of the control, or an argument of a method. The library's own ids start at 0. Ids that all controls
 * have are large; the library gets these, too. */
typedef struct {
    uint32_t isRead; /* 0: the property is written */
    uint32_t reserved1;
    uint32_t id;
    uint32_t reserved2[3];
    int32_t typeCode; /* the type of the data; see TypeRecords.h */
    uint32_t reserved3;
    void* data; /* the new value, or room for the present one; null when nobody needs it */
} PlugInValue;

typedef struct {                    /* the menu that a right click opens */
    BaseMenu* menu;                 /* add items to it; null when an item was chosen */
    int32_t chosenMenu, chosenItem; /* the menu's number, and the item's number from its insertion */
    uint32_t changed;               /* set it to 1 when the choice has changed the panel */
} PlugInMenu;

/* If the library has no menu function, the menu of a control can show and hide these parts while its panel is
 * edited. */
enum { kPlugInFirstExtraPart = 8020, kPlugInSecondExtraPart = 8021 };

typedef struct {               /* a message that is sent through the panel */
    int32_t partID, partOrder; /* the part that answered it last */
} PlugInMessage;

/* The functions of the library. Null: the control behaves like any other. Results are 0 or an error code unless a
 * line says otherwise. Parts have an id, and an order among parts with the same id; 0 and 0 stand for the whole
 * control. */
typedef struct {
    /* Makes a new control. type: a handle with the record of its value's type, as in TypeRecords.h, whose code is
     * the low byte of the second word; empty when there is no type. Store another record there to change the type;
     * that has no effect if a program already uses it. */
    PlugInInstance* (*create)(UHandle type);
    void (*unused1)(void);
    PlugInInstance* (*load)(PlugInInstance* null, UHandle data); /* for a saved control; data: what was saved */
    MgErr (*dispose)(PlugInInstance* instance);
    PlugInInstance* (*copy)(PlugInInstance* instance); /* called when the control is copied */
    void (*unused5)(void);
    void (*unused6)(void);
    /* Who draws the part, and who gets the mouse there; kPlugInWithPanel without this function. */
    MgErr (*mode)(PlugInInstance* instance, int32_t partID, uint32_t* mode);
    /* Draws a part. value may be null. state: 1 while a blinking control is highlighted. */
    MgErr (*draw)(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t mode, const void* value,
                  int32_t state, const Rect* place, const PlugInPort* port);
    /* Called while the pointer is over the control. *action gets the next action; with kPlugInWithPanel the panel
     * has already chosen one. */
    MgErr (*mouse)(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t mode, const Rect* place,
                   PlugInEvent* event, uint32_t* action);
    /* Handles the action. Called twice: before (0) and after (1) the panel does its own work. */
    MgErr (*act)(PlugInInstance* instance, uint32_t after, uint32_t action, PlugInEvent* event, uint32_t* reply);
    /* Gives the address of a part's value; before the call, *value is that of the control. After an error the part
     * has no value. */
    MgErr (*data)(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t which, void** value);
    /* How a new value is displayed; kPlugInWithPanel without this function. For a part that does nothing. */
    MgErr (*displayMode)(PlugInInstance* instance, int32_t partID, uint32_t* mode);
    MgErr (*display)(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t mode, const void* old,
                     const void* value, const Rect* place);
    /* Answers like an action, as do the replies of the following functions. */
    uint32_t (*menu)(PlugInInstance* instance, PlugInMenu* menu);
    /* 1: the property belongs to the library, which has handled it; an error is given to the program. 0: the panel
     * handles it. */
    uint32_t (*property)(PlugInInstance* instance, PlugInValue* value, MgErr* error, uint32_t* reply);
    /* Gets the panel's messages; number 82 comes after the control has handled it, with after set to 1. The result
     * is added to the reply. */
    uint32_t (*message)(PlugInInstance* instance, uint32_t after, uint32_t message, PlugInMessage* its, uint32_t reply);
    void (*unused17)(void);
    /* Like the next one, without the last value. */
    MgErr (*callOfOlderCode)(PlugInInstance* instance, const uint64_t* values);
    /* The same for a method; the first value is its result. */
    uint32_t (*method)(PlugInInstance* instance, uint32_t id, PlugInValue* values, int32_t count, MgErr* error,
                       uint32_t* reply);
    void (*unused20)(void);
    /* Handles a call of compiled code; the twelve values are those of PlugInDDOGenCodeCallBack. */
    MgErr (*callOfCode)(PlugInInstance* instance, const uint64_t* values);
} PlugInCallbacks;

/* For compiled code, on any thread: passes the values to the library of the control with this reference, and returns
 * its result. 53: unknown control, or its library doesn't handle calls. */
QX_EXPORT MgErr PlugInDDOGenCodeCallBack(uint32_t control, uint64_t value1, uint64_t value2, uint64_t value3,
                                         uint64_t value4, uint64_t value5, uint64_t value6, uint64_t value7,
                                         uint64_t value8, uint64_t value9, uint64_t value10, uint64_t value11,
                                         uint64_t value12);

/* These functions may only be used during a callback. 1, without any effect: the instance doesn't belong to the
 * control of the callback, or a named object doesn't exist. */
QX_EXPORT MgErr GetPIGraphicsPort(PlugInInstance* instance, PlugInPort* port);
QX_EXPORT MgErr GetDisplay(PlugInInstance* instance, struct _XDisplay** display);
/* The value of the control or of a part; null when there is none. */
QX_EXPORT MgErr GetPIDataPtr(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t which, void** value);
QX_EXPORT MgErr GetPIBounds(PlugInInstance* instance, int32_t partID, int32_t partOrder, Rect* place);
/* Draws the part again later. */
QX_EXPORT MgErr InvalPICtl(PlugInInstance* instance, int32_t partID, int32_t partOrder);
QX_EXPORT MgErr SetPIMouseCursor(PlugInInstance* instance, int32_t cursor);
QX_EXPORT MgErr IsPIInActiveWindow(PlugInInstance* instance, uint32_t* answer);
/* Whether the control is used by: 0 an array, 1 a type definition, 2 a waveform, 3 another control, 4 one that also
 * displays new values of greyed controls. */
QX_EXPORT MgErr IsPIOwnedBy(PlugInInstance* instance, int32_t which, uint32_t* answer);
/* Whether the program of the control runs on another machine; which: 0 to 2. */
QX_EXPORT MgErr IsPIClientPanel(PlugInInstance* instance, int32_t which, uint32_t* answer);
/* Call these before and after CallInstrument of References.h: the called VI may change the panel. */
QX_EXPORT MgErr CallInstrumentForPIPre(void);
QX_EXPORT MgErr CallInstrumentForPIPost(void);
/* Always 0: there is no editor. */
QX_EXPORT MgErr ShouldAutoSetPITool(PlugInInstance* instance, uint32_t tool, uint32_t* answer);
QX_EXPORT MgErr AutoSetPITool(void); /* does nothing */

/* The menu that a right click opens. Positions count from 1. A new item is inserted behind another one; behind 0 is
 * the first place, -1 the last one. */
QX_EXPORT MgErr InsertPIMenuItem(BaseMenu* menu, int32_t item, int32_t behind, ConstPStr text, int32_t* position);
QX_EXPORT MgErr RemovePIMenuItem(BaseMenu* menu, int32_t position);
QX_EXPORT MgErr CheckPIMenuItem(BaseMenu* menu, int32_t position, uint32_t on);
QX_EXPORT MgErr EnablePIMenuItem(BaseMenu* menu, int32_t position);
QX_EXPORT MgErr DisablePIMenuItem(BaseMenu* menu, int32_t position);
/* Makes a menu that can be attached to an item. items: the texts from item 1 on, ending with null. menuID: the
 * number that comes back as chosenMenu. Make it only once; it exists until it is destroyed. */
QX_EXPORT MgErr CreatePIMenu(BaseMenu** menu, const ConstPStr* items, PlugInInstance* instance, int32_t* menuID);
/* *menu becomes the copy that is attached. */
QX_EXPORT MgErr InsertPIMenu(BaseMenu** menu, BaseMenu* above, int32_t position);
QX_EXPORT MgErr DestroyPIMenu(BaseMenu* menu);
/* Attaches a colour menu to an item. function is called for each colour under the pointer. For the chosen colour it
 * is called when the menu callback passes its choice to FinishPIGlobalColorMenu, which returns its result. flags:
 * 0x100 a foreground, 0x200 a background, 0x8000 no transparent colour. */
typedef int32_t (*PlugInColorProc)(uint32_t fore, uint32_t back, uint32_t flags, void* data);
QX_EXPORT MgErr InsertPIGlobalColorMenu(BaseMenu* above, int32_t position, uint32_t fore, uint32_t back, uint32_t flags,
                                        PlugInColorProc function, void* data);
QX_EXPORT int32_t FinishPIGlobalColorMenu(PlugInInstance* instance, int32_t chosenMenu, int32_t chosenItem);

/* Parts, and the elements of parts that are clusters. element 0 is the first one; where a line allows it, -1 stands
 * for the part itself. */
QX_EXPORT MgErr ShowHidePIPart(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t show);
QX_EXPORT MgErr GetPIClusterPartBounds(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                       Rect* place);
QX_EXPORT MgErr IsPIClusterPartShown(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                     uint32_t* answer); /* element can be -1 */
QX_EXPORT MgErr MoveToPIClusterPart(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                    Point corner);
QX_EXPORT MgErr ShowHidePIClusterPart(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                      uint32_t show);
QX_EXPORT MgErr SetPIClusterPartPopUp(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                      uint32_t on); /* on: whether it has a menu; element can be -1 */
QX_EXPORT MgErr SetPIClusterPartSize(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                     int32_t width, int32_t height); /* element can be -1 */
/* Makes the cluster as large as its elements need; forced: even in type definitions that allow no change. */
QX_EXPORT MgErr ShrinkWrapPICluster(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t forced);

#ifdef __cplusplus
}
#endif
#endif
