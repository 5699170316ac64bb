// Numbers by which programs see whether a type has changed.
#pragma once
#include "tdcore/TDImpPtr.h"

enum class TypeForm : uint8_t {
    kOldRecord,  // the record of old versions
    kSaved,      // as it is saved now, or in the first form that knows all of the type
    kSavedAlone  // the same without what it shares with others
};
MgErr GetTypeChecksum(const TDImpPtr& type, TypeForm form, uint32_t* checksum);
