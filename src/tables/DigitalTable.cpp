#include "tables/DigitalTable.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "QXManager/NumberText.h"
#include "actions/ShortcutMenus.h"
#include "controls/TextBoxes.h"
#include "data/DigitalText.h"
#include "editor/DocMods.h"
#include "editor/osupport.h"
#include "heapobjs/Actions.h"
#include "heapobjs/PropCall.h"
#include "mgcore/NumToText.h"
#include "panel/DoitPaths.h"
#include "panel/HeapObjSaveTable.h"
#include "panel/PanelQueries.h"
#include "panel/PanelState.h"
#include "panel/PartProperties.h"
#include "panel/loaddata.h"
#include "tables/Grid.h"
#include "tables/TableControl.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDMeasureData.h"
#include "undo/Backups.h"
#include "windows/Input.h"

static HeapClassRegistration<DigitalTable> gClass(kDigitalTableClass, "Digital Table", kBaseTableClass, "DDO ");

static const SaveField kFields[] = {SavedByClass("minDataSel"), SavedByClass("maxDataSel"),
                                    SavedByClass("pivotDataSel")};
const HeapObjSaveTable& DigitalTable::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &BaseTable::Table());
    return table;
}
SaveLoadErr DigitalTable::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    if (tag.id == SaveTag("minDataSel")) return LoadCellIndex(load.reader, &minDataSel);
    if (tag.id == SaveTag("maxDataSel")) return LoadCellIndex(load.reader, &maxDataSel);
    if (tag.id == SaveTag("pivotDataSel")) return LoadCellIndex(load.reader, &pivotDataSel);
    return BaseTable::LoadObjectData(load, tag, field);
}
MgErr DigitalTable::EndLoadData(HeapLoad& load) {
    if (Grid* const grid = GetGrid()) {  // which the program's user needs here
        grid->gridFlags &= ~uint32_t{Grid::kNoEditor};
        if (Label* const editor = grid->Editor()) editor->objFlags |= kObjHidden;
    }
    return BaseTable::EndLoadData(load);
}
BasicObject* DigitalTable::Init(Point place, int16_t templateId) {
    constexpr uint32_t kOrange = 0xFFAF00;
    if (!DDO::Init(place, templateId) || UseType(MakeDigitalTableTD())) return nullptr;
    objFlags |= kShowsSelection | kShowsColumnHeaders | kShowsRowHeaders | kScrollsWhileSelecting;
    selectionColor = kOrange;
    maxDataSel = {kNoIndex, kNoIndex};
    return LayoutScrollBars() & kReplyFailed ? nullptr : this;
}

// The value: the times of the transitions, which may be missing, and a state for each of them and each line.

static struct {  // while a value is drawn that isn't the control's own, as in arrays
    const DigitalTable* table;
    const void* value;
} gDrawn;

namespace {
struct DigitalView {
    const uint32_t* times = nullptr;
    const uint8_t* states = nullptr;
    int32_t timeCount = 0, stateRows = 0, lines = 0;

    explicit DigitalView(const DigitalTable* table) {
        const void* const value = gDrawn.table == table ? gDrawn.value : ShownValueOf(table);
        if (!value || !ObjGetTDR(table).IsDigitalTable()) return;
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
    }
    // Of two arrays that differ in length, the shorter one goes on.
    int32_t Rows() const { return std::max(timeCount, stateRows); }
    uint32_t TimeOf(int32_t row) const {
        if (!timeCount) return uint32_t(row);
        return row < timeCount ? times[row] : times[timeCount - 1] + uint32_t(row - timeCount + 1);
    }
    const uint8_t* StatesOf(int32_t row) const {  // null: all of them are 0
        return row < stateRows ? states + int64_t{row} * lines : nullptr;
    }
};

struct DigitalChange {  // a copy, which then takes the place of the value
    explicit DigitalChange(const DigitalView& from)
        : rows(from.Rows()), lines(from.lines), hasTimes(from.timeCount), states(size_t(rows) * size_t(lines)) {
        for (int32_t row = 0; row < rows; row++) times.push_back(from.TimeOf(row));
        if (from.states) std::copy_n(from.states, size_t(from.stateRows) * size_t(lines), states.begin());
    }
    void AddRow(uint32_t time) {
        times.push_back(time);
        states.resize(size_t(++rows) * size_t(lines));
    }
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
    MgErr Store(const QXDataPtr& value) const {
        QXDataPtr first = value.Element(0), second = value.Element(1);
        if (const MgErr err = first.SetArraySize(hasTimes ? rows : 0)) return err;
        if (hasTimes && rows) std::memcpy(*first.GetHandle() + sizeof(int32_t), times.data(), times.size() * 4);
        if (const MgErr err = second.SetArraySize2D(lines ? rows : 0, lines)) return err;
        if (!states.empty()) std::memcpy(*second.GetHandle() + 2 * sizeof(int32_t), states.data(), states.size());
        return kErrNone;
    }
    int32_t rows, lines;
    bool hasTimes;
    std::vector<uint32_t> times;
    std::vector<uint8_t> states;
};
}  // namespace

