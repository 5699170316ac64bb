// Fills in what messages can only tell when they are sent: how a control looks then, what state a VI is in.
#include <algorithm>
#include <cstring>

#include "archives/ArchiveReading.h"
#include "data/PanelBytes.h"
#include "debugger/VIDebugger.h"
#include "execsupp/Probes.h"
#include "execsys/DataSpace.h"
#include "linker/LinkIdentity.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "protocols/DebugRequests.h"
#include "protocols/DebuggedVIs.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelCharts.h"
#include "protocols/PanelConnection.h"
#include "protocols/ServedVIs.h"
#include "server/References.h"
#include "tdcore/QXData.h"
#include "tdcore/QXDataPtr.h"
#include "vi/VI.h"
#include "windows/PostWork.h"

namespace {

// Replaces the message's content by a new, empty T and answers it to be filled in. Whatever the
// old content told must be read before this call.
template <class T>
T& Say(FPMsgInfo* message) {
    const auto content = std::make_shared<T>();
    message->content = content;
    return *content;
}

// The VI that a key stands for, and its data space. Both are null when the VI has gone.
struct KeyedVI {
    // Holds the reference as long as this object lives. vi and program are plain pointers reached
    // through it, so don't keep them longer.
    Held<VIRef> ref;
    VirtualInstrument* vi = nullptr;
    DSHeader* program = nullptr;

