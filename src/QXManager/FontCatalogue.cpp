// The fonts that the display has, sorted by their X names, so that a request finds its family at once:
//
//   -foundry-family-weight-slant-width-style-pixels-points-resolutionH-resolutionV-spacing-average
//   width-registry-encoding
//
// A size of 0 is a font that can have any. "*" stands for anything.
#include <strings.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <set>
#include <string_view>

#include "QXManager/FontsPriv.h"
#include "mgcore/MemoryManager.h"

namespace {

// A full name also has 14 dashes, since one stands in front of each field. FindCatalogueFont pads
// short patterns by that count.
constexpr int kFields = 14;
enum Field {
    kFoundry,
    kFamily,
    kWeight,
    kSlant,
    kWidth,
    kStyle,
    kPixels,
    kPoints,
    kResolutionH,
    kResolutionV,
    kSpacing,
    kAverageWidth,
    kRegistry,
    kEncoding
};

std::string Lower(std::string text) {
    for (char& c : text) c = char(ToLower(uint8_t(c)));
    return text;
}

// Splits an X name into its fields. The last field takes the rest of the name; missing ones are empty.
std::array<std::string_view, kFields> Split(std::string_view name) {
    // The views point into the caller's text, which must outlive the array.
    // "-adobe-helvetica-bold" gives "adobe", "helvetica", "bold" and eleven empty fields.
    std::array<std::string_view, kFields> fields;
    // The first character goes without a check, because a name is expected to begin with a dash.
    if (!name.empty()) name.remove_prefix(1);
    for (int i = 0; i < kFields; i++) {
        const size_t dash = i < kFields - 1 ? name.find('-') : std::string_view::npos;
        fields[size_t(i)] = name.substr(0, dash);
        name = dash == std::string_view::npos ? std::string_view() : name.substr(dash + 1);
    }
    return fields;
}
// Ignores case. The lengths are compared first, as a view has no null at its end and strncasecmp
// needs a common length.
bool Same(std::string_view a, std::string_view b) {
    return a.size() == b.size() && !strncasecmp(a.data(), b.data(), a.size());
}
// Takes one to six digits, so atoi can't overflow. For anything else, such as "*" or a sign, out
// keeps its value.
bool Number(std::string_view text, int32_t* out) {
    if (text.empty() || text.find_first_not_of("0123456789") != std::string_view::npos || text.size() > 6) return false;
    *out = std::atoi(std::string(text).c_str());
    return true;
}

struct Record {
    std::string name;
    std::string key;  // "-foundry-family-" in lower case
    FontNameAttributes attributes;
};
std::vector<Record> gCatalogue;

// Cuts behind the third dash: "-Adobe-Helvetica-Bold" gives "-adobe-helvetica-". A find that fails
// gives npos, and npos + 1 is 0, so a name with fewer dashes has an empty key.
std::string KeyOf(const std::string& name) {
    size_t end = 0;
    for (int dash = 0; dash < 3; dash++) {
        end = name.find('-', end) + 1;
        if (!end) return {};
    }
    return Lower(name.substr(0, end));
}

// Points into gCatalogue from first up to, but without, last; it is void once the catalogue is
// built again or cleared.
struct Range {
    const Record* first;
    const Record* last;
    const Record* begin() const { return first; }
    const Record* end() const { return last; }
};
// The fonts of the family that an X name begins with.
Range FindCatalogueRange(const std::string& name) {
    const Record* const all = gCatalogue.data();
    const auto fields = Split(name);
    // The order begins with the foundry, so fonts of one family under different foundries aren't
    // neighbours. The range is then the whole catalogue, and callers must compare the family
    // themselves.
    if (fields[kFoundry] == "*") return {all, all + gCatalogue.size()};
    std::string prefix = KeyOf(name);
    if (prefix.empty()) return {all, all};
    // Keeps the foundry with its two dashes: "-adobe-*-" becomes "-adobe-", which is 5 + 2
    // characters.
    if (fields[kFamily] == "*") prefix.resize(fields[kFoundry].size() + 2);
    // Compares no more of the key than the prefix is long. Keys that begin with the prefix thus
    // count as equal, and the two searches enclose them. This needs the order that
    // BuildFontCatalogue makes.
    const auto before = [&](const Record& record, const std::string& wanted) {
        return record.key.compare(0, wanted.size(), wanted) < 0;
    };
    const auto after = [&](const std::string& wanted, const Record& record) {
        return record.key.compare(0, wanted.size(), wanted) > 0;
    };
    return {std::lower_bound(all, all + gCatalogue.size(), prefix, before),
            std::upper_bound(all, all + gCatalogue.size(), prefix, after)};
}

bool Matches(const Record& record, const FontNameAttributes& wanted, const std::string& pattern, bool strict) {
    const FontNameAttributes& has = record.attributes;
    // Weight and slant are compared as attributes, so that "demibold" answers a wish for "bold".
    // The strict pass also wants a font made for the display's resolution, or one of free size.
    if (has.bold != wanted.bold || has.italic != wanted.italic || (strict && !has.exact)) return false;
    if (has.size && has.size != wanted.size) return false;
    const auto a = Split(record.name), b = Split(pattern);
    for (Field field : {kFoundry, kFamily, kWidth, kStyle, kRegistry, kEncoding})
        if (b[field] != "*" && !Same(a[field], b[field])) return false;
    return true;
}

// The name of a font's family as the catalogue has it: "-foundry-family-", with "*" where the font doesn't say.
std::string FamilyOf(const FontEntry& entry) {
    // The names "0" to "2" and the names of smooth fonts are no X families, so the family comes
    // from the opened font.
    const bool isNamed = StandardRole(entry.name) < 0 && gFontMode != FontMode::kSmooth;
    const std::string family = isNamed ? entry.name : GetXFontFamily(entry.xFont);
    if (family.empty()) return {};
    if (family[0] == '-') return KeyOf(family);
    // "helvetica" becomes "-*-helvetica-" and "adobe-helvetica" becomes "-adobe-helvetica-".
    return Lower((family.find('-') == std::string::npos ? "-*-" : "-") + family + "-");
}
// Hands visit the attributes of the catalogue's fonts in the entry's family, whatever their size,
// weight and slant; the visitor chooses among them.
template <class Visit>
void VisitFamily(const FontEntry& entry, Visit visit) {
    const std::string family = FamilyOf(entry);
    if (family.empty()) return;
    const auto wanted = Split(family);
    for (const Record& record : FindCatalogueRange(family)) {
        const auto has = Split(record.name);
        // The range can be the whole catalogue when the foundry is "*", so both fields are
        // compared again.
        if ((wanted[kFoundry] == "*" || Same(wanted[kFoundry], has[kFoundry])) &&
            (wanted[kFamily] == "*" || Same(wanted[kFamily], has[kFamily])))
            visit(record.attributes);
    }
}
bool IsItalic(const FontEntry& entry) {
    return entry.style & kItalic;
}
bool IsBold(const FontEntry& entry) {
    return entry.weight > 0;
}

// Returns 1 for an added text and 0 for a failure, so that callers can sum the results into the
// list's count.
int32_t Append(CPStrHandle list, const std::string& text) {
    uint8_t item[256];
    CToPStr(text.c_str(), item);
    return CPStrInsert(list, item, (*list)->cnt) ? 0 : 1;
}

}  // namespace

