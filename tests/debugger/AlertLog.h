// Alerts go to the log as long as it lives: nobody answers them.
#pragma once
#include <algorithm>
#include <string>
#include <utility>

#include "DebugCapture.h"
#include "debugger/ErrorTools.h"

class AlertLog {
public:
    ~AlertLog() { gDebugSwitches.unattended = m_before; }

    bool Has(const std::string& part = "") const {
        return std::ranges::any_of(DebugCapture::Messages(), [&](const DebugCapture::Message& one) {
            return one.text.starts_with("gUnattended: (") && one.text.find(part) != one.text.npos;
        });
    }

private:
    const int32_t m_before = std::exchange(gDebugSwitches.unattended, 1);
    const DebugCapture m_messages;
};
