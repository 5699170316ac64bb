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
    int32_t code = kNone;  // from the plot's mBits
    DigitalFixedPoint fixedPoint;
};
DigitalFormat DigitalFormatOf(const PlotData& plot);

// The states as text, in groups of as many lines as a digit stands for. Without a format the text is empty.
std::string FormatDigitalStates(const uint8_t* states, int32_t count, const DigitalFormat& format);

// The states of the bus's lines, the first line last. Empty when the plots don't match those of the bus.
std::vector<uint8_t> GetBusStates(const BusRecord& bus, GraphTypeObject& plots, int32_t sample);
// The value of a bus as text, at a position along x. The caller owns the text. Null when the graph lists no such bus.
LStrHandle GetDigitalBusStr(StdGraph* graph, int32_t position, int32_t bus, const PlotData& format,
                            GraphTypeObject& plots);
