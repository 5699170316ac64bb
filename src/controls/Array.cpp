/*
 * Shows an array as a grid of equal cells with a single element object, which is moved from cell
 * to cell to draw them and otherwise rests in the current cell. The view, made on first use, holds
 * the first shown index of each dimension, the selection and the default element; adding a cell's
 * row and column to the first indices gives a place in the array. DataPtr turns that place into an
 * address, and for writing it can enlarge the array. The sizing functions keep three things in
 * step: the last cell, the bounds of content and frame, and the position of the element.
 */
#include "controls/Array.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>

#include "QXManager/Colors.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "controls/ArrayView.h"
#include "controls/TextBoxes.h"
#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/Cosmetic.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/LabelEditing.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjectData.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PreserveData.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/TrackedObject.h"
#include "heapobjs/Traversal.h"
#include "heapobjs/TypedValues.h"
#include "qxrt/ScrollBars.h"
#include "tdcore/TDArray.h"
#include "undo/Backups.h"
#include "windows/ClipScope.h"

static HeapClassRegistration<IndexArray> gClass(kArrayClass, "Array", kDDOClass, "DDO ");

// The fields marked as saved by the class have no member here; LoadObjectData handles them by the
// same names.
static const SaveField kFields[] = {
    Saved<&IndexArray::element>("ddo", kSaveOwnObject),
    Saved<&IndexArray::lastCell>("nRC", kSavePoint),
    Saved<&IndexArray::cell>("oRC", kSavePoint),
    Saved<&IndexArray::tdOffset>("tdOffset", kSaveInt32),
    Saved<&IndexArray::isInterface>("isInterface", kSaveColor),
    Saved<&IndexArray::fpgaKind>("FpgaImplementation", kSaveInt16),
    Saved<&IndexArray::boundsMux>("FpgaEnableBoundsMux", kSaveColor),
    SavedByClass("arrayIndices"),
    SavedByClass("arraySelectionStart"),
    SavedByClass("arraySelectionEnd"),
    SavedByClass("DefaultData"),
};
const HeapObjSaveTable& IndexArray::Table() {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

// An element counts only while it names this array as its owner. Callers must expect null, for
// instance in a copy whose element has not been made yet.
DDO* IndexArray::Element() const {
    return ObjIsKindOf(element, kDDOClass) && element->owner == this ? static_cast<DDO*>(element) : nullptr;
}
int32_t IndexArray::Dimensions() const {
    return ArrayNumDims(ObjGetTDR(this));
}
// Each call fits the three lists to the current number of dimensions, and new entries start at 0.
// A change of type can therefore reallocate them, so don't keep pointers into the lists across
// such a change.
ArrayView& IndexArray::View() {
    if (!view) view = new ArrayView;
    const auto dimensions = size_t(std::max(Dimensions(), 1));
    for (std::vector<int32_t>* const indices : {&view->first, &view->selectionStart, &view->selectionEnd})
        indices->resize(dimensions);
    return *view;
}
const void* IndexArray::DefaultElement() {
    const TDImpPtr type = GetEltTDRFromContainer(ObjGetTDR(this));
    std::unique_ptr<QXLocalValue>& value = View().defaultElement;
    // The cached value is reused while the type is the same object. Without a type, the old value
    // is returned if there is one. A new type replaces the value, and pointers to the earlier data
    // become invalid.
    if (!type || (value && value->type.Get() == type.Get())) return value ? value->data : nullptr;
    value = std::make_unique<QXLocalValue>(type);
    value->InitDefault();
    return value->data;
}

// Loading, and copies.

static SaveLoadErr LoadIndices(LoadFormat& reader, std::vector<int32_t>* indices) {
    UHandle array = nullptr;
    const SaveLoadErr err = Load1DArray(reader, GetInt32TDR(), &array);
    if (!err && array) {
        const auto* const words = reinterpret_cast<const int32_t*>(*array);
        // The first word is the count and the indices follow it. A negative count is read as an
        // empty list, and negative indices become 0: the words 2, 5, -1 give the list 5, 0.
        indices->assign(words + 1, words + 1 + std::max(words[0], 0));
        for (int32_t& index : *indices) index = std::max(index, 0);
    }
    // Reached after a failed load too, so that whatever the handle holds by then is also disposed
    // of.
    GetInt32ArrayTDR().DeflateDataEx(&array, true);
    return err;
}
SaveLoadErr IndexArray::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    switch (tag.id) {
        case SaveTag("arrayIndices"):
            return LoadIndices(load.reader, &View().first);
        case SaveTag("arraySelectionStart"):
            return LoadIndices(load.reader, &View().selectionStart);
        case SaveTag("arraySelectionEnd"):
            return LoadIndices(load.reader, &View().selectionEnd);
        case SaveTag("DefaultData"):
            // This call must come first: it makes the view and the value that the next line
            // dereferences. It gives null when the array has no element type to load by.
            if (!DefaultElement()) return kSLBadArg;
            return LoadFlatDataInto(load, view->defaultElement->type, view->defaultElement->data);
        default:
            return DDO::LoadObjectData(load, tag, field);
    }
}
MgErr IndexArray::EndLoadData(HeapLoad& load) {
    const Point size = CellSize();
    // Loaded numbers are limited before anything multiplies them by a cell size. The last cell
    // goes first because it is the upper bound for the current one. CellSize is at least 1 each
    // way, so the divisions can't be by zero.
    lastCell.v = int16_t(std::clamp<int32_t>(lastCell.v, 0, kMostCellPixels / size.v));
    lastCell.h = int16_t(std::clamp<int32_t>(lastCell.h, 0, kMostCellPixels / size.h));
    cell.v = std::clamp<int16_t>(cell.v, 0, lastCell.v);
    cell.h = std::clamp<int16_t>(cell.h, 0, lastCell.h);
    return DDO::EndLoadData(load);
}
MgErr IndexArray::Dispose(int32_t mode) {
    // The array owns its view. The member is already null when the base class does its part.
    delete std::exchange(view, nullptr);
    return DDO::Dispose(mode);
}
MgErr IndexArray::CompleteCopy(BasicObject* source, int32_t mode) {
    // Set to null without a delete, since a pointer found here would be the source's. It comes
    // before the first possible failure, so that disposing of a half-made copy can't free the
    // source's view.
    view = nullptr;
    if (const MgErr err = DDO::CompleteCopy(source, mode)) return err;
    const ArrayView* const its = static_cast<const IndexArray*>(source)->view;
    if (!its) return kErrNone;
    // The copy gets the indices and the selection, and below its own copy of the default element.
    // The value for unplaced writes is left out, as it is made again when needed.
    view = new ArrayView{its->first, its->selectionStart, its->selectionEnd, nullptr, nullptr};
    if (!its->defaultElement) return kErrNone;
    view->defaultElement = std::make_unique<QXLocalValue>(its->defaultElement->type);
    return view->defaultElement->CopyFrom(*its->defaultElement);
}
MgErr IndexArray::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    // The scratch field leads from an object to its copy. If it is already set, this array has
    // been copied and must not be copied again.
    if (ObjGetScratch(this)) return kErrNone;
    MgErr err = DDO::CopyToHeap(to, offset, flags);
    auto* const copy = static_cast<IndexArray*>(ObjGetScratch(this));
    if (!copy) return err ? err : MgErr{kErrNoMemory};
    // Until the element has its own copy, the new array must not refer to the original's element.
    // If a later step fails, it is left with none.
    copy->element = nullptr;
    if (err || !Element()) return err;
    if ((err = element->CopyToHeap(to, offset, flags))) return err;
    copy->element = ObjGetScratch(element);
    if (!copy->element) return kErrNoMemory;
    copy->element->owner = copy;
    return kErrNone;
}
void IndexArray::RedirectToScratch() {
    // The reference is exchanged for the object in the element's scratch field, which CopyToHeap
    // uses for the copy.
    element = oGetScratch(element);
    DDO::RedirectToScratch();
}

