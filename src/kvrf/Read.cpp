// Reading channels into a value. The library first loads what a filter names into the file's buffer; from there
//
//     an array with one dimension     takes the first channel,
//     one with two                    a row for each channel,
//     a waveform                      the first channel, or for a digital one all from it on,
//     an array of waveforms           one for each channel.
#include <algorithm>
#include <vector>

#include "kvrf/KvsNames.h"
#include "kvrf/KvsNode.h"
#include "kvrf/KvsTypes.h"
#include "kvrf/ReadWaveforms.h"
#include "qxrt/MeasurementFiles.h"
#include "tdcore/TDArray.h"
#include "typedesc/DSTM.h"

namespace {

// ReadArray and NeedsOneChannel both ask this. They must agree, or the library would load a single
// channel for an array that needs several.
bool IsPlainElement(const TDImpPtr& element) {
    return IsKvsFlat(element) || element.IsString();
}

// ---- What is wanted

class Selection {
public:
    // Sets the iterator to the wanted group and collects the names. Without a group name, the
    // group at which the iterator stands is taken, so its path is read after the iterator was set.
    Selection(uint64_t file, LStrHandle* group, const void* names, const TDImpPtr& namesType, bool fileOrder)
        : m_file(file), m_fileOrder(fileOrder) {
        const std::string given(TextIn(group));
        if (!given.empty()) KvsFileBufIteratorSetA(0, nullptr, file);
        KvsFileBufIteratorSetA(1, given.empty() ? nullptr : MakeKVRFObjectPath(given, {}).c_str(), file);
        ListNames(names, namesType);

        KvsText path, current;
        if (given.empty()) KvsFileBufIteratorGroupPathGetA(&path, file);
        // Both cases go through a path here. That yields the group's name as the library spells
        // it, while m_group keeps the caller's spelling for building channel paths.
        KvsGroupNameFromObjPathA(&current, given.empty() ? TextOrEmpty(path) : MakeKVRFObjectPath(given, {}).c_str());
        m_group = given.empty() ? TextOrEmpty(current) : given;
        m_groupName = TextOrEmpty(current);
    }

    // Names what KvsFileBufReadEx will load: the root, the group, then the channels in the order
    // in which they are to be read. For the names b and a, the filter gets b before a. With
    // m_fileOrder and the ids a = 3 and b = 5 in the file, it gets a before b.
    void SetFilter() {
        KvsFileBufFilterClear(m_file);
        // A single name cannot be out of order, and in file order the caller's sequence does not
        // count, so neither needs the check.
        if (!m_fileOrder && m_names.size() > 1) DropBufferInOtherOrder();
        AddToFilter(MakeKVRFObjectPath({}, {}), 0);
        if (m_names.empty()) return AddToFilter(m_groupName, 2);  // all channels of the group
        AddToFilter(MakeKVRFObjectPath(m_group, {}), 0);
        struct Wanted {
            std::string path;
            uint64_t inFile;
        };
        std::vector<Wanted> wanted;
        for (const std::string& name : m_names) wanted.push_back({MakeKVRFObjectPath(m_group, name), kKvsNone});
        if (m_fileOrder) {
            for (Wanted& channel : wanted) KvsFileGetObjIdFromPathA(channel.path.c_str(), m_file, &channel.inFile);
            // The sort is stable, so entries with equal ids, such as a name given twice, stay in
            // the caller's order.
            std::stable_sort(wanted.begin(), wanted.end(),
                             [](const Wanted& a, const Wanted& b) { return a.inFile < b.inFile; });
        }
        for (const Wanted& channel : wanted) AddToFilter(channel.path, 0);
    }

private:
    // Leaves the list empty when the first name is empty.
    void ListNames(const void* names, const TDImpPtr& type) {
        if (!names) return;
        if (type.IsString()) {
            const std::string_view name = TextOf(*static_cast<const LStrHandle*>(names));
            if (!name.empty()) m_names.emplace_back(name);
        } else if (type.IsArrayOrSubArray() && GetEltTDRFromContainer(type).IsString()) {
            const KvsArray array = DescribeArrayData(type, names);
            // The first name alone decides: {"", "a"} selects the whole group, whereas {"a", ""}
            // lists both names, the empty one too.
            if (!array.Count() || TextOf(*reinterpret_cast<const LStrHandle*>(array.data)).empty()) return;
            for (uint64_t i = 0; i < array.Count(); i++)
                m_names.emplace_back(TextOf(*reinterpret_cast<const LStrHandle*>(array.At(i))));
        }
    }
    void AddToFilter(const std::string& path, uint32_t mode) const { KvsFileBufFilterAddA(path.c_str(), mode, m_file); }

