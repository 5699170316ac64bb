#include "wuq_shared/osdep/HostLookup.h"

#include <netdb.h>
#include <netinet/in.h>
#include <unistd.h>

#include <memory>
#include <utility>

#include "mgcore/SystemWait.h"
#include "wuq_shared/Exception.h"

namespace zd::pemso::osdep {

HostLookup::HostLookup(const WideString& host, uint32_t flags) {
    struct Question {
        NarrowString host;
        addrinfo hints{}, *results = nullptr;
        ~Question() {
            if (results) freeaddrinfo(results);
        }
    };
    const auto question = std::make_shared<Question>();
    question->host = NarrowString(host);
    addrinfo& hints = question->hints;
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    hints.ai_family = flags & kIPv4Only ? AF_INET : AF_UNSPEC;
    hints.ai_flags = flags & kCanonicalNames ? AI_CANONNAME : 0;
    const bool isAnswered = WaitForSystem([question] {
        if (getaddrinfo(question->host.CStr(), nullptr, &question->hints, &question->results))
            question->results = nullptr;
    });
    if (!isAnswered || !question->results) ZDThrow(NotResolvedException());
    m_results = std::exchange(question->results, nullptr);
}

HostLookup::~HostLookup() {
    freeaddrinfo(m_results);
}

Vector<IPAddress> HostLookup::GetAddresses() const {
    Vector<IPAddress> addresses;
    for (const addrinfo* result = m_results; result; result = result->ai_next) {
        if (!result->ai_addr) continue;
        try {
            addresses.Append(IPAddress(result->ai_addr, result->ai_addrlen));
        } catch (const exception::InvalidArgument&) {  // the address is of another family
        }
    }
    return addresses;
}

Vector<WideString> HostLookup::GetCanonicalNames() const {
    Vector<WideString> names;
    for (const addrinfo* result = m_results; result; result = result->ai_next)
        if (result->ai_canonname || result == m_results) names.Append(WideString(result->ai_canonname));
    return names;
}

bool GetHostName(NarrowString* name) {
    char buffer[256];
    if (gethostname(buffer, sizeof buffer)) return false;
    buffer[sizeof buffer - 1] = 0;
    name->Assign(buffer);
    return true;
}

WideString GetLocalHostName() {
    NarrowString name;
    return GetHostName(&name) ? WideString(name) : WideString(L"localhost");
}

}  // namespace zd::pemso::osdep
