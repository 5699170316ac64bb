// Clusters: controls that show several values, each in a control of its own. These are the cluster's elements; their
// order is that of the value. They lie in a pane, whose order says which of them is in front.
//
//     +-- frame ----------+
//     | +-- content ----+ |   the pane shows in the content
//     | |  o  [ 1.0 ]   | |
//     | +---------------+ |
//     +-------------------+
#pragma once
#include "heapobjs/DDO.h"

class Pane;

class StdCluster : public DDO {
public:
    enum ClusterFlags : uint32_t {
        kFitsWidth = 0x200000,  // is as wide as its elements need
        kFitsHeight = 0x400000,
        kArrangesAside = 0x1000000,  // arranges its elements side by side; the next one, one below the other
        kArrangesBelow = 0x2000000,
        kIsOneObject = 0x10000000,  // the mouse operates it as a whole
    };
    static constexpr uint32_t kArranges = kArrangesAside | kArrangesBelow;
    static constexpr uint32_t kFits = kFitsWidth | kFitsHeight;

    ObjList* ddoList;            // the elements, in the order of the value; null for an empty cluster
    BasicObject* paneHierarchy;  // the Pane in which the elements lie
    Rect savedSize;

    Pane* GetPane() const;                // null when the cluster has no pane of its own
    DDO* ElementAt(int32_t index) const;  // null when there is no such element
    int32_t IndexOf(const BasicObject* element) const override;
    int32_t ElementCount() const { return ddoList ? ddoList->count : 0; }
    TDImpPtr ValueType() const;  // a cluster's type, also where the saved type is that of a waveform

    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    MgErr BuildRecipe(BasicObject* element, ObjRecipe& recipe) override;
    void* DataPtr(BasicObject* element, int32_t mode) override;
    DataManagerRecipe* PrivateDataRecipe() override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t SetIndicator(bool indicator) override;
    uint32_t UpdateSystemScrollbarSize() override;
    MgErr InspectState() override;
    void Draw(void* data, int32_t mode) override;
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;

protected:
    DataManagerRecipe* OpDefDataRecipe(RecipeKind kind) override;
    // Gives each element its value, if that differs from the old one.
    uint32_t ShowElements(const void* old, const void* value, int32_t form);
    virtual uint32_t ShowElement(DDO* element, int32_t index, const void* old, const void* value, int32_t form);
    virtual uint32_t MoveFocusOn(uint32_t reply, ActionRecord& record);

private:
    uint32_t DoitInside(DoitStep at, uint32_t action, ActionRecord& record);
    void TellElementsOfValues(ObjMessage& message);
};

// Arranges the elements, and fits the cluster to them. True when anything has moved. forced: also in type definitions
// that don't allow changes.
bool ClusterAutosize(StdCluster* cluster, bool forced);
bool ArrangeCluster(StdCluster* cluster);
