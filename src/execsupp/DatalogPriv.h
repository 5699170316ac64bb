// What the sources of data logs share.
#pragma once
#include <vector>

#include "execsupp/Datalog.h"

// The levels of index blocks above the lowest for so many records, of which there is at least one.
uint32_t DatalogIndexLevels(uint32_t count);

// Append records whose saved form is given; the header tells of them afterwards. Fixed ones all have the same size, of
// the others there is a list.
MgErr AppendFixedRecords(File file, DatalogHeader* header, uint64_t dataStart, const uint8_t* bytes, size_t size,
                         uint32_t count);
MgErr AppendDatalogRecords(File file, DatalogHeader* header, const uint8_t* bytes, uint32_t count,
                           const std::vector<uint32_t>& sizes);
MgErr FindIndexedRecord(File file, const DatalogHeader& header, uint32_t record, uint64_t* offset);
// After records were cut off: the root for those that are left.
MgErr ShrinkDatalogIndex(File file, DatalogHeader* header, uint32_t count);
