// The last 16 bytes of the file of a built application or library:
//
//     0 "APPB" | 4 u32 version, 4 | 8 u32 flags | 12 u32 where its resource file begins      big-endian
#pragma once
#include "mgcore/MgTypes.h"

enum AppTrailerFlags : uint32_t {
    kHasPrograms = 0x1,     // the file itself has the VIs
    kAllWordsToUser = 0x4,  // the user's programs get all words of the command line
    kHasBuiltImage = 0x40,
};
MgErr ReadAppTrailer(const char* file, uint32_t* flags);  // kErrNoTrailer: the file has no trailer
