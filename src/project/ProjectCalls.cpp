// What programs read of projects and their items, and have done with them.
#include <algorithm>

#include "context/QXContext.h"
#include "libraries/ItemTypeNames.h"
#include "libraries/ProjectXMLFormat.h"
#include "linker/LoadState.h"
#include "mgcore/DebugStream.h"
#include "project/FileMonitor.h"
#include "project/ProjectItemProperties.h"
#include "project/ProjectLocalSettings.h"
#include "project/ProjectRefsPriv.h"
#include "project/ProjectUtils.h"
#include "tdcore/QxVariant.h"

void ListItemsBelow(CProjectItem& item, bool recursive, const QXGuidType* type, std::vector<CProjectItem*>* found) {
    for (ProjectItemIterator children(&item); CProjectItem* const child = children.Next();) {
        if (!type || child->IsOfType(*type)) found->push_back(child);
        if (recursive) ListItemsBelow(*child, true, type, found);
    }
}

static bool TakeGuid(const std::string& text, QXGuidType* out) {
    return BracedTextToGuid(text, out) && !QXGuidEqual(*out, *QXGuidNull());
}
static MgErr GivePathOf(const ItemPropertyCall& call, const PathRef& path) {
    return call.GivePath(AutoPath(path.Depth() ? path : PathRef()));
}
static MgErr Unknown(const char* what, uint32_t id) {
    DbgMsg(kDWarn) << what << DbgFmtHex("0x%08x", id);
    return kErrNoSelector;
}

// Projects.

MgErr AccessProjectProperty(const ItemPropertyCall& call) {
    constexpr uint32_t kFirst = 0x27109401, kLast = 0x27109428, kCurrentTarget = 0x27109424;
    const uint32_t id = call.entry.id;
    if (id < kFirst || id > kLast) return AccessItemProperty(call);
    if (!call.IsRead() && id != kCurrentTarget) return kErrNotServed;
    CProject& project = *call.item.GetProject();
    switch (id) {
        case 0x27109401:
            return call.Give(project.GetName());
        case 0x27109402:
            return GivePathOf(call, project.GetPath());
        case 0x27109403:
            return call.GiveItem(&project);
        case 0x2710940D:
            return call.Give(project.GetContext() ? QXContextGetThisAppRefnum(project.GetContext()->GetNumber()) : 0);
        case 0x2710940E: {
            std::string text;
            const MgErr err = project.GetProjectDescription(&text);
            return err ? err : call.Give(text);
        }
        case 0x27109410:
            return call.Give(true);
        case 0x2710941F:
            return call.Give(project.IsDefaultProject());
        case 0x27109420: {
            std::vector<CProjectItem*> items;
            ListItemsBelow(project, true, nullptr, &items);
            return call.GiveItems(items);
        }
        case 0x27109421: {
            constexpr int32_t kTargetRefClass = 95;
            return call.GiveItem(project.FindTargetItem(), kTargetRefClass);
        }
        case kCurrentTarget:
            return call.IsRead() ? call.GiveItem(project.FindTargetItem()) : kErrNotServed;
        default:
            return kErrNotServed;
    }
}

static MgErr ReadLocalSetting(const ItemMethodCall& call) {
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
        }
    }
    call.given.Give(0, !err);
    return err;
}

MgErr DoProjectMethod(const ItemMethodCall& call) {
    constexpr uint32_t kFirst = 0x27109002, kLast = 0x27109056;
    const uint32_t id = call.request.id;
    if (id < kFirst || id > kLast) return DoItemMethod(call);
    CProject& project = *call.item.GetProject();
    switch (id) {
        case 0x27109002: {
            CProject::CloseOptions options;
            options.unlink = true;
            project.Close(options);
            return kErrNone;
        }
        case 0x27109006: {
            QXGuidType guid;
            return call.GiveItem(0, TakeGuid(call.given.Text(1), &guid) ? FindProjectItemByGUID(guid) : nullptr);
        }
        case 0x27109012:
        case 0x27109013:
            return MakeCopyOperation(call);
        case 0x27109020: {
            const QXGuidType type = GetItemTypeFromName(call.given.Text(1));
            std::vector<QXGuidType> attributes;
            for (const std::string& text : call.Texts(2))
                if (!BracedTextToGuid(text, &attributes.emplace_back())) attributes.back() = {};
            call.given.Give(0,
                            CTypeAttributes::HasAll(type, static_cast<uint32_t>(attributes.size()), attributes.data()));
            return kErrNone;
        }
        case 0x27109021: {
            std::vector<QXContext*> contexts;
            project.GetAllContextsForProject(&contexts);
            for (const QXContext* const context : contexts) {
                if (context->GetName() != call.given.Text(1)) continue;
                call.given.Give(0, static_cast<int32_t>(QXContextGetThisAppRefnum(context->GetNumber())));
                return kErrNone;
            }
            return kErrBadArg;
        }
        case 0x2710902D:
        case 0x2710902E:
        case 0x2710903D:
            return kErrNone;
        case 0x2710902F:
            return ReadLocalSetting(call);
        case 0x27109033:
        case 0x27109034: {
            ProjectLocalSettings* const settings = project.GetLocalSettings();
            if (!settings) return kErrNotSupported;
            const std::string section = call.given.Text(1);
            const bool isOneItem = id == 0x27109033;
            const std::string item = isOneItem ? call.given.Text(2) : std::string();
            const bool wasThere = isOneItem ? settings->HasItem(section, item) : settings->HasSection(section);
            if (isOneItem)
                settings->RemoveItem(section, item);
            else
                settings->RemoveSection(section);
            call.given.Give(0, wasThere);
            return kErrNone;
        }
        case 0x27109035:
            for (const std::string& text : call.Texts(1)) {
                QXGuidType guid;
                CProjectItem* const item = TakeGuid(text, &guid) ? project.FindItemByGUID(guid) : nullptr;
                if (item) item->SetFlags(kItemIsChosen, call.given.Bool(2));
            }
            return kErrNone;
        case 0x2710903E:
            ProcessDiskChangesNow(&project);
            return kErrNone;
        default:
            return kErrNotServed;
    }
}

