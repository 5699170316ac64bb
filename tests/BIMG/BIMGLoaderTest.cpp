/*
 * Builds images of saved VIs, writes them to a temporary folder as programs, packed libraries or
 * zips, and checks how they load, link, run, unload and fail. The VIs are saved with a number, and
 * running one leaves it in gFound, so a test can tell which VI, and which version of it, ran. The
 * fixture's Load goes straight to LoadFromImage, while other cases come in by identity, by path or
 * through an opened reference. Where a test looks at what is left after a release, it first calls
 * DeliverWhatIsPosted. Three plain tests at the end need no image file.
 */
#include "BIMG/BIMGLoader.h"

#include <thread>

#include "AppTexts.h"
#include "BIMG/BIMGBoundFile.h"
#include "BIMG/BIMGLoaderManager.h"
#include "BIMG/SavedImage.h"
#include "Fuzz.h"
#include "UDClass/SavedClasses.h"
#include "archives/OpenArchives.h"
#include "archives/ProgramZip.h"
#include "archives/QXFileContainer.h"
#include "archives/QXLibp.h"
#include "archives/QXZip.h"
#include "context/Contexts.h"
#include "context/QXTarget.h"
#include "editor/BuiltApplication.h"
#include "editor/OpenInstrument.h"
#include "editor/ProgressProc.h"
#include "execsys/LoadingPrograms.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/CloseOperation.h"
#include "linker/ExplainVI.h"
#include "linker/FileKind.h"
#include "linker/FileLocator.h"
#include "linker/LibraryTargets.h"
#include "linker/LinkObj.h"
#include "linker/LoadState.h"
#include "linker/ProgramFileTypes.h"
#include "linker/SearchIndex.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "panel/PanelLoading.h"
#include "panelmenus/MenuFiles.h"
#include "panelmenus/RunTimeMenus.h"
#include "qxrt/Contexts.h"
#include "qxrt/Loading.h"
#include "qxrt/References.h"
#include "qxrt/ResourceLists.h"
#include "qxrt/Time.h"
#include "saveload/VIFileInfo.h"
#include "server/MethodCalls.h"
#include "server/References.h"
#include "server/VIProperties.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDFunction.h"
#include "typedesc/InstrTypes.h"
#include "vi/BadVI.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

// The number of the VI that ran last. The fixture zeroes it before each test; a test that runs
// several VIs must read or clear it between the runs, or an old value could pass for a new one.
std::atomic<int32_t> gFound;

// The code that the saved VIs run. States other than kDiagram go on to LoadedVI::Run; at kDiagram
// it notes the number and ends the diagram at once, so no callee is ever run from here. That is
// why a caller saved with 2 leaves 2 in gFound, even if the VI it calls was saved with 7.
int64_t TellsItsNumber(DSHeader* program, QE* element, int64_t state) {
    if (state != kDiagram) return LoadedVI::Run(program, element, state);
    const uint8_t* const number = program->dataSpace->Value(kSavedNumber);
    // Without a value it stores 0 rather than leave the previous number, so a VI that lost its
    // data fails the comparison with the number it was saved with.
    gFound = number ? *reinterpret_cast<const int32_t*>(number) : 0;
    return kEndOfDiagram;
}

class BIMGLoaderThreadTest : public LoadingProgramsThreadTest {
protected:
    BIMGLoaderThreadTest() { gFound = 0; }

    // Name and path are given apart because they differ for members of a library: the name is
    // "Tools.qxlibp:tool.vi", the path "Tools.qxlibp/tool.vi" below the temporary folder. The
    // joined path is a temporary that lives only until LinkId returns.
    LinkIdentity Id(const char* name, const char* path) { return LinkId(name, *context, (folder / path).c_str()); }
    // A result of 0 alone does not prove that the image was loaded: for a file that is missing it
    // is also 0, with *fallback set. Tests that check the flag therefore start it with the
    // opposite of what they expect, so that a call that never wrote it would fail.
    MgErr Load(const char* file, bool* fallback) {
        const LinkIdentity image = Id(file, file);
        LoadState load(image, kLoadQuietly | kLoadSearchesNot);
        return LoadFromImage(image, image, load, fallback);
    }
    StartTypes types;
    TempFolder folder;
};

TEST_F(BIMGLoaderThreadTest, AnApplicationsVIsLoadAndRun) {
    SavedImage image;
    image.Save<TellsItsNumber>("callee.vi", 1);
    image.Save<TellsItsNumber>("caller.vi", 42, "callee.vi");
    WriteProgramFile(folder / "bench", image.Bytes());
    const BIMGLoaderManagerUser user;
    bool fallback = true;
    ASSERT_EQ(0, Load("bench", &fallback));
    EXPECT_FALSE(fallback);
    // Members of a program go by their plain names, without the "file:" in front that members of a
    // packed library have. Their paths treat the program file as if it were a folder.
    VirtualInstrument* const caller = FindVIByIdentity(Id("caller.vi", "bench/caller.vi"));
    VirtualInstrument* const callee = FindVIByIdentity(Id("callee.vi", "bench/callee.vi"));
    ASSERT_TRUE(caller && callee);
    EXPECT_EQ(0, caller->Settings().callees.Find(callee));
    EXPECT_EQ('p', callee->Settings().digest[0]);
    RunUntilIdle(*caller);
    EXPECT_EQ(42, gFound);
    AutoDSHandle<> bytes;
    uint32_t file = 0;
    EXPECT_EQ(0, FlattenVIForTarget(*caller, FourCC("ux64"), bytes.Var()));
    OpenRequest open;
    ASSERT_EQ(0, OpenVIRefCore(*caller, open));
    AutoDSHandle<LStrHandle> text;
    int32_t processor = 9;
    // Of the five slots only two are filled: slot 1 receives the string and slot 4 carries the
    // processor. The call holds the address of the variable, so setting that to 8 below changes
    // the second call without building the parameters again.
    CalledMethod flatten(1050, {{}, {GetStringTDR(), text.Var()}, {}, {}, {GetInt32TDR(), &processor}});
    EXPECT_EQ(0, open.ref->owner->VIDoMethod(*open.ref, flatten));
    // The string is built with the size of the handle, since flattened bytes may contain zeros at
    // which a plain C string would end. The method must give the same bytes as the direct call
    // above.
    EXPECT_EQ(std::string(reinterpret_cast<char*>(*bytes.Get()), DSGetHandleSize(bytes.Get())), StrOf(text.Get()));
    processor = 8;
    EXPECT_EQ(53, open.ref->owner->VIDoMethod(*open.ref, flatten)) << "nobody here compiles for that one";
    EXPECT_EQ(0, VIRefRelease(open.ref->refnum));
    // Release gives the handle away, so AutoDSHandle will not dispose of it, and nothing after
    // this may use bytes. Opening them as a resource file shows that what was flattened is
    // complete enough to be read again.
    ASSERT_EQ(0, ROpenFileNoCache(bytes.Release(), 1, &file, nullptr, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
}

TEST_F(BIMGLoaderThreadTest, OfAnApplicationsTemplateEveryoneGetsACopy) {
    // The list is a count of 1 followed by one entry, a type and eight characters. The length 8
    // has to be given because "vit" is padded with five zeros; without it the string would end
    // after three characters and the entry would be too short.
    SetExtensionLists(HandleOf(Raw(1u) + Raw(FourCC("sVIN")) + std::string("vit\0\0\0\0\0", 8)), nullptr);
    SavedImage image;
    image.Save<TellsItsNumber>("main.vi", 1);
    image.Save<TellsItsNumber>("helper.vi", 2);
    image.Save<TellsItsNumber>("worker.vit", 7, "helper.vi");
    WriteProgramFile(folder / "bench", image.Bytes());
    std::shared_ptr<BIMGLoader> own;
    // The shared pointer is kept to the end of the test, so the loader stays alive while the
    // template inside its image is opened below.
    ASSERT_EQ(0, LoadOwnImage(P(folder / "bench"), *context, &own));
    EXPECT_TRUE(FindVIByIdentity(Id("helper.vi", "bench/helper.vi"))) << "programs open it by its name";
    const AutoPath worker(P(folder / "bench/worker.vit"));
    OpenRequest first, second;
    ASSERT_EQ(0, ApplicationOf(*context)->OpenVIRefByPath(worker, first));
    ASSERT_EQ(0, ApplicationOf(*context)->OpenVIRefByPath(worker, second));
    // Both requests give the same path, yet each must get a VI of its own; for an ordinary VI one
    // would expect the same one twice.
    EXPECT_NE(first.ref->VI(), second.ref->VI());
    for (const OpenRequest* const one : {&first, &second}) {
        RunUntilIdle(*one->ref->VI());
        // Reading and clearing in one step makes the second copy prove itself: if it did not run,
        // this would find 0 instead of the 7 that the first one left.
        EXPECT_EQ(7, gFound.exchange(0));
        EXPECT_EQ(0, VIRefRelease(one->ref->refnum));
    }
    DisposeExtensionLists();
}

TEST_F(BIMGLoaderThreadTest, CopiesOfAPackedLibrarysTemplateHaveItsPanelAndMenu) {
    SetExtensionLists(HandleOf(Raw(1u) + Raw(FourCC("sVIN")) + std::string("vit\0\0\0\0\0", 8)), nullptr);
    constexpr uint8_t kMenuOfFile = 2;
    PathRef beside(PathRef::kRelative);
    beside.Append("menu.rtm");
    // Called without a buffer, FFlattenPath only tells how many bytes it needs. The string is made
    // that long, and the second call fills it.
    std::string flat(size_t(FFlattenPath(&beside, nullptr)), '\0');
    FFlattenPath(&beside, reinterpret_cast<uint8_t*>(flat.data()));
    SavedImage image("Tools.qxlibp");
    image.SaveWith("worker.vit", [&] {
        SaveVI<TellsItsNumber>(image.Folder(), "worker.vit", 7, nullptr, 0, true, false,
                               {.blocks = {{FourCC("RTMP"), flat}}, .menuKind = kMenuOfFile});
    });
    folder.Write("Tools.qxlibp", image.Bytes());
    OpenRequest request;
    ASSERT_EQ(0, ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / "Tools.qxlibp/worker.vit")), request));
    VirtualInstrument* const vi = request.ref->VI();
    // What was opened is a copy under another name. The checks that follow show that it still
    // finds the panel and the menu that were saved for worker.vit.
    EXPECT_NE("worker.vit", vi->Identity().GetName());
    EXPECT_EQ(0, LoadPanelHeap(*vi));
    AutoPath menu;
    EXPECT_EQ(0, GetVIRunTimeMenuPath(vi, menu.Var()));
    // The menu was saved as the relative path "menu.rtm". It has to be resolved against the
    // library that holds the template, although the copy no longer has the template's name.
    EXPECT_EQ(folder / "Tools.qxlibp/menu.rtm", PathRef(menu).ToString(PathRefFormatUnix()));
    EXPECT_EQ(0, VIRefRelease(request.ref->refnum));
    DisposeExtensionLists();
}

