// The ends of a connection between a panel and one who sees it on another machine.
//
// Neither end waits for answers, and neither overruns the other: every fifth message is acknowledged, and who has sent
// more than ten that are not waits with all but the last words. Messages that only tell how things look now replace
// each other meanwhile; their contents are made when they are sent.
//
// All happens on the UI thread. Other threads may queue messages.
#pragma once
#include <algorithm>
#include <map>

#include "events/ProgramEvents.h"
#include "heapobjs/KeptObjects.h"
#include "linker/LinkIdentity.h"
#include "protocols/Connection.h"
#include "protocols/NetLoad.h"
#include "protocols/PanelQueue.h"
#include "protocols/PanelRequests.h"

class ProtocolGlobals;
class QXContext;
class RDRChannel;

class FPConnection : public Connection {
public:
    ProtocolGlobals& globals;
    const bool isDebugging;
    const uint32_t debugOptions;

    // 66: it closes. 0 also for what nobody needs any more.
    MgErr PostMessage(FPMsgInfo message, bool atFront = false);
    MgErr PostMessage(uint32_t opCode, uint32_t viKey, std::shared_ptr<const FPMsgContent> content = nullptr,
                      uint32_t requestNumber = 0, MgErr error = kErrNone);
    uint32_t RemoveMessages(uint32_t viKey);        // how many were waiting
    uint32_t CountMessages() const { return Queue().Count(); }

    virtual bool IsServingEnd() const = 0;
    virtual uint64_t GetAppContext() const = 0;
    virtual uint32_t NumInstruments() const = 0;  // panels that it is for

    RDRChannel& Channel();  // of objects that the other end mirrors

    MgErr Sync();  // waits, while other work goes on, until the other end has handled all that was posted; 56, 66

    MgErr lastReplyError = kErrNone;
    uint32_t lastOpCode = kFPOpCodes;  // of what has come, and its error
    MgErr lastError = kErrNone;
    uint32_t lastReceiveMs;  // CommandAction sets it, unless the peer has no right to what it wants
    NetLoad load;            // of messages that concern no VI alone

protected:
    FPConnection(ProtocolGlobals& itsGlobals, const NCAddr& itsPeer, const std::string& itsPeerName,
                 bool isForDebugging, uint32_t itsOptions);
    ~FPConnection() override;
    // Greetings, goodbyes, acknowledgements and questions whether somebody is there don't come here.
    virtual Handled CommandAction(const FPMsgInfo& message) = 0;
    // Says what is only known now. Large contents come as a packet that begins with room for the header. An error: the
    // message isn't sent.
    virtual MgErr BuildPacket(FPMsgInfo* message, AutoDSHandle<>* packet) = 0;
    virtual bool MayReceive(uint32_t opCode) const = 0;  // false: the connection is closed
    virtual Handled Greet(const FPMsgInfo& greeting) = 0;
    virtual bool MayRunMethods() const { return isDebugging; }  // of objects here that the other end mirrors
    virtual void Flush() { SendQueued(); }                      // after there was a message for the queue
    virtual void HasReadPiece(uint32_t /*opCode*/, uint32_t /*done*/, uint32_t /*total*/) {}

private:
    friend class FPConnWriteQueElm;
    uint32_t HeaderSize() const final { return kFPHeaderSize; }
    bool TakeHeader(const uint8_t* header, uint32_t* bodySize) final;
    Handled HandleMessage(AutoDSHandle<> body, MgErr err) final;
    void HasMovedPiece() final;
    void HasReadPiece(uint32_t done, uint32_t total) final { HasReadPiece(FPOpCodeOf(m_header), done, total); }
    MgErr SayGoodbye() final;
    bool MaySend(const ConnWriteQueElm& next) const final;
    int32_t TimeoutMs() const final;
    AutoDSHandle<> Prepare(FPConnWriteQueElm* element, FPMsgInfo* message, FPBytes* batch);
    bool IsLast(const FPMsgInfo& message) const;
    Handled Handle(const FPMsgInfo& message);
    void Acknowledge(uint32_t number);
    void TakeAcknowledgement(uint32_t number);
    void Throttle(bool on, uint32_t number);

    uint8_t m_header[kFPHeaderSize] = {};  // of the message that is read
    uint32_t m_nextNumber = 0;
    uint32_t m_acknowledged = 0, m_acknowledgedByPeer = 0;  // numbers of messages
    bool m_isThrottled = false, m_hasSentLast = false;
    uint8_t m_refusesMessages = 0;
    uint32_t m_syncs = 0, m_answeredSyncs = 0;
    std::unique_ptr<RDRChannel> m_channel;
    int64_t m_throttledSince = 0;  // MonotonicMs()

protected:
    bool IsThrottled() const { return m_isThrottled; }
    // From now on those that are posted are forgotten. Any thread asks.
    void RefuseMessages() { __atomic_store_n(&m_refusesMessages, uint8_t{1}, __ATOMIC_RELAXED); }
    bool RefusesMessages() const { return __atomic_load_n(&m_refusesMessages, __ATOMIC_RELAXED); }
    int64_t overWindowSince = 0;  // when the last message went out that made it wait
};

