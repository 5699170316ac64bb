// The contexts of a project's targets, and their VIs, as modules see them.
#pragma once
#include "wuq_shared/IUnknown.h"

class IqxContext;
class IqxVirtualInstrument;
class QXContext;
class VirtualInstrument;

HResult NewContextWrapper(QXContext& context, IqxContext** out);
HResult NewVIWrapper(VirtualInstrument& vi, IqxVirtualInstrument** out);  // the wrapper keeps the VI in memory
