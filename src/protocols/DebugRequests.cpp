/*
 * Carries out what a debugger on another machine asks about a VI here. TakeDebugRequest finds the
 * VI, its program and its debugger once, and a switch then passes them to short helpers; answers
 * bear the number of the request. GetNodeFlags and DetachDSNodeFlags write and read the same
 * layout of bytes, whose size SizeOfNodeFlags gives to both. The remaining functions connect a
 * VIDebugger with a connection or part them, close VIs on the debugger's behalf, and announce
 * probe values.
 */
#include "protocols/DebugRequests.h"

#include <cstring>

#include "context/ContextConfig.h"
#include "context/QXContext.h"
#include "debugger/Above.h"
#include "debugger/MemoryReports.h"
#include "debugger/VIDebugger.h"
#include "execsupp/Probes.h"
#include "execsys/Above.h"
#include "execsys/DataSpace.h"
#include "execsys/Debuggee.h"
#include "execsys/PanelTransfer.h"
#include "linker/CloseOperation.h"
#include "mgcore/DebugStream.h"
#include "mgcore/Settings.h"
#include "panel/PanelUnloading.h"
#include "protocols/DebuggedVIs.h"
#include "protocols/DynamicPanels.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelService.h"
#include "protocols/RemoteChannel.h"
#include "protocols/RemoteDebugging.h"
#include "protocols/ServedVIs.h"
#include "vi/Above.h"
#include "vi/VI.h"

namespace {

constexpr size_t kRecord = 8, kMoreElements = 3;
// The bytes of a node that are exchanged. GetNodeFlags writes these places of a record and
// DetachDSNodeFlags reads the same ones, so both must use this list.
constexpr NodeByte kTold[] = {NodeByte::kProbes, NodeByte::kState, NodeByte::kFlags, NodeByte::kIsReached,
                              NodeByte::kReports};

// 10 nodes and 2 clumps need 8 * 10 + 4 * (2 + 3) = 100 bytes. Without a program or nodes the size
// is 0.
size_t SizeOfNodeFlags(const DSHeader* program) {
    const int32_t nodes = program ? program->nHiliteTableEntries : 0;
    return nodes > 0 ? kRecord * size_t(nodes) + 4 * (program->nClumps + kMoreElements) : 0;
}

// Copied rather than read through a pointer, since the offset needn't be aligned. The word keeps
// the order of its bytes; GoOn swaps them itself.
uint32_t WordAt(const FPBytes& bytes, size_t at) {  // 0 beyond the end
    uint32_t word = 0;
    if (bytes.size() >= at + sizeof word) std::memcpy(&word, bytes.data() + at, sizeof word);
    return word;
}

// Sets the state that the host wants for the VI. Only the VI itself decides whether it runs.
MgErr SetVIState(VirtualInstrument* vi, const FPPair& state) {
    // The bits that the host can't change: the upper 32 and viReserved. A state of
    // 0x00000001'00000004 and the host's 0x00000002 give 0x00000001'00000002, provided viReserved
    // has neither of the two low bits.
    constexpr uint64_t kOwn = 0xFFFFFFFF'00000000 | viReserved;
    if (!vi) return kErrBadArg;
    vi->SetInstrState((vi->GetInstrState() & kOwn) | (state.first & ~kOwn));
    return kErrNone;
}

MgErr GoOn(DSHeader* program, const FPBytes& request) {
    constexpr size_t kElement = 20;
    if (!program) return kErrGeneric;
    // The element lies in bytes 20 to 23, so 24 bytes are needed. The size is checked here because
    // WordAt would return 0 for a short request, which looks like an element.
    return request.size() < kElement + 4 ? MgErr{kErrBadArg}
                                         : Debuggee::Start(program, __builtin_bswap32(WordAt(request, kElement)));
}

MgErr SetAfterProbes(VirtualInstrument* vi, bool on) {
    if (!ProgramOf(vi)) return kErrBadArg;
    if (on) return EnableAfterProbes(*vi);
    DisableAfterProbes(*vi);
    return kErrNone;
}

}  // namespace

