// Collects the methods of an object into transactions. When the last open bracket closes, the transaction is passed to
// the object's owner. If another one is being delivered, it waits for its turn. For one thread; the caller keeps the
// owner alive.
#pragma once
#include <deque>

#include "remote/RTransaction.h"

class ICallBackCommitMethod {
public:
    virtual void CommitTransaction(const RTransaction& transaction) = 0;  // sends it to the observers

protected:
    ~ICallBackCommitMethod() = default;
};

class TxBuilder {
public:
    // Without an owner nothing is collected. If there is a local target, each method also runs on it when it is added.
    TxBuilder(ICallBackCommitMethod* owner, uint64_t domain, uint32_t serverRef, RemoteObj* localTarget = nullptr);
    TxBuilder(const TxBuilder&) = delete;
    TxBuilder& operator=(const TxBuilder&) = delete;

    // Opens a bracket. force: ends the present transaction first. Every bracket must be closed, also after an error.
    MgErr BeginTransaction(uint32_t kind = kGenericTxID, bool force = false, bool locksUI = false);
    // Adds a copy of the method, in a bracket of its own.
    MgErr AddMethod(const RMethod& method, uint32_t kind = kGenericTxID, bool force = false, bool locksUI = false);
    MgErr EndTransaction();
    MgErr Commit();  // passes on what has been collected; the brackets stay open
    void SetServerRef(uint32_t ref);

private:
    void Renew(uint32_t kind, bool locksUI);

    ICallBackCommitMethod* const m_owner;
    const uint64_t m_domain;
    uint32_t m_serverRef;
    RemoteObj* const m_localTarget;
    uint32_t m_depth = 0;       // number of open brackets
    uint32_t m_committing = 0;  // deliveries and local calls that are running
    RTransaction m_current;     // keeps its memory for further methods
    std::deque<RTransaction> m_queue;
};

class TxBracket {  // all methods until its end form one transaction
public:
    TxBracket(TxBuilder& builder, uint32_t kind) : m_builder(builder) { m_builder.BeginTransaction(kind); }
    ~TxBracket() { m_builder.EndTransaction(); }
    TxBracket(const TxBracket&) = delete;
    TxBracket& operator=(const TxBracket&) = delete;

private:
    TxBuilder& m_builder;
};
