// The images of panel objects: built-in ones, which have numbers, and those in a VI's file. An object owns what it got
// from here and gives it back.
#pragma once
#include "glyphs/Above.h"  // GetPanelImage
#include "qxrt/Rectangles.h"
#include "saveload/SaveLoadErr.h"

struct ImageData;
class HeapLoad;
class RFReader;

// id: of a resource of the file, which may be null; below 0 the built-in image with that number; 0 for none.
MgErr LoadPanelImage(RFReader* file, int32_t id, int32_t* image);
MgErr QXImageFromData(const ImageData* data, int32_t* image);
MgErr QXCopyImage(int32_t* image);  // one more owner; lines become an image of their own
void QXDisposeImage(int32_t image);

SaveLoadErr LoadImageField(HeapLoad& load, int32_t* image);

// Lines know where they end, in the panel's coordinates. A new one, of which nothing is stored, gets its place; then it
// follows the object that shows it, whose bounds become as large as the line needs.
void PlacePanelImage(int32_t image, const Rect& bounds);
void MovePanelImage(int32_t image, const Rect& old, Rect* bounds);
