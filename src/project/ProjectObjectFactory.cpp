#include "project/ProjectObjectFactory.h"

#include <strings.h>

#include "archives/QXFileContainer.h"
#include "context/ContextService.h"
#include "context/QXContext.h"
#include "linker/FileKind.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/PathExtensions.h"
#include "project/ProjectItem.h"
#include "project/ProjectItemLinks.h"
#include "saveload/LoadInstrument.h"
#include "tdcore/QualifiedName.h"

namespace {

constexpr struct {
    char link[5];
    const QXGuidType& type;
} kLibraryTypes[] = {{"CLIB", kItemTypeClass},        {"LIBR", kItemTypeLibrary},  {"RLIB", kItemTypeLibrary},
                     {"QXSC", kItemTypeStatechart},   {"QXXC", kItemTypeXControl}, {"XNDI", kItemTypeDAzav},
                     {"LIBP", kItemTypePackedLibrary}};

bool HoldsVI(const PathRef& path) {
    LinkIdentity identity = LinkIdentity::InitFromPath(AutoPath(path), GetMainContextNumber());
    LoadState load(identity, kLoadQuietly | kLoadSearchesNot | kLoadFailsSilently | kLoadWithoutProgress);
    LoadInstrumentSource* source = nullptr;
    const MgErr err = LocateVISource(&identity, kAnyVIFile, load, &source);
    ReleaseLoadSource(&source);
    return !err;
}

}  // namespace

QXGuidType GetItemTypeForPath(const PathRef& path) {
    constexpr QXGuidType kTestItem = MakeGuid(0x39B74B88, 0xDF2D, 0x4BA8, 0xBEB5FD65FC0FD56D),
                         kTestVector = MakeGuid(0x50E0C210, 0x38A2, 0x420B, 0xAB4E3BEFFC710090);
    constexpr std::pair<std::string_view, QXGuidType> kEnds[] = {
        {".qxtest", kTestItem}, {".qxvect", kTestVector}, {".mnu", kItemTypeDocument}};
    if (!path.IsAPath() || !path.Depth()) return kItemTypeDocument;
    const std::string name = path.ElementName();
    for (const auto& [end, type] : kEnds)
        if (name.size() >= end.size() && !strcasecmp(name.c_str() + name.size() - end.size(), end.data())) return type;
    const uint32_t fileType = PathStringTypeFromExtension(name);
    for (const auto& one : kLibraryTypes)
        if (fileType == FourCC(one.link)) return one.type;
    const uint32_t kind = FileKindFromType(fileType);
    if (kind == kVIFile || kind == kControlFile || kind == kPolymorphicVIFile) return kItemTypeVI;
    const int32_t exists = FExistsUseContainer(AutoPath(path), nullptr, 0);
    if (exists == 1) return HoldsVI(path) ? kItemTypeVI : kItemTypeDocument;
    return name.find('.') == std::string::npos && !exists ? kItemTypeVI : kItemTypeDocument;
}

QXGuidType GetItemTypeForLinkObj(const LinkObj& object) {
    if (object.IsKindOf(FourCC("LIBP"))) return kItemTypePackedLibrary;
    for (const auto& one : kLibraryTypes)
        if (object.GetType() == FourCC(one.link)) return one.type;
    return kItemTypeDocument;
}

MgErr GetItemNameAndType(const CProjectItem& parent, PathRef* path, ItemDescription* item) {
    if (!path->IsAPath() || !path->Depth()) return kErrBadArg;
    item->name = path->ElementName();
    item->object = nullptr;
    if (!path->IsOfRootKind(PathRef::kAbsolute)) {
        QualifiedName names;
        if (const MgErr err = names.SetFromString(item->name)) return err;
        const QXContext* const context = parent.GetItemAppContext();
        item->object = FindVIOrLibraryLinkObj(LinkIdentity::Intern(names, context ? context->GetNumber() : 0, nullptr));
    }
    if (!item->object) {
        item->type = GetItemTypeForPath(*path);
        return kErrNone;
    }
    *path = PathRef();
    item->name = item->object->GetIdentity().GetName();
    item->type = item->object->IsKindOf(kAnyVILink) ? kItemTypeVI : GetItemTypeForLinkObj(*item->object);
    return kErrNone;
}
