// The table of fonts. An unused entry stays, in case that its font is asked for again, until the table needs its place
// or becomes shorter.
#include <algorithm>
#include <clocale>
#include <vector>

#include "QXManager/FontsPriv.h"
#include "QXManager/support.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/DebugStream.h"
#include "windows/Display.h"

// Tells how the last call went. Many functions here reset it, so it must be read before the next
// call.
int32_t gTextErr;
StandardFonts gStandardFonts;

namespace {

constexpr uint32_t kTableStep = 8;
// A font number is an index into this table, so entries must keep their places and only the end
// can be cut off. An empty name marks a free place; a name with refCount 0 marks an unused font
// that is still open. Growing the table moves the entries, which ends references and pointers to
// them.
std::vector<FontEntry> gFonts;
constexpr const char* kStandardNames[] = {"App Font", "Sys Font", "Dlg Font"};
// The place in this array is the role: 0 application, 1 system, 2 dialog. kStandardNames and the
// names "0" to "2" follow the same order.
constexpr int32_t StandardFonts::*kStandardRoles[] = {&StandardFonts::application, &StandardFonts::system,
                                                      &StandardFonts::dialog};

std::string Text(ConstPStr p) {
    return {reinterpret_cast<const char*>(p + 1), p[0]};
}
void PutText(const std::string& text, PStr out) {
    CToPStr(text.c_str(), out);
}
bool SameName(const std::string& a, const std::string& b) {
    return !StrCaseCmp(a.c_str(), b.c_str());
}
// The table keeps UTF-16 as a flag, and callers see it as a style bit. MakeEntry does the
// opposite.
uint16_t PublicStyle(const FontEntry& entry) {
    return uint16_t((entry.style & kPublicStyles) | (entry.flags & kUTF16Text16 ? kUTF16Font : 0));
}

// Closes the font and leaves its place free, so that the numbers of the other fonts don't change.
// The entry must have a name and no references.
void KillLazyFont(FontEntry& entry) {
    if (entry.refCount || entry.name.empty()) {
        DbgMsg(kDWarnInternal) << "Trying to kill font that's not lazy";
        return;
    }
    CloseXFont(entry.xFont);
    entry = {};
}

struct Request {
    std::string name;
    int32_t size;
    uint16_t style;
    int32_t weight;
};

// Finds the requested font. False: it isn't in the table, and found is the place for it: a free entry, an unused one,
// or the end.
bool FindEntry(const Request& request, uint32_t* found) {
    // Remembers the first free place and the last unused font. A free place is preferred, since
    // taking an unused one loses a font that may be asked for again. Without either, the result is
    // the table's size, which tells TNewFont to append.
    uint32_t unused = uint32_t(gFonts.size()), free = unused;
    for (uint32_t i = 0; i < gFonts.size(); i++) {
        const FontEntry& entry = gFonts[i];
        if (entry.name.empty()) {
            free = std::min(free, i);
            continue;
        }
        // UTF-16 is compared by the entry's flag, because MakeEntry takes that bit out of the
        // style.
        if (entry.size == request.size && entry.weight == request.weight && !((entry.style ^ request.style) & 0x902F) &&
            !(request.style & kUTF16Font) == !(entry.flags & kUTF16Text16) && SameName(entry.name, request.name)) {
            *found = i;
            return true;
        }
        if (!entry.refCount) unused = i;
    }
    *found = free < gFonts.size() ? free : unused;
    return false;
}

// The usual family. Helvetica has the letters of some languages only.
const char* DefaultFamily() {
    const char* const locale = setlocale(LC_CTYPE, nullptr);
    // setlocale with null just asks. "de_DE.UTF-8" gets "sans", while "en_US.UTF-8" and locales
    // without UTF-8 get "helvetica".
    return IsLocaleUTF8() && locale && !StrNEqual(locale, "en_", 3) ? "sans" : "helvetica";
}

// The name by which to ask the display for a font. The standard fonts have no family of their own until somebody
// chooses one.
std::string NameToOpen(Request& request) {
    const int32_t role = StandardRole(request.name);
    // A standard name with a size follows the family of the present standard font, so that other
    // sizes match it.
    if (role >= 0 && request.size) {
        const int32_t font = gStandardFonts.*kStandardRoles[role];
        const std::string family = TIsValidFont(font) ? GetXFontFamily(gFonts[size_t(font)].xFont) : "";
        if (family.empty()) return gFontMode == FontMode::kSmooth ? DefaultFamily() : "*-helvetica";
        return gFontMode == FontMode::kSmooth ? family : "*-" + family;
    }
    if (role >= 0) {
        // Without a size the request is filled in here, and MakeEntry stores these values in the
        // entry. The 100 in the X name is the same size 10 in tenths of a point.
        request.size = 10;
        request.weight = role == 1;
        request.style = 0;
        if (gFontMode == FontMode::kSmooth) return DefaultFamily();
        return "-*-helvetica-medium-r-normal--*-100-" + std::to_string(gFontResolution.h) + "-" +
               std::to_string(gFontResolution.v) + "-*-*-iso8859-1";
    }
    if (request.size) return request.name;
    // An X name asked for without a size describes itself, so its weight, slant and size go into
    // the request and from there into the entry.
    if (request.name[0] == '-') {
        const FontNameAttributes has = ParseXFontName(request.name);
        if (has.bold) request.weight = kBoldWeight;
        if (has.italic) request.style |= kItalic;
        request.size = std::max(has.size, 0);
    }
    if (!request.size) {
        DbgMsg(kDPrintf) << "Failed to parse size for " << request.name.c_str();
        request.size = 12;
    }
    return request.name;
}

// Opens a substitute for a font that the display lacks: one that most displays have, as bold, as slanted and about as
// large.
XFont* OpenSimilar(const Request& request) {
    constexpr int32_t kMostSteps = 12;
    if (gFontMode != FontMode::kCore) return nullptr;
    const bool italic = request.style & kItalic;
    // Goes through the sizes in the wanted slant before it settles for an upright font.
    for (const char* slant : {italic ? "-o" : "-r", "-r"}) {
        for (int32_t step = 0; step < kMostSteps; step++) {
            // Moves away from the wanted size in both directions: for 12 it tries 12, then 11 and
            // 13, then 10 and 14, up to 11 steps. Sizes of 0 or less are not looked up.
            for (const int32_t size : {request.size - step, request.size + step}) {
                for (const char* family : {"-adobe-helvetica", "-misc-fixed"}) {
                    const std::string name = family + std::string(request.weight < 1 ? "-medium" : "-bold") + slant +
                                             "-*-*-*-" + std::to_string(size * 10) + "-*-*-*-*-iso8859-1";
                    // The name begins with a dash, so FindCatalogueFont reads weight and slant
                    // from it and not from the last two arguments. That lets the upright round
                    // find fonts for an italic request.
                    const std::string listed =
                        size > 0 ? FindCatalogueFont(name, size, request.style, request.weight) : "";
                    if (XFont* font = OpenXFont(listed, size, italic, request.weight)) return font;
                }
            }
        }
    }
    return nullptr;
}

XFont* Open(const std::string& name, const Request& request, bool search, bool* substituted) {
    const bool italic = request.style & kItalic;
    XFont* font = nullptr;
    // The catalogue comes first, then the name as it is, then a similar font and last "fixed".
    // What comes after the name counts as substituted. The result can still be null.
    if (search && gFontMode != FontMode::kSmooth) {
        const std::string listed = FindCatalogueFont(name, request.size, request.style, request.weight);
        if (!listed.empty()) font = OpenXFont(listed, request.size, italic, request.weight);
    }
    if (!font) font = OpenXFont(name, request.size, italic, request.weight);
    // Without a display nothing can be opened, so the missing font isn't marked as substituted and
    // OpenLateFonts can make up for it.
    if (font || gFontMode == FontMode::kNone) return font;
    *substituted = true;
    font = OpenSimilar(request);
    return font ? font : OpenXFont("fixed", request.size, italic, request.weight);
}

void SetMetrics(FontEntry& entry) {
    int32_t ascent, descent, marks;
    GetXFontMetrics(entry.xFont, entry.size, &ascent, &descent, &marks);
    entry.marks = int16_t(std::clamp(marks, 0, 10000));
    entry.descent = int16_t(std::clamp(descent, 0, 10000));
    // Ascent and descent together make at least 3: a descent of 1 asks for an ascent of 2 or more,
    // a descent of 5 for none. The descent must therefore be set first. The limit of 10000 keeps
    // the values within 16 bits.
    entry.ascent = int16_t(std::clamp(ascent, 3 - std::min<int32_t>(entry.descent, 3), 10000));
}

FontEntry MakeEntry(Request request) {
    // Must be read before NameToOpen, which replaces a size of 0.
    const bool search = request.size != 0;
    const std::string toOpen = NameToOpen(request);
    bool substituted = false;
    FontEntry entry;
    entry.xFont = Open(toOpen, request, search, &substituted);
    // The entry keeps the requested name, not the one that was opened, so that FindEntry
    // recognises the next request even if the font is a substitute.
    entry.name = request.name;
    entry.size = uint16_t(request.size);
    entry.style = uint16_t((request.style & ~kUTF16Font) | (substituted ? kSubstitutedFont : 0));
    entry.weight = int16_t(request.weight);
    SetMetrics(entry);
    ComputeWidthCache(entry);
    if (request.style & kUTF16Font) entry.flags |= kUTF16Text16;
    return entry;
}
// Opens the fonts of panels that were loaded before the display was there.
void OpenLateFonts() {
    for (FontEntry& entry : gFonts) {
        if (!entry.refCount || entry.xFont) continue;
        // Puts the UTF-16 flag back into the style, where MakeEntry expects it.
        const int style = entry.style | (entry.flags & kUTF16Text16 ? kUTF16Font : 0);
        FontEntry opened = MakeEntry({entry.name, entry.size, uint16_t(style), entry.weight});
        // The new entry takes the old one's place and count, so numbers that panels already hold
        // stay good.
        opened.refCount = entry.refCount;
        entry = std::move(opened);
    }
}

int32_t gBuiltInFonts[3] = {-1, -1, -1};    // the standard fonts as they are without settings, by their roles
int32_t gExtraFonts[4] = {-1, -1, -1, -1};  // other fonts that are often asked for

// A font of the configuration takes over the standard name, so that texts which name the standard font get it.
void InitStandardFont(int32_t role) {
    static constexpr const char* keys[] = {"appFont", "systemFont", "dialogFont"};
    const uint8_t name[] = {1, uint8_t('0' + role)};
    // Asks for the standard font by its short name, such as "0", with size 0, so that NameToOpen
    // fills in the rest.
    const int32_t builtIn = TNewFont(name, 0, 0, 0);
    int32_t font = builtIn;
    if (CfgGetDefault(FourCC("Font"), keys[role], &font) || font == builtIn || !TIsValidFont(font)) {
        // This second reference is for gStandardFonts, the first for gBuiltInFonts. TXFinishFonts
        // takes one back for each.
        font = TRetainFont(builtIn);
    } else {
        // The references are taken after the calls that may add fonts, since growing the table
        // would end them. The built-in font then gives up its short name for its X family, or "*",
        // so that two entries don't answer to the same name.
        FontEntry &chosen = gFonts[size_t(font)], &old = gFonts[size_t(builtIn)];
        const std::string family = GetXFontFamily(old.xFont);
        chosen.name = old.name;
        old.name = family.empty() ? "*" : family;
    }
    gStandardFonts.*kStandardRoles[role] = font;
    gBuiltInFonts[role] = builtIn;
}

}  // namespace

