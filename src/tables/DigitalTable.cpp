/*
 * Shows the states of digital lines over time as a table, with a row for each transition and one
 * or more lines in each column, and lets the user edit, cut and paste them. Reading goes through a
 * DigitalView, which points straight into the value's two arrays and evens out missing or shorter
 * ones. Each change to the cells is made in a DigitalChange, a copy that StoreChange backs up and
 * writes in one go, so a refused edit leaves the value alone. LinesOf translates columns to lines
 * for the current format, and the text, the editing and the selection all depend on it. A view
 * must not be used after a store, since the arrays may have moved.
 */
#include "tables/DigitalTable.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "QXManager/NumberText.h"
#include "QXManager/Pens.h"
#include "controls/ObjectImages.h"
#include "controls/TextBoxes.h"
#include "data/DigitalText.h"
#include "dialogs/ExportImageDialog.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "mgcore/NumToText.h"
#include "panelmenus/ShortcutMenus.h"
#include "qxrt/Errors.h"
#include "tables/Grid.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDMeasureData.h"
#include "undo/Backups.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<DigitalTable> gClass(kDigitalTableClass, "Digital Table", kBaseTableClass, "DDO ");

MgErr DigitalTable::EndLoadData(HeapLoad& load) {
    // The grid may be missing, and then there is no editor to prepare.
    if (Grid* const grid = GetGrid()) {  // the user of the program needs the editor here
        grid->gridFlags &= ~uint32_t{Grid::kNoEditor};
        if (Label* const editor = grid->Editor()) editor->objFlags |= kObjHidden;
    }
    constexpr uint32_t kSizedByFont = 0x08002063;
    const MgErr err = SelectingTable::EndLoadData(load);
    if (!err && load.version >= kSizedByFont) FitToFont();  // the font may be another one on this machine
    return err;
}
BasicObject* DigitalTable::Init(Point place, int16_t templateId) {
    constexpr uint32_t kOrange = 0xFFAF00;
    // A type that can't be used ends the creation before anything else is set.
    if (!DDO::Init(place, templateId) || UseType(MakeDigitalTableTD())) return nullptr;
    objFlags |= kShowsSelection | kShowsColumnHeaders | kShowsRowHeaders | kScrollsWhileSelecting;
    selectionColor = kOrange;
    // This is what the shortcut menu takes for no selection, so that it copies all cells.
    maxDataSel = {kNoIndex, kNoIndex};
    return LayoutScrollBars() & kReplyFailed ? nullptr : this;
}

// The value: the times of the transitions, which may be missing, and a state for each of them and each line.

static struct {  // set while a value is drawn that isn't the control's own, as in arrays
    const DigitalTable* table;
    const void* value;
} gDrawn;

namespace {
// Copies nothing: the pointers lead into the arrays, so a view holds only until these are resized.
// An empty view has no rows and no lines, which all the users of it accept.
struct DigitalView {
    const uint32_t* times = nullptr;
    const uint8_t* states = nullptr;
    int32_t timeCount = 0, stateRows = 0, lines = 0;

