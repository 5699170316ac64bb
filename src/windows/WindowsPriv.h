// The window manager's own state and steps, for its sources only. On the UI thread.
#pragma once
#include "windows/EventQueue.h"
#include "windows/Windows.h"

union _XEvent;

struct WMgrCore {
    WindHandle first;       // in front of all others; the list is the order on the screen
    WindHandle frontModal;  // of the modal windows that show
    WindHandle focus;       // gets the keys
    WindHandle events;      // these two only get events
    WindHandle application;
    WindHandle leftOver;      // the last WRestore left it set up
    uint32_t setupDepth;      // of all windows together
    int32_t port;             // the image through which windows are drawn on
    WindHandle afterModal;    // was clicked behind a modal window: raised when its turn has come
    WindHandle ignoresFocus;  // the next time that it is offered
    int32_t nativeDialogs;
    int32_t cursor;              // over all windows; 0: their own
    unsigned long topLevel;      // X window that never shows: it stands for all others, and owns the selections
    unsigned long dialogParent;  // of the next modal window, when that is somebody else's
    unsigned long foreignFocus;  // X window of another program that had the focus when ours was shown
    unsigned long wantsKeys;     // X window that was to get them before it could be seen
    unsigned long colormap;      // 0: the display's own
    bool updating;
    bool floatersHidden;  // because another application is in use
    bool hidesFloaters;   // these two are settings
    bool floatersFloat;
    bool printsXEvents;
};
extern WMgrCore gWM;

// Atoms of X, in the order of kAtomNames. Those from the mark on are used only where somebody else has made them.
struct Atoms {
    unsigned long wmDeleteWindow, wmTakeFocus, wmProtocols, wmState, wmClientLeader, motifHints;
    unsigned long netState, netMaximizedVert, netMaximizedHorz, netStaysOnTop, netAbove, netSkipTaskbar, netName;
    unsigned long foreground, background, clipboard, text, compoundText, utf8String, targets, incremental;
    unsigned long netIcon;

    unsigned long motifClients, olNone;  // the mark
    unsigned long enlightenment, winProtocols, winState, winLayer, netSupported, netActiveWindow;
    unsigned long netWindowType, netTypeUtility, netTypeDialog, netTypeNormal, netFrameExtents;
};
extern Atoms gAtoms;
extern bool gSupportsNetState, gSupportsWinState;  // which the window manager understands

// Windows of others that the engine draws in. They go when their owner likes, also in the middle of a picture.
extern int32_t gAdoptedWindows;

class IgnoreXErrors {  // about windows that are gone
public:
    IgnoreXErrors();
    ~IgnoreXErrors();
    IgnoreXErrors(const IgnoreXErrors&) = delete;
    IgnoreXErrors& operator=(const IgnoreXErrors&) = delete;
};

// Reads a property of up to 256 words; empty when there is none of that type (0: any).
struct XProperty {
    XProperty(unsigned long window, unsigned long name, unsigned long wanted = 0, bool deletes = false,
              long words = 256);
    ~XProperty();
    XProperty(const XProperty&) = delete;
    XProperty& operator=(const XProperty&) = delete;
    bool Has(unsigned long value) const;  // of 32 bits
    unsigned long At(unsigned long index) const { return reinterpret_cast<unsigned long*>(data)[index]; }

    unsigned char* data = nullptr;
    unsigned long type = 0, count = 0;
    int format = 0;
};
void AnnounceEngine();  // to later ones on the display, which may have documents for it
bool TakeHandedDocument(unsigned long window, unsigned long property);  // whether the property is that for documents
void SetWindowIcon(unsigned long xWindow);                              // that the desktop shows for it
void SetXProperty(unsigned long window, unsigned long name, unsigned long type, const unsigned long* values,
                  int32_t count);
void SendToRoot(unsigned long window, unsigned long type, const unsigned long (&data)[5], bool redirect);

// Sets a variable for as long as the scope lasts, whichever way it ends.
template <class T>
class ValueScope {
public:
    ValueScope(T& variable, T during, T after) : m_variable(variable), m_after(after) { variable = during; }
    ~ValueScope() { m_variable = m_after; }
    ValueScope(const ValueScope&) = delete;
    ValueScope& operator=(const ValueScope&) = delete;

private:
    T& m_variable;
    T m_after;
};

