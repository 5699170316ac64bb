/*
 * Checks calls from the engine into external shared libraries: how library and function names are
 * expanded and split, how parameters are laid out in buffers with guard bytes, and what the call
 * wrappers undo or catch afterwards. Several tests hand a small function to ExtFuncWrapper
 * together with a zeroed DSHeader that serves as the data space. The exception tests go further:
 * they compile a library, load it and reach it through raw machine code. LibraryNodeTest keeps a
 * library loaded beside a node that names it at run time, so it can read the library's own record
 * of the calls it got.
 */
#include "execsupp/ExternalCalls.h"
#include "extcode/LibraryNames.h"

#include <gtest/gtest.h>

#include <dlfcn.h>
#include <xmmintrin.h>

#include <cfenv>
#include <clocale>
#include <cmath>
#include <csignal>
#include <filesystem>
#include <limits>
#include <stdexcept>

#include "CompiledLibrary.h"
#include "Texts.h"
#include "UTF8Desktop.h"
#include "execsys/CodeMemory.h"
#include "execsys/DSHeader.h"
#include "linker/ExtFuncLinks.h"
#include "mgcore/PathRef.h"
#include "mgcore/Random.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"

namespace {

TEST(ExternalCallsTest, NamesOfLibraries) {
    // A star becomes 64, two stars become _64, and .* at the end of the name becomes .so. "a.*b"
    // shows that the end matters: its star is followed by a letter, so the result is "a.64b".
    const struct {
        const char *name, *expanded;
    } cases[] = {{"lib*.*", "lib64.so"},
                 {"lib**", "lib_64"},
                 {"lib.so", "lib.so"},
                 {"a**b*.*", "a_64b64.so"},
                 {"a.*b", "a.64b"}};
    for (const auto& c : cases) {
        std::string name = c.name;
        // The return value tells whether the name was altered, so "lib.so" must answer false and
        // stay as it is.
        const bool changes = name != c.expanded;
        EXPECT_EQ(changes, ExpandLibraryName(&name));
        EXPECT_EQ(c.expanded, name);
    }
    // Joining leaves the star alone; the expansion to a.so happens when the name is parsed again.
    EXPECT_EQ("a.*:f:E", MakeExtFuncName("a.*", "f", true, false));
    std::string library, function;
    bool isD = true;
    // The function's own name contains colons, so a split at each colon would break n::f apart.
    // isD starts as true so that the false proves it was written.
    EXPECT_TRUE(ParseExtFuncName("a.*:n::f:E", &library, &function, &isD));
    EXPECT_EQ("a.so", library);
    EXPECT_EQ("n::f", function);
    EXPECT_FALSE(isD);
    // The outputs are filled in here too, although the answer is false: isD turns true because of
    // the suffix D.
    EXPECT_FALSE(ParseExtFuncName("a.so:f:D", &library, &function, &isD));
    EXPECT_TRUE(isD);
}

TEST(ExternalCallsTest, BuffersHaveGuards) {
    LongText text("abc");
    AutoDSHandle<UHandle> buffer;
    const auto size = [&](int32_t kind, int32_t flags) {
        return ExtFuncParamSizeWrapper(reinterpret_cast<UHandle>(text.Get()), buffer.Var(), 10, 4, 4, 1, kind, flags);
    };
    EXPECT_EQ(0, size(kExtCStr, kExtGuard));
    // 4 bytes of length, 10 characters with their terminating zero, and 8 guard bytes: 23 in all.
    EXPECT_EQ(4 + 11 + 8, DSGetHandleSize(buffer.Get()));
    EXPECT_STREQ("abc", reinterpret_cast<char*>(*buffer.Get()) + 4);
    EXPECT_EQ(0, ExtFuncParamCheckGuardWrapper(buffer.Get(), 0, 4, 1));
    (*buffer.Get())[4 + 11 + 7] = 0;
    // The byte overwritten above is at 4 + 11 + 7 = 22, the last of the 23, so damage at the far
    // end of the guard is noticed as well.
    EXPECT_EQ(kErrGuardDamaged, ExtFuncParamCheckGuardWrapper(buffer.Get(), 0, 4, 1));
    EXPECT_EQ(0, size(kExtPStr, 0));
    EXPECT_EQ("abc", StrOf(*buffer.Get() + 4));

    // Without a value it is empty, whatever the last call has left in it.
    EXPECT_EQ(0, ExtFuncParamSizeWrapper(nullptr, buffer.Var(), 3, 4, 4, 1, kExtArray, 0));
    // Compared as three bytes, since a comparison of C strings would stop at the first zero.
    EXPECT_EQ(std::string(3, 0), std::string(reinterpret_cast<char*>(*buffer.Get()) + 4, 3));

    // Pointer-sized elements are half as wide for the call, and come back whole.
    AutoDSHandle<UHandle> numbers(DSNewHClr(8 + 3 * 8));
    *reinterpret_cast<int32_t*>(*numbers.Get()) = 3;
    auto* const wide = reinterpret_cast<int64_t*>(*numbers.Get() + 8);
    for (int i = 0; i < 3; i++) wide[i] = -i;
    // The values 0, -1 and -2 shrink from 8 to 4 bytes each, so the third is now at 8 + 2 * 4 =
    // 16.
    EXPECT_EQ(0, ExtFuncParamSizeWrapper(numbers.Get(), buffer.Var(), 0, 8, 8, 8, kExtFlatArray, kExtCompact));
    EXPECT_EQ(-2, reinterpret_cast<int32_t*>(*buffer.Get() + 8)[2]);
    // With no source the buffer's own contents are widened. kExtSigned matters for the negative
    // values: without the sign, -2 would come back as 4294967294.
    EXPECT_EQ(0, ExtFuncParamSizeWrapper(nullptr, buffer.Var(), 0, 8, 8, 8, kExtFlatArray, kExtWiden | kExtSigned));
    EXPECT_EQ(-2, reinterpret_cast<int64_t*>(*buffer.Get() + 8)[2]);
}

TEST(ExternalCallsTest, ExceptionsBecomeErrors) {
    DSHeader header{};
    constexpr int32_t kElement = offsetof(DSHeader, topQE);
    // Returns its last argument, so the 7 below shows that a library's own error passes through
    // the wrapper unchanged.
    const ExtThunk answers = [](void*, int32_t, int32_t, void*, int32_t, uint64_t extra) {
        return static_cast<MgErr>(extra);
    };
    const ExtThunk throws = [](void*, int32_t, int32_t, void*, int32_t, uint64_t) -> MgErr {
        throw std::runtime_error("x");
    };
    auto* const dataSpace = reinterpret_cast<uint8_t*>(&header);
    EXPECT_EQ(7, ExtFuncWrapper(answers, 0, 0, dataSpace, kElement, 7));
    EXPECT_EQ(kErrExternalException, ExtFuncWrapper(throws, 0, 0, dataSpace, kElement, 0));
    // With 1 as the third argument the exception reaches the caller; with 0, as in the call
    // before, it becomes an error code.
    EXPECT_THROW(ExtFuncWrapper(throws, 0, 1, dataSpace, kElement, 0), std::runtime_error);
    // An int is thrown here, so a handler for std::exception alone would not be enough.
    EXPECT_EQ(kErrExternalException, ExtFuncCBWrapper([](void**) -> MgErr { throw 1; }, 0, nullptr));
}

// Compiled code has no entry in the tables by which exceptions find their way.
struct CompiledCall {
    static constexpr uint8_t kCode[] = {0x53, 0x31, 0xDB, 0x48, 0x83, 0xEC, 0x40, 0x41,   // changes rbx, and
                                        0xFF, 0xD1, 0x48, 0x83, 0xC4, 0x40, 0x5B, 0xC3};  // calls the last argument
    // The bytes have to be copied to memory that may be executed. The destructor must give it back
    // with the same size.
    uint8_t* const code = NewCodeMemory(sizeof kCode);

