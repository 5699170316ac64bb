/*
 * Opens references to VIs by the paths of their files, and checks the errors, the texts and the
 * state that follow. The fixture saves a small a.vi, and tests put further VIs, libraries or plain
 * texts beside it. A request goes to the application of the context, which loads the file and
 * hands back a refnum. A VI that was loaded for a reference leaves memory after the release, once
 * the main loop has had its turn, so a test has to pump before it looks whether the VI is gone.
 */
#include <unistd.h>

#include <fstream>
#include <thread>

#include "AppTexts.h"
#include "QXManager/PrintManager.h"
#include "editor/ProgressProc.h"
#include "execsys/LoadingPrograms.h"
#include "heapobjs/PropCall.h"
#include "mgcore/PathExtensions.h"
#include "panel/PanelLoading.h"
#include "panelmenus/RunTimeMenus.h"
#include "saveload/SavedVI.h"
#include "server/CalledVIs.h"
#include "server/VIProperties.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIDisposal.h"

namespace {

using namespace std::string_literals;

// The program of the saved VIs: it ends in its first state, and leaves the other states to the
// common code.
int64_t Ends(DSHeader* program, QE* element, int64_t state) {
    return state != kDiagram ? LoadedVI::Run(program, element, state) : int64_t{kEndOfDiagram};
}

class OpenByPathThreadTest : public LoadingProgramsThreadTest {
protected:
    OpenByPathThreadTest() { SaveVI<Ends>(folder, "a.vi", 1, nullptr, 0, true); }
    // Posted work runs here, while the folder and the context of the base class still exist.
    ~OpenByPathThreadTest() override { Pump(); }
    // The event posted here ends the loop, so what was queued before it gets its turn and the call
    // doesn't wait for more.
    static void Pump() {
        PostUserProcEvent([](uint64_t, uint64_t, uint64_t, uint64_t) { QuitMainLoop(1); }, 0, 0, 0, 0);
        RunMainLoop();
    }
    // Gives 0 when the request was refused. Otherwise the refnum stays open after the request has
    // gone, and the test has to release it.
    uint32_t Open(const char* name, MgErr expected, uint32_t options = 0, const TDImpPtr& type = {}) {
        OpenRequest request;
        request.open = options;
        request.type = type;
        const AutoPath path(P(folder / name));
        EXPECT_EQ(expected, ApplicationOf(*context)->OpenVIRefByPath(path, request)) << name;
        return request.ref ? request.ref->refnum : 0;
    }
    // Adds to a file that SaveVI has already written, so it has to come before the VI is loaded.
    void AddResources(const char* name, const std::vector<std::pair<uint32_t, std::string>>& resources) {
        const AutoPath path(P(folder / name));
        uint32_t file = 0;
        ASSERT_EQ(0, ROpenFile(path, 0, &file, nullptr, nullptr));
        for (const auto& [type, bytes] : resources) EXPECT_EQ(0, RAdd(HandleOf(bytes), file, type, 0, nullptr));
        EXPECT_EQ(0, RCloseFile(file));
    }
    static std::string Flat(const char* name) {  // a path beside the VI
        PathRef path(PathRef::kRelative);
        path.Append(name);
        // The first call has no buffer and only tells the size; the second fills a string of just
        // that size.
        std::string flat(size_t(FFlattenPath(&path, nullptr)), '\0');
        FFlattenPath(&path, reinterpret_cast<uint8_t*>(flat.data()));
        return flat;
    }
    // Pumps first, so that a disposal left to the main loop is over before the search.
    bool IsInMemory() {
        Pump();
        return FindVIByIdentity(LinkIdentity::InitFromPath(AutoPath(P(folder / "a.vi")), *context)) != nullptr;
    }
    StartTypes types;
};

TEST_F(OpenByPathThreadTest, AVIThatWasLoadedForARefusedReferenceGoesAgain) {
    // A function type with one string in it, which a.vi doesn't match.
    const TDImpPtr other = MakeEmptyFunctionTD();
    EXPECT_EQ(0, other.AppendEltTD(GetStringTDR()));
    EXPECT_EQ(0, AppendFunctionPtabEntry(other, 0));
    Open("a.vi", 1031, 0, other.Canonical());
    EXPECT_FALSE(IsInMemory());
    // This request is for calls but brings no type. It is refused with another error, and again
    // the VI must not stay behind.
    Open("a.vi", 1096, kOpenForCalls);
    EXPECT_FALSE(IsInMemory());
    Open("none.vi", 7);
    // The counterpart: an accepted reference keeps the VI in memory until it is released.
    const uint32_t refnum = Open("a.vi", 0);
    EXPECT_TRUE(IsInMemory());
    EXPECT_EQ(0, VIRefRelease(refnum));
    EXPECT_FALSE(IsInMemory());
}

TEST_F(OpenByPathThreadTest, ProgramsMayLoadVIsWithoutProgress) {
    int32_t steps = 0;
    // Without captures the lambda converts to a plain function pointer, so the counter comes in
    // through the first argument. The result lets the load go on.
    const auto count = [](void* steps, LoadStep, const LinkIdentity&, const PathRef&) {
        ++*static_cast<int32_t*>(steps);
        return int32_t{kNothingStops};
    };
    ASSERT_TRUE(InstallProgressProc(count, &steps));
    EXPECT_EQ(0, VIRefRelease(Open("a.vi", 0, kOpenNoProgress)));
    EXPECT_EQ(0, steps);
    // The VI has to be gone before it is opened again; one still in memory would need no loading,
    // and the count below would stay at 0.
    EXPECT_FALSE(IsInMemory());
    EXPECT_EQ(0, VIRefRelease(Open("a.vi", 0)));
    EXPECT_LT(0, steps);
    // The procedure holds the address of a local counter, so it must not outlast this test.
    RemoveProgressProc();
}

TEST_F(OpenByPathThreadTest, OtherFilesAreRefusedAsSuch) {
    // One file is long enough to have a header but holds only text, one has no bytes, and one has
    // another extension besides.
    std::ofstream(folder / "notes.vi") << "What I did today, in so many words that it could be more than a header.";
    std::ofstream(folder / "empty.vi");
    std::ofstream(folder / "notes.txt") << "more";
    for (const char* name : {"notes.vi", "empty.vi", "notes.txt"}) Open(name, kErrOtherKindOfFile);
}

TEST_F(OpenByPathThreadTest, TheTextSaysWhatIsWrongWithAVI) {
    const AppTexts texts;
    // The suffix s keeps the zeros inside the literal; a plain C string would end at the first of
    // them.
    SetExtensionLists(HandleOf("\1\0\0\0LIBRqxlib\0\0\0"s), nullptr);
    std::ofstream(folder / "notes.vi") << "What I did today, in so many words that it could be more than a header.";
    SaveVI<Ends>(folder, "cut.vi", 1, nullptr, FourCC("DFDD"), true);
    SaveVI<Ends>(folder, "caller.vi", 1, "Filter.vi", 0, true);
    SaveVI<Ends>(folder, "reader.vi", 1, "notes.vi", 0, true);
    folder.Write("Cut.qxlibp", "half of it");
    folder.Write("New.qxlib", "<Library QXVersion=\"24308000\"/>");
    folder.Write("Old.qxlib", "<Library QXVersion=\"19008000\"/>");
    // This library lists own.vi and gives it a scope. It doesn't list late.vi, which is saved
    // below as its member, and that is the fault reported for late.vi.
    folder.Write("Tools.qxlib", R"(<Library QXVersion="22308000"><Item Name="own.vi" Type="VI" URL="../own.vi">
        <Property Name="ZD.LibItem.Scope" Type="Int">2</Property></Item></Library>)");
    // Saves a VI that names the library as its owner and has one link to it. The links count has
    // to agree with what addLinks writes.
    const auto saveMember = [&](const char* name, const char* library) {
        SavedMore more{.links = 1, .owner = library};
        more.addLinks = [&](SavedLinks& links) { links.AddBasic("VILB", library, 0, (folder / library).c_str()); };
        SaveVI<Ends>(folder, name, 1, nullptr, 0, true, false, more);
    };
    // The same item stands here twice. That refuses the whole library, so merged.vi fails for it
    // although the text names pump.vi.
    folder.Write("Merged.qxlib", R"(<Library QXVersion="22308000"><Item Name="pump.vi" Type="VI" URL="../pump.vi"/>
        <Item Name="pump.vi" Type="VI" URL="../pump.vi"/></Library>)");
    saveMember("merged.vi", "Merged.qxlib");
    saveMember("lone.vi", "New.qxlib");
    saveMember("aged.vi", "Old.qxlib");
    saveMember("late.vi", "Tools.qxlib");
    saveMember("own.vi", "Tools.qxlib");
    // The caller has no library itself, so its link to own.vi crosses the border of Tools.qxlib.
    const auto callOwn = [&](SavedLinks& links) {
        const TDImpPtr pane = PaneOf({{GetInt32TDR(), false}, {GetStringTDR(), true}});
        links.Add("VIVI", "Tools.qxlib:own.vi", 0, pane, (folder / "own.vi").c_str()).writer.WriteUInt8(0);
    };
    SaveVI<Ends>(folder, "guest.vi", 1, nullptr, 0, true, false, {.links = 1, .addLinks = callOwn});
    const auto haveVariable = [](SavedLinks& links) { links.AddBasic("VIVl", "Level", 0); };
    SaveVI<Ends>(folder, "tank.vi", 1, nullptr, 0, true, false, {.links = 1, .addLinks = haveVariable});
    const auto haveScript = [](SavedLinks& links) { links.AddBasic("VIMS", "fit.m", 0); };
    SaveVI<Ends>(folder, "fit.vi", 1, nullptr, 0, true, false, {.links = 1, .addLinks = haveScript});
    // The fault lies one level down: filler.vi itself is sound, but it calls tank.vi, which has
    // the variable. Its text therefore names tank.vi first and then gives the reason.
    SaveVI<Ends>(folder, "filler.vi", 1, "tank.vi", 0, true);
    // The text in why comes after a first line that is the same for all cases. Where the fault is
    // in something the VI needs, the error is 1003; a file that is itself at fault has an error of
    // its own.
    const struct {
        const char* name;
        std::string why;
        MgErr err;
    } kCases[] = {
        {"notes.vi", "Its file cannot be opened, is damaged, or holds no VI.", 1059},
        {"cut.vi", "The data of its program cannot be read.", 15},
        {"Cut.qxlibp/scan.vi", "Its file cannot be opened, is damaged, or holds no VI.", 74},
        {"tank.vi", "It has nodes of shared variables or references to script files, which cannot run here.", 53},
        {"fit.vi", "It has nodes of shared variables or references to script files, which cannot run here.", 53},
        {"caller.vi", "The VI Filter.vi, which caller.vi calls, is missing.", 1003},
        {"reader.vi",
         "notes.vi, which reader.vi needs, could not be loaded.\nThe file " + (folder / "notes.vi") +
             " is damaged, or was made for another version.",
         1003},
        {"filler.vi",
         "tank.vi, which filler.vi needs, could not be loaded.\n"
         "It has nodes of shared variables or references to script files, which cannot run here.",
         1003},
        {"lone.vi",
         "New.qxlib, which lone.vi needs, could not be loaded.\nThe file " + (folder / "New.qxlib") +
             " is damaged, or was made for another version.",
         1003},
        {"aged.vi",
         "Old.qxlib, which aged.vi needs, could not be loaded.\nIt was saved by version 19.0. This version (22.3) "
         "loads it when the setting LoadBinaryCompatibleCodeWithoutRecompile is True.",
         1003},
        {"late.vi", "The library Tools.qxlib did not list late.vi, which belongs to it, when it was loaded.", 1003},
        {"guest.vi", "Tools.qxlib:own.vi is private to its library, and guest.vi uses it.", 1003},
        {"merged.vi",
         "Merged.qxlib, which merged.vi needs, could not be loaded.\nThe file " + (folder / "Merged.qxlib") +
             " lists pump.vi twice.",
         1003},
        {"b/a.vi", "Another VI of this name is in memory: " + (folder / "a.vi") + ".", 1445}};
    // A second file with the same name in another folder. It is refused only because the first
    // a.vi is in memory under that name.
    std::filesystem::create_directory(folder / "b");
    std::filesystem::copy(folder / "a.vi", folder / "b/a.vi");
    // Keeps a.vi in memory for the last case, so it is released after the loop.
    const uint32_t opened = Open("a.vi", 0);
    for (const auto& [name, why, err] : kCases) {
        OpenRequest request;
        // Reserving asks for a VI that can run. Without it a broken caller would still open, as
        // the next test shows with filler.vi.
        request.open = kOpenReserve;
        EXPECT_EQ(err, ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / name)), request)) << name;
        EXPECT_EQ("The VI " + (folder / name) + " cannot be used.\n" + why, request.errorText);
    }
    EXPECT_EQ(0, VIRefRelease(opened));
    DisposeExtensionLists();
}