// Cells.

Point IndexArray::CellSize() const {
    const DDO* const its = Element();
    // A frame takes one pixel on each side, so an element 18 pixels high makes cells of 20. The
    // result is never below 1, even for an empty element or none, which lets callers divide by it.
    const int32_t frame = objFlags & kCellsHaveFrames ? 2 : 0;
    if (!its) return {1, 1};
    return {int16_t(std::clamp(RectHeight(&its->bounds) + frame, 1, int32_t{kMostCellPixels})),
            int16_t(std::clamp(RectWidth(&its->bounds) + frame, 1, int32_t{kMostCellPixels}))};
}
void IndexArray::GoToCell(Point to) {
    DDO* const its = Element();
    if (!its || (to.v == cell.v && to.h == cell.h)) return;
    const Point size = CellSize();
    // The move is relative, so it is right only if the element lies in the current cell
    // beforehand. From row 1 to row 3 with cells 20 high, it goes down by 40. PlaceElement is the
    // one that works from the content's position.
    const Point by = {PinnedAdd16((to.v - cell.v) * size.v, 0), PinnedAdd16((to.h - cell.h) * size.h, 0)};
    cell = to;
    its->OffsetBy(by);
}
void IndexArray::PlaceElement() {
    DDO* const its = Element();
    const Part* const content = FindPart(this, kContentPart);
    if (!its || !content) return;
    const Point size = CellSize();
    const int32_t frame = objFlags & kCellsHaveFrames ? 1 : 0;
    // Computed from the content's corner, which corrects the element after the content has moved
    // or the cell size has changed. With the content's top at 100, frames, cells 20 high and row
    // 2, the element's top belongs at 100 + 1 + 40 = 141.
    const Point by = {PinnedAdd16(content->bounds.top + frame + cell.v * size.v - its->bounds.top, 0),
                      PinnedAdd16(content->bounds.left + frame + cell.h * size.h - its->bounds.left, 0)};
    if (by.v || by.h) its->OffsetBy(by);
}

