/*
 * Checks the items of a project as a tree, through their notifications and through the wrappers
 * that modules hold. Each test builds a small project from XML text, finds items by name, changes
 * them and compares the tree, the written document or what an observer heard. The observer writes
 * each notification down as a short text, and may call a hook that changes the project while it is
 * still notifying. The wrapper tests reuse it to read names, and check that a wrapper fails once
 * its item is gone and turns down texts and names that would spoil the file.
 */
#include "project/ProjectItem.h"

#include <functional>

#include "DebugCapture.h"
#include "SmallProject.h"
#include "libraries/ProjectDataWriter.h"
#include "project/PluginModel.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"

namespace {

// Eight items; together with the project itself they make the 9 that CountSubtree gives. Lookups
// go by name, so each name stands here only once.
constexpr const char* kTree = R"(
<Item Name="My Computer" Type="My Computer">
  <Item Name="Tools" Type="Folder">
    <Item Name="Sub.vi" Type="VI" URL="/t/Sub.vi"/>
  </Item>
  <Item Name="Main.vi" Type="VI" URL="/t/Main.vi"/>
  <Item Name="Notes.txt" Type="Document" URL="/t/Notes.txt"/>
  <Item Name="Dependencies" Type="Dependencies">
    <Item Name="Used.vi" Type="VI" URL="/t/Used.vi"/>
  </Item>
  <Item Name="Build Specifications" Type="Build"/>
</Item>)";

// Goes down depth first and puts children in braces after their parent, as in
// Tools:Folder{Sub.vi:VI}, so that one comparison covers order, types and nesting.
std::string NamesBelow(const CProjectItem& parent) {
    std::string names;
    for (ProjectItemIterator children(&parent); const CProjectItem* const child = children.Next();) {
        names += (names.empty() ? "" : ", ") + child->GetName() + ":" + child->GetTypeName();
        if (const std::string below = NamesBelow(*child); !below.empty()) names += "{" + below + "}";
    }
    return names;
}

TEST(ProjectItem, StandsInTheTreeOfTheDocument) {
    const SmallProject project(kTree);
    EXPECT_EQ(NamesBelow(*project),
              "My Computer:My Computer{Tools:Folder{Sub.vi:VI}, Main.vi:VI, Notes.txt:Document, "
              "Dependencies:Dependencies{Used.vi:VI}, Build Specifications:Build}");
    EXPECT_EQ(project->CountSubtree(), 9u);
    CProjectItem* const target = project.Find("My Computer");
    CProjectItem* const sub = project.Find("Sub.vi");
    CProjectItem* const used = project.Find("Used.vi");
    EXPECT_EQ(sub->GetTarget(), target);
    // The project stands above the targets and so has none itself.
    EXPECT_EQ(project->GetTarget(), nullptr);
    // Sub.vi lies within a folder, yet gets the item that stands directly under its target.
    EXPECT_EQ(sub->GetDependenciesItem(), project.Find("Dependencies"));
    EXPECT_EQ(sub->GetBuildItem(), project.Find("Build Specifications"));
    EXPECT_EQ(project->FindTargetItem(), target);
    EXPECT_TRUE(used->IsUnderDependencies(true));
    EXPECT_FALSE(sub->IsUnderDependencies(true));
    bool allLead = true;
    // Only folders at the front count as leading. Tools is the last of them, and as Main.vi
    // follows, not all children lead.
    EXPECT_EQ(target->FindLastLeadingChild(&allLead), project.Find("Tools"));
    EXPECT_FALSE(allLead);
    EXPECT_EQ(project.Find("Tools")->GetFirstChildOtherThan(sub), nullptr);
    EXPECT_EQ(FindProjectItemByGUID(sub->GetGUID()), sub);
    EXPECT_EQ(FindProjectItemByGUID(project->GetGUID()), &*project);
}

