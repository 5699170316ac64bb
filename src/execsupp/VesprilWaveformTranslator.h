// Waveforms as elements of real-time FIFOs, which have one size. An element is made of as many records as there are
// waveforms in it: 0 t0, a time stamp | 16 dt, a double | 24 the samples, in arrays followed by zeros up to the next
// record.
#pragma once
#include <cstdint>
#include <memory>

#include "tdcore/TDImpPtr.h"

class VesprilWaveformTranslator {  // has one buffer, so it has one user at a time
public:
    // type: a waveform, or an array of waveforms.
    VesprilWaveformTranslator(const TDImpPtr& type, uint32_t elementBytes, uint32_t waveforms, uint32_t sampleBytes,
                              bool isArray);
    bool Initialise(MgErr* failed);

    uint8_t* ScratchBuffer() const { return m_buffer.get(); }  // has room for one element
    // Leaves out what has no room.
    MgErr WaveformToRecords(void* records, const void* value, uint32_t* bytes) const;
    MgErr RecordsToWaveform(void* value, uint32_t bytes) const;  // reads the buffer

private:
    uint32_t WriteRecord(uint8_t* record, const void* waveform) const;  // answers the size of its samples in bytes
    MgErr ReadRecord(const uint8_t* record, uint32_t sampleBytes, void* waveform) const;

    TDImpPtr m_waveform, m_samples, m_array;  // m_array is for arrays of waveforms only
    const uint32_t m_elementBytes, m_count, m_sampleBytes;
    const bool m_isArray;
    uint32_t m_recordBytes = 0;
    std::unique_ptr<uint8_t[]> m_buffer;
};