    explicit KeyedVI(uint32_t viKey) : ref(ResolveVIRef(viKey)) {
        // A reference that is no longer open counts as gone. A VI without a data block gives vi
        // but a null program, so test the one you are going to use.
        vi = ref && ref->IsOpen() ? ref->TargetVI() : nullptr;
        DataSpace* const its = vi ? vi->Execution().DataBlock() : nullptr;
        program = its ? its->Header() : nullptr;
    }
};

// Collects what write puts out, in swapped byte order. After an error the result is empty and err
// tells why; err is overwritten in either case.
template <class Write>
FPBytes BytesOf(Write write, MgErr* err) {
    HandleOutputBuf out(4096);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    *err = write(writer);
    // Catches failures of the writer that the function itself hasn't reported.
    if (!*err) *err = writer.Status();
    if (*err) return {};
    const auto size = static_cast<size_t>(out.Count());
    // Takes over the buffer's handle and frees it after the copy. The size was read before, while
    // the buffer still had it.
    const AutoDSHandle<> bytes(out.ReleaseHandle(true));
    if (!bytes) *err = kErrNoMemory;
    return bytes ? FPBytes(*bytes, *bytes + size) : FPBytes();
}

// Makes the packet with a control's value, and those points of its charts that the viewer hasn't got yet.
MgErr BuildDisplay(FPServerVIRecord* record, const KeyedVI& of, FPMsgInfo* message, AutoDSHandle<>* packet) {
    // Refuses before anything in the message or the record has changed.
    if (!of.program || of.vi->flags5 & vi5ShowsNoUpdates) return kErrGeneric;
    const auto control = static_cast<int32_t>(message->control);
    // Comes before the payload is built, so that the payload can include these points.
    TakeOverChartPoints(*of.vi, control);
    DisplayPayload payload;
    std::vector<uint32_t> none;
    // A reference into the record, so what BuildDisplayPayload notes there is still known at the
    // next update. Without a record the list starts empty and is thrown away.
    std::vector<uint32_t>& shown = record ? record->shownPoints[control] : none;
    if (const MgErr err = BuildDisplayPayload(of.program, control, kFPHeaderSize, true, &shown, &payload)) return err;
    packet->Reset(payload.bytes);
    auto& display = Say<FPControlDisplay>(message);
    display.control = message->control;
    display.valueSize = payload.valueSize;
    display.histories = payload.histories;
    return kErrNone;
}

uint8_t DataSpaceFlag(const DSHeader* program, uint32_t index) {
    // The position in this list is the index that the message uses, so a new order would change
    // what the other side reads. The index isn't checked; it must be below 8.
    const uint8_t flags[] = {program->callOptions,  program->suspendsCall,     program->mayRunTopLevel,
                             program->showsWrites,  program->viOptions[0],     program->viOptions[1],
                             program->viOptions[2], program->panelFollowsCalls};
    return flags[index];
}

void SayState(const KeyedVI& of, bool isDebugging, FPMsgInfo* message) {
    auto& state = Say<FPVIState>(message);
    // Ordinary viewers get neither flag, while a debugger does learn whether the VI can be
    // debugged.
    const uint64_t hidden = isDebugging ? viReserved : viReserved | viDebugCapable;
    state.execFlags = static_cast<uint32_t>(of.vi->GetInstrState() & ~hidden);
    state.runState = of.vi->GetExecState() & 15;
    if (!isDebugging) state.runsAgain = of.vi->Execution().GetFreeRun();  // debuggers always get 0
    // Index 4 is viOptions[0]. Without a data space the field keeps its initial value.
    if (of.program) state.dataSpaceFlag = DataSpaceFlag(of.program, 4);
}
// Needs a VI with a data space, which the caller has to check. Unlike SayState, it sends the flags
// without hiding the two.
void SayStateInfo(const KeyedVI& of, FPMsgInfo* message) {
    auto& info = Say<FPVIStateInfo>(message);
    info.execFlags = static_cast<uint32_t>(of.vi->GetInstrState());
    info.runState = of.vi->GetExecState() & 15;
    info.count = of.vi->Execution().ReservedCount();
    for (uint32_t i = 0; i < std::size(info.dataSpaceFlags); i++) info.dataSpaceFlags[i] = DataSpaceFlag(of.program, i);
    info.dataSpaceWord = of.program->infoWord3;
    info.name = GetVIDisplayName(of.vi);
}
MgErr SayIdentity(const KeyedVI& of, FPMsgInfo* message) {
    // Built beside the message and not with Say, because the request's control and argument must
    // be copied from the old content before it is replaced.
    const auto identity = std::make_shared<FPVIIdentity>();
    if (message->opCode == kFPServerAttachCloneSubPanelVI) {
        const auto& asked = message->As<FPVIIdentity>();
        identity->control = asked.control;
        identity->argument = asked.argument;
    }
    message->content = identity;
    if (!of.program) {
        DbgMsg(kDWarn) << "FPServerConnection::BuildPacket: Invalid DS Header";
        // Puts the error into the message and answers success, so that the viewer gets a reply
        // instead of waiting.
        message->error = kErrBadArg;
        return kErrNone;
    }
    identity->words[0] = of.vi->GetCloneNumber();
    identity->words[1] = of.vi->GetKind();
    // Without a debugger the third word keeps its initial value.
    if (const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(of.vi)) identity->words[2] = debugger->Id();
    MgErr err = kErrNone;
    const LinkIdentity& its = of.vi->Identity();
    identity->link = BytesOf([&its](QXDataWriter& writer) { return its.Flatten(writer, its); }, &err);
    return err;
}

// Tells the last value that has passed a probe, or only the size when it is an array.
MgErr SayProbeValue(const KeyedVI& of, FPMsgInfo* message) {
    // Read first, since Say drops the request.
    const uint32_t probe = message->As<FPProbeRequest>().probe;
    auto& answer = Say<FPProbeValue>(message);
    answer.probe = probe;
    // Captures nothing and gets the answer through data, as the visitor is handed a plain pointer.
    const auto say = [](const QXDataPtr& value, void* data) {
        auto& its = *static_cast<FPProbeValue*>(data);
        MgErr err = kErrNone;
        its.value = BytesOf(
            [&value](QXDataWriter& writer) {
                MgErr status = kErrNone;
                // The comma makes the write happen first, and then returns the status it has set.
                if (!value.type.IsArray()) return value.type.WriteData(writer, value.data, 1, &status), status;
                const UHandle array = value.GetHandle();
                // The number of dimensions comes first, then the size of each: an array of 3 by 4
                // gives 2, 3, 4. A null handle is an empty array and gives 2, 0, 0.
                writer.WriteUInt32(value.type.NumDims());
                for (uint32_t i = 0; i < value.type.NumDims(); i++)
                    writer.WriteUInt32(array ? reinterpret_cast<const uint32_t*>(*array)[i] : 0);
                return status;
            },
            &err);
        // Stays 0 when writing failed, which is how the code below recognizes a missing value.
        its.valueSize = static_cast<uint32_t>(its.value.size());
    };
    if (!of.program) {
        DbgMsg(kDWarn) << "FPServerConnection::BuildPacket: Invalid DS Header";
        message->error = kErrBadArg;
    } else if (VisitKeptValue(*of.program->dataSpace, static_cast<int32_t>(probe), say, &answer) && !answer.valueSize) {
        message->error = kErrBadArg;
    }
    const bool isNews = message->opCode == kFPServerAutoProbeVal;  // sent without a request: nobody waits for an answer
    // A request is answered even without a value, but news without one is reported as a failure.
    return isNews && !answer.valueSize ? MgErr{kErrBadArg} : MgErr{kErrNone};
}

// Tells the library's identity, and sends its file.
MgErr SayLibrary(const LinkIdentity& library, FPMsgInfo* message) {
    MgErr err = kErrNone;
    // The bytes are the identity, then the file's size in 32 bits, then the file. If reading the
    // file fails, BytesOf drops the identity too, so half an answer never goes out.
    Say<FPData>(message).bytes = BytesOf(
        [&library](QXDataWriter& writer) {
            if (const MgErr status = library.Flatten(writer, library)) return status;
            AutoDSHandle<> file;
            if (const MgErr status = ReadWholeFile(library.GetPath(), file.Var())) return status;
            const auto size = static_cast<size_t>(DSGetHandleSize(file.Get()));
            writer.WriteUInt32(static_cast<uint32_t>(size));
            writer.WriteBytes(*file, size);
            return MgErr{kErrNone};
        },
        &err);
    return err;
}

// Gives up a VI that couldn't be sent, so that nobody waits for the viewer to open it.
void GiveUpVI(FPServerConnection& connection, uint32_t viKey) {
    // Runs later than the failed sending, so it looks the VI up again; the record may have gone by
    // then.
    const ServedVI served = FindServedVI(connection, viKey);
    // The viewer has the VI already.
    if (!served.record || (served && FindRemoteFPObserver(*served.vi, connection))) return;
    FPServerReleaseVIRef(connection, viKey);
    FPServerFinishDbgDownload(connection, viKey, false);
}

}  // namespace

