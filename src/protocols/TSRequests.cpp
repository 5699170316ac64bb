/*
 * Decodes and executes the client requests that open a VI, find objects in it and cast references,
 * and picks the handler for a message number. MakeTSRequest gives the body to a new handler. Run
 * lets the handler read its fields from the body, frees the body and then executes the request,
 * and the handler itself sends the reply. A refnum from a client is resolved after the connection
 * has confirmed that the client holds it. A new refnum is entered with the connection before the
 * reply leaves.
 */
#include "protocols/TSRequests.h"

#include "mgcore/DebugStream.h"
#include "mgcore/QXExcept.h"
#include "server/CallVI.h"
#include "server/TargetRefs.h"
#include "tdcore/QualifiedName.h"
#include "vi/VI.h"
#include "windows/EventQueue.h"

// Owns the request until ExecuteSelf begins. A decoding error therefore returns early, and the
// unique_ptr deletes the request after the error reply.
void TCPServerRequestHandler::Run(std::unique_ptr<TCPServerRequestHandler> request) {
    TCPServerRequestHandler* const its = request.get();
    // The helper gets a bare pointer into the handle, so the body has to stay until decoding is
    // over.
    const auto size = static_cast<size_t>(DSGetHandleSize(its->m_body.Get()));
    TCPPacketInflateHelper body(its->m_body ? *its->m_body : nullptr, size, its->m_connection->PeerVersion(),
                                its->m_connection->context);
    MgErr err = TryMgErr([&] { return its->InflateFromFlat(body); });
    // A decoder may return no error although a read has failed: ServerMethRequest ends with its
    // check of references and not with the body's status.
    if (!err) err = body.Status();
    if (err) return its->SendErrorReply(err);
    // From here on a request lives on its members alone; ExecuteSelf can't read the message again.
    its->m_body.Reset();
    // True from the start, so that a request whose ExecuteSelf throws gets an error reply and is
    // deleted below.
    bool hasEnded = true;
    request.release();  // the request may end on another thread, before ExecuteSelf returns here
    err = TryMgErr([&] {
        hasEnded = its->ExecuteSelf();
        return kErrNone;
    });
    if (err) its->SendErrorReply(err);
    // After ExecuteSelf has returned false the object may be gone. Then err is kErrNone, and
    // neither this line nor the one before touches it.
    if (hasEnded) delete its;
}
// A refnum that the client doesn't hold gives an empty Held, just as callers must expect it from a
// refnum that can't be resolved.
Held<AppRefCore> TCPServerRequestHandler::Application(uint32_t refnum) const {
    if (!refnum) return m_connection->Application();
    return MayUse(refnum) ? ResolveQXAppRef(refnum) : Held<AppRefCore>();
}

