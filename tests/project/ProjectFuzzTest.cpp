// Observers that do whatever they like with a project while they hear of its changes, and keep what they hear of.
#include <array>
#include <functional>

#include "FuzzTexts.h"
#include "SmallProject.h"
#include "debugger/ErrorTools.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/QXLibrary.h"
#include "project/InstalledProject.h"
#include "project/ProjectItemFiles.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "saveload/SavedVI.h"

namespace {

// Gives the hook one call per added or removed item, with true for the removed ones. A
// notification that has neither, such as one of mere changes, still calls it once with nullptr, so
// a rename also gives the hook a chance to act.
class Wild : public OneFace<IqxProjectItemObserver, kIqxProjectItemObserverId> {
public:
    HResult OnItemsChanged(uint32_t addedCount, IqxProjectItem* const* added, uint32_t removedCount,
                           IqxProjectItem* const* removed, uint32_t, IqxProjectItemChange* const*) override {
        // Tested only once, before the loops, so the hook must not be cleared from within its own
        // call.
        if (whenCalled) {
            for (uint32_t i = 0; i < addedCount; i++) whenCalled(added[i], false);
            for (uint32_t i = 0; i < removedCount; i++) whenCalled(removed[i], true);
            if (!addedCount && !removedCount) whenCalled(nullptr, false);
        }
        return kHResultOK;
    }
    // The tests put lambdas here that capture their locals by reference, so it has to be emptied
    // before those locals go.
    std::function<void(IqxProjectItem*, bool)> whenCalled;
};

// Two targets make moves from one to the other possible, and the name v stands twice under My
// Computer, so that searches by name meet duplicates. Folder, VI, variable, dependencies and build
// items are all there for the random picks.
constexpr char kTree[] = R"(<Item Name="My Computer" Type="My Computer">
    <Item Name="F" Type="Folder"><Item Name="a.vi" Type="VI" URL="/t/a.vi"/><Item Name="G" Type="Folder"><Item Name="v" Type="Variable"/></Item></Item>
    <Item Name="b.vi" Type="VI" URL="/t/b.vi"/><Item Name="v" Type="Variable"/>
    <Item Name="Dependencies" Type="Dependencies"><Item Name="c.vi" Type="VI" URL="/t/c.vi"/></Item><Item Name="Build" Type="Build"/></Item>
    <Item Name="Other" Type="My Computer"><Item Name="H" Type="Folder"/><Item Name="w" Type="Variable"/></Item>)";

