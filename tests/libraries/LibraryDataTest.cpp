/*
 * Writes small library files as XML, loads them and checks how their items and values behave
 * towards programs in memory. The loaded libraries and link objects are shared by the whole
 * process, so tests look them up with ListLinkObjs and have to leave none behind. A library stays
 * in memory as long as a program uses one of its values; programs therefore go first, and
 * CloseUnusedLibraries removes the library after them. URLs in the files are relative to the
 * library file itself, so \"../a.vi\" is a neighbour of L.qxlib.
 */
#include "libraries/LibraryData.h"

#include <filesystem>

#include "TempFolder.h"
#include "execsys/LoadedVI.h"
#include "libraries/LibraryClash.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/SavedLinks.h"
#include "linker/VILinkObj.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Variant.h"
#include "saveload/SavedVI.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/Values.h"
#include "wuq_shared/TextEncoding.h"

namespace {

class LibraryDataTest : public testing::Test {
protected:
    // By now the locals of the test are gone, and with them the programs that held on to a
    // library. The folder with the files still exists.
    void TearDown() override { CloseUnusedLibraries(); }

    // A library with a value, as a variant within another one.
    void WriteLibrary(int32_t number) const {
        const QxVariant inner, outer;
        EXPECT_EQ(0, const_cast<QxVariant&>(inner).SetContents(&number, GetInt32TDR()));
        // The contents of a variant of variants are a pointer to the inner one, so SetContents
        // gets the address of that pointer.
        const QxVariant* const held = &inner;
        EXPECT_EQ(0, const_cast<QxVariant&>(outer).SetContents(&held, GetVariantTDR()));
        AutoDSHandle<LStrHandle> flat;
        // The file holds the value as text: the outer variant is flattened to bytes, these are
        // made printable, and the result is escaped to stand between two tags.
        EXPECT_EQ(0, QxVariantFlattenExp(&outer, flat.Var(), kRunningVersion));
        const std::string bytes = LStrHandleToStdString(flat.Get());
        const zd::pemso::NarrowString text =
            zd::pemso::BytesToPrintable({bytes.data(), static_cast<uint32_t>(bytes.size())});
        std::string escaped;
        AppendEscaped(&escaped, std::string(text.begin(), text.end()), kContentEscapes);
        folder.Write("L.qxlib",
                     "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"22308000\">"
                     "<Item Name=\"limits\" Type=\"Folder\"><Item Name=\"limit\" Type=\"LibraryData\">"
                     "<Property Name=\"ZD.LibData.ItemData\" Type=\"Bin\">" +
                         escaped +
                         "</Property></Item></Item><Item Name=\"a.vi\" Type=\"VI\" URL=\"../a.vi\"/>"
                         "<Item Name=\"Document.txt\" Type=\"Document\" URL=\"../Document.txt\"/></Library>");
    }
    LinkIdentity Id(const std::string& name, const std::string& file) const {
        return LinkId(name.c_str(), 1, (folder / file).c_str());
    }
    // A program that was compiled with a value of the library.
    const VIToLibraryDataLinkRef* Read(LinkObj& program, const char* name, int32_t compiledWith) const {
        // The link is put together as a saved program would hold it: the basic part, the name of
        // the item, the value compiled in, and one byte. The fields have no tags, so their order
        // must be the one in which UnflattenLinkRefs reads them.
        SavedLinks links(1);
        links.AddBasic("V2LD", name, 0, (folder / "L.qxlib").c_str());
        links.writer.WriteLStrString("limit");
        QxVariant value;
        EXPECT_EQ(0, value.SetContents(&compiledWith, GetInt32TDR()));
        const QxVariant* const held = &value;
        links.writer.WriteData(GetVariantTDR(), &held, 1);
        links.writer.WriteUInt8(1);
        LoadState load(program.GetIdentity(), kLoadSearchesNot);
        EXPECT_EQ(0,
                  links.ReadWith([&](QXDataReader& reader) { return UnflattenLinkRefs(program, reader, {}, &load); }));
        // The link just read is the last one held. Without any the result is null, which the first
        // caller checks.
        const auto* const ref = program.GetHeldLinkRefs().empty() ? nullptr : program.GetHeldLinkRefs().back();
        return static_cast<const VIToLibraryDataLinkRef*>(ref);
    }

