/*
 * Times how fast 100 MB of zeros from a child process arrive through the runtime's pipe functions
 * and through popen. Both sides ask for at most 1 MiB a read, add up what they get and abort when
 * the total is wrong, so a short transfer can't pass for a fast one.
 */
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "Bench.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Strings.h"
#include "qxrt/SystemExec.h"
#include "qxrt/Time.h"

BENCH(CommandPipe, "100 MB through a pipe from a command") {
    static constexpr char kCommand[] = "head -c 100000000 /dev/zero";
    constexpr size_t kBytes = 100000000;
    bench.Ours([] {
        AutoDSHandle<LStrHandle> command, data;
        LStrFromPtr(command.Var(), sizeof kCommand - 1, kCommand);
        int32_t read, write, errors, process;
        MgErr err;
        OpenSysCommandPipe_Unix(command.Get(), kReadFromCommand, 0, &read, &write, &errors, &process, &err);
        size_t total = 0;
        uint32_t count = 0;
        uint8_t ended = 0;
        while (!err && !ended) {
            ReadFromPipe_Unix(read, 1 << 20, data.Var(), &count, &ended, &err);
            // Added before ended is tested, because the last read may bring data too.
            total += count;
        }
        if (total != kBytes) abort();
        ClosePipe_Unix(read, &err);
    });
    bench.Against("popen and fread", [] {
        static std::vector<char> buffer(1 << 20);
        FILE* const pipe = popen(kCommand, "r");
        size_t total = 0;
        while (const size_t count = fread(buffer.data(), 1, buffer.size(), pipe)) total += count;
        if (total != kBytes) abort();
        pclose(pipe);
    });
}
