// Messages between a panel and those who see it on other machines, while they wait to be sent. Of several that tell how
// a control looks now one is enough.
#pragma once
#include "protocols/ConnWriteQueue.h"

enum PanelOpCode : uint32_t {  // those that may stand for each other
    kFPClientUserUpdateDCODisplay = 7,
    kFPClientSignalFPActivity = 13,
    kFPServerScheduleUpdateDCODisplay = 20,
    kFPServerSetVIState = 22,
    kFPRTransaction = 120,
    kFPRAsyncMethod = 123,
};

class FPMsgContent {  // what a message says besides the numbers that all have
public:
    virtual ~FPMsgContent() = default;
    virtual bool IsDuplicateOf(const FPMsgContent&) const { return false; }
};

struct FPMsgInfo {
    uint32_t opCode = 0;
    uint32_t requestNumber = 0;  // by which the peer's answer finds who asked
    uint32_t viRef = 0;          // here
    uint32_t viKey = 0;          // by which both sides know the VI
    MgErr error = kErrNone;
    uint32_t control = 0;  // its index, or the refnum that a method is for
    uint32_t createdMs = 0;
    std::shared_ptr<const FPMsgContent> content;
};

class FPConnWriteQueElm final : public ConnWriteQueElm {
public:
    using Builder = AutoDSHandle<> (*)(Connection& connection, const FPMsgInfo& message);
    FPConnWriteQueElm(FPMsgInfo message, Builder build) : m_message(std::move(message)), m_build(build) {}
    AutoDSHandle<> PrepareSendBuffer(Connection& connection) override { return m_build(connection, m_message); }
    uint32_t OpCode() const override { return m_message.opCode; }
    bool IsForVI(uint32_t viRef) const override { return m_message.viRef == viRef; }
    uint64_t CoalescingKey() const override;
    Outcome Matches(const ConnWriteQueElm& newer) const override;
    const FPMsgInfo& Message() const { return m_message; }

private:
    const FPMsgInfo m_message;
    const Builder m_build;
};