TEST(ProjectItem, KeepsItsPlaceBesideTheProjectWhenToldSo) {
    const auto relative = [](const char* name, const char* url) {
        return std::string("<Item Name=\"") + name + "\" Type=\"VI\" URL=\"" + url +
               "\"><Property Name=\"ZD.PreserveRelativePath\" Type=\"Bool\">true</Property></Item>";
    };
    // The stored URL starts at the project file, the one that GetURL gives at its folder, so it
    // has one "../" less. For /lab/rig/p.qxproj, "../../shared/B.vi" becomes "../shared/B.vi",
    // which is /lab/shared/B.vi. The third has a symbolic path, which is left as it is apart from
    // the XML escapes.
    const struct {
        const char *stored, *url, *path;
    } cases[] = {{"../A.vi", "A.vi", "/lab/rig/A.vi"},
                 {"../../shared/B.vi", "../shared/B.vi", "/lab/shared/B.vi"},
                 {"/&lt;vilib&gt;/C.vi", "/<vilib>/C.vi", nullptr}};
    for (const auto& c : cases) {
        SmallProject project(relative("It.vi", c.stored), PathRef("/lab/rig/p.qxproj", PathRefFormatDisplay()));
        const CProjectItem* const item = project.Find("It.vi");
        std::string url, text;
        EXPECT_EQ(item->GetURL(&url), kHResultOK);
        EXPECT_EQ(url, c.url);
        const std::string path = item->GetResolvedPath().ToString(PathRefFormatDisplay());
        // Without an expected path the result is compared with itself, which can't fail.
        EXPECT_EQ(path, c.path ? c.path : path);
        EXPECT_EQ(WriteDocument(*project->GetDocument(), 0x22308000, &text), kHResultOK);
        // Writing has to give back the URL exactly as it was read, escapes included, or each
        // saving would alter the file.
        EXPECT_NE(text.find(std::string("URL=\"") + c.stored + '"'), text.npos) << text;
    }
}

// Children stay grouped by kind: folders, then files, then the dependencies. A move that asks for
// a place outside the group ends at the nearest place within it: a.vi before F becomes the first
// after the folders, and b.vi after D stays right before D.
TEST(ProjectItem, MovesToWhereItsKindStands) {
    const struct {
        const char* item;
        InsertAt at;
        const char* reference;
        const char* order;
    } moves[] = {
        {"a.vi", InsertAt::kEnd, nullptr, "F G b.vi a.vi D"}, {"a.vi", InsertAt::kTop, nullptr, "F G a.vi b.vi D"},
        {"a.vi", InsertAt::kBefore, "F", "F G a.vi b.vi D"},  {"b.vi", InsertAt::kBefore, "a.vi", "F G b.vi a.vi D"},
        {"b.vi", InsertAt::kAfter, "D", "F G a.vi b.vi D"},   {"F", InsertAt::kEnd, nullptr, "G F a.vi b.vi D"},
        {"G", InsertAt::kAfter, "b.vi", "F G a.vi b.vi D"},   {"G", InsertAt::kTop, nullptr, "G F a.vi b.vi D"},
    };
    for (const auto& move : moves) {
        // A new project for each move, so that each starts from F G a.vi b.vi D.
        const SmallProject project(R"(<Item Name="My Computer" Type="My Computer"><Item Name="F" Type="Folder"/>
            <Item Name="G" Type="Folder"/><Item Name="a.vi" Type="VI"/><Item Name="b.vi" Type="VI"/>
            <Item Name="D" Type="Dependencies"/></Item>)");
        CProjectItem* const item = project.Find(move.item);
        // The item is returned even when the move leaves the order as it was.
        EXPECT_EQ(item->MoveItem(move.at, move.reference ? project.Find(move.reference) : nullptr), item);
        std::string order;
        for (ProjectItemIterator all(project.Find("My Computer")); const CProjectItem* const one = all.Next();)
            order += (order.empty() ? "" : " ") + one->GetName();
        EXPECT_EQ(order, move.order) << move.item << " " << static_cast<int>(move.at);
    }
    // Otherwise the saved project couldn't be opened again.
    const SmallProject project(kTree);
    // The end is asked for, but the build item keeps the last place.
    project.Find("Dependencies")->MoveItem(InsertAt::kEnd);
    EXPECT_EQ(project.Find("Dependencies")->GetNextSibling(), project.Find("Build Specifications"));
}

TEST(ProjectItem, StaysWhereItIsWhenAMoveIsRefused) {
    const DebugCapture reports;
    const SmallProject project(R"(<Item Name="One" Type="My Computer"><Item Name="F" Type="Folder">
        <Item Name="G" Type="Folder"/></Item></Item><Item Name="Two" Type="My Computer"/>)");
    CProjectItem *const f = project.Find("F"), *const g = project.Find("G");
    // An item can't go to another target.
    EXPECT_EQ(f->MoveItem(InsertAt::kEnd, nullptr, project.Find("Two")), nullptr);
    // Nor below itself, which would cut the branch off from the tree and close it to a ring.
    EXPECT_EQ(f->MoveItem(InsertAt::kEnd, nullptr, g), nullptr);
    EXPECT_EQ(f->GetParent(), project.Find("One"));
    EXPECT_EQ(g->GetParent(), f);
}

