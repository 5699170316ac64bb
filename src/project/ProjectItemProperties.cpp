/*
 * Turns typed values into properties of a project's data elements and tells observers about the
 * change. SetItemProperty takes the old value as text first, writes through WriteProperty under
 * the project's lock, and notifies only after the lock is released. WriteProperty tries the
 * property types in a fixed order and falls back to flattened bytes, so a value without a matching
 * type is still kept. It needs the item just to resolve references, which lets it fill elements
 * that belong to no project yet.
 */
#include "project/ProjectItemProperties.h"

#include <cstdio>
#include <utility>

#include "context/ContextParts.h"
#include "context/QXTarget.h"
#include "libraries/ProjectDataBuilder.h"
#include "libraries/ProjectXMLFormat.h"
#include "libraries/VariantProperty.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"
#include "mgcore/StringUtils.h"
#include "project/Project.h"
#include "project/ProjectItemNotify.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectRefs.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/ObjectClasses.h"

// The item that a value refers to, if it is in the same project; otherwise null.
static CProjectItem* FindReferredItem(const CProjectItem& item, const QxVariant& value) {
    // The class test must come first: Data() is read as a 32-bit refnum below, which holds only
    // for values of this class.
    if (!value.Type() || !QXObjClassIsA(value.Type().OMIdKind(), kItemRefClass)) return nullptr;
    CProjectItem* const other = GetItemOfRefnum(*static_cast<const uint32_t*>(value.Data()));
    return other && other->GetProject() == item.GetProject() ? other : nullptr;
}
// Whether XML has room for all bytes of the text. Flat data have it.
static bool FitsXML(const std::string& text) {
    // The text is escaped before it is parsed, so markup characters in it don't count against it;
    // only what escaping can't carry does.
    std::string element = "<a>";
    AppendEscaped(&element, text, kContentEscapes);
    return IsWellFormedXML(element + "</a>");
}
MgErr WriteProperty(const CProjectItem& item, CProjectDataItem& element, const std::string& name,
                    const QxVariant& value, bool saved, bool isXml) {
    const QXDataPtr data{value.Type(), value.Data()};
    const auto isWithin = [&](double least, double most) {
        const double number = data.GetDouble();
        return number >= least && number <= most;
    };
    const TDImpPtr& type = value.Type();
    const uint16_t code = type.PlainCode();
    std::string text;
    if (type.IsBoolean()) {
        element.SetBool(name, *static_cast<const uint8_t*>(value.Data()) != 0, saved);
    } else if (type.IsString() && !data.GetString(&text) && (!saved || FitsXML(text))) {
        isXml ? element.SetXml(name, text, saved) : element.SetString(name, text, saved);
    } else if (type.IsPath()) {
        const Path path = *static_cast<const Path*>(value.Data());
        uint8_t isRelative = 0;
        if (value.HasAttribute(kPathIsRelative)) value.GetAttribute(kPathIsRelative, &isRelative, GetBooleanTDR());
        isRelative ? element.SetPathRel(name, PathRef(path), saved) : element.SetPath(name, PathRef(path), saved);
    } else if (code >= kTCUInt8 && code <= kTCUInt64 && isWithin(0, UINT32_MAX)) {
        element.SetUInt(name, static_cast<uint32_t>(data.GetInt32()), saved);
    } else if (code >= kTCInt8 && code <= kTCInt64 && isWithin(INT32_MIN, INT32_MAX)) {
        element.SetInt(name, data.GetInt32(), saved);
    } else if (code == kTCFloat32 || code == kTCFloat64) {
        // Here saved comes before the number, unlike in the other setters. Swapped arguments would
        // still compile, as bool and double convert to each other.
        element.SetDouble(name, saved, data.GetDouble());
    } else if (const CProjectItem* const other = FindReferredItem(item, value)) {
        element.SetRef(name, GuidToBracedText(other->GetGUID()), saved);
    } else {
        AutoDSHandle<LStrHandle> flat;
        // Flattening fails before the element is touched, so the old property stays.
        if (const MgErr err = QxVariantFlattenExp(&value, flat.Var(), kRunningVersion)) return err;
        element.SetBin(name, LStrHandleToStdString(flat.Get()), saved);
    }
    return kErrNone;
}

// The property's old value as text, for observers.
static std::string TextOfProperty(const CProjectDataItem& element, const std::string& name) {
    const auto found = element.GetProperties().find(name);
    if (found == element.GetProperties().end()) return {};
    const CProjectDataProperty& its = found->second;
    char text[32];
    switch (its.GetType()) {
        case kBoolProp:
            return its.GetInteger() ? "true" : "false";
        case kIntProp:
        case kUIntProp:
            // Unsigned numbers are shown as signed ones: 4000000000 becomes "-294967296".
            return std::to_string(static_cast<int32_t>(its.GetInteger()));
        case kDblProp:
            snprintf(text, sizeof text, "%g", its.GetDouble());
            return text;
        case kStrProp:
        case kXmlProp:
        case kRefProp:
            return its.GetText();
        // Paths and bytes have no text form, so observers get the same empty text as for a
        // property that didn't exist.
        default:
            return {};
    }
}
MgErr SetItemProperty(CProjectItem& item, const std::string& name, const QxVariant& value, bool saved, bool isXml) {
    const CProjectDataItem::Ref element = item.GetDataItem();
    if (!element) return kErrBadArg;
    // This has to precede the write, which replaces the value.
    const std::string old = TextOfProperty(*element, name);
    // The address of a machine is also that of its context.
    const QXContext* const context = name == "alias.value" && item.GetTarget() == &item && element->HasProperty(name)
                                         ? item.GetItemAppContext()
                                         : nullptr;
    const MgErr err = TryMgErr([&] {
        // The lock ends with this lambda, so the context and the observers below are reached
        // without it.
        const std::lock_guard hold(item.GetProject()->GetLock()->mutex);  // other threads may be reading properties
        return WriteProperty(item, *element, name, value, saved, isXml);
    });
    if (err) return err;
    std::string address;
    // The address is read back from the element, so a value that wasn't stored as a string leaves
    // the context alone.
    if (context && !element->GetString(name, &address)) {
        context->Parts().binding->SetAddress(address);
        if (QXTarget* const machine = FindTargetOf(context->GetNumber())) machine->SetName(address);
    }
    TellPropertyChange(item, name, old);
    return kErrNone;
}
