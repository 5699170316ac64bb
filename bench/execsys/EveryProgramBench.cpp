// Operations that every program uses.
#include <cstring>
#include <mutex>
#include <string>

#include "Bench.h"
#include "ExecServices.h"
#include "execsys/LoadedVI.h"
#include "execsys/ProxyCaller.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Arrays.h"
#include "qxrt/Strings.h"
#include "windows/MainLoop.h"

// Ours is slower: each step is a call that checks the handle; std::string needs none.
BENCH(ConcatStrings, "a million times ten characters behind a string") {
    bench.Ours([] {
        LStrHandle text = nullptr;
        for (int32_t i = 0, count = 0; i < 1000000; i++, count += 10) {
            // Gets the address of the handle, which is null in the first step. The text may move
            // as it grows, so the lines below follow the handle again and keep no pointer from the
            // step before.
            FlatStringResize(&text, count + 10);
            std::memcpy((*text)->str + count, "0123456789", 10);
            (*text)->cnt = count + 10;
        }
        DSDisposeHandle(reinterpret_cast<UHandle>(text));
    });
    bench.Against("std::string", [] {
        std::string text;
        for (int32_t i = 0; i < 1000000; i++) text.append("0123456789", 10);
        Keep(text.data());
    });
}
BENCH(ConcatShortStrings, "a new string of two short ones, a million times") {
    bench.Ours([] {
        for (int32_t i = 0; i < 1000000; i++) {
            LStrHandle text = nullptr;
            FlatStringResize(&text, 40);
            std::memcpy((*text)->str, "01234567890123456789", 20);
            std::memcpy((*text)->str + 20, "01234567890123456789", 20);
            (*text)->cnt = 40;
            DSDisposeHandle(reinterpret_cast<UHandle>(text));
        }
    });
    bench.Against("std::string", [] {
        const std::string a = "01234567890123456789";
        for (int32_t i = 0; i < 1000000; i++) {
            const std::string text = a + a;
            Keep(text.data());
        }
    });
}

static const int32_t kTimes = 1000000;
// The terminals have the order of the list given to LoadedVI in LoopWithSubVI: two inputs, then
// the sum.
static int64_t AddElement(DSHeader* program, QE*, int64_t) {
    Param<double>(program, 2) = Param<double>(program, 0) + Param<double>(program, 1);
    return kEndOfDiagram;
}
static double gElements[1024];
// Runs one iteration per entry: kDiagram starts the loop, and after each call the program goes on
// at kDiagram + 1. The callee's result on wire 2 then becomes the sum on wire 0, next to a new
// element on wire 1.
static int64_t LoopCalls(DSHeader* program, QE* element, int64_t state) {
    // Static because the function returns between iterations, so a local would be lost. Only one
    // run at a time can use it.
    static int32_t i;
    if (state == kDiagram) i = 0;
    // At the start, wire 2 may still hold the result of an earlier run, so the sum begins with 0.
    Wire<double>(program, 0, 0) = state == kDiagram ? 0 : Wire<double>(program, 0, 2);
    // The mask keeps the index within the 1024 elements: i = 1024 reads element 0 again.
    Wire<double>(program, 0, 1) = gElements[i & 1023];
    // Calls for i = 0 to 999999 and ends at 1000000, so a run makes exactly kTimes calls.
    return i++ < kTimes ? Call(program, element, 0, kDiagram + 1) : kEndOfDiagram;
}
// Without noinline and the empty asm, the compiler could inline the function or drop calls to it,
// and the loop would no longer measure calls.
[[gnu::noinline]] static double Add(double a, double b) {
    asm volatile("");
    return a + b;
}
BENCH(LoopWithSubVI, "a million iterations that read an array element and call a subVI with it") {
    const ExecServices services;
    // Acquired outside the block below, so that the programs and the proxy are gone before the
    // service is released.
    GetMainLoopService()->Acquire();
    {
        const TDImpPtr number = GetFloat64TDR();
        LoadedVI callee(AddElement, {{number, false}, {number, false}, {number, true}});
        LoadedVI caller(LoopCalls, {}, {&callee});
        callee.Init();
        caller.Init({&callee});
        MgErr err = 0;
        const auto proxy = ProxyCaller::Make(&err, &caller.vi);
        bench.Ours([&] { MustBe(!proxy->Call()); });
        bench.Against("a C function", [&] {
            double sum = 0;
            for (int32_t i = 0; i < kTimes; i++) sum = Add(sum, gElements[i & 1023]);
            Keep(sum);
        });
        static std::mutex mutex;
        // 15 of the 40 ns in a call let only one caller in at a time, as the mutex does. The rest goes into the
        // terminals of the callee, and into the way from the code of one program to that of the other and back.
        bench.Against("a C function with a mutex", [&] {
            double sum = 0;
            for (int32_t i = 0; i < kTimes; i++) {
                const std::lock_guard lock(mutex);
                sum = Add(sum, gElements[i & 1023]);
            }
            Keep(sum);
        });
    }
    GetMainLoopService()->Release();
}