// The caller is still in memory without it.
TEST_F(OpenByPathThreadTest, AFileThatHasBeenRepairedIsNotBlamedForItsFormerFault) {
    const AppTexts texts;
    const auto haveVariable = [](SavedLinks& links) { links.AddBasic("VIVl", "Level", 0); };
    SaveVI<Ends>(folder, "tank.vi", 1, nullptr, 0, true, false, {.links = 1, .addLinks = haveVariable});
    SaveVI<Ends>(folder, "filler.vi", 1, "tank.vi", 0, true);
    // Opened without reserving, so it loads although tank.vi could not. This reference keeps it in
    // memory through both attempts below.
    const uint32_t filler = Open("filler.vi", 0);
    // What both texts begin with; they differ in whether a reason follows.
    const std::string text =
        "The VI " + (folder / "filler.vi") + " cannot be used.\ntank.vi, which filler.vi needs, could not be loaded.";
    const auto reserve = [&] {
        OpenRequest request;
        request.open = kOpenReserve;
        EXPECT_EQ(1003, ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / "filler.vi")), request));
        return request.errorText;
    };
    EXPECT_EQ(text + "\nIt has nodes of shared variables or references to script files, which cannot run here.",
              reserve());
    // Writes a sound tank.vi over the faulty one. The loaded caller still lacks it, so the error
    // stays 1003, but the reason would no longer be true of the file and is left out.
    SaveVI<Ends>(folder, "tank.vi", 1, nullptr, 0, true);
    EXPECT_EQ(text, reserve());
    EXPECT_EQ(0, VIRefRelease(filler));
}

