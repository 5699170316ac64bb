/*
 * Adds, replaces, removes, extracts, renames and moves files in archives, and creates archives. An
 * archive is a resource file: a directory entry holds a file's name, type, dates and flags, and
 * the file's bytes and description are resources under that entry's id. Additions meet in
 * WriteEntry and removals in ArchiveRemoveFile; both work on an archive that is open already. The
 * functions that take paths split them into archive and name, open the archive, call these two,
 * and close it, which is when the changes reach the disk. A move therefore writes the destination
 * first and removes the source last.
 */
#include "archives/ArchiveEditing.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string>

#include "archives/ArchiveData.h"
#include "archives/ArchiveReading.h"
#include "archives/DefaultPaths.h"
#include "archives/OpenArchives.h"
#include "mgcore/FileManager.h"
#include "mgcore/FileReplacement.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ProcessMark.h"
#include "mgcore/ResFile.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Strings.h"
#include "qxrt/Errors.h"
#include "qxrt/Time.h"
#include "tdcore/QXData.h"
#include "tdcore/TD80ReadWrite.h"
#include "typedesc/TypeUtilities.h"
#include "vi/SaveRecord.h"

namespace {

// The first is the bit in the flags of a directory entry, the second the bit in the flags that
// callers pass in. WriteEntry turns the second into the first, CopyBetweenArchives the first into
// the second.
constexpr uint32_t kHelpFlag = 0x80, kHasHelp = 0x40000000;

// What can go wrong for the user; numbers of the texts.
enum Message : int32_t {
    kNoMessage = 0,
    kNoSourceName = 1,
    kCannotExtract = 3,
    kNoArchivePath = 4,
    kCannotOpen = 5,
    kCannotRemove = 6,
    kCannotReadSource = 7,
    kWrongType = 8,
    kCannotCreate = 10,
    kCannotAdd = 17,
    kArchiveIsFolder = 19,
    kDestinationIsFolder = 22,
    kWrongMode = 23,
    kNotAbsolute = 24,
    kDestinationIsArchive = 25,
    kExistsAlready = 26,
};
constexpr int32_t kMessages = 14551;

// Hands err back unchanged, so that callers can tell the user and return in one statement. The
// text is emptied first: with kNoMessage, or without an application to read the texts from, it
// stays an empty string. A null text is allowed and just skips the telling.
MgErr Tell(Message message, MgErr err, PStr text) {
    if (text) *text = 0;
    if (text && message && MGApp()) RGetIndString(MGApp()->GetAppResFile(), text, kMessages, message);
    return err;
}

// Decides which entries get a description and a place on a palette; other types are stored as bare
// files.
bool IsViOrControl(uint32_t type) {
    return type == FourCC("QXIN") || type == FourCC("QXCC");
}

// What callers see of a VI. Its file numbers the types of the whole VI, here each stands for itself.
void CopyPanes(uint32_t file, uint32_t archive, int32_t id, ConstPStr name, uint32_t version) {
    uint32_t savedVersion = 0;
    ResFile& its = *FindResFile(file);
    // The version found here tells the loader how to read the types. Without one the entry goes
    // without its panes, and nobody is told, since the file itself can be used without them.
    if (GetSavedVersion(0, its, &savedVersion) != kInSaveRecord) return;
    ConsolidatedTypeLoader types(its, 0, {.version = savedVersion});
    if (types.Error()) return;
    for (const uint32_t type : {FourCC("CONP"), FourCC("CPC2"), FourCC("CPD2")}) {
        TDImpPtr pane;
        PersistTDData alone(version);
        UHandle flat = nullptr;
        // A pane that is missing or empty is passed over and the next one tried, whereas a failure
        // to flatten or to add ends the whole copying.
        if (UnFlattenOneTypeFromResource(types.Persist(), 0, file, type, &pane) || !pane) continue;
        if (FlattenOneType(alone, pane, &flat) || RAdd(flat, archive, type, id, name)) return;
    }
}

// What a VI shows of itself, besides its file.
MgErr CopyDescription(uint32_t archive, int32_t id, ConstPStr name, UHandle contents, uint32_t version) {
    // Works on a copy, because opening the image as a file takes the handle over, while the caller
    // still has to store the original.
    AutoDSHandle<> image(contents);
    MgErr err = DSHandToHand(image.Var());
    uint32_t file = 0;
    if (err) {
        // When copying fails the variable still holds the caller's handle, which must be let go
        // here and not freed.
        image.Release();
        return err;
    }
    if (ROpenFileNoCache(image.Get(), 1, &file, nullptr, nullptr))
        return kErrNone;  // it is no VI, whatever its type says
    // From here on the open file owns the copy, and closing it ends its life.
    image.Release();
    for (const uint32_t type : {FourCC("ICON"), FourCC("icl8"), FourCC("STRG"), FourCC("HLPP"), FourCC("HLPT"),
                                FourCC("HLPX"), FourCC("TITL")}) {
        UHandle data = nullptr;
        // A VI need not have each of these, so one that is missing is no error.
        if (RGetInd(file, type, 1, &data)) continue;
        // What RGetInd gives belongs to the open file. It is copied before it is added to the
        // archive, as a handle can't belong to two files.
        AutoDSHandle<> copy(data);
        if (DSHandToHand(copy.Var())) {
            copy.Release();
            err = kErrNoMemory;
            break;
        }
        err = RAdd(copy.Release(), archive, type, id, name);
        if (err) break;
    }
    if (!err) CopyPanes(file, archive, id, name, version);
    RCloseFile(file);
    return err;
}

MgErr AddNameList(uint32_t archive, int32_t id, ConstPStr name) {
    // Two bytes for the count, which is one, then the name with its length byte. For "Add.vi" that
    // makes 3 + 6 = 9 bytes: 0, 1, 6 and the six letters.
    UHandle data = DSNewHandle(3 + size_t{*name});
    if (!data) return kErrNoMemory;
    std::memcpy(*data, "\0\1", 2);
    std::memcpy(*data + 2, name, 1 + size_t{*name});
    return RAdd(data, archive, FourCC("STR#"), id, name);
}

struct NewFile {
    // Owns the bytes until WriteEntry gives them to the archive. When they are not given away they
    // are freed along with this struct.
    AutoDSHandle<> contents;
    uint32_t creationDate, modDate, type, version, flags;
    bool noPalette;
};

// In the place of the one that the entry has, which stays when that fails.
MgErr ReplaceFile(uint32_t archive, int32_t id, ConstPStr name, UHandle contents) {
    constexpr uint32_t kFile = FourCC("UCRF");
    int32_t has = 0;
    ResFile* const file = FindResFile(archive);
    if (!file->Has(kFile, id, &has) && has) return file->ReplaceFromHandle(contents, kFile, id);
    // The entry has no UCRF resource yet, for example because its contents are kept under one of
    // the other types that RenameContents knows. A copy is added, so the caller goes on owning
    // contents.
    return file->AddCopy(*contents, static_cast<uint32_t>(DSGetHandleSize(contents)), kFile, id, name);
}

MgErr WriteEntry(uint32_t archive, NewFile& file, ConstPStr name, int32_t* newId) {
    ArchiveDirectory directory(archive);
    if (directory.Error()) return directory.Error();
    ArchiveEntry entry = directory.Find(name);
    const bool isNew = !entry;
    // The contents of an existing entry are exchanged before its directory fields are touched. If
    // that fails, the old dates, type and version still go with the old file.
    if (!isNew)
        if (const MgErr err = ReplaceFile(archive, entry.Id(), name, file.contents.Get())) return err;
    if (isNew) {
        if (const MgErr err = directory.Append(name, &entry)) return err;
        // The creation date is set for a new entry only; replacing a file keeps the date that the
        // entry had.
        entry.Set(ArchiveEntry::kCreationDate, file.creationDate);
    }
    const int32_t id = entry.Id();
    // The help flag is worked out anew each time, but the shown flag can only be added here. An
    // entry that is shown and has help, replaced with flags of 0, stays shown and loses the help
    // flag.
    uint32_t flags = entry.Get(ArchiveEntry::kFlags) & ~kHelpFlag;
    if (file.flags & kArchiveShown) flags |= kShownFlag;
    if (file.flags & kHasHelp) flags |= kHelpFlag;
    entry.Set(ArchiveEntry::kFlags, flags);
    entry.Set(ArchiveEntry::kVersion, file.version);
    entry.Set(ArchiveEntry::kReserved, 0);
    entry.Set(ArchiveEntry::kReserved2, 0);
    entry.Set(ArchiveEntry::kModDate, file.modDate);
    entry.SetType(file.type);
    directory.Changed();
    // Set before the steps that may still fail, so the id means something only when the call
    // succeeds.
    if (newId) *newId = id;

    // Resources made from the former file go, so that the new description can take their place.
    // The new contents are in the archive by now and are not added again below, so this call has
    // to spare them.
    MgErr err = isNew ? kErrNone : RemoveEntryResources(archive, id, true);
    if (!err && IsViOrControl(file.type)) {
        // A replaced entry keeps its name and id, so the name list and the palette slot are made
        // just once, when the entry is new.
        if (isNew) err = AddNameList(archive, id, name);
        if (!err && isNew && !file.noPalette) err = AddPALMEntry(archive, id, file.type, name);
        const bool hasNoPalettes = err == kErrNotInFile;  // not every archive has some
        if (hasNoPalettes) err = kErrNone;
        if (!err) CopyDescription(archive, id, name, file.contents.Get(), file.version);  // the file matters
    } else if (!err && !isNew) {
        // The entry may have been a VI or control before and still be on a palette, where its new
        // type has no place. An archive without palettes gives no error here.
        err = RmvPALMEntry(archive, name);
    }
    // Comes last because Release gives the handle to the archive, and CopyDescription above still
    // reads from it.
    if (!err && isNew) err = RAdd(file.contents.Release(), archive, FourCC("UCRF"), id, name);
    // Takes a half-made entry out again. The removal finds it by name, as it has been in the
    // directory since Append, and its own result is dropped in favour of the first error.
    if (err && isNew) ArchiveRemoveFile(archive, name);
    return err;
}

// The path of an archive and the name of a file in it.
struct Parts {
    AutoPath archive{FEmptyPath(nullptr)};
    uint8_t name[256] = {};
};

// The type comes from the file itself when it opens as a resource file, else from its extension.
// In the latter case version isn't written, so the caller must have given it a value.
uint32_t TypeOfSource(Path source, uint32_t* version, bool* isReadable) {
    uint32_t file = 0, type = 0;
    *isReadable = !ROpenFile(source, 1, &file, &type, nullptr);
    if (!*isReadable) return HasRezExt(source);
    if (GetResFileVersion(file, version)) *version = kRunningVersion;
    RCloseFile(file);
    return type;
}

// Asked for files that users save into an archive. ArchiveAddFile and the functions under it take
// whatever type they are given.
bool MayBeArchived(uint32_t type) {
    static constexpr uint32_t kTypes[] = {FourCC("QXIN"), FourCC("QXCC"), FourCC("CLIB"),
                                          FourCC("QXSB"), FourCC("QXXC"), FourCC("XNDI"),
                                          FourCC("LIBR"), FourCC("LMNU"), FourCC("RMNU")};
    return std::find(std::begin(kTypes), std::end(kTypes), type) != std::end(kTypes);
}

}  // namespace

