// Sessions of cameras. Their driver opens and closes them, and gives each a number, which programs hold as a refnum.
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "objmgr/RefnumPredicates.h"
#include "qxrt/ExternalCode.h"
#include "qxrt/Instruments.h"

constexpr int32_t kImageRefnums = 11;  // the kind of these refnums

using AttributeFunction = MgErr (*)(int32_t session, uint32_t attribute, uint64_t value);
struct ImageSession {
    std::string interfaceName;
    int32_t session;
    std::mutex mutex;  // guards the functions
    AttributeFunction get = nullptr, set = nullptr;
};
static std::mutex gMutex;  // guards the sessions
static std::map<MagicCookie, std::shared_ptr<ImageSession>>& Sessions() {
    static auto* const sessions = new std::map<MagicCookie, std::shared_ptr<ImageSession>>;
    return *sessions;
}
static MagicCookie gLastCookie;

static std::shared_ptr<ImageSession> Find(MagicCookie cookie) {
    const std::lock_guard hold(gMutex);
    const auto found = Sessions().find(cookie);
    return found == Sessions().end() ? nullptr : found->second;
}

MgErr TevrinRegisterNewSesn(ConstPStr interfaceName, uint64_t, int32_t session, MagicCookie* cookie) {
    if (!cookie || !session) return kErrBadArg;
    *cookie = 0;
    const auto isRefnum = [](int64_t, int64_t refnum, int64_t) -> int64_t { return refnum != 0; };
    if (const MgErr err = RegisterIsARefnumFunction(kImageRefnums, isRefnum)) return err;
    return TryMgErr([&] {
        const auto made = std::make_shared<ImageSession>();
        if (interfaceName) made->interfaceName = PStrToStdString(interfaceName);
        made->session = session;
        const std::lock_guard hold(gMutex);
        do gLastCookie++;
        while (!gLastCookie || Sessions().count(gLastCookie));
        Sessions()[gLastCookie] = made;
        *cookie = gLastCookie;
    });
}

MgErr TevrinUnRegisterSesn(const MagicCookie* cookie, int32_t* session) {
    const std::lock_guard hold(gMutex);
    const auto found = cookie ? Sessions().find(*cookie) : Sessions().end();
    if (found == Sessions().end()) return kErrBadArg;
    if (session) *session = found->second->session;
    Sessions().erase(found);  // a call that is using the session keeps it alive
    return kErrNone;
}

// Loads the driver's library, which stays loaded.
static MgErr LoadFunctions(ImageSession& session, const char* texts) {
    const char* names[4];
    for (const char*& name : names) {
        name = texts;
        texts += __builtin_strlen(texts) + 1;
    }
    ExtLib_t* library = nullptr;
    if (const MgErr err = LoadExternalLib(names[1], &library, nullptr)) return err;
    ExtProc function = nullptr;
    MgErr err = LoadExternalFunc(names[3], library, &function);
    if (!err) session.set = reinterpret_cast<AttributeFunction>(function);
    if (!err) err = LoadExternalFunc(names[2], library, &function);
    if (!err) session.get = reinterpret_cast<AttributeFunction>(function);
    return err;
}
static MgErr CallAttribute(MagicCookie cookie, const char* library, uint32_t attribute, uint64_t value,
                           AttributeFunction ImageSession::*which) {
    const std::shared_ptr<ImageSession> session = Find(cookie);
    if (!session || !library) return kErrBadArg;
    AttributeFunction function;
    {
        const std::lock_guard hold(session->mutex);
        const MgErr err = (*session).*which ? kErrNone : LoadFunctions(*session, library);
        function = (*session).*which;
        if (!function) return err;
    }
    return function(session->session, attribute, value);
}
MgErr TevrinSetAttribute(MagicCookie cookie, const char* library, uint32_t attribute, uint64_t value) {
    return CallAttribute(cookie, library, attribute, value, &ImageSession::set);
}
MgErr TevrinGetAttribute(MagicCookie cookie, const char* library, uint32_t attribute, uint64_t value) {
    return CallAttribute(cookie, library, attribute, value, &ImageSession::get);
}

MgErr TevrinReturnIDs(const MagicCookie* cookie, int32_t* session) {
    if (!cookie || !*cookie) return kErrNone;
    const std::shared_ptr<ImageSession> found = Find(*cookie);
    if (!found) return kErrBadArg;
    if (session) *session = found->session;
    return kErrNone;
}
