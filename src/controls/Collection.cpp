/*
 * Shows sets and maps as a scrolling list. The list part can only draw arrays, so Members copies
 * the collection into an array of clusters that the control owns, and drawing, scrolling and
 * properties work on that copy. DisplayVal refills it when a value arrives, while kDisplayPending
 * makes the next use of Members refill it. A result of Members that isn't null also means that
 * List() finds the list, and some callers rely on this. After the list or the number of members
 * changes its size or visibility, FitFrame lays out the parts around them again.
 */
#include "controls/Collection.h"

#include <algorithm>
#include <new>
#include <string>

#include "controls/Array.h"
#include "controls/ArrayView.h"
#include "controls/TextBoxes.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/ResizeParts.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/ResourceManager.h"
#include "panelmenus/ShortcutMenus.h"
#include "qxrt/Errors.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDDataType.h"
#include "typedesc/InstrTypes.h"
#include "undo/Backups.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

// One C++ class serves all three heap classes. What differs between sets and maps is decided at
// run time from the type or the class number.
static HeapClassRegistration<CollectionDDO> gClasses[] = {
    {kCollectionClass, "Collection", kDDOClass, "DDO "},
    {kSetClass, "Set", kCollectionClass, "DDO "},
    {kMapClass, "Map", kCollectionClass, "DDO "},
};

BasicObject* CollectionDDO::Init(Point, int16_t) {
    DbgMsg(kDWarn) << "Sets and maps come with their panels";
    return nullptr;
}
// Null when the part is absent or isn't an array, so callers check before they use it.
IndexArray* CollectionDDO::List() const {
    Part* const part = FindPart(this, kElementPart);
    return ObjIsKindOf(part, kArrayClass) ? static_cast<IndexArray*>(part) : nullptr;
}
MgErr CollectionDDO::Dispose(int32_t mode) {
    // The pointer is cleared as the copy is deleted, so nothing the base class does meanwhile can
    // reach freed members.
    delete std::exchange(m_members, nullptr);
    return DDO::Dispose(mode);
}
MgErr CollectionDDO::CompleteCopy(BasicObject* source, int32_t mode) {
    // The members belong to one control and are deleted in its Dispose, so a copy must not share
    // them. It gets its own on the first call of Members.
    m_members = nullptr;
    return DDO::CompleteCopy(source, mode);
}

// Members.

static TDImpPtr MemberType(const TDImpPtr& type) {
    if (type.IsMapCollection()) return MapEntryClusterTD(type);
    if (!type.IsSetCollection()) return nullptr;
    return (MakeClusterTD() << GetEltTDRFromContainer(type)).Canonical();
}
TDImpPtr CollectionDDO::MembersType() const {
    const TDImpPtr member = MemberType(ObjGetTDR(this));
    return member ? MakeArrayTD(1, member).Canonical() : TDImpPtr();
}

// The controls in the list are saved without types: they follow from the type of the value.
static void GiveTypes(DDO* control, const TDImpPtr& type) {
    VirtualInstrument* const vi = HeapGetVI(control->heap);
    // A control that already has a type keeps it, but the walk still goes on to what it contains.
    // A failure to add the type ends the walk at this control.
    if (!type || !vi || (!control->typeDesc && gTypeManager->AddType(vi->Settings(), type, &control->typeDesc))) return;
    // A control that wraps another passes on the same type unchanged, and the walk continues in
    // the wrapped one only.
    if (BasicObject* const wrapped = GetWrappedDDO(control); ObjIsKindOf(wrapped, kDDOClass))
        return GiveTypes(static_cast<DDO*>(wrapped), type);
    if (ObjClassId(control) == kArrayClass && type.IsArray()) {
        if (DDO* const element = static_cast<IndexArray*>(control)->Element())
            GiveTypes(element, GetEltTDRFromContainer(type));
    }
    if (ObjClassId(control) != kClusterClass || !type.IsCluster()) return;
    const auto* const cluster = static_cast<const StdCluster*>(control);
    // The shorter of the two counts ends the loop, so a cluster with more controls than its type
    // has elements leaves the rest untyped.
    for (int32_t i = 0; i < cluster->ElementCount() && i < int32_t(type.NumElts()); i++) {
        BasicObject* const element = cluster->ElementAt(i);
        if (ObjIsKindOf(element, kDDOClass)) GiveTypes(static_cast<DDO*>(element), GetEltTDR(type, uint32_t(i)));
    }
}

