// Icons: 32 by 32 pixels of 1, 4 or 8 bits, families of them, and their masks, in which a set bit is opaque. Their host
// pixmaps are made when they are drawn, and only some are kept.
#include <algorithm>
#include <cstring>

#include "QXManager/ImagesPriv.h"
#include "QXManager/Pixels.h"
#include "mgcore/DebugStream.h"
#include "mgcore/MemoryManager.h"
#include "qxrt/Errors.h"

namespace {

// With more than 80 pixmaps, ITrimIconPixmaps frees up to 20 in one call: 81 become 61.
constexpr int32_t kMostPixmaps = 80, kTrimmedPixmaps = 20;
constexpr int32_t kMaskBytes = 128;

int32_t gPixmapCount;   // pixmaps of all icons together
int32_t gNextTrim = 1;  // the image at which trimming goes on

int32_t DataBytes(int32_t kind) {
    return kind == kIcon8 ? 1024 : kind == kIcon4 ? 512 : kMaskBytes;
}
// The kinds from kIcon1 to kIconMask must stay in one run, as they all use the `icon` part of the
// record.
bool IsIcon(const Image* image) {
    return image && image->kind >= kIcon1 && image->kind <= kIconMask;
}

using Rows = uint32_t[32];  // a bit for each pixel, the leftmost one highest
void ReadRows(const uint8_t* mask, Rows rows) {
    for (int v = 0; v < 32; v++, mask += 4)
        rows[v] = uint32_t{mask[0]} << 24 | uint32_t{mask[1]} << 16 | uint32_t{mask[2]} << 8 | mask[3];
}

// The icon of a family that the selector names, or else the one of 1 bit.
int32_t Member(const Image& family, int32_t selector) {
    // Selectors 2 to 4 read family[1] to family[3], so 4 is the mask. A member of 0 also falls
    // back to the 1-bit icon, which can itself be 0.
    const int32_t member = selector >= 2 && selector <= 4 ? family.family[selector - 1] : 0;
    return member ? member : family.family[0];
}

// Clearing the field together with the count keeps gPixmapCount right and lets IconHostPixmap make
// the pixmap anew.
void DropPixmap(Image* icon) {
    if (!icon->icon.hostPixmap) return;
    IFreeHostPixmap(icon->icon.hostPixmap);
    icon->icon.hostPixmap = 0;
    gPixmapCount--;
}

UHandle DataOf(int32_t image, int32_t kind) {
    const Image* found = image ? FindImage(image) : nullptr;
    return found && found->kind == kind ? found->icon.data : nullptr;
}

}  // namespace

MgErr ICreateDataImage(int32_t kind, UHandle data, int32_t* image) {
    *image = 0;
    // On success the image owns the data; on an error they stay the caller's. The size is checked
    // here because IGetIconData and ISetIconData later copy DataBytes without asking again.
    if (kind < kIcon1 || kind > kIconMask || !data || DSGetHandleSize(data) < DataBytes(kind)) return kErrBadArg;
    *image = IAllocImageRecord();
    Image* made = FindRecord(*image);
    if (!made) return kErrNoMemory;
    made->kind = static_cast<uint16_t>(kind);
    made->flags = kOwnsData;
    made->icon = {data, 0};
    return kErrNone;
}
MgErr ICreateIconFamily(int32_t* image) {
    *image = IAllocImageRecord();
    Image* made = FindRecord(*image);
    if (!made) return kErrNoMemory;
    made->kind = kIconFamily;
    made->flags = kOwnsData;
    return kErrNone;
}