    // Takes the value being drawn only if it is being drawn for this very table; any other table
    // asks for its own shown value.
    explicit DigitalView(const DigitalTable* table)
        : DigitalView(
              {ObjGetTDR(table), const_cast<void*>(gDrawn.table == table ? gDrawn.value : ShownValueOf(table))}) {}
    // No data, or data of another type, gives an empty view instead of an error. The menu uses
    // that to empty the table.
    explicit DigitalView(const QXDataPtr& data) {
        const void* const value = data.data;
        if (!value || !data.type.IsDigitalTable()) return;
        // The value is two handles: a list of times behind its length, and a block of states
        // behind its row and line counts. Either handle may be null for an empty array.
        UHandle arrays[2];
        std::memcpy(arrays, value, sizeof arrays);
        const auto* const first = arrays[0] ? reinterpret_cast<const int32_t*>(*arrays[0]) : nullptr;
        const auto* const second = arrays[1] ? reinterpret_cast<const int32_t*>(*arrays[1]) : nullptr;
        if (first && first[0] > 0) {
            timeCount = first[0];
            times = reinterpret_cast<const uint32_t*>(first + 1);
        }
        if (second && second[0] > 0 && second[1] > 0) {
            stateRows = second[0];
            lines = second[1];
            states = reinterpret_cast<const uint8_t*>(second + 2);
        }
        if (timeCount && !lines) lines = 1;  // each time has at least one state
    }
    // When the arrays differ in length, the shorter one is continued.
    int32_t Rows() const { return std::max(timeCount, stateRows); }
    // Rows behind the last time count on by one: times 10 and 20 in a table of four rows give 10,
    // 20, 21, 22. Without times the row number serves. It also works for the row just behind the
    // last, which typing adds.
    uint32_t TimeOf(int32_t row) const {
        if (!timeCount) return uint32_t(row);
        return row < timeCount ? times[row] : times[timeCount - 1] + uint32_t(row - timeCount + 1);
    }
    // The product is taken in 64 bits, since rows times lines can exceed 32.
    const uint8_t* StatesOf(int32_t row) const {  // null: all states are 0
        return row < stateRows ? states + int64_t{row} * lines : nullptr;
    }
};

// Between calls, times has one entry per row, and states has rows * lines bytes, one row after the
// other. Each method keeps both in step with the counts.
struct DigitalChange {  // a copy of the value, which is changed and then stored
    explicit DigitalChange(const DigitalView& from)
        : rows(from.Rows()), lines(from.lines), hasTimes(from.timeCount), states(size_t(rows) * size_t(lines)) {
        // The times are filled in even when the value has none, as row numbers. hasTimes then
        // decides whether Store writes them, so a caller can turn numbers into real times by
        // setting it.
        for (int32_t row = 0; row < rows; row++) times.push_back(from.TimeOf(row));
        // Rows that only have a time get no states here and stay at 0.
        if (from.states) std::copy_n(from.states, size_t(from.stateRows) * size_t(lines), states.begin());
    }
    void AddRow(uint32_t time) {
        times.push_back(time);
        // The states lie row by row, so growing the vector appends a row of zeros and moves none
        // of the others.
        states.resize(size_t(++rows) * size_t(lines));
    }
    // New rows take the times of the rows that stood there. Those come later then, as far as they have to.
    void InsertRows(int32_t at, int32_t count) {
        states.insert(states.begin() + long{at} * lines, size_t(count) * size_t(lines), 0);
        // Behind the last row the count goes on from its time; in an empty table it begins at 0.
        const uint32_t first = at < rows ? times[size_t(at)] : rows ? times.back() + 1 : 0;
        times.insert(times.begin() + at, size_t(count), 0);
        rows += count;
        // Times 5, 6, 20 with two rows inserted at 1: the new ones get 6 and 7, the old 6 becomes
        // 8, and 20 stays because it is later than the 9 it would need.
        for (int32_t i = at; i < rows; i++) {
            const uint32_t earliest = first + uint32_t(i - at);
            // With ascending times, all rows behind the first one that is late enough are late
            // enough too.
            if (i >= at + count && times[size_t(i)] >= earliest) break;
            times[size_t(i)] = earliest;
        }
    }
    void RemoveRows(int32_t at, int32_t count) {
        // The offsets are counted in whole rows, so lines must still be the width that the states
        // have now.
        states.erase(states.begin() + long{at} * lines, states.begin() + long{at + count} * lines);
        times.erase(times.begin() + at, times.begin() + at + count);
        rows -= count;
    }
    void RemoveLines(int32_t at, int32_t count) {
        // Each row loses a piece from its middle, so the rows are copied into a new vector instead
        // of being erased one by one.
        std::vector<uint8_t> narrower;
        narrower.reserve(size_t(rows) * size_t(lines - count));
        for (int32_t row = 0; row < rows; row++) {
            const auto from = states.begin() + long{row} * lines;
            narrower.insert(narrower.end(), from, from + at);
            narrower.insert(narrower.end(), from + at + count, from + lines);
        }
        states = std::move(narrower);
        lines -= count;
    }
    // The new lines have state 0 and stand in front of line at; those from there on move up by
    // count. With at equal to lines they come last.
    void AddLines(int32_t at, int32_t count) {
        std::vector<uint8_t> wider(size_t(rows) * size_t(lines + count));
        for (int32_t row = 0; row < rows; row++) {
            const auto from = states.begin() + long{row} * lines, to = wider.begin() + long{row} * (lines + count);
            std::copy(from, from + at, to);
            std::copy(from + at, from + lines, to + at + count);
        }
        states = std::move(wider);
        lines += count;
    }
    MgErr Store(const QXDataPtr& value) {
        // Without rows or without lines nothing can be shown, so both arrays become empty
        // together. Whoever adds a row to a table without lines must add a line as well, or the
        // row is lost here.
        if (!rows || !lines) rows = lines = 0;
        QXDataPtr first = value.Element(0), second = value.Element(1);
        if (const MgErr err = first.SetArraySize(hasTimes ? rows : 0)) return err;
        // The handle is fetched after the resizing, which may move the block. The length stands in
        // front of the times and is skipped.
        if (hasTimes && rows) std::memcpy(*first.GetHandle() + sizeof(int32_t), times.data(), times.size() * 4);
        if (const MgErr err = second.SetArraySize2D(rows, lines)) return err;
        if (rows) std::memcpy(*second.GetHandle() + 2 * sizeof(int32_t), states.data(), states.size());
        return kErrNone;
    }
    // These come before states, whose initial size is calculated from them: members are
    // initialised in the order of their declaration.
    int32_t rows, lines;
    bool hasTimes;
    std::vector<uint32_t> times;
    std::vector<uint8_t> states;
};
}  // namespace

static uint32_t StoreChange(DigitalTable* table, DigitalChange&& change) {
    // A table without an owner has no place to write to, and the change is refused.
    const QXDataPtr value = {ObjGetTDR(table), table->owner ? table->owner->DataPtr(table, kDataWritten) : nullptr};
    // The backup has to come before the store, while the old value is still there. If it fails,
    // nothing is changed.
    if (!value.data || !value.type.IsDigitalTable() || BkUpDSObject(table->heap, table, 0)) return kReplyFailed;
    const MgErr err = change.Store(value);
    oUpdate(table, 0);
    return err ? uint32_t{kReplyFailed} : uint32_t{kReplyValueChanged | kReplyRedrawn};
}

