#include "remote/TxBuilder.h"

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "remote/RemoteObj.h"

namespace {

class Committing {
public:
    explicit Committing(uint32_t& count) : m_count(count) { m_count++; }
    ~Committing() { m_count--; }
    Committing(const Committing&) = delete;
    Committing& operator=(const Committing&) = delete;

private:
    uint32_t& m_count;
};

}  // namespace

TxBuilder::TxBuilder(ICallBackCommitMethod* owner, uint64_t domain, uint32_t serverRef, RemoteObj* localTarget)
    : m_owner(owner), m_domain(domain), m_serverRef(serverRef), m_localTarget(localTarget) {
    Renew(kGenericTxID, false);
}

void TxBuilder::Renew(uint32_t kind, bool locksUI) {
    m_current.domain = m_domain;
    m_current.serverRef = m_serverRef;
    m_current.kind = kind;
    m_current.locksUI = locksUI;
}

MgErr TxBuilder::BeginTransaction(uint32_t kind, bool force, bool locksUI) {
    if (!m_owner) return kErrNone;
    if (force && m_depth) {
        DbgMsg(kDWarn) << "Begin new transaction and force end previous one is never tested and may not work as "
                          "expected";
        Commit();
    }
    if ((!m_depth || force) && m_current.methods.empty()) Renew(kind, locksUI);
    m_depth++;
    return kErrNone;
}

MgErr TxBuilder::AddMethod(const RMethod& method, uint32_t kind, bool force, bool locksUI) {
    if (m_localTarget) {
        const Committing committing(m_committing);
        method.Execute(*m_localTarget);
    }
    if (!m_owner) return kErrNone;
    if (const MgErr err = BeginTransaction(kind, force, locksUI)) return err;
    m_current.locksUI |= locksUI;
    return TryMgErr([&] { m_current.methods.push_back(method.Clone()); });
}

MgErr TxBuilder::EndTransaction() {
    if (!m_owner || !m_depth) return kErrNone;
    return --m_depth ? MgErr{kErrNone} : Commit();
}

MgErr TxBuilder::Commit() {
    if (!m_owner) return kErrNone;
    if (!m_current.methods.empty()) {
        if (const MgErr err = TryMgErr([&] { m_queue.push_back(std::move(m_current)); })) return err;
        Renew(m_current.kind, m_current.locksUI);
    }
    if (m_queue.empty()) return kErrNone;
    if (m_committing) {
        DbgMsg(kDPrintf) << "Creating new transaction while commiting previous one. It will be queued";
        return kErrNone;
    }
    const Committing committing(m_committing);
    while (!m_queue.empty()) {
        RTransaction next = std::move(m_queue.front());
        m_queue.pop_front();
        m_owner->CommitTransaction(next);
        next.methods.clear();
        if (!m_current.methods.capacity()) m_current.methods = std::move(next.methods);
    }
    return kErrNone;
}

void TxBuilder::SetServerRef(uint32_t ref) {
    if (m_serverRef && ref && ref != m_serverRef)
        DbgMsg(kDWarn) << "Changing the m_ServerRef from " << static_cast<int32_t>(m_serverRef) << "serverRef "
                       << static_cast<int32_t>(ref);
    if (!m_current.methods.empty()) {
        DbgMsg(kDWarn) << "Should not change the serverRef when transaction has pending methods";
        Commit();
    }
    m_serverRef = ref;
    m_current.serverRef = ref;
}
