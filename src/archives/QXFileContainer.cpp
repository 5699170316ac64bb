/*
 * Finds, lists, opens and extracts files that lie inside a packed library, a zip or an archive,
 * and hands each request to the code for that kind of holder. The functions that take a whole path
 * look for a real file or the application's image first, or judge by the name of the parent. Those
 * that take the number of an open file try its zip and its archive contents in turn. A kind found
 * by one call can be passed to another, which then needn't search.
 */
#include "archives/QXFileContainer.h"

#include <cstring>

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "archives/ArchiveReading.h"
#include "archives/OpenArchives.h"
#include "archives/QXLibp.h"
#include "context/BoundFile.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Errors.h"

namespace {

// The same numbers that FExists gives: 1 for a file, 2 for a folder.
int32_t ExistsAs(const ArchivedFileInfo& info) {
    return info.type == kFolderType ? 2 : 1;
}

// The last name, as archives take it.
struct ItemName {
    uint8_t text[256] = {};
    // Must be looked at before the text is used; the functions below return it without asking the
    // archive.
    MgErr error;
    explicit ItemName(const PathRef& item) : error(FNamePtr(AutoPath(item), text)) {}
};

// That of the application into which the path leads; null when there is none.
std::shared_ptr<BIMGLoader> FindApplicationImage(const PathRef& path) {
    const std::shared_ptr<BIMGLoader> image = FindImageOfItem(path);
    // Packed libraries have their own functions and are left to them. An image whose directory
    // cannot be loaded counts as none, so that the search goes on with the other holders.
    return image && !image->IsPackedLibrary() && !image->LoadTo(BIMGLoader::kDirectory) ? image : nullptr;
}

}  // namespace

int32_t FExistsUseContainer(Path path, uint32_t* kind, uint32_t) {
    // A real file or folder leaves the caller's kind untouched. ReadFileUseContainer relies on
    // this: its kNoContainer survives and means a plain file.
    if (const int32_t exists = FExists(path)) return exists;
    if (!FIsAbsPath(path)) return 0;
    // On entry the kind may narrow the search to one holder; null or 0 searches them in turn,
    // archives last.
    const uint32_t only = kind ? *kind : 0;
    int32_t exists = 0;
    uint32_t found = 0;
    TryMgErr([&] {
        ArchivedFileInfo info = {};
        // When the path leads into the application's image, the image has the last word: an item
        // that it doesn't list is not looked for elsewhere.
        if (const std::shared_ptr<BIMGLoader> image = FindApplicationImage(*path)) {
            if (!image->GetItemInfo(*path, &info)) exists = ExistsAs(info);
            found = kInZip;
            return;
        }
        if (only != kInArchive && only != kInZip) {
            const bool isInside = QXLibpPathInQXLibp(*path);
            if (isInside && !QXLibpFGetInfo(*path, &info)) {
                exists = ExistsAs(info);
                found = kInPackedLibrary;
                return;
            }
            if (!isInside && only == kInPackedLibrary) return;
        }
        if (only != kInArchive) {
            if (!ZipFGetInfo(*path, &info, nullptr)) {
                exists = ExistsAs(info);
                found = kInZip;
                return;
            }
            if (only == kInZip) return;
        }
        exists = PathIsArchivedFile(path);
        found = kInArchive;
    });
    // Written only on success. What throws leaves exists at 0, so it is reported as absent and the
    // kind stays as it was.
    if (kind && exists) *kind = found;
    return exists;
}

MgErr FileInContainer(Path path, uint32_t* type, uint32_t) {
    if (type) *type = 0;
    if (FDepth(path) <= 0) return kErrNotFound;
    return TryMgErr([&]() -> MgErr {
        ArchivedFileInfo info = {};
        // Passes the error through and sets the type only on success; after a failure the caller
        // sees the 0 from the start.
        const auto answer = [&](MgErr err) {
            if (!err && type) *type = info.type;
            return err;
        };
        if (const std::shared_ptr<BIMGLoader> image = FindApplicationImage(*path))
            return answer(image->GetItemInfo(*path, &info));
        PathRef parent = path->Parent();
        const std::string& holder = parent.ElementName();
        // Names decide here, not contents: a real file that is named neither as a zip nor as a
        // packed library is taken for an archive, which is asked for the last name of the path.
        if (FExists(&parent) == 1 && !ZipIsZipName(holder) && !QXLibpIsPackedLibraryName(holder)) {
            const ItemName name(*path);
            return name.error ? name.error : FileInArchive(&parent, name.text, type);
        }
        if (QXLibpPathInQXLibp(*path)) return answer(QXLibpFGetInfo(*path, &info));
        // This call gives no type, so it is derived from the extension.
        const MgErr err = FileInZip(*path);
        if (!err && type) *type = PathStringTypeFromExtension(path->ElementName());
        return err;
    });
}

