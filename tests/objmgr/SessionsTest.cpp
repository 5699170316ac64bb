/*
 * Follows sessions through their life: a refnum gets a session from a library's open function or
 * by registration, gives it to whoever asks, and loses it by closing, unregistering or clean-up.
 * Most tests define a class, open a named refnum and compare the library's log with what should
 * have been called, where numbers such as 101 tell the sessions apart. Others save and load
 * refnums, convert arrays, or let several threads want one session. Reading the log empties it, so
 * each comparison covers what has happened since the one before.
 */
#include "objmgr/Sessions.h"

#include <atomic>
#include <thread>

#include "Cameras.h"
#include "DebugCapture.h"
#include "data/DataManager.h"
#include "execsys/CleanupProcs.h"
#include "execsys/Clumps.h"
#include "execsys/DataSpace.h"
#include "execsys/EContext.h"
#include "execsys/UIThreadCall.h"
#include "gencode/SessionRoutines.h"
#include "linker/LinkIds.h"
#include "objmgr/KindQuestions.h"
#include "objmgr/OMLinker.h"
#include "tdcore/Above.h"
#include "tdcore/TDOMIdRefnum.h"
#include "typedesc/DSTM.h"
#include "vi/VI.h"
#include "windows/Above.h"
#include "windows/MainLoop.h"

