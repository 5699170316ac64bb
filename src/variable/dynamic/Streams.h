// Functions that the nodes of network streams call; see DynamicRoutines.h. kErrNoObject: the refnum isn't a stream's.
#pragma once
#include "variable/dynamic/DynamicRoutines.h"

namespace zd::variable::dynamic {

// Links the stream to the URL in other, which must have an absolute path, or activates it if there
// is none.
MgErr NetworkStreamConnect(const uint32_t* refnum, DSHeader* dataSpace, const LStrHandle* other, uint32_t* failed);
// If *mustWait comes back as 1, value hasn't been written. result may be null.
MgErr SharedVariableDynamicWriteElements(uint32_t mustBeOpen, const uint32_t* refnum, DSHeader* dataSpace,
                                         uint32_t type, uint32_t anyType, const void* value, uint8_t* timedOut,
                                         uint8_t* mustWait, uint32_t* wait, uint32_t* failed, uint32_t* result);
// A stream that isn't connected is no error here. *mustWait is 1 if the stream isn't linked and
// nothing failed.
MgErr NetworkStreamIsLinked(uint32_t refnum, uint32_t* occurrence, uint8_t* mustWait, uint32_t argument, uint32_t flag,
                            uint32_t* failed);
// mode 1 asks about the buffers of this endpoint, 0 also about those of the remote one; others
// fail with kErrStreamBadFlushMode.
MgErr NetworkStreamIsFlushPending(uint32_t refnum, uint8_t* isPending, uint32_t mode, uint32_t* failed);
MgErr NetworkStreamReadMany(uint32_t mustBeOpen, const int32_t* count, const uint32_t* refnum, DSHeader* dataSpace,
                            uint32_t type, uint32_t anyType, uint32_t readsTime, void* value, uint64_t element,
                            uint8_t* timedOut, uint8_t* mustWait, uint32_t* wait, uint32_t* failed);
MgErr NetworkStreamWriteMany(uint32_t mustBeOpen, const uint32_t* refnum, DSHeader* dataSpace, uint32_t type,
                             uint32_t anyType, const void* value, uint8_t* timedOut, uint8_t* mustWait, uint32_t* wait,
                             uint32_t* failed);
// If returnsName isn't 0, url is replaced by one that ends with the new stream's identifier.
MgErr NetworkStreamCreateEndpoint(LStrHandle* url, DSHeader* dataSpace, uint32_t type, uint32_t refnumType,
                                  uint32_t bufferFlags, uint32_t argument, uint32_t kind, uint32_t firstSize,
                                  uint32_t secondSize, uint32_t returnsName, uint32_t argument2, uint32_t* failed);
MgErr NetworkStreamFlush(uint32_t refnum, uint32_t* occurrence, uint32_t mode, uint32_t* failed);

}  // namespace zd::variable::dynamic
