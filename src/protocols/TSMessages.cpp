/*
 * Describes each message in one table, converts headers to and from their 16 bytes, and settles
 * which version two peers speak. The lookups by message number accept any value, so they can be
 * used on numbers straight from a header. Versions come in two styles, small numbers from old
 * clients and packed ones, and negotiation doesn't convert between them: that is a separate step.
 */
#include "protocols/TSMessages.h"

#include <algorithm>
#include <iterator>

#include "mgcore/DebugStream.h"
#include "mgcore/Endianizer.h"
#include "tdcore/QXData.h"

namespace {

struct Row {
    const char* name;
    int8_t reply;  // the server's reply to the message; -1: none
    bool isFromClient;
};
// The message name is given without quotes and turned into the text that TSMessageName returns.
#define CLIENT(name, reply) \
    { #name, reply, true }
#define SERVER(name) \
    { #name, -1, false }
// Row n describes message n, so new rows must stand in the order of TSMessage. The assertion below
// catches a missing row, but not two rows that changed places.
constexpr Row kRows[] = {
    CLIENT(kTSClientSaysHeaveno, 10),
    CLIENT(kTSAppAttrVectorSend, 11),
    CLIENT(kTSVIAttrVectorSend, 12),
    CLIENT(kTSGetVIRefSend, 13),
    CLIENT(kTSCallSend, 14),
    CLIENT(kTSAppDoMethodSend, 15),
    CLIENT(kTSVIDoMethodSend, 16),
    CLIENT(kTSReleaseRef, -1),
    CLIENT(kTSClientBye, 17),
    CLIENT(kTSResetDownSend, 19),
    SERVER(kTSServerSaysHeaveno),
    SERVER(kTSAppAttrVectorReturn),
    SERVER(kTSVIAttrVectorReturn),
    SERVER(kTSGetVIRefReturn),
    SERVER(kTSCallReturn),
    SERVER(kTSAppDoMethodReturn),
    SERVER(kTSVIDoMethodReturn),
    SERVER(kTSServerBye),
    SERVER(kTSErrorStopSend),
    SERVER(kTSResetDownReturn),
    CLIENT(kTSGetObjRefSend, 21),
    SERVER(kTSGetObjRefReturn),
    CLIENT(kTSObjAttrVectorSend, 23),
    SERVER(kTSObjAttrVectorReturn),
    CLIENT(kTSObjDoMethodSend, 25),
    SERVER(kTSObjDoMethodReturn),
    CLIENT(kTSCreateNewVISend, 27),
    SERVER(kTSCreateNewVIReturn),
    CLIENT(kTSCreateNewVIObjSend, 29),
    SERVER(kTSCreateNewVIObjReturn),
    CLIENT(kTSTypeCastObjSend, 31),
    SERVER(kTSTypeCastObjReturn),
    CLIENT(kTSPingSend, 33),
    SERVER(kTSPingReturn),
    CLIENT(kTSReleaseObjRef, -1),
    SERVER(kTSUnrecognizedMsgReturn),
    CLIENT(kTSObjAttrVectorSendForPlugInObject, 37),
    SERVER(kTSObjAttrVectorReturnForPlugInObject),
    CLIENT(kTSObjDoMethodSendForPlugInObject, 39),
    SERVER(kTSObjDoMethodReturnForPlugInObject),
    CLIENT(kTSProjAttrVectorSend, 41),
    SERVER(kTSProjAttrVectorReturn),
    CLIENT(kTSProjMethSend, 43),
    SERVER(kTSProjMethReturn),
    CLIENT(kTSTypeCastProjRefSend, 45),
    SERVER(kTSTypeCastProjRefReturn),
    CLIENT(kTSReleaseProjRef, -1),
    CLIENT(kTSQXTargetAttrVectorSend, 48),
    SERVER(kTSQXTargetAttrVectorReturn),
    CLIENT(kTSQXTargetMethSend, 50),
    SERVER(kTSQXTargetMethReturn),
    CLIENT(kTSTypeCastQXTargetRefSend, 52),
    SERVER(kTSTypeCastQXTargetRefReturn),
    CLIENT(kTSReleaseQXTargetRef, -1),
    CLIENT(kTSSecCredentialsSend, 55),
    SERVER(kTSSecCredentialsReturn),
    CLIENT(kTSVITypeCastObjSend, 57),
    SERVER(kTSVITypeCastObjReturn),
    CLIENT(kTSObjDoExternalMethodSend, 59),
    SERVER(kTSObjDoExternalMethodReturn),
    CLIENT(kTSReleaseQXAppRef, -1),
};
#undef CLIENT
#undef SERVER
static_assert(std::size(kRows) == kTSMessages);

}  // namespace

const char* TSMessageName(uint32_t message) {
    return message < kTSMessages ? kRows[message].name : "unknown";
}
uint32_t TSReplyOf(uint32_t message) {
    // The cast extends the sign: -1 becomes 0xFFFFFFFF, which is kTSNone. Replies are kept in 8
    // signed bits, so message numbers above 127 wouldn't fit.
    return message < kTSMessages ? static_cast<uint32_t>(kRows[message].reply) : uint32_t{kTSNone};
}
bool TSIsFromClient(uint32_t message) {
    return message < kTSMessages && kRows[message].isFromClient;
}

TSHeader TSHeader::Read(const uint8_t* bytes) {
    // The caller must provide at least kSize bytes. Nothing is checked here: the message number
    // and the size are passed on as they came.
    const Endianizer& order = *GetSwappingEndianizer();
    return {static_cast<MgErr>(order.Get32(bytes)), order.Get32(bytes + 4), order.Get32(bytes + 8),
            order.Get32(bytes + 12)};
}
void TSHeader::Write(uint8_t* bytes) const {
    // Writes exactly kSize bytes. The offsets must match those in Read.
    const Endianizer& order = *GetSwappingEndianizer();
    order.Copy32Out(&err, bytes);
    order.Copy32Out(&message, bytes + 4);
    order.Copy32Out(&uID, bytes + 8);
    order.Copy32Out(&size, bytes + 12);
}

uint32_t ConvertProtocolVersionToQXVersionIfNeeded(uint32_t version) {
    // Packed versions above this one are passed through unchanged. What is neither above it nor in
    // the list gives 0: 12 does, for example, and so does 0x08008000, although 7 is converted to
    // that very value.
    constexpr uint32_t kLastNumber = 0x08504006;
    switch (version) {
        case 5:
            return 0x05002000;
        case 6:
            return 0x06002000;
        case 7:
        case 8:
        case 9:
        case 10:
            // Four old numbers share one version, so the original number can't be recovered from
            // the result.
            return 0x08008000;
        case 11:
            return 0x08202000;
        default:
            break;
    }
    if (version > kLastNumber) return version;
    DbgMsg(kDWarnInternal) << "ConvertProtocolVersionToQXVersionIfNeeded : Unexpected version = " << version;
    return 0;
}
uint32_t NegotiateTSVersion(uint32_t uID, uint32_t offered) {
    // The uID is used as a lower limit here: when it is above our own version, there is no common
    // one. Otherwise the smaller version wins: an offer of 0x23000000 gives 0x22308000, and an
    // offer of 8 stays 8, still to be converted.
    constexpr uint32_t kOldest = 5;
    return offered < kOldest || uID > kTSOwnVersion ? 0 : std::min(offered, kTSOwnVersion);
}
bool TSHasLongErrorTexts(uint32_t peerVersion) {
    // PutErrorText and ReadErrorText both ask this function, so the two sides of a connection
    // choose the same form for a text.
    constexpr uint32_t kSince = 0x12002171;
    return !VersionShouldMutateToCurrent(peerVersion, kSince);
}
