#include "controls/TabControl.h"

#include <algorithm>
#include <utility>

#include "controls/NumberEditing.h"
#include "controls/TabFocus.h"
#include "heapobjs/Above.h"
#include "heapobjs/Actions.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/DoitPaths.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/GiveToProgram.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjRecipe.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/Traversal.h"
#include "mgcore/MemoryManager.h"
#include "panel/Above.h"
#include "panel/KeyFocus.h"
#include "panes/Above.h"
#include "saveload/ObjectLoaders.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDAttributes.h"
#include "undo/Backups.h"
#include "windows/ClipScope.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"

static HeapClassRegistration<TabControl> gClass(kTabControlClass, "Tab Control", kDDOClass, "DDO ");

static const SaveField kFields[] = {
    Saved<&TabControl::pageList>("pageList", kSaveList),
    Saved<&TabControl::tdOffset>("tdOffset", kSaveInt32),
    SavedByClass("tabControlPageSelValue"),
    SavedByClass("tabControlPageInfoArray"),
};
const HeapObjSaveTable& TabControl::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &DDO::Table());
    return table;
}

// Loading, and copies.

namespace {

struct PageInfoLoader final : ISpecificObjectLoader {
    explicit PageInfoLoader(PageInfo& to) : ISpecificObjectLoader(nullptr, 0, Items()), page(to) {}
    static const SLTag* Items() {
        static const SLTag items[] = {{0, "itemFlags"}, {1, "caption"}, {2, "fg"}, {3, "bg"}, kEndOfTags};
        return items;
    }
    SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& item) override {
        switch (item.id) {
            case 0:
                return reader.ReadInt32(reinterpret_cast<int32_t*>(&page.flags));
            case 1: {
                LStrHandle text = nullptr;
                const SaveLoadErr err = reader.ReadLStr(&text);
                if (text) page.caption.assign(reinterpret_cast<const char*>((*text)->str), size_t((*text)->cnt));
                DSDisposeHandle(reinterpret_cast<UHandle>(text));
                return err;
            }
            case 2:
                return reader.ReadColor(&page.textColor);
            default:
                return reader.ReadColor(&page.backColor);
        }
    }
    PageInfo& page;
};
struct PageInfoArrayLoader final : IGenericArrayLoader {
    explicit PageInfoArrayLoader(std::vector<PageInfo>& to) : pages(to) {}
    SaveLoadErr SetSize(int32_t count) override {
        pages.assign(size_t(count), {});
        return kSLDone;
    }
    SaveLoadErr LoadElement(LoadFormat& reader, int32_t index) override {
        return PageInfoLoader(pages[size_t(index)]).Load(reader);
    }
    std::vector<PageInfo>& pages;
};

}  // namespace

