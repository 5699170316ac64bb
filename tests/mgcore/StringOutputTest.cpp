/*
 * Checks printing into files, into two outputs at once and from within a print. Each test of the
 * fixture gets a folder of its own, and TempFileLoc both names a file and reads it back. Printf
 * returns a running number that also counts prints which reach no file, while a nested print gets
 * 0.
 */
#include "mgcore/StringOutput.h"

#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>

#include "mgcore/FileLoc.h"

namespace {

class TempFileLoc final : public FileLoc {
public:
    explicit TempFileLoc(std::string path) : m_path(std::move(path)) {}
    // A file output can outlive the location it was given, as one made from a temporary does, so
    // it needs a copy of its own.
    FileLoc* Clone() const override { return new TempFileLoc(m_path); }
    const char* GetPath() const override { return m_path.c_str(); }
    // A file that doesn't exist reads as "", which the first round of the truncate and append test
    // relies on.
    std::string Text() const {
        std::ostringstream text;
        text << std::ifstream(m_path).rdbuf();
        return text.str();
    }

private:
    std::string m_path;
};

class StringOutputTest : public testing::Test {
protected:
    static std::string NewFolder() {
        std::string name = testing::TempDir() + "/output-XXXXXX";
        // mkdtemp writes the unique letters into name itself.
        return mkdtemp(name.data()) ? name : "";
    }
    ~StringOutputTest() override {
        // The files go first, as rmdir removes only an empty folder.
        for (const TempFileLoc& file : {m_one, m_two}) unlink(file.GetPath());
        rmdir(m_folder.c_str());
    }
    // Must stay before the two files, whose paths are built from it.
    const std::string m_folder = NewFolder();
    const TempFileLoc m_one{m_folder + "/1"}, m_two{m_folder + "/2"};
};

TEST_F(StringOutputTest, AForkPrintsTheSameIntoBothFiles) {
    StringOutputFork fork(StringOutputFile::New(m_one), StringOutputFile::New(m_two), true);
    EXPECT_EQ(1u, fork.Printf("dropped: not open\n"));
    fork.Open(StringOutput::kTruncate);
    EXPECT_EQ(2u, fork.Printf("%s %d %.1f\n", "text", 42, 1.5));
    // The files are read while the fork still has them open, so the buffered text has to be
    // written out first.
    fork.Flush();
    EXPECT_EQ("text 42 1.5\n", m_one.Text());
    EXPECT_EQ("text 42 1.5\n", m_two.Text());

    // fork is a local object, so half must not own it. The number 3 continues the count of fork,
    // and the missing second output does no harm.
    StringOutputFork half(&fork, nullptr, false);
    EXPECT_EQ(3u, half.Printf(""));
}

TEST_F(StringOutputTest, AFileIsEmptiedOrContinued) {
    for (int32_t mode : {StringOutput::kTruncate, StringOutput::kAppend, StringOutput::kTruncate}) {
        const std::string before = m_one.Text();
        StringOutput* file = StringOutputFile::New(m_one);
        file->Open(mode);
        // The text would be 2999 blanks and the "x", but one print is cut to 2047 characters, so
        // only blanks arrive. The file holds 2047, then 4094, then again 2047.
        file->Printf("%3000s", "x");
        // There is no Flush here: deleting the output has to write what is left.
        delete file;
        EXPECT_EQ((mode ? before : "") + std::string(2047, ' '), m_one.Text());
    }
    StringOutput* lost = StringOutputFile::New(TempFileLoc(m_folder + "/no/such"));
    lost->Open(StringOutput::kTruncate);
    EXPECT_EQ(1u, lost->Printf("x"));
    delete lost;
}

TEST(StringOutputBaseTest, DropsPrintsFromWithinAPrint) {
    struct Nested final : StringOutputBase {
        int prints = 0;
        uint64_t inner = 99;
        void Open(int32_t) override {}
        void VPrintData(const char*, va_list) override {
            prints++;
            // Without the guard in Printf this would call itself without end; inner starts at 99
            // to show that 0 was really returned.
            inner = Printf("again");
        }
    } output;
    EXPECT_EQ(1u, output.Printf("x"));
    EXPECT_EQ(0u, output.inner);
    EXPECT_EQ(1, output.prints);
}

}  // namespace
