// Host names and addresses. Look-ups wait for the system's resolver without any lock.
#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netdb.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "mgcore/SystemWait.h"
#include "mgcore/ThThread.h"
#include "network/ConnectPriv.h"
#include "qxrt/Errors.h"
#include "qxrt/Time.h"

// Turns host names into IPv4 addresses and back, either on the caller's thread or on threads of
// its own. Text goes through NCStrToIPArray and Resolve: dotted quads are read here, and other
// names go to the system's resolver if the configuration allows it. Work for other threads is
// entered by BeginLocked in one of four lists, and LookUp::Run carries it out. gLookUpMutex guards
// these lists, the waiting work and the table of wanted names. After FinishNameLookUps no new
// thread starts until AllowNameLookUps is called.
static constexpr size_t kMostLocalAddresses = 32;

// The scope ends on return, so the caller doesn't hold it while it waits for the resolver. A
// look-up is counted only when it is allowed and the caller wants it counted.
static MgErr AllowsLookUp(bool* allowed, bool counts, ConnStat stat) {
    const ConnectionScope scope;
    if (scope.Status()) return scope.Status();
    *allowed = ConnConfig().lookUp != 0;
    if (*allowed && counts) CountStat(stat);
    return kErrNone;
}

std::string NCOwnName() {
    char name[256] = "";
    // The last byte is never written, so the text is terminated even when the system cuts a long
    // name.
    gethostname(name, sizeof name - 1);
    return name;
}

// Lists the addresses of this machine, the loopback address last. False when the system doesn't tell.
static bool GetLocalAddresses(std::vector<uint32_t>* out) {
    ifaddrs* list = nullptr;
    if (getifaddrs(&list)) return false;
    bool hasLoopback = false;
    for (const ifaddrs* one = list; one; one = one->ifa_next) {
        // The system lists an entry for each address of an interface, and an interface without an
        // address has a null pointer here.
        if (!one->ifa_addr || one->ifa_addr->sa_family != AF_INET) continue;
        const uint32_t ip = FromSystemAddress(*reinterpret_cast<const sockaddr_in*>(one->ifa_addr)).ip;
        // The loopback address is held back because callers that want one address take the first,
        // which should be one that other machines can reach. It is left out when 32 others were
        // found.
        if (ip == INADDR_LOOPBACK)
            hasLoopback = true;
        else if (out->size() < kMostLocalAddresses)
            out->push_back(ip);
    }
    freeifaddrs(list);
    if (hasLoopback && out->size() < kMostLocalAddresses) out->push_back(INADDR_LOOPBACK);
    return true;
}

// Reads four decimal numbers. Leading zeros are allowed; the system would take such numbers for octal ones.
static bool ReadDottedQuad(const std::string& text, uint32_t* ip) {
    int fields = 0, digits = 0;
    uint32_t field = 0, address = 0;
    for (const char c : text + '.') {
        if (c >= '0' && c <= '9') {
            field = field * 10 + static_cast<uint32_t>(c - '0');
            digits++;
            // Checked after each digit, so the number can't overflow however many digits follow:
            // it is at most 255 before the next one.
            if (field > 255) return false;
        } else {
            // A dot without digits before it is refused, which covers "1..2.3", a dot at either
            // end and an empty text.
            if (c != '.' || !digits || ++fields > 4) return false;
            address = address << 8 | field;
            field = 0;
            digits = 0;
        }
    }
    *ip = address;
    // Fewer than four numbers, such as "1.2.3", get as far as this.
    return fields == 4;
}

