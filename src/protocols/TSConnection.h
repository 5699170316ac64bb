// The ends of a connection between applications: see protocols/TSMessages.h.
#pragma once
#include <deque>
#include <unordered_map>

#include "protocols/Connection.h"
#include "protocols/TSLog.h"
#include "protocols/TSPacket.h"

class TSConnWriteQueElm final : public ConnWriteQueElm {
public:
    TSConnWriteQueElm(uint32_t message, AutoDSHandle<> packet) : m_message(message), m_packet(std::move(packet)) {}
    AutoDSHandle<> PrepareSendBuffer(Connection&, std::vector<uint8_t>*) override { return std::move(m_packet); }
    uint32_t OpCode() const override { return m_message; }
    size_t Bytes() const override { return m_bytes; }

private:
    const uint32_t m_message;
    AutoDSHandle<> m_packet;
    const size_t m_bytes = static_cast<size_t>(DSGetHandleSize(m_packet.Get()));
};

class ConnInfo : public Connection {
public:
    uint32_t PeerVersion() const { return m_peerVersion; }  // the version of this side before the greeting
    MgErr SendPacket(TCPServerPacket& packet);
    MgErr SendHeader(uint32_t message, uint32_t uID);
    MgErr SendError(uint32_t message, uint32_t uID, MgErr err, const std::string& text = {});

protected:
    using Connection::Connection;
    enum class MessageValidity { kFine, kGreetingExpected, kOutOfRange, kWrongDirection };
    virtual MessageValidity CheckMessageValidity(uint32_t message) const = 0;
    virtual TSLogLevel LogLevel(bool isImportant) const = 0;
    virtual Handled HandleCompletedMessage(AutoDSHandle<> body) = 0;
    virtual void HandleReadWithError(MgErr err, const std::string& text) = 0;
    MgErr SendLastHeader(uint32_t message, uint32_t uID, MgErr err = kErrNone);  // then closes the connection
    void LogHeader(const char* caption, bool isImportant) const;
    void Dump(const char* caption) const;  // writes the connection's state to the debug output
    TCPPacketInflateHelper Reader(const AutoDSHandle<>& body, uint64_t context) const;

    TSHeader m_header;  // the header of the message that is being read
    uint32_t m_peerVersion = kTSOwnVersion;

private:
    uint32_t HeaderSize() const final { return TSHeader::kSize; }
    bool TakeHeader(const uint8_t* header, uint32_t* bodySize) final;
    Handled HandleMessage(AutoDSHandle<> body, MgErr err) final;
};

// The server's end, for one context of the application. It remembers the references that its client was given: the
// client may use no others, and all of them are released with the connection.
class ServerConnection final : public ConnInfo {
public:
    // Takes over the socket of a client that was let in. Without memory it closes the socket, and answers null.
    static Held<ServerConnection> Make(uint64_t context, const NCAddr& peer, const std::string& peerName,
                                       uint32_t socket);

    const uint64_t context;
    Held<AppRefCore> Application() const { return ApplicationOf(context); }
    // Notes a reference that the client gets. isOwn: it was made for the client.
    void GiveRef(uint32_t refnum, bool isOwn);
    bool HasRef(uint32_t refnum) const;
    // Releases a reference of the client, and ignores all others. A client that has got a VI twice has to release it
    // twice; anything else it releases once.
    void ReleaseRef(uint32_t refnum, bool isVI);
    size_t CountRefs() const;

    // Calls that have ended with an error stay open until their client resets them.
    void StopCall(uint32_t viRef, uint32_t uID);
    bool IsStopped(uint32_t viRef) const;
    bool ResetStoppedCall(uint32_t viRef, uint32_t* uID);  // false: the VI has no stopped call

private:
    ServerConnection(uint64_t itsContext, const NCAddr& itsPeer, const std::string& itsPeerName)
        : ConnInfo(itsPeer, itsPeerName), context(itsContext) {}
    MessageValidity CheckMessageValidity(uint32_t message) const override;
    TSLogLevel LogLevel(bool isImportant) const override {
        return isImportant ? TSLogLevel::kServerImportant : TSLogLevel::kServer;
    }
    Handled HandleCompletedMessage(AutoDSHandle<> body) override;
    void HandleReadWithError(MgErr err, const std::string& text) override;
    MgErr SayGoodbye() override;
    void CloseSelf(MgErr error) override;
    Handled Greet(const AutoDSHandle<>& body);
    Handled Refuse(uint32_t reply, MgErr err);
    Handled Serve(const TSHeader& header, AutoDSHandle<> body);
    void GoOn();

    // While the UI thread works on a request, the next messages wait; pings are answered.
    std::mutex m_requestMutex;
    bool m_isBusy = false, m_isFull = false;  // m_isFull: nothing is read until no message waits
    size_t m_waitingBytes = 0;
    std::deque<std::pair<TSHeader, AutoDSHandle<>>> m_waiting;  // the first one stays here while it is served

    mutable std::mutex m_refsMutex;
    struct Given {
        uint32_t count = 0;
        bool isOwn = false;
    };
    std::unordered_map<uint32_t, Given> m_refs;
    bool m_isGone = false;  // the references have been released
    std::unordered_map<uint32_t, uint32_t> m_stoppedCalls;
};
