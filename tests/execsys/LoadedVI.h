// VIs as they are when they have been loaded and linked, with functions in place of compiled code:
//
//     int64_t Twice(DSHeader* program, QE*, int64_t) {
//         Param<int32_t>(program, 1) = 2 * Param<int32_t>(program, 0);
//         return kEndOfDiagram;
//     }
//     LoadedVI twice(Twice, {{GetInt32TDR(), false}, {GetInt32TDR(), true}});
//
// A diagram begins in state 10. It calls with `return Call(...)`, which names the state in which it goes on.
#pragma once
#include <cstdlib>
#include <cstring>
#include <memory>
#include <vector>

#include "execsys/ClonePool.h"
#include "execsys/Clumps.h"
#include "execsys/DataSpace.h"
#include "execsys/PanelTransfer.h"
#include "execsys/Parameters.h"
#include "execsys/SubVICalls.h"
#include "execsys/VIProgram.h"
#include "execsys/VIRuns.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDBlock.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDFunction.h"
#include "typedesc/DSTM.h"
#include "vi/VIKinds.h"
#include "vi/VISettings.h"

using Diagram = int64_t (*)(DSHeader* program, QE* element, int64_t state);
constexpr int64_t kEndOfDiagram = 4, kDiagram = 10;

inline void MustBe(bool condition) {
    if (!condition) std::abort();
}

struct Terminal {
    TDImpPtr type;
    bool isOutput;
};

class LoadedVI {
public:
    // Each callee is called by one node, with values that the caller keeps in a cell for each terminal.
    explicit LoadedVI(Diagram diagram, std::vector<Terminal> terminals = {}, std::vector<LoadedVI*> callees = {},
                      VIFlags flags = {}, const char* name = "Test.vi", uint64_t context = 0,
                      StandardVI* ofOtherKind = nullptr)
        : own(ofOtherKind ? ofOtherKind : new StandardVI(Named(name, context))),
          vi(*own),
          types(NewProgram(vi).types),
          code(vi.Program()->code),
          space(vi.Program()->space) {
        code = NewCProcs(1);
        code->runProcs[0] = Run;
        vi.flags = flags;
        vi.Settings().priority = 1;
        vi.Settings().execSystem = -1;
        const TDImpPtr pane = MakeEmptyFunctionTD();
        for (const Terminal& terminal : terminals) {
            MustBe(!pane.AppendEltTD(terminal.type) &&
                   !AppendFunctionPtabEntry(pane, terminal.isOutput ? uint32_t{kPtabOutput} : 0));
        }
        vi.Settings().conPaneType = pane.Canonical();

        const auto n = static_cast<uint32_t>(terminals.size()), calls = static_cast<uint32_t>(callees.size());
        const uint32_t shared = DSTM::kSecondTable;
        Add(GetVoidTDR());
        Add(MakeAlignedBlockTD(16, 8), shared);
        const uint32_t infoItem = Add(MakeAlignedBlockTD(4 * kDSCodeInfoWords, 8), shared);
        const uint32_t codeItem = Add(MakeAlignedBlockTD(sizeof(Code), 8), shared);
        const uint32_t controls = Add(MakeAlignedBlockTD((n + 1) * sizeof(FPDCOInfo), 8), shared);
        const uint32_t lists = Add(MakeAlignedBlockTD(4 * (n + 1), 4), shared);
        const uint32_t table = Add(MakeAlignedBlockTD(sizeof(ParamTable) + 16 * (n + 1), 8));
        const uint32_t callItem = Add(MakeAlignedBlockTD((calls + 1) * sizeof(SubVICall), 8));
        const uint32_t nodes = Add(MakeAlignedBlockTD((calls + 1) * sizeof(Node), 8));
        MustBe(Add(GetUInt64TDR()) == kOwnNumber);
        const TDImpPtr state = (MakeClusterTD() << GetUInt64TDR() << GetUInt64TDR() << GetUInt64TDR()).Canonical();
        std::vector<FPDCOInfo> infos(n);
        for (uint32_t i = 0; i < n; i++) {
            const TDImpPtr& type = terminals[i].type;
            FPDCOInfo& info = infos[i];
            info.index = static_cast<int16_t>(i);
            info.conNum = static_cast<int8_t>(i);
            info.bufItem = Add((MakeClusterTD() << state << type).Canonical());
            info.dataItem = Add(type);
            info.secondItem = Add((MakeClusterTD() << type << GetUInt64TDR()).Canonical());
            info.paramSlot = types.Offset(Add(GetUInt64TDR()));
        }
        MgErr err = -1;
        space = DataSpace::Create(&err, &vi, &types, code.get());
        MustBe(!err);
        DSHeader* const program = space->Header();
        *CodeOf(program) = {diagram, types.Offset(callItem), types.Offset(nodes)};
        MustBe(reinterpret_cast<uint8_t*>(CodeOf(program)) == space->Value(codeItem));
        auto* const info = reinterpret_cast<uint32_t*>(space->Value(infoItem));
        info[6] = n;
        info[8] = controls;
        info[12] = n;
        info[13] = 1;
        info[14] = table;
        info[20] = lists;
        info[34] = calls;
        info[36] = callItem;
        if (n) std::memcpy(space->Value(controls), infos.data(), n * sizeof(FPDCOInfo));
        auto* list = reinterpret_cast<uint32_t*>(space->Value(lists));
        for (const bool outputs : {true, false}) {
            for (uint32_t i = 0; i < n; i++) {
                if (terminals[i].isOutput != outputs) continue;
                info[outputs ? 23 : 28]++;
                *list++ = i;
            }
        }
        for (uint32_t i = 0; i < calls; i++)
            SubVICallsOf(program).first[i] = {callees[i] ? callees[i]->space.get() : nullptr,
                                              -1 - static_cast<int32_t>(i), 0};
    }
    LoadedVI(const LoadedVI&) = delete;
    LoadedVI& operator=(const LoadedVI&) = delete;