TEST_F(OpenByPathThreadTest, TheTextSaysWhichFileNobodyMayRead) {
    constexpr uid_t kOther = 23456;  // root may read everything
    const AppTexts texts;
    SaveVI<Ends>(folder, "secret.vi", 1, nullptr, 0, true);
    SaveVI<Ends>(folder, "reader.vi", 1, "secret.vi", 0, true);
    // Group and others may now read and enter these, since the other user needs the way down to
    // the folder as well as reader.vi itself. That leaves secret.vi as the one file that stops the
    // load.
    for (const auto& one : {std::filesystem::path(folder / "reader.vi"), folder.Path(), folder.Path().parent_path()})
        std::filesystem::permissions(one, std::filesystem::perms(0055), std::filesystem::perm_options::add);
    std::filesystem::permissions(folder / "secret.vi", std::filesystem::perms::none);
    OpenRequest request;
    request.open = kOpenReserve;
    const uid_t own = geteuid();
    // Only root has to change its id, and only root can. With another user the file is unreadable
    // already, as its permissions are all gone.
    ASSERT_EQ(0, own ? 0 : seteuid(kOther));
    const MgErr err = ApplicationOf(*context)->OpenVIRefByPath(AutoPath(P(folder / "reader.vi")), request);
    // Goes back at once, since the id holds for the whole process and the tests after this one
    // would run with it.
    ASSERT_EQ(0, seteuid(own));
    EXPECT_EQ(1003, err);
    EXPECT_EQ("The VI " + (folder / "reader.vi") +
                  " cannot be used.\nsecret.vi, which reader.vi needs, could not be loaded.\nThere is no permission "
                  "to read the file " +
                  (folder / "secret.vi") + ".",
              request.errorText);
}

