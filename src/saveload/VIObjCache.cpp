#include "saveload/VIObjCache.h"

#include <sqlite3.h>
#include <zlib.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <memory>
#include <string>

#include "archives/ArchiveReading.h"
#include "archives/SpecialDirs.h"
#include "context/AppState.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "context/QXContext.h"
#include "context/QXTarget.h"
#include "context/Symbols.h"
#include "linker/FileLocator.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/QXExcept.h"
#include "mgcore/Settings.h"
#include "mgcore/VersionText.h"
#include "qxrt/Resources.h"
#include "saveload/Above.h"
#include "saveload/Prefetch.h"
#include "saveload/VIFileInfo.h"
#include "tdcore/QXData.h"

namespace {

std::map<uint32_t, PathRef> gInstallations;  // the folders by version; not-a-path for none
PathRef gDatabaseOfUser;                     // not-a-path until it is first needed

constexpr const char* kDatabaseName = "objFileDB.vidb";

MgErr ErrorOf(int result) {
    constexpr struct {
        int result;
        MgErr err;
    } kErrors[] = {{SQLITE_OK, 0},
                   {SQLITE_ROW, 0},
                   {SQLITE_DONE, 0},
                   {SQLITE_PERM, 8},
                   {SQLITE_READONLY, 8},
                   {SQLITE_BUSY, 6},
                   {SQLITE_IOERR, 6},
                   {SQLITE_CANTOPEN, 6},
                   {SQLITE_NOMEM, kErrNoMemory},
                   {SQLITE_CORRUPT, kErrDamagedDatabase},
                   {SQLITE_NOTADB, kErrDamagedDatabase}};
    for (const auto& one : kErrors)
        if (one.result == (result & 0xFF)) return one.err;
    return kErrGeneric;
}

// A database query that is prepared once, and gets new values for each question.
class Question {
public:
    Question(sqlite3* database, const char* text) : m_result(sqlite3_prepare_v2(database, text, -1, &m_it, nullptr)) {}
    ~Question() { sqlite3_finalize(m_it); }
    Question(const Question&) = delete;
    Question& operator=(const Question&) = delete;
    Question& Text(int place, const std::string& text) {
        sqlite3_bind_text(m_it, place, text.data(), static_cast<int>(text.size()), SQLITE_TRANSIENT);
        return *this;
    }
    Question& Number(int place, int64_t value) {
        sqlite3_bind_int64(m_it, place, value);
        return *this;
    }
    bool Next(MgErr* err) {
        const int result = m_result ? m_result : sqlite3_step(m_it);
        *err = ErrorOf(result);
        return result == SQLITE_ROW;
    }
    int64_t GetNumber(int column) const { return sqlite3_column_int64(m_it, column); }
    std::string_view GetBytes(int column) const {
        const void* const bytes = sqlite3_column_blob(m_it, column);
        return {static_cast<const char*>(bytes), static_cast<size_t>(sqlite3_column_bytes(m_it, column))};
    }
    void End() { sqlite3_reset(m_it); }

private:
    sqlite3_stmt* m_it = nullptr;
    const int m_result;
};

// The mark of the compiled code for programs of a context.
std::string CodeIDOf(uint64_t context) {
    const QXTarget* const target = FindTargetOf(context);
    const uint32_t code = target && target->IsRealTime() ? target->GetPlatform().GetCode() : 0;
    std::string text = "ux64";
    for (size_t i = 0; code && i < text.size(); i++) text[i] = static_cast<char>(code >> (24 - 8 * i));
    return text;
}
// Whether code for other targets will do, as for contexts in which applications are built.
bool TakesAnyCode(uint64_t context) {
    return (GetContextFlags(context) & kBuildContext) && GetSetting("EnableRovOredozaLoadCodeOptimization");
}

// The item whose code or text is wanted, and the programs for which the code has to fit.
struct Wanted {
    uint64_t context;
    bool isText = false;  // the text of a library's file, not code
    std::string codeID = CodeIDOf(context);
    uint32_t flags = PrefetchKeyFlags(context);
};

// Lists the values that symbols have in the VI's context, each followed by a comma. Undefined symbols have empty
// values.
MgErr ValuesOf(std::string_view symbols, uint64_t context, std::string* values) {
    while (!symbols.empty()) {
        const size_t end = std::min(symbols.find(','), symbols.size());
        std::string value;
        if (const MgErr err = QXContextGetSymbolValue(context, std::string(symbols.substr(0, end)), &value)) return err;
        *values += value + ',';
        symbols.remove_prefix(std::min(end + 1, symbols.size()));
    }
    return kErrNone;
}

class Database {
public:
    ~Database() {
        for (auto* const one : {&m_vi, &m_object, &m_anyObject, &m_text, &m_container}) one->reset();
        sqlite3_close(m_it);
    }
    MgErr Open(const std::string& file) {
        MgErr err = OpenFile(file);
        if (err == kErrDamagedDatabase) {
            sqlite3_close(std::exchange(m_it, nullptr));
            std::error_code failed;
            std::filesystem::remove(file, failed);
            err = failed ? kErrDamagedDatabase : OpenFile(file);
        }
        if (err) return err;
        m_vi =
            std::make_unique<Question>(m_it, "SELECT rowid, ccSymbols, modDate, fileSize FROM viInfo WHERE path = ?");
        m_object = std::make_unique<Question>(
            m_it,
            "SELECT objFile, checksum, containerRowID FROM objCache WHERE viIndex = ? AND ccValues = ? AND codeID = ? "
            "AND codeFlags = ?");
        m_anyObject = std::make_unique<Question>(
            m_it, "SELECT objFile, checksum, containerRowID FROM objCache WHERE viIndex = ? AND ccValues = ?");
        m_text = std::make_unique<Question>(m_it,
                                            "SELECT xmlTextBinary, checksum, containerRowID, modDate, fileSize FROM "
                                            "XMLCache WHERE path = ? AND codeID = ? AND codeFlags = ?");
        m_container = std::make_unique<Question>(m_it, "SELECT modDate, fileSize FROM containerInfo WHERE rowid = ?");
        return kErrNone;
    }
    MgErr Find(const std::string& path, const Wanted& wanted, CompiledObject* out) {
        const MgErr err = wanted.isText ? FindText(path, wanted, out) : FindObject(path, wanted, out);
        for (const auto* const one : {&m_vi, &m_object, &m_anyObject, &m_text, &m_container}) (*one)->End();
        return err;
    }
    // Takes or releases the lock of the database. Under it questions need no locks of their own, and nobody writes.
    void HoldLock(bool holds) {
        const bool isHeld = !sqlite3_get_autocommit(m_it);
        if (holds != isHeld) sqlite3_exec(m_it, holds ? "BEGIN" : "END", nullptr, nullptr, nullptr);
    }

private:
    MgErr OpenFile(const std::string& file) {
        constexpr int kBusyMs = 25;
        static constexpr const char* kStatements[] = {
            "PRAGMA synchronous=OFF",
            "CREATE TABLE IF NOT EXISTS viInfo (path TEXT PRIMARY KEY, ccSymbols TEXT, modDate INTEGER, fileSize "
            "INTEGER)",
            "CREATE TABLE IF NOT EXISTS objCache (viIndex INTEGER, codeID TEXT, codeFlags INTEGER, ccValues TEXT, "
            "objFile "
            "BLOB, checksum INTEGER, containerRowID INTEGER, entryUpdateDate INTEGER, PRIMARY KEY (viIndex, codeID, "
            "codeFlags, ccValues))",
            "CREATE TABLE IF NOT EXISTS containerInfo (path TEXT PRIMARY KEY, modDate INTEGER, fileSize INTEGER)",
            "CREATE TABLE IF NOT EXISTS XMLCache (path TEXT NOT NULL, codeID TEXT, codeFlags INTEGER, modDate INTEGER, "
            "fileSize INTEGER, xmlTextBinary BLOB, checksum INTEGER, containerRowID INTEGER, entryUpdateDate INTEGER, "
            "PRIMARY KEY (path, codeID, codeFlags))",
            "CREATE TABLE IF NOT EXISTS EditorPopupPlugIns (cachedPlugInInfo BLOB, whichCache INTEGER)"};
        if (const int failed = sqlite3_open(file.c_str(), &m_it)) return ErrorOf(failed);
        sqlite3_busy_timeout(m_it, kBusyMs);
        for (const char* const statement : kStatements)
            if (const int failed = sqlite3_exec(m_it, statement, nullptr, nullptr, nullptr))
                return ErrorOf(failed) == kErrDamagedDatabase ? kErrDamagedDatabase : MgErr{kErrGeneric};
        return kErrNone;
    }
    MgErr FindObject(const std::string& path, const Wanted& wanted, CompiledObject* out) {
        MgErr err;
        if (!m_vi->Text(1, path).Next(&err)) return err ? err : kErrNoObjectCode;
        std::string values;
        if (const MgErr failed = ValuesOf(m_vi->GetBytes(1), wanted.context, &values)) return failed;
        out->modDate = static_cast<uint32_t>(m_vi->GetNumber(2));
        out->fileSize = static_cast<uint64_t>(m_vi->GetNumber(3));
        const int64_t vi = m_vi->GetNumber(0);
        m_object->Number(1, vi).Text(2, values).Text(3, wanted.codeID).Number(4, wanted.flags);
        if (m_object->Next(&err)) return TakeRow(*m_object, out);
        if (err || !TakesAnyCode(wanted.context)) return err ? err : kErrNoObjectCode;
        if (m_anyObject->Number(1, vi).Text(2, values).Next(&err)) return TakeRow(*m_anyObject, out);
        return err ? err : kErrNoObjectCode;
    }
    MgErr FindText(const std::string& path, const Wanted& wanted, CompiledObject* out) {
        MgErr err;
        if (!m_text->Text(1, path).Text(2, wanted.codeID).Number(3, wanted.flags).Next(&err))
            return err ? err : kErrNoObjectCode;
        out->modDate = static_cast<uint32_t>(m_text->GetNumber(3));
        out->fileSize = static_cast<uint64_t>(m_text->GetNumber(4));
        return TakeRow(*m_text, out);
    }
    // Reads a row's bytes after checking them, and the date and size of the container.
    MgErr TakeRow(const Question& row, CompiledObject* out) {
        const std::string_view bytes = row.GetBytes(0);
        const auto* const start = reinterpret_cast<const Bytef*>(bytes.data());
        if (crc32_z(0, start, bytes.size()) != static_cast<uint32_t>(row.GetNumber(1))) return kErrNotFound;
        const int64_t container = row.GetNumber(2);
        MgErr err;
        if (container > 0 && m_container->Number(1, container).Next(&err)) {
            out->containerModDate = static_cast<uint32_t>(m_container->GetNumber(0));
            out->containerSize = static_cast<uint64_t>(m_container->GetNumber(1));
        }
        return DSSetHandleFromBytes(&out->bytes, bytes.data(), bytes.size());
    }