TEST_F(BIMGLoaderThreadTest, TheUserMayStopWhileAnApplicationLoads) {
    SavedImage image;
    image.Save<TellsItsNumber>("a.vi", 1);
    image.Save<TellsItsNumber>("b.vi", 2);
    WriteProgramFile(folder / "bench", image.Bytes());
    const BIMGLoaderManagerUser user;
    // Counts how many steps may still pass. The first call sees 1, leaves 0 and lets the load go
    // on; the second sees 0 and stops it. The load is thus stopped after it has begun, not before
    // its first step.
    int32_t steps = 1;
    const auto step = [](void* left, LoadStep, const LinkIdentity&, const PathRef&) {
        EXPECT_FALSE(GetSetting("ShowLoadProgressDialog")) << "only those who asked for it are told";
        return (*static_cast<int32_t*>(left))-- ? int32_t{kNothingStops} : int32_t{kStopLoad};
    };
    ASSERT_TRUE(InstallProgressProc(step, &steps));
    bool fallback = true;
    EXPECT_EQ(kErrCancelled, Load("bench", &fallback));
    RemoveProgressProc();
    // The setting reads false only while the procedure is installed; removing the procedure must
    // bring the old value back.
    EXPECT_TRUE(GetSetting("ShowLoadProgressDialog"));
    // A load that was stopped must leave nothing behind: also what had been read before the second
    // step is gone from the context.
    EXPECT_FALSE((*context)->firstVI);
}

TEST_F(BIMGLoaderThreadTest, ApplicationsAskForWhatTheirImageHolds) {
    SavedImage image;
    image.Save<TellsItsNumber>("main.vi", 1);
    WriteProgramFile(folder / "bench", image.Bytes());
    const PathRef program = P(folder / "bench"), item("main.vi", PathRefFormatUnix());
    const BIMGLoaderManagerUser user;
    BIMGBoundFile file(program, *context, 5);
    ArchivedFileInfo info{};
    uint32_t kind = 0, type = 0, opened = 0;
    EXPECT_EQ(0, file.GetItemFileInfo(item, nullptr, &info));
    EXPECT_EQ(FourCC("QRNX"), info.creator);
    EXPECT_EQ(0u, info.creationDate);
    // An empty relative path means the program file itself. It has a creation date, while the item
    // inside it reports 0.
    EXPECT_EQ(0, file.GetItemFileInfo(PathRef(PathRef::kRelative), nullptr, &info));
    EXPECT_NE(0u, info.creationDate);
    EXPECT_EQ(0, file.ItemExists(program, PathRef(program).Append(item), &kind, &type));
    EXPECT_EQ(FourCC("QXZP"), kind);
    // Here 1 says that the path does not lie in this program at all. An item that would lie in it
    // but does not exist gives 7, as with none.vi below.
    EXPECT_EQ(1, file.ItemExists(program, P("/elsewhere/main.vi"), &kind, &type));
    const AutoPath whole(PathRef(program).Append(item));
    Path path = whole;
    EXPECT_EQ(0, QXGetFileType(&path, &kind, nullptr));
    EXPECT_EQ(7, file.GetContainerItemInfo(PathRef("none.vi", PathRefFormatUnix()), &kind, &info));
    ASSERT_EQ(0, file.OpenItemResourceFile(item, &opened));
    int32_t count = 0;
    EXPECT_EQ(0, RCountTypes(opened, &count));
    EXPECT_LT(0, count);
    EXPECT_EQ(0, RCloseFile(opened));
    // Asked of a new object, because the one above has already opened an item.
    EXPECT_EQ(0, BIMGBoundFile(P(folder / "bench"), *context, 5).GetResFileRefnum());
}

TEST_F(BIMGLoaderThreadTest, MenusAndVIsInImagesAreReadByTheirPaths) {
    // Item 0 keeps its defaults, and only item 1 gets a level and a name. Both must come back,
    // which is why two items are expected below and the name is looked for at index 1.
    ProgramMenu menu(2), found;
    menu[1].level = 1;
    menu[1].name = "Plant";
    // The file starts with a string that has its length in front: octal 15 is 13, the number of
    // characters in "Run-Time Menu". Then come the format word and the flattened menu.
    const std::string file = "\15Run-Time Menu" + SavedImage::Word(kMenuFormat) + FlattenRTMenuData(menu);
    for (const char* const name : {"bench", "Tools.qxlibp"}) {
        const bool isProgram = *name == 'b';
        SavedImage image(isProgram ? "" : name);
        image.menuFile = file;
        image.Save<TellsItsNumber>("main.vi", 1);
        if (isProgram)
            WriteProgramFile(folder / name, image.Bytes());
        else
            folder.Write(name, image.Bytes());
        const PathRef whole = P(folder / name);
        // The items of a program are reached through the file that is bound to the context. For
        // the library nothing is bound: it has to be found by its path alone, while the program of
        // the first round is still bound.
        if (isProgram) SetBoundFile(*context, std::make_shared<BIMGBoundFile>(whole, *context, 5));
        EXPECT_EQ(0, LoadRTMenuData(PathRef(whole).Append("menu.rtm"), &found));
        ASSERT_EQ(2u, found.size()) << name;
        EXPECT_EQ("Plant", found[1].name);
        uint32_t opened = 0;
        ASSERT_EQ(0, OpenVIResFile(AutoPath(PathRef(whole).Append("main.vi")), &opened)) << name;
        CloseArchive(opened, 0);
        EXPECT_NE(0, OpenVIResFile(AutoPath(PathRef(whole).Append("none.vi")), &opened));
        ResListHandle resources = nullptr;
        EXPECT_EQ(0, REdLoadResFile(AutoPath(PathRef(whole).Append("main.vi")), &resources, 0));
        EXPECT_TRUE(resources && (*resources)->count);
        // Each entry owns two handles, its name and its data. They have to go before the list,
        // because the entries that point to them lie in the list's own memory.
        for (uint32_t i = 0; resources && i < (*resources)->count; i++)
            for (const LStrHandle text : {(*resources)->entries[i].name, (*resources)->entries[i].data})
                DSDisposeHandle(reinterpret_cast<UHandle>(text));
        DSDisposeHandle(reinterpret_cast<UHandle>(resources));
    }
    SetBoundFile(*context, nullptr);
}

