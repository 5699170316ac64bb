/*
 * Checks the log of broken VIs and the explanations that users read, both drawn from the links
 * between VIs. The fixture turns logging on, makes VIs in memory with New and joins them with
 * Link, where a target that isn't found counts as missing. A test then either writes an entry and
 * finds it again among the files in /tmp by its call site, or compares the text of
 * ExplainWhyVINotRunnable while links and execution states change. The last test needs no VIs and
 * checks which missing dependency is remembered.
 */
#include "linker/BrokenVILog.h"

#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "../context/Contexts.h"
#include "AppTexts.h"
#include "ConfigFixture.h"
#include "linker/ExplainVI.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "mgcore/Settings.h"
#include "vi/VI.h"

namespace {

class BrokenVILogTest : public ConfigTest {
protected:
    BrokenVILogTest() { SetSetting("BrokenVI.DisableLogging", 0); }
    ~BrokenVILogTest() override {
        SetSetting("BrokenVI.DisableLogging", 1);
        // Another process may remove a file between listing and this loop. With an error code
        // nothing is thrown, which matters in a destructor, where an exception would end the
        // process.
        std::error_code none;  // what other processes write now stays
        const auto old = std::filesystem::file_time_type::clock::now() - std::chrono::minutes(30);
        for (const auto& file : Files())
            if (std::filesystem::last_write_time(file, none) < old) std::filesystem::remove(file, none);
    }
    static std::vector<std::filesystem::path> Files() {
        std::vector<std::filesystem::path> found;
        for (const auto& entry : std::filesystem::directory_iterator("/tmp"))
            if (entry.path().filename().string().find("_BrokenVILog_") != std::string::npos)
                found.push_back(entry.path());
        return found;
    }
    // The entry of a call site that no other test has.
    static std::string EntryOf(const std::string& site) {
        // Gives the text from the opening brace to the closing one, or an empty text if no file
        // has the site.
        for (const auto& file : Files()) {
            std::stringstream text;
            text << std::ifstream(file).rdbuf();
            const std::string all = text.str();
            const size_t place = all.find("callSite: \"" + site);
            if (place == all.npos) continue;
            EXPECT_TRUE(all.starts_with("HEADER: {\n\tAppName: "));
            // An entry's braces stand at the start of a line, so the nearest "\n{" before the site
            // and the next "\n}" after it are its bounds. This holds only as long as names cannot
            // contain such lines.
            const size_t begin = all.rfind("\n{", place);
            return all.substr(begin + 1, all.find("\n}", place) + 1 - begin);
        }
        return {};
    }
    // Makes a VI together with its link object, without which Link could not work. The caller owns
    // the result. The error starts as -1, so success has to be written.
    VirtualInstrument* New(const char* name) {
        VirtualInstrument* const vi = NewTestVI(name, context);
        MgErr err = -1;
        CreateVILinkObj(&err, *vi, kVILink, vi->Identity(), nullptr);
        EXPECT_EQ(0, err);
        return vi;
    }
    static void Link(VirtualInstrument& from, const LinkIdentity& to) {
        auto* const ref = new VIToVILinkRef(to, *from.linkObj, FourCC("VIVI"), TDImpPtr());
        ref->Load(nullptr);
        // Marks the failed search as done, so that the target counts as missing and not as still
        // unsought.
        if (!ref->GetRefee()) ref->SetFlags(kLinkRefLoadTried);
    }
    TestContext context;
};

TEST_F(BrokenVILogTest, AnEntryTellsWhatIsMissingAndWhoCalls) {
    // The links are: a calls gone.vi and b, b calls a, and top calls b. The VI none only lends its
    // identity to the missing one.
    const std::unique_ptr<VirtualInstrument> a(New("a.vi")), b(New("b.vi")), top(New("top.vi")), none(New("none.vi"));
    // The name begins with its length, 7 for "gone.vi".
    const LinkIdentity missing = none->Identity().WithQualifiedName(QualifiedName(ConstPStr("\7gone.vi")));
    Link(*a, missing);
    Link(*b, a->Identity());
    Link(*a, b->Identity());
    Link(*top, b->Identity());
    // The process id keeps entries of test runs at the same time apart, as they share /tmp.
    const std::string site = "test " + std::to_string(getpid());
    // The entry is a temporary that ends with this statement, so it is complete when EntryOf
    // reads.
    BrokenVILogEntry(a.get(), kVIBroken, site.c_str()).Add("extra", true).Add("ident", missing);
    const std::string text = EntryOf(site);
    EXPECT_TRUE(text.starts_with("{\n\tmode: \"VI_BROKEN\";\n\tcallSite: \"" + site + "\";\n\ttimestamp: \"20"))
        << text;
    // The comparison begins behind the timestamp, which differs from run to run.
    const size_t fields = text.find("\n\tvi: ");
    ASSERT_NE(text.npos, fields);
    // b is bad because it calls a, which lacks gone.vi. The call chain climbs from a to b and on
    // to top without following the circle back to a, while the callers are only the direct ones.
    EXPECT_EQ(
        "\n\tvi: { name: \"a.vi\"; path: \"\";}"
        "\n\tmissingRefees: [ { refType: \"VIVI\"; refIdent: { name: \"gone.vi\"; path: \"\";}; }\n\t\t];"
        "\n\tbadRefees: [ { type: \"QXIN\"; ident: { name: \"b.vi\"; path: \"\";}; }\n\t\t];"
        "\n\tcallchain: [ { name: \"b.vi\"; path: \"\";},\n\t\t\t\t{ name: \"top.vi\"; path: \"\";}\n\t\t];"
        "\n\tcallers: [ { name: \"b.vi\"; path: \"\";}\n\t\t];"
        "\n\textra: true;\n\tident: { name: \"gone.vi\"; path: \"\";}\n}",
        text.substr(fields));
    SetSetting("BrokenVI.DisableLogging", 1);
    BrokenVILogEntry(a.get(), kVIBroken, (site + "off").c_str());
    EXPECT_EQ("", EntryOf(site + "off"));
}

// The name holds a quote, line breaks, a brace and a backslash. Unescaped, its "\n}" would look
// like the end of the entry.
TEST_F(BrokenVILogTest, NamesCannotEndTheirEntry) {
    const std::unique_ptr<VirtualInstrument> vi(New("a\";\n}\r\\.vi"));
    EXPECT_EQ(R"({ name: "a\";\n}\r\\.vi"; path: "";})", BrokenVIText(vi.get()));
}

