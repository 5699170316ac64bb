// Changing a control in a way that can be undone.
#include <gtest/gtest.h>

#include <cstring>
#include <deque>
#include <memory>

#include "../../tests/TestApp.h"
#include "../../tests/actions/PanelClick.h"
#include "Bench.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/TDArray.h"
#include "undo/Backups.h"
#include "undo/Transactions.h"
#include "vi/VIKinds.h"

namespace {

// A control of a given type on the panel of a new VI, with the services that it needs. Setup and
// teardown mirror each other.
struct PanelWithValue {
    // The type comes as a function, because it can only be made once NewTypeManager has run.
    explicit PanelWithValue(const std::function<TDImpPtr()>& type) {
        GetMainLoopService()->Acquire();
        GetWindowManagerService()->Acquire();
        NewTypeManager();
        vi = std::make_unique<StandardVI>(LinkIdentity());
        control = AddControl<DDO>(MakeFullPanel(*vi), kDDOClass, type(), {10, 10, 30, 60});
    }
    // The VI is reset by hand, since members are destroyed only after this body, when the type
    // manager would already be gone.
    ~PanelWithValue() {
        vi.reset();
        DisposeTypeManager();
        GetWindowManagerService()->Release();
        GetMainLoopService()->Release();
    }
    void* Value() const { return control->owner->DataPtr(control, 0); }
    // Opens a transaction and backs up the control's data before it is changed. The caller changes
    // the value and then has to call EndTransaction.
    void BeginChange() const {
        BeginTransaction(vi.get(), 12, nullptr, kSingle);
        BkUpDSObject(control->heap, control, 0);
    }

    // Declared first, so it is made before the other members and destroyed after them.
    const TestApp app;
    std::unique_ptr<StandardVI> vi;
    DDO* control;
};

}  // namespace

BENCH(UndoLargeArray, "an array of 64 MB is kept before a change, and comes back") {
    // 64 shifted by 20 bits is 67,108,864 bytes, which still fits the array's int32_t count.
    constexpr size_t kBytes = size_t{64} << 20;
    const PanelWithValue panel([] { return MakeArrayTD(1, GetUInt8TDR()); });
    auto* const array = static_cast<UHandle*>(panel.Value());
    *array = DSNewHClr(4 + kBytes);
    *reinterpret_cast<int32_t*>(**array) = int32_t(kBytes);
    // Nothing is changed between the backup and the end, so this measures only keeping the value
    // and bringing it back.
    bench.Ours([&] {
        panel.BeginChange();
        EndTransaction(panel.vi.get());
        UndoRedo(panel.vi.get(), kUndo);
    });
    bench.Against("memcpy into new memory", [&] {
        const std::unique_ptr<uint8_t[]> copy(new uint8_t[kBytes]);
        // Skips the 4 bytes of the count in front of the elements.
        std::memcpy(copy.get(), **array + 4, kBytes);
        Keep(copy[7]);
    });
}

BENCH(UndoManyChanges, "a control is changed 100,000 times, and the last 99 can be undone") {
    constexpr int32_t kChanges = 100000;
    const PanelWithValue panel([] { return GetStringTDR(); });
    const uint8_t text[] = "a text of some length, which needs memory of its own";
    auto* const value = static_cast<LStrHandle*>(panel.Value());
    bench.Ours([&] {
        for (int32_t i = 0; i < kChanges; i++) {
            panel.BeginChange();
            // The length goes from 53 bytes, with the closing zero, down to 46 and round again, so
            // each value differs in size from the one before.
            LStrFromPtr(value, int32_t(sizeof text - size_t(i % 8)), text);
            EndTransaction(panel.vi.get());
        }
    });
    // In ours a step can contain any number of values, and other changes, so the step, its list and each value have
    // separate blocks of memory.
    bench.Against("a deque of copies", [&] {
        std::deque<LStrHandle> kept;
        // The deque holds bare handles, so each has to be disposed of before it is popped, or its
        // memory would leak.
        const auto forget = [&] {
            DSDisposeHandle(reinterpret_cast<UHandle>(kept.front()));
            kept.pop_front();
        };
        for (int32_t i = 0; i < kChanges; i++) {
            LStrHandle copy = nullptr;
            LStrFromPtr(&copy, (**value)->cnt, (**value)->str);
            kept.push_back(copy);
            // The hundredth copy pushes out the oldest, which leaves 99.
            if (kept.size() > 99) forget();
            LStrFromPtr(value, int32_t(sizeof text - size_t(i % 8)), text);
        }
        while (!kept.empty()) forget();
    });
}
