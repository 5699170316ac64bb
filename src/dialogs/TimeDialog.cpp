/*
 * Runs a modal dialog whose fields stand for one point in time, and gives back what the user
 * chose. Show writes a time into the fields and reads it back at once through Take, so that
 * ShownTime holds both the exact time and the one that the fields can express. PickTimeDialog
 * compares its last reading with the latter to tell whether anything was changed. The ShownTime
 * lives on the stack of PickTimeDialog and reaches HandleEvent as the data of the dialog.
 */
#include "dialogs/TimeDialog.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <utility>

#include "QXManager/LocaleInfo.h"
#include "QXManager/TimeManager.h"
#include "controls/DataRanges.h"
#include "controls/Numeric.h"
#include "dialogs/Dialogs.h"
#include "mgcore/ATime128.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Errors.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

namespace {

constexpr uint32_t kIsWanted = 1;
enum Item : int32_t { kDay = 1, kMonth, kYear, kHour, kMinute, kSecond, kNow, kOK, kCancel };

// The time that was shown last, exactly and as the fields tell it. If the user leaves the fields as they are, the exact
// time is kept.
struct ShownTime {
    ATime128 time, asFields;
    bool utc;
};

// What is typed, and the steps of the Up and Down keys, stay within the range.
void Limit(ObjectHeap* dialog, int32_t item, double least, double most) {
    auto* const field = static_cast<StdNumeric*>(DialogItem(dialog, item));
    if (!field || field->MakeRange()) return;
    const std::pair<StdNumeric::RangeItem, double> range[] = {
        {StdNumeric::kMinimum, least}, {StdNumeric::kMaximum, most}, {StdNumeric::kIncrement, 1}};
    for (const auto& [which, value] : range)
        if (const QXDataPtr place = field->GetRangeItem(which); place.data) StoreNumber(place.type, value, place.data);
    field->dsw |= kRaisesToLeast | kLowersToMost;
}

MgErr Take(ObjectHeap* dialog, const ShownTime& shown, ATime128* time);
void Show(ObjectHeap* dialog, const ATime128& time, ShownTime* shown) {
    QXDateRec date;
    // If the conversion below fails, both times are still equal and the fields stay as they were.
    shown->time = shown->asFields = time;
    if (ATime128ToQXDateRec(&time, shown->utc, &date)) return;
    // The ring of months counts from 0 and the date from 1: March, month 3, is row 2.
    const auto set = [dialog](int32_t item, double value) { DlgSetCtrlVal(dialog, item, kNumberValue, &value); };
    set(kDay, date.day);
    set(kMonth, date.month - 1);
    set(kYear, date.year);
    set(kHour, date.hour);
    set(kMinute, date.minute);
    set(kSecond, date.second + date.fraction);
    Take(dialog, *shown, &shown->asFields);
}
// Fields that no date has are brought into their ranges: 31 February becomes the last day of that month.
MgErr Take(ObjectHeap* dialog, const ShownTime& shown, ATime128* time) {
    constexpr int32_t kFirstYear = 1600, kLastYear = 9999;
    // Cuts a value to its range. A NaN fails the comparison and so becomes the least value.
    const auto get = [dialog](int32_t item, int32_t least, int32_t most) {
        double value = 0;
        DlgGetCtrlVal(dialog, item, kNumberValue, &value);
        return value >= least ? std::min<double>(value, most) : least;
    };
    tm fields = {};
    ATime128ToBrokenDownTime(shown.time, &fields, shown.utc);  // its offset stays, for the hour that comes twice
    // 68 becomes 2068, 69 becomes 1969; 100 to 1599 are raised to 1600 below.
    int32_t year = int32_t(get(kYear, 0, kLastYear));
    if (year < 100) year += year < 69 ? 2000 : 1900;  // as in the text of the control
    year = std::max(year, kFirstYear);
    // Not limited to 59 here, because the fraction is taken from it, too: 59.25 gives 59 seconds
    // and a fraction of 0.25.
    const double second = get(kSecond, 0, INT32_MAX);
    fields.tm_mon = int32_t(get(kMonth, 0, 11));
    // Needs the final year and month: day 31 in February gives 29 for 2024, but 28 for 2023.
    fields.tm_mday = int32_t(get(kDay, 1, LastDayOfMonth(year, fields.tm_mon + 1)));
    fields.tm_year = year - 1900;
    fields.tm_hour = int32_t(get(kHour, 0, 23));
    fields.tm_min = int32_t(get(kMinute, 0, 59));
    fields.tm_sec = std::min(int32_t(second), 59);
    // The date typed may lie in another season than the time shown, so the conversion has to find
    // out about daylight saving time.
    fields.tm_isdst = -1;
    ATime128 fraction;
    Fixed128FromDouble(&fraction, second - std::floor(second));
    return BrokenDownTimeToATime128(fields, fraction.fraction, time, shown.utc);
}

int32_t HandleEvent(WEvent* event, ObjectHeap* dialog, void*) {
    const int32_t item = ItemHasChanged(*event) ? ItemEventOf(*event).item : 0;
    if (item == kNow) {
        ATime128 now;
        GetCurrentATime128(&now);
        // A thousandth of 2^64, rounded up, so that 123 of them lie just above 0.123 seconds and
        // not below it.
        constexpr uint64_t kMillisecond = UINT64_MAX / 1000 + 1;
        now.fraction -= now.fraction % kMillisecond;  // the field has no room for more digits
        if (auto* const shown = static_cast<ShownTime*>(DlgGetData(dialog))) Show(dialog, now, shown);
    } else if (item == kOK) {
        DlgQuit(dialog, kIsWanted);
    } else if (item == kCancel || event->what == weDlgCancel) {
        DlgQuit(dialog, 0);
    }
    return 0;
}

}  // namespace

MgErr PickTimeDialog(ATime128* time, bool utc) {
    ObjectHeap* const dialog = LoadEngineDialog(1810, HandleEvent, nullptr);
    if (!dialog) return kErrNoMemory;
    for (const std::string& month : GetLocaleInfo().months)
        DlgInsertRingItem(dialog, kMonth, AsPStr(month), nullptr, INT_MAX, false);
    Limit(dialog, kDay, 1, 31);
    // Begins at 0 so that years of two digits can be typed; Take makes full years of them.
    Limit(dialog, kYear, 0, 9999);
    Limit(dialog, kHour, 0, 23);
    Limit(dialog, kMinute, 0, 59);
    Limit(dialog, kSecond, 0, 59.999);
    SetReturnButton(dialog, kOK);
    ShownTime shown = {{}, {}, utc};
    Show(dialog, *time, &shown);
    DlgSetData(dialog, &shown);
    DlgSetKbdFocus(dialog, kDay, 0, INT_MAX);
    ATime128 chosen;
    // Take reads the fields, so it has to run before the dialog is unloaded.
    const MgErr err = DlgBoxLoop(dialog) != kIsWanted ? kErrCancelled : Take(dialog, shown, &chosen);
    // After Cancel or an error the caller's time stays untouched.
    if (!err) *time = Fixed128Compare(chosen, shown.asFields) ? chosen : shown.time;
    DlgUnload(dialog);
    return err;
}
