// Programs and libraries that refer to each other in any way, come and go in any order. Whoever is told of a change
// knows then what it would find out by itself.
#include <algorithm>

#include "Fuzz.h"
#include "abilities/InterfaceLinkObj.h"
#include "execsys/LoadingPrograms.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/LibraryLoading.h"
#include "linker/CloseOperation.h"
#include "linker/LinkRef.h"
#include "linker/LoadState.h"
#include "linker/RenameVI.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "linker/VILoad.h"
#include "panel/PanelLoading.h"
#include "saveload/SavedVI.h"
#include "tdcore/QualifiedName.h"
#include "vi/VIDisposal.h"

namespace {

constexpr char kLibrary[] = "Tools.qxlib", kControls[] = "Knob.qxxc";

// SaveAll writes a random set of files that refer to each other, the fuzz test loads, renames and
// closes them step by step, and ExpectAllIsKnown checks the link objects in memory after each
// step.
class LinksThreadTest : public LoadingProgramsThreadTest {
protected:
    struct Item {
        std::string file, owner;
        bool isControl;
        // The name that links use: c.vi of the library is "Tools.qxlib:c.vi", while a.vi without
        // an owner is just "a.vi".
        std::string Name() const { return owner.empty() ? file : owner + ":" + file; }
    };
    // All files lie side by side in one folder, whatever their owner. Members of kLibrary are
    // listed there as plain VIs, those of kControls as abilities.
    const std::vector<Item> items = {
        {"a.vi", "", false},
        {"b.vi", "", false},
        {"c.vi", kLibrary, false},
        {"d.vi", kLibrary, false},
        {"t.ctl", "", true},
        {"u.ctl", kLibrary, true},
        {"Data.ctt", kControls, true},
        {"State.ctt", kControls, true},
        {"Facade.vit", kControls, false},
        {"Init.vit", kControls, false},
    };
    // The instance has no file of its own: PutInto stores it inside a.vi, and its path continues
    // behind that file, as "a.vi/One".
    static constexpr char kInstance[] = "a.vi:Instance:One";
    LinkIdentity Id(const Item& item) { return LinkId(item.Name().c_str(), *context, (folder / item.file).c_str()); }
    LinkIdentity Id(const char* library) { return LinkId(library, *context, (folder / library).c_str()); }

