// Bitfiles from before version 1, as the XML that came after them.
#pragma once
#include <string>

#include "fpga/OldBitfileTypes.h"
#include "fpga/OldBitfileValue.h"

struct BitfileAll;

std::string ReadOldBitfile(const std::string& path);  // throws; 1 for a version that there never was

void ConvertOldBitfile(BitfileLayout layout, const OldBitfileValue& bitfile, BitfileAll* all);

// What the first four layouts have no fields for stands in a list of provider data: the version of the bitstream, and
// the DMA channels, which become part of the compilation results. On an error those stay as they are.
MgErr ApplyProviderData(const OldBitfileValue& list, uint32_t* bitstreamVersion, bool* multipleUserClocks,
                        std::string* compilationResults);

// As XML of version 3.
std::string WriteBitfileVersion30Xml(const BitfileAll& all, std::string_view bitstream, const std::string& path);
std::string BitfileRealText(double value);  // as many digits as it takes to read the same number