// The names that a property lists, or method 1146.
std::string ToldNames(VIRef& vi, uint32_t id, bool withHidden = false) {
    // An empty array of strings, whose storage both branches hand over to be filled in. That lets
    // the same loop below read the answer of a method and of a property.
    QXLocalValue names(MakeArrayTD(1, GetStringTDR()));
    if (id == 1146) {
        // Seventeen slots are needed because the flag for hidden names is slot 16, the last one.
        // The names arrive in slot 1, and the slots between stay empty.
        std::vector<MethodParameter> given(17);
        given[1] = {names.type, names.data};
        uint8_t hidden = withHidden;
        given[16] = {GetBooleanTDR(), &hidden};
        CalledMethod ask(id, given);
        EXPECT_EQ(0, vi.owner->VIDoMethod(vi, ask));
    } else {
        PropEntry entry;
        entry.flags = PropEntry::kRead;
        entry.id = id;
        entry.type = names.type;
        entry.data = names.data;
        EXPECT_EQ(0, AccessVIProperty(vi, entry));
    }
    std::string all;
    for (int32_t i = 0; i < names.ArrayElementCount(); i++) {
        std::string name;
        EXPECT_EQ(0, names.Element(i).GetString(&name));
        // A space follows every name, also the last. An empty list gives "", a single caller
        // "main.vi " and so on, so the expected strings must end with a space too.
        all += name + " ";
    }
    return all;
}

TEST_F(BIMGLoaderThreadTest, ProgramsCallVIsInPackedLibraries) {
    SavedImage image("Tools.qxlibp");
    image.Save<TellsItsNumber>("inner.vi", 1);
    image.Save<TellsItsNumber>("tool.vi", 7, "inner.vi");
    image.hasLibrary = true;
    image.exports = {"tool.vi"};
    folder.Write("Tools.qxlibp", image.Bytes());
    SaveVI<TellsItsNumber>(folder, "main.vi", 2, "Tools.qxlibp/tool.vi");
    // It starts with a value that is not success, so a loader that returned without setting it
    // would fail the check below.
    MgErr err = -1;
    VirtualInstrument* const vi = LoadVIByIdentity(Id("main.vi", "main.vi"), kLoadQuietly | kLoadSearchesNot, &err);
    ASSERT_EQ(0, err);
    const LinkIdentity tool = Id("Tools.qxlibp:tool.vi", "Tools.qxlibp/tool.vi");
    VirtualInstrument* const callee = FindVIByIdentity(tool);
    ASSERT_TRUE(vi && callee);
    EXPECT_EQ(0, vi->Settings().callees.Find(callee));
    RunUntilIdle(*vi);
    // Running the caller gives its own number and not the 7 of its callee, as the saved code calls
    // nothing. The callee is therefore run by itself to show that it was loaded with its own data.
    EXPECT_EQ(2, gFound);
    RunUntilIdle(*callee);
    EXPECT_EQ(7, gFound);

    // The filter lets every file pass, so only the identity decides what is found. Asked for the
    // member of the library, the index looks into the library's file; asked for a plain tool.vi it
    // finds nothing, since no such file lies in the folder.
    const SearchIndex index(folder.Path(), [](const std::string&) { return true; });
    EXPECT_EQ(std::vector<std::string>{folder / "Tools.qxlibp/tool.vi"}, index.Find("tool.vi", tool));
    EXPECT_TRUE(index.Find("tool.vi", Id("tool.vi", "tool.vi")).empty());

    const LinkIdentity inner = Id("Tools.qxlibp:inner.vi", "Tools.qxlibp/inner.vi");
    EXPECT_TRUE(QXLibpFindLinkObjByName("Tools.qxlibp", *context));
    EXPECT_FALSE(QXLibpIdentityIsNotExported(tool));
    // Only tool.vi is in the list of exports. That inner.vi is called by it does not make inner.vi
    // visible from outside, yet a link between the two, which are in the same library, is allowed.
    EXPECT_TRUE(QXLibpIdentityIsNotExported(inner));
    EXPECT_EQ(0, QXLibpCheckCrossLink(inner, tool));

    constexpr uint32_t kCallers = 544, kCallees = 545, kDependencies = 1146;
    OpenRequest main, called;
    ASSERT_EQ(0, OpenVIRefCore(*vi, main));
    ASSERT_EQ(0, OpenVIRefCore(*callee, called));
    EXPECT_EQ("Tools.qxlibp:tool.vi ", ToldNames(*main.ref, kCallees));
    EXPECT_EQ("main.vi ", ToldNames(*called.ref, kCallers));
    EXPECT_EQ("", ToldNames(*called.ref, kCallees)) << "it is the library's own affair what that calls";
    EXPECT_EQ("Tools.qxlibp:tool.vi ", ToldNames(*main.ref, kDependencies));
    // With the flag set the method also names the VI that is not exported. This is the only one of
    // these questions that gives it away to the caller.
    EXPECT_EQ("Tools.qxlibp:inner.vi Tools.qxlibp:tool.vi ", ToldNames(*main.ref, kDependencies, true));
    for (const OpenRequest* const open : {&called, &main}) EXPECT_EQ(0, VIRefRelease(open->ref->refnum));
}

// The builder may have renamed their files, and has put all into the packed library.
TEST_F(BIMGLoaderThreadTest, MembersOfBuiltLibrariesAreKnownByTheirFiles) {
    SavedImage image("Tools.qxlibp");
    image.SaveWith("tool.vi", [&] {
        // The member says itself which library owns it: it has one link, to the library, and
        // carries the library's name. Without that link the later question for its owning library
        // would rest on the library's list alone.
        const SavedMore member{
            {}, 1, [](SavedLinks& links) { links.AddBasic("VILB", "Tools.qxlibp", 0); }, "Tools.qxlibp"};
        SaveVI<TellsItsNumber>(image.Folder(), "tool.vi", 7, nullptr, 0, false, false, member);
    });
    image.hasLibrary = true;
    // The library lists the VI under its old name, while the file in the image is called tool.vi.
    // All lookups below use the name of the file.
    image.listedAs = {{"tool.vi", "Tool as it was.vi"}};
    image.friendVI = "pal.vi";
    folder.Write("Tools.qxlibp", image.Bytes());
    {
        // This scope only reads what the library links to. It ends before the real load, so that
        // the load state and the file types made for reading are gone by then.
        const ProgramFileTypes extensions;
        const LinkIdentity library = Id("Tools.qxlibp", "Tools.qxlibp");
        LoadState load(library);
        ReadLinkInfoOptions options;
        options.onlyOfBundles = true;
        std::vector<LibraryTarget> targets;
        EXPECT_EQ(0, ReadLinkInfo({library}, options, load, &targets));
        ASSERT_EQ(3u, targets.size()) << "itself, its VI and the friend";
        EXPECT_EQ(kPackedLibraryFile, targets[0].kind);
        EXPECT_EQ("Tools.qxlibp:tool.vi", targets[1].identity.GetDisplayString());
        // Reading the targets must not load the library. If one were left in memory, the Load
        // below would no longer show that the library can be loaded from its file.
        EXPECT_TRUE(ListLinkObjs(FourCC("LIBR")).empty());
    }
    bool fallback = true;
    EXPECT_EQ(0, Load("Tools.qxlibp", &fallback));
    const VirtualInstrument* const tool = FindVIByIdentity(Id("Tools.qxlibp:tool.vi", "Tools.qxlibp/tool.vi"));
    ASSERT_TRUE(tool);
    EXPECT_EQ(0, FindLibraryError(*tool));
    const QXLibrary* const library = GetOwningLibrary(*tool);
    ASSERT_TRUE(library);
    EXPECT_TRUE(library->IsFriend(Id("Tools.qxlibp:pal.vi", "Tools.qxlibp/pal.vi")));
}

// The others may have none any more.
TEST_F(BIMGLoaderThreadTest, OfAPackedLibraryOnlyTheVIThatIsOpenedHasItsPanel) {
    SavedImage image("Tools.qxlibp");
    image.SaveWith("inner.vi",
                   [&] { SaveVI<TellsItsNumber>(image.Folder(), "inner.vi", 1, nullptr, FourCC("FPHb"), true); });
    image.Save<TellsItsNumber>("other.vi", 5, nullptr, true);
    image.Save<TellsItsNumber>("tool.vi", 7, "inner.vi", true);
    image.hasLibrary = true;
    folder.Write("Tools.qxlibp", image.Bytes());
    const auto id = [&](const std::string& name) {
        return Id(("Tools.qxlibp:" + name).c_str(), ("Tools.qxlibp/" + name).c_str());
    };
    MgErr err = -1;
    // Only this VI is asked to open its panel. The other two come into memory with the library,
    // even other.vi, which nothing calls, and must stay without a panel heap.
    const VirtualInstrument* const tool = LoadVIByIdentity(id("tool.vi"), kLoadQuietly | kLoadOpensPanel, &err);
    EXPECT_EQ(0, err);
    ASSERT_TRUE(tool);
    EXPECT_TRUE(tool->GetFPHeap());
    for (const char* const name : {"inner.vi", "other.vi"}) {
        const VirtualInstrument* const other = FindVIByIdentity(id(name));
        ASSERT_TRUE(other) << name;
        EXPECT_FALSE(other->GetFPHeap()) << name;
    }
}

