// The loaded parts of a VI: its compiled code, the types of its values, and the memory in which it runs. Clones of the
// VI use the code and the types, too. UI thread only.
#pragma once
#include <vector>

#include "execsys/DataSpace.h"
#include "execsys/VIRuns.h"
#include "typedesc/DSTM.h"

class CodeBlock;
class ProgramClone;
struct CloneSite;
struct CodeProfile;

class VIProgram {
public:
    VIProgram();
    ~VIProgram();
    VIProgram(const VIProgram&) = delete;
    VIProgram& operator=(const VIProgram&) = delete;

    DSTM types;
    std::unique_ptr<CodeBlock> block;  // null for programs of the engine's own
    CProcsPtr code;
    std::unique_ptr<CodeProfile> profile;  // null for code that doesn't count what it does
    std::unique_ptr<DataSpace> space;      // the owner calls InitDataSpace when all callees are loaded

    // Makes clones for calls of VIs that run in clones. Call it when the calls are linked to the data spaces of their
    // callees, and for callees first.
    MgErr CreateClones();
    // For callers that were there before the callee.
    static void CreateClonesForCallers(const VirtualInstrument& callee);
    void DisposeClones();  // also disposes of shared clones; call it when nobody may call them any more
    // The user may run the panels of clones by themselves.
    bool HasRunningClone() const;
    void AbortClones();
    // Makes an instance that runs by itself. It goes with the other clones, or with DisposeClone.
    VirtualInstrument* NewClone(MgErr* err, const CloneSite& site);
    void DisposeClone(const VirtualInstrument& clone);  // the clone isn't running

private:
    bool AnyClone(bool (*ask)(VirtualInstrument& clone)) const;
    std::vector<std::unique_ptr<ProgramClone>> m_clones;
};