namespace {

using SessionsTest = Cameras;

// Registers a session the way a library does it, with tag "Cam" of kind 21. It is never cleaned up
// automatically, so a test has to end it itself. The refnum passed in is reused or replaced, as
// the name demands.
MgErr Register(const char* name, uint64_t session, RefObject** refnum, const char* className = "Camera") {
    return UDRegisterSesnKind(LongText(name).Var(), session, LongText(className).Var(), LongText("Cam").Var(), 21,
                              refnum, static_cast<uint32_t>(kSesnCleanupNever), nullptr, 1, nullptr, nullptr);
}

TEST_F(SessionsTest, ALibraryRegistersItsSessions) {
    RefObject* refnum = nullptr;
    EXPECT_EQ(0, Register("a", 7, &refnum));
    RefObject* const first = refnum;
    EXPECT_EQ(7u, SessionOf(refnum));
    // The same name keeps its refnum, and the new session takes the place of the old one.
    EXPECT_EQ(0, Register("a", 8, &refnum));
    EXPECT_EQ(first, refnum);
    EXPECT_EQ(8u, SessionOf(first));
    EXPECT_EQ(0, Register("b", 9, &refnum));
    EXPECT_NE(first, refnum);
    EXPECT_EQ(0u, SessionOf(first));  // the refnum has gone on to another name

    LongText name;
    EXPECT_EQ(0, UDCookieToName(name.Var(), &refnum));
    EXPECT_EQ("b", name.Str());
    EXPECT_EQ(0, UDUnregisterSesn(&refnum));
    EXPECT_NE(nullptr, refnum);  // names stay
    EXPECT_EQ(0u, SessionOf(refnum));
    // A name of this form is not meant to last: unregistering removes the refnum too and sets the
    // variable to null, unlike "b" above.
    EXPECT_EQ(0, Register("_unnamedTask<5>", 10, &refnum));
    EXPECT_EQ(0, UDUnregisterSesn(&refnum));
    EXPECT_EQ(nullptr, refnum);

    // Starts as 5 to show that a null refnum is no error and yields session 0.
    uint64_t session = 5;
    EXPECT_EQ(0, UDCookieToSesn(&refnum, &session));
    EXPECT_EQ(0u, session);
    EXPECT_EQ(1, UDCookieToSesn(&refnum, nullptr));
    LongText camera("Camera"), tag("Cam");
    EXPECT_EQ(1, UDUnregisterSesnByName(LongText("never").Var(), camera.Var(), tag.Var(), 21));
    EXPECT_EQ(0, Register("c", 11, &refnum));
    EXPECT_EQ(0, UDUnregisterSesnByName(LongText("c").Var(), camera.Var(), tag.Var(), 21));
    EXPECT_EQ(0u, SessionOf(refnum));
    // Unregistering by name has left the refnum valid but without a session. Removing it by name
    // is what makes it invalid.
    EXPECT_EQ(0, UDRemoveSesnKind(LongText("c").Var(), camera.Var(), tag.Var(), 21, 1));
    EXPECT_FALSE(IsValidRefObj(refnum));
    EXPECT_EQ(1, UDRegisterSesnKind(nullptr, 1, nullptr, tag.Var(), 21, &refnum, 0, nullptr, 1, nullptr, nullptr));
    // Kind 5 is not one that can have such sessions, which gives 42 and not the 1 of an unknown
    // name.
    EXPECT_EQ(42, UDUnregisterSesnByName(LongText("c").Var(), camera.Var(), tag.Var(), 5));
}

// A clean-up may come when another refnum lies where its own one was.
TEST_F(SessionsTest, CleaningUpEndsNoOtherSession) {
    RefObject *gone = nullptr, *other = nullptr;
    EXPECT_EQ(0, Register("a", 7, &gone));
    EXPECT_EQ(0, Register("b", 8, &other));
    // The clean-up carries the cookie of "gone", by which the refnum at hand can be checked
    // against the one it was meant for.
    const SesnUnregistration cleanup = {SesnEnd::kForGood, true, nullptr, gone->cookie};
    // The cookie does not match "other", so both calls do nothing, and closing still reports
    // success.
    EXPECT_EQ(0, GMCloseSesn(other, cleanup));
    GMUnregisterSesn(other, cleanup);
    EXPECT_EQ(8u, SessionOf(other));
    // Here the cookie matches, and as the end is for good, the refnum itself goes as well.
    GMUnregisterSesn(gone, cleanup);
    EXPECT_FALSE(IsValidRefObj(gone));
}

TEST_F(SessionsTest, ProgramsRegisterByType) {
    Define("Cam");
    DSTM types;
    uint32_t index, number;
    types.AddTD(Type("Cam"), 0, &index);
    types.AddTD(GetInt32TDR(), 0, &number);
    const auto at = [](uint32_t i) { return static_cast<int32_t>(i); };
    RefObject* refnum = nullptr;
    EXPECT_EQ(1, GMRegisterSesn(nullptr, 3, nullptr, &refnum, &types, at(index), 3));
    // The type at this index is a number and not a refnum.
    EXPECT_EQ(1, GMRegisterSesn(nullptr, 3, nullptr, &refnum, &types, at(number), 0));
    // A caller that does not want the refnum may pass null for it.
    EXPECT_EQ(0, GMRegisterSesn(nullptr, 3, nullptr, nullptr, &types, at(index), 0));
    EXPECT_EQ(0, GMRegisterSesn(nullptr, 3, nullptr, &refnum, &types, at(index), 0));
    EXPECT_EQ(3u, SessionOf(refnum));
    // An empty name makes a refnum of its own, which a program may do in a loop.
    LStrHandle empty = nullptr;
    RefObject* other = nullptr;
    // The old refnum is passed along, yet with an empty name it keeps session 3 and the new
    // session gets another refnum.
    EXPECT_EQ(0, GMRegisterSesn(&empty, 4, refnum, &other, &types, at(index), 0));
    EXPECT_EQ(3u, SessionOf(refnum));
    EXPECT_EQ(4u, SessionOf(other));
    // With no name at all the refnum passed in is used again, and session 5 replaces 4.
    EXPECT_EQ(0, GMRegisterSesn(nullptr, 5, other, &other, &types, at(index), 0));
    EXPECT_EQ(5u, SessionOf(other));
    // Disposing of the refnums by hand also clears the variables.
    EXPECT_EQ(0, GMDisposeSesnPrivate(&other));
    EXPECT_EQ(0, GMDisposeSesnPrivate(&refnum));
    EXPECT_EQ(nullptr, refnum);
}

TEST_F(SessionsTest, TheLibraryOpensAndCloses) {
    Define("Cam");
    const TDImpPtr type = Type("Cam");
    RefObject* refnum = Named("front", type);
    {
        const DebugCapture reports;
        EXPECT_EQ(0, Open(type, &refnum));
        EXPECT_EQ(0, Open(type, &refnum));  // it is open
        EXPECT_TRUE(reports.Messages().empty());
    }
    // The second Open found the session and did not call the library.
    EXPECT_EQ("open[front] 101;", Calls());
    EXPECT_EQ(101u, SessionOf(refnum));

    RefObject* copy = Named("copy", type);
    // The library's function for duplicates adds 1000 to the number, so 1101 shows that it was
    // asked and that the copy has a session of its own.
    EXPECT_EQ(0, OMDuplicateSession(type, refnum, &copy));
    EXPECT_EQ(1101u, SessionOf(copy));
    // The second close finds no session and succeeds without calling the library, so the log has
    // one "close".
    EXPECT_EQ(0, GMCloseSesn(refnum));
    EXPECT_EQ(0, GMCloseSesn(refnum));
    EXPECT_EQ("close 101;", Calls());
    EXPECT_EQ(0u, SessionOf(refnum));

    // The library refuses this name with 77, and the error comes through unchanged.
    RefObject* broken = Named("broken", type);
    EXPECT_EQ(77, Open(type, &broken));
    EXPECT_EQ(77, Open(type, &broken));  // and can be tried again
    RefObject* none = nullptr;
    EXPECT_EQ(0, Open(type, &none, false));  // its session comes later
    EXPECT_NE(nullptr, none);
    EXPECT_EQ("", Calls());
    none = nullptr;
    EXPECT_EQ(0, Open(type, &none));
    EXPECT_EQ("open[] 102;", Calls());        // the library looks behind the pointer
    RefObject* first = Named("first", type);  // a library may count from 0
    // Session 0 is registered explicitly here. Closing must still reach the library, so having a
    // session cannot be judged by its number.
    EXPECT_EQ(0, GMRegisterSesnTDR(nullptr, 0, first, nullptr, type, kSesnCleanupOfKind));
    EXPECT_EQ(0, GMCloseSesn(first));
    EXPECT_EQ("close 0;", Calls());
    // The type has to be that of a refnum, even when the id given with it is right.
    EXPECT_EQ(1, GMOpenSesnCore({nullptr, GetInt32TDR(), GetOMIdPtr(type), true, nullptr}, &none));
}

TEST_F(SessionsTest, ALibraryThatProgramsHaveLoadedIsFoundByItsName) {
    const std::string file = "cameras-elsewhere.so", path = testing::TempDir() + file;
    std::filesystem::copy_file(Library(), path, std::filesystem::copy_options::overwrite_existing);
    ExtLib_t* library = nullptr;
    // Loaded by its full path first. The class names the file without a folder, so opening works
    // through the library that is already loaded.
    ASSERT_EQ(0, LoadExternalLib(path.c_str(), &library, nullptr));
    SesnKindInfo info;
    info.SetLibrary(file);
    info.procs[kProcOpen] = "CamOpen";
    const TDOMIdImpPtr id = MakeSesnKindId(kRefnumUserDefinedTag, "ByName", "Cam");
    EXPECT_EQ(0, GMDefineKindClass(id, info));
    const TDImpPtr type = MakeCanonicalRefnumTD(id);
    RefObject* refnum = Named("front", type);
    EXPECT_EQ(0, Open(type, &refnum));
    // The copy is another file with a count of its own, which starts at 1 and not after the 100
    // set by the fixture.
    EXPECT_EQ(1u, SessionOf(refnum));
    // Unloaded before its file is deleted.
    UnloadExternalLib(library);
    std::filesystem::remove(path);
}

// The base class has a library of its own, which is the same one under another name.
TEST_F(SessionsTest, EachLibraryOfAChainHasASession) {
    // The classes differ in library, tag name, parent and open function; the rest is the same for
    // the three.
    const auto add = [](const std::string& library, const char* tag, const char* parent, const char* open) {
        return GMRegisterRCGenSessionInfoRemoteConfig("Chain", tag, library.c_str(), open, "CamClose", "", 1, 21, 1, "",
                                                      "", "", "", "", parent, 0, 1);
    };
    // Files tell libraries apart, so the base class's gets another file name.
    const std::string copy = std::filesystem::temp_directory_path() / "cameras-base.so";
    // A link left by an earlier run would make creating the new one fail.
    std::filesystem::remove(copy);
    std::filesystem::create_symlink(Library(), copy);
    // Each class names the one registered before it as its parent.
    EXPECT_EQ(0, add(copy, "Base", nullptr, "ChainOpen"));
    EXPECT_EQ(0, add(Library(), "Middle", "Base", "ChainOpen"));
    EXPECT_EQ(0, add(Library(), "Leaf", "Middle", "ChainOpen"));
    const TDImpPtr type = MakeCanonicalRefnumTD(MakeSesnKindId(21, "Chain", "Leaf"));
    RefObject* refnum = Named("x", type);
    EXPECT_EQ(0, Open(type, &refnum));
    // Three classes but two library names, so two sessions are opened, the base's first. The link
    // leads to the same loaded library, so both share one count.
    EXPECT_EQ("chain 101;chain 102;", Calls());
    // "Middle" and "Leaf" share the session of their library. A class outside the chain finds
    // nothing, and no name at all gives the session of the base.
    const struct {
        const char* className;
        uint64_t session;
        int32_t index;
    } cases[] = {{"Base", 101, 0}, {"Middle", 102, 1}, {"Leaf", 102, 1}, {"Other", 0, 0}, {nullptr, 101, 0}};
    for (const auto& c : cases) {
        uint64_t session;
        uint32_t found;
        GMSesnInfo info;
        EXPECT_EQ(0, GMFindSesn(refnum, c.className, &session, &found, &info));
        EXPECT_EQ(c.session, session);
        EXPECT_EQ(c.session != 0, found != 0);
        EXPECT_EQ(c.index, info.index);
    }
    // Closed in the opposite order, so the base's session outlives the one built on it.
    EXPECT_EQ(0, GMCloseSesn(refnum));
    EXPECT_EQ("close 102;close 101;", Calls());
    std::filesystem::remove(copy);
}

TEST_F(SessionsTest, AProxyNeedsAllClassesBelowTheOneItServes) {
    // The texts lie in the same object as the definitions, because a definition refers to them by
    // distance and not by pointer.
    struct {
        GMRCClassDefinition root, child, grandchild;
        char kind[6] = "Cable", names[3][6] = {"Root", "Child", "Small"};
    } tree = {};
    GMRCClassDefinition* const nodes[] = {&tree.root, &tree.child, &tree.grandchild};
    for (int i = 0; i < 3; i++) {
        // Distances count from the node that holds them, not from the root, so the same text or
        // node has another distance in each.
        const auto offsetOf = [&](const void* to) {
            return reinterpret_cast<const char*>(to) - reinterpret_cast<const char*>(nodes[i]);
        };
        nodes[i]->kind = 21;
        nodes[i]->className = offsetOf(tree.kind);
        nodes[i]->tagName = offsetOf(tree.names[i]);
        // The last node has no child and the first no parent; their distances stay 0 from the
        // initialization.
        if (i < 2) nodes[i]->firstChild = offsetOf(nodes[i + 1]);
        if (i) nodes[i]->parent = offsetOf(nodes[i - 1]);
    }
    EXPECT_EQ(&tree.grandchild, FindClassDef(tree.root, "Small"));
    EXPECT_FALSE(FindClassDef(tree.root, "Other"));
    // The check runs with none, one and two of the classes defined and has to fail each time. It
    // passes after the loop, when the third is there.
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(-315010, GMCheckClassTreeLoaded(tree.root)) << i;
        EXPECT_EQ(0, GMDefineKindClass(MakeSesnKindId(21, tree.kind, tree.names[i]), {}));
    }
    EXPECT_EQ(0, GMCheckClassTreeLoaded(tree.root));
}

