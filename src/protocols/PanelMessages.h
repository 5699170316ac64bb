// The messages between a panel and its viewers on other machines. On the wire a message is a header of 13 words, and as
// many bytes of data as the last word tells:
//
//     VI key | number | op code | request number | error | seven words, each message's own | size of the data
//
// Numbers are big-endian, except for those that only their sender understands: the peer sends them back as they came.
//
// The contents of a message, apart from the first five words, are in a struct with a name for every field. A table
// tells which struct belongs to an op code; messages without a struct have no contents.
//
//     FPMsgInfo message;
//     message.opCode = kFPServerSetControlTime;
//     message.viKey = viKey;
//     message.content = std::make_shared<FPNumber>(seconds);
//     connection.PostMessage(std::move(message));
//
//     case kFPServerSetControlTime:
//         ShowTimeLeft(message.As<FPNumber>().value);
#pragma once
#include <memory>
#include <string>
#include <typeinfo>
#include <vector>

#include "mgcore/MemoryManager.h"

enum PanelOpCode : uint32_t {
    kFPClientSaysHello,
    kFPClientBye,
    kFPClientRequestVI,
    kFPClientDownloadVIAck,
    kFPClientRunButtonClick,
    kFPClientFreeRunButtonClick,
    kFPClientResetButtonClick,
    kFPClientUserUpdateDCODisplay,
    kFPClientDoDDOAttrCallDone,
    kFPClientCodeSetAllDfltMsg,
    kFPClientRequestControllerPriv,
    kFPClientReceiveControlPrivAck,
    kFPClientReleaseServerVIRef,
    kFPClientSignalFPActivity,
    kFPClientRelinquishControllerPriv,
    kFPServerSaysHello,
    kFPServerBye,
    kFPDownloadVI,
    kFPServerDrawSetVIActive,
    kFPServerDrawSetVIIdle,
    kFPServerScheduleUpdateDCODisplay,
    kFPServerUserUpdateDCODisplayAck,
    kFPServerSetVIState,
    kFPServerDoDDOAttrCall,
    kFPDownloadVIFailed,
    kFPServerInitDisposeProtectedStripChartRec,
    kFPServerReplyControllerPriv,
    kFPServerFPDSUpdateStatus,
    kFPServerTakeBackControl,
    kFPClientCloseInstrument,
    kFPOpClearChartHistory,
    kFPReceivedMsgSeqNoAck,
    kFPOpAckOpCode,
    kFPServerDrawSetVIBad,
    kFPServerDrawSetVIReserved,
    kFPServerChangeClientStatus,
    kFPServerBringToFront,
    kFPOpCloseSubVI,
    kFPOpCloseSubVIAck,
    kFPClientExecOpenFPAck,
    kFPClientOneButtonAlertAck,
    kFPClientTwoButtonAlertAck,
    kFPServerExecOpenFP,
    kFPServerOneButtonAlert,
    kFPServerTwoButtonAlert,
    kFPServerRTMInsertMenuItem,
    kFPClientRTMHandleMenuSelection,
    kFPServerRTMLockVIMenuBar,
    kFPServerRTMDeleteMenuItem,
    kFPServerRTMSetMenuItemInfo,
    kFPClientRTMAck,
    kFPServerEventRegister,
    kFPServerEventUnregister,
    kFPServerEventDoneProcessingFilter,
    kFPServerEventUnlock,
    kFPClientEventOccur,
    kFPServerCloseInstrument,
    kFPClientSetTrackingObj,
    kFPServerSetControlTime,
    kFPServerSendSubPanelVI,
    kFPClientSubPanelVIAck,
    kFPClientUpdateRemoteTagList,
    kFPServerUpdateRemoteTagListAck,
    kFPServerSendDynamicVI,
    kFPServerCloseDynamicVI,
    kFPClientRequestDbgVIs,  // the following are for debuggers and the programs they debug
    kFPReqNodeHiliteFlags,
    kFPRetHiliteFlags,
    kFPServerMultiDebugStep,
    kFPServerAddHiliteVI,
    kFPClientDelQEFromHiliteList,
    kFPClientEmptyHiliteList,
    kFPClientSetVIState,
    kFPClientSetDSNodeDBGFlags,
    kFPServerAutoProbeVal,
    kFPClientDeQNodeFlagEnQRunQ,
    kFPServerShowBreakObj,
    kFPClientDownloadProbe,
    kFPClientAfterProbes,
    kFPClientGetAPData,
    kFPServerRetAPData,
    kFPServerFileDialogBegin,
    kFPServerFileDialogEnd,
    kFPClientOpenFrontPanel,
    kFPServerAttach,
    kFPServerVIStateInfo,
    kFPClientSetPTabCallFlags,
    kFPServerDrawSetVIPaused,
    kFPServerAttachClone,
    kFPServerDownloadQXLib,
    kFPServerOpenFrontPanel,
    kFPServerExecOpenVIRef,
    kFPServerNeedToOperateVIOnServer,
    kFPServerAttachCloneSubPanelVI,
    kFPClientGetCallerForStepOut,
    kFPRetHiliteFlagsAck,
    kFPClientMultiDebugStepAck,
    kFPClientAddHiliteVIAck,
    kFPServerDelQEFromHiliteListAck,
    kFPServerEmptyHiliteListAck,
    kFPServerSetVIStateAck,
    kFPServerSetDSNodeDBGFlagsAck,
    kFPClientAutoProbeValAck,
    kFPServerDeQNodeFlagEnQRunQAck,
    kFPClientShowBreakObjAck,
    kFPServerDownloadProbeAck,
    kFPServerAfterProbesAck,
    kFPServerOpenFrontPanelAck,
    kFPClientAttachAck,
    kFPClientVIStateInfoAck,
    kFPServerSetPTabCallFlagsAck,
    kFPClientDownloadQXLibAck,
    kFPServerDbgDownloadFinished,
    kFPClientOpenFrontPanelAck,
    kFPClientAttachCloneAck,
    kFPServerGetCallerForStepOutAck,
    kFPServerDbgSentLastVI,
    kFPServerSaysAreYouThere,
    kFPClientSaysIAmHere,
    kFPServerVBXStatusUpdate,
    kFPRTransaction,
    kFPSync,
    kFPSyncAck,
    kFPRAsyncMethod,
    kFPClientUnpauseDLLEntryPoints,
    kFPUpdateCloneMap,
    kFPPrintContextContents,
    kFPOpCodes
};
const char* FPOpCodeName(uint32_t opCode);  // "Bad FP Op Code" for unknown numbers
bool FPIsFromViewers(uint32_t opCode);      // viewers send the message; debuggers may, too
bool FPIsFromServers(uint32_t opCode);      // the machine that runs the panels sends the message
enum class FPLoad { kOfConnection, kOfVI, kUncounted, kUnknown };
FPLoad FPLoadOf(uint32_t opCode);  // tells which count the bytes of the message belong to

