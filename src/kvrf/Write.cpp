// Writing values as channels. What a value becomes:
//
//     numbers, Booleans, times, texts     one channel; of two dimensions one for each row
//     the same in one block (layout 1)    one channel for each column
//     a digital table                     one channel for each line, after one for the transitions if there are any
//     a waveform                          its samples as above, and channel properties for the rest
//     arrays of the last two              one after the other
#include <cstring>
#include <set>
#include <vector>

#include "kvrf/KvsNames.h"
#include "kvrf/KvsNode.h"
#include "kvrf/KvsTypes.h"
#include "kvrf/Properties.h"
#include "kvrf/Waveforms.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Arrays.h"
#include "qxrt/MeasurementFiles.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDAttributes.h"
#include "tdutils/Units.h"
#include "typedesc/DSTM.h"

namespace {

// The first two number the channels of an array or digital table. kSamples also serves as a mark:
// DescribeWaveform takes a channel that has it as already described.
constexpr char kArrayColumn[] = "ZD_ArrayColumn", kDigitalLine[] = "ZD_DigitalLine", kSamples[] = "wf_samples";

// The property is passed by address with the type kKvsInt32, so the number must first be brought
// to 32 bits.
void SetInteger(const char* name, uint64_t value, uint64_t file, uint64_t object) {
    const auto number = static_cast<int32_t>(value);
    KvsPropSetA(name, kKvsInt32, &number, file, object);
}

// Serves a single write. m_firstIndex and m_channels carry over from one waveform or table to the
// next, so that names run on through an array of them.
class Writer {
public:
    Writer(uint64_t file, std::string group, const void* names, const TDImpPtr& namesType, bool inOneBlock)
        : m_file(file), m_group(std::move(group)), m_names(names), m_namesType(namesType), m_inOneBlock(inOneBlock) {}

    void Write(const void* value, const TDImpPtr& type) {
        if (type.IsDigitalTable()) return WriteDigitalTable(value, type);
        if (type.IsWaveform()) return WriteWaveform(value, type);
        if (type.IsExpressDynamic())
            return Write(value, GetEltTDR(MeasureElementTD(type), 0));  // an array of waveforms
        const KvsArray array = DescribeArrayData(type, value);
        const TDImpPtr& element = GetEltTDRFromContainer(type);
        if (element.IsWaveform() || element.IsExpressDynamic()) {
            // Each element moves m_firstIndex past its own channels. If the first digital waveform
            // makes 3 channels, the second begins with name 3, counted from 0.
            for (uint64_t i = 0; i < array.Count(); i++) Write(array.At(i), element);
        } else if (m_inOneBlock && !element.IsString()) {
            WriteInOneBlock(array, element, kArrayColumn);
        } else {
            WriteRows(array, element, kArrayColumn);
            // Texts have no fixed size and do not go into a block. They are still written, and the
            // caller learns of the other layout through Result.
            if (m_inOneBlock) m_result = kErrKvsStandardLayout;
        }
    }
    MgErr Result() const { return m_result; }

private:
    struct Channel {
        uint64_t object, inFile;  // inFile: the id before this write
    };

    // The index counts from the current waveform or table: with m_firstIndex 3, index 1 asks for
    // name 4. A name from the attributes replaces just the one at index 0.
    std::string NameOf(uint64_t index) const {
        return index || m_ownName.empty() ? ChnNameFromArray(m_names, m_namesType, m_firstIndex + index) : m_ownName;
    }
    uint64_t MakeChannel(uint64_t index) {
        const std::string path = MakeKVRFChannelPath(m_group, NameOf(index));
        Channel channel{kKvsNone, kKvsNone};
        // DescribeWaveform needs this id to see what earlier writes have left in the file.
        if (m_isWaveform) KvsFileGetObjIdFromPathA(path.c_str(), m_file, &channel.inFile);
        KvsObjCreateOrGetExA(path.c_str(), kKvsChannelLevel, m_file, &channel.object);
        m_channels.push_back(channel);
        return channel.object;
    }
    void SetUnit(const TDImpPtr& element, uint64_t channel) const {
        if (element.HasUnits())
            KvsPropSetA("unit_string", kKvsString, UnitsToText(element.GetUnits()->Units()).c_str(), m_file, channel);
    }