// Leaves the file behind when something fails after its creation; CreateArchive removes it. A
// directory must be there from the start, since adding a file begins by reading it.
static MgErr MakeEmptyArchive(Path path) {
    uint32_t archive = 0;
    MgErr err = RCreateFile(path, true, kArchiveCreator, kArchiveType, FGetDefPerm(0666));
    if (!err) err = ROpenFile(path, 0, &archive, nullptr, nullptr);
    if (err) return err;
    UHandle directory = ArchiveDirectory::NewData();
    err = directory ? RAdd(directory, archive, FourCC("ADir"), 0, nullptr) : MgErr{kErrNoMemory};
    if (!err) err = CreateArchivePalettes(archive);
    // The file is closed whether or not filling it worked. An error from closing counts when
    // nothing failed before.
    const MgErr closed = RCloseFile(archive);
    return err ? err : closed;
}

// Half an archive could never be opened: it gets its place when it is whole, as a file of that folder, whose group and
// rights it takes.
MgErr CreateArchive(Path path, bool replace) {
    // Without replace, an existing file at the path gives kErrDuplicatePath and is left alone.
    if (!path) return kErrBadArg;
    const ArchiveLock lock;
    if (replace)
        if (const MgErr err = FlushArchivePath(path)) return err;
    const bool isNew = !FExists(path);
    if (!isNew && !replace) return kErrDuplicatePath;
    const AutoPath made(FEmptyPath(nullptr));
    if (!made.Get()) return kErrNoMemory;
    MgErr err = GetAppFolder(kTempFolder, made);
    if (!err) err = made.Get()->AppendName("tnew" + ProcessMark() + ".vpk");
    if (!err) err = MakeEmptyArchive(made);
    // Stands for a path with no file. Without replace it is what the copying must still find
    // there, so a file that turned up after the FExists above is not overwritten.
    const FileState none;
    const uint32_t usual = FGetDefPerm(0666);
    if (!err) err = FCopyThenRemoveUnlessChanged(made, path, replace ? nullptr : &none);
    // Just for a path that had no file: the archive was made in the temporary folder and would
    // otherwise keep the rights it got there. The result is not looked at, as the archive is in
    // place already.
    if (!err && isNew) FSetAccessRights(path, nullptr, nullptr, &usual);
    if (err) FRemove(made);
    // Without replace, a busy file means that another one took the path in the meantime, which
    // callers should see as the same duplicate that the check above reports.
    return err == kErrFileBusy && !replace ? MgErr{kErrDuplicatePath} : err;
}

