#include <string>

#include "Bench.h"
#include "data/ErrorMerge.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Strings.h"

// Ours is slower: each error is looked for among the last ones, since the same one may come again, and the JSON writer
// checks the order of values, and characters that need an escape.
BENCH(MergeErrors, "8000 errors merged into one") {
    static constexpr char kSource[] = "Read.vi in Main.vi";
    bench.Ours([] {
        ErrorCluster all{};
        for (int32_t i = 0; i < 8000; i++) {
            ErrorCluster next{1, i, nullptr};
            LStrFromPtr(&next.source, sizeof kSource - 1, kSource);
            MergeErrorClusters(&all, &next);
            DSDisposeHandle(reinterpret_cast<UHandle>(next.source));
        }
        DSDisposeHandle(reinterpret_cast<UHandle>(all.source));
    });
    bench.Against("records added to a std::string", [] {
        std::string all;
        for (int32_t i = 0; i < 8000; i++) {
            const std::string source(kSource);
            all += "{\n    \"status\": true,\n    \"code\": " + std::to_string(i) + ",\n    \"source\": \"" + source +
                   "\"\n},";
        }
        Keep(all.data());
    });
}
