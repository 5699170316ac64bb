// The record of a cookie is the address of a variable on the heap, which holds the value.
#include "UDClass/ClassCookies.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <new>
#include <set>
#include <utility>
#include <vector>

#include "UDClass/ClassRoutines.h"
#include "UDClass/UDClassInst.h"
#include "context/QXContext.h"
#include "execsys/UIThreadCall.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Lasting.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"

namespace {

std::mutex gMutex;  // guards the jars, and the values in them while they are being used
// The jars that are open. The functions that get a jar from their caller look it up here first, so
// one that has been closed is refused before its cookies are touched.
std::set<MagicCookieJar>& Jars() {
    static Lasting<std::set<MagicCookieJar>> jars;
    return *jars;
}

// Releases what it still holds at the end of its scope, so early returns need no cleaning up.
// PutIntoJar empties it when the jar takes the value over.
struct Value {  // a value that belongs to no variable yet
    Value() = default;
    ~Value() { ReleaseUDClassInst(&inst); }
    Value(const Value&) = delete;
    Value& operator=(const Value&) = delete;
    UDClassInst* inst = nullptr;
};

// Moves the value into the jar, and leaves the variable empty. After a failure the variable keeps it.
MgErr PutIntoJar(UDClassInst** value, MagicCookieJar jar, MagicCookie* cookie, UDClassInst*** holder = nullptr) {
    // Owns just the variable and not the value: if the jar refuses, the variable is deleted, and
    // the caller still has the value. Only when there is a cookie is the variable left to the jar.
    auto made = std::make_unique<UDClassInst*>(*value);
    UDClassInst** const record = made.get();
    const std::lock_guard hold(gMutex);
    if (!Jars().contains(jar)) return kErrBadArg;
    const MagicCookie its = MCNewCookie(jar, &record);
    if (!its) return kErrNoMemory;
    made.release();
    *value = nullptr;
    *cookie = its;
    if (holder) *holder = record;
    return kErrNone;
}
void Dispose(UDClassInst** holder) {
    ReleaseUDClassInst(holder);
    delete holder;
}

// A context that is 0 or unknown is an error of the caller and is logged. One that exists but
// takes no more references gives kErrAppCloses, without a message.
MgErr CheckContext(uint64_t context, const char* function) {
    if (QXContext::Find(context)) return ContextTakesReferences(context) ? MgErr{kErrNone} : kErrAppCloses;
    DbgMsg(kDWarnInternal) << (context ? "Not a valid context pointer in function "
                                       : "Unexpected NULL context in function ")
                           << function;
    return kErrGeneric;
}
MgErr RefuseNull(const char* function) {
    DbgMsg(kDWarnInternal) << "Do not pass NULL for pointer parameters in " << function;
    return kErrGeneric;
}

// Loads the class from its file into the context, and answers its default value. The extension is
// checked before anything is loaded, and the loading itself happens on the UI thread, whichever
// thread calls.
MgErr LoadDefault(Path path, LStrHandle name, uint64_t context, UDClassInst** value) {
    if (PathStringTypeFromExtension(PathRef(path).ElementName()) != FourCC("CLIB")) return kErrVIKind;
    QualifiedName wanted;
    if (const MgErr err = name ? wanted.SetFromLStr(*name) : MgErr{kErrNone}) return err;
    const MgErr err = CallOnUIThread([&] { return LoadDefaultInstance(path, wanted, context, 0, value); });
    // Callers get other codes for two errors: a file of another kind counts as not found, and an
    // unusable class as broken.
    return err == kErrOtherKindOfFile ? MgErr{kErrNotFound} : err == kErrClassUnusable ? kErrClassIsBroken : err;
}
// The root class belongs to every context.
bool IsOfContext(const OMUDClass& udClass, uint64_t context) {
    return udClass.IsRoot() || udClass.Context() == context;
}
// The default of the class, or of the class that takes its place in the context.
MgErr GetDefault(OMUDClass& udClass, uint64_t context, UDClassInst** value) {
    // A class that can't have instances has no default to offer, even if the file could be loaded
    // into the other context.
    if (udClass.CheckInstantiable()) return kErrClassIsBroken;
    if (!IsOfContext(udClass, context)) return LoadDefault(udClass.Identity().GetPath(), nullptr, context, value);
    SetToClassDefault(value, udClass);
    return kErrNone;
}
// Puts a value into the jar, by moving it or as a copy. A move needs a class of the jar's context;
// from another context the value is copied even if take is set, and the caller keeps it.
MgErr AddValue(UDClassInst** value, uint64_t context, MagicCookieJar jar, bool take, MagicCookie* cookie,
               UDClassInst*** holder = nullptr) {
    Value its;
    OMUDClass& udClass = ClassOf(**value);
    // Fetched before the value is touched, so that a failure leaves the caller's variable as it
    // was. After a move the variable gets this default; otherwise the copy is written over it.
    if (const MgErr err = GetDefault(udClass, context, &its.inst)) return err;
    if (take && IsOfContext(udClass, context)) {
        const MgErr err = PutIntoJar(value, jar, cookie, holder);
        // PutIntoJar has left the variable empty, and the swap fills it with the default of its
        // class.
        if (!err) std::swap(*value, its.inst);
        return err;
    }
    const MgErr err = CopyUDClassInstToContext(*value, &its.inst, context, kCopyFindsOnly);
    return err ? err : PutIntoJar(&its.inst, jar, cookie, holder);
}

}  // namespace