// Takes exactly "0", "1" or "2"; "10", "3" and an empty name give -1.
int32_t StandardRole(const std::string& name) {
    return name.size() == 1 && name[0] >= '0' && name[0] <= '2' ? name[0] - '0' : -1;
}

// Falls back on the application font and sets kTextBadFont; the result is null if that font isn't
// valid either. The pointer holds until the table changes.
const FontEntry* FindFont(int32_t font) {
    if (!TIsValidFont(font)) {
        gTextErr |= kTextBadFont;
        font = gStandardFonts.application;
        if (!TIsValidFont(font)) return nullptr;
    }
    return &gFonts[size_t(font)];
}

// An unused font isn't valid, even while it stays open in the table.
bool TIsValidFont(int32_t font) {
    return font >= 0 && size_t(font) < gFonts.size() && gFonts[size_t(font)].refCount > 0;
}
// Checks the bounds but not the count, so it can also revive an unused entry. A count that falls
// to 0 here closes nothing and doesn't shorten the table, unlike in TDisposeFont.
void TAddFontRefs(int32_t font, int32_t n) {
    if (font >= 0 && size_t(font) < gFonts.size()) gFonts[size_t(font)].refCount += n;
}
void TRemoveFontRefs(int32_t font, int32_t n) {
    TAddFontRefs(font, -n);
}
// The caller owns a reference to the returned font, which is the application font if the given one
// isn't valid.
int32_t TRetainFont(int32_t font) {
    if (!TIsValidFont(font)) font = gStandardFonts.application;
    TAddFontRefs(font, 1);
    return font;
}

