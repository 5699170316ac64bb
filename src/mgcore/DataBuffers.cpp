// Fast paths look only at the window between m_next and m_end. So an error closes it: m_end = m_next.
#include "mgcore/DataBuffers.h"

#include <algorithm>
#include <new>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"

namespace {
constexpr size_t kGrowStep = 4096;  // the least growth; large outputs grow by half, so that they are rarely moved
constexpr size_t kCountSize = sizeof(int32_t);  // the count in front of a long string's bytes
}  // namespace

void ReportStreamEnd(const char* className, MgErr error) {
    if (error) DbgMsg(kDPrintf) << className << " finished with " << error << " error";
}

// ---- Input ----

void BlockInputBuf::SetData(const uint8_t* data, size_t size) {
    m_start = m_next = data;
    m_end = data + size;
}

void BlockInputBuf::Fail(MgErr error) {
    m_error = error;
    m_end = m_next;
}

const uint8_t* BlockInputBuf::GetBytes(size_t count, MgErr* error, size_t* got, bool peek) {
    if (got) *got = 0;
    const size_t left = static_cast<size_t>(m_end - m_next);
    if (count > left && !got && !m_error) Fail(kErrPastEnd);
    *error = m_error;
    if (count > left) count = left;
    if (m_error || count == 0) return nullptr;
    if (got) *got = count;
    const uint8_t* bytes = m_next;
    if (!peek) m_next += count;
    return bytes;
}

MemInputBuf::MemInputBuf(const void* data, size_t size) {
    if (data && size) SetData(static_cast<const uint8_t*>(data), size);
}

MemInputBuf::~MemInputBuf() {
    ReportStreamEnd("MemInputBuf", m_error);
}

LStrInputBuf::LStrInputBuf(LStrHandle* text) : m_handle(*text) {
    *text = nullptr;
    if (m_handle) {
        const int32_t count = (*m_handle)->cnt;
        SetData((*m_handle)->str, count > 0 ? static_cast<size_t>(count) : 0);
    } else {
        Fail(kErrBadArg);
    }
}

LStrInputBuf::~LStrInputBuf() {
    if (m_handle) DSDisposeHandle(reinterpret_cast<UHandle>(m_handle));
    ReportStreamEnd("LStrInputBuf", m_error);
}

LStrHandle LStrInputBuf::ReleaseHandle() {
    LStrHandle handle = m_handle;
    m_handle = nullptr;
    Fail(kErrBadArg);
    return handle;
}

// ---- Output ----

uint8_t* PreflightOutputBuf::Reserve(size_t count, MgErr* error) {
    *error = kErrNone;
    if (__builtin_add_overflow(m_count, count, &m_count)) {
        m_count = UINT64_MAX;
        *error = kErrNoMemory;  // no real output could be so large
    }
    return nullptr;
}

StaticOutputBuf::StaticOutputBuf(void* buffer, size_t size) : m_start(static_cast<uint8_t*>(buffer)) {
    m_next = m_start;
    m_end = m_start ? m_start + size : nullptr;
}

StaticOutputBuf::~StaticOutputBuf() {
    ReportStreamEnd("StaticOutputBuf", m_error);
}

uint8_t* StaticOutputBuf::Reserve(size_t count, MgErr* error) {
    uint8_t* bytes = count && !m_error ? ReserveFast(count) : nullptr;
    if (count && !bytes && !m_error) {
        m_error = kErrPastEnd;
        m_end = m_next;
    }
    *error = m_error;
    return bytes;
}

GrowingOutputBuf::~GrowingOutputBuf() {
    if (m_handle) DSDisposeHandle(m_handle);
}

void GrowingOutputBuf::Fail(MgErr error) {
    m_error = error;
    m_end = m_next;
}

void GrowingOutputBuf::SetHandle(UHandle handle, size_t capacity) {
    m_handle = handle;
    if (!handle) return Fail(kErrNoMemory);
    m_start = m_next = *handle + m_headerSize;
    m_end = m_start + capacity;
}

uint8_t* GrowingOutputBuf::Reserve(size_t count, MgErr* error) {
    if (!m_error && count > static_cast<size_t>(m_end - m_next)) {
        const size_t used = Count();
        if (!m_handle) {
            Fail(kErrBadArg);
        } else if (count > m_mostBytes - used) {
            Fail(kErrPastEnd);
        } else {
            const size_t end = used + count;
            const size_t capacity = end + std::min(std::max(kGrowStep, end / 2), m_mostBytes - end);
            if (MgErr err = DSSetHandleSize(m_handle, m_headerSize + capacity)) {
                Fail(err);
            } else {
                m_start = *m_handle + m_headerSize;
                m_next = m_start + used;
                m_end = m_start + capacity;
            }
        }
    }
    *error = m_error;
    return m_error || count == 0 ? nullptr : ReserveFast(count);
}

// The window is closed, too: the next reservation must find where the handle's data have moved.
UHandle GrowingOutputBuf::TrimHandle() {
    if (m_error || !m_handle) return nullptr;
    m_end = m_next;
    if (MgErr err = DSSetHandleSize(m_handle, m_headerSize + Count())) Fail(err);
    return m_error ? nullptr : m_handle;
}

HandleOutputBuf::HandleOutputBuf(size_t capacity) : GrowingOutputBuf(0, PTRDIFF_MAX) {
    SetHandle(DSNewHandle(capacity), capacity);
}

HandleOutputBuf::~HandleOutputBuf() {
    ReportStreamEnd("HandleOutputBuf", m_error);
}

UHandle HandleOutputBuf::ReleaseHandle(bool detach) {
    UHandle handle = TrimHandle();
    if (handle && detach) m_handle = nullptr;
    return handle;
}

LStrOutputBuf::LStrOutputBuf(LStrHandle existing, size_t capacity) : GrowingOutputBuf(kCountSize, INT32_MAX) {
    if (existing && capacity == 0) {
        const size_t size = static_cast<size_t>(DSGetHandleSize(reinterpret_cast<UHandle>(existing)));
        capacity = size > kCountSize ? std::min<size_t>(size - kCountSize, INT32_MAX) : 0;
    } else if (capacity == 0) {
        capacity = kGrowStep;
    }
    m_handle = reinterpret_cast<UHandle>(existing);  // belongs to the buffer from here on, whatever fails below
    const MgErr err =
        capacity > INT32_MAX ? kErrNoMemory : DSSetHandleSizeOrNewHandle(&m_handle, kCountSize + capacity);
    if (err) {
        Fail(err);
    } else {
        SetHandle(m_handle, capacity);
    }
}

LStrOutputBuf::~LStrOutputBuf() {
    ReportStreamEnd("LStrOutputBuf", m_error);
}

LStrHandle LStrOutputBuf::ReleaseHandle(bool detach) {
    LStrHandle handle = reinterpret_cast<LStrHandle>(TrimHandle());
    if (!handle) return nullptr;
    (*handle)->cnt = static_cast<int32_t>(Count());
    if (detach) m_handle = nullptr;
    return handle;
}
