// Finds the samples of digital data. DigitalTraces.cpp draws them, and DigitalPlotSearch.cpp searches them.
#include "graphs/DigitalPlotTypes.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "data/DigitalText.h"
#include "graphs/Graph.h"
#include "graphs/PlotKinds.h"
#include "graphs/PlotTypesPriv.h"
#include "graphs/ScaleAttributes.h"
#include "mgcore/DebugStream.h"

// Each step shifts the earlier lines up, so the states high, low, high give binary 101, or 5. With
// more than 32 lines the first ones fall out at the top.
uint32_t DigitalSamples::ValueAt(int32_t sample) const {
    uint8_t buffer[kMostPackedLines];
    const uint8_t* const states = StatesAt(sample, buffer);
    uint32_t value = 0;
    for (int32_t i = 0; i < lines; i++) value = value << 1 | IsHighState(states[i]);
    return value;
}

// For packed data the result points into the caller's buffer and lasts no longer than that. Bit 10
// is bit 2 of byte 1, and a bit number of -1 reads as 0. The buffer has room for 32 lines, so
// whoever fills in packed samples must keep lines within that.
const uint8_t* DigitalSamples::StatesAt(int32_t sample, uint8_t (&buffer)[kMostPackedLines]) const {
    const uint8_t* const bytes = first + sample * stride;
    if (!isPacked) return bytes;
    for (int32_t i = 0; i < lines; i++) buffer[i] = bits[i] >= 0 && (bytes[bits[i] / 8] >> bits[i] % 8 & 1);
    return buffer;
}

uint32_t DigitalBaseType::TimeAt(int32_t index) const {
    uint32_t time;
    // Copying the bytes works even at an address that is not aligned for uint32_t.
    std::memcpy(&time, m_times + index * ptrdiff_t{sizeof time}, sizeof time);
    return time;
}

int64_t DigitalBaseType::LastPosition() const {
    return m_sampleCount ? PositionOfSample(m_sampleCount - 1) : -1;
}

int32_t DigitalBaseType::SampleAt(int64_t position) const {
    if (position < 0) return -1;
    if (!m_timeCount) return position < m_sampleCount ? static_cast<int32_t>(position) : -1;
    // The stamps must ascend. With 0, 5 and 9, position 7 gives sample 1, and 20 gives sample 2,
    // because a stamped sample holds until the next and the last one has no end. A position before
    // the first stamp gives -1.
    int32_t low = 0, high = m_sampleCount;  // finds the last sample that begins at or before the position
    while (low < high) {
        const int32_t middle = low + (high - low) / 2;
        if (TimeAt(middle) <= position)
            low = middle + 1;
        else
            high = middle;
    }
    return low - 1;
}

int32_t DigitalBaseType::NextSampleAt(double position, int32_t after) const {
    // Take many stamps 0, 10, 20 and so on, with after 2 and position 95: the growing steps test
    // samples 4, 6 and 10. Sample 10 begins late enough, so the halving searches from 6 to 10 and
    // answers 10.
    int32_t low = after + 1, high = m_sampleCount;
    if (!m_timeCount) {
        if (!(position > low)) return low;
        return position < high ? static_cast<int32_t>(std::ceil(position)) : high;
    }
    // The wanted sample is mostly near, so the steps begin small.
    for (int64_t step = 1; low + step < high; step *= 2) {
        if (TimeAt(static_cast<int32_t>(low + step)) >= position)
            high = static_cast<int32_t>(low + step);
        else
            low = static_cast<int32_t>(low + step);
    }
    while (low < high) {
        const int32_t middle = low + (high - low) / 2;
        if (TimeAt(middle) < position)
            low = middle + 1;
        else
            high = middle;
    }
    return low;
}

void DigitalBaseType::TakeStep(const PlotValue& record) {
    m_x0 = record.Element(0).Number();
    m_dx = record.Element(1).Number();
    // PositionOf divides by dx, so it must not be 0.
    if (m_dx == 0) m_dx = 1;
}

LStrHandle DigitalBaseType::GetGTOTypeName(int32_t) {
    return NewPlotText(kBusNameText, "Bus %d", m_elementNumber);
}

// The y scale that digital plots have, from firstPlot on, or will have when they get their records.
static const ScaleAttrEntry* ScaleOfLines(const StdGraph* graph, int32_t firstPlot) {
    const GraphPrivateData* const data = graph->graphData;
    const PlotData* const plot = data ? ItemAt(data->plots, firstPlot) : nullptr;
    ScaleAttrEntry* entry = nullptr;
    FindPlotAttrEntry(graph, kYScalePart, plot ? plot->yScale : 0, &entry);
    // On a mixed signal graph the plot's own scale is taken if it is digital. Otherwise the first
    // digital y scale is, then an undecided one, and the plot's own scale again if there is
    // neither.
    if (!entry || graph->graphType != kMixedSignalGraph) return entry;
    for (const auto flavor : {ScaleAttrEntry::kDigital, ScaleAttrEntry::kUndecided}) {
        if (entry->scaleFlavor == flavor) break;
        for (int32_t i = 0; i < ItemCount(data->scales); i++) {  // the record is still that of an earlier analog plot
            const ScaleAttrEntry& scale = (*data->scales)->items[i];
            if (scale.partID == kYScalePart && scale.scaleFlavor == flavor) return &scale;
        }
    }
    return entry;
}
// True when all lines are shown as one bus. Otherwise the scale has the flag kLinesApart.
static bool GraphShowsBus(const StdGraph* graph, int32_t firstPlot) {
    const ScaleAttrEntry* const entry = ScaleOfLines(graph, firstPlot);
    if (entry) return !(entry->flags & ScaleAttrEntry::kLinesApart);
    DbgMsg(kDWarn) << "DigitalTableType could not get scale data";
    return !GraphListsBuses(graph);
}

