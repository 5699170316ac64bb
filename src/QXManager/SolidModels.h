// The bodies that controls are rendered from. They reach from -1 to 1 across and upwards; the viewer looks down on
// them.
#pragma once
#include <cstdint>
#include <vector>

struct SolidPatch {  // bicubic: rows of four points, which run counter-clockwise or to the right; rows go inwards or up
    float x[16], y[16], z[16];
};
struct SolidModel {
    std::vector<SolidPatch> patches;
    float detail;  // how finely it is divided, for its size
    // Those of a control that is stretched from a small one, of one that is repeated, and the gap between: in pixels,
    // across and upwards. kWhole: it has the control's size.
    static constexpr uint16_t kWhole = 0xFFFF;
    uint16_t tray[2], tile[2], gap[2];
    float shadowExtent[2];  // how far the view reaches right and down to show the shadow; -1: no further than else
    bool covers;            // its rectangle
};
const SolidModel* GetSolidModel(uint32_t number);  // null when there is no such model
