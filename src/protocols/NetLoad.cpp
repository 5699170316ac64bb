/*
 * Adds traffic to a ring with one sample for each second, and sums the ring into intervals on
 * request. The samples use the monotonic clock while Since takes and returns system time, so it
 * works out the offset between both anew at each call.
 */
#include "protocols/NetLoad.h"

#include <algorithm>

#include "mgcore/Time.h"
#include "qxrt/Time.h"

static int64_t NowInSeconds() {
    return MonotonicMs() / 1000;
}

void NetLoadRecord::Add(uint32_t bytes) {
    const int64_t now = NowInSeconds();
    if (!m_samples.empty() && m_samples[m_newest].second == now) {
        m_samples[m_newest].bytes += bytes;
        return;
    }
    if (m_samples.size() < kMost) {
        m_newest = static_cast<uint32_t>(m_samples.size());
        m_samples.push_back({now, bytes});
        return;
    }
    m_newest = (m_newest + 1) % kMost;
    m_samples[m_newest] = {now, bytes};
}

NetLoadRecord::Series NetLoadRecord::Since(uint32_t start, uint32_t intervalSeconds) const {
    const int64_t now = TimeInSecs(), offset = now - NowInSeconds();
    if (m_samples.empty()) return {static_cast<uint32_t>(now), {}};
    const int64_t from = start - offset, interval = std::max(intervalSeconds, 1u);
    const int64_t newest = m_samples[m_newest].second;
    if (newest < from) return {start, {}};
    int64_t first = newest;
    for (const Sample& one : m_samples)
        if (one.second >= from) first = std::min(first, one.second);
    // Samples at seconds 100, 103 and 107 with an interval of 5 give 7 / 5 + 1 = 2 values: the
    // first two samples share value 0, the third goes to value 1.
    Series series{static_cast<uint32_t>(first + offset),
                  std::vector<uint32_t>(size_t((newest - first) / interval + 1))};
    for (const Sample& one : m_samples)
        if (one.second >= from) series.values[size_t((one.second - first) / interval)] += one.bytes;
    return series;
}
