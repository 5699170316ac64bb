/*
 * Turns a body's patches and faces into lit pixels by software rasterising. RenderSolid chooses
 * how finely to divide curved patches and hands everything to one Drawing, which places and lights
 * each sampled point and then fills the triangles between them. Lighting is worked out at the
 * corners and blended linearly across a triangle. A depth buffer shared by the whole drawing lets
 * patches and faces come in any order. Pixels that no triangle reaches keep what the image held
 * before.
 */
#include "QXManager/SolidRenderer.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

struct V3 {
    float x, y, z;
    V3 operator+(V3 o) const { return {x + o.x, y + o.y, z + o.z}; }
    V3 operator*(float f) const { return {x * f, y * f, z * f}; }
    float Dot(V3 o) const { return x * o.x + y * o.y + z * o.z; }
    // A vector without length becomes the direction towards the viewer, which avoids a division by
    // zero and still gives a usable normal.
    V3 Normalised() const {
        const float length = std::sqrt(Dot(*this));
        return length > 0 ? *this * (1 / length) : V3{0, 0, 1};
    }
};
V3 Cross(V3 a, V3 b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

// The light comes from above the upper left corner. A flat face shows the material's own colour: the ambient colour
// makes up for what the light doesn't give (glyphs/RenderedGlyphs.cpp).
constexpr V3 kLight = {-0.40824829f, 0.40824829f, 0.81649658f};
// The direction half way between the light and the viewer.
constexpr V3 kHalf = {-0.21418614f, 0.21418614f, 0.95302061f};
constexpr float kShininess = 37.89f;

// Pixel h reaches from h to h + 1, so its centre is at h + 0.5. A greater z is nearer to the
// viewer.
struct Vertex {
    float h, v, z;  // h and v in the image
    V3 color;
};

// Keeps references to the view, the material and the image, so these must outlive it. The depth
// buffer starts at minus infinity, so that the first triangle at a pixel is always in front.
class Drawing {
public:
    Drawing(const SolidView& view, const SolidMaterial& material, bool hidesBacks, SolidImage* image)
        : m_view(view),
          m_hidesBacks(hidesBacks),
          m_material(material),
          m_image(*image),
          m_depth(size_t(image->width) * size_t(image->height), -std::numeric_limits<float>::infinity()) {}

    // Samples the patch in a grid and keeps just two rows of it at a time. With 4 steps there are
    // 25 samples and 32 triangles.
    void Patch(const SolidPatch& patch, int32_t steps) {
        std::vector<Vertex> row(size_t(steps) + 1), next(row.size());
        for (int32_t j = 0; j <= steps; j++) {
            for (int32_t i = 0; i <= steps; i++)
                next[size_t(i)] = At(patch, float(j) / float(steps), float(i) / float(steps));
            // The first row has none before it to be joined to. Both triangles of a cell run
            // clockwise for the viewer when the patch faces him, which the hiding of backs in
            // Triangle relies on.
            for (int32_t i = 0; j && i < steps; i++) {
                Triangle(row[size_t(i)], next[size_t(i)], row[size_t(i) + 1]);
                Triangle(row[size_t(i) + 1], next[size_t(i)], next[size_t(i) + 1]);
            }
            row.swap(next);
        }
    }
    // Here i and k count steps of the first two corner weights, and the third weight is what
    // remains. This gives steps * steps triangles: 4 for 2 steps.
    void TrianglePatch(const SolidPatch& patch, int32_t steps) {
        const auto at = [&](int32_t i, int32_t k) {
            return AtTriangle(patch, float(i) / float(steps), float(k) / float(steps));
        };
        for (int32_t i = 1; i <= steps; i++) {
            for (int32_t k = steps + 1 - i; k > 0; k--) {
                Triangle(at(i - 1, k), at(i, k - 1), at(i - 1, k - 1));
                // The triangle that fills the gap between two neighbours needs a point at k - 2,
                // which doesn't exist in the last place of a strip.
                if (k > 1) Triangle(at(i - 1, k - 1), at(i, k - 1), at(i, k - 2));
            }
        }
    }
    // Needs a normal for each point, and faces whose indices are below the number of points.
    void Faces(const SolidModel& model) {
        std::vector<Vertex> corners;
        for (size_t i = 0; i < model.points.size(); i++) {
            const SolidPoint &p = model.points[i], &n = model.normals[i];
            corners.push_back(Placed({p.x, p.y, p.z}, {n.x, n.y, n.z}));
        }
        for (const auto [a, b, c] : model.faces) Triangle(corners[a], corners[b], corners[c]);
    }

private:
    // Cubic Bernstein weights and their derivatives. The slopes lack the common factor 3, which
    // doesn't matter because normals are brought to length 1 later. At t = 0.5 the values are
    // 0.125, 0.375, 0.375, 0.125 and the slopes -0.25, -0.25, 0.25, 0.25.
    static void Weights(float t, float* value, float* slope) {
        const float u = 1 - t;
        const float values[] = {u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t};
        const float slopes[] = {-u * u, u * u - 2 * u * t, 2 * u * t - t * t, t * t};
        std::copy_n(values, 4, value);
        std::copy_n(slopes, 4, slope);
    }
    struct Surface {
        V3 place, inwards, around;
    };
    static Surface SurfaceAt(const SolidPatch& patch, float s, float t) {
        float up[4], upSlope[4], along[4], alongSlope[4];
        Weights(s, up, upSlope);
        Weights(t, along, alongSlope);
        Surface surface = {};
        for (size_t i = 0; i < 16; i++) {
            const V3 p = {patch.x[i], patch.y[i], patch.z[i]};
            surface.place = surface.place + p * (up[i / 4] * along[i % 4]);
            surface.inwards = surface.inwards + p * (upSlope[i / 4] * along[i % 4]);
            surface.around = surface.around + p * (up[i / 4] * alongSlope[i % 4]);
        }
        return surface;
    }
    Vertex At(const SolidPatch& patch, float s, float t) const {
        const Surface surface = SurfaceAt(patch, s, t);
        V3 normal = Cross(surface.around, surface.inwards);
        if (normal.Dot(normal) < 1e-9f) {  // a row has shrunk to a point here: takes a normal from beside it
            // Steps towards the middle of the patch, so that s stays between 0 and 1.
            const Surface beside = SurfaceAt(patch, s > 0.5f ? s - 0.05f : s + 0.05f, t);
            normal = Cross(beside.around, beside.inwards);
        }
        return Placed(surface.place, normal);
    }
    // Finds a point of a triangular patch: from level to level, neighbouring points are blended into fewer ones.
    Vertex AtTriangle(const SolidPatch& patch, float u, float v) const {
        // De Casteljau's scheme for a quartic triangle. The point i in a row has its two
        // neighbours in the next row at i + row + 1 and i + row + 2: for point 1 these are 3 and
        // 4. Blending in place works because the points read from the next row haven't been
        // overwritten yet.
        V3 points[15];
        for (size_t i = 0; i < std::size(points); i++) points[i] = {patch.x[i], patch.y[i], patch.z[i]};
        V3 normal = {0, 0, 1};
        for (size_t rows = 4; rows > 0; rows--) {
            // The last three points span the tangent plane. This must come before the final blend,
            // which overwrites the first of them.
            if (rows == 1) normal = Cross(points[0] + points[2] * -1, points[1] + points[2] * -1);
            for (size_t row = 0, i = 0; row < rows; row++)
                for (size_t column = 0; column <= row; column++, i++)
                    points[i] = points[i] * u + points[i + row + 1] * v + points[i + row + 2] * (1 - u - v);
        }
        return Placed(points[0], normal);
    }
    Vertex Placed(V3 place, V3 normal) const {
        normal = normal.Normalised();
        // An open body shows both sides, so a normal that points away is turned round to light the
        // back like a front.
        if (normal.z < 0 && !m_hidesBacks) normal = normal * -1;
        // The normal turns with the body before it is lit, so the light stays where it is. Depth
        // isn't affected.
        if (const float* m = m_view.transform) {
            place = {m[0] * place.x + m[4] * place.y, m[1] * place.x + m[5] * place.y, place.z};
            normal = {m[0] * normal.x + m[4] * normal.y, m[1] * normal.x + m[5] * normal.y, normal.z};
        }
        // The light's slope is -0.5 across and 0.5 up, so a point at height 0.2 moves 0.1 to the
        // right and 0.1 down.
        if (m_view.flattened)
            place = {place.x - place.z * kLight.x / kLight.z, place.y - place.z * kLight.y / kLight.z, 0};
        // The scale comes from the whole view, and the image's own place is subtracted afterwards,
        // so parts rendered separately fit together. In a view from -1 to 1 that is 100 pixels
        // wide, x = 0 lands at 50, or at 30 in an image whose left is 20.
        return {(place.x - m_view.left) / (m_view.right - m_view.left) * float(m_view.width) - float(m_image.left),
                (place.y - m_view.bottom) / (m_view.top - m_view.bottom) * float(m_view.height) - float(m_image.bottom),
                place.z, Lit(normal)};
    }
    // The sums may leave the range of a byte; Byte limits them when a pixel is painted. There is
    // no highlight where the light doesn't reach.
    V3 Lit(V3 normal) const {
        const float diffuse = std::max(0.f, normal.Dot(kLight)), shine = std::max(0.f, normal.Dot(kHalf));
        const float specular =
            diffuse > 0 ? std::pow(shine, m_material.shininess > 0 ? m_material.shininess : kShininess) : 0;
        const auto channel = [&](int i) {
            return m_material.ambient[i] + m_material.diffuse[i] * diffuse + m_material.specular[i] * specular;
        };
        return {channel(0), channel(1), channel(2)};
    }

    void Triangle(const Vertex& a, const Vertex& b, const Vertex& c) {
        const float area = (b.h - a.h) * (c.v - a.v) - (c.h - a.h) * (b.v - a.v);
        // The area is doubled and signed: negative for clockwise corners, which are fronts.
        // Slivers are dropped because the shares below are divided by it; the negated comparison
        // drops NaN too.
        if (!(std::abs(area) > 1e-6f) || (m_hidesBacks && area > 0)) return;
        if (m_view.edgesOnly) {
            Edge(a, b);
            Edge(b, c);
            Edge(c, a);
            return;
        }
        const auto [lowest, highest] = std::minmax({a.v, b.v, c.v});
        const int32_t width = m_image.width, height = m_image.height;
        // Takes the rows whose centres lie within the triangle: from 2.3 to 4.6 these are rows 2
        // to 4. Limiting before the conversion keeps far-off values within the range of an
        // integer, and a triangle beyond the image gets an empty range.
        const int32_t first = int32_t(std::clamp(std::ceil(lowest - 0.5f), 0.f, float(height)));
        const int32_t last = int32_t(std::clamp(std::floor(highest - 0.5f), -1.f, float(height - 1)));
        // The share of each corner in a pixel: its value at the left edge of a row, and what a step to the right adds.
        const float stepB = (c.v - a.v) / area, stepC = -(b.v - a.v) / area, stepA = -stepB - stepC;
        const float stepZ = a.z * stepA + b.z * stepB + c.z * stepC;
        const V3 stepColor = a.color * stepA + b.color * stepB + c.color * stepC;
        for (int32_t v = first; v <= last; v++) {
            const float x = 0.5f - a.h, y = float(v) + 0.5f - a.v;
            const float wb = (x * (c.v - a.v) - (c.h - a.h) * y) / area,
                        wc = ((b.h - a.h) * y - x * (b.v - a.v)) / area;
            // Each share changes evenly along the row, so its zero gives one end of the span. A
            // share of -0.5 that grows by 0.1 per pixel moves the start to just below 5.
            float from = 0, to = float(width - 1);
            for (const auto& [share, step] : {std::pair{1 - wb - wc, stepA}, {wb, stepB}, {wc, stepC}}) {
                constexpr float kOnEdge = 1e-4f;  // a little more than the triangle, so that neighbours leave no gap
                if (step > 0)
                    from = std::max(from, (-kOnEdge - share) / step);
                else if (step < 0)
                    to = std::min(to, (-kOnEdge - share) / step);
                else if (share < -kOnEdge)
                    to = -1;
            }
            // Compared as floats first: once this holds, both ends lie within the row and can be
            // converted.
            if (!(from <= to)) continue;
            const int32_t left = int32_t(std::ceil(from)), right = int32_t(std::floor(to));
            if (left > right) continue;
            const float shareB = wb + stepB * float(left), shareC = wc + stepC * float(left),
                        shareA = 1 - shareB - shareC;
            float z = a.z * shareA + b.z * shareB + c.z * shareC;
            V3 color = a.color * shareA + b.color * shareB + c.color * shareC;
            float* depth = &m_depth[size_t(v) * size_t(width) + size_t(left)];
            uint8_t* pixel = m_image.At(left, v);
            for (int32_t h = left; h <= right; h++, depth++, pixel += 4, z += stepZ, color = color + stepColor) {
                // At equal depth the earlier triangle stays. This also settles the slight overlap
                // of neighbours, and a flattened body, where all depths are 0.
                if (z <= *depth) continue;
                *depth = z;
                Paint(pixel, color);
            }
        }
    }
    // Takes about one step per pixel along the longer direction, and at least one, so that the
    // division works for a point. Edges ignore depth: later ones paint over earlier ones.
    void Edge(const Vertex& a, const Vertex& b) {
        constexpr float kLongest = 32767;
        const float across = b.h - a.h, up = b.v - a.v;
        const float steps = std::ceil(std::clamp(std::max(std::abs(across), std::abs(up)), 1.f, kLongest));
        for (float i = 0; i <= steps; i++) {
            const float part = i / steps, h = a.h + across * part, v = a.v + up * part;
            // Tested before the conversion, which would turn -0.5 into pixel 0.
            if (h >= 0 && v >= 0 && h < float(m_image.width) && v < float(m_image.height))
                Paint(m_image.At(int32_t(h), int32_t(v)), a.color * (1 - part) + b.color * part);
        }
    }
    void Paint(uint8_t* pixel, V3 color) const {
        pixel[0] = Byte(color.x);
        pixel[1] = Byte(color.y);
        pixel[2] = Byte(color.z);
        pixel[3] = m_material.alpha;
    }
    static uint8_t Byte(float value) { return value <= 0 ? 0 : value >= 254.5f ? 255 : uint8_t(value + 0.5f); }

    const SolidView& m_view;
    const bool m_hidesBacks;
    const SolidMaterial& m_material;
    SolidImage& m_image;
    std::vector<float> m_depth;
};

}  // namespace

void RenderSolid(const SolidModel& model, const SolidView& view, const SolidMaterial& material, SolidImage* image) {
    if (image->width < 1 || image->height < 1) return;
    // Measures the view and not the image, so that all parts of a view are divided alike.
    const float size = float(std::min(std::max(view.width, view.height), 2000));
    // The gap between a curve and its chords shrinks with the square of the number of steps, so a
    // square root is enough. A size of 400 with detail 1 gives 20 steps.
    const auto steps = int32_t(std::sqrt(size * model.detail) + 0.5f);
    Drawing drawing(view, material, model.isClosed, image);
    for (const SolidPatch& patch : model.patches) {
        if (patch.isTriangle)
            drawing.TrianglePatch(patch, std::clamp(steps, 2, 40));
        else
            drawing.Patch(patch, std::clamp(steps, 2, 40));
    }
    drawing.Faces(model);
}
