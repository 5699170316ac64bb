// Keeps the compiled code of VIs apart from their files, in a database, as the development environment does.
#pragma once
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <zlib.h>

#include <filesystem>
#include <string>

#include "archives/DefaultPaths.h"
#include "linker/LinkIds.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResFiles.h"
#include "mgcore/Settings.h"
#include "qxrt/Files.h"
#include "qxrt/Resources.h"
#include "saveload/VIObjCache.h"

// Moves resources of a VI's file to a file of their own; the bytes of that. What is only copied begins with a plus.
inline std::string TakeOut(const std::string& path, std::initializer_list<const char*> types) {
    // The checks here are EXPECT rather than ASSERT, because ASSERT returns without a value and
    // can't be used in a function that has a result.
    uint32_t from = 0, to = 0;
    PathRef file = P(path);
    EXPECT_EQ(0, ROpenFile(&file, 0, &from, nullptr, nullptr));
    EXPECT_EQ(0, RCreateMemFile(&to, FourCC("QRNX"), FourCC("QXIN")));
    for (const char* name : types) {
        const bool isCopied = *name == '+';
        uint32_t type;
        // isCopied also serves as the offset that skips the plus: "+LIvi" is read from its second
        // character, "VCDD" from its first.
        std::memcpy(&type, name + isCopied, sizeof type);
        UHandle data = nullptr;
        EXPECT_EQ(0, RGet(from, type, 0, &data)) << name;
        // The handle belongs to the open file, and a second file can't own it as well. So it is
        // either copied or first removed from the file before it is added to the other.
        if (isCopied)
            data = HandleOf(BytesOf(data));
        else
            EXPECT_EQ(0, RRemove(data, from));
        EXPECT_EQ(0, RAdd(data, to, type, 0, nullptr));
    }
    AutoDSHandle<> image;
    // The image has to be fetched while the memory file is open. It has a handle of its own, which
    // is freed after its bytes are copied for the result.
    EXPECT_EQ(0, RGetMemFileHandle(to, image.Var()));
    EXPECT_EQ(0, RCloseFile(to));
    EXPECT_EQ(0, RCloseFile(from));
    return BytesOf(image.Get());
}

// Expects the setting to be on before the cache is first asked. The cache itself then creates the
// database with its tables, lets go of it, and this class fills it through a connection of its
// own.
class KeptCode {
public:
    explicit KeptCode(const std::string& folder) : m_folder(folder) {
        SetSetting("RTEHasObjCacheAccess", 1);
        std::filesystem::create_directories(m_folder + "/VIObjCache/22.3.0r0");
        const PathRef file = P(File());
        CompiledObject none;
        EXPECT_EQ(1580, OpenVIObjAsHandle(LinkId("a.vi", 1, "/a.vi"), &file, &none));  // it is there now
        CloseDBAt(file);
        EXPECT_EQ(SQLITE_OK, sqlite3_open(File().c_str(), &m_database));
        // Doesn't wait for the disk after each insert. A test's database needn't survive a power
        // failure, and if the setting fails, it is merely slower.
        sqlite3_exec(m_database, "PRAGMA synchronous=OFF", nullptr, nullptr, nullptr);
    }
    ~KeptCode() {
        // The connection goes first, then what the runtime remembers of the cache and the folder,
        // and at last the setting, so the next test finds nothing of this one.
        Close();
        CloseVIObjCache();
        ForgetDefaultPaths();
        SetSetting("RTEHasObjCacheAccess", 0);
    }
    // A copy would close the same connection a second time.
    KeptCode(const KeptCode&) = delete;
    KeptCode& operator=(const KeptCode&) = delete;
    // What the settings file has to say before InitDefaultPaths.
    std::string Settings() const { return GetConfigTokenName(kDefaultDataDirSetting) + "=" + m_folder + "\n"; }
    std::string File() const { return m_folder + "/VIObjCache/22.3.0r0/objFileDB.vidb"; }

    void TakeCodeOf(const std::string& vi,
                    std::initializer_list<const char*> types = {"VCDD", "TM8D", "DFDD", "+LIvi", "+VCTP"}) {
        // This changes the VI's file, so it must come before the date and size are read for the
        // database.
        std::string code = TakeOut(vi, types);
        {
            PathRef path = P(vi);
            uint32_t file = 0;
            EXPECT_EQ(0, ROpenFile(&path, 1, &file, nullptr, nullptr));
            UHandle record = nullptr;
            EXPECT_EQ(0, RGet(file, FourCC("QXSR"), 0, &record));
            OpenResFile whole(code, OpenResFile::kReadWrite);
            // The record belongs to the open VI file, so its bytes are copied before that is
            // closed.
            whole.Add("LSRO", 0, BytesOf(record));
            // The length is given because a string made from the literal alone would end before
            // the zero byte.
            whole.Add("vers", 7, std::string("\x22\x30\x80\0", 4));
            code = whole.Image();
            EXPECT_EQ(0, RCloseFile(file));
        }
        // The VI's row must exist first, as the next statement looks up its rowid by the path.
        Insert("INSERT INTO viInfo VALUES (?1, '', ?3, ?4)", vi, "");
        Insert(
            "INSERT INTO objCache VALUES ((SELECT rowid FROM viInfo WHERE path = ?1), 'ux64', 259, '', ?2, ?5, -1, 0)",
            vi, code);
    }
    void TakeTextOf(const std::string& library, const std::string& text) {
        Insert("INSERT INTO XMLCache VALUES (?1, 'ux64', 259, ?3, ?4, ?2, ?5, -1, 0)", library, text);
    }
    // Leaves null behind, and closing null does nothing in SQLite, so the destructor may call this
    // again after a test has.
    void Close() { sqlite3_close(std::exchange(m_database, nullptr)); }

private:
    // The statements share one numbering: 1 is the path, 2 the bytes, 3 the file's date, 4 its
    // size and 5 the checksum of the bytes. One that leaves out the last number just refuses that
    // binding, which is why the results of binding aren't checked.
    void Insert(const char* statement, const std::string& path, const std::string& bytes) {
        const AutoPath file(P(path));
        uint32_t date = 0;
        EXPECT_EQ(0, FGetFileModDate(file, nullptr, &date, nullptr));
        sqlite3_stmt* insert = nullptr;
        EXPECT_EQ(SQLITE_OK, sqlite3_prepare_v2(m_database, statement, -1, &insert, nullptr));
        // SQLITE_STATIC makes no copy, so the path and the bytes must stay unchanged until the
        // statement is finalized, as they do within this call.
        sqlite3_bind_text(insert, 1, path.data(), static_cast<int>(path.size()), SQLITE_STATIC);
        sqlite3_bind_blob(insert, 2, bytes.data(), static_cast<int>(bytes.size()), SQLITE_STATIC);
        sqlite3_bind_int64(insert, 3, date);
        sqlite3_bind_int64(insert, 4, static_cast<int64_t>(std::filesystem::file_size(path)));
        sqlite3_bind_int64(
            insert, 5,
            static_cast<int64_t>(crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), uInt(bytes.size()))));
        // An INSERT returns no rows, so one step completes it.
        EXPECT_EQ(SQLITE_DONE, sqlite3_step(insert));
        // sqlite3_close refuses to close a connection that still has statements.
        sqlite3_finalize(insert);
    }

    const std::string m_folder;
    sqlite3* m_database = nullptr;
};
