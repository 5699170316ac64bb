#include "project/ProjectRefs.h"

#include <algorithm>

#include "context/QXContext.h"
#include "mgcore/QXExcept.h"
#include "project/ProjectItemProperties.h"
#include "project/ProjectRefsPriv.h"
#include "qxrt/References.h"
#include "server/ProjectRefs.h"
#include "tdcore/QxVariant.h"

namespace {

// The item knows how many references there are: with one, its project stays open.
class ItemRef final : public ProjRef {
public:
    ItemRef(AppRefCore& application, CProjectItem& item, int32_t itsClass)
        : ProjRef(application, itsClass), m_life(item.GetLife()) {}
    CProjectItem* GetItem() const { return *m_life; }

    bool HasObject() const override { return GetItem(); }
    bool IsSameObject(const ProjRef& other) const override {
        const auto* const its = dynamic_cast<const ItemRef*>(&other);
        return its && GetItem() && its->GetItem() == GetItem();
    }
    int32_t GetObjectClass() const override;
    Held<ProjRef> Duplicate() const override {
        const uint32_t number = GetItem() ? NewItemRefnum(*owner, GetItem(), classId) : 0;
        return ResolveProjRef(number);
    }
    void Close() override {
        if (CProjectItem* const item = GetItem()) item->RemoveVIServerRef(refnum);
    }
    MgErr AccessProperty(VectorRequest& request, PropEntry& entry) override {
        const ItemPropertyCall call{{entry}, *owner, *GetItem(), request};
        return classId == kProjectRefClass ? AccessProjectProperty(call) : AccessItemProperty(call);
    }
    MgErr DoMethod(MethodRequest& request) override {
        const ItemMethodCall call{*owner, *GetItem(), request, MethodParameters(request)};
        return classId == kProjectRefClass ? DoProjectMethod(call) : DoItemMethod(call);
    }

private:
    const std::shared_ptr<CProjectItem*> m_life;
};

int32_t ItemRef::GetObjectClass() const {
    constexpr int32_t kLibraryRefClass = 80, kTargetRefClass = 95;
    constexpr struct {
        QXGuidType type;
        int32_t classId;
    } kClasses[] = {{kItemTypeLibrary, kLibraryRefClass},
                    {kItemTypeClass, 85},
                    {kItemTypeXControl, 88},
                    {kItemTypeDAzav, 89},
                    {kItemTypeStatechart, 126},
                    {kItemTypePropertyDefinition, 134}};
    const CProjectItem* const item = GetItem();
    if (!item || (classId != kItemRefClass && classId != kLibraryRefClass)) return classId;
    for (const auto& one : kClasses)
        if (item->IsOfType(one.type)) return one.classId;
    return item->TypeHas(kTypeIsTarget) ? kTargetRefClass : classId;
}

// The properties of an item, by their names.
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

MgErr TagSetRef::DoMethod(MethodRequest& request) {
    constexpr uint32_t kGet = 0x5D1E4400, kSet = 0x5D1E4401, kSetXML = 0x5D1E4402, kNames = 0x5D1E4404,
                       kRemove = 0x5D1E4405;
    const MethodParameters given(request);
    CProjectItem& item = **m_life;
    const std::string name = given.Text(1);
    switch (request.id) {
        case kGet: {
            std::unique_ptr<QxVariant> value;
            QxVariant* read = nullptr;
            bool isFound = false;
            const MgErr err = GetItemPropertyAsVariant(item, name, &read, &isFound);
            value.reset(read);
            given.Give(0, isFound);
            QxVariant** const out = given.VariantHolder(2);
            return err || !out || !value ? err : QxVariant::CopyInto(value.get(), out);
        }
        case kSet:
        case kSetXML:
            return given.Variant(2) ? SetItemProperty(item, name, *given.Variant(2), true, request.id == kSetXML)
                                    : MgErr{kErrBadArg};
        case kNames:
            return given.Has(0) ? GiveTexts(given.Value(0), item.GetDataItem()->EnumPropertyNames()) : kErrNone;
        case kRemove:
            given.Give(0, item.GetDataItem()->RemoveProperty(name) >= 0);
            return kErrNone;
        default:
            return kErrNoSelector;
    }
}

template <class Ref, class... Arguments>
uint32_t MakeRef(AppRefCore& application, CProjectItem* item, Arguments... arguments) {
    if (!item) return 0;
    uint32_t refnum = 0;
    TryMgErr([&] {
        const auto ref = Held<Ref>::Adopt(new Ref(application, *item, arguments...));
        refnum = RegisterProjRef(*ref);
    });
    return refnum;
}

}  // namespace

