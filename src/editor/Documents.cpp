/*
 * Opens documents according to their file type. Events and posted lists of paths both go through
 * OpenForUser, which turns a path into that of the real file and calls OpenDocument; that finds
 * the type and passes the path to the handler registered for it. The handlers open a VI, open the
 * VIs at the top level of an archive, or offer the file to running programs. OpenForUser also
 * keeps the first error until TakeDocumentError collects it, unless LeaveDocumentsToUser has ended
 * that.
 */
#include "editor/Documents.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <memory>
#include <utility>
#include <vector>

#include "BIMG/BIMGLoader.h"
#include "BIMG/BIMGLoaderManager.h"
#include "archives/ArchiveReading.h"
#include "archives/DefaultPaths.h"
#include "archives/PseudoPaths.h"
#include "archives/QXFileContainer.h"
#include "context/AppState.h"
#include "context/BoundFile.h"
#include "context/ContextConfig.h"
#include "context/ContextService.h"
#include "debugger/ErrorTools.h"
#include "dialogs/Alerts.h"
#include "editor/FileTypeRegistry.h"
#include "editor/OpenInstrument.h"
#include "editor/RecentFiles.h"
#include "editor/StartWindow.h"
#include "execsys/PanelTransfer.h"
#include "linker/PathRedirecter.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathExtensions.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "panel/PanelEvents.h"
#include "qxrt/Archives.h"
#include "qxrt/Errors.h"
#include "qxrt/Paths.h"
#include "qxrt/Resources.h"
#include "qxrt/Strings.h"
#include "windows/EventQueue.h"
#include "windows/PostWork.h"

namespace {

// Shared by OpenForUser, which sets it, and TakeDocumentError, which reads and clears it.
MgErr gFirstError;
bool gUserHasBegun;

bool Exists(const PathRef& path) {  // the file may be in an archive
    return path.IsAPath() && FExistsUseContainer(AutoPath(path), nullptr, 0) > 0;
}

// Asks the archive first, then the file itself, then goes by the extension.
MgErr GetDocumentFileType(const PathRef& path, uint32_t* type) {
    *type = 0;
    const bool isWithin = !FileInContainer(AutoPath(path), type, 0) && *type;  // archives know the types of their files
    if (isWithin) return kErrNone;
    if (RGetFileTypeCreator(AutoPath(path), type, nullptr) || !*type)
        *type = PathStringTypeFromExtension(path.ElementName());
    // An extension gives a type even to a file that isn't there, so existence is checked last.
    return Exists(path) ? kErrNone : kErrNotFound;
}

// Translates the mode of the document into flags for loading.
MgErr OpenVIDocument(const PathRef& path, uint64_t context, uint16_t mode) {
    uint64_t flags = kLoadOpensPanel | kLoadLooksAgain | kLoadByUser;
    if (mode & kPrintDocument) flags |= kLoadPrints;
    if (mode & kNewFromDocument) flags |= kLoadSourceOnly;
    // While the context waits for a debugger, the VI is loaded but not started.
    if (WaitsForDebugger(context)) flags |= kLoadRunsNot;
    return OpenInstrument(context, path, nullptr, flags);
}

// Indexes into the list of texts that TellNobodyOpens shows.
enum Text : int32_t { kNobodyOpensIt = 12, kNothingToOpen = 15 };
// With kOnlyOfferDocument there is no alert, but the caller gets the same error.
MgErr TellNobodyOpens(Text why, const PathRef& path, uint16_t mode) {
    constexpr int32_t kTexts = 15000;
    if (!(mode & kOnlyOfferDocument)) PathMessageAlertStd(kTexts, why, path, true, {}, {}, 1);
    return kErrNotSupported;
}

MgErr OpenArchiveDocument(const PathRef& archive, uint64_t context, uint16_t mode) {
    const MgErr err = OpenTopLevelVIs(archive, context, mode);
    // Here kErrNotFound means that the archive has no VI to begin with, so the user gets a text of
    // its own and the error becomes kErrNotSupported.
    return err == kErrNotFound ? TellNobodyOpens(kNothingToOpen, archive, mode) : err;
}

// Wraps a plain function as a handler, so that one class serves all the types in
// RegisterDocuments.
class DocumentHandler : public FileTypeHandler {
public:
    using Open = MgErr (*)(const PathRef& path, uint64_t context, uint16_t mode);
    DocumentHandler(uint32_t type, Open open) : FileTypeHandler(type), m_open(open) {}
    MgErr OpenFile(const PathRef& path, uint64_t context, uint16_t mode) override {
        return m_open(path, context, mode);
    }

private:
    Open m_open;
};

// Programs may open documents that the engine doesn't know.
MgErr OfferToPrograms(const PathRef& path, uint64_t, uint16_t mode) {
    return OpenDocumentApplicationEvent(AutoPath(path)) ? MgErr{kErrNone} : TellNobodyOpens(kNobodyOpensIt, path, mode);
}

// The static array is built on the first call and lives until the program ends; later calls change
// nothing.
void RegisterDocuments() {
    static DocumentHandler handlers[] = {{FourCC("QXIN"), OpenVIDocument}, {FourCC("sVIN"), OpenVIDocument},
                                         {FourCC("QXCC"), OpenVIDocument}, {FourCC("sVCC"), OpenVIDocument},
                                         {FourCC("VIMA"), OpenVIDocument}, {FourCC("QXAR"), OpenArchiveDocument},
                                         {kAnyFileType, OfferToPrograms}};
    static_cast<void>(handlers);
}

}  // namespace

