// The bodies from which controls are rendered. They reach from -1 to 1 across and upwards; the viewer looks down on
// them. Models in the folder "models" beside the engine's own files take the place of the built-in ones.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

struct SolidPoint {
    float x, y, z;
};
// A bicubic patch: rows of four points, which run counter-clockwise or to the right; rows go inwards or up. Or a
// triangle: rows of one to five points.
struct SolidPatch {
    float x[16], y[16], z[16];
    bool isTriangle = false;
};
using SolidFace = std::array<uint16_t, 3>;  // three points, clockwise as seen from outside
struct SolidModel {
    std::vector<SolidPatch> patches;
    std::vector<SolidPoint> points, normals;  // for a body of faces
    std::vector<SolidFace> faces;
    float aspect = 1;       // width divided by height
    bool isClosed = false;  // faces that turn away from the viewer are hidden
    float detail = 1;       // how finely it is divided, in proportion to its size
    // Sizes in pixels, across and upwards: of the small control that is stretched, of the one that is repeated, and of
    // the gap between repetitions. kWhole: the size of the control.
    static constexpr uint16_t kWhole = 0xFFFF;
    uint16_t tray[2] = {}, tile[2] = {}, gap[2] = {};
    float shadowExtent[2] = {};  // how far the view reaches right and down to show the shadow; -1: as far as usual
    bool covers = false;         // whether it fills its whole rectangle
};
const SolidModel* GetSolidModel(uint32_t number);  // null when there is no such model
void ForgetSolidModels();                          // models are made anew when somebody needs them
