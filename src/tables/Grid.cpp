#include "tables/Grid.h"

#include <algorithm>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Templates.h"
#include "panel/ObjectTips.h"
#include "tables/BaseTable.h"

static HeapClassRegistration<Grid> gClass(kGridClass, "Grid Part", kGrouperClass, "DDO ");

static const SaveField kFields[] = {
    Saved<&Grid::numFrozenRows>("numFrozenRows", kSaveInt32),
    Saved<&Grid::numFrozenCols>("numFrozenCols", kSaveInt32),
    Saved<&Grid::label>("label", kSaveOwnObject),
    Saved<&Grid::labelPosRow>("labelPosRow", kSaveInt32),
    Saved<&Grid::labelPosCol>("labelPosCol", kSaveInt32),
    Saved<&Grid::gridFlags>("gridFlags", kSaveInt32),
};
const HeapObjSaveTable& Grid::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &Grouper::Table());
    return table;
}

// Null for kinds of tables without functions of their own, which are plain controls.
static BaseTable* TableOf(const Grid* grid) {
    return dynamic_cast<BaseTable*>(grid->owner);
}

// Life.

MgErr Grid::EndLoadData(HeapLoad& load) {
    if (label == this || IsOwnerOf(label, this)) label = nullptr;  // an object can't contain itself
    if (label) label->owner = this;
    if (Label* const editor = Editor()) editor->objFlags |= kObjHidden;  // no cell is being edited yet
    return Grouper::EndLoadData(load);
}
BasicObject* Grid::Init(Point place, int16_t templateId) {
    if (!Grouper::Init(place, templateId)) return nullptr;
    ObjTemplate resource(FourCC("Grid"), templateId);
    if (!resource) return nullptr;
    numFrozenRows = resource.Data().ReadInt16();
    numFrozenCols = resource.Data().ReadInt16();
    const int32_t labelId = resource.Data().ReadInt32();
    label = NewObject(heap, 0, kLabelClass);
    if (!label || !label->Init(place, int16_t(labelId))) {
        label = nullptr;
        return nullptr;
    }
    label->owner = this;
    label->objFlags |= kObjHidden;
    return this;
}
MgErr Grid::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    if (ObjGetScratch(this)) return kErrNone;
    const MgErr err = Grouper::CopyToHeap(to, offset, flags);
    auto* const copy = static_cast<Grid*>(ObjGetScratch(this));
    if (!copy) return err;
    copy->label = nullptr;
    if (err || !label) return err;
    if (const MgErr failed = label->CopyToHeap(to, offset, flags)) return failed;
    copy->label = ObjGetScratch(label);
    if (!copy->label) return kErrNoMemory;
    copy->label->owner = copy;
    return kErrNone;
}
void Grid::RedirectToScratch() {
    label = oGetScratch(label);
    Grouper::RedirectToScratch();
}
uint32_t Grid::TraverseOwn(ObjTraversal& walk) {
    const uint32_t reply = TraverseParts(walk);
    if (reply & kReplyEndsWalk || !label || walk.options & ObjTraversal::kSkipNamedParts) return reply;
    return reply | oTraverse(label, walk);
}
uint32_t Grid::Traverse(ObjTraversal& walk) {
    return TraverseWith(walk, static_cast<uint32_t (Part::*)(ObjTraversal&)>(&Grid::TraverseOwn));
}

// What is typed into a cell that is out of sight shows nowhere.
void Grid::CalcCoordSystemClipRect(BasicObject* child, Rect* clip) {
    Grouper::CalcCoordSystemClipRect(child, clip);
    const Rect cells = CellArea();
    if (child && child == label) DSectRect(clip, &cells, clip);
}

uint32_t Grid::OffsetBy(Point offset) {
    const uint32_t reply = Grouper::OffsetBy(offset);
    return reply || !label ? reply : label->OffsetBy(offset);
}
uint32_t Grid::Size(const Rect* r, int32_t changedPart) {
    objFlags |= kObjMoved;
    return partsList ? ResizeDDOParts(this, r, changedPart) : Part::Size(r, changedPart);
}

