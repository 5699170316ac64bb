/*
 * Keeps a table of pictures and copies the chosen entry into the part's own fields, which
 * inherited drawing then uses. Values reach Draw and DisplayVal as 16-bit indices and go through
 * the virtual Show, which pins them and refreshes the copies. Loading, copying and the templates
 * call SetCount first and fill the entries afterwards. Code that changes the shown entry must also
 * bring the copied fields up to date, or they differ until the next Show.
 */
#include "heapobjs/MultiCosmetic.h"

#include <algorithm>
#include <climits>
#include <new>

#include "QXManager/Colors.h"
#include "heapobjs/BindingSigns.h"
#include "heapobjs/CoordSystems.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/Templates.h"
#include "saveload/ObjectLoaders.h"

static HeapClassRegistration<MultiCosmetic> gClass(11, "MultiCosmetic", kCosmeticClass, "COSM");
static HeapClassRegistration<BigMultiCosmetic> gBigClass(12, "BigMultiCosmetic", kCosmeticClass, "COSM");

static const SaveField kFields[] = {Saved<&MultiCosmetic::index>("index", kSaveInt16), SavedByClass("table")};
const HeapObjSaveTable& MultiCosmetic::SaveTable() const {
    static const HeapObjSaveTable table(kFields, &Cosmetic::Table());
    return table;
}

bool MultiCosmetic::SetCount(int32_t wanted) {
    Dispose(0);
    // The parentheses zero the entries, so a table that is only partly filled has image 0 in the
    // rest and Dispose can go through all of it. A count of 0 still gives a non-null array and
    // therefore succeeds.
    entries = new (std::nothrow) Entry[size_t(wanted)]();
    count = entries ? wanted : 0;
    return entries;
}

SaveLoadErr MultiCosmetic::LoadEntry(HeapLoad& load, Entry& entry) {
    return LoadImageField(load, &entry.image);
}
SaveLoadErr BigMultiCosmetic::LoadEntry(HeapLoad& load, Entry& entry) {
    static const SLTag kClasses[] = {{800, "SubCosm"}, kEndOfTags};
    static const SLTag kItems[] = {{0, "Bounds"}, {1, "FGColor"}, {2, "BGColor"}, {3, "Image"}, kEndOfTags};
    struct Loader final : ISpecificObjectLoader {
        Loader(HeapLoad& from, Entry& to) : ISpecificObjectLoader(kClasses, 800, kItems), heapLoad(from), entry(to) {}
        SaveLoadErr LoadItem(LoadFormat& reader, const SLTag& field) override {
            if (field.id == 0) return reader.ReadRect(&entry.bounds);
            if (field.id == 3) return LoadImageField(heapLoad, &entry.image);
            return reader.ReadColor(field.id == 1 ? &entry.fgColor : &entry.bgColor);
        }
        HeapLoad& heapLoad;
        Entry& entry;
    };
    return Loader(load, entry).Load(load.reader);
}

SaveLoadErr MultiCosmetic::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    struct Loader final : IGenericArrayLoader {
        Loader(HeapLoad& from, MultiCosmetic& to) : heapLoad(from), cosmetic(to) {}
        SaveLoadErr SetSize(int32_t size) override { return cosmetic.SetCount(size) ? kSLDone : kSLNoMemory; }
        SaveLoadErr LoadElement(LoadFormat&, int32_t i) override {
            return cosmetic.LoadEntry(heapLoad, cosmetic.entries[i]);
        }
        HeapLoad& heapLoad;
        MultiCosmetic& cosmetic;
    };
    // The table is handled here because each element goes through the virtual LoadEntry: a bare
    // image for the base class, a record with bounds and colours for the big one.
    if (tag.id == SaveTag("table")) return Loader(load, *this).Load(load.reader);
    if (tag.id != SaveTag("image")) return Cosmetic::LoadObjectData(load, tag, field);
    int32_t unused = 0;  // the table contains this image, too
    // The image must be read to get past it in the stream, and is released at once because the
    // entry in the table owns its own.
    const SaveLoadErr err = LoadImageField(load, &unused);
    QXDisposeImage(unused);
    return err;
}
MgErr MultiCosmetic::EndLoadData(HeapLoad& load) {
    // The cast turns a negative saved index into a large one, which is pinned to the end: with
    // three pictures, -1 becomes 65535 and then 2.
    MultiCosmetic::Show(uint16_t(index));  // the base version: bounds and colours were saved
    return Cosmetic::EndLoadData(load);
}

