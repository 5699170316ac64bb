#include "heapobjs/Cosmetic.h"

#include "QXManager/Colors.h"
#include "panel/HeapObjSaveTable.h"
#include "panel/PanelImages.h"
#include "panel/loaddata.h"
#include "qxrt/Images.h"

static HeapClassRegistration<Cosmetic> gClass(kCosmeticClass, "Cosmetic", kPartClass, "COSM");

static const SaveField kFields[] = {
    SavedByClass("image"),
    Saved<&Cosmetic::fgColor>("fgColor", kSaveColor),
    Saved<&Cosmetic::bgColor>("bgColor", kSaveColor),
};
const HeapObjSaveTable& Cosmetic::Table() {
    static const HeapObjSaveTable table(kFields, &Part::Table());
    return table;
}

SaveLoadErr Cosmetic::LoadObjectData(HeapLoad& load, const SLTag& tag, const SaveField& field) {
    return tag.id == SaveTag("image") ? LoadImageField(load, &image) : Part::LoadObjectData(load, tag, field);
}

MgErr Cosmetic::EndLoadData(HeapLoad& load) {
    PlacePanelImage(image, bounds);
    return Part::EndLoadData(load);
}

uint32_t Cosmetic::OffsetBy(Point offset) {
    const Rect old = bounds;
    const uint32_t reply = Part::OffsetBy(offset);
    Rect now = bounds;
    if (owner) MovePanelImage(image, old, &now);  // a copy's image is still the original's
    return reply;
}
uint32_t Cosmetic::Size(const Rect* r, int32_t changedPart) {
    const Rect old = bounds;
    const uint32_t reply = Part::Size(r, changedPart);
    MovePanelImage(image, old, &bounds);
    return reply;
}

MgErr Cosmetic::CopyToHeap(ObjectHeap* to, Point offset, uint32_t flags) {
    if (ObjGetScratch(this)) return kErrNone;
    if (MgErr err = BasicObject::CopyToHeap(to, offset, flags)) return err;
    BasicObject* copy = ObjGetScratch(this);
    copy->owner = nullptr;
    copy->OffsetBy(offset);  // with all that classes add
    return kErrNone;
}

uint32_t Cosmetic::SetColors(int32_t, int32_t, uint32_t fore, uint32_t back, uint32_t mask) {
    constexpr uint32_t kFore = 0x100, kBack = 0x200, kNewColors = 0x100;
    const uint32_t newFore = mask & kFore ? fore : fgColor, newBack = mask & kBack ? back : bgColor;
    if (newFore == fgColor && newBack == bgColor) return 0;
    fgColor = newFore;
    bgColor = newBack;
    oUpdate(this, 0);
    return kNewColors;
}

MgErr Cosmetic::Dispose(int32_t) {
    QXDisposeImage(std::exchange(image, 0));
    return kErrNone;
}
MgErr Cosmetic::CompleteCopy(BasicObject* source, int32_t mode) {
    const MgErr err = QXCopyImage(&image);
    if (err) image = 0;
    Rect now = bounds;
    MovePanelImage(image, static_cast<const Cosmetic*>(source)->bounds, &now);
    const MgErr failed = Part::CompleteCopy(source, mode);
    return err ? err : failed;
}

void Cosmetic::Draw(void*, int32_t) {
    constexpr uint32_t kCanvasBehind = kNoColor + 0x37;
    if (IsHidden() || !image) return;
    if (fgColor == kCanvasBehind || bgColor == kCanvasBehind) {
        return PaintBackground(bounds, kNoColor, false);
    }
    const ColorPair colors = fgColor | uint64_t{bgColor} << 32;
    constexpr ColorPair kBlackOnWhite = uint64_t{0xFFFFFF} << 32;
    IDraw(image, nullptr, &bounds, colors, kBlackOnWhite);
}

uint32_t Cosmetic::Traverse(ObjTraversal& walk) {
    if (partID && walk.options & ObjTraversal::kSkipNamedParts) return 0;
    return Part::Traverse(walk);
}
