// The internal state and functions of the window manager, for its sources only. For the UI thread.
#pragma once
#include "windows/EventQueue.h"
#include "windows/Windows.h"

union _XEvent;

struct WMgrCore {
    WindHandle first;       // the frontmost window; the list has the order on the screen
    WindHandle frontModal;  // the frontmost visible modal window
    WindHandle focus;       // the window with the focus
    WindHandle events;      // has no X window, as the next one
    WindHandle application;
    WindHandle leftOver;      // still set up since the last WRestore
    uint32_t setupDepth;      // the sum for all windows
    int32_t port;             // the shared image for drawing on windows
    WindHandle afterModal;    // gets the keys when the last modal window closes: see HandKeysOn
    WindHandle ignoresFocus;  // ignores the next offer of the focus
    int32_t nativeDialogs;
    int32_t cursor;  // the cursor for all windows; 0: each has its own
    // An X window that is never visible. It represents all other windows, and owns the selections.
    unsigned long topLevel;
    unsigned long dialogParent;  // another program's window that owns the next modal ones
    unsigned long foreignFocus;  // another program's window that had the focus when ours was shown
    unsigned long wantsKeys;     // the X window that gets the focus when it becomes visible
    unsigned long colormap;      // 0: the display's default
    bool updating;
    bool floatersHidden;  // while the user works with another application
    bool hidesFloaters;   // a setting, as the next one
    bool floatersFloat;
    bool printsXEvents;
};
extern WMgrCore gWM;

// Atoms of X, in the order of kAtomNames. Those from motifClients on are used only if another program has made them.
struct Atoms {
    unsigned long wmDeleteWindow, wmTakeFocus, wmProtocols, wmState, wmClientLeader, motifHints;
    unsigned long netState, netMaximizedVert, netMaximizedHorz, netStaysOnTop, netAbove, netSkipTaskbar, netName;
    unsigned long foreground, background, clipboard, text, compoundText, utf8String, targets, incremental;
    unsigned long netIcon, netUserTime;

    unsigned long motifClients, olNone;  // the first of the optional ones
    unsigned long enlightenment, winProtocols, winState, winLayer, netSupported, netActiveWindow;
    unsigned long netWindowType, netTypeUtility, netTypeDialog, netTypeNormal, netFrameExtents;
};
extern Atoms gAtoms;
extern bool gSupportsNetState, gSupportsWinState;  // which protocol the window manager supports

// The number of other programs' windows that the engine draws in. Their owners may destroy them at any time, even
// during a drawing.
extern int32_t gAdoptedWindows;

class IgnoreXErrors {  // ignores errors about windows that are gone
public:
    IgnoreXErrors();
    ~IgnoreXErrors();
    IgnoreXErrors(const IgnoreXErrors&) = delete;
    IgnoreXErrors& operator=(const IgnoreXErrors&) = delete;
};

// Reads a property of up to 256 words. Empty when it is missing or has another type than `wanted`; 0: any type.
struct XProperty {
    XProperty(unsigned long window, unsigned long name, unsigned long wanted = 0, bool deletes = false,
              long words = 256);
    ~XProperty();
    XProperty(const XProperty&) = delete;
    XProperty& operator=(const XProperty&) = delete;
    bool Has(unsigned long value) const;  // for values of 32 bits
    unsigned long At(unsigned long index) const { return reinterpret_cast<unsigned long*>(data)[index]; }

    unsigned char* data = nullptr;
    unsigned long type = 0, count = 0;
    int format = 0;
};
bool RootLists(unsigned long property, unsigned long wanted);  // whether a property of the root window has an atom
void AnnounceEngine();  // tells engines that are started later that they can hand over documents
bool TakeHandedDocument(unsigned long window, unsigned long property);  // false when the property is another one
void SetWindowIcon(unsigned long xWindow);                              // the icon that the desktop shows
void SetXProperty(unsigned long window, unsigned long name, unsigned long type, const unsigned long* values,
                  int32_t count);
void SendToRoot(unsigned long window, unsigned long type, const unsigned long (&data)[5], bool redirect);

// Sets a variable during the scope, and again at its end.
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

Wind_t* WindowRecord(WindHandle window);  // null for null
bool IsDocument(const Wind_t& w);
bool IsFloaterOfGroup(const Wind_t& w);  // whether it is shown and hidden with the other floaters
WindHandle WFrontWindowOfLayer(uint32_t style);
void InsertWindow(WindHandle window, WindHandle behind);
void RemoveWindow(WindHandle window);
void WMoveToFront(WindHandle window);  // in front of the windows of its layer
void PushModal(WindHandle window);
void PopModal(WindHandle window);
bool IsModalShown(WindHandle window);
unsigned long HostCursor(const Wind_t& w);