// What is known of each page. A page without a record gets one, with the name that the value has for it.
std::vector<PageInfo>& TabControl::Pages() {
    if (!pages) pages = new std::vector<PageInfo>;
    const size_t known = pages->size(), count = size_t(PageCount());
    if (known == count) return *pages;
    pages->resize(count);
    const TDEnumImpPtr names = ObjGetTDR(this).GetEnum();
    const TabArray* const selector = Selector();
    for (size_t i = known; i < count; i++) {
        PageInfo& page = (*pages)[i];
        const ConstPStr name = names ? names->ItemName(uint32_t(i)) : nullptr;
        if (name) page.caption.assign(reinterpret_cast<const char*>(name + 1), name[0]);
        if (selector) page.textColor = selector->tabArrayFg, page.backColor = selector->tabArrayBg;
    }
    return *pages;
}
SaveLoadErr TabControl::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    int32_t unused;  // the number of the chosen page: the value has it, too
    if (tag.id == SaveTag("tabControlPageSelValue")) return load.reader.ReadInt32(&unused);
    if (tag.id != SaveTag("tabControlPageInfoArray")) return DDO::LoadObjectData(load, tag, field);
    if (!pages) pages = new std::vector<PageInfo>;
    return PageInfoArrayLoader(*pages).Load(load.reader);
}
MgErr TabControl::EndLoadData(HeapLoad& load) {
    Pages();
    return DDO::EndLoadData(load);
}
MgErr TabControl::Dispose(int32_t mode) {
    delete std::exchange(pages, nullptr);
    return DDO::Dispose(mode);
}
MgErr TabControl::CompleteCopy(BasicObject* source, int32_t mode) {
    const std::vector<PageInfo>* const its = std::exchange(pages, nullptr);
    if (const MgErr err = DDO::CompleteCopy(source, mode)) return err;
    if (its) pages = new std::vector<PageInfo>(*its);
    return kErrNone;
}
MgErr TabControl::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    if (ObjGetScratch(this)) return kErrNone;
    MgErr err = DDO::CopyToHeap(to, offset, flags);
    auto* const copy = static_cast<TabControl*>(ObjGetScratch(this));
    if (!copy) return err ? err : MgErr{kErrNoMemory};
    copy->pageList = err ? nullptr : NewObjList(to, PageCount(), kListClass, true);
    if (err || !copy->pageList) return err ? err : MgErr{kErrNoMemory};
    for (int32_t i = 0; i < PageCount() && !err; i++) {
        Page* const page = PageAt(i);
        if (!page || (err = page->CopyToHeap(to, offset, flags))) continue;
        BasicObject* const its = ObjGetScratch(page);
        if (!its) return kErrNoMemory;
        its->owner = copy;
        err = ObjListInsert(&copy->pageList, its, ObjList::kAtEnd);
    }
    return err;
}
void TabControl::RedirectToScratch() {
    pageList = static_cast<ObjList*>(oGetScratch(pageList));
    DDO::RedirectToScratch();
}

// Pages.

Page* TabControl::PageAt(int32_t index) const {
    BasicObject* const page = index >= 0 && index < PageCount() ? pageList->At(index) : nullptr;
    return ObjIsKindOf(page, kPageClass) && page->owner == this ? static_cast<Page*>(page) : nullptr;
}
TabArray* TabControl::Selector() const {
    Part* const part = FindPart(this, kTabPagePart);
    return ObjIsKindOf(part, kTabArrayClass) ? static_cast<TabArray*>(part) : nullptr;
}
static QXDataPtr ValueOf(const TabControl* control, int32_t mode) {
    auto* const object = const_cast<TabControl*>(control);
    return {ObjGetTDR(control), control->owner ? control->owner->DataPtr(object, mode) : nullptr};
}
// The first page from there on that isn't hidden, else the last one before it.
int32_t TabControl::NearestShownPage(int32_t page) const {
    const int32_t count = PageCount();
    const auto isShown = [this](int32_t i) { return !((*pages)[size_t(i)].flags & PageInfo::kHidden); };
    const int32_t known = pages ? std::min(count, int32_t(pages->size())) : 0;
    for (int32_t i = std::max(page, 0); i < known; i++)
        if (isShown(i)) return i;
    for (int32_t i = std::min(page, known); i-- > 0;)
        if (isShown(i)) return i;
    return std::clamp(page, 0, std::max(count - 1, 0));
}
int32_t TabControl::CurrentPage() const {
    const int32_t count = PageCount();
    if (!count) return -1;
    const QXDataPtr value = ValueOf(this, 3);
    const int32_t page = value.data && value.type.IsNumeric() ? value.GetInt32() : 0;
    return page >= 0 && page < count ? page : NearestShownPage(0);
}
uint32_t TabControl::SelectPage(int32_t page) {
    const int32_t before = CurrentPage();
    QXDataPtr value = ValueOf(this, 0);
    if (page == before || !PageAt(page) || !value.data || !value.type.IsNumeric()) return 0;
    const ObjWatcher self(this);
    const BasicObject* const focus = HeapExtension(heap)->keyFocus;
    if (focus && PageAt(before) && IsOwnerOf(PageAt(before), focus)) FinishKeyFocusEdit(heap);
    if (!self) return 0;
    if (BkUpDSObject(heap, this, 0)) return kReplyFailed;
    ValueOf(this, 0).SetInt32(page);
    Part* const display = FindPart(this, kValueDisplayPart);
    if (ShowsValueOf(this, display)) display->DisplayVal(nullptr, ValueOf(this, 0).data, 0);
    oUpdate(this, 0);
    return kReplyValueChanged | kReplyRedrawn;
}

