// A panel with many remote viewers, who read as fast as they can.
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "Bench.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ExecServices.h"
#include "execsys/LoadedVI.h"
#include "network/connect.h"
#include "network/socket.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "server/References.h"
#include "tdcore/TypeManager.h"
#include "vi/FPDCODataInterface.h"
#include "windows/MainLoop.h"

namespace {

constexpr uint32_t kControls = 100, kChanges = 1000, kViewers = 10;

struct Ends {
    int engine, viewer;
    Ends() {
        int ends[2];
        MustBe(!socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, ends));
        engine = ends[0];
        viewer = ends[1];
    }
};

// One thread reads for all viewers. acknowledges: answers every fifth message.
class Viewers {
public:
    Viewers(const std::vector<int>& sockets, bool acknowledges) : m_acknowledges(acknowledges) {
        for (const int socket : sockets) m_all.push_back({socket, {}, 0, 0});
        m_thread = std::thread([this] { Read(); });
    }
    ~Viewers() {
        m_thread.join();
        for (const One& one : m_all) close(one.socket);
    }
    uint64_t Bytes() const { return m_bytes; }

private:
    struct One {
        int socket;
        FPBytes rest;
        uint32_t next, acknowledged;
    };
    void Read() {
        std::vector<pollfd> polled;
        for (const One& one : m_all) polled.push_back({one.socket, POLLIN, 0});
        std::vector<uint8_t> bytes(1 << 16);
        for (size_t open = m_all.size(); open;) {
            poll(polled.data(), polled.size(), -1);
            for (size_t i = 0; i < m_all.size(); i++) {
                if (!polled[i].revents) continue;
                const ssize_t size = recv(polled[i].fd, bytes.data(), bytes.size(), 0);
                if (size <= 0) {
                    polled[i].fd = -1;
                    open--;
                    continue;
                }
                m_bytes += uint64_t(size);
                if (m_acknowledges) Acknowledge(m_all[i], bytes.data(), size_t(size));
            }
        }
    }
    static void Acknowledge(One& one, const uint8_t* bytes, size_t size) {
        one.rest.insert(one.rest.end(), bytes, bytes + size);
        size_t at = 0;
        uint32_t last = one.acknowledged;
        while (one.rest.size() - at >= kFPHeaderSize) {
            const uint8_t* const header = one.rest.data() + at;
            const size_t whole = kFPHeaderSize + FPDataSize(header);
            if (one.rest.size() - at < whole) break;
            last = uint32_t(header[4]) << 24 | uint32_t(header[5]) << 16 | uint32_t(header[6]) << 8 | header[7];
            at += whole;
        }
        one.rest.erase(one.rest.begin(), one.rest.begin() + ptrdiff_t(at));
        if (last - one.acknowledged < 5) return;
        one.acknowledged = last;
        FPMsgInfo message;
        message.opCode = kFPReceivedMsgSeqNoAck;
        message.requestNumber = last;
        FPBytes answer;
        FPAppendMessage(message, one.next++, false, &answer);
        MustBe(send(one.socket, answer.data(), answer.size(), MSG_NOSIGNAL) == ssize_t(answer.size()));
    }

    const bool m_acknowledges;
    std::vector<One> m_all;
    std::atomic<uint64_t> m_bytes{0};
    std::thread m_thread;
};

void Pump() {
    PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
    RunMainLoop();
}
int64_t Nothing(DSHeader*, QE*, int64_t) {
    return kEndOfDiagram;
}

}  // namespace

BENCH(ViewedNumerics, "100 numerics, 1000 changes each, to 10 viewers") {
    const ExecServices services;
    GetTypeManagerService()->Acquire();
    GetMainLoopService()->Acquire();
    GetConnectionManagerService()->Acquire();
    InitCleanupProcManager();
    {
        LoadedVI shown(Nothing, std::vector<Terminal>(kControls, {GetFloat64TDR(), true}));
        shown.Init();
        MustBe(!shown.vi.FPData().Init(shown.vi));
        OpenRequest request;
        request.open = kOpenTrusted | kOpenAnyVI | kOpenAnyKind;
        MustBe(!OpenVIRefCore(shown.vi, request));
        const uint32_t viRef = request.ref->refnum;
        uint64_t bytes = 0;
        GetFPProtocolGlobals().mostQueued = 10 * kControls;
        bench.Ours([&] {
            std::vector<int> sockets;
            std::vector<Held<FPServerConnection>> all;
            for (uint32_t i = 0; i < kViewers; i++) {
                const Ends ends;
                uint32_t socket = 0;
                MustBe(!NCAcceptConn(new QXSocket(ends.engine), &socket));
                all.push_back(FPServerConnection::Make(GetFPProtocolGlobals(), {}, "viewer", socket));
                all.back()->ReadOn();
                sockets.push_back(ends.viewer);
            }
            Viewers viewers(sockets, true);
            for (uint32_t change = 0; change < kChanges; change++) {
                for (uint32_t i = 0; i < kControls; i++) {
                    static_cast<double*>(shown.vi.FPData().GetOperateDataPtr(int32_t(i)))[0] = change;
                    for (const Held<FPServerConnection>& one : all) {
                        FPMsgInfo message;
                        message.opCode = kFPServerScheduleUpdateDCODisplay;
                        message.viRef = message.viKey = viRef;
                        message.control = i;
                        one->PostMessage(std::move(message));
                    }
                }
                Pump();
            }
            for (const Held<FPServerConnection>& one : all)
                while (one->CountMessages()) Pump();
            for (const Held<FPServerConnection>& one : all) one->CloseNow(kErrNone);
            Pump();
            bytes = viewers.Bytes();
        });
        bench.Against("write", [&] {
            std::vector<int> sockets, engine;
            for (uint32_t i = 0; i < kViewers; i++) {
                const Ends ends;
                sockets.push_back(ends.viewer);
                engine.push_back(ends.engine);
            }
            const Viewers viewers(sockets, false);
            const std::vector<uint8_t> message(60);
            for (uint64_t done = 0; done < bytes; done += message.size()) {
                const int to = engine[done / message.size() % kViewers];
                while (write(to, message.data(), message.size()) < 0) {
                    pollfd wait = {to, POLLOUT, 0};
                    poll(&wait, 1, -1);
                }
            }
            for (const int one : engine) close(one);
        });
    }
    DeliverWhatIsPosted();
    DisposeCleanupProcManager();
    GetConnectionManagerService()->Release();
    GetMainLoopService()->Release();
    GetTypeManagerService()->Release();
}
