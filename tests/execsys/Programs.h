// Programs whose compiled code is functions of a test, and the threads to run them.
#pragma once
#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "ConfigFixture.h"
#include "context/UserProcTimer.h"
#include "execsys/Clumps.h"
#include "execsys/DSHeader.h"
#include "execsys/ExecSystem.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ThThread.h"

// A program whose "compiled code" is a function for each run procedure.
class Program {
public:
    // One zeroed block holds the header and, right behind it, the clumps. The run procedures begin
    // at slot 30 of the table that is read as CProcs.
    explicit Program(std::vector<RunProc> code, int32_t priority = 1, int32_t execSystem = 1, uint32_t clumps = 0)
        : m_memory(new (std::align_val_t{64}) uint8_t[sizeof(DSHeader) + clumps * kClumpSize]{}),
          m_procs(30 + code.size()) {
        std::copy(code.begin(), code.end(), reinterpret_cast<RunProc*>(&m_procs[30]));
        DSHeader* const header = Get();
        header->cprocs = reinterpret_cast<CProcs*>(m_procs.data());
        header->tag = DSHeader::kTag;
        header->priority = static_cast<uint8_t>(priority);
        header->execSystem = static_cast<int8_t>(execSystem);
        header->reservationCount = 1;
        header->nClumps = clumps;
        header->clumpQEs = m_memory.get() + sizeof(DSHeader);
        // Index 0 is left out. Indexes below kFirstClumpQE are elements inside the header; the
        // others lie at the start of their clump, kClumpSize bytes apart.
        for (uint32_t i = 1; i < kFirstClumpQE + clumps; i++) {
            QE* const element = i < kFirstClumpQE
                                    ? QEOf(i)
                                    : reinterpret_cast<QE*>(header->clumpQEs + (i - kFirstClumpQE) * kClumpSize);
            element->owner = element->codeOwner = header;
            element->index = i;
            element->resumeState = 1;
            element->shortCount = 1;
        }
        EXPECT_EQ(0, InitVIEntry(header));
        // Without running execution systems there is no queue 0, and the index keeps its zero.
        if (OwnRunQ(0)) header->dsExecSystemIndex = RunQIndexFor(priority, execSystem);
    }
    // Runs before the members are destroyed, so the entry is still in valid memory.
    ~Program() { DisposeVIEntry(Get()); }
    DSHeader* Get() const { return reinterpret_cast<DSHeader*>(m_memory.get()); }
    DSHeader* operator->() const { return Get(); }
    QE* Clump(uint32_t i) const { return QEFromIdx(Get(), kFirstClumpQE + i); }

private:
    QE* QEOf(uint32_t index) const {
        return index == kTopQE ? &Get()->topQE : index == kAuxQE ? &Get()->auxQE : &Get()->entryQE;
    }
    // Memory from an aligned new must go back through the delete with the same alignment.
    struct Delete {
        void operator()(uint8_t* memory) const { ::operator delete[](memory, std::align_val_t{64}); }
    };
    std::unique_ptr<uint8_t[], Delete> m_memory;
    std::vector<void*> m_procs;
};

// Atomic, as run procedures count on execution threads while the test reads it.
inline std::atomic<int32_t> gDone;

// Each test starts the execution systems itself. What its programs have done they count in gDone.
class ExecSystemThreadTest : public ConfigTest {
protected:
    // The counter outlives a test, so it is set back for each. Threads come before occurrences,
    // and the destructor releases them the other way round.
    ExecSystemThreadTest() {
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        ThRegisterStartUpThread();
        EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
        gDone = 0;
    }
    ~ExecSystemThreadTest() override {
        DisposeUserProcTimer();  // which belongs to this thread's occurrences
        FinishExec();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }
    void Start(const std::string& settings = "") {
        // The settings must be in place before InitExecSystem, which starts the systems with them.
        Put(std::string("[testRT]\n") + settings);
        ASSERT_EQ(0, InitExecSystem());
    }
    static void WaitFor(int32_t done) {
        // Gives up after 20000 sleeps. The check is for equality, so a program that ran once too
        // often fails as well.
        for (int32_t ms = 0; gDone < done && ms < 20000; ms++) ThSleep(1);
        EXPECT_EQ(done, gDone);
    }
};