TEST(ProjectItem, ComesFromTheDependenciesWhenItIsAdded) {
    const SmallProject project(R"(<Item Name="My Computer" Type="My Computer"><Item Name="F" Type="Folder"/>
        <Item Name="Dependencies" Type="Dependencies"><Item Name="a.vi" Type="VI" URL="/t/a.vi"/>
        <Item Name="b.so" Type="Document" URL="/t/b.so"/></Item></Item>)");
    CProjectItem* const parent = project.Find("F");
    // Both kinds are tried, as the item under the dependencies is found for VIs and for other
    // documents.
    for (const auto& [name, type] : {std::pair("a.vi", kItemTypeVI), std::pair("b.so", kItemTypeDocument)}) {
        CProjectItem *const known = project.Find(name), *added = nullptr;
        // The name is empty, so the path alone has to lead to the known item.
        EXPECT_EQ(parent->AddItem(type, "", PathRef(std::string("/t/") + name, PathRefFormatUnix()), &added), kErrNone);
        // The same item is moved, not a second one made, so pointers to it stay good.
        EXPECT_EQ(added, known);
        EXPECT_EQ(known->GetParent(), parent);
    }
    EXPECT_FALSE(project.Find("Dependencies")->GetFirstChild());
}

// Writes down what it hears.
class Witness : public OneFace<IqxProjectItemObserver, kIqxProjectItemObserverId> {
public:
    // One call gives one text that ends with a semicolon: added items with "+", removed ones with
    // "-", changed ones with the number of their kind. "2Toolbox2Newer.vi;" is thus a single call
    // with two renames.
    HResult OnItemsChanged(uint32_t addedCount, IqxProjectItem* const* added, uint32_t removedCount,
                           IqxProjectItem* const* removed, uint32_t changeCount,
                           IqxProjectItemChange* const* changes) override {
        for (uint32_t i = 0; i < addedCount; i++) heard += "+" + NameOf(added[i]);
        for (uint32_t i = 0; i < removedCount; i++) heard += "-" + NameOf(removed[i]);
        for (uint32_t i = 0; i < changeCount; i++) {
            InterfaceRef<IqxProjectItem> item;
            uint32_t kind = 0;
            changes[i]->GetItem(item.Var());
            changes[i]->GetKind(&kind);
            heard += std::to_string(kind) + NameOf(item.Get());
        }
        heard += ";";
        // Comes last, so that the hook finds this call already written down, and may remove items
        // without the loops above meeting them.
        if (whenCalled) whenCalled();
        return kHResultOK;
    }
    static std::string NameOf(IqxProjectItem* item) {
        wchar_t* name = nullptr;
        item->GetName(&name);
        return TakeWideStr(name);
    }
    std::string heard;
    std::function<void()> whenCalled;
};

TEST(ProjectItem, TellsObserversOfAllThatIsBelow) {
    const SmallProject project(kTree);
    const InterfaceRef<Witness> all(NewComObject<Witness>()), folders(NewComObject<Witness>());
    const int64_t cookie = project->AddObserver(all.Get());
    // With a list of one type, this observer hears of folders only: not of the new VI, nor of its
    // renaming.
    project->AddObserver(folders.Get(), 1, &kItemTypeFolder);
    CProjectItem* const tools = project.Find("Tools");
    CProjectItem* added = nullptr;
    EXPECT_EQ(tools->AddItem(kItemTypeVI, "New.vi", PathRef(), &added), kErrNone);
    EXPECT_EQ(all->heard, "+New.vi;");
    EXPECT_EQ(folders->heard, "");
    all->heard.clear();

    // Holds back the changes of the folder and of what is below it. At the end they arrive in one
    // call, in the order in which they were made.
    tools->DeferNotify();
    tools->SetName("Toolbox");
    added->SetName("Newer.vi");
    EXPECT_EQ(all->heard, "");
    tools->EndDeferNotify();
    EXPECT_EQ(all->heard, "2Toolbox2Newer.vi;");
    EXPECT_EQ(folders->heard, "2Toolbox;");
    all->heard.clear();

    {
        // Unlike the deferring above, this drops the notification: nothing follows when the block
        // ends.
        const NotifySuppression quiet(*tools);
        added->SetName("New.vi");
    }
    EXPECT_EQ(all->heard, "");
    tools->DeleteItem();
    // Children go before their parent, each with a call of its own, so an observer never hears of
    // a child whose folder is already reported as removed.
    EXPECT_EQ(all->heard, "-Sub.vi;-New.vi;-Toolbox;");
    EXPECT_EQ(project.Find("Toolbox"), nullptr);
    project->RemoveObserver(cookie);
}

