// Sends transactions to machines that mirror objects of this one: what happens to an object here happens to its mirror
// there. They go over the connection between a panel and its viewers, a program and its debugger, or a real-time target
// and its host. Objects and their observers belong to the UI thread.
#pragma once
#include "remote/RemoteObj.h"

class FPConnection;
struct FPMsgInfo;

class RDRChannel final : public RChannel {
public:
    explicit RDRChannel(FPConnection& connection) : m_connection(connection) {}
    MgErr SendTransaction(const RTransaction& transaction) override;
    MgErr SendMethod(uint32_t serverRef, const RMethod& method) override;
    void Write(FPMsgInfo* message);  // fills in the contents of a message that this channel has posted
    MgErr Receive(const FPMsgInfo& message);

private:
    FPConnection& m_connection;
};

// True when a waiting message says the same as a newer one, so that one of them is enough.
bool IsDuplicateAsyncMethod(const RMethod& waiting, const RMethod& newer);
bool IsDuplicateTransaction(const RTransaction& waiting, const RTransaction& newer);
