// Each section and each key keeps the comment lines that stand before it in the file. Those behind the last key belong
// to the object. Saving replaces the file in one step.
#include "inifile/IniFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdlib>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "mgcore/FileReplacement.h"
#include "mgcore/UTF8Mark.h"
#include "qxrt/Files.h"

namespace {

using Lines = std::vector<std::string>;
template <class T>
using Records = std::vector<std::unique_ptr<T>>;  // pointers: a value's text stays where it is when others change

// Whatever the letter case: what is the same name has the same hash.
uint32_t HashOf(std::string_view name) {
    // This is FNV-1a with bit 0x20 set in each character, which makes 'A' and 'a' agree. Some
    // other pairs, such as '@' and '`', agree as well. So equal hashes prove nothing, and SameName
    // has to decide.
    uint32_t hash = 2166136261u;
    for (const char c : name)
        hash = (hash ^ static_cast<uint32_t>(c | 0x20)) * 16777619u;
    return hash;
}

// The hash must fit the name, because searches in unsorted lists skip records with another hash.
// So names are to be changed through SetName.
struct Named {
    uint32_t hash = 0;
    std::string name;

    void SetName(std::string_view text) {
        name = std::string(text);  // copied: the text may be a part of the name
        hash = HashOf(name);
    }
};

struct Key : Named {
    std::string value;
    Lines comments;
    char quote = 0;  // the quotes around the value in the file; 0 for none
};

struct Section : Named {
    Lines comments;
    Records<Key> keys;
    // Parse clears this for the sections it reads. Compose needs it to see where the file has no
    // blank lines of its own.
    bool isNew = true;  // the key was added by a change, not read from a file
};

// Identifies one state of a file. A zeroed stamp means that the state is unknown; IniFileChanged
// then reports an existing file as changed.
struct FileStamp {
    dev_t device;
    ino_t inode;
    off_t size;
    time_t seconds;
    long nanoseconds;
    bool operator==(const FileStamp&) const = default;
};

constexpr std::string_view kWhite = " \t\n\v\f\r";
constexpr std::string_view kNoSection = "(null)";  // the name of the section before the first header

}  // namespace

struct IniObject {
    explicit IniObject(bool byName) : sorted(byName) {}
    // A copy would close the same descriptor a second time, and its current would point into the
    // other object's sections.
    IniObject(const IniObject&) = delete;
    ~IniObject() { Hold(-1); }

    // Keeps the file of the stamp open: otherwise a file that replaces it could get its inode number, and look the same
    // when size and time agree, too.
    void Hold(int descriptor) {
        // The object holds a duplicate of its own, so the caller still has to close the descriptor
        // it passed. A negative argument just lets go of the file held before.
        if (held >= 0) close(held);
        held = descriptor < 0 ? -1 : fcntl(descriptor, F_DUPFD_CLOEXEC, 0);
    }

    // While this is true, sections and keys must be in the order of SortsBefore, since they are
    // then searched by halves. Whatever adds, renames or reads records has to keep that order.
    bool sorted;
    Records<Section> sections;
    Lines trailingComments;
    // Must be reset before its record is destroyed, as IniReadStream and IniRemoveSection do.
    // Adding and sorting move only the owning pointers, so it stays valid through them.
    Section* current = nullptr;  // the section that was found last, where the next search begins
    // The next IniGetString on this object overwrites it, whichever key is asked for.
    std::string result;          // keeps the last answer of IniGetString
    std::string fileName;
    FileStamp stamp{};
    int held = -1;
    int32_t readFlags = kIniReadDoubleQuotes;
    int32_t writeFlags = kIniWriteSafely | kIniWriteUniqueTemp | kIniWriteBlanks | kIniWriteSync;
    int32_t maxWidth = 80;
    char splitCharacter = 0;
};

// --- Names and lists

static std::string_view Trimmed(std::string_view text) {
    const size_t begin = text.find_first_not_of(kWhite);
    if (begin == text.npos) return {};
    return text.substr(begin, text.find_last_not_of(kWhite) + 1 - begin);
}

// Callers may pass null for a name or a value; it counts as an empty text.
static std::string_view Trimmed(const char* text) {
    return text ? Trimmed(std::string_view(text)) : std::string_view();
}

// The same in every locale: the order of a sorted file depends on it.
static uint8_t Upper(char c) {
    // The result is unsigned, so that bytes from 0x80 on sort behind ASCII, whether or not char is
    // signed.
    return static_cast<uint8_t>(c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c);
}
static bool SameCharacter(char a, char b) {
    return a == b || Upper(a) == Upper(b);
}

static bool SameName(std::string_view a, std::string_view b) {
    return a.size() == b.size() && std::equal(a.begin(), a.end(), b.begin(), SameCharacter);
}

static bool SortsBefore(std::string_view a, std::string_view b) {
    // The first characters that differ decide, compared as capitals: "ab" comes before "a_",
    // because 'B' is 0x42 and '_' is 0x5F. If one name is the beginning of the other, the shorter
    // one comes first: "Port" before "Port2".
    const auto [x, y] = std::mismatch(a.begin(), a.end(), b.begin(), b.end(), SameCharacter);
    if (x == a.end() || y == b.end()) return a.size() < b.size();
    return Upper(*x) < Upper(*y);
}