// An array of one dimension shows as a row or as a column.
int64_t IndexArray::IndexInCell(int32_t dimension, Point at) const {
    const int32_t last = Dimensions() - 1;
    const int64_t first = view && size_t(dimension) < view->first.size() ? view->first[size_t(dimension)] : 0;
    // With one dimension, only one direction has more than one cell, so whichever of row and
    // column isn't 0 is the offset.
    if (last == 0) return first + (at.v ? at.v : at.h);
    // The last dimension runs along the columns and the one before it along the rows; earlier ones
    // stay at their first index. With first indices 4, 5, 7, the cell in row 1 and column 2 shows
    // element 4, 6, 9. The sum has 64 bits, so a first index near the 32-bit limit doesn't
    // overflow.
    return first + (dimension == last ? at.h : dimension == last - 1 ? at.v : 0);
}
void* IndexArray::ElementInCell(const void* array, Point at) const {
    return FindArrayElement(ObjGetTDR(this), array, [&](int32_t dimension) { return IndexInCell(dimension, at); });
}
void* IndexArray::ElementAt(const void* array, const std::vector<int64_t>& indices) const {
    return FindArrayElement(ObjGetTDR(this), array, [&](int32_t dimension) { return indices[size_t(dimension)]; });
}
std::vector<int64_t> IndexArray::PlaceInCell(Point at) const {
    std::vector<int64_t> place;
    for (int32_t i = 0; i < Dimensions(); i++) place.push_back(IndexInCell(i, at));
    return place;
}
const std::vector<int64_t>* IndexArray::ActionPlace() const {
    // A place set for an action overrides the current cell, but not while DrawCells draws the
    // other cells, when arrayElement is set. A place with a different number of indices than the
    // array has dimensions is ignored.
    const bool isInAction = view && !gPanelState.arrayElement && view->actionPlace.size() == size_t(Dimensions());
    return isInAction && !view->actionPlace.empty() ? &view->actionPlace : nullptr;
}
std::vector<int64_t> IndexArray::GetElementOffset() const {
    return ActionPlace() ? *ActionPlace() : PlaceInCell(cell);
}
MgErr IndexArray::BuildRecipe(BasicObject* object, ObjRecipe& recipe) {
    if (const MgErr err = DDO::BuildRecipe(object, recipe)) return err;
    // Only the element has a place in the array. For labels and parts, the recipe of the base
    // class is complete.
    if (object != element) return kErrNone;
    const std::vector<int64_t> place = GetElementOffset();
    recipe.indices.insert(recipe.indices.end(), place.begin(), place.end());
    return kErrNone;
}
// Finds the element that the control stands for, and enlarges the array until it has one there. Null when it can't.
void* IndexArray::GrownElement(const TDImpPtr& type, void* array) {
    if (FindOwningCollection(this)) return nullptr;  // the list of a set or map shows a copy of its value
    const int32_t dimensions = Dimensions();
    const std::vector<int64_t> place = GetElementOffset();
    std::vector<int32_t> positions(size_t(dimensions), 0), more(size_t(dimensions), 0);
    auto* const value = static_cast<UHandle*>(array);
    for (int32_t i = 0; i < dimensions; i++) {
        // A null handle is an empty array, with size 0 in each dimension. For place 4, 1 in an
        // array of 2 by 3, the sizes are 2, 3 and the growth is 3, 0; in an empty array the growth
        // is 5, 2.
        const int32_t size = *value ? reinterpret_cast<const int32_t*>(**value)[i] : 0;
        const int64_t index = place[size_t(i)], missing = index + 1 - size;
        // Checked for each dimension before anything changes, so a refusal leaves the array
        // untouched. A fixed dimension is an obstacle only if it would have to grow.
        if (index < 0 || missing > INT32_MAX || (missing > 0 && TDArrayBaseImp::IsFixed(type.DimSize(uint32_t(i)))))
            return nullptr;
        positions[size_t(i)] = size;
        more[size_t(i)] = int32_t(std::max<int64_t>(missing, 0));
    }
    // The backup has to come before the array changes, and growth is not tried if it fails. New
    // elements get the default value.
    if (BkUpBeforeGrowth(element, more, DefaultElement()) ||
        AdjustArray(type, value, positions.data(), more.data(), DefaultElement()))
        return nullptr;
    objFlags |= kMark10000;
    // The address is looked up only now, because growing can move the array's data.
    return ElementAt(array, place);
}

