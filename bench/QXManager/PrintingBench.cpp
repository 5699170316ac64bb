// Writes pages as PostScript to a temporary file, without a display.
#include <unistd.h>

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "Bench.h"
#include "QXManager/ImagePort.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/Pixels.h"
#include "QXManager/PostScript.h"
#include "mgcore/FileManager.h"
#include "windows/Display.h"

namespace {

// Times the writing of PostScript pages, one full of small shapes and one with a large image,
// against plain C output of similar content. Print makes a temporary file and a drawing on it for
// each run, calls the given function while the drawing's port is in place, and closes everything
// again. Start has to come before the first Print, since it sets up the drawing manager and the
// image table.
constexpr int32_t kSide = 4096;

// Draws on a new page.
template <class Draw>
void Print(Draw draw) {
    FILE* const temporary = std::tmpfile();
    // The file gets a duplicate of the descriptor, so FMClose and fclose each close their own and
    // neither closes the other's.
    File file = nullptr;
    if (FOpenDescriptor(dup(fileno(temporary)), kOpenReadWrite, &file)) return;
    {
        // The block destroys the port, then the drawing, then the outer port, before FMClose, so
        // the drawing ends while its file is still open.
        const AnyPort any;
        const EPSDrawing drawing(file, kSide, kSide);
        const ImagePort port(drawing.Image());
        draw();
    }
    FMClose(file);
    std::fclose(temporary);
}
void Start() {
    // A static initializer runs once per process, so both benchmarks can call Start in any order.
    // The depth is set before DrawMgrInit, as no display provides one.
    static const bool started = [] {
        gVisualFormat.depth = 24;
        DrawMgrInit();
        return !InitImageTable(100);
    }();
    Keep(started);
}

}  // namespace

BENCH(PostScriptShapes, "100,000 rectangles and lines on a page") {
    constexpr int kCount = 50000;
    Start();
    bench.Ours([] {
        Print([] {
            DSelectNormPen(0, 0);
            for (int i = 0; i < kCount; i++) {
                const Rect r = {int16_t(i % 500), int16_t(i % 300), int16_t(i % 500 + 20), int16_t(i % 300 + 30)};
                DPaintRect(&r);
                DMoveTo(i % 400, i % 300);
                DLineTo(i % 350, i % 450);
            }
        });
    });
    bench.Against("fprintf", [] {
        FILE* const out = std::tmpfile();
        for (int i = 0; i < kCount; i++) {
            // Writes left, top, right, bottom, while Rect starts with the top: for i = 750, {250,
            // 150, 270, 180} becomes "150 250 180 270".
            std::fprintf(out, "%d %d %d %d rect fill\n", i % 300, i % 500, i % 300 + 30, i % 500 + 20);
            std::fprintf(out, "newpath %.1f %.1f moveto %.1f %.1f lineto stroke\n", i % 400 + 0.5, i % 300 + 0.5,
                         i % 350 + 0.5, i % 450 + 0.5);
        }
        std::fclose(out);
    });
}

BENCH(PostScriptImage, "an image of 4096 by 4096 pixels of 24 bits on a page") {
    Start();
    // The lambdas copy this pointer, not the 50,331,648 bytes.
    const auto pixels = std::make_shared<std::vector<uint8_t>>(size_t{kSide} * kSide * 3);
    for (size_t i = 0; i < pixels->size(); i++) (*pixels)[i] = uint8_t(i * 7);
    bench.Ours([=] {
        Print([&] {
            const Rect all = {0, 0, kSide, kSide};
            IDrawPixels({pixels->data(), kSide, kSide, 24}, nullptr, false, &all, 0, 0xFFFFFF);
        });
    });
    bench.Against("digits out of a table, and fwrite", [=] {
        char digits[256][2];
        for (int i = 0; i < 256; i++) {
            digits[i][0] = "0123456789ABCDEF"[i >> 4];
            digits[i][1] = "0123456789ABCDEF"[i & 15];
        }
        FILE* const out = std::tmpfile();
        // A row takes 4096 * 6 = 24,576 digits. The loop never overwrites the last character,
        // which remains the line's end.
        std::vector<char> row(size_t{kSide} * 6 + 1, '\n');
        for (size_t v = 0; v < kSide; v++) {
            const uint8_t* const from = pixels->data() + v * kSide * 3;
            for (size_t i = 0; i < size_t{kSide} * 3; i++) {
                // The high half of the byte comes first: 0xA7 gives "A7".
                row[i * 2] = digits[from[i]][0];
                row[i * 2 + 1] = digits[from[i]][1];
            }
            std::fwrite(row.data(), 1, row.size(), out);
        }
        std::fclose(out);
    });
}
