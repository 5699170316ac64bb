#pragma once
#include "variable/URL.h"

namespace zd::variable::dynamic {

// Replaces a machine's name that only this application knows by its address.
URL::Ptr ResolveURLHostAlias(uint64_t context, const URL& url, Status* status);
uint64_t ContextOfId(const uint32_t* id);  // 0 when there is none

}  // namespace zd::variable::dynamic