    const StartTypes types;
    TempFolder folder;
};

struct Program {
    explicit Program(const LinkIdentity& identity)
        : loaded(nullptr, {}, {}, {}, identity.GetQualifiedName().Last().c_str()) {
        MgErr err;
        object = CreateVILinkObj(&err, loaded.vi, kVILink, identity, nullptr);
        EXPECT_EQ(0, err);
    }
    // The link objects refer to the VI, so they are removed here, before loaded is destroyed as a
    // member.
    ~Program() { RemoveLinkObjsOf(loaded.vi); }
    LoadedVI loaded;
    VILinkObj* object;
};
// A program whose code has been released has to be compiled before it can run again, so this flag
// is how the tests see that a value has changed.
bool NeedsCompile(const Program& program) {
    return bool(program.loaded.vi.flags & viCodeReleased);
}

TEST_F(LibraryDataTest, ProgramsFindTheValuesThatTheyWereCompiledWith) {
    WriteLibrary(5);
    {
        // The block ends the lives of the programs before the last CloseUnusedLibraries, which
        // would otherwise keep the library.
        const Program same(Id("same.vi", "same.vi")), other(Id("other.vi", "other.vi")), lost(Id("lost.vi", "lost.vi"));
        const VIToLibraryDataLinkRef* const ref = Read(*same.object, "L.qxlib:limit", 5);
        ASSERT_TRUE(ref && ref->GetRefee()) << "it brings the library along";
        EXPECT_FALSE(NeedsCompile(same));
        const QxVariant* const value = static_cast<const LibraryDataLinkObj*>(ref->GetRefee())->GetItemData();
        int32_t number = 0;
        ASSERT_TRUE(value);
        EXPECT_EQ(0, value->GetContents(&number, GetInt32TDR()));
        EXPECT_EQ(5, number);
        // The link is found although the values differ, 6 in the program and 5 in the library.
        // Only the code is given up. A name that isn't in the library, as in the next case, costs
        // both the link and the code.
        EXPECT_TRUE(Read(*other.object, "L.qxlib:limit", 6)->GetRefee());
        EXPECT_TRUE(NeedsCompile(other)) << "its code has the former value";
        EXPECT_FALSE(Read(*lost.object, "L.qxlib:none", 5)->GetRefee());
        EXPECT_TRUE(NeedsCompile(lost));

        CloseUnusedLibraries();
        ASSERT_EQ(1u, ListLinkObjs(kLibraryLink).size()) << "somebody uses a value";
        auto& library = static_cast<QXLibrary&>(*ListLinkObjs(kLibraryLink)[0]);
        // The link of the program follows the new name without being read again, and its code
        // stays valid because the value is still 5.
        EXPECT_EQ(0, library.RenameTo(Id("New.qxlib", "L.qxlib")));
        EXPECT_EQ("New.qxlib:limit", ref->GetIdentity().GetDisplayString());
        EXPECT_TRUE(ref->GetRefee() && !NeedsCompile(same));
    }
    CloseUnusedLibraries();
    EXPECT_TRUE(ListLinkObjs(kLibraryLink).empty());
    EXPECT_TRUE(ListLinkObjs(kLibraryDataLink).empty());
}

TEST_F(LibraryDataTest, NothingComesIntoALibraryUnderANameThatIsTaken) {
    EXPECT_EQ(0, GetResourceManagerService()->Acquire());
    WriteLibrary(5);
    folder.Write("Inner.qxlib",
                 "<Library QXVersion=\"22308000\"><Item Name=\"b.vi\" Type=\"VI\" URL=\"../b.vi\"/></Library>");
    const LinkIdentity identity = Id("L.qxlib", "L.qxlib");
    LoadState load(identity, kLoadSearchesNot);
    MgErr err;
    QXLibrary* const library = LoadQXLibraryFile(&err, identity, load);
    ASSERT_TRUE(library);
    // These are in memory during all the cases. The program inner has the name that b.vi would get
    // through Inner.qxlib, but another file, so bringing in that library clashes although its own
    // name is free.
    const Program known(Id("L.qxlib:c.vi", "c.vi")), inner(Id("L.qxlib:Inner.qxlib:b.vi", "elsewhere/b.vi")),
        alone(Id("e.vi", "e.vi"));
    std::filesystem::create_directory(folder / "other");
    // This file exists while nowhere/e.vi does not, which is why the first clashes with the e.vi
    // in memory and the second doesn't.
    SaveVI<LoadedVI::Run>(folder, "other/e.vi", 1);
    // The last part of a name is what counts within the library, so Else.qxlib:c.vi clashes with
    // c.vi as well. A library can't be brought into itself either.
    const struct {
        const char *name, *file;
        uint32_t type;
        bool clashes;
    } cases[] = {
        {"a.vi", "other/a.vi", kAnyVILink, true},  // the library waits for another file
        {"a.vi", "a.vi", kAnyVILink, false},       // for that one
        {"c.vi", "other/c.vi", kAnyVILink, true},  // another one is in memory
        {"Else.qxlib:c.vi", "other/c.vi", kAnyVILink, true},
        {"d.vi", "d.vi", kAnyVILink, false},
        {"e.vi", "e.vi", kAnyVILink, false},
        {"e.vi", "other/e.vi", kAnyVILink, true},     // which can't come into memory first
        {"e.vi", "nowhere/e.vi", kAnyVILink, false},  // nor does this one
        {"L.qxlib", "L.qxlib", kLibraryLink, true},
        {"Inner.qxlib", "Inner.qxlib", kLibraryLink, true},  // its member b.vi
    };
    for (const auto& c : cases)
        EXPECT_EQ(c.clashes, WouldClashIn(*library, Id(c.name, c.file), c.type)) << c.name << " in " << c.file;
    // To look at the members of Inner.qxlib it has to be loaded; the one library left is L.qxlib.
    EXPECT_EQ(1u, ListLinkObjs(kLibraryLink).size()) << "what was only asked about is gone";
    GetResourceManagerService()->Release();
}

TEST_F(LibraryDataTest, StatechartsAreLibrariesThatLeaveTheirVIsAlone) {
    // A file that can't be loaded tells the two kinds apart: LoadTarget fails for the plain
    // library, which tries it, and returns 0 for the statechart, which leaves it alone.
    folder.Write("a.vi", "damaged");
    for (const char* const kind : {"Library", "QXStatechart"}) {
        const bool isChart = kind[0] == 'Q';
        const std::string type = isChart ? "QXStatechartVIItem" : "VI";
        folder.Write("S.qxlib", std::string("<") + kind + " QXVersion=\"22308000\"><Item Name=\"a.vi\" Type=\"" + type +
                                    "\" URL=\"../a.vi\"/></" + kind + ">");
        const LinkIdentity identity = Id("S.qxlib", "S.qxlib");
        LoadState load(identity, kLoadSearchesNot | kLoadQuietly | kLoadFailsSilently);
        MgErr err;
        QXLibrary* const library = LoadQXLibraryFile(&err, identity, load);
        ASSERT_TRUE(library) << kind;
        EXPECT_EQ(isChart ? FourCC("QXSC") : kLibraryLink, library->GetType());
        EXPECT_TRUE(library->IsKindOf(kLibraryLink));
        ASSERT_EQ(1u, library->root.GetChildren().size());
        EXPECT_EQ(isChart, !library->root.GetChildren()[0]->member->LoadTarget(load)) << kind;
        // Both passes use the name S.qxlib, so the first library must be gone before the second is
        // loaded.
        CloseUnusedLibraries();
    }
}

TEST_F(LibraryDataTest, PropertiesOfALibraryHaveIdentifiersOfTheirOwn) {
    // The text starts with the quote that closes the Name attribute, so the name itself is put
    // directly before it.
    const std::string folderOf = "\" Type=\"Property Folder\">", end = "</Item>";
    const auto named = [](const std::string& text) {
        return "<Property Name=\"ZD.LibItem.Prop.Identifier\" Type=\"Str\">" + text + "</Property>";
    };
    const std::string longest(255, 'x');
    folder.Write("L.qxlib", "<Library QXVersion=\"22308000\"><Item Name=\"Speed" + folderOf + end + "<Item Name=\"A" +
                                folderOf + named("Speed") + end + "<Item Name=\"B" + folderOf + named(longest) + end +
                                "<Item Name=\"C" + folderOf + named(longest) + end + "</Library>");
    const LinkIdentity identity = Id("L.qxlib", "L.qxlib");
    LoadState load(identity, kLoadSearchesNot);
    MgErr err;
    const QXLibrary* const library = LoadQXLibraryFile(&err, identity, load);
    ASSERT_TRUE(library);
    std::vector<std::string> all;
    for (const auto& item : library->root.GetChildren()) all.push_back(item->GetIdentifier());
    // Speed has no identifier of its own and takes its name; A asks for the same and gets \"Speed
    // 1\". An identifier is kept to 255 characters, so the second long one is cut to 253 before
    // the two characters \" 1\" are added.
    EXPECT_EQ((std::vector<std::string>{"Speed", "Speed 1", longest, longest.substr(0, 253) + " 1"}), all);
}

}  // namespace
