// References to attributes of type descriptors. Their functions are in TDAttributes.h.
#pragma once
#include "tdcore/TDRefCounted.h"

class TDNameImp;
class TDTypedefImp;
class TDEnumImp;
class TDUnitsImp;

// Null when the descriptor has no such attribute. Code that copies or releases a reference must include the attribute's
// class.
using TDNameImpPtr = TDCountedRef<TDNameImp>;
using TDTypedefImpPtr = TDCountedRef<TDTypedefImp>;
using TDEnumImpPtr = TDCountedRef<TDEnumImp>;
using TDUnitsImpPtr = TDCountedRef<TDUnitsImp>;
