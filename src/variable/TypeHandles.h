// Types in the form that the project and closed libraries keep: old records in standard order, in a buffer, or in a
// handle behind the number of their 16-bit words.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"

namespace zd::variable {

// Answers void, after a report, for a handle without a record.
void QXTypeDescriptorHdlToTDR(TDImpPtr* type, UHandle handle, uint64_t context);
void TDRToQXTypeDescriptorHdl(const TDImpPtr& type, UHandle* handle);  // may make it; throws QXErrorException
// Reads a record, and moves behind it. Throws DeserializationError for an incomplete record.
void ReadFlattenedTypeDescriptor(TDImpPtr* type, const uint8_t** position, const uint8_t* end);
std::vector<uint8_t> FlattenTypeDescriptor(const TDImpPtr& type);  // throws QXErrorException

}  // namespace zd::variable