TEST_F(OpenByPathThreadTest, OfATemplateEveryoneGetsACopy) {
    // The length of 8 is given because the literal has zeros in it, which would otherwise cut it
    // to three letters.
    SetExtensionLists(HandleOf(Raw(1u) + Raw(FourCC("sVIN")) + std::string("vit\0\0\0\0\0", 8)), nullptr);
    constexpr uint8_t kMenuOfFile = 2;
    SaveVI<Ends>(folder, "t.vit", 1, nullptr, 0, true, false, {.menuKind = kMenuOfFile});
    // The menu is a relative path, so it can only be found from the folder of the template.
    AddResources("t.vit", {{FourCC("RTMP"), Flat("plant.rtm")}});
    // Two requests for the same file, which must give two VIs with different names.
    const uint32_t refs[] = {Open("t.vit", 0), Open("t.vit", 0)};
    std::string names[2];
    for (int i = 0; i < 2; i++) {
        ASSERT_TRUE(ResolveVIRef(refs[i]));
        VirtualInstrument* const vi = ResolveVIRef(refs[i])->VI();
        names[i] = vi->Identity().GetName();
        // A copy has no file of its own. Its panel and the folder for its menu must therefore come
        // from the template, which the next checks show.
        EXPECT_FALSE(vi->Identity().GetPath());
        EXPECT_EQ(0, LoadPanelHeap(*vi)) << "which lies in the template";
        AutoPath menu;
        EXPECT_EQ(0, GetVIRunTimeMenuPath(vi, menu.Var()));
        EXPECT_EQ(folder / "plant.rtm", PathRef(menu).ToString(PathRefFormatUnix()));
    }
    EXPECT_TRUE(names[0].starts_with("t ") && names[0].ends_with(".vi")) << names[0];
    EXPECT_NE(names[0], names[1]);
    // Puts a file on disk under the name that a copy in memory already has. Opening it must fail
    // with 1445; handing out the copy would give the caller another VI than the file.
    std::filesystem::copy(folder / "a.vi", folder / names[0]);
    Open(names[0].c_str(), 1445);  // not the copy in place of the file
    // With this option the template itself is opened and keeps its name.
    const uint32_t itself = Open("t.vit", 0, kOpenAnyVI);
    EXPECT_EQ("t.vit", ResolveVIRef(itself)->VI()->Identity().GetName());
    // While the template itself is open as a VI, no copy can be made of it.
    Open("t.vit", 1127);
    for (const uint32_t refnum : {refs[0], refs[1], itself}) EXPECT_EQ(0, VIRefRelease(refnum));
    DisposeExtensionLists();
}

