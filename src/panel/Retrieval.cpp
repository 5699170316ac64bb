/*
 * Shows the logged records of a VI on its panel, where the user can page through them, mark them
 * and have the marked ones deleted. A map keeps one Retrieval for a heap: StartRetrieval makes it,
 * ShowRecord fills the panel from a record, and DropRetrieval removes it and closes the log.
 * EndRetrieval asks about marked records before it leaves. The toolbar functions turn clicks and
 * keys into calls of these. Dialogs and the showing of a record may end the retrieval or the
 * panel, so pointers and VIs are checked again afterwards.
 */
#include "panel/Retrieval.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

#include "QXManager/Above.h"
#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "execsupp/Datalog.h"
#include "execsupp/ErrorClusters.h"
#include "execsys/Reservations.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "mgcore/PathRef.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/StringUtils.h"
#include "mgcore/Time.h"
#include "panel/Above.h"
#include "panel/KeyFocus.h"
#include "panel/PanelLog.h"
#include "panel/Toolbar.h"
#include "panel/VIDescription.h"
#include "panel/VIPrinting.h"
#include "panel/WindowAreas.h"
#include "panel/WindowState.h"
#include "qxrt/Errors.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/Windows.h"

namespace {

constexpr int32_t kTexts = 700;
// Each value is the index of a text within kTexts, so it has to agree with the stored texts.
enum Text : int32_t {
    kTitle = 1,
    kCannotShow = 2,
    kCannotOpen = 4,
    kHasNoRecords = 5,
    kAskDelete = 6,
    kIsOtherFile = 7,
    kOfRecords = 9,
    kAskDeleteFile = 10,
};
std::string TextFor(Text text, std::initializer_list<std::string_view> arguments = {}) {
    return FillText(GetAppIndString(kTexts, text), arguments);
}

// Owns its text box, so erasing the entry from the map disposes of it. A copy would dispose of the
// same box twice, hence no copying.
struct Retrieval {
    TextRecord* box = nullptr;
    std::vector<uint8_t> marks;  // not 0 for marked records; the log may have grown since
    // record counts from 0 and is -1 until ShowRecord has chosen one.
    int32_t count = 0, record = -1;
    LogTime time = {};
    // Set when typing has made the number in the box differ from the record shown. WriteNumber
    // clears it.
    bool isEdited = false;

