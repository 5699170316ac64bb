// References to the attributes of type descriptors; what can be done with them stands in TDAttributes.h.
#pragma once
#include "tdcore/TDRefCounted.h"

class TDNameImp;
class TDTypedefImp;
class TDEnumImp;
class TDUnitsImp;

// Null when the descriptor has no such attribute. The attribute's class must be known where one is copied or released.
using TDNameImpPtr = TDCountedRef<TDNameImp>;
using TDTypedefImpPtr = TDCountedRef<TDTypedefImp>;
using TDEnumImpPtr = TDCountedRef<TDEnumImp>;
using TDUnitsImpPtr = TDCountedRef<TDUnitsImp>;