// Answers the application font when there is no memory for the requested one, or too many files are open.
static int32_t InsteadOfFont() {
    const int32_t font = TRetainFont(gStandardFonts.application);
    gTextErr |= kTextSubstituted;
    return font;
}

// Returns a font with one reference for the caller, to be given back with TDisposeFont. A font
// already in the table is shared.
int32_t TNewFont(ConstPStr name, int16_t size, uint16_t style, int16_t weight) try {
    if (!name || !name[0]) return TRetainFont(gStandardFonts.application);
    uint8_t qxName[256];
    TDiagramFontNameToQX(name, qxName);
    gTextErr = 0;
    // These bits don't take part in the search; they are added to the entry afterwards, whether it
    // is found or new.
    const uint16_t charset = style & kCharsetStyles;
    // A negative size becomes 0, which leaves the size to the name.
    Request request = {Text(qxName), std::max<int32_t>(size, 0), uint16_t(style & 0x906F),
                       std::clamp<int32_t>(weight, -1000, 1000)};
    uint32_t place;
    if (FindEntry(request, &place)) {
        FontEntry& entry = gFonts[place];
        entry.refCount++;
        entry.style |= charset;
        if (entry.style & kSubstitutedFont) gTextErr |= kTextSubstituted;
        return int32_t(place);
    }

    // The new font is complete before the table is touched, so running out of memory here leaves
    // the table as it was.
    FontEntry entry = MakeEntry(request);
    // If nothing could be opened, the application font stands in. Without a valid one, the entry
    // goes into the table with no X font.
    if (!entry.xFont && gFontMode != FontMode::kNone && TIsValidFont(gStandardFonts.application))
        return InsteadOfFont();
    entry.refCount = 1;
    entry.style |= charset;
    if (entry.style & kSubstitutedFont) gTextErr |= kTextSubstituted;

    if (place < gFonts.size()) {
        // The place may belong to an unused font, which has to be closed before it is overwritten.
        if (!gFonts[place].name.empty()) KillLazyFont(gFonts[place]);
        gFonts[place] = std::move(entry);
    } else {
        gFonts.push_back(std::move(entry));
    }
    return int32_t(place);
} catch (const std::bad_alloc&) {
    return InsteadOfFont();
}

