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
#include "context/ContextService.h"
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
#include "saveload/VIFileInfo.h"
#include "tdcore/QXData.h"

namespace {

std::map<uint32_t, PathRef> gInstallations;  // by version; not-a-path for none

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

// Prepared once, and bound anew for each question.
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

// What the symbols are worth where the VI loads, each followed by a comma; those that nobody defines are empty.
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
        m_vi.reset();
        m_object.reset();
        m_container.reset();
        sqlite3_close(m_it);
    }
    MgErr Open(const std::string& file) {
        MgErr err = Begin(file);
        if (err == kErrDamagedDatabase) {
            sqlite3_close(std::exchange(m_it, nullptr));
            std::error_code failed;
            std::filesystem::remove(file, failed);
            err = failed ? kErrDamagedDatabase : Begin(file);
        }
        if (err) return err;
        m_vi =
            std::make_unique<Question>(m_it, "SELECT rowid, ccSymbols, modDate, fileSize FROM viInfo WHERE path = ?");
        m_object = std::make_unique<Question>(
            m_it,
            "SELECT objFile, checksum, containerRowID FROM objCache WHERE viIndex = ? AND ccValues = ? AND codeID = ? "
            "AND codeFlags = ?");
        m_container = std::make_unique<Question>(m_it, "SELECT modDate, fileSize FROM containerInfo WHERE rowid = ?");
        return kErrNone;
    }
    MgErr Find(const std::string& path, uint64_t context, CompiledObject* out) {
        const MgErr err = FindRow(path, context, out);
        for (const auto& one : {m_vi.get(), m_object.get(), m_container.get()}) one->End();
        return err;
    }

private:
    MgErr Begin(const std::string& file) {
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
    MgErr FindRow(const std::string& path, uint64_t context, CompiledObject* out) {
        constexpr int64_t kCodeFlags = 0x103;  // as users of the engine have it: for debugging, too
        MgErr err;
        if (!m_vi->Text(1, path).Next(&err)) return err ? err : kErrNoObjectCode;
        std::string values;
        if (const MgErr failed = ValuesOf(m_vi->GetBytes(1), context, &values)) return failed;
        out->modDate = static_cast<uint32_t>(m_vi->GetNumber(2));
        out->fileSize = static_cast<uint64_t>(m_vi->GetNumber(3));
        m_object->Number(1, m_vi->GetNumber(0)).Text(2, values).Text(3, "ux64").Number(4, kCodeFlags);
        if (!m_object->Next(&err)) return err ? err : kErrNoObjectCode;
        const std::string_view bytes = m_object->GetBytes(0);
        const auto* const start = reinterpret_cast<const Bytef*>(bytes.data());
        if (crc32_z(0, start, bytes.size()) != static_cast<uint32_t>(m_object->GetNumber(1))) return kErrNotFound;
        const int64_t container = m_object->GetNumber(2);
        if (container > 0 && m_container->Number(1, container).Next(&err)) {
            out->containerModDate = static_cast<uint32_t>(m_container->GetNumber(0));
            out->containerSize = static_cast<uint64_t>(m_container->GetNumber(1));
        }
        return DSSetHandleFromBytes(&out->bytes, bytes.data(), bytes.size());
    }

    sqlite3* m_it = nullptr;
    std::unique_ptr<Question> m_vi, m_object, m_container;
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
// Beside the folder of the program, in the one that the setting names, or in that of the user.
PathRef DatabaseOfUser() {
    const AutoPath set(PathRef(PathRef::kNotAPath)), program(PathRef(PathRef::kNotAPath));
    PathRef folder;
    int32_t isBeside = 0;
    CfgGetDefault(FourCC("Bool"), "ObjCacheNextToDist", &isBeside);
    if (isBeside && !FAppExePath(program))
        folder = FolderOfVersion(PathRef(program.Get()).Parent().Parent());
    else if (!CfgGetDefault(FourCC("Path"), "CompiledObjCacheRoot", set.Get()) && set.Get()->Depth())
        folder = PathRef(set.Get()).Append(VersionToString(kRunningVersion, kVersionComplete));
    else
        folder = FolderOfVersion(UserFolder());
    return folder.Append(kDatabaseName);
}

// Where the VIs lie that were installed with their code. A text file beside the user's database says it.
const PathRef& Installation(uint32_t version) {
    const auto [at, isNew] = gInstallations.try_emplace(version, PathRef::kNotAPath);
    PathRef& folder = at->second;
    AutoDSHandle<> bytes;
    if (!isNew || ReadWholeFile(AutoPath(FolderOfVersion(UserFolder(), version).Append("qxDistPath.txt")), bytes.Var()))
        return folder;
    std::string text(reinterpret_cast<const char*>(*bytes), size_t(DSGetHandleSize(bytes.Get())));
    if (!text.empty()) text.pop_back();  // the end of the line
    const MgErr err = TryMgErr([&] { folder = PathRef(text, PathRefFormatDisplay()); });
    if (err) DbgMsg(kDWarn) << "qxDistPath.txt names no folder: " << text.c_str();
    return folder;
}

MgErr FindIn(const PathRef& database, const PathRef& vi, uint64_t context, CompiledObject* out) {
    const std::string file = database.ToString(PathRefFormatUnix());
    std::unique_ptr<Database>& its = Databases()[file];
    if (!its) {
        auto opened = std::make_unique<Database>();
        if (const MgErr err = opened->Open(file)) return err;
        its = std::move(opened);
    }
    return its->Find(vi.ToString(PathRefFormatCommandLine()), context, out);
}

PathRef Below(const PathRef& folder, const PathRef& vi) {
    return folder.GetRelativePathFromThisToThat(vi, PathRef::kExact);
}
bool IsInstalled(const PathRef& vi, uint32_t version) {
    const PathRef& installed = Installation(version);
    return installed.Depth() && vi.IsWithin(installed);
}
MgErr FindInstalled(const PathRef& vi, uint32_t version, uint64_t context, CompiledObject* out) {
    const PathRef& installed = Installation(version);
    const PathRef file = FolderOfVersion(installed, version).Append(kDatabaseName);
    return file.IsFile() ? FindIn(file, Below(installed, vi), context, out) : MgErr{kErrNoObjectCode};
}
MgErr FindNow(const PathRef& vi, uint64_t context, CompiledObject* out) {
    const MgErr err =
        IsInstalled(vi, kRunningVersion) ? FindInstalled(vi, kRunningVersion, context, out) : MgErr{kErrNoObjectCode};
    if (err != kErrNoObjectCode) return err;
    const PathRef file = DatabaseOfUser();
    return file.Parent().IsFolder() ? FindIn(file, vi, context, out) : MgErr{kErrNoObjectCode};
}
// By the version that has saved the VI, and nobody since.
MgErr FindOfOtherVersion(const PathRef& vi, uint64_t context, CompiledObject* out) {
    uint32_t version = 0;
    const AutoPath path(vi);
    if (ReadSavedVersionAndText(path, &version, nullptr) || version == kRunningVersion) return kErrNoObjectCode;
    if (IsInstalled(vi, version)) return FindInstalled(vi, version, context, out);
    const PathRef file = FolderOfVersion(UserFolder(), version).Append(kDatabaseName);
    return file.IsFile() ? FindIn(file, vi, context, out) : MgErr{kErrNoObjectCode};
}

// Dates of files come in steps of some seconds on some systems.
bool StampsMatch(uint32_t dateA, uint64_t sizeA, uint32_t dateB, uint64_t sizeB) {
    constexpr uint32_t kMostApart = 16;
    return sizeA == sizeB && (dateA > dateB ? dateA - dateB : dateB - dateA) <= kMostApart;
}

}  // namespace

