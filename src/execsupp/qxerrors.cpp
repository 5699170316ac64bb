// Two caches hold the texts. A single text needs only the engine's own file, so that one comes first into the main
// cache; questions about families and about other products' codes read all files into it. Once it holds more than the
// engine's texts, those are kept by themselves in the extra cache, because other products may add to them.
#include "execsupp/qxerrors.h"

#include <dirent.h>

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "archives/DefaultPaths.h"
#include "archives/SpecialDirs.h"
#include "execsupp/ErrorCodeCache.h"
#include "mgcore/ApplicationLanguage.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/QuietLock.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Files.h"

namespace {

using PathVec = ErrorCodeCache::PathVec;

constexpr const char* kOwnFile = "Qarnix-errors.txt";
constexpr const char* kOwnFileOfOld = "qarnix.err";

enum LoadState { kNothing, kOwnTexts, kAllTexts };

struct Cache : ErrorCodeCache {
    Cache() : ErrorCodeCache("Other", "\n=========================\n", ", ") {}
};

struct ErrorTexts {
    Cache all;                   // the main cache
    LoadState state = kNothing;  // what the main cache holds
    Cache own;                   // the extra cache
    bool ownIsLoaded = false;

    void Clear() {
        all.Clear();
        own.Clear();
        state = kNothing;
        ownIsLoaded = false;
    }
};

std::mutex gErrorParseGuard;  // guards the texts
// Members end in reverse order, so the mutex is free before the postponed messages go out. With
// the two swapped, a listener that asks for an error text would wait for a mutex its own thread
// holds.
class TextsLock {
    DbgPostpone m_postpone;  // ends after the lock: whoever hears a message may ask for the text of an error
    std::lock_guard<std::mutex> m_lock{gErrorParseGuard};
};

ErrorTexts& Texts() {
    static ErrorTexts& texts = *new ErrorTexts;  // hosts ask for them when the engine has ended, too
    return texts;
}

}  // namespace

// --- Folders

struct LanguageFolders {
    const char* primary;
    const char* fallback;  // null for none
};

static LanguageFolders GetLanguageFolders() {
    switch (ApplicationLanguageCode) {
        case kLanguageEnglish:
            return {"English", nullptr};
        case kLanguageFrench:
            return {"French", "English"};
        case kLanguageGerman:
            return {"German", "English"};
        case kLanguageJapanese:
            return {"Japanese", "English"};
        case kLanguageKorean:
            return {"Korean", "English"};
        case kLanguageSimplifiedChinese:
            return {"ChineseS", "English"};
    }
    DbgMsg(kDWarnInternal)
        << "We must have added a language and not fixed this function. See function description for more info.";
    return {"English", nullptr};
}

void GetLangStr(PStr language) {
    CToPStr(GetLanguageFolders().primary, language);
}

// FindErrorFolders must add this many entries for each place, missing ones included, because
// CollectErrorDocuments walks its result in steps of this size.
constexpr size_t kFoldersPerPlace = 3;  // the place itself, the fallback language's and the user's

// Gives three entries for each of the four places, 12 in all. A folder that doesn't apply is an
// empty PathRef rather than left out. For German the first place gives errors, errors/English and
// errors/German; for English the middle entry is empty.
static std::vector<PathRef> FindErrorFolders() {
    static constexpr struct {
        MgErr (*find)(Path);
        const char* folder;  // below the place; null for the place itself
    } kPlaces[] = {
        {FResDir, "errors"},
        {[](Path path) { return FGetSpecialDir(kSpecialDirErrors, path); }, nullptr},
        {[](Path path) { return FGetSpecialDir(kSpecialDirProject, path); }, "errors"},
        {[](Path path) { return GetAppFolder(kUserLibFolder, path); }, "errors"},
    };
    const LanguageFolders languages = GetLanguageFolders();
    std::vector<PathRef> folders;
    for (const auto& row : kPlaces) {
        PathRef place;
        if (row.find(&place) || !place.IsAPath()) place = PathRef();
        if (place.IsAPath() && row.folder) place.Append(row.folder);
        folders.push_back(place);
        // Fallback before primary: CollectErrorDocuments lets a later folder of a place hide the
        // earlier ones, so swapping these would make the fallback language win.
        for (const char* language : {languages.fallback, languages.primary}) {
            folders.push_back(place.IsAPath() && language ? PathRef(place).Append(language) : PathRef());
        }
    }
    return folders;
}