// Lines in a column for each format. The first column has those that are left over.
static constexpr int32_t kLinesPerColumn[] = {1, 3, 4, 32};
// The number base for reading and writing the cells. Like the line counts above, it is indexed by
// Format, so the two must keep the same order.
static constexpr int32_t kCodes[] = {kBinaryCode, kOctalCode, kHexCode, kUnsignedCode};

DigitalTable::Lines DigitalTable::LinesOf(int32_t column, int32_t lineCount) const {
    const int32_t each = kLinesPerColumn[ShownFormat()];
    if (ShownFormat() == kBinary) return {tableFlags & kFirstLineIsRight ? lineCount - 1 - column : column, 1};
    const int32_t inFirst = lineCount % each ? lineCount % each : each;
    return column ? Lines{inFirst + (column - 1) * each, each} : Lines{0, std::min(inFirst, lineCount)};
}
int32_t DigitalTable::DataSize(bool rows) const {
    const DigitalView view(this);
    const int32_t each = kLinesPerColumn[ShownFormat()];
    // Rounds up, so that left-over lines get a column: ten lines in hexadecimal make 2 + 1
    // columns.
    return rows ? view.Rows() : view.lines / each + (view.lines % each != 0);
}

// Negative indices are headers: times stand in the column header's place at the left, column
// numbers above. The corner, and the row and column that typing would add, are empty.
std::string DigitalTable::CellText(CellIndex cell) const {
    constexpr int32_t kPerHeader = 4;
    const DigitalView view(this);
    if (cell.row >= view.Rows() || (cell.row < 0 && cell.col < 0)) return {};
    if (cell.col < 0) return std::to_string(view.TimeOf(cell.row));
    const int32_t columns = DataSize(false);
    if (cell.col >= columns) return {};
    if (cell.row < 0) {
        const bool isReversed = ShownFormat() == kBinary && tableFlags & kFirstLineIsRight;
        // Numbers normally count from the right, as the digits of a number do. Ten binary columns
        // show 8, 4 and 0 above the columns 1, 5 and 9.
        const int32_t number = isReversed ? cell.col : columns - 1 - cell.col;
        return ShownFormat() == kDecimal || !(number % kPerHeader) ? std::to_string(number) : std::string();
    }
    const Lines lines = LinesOf(cell.col, view.lines);
    const uint8_t* const states = view.StatesOf(cell.row);
    if (ShownFormat() == kBinary) return {DigitalStateLetter(states ? states[lines.first] : uint8_t{kState0})};
    // A row behind the stored states reads as zeros, so it needs a stand of them as long as the
    // cell's lines.
    const std::vector<uint8_t> none(size_t(lines.count), kState0);
    return DigitalGroupText(states ? states + lines.first : none.data(), lines.count, kCodes[ShownFormat()]);
}

// Reads the states of a cell's lines. A letter stands for all of them. Lines that are compared stay so when a number is
// typed, unless the cell is that of a single line: there 0 and 1 are states like the others.
static bool TakeStates(const std::string& text, int32_t code, uint8_t* states, int32_t count) {
    uint32_t number = 0;
    // In binary even 0 and 1 are looked up as letters below, which is why a compared line can
    // become a plain one there.
    const bool isNumber = code != kBinaryCode && TextToNum(text, kNumU32, &number, code, '.');
    // The number must fit into the lines: 9 is refused for three of them. A shift by 32 is
    // undefined for this type, so full cells are sorted out first.
    if (isNumber && (count >= 32 || !(number >> count))) {
        // The lowest bit belongs to the last line: 5 in four lines gives 0, 1, 0, 1.
        for (int32_t i = count - 1; i >= 0; i--, number >>= 1) {
            const bool isCompared = states[i] == kStateL || states[i] == kStateH;
            // Relies on the state for 1 following that for 0, and H following L.
            states[i] = uint8_t((isCompared ? kStateL : kState0) + (number & 1));
        }
        return true;
    }
    // Only a single character can be a state; it is compared in upper case, whatever the user
    // typed. When nothing matches, the states haven't been touched.
    for (uint8_t state = kState0; text.size() == 1 && state <= kStateV; state++)
        if (std::toupper(uint8_t(text[0])) == DigitalStateLetter(state)) return std::fill_n(states, count, state), true;
    return false;
}