ClassJar::ClassJar() : m_jar(MCNewJar()) {
    if (!m_jar) throw std::bad_alloc();
    const std::lock_guard hold(gMutex);
    Jars().insert(m_jar);
}
// May be called more than once: a jar that isn't in the set any more is left alone, so the
// destructor can follow an explicit call.
void ClassJar::Close() {
    std::vector<UDClassInst**> holders;
    {
        const std::lock_guard hold(gMutex);
        if (!Jars().erase(m_jar)) return;
        AutoDSHandle<CountedCookieHandle> cookies;
        // The addresses of the variables are known only through the cookies, so they are collected
        // before the jar is disposed of.
        if (!MCGetCookieList(m_jar, cookies.Var())) {
            for (int32_t i = 0; i < (*cookies.Get())->cnt; i++) {
                UDClassInst** holder = nullptr;
                if (!MCGetCookieInfo(m_jar, (*cookies.Get())->cookies[i], &holder)) holders.push_back(holder);
            }
        }
        MCDisposeJar(m_jar);
    }
    // Done without the mutex, so other threads needn't wait while the values are released.
    for (UDClassInst** const holder : holders) Dispose(holder);
}

MgErr AddQXClassInstanceByPath(uint64_t pathContext, Path path, uint64_t context, MagicCookieJar jar,
                               MagicCookie* cookie, LStrHandle name) {
    constexpr char kFunction[] = "AddQXClassInstanceByPath";
    for (const uint64_t one : {pathContext, context})
        if (const MgErr err = CheckContext(one, kFunction)) return err;
    if (!path || !jar || !cookie) return kErrBadArg;
    // Both contexts are valid here, but the class is loaded into the one that the jar's value is
    // for, so they must be the same.
    if (pathContext != context) {
        DbgMsg(kDWarnInternal)
            << "Cannot put info from the pathContext into this jar because they belong to different QXContext.";
        return kErrClassOfOtherContext;
    }
    return TryMgErr([&] {
        Value value;
        const MgErr err = LoadDefault(path, name, context, &value.inst);
        return err ? err : PutIntoJar(&value.inst, jar, cookie);
    });
}
MgErr AddQXClassInstanceByPathstr(uint64_t context, const char* path, uint32_t, MagicCookieJar jar, MagicCookie* cookie,
                                  LStrHandle name) {
    if (!path) return RefuseNull("AddQXClassInstanceByPathstr");
    return TryMgErr([&] {
        const AutoPath file(PathRef(path, PathRefFormatUnix()));
        // Text that doesn't give a path ends in kErrBadArg, before any file is looked for.
        const bool isOne = FIsAPath(file) && !FSetPathType(file, 0);
        return isOne ? AddQXClassInstanceByPath(context, file, context, jar, cookie, name) : MgErr{kErrBadArg};
    });
}
MgErr AddQXClassInstanceByOMUDClass(OMUDClass* udClass, uint64_t context, MagicCookieJar jar, MagicCookie* cookie) {
    if (const MgErr err = CheckContext(context, "AddQXClassInstanceByOMUDClass")) return err;
    if (!jar || !cookie) return kErrBadArg;
    if (!udClass) return kErrNoClass;
    return TryMgErr([&] {
        Value value;
        // For a class of another context this is the default of the class that is loaded from the
        // same path into the given one.
        const MgErr err = GetDefault(*udClass, context, &value.inst);
        return err ? err : PutIntoJar(&value.inst, jar, cookie);
    });
}
MgErr AddQXClassInstanceByValue(UDClassInst** value, uint64_t context, MagicCookieJar jar, uint8_t take,
                                MagicCookie* cookie) {
    constexpr char kFunction[] = "AddQXClassInstanceByValue";
    if (const MgErr err = CheckContext(context, kFunction)) return err;
    // An empty variable is refused, since AddValue finds the class through the value.
    if (!value || !*value || !jar || !cookie) return RefuseNull(kFunction);
    return TryMgErr([&] { return AddValue(value, context, jar, take, cookie); });
}