// Where the cells are.

Rect Grid::CellArea() const {
    const Part* const area = FindPart(this, kContentPart);
    return area ? area->bounds : Rect{};
}

const GridRegion* GridRegions::Data() const {
    const auto found = std::find_if(begin(), end(), [](const GridRegion& r) { return r.rowsScroll && r.colsScroll; });
    return found == end() ? nullptr : found;
}

GridRegions Grid::Regions(const Rect& wanted, bool onLine) const {
    GridRegions out;
    const BaseTable* const table = TableOf(this);
    const Rect whole = CellArea();
    Rect area;
    if (!table || !DSectRect(&wanted, &whole, &area)) return out;
    const GridAxis rows = table->Axis(true), cols = table->Axis(false);
    int32_t right = 0, down = 0;
    owner->GetScrollPosition(&right, &down);

    const int32_t more = onLine;
    struct Span {
        int32_t from, to;  // within the cell area
        int64_t origin;    // the position of the first row or column
    };
    const auto spans = [more](int32_t from, int32_t to, int32_t header, int32_t scroll, Span(&both)[2]) {
        const int32_t end = header ? header + more : 0;
        both[0] = {from, std::min(to, end), 0};
        both[1] = {std::max(from, end), to, -int64_t{scroll}};
    };
    Span vertical[2], horizontal[2];
    spans(area.top - whole.top, area.bottom - whole.top, rows.HeaderSize(), down, vertical);
    spans(area.left - whole.left, area.right - whole.left, cols.HeaderSize(), right, horizontal);
    for (int32_t i = 0; i < 4; i++) {
        const Span &v = vertical[i >> 1], &h = horizontal[i & 1];
        if (v.from >= v.to || h.from >= h.to) continue;
        GridRegion& region = out.regions[out.count++];
        region.rect = {int16_t(whole.top + v.from), int16_t(whole.left + h.from), int16_t(whole.top + v.to),
                       int16_t(whole.left + h.to)};
        region.rowsScroll = i >> 1;
        region.colsScroll = i & 1;
        // There is no line in front of the first row and column in view.
        region.first = {rows.IndexAt(std::max(v.from - more, 0) - v.origin),
                        cols.IndexAt(std::max(h.from - more, 0) - h.origin)};
        region.last = {rows.IndexAt(v.to - v.origin - more - 1), cols.IndexAt(h.to - h.origin - more - 1)};
        region.top = whole.top + v.origin + rows.Start(region.first.row);
        region.left = whole.left + h.origin + cols.Start(region.first.col);
    }
    return out;
}

static Rect CellRect(int64_t top, int64_t left, int32_t height, int32_t width) {
    const auto pin = [](int64_t x) { return int16_t(std::clamp<int64_t>(x, INT16_MIN, INT16_MAX)); };
    return {pin(top), pin(left), pin(top + height), pin(left + width)};
}

void Grid::VisitCells(const Rect& area, GridVisitor& visitor) {
    for (const GridRegion& region : Regions(area)) {
        visitor.BeginRegion(region.rect);
        const GridAxis rows = TableOf(this)->Axis(true), cols = TableOf(this)->Axis(false);
        int64_t left = region.left;
        for (int32_t col = region.first.col; col <= region.last.col; left += cols.Size(col++)) {
            int64_t top = region.top;
            for (int32_t row = region.first.row; row <= region.last.row; top += rows.Size(row++)) {
                BasicCell* const cell = owner->GetCellInfo(row, col);
                if (!cell) continue;
                cell->index = {row, col};
                cell->bounds = CellRect(top, left, rows.Size(row), cols.Size(col));
                visitor.Visit(*cell);
            }
        }
        visitor.EndRegion();
    }
}

