// Access to the properties of an element of a project document.
#include "libraries/BytesProperty.h"
#include "libraries/ProjectData.h"
#include "libraries/ProjectDataItem.h"
#include "mgcore/PathRef.h"
#include "mgcore/QXExcept.h"

// The saved flag is set before the caller stores a value, because Clear, which runs first in each
// Set, uses it to decide whether the document is marked as modified. An existing property keeps
// the spelling of its first name: setting "color" after "Color" changes the value under "Color".
// The reference holds until the property is removed.
CProjectDataProperty& CProjectDataItem::FindOrAddProperty(std::string_view name, bool saved) {
    auto found = m_properties.find(name);
    if (found == m_properties.end()) found = m_properties.emplace(name, CProjectDataProperty(this)).first;
    found->second.SetSaved(saved);
    return found->second;
}

// Null means either that the name is missing or that the type differs, which is why the getters
// can't tell the two apart. The pointer holds until the property is removed.
const CProjectDataProperty* CProjectDataItem::FindProperty(std::string_view name, qxProjectPropType type) const {
    const auto found = m_properties.find(name);
    return found != m_properties.end() && found->second.GetType() == type ? &found->second : nullptr;
}

std::vector<std::string> CProjectDataItem::EnumPropertyNames() const {
    std::vector<std::string> names;
    for (const auto& [name, property] : m_properties) names.push_back(name);
    return names;
}

// kNoProp also comes back for a property that exists without a value; HasProperty tells the
// difference.
qxProjectPropType CProjectDataItem::GetPropertyType(std::string_view name) const {
    const auto found = m_properties.find(name);
    return found == m_properties.end() ? kNoProp : found->second.GetType();
}

bool CProjectDataItem::IsPropertySaved(std::string_view name) const {
    const auto found = m_properties.find(name);
    return found != m_properties.end() && found->second.IsSaved();
}

HResult CProjectDataItem::RemoveProperty(std::string_view name) {
    const auto found = m_properties.find(name);
    if (found == m_properties.end()) return kHResultBadArg;
    // Read before erasing, which destroys the property. Removing one that isn't saved doesn't
    // touch the file, so it leaves the document unmarked.
    const bool saved = found->second.IsSaved();
    m_properties.erase(found);
    if (saved) TrackChange();
    return kHResultOK;
}

// Goes through RemoveProperty for each one, so that saved properties mark the document.
void CProjectDataItem::RemoveAllProperties() {
    while (!m_properties.empty()) RemoveProperty(std::string(m_properties.begin()->first));
}

void CProjectDataItem::CopyPropertiesFrom(const CProjectDataItem& source, bool clear) {
    // With clear, copying from itself would remove the very properties to be copied; without it,
    // CopyValue would wipe each value before reading it.
    if (&source == this) return;
    if (clear) RemoveAllProperties();
    // Properties of the same name are overwritten, while others stay unless clear is set. The
    // copies report later changes to this element, not to the source.
    for (const auto& [name, property] : source.m_properties)
        FindOrAddProperty(name, property.IsSaved()).CopyValue(property);
}

// ---- Setters

void CProjectDataItem::SetBool(std::string_view name, bool value, bool saved) {
    FindOrAddProperty(name, saved).Set(kBoolProp, int64_t{value});
}
void CProjectDataItem::SetInt(std::string_view name, int32_t value, bool saved) {
    FindOrAddProperty(name, saved).Set(kIntProp, int64_t{value});
}
void CProjectDataItem::SetUInt(std::string_view name, uint32_t value, bool saved) {
    // 64 bits hold the whole unsigned range, so 4294967295 stays positive and is written to the
    // file that way.
    FindOrAddProperty(name, saved).Set(kUIntProp, int64_t{value});
}
void CProjectDataItem::SetDouble(std::string_view name, bool saved, double value) {
    FindOrAddProperty(name, saved).Set(value);
}
void CProjectDataItem::SetString(std::string_view name, std::string text, bool saved) {
    FindOrAddProperty(name, saved).Set(kStrProp, std::move(text));
}
void CProjectDataItem::SetBin(std::string_view name, std::string bytes, bool saved) {
    FindOrAddProperty(name, saved).Set(kBinProp, std::move(bytes));
}
void CProjectDataItem::SetRef(std::string_view name, std::string text, bool saved) {
    // The text isn't checked here. GetRef does that on reading, and a path may name an element
    // that is added later.
    FindOrAddProperty(name, saved).Set(kRefProp, std::move(text));
}
void CProjectDataItem::SetXml(std::string_view name, std::string text, bool saved) {
    FindOrAddProperty(name, saved).Set(kXmlProp, std::move(text));
}
void CProjectDataItem::SetPath(std::string_view name, const PathRef& path, bool saved) {
    // GetPathOf reads the text back with the same format, so the two must change together.
    FindOrAddProperty(name, saved).Set(kPathProp, path.ToString(PathRefFormatPlatformIndependent()));
}
void CProjectDataItem::SetPathRel(std::string_view name, const PathRef& path, bool saved) {
    FindOrAddProperty(name, saved).Set(kPathRelProp, path.ToString(PathRefFormatPlatformIndependent()));
}

