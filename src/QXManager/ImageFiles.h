// Image files; what external code may call stands in the public header, with the layout of the pixels.
#pragma once
#include <string>
#include <string_view>

#include "qxrt/Files.h"
#include "qxrt/ImageFiles.h"

class TextPath {  // of the name of a file
public:
    explicit TextPath(const char* text) : m_error(text ? FFileSystemCStrToPath(text, &m_path) : kErrBadArg) {}
    ~TextPath() { FDestroyPath(&m_path); }
    TextPath(const TextPath&) = delete;
    TextPath& operator=(const TextPath&) = delete;
    MgErr Error() const { return m_error; }
    Path Get() const { return m_path; }

private:
    Path m_path = nullptr;
    MgErr m_error;
};

struct PNGInfo {
    uint32_t width, height, rowBytes;
    uint16_t depth;  // 1, 4, 8, 24 or 32
    uint32_t colorCount;
};

bool IsWindowDump(const uint8_t* start);  // of its first 8 bytes
MgErr ReadWindowDump(File file, int32_t* image);

void PutPNGChunk(std::string* out, const char (&type)[5], std::string_view data);
MgErr WritePNG(std::string* png, int32_t compression, uint32_t width, uint32_t height, int32_t depth,
               const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount);
MgErr WriteJPEG(std::string* jpeg, uint32_t quality, uint32_t width, uint32_t height, int32_t depth,
                const uint8_t* pixels, const uint32_t* colors);  // depth: 1, 4, 8 or 24
// The file that an image makes.
struct ImageFileOptions {
    bool isJPEG = false;
    int32_t depth = 24, quality = 80, compression = -1;  // the last two as their writers have them
};
MgErr IImageToFile(int32_t image, const ImageFileOptions& options, std::string* file);
// Pixels and colours may both be null: then it only tells their sizes. 1 for a file that is too short for what it
// claims. withAlpha: an image with transparent colours has 32 bits for each pixel.
MgErr ReadPNG(std::string_view png, PNGInfo* info, uint8_t* pixels, uint32_t* colors, bool withAlpha = false);
MgErr ReadImageFile(Path path, std::string* data);  // all of it; of a file that is no PNG, MNG or JPEG only the start

// The handle gets exactly the file's bytes.
MgErr QXImageDataToPNGHandle(UHandle png, int32_t compression, uint32_t width, uint32_t height, int16_t depth,
                             const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount, uint32_t* size);
