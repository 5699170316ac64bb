// The part of a table, list box or tree in which its cells are. The control that it belongs to says how large they are,
// what is in them and how far they are scrolled. Headers stay where they are, so that up to four regions meet:
//
//     corner      | column headers >
//     ------------+-----------------
//     row headers | cells          >
//     v           | v
//
// One cell may be edited: then the grid's label lies over it. For the UI thread.
#pragma once
#include "heapobjs/Label.h"
#include "tables/Cell.h"

class GridAxis;

struct GridRegion {
    Rect rect;              // the part of the region that can be seen
    CellIndex first, last;  // the cells that can be seen there; last -1: none
    int64_t top, left;      // the position of the first one
    bool rowsScroll, colsScroll;
};
struct GridRegions {
    int32_t count = 0;
    GridRegion regions[4];
    const GridRegion* begin() const { return regions; }
    const GridRegion* end() const { return regions + count; }
    const GridRegion* Data() const;  // null when only headers can be seen
};

class GridVisitor {
public:
    virtual void BeginRegion(const Rect&) {}
    virtual void EndRegion() {}
    virtual void Visit(BasicCell& cell) = 0;

protected:
    ~GridVisitor() = default;
};

class Grid final : public Grouper {
public:
    enum GridFlags : uint32_t { kNoEditor = 0x1 };
    int32_t numFrozenRows, numFrozenCols;  // headers: 0 or 1
    BasicObject* label;
    int32_t labelPosRow, labelPosCol;  // the cell over which the label lies
    uint32_t gridFlags;

    const HeapObjSaveTable& SaveTable() const override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    BasicObject* Init(Point place, int16_t templateId) override;
    void Draw(void* data, int32_t mode) override;
    void RedirectToScratch() override;
    void CalcCoordSystemClipRect(BasicObject* child, Rect* clip) override;
    uint32_t Traverse(ObjTraversal& walk) override;

    Rect CellArea() const;  // empty without room for cells
    // The regions within the rectangle. onLine: a cell goes on for one pixel over the line behind it.
    GridRegions Regions(const Rect& area, bool onLine = false) const;
    void VisitCells(const Rect& area, GridVisitor& visitor);

    // Finds the cell under a point, and which zone of the cell. False beside the cells.
    bool CellAt(Point p, CellIndex* index, CellZone* zone, Rect* bounds = nullptr);
    // Finds where a cell lies, also when it can't be seen. True when some of it can; visible: the part of the panel
    // where it can.
    bool PlaceOf(CellIndex index, Rect* bounds, Rect* visible = nullptr) const;

    // Typing into a cell.
    Label* Editor() const;  // null when there is none
    bool IsEditing() const;
    bool BeginEdit(CellIndex index);  // false: nothing can be typed there
    void FitEditor();                 // call it when the text has changed or the grid is scrolled
    void EndEdit();

private:
    uint32_t TraverseOwn(ObjTraversal& walk);
    void PutEditor(const Rect& place);
};
