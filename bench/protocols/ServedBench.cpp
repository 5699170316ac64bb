// The application as remote clients see it. The clients are threads of this process, with real sockets.
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <thread>
#include <unordered_map>
#include <vector>

#include "Bench.h"
#include "context/ContextConfig.h"
#include "context/QXContext.h"
#include "execsys/CleanupProcs.h"
#include "execsys/ExecServices.h"
#include "execsys/LoadedVI.h"
#include "linker/VILinkObj.h"
#include "network/connect.h"
#include "protocols/PanelQueue.h"
#include "protocols/TSListener.h"
#include "protocols/TSPacket.h"
#include "server/AccessLists.h"
#include "server/References.h"
#include "server/VisitRefnums.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TypeManager.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

constexpr uint32_t kPings = 100000, kUnderWay = 100;

// An application context with a server.
struct Served {
    Served() {
        GetTypeManagerService()->Acquire();
        GetMainLoopService()->Acquire();
        GetConnectionManagerService()->Acquire();
        InitCleanupProcManager();
        MgErr err = kErrNone;
        context = QXContext::Open(&err, "bench")->GetNumber();
        GetTCPServerService()->Acquire();
        TakeTSClients(true);
        ContextConfig config = *GetContextConfig(context);
        config.tcpPort = 0;
        config.tcpAccess = {"+*"};
        SetContextConfig(context, config);
        MustBe(!TSSetServerStatus(context, true));
    }
    ~Served() {
        GetTCPServerService()->Release();
        QXContext::Find(context)->CloseNow();
        DeliverWhatIsPosted();
        DisposeCleanupProcManager();
        GetConnectionManagerService()->Release();
        GetMainLoopService()->Release();
        GetTypeManagerService()->Release();
    }
    const ExecServices services;
    uint64_t context = 0;
};