namespace {
// Shared by the asking thread and the question, so that it lives until the later of the two is
// done with it, also when the asking thread gives up.
struct Host {
    std::string name;
    uint32_t ip = 0;
    std::vector<uint32_t> all;  // its addresses
};
}  // namespace
static bool AskForAddresses(const std::string& name, std::vector<uint32_t>* out) {
    const auto host = std::make_shared<Host>(Host{name, 0, {}});
    const bool isAnswered = WaitForSystem([host] {
        addrinfo hints = {};
        hints.ai_family = AF_INET;
        // With one socket type and protocol the resolver lists each address once instead of once
        // for each type.
        hints.ai_socktype = SOCK_STREAM;
        hints.ai_protocol = IPPROTO_TCP;
        addrinfo* list = nullptr;
        if (getaddrinfo(host->name.c_str(), nullptr, &hints, &list)) return;
        for (const addrinfo* one = list; one; one = one->ai_next)
            if (one->ai_family == AF_INET)
                host->all.push_back(FromSystemAddress(*reinterpret_cast<const sockaddr_in*>(one->ai_addr)).ip);
        freeaddrinfo(list);
    });
    // The record is read only after an answer, since an unanswered question may still write to it.
    if (isAnswered) *out = host->all;
    return !out->empty();
}
static bool AskForName(uint32_t ip, std::string* name, int32_t mostMs) {
    const auto host = std::make_shared<Host>(Host{{}, ip, {}});
    const auto ask = [host] {
        char name[NI_MAXHOST];
        const sockaddr_in address = ToSystemAddress(host->ip, 0);
        // With NI_NAMEREQD an address without a name is a failure. Otherwise the system would give
        // the number as text, and it would pass for a name.
        if (!getnameinfo(reinterpret_cast<const sockaddr*>(&address), sizeof address, name, sizeof name, nullptr, 0,
                         NI_NAMEREQD))
            host->name = name;
    };
    if (WaitForSystem(ask, mostMs)) *name = host->name;
    return !name->empty();
}

static MgErr Resolve(const std::string& name, std::vector<uint32_t>* out) {
    // Numbers come first: they need no resolver, work when look-ups are forbidden and aren't
    // counted.
    if (uint32_t ip; ReadDottedQuad(name, &ip)) {
        out->push_back(ip);
        return kErrNone;
    }
    bool allowed;
    if (const MgErr err = AllowsLookUp(&allowed, true, kStatNameLookUps)) return err;
    if (!allowed) {
        // Without look-ups only this machine is known, as "localhost" in any case of letters or by
        // its exact own name. Both mean the loopback address.
        if (!StdStringCaseEqual(name, "localhost") && name != NCOwnName()) return kErrBadAddress;
        out->push_back(INADDR_LOOPBACK);
        return kErrNone;
    }
    return AskForAddresses(name, out) ? kErrNone : MgErr{kErrBadAddress};
}

MgErr NCStrToIPArray(ConstPStr name, uint32_t* ip, NCAddressList*** list) {
    if (!ip && !list) return kErrBadArg;
    // The results are cleared before anything can fail, so that after an error the caller finds
    // address 0 and an empty list.
    if (ip) *ip = 0;
    if (list && *list) (**list)->cnt = 0;
    return TryMgErr([&]() -> MgErr {
        const std::string text = name ? PStrToStdString(name) : std::string();
        // The resolver takes a C string and would look up only the part before a zero byte, which
        // is another name.
        if (text.find('\0') != std::string::npos) return kErrBadAddress;
        std::vector<uint32_t> found;
        // An empty name means this machine. Its own name is resolved only when the system doesn't
        // list the interfaces.
        if (!text.empty() || !GetLocalAddresses(&found))
            if (const MgErr err = Resolve(text.empty() ? NCOwnName() : text, &found)) return err;
        if (ip && !found.empty()) *ip = found[0];
        if (!list) return kErrNone;
        const size_t size = sizeof(uint32_t) * found.size();
        // The handle holds the count and 4 bytes for each address: 16 bytes for three addresses.
        if (DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(list), sizeof(int32_t) + size)) return kErrNoMemory;
        (**list)->cnt = static_cast<int32_t>(found.size());
        std::copy(found.begin(), found.end(), (**list)->ip);
        return kErrNone;
    });
}
MgErr NCStrToIPs(ConstPStr name, uint32_t* ip) {
    return NCStrToIPArray(name, ip, nullptr);
}
MgErr NCStrToAddr(ConstPStr name, NCAddr* address) {
    *address = {};
    return NCStrToIPs(name, &address->ip);
}
MgErr StrToNCAddrWithPort(ConstPStr text, uint16_t port, NCAddr* address) {
    const MgErr err = NCStrToAddr(text, address);
    // The port is set last because NCStrToAddr clears the whole address. After a failure it stays
    // 0.
    if (!err) address->port = port;
    return err;
}