// Calls copy(iterator, place) for each member, with the place of its cluster in the list.
template <class Collection, class CopyMember>
static MgErr CopyMembers(const Collection* from, QXLocalArray& to, const CopyMember& copy) {
    // An empty pointer stands for an empty collection and empties the list. Counts beyond the
    // range of int32_t are refused, because the array size is passed as one.
    const uint64_t count = from ? from->Size() : 0;
    if (count > INT32_MAX) return kErrNoMemory;
    if (const MgErr err = to.SetArraySize(int32_t(count))) return err;
    if (!count) return kErrNone;
    const QXArrayDataPtr clusters = to.ArrayElementPtr();
    auto* place = static_cast<uint8_t*>(clusters.data);
    // std::exchange hands out the present place and moves on by one cluster: with a stride of 16
    // the members go to offsets 0, 16, 32 and so on.
    return ForEachGElement(*from,
                           [&](GIterator at) { return copy(at, std::exchange(place, place + clusters.stride)); });
}
// Returns the members as array data for the list, refilled from value, or the last copy when value
// is null and no display is pending. The data stay the control's own, and a later refill can
// replace them. Null means there is no list, no collection type, no memory or a list of another
// layout.
void* CollectionDDO::Members(const void* value) {
    const TDImpPtr type = ObjGetTDR(this), all = MembersType();
    IndexArray* const list = List();
    if (!all || !list) return nullptr;
    // On first use the controls in the list get their types and the array is made. There is no
    // earlier copy to fall back on, so the shown value is fetched when the caller gave none.
    if (!m_members) {
        GiveTypes(list, all);
        m_members = new (std::nothrow) QXLocalArray(all);
        if (!value) value = ShownValueOf(this);
    }
    // The list reads the clusters by its own type, so a different layout would make it take wrong
    // bytes for members.
    if (!m_members || !HasSameLayout(ObjGetTDR(list), all)) return nullptr;
    if (objFlags & kDisplayPending && !value) value = ShownValueOf(this);
    if (!value) return m_members->data;
    // Cleared only once there is a value to copy. Until then the request stays, and the next call
    // tries again.
    objFlags &= ~kDisplayPending;
    MgErr err;
    const TDImpPtr& member = GetEltTDRFromContainer(all);
    const TDImpPtr& first = GetEltTDR(member, 0);
    if (type.IsMapCollection()) {
        // The value is a pointer to the collection, so value is read through once; CopyMembers
        // accepts the result even when it is null.
        const GMap* const map = *static_cast<GMap* const*>(value);
        const TDImpPtr& mapped = GetEltTDR(member, 1);
        // The key goes to the start of the cluster and the mapped value to the offset of element
        // 1, which depends on the type of the key and on alignment.
        err = CopyMembers(map, *m_members, [&, offset = member.EltOffset(1)](GIterator at, uint8_t* to) {
            const MgErr failed = first.CopyData(map->IterKey(at), to);
            return failed ? failed : mapped.CopyData(map->IterValue(at), to + offset);
        });
    } else {
        const GSet* const set = *static_cast<GSet* const*>(value);
        err = CopyMembers(set, *m_members,
                          [&](GIterator at, uint8_t* to) { return first.CopyData(set->IterElement(at), to); });
    }
    // A copy that failed midway would show members that were never filled in, so the list is
    // emptied instead.
    if (err) m_members->SetArraySize(0);
    return m_members->data;
}
void* CollectionDDO::DataPtr(BasicObject* object, int32_t mode) {
    if (!object || object == this) return DDO::DataPtr(object, mode);
    // Only the list has data among the parts; the others get null.
    return object == List() ? Members(nullptr) : nullptr;
}

// Looks.

