/*
 * Builds objects from the engine's template resources: an ObjTemplate finds one resource and reads
 * it from front to back, and the Init methods fill a new object from it. Grouper::Init goes
 * through MakeParts, which creates the listed parts and calls Init on them with their own
 * templates, so groups within groups are built recursively. The reads must keep the order of the
 * stored fields, since leaving one out shifts all that follow. A part that fails makes its grouper
 * fail, too.
 */
#include "heapobjs/Templates.h"

#include <iterator>

#include "QXManager/Colors.h"
#include "QXManager/Fonts.h"
#include "QXManager/TextRecord.h"
#include "heapobjs/Label.h"
#include "heapobjs/PanelImages.h"
#include "heapobjs/TextStyles.h"
#include "mgcore/MGAppInterface.h"
#include "mgcore/ResourceManager.h"

MemInputBuf ObjTemplate::Find(uint32_t type, int16_t id) {
    const uint8_t* bytes = nullptr;
    uint32_t size = 0;
    const uint32_t file = MGApp() ? MGApp()->GetAppResFile() : 0;
    // A missing file, a failed lookup and an empty resource all end as size 0, which makes the
    // test of the template false.
    if (!file || RFReader(file).GetPtr(type, id, &bytes, &size)) size = 0;
    return {bytes, size};
}

// Takes 4 + 2 + 2 + 2 + 2 = 12 bytes, so the Init methods go on at offset 12. The partOrder isn't
// stored and starts at 0.
uint16_t ObjTemplate::Begin(Part& part) {
    part.objFlags = m_in.ReadUInt32();
    part.partID = m_in.ReadInt16();
    part.partOrder = 0;
    part.masterPart = m_in.ReadInt16();
    part.howGrow = m_in.ReadUInt16();
    return m_in.ReadUInt16();
}
Rect ObjTemplate::ReadRect() {
    Rect r;
    for (int16_t* edge : {&r.top, &r.left, &r.bottom, &r.right}) *edge = m_in.ReadInt16();
    return r;
}
uint32_t ObjTemplate::ReadColor() {
    return RealColor(m_in.ReadUInt32());
}

// 0x2000010 has the index 16 and gives the last entry, 0xFFFFFF; index 17 gives a warning and 0. A
// colour without the mark passes unchanged.
uint32_t RealColor(uint32_t color) {
    static constexpr uint32_t kColors[] = {0xB3B3B3, 0xBCBCBC, 0xA9B3CB, 0x6D6D83, 0xD2D2D2, 0xFAFAFA,
                                           0x969696, 0,        0,        0x64FF00, 0x1E4B00, 0xFF0000,
                                           0x41DC,   0x41DC,   0,        0xE8EBED, 0xFFFFFF};
    if (!(color & kSymbolicColor)) return color;
    const uint32_t index = color & 0xFFFFFF;
    if (index < std::size(kColors)) return kColors[index];
    DbgMsg(kDWarn) << "Symbolic Color too big, not in the table.";
    return 0;
}

int32_t ImageOfTemplate(uint32_t kind, int32_t id) {
    int32_t image = 0;
    RFReader file(MGApp()->GetAppResFile());
    // Built-in images are loaded by their negated id and without a file, so 300 becomes -300. An
    // id of 0, or a kind other than 0 and 2, leaves the answer at 0.
    if (id && kind == 0) LoadPanelImage(nullptr, -id, &image);
    if (id && kind == 2) LoadPanelImage(&file, id, &image);
    return image;
}

// Reads for each part: i32 class | i16 template number | i16 unused
bool MakeParts(Grouper& group, int32_t count, ObjTemplate& from, Point place) {
    group.partsList = NewObjList(group.heap, 0);
    if (!group.partsList || count < 0) return false;
    for (int32_t i = 0; i < count; i++) {
        const int32_t partClass = from.Data().ReadInt32();
        const int16_t partTemplate = from.Data().ReadInt16();
        from.Data().ReadInt16();
        // The status is asked after all three reads, so a template that ends too early doesn't
        // create an object from an incomplete entry.
        BasicObject* part = from.Data().Status() ? nullptr : NewObject(group.heap, 0, partClass);
        if (!part || !part->Init(place, partTemplate)) return false;
        part->owner = &group;
        if (ObjListInsert(&group.partsList, part, ObjList::kAtEnd)) return false;
        // Labels are sized here because they have no owner yet while Init runs.
        if (part->IsKindOf(kLabelClass)) part->Size(nullptr, 0);
    }
    return true;
}