int32_t PagesOfTabControl(const BasicObject* tabControl) {
    return static_cast<const TabControl*>(tabControl)->PageCount();
}
int32_t ObjectsOnPage(const BasicObject* tabControl, int32_t page) {
    const Page* const its = static_cast<const TabControl*>(tabControl)->PageAt(page);
    return its && its->zPlaneList ? its->zPlaneList->count : 0;
}
BasicObject* ObjectOnPage(const BasicObject* tabControl, int32_t page, int32_t index) {
    const Page* const its = static_cast<const TabControl*>(tabControl)->PageAt(page);
    return its ? its->ObjectAt(index) : nullptr;
}
BasicObject* PageOfTabAt(BasicObject* object, Point inWindow) {
    if (!ObjIsKindOf(object, kTabArrayClass) || !ObjIsKindOf(object->owner, kTabControlClass)) return nullptr;
    GlobalPointToOwningPane(object, &inWindow);
    return static_cast<TabControl*>(object->owner)->PageAt(static_cast<TabArray*>(object)->TabAt(inWindow));
}
bool IsCurrentPage(const BasicObject* page) {
    const TabControl* const tabs = ObjIsKindOf(page, kPageClass) ? static_cast<const Page*>(page)->Tabs() : nullptr;
    return !tabs || tabs->PageAt(tabs->CurrentPage()) == page;
}
void TurnToPage(BasicObject* page) {
    TabControl* const tabs = static_cast<Page*>(page)->Tabs();
    const uint32_t reply = tabs ? tabs->SelectPage(tabs->IndexOf(page)) : 0;
    BasicObject* const controller = reply & kReplyValueChanged ? GetOwningFPDCO(tabs) : nullptr;
    if (controller) DCOCheckReply(controller, reply);
}
uint32_t TabControl::LocateObject(ObjRecipe& place) {
    const int64_t wanted = place.indices.empty() ? -1 : place.indices[0];
    Page* const page = wanted >= 0 && wanted < PageCount() ? PageAt(int32_t(wanted)) : nullptr;
    if (!page) return 0;
    place.indices.erase(place.indices.begin());
    const ObjWatcher self(this);
    TurnToPage(page);
    TabArray* const row = self ? Selector() : nullptr;
    Part* const caption = row ? FindPart(row, kTabCaptionPart) : nullptr;  // the caption part serves all tabs
    if (!caption) return 1;
    for (const TabArray::Tab& tab : row->Layout())
        if (tab.page == wanted) caption->Size(&tab.place, 0);
    return 1;
}
bool IsPageEnabled(const BasicObject* page) {
    TabControl* const tabs = ObjIsKindOf(page, kPageClass) ? static_cast<const Page*>(page)->Tabs() : nullptr;
    const int32_t index = tabs ? tabs->IndexOf(page) : -1;
    return index < 0 || !(tabs->Pages()[size_t(index)].flags & (PageInfo::kDisabled | PageInfo::kGreyed));
}

// Values. The controls on the pages have their own.

// Brings a value to a page that shows: numbers of no page, and 0 when the first page is hidden, become that of the
// first page that shows.
static bool PinToShownPage(const TabControl* control, QXDataPtr value) {
    if (!value.data || !value.type.IsNumeric() || !control->PageCount()) return false;
    const int32_t page = value.GetInt32();
    if (page > 0 && page < control->PageCount()) return false;
    const int32_t shown = control->NearestShownPage(0);
    if (shown != page) value.SetInt32(shown);
    return shown != page;
}
void TabControl::ShowPageOfValue() {
    QXDataPtr value = ValueOf(this, 0);
    if (PinToShownPage(this, value) || !value.data || !value.type.IsNumeric() || !PageCount()) return;
    const int32_t page = value.GetInt32(), shown = NearestShownPage(page);
    if (shown != page) value.SetInt32(shown);
}
void ShowPagesOfValues(ObjectHeap* panel) {
    BroadcastCall(panel, [](BasicObject* object) {
        if (ObjClassId(object) == kTabControlClass && IsTopLevelDDO(object, true))
            static_cast<TabControl*>(object)->ShowPageOfValue();
    });
}

