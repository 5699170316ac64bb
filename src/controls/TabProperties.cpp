// What programs can ask of tab controls and their pages, and change in them.
#include <algorithm>
#include <string>
#include <vector>

#include "controls/Ring.h"
#include "controls/TabControl.h"
#include "heapobjs/Above.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjWatcher.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/TextProperties.h"
#include "panel/KeyFocus.h"
#include "panes/PaneObjects.h"
#include "qxrt/Errors.h"
#include "tdcore/TDAttributes.h"

static uint32_t FlagProperty(BasicObject* shown, uint32_t* flags, uint32_t bit, bool meansClear, PropCall& call) {
    if (call.IsRead()) return call.Give(bool(*flags & bit) != meansClear);
    const uint32_t wanted = call.TakeBool() != meansClear ? *flags | bit : *flags & ~bit;
    if (wanted == *flags) return 0;
    oUpdate(shown, 0);
    *flags = wanted;
    oUpdate(shown, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
static uint32_t ColorProperty(BasicObject* shown, uint32_t* color, PropCall& call) {
    if (call.IsRead()) return call.Give(int32_t(*color));
    const auto wanted = uint32_t(call.TakeInt32());
    if (!IsPenColor(wanted)) return call.Fail(kErrBadValue);
    if (wanted == *color) return 0;
    *color = wanted;
    oUpdate(shown, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
static uint32_t ColorsProperty(BasicObject* shown, uint32_t* fore, uint32_t* back, PropCall& call) {
    auto newFore = int32_t(*fore), newBack = int32_t(*back);
    if (call.IsRead()) return GivePair(call, kWholePair, newFore, newBack);
    TakePair(call, kWholePair, &newFore, &newBack);
    if (!IsPenColor(uint32_t(newFore)) || !IsPenColor(uint32_t(newBack))) return call.Fail(kErrBadValue);
    if (uint32_t(newFore) == *fore && uint32_t(newBack) == *back) return 0;
    *fore = uint32_t(newFore);
    *back = uint32_t(newBack);
    oUpdate(shown, 0);
    return kReplyRecolored | kReplyRedrawn;
}
static int32_t PlaceOnPanel(const BasicObject* control) {  // in the order of its panel's controls
    const BasicObject* const controller = GetOwningFPDCO(control);
    return controller ? static_cast<const FPDCO*>(controller)->GetDCOIndex() : -1;
}
static uint32_t GiveText(const std::string& text, PropCall& call) {
    const MgErr err = call.prop->data ? call.Value().SetString(text) : MgErr{kErrNone};
    return err ? call.Fail(err) : 0;
}

// The number's display lists the pages, too: the user can choose the same ones there.
static void ShowChoicesInDisplay(TabControl* tabs) {
    Part* const display = FindPart(tabs, kValueDisplayPart);
    if (!ObjIsKindOf(display, kRingClass)) return;
    auto* const ring = static_cast<StdRing*>(display);
    const std::vector<PageInfo>& pages = tabs->Pages();
    if (ring->SyncRingItemCount()) return;
    for (int32_t i = 0; i < std::min(ring->RingItemCount(), int32_t(pages.size())); i++)
        ring->DisableItem(i, pages[size_t(i)].flags & PageInfo::kNoChoice);
}

uint32_t Page::Property(PropCall& call) {
    enum Id : uint32_t {
        kEnabledState = 0x18044C00,
        kIsVisible,
        kControls,
        kDecorations,
        kAllObjects,
        kCaption,
        kName,
        kDescription,
        kTipStrip,
        kHasOwnCaption,
        kBothColors,
        kTextColor,
        kBackColor,
        kControlsByLayer,
    };
    TabControl* const tabs = Tabs();
    const int32_t index = tabs ? ObjListSearch(tabs->pageList, this) : -1;
    const uint32_t id = call.Id();
    if (index < 0 || id < kEnabledState || id > kControlsByLayer) return HandleObjectProperty(this, call);
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrVIKind);
    PageInfo& its = tabs->Pages()[size_t(index)];
    const auto nameInValue = [&] {
        const TDEnumImpPtr names = ObjGetTDR(tabs).GetEnum();
        const ConstPStr name = names ? names->ItemName(uint32_t(index)) : nullptr;
        return name ? std::string(reinterpret_cast<const char*>(name + 1), name[0]) : std::string();
    };
    switch (id) {
        case kEnabledState: {
            constexpr uint32_t kStates[] = {0, PageInfo::kDisabled, PageInfo::kGreyed};
            const uint32_t now = its.flags & (PageInfo::kDisabled | PageInfo::kGreyed);
            if (call.IsRead()) return call.Give(now & PageInfo::kGreyed ? 2 : now ? 1 : 0);
            const int32_t state = call.TakeInt32();
            if (state < 0 || state > 2) return call.Fail(kErrBadValue);
            if (kStates[state] == now) return 0;
            const ObjWatcher lives(this);
            const BasicObject* const focus = HeapExtension(heap)->keyFocus;
            if (state && focus && IsOwnerOf(this, focus)) FinishKeyFocusEdit(heap);  // nobody types there any more
            if (!lives) return 0;
            its.flags = (its.flags & ~now) | kStates[state];
            ShowChoicesInDisplay(tabs);
            oUpdate(tabs, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kIsVisible: {
            const bool isCurrent = tabs->CurrentPage() == index;
            const uint32_t reply = FlagProperty(tabs, &its.flags, PageInfo::kHidden, true, call);
            if (reply) ShowChoicesInDisplay(tabs);
            // The user sees the nearest one instead.
            return reply && isCurrent ? reply | tabs->SelectPage(tabs->NearestShownPage(index)) : reply;
        }
        case kControls: {
            std::vector<BasicObject*> found;
            CollectObjects(zPlaneList, ListedObjects::kNoDecorations, &found);
            std::stable_sort(found.begin(), found.end(),
                             [](const auto* a, const auto* b) { return PlaceOnPanel(a) < PlaceOnPanel(b); });
            return GiveObjRefs(found, call);
        }
        case kControlsByLayer:
            return ListedObjectsProperty(zPlaneList, ListedObjects::kNoDecorations, call);
        case kDecorations:
            return ListedObjectsProperty(zPlaneList, ListedObjects::kDecorations, call);
        case kAllObjects:
            return ListedObjectsProperty(zPlaneList, ListedObjects::kAll, call);
        case kDescription:
        case kTipStrip:
            return HelpTextProperty(this, id == kDescription ? kDescriptionText : kTipStripText, call);
        case kCaption: {
            if (call.IsRead()) return GiveText(its.caption, call);
            std::string caption;
            if (!(its.flags & PageInfo::kOwnCaption)) return call.Fail(kErrBadValue);
            if (const MgErr err = call.Value().GetString(&caption)) return call.Fail(err);
            if (caption == its.caption) return 0;
            its.caption = caption;
            oUpdate(tabs, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kName:
            return call.IsRead() ? GiveText(nameInValue(), call) : call.Fail(kErrNotServed);
        case kHasOwnCaption: {
            const uint32_t reply = FlagProperty(tabs, &its.flags, PageInfo::kOwnCaption, false, call);
            if (reply && !(its.flags & PageInfo::kOwnCaption)) its.caption = nameInValue();
            return reply;
        }
        case kBothColors:
            return ColorsProperty(tabs, &its.textColor, &its.backColor, call);
        case kTextColor:
            return ColorProperty(tabs, &its.textColor, call);
        case kBackColor:
            return ColorProperty(tabs, &its.backColor, call);
        default:
            return HandleObjectProperty(this, call);
    }
}
uint32_t Page::Method(MethodCall& call) {
    constexpr uint32_t kFirstOfEditor = 0x18044800, kReorder = 0x18044803, kOfControls = 0x06327400;
    if (call.id == kReorder) return ReorderObjects(this, &zPlaneList, call);
    const bool isOfEditor = (call.id >= kFirstOfEditor && call.id < kReorder) || call.id == kOfControls;
    return call.Fail(isOfEditor ? kErrNotWhileRunning : MgErr{kErrNoObjectProperty});
}

// Which of four flags the row has. What is none of them stands for the first.
template <class Set>
static uint32_t OneOfFlagsProperty(const TabArray* row, const uint32_t (&flags)[4], PropCall& call, Set set) {
    int32_t now = 0;
    for (int32_t i = 3; i > 0; i--)
        if (row->objFlags & flags[i]) now = i;
    if (call.IsRead()) return call.Give(now);
    int32_t wanted = call.TakeInt32();
    if (wanted < 0 || wanted > 3) wanted = 0;
    if (wanted == now) return 0;
    set(flags[wanted]);
    return kReplyLookChanged | kReplyRedrawn | kReplyResized;
}
// Only tabs that all have one size can get another one.
static uint32_t TabSizeProperty(TabControl* tabs, PropPair which, PropCall& call) {
    TabArray* const row = tabs->Selector();
    const Point size = row->SizeOfTab(tabs->CurrentPage());
    const bool isLevel = row->objFlags & TabArray::kLevel;
    int32_t length = isLevel ? size.h : size.v, thick = isLevel ? size.v : size.h;
    if (call.IsRead()) return GivePair(call, which, length, thick);
    if (!(row->objFlags & TabArray::kFixedTabs)) return call.Fail(kErrBadValue);
    length = row->tabWidth;  // they may show longer, where they fill the row
    TakePair(call, which, &length, &thick);
    const int32_t room = isLevel ? RectWidth(&row->frontRow) : RectHeight(&row->frontRow);
    if (length < 1 || thick < 1 || thick > INT16_MAX) return call.Fail(kErrBadValue);
    oUpdate(tabs, 0);
    row->tabWidth = std::min(length, room);
    Rect& place = row->frontRow;
    if (row->objFlags & TabArray::kOnTop)
        place.top = PinnedAdd16(place.bottom, -thick);
    else if (row->objFlags & TabArray::kAtLeft)
        place.left = PinnedAdd16(place.right, -thick);
    else if (row->objFlags & TabArray::kAtBottom)
        place.bottom = PinnedAdd16(place.top, thick);
    else
        place.right = PinnedAdd16(place.left, thick);
    oUpdate(tabs, 0);
    return kReplyLookChanged | kReplyRedrawn;
}

static bool PageWouldBeTooSmall(const TabArray* row, PropPair which, const PropCall& call) {
    if (call.IsRead()) return false;
    const int32_t least = std::max(row->LengthOfArrows(), 1);
    int32_t width = least, height = least;
    TakePair(call, which, &width, &height);
    return width < least || height < least;
}

uint32_t TabControl::Property(PropCall& call) {
    enum Id : uint32_t {
        kShowsSelector = 0x3E91000,
        kPages,
        kSizing = 0x24DEB400,
        kTabSize,
        kSeveralRows,
        kFillsRow,
        kContentSize,
        kContentWidth,
        kContentHeight,
        kTabWidth,
        kTabHeight,
        kColors,
        kTextColor,
        kBackColor,
        kOwnColors,
        kFitsContent,
        kShowsTabs,
        kShowsValue,
        kTabContents,
        kSide,
        kPassesFocus,
    };
    const uint32_t id = call.Id();
    TabArray* const row = Selector();
    const bool isOwn = id == kShowsSelector || id == kPages || (id >= kSizing && id <= kPassesFocus);
    if (!isOwn) return DDO::Property(call);
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);
    if (id == kPages) {
        if (!call.IsRead()) return call.Fail(kErrReadOnly);
        std::vector<BasicObject*> found;
        for (int32_t i = 0; i < PageCount(); i++)
            if (Page* const page = PageAt(i)) found.push_back(page);
        return GiveObjRefs(found, call);
    }
    if (!row) return call.Fail(kErrNoPart);
    switch (id) {
        case kShowsSelector:
        case kShowsTabs:
            if (call.IsRead()) return call.Give(row->ShowsTabs());
            if (call.TakeBool() == row->ShowsTabs()) return 0;
            row->ShowTabs(call.TakeBool());
            return kReplyLookChanged | kReplyRedrawn | kReplyResized;
        case kSizing: {
            constexpr uint32_t kModes[] = {0, TabArray::kWidestTab, TabArray::kFixedTabs};
            const uint32_t now = row->objFlags & (TabArray::kWidestTab | TabArray::kFixedTabs);
            if (call.IsRead()) return call.Give(now & TabArray::kFixedTabs ? 2 : now ? 1 : 0);
            const int32_t mode = call.TakeInt32();
            if (mode < 0 || mode > 2) return call.Fail(kErrBadValue);
            if (kModes[mode] == now) return 0;
            const uint32_t others = row->objFlags & ~now;
            if (mode == 2) {  // at first as long as the longest one
                row->objFlags = (others & ~uint32_t{TabArray::kFillsRow}) | TabArray::kWidestTab;
                const Point size = row->SizeOfTab(CurrentPage());
                row->tabWidth = others & TabArray::kLevel ? size.h : size.v;
                row->objFlags = others | now;
            }
            row->SetFlags(others | kModes[mode]);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kSeveralRows:
            return FlagProperty(this, &row->objFlags, TabArray::kSeveralRows, false, call);
        case kFillsRow:
            return FlagProperty(this, &row->objFlags, TabArray::kFillsRow, false, call);
        case kContentSize:
        case kContentWidth:
        case kContentHeight:
            if (PageWouldBeTooSmall(row, PropPair(id - kContentSize), call)) return call.Fail(kErrBadValue);
            return PartSizeProperty(this, kContentPart, 0, PropPair(id - kContentSize), call);
        case kTabSize:
        case kTabWidth:
        case kTabHeight:
            return TabSizeProperty(this,
                                   id == kTabSize    ? kWholePair
                                   : id == kTabWidth ? kFirstOfPair
                                                     : kSecondOfPair,
                                   call);
        case kColors:
            return ColorsProperty(this, &row->tabArrayFg, &row->tabArrayBg, call);
        case kOwnColors:
            return FlagProperty(this, &row->objFlags, TabArray::kOwnColors, false, call);
        case kFitsContent: {
            const uint32_t reply = FlagProperty(this, &objFlags, kFitsPages, false, call);
            return reply ? reply | FitToPages() : 0;
        }
        case kPassesFocus:
            return FlagProperty(this, &objFlags, kPassesFocusOn, false, call);
        case kShowsValue: {
            const Part* const display = FindPart(this, kValueDisplayPart);
            if (!display) return call.Fail(kErrNoPart);
            if (call.IsRead()) return call.Give(!display->IsHidden());
            return SetPartVisibleProperty(this, kValueDisplayPart, call.TakeBool());
        }
        case kTabContents: {
            constexpr uint32_t kModes[] = {TabArray::kCaptionsOnly, TabArray::kImagesOnly, TabArray::kImageBehind,
                                           TabArray::kImageBefore};
            return OneOfFlagsProperty(row, kModes, call, [row](uint32_t mode) {
                row->SetFlags((row->objFlags & ~uint32_t{TabArray::kContents}) | mode);
                row->FitThickness();
            });
        }
        case kSide: {
            constexpr uint32_t kSides[] = {TabArray::kOnTop, TabArray::kAtBottom, TabArray::kAtLeft,
                                           TabArray::kAtRight};
            return OneOfFlagsProperty(row, kSides, call, [row](uint32_t side) { row->MoveTo(side); });
        }
        case kTextColor:
            return ColorProperty(this, &row->tabArrayFg, call);
        case kBackColor:
            return ColorProperty(this, &row->tabArrayBg, call);
        default:
            return DDO::Property(call);
    }
}