MgErr ArchiveAddMemoryFile(uint32_t archive, UHandle contents, uint32_t modDate, uint32_t creationDate, ConstPStr name,
                           uint32_t type, uint32_t version, int32_t* id, int32_t noPalette, uint32_t flags) {
    if (!contents) return kErrBadArg;
    // The functions called from WriteEntry take this lock again, ArchiveRemoveFile and
    // AddPALMEntry among them, so it must allow being taken repeatedly by one thread.
    const ArchiveLock lock;
    // From here on contents belongs to this call, also when it fails; the caller must not free it.
    NewFile file{AutoDSHandle<>(contents), creationDate, modDate, type, version, flags, noPalette != 0};
    return WriteEntry(archive, file, name, id);
}

MgErr ArchiveAddMemoryFileNow(uint32_t archive, UHandle* contents, ConstPStr name, uint32_t type, uint32_t version,
                              int32_t* id, int32_t noPalette, uint32_t flags) {
    // The variable is cleared before anything can fail, so the caller can't use or free a handle
    // that is gone.
    UHandle taken = *contents;
    *contents = nullptr;
    // The clock is read once, so that both dates are equal.
    const uint32_t now = TimeInSecs();
    return ArchiveAddMemoryFile(archive, taken, now, now, name, type, version, id, noPalette, flags);
}

