// Text records and fonts in resource files. A file lists its fonts once, and texts name them by their place in the
// list:
//
//     FTAB 128  i32 0x10000 | platform of the writer   u16 standard fonts   u16 all fonts   for each 16 bytes:
//               i32 place of its name, 0: none   i16 size   u16 style   i16 weight   i16 height and widths of two
//               samples
//     TRec      u32 state, flags   4 bytes   i16 view[4]   i32 content[4]   4 bytes   u32 background
//               i32 selection[2]   i16 unused[2]   i32 runs   i32 start, font, u32 color: first of the record itself,
//               then of each run   i32 length   the text
//
// Numbers are big-endian. Texts of some platforms are in an encoding of theirs, which becomes the locale's.
#include <algorithm>
#include <new>
#include <vector>

#include "QXManager/FontsPriv.h"
#include "QXManager/TextRecordPriv.h"
#include "QXManager/support.h"
#include "mgcore/BinData.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/Settings.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "qxrt/Resources.h"
#include "qxrt/Texts.h"

namespace {

constexpr uint32_t kFontTableType = FourCC("FTAB"), kTextType = FourCC("TRec");
constexpr uint32_t kCurrentFormat = 0x10000;
constexpr int32_t kMacPlatform = 1, kUTF8Platform = 4;  // platforms whose texts are converted
constexpr int32_t kOfReference = -32768;                // stands for the size or weight of the reference font
constexpr uint16_t kStyleOfReference = 0x8000;

// An entry of the table. Without a name it isn't present, but it still takes up a number.
struct StoredFont {
    uint8_t name[256] = {};
    int16_t size = 0;
    uint16_t style = 0;
    int16_t weight = 0;
    int16_t samples[3] = {};
    bool present = false;

