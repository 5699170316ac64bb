// The images of panel objects: built-in ones, which have numbers, and those in a VI's file. An object owns what it got
// from here and gives it back.
#pragma once
#include "glyphs/Above.h"  // GetPanelImage
#include "saveload/SaveLoadErr.h"

class HeapLoad;
class RFReader;

// id: of a resource of the file, which may be null; below 0 the built-in image with that number; 0 for none.
MgErr LoadPanelImage(RFReader* file, int32_t id, int32_t* image);
MgErr QXCopyImage(int32_t* image);  // one more owner
void QXDisposeImage(int32_t image);

SaveLoadErr LoadImageField(HeapLoad& load, int32_t* image);
