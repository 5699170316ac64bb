/*
 * Supplies models of the solid parts of controls by number. GetSolidModel reads the number's file
 * from the models folder or, if that fails, calls the shape function from the same row of kRows,
 * then adds the settings of that row in either case. The shapes are patches of 16 control points,
 * made by turning a profile around a middle or by running it along the edges of a polygon. Models
 * are kept in gModels, so a pointer stays good until ForgetSolidModels is called.
 */
#include "QXManager/SolidModels.h"

#include <fstream>
#include <iterator>
#include <memory>
#include <string>

#include "QXManager/ModelFiles.h"
#include "mgcore/PathRef.h"
#include "qxrt/Files.h"

namespace {

// Serves both as a place in the plane and as a point of a profile, with the distance inwards or
// outwards and the height.
struct P2 {
    float a, b;
};
using Curve = std::vector<P2>;  // cubic pieces: the first has four points, each further one adds three
using Patches = std::vector<SolidPatch>;
constexpr float kArc = 0.5522847f;  // the distance of control points that makes a quarter of a circle

// Control points at the thirds make the cubic run straight and evenly.
Curve Line(P2 from, P2 to) {
    const auto at = [&](float t) { return P2{from.a + (to.a - from.a) * t, from.b + (to.b - from.b) * t}; };
    return {from, at(1 / 3.f), at(2 / 3.f), to};
}
Curve Then(Curve curve, const Curve& more) {
    // The first point of the second curve is dropped, since it must equal the last of the first:
    // two curves of 4 points give 7.
    curve.insert(curve.end(), more.begin() + 1, more.end());
    return curve;
}
// A curve from an outer edge at the bottom up and in, like a quarter of an ellipse.
Curve Rounded(P2 from, P2 to) {
    // The second point lies straight above the start and the third level with the end, so the
    // curve leaves upright and arrives level.
    return {from, {from.a, from.b + (to.b - from.b) * kArc}, {to.a + (from.a - to.a) * (1 - kArc), to.b}, to};
}

// Turns a profile around the middle: a is the distance from the middle, b the height.
void AddTurned(Patches* out, const Curve& profile, P2 middle = {0, 0}, P2 scale = {1, 1}) {
    constexpr P2 quarter[] = {{1, 0}, {1, kArc}, {kArc, 1}, {0, 1}};
    constexpr P2 turns[] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
    // Neighbouring pieces share a point, hence steps of 3: a profile of 7 points has pieces at 0
    // and 3.
    for (size_t piece = 0; piece + 3 < profile.size(); piece += 3) {
        for (const P2 turn : turns) {
            SolidPatch& patch = out->emplace_back();
            for (size_t i = 0; i < 16; i++) {
                // Rows of a patch follow the profile, and columns the quarter of a circle.
                const P2 &p = profile[piece + i / 4], &q = quarter[i % 4];
                // Turns the quarter by the direction in turn: (1, 0) with the turn (0, 1) comes to
                // (0, 1). Where the profile reaches distance 0, the four points of a row fall
                // together in the middle.
                patch.x[i] = middle.a + scale.a * p.a * (q.a * turn.a - q.b * turn.b);
                patch.y[i] = middle.b + scale.b * p.a * (q.a * turn.b + q.b * turn.a);
                patch.z[i] = p.b;
            }
        }
    }
}

// Draws a profile along the edges of a polygon, whose corners run counter-clockwise: a is the way from the edge to the
// middle, b the height. The area left within is flat.
void AddEdged(Patches* out, const std::vector<P2>& corners, const Curve& profile, P2 middle = {0, 0}) {
    // At 0 this is the corner itself, at 1 the middle. A profile thus moves every corner by the
    // same share of its way, not by the same distance.
    const auto in = [&](P2 corner, float way) {
        return P2{corner.a + (middle.a - corner.a) * way, corner.b + (middle.b - corner.b) * way};
    };
    const auto add = [&](P2 from, P2 to, const P2* piece) {
        SolidPatch& patch = out->emplace_back();
        for (size_t i = 0; i < 16; i++) {
            const P2 a = in(from, piece[i / 4].a), b = in(to, piece[i / 4].a);
            const float t = static_cast<float>(i % 4) / 3;
            patch.x[i] = a.a + (b.a - a.a) * t;
            patch.y[i] = a.b + (b.b - a.b) * t;
            patch.z[i] = piece[i / 4].b;
        }
    };
    // Goes on level from the end of the profile to the middle, where the pieces of all edges meet.
    const Curve top = Line(profile.back(), {1, profile.back().b});
    for (size_t i = 0; i < corners.size(); i++) {
        // The last corner connects to the first again.
        const P2 from = corners[i], to = corners[(i + 1) % corners.size()];
        for (size_t piece = 0; piece + 3 < profile.size(); piece += 3) add(from, to, &profile[piece]);
        // A profile that reaches the middle leaves no area to fill. A square with a one-piece
        // profile that ends earlier gets 4 edges and 4 top pieces, 8 patches.
        if (profile.back().a < 1) add(from, to, top.data());
    }
}
const std::vector<P2> kSquare = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};