MgErr MultiCosmetic::Dispose(int32_t) {
    for (int32_t i = 0; i < count; i++) QXDisposeImage(entries[i].image);
    delete[] std::exchange(entries, nullptr);
    // The image field is only a copy of a number in the table, so it is cleared and not released a
    // second time. With count 0 and no array, another call does nothing.
    count = image = 0;
    return kErrNone;
}
MgErr MultiCosmetic::CompleteCopy(BasicObject* source, int32_t mode) {
    const auto* from = static_cast<const MultiCosmetic*>(source);
    // These fields are overwritten without releasing what they hold, and before anything can fail.
    // A copy that stops early then has an empty table, and disposing of it can't touch the
    // pictures of the source.
    entries = nullptr;
    count = image = 0;
    if (MgErr err = Part::CompleteCopy(source, mode)) return err;
    if (!SetCount(from->count)) return kErrNoMemory;
    for (int32_t i = 0; i < count; i++) {
        entries[i] = from->entries[i];
        // The assignment copies just the image number. This call gives the entry an image of its
        // own, since both tables release theirs in Dispose.
        QXCopyImage(&entries[i].image);
    }
    MultiCosmetic::Show(uint16_t(index));
    return kErrNone;
}

MgErr MultiCosmetic::InsertPicture(int32_t at) {
    // The index is a signed 16-bit number, so the table ends at 32767 entries, the last of which
    // has index 32766.
    if (count >= INT16_MAX) return kErrBadArg;
    if (at < 0 || at > count) {
        DbgMsg(kDWarn) << "index (" << at << ") appears out of range";
        at = count;
    }
    Entry* const more = new (std::nothrow) Entry[size_t(count) + 1]();
    if (!more) return kErrNoMemory;
    std::copy(entries, entries + at, more);
    // Leaves a gap at the new index: inserting at 1 into three entries keeps entry 0 and moves 1
    // and 2 to 2 and 3.
    std::copy(entries + at, entries + count, more + at + 1);
    more[at] = count ? entries[0] : Entry{bounds, fgColor, bgColor, 0};
    // The image number copied from the first entry must go, or two entries would release the same
    // image.
    more[at].image = 0;
    // Frees just the old array. Its images live on in the new one, so they aren't disposed of
    // here.
    delete[] std::exchange(entries, more);
    count++;
    Show(uint32_t(at));
    return kErrNone;
}
void MultiCosmetic::RemovePicture(int32_t at) {
    if (at < 0 || at >= count) return;
    QXDisposeImage(entries[at].image);
    // The array keeps its size, and the slot behind the new end still has a stale image number.
    // Nothing releases that twice, because the loops stop at count.
    std::copy(entries + at + 1, entries + count, entries + at);
    count--;
    // Show returns at once for an empty table, so the fields are reset here. Otherwise Show pins
    // the index: with the last of four pictures shown, index 3 becomes 2 after a removal.
    if (!count) index = 0, image = 0;
    Show(uint16_t(index));
}
// Centers a picture. Does nothing when all pictures have the cosmetic's place.
void MultiCosmetic::CenterPicture(int32_t at, Point middle) {
    if (at < 0 || at >= count || !IsKindOf(kBigMultiCosmeticClass)) return;
    Rect& place = entries[at].bounds;
    // A picture keeps its size and moves by the distance between the centers: from 10 to 30 with
    // the middle at 50, it moves by 30 to 40 to 60. An entry without an image shrinks to an empty
    // rectangle at that point.
    if (entries[at].image)
        DOffsetRect(&place, middle.h - (place.left + place.right) / 2, middle.v - (place.top + place.bottom) / 2);
    else
        place = {middle.v, middle.h, middle.v, middle.h};
    if (at == index) bounds = place;
}

int32_t MultiCosmetic::ImageAt(int32_t i) const {
    // The test for an empty table must come first, as std::clamp is undefined when its upper
    // limit, here -1, is below the lower one.
    return count ? entries[std::clamp(i, 0, count - 1)].image : 0;
}
void MultiCosmetic::Show(uint32_t wanted) {
    if (!count) return;
    // The comparison is unsigned, so 9 with four pictures gives 3. The return above keeps count -
    // 1 from wrapping around for an empty table.
    index = int16_t(std::min(wanted, uint32_t(count) - 1));
    image = entries[index].image;
}
void BigMultiCosmetic::Show(uint32_t wanted) {
    MultiCosmetic::Show(wanted);
    if (!count) return;
    // Uses the index that the base version has just pinned, because the wanted one may lie beyond
    // the table.
    const Entry& entry = entries[index];
    bounds = entry.bounds;
    fgColor = entry.fgColor;
    bgColor = entry.bgColor;
}