// Needs a list in the order of SortsBefore. The result is the first record that doesn't sort
// before the name: either the name itself or the place to insert it.
template <class T>
static auto Place(const Records<T>& list, std::string_view name) {  // the place of a name in a sorted list
    return std::lower_bound(list.begin(), list.end(), name,
                            [](const auto& record, std::string_view text) { return SortsBefore(record->name, text); });
}

template <class T>
static size_t IndexOf(const Records<T>& list, std::string_view name,
                      bool sorted) {  // the list's size when the name is missing
    auto found = list.end();
    if (sorted) {
        found = Place(list, name);
        // lower_bound also stops at the next larger name, so the name itself has to be compared.
        if (found != list.end() && !SameName((*found)->name, name)) found = list.end();
    } else {
        found = std::find_if(list.begin(), list.end(), [&, hash = HashOf(name)](const auto& record) {
            return record->hash == hash && SameName(record->name, name);
        });
    }
    return static_cast<size_t>(found - list.begin());
}

template <class T>
static T* Find(const Records<T>& list, std::string_view name, bool sorted) {
    const size_t index = IndexOf(list, name, sorted);
    return index < list.size() ? list[index].get() : nullptr;
}

// A new record goes to its place in a sorted list, and to the end of any other. A record that is
// found keeps its name as it was spelled first: adding "PORT" to a list with "Port" returns
// "Port".
template <class T>
static T& FindOrAdd(Records<T>* list, std::string_view name, bool sorted) {
    auto place = list->end();
    if (sorted) {
        place = list->begin() + (Place(*list, name) - list->begin());
        if (place != list->end() && SameName((*place)->name, name)) return **place;
    } else if (T* const found = Find(*list, name, false)) {
        return *found;
    }
    auto record = std::make_unique<T>();
    record->SetName(name);
    return **list->insert(place, std::move(record));
}

// Stable, so records whose names differ only in letter case keep their order.
template <class T>
static void SortByName(Records<T>* list) {
    std::stable_sort(list->begin(), list->end(),
                     [](const auto& a, const auto& b) { return SortsBefore(a->name, b->name); });
}

static void SortAll(Records<Section>* sections) {
    for (const auto& section : *sections) SortByName(&section->keys);
    SortByName(sections);
}

// Repeated calls for the same section cost one comparison of names, since the last hit is tried
// first. A failed search leaves current as it was.
static Section* FindSection(IniObject* ini, const char* name) {
    const std::string_view trimmed = Trimmed(name);
    if (!ini->current || !SameName(ini->current->name, trimmed)) {
        Section* found = Find(ini->sections, trimmed, ini->sorted);
        if (!found) return nullptr;
        ini->current = found;
    }
    return ini->current;
}

static Key* FindKey(IniObject* ini, const char* section, const char* key) {
    const Section* found = FindSection(ini, section);
    return found ? Find(found->keys, Trimmed(key), ini->sorted) : nullptr;
}

// --- Reading

static std::string_view TakeLine(std::string_view* text) {  // a line ends at LF, CR, both in any order, or a NUL
    // The length of 3 is needed: without it, the literal would end at its NUL. Without any line
    // end, the rest of the text is the line.
    const size_t end = std::min(text->find_first_of(std::string_view("\n\r\0", 3)), text->size());
    const std::string_view line = text->substr(0, end);
    const std::string_view pair = text->substr(end, 2);
    // For "a\r\nb", end is 1 and the pair makes it three characters to remove, which leaves "b".
    // "\n\n" is no pair, so the blank line between isn't lost. The limit covers a last line
    // without a line end.
    text->remove_prefix(std::min(text->size(), end + (pair == "\r\n" || pair == "\n\r" ? 2 : 1)));
    return line;
}

static std::string_view HeaderName(std::string_view line) {  // empty when the line is no section header
    // Expects a trimmed line. "[ Main ] x" gives "Main"; what follows the bracket is ignored. "[]"
    // gives an empty name and so is no header.
    if (!line.starts_with('[')) return {};
    const size_t end = line.find(']');
    return end == line.npos ? std::string_view() : Trimmed(line.substr(1, end - 1));
}

struct KeyLine {
    std::string_view name;  // empty when the line is no key
    std::string_view value;
    char quote = 0;
};

// Expects a trimmed line. The views in the result point into it, so they hold only as long as the
// text that is being read.
static KeyLine SplitKeyLine(std::string_view line, int32_t flags) {
    if (line.starts_with(';') || line.starts_with('[')) return {};
    size_t separator = line.find_first_of(flags & kIniReadColons ? "=:" : "=");
    if (separator == line.npos) return {};
    KeyLine result{Trimmed(line.substr(0, separator)), {}};
    // With colons allowed, "Path := x" is cut at the colon; this step skips the '=' as well, so
    // that the value is "x" and not "= x".
    if (line.substr(separator).starts_with(":=")) separator++;
    std::string_view value = Trimmed(line.substr(separator + 1));
    // This comes before the quotes are removed: the value \"\" is accepted as an empty one even
    // without kIniReadEmptyValues.
    if (value.empty() && !(flags & kIniReadEmptyValues)) return {};
    const char quote = value.empty() ? char{0} : value[0];
    // A lone quote character would match itself as both ends, hence the minimum of 2. Quotes that
    // the flags don't allow remain a part of the value.
    if (value.size() >= 2 && value.back() == quote &&
        ((quote == '"' && flags & kIniReadDoubleQuotes) || (quote == '\'' && flags & kIniReadSingleQuotes))) {
        result.quote = quote;
        value = value.substr(1, value.size() - 2);
    }
    result.value = value;
    return result;
}