// Answers 0 when there is nothing to do, a failure when the text is refused, and otherwise what
// StoreChange answers. The cell may lie one row or one column behind the data, which then grows.
uint32_t DigitalTable::StoreCellText(CellIndex cell, const std::string& text) {
    const DigitalView view(this);
    const int32_t rows = view.Rows(), columns = DataSize(false), each = kLinesPerColumn[ShownFormat()];
    // Text that is already shown isn't stored again, so leaving a cell unchanged makes no backup.
    if (text.empty() || cell.row < 0 || cell.col < kHeaderIndex || text == CellText(cell)) return 0;
    if (cell.row > rows || cell.col > columns) return kReplyFailed;
    constexpr int64_t kMostStates = 1 << 28;
    // Checks the size before anything is copied, with room for a new row and for lines added to
    // the columns. The 64 bits keep the product itself from overflowing.
    if ((int64_t{rows} + 1) * (int64_t{view.lines} + 2 * each) > kMostStates) return kReplyFailed;
    DigitalChange change(view);
    // The new row comes one after the last time, or at 0 in an empty table.
    if (cell.row == rows) change.AddRow(rows ? view.TimeOf(rows) : 0);
    if (cell.col < 0) {
        uint32_t time = 0;
        // A time must lie strictly between its neighbours: between 10 and 20, only 11 to 19 are
        // taken. The first and the last row have a neighbour on one side only.
        if (!TextToNum(text, kNumU32, &time, kUnsignedCode, '.') ||
            (cell.row && time <= change.times[size_t(cell.row) - 1]) ||
            (cell.row + 1 < change.rows && time >= change.times[size_t(cell.row) + 1]))
            return kReplyFailed;
        // A table with times but no lines would be emptied by Store.
        if (!change.lines) change.AddLines(0, 1);
        change.times[size_t(cell.row)] = time;
        // From now on all rows have stored times, also those that were only numbered.
        change.hasTimes = true;
    } else {
        const bool isRight = ShownFormat() != kBinary || !(tableFlags & kFirstLineIsRight);
        if (cell.col == columns) change.AddLines(isRight ? change.lines : 0, each);
        // Fills up the first column so that it takes any digit: ten lines in hexadecimal get two
        // more in front, and its two lines become four.
        if (!cell.col && change.lines % each) change.AddLines(0, each - change.lines % each);
        // Must be asked again with the new number of lines, since both the first line and the
        // row's offset depend on it.
        const Lines lines = LinesOf(cell.col, change.lines);
        uint8_t* const states = change.states.data() + int64_t{cell.row} * change.lines + lines.first;
        // Nothing has been stored yet, so a refused text also drops the added rows and lines.
        if (!TakeStates(text, kCodes[ShownFormat()], states, lines.count)) return kReplyFailed;
    }
    return StoreChange(this, std::move(change));
}

bool DigitalTable::CanEditCell(CellIndex cell) const {
    // Equal to the size is allowed: that is the row or column that typing adds.
    return cell.row >= 0 && PartIsOperable(this) && cell.row <= DataSize(true) && cell.col <= DataSize(false);
}
// Where a cell has one digit, the arrows go from cell to cell. Return goes to the beginning of the next row.
bool DigitalTable::NextCell(const InputEvent& key, CellIndex* cell) const {
    return Step(key.virtualKey, cell);
}
// Answers whether the key moves between cells. The cell may have been changed even when the answer
// is false, as for the left and right arrows in a time or a decimal number, so callers have to
// look at the answer first.
bool DigitalTable::Step(uint16_t key, CellIndex* cell) const {
    const int32_t rows = DataSize(true), columns = DataSize(false);
    const bool isDigit = cell->col >= 0 && ShownFormat() != kDecimal;
    switch (key) {
        case vkFocusForward:
        case vkFocusBackward:
            // The grid can show columns behind the one that typing adds, and these are passed
            // over. When the view begins behind it, the loop stops after one step instead of
            // looking for a column that isn't in view.
            do GoByTab(key == vkFocusBackward, cell);
            while (cell->col > columns && indexPosCol <= columns);  // nobody can type there
            cell->row = std::min(cell->row, rows);
            return true;
        // In the column of times it goes to the next time, since the smaller of -1 and 0 is kept.
        case vkReturn:
            *cell = {std::min(cell->row + 1, rows), std::min(cell->col, 0)};
            return true;
        case vkUp:
            cell->row = std::max(cell->row - 1, 0);
            return true;
        case vkDown:
            cell->row = std::min(cell->row + 1, rows);
            return true;
        case vkLeft:
            // The times can be reached only while their column is shown.
            cell->col = std::max(cell->col - 1, -int32_t{HasHeader(true)});
            return isDigit;
        case vkRight:
            cell->col = std::min(cell->col + 1, columns);
            return isDigit;
        case vkHome:
            cell->col = 0;
            return isDigit;
        case vkEnd:
            // The last column that is wholly in view, but not beyond the one that typing adds.
            cell->col = std::min(indexPosCol + CountWholeInView(false) - 1, columns);
            return isDigit;
        default:
            return false;
    }
}

