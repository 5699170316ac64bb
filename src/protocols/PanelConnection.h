// The ends of a connection between a panel and one who sees it on another machine.
//
// Neither end waits for answers, and neither overruns the other: every fifth message is acknowledged, and who has sent
// more than ten that are not waits with all but the last words. Messages that only tell how things look now replace
// each other meanwhile; their contents are made when they are sent.
//
// All happens on the UI thread. Other threads may queue messages.
#pragma once
#include <map>

#include "protocols/Connection.h"
#include "protocols/NetLoad.h"
#include "protocols/PanelQueue.h"
#include "protocols/PanelRequests.h"

class ProtocolGlobals;

class FPConnection : public Connection {
public:
    ProtocolGlobals& globals;
    const bool isDebugging;
    const uint32_t debugOptions;

    // 66: it closes. 0 also for what nobody needs any more.
    MgErr PostMessage(FPMsgInfo message, bool atFront = false);
    MgErr PostMessage(uint32_t opCode, uint32_t viKey, std::shared_ptr<const FPMsgContent> content = nullptr,
                      uint32_t requestNumber = 0, MgErr error = kErrNone);
    bool IsQueued(const FPMsgInfo& message) const;  // one that says the same
    uint32_t RemoveMessages(uint32_t viKey);        // how many were waiting

    virtual bool IsServingEnd() const = 0;
    virtual uint64_t GetAppContext() const = 0;
    virtual uint32_t NumInstruments() const = 0;  // panels that it is for

    MgErr lastReplyError = kErrNone;
    NetLoad load;  // of messages that concern no VI alone

protected:
    FPConnection(ProtocolGlobals& itsGlobals, const NCAddr& itsPeer, const std::string& itsPeerName,
                 bool isForDebugging, uint32_t itsOptions);
    ~FPConnection() override;
    // Greetings, goodbyes, acknowledgements and questions whether somebody is there don't come here.
    virtual Handled CommandAction(const FPMsgInfo& message) = 0;
    // What the queue holds only the name of. No handle and no error: it is written as it is; -1: nobody needs it now.
    virtual MgErr BuildPacket(FPMsgInfo* message, AutoDSHandle<>* packet) = 0;
    virtual bool MayReceive(uint32_t opCode) const = 0;  // false: the connection is closed

private:
    friend class FPConnWriteQueElm;
    uint32_t HeaderSize() const final { return kFPHeaderSize; }
    bool TakeHeader(const uint8_t* header, uint32_t* bodySize) final;
    Handled HandleMessage(AutoDSHandle<> body, MgErr err) final;
    MgErr SayGoodbye() final;
};

// One of a panel's viewers, or a debugger, as the machine sees it on which the programs run.
struct FPServerVIRecord {
    uint32_t viRef = 0;  // which is the viewer's key for it, too
    uint32_t flags = 0;
    std::string name;
    std::map<int32_t, std::vector<uint32_t>> shownPoints;  // by control: how far each history of a chart is shown
};

class FPServerConnection final : public FPConnection {
public:
    // With a socket, which belongs to the connection from now on. Null, and the socket is closed, without memory.
    static Held<FPServerConnection> Make(ProtocolGlobals& globals, const NCAddr& peer, const std::string& peerName,
                                         uint32_t socket, bool isDebugging = false, uint32_t debugOptions = 0);
    bool IsServingEnd() const override { return true; }
    uint64_t GetAppContext() const override;
    uint32_t NumInstruments() const override { return static_cast<uint32_t>(servedVIs.size()); }

    std::string user;  // who sits there, as the viewer says
    std::vector<std::shared_ptr<FPServerVIRecord>> servedVIs;
    FPAsyncRefList requests;
    uint32_t awaitedVIKey = 0;  // the last VI that a debugger has been promised
    uint32_t lastReceiveMs;

private:
    FPServerConnection(ProtocolGlobals& itsGlobals, const NCAddr& itsPeer, const std::string& itsPeerName,
                       bool isForDebugging, uint32_t itsOptions);
    Handled CommandAction(const FPMsgInfo& message) override;
    MgErr BuildPacket(FPMsgInfo* message, AutoDSHandle<>* packet) override;
    bool MayReceive(uint32_t opCode) const override;
    void CloseSelf(MgErr error) override;
};
// The VI as it is now. The packet begins with room for the header; the data is whole.
MgErr FPServerBuildVIImage(FPServerConnection& connection, VirtualInstrument* vi, const std::string& qualifiedName,
                           uint32_t viKey, AutoDSHandle<>* packet);

// The end of who looks.
class FPClientConnection final : public FPConnection {
public:
    static Held<FPClientConnection> Make(ProtocolGlobals& globals, const NCAddr& peer, const std::string& peerName,
                                         MgErr* err);
    bool IsServingEnd() const override { return false; }
    uint64_t GetAppContext() const override;
    uint32_t NumInstruments() const override;
    void Connected(uint32_t socket);  // which belongs to the connection from now on; greets the other end

private:
    FPClientConnection(ProtocolGlobals& itsGlobals, const NCAddr& itsPeer, const std::string& itsPeerName);
    Handled CommandAction(const FPMsgInfo& message) override;
    MgErr BuildPacket(FPMsgInfo* message, AutoDSHandle<>* packet) override;
    bool MayReceive(uint32_t opCode) const override;
    void CloseSelf(MgErr error) override;
};

// All of one kind that are not closing.
std::vector<Held<FPServerConnection>> AllFPServerConnections();
std::vector<Held<FPClientConnection>> AllFPClientConnections();
Held<FPConnection> FindFPConnection(uint32_t cookie);
void CleanUPFPPConnections(ProtocolGlobals& globals);  // closes them all, with goodbyes
