/* Panels in windows of a host, as examples/panels.c has them.
 *
 * The host makes a plain X window for each panel (XCreateSimpleWindow) inside of the widget that is its place, maps it,
 * and resizes it with the widget. The widget's own window won't do: X tells only one program of its clicks. Then one
 * call opens the panel there, by the window's number, from C as from Python:
 *
 *     #include "qxrt/Hosts.h"
 *     MgErr OpenPanelIn(uint64_t window, const QXHostFunctions* qx, uint32_t vi) {
 *         void* const values[] = {NULL, &window};
 *         return qx->InvokeVIMethod(vi, kQXOpenPanelInWindow, 2, values, NULL);
 *     }
 *
 * - Some widgets are see-through, and so is what is made inside of them: charts don't show there. A window that is made
 *   in the root window, and put into the widget by XReparentWindow before it is mapped, shows whole panels anywhere.
 * - A panel that is open already stays where it is: kQXClosePanel comes before it opens in another window.
 * - Opening and closing a panel waits while a dialog of the engine is open. The thread of the host's own windows
 *   shouldn't do it, since these would stand still meanwhile.
 * - A panel takes the keys when it is clicked. When a field of the host is clicked then, most window managers give them
 *   back; for the others the host calls XSetInputFocus with its own window.
 * - When a panel has closed, by its own menu too, the window shows its background again.
 *
 * A host that wants to be asked for a window whenever a panel opens, and to hear what happens to it, has a provider:
 *
 *     I_QXAppServices* TakePanels(IAssimilatedWindowProvider* provider) { // a class of yours, which brings windows
 *         I_QXAppServices* services = nullptr;
 *         QXGetAppServices(0, provider, &services);
 *         return services;
 *     }
 */
#ifndef QXRT_HOSTWINDOWS_H
#define QXRT_HOSTWINDOWS_H

#include "qxrt/Windows.h"

/* Tell that the window is now in a window that the host's provider has made, or no longer is. WCreateEx and WDestroy
 * do so, too. */
QX_EXPORT void WAssimilatedWindowAttached(WindHandle window, unsigned long xWindow);
QX_EXPORT void WAssimilatedWindowDetached(WindHandle window);

#ifdef __cplusplus
struct _XDisplay;

/* The host implements this class. The engine calls it only on the user-interface thread. Results below 0 are
 * failures. VIs are given by a number, their path, which is null for a VI that was never saved, and their name. */
class IAssimilatedWindowProvider {
public:
    virtual int32_t QueryInterface(const void* id, void** out) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
    virtual int32_t Initialize(uint64_t argument) = 0;
    virtual int32_t Uninitialize(uint64_t argument) = 0;
    virtual int32_t CreateNativeWindow(_XDisplay* display, uint64_t word1, uint64_t word2, unsigned long* window) = 0;
    virtual int32_t DestroyNativeWindow(_XDisplay* display, unsigned long window) = 0;
    virtual int32_t DetachNativeWindow(_XDisplay* display, unsigned long window) = 0;
    virtual int32_t Reserved(uint64_t argument) = 0;
    /* Asks in which window a panel should open. word belongs to the program that opens the panel, or is 0. 0: the
     * host takes the panel. Programs may also name a window; then this isn't called. */
    virtual int32_t AttachWindowQuery(int32_t isPanel, uint64_t word, uint32_t vi, const char* path, ConstPStr name,
                                      unsigned long* window, uint64_t* reserved) = 0;
    /* Which parts the panel should not show in that window: 1 the menu bar, 2 the toolbar. */
    virtual uint32_t WindowFlagsQuery(uint64_t window, uint32_t vi, const char* path, ConstPStr name,
                                      uint32_t viAgain) = 0;
    /* Tells that a panel is shown (1), minimized (2), maximized (3) or closed (4) now. */
    virtual void WindowStateNotice(uint32_t vi, const char* path, ConstPStr name, uint32_t state) = 0;

protected:
    ~IAssimilatedWindowProvider() = default;
};

/* The engine's services for the host, for any thread. Results are 0 or below. */
class I_QXAppServices {
public:
    virtual int32_t QueryInterface(const void* id, void** out) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
    virtual int32_t Initialize(uint64_t argument) = 0;
    virtual int32_t Uninitialize(uint64_t argument) = 0; /* call it before the last Release */
    /* Asks the provider for a window. */
    virtual int32_t AttachWindow(uint64_t word1, uint64_t word2, unsigned long* window) = 0;
    virtual int32_t DetachWindow(unsigned long window) = 0;
    /* Removes items from the application's menus. */
    virtual int32_t RemoveMenuItems(int32_t count, const int32_t* items) = 0;

protected:
    ~I_QXAppServices() = default;
};

/* Installs the provider for the panels of an application, 0 for this one, in place of the old one. The caller gets a
 * reference to the services. */
QX_EXPORT MgErr QXGetAppServices(uint32_t application, IAssimilatedWindowProvider* provider,
                                 I_QXAppServices** services);
#endif

#endif