static void Append(Lines* to, Lines&& lines) {
    std::move(lines.begin(), lines.end(), std::back_inserter(*to));
    // Moving the strings leaves emptied ones in the list. Parse goes on collecting in the same
    // list, so they have to go.
    lines.clear();
}

// Whether a key is a piece of a longer value: <stem> was written as "<stem> Line0001" and so on. Names with fewer
// digits are ordinary ones: if "Port Line1" and "Port Line2" were joined, the next change of the file would lose them.
enum class Piece { kNone, kFirst, kNext };

static Piece PieceOf(std::string_view name, std::string_view* stem) {
    // For "Path Line0012", digits is 9, where "0012" begins, and the stem is "Path". A name made
    // up of digits alone gives 0 and fails the test for " Line".
    const size_t digits = name.find_last_not_of("0123456789") + 1;
    if (name.size() - digits < 4 || !name.substr(0, digits).ends_with(" Line")) return Piece::kNone;
    *stem = Trimmed(name.substr(0, digits - 5));
    // Leading zeros are skipped, so "0001" and "00001" both start a value. With zeros only,
    // nothing is left, and the piece is a kNext.
    const size_t number = std::min(name.find_first_not_of('0', digits), name.size());
    return name.substr(number) == "1" ? Piece::kFirst : Piece::kNext;
}

// Keeps records in the file's order, and finds them by the hashes of their names: a file may have very many.
template <class T>
class FileOrder {
public:
    // The map keeps plain pointers to the records. They stay valid while the list grows, because
    // the list holds owning pointers, not the records themselves. Every record of the list must
    // have been added through the same FileOrder, or it won't be found.
    T& FindOrAdd(Records<T>* list, std::string_view name) {
        const uint32_t hash = HashOf(name);
        const auto [begin, end] = m_records.equal_range(hash);
        // Different names can share a hash, so all records with this hash are compared by name.
        for (auto at = begin; at != end; ++at)
            if (SameName(at->second->name, name)) return *at->second;
        T& record = *list->emplace_back(std::make_unique<T>());
        record.SetName(name);
        m_records.emplace(hash, &record);
        return record;
    }

private:
    std::unordered_multimap<uint32_t, T*> m_records;
};

// Turns "Path Line0001" = "ab" and "Path Line0002" = "cd" into "Path" = "abcd". A piece is
// appended if it directly follows a piece with the same stem. Its number isn't compared with the
// one before, so the order in the file counts. A later piece without a beginning stays an ordinary
// key.
static void JoinPieces(Records<Key>* keys) {
    Records<Key> joined;
    std::string stem;  // the name of the value that is being joined; empty for none
    bool isRenamed = false;
    for (auto& key : *keys) {
        std::string_view keyStem;
        const Piece piece = PieceOf(key->name, &keyStem);
        if (piece == Piece::kNext && !stem.empty() && SameName(stem, keyStem)) {
            joined.back()->value += key->value;
            if (!joined.back()->quote) joined.back()->quote = key->quote;  // quotes keep the blanks at the value's end
            Append(&joined.back()->comments, std::move(key->comments));
            continue;
        }
        // The stem is copied before SetName, as keyStem points into the name that is about to be
        // replaced. Any key that doesn't begin a value clears the stem and so ends the joining.
        stem = piece == Piece::kFirst ? keyStem : std::string_view();
        if (!stem.empty()) key->SetName(stem);
        isRenamed |= !stem.empty();
        joined.push_back(std::move(key));
    }
    *keys = std::move(joined);
    if (!isRenamed) return;
    // An earlier key may have had this name: the later one counts, as always.
    joined.clear();
    // The second pass merges equal names: the value stays at the place of the first key but has
    // the text of the last one. The comments of all of them are collected.
    FileOrder<Key> order;
    for (const auto& key : *keys) {
        Key& place = order.FindOrAdd(&joined, key->name);
        place.value = std::move(key->value);
        place.quote = key->quote;
        Append(&place.comments, std::move(key->comments));
    }
    *keys = std::move(joined);
}

// Lines that are neither headers nor keys gather in trailing until the next header or key takes
// them over. What is left at the end stays there, as the lines behind the last key. A repeated
// section or key is merged into the first one, where the later value counts.
static void Parse(std::string_view text, int32_t flags, bool sorted, Records<Section>* sections, Lines* trailing) {
    // In a sorted file, the lines would lose the places they refer to, so they aren't kept.
    const bool keepLines = flags & kIniReadComments && !sorted;
    Section* section = nullptr;
    FileOrder<Section> order;
    // One index for each section, so that a section whose header appears again goes on with the
    // keys it already has.
    std::unordered_map<const Section*, FileOrder<Key>> keys;
    while (!text.empty()) {
        const std::string_view line = TakeLine(&text);
        const std::string_view content = Trimmed(line);
        if (const std::string_view name = HeaderName(content); !name.empty()) {
            section = &order.FindOrAdd(sections, name);
            section->isNew = false;
            Append(&section->comments, std::move(*trailing));
            continue;
        }
        const KeyLine found = SplitKeyLine(content, flags);
        // Keys before the first header are accepted only along with colons; they go into the
        // section kNoSection. Otherwise such a line is treated like a comment.
        if (!found.name.empty() && (section || flags & kIniReadColons)) {
            if (!section) {
                section = &order.FindOrAdd(sections, kNoSection);
                section->isNew = false;
            }
            Key& key = keys[section].FindOrAdd(&section->keys, found.name);
            key.value = found.value;
            key.quote = found.quote;
            Append(&key.comments, std::move(*trailing));
            continue;
        }
        // Blank lines at the very top are dropped. Once a section or a kept line exists, blank
        // lines are kept like comments, and Compose relies on them as separators.
        const bool atTop = sections->empty() && trailing->empty();
        if (keepLines && !(content.empty() && atTop)) trailing->emplace_back(line);
    }
    // Joining has to come before sorting: it depends on pieces that follow each other in the file,
    // and it changes names.
    for (const auto& entry : *sections) JoinPieces(&entry->keys);
    if (sorted) SortAll(sections);
}