void TDisposeFont(int32_t font) {
    if (!TIsValidFont(font)) {
        DbgMsg(kDPrintf) << "Trying to dispose of an invalid font " << font << " ###### gFcnt " << gFonts.size();
        gTextErr = kTextBadFont;
        return;
    }
    gTextErr = 0;
    FontEntry& entry = gFonts[size_t(font)];
    // The last reference to a standard font stays, since other functions fall back on these fonts.
    // The caller learns of it from kTextLastReference.
    if (entry.refCount == 1) {
        static constexpr const char* names[] = {"APP", "SYSTEM", "DIALOG"};
        for (int role = 0; role < 3; role++) {
            if (gStandardFonts.*kStandardRoles[role] != font) continue;
            static int32_t attempts;
            DbgMsg(kDPrintf) << "Trying to completely dispose of " << names[role] << " font ###### " << ++attempts;
            gTextErr |= kTextLastReference;
            return;
        }
    }
    if (--entry.refCount > 0) return;
    // Other fonts stay open without references, in case they are asked for again.
    if (entry.style & kNotKept) KillLazyFont(entry);

    if (!gFonts.back().refCount) {
        size_t used = gFonts.size();
        while (used > 1 && !gFonts[used - 1].refCount) used--;
        // Rounds up to a multiple of 8: 9 gives 16. With 17 entries of which the last used is the
        // ninth, 16 is less than 24, so the table is cut to 16. Unused fonts within those 16
        // remain.
        const auto inSteps = [](size_t n) { return (n + kTableStep - 1) / kTableStep * kTableStep; };
        if (gFonts.size() > kTableStep && inSteps(used) < inSteps(gFonts.size())) {
            for (size_t i = inSteps(used); i < gFonts.size(); i++)
                if (!gFonts[i].name.empty()) KillLazyFont(gFonts[i]);
            gFonts.resize(inSteps(used));
        }
    }
    TDisposeFontMapTable();
}

