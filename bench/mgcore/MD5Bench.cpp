/*
 * Times the MD5 digest of 100 MB against the one in OpenSSL, which is loaded at run time.
 */
#include "mgcore/MD5.h"

#include <dlfcn.h>

#include <vector>

#include "Bench.h"

BENCH(MD5Digest, "the digest of 100 MB") {
    static const std::vector<uint8_t> bytes(100000000, 'x');
    bench.Ours([] { Keep(MD5Of(bytes.data(), bytes.size())); });
    using Digest = unsigned char* (*)(const unsigned char* bytes, size_t length, unsigned char* digest);
    void* const library = dlopen("libcrypto.so.3", RTLD_NOW);
    // Without the library or its MD5 symbol, the comparison is left out and ours still runs.
    if (const auto digest = library ? reinterpret_cast<Digest>(dlsym(library, "MD5")) : nullptr)
        bench.Against("OpenSSL", [digest] {
            uint8_t out[16];
            digest(bytes.data(), bytes.size(), out);
            Keep(out);
        });
}
