#include "project/VariableTypeRefs.h"

#include <algorithm>

#include "libraries/LibraryItem.h"
#include "libraries/QXLibrary.h"
#include "linker/FileLocator.h"
#include "linker/VILinkObj.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "project/Project.h"
#include "project/VariableItems.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/TDAttributes.h"
#include "variable/VariableManager.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

using namespace zd::variable;

// The file that contains the variable. Paths of type definitions are relative to it.
static PathRef FileOfVariable(const VariableLinkObj& variable) {  // not-a-path when there is none
    const CProjectItem* const item = variable.GetItem();
    const LibraryItem* const member = item ? item->GetLibraryMembership() : nullptr;
    return member ? member->library.GetFile() : PathRef();
}
static LinkIdentity IdentityOfTypedef(const TDTypedefImp& definition, const VariableLinkObj& variable) {
    PathRef path(definition.GetPath());
    const PathRef file = FileOfVariable(variable);
    if (path.IsOfRootKind(PathRef::kRelative) && file.IsAPath()) path = PathRef(file).Append(path);
    const uint64_t context = variable.GetIdentity().GetContext();
    const AutoPath real(RealPath(path, context));
    return LinkIdentity::Intern(definition.Name(), context, FIsAPath(real.Get()) ? real.Get() : nullptr);
}

// Replaces the uses of a type definition within a type. The names of elements stay those of the variable.
static TDImpPtr WithDefinition(const TDImpPtr& type, const QualifiedName& name, const TDImpPtr& definition) {
    TDImpPtr copy = type.StrippedCopy();
    bool isFailed = false;
    copy.TraverseW(
        [&](TDImpPtr& node, bool* replace) {
            if (!node.HasTypedef() || !(node->TypedefAttr()->Name() == name)) return 0;
            const TDNameImpPtr its = node->NameAttr();
            node = definition.StrippedCopy();
            isFailed |= !node || node.SetNameAttr(its);
            *replace = true;
            return int32_t{isFailed};
        },
        [&](const TDImpPtr& node) { return !node.HasTypedef() || !(node->TypedefAttr()->Name() == name); });
    return isFailed ? TDImpPtr() : copy.Canonical();
}

VariableToTypedefRef::VariableToTypedefRef(const LinkIdentity& definition, VariableLinkObj& variable,
                                           const TDImpPtr& type)
    : LinkRef(definition, variable), m_type(type) {}

LinkObj* VariableToTypedefRef::LoadRefee(LoadState& load, MgErr* err) {
    return LoadVILinkObj(err, GetIdentity(), FourCC("QXCC"), load);
}

MgErr VariableToTypedefRef::RefeeChanged() {
    const VirtualInstrument* const vi = GetRefee() ? GetRefee()->GetVI() : nullptr;
    if (!vi || GetRefee()->IsBad()) return kErrNone;
    if (!vi->IsControlVI()) {
        DbgMsg(kDWarnInternal) << "How did NonVINonHeapToTypedefLinkRef get linked to non-control VI?";
        return kErrNone;
    }
    const TDImpPtr& defined = vi->Settings().conPaneType;
    if (!(vi->flags & viAnyTypeDef) || !defined || !m_type.HasTypedef()) return kErrNone;
    if (!m_type.CmpTD(defined, kCmpNamesBelow | kCmpTypedefAloneIsFine)) return kErrNone;
    TDImpPtr type = defined.StrippedCopy();
    if (!type || type.SetTypedefAttr(m_type.GetTypedef())) return kErrNoMemory;
    return MutateTypedefUses(type.Canonical());
}

MgErr VariableToTypedefRef::MutateTypedefUses(const TDImpPtr& type) {
    auto& variable = static_cast<VariableLinkObj&>(GetRefer());
    const QualifiedName name = m_type.GetTypedef()->Name();
    m_type = type;
    return TryMgErr([&]() -> MgErr {
        VariableManager& manager = VariableManager::Instance();
        const TDImpPtr changed = WithDefinition(manager.GetVariable(variable.GetHandle())->GetDataType(), name, type);
        if (!changed) return kErrNoMemory;
        MgErr err = kErrNone;
        manager.ChangeVariable(variable.GetHandle(), [&](Variable& its) { err = its.SetDataType(changed); });
        CProjectItem* const item = variable.GetItem();
        const CProjectDataItem::Ref bag = item ? GetVariablePropertyBag(*item) : nullptr;
        if (!err && bag) DataTypeToPropertyBag(*manager.GetVariable(variable.GetHandle()), bag.get());
        return err;
    });
}

// Stores the definition's new name in the variable's type, so that it is found the next time.
void VariableToTypedefRef::IdentityChanged() {
    if (!m_type.HasTypedef()) return;
    const MgErr err = TryMgErr([this]() -> MgErr {
        const TDTypedefImpPtr definition = CopyTypedefAttr(m_type.GetTypedef());
        const PathRef file = FileOfVariable(static_cast<const VariableLinkObj&>(GetRefer()));
        PathRef path = RealPath(GetIdentity());
        if (file.IsAPath() && path.IsAPath()) path = file.GetRelativePathFromThisToThat(path, PathRef::kExact);
        TDImpPtr type = m_type.StrippedCopy();
        if (!definition || !type) return kErrNoMemory;
        MgErr err = definition->SetQualifiedName(GetIdentity().GetQualifiedName());
        if (!err && path.IsAPath()) err = definition->SetPath(AutoPath(path));
        if (!err) err = type.SetTypedefAttr(definition);
        return err ? err : MutateTypedefUses(type.Canonical());
    });
    if (err) DbgMsg(kDWarn) << GetRefer().GetIdentity() << " keeps the former name of its type: " << err;
}
MgErr VariableToTypedefRef::AfterPatch(LinkObj*) {
    if (m_type.HasTypedef() && !(m_type.GetTypedef()->Name() == GetIdentity().GetQualifiedName())) IdentityChanged();
    return RefeeChanged();
}

MgErr LinkVariableTypes(VariableLinkObj& variable) {
    std::vector<std::pair<LinkIdentity, TDImpPtr>> wanted;
    const TDImpPtr type = VariableManager::Instance().GetVariable(variable.GetHandle())->GetDataType();
    if (type.ContainsTypedef())
        type.Traverse(
            [&](const TDImpPtr& node) {
                if (!node.HasTypedef()) return 0;
                const LinkIdentity identity = IdentityOfTypedef(*node->TypedefAttr(), variable);
                const auto isIt = [&](const auto& one) { return one.first.Matches(identity); };
                if (!identity.IsNull() && std::ranges::none_of(wanted, isIt)) wanted.emplace_back(identity, node);
                return 0;
            },
            [](const TDImpPtr&) { return true; });
    LinkRefWalk old;
    for (LinkRef* const ref : variable.GetHeldLinkRefs())
        if (ref->GetType() == FourCC(".2TD") &&
            std::ranges::none_of(wanted, [&](const auto& one) { return one.first.Matches(ref->GetIdentity()); }))
            old.refs.push_back(ref);
    for (size_t i = 0; i < old.refs.size(); i++)
        if (LinkRef* const ref = old.refs[i]) ref->Dispose();
    for (const auto& [identity, its] : wanted) {
        if (FindHeldLinkRef(variable, identity, FourCC(".2TD"))) continue;
        const LoadStateScope load(identity, kLoadQuietly | kLoadSearchesNot);
        (new VariableToTypedefRef(identity, variable, its))->Load(&load.Get());
    }
    return kErrNone;
}