Wind_t* WindowRecord(WindHandle window);  // null for none
bool IsDocument(const Wind_t& w);
bool IsFloaterOfGroup(const Wind_t& w);  // hidden and shown with the others
WindHandle WFrontWindowOfLayer(uint32_t style);
void InsertWindow(WindHandle window, WindHandle behind);
void RemoveWindow(WindHandle window);
void WMoveToFront(WindHandle window);  // of its layer
void PushModal(WindHandle window);
void PopModal(WindHandle window);
bool IsModalShown(WindHandle window);
unsigned long HostCursor(const Wind_t& w);

unsigned long WCreateHostWindow(const Rect& global, ConstPStr title, uint32_t style, WindHandle behind);
void WListenToXWindow(unsigned long xWindow);  // of somebody else: to all that one of ours hears
void WSetWindowLayer(unsigned long xWindow, uint32_t style);
void WSetVisible(WindHandle window, bool visible, bool activate, uint32_t previousStyle = 0);
void WSetVisibleState(WindHandle window, bool visible);
void WSetActive(WindHandle window, bool active);
WindHandle WRaise(WindHandle window, bool floaterOnly);
void WShowFloaters(bool hide, bool forward);
void WAppSuspend(bool suspended);
void DestroyInternals(WindHandle window);
void FreeWhenUnused(WindHandle window);  // a window that is gone, when somebody has finished with its record
void DestroyAllWindows();

void WSetPort(WindHandle window);  // null: none
void WReleaseLeftover();

void WDispatchEvent(WEvent* event);
WEvent MakeEvent(int32_t what, WindHandle window);
int32_t SendNotice(int32_t what, WindHandle window);
void WForceSetFocus(WindHandle window);
bool WActivateForFocus(WindHandle window, bool active);
bool IsMappedIcon(unsigned long xWindow);
WindHandle NextForKeys();  // the document in front; may be null
unsigned long XFocus();    // the X window that has the keys
bool IsNobodys(unsigned long focus);
bool IsElsewhere();                                          // the user works with another application
void FocusXWindow(const Wind_t& w, unsigned long time = 0);  // when it can be seen
void PostAfter(uint32_t delayMs, UserProc function, uint64_t argument);
void GiveWantedKeys(unsigned long xWindow);  // it has come to the screen
void WHandleFocus(bool in, unsigned long xWindow, bool tracking);
void WHandleClientMessage(_XEvent* event);
void StopCycler();
bool FilterCycleKey(const WEvent& event);

WindHandle WExposeRect(unsigned long xWindow, int32_t x, int32_t y, int32_t width, int32_t height);

void WSetGlobalPos(WindHandle window, int32_t h, int32_t v, bool programmatic = false);
void ChangeMaximized(WindHandle window, bool on);
void WHandleConfigureNotify(_XEvent* event);
void WHandlePropertyNotify(_XEvent* event);
MgErr WGetFrameExtents(unsigned long xWindow, Rect* insets, Point* position);
void StoreShellInsets(uint32_t style, const Rect& insets);
void ForgetScreens();

bool WHandleKeyPress(_XEvent* event, WEvent* out, bool tracking);
bool WHandleKeyRelease(_XEvent* event, WEvent* out, bool tracking);
bool WHandleButton(_XEvent* event, WEvent* out);
bool WIsOfOtherButton(const _XEvent& event);  // while the one that was pressed last is still held
void WHandleMappingNotify(_XEvent* event);
uint32_t WXStateToModifiers(uint32_t state);
void OpenInputMethod();
void CloseInputMethod();
bool InputMethodAnswers();  // else the X library would wait for it for ever
void CreateInputContext(Wind_t& w);
void DisposeInputContext(Wind_t& w);
void PlaceInputContext(const Wind_t& w);
void FocusInputContext(const Wind_t& w, bool hasKeys);
void SetLastMousePoint(Point p);
void NoteUserTime(unsigned long time);
unsigned long LastUserTime();  // of the last key or button

void WHandleSelectionRequest(_XEvent* event);
void WHandleSelectionClear(unsigned long selection);
bool ContinueTransfer(const _XEvent& event);  // of a large text; whether the event was about one
void NoteFocusForClipboard();
void ForgetSelections();

bool TakeXEvent();  // and dispatches it; false: there was none
bool KeepForTracker(const WEvent& event);
bool TrackerHasEvents();

void DisposeTip();

MgErr InitTimers();
void DisposeTimers();
int32_t MsToNextTimer();  // -1: none runs
void WCheckTimers();