// Byte order marks of UTF-16 and UTF-32. The little-endian mark of UTF-32 also begins with FF FE,
// so the first test covers it. The last literal needs its length because it begins with NULs.
static bool IsWideText(std::string_view text) {
    return text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF") ||
           text.starts_with(std::string_view("\0\0\xFE\xFF", 4));
}

// The text is parsed into new lists, and the object is changed only when everything has succeeded.
// So a failed read leaves the old content in place.
int32_t IniReadStream(IniObject* ini, FILE* stream) try {
    std::string text;
    char chunk[16384];
    while (const size_t count = fread(chunk, 1, sizeof chunk, stream)) text.append(chunk, count);
    if (ferror(stream)) return kIniReadFailed;

    std::string_view rest = text;
    if (IsWideText(rest)) return kIniWideText;
    SkipUTF8Mark(&rest);
    // Power failures leave NULs at the end, which would be empty lines.
    rest = rest.substr(0, rest.find_last_not_of('\0') + 1);
    Records<Section> sections;
    Lines trailing;
    Parse(rest, ini->readFlags, ini->sorted, &sections, &trailing);
    // This must be cleared along with the sections, since it points to a record that the next line
    // destroys.
    ini->current = nullptr;
    ini->sections = std::move(sections);
    ini->trailingComments = std::move(trailing);
    return 1;
} catch (const std::bad_alloc&) {
    return kIniNoMemory;
}

// --- Files

static FileStamp StampOf(const struct stat& info) {
    return {info.st_dev, info.st_ino, info.st_size, info.st_mtim.tv_sec, info.st_mtim.tv_nsec};
}

int32_t IniLoadFile(IniObject* ini, const char* fileName) try {
    if (!fileName) return kIniNotFound;
    // Copied first: the caller may pass a pointer to a text that changes later, and once the
    // object has its new content, nothing here can run out of memory.
    std::string name = fileName;
    AutoDescriptor file(open(fileName, O_RDONLY | O_NONBLOCK | O_CLOEXEC));  // a pipe would wait for its writer
    if (!file) return errno == ENOENT || errno == ENOTDIR ? kIniNotFound : kIniCannotRead;
    // O_NONBLOCK was wanted only for the opening; the reading should wait for data as usual.
    fcntl(file, F_SETFL, 0);
    FILE* const stream = fdopen(file, "rb");
    if (!stream) return kIniCannotRead;
    // From here on, fclose closes the descriptor. If both did, it would be closed twice.
    file.Release();
    struct stat info {};
    int32_t result = fstat(fileno(stream), &info) ? int32_t{kIniReadFailed} : IniReadStream(ini, stream);
    // Needs the stream's descriptor, so it must come before fclose. Only regular files are kept
    // open; for a pipe or a device, just the old file is released.
    if (result >= 0) ini->Hold(S_ISREG(info.st_mode) ? fileno(stream) : -1);
    fclose(stream);
    if (result < 0) return result;
    ini->fileName = std::move(name);
    ini->stamp = StampOf(info);  // taken before reading, so that a change during the reading is noticed
    return result;
} catch (const std::bad_alloc&) {
    return kIniNoMemory;
}

int32_t IniFileChanged(IniObject* ini) {
    if (ini->fileName.empty()) return kIniNoFileName;
    struct stat info;
    // Gives 1 if anything in the stamp differs, even if the content is the same.
    if (stat(ini->fileName.c_str(), &info) == 0) return StampOf(info) != ini->stamp;
    // For other errors, loading the file tells what is wrong.
    return errno == ENOENT || errno == ENOTDIR ? int32_t{kIniNotFound} : 1;
}

// Writes the text and closes the file.
static int32_t WriteAndClose(IniObject* ini, FILE* stream) {
    const int file = fileno(stream);
    // IniWriteStream flushes the stream, so the fstat after it sees the final size and time.
    int32_t result = IniWriteStream(ini, stream);
    struct stat info;
    if (fstat(file, &info) && result >= 0) result = kIniWriteFailed;
    // A second descriptor outlives fclose, so that the file can still be held after it is known
    // that closing succeeded. After a failed write, the old stamp and the held file stay.
    const int written = result < 0 || !S_ISREG(info.st_mode) ? -1 : fcntl(file, F_DUPFD_CLOEXEC, 0);
    // Files that can't be synchronized report EINVAL, which isn't taken as a failure.
    if (written >= 0 && ini->writeFlags & kIniWriteSync && fsync(file) && errno != EINVAL) result = kIniWriteFailed;
    if (fclose(stream) && result >= 0) result = kIniWriteFailed;
    if (result >= 0) {
        ini->stamp = StampOf(info);
        ini->Hold(written);
    }
    if (written >= 0) close(written);
    return result;
}

