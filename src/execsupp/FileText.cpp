/*
 * Reads and writes text in open files, as strings, single lines or arrays of lines, and converts
 * line ends on request. FPReadText and FPWriteText take a path or a refnum through a FileArgument
 * and end with its Finish, which closes what was opened just for the call; in between, an OpenFile
 * keeps other threads out. When a read meets the end, kErrEOF travels up beside the data, and
 * FPReadText decides whether the caller sees it. Converted reads share afterReturn in the refnum's
 * record, so that a line end split between two reads counts once.
 */
#include "execsupp/FileText.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "execsupp/FileBinary.h"
#include "execsupp/FormatLanguage.h"
#include "mgcore/DebugStream.h"
#include "mgcore/FileManager.h"
#include "mgcore/QXExcept.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDStringBaseImp.h"
#include "typedesc/DSTM.h"

namespace {

// A handle holds four bytes of length before the text, so the largest one has INT32_MAX bytes.
constexpr size_t kMostText = INT32_MAX - 4;
constexpr size_t kFewLines = 16;
// Also the first piece when many lines are counted, and the amount WriteStrings gathers before it
// writes.
constexpr size_t kFirstRoom = 16384;  // bytes, for a file that has no size

// Places are offsets and not pointers, because text may move in memory while it grows.
struct Lines {
    std::string text;
    std::vector<std::pair<size_t, size_t>> places;  // where each line begins, and its length without its end
};

// Finds the end of the line that begins at from, and where the next one begins. False when only more text can tell.
// feed: where the next line feed is, as far as known; a text without any is searched for it only once.
bool FindLineEnd(std::string_view text, size_t from, bool isWhole, size_t* feed, size_t* end, size_t* next) {
    const auto find = [&](char c, size_t start, size_t limit) {
        const void* const found = std::memchr(text.data() + start, c, limit - start);
        return found ? static_cast<size_t>(static_cast<const char*>(found) - text.data()) : limit;
    };
    // Without a line feed *feed was set to the size the text had then. Once the text has grown,
    // that place holds a new byte, and the search goes on from there instead of over the old text.
    if (*feed < from || (*feed < text.size() && text[*feed] != '\n'))
        *feed = find('\n', std::max(*feed, from), text.size());
    *end = find('\r', from, *feed);
    *next = *end + 1;
    if (*end == text.size()) {  // there is no line end
        *next = *end;
        // At the end of the file, the last line is complete without a line end.
        return isWhole;
    }
    if (*end == *feed) return true;
    // A carriage return as the last byte may be the first half of a pair, so more text is needed
    // unless the file ends here.
    if (*next == text.size()) return isWhole;
    // In "ab\r\ncd" from 0, *feed is 3, *end is 2 and *next is 3, which becomes 4: the pair is one
    // line end.
    if (*next == *feed) ++*next;
    return true;
}

// Reads lines one after the other. For a few lines, and for a device, to which nothing can be given back.
MgErr ReadLinesSingly(File file, size_t count, Lines* lines) {
    std::string line;
    while (lines->places.size() < count) {
        const MgErr err = ReadTextLine(file, &line);
        if ((err && err != kErrEOF) || line.empty()) return err;
        // Text that comes with kErrEOF is a last line without an end, so nothing is cut off. It is
        // kept, and if more lines are wanted the next read answers the end.
        const size_t end = err ? 0 : line.ends_with("\r\n") ? 2 : 1;
        lines->places.emplace_back(lines->text.size(), line.size() - end);
        lines->text += line;
    }
    return kErrNone;
}

// Reads growing pieces and splits them as they come. A negative count wants INT32_MAX lines, so
// reading all of them normally ends with kErrEOF, as does a count larger than the file has.
MgErr ReadLines(File file, int32_t count, Lines* lines) {
    const size_t wanted = count < 0 ? INT32_MAX : static_cast<size_t>(count);
    const uint64_t left = BytesLeftInFile(file);
    if (wanted <= kFewLines || left == kUnknownFileSize) return ReadLinesSingly(file, wanted, lines);
    size_t at = 0, next = 0, feed = 0, end;
    bool isWhole = false;
    // For all lines, the first piece is one byte more than is left, so that this read already
    // meets the end. Counted lines take 16384 bytes, then 32768, and so on.
    for (size_t piece = count < 0 ? left + 1 : kFirstRoom; !isWhole && lines->places.size() < wanted; piece *= 2) {
        size_t got;
        const size_t before = lines->text.size();
        lines->text.resize(before + piece);
        const MgErr err = ReadFromFile(file, lines->text.data() + before, piece, &got);
        lines->text.resize(before + got);
        if (err && err != kErrEOF) return err;
        isWhole = err == kErrEOF;
        // When the end of a line isn't known yet, at stays at its beginning and the next piece
        // completes it.
        while (lines->places.size() < wanted && at < lines->text.size() &&
               FindLineEnd(lines->text, at, isWhole, &feed, &end, &next)) {
            lines->places.emplace_back(at, end - at);
            at = next;
        }
    }
    // What was read beyond the last line taken goes back: with 16384 bytes read and at 900, the
    // file moves back 15484 bytes, to where the next line begins.
    const auto rest = static_cast<int64_t>(lines->text.size() - at);
    if (rest)
        if (const MgErr err = FMSeek64(file, -rest, kFromCurrent)) return err;
    return lines->places.size() < wanted ? kErrEOF : kErrNone;
}

MgErr StoreLines(const Lines& lines, const TDImpPtr& type, UHandle* array) {
    const size_t count = lines.places.size();
    if (const MgErr err = SetArraySizeFromTDPtr(type, array, count)) return err;
    if (!*array) return kErrNone;
    *reinterpret_cast<int32_t*>(**array) = static_cast<int32_t>(count);
    auto* const elements = reinterpret_cast<LStrHandle*>(ArrayElts(type, *array));
    for (size_t i = 0; i < count; i++) {
        const auto [start, length] = lines.places[i];
        const std::string_view line = std::string_view(lines.text).substr(start, length);
        if (const MgErr err = SetText(&elements[i], line)) return err;
    }
    return kErrNone;
}

void SkipLineFeed(File file) {
    // Starts as a line feed, so that a read that delivers nothing moves nothing back.
    char next = '\n';
    size_t got = 0;
    ReadFromFile(file, &next, 1, &got);
    if (next != '\n') FMSeek64(file, -1, kFromCurrent);
}

MgErr ReadText(const OpenFile& open, const int32_t* count, bool lines, bool convertEOL, const TDImpPtr& type,
               void* data) {
    const File file = open.Get();
    // A converted read ended with a carriage return just here; its line feed would otherwise count
    // as an empty line. Without lines, ReadTextValue makes this check itself.
    if (lines && open->afterReturn && open->afterReturn == open.Position()) SkipLineFeed(file);
    if (lines && count) {
        if (!type.IsArray() || type.NumDims() != 1 || !GetEltTDRFromContainer(type).IsString()) return kErrBadArg;
        Lines read;
        const MgErr err = ReadLines(file, *count, &read);
        if (err && err != kErrEOF) return err;
        const TDImpPtr plain = MakeArrayTD(1, GetStringTDR());
        const MgErr stored = FillPlainly(
            plain, type, data, [&](void* array) { return StoreLines(read, plain, static_cast<UHandle*>(array)); });
        // An error of storing goes before kErrEOF, with which FPReadText would keep the data.
        return stored ? stored : err;
    }
    if (!lines) return ReadTextValue(file, count ? *count : -1, convertEOL ? &open->afterReturn : nullptr, type, data);
    if (!type.IsString()) return kErrBadArg;
    // Without a count it is one line, which keeps its line end, unlike the lines of an array.
    std::string line;
    const MgErr err = ReadTextLine(file, &line);
    if (convertEOL) line = NativeLineEnds(line);
    const MgErr stored = FillPlainly(GetStringTDR(), type, data,
                                     [&](void* text) { return SetText(static_cast<LStrHandle*>(text), line); });
    return stored ? stored : err;
}

MgErr WriteString(File file, std::string_view text, bool convertEOL) {
    if (!convertEOL || text.find('\r') == std::string_view::npos) return WriteToFile(file, text.data(), text.size());
    const std::string converted = NativeLineEnds(text);
    return WriteToFile(file, converted.data(), converted.size());
}

// Writes whole lines at a time: who follows the file meanwhile would take a part for a line, and its end for another.
MgErr WriteStrings(File file, const TDImpPtr& type, UHandle array, bool convertEOL) {
    const int32_t count = array ? *reinterpret_cast<int32_t*>(*array) : 0;
    std::string lines;
    for (int32_t i = 0; i < count; i++) {
        const std::string_view text = TextOf(reinterpret_cast<LStrHandle*>(ArrayElts(type, array))[i]);
        if (convertEOL && text.find('\r') != std::string_view::npos)
            lines += NativeLineEnds(text);
        else
            lines += text;
        lines += '\n';
        // The last string gets past this whatever the size, so nothing stays behind in lines.
        if (lines.size() < kFirstRoom && i + 1 < count) continue;
        if (const MgErr err = WriteToFile(file, lines.data(), lines.size())) return err;
        lines.clear();
    }
    return kErrNone;
}

}  // namespace

