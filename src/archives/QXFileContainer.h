// Files wherever they lie: on the disk or in a container, that is a packed library, a zip file or a VI archive. Finds
// out which one a path leads into and asks it. FExistsUseContainer and FileInContainer stand in the public header.
#pragma once
#include "archives/QXZip.h"

enum ContainerKind : uint32_t {
    kNoContainer = 0,
    kInArchive = FourCC("QXAR"),
    kInZip = FourCC("QXZP"),
    kInPackedLibrary = FourCC("LIBP")
};

uint32_t ContainerKindOfPath(const PathRef& path);  // by what the path leads through; the file need not exist
// All of a file, or 7. Packed libraries may be loaded in several contexts.
MgErr ReadFileUseContainer(const PathRef& path, uint64_t context, UHandle* bytes);
// Empty when the path does not lie in the container.
PathRef RelativePathInContainer(const PathRef& container, const PathRef& path);
// A CPStr, and 8 bytes for each name. exists is what FExistsUseContainer answers, or 0; archives open in the given
// mode.
MgErr ListContainerDirectory(const PathRef& path, UHandle names, UHandle records, int32_t exists, uint32_t mode,
                             uint32_t options);
// Opened as a resource file; with a valid path in extractTo it is extracted there first.
MgErr ContainerExtractResourceFile(uint32_t kind, const PathRef& path, const PathRef& extractTo, ZipExtracted* out);
MgErr CreateContainerDir(const PathRef& path);

// Open resource files that hold others, in an embedded zip or as a VI archive. A kind of 0 asks both and then tells
// which one it was.
MgErr GetContainerFileItemInfo(uint32_t file, const PathRef& item, uint32_t* kind, ArchivedFileInfo* info);
MgErr ItemExistsInContainerFile(uint32_t file, const PathRef& container, const PathRef& item, uint32_t* kind,
                                uint32_t* type);
MgErr OpenContainerFileItem(uint32_t file, const PathRef& item, ZipExtracted* out, uint32_t kind, bool raw);
// 12 bytes for each name.
MgErr ListContainerFileContents(uint32_t file, UHandle names, UHandle records, int32_t order, uint32_t options);
