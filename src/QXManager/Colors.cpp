// Colour values, their arithmetic, and the palette of the application.
//
// The large palette is a cube of 6 levels for each channel and 5 grays between the cube's own, the small one a cube of
// 5 levels and 4 grays. On a monochrome display there are black, 0, and white, 1.
#include "QXManager/Colors.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"

DisplayColors gDisplayColors;
UHandle gAppPalette;
MenuColorTables gMenuColors4, gMenuColors8;

namespace {

constexpr uint32_t kWhite = 0xFFFFFF;

// Takes the low 24 bits apart and ignores the top byte, so a system colour has to go through
// Resolved first; otherwise its index would be read as a dark blue.
struct Channels {
    int32_t r, g, b;
    explicit Channels(uint32_t color) : r(color >> 16 & 0xFF), g(color >> 8 & 0xFF), b(color & 0xFF) {}
};
constexpr uint32_t Color(int32_t r, int32_t g, int32_t b) {
    return uint32_t(r) << 16 | uint32_t(g) << 8 | uint32_t(b);
}
uint32_t Resolved(uint32_t color) {
    DResolveColor(&color);
    return color;
}

struct Cube {
    int32_t levels;
    int32_t band;   // how many values of a channel share a level; the first one has only half of them
    int32_t first;  // the last value of level 0
    int32_t reach;  // how far from the diagonal of grays a colour may lie and still be nearest to an extra gray

