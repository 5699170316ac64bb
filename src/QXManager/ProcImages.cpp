// Questions to images, above all to those that a procedure draws. Other images answer with a default.
#include <algorithm>

#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"

// The shared way to a procedure. The callers take kErrNotSupported to mean that nobody answered,
// and then fall back to their defaults.
MgErr IProcImageRequest(int32_t image, uint32_t request, ProcImageParams* params) {
    const Image* found = image ? ValidateImage(image) : nullptr;
    if (!found || found->kind != kProcImage) return kErrNotSupported;
    ProcImageState state = found->proc.state;  // copies the state: the procedure may make images, and the table move
    const MgErr err = found->proc.procedure(request, &state, params);
    // Looks the image up again, since the pointer from before the call may be stale. If the
    // procedure has removed the image or turned it into another kind, the new state is dropped.
    if (Image* after = FindImage(image); after && after->kind == kProcImage) after->proc.state = state;
    return err;
}

uint32_t IQueryProcImagePoint(int32_t image, uint32_t* solid, const uint32_t* colors) {
    ProcImageParams params = {};
    if (colors) {
        params.foreColor = colors[0];
        params.backColor = colors[1];
    }
    // Without an answer solid stays untouched.
    if (IProcImageRequest(image, kProcSolidity, &params) == kErrNotSupported) return 0;
    if (solid) *solid = params.result;
    return params.result2;
}
MgErr IProcImagePoints(int32_t image, Point* points, Rect* span) {
    ProcImageParams params = {};
    const MgErr err = IProcImageRequest(image, kProcGetEndPoints, &params);
    if (err == kErrNotSupported) return err;
    const Point ends[] = {UnpackPoint(params.point1), UnpackPoint(params.point2)};
    if (points) std::copy_n(ends, 2, points);
    // The ends may come in any order: (v 3, h 9) and (v 7, h 2) give top 3, left 2, bottom 7,
    // right 9.
    if (span)
        *span = {std::min(ends[0].v, ends[1].v), std::min(ends[0].h, ends[1].h), std::max(ends[0].v, ends[1].v),
                 std::max(ends[0].h, ends[1].h)};
    return err;
}
MgErr IProcImageSetWords(int32_t image, PackedPoint first, PackedPoint second, Rect* r) {
    ProcImageParams params = {};
    params.rect = r;
    params.point1 = first;
    params.point2 = second;
    return IProcImageRequest(image, kProcSetEndPoints, &params);
}
void IProcImageQuery15(int32_t image, uint32_t* translucent) {
    ProcImageParams params = {};
    if (IProcImageRequest(image, kProcIsTranslucent, &params) != kErrNotSupported) *translucent = params.result;
}
Point IProcImageMapPoint(int32_t image, Point size) {
    // No image gives 5 by 5, while an image without a procedure gives 0 by 0. Otherwise the size
    // goes in and comes back in the same field.
    if (!image) return {5, 5};
    ProcImageParams params = {};
    params.size = PackPoint(size);
    return IProcImageRequest(image, kProcMinSize, &params) == kErrNotSupported ? Point{} : UnpackPoint(params.size);
}
int32_t IProcImageBWVariant(int32_t image, uint32_t* fore, uint32_t* back, const Rect* r) {
    ProcImageParams params = {};
    // The procedure gets a copy, so it can't change the caller's rectangle.
    Rect place = r ? *r : Rect{};
    params.rect = r ? &place : nullptr;
    params.foreColor = fore ? *fore : 0;
    params.backColor = back ? *back : 0;
    // A result of 0 means that there is no variant; the image and both colours then stay as they
    // were.
    if (IProcImageRequest(image, kProcMonoImage, &params) == kErrNotSupported || !params.result) return image;
    if (fore) *fore = params.foreColor;
    if (back) *back = params.backColor;
    return static_cast<int32_t>(params.result);
}
uint32_t IQueryProcImage(int32_t image) {
    ProcImageParams params = {};
    IProcImageRequest(image, kProcLookClass, &params);
    // Still 0 from the initialisation when no procedure has answered.
    return params.result;
}
uint32_t IProcImageQuery20(int32_t image, ColorPair colors) {
    // The low half of the pair is the foreground, the high half the background. The background is
    // also the answer when the result is 0.
    ProcImageParams params = {};
    params.foreColor = static_cast<uint32_t>(colors);
    params.backColor = static_cast<uint32_t>(colors >> 32);
    IProcImageRequest(image, kProcFillColor, &params);
    return params.result ? params.result : static_cast<uint32_t>(colors >> 32);
}
void IProcImageSetRect(int32_t image, const int16_t* values) {
    ProcImageParams params = {};
    std::copy_n(values, 4, params.values);
    IProcImageRequest(image, kProcSetValues, &params);
}

void IProcImageBWColors(int32_t image, uint32_t* colors) {
    // From here on the variant is asked, not the original image. Only the first pair of the four
    // colours is adapted to it.
    if (DIsBW()) image = IProcImageBWVariant(image, &colors[0], &colors[1], nullptr);
    if (IQueryProcImage(image) == 2) {
        colors[1] = colors[0];
        colors[3] = colors[2];
    }
    colors[1] = IColorForDisplay(colors[1], colors[3], false);
}

int32_t IPtInImage(PackedPoint packed, int32_t image, const Rect* r) {
    const Image* found = ValidateImage(image);
    if (!found) return 0;
    const Point p = UnpackPoint(packed);
    if (found->kind == kProcImage) {
        // A procedure image has to be told its place, so without a rectangle nothing is hit.
        if (!r) return 0;
        ProcImageParams params = {};
        Rect place = *r;
        params.rect = &place;
        params.point = packed;
        IProcImageRequest(image, kProcHitPoint, &params);
        return params.result != 0;
    }
    const Image* mask = found->kind == kIconFamily ? FindImage(found->family[3]) : nullptr;
    if (mask && mask->kind == kIconMask) {
        int32_t column = p.h, row = p.v;
        if (r) {
            const int32_t width = RectWidth(r), height = RectHeight(r);
            // Scales to the 32 by 32 mask: with left 10 and width 64, h 42 gives 32 * 32 / 64 =
            // column 16. A width of 0 counts as 32, which avoids a division by zero.
            column = (column - r->left) * 32 / (width ? width : 32);
            row = (row - r->top) * 32 / (height ? height : 32);
            // The range check below can't catch this, as division truncates towards zero: one
            // pixel left of a rectangle 64 wide gives -32 / 64 = 0, a valid column.
            if (p.h < r->left || p.v < r->top) return 0;
        }
        if (column < 0 || column > 31 || row < 0 || row > 31) return 0;
        // A row has 4 bytes, with the leftmost pixel in the highest bit. Column 10 of row 2 is in
        // byte 9, shifted down by 5.
        return (*mask->icon.data)[row * 4 + column / 8] >> (7 - column % 8) & 1;
    }
    Rect bounds = {};
    if (!r) IGetRect(image, &bounds);
    return DPtInRect(packed, r ? r : &bounds);
}

int32_t IMNGHasAlpha(int32_t image) {
    const Image* found = ValidateImage(image);
    // The kind is tested first because animation is only used for animated images.
    return found && found->kind == kAnimatedImage && found->animation->HasAlpha();
}