// A count of -1 reads all that is left. As no file reaches that wanted size, success then answers
// kErrEOF too, which FPReadText turns into kErrNone.
MgErr ReadTextBytes(File file, int32_t count, LStrHandle* text) {
    if (count < -1) return kErrBadArg;
    const uint64_t left = BytesLeftInFile(file), wanted = count < 0 ? UINT64_MAX : static_cast<uint64_t>(count);
    const bool known = left != kUnknownFileSize;
    uint64_t room = std::min(wanted, known ? left : kFirstRoom);
    size_t got = 0;
    MgErr err = kErrNone;
    while (!err) {
        if (room > kMostText) return kErrNoMemory;
        if ((err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(text), sizeof(int32_t) + room))) return err;
        size_t read;
        // The address is taken anew each time, since the resizing may have moved the text.
        err = ReadFromFile(file, (**text)->str + got, room - got, &read);
        got += read;
        // With a known size one read is enough. Otherwise the room doubles up to what is wanted:
        // for 40000 bytes it is 16384, 32768, then 40000.
        if (known || got == wanted) break;
        room = std::min(wanted, 2 * room);
    }
    (**text)->cnt = static_cast<int32_t>(got);
    DSSetHandleSize(reinterpret_cast<UHandle>(*text), sizeof(int32_t) + got);
    if (err && err != kErrEOF) return err;
    return got < wanted ? kErrEOF : kErrNone;
}

