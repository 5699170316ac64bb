// The values are read once, in the order in which they lie in memory. So the image is built line by line in that order:
// these lines are its columns, or its rows if it is transposed.
#include "graphs/IntensityImages.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "QXManager/Colors.h"
#include "QXManager/Images.h"
#include "graphs/Scale.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Colors.h"
#include "qxrt/Errors.h"
#include "qxrt/Numerics.h"

// Clamping to -1 and count, one step outside of the cells on either side, keeps a scale that
// misses the array distinguishable from one that touches its first or last cell. With 5 cells and
// a scale from 2.5 to 7, low is 2 and high is 5, which gives the cells 2 to 4. A scale that misses
// them gets the default result with equal pixel edges.
IntensityCells VisibleCells(const Scale& scale, int32_t count) {
    const auto index = [&](double value) {
        return std::isnan(value) ? 0 : static_cast<int32_t>(std::clamp(std::floor(value), -1.0, double(count)));
    };
    const int32_t low = index(scale.map.LowerEnd()), high = index(scale.map.UpperEnd());
    IntensityCells cells;
    if (count < 1 || high < 0 || low > count - 1) return cells;
    return CellsOnScale(scale.map, std::max(low, 0), std::min(high, count - 1));
}
// Cell n covers the values from n to n + 1, so the far edge is the pixel of last + 1. The result
// runs from left to right or from top to bottom, whatever the direction of the scale, and its
// pixelEnd is greater than its pixelStart.
IntensityCells CellsOnScale(const ScaleMap& map, int32_t first, int32_t last) {
    IntensityCells cells = {first, last, 0, 0};
    const auto pixelOf = [&](double value) {
        int16_t pixel = 0;
        ScaleMapValuesToPixels16(map, kNumDouble, &value, 0, 1, &pixel, 0);
        return int32_t{pixel};
    };
    cells.pixelStart = pixelOf(cells.first);
    const int32_t end = pixelOf(double(cells.last) + 1);
    // Steps back from the far edge, which belongs to the next cell, so that both pixels are
    // inclusive during the swap; the increment below makes pixelEnd exclusive again. For pixels
    // 100 and 200 this gives 100 to 200, and for 200 and 100 it gives 101 to 201, both 100 pixels
    // wide.
    cells.pixelEnd = end > cells.pixelStart ? end - 1 : end + 1;
    if (cells.pixelStart > cells.pixelEnd) {
        std::swap(cells.first, cells.last);
        std::swap(cells.pixelStart, cells.pixelEnd);
    }
    cells.pixelEnd++;
    return cells;
}

namespace {

// How many cells share a pixel of an axis, or how many pixels a cell has.
struct Runs {
    bool combines;  // true: counts has the number of cells for each pixel; false: the number of pixels for each cell
    std::vector<int32_t> counts;