bool Grid::CellAt(Point p, CellIndex* index, CellZone* zone, Rect* bounds) {
    *index = {};
    *zone = kNotInCell;
    const Rect whole = CellArea();
    if (!DPtInRect(PackPoint(p), &whole)) return false;
    const GridRegions regions = Regions({p.v, p.h, PinnedAdd16(p.v, 1), PinnedAdd16(p.h, 1)}, true);
    if (!regions.count) return false;
    const GridRegion& region = regions.regions[0];
    BasicCell* const cell = owner->GetCellInfo(region.first.row, region.first.col);
    if (!cell) return true;
    const BaseTable* const table = TableOf(this);
    cell->index = *index = region.first;
    cell->bounds =
        CellRect(region.top, region.left, table->Axis(true).Size(index->row), table->Axis(false).Size(index->col));
    *zone = cell->HitTest(p);
    if (bounds) *bounds = cell->bounds;
    return true;
}

bool Grid::PlaceOf(CellIndex index, Rect* bounds, Rect* visible) const {
    *bounds = {};
    if (visible) *visible = {};
    const BaseTable* const table = TableOf(this);
    for (const GridRegion& region : Regions(CellArea())) {
        const bool hasRow = index.row >= region.first.row && (region.rowsScroll || index.row <= region.last.row);
        const bool hasCol = index.col >= region.first.col && (region.colsScroll || index.col <= region.last.col);
        if (!hasRow || !hasCol) continue;
        const GridAxis rows = table->Axis(true), cols = table->Axis(false);
        *bounds = CellRect(region.top + rows.Start(index.row) - rows.Start(region.first.row),
                           region.left + cols.Start(index.col) - cols.Start(region.first.col), rows.Size(index.row),
                           cols.Size(index.col));
        if (visible) *visible = region.rect;
        return index.row <= region.last.row && index.col <= region.last.col;
    }
    return false;
}

// Drawing.

namespace {

class CellPainter final : public GridVisitor {
public:
    explicit CellPainter(bool blinks) : m_blinks(blinks) {}
    void BeginRegion(const Rect& r) override { WLimitClipRect(&r, &m_clip); }
    void EndRegion() override { WRestoreClip(&m_clip); }
    void Visit(BasicCell& cell) override {
        if (m_blinks) {
            const BlinkColors colors = GetBlinkColors();
            cell.textColor = cell.bottomLine.color = cell.rightLine.color = colors.fore;
            cell.backColor = colors.back;
        }
        cell.Draw();
    }

private:
    const bool m_blinks;
    WClipSave m_clip;
};

}  // namespace

void Grid::Draw(void* data, int32_t mode) {
    if (IsHidden() && !gPanelState.drawEverything) return;
    ForEachPartFromBack([&](BasicObject* object) {
        const auto* const part = object->IsKindOf(kPartClass) ? static_cast<Part*>(object) : nullptr;
        if (!part || part->partID != kContentPart) return object->Draw(data, mode);
        Rect clip, area;
        DGetClip(&clip);
        if (!DSectRect(&part->bounds, &clip, &area)) return;
        CellPainter painter(mode == kDrawBlinkOn);
        VisitCells(area, painter);
    });
    if (IsEditing() && !gPanelState.arrayElement) {  // other elements of an array show their own cells
        WClipSave clip;
        const Rect area = CellArea();
        FitEditor();
        WLimitClipRect(&area, &clip);
        label->Draw(nullptr, kDrawAll);
        WRestoreClip(&clip);
    }
}

// Editing.

Label* Grid::Editor() const {
    Label* const editor = ObjIsKindOf(label, kLabelClass) ? static_cast<Label*>(label) : nullptr;
    return editor && editor->textRec && !(gridFlags & kNoEditor) ? editor : nullptr;
}
bool Grid::IsEditing() const {
    const Label* const editor = Editor();
    return editor && !editor->IsHidden();
}

