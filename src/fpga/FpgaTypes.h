// Which types FPGAs know.
#pragma once
#include "tdcore/TDImpPtr.h"

bool IsFPGAResourceRefnumType(
    const TDImpPtr& type);                      // occurrences, and refnums of an FPGA's clocks, memories and so on
bool IsFpgaRegisterType(const TDImpPtr& type);  // of registers that programs name
// The refnum of an FPGA whose registers are known only when it is opened.
const TDImpPtr& GetDynamicFpgaInterfaceType();