// Tries a relative path in the working folder first, then in the folder that FLibDir gives. Other
// paths come back unchanged.
PathRef WithFolder(const PathRef& path) {
    if (!path.IsOfRootKind(PathRef::kRelative)) return path;
    PathRef meant;
    std::error_code failed;
    const std::string working = std::filesystem::current_path(failed);
    if (!failed) meant = PathRef(working, PathRefFormatUnix()).Append(path);
    AutoPath folder(PathRef(PathRef::kAbsolute));
    if (Exists(meant) || FLibDir(folder)) return meant;
    const PathRef beside = PathRef(folder.Get()).Append(path);
    // When the file is in neither place the path in the working folder is returned, so a message
    // about it names the place the user would expect. Without a working folder the other path has
    // to do.
    return Exists(beside) || !meant.IsAPath() ? beside : meant;
}

MgErr OpenDocument(const PathRef& path, uint64_t context, uint16_t mode) {
    // Must come before the search for a handler, which would otherwise not know these types.
    RegisterDocuments();
    uint32_t type = 0;
    if (const MgErr err = GetDocumentFileType(path, &type)) return err;
    FileTypeHandler* const handler = FindFileTypeHandler(type);
    // TryMgErr turns an exception from a handler into an error code.
    return handler ? TryMgErr([&] { return handler->OpenFile(path, context, mode); }) : MgErr{kErrNotSupported};
}

