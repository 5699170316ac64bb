#include <regex>
#include <string>

#include "Bench.h"
#include "execsupp/TextResults.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/TextFunctions.h"

BENCH(RegExpReplaceAll, "every number in 1 MB of text put in brackets, 80000 times") {
    static std::string text;
    while (text.size() < 1000000) text += "channel " + std::to_string(text.size() % 1000) + ",";
    bench.Ours([] {
        LStrHandle subject = nullptr, pattern = nullptr, replacement = nullptr;
        SetText(&subject, text);
        SetText(&pattern, "([0-9]+)");
        SetText(&replacement, "[$1]");
        RegExpReplace(pattern, replacement, &subject, 0, 0, 0, 0, 1, nullptr, nullptr);
        for (LStrHandle handle : {subject, pattern, replacement}) DSDisposeHandle(reinterpret_cast<UHandle>(handle));
    });
    bench.Against("std::regex_replace", [] {
        const std::string replaced = std::regex_replace(text, std::regex("([0-9]+)"), "[$1]");
        Keep(replaced.data());
    });
}
