/*
 * Turns the states of digital lines into text, in the format that the bits of a plot select.
 * TextOfSample takes its states from one plot, GetDigitalBusStr from the plots of a bus by way of
 * GetBusStates, and both then pass through FormatDigitalStates and NewText. A sample or plot that
 * can't be found gives an empty text, while null stands for a lack of memory or, for a bus, for
 * one that isn't listed or has no plots.
 */
#include "graphs/DigitalTexts.h"

#include <algorithm>

#include "graphs/DigitalPlotTypes.h"
#include "graphs/Graph.h"
#include "graphs/PlotTypesPriv.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/NumToText.h"

// Codes above kFixedPoint become kNone, because FormatDigitalStates uses the code as an index into
// its table without a check of its own.
DigitalFormat DigitalFormatOf(const PlotData& plot) {
    const int32_t code = (plot.mBits & PlotData::kValueFormat) >> 10;
    return {code <= DigitalFormat::kFixedPoint ? code : int32_t{DigitalFormat::kNone},
            {plot.fxpWordLen, plot.fxpIntegerLen, plot.fxpIsSigned != 0, plot.fxpFracDigits, plot.fxpStyle}};
}

std::string FormatDigitalStates(const uint8_t* states, int32_t count, const DigitalFormat& format) {
    constexpr struct {
        int32_t digitWidth, numberCode;
    } kCodes[] = {{0, 0},
                  {1, kBinaryCode},
                  {3, kOctalCode},
                  {4, kHexCode},
                  {32, kDecimalCode},
                  {32, kUnsignedCode},
                  {64, kUnsignedCode}};
    const auto [width, code] = kCodes[format.code];
    std::string text;
    if (!width) return text;
    // The first group takes the remainder, so that all later groups are full: 10 lines in hex make
    // groups of 2, 4 and 4, while 8 lines make 4 and 4.
    for (int32_t begin = 0, end = count % width ? count % width : width; begin < count; begin = end, end += width) {
        text += DigitalGroupText(states + begin, std::min(end, count) - begin, code,
                                 format.code == DigitalFormat::kFixedPoint ? &format.fixedPoint : nullptr);
    }
    return text;
}

// Reports a lack of memory, and answers null.
static LStrHandle NewText(const std::string& text) {
    AutoDSHandle<LStrHandle> made(
        reinterpret_cast<LStrHandle>(DSNewHClr(sizeof(int32_t))));  // an empty text has a handle, too
    const auto length = static_cast<int32_t>(text.size());
    // A cleared handle already is a text of length 0, so LStrFromPtr is skipped for an empty text.
    // It answers zero on success.
    if (made && (!length || !LStrFromPtr(made.Var(), length, reinterpret_cast<const uint8_t*>(text.data())))) {
        return made.Release();
    }
    DbgMsg(kDWarnInternal) << "Error allocating memory for digital string";
    return nullptr;
}

LStrHandle DigitalBaseType::GetPointValueString(int32_t position, int32_t plot, const PlotData& format) {
    return TextOfSample(SampleAt(position), plot, format);
}
LStrHandle DigitalBaseType::TextOfSample(int32_t sample, int32_t plot, const PlotData& format) const {
    if (sample < 0 || !OwnsPlot(plot)) return NewText({});
    uint8_t buffer[DigitalSamples::kMostPackedLines];
    const DigitalSamples samples = GetPlotSamples(plot - m_firstPlot);
    return NewText(FormatDigitalStates(samples.StatesAt(sample, buffer), samples.lines, DigitalFormatOf(format)));
}

std::vector<uint8_t> GetBusStates(const BusRecord& bus, GraphTypeObject& plots, int32_t sample) {
    std::vector<uint8_t> states;
    // Runs backwards to put the first line last, and takes just the first state of each plot. One
    // plot without an owner or without this sample empties the whole result, so a caller never
    // gets a shortened bus.
    for (int32_t i = ItemCount(bus.plotIndexes); i-- > 0;) {
        const int32_t plot = (*bus.plotIndexes)->items[i];
        const DigitalBaseType* const owner = plots.Outermost().DigitalPlots(plot);
        if (!owner || sample < 0 || sample >= owner->SampleCount()) return {};
        uint8_t buffer[DigitalSamples::kMostPackedLines]{};  // a plot of packed data may have no lines
        states.push_back(*owner->GetPlotSamples(plot - owner->FirstPlot()).StatesAt(sample, buffer));
    }
    return states;
}

LStrHandle GetDigitalBusStr(StdGraph* graph, int32_t position, int32_t bus, const PlotData& format,
                            GraphTypeObject& plots) {
    const GraphPrivateData* const data = GraphListsBuses(graph) ? graph->graphData : nullptr;
    const BusRecord* const record = data ? ItemAt(data->buses, bus) : nullptr;
    const int32_t* const first = record ? ItemAt(record->plotIndexes, 0) : nullptr;
    if (!first) return nullptr;
    const DigitalBaseType* const owner = plots.Outermost().DigitalPlots(*first);
    if (!owner) return NewText({});
    // The owner of the first plot turns the position into a sample, and that sample number is then
    // used for all plots of the bus.
    const std::vector<uint8_t> states = GetBusStates(*record, plots, owner->SampleAt(position));
    return NewText(FormatDigitalStates(states.data(), static_cast<int32_t>(states.size()), DigitalFormatOf(format)));
}