FPBytes GetNodeFlags(const DSHeader* program) {
    FPBytes bytes(SizeOfNodeFlags(program));
    if (bytes.empty()) return bytes;
    for (int32_t i = 0; i < program->nHiliteTableEntries; i++)
        for (const NodeByte one : kTold)
            bytes[kRecord * size_t(i) + size_t(one)] = Debuggee::GetNodeByte(program, i, one);
    // After the flags, for each element of the program: the node at which it goes on, if it waits at one.
    const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(program->vi);
    if (!debugger) return bytes;
    debugger->state.ForEachPendingNode([&](const PendingNode& node, bool, bool) {
        // Elements count from 1 and follow the records: with 10 nodes, element 1 is at byte 80 and
        // element 3 at 88.
        const size_t at = kRecord * size_t(program->nHiliteTableEntries) + 4 * (size_t{node.words.qeIndex} - 1);
        const uint32_t next = __builtin_bswap32(node.words.reportedEnd);
        // Index 0 must be left out by its own test: the offset would wrap around to 4 bytes before
        // the elements, 76 with 10 nodes, and pass the test of the size, so the last node's record
        // would be overwritten.
        if (node.words.qeIndex && at + sizeof next <= bytes.size()) std::memcpy(&bytes[at], &next, sizeof next);
    });
    return bytes;
}
MgErr DetachDSNodeFlags(VirtualInstrument& vi, const FPBytes& flags) {
    DSHeader* const program = ProgramOf(&vi);
    if (!program) return kErrBadArg;
    // Also keeps the reads below within the bytes. A program without nodes takes empty flags, and
    // nothing happens.
    if (flags.size() != SizeOfNodeFlags(program)) {
        DbgMsg(kDWarn) << "# of NodeFlag/nextNodeIndexToRun not correct!";
        return kErrGeneric;
    }
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&vi);
    // Starts at node 1: record 0 counts for the size, but nothing is taken from it. The words for
    // the elements after the records aren't read either.
    for (int32_t i = 1; i < program->nHiliteTableEntries; i++) {
        const uint8_t* const record = flags.data() + kRecord * size_t(i);
        const uint8_t wanted = record[size_t(NodeByte::kFlags)];
        // The debugger must know the flags, too: others ask it, not the program.
        if (debugger) {
            // Just the bits that differ are passed on. With 0x05 now and 0x06 wanted, 0x01 is
            // cleared, 0x02 is set, and 0x04 isn't touched.
            const uint8_t now = debugger->state.NodeFlagsOf(i);
            if (now & ~wanted) debugger->ChangeNodeFlag(i, now & ~wanted, false);
            if (wanted & ~now) debugger->ChangeNodeFlag(i, wanted & ~now, true);
        }
        for (const NodeByte one : kTold) Debuggee::SetNodeByte(program, i, one, record[size_t(one)]);
    }
    return kErrNone;
}

bool KeepsDebugInfo(const FPServerConnection& connection) {
    return !GetSetting("UnloadDebugInfoOnDetach") && CountDebuggers(connection.GetAppContext()) > 1;
}
void MirrorDebugger(FPConnection& connection, VirtualInstrument& vi, bool on) {
    if (!connection.isDebugging) return;
    const std::shared_ptr<VIDebugger> debugger = on ? GetVIDebugger(&vi) : FindVIDebugger(&vi);
    if (!debugger) return;
    if (on) {
        debugger->AddObserver(&connection.Channel());
        return;
    }
    // What follows is done when RemoveObserver returns false and the setting asks for it.
    // Otherwise the debugger keeps its flags and its waiting nodes.
    if (debugger->RemoveObserver(&connection.Channel()) || !GetSetting("UnloadDebugInfoOnDetach")) return;
    debugger->EndHiliting();
    debugger->ChangeNodeFlag(-1, 0xFF, false);  // without a debugger nobody could let the program go on
    if (!debugger->StandsStill() && !debugger->state.IsPendingQueueEmpty()) debugger->FireAllPending();
}

void CloseSentVI(VirtualInstrument& vi) {
    // A VI that is hooked to a data space as a probe must be unhooked before it is closed.
    if (GetProbedDataSpace(vi)) UnHookProbe(vi);
    MarkAndClose(vi);
}
// Closes VIs that the debugger had sent. The application's own VIs stay, and only their panels close.
void CloseForDebugger(FPServerConnection& connection, const ServedVI& served) {
    VirtualInstrument& vi = *served.vi;
    // LoadProbe sets this flag for a VI that the application didn't have before. Once the
    // reference is released, the record isn't used any more, just the VI.
    if (served.record->flags & kClosesWithViewer) {
        FPServerReleaseVIRef(connection, served.record->viRef);
        CloseSentVI(vi);
    } else if (IsPanelOpen(vi)) {
        CloseOpenPanel(vi, true);
    }
}

void SendAutoProbeValues(VirtualInstrument& vi, int32_t firstSlot, int32_t count) {
    // Slots count from 1. With firstSlot 5 and a count of 3, each viewer that debugs gets three
    // messages, for slots 5, 6 and 7.
    if (firstSlot < 1 || count < 1) return;
    for (const auto& [connection, viKey] : ViewersOf(vi)) {
        if (!connection->isDebugging) continue;
        for (int32_t i = 0; i < count; i++) {
            // Made anew for each message, since the connection gets a shared pointer and a change
            // for the next slot could alter a message that still waits.
            auto probe = std::make_shared<FPProbeRequest>();
            probe->probe = static_cast<uint32_t>(firstSlot + i);
            connection->PostMessage(kFPServerAutoProbeVal, viKey, probe);
        }
    }
}