void CollectionDDO::ShowSize(const void* value) {
    Part* const part = FindPart(this, kSizeLabelPart);
    const TDImpPtr type = ObjGetTDR(this);
    if (!ObjIsKindOf(part, kLabelClass) || !value || !type.IsCollection()) return;
    const GCollection* const collection = *static_cast<GCollection* const*>(value);
    constexpr int32_t kTexts = 16010;
    std::string text = GetAppIndString(kTexts, 1);
    const size_t place = text.find("%d");
    const std::string count = std::to_string(collection ? collection->Size() : 0);
    if (place == std::string::npos)
        text = count;
    else
        text.replace(place, 2, count);
    LStrHandle shown = nullptr;
    if (!LStrFromPtr(&shown, int32_t(text.size()), text.data())) static_cast<Label*>(part)->ShowText(**shown);
    DSDisposeHandle(reinterpret_cast<UHandle>(shown));
}
void CollectionDDO::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    const void* const value = data ? data : ShownValueOf(this);
    const IndexArray* const list = List();
    // In an array one control draws element after element, so the copy may hold the members of
    // another element and is refilled on each draw. Elsewhere the last copy serves, unless a
    // display is pending.
    void* const members = Members(!m_members || FindOwningArray(this) ? value : nullptr);
    ShowSize(value);
    const int32_t state = CheckDrawState(heap, mode);
    ForEachPartFromBack([&](BasicObject* part) {
        // Only the list receives the copied members; the other parts are drawn without data.
        if (!part->IsHidden() || gPanelState.drawEverything)
            DrawPart(this, part == list ? members : nullptr, part, state);
    });
    DrawMarks();
}
uint32_t CollectionDDO::DisplayVal(const void*, const void* value, int32_t form) {
    if (!value) return kReplyFailed;
    // The copy is refilled before the test for visibility, so a hidden control has the current
    // members when it is shown again.
    void* const members = Members(value);
    if (!ObjIsShown(this)) return 0;
    ShowSize(value);
    if (Part* const size = FindPart(this, kSizeLabelPart)) oUpdate(size, 0);
    // The list gets null as the old value because the previous members have just been overwritten
    // in the same array.
    return members ? List()->DisplayVal(nullptr, members, form) | kReplyRedrawn : uint32_t{kReplyRedrawn};
}

void CollectionDDO::GetRect(Rect* out, int32_t selector) {
    const Part* const frame = selector == 2 || selector == 5 ? FindPart(this, kFramePart) : nullptr;
    if (frame)
        *out = frame->bounds;
    else
        DDO::GetRect(out, selector);
}
// The number of members stands just above the list, the frame is around both, and the labels stay at its top.
uint32_t CollectionDDO::Size(const Rect* r, int32_t changedPart) {
    const uint32_t reply = DDO::Size(r, changedPart);
    if (!reply && (changedPart == kElementPart || changedPart == kSizeLabelPart)) FitFrame();
    return reply;
}
// Puts the number above the list, draws the frame around both and moves the labels along. The
// order matters: the number must be in place before the union, and the labels need the old top of
// the frame.
void CollectionDDO::FitFrame() {
    constexpr int16_t kMargin = 3;
    Part *const size = FindPart(this, kSizeLabelPart), *const frame = FindPart(this, kFramePart);
    const IndexArray* const list = List();
    if (!list || !frame) return;
    oUpdate(this, 0);
    Rect place = list->bounds;
    if (size && !size->IsHidden()) {
        // Leaves one pixel between the number and the list. With the list's top at 50 and the
        // number's bottom at 45, it moves down by 4 and ends at 49.
        size->OffsetBy({int16_t(list->bounds.top - 1 - size->bounds.bottom), 0});
        DUnionRect(&size->bounds, &place);
    }
    // Negative insets enlarge the rectangle, which gives a margin of 3 on each side.
    DInsetRect(&place, -kMargin, -kMargin);
    // Taken before the frame gets its new size, as its old top is lost then. If the top goes from
    // 30 to 34, label and caption move down by 4.
    const int16_t down = int16_t(place.top - frame->bounds.top);
    for (const int32_t id : {kLabelPart, kCaptionPart}) {
        Part* const name = FindPart(this, id);
        if (name && down) name->OffsetBy({down, 0});
    }
    frame->Size(&place, 0);
    bounds = UnionOfPartRects(this);
    oUpdate(this, 0);
}
// Shows or hides the number of members. The list makes room below the top of the frame.
uint32_t CollectionDDO::ToggleSizeLabel() {
    const Part* const frame = FindPart(this, kFramePart);
    // FitFrame moves the top of the frame, so the old one is noted first. If showing the number
    // raises the top from 100 to 85, the whole control then moves down by 15, and the list ends up
    // lower under an unmoved top.
    const int16_t top = frame ? frame->bounds.top : int16_t{0};
    const uint32_t reply = SetPartVisibleProperty(this, kSizeLabelPart, PartIsHidden(this, kSizeLabelPart));
    FitFrame();
    if (frame) OffsetBy({int16_t(top - frame->bounds.top), 0});
    oUpdate(this, 0);
    return reply;
}