// The library lists the template alone.
TEST_F(OpenByPathThreadTest, AllCopiesOfALibrarysTemplateCanRun) {
    SetExtensionLists(HandleOf("\2\0\0\0LIBRqxlib\0\0\0sVINvit\0\0\0\0\0"s), nullptr);
    folder.Write("Tools.qxlib",
                 "<Library QXVersion=\"22308000\"><Item Name=\"t.vit\" Type=\"VI\" URL=\"../t.vit\"/></Library>");
    SavedMore more{.links = 1, .owner = "Tools.qxlib"};
    more.addLinks = [&](SavedLinks& links) {
        links.AddBasic("VILB", "Tools.qxlib", 0, (folder / "Tools.qxlib").c_str());
    };
    SaveVI<Ends>(folder, "t.vit", 1, nullptr, 0, true, false, more);
    std::vector<uint32_t> refs;
    // Each copy is reserved, so each must be able to run although the library doesn't know its
    // name.
    for (int i = 0; i < 3; i++) refs.push_back(Open("t.vit", 0, kOpenReserve));
    for (const uint32_t refnum : refs) {
        // Holds the reference for this round, so it stays valid here even after the release below.
        const Held<VIRef> ref = ResolveVIRef(refnum);
        ASSERT_TRUE(ref);
        // Tests the copy again after loading; a lookup of its own name in the library would break
        // it now.
        ref->VI()->linkObj->TestBroken();  // as when the library changes
        EXPECT_TRUE(ref->VI()->GetExecState());
        EXPECT_EQ(0, VIRefRelease(refnum));
    }
    DisposeExtensionLists();
}

