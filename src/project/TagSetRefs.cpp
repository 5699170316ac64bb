// References to the properties of an item. Programs read and write these by their names.
#include <typeinfo>

#include "libraries/ProjectDataBuilder.h"
#include "project/ProjectItemProperties.h"
#include "project/ProjectItemPropertyBag.h"
#include "project/ProjectItemUtils.h"
#include "project/ProjectModel.h"
#include "project/ProjectRefsPriv.h"
#include "tdcore/QxVariant.h"

namespace {

// Refers to an item through its life cell and not directly, so a reference that a program still
// holds can notice that the item is gone. Method calls are decoded here once; derived classes
// change just where properties are read from and written to.
class TagSetRef : public ProjRef {
public:
    TagSetRef(AppRefCore& application, CProjectItem& item)
        : ProjRef(application, kTagSetRefClass), m_life(item.GetLife()) {}
    // The cell is shared and so outlives the item. A null pointer in it means that the item no
    // longer exists.
    bool HasObject() const override { return *m_life; }
    bool IsSameObject(const ProjRef& other) const override {
        const auto* const its = dynamic_cast<const TagSetRef*>(&other);
        // The types have to match exactly, so that a reference to an item's own properties never
        // equals one to its module's settings. The test of *m_life keeps two references to
        // vanished items from being equal through their null pointers.
        return its && typeid(*its) == typeid(*this) && *m_life && *its->m_life == *m_life;
    }
    MgErr AccessProperty(VectorRequest&, PropEntry&) override { return kErrNotSupported; }
    // Final, so that derived classes can't change the method numbers or the order of parameters.
    MgErr DoMethod(MethodRequest& request) final;

protected:
    // Precondition: HasObject() is true. Otherwise this dereferences a null pointer.
    CProjectItem& GetItem() const { return **m_life; }

private:
    virtual CProjectDataItem::Ref GetProperties() const { return GetItem().GetDataItem(); }
    virtual MgErr Set(const std::string& name, const QxVariant& value, bool saved, bool isXml) const {
        return SetItemProperty(GetItem(), name, value, saved, isXml);
    }
    MgErr SetXML(const MethodParameters& given) const;

    const std::shared_ptr<CProjectItem*> m_life;
};

// Properties that a module stores itself. Values are converted through a temporary element, which can hold everything
// that programs write.
class ModuleTagSetRef final : public TagSetRef {
public:
    ModuleTagSetRef(AppRefCore& application, CProjectItem& item, IqxProjectPropertyBag* bag)
        : TagSetRef(application, item), m_bag(InterfaceRef<IqxProjectPropertyBag>::Share(bag)) {}
    // Compares the bags and not the items, because one target can have several settings pages with
    // a bag for each.
    bool IsSameObject(const ProjRef& other) const override {
        const auto* const its = dynamic_cast<const ModuleTagSetRef*>(&other);
        return its && its->m_bag.Get() == m_bag.Get();
    }

private:
    CProjectDataItem::Ref GetProperties() const override {
        const CProjectDataItem::Ref element = NewElement();
        const HResult result = CopyPropertyBag(m_bag.Get(), BagOf(element).Get(), true);
        // A copy that failed may have filled the element in part, so a fresh, empty one is
        // returned instead.
        return result < 0 ? NewElement() : element;
    }
    MgErr Set(const std::string& name, const QxVariant& value, bool saved, bool isXml) const override {
        const CProjectDataItem::Ref element = NewElement();
        // The element starts empty and receives just this property. If it can't be written, the
        // module's bag hasn't been touched yet.
        if (const MgErr err = WriteProperty(GetItem(), *element, name, value, saved, isXml)) return err;
        return CopyPropertyBag(BagOf(element).Get(), m_bag.Get(), true) < 0 ? kErrBadArg : kErrNone;
    }
    CProjectDataItem::Ref NewElement() const { return GetItem().GetProject()->GetDocument()->CreateItem("", ""); }
    // Wraps an element as a bag, so that CopyPropertyBag can work in both directions.
    InterfaceRef<IqxProjectPropertyBag> BagOf(const CProjectDataItem::Ref& element) const {
        InterfaceRef<IqxProjectPropertyBag> bag;
        NewElementPropertyBag(GetItem().GetProject()->GetDocument(), element, bag.Var());
        return bag;
    }

    const InterfaceRef<IqxProjectPropertyBag> m_bag;
};

// Sets a text that is stored as XML. Texts that would damage the project's file are refused.
MgErr TagSetRef::SetXML(const MethodParameters& given) const {
    const std::string text = given.Text(2);
    // The wrapper gives the text a single root, so fragments pass: "x<b/>y" becomes
    // "<a>x<b/>y</a>". A text such as "</a><a>" would make two roots and is refused.
    if (!given.Has(2) || !IsWellFormedXML("<a>" + text + "</a>")) return kErrBadArg;
    QXLocalValue value(GetStringTDR());
    if (const MgErr err = value.SetString(text)) return err;
    QxVariant variant;
    const MgErr err = variant.SetContents(value.data, value.type);
    return err ? err : Set(given.Text(1), variant, given.Bool(3, true), true);
}
MgErr GiveXML(CProjectDataItem& element, const MethodParameters& given) {
    std::string text;
    const std::string name = given.Text(1);
    // A property of another type is refused before its text is read, so plain values have to be
    // read through the first method.
    if (element.GetPropertyType(name) != kXmlProp || element.GetXml(name, &text)) return kErrBadArg;
    given.Give(0, given.Has(2));
    // Parameter 0 tells whether parameter 2 was there to take the text. Without it the text is
    // dropped and kErrNoSetting is returned.
    return given.Has(2) ? given.Give(2, text) : kErrNoSetting;
}

MgErr TagSetRef::DoMethod(MethodRequest& request) {
    const MethodParameters given(request);
    switch (request.id) {
        case 0x5D1E4400:
            // Reading without a variant to fill does nothing and succeeds, whereas writing without
            // a value, in the next case, is an error.
            return given.VariantHolder(2) ? GivePropertyValue(*owner, *GetProperties(), given) : kErrNone;
        case 0x5D1E4401:
            return given.Variant(2) ? Set(given.Text(1), *given.Variant(2), given.Bool(3, true), false)
                                    : MgErr{kErrBadArg};
        case 0x5D1E4402:
            return SetXML(given);
        case 0x5D1E4403:
            return GiveXML(*GetProperties(), given);
        default:
            return kErrNone;
    }
}

}  // namespace

uint32_t NewTagSetRefnum(AppRefCore& application, CProjectItem* item) {
    // A null item gives 0, which stands for no reference.
    return item ? MakeProjRef<TagSetRef>(application, *item) : 0;
}
uint32_t NewSettingsRefnum(AppRefCore& application, CProjectItem& target, uint32_t page) {
    const InterfaceRef module(QueryFor<IqxTargetItemUI>(target.GetItemUI(), kIqxTargetItemUIId));
    // A target whose module offers no settings interface uses its own properties. Once there is
    // such a module, a failure or a missing bag gives 0 and doesn't fall back to these.
    if (!module) return NewTagSetRefnum(application, &target);
    InterfaceRef<IqxProjectPropertyBag> bag;
    return module->GetSettings(page, bag.Var()) >= 0 && bag
               ? MakeProjRef<ModuleTagSetRef>(application, target, bag.Get())
               : 0;
}