namespace {

// Opens a VI by path or by name. The reply has two numbers: the refnum, and whether the VI is
// reentrant.
class GetVIRefRequest final : public TCPServerRequestHandler {
public:
    using TCPServerRequestHandler::TCPServerRequestHandler;

private:
    MgErr InflateFromFlat(TCPPacketInflateHelper& body) override {
        constexpr uint32_t kKnowsApplications = 0x09012015, kLastWithOtherOptions = 0x11002147;
        constexpr uint32_t kOldOptions = 0x7F, kOptions = 0x1FF;
        const uint32_t version = body.PeerVersion();
        // Clients before that version send no application. m_application stays 0 then, which
        // Application() takes for the application of the connection.
        if (version >= kKnowsApplications) m_application = body.ReadLong();
        // Up to kLastWithOtherOptions just the low seven bits count, later nine: 0x1C1 from an old
        // client becomes 0x41, while from a newer one it stays 0x1C1.
        m_request.open = body.ReadLong() & (version <= kLastWithOtherOptions ? kOldOptions : kOptions);
        // A size of 0 means that a name follows in place of the path.
        if (const uint32_t size = body.ReadLong()) {
            m_path = body.ReadPath(size);
        } else {
            const std::string name = version >= kTSWithClasses ? body.ReadStdString() : body.ReadPStr();
            if (!body.Status())
                if (const MgErr err = m_name.SetFromString(name)) return err;
        }
        body.Align();
        // When no descriptor is sent, the type of the request keeps its initial value.
        if (!body.SkipNoType()) m_request.type = body.ReadTypeDescriptor();
        return body.Status();  // a password for the VI may follow, which only editors ask for
    }
    bool ExecuteSelf() override {
        const Held<AppRefCore> application = Application(m_application);
        m_request.options = 0;
        MgErr err = application                              ? kErrNone
                    : m_request.open & kOpenRunsInBackground ? kErrRunsInBackground
                                                             : MgErr{kErrNoAppRef};
        // With or without an application, kOpenRunsInBackground ends in kErrRunsInBackground, and
        // nothing is opened.
        if (!err && m_request.open & kOpenRunsInBackground) err = kErrRunsInBackground;
        // A path goes before a name. A request with neither of them fails with kErrGeneric.
        if (!err)
            err = m_path.IsAPath() ? application->OpenVIRefByPath(AutoPath(m_path), m_request)
                  : m_name.Size()  ? application->OpenVIRefByName(m_name, m_request)
                                   : MgErr{kErrGeneric};
        std::string name = m_path.IsAPath() ? m_path.ToString() : TextOfName();
        // Without the cast, bytes from 0x80 up would be negative where char is signed, and letters
        // beyond ASCII would be replaced, too.
        for (char& c : name)
            if (static_cast<uint8_t>(c) < ' ' || c == '"') c = '?';  // the client chose the name; it goes into logs
        TSTraceLine(TSLogLevel::kServerImportant, TSMessageName(m_header.message),
                    "err=%d; viRef=0x%08x;\n\t\t%s=\"%s\"", err, m_request.ref ? m_request.ref->refnum : 0,
                    m_path.IsAPath() ? "path" : "name", name.c_str());
        if (err) {
            SendErrorReply(err, m_request.errorText);
            return true;
        }
        const uint32_t refnum = m_request.ref->refnum;
        const VirtualInstrument* const vi = m_request.ref->VI();
        // The client may name the refnum in its next request as soon as it has the reply, so the
        // connection must know it before. If sending fails, the client never learns the refnum,
        // and it is released again.
        m_connection->GiveRef(refnum, true);
        TCPServerPacket reply(ReplyId(), m_header.uID, m_connection->PeerVersion());
        reply.PutLong(refnum);
        // The & binds tighter than the &&, so this sends 1 or 0 and not the bit of the flag.
        // Without a VI it is 0.
        reply.PutLong(vi && vi->flags & viReentrant);
        if (m_connection->SendPacket(reply)) m_connection->ReleaseRef(refnum, true);
        return true;
    }
    std::string TextOfName() const {
        std::string text;
        m_name.ToString(&text);
        return text;
    }

    uint32_t m_application = 0;
    PathRef m_path;
    QualifiedName m_name;
    OpenRequest m_request;
};

// A request whose answer is a reference.
class RefRequest : public TCPServerRequestHandler {
protected:
    using TCPServerRequestHandler::TCPServerRequestHandler;
    // isNew is false when the client already holds the refnum. Then it is neither entered a second
    // time nor released when sending fails, since the client goes on using it.
    void Answer(MgErr err, uint32_t refnum, bool isNew, const std::string& text) {
        if (err) return SendErrorReply(err, text);
        if (isNew) m_connection->GiveRef(refnum, true);
        TCPServerPacket reply(ReplyId(), m_header.uID, m_connection->PeerVersion());
        reply.PutLong(refnum);
        if (m_connection->SendPacket(reply) && isNew) m_connection->ReleaseRef(refnum, false);
    }
};

class GetObjRequest final : public RefRequest {
public:
    using RefRequest::RefRequest;

private:
    MgErr InflateFromFlat(TCPPacketInflateHelper& body) override {
        m_vi = body.ReadLong();
        m_object = body.ReadLong();
        m_request.type = body.ReadTypeDescriptor();
        m_request.kind = static_cast<FindObjRequest::Kind>(body.ReadLong());
        m_request.order = body.ReadLong();
        // Fields have no marks of their own, so even an unused one must be read, or those behind
        // it would be taken from wrong places.
        body.ReadStdString();  // the name of a resource, which only editors search for
        body.Align();
        const uint32_t count = body.ReadLong();
        // Counts at least four bytes for each name: with 40 bytes left, a count of 11 is refused.
        // So a wrong count can't make the loop fill memory.
        if (count > body.BytesLeft() / sizeof count) return kErrBadArg;
        for (uint32_t i = 0; i < count; i++) {
            m_request.names.push_back(body.ReadStdString());
            body.Align();
        }
        // This name is sent for each kind of search. For kByName it replaces the whole list read
        // before.
        const std::string name = body.ReadStdString();
        if (m_request.kind == FindObjRequest::kByName) m_request.names.assign(1, name);
        return body.Status();
    }
    bool ExecuteSelf() override {
        const Held<VIRef> vi = MayUse(m_vi) ? ResolveVIRef(m_vi) : Held<VIRef>();
        const Held<QXObjRef> object = MayUse(m_object) ? ResolveQXObjRef(m_object) : Held<QXObjRef>();
        m_request.options = 0;
        // Both pointers are borrowed from the Held objects above and are valid until this method
        // returns.
        m_request.vi = vi.get();
        m_request.object = object.get();
        const Held<AppRefCore> application = m_connection->Application();
        // One of the two references is enough. When both fail, the error depends on whether the
        // client sent a VI at all: m_vi 0 gives kErrNoObject.
        const bool isThere = application && (vi || object);
        const MgErr err = isThere ? application->GetObjRef(m_request) : MgErr{m_vi ? kErrNoVIRef : kErrNoObject};
        Answer(err, m_request.refnum, true, m_request.errorText);
        return true;
    }