MgErr ReadTextValue(File file, int32_t count, uint64_t* afterReturn, const TDImpPtr& type, void* data) {
    if (!type.IsString()) return kErrBadArg;
    return FillPlainly(GetStringTDR(), type, data, [&](void* value) {
        auto* const text = static_cast<LStrHandle*>(value);
        const MgErr err = ReadTextBytes(file, count, text);
        if (!afterReturn || (err && err != kErrEOF)) return err;
        std::string_view read = TextOf(*text);
        uint64_t end = 0;  // stays so for a device
        FMTell64(file, &end);
        // If one read gave "ab\r" and ended at 3, *afterReturn is 3. The next gives "\ncd" and
        // ends at 6; 6 - 3 is 3, so its line feed belongs to the former line end. This must be
        // settled before the next line changes *afterReturn.
        const bool isSecondHalf = read.starts_with('\n') && *afterReturn && *afterReturn == end - read.size();
        if (read.ends_with('\r')) *afterReturn = end;
        if (isSecondHalf)
            read.remove_prefix(1);
        else if (read.find('\r') == std::string_view::npos)
            return err;
        const MgErr stored = SetText(text, NativeLineEnds(read));
        return stored ? stored : err;
    });
}

MgErr ReadTextLine(File file, std::string* line) {
    const MgErr err = FReadLine(file, kMostText, line);
    // A line that fills the limit may go on in the file, so it counts as too long.
    return !err && line->size() >= kMostText ? MgErr{kErrNoMemory} : err;
}