static uint32_t IndexIn(const void* data) {
    // Reads two bytes whatever the owner's type is. Callers must test for null first, as Draw and
    // DisplayVal do.
    return *static_cast<const uint16_t*>(data);
}
void MultiCosmetic::Draw(void* data, int32_t mode) {
    if (data && !IsBindingSign(partID)) Show(IndexIn(data));  // a sign doesn't show the control's value
    Cosmetic::Draw(data, mode);
}

uint32_t MultiCosmetic::DisplayVal(const void*, const void* data, int32_t) {
    if (!data) {
        DbgMsg(kDWarn) << "MultiCosmetic::DisplayVal: no execute data";
        return kReplyFailed;
    }
    // Show overwrites these fields, so their old values are kept to find out whether anything
    // visible changes. Two entries that look the same cause no redraw.
    const Rect oldBounds = bounds;
    const int32_t oldImage = image;
    const uint32_t oldFore = fgColor, oldBack = bgColor;
    Show(IndexIn(data));
    const bool moves = !DEqualRect(&oldBounds, &bounds);
    // Show has already run, so a hidden cosmetic has the right picture when it appears later.
    if (IsHidden() || (!moves && image == oldImage && fgColor == oldFore && bgColor == oldBack)) return 0;
    if (moves) {
        const ObjCoordSystemScope coordinates(this, kNoPort);
        // The bounds already hold the new place, so the area that the old picture covered has to
        // be invalidated separately.
        InvalObj(heap, &oldBounds);
    }
    oUpdate(this, 0);
    return kReplyRedrawn;
}

// The template: 12 Rect | 20 colours u32 fore, back | 28 u32 images, and for each: u32 kind, i32 id
BasicObject* MultiCosmetic::Init(Point place, int16_t templateId) {
    ObjTemplate from(FourCC("MCos"), templateId);
    if (!from) return nullptr;
    from.Begin(*this);
    bounds = from.ReadRect();
    fgColor = from.ReadColor();
    bgColor = from.ReadColor();
    const uint32_t images = from.Data().ReadUInt32();
    // Each image takes eight bytes in the template, so a count above the bytes left can't be
    // right. It is refused before SetCount allocates memory for it.
    if (images > from.Data().GetInputBuf()->BytesLeft() || !SetCount(int32_t(images))) return nullptr;
    for (int32_t i = 0; i < count; i++) {
        // The kind is read in a statement of its own because C++ doesn't fix the order in which
        // arguments are evaluated, and the id follows it in the data.
        const uint32_t kind = from.Data().ReadUInt32();
        entries[i].image = ImageOfTemplate(kind, from.Data().ReadInt32());
    }
    if (from.Data().Status()) return nullptr;
    DOffsetRect(&bounds, place.h, place.v);
    Show(0);
    return this;
}
// The template: 12 u32 images, and for each: Rect, colours u32 fore, back, u32 kind, i32 id
BasicObject* BigMultiCosmetic::Init(Point place, int16_t templateId) {
    ObjTemplate from(FourCC("BCos"), templateId);
    if (!from) return nullptr;
    from.Begin(*this);
    const uint32_t images = from.Data().ReadUInt32();
    if (images > from.Data().GetInputBuf()->BytesLeft() || !SetCount(int32_t(images))) return nullptr;
    for (int32_t i = 0; i < count; i++) {
        entries[i].bounds = from.ReadRect();
        // Each entry is moved to the place here, since Show copies the bounds from the entry and
        // would undo a move of the bounds alone.
        DOffsetRect(&entries[i].bounds, place.h, place.v);
        entries[i].fgColor = from.ReadColor();
        entries[i].bgColor = from.ReadColor();
        const uint32_t kind = from.Data().ReadUInt32();
        entries[i].image = ImageOfTemplate(kind, from.Data().ReadInt32());
    }
    if (from.Data().Status()) return nullptr;
    Show(0);
    return this;
}

