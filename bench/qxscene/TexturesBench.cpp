// Textures of 3-D scenes, with the stand-in library of the tests.
#include <gtest/gtest.h>

#include <dlfcn.h>

#include <cstring>
#include <memory>

#include "Bench.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/ImageData.h"
#include "qxscene/SceneAppServer.h"
#include "typedesc/Table.h"

BENCH(SceneTexture, "2048 by 2048 pixels become a texture") {
    // Each pixel takes 4 bytes: 4 * 2048 * 2048 = 16,777,216.
    constexpr int32_t kSize = 2048, kBytes = 4 * kSize * kSize;
    static void* const library = dlopen((BuiltFolder() + "../tests/libQXSceneGraph.so").c_str(), RTLD_NOW);
    // Static, like the texture below, because the measured lambdas capture nothing. The handle has
    // room for a 4-byte length in front of the pixels.
    static ImageData data = {0, 32, DSNewHClr(kBytes + sizeof(int32_t)), nullptr, nullptr, 0, 0, kSize, kSize};
    // Writes that length, which doesn't count its own 4 bytes.
    std::memcpy(*data.image, &kBytes, sizeof kBytes);
    static SceneTexture* const texture = library ? ScnCreateTexture() : nullptr;
    if (!texture) abort();
    bench.Ours([] {
        PropEntry entry;
        entry.flags = 0;
        entry.id = 0x022C3800;
        entry.data = &data;
        if (ScnTextureProperty(*texture, entry)) abort();
    });
    // Half of our time goes into the library's image, which gets new memory each time.
    bench.Against("a loop that turns the bytes", [] {
        const std::unique_ptr<uint8_t[]> out(new uint8_t[kBytes]());
        const uint8_t* from = *data.image + sizeof(int32_t);
        // Moves the first byte of each pixel to its end, so that 1, 2, 3, 4 becomes 2, 3, 4, 1.
        // The source starts after the length.
        for (uint8_t* to = out.get(); to != out.get() + kBytes; to += 4, from += 4) {
            to[0] = from[1];
            to[1] = from[2];
            to[2] = from[3];
            to[3] = from[0];
        }
        Keep(out[kBytes / 2]);
    });
}