    uint64_t WriteChannel(uint64_t index, const uint8_t* data, int64_t stride, uint64_t count,
                          const TDImpPtr& element) {
        // Booleans are stored as bytes, here and in WriteInOneBlock.
        const uint32_t type = element.IsBoolean() ? uint32_t{kKvsUInt8} : KvsTypeOfElement(element);
        const uint64_t channel = MakeChannel(index);
        SetUnit(element, channel);
        // The channel and its unit are set by now, so an empty array still leaves a channel
        // behind.
        if (!count) return channel;
        if (element.IsString()) {
            // The pointers lead into the caller's texts. Lengths go with them, since those texts
            // need no closing NUL.
            std::vector<const char*> texts(count);
            std::vector<uint32_t> lengths(count);
            for (uint64_t i = 0; i < count; i++) {
                const std::string_view text =
                    TextOf(*reinterpret_cast<const LStrHandle*>(data + static_cast<int64_t>(i) * stride));
                texts[i] = text.data();
                lengths[i] = static_cast<uint32_t>(text.size());
            }
            KvsObjRawSetStringA(type, static_cast<int64_t>(count), texts.data(), lengths.data(), m_file, channel);
            return channel;
        }
        std::vector<uint8_t> packed;
        // Values that lie apart are copied together first: 4-byte numbers with a stride of 12
        // become a run of 4-byte steps. Packed values are passed on without a copy.
        if (stride != element.DataSize()) data = Pack(data, stride, count, element.DataSize(), &packed);
        KvsObjRawSet(type, static_cast<int64_t>(count), data, m_file, channel);
        return channel;
    }
    static const uint8_t* Pack(const uint8_t* data, int64_t stride, uint64_t count, uint32_t size,
                               std::vector<uint8_t>* packed) {
        // Appends to what is there, so that WriteInOneBlock can collect row after row: with 3
        // columns of 4 bytes, the second row starts at byte 12. Growing may move the buffer, so
        // the pointer returned by an earlier call is no longer valid.
        const size_t start = packed->size();
        packed->resize(start + count * size);
        for (uint64_t i = 0; i < count; i++)
            std::memcpy(packed->data() + start + i * size, data + static_cast<int64_t>(i) * stride, size);
        return packed->data();
    }

    // first shifts the channel but not the stored number. Behind a channel with transitions it is
    // 1, so row 0 goes to channel 1 and is still numbered 0. An array with one dimension gets no
    // number.
    void WriteRows(const KvsArray& array, const TDImpPtr& element, const char* indexProperty, uint64_t first = 0) {
        for (uint64_t row = 0; row < array.rows; row++) {
            const uint64_t channel = WriteChannel(first + row, array.Row(row), array.stride, array.columns, element);
            if (array.nDims == 2) SetInteger(indexProperty, row, m_file, channel);
        }
    }

    // All names must differ, given and generated ones: each column has its own place in the block.
    void CheckNames(uint64_t columns) const {
        // This pass compares the given names with each other, including those beyond the number of
        // columns. The pass below takes the names as NameOf supplies them, which also catches a
        // generated name that equals a given one.
        if (m_names && m_namesType.IsArrayOrSubArray() && GetEltTDRFromContainer(m_namesType).IsString()) {
            const KvsArray names = DescribeArrayData(m_namesType, m_names);
            std::set<std::string_view> given;
            for (uint64_t i = 0; i < names.Count(); i++) {
                const LStrHandle name = *reinterpret_cast<const LStrHandle*>(names.At(i));
                if (!name) ThrowKvsError(kErrBadArg);
                if (!given.insert(TextOf(name)).second) ThrowKvsError(kErrKvsDuplicate);
            }
        }
        std::set<std::string> all;
        for (uint64_t i = 0; i < columns; i++)
            if (!all.insert(NameOf(i)).second) ThrowKvsError(kErrKvsDuplicate);
    }

    // First describes where each channel's values lie in the block, then hands over the block in
    // one call.
    void WriteInOneBlock(const KvsArray& array, const TDImpPtr& element, const char* indexProperty) {
        if (element.IsString()) ThrowKvsError(kErrKvsNoDataType);
        const uint32_t type = element.IsBoolean() ? uint32_t{kKvsUInt8} : KvsTypeOfElement(element),
                       size = element.DataSize();
        // Done before MakeChannel, so that a clash is found while none of these channels exists.
        CheckNames(array.columns);
        // The distance from one value of a channel to its next. Three columns of 8 bytes make 24.
        const uint64_t rowBytes = array.nDims == 2 ? size * array.columns : size;
        for (uint64_t column = 0; column < array.columns; column++) {
            const uint64_t channel = MakeChannel(column);
            SetInteger(indexProperty, column, m_file, channel);
            SetUnit(element, channel);
            if (array.rows) KvsObjSetIdx(type, -1, 1, array.rows, rowBytes, m_file, channel);
        }
        // Without values the channels and their properties remain, and no block follows.
        if (!array.Count()) return;
        const uint8_t* data = array.data;
        std::vector<uint8_t> packed;
        // Rows that already lie close together go out as they are. Otherwise they are gathered in
        // packed, and data is renewed on each turn because packed may have moved.
        const bool copied = !array.IsPacked(size);
        for (uint64_t row = 0; copied && row < array.rows; row++)
            data = Pack(array.Row(row), array.stride, array.columns, size, &packed);
        KvsSgmtRawSet(type, static_cast<int64_t>(array.Count() * size), data, m_file, copied);
    }

