// Reads the values of many channels with one call of the library. Values of the output's type go straight to their
// places; others go to a buffer, and are converted.
#pragma once
#include <vector>

#include "kvrf/KvsLibrary.h"
#include "mgcore/MemoryManager.h"
#include "tdcore/TDImpPtr.h"

class kvsLoadBuf {
public:
    // type: of the channel's values. Throws kErrKvsWrongType when elements can't hold them.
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

// The part that is read of each channel.
struct KvsRange {
    uint64_t offset = 0;
    int64_t count = -1;  // -1: all values
    KvsRange() = default;
    // Null for the defaults; throws kErrBadArg for impossible values.
    KvsRange(const int64_t* offset, const int64_t* count);
};
// The number of values that a read delivers.
uint64_t CountKVRFValues(const KvsRange& range, uint64_t file, uint64_t channel);
uint32_t KVRFTypeOfChannel(uint64_t file, uint64_t channel);  // throws for channels that can't be read

// Carries out all reads and empties the list. It must hold all channels with values, from the first one on, in their
// order.
void ReadKVRFLoadBuffers(uint64_t file, const KvsRange& range, loadBufsVect* buffers);
void ReadKVRFStrings(uint64_t file, uint64_t channel, uint64_t offset, uint64_t count, void* destination,
                     const TDImpPtr& element);
void UpdateKVRFEndOfData(bool* atEnd, const KvsRange& range, uint64_t file, uint64_t channel);
