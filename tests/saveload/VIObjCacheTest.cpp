#include "saveload/VIObjCache.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>

#include "ConfigFixture.h"
#include "archives/DefaultPaths.h"
#include "context/ContextParts.h"
#include "context/ContextService.h"
#include "context/Contexts.h"
#include "linker/LinkIds.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "windows/MainLoop.h"

namespace {

void Execute(const std::string& file, const std::string& statement) {
    sqlite3* database = nullptr;
    EXPECT_EQ(SQLITE_OK, sqlite3_open(file.c_str(), &database));
    EXPECT_EQ(SQLITE_OK, sqlite3_exec(database, statement.c_str(), nullptr, nullptr, nullptr)) << statement;
    sqlite3_close(database);
}
void AddCode(const std::string& file, int row, const std::string& path, const char* symbols, const char* values,
             uint32_t checksum) {
    const std::string number = std::to_string(row);
    Execute(file, "INSERT INTO viInfo (rowid, path, ccSymbols, modDate, fileSize) VALUES (" + number + ", '" + path +
                      "', '" + symbols + "', 77, 5)");
    Execute(file, "INSERT INTO objCache VALUES (" + number + ", 'ux64', 259, '" + values + "', x'636F6465', " +
                      std::to_string(checksum) + ", -1, 0)");
}
const auto kRight = static_cast<uint32_t>(crc32(0, reinterpret_cast<const Bytef*>("code"), 4));

class VIObjCacheTest : public ConfigTest {
protected:
    VIObjCacheTest() { GetResourceManagerService()->Acquire(); }
    ~VIObjCacheTest() override {
        CloseVIObjCache();
        GetResourceManagerService()->Release();
    }
    MgErr Find(const std::string& name, std::string* bytes, bool inOwn = true) {
        const PathRef own = P(database);
        CompiledObject found;
        const MgErr err =
            OpenVIObjAsHandle(LinkId(name.c_str(), 1, (folder / name).c_str()), inOwn ? &own : nullptr, &found);
        const AutoDSHandle<> owned(found.bytes);
        if (found.bytes) *bytes = BytesOf(found.bytes) + " " + std::to_string(found.modDate);
        return err;
    }
    const std::string database = folder / "objFileDB.vidb";
};

TEST_F(VIObjCacheTest, CodeIsFoundByTheVIAndItsSymbols) {
    std::string bytes;
    EXPECT_EQ(1580, Find("a.vi", &bytes)) << "and the database is there now";
    AddCode(database, 1, "a.vi", "", "", kRight);
    AddCode(database, 2, "it''s \"b\".vi", "DEBUG,SITE", ",,", kRight);
    AddCode(database, 3, "c.vi", "", "", kRight + 1);
    EXPECT_EQ(0, Find("a.vi", &bytes));
    EXPECT_EQ("code 77", bytes);
    bytes.clear();
    EXPECT_EQ(0, Find("it's \"b\".vi", &bytes));
    EXPECT_EQ("code 77", bytes);
    EXPECT_EQ(7, Find("c.vi", &bytes)) << "it is damaged";
    EXPECT_EQ(1580, Find("d.vi", &bytes));
}

TEST_F(VIObjCacheTest, CodeBelongsToTheValuesOfItsSymbols) {
    Put("[testRT]\n" + GetConfigTokenName(kConditionalSymbolsSetting) + "=SITE,Paris;\n");
    ASSERT_EQ(0, GetMainLoopService()->Acquire());
    ASSERT_EQ(0, GetContextService()->Acquire());
    std::string bytes;
    const auto find = [&](const char* name) {
        const PathRef own = P(database);
        CompiledObject found;
        const MgErr err =
            OpenVIObjAsHandle(LinkId(name, GetMainContext()->GetNumber(), (folder / name).c_str()), &own, &found);
        DSDisposeHandle(found.bytes);
        return err;
    };
    EXPECT_EQ(1580, find("a.vi"));
    AddCode(database, 1, "a.vi", "TARGET_BITNESS,RUN_TIME_ENGINE,SITE,OTHER", "64,False,Paris,,", kRight);
    AddCode(database, 2, "b.vi", "TARGET_BITNESS", "32,", kRight);
    EXPECT_EQ(0, find("a.vi"));
    EXPECT_EQ(1580, find("b.vi"));
    GetContextService()->Release();
    GetMainLoopService()->Release();
}

// Where applications are built, what was compiled for other machines serves as well, if a setting lets it.
TEST_F(VIObjCacheTest, BuildsMayTakeAnyCode) {
    ASSERT_EQ(0, GetMainLoopService()->Acquire());
    ASSERT_EQ(0, GetContextService()->Acquire());
    {
        const TestContext builds(kBuildContext), runs;
        const PathRef own = P(database);
        const auto find = [&](uint64_t context) {
            CompiledObject found;
            const MgErr err = OpenVIObjAsHandle(LinkId("a.vi", context, (folder / "a.vi").c_str()), &own, &found);
            DSDisposeHandle(found.bytes);
            return err;
        };
        EXPECT_EQ(1580, find(builds));
        AddCode(database, 1, "a.vi", "", "", kRight);
        Execute(database, "UPDATE objCache SET codeID = 'ua64'");
        EXPECT_EQ(1580, find(builds));
        SetSetting("EnableRovOredozaLoadCodeOptimization", 1);
        EXPECT_EQ(0, find(builds));
        EXPECT_EQ(1580, find(runs));
        SetSetting("EnableRovOredozaLoadCodeOptimization", 0);
        runs->Parts().stateBits = 0x40;
        EXPECT_EQ(0x102u, PrefetchKeyFlags(runs));
        EXPECT_EQ(0x103u, PrefetchKeyFlags(builds));
    }
    GetContextService()->Release();
    GetMainLoopService()->Release();
}

TEST_F(VIObjCacheTest, TextsOfLibrariesAreKept) {
    const PathRef own = P(database);
    const auto find = [&](const char* name, std::string* text) {
        CompiledObject found;
        const MgErr err = OpenXMLFileAsHandle(LinkId(name, 1, (folder / name).c_str()), &own, &found);
        const AutoDSHandle<> owned(found.bytes);
        if (found.bytes) *text = BytesOf(found.bytes) + " " + std::to_string(found.containerModDate);
        return err;
    };
    std::string text;
    EXPECT_EQ(1580, find("a.qxlib", &text));
    Execute(database, "INSERT INTO containerInfo (rowid, path, modDate, fileSize) VALUES (3, 'b.llb', 99, 5)");
    Execute(database, "INSERT INTO XMLCache VALUES ('a.qxlib', 'ux64', 259, 77, 5, x'636F6465', " +
                          std::to_string(kRight) + ", 3, 0), ('b.qxlib', 'ux64', 259, 77, 5, x'00', 1, -1, 0)");
    EXPECT_EQ(0, find("a.qxlib", &text));
    EXPECT_EQ("code 99", text);
    EXPECT_EQ(7, find("b.qxlib", &text)) << "it is damaged";
}

// Unless a setting says otherwise, only as long as many are asked for.
TEST_F(VIObjCacheTest, NobodyWritesWhileItIsRead) {
    const std::string kept = folder / "VIObjCache/22.3.0r0", file = kept + "/objFileDB.vidb";
    std::filesystem::create_directories(kept);
    Put("[testRT]\n" + GetConfigTokenName(kDefaultDataDirSetting) + "=" + (folder / "") + "\n");
    ASSERT_EQ(0, InitDefaultPaths());
    std::string bytes;
    EXPECT_EQ(1580, Find("a.vi", &bytes, false));
    AddCode(file, 1, folder / "a.vi", "", "", kRight);
    const auto isWritten = [&] {
        sqlite3* other = nullptr;
        sqlite3_open(file.c_str(), &other);
        const int result = sqlite3_exec(other, "UPDATE viInfo SET modDate = 78", nullptr, nullptr, nullptr);
        sqlite3_close(other);
        return result == SQLITE_OK;
    };
    for (const int frequency : {1, 2}) {
        SetSetting("sourceOnlyTransactionFrequency", frequency);
        BeginCacheTransaction();
        BeginCacheTransaction();
        EXPECT_EQ(0, Find("a.vi", &bytes, false));
        EXPECT_FALSE(isWritten());
        EndCacheTransaction();
        EXPECT_EQ(frequency == 1, isWritten());
    }
    SetSetting("sourceOnlyTransactionFrequency", 1);
    CloseDBAt(P(file));
    EXPECT_TRUE(isWritten());
    ForgetDefaultPaths();
}

TEST_F(VIObjCacheTest, CodeFitsVIsInAnyFolderOfAnArchive) {
    const PathRef archive = P(folder.Write("a.zip", "bytes"));
    CompiledObject code;
    ASSERT_EQ(0, FGetFileModDate(AutoPath(archive), nullptr, &code.containerModDate, nullptr));
    code.containerSize = 5;
    for (const char* const vi : {"a.zip/a.vi", "a.zip/more/of it/a.vi"}) {
        uint32_t date = 0;
        EXPECT_TRUE(GetAndCheckSrcModDate(LinkId("a.vi", 1, (folder / vi).c_str()), code, &date)) << vi;
        EXPECT_EQ(code.containerModDate, date);
    }
}

TEST_F(VIObjCacheTest, ADamagedDatabaseIsMadeAnew) {
    folder.Write("objFileDB.vidb", std::string(5000, 'x'));
    std::string bytes;
    EXPECT_EQ(1580, Find("a.vi", &bytes));
    Execute(database, "SELECT * FROM viInfo");
}

TEST_F(VIObjCacheTest, VIsOfTheInstallationHaveTheirCodeThere) {
    const std::string version = "VIObjCache/22.3.0r0/", user = folder / "user/" + version,
                      installed = folder / "installed/" + version, before = folder / "user/VIObjCache/22.2.0r0/";
    for (const std::string& one : {user, installed, before}) {
        std::filesystem::create_directories(one);
        std::string bytes;
        const PathRef file = P(one + "objFileDB.vidb");
        CompiledObject none;
        EXPECT_EQ(1580, OpenVIObjAsHandle(LinkId("a.vi", 1, "/a.vi"), &file, &none));
    }
    std::ofstream(user + "qxDistPath.txt") << (folder / "installed") << "\n";
    AddCode(installed + "objFileDB.vidb", 1, "vi.lib/a.vi", "", "", kRight);
    AddCode(user + "objFileDB.vidb", 1, folder / "installed/b.vi", "", "", kRight);
    AddCode(before + "objFileDB.vidb", 1, folder / "older.vi", "", "", kRight);
    OpenResFile older;
    EXPECT_EQ(0, older.Add("QXSR", 0, std::string("\x22\x20\x80\0", 4)));
    folder.Write("older.vi", older.Image());
    CloseVIObjCache();
    Put("[testRT]\n" + GetConfigTokenName(kDefaultDataDirSetting) + "=" + (folder / "user") + "\n");
    ASSERT_EQ(0, InitDefaultPaths());
    std::string bytes;
    EXPECT_EQ(0, Find("installed/vi.lib/a.vi", &bytes, false));
    EXPECT_EQ(0, Find("installed/b.vi", &bytes, false)) << "the user has compiled it";
    EXPECT_EQ(1580, Find("installed/c.vi", &bytes, false));
    EXPECT_EQ(0, Find("older.vi", &bytes, false)) << "where the version has it that saved the VI";
    ForgetDefaultPaths();
}

}  // namespace
