// Panels that are shown to remote viewers, and remote panels that are shown here.
#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <mutex>

#include "../../tests/context/Contexts.h"
#include "../../tests/panel/PanelOfVI.h"
#include "Bench.h"
#include "PanelApp.h"
#include "context/ContextService.h"
#include "execsys/ExecServices.h"
#include "linker/VILinkObj.h"
#include "panel/UpdateQueue.h"
#include "protocols/RemoteValues.h"
#include "server/Above.h"
#include "server/WebServer.h"
#include "vi/FPDCODataInterface.h"
#include "vi/VIKinds.h"
#include "vi/VISet.h"

constexpr int32_t kTimes = 100000;

BENCH(ReceivedValues, "showing 100,000 numbers that have come from another machine") {
    const PanelApp app;
    if (!app) return;
    StandardVI vi{LinkIdentity()};
    SetPanelTypes(vi, {GetFloat64TDR()});
    LoadPanelOf(vi, 1);
    FPControlDisplay display;
    display.valueSize = sizeof(double);
    display.bytes.resize(sizeof(double));
    bench.Ours([&] {
        for (int32_t i = 0; i < kTimes; i++) {
            display.bytes[0] = 0x40;
            display.bytes[1] = uint8_t(i);
            FinishScheduleUpdateDCODisplay(vi, display);
        }
    });
    auto* const value = static_cast<double*>(vi.FPData().GetDCORecord(0)->operate.data);
    // Ours is slower: it first converts the bytes to a separate value, so that damaged data don't change the control.
    bench.Against("setting them here", [&] {
        for (int32_t i = 0; i < kTimes; i++) {
            *value = i & 0xFF;
            DisplayOperateDataNow(vi, 0);
        }
    });
}

BENCH(CachedSnapshot, "100,000 times a picture of a panel that is there already") {
    const ExecServices services;  // they register this thread as the one that makes pictures
    const PanelApp app;
    if (!app) return;
    GetContextService()->Acquire();
    {
        const std::unique_ptr<VirtualInstrument> vi(NewTestVI("bench.vi", QXContextGetDefault()));
        SetPanelTypes(*vi, {GetFloat64TDR()});
        LoadPanelOf(*vi, 1);
        TestSetInsert(*vi);
        MgErr err = kErrNone;
        CreateVILinkObj(&err, *vi, kVILink, vi->Identity(), nullptr);  // makes it possible to find the VI by its name
        SetWebServerSettings({});
        const uint32_t png = 1, whole = 1;
        void* const first = SnapshotAcquire("bench.vi", &png, nullptr, nullptr, nullptr, &whole, 0);
        if (!first) std::abort();
        bench.Ours([&] {
            for (int32_t i = 0; i < kTimes; i++)
                SnapshotRelease(SnapshotAcquire("bench.vi", &png, nullptr, nullptr, nullptr, &whole, 0));
        });
        std::map<std::string, std::shared_ptr<std::string>> pictures{
            {"bench.vi", std::make_shared<std::string>("picture")}};
        std::mutex mutex;
        // Ours is slower: each time it reads the clock to see whether the picture is too old, and the settings of the
        // web server to see whether the VI may be shown.
        bench.Against("std::map under a mutex", [&] {
            for (int32_t i = 0; i < kTimes; i++) {
                std::shared_ptr<std::string> found;
                const std::lock_guard hold(mutex);
                found = pictures.find(std::string("bench.vi"))->second;
                Keep(found.get());
            }
        });
        SnapshotRelease(first);
        TestSetRemove(*vi);
    }
    GetContextService()->Release();
}
