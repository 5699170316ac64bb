/*
 * Times SPrintf against snprintf and std::to_chars, for a line of mixed values and for doubles
 * with 17 digits. Each body writes the same 100000 values into one buffer on the stack, over and
 * over.
 */
#include <charconv>
#include <cstdio>
#include <cstring>

#include "Bench.h"
#include "mgcore/Strings.h"

static double Value(int i) { return i * 1234.56789 + 0.1; }

// Ours is slower than to_chars, which has no format to read.
BENCH(SPrintfMixed, "\"%d %s %.6f\" a hundred thousand times") {
    // SPrintf isn't told the size, so the buffer must hold the longest line: for i = 99999 that is
    // "99999 some text 123455554.532110", 32 characters.
    char text[128];
    bench.Ours([&] {
        for (int i = 0; i < 100000; i++) Keep(SPrintf(text, "%d %s %.6f", i, "some text", Value(i)));
    });
    bench.Against("snprintf", [&] {
        for (int i = 0; i < 100000; i++) Keep(snprintf(text, sizeof text, "%d %s %.6f", i, "some text", Value(i)));
    });
    bench.Against("to_chars, by hand", [&] {
        for (int i = 0; i < 100000; i++) {
            char* at = std::to_chars(text, text + 64, i).ptr;
            // Copies 11 characters without the closing zero, so the next number goes to at + 11:
            // for i = 42 the text is "42 some text 51851.951380".
            std::memcpy(at, " some text ", 11);
            Keep(std::to_chars(at + 11, text + sizeof text, Value(i), std::chars_format::fixed, 6).ptr);
        }
    });
}

// One digit before the point and 16 after it make 17, which is enough to tell any two doubles
// apart.
BENCH(SPrintf17Digits, "\"%.16e\": doubles that come back the same") {
    char text[128];
    bench.Ours([&] {
        for (int i = 0; i < 100000; i++) Keep(SPrintf(text, "%.16e", Value(i)));
    });
    bench.Against("snprintf", [&] {
        for (int i = 0; i < 100000; i++) Keep(snprintf(text, sizeof text, "%.16e", Value(i)));
    });
    bench.Against("to_chars", [&] {
        for (int i = 0; i < 100000; i++)
            Keep(std::to_chars(text, text + sizeof text, Value(i), std::chars_format::scientific, 16).ptr);
    });
}
