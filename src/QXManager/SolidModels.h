// The bodies that controls are rendered from. They reach from -1 to 1 across and upwards; the viewer looks down on
// them. Those of the folder "models" beside the engine's own files take the place of the built-in ones.
#pragma once
#include <array>
#include <cstdint>
#include <vector>

struct SolidPoint {
    float x, y, z;
};
// Bicubic: rows of four points, which run counter-clockwise or to the right; rows go inwards or up. Or a triangle of
// rows of one to five points.
struct SolidPatch {
    float x[16], y[16], z[16];
    bool isTriangle = false;
};
using SolidFace = std::array<uint16_t, 3>;  // points, clockwise as seen from outside
struct SolidModel {
    std::vector<SolidPatch> patches;
    std::vector<SolidPoint> points, normals;  // of a body of faces
    std::vector<SolidFace> faces;
    float aspect = 1;       // its width, by its height
    bool isClosed = false;  // what shows its back is hidden
    float detail = 1;       // how finely it is divided, for its size
    // Those of a control that is stretched from a small one, of one that is repeated, and the gap between: in pixels,
    // across and upwards. kWhole: it has the control's size.
    static constexpr uint16_t kWhole = 0xFFFF;
    uint16_t tray[2] = {}, tile[2] = {}, gap[2] = {};
    float shadowExtent[2] = {};  // how far the view reaches right and down to show the shadow; -1: no further than else
    bool covers = false;         // its rectangle
};
const SolidModel* GetSolidModel(uint32_t number);  // null when there is no such model
void ForgetSolidModels();                          // they are made anew when somebody needs them
