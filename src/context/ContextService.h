// The contexts that are there as long as the engine runs: that of the application, and private ones for parts of the
// engine. UI thread only.
#pragma once
#include "context/QXContext.h"

class IServiceObject;
IServiceObject* GetContextService();  // its end closes all contexts, with all that runs in them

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
QXContext* GetWellKnownContext(WellKnownContext which);  // null while the service does not run
inline QXContext* GetMainContext() {
    return GetWellKnownContext(kMainContext);
}
inline uint64_t GetMainContextNumber() {
    const QXContext* const main = GetMainContext();
    return main ? main->GetNumber() : 0;
}
uint64_t QXContextGetDefault();  // that of the current project, else the main one; 0 while the service does not run

// A context with settings of its own, from a file. Without a name it has the one that the file gives it as "url", or a
// new one. It lives as long as who holds it, and no longer than the service.
class PathRef;
QXContext* OpenAppInstanceFromConfig(MgErr* err, const QXContext* parent, const std::string& name, const PathRef& file,
                                     uint32_t flags);
// Programs come to the machine of a context, or have come. 1424: there is no such context.
MgErr DeploymentStarts(uint64_t context);
MgErr DeploymentEnds(uint64_t context);