static MgErr IPToStr(uint32_t ip, PStr text, int32_t numericOnly, int32_t mostMs) {
    bool allowed;
    if (const MgErr err = AllowsLookUp(&allowed, !numericOnly, kStatReverseLookUps)) return err;
    return TryMgErr([&] {
        std::string name;
        // The order matters: the resolver is asked only when that is allowed and wanted. A Pascal
        // string has one length byte, so a name of more than 255 characters gives way to the
        // dotted quad.
        if (!allowed || numericOnly || !AskForName(ip, &name, mostMs) || name.size() > 255) {
            char numbers[INET_ADDRSTRLEN];
            const sockaddr_in address = ToSystemAddress(ip, 0);
            name = inet_ntop(AF_INET, &address.sin_addr, numbers, sizeof numbers);
        }
        StdStringToPStr(name, text);
    });
}
MgErr NCIPToStr2(uint32_t ip, PStr text, int32_t numericOnly) {
    return IPToStr(ip, text, numericOnly, -1);
}

namespace {

// BeginLocked applies this to each of its four lists, while the waiting look-ups of all peers
// share one limit.
constexpr size_t kMostLookUps = 64;  // running at the same time, and as many waiting
constexpr int kMostOfPeer = 8;       // running for one machine: strangers may have slow name servers
std::mutex gLookUpMutex;

struct WaitingLookUp {  // for a machine that has as many running as it may
    void (*run)(void* argument);
    void* argument;
    uint32_t peer;
};
std::list<WaitingLookUp> gWaitingLookUps;  // guarded by gLookUpMutex

// The thread keeps a pointer to its entry. List entries stay where they are when others are
// removed or when they are moved to another list.
struct LookUp {
    void (*run)(void* argument);
    void* argument;
    uint32_t peer;
    ThThread thread = nullptr;
    bool isDone = false;  // guarded by gLookUpMutex
    LookUp(void (*run)(void*), void* argument, uint32_t peer) : run(run), argument(argument), peer(peer) {}

    static void* Run(void* itself) {
        auto* const self = static_cast<LookUp*>(itself);
        for (;;) {
            self->run(self->argument);
            const std::lock_guard lock(gLookUpMutex);
            // The thread goes on with the oldest waiting look-up of the same peer. isDone is set
            // under the same lock as the search: otherwise NCLookUpLater could still count this
            // thread as running and queue work that nobody takes up.
            const auto next = std::ranges::find(gWaitingLookUps, self->peer, &WaitingLookUp::peer);
            self->isDone = next == gWaitingLookUps.end();
            if (self->isDone) return nullptr;
            self->run = next->run;
            self->argument = next->argument;
            gWaitingLookUps.erase(next);
        }
    }
};
// The running look-ups with their threads; guarded by gLookUpMutex. Each kind has a list of its own, so that none
// delays those for access lists, which are the first.
std::list<LookUp> gLookUps, gNamesOfPeers, gLookUpsOfPrograms, gWaitingForPrograms;

bool gLookUpsHaveEnded;  // the network has stopped; guarded by gLookUpMutex

// The caller must hold gLookUpMutex. Finished threads are cleared away first, so that they take no
// places. A new thread needs the lock before it can be marked as done, so its handle has been
// stored by then.
bool BeginLocked(std::list<LookUp>* all, void (*run)(void* argument), void* argument, uint32_t peer = 0) {
    all->remove_if([](const LookUp& one) {
        if (!one.isDone) return false;
        ThThreadDestroy(one.thread);
        return true;
    });
    if (gLookUpsHaveEnded || all->size() >= kMostLookUps) return false;
    // The entry must exist before the thread, which gets its address. It is taken out again when
    // the thread can't be made.
    LookUp& one = all->emplace_back(run, argument, peer);
    if (!ThThreadCreate(&one.thread, LookUp::Run, &one, "QX_Names")) return true;
    all->pop_back();
    return false;
}

struct TextOfIP {
    uint32_t ip;
    NCTextCallback callback;
    uint64_t refcon;
    int32_t mostMs;
};

}  // namespace