class FPFields;

class FPMsgContent {  // the contents of a message, besides the numbers that all messages have
public:
    virtual ~FPMsgContent() = default;
    virtual bool IsDuplicateOf(const FPMsgContent&) const { return false; }
    virtual void PassFields(FPFields& fields) = 0;  // reads or writes every field
};

struct FPMsgInfo {
    uint32_t opCode = 0;
    uint32_t requestNumber = 0;  // finds the request that the peer's answer belongs to
    uint32_t viRef = 0;          // the reference on this machine
    uint32_t viKey = 0;          // the number by which both machines know the VI
    MgErr error = kErrNone;
    uint32_t control = 0;  // a control's index, or the refnum of the object whose method is called
    uint32_t createdMs = 0;
    uint32_t number = 0;  // the number of a received message; its answer has it as request number
    std::shared_ptr<const FPMsgContent> content;

    template <class T>
    const T& As() const {  // throws when the message has another struct
        const auto* const its = dynamic_cast<const T*>(content.get());
        return its ? *its : throw std::bad_cast();
    }
};

using FPBytes = std::vector<uint8_t>;

// The fixed part of a VI's image, as the image travels to viewers. Behind it lie blocks, each with its size in front: 7
// blocks, or 10 for a debugger.
struct FPVIImageInfo {
    static constexpr size_t kSize = 592;
    uint32_t isInstance = 0, options = 0, flags = 0, windowKind = 0;
    std::string name, qualifiedName;  // at most 255 bytes each
    uint32_t version = 0, savedInfo = 0, kind = 0;
    uint32_t viKey = 0;
    uint32_t priority = 0, panelByte = 0, hasValues = 0;
    uint32_t others[5] = {};  // the words from 556 to 572
    uint32_t dataSpaceWord = 0;
    uint32_t panelSettings[3] = {};