// An observer that goes makes no other one miss anything, and one may remove the item, or the whole project.
TEST(ProjectItem, SurvivesWhatObserversDo) {
    {
        const SmallProject project(kTree);
        CProjectItem* const tools = project.Find("Tools");
        const InterfaceRef<Witness> first(NewComObject<Witness>()), second(NewComObject<Witness>());
        const int64_t cookie = tools->AddObserver(first.Get());
        tools->AddObserver(second.Get());
        // Takes itself off the list while that list is being gone through; the second must still
        // hear of the same change.
        first->whenCalled = [&] { tools->RemoveObserver(cookie); };
        second->whenCalled = [&] {
            // The condition ends the recursion. The inner SetName adds "2B;" to the text, which
            // then no longer matches.
            if (second->heard == "2A;") tools->SetName("B");
        };
        tools->SetName("A");
        EXPECT_EQ(first->heard, "2A;");
        EXPECT_EQ(second->heard, "2A;2B;");
        // Deletes the item from within its own SetName. The pointer can't be used afterwards, so
        // the check searches by name.
        second->whenCalled = [&] { tools->DeleteItem(); };
        second->heard.clear();
        tools->SetName("C");
        EXPECT_EQ(project.Find("C"), nullptr);
    }
    const SmallProject project(kTree);
    const InterfaceRef<Witness> witness(NewComObject<Witness>());
    project.Find("Tools")->AddObserver(witness.Get());
    // The observer sits on the folder, but a change of the VI below it is enough to set it off,
    // and the project closes while SetName is still running.
    witness->whenCalled = [&] { project->RemoveProject(); };
    project.Find("Sub.vi")->SetName("D");
    EXPECT_FALSE(project.IsOpen());
}

TEST(ProjectItem, IsDeletedWhenNobodyKeepsItAnyMore) {
    const SmallProject project(kTree);
    InterfaceRef<IqxProjectItem> kept;
    const InterfaceRef<Witness> witness(NewComObject<Witness>());
    project->AddObserver(witness.Get());
    CProjectItem* const sub = project.Find("Sub.vi");
    // Copied beforehand, as the item can't be asked for it after Destroy.
    const QXGuidType id = sub->GetGUID();
    EXPECT_EQ(CreateDestroyWrapper(sub, kept.Var()), kHResultOK);
    const DebugCapture reports;
    sub->Destroy();
    EXPECT_EQ(FindProjectItemByGUID(id), nullptr);
    // The wrapper is released only after the item can no longer be found, and that must not bring
    // the item back or fail.
    kept.Reset();

    // Files may say that two items are one.
    CProjectItem *const main = project.Find("Main.vi"), *const used = project.Find("Used.vi");
    // The order matters: the map entry is under the old ID, so it has to go before the ID changes
    // and be added again afterwards.
    project->RemoveItemFromMaps(*used);
    used->GetDataItem()->SetID(main->GetGUID());
    project->AddItemToMaps(*used);
    // The item that had the ID first keeps the entry.
    EXPECT_EQ(FindProjectItemByGUID(main->GetGUID()), main);
    used->DeleteItem();
    // Removing the second must not take along the entry of the first.
    EXPECT_EQ(FindProjectItemByGUID(main->GetGUID()), main);
}

