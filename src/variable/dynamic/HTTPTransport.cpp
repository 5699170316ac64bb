/*
 * Sends form-encoded requests over HTTP through one client handle for the process, and takes the
 * tab-separated answers apart. Constructing a ControllerService makes the handle if there is none
 * and looks up the port of the host, which is then kept in gHosts with the agreed version. Send
 * joins URL, headers and form into a request; Perform sets the options and runs the transfer,
 * during which callbacks fill an Answer. The number ahead of the first tab becomes the status, and
 * the text behind it is returned for ReplyFields to read. gRequests guards the handle and gHosts,
 * so it must be held wherever they are used.
 */
#include "variable/dynamic/HTTPTransport.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>
#include <utility>

#include "mgcore/Settings.h"
#include "qxrt/Errors.h"
#include "variable/Status.h"
#include "wuq_shared/HttpClient.h"

namespace zd::variable::dynamic {

// ---- Texts

HeaderLines& HeaderLines::Add(std::string_view name, std::string_view value) {
    if (!m_text.empty()) m_text += "\r\n";
    std::string line(value);
    // Perform splits the text at "\r\n" again, so a break left in a value would become a header
    // line of its own. "a\r\nb" becomes "a", two blanks and "b".
    std::replace_if(
        line.begin(), line.end(), [](char sign) { return sign == '\r' || sign == '\n'; }, ' ');
    m_text.append(name).append(": ").append(line);
    return *this;
}

FormFields& FormFields::Add(std::string_view name, std::string_view value) {
    if (!m_text.empty()) m_text += '&';
    m_text.append(name) += '=';
    // A bare "&" would start the next field: Add("a", "x&y") gives "a=x%26y".
    for (const char sign : value) sign == '&' ? m_text.append("%26") : m_text.append(1, sign);
    return *this;
}

// "5\t\t7" gives "5", then an empty field, then "7", and the last one sets m_isAtEnd. The views
// point into the text given to the constructor, which must outlive them.
std::string_view ReplyFields::NextOrEmpty() {
    const size_t end = m_rest.find('\t');
    const std::string_view field = m_rest.substr(0, end);
    m_isAtEnd = end == std::string_view::npos;
    m_rest = m_isAtEnd ? std::string_view() : m_rest.substr(end + 1);
    return field;
}
std::string_view ReplyFields::Next(Status* status) {
    const std::string_view field = NextOrEmpty();
    if (field.empty()) status->SetError(kErrControllerAnswer, kEngineComponent, QX_SOURCE_NAME, __LINE__);
    return field;
}
int64_t ReplyFields::NextNumber(Status* status) {
    // A view has no terminating zero, so strtoll gets a copy. A missing field gives 0 as well; the
    // status tells it from a real zero.
    return std::strtoll(std::string(Next(status)).c_str(), nullptr, 10);
}

namespace {

// ---- The client, whose options have numbers of its own

enum Option : int32_t {
    kWriteData = 10001,
    kURL = 10002,
    kReadData = 10009,
    kTimeout = 13,
    kUploadSize = 14,
    kPostFields = 10015,
    kHeaders = 10023,
    kHeaderData = 10029,
    kCustomRequest = 10036,
    kNoProgress = 43,
    kUpload = 46,
    kPost = 47,
    kProgressProc = 20056,
    kProgressData = 10057,
    kWriteProc = 20011,
    kReadProc = 20012,
    kPostSize = 60,
    kForbidReuse = 75,
    kConnectTimeout = 78,
    kHeaderProc = 20079,
    kHttpGet = 80,
    kNoSignal = 99,
};
constexpr int32_t kResponseCode = 0x200002;

// Translates results of both setting options and transfers; numbers not listed become kErrGeneric.
// A cancelled transfer counts as no error, so callers have to look at the connection word
// themselves, as Send does.
MgErr CodeOf(int32_t result) {
    switch (result) {
        case 0:
        case 42:  // the program ended its call
            return kErrNone;
        case 1:
            return kErrNotSupported;
        case 3:
        case 6:
            return kErrBadAddress;
        case 7:
        case 28:
            return kErrControllerUnreachable;
        case 27:
            return kErrNoMemory;
        case 56:
            return kErrNotByController;
    }
    return kErrGeneric;
}

struct Answer {
    static constexpr size_t kMost = 64 << 20;
    std::string headers, body;
    bool isTooLong = false;