// Makes a new font from the old one's values and the parts that change names. The old font keeps
// its references, and the caller owns one to the result.
int32_t TModifyFont(int32_t font, ConstPStr name, int16_t size, uint16_t style, int16_t weight, uint16_t change) try {
    if (!change) return TRetainFont(font);
    style &= 0x106F;
    uint8_t oldName[256] = {};
    int16_t oldSize = 0, oldWeight = 0;
    uint16_t oldStyle = 0;
    // Has to be read before the style is replaced by the old one below.
    const bool askedUTF16 = style & kUTF16Font;
    TGetFontInfo(TIsValidFont(font) ? font : gStandardFonts.application, oldName, &oldSize, &oldStyle, &oldWeight);

    std::string wanted = change & kChangeName && name ? Text(name) : Text(oldName);
    // A full X name carries its own weight, slant and size, which would defeat the change. So just
    // foundry and family are kept.
    if (!(change & kChangeName) && wanted[0] == '-') {
        wanted.erase(0, 1);  // leaves "adobe-helvetica" of the X name
        const size_t second = wanted.find('-');
        const size_t third = second == std::string::npos ? second : wanted.find('-', second + 1);
        if (third != std::string::npos) wanted.resize(third);
    }
    // Toggling reverses the given bits: italic on an italic font turns it off. Adding leaves what
    // is there.
    if (change & kAddStyle) {
        style = change & kToggleStyle ? style ^ oldStyle : style | oldStyle;
    } else if (!(change & kChangeStyle)) {
        style = oldStyle;
    }
    if (change & kSubtractSize) size = static_cast<int16_t>(-size);
    const bool isStep = change & (kAddSize | kSubtractSize);
    // A step works on the old size and stops at 2: 10 and a step of 1 give 11, while 3 less 4
    // gives 2.
    int32_t newSize = isStep ? std::max(oldSize + size, 2) : change & kChangeSize ? size : oldSize;
    int32_t newWeight = change & kAddWeight ? oldWeight + weight : change & kChangeWeight ? weight : oldWeight;
    newSize = std::clamp<int32_t>(newSize, 0, INT16_MAX);
    newWeight = std::clamp(newWeight, -1000, 1000);

    // Unless the change concerns UTF-16, the new font takes this property from the old one,
    // whatever the style argument says.
    const bool utf16 = change & kChangeUTF16 ? askedUTF16 : TIsUTF16Font(font);
    style = uint16_t((style & ~kUTF16Font) | (utf16 ? kUTF16Font : 0));
    uint8_t text[256];
    PutText(wanted, text);
    return TNewFont(text, int16_t(newSize), style, int16_t(newWeight));
} catch (const std::bad_alloc&) {
    return InsteadOfFont();
}

// Takes over the caller's reference to font and returns one to the result; source keeps its own.
// If the font stays the same, the reference is simply handed back.
int32_t TApplyFontChange(int32_t font, int32_t source, uint16_t change, int32_t keptStyle) {
    if (font == source && keptStyle < 1) return font;
    int32_t result;
    if (change == kChangeAll) {
        result = TRetainFont(source);
    } else {
        uint8_t name[256];
        int16_t size = 0, weight = 0;
        uint16_t style = 0, ownStyle = 0;
        TGetFontInfo(source, name, &size, &style, &weight);
        TGetFontInfo(font, nullptr, nullptr, &ownStyle, nullptr);
        // Adds those styles from keptStyle that the old font really has.
        if (keptStyle >= 1) style |= uint16_t(keptStyle & ownStyle);
        change = uint16_t(keptStyle < 1 ? change & ~kToggleStyle : change | kAddStyle);
        result = TModifyFont(font, name, size, style, weight, change);
    }
    // Released last, because TModifyFont still reads the old font's values, and a result in the
    // same entry must not fall to 0 references in between.
    if (TIsValidFont(font)) TDisposeFont(font);
    return result;
}

