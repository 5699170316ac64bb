#include <cstdio>
#include <string>
#include <vector>

#include "Bench.h"
#include "heapobjs/DisplayText.h"
#include "tdcore/SharedTDs.h"

static void Compare(Bench& bench, const char* format, const char* plainFormat) {
    static std::vector<double> numbers(1000000);
    uint64_t random = 1;
    for (double& number : numbers) {
        random = random * 6364136223846793005 + 1442695040888963407;
        number = static_cast<double>(static_cast<int64_t>(random)) / 1e14;
    }
    bench.Ours([=] {
        std::string text;
        for (const double number : numbers) {
            FormatDataForDisplay(format, GetFloat64TDR(), &number, nullptr, &text);
            Keep(text);
        }
    });
    bench.Against("snprintf", [=] {
        char text[400];
        for (const double number : numbers) {
            snprintf(text, sizeof text, plainFormat, number);
            Keep(text);
        }
    });
}

BENCH(DisplayText, "a million doubles with %.3f") {
    Compare(bench, "%.3f", "%.3f");
}
BENCH(DisplayTextAsUsual, "a million doubles as panels show them, with %#_g") {
    Compare(bench, "%#_g", "%g");
}
