/*
 * Runs the reading of library files against small XML libraries written to a temporary folder.
 * Save writes a library, Item and Within supply its contents, and Read turns the targets found
 * into one line of text that the tests compare. The tests cover the options that narrow or deepen
 * the reading, libraries that contain each other, and the error codes for files that cannot be
 * used.
 */
#include "linker/LibraryTargets.h"

#include <gtest/gtest.h>

#include "TempFolder.h"
#include "linker/LinkIds.h"
#include "linker/LinkObj.h"
#include "linker/LoadState.h"
#include "linker/ProgramFileTypes.h"
#include "mgcore/PathTexts.h"

namespace {

class LibraryTargetsTest : public testing::Test {
protected:
    void Save(const std::string& name, const std::string& items) {
        folder.Write(
            name, "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"22308000\">\n" + items + "</Library>");
    }
    // The ".." steps from the library file itself to its folder, so "../a.vi" in A.qxlib is the
    // a.vi beside it.
    static std::string Item(const std::string& name, const std::string& type) {
        return "<Item Name=\"" + name + "\" Type=\"" + type + "\" URL=\"../" + name + "\"/>\n";
    }
    static std::string Within(const std::string& library) {
        const auto text = [&](const char* name, const std::string& value) {
            return std::string("<Property Name=\"ZD.Lib.") + name + "\" Type=\"Str\">" + value + "</Property>\n";
        };
        return text("ContainingLib", library) + text("ContainingLibPath", "../" + library);
    }
    LinkIdentity Id(const std::string& name) { return LinkId(name.c_str(), 1, (folder / name).c_str()); }
    // "file:kind>the places that it refers to", for each.
    std::string Read(const std::string& file, const ReadLinkInfoOptions& options, MgErr expected = 0) {
        LoadState load(Id(file));
        std::vector<LibraryTarget> targets;
        EXPECT_EQ(expected, ReadLinkInfo({Id(file)}, options, load, &targets));
        std::string all;
        for (const LibraryTarget& target : targets) {
            all += PathRef(target.identity.GetPath()).ElementName() + ":" + std::to_string(target.kind) + ">";
            // Places are indexes into the targets, counted from 0 and written without separators,
            // so the text is only clear for fewer than ten targets.
            for (const uint32_t place : target.references) all += std::to_string(place);
            all += " ";
        }
        // The load is still open here, so the reading itself must have let go of the libraries.
        EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty()) << "nothing stays in memory";
        return all;
    }
    const ProgramFileTypes extensions;
    TempFolder folder;
};

TEST_F(LibraryTargetsTest, ALibraryNamesItsFilesEachOnce) {
    Save("A.qxlib", Item("a.vi", "VI") + Item("B.qxlib", "Library") + Item("notes.txt", "Document") +
                        "<Item Name=\"Friends List\" Type=\"Friends List\">" + Item("a.vi", "Friended VI") +
                        Item("pal.vi", "Friended VI") + "</Item>");
    folder.Write("notes.txt", "");
    // The second a.vi, a friend, adds no target. The library at place 0 refers to places 1 to 4,
    // and pal.vi at 4 is known only as a friend, so skipping friends drops it.
    EXPECT_EQ("A.qxlib:6>1234 a.vi:2> B.qxlib:6> notes.txt:1> pal.vi:2> ", Read("A.qxlib", {}));
    ReadLinkInfoOptions options;
    options.skipsFriends = true;
    EXPECT_EQ("A.qxlib:6>123 a.vi:2> B.qxlib:6> notes.txt:1> ", Read("A.qxlib", options));
    options.onlyOfBundles = true;
    EXPECT_EQ("A.qxlib:6> ", Read("A.qxlib", options));
    options = {};
    options.onlyGiven = true;
    EXPECT_EQ("A.qxlib:6> ", Read("A.qxlib", options));
}

TEST_F(LibraryTargetsTest, WhatLiesInALibraryIsReadWhenSomebodyWantsIt) {
    Save("A.qxlib", Item("B.qxlib", "Library"));
    Save("B.qxlib", Within("A.qxlib") + Item("b.vi", "VI"));
    ReadLinkInfoOptions options;
    options.isDeep = true;
    // B refers to 0, the library that contains it, and to 2, its own b.vi. Without isDeep it would
    // be listed with no places.
    EXPECT_EQ("A.qxlib:6>1 B.qxlib:6>02 b.vi:2> ", Read("A.qxlib", options));
    options.comparesNames = true;
    EXPECT_EQ("A.qxlib:6>1 B.qxlib:6>02 b.vi:2> ", Read("A.qxlib", options));
}

TEST_F(LibraryTargetsTest, VariablesAreFoundInLibrariesThatLieInEachOther) {
    Save("A.qxlib", Item("B.qxlib", "Library"));
    // B lists A again, so the search has to end in a circle, and the variable sits one folder
    // deeper than the other items.
    Save("B.qxlib",
         Item("A.qxlib", "Library") + "<Item Name=\"inner\" Type=\"Folder\">" + Item("Gain", "Variable") + "</Item>");
    LoadState load(Id("A.qxlib"));
    SpecialItems found;
    EXPECT_EQ(0, LibraryHasSpecialItems(Id("A.qxlib"), load, &found));
    EXPECT_TRUE(found.hasVariables);
    EXPECT_FALSE(found.hasServers);
    EXPECT_EQ(1, LibraryHasSpecialItems(Id("a.vi"), load, &found));
}

TEST_F(LibraryTargetsTest, WhatCannotBeReadIsAnError) {
    Save("A.qxlib", Item("B.qxlib", "Library"));
    folder.Write("a.vi", "");
    folder.Write("notes.txt", "");
    ReadLinkInfoOptions options;
    options.isDeep = true;
    Read("A.qxlib", options, 7);
    // B exists now but names another library as its container, which gives the same error as a
    // missing B.
    Save("B.qxlib", Within("Other.qxlib"));
    Read("A.qxlib", options, 7);
    {
        LoadState load(Id("A.qxlib"));
        std::vector<LibraryTarget> targets;
        std::string whyNot;
        EXPECT_EQ(7, ReadLinkInfo({Id("A.qxlib")}, options, load, &targets, &whyNot));
        EXPECT_NE(std::string::npos, whyNot.find("B.qxlib")) << whyNot;
    }
    Read("none.qxlib", {}, 7);
    Read("a.vi", {}, 42);
    Read("notes.txt", {}, 1059);
}

}  // namespace
