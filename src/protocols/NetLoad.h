// Counts the bytes that a connection has carried in each second, for the last seconds with traffic. On the UI thread.
#pragma once
#include <cstdint>
#include <vector>

class NetLoadRecord {
public:
    static constexpr uint32_t kMost = 240;  // seconds with traffic

    void Add(uint32_t bytes);
    struct Series {
        uint32_t start = 0;            // TimeInSecs()
        std::vector<uint32_t> values;  // one for each interval since start; empty when there was no traffic
    };
    Series Since(uint32_t start, uint32_t intervalSeconds) const;

private:
    struct Sample {
        int64_t second;  // of the monotonic clock, since the system's clock may be set back
        uint32_t bytes;
    };
    std::vector<Sample> m_samples;  // a ring once it is full
    uint32_t m_newest = 0;
};

struct NetLoad {
    NetLoadRecord sent, received;
};