// Makes the background transparent where it is joined to the edge; an enclosed hole stays opaque.
// Bits of the mask are only cleared, so the caller must set them all beforehand, as
// ICreateIconMask does.
void ComputeIconMask(const uint8_t* icon1, const uint8_t* icon4, const uint8_t* icon8, uint8_t* mask) {
    Rows background, reached = {};
    if (icon8) icon4 = nullptr;  // authors of icons often leave the one of 16 colors as it was
    ReadRows(icon1, background);
    for (int v = 0; v < 32; v++) {
        background[v] = ~background[v];
        for (int h = 0; h < 32; h++) {
            // Two pixels share a byte, the left one in its high half: h = 5 is the low half of
            // byte 2.
            const int32_t colorOf4 = icon4 ? icon4[v * 16 + h / 2] >> (h % 2 ? 0 : 4) & 15 : 0;
            if (colorOf4 || (icon8 && icon8[v * 32 + h])) background[v] &= ~(0x80000000u >> h);
        }
        // Spreading starts at the background pixels of the edge: the whole first and last rows,
        // and the two outer pixels of the others.
        reached[v] = background[v] & (v == 0 || v == 31 ? ~0u : 0x80000001u);
    }
    for (bool changed = true; changed;) {  // spreads from the edge over neighbouring pixels of the background
        changed = false;
        for (int v = 0; v < 32; v++) {
            // Only the four direct neighbours count, so a diagonal line of pixels holds the
            // spreading back. Row v - 1 already has its new value, so one round can run down the
            // whole icon but climbs only one row.
            const uint32_t around = reached[v] | reached[v] << 1 | reached[v] >> 1 | (v ? reached[v - 1] : 0) |
                                    (v < 31 ? reached[v + 1] : 0);
            // Keeps the bits that reached[v] already had, so bits are only added and the loop must
            // end.
            const uint32_t now = around & background[v];
            changed |= now != reached[v];
            reached[v] = now;
        }
    }
    for (int v = 0; v < 32; v++)
        for (int byte = 0; byte < 4; byte++)
            mask[v * 4 + byte] &= static_cast<uint8_t>(~(reached[v] >> (24 - 8 * byte)));
}

int32_t ICreateIconMask(int32_t icon1, int32_t icon4, int32_t icon8) {
    UHandle mask = DSNewHandle(kMaskBytes);
    if (!mask) return 0;
    memset(*mask, 0xFF, kMaskBytes);
    // Without 1-bit data the mask stays wholly opaque.
    const UHandle data1 = DataOf(icon1, kIcon1), data4 = DataOf(icon4, kIcon4), data8 = DataOf(icon8, kIcon8);
    if (data1) ComputeIconMask(*data1, data4 ? *data4 : nullptr, data8 ? *data8 : nullptr, *mask);
    int32_t image;
    if (ICreateDataImage(kIconMask, mask, &image) != kErrNone) DSDisposeHandle(mask);
    return image;
}

MgErr ISetIconFamily(int32_t family, int32_t icon1, int32_t icon4, int32_t icon8) {
    const Image* found = ValidateImage(family);
    if (!found || found->kind != kIconFamily) return kErrBadArg;
    // The mask is the one member that is made here, so the former one is released here; the former
    // icons are just overwritten.
    IRelease(found->family[3]);
    const int32_t mask = icon1 ? ICreateIconMask(icon1, icon4, icon8) : 0;
    // Looked up again, as ICreateIconMask may have added an image and `found` may no longer point
    // to the record.
    int32_t* members = FindImage(family)->family;
    members[0] = icon1;
    members[1] = icon4;
    members[2] = icon8;
    members[3] = mask;
    return kErrNone;
}
MgErr IGetIconFamilyMembers(int32_t family, int32_t* icon1, int32_t* icon4, int32_t* icon8) {
    const Image* found = ValidateImage(family);
    if (!found || found->kind != kIconFamily) return kErrCannotDraw;
    *icon1 = found->family[0];
    *icon4 = found->family[1];
    *icon8 = found->family[2];
    return kErrNone;
}
int32_t IGetImageField(int32_t family, int32_t selector) {
    const Image* found = ValidateImage(family);
    return found && found->kind == kIconFamily && selector >= 1 && selector <= 4 ? found->family[selector - 1] : 0;
}

