/*
 * Gives programs numbered references to projects, their items, targets and libraries.
 * NewItemRefnum makes an ItemRef, registers it under a number and tells the item about that
 * number; closing the reference takes the number off the item again. The openers and finders above
 * the helpers first look up an item and then end in NewItemRefnum, where 0 stands for failure. The
 * helpers at the end hand single references, property values and arrays of references to the
 * program, and release references that they couldn't deliver.
 */
#include "project/ProjectRefs.h"

#include <algorithm>

#include "context/QXContext.h"
#include "libraries/ProjectData.h"
#include "libraries/QXLibrary.h"
#include "libraries/VariantProperty.h"
#include "mgcore/QXExcept.h"
#include "project/ProjectChanges.h"
#include "project/ProjectRefsPriv.h"
#include "qxrt/References.h"
#include "server/Above.h"
#include "server/ProjectRefs.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDContainer.h"
#include "typedesc/ObjectClasses.h"

namespace {

// A reference to an item. The item counts its references, which keep the project open.
class ItemRef final : public ProjRef {
public:
    ItemRef(AppRefCore& application, CProjectItem& item, int32_t itsClass)
        : ProjRef(application, itsClass), m_life(item.GetLife()) {}
    // Reads through a cell shared with the item, so the answer turns null once the item has been
    // removed, while the reference itself lives on.
    CProjectItem* GetItem() const { return *m_life; }

    bool HasObject() const override { return GetItem(); }
    // References to removed items equal nothing, not even each other: two null items don't count
    // as the same one.
    bool IsSameObject(const ProjRef& other) const override {
        const auto* const its = dynamic_cast<const ItemRef*>(&other);
        return its && GetItem() && its->GetItem() == GetItem();
    }
    int32_t GetObjectClass() const override;
    // The copy gets a number of its own, which is also added to the item, so that each of the two
    // can be closed independently. For a removed item the number is 0.
    Held<ProjRef> Duplicate() const override {
        const uint32_t number = GetItem() ? NewItemRefnum(*owner, GetItem(), classId) : 0;
        return ResolveProjRef(number);
    }
    // Undoes the AddVIServerRef of NewItemRefnum. If the item is gone, there is nothing left to
    // undo.
    void Close() override {
        if (CProjectItem* const item = GetItem()) item->RemoveVIServerRef(refnum);
    }
    // Needs an item that still exists, which HasObject tells: the call is built with a C++
    // reference to it. The same holds for DoMethod.
    MgErr AccessProperty(VectorRequest& request, PropEntry& entry) override {
        return AccessPropertyOfItem({{entry}, *owner, *GetItem(), request});
    }
    MgErr DoMethod(MethodRequest& request) override {
        return DoMethodOfItem({*owner, *GetItem(), request, MethodParameters(request)});
    }

private:
    const std::shared_ptr<CProjectItem*> m_life;
};

// Narrows a general class to the one that fits the item's type. An item that was referenced with
// kItemRefClass and has the type kItemTypeClass answers kClassRefClass.
int32_t ItemRef::GetObjectClass() const {
    constexpr struct {
        QXGuidType type;
        int32_t classId;
    } kClasses[] = {
        {MakeGuid(0x9A75366A, 0x79D3, 0x4BFD, 0x9532E3070185C1E8), kBuildRefClass},
        {MakeGuid(0x20A41099, 0x3F2C, 0x42C3, 0x95447ABCC1E6CB0D), kBuildRefClass},
        {MakeGuid(0x0E6E9692, 0x2CDC, 0x4645, 0xB4F693F9260BF6FA), kBuildRefClass},
        {MakeGuid(0x69A947D5, 0x514E, 0x4E75, 0x818E69657C0547D8), kBuildRefClass},
        {MakeGuid(0x15DA4F9E, 0x0591, 0x4AB1, 0xA339C3B4D54902D8), kBuildRefClass},
        {MakeGuid(0xB912C944, 0xF9D3, 0x49E7, 0xB0A6073ED50A150B), kBuildRefClass},
        {MakeGuid(0x51F0E16F, 0x7FA4, 0x4E9F, 0xAE30C81D9D0444B0), kBuildRefClass},
        {MakeGuid(0xEEA43651, 0x876F, 0x423E, 0xA4A2E7685CF2A672), kBuildRefClass},
        {MakeGuid(0xE4492117, 0xCED3, 0x4F31, 0x9F8DE2118AE04F12), kBuildRefClass},
        {kItemTypeLibrary, kLibraryRefClass},
        {kItemTypeClass, kClassRefClass},
        {kItemTypeXControl, kXControlRefClass},
        {kItemTypeDAzav, kDAzavRefClass},
        {kItemTypeStatechart, kStatechartRefClass},
        {kItemTypePropertyDefinition, kPropertyDefinitionRefClass},
    };
    CProjectItem* const item = GetItem();
    // Classes other than these three were chosen on purpose by whoever made the reference, so they
    // stay. A removed item can't be asked for its type and keeps its class too.
    if (!item || (classId != kItemRefClass && classId != kLibraryRefClass && classId != kClassRefClass)) return classId;
    // The first row that the item accepts wins, so the order of the table counts if an item is of
    // several types.
    for (const auto& one : kClasses)
        if (item->IsOfType(one.type)) return one.classId;
    // An item that is its own target is a target; this is tested last, after the types in the
    // table.
    return item->GetTarget() == item ? int32_t{kTargetRefClass} : classId;
}

}  // namespace

