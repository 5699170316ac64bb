// Makes many VIs that call each other, for benchmarks of the linker.
#pragma once
#include <string>
#include <vector>

#include "context/QXContext.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "tdcore/QualifiedName.h"
#include "vi/VIDisposal.h"
#include "vi/VIKinds.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

// Keeps one context of its own and the VIs made in it. Add creates a VI with its link object but
// leaves it out of the VI set until EnterSet; Call must follow Add for both VIs, as it reads the
// caller's linkObj and the callee's identity.
class ManyVIs {
public:
    ManyVIs() { m_context = QXContext::Open(&m_err, MakeUniqueContextName(), 0)->GetNumber(); }
    // VIs that are still outside enter the set first, then the context is found again by its
    // number and closed.
    ~ManyVIs() {
        EnterSet();
        QXContext::Find(m_context)->CloseNow();
    }
    ManyVIs(const ManyVIs&) = delete;
    ManyVIs& operator=(const ManyVIs&) = delete;

    LinkIdentity Named(const std::string& text) const {
        QualifiedName name;
        name.SetFromString(text);
        return LinkIdentity::Intern(name, m_context, nullptr);
    }
    VirtualInstrument* Add(const std::string& name) {
        auto* const vi = new StandardVI(Named(name));
        CreateVILinkObj(&m_err, *vi, kVILink, vi->Identity(), nullptr);
        vis.push_back(vi);
        m_outside.push_back(vi);
        return vi;
    }
    void EnterSet() {  // callees first, as when VIs are loaded; here they were made after their callers
        // Empties the list, so that a second call, as from the destructor, inserts nothing twice.
        for (; !m_outside.empty(); m_outside.pop_back()) TestSetInsert(*m_outside.back());
    }
    void Call(VirtualInstrument* caller, VirtualInstrument* callee) {
        (new VIToVILinkRef(callee->Identity(), *caller->linkObj, FourCC("VIVI"), TDImpPtr()))->Load(nullptr);
    }
    uint64_t Context() const { return m_context; }
    std::vector<VirtualInstrument*> vis;

private:
    std::vector<VirtualInstrument*> m_outside;
    MgErr m_err = 0;
    uint64_t m_context = 0;
};
