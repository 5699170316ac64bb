/*
 * Sorts paths into the kinds of files that programs consist of. A path first gives a four-letter
 * type, by its extension, by the file itself or by the container that holds it, and one table
 * turns the type into a kind. What comes out as a plain VI is then examined further, in memory or
 * else in its save record, because polymorphic VIs can have the same type.
 */
#include "linker/FileKind.h"

#include <string>

#include "archives/QXFileContainer.h"
#include "linker/VILinkObj.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/QXExcept.h"
#include "qxrt/Archives.h"
#include "qxrt/Errors.h"
#include "qxrt/Files.h"
#include "qxrt/Loading.h"
#include "qxrt/Resources.h"
#include "tdcore/QualifiedName.h"
#include "vi/SaveRecord.h"

bool IsTemplateFile(const std::string& name) {
    const uint32_t type = PathStringTypeFromExtension(name);
    return type == FourCC("sVIN") || type == FourCC("sVCC");
}
uint32_t FileKindFromType(uint32_t type) {
    // Several types may share a kind: "VIMA", "QXIN" and "sVIN" all give 2. A type without a row,
    // 0 included, ends as kOtherFile, so callers get no error for it.
    static constexpr struct {
        char type[5];
        uint8_t kind;
    } kKinds[] = {{"VIMA", kVIFile},
                  {"QXIN", kVIFile},
                  {"sVIN", kVIFile},
                  {"QXCC", kControlFile},
                  {"sVCC", kControlFile},
                  {"POLY", kPolymorphicVIFile},
                  {"QXPJ", kProjectFile},
                  {"RLIB", kLibraryFile},
                  {"LIBR", kLibraryFile},
                  {"CLIB", kClassFile},
                  {"QXXC", kXCtlFile},
                  {"XNDI", kXNodeFile},
                  {"XFun", 10},
                  {"QXSB", 13},
                  {"RMNU", kMenuFile},
                  {"LMNU", kLibraryMenuFile},
                  {"ALTH", 16},
                  {"QXAR", 17},
                  {"QXSC", kStatechartFile},
                  {"QLXS", 21},
                  {"LIBP", kPackedLibraryFile}};
    for (const auto& row : kKinds)
        if (FourCC(row.type) == type) return row.kind;
    return kOtherFile;
}

// Reads the save record of an open file.
static bool IsPolymorphic(uint32_t file) {
    UHandle record = nullptr;  // belongs to the file
    VISaveRecord read;
    return !RGet(file, kSaveRecord, 0, &record) &&
           !ReadSaveRecord(*record, static_cast<size_t>(DSGetHandleSize(record)), 0, &read) &&
           read.kind == kUnsupportedVI;
}

bool IsPolymorphicVI(const LinkIdentity& identity) {
    // The VI in memory decides when there is one, and its file isn't opened then.
    if (const VirtualInstrument* vi = GetLinkObjVI(LookupLinkObj(identity, kAnyVILink)))
        return vi->GetKind() == kUnsupportedVI;
    // Stays false when the file can't be opened or read, so a failure looks like a VI that isn't
    // polymorphic.
    bool answer = false;
    TryMgErr([&] {
        const PathRef path(identity.GetPath());
        ZipExtracted opened;
        // What isn't a file on disk may lie in a container and is extracted from there. Both ways
        // leave their result in opened.file, where 0 means failure.
        if (!path.IsFile())
            ContainerExtractResourceFile(ContainerKindOfPath(path), path, PathRef(), &opened);
        else if (ROpenFile(identity.GetPath(), 1, &opened.file, nullptr, nullptr))
            opened.file = 0;
        DSDisposeHandle(opened.bytes);
        if (!opened.file) return;
        answer = IsPolymorphic(opened.file);
        RCloseFile(opened.file);
    });
    return answer;
}

// The kind is kNoFile from the start, so it holds a defined value after the errors below too. The
// context is a number carried in a pointer and is only converted back here.
MgErr QXGetFileType(Path* given, uint32_t* kind, void* context) {
    if (!kind) return kErrBadArg;
    *kind = kNoFile;
    if (!given || !*given) return kErrNotFound;
    return TryMgErr([&]() -> MgErr {
        const PathRef path(*given);
        if (path.IsFolder()) return kErrNotFound;
        uint32_t type = PathStringTypeFromExtension(path.ElementName());
        if (path.Exists()) {
            // The extension goes first; the file is only asked for its type when the extension
            // says nothing.
            if (!type) RGetFileTypeCreator(*given, &type, nullptr);
        } else if (const MgErr err = FileInContainer(*given, &type, 0)) {
            if (err == kErrOtherFormat) return err;
            // Not on disk and in no container: it may still be a member inside a class file. For
            // /p/c/x.vi the parent /p/c must be a file, and this function, called for that parent,
            // must find a class.
            const AutoPath folder(path.Parent());
            Path holder = folder;
            uint32_t holderKind = kNoFile;
            if (!path.Depth() || !PathRef(folder).IsFile() || QXGetFileType(&holder, &holderKind, nullptr) ||
                holderKind != kClassFile)
                return kErrNotFound;
            *kind = kFileInClassFile;
            return kErrNone;
        }
        *kind = FileKindFromType(type);
        if (*kind != kVIFile) return kErrNone;
        QualifiedName name;
        if (const MgErr err = name.Insert(path.ElementName(), 0)) return err;
        if (IsPolymorphicVI(LinkIdentity::Intern(name, reinterpret_cast<uintptr_t>(context), *given)))
            *kind = kPolymorphicVIFile;
        return kErrNone;
    });
}