MgErr ArchiveAddFile(uint32_t archive, Path source, ConstPStr name, uint32_t type, uint32_t version, int32_t* id,
                     int32_t noPalette, uint32_t flags) {
    FExtInfoRec info = {};
    UHandle contents;
    // The entry gets the dates of the source file and not those of the moment.
    MgErr err = FGetExtendedInfo(source, &info, 0);
    if (!err) err = ReadWholeFile(source, &contents);
    return err ? err
               : ArchiveAddMemoryFile(archive, contents, info.mDate, info.cDate, name, type, version, id, noPalette,
                                      flags);
}

// Undoes what WriteEntry did, in three places: the directory, the palettes and the resources. An
// error in one of them ends the work there. Gives kErrNotInFile when there is no such name.
MgErr ArchiveRemoveFile(uint32_t archive, ConstPStr name) {
    const ArchiveLock lock;
    ArchiveDirectory directory(archive);
    if (directory.Error()) return directory.Error();
    const ArchiveEntry entry = directory.Find(name);
    if (!entry) return kErrNotInFile;
    // Read while the entry still exists; after Remove it could no longer tell which resources were
    // its own.
    const int32_t id = entry.Id();
    MgErr err = directory.Remove(entry);
    if (!err) err = RmvPALMEntry(archive, name);
    return err ? err : RemoveEntryResources(archive, id);
}

