// Results of reading streams of heap objects.
#pragma once
#include "mgcore/MgTypes.h"

enum SaveLoadErr : uint32_t {
    kSLDone = 0,
    kSLDamaged = 1,
    kSLPastEnd = 2,
    kSLNoMemory = 3,
    kSLUnexpected = 4,    // a character in a wrong place
    kSLWrongContent = 5,  // a value of another kind or size than the caller has asked for
    kSLNoObject = 6,      // an element without a class
    kSLNotFound = 7,      // an unknown element, which has been skipped, or a missing attribute
    kSLBadArg = 8,
    kSLWrongNesting = 9,
    kSLVersion = 11,
};

MgErr SaveLoadErrToMgErr(SaveLoadErr err);
SaveLoadErr MgErrToSaveLoadErr(MgErr err);