static bool CanBeTyped(uint32_t character, bool isTime, DigitalTable::Format format) {
    constexpr std::string_view kDigits[] = {"01", "01234567", "0123456789ABCDEF", "0123456789"};
    // Comes before the conversion to char, which would cut a larger character down to some other
    // letter.
    if (character > 0x7F) return false;
    const char letter = char(std::toupper(int(character)));
    if (isTime) return letter >= '0' && letter <= '9';
    if (kDigits[format].find(letter) != std::string_view::npos) return true;
    // The letters of the states are accepted in each format, also where they aren't digits.
    for (uint8_t state = kState0; state <= kStateV; state++)
        if (letter == DigitalStateLetter(state)) return true;
    return false;
}
uint32_t DigitalTable::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    const InputEvent& key = record.event.input;
    const bool isKey = action == kEventAction && IsKey(record.event);
    const bool isTyped = isKey && at && at->part == kObjectItself && IsCellEdited() && key.virtualKey == vkAscii &&
                         !(key.modifiers & kCommandModifiers) && !IsReturnKey(record.event);
    // Everything but a plain character typed into an edited cell is left to the base class,
    // including commands and Return.
    if (!isTyped) return SelectingTable::Doit(at, action, record);
    CellIndex cell = EditedCell();
    const bool isDigit = cell.col >= 0 && ShownFormat() != kDecimal;
    // Ending an edit or storing can have consequences for the table itself, so it is checked
    // before it is used again.
    const ObjWatcher self(this);
    uint32_t reply = kReplyTrackOn;
    if (key.character == '\b') {
        // In a time or a decimal number, the key deletes a character; where a cell has one digit,
        // it goes back by a cell.
        if (!isDigit) return SelectingTable::Doit(at, action, record);
        reply |= EndCellEdit();
        if (self && Step(vkLeft, &cell)) reply |= EditCell(cell);
        return reply;
    }
    // The key counts as handled, so a wrong character neither gets into the cell nor goes
    // elsewhere.
    if (!CanBeTyped(key.character, cell.col < 0, ShownFormat())) return reply;
    if (!isDigit) return SelectingTable::Doit(at, action, record);
    GetGrid()->EndEdit();
    if (!ShowNewestValue(this)) return reply;  // the digit goes into what the program has written last
    reply |= StoreCellText(cell, std::string(1, char(std::toupper(int(key.character)))));
    // Asks for the size after the store. Typing into column 8 of eight binary columns makes nine,
    // so the next digit can go into column 9. The answer isn't needed, since these cells have one
    // digit.
    Step(vkRight, &cell);
    return reply | EditCell(cell);
}

// Selecting, cutting and pasting, always with whole lines.

CellIndex DigitalTable::CellToSelect(Point where, bool isDragged) const {
    const CellIndex cell = SelectingTable::CellToSelect(where, isDragged);
    // A selection stays within the data, unlike an edit, which may go one further. In an empty
    // table it is put at 0.
    return {std::min(cell.row, std::max(DataSize(true) - 1, 0)), std::min(cell.col, std::max(DataSize(false) - 1, 0))};
}
// A click in the empty room goes to the row or column that typing adds.
CellIndex DigitalTable::CellToEdit(CellIndex clicked) const {
    return {std::min(clicked.row, DataSize(true)), std::min(clicked.col, DataSize(false))};
}
DigitalTable::Lines DigitalTable::LinesOf(const Block& block, int32_t lineCount) const {
    if (!block.cols) return {0, 0};
    const Lines a = LinesOf(block.col, lineCount), b = LinesOf(block.col + block.cols - 1, lineCount);
    const int32_t first = std::min(a.first, b.first);
    return {first, std::max(a.first + a.count, b.first + b.count) - first};
}

// Cuts whole rows or whole lines, and nothing else.
uint32_t DigitalTable::CutSelected() {
    const DigitalView view(this);
    const Block block = Selected();
    const Lines lines = LinesOf(block, view.lines);
    if (!block.rows || !lines.count) return kReplyFailed;
    DigitalChange change(view);
    // Tested first, so that a selection of everything removes the rows and with them all.
    if (lines.count == view.lines) {
        // Without stored times, rows that move up would be numbered anew. After cutting rows 1 and
        // 2 of six, the others are stored with the times 0, 3, 4 and 5. When the end is cut, the
        // numbers stay right by themselves.
        change.hasTimes |= block.row + block.rows < view.Rows();  // rows that stay keep their numbers
        change.RemoveRows(block.row, block.rows);
    } else if (block.rows == view.Rows()) {
        change.RemoveLines(lines.first, lines.count);
    } else {
        return kReplyFailed;
    }
    SelectNothing();
    return StoreChange(this, std::move(change));
}
// Pastes over a selection with as many states. An empty table takes all that was copied, with its times.
uint32_t DigitalTable::PasteOverSelected(const QXDataPtr& pasted) {
    const DigitalView view(this), copied(pasted);
    const Block block = Selected();
    const bool isPlace = !block.rows || !block.cols;
    // Where no selection is shown, the pasted value replaces the whole one.
    if (isPlace && !(objFlags & kShowsSelection)) return TakeValue(pasted.type, pasted.data);
    const Lines lines = LinesOf(block, view.lines);
    if (!copied.Rows()) return kReplyFailed;
    if (!view.Rows()) return StoreChange(this, DigitalChange(copied));
    // Nothing is stretched or cut to fit. This also refuses a mere place in a table that has rows.
    if (copied.Rows() != block.rows || copied.lines != lines.count) return kReplyFailed;
    // Only states are pasted; the rows keep the times that they have.
    DigitalChange change(view);
    for (int32_t row = 0; row < block.rows; row++)
        if (const uint8_t* const states = copied.StatesOf(row))
            std::copy_n(states, copied.lines,
                        &change.states[size_t(block.row + row) * size_t(view.lines) + size_t(lines.first)]);
    return StoreChange(this, std::move(change));
}
MgErr DigitalTable::KeepSelected(const QXDataPtr& copy, std::string* text) const {
    const Block block = SelectedOrAll();
    *text = TextOfCells(block);
    // The copy holds the whole value and is cut down to the block, so the lines are counted there
    // and not in the table.
    DigitalChange part{DigitalView(copy)};
    const Lines lines = LinesOf(block, part.lines);
    // A block that begins further down would otherwise be numbered from 0.
    part.hasTimes |= block.row > 0;
    // What lies behind the block goes first, so that the block's own position still holds for the
    // second step. The lines are treated in the same way.
    part.RemoveRows(block.row + block.rows, part.rows - block.row - block.rows);
    part.RemoveRows(0, block.row);
    part.RemoveLines(lines.first + lines.count, part.lines - lines.first - lines.count);
    part.RemoveLines(0, lines.first);
    return part.Store(copy);
}