// ---- The shapes

void Dome(Patches* out) {
    AddTurned(out, Rounded({1, 0}, {0, 0.9f}));
}
void Disc(Patches* out) {
    // Two pieces: the rounded rim, then a gentle rise to the middle, given by its own four points.
    // The first of these repeats the end of the rim, as Then requires.
    AddTurned(out, Then(Rounded({1, 0}, {0.86f, 0.3f}), {{0.86f, 0.3f}, {0.6f, 0.34f}, {0.3f, 0.36f}, {0, 0.36f}}));
}
void Dish(Patches* out) {
    // Heights below 0 sink the surface beneath the plane of its surroundings.
    AddTurned(out, Then(Line({1, 0}, {0.88f, -0.04f}), Line({0.88f, -0.04f}, {0, -0.04f})));
}
void HollowDisc(Patches* out) {
    AddTurned(out, Then(Rounded({1, 0}, {0.9f, 0.2f}), {{0.9f, 0.2f}, {0.6f, 0.1f}, {0.3f, 0.02f}, {0, 0.02f}}));
}
void Plate(Patches* out) {
    AddEdged(out, kSquare, Rounded({0, 0}, {0.3f, 0.3f}));
}
// A plate that is open at the bottom, where its page begins.
void Tab(Patches* out) {
    constexpr float kEdge = 0.3f;
    const Curve profile = Rounded({0, 0}, {kEdge, kEdge});
    const auto add = [out](auto pointAt) {  // pointAt takes the row, and the way along it
        SolidPatch& patch = out->emplace_back();
        for (size_t i = 0; i < 16; i++) pointAt(i / 4, float(i % 4) / 3, &patch.x[i], &patch.y[i], &patch.z[i]);
    };
    for (const float side : {-1.f, 1.f}) {
        add([&](size_t row, float t, float* x, float* y, float* z) {
            // The right side runs up, the top edge from right to left and the left side down, the
            // counter-clockwise order of AddEdged. Without the swap the left patch would face the
            // other way. At the bottom both sides keep their full profile down to -1, which leaves
            // that end open.
            const float up = side < 0 ? 1 - t : t;
            *x = side * (1 - profile[row].a);
            *y = -1 + up * (2 - profile[row].a);
            *z = profile[row].b;
        });
    }
    add([&](size_t row, float t, float* x, float* y, float* z) {
        *x = (1 - profile[row].a) * (1 - 2 * t);
        *y = 1 - profile[row].a;
        *z = profile[row].b;
    });
    // The flat face, from 1 - kEdge at the top down to the open end: 0.7 - 1.7 = -1.
    add([&](size_t row, float t, float* x, float* y, float* z) {
        *x = (1 - kEdge) * (1 - 2 * t);
        *y = 1 - kEdge - float(row) / 3 * (2 - kEdge);
        *z = kEdge;
    });
}
// The lower end of a slide's bar: open at the top.
void BarEnd(Patches* out) {
    Tab(out);
    // Goes over all patches in the list, so it must have been empty before. Changing both signs is
    // half a turn, which keeps the patches facing outwards; changing one would mirror them.
    for (SolidPatch& patch : *out) {
        for (float& x : patch.x) x = -x;
        for (float& y : patch.y) y = -y;
    }
}
void FlatPlate(Patches* out) {
    AddEdged(out, kSquare, Line({0, 0}, {0.12f, 0.04f}));
}
void Well(Patches* out) {
    AddEdged(out, kSquare, Line({0, 0}, {0.3f, -0.1f}));
}
void FlatWell(Patches* out) {
    AddEdged(out, kSquare, Line({0, 0}, {0.1f, -0.03f}));
}
void Arrow(Patches* out) {
    // The middle is the centroid of the corners, whose height is (-1 - 1 + 1) / 3.
    AddEdged(out, {{-1, -1}, {1, -1}, {0, 1}}, Line({0, 0}, {0.35f, 0.1f}), {0, -0.33f});
}
void Pointer(Patches* out) {
    // The corner at (-1, 0) is the tip, so the shape points to the left. The middle is moved to
    // the right, into the broad part.
    AddEdged(out, {{-1, 0}, {-0.2f, -1}, {1, -1}, {1, 1}, {-0.2f, 1}}, Rounded({0, 0}, {0.4f, 0.35f}), {0.2f, 0});
}
// A half cylinder that stands upright.
void Column(Patches* out) {
    for (const float side : {-1.f, 1.f}) {
        SolidPatch& patch = out->emplace_back();
        const Curve arc = {{1, 0}, {1, kArc}, {kArc, 1}, {0, 1}};
        for (size_t i = 0; i < 16; i++) {
            // The left half takes the arc from its outer edge to the top and the right half from
            // the top outwards, so the columns of both run from left to right and face the same
            // way.
            const P2 p = arc[side < 0 ? i % 4 : 3 - i % 4];
            patch.x[i] = side * p.a;
            // The rows lie at even steps from -1 to 1.
            patch.y[i] = static_cast<float>(i / 4) * 2 / 3 - 1;
            patch.z[i] = p.b * 0.8f;
        }
    }
}
// A rocker that is pressed at the left or at the right.
void Rocker(Patches* out, float pressed) {
    AddEdged(out, kSquare, Line({0, 0}, {0.12f, 0.04f}));
    for (const float side : {-1.f, 1.f}) {
        SolidPatch& patch = out->emplace_back();
        for (size_t i = 0; i < 16; i++) {
            const float t = static_cast<float>(i % 4) / 3, across = side < 0 ? t - 1 : t;
            // Stays within the flat part of the plate, which begins at 0.88.
            patch.x[i] = across * 0.84f;
            patch.y[i] = (static_cast<float>(i / 4) * 2 / 3 - 1) * 0.84f;
            // Both halves meet at height 0.3. The pressed side falls to 0 at its outer end, and
            // the other rises to 0.42.
            patch.z[i] = 0.3f + (side == pressed ? -0.3f : 0.12f) * std::abs(across);
        }
    }
}
void RockerLeft(Patches* out) {
    Rocker(out, -1);
}
void RockerRight(Patches* out) {
    Rocker(out, 1);
}
void Lever(Patches* out) {
    // A flat foot at the lower end, then a tall knob above it. The knob starts at height 0.2 and
    // reaches 1, and its outline overlaps the foot.
    AddTurned(out, Rounded({1, 0}, {0, 0.25f}), {0, -0.55f}, {0.9f, 0.42f});
    AddTurned(out, Rounded({1, 0.2f}, {0, 1}), {0, 0.2f}, {0.62f, 0.78f});
}
void BowValve(Patches* out) {
    AddEdged(out, {{-1, -1}, {0, 0}, {-1, 1}}, Line({0, 0}, {0.5f, 0.2f}), {-0.66f, 0});
    AddEdged(out, {{1, 1}, {0, 0}, {1, -1}}, Line({0, 0}, {0.5f, 0.2f}), {0.66f, 0});
    // Covers the point where the two triangles touch, and rises above their height of 0.2.
    AddTurned(out, Rounded({0.42f, 0}, {0, 0.5f}));
}
void PlateValve(Patches* out) {
    Plate(out);
    // Starts at height 0.2, below the plate's top of 0.3, so that no gap shows between them.
    AddTurned(out, Rounded({0.6f, 0.2f}, {0, 0.7f}));
}

