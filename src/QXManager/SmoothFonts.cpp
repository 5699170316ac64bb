/*
 * Measures and draws text with the Xft library, which is looked up at run time; LoadSmoothFonts
 * must have answered true before the rest is used, since the calls go through gXft. A text is
 * turned into UTF-8, then ForPieces cuts it into runs that one face can draw and hands each to a
 * callback. FaceFor opens further fonts on the way, so even measuring can add faces to a font.
 * Width and drawing go by the same pieces and the same level faces, which keeps them in agreement.
 */
#include "QXManager/SmoothFonts.h"

#include <X11/Xft/Xft.h>  // must be first: it needs the macros that our wrapper removes
#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <set>

#include "QXManager/ColorPixels.h"
#include "QXManager/Pens.h"
#include "QXManager/support.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Strings.h"
#include "windows/Display.h"
#include "windows/X11.h"

namespace {

// clang-format off
#define XFT_FUNCTIONS(F) \
    F(FcPatternGetInteger) F(FcPatternFormat) F(FcFontSetDestroy) F(FcCharSetCreate) F(FcCharSetAddChar) \
    F(FcCharSetDestroy) F(FcUtf8ToUcs4) F(XftDrawCreate) F(XftDrawDestroy) F(XftDrawStringUtf8) F(XftDrawSetClip) \
    F(XftTextExtentsUtf8) F(XftFontOpen) F(XftFontOpenXlfd) F(XftFontClose) F(XftListFonts) F(XftCharExists) \
    F(XftColorAllocValue) F(XftColorFree)
// clang-format on
struct XftLibrary {
#define F(name) decltype(&::name) name;
    XFT_FUNCTIONS(F)
#undef F
};
// Null until LoadSmoothFonts has found every function.
const XftLibrary* gXft;

// A font with its versions for text that goes down and up, which are opened when such text is drawn.
struct Face {
    XftFont* level;
    // Index 1 is for kUpwards, 0 for the other turn. Null until Turned opens it.
    XftFont* turned[2];
};

}  // namespace

// OpenSmoothFont puts the main font in first, and the code relies on faces[0] being there. Faces
// are only added until the font is closed, so an index into them keeps its meaning.
struct SmoothFont {
    std::vector<Face> faces;     // the font itself, then others for characters that it lacks
    std::set<uint32_t> nowhere;  // characters that no font has
    int32_t size;
    bool italic;
    int32_t weight;
    bool hasLatin = true;  // all letters of ASCII; fonts for other scripts may lack them
};