// A place for what is written where there is no element: a copy, so that the value of new elements stays as it is.
void* IndexArray::UnplacedElement() {
    const void* const usual = DefaultElement();
    if (!usual) return nullptr;
    const QXLocalValue& defaultElement = *view->defaultElement;
    std::unique_ptr<QXLocalValue>& value = view->unplaced;
    if (!value || value->type.Get() != defaultElement.type.Get())
        value = std::make_unique<QXLocalValue>(defaultElement.type);
    // The value is filled anew at each call, so what was written by an earlier call doesn't
    // remain. The address stays the same until the element type changes.
    return value->CopyFrom(defaultElement) ? nullptr : value->data;
}
bool IndexArray::HasFixedSize() const {
    const TDImpPtr type = ObjGetTDR(this);
    for (int32_t i = 0; i < Dimensions(); i++)
        if (TDArrayBaseImp::IsFixed(type.DimSize(uint32_t(i)))) return true;
    return false;
}

// An index display shows the first index of the cells. The element's value lies in the array, or is that of all new
// ones.
void* IndexArray::DataPtr(BasicObject* object, int32_t mode) {
    // The control itself stands for the whole array, which the owner keeps.
    if (!object || object == this) return owner ? owner->DataPtr(this, mode) : nullptr;
    if (object != element) {
        const Part* const part = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object) : nullptr;
        std::vector<int32_t>& first = View().first;
        // The order number of an index display is the dimension that it shows. View has just
        // fitted the list, so the bound is the current number of dimensions.
        const bool isIndex =
            part && part->partID == kIndexDisplayPart && part->partOrder >= 0 && size_t(part->partOrder) < first.size();
        const TDImpPtr type = isIndex ? ObjGetTDR(object) : TDImpPtr();
        // The address leads straight into a list of 32-bit numbers. A display of another width
        // would read or write past its entry, so it gets null.
        return type.IsNumeric() && type.DataSize() == sizeof(int32_t) ? &first[size_t(part->partOrder)] : nullptr;
    }
    const TDImpPtr type = ObjGetTDR(this);
    const DDO* const its = Element();
    if (!type.IsArray() || !its || !its->typeDesc) return nullptr;
    if (mode == kDataDefault) return const_cast<void*>(DefaultElement());
    void* const array = owner ? owner->DataPtr(this, mode) : nullptr;
    void* found = ActionPlace() ? ElementAt(array, *ActionPlace()) : ElementInCell(array, cell);
    // Only a write to an array that is there enlarges it; a read never does. If growth is refused,
    // a write goes to a separate copy and a read gets the default element itself. With
    // kDataIfThere, the caller learns of the gap by null.
    if (!found && array && mode == kDataWritten) found = GrownElement(type, array);
    if (found || mode == kDataIfThere) return found;
    return mode == kDataWritten ? UnplacedElement() : const_cast<void*>(DefaultElement());
}
// The recipe gives the array as many elements as the source has, each with its value.
DataManagerRecipe* IndexArray::OpDefDataRecipe(RecipeKind kind) {
    BasicObject* source = nullptr;
    if (!Element() || !HasSource(GetOpDefCopyParameters(this, &source))) return DDO::OpDefDataRecipe(kind);
    const TDImpPtr type = ObjGetTDR(this), sourceType = ObjGetTDR(source);
    if (!type.IsArray() || !sourceType.IsArray()) return DDO::OpDefDataRecipe(kind);
    auto recipe = std::make_unique<DataManagerRecipe>();
    if (type.NumDims() != sourceType.NumDims()) {
        recipe->Add<CallAdjArrDimsSrcToDst_DMInstruction>(sourceType, type);
    } else {
        // True when the element is already linked to the source's own element, which AddRecipeOf
        // is told.
        const bool isThere = GetTransactInfo(element).source == source->ContainedControl();
        auto loop = std::make_unique<LoopOfSourceNumElts_DMRecipe>(sourceType, type);
        AddRecipeOf(loop.get(), element, kind, isThere);
        // Source and destination advance by their own element sizes, as the types may differ: by 2
        // and 4 bytes from 16-bit to 32-bit integers, for example. This follows the element's
        // recipe, which works on the current pair.
        loop->Add<BumpSourceDestPtrs_DMInstruction>(int32_t(GetEltTDRFromContainer(sourceType).DataSize()),
                                                    int32_t(GetEltTDRFromContainer(type).DataSize()));
        // The destination gets its size before the loop runs, since the loop writes through
        // pointers into it.
        recipe->Add<SzDstHFrSrcNElts_DMInstruction>(type);
        recipe->Call(loop.release());
    }
    // Added last, so that the control is updated from the finished data.
    if (kind == kOperateData) recipe->Add<UpdateDDOFromData_DMInstruction>(this);
    return recipe.release();
}
DataManagerRecipe* IndexArray::PrivateDataRecipe() {
    std::unique_ptr<DataManagerRecipe> recipe(DDO::PrivateDataRecipe());
    if (Element()) recipe->Call(element->PrivateDataRecipe());
    return recipe.release();
}
// Copies the first indices, matched from the last dimension on.
MgErr IndexArray::CopyPrivateData(DDO* source) {
    if (!source->IsKindOf(kArrayClass)) return kErrNone;
    auto* const from = static_cast<IndexArray*>(source);
    const auto copy = [](const std::vector<int32_t>& its, std::vector<int32_t>& own) {
        // The shorter list sets how many are copied, and the rest of a longer destination stays.
        // From 4, 5, 6 to a list of two come 5, 6; from 7 to the list 1, 2 comes 1, 7.
        const auto both = std::min(its.size(), own.size());
        std::copy(its.end() - ptrdiff_t(both), its.end(), own.end() - ptrdiff_t(both));
    };
    copy(from->View().first, View().first);
    copy(from->View().selectionStart, view->selectionStart);
    copy(from->View().selectionEnd, view->selectionEnd);
    if (!from->DefaultElement() || !DefaultElement()) return kErrNone;
    const QXLocalValue& its = *from->view->defaultElement;
    // A default value is copied only if the two types agree apart from typedefs. A difference is
    // no error, and this array then keeps its own value.
    return its.type.CmpTD(view->defaultElement->type, kCmpIgnoreTypedefs) ? MgErr{kErrNone}
                                                                          : view->defaultElement->CopyFrom(its);
}
uint32_t IndexArray::DisplayVal(const void* old, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "IndexArray::DisplayVal: no execute data";
        return kReplyFailed;
    }
    const Part* const content = ObjIsShown(this) ? FindPart(this, kContentPart) : nullptr;
    if (!content) return 0;
    constexpr int32_t kMostToCompare = 10000;  // with more cells, drawing all of them takes less time
    const TDImpPtr type = GetEltTDRFromContainer(ObjGetTDR(this));
    const Point size = CellSize();
    // The last cell is counted from 0, hence the additions. A grid of 100 by 100 is still
    // compared, one of 101 by 100 is drawn whole.
    const bool hasMany = (lastCell.v + 1) * (lastCell.h + 1) > kMostToCompare;
    if (!old || !type || type.ShapeCode() || !Element() || hasMany || gPanelState.displayUnchanged) {
        oUpdate(this, 0);
        return 0;
    }
    const auto width = type.DataSize();
    for (Point at = {0, 0}; at.v <= lastCell.v; at.v++) {
        for (at.h = 0; at.h <= lastCell.h; at.h++) {
            const void *const before = ElementInCell(old, at), *const now = ElementInCell(value, at);
            // Two nulls are equal: neither array reaches this cell. If just one is null, an
            // element has appeared or gone, and the cell must be drawn again to change its
            // greying.
            if (before == now || (before && now && !std::memcmp(before, now, width))) continue;
            const auto top = int16_t(content->bounds.top + at.v * size.v);
            const auto left = int16_t(content->bounds.left + at.h * size.h);
            const Rect place = {top, left, PinnedAdd16(top, size.v), PinnedAdd16(left, size.h)};
            InvalObj(heap, &place);
        }
    }
    // The bars show the state from StateOfBar and not the value of a cell, so they are updated
    // even when no cell differs.
    for (const int32_t id : {kVerticalBarPart, kHorizontalBarPart}) {
        Part* const bar = FindPart(this, id);
        if (bar && !bar->IsHidden()) oUpdate(bar, 0);
    }
    return 0;
}
MgErr IndexArray::InspectState() {
    const MgErr err = DDO::InspectState();
    DDO* const its = Element();
    return err || !its ? err : its->InspectState();
}

