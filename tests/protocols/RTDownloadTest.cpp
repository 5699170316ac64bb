/*
 * Checks which files CollectDownload lists for a program that is to run on a target, with no
 * connection made. The fixture makes the target's context, Program gives a VI a link object in
 * that context, and each test ties these objects together with link refs before it asks Sent for
 * the names. Program removes the link objects of its VI, the second test removes the others by
 * hand, and the fixture then releases the context.
 */
#include "protocols/RTDownload.h"

#include "ConfigFixture.h"
#include "context/CompNode.h"
#include "context/ContextService.h"
#include "execsys/LoadedVI.h"
#include "extcode/LibraryNames.h"
#include "libraries/LibraryLinkRefs.h"
#include "libraries/LibraryLoading.h"
#include "libraries/QXLibrary.h"
#include "linker/CloseOperation.h"
#include "linker/ExtFuncLinks.h"
#include "linker/LinkIds.h"
#include "linker/VILinkObj.h"
#include "protocols/RTTargets.h"
#include "vi/BadVI.h"
#include "windows/MainLoop.h"

namespace {

// Programs here that are to run on a target, which nobody has to reach for this.
class RTDownloadTest : public ConfigTest {
protected:
    // The services come up before the context that is made with them. The destructor goes the
    // other way: unused libraries, the context's reference, then the services.
    RTDownloadTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        EXPECT_EQ(0, GetContextService()->Acquire());
        MgErr err = -1;
        target = OpenPxQXContextObj(&err, QXSystem::GetOrCreateSystem("", true), "Box", kMakeRealTime,
                                    {"box.invalid:1234", nullptr, {}}, {});
        EXPECT_EQ(0, err);
    }
    ~RTDownloadTest() override {
        CloseUnusedLibraries();
        target->ReleaseRef();
        GetContextService()->Release();
        GetMainLoopService()->Release();
    }
    LinkIdentity Id(const std::string& name, const std::string& file) const {
        return LinkId(name.c_str(), target->GetNumber(), (folder / file).c_str());
    }
    // The names of the files that go to the target; the error when there is one.
    static std::string Sent(VirtualInstrument& vi) {
        std::vector<DownloadItem> items;
        std::string names;
        // An error comes back as digits, so a comparison with file names fails and shows the
        // number.
        if (const MgErr err = CollectDownload(vi, &items)) return std::to_string(err);
        // Each name is followed by a space. "home/a.vi" gives "a.vi "; without a slash rfind gives
        // npos, and npos + 1 is 0, so the whole path counts as the name.
        for (const DownloadItem& item : items) names += item.path.substr(item.path.rfind('/') + 1) + " ";
        return names;
    }
    QXContext* target = nullptr;
};

struct Program {
    explicit Program(const LinkIdentity& identity)
        : program(nullptr, {}, {}, {}, identity.GetQualifiedName().Last().c_str(), identity.GetContext()) {
        program.vi.SetExecState(kVIIsIdle);
        MgErr err = -1;
        object = CreateVILinkObj(&err, program.vi, kVILink, identity, nullptr);
        EXPECT_EQ(0, err);
    }
    // This body runs before the member program is destroyed, so the link objects go while their VI
    // is still there.
    ~Program() { RemoveLinkObjsOf(program.vi); }
    LoadedVI program;
    VILinkObj* object;
};

TEST_F(RTDownloadTest, OfALibraryOnlyWhatTheProgramUsesIsSent) {
    for (const char* const name : {"main.vi", "part.vi", "broken.vi"}) folder.Write(name, name);
    std::string items;
    for (const char* const name : {"main.vi", "part.vi", "broken.vi"})
        items += std::string("<Item Name=\"") + name + "\" Type=\"VI\" URL=\"../" + name + "\"/>\n";
    // The URLs start at the library file itself, so "../main.vi" is the file next to L.qxlib.
    folder.Write("L.qxlib",
                 "<?xml version='1.0' encoding='UTF-8'?>\n<Library QXVersion=\"22308000\">" + items + "</Library>");
    const LinkIdentity identity = Id("L.qxlib", "L.qxlib");
    LoadState load(identity, kLoadQuietly | kLoadSearchesNot);
    MgErr err = -1;
    ASSERT_TRUE(LoadQXLibraryFile(&err, identity, load)) << err;
    Program main(Id("L.qxlib:main.vi", "main.vi")), part(Id("L.qxlib:part.vi", "part.vi")),
        broken(Id("L.qxlib:broken.vi", "broken.vi"));
    for (const Program* const one : {&main, &part, &broken})
        (new MemberToLibraryRef(identity, *one->object, kVIToLibrary))->Load(nullptr);
    // Nothing links main.vi to part.vi or broken.vi; they merely share its library. So neither is
    // sent, and the errors of broken.vi don't stop the download.
    broken.program.vi.flags |= viHasErrors;
    EXPECT_EQ("L.qxlib main.vi ", Sent(main.program.vi));
    std::string reason;
    EXPECT_TRUE(ValidateDownloadHierarchy(*main.object, &reason)) << reason;
}

TEST_F(RTDownloadTest, ALibraryThatOnlyTheTargetHasDoesNoHarmHere) {
    folder.Write("main.vi", "main");
    Program main(Id("main.vi", "main.vi"));
    MgErr err = -1;
    DSLinkObj* const data = CreateDSLinkObj(&err, *main.program.space, main.program.vi.Identity(), nullptr);
    ASSERT_EQ(0, err);
    QualifiedName name;
    EXPECT_EQ(0, name.Insert(MakeExtFuncName("libofthetarget.so", "Measure", false, false), 0));
    LoadState load(main.object->GetIdentity(), kLoadSearchesNot);
    (new DSToExtFuncLinkRef(Id("x", "libofthetarget.so").WithQualifiedName(name), *data, {}))->Load(&load);
    ASSERT_EQ(1u, data->GetHeldLinkRefs().size());
    ASSERT_TRUE(data->GetHeldLinkRefs()[0]->GetRefee());
    // No file libofthetarget.so exists in the folder. The ref still gets a referee, which must not
    // count as broken, or main.vi would be bad and couldn't be sent.
    EXPECT_FALSE(data->GetHeldLinkRefs()[0]->GetRefee()->IsBroken());
    EXPECT_FALSE(IsVIBad(main.program.vi, kAnyBadReason));
    EXPECT_EQ("main.vi ", Sent(main.program.vi));
    data->Remove();
    RemoveLinkObjs(ListLinkObjs(FourCC("XFun")));
}

}  // namespace
