/*
 * Turns a message into one line for the debug stream and, separately, adds its size to the
 * counters of a connection or of one observer. Both ways begin by finding the VI on this machine
 * that the message's key stands for, which is done differently at the two ends of a connection. A
 * message whose VI isn't found is still logged, with less about it, but a load that belongs to a
 * VI then goes uncounted. Transactions and remote methods are also unpacked, and their contents
 * dumped.
 */
#include "protocols/ConnectionLog.h"

#include <sys/time.h>

#include <cstdio>
#include <ctime>

#include "mgcore/BinData.h"
#include "mgcore/DataBuffers.h"
#include "mgcore/DebugStream.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "remote/RTransaction.h"
#include "server/References.h"

// The VI of this machine that a message is about; null for most messages.
static VirtualInstrument* VIOfMessage(const FPConnection& connection, const FPMsgInfo& message) {
    if (!connection.IsServingEnd()) {  // the message has the number of a VI on the other machine
        for (const auto& one : static_cast<const FPClientConnection&>(connection).shown)
            if (one->vi && one->viKey == message.viKey) return one->vi;
        return nullptr;
    }
    // Key 0 stands for no VI and isn't looked up.
    const Held<VIRef> ref = message.viKey ? ResolveVIRef(message.viKey) : Held<VIRef>();
    return ref ? ref->TargetVI() : nullptr;
}

// The microseconds are padded to six digits: 42 of them at 9:05:07 give " (09:05:07.000042);"
// after the text.
std::string FPLogLabel(const char* text) {
    timeval now;
    gettimeofday(&now, nullptr);
    std::tm local = {};
    localtime_r(&now.tv_sec, &local);
    char time[40];
    std::snprintf(time, sizeof time, " (%02d:%02d:%02d.%06ld);", local.tm_hour, local.tm_min, local.tm_sec,
                  static_cast<long>(now.tv_usec));
    return text + std::string(time);
}

// Writes each method of a transaction to the log.
static void LogMethods(FPConnection& connection, const char* label, const FPMsgInfo& message) {
    const uint64_t domain = connection.GetAppContext();
    // The cast gives null for a message without content as well as for other content. Bytes that
    // don't unflatten into a transaction are left out of the log.
    if (const auto* const data = dynamic_cast<const FPData*>(message.content.get());
        data && message.opCode == kFPRTransaction) {
        if (const auto its = RTransaction::UnFlatten(domain, data->bytes.data(), data->bytes.size())) its->Dump(label);
    }
    if (const auto* const data = dynamic_cast<const FPRemoteMethod*>(message.content.get())) {
        MemInputBuf in(data->bytes.data(), data->bytes.size());
        BinDataReader reader(&in, GetSwappingEndianizer());
        char prefix[64];
        std::snprintf(prefix, sizeof prefix, "%sTargetRef=0x%x ", label, data->target);
        if (const auto its = ReadRMethod(reader)) its->Dump(prefix);
    }
}

void FPMessageLog(FPConnection& connection, const char* label, const FPMsgInfo& message, size_t size) {
    const VirtualInstrument* const vi = VIOfMessage(connection, message);
    // Holds just numbers and fixed text. The VI's description is joined as a string instead, since
    // its length isn't known and snprintf would cut it.
    char text[160];
    const auto format = [&text](const char* how, auto... values) {
        std::snprintf(text, sizeof text, how, values...);
        return std::string(text);
    };
    std::string line = FPLogLabel(label) + " seqNo:" + std::to_string(message.number) + " '" +
                       FPOpCodeName(message.opCode) + "' sz=" + std::to_string(size);
    // Two kinds of content carry both states: FPVIState, and the FPPair of kFPClientSetVIState,
    // with the instrument state first and the execution state second.
    const auto* const state = dynamic_cast<const FPVIState*>(message.content.get());
    const auto* const asked =
        message.opCode == kFPClientSetVIState ? dynamic_cast<const FPPair*>(message.content.get()) : nullptr;
    if (!vi && message.opCode == kFPReceivedMsgSeqNoAck)
        line += "; reqMsgNo:" + std::to_string(message.requestNumber);
    else if (!vi)
        line += " error: " + std::to_string(message.error);
    else if (state || asked)
        line += " " + DbgStringVI(vi) +
                format(" instrState: 0x%08x execState: 0x%08x err: %d", state ? state->execFlags : asked->first,
                       state ? state->runState : asked->second, message.error);
    else
        line += " " + DbgStringVI(vi) + " err: " + std::to_string(message.error);
    DbgMsg(kDPrintf) << line.c_str();
    if (message.opCode == kFPRTransaction || message.opCode == kFPRAsyncMethod) LogMethods(connection, label, message);
}

void LogNetTraffic(FPConnection& connection, const FPMsgInfo& message, size_t size, bool received) {
    NetLoad* load = nullptr;
    if (const FPLoad of = FPLoadOf(message.opCode); of == FPLoad::kOfConnection) {
        load = &connection.load;
    } else if (of == FPLoad::kOfVI) {
        const VirtualInstrument* const vi = VIOfMessage(connection, message);
        RemoteFPObserver* const observer = vi ? FindRemoteFPObserver(*vi, connection) : nullptr;
        if (observer) load = &observer->load;
    }
    // The load stays null, and nothing is counted, when the message's code belongs to neither
    // kind, its VI isn't found, or the VI has no observer for this connection.
    if (load) (received ? load->received : load->sent).Add(static_cast<uint32_t>(size));
}
