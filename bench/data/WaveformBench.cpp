#include <cstring>
#include <vector>

#include "Bench.h"
#include "data/MeasurementData.h"
#include "data/WaveformObjects.h"
#include "tdcore/TDMeasureDataImp.h"

BENCH(WaveformRecord, "a million samples go to a client and back") {
    constexpr int32_t kSamples = 1000000;
    InitMDTClasses();
    void* object = nullptr;
    CreateWaveformObject(kMDTFloat64Waveform, false, &object);
    auto* const waveform = static_cast<QXWaveform*>(object);
    waveform->operations->resize(waveform, kSamples);
    std::vector<double> client(kSamples), other(kSamples);
    bench.Ours([&] {
        QXWaveformRecord record;
        waveform->operations->read(waveform, 0, &record);
        std::memcpy(client.data(), record.samples, kSamples * sizeof(double));
        Keep(client);
        std::memcpy(record.samples, client.data(), kSamples * sizeof(double));
        waveform->operations->write(waveform, &record);
    });
    bench.Against("memcpy", [&] {
        std::memcpy(client.data(), other.data(), kSamples * sizeof(double));
        Keep(client);
        std::memcpy(other.data(), client.data(), kSamples * sizeof(double));
        Keep(other);
    });
    waveform->operations->release(waveform);
    UninitMDTClasses();
}
