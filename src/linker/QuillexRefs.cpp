// Functions that users have written for the script language: files that name a VI which does the work. A VI that calls
// such a function refers to it, and the function refers to its VI.
#include <string>
#include <vector>

#include "linker/FileLocator.h"
#include "linker/LinkInfo.h"
#include "linker/LinkRef.h"
#include "linker/LinkSaveInfo.h"
#include "linker/LoadState.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "linker/VILoad.h"
#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "tdcore/QXData.h"
#include "tdcore/QualifiedName.h"

namespace {

constexpr uint32_t kFunction = FourCC("QUDF"), kVIToFunction = FourCC("VIQL"), kFunctionToVI = FourCC("QLIM");

class QuillexLinkObj final : public LinkObj {
public:
    using LinkObj::LinkObj;
    uint32_t GetType() const override { return kFunction; }
};

class QLToQLImplVILinkRef final : public LinkRef {
public:
    using LinkRef::LinkRef;
    uint32_t GetType() const override { return kFunctionToVI; }
    uint32_t GetRefeeType() const override { return kAnyVILink; }

private:
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override {
        const LinkIdentity real = GetIdentity().WithPath(AutoPath(RealPath(GetIdentity())).Get());
        return LoadVILinkObj(err, real, kVILink, load);
    }
};

// Error 7 when the function's VI can't be found: then there is no function either.
LinkObj* FindOrCreateQuillexLinkObj(MgErr* err, const LinkIdentity& identity, LoadState& load,
                                    const LinkIdentity& implementation) {
    *err = kErrNone;
    if (LinkObj* const known = LookupLinkObj(identity, kFunction)) return known;
    auto* const function = new QuillexLinkObj(identity);
    function->SetPurgeability(false);  // held, as events are handled while its VI is loaded
    LinkRefWalk made;
    *err = TryMgErr([&] {
        made.one = new QLToQLImplVILinkRef(implementation, *function);
        function->Complete(&load);
        made.one->Load(&load);
    });
    function->SetPurgeability(true);
    if (!*err && made.one && made.one->GetRefee()) return function;
    if (!*err) *err = kErrNotFound;
    if (function->GetFlags() & kLinkObjIncomplete) function->Complete();
    function->Remove();
    return nullptr;
}

class VIToQLLinkRef final : public LinkRef {
public:
    VIToQLLinkRef(const LinkIdentity& identity, LinkObj& refer, const LinkIdentity& implementation,
                  std::vector<PathRef> folders)
        : LinkRef(identity, refer), m_implementation(implementation), m_folders(std::move(folders)) {}
    uint32_t GetType() const override { return kVIToFunction; }
    bool IsKindOf(uint32_t type) const override { return type == kVIToAnything || LinkRef::IsKindOf(type); }
    uint32_t GetRefeeType() const override { return kFunction; }

private:
    // Loads the function from where the calling VI says, else from the first of its folders that has both files.
    LinkObj* LoadRefee(LoadState& load, MgErr* err) override {
        const LinkIdentity identity = GetIdentity(), implementation = m_implementation;
        const std::vector<PathRef> folders = m_folders;
        LinkObj* function = FindOrCreateQuillexLinkObj(err, identity, load, implementation);
        for (size_t i = 0; i < folders.size() && !function && *err == kErrNotFound; i++) {
            const PathRef folder = RealPath(folders[i], identity.GetContext());
            if (!folder.IsAPath()) continue;
            const PathRef file = PathRef(folder).Append(identity.GetQualifiedName()[0]);
            if (!file.IsFile()) continue;
            const PathRef program = PathRef(folder).Append(implementation.GetName());
            function = FindOrCreateQuillexLinkObj(err, identity.WithPath(AutoPath(file).Get()), load,
                                                  implementation.WithPath(AutoPath(program).Get()));
        }
        return function;
    }

    const LinkIdentity m_implementation;
    const std::vector<PathRef> m_folders;
};

// The data of every reference | u32 options | names and path of the VI that does the work | u32 count | as many paths
// of folders | padding to 4 | u32
MgErr ReadFunctionRef(QXDataReader& reader, uint32_t, LinkObj& refer, LoadState* load) {
    constexpr size_t kShortestPath = 12;
    LinkSaveInfo saved;
    if (const MgErr err = saved.Read(reader, refer)) return err;
    return TryMgErr([&]() -> MgErr {
        QualifiedName name;
        AutoPath program;
        reader.ReadUInt32();
        if (const MgErr err = name.Unflatten(reader)) return err;
        reader.ReadPath(program.Var());
        const uint32_t count = reader.ReadUInt32();
        if (const MgErr err = reader.Status()) return err;
        if (count > reader.BytesLeft() / kShortestPath) return kErrPastEnd;
        std::vector<PathRef> folders;
        for (uint32_t i = 0; i < count; i++) {
            AutoPath folder;
            reader.ReadPath(folder.Var());
            folders.push_back(MakePathAbsolute(PathRef(folder), refer));
        }
        reader.Align(4);
        reader.ReadUInt32();
        if (const MgErr err = reader.Status()) return err;
        if (IsRedundant(refer, saved.refee, kVIToFunction)) return kErrNone;
        const AutoPath path(MakePathAbsolute(PathRef(program), refer));
        const LinkIdentity implementation = LinkIdentity::Intern(name, refer.GetIdentity().GetContext(), path);
        if (implementation.IsNull()) return kErrNoMemory;
        (new VIToQLLinkRef(saved.refee, refer, implementation, std::move(folders)))->Load(load);
        return kErrNone;
    });
}
const LinkRefTypeRegistration gFunctions(kVIToFunction, ReadFunctionRef);

}  // namespace