unsigned long WCreateHostWindow(const Rect& global, ConstPStr title, uint32_t style, WindHandle behind);
// Requests the same events for another program's window that the engine's own windows get.
void WListenToXWindow(unsigned long xWindow);
void ListenToKeys(unsigned long xWindow, bool listens);
unsigned long FrameOf(const Wind_t& w);  // the window that the window manager knows: that of the host for a panel in it
void WSetWindowLayer(unsigned long xWindow, uint32_t style);
void WSetVisible(WindHandle window, bool visible, bool activate, uint32_t previousStyle = 0);
void WSetVisibleState(WindHandle window, bool visible);
void WSetActive(WindHandle window, bool active);
WindHandle WRaise(WindHandle window, bool floaterOnly);
void WShowFloaters(bool hide, bool forward);
void WAppSuspend(bool suspended);
void DestroyInternals(WindHandle window);
void FreeWhenUnused(WindHandle window);  // frees a destroyed window's record when it is no longer in use
void DestroyAllWindows();

void WSetPort(WindHandle window);  // null: no window
void WReleaseLeftover();

void WDispatchEvent(WEvent* event);
WEvent MakeEvent(int32_t what, WindHandle window);
int32_t SendNotice(int32_t what, WindHandle window);
void WForceSetFocus(WindHandle window);
bool WActivateForFocus(WindHandle window, bool active);
bool IsMappedIcon(unsigned long xWindow);
WindHandle NextForKeys();     // the active or else frontmost panel; a floating one only when no other is left
WindHandle WindowWithKeys();  // null: the user works with another application
unsigned long XFocus();       // the X window with the focus
bool IsNobodys(unsigned long focus);
bool HasWindowManager();
bool IsElsewhere();                                          // whether the user works with another application
void FocusXWindow(const Wind_t& w, unsigned long time = 0);  // does it when the window becomes visible
void FocusClicked(const Wind_t& w, unsigned long time);      // a panel in a host's window, or a dialog above it
void PostAfter(uint32_t delayMs, UserProc function, uint64_t argument);
void GiveWantedKeys(unsigned long xWindow);  // call it when the window has become visible
void NoteActiveWindow();                     // the window manager has made another window the active one
void WHandleFocus(bool in, unsigned long xWindow, bool tracking);
void WHandleClientMessage(_XEvent* event);
void FetchModal();  // to the workspace where the user is, when it isn't seen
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
void ForgetFrames();

bool WHandleKeyPress(_XEvent* event, WEvent* out, bool tracking);
bool WHandleKeyRelease(_XEvent* event, WEvent* out, bool tracking);
bool IsAutoRepeat(const _XEvent& event);
bool WHandleButton(_XEvent* event, WEvent* out);
// Whether the event is about another button than the one that is still held.
bool WIsOfOtherButton(const _XEvent& event);
void WHandleMappingNotify(_XEvent* event);
uint32_t WXStateToModifiers(uint32_t state);
void OpenInputMethod();
void CloseInputMethod();
void NoteInputMethods();    // the process of one has started
bool InputMethodAnswers();  // false while the X library would wait for it for ever
void CreateInputContext(Wind_t& w);
void DisposeInputContext(Wind_t& w);
void PlaceInputContext(const Wind_t& w);
void FocusInputContext(const Wind_t& w, bool hasKeys);
void SetLastMousePoint(Point p);
void NoteUserTime(unsigned long time);
unsigned long LastUserTime();  // the time of the last key or button

void WHandleSelectionRequest(_XEvent* event);
void WHandleSelectionClear(unsigned long selection);
bool ContinueTransfer(const _XEvent& event);  // continues to send a large text; whether the event was about that
void NoteFocusForClipboard();
void ForgetSelections();

bool TakeXEvent();  // takes and handles one event; false when there is none
// Waits for the next event of a type for an X window, and takes it. False when none has come in that time.
bool WaitForEvent(unsigned long xWindow, int type, int32_t mostMs, _XEvent* event);
bool KeepForTracker(const WEvent& event);
bool TrackerHasEvents();

void DisposeTip();

MgErr InitTimers();
void DisposeTimers();
int32_t MsToNextTimer();  // -1: no timer is running
void WCheckTimers();
