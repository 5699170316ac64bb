// Messages between a panel and its viewers while they wait to be sent. Of several that tell how a control looks now,
// one is enough.
#pragma once
#include "protocols/ConnWriteQueue.h"
#include "protocols/PanelMessages.h"

class FPConnWriteQueElm final : public ConnWriteQueElm {
public:
    explicit FPConnWriteQueElm(FPMsgInfo message) : m_message(std::move(message)) {}
    AutoDSHandle<> PrepareSendBuffer(Connection& connection, std::vector<uint8_t>* batch) override;
    uint32_t OpCode() const override { return m_message.opCode; }
    bool IsForVI(uint32_t viRef) const override { return m_message.viRef == viRef; }
    uint64_t CoalescingKey() const override;
    Outcome Matches(const ConnWriteQueElm& newer) const override;
    const FPMsgInfo& Message() const { return m_message; }
    bool IsFlash() const;

private:
    FPMsgInfo m_message;
};
