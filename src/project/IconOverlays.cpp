/*
 * Draws an icon with overlays on top into one picture and keeps it for the next call with the same
 * arguments. The plain icon comes back when there is no user interface or the picture can't be
 * made.
 */
#include "project/IconOverlays.h"

#include "QXManager/ImagePort.h"
#include "QXManager/Images.h"
#include "QXManager/Port.h"
#include "project/ProjectUtils.h"
#include "windows/Windows.h"

int32_t ComposeOverlayIcon(int32_t icon, const std::vector<std::string>& overlays, bool isWide) {
    constexpr int16_t kSize = 16, kColumn = 8, kIndent = 4;
    constexpr ColorPair kBlackOnWhite = 0x00FFFFFF00000000;
    if (!icon || !WStartUserInterface()) return icon;
    std::map<std::string, int32_t>& made = GetProjectIcons();
    // Width, icon and overlays in their order form the key: icon 12, wide, with "a" and "b" gives
    // "/w12:a:b".
    std::string key = (isWide ? "/w" : "/n") + std::to_string(icon);
    for (const std::string& one : overlays) key += ":" + one;
    if (const auto found = made.find(key); found != made.end()) return found->second;

    const auto place = [](int16_t left) { return Rect{0, left, kSize, static_cast<int16_t>(left + kSize)}; };
    const Rect bounds = {0, 0, kSize, static_cast<int16_t>(isWide ? kSize + kColumn : kSize)};
    const WSetupScope anyWindow(CurDrawWindow());
    int32_t picture = 0;  // a recording, not a bitmap: the images stay transparent where they are
    if (ICreatePict(nullptr, &bounds, 0, nullptr, 0, &picture)) return icon;
    const ImagePort drawing(picture);
    const auto draw = [&](int32_t image, int16_t left) {
        const Rect at = place(left);
        IDraw(image, nullptr, &at, kBlackOnWhite, kBlackOnWhite);
    };
    // A wide picture has 24 columns: the icon covers 4 to 20, the overlays 0 to 16.
    draw(icon, isWide ? kIndent : 0);
    for (const std::string& one : overlays)
        if (const int32_t image = GetProviderIcon(one)) draw(image, 0);
    return made[key] = picture;
}
