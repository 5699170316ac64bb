/*
 * Checks the tree of project items and its text form against each other: items are built by hand,
 * written as XML, then compared letter by letter or loaded into a second document and written once
 * more. Each test of the fixture starts from a new document at /home/lab/rig.qxproj, and the
 * relative paths expected in the text follow from that place. Add grows the tree, and Written
 * turns it into text, by default in the form of version 0x22308000. Other tests give the reader
 * foreign, damaged and rearranged texts, find and move items, and watch which changes mark the
 * document as modified. One test saves and loads real files in a temporary folder.
 */
#include "libraries/ProjectData.h"

#include <functional>

#include "FuzzTexts.h"
#include "archives/ProgramZip.h"
#include "libraries/ProjectDataBuilder.h"
#include "libraries/ProjectDataWriter.h"
#include "libraries/StoredPath.h"
#include "mgcore/PathTexts.h"
#include "qxrt/Files.h"

namespace {

using Item = CProjectDataItem::Ref;

// A failure to write is reported with EXPECT, since ASSERT cannot be used in a function that
// returns a value; the caller then compares whatever text there is.
std::string Written(CProjectData& document, uint32_t version = 0x22308000) {
    std::string text;
    EXPECT_EQ(kHResultOK, WriteDocument(document, version, &text));
    return text;
}

class ProjectDataTest : public testing::Test {
protected:
    // Has to come before anything is written, as stored paths are relative to this URL.
    void SetUp() override { ASSERT_EQ(kHResultOK, document->SetURL("/home/lab/rig.qxproj")); }
    // Gives back the item that AppendChild reports, not the one that was created, because a parent
    // in another document would take in a copy.
    Item Add(const Item& parent, const char* type, const char* name) {
        Item item;
        EXPECT_EQ(kHResultOK, parent->AppendChild(document->CreateItem(type, name), &item));
        return item;
    }
    // Declared before root, whose initializer already uses it; members are initialized in the
    // order of their declaration.
    const std::shared_ptr<CProjectData> document = NewProjectDocument();
    const Item root = document->GetRootItem();
};

TEST_F(ProjectDataTest, FilesOfTheInstallationKeepTheirSymbolicFolder) {
    constexpr int32_t kLibraryOfVIs = 1;
    AutoPath folder{PathRef()};
    ASSERT_EQ(0, FGetSpecialDir(kLibraryOfVIs, folder));
    const PathRef file = PathRef(folder).Append("Utility").Append("x.vi");
    // The path starts as the real folder on this machine. In the stored form that part gives way
    // to the symbolic name, so a project does not depend on where the installation lies.
    std::string stored;
    EXPECT_TRUE(MakeStoredPath(*document, file.ToString(PathRefFormatDisplay()), &stored));
    EXPECT_EQ("/<vilib>/Utility/x.vi", stored);
}

TEST_F(ProjectDataTest, WritesTheFormOfTheVersion) {
    const Item target = Add(root, "My Computer", "a<b & 'c'");
    Add(target, "VI", "Main.vi")->SetURL("/home/lab/Main.vi");
    Add(target, "VI", "Lib.vi")->SetURL("/<vilib>/Lib.vi");
    Add(target, "Link", "Web")->SetURL("http://lab/x");
    // Neither this item nor the property "Unsaved" below may show up in the expected text.
    Add(target, "VI", "Hidden.vi")->SetSaved(false);
    const Item library = Add(root, "Library", "L");
    // Members of a library inside a project are left out in the new form, where L is written as an
    // empty element, but the old form further down still lists them.
    Add(library, "VI", "Member.vi");
    root->SetString("text", "a<b & 'c'", true);
    root->SetDouble("Real", true, 0.1);
    // The sum differs from 0.3 in its last bits, so it takes 17 digits to read back the same
    // number, while 0.1 is written with one.
    root->SetDouble("Real2", true, 0.1 + 0.2);
    root->SetBin("Bin", "abc", true);
    // Shows how properties are sorted: "text" before "Where" means without regard to case, and "_"
    // after both means by capitals, since it comes after 'Z' but before 'a' in ASCII.
    root->SetInt("_", -1, true);
    root->SetInt("Unsaved", 1, false);
    // The project file itself counts as a step of the path: from /home/lab/rig.qxproj the first
    // ".." leads to /home/lab, the second to /home, and then follows data/x.
    root->SetPathRel("Where", P("/home/data/x"), true);
    // A path that is already relative is taken as lying beside the project file, so it gets the
    // one ".." that leaves the file.
    root->SetPathRel("Where beside", PathRef(PathRef::kRelative).Append("data"), true);
    // An apostrophe is escaped in an attribute but stays as it is in the text of an element. The
    // symbolic folder and the web address are not made relative.
    EXPECT_EQ(
        "\xEF\xBB\xBF<?xml version='1.0' encoding='UTF-8'?>\n"
        "<Project Type=\"Project\" QXVersion=\"22308000\">\n"
        "\t<Property Name=\"Bin\" Type=\"Bin\">97*D</Property>\n"
        "\t<Property Name=\"Real\" Type=\"Dbl\">0.1</Property>\n"
        "\t<Property Name=\"Real2\" Type=\"Dbl\">0.30000000000000004</Property>\n"
        "\t<Property Name=\"text\" Type=\"Str\">a&lt;b &amp; 'c'</Property>\n"
        "\t<Property Name=\"Where\" Type=\"PathRel\">../../data/x</Property>\n"
        "\t<Property Name=\"Where beside\" Type=\"PathRel\">../data</Property>\n"
        "\t<Property Name=\"_\" Type=\"Int\">-1</Property>\n"
        "\t<Item Name=\"a&lt;b &amp; &apos;c&apos;\" Type=\"My Computer\">\n"
        "\t\t<Item Name=\"Main.vi\" Type=\"VI\" URL=\"../Main.vi\"/>\n"
        "\t\t<Item Name=\"Lib.vi\" Type=\"VI\" URL=\"/&lt;vilib&gt;/Lib.vi\"/>\n"
        "\t\t<Item Name=\"Web\" Type=\"Link\" URL=\"http://lab/x\"/>\n"
        "\t</Item>\n"
        "\t<Item Name=\"L\" Type=\"Library\"/>\n"
        "</Project>\n",
        Written(*document));
    // The old form has no byte order mark and no encoding, and its version is written without the
    // leading zero.
    const std::string old = Written(*document, 0x08001000);
    EXPECT_TRUE(old.starts_with("<?xml version='1.0'?>\n<Project Type=\"Project\" QXVersion=\"8001000\">\n"));
    // The quote right before the name matters: old paths start from the folder of the project, so
    // there is no "../".
    EXPECT_NE(old.npos, old.find("URL=\"Main.vi\""));
    EXPECT_NE(old.npos, old.find("Member.vi"));
}

TEST_F(ProjectDataTest, WhatWasWrittenReadsBackTheSame) {
    // The length is given because the bytes start with a zero. The text has what XML readers tend
    // to change or refuse: a raw CR LF would come back as LF, and "]]>" may not stand in text.
    const std::string bytes("\0\1\xFF z", 5), text = " line\r\n\ttab \"q\" ]]> \xC3\xA9";
    const Item first = Add(root, "VI", "a/b's\n\"x\"");
    first->SetURL("/home/other/a.vi");
    first->SetAttribute("custom", "kept");
    first->SetString("Text", text, true);
    first->SetBin("Bin", bytes, true);
    first->SetUInt("UInt", 4000000000u, true);
    first->SetBool("Bool", true, true);
    first->SetDouble("Big", true, 1e300);
    first->SetPath("Path", P("/data/x"), true);
    first->SetXml("Xml", "<a b=\"1 &lt; 2\">t &amp; u</a>", true);
    const Item last = Add(root, "Other", "A/B's\n\"X\"");  // the same name for paths
    // IDs are not in the file, so the reference is written as a path. As both items have the same
    // name but for case, that path has to tell them apart by type.
    first->SetRef("Ref", GuidToBracedText(last->GetID()), true);
    const std::string written = Written(*document);

    std::shared_ptr<CProjectData> again;
    ASSERT_EQ(0, LoadDomFromBuffer(P("/home/lab/rig.qxproj"), written, &again));
    // Comparing the two texts covers what the checks below do not name, such as the order of
    // items.
    EXPECT_EQ(written, Written(*again));
    // Neither loading nor the writing just done may count as a change.
    EXPECT_FALSE(again->IsModified());
    const Item read = again->GetRootItem()->GetFirstChild();
    std::string value;
    EXPECT_EQ(first->GetLabel(), read->GetLabel());
    EXPECT_EQ(kHResultOK, read->GetURL(&value));
    EXPECT_EQ("/home/other/a.vi", value);
    EXPECT_EQ(kHResultOK, read->GetAttribute("CUSTOM", &value));
    EXPECT_EQ("kept", value);
    EXPECT_EQ(kHResultOK, read->GetString("TEXT", &value));
    EXPECT_EQ(text, value);
    EXPECT_EQ(kHResultOK, read->GetBin("Bin", &value));
    EXPECT_EQ(bytes, value);
    again->GetRootItem()->GetLastChild()->SetLabel(
        "renamed");  // the reference, which came before it, still leads there
    // The path in the file has the old label, so looking it up only now would find nothing.
    EXPECT_EQ(kHResultOK, read->GetRef("Ref", &value));
    EXPECT_EQ(GuidToBracedText(again->GetRootItem()->GetLastChild()->GetID()), value);
    PathRef path;
    EXPECT_EQ(kHResultOK, read->GetPath("Path", &path));
    EXPECT_EQ("/data/x", TextOf(path));
}

TEST_F(ProjectDataTest, ReadsWhatOtherWritersMake) {
    // Differs from what the writer makes in nearly everything: a comment and an instruction in
    // front, the root in capitals, stray text, types in mixed case, Label in place of Name, and an
    // unknown element.
    ASSERT_EQ(kHResultOK,
              document->LoadFromBuffer("<!-- c --><?sig x?><LIBRARY QXVersion='8.2'> stray"
                                       "<Property Name='s' Type='Str'>  </Property>"
                                       "<Property Name='x' Type='Xml'><a b='&quot;'/><![CDATA[1<2]]></Property>"
                                       "<Property Name='y' Type='XML'>1&lt;2</Property>"
                                       "<Property Name='z' Type='xml'><b/></Property>"
                                       "<Property Name='i' Type='Int'>many</Property>"
                                       "<Property Name='u' Type='UInt'>-1</Property>"
                                       "<Property Name='d' Type='Dbl'/>"
                                       "<Item Label='F' Type='Folder' URL='F'/><Odd/></LIBRARY>"));
    const Item library = document->GetRootItem();
    std::string text;
    int32_t number = 5;
    EXPECT_EQ(kLibraryItem, library->GetKind());
    // A version with a point becomes the same kind of number that WriteDocument takes.
    EXPECT_EQ(0x08006125u, document->GetVersion());
    EXPECT_EQ(kHResultOK, library->GetString("s", &text));
    EXPECT_EQ("  ", text);
    // The markup is made anew from what was parsed: an empty element gets an end tag, and the
    // CDATA section turns into escaped text.
    EXPECT_EQ(kHResultOK, library->GetXml("x", &text));
    EXPECT_EQ("<a b=\"&quot;\"></a>1&lt;2", text);
    EXPECT_EQ(kHResultOK, library->GetXml("y", &text));
    EXPECT_EQ("1&lt;2", text);
    EXPECT_EQ(kHResultOK, library->GetXml("z", &text));
    EXPECT_EQ("<b></b>", text);
    // Text that is no number reads as 0 without an error; number starts as 5 to show that it
    // really was set.
    EXPECT_EQ(kHResultOK, library->GetInt("i", &number));
    EXPECT_EQ(0, number);
    EXPECT_EQ(kHResultOK, library->GetInt("u", &number));
    EXPECT_EQ(-1, number);
    EXPECT_EQ(kDblProp, library->GetPropertyType("d"));
    EXPECT_EQ(kHResultOK, library->GetFirstChild()->GetURL(&text));
    EXPECT_EQ("/home/lab/F", text);  // relative to the folder in so old a file
    // The unknown element is not dropped but stays in the tree as an item of an invalid kind.
    EXPECT_EQ(kInvalidItem, library->GetLastChild()->GetKind());
}

TEST_F(ProjectDataTest, RefusesDamagedAndHostileFiles) {
    std::string deep, end;
    // Runs up to and including the limit, so the text has one level more than is allowed.
    for (size_t i = 0; i <= ProjectDataBuilder::kMaxNesting; i++) deep += "<a>", end += "</a>";
    const std::string cases[] = {
        "",
        "<Project>",
        "<Project><Item Name='a'/></Project>",
        "<Project><Item Type='a'/></Project>",
        "<Project><Property Name='a'/></Project>",
        "<Project><Property Type='Str'/></Project>",
        "<Property Name='a' Type='Str'/>",
        "<Project><Property Name='a' Type='Str'><b/></Property></Project>",
        "<!DOCTYPE Project [<!ENTITY e 'x'>]><Project><Property Name='a' Type='Str'>&e;</Property></Project>",
        "<!DOCTYPE Project SYSTEM 'file:///etc/passwd'><Project/>",
        deep + end,
    };
    for (const std::string& text : cases) {
        // Items and properties need both a type and a name, a property may hold elements only if
        // its type is XML, and document type declarations fail the load whether they define an
        // entity or point to a file.
        EXPECT_EQ(kHResultFail, document->LoadFromBuffer(text)) << text.substr(0, 90);
        // A failed load leaves no root, not even the one that the document had before.
        EXPECT_FALSE(document->GetRootItem());
    }
    EXPECT_EQ(kHResultFail, document->Save());
}

TEST_F(ProjectDataTest, IsWrittenAlsoWithBytesThatXMLCannotHold) {
    // The lone byte E4 is not valid UTF-8, and XML has no place for the characters 0, 1 and 2.
    // Each becomes U+FFFD, which is EF BF BD in the file; the tab is allowed.
    Add(root, "VI", "M\xE4rz.vi")->SetString("a\x01", std::string("b\0\x02\t", 4), true);
    root->SetString("good", "\xC3\xA4", true);
    std::string text;
    ASSERT_EQ(kHResultOK, WriteDocument(*document, 0x22308000, &text));
    for (const char* const part : {"M\xEF\xBF\xBDrz.vi", "a\xEF\xBF\xBD", ">b\xEF\xBF\xBD\xEF\xBF\xBD", "\xC3\xA4"})
        EXPECT_NE(text.find(part), std::string::npos) << part;
    EXPECT_EQ(kHResultOK, document->LoadFromBuffer(text));
}

TEST_F(ProjectDataTest, WritesOnlyWhatCanBeReadAgain) {
    std::string text;
    // The reader refuses an item that lacks a type or a name, so empty ones have to be written in
    // a form that still loads.
    Add(Add(root, "", "named"), "VI", "");
    ASSERT_EQ(kHResultOK, WriteDocument(*document, 0x22308000, &text));
    std::shared_ptr<CProjectData> again;
    EXPECT_EQ(0, LoadDomFromBuffer(PathRef(), text, &again));

    Item item = root;
    // With the root this makes kMaxNesting + 1 levels, one more than the reader takes, so the
    // writer has to refuse as well.
    for (size_t i = 0; i < ProjectDataBuilder::kMaxNesting; i++) item = Add(item, "Folder", "deep");
    EXPECT_EQ(kHResultFail, WriteDocument(*document, 0x22308000, &text));
}

TEST_F(ProjectDataTest, PathsAndIDsFindElements) {
    const Item folder = Add(root, "Folder", "a/b");
    // Names are compared without case, so "A.vi" and "a.vi" clash and their paths need the type;
    // "it's" is alone and gets a plain step.
    const Item vi = Add(folder, "VI", "A.vi"), other = Add(folder, "Text", "a.vi"), single = Add(folder, "VI", "it's");
    EXPECT_EQ("/", root->GetItemPath());
    EXPECT_EQ("/a\\/b/it's", single->GetItemPath());
    EXPECT_EQ("/a\\/b/Item[@Label='a.vi' and @Type='Text']", other->GetItemPath());
    // Labels that could be mistaken for path syntax: a backslash right before the separator, an
    // escaped slash, and a piece of a condition.
    const Item slash = Add(Add(folder, "Folder", "end\\"), "VI", "b\\/c"), label = Add(root, "VI", "x@Label'y'");
    const Item nameless = Add(folder, "VI", "");
    for (const Item& item : {root, folder, vi, other, single, slash, label, nameless}) {
        EXPECT_EQ(item.get(), document->FindItemByPath(item->GetItemPath()));
        EXPECT_EQ(item.get(), document->FindItemByID(item->GetID()));
    }
    // Without a type both files match, and the first child wins.
    EXPECT_EQ(vi.get(), folder->FindChildByStep("Item[@Label='a.VI']"));
    EXPECT_EQ(nullptr, document->FindItemByPath("/a\\/b/none/x"));
    EXPECT_EQ(2u, folder->FindChildrenByName("A.VI").size());

    // Nobody holds this item and it was never put into the tree, so its ID leads nowhere.
    const QXGuidType id = document->CreateItem("VI", "gone")->GetID();
    EXPECT_EQ(nullptr, document->FindItemByID(id));
    root->SetRef("Ref", GuidToBracedText(vi->GetID()), true);
    EXPECT_NE(std::string::npos, Written(*document).find("@Type='VI']</Property>"));
    // Takes vi out of the tree along with its folder; the reference to it is then written empty
    // instead of as a path that finds nothing.
    folder->RemoveFromParent();
    EXPECT_NE(std::string::npos, Written(*document).find("Type=\"Ref\"></Property>"));
}

TEST_F(ProjectDataTest, TheTreeStaysATree) {
    const Item a = Add(root, "Folder", "a"), b = Add(root, "Folder", "b"), c = Add(a, "VI", "c");
    const CProjectDataItem::List held = root->GetChildren();
    // An item cannot go below itself or its own descendants, which would cut a ring off from the
    // root.
    EXPECT_EQ(kHResultBadArg, c->AppendChild(a));
    EXPECT_EQ(kHResultBadArg, c->AppendChild(root));
    // The root has no parent, so nothing can stand beside it.
    EXPECT_EQ(kHResultFail, root->InsertAfter(c));
    EXPECT_EQ(kHResultBadArg, root->RemoveChild(c));
    // The item that is called stays and the argument moves: a, b becomes b, a. The next line takes
    // c out of a and gives b, a, c.
    EXPECT_EQ(kHResultOK, a->InsertBefore(b));
    EXPECT_EQ(kHResultOK, a->InsertAfter(c));
    EXPECT_EQ(b, root->GetFirstChild());
    EXPECT_EQ(a, b->GetNextSibling());
    EXPECT_EQ(c, root->GetLastChild());
    EXPECT_EQ(2u, c->GetIndex());
    EXPECT_FALSE(a->HasChildren());
    EXPECT_EQ(2u, held->size());  // as it was
    EXPECT_EQ(a, held->front());

    const std::shared_ptr<CProjectData> second = NewProjectDocument();
    a->SetInt("n", 7, true);
    a->SetRef("own", GuidToBracedText(a->GetID()), true);
    Item copy;
    // An item of another document is copied, and a stays where it was. The copy has its own ID,
    // and its reference to itself follows along to that ID.
    EXPECT_EQ(kHResultOK, second->GetRootItem()->AppendChild(a, &copy));
    std::string own;
    EXPECT_EQ(kHResultOK, copy->GetRefVerified("own", &own));
    EXPECT_EQ(GuidToBracedText(copy->GetID()), own);
    int32_t number = 0;
    EXPECT_EQ(kHResultOK, copy->GetInt("N", &number));
    EXPECT_EQ(7, number);
    EXPECT_EQ(root.get(), a->GetParent());
    root->RemoveAllChildren();
    // Still held here, a outlives its removal but no longer knows a parent.
    EXPECT_EQ(nullptr, a->GetParent());
    EXPECT_EQ(nullptr, document->FindItemByPath("/a"));
}

TEST_F(ProjectDataTest, OnlyChangesThatReachTheFileCount) {
    const Item item = Add(root, "VI", "a");
    item->SetInt("saved", 1, true);
    item->SetRef("ref", "/a", true);
    std::string id;
    // The cases run in this order on the same item, and later ones build on earlier ones: a
    // property must exist to be removed, and the last removal needs the children of the root to be
    // unsaved. Setting the label to the one it already has counts as a change.
    const struct {
        const char* what;
        bool modifies;
        std::function<void()> change;
    } cases[] = {
        {"type", false, [&] { item->SetType("x"); }},
        {"label", true, [&] { item->SetLabel("a"); }},
        {"unsaved property", false, [&] { item->SetInt("other", 1, false); }},
        {"its removal", false, [&] { item->RemoveProperty("OTHER"); }},
        {"saved property", true, [&] { item->SetInt("other", 1, true); }},
        {"its removal", true, [&] { item->RemoveProperty("other"); }},
        {"resolved reference", false, [&] { item->GetRef("ref", &id); }},
        {"below what is not saved", false, [&] { root->SetSavesChildItems(false), item->SetLabel("b"); }},
        {"removal there", false, [&] { item->RemoveFromParent(); }},
    };
    for (const auto& c : cases) {
        document->SetModified(false);
        c.change();
        EXPECT_EQ(c.modifies, document->IsModified()) << c.what;
    }
    // The ID was filled in by the case that resolves the reference, while the label was still "a".
    EXPECT_EQ(GuidToBracedText(item->GetID()), id);
}

TEST_F(ProjectDataTest, PropertiesAreReadByTheirType) {
    std::string text = "as before";
    uint32_t number = 0;
    root->SetInt("i", -1, true);
    EXPECT_EQ(kHResultOK, root->GetUInt("I", &number));
    EXPECT_EQ(0xFFFFFFFF, number);
    EXPECT_EQ(kHResultBadArg, root->GetString("i", &text));
    EXPECT_EQ(kHResultBadArg, root->GetUInt("none", &number));
    // Reading by the wrong type fails and leaves the caller's value alone.
    EXPECT_EQ("as before", text);
    // The property exists and has the right type, so this is a failure and not a bad argument as
    // above.
    for (const char* bad : {"{no id}", "/none", "word"}) {
        root->SetRef("r", bad, true);
        EXPECT_EQ(kHResultFail, root->GetRef("r", &text)) << bad;
    }
    // A well-formed ID is handed out even if no item has it; only GetRefVerified looks for the
    // item.
    root->SetRef("r", "{00000000-0000-0000-0000-000000000001}", true);
    EXPECT_EQ(kHResultOK, root->GetRef("r", &text));
    EXPECT_EQ(kHResultFail, root->GetRefVerified("r", &text));
}

TEST(ProjectFileTest, SavingReplacesTheFileAsAWhole) {
    // Lives on the stack, so its reference counts are fixed and never delete it. It is declared
    // before the document, which is therefore destroyed first and cannot call an observer that is
    // gone.
    struct : IqxProjectDataObserver {
        HResult QueryInterface(const InterfaceId&, void**) override { return kHResultNoInterface; }
        uint32_t AddRef() override { return 1; }
        uint32_t Release() override { return 1; }
        HResult OnDocumentEvent(Event event, IqxProjectData*) override {
            events.push_back(event);
            return kHResultOK;
        }
        std::vector<uint32_t> events;
    } observer;
    const TempFolder folder;
    const std::string name = folder.Write("a.qxproj", "<Project QXVersion='22308001'/>");
    std::shared_ptr<CProjectData> document;
    // The results tell the reasons apart: 7 for a missing file, 74 for a folder, 1125 for a newer
    // version and 1126 for an older one. The last two load when the matching flag is given.
    EXPECT_EQ(7, LoadDomFromURL(P(folder / "none"), true, 0, &document));
    EXPECT_EQ(74, LoadDomFromURL(P(folder.Path()), true, 0, &document));
    EXPECT_EQ(1125, LoadDomFromURL(P(name), true, 0, &document));
    EXPECT_FALSE(document);
    const PathRef old = P(folder.Write("old.qxproj", "<Project QXVersion='8208000'/>"));
    EXPECT_EQ(1126, LoadDomFromURL(old, true, 0, &document));
    EXPECT_EQ(0, LoadDomFromURL(old, true, kAcceptOlderDocument, &document));
    MakeZip(folder, {{"Lib/b.qxproj", "<Project/>"}});
    // Paths lead into zip files too, and a project without a version needs no flag.
    EXPECT_EQ(0, LoadDomFromURL(P(folder / "made.zip/Lib/b.qxproj"), true, 0, &document));
    ASSERT_EQ(0, LoadDomFromURL(P(name), true, kAcceptNewerDocument, &document));
    EXPECT_EQ(kHResultBadArg, document->RemoveObserver(&observer));
    document->AddObserver(&observer);
    const Item root = document->GetRootItem();
    EXPECT_EQ("a.qxproj", root->GetName());

    root->SetXml("x", "<open>", true);  // no reader would take such a file
    EXPECT_EQ(kHResultFail, document->Save());
    EXPECT_TRUE(document->IsModified());
    // The failed save must not have touched the file on disk.
    EXPECT_EQ("<Project QXVersion='22308001'/>", folder.Read("a.qxproj"));
    root->RemoveProperty("x");
    // Forgets the events of the changes so far, so that exactly one is left to the save.
    observer.events.clear();
    EXPECT_EQ(kHResultOK, document->Save());
    EXPECT_FALSE(document->IsModified());
    EXPECT_EQ(std::vector<uint32_t>{IqxProjectDataObserver::kSaved}, observer.events);
    // Counts a.qxproj, old.qxproj and made.zip; a temporary file left by either save would make it
    // four.
    EXPECT_EQ(3, folder.Count());
    // Needed a flag before, but was saved in the present version.
    EXPECT_EQ(0, LoadDomFromURL(P(name), true, 0, &document));
}

// Project files with pieces left out, doubled and exchanged: what can be read is written so that it reads as the same.
TEST_F(ProjectDataTest, FuzzedFilesDoNoHarm) {
    const Item first = Add(root, "VI", "a/b's");
    first->SetURL("/home/other/a.vi");
    first->SetString("Text", " line\n\t \"q\" ]]>", true);
    first->SetBin("Bin", std::string("\0\1\xFF z", 5), true);
    first->SetPathRel("Where", P("/home/data/x"), true);
    first->SetXml("Xml", "<a b=\"1 &lt; 2\">t &amp; u<c/></a>", true);
    first->SetDouble("Real", true, 0.1);
    Add(Add(root, "Library", "L"), "Folder", "inner")->SetRef("Ref", GuidToBracedText(first->GetID()), true);
    const std::string sound = Written(*document);
    uint32_t loaded = 0;
    const uint32_t all = Fuzz(3000, [&](FuzzRandom& random) {
        const std::string text = Rearranged(sound, "\n", random);
        std::shared_ptr<CProjectData> read, again;
        // Being refused is a fine outcome for a rearranged text; only what loads is looked at
        // further.
        if (LoadDomFromBuffer(P("/home/lab/rig.qxproj"), text, &read)) return;
        loaded++;
        for (Item item = read->GetRootItem()->GetFirstChild(); item; item = item->GetNextSibling()) {
            std::string value;
            double number;
            int32_t integer;
            // Reads each property by types that mostly do not fit. The results do not matter, only
            // that the calls come back.
            for (const char* name : {"Text", "Bin", "Where", "Xml", "Real", "Ref"}) {
                item->GetString(name, &value);
                item->GetBin(name, &value);
                item->GetXml(name, &value);
                item->GetRef(name, &value);
                item->GetDouble(name, &number);
                item->GetInt(name, &integer);
            }
        }
        std::string written;
        if (WriteDocument(*read, 0x22308000, &written)) return;
        // The writer may refuse, but what it does write has to load and give the same text again.
        ASSERT_EQ(0, LoadDomFromBuffer(P("/home/lab/rig.qxproj"), written, &again)) << text << written;
        EXPECT_EQ(written, Written(*again)) << text;
    });
    // Guards against a test that proves nothing: if 3000 texts were tried, more than 150 must have
    // loaded.
    EXPECT_LT(all / 20, loaded);
}

}  // namespace
