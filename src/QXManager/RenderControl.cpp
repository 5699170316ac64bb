// Rendering of controls: the requested model is drawn into an image, which is stretched or repeated over the control
// and laid over what the port shows. The images of small controls are kept.
#include "QXManager/RenderControl.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <list>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "QXManager/DrawProcs.h"
#include "QXManager/ImagesPriv.h"
#include "QXManager/Pens.h"
#include "QXManager/RenderBuffers.h"
#include "QXManager/SolidRenderer.h"
#include "mgcore/DebugStream.h"

namespace {

constexpr uint32_t kBlended = kRenderSoftEdge | kRenderOutline;
constexpr int32_t kMostTile = 1024;          // longest side of a piece that is drawn at once
constexpr size_t kMostKept = 1 << 20;        // bytes of the largest image that is kept
constexpr size_t kMostKeptBytes = 16 << 20;  // bytes of all kept images together
constexpr size_t kMostKeptImages = 2000;     // the display keeps a pixmap for each
constexpr uint8_t kOutlineGray = 68, kFlatGray = 127;
double gScale = 1;
bool gIsWireFrame;
// Scales a width in pixels. Pictures may set any scale, even a bad one.
double ScaledBy(double pixels) {
    return std::isfinite(gScale) && gScale > 0 ? std::min(pixels * gScale, double{kMostTile}) : pixels;
}

// How the pixels of a control follow from those of a smaller image, in one direction. A tray is cut in the middle, and
// the pixel there fills the rest.
struct Axis {
    int32_t size;       // pixels of the image
    int32_t stretched;  // pixels that it is stretched to
    int32_t period;     // pixels from one repetition to the next
    Axis(int32_t control, uint16_t tray, uint16_t tile, uint16_t gap, uint32_t flags)
        : size(control), stretched(control), period(control) {
        const auto limit = [](int32_t* value, uint16_t most) {
            if (most != SolidModel::kWhole) *value = int32_t(std::min<double>(*value, std::max(ScaledBy(most), 1.0)));
        };
        if (flags & kRenderTiles) {
            limit(&stretched, tile);
            if (stretched < control) period = stretched + int32_t(ScaledBy(gap));
        }
        size = stretched;
        if (flags & kRenderTray) limit(&size, tray);
        if (size < stretched) size |= tray & 1;  // what is curved has its own colour only in the middle
    }
    bool IsPlain() const { return size == period; }
    int32_t operator()(int32_t at) const {  // the pixel of the image to show; -1: a gap
        at %= period;
        if (at >= stretched) return -1;
        const int32_t middle = size / 2, after = stretched - (size - middle - 1);
        return at <= middle ? at : at >= after ? at - (stretched - size) : middle;
    }
};

struct Control {
    const SolidModel& model;
    const RenderRequest& request;
    int32_t width, height;
    Axis across, up;

    Control(const SolidModel& m, const RenderRequest& r)
        : model(m),
          request(r),
          width(RectWidth(&r.controlRect)),
          height(RectHeight(&r.controlRect)),
          across(width, m.tray[Turned()], m.tile[Turned()], m.gap[Turned()], r.flags),
          up(height, m.tray[!Turned()], m.tile[!Turned()], m.gap[!Turned()], r.flags) {}
    bool HasHoles() const { return !model.covers || across.period > across.stretched || up.period > up.stretched; }
    bool IsWireFrame() const { return gIsWireFrame && !request.hitPoint; }  // hits count between the edges, too
    size_t Turned() const { return request.flags & kRenderQuarterTurn ? 1 : 0; }

