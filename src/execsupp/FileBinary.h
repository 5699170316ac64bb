// Values written to files for the engine itself; qxrt/FileIO.h has the routines of programs.
#pragma once
#include "data/DataManager.h"
#include "execsupp/FileRefNums.h"

// sizes: whether a string's length, or an array's sizes, are written too.
MgErr WriteBinaryToByteStream(MagicCookie refnum, bool sizes, const void* data, const TDImpPtr& type,
                              const FlatForm& form = {});