TEST_F(SessionsTest, TheLinkerLinksNothingForClasses) {
    OMQXObjLinkerMgr* const manager = NewOMLinkerMgr();
    // The manager comes with one reference, so this makes two. The second release gives up the
    // last one, after which it must not be used.
    EXPECT_EQ(2u, manager->AddRef());
    EXPECT_EQ(1u, manager->ObjMgrClassRelease());
    EXPECT_EQ(0u, manager->ObjMgrClassRelease());
    for (MgErr (*const refuses)() : {OMLinkerAddLinkRef, OMLinkerRemoveLinkRef, OMLinkerLinkRefNeedsUpdate})
        EXPECT_EQ(1043, refuses());
}

TEST_F(SessionsTest, SavedSessionsComeBack) {
    Define("Cam", kRefnumUserDefinedTagFlatten);
    const TDImpPtr type = Type("Cam", kRefnumUserDefinedTagFlatten);
    RefObject* refnum = Named("front", type);
    EXPECT_EQ(0, Open(type, &refnum));
    const std::string saved = Saved(type, &refnum);
    // The session is saved as text: four bytes of length, highest first, and then the digits.
    EXPECT_NE(std::string::npos, saved.find(std::string("\0\0\0\3", 4) + "101"));
    Value read(type);
    EXPECT_EQ(0, Load(type, saved, read.Data()));
    EXPECT_EQ(refnum, read.As<RefObject*>());  // of the same name
    // The library's function for loading adds 5000 to the saved number, and the refnum found by
    // name now has that session.
    EXPECT_EQ(5101u, SessionOf(refnum));

    RefObject* first = Named("first", type);
    // Session 0 has to be saved as the text "0" and not as an empty one, which would mean that
    // there is none.
    EXPECT_EQ(0, GMRegisterSesnTDR(nullptr, 0, first, nullptr, type, static_cast<uint32_t>(kSesnCleanupNever)));
    EXPECT_TRUE(Saved(type, &first).ends_with(std::string("\0\0\0\1", 4) + "0")) << "a library that counts from 0";

    // What the library refuses is saved again as it was.
    std::string bad = saved;
    // Replaces the seven bytes of length and number by a number of 25 digits; 0x19 is 25. The
    // length 7 is needed because the searched text starts with a zero byte, and the literal is in
    // two parts because "\3101" would be read as another escape.
    bad.replace(bad.find("\0\0\0\3"
                         "101",
                         0, 7),
                7, std::string("\0\0\0\x19", 4) + std::string(25, '9'));
    // Loading succeeds though the library refuses the session. The refnum is left without one and
    // keeps the saved text to write it again.
    EXPECT_EQ(0, Load(type, bad, read.Data()));
    EXPECT_EQ(0u, SessionOf(refnum));
    EXPECT_EQ(bad, Saved(type, &refnum));
    // A good load followed by a close must leave neither a session nor the text kept from the
    // refused one, so an empty text is saved.
    EXPECT_EQ(0, Load(type, saved, read.Data()));
    EXPECT_EQ(0, GMCloseSesn(refnum));
    EXPECT_TRUE(Saved(type, &refnum).ends_with(std::string(4, '\0'))) << "nothing of before";
}