// Where it asks for that, they run although terminals need more or less wiring than when they were built.
TEST_F(BIMGLoaderThreadTest, CallersAdaptToPackedLibraries) {
    // Both rounds do the same to a library and its caller. They differ in the one setting that
    // lets callers adapt, so it alone explains the different outcome at the end.
    for (const bool adapt : {false, true}) {
        const std::string name = adapt ? "New.qxlibp" : "Old.qxlibp", caller = adapt ? "new.vi" : "old.vi";
        SavedImage image(name);
        image.Save<TellsItsNumber>("tool.vi", 7);
        image.hasLibrary = true;
        image.callersAdapt = adapt;
        folder.Write(name.c_str(), image.Bytes());
        SaveVI<TellsItsNumber>(folder, caller.c_str(), 2, (name + "/tool.vi").c_str());
        MgErr err = -1;
        VirtualInstrument* const vi = LoadVIByIdentity(Id(caller.c_str(), caller.c_str()), kLoadQuietly, &err);
        VirtualInstrument* const tool = FindVIByIdentity(Id((name + ":tool.vi").c_str(), (name + "/tool.vi").c_str()));
        ASSERT_TRUE(vi && tool);
        // The caller has to be sound before the change, or the last check would prove nothing for
        // the library whose callers do not adapt.
        EXPECT_FALSE(vi->linkObj->IsBad());
        const TDImpPtr pane = tool->Settings().conPaneType.StrippedCopy();
        // Exclusive or flips the bit whichever way it stood, so the new type is sure to differ
        // from the one that the caller was saved with. The flip is made on a copy, and the tool
        // then gets the canonical form of that.
        SetFunctionFlags(pane, FunctionFlags(pane) ^ kFunctionFlagBit10);
        tool->Settings().conPaneType = pane.Canonical();
        EXPECT_EQ(0, tool->linkObj->NotifyRefersOfChange());
        // Old.qxlibp does not let its callers adapt, so its caller must be broken now. New.qxlibp
        // does, and its caller must still run.
        EXPECT_EQ(!adapt, vi->linkObj->IsBad());
    }
}

// Panels and programs outside use them.
TEST_F(BIMGLoaderThreadTest, PackedLibrariesHaveTypeDefinitions) {
    SavedImage image("Tools.qxlibp");
    // A cluster with one 64-bit integer. The same type is used for the control and for the link in
    // main.vi, so the two agree and the caller must not be broken.
    const TDImpPtr type = (MakeClusterTD() << GetInt64TDR()).Canonical();
    image.SaveWith("Pump.ctl", [&] { SaveControl(image.Folder(), "Pump.ctl", type, {}); });
    image.hasLibrary = true;
    image.exports = {"Pump.ctl"};
    folder.Write("Tools.qxlibp", image.Bytes());
    constexpr char kPump[] = "Tools.qxlibp:Pump.ctl", kFile[] = "Tools.qxlibp/Pump.ctl";
    const SavedMore more{
        {}, 1, [&](SavedLinks& links) { links.Add("VICC", kPump, 0, type, (folder / kFile).c_str()); }};
    SaveVI<TellsItsNumber>(folder, "main.vi", 2, nullptr, 0, false, false, more);
    MgErr err = -1;
    VirtualInstrument* const vi = LoadVIByIdentity(Id("main.vi", "main.vi"), kLoadQuietly | kLoadSearchesNot, &err);
    EXPECT_EQ(0, err);
    ASSERT_TRUE(vi);
    const VirtualInstrument* const pump = FindVIByIdentity(Id(kPump, kFile));
    ASSERT_TRUE(pump);
    EXPECT_EQ(kControlVI, pump->GetKind());
    EXPECT_EQ(0, pump->Settings().conPaneType.CmpTD(type));
    EXPECT_FALSE(vi->linkObj->IsBad());
    RunUntilIdle(*vi);
    EXPECT_EQ(2, gFound);
}

// Programs that call them from time to time find their values again.
TEST_F(BIMGLoaderThreadTest, MembersStayAsLongAsTheirPackedLibrary) {
    SavedImage image("Tools.qxlibp");
    const SavedMore member{{}, 1, [](SavedLinks& links) { links.AddBasic("VILB", "Tools.qxlibp", 0); }, "Tools.qxlibp"};
    // All three belong to the library. The first two will be opened, while spare.vi comes in only
    // as a member and shows that such VIs go away with the rest.
    for (const char* const name : {"tool.vi", "log.vi", "spare.vi"})
        image.SaveWith(name,
                       [&] { SaveVI<TellsItsNumber>(image.Folder(), name, 7, nullptr, 0, false, false, member); });
    image.hasLibrary = true;
    folder.Write("Tools.qxlibp", image.Bytes());
    const auto open = [&](const char* path, OpenRequest& request) {
        EXPECT_EQ(0, ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / path)), request));
    };
    OpenRequest tool, log;
    open("Tools.qxlibp/tool.vi", tool);
    open("Tools.qxlibp/log.vi", log);
    ASSERT_TRUE(tool.ref && log.ref);
    const VirtualInstrument* const vi = log.ref->VI();
    EXPECT_EQ(0, VIRefRelease(log.ref->refnum));
    log.ref = {};
    DeliverWhatIsPosted();
    // Nothing refers to log.vi any more, but tool.vi is still open and keeps the whole library.
    // The pointer is compared, not followed: null or another address would mean that the VI had
    // gone and lost its values.
    EXPECT_EQ(vi, FindVIByIdentity(Id("Tools.qxlibp:log.vi", "Tools.qxlibp/log.vi")));
    EXPECT_EQ(0, VIRefRelease(tool.ref->refnum));
    tool.ref = {};
    DeliverWhatIsPosted();
    // With the last reference gone all members must go, also the one that was never opened, and
    // then the library itself.
    for (const char* const name : {"tool", "log", "spare"})
        EXPECT_FALSE(FindVIByIdentity(Id((std::string("Tools.qxlibp:") + name + ".vi").c_str(), "Tools.qxlibp")));
    EXPECT_TRUE(ListLinkObjs(kLibraryLink).empty());
}

TEST_F(BIMGLoaderThreadTest, PackedLibrariesTakeThoseAlongThatOnlyTheyNeeded) {
    // In the first round only Lab needs Tools. In the second they need each other, a circle in
    // which each could keep the other in memory for good.
    for (const bool needEachOther : {false, true}) {
        for (const char* const name : {"Tools.qxlibp", "Lab.qxlibp"}) {
            SavedImage image(name);
            const SavedMore member{{}, 1, [&](SavedLinks& links) { links.AddBasic("VILB", name, 0); }, name};
            image.SaveWith(
                "x.vi", [&] { SaveVI<TellsItsNumber>(image.Folder(), "x.vi", 7, nullptr, 0, false, false, member); });
            image.hasLibrary = true;
            // The path starts at the library's own file, so ".." leads from that file to the
            // folder in which both libraries lie.
            if (*name == 'L') image.refees = {"../Tools.qxlibp"};
            if (*name == 'T' && needEachOther) image.refees = {"../Lab.qxlibp"};
            folder.Write(name, image.Bytes());
        }
        OpenRequest lab, tool;
        ASSERT_EQ(0, ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / "Lab.qxlibp/x.vi")), lab));
        ASSERT_EQ(0, ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / "Tools.qxlibp/x.vi")), tool));
        EXPECT_EQ(0, VIRefRelease(tool.ref->refnum));
        tool.ref = {};
        DeliverWhatIsPosted();
        EXPECT_TRUE(FindVIByIdentity(Id("Tools.qxlibp:x.vi", "Tools.qxlibp/x.vi"))) << "the other may open it by name";
        // Nobody has a VI of Tools open now, but Lab still needs it, so both libraries must be
        // there. When Lab is released, both have to go in the same delivery, also when they form a
        // circle.
        EXPECT_EQ(2u, ListLinkObjs(kLibraryLink).size());
        EXPECT_EQ(0, VIRefRelease(lab.ref->refnum));
        lab.ref = {};
        DeliverWhatIsPosted();
        EXPECT_TRUE(ListLinkObjs(kLibraryLink).empty());
    }
}

