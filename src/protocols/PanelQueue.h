// Messages between a panel and those who see it on other machines, while they wait to be sent. Of several that tell how
// a control looks now one is enough.
#pragma once
#include "protocols/ConnWriteQueue.h"
#include "protocols/PanelMessages.h"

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
