/*
 * Checks which folder GetSystemDir gives for each kind, depending on HOME and TMP, and that it can
 * create one. The fixture saves both variables before a test changes them and puts them back
 * afterwards. One path is reused by all calls of a test, which shows when a call leaves it alone.
 */
#include "mgcore/SystemDirs.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <string>

#include "Texts.h"

namespace {

class SystemDirsTest : public testing::Test {
protected:
    ~SystemDirsTest() override {
        FDestroyPath(&m_path);
        m_home ? setenv("HOME", m_home->c_str(), 1) : unsetenv("HOME");
        m_tmp ? setenv("TMP", m_tmp->c_str(), 1) : unsetenv("TMP");
    }
    // Null for a variable that isn't set, so that the destructor can unset it again instead of
    // leaving it empty. The caller owns the string.
    static const std::string* Value(const char* name) { return getenv(name) ? new std::string(getenv(name)) : nullptr; }
    std::string Dir(int32_t kind, bool create = false) {
        EXPECT_EQ(0, GetSystemDir(kind, create, &m_path)) << kind;
        LongText text;
        EXPECT_EQ(0, FPathToDSString(m_path, text.Var()));
        return reinterpret_cast<const char*>((*text)->str);
    }
    Path m_path = nullptr;
    const std::unique_ptr<const std::string> m_home{Value("HOME")}, m_tmp{Value("TMP")};
};

TEST_F(SystemDirsTest, KnowsTheStandardFolders) {
    setenv("HOME", "/home/me", 1);
    unsetenv("TMP");
    // The cache folder comes last on purpose of the checks below: it is what m_path still holds
    // when a call changes nothing.
    const struct { int32_t kind; const char* folder; } cases[] = {
        {kHomeDir, "/home/me"}, {kDocumentsDir, "/home/me/Documents"}, {kTempDir, "/tmp"},
        {kLocalLibDir, "/usr/local/lib"}, {kCacheDir, "/var/cache"},
    };
    for (const auto& c : cases) EXPECT_EQ(c.folder, Dir(c.kind));
    EXPECT_EQ(1, GetSystemDir(14, false, &m_path));
    EXPECT_EQ(1, GetSystemDir(kHomeDir, false, nullptr));
    // Without a home the call still reports success but doesn't touch the path. An empty HOME
    // counts as none, and an empty TMP falls back to /tmp.
    unsetenv("HOME");
    EXPECT_EQ("/var/cache", Dir(kDesktopDir)) << "left alone";
    setenv("HOME", "", 1);
    setenv("TMP", "", 1);
    EXPECT_EQ("/var/cache", Dir(kDesktopDir));
    EXPECT_EQ("/tmp", Dir(kTempDir));
}

TEST_F(SystemDirsTest, CreatesAMissingFolder) {
    const std::string base = testing::TempDir() + "/dirs-" + std::to_string(getpid());
    setenv("HOME", base.c_str(), 1);
    // Nothing here makes base, so the call has to create both levels.
    Dir(kDesktopDir, true);
    struct stat info;
    EXPECT_EQ(0, stat((base + "/Desktop").c_str(), &info));
    // The inner folder first, since rmdir takes only empty ones.
    rmdir((base + "/Desktop").c_str());
    rmdir(base.c_str());
}

}  // namespace