// Fills the caller's list with the folders that are searched, in the order of FindErrorFolders and
// with its empty entries. An existing list is emptied and reused; after a failure its handle is
// gone as well.
MgErr GetErrorPaths(PathListHandle* paths) {
    if (!paths) return kErrBadArg;
    DbgMsg(kDPrintf) << "GetErrorPaths";
    const auto empty = [](PathListHandle list) {
        while (list && (*list)->cnt > 0) FDestroyPath(&(*list)->elt[--(*list)->cnt]);
    };
    empty(*paths);
    MgErr err = TryMgErr([&]() -> MgErr {
        const std::vector<PathRef> folders = FindErrorFolders();
        const size_t size = offsetof(PathList, elt) + folders.size() * sizeof(Path);
        if (MgErr failed = DSSetHSzOrNewHClr(reinterpret_cast<UHandle*>(paths), size)) return failed;
        memset(**paths, 0, size);
        // The count goes up after each copy, so if the fifth copy fails it stands at 4, and the
        // clean-up below destroys just those four.
        for (const PathRef& folder : folders) {
            if (MgErr failed = folder.CopyToPath(&(**paths)->elt[(**paths)->cnt])) return failed;
            (**paths)->cnt++;
        }
        return kErrNone;
    });
    if (err) {
        empty(*paths);
        DSDisposeHandleVar(reinterpret_cast<UHandle*>(paths));
    }
    DbgMsg(kDPrintf) << "GetErrorPaths DONE";
    return err;
}

// --- Files

static std::string InLowerCase(std::string text) {
    StdStringToLower(&text);
    return text;
}

static std::vector<std::string> ListFolder(const PathRef& folder) {  // in order; a folder that is missing has no files
    std::vector<std::string> names;
    DIR* stream = folder.IsAPath() ? opendir(folder.ToString(PathRefFormatUnix()).c_str()) : nullptr;
    if (!stream) return names;
    while (const dirent* entry = readdir(stream)) names.push_back(entry->d_name);
    closedir(stream);
    std::sort(names.begin(), names.end());
    return names;
}

static bool IsErrorFileName(const std::string& lowerCaseName) {
    return lowerCaseName.ends_with("-errors.txt") || lowerCaseName.ends_with(".err");
}

// All error files, or those with the wanted names (in lower case), of which each counts once. Within a place, a file in
// the user's language hides those of the same name in the fallback language and in the place itself.
static PathVec CollectErrorDocuments(std::set<std::string>* wanted, bool withOwnFile) {
    PathVec documents;
    const std::vector<PathRef> folders = FindErrorFolders();
    for (size_t place = 0; place < folders.size(); place += kFoldersPerPlace) {
        std::vector<std::string> names[kFoldersPerPlace];
        for (size_t i = 0; i < kFoldersPerPlace; i++) names[i] = ListFolder(folders[place + i]);
        for (size_t i = 0; i < kFoldersPerPlace; i++) {
            // Names from the later folders of the same place. With Foo-errors.txt in errors and
            // foo-errors.txt in errors/German, the German one is taken and the first ignored. For
            // the last folder the set stays empty, so nothing hides its files.
            std::set<std::string> hiding;
            for (size_t j = i + 1; j < kFoldersPerPlace; j++)
                for (const std::string& name : names[j]) hiding.insert(InLowerCase(name));
            for (const std::string& name : names[i]) {
                const std::string key = InLowerCase(name);
                if (!IsErrorFileName(key)) continue;
                if (hiding.contains(key)) {
                    DbgMsg(kDPrintf) << "Ignoring file " << name.c_str();
                    continue;
                }
                // Erasing the name both tests for it and uses it up, so a file of that name in a
                // later place finds it gone. An empty set therefore lets no file through, while a
                // null one doesn't filter by name.
                if (wanted && !wanted->erase(key)) continue;
                // Skips the engine's file under both its names and in all places. kOwnFile has a
                // capital and must be lowered to match the key; kOwnFileOfOld is in lower case
                // already.
                if (!withOwnFile && (key == InLowerCase(kOwnFile) || key == kOwnFileOfOld)) continue;
                documents.push_back(PathRef(folders[place + i]).Append(name));
            }
        }
    }
    return documents;
}