    Retrieval() = default;
    ~Retrieval() {
        if (box) TDispose(box);
    }
    Retrieval(const Retrieval&) = delete;
    Retrieval& operator=(const Retrieval&) = delete;
    bool IsMarked() const { return record >= 0 && size_t(record) < marks.size() && marks[size_t(record)]; }
};
auto& All() {
    // Allocated and not freed, so no box is disposed of while the program exits. Entries keep
    // their address when others are added, so a pointer from Find holds until its own entry is
    // erased.
    static auto& all = *new std::unordered_map<const ObjectHeap*, Retrieval>;
    return all;
}
Retrieval* Find(const ObjectHeap* heap) {
    const auto found = All().find(heap);
    return found == All().end() ? nullptr : &found->second;
}
Retrieval* Find(const VirtualInstrument& vi) {
    return vi.GetFPHeap() ? Find(vi.GetFPHeap()) : nullptr;
}

// The buttons in the toolbar.
enum Button : int32_t { kNone = -1, kEnter, kLeave, kMark, kUp, kDown, kButtons };
// Top, left, bottom and right, counted from the corner of the band that PlaceIn adds. In a band
// whose left is 200, kLeave begins at 252. The two arrows share one column, one above the other.
constexpr Rect kPlaces[kButtons] = {
    {2, 5, 21, 25}, {2, 52, 21, 72}, {2, 73, 21, 93}, {2, 106, 11, 118}, {11, 106, 21, 118}};
constexpr Rect kBox = {5, 126, 20, 160};

Rect PlaceIn(const Rect& band, Rect place) {
    DOffsetRect(&place, band.left, band.top);
    return place;
}
Button ButtonAt(const Rect& band, const Retrieval& its, Point where) {
    for (int32_t i = 0; i < kButtons; i++) {
        const Rect place = PlaceIn(band, kPlaces[i]);
        // Enter can't be pressed until a number has been typed, just as DrawButton shows no check
        // mark until then.
        if (DPtInRect(PackPoint(where), &place)) return i == kEnter && !its.isEdited ? kNone : Button(i);
    }
    return kNone;
}

void WriteNumber(ObjectHeap* heap, Retrieval& its) {
    const HeapPortScope port(heap);
    const std::string text = std::to_string(std::max(its.record, 0));
    TSetText(its.box, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()));
    // Everything is selected, so the next digit typed replaces the old number.
    TSetSelection(its.box, 0, int32_t(text.size()));
    its.isEdited = false;
}
int32_t TypedNumber(const Retrieval& its) {
    const LStrHandle text = TGetText(its.box);
    const std::string number = LStrHandleToStdString(text);
    // An empty box gives 0, and 99999999999 gives 2147483647. ShowRecord then limits the number to
    // the records there are.
    return int32_t(std::clamp<long long>(atoll(number.c_str()), 0, INT32_MAX));
}
// The record from which the arrows go on: the number in the box, if somebody has typed one.
int32_t NumberToStepFrom(const Retrieval& its) {
    // An emptied box counts as not typed, and the arrows go on from the record shown.
    return its.isEdited && (*TGetText(its.box))->cnt ? TypedNumber(its) : its.record;
}

void SetRetrieving(VirtualInstrument& vi, bool on) {
    const uint64_t state = vi.GetInstrState();
    ChangeInstrState(vi, on ? state | viShowsLoggedData : state & ~viShowsLoggedData);
    UpdateCallersReservability(vi, on);  // a call would find the values of a record, and overwrite them
}
void RefreshWindow(ObjectHeap* heap) {
    SetVIWindowState(heap, kRefreshLook);
    if (const WindHandle window = HeapGetWindow(heap)) WInvalRect(window, nullptr);
}

// Counts the records again: the log may be another one now, or longer.
MgErr Recount(VirtualInstrument& vi, Retrieval& its) {
    const MgErr err = CountLogRecords(vi, &its.count);
    // Records that have been added start without a mark. After an error the old marks and their
    // number stay.
    if (!err) its.marks.resize(size_t(its.count));
    return err;
}

}  // namespace

bool IsRetrieving(const VirtualInstrument& vi) {
    return Find(vi);
}
int32_t RetrievedRecord(const VirtualInstrument& vi) {
    const Retrieval* const its = Find(vi);
    return its ? its->record : -1;
}
bool AnyRecordMarked(const VirtualInstrument& vi) {
    const Retrieval* const its = Find(vi);
    return its && std::any_of(its->marks.begin(), its->marks.end(), [](uint8_t mark) { return mark; });
}
void MarkRecord(VirtualInstrument& vi, bool isMarked) {
    Retrieval* const its = Find(vi);
    if (!its || its->record < 0) return;
    // marks may be shorter than record requires, since Recount leaves it alone when counting
    // fails.
    if (size_t(its->record) >= its->marks.size()) its->marks.resize(size_t(its->record) + 1);
    its->marks[size_t(its->record)] = isMarked;
    InvalidateToolbar(vi.GetFPHeap());
}

