// Objects that other machines mirror: the server acts, and its mirrors follow. Transactions of an object go to its
// observers: a channel to the object itself, and one to each of the others. An object belongs to one thread, mostly the
// UI thread; any thread may make and find objects.
#pragma once
#include <atomic>

#include "remote/RTransaction.h"

class LocalRef {  // an object with a number, by which others name it
public:
    LocalRef(const LocalRef&) = delete;
    LocalRef& operator=(const LocalRef&) = delete;
    uint32_t GetSelfRef() const { return m_self; }
    void Flatten(BinDataWriter& out) const;  // writes the number, 4 bytes

protected:
    LocalRef();
    ~LocalRef() = default;

private:
    const uint32_t m_self;  // never 0
};

class RChannel : public LocalRef {
public:
    virtual ~RChannel() = default;
    virtual MgErr SendTransaction(const RTransaction& transaction) = 0;
    virtual MgErr SendMethod(uint32_t serverRef, const RMethod& method) = 0;
    virtual bool IsLocalChannel() const { return false; }

    // Passes a transaction from the other end to the object that it names, and to all observers of that object.
    virtual MgErr ReceiveTransaction(const RTransaction& transaction, uint32_t sender);
    virtual MgErr ReceiveFlat(uint64_t domain, const uint8_t* bytes, size_t size, uint32_t sender);
};

class RemoteObj : public LocalRef {
public:
    RemoteObj(uint64_t domain, bool isServer);
    virtual ~RemoteObj();

    virtual bool IsKind(uint32_t) const { return false; }  // kind: the TargetKind of a method
    // Keeps the object alive as long as the result exists, since its methods may lead to its end.
    virtual std::shared_ptr<const void> Hold() const { return nullptr; }
    uint64_t Domain() const { return m_domain; }
    bool IsServer() const { return m_isServer; }
    uint32_t ServerRef() const { return m_serverRef; }  // 0 until a mirror knows the number
    virtual void SetServerRef(uint32_t ref) { m_serverRef = ref; }
    virtual void SetServer(bool isServer);

    // The channel is borrowed, and must be removed before it is disposed of. Adding it twice has no effect.
    virtual MgErr AddObserver(RChannel* channel);
    virtual MgErr RemoveObserver(RChannel* channel);  // kErrBadArg: the channel was no observer
    bool HasObserver(const RChannel* channel) const;
    size_t CountObservers() const;
    RChannel& OwnChannel() { return m_ownChannel; }

    // Sends a transaction to the observers, the last one first. except: the number of a channel to leave out.
    void NotifyObservers(const RTransaction& transaction, uint32_t except = 0);
    void Dispatch(const RMethod& method, uint32_t except = 0);  // server requests are carried out here
    void ExecuteMethod(const RMethod& method);                  // skips server requests if this is a mirror
    void ExecuteTransaction(const RTransaction& transaction);
    MgErr ExecuteFlat(const uint8_t* bytes, size_t size);
    bool Understands(const RTransaction& transaction) const;

private:
    class LocalChannel final : public RChannel {
    public:
        explicit LocalChannel(RemoteObj& target) : m_target(target) {}
        MgErr SendTransaction(const RTransaction& transaction) override;
        MgErr SendMethod(uint32_t serverRef, const RMethod& method) override;
        bool IsLocalChannel() const override { return true; }

    private:
        RemoteObj& m_target;
    };
    void RunFlattened(const RTransaction& transaction);
    template <class Tell>
    void ForEachObserver(uint32_t except, Tell tell);

    const uint64_t m_domain;
    std::atomic<uint32_t> m_serverRef;  // atomic, since any thread searches for it
    bool m_isServer;
    LocalChannel m_ownChannel{*this};
    std::vector<RChannel*> m_observers;  // null: the channel was removed while observers were told
    uint32_t m_tellings = 0;             // loops over the observers that are running
};

RemoteObj* FindRemoteObj(uint32_t serverRef, uint64_t domain);  // null after a report: there is none