// ---- Getters

HResult CProjectDataItem::GetBool(std::string_view name, bool* value) const {
    const CProjectDataProperty* property = FindProperty(name, kBoolProp);
    if (!property) return kHResultBadArg;
    *value = property->GetInteger() != 0;
    return kHResultOK;
}

HResult CProjectDataItem::GetUInt(std::string_view name, uint32_t* value) const {
    const CProjectDataProperty* property = FindProperty(name, kIntProp);
    // A name has just one property, so at most one of the two lookups succeeds. An Int of -1 is
    // answered as 4294967295.
    if (!property) property = FindProperty(name, kUIntProp);
    if (!property) return kHResultBadArg;
    *value = static_cast<uint32_t>(property->GetInteger());
    return kHResultOK;
}

HResult CProjectDataItem::GetInt(std::string_view name, int32_t* value) const {
    uint32_t bits;
    // Reuses the lookup for both integer types and reads the same 32 bits as signed: a UInt of
    // 4294967295 gives -1. After a failure *value is unchanged.
    if (const HResult failed = GetUInt(name, &bits)) return failed;
    *value = static_cast<int32_t>(bits);
    return kHResultOK;
}

HResult CProjectDataItem::GetDouble(std::string_view name, double* value) const {
    const CProjectDataProperty* property = FindProperty(name, kDblProp);
    if (!property) return kHResultBadArg;
    *value = property->GetDouble();
    return kHResultOK;
}

HResult CProjectDataItem::GetTextOf(std::string_view name, qxProjectPropType type, std::string* text) const {
    const CProjectDataProperty* property = FindProperty(name, type);
    if (!property) return kHResultBadArg;
    *text = property->GetText();
    return kHResultOK;
}

// Texts that the file can't hold as such are stored as flat data.
HResult CProjectDataItem::GetString(std::string_view name, std::string* text) const {
    // The type of the property decides: Bin is decoded by TextFromProperty, and anything else must
    // be kStrProp. Bytes that can't be decoded give the same answer as a missing property.
    const CProjectDataProperty* const flat = FindProperty(name, kBinProp);
    if (!flat) return GetTextOf(name, kStrProp, text);
    const MgErr err = TryMgErr([&] { return TextFromProperty(flat->GetText(), text); });
    return err ? kHResultBadArg : kHResultOK;
}
HResult CProjectDataItem::GetBin(std::string_view name, std::string* bytes) const {
    return GetTextOf(name, kBinProp, bytes);
}
HResult CProjectDataItem::GetXml(std::string_view name, std::string* text) const {
    return GetTextOf(name, kXmlProp, text);
}

HResult CProjectDataItem::GetPathOf(std::string_view name, qxProjectPropType type, PathRef* path) const {
    std::string text;
    if (const HResult failed = GetTextOf(name, type, &text)) return failed;
    // Text that doesn't form a path gives kHResultFail, whereas a missing property gives
    // kHResultBadArg.
    return TryMgErr([&] { *path = PathRef(text, PathRefFormatPlatformIndependent()); }) ? kHResultFail : kHResultOK;
}
HResult CProjectDataItem::GetPath(std::string_view name, PathRef* path) const {
    return GetPathOf(name, kPathProp, path);
}
HResult CProjectDataItem::GetPathRel(std::string_view name, PathRef* path) const {
    return GetPathOf(name, kPathRelProp, path);
}

// Not const, because a reference held as a path is replaced by the ID once it is resolved. Later
// calls then skip the search, and the reference no longer depends on the element's name or place.
HResult CProjectDataItem::GetRef(std::string_view name, std::string* id) {
    // Cleared first, so that *id is empty after each failure below.
    id->clear();
    std::string text;
    if (const HResult failed = GetTextOf(name, kRefProp, &text)) return failed;
    if (text.starts_with('/')) {
        const CProjectDataItem* item = m_document->FindItemByPath(text);
        // The path stays in the property, so a later call can succeed once the element exists and
        // has an ID.
        if (!item || QXGuidEqual(item->GetID(), *QXGuidNull())) return kHResultFail;
        text = GuidToBracedText(item->GetID());
        // Without this, merely reading a saved reference would mark the document as modified,
        // since Set reports a change through Clear.
        const ChangeSuspension suspended(*m_document);  // the new text means the same as the old one
        m_properties.find(name)->second.Set(kRefProp, text);
    }
    QXGuidType guid;
    // Empty text is a valid reference to nothing and gives kHResultOK with an empty *id.
    if (!text.empty() && !BracedTextToGuid(text, &guid)) return kHResultFail;
    *id = text;
    return kHResultOK;
}

HResult CProjectDataItem::GetRefVerified(std::string_view name, std::string* id) {
    if (const HResult failed = GetRef(name, id)) return failed;
    QXGuidType guid;
    // GetRef checks only the form of an ID that is already stored, so the element itself is looked
    // up here. An empty reference passes, as there is nothing to find.
    if (id->empty() || (BracedTextToGuid(*id, &guid) && m_document->FindItemByID(guid))) return kHResultOK;
    id->clear();
    return kHResultFail;
}
