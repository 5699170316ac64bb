#include "dialogs/FileModes.h"

#include <algorithm>
#include <iterator>

#include "mgcore/DebugStream.h"

static constexpr struct Mode {
    int32_t code;
    uint32_t flags;
} kModes[] = {{0x1020000, 0x4168},  {0x2020000, 0xC0EA},  {0x3020000, 0x406A},  {0x1040000, 0x4150},
              {0x2040000, 0x40D2},  {0x3040000, 0x4052},  {0x5020000, 0x44149}, {0x6020000, 0xC0CF},
              {0x7020000, 0x4404F}, {0x7060000, 0x4407F}, {0x5040000, 0x4170},  {0x6040000, 0x40D6},
              {0x7040000, 0x4076},  {0x1060000, 0x4178},  {0x2060000, 0xC0FA},  {0x3060000, 0x407A},
              {0x5060000, 0x44179}, {0x6060000, 0xC0FF},  {0x10000, 0x168},     {0x4010000, 0x40149},
              {0xB060000, 0x445A}};
static_assert(std::size(kModes) == kFileDialogModes);
static constexpr int32_t kDefault = 2;

int32_t FileDialogModeCode(int32_t index) {
    if (index >= 0 && index < kFileDialogModes) return kModes[index].code;
    DbgMsg(kDPrintf) << "no such way to choose a file: " << index;
    return kModes[kDefault].code;
}
int32_t FileDialogModeIndex(int32_t code) {
    const int32_t wanted = code & (code & 0x10000 ? 0x4010000 : 0xF070000);
    const auto* const found =
        std::find_if(std::begin(kModes), std::end(kModes), [wanted](const Mode& mode) { return mode.code == wanted; });
    if (found != std::end(kModes)) return int32_t(found - kModes);
    DbgMsg(kDPrintf) << "no such way to choose a file: " << code;
    return kDefault;
}
uint32_t FileDialogFlagsForCode(int32_t code) {
    return kModes[FileDialogModeIndex(code)].flags;
}
