#pragma once
#include "variable/URL.h"

namespace zd::variable::dynamic {

// The URL with the address of its machine in place of a name that only this application knows.
URL::Ptr ResolveURLHostAlias(uint64_t context, const URL& url, Status* status);
uint64_t ContextOfId(const uint32_t* id);  // 0 for none

}  // namespace zd::variable::dynamic