// Loads the engine's own file, in the user's language where there is such a file. False when memory ran out.
static bool LoadOwnFile(ErrorCodeCache* cache) {
    const MgErr err = TryMgErr([&]() -> MgErr {
        PathRef folder;
        if (MgErr failed = FResDir(&folder)) return failed;
        folder.Append("errors");
        const LanguageFolders languages = GetLanguageFolders();
        // The language counts for more than the name: for French it tries
        // French/Qarnix-errors.txt, French/qarnix.err, then the same two under English. The first
        // file that exists settles it, even if loading it fails.
        for (const char* language : {languages.primary, languages.fallback}) {
            for (const char* name : {kOwnFile, kOwnFileOfOld}) {
                if (!language) continue;
                const PathRef file = PathRef(folder).Append(language).Append(name);
                if (file.IsFile()) return cache->LoadFiles({file});
            }
        }
        return kErrNotFound;
    });
    // A missing file also gives true, so a caller has to look at the number of entries to learn
    // whether texts came in.
    return err != kErrNoMemory;
}

// Reads all files into the main cache unless they are there. False when there are none, or no memory for them.
static bool LoadAllLocked() {
    ErrorTexts& texts = Texts();
    if (texts.state != kAllTexts) {
        // The engine's own file comes first: copies of it, which other releases may have left, are then passed over.
        if (texts.state == kNothing) LoadOwnFile(&texts.all);
        // If the engine's file gave no texts, its names aren't passed over, so that a copy in one
        // of the other folders can still supply them.
        const bool hasOwnTexts = texts.all.GetNumEntries() != 0;
        const MgErr err =
            TryMgErr([&]() -> MgErr { return texts.all.LoadFiles(CollectErrorDocuments(nullptr, !hasOwnTexts)); });
        texts.state = kAllTexts;
        // What was read before memory ran out is dropped, so that a part isn't taken for the
        // whole. After other errors the texts that did load are kept.
        if (err == kErrNoMemory) texts.all.Clear();
    }
    if (texts.all.GetNumEntries()) return true;
    texts.all.Clear();       // families without codes
    texts.state = kNothing;  // the next call tries again
    return false;
}

// --- Single texts

static LStrHandle FindOwnTextLocked(int32_t code) {
    // Needs the lock held. The main cache answers as long as it holds the engine's texts alone;
    // once all files are in it, the extra cache is filled on the first question and answers until
    // the texts are cleared.
    ErrorTexts& texts = Texts();
    if (texts.state == kNothing) {
        texts.state = kOwnTexts;
        if (!LoadOwnFile(&texts.all) || !texts.all.GetNumEntries()) {  // an update may be about to put it there
            texts.all.Clear();
            texts.state = kNothing;
        }
    } else if (texts.state == kAllTexts && !texts.ownIsLoaded) {
        // If memory runs out here, the main cache answers this time and the next call tries the
        // extra one again.
        texts.ownIsLoaded = LoadOwnFile(&texts.own);
        if (!texts.ownIsLoaded) texts.own.Clear();
    }
    return (texts.ownIsLoaded ? texts.own : texts.all).GetErrorTextHandle(code);
}

