// Pictures of panels and of what lies on them, whether or not their windows show. For the UI thread.
#pragma once
#include "qxrt/Images.h"

class BasicObject;
class VirtualInstrument;

struct ObjectImageOptions {
    int32_t depth = 24;  // 1, 4, 8, 24 or 32; others become 8
    // As programs give them: the picture is made as large as fits in there. 0: the object's.
    int32_t width = 0, height = 0;
    uint32_t background = 0x1000002;  // that: what lies behind the object
};
// Part: of what the window shows, in its coordinates; null for all of the object. The image is the caller's, and 0 when
// there is nothing to be drawn. bounds, which may be null, gets its size.
MgErr MakeObjectImage(BasicObject* object, const Rect* part, const ObjectImageOptions& options, int32_t* image,
                      Rect* bounds = nullptr);
// Of a VI's panel, which is loaded when it has to be: all of it, or what its window shows.
MgErr GetVIPanelImage(VirtualInstrument& vi, bool isWhole, const ObjectImageOptions& options, int32_t* image,
                      Rect* bounds = nullptr);
