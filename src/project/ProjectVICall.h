// VIs that help modules, for example with a dialog, a build or a deployment.
#pragma once
#include "wuq_shared/IUnknown.h"

class IqxVirtualInstrumentCall3;
class PathRef;
class VirtualInstrument;

HResult NewVICall(VirtualInstrument& vi, IqxVirtualInstrumentCall3** out);
// Loads the VI in a context of its own kind.
HResult NewVICallFromPath(const PathRef& path, IqxVirtualInstrumentCall3** out);