    sqlite3* m_it = nullptr;
    std::unique_ptr<Question> m_vi, m_object, m_anyObject, m_text, m_container;
};

std::map<std::string, std::unique_ptr<Database>>& Databases() {
    static std::map<std::string, std::unique_ptr<Database>> all;
    return all;
}

PathRef FolderOfVersion(PathRef root, uint32_t version = kRunningVersion) {
    return root.Append("VIObjCache").Append(VersionToString(version, kVersionComplete));
}
PathRef UserFolder() {
    AutoPath user(PathRef(PathRef::kAbsolute));
    if (const MgErr err = FGetSpecialDir(kSpecialDirUserData, user)) ThrowMgErr(err, "no folder of the user");
    return PathRef(user.Get());
}
// The user's database: beside the program's folder, in the folder that the setting names, or in the user's own.
const PathRef& DatabaseOfUser() {
    if (gDatabaseOfUser.IsAPath()) return gDatabaseOfUser;
    const AutoPath set(PathRef(PathRef::kNotAPath)), program(PathRef(PathRef::kNotAPath));
    PathRef folder;
    if (GetSetting("ObjCacheNextToDist") && !FAppExePath(program))
        folder = FolderOfVersion(PathRef(program.Get()).Parent().Parent());
    else if (!CfgGetDefault(FourCC("Path"), "CompiledObjCacheRoot", set.Get()) && set.Get()->Depth())
        folder = PathRef(set.Get()).Append(VersionToString(kRunningVersion, kVersionComplete));
    else
        folder = FolderOfVersion(UserFolder());
    return gDatabaseOfUser = folder.Append(kDatabaseName);
}

// The folder of VIs that were installed with their code. A text file beside the user's database names it.
const PathRef& Installation(uint32_t version) {
    const auto [at, isNew] = gInstallations.try_emplace(version, PathRef::kNotAPath);
    PathRef& folder = at->second;
    AutoDSHandle<> bytes;
    if (!isNew || ReadWholeFile(AutoPath(FolderOfVersion(UserFolder(), version).Append("qxDistPath.txt")), bytes.Var()))
        return folder;
    std::string text(reinterpret_cast<const char*>(*bytes), size_t(DSGetHandleSize(bytes.Get())));
    if (!text.empty()) text.pop_back();  // removes the end of the line
    const MgErr err = TryMgErr([&] { folder = PathRef(text, PathRefFormatDisplay()); });
    if (err) DbgMsg(kDWarn) << "qxDistPath.txt names no folder: " << text.c_str();
    return folder;
}

MgErr OpenDatabase(const PathRef& path, Database** out) {
    const std::string file = path.ToString(PathRefFormatUnix());
    std::unique_ptr<Database>& its = Databases()[file];
    if (!its) {
        if (!path.Parent().IsFolder()) return kErrNoObjectCode;  // nothing has been compiled yet
        auto opened = std::make_unique<Database>();
        if (const MgErr err = opened->Open(file)) return err;
        its = std::move(opened);
    }
    *out = its.get();
    return kErrNone;
}
MgErr FindIn(const PathRef& database, const PathRef& file, const Wanted& wanted, CompiledObject* out) {
    Database* its = nullptr;
    const MgErr err = OpenDatabase(database, &its);
    return err ? err : its->Find(file.ToString(PathRefFormatCommandLine()), wanted, out);
}

PathRef Below(const PathRef& folder, const PathRef& vi) {
    return folder.GetRelativePathFromThisToThat(vi, PathRef::kExact);
}
bool IsInstalled(const PathRef& file, uint32_t version) {
    const PathRef& installed = Installation(version);
    return installed.Depth() && file.IsWithin(installed);
}
PathRef DatabaseOfInstallation(uint32_t version) {
    return FolderOfVersion(Installation(version), version).Append(kDatabaseName);
}
MgErr FindInstalled(const PathRef& file, uint32_t version, const Wanted& wanted, CompiledObject* out) {
    const PathRef database = DatabaseOfInstallation(version);
    return database.IsFile() ? FindIn(database, Below(Installation(version), file), wanted, out)
                             : MgErr{kErrNoObjectCode};
}
MgErr FindNow(const PathRef& file, const Wanted& wanted, CompiledObject* out) {
    const MgErr err = IsInstalled(file, kRunningVersion) ? FindInstalled(file, kRunningVersion, wanted, out)
                                                         : MgErr{kErrNoObjectCode};
    return err == kErrNoObjectCode ? FindIn(DatabaseOfUser(), file, wanted, out) : err;
}
// Finds code that was compiled by the version that has saved the VI, if the VI hasn't been saved since.
MgErr FindOfOtherVersion(const PathRef& vi, const Wanted& wanted, CompiledObject* out) {
    uint32_t version = 0;
    const AutoPath path(vi);
    if (ReadSavedVersionAndText(path, &version, nullptr) || version == kRunningVersion) return kErrNoObjectCode;
    if (IsInstalled(vi, version)) return FindInstalled(vi, version, wanted, out);
    const PathRef database = FolderOfVersion(UserFolder(), version).Append(kDatabaseName);
    return database.IsFile() ? FindIn(database, vi, wanted, out) : MgErr{kErrNoObjectCode};
}
MgErr Find(const PathRef& file, const PathRef* database, const Wanted& wanted, CompiledObject* out) {
    return database ? FindIn(*database, Below(database->Parent(), file), wanted, out) : FindNow(file, wanted, out);
}

// Locks or unlocks the two databases that are asked for every VI. A missing database, or one that can't be opened, is
// read without a lock.
void HoldLocks(bool holds) {
    const auto hold = [holds](const PathRef& database) {
        Database* its = nullptr;
        if (database.IsFile() && !OpenDatabase(database, &its)) its->HoldLock(holds);
    };
    TryMgErr([&] {
        if (Installation(kRunningVersion).Depth()) hold(DatabaseOfInstallation(kRunningVersion));
        hold(DatabaseOfUser());
    });
}

// Compares dates with some tolerance, since some systems store them in steps of seconds.
bool StampsMatch(uint32_t dateA, uint64_t sizeA, uint32_t dateB, uint64_t sizeB) {
    constexpr uint32_t kMostApart = 16;
    return sizeA == sizeB && (dateA > dateB ? dateA - dateB : dateB - dateA) <= kMostApart;
}

}  // namespace

