// An output that collects printed text in a long string while it is open.
#pragma once
#include "mgcore/StringOutput.h"

class LStrOutput final : public StringOutputBase {
public:
    LStrOutput() = default;
    ~LStrOutput() override;
    LStrOutput(const LStrOutput&) = delete;
    LStrOutput& operator=(const LStrOutput&) = delete;
    void SetOn(bool on) { m_on = on; }
    LStrHandle Text() const { return m_text; }  // borrowed; null while there is none
    void Open(int32_t mode) override;           // mode: truncating forgets the text

private:
    void VPrintData(const char* format, va_list args) override;

    bool m_on = false;
    LStrHandle m_text = nullptr;
};