// Completes a message according to its op code. There are two ways to fail: an error returned here
// means that the packet couldn't be made, while message->error travels to the viewer as the answer
// to his request.
MgErr FPServerConnection::BuildPacket(FPMsgInfo* message, AutoDSHandle<>* packet) {
    if (!FPIsFromServers(message->opCode)) {
        DbgMsg(kDWarnInternal) << "FPServerConnection::BuildPacket: unrecognized op code";
        return kErrGeneric;
    }
    // Searches this connection's list on every call. The list owns the record, and null means that
    // the VI isn't served here.
    const auto record = [this, message]() -> FPServerVIRecord* {
        for (const auto& one : servedVIs)
            if (one->viRef == message->viKey) return one.get();
        return nullptr;
    };
    switch (message->opCode) {
        case kFPServerSaysHello:
            // Copies exactly four bytes, without a terminating zero.
            if (isDebugging) std::memcpy(Say<FPServerGreeting>(message).target, "ux64", 4);
            return kErrNone;
        case kFPServerScheduleUpdateDCODisplay:
            message->requestNumber = lastNumber;  // tells the viewer which of his own values this one follows
            return BuildDisplay(record(), KeyedVI(message->viKey), message, packet);
        case kFPServerSetVIState: {
            const KeyedVI of(message->viKey);
            if (!of.vi) return kErrBadArg;
            SayState(of, isDebugging, message);
            return kErrNone;
        }
        case kFPOpClearChartHistory: {
            const auto& chart = message->As<FPChart>();
            FPServerVIRecord* const its = record();
            if (!its || !KeyedVI(message->viKey).vi) return kErrNone;
            std::vector<uint32_t>& shown = its->shownPoints[static_cast<int32_t>(chart.control)];
            // With 0 points noted as shown, the next BuildDisplay starts this chart afresh. A
            // chart beyond the end of the list has nothing noted, so there is nothing to reset.
            if (chart.chart < shown.size()) shown[chart.chart] = 0;
            return kErrNone;
        }
        case kFPDownloadVI:
        case kFPServerSendDynamicVI:
        case kFPServerExecOpenFP:
        case kFPServerExecOpenVIRef:
        case kFPServerSendSubPanelVI: {
            if (message->opCode == kFPServerSendSubPanelVI && isDebugging) return kErrNone;
            const KeyedVI of(message->viKey);
            // Keeps the name that the viewer asked by, and takes it out of the message. It is null
            // when the content is something else.
            const auto asked = std::dynamic_pointer_cast<const FPName>(message->content);
            if (asked) message->content = nullptr;
            if (!of.vi) {
                DbgMsg(kDWarnInternal) << "FPServerConnection::BuildPacket: Couldn't resolve viRefS!";
                if (isDebugging) CloseNow(kErrGeneric);
                // The other op codes of this group need no failure answer, so they end without an
                // error.
                if (message->opCode != kFPDownloadVI) return kErrNone;
                message->opCode = kFPDownloadVIFailed;  // the viewer waits for an answer, and knows the VI by its name
                message->viKey = 0;
                message->error = kErrPanelNotOpened;
                message->content = asked;
                return kErrNone;
            }
            // Prefers the viewer's own name for the VI, by which he can match the answer to his
            // request.
            const std::string name = asked ? asked->name : GetVIDisplayName(of.vi);
            const MgErr err = FPServerBuildVIImage(*this, of.vi, name, message->viKey, packet);
            if (err) {
                // Put off until the sending is over. Held keeps the connection alive until then,
                // and the key is copied because the message may be gone.
                PostWork([self = Held(this), viKey = message->viKey] { GiveUpVI(*self, viKey); });
            } else if (FPServerVIRecord* const its = record()) {
                // Marked only once the image has been built, so a failed try doesn't count as
                // sent.
                its->flags |= kWasSent;
            }
            return err;
        }
        case kFPRetHiliteFlags:
            Say<FPData>(message).bytes = GetNodeFlags(KeyedVI(message->viKey).program);
            return kErrNone;
        case kFPServerAttach: {
            const KeyedVI of(message->viKey);
            if (of.program)
                SayStateInfo(of, message);
            else
                message->error = kErrBadArg;
            return kErrNone;
        }
        case kFPServerAutoProbeVal:
        case kFPServerRetAPData:
            return SayProbeValue(KeyedVI(message->viKey), message);
        case kFPServerDownloadQXLib: {
            // Here viKey is a key into sentLibraries and doesn't stand for a VI.
            const auto found = sentLibraries.find(message->viKey);
            if (found != sentLibraries.end()) return SayLibrary(found->second, message);
            message->error = kErrBadArg;
            return kErrNone;
        }
        case kFPServerAttachClone:
        case kFPServerAttachCloneSubPanelVI:
        case kFPServerDownloadProbeAck:
            return SayIdentity(KeyedVI(message->viKey), message);
        // The remaining op codes already carry what they need.
        default:
            return kErrNone;
    }
}

