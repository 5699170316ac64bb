/*
 * Draws a recorded picture into the rectangle between the pixel ends of the x and y scales, and
 * answers a range of 0 to 1 and zeros where the graph asks for data.
 */
#include "graphs/PicturePlot.h"

#include "QXManager/Images.h"
#include "graphs/Scale.h"
#include "qxrt/MemoryManager.h"

void PicturePlot::Render(int32_t) {
    const UHandle picture = m_data.type.IsPict() && m_data.data ? m_data.GetHandle() : nullptr;
    const Scale *const xScale = GetPlotScale(kXScalePart, m_firstPlot), *const yScale =
                                                                            GetPlotScale(kYScalePart, m_firstPlot);
    if (!picture || !DSGetHandleSize(picture) || !xScale || !yScale) return;
    // In the order of a Rect: top, left, bottom, right. Pixels count downwards, so the far end of
    // the y scale gives the top.
    const int32_t sides[] = {yScale->map.pixelEnd, xScale->map.pixelStart, yScale->map.pixelStart,
                             xScale->map.pixelEnd};
    for (const int32_t side : sides) {
        if (side != static_cast<int16_t>(side)) return;  // windows don't reach that far
    }
    const Rect place = {static_cast<int16_t>(sides[0]), static_cast<int16_t>(sides[1]), static_cast<int16_t>(sides[2]),
                        static_cast<int16_t>(sides[3])};
    const int32_t width = sides[3] - sides[1], height = sides[2] - sides[0];
    // Two sides that each fit 16 bits can still lie too far apart: -20000 and 20000 give a width
    // of 40000.
    if (width <= 0 || height <= 0 || width > INT16_MAX || height > INT16_MAX) return;
    const Rect source = {0, 0, static_cast<int16_t>(height), static_cast<int16_t>(width)};
    constexpr int32_t kSharedStream = 0x10;
    int32_t image = 0;
    if (ICreatePict(nullptr, &source, 0, picture, kSharedStream, &image)) return;
    IDrawPicture(image, &source, &place);
    IRelease(image);
}

void PicturePlot::GetDataRange(PlotDataRange& range) {
    // A range that has been found already is kept.
    if (range.found) return;
    range.found = true;
    range.minimum = 0;
    range.maximum = 1;
}

PointStatus PicturePlot::GetPointValue(int32_t, int32_t, double* x, double* y, double* z) {
    *x = *y = *z = 0;
    return kPointPinned;
}
