// Types as the project and closed libraries keep them: old records in standard order, in a buffer or in a handle behind
// the number of their 16-bit words.
#pragma once
#include <vector>

#include "tdcore/TDImpPtr.h"

namespace zd::variable {

// Void for a handle that holds no record, which is reported.
void QXTypeDescriptorHdlToTDR(TDImpPtr* type, UHandle handle, uint64_t context);
void TDRToQXTypeDescriptorHdl(const TDImpPtr& type, UHandle* handle);  // makes it when needed; throws QXErrorException
// Moves behind the record. Throws DeserializationError for one that isn't whole.
void ReadFlattenedTypeDescriptor(TDImpPtr* type, const uint8_t** position, const uint8_t* end);
std::vector<uint8_t> FlattenTypeDescriptor(const TDImpPtr& type);  // throws QXErrorException

}  // namespace zd::variable
