// Arrays: controls that show a part of an array's elements. One control stands for all of them: it goes from cell to
// cell, with the value of each, and stays in that which the user works in.
//
//     [3]  index   +-- frame ----------+
//                  | 1.0 | 2.0 | ...   |   the content is what the cells need
//                  +-------------------+
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "controls/ArrayBlock.h"
#include "heapobjs/DDO.h"
#include "panes/BarTracking.h"

struct ArrayView;

class IndexArray : public DDO {
public:
    enum ArrayFlags : uint32_t {
        kShowsSelection = 0x20000,
        kCellsHaveFrames = 0x40000,  // each cell has a frame of one pixel
        kHidesBarsItself = 0x200000,
    };
    BasicObject* element;
    Point lastCell;  // how many rows and columns show, less one
    Point cell;      // the cell in which the element is now
    int32_t tdOffset;
    uint32_t isInterface, boundsMux;
    int16_t fpgaKind;
    ArrayView* view;  // owned; see View

    DDO* Element() const;  // null in a damaged panel
    ArrayView& View();
    int32_t Dimensions() const;
    Point CellSize() const;
    int32_t NumberOfCell(Point at) const { return at.v * (lastCell.h + 1) + at.h; }  // the cell in action paths
    void GoToCell(Point to);
    bool EnterCell(Point to);  // takes over what was typed in the old cell. False: the array is gone
    int64_t IndexInCell(int32_t dimension, Point at) const;
    std::vector<int64_t> PlaceInCell(Point at) const;        // all indices of the cell's element
    void* ElementInCell(const void* array, Point at) const;  // in this value; null beyond its end
    void* ElementAt(const void* array, const std::vector<int64_t>& indices) const;
    const void* DefaultElement();
    bool HasFixedSize() const;  // whether any dimension has one
    void SetFirstIndices(const std::vector<int32_t>& indices);
    bool LetGoOfElement();

    BasicObject* ContainedControl() const override { return Element(); }
    int32_t IndexOf(const BasicObject* object) const override {
        return object && object == Element() ? NumberOfCell(cell) : -1;
    }
    const HeapObjSaveTable& SaveTable() const override { return Table(); }
    static const HeapObjSaveTable& Table();
    SaveLoadErr LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) override;
    MgErr EndLoadData(HeapLoad& load) override;
    MgErr Dispose(int32_t mode) override;
    MgErr CompleteCopy(BasicObject* source, int32_t mode) override;
    MgErr CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) override;
    MgErr BuildRecipe(BasicObject* object, ObjRecipe& recipe) override;
    uint32_t LocateObject(ObjRecipe& place) override;
    DataManagerRecipe* PrivateDataRecipe() override;
    MgErr CopyPrivateData(DDO* source) override;
    void* DataPtr(BasicObject* object, int32_t mode) override;
    uint32_t DisplayVal(const void* old, const void* value, int32_t form) override;
    uint32_t OffsetBy(Point offset) override;
    uint32_t Size(const Rect* r, int32_t changedPart) override;
    uint32_t GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) override;
    uint32_t SetIndicator(bool indicator) override;
    MgErr InspectState() override;
    void Draw(void* data, int32_t mode) override;
    void PaintBackground(const Rect& r, uint32_t color, bool grey) override;
    void RedirectToScratch() override;
    uint32_t Traverse(ObjTraversal& walk) override;
    uint32_t Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) override;
    uint32_t Doit(DoitStep at, uint32_t action, ActionRecord& record) override;
    uint32_t Message(int32_t code, ObjMessage& message) override;
    uint32_t InternalPopUp(ActionRecord& record) override;  // the menu of the cell with the element
    void OfferElementItems(ActionRecord& record, bool isOnCell = true);
    MgErr DataAsText(std::string* out);  // see ArrayExport.cpp
    MgErr CopyDataAsText();
    // Cut, copy and paste work on the selection. This removes all else from a copy of the value.
    MgErr KeepSelected(const QXDataPtr& copy) const;
    uint32_t CutSelected();
    uint32_t PasteOverSelected(const QXDataPtr& value);

    // Properties and methods for programs, see heapobjs/ObjectProperties.h.
    uint32_t IndicesProperty(uint32_t which, PropCall& call);
    uint32_t ElementProperty(PropCall& call);