void* TabControl::DataPtr(BasicObject* object, int32_t mode) {
    const int32_t id = ObjIsKindOf(object, kPartClass) ? static_cast<const Part*>(object)->partID : 0;
    const bool isValue = !object || object == this || (id == kValueDisplayPart && object->owner == this);
    return isValue && owner && MayShareValue(this, object) ? owner->DataPtr(this, mode) : nullptr;
}
uint32_t TabControl::DisplayVal(const void* old, const void* value, int32_t) {
    if (!value) {
        DbgMsg(kDWarn) << "TabControl::DisplayVal: no execute data";
        return kReplyFailed;
    }
    const TDImpPtr type = ObjGetTDR(this);
    if (QXDataPtr own = ValueOf(this, 0); own.data == value) PinToShownPage(this, own);
    if (!ObjIsShown(this)) return 0;
    const auto pageIn = [&](const void* data) { return QXDataPtr{type, const_cast<void*>(data)}.GetInt32(); };
    if (old && type.IsNumeric() && pageIn(old) == pageIn(value) && !gPanelState.displayUnchanged) return 0;
    const ObjWatcher self(this);
    const BasicObject* const focus = HeapExtension(heap)->keyFocus;
    const int32_t shown = type.IsNumeric() ? pageIn(value) : -1;
    bool isAway = false;  // whether the focus is on a page that is hidden now
    for (int32_t i = 0; focus && shown >= 0 && i < PageCount(); i++)
        isAway |= i != shown && PageAt(i) && IsOwnerOf(PageAt(i), focus);
    if (isAway) FinishKeyFocusEdit(heap);
    if (!self) return 0;
    Part* const display = FindPart(this, kValueDisplayPart);
    if (ShowsValueOf(this, display)) display->DisplayVal(old, value, 0);
    oUpdate(this, 0);
    return 0;
}

// Enlarges the content as far as the objects on the pages need it.
uint32_t TabControl::FitToPages() {
    constexpr int32_t kMargin = 5;
    Part* const content = objFlags & kFitsPages ? FindPart(this, kContentPart) : nullptr;
    Rect all = {};
    for (int32_t i = 0; content && i < PageCount(); i++) {
        const Page* const page = PageAt(i);
        for (int32_t j = 0; page && page->zPlaneList && j < page->zPlaneList->count; j++) {
            Rect one = {};
            if (BasicObject* const object = page->ObjectAt(j)) object->GetRect(&one, 0);
            if (!DEmptyRect(&one)) DUnionRect(&one, &all);
        }
    }
    if (DEmptyRect(&all)) return 0;
    all = {PinnedAdd16(all.top, -kMargin), PinnedAdd16(all.left, -kMargin), PinnedAdd16(all.bottom, kMargin),
           PinnedAdd16(all.right, kMargin)};
    const Rect old = content->bounds;
    if (!(objFlags & kFitsPagesExactly)) DUnionRect(&old, &all);
    const int32_t least = Selector() ? Selector()->LengthOfArrows() : 0;
    all.bottom = std::max(all.bottom, PinnedAdd16(all.top, least));
    all.right = std::max(all.right, PinnedAdd16(all.left, least));
    if (DEqualRect(&all, &old)) return 0;
    oUpdate(this, 0);
    if (content->Size(&all, 0) & kReplyFailed) return kReplyFailed;
    gPanelState.lastRect = old;
    const uint32_t failed = Size(nullptr, kContentPart) & kReplyFailed;
    oUpdate(this, 0);
    return failed | kReplyResized | kReplyRedrawn;
}

// Drawing.

