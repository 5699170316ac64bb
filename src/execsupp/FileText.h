// Text read from files and written to them; qxrt/FileIO.h has the routines of programs.
#pragma once
#include <string>

#include "execsupp/FileElements.h"
#include "execsupp/FileRefNums.h"

// Reads count characters, or all up to the end for -1. kErrEOF when fewer than that were left, and always for -1.
MgErr ReadTextBytes(File file, int32_t count, LStrHandle* text);
// For any string type. afterReturn: that of the open file, to convert line ends; null leaves them.
MgErr ReadTextValue(File file, int32_t count, uint64_t* afterReturn, const TDImpPtr& type, void* data);
// Reads a line with its end, which is CR, LF or both. kErrEOF when the file ends without one.
MgErr ReadTextLine(File file, std::string* line);
MgErr FPWriteTextToByteStream(MagicCookie refnum, const void* data, const TDImpPtr& type, bool convertEOL);