// Returns the FontChangeBits in which the fonts differ, limited to mask. For an invalid font it is
// -1, which has every bit set, so callers must test for that first.
int32_t TCompareFonts(int32_t a, int32_t b, uint16_t mask) {
    gTextErr = 0;
    if (!(mask & kChangeAll) || a == b) return 0;
    if (!TIsValidFont(a) || !TIsValidFont(b)) {
        DbgMsg(kDPrintf) << "Illegal fonts (" << a << ", " << b << ")!!!!";
        gTextErr |= kTextBadFont;
        return -1;
    }
    const FontEntry &x = gFonts[size_t(a)], &y = gFonts[size_t(b)];
    int32_t differ = 0;
    if (!SameName(x.name, y.name)) differ |= kChangeName;
    if ((x.style ^ y.style) & 0x102F) differ |= kChangeStyle;
    if (x.size != y.size) differ |= kChangeSize;
    if (x.weight != y.weight) differ |= kChangeWeight;
    if ((x.flags ^ y.flags) & kUTF16Text16) differ |= kChangeUTF16;
    return differ & mask;
}

// For an invalid font just the name is emptied and the numbers stay untouched, so callers should
// give them values beforehand. gTextErr is reset, which loses an error noted earlier.
void TGetFontInfo(int32_t font, PStr name, int16_t* size, uint16_t* style, int16_t* weight) {
    gTextErr = 0;
    if (!TIsValidFont(font)) {
        gTextErr = kTextBadFont;
        if (name) name[0] = 0;
        return;
    }
    const FontEntry& entry = gFonts[size_t(font)];
    if (name) PutText(entry.name, name);
    if (size) *size = int16_t(entry.size);
    if (style) *style = PublicStyle(entry);
    if (weight) *weight = entry.weight;
}
MgErr TGetFontMetrics(int32_t font, int16_t* ascent, int16_t* descent, int16_t* leading) {
    gTextErr = 0;
    if (!TIsValidFont(font)) {
        gTextErr = kTextBadFont;
        return kErrBadArg;
    }
    const FontEntry& entry = gFonts[size_t(font)];
    if (ascent) *ascent = entry.ascent;
    if (descent) *descent = entry.descent;
    if (leading) *leading = 0;
    return kErrNone;
}
int32_t TFontMarks(int32_t font) {
    const FontEntry* const entry = FindFont(font);
    return entry ? entry->marks : 0;
}
// Gives the family that was really opened, which for a substitute differs from the name in the
// entry.
void GetRealName(int32_t font, PStr name) {
    if (!TIsValidFont(font)) DbgMsg(kDPrintf) << "GetRealName: " << font << " is no font";
    PutText(TIsValidFont(font) ? GetXFontFamily(gFonts[size_t(font)].xFont) : "*", name);
}
bool TIsFontSetFont(int32_t font) {
    return TIsValidFont(font) && gFonts[size_t(font)].flags & kMultiByteFont;
}
bool TIsUTF16Font(int32_t font) {
    return TIsValidFont(font) && gFonts[size_t(font)].flags & kUTF16Text16;
}

// Returns the given font with one more reference if it already has the wanted kind. An invalid
// font is replaced by the application font first.
int32_t TGetFontVariant(int32_t font, bool utf16) {
    if (!TIsValidFont(font)) font = gStandardFonts.application;
    if (!TIsValidFont(font) || TIsUTF16Font(font) == utf16) return TRetainFont(font);
    const FontEntry& entry = gFonts[size_t(font)];
    uint8_t name[256];
    // Copies the name out of the entry, as TNewFont may move the table.
    PutText(entry.name, name);
    // Whether the variant is a substitute is found out anew when it is opened.
    const uint16_t style = uint16_t((entry.style & ~kSubstitutedFont) | (utf16 ? kUTF16Font : 0));
    return TNewFont(name, int16_t(entry.size), style, entry.weight);
}
int32_t TGetUnicodeFont(int32_t font) {
    return TGetFontVariant(font, true);
}
int32_t TGetNonUnicodeFont(int32_t font) {
    return TGetFontVariant(font, false);
}

