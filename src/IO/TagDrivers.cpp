/*
 * Passes queries for names on to external libraries, one table entry per class of names. Knows
 * comes first: it finds the library's path, loads it, looks up its functions and adds the entry.
 * The other methods only look the entry up and, through Forward or TellOfRelease, call the
 * matching function with the application's refnum in place of the context. A class without an
 * entry, library or function gets a fixed answer instead. The table's lock covers lookup and
 * loading, but not these calls into a library.
 */
#include "IO/TagDrivers.h"

#include <deque>
#include <mutex>

#include "IO/Above.h"
#include "context/Above.h"
#include "mgcore/DebugStream.h"
#include "mgcore/KeptModes.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "objmgr/SessionKinds.h"
#include "qxrt/ExternalCode.h"
#include "qxrt/FileIO.h"

// The library's functions. Their first arguments are the application's refnum and the class of the names.
struct TagDriver {
    // The key of the table, compared exactly.
    std::string tagClass;
    ExtLib_t* library = nullptr;  // null: the library could not be loaded
    // The one function a library must have; without it LoadTagDriver drops the library. Each of
    // the others may be null.
    MgErr (*getNames)(uint32_t, ConstPStr, LStrArrayHandle*, VariantArrayHandle*, const QxVariant*, uint32_t, uint32_t);
    MgErr (*getAttributes)(uint32_t, ConstPStr, LStrHandle, LStrArrayHandle*, const QxVariant*, uint32_t);
    MgErr (*getMenuItems)(uint32_t, ConstPStr, uint32_t, const QxVariant*, uint32_t, VariantArrayHandle*);
    int32_t (*handleMenuItem)(uint32_t, ConstPStr, uint32_t, const QxVariant*, LStrHandle, int32_t, uint32_t);
    MgErr (*getInfo)(uint32_t, ConstPStr, int32_t, const QxVariant*, QxVariant**);
    MgErr (*doAction)(uint32_t, ConstPStr, uint32_t, const QxVariant*, int32_t, const QxVariant*, QxVariant**);
    void (*releasingNames)(uint32_t, ConstPStr, uint32_t);
    void (*releasingApplication)(uint32_t, ConstPStr, uint32_t);
};
// The mutex is recursive because Knows holds it while FindDriver takes it again.
static std::recursive_mutex gMutex;  // guards the table; its entries never move
// The table is allocated once and not destroyed at exit, so late callers still find it. Adding to
// the end of a deque leaves references to its elements valid, which lets FindDriver hand out
// pointers that are used after its lock is gone.
static std::deque<TagDriver>& Drivers() {
    static auto* const drivers = new std::deque<TagDriver>;
    return *drivers;
}
// The entry may have a null library, so callers must test that as well.
static TagDriver* FindDriver(const std::string& tagClass) {
    const std::lock_guard hold(gMutex);
    for (TagDriver& driver : Drivers())
        if (driver.tagClass == tagClass) return &driver;
    return nullptr;
}

// The path of a class's library: the kind of its sessions may name it, or it lies in the folder for such drivers.
static std::string TagDriverLibraryPath(const std::string& tagClass) {
    // A registered path wins over the table below; an empty one falls through to it.
    if (const OMRCGenTypeProps* const props = FindSesnProps(MakeSesnKindId(kRefnumUserDefinedTag, tagClass, "")))
        if (const std::string path = props->Info().LibraryPath(); !path.empty()) return path;
    static constexpr struct {
        const char* name;
        bool isFamily;  // the library is that of all classes whose names begin so
        const char *folder, *file;
    } kLibraries[] = {
        {"VISA", false, "visa", "libvisanames.so"},          {"CAN", true, "CAN", "libcannames.so"},
        {"Ravelunt", false, nullptr, "libraveluntnames.so"}, {"Plivex", true, nullptr, "libplivexnames.so"},
        {"pzTerminal", false, nullptr, "libpznames.so"},     {"IVI", false, nullptr, "libivinames.so"},
    };
    // The first match decides. "PlivexTerminal" begins with "Plivex" and gets that family's
    // library, while "VISAOpenSessions" gets none, as "VISA" must match in full.
    for (const auto& [name, isFamily, folder, file] : kLibraries) {
        if (isFamily ? !StdStringStartsWith(tagClass, name) : tagClass != name) continue;
        // A bare file name is returned without a check that the file exists, so a missing library
        // shows only when loading fails.
        if (!folder) return file;
        AutoPath shared{PathRef(PathRef::kAbsolute)};
        if (FGetZDSharedDir(0, shared)) return {};
        PathRef path{Path(shared)};
        path.Append(folder).Append(file);
        // A missing file gives an empty path, which Knows takes as a reason to add no entry and
        // look again next time.
        return path.IsFile() ? path.ToString(PathRefFormatUnix()) : "";
    }
    return {};
}