// The user can do nothing with the list but scroll it.
uint32_t CollectionDDO::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    const uint32_t action = DDO::Mouse(tool, at, record);
    const bool changes = action == kTrackAction || action == kEventAction || action == kPopUpClickAction;
    if (tool.kind != kPressTool || !changes || record.partID != kElementPart) return action;
    const IndexArray* const list = List();
    const auto isOver = [&](const Part* part) {
        return part && !part->IsHidden() && DPtInRect(PackPoint(tool.where), &part->bounds);
    };
    for (const int32_t id : {kVerticalBarPart, kHorizontalBarPart, kIndexDisplayPart})
        if (list && isOver(FindPart(list, id))) return action;
    // The step ends at this control and the part number is cleared, so the press goes no further
    // into the elements.
    EndAtControl(at, this);
    record.partID = 0;
    return kSwallowedAction;
}

// Replaces the value by the default of its type and shows it. Without data, a collection type or a
// successful backup it fails and leaves the value alone.
uint32_t CollectionDDO::MakeEmpty() {
    QXDataPtr value = {ObjGetTDR(this), owner ? owner->DataPtr(this, kDataWritten) : nullptr};
    // The backup comes last in the test, so it is made only for a value that can be emptied, and
    // before Deflate gives up the old content.
    if (!value.data || !value.type.IsCollection() || BkUpDSObject(heap, this, 0)) return kReplyFailed;
    value.Deflate();
    const MgErr err = value.InitDefault();
    return err ? uint32_t{kReplyFailed} : kReplyValueChanged | DisplayObjNow(this, nullptr, value.data, 0);
}
// Runs once to build the menu and again to carry out the chosen item. The section is counted up in
// both passes, so that the items are looked for in the section where they were added.
uint32_t CollectionDDO::InternalPopUp(ActionRecord& record) {
    enum : int32_t { kEmptySet = 1592, kEmptyMap, kSizeLabel };
    const int32_t empty = ObjClassId(this) == kMapClass ? kEmptyMap : kEmptySet;
    IndexArray* const list = List();
    record.popUp.section++;
    if (BuildsShortcutMenu(record)) {
        AddShortcutSeparator(record);
        if (PartIsOperable(this)) AddShortcutItem(record, empty);
        if (FindPart(this, kSizeLabelPart))
            AddShortcutItem(record, kSizeLabel, true, !PartIsHidden(this, kSizeLabelPart));
        if (!list) return 0;
        OfferArrayBars(list, record);
        return 0;
    }
    const int32_t item = ChosenShortcutItem(record);
    // Whether the control can be operated is asked again here, not just when the menu was built.
    if (item == empty) return PartIsOperable(this) ? MakeEmpty() : 0;
    // Numbers other than those of this control are taken for items of the array bars and passed to
    // the list.
    const uint32_t reply = item == kSizeLabel ? ToggleSizeLabel() : list ? ToggleArrayBar(list, item) : 0;
    if (reply) FitFrame();
    return reply;
}

// Properties and methods.

namespace {

// Gives the control that shows one element of a member: 0 for the key or the set's element, 1 for
// the value in a map. Null if the list's element isn't a cluster or has too few controls.
BasicObject* ControlOfMember(const IndexArray* list, int32_t which) {
    const DDO* const member = list->Element();
    const auto* const cluster =
        member && ObjClassId(member) == kClusterClass ? static_cast<const StdCluster*>(member) : nullptr;
    return cluster && which < cluster->ElementCount() ? cluster->ElementAt(which) : nullptr;
}

}  // namespace

