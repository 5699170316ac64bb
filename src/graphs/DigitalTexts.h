// The values of digital lines and buses as text, in the format that a plot has for them.
#pragma once
#include <string>
#include <vector>

#include "data/DigitalText.h"
#include "graphs/GraphData.h"
#include "qxrt/Strings.h"

class GraphTypeObject;
class StdGraph;

struct DigitalFormat {
    enum Code : int32_t { kNone = 0, kBinary = 1, kOctal = 2, kHex = 3, kDecimal = 4, kUnsigned = 5, kFixedPoint = 6 };
    int32_t code = kNone;  // of a plot's mBits
    DigitalFixedPoint fixedPoint;
};
DigitalFormat DigitalFormatOf(const PlotData& plot);

// Cut into groups of as many lines as a digit has. Without a format: nothing.
std::string FormatDigitalStates(const uint8_t* states, int32_t count, const DigitalFormat& format);

// A state for each line of the bus, the first line last. None when the plots are others than those of the bus.
std::vector<uint8_t> GetBusStates(const BusRecord& bus, GraphTypeObject& plots, int32_t sample);
// The bus of the graph's list, at an index or a time stamp. The caller's; null when the graph lists no such bus.
LStrHandle GetDigitalBusStr(StdGraph* graph, int32_t position, int32_t bus, const PlotData& format,
                            GraphTypeObject& plots);