    // Objects in the buffer are read before others. When that would be the wrong order, the buffer is written back
    // first.
    void DropBufferInOtherOrder() const {
        // Walks the names in the wanted order and checks that their ids in the buffer never fall.
        // With a = 4 and b = 7 in the buffer, asking for b, a finds 4 after 7 and empties the
        // buffer; asking for a, b leaves it alone.
        uint64_t previous = 0;
        bool gap = false;
        for (const std::string& name : m_names) {
            const std::string path = MakeKVRFObjectPath(m_group, name);
            uint64_t inFile = kKvsNone, inBuffer = kKvsNone;
            KvsFileGetObjIdFromPathA(path.c_str(), m_file, &inFile);
            KvsFileBufGetObjIdFromPathA(path.c_str(), m_file, &inBuffer);
            if (inBuffer == kKvsNone) {
                // A channel that is in the file but not in the buffer would be read after the
                // buffered ones. It does no harm at the end of the list, but a buffered name
                // behind it means the wrong order. A name found in neither place is passed over.
                gap |= inFile != kKvsNone;
                continue;
            }
            if (previous > inBuffer || gap) {
                KvsFileBufFlush(1, m_file);
                KvsFileBufClear(m_file);
                // One flush is enough: with the buffer cleared, no later name can be in it.
                return;
            }
            previous = inBuffer;
        }
    }

    uint64_t m_file;
    bool m_fileOrder;
    std::vector<std::string> m_names;  // empty: the whole group
    std::string m_group, m_groupName;  // as the caller gave it, and as the library writes it
};

// ---- What becomes of it

void ReadRow(KvsRead* read, uint64_t channel, uint64_t count, uint8_t* row, const TDImpPtr& element) {
    // Texts are read at once, while other values are only queued with their address. Until
    // ReadKVRFLoadBuffers has run, the array that holds row must therefore not be resized or
    // freed.
    if (!count) return;
    const uint32_t type = KVRFTypeOfChannel(read->file, channel);
    if (type == kKvsString)
        ReadKVRFStrings(read->file, channel, read->range.offset, count, row, element);
    else
        read->pending.emplace_back(channel, row, count, element, type);
}

// Finds the channel at which each waveform begins, and gives each one the next beginning as its
// end. If digital channels 10 to 13 have tables starting at 10 and 12, the first waveform covers
// 10 and 11, and the second runs from 12 to the last channel.
void ReadWaveforms(KvsRead* read, const std::vector<uint64_t>& channels, UHandle* value, const TDImpPtr& type) {
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    const bool digital = element.IsDigitalWaveform();
    std::vector<uint64_t> firsts;
    for (size_t i = 0; i < channels.size(); i++)
        if (!digital || StartsKVRFDigitalTable(read->file, channels[i], i ? channels[i - 1] : kKvsNone))
            firsts.push_back(channels[i]);
    // Sized once, before any waveform is filled, because queued reads and the pointer of the loop
    // depend on the array staying in place.
    uint8_t* waveform = SizeArrayHandle1D(value, type, firsts.size());
    for (size_t i = 0; i < firsts.size(); i++, waveform += element.DataSize())
        ReadKVRFWaveform(read, firsts[i], i + 1 < firsts.size() ? firsts[i + 1] : kKvsNone, waveform, element);
}

// Needs at least one channel, which KVSFileRead ensures. An element type or number of dimensions
// that it cannot fill leaves the value as it was.
void ReadArray(KvsRead* read, const std::vector<uint64_t>& channels, UHandle* value, const TDImpPtr& type) {
    const TDImpPtr& element = GetEltTDRFromContainer(type);
    const auto count = [&](uint64_t channel) { return CountKVRFValues(read->range, read->file, channel); };
    if (element.IsWaveform() && !element.IsDigitalTable() && type.NumDims() == 1)
        return ReadWaveforms(read, channels, value, type);
    if (!IsPlainElement(element) || type.NumDims() > 2) return;
    if (type.NumDims() == 1) {
        const uint64_t values = count(channels[0]);
        ReadRow(read, channels[0], values, SizeArrayHandle1D(value, type, values), element);
        return UpdateKVRFEndOfData(&read->atEnd, read->range, read->file, channels[0]);
    }
    // The longest channel sets the width of the rows, so the counts are needed before the array
    // can be sized. Channels with 3 and 5 doubles make 2 rows of 5; the second row begins at byte
    // 40, and the first gets 3 values.
    std::vector<uint64_t> counts;
    for (const uint64_t channel : channels) {
        counts.push_back(count(channel));
        UpdateKVRFEndOfData(&read->atEnd, read->range, read->file, channel);
    }
    const uint64_t columns = *std::max_element(counts.begin(), counts.end());
    uint8_t* const rows = SizeArrayHandle2D(value, type, channels.size(), columns);
    for (size_t i = 0; i < channels.size(); i++)
        ReadRow(read, channels[i], counts[i], rows + i * columns * element.DataSize(), element);
}

void ReadValue(KvsRead* read, const std::vector<uint64_t>& channels, void* value, const TDImpPtr& type) {
    if (type.IsDigitalTable() || type.IsWaveform()) {
        type.DeflateDataEx(value, true);
        if (type.IsDigitalTable())
            ReadKVRFDigitalTable(read, channels[0], kKvsNone, static_cast<KvsDigitalTable*>(value), type);
        else
            ReadKVRFWaveform(read, channels[0], kKvsNone, value, type);
        return ReadKVRFLoadBuffers(read->file, read->range, &read->pending);
    }
    // Dynamic data is handled as its first element, an array of waveforms.
    const TDImpPtr& array = type.IsExpressDynamic() ? GetEltTDR(MeasureElementTD(type), 0) : type;
    if (!array.IsArray()) return;
    if (DimSizeCode(array) == TDArrayBaseImp::kVariable) {
        ReadArray(read, channels, static_cast<UHandle*>(value), array);
        return ReadKVRFLoadBuffers(read->file, read->range, &read->pending);
    }
    // An array of fixed size takes as many elements as it has room for.
    const TDImpPtr any = MakeArrayTD(array.NumDims(), GetEltTDRFromContainer(array));
    // The temporary array must be released even when reading fails. TryKvs therefore holds back
    // the error until DeflateDataEx has run, and CheckKvs raises it afterwards.
    UHandle all = nullptr;
    const MgErr err = TryKvs([&] {
        ReadArray(read, channels, &all, any);
        // Has to come before the conversion, since ReadArray has merely queued the numbers.
        ReadKVRFLoadBuffers(read->file, read->range, &read->pending);
        CheckKvs(any.CopyDataConvert(array, &all, value));
    });
    any.DeflateDataEx(&all, true);
    CheckKvs(err);
}

// True for analog waveforms, and for arrays with one dimension of anything else: then the library loads only one
// channel.
bool NeedsOneChannel(const TDImpPtr& type) {
    // Digital waveforms and arrays of waveforms are left out, as they can draw on several
    // channels.
    return type.IsAnalogWaveform() ||
           (type.IsArray() && type.NumDims() == 1 && IsPlainElement(GetEltTDRFromContainer(type)));
}

}  // namespace

