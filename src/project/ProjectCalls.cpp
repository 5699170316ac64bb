// The properties and methods that programs use of projects.
#include <algorithm>

#include "context/QXContext.h"
#include "dialogs/Above.h"
#include "libraries/ItemTypeNames.h"
#include "linker/CloseOperation.h"
#include "linker/VILinkObj.h"
#include "mgcore/DebugStream.h"
#include "project/FileMonitor.h"
#include "project/ProjectChanges.h"
#include "project/ProjectItemLinks.h"
#include "project/ProjectLocalSettings.h"
#include "project/ProjectRefsPriv.h"
#include "qxrt/References.h"
#include "server/CallVI.h"
#include "server/SerialRequests.h"
#include "tdcore/QxVariant.h"
#include "typedesc/ObjectClasses.h"
#include "vi/VI.h"
#include "vi/VISet.h"

namespace {

// The path of a VI that programs have set; methods call it with an item.
PathRef& CallbackPath() {
    static auto& path = *new PathRef;
    return path;
}
MgErr SetCallback(const ItemPropertyCall& call) {
    if (!(call.request.options & kLocalRequest)) return kErrForbidden;
    if (!call.HasPath()) return kErrBadArg;
    const Path path = *static_cast<const Path*>(call.entry.data);
    CallbackPath() = path ? PathRef(path) : PathRef();
    return kErrNone;
}
MgErr RunCallback(const ItemPropertyCall& call) {
    if (!(call.request.options & kLocalRequest)) return kErrForbidden;
    const VirtualInstrument* const program = call.request.program;
    uint32_t refnum = 0;
    {
        const RefsForCallee made;
        refnum = NewItemRefnum(call.application, &call.item, kProjectRefClass);
    }
    uint8_t aborts = 0;
    VICallParams params;
    params.Input("ProjRef", QXObjClassType(QXObjClassTableIndex(kItemRefClass)), &refnum);
    params.Output("AbortCallingVI", GetBooleanTDR(), &aborts);
    const PathRef& path = CallbackPath();
    const MgErr err = refnum && path.Depth() ? CallVIByPath(AutoPath(path), 0, params, call.application.selfRefnum)
                                             : MgErr{kErrBadArg};
    ProjRefRelease(refnum);  // the VI may have released it already
    if (err) return kErrNone;
    if (aborts && program && IsValidVI(program)) const_cast<VirtualInstrument*>(program)->Execution().Abort();
    return call.Give(static_cast<uint32_t>(CountWaitingRequests()));
}

// Gets or sets the current machine: the one that programs have chosen in the project, else this machine.
MgErr AccessCurrentTarget(const ItemPropertyCall& call) {
    CProject& project = *call.item.GetProject();
    ItemFilter filter;
    filter.isRecursive = filter.onlyTargets = true;
    const std::vector<CProjectItem*> targets = ListItemsBelow(project, filter);
    if (call.IsRead()) {
        const auto isChosen = [](const CProjectItem* target) { return target->TestFlags(kItemMarked); };
        const auto found = std::ranges::find_if(targets, isChosen);
        return call.GiveItem(found == targets.end() ? project.FindTargetItem() : *found);
    }
    CProjectItem* const chosen = GetItemOfRefnum(static_cast<uint32_t>(call.TakeNumber()));
    if (!chosen) return kErrNoObject;
    if (std::ranges::find(targets, chosen) == targets.end()) return kErrBadArg;
    for (CProjectItem* const target : targets) target->SetFlags(kItemMarked, target == chosen);
    return kErrNone;
}

}  // namespace

MgErr AccessProjectProperty(const ItemPropertyCall& call) {
    constexpr uint32_t kCallback = 0x2710940A, kCurrentTarget = 0x27109424;
    const uint32_t id = call.entry.id;
    CProject& project = *call.item.GetProject();
    if (id == kCurrentTarget) return AccessCurrentTarget(call);
    if (id == kCallback) return call.IsRead() ? MgErr{kErrNotServed} : SetCallback(call);
    if (!call.IsRead()) return kErrNotServed;
    switch (id) {
        case 0x27109401:
            return call.Give(project.GetName());
        case 0x27109402:
            return call.GivePathOf(project.GetPath());
        case 0x27109403:
            return call.GiveItem(&project);
        case 0x2710940B:
            return RunCallback(call);
        case 0x2710940D:
            return call.Give(NewContextRefnum(project.GetContext()));
        case 0x2710940E: {
            std::string text;
            const MgErr err = project.GetProjectDescription(&text);
            return err ? err : call.Give(text);
        }
        case 0x27109410:
            return call.Give(CountProjectCalls() == 1);
        case 0x27109414:
            DbgMsg(kDWarnInternal) << "Implement Me " << DbgFmtHex("0x%08x", id);
            return kErrNone;
        case 0x2710941F:
            return call.Give(project.IsDefaultProject());
        case 0x27109420: {
            ItemFilter all;
            all.isRecursive = all.isWhole = true;
            return call.GiveItems(ListItemsBelow(project, all));
        }
        case 0x27109421:
            return call.GiveItem(project.FindTargetItem(), kTargetRefClass);
        case 0x27109423:
            return call.Give(project.GetChangeBits());
        default:
            return kErrNotServed;
    }
}

