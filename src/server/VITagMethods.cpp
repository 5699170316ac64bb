// Methods for named values that programs keep with a VI, and that are saved with it.
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectProperties.h"
#include "server/ObjectTagMethods.h"
#include "server/VIMethodsPriv.h"
#include "vi/ObjectTags.h"
#include "vi/VI.h"

// The first four methods change the tables of all objects of the panel as well as the VI's own, and answer how many
// values they have changed.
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
// Deletes a value after it has been given: it stays when that fails.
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

// Methods for the named values of an object, by its UID.

static TagDataTable* TagsOf(VirtualInstrument& vi, uint32_t uid) {  // null for an unknown object
    ObjectTagRegistry* const objects = GetObjectTags(vi);
    return objects ? objects->Find(uid) : nullptr;
}
MgErr SetObjectTag(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request) {
    TagDataTable& table = EnsureObjectTags(vi).Ensure(uid);
    const MgErr err = SetTagIn(table, MethodParameters(request));
    if (table.All().empty()) GetObjectTags(vi)->RemoveObject(uid);
    return err;
}
MgErr GetObjectTag(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request) {
    return GetTagFrom(TagsOf(vi, uid), MethodParameters(request));
}
MgErr DeleteObjectTag(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request) {
    return DeleteTagFrom(TagsOf(vi, uid), MethodParameters(request),
                         [&](const std::string& name) { return GetObjectTags(vi)->Delete(uid, name); });
}
MgErr SetObjectTagAttribute(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request) {
    TagDataTable* const tags = TagsOf(vi, uid);
    const MethodParameters given(request);
    given.Give(0, tags && tags->SetAttribute(given.Text(1), given.Bool(2)));
    return kErrNone;
}

template <MgErr (*kMethod)(VirtualInstrument& vi, uint32_t uid, const MethodRequest& request)>
static uint32_t OfObject(BasicObject* object, MethodCall& call) {
    VirtualInstrument* const vi = HeapGetVI(object->heap);
    return call.Fail(vi && call.request ? kMethod(*vi, ObjUID(object->heap, object), *call.request)
                                        : MgErr{kErrNotSupported});
}
static constexpr MethodRow kObjectTagRows[] = {
    {0x6327401, By<OfObject<SetObjectTag>>, kPropBool, kPropStateFlags},
    {0x6327402, By<OfObject<DeleteObjectTag>>, kPropBool, kPropStateFlags},
    {0x6327403, By<OfObject<GetObjectTag>>, kPropBool, kPropStateFlags},
    {0x6327404, By<OfObject<SetObjectTagAttribute>>, kPropBool, kPropStateFlags},
    // These forms lack the optional parameters.
    {0x632740A, By<OfObject<SetObjectTag>>, kPropBool, kPropStateFlags},
    {0x632740B, By<OfObject<GetObjectTag>>, kPropBool, kPropStateFlags},
    {0x632740C, By<OfObject<DeleteObjectTag>>, kPropBool, kPropStateFlags},
};
static const MethodRows gObjectTagMethods(kGenericRefClass, kObjectTagRows);

MgErr GetTagNames(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    std::vector<std::string> names;
    if (const TagDataTable* const tags = GetVITagTable(*ref.VI()))
        for (const TagDataTable::Tag& tag : tags->All()) names.push_back(tag.name);
    const MgErr err = given.Has(1) ? GiveTexts(given.Value(1), names) : kErrNone;
    given.Give(0, given.Has(1) && !err && !names.empty());
    return err;
}
