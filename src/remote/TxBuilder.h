// Gathers the methods of an object into transactions, and hands each to the object's owner when the last of its
// brackets closes. A transaction that ends while another is delivered follows it. For one thread; who calls it keeps
// the owner.
#pragma once
#include <deque>

#include "remote/RTransaction.h"

class ICallBackCommitMethod {
public:
    virtual void CommitTransaction(const RTransaction& transaction) = 0;  // to the observers

protected:
    ~ICallBackCommitMethod() = default;
};

class TxBuilder {
public:
    // Without an owner nothing is gathered. Each method runs on the local target when it is added, if there is one.
    TxBuilder(ICallBackCommitMethod* owner, uint64_t domain, uint32_t serverRef, RemoteObj* localTarget = nullptr);
    TxBuilder(const TxBuilder&) = delete;
    TxBuilder& operator=(const TxBuilder&) = delete;

    // Opens a bracket; force: what is open ends here. Each is closed, also after an error.
    MgErr BeginTransaction(uint32_t kind = kGenericTxID, bool force = false, bool locksUI = false);
    // A copy of the method, in a bracket of its own.
    MgErr AddMethod(const RMethod& method, uint32_t kind = kGenericTxID, bool force = false, bool locksUI = false);
    MgErr EndTransaction();
    MgErr Commit();  // what there is so far; the brackets stay open
    void SetServerRef(uint32_t ref);

private:
    void Renew(uint32_t kind, bool locksUI);

    ICallBackCommitMethod* const m_owner;
    const uint64_t m_domain;
    uint32_t m_serverRef;
    RemoteObj* const m_localTarget;
    uint32_t m_depth = 0;       // of the brackets
    uint32_t m_committing = 0;  // deliveries and local calls under way
    RTransaction m_current;     // keeps its room for methods from use to use
    std::deque<RTransaction> m_queue;
};

class TxBracket {  // everything until its end is one transaction
public:
    TxBracket(TxBuilder& builder, uint32_t kind) : m_builder(builder) { m_builder.BeginTransaction(kind); }
    ~TxBracket() { m_builder.EndTransaction(); }
    TxBracket(const TxBracket&) = delete;
    TxBracket& operator=(const TxBracket&) = delete;

private:
    TxBuilder& m_builder;
};
