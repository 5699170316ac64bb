#include <memory>

#include "Bench.h"
#include "linker/CloseOperation.h"
#include "linker/LinkRef.h"
#include "linker/ManyVIs.h"
#include "linker/RenameVI.h"
#include "saveload/LoadScope.h"
#include "vi/VIHierarchy.h"
#include "vi/VISettings.h"

namespace {

constexpr int kVIs = 16000, kCalls = 8;

int CalleeOf(int i, int call) {  // a VI that was made later
    return i + 1 + (i * 7 + call * 131) % 1000;
}

void MakeAndClose(int calls, bool callersFirst, int broken) {
    const RegisterLoadInProgress load(nullptr);  // otherwise every VI that gets or loses a broken callee is logged
    ManyVIs many;
    for (int i = 0; i < kVIs; i++) many.Add("VI " + std::to_string(i));
    for (int i = 0; i < broken; i++) many.vis[kVIs - 1 - i]->flags |= viHasErrors;
    for (int i = 0; i < kVIs; i++) many.vis[i]->linkObj->TestBroken();
    for (int n = 0; n < kVIs; n++) {
        const int i = callersFirst ? n : kVIs - 1 - n;
        for (int call = 0; call < calls; call++)
            if (CalleeOf(i, call) < kVIs) many.Call(many.vis[i], many.vis[CalleeOf(i, call)]);
    }
    many.EnterSet();
    PurgeTestSet(many.Context());
}

}  // namespace

// Ours is slower than without calls: each of the 120,000 calls finds its callee by name, is entered in both VIs, and
// removed from them again, in a microsecond.
static void AgainstLoneVIs(Bench& bench) {
    bench.Against("without calls", [] { MakeAndClose(0, true, 0); });
}
BENCH(CloseCallersFirst, "16000 VIs with 8 calls each, made and closed") {
    bench.Ours([] { MakeAndClose(kCalls, true, 0); });
    AgainstLoneVIs(bench);
}
BENCH(CloseWithBrokenCallees, "the same, linked from below, with 20 broken ones there") {
    bench.Ours([] { MakeAndClose(kCalls, false, 20); });
    AgainstLoneVIs(bench);
}

// The same work in a small program and in a large one.
static std::function<void()> RenamesIn(int vis) {
    const auto many = std::make_shared<ManyVIs>();
    for (int i = 0; i < vis; i++) many->Add("VI " + std::to_string(i));
    for (int i = 1; i <= 10; i++) many->Call(many->vis[i], many->vis[0]);
    return [many] {
        for (int i = 0; i < 1000; i++) ChangeVINameFromString(*many->vis[0], i % 2 ? "one.vi" : "two.vi", nullptr);
    };
}
BENCH(RenameVI, "a VI with 10 callers among 10000 VIs, against one among 100") {
    bench.Ours(RenamesIn(10000));
    bench.Against("among 100", RenamesIn(100));
}

BENCH(RecursiveCycle, "the circle of a VI among 10000 with 50000 calls, against a search through vectors") {
    constexpr int kMany = 10000, kEach = 5;
    const auto many = std::make_shared<ManyVIs>();
    const auto calls = std::make_shared<std::vector<std::vector<int>>>(kMany);
    for (int i = 0; i < kMany; i++) many->Add("VI " + std::to_string(i));
    many->EnterSet();  // added before they call each other: VIs that call in a circle have no valid order
    for (int i = 0; i < kMany; i++)
        for (int call = 0; call < kEach; call++) {
            const int callee = (i * 7 + call * 131 + 1) % kMany;
            many->vis[i]->Settings().callees.Add(many->vis[callee]);
            many->vis[callee]->Settings().callers.Add(many->vis[i]);
            (*calls)[i].push_back(callee);
        }
    bench.Ours([=] { Keep(FindRecursiveCycle(*many->vis[0])); });
    // Ours is slower: the VIs are scattered in memory, and each is visited twice, on the way down and on the way up.
    bench.Against("a search", [=] {
        std::vector<char> seen(kMany);
        std::vector<int> open{0};
        while (!open.empty()) {
            const int at = open.back();
            open.pop_back();
            for (const int callee : (*calls)[at])
                if (!std::exchange(seen[callee], 1)) open.push_back(callee);
        }
        Keep(seen);
    });
}

BENCH(InsertIntoSet, "10000 VIs into the set in any order, against a topological sort of a vector") {
    constexpr int kMany = 10000, kEach = 5;
    const auto many = std::make_shared<ManyVIs>();
    const auto calls = std::make_shared<std::vector<std::vector<int>>>(kMany);
    for (int i = 0; i < kMany; i++) many->Add("VI " + std::to_string(i));
    for (int i = 0; i < kMany; i++)
        for (int call = 1; call <= kEach; call++) {
            const int callee = i + 1 + i * call * 7919 % 1000;
            if (callee >= kMany) continue;
            many->vis[i]->Settings().callees.Add(many->vis[callee]);
            many->vis[callee]->Settings().callers.Add(many->vis[i]);
            (*calls)[i].push_back(callee);
        }
    many->EnterSet();
    bench.Ours([=] {
        for (VirtualInstrument* const vi : many->vis) TestSetRemove(*vi, TestSetChange::kReorder);
        for (int i = 0; i < kMany; i++) TestSetInsert(*many->vis[i * 7919 % kMany], TestSetChange::kReorder);
    });
    // Ours is slower: the VIs find each other one by one, which moves 200,000 callers to their places; the sort has all
    // of them at once.
    bench.Against("a sort", [=] {
        std::vector<int> callers(kMany), order;
        for (const auto& callees : *calls)
            for (const int callee : callees) callers[callee]++;
        for (int i = 0; i < kMany; i++)
            if (!callers[i]) order.push_back(i);
        for (size_t i = 0; i < order.size(); i++)
            for (const int callee : (*calls)[order[i]])
                if (!--callers[callee]) order.push_back(callee);
        Keep(order);
    });
}

BENCH(BrokenCallee, "a VI that 16000 others use is broken, loses a caller, finds it again and is sound") {
    constexpr int kMany = 16000, kEach = 8;
    const RegisterLoadInProgress load(nullptr);  // otherwise each of them is logged
    const auto many = std::make_shared<ManyVIs>();
    for (int i = 0; i < kMany; i++) many->Add("VI " + std::to_string(i));
    const auto calls = std::make_shared<std::vector<std::vector<int>>>(kMany);  // the callers of each VI
    for (int i = kMany - 1; i--;)
        for (int call = 0; call < kEach; call++) {
            const int callee = std::min(CalleeOf(i, call), kMany - 1);
            many->Call(many->vis[i], many->vis[callee]);
            (*calls)[callee].push_back(i);
        }
    VirtualInstrument* const last = many->vis.back();
    bench.Ours([=] {
        last->flags |= viHasErrors;
        last->linkObj->TestBroken();
        LinkRef* const call = last->linkObj->GetReferringLinkRefs().front();
        call->Patch(nullptr);
        call->Patch(last->linkObj);
        last->flags = last->flags & ~viHasErrors;
        last->linkObj->TestBroken();
    });
    // Ours is slower: each of the 16000 VIs has a list of the broken VIs that it uses; one entry is removed and added
    // again.
    bench.Against("a search for them each time", [=] {
        for (int turn = 0; turn < 4; turn++) {
            std::vector<char> seen(kMany);
            std::vector<int> open{kMany - 1};
            while (!open.empty()) {
                const int at = open.back();
                open.pop_back();
                for (const int caller : (*calls)[at])
                    if (!std::exchange(seen[caller], 1)) open.push_back(caller);
            }
            Keep(seen);
        }
    });
}