// No time is measured, but the test would drag if each removal went through the siblings: that
// would be about 50 million steps for 10000 of them.
TEST(ProjectItem, OfTenThousandSiblingsGoesQuickly) {
    std::string items = "<Item Name=\"F\" Type=\"Folder\">";
    for (int i = 0; i < 10000; i++) items += "<Item Name=\"" + std::to_string(i) + "\" Type=\"VI\"/>";
    const SmallProject project(items + "</Item>");
    // The folder and its 10000 children. The project itself isn't counted here, as the 0 after the
    // deletion shows.
    EXPECT_EQ(project->CountItems(), 10001u);
    project.Find("F")->DeleteItem();
    EXPECT_EQ(project->CountItems(), 0u);
}

// As modules see it.

TEST(ProjectItemWrapper, FailsWhenItsItemHasGone) {
    const DebugCapture reports;
    const SmallProject project(kTree);
    InterfaceRef<IqxProjectItem> main, again, parent;
    CProjectItem* const item = project.Find("Main.vi");
    ASSERT_EQ(CProjectItem::GetWrapper(item, main.Var()), kHResultOK);
    ASSERT_EQ(CProjectItem::GetWrapper(item, again.Var()), kHResultOK);
    // An item has one wrapper at a time, so modules can compare pointers.
    EXPECT_EQ(main.Get(), again.Get());
    EXPECT_EQ(Witness::NameOf(main.Get()), "Main.vi");
    EXPECT_EQ(main->GetParent(parent.Var()), kHResultOK);
    EXPECT_EQ(Witness::NameOf(parent.Get()), "My Computer");

    const InterfaceRef<IqxProject> face(QueryFor<IqxProject>(main.Get(), kIqxProjectId));
    const InterfaceRef<IUnknown> one(QueryFor<IUnknown>(main.Get(), kIUnknownId));
    const InterfaceRef<IUnknown> other(QueryFor<IUnknown>(face.Get(), kIUnknownId));
    // COM demands that each interface of an object leads to the same IUnknown, even where the
    // interfaces are served by different parts.
    EXPECT_EQ(one.Get(), other.Get());

    InterfaceRef<IqxProjectPropertyBag> bag;
    // Fetched while the item exists, to see below that the bag fails as well once it has gone.
    EXPECT_EQ(main->GetPropertyBag(bag.Var()), kHResultOK);
    item->DeleteItem();
    EXPECT_FALSE(IsWrapperItemAlive(main.Get()));
    wchar_t* name = nullptr;
    EXPECT_EQ(main->GetName(&name), kHResultBadArg);
    EXPECT_EQ(bag->SetIntegerProperty(L"n", 1, 1), kHResultBadArg);
    // A failed call leaves the out parameter as it was.
    EXPECT_EQ(name, nullptr);
}

TEST(ProjectItemWrapper, FindsAndListsItems) {
    const SmallProject project(kTree);
    InterfaceRef<IqxProjectItem> root, found;
    CProjectItem::GetWrapper(&*project, root.Var());
    EXPECT_EQ(root->FindItemByName(L"Used.vi", found.Var()), kHResultOK);
    EXPECT_EQ(Witness::NameOf(found.Get()), "Used.vi");
    InterfaceRef<IqxEnumProjectItem> all;
    EXPECT_EQ(root->FindItemsByType(kItemTypeVI, all.Var()), kHResultOK);
    // The list was made with three VIs. The one deleted since is skipped, so 2 are fetched, and as
    // that is fewer than the 5 asked for, Next answers 1.
    project.Find("Main.vi")->DeleteItem();
    IqxProjectItem* items[5] = {};
    uint32_t fetched = 0;
    EXPECT_EQ(all->Next(5, items, &fetched), 1);
    EXPECT_EQ(fetched, 2u);
    // Each item that Next hands out comes with a reference that the caller has to release.
    for (uint32_t i = 0; i < fetched; i++) items[i]->Release();
}

TEST(ProjectItemWrapper, HasPropertiesThatObserversHearOf) {
    const SmallProject project(kTree);
    const InterfaceRef<Witness> witness(NewComObject<Witness>());
    project->AddObserver(witness.Get());
    InterfaceRef<IqxProjectPropertyBag> bag;
    ASSERT_EQ(NewItemPropertyBag(*project.Find("Main.vi"), bag.Var()), kHResultOK);
    // The property isn't there yet, which is answered with 1 and not with an error.
    EXPECT_EQ(bag->HasProperty(L"size"), 1);
    EXPECT_EQ(bag->SetIntegerProperty(L"size", 7, 1), kHResultOK);
    int32_t size = 0;
    EXPECT_EQ(bag->GetIntegerProperty(L"size", &size), kHResultOK);
    EXPECT_EQ(size, 7);
    wchar_t* text = nullptr;
    // The property holds an integer, and asking for it as a string fails instead of converting it.
    EXPECT_EQ(bag->GetStringProperty(L"size", &text), kHResultBadArg);
    // Kind 16, then the name. Setting the property notifies once, reading it not at all.
    EXPECT_EQ(witness->heard, "16Main.vi;");
}

