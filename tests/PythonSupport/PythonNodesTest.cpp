/*
 * Sends values to Python and back through a library from the tests folder, which keeps a log and
 * counts its open sessions and live objects. The fixture loads the library, starts the service and
 * opens one session. Echo shows the usual path: data becomes a Python object, a called function
 * returns a result, and the result becomes data again. Types travel as indexes into the fixture's
 * table, which Type fills. Objects have to be given back, and several tests end by checking that
 * none is left alive.
 */
#include <dlfcn.h>

#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "ConfigFixture.h"
#include "Fuzz.h"
#include "PythonSupport/PythonSessions.h"
#include "Texts.h"
#include "UTF8Desktop.h"
#include "libraries/libzdPythonInterface/libzdPythonInterface.h"
#include "mgcore/PathRef.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/Settings.h"
#include "qxrt/Automation.h"
#include "qxrt/Python.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDRefnumImp.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"
#include "typedesc/Table.h"
#include "typedesc/TypeText.h"

namespace {

// Takes the function's type from the header and its address from the loaded library, then calls it
// without arguments. Functions that need arguments go through Function directly.
#define Ask(name) Function<decltype(name)>(#name)()

class PythonNodesThreadTest : public ConfigTest {
protected:
    PythonNodesThreadTest() {
        // Loaded before the service starts and with RTLD_GLOBAL, so that its names can be found
        // from outside this handle as well.
        m_library = dlopen((BuiltFolder() + "../tests/libzdPythonInterface.so").c_str(), RTLD_NOW | RTLD_GLOBAL);
        if (!m_library) throw std::runtime_error(dlerror());
        EXPECT_EQ(0, StartService(GetPythonSupportService()));
        EXPECT_EQ(0, OpenPythonSession(&session, version.Get(), m_program, error.Var()));
    }
    ~PythonNodesThreadTest() override {
        // Ends the sessions that a test left open, which the next line checks. The library has to
        // stay loaded until then, because closing a session runs its code.
        GetPythonSupportService()->Release();
        EXPECT_EQ(0, Ask(PythonOpenSessions));
        dlclose(m_library);
    }
    // The library is known by its names only.
    template <class T>
    T* Function(const char* name) const {
        return reinterpret_cast<T*>(dlsym(m_library, name));
    }

    uint32_t Type(const TDImpPtr& type) {
        uint32_t index = 0;
        EXPECT_EQ(0, types.AddTD(type, 0, &index));
        return index;
    }
    MgErr Call(const char* function, const TDImpPtr& type, void** result, const std::vector<void*>& parameters = {},
               const char* module = "/a/b.c.py") {
        const AutoPath path(PathRef(module, PathRefFormatUnix()));
        const LongText name(function);
        // The count is an int32 at the start and the pointers begin at byte 8, where they are
        // aligned. Two parameters take 8 + 16 = 24 bytes.
        const AutoDSHandle<> given(DSNewHClr(8 + 8 * parameters.size()));
        *reinterpret_cast<int32_t*>(*given.Get()) = static_cast<int32_t>(parameters.size());
        if (!parameters.empty()) std::memcpy(*given.Get() + 8, parameters.data(), 8 * parameters.size());
        return CallPythonFunction(session, path, name.Get(), given.Get(), result, &types, Type(type), error.Var());
    }
    // Through the library and back.
    MgErr Echo(const TDImpPtr& type, const void* value, void* out) {
        void *object = nullptr, *result = nullptr;
        if (const MgErr err = QXObjectToPyObject(session, value, &types, Type(type), &object, error.Var())) return err;
        EXPECT_EQ(0, Call("echo", type, &result, {object}));
        // Without a target and a type, the call just gives the parameter back. The result is given
        // back by the conversion that follows.
        EXPECT_EQ(0, PyObjectToQXObject(session, nullptr, &types, 0, object, 0, 0, error.Var()));
        return PyObjectToQXObject(session, out, &types, Type(type), result, 1, 0, error.Var());
    }