// The first column has what the others leave.
static constexpr int32_t kLinesPerColumn[] = {1, 3, 4, 32};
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
    return rows ? view.Rows() : view.lines / each + (view.lines % each != 0);
}

std::string DigitalTable::CellText(CellIndex cell) const {
    constexpr int32_t kPerHeader = 4;
    const DigitalView view(this);
    if (cell.row >= view.Rows() || (cell.row < 0 && cell.col < 0)) return {};
    if (cell.col < 0) return std::to_string(view.TimeOf(cell.row));
    const int32_t columns = DataSize(false);
    if (cell.col >= columns) return {};
    if (cell.row < 0) {
        const bool isReversed = ShownFormat() == kBinary && tableFlags & kFirstLineIsRight;
        const int32_t number = isReversed ? cell.col : columns - 1 - cell.col;
        return ShownFormat() == kDecimal || !(number % kPerHeader) ? std::to_string(number) : std::string();
    }
    const Lines lines = LinesOf(cell.col, view.lines);
    const uint8_t* const states = view.StatesOf(cell.row);
    if (ShownFormat() == kBinary) return {DigitalStateLetter(states ? states[lines.first] : uint8_t{kState0})};
    const std::vector<uint8_t> none(size_t(lines.count), kState0);
    return DigitalGroupText(states ? states + lines.first : none.data(), lines.count, kCodes[ShownFormat()]);
}

// A letter stands for all lines of its cell. Lines that are compared stay so when a number is typed.
static bool TakeStates(const std::string& text, int32_t code, uint8_t* states, int32_t count) {
    uint32_t number = 0;
    const bool isNumber = TextToNum(text, kNumU32, &number, code, '.');
    if (isNumber && (count >= 32 || !(number >> count))) {
        for (int32_t i = count - 1; i >= 0; i--, number >>= 1) {
            const bool isCompared = states[i] == kStateL || states[i] == kStateH;
            states[i] = uint8_t((isCompared ? kStateL : kState0) + (number & 1));
        }
        return true;
    }
    for (uint8_t state = kState0; text.size() == 1 && state <= kStateV; state++)
        if (std::toupper(uint8_t(text[0])) == DigitalStateLetter(state)) return std::fill_n(states, count, state), true;
    return false;
}

