/* Windows of a host in which the engine's live.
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

/* The window lives in one that the host's provider has made, or no longer does. WCreateEx and WDestroy say so, too. */
QX_EXPORT void WAssimilatedWindowAttached(WindHandle window, unsigned long xWindow);
QX_EXPORT void WAssimilatedWindowDetached(WindHandle window);

#ifdef __cplusplus
struct _XDisplay;

/* What a host brings. The engine calls it on the user interface's thread alone. Results below 0 are failures. Of a VI
 * it gets a number, the path, which is null when it was never saved, and the name. */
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
    /* A panel opens: in which window? The word is that of the program that opens it, or 0. 0: it takes the panel. A
     * program may also name one of the windows; then this isn't asked. */
    virtual int32_t AttachWindowQuery(int32_t isPanel, uint64_t word, uint32_t vi, const char* path, ConstPStr name,
                                      unsigned long* window, uint64_t* reserved) = 0;
    /* What the panel is not to show in that window: 1 its menu bar, 2 its toolbar. */
    virtual uint32_t WindowFlagsQuery(uint64_t window, uint32_t vi, const char* path, ConstPStr name,
                                      uint32_t viAgain) = 0;
    virtual void WindowStateNotice(uint32_t vi, const char* path, ConstPStr name, uint32_t state) = 0;

protected:
    ~IAssimilatedWindowProvider() = default;
};

/* What it gets in return, from any thread. Results are 0 or below. */
class I_QXAppServices {
public:
    virtual int32_t QueryInterface(const void* id, void** out) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;
    virtual int32_t Initialize(uint64_t argument) = 0;
    virtual int32_t Uninitialize(uint64_t argument) = 0; /* before the last Release */
    virtual int32_t AttachWindow(uint64_t word1, uint64_t word2, unsigned long* window) = 0; /* has one made */
    virtual int32_t DetachWindow(unsigned long window) = 0;
    virtual int32_t RemoveMenuItems(int32_t count, const int32_t* items) = 0; /* of the application */

protected:
    ~I_QXAppServices() = default;
};

/* For the panels of an application, 0 for this one; in place of what it had. The services belong to the caller, too. */
QX_EXPORT MgErr QXGetAppServices(uint32_t application, IAssimilatedWindowProvider* provider,
                                 I_QXAppServices** services);
#endif

#endif