// Inserts or removes the selected rows, or the one under the menu. New rows come in front of them.
uint32_t DigitalTable::ChangeRows(bool inserts, int32_t row) {
    constexpr int32_t kMostRows = 1 << 24;
    const Block block = Selected();
    // A selection with a negative first row counts only if it stands for all rows; otherwise the
    // row under the menu is meant.
    const bool isOne = !block.rows || (minDataSel.row < 0 && minDataSel.row != kEveryIndex);
    const int32_t at = isOne ? row : block.row, count = isOne ? 1 : block.rows;
    DigitalChange change{DigitalView(this)};
    // Written as a difference, since the sum could overflow.
    if (inserts && change.rows > kMostRows - count) return kReplyFailed;
    inserts ? change.InsertRows(at, count) : change.RemoveRows(at, count);
    // The selection would reach behind the rows that are left.
    if (!inserts && change.rows <= maxDataSel.row) SelectNothing();
    // The new value isn't stored yet, so the limit comes from the change and not from DataSize.
    SetFirstInView(true, std::min(indexPosRow, change.rows));
    return StoreChange(this, std::move(change));
}
uint32_t DigitalTable::ChangeColumns(bool inserts, int32_t column) {
    constexpr int64_t kMostStates = 1 << 28;
    const Block selected = Selected();
    const bool isOne = !selected.cols || (minDataSel.col < 0 && minDataSel.col != kEveryIndex);
    // The row part is empty because only the columns are used to find the lines.
    const Block block = isOne ? Block{0, column, 0, 1} : selected;
    DigitalChange change{DigitalView(this)};
    const Lines lines = LinesOf(block, change.lines);
    // Whole columns are inserted, even when the first one, with fewer lines, is selected.
    const int32_t more = block.cols * kLinesPerColumn[ShownFormat()];
    const bool isReversed = ShownFormat() == kBinary && tableFlags & kFirstLineIsRight;
    if (inserts && int64_t{change.rows} * (int64_t{change.lines} + more) > kMostStates) return kReplyFailed;
    inserts ? change.AddLines(isReversed ? lines.first + lines.count : lines.first, more)
            : change.RemoveLines(lines.first, lines.count);
    const uint32_t reply = StoreChange(this, std::move(change));
    // Asks for the size after the store, so the selection stays if the store was refused.
    if (!inserts && DataSize(false) <= maxDataSel.col) SelectNothing();
    SetFirstInView(false, std::min(indexPosCol, DataSize(false)));
    return reply;
}

// Looks.

// Every fourth column has twice the width, since its number stands above it.
GridAxis DigitalTable::Axis(bool rows) const {
    constexpr int32_t kPerHeader = 4, kMostNumbered = 1 << 12;
    const int32_t columns = rows || ShownFormat() == kDecimal ? 0 : DataSize(false);
    // Beyond this many columns the usual widths do, which keeps the list of exceptions short.
    if (!columns || columns > kMostNumbered) return BaseTable::Axis(rows);
    // A copy, so the doubled widths are neither kept nor seen by those who ask for a look.
    std::vector<CellLook> looks = Cells().looks.List();
    // Begins with the leftmost column whose number from the right is a multiple of four: for ten
    // columns that is 9 % 4 = 1, then 5 and 9.
    for (int32_t column = (columns - 1) % kPerHeader; column < columns; column += kPerHeader) {
        // Doubles the width that the column has now, including one that was set for it alone.
        // Appended last, the entry wins over the older ones.
        CellLook look = Cells().looks.At({kEveryIndex, column});
        look.attributes = kCellWidth;
        look.width *= 2;
        looks.push_back(look);
    }
    return {looks, false, HasHeader(true)};
}
static constexpr int32_t kTextMargin = 4;  // includes the line

// The size of the largest text that a cell can have.
Point32 DigitalTable::LargestText() const {
    // The largest 32-bit number has ten digits, so this leaves one to spare.
    const std::string widest = ShownFormat() == kDecimal ? "00000000000" : "M";
    const auto* const text = reinterpret_cast<const uint8_t*>(widest.data());
    return MeasureCellText(text, int32_t(widest.size()), Cells().looks.At({kEveryIndex, kHeaderIndex}).font);
}
void DigitalTable::FitColumns() {
    // The header's look is read before the width of all cells changes and set again afterwards, as
    // the newer entry counts. So the column of times keeps its width.
    CellLook header = Cells().looks.At({kEveryIndex, kHeaderIndex}), all;
    all.cells = {kEveryIndex, kEveryIndex};
    all.attributes = header.attributes = kCellWidth;
    all.width = LargestText().h + kTextMargin;
    SetCellLook(all);
    SetCellLook(header);
}
void DigitalTable::FitToFont() {
    const Point32 size = LargestText();
    // This is the oldest entry of the list, and any later one wins over it.
    CellLook& usual = Cells().looks.Defaults();  // sizes that the user has set stay
    usual.width = size.h + kTextMargin;
    usual.height = size.v + kTextMargin;
}