// Or their old code would run on when all have been replaced.
TEST_F(BIMGLoaderThreadTest, PackedLibrariesGoWhenAnotherOneDoesNotLoad) {
    // In the first round Driver is cut off and Lab must fail to load; in the second all three
    // files are whole and say 9. If Tools had stayed in memory after the failure, its VI would
    // still leave 7 at the end.
    for (const uint8_t number : {uint8_t{7}, uint8_t{9}}) {
        for (const char* const name : {"Tools.qxlibp", "Driver.qxlibp", "Lab.qxlibp"}) {
            SavedImage image(name);
            image.Save<TellsItsNumber>("x.vi", number);
            image.hasLibrary = true;
            if (*name == 'L') image.refees = {"../Tools.qxlibp", "../Driver.qxlibp"};
            const bool isDamaged = *name == 'D' && number == 7;
            // Only Driver is cut to its first 1000 bytes, and only in the first round. Lab names
            // Tools before Driver, so there is a sound library in the list ahead of the damaged
            // one.
            folder.Write(name, image.Bytes().substr(0, isDamaged ? 1000 : std::string::npos));
        }
        bool fallback = false;
        EXPECT_EQ(number == 7, Load("Lab.qxlibp", &fallback) != 0);
        // What the failed load gave up goes away when posted work is delivered. That has to happen
        // before the files are written anew and loaded again.
        if (number == 7) DeliverWhatIsPosted();
    }
    VirtualInstrument* const tool = FindVIByIdentity(Id("Tools.qxlibp:x.vi", "Tools.qxlibp/x.vi"));
    ASSERT_TRUE(tool);
    RunUntilIdle(*tool);
    EXPECT_EQ(9, gFound);
}

// While nobody uses it, another version may take its place.
TEST_F(BIMGLoaderThreadTest, PackedLibrariesThatWereReplacedAreReadAgain) {
    for (const uint8_t number : {uint8_t{7}, uint8_t{9}}) {
        SavedImage image("Tools.qxlibp");
        const SavedMore more{
            {}, 1, [](SavedLinks& links) { links.AddBasic("VILB", "Tools.qxlibp", 0); }, "Tools.qxlibp"};
        image.SaveWith("tool.vi", [&] {
            SaveVI<TellsItsNumber>(image.Folder(), "tool.vi", number, nullptr, 0, false, false, more);
        });
        image.hasLibrary = true;
        folder.Write("Tools.qxlibp", image.Bytes());
        MgErr err = -1;
        VirtualInstrument* const tool =
            LoadVIByIdentity(Id("Tools.qxlibp:tool.vi", "Tools.qxlibp/tool.vi"), kLoadQuietly | kLoadSearchesNot, &err);
        EXPECT_EQ(0, err);
        ASSERT_TRUE(tool);
        RunUntilIdle(*tool);
        EXPECT_EQ(number, gFound);
        // Closing the only VI in use lets the library go too. The next round writes a new file
        // under the same name, and must read 9 from it instead of finding the 7 that was in
        // memory.
        EXPECT_TRUE(TryClose(*tool));
    }
}

// Also from one in the file of an application that was built without an image.
TEST_F(BIMGLoaderThreadTest, VIsLoadFromZips) {
    SaveVI<TellsItsNumber>(folder, "tool.vi", 9);
    const std::string zip = MakeZip(folder, {{"sub/tool.vi", folder.Read("tool.vi")}});
    // The loose file is removed once it is in the zip, so a VI that loads below can only have come
    // from one of the two archives.
    std::filesystem::remove(folder / "tool.vi");
    folder.Write("p.zip", zip);
    WriteProgramWithZip(folder / "program", zip);
    uint32_t file = 0;
    const AutoPath program(P(folder / "program"));
    ASSERT_EQ(0, ROpenFile(program, 1, &file, nullptr, nullptr));
    SetBoundFile(*context, std::make_shared<RsrcFileBoundFile>(file, 0, PathRef(program)));
    int32_t kind = -1;
    // A path below the program is not the bound file. The call still succeeds but leaves kind as
    // it was, so the -1 that it was set to shows that nothing was written.
    EXPECT_EQ(0, QXContextGetBoundFileTypeAndPath(*context, AutoPath(P(folder / "program/sub")), &kind));
    EXPECT_EQ(-1, kind);
    EXPECT_EQ(0, QXContextGetBoundFileTypeAndPath(*context, program, &kind));
    EXPECT_EQ(IBoundFile::kWithItems, kind);
    for (const char* const holder : {"p.zip", "program"}) {
        MgErr err = -1;
        const LinkIdentity item = Id("tool.vi", (std::string(holder) + "/sub/tool.vi").c_str());
        VirtualInstrument* const vi = LoadVIByIdentity(item, kLoadQuietly | kLoadSearchesNot, &err);
        EXPECT_EQ(0, err) << holder;
        ASSERT_TRUE(vi) << holder;
        EXPECT_EQ(kInZipFile, vi->Identity().GetKind());
        // Both rounds expect 9, so the number of the first has to be cleared, or a VI that never
        // ran in the second would go unnoticed.
        gFound = 0;
        RunUntilIdle(*vi);
        EXPECT_EQ(9, gFound);
        // Both archives hold a tool.vi. The first has to leave memory, so that the second round
        // really loads its own and does not meet the other one.
        EXPECT_TRUE(DisposeInstrument(*vi));
    }
    // The bound file works on the resource file that was opened above, so it is taken from the
    // context before that file is closed.
    SetBoundFile(*context, nullptr);
    EXPECT_EQ(0, RCloseFile(file));
}

TEST_F(BIMGLoaderThreadTest, PackedLibrariesOfOtherMachinesAreRefused) {
    SavedImage image("Tools.qxlibp");
    image.Save<TellsItsNumber>("tool.vi", 7);
    image.hasLibrary = true;
    image.machine = "\x12\x09";
    folder.Write("Tools.qxlibp", image.Bytes());
    MgErr err = -1;
    const AutoPath path(P(folder / "Tools.qxlibp"));
    const LoadStateScope load(Id("Tools.qxlibp", "Tools.qxlibp"), kLoadQuietly | kLoadSearchesNot);
    // A library for another machine gives no object, and an error of its own. It is not reported
    // with 74, which the damaged files in this test get.
    EXPECT_FALSE(LoadQXLibraryFromPath(&err, path, *context, load.Get()));
    EXPECT_EQ(1573, err);
}

TEST_F(BIMGLoaderThreadTest, PackedLibrariesMayNeedEachOther) {
    for (const auto& [name, other] : {std::pair("One.qxlibp", "Two.qxlibp"), std::pair("Two.qxlibp", "One.qxlibp")}) {
        SavedImage image(name);
        image.Save<TellsItsNumber>("tool.vi", 7);
        image.hasLibrary = true;
        // Each names the other, here by its full path. Loading One brings in Two, which asks for
        // One again while that is still loading; this must neither fail nor go on without end.
        image.refees = {folder / other};
        folder.Write(name, image.Bytes());
    }
    bool fallback = true;
    EXPECT_EQ(0, Load("One.qxlibp", &fallback));
    EXPECT_FALSE(fallback);
    EXPECT_TRUE(FindVIByIdentity(Id("One.qxlibp:tool.vi", "One.qxlibp/tool.vi")));
    EXPECT_TRUE(FindVIByIdentity(Id("Two.qxlibp:tool.vi", "Two.qxlibp/tool.vi")));
}

// Names alone tell what is in memory apart.
TEST_F(BIMGLoaderThreadTest, NoVIOfAPackedLibraryIsTakenForThatOfANamesake) {
    for (const char* const place : {"a", "b"}) {
        SavedImage image("Tools.qxlibp");
        image.Save<TellsItsNumber>("tool.vi", 7);
        image.hasLibrary = true;
        std::filesystem::create_directories(folder / place);
        folder.Write(std::string(place) + "/Tools.qxlibp", image.Bytes());
    }
    OpenRequest first, again, other;
    const auto open = [&](const char* path, OpenRequest& request) {
        return ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / path)), request);
    };
    ASSERT_EQ(0, open("a/Tools.qxlibp/tool.vi", first));
    EXPECT_EQ(0, open("a/Tools.qxlibp/tool.vi", again));
    // The same file may be opened twice, but a file of the same name from another folder is
    // refused while the first is in memory. This request got no reference, so only the other two
    // are released.
    EXPECT_EQ(1445, open("b/Tools.qxlibp/tool.vi", other));
    for (const OpenRequest* const one : {&first, &again}) EXPECT_EQ(0, VIRefRelease(one->ref->refnum));
}

// As plug-ins have, whose VIs are called like those of the application.
TEST_F(BIMGLoaderThreadTest, AVIOfAPackedLibraryOpensBesideOneThatIsCalledLikeIt) {
    SavedImage image("Tools.qxlibp");
    image.Save<TellsItsNumber>("tool.vi", 7);
    image.hasLibrary = true;
    folder.Write("Tools.qxlibp", image.Bytes());
    SaveVI<TellsItsNumber>(folder, "tool.vi", 1, nullptr, 0, true);
    VirtualInstrument *own = nullptr, *vi = nullptr;
    ASSERT_EQ(0, OpenInstrument(*context, P(folder / "tool.vi"), &own, kLoadQuietly));
    OpenRequest request;
    ASSERT_EQ(0, ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / "Tools.qxlibp/tool.vi")), request));
    EXPECT_EQ(0, OpenInstrument(*context, P(folder / "Tools.qxlibp/tool.vi"), &vi, kLoadQuietly));
    // The path alone decides which of the two tool.vi is meant. The one from the folder is already
    // open and must not be returned for the path into the library.
    EXPECT_EQ(FindVIByIdentity(Id("Tools.qxlibp:tool.vi", "Tools.qxlibp/tool.vi")), vi);
    EXPECT_NE(own, vi);
    EXPECT_EQ(0, VIRefRelease(request.ref->refnum));
}

