/*
 * Turns messages between a viewer's machine and the one that runs the VI into bytes and back. A
 * table indexed by op code gives a message its name, senders, load and kind of content. Each
 * content has a single PassFields, which runs over an FPFields in both directions, so reading and
 * writing can't drift apart. FPReadMessage takes the common header words, makes the content by the
 * table and fills it; FPAppendMessage and FPWriteHeader go the other way, and put in the data size
 * last. Images of VIs have a layout of their own, a fixed part followed by counted blocks.
 */
#include "protocols/PanelMessages.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

namespace {

// Numbers travel with the high byte first, so the bytes 0, 0, 1, 2 give 258. memcpy is used since
// from needn't be aligned.
uint32_t Get32(const uint8_t* from) {
    uint32_t value;
    std::memcpy(&value, from, sizeof value);
    return __builtin_bswap32(value);
}
void Put32(uint32_t value, uint8_t* to) {
    value = __builtin_bswap32(value);
    std::memcpy(to, &value, sizeof value);
}
// Built by shifts, so it gives the same result in any byte order of the machine: the bytes 1, 2
// give 258.
uint16_t Get16(const uint8_t* from) {
    return static_cast<uint16_t>(from[0] << 8 | from[1]);
}
void Put16(uint16_t value, uint8_t* to) {
    to[0] = static_cast<uint8_t>(value >> 8);
    to[1] = static_cast<uint8_t>(value);
}

// The header word, at byte 48, that holds the size of the data behind the header.
constexpr uint32_t kSizeWord = 12;

}  // namespace

// Writes the fields of a struct into a message, or reads them from it. The words of the header have numbers from 0; the
// fields in the data follow each other. Reading beyond the end yields zeros, and makes IsGood false.
class FPFields {
public:
    // Public because some PassFields choose their layout by them.
    const uint32_t opCode;
    const bool isDebugging, isReading;

    // For reading. The const_cast does no harm, as m_header is written to only when isReading is
    // false. data has to outlive this object, and its size is taken once, here.
    FPFields(uint32_t itsOpCode, bool debugging, const uint8_t* header, AutoDSHandle<>* data)
        : opCode(itsOpCode),
          isDebugging(debugging),
          isReading(true),
          m_header(const_cast<uint8_t*>(header)),
          m_data(data),
          m_left(static_cast<size_t>(DSGetHandleSize(data->Get()))) {}
    // For writing: fills a header, and adds the data to the packets. packets may be null when there is no data.
    FPFields(uint32_t itsOpCode, bool debugging, uint8_t* header, FPBytes* packets)
        : opCode(itsOpCode), isDebugging(debugging), isReading(false), m_header(header), m_packets(packets) {}
    bool IsGood() const { return m_isGood; }

    // index isn't checked. PutHeader fills words 0 to 4 and word 12 is the data size, which leaves
    // words 5 to 11 to the contents.
    void Word(uint32_t index, uint32_t& value) {
        if (isReading)
            value = Get32(m_header + 4 * index);
        else
            Put32(value, m_header + 4 * index);
    }
    void OwnWord(uint32_t index, uint32_t& value) {
        HeaderBytes(4 * index, &value, sizeof value);
    }  // numbers that only their sender understands keep its byte order
    // Unlike in Word, the offset counts bytes: 20 is the first half of word 5.
    void Half(uint32_t offset, uint16_t& value) {
        if (isReading)
            value = Get16(m_header + offset);
        else
            Put16(value, m_header + offset);
    }
    void HeaderBytes(uint32_t offset, void* bytes, size_t size) {
        if (isReading)
            std::memcpy(bytes, m_header + offset, size);
        else
            std::memcpy(m_header + offset, bytes, size);
    }