    int32_t Size() const { return levels * levels * levels; }
    // Adding the band keeps the dividend from going below zero. In the large cube 25 gives 50 / 51
    // = 0, 26 gives level 1, and 255 gives 280 / 51 = 5.
    int32_t Level(int32_t channel) const { return (channel + band - first - 1) / band; }
    int32_t Index(Channels c) const { return (Level(c.r) * levels + Level(c.g)) * levels + Level(c.b); }
    int32_t WithGrays(Channels c) const;
    uint32_t ColorOf(int32_t index) const;
};
// With their grays these make 216 + 5 = 221 and 125 + 4 = 129 indexes, the sizes that
// GetPaletteSize answers.
constexpr Cube kLargeCube = {6, 51, 25, 37}, kSmallCube = {5, 64, 31, 46};

// Answers the index of the nearest colour, the extra grays included. The extra gray d lies between the cube's grays d
// and d + 1, in the corner where eight cells of the cube meet, and takes from each of them what is near enough.
int32_t Cube::WithGrays(Channels c) const {
    const int32_t index = Index(c);
    // One step on all three channels adds 43 to the index in the large cube. The eight cells
    // around gray d are therefore d * 43 plus a sum of some, all or none of red, green and blue,
    // and cell tells which one it is. Other remainders lie away from the grays.
    const int32_t red = levels * levels, green = levels, blue = 1, diagonal = red + green + blue;
    const int32_t d = index / diagonal, cell = index % diagonal;
    const int32_t corner = first + d * band;
    // The extra gray d has the value of the corner on each channel, so r, g and b are the signed
    // distances from it.
    const int32_t r = c.r - corner, g = c.g - corner, b = c.b - corner;
    bool near = false;
    if (cell == 0) {
        // 0x7F7F7F has index 86, so d is 2, the corner is 127 and the sum is 0: the answer is 218.
        // This cell also touches the gray before it: 0x808080 has index 129 and d 3, and its sum
        // of -150 plus 153 is 3, within reach of gray 2, so it becomes 218 too.
        if (d < levels - 1 && r + g + b >= -reach) return Size() + d;
        if (d > 0 && r + g + b + 3 * band <= reach) return Size() + d - 1;
    } else if (cell == blue) {
        // In each of these cells the signs of r, g and b are known, so the expression is the whole
        // distance |r| + |g| + |b| or its negative, compared with reach. 0x7F7F80 lies 1 away from
        // gray 2 and takes it.
        near = r + g - b >= -reach;
    } else if (cell == green) {
        near = r + b - g >= -reach;
    } else if (cell == green + blue) {
        near = r - g - b >= -reach;
    } else if (cell == red) {
        near = r - g - b <= reach;
    } else if (cell == red + blue) {
        near = r + b - g <= reach;
    } else if (cell == red + green) {
        near = r + g - b <= reach;
    }
    return near ? Size() + d : index;
}

// The colour that an index stands for while no palette is set.
uint32_t Cube::ColorOf(int32_t index) const {
    if (index >= Size() + levels - 1) return 0;
    if (index >= Size()) {
        const int32_t gray = first + (index - Size()) * band;
        return Color(gray, gray, gray);
    }
    // The top level of the small cube would be 4 * 64 = 256.
    const auto value = [this](int32_t level) { return std::min(level * band, 255); };
    return Color(value(index / (levels * levels)), value(index / levels % levels), value(index % levels));
}

bool HasLargePalette(int32_t depth) {
    return depth != 4 && gDisplayColors.largePalette;
}

// An entry of a table that start-up has loaded; 0 outside it.
template <class T>
T Entry(UHandle table, int64_t index) {
    T value = 0;
    // The whole entry must lie inside the table, and 64 bits keep the product from overflowing.
    if (table && index >= 0 && (index + 1) * int64_t{sizeof value} <= static_cast<int64_t>(DSGetHandleSize(table)))
        memcpy(&value, *table + index * int64_t{sizeof value}, sizeof value);
    return value;
}
const MenuColorTables& MenuColors(int32_t depth) {
    return depth == 4 ? gMenuColors4 : gMenuColors8;
}

// A t outside 0 to 1 goes beyond the two values and is cut off at 0 or 255. Fractions are dropped:
// halfway from 100 to 255 is 177.
int32_t Blended(int32_t a, int32_t b, double t) {
    const double value = a * (1 - t) + b * t;
    return value > 0 ? static_cast<int32_t>(std::min(value, 255.0)) : 0;  // also 0 when the value is no number
}

int32_t Distance(uint32_t a, uint32_t b) {
    const Channels x(a), y(b);
    return (x.r - y.r) * (x.r - y.r) + (x.g - y.g) * (x.g - y.g) + (x.b - y.b) * (x.b - y.b);
}

// The colours of the menu until start-up has loaded others, which are also those of stored icons. With 8 bits: the
// large cube from white down, without its black, then ten levels each of red, green, blue and gray, and black.
constexpr uint32_t kStandardColors4[] = {
    0xFFFFFF, 0xFFFF00, 0xFF6600, 0xDD0000, 0xFF0099, 0x330099, 0x0000CC, 0x0099FF,
    0x00AA00, 0x006600, 0x663300, 0x996633, 0xBBBBBB, 0x888888, 0x444444, 0x000000,
};
constexpr uint8_t kRampLevels[] = {0xEE, 0xDD, 0xBB, 0xAA, 0x88, 0x77, 0x55, 0x44, 0x22, 0x11};
constexpr int32_t kRamps = 215, kStandardBlack = 255;
constexpr uint8_t kStandardGrays[] = {253, 252, 250, 247, 245};  // the menu indexes nearest to the extra grays

uint32_t StandardColor(int32_t menuIndex, int32_t depth) {
    if (depth == 4) return kStandardColors4[menuIndex & 15];
    if (menuIndex < 0 || menuIndex >= kStandardBlack) return 0;
    // Index 0 is white, 1 is 0xFFFFCC and 214 is 0x000033; black would come next, but has the
    // index 255.
    if (menuIndex < kRamps)
        return Color(255 - menuIndex / 36 * 51, 255 - menuIndex / 6 % 6 * 51, 255 - menuIndex % 6 * 51);
    const int32_t ramp = (menuIndex - kRamps) / 10, level = kRampLevels[(menuIndex - kRamps) % 10];
    return ramp == 3 ? Color(level, level, level) : uint32_t(level) << (16 - 8 * ramp);
}
uint32_t StandardMenuIndex(uint32_t color, int32_t depth) {
    color = Resolved(color);
    if (depth != 4) {
        // Only the cube, black and the five grays are answered here, so 0xEE0000 from the red ramp
        // becomes 35, which is full red.
        const int32_t index = kLargeCube.WithGrays(Channels(color));
        if (index >= kLargeCube.Size()) return kStandardGrays[index - kLargeCube.Size()];
        return static_cast<uint32_t>(index ? kRamps - index : kStandardBlack);
    }
    const auto* nearest =
        std::min_element(std::begin(kStandardColors4), std::end(kStandardColors4),
                         [=](uint32_t a, uint32_t b) { return Distance(a, color) < Distance(b, color); });
    return static_cast<uint32_t>(nearest - kStandardColors4);
}

float HLSValue(float m1, float m2, float hue) {
    if (hue > 360) hue -= 360;
    if (hue < 0) hue += 360;
    if (hue < 60) return m1 + (m2 - m1) * hue / 60;
    if (hue < 180) return m2;
    if (hue < 240) return m1 + (m2 - m1) * (240 - hue) / 60;
    return m1;
}

}  // namespace

