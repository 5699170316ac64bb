// Reads what the kernel has recorded on one processor, page by page.
//
// Page:   0 u64 time | 8 u64 commit, whose low 20 bits count the data bytes | 16 records
// Record: u32 header: type in the low 5 bits, time delta above | what the type says
//   0        data; the next word is their length, itself included
//   1 to 28  data of so many words
//   29       padding: to the end of the page when the delta is 0, else the next word is its length
//   30       the next word holds the upper bits of the delta
//   31       the same, but of a time instead of a delta
#pragma once
#include "mgcore/MgTypes.h"

namespace LinuxTracing {

constexpr uint64_t kNoTime = UINT64_MAX;

class RawTraceProcessor {
public:
    explicit RawTraceProcessor(uint32_t cpu) : m_cpu(cpu) {}
    ~RawTraceProcessor() { Close(); }
    RawTraceProcessor(const RawTraceProcessor&) = delete;
    RawTraceProcessor& operator=(const RawTraceProcessor&) = delete;

    bool Open();
    // Damaged pages throw 116, also in the functions below.
    void ReadPage();  // closes the object when there is no more
    void PlaceOnData();
    void Advance();  // moves to the next data record, or closes the object

    bool IsOpen() const { return m_file >= 0; }
    uint32_t Cpu() const { return m_cpu; }
    uint64_t Time() const { return m_time; }  // the time of the current record in ns; kNoTime when closed

    // The data of the current record.
    const uint8_t* Data() const { return m_data; }
    uint32_t DataSize() const { return m_dataSize; }

private:
    void Close();
    uint32_t WordAt(uint32_t position) const;

    uint32_t m_cpu;
    int m_file = -1;
    uint64_t m_time = kNoTime;
    uint32_t m_position = 0;  // the offset of the current record from the first one
    uint32_t m_commit = 0;    // the size of all records
    uint32_t m_size = 0;      // the size of the current record
    const uint8_t* m_data = nullptr;
    uint32_t m_dataSize = 0;
    alignas(8) uint8_t m_page[4096];
};

}  // namespace LinuxTracing
