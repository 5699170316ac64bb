// The areas of a panel, which hold its objects, and clusters, whose elements lie in an area of their own.
#pragma once
#include "heapobjs/DDO.h"

// Its objects are drawn where their own coordinates say: a scrolled pane, or one within a cluster, needs a port that is
// moved by its origin, which is not built yet.
class Pane final : public Grouper {
public:
    uint32_t paneFlags;
    Point minPaneSize;
    Point origin;         // from the content's corner to the place of the objects' (0, 0)
    Rect docBounds;       // of all objects, as it was saved
    ObjList* zPlaneList;  // its objects, the frontmost first; null for none. Others may own them
    BasicObject* growObj;
    int32_t image;
    bool paneScrollOrigin;

    const HeapObjSaveTable& SaveTable() const override;
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    void Draw(void* data, int32_t mode) override;
    void RedirectToScratch() override;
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
