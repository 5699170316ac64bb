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
 * parts that were saved with it, and the log says why. Everything here belongs to the user-interface thread. */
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
typedef struct PlugInInstance PlugInInstance; /* what the library keeps for a control: any pointer */

/* Who does something: what the control answers where it is asked for part 0, and then its parts. */
enum {
    kPlugInNothing = 0,        /* nobody */
    kPlugInItself = 1,         /* the library */
    kPlugInWithPanel = 2,      /* part by part; each the panel first, then the library */
    kPlugInRedraws = 3,        /* of new values: it is drawn again */
    kPlugInDrawsNew = 4,       /* of a part's new value: the panel draws it, then the library */
    kPlugInBuffered = 0x10000, /* added when it is drawn: into an image first, so that nothing flickers */
};

/* Which value of the control. */
enum {
    kPlugInNewValue = 0, /* to be changed */
    kPlugInDefaultValue = 1,
    kPlugInShownValue = 2,
    kPlugInProgramValue = 4 /* as the running program has it now */
};

/* Some of the actions of panels. */
enum {
    kPlugInNotHit = 0,
    kPlugInNoAction = 1,
    kPlugInIdle = 2,   /* the pointer rests on it */
    kPlugInTrack = 14, /* again and again from a press of the button until it is released */
    kPlugInInput = 15  /* a click or a key, for what has the focus */
};
/* What the control answers to an action, added up. */
enum {
    kPlugInTracksOn = 0x1,
    kPlugInValueChanged = 0x8, /* the program gets the new value */
    kPlugInFailed = 0x10,
    kPlugInRedraw = 0x20000
};

/* What the user does. Points are in the coordinates that the control has its place in. */
typedef struct {
    int32_t kind; /* 1 a press, 2 a release, 3 a move, 4 a rest, 5 the end without a release, 6 a key, 7 it again */
    Point where;
    uint32_t modifiers; /* 0x2 Shift, 0x10 Control, 0x40 Alt */
    uint32_t character; /* of a key */
    uint16_t virtualKey, reserved;
    int32_t partID, partOrder; /* of the control: which part it is for, or 0 */
    int32_t cursor;            /* to be shown, when the pointer rests */
} PlugInEvent;

typedef struct { /* what is drawn on now, for who draws through X */
    struct _XDisplay* display;
    unsigned long drawable;
    int32_t depth; /* bits per pixel */
    Point origin;  /* the coordinates of the first pixel */
    Rect clip;
} PlugInPort;

/* A property of the control, or an argument of a method. Ids of the library's own begin at 0; those that all controls
 * have come, too, and are large. */
typedef struct {
    uint32_t isRead; /* else it is written */
    uint32_t reserved1;
    uint32_t id;
    uint32_t reserved2[3];
    int32_t typeCode; /* of the data; see TypeRecords.h */
    uint32_t reserved3;
    void* data; /* the new value, or room for the one that there is; null: nobody wants it */
} PlugInValue;

typedef struct {                    /* the menu of a right click */
    BaseMenu* menu;                 /* to be added to; null when an item was chosen */
    int32_t chosenMenu, chosenItem; /* by the number that it was inserted with */
    uint32_t changed;               /* set it to 1 when the choice has changed the panel */
} PlugInMenu;

/* While a panel is edited, the menu of a control whose library has no menu function can show and hide these parts. */
enum { kPlugInFirstExtraPart = 8020, kPlugInSecondExtraPart = 8021 };

typedef struct {               /* a message that goes through the panel */
    int32_t partID, partOrder; /* who has answered it last */
} PlugInMessage;

/* What the library can do; null: the control does it as any other. Functions answer 0, or an error, unless a line says
 * otherwise. Parts have an id, and an order among those with the same one; 0 and 0 are the whole control. */
