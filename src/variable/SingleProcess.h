// Variables whose value lives in this process and nowhere else. A value with a time has it behind it, as the second
// element of a cluster; the program writes it.
#pragma once
#include "variable/RunTimeInterface.h"

namespace zd::variable {

IVariableRunTimeBase* NewGlobalRunTimeInterface();  // the program copies the value
// For values of 8 bytes without handles, which need no lock.
IVariableRunTimeBase* NewGlobal8ByteFlatRunTimeInterface();

}  // namespace zd::variable