FontNameAttributes ParseXFontName(const std::string& name) {
    FontNameAttributes found;
    const auto fields = Split(name);
    for (const char* word : {"book", "demibold", "bold"}) found.bold |= Same(fields[kWeight], word);
    found.italic = Same(fields[kSlant], "i") || Same(fields[kSlant], "o");
    int32_t pixels = 0, points, h, v;
    Number(fields[kPixels], &pixels);
    // A pixel size takes precedence if the display's fonts are to be measured so; points and
    // resolution are then not read.
    if (gUsePixelFontSize && pixels) {
        found.size = pixels;
        found.exact = true;
    } else if (Number(fields[kPoints], &points)) {
        if (!Number(fields[kResolutionH], &h) || !Number(fields[kResolutionV], &v)) {
            if (!points) found.size = 0, found.exact = true;  // fonts of this machine are listed so: they have any size
            return found;
        }
        // A size in points holds for one vertical resolution. With another it is converted: 120
        // tenths at 100 on a display of 75 become 120 * 100 / 75 = 160, size 16. The product of
        // two six-digit numbers needs 64 bits.
        found.exact = !points || v == gFontResolution.v;
        if (!found.exact && gFontResolution.v) points = int32_t(int64_t{points} * v / gFontResolution.v);
        found.size = points / 10;
    }
    return found;
}