// Gives the member at the top of the list, converted to the type the program asks for. firstMember
// picks element 0 alone instead of the whole cluster.
uint32_t CollectionDDO::FirstVisibleProperty(bool firstMember, PropCall& call) {
    const TDImpPtr member = MemberType(ObjGetTDR(this));
    if (!member || !Members(nullptr) || !call.Value().data) return 0;
    const QXLocalValue none(member);
    const int32_t index = List()->View().first.empty() ? 0 : List()->View().first[0];
    // A list scrolled past its last member, or an empty one, gives a fresh value of the member
    // type. It lives in none, which must stay in scope until the conversion is done.
    const QXDataPtr whole =
        index >= 0 && index < m_members->ArrayElementCount() ? m_members->Element(index) : QXDataPtr(none);
    const QXDataPtr given = firstMember ? whole.Element(0) : whole;
    const MgErr err = given.type.CopyDataConvert(call.Value().type, given.data, call.Value().data);
    return err ? call.Fail(err) : 0;
}

uint32_t CollectionDDO::BarShowsProperty(bool isVertical, PropCall& call) {
    IndexArray* const list = List();
    if (!list) return 0;
    const int32_t bar = isVertical ? kVerticalBarPart : kHorizontalBarPart;
    if (!FindPart(list, bar)) return call.Fail(kErrNoPart);
    // Reading asks about the bar itself. A write that has an effect also fits the frame, since the
    // bars are part of the space the list takes up.
    if (call.IsRead()) return call.Give(!PartIsHidden(list, bar));
    const uint32_t reply = ShowArrayBar(list, isVertical, call.TakeBool());
    if (reply) FitFrame();
    return reply;
}
uint32_t CollectionDDO::MemberControl(int32_t which, PropCall& call) {
    IndexArray* const list = List();
    if (list) GiveTypes(list, MembersType());  // the panel may not have shown it yet
    return list ? PropertyOfSubObject(ControlOfMember(list, which), 5, call) : 0;
}
static uint32_t VisibleCount(CollectionDDO* control, PropCall& call) {
    IndexArray* const list = control->List();
    if (!list) return 0;
    // lastCell counts from 0: v = 4 and h = 0 mean five rows and one column, so five members.
    const int32_t rows = list->lastCell.v + 1, columns = list->lastCell.h + 1;
    if (call.IsRead()) return call.Give(rows * columns);
    const int32_t count = std::max(call.TakeInt32(), 1);
    call.partID = kElementPart;
    // A list with one column and no horizontal bar grows downwards, so 8 gives eight rows. Any
    // other layout becomes one row with that many columns.
    return columns == 1 && PartIsHidden(list, kHorizontalBarPart) ? SetArrayVisibleSize(list, count, 1)
                                                                  : SetArrayVisibleSize(list, 1, count);
}