static void LoadTagDriver(TagDriver& driver, const std::string& path) {
    if (LoadExternalLib(path.c_str(), &driver.library, nullptr)) {
        driver.library = nullptr;
        return;
    }
    // With the prefix, class "VISA" looks for "VISA_GetInfo"; in a library of its own the name is
    // plain "GetInfo".
    const std::string prefix =
        path == "Qarnix" ? driver.tagClass + "_" : "";  // the engine's library has the functions of several classes
    // The type of the target field gives the type of the cast, so each name must be paired with
    // its own field: a mismatch would compile and call with wrong arguments. A missing function is
    // stored as null, which Forward and TellOfRelease test for.
    const auto find = [&](const char* name, auto* function) {
        ExtProc found = nullptr;
        if (LoadExternalFunc((prefix + name).c_str(), driver.library, &found)) {
            found = nullptr;
            DbgMsg(kDPrintf) << name << " not found in " << path.c_str();
        }
        *function = reinterpret_cast<std::remove_pointer_t<decltype(function)>>(found);
    };
    find("GetIOControlNames", &driver.getNames);
    // Without names the library is of no use, so it is unloaded and the entry looks as if loading
    // had failed.
    if (!driver.getNames) {
        UnloadExternalLib(driver.library);
        driver.library = nullptr;
        return;
    }
    find("GetIOControlAttributes", &driver.getAttributes);
    find("GetIOControlRtClickMenuItems", &driver.getMenuItems);
    find("HandleIOControlMenuItem", &driver.handleMenuItem);
    find("GetInfo", &driver.getInfo);
    find("DoAction", &driver.doAction);
    find("ReleasingIOControlNameList", &driver.releasingNames);
    find("ReleasingAppRef", &driver.releasingApplication);
}

TagDriverNameProvider* TagDriverNameProvider::Instance() {
    static TagDriverNameProvider provider;
    return &provider;
}

// Names of up to 31 bytes are accepted; 32 are refused before the table is touched.
bool TagDriverNameProvider::Knows(uint64_t context, const std::string& tagClass) {
    constexpr size_t kLongest = 31;
    if (tagClass.size() > kLongest) {
        DbgMsg(kDWarnInternal) << "GetTagClassFunctionPtrsTableIndex: tagClass string too long!";
        return false;
    }
    const MgErr err = TryMgErr([&] {
        // Held from the search to the insertion, so two threads asking for the same new class
        // can't both add it.
        const std::lock_guard hold(gMutex);
        if (FindDriver(tagClass)) return;
        const std::string path = TagDriverLibraryPath(tagClass);
        if (path.empty()) return;  // it may be registered or installed later
        TagDriver driver{};
        driver.tagClass = tagClass;
        LoadTagDriver(driver, path);
        // The second attempt uses another class's library, but the entry keeps the class
        // "pzTerminal", under which later queries look it up.
        if (!driver.library && tagClass == "pzTerminal") LoadTagDriver(driver, TagDriverLibraryPath("PlivexTerminal"));
        // An entry is added even when loading failed. It stops further attempts for this class
        // until the table is cleared.
        Drivers().push_back(driver);
    });
    const TagDriver* const found = FindDriver(tagClass);
    if (err || !found || !found->library) return false;
    QxVariant* out = nullptr;
    // The library's answer may depend on the context, so it is asked each time and not kept. The
    // lock is already released here. Success and kErrNotFound count as known, any other error as
    // unknown.
    const MgErr answer = GetInfo({context, tagClass}, 0, nullptr, &out);
    QxVariantDestroy(out);
    return !answer || answer == kErrNotFound;
}
// Clearing the table ends each pointer that FindDriver has returned, so calls into the libraries
// must be over by now.
void TagDriverNameProvider::UnloadTagDrivers() {
    for (const TagDriver& driver : Drivers())
        if (driver.library) UnloadExternalLib(driver.library);
    Drivers().clear();
}

