/*
 * Sends one GET line over a connection and hands the body of the answer to a callback. An object
 * on the heap walks through connecting, writing and reading: Start runs steps while they end at
 * once, and Event carries on when a step ends later, perhaps on another thread. EndStep picks the
 * next step or calls Finish, which closes the connection, calls done and deletes the object. When
 * the other side closes, CheckLocatorReply splits the collected text and judges its status. The
 * steps share one SplitTimer.
 */
#include "network/ServiceLocatorRequest.h"

#include <atomic>
#include <cstring>
#include <new>
#include <string_view>
#include <utility>

#include "mgcore/DebugStream.h"
#include "network/SplitTimer.h"
#include "network/connect.h"
#include "qxrt/Errors.h"

static constexpr size_t kLongestReply = 64 << 10;  // real replies have about 200 bytes
static std::atomic<uint16_t> gLocatorPort{3580};

void SetServiceLocatorPort(uint16_t port) {
    gLocatorPort = port;
}

namespace {

class SendRequestStateMachine {
public:
    SendRequestStateMachine(uint32_t locator, std::string request, SplitTimer timer, bool ignoreResponse,
                            uint32_t* connectionOut, LocatorReply done)
        : m_timer(timer),
          m_done(std::move(done)),
          m_ncOut(connectionOut ? connectionOut : &m_nc),
          m_request(std::move(request)),
          m_ignoreResponse(ignoreResponse) {
        NCMakeAnyAddr(&m_locator, gLocatorPort);
        m_locator.ip = locator;
    }

    // Runs steps for as long as they end at once. False: the request has ended, and the object is gone. It may be gone
    // otherwise, too.
    bool Start() {
        for (;;) {
            uint32_t count = 0;
            const MgErr err = BeginStep(&count);
            // The step will end in Event, which may already have run on another thread and deleted
            // the object. Nothing of it may be touched from here on.
            if (err == kErrInProgress) return true;
            // No event brings the number of a connection that was made at once, so it is taken
            // from where NCConnectLow was told to put it.
            if (m_step == kConnecting) m_nc = *m_ncOut;
            if (!EndStep(err, count)) return false;
        }
    }

private:
    enum Step { kConnecting, kWriting, kReading };

    MgErr BeginStep(uint32_t* count) {
        // Each step gets only what the earlier ones left: with 5000 ms in all and 1200 used for
        // connecting, writing has 3800. No limit, UINT32_MAX, turns into -1 in the cast.
        const uint32_t left = TimeLeft(m_timer);
        if (!left) return kErrNetTimeout;
        const auto timeoutMs = static_cast<int32_t>(left);
        const auto refcon = reinterpret_cast<uint64_t>(this);
        switch (m_step) {
            case kConnecting:
                return NCConnectLow(nullptr, &m_locator, Event, refcon, timeoutMs, m_ncOut, 0, nullptr, 1);
            case kWriting:
                *count = static_cast<uint32_t>(m_request.size());
                return NCWrite2(m_nc, m_request.data(), count, timeoutMs, Event, refcon);
            case kReading: break;
        }
        *count = sizeof m_buffer;
        return NCRead2(m_nc, m_buffer, count, timeoutMs, Event, refcon, kNCReadImmediate);
    }

    static int32_t Event(const NCEvt* event, uint32_t connection) {
        auto* const self = reinterpret_cast<SendRequestStateMachine*>(event->refcon);
        self->m_nc = connection;
        if (self->EndStep(event->err, event->done)) self->Start();
        return 0;
    }

    bool EndStep(MgErr err, uint32_t count) {  // false: the request has ended
        switch (m_step) {
            case kConnecting:
                if (err) {
                    m_nc = 0;  // the connection is closed already
                    return Finish(err);
                }
                m_step = kWriting;
                return true;
            case kWriting:
                if (err || m_ignoreResponse) return Finish(err);
                m_step = kReading;
                return true;
            case kReading: break;
        }
        // Added before err is looked at, because the last bytes may come together with the close.
        m_response.append(m_buffer, count);
        // The close marks the end of the answer, so this error is the regular way out, and the
        // reply itself decides the result.
        if (err == kErrConnectionClosed) return Finish(CheckLocatorReply(m_response, &m_body));
        if (!err && m_response.size() > kLongestReply) err = kErrBadLocatorReply;
        return err ? Finish(err) : true;
    }