namespace {

struct FileWithin {
    PathRef path;  // within the archive, or within the file that has a zip in it
    uint32_t attributes, type;
};
MgErr ListFilesWithin(const PathRef& archive, std::vector<FileWithin>* files) {
    struct Record {
        uint32_t attributes, type, id;
    };
    // The list of names starts with just its count, which is 0, and the records with no bytes. The
    // call below fills both.
    const AutoDSHandle<> names(DSNewHClr(sizeof(int32_t))), records(DSNewHClr(0));
    if (!names.Get() || !records.Get()) return kErrNoMemory;
    uint32_t file = 0;
    MgErr err = ROpenFile(AutoPath(archive), 1, &file, nullptr, nullptr);
    if (err) return err;
    err = ListContainerFileContents(file, names.Get(), records.Get(), kFlaggedFirst, 0);
    // Closed before the error is looked at, so that a failure doesn't leave the file open.
    RCloseFile(file);
    if (err) return err;
    const auto list = reinterpret_cast<CPStrHandle>(names.Get());
    // Takes the smaller of the two counts, in case they differ: 3 names with 24 bytes of records,
    // at 12 bytes each, give 2.
    const auto count = std::min<int64_t>((*list)->cnt, DSGetHandleSize(records.Get()) / int64_t{sizeof(Record)});
    for (int32_t i = 0; i < count; i++) {
        Record record;
        // Copied out, as the bytes in the handle needn't be aligned for a Record.
        memcpy(&record, *records.Get() + size_t(i) * sizeof record, sizeof record);
        const std::string name = PStrToStdString(CPStrIndex(list, i));  // names in a zip include their folders
        // With an id the name is a single element of a path; without one it is a path with
        // slashes, which is parsed.
        const PathRef path = record.id ? PathRef(PathRef::kRelative).Append(name) : PathRef(name, PathRefFormatUnix());
        // Callers append the path to that of the archive, so one that isn't relative is dropped.
        if (path.IsOfRootKind(PathRef::kRelative)) files->push_back({path, record.attributes, record.type});
    }
    return kErrNone;
}

}  // namespace

// The directory of the archive, or of the zip in the file, marks the VIs that begin programs, and lists them first.
MgErr OpenTopLevelVIs(const PathRef& archive, uint64_t context, uint16_t mode) {
    constexpr uint32_t kIsTopLevel = 16;
    std::vector<FileWithin> files;
    if (const MgErr err = ListFilesWithin(archive, &files)) {
        // A missing file isn't told here but left to the caller, which gets the error in any case.
        if (err != kErrNotFound && !(mode & kOnlyOfferDocument)) ErrDialog(err, &archive);
        return err;
    }
    MgErr err = kErrNone;
    bool hasOpened = false;
    for (const FileWithin& file : files) {
        // Stopping at the first unmarked file is enough because the list was asked for with
        // kFlaggedFirst.
        if (!(file.attributes & kIsTopLevel)) break;
        const bool isTemplate = file.type == FourCC("sVIN") || file.type == FourCC("sVCC");
        // A template opens as a new document, besides whatever the mode already asks for.
        const uint16_t how = isTemplate ? mode | kNewFromDocument : mode;
        // Each file has its own TryMgErr, so one that fails doesn't keep the others from opening.
        const MgErr failed = TryMgErr([&] { return OpenVIDocument(PathRef(archive).Append(file.path), context, how); });
        hasOpened |= !failed;
        // Keeps the first error, except that kErrNotInThisState gives way to a later one:
        // kErrNotInThisState, kErrNoMemory, kErrNotFound leave kErrNoMemory.
        if (failed && (!err || err == kErrNotInThisState)) err = failed;
    }
    if (err == kErrNotInThisState && hasOpened) return kErrNone;  // the others only wait for a user
    // No error and nothing opened means that no file was marked.
    return err || hasOpened ? err : MgErr{kErrNotFound};
}

// Collects the VIs in the application's own file, then opens the first one at its top level whose
// name begins with "About". One that fails to open is passed over.
bool OpenOwnAboutVI() {
    const QXContext* const main = GetMainContext();
    const std::shared_ptr<IBoundFile> own = main ? GetBoundFile(main->GetNumber()) : nullptr;
    PathRef program;
    std::vector<PathRef> paths;
    std::vector<FileWithin> files;
    if (!own || own->GetPath(&program)) return false;
    // The directory in the file is read just when no image is found.
    if (const std::shared_ptr<BIMGLoader> image = FindImageOfItem(PathRef(program).Append("About")))
        for (const BIMGLoader::VI& vi : image->GetVIs()) paths.emplace_back(vi.identity.GetPath());
    else if (!ListFilesWithin(program, &files))
        for (const FileWithin& file : files) paths.push_back(PathRef(program).Append(file.path));
    // A depth one greater than the program's means directly in its file, not in a folder there.
    for (const PathRef& path : paths)
        if (path.Depth() == program.Depth() + 1 && path.ElementName().starts_with("About") &&
            !TryMgErr([&] { return OpenVIDocument(path, main->GetNumber(), 0); }))
            return true;
    return false;
}