uint32_t DColorToPenColor(uint32_t color, uint8_t* valid) {
    // For a plain colour this wraps to a huge number, which matches none of the system indexes
    // below.
    const uint32_t system = color - kNoColor;
    const bool known = color < kNoColor || (system < 65 && system != 1 && system != 2);
    // System colour 0x3E is passed on but reported as not valid; the indexes 1 and 2 and those
    // from 65 on become 0.
    if (valid) *valid = known && system != 0x3E;
    return known ? color : 0;
}

int32_t GetPaletteSize(int32_t depth) {
    if (depth < 4 || gDisplayColors.mono) return 2;
    if (!HasLargePalette(depth)) return 129;
    if (depth == 8 || depth == 15 || depth == 16 || depth == 24 || depth == 32) return 221;
    DbgMsg(kDWarn) << "Depth is " << depth << " !!!";
    DbgMsg(kDWarn) << "weird depth in GetPaletteSize";
    return 0;
}

uint32_t DColorToIndex(uint32_t color, int32_t depth, uint32_t* found) {
    color = Resolved(color);
    int32_t index;
    if (gDisplayColors.mono) {
        // Just pure white is white; any other colour, however light, is black.
        index = color == kWhite;
    } else {
        const Cube& cube = HasLargePalette(depth) ? kLargeCube : kSmallCube;
        // Below 8 bits the extra grays aren't used. Black and white can skip the test, as they lie
        // too far from any gray.
        const bool inCube = depth < 8 || color == kWhite || color == 0;
        index = inCube ? cube.Index(Channels(color)) : cube.WithGrays(Channels(color));
    }
    if (found) *found = DIndexToColor(index, depth) & 0xFFFFFF;
    return static_cast<uint32_t>(index);
}

uint32_t DIndexToColor(int32_t index, int32_t depth) {
    if (depth < 4 || gDisplayColors.mono) return index ? kWhite : 0;
    const bool large = HasLargePalette(depth);
    if (large && depth < 8) {
        DbgMsg(kDWarn) << "Weird depth (" << depth << ") in DIndexToColor";
        return 0;
    }
    if (index < 0) return 0;
    if (!gAppPalette) return (large ? kLargeCube : kSmallCube).ColorOf(index);
    // The first word is skipped and each index has two, the small palette's colour before the
    // large one's: index 215 of the large palette is word 432.
    return Entry<uint32_t>(gAppPalette, 1 + int64_t{index} * 2 + large);
}

uint32_t MIndexToDColor(int32_t menuIndex, int32_t depth) {
    if (depth < 4) return menuIndex ? 0 : kWhite;
    const UHandle colors = MenuColors(depth).colors;
    return colors ? Entry<uint32_t>(colors, menuIndex) : StandardColor(menuIndex, depth);
}
uint32_t DColorToMIndex(uint32_t color, int32_t depth) {
    if (depth >= 4) {
        const UHandle indexes = MenuColors(depth).menuIndexes;
        return indexes ? Entry<uint8_t>(indexes, DColorToIndex(color, depth, nullptr))
                       : StandardMenuIndex(color, depth);
    }
    const Channels c(Resolved(color));
    // Brightness with the weights 3/8, 1/2 and 1/8, from 0 to 252. Gray 0x7F sums to 124 and is
    // dark, 0x80 sums to 128 and is light.
    return c.r / 4 + c.r / 8 + c.g / 2 + c.b / 8 < 127;
}
uint32_t DMIndexToIndex(int32_t menuIndex, int32_t depth) {
    if (depth != 4 && depth != 8) return menuIndex != 0;
    const UHandle table = MenuColors(depth).paletteIndexes;
    return table ? Entry<uint8_t>(table, menuIndex) : DColorToIndex(MIndexToDColor(menuIndex, depth), depth, nullptr);
}

int32_t DAllocAppColor() {
    return 0;
}
void DStartColorAlloc() {}
int32_t DEndColorAlloc() {
    return 0;
}