    // The image must be at least one pixel wide, which RenderIntensityBitmap checks first. Both
    // branches round running edges rather than single widths, so rounding errors do not add up.
    Runs(const IntensityCells& cells, int32_t imageStart, int32_t imageEnd) {
        const int32_t count = std::abs(cells.last - cells.first) + 1, width = imageEnd - imageStart;
        combines = width < count;
        counts.resize(static_cast<size_t>(combines ? width : count));
        if (combines) {
            // Ten cells on four pixels have a ratio of 2.5. The rounded edges are 2, 5, 8 and 10,
            // so the pixels take 2, 3, 3 and 2 cells, which adds up to ten.
            const double ratio = double(count) / width;
            int32_t before = 0;
            for (int32_t i = 0; i < width; i++) {
                const auto next = static_cast<int32_t>(std::nearbyint((i + 1) * ratio));
                counts[static_cast<size_t>(i)] = next - before;
                before = next;
            }
            return;
        }
        // Edges are measured from where the cells really start, which may be outside of the image.
        // Three cells from pixel 95 to 125 in an image from 100 to 120 have edges at 105, 115 and
        // 120, and so get 5, 10 and 5 pixels. A cell wholly before the image gets 0.
        const double step = (double(cells.pixelEnd) - cells.pixelStart) / count;
        int32_t before = imageStart;
        for (int32_t i = 0; i < count; i++) {
            const double edge = std::nearbyint(cells.pixelStart + (i + 1) * step);
            const auto next = static_cast<int32_t>(std::min(edge, double(imageEnd)));
            counts[static_cast<size_t>(i)] = std::max(next - before, 0);
            before = std::max(next, before);
        }
    }
};

// Turns values into the colour numbers of the table. Within the range the lower end becomes 1 and
// the upper end 254: for a range from 0 to 253 the factor is 1 and the value 100 gets number 101.
class ColorIndexes {
public:
    ColorIndexes(const Scale& scale, int32_t typeCode) : m_low(scale.map.LowerEnd()), m_high(scale.map.UpperEnd()) {
        // Computed from the exact ends, before these are rounded for the comparisons below.
        m_factor = 253 / (m_high - m_low);
        m_offset = 1 - m_low * m_factor;
        if (typeCode < kNumSingle) {  // integers are compared without a conversion to double
            m_low = std::nearbyint(m_low);
            m_high = std::nearbyint(m_high);
        } else if (typeCode == kNumSingle) {
            // A single keeps fewer digits than a double. Without this, a single of 0.1, which is
            // slightly greater than the double 0.1, would lie above a range that ends at 0.1.
            m_low = static_cast<float>(m_low);
            m_high = static_cast<float>(m_high);
        }
        if (!(scale.objFlags & Scale::kDiscreteColors)) return;
        m_isDiscrete = true;
        const ScaleMarkerArrayHandle markers = scale.map.markers;
        for (int32_t i = 0; markers && *markers && i < (*markers)->count; i++)
            m_markers.push_back((*markers)->markers[i].value);
    }
    uint8_t Of(double value) const {
        if (value > m_high) return 255;
        // Written as a negation so that NaN also ends here, with the number for no value.
        if (!(value >= m_low)) return 0;
        if (m_isDiscrete) {
            // Needs the markers in ascending order. A value equal to a marker already belongs to
            // it: with markers at 0, 10 and 20, both 10 and 15 give 2.
            const auto above = std::upper_bound(m_markers.begin(), m_markers.end(), value);
            return static_cast<uint8_t>(std::min<ptrdiff_t>(above - m_markers.begin(), 255));
        }
        const double index = value * m_factor + m_offset;  // from 1 to 254 within the range
        // Rounded limits can let an integer just outside of the exact range through. For 0.4 to
        // 9.6 the value 0 yields -10 and becomes 0, and 10 yields 265 and becomes 255. If both
        // ends are equal the index is NaN, which fails the comparison and gives 0.
        return index > 0 ? static_cast<uint8_t>(std::nearbyint(std::min(index, 255.0))) : uint8_t{0};
    }

private:
    double m_low, m_high, m_factor, m_offset;
    bool m_isDiscrete = false;
    std::vector<double> m_markers;
};

// The index of a cell in the array. A run of cells may continue at the array's beginning.
int64_t CellAt(const IntensityCells& cells, int32_t number, int32_t extent) {
    const int64_t index = cells.first <= cells.last ? int64_t{cells.first} + number : int64_t{cells.first} - number;
    // The remainder of a negative number is negative in C++, hence the second step: cell -1 of 100
    // becomes 99, and cell 102 becomes 2.
    return (index % extent + extent) % extent;
}

}  // namespace

