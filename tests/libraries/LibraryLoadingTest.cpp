#include "libraries/LibraryLoading.h"

#include "DebugCapture.h"
#include "FuzzTexts.h"
#include "TempFolder.h"
#include "archives/ProgramZip.h"
#include "data/StartWaveforms.h"
#include "execsys/LoadedVI.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/QXLibrary.h"
#include "linker/CloseOperation.h"
#include "linker/LinkIds.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "server/References.h"
#include "tdcore/Values.h"
#include "vi/BadVI.h"
#include "vi/VIDependencies.h"

namespace {

class LibraryLoadingTest : public testing::Test {
protected:
    void TearDown() override { CloseUnusedLibraries(); }

    static std::string Lib(const std::string& items, const std::string& version = "22308000") {
        return "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"" + version + "\">\n" + items +
               "</Library>";
    }
    static std::string VI(const std::string& name, int scope = 0) {
        const std::string says =
            "<Property Name=\"ZD.LibItem.Scope\" Type=\"Int\">" + std::to_string(scope) + "</Property>";
        return "<Item Name=\"" + name + "\" Type=\"VI\" URL=\"../" + name + "\">" + (scope ? says : "") + "</Item>\n";
    }
    static std::string Text(const std::string& name, const std::string& value) {
        return "<Property Name=\"" + name + "\" Type=\"Str\">" + value + "</Property>\n";
    }
    LinkIdentity Id(const std::string& name, const std::string& file) const {
        return LinkId(name.c_str(), 1, (folder / file).c_str());
    }
    QXLibrary* Load(const std::string& name, const std::string& file, MgErr expected = 0) {
        const LinkIdentity identity = Id(name, file);
        LoadState load(identity, kLoadSearchesNot);
        MgErr err;
        QXLibrary* const library = LoadQXLibraryFile(&err, identity, load);
        EXPECT_EQ(expected, err);
        EXPECT_EQ(!expected, library != nullptr);
        return library;
    }

