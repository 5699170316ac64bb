#include "execsys/VIProgram.h"

#include <utility>

#include "execsys/ClonePool.h"
#include "execsys/CodeProfile.h"
#include "execsys/CodeRegistry.h"
#include "execsys/SubVICalls.h"
#include "mgcore/QXExcept.h"
#include "vi/Clones.h"
#include "vi/VI.h"

VIProgram::VIProgram() = default;
VIProgram::~VIProgram() {
    DisposeClones();
    space.reset();
    if (block) GetCodeRegistry().ReleaseCodeBlockUsages(*block);
}

MgErr VIProgram::CreateClones() {
    DSHeader* const caller = space->Header();
    return TryMgErr([&]() -> MgErr {
        int32_t number = 0;
        for (SubVICall& call : SubVICallsOf(caller)) {
            number++;
            if (!call.dataSpace || call.dataSpace->IsClone()) continue;
            const VIFlags flags = call.dataSpace->Header()->vi->flags;
            if (!(flags & viReentrant) || flags & viUsesClonePool) continue;
            MgErr err = kErrNone;
            const CloneSite site{caller->vi->Identity(), call.callSite, number};
            m_clones.push_back(ProgramClone::Make(&err, call.dataSpace, site));
            if (err) {
                m_clones.pop_back();
                return err;
            }
            call.dataSpace = m_clones.back()->Space();
        }
        return kErrNone;
    });
}

void VIProgram::DisposeClones() {
    m_clones.clear();
    if (space) delete std::exchange(space->Header()->clonePool, nullptr);
}

VirtualInstrument* VIProgram::NewClone(MgErr* err, const CloneSite& site) {
    std::unique_ptr<ProgramClone> clone = ProgramClone::Make(err, space.get(), site);
    if (!clone) return nullptr;
    VirtualInstrument* const vi = clone->Space()->Header()->vi;
    *err = TryMgErr([&] { m_clones.push_back(std::move(clone)); });
    return *err ? nullptr : vi;
}
void VIProgram::DisposeClone(const VirtualInstrument& clone) {
    std::erase_if(m_clones, [&clone](const auto& one) { return one->Space()->Header()->vi == &clone; });
}