MgErr FPWriteTextToByteStream(MagicCookie refnum, const void* data, const TDImpPtr& type, bool convertEOL) {
    if (!data) return kErrNone;
    OpenFile file(refnum);
    if (!file) return kErrBadArg;
    // Taken before writing, so that Written can take back a value that got to the file in part.
    const uint64_t start = file.Position();
    MgErr err = kErrNone;
    if (type.IsSubString()) {
        const auto& view = *static_cast<const SubStringRec*>(data);
        err = WriteString(file.Get(), TextOf(view.data, view.length), convertEOL);
    } else if (type.IsString()) {
        err = WriteString(file.Get(), TextOf(*static_cast<const LStrHandle*>(data)), convertEOL);
    } else if (type.IsArrayOrSubArray() && GetEltTDRFromContainer(type).IsString()) {
        if (type.IsArray()) {
            err = WriteStrings(file.Get(), type, *static_cast<const UHandle*>(data), convertEOL);
        } else {
            // WriteStrings needs a handle that begins with its count, so a subarray is copied into
            // a whole array first.
            const TDImpPtr whole = MakeArrayTD(type.NumDims(), GetEltTDRFromContainer(type));
            UHandle copy = nullptr;
            err = type.CopyDataConvert(whole, data, &copy);
            if (!err) err = WriteStrings(file.Get(), whole, copy, convertEOL);
            whole.DeflateDataEx(&copy, true);
        }
    } else if (type.ShapeCode()) {
        DbgMsg(kDWarn)
            << "Cannot call FPWriteTextToByteStream with something that is not a string or 1D array of strings!";
    }
    return file.Written(err, start);
}

MgErr FPWriteText(uint64_t file, int32_t isPath, const void* data, const DSTM* types, uint32_t index,
                  MagicCookie* refnum, uint32_t options) {
    const TDImpPtr& type = DSTMGetTD(*types, index)->type;
    FileArgument target(file, isPath, kFileReplaceOrCreate, kOpenReadWrite, refnum);
    if (target.Error()) return target.Error();
    // The result of writing passes through Finish, so a file opened just for this call is closed
    // after a failure too.
    return target.Finish(
        TryMgErr([&] { return FPWriteTextToByteStream(target.Refnum(), data, type, options & kTextConvertEOL); }));
}

MgErr FPReadText(uint64_t file, int32_t isPath, const int32_t* count, int32_t lines, int32_t convertEOL, void* data,
                 const DSTM* types, uint32_t index, int32_t countIndex, MagicCookie* refnum, const void*) {
    const TDImpPtr& type = DSTMGetTD(*types, index)->type;
    if (!data || !type) return kErrBadArg;
    if (countIndex < 0) count = nullptr;
    MgErr err = count && *count < -1 ? MgErr{kErrBadArg} : MgErr{kErrNone};
    if (err) {
        // No file is opened for a bad count, but a refnum that was passed in is still handed on.
        if (refnum) *refnum = isPath ? 0 : static_cast<MagicCookie>(file);
    } else {
        FileArgument source(file, isPath, kFileOpen, kOpenReadOnly, refnum);
        err = source.Error();
        if (!err) {
            // Lives in this inner block, so the file is let go before Finish closes it.
            const OpenFile open(source.Refnum());
            err = open ? TryMgErr([&] { return ReadText(open, count, lines, convertEOL, type, data); })
                       : MgErr{kErrBadArg};
        }
        err = source.Finish(err);
    }
    // After a real failure the caller gets no partial data; at the end of the file, what was read
    // stays.
    if (err && err != kErrEOF) type.DeflateDataEx(data, true);
    // Who asks for everything expects to meet the end, so kErrEOF is no error then. It is one for
    // a count that wasn't reached, and for a single line cut short by the end.
    const bool all = count ? *count == -1 : !lines;
    return err == kErrEOF && all ? MgErr{kErrNone} : err;
}