namespace {
// A cell that draws its part of the frame around the selection. Cells side by side have to meet
// without gaps, so each draws only the edges that EdgesOf gives it.
struct DigitalCell final : BasicCell {
    enum Edges : uint32_t { kLeft = 1, kTop = 2, kRight = 4, kBottom = 8 };
    uint32_t edges = 0;  // where the selection ends at this cell
    uint32_t selectionColor = 0;
    bool isWide = false;  // the text has the left half of the cell

    void Draw() const override {
        BasicCell::Draw();
        if (!edges) return;
        // In a column of double width the frame ends with the text: from 100 to 120, the last
        // pixel is 109.
        const int32_t right = isWide ? bounds.left + RectWidth(&bounds) / 2 - 1 : bounds.right - 1;
        // Only the last column of the selection ends early; in the others the line runs through to
        // the next cell.
        const int32_t end = edges & kRight ? right : bounds.right - 1, bottom = bounds.bottom - 1;
        const PenScope pen;
        DSelectNormPen(selectionColor, 0);
        const auto line = [](int32_t top, int32_t left, int32_t toBottom, int32_t toRight) {
            DMoveTo(left, top);
            DLineTo(toRight, toBottom);
        };
        if (edges & kLeft) line(bounds.top, bounds.left, bottom, bounds.left);
        if (edges & kTop) line(bounds.top, bounds.left, bounds.top, end);
        // The right and the lower line are drawn one pixel further in than the last one of the
        // cell.
        if (edges & kRight) line(bounds.top, end - 1, bottom, end - 1);
        if (edges & kBottom) line(bottom - 1, bounds.left, bottom - 1, end);
    }
    Rect TextArea() const override {  // a digit may use the whole cell
        Rect area = ContentRect();
        area.top = bounds.top;
        area.right = bounds.right;
        return area;
    }
    Rect ContentRect() const override {
        Rect content = BasicCell::ContentRect();
        if (isWide && index.row) content.right = int16_t(content.left + RectWidth(&bounds) / 2);
        return content;
    }
};
}  // namespace

// Headers and cells outside the selection have no edges; a single selected cell has all four. An
// empty selection contains no cell, so it needs no test of its own.
uint32_t DigitalTable::EdgesOf(CellIndex cell) const {
    const Block block = Selected();
    const int32_t row = cell.row - block.row, col = cell.col - block.col;
    if (!(objFlags & kShowsSelection) || cell.row < 0 || cell.col < 0) return 0;
    if (row < 0 || row >= block.rows || col < 0 || col >= block.cols) return 0;
    uint32_t edges = 0;
    if (!col) edges |= DigitalCell::kLeft;
    if (!row) edges |= DigitalCell::kTop;
    if (col == block.cols - 1) edges |= DigitalCell::kRight;
    if (row == block.rows - 1) edges |= DigitalCell::kBottom;
    return edges;
}
BasicCell* DigitalTable::GetCellInfo(int32_t row, int32_t col) {
    constexpr int32_t kPerHeader = 4;
    // The cell and its text are used again for each call, so what is returned holds only until the
    // next one. The text must be static too, as the cell merely points to it.
    static DigitalCell& cell = *new DigitalCell;
    static std::string text;
    const CellIndex index = FromGrid({row, col});
    const int32_t columns = DataSize(false);
    FillPlainCell(cell, index);
    text = CellText(index);
    cell.text = reinterpret_cast<const uint8_t*>(text.data());
    cell.textLength = int32_t(text.size());
    cell.selectionColor = selectionColor;
    cell.edges = EdgesOf(index);
    // Has to pick the same columns as Axis, or digits would be drawn in half of a column of normal
    // width.
    cell.isWide = ShownFormat() != kDecimal && index.col >= 0 && index.col < columns &&
                  (columns - 1 - index.col) % kPerHeader == 0;
    return &cell;
}
void DigitalTable::Draw(void* data, int32_t mode) {
    const PanelStateScope drawn(gDrawn);
    // Cells are asked for while the base class draws, and GetCellInfo gets no data of its own.
    // This is how its views find the value that is to be drawn.
    if (data) gDrawn = {this, data};
    SelectingTable::Draw(data, mode);
}
uint32_t DigitalTable::UseFormat(Format format) {
    constexpr uint32_t kLooksChanged = 0x80000100, kBits = 3u << 28;
    if (format == ShownFormat()) return 0;
    const ObjWatcher self(this);
    const uint32_t stored = EndCellEdit();  // the cell will stand for other lines
    if (!self) return stored;
    // Between the formats with one digit in a cell, the widths that the user has set can stay.
    const bool fits = format != kDecimal && ShownFormat() != kDecimal;
    // The format is kept in bits 28 and 29: format 2 gives 0x20000000.
    tableFlags = (tableFlags & ~kBits) | uint32_t(format) << 28;
    SetHeapDocMod(heap, kLooksChanged);
    if (!fits) FitColumns();
    // The same column number now means other lines, so the old position has no meaning.
    SetFirstInView(false, 0);
    return stored | kReplyLookChanged | kReplyRedrawn;
}

// The shortcut menu, and properties for programs.