// The template: 12 the parts, see MakeParts
BasicObject* Grouper::Init(Point place, int16_t templateId) {
    ObjTemplate from(FourCC("DDOD"), templateId);
    if (!from) return this;  // there is no template: an empty grouper
    // The word is taken as signed: 0xFFFF becomes -1, which MakeParts refuses.
    const int32_t parts = int16_t(from.Begin(*this));
    if (!MakeParts(*this, parts, from, place)) return nullptr;
    Size(nullptr, 0);
    SetIndicator(objFlags & kObjIndicator);
    return this;
}

// The template: 12 Rect | 20 colours u32 fore, back | 28 u32 kind of its image, i32 id
BasicObject* Cosmetic::Init(Point place, int16_t templateId) {
    ObjTemplate from(FourCC("Cosm"), templateId);
    if (!from) return nullptr;
    from.Begin(*this);
    bounds = from.ReadRect();
    fgColor = from.ReadColor();
    bgColor = from.ReadColor();
    const uint32_t kind = from.Data().ReadUInt32();
    const int32_t id = from.Data().ReadInt32();
    if (from.Data().Status()) return nullptr;
    image = ImageOfTemplate(kind, id);
    // The stored bounds are relative to the place: with v 10 and h 20, a top of 2 and a left of 3
    // become 12 and 23. The image comes after this, since it is placed by the final bounds.
    DOffsetRect(&bounds, place.h, place.v);
    PlacePanelImage(image, bounds);
    return this;
}

// The template: 12 to 27 as for cosmetics | 28 u32 colour of the text | 32 u32 kind of its image, i32 id | 40 Rect of
// distances from the bounds to the text | 48 u32 TextFlags | 52 a font as stored, in a multiple of 4 bytes | u32 length
// of the text, and the text
BasicObject* Label::Init(Point place, int16_t templateId) {
    constexpr uint32_t kCentered = kCenterVertically | kCenterVertically2, kFillsBackground = kExtraMargin;
    ObjTemplate from(FourCC("Labl"), templateId);
    if (!from) return nullptr;
    BinDataReader& in = from.Data();
    from.Begin(*this);
    bounds = from.ReadRect();
    fgColor = from.ReadColor();
    bgColor = from.ReadColor();
    const uint32_t textColor = from.ReadColor(), imageKind = in.ReadUInt32();
    const int32_t imageId = in.ReadInt32();
    const Rect insets = from.ReadRect();
    uint32_t flags = in.ReadUInt32();
    uint8_t font[256];
    in.ReadPStr(font, 4);
    const int32_t length = in.ReadInt32();
    // A negative length asks for more bytes than a resource can hold, so the read fails and the
    // check below rejects the template.
    const uint8_t* text = in.GetBytes(length < 0 ? SIZE_MAX : size_t(length));
    if (in.Status()) return nullptr;

    image = ImageOfTemplate(imageKind, imageId);
    DOffsetRect(&bounds, place.h, place.v);
    const Rect frame = {int16_t(bounds.top + insets.top), int16_t(bounds.left + insets.left),
                        int16_t(bounds.bottom - insets.bottom), int16_t(bounds.right - insets.right)};
    if (heap->kind != kPanelHeap) flags |= kOwnerPaints;
    if ((flags & kTextLayout) == kUnwrapped || (flags & kTextLayout) == kFitToText)
        flags = (flags & ~uint32_t{kTextLayout}) | kWrapWords;
    // Centring from the template is dropped. Parts 10 to 12 fill their background in any case, and
    // a label with the id 0 or kLabelPart does so when it has a background colour.
    flags &= ~kCentered;
    if ((partID >= 10 && partID <= 12) || ((!partID || partID == kLabelPart) && bgColor != kNoColor))
        flags |= kFillsBackground;
    // The greatest length for a standard font, of which the next byte is the number.
    constexpr uint8_t kStandardFont = 7;
    // A stored length of 8 or more is a font to build. A shorter one picks from this table by the
    // next byte: 2 gives the dialog font, while a length of 0 or a number above 2 gives the
    // application font.
    const int32_t standard[] = {gStandardFonts.application, gStandardFonts.system, gStandardFonts.dialog};
    const int32_t made =
        font[0] > kStandardFont ? TNewFontFromStash(font) : TRetainFont(standard[font[0] && font[1] < 3 ? font[1] : 0]);
    textRec = TNew(&frame, flags, text, length, made, textColor, bgColor);
    // Gives back the reference taken above. The comparison below needs just the number, not the
    // font.
    TDisposeFont(made);
    const bool isUsualFont = made == gStandardFonts.application, standsAlone = !partID || partID == kLabelPart;
    if (textRec && isUsualFont && standsAlone && templateId > 0) ApplyTextStyle(textRec, kPanelTexts);
    return textRec ? this : nullptr;
}
