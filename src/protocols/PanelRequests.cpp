/*
 * Keeps waiting requests in a cookie jar, whose cookies are the numbers that viewers send back. A
 * request leaves the jar through Take, which hands ownership to the caller, and is completed only
 * after that. So a second answer with the same number finds nothing.
 */
#include "protocols/PanelRequests.h"

#include <vector>

static std::vector<uint32_t> NumbersOf(const CookieJar<FPAsyncRef*>& jar) {
    std::vector<uint32_t> numbers;
    CookieList list;
    if (!jar.IsValid() || jar.GetCookieList(&list)) return numbers;
    for (int32_t i = 0; i < CookieListCount(&list); i++) numbers.push_back(CookieListGetAt(&list, i));
    CookieListDispose(&list);
    return numbers;
}

FPAsyncRefList::~FPAsyncRefList() {
    CompleteAll();
    if (m_jar.IsValid()) m_jar.Dispose();
}
uint32_t FPAsyncRefList::Add(std::unique_ptr<FPAsyncRef> request) {
    if (!request) return 0;
    // The jar is made for the first request. Only a request that got a cookie is released to the
    // jar; otherwise it is completed and deleted here.
    const uint32_t cookie = m_jar.IsValid() || !m_jar.Create() ? m_jar.NewCookie(request.get()) : 0;
    if (cookie)
        request.release();
    else
        request->Complete();
    return cookie;
}
std::unique_ptr<FPAsyncRef> FPAsyncRefList::Take(uint32_t cookie, FPAsyncRef::Kind kind) {
    FPAsyncRef* found = nullptr;
    if (!m_jar.IsValid() || m_jar.GetCookieInfo(cookie, &found) || found->kind != kind) return nullptr;
    m_jar.DisposeCookie(cookie);
    return std::unique_ptr<FPAsyncRef>(found);
}
std::unique_ptr<FPAsyncRef> FPAsyncRefList::Take(const FPAsyncRef* request) {
    // The pointer is only compared until the jar is found to have it, so a request that has ended
    // already isn't read.
    const uint32_t cookie = m_jar.IsValid() ? m_jar.GetCookieForInfo(const_cast<FPAsyncRef*>(request)) : 0;
    return cookie ? Take(cookie, request->kind) : nullptr;
}
uint32_t FPAsyncRefList::Count() const {
    return m_jar.IsValid() ? m_jar.JarSize() : 0;
}

// Completes the newest request first. Completing one may end others, so each is looked up again.
void FPAsyncRefList::CompleteAll(uint64_t owner) {
    const std::vector<uint32_t> numbers = NumbersOf(m_jar);
    for (size_t i = numbers.size(); i--;) {
        FPAsyncRef* found = nullptr;
        if (m_jar.GetCookieInfo(numbers[i], &found) || (owner && found->owner != owner)) continue;
        if (const std::unique_ptr<FPAsyncRef> one = Take(numbers[i], found->kind)) one->Complete();
    }
}
// The request stays in its list and can still be completed later.
void KillFPAsyncRef(FPAsyncRef* request) {
    if (request) request->Cancel();
}