void IGetIconData(int32_t image, int32_t* selector, UHandle data, int32_t withHeader) {
    const Image* found = ValidateImage(image);
    if (found && found->kind == kIconFamily) {
        const int32_t member = Member(*found, *selector);
        found = member ? FindImage(member) : nullptr;
        if (found) *selector = found->kind;
    }
    if (!IsIcon(found) || !found->icon.data) return;
    const uint32_t size = static_cast<uint32_t>(DataBytes(found->kind));
    // With a header these are the 32 rows and the bytes of each, 16 for a 4-bit icon. Without it
    // only the first number is copied, the size of the data.
    const uint32_t header[] = {withHeader ? 32 : size, size / 32};
    const uint32_t headerBytes = withHeader ? 8 : 4;
    const UHandle source = found->icon.data;
    if (DSSetHandleSize(data, headerBytes + size)) return;
    memcpy(*data, header, headerBytes);
    memcpy(*data + headerBytes, *source, size);
}
void ISetIconData(int32_t image, int32_t selector, UHandle data) {
    Image* found = ValidateImage(image);
    if (found && found->kind == kIconFamily) found = FindImage(IGetImageField(image, selector));
    // The 8 bytes of the header are skipped unread, so the data must come in the form that
    // IGetIconData gives with a header.
    if (!IsIcon(found) || !found->icon.data || DSGetHandleSize(data) < 8 + DataBytes(found->kind)) return;
    memcpy(*found->icon.data, *data + 8, DataBytes(found->kind));
    DropPixmap(found);
}

MgErr IGetIconMaskBounds(int32_t family, const Rect* scale, Rect* out) {
    const Image* found = ValidateImage(family);
    if (!found || found->kind != kIconFamily) return kErrGeneric;
    if (!out) return kErrNone;
    *out = {0, 0, 32, 32};
    if (const UHandle data = DataOf(found->family[3], kIconMask)) {
        Rows mask;
        ReadRows(*data, mask);
        uint32_t columns = 0;
        *out = {32, 32, 32, 32};
        for (int16_t v = 0; v < 32; v++) {
            if (!mask[v]) continue;
            columns |= mask[v];
            out->top = std::min(out->top, v);
            out->bottom = static_cast<int16_t>(v + 1);
        }
        // Columns of 0x00FFFF00 give left 8 and right 24. An empty mask leaves an empty rectangle
        // at 32, 32; its 0 must not reach __builtin_clz, which has no defined result for it.
        if (columns) {
            out->left = static_cast<int16_t>(__builtin_clz(columns));
            out->right = static_cast<int16_t>(32 - __builtin_ctz(columns));
        }
    }
    if (!scale) return kErrNone;
    const int32_t width = RectWidth(scale), height = RectHeight(scale);
    // At a width of 48 a left side of 8 becomes 12. A size of 0 means no scaling, only the offset.
    const auto scaled = [](int16_t value, int32_t size) {
        return size ? static_cast<int16_t>(value * size / 32) : value;
    };
    *out = {scaled(out->top, height), scaled(out->left, width), scaled(out->bottom, height), scaled(out->right, width)};
    DOffsetRect(out, scale->left, scale->top);
    return kErrNone;
}

// The pixmap stays the icon's: callers must not free it, nor keep it across ITrimIconPixmaps or
// ISetIconData.
unsigned long IconHostPixmap(int32_t image, int32_t* depth) {
    Image* icon = FindImage(image);
    if (!IsIcon(icon)) return 0;
    *depth = icon->kind == kIcon8 ? 8 : icon->kind == kIcon4 ? 4 : 1;
    if (icon->icon.hostPixmap) return icon->icon.hostPixmap;
    if (!icon->icon.data) {
        DbgMsg(kDWarn) << "no image *data?";
        return 0;
    }
    icon->icon.hostPixmap =
        MakeHostPixmap(IconPixels(icon->icon.data, *depth), {0, 0, 32, 32}, 32, 32, HostDepth(*depth));
    if (icon->icon.hostPixmap) gPixmapCount++;
    return icon->icon.hostPixmap;
}
void ReleaseIconPixmap(int32_t image) {
    if (Image* icon = FindImage(image); IsIcon(icon)) DropPixmap(icon);
}

void ITrimIconPixmaps() {
    if (gPixmapCount <= kMostPixmaps) return;
    const int32_t size = IGetImageTableSize();
    int32_t freed = 0;
    // Goes round the table once at most, so it ends even if fewer than 20 pixmaps are found.
    // gNextTrim goes on where the last call stopped, so the icons at the front don't lose theirs
    // each time.
    for (int32_t visited = 0; visited < size && freed < kTrimmedPixmaps; visited++) {
        if (gNextTrim > size) gNextTrim = 1;
        Image* image = FindImage(gNextTrim++);
        if (!IsIcon(image) || !image->icon.hostPixmap) continue;
        DropPixmap(image);
        freed++;
    }
}
