/*
 * Writes trace lines to a log file, renames that file and later empties it, and checks that the
 * next lines go to a file of the configured name, without zero bytes where the old contents were.
 */
#include "protocols/TSLog.h"

#include <algorithm>
#include <filesystem>

#include "TempFolder.h"
#include "mgcore/PathTexts.h"

namespace {

size_t CountLines(const TempFolder& folder, const char* file) {
    const std::string text = folder.Read(file);
    // Here a traced line adds two newlines, so four of them count as two lines.
    return static_cast<size_t>(std::count(text.begin(), text.end(), '\n')) / 2;
}
void Write() {
    TSTraceLine(TSLogLevel::kServerImportant, "a", "%d", 1);
}

TEST(TSLogTest, ItGoesOnWhenItsFileIsMovedOrEmptied) {
    const TempFolder folder;
    ASSERT_EQ(0, SetTSLogPath(P(folder / "log"), ""));
    ASSERT_EQ(0, SwitchTSLogFile(true, ""));
    Write();
    std::filesystem::rename(folder / "log", folder / "log.1");
    Write();
    Write();
    EXPECT_EQ(2u, CountLines(folder, "log.1"));
    EXPECT_EQ(2u, CountLines(folder, "log"));
    std::filesystem::resize_file(folder / "log", 0);
    Write();
    EXPECT_EQ(1u, CountLines(folder, "log"));
    EXPECT_EQ(folder.Read("log").npos, folder.Read("log").find('\0'));
    EXPECT_EQ(0, SwitchTSLogFile(false, ""));
}

}  // namespace