// Also while nothing has loaded its panel; and what a program has changed stays when that comes.
TEST_F(OpenByPathThreadTest, TheTextsOfAVIAreThoseOfItsFile) {
    constexpr uint32_t kDescription = 502, kHelpTag = 532, kLogFile = 549, kTitle = 553, kHasTitle = 561,
                       kOrientation = 586, kHelpFlag = 635;
    std::string print(sizeof(PrintRecord), '\0');
    // Sets the last of the four bytes, which makes the number 1 with the highest byte first. It is
    // read back below as 1.
    print[offsetof(PrintRecord, landscape) + 3] = 1;
    // Lengths stand before the texts: four bytes with the highest first for the description, so 0,
    // 0, 0, 4 for its four letters, and a single 5 for Title.
    AddResources("a.vi", {{FourCC("STRG"), "\0\0\0\4text"s},
                          {FourCC("TITL"), "\5Title"s},
                          {FourCC("HLPT"), "\0\0\0\3old"s},
                          {FourCC("HLPX"), "\0\0\0\1"s},
                          {FourCC("PRT "), print},
                          {FourCC("DLLP"), Flat("runs.log")}});

    const Held<VIRef> ref = ResolveVIRef(Open("a.vi", 0));
    ASSERT_TRUE(ref);
    // Reads into data or writes from it, as reads says. A failure names the id, since many calls
    // share this line.
    const auto access = [&](uint32_t id, const TDImpPtr& type, void* data, bool reads) {
        PropEntry entry;
        entry.flags = reads ? uint32_t{PropEntry::kRead} : 0;
        entry.id = id;
        entry.type = type;
        entry.data = data;
        EXPECT_EQ(0, AccessVIProperty(*ref, entry)) << id;
    };
    const auto text = [&](uint32_t id) {
        LongText value;
        access(id, GetStringTDR(), value.Var(), true);
        return value.Str();
    };
    const auto is = [&](uint32_t id) {
        uint8_t value = 0;
        access(id, GetBooleanTDR(), &value, true);
        return value != 0;
    };
    LongText changed("new");
    // Written before anything has loaded the panel. The file has "old" for this text.
    access(kHelpTag, GetStringTDR(), changed.Var(), false);
    EXPECT_EQ("text", text(kDescription));
    EXPECT_EQ("Title", text(kTitle));
    EXPECT_TRUE(is(kHasTitle));
    EXPECT_TRUE(is(kHelpFlag));
    uint32_t landscape = 0;
    access(kOrientation, GetUInt32TDR(), &landscape, true);
    EXPECT_EQ(1u, landscape);
    AutoPath bound;
    access(kLogFile, GetPathTDR(), bound.Var(), true);
    // The file holds only the name; the property gives it with the folder of the VI.
    EXPECT_EQ(folder / "runs.log", PathRef(bound).ToString(PathRefFormatUnix()));
    // Loading the panel brings in the texts of the file, which must not replace what was written
    // before.
    ASSERT_EQ(0, LoadPanelHeap(*ref->VI()));
    EXPECT_EQ("new", text(kHelpTag));
    EXPECT_EQ(0, VIRefRelease(ref->refnum));
}

// Four threads use two references without pause while this one disposes of the VI. Each round is a
// new chance for the disposal to fall into the middle of a call.
TEST_F(OpenByPathThreadTest, ThreadsThatCallLearnThatTheVIHasGone) {
    for (int round = 0; round < 20; round++) {
        const uint32_t refnum = Open("a.vi", 0, kOpenDirect | kOpenReserve);
        const uint32_t copy = Open("a.vi", 0);
        std::atomic<bool> ends{false};
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; i++)
            threads.emplace_back([&] {
                DataSpace* target;
                while (!ends) {
                    // Finishes only a call that was prepared; after the disposal the preparation
                    // fails and there is nothing to finish.
                    if (!VIRefPrepNativeCall(refnum, &target)) VIRefFinishNativeCall(refnum);
                    CompareVIRefs(refnum, copy);
                    GetDSFromVIRef(copy, 1);
                }
            });
        // Gives the threads some time with the living VI first.
        for (int i = 0; i < 3; i++) Pump();
        VirtualInstrument* const vi = ResolveVIRef(refnum)->VI();
        while (!DisposeInstrument(*vi)) Pump();
        // Set only after the disposal, so that the threads also meet refnums whose VI has gone.
        ends = true;
        // The threads use locals of this round by reference, so they must end before it does.
        for (std::thread& thread : threads) thread.join();
        // The disposal has closed the reference, so there is nothing left to release.
        EXPECT_EQ(1026, VIRefRelease(refnum));
    }
}

}  // namespace
