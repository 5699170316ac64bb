// Objects that other machines mirror: the server does things, and its mirrors follow. Each has observers, to which its
// transactions go: a channel to itself, and one to each of the others. An object belongs to one thread, mostly that of
// the user interface; any may make one and find it.
#pragma once
#include <atomic>

#include "remote/RTransaction.h"

class LocalRef {  // has a number of its own, by which others name it
public:
    LocalRef(const LocalRef&) = delete;
    LocalRef& operator=(const LocalRef&) = delete;
    uint32_t GetSelfRef() const { return m_self; }
    void Flatten(BinDataWriter& out) const;  // the number, 4 bytes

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

    // What has come from the other end goes to the object that it names, and to all who watch that.
    virtual MgErr ReceiveTransaction(const RTransaction& transaction, uint32_t sender);
    virtual MgErr ReceiveFlat(uint64_t domain, const uint8_t* bytes, size_t size, uint32_t sender);
};

class RemoteObj : public LocalRef {
public:
    RemoteObj(uint64_t domain, bool isServer);
    virtual ~RemoteObj();

    virtual bool IsKind(uint32_t) const { return false; }  // of a method's target
    // What its methods set off may end it: it stays as long as somebody has this.
    virtual std::shared_ptr<const void> Hold() const { return nullptr; }
    uint64_t Domain() const { return m_domain; }
    bool IsServer() const { return m_isServer; }
    uint32_t ServerRef() const { return m_serverRef; }  // 0 until a mirror knows it
    virtual void SetServerRef(uint32_t ref) { m_serverRef = ref; }
    virtual void SetServer(bool isServer);

    // They are borrowed; one that goes leaves first. Once each.
    virtual MgErr AddObserver(RChannel* channel);
    virtual MgErr RemoveObserver(RChannel* channel);  // 1: it was none
    bool HasObserver(const RChannel* channel) const;
    size_t CountObservers() const;
    RChannel& OwnChannel() { return m_ownChannel; }

    // To the observers, the last one first, but for the one with that number.
    void NotifyObservers(const RTransaction& transaction, uint32_t except = 0);
    void Dispatch(const RMethod& method, uint32_t except = 0);  // requests are done here, by the server
    void ExecuteMethod(const RMethod& method);                  // not the requests to others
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
    std::atomic<uint32_t> m_serverRef;  // any thread looks for it
    bool m_isServer;
    LocalChannel m_ownChannel{*this};
    std::vector<RChannel*> m_observers;  // null: has left while they were told
    uint32_t m_tellings = 0;             // under way
};

RemoteObj* FindRemoteObj(uint32_t serverRef, uint64_t domain);  // null for 0, and with a report for one that has gone