// Sets the filter, loads the buffer, lists the names and then fills the value. A null value skips
// just the last step, so names can be asked for alone.
MgErr KVSFileRead(uint32_t refnum, void* value, const DSTM* types, int32_t valueType, LStrHandle* group,
                  LStrHandle* groupOut, void* names, void* namesOut, int32_t namesType, uint64_t, const int64_t* offset,
                  const int64_t* count, uint8_t* endOfData, uint8_t fileOrder) {
    const TDImpPtr& type = DSTMGetTD(*types, static_cast<uint32_t>(valueType))->type;
    bool atEnd = false;
    const MgErr err = RunKvsNode(kClearKvsBufferAndError, [&](qxKvsFileLock& lock) {
        KvsRead read{lock.LockRefnum(refnum), KvsRange(offset, count), {}};
        RejectAdvancedKVRFFile(read.file);
        const TDImpPtr& nameType = DSTMGetTD(*types, static_cast<uint32_t>(namesType))->type;
        Selection(read.file, group, names, nameType, fileOrder != 0).SetFilter();

        uint32_t status = 0;
        uint64_t objects = 0;
        KvsFileBufReadEx(NeedsOneChannel(type) ? 0x1F : 0xF, &status, read.file);
        KvsFileBufGetObjCnt(&objects, read.file);
        // Nothing loaded at all is an error. Objects without a channel among them are not: they
        // give the default value below.
        if (!objects) ThrowKvsError(kErrKvsNotFound);
        read.atEnd = status & 1;
        if (groupOut || namesOut) ListBufferedChannelNames(groupOut, namesOut, nameType, read.file);

        // The ids are gathered in buffer order, and this order decides which channel becomes which
        // row or waveform.
        std::vector<uint64_t> channels;
        for (uint64_t channel = FirstKvsChannel(read.file); channel != kKvsNone;
             channel = NextKvsChannel(read.file, channel))
            channels.push_back(channel);
        if (value && channels.empty())
            type.ResetToDefaultData(value);
        else if (value)
            ReadValue(&read, channels, value, type);
        atEnd = read.atEnd;
    });
    // A failed read may have filled part of the value, so it goes back to its default. endOfData
    // is left unchanged then.
    if (err && value)
        type.ResetToDefaultData(value);
    else if (!err && endOfData)
        *endOfData = atEnd;
    return err;
}
