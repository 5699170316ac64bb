// Jars of magic cookies for the engine's own classes; the functions of the public header work on the same jars.
//
//     static CookieJar<Session*> gSessions;               // holds no jar until Create
//     MagicCookie refnum = gSessions.NewCookie(session);  // 0 on failure
//     Session* found;
//     if (gSessions.GetCookieInfo(refnum, &found)) return kErrBadArg;
#pragma once
#include "mgcore/MgTypes.h"
#include "qxrt/CookieManager.h"

// Initialise with {}; the handle is null when the list is empty.
struct CookieList {
    int32_t count = 0;
    MagicCookie** cookies = nullptr;
};
void CookieListInit(CookieList* list);
void CookieListDispose(CookieList* list);
int32_t CookieListCount(const CookieList* list);
MagicCookie CookieListGetAt(const CookieList* list, int32_t index);  // 0 when out of range
MgErr CookieListSetAt(CookieList* list, int32_t index, MagicCookie cookie);
MgErr CookieListResize(CookieList* list, int32_t count);  // new entries are 0

// Constructors and destructors touch no jar, so that static objects are safe at any time.
class BaseCookieJar {
public:
    constexpr BaseCookieJar() = default;
    virtual ~BaseCookieJar() = default;
    BaseCookieJar(const BaseCookieJar&) = delete;
    BaseCookieJar& operator=(const BaseCookieJar&) = delete;

    MgErr Create(uint32_t infoSize, int32_t refCounted);  // 0, or kErrNoMemory
    MgErr Dispose();
    MagicCookieJar GetJar() const { return m_jar; }
    bool IsValid() const { return m_jar != nullptr; }

    MagicCookie NewCookie(const void* info) { return MCNewCookie(m_jar, info); }
    MgErr DisposeCookie(const MagicCookie* cookie, void* infoOut) { return MCDisposeCookie(m_jar, *cookie, infoOut); }
    MgErr SetCookieInfo(const MagicCookie* cookie, const void* info) { return MCSetCookieInfo(m_jar, *cookie, info); }
    MgErr GetCookieInfo(const MagicCookie* cookie, void* infoOut) const {
        return MCGetCookieInfo(m_jar, *cookie, infoOut);
    }
    bool IsACookie(const MagicCookie* cookie) const { return MCIsACookie(m_jar, *cookie) != 0; }
    uint32_t JarSize() const;
    MagicCookie GetCookieForInfo(const void* info) const { return MCGetCookieForInfo(m_jar, info); }
    MgErr GetCookieList(CookieList* list) const;

    // For reference-counted jars. A new cookie has one reference, and goes with its last one.
    // False, with infoOut cleared, for a cookie that isn't live.
    bool AcquireCookie(const MagicCookie* cookie, void* infoOut);
    // Answers the count before the release; 0 for a cookie that isn't live.
    uint32_t ReleaseCookie(const MagicCookie* cookie);

private:
    MagicCookieJar m_jar = nullptr;
};

// The typed form of both kinds of jars: it keeps one T (mostly a pointer) for each cookie.
template <class T, int32_t refCounted>
class TypedCookieJar : private BaseCookieJar {
    static_assert(__is_trivially_copyable(T));

public:
    constexpr TypedCookieJar() = default;
    using BaseCookieJar::Dispose;
    using BaseCookieJar::GetCookieList;
    using BaseCookieJar::GetJar;
    using BaseCookieJar::IsValid;
    using BaseCookieJar::JarSize;
    MgErr Create() { return BaseCookieJar::Create(sizeof(T), refCounted); }
    MagicCookie NewCookie(const T& info) { return BaseCookieJar::NewCookie(&info); }
    MgErr DisposeCookie(MagicCookie cookie, T* out = nullptr) { return BaseCookieJar::DisposeCookie(&cookie, out); }
    MgErr SetCookieInfo(MagicCookie cookie, const T& info) { return BaseCookieJar::SetCookieInfo(&cookie, &info); }
    MgErr GetCookieInfo(MagicCookie cookie, T* out) const { return BaseCookieJar::GetCookieInfo(&cookie, out); }
    bool IsACookie(MagicCookie cookie) const { return BaseCookieJar::IsACookie(&cookie); }
    MagicCookie GetCookieForInfo(const T& info) const { return BaseCookieJar::GetCookieForInfo(&info); }

protected:
    using BaseCookieJar::AcquireCookie;
    using BaseCookieJar::ReleaseCookie;
};

template <class T>
class CookieJar : public TypedCookieJar<T, 0> {};

template <class T>
class RefCountedCookieJar : public TypedCookieJar<T, 1> {
    using Base = TypedCookieJar<T, 1>;

public:
    bool AcquireCookie(MagicCookie cookie, T* out) { return Base::AcquireCookie(&cookie, out); }
    uint32_t ReleaseCookie(MagicCookie cookie) { return Base::ReleaseCookie(&cookie); }
};
