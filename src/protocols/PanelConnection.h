// The two ends of a connection between a panel and its viewer on another machine. Neither end waits for answers, and
// neither overruns the other: every fifth message is acknowledged, and an end that has more than ten unacknowledged
// messages under way holds back all but its last words. Meanwhile messages that only tell how things look now replace
// each other; their contents are made when they are sent. All of this happens on the UI thread, but other threads may
// queue messages.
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

    // kErrConnectionClosed: the connection closes. 0 also for messages that nobody needs any more.
    MgErr PostMessage(FPMsgInfo message, bool atFront = false);
    MgErr PostMessage(uint32_t opCode, uint32_t viKey, std::shared_ptr<const FPMsgContent> content = nullptr,
                      uint32_t requestNumber = 0, MgErr error = kErrNone);
    // Answers how many messages were waiting. One that closes the panel stays.
    uint32_t RemoveMessages(uint32_t viKey);
    uint32_t CountMessages() const { return Queue().Count(); }

    virtual bool IsServingEnd() const = 0;
    virtual uint64_t GetAppContext() const = 0;
    virtual uint32_t NumInstruments() const = 0;  // how many panels use the connection

    RDRChannel& Channel();  // carries what happens to objects that the other end mirrors

    // Waits, while other work goes on, until the other end has handled all that was posted; kErrNetTimeout,
    // kErrConnectionClosed.
    MgErr Sync();

    MgErr lastReplyError = kErrNone;
    uint32_t lastOpCode = kFPOpCodes;  // of the last message that has come, as the next two
    MgErr lastError = kErrNone;
    uint32_t lastNumber = 0;
    uint32_t lastReceiveMs;  // set by CommandAction, unless the peer has no right to what it wants
    NetLoad load;            // the bytes of messages that concern no single VI

protected:
    FPConnection(ProtocolGlobals& itsGlobals, const NCAddr& itsPeer, const std::string& itsPeerName,
                 bool isForDebugging, uint32_t itsOptions);
    ~FPConnection() override;
    // Handles a message. Greetings, goodbyes, acknowledgements and keep-alive questions don't come here.
    virtual Handled CommandAction(const FPMsgInfo& message) = 0;
    // Fills in what is only known when the message is sent. Large contents come as a packet that begins with room for
    // the header. After an error the message isn't sent.
    virtual MgErr BuildPacket(FPMsgInfo* message, AutoDSHandle<>* packet) = 0;
    virtual bool MayReceive(uint32_t opCode) const = 0;  // false: the connection is closed
    virtual Handled Greet(const FPMsgInfo& greeting) = 0;
    // Whether the peer may call methods of objects that it mirrors.
    virtual bool MayRunMethods() const { return isDebugging; }
    virtual void Flush() { SendQueued(); }  // called after a message was queued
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

    uint8_t m_header[kFPHeaderSize] = {};  // the header of the message that is being read
    uint32_t m_nextNumber = 0;
    uint32_t m_acknowledged = 0, m_acknowledgedByPeer = 0;  // the numbers of the last acknowledged messages
    bool m_isThrottled = false, m_hasSentLast = false;
    uint8_t m_refusesMessages = 0;
    uint32_t m_syncs = 0, m_answeredSyncs = 0;
    std::unique_ptr<RDRChannel> m_channel;
    int64_t m_throttledSince = 0;  // MonotonicMs()

protected:
    bool IsThrottled() const { return m_isThrottled; }
    uint32_t NextNumber() const { return m_nextNumber; }  // of the next message that is sent
    // From now on messages that are posted are dropped. Any thread may ask for it.
    void RefuseMessages() { __atomic_store_n(&m_refusesMessages, uint8_t{1}, __ATOMIC_RELAXED); }
    bool RefusesMessages() const { return __atomic_load_n(&m_refusesMessages, __ATOMIC_RELAXED); }
    int64_t overWindowSince = 0;  // when the last message was sent beyond the window of unacknowledged ones
};

// A VI that one viewer or debugger sees, on the machine where the VI runs.
struct FPServerVIRecord {
    uint32_t viRef = 0;  // the reference, which is also the viewer's key for the VI
    uint32_t flags = 0;
    uint32_t ownerRef = 0;  // the VI whose subpanel shows this one
    uint32_t subPanel = 0;  // the UID of that subpanel
    std::string name;
    // For each control, how many points of each chart history the viewer has.
    std::map<int32_t, std::vector<uint32_t>> shownPoints;
};

class FPServerConnection final : public FPConnection {
public:
    // Takes over the socket. Without memory it closes the socket, and answers null.
    static Held<FPServerConnection> Make(ProtocolGlobals& globals, const NCAddr& peer, const std::string& peerName,
                                         uint32_t socket, bool isDebugging = false, uint32_t debugOptions = 0);
    bool IsServingEnd() const override { return true; }
    uint64_t GetAppContext() const override;
    uint32_t NumInstruments() const override { return static_cast<uint32_t>(servedVIs.size()) + isOfHost; }

    // Allows for so many messages that are posted at once: it is no fault of the viewer that they wait.
    void ExpectMessages(size_t count) { m_expected = std::max(m_expected, CountMessages() + count); }
    void ExpectFewMessages() { m_expected = 0; }  // as at the beginning: those that wait take too much memory