// Answer is deduced from both the function and the missing value, so the two types must agree
// exactly; this is why callers write MgErr{...}. Parameters and Arguments are deduced apart, so
// arguments may still convert.
template <class Answer, class... Parameters, class... Arguments>
static Answer Forward(const NameQuery& query, Answer (*TagDriver::*function)(uint32_t, ConstPStr, Parameters...),
                      Answer missing, Arguments... arguments) {
    const TagDriver* const driver = FindDriver(query.tagClass);
    if (!driver || !driver->library || !(driver->*function)) return missing;
    // The object needs its name: an unnamed one would be gone before the library is called.
    const KeptModes kept;
    return (driver->*function)(QXContextGetThisAppRefnum(query.context), AsPStr(query.tagClass), arguments...);
}
MgErr TagDriverNameProvider::GetIOControlNames(const NameQuery& query, uint32_t mode, TagNames* out) {
    return Forward(query, &TagDriver::getNames, MgErr{kNotOffered}, &out->names, &out->attributes, query.attributes,
                   mode, 0u);
}
MgErr TagDriverNameProvider::GetIOControlAttributes(const NameQuery& query, LStrHandle name, LStrArrayHandle* out) {
    return Forward(query, &TagDriver::getAttributes, MgErr{kErrNotSupported}, name, out, query.attributes, 0u);
}
MgErr TagDriverNameProvider::GetIOControlRtClickMenuItems(const NameQuery& query, uint32_t control, uint32_t options,
                                                          VariantArrayHandle* items) {
    return Forward(query, &TagDriver::getMenuItems, MgErr{kNotOffered}, control, query.attributes, options, items);
}
// The answer 0 also stands for a library without this function. The braces turn runs into 0 or 1
// for the library's integer parameter.
int32_t TagDriverNameProvider::HandleIOControlMenuItem(const NameQuery& query, uint32_t control, LStrHandle text,
                                                       int32_t command, bool runs) {
    return Forward(query, &TagDriver::handleMenuItem, 0, control, query.attributes, text, command, uint32_t{runs});
}
// Unlike most of its neighbours, this call doesn't pass on the query's attributes.
MgErr TagDriverNameProvider::GetInfo(const NameQuery& query, int32_t kind, const QxVariant* in, QxVariant** out) {
    return Forward(query, &TagDriver::getInfo, MgErr{7}, kind, in, out);
}
MgErr TagDriverNameProvider::DoAction(const NameQuery& query, uint32_t control, int32_t kind, const QxVariant* in,
                                      QxVariant** out) {
    return Forward(query, &TagDriver::doAction, MgErr{5}, control, query.attributes, kind, in, out);
}

// Forward can't serve here, because a void function has no value to return when the library is
// missing.
static void TellOfRelease(const NameQuery& query, void (*TagDriver::*function)(uint32_t, ConstPStr, uint32_t)) {
    const TagDriver* const driver = FindDriver(query.tagClass);
    if (!driver || !driver->library || !(driver->*function)) return;
    const KeptModes kept;
    (driver->*function)(QXContextGetThisAppRefnum(query.context), AsPStr(query.tagClass), 0);
}
void TagDriverNameProvider::ReleasingIOControlNameList(const NameQuery& query) {
    TellOfRelease(query, &TagDriver::releasingNames);
}
void TagDriverNameProvider::ReleasingAppRef(const NameQuery& query) {
    TellOfRelease(query, &TagDriver::releasingApplication);
}
