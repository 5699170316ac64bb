// The cost of allowing others to view a panel.
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include "Bench.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ExecServices.h"
#include "execsys/LoadedVI.h"
#include "network/connect.h"
#include "network/socket.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "tdcore/TypeManager.h"
#include "vi/Above.h"
#include "vi/Notifications.h"
#include "windows/MainLoop.h"

namespace {

int64_t Nothing(DSHeader*, QE*, int64_t) {
    return kEndOfDiagram;
}

// Starts what the benchmarks here need and stops it in reverse order. The member at the end is
// constructed before the body of the constructor runs and destroyed after that of the destructor,
// so the execution services outlive the others.
struct Services {
    Services() {
        GetTypeManagerService()->Acquire();
        GetMainLoopService()->Acquire();
        GetConnectionManagerService()->Acquire();
        InitCleanupProcManager();
    }
    ~Services() {
        // Runs first, while the services that are stopped below are still there.
        DeliverWhatIsPosted();
        DisposeCleanupProcManager();
        GetConnectionManagerService()->Release();
        GetMainLoopService()->Release();
        GetTypeManagerService()->Release();
    }
    const ExecServices services;
};

}  // namespace

BENCH(ImageOfVI, "the image of a VI of 20 MB") {
    constexpr size_t kSize = 20 << 20;
    const Services services;
    const std::string name = std::filesystem::temp_directory_path() / ("bench" + std::to_string(getpid()) + ".vi");
    // The temporary stream is closed at the end of the statement, so the 20 << 20 = 20,971,520
    // bytes are written before the file is used.
    std::ofstream(name) << std::string(kSize, 'x');
    {
        LoadedVI shown(Nothing, {{GetFloat64TDR(), true}});
        shown.Init();
        shown.vi.SetIdentity(LinkIdentity::InitFromPath(AutoPath(PathRef(name, PathRefFormatUnix())), 0));
        // A connected pair takes the place of the network: ends[1] goes to the connection manager,
        // while ends[0] stays here as the viewer's end and is closed by hand below.
        int ends[2];
        MustBe(!socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends));
        uint32_t socket = 0;
        MustBe(!NCAcceptConn(new QXSocket(ends[1]), &socket));
        const Held<FPServerConnection> connection =
            FPServerConnection::Make(GetFPProtocolGlobals(), {}, "viewer", socket);
        bench.Ours([&] {
            // Holds the packet of one round and frees it when the round ends, so that images of 20
            // MB don't pile up.
            AutoDSHandle<> packet;
            MustBe(!FPServerBuildVIImage(*connection, &shown.vi, "bench.vi", 1, &packet));
        });
        const std::string file(kSize, 'x');
        bench.Against("memcpy", [&] {
            const AutoDSHandle<> copy(DSNewHandle(kSize));
            std::memcpy(*copy, file.data(), kSize);
            Keep(**copy);
        });
        // Closes the connection while the VI and the viewer's end still exist.
        connection->CloseNow(kErrNone);
        close(ends[0]);
    }
    std::filesystem::remove(name);
}

BENCH(ValuesNobodyViews, "telling the viewers of 10 million new values when there are none") {
    constexpr int32_t kTimes = 10000000;
    const Services services;
    LoadedVI shown(Nothing, {{GetFloat64TDR(), true}});
    bench.Ours([&] {
        for (int32_t i = 0; i < kTimes; i++)
            BroadcastNotification(VINotificationEvent(kDCOExecValueChanged, &shown.vi, 0, 1));
    });
    // Volatile, so that the compiler has to read it in each round and can't drop the loop, whose
    // condition is never true.
    volatile uint32_t bits = 0;
    bench.Against("a test of one bit", [&] {
        for (int32_t i = 0; i < kTimes; i++)
            if (bits & 1) Keep(i);
    });
}