MgErr ClearAllDatesFromVPK(Path path) {
    OpenedArchive archive(path, kOpenArchiveToWrite);
    if (archive.Error()) return archive.Error();
    ArchiveDirectory directory(archive.RefNum());
    for (ArchiveEntry entry = directory.First(); entry; entry = directory.Next(entry)) {
        entry.Set(ArchiveEntry::kModDate, 0);
        entry.Set(ArchiveEntry::kCreationDate, 0);
    }
    // Setting fields changes the directory in memory. This call marks it as changed, once for the
    // whole loop, before closing writes the archive.
    directory.Changed();
    return archive.Close();
}

MgErr SaveFileIntoArchive(Path path, Path source, int32_t noPalette, PStr message) {
    // An existing entry is never replaced on this way, unlike in ArchiveAddFile. Each refusal has
    // its own text for the user.
    if (!FIsAbsPath(path)) return Tell(kNotAbsolute, kErrBadArg, message);
    // A start value that stays when the source can't be opened and so tells no version.
    uint32_t version = kRunningVersion;
    bool isReadable;
    const uint32_t type = TypeOfSource(source, &version, &isReadable);
    if (!MayBeArchived(type)) return Tell(isReadable ? kWrongType : kCannotReadSource, kErrBadArg, message);
    Parts parts;
    if (FNamePtr(path, parts.name)) return Tell(kNoSourceName, kErrBadArg, message);
    if (!parts.archive.Get() || FDirName(path, parts.archive)) return Tell(kNoArchivePath, kErrBadArg, message);

    const int32_t exists = FExists(parts.archive);
    // For FExists 1 is a file and 2 a folder. With 0 the archive is made now, and exists stays 0
    // to remember that.
    if (exists == 2) return Tell(kArchiveIsFolder, kErrDuplicatePath, message);
    if (!exists)
        if (const MgErr err = CreateArchive(parts.archive, false)) return Tell(kCannotCreate, err, message);
    MgErr err;
    Message what = kCannotAdd;
    {
        OpenedArchive archive(parts.archive, kOpenArchiveToWrite);
        err = archive.Error();
        if (err) what = kCannotOpen;
        // No error means that the name is taken. This must be asked before adding, which would
        // silently put the new file in the place of the old one.
        if (!err && !GetADEntryInfo(archive.RefNum(), parts.name, nullptr, nullptr, nullptr)) {
            err = kErrDuplicatePath;
            what = kExistsAlready;
        }
        if (!err) err = ArchiveAddFile(archive.RefNum(), source, parts.name, type, version, nullptr, noPalette, 0);
        // The changes are written on closing, so an error here means that the file was not added,
        // however well the step before went.
        const MgErr closed = archive.Close();
        if (!err) err = closed;
    }
    // Takes back just an archive that this call created, after it was closed; one that was there
    // before stays.
    if (err && !exists) FRemove(parts.archive);
    return Tell(err ? what : kNoMessage, err, message);
}

static MgErr Extract(Path path, Path destination, uint32_t* type, PStr message) {
    if (!FIsAbsPath(destination)) return Tell(kNotAbsolute, kErrBadArg, message);
    // A plain file at the destination is accepted, but neither a folder nor another archive may be
    // written over.
    if (FExists(destination) == 2) return Tell(kDestinationIsFolder, kErrBadArg, message);
    uint32_t existing = 0;
    if (!RGetFileTypeCreator(destination, &existing, nullptr) && existing == kArchiveType)
        return Tell(kDestinationIsArchive, kErrBadArg, message);
    const MgErr err = OpenArchivedFileAsResFile(path, destination, nullptr, type);
    return Tell(err ? kCannotExtract : kNoMessage, err, message);
}