MgErr OpenVIObjAsHandle(const LinkIdentity& vi, const PathRef* database, CompiledObject* out) {
    *out = {};
    return TryMgErr([&]() -> MgErr {
        const PathRef path = RealPath(vi);
        const uint64_t context = vi.GetContext() ? vi.GetContext() : QXContextGetDefault();
        if (database) return FindIn(*database, Below(database->Parent(), path), context, out);
        const MgErr err = FindNow(path, context, out);
        const bool mayBeElsewhere = err == kErrNoObjectCode || err == kErrIO || err == kErrGeneric;
        return mayBeElsewhere && !FindOfOtherVersion(path, context, out) ? MgErr{kErrNone} : err;
    });
}

void CloseVIObjCache() {
    Databases().clear();
    gInstallations.clear();
}

bool KeepsCodeApart() {
    return GetSetting("sourceOnlyEnabled");
}
bool RTEHasObjCacheAccess() {
    int32_t has = 0;
    CfgGetDefault(FourCC("Bool"), "RTEHasObjCacheAccess", &has);
    return has;
}

MgErr OpenCompiledFile(const LinkIdentity& identity, uint32_t* file, uint32_t* sourceDate) {
    *file = *sourceDate = 0;
    CompiledObject found;
    if (!RTEHasObjCacheAccess() || OpenVIObjAsHandle(identity, nullptr, &found))
        return kErrNone;  // a cache fails nothing
    AutoDSHandle<> bytes(found.bytes);
    const PathRef path = RealPath(identity);
    const bool isInside = found.containerModDate;
    const AutoPath checked(isInside ? path.Parent() : path);
    uint32_t date = 0;
    if (FGetFileModDate(checked, nullptr, &date, nullptr)) return kErrNone;
    const uint64_t size = PathRef(checked.Get()).Size(PathRef::kLogicalSize);
    if (!StampsMatch(date, size, isInside ? found.containerModDate : found.modDate,
                     isInside ? found.containerSize : found.fileSize))
        return kErrNone;
    if (ROpenFileNoCache(bytes.Get(), 1, file, nullptr, nullptr)) return kErrNone;
    bytes.Release();
    *sourceDate = date;
    return kErrNone;
}