bool TakeDebugRequest(FPServerConnection& connection, const FPMsgInfo& message) {
    const ServedVI served = FindServedVI(connection, message.viKey);
    VirtualInstrument* const vi = served.vi;
    DSHeader* const program = ProgramOf(vi);
    const std::shared_ptr<VIDebugger> debugger = program ? GetVIDebugger(vi) : nullptr;
    // Also kErrBadArg when the key fits no VI or the VI has no program, since debugger is null
    // then. Several answers below use it as their result.
    const MgErr missing = debugger ? MgErr{kErrNone} : MgErr{kErrBadArg};
    const auto answer = [&](uint32_t opCode, MgErr err) {
        connection.PostMessage(opCode, message.viKey, nullptr, message.number, err);
    };
    switch (message.opCode) {
        case kFPClientRequestDbgVIs:
            SendDbgVIs(connection, message.number);
            break;
        case kFPReqNodeHiliteFlags:
            connection.PostMessage(kFPRetHiliteFlags, message.viKey);
            break;
        case kFPRetHiliteFlags:
            answer(kFPRetHiliteFlagsAck, vi ? DetachDSNodeFlags(*vi, message.As<FPData>().bytes) : MgErr{kErrBadArg});
            break;
        case kFPClientDelQEFromHiliteList: {
            constexpr size_t kElement = 28;
            if (debugger)
                debugger->DiscardHilitePending(static_cast<int32_t>(WordAt(message.As<FPData>().bytes, kElement)));
            answer(kFPServerDelQEFromHiliteListAck, missing);
            break;
        }
        case kFPClientEmptyHiliteList:
            if (debugger) debugger->state.ClearHilitePending();
            answer(kFPServerEmptyHiliteListAck, missing);
            break;
        case kFPClientSetVIState:
            answer(kFPServerSetVIStateAck, SetVIState(vi, message.As<FPPair>()));
            break;
        case kFPClientSetDSNodeDBGFlags: {
            const auto& its = message.As<FPTriple>();
            if (debugger)
                debugger->ChangeNodeFlag(static_cast<int32_t>(its.first), static_cast<uint8_t>(its.second), its.third);
            answer(kFPServerSetDSNodeDBGFlagsAck, message.error);
            break;
        }
        case kFPClientDeQNodeFlagEnQRunQ:
            answer(kFPServerDeQNodeFlagEnQRunQAck, GoOn(program, message.As<FPData>().bytes));
            break;
        case kFPDownloadVI:
        case kFPClientDownloadProbe:
            // Sends the acknowledgement itself, with the key of the loaded VI, so there is no
            // answer here.
            FPServerReceiveProbeVI(connection, message.As<FPSentVI>().image, message.number);
            break;
        case kFPClientAfterProbes:
            answer(kFPServerAfterProbesAck, SetAfterProbes(vi, message.As<FPNumber>().value & 1));
            break;
        case kFPClientGetAPData:
            connection.PostMessage(kFPServerRetAPData, message.viKey, message.content, message.number);
            break;
        case kFPClientOpenFrontPanel:
            answer(kFPServerOpenFrontPanelAck,
                   vi ? FPServerSendAllDCOValues(connection, *vi, message.viKey) : MgErr{kErrBadArg});
            break;
        case kFPClientSetPTabCallFlags: {
            const auto& its = message.As<FPPair>();
            if (program) SetPTabCallFlags(program, its.second, its.first);
            answer(kFPServerSetPTabCallFlagsAck, missing);
            break;
        }
        case kFPClientGetCallerForStepOut: {
            int32_t node = 0;
            const VirtualInstrument* const caller = GetCallerForStepOut(program, &node);
            auto its = std::make_shared<FPCaller>();
            // Without such a caller the answer still goes out, with the FPCaller as it was made,
            // so that the debugger isn't left waiting. Without a program there is no answer.
            if (caller && caller->GetKind() != kPxCallerVI) {
                its->queueElement = static_cast<uint32_t>(node);
                its->viRef = FPServerVIRefOfVI(connection, caller);
            }
            if (program) connection.PostMessage(kFPServerGetCallerForStepOutAck, message.viKey, its, message.number);
            break;
        }
        // DLL entry points that stand still, and those that are called for the first time later on.
        case kFPClientUnpauseDLLEntryPoints: {
            const uint64_t context = connection.GetAppContext();
            ContextConfig config = *GetContextConfig(context);
            // Cleared before the waiting VIs go on. In the other order an entry point could begin
            // to wait in between, and nothing here would let it go.
            config.debugServerWaitsOnLaunch = false;
            SetContextConfig(context, std::move(config));
            ContinuePausedVIs(context);
            break;
        }
        case kFPPrintContextContents:
            if (const QXContext* const context = QXContext::Find(connection.GetAppContext()))
                WriteContextContentsFile(*context, "Debugged App Reports VIs", true, connection.Cookie());
            break;
        default:
            return false;
    }
    // True for a request that failed, too: it has been handled, and the error went into the answer
    // if it has one.
    return true;
}
