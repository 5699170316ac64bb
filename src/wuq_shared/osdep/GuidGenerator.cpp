#include "wuq_shared/osdep/GuidGenerator.h"

#include <cstring>
#include <cwchar>

#include "wuq_shared/osdep/Clock.h"
#include "wuq_shared/osdep/HostInfo.h"
#include "wuq_shared/osdep/Thread.h"

namespace zd::pemso::osdep {

namespace {

constexpr int64_t kTicksPerSecond = 10000000;  // ticks of 100 ns
constexpr int64_t kTickNs = 100;
constexpr int64_t kSecondsFrom1601To1904 = 9561628800;
constexpr int64_t kTicksFrom1582To1601 = 5748192000000000;

// The common source of time values for all threads.
class TimeSource {
public:
    struct Value {
        int64_t time;  // ticks since 1582-10-15
        uint16_t clockSequence;
    };

    TimeSource() {
        const TimeValue128 now = GetCurrentTimeStamp();
        const auto fraction = static_cast<unsigned __int128>(now.fraction) * kTicksPerSecond + (uint64_t{1} << 63);
        m_offset = (now.seconds + kSecondsFrom1601To1904) * kTicksPerSecond + static_cast<int64_t>(fraction >> 64) -
                   GetMonotonicTicks(kTickNs);
        m_lastTime = Now() - 1;
        QXGuidType random;
        QXGuidGenerate(&random);
        m_clockSequence = random.data2;
    }

    Value Next() {
        const MutexScope scope(m_mutex);
        int64_t now = Now();
        while (now == m_lastTime) {
            Thread::Yield();
            now = Now();
        }
        if (m_lastTime > now) m_clockSequence++;
        m_lastTime = now;
        return {now + kTicksFrom1582To1601, static_cast<uint16_t>(m_clockSequence & 0x3FFF)};
    }

private:
    int64_t Now() const { return GetMonotonicTicks(kTickNs) + m_offset; }

    Mutex m_mutex;
    int64_t m_offset;  // the difference between the monotonic clock and ticks since 1601
    int64_t m_lastTime;
    uint16_t m_clockSequence;
};

}  // namespace

void MakeGuidNode(const wchar_t* mac, uint8_t node[6]) {
    unsigned bytes[6];
    int length = 0;
    const bool valid = std::swscanf(mac, L"%2x:%2x:%2x:%2x:%2x:%2x%n", &bytes[0], &bytes[1], &bytes[2], &bytes[3],
                                    &bytes[4], &bytes[5], &length) == 6 &&
                       length == 17 && !mac[length];
    if (valid) {
        for (int i = 0; i < 6; i++) node[i] = static_cast<uint8_t>(bytes[i]);
        return;
    }
    QXGuidType random;
    QXGuidGenerate(&random);
    std::memcpy(node, random.data4, 6);
    node[0] |= 1;  // marks a multicast address, which no adapter has
}

void GenerateGuid(QXGuidType* guid) {
    static TimeSource& source = *new TimeSource;  // is never destroyed, as threads may need it to the end
    const TimeSource::Value value = source.Next();
    guid->data1 = static_cast<uint32_t>(value.time);
    guid->data2 = static_cast<uint16_t>(value.time >> 32);
    guid->data3 = static_cast<uint16_t>((value.time >> 48 & 0xFFF) | 0x1000);
    guid->data4[0] = static_cast<uint8_t>(value.clockSequence >> 8 | 0x80);
    guid->data4[1] = static_cast<uint8_t>(value.clockSequence);
    const Vector<WideString> macs = HostInfo::Get().GetMACAddresses();
    MakeGuidNode(macs.IsEmpty() ? L"" : macs[0].CStr(), guid->data4 + 2);
}

}  // namespace zd::pemso::osdep