uint32_t TabControl::OffsetBy(Point offset) {
    uint32_t reply = DDO::OffsetBy(offset);
    for (int32_t i = 0; i < PageCount() && !reply; i++)
        if (Page* const page = PageAt(i)) reply = page->OffsetBy(offset);
    return reply;
}
void TabControl::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    const int32_t state = ObjBlinkDrawState(this, CheckDrawState(heap, mode)), current = CurrentPage();
    Page* const page = PageAt(current);
    ForEachPartFromBack([&](BasicObject* object) {
        if (object->IsHidden() && !gPanelState.drawEverything) return;
        const int32_t id = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object)->partID : 0;
        const bool showsValue = id == kValueDisplayPart && ShowsValueOf(this, object);
        if (id != kContentPart) return DrawPart(this, showsValue ? data : nullptr, object, state);
        const Rect& content = static_cast<const Part*>(object)->bounds;
        const ClipScope clip(content);
        if (page) page->Draw(nullptr, mode);
        if (page && Pages()[size_t(current)].flags & PageInfo::kGreyed)
            PaintRectOrGreyOut(content, GetObjCanvasColor(this, kCanvasColor), true);
    });
    DrawMarks();
}
void TabControl::CalcCoordSystemClipRect(BasicObject* child, Rect* clip) {
    DDO::CalcCoordSystemClipRect(this, clip);
    const Part* const content = child && IsDirectPart(this, child) ? nullptr : FindPart(this, kContentPart);
    if (content && child != this) DSectRect(clip, &content->bounds, clip);
}

// The mouse, keys and other actions.