MgErr MoveOutOfArchive(Path path, Path destination, int32_t mode, uint32_t* type, PStr message) {
    if (type) *type = 0;
    // Mode 0 removes, 1 extracts and then removes, 2 extracts. Extracting comes first, so that a
    // failure there leaves the archive as it was.
    if (mode < kDeleteFromArchive || mode > kCopyOutOfArchive) return Tell(kWrongMode, kErrBadArg, message);
    if (!FIsAbsPath(path)) return Tell(kNotAbsolute, kErrBadArg, message);
    // When just deleting, the destination isn't looked at, and callers pass null for it.
    if (mode != kDeleteFromArchive) {
        const MgErr err = Extract(path, destination, type, message);
        if (err || mode == kCopyOutOfArchive) return err;
    }
    Parts parts;
    if (!parts.archive.Get() || FDirName(path, parts.archive) || FNamePtr(path, parts.name))
        return Tell(kNoArchivePath, kErrBadArg, message);
    OpenedArchive archive(parts.archive, kOpenArchiveToWrite);
    MgErr err = archive.Error();
    const Message what = err ? kCannotOpen : kCannotRemove;
    if (!err) err = ArchiveRemoveFile(archive.RefNum(), parts.name);
    // Asked before closing, while the archive can still answer. One that could not be opened still
    // has its file.
    const bool isInside = archive.Error() || !GetADEntryInfo(archive.RefNum(), parts.name, nullptr, nullptr, nullptr);
    // The move failed but the archive kept the file, so the extracted copy goes. Had the entry
    // vanished in spite of the error, that copy would be the last one and has to stay.
    if (err && isInside && mode == kMoveOutOfArchive) FRemove(destination);
    const MgErr closed = archive.Close();  // it may be nowhere else
    if (!err) err = closed;
    return Tell(err ? what : kNoMessage, err, message);
}

static MgErr CopyBetweenArchives(Path source, Path destination, bool move, PStr message) {
    Parts from, to;
    if (!from.archive.Get() || FDirName(source, from.archive) || FNamePtr(source, from.name))
        return Tell(kNoArchivePath, kErrBadArg, message);
    if (!to.archive.Get() || FDirName(destination, to.archive) || FNamePtr(destination, to.name))
        return Tell(kNoArchivePath, kErrBadArg, message);
    OpenedArchive target(to.archive, kOpenArchiveToWrite);
    if (target.Error()) return Tell(kCannotOpen, target.Error(), message);
    // Checked before anything is read, because adding would replace the file of that name.
    if (!GetADEntryInfo(target.RefNum(), to.name, nullptr, nullptr, nullptr))
        return Tell(kExistsAlready, kErrDuplicatePath, message);

    ArchivedFileInfo info;
    uint32_t version = 0, flags = 0;
    UHandle contents = nullptr;
    {
        // The source is open just for this block, and its contents are in a handle of their own
        // when it closes.
        const OpenedArchive archive(from.archive, kOpenArchiveToRead);
        MgErr err = archive.Error();
        if (!err) err = GetADEntryInfo(archive.RefNum(), from.name, nullptr, nullptr, &version);
        if (!err) err = GetADEntryFileInfo(archive.RefNum(), from.name, &info);
        if (!err) err = GetADEntryFlags(archive.RefNum(), from.name, &flags);
        if (!err) err = ArchiveExtractResourceHandle(archive.RefNum(), from.name, &contents);
        if (err) return Tell(kCannotExtract, err, message);
    }
    // Whether menus show it, and whether it has help, stays as it was.
    const uint32_t kept = (flags & kShownFlag ? kArchiveShown : 0) | (flags & kHelpFlag ? kHasHelp : 0);
    // The handle belongs to the archive code from here on, whatever the result. The flags pass
    // through two forms: 0x80 in the source entry becomes 0x40000000 in kept, and WriteEntry makes
    // 0x80 of it again.
    MgErr err = ArchiveAddMemoryFile(target.RefNum(), contents, info.modDate, info.creationDate, to.name, info.type,
                                     version, nullptr, 0, kept);
    const MgErr closed = target.Close();
    if (!err) err = closed;
    if (!err && move) err = WriteArchiveNow(to.archive);  // before it goes elsewhere
    if (err || !move) return Tell(err ? kCannotAdd : kNoMessage, err, message);
    // Reached once the target is on disk. If this removal fails the file is in both archives, but
    // never in neither.
    return MoveOutOfArchive(source, nullptr, kDeleteFromArchive, nullptr, message);
}