static void Leave(VirtualInstrument& vi);
// Shows the record nearest to the number asked for and writes its number into the box. An empty
// log changes nothing. After an error the user gets a message and the retrieval ends.
void ShowRecord(VirtualInstrument& vi, int32_t record) {
    Retrieval* its = Find(vi);
    if (!its) return;
    const ObjWatcher panel(HeapExtension(vi.GetFPHeap()));
    MgErr err = Recount(vi, *its);
    if (!err && !its->count) return;
    // With 12 records, 12 becomes 11 and -1 becomes 0, so callers can step past either end without
    // a check.
    its->record = std::clamp(record, 0, std::max(its->count - 1, 0));
    WriteNumber(vi.GetFPHeap(), *its);
    LogTime time = {};
    if (!err) err = ShowLogRecord(vi, its->record, &time);
    // Showing a record may have closed the panel or ended the retrieval, so the entry is looked up
    // again before it is written to.
    if (!panel || !(its = Find(vi))) return;
    its->time = time;
    InvalidateToolbar(vi.GetFPHeap());
    if (!err) return;
    // Tells after the dialog whether the VI can still be used, since other events may come while
    // it is open.
    const AskedVI asked(vi);
    ErrDialogStd(err, TextFor(kCannotShow, {NameForUsers(vi)}));
    if (asked) Leave(vi);
}

void StartRetrieval(VirtualInstrument& vi) {
    ObjectHeap* const heap = vi.GetFPHeap();
    if (!heap || !HeapGetWindow(heap) || Find(vi) || vi.Execution().IsRunning()) return;
    const ObjWatcher panel(HeapExtension(heap));
    FinishKeyFocusEdit(heap);
    // Finishing the edit may have closed the panel.
    if (!panel) return;
    int32_t count = 0;
    // Counted before an entry is made, so that a log without records, or one that can't be read,
    // leaves the panel as it was. The log is closed again in that case.
    const MgErr err = CountLogRecords(vi, &count);
    if (err || !count) {
        CloseLog(vi);
        const std::string name = NameForUsers(vi);
        const Text text = !err ? kHasNoRecords : err == kErrNotADatalog ? kIsOtherFile : kCannotOpen;
        return OneButtonAlertStd(TextFor(text, {name}), {}, TextFor(kTitle));
    }
    Retrieval& its = All()[heap];
    its.box = TNew(&kBox, kEditable | kAlignRight, nullptr, 0, gStandardFonts.application, 0, 0xFFFFFF);
    if (!its.box) {
        All().erase(heap);
        return;
    }
    SetRetrieving(vi, true);
    RefreshWindow(heap);
    Rect toolbar, band = {};
    GetStatePanelRect(heap, &toolbar, &band);
    const Rect place = PlaceIn(band, kBox);
    // The box was made at its place within the band, and moves to its real place now that the band
    // is known.
    TSetRect(its.box, &place);
    TActivate(its.box, false);
    ShowRecord(vi, 0);
}

void DropRetrieval(ObjectHeap* heap) {
    // Without an entry nothing more happens, so this may be called twice, as when Leave has run
    // and the window is then destroyed.
    if (!All().erase(heap)) return;
    VirtualInstrument* const vi = HeapGetVI(heap);
    if (!vi) return;
    CloseLog(*vi);
    SetRetrieving(*vi, false);
}
static void Leave(VirtualInstrument& vi) {
    ObjectHeap* const heap = vi.GetFPHeap();
    if (!heap) return;
    DropRetrieval(heap);
    if (HeapGetWindow(heap)) RefreshWindow(heap);
}

