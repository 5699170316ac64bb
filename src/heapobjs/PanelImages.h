// The images of panel objects: built-in ones, which have numbers, and those in a VI's file. Objects own the images that
// these functions give them, and release them with QXDisposeImage.
#pragma once
#include "glyphs/Above.h"  // GetPanelImage
#include "qxrt/Rectangles.h"
#include "saveload/SaveLoadErr.h"

struct ImageData;
class HeapLoad;
class RFReader;

// Loads an image. id: a resource of the file, which may be null; below 0 a built-in image; 0 for none.
MgErr LoadPanelImage(RFReader* file, int32_t id, int32_t* image);
MgErr QXImageFromData(const ImageData* data, int32_t* image);
MgErr QXCopyImage(int32_t* image);  // adds an owner; lines are really copied
void QXDisposeImage(int32_t image);

SaveLoadErr LoadImageField(HeapLoad& load, int32_t* image);

// The images of lines know their end points in the panel's coordinates. PlacePanelImage sets those of a new line.
// MovePanelImage moves them with the object that shows the line, whose bounds become as large as the line needs.
void PlacePanelImage(int32_t image, const Rect& bounds);
void MovePanelImage(int32_t image, const Rect& old, Rect* bounds);
