/*
 * Translates between names and numeric ids of users and groups, and finds home folders. Every
 * database lookup runs under one mutex that the service creates in Initialize, so the service must
 * be up before the first lookup. Unknown names are read as numbers, and ids without a name are
 * written as numbers.
 */
#include "mgcore/UnixUserUtil.h"

#include <grp.h>
#include <pwd.h>

#include <charconv>
#include <cstdlib>
#include <string>

#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "mgcore/ThMutex.h"

static ThMutex gUnixUserUtilRights;  // guards the static results of the system's database functions

namespace {
class UnixUserUtil_Service final : public RefcountedServiceObject_T<UnixUserUtil_Service> {
    const char* GetName() const override { return "UnixUserUtil"; }
    void GetDependencies(IServiceDependencyList& list) override { list.Add(GetThMutexService()); }
    MgErr Initialize() override { return ThMutexCreate(&gUnixUserUtilRights, "gUnixUserUtilRights"); }
    MgErr Uninitialize() override {
        ThMutexDestroy(gUnixUserUtilRights);
        gUnixUserUtilRights = nullptr;
        return kErrNone;
    }
};

// Refuses (uid_t)-1, with which chown would change nothing.
MgErr ReadId(const std::string& digits, uint32_t* id) {
    uint32_t value = 0;
    const char* end = digits.data() + digits.size();
    const auto [stop, err] = std::from_chars(digits.data(), end, value);
    // Here from_chars takes neither blanks nor a sign. "12x" stops before the end and 4294967296
    // is out of range, so both are refused.
    if (digits.empty() || stop != end || err != std::errc() || value == UINT32_MAX) return kErrBadArg;
    *id = value;
    return kErrNone;
}
}  // namespace

IServiceObject* GetUnixUserUtilService() {
    return UnixUserUtil_Service::Instance();
}

void GetUserHomeDir(std::string* folder, const std::string& userName) {
    // The environment needs no database lookup, hence no lock.
    if (userName.empty()) {
        const char* home = getenv("HOME");
        *folder = home ? home : "";
        return;
    }
    // Held until the folder is copied, since another lookup may overwrite the entry.
    ThMutexScope lock(gUnixUserUtilRights);
    const passwd* user = getpwnam(userName.c_str());
    *folder = user && user->pw_dir ? user->pw_dir : "";
}

MgErr UserNameToUid(ConstPStr name, uint32_t* id) {
    const std::string text = PStrToStdString(name);
    ThMutexScope lock(gUnixUserUtilRights);
    const passwd* user = getpwnam(text.c_str());
    // The database comes first: a user whose name is "1000" wins over the id 1000.
    if (!user) return ReadId(text, id);
    *id = user->pw_uid;
    return kErrNone;
}

MgErr GroupNameToGid(ConstPStr name, uint32_t* id) {
    const std::string text = PStrToStdString(name);
    ThMutexScope lock(gUnixUserUtilRights);
    const group* found = getgrnam(text.c_str());
    if (!found) return ReadId(text, id);
    *id = found->gr_gid;
    return kErrNone;
}

void UidToUserName(uint32_t id, PStr name) {
    ThMutexScope lock(gUnixUserUtilRights);
    const passwd* user = getpwuid(id);
    // Both branches become a std::string, which copies the name while the lock is still held.
    StdStringToPStr(user ? user->pw_name : std::to_string(id), name);
}

void GidToGroupName(uint32_t id, PStr name) {
    ThMutexScope lock(gUnixUserUtilRights);
    const group* found = getgrgid(id);
    StdStringToPStr(found ? found->gr_name : std::to_string(id), name);
}