    // Measures the font as it is here. A difference from the stored height and widths means that
    // texts may take up other room than where they were written.
    bool HasSamplesOf(int32_t font) const {
        int32_t now[3];
        TFontSampleWidths(font, &now[0], &now[1], &now[2]);
        return std::equal(now, now + 3, samples);
    }
};
// The first entries of the file are the standard fonts. Texts count from the first of the others,
// so the two lists are kept apart.
struct StoredTable {
    int32_t platform = 0;
    std::vector<StoredFont> standard, others;
};

struct MappedFont {
    int32_t font;   // with a reference to it; -1: there is no font
    bool converts;  // whether texts in this font are converted
};
// The fonts of the file that was read last, for all of its texts.
struct FontMap {
    // 0 means that no file is remembered. The map holds a reference to each of its fonts until
    // TDisposeFontMapTable gives them back.
    uint32_t file = 0;
    int32_t platform = 0;
    bool converts = false;
    int32_t errors = 0;
    std::vector<MappedFont> fonts;
} gFontMapTable;

int32_t ForcedCodePage() {
    return GetSetting("ForceCodePageMapping");
}
bool PretendsCyrillic() {
    return GetSetting("pretendToUseCyrillicScript") != 0;
}

// Fills the table entry by entry, so after an error it may be filled in part and shouldn't be
// used.
MgErr ReadFontTable(uint32_t file, StoredTable* table) {
    UHandle data;
    if (MgErr err = RGet(file, kFontTableType, 128, &data)) return err;
    const uint8_t* const bytes = *data;
    const size_t size = size_t(DSGetHandleSize(data));
    MemInputBuf buffer(bytes, size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    const uint32_t header = in.ReadUInt32();
    const uint16_t standard = in.ReadUInt16(), count = in.ReadUInt16();
    if (MgErr err = in.Status()) return err;
    // The format is tested as a bit because the lowest byte carries the platform: 0x10001 is the
    // current format from platform 1.
    if (!(header & kCurrentFormat)) {
        DbgMsg(kDWarn) << "How are we reading an old FTAB?";
        return kErrBadArg;
    }
    if (standard > count) return kErrBadFlattened;
    table->platform = header & 0xFF;
    for (int i = 0; i < count; i++) {
        StoredFont font;
        const uint32_t name = in.ReadUInt32();
        font.size = in.ReadInt16();
        font.style = in.ReadUInt16();
        font.weight = in.ReadInt16();
        for (int16_t& sample : font.samples) sample = in.ReadInt16();
        if (MgErr err = in.Status()) return err;
        if (name) {
            // The place counts from the start of the resource and leads to a length byte followed
            // by the name. In a resource of 100 bytes, a name at 90 may have 9 characters at most.
            // The first test keeps the subtraction from wrapping round.
            if (name >= size || bytes[name] > size - name - 1) return kErrBadFlattened;
            PStrCpy(font.name, bytes + name);
            // An empty name differs from a missing one: the entry counts as present and gets this
            // name.
            if (!font.name[0]) CToPStr("App Font", font.name);
            font.present = true;
        }
        (i < standard ? table->standard : table->others).push_back(font);
    }
    return kErrNone;
}

// Makes the font of an entry, which may take its size, weight or style from the reference font of the same name.
int32_t MakeFont(const StoredFont& stored, const int32_t* references, int32_t count, bool cyrillic, int32_t* errors) {
    // The application font lends its values when no reference has the wanted name.
    int32_t reference = gStandardFonts.application;
    bool found = false;
    for (int32_t i = 0; i < count && !found; i++) {
        uint8_t name[256], asked[256];
        TGetFontInfo(references[i], name, nullptr, nullptr, nullptr);
        TDiagramFontNameToQX(stored.name, asked);
        found = PStrCaseEqual(name, asked);
        if (found) reference = references[i];
    }
    int16_t size = 0, weight = 0;
    uint16_t style = 0;
    TGetFontInfo(reference, nullptr, &size, &style, &weight);
    const bool ownSize = stored.size != kOfReference, ownWeight = stored.weight != kOfReference,
               ownStyle = !(stored.style & kStyleOfReference);
    // A missing reference matters just when something has to be borrowed from it; an entry with
    // its own size, weight and style is complete.
    if (!found && !(ownSize && ownWeight && ownStyle)) *errors |= kTextSubstituted;
    // Even a borrowed style keeps the character set bits of the entry, since they tell how the
    // text is encoded. The Cyrillic setting then overrides them.
    style = ownStyle ? stored.style : uint16_t((style & ~kCharsetStyles) | (stored.style & kCharsetStyles));
    if (cyrillic) style = uint16_t((style & ~kCharsetStyles) | kCyrillicText);
    const int32_t font =
        TNewFont(stored.name, ownSize ? stored.size : size, style & ~kUTF16Font, ownWeight ? stored.weight : weight);
    *errors |= gTextErr;
    if (!stored.HasSamplesOf(font)) *errors |= kTextSizesDiffer;
    return font;
}

MgErr TBuildFontMap(uint32_t file, const int32_t* references, int32_t count) {
    // The map is kept while texts come from the same file, so references passed later for that
    // file have no effect. File 0 is read anew each time.
    if (gFontMapTable.file == file && file) return kErrNone;
    StoredTable table;
    if (MgErr err = ReadFontTable(file, &table)) return err;
    // Comes after the reading, so that an unreadable table leaves the old map in place.
    TDisposeFontMapTable();
    const bool cyrillic = PretendsCyrillic(), forced = ForcedCodePage() != 0;
    FontMap map;
    map.file = file;
    // For other platforms the map's platform stays 0, which turns conversion off for each of its
    // fonts.
    if (table.platform == kMacPlatform || table.platform == kUTF8Platform) {
        map.platform = table.platform;
        // The answer for the file as a whole is taken from its second standard font, so a table
        // with fewer than two never asks for conversion.
        map.converts = table.standard.size() > 1 && (table.standard[1].style & kCharsetStyles ||
                                                     table.platform == kUTF8Platform || forced || cyrillic);
    }
    for (const StoredFont& stored : table.others) {
        // A missing font is entered as -1 and not left out, because texts use the position in this
        // list as the number.
        const int32_t font = stored.present ? MakeFont(stored, references, count, cyrillic, &map.errors) : -1;
        const bool charset = cyrillic || stored.style & kCharsetStyles || forced;
        map.fonts.push_back({font, map.platform && charset});
    }
    gTextErr = map.errors;
    gFontMapTable = std::move(map);
    return kErrNone;
}

// Answers the font of a stored number, with a reference for the caller.
int32_t MapFont(int32_t number, const char* message) {
    // Numbers come from the file and may lie outside the list; they are treated like a missing
    // font and logged.
    const bool known = number >= 0 && size_t(number) < gFontMapTable.fonts.size();
    const int32_t font = known ? gFontMapTable.fonts[size_t(number)].font : -1;
    if (!TIsValidFont(font)) DbgMsg(kDPrintf) << message << number;
    return TRetainFont(font);
}
bool Converts(int32_t number) {
    return number >= 0 && size_t(number) < gFontMapTable.fonts.size() && gFontMapTable.fonts[size_t(number)].converts;
}

// Returns true when the text was replaced. If a conversion fails, the text stays as it was.
bool ConvertRun(std::string& text, bool cyrillic) {
    // Plain ASCII is the same in the encodings handled here, so there is nothing to do.
    if (std::all_of(text.begin(), text.end(), [](char c) { return uint8_t(c) < 0x80; })) return false;
    constexpr int32_t kUTF8Page = 65001, kMacRoman = 10000, kMacCyrillic = 10007;
    const int32_t forced = ForcedCodePage();
    // The file's being UTF-8 outweighs a forced code page, and that outweighs the choice by
    // script.
    const int32_t from = gFontMapTable.platform == kUTF8Platform ? kUTF8Page
                         : forced                                ? forced
                         : cyrillic                              ? kMacCyrillic
                                                                 : kMacRoman;
    if (from == kUTF8Page && IsLocaleUTF8()) return false;
    AutoDSHandle<LStrHandle> source, middle, result;
    if (StdStringToLStrHandleSafe(text, source.Var())) return false;
    // Goes by way of UTF-8 and leaves out the half that isn't needed. From Mac Roman to code page
    // 1252, the byte 0x8E becomes C3 A9 and then 0xE9.
    if (from == kUTF8Page) {
        middle = std::move(source);
    } else if (ConvertCodePageStringToUTF8(source.Get(), middle.Var(), from)) {
        return false;
    }
    if (IsLocaleUTF8()) {
        result = std::move(middle);
    } else if (ConvertUTF8StringToCodePage(middle.Get(), result.Var(), cyrillic ? 1251 : 1252)) {
        return false;
    }
    text = LStrHandleToStdString(result.Get());
    return true;
}

// Reads the fields strictly in the order of the file. The font map must already belong to that
// file, because the runs name their fonts by number.
MgErr ReadTextRecord(BinDataReader& in, size_t size, bool convert, TextRecord& r, std::string* text) {
    r.state =
        in.ReadUInt32() & ~uint32_t{kBlinkScheduled | kActiveText | kHalfByte | kWordDrag | kSharedText | kScaledCopy};
    r.flags = in.ReadUInt32();
    in.ReadUInt32();
    Rect view;
    // The view is stored in 16 bits, unlike the content, and is applied at the very end, when the
    // runs are in place.
    for (int16_t* side : {&view.top, &view.left, &view.bottom, &view.right}) *side = in.ReadInt16();
    for (int32_t* side : {&r.content.top, &r.content.left, &r.content.bottom, &r.content.right}) *side = in.ReadInt32();
    in.ReadUInt32();
    r.background = in.ReadUInt32();
    r.selStart = in.ReadInt32();
    r.selEnd = in.ReadInt32();
    in.ReadUInt32();
    const int32_t count = in.ReadInt32();
    if (MgErr err = in.Status()) return err;
    // A run takes 12 bytes, so a record of 120 bytes can't have more than 10. Checking this before
    // the vector is made keeps a damaged count from asking for a huge amount of memory.
    if (count < 0 || size_t(count) > size / 12) return kErrBadFlattened;
    // One more than the count: the first entry belongs to the record itself.
    std::vector<FontRun> runs(size_t(count) + 1);
    for (FontRun& run : runs) run = {in.ReadInt32(), in.ReadInt32(), in.ReadUInt32()};
    const int32_t length = in.ReadInt32();
    if (MgErr err = in.Status()) return err;
    if (length < 0 || size_t(length) > size) return kErrBadFlattened;
    if (const uint8_t* bytes = in.GetBytes(size_t(length)))
        text->assign(reinterpret_cast<const char*>(bytes), size_t(length));
    if (MgErr err = in.Status()) return err;

    // Converts the part of the text in each run. Runs that don't follow each other get no text.
    std::string converted;
    // How much of the stored text has been handed out. With runs at 0 and 5 and a length of 8, the
    // first gets 5 bytes and the second 3; if the first grows to 6 when converted, the second
    // starts at 6.
    int32_t done = 0;
    for (size_t i = 0; i < runs.size(); i++) {
        FontRun& run = i ? r.runs.emplace_back(FontRun{0, -1, runs[i].color}) : r.style;
        const int32_t number = runs[i].font;
        ReplaceFont(&run.font, MapFont(number, "Error loading text !!!!! "));
        run.color = runs[i].color;
        // When there are runs, they share out the whole text, and the record's own entry supplies
        // just a font and a colour.
        if (!i && count) continue;
        // A start that lies before the text already handed out gives an empty part, and one beyond
        // the end is cut to the length. The last run takes the rest.
        const int32_t end = i + 1 < runs.size() ? std::clamp(runs[i + 1].start, done, length) : length;
        std::string part = text->substr(size_t(done), size_t(end - done));
        done = end;
        // Counted in the converted text, whose length may differ from the stored one.
        run.start = int32_t(converted.size());
        uint16_t style = 0;
        if (const FontEntry* entry = FindFont(run.font)) style = entry->style;
        if (Converts(number)) {
            // Reported even if the caller doesn't want the conversion, so that he can learn of the
            // need for it.
            gTextErr |= kTextConverted;
            if (convert) ConvertRun(part, style & kCyrillicText);
        }
        converted += part;
    }
    r.style.start = 0;
    *text = std::move(converted);
    TSetRectInternal(r, view);
    return kErrNone;
}

}  // namespace

void TDisposeFontMapTable() {
    FontMap map;
    std::swap(map, gFontMapTable);  // must be first: disposing of a font calls this function again
    // Disposing of the fonts may set gTextErr, and callers still need the errors from before.
    const int32_t errors = gTextErr;
    for (const MappedFont& mapped : map.fonts)
        if (TIsValidFont(mapped.font)) TDisposeFont(mapped.font);
    gTextErr = errors;
}

// A text that is passed in takes the place of the stored one and belongs to the record after
// success; after a failure it is still the caller's. The result is null unless everything worked.
// Problems with fonts don't make it fail but are left in gTextErr.
MgErr TLoad(uint32_t file, LStrHandle text, int32_t id, TextRecord** out, int32_t convert) try {
    if (!out) {
        DbgMsg(kDWarn) << "TLoad:  passed null Text";
        return kErrBadArg;
    }
    *out = nullptr;
    gTextErr = 0;
    UHandle data;
    if (MgErr err = RGet(file, kTextType, id, &data)) {
        gTextErr |= kTextNotLoaded;
        return err;
    }
    const size_t size = size_t(DSGetHandleSize(data));
    const std::string stored(reinterpret_cast<const char*>(*data), size);  // a copy: the data may be replaced
    const int32_t standard[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
    // Must come before the record is read, which looks up its fonts in this map.
    if (MgErr err = TBuildFontMap(file, standard, 3)) {
        if (err == kErrNotInFile)
            DbgMsg(kDWarnInternal) << "textRec is really old, used to call TRestoreText for these";
        return err;
    }
    MemInputBuf buffer(reinterpret_cast<const uint8_t*>(stored.data()), size);
    BinDataReader in(&buffer, GetSwappingEndianizer());
    TextRecord* const r = TNew(nullptr, 0, nullptr, 0, gStandardFonts.application, 0, 0);
    if (!r) return kErrNoMemory;
    std::string bytes;
    const MgErr err = ReadTextRecord(in, size, convert != 0, *r, &bytes);
    // Gathered here because the calls below may change gTextErr. The map's errors are added since
    // it may have been built for an earlier text of the same file.
    const int32_t errors = gTextErr | gFontMapTable.errors;
    if (err) {
        TDispose(r);
        return err;
    }
    if (text) {
        // The record already has a text of its own from TNew, which has to go before the handle is
        // replaced.
        DSDisposeHandle(reinterpret_cast<UHandle>(r->text));
        r->text = text;
    } else if (MgErr full = StdStringToLStrHandleSafe(bytes, &r->text)) {
        TDispose(r);
        return full;
    }
    // Must wait until the final text is in place, as the limits depend on its length. A selection
    // from 10 to 20 in a text of 15 becomes 10 to 15, and the end never comes before the start.
    r->selStart = std::clamp(r->selStart, 0, r->Length());
    r->selEnd = std::clamp(r->selEnd, r->selStart, r->Length());
    TNormalizeRuns(*r);
    gTextErr = errors;
    *out = r;
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

int32_t TLoadFontReference(uint32_t file, int32_t number) {
    const int32_t standard[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
    // Without a readable table the caller still gets a font with a reference, so he can release
    // the result in either case.
    if (TBuildFontMap(file, standard, 3)) return TRetainFont(gStandardFonts.application);
    const int32_t font = MapFont(number, "Error in TLoadFontReference !!!!! ");
    if (Converts(number)) gTextErr |= kTextConverted;
    return font;
}
bool TTextNeedsConversion(uint32_t file) {
    // File 0 asks about the map that is already there.
    if (file) TBuildFontMap(file, nullptr, 0);
    return gFontMapTable.converts;
}

// Compares the caller's fonts with the standard fonts of the file, position by position. The
// outcome is in gTextErr; the returned error just tells whether the table could be read.
MgErr TCheckStoredFonts(uint32_t file, const int32_t* fonts, int32_t count) {
    gTextErr = 0;
    // Read here as well as in TBuildFontMap, because the map doesn't keep the standard fonts.
    StoredTable table;
    if (MgErr err = ReadFontTable(file, &table)) {
        // A file without a table differs just when the caller has fonts to compare.
        if (count) gTextErr |= kTextStandardFontsDiffer;
        return err;
    }
    TDisposeFontMapTable();  // another file may have had the same number
    if (MgErr err = TBuildFontMap(file, fonts, count)) return err;
    if (int32_t(table.standard.size()) != count) {
        gTextErr |= kTextStandardFontsDiffer;
        return kErrNone;
    }
    int32_t errors = gFontMapTable.errors;  // those of the other fonts
    // Stops at the first font that differs, and doesn't start if the other fonts already had
    // errors.
    for (int32_t i = 0; i < count && !errors; i++) {
        const StoredFont& stored = table.standard[size_t(i)];
        int16_t size = 0, weight = 0;
        uint16_t style = 0;
        uint8_t family[256];
        TGetFontInfo(fonts[i], nullptr, &size, &style, &weight);
        GetRealName(fonts[i], family);
        // Size, style and weight count as different when all three are; another family name is
        // enough by itself.
        const bool allDiffer = size != stored.size && style != stored.style && weight != stored.weight;
        if (allDiffer || !PStrCaseEqual(stored.name, family)) errors |= kTextStandardFontsDiffer;
        if (!stored.HasSamplesOf(fonts[i])) errors |= kTextSizesDiffer;
    }
    gTextErr = errors;
    return kErrNone;
}