    // A reference of any type to anything. What stands behind it: b, w, o a byte and words with 0 and 1; r flags; g an
    // id; p no path; n, f the names and the path of a VI; a padding to 4.
    void AddLink(SavedLinks& links, FuzzRandom& random) {
        // One row for each type of link: whether it is saved with a TDImpPtr (Add) or without one
        // (AddBasic), and the fields that follow, a letter each in their order. VIVI stands twice,
        // so it is drawn in 2 of 14 cases.
        static constexpr struct {
            char type[5];
            bool hasType;
            const char* more;
        } kTypes[] = {{"VIVI", true, "b"},     {"VIVI", true, "b"},        {"VIPR", true, ""},
                      {"VICC", true, ""},      {"VIIV", true, "wpb"},      {"BSVR", true, "r"},
                      {"VILB", false, ""},     {"VIXC", false, "www"},     {"VIGV", true, "g"},
                      {"IVOV", false, ""},     {"VIQL", false, "oonfwaw"}, {"TDCC", true, "oop"},
                      {"XCXI", true, "oowww"}, {"HXCI", true, "oowww"}};
        const auto& [type, hasType, more] = kTypes[random() % std::size(kTypes)];
        const Item& item = items[random() % items.size()];
        std::string name = item.Name(), path = folder / item.file;
        // Of twelve draws, 0 and 2 lead to kControls, 1 to kLibrary, 3 and 4 to the instance, 5 to
        // a missing file and the other six to the item. A link of type kVIToXCtl goes to a library
        // whatever was drawn.
        if (const uint32_t other = random() % 12; other < 3 || FourCC(type) == kVIToXCtl) {
            name = other % 2 ? kLibrary : kControls;
            path = folder / name;
        } else if (other < 5) {
            name = kInstance;
            path = folder / "a.vi/One";
        } else if (other == 5) {
            // This name is never saved, and its path has no folder, so the link leads nowhere.
            name = path = "gone.vi";
        }
        if (hasType)
            links.Add(type, name.c_str(), 0, TDImpPtr(), path.c_str());
        else
            links.AddBasic(type, name.c_str(), 0, path.c_str());
        QXDataWriter& out = links.writer;
        // Writes the fields that the type needs, since a reader would otherwise take the next
        // link's bytes for them. For "oop" that is 1, 1 and an empty path.
        for (const char* one = more; *one; one++) {
            if (*one == 'b') out.WriteUInt8(0);
            if (*one == 'w' || *one == 'o') out.WriteUInt32(*one == 'o');
            if (*one == 'r') out.WriteUInt32(random() % 2 * VIToStaticVILinkRef::kIsCalled);
            if (*one == 'g') out.WriteBytes("01234567-89ab-cdef-0123-456789abcdef", 36);
            if (*one == 'p') out.WritePath(nullptr);
            // A byte with the length 4 and then the four characters of the name, five bytes in
            // all.
            if (*one == 'n') out.WriteBytes("\4b.vi", 5);
            if (*one == 'f') out.WritePath(AutoPath(P(folder / "b.vi")));
            if (*one == 'a') out.Align(4);
        }
    }
    // Stores the file of one VI as a resource in the file of another: VINS 0 is the list of names
    // and VINS 1 the instance itself.
    void PutInto(const char* owner, const char* instance) {
        // SaveAll leaves files out by chance, and without either of them there is nothing to put
        // together.
        if (!std::filesystem::exists(folder / owner) || !std::filesystem::exists(folder / instance)) return;
        PathRef path = P(folder / owner);
        uint32_t file = 0;
        ASSERT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
        // The size 8 is given because the text contains zeros: four bytes for the count 1, then
        // the length 3 and "One".
        std::string list("\0\0\0\1\3One", 8);
        // The name gets a field of 256 bytes behind the four of the count, filled up with zeros.
        list.resize(4 + 256);
        EXPECT_EQ(0, RAdd(HandleOf(list), file, FourCC("VINS"), 0, nullptr));
        EXPECT_EQ(0, RAdd(HandleOf(folder.Read(instance)), file, FourCC("VINS"), 1, nullptr));
        EXPECT_EQ(0, RCloseFile(file));
    }
    // Ends behind "Type=", so the caller has to add the type in quotes and close the tag.
    static std::string BeginItem(const std::string& file) {
        return "<Item Name=\"" + file + "\" URL=\"../" + file + "\" Type=";
    }
    // The ability's name is the file's name up to its first dot: "Facade.vit" gives "Facade".
    static std::string RoleOf(const std::string& file) {
        return BeginItem(file) + "\"Ability VI\"><Property Name=\"ZD.XItem.Name\" Type=\"Str\">" +
               file.substr(0, file.find('.')) + "</Property></Item>\n";
    }
    static std::string LibraryText(const std::string& tag, const std::string& items) {
        return "<?xml version='1.0' encoding='UTF-8'?>\n<" + tag + " QXVersion=\"22308000\">\n" + items + "</" + tag +
               ">";
    }
    // Some are missing, don't say where they belong, or are damaged.
    void SaveAll(FuzzRandom& random) {
        std::string members, roles;
        for (const Item& item : items) {
            // A file of an earlier call must not stay when this one leaves it out.
            std::filesystem::remove(folder / item.file);
            // One file in twelve is missing. Of the owned ones that are saved, one in twelve has
            // no link to its owner, though the owner is still named in it, and one file in twenty
            // carries a link of an unknown type.
            if (random() % 12) {
                const bool isMember = !item.owner.empty() && random() % 12, isDamaged = random() % 20 == 0;
                const uint32_t others = random() % 4;
                const std::string library = folder / item.owner;
                SavedMore more;
                more.kind = item.isControl ? kControlVI : kStandardVI;
                more.owner = item.owner;
                // Has to equal the number of links that addLinks writes: three random ones and the
                // one to the owner make 4.
                more.links = others + isMember + isDamaged;
                more.addLinks = [&](SavedLinks& links) {
                    if (isMember) links.AddBasic("VILB", item.owner.c_str(), 0, library.c_str());
                    for (uint32_t i = 0; i < others; i++) AddLink(links, random);
                    if (isDamaged) links.AddBasic("????", "a.vi", 0);
                };
                SaveVI<LoadedVI::Run>(folder, item.file.c_str(), 1, nullptr, 0, false, false, more);
            }
            // Drawn apart from what the file itself says, so a library can list a file that is
            // missing, or not list one that names it as its owner.
            if (item.owner.empty() || random() % 12 == 0) continue;
            if (item.owner == kLibrary)
                members += BeginItem(item.file) + "\"VI\"/>\n";
            else
                roles += RoleOf(item.file);
        }
        // Comes after the loop because both files have to be complete: saving a.vi later would
        // drop the instance, and b.vi is copied as it is now.
        PutInto("a.vi", "b.vi");
        folder.Write(kLibrary, LibraryText("Library", members));
        folder.Write(kControls, LibraryText("DIdereda", roles));
    }