namespace {

// The library allocates the formatted name with malloc, so it is released with free.
std::string FamilyOf(XftFont* font) {
    FcChar8* family = gXft->FcPatternFormat(font->pattern, reinterpret_cast<const FcChar8*>("%{family[0]}"));
    const std::string name = family ? reinterpret_cast<const char*>(family) : "";
    free(family);
    return name;
}

// Opens a font of this family. character: one that the font must have; 0: any font will do.
XftFont* Open(const std::string& family, const SmoothFont& like, TextTurn turn, uint32_t character) {
    const double up = turn == TextTurn::kUpwards ? 1 : -1;
    const bool isLevel = turn == TextTurn::kNone;
    // The baseline (1, 0) becomes (first, third) entry of the matrix. Upwards the matrix is {0,
    // -1, 1, 0}, which gives (0, 1), and font coordinates grow upwards; for the other turn the
    // signs change and it gives (0, -1).
    FcMatrix matrix = {isLevel ? 1.0 : 0, isLevel ? 0 : -up, isLevel ? 0 : up, isLevel ? 1.0 : 0};
    const std::unique_ptr<FcCharSet, void (*)(FcCharSet*)> wanted(gXft->FcCharSetCreate(), gXft->FcCharSetDestroy);
    if (character) gXft->FcCharSetAddChar(wanted.get(), character);
    // The list of properties ends at the first null name. Without a character, null stands in
    // place of FC_CHARSET, and the arguments after it are ignored. A weight of 1 or more asks for
    // 200, a negative one for 50 and zero for 100.
    return gXft->XftFontOpen(gDisplay, DefaultScreen(gDisplay), FC_FAMILY, FcTypeString, family.c_str(), FC_SIZE,
                             FcTypeDouble, double(like.size), FC_WEIGHT, FcTypeInteger,
                             like.weight >= 1 ? 200
                             : like.weight    ? 50
                                              : 100,
                             FC_SLANT, FcTypeInteger, like.italic ? 100 : 0, FC_DPI, FcTypeDouble,
                             double(gFontResolution.v), FC_MATRIX, FcTypeMatrix, &matrix,
                             character ? FC_CHARSET : nullptr, FcTypeCharSet, wanted.get(), nullptr);
}

// Answers the index of the first face that has the character, so the main font wins where it can.
// A character that none has gets face 0, which then draws its sign for missing ones.
size_t FaceFor(SmoothFont& font, uint32_t character) {
    for (size_t i = 0; i < font.faces.size(); i++)
        if (gXft->XftCharExists(gDisplay, font.faces[i].level, character)) return i;
    // Both limits stop the search for new fonts: a text with many rare characters would otherwise
    // open fonts or fill the set without end. Past either limit, unknown characters go to face 0.
    constexpr size_t kMostFaces = 30, kMostNowhere = 10000;
    if (font.faces.size() >= kMostFaces || font.nowhere.size() >= kMostNowhere || font.nowhere.contains(character))
        return 0;
    XftFont* const found = Open(FamilyOf(font.faces[0].level), font, TextTurn::kNone, character);
    // The library answers with the nearest font, even if that lacks the character too, so the
    // result needs this test.
    if (found && gXft->XftCharExists(gDisplay, found, character)) {
        // This may move all faces in memory, so a reference to a Face mustn't be held across a
        // call of FaceFor; pieces carry an index instead.
        font.faces.push_back({found, {}});
        return font.faces.size() - 1;
    }
    if (found) gXft->XftFontClose(gDisplay, found);
    font.nowhere.insert(character);
    return 0;
}

XftFont* Turned(SmoothFont& font, Face& face, TextTurn turn) {
    if (turn == TextTurn::kNone) return face.level;
    // A reference to the slot, so that a font opened below is kept for the next text. If opening
    // fails, the slot stays null and the level face is used.
    XftFont*& turned = face.turned[turn == TextTurn::kUpwards];
    if (!turned) turned = Open(FamilyOf(face.level), font, turn, 0);
    return turned ? turned : face.level;
}

// Answers the text in UTF-8, which the library draws. changed: room for the result in other locales.
const std::string& InUTF8(const std::string& text, std::string* changed) {
    // Plain ASCII is the same in UTF-8, so it needs no conversion. The answer then refers to the
    // caller's text, otherwise to *changed; both must outlive its use.
    if (IsLocaleUTF8() || std::none_of(text.begin(), text.end(), [](char c) { return c & 0x80; })) return text;
    std::wstring letters;
    SystemToWString(text, &letters);
    return *changed = WStringToUTF8(letters);
}

// The bytes point into the text that is being cut, without a final zero.
struct Piece {
    size_t face;
    const FcChar8* bytes;
    int length;
};
// Cuts a text into pieces of one face each, which are so short that X's 16 bits hold their widths.
template <class Take>
void ForPieces(SmoothFont& font, const std::string& text, Take take) {
    const int em = std::max(font.faces[0].level->ascent + font.faces[0].level->descent, 1);
    // A limit in bytes: a font 20 pixels high gets 8000 / 20 = 400, and a huge one still 4, the
    // longest character in UTF-8. The loop tests it before it adds a character, so the last one
    // may run a few bytes over.
    const size_t most = size_t(std::clamp(8000 / em, 4, 1000));
    const auto* bytes = reinterpret_cast<const FcChar8*>(text.data());
    for (size_t start = 0; start < text.size();) {
        size_t end = start, face = 0;
        while (end < text.size() && end - start < most) {
            size_t length = 1, own = 0;
            FcChar32 character = bytes[end];
            // For bytes that aren't UTF-8 the library answers zero or less; they then count as one
            // byte, so that the loop moves on.
            if (character & 0x80)
                length = size_t(std::max(gXft->FcUtf8ToUcs4(bytes + end, &character, int(text.size() - end)), 1));
            // ASCII stays with face 0 without a search when the main font has all its letters,
            // which keeps common text fast.
            if (bytes[end] & 0x80 || !font.hasLatin) own = FaceFor(font, character);
            // The first character of a piece sets its face and mustn't end it. Without the test of
            // start, a text beginning with a character of face 1 would give an empty piece, and
            // the outer loop would never advance.
            if (end > start && own != face) break;
            face = own;
            end += length;
        }
        // An empty text gives no piece at all, so the callback isn't called.
        take(Piece{face, bytes + start, int(end - start)}, end == text.size());
        start = end;
    }
}

XGlyphInfo Measure(XftFont* font, const Piece& piece) {
    XGlyphInfo extents;
    gXft->XftTextExtentsUtf8(gDisplay, font, piece.bytes, piece.length, &extents);
    return extents;
}

}  // namespace