uint32_t ContainerKindOfPath(const PathRef& path) {
    // What exists on disk is in no container, and below depth 2 there is no room for both a holder
    // and an item.
    if (!path.IsAPath() || path.Depth() < 2 || FExists(AutoPath(path))) return kNoContainer;
    PathRef parent = path.Parent();
    if (FExists(&parent) == 1) {
        const std::string& name = parent.ElementName();
        return QXLibpIsPackedLibraryName(name) ? kInPackedLibrary : ZipIsZipName(name) ? kInZip : kInArchive;
    }
    // The parent is no real file when the item lies in a folder inside the holder. With a holder
    // at depth 2 and the item at depth 4, the parent at depth 3 is itself inside, so the path
    // functions are asked.
    return QXLibpPathInQXLibp(parent) ? kInPackedLibrary : ZipPathInZip(&parent) ? kInZip : kNoContainer;
}

MgErr ReadFileUseContainer(const PathRef& path, uint64_t context, UHandle* bytes) {
    *bytes = nullptr;
    PathRef inner;  // of the application that runs; its image doesn't list all that it has
    const std::shared_ptr<IBoundFile> application = FindBoundFile(path, &inner);
    // A failure here is not final; the search goes on below as for other paths.
    if (application && !application->ExtractItemToHandle(inner, bytes)) return kErrNone;
    const AutoPath file(path);
    uint32_t holder = kNoContainer;
    // Only 1 will do: a folder, 2, has no bytes to read and is reported as not found.
    if (FExistsUseContainer(file, &holder, 0) != 1) return kErrNotFound;
    if (holder == kNoContainer) return ReadWholeFile(file, bytes);
    if (holder == kInArchive) return ExtractArchivedFileToHandle(file, bytes, nullptr);
    if (holder == kInPackedLibrary) return QXLibpExtractItemToHandle(path, context, bytes);
    ZipExtracted read;
    const MgErr err = ZipExtractFileByPath(path, PathRef(), &read, true);
    *bytes = read.bytes;
    // Success without bytes also counts as not found, so kErrNone from the zip comes with a
    // handle.
    return err || *bytes ? err : MgErr{kErrNotFound};
}

// Gives not-a-path when either path is none or the item lies outside; ItemExistsInContainerFile
// checks for that before it asks the zip.
PathRef RelativePathInContainer(const PathRef& container, const PathRef& path) {
    if (!container.IsAPath() || !path.IsAPath() || !path.IsWithin(container)) return PathRef();
    return container.GetRelativePathFromThisToThat(path, PathRef::kExact);
}

MgErr ListContainerDirectory(const PathRef& path, UHandle names, UHandle records, int32_t exists, uint32_t mode,
                             uint32_t options) {
    if (!path.IsAPath() || !names) return kErrBadArg;
    const AutoPath asked(path);
    // 0 means that the caller hasn't looked yet; otherwise its answer saves a second search.
    if (!exists) exists = FExistsUseContainer(asked, nullptr, 0);
    if (QXLibpIsPackedLibraryName(path.ElementName())) {
        DbgMsg(kDWarn) << "QXLibp Traverse Directory List: Functionality Unsupported. File A CAR";
        // The names become a bare count of zero and the records become empty, which reads as an
        // empty folder.
        if (DSSetHandleSize(names, sizeof(int32_t)) || (records && DSSetHandleSize(records, 0))) return kErrNoMemory;
        std::memset(*names, 0, sizeof(int32_t));
        return kErrNone;  // those who walk through folders go on
    }
    if (ZipIsZipName(path.ElementName()) || exists == 2) return ZipListDir(path, names, records);
    // An archive that itself lies in a zip is opened for reading, whatever mode was asked for. It
    // stays open, with the archive lock held, until the entries have been listed.
    const OpenedArchive archive(asked, ZipPathInZip(asked) ? uint32_t{kOpenArchiveToRead} : mode);
    return archive.Error() ? archive.Error()
                           : ArchiveListEntries(archive.RefNum(), names, nullptr, records, kAsStored, options, nullptr);
}