TEST_F(BIMGLoaderThreadTest, TheRightLibraryMayComeLater) {
    // Puts a library with a single VI, called as given, in place of whatever lay there. The steps
    // below use it to change the file between two attempts.
    const auto write = [this](const char* vi) {
        SavedImage image("Tools.qxlibp");
        image.Save<TellsItsNumber>(vi, 7);
        image.hasLibrary = true;
        folder.Write("Tools.qxlibp", image.Bytes());
    };
    {
        const BIMGLoaderManagerUser user;
        bool fallback = false;
        EXPECT_EQ(0, Load("Tools.qxlibp", &fallback));
        EXPECT_TRUE(fallback) << "it is missing";
        write("other.vi");
        // The same call that found no file before must look again now. That the library was
        // missing may not be remembered.
        EXPECT_EQ(0, Load("Tools.qxlibp", &fallback));
        EXPECT_FALSE(fallback);
        CleanUpTestSet(*context);
    }
    DeliverWhatIsPosted();
    const AutoPath path(P(folder / "Tools.qxlibp/tool.vi"));
    for (const char* const name : {"other.vi", "tool.vi"}) {
        write(name);
        OpenRequest request;
        const MgErr err = ApplicationOf(*context)->OpenVIRefByPath(path, request);
        // The first file has only other.vi, so asking for tool.vi gives 7. After the file is
        // replaced the same path must open, which shows that neither the old contents nor the
        // failure were kept.
        EXPECT_EQ(*name == 't' ? 0 : 7, err);
        if (!err) VIRefRelease(request.ref->refnum);
        DeliverWhatIsPosted();
    }
}

TEST_F(BIMGLoaderThreadTest, PackedLibrariesThatWereMovedAreFound) {
    SavedImage image("Tools.qxlibp");
    image.Save<TellsItsNumber>("tool.vi", 7);
    image.hasLibrary = true;
    image.exports = {"tool.vi"};
    std::filesystem::create_directories(folder / "new/deep");
    folder.Write("new/deep/Tools.qxlibp", image.Bytes());
    SaveVI<TellsItsNumber>(folder, "main.vi", 2, "Tools.qxlibp/tool.vi");
    const LinkIdentity main = Id("main.vi", "main.vi");
    // Unlike in other cases kLoadSearchesNot is left out, since the library is not where main.vi
    // expects it and has to be searched for.
    const LoadStateScope load(main, kLoadQuietly);
    // The library lies one folder deeper than "new". The "*" at the end stands for what is below
    // that folder; "new" by itself holds no library.
    load.Get().SetSearchPaths({P(folder / "new").Append("*")});
    MgErr err = -1;
    VirtualInstrument* const vi = LoadVIByIdentity(main, kLoadQuietly, &err);
    ASSERT_EQ(0, err);
    VirtualInstrument* const tool = FindVIByIdentity(Id("Tools.qxlibp:tool.vi", "new/deep/Tools.qxlibp/tool.vi"));
    ASSERT_TRUE(vi && tool);
    EXPECT_EQ(0, vi->Settings().callees.Find(tool));
    EXPECT_EQ(folder / "new/deep/Tools.qxlibp/tool.vi",
              PathRef(tool->Identity().GetPath()).ToString(PathRefFormatUnix()));
    RunUntilIdle(*vi);

    // The path of this link leads nowhere, so only its name can help: it gives the library, and
    // the member in it. A name that the library does not have ends in 7.
    ResFileLocator member(LinkId("Tools.qxlibp:tool.vi", *context, "/old/tool.vi"), load.Get());
    EXPECT_EQ(0, member.Locate());
    EXPECT_TRUE(member.GetFound().SameNameAndPath(tool->Identity()));
    ResFileLocator none(LinkId("Tools.qxlibp:none.vi", *context, "/old/none.vi"), load.Get());
    EXPECT_EQ(7, none.Locate());
}

TEST_F(BIMGLoaderThreadTest, TheUserReadsWhichOfItsLibrariesIsDamaged) {
    // The expected sentences are texts of the application, so its resource file has to be open for
    // as long as they are asked for.
    const AppTexts texts;
    for (const char* const name : {"Tools.qxlibp", "Lab.qxlibp", "Bench.qxlibp"}) {
        SavedImage image(name);
        image.Save<TellsItsNumber>("tool.vi", 7);
        if (*name == 'L') image.refees = {"../Tools.qxlibp"};
        if (*name == 'B') image.refees = {"../Lab.qxlibp"};
        const std::string bytes = image.Bytes();
        // Only Tools is cut in half. Bench needs Lab and Lab needs Tools, so the damage is two
        // steps away from the library that the test loads.
        folder.Write(name, *name == 'T' ? bytes.substr(0, bytes.size() / 2) : bytes);
    }
    const BIMGLoaderManagerUser user;
    bool fallback = false;
    EXPECT_EQ(74, Load("Bench.qxlibp", &fallback));
    // The file at fault must be the one that is damaged, not the one that was asked for, or the
    // user would replace the wrong library.
    const PathRef file = GetBIMGLoader(Id("Bench.qxlibp", "Bench.qxlibp"))->GetFileAtFault();
    EXPECT_EQ(folder / "Tools.qxlibp", file.ToString(PathRefFormatUnix()));

    SaveVI<TellsItsNumber>(folder, "main.vi", 2, "Bench.qxlibp/tool.vi");
    MgErr err = -1;
    VirtualInstrument* const vi = LoadVIByIdentity(Id("main.vi", "main.vi"), kLoadQuietly | kLoadSearchesNot, &err);
    ASSERT_TRUE(vi);
    EXPECT_TRUE(ExplainWhyVINotRunnable(*vi).ends_with("\nThe file " + (folder / "Tools.qxlibp") +
                                                       " is damaged, or was made for another version."))
        << ExplainWhyVINotRunnable(*vi);
}

TEST_F(BIMGLoaderThreadTest, TheUserReadsWhyAVIOfASoundLibraryCannotLoad) {
    const AppTexts texts;
    const BIMGLoaderManagerUser user;
    SavedImage image("Tools.qxlibp");
    // Such a node cannot run here. The library itself is sound, so the explanation has to speak of
    // the VI and not of a damaged file.
    const auto haveVariable = [](SavedLinks& links) { links.AddBasic("VIVl", "Level", 0); };
    image.SaveWith("tool.vi", [&] {
        SaveVI<TellsItsNumber>(image.Folder(), "tool.vi", 7, nullptr, 0, false, false,
                               {.links = 1, .addLinks = haveVariable});
    });
    folder.Write("Tools.qxlibp", image.Bytes());
    SaveVI<TellsItsNumber>(folder, "main.vi", 2, "Tools.qxlibp/tool.vi");
    MgErr err = -1;
    VirtualInstrument* const vi = LoadVIByIdentity(Id("main.vi", "main.vi"), kLoadQuietly | kLoadSearchesNot, &err);
    ASSERT_TRUE(vi);
    EXPECT_TRUE(ExplainWhyVINotRunnable(*vi).ends_with(
        "\nIt has nodes of shared variables or references to script files, which cannot run here."))
        << ExplainWhyVINotRunnable(*vi);
    // Only the file on disk changes, and main.vi is not loaded again. That the explanation is now
    // another one shows that it looks at the file when it is asked.
    folder.Write("Tools.qxlibp", "half of the next one");
    EXPECT_TRUE(ExplainWhyVINotRunnable(*vi).ends_with(" is damaged, or was made for another version."))
        << ExplainWhyVINotRunnable(*vi);
}

TEST_F(BIMGLoaderThreadTest, PackedLibrariesBringThoseThatTheyNeed) {
    SavedImage tools("Tools.qxlibp"), lab("Lab.qxlibp");
    tools.Save<TellsItsNumber>("tool.vi", 7);
    tools.hasLibrary = true;
    lab.Save<TellsItsNumber>("panel.vi", 3, "Tools.qxlibp/tool.vi", true);
    folder.Write("Tools.qxlibp", tools.Bytes());
    // The second entry is a shared object of the system and no packed library. It may stand in the
    // list without making the load fail.
    lab.refees = {"../Tools.qxlibp", "/usr/lib/libtool.so.2"};  // from its own file
    folder.Write("Lab.qxlibp", lab.Bytes());
    bool fallback = true;
    ASSERT_EQ(0, Load("Lab.qxlibp", &fallback));
    EXPECT_FALSE(fallback);
    VirtualInstrument* const panel = FindVIByIdentity(Id("Lab.qxlibp:panel.vi", "Lab.qxlibp/panel.vi"));
    VirtualInstrument* const tool = FindVIByIdentity(Id("Tools.qxlibp:tool.vi", "Tools.qxlibp/tool.vi"));
    ASSERT_TRUE(panel && tool);
    EXPECT_EQ(0, panel->Settings().callees.Find(tool));
    EXPECT_EQ(0, LoadPanelHeap(*panel)) << "later, with the types of the library";
    EXPECT_TRUE(panel->GetFPHeap());
}