bool GetErrorText(int32_t code, PStr shortText, LStrHandle* text) {
    if (!shortText && !text) return false;
    AutoDSHandle<LStrHandle> found;
    {
        const TextsLock hold;
        found.Reset(FindOwnTextLocked(code));
    }
    if (shortText) shortText[0] = 0;
    if (!found) return false;
    if (shortText) {
        // A Pascal string keeps its length in one byte, so 255 is the most it can hold: a text of
        // 300 bytes is reported here and loses its last 45. The handle output keeps the full text.
        if ((*found)->cnt > 255) {
            DbgMsg(kDWarnInternal) << "Error code text truncated when converting to PStr. Original LStr length="
                                   << (*found)->cnt;
        }
        LToPStr(*found, shortText);
    }
    if (text) {
        // The old handle goes only now that there is a new one. On entry *text must therefore be
        // null or a valid handle; it stays as it was when no text is found.
        DSDisposeHandle(reinterpret_cast<UHandle>(*text));
        *text = found.Release();
    }
    return true;
}

// The text of a code; else that of the unspecified error, or a last resort.
static LStrHandle GetTextOrUnspecified(int32_t code) {
    LStrHandle text = nullptr;
    // Tried from left to right up to the first success. Code 0 ends it at once with a null handle,
    // which the callers turn into an empty text.
    if (code == kErrNone || GetErrorText(code, nullptr, &text) || GetErrorText(kQXE_Unspecified, nullptr, &text))
        return text;
    DbgMsg(kDWarnInternal) << "Where is kQXE_Unspecified defined? Check qarnix-errors.txt";
    CToLHStr("Unspecified error occurred.", &text);
    return text;
}

void GetErrorTextOrUnspecified(int32_t code, PStr text) {
    AutoDSHandle<LStrHandle> found(GetTextOrUnspecified(code));
    LToPStr(found ? *found : nullptr, text);
}

MgErr GetErrorHandleOrUnspecified(int32_t code, LStrHandle* text) {
    if (!text) return kErrBadArg;
    AutoDSHandle<LStrHandle> found(GetTextOrUnspecified(code));
    // Null is the proper answer for code 0 alone. For other codes it means that not even the fixed
    // text could be made.
    if (code && !found) return kErrNoMemory;
    return LStrFromPtr(text, found ? (*found)->cnt : 0, found ? (*found)->str : nullptr);
}

// Looks through the texts of all files, unlike GetErrorText, and so may have to read them first.
// Returns 1 with a handle that the caller owns, or 0 with *text untouched.
int32_t GGetOneErrorCode(int32_t code, LStrHandle* text) {
    if (!text) return 0;
    const TextsLock hold;
    LStrHandle found = LoadAllLocked() ? Texts().all.GetErrorTextHandle(code) : nullptr;
    if (!found) return 0;
    DSDisposeHandle(reinterpret_cast<UHandle>(*text));
    *text = found;
    return 1;
}

std::string MeaningOfError(int32_t code) {
    AutoDSHandle<LStrHandle> text;
    // The main cache with the texts of other products is asked first, then the engine's own texts.
    // Both calls take the lock themselves, so it must not be held here.
    if (!GGetOneErrorCode(code, text.Var())) text.Reset(GetTextOrUnspecified(code));
    return LStrHandleToStdString(text.Get());
}

int32_t ZDGetOneErrorCode(int32_t code, LStrHandle* text) {
    return GGetOneErrorCode(code, text);
}

// Returns the first of the engine's codes from start on that has no text, or 0 if there is none.
// To find the next gap, call it again with the result plus 1.
int32_t GValidateErrorCodes(int32_t start) {
    static constexpr struct { int32_t first, last; } kRanges[] = {{1, 131}, {1000, 1768}};  // the engine's own codes
    AutoDSHandle<LStrHandle> text;
    for (const auto& range : kRanges) {
        // A start of 500 lies beyond the first range, whose loop then doesn't run, and the search
        // begins at 1000; a start of 1100 begins at 1100. One handle serves all codes, because
        // each hit replaces it.
        for (int32_t code = std::max(start, range.first); code <= range.last; code++)
            if (!GGetOneErrorCode(code, text.Var())) return code;
    }
    return 0;
}