void PurgeMarkedRecords(VirtualInstrument& vi) {
    Retrieval* its = Find(vi);
    if (!its || !AnyRecordMarked(vi)) return;
    const int32_t shown = its->record;
    const AskedVI asked(vi);
    MgErr err = PurgeLog(vi, its->marks);
    if (!err) err = Recount(vi, *its);
    if (err) return ErrDialogStd(err, TextFor(kCannotOpen, {NameForUsers(vi)}));
    // The remaining records have moved up, so the old marks would point at others. With 10 records
    // and 2 and 5 deleted, 8 remain, and number 5 is the former 7.
    std::fill(its->marks.begin(), its->marks.end(), uint8_t{0});
    // ShowRecord limits the old number: if 9 was shown and 8 records remain, 7 shows now.
    if (its->count) return ShowRecord(vi, shown);
    // The log is empty now.
    AutoPath file;
    // The path is fetched before Leave closes the log, and is needed later for the question and
    // for the deletion.
    GetLogPath(vi, file.Var());
    Leave(vi);
    if (!TwoButtonAlertStd(TextFor(kAskDeleteFile, {PathRef(file).ToString()}), {}, {}, 0, {}) || !asked) return;
    int32_t count = 0;  // a run may have logged something meanwhile
    const bool isEmpty = !CountLogRecords(vi, &count) && !count;
    // Counting may have opened the log again, so it is closed before its file is removed.
    CloseLog(vi);
    if (!isEmpty) return;
    err = FRemove(file);
    // Once the file has gone, the VI must not keep its path.
    err ? ErrDialogStd(err, {}) : (void)SetLogPath(vi, nullptr);
}

void EndRetrieval(VirtualInstrument& vi) {
    if (!Find(vi)) return;
    const AskedVI asked(vi);
    // If the user declines, Leave drops the marks and the records stay in the log.
    if (AnyRecordMarked(vi) && TwoButtonAlertStd(TextFor(kAskDelete), {}, {}, 0, {}) && asked) PurgeMarkedRecords(vi);
    // The purge may have left already when the log became empty. DropRetrieval then finds no entry
    // and does nothing.
    if (asked) Leave(vi);
}

void ChangeLogFile(VirtualInstrument& vi) {
    AutoPath old;
    GetLogPath(vi, old.Var());
    const AskedVI asked(vi);
    const MgErr refused = ChooseLogFile(vi);
    if (refused && refused != kErrCancelled) ErrDialogStd(refused, {});
    // Without a retrieval the new file is chosen and nothing needs to be shown.
    Retrieval* const its = asked && !refused ? Find(vi) : nullptr;
    if (!its) return;
    // The marks were for records of the old file and must not delete those of the new one.
    std::fill(its->marks.begin(), its->marks.end(), uint8_t{0});
    const int32_t shown = its->record;
    if (const MgErr err = Recount(vi, *its)) {
        SetLogPath(vi, old);  // the old log stays in use
        ErrDialogStd(err, TextFor(kCannotOpen, {NameForUsers(vi)}));
    } else if (!its->count) {
        OneButtonAlertStd(TextFor(kHasNoRecords, {NameForUsers(vi)}), {}, TextFor(kTitle));
        if (asked) Leave(vi);
        return;
    }
    // Reached with the new log, or with the old one after an error. The number is limited to the
    // records of that log.
    if (asked) ShowRecord(vi, shown);
}

// The toolbar.