TEST(ProjectFuzz, SurvivesWildObservers) {
    Fuzz(300, [](FuzzRandom& random) {
        // Both stand outside the inner block and so outlive the project. Wrappers still in here at
        // the end of a round are released when their project is already gone.
        std::vector<InterfaceRef<IqxProjectItem>> kept;
        const InterfaceRef<Wild> wild(NewComObject<Wild>());
        {
            SmallProject project(kTree);
            int32_t depth = 0;
            // The list is fetched anew for each pick, since the action before may have removed
            // items. An empty project gives nullptr.
            const auto any = [&]() -> CProjectItem* {
                std::vector<CProjectItem*> all = project->GetItemsByGUID();
                return all.empty() ? nullptr : all[random() % all.size()];
            };
            // One random step. It also runs from within the notifications of another step, so
            // nothing it found out earlier can be taken for granted after a call that notifies.
            const auto act = [&] {
                if (!project.IsOpen()) return;
                CProjectItem* const item = any();
                if (!item) return;
                CProjectItem* out = nullptr;
                InterfaceRef<IqxProjectItem> wrapper;
                CProject::Wanted wanted;
                // Cases 2 and 3 share the move, which makes it twice as likely as the others;
                // default stands for 12 alone.
                switch (random() % 13) {
                    case 0:
                        // Only five names, n0 to n4, so that items often get a name that another
                        // one has.
                        item->SetName("n" + std::to_string(random() % 5));
                        break;
                    case 1:
                        item->AddItem(random() % 2 ? kItemTypeFolder : kItemTypeVariable, random() % 3 ? "v" : "",
                                      PathRef(), &out);
                        break;
                    case 2:
                    case 3:
                        // Reference and new parent are each nullptr about half the time and
                        // otherwise picked at random, so the item itself, its own children or
                        // items of the other target can turn up there.
                        item->MoveItem(InsertAt(random() % 4), random() % 2 ? any() : nullptr,
                                       random() % 2 ? any() : nullptr);
                        break;
                    case 4:
                        item->DeleteItem();
                        break;
                    case 5:
                        // Item may be gone after this or the deletion above, which is why nothing
                        // after the switch uses it.
                        item->Destroy();
                        break;
                    case 6:
                        item->SetURL(PathRef("/t/" + std::to_string(random() % 4) + ".vi", PathRefFormatUnix()));
                        break;
                    case 7:
                        item->AddItemForPath(PathRef(random() % 2 ? "/t/c.vi" : "/t/z.vi", PathRefFormatUnix()), &out);
                        break;
                    case 8:
                        // A result of zero is success, and only then is there a wrapper to move
                        // into the list.
                        if (!CProjectItem::GetWrapper(item, wrapper.Var())) kept.push_back(std::move(wrapper));
                        break;
                    case 9:
                        item->GetDependenciesItem();
                        item->GetBuildItem();
                        break;
                    case 10:
                        // May drop the last reference to a wrapper in the midst of a notification,
                        // when this step was started by the hook.
                        if (!kept.empty()) kept.erase(kept.begin() + int64_t(random() % kept.size()));
                        break;
                    case 11:
                        // Without a parent, the search gets no place to start from, only name,
                        // type and scope.
                        wanted.parent = random() % 2 ? item : nullptr;
                        wanted.name = "v";
                        wanted.type = &kItemTypeVariable;
                        wanted.inScope = random() % 2;
                        project->FindExistingProjectItem(wanted);
                        break;
                    default:
                        item->AddObserver(wild.Get());
                }
                // Asked again, because the step itself or an observer during it may have closed
                // the project or emptied the list.
                if (!project.IsOpen() || kept.empty()) return;
                // What is kept is asked.
                IqxProjectItem* const one = kept[random() % kept.size()].Get();
                wchar_t* name = nullptr;
                // The wrapper's item may have gone long ago. The answers here and below are not
                // compared with anything: what counts is that asking comes to an end without a
                // crash.
                one->GetName(&name);
                TakeWideStr(name);
                InterfaceRef<IqxProjectItem3> more;
                if (!one->QueryInterface(kIqxProjectItem3Id, reinterpret_cast<void**>(more.Var()))) {
                    InterfaceRef<IqxProjectItem> parent;
                    more->GetParent(parent.Var());
                    InterfaceRef<IqxProjectItem> target, next;
                    more->GetTarget(target.Var());
                    more->GetNextSibling(next.Var());
                }
            };
            // About one item in four is kept, removed ones too, and that before the depth is
            // looked at, so the deepest calls also keep items.
            wild->whenCalled = [&](IqxProjectItem* item, bool) {
                if (item && random() % 4 == 0) kept.push_back(InterfaceRef<IqxProjectItem>::Share(item));
                // Limits the nesting: a step from the loop runs at depth 0, its notifications may
                // start steps at 1, 2 and 3, and at 3 the hook returns. Of the calls that get this
                // far, one in three acts.
                if (depth > 2 || random() % 3) return;
                depth++;
                act();
                depth--;
            };
            // Registered at the root from the start; the default case adds the same observer to
            // single items as well.
            project->AddObserver(wild.Get());
            for (int32_t i = 0; i < 60; i++) act();
            // Half the rounds release the wrappers while the project is still there, the other
            // half only after it has gone.
            if (random() % 2) kept.clear();
            // The project was declared before depth, any and act, so it is destroyed after them. A
            // notification during its end would otherwise call a lambda whose captures are gone.
            wild->whenCalled = nullptr;
        }
    });
}

// Projects as files have them, with items left out, doubled and in other places.
TEST(ProjectFuzz, TreesOfAnyFile) {
    std::string sound = kTree;
    // Puts each tag on a line of its own, as lines are the pieces that get rearranged. With "><"
    // at 10, at becomes 11, the newline goes in there, and the search goes on behind the ">".
    for (size_t at = 0; (at = sound.find("><", at)) != sound.npos;) sound.insert(++at, "\n");
    sound +=
        "\n<Property Name=\"ZD.Project.Description\" Type=\"Str\">says</Property>\n<Item Name=\"L.qxlib\" "
        "Type=\"Library\" URL=\"/t/L.qxlib\"/>";
    uint32_t loaded = 0;
    const uint32_t all = Fuzz(400, [&](FuzzRandom& random) {
        const std::string items = Rearranged(sound, "\n", random);
        std::shared_ptr<CProjectData> document;
        // Many arrangements are no longer well-formed, for instance when an end tag is lost. Those
        // are left out here, before a project is made of them.
        if (LoadDomFromBuffer(PathRef(), "<Project Type=\"Project\" QXVersion=\"22308000\">" + items + "</Project>",
                              &document))
            return;
        loaded++;
        SmallProject project(items);
        // Each name may be missing or stand several times after the rearranging, hence the test
        // for nullptr.
        for (const char* name : {"F", "a.vi", "v", "Dependencies"}) {
            CProjectItem* const item = project.Find(name);
            if (!item) continue;
            item->GetDependenciesItem();
            item->GetBuildItem();
            CProjectItem* out = nullptr;
            item->AddItem(kItemTypeFolder, "new", PathRef(), &out);
            item->SetName("other");
            // Comes last, since item must not be used after it.
            if (random() % 2) item->DeleteItem();
        }
    });
    // Makes sure that the test still tests something: with 400 rounds, at least 21 documents must
    // have been loaded.
    EXPECT_LT(all / 20, loaded);
}

