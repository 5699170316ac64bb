// Paths of files and folders as the rest of the engine holds them; class code finds more in PathRef.h.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Paths.h"

class DebugStream;
class Endianizer;
class InputBuf;
class OutputBuf;

// The flattened form of a path (null is a value too). Returns its size, also when out is null or only counts; 0 with
// *error set when it fails.
size_t FlattenPathToBuffer(Path path, OutputBuf* out, const Endianizer* order, MgErr* error);
// Sets *path, making a new Path when it holds null; with a null pointer the bytes are only read and checked. A
// flattened null is 1 when *path holds a Path, which stays.
MgErr UnflattenPathFromBuffer(InputBuf* in, Path* path, const Endianizer* order);

void DbgAppendPath(DebugStream& stream, Path path);  // the display text, or "NULL"

// The special texts as short strings; PathRef.h has them as std::string.
void SetNotAPathText(ConstPStr text);
ConstPStr GetNotAPathText();
void SetPathTooLongText(ConstPStr text);
ConstPStr GetPathTooLongText();