// Items.

// Programs on other machines get none this way.
static MgErr GiveVI(const ItemPropertyCall& call) {
    constexpr uint32_t kHasVI = 0x20, kWithDialogs = 0x35B53C07;
    if (!call.item.TypeHas(kHasVI)) return call.Give(uint32_t{0});
    if (!(call.request.options & kLocalRequest)) return kErrForbidden;
    const bool mayAsk = call.entry.id == kWithDialogs;
    MgErr err = kErrNone;
    VirtualInstrument* const vi = call.item.Resolve(&err, mayAsk ? 0 : uint64_t{kLoadQuietly});
    if (!vi) return err ? err : MgErr{kErrVINotInMemory};
    OpenRequest request;
    request.open = mayAsk ? kOpenShowDialogs : kOpenNoAutoFlag;
    err = OpenVIRefCore(*vi, request);
    return err ? err : call.Give(request.ref ? request.ref->refnum : 0);
}

static MgErr GiveIdentity(const ItemPropertyCall& call) {
    const QXDataPtr cluster = call.Value();
    if (!cluster.type || cluster.type.IsArray() || cluster.type.NumElts() < 4) return kErrBadArg;
    MgErr err = cluster.Element(0).SetString("");
    if (!err) err = cluster.Element(1).SetString(GuidToBracedText(call.item.GetGUID()));
    if (!err) cluster.Element(2).SetInt32(0);
    return err ? err : cluster.Element(3).SetString(GuidToBracedText(call.item.GetTypeGUID()));
}

MgErr AccessItemProperty(const ItemPropertyCall& call) {
    constexpr uint32_t kFirst = 0x35B53C00, kLast = 0x35B53C3E, kChosen = 0x35B53C19, kLibraryRefClass = 80;
    CProjectItem& item = call.item;
    const uint32_t id = call.entry.id;
    if (id < kFirst || id > kLast) return Unknown("Unhandled property ", id);
    if (!call.IsRead()) {
        if (id != kChosen) return kErrNotServed;
        item.SetFlags(kItemIsChosen, call.TakeBool());
        return kErrNone;
    }
    switch (id) {
        case 0x35B53C00:
            return call.Give(GuidToBracedText(item.GetTypeGUID()));
        case 0x35B53C01:
            return call.Give(item.GetName());
        case 0x35B53C02:
            return GivePathOf(call, item.GetResolvedPath());
        case 0x35B53C05:
            return call.GiveItem(item.GetProject(), kProjectRefClass);
        case 0x35B53C06:
            return call.Give(GuidToBracedText(item.GetGUID()));
        case 0x35B53C07:
        case 0x35B53C1D:
            return GiveVI(call);
        case 0x35B53C08:
        case 0x35B53C1A: {
            std::vector<CProjectItem*> items;
            ListItemsBelow(item, id == 0x35B53C1A, nullptr, &items);
            return call.GiveItems(items);
        }
        case 0x35B53C09:
            return call.GiveItem(item.GetParent());
        case 0x35B53C0B:
            return GiveIdentity(call);
        case 0x35B53C0D:
            return call.Give(item.GetDisplayName());
        case 0x35B53C0E:
        case 0x35B53C2C:
            return call.Give(false);
        case 0x35B53C10:
            return call.Give(item.TypeHas(0x20));
        case 0x35B53C11:
            return call.Give(item.GetTypeName());
        case 0x35B53C16:
            return call.GiveItem(item.GetTarget());
        case kChosen:
            return call.Give(item.TestFlags(kItemIsChosen));
        case 0x35B53C1B:
            return call.Give(item.TestFlags(kItemMarked));
        case 0x35B53C1C: {
            std::string address;
            if (!item.IsOfType(kItemTypeHyperlink)) return kErrBadArg;
            item.GetDataItem()->GetString("ZD.Address", &address);
            return call.Give(address);
        }
        case 0x35B53C1E:
            if (!item.IsFolder()) return kErrBadArg;
            return GivePathOf(call, item.IsAutoPopulatingFolder() ? item.GetResolvedPath() : PathRef());
        case 0x35B53C20:
            return call.GiveItem(item.GetLibraryItem(LibraryOf::kReal), kLibraryRefClass);
        case 0x35B53C2A:
            return call.Give(item.TestFlags(kItemIsDuplicate));
        case 0x35B53C2B:
            return call.Give(item.SubtreeHasDuplicate());
        case 0x35B53C2F:
            return call.Give(NewTagSetRefnum(call.application, &item));
        case 0x35B53C39:
            return call.Give(item.GetLibraryItem(LibraryOf::kReal) != nullptr);
        case 0x35B53C3A:
            return call.GiveItem(item.GetLibraryItem(LibraryOf::kReal));
        default:
            return kErrNotServed;
    }
}

