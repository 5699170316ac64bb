// What programs here have asked of an application elsewhere, and wait for.
#pragma once
#include "protocols/ParamVectors.h"
#include "server/References.h"

class ProxyApp;

class RemoteRequest : public AsyncRef {
public:
    // The answer, on the UI thread, but for calls: on the thread of the sockets. Who waits hears of it afterwards.
    virtual MgErr TakeReply(TCPPacketInflateHelper& reply) = 0;
    virtual void GiveUp() {}                            // there is none, or nobody wants it any more
    virtual bool IsReference() const { return false; }  // then there is something to give up there, too
    virtual bool EndsAnywhere() const { return false; }
    virtual bool IsWanted() const { return callback != nullptr; }  // otherwise who waited has gone

protected:
    explicit RemoteRequest(ProxyApp& application);
    ProxyApp& Application() const;
    // The references in values are the server's: programs here get their own.
    void ProxifyRefs(PropEntry* entries, int32_t count) const;
};

// The entries belong to who waits.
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
    // runVI: the reference that the run closes there; 0 for none.
    ProxyAppMethAsyncRef(ProxyApp& application, const MethodRequest& request, uint32_t runVI)
        : RemoteRequest(application), m_parameters(request.parameters), m_count(request.count), m_runVI(runVI) {}
    const char* GetClassName() const override { return "ProxyAppMethAsyncRef"; }
    MgErr TakeReply(TCPPacketInflateHelper& reply) override;

private:
    PropEntry* const m_parameters;
    const int32_t m_count;
    const uint32_t m_runVI;
};

// Opens something there. The reference here is made before, and goes when there is nothing.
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
// A sign of life.
class GetAppAsyncRef final : public RemoteRequest {
public:
    // refnum: good when there is one; 0 for none.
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
    MgErr TakeReply(TCPPacketInflateHelper& reply) override;  // 42: it became another one

private:
    const uint32_t m_there;
};
