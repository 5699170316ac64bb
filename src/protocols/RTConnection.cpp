/*
 * Turns RTMessages into frames of a 100-byte header and a body, and brings answers back to those
 * who asked. Post, Answer and Ask go through Enqueue, which numbers a message and passes it to the
 * write queue. On the way in, TakeHeader keeps the header in m_header until HandleMessage gets the
 * body. An answer goes straight to the Ask that waits in m_questions; other messages line up in
 * m_waiting, and posted work has HandleWaiting take them in order.
 */
#include "protocols/RTConnection.h"

#include <cstring>
#include <new>

#include "context/UserProcTimer.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Time.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"

namespace {

class RTConnWriteQueElm final : public ConnWriteQueElm {
public:
    explicit RTConnWriteQueElm(RTMessage its) : m_message(std::move(its)) {}
    // Appends the frame to what the batch already holds. The place is kept as an offset, since
    // resizing may move the bytes.
    AutoDSHandle<> PrepareSendBuffer(Connection&, std::vector<uint8_t>* batch) override {
        const size_t before = batch->size();
        batch->resize(before + RTMessage::kHeaderSize);
        m_message.WriteHeader(batch->data() + before);
        batch->insert(batch->end(), m_message.data.begin(), m_message.data.end());
        return AutoDSHandle<>();
    }
    uint32_t OpCode() const override { return m_message.OpCode(); }
    size_t Bytes() const override { return m_message.data.size(); }

private:
    const RTMessage m_message;
};

}  // namespace

RTMessage RTMessage::ReadHeader(const uint8_t* header) {
    RTMessage message;
    std::memcpy(message.words, header, kHeaderSize);
    for (uint32_t& word : message.words) word = __builtin_bswap32(word);
    return message;
}
void RTMessage::WriteHeader(uint8_t* header) const {
    uint32_t flat[25];
    static_assert(sizeof flat == kHeaderSize);
    for (size_t i = 0; i < std::size(flat); i++) flat[i] = __builtin_bswap32(words[i]);
    // The size comes from the data itself, so whoever builds a message needn't set this word.
    flat[kDataSize] = __builtin_bswap32(static_cast<uint32_t>(data.size()));
    std::memcpy(header, flat, sizeof flat);
}

// Sending.

MgErr RTConnection::Enqueue(RTMessage message, uint32_t* number) {
    if (message.data.size() > INT32_MAX) return kErrNoMemory;
    *number = __atomic_add_fetch(&m_lastNumber, 1, __ATOMIC_RELAXED);
    // Numbers start at 1, because 0 in the question word means that a message answers nothing. The
    // count is atomic since several threads may post.
    message.words[RTMessage::kNumber] = *number;
    return Send(std::unique_ptr<ConnWriteQueElm>(new (std::nothrow) RTConnWriteQueElm(std::move(message))));
}
MgErr RTConnection::Post(RTMessage message) {
    uint32_t number;
    return Enqueue(std::move(message), &number);
}
MgErr RTConnection::Answer(const RTMessage& question, RTMessage answer) {
    answer.words[RTMessage::kQuestion] = question.words[RTMessage::kNumber];
    return Post(std::move(answer));
}
MgErr RTConnection::Ask(RTMessage question, RTMessage* answer, uint32_t mostMs) {
    constexpr int32_t kTurnMs = 5;
    constexpr uint32_t kLastChanceMs = 1000;  // for a peer that has been silent: many callers may ask it in a row
    // Other work runs during the wait and may drop the last reference to this connection.
    const Held<RTConnection> held(this);
    uint32_t number = 0;
    if (const MgErr err = Enqueue(std::move(question), &number)) return err;
    // Iterators and references into a map stay valid while nested questions come and go, so this
    // entry can be used until it is erased below.
    const auto waits = m_questions.emplace(number, Question{answer, 0}).first;
    const Question& its = waits->second;
    for (const uint32_t start = MilliSecs(); (its.answer || its.comesAfter > m_received) && IsOpen();) {
        const uint32_t now = MilliSecs();
        // With 20000 ms, a question normally ends after 20 s. If the peer had already been silent
        // for 25 s when it was asked, the question ends after little more than 1 s.
        if (now - start > mostMs || (now - start > kLastChanceMs && now - m_lastReceiveMs > mostMs)) break;
        WorkWhileWaiting(kTurnMs);
    }
    // Read before the entry goes. An answer that has come counts even if the time ran out while
    // earlier messages were still waiting.
    const bool hasAnswer = !its.answer;
    m_questions.erase(waits);
    if (hasAnswer) return answer->Error();
    return IsOpen() ? MgErr{kErrNetTimeout} : MgErr{kErrConnectionClosed};
}
MgErr RTConnection::SayGoodbye() {
    constexpr uint32_t kGoodbyeMs = 5000;
    CloseLater(kGoodbyeMs);
    auto bye = std::unique_ptr<ConnWriteQueElm>(new (std::nothrow) RTConnWriteQueElm(RTMessage(kOpBye)));
    if (!bye) return kErrNoMemory;
    // The line closes once the goodbye is written, not when it is queued, or the peer might never
    // get it.
    bye->written = [](Connection& its) { its.CloseNow(kErrNone); };
    return Send(std::move(bye));
}
void RTConnection::CloseSelf(MgErr) {}

