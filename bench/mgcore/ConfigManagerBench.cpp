#include "mgcore/ConfigManager.h"

#include <unistd.h>

#include <charconv>
#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>
#include <string>

#include "Bench.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/ServiceRegistry.h"

namespace {

constexpr int kSettings = 200;

std::string NameOf(int setting) {
    return "Subsystem.Setting" + std::to_string(setting);
}

// Compares with a map of texts that has a lock.
void ReadSettings(Bench& bench, const std::map<std::string, std::string>& texts) {
    static uint8_t names[kSettings][256];
    for (int i = 0; i < kSettings; i++) CToPStr(NameOf(i).c_str(), names[i]);
    bench.Ours([] {
        int64_t sum = 0;
        for (int i = 0; i < 100000; i++) {
            int32_t value = 0;
            CfgGetDefault(FourCC("I32 "), names[i % kSettings], &value);
            sum += value;
        }
        Keep(sum);
    });
    bench.Against("std::map", [&texts] {
        static std::mutex mutex;
        int64_t sum = 0;
        for (int i = 0; i < 100000; i++) {
            const uint8_t* name = names[i % kSettings];
            std::lock_guard hold(mutex);
            const auto found = texts.find(std::string(reinterpret_cast<const char*>(name + 1), name[0]));
            if (found == texts.end()) continue;
            int32_t value = 0;
            std::from_chars(found->second.data(), found->second.data() + found->second.size(), value);
            sum += value;
        }
        Keep(sum);
    });
}

}  // namespace

// Ours is slower: each reading locks the settings in memory, the file and the types of values, and reads the clock to
// decide whether to check the file again.
BENCH(SettingRead, "100000 integer settings out of 200") {
    const std::string file = "/tmp/qxrt-bench-" + std::to_string(getpid()) + ".conf";
    std::ofstream stream(file);
    stream << "[QXRT]\n";
    std::map<std::string, std::string> texts;
    for (int i = 0; i < kSettings; i++) {
        stream << NameOf(i) << "=" << i << "\n";
        texts[NameOf(i)] = std::to_string(i);
    }
    stream.close();
    GetConfigCoreTypesService()->Release();
    GetConfigManagerService()->Release();
    SetPrefFilePath(file.c_str());
    GetConfigManagerService()->Acquire();
    GetConfigCoreTypesService()->Acquire();
    int32_t last = 0;
    CfgGetDefault(FourCC("I32 "), NameOf(kSettings - 1).c_str(), &last);
    if (last != kSettings - 1) std::abort();  // it has read another file
    ReadSettings(bench, texts);
    unlink(file.c_str());
}

// Ours is slower for the same reasons.
BENCH(SettingWithoutFile, "the same when there is no settings file") {
    ReadSettings(bench, {});
}
