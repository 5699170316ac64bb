// What a VI has been loaded with: its compiled code, the types of its values, and the memory in which it runs. Its
// clones use the code and the types, too. UI thread only.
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
    std::unique_ptr<DataSpace> space;      // its owner calls InitDataSpace when what it calls is there

    // When its calls are linked to the data spaces of what they call: those of a VI whose calls run in clones get one
    // each. Callees first.
    MgErr CreateClones();
    static void CreateClonesForCallers(const VirtualInstrument& callee);  // which has come after them
    void DisposeClones();  // those as well that others share; nobody may call them
    // Another instance, which somebody runs by itself; it goes with the others, or when he disposes of it.
    VirtualInstrument* NewClone(MgErr* err, const CloneSite& site);
    void DisposeClone(const VirtualInstrument& clone);  // which doesn't run

private:
    std::vector<std::unique_ptr<ProgramClone>> m_clones;
};
