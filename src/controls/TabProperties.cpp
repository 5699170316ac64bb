// What programs can ask of tab controls and their pages, and change in them.
#include <algorithm>
#include <string>
#include <vector>

#include "controls/TabControl.h"
#include "editor/osupport.h"
#include "heapobjs/PropCall.h"
#include "panel/ObjectRefArrays.h"
#include "panel/PartProperties.h"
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
    if (!IsPenColor(wanted)) return call.Fail(kPropBadValue);
    if (wanted == *color) return 0;
    *color = wanted;
    oUpdate(shown, 0);
    return kReplyLookChanged | kReplyRedrawn;
}
static uint32_t GiveText(const std::string& text, PropCall& call) {
    const MgErr err = call.prop->data ? call.Value().SetString(text) : MgErr{kErrNone};
    return err ? call.Fail(err) : 0;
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
        kHasOwnCaption = 0x18044C09,
        kTextColor = 0x18044C0B,
        kBackColor,
    };
    constexpr MgErr kRefusesChange = 1035;
    TabControl* const tabs = Tabs();
    const int32_t index = tabs ? ObjListSearch(tabs->pageList, this) : -1;
    const uint32_t id = call.Id();
    if (index < 0 || id < kEnabledState || id > kBackColor) return HandleObjectProperty(this, call);
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kRefusesChange);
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
            if (state < 0 || state > 2) return call.Fail(kPropBadValue);
            if (kStates[state] == now) return 0;
            its.flags = (its.flags & ~now) | kStates[state];
            oUpdate(tabs, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kIsVisible: {
            const bool isCurrent = tabs->CurrentPage() == index;
            const uint32_t reply = FlagProperty(tabs, &its.flags, PageInfo::kHidden, true, call);
            // The user sees the nearest one instead.
            return reply && isCurrent ? reply | tabs->SelectPage(tabs->NearestShownPage(index)) : reply;
        }
        case kControls:
            return ListedObjectsProperty(zPlaneList, ListedObjects::kNoDecorations, call);
        case kDecorations:
            return ListedObjectsProperty(zPlaneList, ListedObjects::kDecorations, call);
        case kAllObjects:
            return ListedObjectsProperty(zPlaneList, ListedObjects::kAll, call);
        case kCaption: {
            if (call.IsRead()) return GiveText(its.caption, call);
            std::string caption;
            if (!(its.flags & PageInfo::kOwnCaption)) return call.Fail(kPropBadValue);
            if (const MgErr err = call.Value().GetString(&caption)) return call.Fail(err);
            if (caption == its.caption) return 0;
            its.caption = caption;
            oUpdate(tabs, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kName:
            return call.IsRead() ? GiveText(nameInValue(), call) : call.Fail(kPropNotReadable);
        case kHasOwnCaption: {
            const uint32_t reply = FlagProperty(tabs, &its.flags, PageInfo::kOwnCaption, false, call);
            if (reply && !(its.flags & PageInfo::kOwnCaption)) its.caption = nameInValue();
            return reply;
        }
        case kTextColor:
            return ColorProperty(tabs, &its.textColor, call);
        case kBackColor:
            return ColorProperty(tabs, &its.backColor, call);
        default:
            return HandleObjectProperty(this, call);
    }
}

uint32_t TabControl::Property(PropCall& call) {
    enum Id : uint32_t {
        kShowsSelector = 0x3E91000,
        kPages,
        kSizing = 0x24DEB400,
        kSeveralRows = 0x24DEB402,
        kFillsRow,
        kContentSize,
        kContentWidth,
        kContentHeight,
        kTextColor = 0x24DEB40A,
        kBackColor,
    };
    const uint32_t id = call.Id();
    TabArray* const row = Selector();
    const bool isOwn = id == kShowsSelector || id == kPages || (id >= kSizing && id <= kBackColor);
    if (!isOwn) return DDO::Property(call);
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kPropInStrictTypeDef);
    if (id == kPages) {
        if (!call.IsRead()) return call.Fail(kPropReadOnly);
        std::vector<BasicObject*> found;
        for (int32_t i = 0; i < PageCount(); i++)
            if (Page* const page = PageAt(i)) found.push_back(page);
        return GiveObjRefs(found, call);
    }
    if (!row) return call.Fail(kPropNoPart);
    switch (id) {
        case kShowsSelector:
            return FlagProperty(this, &row->objFlags, kObjHidden, true, call);
        case kSizing: {
            constexpr uint32_t kModes[] = {0, TabArray::kWidestTab, TabArray::kFixedTabs};
            const uint32_t now = row->objFlags & (TabArray::kWidestTab | TabArray::kFixedTabs);
            if (call.IsRead()) return call.Give(now & TabArray::kFixedTabs ? 2 : now ? 1 : 0);
            const int32_t mode = call.TakeInt32();
            if (mode < 0 || mode > 2) return call.Fail(kPropBadValue);
            if (kModes[mode] == now) return 0;
            row->objFlags = (row->objFlags & ~now) | kModes[mode];
            oUpdate(this, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kSeveralRows:
            return FlagProperty(this, &row->objFlags, TabArray::kSeveralRows, false, call);
        case kFillsRow:
            return FlagProperty(this, &row->objFlags, TabArray::kFillsRow, false, call);
        case kContentSize:
        case kContentWidth:
        case kContentHeight:
            return PartSizeProperty(this, kContentPart, 0, PropPair(id - kContentSize), call);
        case kTextColor:
            return ColorProperty(this, &row->tabArrayFg, call);
        case kBackColor:
            return ColorProperty(this, &row->tabArrayBg, call);
        default:
            return DDO::Property(call);
    }
}