void BuildFontCatalogue() {
    gCatalogue.clear();
    for (std::string& name : ListXFonts()) {
        // The key and the attributes are taken before the name is moved away. A name without three
        // dashes has no key and stays out.
        std::string key = KeyOf(name);
        const FontNameAttributes attributes = ParseXFontName(name);
        if (!key.empty()) gCatalogue.push_back({std::move(name), std::move(key), attributes});
    }
    // The order by key serves the binary search and keeps a family together for TGetFontFamilies.
    // The order by name decides which of several matches is found first.
    std::sort(gCatalogue.begin(), gCatalogue.end(), [](const Record& a, const Record& b) {
        const int order = a.key.compare(b.key);
        return order ? order < 0 : strcasecmp(a.name.c_str(), b.name.c_str()) < 0;
    });
}
void DisposeFontCatalogue() {
    gCatalogue.clear();
}

std::string FindCatalogueFont(const std::string& name, int32_t size, uint16_t style, int32_t weight) {
    FontNameAttributes wanted;
    std::string pattern;
    if (name[0] == '-') {
        wanted = ParseXFontName(name);
        // A size in the X name wins over the argument, which fills in when the name has none or 0.
        if (wanted.size < 1) wanted.size = size;
        // Adds "-*" until there are 14 dashes, because Matches would take a missing field for an
        // empty one and refuse most fonts.
        pattern = name;
        while (std::count(pattern.begin(), pattern.end(), '-') < kFields) pattern += "-*";
    } else {
        wanted = {weight >= 1, (style & kItalic) != 0, false, size};
        // The name brings foundry and family: "adobe-helvetica" in size 12 at 75 by 75 gives
        // "-adobe-helvetica-medium-r-*-*-*-120-75-75-*-*-*-*".
        pattern = "-" + name + (wanted.bold ? "-bold-" : "-medium-") + (wanted.italic ? "i" : "r") + "-*-*-*-" +
                  std::to_string(size * 10) + "-" + std::to_string(gFontResolution.h) + "-" +
                  std::to_string(gFontResolution.v) + "-*-*-*-*";
    }
    const Range range = FindCatalogueRange(pattern);
    const Record* found = nullptr;
    // Fonts with an exact size are tried first, then the others. Once found is set, later records
    // don't replace it.
    for (bool strict : {true, false}) {
        for (const Record& record : range)
            if (!found && Matches(record, wanted, pattern, strict)) found = &record;
    }
    if (!found) return {};
    if (found->attributes.size) return found->name;

    // The font can have any size, so its name is put together anew: size and resolution as asked,
    // the rest as listed. Pixels become "*" and leave the size to the points.
    const auto has = Split(found->name), asked = Split(pattern);
    std::string scaled;
    for (int field = kFoundry; field < kFields; field++) {
        scaled += '-';
        if (field == kPixels) {
            scaled += '*';
        } else {
            scaled += field >= kPoints && field <= kResolutionV ? asked[size_t(field)] : has[size_t(field)];
        }
    }
    return scaled;
}