    SolidView View() const {
        SolidView view = {across.size, up.size, -1, 1, -1, 1, request.transform, request.mode == kRenderShadow};
        const float right = model.shadowExtent[Turned()], down = model.shadowExtent[!Turned()];
        if (view.flattened && right > 0 && down > 0) {
            view.right = right;
            view.bottom = -down;
        }
        const float aspect = Turned() ? 1 / model.aspect : model.aspect;
        if (aspect > 1) {
            view.bottom /= aspect;
            view.top /= aspect;
        } else {
            view.left *= aspect;
            view.right *= aspect;
        }
        view.edgesOnly = IsWireFrame();
        return view;
    }
    SolidMaterial Material() const {
        SolidMaterial material = {};
        const auto split = [](uint32_t color, float* out) {
            for (int i = 0; i < 3; i++) out[i] = float(color >> (16 - 8 * i) & 0xFF);
        };
        split(request.color, material.diffuse);
        split(request.specularColor, material.specular);
        split(request.ambientColor, material.ambient);
        material.shininess = request.shininess;
        material.alpha = request.alpha;
        return material;
    }
};

// Renders a body with soft edges: every pixel is the mean of several.
void RenderSoftly(const Control& control, SolidImage* image) {
    const int32_t parts = std::max(image->width, image->height) > 300 ? 2 : 3;
    SolidView view = control.View();
    view.width *= parts;
    view.height *= parts;
    // Makes the body a pixel smaller at every side, which leaves room for the soft edge.
    const float marginX = (view.right - view.left) / float(std::max(control.across.size, 3)),
                marginY = (view.top - view.bottom) / float(std::max(control.up.size, 3));
    view.left -= marginX;
    view.right += marginX;
    view.bottom -= marginY;
    view.top += marginY;
    SolidImage fine(image->left * parts, image->bottom * parts, image->width * parts, image->height * parts);
    RenderSolid(control.model, view, control.Material(), &fine);
    for (int32_t v = 0; v < image->height; v++) {
        for (int32_t h = 0; h < image->width; h++) {
            uint32_t sums[4] = {}, covered = 0;
            for (int32_t i = 0; i < parts * parts; i++) {
                const uint8_t* const pixel = fine.At(h * parts + i % parts, v * parts + i / parts);
                if (!pixel[3]) continue;
                covered++;
                for (int c = 0; c < 4; c++) sums[c] += pixel[c];
            }
            uint8_t* const pixel = image->At(h, v);
            for (int c = 0; c < 3 && covered; c++) pixel[c] = uint8_t(sums[c] / covered);
            pixel[3] = uint8_t(sums[3] / uint32_t(parts * parts));
        }
    }
}

// Draws a dark line along the inner side of the body's edge.
void Outline(SolidImage* image) {
    const SolidImage before = *image;
    const auto isOutside = [&](int32_t h, int32_t v) {
        return h >= 0 && v >= 0 && h < before.width && v < before.height && before.At(h, v)[3] < 128;
    };
    for (int32_t v = 0; v < image->height; v++) {
        for (int32_t h = 0; h < image->width; h++) {
            uint8_t* const pixel = image->At(h, v);
            const bool isEdge =
                isOutside(h - 1, v) || isOutside(h + 1, v) || isOutside(h, v - 1) || isOutside(h, v + 1);
            if (pixel[3] && isEdge) pixel[0] = pixel[1] = pixel[2] = kOutlineGray;
        }
    }
}

void Render(const Control& control, SolidImage* image) {
    const uint32_t flags = control.IsWireFrame() ? 0 : control.request.flags;
    if (flags & kBlended)
        RenderSoftly(control, image);
    else
        RenderSolid(control.model, control.View(), control.Material(), image);
    if (flags & kRenderOutline) Outline(image);
}

// Renders a part of the control. Its coordinates count from the control's lower left corner.
SolidImage ImageOf(const Control& control, int32_t left, int32_t bottom, int32_t width, int32_t height) {
    SolidImage part(left, bottom, width, height);
    const bool plainAcross = control.across.IsPlain(), plainUp = control.up.IsPlain();
    if (plainAcross && plainUp) {
        Render(control, &part);
        return part;
    }
    // In a direction without stretching, only the part itself is rendered.
    SolidImage source(plainAcross ? left : 0, plainUp ? bottom : 0, plainAcross ? width : control.across.size,
                      plainUp ? height : control.up.size);
    Render(control, &source);
    std::vector<int32_t> columns(size_t(width), 0);
    for (int32_t h = 0; h < width; h++) columns[size_t(h)] = plainAcross ? h : control.across(left + h);
    int32_t lastRow = -2;
    for (int32_t v = 0; v < height; v++) {
        const int32_t row = plainUp ? v : control.up(bottom + v);
        if (row == lastRow) {
            std::memcpy(part.At(0, v), part.At(0, v - 1), size_t(width) * 4);
        } else if (row >= 0) {
            for (int32_t h = 0; h < width; h++)
                if (columns[size_t(h)] >= 0) std::memcpy(part.At(h, v), source.At(columns[size_t(h)], row), 4);
        }
        lastRow = row;
    }
    return part;
}

// ---- Images that are kept, the last used first

struct Key {
    int32_t left, bottom, width, height, controlWidth, controlHeight;
    uint32_t color, specular, ambient, model, flags;
    uint16_t mode;
    uint8_t alpha, shininess;
    float transform[16], scale;
};
static_assert(sizeof(Key) == 48 + 68);  // the bytes can be compared only if there are no gaps
std::string_view BytesOf(const Key& key) {
    return {reinterpret_cast<const char*>(&key), sizeof key};
}
struct Kept {
    Key key;
    SolidImage image;
    RenderBuffer record = {};
};
std::list<Kept> gKept;
std::unordered_map<std::string_view, std::list<Kept>::iterator> gKeptByKey;  // the keys point to the bytes of Kept::key
size_t gKeptBytes;

void Forget(std::list<Kept>::iterator kept) {
    gKeptByKey.erase(BytesOf(kept->key));
    IFreeHostPixmap(kept->record.keptPixmap);
    IFreeHostPixmap(kept->record.keptMask);
    gKeptBytes -= kept->image.pixels.size();
    gKept.erase(kept);
}
Kept* KeptImage(const Control& control, int32_t left, int32_t bottom, int32_t width, int32_t height) {
    const RenderRequest& r = control.request;
    if (r.flags & kRenderUncached || size_t(width) * size_t(height) * 4 > kMostKept) return nullptr;
    Key key = {left,           bottom,  width,   height, control.width, control.height, r.color, r.specularColor,
               r.ambientColor, r.model, r.flags, r.mode, r.alpha,       r.shininess,    {},      float(gScale)};
    if (r.transform) std::copy_n(r.transform, 16, key.transform);
    if (const auto found = gKeptByKey.find(BytesOf(key)); found != gKeptByKey.end()) {
        gKept.splice(gKept.begin(), gKept, found->second);
    } else {
        gKept.push_front({key, ImageOf(control, left, bottom, width, height)});
        gKeptByKey[BytesOf(gKept.front().key)] = gKept.begin();
        gKeptBytes += gKept.front().image.pixels.size();
        while (gKeptBytes > kMostKeptBytes || gKept.size() > kMostKeptImages) Forget(std::prev(gKept.end()));
    }
    return &gKept.front();
}

// ---- Drawing on the port

// For screens with few colours: neighbouring pixels make up for colours that a pixel can't show.
bool HasFewColors() {
    return DGetDepth() <= 15;
}
void Dither(SolidImage* image) {
    const int32_t levels = DGetDepth() == 15 ? 32 : 6, step = 255 / (levels - 1);
    std::vector<std::array<int32_t, 3>> errors(size_t(image->width) + 2);  // errors to carry over to the next row
    for (int32_t v = 0; v < image->height; v++) {
        std::array<int32_t, 3> carried = errors[1];
        for (int32_t h = 0; h < image->width; h++) {
            uint8_t* const pixel = image->At(h, v);
            const size_t at = size_t(h);
            for (size_t c = 0; c < 3; c++) {
                const int32_t wanted = pixel[c],
                              shown = std::clamp(wanted - carried[c] + step / 2, 0, 255) / step * step,
                              off = shown - wanted;
                pixel[c] = uint8_t(shown);
                carried[c] = (7 * off >> 4) + errors[at + 2][c];
                errors[at][c] += 3 * off >> 4;
                errors[at + 1][c] += 5 * off >> 4;
                errors[at + 2][c] += off >> 4;
            }
        }
    }
}

// Shades what the port shows already, with the shades of a gray body.
void Emboss(const Rect& r, const SolidImage& image) {
    SolidImage ground(0, 0, image.width, image.height);
    if (IMesaBuffer(&r, ground.pixels.data(), kReadBuffer, image.width * 4, nullptr)) return;
    SolidImage shaded = ground;
    for (size_t i = 0; i < ground.pixels.size(); i += 4) {
        if (!image.pixels[i + 3]) continue;
        for (size_t c = i; c < i + 3; c++) {
            const int32_t shade = image.pixels[c] - kFlatGray;
            if (std::abs(shade) > 1) shaded.pixels[c] = uint8_t(std::clamp(ground.pixels[c] + shade, 0, 255));
        }
    }
    if (HasFewColors()) {
        Dither(&shaded);
        for (size_t i = 0; i < ground.pixels.size(); i += 4)  // pixels beside the body stay as they are
            if (!image.pixels[i + 3]) std::copy_n(&ground.pixels[i], 3, &shaded.pixels[i]);
    }
    IMesaBuffer(&r, shaded.pixels.data(), kWriteBuffer, image.width * 4, nullptr);
}

void DrawPart(const Control& control, const Rect& r) {
    const Rect& whole = control.request.controlRect;
    const int32_t left = r.left - whole.left, bottom = whole.bottom - r.bottom, width = RectWidth(&r),
                  height = RectHeight(&r);
    Kept* const kept = KeptImage(control, left, bottom, width, height);
    SolidImage made = kept ? SolidImage(0, 0, 0, 0) : ImageOf(control, left, bottom, width, height);
    if (control.request.mode == kRenderEmboss) return Emboss(r, kept ? kept->image : made);
    const bool hasFewColors = HasFewColors();
    if (hasFewColors && kept) made = kept->image;
    if (hasFewColors) Dither(&made);
    const SolidImage& image = kept && !hasFewColors ? kept->image : made;
    const bool blended = control.request.alpha < 255 || control.request.flags & kBlended;
    const int32_t operation = blended ? kWriteBlended : control.HasHoles() ? kWriteMasked : kWriteBuffer;
    IMesaBuffer(&r, const_cast<uint8_t*>(image.pixels.data()), operation, width * 4,
                kept && !blended ? &kept->record : nullptr);
}
void DrawTiles(const Control& control, const Rect& r) {
    for (int32_t top = r.top; top < r.bottom; top += kMostTile) {
        for (int32_t left = r.left; left < r.right; left += kMostTile) {
            DrawPart(control, {int16_t(top), int16_t(left), int16_t(std::min<int32_t>(top + kMostTile, r.bottom)),
                               int16_t(std::min<int32_t>(left + kMostTile, r.right))});
        }
    }
}

// Draws a control that is stretched in both directions: its inside, which has one colour, is painted, and its frame
// drawn in four strips.
bool DrawFrame(const Control& control, const Rect& r) {
    const Rect& whole = control.request.controlRect;
    const int32_t h = control.across.size / 2 + 1, v = control.up.size / 2 + 1;
    const bool stretches = control.request.flags & kRenderTray && !(control.request.flags & kRenderTiles);
    if (!stretches || gIsWireFrame || control.width <= 4 * h || control.height <= 4 * v) return false;
    const SolidImage middle = ImageOf(control, control.width / 2, control.height / 2, 1, 1);
    const uint8_t* const pixel = middle.pixels.data();
    const bool embossed = control.request.mode == kRenderEmboss;
    if (!embossed && pixel[3] && pixel[3] < 255) return false;
    const Rect inside = {int16_t(whole.top + v), int16_t(whole.left + h), int16_t(whole.bottom - v),
                         int16_t(whole.right - h)};
    Rect seen;
    if (!embossed && pixel[3] && DSectRect(&inside, &r, &seen)) {
        const PenScope pen;
        DSelectNormPen(uint32_t{pixel[0]} << 16 | uint32_t{pixel[1]} << 8 | pixel[2], 0xFFFFFF);
        DPaintRect(&seen);
    }
    const Rect strips[] = {{whole.top, whole.left, inside.top, whole.right},
                           {inside.bottom, whole.left, whole.bottom, whole.right},
                           {inside.top, whole.left, inside.bottom, inside.left},
                           {inside.top, inside.right, inside.bottom, whole.right}};
    for (const Rect& strip : strips)
        if (DSectRect(&strip, &r, &seen)) DrawTiles(control, seen);
    return true;
}

}  // namespace

