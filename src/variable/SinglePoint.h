// The newest value of a real-time variable. Threads write and read it without waiting for each other: a value is copied
// into a free place and then published; threads that still read the former value keep its place.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>

#include "execsupp/VesprilWaveformTranslator.h"
#include "qxrt/Time.h"
#include "sync/RTFIFOTypes.h"

namespace zd::variable::RT {

class RTSinglePointImpl {
public:
    struct Place {
        std::atomic<uint32_t> users;  // number of readers, or kWriting
        uint32_t bytes;               // size of the value; zeros follow it
        bool isWritten;
        ATime128 time;
        uint8_t* value;
    };
    explicit RTSinglePointImpl(uint32_t elementBytes);  // throws std::bad_alloc

    Place* BeginWrite();  // answers room for one element
    void EndWrite(Place* place, uint32_t bytes, const ATime128& time);
    void CancelWrite(Place* place) { place->users.store(0, std::memory_order_release); }
    Place* BeginRead();  // never null
    void EndRead(Place* place) { place->users.fetch_sub(1, std::memory_order_release); }

private:
    static constexpr uint32_t kPlaces = 6, kWriting = 0x80000000;
    const uint32_t m_elementBytes;
    const std::unique_ptr<uint8_t[]> m_memory;
    Place m_places[kPlaces] = {};
    std::atomic<uint32_t> m_newest{0};
};

// Room for a value of full size, which each reading node keeps. At the first read it changes places with the program's
// value; from then on reading takes no memory.
struct SpareValue {
    void* value = nullptr;
    bool isSwapped = false;
};

// Moves values between programs and the variable.
class RTFIFOHelper {
public:
    RTFIFOHelper(const TDImpPtr& type, const RTFIFOElementSizes& sizes, uint32_t length, uint32_t elementBytes,
                 bool hasTime)
        : m_type(type), m_sizes(sizes), m_length(length), m_elementBytes(elementBytes), m_hasTime(hasTime) {}
    virtual ~RTFIFOHelper() = default;

    virtual MgErr AllocElement(SpareValue*) const { return kErrNone; }
    void FreeElement(SpareValue* spare) const;
    virtual MgErr CreateFIFO();
    virtual void DeleteFIFO() { m_value.reset(); }
    MgErr Read(void* value, ATime128* time, SpareValue* spare);
    MgErr Write(const void* value);

protected:
    virtual MgErr Take(void* value, const RTSinglePointImpl::Place& place, SpareValue* spare);
    virtual MgErr Put(const void* value, uint8_t* element, uint32_t* bytes);
    MgErr NewSpare(SpareValue* spare) const;
    void SwapOnce(void* value, SpareValue* spare) const;

    const TDImpPtr m_type;
    const RTFIFOElementSizes m_sizes;
    const uint32_t m_length;  // length of arrays; 1 for other types
    const uint32_t m_elementBytes;

private:
    const bool m_hasTime;
    std::unique_ptr<RTSinglePointImpl> m_value;
};

// length: of arrays. points: of waveforms. Answers kErrGeneric for a type that no real-time variable has.
MgErr MakeRTFIFOHelper(const TDImpPtr& type, uint32_t length, uint32_t points, bool hasTime,
                       std::unique_ptr<RTFIFOHelper>* helper);

}  // namespace zd::variable::RT
