#include "remote/RemoteObj.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"

namespace {

struct AllObjects {
    std::mutex mutex;
    std::vector<RemoteObj*> objects;  // the oldest first
};
AllObjects& All() {
    static auto& all = *new AllObjects;
    return all;
}

uint32_t NewRef() {
    static std::atomic<uint32_t> last;
    const uint32_t ref = ++last;
    return ref ? ref : ++last;
}

struct Diagnostics {
    int32_t flattensAll, printsAll;
};
const Diagnostics& GetDiagnostics() {
    static const Diagnostics asked = {GetSetting("TestMethodSerialization"), GetSetting("PrintTx")};
    return asked;
}

}  // namespace

LocalRef::LocalRef() : m_self(NewRef()) {}
void LocalRef::Flatten(BinDataWriter& out) const {
    out.Write(m_self);
}

MgErr RChannel::ReceiveTransaction(const RTransaction& transaction, uint32_t sender) {
    return transaction.Deliver(sender);
}
MgErr RChannel::ReceiveFlat(uint64_t domain, const uint8_t* bytes, size_t size, uint32_t sender) {
    const std::unique_ptr<RTransaction> transaction = RTransaction::UnFlatten(domain, bytes, size);
    if (!transaction) return kErrBadArg;
    return transaction->methods.empty() ? kErrNone : ReceiveTransaction(*transaction, sender);
}

MgErr RemoteObj::LocalChannel::SendTransaction(const RTransaction& transaction) {
    if (!transaction.methods.empty()) m_target.ExecuteTransaction(transaction);
    return kErrNone;
}
MgErr RemoteObj::LocalChannel::SendMethod(uint32_t, const RMethod& method) {
    m_target.ExecuteMethod(method);
    return kErrNone;
}

RemoteObj::RemoteObj(uint64_t domain, bool isServer)
    : m_domain(domain), m_serverRef(isServer ? GetSelfRef() : 0), m_isServer(isServer), m_observers{&m_ownChannel} {
    AllObjects& all = All();
    const std::lock_guard hold(all.mutex);
    all.objects.push_back(this);
}
RemoteObj::~RemoteObj() {
    AllObjects& all = All();
    const std::lock_guard hold(all.mutex);
    std::erase(all.objects, this);
}

RemoteObj* FindRemoteObj(uint32_t serverRef, uint64_t domain) {
    AllObjects& all = All();
    const std::lock_guard hold(all.mutex);
    const auto found = std::find_if(all.objects.begin(), all.objects.end(), [&](const RemoteObj* object) {
        return serverRef && object->ServerRef() == serverRef && object->Domain() == domain;
    });
    if (found != all.objects.end()) return *found;
    DbgMsg(kDPrintf) << "Fail to find serverRef = " << serverRef;
    return nullptr;
}

void RemoteObj::SetServer(bool isServer) {
    if (isServer == m_isServer) return;
    if (CountObservers() > 1) DbgMsg(kDWarnInternal) << "client/server  <---> server/client with observers on board";
    SetServerRef(isServer ? GetSelfRef() : 0);
    m_isServer = isServer;
}

MgErr RemoteObj::AddObserver(RChannel* channel) {
    if (!channel || HasObserver(channel)) return kErrNone;
    if (!m_isServer && CountObservers() == 2)
        DbgMsg(kDWarn) << "At present client obj is expected to have at the most one local and one remote observer";
    return TryMgErr([&] { m_observers.push_back(channel); });
}
MgErr RemoteObj::RemoveObserver(RChannel* channel) {
    const auto found = std::find(m_observers.begin(), m_observers.end(), channel);
    if (!channel || found == m_observers.end()) return kErrBadArg;
    if (m_tellings)
        *found = nullptr;
    else
        m_observers.erase(found);
    return kErrNone;
}
bool RemoteObj::HasObserver(const RChannel* channel) const {
    return channel && std::find(m_observers.begin(), m_observers.end(), channel) != m_observers.end();
}
size_t RemoteObj::CountObservers() const {
    return m_observers.size() - static_cast<size_t>(std::count(m_observers.begin(), m_observers.end(), nullptr));
}

template <class Tell>
void RemoteObj::ForEachObserver(uint32_t except, Tell tell) {
    struct Telling {
        RemoteObj& object;
        explicit Telling(RemoteObj& its) : object(its) { object.m_tellings++; }
        ~Telling() {
            if (!--object.m_tellings) std::erase(object.m_observers, nullptr);
        }
    } const telling(*this);
    for (size_t i = m_observers.size(); i--;)
        if (RChannel* const channel = m_observers[i]; channel && (!except || channel->GetSelfRef() != except))
            tell(*channel);
}

void RemoteObj::NotifyObservers(const RTransaction& transaction, uint32_t except) {
    ForEachObserver(except, [&](RChannel& channel) { channel.SendTransaction(transaction); });
}

void RemoteObj::Dispatch(const RMethod& method, uint32_t except) {
    if (method.flags & kRMethodServerRequest) return ExecuteMethod(method);
    ForEachObserver(except, [&](RChannel& channel) { channel.SendMethod(m_serverRef, method); });
}

void RemoteObj::ExecuteMethod(const RMethod& method) {
    if (!(method.flags & kRMethodServerRequest) || m_isServer) method.Execute(*this);
}

bool RemoteObj::Understands(const RTransaction& transaction) const {
    const bool fits = std::all_of(transaction.methods.begin(), transaction.methods.end(),
                                  [this](const auto& method) { return IsKind(method->TargetKind()); });
    if (!fits) DbgMsg(kDWarn) << "The object " << transaction.serverRef << " has no such methods";
    return fits;
}

void RemoteObj::ExecuteTransaction(const RTransaction& transaction) {
    if (GetDiagnostics().printsAll) transaction.Dump("");
    if (GetDiagnostics().flattensAll) return RunFlattened(transaction);
    for (const auto& method : transaction.methods)
        if (!(method->flags & kRMethodNoDirectRun)) ExecuteMethod(*method);
}

// Flattens a transaction and runs the copy, as if it had been sent. For testing methods.
void RemoteObj::RunFlattened(const RTransaction& transaction) {
    if (transaction.methods.empty()) return;
    std::vector<uint8_t> bytes(transaction.FlatSize({}));
    StaticOutputBuf buffer(bytes.data(), bytes.size());
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    transaction.Flatten(out, {});
    size_t consumed;
    const std::unique_ptr<RTransaction> copy =
        RTransaction::UnFlatten(transaction.domain, bytes.data(), bytes.size(), &consumed);
    if (buffer.Count() != bytes.size() || consumed != bytes.size()) DbgMsg(kDWarn) << " (end - buf) != tRSize";
    if (!copy) return;
    if (!transaction.Equals(*copy)) DbgMsg(kDWarn) << "Tx and TestTR are not the same";
    for (const auto& method : copy->methods) ExecuteMethod(*method);
}

MgErr RemoteObj::ExecuteFlat(const uint8_t* bytes, size_t size) {
    const std::unique_ptr<RTransaction> transaction = RTransaction::UnFlatten(m_domain, bytes, size);
    if (!transaction || !Understands(*transaction)) return kErrBadArg;
    const std::shared_ptr<const void> held = Hold();
    for (const auto& method : transaction->methods) ExecuteMethod(*method);
    return kErrNone;
}
