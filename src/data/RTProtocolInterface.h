// What others tell a host over the protocol of real-time targets.
#pragma once
#include "mgcore/MgTypes.h"

class RTProtocolInterface {
public:
    virtual MgErr ChartHistoryReset(const void* dataSpace, int32_t terminal, int32_t object) = 0;

protected:
    ~RTProtocolInterface() = default;
};
