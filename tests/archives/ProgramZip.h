// The file of an application that was built without an image: its programs lie in a zip.
#pragma once
#include <minizip/zip.h>

#include <string>
#include <utility>
#include <vector>

#include "TempFolder.h"
#include "archives/QXZip.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResFiles.h"

// With their folders. The one with a comment begins the program.
inline std::string MakeZip(const TempFolder& folder, const std::vector<std::pair<const char*, std::string>>& files) {
    void* zip = nullptr;
    EXPECT_EQ(0, ZipOpen(&zip, P(folder / "made.zip"), kZipCreate));
    for (const auto& [name, bytes] : files) {
        // The comparison is between pointers, not letters. It holds for the first entry, and would
        // also hold for a later one that was given the same pointer.
        const char* const comment = name == files[0].first ? "first" : nullptr;
        EXPECT_EQ(0, zipOpenNewFileInZip(zip, name, nullptr, nullptr, 0, nullptr, 0, comment, Z_DEFLATED, 6));
        EXPECT_EQ(0, zipWriteInFileInZip(zip, bytes.data(), static_cast<unsigned>(bytes.size())));
        EXPECT_EQ(0, zipCloseFileInZip(zip));
    }
    EXPECT_EQ(0, ZipCloseWriter(zip));
    return folder.Read("made.zip");
}
inline void WriteFileWithZip(const std::string& name, std::string zip) {
    uint32_t file = 0;
    const AutoPath path(P(name));
    // The scrambling happens in place, which is why the zip is taken by value: the caller's copy
    // stays readable. It must come before the bytes are copied into the resource.
    ZipScramble(reinterpret_cast<uint8_t*>(zip.data()), zip.size());
    EXPECT_EQ(0, RCreateFile(path, 1, FourCC("QRNX"), FourCC("QXAR"), 0600));
    EXPECT_EQ(0, ROpenFile(path, 0, &file, nullptr, nullptr));
    EXPECT_EQ(0, RAdd(HandleOf(zip), file, kEmbeddedZipType, 0, nullptr));
    EXPECT_EQ(0, RCloseFile(file));
}
inline void WriteProgramWithZip(const std::string& program, const std::string& zip) {
    WriteFileWithZip(program, zip);
    // This needs the file that the call above made, since the 16 bytes are appended behind the
    // finished resource file. The length is written out because the literal holds zeros, and a
    // search for its end would stop after the four letters.
    std::ofstream(program, std::ios::app | std::ios::binary).write("APPB\0\0\0\4\0\0\0\1\0\0\0\0", 16);
}