MgErr ContainerExtractResourceFile(uint32_t kind, const PathRef& path, const PathRef& extractTo, ZipExtracted* out) {
    if (!out) return kErrBadArg;
    *out = {};
    if (kind == kInArchive)
        return OpenArchivedFileAsResFile(AutoPath(path), AutoPath(extractTo), &out->file, &out->type);
    if (kind == kInPackedLibrary) return QXLibpOpenItemResFile(path, 0, &out->file, &out->type);
    return kind == kInZip ? ZipExtractFileByPath(path, extractTo, out) : MgErr{kErrNotFound};
}

MgErr CreateContainerDir(const PathRef& path) {
    return ZipCreateDir(path);
}

MgErr GetContainerFileItemInfo(uint32_t file, const PathRef& item, uint32_t* kind, ArchivedFileInfo* info) {
    if (!kind || !info) return kErrBadArg;
    // A kind of 0 tries the zip first and then the archive, and is replaced by the one that had
    // the item. With kInZip the zip's error is final.
    if (*kind != kInArchive) {
        const MgErr err = ZipEmbeddedFileInfo(file, item, info);
        if (!err && !*kind) *kind = kInZip;
        if (!err || *kind == kInZip) return err;
    }
    const ItemName name(item);
    const MgErr err = name.error ? name.error : GetADEntryFileInfo(file, name.text, info);
    if (!err && !*kind) *kind = kInArchive;
    return err;
}

MgErr ItemExistsInContainerFile(uint32_t file, const PathRef& container, const PathRef& item, uint32_t* kind,
                                uint32_t* type) {
    if (!kind || !type) return kErrBadArg;
    *kind = *type = 0;
    if (!item.IsOfRootKind(PathRef::kAbsolute) || !item.IsWithin(container)) return kErrBadArg;
    const ItemName name(item);
    // The archive comes first here, and is asked for the last name alone; the zip gets the path
    // relative to the container.
    MgErr err = name.error ? name.error : GetADEntryInfo(file, name.text, type, nullptr, nullptr);
    if (!err) {
        *kind = kInArchive;
        return err;
    }
    const PathRef inner = RelativePathInContainer(container, item);
    // If there is no relative path, the archive's error stays and is returned.
    if (inner.IsAPath()) err = ZipEmbeddedFileExists(file, inner);
    if (!err) {
        *kind = kInZip;
        *type = PathStringTypeFromExtension(item.ElementName());
    }
    return err;
}

MgErr OpenContainerFileItem(uint32_t file, const PathRef& item, ZipExtracted* out, uint32_t kind, bool raw) {
    if (!file || !item.IsAPath() || !out) return kErrBadArg;
    *out = {};
    if (kind != kInZip) {
        const ItemName name(item);
        MgErr err = name.error;
        if (!err)
            err = raw ? ArchiveExtractResourceHandle(file, name.text, &out->bytes)
                      : OpenEntryAsResFileByName(file, name.text, nullptr, &out->file);
        // With kInArchive the archive's error is final; with an open kind a failure leads on to
        // the zip.
        if (!err || kind == kInArchive) return err;
    }
    return ZipExtractEmbeddedFile(file, item, PathRef(), out, raw);
}

MgErr ListContainerFileContents(uint32_t file, UHandle names, UHandle records, int32_t order, uint32_t options) {
    if (!names) {
        DbgMsg(kDPrintf) << "NULL contentsList";
        return kErrBadArg;
    }
    const MgErr err = ZipListEmbeddedDir(file, names, records, order);
    // Only kErrNotInFile leads on to the archive; other errors of the zip are returned. The
    // records go into another parameter than in ListContainerDirectory, so the two calls are not
    // interchangeable.
    return err == kErrNotInFile ? ArchiveListEntries(file, names, records, nullptr, order, options, nullptr) : err;
}
