// What happens to objects that another machine mirrors, on its way there: transactions, over the connection between a
// panel and those who see it, a program and its debugger, or a real-time target and its host. Objects and their
// observers belong to the UI thread.
#pragma once
#include "remote/RemoteObj.h"

class FPConnection;
struct FPMsgInfo;

class RDRChannel final : public RChannel {
public:
    explicit RDRChannel(FPConnection& connection) : m_connection(connection) {}
    MgErr SendTransaction(const RTransaction& transaction) override;
    MgErr SendMethod(uint32_t serverRef, const RMethod& method) override;
    void Write(FPMsgInfo* message);  // what it has posted gets the contents that travel
    MgErr Receive(const FPMsgInfo& message);

private:
    FPConnection& m_connection;
};

// One of them that waits says what the other one does, and it is enough to send that.
bool IsDuplicateAsyncMethod(const RMethod& waiting, const RMethod& newer);
bool IsDuplicateTransaction(const RTransaction& waiting, const RTransaction& newer);