uint32_t BigMultiCosmetic::OffsetBy(Point offset) {
    // The entries move along with the bounds. Otherwise the next Show would put the cosmetic back
    // at its old place.
    for (int32_t i = 0; i < count; i++) DOffsetRect(&entries[i].bounds, offset.h, offset.v);
    return MultiCosmetic::OffsetBy(offset);
}
void BigMultiCosmetic::CoordinatesAreAbsolute(bool) {
    // Takes the entries as relative to the top left corner of the bounds: with bounds.left 100, a
    // left edge of 5 becomes 105. A second call would add the corner again.
    for (int32_t i = 0; i < count; i++) DOffsetRect(&entries[i].bounds, bounds.left, bounds.top);
}

// Resizes the shown image. The others keep their places relative to it.
uint32_t BigMultiCosmetic::Size(const Rect* r, int32_t changedPart) {
    // The base version changes the bounds, but the entries must be mapped from the old ones.
    const Rect old = bounds;
    MultiCosmetic::Size(r, changedPart);
    for (int32_t i = 0; r && i < count; i++) {
        Rect& own = entries[i].bounds;
        if (DEmptyRect(&own) || DEmptyRect(&old)) {
            // An empty rectangle gives no scale, so each edge moves as far as the same edge of the
            // shown image: when that goes from 0 to 10, an edge at 5 goes to 15.
            own = {int16_t(own.top + r->top - old.top), int16_t(own.left + r->left - old.left),
                   int16_t(own.bottom + r->bottom - old.bottom), int16_t(own.right + r->right - old.right)};
            continue;
        }
        Point corners[2] = {{own.top, own.left}, {own.bottom, own.right}};
        for (Point& corner : corners) DMapPt(&corner, &old, r);
        // Keeps each side at least one unit long: corners that both land on 7 give 7 to 8. An
        // entry that became empty would no longer be scaled by later calls.
        own = {corners[0].v, corners[0].h, int16_t(std::max<int32_t>(corners[1].v, corners[0].v + 1)),
               int16_t(std::max<int32_t>(corners[1].h, corners[0].h + 1))};
    }
    // The shown entry takes the bounds that the base version really set, which also covers a call
    // with null.
    if (count) entries[index].bounds = bounds;
    return 0;
}

uint32_t BigMultiCosmetic::SetEntryColors(int32_t place, uint32_t fore, uint32_t back, uint32_t mask) {
    constexpr uint32_t kFore = 0x100, kBack = 0x200;
    if (place < 0 || place >= count) return 0;
    Entry& entry = entries[place];
    const uint32_t newFore = mask & kFore ? fore : entry.fgColor, newBack = mask & kBack ? back : entry.bgColor;
    if (newFore == entry.fgColor && newBack == entry.bgColor) return 0;
    entry.fgColor = newFore;
    entry.bgColor = newBack;
    // The cosmetic's colours are copies of the shown entry's and must follow it. Redrawing is left
    // to the caller.
    if (place == index) {
        fgColor = newFore;
        bgColor = newBack;
    }
    return kReplyRecolored;
}
// Sets the colours of a pressed arrow a little lighter than those of the arrow.
uint32_t BigMultiCosmetic::SetColors(int32_t, int32_t, uint32_t fore, uint32_t back, uint32_t mask) {
    const bool isArrow = (partID == kIncrementPart || partID == kDecrementPart) && count == 2 && !index;
    const uint32_t reply = SetEntryColors(index, fore, back, mask);
    if (!reply) return 0;
    if (isArrow) {
        constexpr double kLighter = 0.2;
        uint32_t lightFore = fore, lightBack = back, unused;
        // Values from kNoColor up are no real colours, so they are passed on without being
        // lightened.
        if (fore < kNoColor) DGetHilites(fore, &lightFore, &unused, kLighter, kLighter);
        if (back < kNoColor) DGetHilites(back, &lightBack, &unused, kLighter, kLighter);
        // The same mask applies, so a change of the foreground alone leaves the background of the
        // pressed picture as it is.
        SetEntryColors(1, lightFore, lightBack, mask);
    }
    oUpdate(this, 0);
    return reply;
}

void BigMultiCosmetic::GetRect(Rect* out, int32_t selector) {
    *out = selector == 1 || !count ? bounds : entries[0].bounds;
    for (int32_t i = 1; selector != 1 && i < count; i++) DUnionRect(&entries[i].bounds, out);
}

int32_t BigMultiCosmetic::RefClass() const {
    constexpr int32_t kMultiSegmentPipe = 130;
    return partID >= kPipePart && partID <= kPipeEndPart ? kMultiSegmentPipe : 0;
}