// The library stays loaded, since it keeps what it knows of this machine's fonts.
bool LoadSmoothFonts() {
    static XftLibrary functions;
    if (gXft) return true;
    void* library = dlopen("libXft.so.2", RTLD_NOW);
    if (!library) return false;
    // dlsym also searches the libraries that this one brought along. That is how XRender's
    // function is found here, and those of fontconfig below.
    bool complete = dlsym(library, "XRenderQueryExtension") != nullptr;
#define F(name) complete &= (functions.name = reinterpret_cast<decltype(&::name)>(dlsym(library, #name))) != nullptr;
    XFT_FUNCTIONS(F)
#undef F
    if (!complete) {
        dlclose(library);
        return false;
    }
    // Set only now, so that a table with gaps is never used.
    gXft = &functions;
    return true;
}

SmoothFont* OpenSmoothFont(const std::string& name, int32_t size, bool italic, int32_t weight) {
    SmoothFont font = {{}, {}, size, italic, weight};
    XftFont* first = nullptr;
    // A name that starts with a hyphen is a full X font name, such as ListSmoothFonts makes. If
    // that opens nothing, it is tried as a family name below.
    if (name[0] == '-') first = gXft->XftFontOpenXlfd(gDisplay, DefaultScreen(gDisplay), name.c_str());
    // A leading wildcard for the foundry is dropped: "*-Sans" asks for the family "Sans".
    if (!first) first = Open(name.starts_with("*-") ? name.substr(2) : name, font, TextTurn::kNone, 0);
    if (!first) return nullptr;
    // Ends at the first letter that is missing. ForPieces then looks up ASCII characters one by
    // one as well.
    for (FcChar32 letter = '!'; letter <= '~' && font.hasLatin; letter++)
        font.hasLatin = gXft->XftCharExists(gDisplay, first, letter);
    font.faces.push_back({first, {}});
    return new SmoothFont(std::move(font));
}
void CloseSmoothFont(SmoothFont* font) {
    // Without a display there is nothing left to close the fonts on, but the memory is still
    // released.
    for (const Face& face : font->faces)
        for (XftFont* one : {face.level, face.turned[0], face.turned[1]})
            if (one && gDisplay) gXft->XftFontClose(gDisplay, one);
    delete font;
}
// Marks is how far an accented capital rises above the ascent, measured on the letter E with an
// acute accent, whose UTF-8 bytes are kText. If its ink begins 22 pixels above the baseline and
// the ascent is 20, the result is 2; a font without the letter gives 0.
void GetSmoothMetrics(const SmoothFont& font, int32_t* ascent, int32_t* descent, int32_t* marks) {
    constexpr FcChar32 kAcute = 0xC9;
    constexpr FcChar8 kText[] = {0xC3, 0x89};
    XftFont* const level = font.faces[0].level;
    *ascent = level->ascent;
    *descent = level->descent;
    *marks = gXft->XftCharExists(gDisplay, level, kAcute)
                 ? std::max(Measure(level, {0, kText, sizeof kText}).y - level->ascent, 0)
                 : 0;
}
std::string SmoothFontFamily(const SmoothFont& font) {
    return FamilyOf(font.faces[0].level);
}

int32_t SmoothTextWidth(SmoothFont& font, const std::string& text) {
    int64_t width = 0;
    std::string changed;
    ForPieces(font, InUTF8(text, &changed), [&](const Piece& piece, bool isLast) {
        const XGlyphInfo extents = Measure(font.faces[piece.face].level, piece);
        // Width less x is the right end of the ink, which may reach beyond the advance, as in
        // slanted fonts. With a width of 12, an x of -1 and an advance of 11, the last piece
        // counts 13. Earlier pieces count by their advance, since the next one starts there.
        width += isLast ? std::max<int32_t>(extents.width - extents.x, extents.xOff) : extents.xOff;
    });
    // The sum has 64 bits, so a very long text ends at the largest int32_t instead of wrapping
    // round.
    return int32_t(std::min<int64_t>(width, INT32_MAX));
}

