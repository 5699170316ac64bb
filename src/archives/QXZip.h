// Zip files as folders: /dir/Pack.zip/sub/A.vi is the entry sub/A.vi of /dir/Pack.zip. VI archives among the entries
// lead on: /dir/Pack.zip/Lib.vpk/A.vi. Resource files may carry such a zip as well; there the case of names does not
// matter.
#pragma once
#include <vector>

#include "archives/ArchiveDirectory.h"
#include "mgcore/PathRef.h"
#include "qxrt/Archives.h"

constexpr uint32_t kZipType = FourCC("QXZP"), kFolderType = FourCC("hdsk");

using ZipReader = void*;  // a zip that is open for reading
struct ZipDirectory;      // where the entries of an embedded zip are

// ---- Paths

bool ZipIsZipName(const std::string& name);  // ends in ".zip", exactly so
// Appends what leads up to the first zip name to zip, the rest to inner; without such a name inner becomes absolute.
// Folders may have zip names, too.
MgErr ZipDividePath(const PathRef& path, PathRef* zip, PathRef* inner);

// ---- Open zips

enum ZipMode : int32_t { kZipAppend = 0, kZipRead = 1, kZipCreate = 2 };
MgErr ZipOpen(void** zip, const PathRef& path, int32_t mode);
MgErr ZipCloseReader(ZipReader reader);
MgErr ZipCloseWriter(void* writer);  // only what this answers tells that everything has been written

// What an extraction hands out, to the caller: bytes as they are, or the number of an open resource file.
struct ZipExtracted {
    UHandle bytes = nullptr;
    uint32_t file = 0;
    uint32_t type = 0;
};

// Inner paths are relative. The directory is null for zips on disk. kErrNotFound: there is no such entry.
MgErr ZipFileExistsInOpenZip(ZipReader reader, const PathRef& inner, const ZipDirectory* directory = nullptr);
MgErr ZipFileInfo(ZipReader reader, const PathRef& inner, ArchivedFileInfo* info,
                  const ZipDirectory* directory = nullptr);
// With a valid destination the bytes go to that file, and raw ones only there. Project files always come as bytes.
MgErr ZipExtractFile(ZipReader reader, const PathRef& inner, const PathRef& destination, ZipExtracted* out, bool raw,
                     const ZipDirectory* directory = nullptr);
// A VI archive; without a reader the path is that of a file in a zip on disk. The type may be null.
MgErr ZipOpenResFileInZip(ZipReader reader, uint32_t* file, const PathRef& path, uint32_t mode, uint32_t* type,
                          const ZipDirectory* directory = nullptr);
// What lies directly in a folder, in the zip's order: a CPStr, and 8 bytes for each name: flags and type. Only what has
// an entry of its own is there.
constexpr uint32_t kZipFolderFlag = 0x80;  // beside kDirEntryNoFolder and kDirEntryTyped
MgErr ZipListFolderEntries(ZipReader reader, const PathRef& folder, UHandle names, UHandle records);

// ---- By absolute path

MgErr FileInZip(const PathRef& path);                                                 // without looking into archives
MgErr ZipFGetInfo(const PathRef& path, ArchivedFileInfo* info, int32_t* isReadOnly);  // which may be null
MgErr ZipExtractFileByPath(const PathRef& path, const PathRef& destination, ZipExtracted* out, bool raw = false);
MgErr ZipListDir(const PathRef& path, UHandle names, UHandle records);  // of a zip or a folder in one

// Makes a folder in a zip that exists, or in a VI archive in it. 0 as well when something of that name is there. The
// zip is changed as a copy, which replaces its bytes when it is complete.
MgErr ZipCreateDir(const PathRef& path);

// ---- Zips in open resource files

MgErr ZipEmbeddedFileExists(uint32_t file, const PathRef& inner);
MgErr ZipEmbeddedFileInfo(uint32_t file, const PathRef& inner, ArchivedFileInfo* info);
MgErr ZipExtractEmbeddedFile(uint32_t file, const PathRef& inner, const PathRef& destination, ZipExtracted* out,
                             bool raw);
// All entries with their whole names, as a CPStr and 12 bytes for each: 16 for one that has a comment, its type, and 0.
enum ZipOrder : int32_t { kZipAsStored = 0, kZipByName = 1, kZipCommentedFirst = 2, kZipCommentedLast = 3 };
MgErr ZipListEmbeddedDir(uint32_t file, UHandle names, UHandle records, int32_t order);
// Of each entry with a comment: that, and its whole name; as they are stored.
MgErr ZipListEmbeddedComments(uint32_t file, std::vector<std::pair<std::string, std::string>>* entries);
void ZipDirCacheForget(uint32_t file);  // when the resource file is closed
void ZipDirCacheClear();
// The bytes of an embedded zip are stored scrambled. Both work in place.
void ZipScramble(uint8_t* bytes, size_t size);
void ZipUnscramble(uint8_t* bytes, size_t size);
constexpr uint32_t kEmbeddedZipType = FourCC("QXzp");  // the resource, with id 0