DigitalTableType::DigitalTableType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                                   int32_t element)
    : DigitalBaseType(graph, data, firstPlot, dataKind, element) {
    const PlotValue value{m_data.type, static_cast<const uint8_t*>(m_data.data)};
    const bool isWaveform = value.type.IsDigitalWaveform();
    if (isWaveform) TakeStep(value);
    if (isWaveform && graph->objFlags & kGraphIgnoresX0) m_x0 = 0;
    // A waveform holds x0, dx and then the table, while plain digital data are the table itself.
    // The table has the time stamps and a 2D array with a row for each sample and a byte for each
    // line.
    const PlotValue table = isWaveform ? value.Element(2) : value;
    const PlotArray times = table.Element(0).Array(), states = table.Element(1).Array();
    const bool isSound = states.size == 1 && (!times.Count() || times.size == sizeof(uint32_t));
    const int32_t lines = isSound ? states.sizes[1] : 0;
    m_isPerLine = true;
    m_showsBus = !lines || GraphShowsBus(graph, firstPlot);
    if (!lines) return;
    m_samples = states;
    m_times = times.first;
    m_timeCount = times.Count();
    // With 5 rows and 3 stamps, 3 samples count, so the searches by time stay within the stamps.
    m_sampleCount = m_timeCount ? std::min(states.Count(), m_timeCount) : states.Count();
    m_plotCount = m_showsBus ? 1 : lines;
}

const QxVariant* DigitalTableType::GetPlotAttributes(int32_t) {
    if (!m_data.type.IsDigitalWaveform()) return nullptr;
    const PlotValue attributes = PlotValue{m_data.type, static_cast<const uint8_t*>(m_data.data)}.Element(4);
    const QxVariant* variant = nullptr;
    // The data hold a pointer to the variant. The pointer is copied out, and the variant itself
    // stays with the data.
    if (attributes.type.IsVariant() && attributes.data) std::memcpy(&variant, attributes.data, sizeof variant);
    return variant;
}

// The first plot shows the last line.
DigitalSamples DigitalTableType::GetPlotSamples(int32_t plot) const {
    DigitalSamples samples;
    samples.stride = m_samples.sizes[1];
    samples.lines = m_showsBus ? m_samples.sizes[1] : 1;
    // With 4 lines shown apart, plot 0 starts at byte 3 of the row and plot 3 at byte 0. A bus
    // starts at byte 0 and takes the whole row.
    samples.first = m_samples.first + (m_showsBus ? 0 : m_plotCount - 1 - plot);
    return samples;
}

Digital60ClusterType::Digital60ClusterType(StdGraph* graph, const QXDataPtr& data, int32_t firstPlot, int32_t dataKind,
                                           int32_t element)
    : DigitalBaseType(graph, data, firstPlot, dataKind, element) {
    const PlotValue value{m_data.type, static_cast<const uint8_t*>(m_data.data)};
    const bool mayHaveMask = dataKind == kMaskedDigital;
    const PlotValue packed = mayHaveMask ? value.Element(0) : value;
    const PlotArray bytes = packed.Element(2).Array();
    const double bytesPerSample = packed.Element(3).Number();
    TakeStep(packed);
    // The negated test turns NaN away too, and it makes the divisor below at least 1. 10 bytes
    // with 4 for each sample make 2 samples, and the last 2 bytes are left out.
    if (!(bytesPerSample >= 1 && bytesPerSample <= bytes.Count())) return;
    m_bytesPerSample = static_cast<int32_t>(bytesPerSample);
    m_samples = bytes;
    m_sampleCount = bytes.Count() / m_bytesPerSample;
    m_plotCount = static_cast<int32_t>(std::min(int64_t{8} * m_bytesPerSample, int64_t{INT32_MAX}));
    if (!mayHaveMask) return;
    const PlotArray mask = value.Element(1).Array();
    // An empty mask counts as none, and each bit stays a plot of its own.
    if (!mask.Count() || !mask.sizes[1]) return;
    m_mask = mask;
    m_plotCount = mask.Count();
}

DigitalSamples Digital60ClusterType::GetPlotSamples(int32_t plot) const {
    DigitalSamples samples;
    samples.first = m_samples.first;
    samples.stride = ptrdiff_t{m_bytesPerSample} * m_samples.size;
    samples.isPacked = true;
    if (!m_mask.first) {
        samples.lines = 1;
        samples.bits[0] = plot;
        return samples;
    }
    ValueRun row = m_mask.Run();
    row.first = row.At(int64_t{plot} * m_mask.sizes[1]);
    const int32_t count = std::min(m_mask.sizes[1], DigitalSamples::kMostPackedLines);
    // A mask row of 3, 5, -1 fills bits with 5 and then 3, and ValueAt makes the last one the
    // lowest. Negative entries take no place, but a line beyond the sample's bits keeps its place
    // as -1 and reads as 0.
    for (int32_t i = count; i-- > 0;) {  // the first line is the lowest bit
        const double line = row.Value(i);
        if (line < 0) continue;
        samples.bits[samples.lines++] = line < 8.0 * m_bytesPerSample ? static_cast<int32_t>(line) : -1;
    }
    return samples;
}