    void WriteDigitalTable(const void* value, const TDImpPtr& type) {
        const TDImpPtr cluster = MeasureElementTD(type);
        const auto& table = *static_cast<const KvsDigitalTable*>(value);
        const size_t before = m_channels.size();
        const KvsArray transitions = DescribeArrayData(GetEltTDR(cluster, 0), &table.transitions);
        const KvsArray data = DescribeArrayData(GetEltTDR(cluster, 1), &table.data);
        // Kept as a number because it is also the shift for WriteRows: 1 leaves room for the
        // channel with the transitions.
        const uint64_t compressed = transitions.Count() != 0;
        if (compressed) {
            const uint64_t channel = WriteChannel(0, transitions.data, transitions.stride, transitions.Count(),
                                                  GetEltTDRFromContainer(GetEltTDR(cluster, 0)));
            // ReadKVRFDigitalTable recognizes the transitions by this property and uses the number
            // of lines to find the end of the table.
            SetInteger("ZD_DigitalCompression", 1, m_file, channel);
            if (data.Count()) SetInteger("ZD_DigitalNumberOfLines", data.columns, m_file, channel);
            if (m_inOneBlock) m_result = kErrKvsStandardLayout;
        }
        const TDImpPtr& element = GetEltTDRFromContainer(GetEltTDR(cluster, 1));
        if (!data.Count()) {
            // A table without data still leaves a channel.
            MakeChannel(0);
        } else if (m_inOneBlock && !compressed) {
            // The data is samples by lines, so its columns are the lines already and no
            // transposition is needed.
            WriteInOneBlock(data, element, kDigitalLine);
        } else {
            AutoDSHandle<> copy;  // the data of the caller must not change
            CheckKvs(DSCopyHandle(copy.Var(), table.data));
            CheckKvs(TransposeArray(copy.Var(), static_cast<int32_t>(element.DataSize())));
            // Described anew after the transposition, as the dimensions have changed places: 100
            // samples of 8 lines are now 8 rows of 100.
            WriteRows(DescribeArrayData(GetEltTDR(cluster, 1), copy.Var()), element, kDigitalLine, compressed);
        }
        // Moves past the names used here: 8 lines with transitions take 9.
        m_firstIndex += std::max<uint64_t>(m_channels.size() - before, 1);
    }

    // The name in a waveform's attributes, which only its first channel gets.
    std::string NameAmong(const QxVariant* attributes) const {
        // Names from the caller take precedence over the attributes. An empty text or an empty
        // array counts as none given.
        const bool named =
            m_names && (m_namesType.IsString()
                            ? !TextOf(*static_cast<const LStrHandle*>(m_names)).empty()
                            : !m_namesType.IsArrayOrSubArray() || DescribeArrayData(m_namesType, m_names).Count());
        // "name" is tried first. If neither attribute yields a text, the empty result makes NameOf
        // fall back on the usual names.
        for (const char* name : {"name", "ZD_ChannelName"}) {
            if (named || !attributes || !attributes->GetAttributeType(name).IsString()) continue;
            AutoDSHandle<LStrHandle> text;
            if (!attributes->GetAttribute(name, text.Var(), GetStringTDR())) return std::string(TextOf(text.Get()));
        }
        return {};
    }