namespace {

MgErr ReadLocalSetting(const ItemMethodCall& call) {
    const ProjectLocalSettings* const settings = call.item.GetProject()->GetLocalSettings();
    call.given.Give(0, false);
    if (!settings) return kErrNotSupported;
    const std::string section = call.given.Text(1), key = call.given.Text(2);
    QxVariant** const out = call.given.VariantHolder(3);
    int32_t number = 0;
    bool isOn = false;
    std::string text;
    MgErr err = kErrNone;
    if (out) {
        if (settings->GetInteger(section, key, &number)) {
            err = QxVariant::SetTypedValueInHolder(&number, GetInt32TDR(), out);
        } else if (settings->GetBoolean(section, key, &isOn)) {
            const uint8_t value = isOn;
            err = QxVariant::SetTypedValueInHolder(&value, GetBooleanTDR(), out);
        } else if (settings->GetString(section, key, &text)) {
            QXLocalValue value(GetStringTDR(), &err);
            if (!err) err = value.SetString(text);
            if (!err) err = QxVariant::SetTypedValueInHolder(value.data, value.type, out);
        } else if (PathRef path; settings->GetPath(section, key, &path)) {
            const AutoPath value(path);
            const Path its = value;
            err = QxVariant::SetTypedValueInHolder(&its, GetPathTDR(), out);
        } else {
            const QxVariant none;
            err = QxVariant::CopyInto(&none, out);
        }
    }
    call.given.Give(0, !err);
    return err;
}

MgErr RemoveLocalSetting(const ItemMethodCall& call) {
    constexpr uint32_t kOneItem = 0x27109033;
    ProjectLocalSettings* const settings = call.item.GetProject()->GetLocalSettings();
    call.given.Give(0, false);
    if (!settings) return kErrNotSupported;
    const std::string section = call.given.Text(1);
    if (call.request.id == kOneItem)
        settings->RemoveItem(section, call.given.Text(2));
    else
        settings->RemoveSection(section);
    call.given.Give(0, true);  // also true when there was nothing to remove
    return kErrNone;
}

MgErr GiveContextByName(const ItemMethodCall& call) {
    const std::string name = call.given.Text(1);
    std::vector<QXContext*> contexts;
    if (!name.empty()) call.item.GetProject()->GetAllContextsForProject(&contexts);
    const auto isIt = [&](const QXContext* context) { return context->GetName() == name && !context->IsClosing(); };
    const auto found = std::ranges::find_if(contexts, isIt);
    if (found == contexts.end()) return kErrBadArg;
    if (!call.given.Has(0)) return kErrNone;
    const uint32_t refnum = NewContextRefnum(*found);
    call.given.Give(0, static_cast<int32_t>(refnum));
    return refnum ? MgErr{kErrNone} : MgErr{kErrBadArg};
}
// Gives the context of the machine that an item stands for. The second method also excludes that context from changes
// that others apply.
MgErr GiveContextOfTarget(const ItemMethodCall& call) {
    constexpr uint32_t kWithoutChanges = 0x27109048;
    CProjectItem* const item = call.Item(1);
    QXContext* const context = item ? item->GetProject()->GetTargetContext(*item) : nullptr;
    QXContext* const its = context || !item ? context : item->GetItemAppContext();
    if (its && call.request.id == kWithoutChanges) its->TakeNoPartInChanges();
    if (!item) return kErrNoObject;
    if (!its) return kErrBadArg;
    if (!call.given.Has(0)) return kErrNone;
    const uint32_t refnum = NewContextRefnum(its);
    call.given.Give(0, static_cast<int32_t>(refnum));
    return refnum ? MgErr{kErrNone} : MgErr{kErrBadArg};
}

MgErr FindItemOfVI(const ItemMethodCall& call) {
    const Held<VIRef> ref = ResolveVIRef(static_cast<uint32_t>(call.given.Number(1)));
    const VirtualInstrument* const vi = ref && ref->IsOpen() ? ref->VI()->GetMasterVI() : nullptr;
    call.given.Give(0, 0);
    if (!vi) return kErrBadArg;
    if (vi->linkObj)
        for (CProjectItem* const item : FindItemsOfLinkObj(*vi->linkObj))
            if (item->GetProject() == call.item.GetProject()) return call.GiveItem(0, item);
    return kErrNotInProject;
}

MgErr HaveTypesAttributes(const ItemMethodCall& call) {
    const std::vector<QXGuidType> attributes = call.Guids(2);
    const bool isValid = std::ranges::none_of(
        attributes, [](const QXGuidType& attribute) { return QXGuidEqual(attribute, *QXGuidNull()); });
    const std::vector<CProjectItem*> items = call.Items(1);
    QXDataPtr answers = call.given.Has(0) ? call.given.Value(0) : QXDataPtr();
    if (!isValid || items.empty() || !answers.type || !answers.type.IsArray()) return kErrBadArg;
    if (const MgErr err = answers.SetArraySize(static_cast<int32_t>(items.size()))) return err;
    int32_t i = 0;
    for (const CProjectItem* const item : items) {
        const QXDataPtr one = answers.Element(i++);
        if (!one.type.IsBoolean()) return kErrBadArg;
        *static_cast<uint8_t*>(one.data) =
            item &&
            CTypeAttributes::HasAll(item->GetTypeGUID(), static_cast<uint32_t>(attributes.size()), attributes.data());
    }
    return kErrNone;
}

void CloseProject(CProject& project) {
    CProject::CloseOptions options;
    options.unlink = true;
    project.Close(options);
}

}  // namespace