// The library gives the name, too, and is asked once for each place.
TEST_F(SessionsTest, OneSessionIsSavedInSeveralPlaces) {
    SesnKindInfo info;
    info.SetLibrary(Library());
    info.procs[kProcOpen] = "CamOpen";
    info.procs[kProcFlatten3] = "CamFlatten3";
    const TDOMIdImpPtr id = MakeSesnKindId(kRefnumUserDefinedTagFlatten, "Twice", "Cam");
    EXPECT_EQ(0, GMDefineKindClass(id, info));
    ExtProc place = nullptr;
    ExtLib_t* library = nullptr;
    EXPECT_EQ(0, LoadExternalLib(Library().c_str(), &library, nullptr));
    // This is a variable of the library and not a function. It holds the function by which the
    // library makes string handles, and the next line sets it.
    EXPECT_EQ(0, LoadExternalFunc("gCamNewText", library, &place));
    *reinterpret_cast<LStrHandle (**)(const char*)>(place) = [](const char* text) { return LongText(text).Release(); };

    const TDImpPtr type = MakeCanonicalRefnumTD(id);
    RefObject* refnum = Named("front", type);
    EXPECT_EQ(0, Open(type, &refnum));
    // The same refnum twice, so both halves of the saved data must be equal.
    RefObject* const both[] = {refnum, refnum};
    // The sizes are asked for before saving and have to agree with what is then written.
    const size_t size = FlatSize(type, &both[0]) + FlatSize(type, &both[1]);
    const std::string saved = Saved(type, both, 2);
    EXPECT_EQ(size, saved.size());
    EXPECT_EQ(saved.substr(0, size / 2), saved.substr(size / 2));
    EXPECT_NE(std::string::npos, saved.find("the name that the library gives"));

    // What is saved of a live picture changes each time, but a value is saved as it was at one time.
    info.procs[kProcFlatten3] = "CamFlattenLive";
    info.procs[kProcUnflatten] = "CamUnflatten";
    const TDOMIdImpPtr live = MakeSesnKindId(kRefnumUserDefinedTagFlatten, "Live", "Cam");
    EXPECT_EQ(0, GMDefineKindClass(live, info));
    const TDImpPtr picture = MakeCanonicalRefnumTD(live);
    refnum = Named("live", picture);
    EXPECT_EQ(0, Open(picture, &refnum));
    Value value((MakeClusterTD() << GetVariantTDR() << picture).Canonical()), read(value.Type());
    // The refnum is put into the value twice, once inside the variant and once directly as the
    // second element.
    ASSERT_EQ(0, QxVariantSetContents(static_cast<QxVariant**>(value.Data()), &refnum, &picture));
    // The variant takes one pointer in the cluster, so the second element lies just behind it.
    std::memcpy(static_cast<uint8_t*>(value.Data()) + sizeof refnum, &refnum, sizeof refnum);
    // Measuring and writing must use the same text although the library gives another one each
    // time. Several rounds give a mismatch the chance to show, and loading checks that the data
    // can be read.
    for (int i = 0; i < 25; i++) {
        AutoDSHandle<LStrHandle> text;
        EXPECT_EQ(0, FlattenToLStrHandle(text.Var(), value.Type(), value.Data()));
        EXPECT_EQ(0, Load(value.Type(), StrOf(text.Get()), read.Data()));
    }
    UnloadExternalLib(library);
}