    TempFolder folder;
};

// A VI of a library, or of none, as after loading.
struct Member {
    Member(const LinkIdentity& identity, const LinkIdentity& library)
        : program(nullptr, {}, {}, {}, identity.GetQualifiedName().Last().c_str()) {
        program.vi.SetExecState(kVIIsIdle);
        MgErr err;
        object = CreateVILinkObj(&err, program.vi, kVILink, identity, nullptr);
        EXPECT_EQ(0, err);
        if (!library.IsNull()) (new MemberToLibraryRef(library, *object, kVIToLibrary))->Load(nullptr);
    }
    ~Member() { RemoveLinkObjsOf(program.vi); }
    bool IsBad() const { return IsVIBad(program.vi, kOwnBadReasons); }
    LoadedVI program;
    VILinkObj* object;
};

TEST_F(LibraryLoadingTest, ALibraryKnowsItsMembersAndWhoMayUseThem) {
    const StartTypes types;
    folder.Write("L.qxlib", Lib(Text("ZD.Lib.Version", "2.5.0.7") + Text("ZD.Lib.Icon", "picture") +
                                Text("ZD.Lib.HelpPath", "../help/L.html") + VI("open.vi") + VI("kept.vi", 2) +
                                "<Item Name=\"inner\" Type=\"Folder\">" +
                                "<Property Name=\"ZD.LibItem.Scope\" Type=\"Int\">4</Property>" + VI("deep.vi", 1) +
                                "</Item><Item Name=\"Friends List\" Type=\"Friends List\">" +
                                "<Item Name=\"pal.vi\" Type=\"Friended VI\" URL=\"../pal.vi\"/></Item>"));
    QXLibrary* const library = Load("L.qxlib", "L.qxlib");
    ASSERT_TRUE(library);
    EXPECT_EQ(2, library->version[0]);
    EXPECT_EQ(7, library->version[3]);
    EXPECT_EQ(folder / "help/L.html", library->helpPath.ToString(PathRefFormatUnix()));
    ASSERT_TRUE(library->root.GetProperties().contains("ZD.Lib.Icon")) << "what loading doesn't use is kept";
    EXPECT_EQ("picture", library->root.GetProperties().find("ZD.Lib.Icon")->second.GetText());
    ASSERT_EQ(3u, library->root.GetChildren().size());
    EXPECT_TRUE(library->root.GetChildren()[0]->IsFolder()) << "folders come first";

    const LinkIdentity owner = library->GetIdentity();
    const Member open(Id("L.qxlib:open.vi", "open.vi"), owner), kept(Id("L.qxlib:kept.vi", "kept.vi"), owner),
        deep(Id("L.qxlib:deep.vi", "deep.vi"), owner), unlisted(Id("L.qxlib:new.vi", "new.vi"), owner);
    const Member pal(Id("pal.vi", "pal.vi"), {}), stranger(Id("stranger.vi", "stranger.vi"), {});
    EXPECT_FALSE(open.IsBad());
    EXPECT_TRUE(unlisted.IsBad()) << "its library doesn't list it";
    EXPECT_EQ(7, FindLibraryError(unlisted.program.vi));
    const struct {
        const Member &accessor, &used;
        bool mayUse;
    } cases[] = {{stranger, open, true},  {stranger, kept, false}, {open, kept, true},
                 {stranger, deep, false}, {pal, deep, true},       {pal, kept, false}};
    for (const auto& c : cases)
        EXPECT_EQ(!c.mayUse, IsVIAccessDenied(&c.accessor.program.vi, c.used.program.vi))
            << c.accessor.object->GetIdentity().GetName() << " " << c.used.object->GetIdentity().GetName();
}

TEST_F(LibraryLoadingTest, AMemberIsMadeOfTheOthersToo) {
    const StartTypes types;
    folder.Write("L.qxlib", Lib(VI("a.vi") + VI("b.vi") + "<Item Name=\"Friends List\" Type=\"Friends List\">" +
                                "<Item Name=\"pal.vi\" Type=\"Friended VI\" URL=\"../pal.vi\"/></Item>"));
    QXLibrary* const library = Load("L.qxlib", "L.qxlib");
    ASSERT_TRUE(library);
    const LinkIdentity owner = library->GetIdentity();
    const Member a(Id("L.qxlib:a.vi", "a.vi"), owner), b(Id("L.qxlib:b.vi", "b.vi"), owner);
    const Member pal(Id("pal.vi", "pal.vi"), {});
    for (const bool others : {false, true}) {
        std::set<LinkIdentity> found;
        EXPECT_EQ(0, GetVIDependencies(*a.object, {.standard = true, .others = others}, &found, nullptr));
        EXPECT_EQ(others ? std::set{b.object->GetIdentity()} : std::set<LinkIdentity>(), found);
    }
}

TEST_F(LibraryLoadingTest, WhatIsNoFileMayHaveTheSameNameInTwoFolders) {
    std::string items;
    for (const char* const type : {"Hyperlink", "Help Item", "IO Server", "LibraryData"})
        for (const char* const place : {"a", "b"})
            items += std::string("<Item Name=\"") + type + place + "\" Type=\"Folder\"><Item Name=\"x\" Type=\"" +
                     type + "\"/></Item>\n";
    folder.Write("L.qxlib", Lib(items));
    QXLibrary* const library = Load("L.qxlib", "L.qxlib");
    ASSERT_TRUE(library);
    for (const auto& place : library->root.GetChildren()) EXPECT_FALSE(place->GetChildren()[0]->IsFile());
}

TEST_F(LibraryLoadingTest, DocumentsOfSeveralFoldersMayShareAName) {
    const StartTypes types;
    const auto document = [](const std::string& place) {
        return "<Item Name=\"readme.txt\" Type=\"Document\" URL=\"../" + place + "/readme.txt\"/>\n";
    };
    folder.Write("L.qxlib", Lib(document("a") + "<Item Name=\"b\" Type=\"Folder\">" + document("b") + "</Item>"));
    QXLibrary* const library = Load("L.qxlib", "L.qxlib");
    ASSERT_TRUE(library);
    EXPECT_EQ(0, library->RenameTo(Id("New.qxlib", "L.qxlib")));
    const LibraryItem& b = *library->root.GetChildren()[0];
    for (const LibraryItem* const item : {b.GetChildren()[0].get(), library->root.GetChildren()[1].get()}) {
        ASSERT_TRUE(item->member);
        EXPECT_EQ("New.qxlib:readme.txt", item->member->GetIdentity().GetDisplayString());
    }
    DebugCapture capture;
    for (const std::string& second : {document("b"), VI("readme.txt")}) {  // the same file, and no document
        folder.Write("Twice.qxlib", Lib(document("a") + document("b") + second));
        Load("Twice.qxlib", "Twice.qxlib", 74);
    }
}

TEST_F(LibraryLoadingTest, VariablesAndFoldersOfApplicationsMayShareNames) {
    const auto in = [](const std::string& name, const std::string& items) {
        return "<Item Name=\"" + name + "\" Type=\"Folder\">" + items + "</Item>\n";
    };
    const std::string variable = "<Item Name=\"v\" Type=\"Variable\"/>";
    folder.Write("V.qxlib", Lib(in("a", variable) + in("b", variable) + VI("x.vi")));
    EXPECT_TRUE(Load("V.qxlib", "V.qxlib"));
    folder.Write("F.qxlib", Lib(in("a", VI("x.vi")) + in("a", VI("y.vi"))));
    {
        DebugCapture capture;
        Load("F.qxlib", "F.qxlib", 74);
    }
    const LinkIdentity identity = Id("F.qxlib", "F.qxlib");
    LoadState built(identity, kLoadSearchesNot | kLoadFromImage);
    MgErr err = -1;
    const QXLibrary* const library = LoadQXLibraryFile(&err, identity, built);
    ASSERT_TRUE(library) << err;
    EXPECT_EQ(2u, library->root.GetChildren().size());
}

// What is made from it lies in the caller's file, under the caller's name.
TEST_F(LibraryLoadingTest, MalleableVIsUseTheirLibraryWhereverTheyAreCalled) {
    const StartTypes types;
    folder.Write("L.qxlib", Lib(VI("any.vim") + VI("hidden.vim", 2) + VI("kept.vi", 2)));
    QXLibrary* const library = Load("L.qxlib", "L.qxlib");
    ASSERT_TRUE(library);
    const LinkIdentity owner = library->GetIdentity();
    const Member any(Id("L.qxlib:any.vim", "any.vim"), owner), hidden(Id("L.qxlib:hidden.vim", "hidden.vim"), owner),
        kept(Id("L.qxlib:kept.vi", "kept.vi"), owner), caller(Id("caller.vi", "caller.vi"), {});
    for (const Member* const origin : {&any, &hidden}) {
        Member made(Id("caller.vi:Instance:made.vim", "caller.vi/made.vim"), {});
        made.program.vi.flags7 |= vi7MalleableInstance;
        for (const Member* const used : {origin, &kept}) {
            auto* const ref = new VIToVILinkRef(used->object->GetIdentity(), *made.object, FourCC("VIVI"), TDImpPtr());
            if (used == origin) ref->SetFlags(kLinkRefToMalleableVI);
            ref->Load(nullptr);
            ASSERT_TRUE(ref->GetRefee());
        }
        EXPECT_FALSE(IsVIAccessDenied(&made.program.vi, kept.program.vi));
        EXPECT_EQ(IsVIAccessDenied(&made.program.vi, origin->program.vi), origin == &hidden);
        SetOrClearBadVILibrary(made.program.vi);
        EXPECT_EQ(bool(made.program.vi.flags & viBadVILibrary), origin == &hidden);
    }
}

TEST_F(LibraryLoadingTest, WhatWasPrivateStaysSoWhenItsFolderSaysItNoMore) {
    const StartTypes types;
    folder.Write(
        "L.qxlib",
        Lib(VI("a.vi") + "<Item Name=\"P\" Type=\"Property Folder\"/><Item Name=\"F\" Type=\"Folder\">" +
            "<Property Name=\"ZD.LibItem.Scope\" Type=\"Int\">2</Property>" + VI("b.vi", 1) + VI("c.vi") + "</Item>"));
    QXLibrary* const library = Load("L.qxlib", "L.qxlib");
    ASSERT_TRUE(library);
    LibraryItem& root = library->root;
    std::string order;
    for (const auto& item : root.GetChildren()) order += item->GetName() + " ";
    EXPECT_EQ("F a.vi P ", order) << "only plain folders come first";
    LibraryItem& inner = *root.FindChild(LibraryItemKind::kFolder, "F");
    LibraryItem& moved = *inner.FindChild(LibraryItemKind::kVI, "b.vi");
    ASSERT_EQ(kErrNone, moved.MoveTo(root, nullptr));
    EXPECT_EQ(ItemScope::kPrivate, moved.GetScope());
    ASSERT_EQ(kErrNone, inner.SetScope(ItemScope::kNone));
    EXPECT_EQ(ItemScope::kPrivate, inner.FindChild(LibraryItemKind::kVI, "c.vi")->GetScope());
}

TEST_F(LibraryLoadingTest, UsersFollowWhenAnItemBecomesPrivate) {
    const StartTypes types;
    folder.Write("Inner.qxlib", Lib(Text("ZD.Lib.ContainingLib", "L.qxlib") +
                                    Text("ZD.Lib.ContainingLibPath", "../L.qxlib") + VI("deep.vi")));
    folder.Write("L.qxlib", Lib("<Item Name=\"F\" Type=\"Folder\">" + VI("a.vi") + "</Item>" +
                                "<Item Name=\"Private\" Type=\"Folder\">" +
                                "<Property Name=\"ZD.LibItem.Scope\" Type=\"Int\">2</Property></Item>" +
                                "<Item Name=\"Inner.qxlib\" Type=\"Library\" URL=\"../Inner.qxlib\"/>"));
    QXLibrary* const library = Load("L.qxlib", "L.qxlib");
    ASSERT_TRUE(library);
    QXLibrary* const inner = Load("L.qxlib:Inner.qxlib", "Inner.qxlib");
    ASSERT_TRUE(inner);
    const Member a(Id("L.qxlib:a.vi", "a.vi"), library->GetIdentity()),
        deep(Id("L.qxlib:Inner.qxlib:deep.vi", "deep.vi"), inner->GetIdentity()), user(Id("user.vi", "user.vi"), {}),
        other(Id("other.vi", "other.vi"), {});
    const auto use = [](const Member& from, const Member& to) {
        (new VIToVILinkRef(to.object->GetIdentity(), *from.object, FourCC("VIVI"), TDImpPtr()))->Load(nullptr);
    };
    use(user, a);
    use(other, deep);
    const std::pair<const Member*, LibraryItem*> cases[] = {
        {&user, library->root.FindChild(LibraryItemKind::kFolder, "F")},
        {&other, library->root.FindChild(LibraryItemKind::kLibrary, "Inner.qxlib")}};
    for (const auto& [its, item] : cases)
        for (const ItemScope scope : {ItemScope::kPrivate, ItemScope::kPublic}) {
            ASSERT_TRUE(item);
            ASSERT_EQ(kErrNone, item->SetScope(scope));
            EXPECT_EQ(scope == ItemScope::kPrivate, bool(its->program.vi.flags & viBadVILibrary)) << item->GetName();
        }
    LibraryItem &kept = *library->root.FindChild(LibraryItemKind::kFolder, "Private"), &moved = *cases[1].second;
    ASSERT_EQ(kErrNone, moved.MoveTo(kept, nullptr));
    EXPECT_TRUE(other.program.vi.flags & viBadVILibrary) << "its new folder is private";
}

TEST_F(LibraryLoadingTest, LibrariesOfApplicationsLieInAZip) {
    const StartTypes types;
    MakeZip(folder, {{"Lab/L.qxlib", Lib(VI("a.vi"))}});
    QXLibrary* const library = Load("L.qxlib", "made.zip/Lab/L.qxlib");
    ASSERT_TRUE(library);
    EXPECT_EQ(1u, library->root.GetChildren().size());
}

TEST_F(LibraryLoadingTest, WhatAClassProtectsIsKeptFromProgramsOutsideOfClasses) {
    const StartTypes types;
    folder.Write("C.qxclass", "<?xml version='1.0' encoding='UTF-8'?>\n<QXClass QXVersion=\"22308000\">" +
                                  VI("base.vi", 3) + VI("other.vi") + "</QXClass>");
    QXLibrary* const library = Load("C.qxclass", "C.qxclass");
    ASSERT_TRUE(library);
    const LinkIdentity owner = library->GetIdentity();
    const Member base(Id("C.qxclass:base.vi", "base.vi"), owner), other(Id("C.qxclass:other.vi", "other.vi"), owner);
    Member stranger(Id("stranger.vi", "stranger.vi"), {});
    EXPECT_FALSE(IsVIAccessDenied(&other.program.vi, base.program.vi));
    EXPECT_TRUE(IsVIAccessDenied(&stranger.program.vi, base.program.vi));
    EXPECT_TRUE(IsVIAccessDenied(nullptr, base.program.vi));

    // Nor can it be called through a reference.
    OpenRequest request;
    request.type = base.program.vi.Settings().conPaneType;
    request.opener = &stranger.program.vi;
    EXPECT_EQ(1390, OpenVIRefCore(base.program.vi, request));

    // One that no library concerns may use it, unless it is broken.
    stranger.program.vi.flags6 |= vi6IgnoresLibrary;
    EXPECT_FALSE(IsVIAccessDenied(&stranger.program.vi, base.program.vi));
    stranger.program.vi.SetExecState(0);
    EXPECT_TRUE(IsVIAccessDenied(&stranger.program.vi, base.program.vi));
}

TEST_F(LibraryLoadingTest, WithoutItsLibraryAVIIsBroken) {
    const StartTypes types;
    {
        const Member vi(Id("L.qxlib:a.vi", "a.vi"), Id("L.qxlib", "L.qxlib"));
        EXPECT_TRUE(vi.IsBad());
        EXPECT_EQ(6, FindLibraryError(vi.program.vi));
        folder.Write("L.qxlib", Lib(VI("a.vi")));
        EXPECT_TRUE(Load("L.qxlib", "L.qxlib"));
        EXPECT_FALSE(vi.IsBad());
        CloseUnusedLibraries();
        EXPECT_EQ(1u, ListLinkObjs(kLibraryLink).size()) << "somebody is in it";
    }
    CloseUnusedLibraries();
    EXPECT_TRUE(ListLinkObjs(kLibraryLink).empty());
}

TEST_F(LibraryLoadingTest, LibrariesLieInOthers) {
    folder.Write("Outer.qxlib",
                 Lib("<Item Name=\"Inner.qxlib\" Type=\"Library\" URL=\"../Inner.qxlib\">" +
                     std::string("<Property Name=\"ZD.LibItem.Scope\" Type=\"Int\">2</Property></Item>")));
    folder.Write("Inner.qxlib", Lib(Text("ZD.Lib.ContainingLib", "Outer.qxlib") +
                                    Text("ZD.Lib.ContainingLibPath", "../Outer.qxlib") + VI("a.vi")));
    Load("Inner.qxlib", "Inner.qxlib", 7);  // that is another one
    QXLibrary* const inner = Load("Outer.qxlib:Inner.qxlib", "Inner.qxlib");
    ASSERT_TRUE(inner && inner->GetOwner());
    EXPECT_EQ("Outer.qxlib", inner->GetOwner()->GetIdentity().GetName());
    EXPECT_FALSE(inner->IsBad());
    EXPECT_FALSE(inner->MayUse(ItemScope::kPublic, nullptr)) << "the outer one keeps it for itself";
}

TEST_F(LibraryLoadingTest, WhatAPartialLoadHadLeftOutComesLater) {
    const auto library = [](const std::string& name) {
        return "<Item Name=\"" + name + "\" Type=\"Library\" URL=\"../" + name + "\"/>";
    };
    folder.Write("Outer.qxlib", Lib(library("Lost.qxlib") + library("Inner.qxlib") + VI("lost.vi")));
    folder.Write("Inner.qxlib", Lib(Text("ZD.Lib.ContainingLib", "Outer.qxlib") + library("Deep.qxlib")));
    folder.Write("Deep.qxlib", Lib(Text("ZD.Lib.ContainingLib", "Outer.qxlib:Inner.qxlib")));
    QXLibrary* const outer = Load("Outer.qxlib", "Outer.qxlib");
    ASSERT_TRUE(outer);
    const auto isThere = [&] { return FindMatchingLinkObj(Id("Deep.qxlib", "Deep.qxlib"), kLibraryLink, false); };
    EXPECT_FALSE(isThere());
    outer->SetPurgeability(false);
    {
        const AutoCloseOperation closing;
        LoadState load(outer->GetIdentity(), kLoadSearchesNot | kLoadQuietly);
        DebugCapture capture;
        gFinishesNoPartialLoads = true;
        FinishPartialLoad(*outer, load);
        gFinishesNoPartialLoads = false;
        EXPECT_FALSE(isThere()) << "nobody was to load it";
        outer->ClearFlags(kLinkObjHasLoadedAll);
        FinishPartialLoad(*outer, load);
        EXPECT_TRUE(isThere()) << "although two others are lost";
    }
    EXPECT_FALSE(isThere()) << "nobody has wanted it";
    outer->SetPurgeability(true);
}

TEST_F(LibraryLoadingTest, PropertiesAndTheirVIsStayTogether) {
    const auto property = [](const std::string& name, const std::string& items) {
        return "<Item Name=\"" + name + "\" Type=\"Property Folder\">" + items + "</Item>";
    };
    const std::string accessor = "<Item Name=\"get.vi\" Type=\"Property VI\" URL=\"../get.vi\"/>";
    folder.Write("L.qxlib",
                 Lib("<Item Name=\"F\" Type=\"Folder\"/>" + VI("a.vi") + property("P", accessor) + property("Q", "")));
    folder.Write("M.qxlib", Lib(""));
    QXLibrary *const library = Load("L.qxlib", "L.qxlib"), *const other = Load("M.qxlib", "M.qxlib");
    ASSERT_TRUE(library && other);
    LibraryItem *const f = library->root.FindChild(LibraryItemKind::kFolder, "F"),
                       *const p = library->root.FindChild(LibraryItemKind::kPropertyFolder, "P"),
                       *const q = library->root.FindChild(LibraryItemKind::kPropertyFolder, "Q"),
                       *const vi = library->root.FindChild(LibraryItemKind::kVI, "a.vi");
    ASSERT_TRUE(f && p && q && vi && !p->GetChildren().empty());
    LibraryItem* const get = p->GetChildren()[0].get();
    const struct {
        const LibraryItem *item, *folder;
        const QXLibrary* target;
        bool can;
    } cases[] = {{p, f, library, true},          {p, nullptr, library, true}, {p, q, library, false},
                 {p, nullptr, other, false},     {get, q, library, true},     {get, f, library, false},
                 {get, nullptr, library, false}, {vi, f, library, true},      {vi, nullptr, other, true},
                 {vi, nullptr, nullptr, true}};
    for (const auto& c : cases)
        EXPECT_EQ(c.can, c.item->CanMoveTo(c.target, c.folder)) << c.item->GetName() << " " << (&c - cases);
    EXPECT_EQ(1, get->MoveTo(*f, nullptr));
    EXPECT_EQ(p, get->GetParent());
    EXPECT_EQ(0, get->MoveTo(*q, nullptr));
    EXPECT_EQ(q, get->GetParent());
}

TEST_F(LibraryLoadingTest, AFormerPlaceInAnotherLibraryDoesNoHarm) {
    for (const char* const former : {"", "../Own.qxlib", "../gone/Outer.qxlib"}) {
        folder.Write("Own.qxlib", Lib(Text("ZD.Lib.ContainingLib", "") + Text("ZD.Lib.ContainingLibPath", former)));
        EXPECT_TRUE(Load("Own.qxlib", "Own.qxlib")) << former;
        CloseUnusedLibraries();
    }
}

// Also one whose file is missing.
TEST_F(LibraryLoadingTest, OneThatWasMovedIsLoadedOnce) {
    const StartTypes types;
    std::filesystem::create_directory(folder / "new");
    folder.Write("new/L.qxlib", Lib(""));
    QXLibrary* const library = Load("L.qxlib", "new/L.qxlib");
    const LinkIdentity before = Id("L.qxlib", "old/L.qxlib");
    LoadState load(before, kLoadQuietly);
    load.SetSearchPaths({PathRef(folder / "new", PathRefFormatUnix())});
    MgErr err = -1;
    EXPECT_EQ(library, LoadQXLibraryFile(&err, before, load));
    EXPECT_EQ(0, err);
}

TEST_F(LibraryLoadingTest, EachWayToItsFileLeadsToTheOneInMemory) {
    const StartTypes types;
    for (const char* const place : {"real", "backup"}) std::filesystem::create_directory(folder / place);
    std::filesystem::create_directory_symlink("real", folder / "link");
    folder.Write("real/L.qxlib", Lib(""));
    std::filesystem::create_hard_link(folder / "real/L.qxlib", folder / "backup/L.qxlib");
    QXLibrary* const library = Load("L.qxlib", "real/L.qxlib");
    EXPECT_EQ(library, Load("L.qxlib", "link/L.qxlib"));
    EXPECT_NE(library, Load("L.qxlib", "backup/L.qxlib")) << "its members lie beside it";
    folder.Write("real/M.qxlib", Lib(""));
    std::filesystem::create_symlink("../real/M.qxlib", folder / "backup/M.qxlib");
    const QXLibrary* const byLink = Load("M.qxlib", "backup/M.qxlib");
    EXPECT_NE(byLink, Load("M.qxlib", "real/M.qxlib")) << "a link to the file alone has no members";
}

TEST_F(LibraryLoadingTest, MembersFollowItsNewName) {
    folder.Write("Outer.qxlib", Lib("<Item Name=\"Inner.qxlib\" Type=\"Library\" URL=\"../Inner.qxlib\"/>" +
                                    VI("a.vi") + VI("missing.vi")));
    folder.Write("Inner.qxlib",
                 Lib(Text("ZD.Lib.ContainingLib", "Outer.qxlib") + Text("ZD.Lib.ContainingLibPath", "../Outer.qxlib")));
    const StartTypes types;
    const Member vi(Id("Outer.qxlib:a.vi", "a.vi"), Id("Outer.qxlib", "Outer.qxlib"));
    QXLibrary* const inner = Load("Outer.qxlib:Inner.qxlib", "Inner.qxlib");
    ASSERT_TRUE(inner && inner->GetOwner());
    QXLibrary& outer = *inner->GetOwner();
    EXPECT_EQ(0, outer.RenameTo(Id("New.qxlib", "Outer.qxlib")));
    EXPECT_EQ("New.qxlib", outer.displayName);
    EXPECT_EQ("New.qxlib:Inner.qxlib", inner->GetIdentity().GetDisplayString());
    EXPECT_EQ("New.qxlib:a.vi", vi.program.vi.Identity().GetDisplayString());
    EXPECT_FALSE(vi.IsBad() || inner->IsBad());
    for (const auto& item : outer.root.GetChildren())
        EXPECT_EQ("New.qxlib:" + item->GetName(), item->member->GetIdentity().GetDisplayString());
    EXPECT_EQ(1, inner->RenameTo(Id("New.qxlib", "Inner.qxlib"))) << "its members would be those of another one";
    EXPECT_EQ("New.qxlib:Inner.qxlib", inner->GetIdentity().GetDisplayString());
}

TEST_F(LibraryLoadingTest, EachInTheOtherIsNoCircle) {
    for (const char* name : {"A", "B"})
        folder.Write(std::string(name) + ".qxlib",
                     Lib(Text("ZD.Lib.ContainingLib", *name == 'A' ? "B.qxlib" : "B.qxlib:A.qxlib") +
                         Text("ZD.Lib.ContainingLibPath", *name == 'A' ? "../B.qxlib" : "../A.qxlib")));
    DebugCapture capture;
    if (QXLibrary* const a = Load("B.qxlib:A.qxlib", "A.qxlib")) {
        a->RenameTo(Id("B.qxlib:N.qxlib", "A.qxlib"));
        EXPECT_TRUE(a->IsWithin(*a));
        EXPECT_FALSE(a->MayUse(ItemScope::kPrivate, nullptr));
    }
}

TEST_F(LibraryLoadingTest, DamagedAndChangedFilesAreRefused) {
    const std::string digits = "0123456789abcdef0123456789abcdef";
    const struct {
        const char* what;
        std::string text;
        MgErr err;
    } cases[] = {
        {"no XML", "<Library", 74},
        {"two of a name", Lib(VI("a.vi") + VI("a.vi")), 74},
        {"no scope", Lib(VI("a.vi", 9)), 74},
        {"too new", Lib("", "99308000"), 1125},
        {"too old", Lib("", "08008000"), 1452},
        {"a wrong signature", Lib(Text("ZD.Lib.Locked", digits)) + "<?sig " + digits + "?>", 89},
        {"a signature of other letters", Lib("") + "<?sig " + std::string(32, 'z') + "?>", 89},
        {"itself as a member", Lib("<Item Name=\"L.qxlib\" Type=\"Library\" URL=\"../L.qxlib\"/>"), 74},
        {"no signature", Lib(Text("ZD.Lib.Locked", digits)), 89},
        {"half a password", Lib(Text("ZD.Lib.Password", digits.substr(1))), 89},
        {"a signature without a password", Lib(Text("ZD.Lib.Locked", "locked")) + "<?sig " + digits + ">", 89},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        folder.Write("L.qxlib", c.text);
        DebugCapture capture;
        Load("L.qxlib", "L.qxlib", c.err);
        EXPECT_TRUE(ListLinkObjs(kLibraryLink).empty());
    }
    const std::string ofNothing = "d41d8cd98f00b204e9800998ecf8427e";
    folder.Write("M.qxlib", Lib(Text("ZD.Lib.Password", ofNothing)));
    const QXLibrary* const open = Load("M.qxlib", "M.qxlib");
    ASSERT_TRUE(open);
    EXPECT_EQ(QXLibrary::Lock::kOpen, open->GetLock()) << "its password is empty";

    const std::string text = Lib(Text("ZD.Lib.Locked", digits));
    std::string plain = text;
    std::erase(plain, '\n');
    std::string signature;
    for (const uint8_t byte : MD5Of(plain.data(), plain.size())) {
        char two[3];
        snprintf(two, sizeof two, "%02x", byte);
        signature += two;
    }
    folder.Write("L.qxlib", text + "<?sig " + signature + "?>\r\n");
    const QXLibrary* const library = Load("L.qxlib", "L.qxlib");
    ASSERT_TRUE(library);
    EXPECT_EQ(QXLibrary::Lock::kPassword, library->GetLock());
}

TEST_F(LibraryLoadingTest, FuzzedFilesDoNoHarm) {
    const StartTypes types;
    const StartWaveforms waveforms;
    folder.Write("M.qxlib", Lib(Text("ZD.Lib.ContainingLib", "L.qxlib") +
                                Text("ZD.Lib.ContainingLibPath", "../L.qxlib") + VI("c.vi")));
    const std::string sound =
        Lib(Text("ZD.Lib.Version", "2.5.0.7") + Text("ZD.Lib.Icon", "picture") + Text("ZD.Lib.Description", "says") +
            VI("open.vi") + VI("kept.vi", 2) +
            "<Item Name=\"inner\" Type=\"Folder\"><Property Name=\"ZD.LibItem.Scope\" Type=\"Int\">4</Property>" +
            VI("deep.vi", 1) +
            "</Item><Item Name=\"M.qxlib\" Type=\"Library\" URL=\"../M.qxlib\"/><Item Name=\"Friends List\" "
            "Type=\"Friends List\">" +
            "<Item Name=\"pal.vi\" Type=\"Friended VI\" URL=\"../pal.vi\"/></Item>" + Text("ZD.Lib.Locked", "locked"));
    uint32_t loaded = 0;
    const uint32_t all = Fuzz(1000, [&](FuzzRandom& random) {
        std::filesystem::remove(folder / "L.qxlib");  // to cut a file takes longer
        folder.Write("L.qxlib", Rearranged(sound, "\n", random));
        const LinkIdentity identity = Id("L.qxlib", "L.qxlib");
        {
            LoadState load(identity, kLoadSearchesNot);
            MgErr err;
            QXLibrary* const library = LoadQXLibraryFile(&err, identity, load);
            EXPECT_EQ(!err, library != nullptr);
            loaded += !err;
            if (library) {
                const LinkIdentity owner = library->GetIdentity();
                const Member kept(Id("L.qxlib:kept.vi", "kept.vi"), owner), pal(Id("pal.vi", "pal.vi"), {});
                library->MayUse(ItemScope::kPrivate, nullptr);
                library->GetLock();
            }
        }
        CloseUnusedLibraries();
        EXPECT_TRUE(ListLinkObjs(kLibraryLink).empty());
    });
    EXPECT_LT(all / 20, loaded);
}

}  // namespace