// Checks regularly whether the peer still lives: a machine that has lost its power says nothing.
void RTConnection::KeepAlive(uint64_t cookie, uint64_t serial) {
    constexpr uint32_t kEachMs = 10000, kMostSilenceMs = 300000;  // programs may load for long
    const auto look = [](uint64_t itsCookie, uint64_t itsSerial, uint64_t dueMs, uint64_t) {
        // The connection may be gone after the delay, so it is looked up by number instead of kept
        // as a pointer. The chain of checks then ends here.
        const Held<Connection> found = Find(static_cast<uint32_t>(itsCookie), itsSerial);
        if (!found) return;
        auto& its = static_cast<RTConnection&>(*found);
        const uint32_t silence = SilenceSince(&its.m_lastReceiveMs, static_cast<uint32_t>(dueMs));
        if (silence > kMostSilenceMs) return its.CloseNow(kErrNetTimeout);
        its.Post(RTMessage(kOpPing));
        KeepAlive(itsCookie, itsSerial);
    };
    PostUserProcAfterDelay(kEachMs, look, cookie, serial, MilliSecs() + kEachMs);
}

// Receiving.

bool RTConnection::TakeHeader(const uint8_t* header, uint32_t* bodySize) {
    m_header = RTMessage::ReadHeader(header);
    *bodySize = m_header.words[RTMessage::kDataSize];
    // Checked before the body is read, so that a wrong size word can't ask for more than this op
    // code may carry.
    if (*bodySize <= MostData(m_header.OpCode())) return true;
    DbgMsg(kDWarnInternal) << "RTConnection: op code " << m_header.OpCode() << " with " << *bodySize << " bytes from "
                           << peerName.c_str() << " has no place here";
    CloseNow(kErrBadArg);
    return false;
}
Connection::Handled RTConnection::HandleMessage(AutoDSHandle<> body, MgErr err) {
    if (err) {
        CloseNow(err);
        return Handled::kLater;
    }
    m_lastReceiveMs = MilliSecs();
    RTMessage message = std::exchange(m_header, RTMessage());
    if (const uint32_t size = message.words[RTMessage::kDataSize]) {
        err = TryMgErr([&] { message.data.assign(*body, *body + size); });
        if (err) {
            CloseNow(err);
            return Handled::kLater;
        }
    }
    body.Reset();
    if (const uint32_t question = message.words[RTMessage::kQuestion]) {
        const auto waits = m_questions.find(question);
        // The asker has given up, or has its answer already: the message is dropped without an
        // error.
        if (waits == m_questions.end() || !waits->second.answer) return Handled::kYes;
        *std::exchange(waits->second.answer, nullptr) = std::move(message);
        // Messages that came before the answer go first: with 7 received and 2 waiting, the
        // question ends once m_received reaches 9.
        waits->second.comesAfter = m_received + m_waiting.size();
        return Handled::kYes;
    }
    // Handled later, so that whoever waits for an answer meanwhile gets it.
    m_waiting.push_back(std::move(message));
    err = PostWork([cookie = Cookie(), serial = Serial()] {
        if (const Held<Connection> its = Find(cookie, serial)) static_cast<RTConnection&>(*its).HandleWaiting();
    });
    if (err) CloseNow(err);
    return err ? Handled::kLater : Handled::kYes;
}
// The main loop may go on while a message is handled, until programs have ended. The next message waits, as it is about
// what comes after them.
void RTConnection::HandleWaiting() {
    // A handler may run the main loop, which gets here again. The outer loop takes what has been
    // added meanwhile, so the order stays.
    if (std::exchange(m_isHandling, true)) return;
    while (!m_waiting.empty() && IsOpen()) {
        const RTMessage message = std::move(m_waiting.front());
        m_waiting.pop_front();
        // Counted before it is handled, so that a question asked by the handler doesn't wait for
        // the very message that the handler is busy with.
        m_received++;
        const MgErr err = TryMgErr([&] {
            if (message.OpCode() == kOpBye)
                CloseNow(kErrNone);
            else if (message.OpCode() != kOpPing)
                CommandAction(message);
        });
        if (err) DbgMsg(kDWarnInternal) << "RTConnection: op code " << message.OpCode() << " ended with " << err;
    }
    m_isHandling = false;
}