    std::string user;        // the name of the viewer's user, as the viewer tells it
    bool isAdopted = false;  // the connection came in through the web server
    // The viewer is the host of this real-time target, who may do anything.
    bool isOfHost = false;
    std::shared_ptr<const ProtocolGlobals> keptGlobals;  // set when the globals may end before the connection
    std::vector<std::shared_ptr<FPServerVIRecord>> servedVIs;
    FPAsyncRefList requests;
    // The libraries that a debugger got, by the numbers it knows them by.
    std::map<uint32_t, LinkIdentity> sentLibraries;
    uint32_t awaitedVIKey = 0;  // the last VI that was promised to a debugger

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
// Makes the packet with the VI as it is now. The packet begins with room for the header, and holds all of the data.
MgErr FPServerBuildVIImage(FPServerConnection& connection, VirtualInstrument* vi, const std::string& qualifiedName,
                           uint32_t viKey, AutoDSHandle<>* packet);

// The viewer's end.

// A VI of the other machine whose panel shows here, or will:
//
//     kNew ── the other machine is asked ──► kRequested ── the VI has come ──► kOpen ◄── a program there shows it
//
// The panel has one place, a page of a browser, a subpanel or a window. Programs may change it:
//
//               the program opens it: wasClosed            a subpanel shows it: hadWindow
//     no window ───────────────────────────────► window ◄─────────────────────────────────► subpanel
//                                                         the subpanel shows it no more
//
// One that a subpanel shows without hadWindow closes with it. When the record goes, the first of these counts:
//
//     not isOwn    the VI closes: it is a copy, sent to be shown
//     wasClosed    its window closes again
//     hadWindow    it returns to its window
//     otherwise    it stays where it is
struct FPClientVIRec {
    enum State : uint8_t { kNew, kRequested, kOpen } state = kNew;
    bool takesControl = false;  // asks for control as soon as the panel is open
    bool isOfProgram = false;   // a program opened the panel: its user hasn't asked for control himself
    bool isOwn = false;         // the VI is one of this machine, and runs on a target
    bool wasClosed = false, hadWindow = false;
    std::string name;
    uint32_t viKey = 0;
    VirtualInstrument* vi = nullptr;   // the VI made here to show the panel; reset before it is disposed of
    KeptObject subPanel;               // the subpanel that will show it; none: a window does
    PluginInstance* plugin = nullptr;  // the browser window that shows it; null: none
    std::vector<Held<AsyncRef>> waiting;
    std::vector<EventKind> wantedEvents;  // the events that programs there want to hear of
    // For each control that the user has changed, the number of the message, until the other end has had it.
    std::map<uint32_t, uint32_t> sentValues;
    uint32_t lockedBy = 0;  // the number of the last event that was sent and locks the panel
};
class FPClientConnection final : public FPConnection {
public:
    static Held<FPClientConnection> Make(ProtocolGlobals& globals, const NCAddr& peer, const std::string& peerName,
                                         MgErr* err);
    // Makes a connection to a real-time target whose programs have VIs in the context: these VIs show the panels.
    static Held<FPClientConnection> MakeForHost(const NCAddr& peer, const std::string& peerName, QXContext& context,
                                                MgErr* err);
    bool IsServingEnd() const override { return false; }
    uint64_t GetAppContext() const override;
    uint32_t NumInstruments() const override { return static_cast<uint32_t>(shown.size()) + showsOwnVIs; }
    // Takes over the socket, and greets the other end; the bytes in before are sent first.
    void Connected(uint32_t socket, const FPBytes& before = {});
    void RequestVIs();  // asks for VIs that haven't been requested yet, once the other end has greeted
    FPClientVIRec* AddPanel(const std::string& name);
    FPClientVIRec* FindPanel(const std::string& name) const;  // null: there is none

    std::vector<std::unique_ptr<FPClientVIRec>> shown;
    bool showsOwnVIs = false;
    bool showsOnPages = false;  // of browsers, which tell their users themselves that a panel has gone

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
    bool IsOutdated(FPClientVIRec& record, const FPMsgInfo& message) const;

    uint32_t m_progressToldMs = 0;   // MilliSecs()
    QXContext* m_context = nullptr;  // holds the VIs that show the panels; with a reference
};
std::string FPUserName();  // the user of this process, as viewers tell it
// What a web server says to a viewer that asks it for panels: the first line of its reply.
enum class FPWebReply { kAccepts, kForbids, kOther };
FPWebReply ParseWebServerReply(const char* reply, size_t size);

struct Viewer {
    Held<FPServerConnection> connection;
    uint32_t viKey;
};
std::vector<Viewer> ViewersOf(const VirtualInstrument& vi);  // all who see its panel from other machines
// All connections of one kind, but for those that are closing.
std::vector<Held<FPServerConnection>> AllFPServerConnections();
std::vector<Held<FPClientConnection>> AllFPClientConnections();
Held<FPConnection> FindFPConnection(uint32_t cookie);
void CleanUPFPPConnections(ProtocolGlobals& globals);  // closes all connections, with goodbyes