double RMSetScaleFactor(double scale) {
    if (scale > 100) DbgMsg(kDWarnInternal) << "Controls are drawn very large: " << scale;
    return std::exchange(gScale, scale);
}

int32_t RMRenderControl(RenderRequest* request) {
    if (request->flags & kRenderIsTranslucent) return request->alpha < 255 || request->flags & kBlended;
    const SolidModel* const model = GetSolidModel(request->model);
    if (!model || DEmptyRect(&request->drawRect) || DEmptyRect(&request->controlRect)) return 0;
    const Control control(*model, *request);
    if (const Point* const hit = request->hitPoint) {
        if (!DPtInRect(PackPoint(*hit), &request->drawRect) || !DPtInRect(PackPoint(*hit), &request->controlRect))
            return 0;
        const SolidImage pixel =
            ImageOf(control, hit->h - request->controlRect.left, request->controlRect.bottom - 1 - hit->v, 1, 1);
        return !pixel.pixels[3] ? 0 : request->mode == kRenderShadow ? 2 : 1;
    }
    Rect seen;
    if (!DSectRect(&request->drawRect, &request->controlRect, &seen)) return 0;
    if (!DrawFrame(control, seen)) DrawTiles(control, seen);
    return 1;
}

void RMToggleWireFrame() {
    gIsWireFrame = !gIsWireFrame;
    RMFlushCache();
}
int32_t RMFlushCache() {
    ForgetSolidModels();
    int32_t bytes = 0;
    while (!gKept.empty()) {
        bytes += int32_t(gKept.front().image.pixels.size());
        Forget(gKept.begin());
    }
    return bytes;
}