// Answers the address of the variable in the jar. If the value suits the context, this is the
// variable of the given cookie, and the cookie becomes 0: there is nothing new to release.
// Otherwise, if copies are allowed, a copy goes into the jar, and the caller gets its cookie and
// its variable. The address holds only until the cookie of that variable is released.
MgErr GetQXClassInstanceRefByCookie(uint64_t context, MagicCookieJar jar, MagicCookie* cookie, UDClassInst*** value,
                                    uint8_t copies) {
    constexpr char kFunction[] = "GetQXClassInstanceRefByCookie";
    if (const MgErr err = CheckContext(context, kFunction)) return err;
    if (!jar || !cookie || !value) return RefuseNull(kFunction);
    Value other;  // a copy, since another thread may release the cookie
    {
        const std::lock_guard hold(gMutex);
        UDClassInst** holder = nullptr;
        if (!Jars().contains(jar) || MCGetCookieInfo(jar, *cookie, &holder)) return kErrBadArg;
        // An empty variable has no class that could be of the wrong context, so it is handed out
        // as it is.
        if (!*holder || IsOfContext(ClassOf(**holder), context)) {
            *value = holder;
            *cookie = 0;
            return kErrNone;
        }
        if (!copies) {
            DbgMsg(kDWarnInternal) << "Cross load the class data type from value's context to the jar's context when "
                                      "loadQXClassDataTojarContextIfNeeded is disabled.";
            return kErrClassOfOtherContext;
        }
        if (const MgErr err = AssignUDClassInst(*holder, &other.inst)) return err;
    }
    // Must come after the mutex is free: PutIntoJar locks it again, and AddValue may wait for the
    // UI thread to load a class.
    return TryMgErr([&] { return AddValue(&other.inst, context, jar, false, cookie, value); });
}

MgErr ReleaseQXClassCookie(MagicCookie cookie, MagicCookieJar jar, uint32_t, uint8_t) {
    if (!cookie || !jar) return RefuseNull("ReleaseQXClassCookie");
    UDClassInst** holder = nullptr;
    {
        const std::lock_guard hold(gMutex);
        if (!Jars().contains(jar) || MCDisposeCookie(jar, cookie, &holder)) return kErrBadArg;
    }
    // The cookie has left the jar by now, so the value can be released without the mutex.
    Dispose(holder);
    return kErrNone;
}

// --- The safe jar

static std::unique_ptr<ClassJar> gSafeJar;  // changed only while no host can call

// Null before CreateSafeClassJar and after DisposeSafeClassJar; the functions below then answer
// kErrNotSupported.
MagicCookieJar GetSafeClassJar() {
    return gSafeJar ? gSafeJar->Get() : nullptr;
}
void CreateSafeClassJar() {
    gSafeJar = std::make_unique<ClassJar>();
}
// The destructor closes the jar, which also releases values whose cookies hosts still hold.
void DisposeSafeClassJar() {
    gSafeJar.reset();
}

