/*
 * Lets the user edit a plot's fixed-point settings in a modal dialog. FixedPointFormatDialog fills
 * the controls and waits in DlgBoxLoop; meanwhile HandleEvent updates the shown minimum, maximum
 * and delta when the sign or a length changes, and ends the loop with a code that tells OK from
 * cancel. The controls hold the state, so they are read back after the loop but before DlgUnload,
 * and the plot is written only after OK.
 */
#include "graphs/DigitalFormatDialog.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>
#include <string>

#include "dialogs/Dialogs.h"
#include "mgcore/StringUtils.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

constexpr uint32_t kIsWanted = 1;
// HandleEvent uses 0 for an event that changes no item, so 0 must stay free.
enum Item : int32_t {
    kUnsigned = 1,
    kWordLength,
    kIntegerLength,
    kDigitsMode,
    kDigits,
    kOK,
    kCancel,
    kMinimum = 9,
    kMaximum,
    kDelta,
};
constexpr int32_t kLongestWord = 64, kMostDigits = 64;

int32_t NumberIn(ObjectHeap* dialog, int32_t item) {
    double value = 0;
    DlgGetCtrlVal(dialog, item, kNumberValue, &value);
    // Clamping comes before the cast because a double outside the range of int32_t has no defined
    // conversion. 40000 becomes 32767, 2.9 becomes 2, and NaN or an infinity becomes 0.
    return std::isfinite(value) ? int32_t(std::clamp(value, -32768.0, 32767.0)) : 0;
}
void ShowNumber(ObjectHeap* dialog, int32_t item, double value) {
    DlgSetCtrlVal(dialog, item, kNumberValue, &value);
}
bool IsUnsigned(ObjectHeap* dialog) {
    uint8_t on = 0;
    DlgGetCtrlVal(dialog, kUnsigned, kBooleanValue, &on);
    return on;
}
void ShowLimits(ObjectHeap* dialog) {
    const int32_t word = std::clamp(NumberIn(dialog, kWordLength), 1, kLongestWord);
    // A word length of 0 goes back into the control as 1, and 80 as 64, so that the limits belong
    // to the number the user sees.
    if (word != NumberIn(dialog, kWordLength)) ShowNumber(dialog, kWordLength, word);
    const FixedPointLimits limits = LimitsOfFixedPoint(!IsUnsigned(dialog), word, NumberIn(dialog, kIntegerLength));
    const auto show = [&](int32_t item, double value) {
        char text[32];  // to_chars writes a point, whatever the host's decimal sign is
        char* const end = std::to_chars(text, std::end(text), value, std::chars_format::general, 8).ptr;
        DlgSetCtrlValText(dialog, item, std::string(text, end));
    };
    show(kMinimum, limits.minimum);
    show(kMaximum, limits.maximum);
    show(kDelta, limits.delta);
}
int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void*) {
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    if (item == kUnsigned || item == kWordLength || item == kIntegerLength)
        ShowLimits(dialog);
    else if (item == kOK)
        DlgQuit(dialog, kIsWanted);
    else if (item == kCancel || event->what == weDlgCancel)
        DlgQuit(dialog, 0);
    return 0;
}

}  // namespace

FixedPointLimits LimitsOfFixedPoint(bool isSigned, int32_t wordLength, int32_t integerLength) {
    // A signed format gives one integer bit to the sign. Word length 16 and integer length 8 give
    // a delta of 2^-8 = 0.00390625; signed, the range is -128 to 127.99609375, and unsigned it is
    // 0 to 255.99609375.
    const double delta = std::ldexp(1.0, integerLength - wordLength);
    const double range = std::ldexp(1.0, integerLength - isSigned);
    return {isSigned ? -range : 0, range - delta, delta};
}

bool FixedPointFormatDialog(PlotData* plot) {
    constexpr int32_t kDigitsTexts = 9907;
    ObjectHeap* const dialog = LoadEngineDialog(9907, HandleEvent, nullptr);
    if (!dialog) return false;
    const PlotData before = *plot;
    DlgSetRingFromStringList(dialog, kDigitsMode, kDigitsTexts);
    const uint8_t isUnsigned = !before.fxpIsSigned;
    DlgSetCtrlVal(dialog, kUnsigned, kBooleanValue, &isUnsigned);
    ShowNumber(dialog, kWordLength, before.fxpWordLen);
    ShowNumber(dialog, kIntegerLength, before.fxpIntegerLen);
    ShowNumber(dialog, kDigits, before.fxpFracDigits);
    DlgSetCtrlVal(dialog, kDigitsMode, kRowValue, &before.fxpStyle);
    ShowLimits(dialog);
    SetReturnButton(dialog, kOK);
    const bool isWanted = DlgBoxLoop(dialog) == kIsWanted;
    // Starting from the old record keeps the fields that the dialog does not show.
    PlotData chosen = before;
    if (isWanted) {
        chosen.fxpIsSigned = !IsUnsigned(dialog);
        chosen.fxpWordLen = std::clamp(NumberIn(dialog, kWordLength), 1, kLongestWord);
        chosen.fxpIntegerLen = NumberIn(dialog, kIntegerLength);
        chosen.fxpFracDigits = std::clamp(NumberIn(dialog, kDigits), -1, kMostDigits);
        DlgGetCtrlVal(dialog, kDigitsMode, kRowValue, &chosen.fxpStyle);
        *plot = chosen;
    }
    DlgUnload(dialog);
    return isWanted;
}