TEST(ProjectItemWrapper, TakesNoTextThatWouldKeepTheProjectFromBeingSaved) {
    const SmallProject project(kTree, PathRef("/t/p.qxproj", PathRefFormatDisplay()));
    InterfaceRef<IqxProjectPropertyBag> bag;
    ASSERT_EQ(NewItemPropertyBag(*project.Find("Main.vi"), bag.Var()), kHResultOK);
    // A text that is saved has to be well-formed as a piece of XML: balanced tags and entities
    // pass, a bare ampersand or an end tag without its start does not. The last case shows that
    // the same text is accepted when it isn't saved.
    const struct {
        const wchar_t* text;
        uint32_t saved;
        HResult answer;
    } cases[] = {{L"<b>Tom &amp; J\u00e9r</b> x", 1, kHResultOK},
                 {L"", 1, kHResultOK},
                 {L"a\1b", 1, kHResultOK},  // which the file replaces
                 {L"Tom & Jerry", 1, kHResultBadArg},
                 {L"</a><a>", 1, kHResultBadArg},
                 {L"Tom & Jerry", 0, kHResultOK}};
    for (const auto& c : cases) {
        EXPECT_EQ(bag->SetString8Property(L"note", c.text, c.saved), c.answer) << Utf8FromWide(c.text);
        std::string file;
        // Written after each case, so that a refused text must have left nothing behind either.
        EXPECT_EQ(WriteDocument(*project->GetDocument(), 0x22308000, &file), kHResultOK);
    }
}

TEST(ProjectItemWrapper, GivesNoNameThatWouldKeepTheProjectFromBeingOpened) {
    const SmallProject project(R"(<Item Name="My Computer" Type="My Computer">
        <Item Name="One" Type="Folder"><Item Name="In" Type="Folder"/></Item><Item Name="Two" Type="Folder"/>
        <Item Name="web" Type="Hyperlink"/><Item Name="wiki" Type="Hyperlink"/></Item>)");
    // A name is refused when it is empty, or when a sibling of the same kind has it. A different
    // case, another kind or another parent makes it acceptable: "two" beside "Two", a hyperlink
    // called like a folder, and In, which lies within One.
    const struct {
        const char* item;
        const wchar_t* name;
        bool isGiven;
    } cases[] = {{"One", L"Two", false}, {"web", L"wiki", false}, {"One", L"", false}, {"My Computer", L"", false},
                 {"One", L"two", true},  {"web", L"Two", true},   {"In", L"Two", true}};
    for (const auto& c : cases) {
        CProjectItem* const item = project.Find(c.item);
        ASSERT_TRUE(item) << c.item;
        InterfaceRef<IqxProjectItem> wrapper;
        ASSERT_EQ(CProjectItem::GetWrapper(item, wrapper.Var()), kHResultOK);
        // The call succeeds even when the name is refused, so only the item's name tells what
        // happened.
        EXPECT_EQ(wrapper->SetName(c.name), kHResultOK);
        EXPECT_EQ(item->GetName(), c.isGiven ? Utf8FromWide(c.name) : c.item);
        // Puts the old name back directly on the item, so that the next case finds it.
        item->SetName(c.item);
    }
}

// Programs that alone hold the project refer to it: who deletes the item still works in the project.
TEST(ProjectItem, DoesNotTakeItsProjectAlongWhenItGoes) {
    const SmallProject project(kTree);
    // The only reference is on an item below the folder that is removed next, so it goes together
    // with that folder.
    project.Find("Sub.vi")->AddVIServerRef(1);
    project->StartNormalLifetimeManagement();
    project.Find("Tools")->RemoveItem();
    ASSERT_TRUE(project.IsOpen());
    EXPECT_FALSE(project.Find("Tools"));
    // Without the reference the project is allowed to close, but it hasn't done so by itself
    // during the removal.
    EXPECT_TRUE(project->MayClose());
}

}  // namespace