// The viewer's counterpart: only values of controls get a packet, and an event from a source is
// noted in the record. Other messages pass unchanged.
MgErr FPClientConnection::BuildPacket(FPMsgInfo* message, AutoDSHandle<>* packet) {
    if (!FPIsFromViewers(message->opCode)) {
        DbgMsg(kDWarnInternal) << "FPClientConnection::BuildPacket: unrecognized op-code.";
        return kErrGeneric;
    }
    // Skips records whose VI is null, so the code below can use vi once a record is found.
    const auto record = std::find_if(shown.begin(), shown.end(),
                                     [message](const auto& one) { return one->viKey == message->viKey && one->vi; });
    // The end of the list must be ruled out before the record is used, as an event may belong to a
    // panel that is no longer shown.
    if (message->opCode == kFPClientEventOccur && record != shown.end() && message->As<FPEvent>().source)
        (*record)->lockedBy = NextNumber();
    if (message->opCode != kFPClientUserUpdateDCODisplay) return kErrNone;
    DataSpace* const space = record == shown.end() ? nullptr : (*record)->vi->Execution().DataBlock();
    if (!space) return kErrGeneric;
    DisplayPayload payload;
    const auto control = static_cast<int32_t>(message->control);
    // No list of shown chart points is passed from this side. Returning here on an error leaves
    // sentValues as it was, so it has numbers only of values whose payload could be built.
    if (const MgErr err = BuildDisplayPayload(space->Header(), control, kFPHeaderSize, false, nullptr, &payload))
        return err;
    (*record)->sentValues[message->control] = NextNumber();
    packet->Reset(payload.bytes);
    auto& display = Say<FPControlDisplay>(message);  // both messages have the same first fields
    display.control = message->control;
    display.valueSize = payload.valueSize;
    return kErrNone;
}