TEST_F(BIMGLoaderThreadTest, PathsLeadIntoPackedLibraries) {
    SavedImage image("TOOLS.qxlibp");
    image.Save<TellsItsNumber>("tool.vi", 7);
    image.exports = {"tool.vi"};
    const PathRef library = P(folder.Write("TOOLS.qxlibp", image.Bytes()));
    const auto inside = [&](const char* name) { return PathRef(library).Append(name); };
    EXPECT_FALSE(QXLibpPathInQXLibp(library));
    EXPECT_TRUE(QXLibpPathInQXLibp(inside("tool.vi")));
    // The name would fit, but no such file exists, so the path does not count as leading into a
    // library.
    EXPECT_FALSE(QXLibpPathInQXLibp(P(folder / "none.qxlibp/tool.vi")));
    PathRef file, inner;
    // The path is split at the library's file whether or not the rest exists: there is no sub/a.vi
    // in this image.
    ASSERT_EQ(0, QXLibpDivideQXLibpPath(inside("sub").Append("a.vi"), &file, &inner));
    EXPECT_EQ("sub/a.vi", inner.ToString(PathRefFormatUnix()));
    AutoPath known(file);
    EXPECT_EQ(1, QXLibpDivideQXLibpPath(AutoPath(P("/a/b.vi")), known.Var(), nullptr));
    // The variable held a path before the call. When the call finds no library it has to clear it,
    // so that a caller cannot go on with the old one.
    EXPECT_FALSE(FIsAPath(known)) << "not that of the last call";

    const BIMGLoaderManagerUser user;
    ArchivedFileInfo info = {};
    EXPECT_EQ(0, QXLibpFGetInfo(inside("tool.vi"), &info));
    EXPECT_EQ(FourCC("QRNX"), info.creator);
    // The test never adds this file, so it comes from SavedImage itself. It shows that items which
    // are no VIs are found and extracted too.
    EXPECT_EQ(0, QXLibpFGetInfo(inside("notes.txt"), &info));
    EXPECT_EQ(7, QXLibpFGetInfo(inside("none.vi"), &info));
    EXPECT_EQ(0, QXLibpFGetInfo(inside("ZD_Embedded_Library.xml"), &info)) << "the library itself";
    EXPECT_EQ(1, FExistsUseContainer(AutoPath(inside("tool.vi")), nullptr, 0));
    PathRef item;
    EXPECT_EQ(0, QXLibpFindItemPath(library, "TOOLS.qxlibp:tool.vi", &item, 0));
    EXPECT_TRUE(item.Compare(inside("tool.vi"), PathRef::kExact));
    LStrArrayHandle names = nullptr;
    PathListHandle paths = nullptr;
    ASSERT_EQ(0, QXLibpGetExportedFileList(AutoPath(library), &names, &paths, 0));
    ASSERT_EQ(2, (*names)->cnt);
    EXPECT_EQ("tool.vi", PathRef((*paths)->elt[1]).ToString(PathRefFormatUnix()));
    EXPECT_EQ(7, QXLibpGetExportedFileList(AutoPath(P("/none.qxlibp")), &names, &paths, 0));
    // A failed call must also reset both results, which still held the lists of the successful
    // call.
    EXPECT_TRUE(!names && !paths);
    AutoDSHandle<> bytes;
    ASSERT_EQ(0, QXLibpExtractItemToHandle(inside("notes.txt"), 0, bytes.Var()));
    EXPECT_EQ("notes", BytesOf(bytes.Get()));
    bytes.Reset();
    ASSERT_EQ(0, QXLibpExtractItemToHandle(inside("tool.vi"), 0, bytes.Var()));
    OpenResFile whole(BytesOf(bytes.Get()), OpenResFile::kReadOnly);
    EXPECT_EQ(0, whole.result);
    EXPECT_EQ(160u, whole.Get("QXSR", 0).size());
    EXPECT_NE("error 15", whole.Get("DTHP", 0)) << "also what is read last";
    ZipExtracted opened;
    ASSERT_EQ(0, ContainerExtractResourceFile(kInPackedLibrary, inside("tool.vi"), PathRef(), &opened));
    EXPECT_EQ(0, RCloseFile(opened.file));
}

TEST_F(BIMGLoaderThreadTest, OlderPackedLibrariesTellWhatTheyExport) {
    WriteFileWithZip(folder / "Old.qxlibp", MakeZip(folder, {{"sub/tool.vi", ""}, {"inner.vi", ""}}));
    QXLibpExports exports;
    EXPECT_EQ(0, QXLibpGetExportMap(P(folder / "Old.qxlibp"), *context, &exports));
    // Of the two items in the zip only one appears in the map. The other, inner.vi, must not be
    // taken for an exported one.
    EXPECT_EQ((QXLibpExports{{"Old.qxlibpfirst", "sub/tool.vi"}}), exports);
}

// Events go on while the user is asked where a library is, and another program may need the same one.
TEST_F(BIMGLoaderThreadTest, NobodyWaitsForALibraryThatTheSameThreadSearchesFor) {
    // The procedure below is passed as a plain function and cannot capture anything, so the
    // results have to be static. The load to repeat reaches it through the pointer argument.
    static std::vector<MgErr> results;
    const std::function<MgErr()> again = [&] {
        bool fallback = false;
        return Load("None.qxlibp", &fallback);
    };
    const auto step = [](void* load, LoadStep, const LinkIdentity&, const PathRef&) {
        if (results.empty()) {
            // The entry is added before the second load starts. That load may call this procedure
            // again, and would start a third one and so on if the list were still empty.
            results.push_back(0);
            results[0] = (*static_cast<const std::function<MgErr()>*>(load))();
        }
        return int32_t{kNothingStops};
    };
    ASSERT_TRUE(InstallProgressProc(step, const_cast<std::function<MgErr()>*>(&again)));
    bool fallback = false;
    EXPECT_EQ(0, Load("None.qxlibp", &fallback));
    RemoveProgressProc();
    EXPECT_TRUE(fallback);
    // The inner load runs on the thread that is busy with the outer one. Waiting for that would
    // never end, so it must return 1000 at once, and exactly one result must be there.
    EXPECT_EQ(std::vector<MgErr>{1000}, results);
}

// Whatever is wrong with it: it loads, or there is an error.
TEST_F(BIMGLoaderThreadTest, FuzzedImagesAreRefused) {
    SavedImage image;
    image.Save<TellsItsNumber>("callee.vi", 1);
    image.Save<TellsItsNumber>("caller.vi", 42, "callee.vi");
    const auto load = [&](const std::string& bytes) {
        WriteProgramFile(folder / "bench", bytes);
        const LinkIdentity identity = Id("bench", "bench");
        bool fallback = false;
        const MgErr err = Load("bench", &fallback);
        CleanUpTestSet(*context);
        // A loader that was kept would answer for the same name the next time, and the new bytes
        // would never be read.
        RemoveBIMGLoader(identity);
        return err;
    };
    const BIMGLoaderManagerUser user;
    const std::string good = image.Bytes();
    EXPECT_EQ(0, load(good));
    EXPECT_EQ(74, load(good.substr(0, 33)));
    EXPECT_EQ(74, load(good.substr(0, good.size() - 1)));
    // The first four bytes are exchanged and the length stays the same. This and a changed byte 21
    // give 1571, while files that are cut off or hold impossible counts give 74.
    EXPECT_EQ(1571, load("RSRC" + good.substr(4)));
    std::string other = good;
    other[21] = 35;
    EXPECT_EQ(1571, load(other));
    // Starts again from the sound bytes, so that each check sees one damage only and its error can
    // have no other cause.
    other = good;
    other[26] = 0x7F;
    EXPECT_EQ(74, load(other)) << "so many VIs have no room in it";
    // Of each kind of section one. Code is left out: it does what it does.
    const int places[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 14, 15, 16, 17, 18, 19, 53, 54, 66};
    const uint32_t runs = Fuzz(100, [&](FuzzRandom& random) {
        image.damage = {{places[random() % std::size(places)], [&](std::string* bytes) {
                             // One time in four the section is cut to a random length, from
                             // nothing to all of it; the + 1 includes the full length and avoids
                             // dividing by zero when it is empty. Whatever is left is then damaged
                             // as well.
                             if (random() % 4 == 0) bytes->resize(random() % (bytes->size() + 1));
                             if (!bytes->empty()) *bytes = Damaged(*bytes, random);
                         }}};
        // The result does not matter here. Many kinds of damage go unnoticed, and what counts is
        // that the call returns.
        load(image.Bytes());
    });
    // Makes sure that the fuzzing ran at all, since a loop without a single run would pass as
    // well.
    EXPECT_LT(0u, runs);
}

