// VIs that run as helpers of modules: of a dialog, a build, a deployment.
#pragma once
#include "wuq_shared/IUnknown.h"

class IqxVirtualInstrumentCall3;
class PathRef;
class VirtualInstrument;

HResult NewVICall(VirtualInstrument& vi, IqxVirtualInstrumentCall3** out);
HResult NewVICallFromPath(const PathRef& path, IqxVirtualInstrumentCall3** out);  // in a context for such VIs
