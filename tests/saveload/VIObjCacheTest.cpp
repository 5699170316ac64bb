#include "saveload/VIObjCache.h"

#include <gtest/gtest.h>
#include <sqlite3.h>
#include <zlib.h>

#include "TempFolder.h"
#include "TestApp.h"
#include "linker/LinkIds.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResFiles.h"

namespace {

class VIObjCacheTest : public testing::Test {
protected:
    ~VIObjCacheTest() override { CloseVIObjCache(); }
    MgErr Find(const char* name, std::string* bytes) {
        const PathRef database = P(folder / "objFileDB.vidb");
        CompiledObject found;
        const MgErr err = OpenVIObjAsHandle(LinkId(name, 1, (folder / name).c_str()), &database, &found);
        const AutoDSHandle<> owned(found.bytes);
        if (found.bytes) *bytes = BytesOf(found.bytes) + " " + std::to_string(found.modDate);
        return err;
    }
    void Execute(const std::string& statement) {
        sqlite3* database = nullptr;
        EXPECT_EQ(SQLITE_OK, sqlite3_open((folder / "objFileDB.vidb").c_str(), &database));
        EXPECT_EQ(SQLITE_OK, sqlite3_exec(database, statement.c_str(), nullptr, nullptr, nullptr)) << statement;
        sqlite3_close(database);
    }
    TestApp app;
    TempFolder folder;
};

TEST_F(VIObjCacheTest, CodeIsFoundByTheVIAndItsSymbols) {
    std::string bytes;
    EXPECT_EQ(1580, Find("a.vi", &bytes)) << "and the database is there now";
    const auto add = [&](int row, const char* path, const char* symbols, const char* values, uint32_t checksum) {
        const std::string number = std::to_string(row);
        Execute("INSERT INTO viInfo (rowid, path, ccSymbols, modDate, fileSize) VALUES (" + number + ", '" + path +
                "', '" + symbols + "', 77, 5)");
        Execute("INSERT INTO objCache VALUES (" + number + ", 'ux64', 259, '" + values + "', x'636F6465', " +
                std::to_string(checksum) + ", -1, 0)");
    };
    const auto right = static_cast<uint32_t>(crc32(0, reinterpret_cast<const Bytef*>("code"), 4));
    add(1, "a.vi", "", "", right);
    add(2, "it''s \"b\".vi", "DEBUG,SITE", ",,", right);
    add(3, "c.vi", "", "", right + 1);
    EXPECT_EQ(0, Find("a.vi", &bytes));
    EXPECT_EQ("code 77", bytes);
    bytes.clear();
    EXPECT_EQ(0, Find("it's \"b\".vi", &bytes));
    EXPECT_EQ("code 77", bytes);
    EXPECT_EQ(7, Find("c.vi", &bytes)) << "it is damaged";
    EXPECT_EQ(1580, Find("d.vi", &bytes));
}

TEST_F(VIObjCacheTest, ADamagedDatabaseIsMadeAnew) {
    folder.Write("objFileDB.vidb", std::string(5000, 'x'));
    std::string bytes;
    EXPECT_EQ(1580, Find("a.vi", &bytes));
    Execute("SELECT * FROM viInfo");
}

}  // namespace
