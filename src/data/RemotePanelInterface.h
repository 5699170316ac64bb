// What others tell the remote panels. A chart is told by the indices of its terminal and of its object in it.
#pragma once
#include <cstdint>

class RemotePanelInterface {
public:
    // Clients that show the VI of a data space reset the chart; nothing happens when an index is negative.
    virtual void ChartHistoryReset(const void* dataSpace, int32_t terminal, int32_t object) = 0;

protected:
    ~RemotePanelInterface() = default;
};