uint32_t NewItemRefnum(AppRefCore& application, CProjectItem* item, int32_t classId) {
    const uint32_t refnum = MakeRef<ItemRef>(application, item, classId);
    if (refnum) item->AddVIServerRef(refnum);
    return refnum;
}
uint32_t NewTagSetRefnum(AppRefCore& application, CProjectItem* item) {
    return MakeRef<TagSetRef>(application, item);
}
CProjectItem* GetItemOfRefnum(uint32_t refnum) {
    const Held<ProjRef> ref = ResolveProjRef(refnum);
    const auto* const its = dynamic_cast<const ItemRef*>(ref.get());
    return its ? its->GetItem() : nullptr;
}

// What the application answers of projects.

MgErr OpenProjectRefnum(AppRefCore& application, const PathRef& file, bool isSilent, uint32_t* refnum) {
    *refnum = 0;
    if (!CProject::IsProjectFile(file)) return kErrBadArg;
    MgErr err = kErrNone;
    const uint32_t flags =
        isSilent ? uint32_t{kLoadProjectAsksNothing} | kLoadProjectSilently : uint32_t{kLoadProjectAsksNothing};
    CProject* const project = CProject::LoadProjectFromPath(file, flags, &err);
    if (!project) return err ? err : MgErr{kErrBadArg};
    *refnum = NewItemRefnum(application, project, kProjectRefClass);
    project->EndCreation();  // the reference keeps it
    return *refnum ? kErrNone : MgErr{kErrNoMemory};
}
uint32_t GetCurrentProjectRefnum(AppRefCore& application) {
    return NewItemRefnum(application, CProject::GetCurrentProject(), kProjectRefClass);
}
uint32_t GetProjectRefnumOfContext(AppRefCore& application, uint64_t context) {
    const QXContext* const its = QXContext::Find(context);
    return NewItemRefnum(application, its ? CProject::GetProjectForContext(*its) : nullptr, kProjectRefClass);
}
std::vector<uint32_t> ListProjectRefnums(AppRefCore& application) {
    std::vector<uint32_t> refnums;
    for (CProject* const project : CProject::All())
        if (!project->IsDefaultProject() && !project->GetLibraryOnlyItem() &&
            !project->TestProjectFlags(kProjectCloses))
            refnums.push_back(NewItemRefnum(application, project, kProjectRefClass));
    return refnums;
}

// For the functions that answer.

MgErr GiveRefnums(const QXDataPtr& array, const std::vector<uint32_t>& refnums) {
    const bool isArray = array.type && array.type.IsArray() && array.type.NumDims() == 1;
    const bool isWhole = std::ranges::find(refnums, 0u) == refnums.end();
    MgErr err = !isArray ? MgErr{kErrBadArg} : !isWhole ? MgErr{kErrNoMemory} : kErrNone;
    if (!err) err = QXDataPtr(array).SetArraySize(static_cast<int32_t>(refnums.size()));
    if (err) {
        for (const uint32_t refnum : refnums) ProjRefRelease(refnum);
        return err;
    }
    int32_t i = 0;
    for (const uint32_t refnum : refnums) array.Element(i++).SetInt32(static_cast<int32_t>(refnum));
    return kErrNone;
}
static MgErr GiveItemRefnums(AppRefCore& application, const QXDataPtr& array, const std::vector<CProjectItem*>& items,
                             int32_t classId) {
    std::vector<uint32_t> refnums;
    refnums.reserve(items.size());
    for (CProjectItem* const item : items) refnums.push_back(NewItemRefnum(application, item, classId));
    return GiveRefnums(array, refnums);
}
MgErr ItemPropertyCall::GiveItems(const std::vector<CProjectItem*>& items, int32_t classId) const {
    return GiveItemRefnums(application, Value(), items, classId);
}
MgErr ItemMethodCall::GiveItems(int32_t index, const std::vector<CProjectItem*>& items) const {
    return given.Has(index) ? GiveItemRefnums(application, given.Value(index), items, kItemRefClass) : kErrNone;
}
std::vector<std::string> ItemMethodCall::Texts(int32_t index) const {
    std::vector<std::string> texts;
    const QXDataPtr array = given.Has(index) ? given.Value(index) : QXDataPtr();
    if (array.type && array.type.IsArray())
        for (int64_t i = 0; i < array.ArrayElementCount(); i++)
            array.Element(static_cast<int32_t>(i)).GetString(&texts.emplace_back());
    return texts;
}
