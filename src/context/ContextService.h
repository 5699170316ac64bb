// The contexts that exist as long as the engine runs: that of the application, and private ones for parts of the
// engine. For the UI thread.
#pragma once
#include "context/QXContext.h"

class IServiceObject;
IServiceObject* GetContextService();  // when it ends, it closes all contexts with their programs

enum WellKnownContext : uint32_t {
    kMainContext,
    kNoVIsContext,
    kEditorContext,
    kAutoLaunchContext,
    kPlugInContext,
    kDialogContext,
    kClipboardContext,
    kNewControlContext,
    kCallVIContext,
    kWellKnownContexts
};
QXContext* GetWellKnownContext(WellKnownContext which);  // null while the service isn't running
inline QXContext* GetMainContext() {
    return GetWellKnownContext(kMainContext);
}
uint64_t GetMainContextNumber();  // 0 while the service isn't running; for any thread, also while the engine ends
// The context of the current project, or else the main one. 0 while the service isn't running.
uint64_t QXContextGetDefault();

// Opens a context with its own settings from a file. An empty name: the one that the file contains as "url", or else a
// new one. The context ends with its last reference, or with the service.
class PathRef;
QXContext* OpenAppInstanceFromConfig(MgErr* err, const QXContext* parent, const std::string& name, const PathRef& file,
                                     uint32_t flags);
// Note that a deployment to the context's machine begins or ends. kErrNoContext: there is no such context.
MgErr DeploymentStarts(uint64_t context);
MgErr DeploymentEnds(uint64_t context);
