// How Booleans look: their faces, their texts, and what shows that Enter or the keys are for them.
#include "QXManager/Colors.h"
#include "QXManager/Pens.h"
#include "QXManager/TextRecord.h"
#include "controls/Boolean.h"
#include "heapobjs/Blinking.h"
#include "heapobjs/EventContexts.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/ObjectQueries.h"
#include "heapobjs/ObjectState.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PartProperties.h"
#include "heapobjs/SystemControls.h"
#include "panel/KeyMap.h"
#include "windows/Input.h"
#include "windows/Windows.h"

// Damaged files can have any part there; only these classes take the number of a face.
static bool IsMultiCosmetic(const BasicObject* object) {
    return ObjIsKindOf(object, kMultiCosmeticClass) || ObjIsKindOf(object, kBigMultiCosmeticClass);
}
static bool IsFace(const BasicObject* object) {
    // An object that is no part gets id 0 and so fails the tests of ids below, before anything is
    // cast on the strength of its id.
    const int32_t id = object->IsKindOf(kPartClass) ? static_cast<const Part*>(object)->partID : 0;
    if (id == kButtonTextPart) return object->IsKindOf(kMultiLabelClass);
    // The id alone isn't enough: the class is tested as well, because a face is drawn with the
    // address of an int16_t number instead of the Boolean's own data.
    const bool showsValue =
        id == kButtonPart || (id >= kButtonGlyphPart && id <= kButtonOverlayPart) || id == kThirdButtonPart;
    return showsValue && IsMultiCosmetic(object);
}
MultiCosmetic* StdBool::Button() const {
    Part* const button = FindPart(this, kButtonPart);
    return IsMultiCosmetic(button) ? static_cast<MultiCosmetic*>(button) : nullptr;
}
MultiLabel* StdBool::ButtonText() const {
    Part* const text = FindPart(this, kButtonTextPart);
    return ObjIsKindOf(text, kMultiLabelClass) ? static_cast<MultiLabel*>(text) : nullptr;
}

// On a button of its own colour the text couldn't be read: then it is drawn in black or white.
static void DrawTextOnButton(MultiLabel* text, const Cosmetic* button, int16_t* look, int32_t state) {
    uint32_t color = 0, background = 0, color2;
    if (text->textRec) TGetFontAndColor(text->textRec, &color, &background);
    Rect both;
    // Only a text without a background of its own, in exactly the button's background colour and
    // overlapping the button, counts as unreadable. A text beside the button keeps its colour.
    const bool isUnreadable = text->textRec && button && background == kNoColor && color == button->bgColor &&
                              color != kNoColor && DSectRect(&text->bounds, &button->bounds, &both);
    // Black text (0) turns white, and text of any other colour turns black: 0xFFFFFF on a white
    // button is drawn with 0.
    color2 = color ? 0 : 0xFFFFFF;
    if (isUnreadable) SetWholeTextColors(text->textRec, &color2, nullptr);
    text->Draw(look, state);
    // The record belongs to the text and outlasts this drawing, so its own colour has to come
    // back.
    if (isUnreadable) SetWholeTextColors(text->textRec, &color, nullptr);
}

void StdBool::DrawFaces(const void* value, int32_t state) {
    // One number serves all faces, so that button and text can't show different states within one
    // drawing.
    int16_t look = Look(value);
    const bool hasOwnLook = BooleanSystemLook(this) == kOwnLook;
    ForEachPartFromBack([&](BasicObject* part) {
        if (part->IsHidden() && !gPanelState.drawEverything) return;
        // IsFace comes first because other labels, such as one with a different part id, can be of
        // the same class.
        if (hasOwnLook && IsFace(part) && part->IsKindOf(kMultiLabelClass))
            DrawTextOnButton(static_cast<MultiLabel*>(part), Button(), &look, state);
        else
            DrawPart(this, IsFace(part) ? &look : nullptr, part, state);
    });
}
void StdBool::Draw(void* data, int32_t mode) {
    if (ObjIsHidden(this, true) && !gPanelState.drawEverything) return;
    // Without an owner the value stays null, which Look takes for false.
    const void* const value = data ? data : owner ? owner->DataPtr(this, kDataShown) : nullptr;
    // The ring is drawn before the faces, and the inner block ends the pen's scope before they are
    // drawn. 0x10 is the bit that DrawOutline tests as kOfFocus.
    if (IsDefaultButton()) {
        const PenScope pen;
        SelectFramePen(this);
        DrawOutline({}, 0x10);
    }
    DrawFaces(value, ObjBlinkDrawState(this, CheckDrawState(heap, mode)));
    DrawMarks();
}

