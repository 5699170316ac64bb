#include <cstdio>
#include <memory>

#include "Bench.h"
#include "linker/BrokenVILog.h"
#include "linker/ManyVIs.h"

BENCH(BrokenVILog, "an entry for a VI 1000 calls deep, against the same text through fprintf") {
    constexpr int kDeep = 1000;
    const auto many = std::make_shared<ManyVIs>();
    for (int i = 0; i <= kDeep; i++) many->Add("VI " + std::to_string(i));
    for (int i = 0; i < kDeep; i++) many->Call(many->vis[i], many->vis[i + 1]);
    bench.Ours([=] { BrokenVILogEntry(many->vis[kDeep], kVINeedsTypeProp, "bench"); });
    // Ours is slower: it looks up each caller among those before it, since calls may form circles, and escapes quotes.
    bench.Against("fprintf", [=] {
        const std::unique_ptr<FILE, int (*)(FILE*)> file(std::tmpfile(), std::fclose);
        for (const VirtualInstrument* const vi : many->vis)
            std::fprintf(file.get(), "\t\t\t\t{ name: \"%s\"; path: \"\";},\n",
                         vi->Identity().GetDisplayString().c_str());
    });
}