uint32_t TabControl::Mouse(const ToolRecord& tool, DoitStep at, ActionRecord& record) {
    if (!at || IsHidden()) return 0;
    const int32_t current = CurrentPage();
    Page* const page = PageAt(current);
    const Part* const content = page ? FindPart(this, kContentPart) : nullptr;
    if (!content || !DPtInRect(PackPoint(tool.where), &content->bounds)) return DDO::Mouse(tool, at, record);
    const ActionRecord before = record;
    const ObjWatcher self(this);
    const uint32_t action = page->Mouse(tool, at.Next(), record);
    if (!self) return kSwallowedAction;
    if (!action) {
        record = before;
        return DDO::Mouse(tool, at, record);
    }
    *at = {this, kDDOKind, kElementOfList, current};
    const bool isIdle = tool.kind & 1;
    if (isIdle || HeapTakesAllInput(heap) || (IsPageEnabled(page) && !ObjIsDisabled(this, true))) return action;
    EndAtControl(at, this);
    return kSwallowedAction;
}
// The display with the page's number can choose pages, too.
uint32_t TabControl::DoitOfPart(DoitStep at, uint32_t action, ActionRecord& record) {
    const ObjWatcher self(this);
    const uint32_t reply = DDO::Doit(at, action, record);
    if (!self || !(reply & kReplyValueChanged) || !PageCount()) return reply;
    QXDataPtr value = ValueOf(this, 0);
    const int32_t page = value.data && value.type.IsNumeric() ? value.GetInt32() : 0;
    if (value.data && !PageAt(page)) value.SetInt32(std::clamp(page, 0, PageCount() - 1));
    oUpdate(this, 0);
    return reply;
}
// When Tab leads from the tabs through the page and on, Shift and Tab lead back the same way.
uint32_t TabControl::FocusPageThenTabs(ActionRecord& record) {
    const ObjWatcher self(this);
    const uint32_t reply = FocusOnPage(this, false, record);
    const bool isTurn = self && reply & kReplyNotTaken && !(objFlags & kTakesFocusKeys);
    return isTurn ? TakeFocusFromInside(this, reply) | kReplyTrackOn : reply;
}
uint32_t TabControl::PassFocusThroughPage(DoitStep at, ActionRecord& record) {
    const bool isBackward = record.event.input.virtualKey == vkFocusBackward;
    if (isBackward && HeapExtension(heap)->keyFocus != this) return FocusPageThenTabs(record);
    const ObjWatcher self(this);
    const uint32_t reply = DDO::Doit(at, kEventAction, record);
    return isBackward || !self || !(reply & kReplyNotTaken) ? reply : FocusOnPage(this, false, record);
}
uint32_t TabControl::TakeOwnKey(DoitStep at, TabArray* row, ActionRecord& record) {
    const uint16_t key = record.event.input.virtualKey;
    if (key == vkLeft || key == vkRight)
        return SelectPage(row->NextPage(key == vkRight ? 1 : -1, true)) | kReplyTrackOn;
    const bool isTab = key == vkFocusForward || key == vkFocusBackward;
    if (isTab && objFlags & kPassesFocusOn) return PassFocusThroughPage(at, record);
    if (key != vkFocusInto) return DDO::Doit(at, kEventAction, record);
    record.event.input.virtualKey = vkFocusForward;
    return FocusOnPage(this, true, record);
}
// Keys may do no more on a page than the mouse. Those that lead to something there show the page, if the user may
// choose it. But a program may choose who gets the keys once the control shows.
uint32_t TabControl::ComeToPage(int32_t index, uint16_t leadingKey) {
    const bool isEnabled = IsPageEnabled(PageAt(index)) && !ObjIsDisabled(this, true);
    if (!isEnabled && !HeapTakesAllInput(heap)) return kReplyNotTaken;
    if (ObjIsHidden(this, true)) return leadingKey == vkAttrFocus ? 0 : uint32_t{kReplyNotTaken};
    if (index == CurrentPage()) return 0;
    const bool mayShow = leadingKey && !(Pages()[size_t(index)].flags & PageInfo::kNoChoice);
    return mayShow ? SelectPage(index) : uint32_t{kReplyNotTaken};
}
uint32_t TabControl::DoitOnPage(DoitStep at, uint32_t action, ActionRecord& record) {
    Page* const page = PageAt(int32_t(at->index));
    const DoitStep next = at.Peek();
    if (!page || !next || next->object != page) {
        DbgMsg(kDWarn) << "an action is for page " << at->index << " of a tab control, which it doesn't have";
        return 0;
    }
    const bool isKey = action == kEventAction && IsKey(record.event), isForPage = next->part == kObjectItself;
    const uint16_t key = record.event.input.virtualKey;
    const bool leadsHere = isKey && !isForPage && (key == vkHotKeyFocus || key == vkAttrFocus);
    const bool operates = leadsHere || action == kToggleAction || action == kStepUpAction || action == kStepDownAction;
    const ObjWatcher self(this);
    // Other keys, such as those that end an edit, may still come for a page after a program has chosen another one.
    const uint32_t shown = operates ? ComeToPage(int32_t(at->index), leadsHere ? key : 0) : 0;
    if (!self || shown & kReplyNotTaken) return shown;
    uint32_t reply = page->Doit(next, action, record);
    if (isForPage) return reply;
    // Values and sizes of objects on the page aren't those of the tab control.
    constexpr uint32_t kNewSize = kReplyResized | kReplyNewPageBounds;
    const bool mayFit = self && reply & kNewSize && !(reply & kReplyFailed);
    reply = (reply & ~(kNewSize | kReplyValueChanged)) | shown;
    if (mayFit) reply |= FitToPages();
    if (!self || !isKey || leadsHere || !(reply & kReplyNotTaken)) return reply;
    if (reply & kReplyKeyUsed) return TakeFocusFromInside(this, reply);
    if (!(objFlags & kPassesFocusOn)) return FocusOnPage(this, true, record);
    return key == vkFocusBackward ? FocusPageThenTabs(record) : FocusOnPage(this, false, record);
}
uint32_t TabControl::Doit(DoitStep at, uint32_t action, ActionRecord& record) {
    if (!at) return 0;
    if (at->part == kElementOfList) return DoitOnPage(at, action, record);
    const bool isOwnKey = action == kEventAction && IsKey(record.event) && at->part == kObjectItself;
    TabArray* const row = isOwnKey && CanOperateForAction(this, action, record) ? Selector() : nullptr;
    return row ? TakeOwnKey(at, row, record) : DoitOfPart(at, action, record);
}
uint32_t TabControl::Message(int32_t code, ObjMessage& message) {
    const ObjWatcher self(this);
    uint32_t reply = DDO::Message(code, message);
    for (int32_t i = 0; self && i < PageCount() && !(reply & kReplyEndsMessage); i++)
        if (Page* const page = PageAt(i)) reply |= page->Message(code, message) & ~uint32_t{kReplyResized};
    return reply;
}
uint32_t TabControl::Traverse(ObjTraversal& walk) {
    return TraverseWithMore<DDO>(this, walk, [this](auto goOn) {
        for (int32_t i = 0; i < PageCount(); i++)
            if (!goOn(PageAt(i))) return;
    });
}