MgErr DoProjectMethod(const ItemMethodCall& call) {
    const uint32_t id = call.request.id;
    CProject& project = *call.item.GetProject();
    switch (id) {
        case 0x27109002:
            CloseProject(project);
            return kErrNone;
        case 0x27109006: {
            QXGuidType guid;
            return call.GiveItem(0, TakeGuid(call.given.Text(1), &guid) ? FindProjectItemByGUID(guid) : nullptr);
        }
        case 0x2710900D:
        case 0x27109048:
            return GiveContextOfTarget(call);
        case 0x27109012:
        case 0x27109013:
            return MakeCopyOperation(call);
        case 0x2710901B:
            return FindItemOfVI(call);
        case 0x27109020: {
            const QXGuidType type = GetItemTypeFromName(call.given.Text(1));
            const std::vector<QXGuidType> attributes = call.Guids(2);
            call.given.Give(0,
                            CTypeAttributes::HasAll(type, static_cast<uint32_t>(attributes.size()), attributes.data()));
            return kErrNone;
        }
        case 0x27109021:
            return GiveContextByName(call);
        case 0x27109022:
            return HaveTypesAttributes(call);
        case 0x27109025:
            project.CloseIfIdleLater();
            return kErrNone;
        case 0x2710902D:
        case 0x2710902E:
            return kErrNone;
        case 0x2710902F:
            return ReadLocalSetting(call);
        case 0x27109033:
        case 0x27109034:
            return RemoveLocalSetting(call);
        case 0x27109035:
            for (const std::string& text : call.Texts(1)) {
                QXGuidType guid;
                CProjectItem* const item = TakeGuid(text, &guid) ? project.FindItemByGUID(guid) : nullptr;
                if (item) item->SetFlags(kItemIsChosen, call.given.Bool(2));
            }
            return kErrNone;
        case 0x27109036: {
            AutoCloseOperation closing;
            closing.Execute();
            return kErrBadArg;  // callers have always got this error here
        }
        case 0x2710903A: {
            QXGuidType guid;
            const Held<VIRef> vi = ResolveVIRef(static_cast<uint32_t>(call.given.Number(2)));
            if (!vi || !vi->IsOpen()) return kErrNoVIRef;
            return TakeGuid(call.given.Text(1), &guid) ? kErrNotServed : MgErr{kErrBadArg};
        }
        case 0x2710903D:
        case 0x27109042: {
            const ProjectCallPause deliver;
            TellDeferredChanges();
            return id == 0x27109042 ? kErrNotServed : MgErr{kErrNone};
        }
        case 0x2710903E:
            ProcessDiskChangesNow(&project);
            return kErrNone;
        case 0x27109051:
            return kErrNotSupported;  // variables don't know their items
        default:
            return kErrNotServed;
    }
}
