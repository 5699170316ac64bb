// What happens to objects that another machine mirrors, on its way there: transactions, and the values of controls. Who
// derives from it knows the connection. Objects and their observers belong to the UI thread.
#pragma once
#include <memory>

#include "remote/RemoteObj.h"
#include "vi/Notifications.h"

class FPConnection;
struct FPMsgInfo;

class RemoteChannel : public RChannel {
public:
    ~RemoteChannel() override;
    MgErr SendTransaction(const RTransaction& transaction) final;
    MgErr SendMethod(uint32_t serverRef, const RMethod& method) final;
    virtual bool IsServingSide() const = 0;  // programs run here, and their panels are seen there

    // From now on it tells what VIs have whose mirrors are there. Throws without memory.
    void FollowValues();

protected:
    // They put it into a queue, on any thread. A transaction has methods, and an object that it is for.
    virtual MgErr Post(std::shared_ptr<RTransaction> transaction) = 0;
    virtual MgErr Post(uint32_t serverRef, std::shared_ptr<const RMethod> method) = 0;

private:
    class ValueListener;
    MagicCookie m_notifier = 0;
};

RemoteObj* FindMirroredVI(const VirtualInstrument& vi);  // the object whose mirrors show the VI; null for none
// Says that a control has another value, from the program (kDCOExecValueChanged) or from the user; null: nobody does.
std::shared_ptr<const RMethod> MakeValueMethod(const VINotificationEvent& news);

// One of them that waits says what the other one does, and it is enough to send that.
bool IsDuplicateAsyncMethod(const RMethod& waiting, const RMethod& newer);
bool IsDuplicateTransaction(const RTransaction& waiting, const RTransaction& newer);

// Of a connection between a panel and those who see it, or a program and its debugger.
class RDRChannel final : public RemoteChannel {
public:
    explicit RDRChannel(FPConnection& connection) : m_connection(connection) {}
    bool IsServingSide() const override;
    void Write(FPMsgInfo* message);  // what it has posted gets the contents that travel
    MgErr Receive(const FPMsgInfo& message);

private:
    MgErr Post(std::shared_ptr<RTransaction> transaction) override;
    MgErr Post(uint32_t serverRef, std::shared_ptr<const RMethod> method) override;
    FPConnection& m_connection;
};
