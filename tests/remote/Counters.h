// Objects that count, and their mirrors behind a channel that hands over bytes.
#pragma once
#include <functional>
#include <vector>

#include "mgcore/BinData.h"
#include "remote/RemoteObj.h"
#include "remote/TxBuilder.h"

constexpr uint32_t kCounter = FourCC("Cntr"), kAddMethod = 9001;

// Adds up the numbers it is sent. What its builder collects comes back to it as a finished
// transaction, which it passes to the server named there or, if none is named, to its observers.
class Counter final : public RemoteObj, public ICallBackCommitMethod {
public:
    // The base class is made first, so its server number can be given to the builder. A mirror has
    // no server yet at this point, and its builder must be told the number later with
    // SetServerRef.
    explicit Counter(uint64_t domain = 1, bool isServer = true)
        : RemoteObj(domain, isServer), builder(this, domain, ServerRef()) {}
    // Methods name the kind of object they are meant for. This answer is what allows Add::Execute
    // to cast its target without a check.
    bool IsKind(uint32_t kind) const override { return kind == kCounter; }
    void CommitTransaction(const RTransaction& transaction) override {
        deliveries.push_back(transaction.methods.size());
        if (transaction.serverRef)
            transaction.Deliver();
        else
            NotifyObservers(transaction);
    }
    int32_t sum = 0;
    std::vector<size_t> deliveries;  // how many methods each had
    // Runs inside the delivery, after the number was added, and may itself send something or
    // throw.
    std::function<void()> onAdd;
    TxBuilder builder;
};

class Add final : public RMethod {
public:
    explicit Add(int32_t its, uint32_t itsFlags = 0) : RMethod(kAddMethod, itsFlags), number(its) {}
    // Transactions share their methods, while a sender may have its method on the stack, so a copy
    // is made to be kept.
    std::shared_ptr<const RMethod> Clone() const override { return std::make_shared<Add>(*this); }
    uint32_t TargetKind() const override { return kCounter; }
    // The base class writes first what is common to the methods. The reader registered below is
    // then given the flags and takes just the number, so both sides must keep to this order and
    // size.
    void Flatten(BinDataWriter& out, const RReceiver& receiver) const override {
        RMethod::Flatten(out, receiver);
        out.Write(number);
    }
    bool IsEqual(const RMethod& other) const override {
        // The ids are compared first, since the cast is valid only for another Add.
        return id == other.id && number == static_cast<const Add&>(other).number;
    }
    void Dump(const char*) const override {}
    void Execute(RemoteObj& target) const override {
        auto& counter = static_cast<Counter&>(target);
        counter.sum += number;
        if (counter.onAdd) counter.onAdd();
    }
    const int32_t number;
};
// An inline variable exists once in a program, so the method is registered a single time however
// many files include this header.
inline const MgErr gAddIsKnown = RegisterRMethod(kAddMethod, [](BinDataReader& in, uint32_t flags) {
    return std::shared_ptr<const RMethod>(std::make_shared<Add>(in.Read<int32_t>(), flags));
});

// The buffer has exactly the size the transaction announces, so FlatSize and Flatten must agree.
// The numbers are written through a swapping endianizer, with the highest byte first.
inline std::vector<uint8_t> Flat(const RTransaction& transaction) {
    std::vector<uint8_t> bytes(transaction.FlatSize({}));
    StaticOutputBuf buffer(bytes.data(), bytes.size());
    BinDataWriter out(&buffer, GetSwappingEndianizer());
    transaction.Flatten(out, {});
    return bytes;
}

// One end of a connection; what is sent here arrives there.
class ByteChannel final : public RChannel {
public:
    MgErr SendTransaction(const RTransaction& transaction) override {
        // Goes through bytes even though both ends are in one process, so the other side gets
        // objects of its own, as over a network.
        const std::vector<uint8_t> bytes = Flat(transaction);
        return peer->ReceiveFlat(domainThere, bytes.data(), bytes.size(), peer->GetSelfRef());
    }
    // Only transactions travel, so a single method is wrapped in one that names the server.
    MgErr SendMethod(uint32_t serverRef, const RMethod& method) override {
        RTransaction alone;
        alone.serverRef = serverRef;
        alone.methods.push_back(method.Clone());
        return SendTransaction(alone);
    }
    ByteChannel* peer = nullptr;
    uint64_t domainThere = 0;
};
// The server's changes leave through `here` and arrive at `there`, in the mirror's domain, and the
// mirror's take the other way. The link keeps references to both objects and takes its channels
// off them at the end, so it must be declared after them.
struct MirrorLink {  // between an object and its mirror
    MirrorLink(RemoteObj& server, RemoteObj& mirror) : m_server(server), m_mirror(mirror) {
        here.peer = &there;
        there.peer = &here;
        here.domainThere = mirror.Domain();
        there.domainThere = server.Domain();
        // The mirror takes over the server's number, as the transactions that reach it name that
        // one.
        mirror.SetServerRef(server.ServerRef());
        server.AddObserver(&here);
        mirror.AddObserver(&there);
    }
    ~MirrorLink() {
        m_server.RemoveObserver(&here);
        m_mirror.RemoveObserver(&there);
    }
    ByteChannel here, there;

private:
    RemoteObj &m_server, &m_mirror;
};