static int32_t Replace(IniObject* ini, const char* fileName) {
    FileReplacement replacement;
    if (const MgErr err = replacement.Begin(fileName, FGetDefPerm(0666)))
        return err == kErrIO || err == kErrDiskFull ? kIniNoTemporary : kIniNotWritable;
    // The stream gets a duplicate, because WriteAndClose closes what it writes to, while Finish
    // still follows on the replacement.
    AutoDescriptor copy(fcntl(replacement.Descriptor(), F_DUPFD_CLOEXEC, 0));
    FILE* const stream = copy ? fdopen(copy, "wb") : nullptr;
    if (!stream) return kIniCannotWrite;
    copy.Release();
    if (const int32_t result = WriteAndClose(ini, stream); result < 0) return result;
    if (const MgErr err = replacement.Finish(ini->writeFlags & kIniWriteSync)) {
        // WriteAndClose has already stored the stamp of the new text, but the file didn't get it.
        // With the stamp cleared, IniFileChanged won't call the file unchanged.
        ini->stamp = {};
        return err == kErrDiskFull ? kIniWriteFailed : kIniNotWritable;
    }
    struct stat info;
    if (replacement.KeepsPlace()) {
        // In this case the stamp must come from the file at the path instead of the descriptor
        // that was written. If it can't be read, the state counts as unknown.
        ini->stamp = stat(fileName, &info) ? FileStamp{} : StampOf(info);
        ini->Hold(-1);
    }
    return 1;
}

int32_t IniSaveFile(IniObject* ini, const char* fileName) try {
    if (!fileName || !*fileName) return kIniNotFound;
    // Copied before the saving for the case that fileName is the object's own name. It is taken
    // over only on success.
    std::string name = fileName;
    int32_t result = kIniCannotWrite;
    struct stat info;
    // /dev/null must not be replaced by a file.
    const bool isDevice = stat(fileName, &info) == 0 && !S_ISREG(info.st_mode);
    // Devices and other special files are opened and written in place, as are all files without
    // kIniWriteSafely.
    if (ini->writeFlags & kIniWriteSafely && !isDevice)
        result = Replace(ini, fileName);
    else if (FILE* stream = fopen(fileName, "wbe"))
        result = WriteAndClose(ini, stream);
    if (result >= 0) ini->fileName = std::move(name);
    return result;
} catch (const std::bad_alloc&) {
    return kIniNoMemory;
}

// --- Writing

// How much of a value goes into a line with so much room. Without quotes, blanks at either side of a cut would be lost:
// so the cut moves to a place without blanks, if need be beyond the room.
static size_t PieceLength(std::string_view value, size_t room, char splitCharacter, bool quoted) {
    // Expects room to be at least 1, which AppendKey ensures. For values longer than the room,
    // each cut tested lies between 1 and size - 1, so both neighbours exist.
    if (value.size() <= room) return value.size();
    constexpr std::string_view kLost = " \t\n\v\f\r\"'";
    // Quote characters count as well: a piece that began and ended with them would lose them when
    // it is read.
    const auto fits = [&](size_t cut) {
        return quoted || (kLost.find(value[cut - 1]) == kLost.npos && kLost.find(value[cut]) == kLost.npos);
    };
    if (splitCharacter) {
        // The piece ends with the split character, so the search begins at room - 1. For "a/b/c"
        // with a room of 3 and '/', last is 1 and the piece is "a/".
        const size_t last = value.rfind(splitCharacter, room - 1);
        if (last != value.npos && fits(last + 1)) return last + 1;
    }
    // Example: "ab cd" with a room of 3 and no quotes. Cuts at 3 and 2 touch the blank, so the cut
    // is 1. The rest, "b cd", can be cut at 3, and the pieces are "a", "b c" and "d".
    for (size_t cut = room; cut > 0; cut--)
        if (fits(cut)) return cut;
    for (size_t cut = room + 1; cut < value.size(); cut++)
        if (fits(cut)) return cut;
    return value.size();
}

static int32_t AppendKey(const IniObject& ini, const Key& key, std::string* out) {
    const std::string_view separator = ini.writeFlags & kIniWriteBlanks ? " = " : "=";
    const std::string quote(key.quote ? 1 : 0, key.quote);
    const auto appendLine = [&](const char* suffix, std::string_view value) {
        out->append(key.name).append(suffix).append(separator).append(quote).append(value).append(quote).append("\n");
    };
    const size_t width = key.name.size() + separator.size() + key.value.size() + 2 * quote.size();
    // A width of -1 means no limit. Other negative widths fall through to kIniNoRoom.
    if (ini.maxWidth == -1 || (ini.maxWidth >= 0 && width <= static_cast<size_t>(ini.maxWidth))) {
        appendLine("", key.value);
        return 1;
    }
    // The 12 is the suffix such as " Line0001" with 9 characters and the longer separator with 3.
    // For the name "Path" without quotes, 16 are taken, and a width of 80 leaves room for 64.
    const size_t taken = 12 + key.name.size() + 2 * quote.size();
    if (ini.maxWidth < 0 || static_cast<size_t>(ini.maxWidth) <= taken) return kIniNoRoom;
    const size_t room = static_cast<size_t>(ini.maxWidth) - taken;
    std::string_view rest = key.value;
    // An empty value can't get here and vanish: if its single line is too wide, the longer
    // numbered line is as well, and kIniNoRoom has been returned.
    for (uint32_t number = 1; !rest.empty(); number++) {
        const size_t length = PieceLength(rest, room, ini.splitCharacter, key.quote != 0);
        char suffix[24];
        snprintf(suffix, sizeof suffix, " Line%04u", number);
        appendLine(suffix, rest.substr(0, length));
        rest.remove_prefix(length);
    }
    return 1;
}

