// The image of an intensity graph: each cell of an array is a rectangle in the colour of its value. Zoomed out, a pixel
// shows the greatest of its cells. The bytes of the image are numbers of colours: see graphs/IntensityColors.h.
#pragma once
#include "graphs/GraphData.h"
#include "graphs/PlotValues.h"
#include "qxrt/MemoryManager.h"

class Scale;

struct IntensityCells {                    // along one axis of the image, from its left or upper end
    int32_t first = 0, last = 0;           // either may be the greater one
    int32_t pixelStart = 0, pixelEnd = 0;  // of their outer edges; equal: none is seen
};
// Of a scale along which so many cells lie, those between its ends.
IntensityCells VisibleCells(const Scale& scale, int32_t count);

// Those from first to last, wherever the scale ends.
IntensityCells CellsOnScale(const ScaleMap& map, int32_t first, int32_t last);

// Fills the bitmap: i32 rows, i32 bytes of a row, which is even, and the rows from the top. x runs along the first
// dimension of the array, or transposed along the second one, and may go on at the other end. 16: there is nothing to
// fill, or no memory.
MgErr RenderIntensityBitmap(const Scale& zScale, const PlotArray& values, const IntensityCells& x,
                            const IntensityCells& y, bool transposed, const Rect& image, UHandle* bitmap);

// The bitmap as a recorded picture; the caller's. Null without memory.
UHandle PictFromIntensityBitmap(const uint32_t* colors, int32_t colorCount, const Rect& image, UHandle bitmap);
void DrawIntensityBitmap(const uint32_t* colors, int32_t colorCount, const Rect& image, UHandle bitmap);
