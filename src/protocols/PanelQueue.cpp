#include "protocols/PanelQueue.h"

bool FPConnWriteQueElm::IsFlash() const {
    const auto* const call = dynamic_cast<const FPPropertyCall*>(m_message.content.get());
    return call && call->isFlash;
}

// Messages have the same key when they agree in op code, VI and control, as far as those count.
uint64_t FPConnWriteQueElm::CoalescingKey() const {
    const uint64_t vi = uint64_t{m_message.viKey} << 32;
    const uint64_t key = vi ^ uint64_t { m_message.opCode } << 24 ^ m_message.control;
    switch (m_message.opCode) {
        case kFPClientUserUpdateDCODisplay:
        case kFPServerScheduleUpdateDCODisplay:
            return key;
        case kFPClientSignalFPActivity:
        case kFPServerSetVIState:
        case kFPServerBringToFront:
            return vi ^ uint64_t { m_message.opCode } << 24;
        case kFPServerDoDDOAttrCall:
            return IsFlash() ? vi ^ uint64_t { m_message.opCode } << 24 : 0;
        case kFPRTransaction:
        case kFPReceivedMsgSeqNoAck:
            return uint64_t{m_message.opCode} << 24;
        case kFPRAsyncMethod:
            return uint64_t{m_message.opCode} << 24 ^ m_message.control;
        default:
            return 0;
    }
}

ConnWriteQueElm::Outcome FPConnWriteQueElm::Matches(const ConnWriteQueElm& newer) const {
    const auto& its = static_cast<const FPConnWriteQueElm&>(newer);
    const FPMsgInfo& other = its.m_message;
    if (m_message.opCode != other.opCode) return kBothGo;
    switch (m_message.opCode) {
        case kFPClientUserUpdateDCODisplay:  // the value is taken when the message is sent
        case kFPServerScheduleUpdateDCODisplay:
            return m_message.viKey == other.viKey && m_message.control == other.control ? kNewerIsRedundant : kBothGo;
        case kFPClientSignalFPActivity:
        case kFPServerSetVIState:
        case kFPServerBringToFront:
            return m_message.viKey == other.viKey ? kOlderIsRedundant : kBothGo;
        case kFPServerDoDDOAttrCall:  // a loop that points at something must not keep the viewer from seeing all else
            return m_message.viKey == other.viKey && IsFlash() && its.IsFlash() ? kOlderIsRedundant : kBothGo;
        case kFPReceivedMsgSeqNoAck:  // the newer acknowledgement also covers all messages before it
            return kOlderIsRedundant;
        default:
            break;
    }
    const bool same = m_message.control == other.control && m_message.content && other.content &&
                      other.content->IsDuplicateOf(*m_message.content);
    return same ? kNewerIsRedundant : kBothGo;
}
