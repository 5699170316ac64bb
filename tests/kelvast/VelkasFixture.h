// Programs with nodes for values by URL, and the library that takes the place of the real one.
#pragma once
#include <functional>
#include <map>
#include <mutex>

#include "Texts.h"
#include "execsys/RunningVIs.h"
#include "kelvast/DiagramVelkas.h"
#include "kelvast/KelvastService.h"
#include "kelvast/VelkasLibrary.h"
#include "mgcore/ServiceRegistry.h"
#include "typedesc/DSTM.h"
#include "typedesc/Table.h"

// A program whose only node is the call. It runs once, and when the node sleeps its element waits.
class VelkasNode {
public:
    using Call = std::function<MgErr(KelvastNodeBlock*)>;
    // The block keeps pointers to types, value and timedOut, so the first two must outlive the
    // node's calls. Run is a static function and gets only the program, hence the map that leads
    // from it to the node.
    VelkasNode(const DSTM& types, int32_t type, void* value, uint32_t access) {
        block.types = &types;
        block.type = type;
        block.data = value;
        block.access = access;
        block.timedOut = &timedOut;
        const std::lock_guard lock(gMutex);
        gAll[m_program.Get()] = this;
    }
    ~VelkasNode() {
        const std::lock_guard lock(gMutex);
        gAll.erase(m_program.Get());
    }
    // Everything is set before the program is queued, because another thread may run it at once.
    // The node must be done with its last call, which is replaced here.
    void Start(Call call) {
        m_call = std::move(call);
        isDone = false;
        m_program->topQE.resumeState = 1;
        EnQRunQ(&m_program->topQE);
    }
    DSHeader* Program() const { return m_program.Get(); }
    // Has no time limit, so it suits only a call that will sleep.
    void WaitUntilItSleeps() const {
        for (bool sleeps = false; !sleeps; ThSleep(1)) {
            const VelkasLock lock;
            sleeps = block.occurrence != 0;
        }
    }

    KelvastNodeBlock block{};
    // Neither 0 nor 1, which the tests look for, so a call that never sets it shows.
    uint8_t timedOut = 2;
    std::atomic<bool> isDone{true};

private:
    static int64_t Run(DSHeader* program, QE* element, int64_t state) {
        VelkasNode* node;
        {
            const std::lock_guard lock(gMutex);
            node = gAll[program];
        }
        if (state == 1) {
            // Set before the call, since the element may be queued again as soon as it sleeps. 55
            // means that it sleeps: this run ends, and the next one enters with state 2, skips the
            // call and leaves the result in the block as it is.
            element->resumeState = 2;
            node->block.element = element;
            if (const MgErr err = node->m_call(&node->block); err == 55)
                return 0;
            else
                node->block.result = err;
        }
        // Last, since the waiting thread reads the result once this is true.
        node->isDone = true;
        return 0;
    }
    static inline std::mutex gMutex;
    static inline std::map<const DSHeader*, VelkasNode*> gAll;
    Call m_call;
    ::Program m_program{{Run}};
};

class VelkasThreadTest : public VIRunsThreadTest {
protected:
    VelkasThreadTest() {
        EXPECT_EQ(0, StartService(GetKelvastService()));
        EXPECT_TRUE(NewKelvastBuffer());
        EXPECT_EQ(0, StartThreadsFor(1, 1));
        EXPECT_EQ(0, types.AddTD(GetInt32TDR(), 0, &number));
    }
    // The service goes first, while the library, a member, is still loaded.
    ~VelkasThreadTest() override { GetKelvastService()->Release(); }
    template <class T>
    T* Function(const char* name) const {
        return m_library.Function<T>(name);
    }
    void Reset(uint32_t version) { m_library.Reset(version); }
    VelkasBehaviour& Behave() { return m_library.Behave(); }
    void Tell(const char* url, uint32_t status, HResult error = 0, const char* message = "") {
        m_library.Tell(url, status, error, message);
    }
    static void WaitFor(const VelkasNode& node) {
        for (const uint32_t start = MilliSecs(); !node.isDone;) {
            // A failed ASSERT leaves only this function; the caller goes on.
            ASSERT_GT(20000u, MilliSecs() - start) << "it sleeps on";
            RunLoopOnce();
        }
    }

private:
    VelkasLibrary m_library;

protected:
    DSTM types;
    uint32_t number = 0;
};