class Client {
public:
    explicit Client(uint16_t port) {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        MustBe(!connect(m_socket, reinterpret_cast<const sockaddr*>(&address), sizeof address));
        const int on = 1;
        setsockopt(m_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    ~Client() { close(m_socket); }
    void Write(const void* from, size_t size) const {
        for (size_t done = 0; done < size;) {
            const ssize_t sent = send(m_socket, static_cast<const uint8_t*>(from) + done, size - done, MSG_NOSIGNAL);
            MustBe(sent > 0);
            done += static_cast<size_t>(sent);
        }
    }
    void Read(void* to, size_t size) const { MustBe(recv(m_socket, to, size, MSG_WAITALL) == ssize_t(size)); }
    std::vector<uint8_t> Ask(TCPServerPacket& packet) const {
        const AutoDSHandle<> bytes = packet.ReleasePacket();
        return Ask(std::vector<uint8_t>(*bytes, *bytes + DSGetHandleSize(bytes.Get())));
    }
    std::vector<uint8_t> Ask(const std::vector<uint8_t>& bytes) const {  // returns the body of the answer
        Write(bytes.data(), bytes.size());
        uint8_t header[TSHeader::kSize];
        Read(header, sizeof header);
        std::vector<uint8_t> body(TSHeader::Read(header).size);
        if (!body.empty()) Read(body.data(), body.size());
        MustBe(!TSHeader::Read(header).err);
        return body;
    }
    void Greet() const {
        TCPServerPacket greeting(kTSClientSaysHeaveno, 6, kTSOwnVersion);
        greeting.PutLong(kTSOwnVersion);
        greeting.PutLong(0);
        Ask(greeting);
    }
    // Keeps "underWay" messages in transit; each gets an answer of the same size.
    void Exchange(const std::vector<uint8_t>& message, uint32_t count, uint32_t underWay) const {
        std::vector<uint8_t> all;
        for (uint32_t i = 0; i < underWay; i++) all.insert(all.end(), message.begin(), message.end());
        Write(all.data(), all.size());
        for (uint32_t done = 0, sent = underWay; done < count;) {
            const ssize_t size = recv(m_socket, all.data(), all.size(), 0);
            MustBe(size > 0);
            m_rest += static_cast<size_t>(size);
            const auto came = static_cast<uint32_t>(m_rest / message.size());
            m_rest %= message.size();
            done += came;
            const uint32_t more = std::min(came, count - sent);
            std::vector<uint8_t> next;
            for (uint32_t i = 0; i < more; i++) next.insert(next.end(), message.begin(), message.end());
            Write(next.data(), next.size());
            sent += more;
        }
    }

private:
    const int m_socket = socket(AF_INET, SOCK_STREAM, 0);
    mutable size_t m_rest = 0;
};

// Sends back all data. With bytesPerPost, each message also passes through the main loop.
class EchoServer {
public:
    explicit EchoServer(uint32_t bytesPerPost = 0) : m_bytesPerPost(bytesPerPost) {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        auto* const any = reinterpret_cast<sockaddr*>(&address);
        MustBe(!bind(m_listener, any, size) && !listen(m_listener, 1) && !getsockname(m_listener, any, &size));
        port = ntohs(address.sin_port);
        m_thread = std::thread([this] { Serve(); });
    }
    ~EchoServer() {
        m_thread.join();
        close(m_listener);
    }
    uint16_t port = 0;

private:
    void Serve() const {
        const int client = accept(m_listener, nullptr, nullptr), poll = epoll_create1(0), on = 1;
        setsockopt(client, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        epoll_event event = {};
        event.events = EPOLLIN;
        epoll_ctl(poll, EPOLL_CTL_ADD, client, &event);
        std::vector<uint8_t> bytes(1 << 16);
        for (;;) {
            epoll_wait(poll, &event, 1, -1);
            const ssize_t size = recv(client, bytes.data(), m_bytesPerPost ? m_bytesPerPost : bytes.size(), 0);
            if (size <= 0) break;
            if (m_bytesPerPost) {
                std::atomic<bool> done{false};
                const auto empty = [](uint64_t flag, uint64_t, uint64_t, uint64_t) {
                    *reinterpret_cast<std::atomic<bool>*>(flag) = true;
                    reinterpret_cast<std::atomic<bool>*>(flag)->notify_one();
                };
                PostUserProcEvent(empty, reinterpret_cast<uint64_t>(&done), 0, 0, 0);
                done.wait(false);
            }
            for (ssize_t sent = 0; sent < size;)
                sent += send(client, bytes.data() + sent, size_t(size - sent), MSG_NOSIGNAL);
        }
        close(poll);
        close(client);
    }

    const uint32_t m_bytesPerPost;
    const int m_listener = socket(AF_INET, SOCK_STREAM, 0);
    std::thread m_thread;
};

// Runs the work on another thread, and the main loop on this one.
template <class Work>
void Beside(Work work) {
    bool hasEnded = false;
    std::thread client([&] {
        work();
        const auto end = [](uint64_t flag, uint64_t, uint64_t, uint64_t) { *reinterpret_cast<bool*>(flag) = true; };
        PostUserProcEvent(end, reinterpret_cast<uint64_t>(&hasEnded), 0, 0, 0);
    });
    RunLoopUntil(hasEnded);
    client.join();
}

BENCH(ServedPings, "100,000 pings of a client, 100 under way") {
    const Served served;
    EchoServer echo;
    const Client client(GetListenerPort(served.context)), other(echo.port);
    Beside([&] { client.Greet(); });
    std::vector<uint8_t> ping(TSHeader::kSize);
    TSHeader{0, kTSPingSend, 0, 0}.Write(ping.data());
    bench.Ours([&] { Beside([&] { client.Exchange(ping, kPings, kUnderWay); }); });
    // Ours is slower: the echo server sends back the data without looking at them. Ours reads each header, and writes
    // an answer of its own under the connection's lock.
    bench.Against("an echo server with epoll", [&] { Beside([&] { other.Exchange(ping, kPings, kUnderWay); }); });
}

BENCH(ServedProperty, "1000 times a property of the application") {
    constexpr uint32_t kTimes = 1000, kMessage = 60;
    const Served served;
    EchoServer echo(kMessage);
    const Client client(GetListenerPort(served.context)), other(echo.port);
    Beside([&] { client.Greet(); });
    TCPServerPacket read(kTSAppAttrVectorSend, 1, kTSOwnVersion);
    for (const uint32_t word : {0u, 1u, 1u, 223u}) read.PutLong(word);
    const size_t at = read.BeginCounted();
    read.PutTypeDescriptor(GetUInt32TDR());
    read.EndCounted(at);
    read.PutLong(0);
    const AutoDSHandle<> bytes = read.ReleasePacket();
    const std::vector<uint8_t> request(*bytes, *bytes + DSGetHandleSize(bytes.Get())), message(kMessage);
    bench.Ours([&] {
        Beside([&] {
            for (uint32_t i = 0; i < kTimes; i++) client.Ask(request);
        });
    });
    // In both cases nearly all of the time goes into threads that wake each other: the ratio depends on the load of the
    // machine.
    bench.Against("two messages of 60 bytes and a posted procedure",
                  [&] { Beside([&] { other.Exchange(message, kTimes, 1); }); });
}

// Calls by reference.

int64_t Copies(DSHeader*, QE*, int64_t) {
    return kEndOfDiagram;
}
struct CalledProgram : LoadedVI {
    CalledProgram(const TDImpPtr& type, uint64_t context)
        : LoadedVI(Copies, {{type, false}, {GetInt32TDR(), true}}, {}, {}, "Called.vi", context) {
        Init();
        MgErr err = kErrNone;
        MustBe(!TestSetInsert(vi));
        CreateVILinkObj(&err, vi, kVILink, vi.Identity(), nullptr);
        SetPurgeability(vi, false);
    }
    ~CalledProgram() {
        RemoveLinkObjsOf(vi);
        TestSetRemove(vi);
    }
};
void CompareCalls(Bench& bench, const TDImpPtr& type, const void* value, uint32_t times) {
    const Served served;
    const CalledProgram program(type, served.context);
    EchoServer echo;
    const Client client(GetListenerPort(served.context)), other(echo.port);
    uint32_t refnum = 0;
    Beside([&] {
        client.Greet();
        TCPServerPacket open(kTSGetVIRefSend, 1, kTSOwnVersion);
        for (int32_t i = 0; i < 3; i++) open.PutLong(0);
        open.PutStdString("Called.vi");
        open.Align();
        open.PutTypeDescriptor(program.vi.Settings().conPaneType);
        const std::vector<uint8_t> answer = client.Ask(open);
        refnum = TCPPacketInflateHelper(answer.data(), answer.size(), kTSOwnVersion, 0).ReadLong();
    });
    TCPServerPacket call(kTSCallSend, 1, kTSOwnVersion);
    call.PutLong(refnum);
    const size_t at = call.BeginCounted();
    call.PutTypeDescriptor(type);
    call.PutData(type, value);
    call.Align();
    call.EndCounted(at);
    call.PutLong(1);
    const AutoDSHandle<> bytes = call.ReleasePacket();
    const std::vector<uint8_t> request(*bytes, *bytes + DSGetHandleSize(bytes.Get()));
    bench.Ours([&] {
        Beside([&] {
            for (uint32_t i = 0; i < times; i++) client.Ask(request);
        });
    });
    // With 64 MB ours is slower: it receives all data before it converts them to values, and reverses the bytes in a
    // second pass.
    bench.Against("the same bytes echoed", [&] {
        Beside([&] {
            std::vector<uint8_t> back(request.size());
            for (uint32_t i = 0; i < times; i++) {
                std::thread writer([&] { other.Write(request.data(), request.size()); });
                other.Read(back.data(), back.size());
                writer.join();
            }
        });
    });
}
BENCH(ServedCalls, "1000 calls by reference with a number") {
    const int32_t number = 1;
    CompareCalls(bench, GetInt32TDR(), &number, 1000);
}
BENCH(ServedLargeCall, "a call by reference with 64 MB of doubles") {
    const TDImpPtr type = MakeArrayTD(1, GetFloat64TDR());
    QXLocalValue array(type);
    MustBe(!array.SetArraySize(8 << 20));
    CompareCalls(bench, type, array.data, 1);
}

BENCH(QueuedUpdates, "an update of a panel while 500 wait, a million times") {
    ConnWriteQueue queue;
    const auto put = [&](uint32_t control) {
        FPMsgInfo message;
        message.opCode = kFPServerScheduleUpdateDCODisplay;
        message.viKey = 1;
        message.control = control;
        Keep(queue.Enqueue(std::make_unique<FPConnWriteQueElm>(message), true));
    };
    for (uint32_t i = 0; i < 500; i++) put(i);
    bench.Ours([&] {
        for (uint32_t i = 0; i < 1000000; i++) put(i % 500);
    });
    std::unordered_map<uint64_t, std::unique_ptr<FPMsgInfo>> waiting;
    // Ours is slower: the queue has a lock, since any thread may add something.
    bench.Against("unordered_map", [&] {
        for (uint32_t i = 0; i < 1000000; i++) {
            auto message = std::make_unique<FPMsgInfo>();
            message->control = i % 500;
            Keep(waiting.emplace(message->control, std::move(message)).second);
        }
    });
}

BENCH(AccessOfAnAddress, "whether an address may come, against 1000 others") {
    std::vector<std::string> texts = {"+*"};
    for (int32_t i = 0; i < 1000; i++)
        texts.push_back("-10.0." + std::to_string(i / 250) + "." + std::to_string(i % 250));
    const TCPAccessList list = BuildTCPAccessList(texts);
    const std::vector<TCPAccessEntry> entries = *list;
    bench.Ours([&] {
        for (uint32_t i = 0; i < 10000; i++) Keep(TCPAccessAllowed(list, 0x0B000000 + i, true));
    });
    // Ours is slower: entries may also be names, so it examines the kind of each entry.
    bench.Against("a loop over them", [&] {
        for (uint32_t i = 0; i < 10000; i++) {
            const TCPAccessEntry* found = nullptr;
            for (size_t at = entries.size(); at-- && !found;)
                if (!((entries[at].address ^ (0x0B000000 + i)) & entries[at].mask)) found = &entries[at];
            Keep(found);
        }
    });
}

BENCH(VisitPlainClusters, "10,000 walks to the references in a million clusters that have none") {
    constexpr int32_t kWalks = 10000;
    const TDImpPtr cluster = (MakeClusterTD() << GetInt32TDR() << GetStringTDR() << GetFloat64TDR()).Canonical();
    QXLocalArray values(MakeArrayTD(1, cluster));
    if (values.SetArraySize(1000000)) return;
    const RefnumVisitor fail = [](uint32_t*, const TDImpPtr&, void*) -> MgErr { return kErrGeneric; };
    bench.Ours([&] {
        for (int32_t i = 0; i < kWalks; i++) Keep(VisitAllObjRefs(values.type, values.data, fail, nullptr));
    });
    bench.Against("looks at the type", [&] {
        for (int32_t i = 0; i < kWalks; i++) Keep(TypeHoldsObjRefs(values.type));
    });
}

}  // namespace
