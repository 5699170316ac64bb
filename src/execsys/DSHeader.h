// What a data space tells of itself. So far only what others ask of it.
#pragma once
#include <cstdint>

uint64_t DataSpaceContext(const void* header);  // the application context of its VI; 0 for none
// Makes the default values of all entries of a data space from one on.
class DSTM;
int32_t InflateDataSpaceEntries(void* dataSpace, const DSTM& types, uint32_t start);
