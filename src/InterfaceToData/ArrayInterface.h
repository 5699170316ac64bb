// Arrays as objects.
#pragma once
#include "tdcore/TDImpPtr.h"

const TDImpPtr& GetArrayInterfaceTDR();  // the type of new ones