int32_t TScaleFont(int32_t font, const Rect* from, const Rect* to, const uint8_t* text, int32_t length) {
    if (!TIsValidFont(font)) {
        DbgMsg(kDPrintf) << "Trying to scale a bogus font " << font;
        const int32_t standIn = TRetainFont(gStandardFonts.application);
        gTextErr = kTextBadFont;
        return standIn;
    }
    const int32_t oldHeight = RectHeight(from), oldWidth = RectWidth(from), height = RectHeight(to);
    if (oldHeight == height || !oldHeight) return TRetainFont(font);
    uint8_t name[256];
    int16_t size, weight;
    uint16_t style;
    TGetFontInfo(font, name, &size, &style, &weight);
    // The text may grow in width as much as its box does; a box without width sets the ratio to 1.
    const float ratio = oldWidth ? float(RectWidth(to)) / float(oldWidth) : 1;
    // From height 20 to 30, size 12 becomes 30 / 20 * 12 = 18.
    int32_t newSize = std::clamp(int32_t(float(height) / float(oldHeight) * float(size)), 1, int32_t{INT16_MAX});
    Point32 natural;
    TMeasureText(text, length, font, &natural);
    const float widest = float(natural.h) * ratio;
    float width = 0;
    // Opens the font in a size and leaves the width of the text in width, which both loops read.
    // The caller has to dispose of the font.
    const auto make = [&](int32_t at) {
        const int32_t made = TNewFont(name, int16_t(at), style | kScaledFont, weight);
        Point32 scaled;
        TMeasureText(text, length, made, &scaled);
        width = float(scaled.h);
        return made;
    };
    // Finds the largest size that fits. Each size that is tried opens a font, so the next is guessed from the last.
    int32_t best = make(newSize), largest = newSize;
    while (newSize >= 3 && width > widest) {
        TDisposeFont(best);
        largest = newSize - 1;
        // If size 18 is 120 wide and 100 is allowed, the next try is 18 * 100 / 120 = 15. The
        // upper bound makes each round smaller by at least 1, and it is never below 2, because the
        // loop needs a size of 3.
        newSize = std::clamp(int32_t(float(newSize) * widest / width), 2, largest);
        best = make(newSize);
    }
    // The guess may be too small, so this climbs again up to largest, which lies just below a size
    // that was too wide.
    while (newSize < largest) {
        const int32_t larger = make(newSize + 1);
        const bool fits = width <= widest;
        // Gives back the font that isn't needed, so that one reference remains for the caller.
        TDisposeFont(fits ? best : larger);
        if (!fits) break;
        best = larger;
        newSize++;
    }
    return best;
}

// The record holds its length, a 3, then size, style and weight with the high byte first, and from
// byte 8 the name as a Pascal string. It needs room for up to 253 bytes.
void TStashFont(int32_t font, uint8_t* record) {
    const bool valid = TIsValidFont(font);
    if (!valid) font = gStandardFonts.application;
    uint8_t name[256] = {};
    int16_t size = 0, weight = 0;
    uint16_t style = 0;
    TGetFontInfo(font, name, &size, &style, &weight);
    // Set again here, because TGetFontInfo has just reset it for the application font.
    if (!valid) gTextErr = kTextBadFont;
    // The length must fit into one byte: 9 + 244 = 253. A longer name gives way to the application
    // font's.
    if (name[0] > 244) CToPStr("0", name);
    style = uint16_t((style & kPublicStyles) | (style & kUTF16Font ? kStashedUTF16 : 0));
    // Counts the eight bytes in front of the name, the name's length byte and its characters: a
    // name of 5 gives 14.
    record[0] = uint8_t(9 + name[0]);
    record[1] = 3;
    const uint16_t words[] = {uint16_t(size), style, uint16_t(weight)};
    for (int i = 0; i < 3; i++) {
        record[2 + 2 * i] = uint8_t(words[i] >> 8);
        record[3 + 2 * i] = uint8_t(words[i]);
    }
    PStrCpy(record + 8, name);
}
int32_t TNewFontFromStash(const uint8_t* record) {
    // Ten is the least: nine bytes and a name of one character.
    if (record[0] < 10) {
        DbgMsg(kDWarn) << "stashed font too small";
        return TRetainFont(gStandardFonts.application);
    }
    // The name must end within the record, so its length may be at most the record's length less
    // 9.
    if (record[0] - record[8] < 9) {
        DbgMsg(kDWarn) << "stashed font name too long";
        return TRetainFont(gStandardFonts.application);
    }
    // Puts the bytes together one by one, so the record reads the same whatever the machine's byte
    // order.
    const auto word = [&](int at) { return uint16_t(record[at] << 8 | record[at + 1]); };
    const uint16_t style = uint16_t((word(4) & kPublicStyles) | (word(4) & kStashedUTF16 ? kUTF16Font : 0));
    return TNewFont(record + 8, int16_t(word(2)), style, int16_t(word(6)));
}

