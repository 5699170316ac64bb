/*
 * Finds the names, type names and descriptions by which objects are presented, and answers which
 * part holds a control's main text and which object counts as its owner. Names are read from label
 * parts through TextOfPart, which yields an empty text when there is no such part, so that callers
 * can fall back to another name. Descriptions are kept in a separate object that is fetched,
 * changed and stored again.
 */
#include "heapobjs/ObjNames.h"

#include "execsupp/TextResults.h"
#include "heapobjs/Above.h"
#include "heapobjs/CLStrObj.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/Label.h"
#include "heapobjs/OHExtension.h"
#include "mgcore/ResourceManager.h"
#include "vi/VI.h"

static std::string TextOfPart(const BasicObject* object, int32_t partID) {
    constexpr size_t kLongest = 255;
    const Part* const part = FindPart(object, partID);
    // The part found may be of another class, so it is checked before the cast. Longer texts are
    // cut after 255 bytes.
    if (!ObjIsKindOf(part, kLabelClass)) return {};
    return std::string(TextOf(static_cast<const Label*>(part)->GetText()).substr(0, kLongest));
}
static const BasicObject* ControlOf(const BasicObject* object) {
    const BasicObject* const control =
        ObjIsKindOf(object, kFPDCOClass) ? static_cast<const FPDCO*>(object)->ddo : object;
    if (ObjIsKindOf(control, kDDOClass)) return control;
    DbgMsg(kDWarn) << "DDOName called on non-DDO";
    return nullptr;
}

std::string DDOName(const BasicObject* object, bool preferCaption) {
    const BasicObject* const control = ControlOf(object);
    if (!control) return {};
    const std::string caption = preferCaption ? TextOfPart(control, kCaptionPart) : std::string();
    // A missing or empty caption falls back to the label.
    return caption.empty() ? TextOfPart(control, kLabelPart) : caption;
}
std::string GetLabelAndCaption(const BasicObject* object) {
    const std::string label = TextOfPart(object, kLabelPart), caption = TextOfPart(object, kCaptionPart);
    // Caption "Speed" and label "v" give "Speed [v]"; if one is empty, the other stands alone
    // without brackets.
    std::string text = caption.empty() ? label : label.empty() ? caption : caption + " [" + label + "]";
    // For a text of blanks the search gives npos, and erasing that many characters empties it.
    text.erase(0, text.find_first_not_of(" \t\r\n"));
    return text;
}
// Tries the name of the style first, then for a heap's extension that of its VI, and last the name
// of the class. Style 0 isn't looked up.
std::string GetObjTypeName(const BasicObject* object) {
    const int32_t style = ObjStyleId(object);
    const std::string name = style ? GetAppIndString(style, 1) : std::string();
    if (!name.empty()) return name;
    if (ObjClassId(object) == kExtensionClass)
        if (const VirtualInstrument* const vi = HeapGetVI(object->heap)) return GetVIDisplayName(vi);
    const HeapClass* const heapClass = object->Class();
    return heapClass ? heapClass->name : "";
}

const LStr* GetObjDescriptionString(const BasicObject* object, ObjText which) {
    return CLStrObjStringAt(object->GetDescription(), which);
}
MgErr SetObjDescriptionString(BasicObject* object, const LStr* text, ObjText which) {
    const HeapClass* const heapClass = object->Class();
    if (!heapClass || (heapClass->kind != kDDOKind && heapClass->kind != FourCC("GNRC"))) {
        DbgMsg(kDWarn) << "Class has no help strings";
        return kErrBadArg;
    }
    CLStrObj* texts = object->GetDescription();
    // Setting and trimming take the address of the pointer and may exchange the object, so it is
    // stored again afterwards, even if setting the text failed.
    const MgErr err = CLStrObjSetString(object->heap, &texts, text, which);
    CLStrObjTrim(&texts);
    object->SetDescription(texts);
    return err;
}

// Which part counts depends on the class: kTextPart is the main text of a string, but not of a
// numeric.
bool IsMainTextPart(int32_t partID, int32_t classId) {
    switch (classId) {
        case kRingClass:
            return partID == kRingTextPart;
        case kNumericClass:
        case kTimeStampClass:
            return partID == kNumberTextPart;
        case kStringClass:
        case kComboBoxClass:
            return partID == kTextPart;
        default:
            return false;
    }
}
BasicObject* LogicalOwner(const BasicObject* object) {
    for (BasicObject* owner = object->owner; owner; owner = owner->owner) {
        switch (ObjClassId(owner)) {
            case kGrouperClass:
            case kTabControlClass:
            case kPageClass:
            case kPaneClass:
            case kSplitterClass:
                // Leaves the switch and not the loop, so the search goes on outwards. For a
                // control on a page of a tab control, both containers are skipped.
                break;
            default:
                return owner;
        }
    }
    return nullptr;
}
