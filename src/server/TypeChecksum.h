// Numbers by which programs see whether a type has changed.
#pragma once
#include "tdcore/TDImpPtr.h"

enum class TypeForm : uint8_t {
    kOldRecord,  // the record of old versions
    kSaved,      // the form that is saved now, or the first form that knows all of the type
    kSavedAlone  // the saved form, without parts that it shares with other types
};
MgErr GetTypeChecksum(const TDImpPtr& type, TypeForm form, uint32_t* checksum);
