// Makes the application's resource file of the lists of texts, the symbols, the items of menus, what new objects of
// panels and those of saved ones begin with, the dialogs, and pictures, whose names are their numbers:
//
//     cd resource && appresources strings.txt qxapp.rsc symbols.txt menus.txt templates.txt stockobjects.xml
//     dialogs/*.txt images/*.png
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "dialogs/DialogText.h"
#include "menus/MenuItems.h"
#include "mgcore/PathManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "panelmenus/MenuDefinitions.h"
#include "panelmenus/MenuFiles.h"
#include "panelmenus/MenuItemText.h"
#include "qxrt/Colors.h"
#include "qxrt/ImageData.h"
#include "qxrt/MemoryManager.h"
#include "qxrt/Strings.h"

namespace {

// The creator and type that the new resource file is given.
constexpr uint32_t kCreator = FourCC("QXRT"), kType = FourCC("QXRS");

using Texts = std::map<int32_t, std::string>;
using Lists = std::map<int32_t, Texts>;
using Filters = std::map<int32_t, std::vector<std::string>>;  // each filter packed; see dialogs/FileFilters.cpp

// Writes the low 32 bits with the highest byte first: 258 becomes 00 00 01 02.
std::string BigEndian(size_t number) {
    return {char(number >> 24), char(number >> 16), char(number >> 8), char(number)};
}
MgErr Add(RFReadWrite& out, uint32_t type, int32_t id, const std::string& bytes) {
    return out.AddFromPtr(bytes.data(), static_cast<uint32_t>(bytes.size()), type, id, nullptr);
}

// Reads all lines except empty ones and comments. fault: the message for the first line that "read" refuses.
template <class ReadOne>
bool ReadLines(const char* file, const char* fault, ReadOne read) {
    std::ifstream stream(file);
    std::string line;
    // Counts in the head of the loop, so that skipped lines count too and the message names the
    // right one.
    for (int32_t number = 1; std::getline(stream, line); number++) {
        const size_t first = line.find_first_not_of(" \t");
        if (first == line.npos || line[first] == '#' || read(line)) continue;
        std::cerr << file << ":" << number << ": " << fault << "\n";
        return false;
    }
    return true;
}

// Reads the text between the first quotes of the line, in which \" is a quote and \n a line end. Returns the position
// of the closing quote, or npos when it is missing.
size_t ReadQuoted(const std::string& line, std::string* text) {
    // Without a quote, i is npos, the loop is skipped and npos is returned.
    size_t i = line.find('"');
    // The first step moves past the opening quote. The loop ends at the closing quote or at the
    // end of the line.
    while (i < line.size() && ++i < line.size() && line[i] != '"') {
        // A backslash takes the next character as it is, except that n becomes a line end; two
        // backslashes give one. As the last character of the line it stands for itself.
        const bool isEscaped = line[i] == '\\' && i + 1 < line.size();
        if (isEscaped) i++;
        *text += isEscaped && line[i] == 'n' ? '\n' : line[i];
    }
    return i < line.size() ? i : std::string::npos;
}

// Reads the lists of texts: "list 14100", followed by lines such as "15 \"void\""; "text 13000 \"...\"" is a single
// text. "type QXIN \"vi\"" is a file type and its extension, of which the first one counts. "filter 137 \"VIs\" QXIN
// sVIN" is an entry for a list of filters, with the types of files that it shows. # begins a comment.
bool ReadTexts(const char* file, Lists* lists, Texts* single, std::string* types, Filters* filters) {
    std::ifstream stream(file);
    std::string line;
    // The list that numbered lines belong to. It is 0 until the first "list" line, and a numbered
    // line before that is refused.
    int32_t list = 0, number = 0;
    while (std::getline(stream, line)) {
        number++;
        std::istringstream words(line);
        std::string first;
        words >> first;
        if (first.empty() || first[0] == '#') continue;
        std::string text;
        // Done for each kind of line, as only some need a text; hasText decides later. The limit
        // of 255 characters comes from the single byte that stores the length.
        const size_t close = ReadQuoted(line, &text);
        const bool hasText = close != std::string::npos && text.size() < 256;
        bool good;
        if (first == "list") {
            // A list can be opened only once: the second "list" with the same number is an error,
            // not a continuation.
            good = static_cast<bool>(words >> list) && lists->emplace(list, Texts()).second;
        } else if (first == "text") {
            int32_t id = 0;
            good = words >> id && hasText && single->emplace(id, text).second;
        } else if (first == "type") {
            std::string code;
            // At most 7 characters, so that the padding brings the extension to exactly 8 bytes:
            // "vi" gets six zeros. With the code this makes 12 bytes for a type, by which
            // WriteFile finds their number.
            good = words >> code && code.size() == 4 && hasText && !text.empty() && text.size() < 8;
            *types += code + text + std::string(8 - text.size() % 8, '\0');
        } else if (first == "filter") {
            int32_t id = 0;
            good = words >> id && hasText && !text.empty();
            // The length and the text, filled up to a multiple of four: "VIs" takes 4 bytes as it
            // is, while a name of four letters takes 5 and grows to 8.
            std::string packed = static_cast<char>(text.size()) + text, codes;
            packed.resize((packed.size() + 3) & ~size_t{3});
            // When the closing quote is missing, close + 1 wraps to 0 and substr stays in range.
            // Nothing is read then, because good is false already.
            std::istringstream rest(line.substr(close + 1));
            // Reads codes up to a comment or the end of the line, and stops at the first that is
            // not four characters long. At least one is needed.
            for (std::string code; good && rest >> code && code[0] != '#'; codes += code) good = code.size() == 4;
            (*filters)[id].push_back(packed + BigEndian(codes.size() / 4) + codes);
            good = good && !codes.empty();
        } else {
            // A word that is no number gives 0, so unknown keywords end here and are refused.
            // Numbers begin at 1, as Pack does.
            const int index = atoi(first.c_str());
            good = list && index > 0 && index < 10000 && hasText && (*lists)[list].emplace(index, text).second;
        }
        if (good) continue;
        std::cerr << file << ":" << number << ": no text, or one whose number is taken\n";
        return false;
    }
    // Also reached when the file could not be opened, as no line is read then.
    if (lists->empty()) std::cerr << file << " has no texts\n";
    return !lists->empty();
}

// Packs a list as a count of two bytes, then the texts, each after a byte with its length. The
// position of a text is its number, so gaps are filled with empty texts: numbers 1 and 3 give a
// count of 3, with a length of 0 in the middle.
std::string Pack(const Texts& texts) {
    // The map is sorted, so its last key is the highest number. The size of the map would be too
    // small when there are gaps.
    const int32_t count = texts.empty() ? 0 : texts.rbegin()->first;
    std::string packed{static_cast<char>(count >> 8), static_cast<char>(count)};
    for (int32_t i = 1; i <= count; i++) {
        const auto found = texts.find(i);
        const std::string text = found == texts.end() ? "" : found->second;
        packed += static_cast<char>(text.size()) + text;
    }
    return packed;
}

// Symbols are stored side by side in one picture, in the order of their numbers. Icons are larger, and have resources
// of their own: in 256 colors, and in black and white.
class Symbols {
public:
    // The common picture is 110 * 16 = 1760 pixels wide and 16 high. Symbol 2003 begins at column
    // 48.
    static constexpr int32_t kFirst = 2000, kCount = 110, kSize = 16, kIconSize = 32;

