/*
 * Times finding and replacing all numbers in 1 MB of text against std::regex. The text is built
 * once and shared; each run of ours copies it into a new handle, so a replacement in place doesn't
 * change the input of the next run.
 */
#include <regex>
#include <string>

#include "Bench.h"
#include "execsupp/TextResults.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/TextFunctions.h"

// The number in each piece is the length so far modulo 1000: "channel 0," has ten characters, so
// "channel 10," and "channel 21," follow. Later calls find the text long enough and add nothing.
static const std::string& LongText() {
    static std::string text;
    while (text.size() < 1000000) text += "channel " + std::to_string(text.size() % 1000) + ",";
    return text;
}

BENCH(MatchRegExp, "every number in 1 MB of text found, one after the other") {
    static const std::string& text = LongText();
    bench.Ours([] {
        LStrHandle subject = nullptr, pattern = nullptr;
        const UHandle result = DSNewHandle(0);
        SetText(&subject, text);
        SetText(&pattern, "[0-9]+");
        // The third int32 of the result tells where to search on, and a negative one ends the
        // loop. The handle is followed anew each time, as its block may move.
        for (int32_t at = 0; at >= 0; at = reinterpret_cast<const int32_t*>(*result)[2])
            MatchRegExp(pattern, subject, 0, 0, 0, at, result);
        DSDisposeHandle(result);
        for (LStrHandle handle : {subject, pattern}) DSDisposeHandle(reinterpret_cast<UHandle>(handle));
    });
    bench.Against("std::regex_iterator", [] {
        const std::regex pattern("[0-9]+");
        Keep(std::distance(std::sregex_iterator(text.begin(), text.end(), pattern), {}));
    });
}

BENCH(RegExpReplaceAll, "every number in 1 MB of text put in brackets, 80000 times") {
    static const std::string& text = LongText();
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
