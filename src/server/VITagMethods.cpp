// Named values that programs keep with a VI, and that are saved with it.
#include "heapobjs/ObjectProperties.h"
#include "server/ObjectTagMethods.h"
#include "server/VIMethodsPriv.h"
#include "vi/ObjectTags.h"
#include "vi/VI.h"

// Four work on the tables of all objects of the panel as well as on the VI's own, and answer how many they have
// changed.
MgErr DeleteTagEverywhere(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    const std::string name = given.Text(1);
    TagDataTable* const tags = GetVITagTable(*ref.VI());
    ObjectTagRegistry* const objects = GetObjectTags(*ref.VI());
    const int32_t count = objects ? objects->DeleteEverywhere(name) : 0;
    given.Give(0, count + int32_t{tags && tags->Delete(name)});
    return kErrNone;
}
MgErr SetTagWhereItIs(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    TagDataTable* const tags = GetVITagTable(*ref.VI());
    const std::string name = given.Text(1);
    const QxVariant* const value = given.Variant(2);
    ObjectTagRegistry* const objects = GetObjectTags(*ref.VI());
    const int32_t count = objects && value ? objects->SetWhereItIs(name, *value) : 0;
    const bool isSet = tags && value && tags->Find(name) && !tags->Set(name, *value);
    given.Give(0, count + int32_t{isSet});
    return kErrNone;
}
MgErr SetTagPersistence(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    TagDataTable* const tags = GetVITagTable(*ref.VI());
    const std::string name = given.Text(1);
    ObjectTagRegistry* const objects = GetObjectTags(*ref.VI());
    const int32_t count = objects ? objects->SetAttributeWhereItIs(name, given.Bool(2)) : 0;
    given.Give(0, count + int32_t{tags && tags->SetAttribute(name, given.Bool(2))});
    return kErrNone;
}
MgErr DeleteAllTags(VIRef& ref, MethodRequest& request) {
    TagDataTable* const tags = GetVITagTable(*ref.VI());
    ObjectTagRegistry* const objects = GetObjectTags(*ref.VI());
    const int32_t count = objects ? objects->Clear() : 0;
    MethodParameters(request).Give(0, count + (tags ? int32_t(tags->All().size()) : 0));
    if (tags) tags->Clear();
    return kErrNone;
}

// The parameters are the same for the tags of a VI and of an object.
static MgErr SetTagIn(TagDataTable& tags, const MethodParameters& given) {
    const QxVariant* const value = given.Variant(2);
    const QxVariant none;
    QxVariant previous;
    const uint32_t persists = given.Bool(3);
    MgErr err = tags.Set(given.Text(1), value ? *value : none, &persists, &previous);
    if (!err && given.Has(4)) err = QxVariant::CopyInto(&previous, given.VariantHolder(4));
    given.Give(0, !err);
    return err;
}
static MgErr GiveTag(const MethodParameters& given, int32_t index, const TagDataTable::Tag* tag) {
    const QxVariant none;
    if (!given.Has(index)) return kErrNone;
    if (tag && tag->readErr) return tag->readErr;
    return QxVariant::CopyInto(tag ? tag->value.get() : &none, given.VariantHolder(index));
}
static MgErr GetTagFrom(const TagDataTable* tags, const MethodParameters& given) {
    const TagDataTable::Tag* const tag = tags ? tags->Find(given.Text(1)) : nullptr;
    const MgErr err = GiveTag(given, 3, tag);
    given.Give(0, !err && tag);
    given.Give(2, tag && tag->attribute);
    return err;
}
// It stays when its value can't be given.
template <class Delete>
static MgErr DeleteTagFrom(const TagDataTable* tags, const MethodParameters& given, Delete remove) {
    const std::string name = given.Text(1);
    const TagDataTable::Tag* const tag = tags ? tags->Find(name) : nullptr;
    if (const MgErr err = GiveTag(given, 2, tag)) return err;
    given.Give(0, tag && remove(name));
    return kErrNone;
}

MgErr SetTag(VIRef& ref, MethodRequest& request) {
    return SetTagIn(EnsureVITagTable(*ref.VI()), MethodParameters(request));
}
MgErr GetTag(VIRef& ref, MethodRequest& request) {
    return GetTagFrom(GetVITagTable(*ref.VI()), MethodParameters(request));
}
MgErr DeleteTag(VIRef& ref, MethodRequest& request) {
    TagDataTable* const tags = GetVITagTable(*ref.VI());
    return DeleteTagFrom(tags, MethodParameters(request), [&](const std::string& name) { return tags->Delete(name); });
}

static constexpr MethodRow kObjectTagRows[] = {
    {kSetObjectTag, kSetObjectTagAttribute, kPropBool, kPropStateFlags},
    {kSetObjectTagAlone, kDeleteObjectTagAlone, kPropBool, kPropStateFlags},
};
static const PropRows gObjectTagMethods(3, kObjectTagRows, true);

bool IsObjectTagMethod(uint32_t id) {
    return (id >= kSetObjectTag && id <= kSetObjectTagAttribute) ||
           (id >= kSetObjectTagAlone && id <= kDeleteObjectTagAlone);
}
MgErr DoObjectTagMethod(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request) {
    const MethodParameters given(request);
    ObjectTagRegistry* const objects = GetObjectTags(vi);
    TagDataTable* const tags = objects ? objects->Find(uid) : nullptr;
    switch (request.id) {
        case kSetObjectTag:
        case kSetObjectTagAlone: {
            TagDataTable& table = EnsureObjectTags(vi).Ensure(uid);
            const MgErr err = SetTagIn(table, given);
            if (table.All().empty()) GetObjectTags(vi)->RemoveObject(uid);
            return err;
        }
        case kGetObjectTag:
        case kGetObjectTagAlone:
            return GetTagFrom(tags, given);
        case kDeleteObjectTag:
        case kDeleteObjectTagAlone:
            return DeleteTagFrom(tags, given, [&](const std::string& name) { return objects->Delete(uid, name); });
        case kSetObjectTagAttribute:
            given.Give(0, tags && tags->SetAttribute(given.Text(1), given.Bool(2)));
            return kErrNone;
        default:
            return kErrNotSupported;
    }
}

MgErr GetTagNames(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    std::vector<std::string> names;
    if (const TagDataTable* const tags = GetVITagTable(*ref.VI()))
        for (const TagDataTable::Tag& tag : tags->All()) names.push_back(tag.name);
    const MgErr err = given.Has(1) ? GiveTexts(given.Value(1), names) : kErrNone;
    given.Give(0, given.Has(1) && !err && !names.empty());
    return err;
}