    // Reads a heading, such as "symbol 2003" or "icon" with a number, and right after it the rows
    // of the picture, one line each. Comments and empty lines may stand only between pictures,
    // since the rows are read without skipping.
    bool Read(const char* file) {
        std::ifstream stream(file);
        std::string word;
        int32_t line = 0;
        while (std::getline(stream, word)) {
            line++;
            std::istringstream words(word);
            // The stream has its own copy of the line, so word can be used again for the first
            // word.
            if (!(words >> word) || word[0] == '#') continue;
            int32_t number = -1;
            words >> number;
            const bool isIcon = word == "icon";
            // The distance from one row to the next: a symbol's next row lies a whole picture
            // width further on, while an icon has its pixels to itself.
            const int32_t size = isIcon ? kIconSize : kSize, rowLength = isIcon ? kIconSize : kCount * kSize;
            bool isGood = isIcon || (word == "symbol" && number >= kFirst && number < kFirst + kCount);
            // Must come before the pointer is taken, as it makes room for the pixels. New pixels
            // are 0, which is transparent.
            if (isIcon) m_icons[number].resize(size_t{kIconSize} * kIconSize);
            // Stays null for a heading that is refused; the loop then does not run.
            uint32_t* const pixels = isIcon   ? m_icons[number].data()
                                     : isGood ? m_pixels.data() + (number - kFirst) * kSize
                                              : nullptr;
            for (int32_t row = 0; isGood && row < size; row++, line++)
                isGood = std::getline(stream, word) && ReadRow(word, size, pixels + row * rowLength);
            if (isGood) continue;
            std::cerr << file << ":" << line << ": no symbol\n";
            return false;
        }
        return true;
    }
    // Writes the common picture, then the icons, and last the table with the places of the
    // symbols, which has the same number as the picture.
    MgErr Write(RFReadWrite& out) const {
        constexpr int32_t kPicture = 129;
        LStrHandle png = nullptr;
        const auto* const pixels = reinterpret_cast<const uint8_t*>(m_pixels.data());
        if (const MgErr err = QXImageDataToPNGByteArray(&png, 9, kCount * kSize, kSize, 32, pixels, nullptr, 0))
            return err;
        const auto size = static_cast<uint32_t>((*png)->cnt);
        // The error is looked at only further down, after the handle of the PNG is disposed of, so
        // that it is freed in either case.
        const MgErr err = out.AddFromPtr((*png)->str, size, FourCC("PNGI"), kPicture, nullptr);
        DSDisposeHandle(reinterpret_cast<UHandle>(png));
        // The number of symbols, then four edges for each in two bytes: top, left, bottom and
        // right. Symbol 2003 has 0, 48, 16, 64.
        std::string places;
        const auto add = [&places](int32_t number) {
            places += {static_cast<char>(number >> 8), static_cast<char>(number)};
        };
        add(kCount);
        for (int32_t i = 0; i < kCount; i++)
            for (const int32_t edge : {0, i * kSize, kSize, (i + 1) * kSize}) add(edge);
        if (err) return err;
        for (const auto& [id, pixels] : m_icons)
            if (const MgErr failed = WriteIcon(out, id, pixels)) return failed;
        return Add(out, FourCC("Rct#"), kPicture, places);
    }

private:
    static MgErr WriteIcon(RFReadWrite& out, int32_t id, const std::vector<uint32_t>& pixels) {
        // One byte per pixel in color, and one bit in black and white: 1024 pixels take 128 bytes.
        std::string colored, dark(pixels.size() / 8, '\0');
        for (size_t i = 0; i < pixels.size(); i++) {
            // Turns the stored pixel back into a plain color without its alpha. Transparent pixels
            // are 0 and become white; opaque black is not mistaken for them, because its alpha is
            // set.
            const uint32_t color = pixels[i] ? __builtin_bswap32(pixels[i]) & 0xFFFFFF : 0xFFFFFF;
            colored += static_cast<char>(DColorToMIndex(color, 8));
            // The leftmost of eight pixels is the highest bit.
            if (DColorToMIndex(color, 1)) dark[i / 8] = static_cast<char>(dark[i / 8] | 0x80 >> i % 8);
        }
        const MgErr err = Add(out, FourCC("icl8"), id, colored);
        return err ? err : Add(out, FourCC("ICON"), id, dark);
    }
    static bool ReadRow(const std::string& row, int32_t size, uint32_t* pixels) {
        // A color is made opaque and its bytes are reversed: 'r' is stored as 0x2020D0FF. On a
        // little-endian machine alpha, red, green and blue then follow each other in memory. A dot
        // stores 0.
        static const std::map<char, uint32_t> colors = {
            {'k', 0x000000}, {'w', 0xFFFFFF}, {'d', 0x606060}, {'g', 0xB8B8B8}, {'y', 0xFFE080},
            {'o', 0xB08020}, {'r', 0xD02020}, {'n', 0x20A040}, {'b', 0x2050B0}, {'l', 0xC0D8F8}};
        // A row must have the exact length: pixels has room for no more, and a shorter row would
        // shift the picture.
        if (row.size() != size_t(size)) return false;
        for (const char letter : row) {
            const auto color = colors.find(letter);
            if (color == colors.end() && letter != '.') return false;
            *pixels++ = color == colors.end() ? 0 : __builtin_bswap32(0xFF000000 | color->second);
        }
        return true;
    }
    // Symbols that the file leaves out stay transparent, but keep their place.
    std::vector<uint32_t> m_pixels = std::vector<uint32_t>(size_t{kCount} * kSize * kSize);
    std::map<int32_t, std::vector<uint32_t>> m_icons;
};

// Reads lines such as 637 "_Save %p" APP_SAVE S, of which only the name is needed. A name about a VI has a place for
// the VI's name. "bar 101 APP_FILE APP_CLOSE" is a menu in a bar of its own, with its items.
class MenuItems {
public:
    // Reads the lines first and then checks that the program's menus find their items, titles
    // included. A missing item thus stops the build of the resource file instead of showing up in
    // a menu.
    bool Read(const char* file) {
        if (!ReadLines(file, "no menu item, or one whose number or tag is taken", [this](const std::string& line) {
                return line.starts_with("bar ") ? ReadMenu(line) : ReadItem(line);
            }))
            return false;
        for (const MenuDefinition& menu : GetMenuDefinitions()) {
            std::vector<int32_t> needed(menu.items.begin(), menu.items.end());
            needed.push_back(menu.titleItem);
            for (const int32_t item : needed) {
                if (m_items.count(item)) continue;
                std::cerr << file << " lacks item " << item << " of menu " << menu.menuID << "\n";
                return false;
            }
        }
        return true;
    }
    MgErr Write(RFReadWrite& out) const {
        // An item is stored under one less than its number: 637 becomes 636.
        for (const auto& [id, bytes] : m_items)
            if (const MgErr err = Add(out, FourCC("MItm"), id - 1, bytes)) return err;
        // The format number comes before the flattened menu.
        for (const auto& [id, bar] : m_bars)
            if (const MgErr err = Add(out, FourCC("RTMN"), id, BigEndian(kMenuFormat) + FlattenRTMenuData(bar)))
                return err;
        return kErrNone;
    }

private:
    bool ReadItem(const std::string& line) {
        constexpr int32_t kSaveItem = 637, kHelpItem = 799;
        // Without a quote, open + 1 wraps to 0 and the second search finds none either, so one
        // check covers both cases.
        const size_t open = line.find('"'), close = line.find('"', open + 1);
        if (close == line.npos) return false;
        const int32_t id = atoi(line.c_str());
        const std::string name = line.substr(open + 1, close - open - 1);
        std::istringstream words(line.substr(close + 1));
        std::string tag, key, text = name;
        words >> tag >> key;
        // The tag and the key may be missing, and a comment may begin in the place of either. If
        // it begins at the tag, the next word belongs to it and is no key.
        if (tag[0] == '#') tag.clear();
        if (tag.empty() || key[0] == '#') key.clear();
        // A blank cannot be read as a word, so the key has a name.
        if (key == "Space") key = " ";
        // Joins the parts with colons: "_Save %p" APP_SAVE S becomes "_Save %p:APP_SAVE:S". That
        // is why a name with a colon is refused below. The whole must fit in 255 characters, the
        // limit of a string with a length byte.
        if (!tag.empty()) text += ":" + tag;
        if (!key.empty()) text += ":" + key;
        if (id <= 0 || id >= kAppMenuItems || name.empty() || text.size() > 255 || name.find(':') != name.npos)
            return false;
        if ((id == kSaveItem || id == kHelpItem) && name.find("%p") == name.npos) return false;
        // Bars refer to items by tag, so a tag may belong to one item only. Separators are the
        // exception, as menus may have several.
        if (!tag.empty() && tag != "APP_SEPARATOR" && !m_tags.insert(tag).second) return false;
        uint8_t packed[256];
        CToPStr(text.c_str(), packed);
        // Refuses a text that the parser for menu items cannot read.
        if (!ParseMenuItemText(packed, nullptr, nullptr, nullptr)) return false;
        // Twelve bytes, of which the last is the length of the text that follows.
        std::string bytes{0, 0, 0, kItemEnabled, 0, 0, 0, 0, 0, 0, 0, static_cast<char>(text.size())};
        return m_items.emplace(id, bytes + text).second;
    }
    // Adds one menu to a bar. The first tag is the menu at level 1, those after it are its items
    // at level 2. "bar 101 APP_FILE APP_CLOSE" gives the levels 0, 1 and 2, beginning with the bar
    // itself.
    bool ReadMenu(const std::string& line) {
        std::istringstream words(line);
        std::string tag;
        int32_t id = 0;
        if (!(words >> tag >> id)) return false;
        ProgramMenu& bar = m_bars[id];
        // Several lines may have the same number: the bar is made by the first, and the others add
        // their menus.
        if (bar.empty()) bar.push_back({0, "Menubar", {}});
        for (uint32_t level = 1; words >> tag && tag[0] != '#'; level = 2) {
            // The items must stand above the bars in the file, as only tags read so far are known.
            if (!m_tags.contains(tag)) return false;
            bar.push_back({level, {}, tag});
        }
        return true;
    }
    std::map<int32_t, std::string> m_items;
    // The tags taken so far, without those of separators.
    std::set<std::string> m_tags;
    std::map<int32_t, ProgramMenu> m_bars;
};

// Reads lines such as "label 136 size 18 30 fits"; resource/templates.txt explains them. heapobjs/Templates.cpp has the
// records.
class Templates {
public:
    bool Read(const char* file) {
        return ReadLines(file, "no template, or one whose number is taken",
                         [this](const std::string& line) { return ReadOne(line); });
    }
    MgErr Write(RFReadWrite& out) const {
        for (const auto& [key, bytes] : m_templates)
            if (const MgErr err = Add(out, key.first, key.second, bytes)) return err;
        return kErrNone;
    }

private:
    // The low two bytes, highest first: 18 becomes 00 12, and -1 becomes FF FF.
    static std::string Short(int32_t number) { return BigEndian(static_cast<uint32_t>(number)).substr(2); }
    // Collects the words of a line, in whatever order they come, and then builds the record for
    // its kind. Words that are left out keep the values given here.
    bool ReadOne(const std::string& line) {
        // One more than the largest color of 24 bits, so it differs from each of those.
        constexpr uint32_t kNoColor = 0x1000000;
        // Flags add up: "hidden fits" gives 0x60008.
        static const std::map<std::string, uint32_t> kFlags = {
            {"hidden", 0x8}, {"fits", 0x60000}, {"edited", 0x100000}};
        constexpr uint32_t kCosmeticClass = 9, kLabelClass = 10, kWrapWords = 4;
        std::istringstream words(line);
        std::string kind, word, members;
        int32_t id = 0, height = 0, width = 0, part = 0, picture = 0, howGrow = 0, member = 0, count = 0;
        uint32_t flags = 0, color = kNoColor, other = 0;
        if (!(words >> kind >> id)) return false;
        while (words >> word && word[0] != '#') {
            if (const auto flag = kFlags.find(word); flag != kFlags.end()) {
                flags |= flag->second;
            } else if (word == "decoration" || word == "label") {
                // A member takes 8 bytes: its class in four, its number in two, and two of zero.
                // Members keep the order of the line.
                if (!(words >> member)) return false;
                members += BigEndian(word == "label" ? kLabelClass : kCosmeticClass) + Short(member) + Short(0);
                count++;
            } else if (word == "size"      ? !(words >> height >> width)
                       : word == "part"    ? !(words >> part)
                       : word == "picture" ? !(words >> picture)
                       : word == "grows"   ? !(words >> std::hex >> howGrow >> std::dec)
                       : word == "color"   ? !(words >> std::hex >> color >> std::dec)
                       : word == "other"   ? !(words >> std::hex >> other >> std::dec)
                                           : true) {
                return false;
            }
        }
        // The parts that the records have in common. The head takes 12 bytes; the bounds take 8,
        // with top and left 0, so that "size 18 30" ends at 18 and 30.
        const std::string head = BigEndian(flags) + Short(part) + Short(0) + Short(howGrow) + Short(count),
                          bounds = std::string(4, 0) + Short(height) + Short(width),
                          look = BigEndian(0) + BigEndian(static_cast<uint32_t>(picture));
        const auto add = [&](uint32_t type, const std::string& rest) {
            // The key has the type as well as the number, so a label and a decoration may share a
            // number, but two labels may not.
            return m_templates.emplace(std::pair{type, id}, head + rest).second;
        };
        const std::string plain = bounds + BigEndian(kNoColor) + BigEndian(color);
        // A group without members is refused.
        if (kind == "group") return count && add(FourCC("DDOD"), members);
        if (kind == "decoration") return add(FourCC("Cosm"), plain + look);
        if (kind == "label")  // the text of a label is black, empty, and in the usual font
            return add(FourCC("Labl"), plain + BigEndian(0) + look + Short(1) + Short(1) + Short(1) + Short(1) +
                                           BigEndian(kWrapWords) + std::string(8, 0));
        // Two looks of the same size and picture, one with "color" and one with "other", behind
        // their count of 2.
        const std::string first = bounds + BigEndian(0) + BigEndian(color) + look,
                          second = bounds + BigEndian(0) + BigEndian(other) + look;
        // The last kind: a word that is none of the four gives false here, and so an error.
        return kind == "switched" && add(FourCC("BCos"), BigEndian(2) + first + second);
    }
    std::map<std::pair<uint32_t, int32_t>, std::string> m_templates;
};

// Removes the comments, which are on lines of their own.
std::string ReadStockObjects(const char* file) {
    std::ifstream stream(file);
    std::string line, all;
    // The line end is put back because getline takes it away.
    while (std::getline(stream, line))
        if (!line.starts_with("<!--")) all += line + "\n";
    return all;
}

// Takes the rest of the command line, which ends with a null pointer. The extension tells pictures
// from dialogs.
bool ReadDialogs(char** files, Texts* dialogs, Texts* pictures) {
    for (; *files; files++) {
        std::ifstream stream(*files, std::ios::binary);
        const std::string text{std::istreambuf_iterator<char>(stream), {}};
        const std::filesystem::path file(*files);
        if (file.extension() == ".png") {
            pictures->emplace(std::stoi(file.stem()), text);
            continue;
        }
        // Parsed only to check the text and to learn its number; the resource gets the text as it
        // was written.
        DialogText dialog;
        int32_t line = 0;
        if (ParseDialog(text, &dialog, &line) && dialogs->emplace(dialog.id, text).second) continue;
        std::cerr << *files << ":" << line << ": no dialog, or one whose number is taken\n";
        return false;
    }
    return true;
}

// Creates the file, opens it and adds the resources one kind after the other. The first error ends
// the work and is returned. The result of closing counts as well, so a file that cannot be
// finished is reported.
MgErr WriteFile(const Lists& lists, const Texts& single, const std::string& types, const Filters& filters,
                const Texts& dialogs, const Texts& pictures, const Symbols& symbols, const MenuItems& items,
                const Templates& templates, const std::string& stockObjects, const char* file) {
    PathRef path(std::filesystem::absolute(file), PathRefFormatUnix());
    uint32_t reference = 0;
    if (const MgErr err = RFReadWrite::Create(&path, true, kCreator, kType, 0644)) return err;
    if (const MgErr err = ROpenFile(&path, 0, &reference, nullptr, nullptr)) return err;
    RFReadWrite out(reference);
    for (const auto& [id, texts] : lists)
        if (const MgErr err = Add(out, FourCC("STR#"), id, Pack(texts))) return err;
    // The length fits in its byte because ReadTexts refuses texts of 256 characters and more.
    for (const auto& [id, text] : single)
        if (const MgErr err = Add(out, FourCC("STR "), id, static_cast<char>(text.size()) + text)) return err;
    if (const MgErr err = symbols.Write(out)) return err;
    if (const MgErr err = items.Write(out)) return err;
    if (const MgErr err = templates.Write(out)) return err;
    if (const MgErr err = Add(out, FourCC("FPHX"), 1, stockObjects)) return err;
    // Dialogs and pictures are both bytes by number, and differ only in the type of the resource.
    for (const auto& [type, all] : {std::pair(FourCC("DLG3"), &dialogs), std::pair(FourCC("PNGI"), &pictures)})
        for (const auto& [id, bytes] : *all)
            if (const MgErr err = Add(out, type, id, bytes)) return err;
    for (const auto& [id, entries] : filters) {
        // The number of filters, then the entries as ReadTexts has packed them.
        std::string packed = BigEndian(entries.size());
        for (const std::string& entry : entries) packed += entry;
        if (const MgErr err = Add(out, FourCC("FDFL"), id, packed)) return err;
    }
    // The number of types in four bytes, at 12 bytes for a type: 24 bytes make 2.
    const std::string packed{0, 0, 0, static_cast<char>(types.size() / 12)};
    if (const MgErr err = Add(out, FourCC("EXTL"), 0, packed + types)) return err;
    return RCloseFile(reference);
}

}  // namespace