void DCalcHiliteColor(uint32_t color, uint32_t* highlight, uint32_t* shadow) {
    if (!highlight || !shadow) {
        DbgMsg(kDWarn) << "bad parameter";
        return;
    }
    if (color == kNoColor) {
        *highlight = *shadow = kNoColor;
        return;
    }
    // Goes halfway to 256 and to 0: 0x804020 gives 0xC0A090 and 0x402010. Even 255 stays in range,
    // as 511 / 2 is 255.
    const Channels c(Resolved(color));
    *highlight = Color((c.r + 256) / 2, (c.g + 256) / 2, (c.b + 256) / 2);
    *shadow = Color(c.r / 2, c.g / 2, c.b / 2);
}

void DGetHilites(uint32_t color, uint32_t* highlight, uint32_t* shadow, double highlightFraction,
                 double shadowFraction) {
    uint32_t light = kNoColor, dark = kNoColor;
    if (color == kNoColor) {
    } else if (gDisplayColors.depth <= 3) {
        light = dark = 0;
    } else if (gDisplayColors.depth == 4) {
        light = 0xE4E4E4;
        dark = 0x666666;
    } else {
        DBlendColor(color, kWhite, &light, highlightFraction);
        DBlendColor(color, 0, &dark, shadowFraction);
    }
    if (highlight) *highlight = light;
    if (shadow) *shadow = dark;
}

void DBlendColor(uint32_t a, uint32_t b, uint32_t* out, double t) {
    if (!out) {
        DbgMsg(kDWarn) << "bad parameter";
        return;
    }
    // Only a can make the result no colour. A t of 0 gives a, and 1 gives b.
    if (a == kNoColor) {
        *out = kNoColor;
        return;
    }
    const Channels from(Resolved(a)), to(Resolved(b));
    *out = Color(Blended(from.r, to.r, t), Blended(from.g, to.g, t), Blended(from.b, to.b, t));
}

uint32_t DMostDistinctColor(uint32_t a, uint32_t b, uint32_t reference) {
    a = Resolved(a);
    b = Resolved(b);
    reference = Resolved(reference);
    // A missing colour leaves the choice to the other one, and two missing ones leave the
    // reference. With equal distances b wins.
    if (a == kNoColor) return b == kNoColor ? reference : b;
    if (b == kNoColor) return a;
    return Distance(a, reference) > Distance(b, reference) ? a : b;
}

void rgb2hls(uint32_t color, float* h, float* l, float* s) {
    if (!h || !l || !s) {
        DbgMsg(kDWarn) << "bad parameter";
        return;
    }
    const Channels c(color);
    const float r = c.r / 255.0f, g = c.g / 255.0f, b = c.b / 255.0f;
    const float most = std::max({r, g, b}), least = std::min({r, g, b}), range = most - least;
    *l = (most + least) / 2;
    // A gray has no hue, which -1 stands for, and its range would divide by zero below.
    if (range == 0) {
        *s = 0;
        *h = -1;
        return;
    }
    *s = *l <= 0.5f ? range / (most + least) : range / (2 - most - least);
    // Red is asked first, so yellow gives (1 - 0) / 1 = 1 and thus 60 degrees. Magenta gives -1,
    // which becomes 300.
    const float sixth = r == most ? (g - b) / range : g == most ? 2 + (b - r) / range : 4 + (r - g) / range;
    *h = sixth < 0 ? sixth * 60 + 360 : sixth * 60;
}

uint32_t hls2rgb(uint32_t* out, float h, float l, float s) {
    // m2 is the strongest channel and m1 the weakest. A hue of 300 with l 0.5 and s 1 makes them 1
    // and 0, and the result 0xFF00FF.
    const float m2 = l <= 0.5f ? l * (1 + s) : l + s - l * s, m1 = 2 * l - m2;
    const auto channel = [&](float hue) {
        // Without saturation the hue isn't used, so the -1 from rgb2hls does no harm. Adding 0.5
        // rounds to the nearest value.
        const float value = (s == 0 ? l : HLSValue(m1, m2, hue)) * 255 + 0.5f;
        return value > 0 ? static_cast<int32_t>(std::min(value, 255.0f)) : 0;
    };
    const uint32_t color = Color(channel(h + 120), channel(h), channel(h - 120));
    if (out) *out = color;
    return color;
}