    CompiledCall() { std::memcpy(code, kCode, sizeof kCode); }
    ~CompiledCall() { FreeCodeMemory(code, sizeof kCode); }
    MgErr operator()(void* function) const {
        DSHeader header{};
        // The function travels as the thunk's last argument, which is what the machine code calls.
        // An exception thrown in it therefore has to get past a frame that the unwinder knows
        // nothing about to reach ExtFuncWrapper.
        return ExtFuncWrapper(reinterpret_cast<ExtThunk>(code), 0, 0, reinterpret_cast<uint8_t*>(&header),
                              offsetof(DSHeader, topQE), reinterpret_cast<uint64_t>(function));
    }
};

// The functions before MayNot are expected to end in an error or a normal return, those from
// MayNot on in std::terminate. Many hold the mutex while they throw, so IsClean can tell by
// try_lock whether the lock_guard's destructor has run. It also checks that no exception is left
// as current or uncaught, which would disturb later handlers on this thread.
constexpr char kThrowingLibrary[] = R"(
#include <future>
#include <stdexcept>
#include <thread>
static std::mutex mutex;
static void Throw() { throw std::runtime_error("x"); }
struct Closes { ~Closes() { Throw(); } };
extern "C" {
void (*callBack)();
int IsClean() {
    if (!mutex.try_lock()) return 0;
    mutex.unlock();
    return !std::current_exception() && !std::uncaught_exceptions();
}
void Throws() { const std::lock_guard lock(mutex); Throw(); }
void ThrowsAgain() { try { Throw(); } catch (...) { const std::lock_guard lock(mutex); throw; } }
void ThrowsAnother() { try { Throw(); } catch (...) { const std::lock_guard lock(mutex); throw 1; } }
void ThrowsOfTask() { const std::lock_guard lock(mutex); std::async(std::launch::async, Throw).get(); }
int CallsBack() { callBack(); return 0; }

void MayNot() noexcept { Throw(); }
void MayNotWithin() { try { const std::lock_guard lock(mutex); MayNot(); } catch (...) {} }
void Terminates() { try { Throw(); } catch (...) { std::terminate(); } }
void LeavesThread() { try { Throw(); } catch (...) { std::thread one([] { for (;;) ; }); } }
void ThrowsAtItsEnd() { const std::lock_guard lock(mutex); Closes one; Throw(); }
void ThrowsInThread() { std::thread(Throw).join(); }
})";