int32_t TGetFontSizes(int32_t font, CPStrHandle list) {
    CPStrClear(list);
    if (!TIsValidFont(font)) return 0;
    std::set<int32_t> sizes;
    if (gFontMode == FontMode::kSmooth) {
        // Smooth fonts have no sizes in the catalogue, so a usual choice is offered.
        sizes = {9, 10, 11, 12, 14, 18, 24, 36};
    } else {
        const FontEntry& entry = *FindFont(font);
        VisitFamily(entry, [&](const FontNameAttributes& has) {
            // A font of any size adds 0 to the list. The set sorts the sizes and drops duplicates,
            // and no more than 128 are taken.
            if (has.bold == IsBold(entry) && has.italic == IsItalic(entry) && has.size >= 0 && sizes.size() < 128)
                sizes.insert(has.size);
        });
    }
    int32_t count = 0;
    for (int32_t size : sizes) count += Append(list, std::to_string(size));
    return count;
}

MgErr TGetFontWeights(int32_t font, UHandle weights) {
    std::vector<int32_t> found = {0};  // begins with the count
    const FontEntry* entry = TIsValidFont(font) ? FindFont(font) : nullptr;
    if (entry) {
        VisitFamily(*entry, [&](const FontNameAttributes& has) {
            const int32_t weight = has.bold ? kBoldWeight : 0;
            if ((has.size && has.size != entry->size) || has.italic != IsItalic(*entry)) return;
            // The search begins behind the count, which is still 0 here and would pass for the
            // weight 0. A family with both weights can give {2, 0, kBoldWeight}.
            if (std::find(found.begin() + 1, found.end(), weight) == found.end()) found.push_back(weight);
        });
    }
    found[0] = int32_t(found.size()) - 1;
    if (MgErr err = DSSetHandleSize(weights, found.size() * sizeof(int32_t))) return err;
    MoveBlock(found.data(), *weights, found.size() * sizeof(int32_t));
    return kErrNone;
}

int32_t TGetFontFamilies(CPStrHandle list) {
    CPStrClear(list);
    int32_t count = 0;
    const std::string* previous = nullptr;
    for (const Record& record : gCatalogue) {
        // Equal keys are neighbours in the sorted catalogue, so a look at the previous one is
        // enough to list a family once.
        if (previous && *previous == record.key) continue;
        previous = &record.key;
        const auto fields = Split(record.name);
        const std::string family(fields[kFamily]);
        count += Append(list, fields[kFoundry] == "*" ? family : std::string(fields[kFoundry]) + "-" + family);
    }
    return count;
}

bool FamilyHasFontLike(ConstPStr family, int32_t font) {
    const FontEntry* const entry = TIsValidFont(font) ? FindFont(font) : nullptr;
    if (!entry) return false;
    const std::string name(reinterpret_cast<const char*>(family) + 1, family[0]);
    const std::string start = name[0] == '-' ? name : (name.find('-') == std::string::npos ? "-*-" : "-") + name;
    const auto wanted = Split(start);
    // The added dash ends the family, so that KeyOf finds its third dash and "helvetica" doesn't
    // also stand for longer names.
    for (const Record& record : FindCatalogueRange(start + "-")) {
        const FontNameAttributes& has = record.attributes;
        if (Same(Split(record.name)[kFamily], wanted[kFamily]) && (!has.size || has.size == entry->size) &&
            has.bold == IsBold(*entry) && has.italic == IsItalic(*entry))
            return true;
    }
    return false;
}

int32_t TGetAllFontNames(CPStrHandle list) {
    CPStrClear(list);
    int32_t count = 0;
    for (const Record& record : gCatalogue) count += Append(list, record.name);
    return count;
}

uint16_t TGetApplicableStyles(int32_t font) {
    gTextErr = 0;
    bool hasOther = false;
    if (const FontEntry* entry = TIsValidFont(font) ? FindFont(font) : nullptr) {
        VisitFamily(*entry, [&](const FontNameAttributes& has) {
            // Italic can be chosen if the family has the other slant in the same weight, at the
            // same size or at any. Otherwise the result lacks kItalic; it lacks kOutline in every
            // case.
            hasOther |=
                (!has.size || has.size == entry->size) && has.bold == IsBold(*entry) && has.italic != IsItalic(*entry);
        });
    }
    return kPublicStyles & ~kOutline & ~(hasOther ? 0 : kItalic);
}