TEST_F(BIMGLoaderThreadTest, DamagedPackedLibrariesFuzzTest) {
    SavedImage image("Tools.qxlibp");
    image.Save<TellsItsNumber>("inner.vi", 1);
    image.Save<TellsItsNumber>("tool.vi", 7, "inner.vi", true);
    image.hasLibrary = true;
    image.exports = {"tool.vi"};
    const BIMGLoaderManagerUser user;
    const LinkIdentity identity = Id("Tools.qxlibp", "Tools.qxlibp");
    const auto load = [&] {
        folder.Write("Tools.qxlibp", image.Bytes());
        bool fallback = false;
        const MgErr err = Load("Tools.qxlibp", &fallback);
        // The panel and the extracted file are read after the load itself, so damage to their
        // sections would go untested if only Load were called.
        if (VirtualInstrument* const vi = FindVIByIdentity(Id("Tools.qxlibp:tool.vi", "Tools.qxlibp/tool.vi")))
            LoadPanelHeap(*vi);
        AutoDSHandle<> bytes;
        QXLibpExtractItemToHandle(P(folder / "Tools.qxlibp/tool.vi"), *context, bytes.Var());
        CleanUpTestSet(*context);
        RemoveBIMGLoader(identity);
        return err;
    };
    EXPECT_EQ(0, load());
    EXPECT_FALSE(QXLibpFindLinkObjByName("Tools.qxlibp", *context)) << "so that the next one is loaded";
    const int places[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 11, 12, 13, 14, 15, 16, 17, 18, 19, 22, 24, 25, 53, 54, 55, 66};
    const uint32_t runs = Fuzz(100, [&](FuzzRandom& random) {
        image.damage = {{places[random() % std::size(places)], [&](std::string* bytes) {
                             if (random() % 4 == 0) bytes->resize(random() % (bytes->size() + 1));
                             if (!bytes->empty()) *bytes = Damaged(*bytes, random);
                         }}};
        load();
    });
    EXPECT_LT(0u, runs);
}

// Compressed, all of these take some hundred bytes.
TEST(ObjectConsolidatorReaderTest, AFewBytesCannotAskForMuch) {
    constexpr auto kWord = SavedImage::Word;
    const auto read = [](const std::string& paths, const std::string& names, const std::string& identities = {}) {
        // The one text is 250 letters long. Every list below refers to it again and again by the
        // word 0, so a few bytes stand for very long results.
        const std::string text = kWord(250) + std::string(250, 'x') + '\0';
        std::string bytes;
        for (const std::string* const list : {&text, &paths, &names, &identities})
            bytes += kWord(static_cast<uint32_t>(list->size()));
        bytes += text + paths + names + identities;
        ObjectConsolidatorReader reader(1);
        MgErr err = reader.ReadTexts({reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
        if (!err) err = reader.ReadPaths();
        if (!err) err = reader.ReadNames();
        // Each step needs what the one before it has read, so the first error ends the reading and
        // is the one returned.
        for (uint32_t piece = 0; piece < kQuartiles && !err; piece++) err = reader.ReadIdentities(piece);
        return err;
    };
    std::string folders, names, identities;
    // Every folder after the first refers to a number that grows with it, which makes one long
    // chain of folders in folders. At 250 letters a level, 200 levels come to 50,000 letters and
    // are accepted; 300 come to 75,000 and are refused.
    for (uint32_t i = 0; i < 200; i++) folders += kWord(i ? 3 + i : 0) + kWord(0);
    for (uint32_t i = 0; i < 200; i++) names += kWord(0);
    EXPECT_EQ(0, read(folders, kWord(200) + names, kWord(203) + kWord(0)));
    for (uint32_t i = 200; i < 300; i++) folders += kWord(3 + i) + kWord(0);
    EXPECT_EQ(74, read(folders, {})) << "folders in folders";
    EXPECT_EQ(74, read({}, kWord(300) + names + names)) << "names in names";
    for (uint32_t i = 0; i < 5000; i++) identities += kWord(0) + kWord(0);
    EXPECT_EQ(74, read({}, kWord(200) + names, identities)) << "copies of a long name";
}

// Whoever prepares one may lose interest at any time, and one of its own tasks may be the last to know it.
TEST_F(BIMGLoaderThreadTest, ALoaderMayGoWhileItLoads) {
    SavedImage image("Lab.qxlibp");
    image.Save<TellsItsNumber>("panel.vi", 3);
    // A hundred libraries that do not exist give the loader enough to do that it can be dropped in
    // the middle of it.
    for (int i = 0; i < 100; i++) image.refees.push_back(folder / ("Missing" + std::to_string(i) + ".qxlibp"));
    folder.Write("Lab.qxlibp", image.Bytes());
    for (uint32_t i = 0; i < 200; i++) {
        std::shared_ptr<BIMGLoader> loader = GetBIMGLoader(Id("Lab.qxlibp", "Lab.qxlibp"));
        loader->Prepare(1);
        // The wait differs from round to round: 0, 37, 74 and so on up to 4995 microseconds in
        // round 135, then again from 32. The loader is thus let go at many different points of its
        // work.
        std::this_thread::sleep_for(std::chrono::microseconds(i * 37 % 5000));
        // This may not be the last owner. If a task still holds the loader, it goes when that task
        // is done, perhaps on another thread.
        loader.reset();
        DeliverWhatIsPosted();
    }
    while (MultiThreadEngine::Acquire().use_count() > 1) DeliverWhatIsPosted();  // the last one ends
}

TEST(LoadSectionTest, ItemsAreDividedAsTheyWereWritten) {
    constexpr struct {
        uint32_t count, index, parts, first, end;
    } kCases[] = {{10, 0, 3, 0, 3}, {10, 2, 3, 6, 10}, {2, 1, 3, 1, 2}, {2, 2, 3, 2, 2}, {25, 11, 12, 22, 25}};
    for (const auto& one : kCases) {
        const ItemRange range = WorkRange(one.count, one.index, one.parts);
        EXPECT_EQ(one.first, range.first);
        EXPECT_EQ(one.end, range.end);
        // Checks the way back: each item in the range must lead to the part that it came from. For
        // an empty range there is nothing to ask.
        for (uint32_t i = one.first; i < one.end; i++)
            EXPECT_EQ(one.index, ThreadIndexForItem(i, one.count, one.parts));
    }
}

// Notes its priority when it runs, so the list shows which tasks ran and in what order. A negative
// priority marks a task as cancelled. The list is not owned and must outlive the task.
class CountingTask final : public TaskToDo {
public:
    CountingTask(const void* owner, int32_t priority, std::vector<int32_t>* order)
        : TaskToDo(owner, true), m_priority(priority), m_order(order) {}
    void Run() override { m_order->push_back(m_priority); }
    int32_t GetPriority() const override { return m_priority; }
    bool ShouldDiscard() const override { return m_priority < 0; }

private:
    const int32_t m_priority;
    std::vector<int32_t>* const m_order;
};

TEST(MultiThreadEngineThreadTest, TheHighestPriorityComesFirst) {
    struct Stop final : IShouldStopPumpingUITasks {
        // Pumping ends after three tasks, the number that should be left of the five. The list has
        // no lock, so the tasks are expected to run within the pumping call and not on the
        // engine's own threads.
        bool ShouldStopPumping() override { return order->size() == 3; }
        std::vector<int32_t>* order;
    } stop;
    std::vector<int32_t> order;
    stop.order = &order;
    // Only the addresses count: they stand for two owners, so that the tasks of one can be purged
    // without touching those of the other.
    const int a = 0, b = 0;
    CountingTask tasks[] = {{&a, 1, &order}, {&a, 5, &order}, {&a, 3, &order}, {&a, -1, &order}, {&b, 9, &order}};
    for (const int32_t threads : {0, 4}) {
        MultiThreadEngine engine(threads);
        order.clear();
        for (CountingTask& task : tasks) engine.AddTask(task);
        // Takes away the task with 9, which would otherwise run first. The next call drops the one
        // with -1, and of those added as 1, 5, 3 the order 5, 3, 1 remains.
        engine.PurgeTasksOf(&b);
        engine.DiscardCancelledTasks();
        engine.PumpUITasks(stop);
        EXPECT_EQ((std::vector<int32_t>{5, 3, 1}), order);
    }
}

}  // namespace