void DrawSmoothText(SmoothFont& font, _XGC* gc, int32_t x, int32_t y, const std::string& text, TextTurn turn) {
    Visual* const visual = static_cast<Visual*>(DGetVisual());
    const Colormap colors = DefaultColormap(gDisplay, DefaultScreen(gDisplay));
    XftDraw* draw = gXft->XftDrawCreate(gDisplay, gPort.drawable, visual, colors);
    if (!draw) return;
    // The clip of a window image belongs to the port and is left alone, while DMapRegionToOS makes
    // a region that has to be destroyed here. Xft keeps its own copy of either.
    if (gPort.kind == kWindowImage) {
        if (gPort.windowClip) gXft->XftDrawSetClip(draw, gPort.windowClip);
    } else if (Region clip = gPort.clipRegion ? DMapRegionToOS(gPort.clipRegion) : nullptr) {
        gXft->XftDrawSetClip(draw, clip);
        DDestroyRgn(clip);
    }
    XGCValues values;
    XGetGCValues(gDisplay, gc, GCForeground, &values);
    // Smooth fonts need a display whose pixels are colours in themselves.
    const auto channel = [&](int shift) {
        // Stretches 8 bits to 16: 0x80 becomes 0x8080, and 0xFF the full 0xFFFF.
        return static_cast<unsigned short>((values.foreground >> shift & 0xFF) * 0x101);
    };
    const XRenderColor wanted = {channel(16), channel(8), channel(0), 0xFFFF};
    XftColor ink;
    if (gXft->XftColorAllocValue(gDisplay, visual, colors, &wanted, &ink)) {
        int64_t along = 0;
        std::string changed;
        ForPieces(font, InUTF8(text, &changed), [&](const Piece& piece, bool) {
            // This reference is taken after ForPieces has found the piece's face, and Turned adds
            // none, so it stays valid here.
            Face& face = font.faces[piece.face];
            // Measured level even for turned text: a turned font advances in yOff, and its xOff
            // would not move the next piece on.
            const XGlyphInfo extents = Measure(face.level, piece);
            Point32 at;
            if (StartOfPiece(x, y, along, extents.xOff, face.level->ascent + face.level->descent, turn, &at))
                gXft->XftDrawStringUtf8(draw, &ink, Turned(font, face, turn), at.h, at.v, piece.bytes, piece.length);
            // Grows for pieces that aren't drawn too, so that those after them keep their place.
            along += extents.xOff;
        });
        gXft->XftColorFree(gDisplay, visual, colors, &ink);
    }
    gXft->XftDrawDestroy(draw);
}

std::vector<std::string> ListSmoothFonts() {
    std::vector<std::string> found;
    FcFontSet* fonts =
        gXft->XftListFonts(gDisplay, DefaultScreen(gDisplay), nullptr, FC_FAMILY, FC_WEIGHT, FC_SLANT, nullptr);
    for (int i = 0; fonts && i < fonts->nfont; i++) {
        // These stay as they are when the pattern has no such number.
        int weight = 100, slant = 0;
        gXft->FcPatternGetInteger(fonts->fonts[i], FC_WEIGHT, 0, &weight);
        gXft->FcPatternGetInteger(fonts->fonts[i], FC_SLANT, 0, &slant);
        FcChar8* family = gXft->FcPatternFormat(fonts->fonts[i], reinterpret_cast<const FcChar8*>("%{family[0]}"));
        if (!family) continue;
        const char* word = "*";
        for (const auto& [value, name] : std::initializer_list<std::pair<int, const char*>>{{100, "medium"},
                                                                                            {75, "book"},
                                                                                            {80, "regular"},
                                                                                            {50, "light"},
                                                                                            {200, "bold"},
                                                                                            {210, "black"},
                                                                                            {180, "demibold"}})
            if (value == weight) word = name;
        // The family "Sans" with weight 200 and slant 100 becomes
        // "-*-Sans-bold-i-normal--*-0-*-*-*-*-*-*". A weight that isn't in the table leaves a
        // wildcard.
        found.push_back("-*-" + std::string(reinterpret_cast<char*>(family)) + "-" + word + "-" +
                        (slant == 100   ? "i"
                         : slant == 110 ? "o"
                                        : "r") +
                        "-normal--*-0-*-*-*-*-*-*");
        free(family);
    }
    if (fonts) gXft->FcFontSetDestroy(fonts);
    return found;
}