// One of a panel's viewers, or a debugger, as the machine sees it on which the programs run.
struct FPServerVIRecord {
    uint32_t viRef = 0;  // which is the viewer's key for it, too
    uint32_t flags = 0;
    uint32_t ownerRef = 0;  // of the VI whose subpanel shows it
    uint32_t subPanel = 0;  // that control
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
    uint32_t NumInstruments() const override { return static_cast<uint32_t>(servedVIs.size()) + isOfHost; }

    // So many are posted at once: that they wait is no fault of the viewer.
    void ExpectMessages(size_t count) { m_expected = std::max(m_expected, CountMessages() + count); }

    std::string user;                                    // who sits there, as the viewer says
    bool isAdopted = false;                              // from the web server
    bool isOfHost = false;                               // of this real-time target: he may do anything
    std::shared_ptr<const ProtocolGlobals> keptGlobals;  // when they may end before the connection
    std::vector<std::shared_ptr<FPServerVIRecord>> servedVIs;
    FPAsyncRefList requests;
    std::map<uint32_t, LinkIdentity> sentLibraries;  // by the numbers that a debugger knows them by
    uint32_t awaitedVIKey = 0;                       // the last VI that a debugger has been promised

private:
    FPServerConnection(ProtocolGlobals& itsGlobals, const NCAddr& itsPeer, const std::string& itsPeerName,
                       bool isForDebugging, uint32_t itsOptions);
    Handled CommandAction(const FPMsgInfo& message) override;
    MgErr BuildPacket(FPMsgInfo* message, AutoDSHandle<>* packet) override;
    bool MayReceive(uint32_t opCode) const override;
    void CloseSelf(MgErr error) override;
    Handled Greet(const FPMsgInfo& greeting) override;
    void AnswerGreeting(MgErr verdict);
    void Flush() override;
    bool MayRunMethods() const override { return isDebugging || isOfHost; }
    void KeepAliveLater();
    static void KeepAlive(uint64_t cookie, uint64_t serial, uint64_t, uint64_t);

    size_t m_expected = 0;
};
// The VI as it is now. The packet begins with room for the header; the data is whole.
MgErr FPServerBuildVIImage(FPServerConnection& connection, VirtualInstrument* vi, const std::string& qualifiedName,
                           uint32_t viKey, AutoDSHandle<>* packet);

// The end of who looks.
struct FPClientVIRec {  // a VI of the other machine whose panel is shown here, or is to be
    enum State : uint8_t { kNew, kRequested, kOpen } state = kNew;
    bool takesControl = false;  // as soon as it is open
    bool isOfProgram = false;   // which opened it for its user, who hasn't asked for control himself
    std::string name;
    uint32_t viKey = 0;
    VirtualInstrument* vi = nullptr;  // what has been made of it; forgotten before it goes
    KeptObject subPanel;              // that is to show it; none: a window does
    PluginInstance* plugin = nullptr;  // in whose browser; null: in none
    std::vector<Held<AsyncRef>> waiting;
    std::vector<EventKind> wantedEvents;  // by programs there
};
class FPClientConnection final : public FPConnection {
public:
    static Held<FPClientConnection> Make(ProtocolGlobals& globals, const NCAddr& peer, const std::string& peerName,
                                         MgErr* err);
    // To a real-time target whose programs have VIs in the context: these show their panels.
    static Held<FPClientConnection> MakeForHost(const NCAddr& peer, const std::string& peerName, QXContext& context,
                                                MgErr* err);
    bool IsServingEnd() const override { return false; }
    uint64_t GetAppContext() const override;
    uint32_t NumInstruments() const override { return static_cast<uint32_t>(shown.size()) + showsOwnVIs; }
    // The socket belongs to the connection from now on. Greets the other end, after what it wants to hear first.
    void Connected(uint32_t socket, const FPBytes& before = {});
    void RequestVIs();  // those that have not been, once the other end has greeted

    std::vector<std::unique_ptr<FPClientVIRec>> shown;
    bool showsOwnVIs = false;

private:
    FPClientConnection(ProtocolGlobals& itsGlobals, const NCAddr& itsPeer, const std::string& itsPeerName);
    ~FPClientConnection() override;
    Handled CommandAction(const FPMsgInfo& message) override;
    MgErr BuildPacket(FPMsgInfo* message, AutoDSHandle<>* packet) override;
    bool MayReceive(uint32_t opCode) const override;
    void CloseSelf(MgErr error) override;
    Handled Greet(const FPMsgInfo& greeting) override;
    bool MayRunMethods() const override { return showsOwnVIs; }
    void HasReadPiece(uint32_t opCode, uint32_t done, uint32_t total) override;

    uint32_t m_progressToldMs = 0;   // MilliSecs()
    QXContext* m_context = nullptr;  // for the VIs that it shows; with a reference
};
std::string FPUserName();  // of this process, as viewers tell it
// What a web server says to a viewer that asks it for panels: the first line of its reply.
enum class FPWebReply { kAccepts, kForbids, kOther };
FPWebReply ParseWebServerReply(const char* reply, size_t size);

// All of one kind that are not closing.
std::vector<Held<FPServerConnection>> AllFPServerConnections();
std::vector<Held<FPClientConnection>> AllFPClientConnections();
Held<FPConnection> FindFPConnection(uint32_t cookie);
void CleanUPFPPConnections(ProtocolGlobals& globals);  // closes them all, with goodbyes