TEST(ExternalCallsTest, ExceptionsBecomeErrorsBeyondCompiledCode) {
    const TempFolder folder;
    Compile(folder, "libthrows.so", kThrowingLibrary, "-std=c++20");
    void* const library = dlopen((folder / "libthrows.so").c_str(), RTLD_NOW);
    ASSERT_TRUE(library) << dlerror();
    // Comes after dlopen, as it needs the handle, and before the first call that throws.
    WatchExceptionsOf(library);
    // Static, like s_throws, because the lambda given to callBack must convert to a plain function
    // pointer and so cannot capture anything.
    static const CompiledCall call;
    static void* s_throws;
    s_throws = dlsym(library, "Throws");
    // dlsym gives the address of the variable, not of a function, so writing through this
    // reference changes the pointer inside the library.
    auto& callBack = *static_cast<void (**)()>(dlsym(library, "callBack"));
    const auto isClean = reinterpret_cast<int (*)()>(dlsym(library, "IsClean"));
    // Repeated, so that anything one caught exception leaves behind would show in the next round.
    for (int i = 0; i < 3; i++) {
        for (const char* const name : {"Throws", "ThrowsAgain", "ThrowsAnother", "ThrowsOfTask"}) {
            EXPECT_EQ(kErrExternalException, call(dlsym(library, name))) << name;
            EXPECT_TRUE(isClean()) << name;
        }
    }
    // It calls the engine, which runs another program, whose library throws.
    callBack = [] { EXPECT_EQ(kErrExternalException, call(s_throws)); };
    EXPECT_EQ(0, call(dlsym(library, "CallsBack")));
    EXPECT_TRUE(isClean());
    // What can't be led back leaves no half of anything behind.
    for (const char* const name :
         {"MayNot", "MayNotWithin", "Terminates", "LeavesThread", "ThrowsAtItsEnd", "ThrowsInThread"})
        EXPECT_EXIT(call(dlsym(library, name)), testing::KilledBySignal(SIGABRT), "terminate called") << name;
    callBack = [] { throw 1; };
    EXPECT_EXIT(call(dlsym(library, "CallsBack")), testing::KilledBySignal(SIGABRT), "terminate called")
        << "over the engine's own functions";
    // The watch ends while the library is still loaded; after dlclose its code and data may be
    // gone.
    UnwatchExceptions();
    dlclose(library);
}

// Libraries round in their own way, let tiny numbers be 0, or leave the unit for extended numbers full.
TEST(ExternalCallsTest, NumbersStayRightWhateverALibraryHasDone) {
    const ExtThunk careless = [](void*, int32_t, int32_t, void*, int32_t, uint64_t) -> MgErr {
        constexpr uint32_t kRoundsDown = 0x2000, kNoTinyNumbers = 0x8040;
        std::fesetround(FE_DOWNWARD);
        _mm_setcsr(_mm_getcsr() | kRoundsDown | kNoTinyNumbers);
        // Writing an MMX register without a following emms marks the x87 registers as occupied, so
        // the next loads onto that stack would overflow.
        asm volatile("movd %%eax, %%mm0" : : : "mm0");
        return 0;
    };
    DSHeader header{};
    EXPECT_EQ(0, ExtFuncWrapper(careless, 0, 0, reinterpret_cast<uint8_t*>(&header), offsetof(DSHeader, topQE), 0));
    // volatile keeps the compiler from working out the results itself, without the processor's
    // modes. Half of the smallest normal double is subnormal, which would become 0 if the
    // library's setting survived.
    volatile double tiny = std::numeric_limits<double>::min(), number = 2.7;
    volatile long double extended = 2.7L;
    EXPECT_LT(0, tiny / 2);
    // Rounding down would give 2. The double and the long double are both tried because SSE and
    // x87 keep their rounding modes separately.
    EXPECT_EQ(3, RndToNearest(number));
    EXPECT_EQ(3, std::rint(extended));
    long double sum = 0;  // needs all of the unit's places
    // Eight ones fill the eight registers and seven additions leave their sum on top. A single
    // register still marked as occupied would spoil the 8.
    asm volatile(
        "fld1; fld1; fld1; fld1; fld1; fld1; fld1; fld1\n\t"
        "faddp; faddp; faddp; faddp; faddp; faddp; faddp"
        : "=t"(sum));
    EXPECT_EQ(8, sum);
}