    const StartTypes m_types;
    DSTM types;
    uint32_t session = 0;
    const LongText version{"3.10"};
    LongText error;
    const AutoPath m_program{PathRef("/bin/sh", PathRefFormatUnix())};

private:
    void* m_library;
};

TEST_F(PythonNodesThreadTest, ValuesGoThereAndBack) {
    const TDImpPtr texts = MakeArrayTD(2, GetStringTDR());
    const TDImpPtr cluster =
        (MakeClusterTD("c") << GetInt32TDR() << texts << GetPathTDR() << GetFloat64TDR()).Canonical();
    Value in(cluster), out(cluster);
    auto* const n = static_cast<int32_t*>(in.Data());
    *n = 42;
    UHandle* const array = reinterpret_cast<UHandle*>(static_cast<uint8_t*>(in.Data()) + cluster.EltOffset(1));
    // Makes room for all 6 strings at once. The sizes 2 and 3 are written afterwards, and their
    // product has to stay 6.
    ASSERT_EQ(0, SetArraySizeFromTDPtr(texts, array, 6));
    reinterpret_cast<int32_t*>(**array)[0] = 2;
    reinterpret_cast<int32_t*>(**array)[1] = 3;
    // Includes letters above 127 and a zero inside a text. That one is a list of characters,
    // because a literal would end at the zero.
    const std::string kTexts[] = {"", "a", "b", "c", "Gr\xFC\xDF", {'f', 0, 'g'}};
    for (int32_t i = 0; i < 6; i++) {
        LongText text(kTexts[i]);
        // The array gets the new string and text leaves with whatever the element held, so each
        // handle keeps one owner.
        std::swap(reinterpret_cast<LStrHandle*>(ArrayElts(texts, *array))[i], *text.Var());
    }
    ASSERT_EQ(0, Echo(cluster, in.Data(), out.Data()));
    EXPECT_EQ(42, *static_cast<int32_t*>(out.Data()));
    const UHandle back = *reinterpret_cast<UHandle*>(static_cast<uint8_t*>(out.Data()) + cluster.EltOffset(1));
    ASSERT_TRUE(back);
    EXPECT_EQ(3, reinterpret_cast<int32_t*>(*back)[1]);
    for (int32_t i = 0; i < 6; i++) {
        const LStrHandle text = reinterpret_cast<LStrHandle*>(ArrayElts(texts, back))[i];
        // An empty string may come back as a null handle, which counts as the same.
        EXPECT_EQ(kTexts[i], text ? StrOf(text) : "") << i;
    }
    // First the opening of the session, then the type of the result. The path appears as none,
    // since Python has nothing to match it.
    EXPECT_EQ("3.10,,/bin/sh;Cluster(Int32 Array2(String) none Double);", std::string(Ask(PythonLog)));
    EXPECT_EQ(0, Ask(PythonLiveObjects));
}

TEST_F(PythonNodesThreadTest, TheVersionAloneIsEnough) {
    uint32_t other = 0;
    const AutoPath empty{PathRef(PathRef::kAbsolute)};
    // The second entry in the log ends without a program; the first one is the fixture's own
    // session.
    EXPECT_EQ(0, OpenPythonSession(&other, version.Get(), empty, error.Var()));
    EXPECT_EQ("3.10,,/bin/sh;3.10,,;", std::string(Ask(PythonLog)));
}

TEST_F(PythonNodesThreadTest, NumbersAndLettersStayRightWhateverPythonHasRun) {
    const UTF8Desktop desktop;
    const int32_t value = 1;
    int32_t back = 0;
    EXPECT_EQ(0, Echo(GetInt32TDR(), &value, &back));
    // Asked after a call and again after closing, so that a change to the process's locale in
    // either step would show.
    EXPECT_TRUE(desktop.Rounds() && desktop.HasLetters());
    EXPECT_EQ(0, ClosePythonSession(session, 0, nullptr));
    EXPECT_TRUE(desktop.Rounds() && desktop.HasLetters());
}

TEST_F(PythonNodesThreadTest, ArraysWithoutMemoryAreEmpty) {
    const TDImpPtr table = MakeArrayTD(2, GetFloat64TDR());
    void* result = nullptr;
    ASSERT_EQ(0, Call("huge", table, &result));
    // A complete array of 1 by 1: two sizes of 4 bytes and one double of 8. The failed conversion
    // mustn't leave these old sizes behind, so the handle has to be null or its first size 0.
    AutoDSHandle<> array(DSNewHClr(16));
    reinterpret_cast<int32_t*>(*array.Get())[0] = reinterpret_cast<int32_t*>(*array.Get())[1] = 1;
    EXPECT_EQ(2, PyObjectToQXObject(session, array.Var(), &types, Type(table), result, 1, 0, error.Var()));
    EXPECT_TRUE(!array.Get() || !*reinterpret_cast<int32_t*>(*array.Get()));
}

TEST_F(PythonNodesThreadTest, ErrorsTellWhereTheyCameFrom) {
    void* result = nullptr;
    EXPECT_EQ(1671, Call("f", GetInt32TDR(), &result));
    EXPECT_EQ("\nModule Path: /a/b.c.py\nFunction Name: f\nPython returned the following error: no f", error.Str());
    EXPECT_FALSE(result);
    // No function has this name, so it becomes part of an error text of more than 10000 letters.
    EXPECT_EQ(1671, Call((std::string(10000, 'x') + "ValueError").c_str(), GetInt32TDR(), &result));
    EXPECT_TRUE(error.Str().ends_with("xValueError")) << "the end of a long traceback";
    EXPECT_EQ(0, Call("describe", GetInt32TDR(), &result));
    LongText text;
    EXPECT_EQ(0, PyObjectToQXObject(session, text.Var(), &types, Type(GetStringTDR()), result, 1, 0, error.Var()));
    // Folder, module and type of the result. Only the last ending is cut off, so "b.c.py" becomes
    // "b.c".
    EXPECT_EQ("/a|b.c|Int32", text.Str());

    uint32_t other = 0;
    const AutoPath missing(PathRef("/no/such/python", PathRefFormatUnix()));
    EXPECT_EQ(1665, OpenPythonSession(&other, version.Get(), missing, nullptr));
    // Makes the next opening fail inside the library. That gives another error than the missing
    // program above.
    Function<decltype(PythonFailNext)>("PythonFailNext")(3);
    EXPECT_EQ(1662, OpenPythonSession(&other, version.Get(), m_program, nullptr));
    // An error that is passed in comes back unchanged. The same holds below for
    // ClosePythonSession, where 7 takes precedence over the 1666 of a session that is already
    // closed.
    EXPECT_EQ(7, PyObjectToQXObject(session, nullptr, &types, 0, nullptr, 1, 7, nullptr));
    EXPECT_EQ(0, ClosePythonSession(session, 0, nullptr));
    EXPECT_EQ(1666, ClosePythonSession(session, 0, nullptr));
    EXPECT_EQ(7, ClosePythonSession(session, 7, nullptr));
    EXPECT_EQ(1666, Call("count", GetInt32TDR(), &result));
}

// Code relies on the size of such arrays.
TEST_F(PythonNodesThreadTest, ListsFillArraysOfFixedSize) {
    const TDImpPtr list = MakeArrayTD(1, GetInt32TDR());
    // The fixed size is set on a copy, so that list itself keeps its variable size.
    TDImpPtr three = list.StrippedCopy();
    ASSERT_EQ(0, three.SetDimSize(0, TDArrayBaseImp::Fixed(3)));
    const TDImpPtr from = (MakeClusterTD() << list << GetInt32TDR() << GetPathTDR()).Canonical(),
                   to = (MakeClusterTD() << three.Canonical() << GetInt32TDR() << GetPathTDR()).Canonical();
    // Shorter, equal and longer than the target. A list of 2 arrives as 1, 2, 0, and one of 5 as
    // 1, 2, 3.
    for (const int32_t size : {0, 2, 3, 5}) {
        QXLocalValue given(from), taken(to);
        EXPECT_EQ(0, given.Element(0).SetArraySize(size));
        for (int32_t i = 0; i < size; i++) given.Element(0).Element(i).SetInt32(i + 1);
        given.Element(1).SetInt32(7);
        // Set in the target only. Python returns nothing for a path, so the conversion has to
        // leave this one as it is.
        EXPECT_EQ(0, PathRef("/a", PathRefFormatUnix()).CopyToPath(static_cast<Path*>(taken.Element(2).data)));
        void *object = nullptr, *result = nullptr;
        ASSERT_EQ(0, QXObjectToPyObject(session, given.data, &types, Type(from), &object, error.Var()));
        ASSERT_EQ(0, Call("echo", from, &result, {object}));
        EXPECT_EQ(0, PyObjectToQXObject(session, nullptr, &types, 0, object, 0, 0, error.Var()));
        ASSERT_EQ(0, PyObjectToQXObject(session, taken.data, &types, Type(to), result, 1, 0, error.Var()));
        ASSERT_EQ(3, taken.Element(0).ArrayElementCount()) << size;
        for (int32_t i = 0; i < 3; i++) EXPECT_EQ(i < size ? i + 1 : 0, taken.Element(0).Element(i).GetInt32()) << size;
        EXPECT_EQ(7, taken.Element(1).GetInt32());
        EXPECT_EQ("/a", (*static_cast<Path*>(taken.Element(2).data))->ToString()) << "Python knows no paths";
    }
}

TEST_F(PythonNodesThreadTest, ModulesNeedNoFolder) {
    // Without a folder the first part stays empty, while a module directly under the root has "/"
    // there.
    constexpr std::pair<const char*, const char*> kModules[] = {
        {"tools.py", "|tools|Int32"}, {"/app.py", "/|app|Int32"}, {"lib/tools.py", "lib|tools|Int32"}};
    for (const auto& [module, expected] : kModules) {
        void* result = nullptr;
        ASSERT_EQ(0, Call("describe", GetInt32TDR(), &result, {}, module)) << module;
        LongText text;
        EXPECT_EQ(0, PyObjectToQXObject(session, text.Var(), &types, Type(GetStringTDR()), result, 1, 0, error.Var()));
        EXPECT_EQ(expected, text.Str());
    }
}

TEST_F(PythonNodesThreadTest, ObjectsBelongToTheirSession) {
    const TDImpPtr type = NewRefnumTDOfKind(kRefnumPythonObject).Canonical();
    void *result = nullptr, *object = nullptr;
    // The second number stands right behind the target, so a write of 8 bytes instead of 4 would
    // change the 77. Later it serves as a refnum that was never given out.
    uint32_t refnums[2] = {0, 77}, second = 0;
    ASSERT_EQ(0, Call("count", GetInt32TDR(), &result));
    ASSERT_EQ(0, PyObjectToQXObject(session, refnums, &types, Type(type), result, 1, 0, error.Var()));
    EXPECT_NE(0u, refnums[0]);
    EXPECT_EQ(77u, refnums[1]) << "it has 4 bytes";
    EXPECT_EQ(1, Ask(PythonLiveObjects));
    ASSERT_EQ(0, OpenPythonSession(&second, version.Get(), m_program, error.Var()));
    // A refnum from another session gives 1743, an unknown one 1744. Once AutoClose has run, the
    // real refnum is unknown too.
    EXPECT_EQ(1743, QXObjectToPyObject(second, refnums, &types, Type(type), &object, error.Var()));
    EXPECT_EQ(1744, QXObjectToPyObject(session, refnums + 1, &types, Type(type), &object, error.Var()));
    EXPECT_EQ(0, QXObjectToPyObject(session, refnums, &types, Type(type), &object, error.Var()));
    EXPECT_EQ(0, PyObjectToQXObject(session, nullptr, &types, 0, object, 0, 0, error.Var()));
    // The refnum itself keeps the object alive. Giving back the converted object above isn't
    // enough; the count falls from 1 to 0 here.
    EXPECT_EQ(0, AutoClose(&types, Type(type), refnums));
    EXPECT_EQ(0, Ask(PythonLiveObjects));
    EXPECT_EQ(1744, QXObjectToPyObject(session, refnums, &types, Type(type), &object, error.Var()));
}

TEST_F(PythonNodesThreadTest, ASessionStaysWhileACallRuns) {
    void* result = nullptr;
    // Neither success nor an error used here, so that the 0 checked below must come from the call.
    MgErr err = -1;
    std::thread caller([&] { err = Call("wait", GetInt32TDR(), &result); });
    while (!Ask(PythonWaiting)) std::this_thread::yield();
    // The loop above has made sure that the call is already inside Python. Closing succeeds at
    // once, but the session counts as open until the call returns.
    EXPECT_EQ(0, ClosePythonSession(session, 0, nullptr));
    EXPECT_EQ(1, Ask(PythonOpenSessions));
    // Has to come before join, which would otherwise wait forever for a call that nobody lets go
    // on.
    Ask(PythonGoOn);
    caller.join();
    EXPECT_EQ(0, err);
    EXPECT_EQ(0, Ask(PythonOpenSessions));
    // The session is gone, so PyObjectToQXObject can't give the result back any more. The
    // library's own function is called for that, without a target.
    Function<int32_t(void*, void*, void*, void*, void*, bool, void*, uint32_t)>("MarshallOut")(
        nullptr, result, nullptr, nullptr, nullptr, false, nullptr, 0);
}

// Whatever Python gets it gives back, with the same number of everything.
TEST_F(PythonNodesThreadTest, FuzzedValuesGoThereAndBack) {
    std::vector<TDImpPtr> kinds;
    for (const char* text :
         {"array 2 i32", "array string", "array cluster { string, array dbl }", "cluster { array 3 u8, bool, i64 }",
          "string", "array 2 bool", "array array cluster { i8 }"})
        kinds.push_back(TypeFromText(text));
    uint32_t read = 0;
    const uint32_t all = Fuzz(1000, [&](FuzzRandom& random) {
        const TDImpPtr& type = kinds[random() % kinds.size()];
        // Up to 63 bytes, mostly zeros: one in four is drawn again from 0 to 3, so about 3 in 16
        // differ from zero. Small values give array sizes that the few bytes have a chance to
        // fill.
        std::string bytes(random() % 64, '\0');
        for (char& byte : bytes)
            if (random() % 4 == 0) byte = static_cast<char>(random() % 4);
        Value in(type), out(type);
        // Bytes that don't make a value of this type are skipped, and read counts the others.
        if (Load(type, bytes, in.Data())) return;
        read++;
        ASSERT_EQ(0, Echo(type, in.Data(), out.Data()));
        EXPECT_EQ(0u, type.VerifyData(out.Data()));
    });
    // Guards against a test that passes because hardly anything could be loaded: more than a
    // twentieth has to get through, so at least 51 of 1000.
    EXPECT_LT(all / 20, read);
    EXPECT_EQ(0, Ask(PythonLiveObjects));
}

}  // namespace