// Drawing.

// Whether the user is typing into the element. Then it isn't greyed, even where the array has no element yet.
static bool IsBeingTypedIn(const DDO* element) {
    const OHExtension* const extension = HeapExtension(element->heap);
    BasicObject* const text = extension ? extension->editObject : nullptr;
    // The first test limits this to the user's own cell: DrawCells sets arrayElement while it
    // draws the others, though the same element object serves them all.
    return !gPanelState.arrayElement && ObjIsKindOf(text, kLabelClass) && IsOwnerOf(element, text) &&
           TIsActive(static_cast<const Label*>(text)->textRec);
}
// The caller must have made sure that there is an element. It is left in the cell that was drawn,
// so DrawCells has to bring it back.
void IndexArray::DrawCell(const void* array, Point at, int32_t mode) {
    DDO* const its = Element();
    GoToCell(at);
    void* const value = ElementInCell(array, at);
    its->Draw(value ? value : const_cast<void*>(DefaultElement()), mode);
    Rect place = its->bounds;
    if (objFlags & kCellsHaveFrames) DInsetRect(&place, -1, -1);
    // A cell beyond the end of the array is greyed over its default value. If the whole control is
    // already grey, this is left out, so that the cell isn't greyed twice.
    if (!value && !IsBeingTypedIn(its) && !ObjOrOwnerIsGreyed(this, true))
        PaintRectOrGreyOut(place, GetObjCanvasColor(its, kCanvasColor), true);
    if (!(objFlags & kShowsSelection) || !IsSelected(at)) return;
    constexpr uint32_t kSelected = 0x3060C0;
    const PenScope pen;
    DSelectNormPen(kSelected, 0);
    // Two frames, the second one pixel further in, make a border two pixels wide.
    for (int32_t i = 0; i < 2; i++, DInsetRect(&place, 1, 1)) DFrameRect(&place);
}
bool IndexArray::IsSelected(Point at) {
    const ArrayView& its = View();
    for (size_t i = 0; i < its.first.size(); i++) {
        const int64_t index = IndexInCell(int32_t(i), at);
        // The end is exclusive: start 2 and end 5 select 2, 3 and 4, and equal bounds select
        // nothing. A cell must lie within the range of each dimension.
        if (index < its.selectionStart[i] || index >= its.selectionEnd[i]) return false;
    }
    return true;
}
// The cell that the user works in is drawn last, and all of it, so that the element has its texts and not those of
// another cell.
void IndexArray::DrawCells(const void* array, int32_t mode) {
    DDO* const its = Element();
    const Part* const content = FindPart(this, kContentPart);
    if (!its || !its->typeDesc || !content || (its->IsHidden() && !gPanelState.drawEverything)) return;
    // The current cell is noted here because drawing the others changes it.
    const Point size = CellSize(), own = cell;
    const ClipScope clip(content->bounds);
    Rect area = {};
    DGetClip(&area);
    const auto pinned = [](int32_t pixels, int32_t cellSize, int32_t last) {
        // Turns a distance from the content's edge into a cell number. With cells 20 high, a clip
        // area that begins 45 pixels down starts at row 2. Areas that reach outside the grid are
        // limited to its first or last cell.
        return int16_t(std::clamp(pixels / cellSize, 0, last));
    };
    const Rect& all = content->bounds;
    const Point from = {pinned(area.top - all.top, size.v, lastCell.v),
                        pinned(area.left - all.left, size.h, lastCell.h)};
    const Point to = {pinned(area.bottom - all.top, size.v, lastCell.v),
                      pinned(area.right - all.left, size.h, lastCell.h)};
    BasicObject* const tracked = IsOwnerOf(this, GetTrackedObj()) ? GetTrackedObj() : nullptr;
    {
        // While this is set, ActionPlace gives null, so the element's data comes from the cell
        // being drawn and not from the place of an action.
        const PanelStateScope drawing(gPanelState.arrayElement, static_cast<BasicObject*>(this));
        const PanelStateScope focus(gPanelState.noFocusFrames, true);
        // The tracked look belongs to the user's cell alone. It is taken away while the shared
        // element draws the others and is given back before that cell is drawn.
        if (tracked) LookTracked(nullptr);
        ForEachScrolledText(its, [](Label* text) { text->PutEditAside(); });  // others show from their beginning
        for (Point at = from; at.v <= to.v; at.v++)
            for (at.h = from.h; at.h <= to.h; at.h++)
                if (at.v != own.v || at.h != own.h) DrawCell(array, at, mode);
        if (tracked) LookTracked(tracked);
    }
    // The element must be back before the edited text is restored, as that text is positioned in
    // this cell.
    GoToCell(own);
    DoEditText(heap, its);  // the text that is being edited, or is scrolled, lies in this cell
    const auto isOwn = [&](Point at) { return at.v == own.v && at.h == own.h; };
    // If the area to draw covers more than this one cell, the element may have just drawn other
    // values, so a partial drawing would leave traces of them. If it covers this cell alone, the
    // element never moved and the former setting holds.
    const PanelStateScope whole(gPanelState.drawWhole, gPanelState.drawWhole || !isOwn(from) || !isOwn(to));
    DrawCell(array, own, mode);
}
void IndexArray::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    // A caller without data gets the owner's. It may still be null, and then the cells show the
    // default element.
    const void* const array = data ? data : owner ? owner->DataPtr(this, kDataShown) : nullptr;
    const int32_t state = ObjBlinkDrawState(this, CheckDrawState(heap, mode));
    bool haveCells = false;
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        const auto* const part = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object) : nullptr;
        const int32_t id = part ? part->partID : 0;
        if (id == kHorizontalBarPart || id == kVerticalBarPart) {
            const BarState at = StateOfBar(id == kVerticalBarPart);
            return DrawSBar(&part->bounds, at.value, at.visible, at.total, nullptr, nullptr, id == kVerticalBarPart, 0);
        }
        DrawPart(this, id == kIndexDisplayPart ? DataPtr(object, kDataShown) : nullptr, object, state);
        if (id != kContentPart) return;
        // The cells come directly after the content part, so that parts further to the front are
        // drawn over them.
        DrawCells(array, mode);
        haveCells = true;
    });
    // A content part that was skipped as hidden, or is absent, leaves the flag unset, and the
    // cells get their turn here.
    if (!haveCells) DrawCells(array, mode);
    DrawMarks();
}
void IndexArray::PaintBackground(const Rect& r, uint32_t color, bool grey) {
    const Part* const content = FindPart(this, kContentPart);
    // The upper left corner of the rectangle decides. Inside the content its own colour is used,
    // if it has one, as it is what lies behind a cell; otherwise the base class paints.
    const bool isInside = content && DPtInRect(PackPoint({r.top, r.left}), &content->bounds);
    const uint32_t own = isInside && content->IsKindOf(kCosmeticClass) ? static_cast<const Cosmetic*>(content)->bgColor
                                                                       : uint32_t{kNoColor};
    if (own == kNoColor) return DDO::PaintBackground(r, color, grey);
    PaintRectOrGreyOut(r, own, grey);
}

