// Converts bitfiles from before version 1 to XML.
#pragma once
#include <string>

#include "fpga/OldBitfileTypes.h"
#include "fpga/OldBitfileValue.h"

struct BitfileAll;

std::string ReadOldBitfile(const std::string& path);  // throws; 1 for an unknown version

void ConvertOldBitfile(BitfileLayout layout, const OldBitfileValue& bitfile, BitfileAll* all);

// Applies the list of provider data, which the first four layouts use for things without a field: the version of the
// bitstream, and the DMA channels, which become part of the compilation results. After an error the outputs stay as
// they were.
MgErr ApplyProviderData(const OldBitfileValue& list, uint32_t* bitstreamVersion, bool* multipleUserClocks,
                        std::string* compilationResults);

// Writes XML of version 3.
std::string WriteBitfileVersion30Xml(const BitfileAll& all, std::string_view bitstream, const std::string& path);
std::string BitfileRealText(double value);  // the shortest text from which the same number is read