static uint64_t ContextFor(const LinkIdentity& item) {
    return item.GetContext() ? item.GetContext() : QXContextGetDefault();
}
static void TellStatus(const LinkIdentity& vi, const PathRef& path) {
    int32_t isWanted = 0;
    if (GetSetting("numStatusItemsToLog")) CfgGetDefault(FourCC("Bool"), "recordObjCacheStatus", &isWanted);
    if (!isWanted) return;
    const QXContext* const context = QXContext::Find(ContextFor(vi));
    WriteStatusMessage("Reading VIObj: %s (%s) %z\n", vi.GetDisplayString().c_str(),
                       context ? context->GetName().c_str() : "", AutoPath(path).Get());
}
MgErr OpenVIObjAsHandle(const LinkIdentity& vi, const PathRef* database, CompiledObject* out) {
    *out = {};
    return TryMgErr([&]() -> MgErr {
        const PathRef path = RealPath(vi);
        const Wanted wanted{ContextFor(vi)};
        const MgErr err = Find(path, database, wanted, out);
        const bool mayBeElsewhere = !database && (err == kErrNoObjectCode || err == kErrIO || err == kErrGeneric);
        if (err && !(mayBeElsewhere && !FindOfOtherVersion(path, wanted, out))) return err;
        TellStatus(vi, path);
        return kErrNone;
    });
}
MgErr OpenXMLFileAsHandle(const LinkIdentity& library, const PathRef* database, CompiledObject* out) {
    *out = {};
    return TryMgErr([&] { return Find(RealPath(library), database, {ContextFor(library), true}, out); });
}

