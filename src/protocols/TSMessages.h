// The messages by which machines work with each other's applications. A client greets, then sends requests; the server
// answers each with one reply. All numbers are big-endian:
//
//     err:i32  msg:u32  uID:u32  len:u32  |  len bytes
//
// uID ties a reply to its request. Both sides speak the version of the older one.
#pragma once
#include <string>

#include "mgcore/MgTypes.h"

enum TSMessage : uint32_t {
    kTSClientSaysHeaveno = 0,
    kTSAppAttrVectorSend = 1,
    kTSVIAttrVectorSend = 2,
    kTSGetVIRefSend = 3,
    kTSCallSend = 4,
    kTSAppDoMethodSend = 5,
    kTSVIDoMethodSend = 6,
    kTSReleaseRef = 7,
    kTSClientBye = 8,
    kTSResetDownSend = 9,
    kTSServerSaysHeaveno = 10,
    kTSAppAttrVectorReturn = 11,
    kTSVIAttrVectorReturn = 12,
    kTSGetVIRefReturn = 13,
    kTSCallReturn = 14,
    kTSAppDoMethodReturn = 15,
    kTSVIDoMethodReturn = 16,
    kTSServerBye = 17,
    kTSErrorStopSend = 18,
    kTSResetDownReturn = 19,
    kTSGetObjRefSend = 20,
    kTSGetObjRefReturn = 21,
    kTSObjAttrVectorSend = 22,
    kTSObjAttrVectorReturn = 23,
    kTSObjDoMethodSend = 24,
    kTSObjDoMethodReturn = 25,
    kTSCreateNewVISend = 26,
    kTSCreateNewVIReturn = 27,
    kTSCreateNewVIObjSend = 28,
    kTSCreateNewVIObjReturn = 29,
    kTSTypeCastObjSend = 30,
    kTSTypeCastObjReturn = 31,
    kTSPingSend = 32,
    kTSPingReturn = 33,
    kTSReleaseObjRef = 34,
    kTSUnrecognizedMsgReturn = 35,
    kTSObjAttrVectorSendForPlugInObject = 36,
    kTSObjAttrVectorReturnForPlugInObject = 37,
    kTSObjDoMethodSendForPlugInObject = 38,
    kTSObjDoMethodReturnForPlugInObject = 39,
    kTSProjAttrVectorSend = 40,
    kTSProjAttrVectorReturn = 41,
    kTSProjMethSend = 42,
    kTSProjMethReturn = 43,
    kTSTypeCastProjRefSend = 44,
    kTSTypeCastProjRefReturn = 45,
    kTSReleaseProjRef = 46,
    kTSQXTargetAttrVectorSend = 47,
    kTSQXTargetAttrVectorReturn = 48,
    kTSQXTargetMethSend = 49,
    kTSQXTargetMethReturn = 50,
    kTSTypeCastQXTargetRefSend = 51,
    kTSTypeCastQXTargetRefReturn = 52,
    kTSReleaseQXTargetRef = 53,
    kTSSecCredentialsSend = 54,
    kTSSecCredentialsReturn = 55,
    kTSVITypeCastObjSend = 56,
    kTSVITypeCastObjReturn = 57,
    kTSObjDoExternalMethodSend = 58,
    kTSObjDoExternalMethodReturn = 59,
    kTSReleaseQXAppRef = 60,
    kTSMessages,
    kTSNone = 0xFFFFFFFF
};
const char* TSMessageName(uint32_t message);  // "unknown" for unknown numbers
uint32_t TSReplyOf(uint32_t message);         // kTSNone when the message has no reply
bool TSIsFromClient(uint32_t message);

struct TSHeader {
    static constexpr uint32_t kSize = 16;
    MgErr err = kErrNone;
    uint32_t message = 0, uID = 0, size = 0;

    static TSHeader Read(const uint8_t* bytes);
    void Write(uint8_t* bytes) const;
};

// Versions in the format of tdcore/QXData.h. Peers know classes, or options, from these versions on.
constexpr uint32_t kTSOwnVersion = 0x22308000, kTSWithClasses = 0x08008000, kTSWithOptions = 0x06002000;
uint32_t ConvertProtocolVersionToQXVersionIfNeeded(uint32_t version);  // old clients send small numbers as version
// The newest version that both sides speak; 0 for none.
uint32_t NegotiateTSVersion(uint32_t uID, uint32_t offered);
bool TSHasLongErrorTexts(uint32_t peerVersion);