    // One path serves both directions. When writing, Raw adds the swapped bytes, and value gets
    // back what it had. When reading, Raw replaces the bytes, so what value was before doesn't
    // matter; it becomes 0 if the data is too short.
    void Data32(uint32_t& value) {
        uint8_t bytes[4];
        Put32(value, bytes);
        Raw(bytes, sizeof bytes);
        value = Get32(bytes);
    }
    void OwnData32(uint32_t& value) { Raw(&value, sizeof value); }
    void Data16(uint16_t& value) {
        uint8_t bytes[2];
        Put16(value, bytes);
        Raw(bytes, sizeof bytes);
        value = Get16(bytes);
    }
    // A read that fails still sets all the bytes, so no field is left undefined.
    void Raw(void* bytes, size_t size) {
        if (!isReading) return Add(bytes, size);
        if (const uint8_t* const from = Take(size))
            std::memcpy(bytes, from, size);
        else
            std::memset(bytes, 0, size);
    }
    // Keeps the place of fields that nobody uses, so that those behind them stay where the other
    // side expects them. When reading, Skip(SIZE_MAX) asks for more than there can be; contents
    // use it to declare a message bad.
    void Skip(size_t size) {
        if (isReading)
            Take(size);
        else if (m_packets)
            m_packets->resize(m_packets->size() + size);
    }
    // A longer text is cut: of 300 characters, 255 are sent, with 255 as the length. When reading,
    // the length computed here is replaced by the one in the data.
    void Name(std::string& name) {  // a length byte, and the text
        auto size = static_cast<uint8_t>(std::min<size_t>(name.size(), 255));
        Raw(&size, 1);
        Text(name, size);
    }
    // When writing, text must have at least size characters. When reading, a size beyond the end
    // gives an empty text.
    void Text(std::string& text, size_t size) {
        if (!isReading) return Add(text.data(), size);
        const uint8_t* const from = Take(size);
        text.assign(reinterpret_cast<const char*>(from), from ? size : 0);
    }
    // If Take fails, both ends of the range are null and bytes becomes empty, so no old content
    // survives.
    void Bytes(FPBytes& bytes, size_t size) {
        if (!isReading) return Add(bytes.data(), size);
        const uint8_t* const from = Take(size);
        bytes.assign(from, from ? from + size : from);
    }
    // No length is sent: the reader takes whatever is left. It can therefore only be the last
    // field.
    void Rest(FPBytes& bytes) { Bytes(bytes, isReading ? m_left : bytes.size()); }
    // Reading takes over the whole handle instead of copying it, so an image has to be the only
    // field in the data. Setting m_left to 0 afterwards keeps later reads away from the handle
    // that was given up. The blocks are looked for only to check the sizes; an image that fails is
    // still passed on, but IsGood turns false.
    void Image(AutoDSHandle<>& image) {
        if (!isReading) {
            if (image) Add(*image, static_cast<size_t>(DSGetHandleSize(image.Get())));
            return;
        }
        if (!m_left) return;  // no image: the VI has gone
        std::vector<FPBlock> blocks;
        m_isGood &= FPFindImageBlocks(**m_data, m_left, isDebugging, &blocks);
        image = std::move(*m_data);
        m_left = 0;
    }
    // Stays 0 when writing, so callers have to look at isReading first.
    size_t Left() const { return m_left; }

private:
    // One failure spoils all that follows: with 6 bytes left, asking for 8 fails, and asking for 2
    // after that fails too. Otherwise later fields would be read from the wrong place. A size of 0
    // also gives null, but leaves the message good. The pointer leads into the handle, so callers
    // copy from it at once.
    const uint8_t* Take(size_t size) {
        if (size > m_left) {
            m_isGood = false;
            m_left = 0;
        }
        if (!m_isGood || !size) return nullptr;
        const uint8_t* const from = **m_data + m_done;
        m_done += size;
        m_left -= size;
        return from;
    }
    // Without packets the data is dropped; FPWriteHeader relies on this to fill in the header
    // alone.
    void Add(const void* bytes, size_t size) {
        const auto* const from = static_cast<const uint8_t*>(bytes);
        if (m_packets) m_packets->insert(m_packets->end(), from, from + size);
    }

    uint8_t* const m_header;
    AutoDSHandle<>* const m_data = nullptr;
    FPBytes* const m_packets = nullptr;
    size_t m_done = 0, m_left = 0;
    bool m_isGood = true;
};

