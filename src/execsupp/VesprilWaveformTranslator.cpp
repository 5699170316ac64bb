#include "execsupp/VesprilWaveformTranslator.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "data/MeasurementData.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"

namespace {
constexpr uint32_t kHeaderBytes = offsetof(WaveformRec, y);
static_assert(kHeaderBytes == 24);

uint32_t ArrayCount(UHandle array) {
    return array ? static_cast<uint32_t>(std::max(*reinterpret_cast<const int32_t*>(*array), 0)) : 0;
}
MgErr ResizeArray(const TDImpPtr& type, UHandle* array, uint32_t count) {
    if (const MgErr err = SetArraySizeFromTDPtr(type, array, count)) return err;
    if (*array) *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(count);
    return kErrNone;
}
}  // namespace

VesprilWaveformTranslator::VesprilWaveformTranslator(const TDImpPtr& type, uint32_t elementBytes, uint32_t waveforms,
                                                     uint32_t sampleBytes, bool isArray)
    : m_waveform(type.IsArray() ? GetEltTDRFromContainer(type) : type),
      m_elementBytes(elementBytes),
      m_count(waveforms),
      m_sampleBytes(sampleBytes),
      m_isArray(isArray) {
    const TDRead<TDAnalogWaveformImp> waveform(m_waveform);
    if (waveform && !waveform.IsOldFloat64Waveform()) m_samples = MakeArrayTD(1, WaveformSampleTD(m_waveform));
    if (isArray) m_array = type.IsArray() ? type : MakeArrayTD(1, type);
}

bool VesprilWaveformTranslator::Initialise(MgErr* failed) {
    *failed = kErrBadArg;
    if (!m_samples || GetEltTDRFromContainer(m_samples).DataSize() != m_sampleBytes || (m_isArray && !m_array)) {
        DbgMsg(kDWarn) << "Unexpected type descriptor encountered in VesprilWaveformTranslator";
        return false;
    }
    if (!m_count || m_elementBytes % m_count || m_elementBytes / m_count <= kHeaderBytes) return false;
    m_recordBytes = m_elementBytes / m_count;
    m_buffer.reset(new (std::nothrow) uint8_t[m_elementBytes]());
    *failed = m_buffer ? kErrNone : MgErr{kErrNoMemory};
    return m_buffer != nullptr;
}

uint32_t VesprilWaveformTranslator::WriteRecord(uint8_t* record, const void* waveform) const {
    const auto& value = *static_cast<const WaveformRec*>(waveform);
    std::memcpy(record, &value, kHeaderBytes);
    const uint32_t count = std::min(ArrayCount(value.y), (m_recordBytes - kHeaderBytes) / m_sampleBytes);
    if (count) std::memcpy(record + kHeaderBytes, ArrayElts(m_samples, value.y), size_t{count} * m_sampleBytes);
    return count * m_sampleBytes;
}

MgErr VesprilWaveformTranslator::ReadRecord(const uint8_t* record, uint32_t sampleBytes, void* waveform) const {
    auto& value = *static_cast<WaveformRec*>(waveform);
    const uint32_t count = sampleBytes / m_sampleBytes;
    if (const MgErr err = ResizeArray(m_samples, &value.y, count)) return err;
    std::memcpy(&value, record, kHeaderBytes);
    if (count) std::memcpy(ArrayElts(m_samples, value.y), record + kHeaderBytes, size_t{count} * m_sampleBytes);
    return kErrNone;
}

MgErr VesprilWaveformTranslator::WaveformToRecords(void* records, const void* value, uint32_t* bytes) const {
    *bytes = 0;
    if (!m_recordBytes) return kErrFIFONotInitialised;
    if (!records || !value) return kErrFIFONoWaveform;
    auto* record = static_cast<uint8_t*>(records);
    if (!m_isArray) {
        *bytes = kHeaderBytes + WriteRecord(record, value);
        return kErrNone;
    }
    const UHandle array = *static_cast<const UHandle*>(value);
    const uint8_t* const waveforms = ArrayElts(m_array, array);
    for (uint32_t i = 0; i < std::min(ArrayCount(array), m_count); i++, record += m_recordBytes) {
        const uint32_t used = kHeaderBytes + WriteRecord(record, waveforms + size_t{i} * m_waveform.DataSize());
        std::memset(record + used, 0, m_recordBytes - used);
        *bytes += m_recordBytes;
    }
    return kErrNone;
}

MgErr VesprilWaveformTranslator::RecordsToWaveform(void* value, uint32_t bytes) const {
    if (!m_recordBytes) return kErrFIFONotInitialised;
    bytes = std::min(bytes, m_elementBytes);
    if (!value || (!m_isArray && bytes < kHeaderBytes)) return kErrFIFONoWaveform;
    if (!m_isArray) return ReadRecord(m_buffer.get(), bytes - kHeaderBytes, value);
    auto* const array = static_cast<UHandle*>(value);
    const uint32_t count = bytes / m_recordBytes;
    if (const MgErr err = ResizeArray(m_array, array, count)) return err;
    for (uint32_t i = 0; i < count; i++)
        if (const MgErr err = ReadRecord(m_buffer.get() + size_t{i} * m_recordBytes, m_recordBytes - kHeaderBytes,
                                         ArrayElts(m_array, *array) + size_t{i} * m_waveform.DataSize()))
            return err;
    return kErrNone;
}