// --- Families

// Reports the arguments that are missing.
struct NamedArgument {
    const void* value;
    const char* name;
};
static bool AreGiven(std::initializer_list<NamedArgument> arguments) {
    bool given = true;
    for (const NamedArgument& argument : arguments) {
        if (argument.value) continue;
        DbgMsg(kDWarn) << argument.name << " cannot be NULL";
        given = false;
    }
    return given;
}

int32_t GGetNumErrorFamilies(int32_t* count) {
    const TextsLock hold;
    const bool loaded = LoadAllLocked();
    if (!AreGiven({{count, "numFamilies"}})) return 0;
    *count = static_cast<int32_t>(Texts().all.GetNumFamilies());
    return loaded;
}

static int32_t SizeOf(LStrArrayHandle array) {
    return array ? (*array)->cnt : 0;
}

int32_t GGetAllErrorFamilies(LStrArrayHandle families, LStrArrayHandle displayNames) {
    const TextsLock hold;
    if (!LoadAllLocked()) return 0;
    // With arrays of 5 and 3 and four families, both warnings go out, the first three families are
    // stored and the result is still 1. A null array counts as size 0, so it isn't touched.
    const int32_t size = std::min(SizeOf(families), SizeOf(displayNames));
    if (SizeOf(families) != SizeOf(displayNames)) {
        DbgMsg(kDWarn) << "Array handles have different sizes. Family=" << SizeOf(families)
                       << " and Display=" << SizeOf(displayNames);
    }
    const auto& found = Texts().all.GetFamilies();
    const auto count = static_cast<int32_t>(found.size());
    if (size != count) {
        DbgMsg(kDWarn) << "input arrays should be same size as number of family names. Arraysize=" << size
                       << " and number of names=" << count;
    }
    int32_t i = 0;
    for (const auto& [name, displayName] : found) {
        if (i == size) break;
        if (StdStringToLStrHandleSafe(name, &(*families)->elt[i])) return 0;
        if (StdStringToLStrHandleSafe(displayName, &(*displayNames)->elt[i])) return 0;
        i++;
    }
    return 1;
}

int32_t GGetNumErrorCodesInFamily(const LStrHandle* family, int32_t* count) {
    // Two calls, because the second list reads *family and may be built only when the first has
    // shown that family isn't null.
    if (!AreGiven({{family, "inputFamilyName"}, {count, "numCodes"}}) || !AreGiven({{*family, "*inputFamilyName"}}))
        return 0;
    const TextsLock hold;
    const bool loaded = LoadAllLocked();
    *count = loaded ? Texts().all.GetNumCodesInFamily(LStrHandleToStdString(*family)) : 0;
    return loaded;
}

int32_t GGetErrorCodes(const LStrHandle* family, ErrorCodeArrayHandle* codes, LStrArrayHandle* texts) {
    if (!AreGiven({{family, "inputFamilyName"}, {codes, "ecArray"}, {texts, "errMsgArray"}}) ||
        !AreGiven({{*family, "*inputFamilyName"}, {*codes, "*ecArray"}, {*texts, "*errMsgArray"}}))
        return 0;
    const TextsLock hold;
    if (!LoadAllLocked()) return 0;
    ErrorCodeCache::CodeTexts found;
    Texts().all.GetCodesInFamily(LStrHandleToStdString(*family), &found);
    // The shorter array sets the limit: with 10 codes and arrays of 8 and 6, six are stored and
    // the rest is left out without a warning. The max keeps a negative count from turning into a
    // huge size_t.
    const auto room = static_cast<size_t>(std::max(0, std::min((**codes)->cnt, (**texts)->cnt)));
    for (size_t i = 0; i < std::min(found.size(), room); i++) {
        (**codes)->elt[i] = found[i].first;
        if (StdStringToLStrHandleSafe(found[i].second, &(**texts)->elt[i])) return 0;
    }
    return 1;
}