constexpr uint16_t W = SolidModel::kWhole;
// What the files don't tell about a model, and the function that builds a substitute for it.
struct Row {
    void (*make)(Patches*);
    bool covers;
    float detail;
    uint16_t trayX, trayY;
    float shadowX = -1, shadowY = -1;
    uint16_t tileY = 0, gapY = 0;
};
// The position in this table is the model's number, and kFiles goes by the same positions. A new
// row needs a file name at the same place and a new count in the check below.
constexpr Row kRows[] = {
    /*  0 */ {Dome, false, 0.9f, 0, 0},
    {Disc, false, 0.7f, 0, 0},
    {Dish, false, 0.7f, 0, 0},
    {Dome, false, 0.7f, 0, 0},
    {Disc, false, 0.9f, 0, 0, 1.2f, 1.5f},
    /*  5 */ {Dish, false, 0.7f, 0, 0},
    {RockerLeft, false, 0.7f, 0, 0},
    {Well, false, 0.4f, 11, 11},
    {Plate, true, 0.4f, 9, 9},
    {Arrow, false, 1, 0, 0},
    /* 10 */ {Lever, false, 0.6f, 0, 0, 3, 1.5f},
    {Disc, false, 0.5f, 0, 0},
    {Column, true, 0.9f, W, 3},
    {Column, true, 0.7f, W, 3, -1, -1, 10, 1},
    {Dome, false, 0.7f, 16, 8},
    /* 15 */ {FlatPlate, false, 0.7f, 0, 0},
    {Dish, false, 0.7f, 0, 0},
    {Disc, false, 0.7f, 0, 0},
    {Dish, false, 0.7f, 0, 0},
    {RockerLeft, false, 0.7f, 0, 0, 1.44f, 1.5f},
    /* 20 */ {RockerRight, false, 0.7f, 0, 0, 1.2f, 1.5f},
    {Plate, false, 0.7f, 0, 0},
    {Well, false, 0.7f, 0, 0},
    {HollowDisc, false, 0.7f, 0, 0},
    {Plate, true, 0.7f, 0, 0},
    /* 25 */ {Well, false, 0.7f, 14, 14},
    {BarEnd, false, 0.7f, 10, W},
    {Column, true, 0.7f, 3, 3},
    {FlatPlate, true, 0.7f, 101, W},
    {Plate, true, 0.4f, 27, 5},
    /* 30 */ {Well, true, 0.4f, 13, 5},
    {Pointer, false, 0.7f, 0, 0},
    {Column, true, 0.7f, 8, W},
    {FlatPlate, true, 0.7f, 42, W},
    {FlatWell, true, 0.7f, 42, W},
    /* 35 */ {Arrow, false, 0.7f, 0, 0},
    {Well, true, 0.7f, 9, W},
    {FlatWell, true, 0.7f, 0, 0},
    {Tab, false, 0.4f, 9, 9},
    {Well, false, 0.7f, 11, 11},
    /* 40 */ {Lever, false, 0.8f, 0, 0, 3.8f, 3.8f},
    {Plate, true, 0.4f, 5, 27},
    {Column, false, 0.9f, 0, 0},
    {BowValve, false, 0.7f, 0, 0},
    {PlateValve, false, 0.7f, 0, 0},
};
static_assert(std::size(kRows) == 45);
constexpr const char* kFiles[] = {
    "knob_h.ptc",  "knob_t.ptc",     "knob_d.ptc",   "pb_l.ptc",     "pb_h.ptc",      "pb_d.ptc",      "rocker.ptc",
    "frame_i.ptc", "frame_o.ptc",    "inc.ptc",      "toggle_s.ptc", "toggle_b.ptc",  "tank.ptc",      "therm_h.ptc",
    "therm_e.ptc", "meter_f.ptc",    "meter_g.ptc",  "meter_h.ptc",  "gauge_f.ptc",   "rockerl.ptc",   "rockerr.ptc",
    "slidet.ptc",  "slided.3ds",     "slideh.3ds",   "squreled.3ds", "slider_d.ptc",  "slider_b.3ds",  "slider_f.3ds",
    "tb_h.ptc",    "frame_o.ptc",    "frame_i.ptc",  "slider_t.ptc", "pro_bar.ptc",   "box_inc.ptc",   "box_incp.ptc",
    "arrow.ptc",   "pro_bar_in.ptc", "tb_h_in.ptc",  "tab.ptc",      "boxshadow.3ds", "toggle_su.ptc", "frame_o.ptc",
    "attank.ptc",  "bowvalve.ptc",   "rectvalve.ptc"};
