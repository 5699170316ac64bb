/*
 * Turns the properties and values of channels into waveforms and digital tables. ReadKVRFWaveform
 * fills in the time axis and attributes, then queues analog samples in the pending list of KvsRead
 * or hands digital ones to ReadKVRFDigitalTable. Queued reads hold addresses inside the arrays, so
 * the caller must run ReadKVRFLoadBuffers before it resizes or uses them. Digital tables run it
 * themselves, because they have to be transposed afterwards. StartsKVRFDigitalTable tells callers
 * where one table ends and the next begins.
 */
#include "kvrf/ReadWaveforms.h"

#include <algorithm>

#include "kvrf/KvsNames.h"
#include "kvrf/KvsTypes.h"
#include "kvrf/Properties.h"
#include "mgcore/ATime128.h"
#include "qxrt/Arrays.h"

namespace {

// Reads a property, if it exists and has this type.
template <class T>
bool ReadProperty(const char* name, uint32_t type, uint64_t file, uint64_t channel, T* value,
                  uint64_t* index = nullptr) {
    // On failure the value keeps what the caller put there, which serves as the default. The index
    // is reported even if the type does not fit.
    const uint64_t found = FindKVRFProperty(name, file, channel);
    if (index) *index = found;
    if (found == kKvsNone || !KVRFPropertyHasType(file, channel, found, type)) return false;
    KvsPropGetA(value, file, channel, found);
    return true;
}

ATime128 Later(const ATime128& time, double seconds) {
    ATime128 more;
    Fixed128FromDouble(&more, seconds);
    return Fixed128Add(time, more);
}

void SetLineNames(uint64_t file, uint64_t channel, uint64_t end, QxVariant** attributes) {
    std::string names;
    // Joins the names with commas: lines d0 and d1 give "d0,d1".
    for (; channel != end && channel != kKvsNone; channel = NextKvsChannel(file, channel)) {
        AutoDSHandle<LStrHandle> name;
        KvsPathToLStr(name.Var(), false, true, file, channel);
        if (!names.empty()) names += ',';
        names += TextOf(name.Get());
    }
    AutoDSHandle<LStrHandle> text;
    CheckKvs(SetText(text.Var(), names));
    CheckKvs(QxVariantCStrSetStringAttr(attributes, "ZD_LineNames", text.Get()));
}

}  // namespace

void ReadKVRFWaveform(KvsRead* read, uint64_t channel, uint64_t end, void* value, const TDImpPtr& type) {
    const uint64_t file = read->file;
    const KvsWaveform<void> waveform(type, value);
    uint64_t properties = 0, startIndex = kKvsNone, incrementIndex = kKvsNone;
    KvsObjGetPropCnt(&properties, file, channel);

    ATime128 start = {};
    double offset = 0, increment = 0;
    if (properties) {
        // The offset counts only when there is a start time to add it to.
        if (ReadProperty("wf_start_time", kKvsTimestamp, file, channel, &start, &startIndex) &&
            ReadProperty("wf_start_offset", kKvsDouble, file, channel, &offset))
            start = Later(start, offset);
        ReadProperty("wf_increment", kKvsDouble, file, channel, &increment, &incrementIndex);
    }
    // Reading from the middle moves the start: an offset of 100 samples at an increment of 0.01
    // makes it one second later. Without an increment it stays.
    if (read->range.offset) start = Later(start, static_cast<double>(read->range.offset) * increment);
    if (waveform.Start()) *waveform.Start() = start;
    if (waveform.Increment()) *waveform.Increment() = increment;

    const TDImpPtr& samples = waveform.SamplesType();
    if (samples.IsDigitalTable()) {
        ReadKVRFDigitalTable(read, channel, end, static_cast<KvsDigitalTable*>(waveform.Samples()), samples);
    } else if (samples.IsArray()) {
        const uint64_t count = CountKVRFValues(read->range, file, channel);
        // Also done for a count of 0, so that the array ends up empty.
        uint8_t* const elements = SizeArrayHandle1D(static_cast<UHandle*>(waveform.Samples()), samples, count);
        if (count)
            read->pending.emplace_back(channel, elements, count, GetEltTDRFromContainer(samples),
                                       KVRFTypeOfChannel(file, channel));
        UpdateKVRFEndOfData(&read->atEnd, read->range, file, channel);
    }

    QxVariant** const attributes = waveform.Attributes();
    if (!attributes) return;
    CheckKvs(QxVariantSetToEmpty(attributes));
    // The start time and increment have their own elements in the waveform and are not repeated as
    // attributes.
    for (uint64_t i = 0; i < properties; i++)
        if (i != startIndex && i != incrementIndex) AddKVRFPropertyAsAttribute(attributes, file, channel, i);
    if (samples.IsDigitalTable()) SetLineNames(file, channel, end, attributes);
}

