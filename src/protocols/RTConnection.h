// The line between a host, the machine where programs are developed, and the real-time target that runs them. Both must
// run the same version of the engine. A message is a header of 25 words, and as many bytes of data as the last word
// tells:
//
//     op code | question | number | VI | flags | error | 3 arguments | bytes that came | 14 arguments | size of the
//     data
//
// All words are big-endian. A message with a number in its second word answers the question of that number. VIs are
// identified by the numbers of the objects that mirror them: see protocols/RemoteVI.h.
//
// Messages are handled on the UI thread, but any thread may post them.
#pragma once
#include <deque>
#include <map>

#include "mgcore/Time.h"
#include "protocols/Connection.h"

enum RTOpCode : uint32_t {
    kOpHello = 1,        // the version, and words 10 to 13: see StartOfThisMachine; answered by the target's platform
                         // and a key
    kOpPanelLine = 2,    // the key: from now on this line carries panels, see protocols/PanelConnection.h
    kOpBye = 3,          // both say it
    kOpPing = 4,         // says that somebody is there
    kOpOfferItems = 10,  // files: their paths and digests; answered by a byte for each, 1 for those that are missing
    kOpItem = 11,        // one of the offered files, by its index
    kOpOpenVI = 12,  // the path, a zero, and the values on its panel, as of FPMakeOperateData; answered by all VIs that
                     // came with it
    kOpResetAll = 14,       // ends what runs; answered
    kOpMemoryFigures = 15,  // answered by the kilobytes that are free, and that there are
    kOpCommand = 16,        // for a VI: see RTCommand
    kOpDebugger = 17,  // a VI's debugger on the host; answered by the one of the target, which the host mirrors then
    kOpSendDebugPrinting = 63,
    kOpTurnProfileOn = 69,
    kOpTurnProfileOff = 70,
    kOpHQXReqProfileData = 71,
    kOpRequestLog = 82,
    // 99 to 101 are for a statechart of a VI, by the text of its instance: see server/StatechartSessions.h. From 1102
    // on the target sends the messages.
    kOpAnswer = 1102,
    kOpRQXRetProfileData = 1196,
};

using RTBytes = std::vector<uint8_t>;
struct RTMessage {
    static constexpr uint32_t kHeaderSize = 100;
    enum Word { kOpCode, kQuestion, kNumber, kVI, kFlags, kError, kFirst, kSecond, kThird, kReceived, kDataSize = 24 };
    uint32_t words[25] = {};
    RTBytes data;

    RTMessage() = default;
    explicit RTMessage(uint32_t opCode, uint32_t first = 0, uint32_t second = 0) {
        words[kOpCode] = opCode;
        words[kFirst] = first;
        words[kSecond] = second;
    }
    uint32_t OpCode() const { return words[kOpCode]; }
    MgErr Error() const { return static_cast<MgErr>(words[kError]); }
    static RTMessage ReadHeader(const uint8_t* header);
    void WriteHeader(uint8_t* header) const;
};

class RTConnection : public Connection {
public:
    const uint64_t context;  // the context whose VIs the messages are about

    MgErr Post(RTMessage message);  // kErrConnectionClosed: the line closes
    MgErr Answer(const RTMessage& question, RTMessage answer);
    // Sends a question, and waits for the answer while other work goes on. kErrNetTimeout: the time is over;
    // kErrConnectionClosed: the line closes. An error in the answer is answered as well.
    MgErr Ask(RTMessage question, RTMessage* answer, uint32_t mostMs = 20000);

protected:
    RTConnection(const NCAddr& itsPeer, const std::string& itsPeerName, uint64_t itsContext)
        : Connection(itsPeer, itsPeerName), context(itsContext), m_lastReceiveMs(MilliSecs()) {}
    virtual void CommandAction(const RTMessage& message) = 0;
    virtual uint32_t MostData(uint32_t opCode) const = 0;  // how many bytes of data such a message may have
    void CloseSelf(MgErr error) override;
    bool IsOpen() const { return GetState() != kClosing && GetState() != kClosed; }
    void KeepAlive() { KeepAlive(Cookie(), Serial()); }  // starts checking whether the peer still lives

private:
    uint32_t HeaderSize() const final { return RTMessage::kHeaderSize; }
    bool TakeHeader(const uint8_t* header, uint32_t* bodySize) final;
    Handled HandleMessage(AutoDSHandle<> body, MgErr err) final;
    void HasMovedPiece() final { m_lastReceiveMs = MilliSecs(); }
    MgErr SayGoodbye() final;
    MgErr Enqueue(RTMessage message, uint32_t* number);
    void HandleWaiting();
    static void KeepAlive(uint64_t cookie, uint64_t serial);

    RTMessage m_header;  // the header of the message that is being read
    std::deque<RTMessage> m_waiting;
    bool m_isHandling = false;
    uint64_t m_received = 0;  // how many messages have been handled, or are being handled
    uint32_t m_lastNumber = 0, m_lastReceiveMs;
    struct Question {
        RTMessage* answer;    // null once it has come
        uint64_t comesAfter;  // how many messages must be handled before the question ends
    };
    std::map<uint32_t, Question> m_questions;  // the questions that somebody waits for, by number
};