uint32_t DigitalTable::InternalPopUp(ActionRecord& record) {
    // In the order of Format, so that the position of an item here is its format, both for the
    // check mark and for the choice.
    constexpr int32_t kFormats[] = {1092, 1093, 1094, 1089};
    enum : int32_t {
        kEmptyTable = 171,
        kInsertRows = 378,
        kInsertColumns,
        kDeleteRows,
        kDeleteColumns,
        kImage = 1179,
        kDataToClipboard = 1501,
    };
    record.popUp.section++;
    const CellIndex at = CellAt(record.where);
    const int32_t rows = DataSize(true), columns = DataSize(false);
    const bool isRow = at.row >= 0 && at.row < rows, isColumn = at.col >= 0 && at.col < columns;
    // The method serves twice: to build the menu, and then to carry out the item that was chosen.
    if (BuildsShortcutMenu(record)) {
        AddShortcutSeparator(record);
        for (int32_t i = kBinary; i <= kDecimal; i++) AddShortcutItem(record, kFormats[i], true, i == ShownFormat());
        if (PartIsOperable(this)) {
            AddShortcutSeparator(record);
            AddShortcutItem(record, kEmptyTable, rows > 0);
            // Rows and columns can be inserted only in front of existing ones; an empty table
            // grows by typing.
            for (const int32_t item : {kInsertRows, kInsertColumns, kDeleteRows, kDeleteColumns})
                AddShortcutItem(record, item, item == kInsertRows || item == kDeleteRows ? isRow : isColumn);
        }
        for (const int32_t item : {kDataToClipboard, kImage}) AddShortcutItem(record, item);
        if (record.popUp.phase == kBuildMenuForRunning) return 0;
        AddShortcutSeparator(record);
        AddOptions(record, {165, 166, 569, 568, 160});
        return 0;
    }
    const int32_t item = ChosenShortcutItem(record);
    if (uint32_t reply; DoOption(item, &reply)) return reply;
    if (item == kDataToClipboard) {
        const bool isBlock = maxDataSel.row != kNoIndex || maxDataSel.col != kNoIndex;
        return (isBlock ? CopySelectedText() : CopyCellsAsText(*this)) ? uint32_t{kReplyFailed} : 0;
    }
    const auto* const format = std::find(std::begin(kFormats), std::end(kFormats), item);
    if (format != std::end(kFormats)) return UseFormat(Format(format - kFormats));
    if (item == kImage) return ShowExportImageDialog(this), 0;
    // Copying, exporting and changing the format are possible in a disabled table too; what
    // follows changes the value.
    if (!item || !PartIsOperable(this)) return 0;
    const ObjWatcher self(this);
    // Text still being edited belongs to a cell that may move or vanish, so it is stored before
    // the change.
    const uint32_t reply = EndCellEdit();
    if (!self) return reply;
    switch (item) {
        case kEmptyTable:
            SetFirstInView(true, 0);
            SetFirstInView(false, 0);
            // The view of no data has neither rows nor lines, and storing it empties both arrays.
            return reply | StoreChange(this, DigitalChange(DigitalView(QXDataPtr())));
        case kInsertRows:
        case kDeleteRows:
            return isRow ? reply | ChangeRows(item == kInsertRows, at.row) : reply;
        case kInsertColumns:
        case kDeleteColumns:
            return isColumn ? reply | ChangeColumns(item == kInsertColumns, at.col) : reply;
        default:
            return reply;
    }
}

static uint32_t Selection(DigitalTable* table, bool isSize, PropCall& call) {
    // The limits below come from the size of the data, so the newest value has to be there first.
    if (!ShowNewestValue(table)) return 0;
    const uint32_t reply = table->SelectionProperty(isSize, call);
    // Only too large indices are changed; negative ones stay. The pivot follows.
    if (!call.IsRead())  // stays within the data
        table->minDataSel =
            table->pivotDataSel = {std::min(table->minDataSel.row, std::max(table->DataSize(true) - 1, 0)),
                                   std::min(table->minDataSel.col, std::max(table->DataSize(false) - 1, 0))};
    return reply;
}
static uint32_t ShownFormatOf(DigitalTable* table, PropCall& call) {
    if (call.IsRead()) return call.Give(int32_t(table->ShownFormat()));
    const int32_t format = call.TakeInt32();
    // Checked before the cast, since the format is used as an index into the tables above.
    if (format < DigitalTable::kBinary || format > DigitalTable::kDecimal) return call.Fail(kErrBadValue);
    return table->UseFormat(DigitalTable::Format(format));
}

static constexpr PropRow kRows[] = {
    {0x7494C000, 0x7494C001, By<PropertyAs, kControlValue>, kPropAnyType, kPropStateFlags},
    {0x7494C009, By<ShownFormatOf>},
    {0x7494C00C, 0x7494C00D, By<Selection>, kPropAnyType, kPropStateFlags},
};
static constexpr MethodRow kMethods[] = {
    {0x7494BC01, 0x7494BC02, By<ExportMethod>},
    {0x7494BC03, By<CellsToClipboard>},
    {0x7494BC04, RefuseCall<kErrNoSpreadsheet>},
};
static const PropRows gProperties(kDigitalTableRefClass, kRows);
static const MethodRows gMethods(kDigitalTableRefClass, kMethods);
