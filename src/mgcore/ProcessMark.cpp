#include "mgcore/ProcessMark.h"

#include <sys/stat.h>
#include <unistd.h>

std::string ProcessMark() {
    constexpr ino_t kMachine = 0xEFFFFFFC;  // the number of the machine's own namespace on every system
    struct stat numbering;
    std::string mark = std::to_string(getpid());
    if (!stat("/proc/self/ns/pid", &numbering) && numbering.st_ino != kMachine)
        mark += '-' + std::to_string(numbering.st_ino);
    return mark;
}