uint32_t NewItemRefnum(AppRefCore& application, CProjectItem* item, int32_t classId) {
    const uint32_t refnum = item ? MakeProjRef<ItemRef>(application, *item, classId) : 0;
    // The item learns the number after registration has succeeded, as Close passes the same number
    // to RemoveVIServerRef. A failed registration must leave no entry on the item.
    if (refnum) item->AddVIServerRef(refnum);
    return refnum;
}
uint32_t NewContextRefnum(const QXContext* context) {
    const Held<AppRefCore> application = context ? ApplicationOf(context->GetNumber()) : Held<AppRefCore>();
    return application ? NewAppRef(*application) : 0;
}
// The cast gives null for an unknown number as well as for a reference of another class. The
// result is a plain pointer, which doesn't keep the item.
CProjectItem* GetItemOfRefnum(uint32_t refnum) {
    const Held<ProjRef> ref = ResolveProjRef(refnum);
    const auto* const its = dynamic_cast<const ItemRef*>(ref.get());
    return its ? its->GetItem() : nullptr;
}

// Opening projects for programs.

MgErr OpenProjectRefnum(AppRefCore& application, const PathRef& file, bool isSilent, uint32_t* refnum) {
    const ProjectCallScope counted;
    *refnum = 0;
    if (!CProject::IsProjectFile(file)) return kErrBadArg;
    MgErr err = kErrNone;
    const uint32_t flags =
        isSilent ? uint32_t{kLoadProjectAsksNothing} | kLoadProjectSilently : uint32_t{kLoadProjectAsksNothing};
    CProject* const project = CProject::LoadProjectFromPath(file, flags, &err);
    // A load can fail without setting an error; the caller must still get one, since there is no
    // reference.
    if (!project) return err ? err : MgErr{kErrBadArg};
    *refnum = NewItemRefnum(application, project, kProjectRefClass);
    project->EndCreation();  // the reference keeps the project open
    // The project isn't null here, so 0 means that the reference couldn't be made.
    return *refnum ? kErrNone : MgErr{kErrNoMemory};
}
uint32_t GetCurrentProjectRefnum(AppRefCore& application) {
    return NewItemRefnum(application, CProject::GetCurrentProject(), kProjectRefClass);
}
uint32_t GetProjectRefnumOfContext(AppRefCore& application, uint64_t context) {
    // A context that no longer exists leads to a null item, and so to the number 0.
    const QXContext* const its = QXContext::Find(context);
    return NewItemRefnum(application, its ? CProject::GetProjectForContext(*its) : nullptr, kProjectRefClass);
}
uint32_t GetTargetRefnumOfContext(AppRefCore& application, uint64_t context) {
    const QXContext* const its = QXContext::Find(context);
    CProject* const project = its ? CProject::GetProjectForContext(*its) : nullptr;
    if (!project) return 0;
    ItemFilter filter;
    filter.isRecursive = filter.onlyTargets = true;
    const std::vector<CProjectItem*> targets = ListItemsBelow(*project, filter);
    // Compares the context with that of each target. Targets without a context give null and can't
    // match, because the context was found above.
    const auto found = std::ranges::find(
        targets, its, [&](CProjectItem* target) -> const QXContext* { return project->FindItemContext(*target); });
    return found == targets.end() ? 0 : NewItemRefnum(application, *found, kTargetRefClass);
}
std::vector<uint32_t> ListProjectRefnums(AppRefCore& application, bool libraries) {
    const ProjectCallScope counted;
    std::vector<uint32_t> refnums;
    for (CProject* const project : CProject::All()) {
        CProjectItem* const library = project->GetLibraryOnlyItem();
        // Keeps one sort of project. With libraries set, those without a library-only item are
        // skipped; without it, those that have one. The default project and projects that are
        // closing are left out either way.
        if (project->IsDefaultProject() || project->TestProjectFlags(kProjectCloses) || !library == libraries) continue;
        const uint32_t refnum = library ? NewItemRefnum(application, library, kLibraryRefClass)
                                        : NewItemRefnum(application, project, kProjectRefClass);
        // Projects whose reference couldn't be made are dropped, so the list holds no 0.
        if (refnum) refnums.push_back(refnum);
    }
    return refnums;
}