void BeginCacheTransaction() {
    HoldLocks(true);
}
void EndCacheTransaction() {
    if (GetSetting("sourceOnlyTransactionFrequency") == 1) HoldLocks(false);
}

void CloseDBAt(const PathRef& database) {
    Databases().erase(database.ToString(PathRefFormatUnix()));
}
void CloseVIObjCache() {
    Databases().clear();
    gInstallations.clear();
    gDatabaseOfUser = PathRef();
}

uint32_t PrefetchKeyFlags(uint64_t context) {
    constexpr uint32_t kWithDebugging = 0x103, kForTarget = 0x400, kSourceOnlyContext = 0x400000;
    const QXTarget* const target = FindTargetOf(context);
    const bool isForTarget =
        target && target->IsRealTime() && KeepsCodeApart() && GetContextFlags(context) & kSourceOnlyContext;
    const QXContext* const its = QXContext::Find(context);
    const uint32_t leftOut = its ? its->Parts().stateBits >> 6 & 3 : 0;
    return (kWithDebugging & ~leftOut) | (isForTarget ? kForTarget : 0);
}

bool KeepsCodeApart() {
    return GetSetting("sourceOnlyEnabled");
}
bool RTEHasObjCacheAccess() {
    return GetSetting("RTEHasObjCacheAccess");
}