uint32_t StdBool::DisplayVal(const void* old, const void* value, int32_t form) {
    if (!value) {
        DbgMsg(kDWarn) << "StdBool::DisplayVal: no execute data";
        return kReplyFailed;
    }
    const int16_t look = Look(value);
    // Faces are compared, not bytes: 1 and 2 both give face 1, so nothing is drawn. Both values
    // are judged by the present state of the press, so a change of that state alone goes unnoticed
    // unless old is null.
    if ((old && Look(old) == look) || !ObjIsShown(this)) return 0;
    if (gPanelState.displayToGreyed || ObjOrOwnerIsGreyed(this, true)) {
        oUpdate(this, 1);
        return kReplyRedrawn;
    }
    uint32_t reply = 0;
    ForEachPart([&](BasicObject* part) {
        // The parts get the number of the face, not the value, and their replies are merged into
        // one.
        if (IsFace(part) && !part->IsHidden()) reply |= part->DisplayVal(nullptr, &look, form);
    });
    return reply;
}

// Rings around buttons.

bool StdBool::IsDefaultButton() const {
    return KeyMap(heap).lookupTarget({vkReturn}) == this && WIsActive(HeapGetWindow(heap)) &&
           HeapIsRunTimeOperable(heap) && !ObjOrOwnerIsGreyed(this, true) && BooleanSystemLook(this) == kSystemButton;
}
static constexpr int16_t kRingWidth = 2;  // for the default button; other rings have half of it

void StdBool::DrawOutline(Point offset, uint32_t mode) {
    constexpr uint32_t kOfFocus = 0x10;
    const Part* const button = FindPart(this, kButtonPart);
    if (!(mode & kOfFocus) || !button || BooleanSystemLook(this) != kSystemButton)
        return DDO::DrawOutline(offset, mode);
    Rect ring = button->bounds;
    DOffsetRect(&ring, offset.h, offset.v);
    // Each pass goes one pixel further out: a button from 10 to 30 gets a ring at 9 to 31, and as
    // default button another at 8 to 32.
    for (int16_t i = IsDefaultButton() ? kRingWidth : 1; i > 0; i--) {
        DInsetRect(&ring, -1, -1);
        DFrameRect(&ring);
    }
}
void StdBool::Invalidate(int32_t mode) {
    if (mode != 1 && !IsHidden() && BooleanSystemLook(this) != kOwnLook) {
        Rect ring;
        GetRect(&ring, 3);
        if (const Part* const button = partsList ? FindPart(this, kButtonPart) : nullptr)
            DUnionRect(&button->bounds, &ring);
        // The full width is used even for buttons that have the thin ring or none now, so the area
        // covers either ring.
        DInsetRect(&ring, -kRingWidth, -kRingWidth);
        InvalObj(heap, &ring);
    }
    DDO::Invalidate(mode);
}

void StdBool::GetRect(Rect* out, int32_t selector) {
    DDO::GetRect(out, selector);
    const Part* const text = selector == 3 && partsList ? FindPart(this, kButtonTextPart) : nullptr;
    if (!text || text->IsHidden()) return;
    Rect around = text->bounds;
    // The text's surroundings count by one pixel at each edge, and Invalidate gets them through
    // selector 3.
    DInsetRect(&around, -1, -1);
    DUnionRect(&around, out);
}

// The face for the pressed button gets a lighter colour at the same time.
uint32_t StdBool::SetColors(int32_t part, int32_t, uint32_t fore, uint32_t back, uint32_t mask) {
    // Index 0 leads to entry 2 and index 1 to entry 3. Look picks 2 while a true Boolean is held
    // and 3 while a false one is, so each pressed face matches the value that a release would
    // give.
    constexpr int32_t kToPressedFace = 2;
    MultiCosmetic* const button = part == kButtonPart ? Button() : nullptr;
    if (!ObjIsKindOf(button, kBigMultiCosmeticClass)) return 0;
    uint32_t lightFore = fore, lightBack = back, unused;
    // Values from kNoColor upwards aren't colours to lighten and are passed on unchanged.
    if (fore < kNoColor) DCalcHiliteColor(fore, &lightFore, &unused);
    if (back < kNoColor) DCalcHiliteColor(back, &lightBack, &unused);
    return static_cast<BigMultiCosmetic*>(button)->SetEntryColors(button->index + kToPressedFace, lightFore, lightBack,
                                                                  mask);
}