uint32_t DigitalTable::StoreCellText(CellIndex cell, const std::string& text) {
    const DigitalView view(this);
    const int32_t rows = view.Rows(), columns = DataSize(false), each = kLinesPerColumn[ShownFormat()];
    if (text.empty() || cell.row < 0 || cell.col < kHeaderIndex || text == CellText(cell)) return 0;
    if (cell.row > rows || cell.col > columns) return kReplyFailed;
    constexpr int64_t kMostStates = 1 << 28;
    if ((int64_t{rows} + 1) * (int64_t{view.lines} + 2 * each) > kMostStates) return kReplyFailed;
    DigitalChange change(view);
    if (cell.row == rows) change.AddRow(rows ? view.TimeOf(rows) : 0);
    if (cell.col < 0) {
        uint32_t time = 0;
        if (!TextToNum(text, kNumU32, &time, kUnsignedCode, '.') ||
            (cell.row && time <= change.times[size_t(cell.row) - 1]) ||
            (cell.row + 1 < change.rows && time >= change.times[size_t(cell.row) + 1]))
            return kReplyFailed;
        change.times[size_t(cell.row)] = time;
        change.hasTimes = true;
    } else {
        const bool isRight = ShownFormat() != kBinary || !(tableFlags & kFirstLineIsRight);
        if (cell.col == columns) change.AddLines(isRight ? change.lines : 0, each);
        if (!cell.col && change.lines % each) change.AddLines(0, each - change.lines % each);
        const Lines lines = LinesOf(cell.col, change.lines);
        uint8_t* const states = change.states.data() + int64_t{cell.row} * change.lines + lines.first;
        if (!TakeStates(text, kCodes[ShownFormat()], states, lines.count)) return kReplyFailed;
    }
    const QXDataPtr value = {ObjGetTDR(this), owner ? owner->DataPtr(this, 0) : nullptr};
    if (!value.data || !value.type.IsDigitalTable() || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    const MgErr err = change.Store(value);
    oUpdate(this, 0);
    return err ? uint32_t{kReplyFailed} : uint32_t{kReplyValueChanged | kReplyRedrawn};
}

bool DigitalTable::CanEditCell(CellIndex cell) const {
    return cell.row >= 0 && PartIsOperable(this) && cell.row <= DataSize(true) && cell.col <= DataSize(false);
}
// Return goes on to the next row, Tab to the next cell.
bool DigitalTable::NextCell(uint16_t key, CellIndex* cell) const {
    const int32_t rows = DataSize(true), columns = std::max(DataSize(false), 1);
    if (key == vkReturn) {
        *cell = {std::min(cell->row + 1, rows), std::min(cell->col, 0)};
        return true;
    }
    if (key != vkFocusForward && key != vkFocusBackward) return false;
    const int64_t now = int64_t{cell->row} * columns + std::max(cell->col, 0);
    const int64_t next = std::clamp<int64_t>(now + (key == vkFocusForward ? 1 : -1), 0, int64_t{rows} * columns);
    *cell = {int32_t(next / columns), int32_t(next % columns)};
    return true;
}

// Looks.

// Every fourth digit has twice the room, where its number stands above it.
GridAxis DigitalTable::Axis(bool rows) const {
    constexpr int32_t kPerHeader = 4, kMostNumbered = 1 << 12;
    const int32_t columns = rows || ShownFormat() == kDecimal ? 0 : DataSize(false);
    if (!columns || columns > kMostNumbered) return BaseTable::Axis(rows);
    std::vector<CellLook> looks = Cells().looks.List();
    for (int32_t column = (columns - 1) % kPerHeader; column < columns; column += kPerHeader) {
        CellLook look = Cells().looks.At({kEveryIndex, column});
        look.attributes = kCellWidth;
        look.width *= 2;
        looks.push_back(look);
    }
    return {looks, false, HasHeader(true)};
}
// To the widest text that they can have.
void DigitalTable::FitColumns() {
    constexpr int32_t kMargin = 4;
    const std::string widest = ShownFormat() == kDecimal ? "00000000000" : "M";
    CellLook header = Cells().looks.At({kEveryIndex, kHeaderIndex}), all;
    const auto* const text = reinterpret_cast<const uint8_t*>(widest.data());
    all.cells = {kEveryIndex, kEveryIndex};
    all.attributes = header.attributes = kCellWidth;
    all.width = MeasureCellText(text, int32_t(widest.size()), header.font).h + kMargin;
    SetCellLook(all);
    SetCellLook(header);
}

BasicCell* DigitalTable::GetCellInfo(int32_t row, int32_t col) {
    static BasicCell& cell = *new BasicCell;
    static std::string text;
    FillPlainCell(cell, FromGrid({row, col}));
    text = CellText(FromGrid({row, col}));
    cell.text = reinterpret_cast<const uint8_t*>(text.data());
    cell.textLength = int32_t(text.size());
    return &cell;
}
void DigitalTable::Draw(void* data, int32_t mode) {
    const PanelStateScope drawn(gDrawn);
    if (data) gDrawn = {this, data};
    BaseTable::Draw(data, mode);
}
uint32_t DigitalTable::DisplayVal(const void*, const void* value, int32_t) {
    if (!value || !ObjIsShown(this)) return 0;
    oUpdate(this, 0);
    return kReplyRedrawn;
}
uint32_t DigitalTable::UseFormat(Format format) {
    constexpr uint32_t kLooksChanged = 0x80000100, kBits = 3u << 28;
    if (format == ShownFormat()) return 0;
    const bool fits = format != kDecimal && ShownFormat() != kDecimal;
    tableFlags = (tableFlags & ~kBits) | uint32_t(format) << 28;
    SetHeapDocMod(heap, kLooksChanged);
    if (!fits) FitColumns();
    SetFirstInView(false, 0);
    return kReplyLookChanged | kReplyRedrawn;
}

// What the user chooses, and programs.

uint32_t DigitalTable::InternalPopUp(ActionRecord& record) {
    constexpr int32_t kFormats[] = {1092, 1093, 1094, 1089}, kDataToClipboard = 1501;
    record.popUp.section++;
    if (BuildsShortcutMenu(record)) {
        AddShortcutSeparator(record);
        for (int32_t i = kBinary; i <= kDecimal; i++) AddShortcutItem(record, kFormats[i], true, i == ShownFormat());
        AddShortcutItem(record, kDataToClipboard);
        return 0;
    }
    const int32_t item = ChosenShortcutItem(record);
    if (item == kDataToClipboard) return CopyCellsAsText(*this) ? uint32_t{kReplyFailed} : 0;
    const auto* const format = std::find(std::begin(kFormats), std::end(kFormats), item);
    return format == std::end(kFormats) ? 0 : UseFormat(Format(format - kFormats));
}

uint32_t DigitalTable::Property(PropCall& call) {
    constexpr uint32_t kValue = 0x7494C000, kFormat = 0x7494C009, kControlValue = 0x06332012;
    const uint32_t id = call.Id();
    if (id == kValue || id == kValue + 1) {
        call.SetId(kControlValue + id - kValue);
        const uint32_t reply = DDO::Property(call);
        call.SetId(id);
        return reply;
    }
    if (id != kFormat) return BaseTable::Property(call);
    if (call.IsRead()) return call.Give(int32_t(ShownFormat()));
    if (StrictTypeDefBlocksWrite(this, call)) return call.Fail(kPropInStrictTypeDef);
    if (call.TakeInt32() < kBinary || call.TakeInt32() > kDecimal) return call.Fail(kPropBadValue);
    return UseFormat(Format(call.TakeInt32()));
}
uint32_t DigitalTable::Method(MethodCall& call) {
    constexpr uint32_t kToClipboard = 0x7494BC03;
    if (call.id != kToClipboard) return BaseTable::Method(call);
    const MgErr err = CopyCellsAsText(*this);
    return err ? call.Fail(err) : 0;
}
