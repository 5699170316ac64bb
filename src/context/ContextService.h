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
