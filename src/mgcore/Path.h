// Paths of files and folders for the rest of the engine; class code finds more in PathRef.h.
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/Paths.h"

class DebugStream;
class Endianizer;
class InputBuf;
class OutputBuf;

// Writes a path in its flattened form; null is a valid value, too. Answers the size, even when out is null or only
// counts. After a failure it answers 0, and sets *error.
size_t FlattenPathToBuffer(Path path, OutputBuf* out, const Endianizer* order, MgErr* error);
// Sets *path, making a new Path when it holds null; with a null pointer the bytes are only read and checked. A
// flattened null is 1 when *path holds a Path, which stays.
MgErr UnflattenPathFromBuffer(InputBuf* in, Path* path, const Endianizer* order);

void DbgAppendPath(DebugStream& stream, Path path);  // appends the display text, or "NULL"

// Set the special texts from short strings; PathRef.h has the same for std::string.
void SetNotAPathText(ConstPStr text);
ConstPStr GetNotAPathText();
void SetPathTooLongText(ConstPStr text);
ConstPStr GetPathTooLongText();
