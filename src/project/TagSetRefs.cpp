// References to the properties of an item, by which programs read and write them under their names.
#include "libraries/ProjectDataBuilder.h"
#include "project/ProjectItemProperties.h"
#include "project/ProjectRefsPriv.h"
#include "tdcore/QxVariant.h"

namespace {

class TagSetRef final : public ProjRef {
public:
    TagSetRef(AppRefCore& application, CProjectItem& item)
        : ProjRef(application, kTagSetRefClass), m_life(item.GetLife()) {}
    bool HasObject() const override { return *m_life; }
    bool IsSameObject(const ProjRef& other) const override {
        const auto* const its = dynamic_cast<const TagSetRef*>(&other);
        return its && *m_life && *its->m_life == *m_life;
    }
    MgErr AccessProperty(VectorRequest&, PropEntry&) override { return kErrNoSelector; }
    MgErr DoMethod(MethodRequest& request) override;

private:
    const std::shared_ptr<CProjectItem*> m_life;
};

// Text that is kept as XML. What would damage the project's file is refused.
MgErr SetXML(CProjectItem& item, const MethodParameters& given) {
    const std::string text = given.Text(2);
    if (!given.Has(2) || !IsWellFormedXML("<a>" + text + "</a>")) return kErrBadArg;
    QXLocalValue value(GetStringTDR());
    if (const MgErr err = value.SetString(text)) return err;
    QxVariant variant;
    const MgErr err = variant.SetContents(value.data, value.type);
    return err ? err : SetItemProperty(item, given.Text(1), variant, given.Bool(3, true), true);
}
MgErr GiveXML(CProjectItem& item, const MethodParameters& given) {
    constexpr MgErr kErrNotRead = 20;
    std::string text;
    const std::string name = given.Text(1);
    const CProjectDataItem::Ref& element = item.GetDataItem();
    if (element->GetPropertyType(name) != kXmlProp || element->GetXml(name, &text)) return kErrBadArg;
    given.Give(0, given.Has(2));
    return given.Has(2) ? given.Give(2, text) : kErrNotRead;
}

MgErr TagSetRef::DoMethod(MethodRequest& request) {
    const MethodParameters given(request);
    CProjectItem& item = **m_life;
    switch (request.id) {
        case 0x5D1E4400:
            return given.VariantHolder(2) ? GivePropertyValue(*owner, *item.GetDataItem(), given) : kErrNone;
        case 0x5D1E4401:
            return given.Variant(2) ? SetItemProperty(item, given.Text(1), *given.Variant(2), given.Bool(3, true))
                                    : MgErr{kErrBadArg};
        case 0x5D1E4402:
            return SetXML(item, given);
        case 0x5D1E4403:
            return GiveXML(item, given);
        default:
            return kErrNone;
    }
}

}  // namespace

uint32_t NewTagSetRefnum(AppRefCore& application, CProjectItem* item) {
    return item ? MakeProjRef<TagSetRef>(application, *item) : 0;
}