    bool Finish(MgErr err) {
        if (m_nc) NCClose(m_nc);
        // done gets a reference to m_body, so the object is deleted only afterwards, and the
        // callback must copy what it wants to keep.
        m_done(err, m_body);
        delete this;
        return false;
    }

    const SplitTimer m_timer;
    const LocatorReply m_done;
    uint32_t m_nc = 0;
    uint32_t* const m_ncOut;
    NCAddr m_locator;
    Step m_step = kConnecting;
    const std::string m_request;
    const bool m_ignoreResponse;
    // Belongs to the object because a read in progress may write here after BeginStep has
    // returned.
    char m_buffer[1024];
    std::string m_response, m_body;
};

// Takes the text up to the delimiter, and moves behind it. False when there is none.
bool ParseUpTo(std::string_view* text, std::string_view delimiter, std::string_view* out) {
    const size_t end = text->find(delimiter);
    if (end == std::string_view::npos) return false;
    *out = text->substr(0, end);
    text->remove_prefix(end + delimiter.size());
    return true;
}

// "HTTP/" version " " status " " reason CR LF | { name ":" value CR LF } | CR LF | body, which is not empty
bool ParseReply(std::string_view reply, std::string_view* status) {
    std::string_view version, reason, header;
    if (!reply.starts_with("HTTP/")) return false;
    reply.remove_prefix(5);
    if (!ParseUpTo(&reply, " ", &version) || version.empty()) return false;
    if (!ParseUpTo(&reply, " ", status) || !ParseUpTo(&reply, "\r\n", &reason)) return false;
    while (!reply.starts_with("\r\n")) {
        if (!ParseUpTo(&reply, "\r\n", &header)) return false;
        const size_t colon = header.find(':');
        if (!colon || colon == std::string_view::npos) return false;
    }
    // The CR LF of the empty line is still there: "HTTP/1.0 200 OK", two CR LF and "x" leave 3
    // characters here. Without the x there are 2, and the reply is refused.
    return reply.size() > 2;
}

}  // namespace

// Hands over the body, whatever the status of the reply.
MgErr CheckLocatorReply(const std::string& reply, std::string* body) {
    const size_t end = reply.find("\r\n\r\n");
    *body = end == std::string::npos ? reply : reply.substr(end + 4);
    std::string_view status;
    if (!ParseReply(reply, &status) || status.size() != 3) return kErrBadLocatorReply;
    for (const char c : status)
        if (c < '0' || c > '9') return kErrBadLocatorReply;
    return status[0] == '2' ? MgErr{kErrNone} : kErrLocatorStatus;
}

std::string EscapeForURI(const std::string& text) {
    static const char kDigits[] = "0123456789abcdef";
    std::string out;
    for (const char c : text) {
        const auto byte = static_cast<uint8_t>(c);
        // Bit 0x20 is the only difference between 'A' (0x41) and 'a' (0x61), so one range covers
        // both cases.
        const bool isLetter = (byte | 0x20) >= 'a' && (byte | 0x20) <= 'z';
        // strchr also finds the closing zero of its text, so a zero byte has to be kept out; it
        // becomes %00. A space becomes %20.
        if (isLetter || (byte >= '0' && byte <= '9') || (byte && strchr("-_.!~*'()", byte)))
            out += c;
        else
            (((out += '%') += kDigits[byte >> 4]) += kDigits[byte & 15]);
    }
    return out;
}

int32_t SvcLocUtil_SendRequest(uint32_t locator, const std::string& path, const std::string& query, SplitTimer timer,
                               bool ignoreResponse, uint32_t* connectionOut, LocatorReply done) {
    // Cleared first, since Start reads it even when the time is up before anything was connected.
    if (connectionOut) *connectionOut = 0;
    auto* const request = new SendRequestStateMachine(locator, "GET " + path + "?" + query + " HTTP/1.0\r\n\r\n", timer,
                                                      ignoreResponse, connectionOut, std::move(done));
    return request->Start();
}
