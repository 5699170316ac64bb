// Handles the news of a connection while its node sleeps.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "kelvast/DiagramVelkas.h"
#include "mgcore/DebugStream.h"
#include "qxrt/Errors.h"
#include "tdcore/QxVariant.h"
#include "windows/PostWork.h"

static HResult ErrorOfFailure(HResult error) {
    return error ? error : MakeKelvastHResult(kErrConnectionClosed);
}

HResult DiagramVelkas::OnDataUpdated(void*, IFlexData* value) {
    const CallbackScope scope(*this);
    VelkasLock lock;
    if (!IsLive() || !(m_access & kKelvastMayRead)) return kHResultOK;
    uint32_t status = 0;
    GetStatus(&status, nullptr, nullptr);
    if (status == kKelvastNotConnected || status == kKelvastFailed) return kHResultOK;
    m_hasValue = true;
    m_buffer->Enqueue(value);
    if (m_waiting != kForValue || !m_block) return kHResultOK;
    DeliverValue(m_block);
    Complete(lock, false, kErrNone);
    return kHResultOK;
}

HResult DiagramVelkas::OnStatusUpdated(void*, uint32_t status, HResult error, IZDStr* message) {
    const CallbackScope scope(*this);
    const int32_t length = message ? message->GetLength() : 0;
    const std::string text(length > 0 ? message->GetData() : "", static_cast<size_t>(std::max(length, 0)));
    VelkasLock lock;
    if (IsLive()) StatusChanged(lock, status, error, text);
    return kHResultOK;
}

void DiagramVelkas::StatusChanged(VelkasLock& lock, uint32_t status, HResult error, const std::string& message) {
    if (status == kKelvastNotConnected && error < 0) m_hasGivenUp = true;
    if (m_waiting == kForNothing) {
        if (status == kKelvastFailed) m_pendingError = ErrorOfFailure(error);
        return;
    }
    if (!m_block) return;
    const HResult told = status == kKelvastFailed ? ErrorOfFailure(error) : error;
    const bool isOver = status == kKelvastNotConnected || status == kKelvastFailed;
    switch (m_waiting) {
        case kForNothing:
            break;
        case kForConnection:
            StatusWhileConnecting(lock, status, told);
            break;
        case kForValue:
            if (status == kKelvastReconnecting) {
                m_waiting = kForConnection;
                ForgetValues();
            } else if (isOver || status == kKelvastIdle) {
                DeliverValue(m_block);
                Complete(lock, true, KelvastHResultToMgErr(told));
            }
            break;
        case kForEnd:
            if (isOver) CloseAndWake(lock, false, KelvastHResultToMgErr(error));
            break;
        case kForWriteAck:
        case kForWriteBegin:
        case kForWriteEnd:
            StatusWhileWriting(lock, status, told, message);
            break;
    }
}

void DiagramVelkas::StatusWhileConnecting(VelkasLock& lock, uint32_t status, HResult error) {
    const bool hasFailed =
        (status == kKelvastNotConnected && error < 0) || status == kKelvastIdle || status == kKelvastFailed;
    if (hasFailed) return Complete(lock, false, KelvastHResultToMgErr(error));
    if (status != kKelvastConnected) return;
    if (error) m_pendingError = kHResultOK;
    if (m_activity == kReading) {
        if (DeliverValue(m_block))
            Complete(lock, false, kErrNone);
        else
            m_waiting = kForValue;
    } else if (m_activity == kWriting) {  // the library is waiting for this callback: the write ends later
        m_waiting = kForNothing;
        m_block = EndSleep();
        if (const MgErr err = PostWork([refnum = m_refnum] { GoOnWriting(refnum); })) Complete(lock, false, err);
    } else {
        Complete(lock, false, kErrNone);
    }
}

// Finds the number in "Write ack: 12", "Write begin: 12" or "Write end: 12".
static bool FindNumber(const std::string& message, const char* before, uint32_t* number) {
    const size_t at = message.find(before);
    if (at == std::string::npos) return false;
    *number = static_cast<uint32_t>(std::strtoul(message.c_str() + at + std::strlen(before), nullptr, 10));
    return true;
}

void DiagramVelkas::StatusWhileWriting(VelkasLock& lock, uint32_t status, HResult error, const std::string& message) {
    if (status == kKelvastFailed || (status == kKelvastNotConnected && error < 0))
        return EndWrite(lock, KelvastHResultToMgErr(error));
    if (status != kKelvastConnected) return;
    uint32_t number;
    if (m_waiting == kForWriteAck) {
        if (!FindNumber(message, "Write ack: ", &number)) return;
        m_writeNumber = number;
        m_waiting = kForWriteBegin;
        if (m_noBlocking) EndWrite(lock, kErrNone);
        return;
    }
    const bool isBegin = m_waiting == kForWriteBegin;
    if (!FindNumber(message, isBegin ? "Write begin: " : "Write end: ", &number) || number != m_writeNumber) return;
    if (!isBegin || !m_block->timeoutMs)
        EndWrite(lock, KelvastHResultToMgErr(error));
    else if (m_isSent && m_writeTimedOut)
        Complete(lock, true, KelvastHResultToMgErr(error));
    else
        m_waiting = kForWriteEnd;
}
// A node whose call of the library hasn't returned continues after that.
void DiagramVelkas::EndWrite(VelkasLock& lock, MgErr err) {
    if (m_isSent) return Complete(lock, false, err);
    m_block->result = err;
    m_block = nullptr;
    m_waiting = kForNothing;
}

void DiagramVelkas::TimeOut(VelkasLock& lock) {
    switch (m_waiting) {
        case kForConnection:
            return Complete(lock, true, kErrNetTimeout);
        case kForValue:
            DeliverValue(m_block);
            return Complete(lock, true, kErrNone);
        case kForEnd:
            return CloseAndWake(lock, true, kErrNone);
        case kForWriteBegin: {
            const int32_t timeoutMs = m_block->timeoutMs;
            if (!timeoutMs) return Complete(lock, false, kErrNone);
            const int32_t moreMs = MostWriteMs() - timeoutMs;
            if (std::exchange(m_writeTimedOut, true) || moreMs <= 0) return Complete(lock, true, kErrNone);
            KelvastNodeBlock* const block = EndSleep();  // a write that hasn't begun gets the rest of the usual time
            block->result = Sleep(moreMs, block);
            if (block->result == kErrInProgress) return;
            m_block = block;
            return Complete(lock, true, kErrNone);
        }
        default:
            return Complete(lock, true, kErrNone);
    }
}

// The connection has ended, or takes too long. It is closed on the UI thread, and then the node continues.
void DiagramVelkas::CloseAndWake(VelkasLock& lock, bool timedOut, MgErr err) {
    KelvastNodeBlock* const block = EndSleep();
    m_waiting = kForNothing;
    block->result = err;
    const auto close = [refnum = m_refnum, block, timedOut] {
        CloseRefnum(refnum);
        VelkasLock later;
        later.Wake(block, timedOut);
    };
    if (PostWork(close)) lock.Wake(block, timedOut);
}
