// The colours of the desktop's look, for controls that are drawn as the desktop draws its own.
#include <algorithm>
#include <iterator>

#include "QXManager/Colors.h"
#include "QXManager/SystemColors.h"
#include "mgcore/DebugStream.h"
#include "windows/Desktop.h"

namespace {

constexpr uint32_t kUnset = kNoColor + 2;
constexpr uint32_t kFace = 0xCCCCCC, kWhite = 0xFFFFFF, kLight = 0xE2E2E2, kGray = 0x7F7F7F;
constexpr uint32_t kMarked = 0x000080, kOnMarked = kWhite;  // used until the configuration is read

uint32_t gSystemColors[65] = {
    kNoColor, kUnset,   kUnset,   0,        0xEEEEEE,
    0x666666, 0,        kFace,    kMarked,  kOnMarked,  // 0
    kWhite,   kFace,    0,        0,        0,
    kFace,    kFace,    kWhite,   0,        kMarked,  // 10
    kWhite,   kFace,    kFace,    kFace,    kFace,
    0,        0,        0,        0,        kFace,  // 20
    kFace,    kLight,   kLight,   kWhite,   kGray,
    0,        0,        0,        0,        0,  // 30
    0,        0,        0,        0xFFFF80, 0,
    0,        kFace,    0,        kFace,    kFace,  // 40
    kLight,   0,        kFace,    0,        kFace,
    0,        0x0000FF, 0xCCFFFF, kWhite,   kGray,      // 50: entry 53 is like 3, and 54 like 15
    0,        0,        kWhite,   kMarked,  kOnMarked,  // 60
};

}  // namespace

void InitSystemColors(uint32_t first, uint32_t second) {
    for (int entry : {8, 19, 63}) gSystemColors[entry] = first;
    for (int entry : {9, 64}) gSystemColors[entry] = second;
}

void AdaptSystemColors() {
    int32_t metrics[] = {16, 16, 16, 16, 2};  // sizes of scroll bars and boxes; the engine has only one size for each
    NativeSystemUISettings(gSystemColors, metrics, 0);
}

int32_t DResolveColor(uint32_t* color) {
    if (!color) {
        DbgMsg(kDAbort) << "DResolveColor: no color";
        return 1;
    }
    if (*color < kNoColor) return 0;
    if (*color - kNoColor < std::size(gSystemColors)) {
        *color = gSystemColors[*color - kNoColor];
        return 0;
    }
    DbgMsg(kDWarnInternal) << "bad reserved field in color.  Color = " << DbgFmtNum("0x%08x", *color) << ".";
    *color &= 0xFFFFFF;
    return 1;
}