// Data may name any library, and its functions.
TEST_F(SessionsTest, SavedDataLoadNoLibraryFromElsewhere) {
    const TDImpPtr type = MakeCanonicalRefnumTD(MakeSesnKindId(kRefnumUserDefinedTagFlatten, "Unknown", "Cam"));
    // Puts a length of four bytes in front of the text. The length goes into the last of them, so
    // texts must be shorter than 256 bytes.
    const auto text = [](const std::string& s) { return std::string("\0\0\0", 3) + static_cast<char>(s.size()) + s; };
    // Name, library, open function, a number and the session "5", in the order in which they are
    // saved.
    const std::string data = text("x") + text(Library()) + text("CamOpen") + std::string("\0\0\0\1", 4) + text("5");
    Value read(type);
    EXPECT_EQ(0, Load(type, data, read.Data()));
    // The class "Unknown" is not defined, so the library named in the data must not be called,
    // though its path is right.
    EXPECT_EQ("", Calls());
    EXPECT_EQ(data, Saved(type, read.Data()));  // nothing is lost
    // Data in which every text is empty load as well.
    const std::string nothing = text("") + text("") + text("") + std::string("\0\0\0\1", 4) + text("");
    EXPECT_EQ(0, Load(type, nothing, read.Data()));
}

TEST_F(SessionsTest, ArraysOfRefnumsAndTheirNamesOrSessions) {
    Define("Cam");
    Define("Cam", kRefnumUserDefined);
    DSTM types;
    uint32_t named, plain;
    types.AddTD(MakeArrayTD(1, Type("Cam")).Canonical(), 0, &named);
    types.AddTD(MakeArrayTD(1, Type("Cam", kRefnumUserDefined)).Canonical(), 0, &plain);
    Value sessions(MakeArrayTD(1, GetUInt64TDR()).Canonical()), refnums(types.Get(plain).type);
    // Builds an array of two elements: the count takes the first four bytes, and the elements
    // start at byte 8 to be aligned, which makes 24 bytes. The handle is written over the one in
    // the value, so this is for values that are still empty.
    const auto fill = [](Value& value, uint64_t a, uint64_t b) {
        const UHandle array = DSNewHClr(24);
        *reinterpret_cast<int32_t*>(*array) = 2;
        reinterpret_cast<uint64_t*>(*array)[1] = a;
        reinterpret_cast<uint64_t*>(*array)[2] = b;
        std::memcpy(value.Data(), &array, sizeof array);
    };
    // Skips the eight bytes of count and padding.
    const auto elements = [](const Value& value) { return reinterpret_cast<uint64_t*>(*value.As<UHandle>()) + 1; };
    fill(sessions, 41, 42);
    ASSERT_EQ(0, CpyCvtSessionArrayToUDRefnumArrayDSTM(&types, plain, sessions.Data(), refnums.Data()));
    EXPECT_EQ(42u, SessionOf(reinterpret_cast<RefObject*>(elements(refnums)[1])));
    // Cleared so that the 41 expected below can only come from converting back.
    elements(sessions)[0] = 0;
    ASSERT_EQ(0, CpyCvtUDRefnumArrayToSessionArrayDSTM(&types, plain, refnums.Data(), sessions.Data()));
    EXPECT_EQ(41u, elements(sessions)[0]);

    Value cameras(types.Get(named).type), names(MakeArrayTD(1, GetStringTDR()).Canonical());
    const auto left = reinterpret_cast<uint64_t>(Named("left", Type("Cam")));
    // The second element is null, which the conversion to names has to accept.
    fill(cameras, left, 0);
    ASSERT_EQ(0, CpyCvtUDRefnumArrayToStrArrayDSTM(&types, named, cameras.Data(), names.Data(), 1));
    EXPECT_EQ("left", StrOf(reinterpret_cast<LStrHandle*>(elements(names))[0]));
    elements(cameras)[0] = 0;
    ASSERT_EQ(0, CpyCvtStrArrayToUDRefnumArrayDSTM(&types, named, names.Data(), cameras.Data()));
    // The name leads back to the same refnum, as it still exists.
    EXPECT_EQ(left, elements(cameras)[0]);
}

