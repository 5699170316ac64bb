// Requests that programs here have sent to an application on another machine, and wait for.
#pragma once
#include "protocols/ParamVectors.h"
#include "server/References.h"

class ProxyApp;

class RemoteRequest : public AsyncRef {
public:
    // Reads the answer, before the caller is told. On the UI thread, but for calls, which may end on the thread of the
    // sockets.
    virtual MgErr TakeReply(TCPPacketInflateHelper& reply) = 0;
    virtual void GiveUp() {}                            // there is no answer, or the caller doesn't want it any more
    virtual bool IsReference() const { return false; }  // the answer has references, to be closed if unwanted
    virtual bool EndsAnywhere() const { return false; }
    virtual bool IsWanted() const { return callback != nullptr; }  // false: the caller no longer waits

protected:
    explicit RemoteRequest(ProxyApp& application);
    ProxyApp& Application() const;
    // Replaces the server's references in values by numbers that programs here can use.
    void ProxifyRefs(PropEntry* entries, int32_t count) const;
};

// Gets or sets properties. The entries belong to the caller.
class PropAsyncRef final : public RemoteRequest {
public:
    PropAsyncRef(ProxyApp& application, const VectorRequest& request)
        : RemoteRequest(application), m_entries(request.entries), m_count(request.count) {}
    const char* GetClassName() const override { return "PropAsyncRef"; }
    MgErr TakeReply(TCPPacketInflateHelper& reply) override;
    void Finish(MgErr err, const std::string& text) override;

private:
    PropEntry* const m_entries;
    const int32_t m_count;
    ParamOutcome m_outcome;
};
class ProxyAppMethAsyncRef final : public RemoteRequest {
public:
    // runVI: the VI reference that closes when the run there ends; 0 for none.
    ProxyAppMethAsyncRef(ProxyApp& application, const MethodRequest& request, uint32_t runVI)
        : RemoteRequest(application), m_parameters(request.parameters), m_count(request.count), m_runVI(runVI) {}
    const char* GetClassName() const override { return "ProxyAppMethAsyncRef"; }
    MgErr TakeReply(TCPPacketInflateHelper& reply) override;

private:
    PropEntry* const m_parameters;
    const int32_t m_count;
    const uint32_t m_runVI;
};

// Opens a reference there. Its counterpart here has been made before, and is freed when opening fails.
class OpenAsyncRef final : public RemoteRequest {
public:
    OpenAsyncRef(ProxyApp& application, uint32_t refnum, int32_t classId)
        : RemoteRequest(application), m_refnum(refnum), m_classId(classId) {}
    const char* GetClassName() const override { return "OpenAsyncRef"; }
    MgErr TakeReply(TCPPacketInflateHelper& reply) override;
    void GiveUp() override;
    bool IsReference() const override { return true; }

private:
    const uint32_t m_refnum;
    const int32_t m_classId;
};
// Waits for a greeting, or for the answer to a ping.
class GetAppAsyncRef final : public RemoteRequest {
public:
    // refnum: the application reference that is good when the peer answers, and freed otherwise; 0 for none.
    GetAppAsyncRef(ProxyApp& application, uint32_t refnum) : RemoteRequest(application), m_refnum(refnum) {}
    const char* GetClassName() const override { return "GetAppAsyncRef"; }
    MgErr TakeReply(TCPPacketInflateHelper&) override { return kErrNone; }
    void GiveUp() override;

private:
    const uint32_t m_refnum;
};
class TypeCastAsyncRef final : public RemoteRequest {
public:
    TypeCastAsyncRef(ProxyApp& application, uint32_t there) : RemoteRequest(application), m_there(there) {}
    const char* GetClassName() const override { return "TypeCastAsyncRef"; }
    MgErr TakeReply(TCPPacketInflateHelper& reply) override;  // kErrGeneric: the answer is another reference

private:
    const uint32_t m_there;
};
