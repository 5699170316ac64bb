/*
 * Checks how calls to functions in shared libraries get their function pointers: where a library
 * is looked for, which of several copies a call gets, and what happens once a missing one turns
 * up. Finds tries a single ExtFuncLinkObj, while Caller builds a loaded program from saved records
 * and tells from the pointers in its data which file each call ended up in. Function objects can
 * be shared by programs and outlast them, so tests that load programs remove the "XFun" objects
 * before they go on. Searches are counted through a progress procedure.
 */
#include "linker/ExtFuncLinks.h"

#include <dlfcn.h>
#include <elf.h>
#include <unistd.h>

#include <cstring>
#include <fstream>
#include <utility>

#include "AppTexts.h"
#include "ConfigFixture.h"
#include "editor/ProgressProc.h"
#include "execsupp/ExternalCalls.h"
#include "execsys/LoadedVI.h"
#include "extcode/LibraryNames.h"
#include "linker/ExplainVI.h"
#include "linker/LinkIds.h"
#include "linker/LoadState.h"
#include "linker/SavedLinks.h"
#include "linker/VILinkObj.h"
#include "mgcore/StringUtils.h"

namespace {

class ExtFuncLinksTest : public ConfigTest {
protected:
    // Whether the function is found; path: where the library was when the program was saved.
    bool Finds(const char* library, const char* function, const std::string& path, LoadState& load) {
        QualifiedName name;
        EXPECT_EQ(0, name.Insert(MakeExtFuncName(library, function, false, false), 0));
        auto* const object = new ExtFuncLinkObj(LinkId("x", 1, path.c_str()).WithQualifiedName(name));
        // The library comes first, since GetFunction looks the name up in what has been loaded.
        object->LoadLibrary(load);
        const bool isFound = object->GetFunction();
        object->Complete();
        object->Remove();
        return isFound;
    }
};

TEST_F(ExtFuncLinksTest, LibrariesAreFoundWhereProgramsAreAndUnderTheNamesOfThisSystem) {
    // The library built beside the running test is copied under the names that the cases need, so
    // each copy has the same functions.
    const auto own = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/adder.so";
    std::filesystem::create_directories(folder / "program/parts");
    std::filesystem::copy_file(own, folder / "program/libcounter.so");
    std::filesystem::copy_file(own, folder / "program/parts/libfar.so");
    const PathRef program(folder / "program", PathRefFormatUnix());
    LoadState load(LinkId("top"), kLoadQuietly);
    load.SetSearchPaths({PathRef(program).Append("*"), program});
    // counter.dll exists nowhere: it is found as libcounter.so, with the prefix and extension of
    // this system. libfar.so lies in parts, so it takes the path with the star.
    const struct {
        const char* library;
        std::string path;
        bool isFound;
    } cases[] = {{"counter.dll", folder / "program/counter.dll", true},  // as it was called elsewhere
                 {"counter.dll", "/old/counter.dll", true},
                 {"libfar.so", "/old/libfar.so", true},
                 {"libfar.so", "", true},  // saved without a folder
                 {"libnone.so", "", false}};
    for (const auto& c : cases) EXPECT_EQ(c.isFound, Finds(c.library, "qxsnInitNew", c.path, load)) << c.path;
    EXPECT_TRUE(Finds("libc.so.6", "getpid", "/old/libc.so.6", load)) << "the system has it";
    // A path that ends in a star covers the folder itself as well as those below it, so the second
    // path isn't needed for this one.
    load.SetSearchPaths({PathRef(program).Append("*")});
    EXPECT_TRUE(Finds("counter.dll", "qxsnInitNew", "", load)) << "under another name beside the program";
}

// A program that calls a function of libx.so, in several folders.
class Caller {
public:
    // The list of nodes passed to m_program serves as room for the calls, which RoomOf lays over
    // it. The division rounds down, so one more node is added to make all calls fit.
    Caller(const char* name, const std::vector<std::string>& folders, uint64_t options = kLoadSearchesNot)
        : m_none(nullptr),
          m_program(nullptr, {}, std::vector<LoadedVI*>(folders.size() * kRoom / sizeof(LoadedVI::Node) + 1, &m_none),
                    {}, name) {
        const uint8_t* const start = reinterpret_cast<uint8_t*>(m_program.Get());
        // Clears the node pointers that were put there, so that the states start without a
        // function.
        std::memset(RoomOf(0), 0, folders.size() * kRoom);
        SavedLinks links(static_cast<uint32_t>(folders.size()));
        for (size_t i = 0; i < folders.size(); i++) {
            const auto offset = static_cast<int32_t>(RoomOf(i) - start);
            // The state lies directly behind its node, and the node refers to it by its offset
            // from the start of the program's data, not by a pointer.
            reinterpret_cast<ExtFuncNode*>(RoomOf(i))->state = offset + int32_t{sizeof(ExtFuncNode)};
            links.AddBasic("DSEF", "libx.so", 0, (folders[i] + "/libx.so").c_str());
            for (const int32_t value : {1, offset}) links.writer.WriteInt32(value);
            // Octal 13 is 11, the length of the name behind it. With three zero bytes that makes 1
            // + 11 + 3 = 15, which leaves out the literal's own closing zero.
            links.writer.WriteBytes("\13qxsnInitNew\0\0\0", 15);
        }
        MgErr err = -1;
        data = CreateDSLinkObj(&err, *m_program.space, m_program.vi.Identity(), nullptr);
        EXPECT_EQ(0, err);
        LoadState load(m_program.vi.Identity(), kLoadQuietly | options);
        // Reading the references also resolves them, so the states are filled in once the
        // constructor is done.
        EXPECT_EQ(0, links.ReadWith([&](QXDataReader& in) { return UnflattenLinkRefs(*data, in, {}, &load); }));
    }
    ~Caller() { data->Remove(); }
    std::string LibraryOf(size_t call) {
        const auto* const state = reinterpret_cast<const ExtFuncState*>(RoomOf(call) + sizeof(ExtFuncNode));
        Dl_info info{};
        // dladdr fails for a null pointer, so a call without a function gives an empty string.
        return dladdr(reinterpret_cast<void*>(state->function), &info) ? std::string(info.dli_fname) : std::string();
    }
    std::string WhyNot() {
        m_program.vi.Execution().SetDataBlock(m_program.space.get());
        return ExplainWhyVINotRunnable(m_program.vi);
    }
    DSLinkObj* data = nullptr;

private:
    static constexpr size_t kRoom = sizeof(ExtFuncNode) + sizeof(ExtFuncState);  // what the compiler says, and more
    uint8_t* RoomOf(size_t call) {
        return reinterpret_cast<uint8_t*>(&LoadedVI::NodeOf(m_program.Get(), 0)) + call * kRoom;
    }
    // The order matters: m_program is given the address of m_none, and members are set up in the
    // order of their declaration.
    LoadedVI m_none, m_program;
};

// The comparison adds 1 for a file search and 0 for any other step. The pointer is the one handed
// to InstallProgressProc.
int32_t CountSearches(void* count, LoadStep step, const LinkIdentity&, const PathRef&) {
    *static_cast<int*>(count) += step == kSearchesFile;
    return kNothingStops;
}

// Drivers bring libraries that have the same name, and the same functions.
TEST_F(ExtFuncLinksTest, EachCallGetsTheFunctionOfItsOwnLibrary) {
    const auto library = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/adder.so";
    for (const char* const place : {"one", "other", "late"}) {
        std::filesystem::create_directories(folder / place);
        // The folder "late" stays empty for now.
        if (*place != 'l') std::filesystem::copy_file(library, folder / (std::string(place) + "/libx.so"));
    }
    {
        Caller caller("caller.vi", {folder / "one", folder / "other", folder / "one", folder / "late"});
        EXPECT_EQ(folder / "one/libx.so", caller.LibraryOf(0));
        EXPECT_EQ(folder / "other/libx.so", caller.LibraryOf(1));
        EXPECT_EQ(folder / "one/libx.so", caller.LibraryOf(2));
        EXPECT_EQ(folder / "one/libx.so", caller.LibraryOf(3)) << "it has gone from its folder";
        // Four calls share two references, one for each library that was really found.
        EXPECT_EQ(2u, caller.data->GetHeldLinkRefs().size());
    }
    // Without this, the call below would be given the library of folder "one" again, as the fourth
    // call was, and not be missing one.
    RemoveLinkObjs(ListLinkObjs(FourCC("XFun")));

    // Who installs a missing library goes on with the next program that needs it.
    {
        Caller first("first.vi", {folder / "late"});
        EXPECT_EQ("", first.LibraryOf(0));
        const LinkObj& function = *first.data->GetHeldLinkRefs().at(0)->GetRefee();
        EXPECT_TRUE(function.IsBad());
        int searches = 0;
        ASSERT_TRUE(InstallProgressProc(CountSearches, &searches));
        // Options of 0 allow searching here, so a count of 0 means that linking this program
        // didn't set off a search for the library that first.vi lacks. The temporary program lives
        // until LibraryOf has answered.
        EXPECT_EQ(folder / "one/libx.so", Caller("other.vi", {folder / "one"}, 0).LibraryOf(0));
        EXPECT_EQ(0, searches) << "for the library that another program lacks";
        RemoveProgressProc();
        std::filesystem::copy_file(library, folder / "late/libx.so");
        // Loading second.vi finds the new file. The function object that first.vi refers to is
        // repaired with it, so its call works without being loaded again.
        Caller second("second.vi", {folder / "late"});
        for (Caller* const one : {&first, &second}) EXPECT_EQ(folder / "late/libx.so", one->LibraryOf(0));
        EXPECT_FALSE(function.IsBad());
    }
    RemoveLinkObjs(ListLinkObjs(FourCC("XFun")));
}

// Whoever asks why doesn't have its code run, which may set up a device.
TEST_F(ExtFuncLinksTest, ALibraryThatHasBeenRepairedIsNotLoadedForAQuestion) {
    const AppTexts texts;
    const std::string library = folder / "libx.so";
    std::filesystem::copy_file(std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/adder.so",
                               library);
    // Opened for reading and writing, so that the rest of the file is kept and one byte of the ELF
    // header changes. With the 32-bit class a 64-bit loader refuses the library.
    const auto setClass = [&](char bits) {
        std::fstream(library, std::ios::in | std::ios::out).seekp(EI_CLASS).put(bits);
    };
    setClass(ELFCLASS32);
    {
        Caller caller("caller.vi", {folder.Path()});
        // The file is whole again before the question is asked. The old message can then come only
        // from the failed load, which shows that the library wasn't tried anew.
        setClass(ELFCLASS64);
        EXPECT_NE(std::string::npos, caller.WhyNot().find(library + ": wrong ELF class")) << caller.WhyNot();
    }
    RemoveLinkObjs(ListLinkObjs(FourCC("XFun")));
}

// The next program that misses it looks again: the user is asked for the library, not for each of its functions.
TEST_F(ExtFuncLinksTest, AProgramSearchesOnceForAMissingLibrary) {
    std::vector<ExtFuncLinkObj*> functions;
    for (const char* const function : {"start", "stop"}) {
        QualifiedName name;
        EXPECT_EQ(0, name.Insert(MakeExtFuncName("libnone.so", function, false, false), 0));
        functions.push_back(new ExtFuncLinkObj(LinkId("x", 1, "/old/libnone.so").WithQualifiedName(name)));
        functions.back()->Complete();
    }
    int searches = 0;
    ASSERT_TRUE(InstallProgressProc(CountSearches, &searches));
    // One load state serves both functions: it remembers that the library was searched for in
    // vain.
    LoadState load(LinkId("top"), kLoadQuietly | kLoadLooksAgain);
    load.SetSearchPaths({PathRef(folder / "", PathRefFormatUnix()).Append("*")});
    functions[0]->LookAgain(load);
    // Takes the count and sets it back to 0, so the check below sees the searches of the second
    // function alone.
    EXPECT_LT(0, std::exchange(searches, 0));
    functions[1]->LookAgain(load);
    EXPECT_EQ(0, searches);
    RemoveProgressProc();
    for (ExtFuncLinkObj* const function : functions) function->Remove();
}

// The names of the functions are values that never change, and so shared by all instances of a program.
TEST_F(ExtFuncLinksTest, CallsAreDescribedAmongTheSharedValues) {
    LoadedVI program(nullptr);
    const TDImpPtr &word = GetUInt64TDR(), &half = GetInt32TDR(), &text = GetStringTDR();
    // These types follow ExtFuncNode and ExtFuncState field by field, and the values are cast to
    // those structs below. A change to either struct has to be made here as well.
    const TDImpPtr node = (MakeClusterTD() << half << text << text << text << text).Canonical(),
                   record = (MakeClusterTD() << word << word << word << word << half << word << GetPathTDR() << word
                                             << word << half << half << text)
                                .Canonical();
    uint32_t atNode = 0, atRecord = 0;
    // An invariant value lands in the second table, which the shared values have, while the record
    // gets 0 and stays with the instance. The node must therefore be found through the right
    // table.
    ASSERT_EQ(0, program.space->AddValue(node, kDSInvariant, &atNode));
    ASSERT_EQ(0, program.space->AddValue(record, 0, &atRecord));
    ASSERT_TRUE(atNode & DSTM::kSecondTable);
    const uint32_t offset = program.types.Offset(atRecord);
    // The first field of the node is the offset of its state, as in Caller.
    std::memcpy(program.space->Value(atNode), &offset, sizeof offset);
    MgErr err = -1;
    DSLinkObj* const data = CreateDSLinkObj(&err, *program.space, program.vi.Identity(), nullptr);
    ASSERT_EQ(0, err);
    QualifiedName name;
    EXPECT_EQ(0, name.Insert(MakeExtFuncName("libc.so.6", "getpid", false, false), 0));
    LoadState load(program.vi.Identity(), kLoadQuietly | kLoadSearchesNot);
    (new DSToExtFuncLinkRef(LinkId("x", 0, "/old/libc.so.6").WithQualifiedName(name), *data,
                            {static_cast<int32_t>(program.types.Offset(atNode))}))
        ->Load(&load);
    const auto& state = *reinterpret_cast<const ExtFuncState*>(program.space->Value(atRecord));
    // libc is already loaded in this process, so the call has to get the very same getpid. The old
    // path doesn't exist, but it is still kept in the state.
    EXPECT_EQ(reinterpret_cast<void*>(getpid), reinterpret_cast<void*>(state.function));
    EXPECT_EQ("/old/libc.so.6", PathRef(state.path).ToString(PathRefFormatUnix()));
    data->Remove();
    RemoveLinkObjs(ListLinkObjs(FourCC("XFun")));
    // The space still exists after the removals, so a pointer left in it could be called. It has
    // to be cleared.
    EXPECT_EQ(nullptr, state.function);

    // Others say the path of their library while they run.
    auto* const itsNode = reinterpret_cast<ExtFuncNode*>(program.space->Value(atNode));
    // ExtFuncDynLibWrapper gets no link object, so the name of the function has to stand in the
    // node itself.
    EXPECT_EQ(0, StdStringToLStrHandleSafe("qxsnInitNew", &itsNode->function));
    const std::string library = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests/adder.so";
    const auto use = [&](const std::string& path) {
        return ExtFuncDynLibWrapper(AutoPath(PathRef(path, PathRefFormatUnix())), program.Get(),
                                    static_cast<int32_t>(program.types.Offset(atNode)));
    };
    EXPECT_EQ(0, use(library));
    EXPECT_NE(nullptr, state.function);
    // An empty path is no error, even after a library has been in use.
    EXPECT_EQ(0, use(""));
}

}  // namespace
