// The types that FPGAs know.
#pragma once
#include "tdcore/TDImpPtr.h"

bool IsFPGAResourceRefnumType(
    const TDImpPtr& type);                      // occurrences, and refnums of an FPGA's clocks, memories and the like
bool IsFpgaRegisterType(const TDImpPtr& type);  // the types of registers that programs can name
// The type of refnums whose registers are known only when the FPGA is opened.
const TDImpPtr& GetDynamicFpgaInterfaceType();
