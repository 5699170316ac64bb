// Libraries that stand for those of instruments, and refnums for them.
#pragma once
#include <dlfcn.h>

#include <filesystem>

#include "IO/Visa.h"
#include "execsupp/RefObjects.h"
#include "qxrt/Instruments.h"

// The engine finds it by its name then.
inline void LoadTestLibrary(const char* name) {
    // The path starts from the running program, so the working directory doesn't matter. For
    // /b/bin/t the library is sought in /b/bin/tests and then in /b/tests. Its handle is never
    // closed, so the library and its variables stay for later tests.
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    void* library = dlopen((folder / "tests" / name).c_str(), RTLD_NOW);
    if (!library) library = dlopen((folder.parent_path() / "tests" / name).c_str(), RTLD_NOW);
    ASSERT_NE(nullptr, library) << dlerror();
}

class InstrumentTest : public RefObjects {
protected:
    InstrumentTest() {
        LoadTestLibrary("libvisa.so");
        uint32_t index = 0;
        // This has to be the first type added, because the tests pass index 0 with this table when
        // they mean an instrument.
        EXPECT_EQ(0, types.AddTD(m_visa.Canonical(), 0, &index));
    }
    ~InstrumentTest() override { VisaMgrShutdown(); }
    RefObject* Instrument(const std::string& name) { return Find(name, m_visa); }
    std::string NameOf(const RefObject* refnum) { return StrOf(refnum->name); }

    // A zeroed record lets the transfer end within the call. An error of the call itself goes
    // before the status of the transfer.
    MgErr Write(RefObject* refnum, const std::string& text) {
        LongText data(text);
        uint32_t count = 0;
        VisaAsyncRecord record{};
        const MgErr err = VisaWrite(refnum, data.Var(), &count, &record, &types, 0);
        return err ? err : record.status;
    }
    std::string Read(RefObject* refnum) {
        LongText data;
        uint32_t count = 0;
        VisaAsyncRecord record{};
        EXPECT_EQ(0, VisaRead(refnum, data.Var(), 100, &count, &record, &types, 0));
        EXPECT_EQ(0, record.status);
        EXPECT_EQ(count, data.Str().size());
        return data.Str();
    }
    DSTM types;  // 0: of an instrument
};