namespace {

// The values are bits: kBoth is 3, kClient and kServer together, so testing one bit also finds it.
// kNobody is 0 and fails both tests.
enum Builder : uint8_t { kNobody, kClient, kServer, kBoth };
// What is known about one op code. make is null for a message whose common header words say
// everything.
struct Row {
    const char* name;
    Builder builder;
    FPLoad load;
    std::shared_ptr<FPMsgContent> (*make)();
};
// Gives the makers of all contents the same type, so that a plain function pointer fits into a
// row.
template <class T>
std::shared_ptr<FPMsgContent> Make() {
    return std::make_shared<T>();
}
// The op code's name is only turned into text, so the compiler doesn't compare it with the row's
// position.
#define ROW(name, builder, load, make) \
    { #name, builder, FPLoad::load, make }
// The index is the op code, so the rows must stand in the order of the op codes. A new op code
// needs its row at the same place; otherwise all later ones get the name, direction and content of
// their neighbours.
constexpr Row kRows[] = {
    ROW(kFPClientSaysHello, kClient, kOfConnection, Make<FPGreeting>),
    ROW(kFPClientBye, kClient, kOfConnection, nullptr),
    ROW(kFPClientRequestVI, kClient, kOfConnection, Make<FPName>),
    ROW(kFPClientDownloadVIAck, kClient, kOfConnection, nullptr),
    ROW(kFPClientRunButtonClick, kClient, kOfVI, nullptr),
    ROW(kFPClientFreeRunButtonClick, kClient, kOfVI, nullptr),
    ROW(kFPClientResetButtonClick, kClient, kOfVI, nullptr),
    ROW(kFPClientUserUpdateDCODisplay, kClient, kOfVI, Make<FPControlValue>),
    ROW(kFPClientDoDDOAttrCallDone, kClient, kOfVI, Make<FPPropertyReply>),
    ROW(kFPClientCodeSetAllDfltMsg, kClient, kOfVI, Make<FPNumber>),
    ROW(kFPClientRequestControllerPriv, kClient, kOfVI, nullptr),
    ROW(kFPClientReceiveControlPrivAck, kClient, kOfVI, nullptr),
    ROW(kFPClientReleaseServerVIRef, kClient, kOfConnection, nullptr),
    ROW(kFPClientSignalFPActivity, kClient, kOfVI, nullptr),
    ROW(kFPClientRelinquishControllerPriv, kClient, kOfVI, nullptr),
    ROW(kFPServerSaysHello, kServer, kOfConnection, Make<FPServerGreeting>),
    ROW(kFPServerBye, kServer, kOfConnection, nullptr),
    ROW(kFPDownloadVI, kServer, kOfConnection, Make<FPSentVI>),
    ROW(kFPServerDrawSetVIActive, kServer, kOfVI, nullptr),
    ROW(kFPServerDrawSetVIIdle, kServer, kOfVI, Make<FPNumber>),
    ROW(kFPServerScheduleUpdateDCODisplay, kServer, kOfVI, Make<FPControlDisplay>),
    ROW(kFPServerUserUpdateDCODisplayAck, kNobody, kOfVI, nullptr),
    ROW(kFPServerSetVIState, kServer, kOfVI, Make<FPVIState>),
    ROW(kFPServerDoDDOAttrCall, kServer, kOfVI, Make<FPPropertyCall>),
    ROW(kFPDownloadVIFailed, kServer, kOfConnection, Make<FPName>),
    ROW(kFPServerInitDisposeProtectedStripChartRec, kServer, kOfVI, Make<FPChart>),
    ROW(kFPServerReplyControllerPriv, kServer, kOfVI, Make<FPPair>),
    ROW(kFPServerFPDSUpdateStatus, kServer, kOfVI, Make<FPControlStatus>),
    ROW(kFPServerTakeBackControl, kServer, kOfVI, nullptr),
    ROW(kFPClientCloseInstrument, kClient, kOfConnection, nullptr),
    ROW(kFPOpClearChartHistory, kBoth, kOfVI, Make<FPChart>),
    ROW(kFPReceivedMsgSeqNoAck, kBoth, kOfConnection, nullptr),
    ROW(kFPOpAckOpCode, kNobody, kUnknown, nullptr),
    ROW(kFPServerDrawSetVIBad, kServer, kOfVI, nullptr),
    ROW(kFPServerDrawSetVIReserved, kServer, kOfVI, Make<FPReserved>),
    ROW(kFPServerChangeClientStatus, kServer, kOfVI, Make<FPPair>),
    ROW(kFPServerBringToFront, kServer, kUnknown, nullptr),
    ROW(kFPOpCloseSubVI, kServer, kOfVI, Make<FPCookie>),
    ROW(kFPOpCloseSubVIAck, kClient, kOfVI, Make<FPCookie>),
    ROW(kFPClientExecOpenFPAck, kClient, kOfVI, Make<FPCookie>),
    ROW(kFPClientOneButtonAlertAck, kClient, kOfConnection, Make<FPCookie>),
    ROW(kFPClientTwoButtonAlertAck, kClient, kOfConnection, Make<FPAlertAnswer>),
    ROW(kFPServerExecOpenFP, kServer, kOfConnection, Make<FPSentVI>),
    ROW(kFPServerOneButtonAlert, kServer, kOfConnection, Make<FPAlert>),
    ROW(kFPServerTwoButtonAlert, kServer, kOfConnection, Make<FPAlert>),
    ROW(kFPServerRTMInsertMenuItem, kServer, kOfVI, Make<FPMenuInsertion>),
    ROW(kFPClientRTMHandleMenuSelection, kClient, kOfVI, Make<FPName>),
    ROW(kFPServerRTMLockVIMenuBar, kServer, kOfVI, Make<FPPair>),
    ROW(kFPServerRTMDeleteMenuItem, kServer, kOfVI, Make<FPMenuDeletion>),
    ROW(kFPServerRTMSetMenuItemInfo, kServer, kOfVI, Make<FPMenuItemInfo>),
    ROW(kFPClientRTMAck, kClient, kOfVI, Make<FPCookie>),
    ROW(kFPServerEventRegister, kServer, kOfVI, Make<FPEventRegistration>),
    ROW(kFPServerEventUnregister, kServer, kOfVI, Make<FPEventRegistration>),
    ROW(kFPServerEventDoneProcessingFilter, kServer, kOfVI, Make<FPFilteredEvent>),
    ROW(kFPServerEventUnlock, kServer, kOfVI, nullptr),
    ROW(kFPClientEventOccur, kClient, kOfVI, Make<FPEvent>),
    ROW(kFPServerCloseInstrument, kServer, kOfConnection, nullptr),
    ROW(kFPClientSetTrackingObj, kClient, kOfVI, Make<FPNumber>),
    ROW(kFPServerSetControlTime, kServer, kOfVI, Make<FPNumber>),
    ROW(kFPServerSendSubPanelVI, kServer, kOfConnection, Make<FPSubPanelVI>),
    ROW(kFPClientSubPanelVIAck, kBoth, kOfConnection, Make<FPReserved>),
    ROW(kFPClientUpdateRemoteTagList, kClient, kOfConnection, Make<FPData>),
    ROW(kFPServerUpdateRemoteTagListAck, kServer, kOfConnection, Make<FPData>),
    ROW(kFPServerSendDynamicVI, kServer, kOfConnection, Make<FPSentVI>),
    ROW(kFPServerCloseDynamicVI, kServer, kOfVI, nullptr),
    ROW(kFPClientRequestDbgVIs, kNobody, kOfConnection, nullptr),
    ROW(kFPReqNodeHiliteFlags, kServer, kOfVI, nullptr),
    ROW(kFPRetHiliteFlags, kServer, kOfVI, Make<FPData>),
    ROW(kFPServerMultiDebugStep, kNobody, kOfVI, nullptr),
    ROW(kFPServerAddHiliteVI, kNobody, kOfVI, nullptr),
    ROW(kFPClientDelQEFromHiliteList, kNobody, kOfVI, Make<FPData>),
    ROW(kFPClientEmptyHiliteList, kNobody, kOfVI, nullptr),
    ROW(kFPClientSetVIState, kNobody, kOfVI, Make<FPPair>),
    ROW(kFPClientSetDSNodeDBGFlags, kNobody, kOfVI, Make<FPTriple>),
    ROW(kFPServerAutoProbeVal, kServer, kOfVI, Make<FPProbeValue>),
    ROW(kFPClientDeQNodeFlagEnQRunQ, kNobody, kOfVI, Make<FPData>),
    ROW(kFPServerShowBreakObj, kNobody, kOfVI, nullptr),
    ROW(kFPClientDownloadProbe, kNobody, kOfConnection, Make<FPSentVI>),
    ROW(kFPClientAfterProbes, kNobody, kOfVI, Make<FPNumber>),
    ROW(kFPClientGetAPData, kNobody, kOfVI, Make<FPProbeRequest>),
    ROW(kFPServerRetAPData, kServer, kOfVI, Make<FPProbeValue>),
    ROW(kFPServerFileDialogBegin, kServer, kOfConnection, nullptr),
    ROW(kFPServerFileDialogEnd, kServer, kOfConnection, nullptr),
    ROW(kFPClientOpenFrontPanel, kNobody, kOfVI, nullptr),
    ROW(kFPServerAttach, kServer, kOfVI, Make<FPVIStateInfo>),
    ROW(kFPServerVIStateInfo, kNobody, kOfVI, nullptr),
    ROW(kFPClientSetPTabCallFlags, kNobody, kOfVI, Make<FPPair>),
    ROW(kFPServerDrawSetVIPaused, kServer, kOfVI, nullptr),
    ROW(kFPServerAttachClone, kServer, kOfVI, Make<FPVIIdentity>),
    ROW(kFPServerDownloadQXLib, kServer, kUnknown, Make<FPData>),
    ROW(kFPServerOpenFrontPanel, kServer, kUnknown, Make<FPOpenPanel>),
    ROW(kFPServerExecOpenVIRef, kServer, kUnknown, Make<FPSentVI>),
    ROW(kFPServerNeedToOperateVIOnServer, kServer, kUnknown, nullptr),
    ROW(kFPServerAttachCloneSubPanelVI, kServer, kUnknown, Make<FPVIIdentity>),
    ROW(kFPClientGetCallerForStepOut, kNobody, kOfVI, nullptr),
    ROW(kFPRetHiliteFlagsAck, kServer, kOfVI, nullptr),
    ROW(kFPClientMultiDebugStepAck, kNobody, kOfVI, nullptr),
    ROW(kFPClientAddHiliteVIAck, kNobody, kOfVI, nullptr),
    ROW(kFPServerDelQEFromHiliteListAck, kServer, kOfVI, nullptr),
    ROW(kFPServerEmptyHiliteListAck, kServer, kOfVI, nullptr),
    ROW(kFPServerSetVIStateAck, kServer, kOfVI, nullptr),
    ROW(kFPServerSetDSNodeDBGFlagsAck, kServer, kOfVI, nullptr),
    ROW(kFPClientAutoProbeValAck, kNobody, kOfVI, nullptr),
    ROW(kFPServerDeQNodeFlagEnQRunQAck, kServer, kOfVI, nullptr),
    ROW(kFPClientShowBreakObjAck, kNobody, kOfVI, nullptr),
    ROW(kFPServerDownloadProbeAck, kServer, kOfConnection, Make<FPVIIdentity>),
    ROW(kFPServerAfterProbesAck, kServer, kOfVI, nullptr),
    ROW(kFPServerOpenFrontPanelAck, kServer, kOfVI, nullptr),
    ROW(kFPClientAttachAck, kNobody, kOfVI, nullptr),
    ROW(kFPClientVIStateInfoAck, kNobody, kOfVI, nullptr),
    ROW(kFPServerSetPTabCallFlagsAck, kServer, kOfVI, nullptr),
    ROW(kFPClientDownloadQXLibAck, kNobody, kUnknown, nullptr),
    ROW(kFPServerDbgDownloadFinished, kServer, kUnknown, nullptr),
    ROW(kFPClientOpenFrontPanelAck, kClient, kUnknown, Make<FPCookie>),
    ROW(kFPClientAttachCloneAck, kNobody, kUnknown, nullptr),
    ROW(kFPServerGetCallerForStepOutAck, kServer, kOfVI, Make<FPCaller>),
    ROW(kFPServerDbgSentLastVI, kServer, kUnknown, nullptr),
    ROW(kFPServerSaysAreYouThere, kServer, kUncounted, nullptr),
    ROW(kFPClientSaysIAmHere, kClient, kUncounted, nullptr),
    ROW(kFPServerVBXStatusUpdate, kServer, kUnknown, Make<FPControlStatus>),
    ROW(kFPRTransaction, kBoth, kOfVI, Make<FPData>),
    ROW(kFPSync, kBoth, kOfConnection, nullptr),
    ROW(kFPSyncAck, kBoth, kOfConnection, nullptr),
    ROW(kFPRAsyncMethod, kBoth, kUnknown, Make<FPRemoteMethod>),
    ROW(kFPClientUnpauseDLLEntryPoints, kNobody, kOfConnection, nullptr),
    ROW(kFPUpdateCloneMap, kServer, kUnknown, Make<FPData>),
    ROW(kFPPrintContextContents, kNobody, kUnknown, Make<FPNumber>),
};
#undef ROW
// Catches a missing or extra row, but not two that are swapped.
static_assert(std::size(kRows) == kFPOpCodes);

}  // namespace

// Op codes come from the other machine, so the functions that look into the table check the range
// first.
const char* FPOpCodeName(uint32_t opCode) {
    return opCode < kFPOpCodes ? kRows[opCode].name : "Bad FP Op Code";
}
// For a row with kBoth this and FPIsFromServers are both true; for kNobody both are false.
bool FPIsFromViewers(uint32_t opCode) {
    return opCode < kFPOpCodes && kRows[opCode].builder & kClient;
}
bool FPIsFromServers(uint32_t opCode) {
    return opCode < kFPOpCodes && kRows[opCode].builder & kServer;
}
FPLoad FPLoadOf(uint32_t opCode) {
    return opCode < kFPOpCodes ? kRows[opCode].load : FPLoad::kUnknown;
}

// The fields of each message.

void FPGreeting::PassFields(FPFields& fields) {
    fields.Word(5, engineVersion);
    fields.Word(6, engineVersionAgain);
    fields.Word(7, protocolVersion);
    fields.Name(user);
}
void FPServerGreeting::PassFields(FPFields& fields) {
    // Byte 32 is the start of word 8, so target has to end before byte 36, where word 9 begins.
    fields.HeaderBytes(32, target, sizeof target);
    fields.OwnWord(9, canDebugLibraries);
}
void FPName::PassFields(FPFields& fields) {
    // A message without data is good too and leaves the name empty. Without this test, reading the
    // length byte would make it bad. When writing, an empty name still sends its length byte, 0.
    if (!fields.isReading || fields.Left()) fields.Name(name);
}
void FPNumber::PassFields(FPFields& fields) {
    fields.Word(5, value);
}
void FPReserved::PassFields(FPFields& fields) {
    // Word 5 isn't used here; PutHeader has set it to 0.
    fields.Word(6, value);
}
void FPCookie::PassFields(FPFields& fields) {
    fields.OwnWord(5, cookie);
}
void FPAlertAnswer::PassFields(FPFields& fields) {
    fields.OwnWord(5, cookie);
    fields.Word(6, answer);
}

constexpr size_t kHistorySize = 12;  // the size of a history's description

void FPControlValue::PassFields(FPFields& fields) {
    auto size = static_cast<uint32_t>(value.size());
    // A writer thus always announces no histories, while a reader steps over 12 bytes for each one
    // announced, to find the value behind them.
    uint32_t histories = 0;
    fields.Word(5, control);
    fields.Word(6, size);
    fields.Word(7, histories);
    fields.Skip(kHistorySize * histories);  // no sender has ever used them
    fields.Bytes(value, size);
}
void FPControlDisplay::PassFields(FPFields& fields) {
    fields.Word(5, control);
    fields.Word(6, valueSize);
    fields.Word(7, histories);
    // The announced sizes must fit into the data. Two histories and a value of 8 bytes need 2 * 12
    // + 8 = 32 bytes; with 30 left the message becomes bad and bytes stays empty. More data than
    // needed is accepted.
    if (fields.isReading && kHistorySize * histories + valueSize > fields.Left()) fields.Skip(SIZE_MAX);
    fields.Rest(bytes);
}

void FPPropertyReply::PassFields(FPFields& fields) {
    constexpr size_t kPairSize = 40;
    auto size = static_cast<uint32_t>(reply.size());
    auto count = static_cast<uint32_t>(refs.size());
    fields.Word(5, size);
    fields.Word(6, replyWord);
    fields.Bytes(reply, size);
    fields.Data32(count);
    // Limits the list by what the data can hold before memory is taken for it: a count of 1000
    // with 80 bytes left makes room for 2 pairs.
    if (fields.isReading) refs.resize(std::min<size_t>(count, fields.Left() / kPairSize));
    for (FPRefPair& one : refs) {
        fields.Data32(one.local);
        fields.Data32(one.remote);
        for (uint32_t& word : one.words) fields.Data32(word);
        fields.Data32(one.third);
        // The words above take 32 of the 40 bytes of a pair. If a field is added to them, this
        // number has to grow with it, or the next pair is read from the wrong place.
        fields.Skip(kPairSize - 32);
    }
    // Fewer pairs than announced make the message bad. When writing, count is the size of refs, so
    // this doesn't happen.
    if (refs.size() < count) fields.Skip(SIZE_MAX);
}
// The size in word 5 covers the call only. The words of id come behind it, and then 4 unused
// bytes, which a reader requires as well.
void FPPropertyCall::PassFields(FPFields& fields) {
    auto size = static_cast<uint32_t>(call.size());
    fields.Word(5, size);
    fields.Word(6, wantsReply);
    fields.Word(7, argument);
    fields.Bytes(call, size);
    for (uint32_t& word : id) fields.Data32(word);
    fields.Skip(4);
}

void FPVIState::PassFields(FPFields& fields) {
    fields.Word(5, execFlags);
    fields.Word(6, runState);
    // Two flags of one byte each share word 7, so they are copied as bytes and not swapped.
    fields.HeaderBytes(28, &dataSpaceFlag, 1);
    fields.HeaderBytes(29, &runsAgain, 1);
}
void FPChart::PassFields(FPFields& fields) {
    fields.Word(5, control);
    fields.Word(6, chart);
    // The other op code with this content, kFPOpClearChartHistory, has no value: word 7 stays 0
    // there.
    if (fields.opCode == kFPServerInitDisposeProtectedStripChartRec) fields.Word(7, value);
}
void FPPair::PassFields(FPFields& fields) {
    fields.Word(5, first);
    fields.Word(6, second);
}
void FPTriple::PassFields(FPFields& fields) {
    fields.Word(5, first);
    fields.Word(6, second);
    fields.Word(7, third);
}
void FPControlStatus::PassFields(FPFields& fields) {
    auto size = static_cast<uint32_t>(bytes.size());
    fields.Word(5, control);
    fields.Word(6, status);
    const bool hasBoth = fields.opCode == kFPServerFPDSUpdateStatus;
    if (hasBoth) fields.Word(7, otherStatus);
    // The size moves up when there is no second status: word 8 for kFPServerFPDSUpdateStatus, word
    // 7 for kFPServerVBXStatusUpdate.
    fields.Word(hasBoth ? 8 : 7, size);
    fields.Bytes(bytes, size);
}

void FPAlert::PassFields(FPFields& fields) {
    const bool hasButton = fields.opCode == kFPServerTwoButtonAlert;
    auto size = static_cast<uint32_t>(text.size());
    // The two kinds of alert differ in the byte order of this word, so reading depends on the op
    // code.
    if (hasButton)
        fields.Data32(defaultButton);
    else
        fields.OwnData32(defaultButton);
    fields.Data32(layout[0]);
    fields.Data32(layout[1]);
    fields.OwnData32(cookie);
    // The text has a length of 32 bits and may be longer than 255 bytes; the title and the button
    // are cut there by Name.
    fields.Data32(size);
    fields.Text(text, size);
    fields.Name(title);
    if (hasButton) fields.Name(button);
}

void FPMenuInsertion::PassFields(FPFields& fields) {
    fields.OwnWord(5, menu);
    for (uint32_t i = 0; i < 3; i++) fields.Word(6 + i, arguments[i]);
    fields.OwnWord(9, cookie);
    fields.Rest(items);
}
// The cookie follows directly on the arguments, so its word differs among the menu messages: 8
// here, 9 for an insertion with its three arguments, 7 for the information on an item.
void FPMenuDeletion::PassFields(FPFields& fields) {
    fields.OwnWord(5, menu);
    fields.Word(6, arguments[0]);
    fields.Word(7, arguments[1]);
    fields.OwnWord(8, cookie);
    fields.Rest(items);
}
void FPMenuItemInfo::PassFields(FPFields& fields) {
    fields.OwnWord(5, menu);
    // Byte 24 is word 6. The flags have to fit into its 4 bytes, since the cookie follows in word
    // 7.
    fields.HeaderBytes(24, isPresent, sizeof isPresent);
    fields.OwnWord(7, cookie);
    fields.Rest(items);
}

void FPEventRegistration::PassFields(FPFields& fields) {
    // Only a registration has these two. source takes the first half of word 5; when registration
    // ends, words 5 and 11 stay 0.
    if (fields.opCode == kFPServerEventRegister) {
        fields.Half(20, source);
        fields.Word(11, more);
    }
    fields.Word(6, object);
    fields.Word(7, event);
    fields.Word(8, value);
    fields.Data32(words[0]);
    fields.Data32(words[1]);
}
void FPFilteredEvent::PassFields(FPFields& fields) {
    auto size = static_cast<uint32_t>(data.size());
    fields.Word(6, object);
    fields.Word(7, event);
    // This size keeps its sender's byte order, while FPEvent swaps the one in its word 9. The two
    // sides have to agree: a size of 8 written by a little-endian machine would be read as
    // 134217728 by Word.
    fields.OwnWord(9, size);
    fields.Word(10, result);
    fields.Data32(word);
    fields.Bytes(data, size);
}
void FPEvent::PassFields(FPFields& fields) {
    auto size = static_cast<uint32_t>(data.size());
    fields.Half(20, source);
    fields.Word(6, object);
    fields.Word(7, event);
    fields.Word(9, size);
    fields.Data32(words[0]);
    fields.Data32(words[1]);
    fields.Bytes(data, size);
}

void FPSentVI::PassFields(FPFields& fields) {
    fields.OwnWord(5, cookie);
    // toFront is swapped for this op code only; the other messages with this content carry it in
    // the sender's byte order.
    if (fields.opCode == kFPServerExecOpenFP)
        fields.Word(6, toFront);
    else
        fields.OwnWord(6, toFront);
    fields.Image(image);
}
void FPSubPanelVI::PassFields(FPFields& fields) {
    fields.Word(5, control);
    fields.Word(6, argument);
    fields.Word(7, viRef);
    // When debugging, the three header words are all that is sent, and image stays empty.
    if (!fields.isDebugging) fields.Image(image);
}
void FPData::PassFields(FPFields& fields) {
    fields.Rest(bytes);
}
void FPRemoteMethod::PassFields(FPFields& fields) {
    fields.Data32(target);
    fields.Rest(bytes);
}

void FPProbeRequest::PassFields(FPFields& fields) {
    fields.Word(5, probe);
}
void FPProbeValue::PassFields(FPFields& fields) {
    fields.Word(5, probe);
    // The byte order of the size depends on the op code here too: swapped for
    // kFPServerAutoProbeVal, the sender's own for kFPServerRetAPData.
    if (fields.opCode == kFPServerAutoProbeVal)
        fields.Word(6, valueSize);
    else
        fields.OwnWord(6, valueSize);
    fields.Rest(value);
}

void FPVIStateInfo::PassFields(FPFields& fields) {
    constexpr size_t kNameRoom = 256, kReserved = 16;
    // Holds the place of a field: 0 is written, and what is read is ignored.
    uint16_t noFlag = 0;
    fields.Data32(execFlags);
    fields.Data32(runState);
    fields.Data32(count);
    fields.Data16(noFlag);
    for (uint16_t& one : dataSpaceFlags) fields.Data16(one);
    fields.Raw(&flag, 1);
    fields.Skip(1);
    fields.Data32(dataSpaceWord);
    fields.Name(name);
    // The name has a room of 256 bytes, with 16 unused ones behind it. A name of 5 characters
    // takes 1 + 5 bytes, and 256 - 1 - 5 + 16 = 266 are skipped, 272 together; any other length
    // gives the same sum. It works for reading too, because Name has set the name by then.
    fields.Skip(kNameRoom - 1 - std::min<size_t>(name.size(), 255) + kReserved);
    fields.Rest(execData);
}
void FPVIIdentity::PassFields(FPFields& fields) {
    // Only this op code has the two header words; for the others they stay 0.
    if (fields.opCode == kFPServerAttachCloneSubPanelVI) {
        fields.Word(5, control);
        fields.Word(6, argument);
    }
    // Without a link nothing goes into the data, not even the words. A reader takes empty data as
    // that case, and not as an error.
    if (fields.isReading ? !fields.Left() : link.empty()) return;
    for (uint32_t& word : words) fields.Data32(word);
    fields.Rest(link);
}
void FPOpenPanel::PassFields(FPFields& fields) {
    fields.OwnWord(5, cookie);
    fields.Word(6, toFront);
    fields.OwnWord(7, value);
}
// Words 5 and 7 aren't used and stay 0.
void FPCaller::PassFields(FPFields& fields) {
    fields.Word(6, queueElement);
    fields.Word(8, viRef);
}

// Images of VIs.

//     0     four words
//     16    the name, 256 bytes
//     272   the qualified name, 256 bytes
//     528   version, saved information, kind
//     540   the VI key, as its sender has it
//     544   8 words, of which the first three are named
//     576   a word of the data space
//     580   three settings of the panel
void FPVIImageInfo::Write(uint8_t* bytes) const {
    // Clears the rest of the room behind the names, so that nothing left in the memory gets sent.
    std::memset(bytes, 0, kSize);
    // A length byte and up to 255 characters fill the 256 bytes of a name at most, so it never
    // runs into the next field.
    const auto putName = [bytes](const std::string& its, size_t at) {
        const size_t size = std::min<size_t>(its.size(), 255);
        bytes[at] = static_cast<uint8_t>(size);
        std::memcpy(bytes + at + 1, its.data(), size);
    };
    const uint32_t first[] = {isInstance, options, flags, windowKind};
    for (size_t i = 0; i < 4; i++) Put32(first[i], bytes + 4 * i);
    putName(name, 16);
    putName(qualifiedName, 272);
    const uint32_t kinds[] = {version, savedInfo, kind};
    for (size_t i = 0; i < 3; i++) Put32(kinds[i], bytes + 528 + 4 * i);
    // Copied without swapping, as Read does, so that the key comes back to its sender unchanged.
    std::memcpy(bytes + 540, &viKey, sizeof viKey);
    // The order here is the layout: eight words from 544 reach to 576, the word of the data space
    // to 580, and the three settings to 592. bytes needs room for all of them.
    const uint32_t last[] = {priority,  panelByte, hasValues,     others[0],        others[1],        others[2],
                             others[3], others[4], dataSpaceWord, panelSettings[0], panelSettings[1], panelSettings[2]};
    for (size_t i = 0; i < std::size(last); i++) Put32(last[i], bytes + 544 + 4 * i);
}
// bytes must have kSize bytes; FPFindImageBlocks checks this for an image. The arrays of pointers
// mirror those in Write, so a change to one needs the same change to the other.
FPVIImageInfo FPVIImageInfo::Read(const uint8_t* bytes) {
    FPVIImageInfo its;
    const auto name = [bytes](size_t at) {
        // A length byte can't exceed 255, so the text stays within the room of its name.
        return std::string(reinterpret_cast<const char*>(bytes) + at + 1, bytes[at]);
    };
    uint32_t* const first[] = {&its.isInstance, &its.options, &its.flags, &its.windowKind};
    for (size_t i = 0; i < 4; i++) *first[i] = Get32(bytes + 4 * i);
    its.name = name(16);
    its.qualifiedName = name(272);
    uint32_t* const kinds[] = {&its.version, &its.savedInfo, &its.kind};
    for (size_t i = 0; i < 3; i++) *kinds[i] = Get32(bytes + 528 + 4 * i);
    std::memcpy(&its.viKey, bytes + 540, sizeof its.viKey);
    uint32_t* const last[] = {&its.priority,      &its.panelByte,        &its.hasValues,        &its.others[0],
                              &its.others[1],     &its.others[2],        &its.others[3],        &its.others[4],
                              &its.dataSpaceWord, &its.panelSettings[0], &its.panelSettings[1], &its.panelSettings[2]};
    for (size_t i = 0; i < std::size(last); i++) *last[i] = Get32(bytes + 544 + 4 * i);
    return its;
}

// Behind the fixed part stand 7 blocks, or 10 when debugging, each a count of 4 bytes and as many
// bytes of content. The blocks found point into image and are valid only as long as it is. After a
// failure, blocks holds those found so far. Bytes behind the last block are ignored.
bool FPFindImageBlocks(const uint8_t* image, size_t size, bool isDebugging, std::vector<FPBlock>* blocks) {
    blocks->clear();
    if (size < FPVIImageInfo::kSize) return false;
    size_t at = FPVIImageInfo::kSize;
    for (uint32_t i = 0; i < (isDebugging ? 10u : 7u); i++) {
        // at never exceeds size, so the subtraction can't wrap around.
        if (size - at < 4) return false;
        const uint32_t count = Get32(image + at);
        at += 4;
        // Compared with what is left, and not by adding count to at, so a huge count can't
        // overflow. A count of 0 is fine and gives an empty block.
        if (count > size - at) return false;
        blocks->push_back({image + at, count});
        at += count;
    }
    return true;
}

// Whole messages.

uint32_t FPOpCodeOf(const uint8_t* header) {
    return Get32(header + 8);
}
// Needs the header only, so the size is known before the data is there.
uint32_t FPDataSize(const uint8_t* header) {
    return Get32(header + 4 * kSizeWord);
}

// Takes data over, since an image in it becomes part of the content. The result is false when the
// data is too short or contradicts its sizes; message is filled in even then, with zeros or empty
// fields for what was missing.
bool FPReadMessage(const uint8_t* header, AutoDSHandle<> data, bool isDebugging, FPMsgInfo* message) {
    *message = {};
    message->viKey = Get32(header);
    message->number = Get32(header + 4);
    message->opCode = Get32(header + 8);
    message->requestNumber = Get32(header + 12);
    message->error = static_cast<MgErr>(Get32(header + 16));
    // An unknown op code, or one without content, isn't an error: content stays null and the data
    // is dropped. Whoever uses the message has to be ready for that.
    if (message->opCode >= kFPOpCodes || !kRows[message->opCode].make) return true;
    const std::shared_ptr<FPMsgContent> content = kRows[message->opCode].make();
    FPFields fields(message->opCode, isDebugging, header, &data);
    content->PassFields(fields);
    message->content = content;
    return fields.IsGood();
}

// Leaves word 12 at 0, since the data size is known only after the content was passed.
static void PutHeader(const FPMsgInfo& message, uint32_t number, uint8_t* header) {
    std::memset(header, 0, kFPHeaderSize);
    const uint32_t first[] = {message.viKey, number, message.opCode, message.requestNumber, uint32_t(message.error)};
    for (size_t i = 0; i < std::size(first); i++) Put32(first[i], header + 4 * i);
}
static void PassContent(const FPMsgInfo& message, FPFields fields) {
    // PassFields only reads when it writes a message.
    if (message.content) const_cast<FPMsgContent&>(*message.content).PassFields(fields);
}

void FPAppendMessage(const FPMsgInfo& message, uint32_t number, bool isDebugging, FPBytes* packets) {
    const size_t begin = packets->size();
    // The header is built apart from packets, since adding data may move their memory and a
    // pointer into them would become invalid. Its first copy only keeps the place in front of the
    // data; the finished one replaces it at the end.
    uint8_t header[kFPHeaderSize];
    PutHeader(message, number, header);
    packets->insert(packets->end(), header, header + kFPHeaderSize);
    PassContent(message, {message.opCode, isDebugging, header, packets});
    // Counts what was added since begin, without the header, so messages already in packets don't
    // matter.
    Put32(static_cast<uint32_t>(packets->size() - begin - kFPHeaderSize), header + 4 * kSizeWord);
    std::memcpy(packets->data() + begin, header, kFPHeaderSize);
}
// Fills in the header at the start of packet and doesn't touch the data behind it. size is that of
// the whole packet and must be at least kFPHeaderSize, or the difference below would wrap around.
void FPWriteHeader(const FPMsgInfo& message, uint32_t number, bool isDebugging, uint8_t* packet, size_t size) {
    PutHeader(message, number, packet);
    PassContent(message, {message.opCode, isDebugging, packet, static_cast<FPBytes*>(nullptr)});
    Put32(static_cast<uint32_t>(size - kFPHeaderSize), packet + 4 * kSizeWord);
}