bool StartsKVRFDigitalTable(uint64_t file, uint64_t channel, uint64_t before) {
    int32_t line = 0;
    ReadProperty("ZD_DigitalLine", kKvsInt32, file, channel, &line);
    return !line && (before == kKvsNone || FindKVRFProperty("ZD_DigitalCompression", file, before) == kKvsNone);
}

void ReadKVRFDigitalTable(KvsRead* read, uint64_t channel, uint64_t end, KvsDigitalTable* table, const TDImpPtr& type) {
    const uint64_t file = read->file;
    const TDImpPtr cluster = MeasureElementTD(type);
    uint64_t firstLine = channel;
    int32_t toldLines = 0;
    // Transitions, if present, fill the first channel, and the lines follow from the next one on.
    if (FindKVRFProperty("ZD_DigitalCompression", file, channel) != kKvsNone) {
        const TDImpPtr& transitions = GetEltTDR(cluster, 0);
        const uint64_t count = CountKVRFValues(read->range, file, channel);
        uint8_t* const elements = SizeArrayHandle1D(&table->transitions, transitions, count);
        if (count)
            read->pending.emplace_back(channel, elements, count, GetEltTDRFromContainer(transitions),
                                       KVRFTypeOfChannel(file, channel));
        ReadProperty("ZD_DigitalNumberOfLines", kKvsInt32, file, channel, &toldLines);
        firstLine = NextKvsChannel(file, channel);
    }

    struct Line {
        uint64_t channel, count;
    };
    std::vector<Line> lines;
    uint64_t samples = 0;
    for (uint64_t line = firstLine; line != end && line != kKvsNone; line = NextKvsChannel(file, line)) {
        lines.push_back({line, CountKVRFValues(read->range, file, line)});
        samples = std::max(samples, lines.back().count);
    }
    // When no end is given, the loop above runs to the last channel. The stored number cuts off
    // what follows the table: of 12 channels found, a stored 8 keeps the first 8.
    if (toldLines > 0 && static_cast<size_t>(toldLines) < lines.size()) lines.resize(static_cast<size_t>(toldLines));

    const TDImpPtr& data = GetEltTDR(cluster, 1);
    const TDImpPtr& element = GetEltTDRFromContainer(data);
    // Channels hold whole lines, so the array is first laid out as lines by samples.
    uint8_t* row = SizeArrayHandle2D(&table->data, data, lines.size(), samples);
    for (const Line& line : lines) {
        if (line.count)
            read->pending.emplace_back(line.channel, row, line.count, element, KVRFTypeOfChannel(file, line.channel));
        if (row) row += samples * element.DataSize();
    }
    if (!lines.empty()) UpdateKVRFEndOfData(&read->atEnd, read->range, file, firstLine);
    // Must precede the transposition, since the queued addresses refer to the rows as they lie
    // now.
    ReadKVRFLoadBuffers(file, read->range, &read->pending);
    if (table->data) CheckKvs(TransposeArray(&table->data, static_cast<int32_t>(element.DataSize())));
}
