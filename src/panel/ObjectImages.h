// What objects of panels look like, as images for programs. For the UI thread.
#pragma once
#include "heapobjs/BasicObject.h"
#include "qxrt/ImageData.h"

struct MethodCall;

// All of the object, also what is scrolled out of sight or lies in a closed panel, on a ground of that colour. The
// record must be valid or all zeros; its rectangle has the window's coordinates. 1: there is nothing to see.
MgErr GetObjectImage(BasicObject* object, int32_t depth, uint32_t ground, ImageData* data);

// The methods by which programs ask for that.
constexpr uint32_t kGetImageParts = 0x6331C05, kGetImage = 0x6331C0C;
uint32_t HandleImageMethod(BasicObject* control, MethodCall& call);

// Puts such an image on the clipboard, or into a .bmp file, or a drawing of the object into an .eps file: the
// parameters are its type | whether it is for the clipboard | the path | whether a file that is there may be replaced;
// else the user is asked. 1088: another type.
uint32_t HandleExportMethod(BasicObject* control, MethodCall& call);