TEST(ExternalCallsTest, LettersStayRightWhateverLocaleALibraryChooses) {
    const UTF8Desktop desktop;
    const ExtThunk careless = [](void*, int32_t, int32_t, void*, int32_t, uint64_t) -> MgErr {
        setlocale(LC_ALL, "C");
        return 0;
    };
    DSHeader header{};
    EXPECT_EQ(0, ExtFuncWrapper(careless, 0, 0, reinterpret_cast<uint8_t*>(&header), offsetof(DSHeader, topQE), 0));
    std::wstring wide;
    // The two bytes are one letter in UTF-8. They become a single wide character just when the
    // conversion does not follow the "C" locale set by the library.
    EXPECT_EQ(0, SystemToWString("\303\274", &wide));
    EXPECT_EQ(L"\u00fc", wide);
}

TEST(ExternalCallsTest, ArraysOfAnyShapeHaveGuards) {
    // Two int32 sizes fill the first 8 bytes; the 64-bit values 0 to 5 follow from offset 8.
    const auto make = [] {  // 2 x 3
        const UHandle array = DSNewHClr(8 + 6 * 8);
        const int32_t sizes[] = {2, 3};
        std::memcpy(*array, sizes, sizeof sizes);
        for (int64_t i = 0; i < 6; i++) std::memcpy(*array + 8 + 8 * i, &i, sizeof i);
        return array;
    };
    // In place, source and buffer are the same handle, so elements are narrowed within the block
    // they are read from.
    for (const bool isInPlace : {true, false}) {
        for (const int32_t flags : {int32_t{kExtGuard}, kExtGuard | kExtCompact}) {
            AutoDSHandle<UHandle> source(make()), other;
            AutoDSHandle<UHandle>& buffer = isInPlace ? source : other;
            const int32_t size = flags & kExtCompact ? 4 : 8;
            EXPECT_EQ(0, ExtFuncParamSrcGuardWrapper(source.Get(), buffer.Var(), 2, 8, 8, 8, kExtArray, flags));
            EXPECT_EQ(3, reinterpret_cast<int32_t*>(*buffer.Get())[1]);
            // Reading 4 bytes suits both widths, as the low half of a small 64-bit number comes
            // first on x86. Element 5 is at 8 + 8 * 5 = 48, or at 28 when compact.
            for (int32_t i = 0; i < 6; i++) EXPECT_EQ(i, *reinterpret_cast<int32_t*>(*buffer.Get() + 8 + size * i));
            EXPECT_EQ(0, ExtFuncParamSrcCheckGuardWrapper(buffer.Get(), 2, 8, size, kExtArray));
            (*buffer.Get())[8 + 6 * size] = 0;
            // The byte cleared is the first one behind the elements, at 56 or 32. The check must
            // be given the narrowed element size, or it would look for the guard in the wrong
            // place.
            EXPECT_EQ(kErrGuardDamaged, ExtFuncParamSrcCheckGuardWrapper(buffer.Get(), 2, 8, size, kExtArray));
        }
    }
    // A library that says more elements than it got.
    AutoDSHandle<UHandle> numbers(DSNewHClr(8 + 3 * 4));
    *reinterpret_cast<int32_t*>(*numbers.Get()) = 1000000;
    EXPECT_EQ(0, ExtFuncParamSizeWrapper(nullptr, numbers.Var(), 0, 8, 8, 8, kExtFlatArray, kExtWiden));
    // The block has room for (20 - 8) / 4 = 3 compact elements, so the count of 1000000 is cut to
    // 3 before anything is widened beyond the end.
    EXPECT_EQ(3, *reinterpret_cast<int32_t*>(*numbers.Get()));
}

