/*
 * Times the search for the compiled code of a VI in an SQLite database. A first search makes the
 * database, which is then closed and filled by hand with one VI and its code; the same search has
 * to succeed once before it is measured. The comparison steps through two prepared selects on the
 * same tables, without the work that the cache adds.
 */
#include "saveload/VIObjCache.h"

#include <sqlite3.h>
#include <zlib.h>

#include <memory>

#include "Bench.h"
#include "TempFolder.h"
#include "appcore/QXMGAppInterface.h"
#include "linker/LinkIdentity.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ServiceRegistry.h"

BENCH(CompiledObject, "100 KB of compiled code out of the user's database, against the two selects alone") {
    MGSetApp(GetQXMGAppInterface());
    Keep(GetPathManagerService()->Acquire());
    const auto folder = std::make_shared<TempFolder>();
    const PathRef file(*folder / "objFileDB.vidb", PathRefFormatUnix());
    const LinkIdentity vi = LinkIdentity::InitFromPath(AutoPath(PathRef(*folder / "a.vi", PathRefFormatUnix())), 1);
    // Disposes of the code and returns just the error, so that repeated searches don't gather
    // memory.
    const auto find = [=] {
        CompiledObject found;
        const MgErr err = OpenVIObjAsHandle(vi, &file, &found);
        DSDisposeHandle(found.bytes);
        return err;
    };
    find();  // makes the database
    // Lets go of the database before the connection below writes to it.
    CloseVIObjCache();
    sqlite3* database = nullptr;
    sqlite3_open((*folder / "objFileDB.vidb").c_str(), &database);
    std::string code(100000, '\0');
    // Gives bytes that vary: for i = 100 it is 10000 >> 7 = 78, and the cast keeps the low 8 bits
    // of larger results.
    for (size_t i = 0; i < code.size(); i++) code[i] = static_cast<char>(i * i >> 7);
    sqlite3_exec(database,
                 "INSERT INTO viInfo (rowid, path, ccSymbols, modDate, fileSize) VALUES (1, 'a.vi', '', 7, 5)", nullptr,
                 nullptr, nullptr);
    sqlite3_stmt* insert = nullptr;
    // The leading 1 refers to the rowid of the VI inserted above; without that match the code
    // would belong to no VI.
    sqlite3_prepare_v2(database, "INSERT INTO objCache VALUES (1, 'ux64', 259, '', ?, ?, -1, 0)", -1, &insert, nullptr);
    // SQLITE_STATIC means that SQLite doesn't copy the bytes, so they must stay unchanged until
    // the statement is finalized.
    sqlite3_bind_blob(insert, 1, code.data(), static_cast<int>(code.size()), SQLITE_STATIC);
    sqlite3_bind_int64(insert, 2,
                       static_cast<int64_t>(crc32(0, reinterpret_cast<const Bytef*>(code.data()), uInt(code.size()))));
    sqlite3_step(insert);
    sqlite3_finalize(insert);
    if (find()) return;  // prints no result rather than a wrong one
    bench.Ours([=] { Keep(find()); });

    sqlite3_stmt *info = nullptr, *object = nullptr;
    sqlite3_prepare_v2(database, "SELECT rowid, ccSymbols, modDate, fileSize FROM viInfo WHERE path = 'a.vi'", -1,
                       &info, nullptr);
    sqlite3_prepare_v2(database, "SELECT * FROM objCache WHERE viIndex = 1", -1, &object, nullptr);
    bench.Against("SQLite", [=] {
        for (sqlite3_stmt* const select : {info, object}) {
            while (sqlite3_step(select) == SQLITE_ROW)
                for (int column = 0; column < sqlite3_column_count(select); column++)
                    Keep(sqlite3_column_blob(select, column));
            // Lets the statement run again from its first row in the next round.
            sqlite3_reset(select);
        }
    });
}
