// What types ask of the floors above.
#pragma once
#include "mgcore/MgTypes.h"

class ResChain;
class TMTypeList;

// Application contexts by the numbers that code outside the engine knows them by.
uint64_t QXContextFromId(uint32_t id);  // 0 when there is none
uint32_t QXContextGetId(uint64_t context);

// The types that the VIs of a packed library share, for the file of one of them. 15 for any other file.
MgErr LoadPackedLibraryTypes(ResChain& file, uint64_t context, uint32_t version, TMTypeList* types);
