// The contexts of a project's targets, as modules see them.
#pragma once
#include "wuq_shared/IUnknown.h"

class IqxContext;
class IqxVirtualInstrument;
class QXContext;
class VirtualInstrument;

HResult NewContextWrapper(QXContext& context, IqxContext** out);
HResult NewVIWrapper(VirtualInstrument& vi, IqxVirtualInstrument** out);  // the VI stays in memory as long as it does