bool NCLookUpLater(void (*run)(void* argument), void* argument, uint32_t peer) {
    const std::lock_guard lock(gLookUpMutex);
    // Finished entries stay in the list until the next BeginLocked, so they must not count. With
    // eight running, the ninth look-up of a peer waits. Callers that give no peer share the eight
    // places of peer 0.
    const auto isIts = [peer](const LookUp& one) { return one.peer == peer && !one.isDone; };
    if (std::ranges::count_if(gLookUps, isIts) < kMostOfPeer) return BeginLocked(&gLookUps, run, argument, peer);
    if (gLookUpsHaveEnded || gWaitingLookUps.size() >= kMostLookUps) return false;
    gWaitingLookUps.push_back({run, argument, peer});
    return true;
}
bool NCLookUpForProgram(void (*run)(void* argument), void* argument) {
    const std::lock_guard lock(gLookUpMutex);
    return BeginLocked(&gWaitingForPrograms, run, argument);
}

void NCIPToStrLater(uint32_t ip, bool numericOnly, NCTextCallback callback, uint64_t refcon, int32_t mostMs) {
    bool allowed = false;
    // Not counted here, because IPToStr counts the look-up when the thread runs it.
    if (!numericOnly && !AllowsLookUp(&allowed, false, kStatReverseLookUps) && allowed) {
        auto wanted = std::make_unique<TextOfIP>(TextOfIP{ip, callback, refcon, mostMs});
        const auto look = [](void* argument) {
            const std::unique_ptr<TextOfIP> its(static_cast<TextOfIP*>(argument));
            uint8_t text[256];
            its->callback(IPToStr(its->ip, text, 0, its->mostMs) ? nullptr : text, its->refcon);
        };
        const std::lock_guard lock(gLookUpMutex);
        // The thread owns the record once it has started, and may have freed it before release is
        // called, which doesn't touch the record. The lock ends with this block, so the callback
        // below runs without it.
        if (BeginLocked(&gNamesOfPeers, look, wanted.get())) {
            wanted.release();
            return;
        }
    }
    uint8_t text[256];
    callback(NCIPToStr2(ip, text, 1) ? nullptr : text, refcon);
}

namespace {

struct WantedName {  // lives until the waiting threads and the resolving thread are done with it
    explicit WantedName(const std::string& name) : name(name) {}
    const std::string name;
    std::mutex mutex;
    std::condition_variable done;
    bool isDone = false;
    MgErr err = kErrNone;
    NCAddr address = {};
};
// Weak pointers, so that the table keeps no record alive: the callers and the resolving thread do.
std::map<std::string, std::weak_ptr<WantedName>> gWantedNames;  // guarded by gLookUpMutex

void FindWanted(void* argument) {
    // This reference keeps the record alive when all callers have given up. It is declared before
    // the lock, so the mutex is released before the record can be destroyed.
    const std::unique_ptr<std::shared_ptr<WantedName>> its(static_cast<std::shared_ptr<WantedName>*>(argument));
    WantedName& wanted = **its;
    uint8_t name[256];
    NCAddr found;
    // Asked without the record's mutex, so that waiting callers can reach their time limit
    // meanwhile.
    const MgErr err = NCStrToAddr(StdStringToPStr(wanted.name, name), &found);
    const std::lock_guard lock(wanted.mutex);
    wanted.err = err;
    wanted.address = found;
    wanted.isDone = true;
    wanted.done.notify_all();
}
// Programs try again and again while the name server doesn't answer: all callers wait for the same question. Null when
// there are too many.
std::shared_ptr<WantedName> Want(const std::string& name) {
    const std::lock_guard lock(gLookUpMutex);
    std::erase_if(gWantedNames, [](const auto& one) { return one.second.expired(); });
    std::weak_ptr<WantedName>& known = gWantedNames[name];
    if (std::shared_ptr<WantedName> asked = known.lock()) {
        const std::lock_guard its(asked->mutex);
        // Only a question that is still running is shared. A finished one is asked anew, since the
        // answer may have changed.
        if (!asked->isDone) return asked;
    }
    const auto wanted = std::make_shared<WantedName>(name);
    auto its = std::make_unique<std::shared_ptr<WantedName>>(wanted);
    if (!BeginLocked(&gLookUpsOfPrograms, FindWanted, its.get())) return nullptr;
    its.release();
    known = wanted;
    return wanted;
}

}  // namespace

