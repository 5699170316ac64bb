// The areas of a panel, which hold its objects, and clusters, whose elements lie in an area of their own.
#pragma once
#include "heapobjs/DDO.h"

// Its objects have coordinates of their own. Its parts, as the scroll bars, lie beside them in the owner's.
class Pane final : public Grouper {
public:
    uint32_t paneFlags;
    Point minPaneSize;
    Point origin;         // from the content's corner to the place of the objects' (0, 0): scrolled the other way
    Rect docBounds;       // of all objects, as it was saved
    ObjList* zPlaneList;  // its objects, the frontmost first; null for none
    BasicObject* growObj;
    int32_t image;
    bool paneScrollOrigin;
    mutable int32_t contentIndex;  // where the content part was last time: every point on the panel asks

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void Draw(void* data, int32_t mode) override;
    void DrawImage(Point origin) const;  // its image, as it lies behind its objects, of which that is the (0, 0)
    void GetRect(Rect* out, int32_t selector) override;
    void CalcCoordSystemClipRect(BasicObject* child, Rect* clip) override;
    void PointToParentCoords(Point* point) override;
    void ParentPointToObjCoords(Point* point) override;
    BasicObject* PaneAtPoint(Point) override { return this; }
    void PaintBackground(const Rect& r, uint32_t color, bool grey) override;
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;

private:
    BasicObject* ObjectAt(int32_t index) const;  // null for what can't lie here
    const Part* Content() const;                 // null without one
    Rect ContentRect() const;
    uint32_t TraverseContent(ObjTraversal& walk);
};

class StdCluster : public DDO {
public:
    ObjList* ddoList;            // the elements, in the order of the value; null for none
    BasicObject* paneHierarchy;  // where they lie: a Pane
    Rect savedSize;

    Pane* GetPane() const;  // null when it has none of its own
    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    void* DataPtr(BasicObject* element, int32_t mode) override;
    uint32_t OffsetBy(Point offset) override;
    void Draw(void* data, int32_t mode) override;
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;
};