typedef struct {
    /* A new control. The type of its value is a record as in TypeRecords.h, whose code is the low byte of its second
     * word; without a type the handle is empty. Another record there changes the type, if no program knows it yet. */
    PlugInInstance* (*create)(UHandle type);
    void (*unused1)(void);
    PlugInInstance* (*load)(PlugInInstance* null, UHandle data); /* the same with what was saved with it */
    MgErr (*dispose)(PlugInInstance* instance);
    PlugInInstance* (*copy)(PlugInInstance* instance); /* for a copy of the control */
    void (*unused5)(void);
    void (*unused6)(void);
    /* Who draws the part, and who gets the mouse there; without the function kPlugInWithPanel. */
    MgErr (*mode)(PlugInInstance* instance, int32_t partID, uint32_t* mode);
    /* The value may be null. state: 1 while a blinking control is highlighted. */
    MgErr (*draw)(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t mode, const void* value,
                  int32_t state, const Rect* place, const PlugInPort* port);
    /* The mouse is there. The answer is the action that follows; with kPlugInWithPanel the panel has chosen one. */
    MgErr (*mouse)(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t mode, const Rect* place,
                   PlugInEvent* event, uint32_t* action);
    /* The action, called twice: before (0) and after (1) the panel does its own part. */
    MgErr (*act)(PlugInInstance* instance, uint32_t after, uint32_t action, PlugInEvent* event, uint32_t* reply);
    /* Where a part has its value. It comes with the control's; an error, and the part has none. */
    MgErr (*data)(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t which, void** value);
    /* How a new value is shown; without the function kPlugInWithPanel, which for a part does nothing. */
    MgErr (*displayMode)(PlugInInstance* instance, int32_t partID, uint32_t* mode);
    MgErr (*display)(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t mode, const void* old,
                     const void* value, const Rect* place);
    /* The answer is that to an action, as the next ones' reply. */
    uint32_t (*menu)(PlugInInstance* instance, PlugInMenu* menu);
    /* 1: it is the library's property, and done; an error goes to the program. 0: the panel's. */
    uint32_t (*property)(PlugInInstance* instance, PlugInValue* value, MgErr* error, uint32_t* reply);
    /* Of the panel's messages number 82 comes here, after (1) the control has had it. The answer joins its reply. */
    uint32_t (*message)(PlugInInstance* instance, uint32_t after, uint32_t message, PlugInMessage* its, uint32_t reply);
    void (*unused17)(void);
    MgErr (*callOfOlderCode)(PlugInInstance* instance, const uint64_t* values); /* the next without the last value */
    /* The same of a method; its first value is the answer. */
    uint32_t (*method)(PlugInInstance* instance, uint32_t id, PlugInValue* values, int32_t count, MgErr* error,
                       uint32_t* reply);
    void (*unused20)(void);
    /* Compiled code asks the control for something: the twelve values are those of PlugInDDOGenCodeCallBack. */
    MgErr (*callOfCode)(PlugInInstance* instance, const uint64_t* values);
} PlugInCallbacks;

/* For compiled code, on any thread: hands the values to the library of the control, by a reference to it, and returns
 * what that answers. 53: there is no such control, or its library takes no calls. */
QX_EXPORT MgErr PlugInDDOGenCodeCallBack(uint32_t control, uint64_t value1, uint64_t value2, uint64_t value3,
                                         uint64_t value4, uint64_t value5, uint64_t value6, uint64_t value7,
                                         uint64_t value8, uint64_t value9, uint64_t value10, uint64_t value11,
                                         uint64_t value12);

/* For the callbacks, while they are called. 1: the instance is not that of the control whose callback it is, or
 * something that was named isn't there; nothing happens then. */
QX_EXPORT MgErr GetPIGraphicsPort(PlugInInstance* instance, PlugInPort* port);
QX_EXPORT MgErr GetDisplay(PlugInInstance* instance, struct _XDisplay** display);
/* The value of the control or of a part; null when there is none. */
QX_EXPORT MgErr GetPIDataPtr(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t which, void** value);
QX_EXPORT MgErr GetPIBounds(PlugInInstance* instance, int32_t partID, int32_t partOrder, Rect* place);
QX_EXPORT MgErr InvalPICtl(PlugInInstance* instance, int32_t partID, int32_t partOrder); /* has it drawn again */
QX_EXPORT MgErr SetPIMouseCursor(PlugInInstance* instance, int32_t cursor);
QX_EXPORT MgErr IsPIInActiveWindow(PlugInInstance* instance, uint32_t* answer);
/* Whether it is at work for 0 an array, 1 a type definition, 2 a waveform, 3 another control, 4 whoever
 * shows new values of greyed controls as well. */