// Two programs, of which one runs at a time.
class SessionCleanupTest : public Cameras {
protected:
    // Each program gets a data space over a VI of its own. The clean-up manager has to be there
    // before a session can be tied to a program.
    SessionCleanupTest() {
        EXPECT_EQ(0, InitCleanupProcManager());
        for (size_t i = 0; i < 2; i++) {
            MgErr err;
            m_programs[i] = DataSpace::Create(&err, &m_vis[i], nullptr, nullptr);
            EXPECT_EQ(0, InitVIEntry(m_programs[i]->Header()));
            m_programs[i]->Header()->caller = &m_programs[i]->Header()->topQE;
        }
        SetCurrentEContext(&m_context);
    }
    ~SessionCleanupTest() override {
        // The context is a member and goes with the fixture, so the thread must let go of it
        // first. The entries are disposed of before the manager.
        SetCurrentEContext(nullptr);
        for (const auto& program : m_programs) DisposeVIEntry(program->Header());
        DisposeCleanupProcManager();
    }
    // Makes this program the one that runs, so sessions opened next count as used by it.
    void Run(int program) { m_context.currentElement = &m_programs[program]->Header()->topQE; }
    void End(int program) { CallCleanupProcs(m_programs[program].get()); }
    // Declared before the data spaces, which point to these and so have to be destroyed first.
    VirtualInstrument m_vis[2]{{kStandardVI, LinkId("a.vi")}, {kStandardVI, LinkId("b.vi")}};
    std::unique_ptr<DataSpace> m_programs[2];
    EContext m_context;
};