static void AppendLines(const Lines& lines, std::string* out) {
    for (const std::string& line : lines) out->append(line).append("\n");
}

static int32_t Compose(const IniObject& ini, std::string* out) {
    const bool keepLines = ini.writeFlags & kIniWriteComments;
    const Section* before = nullptr;
    for (const auto& section : ini.sections) {
        if (before) {
            // Sections from a file bring their blank lines along as comments, so one is added only
            // next to a section that is new. Without comments, a blank line stands between all
            // sections.
            const bool blankLine = !keepLines || (before->isNew ? before->name != kNoSection : section->isNew);
            if (blankLine) out->append("\n");
        }
        if (keepLines) AppendLines(section->comments, out);
        // Keys without a section have no header if they come first. Anywhere else they need the
        // header "[(null)]", or they would be read as part of the section before.
        if (before || section->name != kNoSection) out->append("[").append(section->name).append("]\n");
        for (const auto& key : section->keys) {
            if (keepLines) AppendLines(key->comments, out);
            if (int32_t result = AppendKey(ini, *key, out); result < 0) return result;
        }
        before = section.get();
    }
    if (keepLines) AppendLines(ini.trailingComments, out);
    return 1;
}

int32_t IniWriteStream(IniObject* ini, FILE* stream) try {
    std::string text(ini->writeFlags & kIniWriteUTF8Mark ? kUTF8Mark : "");
    // The whole text is composed before the first byte is written, so a value without room leaves
    // the stream untouched.
    if (int32_t result = Compose(*ini, &text); result < 0) return result;
    const bool hasMark = ini->writeFlags & kIniWriteUTF8Mark;
    // Otherwise the file would be read as another encoding.
    if (IsWideText(text) || (!hasMark && text.starts_with(kUTF8Mark))) text.insert(0, "\n");
    if (fwrite(text.data(), 1, text.size(), stream) != text.size() || fflush(stream)) return kIniWriteFailed;
    return 1;
} catch (const std::bad_alloc&) {
    return kIniNoMemory;
}

// --- The object

IniObject* IniNew(int32_t sorted) {
    return new (std::nothrow) IniObject(sorted != 0);
}

void IniFree(IniObject* ini) {
    delete ini;
}

int32_t IniSetReadOptions(IniObject* ini, int32_t readFlags) {
    ini->readFlags = readFlags;
    return 1;
}

int32_t IniSetWriteOptions(IniObject* ini, int32_t maxWidth, int32_t splitCharacter, int32_t writeFlags) {
    if (splitCharacter < 0 || splitCharacter > 127) return kIniNotInt;
    ini->maxWidth = maxWidth;
    ini->splitCharacter = static_cast<char>(splitCharacter);
    ini->writeFlags = writeFlags;
    return 1;
}

// The flag is set after the sorting, since it makes searches rely on the order. Comments move
// along with their sections and keys.
void IniSort(IniObject* ini) {
    SortAll(&ini->sections);
    ini->sorted = true;
}

// --- Lookups

int32_t IniHasSection(IniObject* ini, const char* section) {
    return FindSection(ini, section) != nullptr;
}

int32_t IniHasKey(IniObject* ini, const char* section, const char* key) {
    return FindKey(ini, section, key) != nullptr;
}

int32_t IniSectionCount(IniObject* ini) {
    return static_cast<int32_t>(ini->sections.size());
}

// Positions begin at 1; 0, negative numbers and those beyond the list give nullptr.
template <class T>
static T* At(const Records<T>& list, int32_t position) {
    return position >= 1 && static_cast<size_t>(position) <= list.size() ? list[position - 1].get() : nullptr;
}

int32_t IniSectionNameAt(IniObject* ini, int32_t position, const char** name) {
    Section* section = At(ini->sections, position);
    if (!section) return 0;
    // Calls for this section's keys usually follow, and FindSection then finds it at once.
    ini->current = section;
    *name = section->name.c_str();
    return 1;
}

int32_t IniKeyCount(IniObject* ini, const char* section) {
    const Section* found = FindSection(ini, section);
    return found ? static_cast<int32_t>(found->keys.size()) : 0;
}

static const Key* KeyAt(IniObject* ini, const char* section, int32_t position) {
    const Section* found = FindSection(ini, section);
    return found ? At(found->keys, position) : nullptr;
}

// Without a key at this position, *name stays unchanged. The pointer belongs to the key and ends
// with it.
int32_t IniKeyNameAt(IniObject* ini, const char* section, int32_t position, const char** name) {
    const Key* key = KeyAt(ini, section, position);
    if (key) *name = key->name.c_str();
    return key != nullptr;
}