// Adds the document to the menu of recent files. Built applications have no such menu, and programs without a user
// leave the settings file alone.
static void NoteOpenedDocument(const PathRef& path) {
    if (!GetFrontPanelExec() || gDebugSwitches.unattended || MGApp()->IsBoundApp()) return;
    RecentFileList& list = GetRecentFiles(kRecentFiles);
    // Opening the latest document again changes nothing in the list, so the settings needn't be
    // touched.
    if (!list.Paths().empty() && list.Paths().front().Compare(path, PathRef::kExact)) return;
    list.Add(path);
    RecentFilesHaveChanged();
}

// The document behind a link, as on a desktop: what it uses lies beside it, not beside the link.
static PathRef WithoutLink(const PathRef& path) {
    std::error_code failed;
    const std::string file = path.ToString(PathRefFormatUnix());
    // An error, or a path within an archive, counts as no link, and the path stays as it is.
    if (!std::filesystem::is_symlink(file, failed)) return path;
    const std::string its = std::filesystem::canonical(file, failed);
    return failed ? path : PathRef(its, PathRefFormatUnix());
}

static MgErr OpenForUser(PathRef path, uint64_t context, uint16_t mode) {
    // PostOpenDocuments takes kErrCancelled as the sign to drop the rest of its list.
    if (GetAppQuitState()) {
        DbgMsg(kDPrintf) << "trying to load a doc when app is terminating";
        return kErrCancelled;
    }
    // Context 0 stands for the main one.
    if (!context) context = GetMainContextNumber();
    if (!QXContext::Find(context)) {
        DbgMsg(kDPrintf) << "weOpenDoc event has invalid QXContext = " << context;
        return kErrNoContext;
    }
    const MgErr err = TryMgErr([&]() -> MgErr {
        // The order matters: a relative path needs its folder before links can be followed on
        // disk. The lambda changes path itself, so the list of recent files and the error dialog
        // below get the resolved one.
        path = WithoutLink(ResolvePseudoPath(WithFolder(path), context));
        path = RedirectPath(path, Redirection::kToComponent);
        ShowLaunchDocument(path.ElementName());
        return OpenDocument(path, context, mode);
    });
    if (!err && mode <= kPrintDocument) NoteOpenedDocument(path);
    // A success stores no error, so the place stays free for the first document that fails.
    if (!gFirstError && !gUserHasBegun) gFirstError = err;
    if (err == kErrNotFound) ErrDialog(err, &path);  // other errors are told by the functions that open documents
    return err;
}
void OpenDocumentEvent(WEvent* event) {
    // The path is taken out of the event, which leaves a single owner to dispose of it.
    const AutoPath path(reinterpret_cast<Path>(std::exchange(event->data[0], 0)));
    OpenForUser(PathRef(path.Get()), event->data[2], static_cast<uint16_t>(event->data[1]));
}
MgErr PostOpenDocuments(const std::vector<PathRef>& paths, uint64_t context) {
    // The paths are copied, as the work runs after this call has returned. Errors other than
    // kErrCancelled don't stop the remaining documents.
    const auto open = [paths, context] {
        for (const PathRef& path : paths)
            if (OpenForUser(path, context, 0) == kErrCancelled) return;
    };
    return PostWork(open, LoopKind::kRoot);
}

// From here on, OpenForUser no longer stores errors.
void LeaveDocumentsToUser() {
    gUserHasBegun = true;
}
MgErr TakeDocumentError() {
    // Both variables are reset, so errors are recorded again after this call.
    gUserHasBegun = false;
    return std::exchange(gFirstError, kErrNone);
}
