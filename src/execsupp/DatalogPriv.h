// What the sources of data logs share.
#pragma once
#include <vector>

#include "execsupp/Datalog.h"

// The number of index levels above the lowest one for count records; count is at least 1.
uint32_t DatalogIndexLevels(uint32_t count);

// Append records in their saved form, and bring the header up to date. Fixed records all have the same size; the others
// have a list of their sizes.
MgErr AppendFixedRecords(File file, DatalogHeader* header, uint64_t dataStart, const uint8_t* bytes, size_t size,
                         uint32_t count);
MgErr AppendDatalogRecords(File file, DatalogHeader* header, const uint8_t* bytes, uint32_t count,
                           const std::vector<uint32_t>& sizes);
MgErr FindIndexedRecord(File file, const DatalogHeader& header, uint32_t record, uint64_t* offset);
// Finds the index root for the records that are left after others were cut off.
MgErr ShrinkDatalogIndex(File file, DatalogHeader* header, uint32_t count);
