// What the connector pane of a VI looks like: its icon, with a wire from each terminal to its name, inputs on the left.
// For the UI thread.
#pragma once
#include <string>
#include <vector>

#include "heapobjs/ConnectorPane.h"
#include "help/Wires.h"
#include "tdcore/TDImpPtr.h"

struct PictureTerminal {
    int32_t index = 0;  // in the VI's type
    bool isOutput = false;
    bool isHidden = false;    // optional, while such ones don't show: a short wire without a name
    uint32_t importance = 0;  // 0 required, 1 recommended, 2 optional
    Rect cell = {};           // in the icon
    Point point = {};         // its middle
    Point exit = {};          // where the wire leaves the icon
    std::string name;
    TDImpPtr type;
    WireRoute route;
    int32_t number = 0;  // in place of a name for which there is no room
    Rect label = {};     // in the picture, as is the icon
};
struct ConnectorPicture {
    int32_t image = 0;  // the caller's
    Point icon = {};    // its corner in the picture
    std::vector<PictureTerminal> terminals;
};
struct ConnectorPictureOptions {
    bool hidesOptional = false;
    int32_t mostWidth = -1;  // -1: as wide as it gets
};

// Those that are used, in the order of the VI's type.
std::vector<PictureTerminal> GetVICnxRecords(const VirtualInstrument& vi, bool hidesOptional);
// kErrNoMemory: there is none.
MgErr CreateVIContextHelpImage(VirtualInstrument& vi, const ConnectorPictureOptions& options,
                               ConnectorPicture* picture);
