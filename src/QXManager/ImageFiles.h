// Image files; what external code may call stands in the public header, with the layout of the pixels.
#pragma once
#include <string>
#include <string_view>

#include "qxrt/Files.h"
#include "qxrt/ImageFiles.h"
#include "qxrt/Rectangles.h"

class TextPath {  // the path of a file that is named by a C string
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

bool IsWindowDump(const uint8_t* start);  // start: the first 8 bytes of a file
MgErr ReadWindowDump(File file, int32_t* image);

void PutPNGChunk(std::string* out, const char (&type)[5], std::string_view data);
MgErr WritePNG(std::string* png, int32_t compression, uint32_t width, uint32_t height, int32_t depth,
               const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount);
MgErr WriteJPEG(std::string* jpeg, uint32_t quality, uint32_t width, uint32_t height, int32_t depth,
                const uint8_t* pixels, const uint32_t* colors);  // depth: 1, 4, 8 or 24
// Makes pixels with 32 bits, as images give them, opaque ones as these writers take them.
void ToFilePixels(uint8_t* pixels, size_t count);
// How to write an image as a file.
struct ImageFileOptions {
    bool isJPEG = false;
    int32_t depth = 24, quality = 80, compression = -1;  // quality and compression: as WriteJPEG and WritePNG take them
};
MgErr IImageToFile(int32_t image, const ImageFileOptions& options, std::string* file);
// Reads a PNG file. Pixels and colours may both be null: then only their sizes are told. Answers kErrBadArg for a file
// that is too short for the size it claims. withAlpha: images with transparent colours get 32 bits for each pixel.
MgErr ReadPNG(std::string_view png, PNGInfo* info, uint8_t* pixels, uint32_t* colors, bool withAlpha = false);
// Makes an image of a part of a PNG file with transparent pixels, behind which other things show. One that is black alone
// takes the colours that it is drawn in.
MgErr ICreateFromPNGPart(std::string_view png, const Rect& part, int32_t* image);
MgErr ReadImageFile(Path path, std::string* data);  // reads all of a PNG, MNG or JPEG file; of any other only the start

// Writes a PNG file into the handle, which becomes exactly as large.
MgErr QXImageDataToPNGHandle(UHandle png, int32_t compression, uint32_t width, uint32_t height, int16_t depth,
                             const uint8_t* pixels, const uint32_t* colors, uint32_t colorCount, uint32_t* size);
