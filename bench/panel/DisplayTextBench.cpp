/*
 * Times FormatDataForDisplay against snprintf, over the same million doubles made by a generator
 * with a fixed start, so that each run formats the same numbers.
 */
#include <cstdio>
#include <string>
#include <vector>

#include "Bench.h"
#include "panel/DisplayText.h"
#include "tdcore/SharedTDs.h"

BENCH(DisplayText, "a million doubles with %.3f") {
    static std::vector<double> numbers(1000000);
    uint64_t random = 1;
    for (double& number : numbers) {
        random = random * 6364136223846793005 + 1442695040888963407;
        // The signed 64-bit range divided by 1e14 gives numbers of both signs, up to about
        // 92233.72.
        number = static_cast<double>(static_cast<int64_t>(random)) / 1e14;
    }
    bench.Ours([] {
        std::string text;
        for (const double number : numbers) {
            FormatDataForDisplay("%.3f", GetFloat64TDR(), &number, nullptr, &text);
            Keep(text);
        }
    });
    bench.Against("snprintf", [] {
        char text[400];
        for (const double number : numbers) {
            snprintf(text, sizeof text, "%.3f", number);
            Keep(text);
        }
    });
}
