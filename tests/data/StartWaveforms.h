// The types of measurement data, for tests that use them or make them.
#pragma once
#include <gtest/gtest.h>

#include <string>

#include "data/MeasurementData.h"

struct StartWaveforms {  // after the type manager
    StartWaveforms() {
        EXPECT_EQ(0, InitMDTClasses());
    }
    ~StartWaveforms() {
        UninitMDTClasses();
    }
};

// XML text with a waveform, as it once was written: it begins with a number of seconds, and has a sixth element.
inline std::string WithOldWaveform(std::string text, const char* seconds) {
    const auto replace = [&text](const std::string& from, const std::string& to) {
        text.replace(text.find(from), from.size(), to);
    };
    const size_t start = text.find("<Timestamp>"), end = text.find("</Timestamp>\n");
    text.replace(start, end + 13 - start, std::string("<DBL><Name></Name><Val>") + seconds + "</Val></DBL>");
    replace("<NumElts>5", "<NumElts>6");
    text.insert(text.rfind("</Cluster>", text.find("</DBLWaveform>")),
                "<Cluster><Name>hi res t0</Name><NumElts>0</NumElts></Cluster>");
    replace("<DBLWaveform>", "<WDT>");
    replace("</DBLWaveform>", "</WDT>");
    return text;
}