    void Write(uint8_t* bytes) const;
    static FPVIImageInfo Read(const uint8_t* bytes);
};
struct FPBlock {
    const uint8_t* bytes;
    uint32_t size;
};
// Finds the blocks in the image, without copying them; false: they don't fit.
bool FPFindImageBlocks(const uint8_t* image, size_t size, bool isDebugging, std::vector<FPBlock>* blocks);

// Each struct serves all messages with the same fields. The comments give the numbers of their op codes.

struct FPGreeting final : FPMsgContent {  // 0
    uint32_t engineVersion = 0, engineVersionAgain = 0, protocolVersion = 0;
    std::string user;
    void PassFields(FPFields& fields) override;
};
struct FPServerGreeting final : FPMsgContent {  // 15, to debuggers
    char target[4] = {};
    uint32_t canDebugLibraries = 0;
    void PassFields(FPFields& fields) override;
};
struct FPName final : FPMsgContent {  // 2, 24 (of a VI), 46 (of a menu item); at most 255 bytes
    std::string name;
    FPName() = default;
    explicit FPName(std::string its) : name(std::move(its)) {}
    void PassFields(FPFields& fields) override;
};
struct FPNumber final : FPMsgContent {  // 9, 19, 57 (the object), 58 (seconds), 78, 126
    uint32_t value = 0;
    FPNumber() = default;
    explicit FPNumber(uint32_t its) : value(its) {}
    void PassFields(FPFields& fields) override;
};
struct FPReserved final : FPMsgContent {  // 34, 60 (the control of the subpanel)
    uint32_t value = 0;
    FPReserved() = default;
    explicit FPReserved(uint32_t its) : value(its) {}
    void PassFields(FPFields& fields) override;
};
struct FPCookie final : FPMsgContent {  // 37 to 40, 50, 113: the number of the waiting request
    uint32_t cookie = 0;
    FPCookie() = default;
    explicit FPCookie(uint32_t its) : cookie(its) {}
    void PassFields(FPFields& fields) override;
};
struct FPAlertAnswer final : FPMsgContent {  // 41
    uint32_t cookie = 0, answer = 0;
    void PassFields(FPFields& fields) override;
};
struct FPControlValue final : FPMsgContent {  // 7: the user has changed it
    uint32_t control = 0;
    FPBytes value;
    void PassFields(FPFields& fields) override;
};
struct FPControlDisplay final : FPMsgContent {  // 20; see data/PanelBytes.h
    uint32_t control = 0, valueSize = 0, histories = 0;
    FPBytes bytes;
    void PassFields(FPFields& fields) override;
};
struct FPRefPair {
    uint32_t local = 0, remote = 0, words[5] = {}, third = 0;
};
struct FPPropertyReply final : FPMsgContent {  // 8
    FPBytes reply;
    uint32_t replyWord = 0;
    std::vector<FPRefPair> refs;
    void PassFields(FPFields& fields) override;
};
struct FPPropertyCall final : FPMsgContent {  // 23
    FPBytes call;
    uint32_t wantsReply = 0, argument = 0, id[5] = {};
    bool isFlash = false;  // an object flashes, which takes the viewer a while. It isn't sent
    void PassFields(FPFields& fields) override;
};
struct FPVIState final : FPMsgContent {  // 22
    uint32_t execFlags = 0, runState = 0;
    uint8_t dataSpaceFlag = 0, runsAgain = 0;
    void PassFields(FPFields& fields) override;
};
struct FPChart final : FPMsgContent {  // 25, 30
    uint32_t control = 0, chart = 0;
    uint32_t value = 0;  // only 25 has it
    void PassFields(FPFields& fields) override;
};
struct FPPair final : FPMsgContent {  // 26 (the answer, the event flag), 35 (the status), 47 (lock, cookie), 72, 86
    uint32_t first = 0, second = 0;
    FPPair() = default;
    FPPair(uint32_t its, uint32_t other) : first(its), second(other) {}
    void PassFields(FPFields& fields) override;
};
struct FPTriple final : FPMsgContent {  // 73
    uint32_t first = 0, second = 0, third = 0;
    void PassFields(FPFields& fields) override;
};
struct FPControlStatus final : FPMsgContent {  // 27, and 119 with one status word
    uint32_t control = 0, status = 0, otherStatus = 0;
    FPBytes bytes;
    void PassFields(FPFields& fields) override;
};
struct FPAlert final : FPMsgContent {  // 43, 44
    uint32_t defaultButton = 0, layout[2] = {}, cookie = 0;
    std::string text, title, button;  // title and button have at most 255 bytes each
    void PassFields(FPFields& fields) override;
};
struct FPMenuInsertion final : FPMsgContent {  // 45
    uint32_t menu = 0, arguments[3] = {}, cookie = 0;
    FPBytes items;
    void PassFields(FPFields& fields) override;
};
struct FPMenuDeletion final : FPMsgContent {  // 48
    uint32_t menu = 0, arguments[2] = {}, cookie = 0;
    FPBytes items;
    void PassFields(FPFields& fields) override;
};
struct FPMenuItemInfo final : FPMsgContent {  // 49
    uint32_t menu = 0, cookie = 0;
    uint8_t isPresent[4] = {};
    FPBytes items;
    void PassFields(FPFields& fields) override;
};
struct FPEventRegistration final : FPMsgContent {  // 51, and 52 without source and more
    uint16_t source = 0;
    uint32_t object = 0, event = 0, value = 0, more = 0, words[2] = {};
    void PassFields(FPFields& fields) override;
};
struct FPFilteredEvent final : FPMsgContent {  // 53
    uint32_t object = 0, event = 0, result = 0, word = 0;
    FPBytes data;
    void PassFields(FPFields& fields) override;
};
struct FPEvent final : FPMsgContent {  // 55
    uint16_t source = 0;
    uint32_t object = 0, event = 0, words[2] = {};
    FPBytes data;
    void PassFields(FPFields& fields) override;
};
struct FPSentVI final : FPMsgContent {  // 17, 42, 63, 77, 91
    uint32_t cookie = 0;
    uint32_t toFront = 0;
    AutoDSHandle<> image;  // the whole image as it came; senders build the packet around it instead
    void PassFields(FPFields& fields) override;
};
struct FPSubPanelVI final : FPMsgContent {  // 59; to debuggers without an image
    uint32_t control = 0, argument = 0, viRef = 0;
    AutoDSHandle<> image;
    void PassFields(FPFields& fields) override;
};
struct FPData final : FPMsgContent {  // 61, 62, 67, 70, 75, 89, 120, 125: bytes that other sources read
    FPBytes bytes;
    void PassFields(FPFields& fields) override;
};
struct FPRemoteMethod final : FPMsgContent {  // 123
    uint32_t target = 0;
    FPBytes bytes;
    void PassFields(FPFields& fields) override;
};
struct FPProbeRequest final : FPMsgContent {  // 79
    uint32_t probe = 0;
    void PassFields(FPFields& fields) override;
};
struct FPProbeValue final : FPMsgContent {  // 74, 80
    uint32_t probe = 0;
    uint32_t valueSize = 0;
    FPBytes value;
    void PassFields(FPFields& fields) override;
};
struct FPVIStateInfo final : FPMsgContent {  // 84
    uint32_t execFlags = 0, runState = 0, count = 0;
    uint16_t dataSpaceFlags[8] = {};
    uint8_t flag = 0;
    uint32_t dataSpaceWord = 0;
    std::string name;
    FPBytes execData;
    void PassFields(FPFields& fields) override;
};
struct FPVIIdentity final : FPMsgContent {  // 88, 93 (with the subpanel's control), 105
    uint32_t control = 0, argument = 0;
    uint32_t words[3] = {};
    FPBytes link;  // empty when the VI has gone
    void PassFields(FPFields& fields) override;
};
struct FPOpenPanel final : FPMsgContent {  // 90
    uint32_t cookie = 0, toFront = 0, value = 0;
    void PassFields(FPFields& fields) override;
};
struct FPCaller final : FPMsgContent {  // 115
    uint32_t queueElement = 0, viRef = 0;
    void PassFields(FPFields& fields) override;
};

// Conversion between structs and bytes. A few messages have another form on a debugger's connection.
constexpr uint32_t kFPHeaderSize = 52;
uint32_t FPOpCodeOf(const uint8_t* header);
uint32_t FPDataSize(const uint8_t* header);
// Reads a message, and takes over its data. False: the data doesn't fit the message.
bool FPReadMessage(const uint8_t* header, AutoDSHandle<> data, bool isDebugging, FPMsgInfo* message);
void FPAppendMessage(const FPMsgInfo& message, uint32_t number, bool isDebugging, FPBytes* packets);
// Writes the header of a packet that already has its data, behind room for the header.
void FPWriteHeader(const FPMsgInfo& message, uint32_t number, bool isDebugging, uint8_t* packet, size_t size);
