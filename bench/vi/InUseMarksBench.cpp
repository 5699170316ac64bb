/*
 * Times UpdateVIInUseMarks on a made-up call graph, against a depth-first search through plain
 * vectors. ManyVIs builds the same graph twice: as callees and callers in the settings of real
 * VIs, and as lists of indices in calls. Both measurements share one ManyVIs, which the lambdas
 * keep alive through their shared_ptr.
 */
#include "vi/InUseMarks.h"

#include <memory>
#include <vector>

#include "Bench.h"
#include "context/QXContext.h"
#include "tdcore/QualifiedName.h"
#include "vi/VIKinds.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

namespace {

constexpr int kVIs = 10000, kCallsOfEach = 5;

struct ManyVIs {
    ManyVIs() : calls(kVIs) {
        for (int i = 0; i < kVIs; i++) {
            QualifiedName name;
            name.SetFromString("VI " + std::to_string(i));
            vis.push_back(std::make_unique<StandardVI>(LinkIdentity::Intern(name, context->GetNumber(), nullptr)));
            TestSetInsert(*vis.back());
        }
        for (int i = 0; i < kVIs; i++)
            for (int call = 1; call <= kCallsOfEach; call++) {
                // A callee comes after its caller, so the graph has no cycles and the last VI
                // calls nobody. The product stays below 396 million and fits an int. For i = 1 the
                // first calls go to 921 and 840; for i = 0 all five go to 1, so calls holds
                // duplicates.
                const int callee = i + 1 + i * call * 7919 % 1000;
                if (callee >= kVIs) continue;
                vis[i]->Settings().callees.Add(vis[callee].get());
                vis[callee]->Settings().callers.Add(vis[i].get());
                calls[i].push_back(callee);
            }
    }
    ~ManyVIs() {
        // The VIs leave the set while they still exist, and are gone before the context is
        // released.
        for (const auto& vi : vis) TestSetRemove(*vi);
        vis.clear();
        context->ReleaseRef();
    }
    MgErr err = 0;
    QXContext* const context = QXContext::Open(&err, "many VIs");
    std::vector<std::unique_ptr<VirtualInstrument>> vis;
    std::vector<std::vector<int>> calls;
};

}  // namespace

BENCH(InUseMarks, "marks of ten thousand VIs with fifty thousand calls") {
    const auto many = std::make_shared<ManyVIs>();
    bench.Ours([=] { UpdateVIInUseMarks(); });
    // Ours is slower: the VIs are scattered in memory.
    bench.Against("a search through vectors", [=] {
        std::vector<char> marks(kVIs), isCalled(kVIs);
        for (const auto& callees : many->calls)
            for (const int callee : callees) isCalled[callee] = 1;
        std::vector<int> open;
        for (int i = 0; i < kVIs; i++) {
            if (isCalled[i]) continue;
            for (open.assign(1, i); !open.empty();) {
                const int at = open.back();
                open.pop_back();
                // A VI with several callers can lie on the stack more than once; just the first
                // visit goes on to its callees.
                if (marks[at]) continue;
                marks[at] = 1;
                open.insert(open.end(), many->calls[at].begin(), many->calls[at].end());
            }
        }
        Keep(marks[kVIs - 1]);
    });
}