protected:
    DataManagerRecipe* OpDefDataRecipe(RecipeKind kind) override;

private:
    struct Span {
        int32_t start, end;
    };
    Span ShownSpan(int32_t dimension, int32_t size);  // the selection, where it shows; else all
    bool TakesKey(DoitStep at, const ActionRecord& record) const;
    uint32_t DoKey(ActionRecord& record, bool* isDone);
    uint32_t GoByKey(uint16_t key, ActionRecord& record);
    uint32_t ChangeByKey(bool inserts, ActionRecord& record);
    enum FocusPlace { kOutside, kInDisplay, kInElement };
    // Moves the focus to the next or previous cell or index display.
    uint32_t MoveFocusInside(FocusPlace place, int32_t display, ActionRecord& record);
    uint32_t MoveFocusOn(uint32_t reply, FocusPlace place, int32_t display, ActionRecord& record);
    uint32_t FocusCell(Point to, ActionRecord& record);
    uint32_t KeepFocusIn(Point to, ActionRecord& record);
    bool IsSelected(Point at);
    ArrayBlock SelectedBlock(const QXDataPtr& array, bool orPlace = false) const;
    uint32_t ChangeBlock(const std::function<MgErr(const QXDataPtr& value)>& change);
    uint32_t ChangeElements(int32_t item);
    uint32_t DoElementItem(ActionRecord& record);
    BasicObject* LegendCheckBox() const;
    void OfferLegendItems(ActionRecord& record);
    uint32_t ToggleCheckBoxes();
    bool MenuIsItsOwn(DoitStep clicked, uint32_t action) const;
    void ShowLastElement();
    void SelectAll();
    bool ShowCellsThatFit();
    const std::vector<int64_t>* ActionPlace() const;  // indices of the element that is being operated; null for none
    std::vector<int64_t> GetElementOffset() const;    // the indices of the element's value
    void PlaceElement();                              // moves the element into its cell
    void* GrownElement(const TDImpPtr& type, void* array);
    void* UnplacedElement();
    void DrawCells(const void* array, int32_t mode);
    void DrawCell(const void* array, Point at, int32_t mode);
    BarState StateOfBar(bool vertical);
    void Scroll(bool vertical, int32_t first);
    uint32_t TrackScrollBar(bool vertical, const ActionRecord& record);
    uint32_t DoitInCell(DoitStep at, uint32_t action, ActionRecord& record);
    uint32_t WriteThroughElement(PropCall& call);
    uint32_t IndicesHaveChanged();
    void TellElementsOfValues(ObjMessage& message);
    bool HasFocusIn() const;
    void ShowInnerElement();
};

// The rows of a graph's legend are its plots or scales, and come and go with these.
inline bool IsArrayLegend(const Part* control) {
    return control->partID == kPlotLegendPart || control->partID == kScaleLegendPart;
}
// Shows so many rows and columns. What lies around the cells makes room.
uint32_t SetArrayVisibleSize(IndexArray* array, int32_t rows, int32_t columns);
uint32_t ArrayCopyIndexTexts(IndexArray* array, DDO* from);          // gives the index displays the look of that text
uint32_t ShowArrayBar(IndexArray* array, bool vertical, bool show);  // a scroll bar; reply bits
// Call it after the size of the element, or the number of cells, has changed.
uint32_t ArraySizeContentToElement(IndexArray* array);
// Adds the items to a shortcut menu that show and hide the scroll bars.
void OfferArrayBars(IndexArray* array, ActionRecord& record);
uint32_t ToggleArrayBar(IndexArray* array, int32_t item);  // 0 for another item
