// An image that moves.
#pragma once
#include <string>

#include "TempFolder.h"
#include "qxrt/Images.h"
#include "qxrt/Paths.h"

// Blue and green in turn, for ever.
inline int32_t BlinkingImage() {
    using namespace std::string_literals;
    const TempFolder folder;
    // The s suffix keeps the zero bytes: as plain C strings these would end at their first \0. The
    // control block is held apart because it goes before both frames.
    const std::string colors = "\xFF\0\0\0\xFF\0\0\0\xFF\0\0\0"s, control = "!\xF9\4\0\x0A\0\0\0"s;
    const std::string name =
        folder.Write("image", "GIF89a\2\0\1\0\x91\0\0"s + colors + "!\xFF\xBNETSCAPE2.0\3\1\0\0\0"s + control +
                                  ",\0\0\0\0\2\0\1\0\0\2\2\x84\x0A\0"s + control + ",\1\0\0\0\1\0\1\0\0\2\2\x4C\1\0;"s);
    Path path = nullptr;
    int32_t image = 0;
    EXPECT_EQ(kErrNone, FFileSystemCStrToPath(name.c_str(), &path));
    EXPECT_EQ(kErrNone, IGetFile(path, &image, 0));
    // The path is only needed for loading, so it is freed before the image is returned.
    FDestroyPath(&path);
    return image;
}
