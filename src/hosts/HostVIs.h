// The VIs that hosts open and call. Each reference that is reserved for calls has a table with the addresses of its
// values. The host may use this table until the reservation ends.
#pragma once
#include "hosts/HostTypes.h"
#include "qxrt/Hosts.h"

struct HostVIRequest {
    HostTypeForm form = HostTypeForm::kHandle;
    uint32_t application = 0;
    const char* text = nullptr;  // a path, or the VI's qualified name
    bool isName = false;
    uint32_t options = 0;
    QXHostParameter** values = nullptr;  // with values and pane set, the reference is reserved at once
    QXHostType* pane = nullptr;
};
MgErr OpenHostVI(const HostVIRequest& request, uint32_t* vi, char* errorText);
MgErr ReserveHostVI(uint32_t vi, const HostVIRequest& outputs, char* errorText);
MgErr UnreserveHostVI(uint32_t vi, char* errorText);
MgErr PrepareHostParameters(uint32_t vi);
MgErr CallHostVI(uint32_t vi, uint32_t options, const QXHostContext* thread, char* errorText);
MgErr CloseHostVI(uint32_t* vi);

void CloseHostVIs();  // closes all VIs that hosts have left open, when the engine ends; on the UI thread

struct QXHostContext {
    int32_t priority;  // the priority of calls from this thread; -1: the VI's own
    uint64_t thread, id;
};
QXHostContext* HostContextOfThread();