MgErr StrToNCAddrInTime(ConstPStr text, uint16_t port, int32_t* timeoutMs, NCAddr* address) {
    const std::string name = PStrToStdString(text);
    uint32_t ip;
    if (*timeoutMs <= 0 || name.empty() || ReadDottedQuad(name, &ip)) return StrToNCAddrWithPort(text, port, address);
    // The unsigned difference to this time stays right when the clock wraps around. Of 5000 ms
    // with 1200 used, 3800 are left. At least 1 is given back, so that the rest can't turn into
    // the -1 for no limit.
    const uint32_t start = MilliSecs();
    const std::shared_ptr<WantedName> wanted = Want(name);
    if (!wanted) return StrToNCAddrWithPort(text, port, address);
    std::unique_lock lock(wanted->mutex);
    // After a timeout the question goes on, and a later call for the same name joins it.
    if (!wanted->done.wait_for(lock, std::chrono::milliseconds(*timeoutMs), [&] { return wanted->isDone; }))
        return kErrNetTimeout;
    *timeoutMs = std::max(1, *timeoutMs - static_cast<int32_t>(MilliSecs() - start));
    *address = wanted->address;
    // The port belongs to this caller alone; the record may be shared by callers with different
    // ports.
    address->port = port;
    return wanted->err;
}

void AllowNameLookUps() {
    const std::lock_guard lock(gLookUpMutex);
    gLookUpsHaveEnded = false;
}
void FinishNameLookUps() {
    StopSystemWaits();
    for (std::list<LookUp> left;; left.clear()) {
        {
            const std::lock_guard lock(gLookUpMutex);
            gLookUpsHaveEnded = true;
            // The threads are taken out under the lock and ended without it. The flag keeps new
            // ones from starting, but look-ups that wait for a peer's share are still run by that
            // peer's threads before these end.
            left.swap(gLookUps);
            left.splice(left.end(), gNamesOfPeers);
            left.splice(left.end(), gLookUpsOfPrograms);
            left.splice(left.end(), gWaitingForPrograms);
        }
        if (left.empty()) return;
        // Without the lock, since a thread may need it before it ends.
        for (const LookUp& one : left) ThThreadDestroy(one.thread);
    }
}

MgErr NCAddrToStr(const NCAddr* address, PStr text, int32_t numericOnly) {
    return address->kind ? MgErr{kErrBadArg} : NCIPToStr2(address->ip, text, numericOnly);
}

int32_t NCAddrEqual(const NCAddr* a, const NCAddr* b) {
    // The further bytes are compared only for kinds other than 0, so leftovers in an IPv4 address
    // make no difference.
    return a->kind == b->kind && a->ip == b->ip && a->port == b->port &&
           (!a->kind || !memcmp(a->others, b->others, sizeof a->others));
}
void NCMakeAnyAddr(NCAddr* address, uint16_t port) {
    *address = {};
    address->port = port;
}