// Its node, and the library when it is loaded.
class LibraryNodeTest : public testing::Test {
protected:
    // Loads the library on the fixture's own account, so its variables can be read before the node
    // uses it and after the node lets go. Both variables are reset, and this has to follow the
    // load because Symbol needs m_library.
    LibraryNodeTest() {
        const std::string library = m_folder + "/driver.so";
        EXPECT_EQ(0, LoadExternalLib(library.c_str(), &m_library, nullptr));
        *Symbol("gDriverCalls") = 0;
        Status() = 0;
        // An offset from the start of Node, not a pointer: Use passes m_node as the data space,
        // and the node finds its state relative to that.
        m_node.node.state = offsetof(Node, state);
        m_node.node.function = m_work.Get();
        m_node.node.callbacks[0] = m_reserve.Get();
        m_node.node.callbacks[1] = m_unreserve.Get();
    }
    // The node must let go of the library first, which runs its unreserve function, before the
    // fixture unloads it.
    ~LibraryNodeTest() override {
        EXPECT_EQ(0, Use(""));
        UnloadExternalLib(m_library);
    }
    MgErr Use(const std::string& name) {
        // An empty name becomes an empty relative path, which tells the node to release its
        // library.
        return Use(name.empty() ? PathRef(PathRef::kRelative) : PathRef(m_folder + "/" + name, PathRefFormatUnix()));
    }
    MgErr Use(const PathRef& path) {
        return ExtFuncDynLibWrapper(AutoPath(path), reinterpret_cast<DSHeader*>(&m_node), offsetof(Node, node));
    }
    // Also serves for variables: the address comes back as a function pointer and is cast to the
    // type of the data.
    char* Symbol(const char* name) {
        ExtProc place = nullptr;
        EXPECT_EQ(0, LoadExternalFunc(name, m_library, &place));
        return reinterpret_cast<char*>(place);
    }
    int32_t& Status() { return *reinterpret_cast<int32_t*>(Symbol("gDriverStatus")); }
    // Returns the letters the library has noted since the last time and clears them, so each check
    // sees just the calls made in between.
    std::string Calls() {
        char* const calls = Symbol("gDriverCalls");
        const std::string taken = calls;
        *calls = 0;
        return taken;
    }
    const ExtFuncState& State() const { return m_node.state; }

private:
    // Found from the running program itself, so the current directory doesn't matter.
    const std::string m_folder = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "tests";
    const LongText m_work{"DriverWork"}, m_reserve{"DriverReserve"}, m_unreserve{"DriverUnreserve"};
    ExtLib_t* m_library = nullptr;
    struct Node {
        // The header must come first and be aligned, because Use passes the address of the whole
        // struct as a DSHeader.
        alignas(DSHeader) uint8_t header[sizeof(DSHeader)];
        ExtFuncNode node;
        ExtFuncState state;
    } m_node = {};
};

TEST_F(LibraryNodeTest, ProgramsNameTheirLibrariesWhileTheyRun) {
    EXPECT_EQ(kErrNotFound, Use("none.so"));
    ASSERT_EQ(0, Use("driver.so"));
    // The failed attempt with none.so has left no letter here.
    EXPECT_EQ("SR", Calls());
    EXPECT_EQ(42, reinterpret_cast<int32_t (*)(int32_t)>(State().function)(21));
    EXPECT_EQ(std::string(255, 'x'), StrOf(State().statusText));
    // "driver.*" expands to "driver.so", so neither spelling is a change of library and nothing
    // may be reserved a second time.
    for (const char* same : {"driver.so", "driver.*", "driver.*", "driver.so"}) EXPECT_EQ(0, Use(same));
    EXPECT_EQ("", Calls());
    EXPECT_EQ(0, Use(""));
    EXPECT_EQ("U", Calls());
    EXPECT_EQ(nullptr, State().function);
    // Unlike the empty path, which releases the library, something that is no path at all is an
    // error.
    EXPECT_EQ(kErrNotFound, Use(PathRef(PathRef::kNotAPath))) << "nothing would be called, without a word";
}

TEST_F(LibraryNodeTest, ALibraryThatRefusesIsNotUsed) {
    Status() = 1;
    EXPECT_EQ(44, Use("driver.so"));
    EXPECT_EQ("S", Calls()) << "nothing was reserved";
    // After the refusal the state holds no library, so the node is free to try again, as the last
    // call does.
    EXPECT_EQ(nullptr, State().library);
    Status() = 0;
    EXPECT_EQ(0, Use("driver.so"));
}

}  // namespace
