// The engine's side of measurement files, and the library that takes the place of the real one.
#pragma once
#include <dlfcn.h>

#include "TempFolder.h"
#include "data/Arrays.h"
#include "kvrf/KVRFService.h"
#include "kvrf/KvsLibrary.h"
#include "kvrf/Nodes.h"
#include "libraries/libkvrf/libkvrf.h"
#include "mgcore/PathRef.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDMeasureData.h"
#include "typedesc/Table.h"

// With the defaults it stands for everything from the first sample on: offset counts samples, a
// count of -1 reads to the end and a count of 0 reads none.
struct KvrfPart {  // of what a file holds
    std::vector<std::string> names;
    int64_t offset = 0, count = -1;
    uint8_t fileOrder = 0;
};

class KvrfFixture : public testing::Test {
protected:
    // The library is loaded first because KvrfReset is looked up in it through m_library. A failed
    // dlopen throws, so no test body runs with a null handle.
    KvrfFixture() : m_library(dlopen((BuiltFolder() + "../tests/libkvrf.so").c_str(), RTLD_NOW)) {
        if (!m_library) throw std::runtime_error(dlerror());
        EXPECT_EQ(0, m_table.Error());
        EXPECT_EQ(0, StartService(GetKVSFileAPIService()));
        Function<decltype(KvrfReset)>("KvrfReset")();
    }
    // The service stops before the library is unloaded. m_running tells whether a test has already
    // called StopService, so that the service is released just once.
    ~KvrfFixture() override {
        if (m_running) StopService();
        dlclose(m_library);
    }
    void StopService() {
        GetKVSFileAPIService()->Release();
        m_running = false;
    }

    // T is a function type taken with decltype from a declaration, so calls are checked against
    // it. The name must be one that the library exports, as dlsym gives null for others.
    template <class T>
    T* Function(const char* name) const {
        return reinterpret_cast<T*>(dlsym(m_library, name));
    }
    int32_t Calls(const char* name) const { return Function<decltype(KvrfCalls)>("KvrfCalls")(name); }
    void Fail(const char* name, int32_t status, int32_t times = 1, int32_t first = 0) const {
        Function<decltype(KvrfFail)>("KvrfFail")(name, status, times, first);
    }
    uint64_t OpenFiles() const { return Function<decltype(KvrfOpenFiles)>("KvrfOpenFiles")(); }

    uint32_t Open(const std::string& name, int16_t operation = 1, MgErr expected = 0, int16_t version = 0) const {
        uint32_t refnum = 0;
        const AutoPath path(PathRef(folder / name, PathRefFormatUnix()));
        EXPECT_EQ(expected, KVSFileOpen(path, &refnum, operation, 0, 0, version, 0));
        return refnum;
    }

    // The engine gets the address of the table together with an index, so it also sees types that
    // are added while the arguments of the same call are being worked out.
    int32_t Index(const TDImpPtr& type) { return static_cast<int32_t>(AddType(types, type)); }
    // Names: one text for each channel; none for names that the engine makes.
    MgErr Write(uint32_t refnum, const TDImpPtr& type, const void* value, const std::vector<std::string>& names = {},
                int16_t layout = 0) {
        TextArray array({static_cast<int32_t>(names.size())}, names);
        LongText name("group");
        const MgErr err = KVSFileWrite(refnum, value, &types, Index(type), array.Var(), nullptr, Index(m_strings),
                                       name.Var(), layout);
        return err;
    }
    MgErr Read(uint32_t refnum, const TDImpPtr& type, void* value, const KvrfPart& part = {}) {
        TextArray array({static_cast<int32_t>(part.names.size())}, part.names);
        LongText group("group");
        return KVSFileRead(refnum, value, &types, Index(type), group.Var(), nullptr, array.Var(), nullptr,
                           Index(m_strings), 0, &part.offset, &part.count, &atEnd, part.fileOrder);
    }

    const TempFolder folder;
    DSTM types;
    // Read overwrites it. It starts as 2, which is neither of the answers 0 and 1, so a call that
    // leaves it alone shows up.
    uint8_t atEnd = 2;

private:
    void* const m_library;
    const OpenTable m_table;
    const TDImpPtr m_strings = MakeArrayTD(1, GetStringTDR());
    bool m_running = true;
};