    // When the execution systems run. Callees first.
    void Init(std::vector<LoadedVI*> callees = {}) {
        MustBe(!InitDataSpace(space.get()));
        vi.SetExecState(kVIIsIdle);
        for (LoadedVI* const callee : callees) {
            MustBe(!vi.Settings().callees.Add(&callee->vi));
            MustBe(!callee->vi.Settings().callers.Add(&vi));
        }
    }
    DSHeader* Get() const { return space->Header(); }
    DSHeader* operator->() const { return Get(); }
    static constexpr uint32_t kOwnNumber = 4;  // a value of each instance, for its diagram

    std::unique_ptr<StandardVI> own;  // a test that hands it to the engine releases it
    StandardVI& vi;
    DSTM& types;
    CProcsPtr& code;
    std::unique_ptr<DataSpace>& space;

    // A call whose panel opens for it.
    static bool ShowsPanel(const DSHeader* program, QE* element, RunStage stage) {
        if (!(program->viOptions[1] & 1) || element != &program->entryQE) return false;
        element->stage = stage;
        element->resumeState = 2;
        return true;
    }
    static int64_t Run(DSHeader* program, QE* element, int64_t state) {
        enum { kIsCalled = 1, kComesBack = 2, kEntry = 3, kRelease = 5 };
        switch (state) {
            case kIsCalled:
                element->resumeState = element->savedState;
                element->codeOwner = element->owner;
                return (program->runCategory == 4   ? EnterPooledDS(program, element, 0)
                        : program->runCategory == 2 ? EnterReentrantDS(program, element, 0)
                                                    : EnterDS(program, element))
                           ? kEntry
                           : 0;
            case kComesBack: {
                const bool isInCall = element->stage >= kCallOptions;
                const int64_t next = NormalVIRunProc(program, element);
                return !isInCall || !next ? next : next == kGoesOn ? int64_t{kDiagram} : int64_t{kRelease};
            }
            case kEntry:
                TakeParameters(program);
                return ShowsPanel(program, element, kCallOptions) ? int64_t{kComesBack} : kDiagram;
            case kEndOfDiagram:
                if (ShowsPanel(program, element, kPanelFollowsCall)) return kComesBack;
                [[fallthrough]];
            case kRelease: {
                const int64_t next = PoolOfClone(program)        ? ReleasePooledDS(program, 0)
                                     : program->runCategory == 2 ? ReleaseReentrantDS(program, 0)
                                                                 : ReleaseDS(program);
                if (next == kNextCallRuns) return kEntry;
                return next == kCallerIsQueued ? 0 : reinterpret_cast<const QE*>(next)->resumeState;
            }
            default:
                return element->rAction ? kEndOfDiagram : CodeOf(program)->diagram(program, element, state);
        }
    }