MgErr GetOrSetArchiveEntryInfo(Path path, ArchiveInfoRecord* info, bool set) {
    Parts parts;
    // In both directions the record gets type, creator, version and size. With set, its dates and
    // its shown field go into the entry instead of being filled.
    if (!info || !parts.archive.Get() || FDirName(path, parts.archive) || FNamePtr(path, parts.name)) return kErrBadArg;
    OpenedArchive archive(parts.archive, set ? kOpenArchiveToWrite : kOpenArchiveToRead);
    if (archive.Error()) return archive.Error();
    ArchiveDirectory directory(archive.RefNum());
    ArchiveEntry entry = directory.Find(parts.name);
    if (!entry) return kErrNotFound;

    std::unique_ptr<ArchiveData> data;
    const MgErr err = OpenArchiveData(archive.RefNum(), entry.Id(), &data);
    const uint32_t type = entry.Type();
    // When the contents can't be opened, both strings are emptied before the error is returned, so
    // that no old text stays in the record.
    const int32_t length = err ? 0 : 4;
    if (LStrFromPtr(&info->type, length, &type) || LStrFromPtr(&info->creator, length, &kArchiveCreator))
        return kErrNoMemory;
    if (err) return err;
    info->version = entry.Version();
    info->size = data->Size();
    data.reset();  // before the archive closes
    const uint32_t flags = entry.Get(ArchiveEntry::kFlags);
    if (!set) {
        info->creationDate = entry.Get(ArchiveEntry::kCreationDate);
        info->modDate = entry.Get(ArchiveEntry::kModDate);
        info->shown = (flags & kShownFlag) != 0;
        return kErrNone;
    }
    entry.Set(ArchiveEntry::kCreationDate, info->creationDate);
    entry.Set(ArchiveEntry::kModDate, info->modDate);
    // Changes the one bit and keeps the others: an entry with help that is hidden still has its
    // help flag.
    entry.Set(ArchiveEntry::kFlags, info->shown ? flags | kShownFlag : flags & ~kShownFlag);
    directory.Changed();
    return archive.Close();
}

MgErr RemoveFileOrArchivedFile(Path path) {
    // The disk is tried first. The archive gets its turn when that failed, the path leads into an
    // archive and nothing exists there on disk; otherwise the first error is returned.
    const MgErr err = FRemove(path);
    return err && PathIsArchivedFile(path) == 1 && !FExists(path)
               ? MoveOutOfArchive(path, nullptr, kDeleteFromArchive, nullptr, nullptr)
               : err;
}

// Contents are kept under one of three types, and the first one found is the entry's. The name is
// given when a resource is added, so the resource is taken out and added again with the same id.
static MgErr RenameContents(uint32_t archive, int32_t id, ConstPStr name) {
    for (const uint32_t type : {FourCC("UCRF"), FourCC("ZCRF"), FourCC("CPRF")}) {
        UHandle data = nullptr;
        MgErr err = RGet(archive, type, id, &data);
        if (err == kErrNotInFile) continue;
        if (!err) err = RRemove(data, archive);
        return err ? err : RAdd(data, archive, type, id, name);
    }
    return kErrNone;
}