    std::vector<VirtualInstrument*> InMemory() {
        std::vector<VirtualInstrument*> all;
        for (LinkObj* const object : ListLinkObjs(kAnyVILink, *context)) all.push_back(object->GetVI());
        return all;
    }
    // What items know of each other is what they find when they look again.
    void ExpectAllIsKnown(const std::string& after) {
        const auto state = [](const LinkObj& object) {
            return object.GetIdentity().GetDisplayString() + (object.IsBroken() ? " broken" : "") +
                   (object.IsBad() ? " bad" : "") + (object.GetVI() && object.GetVI()->GetExecState() ? " runs" : "");
        };
        std::vector<std::string> before, now;
        const std::vector<LinkObj*> all = ListLinkObjs(kAnyLinkKind, *context);
        // All states are taken before the first test, because testing one object may change others
        // that refer to it.
        for (const LinkObj* const one : all) before.push_back(state(*one));
        for (LinkObj* const one : all) one->TestBroken();
        for (const LinkObj* const one : all) now.push_back(state(*one));
        EXPECT_EQ(before, now) << after;
        for (LinkObj* const one : all) {
            // Parts are skipped here, as they are looked at together with their whole below.
            if (one->GetRealLinkObj() != one) continue;
            std::vector<LinkObj*> used{one};
            // Adds what a part refers to, but only over references that make the referring object
            // bad, and each object once. So circles end: a calls b and b calls a gives just these
            // two.
            const auto use = [&](const LinkObj& part) {
                for (const LinkRef* const ref : part.GetHeldLinkRefs()) {
                    LinkObj* const other = ref->MakesReferBad() ? ref->GetRefee()->GetRealLinkObj() : nullptr;
                    if (other && std::ranges::find(used, other) == used.end()) used.push_back(other);
                }
            };
            // Goes by index because use appends to the vector while it is walked, which would
            // invalidate iterators.
            for (size_t i = 0; i < used.size(); i++) {
                const LinkObj& whole = *used[i];
                use(whole);
                for (const LinkObj* const part : whole.GetParts()) use(*part);
            }
            const bool isBad = std::ranges::any_of(used, [](const LinkObj* other) { return other->IsBroken(); });
            EXPECT_EQ(isBad, one->IsBad()) << one->GetIdentity().GetDisplayString() << " after " << after;
        }
    }
    TempFolder folder;
    StartTypes types;
};

TEST_F(LinksThreadTest, AnyLinksFuzzTest) {
    Fuzz(15, [this](FuzzRandom& random) {
        SaveAll(random);
        // Collects the steps as text, such as "load a.vi; events; ", so that a failure shows how
        // to get there.
        std::string all;
        // Stops at the first failure, so the text ends with the step that caused it.
        for (int step = 0; step < 8 && !HasFailure(); step++) {
            // Listed anew in each step, since the step before may have freed VIs.
            const std::vector<VirtualInstrument*> vis = InMemory();
            // Without a VI in memory the cases that need one do nothing, but the check still runs.
            VirtualInstrument* const vi = vis.empty() ? nullptr : vis[random() % vis.size()];
            const LoadStateScope load(LinkIdentity(), kLoadQuietly | kLoadSearchesNot);
            MgErr err = 0;
            switch (random() % 11) {
                case 0:
                case 1:
                case 2: {
                    const Item& item = items[random() % items.size()];
                    all += "load " + item.file + "; ";
                    // The error is ignored, because missing and damaged files are part of the
                    // game; only the state afterwards counts.
                    LoadVIByIdentity(Id(item), kLoadQuietly | kLoadSearchesNot, &err);
                    break;
                }
                case 3: {
                    const char* const library = random() % 2 ? kLibrary : kControls;
                    all += std::string("load ") + library + "; ";
                    LoadQXLibraryFile(&err, Id(library), load.Get());
                    break;
                }
                case 4:
                    all += "events; ";
                    // Posted work is delivered only when this case is drawn, so other steps also
                    // run while some is still waiting.
                    DeliverWhatIsPosted();
                    break;
                case 5:
                    if (!vi) break;
                    // The name is noted before the call, since the VI may be gone after it.
                    all += "close " + vi->Identity().GetDisplayString() + "; ";
                    CloseVI(*vi);
                    break;
                case 6:
                    if (!vi) break;
                    all += "rename " + vi->Identity().GetDisplayString() + "; ";
                    // The new name may be one that another item has. The AutoPath is a temporary
                    // that lives until the call returns, so its pointer holds that long.
                    ChangeVINameFromString(*vi, random() % 2 ? "new.vi" : items[random() % items.size()].file,
                                           random() % 2 ? nullptr : AutoPath(P(folder / "new.vi")).Get());
                    break;
                case 7: {
                    const std::vector<LinkObj*> libraries = ListLinkObjs(kLibraryLink, *context);
                    if (libraries.empty()) break;
                    auto* const library = static_cast<QXLibrary*>(libraries[random() % libraries.size()]);
                    all += "rename " + library->GetIdentity().GetDisplayString() + "; ";
                    // Either library may get either name, so the control's library can end up
                    // under the name of the other. A refused rename is fine.
                    library->RenameTo(Id(random() % 2 ? "Other.qxlib" : kLibrary));
                    break;
                }
                case 8:
                    all += "load the instance; ";
                    LoadVIByIdentity(LinkId(kInstance, *context, (folder / "a.vi/One").c_str()),
                                     kLoadQuietly | kLoadSearchesNot, &err);
                    break;
                case 9:
                    if (!vi) break;
                    all += "close anyway " + vi->Identity().GetDisplayString() + "; ";
                    CloseAnyway({vi});
                    break;
                default:
                    if (!vi) break;
                    all += "panel of " + vi->Identity().GetDisplayString() + "; ";
                    LoadPanelHeap(*vi);
            }
            // Nothing is delivered before the check, so what objects know has to be right at once
            // and not only after events.
            ExpectAllIsKnown(all);
        }
        // After VIs, posted work and libraries are cleared away in this order, no link object may
        // be left; one that stays would also disturb the next round.
        CleanUpTestSet(*context);
        DeliverWhatIsPosted();
        CloseUnusedLibraries();
        for (const uint32_t kind : {kAnyVILink, kLibraryLink})
            for (const LinkObj* const left : ListLinkObjs(kind, *context))
                ADD_FAILURE() << left->GetIdentity().GetDisplayString() << " stays after " << all;
    });
}

// A member that was added but never looked for doesn't break its library; renaming makes the
// library look, and then it has to notice.
TEST_F(LinksThreadTest, RenamedLibraryKnowsThatAMemberIsMissing) {
    std::string roles;
    for (const Item& item : items) {
        // Only the four members of kControls are saved, complete and undamaged, so the library
        // loads unbroken.
        if (item.owner != kControls) continue;
        SavedMore more;
        more.kind = item.isControl ? kControlVI : kStandardVI;
        more.owner = item.owner;
        more.links = 1;
        more.addLinks = [&](SavedLinks& links) { links.AddBasic("VILB", kControls, 0, (folder / kControls).c_str()); };
        SaveVI<LoadedVI::Run>(folder, item.file.c_str(), 1, nullptr, 0, false, false, more);
        roles += RoleOf(item.file);
    }
    folder.Write(kControls, LibraryText("DIdereda", roles));
    const LoadStateScope load(LinkIdentity(), kLoadQuietly | kLoadSearchesNot);
    MgErr err = 0;
    QXLibrary* const library = LoadQXLibraryFile(&err, Id(kControls), load.Get());
    ASSERT_TRUE(library) << err;
    LibraryItem* method = nullptr;
    // No such file is saved. The name carries the library's old name, which the rename has to
    // replace.
    const LinkIdentity gone = LinkId("Knob.qxxc:gone.vi", *context, (folder / "gone.vi").c_str());
    ASSERT_EQ(0, library->AddItem(library->root, GetItemTypeFromName("Method VI"), "gone.vi", gone, &method));
    ASSERT_FALSE(library->IsBroken()) << "nobody has looked for it yet";
    EXPECT_EQ(0, library->RenameTo(Id("Other.qxxc")));
    EXPECT_TRUE(library->IsBroken());
    CleanUpTestSet(*context);
    DeliverWhatIsPosted();
    CloseUnusedLibraries();
}

}  // namespace
