// Libraries that hold their VIs in one file.
#pragma once
#include "mgcore/MgTypes.h"

class ResChain;
class TMTypeList;

// The types that the VIs of a packed library share, for the file of one of them. 15 for any other file.
MgErr LoadPackedLibraryTypes(ResChain& file, uint64_t context, uint32_t version, TMTypeList* types);
