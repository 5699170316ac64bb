// What programs ask of list boxes and trees, and change.
#include <algorithm>
#include <cstring>
#include <utility>

#include "heapobjs/Annex.h"
#include "heapobjs/DocMods.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/PropCall.h"
#include "heapobjs/ResizeParts.h"
#include "heapobjs/SystemControls.h"
#include "qxrt/Errors.h"
#include "qxrt/ImageData.h"
#include "tables/Listbox.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/TDArray.h"
#include "undo/Backups.h"

uint32_t BaseListbox::FlagProperty(uint32_t bits, PropCall& call) {
    const bool now = (listboxFlags & bits) == bits;
    if (call.IsRead()) return call.Give(now);
    if (call.TakeBool() && bits & (kDragsItems | kTakesDrops) && objFlags & kObjIndicator)
        return call.Fail(kErrIsIndicator);
    const uint32_t wanted = call.TakeBool() ? listboxFlags | bits : listboxFlags & ~bits;
    if (wanted == listboxFlags) return 0;
    listboxFlags = wanted;
    oUpdate(this, 0);
    return kReplyLookChanged | kReplyRedrawn;
}

uint32_t BaseListbox::Property(PropCall& call) {
    enum What {
        kRowsInView,
        kColumnsInView,
        kMode,
        kKeyMode,
        kSymbols,
        kMovesItems,
        kEdits,
        kIsArray,
        kDrags,
        kDrops,
        kDragMode,
        kDropSwitch,
        kWholeRow,
    };
    static constexpr struct {
        What what;
        uint32_t ids[3];  // of list boxes, multicolumn list boxes, trees
    } kEntries[] = {
        {kRowsInView, {0x06337401, 0x18D99009, 0x756A3C03}}, {kColumnsInView, {0, 0x18D9900A, 0x756A3C04}},
        {kMode, {0x06337403, 0x18D9900D, 0x756A3C0C}},       {kKeyMode, {0x06337404, 0x18D99034, 0x756A3C0B}},
        {kSymbols, {0x06337406, 0x18D99006, 0x756A3C0A}},    {kMovesItems, {0x0633741F, 0x18D9902E, 0x756A3C23}},
        {kEdits, {0x06337420, 0x18D9902F, 0x756A3C3D}},      {kIsArray, {0x06337425, 0x18D99033, 0x756A3C41}},
        {kDrags, {0x06337430, 0x18D99037, 0x756A3C46}},      {kDrops, {0x06337431, 0x18D99038, 0x756A3C47}},
        {kDragMode, {0x06337432, 0x18D99039, 0x756A3C49}},   {kDropSwitch, {0x06337433, 0x18D9903A, 0x756A3C4A}},
        {kWholeRow, {0x06337434, 0x18D9903B, 0x756A3C4B}},
    };
    const uint32_t id = call.Id();
    const auto* const entry = std::find_if(std::begin(kEntries), std::end(kEntries), [id](const auto& one) {
        return std::find(std::begin(one.ids), std::end(one.ids), id) != std::end(one.ids);
    });
    if (!id || entry == std::end(kEntries)) return BaseTable::Property(call);
    call.partID = partID;
    call.partOrder = partOrder;
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);
    constexpr uint32_t kDragModes = 0xC, kDropSwitches = 0x30;
    Annex* const annex = FindAnnex(this);
    switch (entry->what) {
        case kRowsInView:
        case kColumnsInView:
            return CountInViewProperty(entry->what == kRowsInView, call);
        case kMode: {
            if (call.IsRead()) return call.Give(int32_t(listboxFlags & kSelectionMode));
            const int32_t mode = call.TakeInt32();
            if (mode < 0 || mode > 3 || (mode & kSeveral && !ObjGetTDR(this).IsArray()))
                return call.Fail(kErrBadValue);
            listboxFlags = (listboxFlags & ~uint32_t{kSelectionMode}) | uint32_t(mode);
            return kReplyLookChanged;
        }
        case kKeyMode: {
            if (call.IsRead()) return call.Give(int32_t(listboxFlags >> 4 & 3));
            const int32_t mode = call.TakeInt32();
            if (mode < 0 || mode > 2) return call.Fail(kErrBadValue);
            listboxFlags = (listboxFlags & ~uint32_t{kCaseCounts | kAnyCase}) | uint32_t(mode) << 4;
            return kReplyLookChanged;
        }
        case kSymbols: {
            const bool ofColumn = tableFlags & kSymbolsInColumns;
            if (!ofColumn) return FlagProperty(kShowsSymbols, call);
            if (activeCell.row != kEveryIndex || activeCell.col < 0) return call.IsRead() ? call.Give(false) : 0;
            std::vector<int32_t>& columns = Data().symbolColumns;
            const auto place = std::lower_bound(columns.begin(), columns.end(), activeCell.col);
            const bool has = place != columns.end() && *place == activeCell.col;
            if (call.IsRead()) return call.Give(has);
            if (call.TakeBool() == has) return 0;
            if (has)
                columns.erase(place);
            else
                columns.insert(place, activeCell.col);
            oUpdate(this, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kMovesItems:
            return FlagProperty(kDragsItems | kTakesDrops, call);
        case kEdits:
            return FlagProperty(kEditsItems, call);
        case kIsArray: {
            if (call.IsRead()) return call.Give(ObjGetTDR(this).IsArray());
            const MgErr err = UseSeveral(call.TakeBool());
            return err ? call.Fail(err) : 0;
        }
        case kDrags:
            return FlagProperty(kDragsItems, call);
        case kDrops:
            return FlagProperty(kTakesDrops, call);
        case kWholeRow:
            return FlagProperty(kHighlightsRow, call);
        case kDragMode: {  // 0: either, 1 and 2: only copies, only moves
            if (!annex) return call.IsRead() ? call.Give(0) : call.Fail(kErrNoPart);
            const uint32_t bits = annex->annexDDOFlag & kDragModes;
            if (call.IsRead()) return call.Give(bits == 0x8 ? 1 : bits == 0x4 ? 2 : 0);
            const int32_t mode = call.TakeInt32();
            if (mode < 0 || mode > 2) return 0;
            annex->annexDDOFlag = (annex->annexDDOFlag & ~kDragModes) | (mode == 1 ? 0x8 : mode == 2 ? 0x4 : 0);
            return kReplyLookChanged;
        }
        case kDropSwitch: {
            if (!annex) return call.IsRead() ? call.Give(true) : call.Fail(kErrNoPart);
            const bool now = !(annex->annexDDOFlag & 0x10);
            if (call.IsRead()) return call.Give(now);
            if (call.TakeBool() != now)
                annex->annexDDOFlag =
                    call.TakeBool() ? annex->annexDDOFlag & ~kDropSwitches : annex->annexDDOFlag | kDropSwitches;
            return 0;
        }
    }
    return 0;
}

// Symbols of their own, as image data.

uint32_t BaseListbox::Method(MethodCall& call) {
    enum What { kGetSymbol, kGetSymbols, kSetSymbol, kSetSymbols, kResetSymbol, kResetSymbols, kCount };
    static constexpr uint32_t kFirst[] = {0x06337002, 0x18D99403, 0x756A380F};
    uint32_t what = kCount;
    for (const uint32_t first : kFirst)
        if (call.id - first < kCount) what = call.id - first;
    if (what == kCount) return BaseTable::Method(call);
    const auto parameter = [&](int32_t i) {
        return i < call.count ? QXDataPtr{call.parameters[i].type, call.parameters[i].data} : QXDataPtr();
    };
    ItemSymbols& symbols = Data().symbols;
    const auto isImage = [](const QXDataPtr& value) {
        return value.data && value.type.IsCluster() && value.type.DataSize() == sizeof(ImageData);
    };
    const auto get = [&](int32_t symbol, void* data) {
        auto* const out = static_cast<ImageData*>(data);
        IDisposeImageData(out);
        *out = {};
        const int32_t image = symbols.At(symbol);
        return image ? IImageToImageDataWithMask(image, out, 0xFFFFFF) : MgErr{kErrNone};
    };
    const auto set = [&](int32_t symbol, const void* data) {
        const auto* const its = static_cast<const ImageData*>(data);
        int32_t image = 0;
        if (its->image && *reinterpret_cast<const int32_t*>(*its->image) > 0)
            if (const MgErr err = QXImageFromData(its, &image)) return err;
        return symbols.Set(symbol, image);
    };
    const auto finish = [&](MgErr err) -> uint32_t {
        if (err) return call.Fail(err);
        oUpdate(this, 0);
        return kReplyRedrawn;
    };
    const QXDataPtr first = parameter(1), second = parameter(2);
    switch (what) {
        case kGetSymbol: {
            if (!first.data) return call.Fail(kErrMissingParameter);
            const int32_t symbol = first.GetInt32();
            if (symbol < 0 || symbol >= symbols.Count()) return call.Fail(kErrBadMethodArg);
            if (!isImage(second)) return 0;
            const MgErr err = get(symbol, second.data);
            return err ? call.Fail(err) : 0;
        }
        case kGetSymbols: {
            QXDataPtr array = first;
            if (!array.data) return 0;
            if (const MgErr err = array.SetArraySize(symbols.Count())) return call.Fail(err);
            for (int32_t i = 0; i < symbols.Count(); i++) {
                const QXDataPtr element = array.Element(i);
                if (!isImage(element)) return call.Fail(kErrBadArg);
                if (const MgErr err = get(i, element.data)) return call.Fail(err);
            }
            return 0;
        }
        case kSetSymbol:
            if (!first.data || !isImage(second)) return call.Fail(kErrMissingParameter);
            return finish(set(first.GetInt32(), second.data));
        case kSetSymbols: {
            if (!first.data) return 0;
            const int64_t count = first.ArrayElementCount();
            if (count > ItemSymbols::kMost) return call.Fail(kErrBadMethodArg);
            symbols.Clear();
            MgErr err = kErrNone;
            for (int32_t i = 0; i < count && !err; i++) {
                const QXDataPtr element = first.Element(i);
                err = isImage(element) ? set(i, element.data) : MgErr{kErrBadArg};
            }
            return finish(err);
        }
        case kResetSymbol:
            if (!first.data) return call.Fail(kErrMissingParameter);
            return symbols.At(first.GetInt32()) ? finish(symbols.Set(first.GetInt32(), 0)) : 0;
        default:
            symbols.Clear();
            return finish(kErrNone);
    }
}

// Of list boxes alone.

static std::vector<int32_t> NumbersIn(const QXDataPtr& array) {
    std::vector<int32_t> out;
    if (!array.data || !array.type.IsArray()) return out;
    out.resize(size_t(array.ArrayElementCount()));
    int32_t count = 0;
    array.GetNumericArray(kTCInt32, out.data(), int32_t(out.size()), &count);
    return out;
}
static uint32_t GiveNumbers(const std::vector<int32_t>& numbers, PropCall& call) {
    if (!call.prop->data) return 0;
    const MgErr err = call.Value().SetNumericArray(kTCInt32, numbers.data(), int32_t(numbers.size()));
    return err ? call.Fail(err) : 0;
}

// What was selected beyond the last item isn't any more.
uint32_t Listbox::ItemsProperty(PropCall& call) {
    if (call.IsRead()) {
        const MgErr err = Data().texts.Give(call.Value());
        return err ? call.Fail(err) : 0;
    }
    if (!call.prop->data) return 0;
    ItemTexts texts;
    if (const MgErr err = texts.Take(call.Value())) return call.Fail(err);
    return ReplaceItems(std::move(texts));
}

uint32_t Listbox::SymbolsProperty(PropCall& call) {
    const int32_t column = tableFlags & kSymbolsInColumns ? std::max(activeCell.col, 0) : 0;
    if (call.IsRead()) {
        std::vector<int32_t> symbols;
        symbols.resize(size_t(ItemCount()));
        for (int32_t row = 0; row < ItemCount(); row++) symbols[size_t(row)] = SymbolOf({row, column});
        return GiveNumbers(symbols, call);
    }
    const std::vector<int32_t> symbols = NumbersIn(call.Value());
    CellLook none;
    none.cells = {kEveryIndex, tableFlags & kSymbolsInColumns ? column : kEveryIndex};
    none.attributes = kCellGlyph;
    Cells().looks.Set(none);
    uint32_t reply = kReplyLookChanged | kReplyRedrawn;
    for (size_t row = 0; row < symbols.size(); row++)  // the items may come later
        if (symbols[row]) reply |= SetSymbol({int32_t(row), column}, symbols[row]);
    oUpdate(this, 0);
    return reply;
}

uint32_t Listbox::DisabledProperty(PropCall& call) {
    if (call.IsRead()) return GiveNumbers(Data().disabled, call);
    std::vector<int32_t> disabled = NumbersIn(call.Value());
    for (const int32_t row : disabled)
        if (row < 0 || row >= ItemCount()) return call.Fail(kErrBadValue);
    return DisableItems(std::move(disabled));
}

int32_t Listbox::RefClass() const {
    constexpr int32_t kMulticolumnListbox = 46;
    return listboxFlags & kHasColumns ? kMulticolumnListbox : 0;
}
uint32_t Listbox::Property(PropCall& call) {
    enum What {
        kWidth,
        kTopRow,
        kDoubleClicked,
        kItems,
        kItemSymbols,
        kDisabled,
        kHeader,
        kActiveRow,
        kFocus,
        kClicked,
        kBackgrounds,
        kTextColors_,
        kNone,
    };
    static constexpr struct {
        uint32_t id;
        What what;
    } kIds[] = {
        {0x06337402, kWidth},    {0x06337407, kTopRow},      {0x06337408, kDoubleClicked}, {0x06337409, kItems},
        {0x18D99000, kItems},    {0x0633740A, kItemSymbols}, {0x18D99001, kItemSymbols},   {0x0633740B, kDisabled},
        {0x18D99002, kDisabled}, {0x06337424, kHeader},      {0x06337429, kActiveRow},     {0x06337437, kFocus},
        {0x18D9903D, kFocus},    {0x18D99018, kClicked},     {0x18D9903E, kBackgrounds},   {0x18D9903F, kTextColors_},
    };
    What what = kNone;
    for (const auto& one : kIds)
        if (one.id == call.Id()) what = one.what;
    if (what == kNone) return BaseListbox::Property(call);
    call.partID = partID;
    call.partOrder = partOrder;
    if (!call.IsRead() && StrictTypeDefBlocksWrite(this, call)) return call.Fail(kErrInStrictTypeDef);
    ListboxData& data = Data();
    switch (what) {
        case kWidth: {
            if (call.IsRead()) return call.Give(int32_t(RectWidth(&bounds)));
            Part* const frame = FindPart(this, kFramePart);
            if (!frame) return call.Fail(kErrNoPart);
            Rect wider = frame->bounds;
            wider.right = PinnedAdd16(wider.right, std::clamp(call.TakeInt32(), 1, 32767) - RectWidth(&bounds));
            if (wider.right <= wider.left) return call.Fail(kErrBadValue);
            oUpdate(this, 0);
            const uint32_t reply = frame->Size(&wider, 0) | Size(nullptr, kFramePart);
            oUpdate(this, 0);
            return reply | kReplyLookChanged | kReplyResized;
        }
        case kTopRow:
            if (call.IsRead()) return call.Give(indexPosRow);
            if (call.TakeInt32() < 0) return call.Fail(kErrBadValue);
            SetFirstInView(true, call.TakeInt32());
            return kReplyRedrawn;
        case kDoubleClicked:
            return call.IsRead() ? call.Give(std::max(std::exchange(data.doubleClickedRow, kEveryIndex), -1))
                                 : call.Fail(kErrReadOnly);
        case kItems:
            return ItemsProperty(call);
        case kItemSymbols:
            return SymbolsProperty(call);
        case kDisabled:
            return DisabledProperty(call);
        case kHeader: {
            if (call.IsRead()) {
                const MgErr err = call.prop->data ? call.Value().SetString(CellText({kHeaderIndex, 0})) : MgErr{0};
                return err ? call.Fail(err) : 0;
            }
            std::string text;
            if (const MgErr err = call.Value().GetString(&text)) return call.Fail(err);
            Cells().columnHeaders = {text};
            oUpdate(this, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
        case kActiveRow:
            if (call.IsRead()) return call.Give(activeCell.row);
            activeCell = {std::max(call.TakeInt32(), kEveryIndex), 0};
            return 0;
        case kFocus:
            if (call.IsRead()) return call.Give(focusRow);
            if (call.TakeInt32() >= ItemCount()) return call.Fail(kErrBadValue);
            focusRow = lastSelRow = std::max(call.TakeInt32(), -1);
            oUpdate(this, 0);
            return kReplyRedrawn;
        case kClicked:
            if (call.IsRead()) return CellToValue(data.clickedCell, call.Value()), 0;
            data.clickedCell = CellOfValue(call.Value());
            oUpdate(this, 0);
            return kReplyRedrawn;
        default: {  // a colour for each cell
            if (call.IsRead()) return call.Fail(kErrNotServed);
            const QXDataPtr colors = call.Value();
            const TDRead<TDArrayImp> type(colors.type);
            if (!colors.data || !type || type->NumDims() != 2) return call.Fail(kErrBadArg);
            const UHandle array = colors.GetHandle();
            const auto* const sizes = array ? reinterpret_cast<const int32_t*>(*array) : nullptr;
            const auto count = int32_t(colors.ArrayElementCount());
            for (int32_t i = 0; i < count; i++) {
                const uint32_t color = uint32_t(colors.Element(i).GetInt32());
                if (!IsPenColor(color)) {
                    call.Fail(kErrBadValue);
                    continue;
                }
                CellLook look;
                look.cells = {i / sizes[1], i % sizes[1]};
                look.attributes = what == kBackgrounds ? kCellBackColor : kCellTextColor;
                look.backColor = look.textColor = color;
                Cells().looks.Set(look);
            }
            oUpdate(this, 0);
            return kReplyLookChanged | kReplyRedrawn;
        }
    }
}

uint32_t Listbox::Method(MethodCall& call) {
    constexpr uint32_t kDoubleClicked[] = {0x06337001, 0x18D99400}, kClickedHeader = 0x18D99401;
    const bool isRow = call.id == kDoubleClicked[0] || call.id == kDoubleClicked[1];
    if (!isRow && call.id != kClickedHeader) return BaseListbox::Method(call);
    int32_t& its = isRow ? Data().doubleClickedRow : Data().clickedHeader;
    const int32_t answer = std::exchange(its, kEveryIndex);
    if (call.count > 0 && call.parameters[0].data)
        QXDataPtr{call.parameters[0].type, call.parameters[0].data}.SetInt32(answer);
    return 0;
}
