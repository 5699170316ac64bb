// Collects the messages that the code under test reports.
#pragma once
#include <mutex>
#include <string>
#include <vector>

#include "mgcore/DebugStream.h"

class DebugCapture {  // one at a time
public:
    struct Message {
        std::string file;
        int32_t severity;
        std::string text;
    };
    DebugCapture() {
        Messages().clear();
        SetDebugOutputProc([](const char* file, int32_t, int32_t severity, uint32_t, const char* text, void*) {
            static std::mutex programs;  // several may report at a time
            const std::lock_guard lock(programs);
            Messages().push_back({file, severity, text});
        });
    }
    ~DebugCapture() { SetDebugOutputProc(nullptr); }

    bool Has(int32_t severity, const std::string& text) const {
        for (const Message& message : Messages())
            if (message.severity == severity && message.text == text) return true;
        return false;
    }
    static std::vector<Message>& Messages() {
        static std::vector<Message> messages;
        return messages;
    }
};