int32_t IniKeyValueAt(IniObject* ini, const char* section, int32_t position, const char** value) {
    const Key* key = KeyAt(ini, section, position);
    if (key) *value = key->value.c_str();
    return key != nullptr;
}

// The value as it stands in the file, without its quotes and with escapes left alone. Unlike the
// other lookups, a missing key sets *value to nullptr.
int32_t IniGetRaw(IniObject* ini, const char* section, const char* key, const char** value) {
    const Key* found = FindKey(ini, section, key);
    *value = found ? found->value.c_str() : nullptr;
    return found != nullptr;
}

// Takes the character that follows a backslash from the text.
static char Unescape(std::string_view* text) {
    // The text must not be empty. Characters without a meaning of their own stand for themselves,
    // which covers the backslash and the quotes.
    const char c = text->front();
    text->remove_prefix(1);
    if (c == 'n') return '\n';
    if (c == 't') return '\t';
    if (c != 'x' || text->size() < 2) return c;
    uint8_t byte = 0;
    // Both characters must be hexadecimal digits: "x41" gives 'A'. For "x4g", only the 'x' is
    // taken, and "4g" remains in the text.
    if (std::from_chars(text->data(), text->data() + 2, byte, 16).ptr != text->data() + 2) return c;
    text->remove_prefix(2);
    return static_cast<char>(byte);
}

int32_t IniGetString(IniObject* ini, const char* section, const char* key, const char** value) try {
    const Key* found = FindKey(ini, section, key);
    if (!found) return 0;
    // Cleared only after the search, because the names passed in may point into the last answer.
    ini->result.clear();
    std::string_view rest = found->value;
    while (!rest.empty()) {
        const char c = rest.front();
        rest.remove_prefix(1);
        if (c != '\\') {
            ini->result += c;
        } else if (!rest.empty()) {
            ini->result += Unescape(&rest);
        }
    }
    *value = ini->result.c_str();
    return 1;
} catch (const std::bad_alloc&) {
    return kIniNoMemory;
}

// Returns 0 for a missing or empty value, and the given error for a wrong one; *value is set only
// on success.
template <class T>
static int32_t GetNumber(IniObject* ini, const char* section, const char* key, T* value, IniError wrong) {
    const Key* found = FindKey(ini, section, key);
    std::string_view text = found ? Trimmed(found->value) : std::string_view();
    if (text.empty()) return 0;
    // from_chars doesn't accept a plus sign, so it is removed: "+5" is 5. "+-5" keeps it and is
    // therefore wrong.
    if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
    T number = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole text must be a number in the type's range: "12abc" stops early, and 3000000000
    // doesn't fit into an int32_t.
    if (result.ec != std::errc() || result.ptr != text.data() + text.size()) return wrong;
    *value = number;
    return 1;
}

int32_t IniGetInt(IniObject* ini, const char* section, const char* key, int32_t* value) {
    return GetNumber(ini, section, key, value, kIniNotInt);
}

int32_t IniGetUInt(IniObject* ini, const char* section, const char* key, uint32_t* value) {
    return GetNumber(ini, section, key, value, kIniNotUInt);
}

int32_t IniGetBool(IniObject* ini, const char* section, const char* key, int32_t* value) {
    const Key* found = FindKey(ini, section, key);
    const std::string_view text = found ? Trimmed(found->value) : std::string_view();
    if (text.empty()) return 0;
    const bool isTrue = SameName(text, "True");
    if (!isTrue && !SameName(text, "False")) return kIniNotBool;
    *value = isTrue;
    return 1;
}

// --- Changes

int32_t IniSetRaw(IniObject* ini, const char* section, const char* key, const char* value, char quote) try {
    const std::string_view sectionName = Trimmed(section);
    const std::string_view keyName = Trimmed(key);
    if (sectionName.empty() || keyName.empty()) return kIniEmptyName;
    // Copied before the change, since the text may belong to this key. Quotes keep the blanks at a value's ends.
    std::string text(quote && value ? std::string_view(value) : Trimmed(value));
    // The change makes this section the current one. An existing key keeps its place, its comments
    // and the spelling of its name.
    ini->current = &FindOrAdd(&ini->sections, sectionName, ini->sorted);
    Key& changed = FindOrAdd(&ini->current->keys, keyName, ini->sorted);
    changed.value = std::move(text);
    changed.quote = quote;
    return 1;
} catch (const std::bad_alloc&) {
    return kIniNoMemory;
}

// Reversed by Unescape. A quote becomes \\\", a carriage return \\x0d. Bytes from 0x80 on are
// copied, so UTF-8 text stays readable.
static std::string Escaped(std::string_view text) {
    std::string out;
    for (const char c : text) {
        const auto byte = static_cast<uint8_t>(c);
        if (c == '\t') {
            out += "\\t";
        } else if (c == '\n') {
            out += "\\n";
        } else if (c == '"' || c == '\\') {
            out += '\\';
            out += c;
        } else if (byte < 0x20 || byte == 0x7F) {
            char code[8];
            snprintf(code, sizeof code, "\\x%02x", byte);
            out += code;
        } else {
            out += c;
        }
    }
    return out;
}