static void PaintTriangle(Point middle, bool isUp) {
    // Coordinates grow downwards, so a tip at -3 points up. With the middle at 6, the tip lies at
    // 3 and the base at 9.
    const int16_t tip = isUp ? -3 : 3;
    const Point corners[] = {{int16_t(middle.v + tip), middle.h},
                             {int16_t(middle.v - tip), int16_t(middle.h + 5)},
                             {int16_t(middle.v - tip), int16_t(middle.h - 5)},
                             {int16_t(middle.v + tip), middle.h}};
    DPaintPoly(corners, 3, 1);
}
static void DrawLines(Point middle, std::initializer_list<Point> corners) {
    std::vector<Point> points;
    // The corners are offsets from the middle, the vertical one first.
    for (const Point& p : corners) points.push_back({int16_t(middle.v + p.v), int16_t(middle.h + p.h)});
    DPolyLine(points.data(), int32_t(points.size()) - 1);
}
static void DrawButton(const Rect& place, Button button, const Retrieval& its) {
    constexpr uint32_t kDark = 0x202020, kRed = 0xC00000;
    const Point middle = {int16_t((place.top + place.bottom) / 2), int16_t((place.left + place.right) / 2)};
    DSelectNormPen(button == kMark && its.IsMarked() ? kRed : kDark, 0);
    switch (button) {
        case kEnter:  // a check mark
            if (its.isEdited) DrawLines(middle, {{0, -5}, {5, -1}, {-5, 6}});
            break;
        case kLeave:  // a door
            DrawLines(middle, {{-6, -5}, {-6, 3}, {6, 3}, {6, -5}, {-6, -5}});
            DrawLines(middle, {{0, -2}, {0, 8}, {-3, 5}});
            DrawLines(middle, {{0, 8}, {3, 5}});
            break;
        case kMark:  // a bin, crossed when the record will be deleted
            DrawLines(middle, {{-4, -5}, {6, -4}, {6, 4}, {-4, 5}});
            DrawLines(middle, {{-4, -7}, {-4, 7}});
            if (its.IsMarked()) DrawLines(middle, {{-7, -7}, {7, 7}});
            if (its.IsMarked()) DrawLines(middle, {{-7, 7}, {7, -7}});
            break;
        default:
            PaintTriangle(middle, button == kUp);
    }
}
bool DrawRetrievalBar(ObjectHeap* heap, const Rect& band) {
    const Retrieval* const its = Find(heap);
    if (!its) return false;
    for (int32_t i = 0; i < kButtons; i++) DrawButton(PlaceIn(band, kPlaces[i]), Button(i), *its);
    const Rect box = PlaceIn(band, kBox), frame = InsetRect(box, -1);
    DSelectNormPen(0x666666, 0);
    DFrameRect(&frame);
    // Placed anew at each drawing, because the band may have moved since the last one.
    TSetRect(its->box, &box);
    DDrawTextRecPlain(its->box);
    const ATime128 time = {0, UnwrapDate(its->time.seconds)};
    QXDateRec date = {};
    ATime128ToQXDateRec(&time, 0, &date);
    char when[64];
    snprintf(when, sizeof when, "%04d-%02d-%02d %02d:%02d:%02d.%03d", date.year, date.month, date.day, date.hour,
             date.minute, date.second, its->time.milliseconds);
    // Records count from 0, so the number given is that of the last one: 11 for a log of 12.
    const std::string text = TextFor(kOfRecords, {std::to_string(its->count - 1)}) + "    " + when;
    Rect place = {box.top, int16_t(box.right + 5), box.bottom, INT16_MAX};
    DDrawTextInRect(&place, kCenterVertically, reinterpret_cast<const uint8_t*>(text.data()), int32_t(text.size()),
                    gStandardFonts.application, uint64_t{kNoColor} << 32);
    return true;
}

