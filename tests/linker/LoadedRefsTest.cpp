// References whose refees are loaded, or made, with the VI.
#include "execsys/LoadingPrograms.h"
#include "linker/LinkRef.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "saveload/SavedVI.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"

namespace {

// Each test writes its own link records into caller.vi, saves the file and loads it back, so that
// the references come from the loader itself and not from the test.
class LoadedRefsThreadTest : public LoadingProgramsThreadTest {
protected:
    LinkIdentity Id(const char* name) { return LinkId(name, *context, (folder / name).c_str()); }
    // The caller is saved with one link, so addLinks has to write just one record.
    // kLoadSearchesNot is the default flag; a test that needs the loader to search passes 0. err
    // starts at -1, so a load that doesn't set it fails the check. The result may be null, and
    // whoever gets a VI closes it.
    VirtualInstrument* Load(const std::function<void(SavedLinks& links)>& addLinks, uint64_t flags = kLoadSearchesNot) {
        SavedMore more;
        more.links = 1;
        more.addLinks = addLinks;
        SaveVI<LoadedVI::Run>(folder, "caller.vi", 1, nullptr, 0, false, false, more);
        MgErr err = -1;
        VirtualInstrument* const vi = LoadVIByIdentity(Id("caller.vi"), kLoadQuietly | flags, &err);
        EXPECT_EQ(0, err);
        return vi;
    }
    StartTypes types;
};

// The record has both files in the folder old, which isn't there, and two folders to look in, of
// which moved exists. The first load finds mean.txt in moved but no mean.vi, so the caller can't
// run. Once moved/mean.vi is saved, the same record gives a caller that is idle.
TEST_F(LoadedRefsThreadTest, ScriptFunctionsAreFoundInTheFoldersOfTheirCaller) {
    std::filesystem::create_directories(folder / "moved");
    const auto addFunction = [this](SavedLinks& links) {
        const auto path = [&](const std::string& text) {
            links.writer.WritePath(AutoPath(PathRef(text, PathRefFormatUnix())));
        };
        links.AddBasic("VIQL", "mean.txt", 0, (folder / "old/mean.txt").c_str());
        links.writer.WriteUInt32(1);
        links.writer.WriteInt32(1);
        // The name goes out as a length byte, 7, and its seven characters, which makes 8 bytes.
        links.writer.WriteBytes("\x07mean.vi", 8);
        path(folder / "old/mean.vi");
        links.writer.WriteUInt32(2);
        path(folder / "nowhere");
        path(folder / "moved");
        // The paths before it vary in length with the temporary folder, so the word behind them
        // has to be brought to a multiple of four.
        links.writer.Align(4);
        links.writer.WriteUInt32(0);
    };
    folder.Write("moved/mean.txt", "the function");
    VirtualInstrument* vi = Load(addFunction);
    ASSERT_TRUE(vi);
    EXPECT_EQ(0u, vi->GetExecState()) << "the VI that does the work is missing";
    EXPECT_TRUE(CloseVI(*vi));

    SaveVI<LoadedVI::Run>(folder, "moved/mean.vi", 1);
    vi = Load(addFunction);
    ASSERT_TRUE(vi);
    EXPECT_EQ(kVIIsIdle, vi->GetExecState());
    // Without a path the lookup goes by name and context, so the path that is compared next is the
    // one the loader found.
    const VirtualInstrument* const work = FindVIByIdentity(LinkId("mean.vi", *context, nullptr));
    ASSERT_TRUE(work);
    EXPECT_EQ(folder / "moved/mean.vi", PathRef(work->Identity().GetPath()).ToString(PathRefFormatUnix()));
    EXPECT_TRUE(CloseVI(*vi));
    EXPECT_FALSE(FindVIByIdentity(LinkId("mean.vi", *context, nullptr))) << "nobody else uses it";
}

TEST_F(LoadedRefsThreadTest, AScriptFunctionWhoseVINeedsItButCannotBeLoadedIsNone) {
    const std::string program = folder / "mean.vi";
    const auto addFunction = [&](SavedLinks& links) {
        links.AddBasic("VIQL", "mean.txt", 0, (folder / "mean.txt").c_str());
        links.writer.WriteUInt32(1);
        links.writer.WriteInt32(1);
        links.writer.WriteBytes("\x07mean.vi", 8);
        links.writer.WritePath(AutoPath(PathRef(program, PathRefFormatUnix())));
        links.writer.WriteUInt32(1);
        links.writer.WritePath(nullptr);
        links.writer.Align(4);
        links.writer.WriteUInt32(0);
    };
    folder.Write("mean.txt", "the function");
    SavedMore more;
    more.links = 2;
    more.addLinks = [&](SavedLinks& links) {
        addFunction(links);
        links.AddBasic("????", "mean.txt", 0);
    };
    SaveVI<LoadedVI::Run>(folder, "mean.vi", 1, nullptr, 0, false, false, more);
    VirtualInstrument* const vi = Load(addFunction);
    ASSERT_TRUE(vi);
    EXPECT_EQ(0u, vi->GetExecState());
    EXPECT_FALSE(LookupLinkObj(Id("mean.txt"), FourCC("QUDF")));
    EXPECT_TRUE(CloseVI(*vi));
}

// The caller refers to other.vi as to a control, but that file holds an ordinary VI, which itself
// calls the caller. The caller is held against purging while the posted work runs, and released
// before it is closed.
TEST_F(LoadedRefsThreadTest, AFileThatIsNoControlAnyMoreDoesNotStay) {
    SavedMore more;
    more.links = 1;
    more.addLinks = [&](SavedLinks& links) {
        links.Add("VIVI", "caller.vi", 0, TDImpPtr(), (folder / "caller.vi").c_str()).writer.WriteUInt8(0);
    };
    SaveVI<LoadedVI::Run>(folder, "other.vi", 1, nullptr, 0, false, false, more);
    VirtualInstrument* const vi = Load([this](SavedLinks& links) {
        links.Add("VICC", "other.vi", 0, TDImpPtr(), (folder / "other.vi").c_str());
    });
    ASSERT_TRUE(vi);
    SetPurgeability(*vi, false);
    DeliverWhatIsPosted();
    SetPurgeability(*vi, true);
    EXPECT_FALSE(FindVIByIdentity(Id("other.vi")));
    EXPECT_TRUE(CloseVI(*vi)) << "nobody uses it";
}

// helper.vi lies in moved and not beside made.vi, which calls it. The caller is idle only if the
// search, which flags of 0 allow, gets there.
TEST_F(LoadedRefsThreadTest, WhatAMalleableVICallsIsFoundInOtherFolders) {
    std::filesystem::create_directories(folder / "moved");
    SaveVI<LoadedVI::Run>(folder, "moved/helper.vi", 1);
    SaveVI<LoadedVI::Run>(folder, "made.vi", 1, "helper.vi");
    const auto call = [this](SavedLinks& links) {
        links.Add("VIIV", "made.vi", 0, PaneOf({}), (folder / "made.vi").c_str());
        links.writer.WriteInt32(1);
        links.writer.WriteBytes("\x0Bgeneric.vim", 12);
        links.writer.WritePath(nullptr);
        links.writer.WriteUInt8(0);
    };
    VirtualInstrument* const vi = Load(call, 0);
    ASSERT_TRUE(vi);
    EXPECT_EQ(kVIIsIdle, vi->GetExecState());
    EXPECT_TRUE(CloseVI(*vi));
}

// A removed id object isn't back at once but after the main loop has run, provided that a VI still
// uses it. The second time the VI is closed between Remove and the loop, so nothing may be made
// again.
TEST_F(LoadedRefsThreadTest, TheIdOfAMalleableVILastsAsLongAsItsUsers) {
    VirtualInstrument* const vi = Load([](SavedLinks& links) {
        links.Add("VIGV", "generic.vim", 0, TDImpPtr()).writer.WriteBytes("01234567-89ab-cdef-0123-456789abcdef", 36);
    });
    ASSERT_TRUE(vi);
    constexpr uint32_t kKind = FourCC("GULO");
    const LinkIdentity generic = LinkId("generic.vim", *context, nullptr);
    ASSERT_TRUE(LookupLinkObj(generic, kKind));
    LookupLinkObj(generic, kKind)->Remove();
    EXPECT_FALSE(LookupLinkObj(generic, kKind));
    WMainLoop(false);
    EXPECT_TRUE(LookupLinkObj(generic, kKind));
    EXPECT_EQ(kVIIsIdle, vi->GetExecState());
    LookupLinkObj(generic, kKind)->Remove();
    EXPECT_TRUE(CloseVI(*vi));
    WMainLoop(false);
    EXPECT_FALSE(LookupLinkObj(generic, kKind)) << "its user has gone meanwhile";
}

}  // namespace
