#include "linker/VISignatures.h"

#include <cstring>
#include <set>
#include <string>
#include <vector>

#include "linker/VILinkObj.h"
#include "mgcore/ConfigManager.h"
#include "mgcore/MD5.h"
#include "mgcore/QXExcept.h"
#include "vi/VI.h"
#include "vi/VISettings.h"

namespace {

std::set<std::string> ReadNames(const char* setting) {
    std::vector<std::string> names;
    if (CfgGetDefault(FourCC("NStV"), setting, &names)) return {};
    return {names.begin(), names.end()};
}

class SignatureWalk {
public:
    explicit SignatureWalk(VISignatureKind kind) : m_selector(static_cast<int32_t>(kind)) {}

    // Collects the signatures. The order matters, as digests are stored: when a VI has the same signature as an earlier
    // one, its callees aren't visited.
    const std::set<MD5Bytes>& Collect(VirtualInstrument& top) {
        const uint64_t isSeen = TakeWalkMarks(1);
        std::vector<VirtualInstrument*> open{&top};
        while (!open.empty()) {
            VirtualInstrument& vi = *open.back();
            open.pop_back();
            if (vi.walkMark == isSeen) continue;
            vi.walkMark = isSeen;
            MD5Bytes signature;
            std::memcpy(signature.data(), &GetVISignature(vi, m_selector), signature.size());
            if (!m_signatures.insert(signature).second) continue;
            const std::vector<VirtualInstrument*>& callees = vi.Settings().callees.All();
            for (auto callee = callees.rbegin(); callee != callees.rend(); ++callee)
                if (*callee && Counts(**callee)) open.push_back(*callee);
        }
        return m_signatures;
    }

private:
    bool Counts(const VirtualInstrument& vi) const {
        const std::string& name = vi.Identity().GetDisplayString();
        return (!name.empty() && !m_leftOut.count(name)) || m_counted.count(name);
    }
    const int32_t m_selector;
    const std::set<std::string> m_leftOut = ReadNames("FPGAEmulationVIs"),
                                m_counted = ReadNames("FPGAMemoryEmulationVIs");
    std::set<MD5Bytes> m_signatures;
};

}  // namespace

MgErr CalcVIHierarchySignatureOfVI(VirtualInstrument* vi, LStrHandle* digest, VISignatureKind kind) {
    if (!vi || !digest) return kErrBadArg;
    return TryMgErr([&] {
        std::string all;
        SignatureWalk walk(kind);
        for (const MD5Bytes& signature : walk.Collect(*vi)) all.append(signature.begin(), signature.end());
        const MD5Bytes bytes = MD5Of(all.data(), all.size());
        if (const MgErr err = DSSetHandleSizeOrNewHandle(reinterpret_cast<UHandle*>(digest), 4 + bytes.size()))
            return err;
        (**digest)->cnt = static_cast<int32_t>(bytes.size());
        std::memcpy((**digest)->str, bytes.data(), bytes.size());
        return MgErr{kErrNone};
    });
}

MgErr CalcVIHierarchySignatureOfPath(Path path, uint64_t context, LStrHandle* digest, VISignatureKind kind) {
    if (!path || !context || !digest) return kErrBadArg;
    const LinkObj* const object = LookupLinkObj(LinkIdentity::InitFromPath(path, context), kAnyVILink);
    VirtualInstrument* const vi = object ? object->GetVI() : nullptr;
    return vi ? CalcVIHierarchySignatureOfVI(vi, digest, kind) : MgErr{kErrNotSupported};
}
