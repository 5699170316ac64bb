/*
 * Times making, copying, comparing and printing paths against std::filesystem::path, 100000 times
 * per run with one path of ten names. Each benchmark calls StartPaths before it touches a path.
 * ReadTexts serves two of them, which differ in whether another path holds the folder names
 * meanwhile.
 */
#include "mgcore/Path.h"

#include <filesystem>
#include <string>
#include <vector>

#include "Bench.h"
#include "appcore/QXMGAppInterface.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/PathManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ServiceRegistry.h"

namespace {

constexpr int kRounds = 100000;
constexpr char kText[] = "/home/user/projects/instrument/source/drivers/camera/test/data/first.vi";  // ten names

// The static makes only the first call acquire the service, which is then held for all the
// benchmarks; the application interface is set before it.
void StartPaths() {
    MGSetApp(GetQXMGAppInterface());
    static const MgErr started = GetPathManagerService()->Acquire();
    Keep(started);
}

void ReadTexts(Bench& bench) {
    bench.Ours([] {
        for (int i = 0; i < kRounds; i++) {
            Path path = nullptr;
            // sizeof counts the terminating zero, hence the 1 less.
            FTextToPath(kText, sizeof kText - 1, &path);
            Keep(path);
            // Destroying the path each time means that no round finds names held by an earlier
            // one.
            FDestroyPath(&path);
        }
    });
    bench.Against("std::filesystem::path", [] {
        for (int i = 0; i < kRounds; i++) Keep(std::filesystem::path(kText));
    });
}

}  // namespace

BENCH(PathFromText, "a path of ten names from its text, while others of its folder are held") {
    StartPaths();
    // Has the same nine folders and lives until the end of the benchmark, so the folder names stay
    // held while ReadTexts runs.
    const AutoPath sibling(PathRef(kText, PathRefFormatDisplay()).Parent().Append("second.vi"));
    ReadTexts(bench);
}

BENCH(PathFromTextAlone, "the same when nobody holds any of the names") {
    StartPaths();
    ReadTexts(bench);
}

BENCH(PathCopy, "a copy of a path of ten names") {
    StartPaths();
    const PathRef path(kText, PathRefFormatDisplay());
    const std::filesystem::path other(kText);
    bench.Ours([&] {
        for (int i = 0; i < kRounds; i++) Keep(PathRef(path));
    });
    bench.Against("std::filesystem::path", [&] {
        for (int i = 0; i < kRounds; i++) Keep(std::filesystem::path(other));
    });
}

BENCH(PathCompare, "two paths of ten names, equal and unequal in turn") {
    StartPaths();
    // a and b are made separately from the same text, so they are equal without being copies of
    // each other; c differs in the last name.
    const AutoPath a(PathRef(kText, PathRefFormatDisplay())), b(PathRef(kText, PathRefFormatDisplay()));
    const AutoPath c(a.Get()->Parent().Append("second.vi"));
    const std::filesystem::path x(kText), y(kText), z(x.parent_path() / "second.vi");
    bench.Ours([&] {
        // Odd rounds compare equal paths, even rounds unequal ones.
        for (int i = 0; i < kRounds; i++) Keep(FPathCmp(a, i & 1 ? b : c));
    });
    bench.Against("std::filesystem::path", [&] {
        for (int i = 0; i < kRounds; i++) Keep(x.compare(i & 1 ? y : z));
    });
}

// Ours is slower: it looks up the format by its name.
BENCH(PathToText, "the text of a path of ten names") {
    StartPaths();
    const PathRef path(kText, PathRefFormatDisplay());
    const std::filesystem::path other(kText);
    // Kept over all rounds, so that its memory can be reused.
    std::string text;
    bench.Ours([&] {
        for (int i = 0; i < kRounds; i++) {
            path.ToStringInFormat(&text, PathRefFormatDisplay());
            Keep(text);
        }
    });
    bench.Against("std::filesystem::path", [&] {
        for (int i = 0; i < kRounds; i++) Keep(text = other.native());
    });
}

BENCH(PathLife, "a path of ten names from its text, copied, and compared with its copy; nobody else holds a name") {
    StartPaths();
    bench.Ours([] {
        for (int i = 0; i < kRounds; i++) {
            Path path = nullptr;
            FTextToPath(kText, sizeof kText - 1, &path);
            // At first just the same pointer; FPathToPath then replaces it with a copy, which is
            // why both are destroyed below.
            Path copy = path;
            FPathToPath(&copy);
            Keep(FPathCmp(path, copy));
            FDestroyPath(&copy);
            FDestroyPath(&path);
        }
    });
    bench.Against("std::filesystem::path", [] {
        for (int i = 0; i < kRounds; i++) {
            const std::filesystem::path path(kText), copy = path;
            Keep(path.compare(copy));
        }
    });
}
