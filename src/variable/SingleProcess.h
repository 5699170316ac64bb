// Variables whose value lives in this process alone. A value with a time is a cluster, whose second element is the
// time; the program writes it.
#pragma once
#include "variable/RunTimeInterface.h"

namespace zd::variable {

IVariableRunTimeBase* NewGlobalRunTimeInterface();  // for programs that copy the value themselves
// An interface for values of 8 bytes without handles, which need no lock.
IVariableRunTimeBase* NewGlobal8ByteFlatRunTimeInterface();

}  // namespace zd::variable