bool Grid::BeginEdit(CellIndex index) {
    Label* const editor = Editor();
    Rect bounds;
    if (!editor || !PlaceOf(index, &bounds)) return false;
    EndTextTip();  // none may lie over the editor
    const BasicCell* const cell = owner->GetCellInfo(index.row, index.col);
    if (!cell || !cell->showsText) return false;
    labelPosRow = index.row;
    labelPosCol = index.col;
    constexpr uint32_t kKept = kAlignRight | kAlignCenter | kCenterVertically | kCenterVertically2;
    TSetFlags(editor->textRec, (cell->textMode & kKept) | kUnwrapped | kEditable, false);
    TSetText(editor->textRec, cell->text, cell->textLength);
    TSetFont(editor->textRec, cell->font, kChangeAll, false);
    BasicCell::Colors colors = cell->ColorsForTyping();
    if (colors.back == kNoColor) colors.back = 0xFFFFFF;
    TSetFontAndColor(editor->textRec, &colors.text, &colors.back, false);
    editor->objFlags &= ~(uint32_t{kObjHidden} | kFitsWidth | kFitsHeight);
    SetTextHasChanged(editor, false);
    FitEditor();
    return true;
}

void Grid::PutEditor(const Rect& place) {
    Label* const editor = Editor();
    if (DEqualRect(&place, &editor->bounds)) return;
    InvalObj(heap, &editor->bounds);
    editor->Size(&place, 0);
    const Rect frame = InsetRect(place, 1);
    TSetRect(editor->textRec, &frame);
    InvalObj(heap, &place);
}
// Makes the editor as large as its cell, or as its text needs, but no larger than the visible part. Until the user
// types it shows the cell's text, which programs may change.
void Grid::FitEditor() {
    constexpr int32_t kRoomForCaret = 10;
    if (!IsEditing()) return;
    Label* const editor = Editor();
    BasicCell* const cell = owner->GetCellInfo(labelPosRow, labelPosCol);
    if (cell && !(editor->objFlags & kTextHasChanged)) TSetText(editor->textRec, cell->text, cell->textLength);
    Rect bounds, visible, place;
    if (!PlaceOf({labelPosRow, labelPosCol}, &bounds, &visible)) {
        // The cell is out of sight. Until it comes back the editor waits above the cells, where no click finds it.
        const Rect cells = CellArea();
        return PutEditor({PinnedAdd16(cells.top, -20), cells.left, cells.top, PinnedAdd16(cells.left, 20)});
    }
    const uint32_t flags = TGetFlags(editor->textRec);
    if (cell) {
        cell->bounds = bounds;
        const Rect area = cell->TextArea();
        bounds.left = PinnedAdd16(area.left, -1);
        if (flags & kAlignRight) bounds.right = PinnedAdd16(area.right, 1);
    }
    const LStr& text = **editor->GetText();
    const Point32 size = MeasureCellText(text.str, text.cnt, TGetFont(editor->textRec));
    const int32_t wider = std::max(size.h + kRoomForCaret - RectWidth(&bounds), 0);
    if (flags & kAlignRight)
        bounds.left = PinnedAdd16(bounds.left, -wider);
    else if (flags & kAlignCenter)
        bounds = {bounds.top, PinnedAdd16(bounds.left, -wider / 2), bounds.bottom,
                  PinnedAdd16(bounds.right, wider / 2)};
    else
        bounds.right = PinnedAdd16(bounds.right, wider);
    bounds.bottom = std::max(bounds.bottom, PinnedAdd16(bounds.top, size.v + 4));
    if (const WindHandle window = HeapGetWindow(heap); window && !(flags & (kAlignRight | kAlignCenter))) {
        Rect seen;  // where the window ends, the text scrolls, so that the user sees what he types
        WGetRect(window, &seen);
        CalcCoordSystemClipRect(label, &seen);
        if (seen.right - bounds.left >= kRoomForCaret) visible.right = std::min(visible.right, seen.right);
    }
    PutEditor(DSectRect(&bounds, &visible, &place) ? place : bounds);
}
void Grid::EndEdit() {
    Label* const editor = Editor();
    if (!editor || editor->IsHidden()) return;
    EndLabelEdit(editor);
    editor->objFlags |= kObjHidden;
    SetTextHasChanged(editor, false);
    InvalObj(heap, &editor->bounds);
}