int main(int argc, char** argv) {
    // Six arguments are needed; dialogs and pictures may be left out.
    if (argc < 7) {
        std::cerr << "usage: appresources LISTS FILE SYMBOLS MENUS TEMPLATES STOCKOBJECTS [DIALOG|PICTURE...]\n";
        return 2;
    }
    Lists lists;
    Texts single, dialogs, pictures;
    Filters filters;
    std::string types;
    Symbols symbols;
    MenuItems items;
    Templates templates;
    // Stops at the first step that fails. The services come last, so they are acquired only when
    // the input is good, and the output file is not touched before that. Acquire returns an error
    // code, so zero is success.
    if (!ReadTexts(argv[1], &lists, &single, &types, &filters) || !symbols.Read(argv[3]) || !items.Read(argv[4]) ||
        !templates.Read(argv[5]) || !ReadDialogs(argv + 7, &dialogs, &pictures) || GetPathManagerService()->Acquire() ||
        GetResourceManagerService()->Acquire())
        return 1;
    const MgErr err = WriteFile(lists, single, types, filters, dialogs, pictures, symbols, items, templates,
                                ReadStockObjects(argv[6]), argv[2]);
    if (err) std::cerr << argv[2] << " cannot be written: " << err << "\n";
    // Released in the opposite order of acquiring, and also after an error.
    GetResourceManagerService()->Release();
    GetPathManagerService()->Release();
    return err ? 1 : 0;
}