// Works line by line: readLine fetches the cells of a line, takeLine merges them into the greatest
// value of each pixel, and ColorIndexes turns these into bytes. If the array is empty or not
// numeric, the call succeeds and leaves the handle as it was.
MgErr RenderIntensityBitmap(const Scale& zScale, const PlotArray& values, const IntensityCells& x,
                            const IntensityCells& y, bool transposed, const Rect& image, UHandle* bitmap) {
    const int32_t width = image.right - image.left, height = image.bottom - image.top, rowBytes = width + (width & 1);
    const ValueRun run = values.Run();
    // Empty dimensions must end here, because CellAt divides by them.
    if (!run.typeCode || run.typeCode > kNumExtended || !values.first || !values.sizes[0] || !values.sizes[1])
        return kErrNone;
    if (width <= 0 || height <= 0) return kErrUnusable;
    const int32_t sizes[] = {height, rowBytes};
    if (DSSetHandleSizeOrNewHandle(bitmap, sizeof sizes + static_cast<size_t>(height) * static_cast<size_t>(rowBytes)))
        return kErrUnusable;
    std::memcpy(**bitmap, sizes, sizeof sizes);
    // Taken after the resize, which may move the block.
    uint8_t* const pixels = **bitmap + sizeof sizes;

    // Cells of the inner axis are adjacent in memory.
    const IntensityCells &inner = transposed ? x : y, &outer = transposed ? y : x;
    const Runs across(inner, transposed ? image.left : image.top, transposed ? image.right : image.bottom);
    const Runs along(outer, transposed ? image.top : image.left, transposed ? image.bottom : image.right);
    const auto lines = static_cast<size_t>(transposed ? height : width),
               lineSize = static_cast<size_t>(transposed ? width : height);
    // Steps in bytes: to the next pixel of a line, and to the next line. Unless transposed, a line
    // is a column of the image, so its next pixel is a whole row further on.
    const ptrdiff_t pixelStep = transposed ? 1 : rowBytes, lineStep = transposed ? rowBytes : 1;
    const int32_t innerExtent = values.sizes[1], outerExtent = values.sizes[0];
    const int32_t innerCount = std::abs(inner.last - inner.first) + 1;
    const ColorIndexes indexes(zScale, run.typeCode);
    std::vector<double> cells(static_cast<size_t>(innerCount)), greatest(lineSize);

    // Returns the cells in the order of the image. The result points either into the array itself
    // or into the shared buffer, which the next call overwrites.
    const auto readLine = [&](int32_t number) -> const double* {
        const int64_t line = CellAt(outer, number, outerExtent) * innerExtent;
        const bool ascends = inner.first <= inner.last;
        // Reading goes upwards in memory in either direction, so a descending line begins at its
        // last cell and is reversed afterwards.
        const int32_t begin = static_cast<int32_t>(CellAt(inner, ascends ? 0 : innerCount - 1, innerExtent));
        const uint8_t* const first = run.At(line + begin);
        const bool areDoubles = run.typeCode == kNumDouble && run.stride == sizeof(double) &&
                                reinterpret_cast<uintptr_t>(first) % alignof(double) == 0;
        if (areDoubles && ascends && begin + innerCount <= innerExtent) return reinterpret_cast<const double*>(first);
        // A second piece is needed only where the cells continue at the array's beginning.
        for (int32_t done = 0; done < innerCount;) {
            // With 100 cells in a line, begin 98 and 5 cells to read, the pieces are 98 to 99 and
            // 0 to 2.
            const int32_t from = (begin + done) % innerExtent, count = std::min(innerCount - done, innerExtent - from);
            run.Read(line + from, count, cells.data() + done);
            done += count;
        }
        if (!ascends) std::reverse(cells.begin(), cells.end());
        return cells.data();
    };
    // isFirst starts the maxima anew; later lines that share the same pixels can only raise them.
    const auto takeLine = [&](const double* cell, bool isFirst) {
        size_t pixel = 0;
        for (const int32_t count : across.counts) {
            if (across.combines) {
                double most = isFirst ? *cell : greatest[pixel];
                for (int32_t i = 0; i < count; i++) most = cell[i] > most ? cell[i] : most;
                greatest[pixel++] = most;
                cell += count;
                continue;
            }
            // The counts add up to no more than the size of the line, because Runs cuts its edges
            // at the image's end. So pixel stays within greatest.
            for (int32_t i = 0; i < count; i++, pixel++) {
                if (isFirst || *cell > greatest[pixel]) greatest[pixel] = *cell;
            }
            cell++;
        }
    };
    size_t line = 0;
    int32_t cell = 0;
    for (const int32_t count : along.counts) {
        const int32_t cellsOfLine = along.combines ? count : 1, linesOfCell = along.combines ? 1 : count;
        // The cell lies outside of the image. Its number still has to be counted, or the following
        // cells would move up.
        if (!linesOfCell) {
            cell++;
            continue;
        }
        for (int32_t i = 0; i < cellsOfLine; i++) {
            takeLine(readLine(cell++), !i);
        }
        uint8_t* const start = pixels + static_cast<ptrdiff_t>(line) * lineStep;
        for (size_t i = 0; i < lineSize; i++) start[static_cast<ptrdiff_t>(i) * pixelStep] = indexes.Of(greatest[i]);
        // Further lines of the same cells are copied instead of being read and converted again.
        for (int32_t copy = 1; copy < linesOfCell; copy++) {
            for (size_t i = 0; i < lineSize; i++) {
                const ptrdiff_t at = static_cast<ptrdiff_t>(i) * pixelStep;
                start[copy * lineStep + at] = start[at];
            }
        }
        line += static_cast<size_t>(linesOfCell);
        if (line >= lines) break;
    }
    return kErrNone;
}

