#include "mgcore/ConfigManager.h"

#include <unistd.h>

#include <charconv>
#include <fstream>
#include <map>
#include <mutex>
#include <string>

#include "Bench.h"
#include "appcore/QXMGAppInterface.h"
#include "mgcore/CommandLine.h"
#include "mgcore/ConfigCoreTypes.h"
#include "mgcore/CoreServices.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ServiceRegistry.h"

constexpr int kSettings = 200;

BENCH(SettingRead, "100000 integer settings out of 200 against a locked map of texts") {
    const std::string file = "/tmp/qxrt-bench-" + std::to_string(getpid()) + ".conf";
    std::ofstream stream(file);
    stream << "[QXRT]\n";
    std::map<std::string, std::string> texts;
    for (int i = 0; i < kSettings; i++) {
        const std::string name = "Subsystem.Setting" + std::to_string(i);
        stream << name << "=" << i << "\n";
        texts[name] = std::to_string(i);
    }
    stream.close();
    SetPrefFilePath(file.c_str());
    MGSetApp(GetQXMGAppInterface());
    StartCoreServices();
    GetConfigManagerService()->Acquire();
    GetConfigCoreTypesService()->Acquire();

    static uint8_t names[kSettings][256];
    for (int i = 0; i < kSettings; i++) CToPStr(("Subsystem.Setting" + std::to_string(i)).c_str(), names[i]);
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
            const std::string& text = texts[std::string(reinterpret_cast<const char*>(name + 1), name[0])];
            int32_t value = 0;
            std::from_chars(text.data(), text.data() + text.size(), value);
            sum += value;
        }
        Keep(sum);
    });
    GetConfigCoreTypesService()->Release();
    GetConfigManagerService()->Release();  // the core services go on: other benchmarks hold handles
    SetPrefFilePath(nullptr);
    unlink(file.c_str());
}