// Helpers for properties and methods.

// Finds an item of the same library by the ID that the library's file uses for it.
static CProjectItem* FindInSameLibrary(const CProjectItem& member, const QXGuidType& id) {
    // The member must belong to a library, as its membership is used unchecked. The ID is known to
    // the library's settings and not to the project, hence the detour through the data item.
    const CProjectDataItem* const its = member.GetLibraryMembership()->library.GetSettings()->FindItemByID(id);
    if (!its || !member.GetProject()) return nullptr;
    ItemFilter all;
    all.isRecursive = true;
    // The project's item is recognised by its bag: it must be the very data item found above, not
    // merely an equal one.
    for (CProjectItem* const item : ListItemsBelow(*member.GetProject(), all))
        if (LibraryItem* const listed = item->GetLibraryMembership(); listed && listed->GetBag().get() == its)
            return item;
    return nullptr;
}
// Reads the GUID text that the property holds and turns it into a reference to that item. If the
// text is no GUID or no item has it, the program gets an empty variant and no error.
static MgErr GiveNamedItem(AppRefCore& application, CProjectDataItem& element, const std::string& name, QxVariant** out,
                           CProjectItem* member) {
    std::string id;
    QXGuidType guid = {};
    if (element.GetRef(name, &id)) return kErrBadArg;
    const bool isNamed = TakeGuid(id, &guid);
    CProjectItem* item = isNamed ? FindProjectItemByGUID(guid) : nullptr;
    // The GUID may be one that is valid just within the library's file, so a member gets this
    // second search.
    if (!item && isNamed && member) item = FindInSameLibrary(*member, guid);
    QxVariant value;
    if (!item) return QxVariant::CopyInto(&value, out);
    const uint32_t refnum = NewItemRefnum(application, item);
    if (!refnum) return kErrNoMemory;
    MgErr err = value.SetContents(&refnum, QXObjClassType(QXObjClassTableIndex(kItemRefClass)));
    if (!err) err = QxVariant::CopyInto(&value, out);
    // The program never received the number and so can't close it.
    if (err) ProjRefRelease(refnum);
    return err;
}
MgErr GivePropertyValue(AppRefCore& application, CProjectDataItem& element, const MethodParameters& given,
                        CProjectItem* member) {
    const std::string name = given.Text(1);
    // Whether the property exists is told before the value is looked at, so a program that takes
    // no value still learns it.
    given.Give(0, element.HasProperty(name));
    given.Give(3, element.HasProperty(name));
    QxVariant** const out = given.VariantHolder(2);
    if (!out) return kErrNone;
    if (element.GetPropertyType(name) == kRefProp) return GiveNamedItem(application, element, name, out, member);
    QxVariant* read = nullptr;
    const MgErr err = GetPropertyAsVariant(element, name, &read, nullptr);
    // Takes over the variant before the error is tested, so that it is deleted on each way out.
    const std::unique_ptr<QxVariant> value(read);
    const QxVariant none;
    return err ? err : QxVariant::CopyInto(value ? value.get() : &none, out);
}

MgErr GiveRefnums(const QXDataPtr& array, const std::vector<uint32_t>& refnums) {
    // Other types than a one-dimensional array leave the element type null, which is refused
    // below.
    const TDImpPtr element = array.type && array.type.IsArray() && array.type.NumDims() == 1
                                 ? GetEltTDRFromContainer(array.type)
                                 : TDImpPtr();
    const bool isArray = element && (element.IsRefnum() || element.IsNumeric());
    // A 0 marks a reference that couldn't be made. The program gets the whole list or nothing: {7,
    // 0, 9} gives kErrNoMemory, and 7 and 9 are released.
    const bool isWhole = std::ranges::find(refnums, 0u) == refnums.end();
    MgErr err = !isArray ? MgErr{kErrBadArg} : !isWhole ? MgErr{kErrNoMemory} : kErrNone;
    // The parameter is const, so the size is set through a copy of the descriptor.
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
    // Failures enter the list as 0 and are left for GiveRefnums to find, which then releases the
    // others.
    for (CProjectItem* const item : items) refnums.push_back(NewItemRefnum(application, item, classId));
    return GiveRefnums(array, refnums);
}
MgErr ItemPropertyCall::GiveItems(const std::vector<CProjectItem*>& items, int32_t classId) const {
    return GiveItemRefnums(application, Value(), items, classId);
}
MgErr ItemMethodCall::GiveItems(int32_t index, const std::vector<CProjectItem*>& items) const {
    // Without a taker no references are made, since nobody would close them.
    return given.Has(index) ? GiveItemRefnums(application, given.Value(index), items, kItemRefClass) : kErrNone;
}