//  u32 bytes that follow | u16 29: a map of indexed pixels | u32 bytes of the rest | u32 bytes of pixels | 4 i16 bounds
//  | u16 8: bits of a pixel | u32 0 | u32 0xFFFFFF | u16 last colour | u8 0, 0x80 | for each colour 4 u16: 0, red,
//  green, blue | the pixels. All but the first is big-endian.
UHandle PictFromIntensityBitmap(const uint32_t* colors, int32_t colorCount, const Rect& image, UHandle bitmap) {
    int32_t sizes[2] = {};
    if (bitmap && size_t(DSGetHandleSize(bitmap)) >= sizeof sizes) std::memcpy(sizes, *bitmap, sizeof sizes);
    const size_t pixels =
        sizes[0] > 0 && sizes[1] > 0 ? static_cast<size_t>(sizes[0]) * static_cast<size_t>(sizes[1]) : 0;
    // The header must agree with the size of the handle and the height of the image. The bytes of
    // a row are not compared with the width, as they may include a byte of padding.
    if (!pixels || size_t(DSGetHandleSize(bitmap)) < sizeof sizes + pixels || sizes[0] != image.bottom - image.top)
        return nullptr;
    // The fixed fields take 34 bytes. A table of 256 colours adds 8 bytes for each and 2 for the
    // mark before them, 2050 in all.
    const size_t colorBytes = colorCount ? 8 * static_cast<size_t>(colorCount) + 2 : 0, size = 34 + colorBytes + pixels;
    const UHandle picture = DSNewHClr(size);
    if (!picture) return nullptr;
    uint8_t* at = *picture;
    const auto put16 = [&](uint32_t value) {
        *at++ = static_cast<uint8_t>(value >> 8);
        *at++ = static_cast<uint8_t>(value);
    };
    const auto put32 = [&](size_t value) {
        put16(static_cast<uint32_t>(value >> 16));
        put16(static_cast<uint32_t>(value));
    };
    const auto length = static_cast<uint32_t>(size - 4);
    std::memcpy(at, &length, sizeof length);
    at += sizeof length;
    put16(29);
    put32(colorBytes + pixels + 24);
    put32(pixels);
    for (const int16_t side : {image.top, image.left, image.bottom, image.right}) put16(static_cast<uint16_t>(side));
    put16(8);
    put32(0);
    put32(0xFFFFFF);
    put16(colorCount ? static_cast<uint32_t>(colorCount - 1) : 0);
    if (colorCount) put16(0x0080);
    for (int32_t i = 0; i < colorCount; i++) {
        uint32_t color = colors[i];
        DResolveColor(&color);
        put16(0);
        // Multiplying by 257 repeats the byte, so that 0xFF becomes 0xFFFF and 0x80 becomes
        // 0x8080.
        for (const int32_t shift : {16, 8, 0}) put16((color >> shift & 0xFF) * 257);
    }
    std::memcpy(at, *bitmap + sizeof sizes, pixels);
    return picture;
}

// Draws nothing if there is no bitmap or no picture can be made of it. The picture's handle is
// freed at the end of the function, after the drawn object is released.
void DrawIntensityBitmap(const uint32_t* colors, int32_t colorCount, const Rect& image, UHandle bitmap) {
    const AutoDSHandle<> picture(PictFromIntensityBitmap(colors, colorCount, image, bitmap));
    constexpr int32_t kSharedStream = 0x10;
    int32_t drawn = 0;
    if (!picture.Get() || ICreatePict(nullptr, &image, 0, picture.Get(), kSharedStream, &drawn)) return;
    IDrawPicture(drawn, &image, &image);
    IRelease(drawn);
}