    static size_t Take(const char* bytes, size_t size, size_t count, std::string* text, Answer* answer) {
        // Comparing with the room that is left avoids a sum that could overflow; the text is never
        // longer than kMost. The flag stays set, so later pieces of headers or body are refused
        // too.
        answer->isTooLong |= size * count > kMost - text->size();
        if (answer->isTooLong) return 0;  // ends the request
        text->append(bytes, size * count);
        return size * count;
    }
    static size_t TakeHeader(const char* bytes, size_t size, size_t count, void* answer) {
        auto* const own = static_cast<Answer*>(answer);
        return Take(bytes, size, count, &own->headers, own);
    }
    static size_t TakeBody(const char* bytes, size_t size, size_t count, void* answer) {
        auto* const own = static_cast<Answer*>(answer);
        return Take(bytes, size, count, &own->body, own);
    }
};

// Hands out the next piece and drops it from the view. Ten bytes with room for four go as 4, 4 and
// 2; then 0 says that the upload is complete.
size_t GiveUpload(char* to, size_t size, size_t count, void* rest) {
    auto* const text = static_cast<std::string_view*>(rest);
    const size_t given = text->copy(to, size * count);
    text->remove_prefix(given);
    return given;
}

// Any result but 0 ends the transfer. A request with a null word can't be cancelled.
int32_t IsCancelled(void* word, double, double, double, double) {
    return word && *static_cast<ConnectionWord>(word) == 1;
}

// An empty port means that it has to be asked for again. mustReconnect holds for the next request
// alone, and version 0 means that none was agreed on.
struct Host {
    std::string port;
    bool mustReconnect = false;
    uint32_t version = 0;
};

// Send holds it during the whole transfer, so requests to different machines wait for each other,
// and so do the calls for the negotiated version.
std::recursive_mutex gRequests;  // guards all of the client
void* gClient;
int32_t gTimeout;  // in seconds
std::map<std::string, Host> gHosts;

// Sets options, and keeps the first failure.
class Options {
public:
    template <class Value>
    Options& Set(Option option, Value value) {
        // After a failure the rest of a chain does nothing, so one look at Error at its end is
        // enough.
        if (!m_error) m_error = CodeOf(pemso::HttpEasySetOpt(gClient, option, value));
        return *this;
    }
    MgErr Error() const { return m_error; }

private:
    MgErr m_error = kErrNone;
};

MgErr EnsureClient() {
    if (gClient) return kErrNone;
    gClient = pemso::HttpEasyInit();
    if (!gClient) return kErrControllerNoClient;
    // Read when the handle is made; a changed setting counts after CloseHTTPTransport has dropped
    // the handle.
    gTimeout = GetSetting("RemoteIOVConfigurationTimeout");
    const MgErr err = Options()
                          .Set(kTimeout, long{gTimeout})
                          .Set(kConnectTimeout, 5L)
                          .Set(kNoSignal, 1L)
                          .Set(kHeaderProc, Answer::TakeHeader)
                          .Set(kWriteProc, Answer::TakeBody)
                          .Set(kReadProc, GiveUpload)
                          .Set(kNoProgress, 0L)
                          .Set(kProgressProc, IsCancelled)
                          .Error();
    // A handle with part of its options would pass for a complete one at the next call, so it is
    // dropped and made anew then.
    if (err) pemso::HttpEasyCleanup(std::exchange(gClient, nullptr));
    return err;
}

// Headers and body are references and must outlive the call of Perform.
struct Request {
    ControllerService::Method method;
    std::string url;
    const std::string& headers;
    const std::string& body;
    ConnectionWord word;
};

MgErr Perform(const Request& request, Host* host, Answer* answer, long* httpStatus) {
    constexpr uint32_t kShort = 2;
    std::string_view upload = request.body;
    void* headers = pemso::HttpSListAppend(nullptr, "Expect: ");
    headers = pemso::HttpSListAppend(headers, "Content-Type: application/x-www-form-urlencoded");
    // "A: 1\r\nB: 2" is cut at 0 to 4 and 6 to 10. The last line has no break, so its end is the
    // size, and at becomes 12, which ends the loop.
    for (size_t at = 0; at < request.headers.size();) {
        const size_t end = std::min(request.headers.find("\r\n", at), request.headers.size());
        headers = pemso::HttpSListAppend(headers, request.headers.substr(at, end - at).c_str());
        at = end + 2;
    }
    // A DELETE runs as a GET whose word is replaced below. The form is sent with POST and PUT, not
    // with the other two.
    const Option method = request.method == ControllerService::kPost  ? kPost
                          : request.method == ControllerService::kPut ? kUpload
                                                                      : kHttpGet;
    // The handle keeps its options between requests, so these are set every time: a null
    // kCustomRequest undoes an earlier DELETE, and kTimeout undoes the five seconds that a word of
    // 2 asks for. The exchange uses up mustReconnect, which the answer may set again.
    Options options;
    options.Set(kURL, request.url.c_str())
        .Set(method, 1L)
        .Set(kWriteData, answer)
        .Set(kHeaderData, answer)
        .Set(kProgressData, request.word)
        .Set(kCustomRequest, request.method == ControllerService::kDelete ? "DELETE" : nullptr)
        .Set(kHeaders, headers)
        .Set(kForbidReuse, long{std::exchange(host->mustReconnect, false)})
        .Set(kTimeout, request.word && *request.word == kShort ? 5L : long{gTimeout});
    if (method == kPost)
        options.Set(kPostFields, request.body.c_str()).Set(kPostSize, static_cast<long>(upload.size()));
    if (method == kUpload) options.Set(kReadData, &upload).Set(kUploadSize, static_cast<long>(upload.size()));
    MgErr err = options.Error();
    if (!err) err = CodeOf(pemso::HttpEasyPerform(gClient));
    // Refusing bytes makes the client end with a result of its own; the flag replaces it by the
    // true reason.
    if (answer->isTooLong) err = kErrNoMemory;
    if (!err) pemso::HttpEasyGetInfo(gClient, kResponseCode, httpStatus);
    // The handle outlives this call, so it must let go of the header list before the list is
    // freed.
    Options().Set(method, 0L).Set(kHeaders, static_cast<void*>(nullptr));
    pemso::HttpSListFreeAll(headers);

    // The server may say that this is its last answer on the connection.
    const size_t keepAlive = answer->headers.find("Keep-Alive:");
    const size_t most = keepAlive == std::string::npos ? keepAlive : answer->headers.find("max=", keepAlive);
    // The "\r" tells 1 from 10: "max=1\r" matches, but "max=10" doesn't.
    if (most != std::string::npos) host->mustReconnect = answer->headers.compare(most, 6, "max=1\r") == 0;
    return err;
}

// The colons of an IPv6 address would be taken for the start of a port: "::1" becomes "[::1]".
std::string Bracketed(const std::string& host) {
    return host.find(':') == std::string::npos ? host : '[' + host + ']';
}

// Finds the digits between the first "=" and the end of its line; empty for anything else.
std::string PortIn(const std::string& text) {
    // "port=8080\r\n" has begin 5 and end 9, which gives "8080". Without a "=", npos + 1 wraps
    // round to 0. A first line without "=" has its end ahead of begin and gives nothing. Ports
    // have five digits at most.
    const size_t begin = text.find('=') + 1, end = text.find('\r');
    if (!begin || end == std::string::npos || end <= begin || end - begin > 5) return {};
    const std::string port = text.substr(begin, end - begin);
    return port.find_first_not_of("0123456789") == std::string::npos ? port : std::string();
}

MgErr DiscoverPort(const std::string& host, ConnectionWord word, std::string* port) {
    if (const auto known = gHosts.find(host); known != gHosts.end() && !known->second.port.empty()) {
        *port = known->second.port;
        return kErrNone;
    }
    const std::string nothing;
    // Kept apart from gHosts, so that a machine that doesn't answer properly gets no entry there.
    Host made;
    Answer answer;
    long httpStatus = 0;
    const MgErr err =
        Perform({ControllerService::kGet,
                 "http://" + Bracketed(host) + ":3580/Zuldan/Web%20Servers/ZD%20System%20Web%20Server/http", nothing,
                 nothing, word},
                &made, &answer, &httpStatus);
    if (err) return err;
    if (answer.body.empty() || httpStatus >= 400) return kErrNotByController;
    *port = PortIn(answer.body);
    if (port->empty()) return kErrControllerNoPort;
    // An entry whose port was cleared keeps its version here; the port and mustReconnect are
    // replaced.
    Host& found = gHosts[host];
    found.port = *port;
    found.mustReconnect = made.mustReconnect;
    return kErrNone;
}

}  // namespace

// ---- The service

void CloseHTTPTransport() {
    // Waits for a running request. The handle is made again by the constructor of
    // ControllerService alone, so services from before this call must not send after it.
    const std::lock_guard lock(gRequests);
    gHosts.clear();
    if (gClient) pemso::HttpEasyCleanup(std::exchange(gClient, nullptr));
}

// May send a request and wait for it. A failure is kept in m_error, and Send reports it. The port
// stays the same for the life of the object, even when gHosts forgets it.
ControllerService::ControllerService(std::string host, ConnectionWord word) : m_host(std::move(host)) {
    const std::lock_guard lock(gRequests);
    m_error = EnsureClient();
    if (!m_error) m_error = DiscoverPort(m_host, word, &m_port);
}

std::string ControllerService::Send(Method method, const std::string& path, const HeaderLines& headers,
                                    const FormFields& form, ConnectionWord word, Status* status) const {
    if (status->IsError()) return {};
    const std::lock_guard lock(gRequests);
    Answer answer;
    long httpStatus = 0;
    MgErr err = m_error;
    if (!err) {
        // A cancelled request returns an empty text and sets no error; the caller tells by the
        // word.
        if (word && *word == 1) return {};
        const std::string url = "http://" + Bracketed(m_host) + ':' + m_port + "/zd_variable_ioremconf/" + path;
        err = Perform({method, url, headers.Text(), form.Text(), word}, &gHosts[m_host], &answer, &httpStatus);
        if (!err && word && *word == 1) return {};
        // The service may come back at another port. Objects that are open there keep the version that was agreed on.
        if (err == kErrControllerUnreachable) gHosts[m_host].port.clear();
    }
    std::string& body = answer.body;
    const size_t end = std::min(body.find('\t'), body.size());
    if (!err) {
        char* behind;
        const std::string first = body.substr(0, end);
        const long code = std::strtol(first.c_str(), &behind, 10);
        // The number may be followed by blanks and line breaks, but by nothing else: "0\tabc" has
        // code 0, while "12x" has none.
        const bool hasCode = behind != first.c_str() && !behind[std::strspn(behind, "\r\n ")];
        // An error page of a web server has no code, or a 0 that contradicts the HTTP status. A
        // code other than 0 is the service's own and goes ahead of the HTTP status.
        if (httpStatus >= 400 && (!hasCode || !code))
            err = kErrNotByController;
        else
            err = hasCode ? static_cast<MgErr>(code) : kErrControllerAnswer;
    }
    status->SetError(err, kEngineComponent, QX_SOURCE_NAME, __LINE__);
    // For "0" without a tab, end + 1 is 2 but the size is 1; the smaller one keeps substr from
    // throwing.
    return err ? std::string() : body.substr(std::min(end + 1, body.size()));
}

uint32_t ControllerService::GetNegotiatedVersion() const {
    const std::lock_guard lock(gRequests);
    const auto known = gHosts.find(m_host);
    return known == gHosts.end() ? 0 : known->second.version;
}
void ControllerService::SetNegotiatedVersion(uint32_t version) const {
    const std::lock_guard lock(gRequests);
    const auto known = gHosts.find(m_host);
    // A machine that gHosts doesn't know gets no entry, and the version is dropped. The version
    // belongs to the machine, so all services for one host share it.
    if (known != gHosts.end()) known->second.version = version;
}

}  // namespace zd::variable::dynamic
