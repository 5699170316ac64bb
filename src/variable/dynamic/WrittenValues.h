// The values that nodes write. Compiled code may hand over a part of a text or an array as a view of it.
#pragma once
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDDataType.h"
#include "variable/Status.h"

namespace zd::variable::dynamic {

// Calls write with the value: with that of the node itself, or with a copy of what its view shows.
template <class Write>
void WriteWhole(const TDImpPtr& type, const void* value, Status* status, Write write) {
    if (status->IsError() || !type.IsSubArrayOrSubString()) return write(value);
    const QXLocalValue whole(NonSubTD(type));
    if (const MgErr err = type.CopyDataConvert(whole.type, value, whole.data)) return Fail(status, err, __LINE__);
    write(whole.data);
}

}  // namespace zd::variable::dynamic