// Stores the values one by one, as copies or by moving them. The first error ends it, and what was
// stored before stays in the jar. With three values of which the last is empty, the first two have
// their cookies, and the third cookie is 0.
MgErr AddInstancesToSafeJar(UDClassInst** const* values, int32_t count, int32_t take, MagicCookie* cookies) {
    const MagicCookieJar jar = GetSafeClassJar();
    if (!jar) return kErrNotSupported;
    // The cookies may be left out only when the values are taken, because the variables receive
    // them then.
    if (count > 0 && (!values || (!cookies && !take))) return kErrBadArg;
    if (cookies) std::fill_n(cookies, std::max(count, 0), 0);
    for (int32_t i = 0; i < count; i++) {
        Value copy;
        if (!values[i] || !*values[i]) return kErrBadArg;
        if (const MgErr err = take ? MgErr{kErrNone} : AssignUDClassInst(*values[i], &copy.inst)) return err;
        MagicCookie cookie = 0;
        if (const MgErr err = PutIntoJar(take ? values[i] : &copy.inst, jar, &cookie)) return err;
        if (cookies) cookies[i] = cookie;
        // From here on the variable holds the number of the cookie and not an instance; it must
        // not be released or followed as one.
        if (take) *values[i] = reinterpret_cast<UDClassInst*>(uintptr_t{cookie});
    }
    return kErrNone;
}
MgErr TakeInstanceFromSafeJar(MagicCookie* cookie, bool take, UDClassInst** value) {
    const MagicCookieJar jar = GetSafeClassJar();
    if (!jar) return kErrNotSupported;
    if (!cookie || !value) return kErrBadArg;
    // Outlives the block with the lock, so what it holds at the end is released when the mutex is
    // free again.
    Value its;
    {
        const std::lock_guard hold(gMutex);
        // Cleared before the lookup, so the caller's cookie is 0 after a failure, too.
        const MagicCookie wanted = std::exchange(*cookie, 0);
        UDClassInst** holder = nullptr;
        if (take ? MCDisposeCookie(jar, wanted, &holder) : MCGetCookieInfo(jar, wanted, &holder)) return kErrBadArg;
        if (take) {
            its.inst = *holder;
            // Deletes only the variable: the value has moved on to its new owner.
            delete holder;
        } else if (*holder) {
            if (const MgErr err = AssignUDClassInst(*holder, &its.inst)) return err;
        }
    }
    // Only a success reaches this. The former value of the variable goes into the local one, and
    // is released with it.
    std::swap(*value, its.inst);
    return kErrNone;
}
// Goes on after an error, so that one bad cookie doesn't keep the others from being released. The
// last error is the answer.
MgErr ReleaseSafeJarCookies(CountedCookieHandle cookies) {
    const MagicCookieJar jar = GetSafeClassJar();
    if (!jar) return kErrNotSupported;
    MgErr last = kErrNone;
    for (int32_t i = 0; cookies && i < (*cookies)->cnt; i++)  // an empty array may be null
        if (const MgErr err = ReleaseQXClassCookie((*cookies)->cookies[i], jar, 0, 1)) last = err;
    return last;
}
// Tests a value against a class type, with the default of that type as the sample. Classes of the
// same name pass at once, and others must pass the downcast. If the test fails, the variable is
// emptied; with missing arguments it stays untouched.
MgErr CheckInstanceClass(UDClassInst** value, const TDImpPtr& expected) {
    if (!value || !*value || !expected) return kErrBadArg;
    Value wanted;
    MgErr err = expected.IsUDClassInst() ? expected.ResetToDefaultData(&wanted.inst) : MgErr{kErrBadArg};
    const bool isSame = !err && wanted.inst && ClassOf(*wanted.inst).Name() == ClassOf(**value).Name();
    if (!err && !isSame) err = UDClassInstCompareDowncast(value, &wanted.inst);
    if (err) ReleaseUDClassInst(value);
    return err;
}