TEST_F(BrokenVILogTest, UsersReadWhyAVICannotRun) {
    const AppTexts texts;
    const std::unique_ptr<VirtualInstrument> a(New("a.vi")), b(New("b.vi"));
    const LinkIdentity missing = a->Identity().WithQualifiedName(QualifiedName(ConstPStr("\7gone.vi")));
    Link(*a, b->Identity());
    Link(*b, missing);
    Link(*b, a->Identity());
    // The question is about a, but the answer names b, whose link is the one that fails.
    EXPECT_EQ("The VI gone.vi, which b.vi calls, is missing.", ExplainWhyVINotRunnable(*a));
    // With b idle, a's own flag becomes the reason. b still refers to gone.vi, yet there is
    // nothing to explain for a VI that can run.
    b->SetExecState(kVIIsIdle);
    a->flags |= viNotReservable;
    EXPECT_EQ("a.vi calls a VI that cannot be called.", ExplainWhyVINotRunnable(*a));
    EXPECT_EQ("", ExplainWhyVINotRunnable(*b));
    // The flag on a is still set, so this also shows that a running callee is named before it.
    b->SetExecState(kVIRuns);
    EXPECT_EQ("b.vi, which a.vi calls, is running by itself.", ExplainWhyVINotRunnable(*a));
}

TEST_F(BrokenVILogTest, UsersReadWhichVIHasBeenRenamed) {
    const AppTexts texts;
    const std::unique_ptr<VirtualInstrument> a(New("a.vi")), renamed(New("new.vi"));
    Link(*a, a->Identity().WithQualifiedName(QualifiedName(ConstPStr("\7gone.vi"))));
    renamed->SetExecState(kVIIsIdle);
    // The link was made for gone.vi and now leads to new.vi; this difference of names is what the
    // explanation reports.
    EXPECT_EQ(0, a->linkObj->GetHeldLinkRefs().front()->Patch(renamed->linkObj));
    EXPECT_EQ("new.vi has another name than the VI that a.vi was made with.", ExplainWhyVINotRunnable(*a));
}

TEST_F(BrokenVILogTest, UsersReadWhichVIsMayNotCallThemselves) {
    const AppTexts texts;
    const std::unique_ptr<VirtualInstrument> a(New("a.vi")), b(New("b.vi"));
    Link(*a, b->Identity());
    Link(*b, a->Identity());
    const std::string text = " calls itself, or is called by what it calls, but can run only once at a time.";
    // Each VI in the circle gets its own line, beginning with the one asked about.
    EXPECT_EQ("a.vi" + text + "\nb.vi" + text, ExplainWhyVINotRunnable(*a));
}

// An unsure name stays until a sure one comes, and the first sure one stays for good: after a and
// b it is a, after c and d it is c.
TEST(MissingDependencyTest, TheFirstOneThatIsSureCounts) {
    // The name is shared by the whole process, so leftovers of other tests have to go first.
    ClearMissingDependencies();
    SetFirstMissingDependency("a", false);
    SetFirstMissingDependency("b", false);
    EXPECT_EQ("a", GetFirstMissingDependency());
    SetFirstMissingDependency("c", true);
    SetFirstMissingDependency("d", true);
    EXPECT_EQ("c", GetFirstMissingDependency());
    ClearMissingDependencies();
    EXPECT_EQ("", GetFirstMissingDependency());
}

}  // namespace
