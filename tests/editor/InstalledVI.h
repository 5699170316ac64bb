// A program that belongs to the installation: it is in memory under a path where the engine looks for it.
#pragma once
#include "execsys/LoadedVI.h"
#include "linker/LinkIds.h"
#include "linker/VILinkObj.h"
#include "mgcore/PathRef.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

// Its constructor puts the program into the set of VIs and its destructor takes it out again, so
// it can be found just as long as this object lives.
class InstalledVI {
public:
    template <class Code>
    InstalledVI(Code code, const std::vector<Terminal>& terminals, const PathRef& path, uint64_t context)
        : m_program(code, terminals, {}, {}, path.ElementName().c_str(), context) {
        // The link object below is made from this identity, so the identity has to be complete
        // before it.
        m_program.vi.SetIdentity(
            LinkId(path.ElementName().c_str(), context, path.ToString(PathRefFormatUnix()).c_str()));
        m_program.Init();
        EXPECT_EQ(0, TestSetInsert(m_program.vi));
        MgErr err = -1;
        CreateVILinkObj(&err, m_program.vi, kVILink, m_program.vi.Identity(), nullptr);
        EXPECT_EQ(0, err);
        SetPurgeability(m_program.vi, false);
    }
    // Both steps need the program, which is destroyed only after this body has run.
    ~InstalledVI() {
        RemoveLinkObjsOf(m_program.vi);
        TestSetRemove(m_program.vi);
    }
    VirtualInstrument& GetVI() { return m_program.vi; }
    InstalledVI(const InstalledVI&) = delete;
    InstalledVI& operator=(const InstalledVI&) = delete;

private:
    LoadedVI m_program;
};