// Parameters: the value to find, where to scroll without it, and for the answer whether it was found and which member
// shows first now.
uint32_t CollectionDDO::ScrollTo(bool firstMember, MethodCall& call) {
    enum Parameter : int32_t { kWanted = 1, kWithoutIt, kFound, kShown };
    enum WithoutIt : int32_t { kBefore = 0, kBehind = 1, kStay = 2 };
    const TDImpPtr type = ObjGetTDR(this);
    const void* const value = ShownValueOf(this);
    IndexArray* const list = List();
    // Members(value) refills the copy, so the search below runs over the present members, and
    // m_members is known to exist.
    if (!list || !value || !type.IsCollection() || call.count <= kWanted || !Members(value)) return 0;
    const auto parameter = [&call](int32_t i) {
        return i < call.count ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr();
    };
    const QXDataPtr wanted = parameter(kWanted);
    if (!wanted.data) return 0;
    const QXLocalValue none(MemberType(type));
    const QXLocalValue key(none.Element(0).type);
    // The wanted value is brought to the type of element 0, because the collection's comparison
    // expects that type on both sides.
    if (const MgErr err = wanted.type.CopyDataConvert(key.type, wanted.data, key.data)) return call.Fail(err);

    const auto count = int32_t(m_members->ArrayElementCount());
    int32_t low = 0, high = count;
    bool isThere = false;
    const TriStateCompareFunctor* order = nullptr;
    // The members were copied in the order of the collection, so its own comparison must guide the
    // search. With no members order stays null, but then the loop doesn't run.
    if (count && type.IsMapCollection()) order = &(*static_cast<GMap* const*>(value))->GetCompareFunctor();
    if (count && type.IsSetCollection()) order = &(*static_cast<GSet* const*>(value))->GetCompareFunctor();
    // With 10, 20 and 30 and a search for 25, middle is 1 and low becomes 2; then middle is 2 and
    // high becomes 2. low is then 2, the place of 30, and isThere is false.
    while (low < high) {  // find the first member that isn't less
        const int32_t middle = low + (high - low) / 2,
                      compared = order->Compare(m_members->Element(middle).Element(0).data, key.data);
        isThere |= !compared;
        if (compared < 0)
            low = middle + 1;
        else
            high = middle;
    }
    const QXDataPtr mode = parameter(kWithoutIt);
    // Without this parameter the list goes to the member before the gap.
    const int32_t withoutIt = mode.data ? mode.GetInt32() : int32_t{kBefore};
    std::vector<int32_t> first = list->View().first;
    const int32_t now = first.empty() ? 0 : first[0];
    // For 25 between 20 and 30, kBefore gives 1, kBehind gives 2 and kStay keeps the present
    // index. Another mode goes to the start.
    const int32_t place = isThere || withoutIt == kBehind ? low
                          : withoutIt == kBefore          ? low - 1
                          : withoutIt == kStay            ? now
                                                          : 0;
    // A value smaller than all members gives -1 with kBefore, and one larger than all gives count
    // with kBehind; both are brought back to a real member. An empty list gives 0.
    const int32_t index = std::clamp(place, 0, std::max(count - 1, 0));
    if (!first.empty()) {
        first[0] = index;
        list->SetFirstIndices(first);
    }
    // The answer is written only into a Boolean, as a single byte; parameters that were not passed
    // come back without data and are skipped.
    if (const QXDataPtr found = parameter(kFound); found.data && found.type.IsBoolean())
        *static_cast<uint8_t*>(found.data) = isThere;
    if (const QXDataPtr shown = parameter(kShown); shown.data) {
        // With no members there is nothing at index, so a fresh value of the member type is given.
        const QXDataPtr whole = count ? m_members->Element(index) : QXDataPtr(none);
        const QXDataPtr given = firstMember ? whole.Element(0) : whole;
        if (const MgErr err = given.type.CopyDataConvert(shown.type, given.data, shown.data)) return call.Fail(err);
    }
    oUpdate(this, 0);
    return kReplyRedrawn | kReplyLookChanged;
}

// The template argument chooses the variant: true means the vertical bar, or element 0 alone for
// FirstVisibleProperty. The last row therefore gives the element of a set wrapped in its cluster.
static constexpr PropRow kSetRows[] = {
    {0x4E879000, By<&CollectionDDO::MemberControl>},
    {0x4E879001, By<VisibleCount>},
    {0x4E879002, By<&CollectionDDO::BarShowsProperty, true>},
    {0x4E879003, By<&CollectionDDO::BarShowsProperty, false>},
    {0x4E879004, By<&CollectionDDO::FirstVisibleProperty, true>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x99FB800, 0x99FB803, By<PropertyAs, 0x4E879000u>},
    {0x99FB804, By<&CollectionDDO::FirstVisibleProperty, false>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
};
static constexpr PropRow kMapRows[] = {
    {0x16099800, 0x16099801, By<&CollectionDDO::MemberControl>},
    {0x16099802, By<VisibleCount>},
    {0x16099803, By<&CollectionDDO::BarShowsProperty, true>},
    {0x16099804, By<&CollectionDDO::BarShowsProperty, false>},
    {0x16099805, By<&CollectionDDO::FirstVisibleProperty, false>, kPropAnyType, kPropLookFlags | kPropReadOnlyFlag},
    {0x12558800, 0x12558805, By<PropertyAs, 0x16099800u>},
};
// Sets pass true, so the answer holds the bare element; maps pass false below and answer with key
// and value together.
static constexpr MethodRow kSetMethods[] = {
    {0x4E878C00, By<&CollectionDDO::ScrollTo, true>, kMethodForViewers},
    {0x99FB400, By<&CollectionDDO::ScrollTo, true>, kMethodForViewers},
};
static constexpr MethodRow kMapMethods[] = {
    {0x16099400, By<&CollectionDDO::ScrollTo, false>, kMethodForViewers},
    {0x12558400, By<&CollectionDDO::ScrollTo, false>, kMethodForViewers},
};
static const PropRows gSetProperties(kSetRefClass, kSetRows), gMapProperties(kMapRefClass, kMapRows);
static const MethodRows gSetMethods(kSetRefClass, kSetMethods), gMapMethods(kMapRefClass, kMapMethods);