static CProjectItem* FindItemByFilePath(CProjectItem& start, const PathRef& path) {
    for (ProjectItemIterator children(&start); CProjectItem* const child = children.Next();) {
        if (!child->HasEmptyURL() && child->GetResolvedPath().Compare(path, PathRef::kExact)) return child;
        if (CProjectItem* const below = FindItemByFilePath(*child, path)) return below;
    }
    return nullptr;
}

static MgErr GiveItemProperty(const ItemMethodCall& call) {
    QxVariant* value = nullptr;
    bool isFound = false;
    const MgErr err = GetItemPropertyAsVariant(call.item, call.given.Text(1), &value, &isFound);
    const std::unique_ptr<QxVariant> holds(value);
    call.given.Give(0, isFound);
    QxVariant** const out = call.given.VariantHolder(2);
    return err || !out || !value ? err : QxVariant::CopyInto(value, out);
}

// All that can be made; the first error.
static MgErr AddItems(const ItemMethodCall& call) {
    const QXGuidType type = GetItemTypeFromName(call.given.Text(2));
    std::vector<std::shared_ptr<CProjectItem*>> lives;  // whoever hears of the next one may remove these
    MgErr result = kErrNone;
    for (const std::string& name : call.Texts(1)) {
        CProjectItem* item = nullptr;
        const MgErr err = call.item.AddItem(type, name, PathRef(), &item);
        if (item) lives.push_back(item->GetLife());
        if (!result) result = err;
    }
    std::vector<CProjectItem*> made;
    for (const std::shared_ptr<CProjectItem*>& life : lives)
        if (*life) made.push_back(*life);
    const MgErr err = call.GiveItems(0, made);
    return result ? result : err;
}

MgErr DoItemMethod(const ItemMethodCall& call) {
    constexpr uint32_t kFirst = 0x35B53800, kLast = 0x35B53837, kFindInTarget = 0x6851E403;
    const uint32_t id = call.request.id;
    if (id == kFindInTarget) {
        const PathRef path = call.given.GetPath(1) ? PathRef(call.given.GetPath(1)) : PathRef();
        CProjectItem* const found = path.Depth() ? FindItemByFilePath(call.item, path) : nullptr;
        return found ? call.GiveItem(0, found) : MgErr{kErrBadArg};
    }
    if (id < kFirst || id > kLast) return Unknown("Unhandled method ", id);
    switch (id) {
        case 0x35B5380A:
            call.item.GetItemUI();
            return kErrNone;
        case 0x35B5380C:
            return GiveItemProperty(call);
        case 0x35B5380F:
            return call.given.Has(0) ? GiveTexts(call.given.Value(0), call.item.GetDataItem()->EnumPropertyNames())
                                     : kErrNone;
        case 0x35B53810:
        case 0x35B53829: {
            std::vector<CProjectItem*> items;
            const std::string name = call.given.Text(1);
            const QXGuidType type = GetItemTypeFromName(name);
            ListItemsBelow(call.item, true, name.empty() ? nullptr : &type, &items);
            return call.GiveItems(0, items);
        }
        case 0x35B5381F: {
            std::vector<QXGuidType> attributes;
            for (const std::string& text : call.Texts(1))
                if (!BracedTextToGuid(text, &attributes.emplace_back())) attributes.back() = {};
            call.given.Give(0, CTypeAttributes::HasAll(call.item.GetTypeGUID(),
                                                       static_cast<uint32_t>(attributes.size()), attributes.data()));
            return kErrNone;
        }
        case 0x35B53822: {
            std::string text;
            const bool isFound = call.item.GetDataItem()->GetString(call.given.Text(1), &text) >= 0;
            call.given.Give(0, isFound);
            return isFound ? call.given.Give(2, text) : MgErr{kErrNone};
        }
        case 0x35B53828:
            if (!call.given.GetPath(1)) return kErrBadArg;
            call.item.SetURL(PathRef(call.given.GetPath(1)));
            return kErrNone;
        case 0x35B53831:
            return AddItems(call);
        default:
            return kErrNotServed;
    }
}