// Members that are moved between libraries and folders, and removed, also by who hears of it.
using ProjectLibrariesFuzzTest = InstalledProjectTest;
TEST_F(ProjectLibrariesFuzzTest, MembersComeAndGo) {
    // Holds for the whole test and is set back at its end. An ASSERT in the lambda below leaves
    // only that round, so the line that sets it back is still reached.
    gDebugSwitches.unattended = 1;
    constexpr std::array kVIs = {"a.vi", "b.vi", "c.vi", "d.vi"};
    for (const char* const vi : kVIs) SaveVI<LoadedVI::Run>(folder, vi, 1, nullptr, 0, true);
    // Ends right after "Type=", and the caller adds the quoted type and the end of the tag: for
    // d.vi and VI this gives <Item Name="d.vi" URL="../d.vi" Type="VI"/>.
    const auto file = [&](const char* name) {
        return "<Item Name=\"" + std::string(name) + "\" URL=\"../" + name + "\" Type=";
    };
    const auto write = [&](const char* name, const std::string& items) {
        folder.Write(name, "<Library QXVersion=\"22308000\">" + items + "</Library>");
    };
    write("Inner.qxlib", file("d.vi") + "\"VI\"/>");
    write("One.qxlib",
          "<Item Name=\"Box\" Type=\"Folder\">" + file("a.vi") + "\"VI\"/></Item>" + file("b.vi") + "\"VI\"/>");
    // Starts without members, as a place that others can be moved to.
    write("Two.qxlib", "");
    // The outer item stays open here; its end tag is added when the project is opened. c.vi
    // belongs to none of the libraries.
    std::string items = "<Item Name=\"My Computer\" Type=\"My Computer\"><Item Name=\"Set\" Type=\"Folder\"/>" +
                        file("c.vi") + "\"VI\"/>";
    for (const char* const library : {"One.qxlib", "Two.qxlib", "Inner.qxlib"})
        items += file(library) + "\"Library\"/>";
    Fuzz(10, [&](FuzzRandom& random) {
        CProject* const project = Open(items + "</Item>");
        ASSERT_TRUE(project);
        // Tells whether the project is still there: the raw pointer project must not be used once
        // the pointer in here is null.
        const std::shared_ptr<CProjectItem*> life = project->GetLife();
        std::string all;
        // Needs a list that isn't empty, or the remainder would be a division by zero. The step
        // below tests for that first.
        const auto any = [&] {
            const std::vector<CProjectItem*> list = project->GetItemsByGUID();
            return list[random() % list.size()];
        };
        const auto act = [&] {
            if (!*life || project->GetItemsByGUID().empty()) return;
            CProjectItem *const item = any(), *const other = any();
            if (item->IsOfType(kItemTypeThisMachine)) return;
            CProjectItem* out = nullptr;
            const uint32_t what = random() % 6;
            // Noted before the step is done, as the item and its name may be gone afterwards.
            // "move" stands twice so that the texts match the numbers 2 and 3.
            all += std::array{"destroy ", "delete ", "move ", "move ", "follow ", "add to "}[what] + item->GetName();
            if (what == 2 || what == 3) all += " to " + other->GetName();
            all += "; ";
            // Fetched while the item is certain to exist. Only one of the steps below runs, so it
            // isn't used after a removal.
            LibraryItem* const member = item->GetLibraryMembership();
            if (what == 0) item->Destroy();
            if (what == 1) item->DeleteItem();
            if (what == 2 || what == 3) item->MoveItem(InsertAt(random() % 4), random() % 2 ? any() : nullptr, other);
            if (what == 4 && member) member->library.ItemsChanged();
            if (what == 5) item->AddItemForPath(PathRef(folder / kVIs[random() % 4], PathRefFormatUnix()), &out);
        };
        const InterfaceRef<Wild> wild(NewComObject<Wild>());
        int depth = 0;
        wild->whenCalled = [&](IqxProjectItem*, bool) {
            // Allows two levels of steps within the one from the loop, each started by one call in
            // three.
            if (depth > 1 || random() % 3) return;
            depth++;
            act();
            depth--;
        };
        if (random() % 2) project->AddObserver(wild.Get());
        for (int i = 0; i < 12; i++) act();
        // From here on the project is closed, and what it tells its observers meanwhile must not
        // start new steps.
        wild->whenCalled = nullptr;
        // A step may already have ended the project.
        if (*life) project->EndCreation();
        PumpThrice();
        EXPECT_TRUE(CProject::All().empty()) << all;
        // A library that outlives its project is a failure, reported with the steps that led
        // there.
        for (const LinkObj* const left : ListLinkObjs(FourCC("LIBR")))
            ADD_FAILURE() << left->GetIdentity().GetDisplayString() << " stays after " << all;
    });
    gDebugSwitches.unattended = 0;
}

}  // namespace