// Sizes.

uint32_t IndexArray::OffsetBy(Point offset) {
    const uint32_t reply = DDO::OffsetBy(offset);
    DDO* const its = Element();
    return its && !reply ? its->OffsetBy(offset) : reply;
}
// An array grows by whole cells. One dimension grows only in the direction that it shows; a single cell can grow either
// way.
uint32_t IndexArray::GrowLimits(uint32_t options, GrowRecord& grow, bool passUp) {
    const uint32_t reply = DDO::GrowLimits(options, grow, passUp);
    const Part *const content = FindPart(this, kContentPart), *const frame = FindPart(this, kFramePart);
    if (!content || !frame || grow.growPart != frame || !Element()) return reply;
    const Point size = CellSize();
    grow.verticalStep = size.v;
    grow.horizontalStep = size.h;
    grow.modifiers |= GrowRecord::kDiscreteVertical | GrowRecord::kDiscreteHorizontal;
    // The least size is one cell plus whatever the frame has around the content. A frame 110 high
    // with a content of 100 and cells of 20 can shrink to 30.
    grow.minHeight = PinnedAdd16(size.v, RectHeight(&frame->bounds) - RectHeight(&content->bounds));
    grow.minWidth = PinnedAdd16(size.h, RectWidth(&frame->bounds) - RectWidth(&content->bounds));
    // More than one row means that the array shows as a column, which mustn't become wider, and
    // the other way round below.
    if (Dimensions() == 1 && lastCell.v > 0) grow.modifiers |= GrowRecord::kNoHorizontal;
    if (Dimensions() == 1 && lastCell.h > 0) grow.modifiers |= GrowRecord::kNoVertical;
    return reply;
}
// Shows as many cells as the content has room for. False: the array is gone.
bool IndexArray::ShowCellsThatFit() {
    const Part* const content = FindPart(this, kContentPart);
    if (!content || !Element()) return true;
    const Point size = CellSize();
    // Only whole cells count, and at least one remains: 70 pixels with cells of 20 hold three, so
    // the last is number 2.
    const auto last = [](int32_t room, int32_t cellSize) { return int16_t(std::max(room / cellSize - 1, 0)); };
    Point fits = {last(RectHeight(&content->bounds), size.v), last(RectWidth(&content->bounds), size.h)};
    if (Dimensions() == 1)
        (lastCell.v > lastCell.h || (lastCell.v == lastCell.h && fits.v >= fits.h) ? fits.h : fits.v) = 0;
    // The current cell must lie within the new grid before the grid shrinks. After a false result
    // the object is gone, so none of its members may be touched.
    if (!EnterCell({std::min(cell.v, fits.v), std::min(cell.h, fits.h)})) return false;
    lastCell = fits;
    return true;
}
uint32_t IndexArray::Size(const Rect* r, int32_t changedPart) {
    const Part* const content = FindPart(this, kContentPart);
    // Noted before the base class resizes the parts, to tell afterwards whether the content has
    // changed its size.
    const Rect old = content ? content->bounds : Rect();
    const uint32_t reply = DDO::Size(r, changedPart);
    const bool hasNewRoom =
        content && (RectHeight(&old) != RectHeight(&content->bounds) || RectWidth(&old) != RectWidth(&content->bounds));
    // ArraySizeContentToElement also arrives here through the frame. Its content is then an exact
    // multiple of the cell size, so counting the cells gives the same last cell again.
    if (!r && changedPart == kFramePart && !reply && hasNewRoom && !ShowCellsThatFit()) return kReplyFailed;
    PlaceElement();
    return reply;
}
static int16_t LastThatFits(int64_t last, int32_t pixels) {
    // Limits the number so that all cells together, one more than the last number, take at most
    // kMostCellPixels.
    return int16_t(std::clamp<int64_t>(last, 0, std::max(kMostCellPixels / pixels - 1, 0)));
}
uint32_t ArraySizeContentToElement(IndexArray* array) {
    Part *const content = FindPart(array, kContentPart), *const frame = FindPart(array, kFramePart);
    if (!content || !array->Element()) return 0;
    const Point size = array->CellSize();
    const Point last = {LastThatFits(array->lastCell.v, size.v), LastThatFits(array->lastCell.h, size.h)};
    // The element moves into the permitted range before the last cell is lowered, so the current
    // cell never exceeds it.
    array->GoToCell({std::min(array->cell.v, last.v), std::min(array->cell.h, last.h)});
    array->lastCell = last;
    const Rect old = content->bounds;
    // The content keeps its upper left corner. With its top at 10, last row 2 and cells 20 high,
    // its bottom goes to 70.
    const Rect wanted = {old.top, old.left, PinnedAdd16(old.top, (last.v + 1) * size.v),
                         PinnedAdd16(old.left, (last.h + 1) * size.h)};
    if (DEqualRect(&old, &wanted)) return 0;
    // Updated before and after the change, so that both the area that is given up and the area
    // that is gained are drawn.
    oUpdate(array, 0);
    // The content follows its frame where it has one.
    Part* const changed = frame ? frame : content;
    const Rect before = changed->bounds;
    Rect place = before;
    // The frame changes by the same number of pixels as the content, which keeps the space between
    // them.
    place.bottom = PinnedAdd16(place.bottom, wanted.bottom - old.bottom);
    place.right = PinnedAdd16(place.right, wanted.right - old.right);
    if (changed->Size(&place, 0) & kReplyFailed) return kReplyFailed;
    gPanelState.lastRect = before;
    const uint32_t reply = array->Size(nullptr, changed->partID);
    oUpdate(array, 0);
    return reply & kReplyFailed ? reply : kReplyResized | kReplyLookChanged;
}
uint32_t SetArrayVisibleSize(IndexArray* array, int32_t rows, int32_t columns) {
    const Point size = array->CellSize();
    const Part* const frame = FindPart(array, kFramePart);  // its edges must stay within the coordinates of panels
    const Rect& around = frame ? frame->bounds : array->bounds;
    const auto last = [](int64_t count, int32_t now, int32_t side, int32_t pixels) {
        // Counts from the present edge: with 100 pixels left and cells of 20, five more fit. The
        // result is at least 0, and the count is widened to 64 bits so that subtracting 1 can't
        // overflow.
        const int64_t most = std::max(now + (kMostCellPixels - side) / pixels, 0);
        return int16_t(std::clamp(count - 1, int64_t{0}, most));
    };
    const Point wanted = {last(rows, array->lastCell.v, around.bottom, size.v),
                          last(columns, array->lastCell.h, around.right, size.h)};
    if (wanted.v == array->lastCell.v && wanted.h == array->lastCell.h) return 0;
    const Point kept = {std::min(array->cell.v, wanted.v), std::min(array->cell.h, wanted.h)};
    // The number of a cell depends on the length of a row.
    const bool staysThere = kept.v == array->cell.v && wanted.h == array->lastCell.h;
    if (!staysThere && !array->LetGoOfElement()) return 0;
    // As in ShowCellsThatFit, the current cell is brought within the new size before the last cell
    // changes, and nothing more is touched on failure.
    if (!array->EnterCell(kept)) return 0;
    array->lastCell = wanted;
    return ArraySizeContentToElement(array);
}
uint32_t IndexArray::SetIndicator(bool indicator) {
    DDO* const its = Element();
    const uint32_t changed = its ? its->SetIndicator(indicator) : 0;
    // The element's new form may have other bounds, and with them the cell size, so content and
    // frame are fitted to the same cells again.
    if (changed) ArraySizeContentToElement(this);
    return changed | DDO::SetIndicator(indicator);
}

uint32_t IndexArray::Traverse(ObjTraversal& walk) {
    // The element is held in a member of its own, so it is added here to what the base class
    // visits.
    return TraverseWithMore<DDO>(this, walk, [this](auto goOn) { goOn(Element()); });
}
