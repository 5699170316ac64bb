// Values of many channels come in one call of the library: those with the output's type to their places, others to a
// buffer from which they are converted.
#pragma once
#include <vector>

#include "kvrf/KvsLibrary.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/TDImpPtr.h"

class kvsLoadBuf {
public:
    // type: what the channel holds. Throws -2525 when elements cannot hold that.
    kvsLoadBuf(uint64_t channel, void* destination, uint64_t count, const TDImpPtr& element, uint32_t type);
    uint64_t Channel() const { return m_channel; }
    void* Target() const { return m_buffer ? m_buffer.Get() : m_destination; }
    void Convert();

private:
    uint64_t m_channel;
    void* m_destination;
    uint64_t m_count;
    TDImpPtr m_element;
    uint32_t m_type;
    AutoDSPtr<> m_buffer;
};
using loadBufsVect = std::vector<kvsLoadBuf>;

// Which part of each channel is wanted.
struct KvsRange {
    uint64_t offset = 0;
    int64_t count = -1;  // all
    KvsRange() = default;
    KvsRange(const int64_t* offset, const int64_t* count);  // null for the defaults; throws 1 for what cannot be
};
uint64_t CountKVRFValues(const KvsRange& range, uint64_t file, uint64_t channel);  // that a read delivers
uint32_t KVRFTypeOfChannel(uint64_t file, uint64_t channel);  // throws for those that cannot be read

// Carries out all reads and empties the list. They are those of all channels with values from the first one on, in
// their order.
void ReadKVRFLoadBuffers(uint64_t file, const KvsRange& range, loadBufsVect* buffers);
void ReadKVRFStrings(uint64_t file, uint64_t channel, uint64_t offset, uint64_t count, void* destination,
                     const TDImpPtr& element);
void UpdateKVRFEndOfData(bool* atEnd, const KvsRange& range, uint64_t file, uint64_t channel);