TEST_F(SessionCleanupTest, SessionsEndWithWhoUsesThem) {
    // Both programs use the session, and the first one opened it. It may end with the one that
    // opened it, with the last one that uses it, with the process, or not at all.
    const struct {
        uint32_t cleanup;
        const char *afterFirst, *afterSecond, *atTheEnd;
    } cases[] = {
        {kCleanOnIdle, "close 101;", "", ""},
        {kCleanOnIdleWithVI, "", "close 101;", ""},
        {kCleanOnExit, "", "", "close 101;"},
        {static_cast<uint32_t>(kSesnCleanupNever), "", "", ""},
    };
    for (const auto& c : cases) {
        // A tag for each case, so that no case finds the class or the open session of another.
        const std::string tag = "Cam" + std::to_string(c.cleanup);
        Define(tag.c_str(), kRefnumUserDefinedTag, c.cleanup);
        const TDImpPtr type = Type(tag.c_str());
        RefObject* refnum = Named("front", type);
        for (const int program : {0, 1}) {
            Run(program);
            EXPECT_EQ(0, Open(type, &refnum));
        }
        // The second program joined the session and did not open another.
        EXPECT_EQ("open[front] 101;", Calls());
        End(0);
        EXPECT_EQ(c.afterFirst, Calls()) << c.cleanup;
        End(1);
        EXPECT_EQ(c.afterSecond, Calls()) << c.cleanup;
        // Null means the end of the process and not of one program.
        CallCleanupProcs(nullptr);
        // Sets the count back to 100, so that the next case starts with session 101 again.
        EXPECT_EQ(c.atTheEnd, Calls(100)) << c.cleanup;
        // No clean-up may be left over in any of the cases, not even where the session stays open.
        EXPECT_EQ(0u, CountCleanupProcs());
    }
}

using SessionsThreadTest = Cameras;

TEST_F(SessionsThreadTest, OneThreadOpensAndTheOthersWait) {
    Define("Cam");
    const TDImpPtr type = Type("Cam");
    RefObject* const refnum = Named("front", type);
    // The session is closed after each round, so the threads compete for opening it 20 times.
    for (uint64_t round = 1; round <= 20; round++) {
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; i++)
            threads.emplace_back([&] {
                // Open writes to the variable, so each thread needs its own.
                RefObject* mine = refnum;
                EXPECT_EQ(0, Open(type, &mine));
                // Whichever thread did the opening, the session must be there when Open returns.
                EXPECT_EQ(100 + round, SessionOf(refnum));
            });
        for (std::thread& thread : threads) thread.join();
        EXPECT_EQ(0, GMCloseSesn(refnum));
        // One "open" for four threads shows that three of them waited for the first.
        EXPECT_EQ("open[front] " + std::to_string(100 + round) + ";close " + std::to_string(100 + round) + ";",
                  Calls());
    }
}

// It may show something to the user, whose thread wants the session, too.
TEST_F(SessionsThreadTest, ALibraryMayNeedTheUserInterfaceToOpenOne) {
    EXPECT_EQ(0, GetMainLoopService()->Acquire());
    Define("Cam");
    const TDImpPtr type = Type("Cam");
    RefObject* const refnum = Named("front", type);
    ExtProc place = nullptr;
    ExtLib_t* library = nullptr;
    EXPECT_EQ(0, LoadExternalLib(Library().c_str(), &library, nullptr));
    EXPECT_EQ(0, LoadExternalFunc("gCamOpens", library, &place));
    // A variable of the library that holds a function to be called while it opens a session.
    auto& meanwhile = *reinterpret_cast<void (**)()>(place);
    // Static, because the function below must capture nothing to become a plain function pointer.
    // It is therefore reset by hand.
    static std::atomic<bool> opens;
    opens = false;
    meanwhile = [] {
        opens = true;
        // Waits until the user interface thread has run the call, and so keeps the session half
        // open until then.
        EXPECT_EQ(7, CallOnUIThread([] { return MgErr{7}; }));
    };
    std::thread other([&] {
        RefObject* mine = refnum;
        EXPECT_EQ(0, Open(type, &mine));
    });
    while (!opens) std::this_thread::yield();
    // This thread plays that of the user interface from here on. It starts once the other thread
    // is inside the library.
    EContext ui;
    SetCurrentEContext(&ui);
    const bool wasInExec = ChangeInExec(true);  // there are no programs here
    RefObject* mine = refnum;
    // Waits for the session, too, but has to serve the call of the library meanwhile. Otherwise
    // each thread would wait for the other without end.
    EXPECT_EQ(0, Open(type, &mine));
    ChangeInExec(wasInExec);
    SetCurrentEContext(nullptr);
    other.join();
    // Both got the session that the library opened once.
    EXPECT_EQ(101u, SessionOf(refnum));
    EXPECT_EQ(0, GMCloseSesn(refnum));
    // Set back before the library is used by others, which must not run this function.
    meanwhile = nullptr;
    UnloadExternalLib(library);
    GetMainLoopService()->Release();
}

