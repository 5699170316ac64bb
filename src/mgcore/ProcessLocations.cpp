#include "mgcore/ProcessLocations.h"

#include <dlfcn.h>

#include <climits>
#include <cstdlib>
#include <cstring>

static_assert(kProcessPathSize >= PATH_MAX);

int32_t GetSharedLibPath(char* out, const void* address) {
    Dl_info info;
    if (!dladdr(address, &info) || !info.dli_fname) return 0;
    if (realpath(info.dli_fname, out)) return 1;
    const size_t length = strnlen(info.dli_fname, kProcessPathSize - 1);
    memcpy(out, info.dli_fname, length);
    out[length] = 0;
    return 1;
}
