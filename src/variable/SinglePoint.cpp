/*
 * Keeps the newest value of a variable in one of several equal places, so that a new value doesn't
 * overwrite one being read. A writer claims a place that is neither newest nor in use, fills it
 * and publishes its index; a reader counts itself in at the newest place, which keeps writers off
 * until it leaves. Helpers on top of this turn program values into bytes and back, with variants
 * for arrays and waveforms. MakeRTFIFOHelper picks one, and CreateFIFO must succeed before Read or
 * Write.
 */
#include "variable/SinglePoint.h"

#include <sched.h>

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "data/MeasurementData.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"

namespace zd::variable::RT {

// Rounds the size up to a multiple of 16, so 20 becomes 32 and 16 stays. The memory starts as
// zeros, which is what a read before the first write finds. m_elementBytes must be declared before
// m_memory, whose size depends on it.
RTSinglePointImpl::RTSinglePointImpl(uint32_t elementBytes)
    : m_elementBytes((elementBytes + 15) & ~15u), m_memory(new uint8_t[size_t{m_elementBytes} * kPlaces]()) {
    for (uint32_t i = 0; i < kPlaces; i++) m_places[i].value = m_memory.get() + size_t{m_elementBytes} * i;
}

RTSinglePointImpl::Place* RTSinglePointImpl::BeginWrite() {
    for (;; sched_yield()) {  // waits only when more threads than there are places were stopped half way
        for (Place& place : m_places) {
            const auto isNewest = [&] { return &place == &m_places[m_newest.load(std::memory_order_acquire)]; };
            // Set anew for each place, because a failed exchange overwrites it with the users
            // found.
            uint32_t nobody = 0;
            if (isNewest() || !place.users.compare_exchange_strong(nobody, kWriting, std::memory_order_acq_rel))
                continue;
            // The place may have changed since the first check: another thread can fill it,
            // publish it and leave, so that the exchange finds no users again. Writing now would
            // destroy the newest value.
            if (!isNewest()) return &place;
            CancelWrite(&place);  // another thread has just published this place
        }
    }
}

void RTSinglePointImpl::EndWrite(Place* place, uint32_t bytes, const ATime128& time) {
    // Clears what a longer value left: after 12 bytes, a value of 8 bytes zeros bytes 8 to 11.
    // Arrays rely on this, as they are read at full length.
    if (bytes < place->bytes) std::memset(place->value + bytes, 0, place->bytes - bytes);
    place->bytes = bytes;
    place->time = time;
    place->isWritten = true;
    // Counts this thread as a reader: others can read even if it is stopped here.
    place->users.store(1, std::memory_order_release);
    // Comes last, because the release makes the plain fields set above visible to a reader that
    // loads this index with acquire.
    m_newest.store(static_cast<uint32_t>(place - m_places), std::memory_order_release);
    EndRead(place);
}

RTSinglePointImpl::Place* RTSinglePointImpl::BeginRead() {
    for (;;) {
        Place& place = m_places[m_newest.load(std::memory_order_acquire)];
        uint32_t users = place.users.load(std::memory_order_relaxed);
        // A failed exchange reloads the users and tries again. If a writer has claimed the place,
        // it is no longer the newest, so the outer loop fetches the index anew.
        while (!(users & kWriting)) {
            if (!place.users.compare_exchange_weak(users, users + 1, std::memory_order_acq_rel)) continue;
            // Once this reader is counted, no writer can claim the place, as that needs 0 users.
            // The index still has to be checked, since it may have moved on before the count went
            // up.
            if (&place == &m_places[m_newest.load(std::memory_order_acquire)]) return &place;
            EndRead(&place);  // the place may hold half of a value whose writing was given up
            break;
        }
    }
}

MgErr RTFIFOHelper::CreateFIFO() {
    try {
        m_value = std::make_unique<RTSinglePointImpl>(m_elementBytes);
        return kErrNone;
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

MgErr RTFIFOHelper::Read(void* value, ATime128* time, SpareValue* spare) {
    RTSinglePointImpl::Place* const place = m_value->BeginRead();
    const MgErr err = Take(value, *place, spare);
    if (!err && time) *time = place->time;
    // Must be read before EndRead, after which a writer may claim the place and change it.
    const bool isWritten = place->isWritten;
    m_value->EndRead(place);
    return err || isWritten ? err : kErrNoValueYet;
}

MgErr RTFIFOHelper::Write(const void* value) {
    ATime128 now = {};
    if (m_hasTime) GetCurrentATime128(&now);
    RTSinglePointImpl::Place* const place = m_value->BeginWrite();
    uint32_t bytes = 0;
    // If this fails, the place isn't published and readers go on getting the previous value.
    const MgErr err = Put(value, place->value, &bytes);
    if (err)
        m_value->CancelWrite(place);
    else
        m_value->EndWrite(place, bytes, now);
    return err;
}

MgErr RTFIFOHelper::Take(void* value, const RTSinglePointImpl::Place& place, SpareValue*) {
    std::memcpy(value, place.value, m_elementBytes);
    return kErrNone;
}
MgErr RTFIFOHelper::Put(const void* value, uint8_t* element, uint32_t* bytes) {
    *bytes = m_elementBytes;
    std::memcpy(element, value, m_elementBytes);
    return kErrNone;
}

MgErr RTFIFOHelper::NewSpare(SpareValue* spare) const {
    spare->value = DSNewPClr(m_type.DataSize());
    if (!spare->value) return kErrNoMemory;
    const MgErr err = m_type.InflateDefData(spare->value, false, true);
    // The null pointer makes a later FreeElement do nothing.
    if (err) DSDisposePtr(static_cast<UPtr>(std::exchange(spare->value, nullptr)));
    return err;
}
void RTFIFOHelper::FreeElement(SpareValue* spare) const {
    if (!spare->value) return;
    // After SwapOnce this is the value that the program had before its first read, no longer the
    // one from AllocElement.
    m_type.DeflateDataEx(spare->value, true);
    DSDisposePtr(static_cast<UPtr>(std::exchange(spare->value, nullptr)));
}
void RTFIFOHelper::SwapOnce(void* value, SpareValue* spare) const {
    // Swaps at the first read only, which gives the program the value with full room. A second
    // swap would hand the old one back.
    if (!spare->value || std::exchange(spare->isSwapped, true)) return;
    SwapBlock(value, spare->value, m_type.DataSize());
}

namespace {

// Gives a program's array this length, and the room for it. The program may have shortened the array since the last
// time.
MgErr SetLength(const TDImpPtr& type, UHandle* array, uint32_t offset, uint32_t elementBytes, uint32_t count) {
    // With an offset of 8 and 100 elements of 8 bytes this is 808. 64 bits keep the product from
    // wrapping.
    const int64_t needed = offset + int64_t{elementBytes} * count;
    // A handle that is large enough is kept and only its count changes, so reads into prepared
    // arrays take no memory.
    if (!*array || DSGetHandleSize(*array) < needed)
        if (const MgErr err = SetArraySizeFromTDPtr(type, array, count)) return err;
    if (*array) *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(count);
    return kErrNone;
}

class RTFIFOArrayHelper final : public RTFIFOHelper {
public:
    using RTFIFOHelper::RTFIFOHelper;

    MgErr AllocElement(SpareValue* spare) const override {
        const MgErr err = NewSpare(spare);
        return err ? err : SetFullLength(static_cast<UHandle*>(spare->value));
    }

protected:
    MgErr Take(void* value, const RTSinglePointImpl::Place& place, SpareValue* spare) override {
        SwapOnce(value, spare);
        auto* const array = static_cast<UHandle*>(value);
        if (const MgErr err = SetFullLength(array)) return err;
        // m_elementBytes covers the whole array, m_sizes.elementBytes a single element. With
        // length 0 the handle may be null, so nothing is copied.
        if (m_length) std::memcpy(**array + m_sizes.arrayOffset, place.value, m_elementBytes);
        return kErrNone;
    }
    // Copies the array's elements as far as there is room; missing elements are zeros.
    MgErr Put(const void* value, uint8_t* element, uint32_t* bytes) override {
        const UHandle array = *static_cast<const UHandle*>(value);
        // A null handle or a negative count means an empty array. With room for 4 elements of 8
        // bytes, an array of 6 gives 32 bytes and loses its last two; one of 3 gives 24.
        const uint32_t count =
            array ? static_cast<uint32_t>(std::max(*reinterpret_cast<const int32_t*>(*array), 0)) : 0;
        *bytes = std::min(count, m_length) * m_sizes.elementBytes;
        if (*bytes) std::memcpy(element, *array + m_sizes.arrayOffset, *bytes);
        return kErrNone;
    }

private:
    MgErr SetFullLength(UHandle* array) const {
        return SetLength(m_type, array, m_sizes.arrayOffset, m_sizes.elementBytes, m_length);
    }
};

class RTFIFOWaveformHelper final : public RTFIFOHelper {
public:
    RTFIFOWaveformHelper(const TDImpPtr& type, const RTFIFOElementSizes& sizes, uint32_t length, uint32_t points,
                         uint32_t elementBytes, bool hasTime)
        : RTFIFOHelper(type, sizes, length, elementBytes, hasTime),
          m_points(points),
          m_translator(type, elementBytes, length, sizes.sampleBytes, sizes.arrayOffset != 0) {}

    MgErr CreateFIFO() override {
        MgErr err = kErrNone;
        // The translator is set up once, even if the FIFO is created again.
        if (!m_isReady && !m_translator.Initialise(&err)) return err;
        m_isReady = true;
        return RTFIFOHelper::CreateFIFO();
    }
    MgErr AllocElement(SpareValue* spare) const override {
        if (const MgErr err = NewSpare(spare)) return err;
        // An offset of 0 stands for a single waveform, otherwise the value is an array of them,
        // each of which needs its own room for samples.
        if (!m_sizes.arrayOffset) return SetPoints(m_type, spare->value);
        auto* const array = static_cast<UHandle*>(spare->value);
        const TDImpPtr& waveform = GetEltTDRFromContainer(m_type);
        if (const MgErr err = SetArraySizeFromTDPtr(m_type, array, m_length)) return err;
        if (!*array) return kErrNone;
        *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(m_length);
        for (uint32_t i = 0; i < m_length; i++)
            if (const MgErr err = SetPoints(waveform, ArrayElts(m_type, *array) + size_t{i} * waveform.DataSize()))
                return err;
        return kErrNone;
    }

protected:
    MgErr Take(void* value, const RTSinglePointImpl::Place& place, SpareValue* spare) override {
        // Leaves the program's value and the spare alone; Read then answers kErrNoValueYet.
        if (!place.isWritten) return kErrNone;
        SwapOnce(value, spare);
        // Copying and translating must share one lock, or another reader could replace the records
        // in between.
        const std::lock_guard lock(m_readMutex);
        std::memcpy(m_translator.ScratchBuffer(), place.value, place.bytes);
        return m_translator.RecordsToWaveform(value, place.bytes);
    }
    MgErr Put(const void* value, uint8_t* element, uint32_t* bytes) override {
        // Writes straight into the claimed place, which no other thread uses, so this needs no
        // lock.
        return m_translator.WaveformToRecords(element, value, bytes);
    }

private:
    MgErr SetPoints(const TDImpPtr& waveform, void* value) const {
        const TDImpPtr samples = MakeArrayTD(1, WaveformSampleTD(waveform));
        // Samples follow the array's 32-bit count at their own alignment, hence the offset passed
        // below.
        UHandle* const y = &static_cast<WaveformRec*>(value)->y;
        return SetLength(samples, y, WaveformSampleTD(waveform).AlignOffset(sizeof(int32_t)), m_sizes.sampleBytes,
                         m_points);
    }

    const uint32_t m_points;
    bool m_isReady = false;
    std::mutex m_readMutex;  // guards the translator's buffer, which only readers use
    VesprilWaveformTranslator m_translator;
};

}  // namespace

MgErr MakeRTFIFOHelper(const TDImpPtr& type, uint32_t length, uint32_t points, bool hasTime,
                       std::unique_ptr<RTFIFOHelper>* helper) {
    RTFIFOElementSizes sizes;
    if (!IsRTFIFOType(type) || !GetRTFIFOElementSizes(type, &sizes)) return kErrGeneric;
    const bool isArray = type.IsArrayBase();
    if (!isArray) length = 1;
    // For 4 waveforms of 1000 samples, with 16 bytes each plus 8 per sample, one is 8016 and bytes
    // 32064. If one is within the limit, the product fits in 64 bits; if not, the first test below
    // refuses it anyway.
    const uint64_t one = sizes.elementBytes + uint64_t{sizes.sampleBytes} * points, bytes = one * length;
    if (one > INT32_MAX || bytes > INT32_MAX) return kErrNoMemory;
    const auto elementBytes = static_cast<uint32_t>(bytes);
    try {
        // Tested before isArray, since arrays of waveforms have samples too and need the
        // translator.
        if (sizes.sampleBytes)
            *helper = std::make_unique<RTFIFOWaveformHelper>(type, sizes, length, points, elementBytes, hasTime);
        else if (isArray)
            *helper = std::make_unique<RTFIFOArrayHelper>(type, sizes, length, elementBytes, hasTime);
        else
            *helper = std::make_unique<RTFIFOHelper>(type, sizes, length, elementBytes, hasTime);
        return kErrNone;
    } catch (const std::bad_alloc&) {
        return kErrNoMemory;
    }
}

}  // namespace zd::variable::RT
