// Paths of files and folders as the rest of the engine holds them.
#pragma once
#include "mgcore/MgTypes.h"

class Endianizer;
class InputBuf;
class OutputBuf;
class PathRef;
using Path = PathRef*;

// The flattened form of a path (null is a value too). Returns its size, also when out is null or only counts; 0 with
// *error set when it fails.
size_t FlattenPathToBuffer(Path path, OutputBuf* out, const Endianizer* order, MgErr* error);
// Sets *path, making a new Path when it holds null; with a null pointer the bytes are only read and checked.
MgErr UnflattenPathFromBuffer(InputBuf* in, Path* path, const Endianizer* order);

MgErr FPathToPath(Path* path);      // replaces the variable's path by a copy; the old one stays its owner's
int32_t FPathCmp(Path a, Path b);         // 0 for equal paths
int32_t FPathCmpForData(Path a, Path b);  // an order; null comes first
MgErr FDestroyPath(Path* path);     // frees it and nulls the variable

// The path's text. A negative count in text asks for the length alone; otherwise text has room for it.
MgErr FPathToText(Path path, LStrPtr text);
ConstPStr GetPathTooLongText();  // stands for a path that has no room
