// What types need from the layers above.
#pragma once
#include "mgcore/MgTypes.h"

class ResChain;
class TMTypeList;

// Application contexts and their numbers for code outside of the engine.
uint64_t QXContextFromId(uint32_t id);  // 0 when there is no such context
uint32_t QXContextGetId(uint64_t context);

// Loads the types that the VIs of a packed library share. file: that of one of these VIs; kErrNotInFile for any other
// file.
MgErr LoadPackedLibraryTypes(ResChain& file, uint64_t context, uint32_t version, TMTypeList* types);