MgErr RenameArchiveEntry(Path path, Path newPath) {
    Parts parts;
    uint8_t newName[256] = {};
    if (!parts.archive.Get() || FDirName(path, parts.archive) || FNamePtr(path, parts.name) ||
        FNamePtr(newPath, newName))
        return kErrBadArg;
    OpenedArchive archive(parts.archive, kOpenArchiveToWrite);
    if (archive.Error()) return archive.Error();
    ArchiveDirectory directory(archive.RefNum());
    const ArchiveEntry entry = directory.Find(parts.name);
    if (!entry) return kErrNotFound;
    // Must come before the next check, which would find the entry itself and call it a duplicate.
    if (PStrCmp(parts.name, newName) == 0) return kErrNone;
    if (directory.Find(newName)) return kErrDuplicatePath;
    MgErr err = kErrNone;
    if (const uint32_t type = entry.Type(); IsViOrControl(type)) {
        int32_t isShown = 0;
        err = ExistsPALMEntry(archive.RefNum(), parts.name, type, &isShown);
        // A VI or control that is on no palette yet gets a slot under its new name, the others
        // have theirs renamed. This goes before the directory, which still knows the entry by its
        // old name.
        if (!err)
            err = isShown ? RenamePALMEntry(archive.RefNum(), type, parts.name, newName)
                          : AddPALMEntry(archive.RefNum(), entry.Id(), type, newName);
        if (err == kErrNotInFile) err = kErrNone;  // not every archive has palettes
    }
    if (!err) err = RenameContents(archive.RefNum(), entry.Id(), newName);
    if (!err) err = directory.Rename(entry, newName);
    const MgErr closed = archive.Close();
    return err ? err : closed;
}

MgErr MoveOrCopyArchiveEntry(Path source, Path destination, bool move, PStr message) {
    constexpr int32_t kNothing = 0, kFile = 1, kFolder = 2;
    if (!FIsAbsPath(source) || !FIsAbsPath(destination)) return Tell(kNotAbsolute, kErrBadArg, message);
    const AutoPath from(FEmptyPath(nullptr)), to(FEmptyPath(nullptr));
    if (!from.Get() || !to.Get()) return kErrNoMemory;
    if (FDirName(source, from) || FDirName(destination, to)) return kErrBadArg;
    // A source whose parent is a file and not a folder lies in an archive. The same test on the
    // destination tells the four cases apart.
    const bool isArchived = FExists(from) == kFile;
    if (!isArchived && FExists(source) != kFile) return kErrBadArg;
    const int32_t target = FExists(to);
    // Where nothing exists yet, the extension decides: /lib/new.vpk/Add.vi means a new archive,
    // /lib/new/Add.vi a new folder.
    const bool intoArchive = target == kFile || (target == kNothing && to.Get()->Extension() == "vpk");
    // Moving within one archive is a renaming, with no need to read the contents out. Copying
    // within one still goes the long way.
    if (isArchived && intoArchive)
        return move && from.Get()->Compare(*to.Get(), PathRef::kExact)
                   ? RenameArchiveEntry(source, destination)
                   : CopyBetweenArchives(source, destination, move, message);
    // From folder to folder is no work for archives.
    if (!isArchived && !intoArchive) return kErrBadArg;

    if (intoArchive) {
        MgErr err = SaveFileIntoArchive(destination, source, 0, message);
        if (!err && move) err = WriteArchiveNow(to);  // before the other one goes
        if (err || !move) return err;
        const MgErr kept = FRemove(source);
        // The source could not be removed, so the entry just added is taken out again. The move
        // then fails as a whole and does not turn into a copy.
        if (kept) MoveOutOfArchive(destination, nullptr, kDeleteFromArchive, nullptr, nullptr);
        return kept;
    }
    if (target == kFolder && FExists(destination) == kFolder) return kErrBadArg;
    // The folder is made if needed, and below it is removed after a failure just when this call
    // made it.
    if (target == kNothing)
        if (const MgErr err = FNewDir(to, 0777)) return err;
    const MgErr err =
        MoveOutOfArchive(source, destination, move ? kMoveOutOfArchive : kCopyOutOfArchive, nullptr, message);
    if (err && target == kNothing) FRemove(to);
    return err;
}