    void WriteWaveform(const void* value, const TDImpPtr& type) {
        const KvsWaveform<const void> waveform(type, value);
        const QxVariant* const attributes = waveform.Attributes() ? *waveform.Attributes() : nullptr;
        const TDImpPtr& samples = waveform.SamplesType();
        const size_t first = m_channels.size();
        uint64_t count = 0;
        // Both members steer MakeChannel and so must be set before the first channel is made. They
        // are reset below, or they would affect the next value.
        m_ownName = NameAmong(attributes);
        m_isWaveform = true;
        if (samples.IsDigitalTable()) {
            const UHandle data = static_cast<const KvsDigitalTable*>(waveform.Samples())->data;
            // The block of an array begins with its dimension sizes. The first one here is the
            // number of samples.
            count = data ? static_cast<uint64_t>(*reinterpret_cast<const int32_t*>(*data)) : 0;
            WriteDigitalTable(waveform.Samples(), samples);
        } else {
            if (samples.IsArrayOrSubArray()) {
                const KvsArray array = DescribeArrayData(samples, waveform.Samples());
                count = array.Count();
                WriteChannel(0, array.data, array.stride, count, GetEltTDRFromContainer(samples));
                if (m_inOneBlock) m_result = kErrKvsStandardLayout;
            }
            // WriteDigitalTable advances the index itself, so this is done for other samples only.
            m_firstIndex++;
        }
        m_ownName.clear();
        m_isWaveform = false;
        // Every channel made for this waveform gets the same time axis and attributes. A waveform
        // without samples gets neither, so a later part with samples can still set the axis.
        for (size_t i = first; count && i < m_channels.size(); i++)
            DescribeWaveform(waveform, attributes, count, m_channels[i]);
    }

    // The first part that was written determines the time axis; later parts follow it.
    void DescribeWaveform(const KvsWaveform<const void>& waveform, const QxVariant* attributes, uint64_t count,
                          const Channel& channel) const {
        // Looks for kSamples both in the file and in the buffer, because the earlier part may have
        // been written out or not. If 1000 samples were described before, another 500 leave the
        // start, increment and count of 1000 as they are.
        uint64_t described = kKvsNone;
        if (channel.inFile != kKvsNone) KvsFilePropGetIdByNameA(kSamples, &described, m_file, channel.inFile);
        if (described == kKvsNone && FindKVRFProperty(kSamples, m_file, channel.object) == kKvsNone) {
            const ATime128 start = waveform.Start() ? *waveform.Start() : ATime128{};
            // The start time already holds the full time, so the offset is 0. ReadKVRFWaveform
            // adds the two.
            const double offset = 0, increment = waveform.Increment() ? *waveform.Increment() : 0;
            KvsPropSetA("wf_start_time", kKvsTimestamp, &start, m_file, channel.object);
            KvsPropSetA("wf_start_offset", kKvsDouble, &offset, m_file, channel.object);
            KvsPropSetA("wf_increment", kKvsDouble, &increment, m_file, channel.object);
            SetInteger(kSamples, count, m_file, channel.object);
        }
        // Attributes are written for later parts too, unlike the time axis.
        WriteAttributesAsKVRFProperties(attributes, m_file, channel.object, channel.inFile);
    }

    const uint64_t m_file;
    const std::string m_group;
    const void* const m_names;
    // A reference, so the type must outlive the writer. In KVSFileWrite it belongs to types.
    const TDImpPtr& m_namesType;
    const bool m_inOneBlock;
    uint64_t m_firstIndex = 0;  // of the first channel of the waveform or table that is being written
    std::string m_ownName;      // the name that this channel has got
    bool m_isWaveform = false;
    std::vector<Channel> m_channels;
    MgErr m_result = kErrNone;
};

}  // namespace

MgErr KVSFileWrite(uint32_t refnum, const void* value, const DSTM* types, int32_t valueType, const void* names,
                   void* namesOut, int32_t namesType, LStrHandle* group, int16_t layout) {
    return RunKvsNode(kClearKvsBuffer, [&](qxKvsFileLock& lock) {
        const uint64_t file = lock.LockRefnum(refnum);
        RejectAdvancedKVRFFile(file);
        if (!value) ThrowKvsError(kErrBadArg);
        if (layout == 1) FinishKVRFBufferTransaction(file);
        GetOrCreateKVRFGroup(TextIn(group), file);
        const TDImpPtr& nameType = DSTMGetTD(*types, static_cast<uint32_t>(namesType))->type;
        Writer writer(file, std::string(TextIn(group)), names, nameType, layout == 1);
        writer.Write(value, DSTMGetTD(*types, static_cast<uint32_t>(valueType))->type);
        // Reports the names that the channels really got, generated ones included.
        if (group || namesOut) ListBufferedChannelNames(group, namesOut, nameType, file);
        KvsFileBufFlush(0, file);
        // May be kErrKvsStandardLayout although the values have been written and flushed.
        return writer.Result();
    });
}