// Steps through the records as long as the mouse is down.
static void StepWhileHeld(VirtualInstrument& vi, Button button) {
    constexpr uint32_t kPauseMs = 320;
    ObjectHeap* const heap = vi.GetFPHeap();
    const ObjWatcher panel(HeapExtension(heap));
    const int32_t step = button == kUp ? 1 : -1;
    WStartTrack(0);
    WEvent event;
    do {
        // A typed number is the start of the first step. ShowRecord then clears isEdited, and the
        // next steps go on from the record: after a typed 40 come 41 and 42.
        if (const Retrieval* const its = Find(vi)) ShowRecord(vi, NumberToStepFrom(*its) + step);
        // Paints at once, so each record can be seen while the mouse button is still down.
        if (panel && HeapGetWindow(heap)) WUpdate(HeapGetWindow(heap));
        // Cleared, so that a pause that ends without an event doesn't leave the last one to be
        // read again. Mouse moves begin a new pause and take no step.
        event = {};
        WGetTrackEvent(&event, kPauseMs);
        while (panel && event.what == weMouseMove) WGetTrackEvent(&event, kPauseMs);
    } while (panel && Find(heap) && event.what != weMouseUp && event.what != weAbortTrack);
    WEndTrack();
}
bool RetrievalMouseDown(ObjectHeap* heap, const Rect& band, const WEvent& event) {
    Retrieval* const its = Find(heap);
    if (!its) return false;
    VirtualInstrument& vi = *HeapGetVI(heap);
    const Rect box = PlaceIn(band, kBox);
    if (DPtInRect(PackPoint(event.input.where), &box)) {
        const ObjWatcher panel(HeapExtension(heap));
        FinishKeyFocusEdit(heap);  // the next keys are for the number box
        // Finishing the edit may have ended the retrieval, and its box with it.
        if (!panel || its != Find(heap)) return true;
        const HeapPortScope port(heap);
        TClick(its->box, event.input.where, event.input.modifiers);
        return true;
    }
    switch (const Button button = ButtonAt(band, *its, event.input.where)) {
        case kEnter:
            ShowRecord(vi, TypedNumber(*its));
            break;
        case kLeave:
            EndRetrieval(vi);
            break;
        case kMark:
            if (its->isEdited) {  // the record whose number stands there is meant: it shows before it is marked
                const int32_t typed = NumberToStepFrom(*its);
                ShowRecord(vi, typed);
                // A typed 40 in a log of 12 shows record 11. Nothing is marked then, since that
                // isn't the record that was meant.
                if (Find(heap) != its || its->record != typed) break;
            }
            MarkRecord(vi, !its->IsMarked());
            break;
        case kUp:
        case kDown:
            StepWhileHeld(vi, button);
            break;
        default:
            break;
    }
    // Clicks beside the buttons are used up as well while records show.
    return true;
}

static bool EditsNumber(uint16_t code, uint32_t character) {
    constexpr uint16_t kKeys[] = {vkClear, vkDelete, vkLeft, vkRight, vkHome, vkEnd};
    // Digits and backspace come as vkAscii; the other keys here delete or move within the number.
    // A minus sign or a letter is refused.
    return code == vkAscii ? (character >= '0' && character <= '9') || character == '\b'
                           : std::find(std::begin(kKeys), std::end(kKeys), code) != std::end(kKeys);
}
RecordKey RetrievalKey(ObjectHeap* heap, const WEvent& key) {
    Retrieval* const its = Find(heap);
    const uint16_t code = key.input.virtualKey;
    const uint32_t character = key.input.character;
    if (!its || !IsKey(key)) return RecordKey::kForPanel;
    const OHExtension* const extension = HeapExtension(heap);
    // Tab goes to the panel, so the user can leave the number box by key. So do the keys for a
    // control that has the focus; the root with the focus counts as none.
    if (character == '\t' || (extension->keyFocus && extension->keyFocus != extension->root))
        return RecordKey::kForPanel;
    VirtualInstrument& vi = *HeapGetVI(heap);
    if (code == kCaretBlinkEvent) {
        const HeapPortScope port(heap);
        TCaretBlink(its->box);
    } else if (code == vkReturn || code == vkEnter) {
        // Takes the box as it stands, so Return in an empty box shows record 0.
        ShowRecord(vi, TypedNumber(*its));
    } else if (code == vkUp || code == vkDown) {
        ShowRecord(vi, NumberToStepFrom(*its) + (code == vkUp ? 1 : -1));
    } else if (!EditsNumber(code, character)) {
        WBeep();
        return RecordKey::kRefused;
    } else {
        const HeapPortScope port(heap);
        TKey(its->box, code, character, key.input.modifiers, true);
        const std::string shown = std::to_string(std::max(its->record, 0));
        // Moving the caret, or typing the same number again, is no edit. With 7 shown, a typed 7
        // changes nothing, and a 2 after it makes 72 and brings the check mark.
        if (!its->isEdited && LStrHandleToStdString(TGetText(its->box)) != shown) {
            its->isEdited = true;
            InvalidateToolbar(heap);
        }
    }
    return RecordKey::kTaken;
}