int32_t IniSetString(IniObject* ini, const char* section, const char* key, const char* text, int32_t quoted,
                     int32_t escaped) try {
    const char* plain = text ? text : "";
    const char quote = quoted ? '"' : char{0};
    // Blanks at the ends survive only with quotes, as IniSetRaw trims other values. Escaping alone
    // protects tabs and line ends, but not spaces.
    return IniSetRaw(ini, section, key, escaped ? Escaped(plain).c_str() : plain, quote);
} catch (const std::bad_alloc&) {
    return kIniNoMemory;
}

int32_t IniSetQuotedString(IniObject* ini, const char* section, const char* key, const char* text) {
    return IniSetString(ini, section, key, text, 1, 1);
}

int32_t IniSetInt(IniObject* ini, const char* section, const char* key, int32_t value) {
    char text[16];
    snprintf(text, sizeof text, "%d", value);
    return IniSetRaw(ini, section, key, text, 0);
}

int32_t IniSetBool(IniObject* ini, const char* section, const char* key, int32_t value) {
    return IniSetRaw(ini, section, key, value ? "True" : "False", 0);
}

int32_t IniRenameSection(IniObject* ini, const char* from, const char* to) try {
    const std::string_view name = Trimmed(to);
    if (name.empty()) return kIniEmptyName;
    Section* section = FindSection(ini, from);
    if (!section) return 0;
    section->SetName(name);
    // The new name may belong elsewhere in a sorted list, and searches would miss it at its old
    // place.
    if (ini->sorted) SortByName(&ini->sections);
    return 1;
} catch (const std::bad_alloc&) {
    return kIniNoMemory;
}

// Puts the comments of a removed item in front of the next item's comments, with single blank lines at their ends.
static void MoveComments(Lines lines, Lines* next) {
    // Of the blank lines before and after the text, one each remains: "", "", ";a", "", "" becomes
    // "", ";a", "". If all lines are blank, the first step already reduces them to one.
    const auto isText = [](const std::string& line) { return !Trimmed(line).empty(); };
    const auto textBegin = std::find_if(lines.begin(), lines.end(), isText);
    if (textBegin - lines.begin() > 1) lines.erase(lines.begin() + 1, textBegin);
    const auto textEnd = std::find_if(lines.rbegin(), lines.rend(), isText).base();
    if (lines.end() - textEnd > 1) lines.erase(textEnd + 1, lines.end());
    next->insert(next->begin(), std::make_move_iterator(lines.begin()), std::make_move_iterator(lines.end()));
}

// Lines behind a section's last key stand before the next header in the file, so they belong to
// that section, or to the object after the last one.
static Lines* CommentsAfterSection(IniObject* ini, size_t index) {
    return index + 1 < ini->sections.size() ? &ini->sections[index + 1]->comments : &ini->trailingComments;
}

int32_t IniRemoveKey(IniObject* ini, const char* section, const char* key) try {
    Section* owner = FindSection(ini, section);
    if (!owner) return 0;
    Records<Key>& keys = owner->keys;
    const size_t index = IndexOf(keys, Trimmed(key), ini->sorted);
    if (index == keys.size()) return 0;
    Lines* next = index + 1 < keys.size() ? &keys[index + 1]->comments
                                          : CommentsAfterSection(ini, IndexOf(ini->sections, owner->name, ini->sorted));
    // Works on a copy, so if memory runs out, the key still has its comments. The key is erased
    // only afterwards.
    MoveComments(keys[index]->comments, next);
    keys.erase(keys.begin() + static_cast<ptrdiff_t>(index));
    return 1;
} catch (const std::bad_alloc&) {
    return kIniNoMemory;
}

int32_t IniRemoveSection(IniObject* ini, const char* section) try {
    const size_t index = IndexOf(ini->sections, Trimmed(section), ini->sorted);
    if (index == ini->sections.size()) return 0;
    // Gathers the lines of the section and its keys in the order of the file, so that removing the
    // section loses no comments.
    Lines lines = ini->sections[index]->comments;
    for (const auto& key : ini->sections[index]->keys)
        lines.insert(lines.end(), key->comments.begin(), key->comments.end());
    MoveComments(std::move(lines), CommentsAfterSection(ini, index));
    // The current section may be the one that is erased next.
    ini->current = nullptr;
    ini->sections.erase(ini->sections.begin() + static_cast<ptrdiff_t>(index));
    return 1;
} catch (const std::bad_alloc&) {
    return kIniNoMemory;
}

// Takes the first folder in which access() allows the mode for the file; fileName must not be
// null. With "/etc::conf" and the current folder "/home", the candidates are "/etc/<name>" and
// "/home/conf/<name>"; the empty entry is skipped. If none fits, the result is 0 and the path is
// empty.
int32_t FindFileInSearchList(const char* folders, std::string* path, const char* fileName, int32_t accessMode) {
    path->clear();
    std::string_view rest = folders ? folders : "";
    while (!rest.empty()) {
        const size_t end = std::min(rest.find(':'), rest.size());
        const std::string_view folder = rest.substr(0, end);
        rest.remove_prefix(std::min(rest.size(), end + 1));
        if (folder.empty()) continue;
        if (!folder.starts_with('/')) {
            // With these arguments, getcwd allocates the text itself, so it has to be freed. If
            // the current folder can't be found out, only this relative entry is skipped.
            char* current = getcwd(nullptr, 0);
            if (!current) continue;
            path->append(current).append("/");
            free(current);
        }
        path->append(folder).append("/").append(fileName);
        if (access(path->c_str(), accessMode) == 0) return 1;
        path->clear();
    }
    return 0;
}
