/* For modules that show panels in browsers. No browser loads such modules any more: what needs one isn't supported, and
 * the rest answers as it always has.
 *
 *     uint32_t engine, oldest;
 *     GetPluginCompatVers(&engine, &oldest); // packed versions: 0x22308000 is 22.3
 */
#ifndef QXRT_BROWSERPLUGIN_H
#define QXRT_BROWSERPLUGIN_H

#include "qxrt/Strings.h"
#include "qxrt/Threads.h"

#ifdef __cplusplus
class FPAsyncRef;
extern "C" {
#else
typedef struct FPAsyncRef FPAsyncRef;
#endif

typedef struct { /* how a panel in a browser stands; the module's */
    void* browserWindow;
    ThEvent event;
    uint32_t status, error;
} PluginInstance;

/* 0 makes its event, 1 waits for it, 2 signals and 3 destroys it. Others: error 1. */
QX_EXPORT void NPThreadFunc(PluginInstance* instance, uint32_t operation);
QX_EXPORT void GetPluginCompatVers(uint32_t* engine, uint32_t* oldest); /* either may be null */
/* At most 255 bytes and a NUL, and how many. */
QX_EXPORT int32_t NPGetRemotePanelErrorString(int32_t error, char* text);
/* 1: something is missing; else 53. */
QX_EXPORT MgErr PostCreateNewPluginClient(LStrHandle viName, LStrHandle server, uint32_t port, uint32_t flags,
                                          LStrHandle localPath);
QX_EXPORT void FPBrowserPluginDrawForPrinting(PluginInstance* instance); /* nothing: there is no panel */
QX_EXPORT void KillFPAsyncRef(FPAsyncRef* request);                      /* of panels elsewhere; who waited has gone */

#ifdef __cplusplus
}
#endif
#endif