// --- Exchange with other machines

MgErr ImportErrorTexts(UHandle flattened) {
    if (!AreGiven({{flattened, "errorCodeData"}})) return kErrBadArg;
    const TextsLock hold;
    ErrorTexts& texts = Texts();
    const MgErr err = TryMgErr([&]() -> MgErr {
        MemInputBuf bytes(*flattened, static_cast<size_t>(DSGetHandleSize(flattened)));
        BinDataReader in(&bytes, GetSwappingEndianizer());
        std::vector<std::pair<int32_t, std::string>> codes;  // all of them or none
        // The status is tested before each code, so a read error ends the loop whatever the count
        // claims. A count of 0 that was read without error is a valid empty list.
        for (int32_t left = in.ReadInt32(); left > 0 && !in.Status(); left--) {
            const int32_t code = in.ReadInt32();
            in.ReadLStrString(codes.emplace_back(code, "").second);
        }
        if (MgErr failed = in.Status()) return failed;
        for (const auto& [code, text] : codes) texts.all.SetErrorText(code, text.substr(0, text.find('\0')));
        return kErrNone;
    });
    // Memory may have run out between two texts. Rather than keep a mixture, the cache is emptied
    // and read from the files at the next question. Other errors leave cache and state as they
    // were.
    if (err == kErrNoMemory) {
        texts.all.Clear();
        texts.state = kNothing;
    }
    // LoadAllLocked then reads no files on top of the imported texts. Single texts come from the
    // extra cache in this state, which the import doesn't touch.
    if (!err) texts.state = kAllTexts;
    return err;
}

// Reads the files into a cache of its own, so it needs no lock and leaves the shared texts alone.
// *flattened is set only on success, when the new handle belongs to the caller; a handle already
// in it isn't disposed of.
MgErr ExportErrorTexts(CPStrHandle fileNames, UHandle* flattened) {
    if (!AreGiven({{flattened, "errorCodeData"}})) return kErrBadArg;
    return TryMgErr([&]() -> MgErr {
        std::set<std::string> wanted;
        // A null or empty list leaves wanted empty, which matches no file, so the result is a
        // count of 0 and not all texts.
        for (int32_t i = 0; fileNames && i < (*fileNames)->cnt; i++)
            wanted.insert(InLowerCase(PStrToStdString(CPStrIndex(fileNames, i))));
        Cache cache;
        if (cache.LoadFiles(CollectErrorDocuments(&wanted, true)) == ErrorCodeCache::kNoMemory) return kErrNoMemory;

        HandleOutputBuf bytes(0);
        BinDataWriter out(&bytes, GetSwappingEndianizer());
        // ImportErrorTexts reads as many entries as this count says, so it must come from the same
        // list that the loop walks.
        out.WriteInt32(static_cast<int32_t>(cache.GetAllCodes().size()));
        for (int32_t code : cache.GetAllCodes()) {
            out.WriteInt32(code);
            out.WriteLStrString(cache.GetErrorText(code));
        }
        if (out.Status()) return kErrNoMemory;
        *flattened = bytes.ReleaseHandle(true);
        return kErrNone;
    });
}

// --- The service

namespace {

class QXErrorsService final : public RefcountedServiceObject_T<QXErrorsService> {
    const char* GetName() const override { return "QXErrors"; }
    MgErr Initialize() override { return Uninitialize(); }  // somebody may have asked before, when there were none
    // Puts the texts back to kNothing, so a question that comes after this reads the files again.
    MgErr Uninitialize() override {
        const TextsLock hold;
        Texts().Clear();
        return kErrNone;
    }
};

}  // namespace

IServiceObject* GetQXErrorsService() {
    return QXErrorsService::Instance();
}