    // A node that calls: its table, and the values on its wires, which own nothing.
    struct Node {
        static constexpr int32_t kTerminals = 4;
        ParamTable table;
        ParamTable::Entry entries[kTerminals];
        uint64_t wires[kTerminals];
    };
    static Node& NodeOf(DSHeader* program, uint32_t call) {
        return reinterpret_cast<Node*>(reinterpret_cast<uint8_t*>(program) + CodeOf(program)->nodes)[call];
    }
    static DSHeader* CalleeOf(DSHeader* program, uint32_t call) {
        const auto* const calls =
            reinterpret_cast<SubVICall*>(reinterpret_cast<uint8_t*>(program) + CodeOf(program)->calls);
        return calls[call].dataSpace->Header();
    }

private:
    struct Code {
        Diagram diagram;
        uint32_t calls, nodes;
    };
    static Code* CodeOf(DSHeader* program) { return reinterpret_cast<Code*>(program->viInvariantDataSpacePtr + 224); }
    static LinkIdentity Named(const char* text, uint64_t context) {
        QualifiedName name;
        MustBe(!name.SetFromString(text));
        return LinkIdentity::Intern(name, context, nullptr);
    }
    static VIProgram& NewProgram(VirtualInstrument& vi) {
        vi.SetProgram(new VIProgram);
        return *vi.Program();
    }
    uint32_t Add(const TDImpPtr& type, uint32_t table = 0) {
        uint32_t index = 0;
        MustBe(!(table ? types.AddSecondTD(type, 0, &index) : types.AddTD(type, 0, &index)));
        return index | table;
    }
    static void TakeParameters(DSHeader* program) {
        const QE* const caller = program->caller;
        const auto* const table = reinterpret_cast<const ParamTable*>(caller->callSite);
        for (int32_t i = 0; i < program->nDCOs; i++) {
            const FPDCOInfo& control = *GetFPDCOInfo(program, i);
            void* const given = table && i < table->count ? table->Entries()[i].data : nullptr;
            *reinterpret_cast<void**>(reinterpret_cast<uint8_t*>(program) + control.paramSlot) =
                given ? given : OwnValue(program, control);
        }
    }
};

// The value of a terminal of the running program.
template <class T>
T& Param(DSHeader* program, int32_t terminal) {
    return **reinterpret_cast<T**>(reinterpret_cast<uint8_t*>(program) + GetFPDCOInfo(program, terminal)->paramSlot);
}
// What a node of the program gives to its callee, or has got from it.
template <class T>
T& Wire(DSHeader* program, uint32_t call, int32_t terminal) {
    return *reinterpret_cast<T*>(&LoadedVI::NodeOf(program, call).wires[terminal]);
}
// The element goes on in the given state when the call has returned.
inline int64_t Call(DSHeader* program, QE* element, uint32_t call, int64_t next) {
    LoadedVI::Node& node = LoadedVI::NodeOf(program, call);
    if (node.table.tag != ParamTable::kTag) {
        node.table.tag = ParamTable::kTag;
        node.table.count = LoadedVI::Node::kTerminals;
        node.table.site.number = static_cast<int32_t>(call) + 1;
        for (int32_t i = 0; i < node.table.count; i++) node.table.Entries()[i].data = &node.wires[i];
    }
    element->callSite = &node.table.site;
    element->savedState = next;
    element->codeOwner = LoadedVI::CalleeOf(program, call);
    return 1;
}