    uint32_t m_vi = 0, m_object = 0;
    FindObjRequest m_request;
};

// Serves four messages with the same fields; Cast tells them apart by the message number.
class TypeCastRequestBase final : public RefRequest {
public:
    using RefRequest::RefRequest;

private:
    MgErr InflateFromFlat(TCPPacketInflateHelper& body) override {
        m_refnum = body.ReadLong();
        m_request.target = body.ReadTypeDescriptor();
        m_request.input = body.ReadTypeDescriptor();
        m_request.mode = body.ReadLong();
        return body.Status();
    }
    // References to VIs and objects are resolved here, and their owner casts them. Those to
    // projects and targets go as plain refnums to the application of the connection.
    MgErr Cast() {
        if (!MayUse(m_refnum)) return m_header.message == kTSVITypeCastObjSend ? kErrNoVIRef : kErrNoObject;
        if (m_header.message == kTSVITypeCastObjSend) {
            const Held<VIRef> ref = ResolveVIRef(m_refnum);
            return ref && ref->IsOpen() && ref->owner ? ref->owner->VIRefTypeCast(*ref, m_request) : MgErr{kErrNoVIRef};
        }
        if (m_header.message == kTSTypeCastObjSend) {
            const Held<QXObjRef> ref = ResolveQXObjRef(m_refnum);
            return ref && ref->owner ? ref->owner->ObjRefTypeCast(*ref, m_request) : MgErr{kErrNoObject};
        }
        const Held<AppRefCore> application = m_connection->Application();
        if (!application) return kErrNoAppRef;
        return m_header.message == kTSTypeCastProjRefSend ? application->ProjRefTypeCast(m_refnum, m_request)
                                                          : application->TargetRefTypeCast(m_refnum, m_request);
    }
    bool ExecuteSelf() override {
        m_request.options = 0;
        const MgErr err = Cast();
        // A cast may give back the refnum that it got. The client holds that one already, so just
        // a different one counts as new.
        Answer(err, m_request.refnum, m_request.refnum != m_refnum, m_request.errorText);
        return true;
    }

    uint32_t m_refnum = 0;
    CastRequest m_request;
};

// Has the signature of TSRequestMaker, so that its instances can be assigned to the pointer in
// MakeTSRequest.
template <class Request>
std::unique_ptr<TCPServerRequestHandler> Make(ServerConnection& connection, const TSHeader& header,
                                              AutoDSHandle<> body) {
    return std::make_unique<Request>(connection, header, std::move(body));
}

}  // namespace

std::unique_ptr<TCPServerRequestHandler> MakeTSRequest(ServerConnection& connection, const TSHeader& header,
                                                       AutoDSHandle<>* body) {
    // Null for the messages that the switch handles; for requests for properties and methods the
    // default case keeps what was found here.
    TSRequestMaker make = FindTSVectorRequest(header.message);
    switch (header.message) {
        case kTSGetVIRefSend:
            make = Make<GetVIRefRequest>;
            break;
        case kTSCallSend:
            make = MakeTSCall;
            break;
        case kTSResetDownSend:
            make = MakeTSReset;
            break;
        case kTSGetObjRefSend:
            make = Make<GetObjRequest>;
            break;
        case kTSTypeCastObjSend:
        case kTSTypeCastProjRefSend:
        case kTSTypeCastQXTargetRefSend:
        case kTSVITypeCastObjSend:
            make = Make<TypeCastRequestBase>;
            break;
        default:
            break;
    }
    // The body is moved out just when a maker was found. For other messages the caller still has
    // it.
    return make ? make(connection, header, std::move(*body)) : nullptr;
}
