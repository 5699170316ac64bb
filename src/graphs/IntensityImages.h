// The image of an intensity graph. Each cell of an array is a rectangle in the colour of its value; when several cells
// share a pixel, the greatest value counts. The bytes of the image are numbers of colours: see
// graphs/IntensityColors.h.
#pragma once
#include "graphs/GraphData.h"
#include "graphs/PlotValues.h"
#include "qxrt/MemoryManager.h"

class Scale;

struct IntensityCells {                    // cells along one axis of the image, from its left or upper end
    int32_t first = 0, last = 0;           // first may be greater than last
    int32_t pixelStart = 0, pixelEnd = 0;  // the outer edges of these cells; equal: no cell is visible
};
// The cells between the ends of a scale. count: the number of all cells.
IntensityCells VisibleCells(const Scale& scale, int32_t count);

// The cells from first to last, even if they lie outside of the scale's range.
IntensityCells CellsOnScale(const ScaleMap& map, int32_t first, int32_t last);

// Fills the bitmap: i32 rows, i32 bytes of a row, which is even, and the rows from the top. x runs along the first
// dimension of the array, or along the second one if transposed, and may continue at the other end. kErrUnusable: there
// is nothing to fill, or no memory.
MgErr RenderIntensityBitmap(const Scale& zScale, const PlotArray& values, const IntensityCells& x,
                            const IntensityCells& y, bool transposed, const Rect& image, UHandle* bitmap);

// Makes a recorded picture of the bitmap. The caller owns it. Null without memory.
UHandle PictFromIntensityBitmap(const uint32_t* colors, int32_t colorCount, const Rect& image, UHandle bitmap);
void DrawIntensityBitmap(const uint32_t* colors, int32_t colorCount, const Rect& image, UHandle bitmap);