// The library has a thread that opens a session while it answers.
TEST_F(SessionsTest, LibrariesAnswerQuestionsAboutTheirData) {
    const TDOMIdImpPtr id = MakeSesnKindId(kRefnumUserDefinedTag, "Asked", "Cam");
    SesnKindInfo info;
    info.SetLibrary(Library());
    info.procs[kProcCompareUserData] = "CamCompare";
    info.procs[kProcHasEmbeddedDataType] = "CamHasType";
    EXPECT_EQ(0, GMDefineKindClass(id, info));
    ExtProc place = nullptr;
    ExtLib_t* library = nullptr;
    EXPECT_EQ(0, LoadExternalLib(Library().c_str(), &library, nullptr));
    EXPECT_EQ(0, LoadExternalFunc("gCamThread", library, &place));
    auto& thread = *reinterpret_cast<void (**)()>(place);
    // The thread is joined while the library is still answering. If the manager held a lock during
    // the question that registering needs as well, this would not return.
    thread = [] {
        std::thread([] {
            RefObject* refnum = nullptr;
            EXPECT_EQ(0, Register("meanwhile", 7, &refnum, "Other"));
        }).join();
    };
    // The address is merely handed through to the library, whose functions must not read it as a
    // variant.
    const auto* const a = reinterpret_cast<const QxVariant*>(&info);
    uint32_t answer = 9;
    EXPECT_EQ(0, TDCallRCRefnumComparisonFunc(id, a, nullptr, 1, 1, &answer));
    EXPECT_EQ(16u, answer);
    // Taken out again, so the questions below do not start a thread.
    thread = nullptr;
    // What the library's function returns as an error reaches the caller as it is.
    EXPECT_EQ(1, TDCallRCRefnumComparisonFunc(id, a, a, 1, 2, &answer));
    EXPECT_EQ(5, TDCallRCRefnumComparisonFunc(id, a, a, 2, 2, &answer));
    EXPECT_EQ(0, GMHasEmbeddedDataType(id, a, 1, &answer));
    EXPECT_EQ(1u, answer);
    // The class has no function for this, which is reported as not supported.
    EXPECT_EQ(kErrNotSupported, GMSetEmbeddedDataType(id, a, 1, nullptr));
    uint64_t error = 9;
    EXPECT_EQ(kErrBadArg, GMGetUserDataError(id, {a, a, 1}, &error));
    // The answer is cleared even though the call fails, so the 9 is gone.
    EXPECT_EQ(0u, error);
    UnloadExternalLib(library);
}

// As compiled code asks for them.
TEST_F(SessionsTest, CookiesStandForRefnums) {
    RefObject* refnum = nullptr;
    EXPECT_EQ(0, Register("a", 7, &refnum));
    // Compiled code keeps this in place of the pointer; the refnum is looked up again from it.
    RefObjCookie cookie = {};
    EXPECT_EQ(0, gencode::GMRefnumToCookie(&refnum, &cookie));
    uint64_t session = 0;
    uint32_t found = 0;
    EXPECT_EQ(0, gencode::GMCookieDataToSesn(&cookie, &session, &found));
    EXPECT_EQ(7u, session);
    // Tells whether there is a session, since its number alone could be 0.
    EXPECT_EQ(1u, found);
    RefObject* again = nullptr;
    EXPECT_EQ(0, gencode::GMCookieToRefnum(&cookie, &again));
    EXPECT_EQ(refnum, again);
    // Unregistering by cookie ends the session of the refnum itself.
    EXPECT_EQ(0, gencode::GMUnregisterSesnCookie(&cookie));
    EXPECT_EQ(0u, SessionOf(refnum));
    // An empty cookie is no error, it just finds nothing.
    const RefObjCookie none = {};
    EXPECT_EQ(0, gencode::GMCookieDataToSesn(&none, &session, &found));
    EXPECT_EQ(0u, found);
    // Without a class to look for, the call is refused.
    EXPECT_EQ(1, gencode::GMFindSesnOfClassInfo(&refnum, nullptr, &session, nullptr, &found));
}

}  // namespace