static_assert(std::size(kFiles) == std::size(kRows));

// Reads a model from the folder. Instead of a file with the bytes of patches, the folder may have one with their text.
bool ReadModelFile(uint32_t number, SolidModel* model) {
    constexpr uint32_t kPressedButton = 4;
    constexpr float kLift = 0.5f;
    const std::string name = kFiles[number];
    // False when the folder can't be found, or when the file is missing or empty: a stream that
    // didn't open yields no bytes.
    const auto read = [](const std::string& file, std::string* bytes) {
        PathRef path;
        if (FResDir(&path)) return false;
        std::ifstream stream(path.Append("models").Append(file).ToString(PathRefFormatUnix()), std::ios::binary);
        bytes->assign(std::istreambuf_iterator<char>(stream), {});
        return !bytes->empty();
    };
    std::string bytes;
    // Holds for models from files. If reading fails, GetSolidModel resets this along with the
    // rest.
    model->isClosed = true;
    if (name.ends_with(".3ds")) return read(name, &bytes) && ReadMeshModel(bytes, model);
    const float lift = number == kPressedButton ? kLift : 0;
    // Once the file with bytes exists, its result counts, even a failure; the text is only tried
    // when there are no bytes.
    if (read(name, &bytes)) return ReadPatchModel(bytes, false, lift, model);
    // Keeps the dot: "knob_h.ptc" becomes "knob_h.pat".
    return read(name.substr(0, name.size() - 3) + "pat", &bytes) && ReadPatchModel(bytes, true, lift, model);
}

}  // namespace