QX_EXPORT MgErr IsPIOwnedBy(PlugInInstance* instance, int32_t which, uint32_t* answer);
/* Whether its program runs on another machine; which: 0 to 2. */
QX_EXPORT MgErr IsPIClientPanel(PlugInInstance* instance, int32_t which, uint32_t* answer);
/* Around CallInstrument of References.h: the VI that is called may change the panel. */
QX_EXPORT MgErr CallInstrumentForPIPre(void);
QX_EXPORT MgErr CallInstrumentForPIPost(void);
QX_EXPORT MgErr ShouldAutoSetPITool(PlugInInstance* instance, uint32_t tool, uint32_t* answer); /* never: no editor */
QX_EXPORT MgErr AutoSetPITool(void);                                                            /* nothing */

/* The menu of a right click. Positions count from 1; an item goes behind one, 0 being first and -1 last. */
QX_EXPORT MgErr InsertPIMenuItem(BaseMenu* menu, int32_t item, int32_t behind, ConstPStr text, int32_t* position);
QX_EXPORT MgErr RemovePIMenuItem(BaseMenu* menu, int32_t position);
QX_EXPORT MgErr CheckPIMenuItem(BaseMenu* menu, int32_t position, uint32_t on);
QX_EXPORT MgErr EnablePIMenuItem(BaseMenu* menu, int32_t position);
QX_EXPORT MgErr DisablePIMenuItem(BaseMenu* menu, int32_t position);
/* A menu to hang below an item, with items from 1 on; null ends them. Its number comes back as chosenMenu. It is made
 * once, and stays until it is destroyed. */
QX_EXPORT MgErr CreatePIMenu(BaseMenu** menu, const ConstPStr* items, PlugInInstance* instance, int32_t* menuID);
QX_EXPORT MgErr InsertPIMenu(BaseMenu** menu, BaseMenu* above, int32_t position); /* gets the copy that hangs there */
QX_EXPORT MgErr DestroyPIMenu(BaseMenu* menu);
/* Hangs the colors that users pick from below an item. Each color that the pointer passes goes to the function; the one
 * that was chosen, when the menu callback hands its choice to FinishPIGlobalColorMenu, which answers what the function
 * did. flags: 0x100 a foreground, 0x200 a background, 0x8000 none that is transparent. */
typedef int32_t (*PlugInColorProc)(uint32_t fore, uint32_t back, uint32_t flags, void* data);
QX_EXPORT MgErr InsertPIGlobalColorMenu(BaseMenu* above, int32_t position, uint32_t fore, uint32_t back, uint32_t flags,
                                        PlugInColorProc function, void* data);
QX_EXPORT int32_t FinishPIGlobalColorMenu(PlugInInstance* instance, int32_t chosenMenu, int32_t chosenItem);

/* Parts, and what lies in one that is a cluster: element 0 is the first; where a line allows it, -1 is the part. */
QX_EXPORT MgErr ShowHidePIPart(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t show);
QX_EXPORT MgErr GetPIClusterPartBounds(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                       Rect* place);
QX_EXPORT MgErr IsPIClusterPartShown(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                     uint32_t* answer); /* or -1 */
QX_EXPORT MgErr MoveToPIClusterPart(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                    Point corner);
QX_EXPORT MgErr ShowHidePIClusterPart(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                      uint32_t show);
QX_EXPORT MgErr SetPIClusterPartPopUp(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                      uint32_t on); /* or -1: whether it has a menu */
QX_EXPORT MgErr SetPIClusterPartSize(PlugInInstance* instance, int32_t partID, int32_t partOrder, int32_t element,
                                     int32_t width, int32_t height); /* or -1 */
/* The cluster gets as large as its elements need; forced: also in type definitions that allow no change. */
QX_EXPORT MgErr ShrinkWrapPICluster(PlugInInstance* instance, int32_t partID, int32_t partOrder, uint32_t forced);

#ifdef __cplusplus
}
#endif
#endif