bool GetAndCheckSrcModDate(const LinkIdentity& vi, const CompiledObject& code, uint32_t* date, int32_t* isLocked) {
    const PathRef path = RealPath(vi);
    const bool isInside = code.containerModDate;
    PathRef checked = isInside ? path.Parent() : path;
    while (isInside && checked.Depth() && !checked.IsFile()) checked = checked.Parent();  // archives may have folders
    std::error_code failed;
    const uint64_t size = std::filesystem::file_size(checked.ToString(PathRefFormatUnix()), failed);
    return !failed && !FGetFileModDate(AutoPath(checked), nullptr, date, isLocked) &&
           StampsMatch(*date, size, isInside ? code.containerModDate : code.modDate,
                       isInside ? code.containerSize : code.fileSize);
}
MgErr OpenCompiledFile(const LinkIdentity& identity, uint32_t* file, uint32_t* sourceDate) {
    *file = *sourceDate = 0;
    CompiledObject found;
    if (!RTEHasObjCacheAccess()) return kErrNone;
    if (!TakePrefetchedVI(identity, &found)) OpenVIObjAsHandle(identity, nullptr, &found);
    AutoDSHandle<> bytes(found.bytes);
    uint32_t date = 0;
    if (!bytes || !GetAndCheckSrcModDate(identity, found, &date)) return kErrNone;  // a cache never makes a load fail
    if (ROpenFileNoCache(bytes.Get(), 1, file, nullptr, nullptr)) return kErrNone;
    bytes.Release();
    *sourceDate = date;
    return kErrNone;
}
