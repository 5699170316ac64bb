// Named values that programs keep with a VI, and that are saved with it.
#include "server/VIMethodsPriv.h"
#include "vi/TagDataTable.h"
#include "vi/VI.h"

// No objects of panels have such values yet: what is to happen everywhere happens in the VI's own table.
MgErr DeleteTagEverywhere(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    TagDataTable* const tags = GetVITagTable(*ref.VI());
    given.Give(0, int32_t{tags && tags->Delete(given.Text(1))});
    return kErrNone;
}
MgErr SetTagWhereItIs(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    TagDataTable* const tags = GetVITagTable(*ref.VI());
    const std::string name = given.Text(1);
    const QxVariant* const value = given.Variant(2);
    const bool isSet = tags && value && tags->Find(name) && !tags->Set(name, *value);
    given.Give(0, int32_t{isSet});
    return kErrNone;
}
MgErr SetTagPersistence(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    TagDataTable* const tags = GetVITagTable(*ref.VI());
    given.Give(0, int32_t{tags && tags->SetAttribute(given.Text(1), given.Bool(2))});
    return kErrNone;
}
MgErr DeleteAllTags(VIRef& ref, MethodRequest& request) {
    TagDataTable* const tags = GetVITagTable(*ref.VI());
    MethodParameters(request).Give(0, tags ? int32_t(tags->All().size()) : 0);
    if (tags) tags->Clear();
    return kErrNone;
}

MgErr SetTag(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    const QxVariant* const value = given.Variant(2);
    const QxVariant none;
    QxVariant previous;
    const uint32_t persists = given.Bool(3);
    MgErr err = EnsureVITagTable(*ref.VI()).Set(given.Text(1), value ? *value : none, &persists, &previous);
    if (!err && given.Has(4)) err = QxVariant::CopyInto(&previous, given.VariantHolder(4));
    given.Give(0, !err);
    return err;
}
static MgErr GiveTag(const MethodParameters& given, int32_t index, const TagDataTable::Tag* tag) {
    const QxVariant none;
    return given.Has(index) ? QxVariant::CopyInto(tag ? tag->value.get() : &none, given.VariantHolder(index))
                            : kErrNone;
}
MgErr GetTag(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    const TagDataTable* const tags = GetVITagTable(*ref.VI());
    const TagDataTable::Tag* const tag = tags ? tags->Find(given.Text(1)) : nullptr;
    const MgErr err = GiveTag(given, 3, tag);
    given.Give(0, !err && tag);
    given.Give(2, tag && tag->attribute);
    return err;
}
MgErr DeleteTag(VIRef& ref, MethodRequest& request) {
    const MethodParameters given(request);
    TagDataTable* const tags = GetVITagTable(*ref.VI());
    const std::string name = given.Text(1);
    const TagDataTable::Tag* const tag = tags ? tags->Find(name) : nullptr;
    if (const MgErr err = GiveTag(given, 2, tag)) return err;  // it stays when its value can't be given
    given.Give(0, tag && tags->Delete(name));
    return kErrNone;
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