static std::unique_ptr<SolidModel> gModels[std::size(kRows)];
// Pointers that GetSolidModel gave out before are invalid after this. The next request reads the
// files again.
void ForgetSolidModels() {
    for (std::unique_ptr<SolidModel>& model : gModels) model.reset();
}
const SolidModel* GetSolidModel(uint32_t number) {
    if (number >= std::size(kRows)) return nullptr;
    // A reference to the slot, so the model made below is stored right away. This holds for
    // substitutes too: a file that couldn't be read isn't tried again until the models are
    // forgotten.
    std::unique_ptr<SolidModel>& model = gModels[number];
    if (model) return model.get();
    const Row& row = kRows[number];
    model = std::make_unique<SolidModel>();
    // A failed read may have left something behind, so the model is emptied before the shape
    // function adds its patches.
    if (!ReadModelFile(number, model.get())) {
        *model = {};
        row.make(&model->patches);
    }
    model->detail = row.detail;
    model->tray[0] = row.trayX;
    model->tray[1] = row.trayY;
    // A row with a tile height of 10 and a gap of 1 gets tiles of the whole width, 10 high and 1
    // apart. A height of 0 leaves both sizes at 0.
    model->tile[0] = row.tileY ? W : uint16_t{0};
    model->tile[1] = row.tileY;
    model->gap[0] = 0;
    model->gap[1] = row.gapY;
    model->shadowExtent[0] = row.shadowX;
    model->shadowExtent[1] = row.shadowY;
    model->covers = row.covers;
    return model.get();
}