int32_t TDiagramFontNumber(ConstPStr name) {
    for (int i = 0; name && i < 3; i++)
        if (Text(name) == kStandardNames[i]) return i;
    return -1;
}
// "Sys Font" gives "1" and returns 1; other names are copied and return -1. The name is read in
// full before out is written, so both may be the same buffer.
int32_t TDiagramFontNameToQX(ConstPStr name, PStr out) {
    if (!name || !out) {
        DbgMsg(kDWarnInternal) << "Bad param to TDiagramFontNameToQX";
        return -1;
    }
    const int32_t number = TDiagramFontNumber(name);
    PutText(number < 0 ? Text(name) : std::to_string(number), out);
    return number;
}
void TQXFontNameToDiagram(ConstPStr name, PStr out) {
    if (!name || !out) {
        DbgMsg(kDWarnInternal) << "Bad param to TQXFontNameToDiagram";
        return;
    }
    const int32_t role = StandardRole(Text(name));
    PutText(role < 0 ? Text(name) : kStandardNames[role], out);
}

bool InitXFonts() {
    gTextErr = 0;
    // The order matters: the mode decides how fonts are opened, the catalogue is searched for
    // them, and the late fonts may take their family from the standard fonts.
    ChooseFontMode();
    BuildFontCatalogue();
    for (int role = 0; role < 3; role++) InitStandardFont(role);
    OpenLateFonts();
    const bool canDraw = gFontMode == FontMode::kNone || gFonts[size_t(gStandardFonts.application)].xFont;

    int16_t size = 0, weight = 0;
    uint16_t style = 0;
    const int32_t application = gStandardFonts.application;
    TGetFontInfo(application, nullptr, &size, &style, &weight);
    uint8_t courier[256], helvetica[256];
    CToPStr("*-Courier", courier);
    CToPStr("*-Helvetica", helvetica);
    // These four keep their references until TXFinishFonts, so requests for them find an open
    // font.
    gExtraFonts[0] = TModifyFont(application, nullptr, 0, 0, kBoldWeight, kChangeWeight);
    gExtraFonts[1] = TModifyFont(application, nullptr, 0, kItalic, 0, kChangeStyle);
    gExtraFonts[2] = TNewFont(courier, std::max<int16_t>(11, size), 0, 0);
    gExtraFonts[3] = TNewFont(helvetica, 10, 0, 0);

    // Closes what starting up has left unused; the places remain free for later fonts.
    for (FontEntry& entry : gFonts)
        if (!entry.refCount && !entry.name.empty()) KillLazyFont(entry);
    return canDraw;
}

void TXFinishFonts() {
    TDisposeFontMapTable();
    for (int32_t& font : gExtraFonts) {
        if (TIsValidFont(font)) TDisposeFont(font);
        font = -1;
    }
    for (int role = 0; role < 3; role++) {
        // TDisposeFont would refuse to give up the last reference to a standard font, so the
        // counts are lowered directly.
        TRemoveFontRefs(gStandardFonts.*kStandardRoles[role], 1);
        TRemoveFontRefs(gBuiltInFonts[role], 1);
    }
    for (size_t i = 0; i < gFonts.size(); i++) {
        FontEntry& entry = gFonts[i];
        if (entry.name.empty()) continue;
        if (entry.refCount)
            DbgMsg(kDPrintf) << "TXFinishFonts: font " << i << " refcnt should be 0 but is (" << entry.refCount << ")";
        // KillLazyFont refuses an entry with references, so fonts that somebody still holds are
        // reported and then closed as well.
        entry.refCount = 0;
        KillLazyFont(entry);
    }
    gFonts.clear();
    gStandardFonts = {};
    gFontMode = FontMode::kNone;
    DisposeFontCatalogue();
}
