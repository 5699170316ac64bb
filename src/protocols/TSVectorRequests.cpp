// Requests for properties and methods of the application, and of VIs, objects, projects and machines.
#include <algorithm>
#include <iterator>

#include "heapobjs/ObjectProperties.h"
#include "mgcore/DebugStream.h"
#include "protocols/ParamVectors.h"
#include "protocols/TSRequests.h"
#include "server/AppRequests.h"
#include "server/Application.h"
#include "server/VIMethods.h"
#include "server/VisitRefnums.h"
#include "typedesc/ObjectClasses.h"

namespace {

// The order matters: InflateAddressee takes all that come after kVI for those whose class even old
// clients send.
enum class Addressee : uint8_t { kApplication, kVI, kObject, kProject, kTarget };
// The one list of messages for properties and methods. FindTSVectorRequest chooses the handler by
// it, and the handler's constructor looks up the addressee in it.
constexpr struct {
    uint32_t message;
    Addressee addressee;
    bool isMethod;
} kRequests[] = {
    {kTSAppAttrVectorSend, Addressee::kApplication, false},
    {kTSVIAttrVectorSend, Addressee::kVI, false},
    {kTSAppDoMethodSend, Addressee::kApplication, true},
    {kTSVIDoMethodSend, Addressee::kVI, true},
    {kTSObjAttrVectorSend, Addressee::kObject, false},
    {kTSObjDoMethodSend, Addressee::kObject, true},
    {kTSObjAttrVectorSendForPlugInObject, Addressee::kObject, false},
    {kTSObjDoMethodSendForPlugInObject, Addressee::kObject, true},
    {kTSProjAttrVectorSend, Addressee::kProject, false},
    {kTSProjMethSend, Addressee::kProject, true},
    {kTSQXTargetAttrVectorSend, Addressee::kTarget, false},
    {kTSQXTargetMethSend, Addressee::kTarget, true},
    {kTSObjDoExternalMethodSend, Addressee::kObject, true},
};

// What requests for properties and for methods share: reading the addressee, checking the
// references that come in, noting those that go out, and the reply. Derived classes call
// InflateAddressee first, because the class that it finds is needed to read the values.
class ServerParamVectorRequest : public TCPServerRequestHandler {
protected:
    // The message must be in kRequests, as the result of the search is used unchecked.
    // FindTSVectorRequest sees to that by giving makers for listed messages alone.
    ServerParamVectorRequest(ServerConnection& connection, const TSHeader& header, AutoDSHandle<> body, bool isMethod)
        : TCPServerRequestHandler(connection, header, std::move(body)),
          m_addressee(
              std::ranges::find(kRequests, header.message, [](const auto& one) { return one.message; })->addressee),
          m_params(isMethod) {}

    // Old clients send nothing for the application, a refnum for a VI, and a refnum with a class
    // for the others. From kTSWithClasses on a refnum is sent for each addressee, and a class for
    // each but the application.
    void InflateAddressee(TCPPacketInflateHelper& body) {
        const bool isNew = body.PeerVersion() >= kTSWithClasses;
        if (isNew || m_addressee != Addressee::kApplication) m_refnum = body.ReadLong();
        const bool hasClass = isNew || m_addressee > Addressee::kVI;
        if (hasClass && m_addressee != Addressee::kApplication) m_classId = static_cast<int32_t>(body.ReadLong());
        // For the application and for VIs the class is fixed, whatever the client sent.
        if (m_addressee == Addressee::kApplication) m_classId = 1;
        if (m_addressee == Addressee::kVI) m_classId = 2;
        // The object's reference knows its class better than the client does. If it can't be
        // resolved, the class from the message stays, and executing the request fails later with
        // kErrNoObject.
        if (m_addressee == Addressee::kObject && MayUse(m_refnum))
            if (const Held<QXObjRef> ref = ResolveQXObjRef(m_refnum)) m_classId = ref->GetClassId();
    }
    // Depends on m_classId, so it may be asked only after InflateAddressee.
    bool HasInfoWord(const TCPPacketInflateHelper& body) const {
        return m_header.message == kTSObjDoMethodSendForPlugInObject ||
               m_header.message == kTSObjDoExternalMethodSend ||
               (m_addressee == Addressee::kObject && m_classId == kPlugInContainerRefClass &&
                body.PeerVersion() >= kTSWithClasses);
    }

    // Refuses values with references that the client wasn't given.
    MgErr CheckSentRefs() {
        const RefnumVisitor check = [](uint32_t* refnum, const TDImpPtr&, void* connection) -> MgErr {
            return static_cast<const ServerConnection*>(connection)->HasRef(*refnum) ? kErrNone : MgErr{kErrBadArg};
        };
        // Entries with kRead are still to be filled here, so there is nothing from the client in
        // them. One foreign reference in the others refuses the whole request.
        for (const PropEntry& entry : m_params.Entries())
            if (!(entry.flags & PropEntry::kRead))
                if (const MgErr err = VisitAllObjRefs(entry.type, entry.data, check, m_connection.get())) return err;
        return kErrNone;
    }
    // Notes the references in a reply as the client's. areNew: they were made for the client, who releases them.
    // Otherwise programs here have them, too.
    void RetainReplyRefs(PropEntry& entry, bool areNew) {
        // Carries both values through the visitor's single untyped argument. It may live on the
        // stack because the visit is over before this method returns.
        struct Receiver {
            ServerConnection& connection;
            bool areNew;
        } receiver{*m_connection, areNew};
        const RefnumVisitor give = [](uint32_t* refnum, const TDImpPtr&, void* argument) -> MgErr {
            const auto& to = *static_cast<const Receiver*>(argument);
            to.connection.GiveRef(*refnum, to.areNew);
            return kErrNone;
        };
        // Entries that the client sent are left out: their references have passed CheckSentRefs
        // and so are its own already.
        if (entry.flags & PropEntry::kRead) VisitAllObjRefs(entry.type, entry.data, give, &receiver);
    }

    // An unknown, closed or ownerless reference gives an empty Held, so callers may use owner
    // without another check.
    Held<VIRef> GetVI() const {
        const Held<VIRef> ref = MayUse(m_refnum) ? ResolveVIRef(m_refnum) : Held<VIRef>();
        return ref && ref->IsOpen() && ref->owner ? ref : Held<VIRef>();
    }
    Held<QXObjRef> GetObject() const {
        const Held<QXObjRef> ref = MayUse(m_refnum) ? ResolveQXObjRef(m_refnum) : Held<QXObjRef>();
        return ref && ref->owner ? ref : Held<QXObjRef>();
    }
    void Reply(const ParamVector::Outcome& outcome) {
        TCPServerPacket reply(ReplyId(), m_header.uID, m_connection->PeerVersion());
        m_params.Flatten(reply, outcome);
        // When the packet can't be sent, a short error reply is tried, so that the client needn't
        // wait in vain.
        if (const MgErr err = m_connection->SendPacket(reply)) SendErrorReply(err);
    }

    const Addressee m_addressee;
    // The request structures of the derived classes point into these entries, so entries mustn't
    // be added or removed once ExecuteSelf has begun.
    ParamVector m_params;
    uint32_t m_refnum = 0;
    int32_t m_classId = 0;
};

// Reads or writes a list of properties of one addressee. The result may come at once or through
// HasEnded; both ways lead to Answer.
class ServerPropRequest final : public ServerParamVectorRequest {
public:
    ServerPropRequest(ServerConnection& connection, const TSHeader& header, AutoDSHandle<> body)
        : ServerParamVectorRequest(connection, header, std::move(body), false) {}

private:
    MgErr InflateFromFlat(TCPPacketInflateHelper& body) override {
        InflateAddressee(body);
        if (const MgErr err = m_params.Inflate(body, m_header.message, {m_classId})) return err;
        // Of the client's options just kGoOnAfterErrors gets through. Older clients send none.
        if (body.PeerVersion() >= kTSWithOptions) m_request.options = body.ReadLong() & kGoOnAfterErrors;
        // References are looked at only when all the values have been read without an error.
        return body.Status() ? body.Status() : CheckSentRefs();
    }
    // Chooses the one who executes the request. VIs and objects are served by the owner of their
    // reference, projects and targets by the connection's application, and application properties
    // by the application that the refnum names, or the connection's for 0.
    MgErr ExecuteCore() {
        const Held<AppRefCore> own = m_connection->Application();
        switch (m_addressee) {
            case Addressee::kApplication: {
                const Held<AppRefCore> application = Application(m_refnum);
                return application ? application->AppAttrVector(m_refnum, m_request) : MgErr{kErrNoAppRef};
            }
            case Addressee::kVI: {
                const Held<VIRef> ref = GetVI();
                return ref ? ref->owner->VIAttrVector(*ref, m_request) : MgErr{kErrNoVIRef};
            }
            case Addressee::kObject: {
                const Held<QXObjRef> ref = GetObject();
                return ref ? const_cast<AppRefCore&>(*ref->owner).ObjAttrVector(*ref, m_request) : MgErr{kErrNoObject};
            }
            case Addressee::kProject:
                return own && MayUse(m_refnum) ? own->ProjAttrVector(m_refnum, m_request) : MgErr{kErrNoObject};
            case Addressee::kTarget:
                return own && MayUse(m_refnum) ? own->TargetAttrVector(m_refnum, m_request) : MgErr{kErrNoObject};
        }
        return kErrGeneric;
    }
    bool ExecuteSelf() override {
        AsyncRef* pending = nullptr;
        // A request that came over a connection must not pass for a local one.
        m_request.options &= ~uint32_t{kLocalRequest};
        m_request.caller = m_connection->context;
        m_request.classId = m_classId;
        m_request.entries = m_params.Entries().data();
        m_request.count = static_cast<int32_t>(m_params.Entries().size());
        // The address of a local variable: the operation has to store its AsyncRef before
        // ExecuteCore returns.
        m_request.pending = &pending;
        TSTraceLine(TSLogLevel::kServerImportant, TSMessageName(m_header.message), "nAttrs=%d", m_request.count);
        const MgErr err = ExecuteCore();
        // Both are needed to wait. With kErrInProgress but no pending operation nobody would call
        // HasEnded, so that case is answered at once. Returning false leaves this object to
        // HasEnded.
        if (err == kErrInProgress && pending) {
            pending->userData = this;
            pending->callback = HasEnded;
            return false;
        }
        Answer(err);
        return true;
    }
    // Takes over the request that ExecuteSelf left behind, and the reference to the ended
    // operation. Both are given up when this returns, after the reply.
    static void HasEnded(AsyncRef* pending, void* request) {
        const std::unique_ptr<ServerPropRequest> its(static_cast<ServerPropRequest*>(request));
        const auto ended = Held<AsyncRef>::Adopt(pending);
        // Answer reads the outcome from m_request, where an operation that ends at once has put
        // it, so it is copied there first.
        its->m_request.errorIndex = ended->errorIndex;
        its->m_request.error = ended->error;
        its->m_request.errorText = ended->errorText;
        its->Answer(ended->error);
    }
    // An error with errorIndex 0 concerns the whole request and makes an error reply. With
    // errorIndex 3 the normal reply is sent, and it carries the index, the error and its text
    // beside the values.
    void Answer(MgErr err) {
        // The error of a single property is in the reply, behind the values before it.
        if (err && !m_request.errorIndex) return SendErrorReply(err, m_request.errorText);
        // The value of an object may contain references that programs here hold as well. The
        // client may use these, but they don't count as made for it.
        for (PropEntry& entry : m_params.Entries())
            RetainReplyRefs(entry, m_addressee != Addressee::kObject || !IsValueProperty(entry));
        Reply({m_request.errorIndex, m_request.error, m_request.errorText});
    }

    VectorRequest m_request;
};

// Calls one method of one addressee. It works like ServerPropRequest, with the entries as
// parameters, but a failed method has no partial result.
class ServerMethRequest final : public ServerParamVectorRequest {
public:
    ServerMethRequest(ServerConnection& connection, const TSHeader& header, AutoDSHandle<> body)
        : ServerParamVectorRequest(connection, header, std::move(body), true) {}

private:
    MgErr InflateFromFlat(TCPPacketInflateHelper& body) override {
        constexpr uint32_t kFirstWithLongInfo = 0x08506009;
        InflateAddressee(body);
        m_request.id = body.ReadLong();
        // The value isn't used; it is read to get to the parameters behind it. It has 32 bits
        // before kFirstWithLongInfo and 64 from then on, and the wrong width would shift all that
        // follows.
        if (HasInfoWord(body)) body.PeerVersion() < kFirstWithLongInfo ? uint64_t{body.ReadLong()} : body.ReadQuad();
        const bool isOfClass = m_header.message == kTSObjDoMethodSend;  // other methods belong to the control's library
        // The class of the reference doesn't tell: it may have been opened for a more general one than the object's.
        if (isOfClass && !body.Status() && !QXObjFindMethodInfoById(m_request.id)) return kErrNoMethod;
        // The parameters depend on the method, so its id goes along with the class.
        if (const MgErr err = m_params.Inflate(body, m_header.message, {m_classId, m_request.id})) return err;
        return CheckSentRefs();
    }
    MgErr ExecuteCore() {
        const Held<AppRefCore> own = m_connection->Application();
        switch (m_addressee) {
            case Addressee::kApplication: {
                const Held<AppRefCore> application = Application(m_refnum);
                return application ? application->AppDoMethod(m_refnum, m_request) : MgErr{kErrNoAppRef};
            }
            case Addressee::kVI: {
                const Held<VIRef> ref = GetVI();
                return ref ? ref->owner->VIDoMethod(*ref, m_request) : MgErr{kErrNoVIRef};
            }
            case Addressee::kObject: {
                const Held<QXObjRef> ref = GetObject();
                return ref ? const_cast<AppRefCore&>(*ref->owner).ObjDoMethod(*ref, m_request) : MgErr{kErrNoObject};
            }
            case Addressee::kProject:
                return own && MayUse(m_refnum) ? own->ProjDoMethod(m_refnum, m_request) : MgErr{kErrNoObject};
            case Addressee::kTarget:
                return own && MayUse(m_refnum) ? own->TargetDoMethod(m_refnum, m_request) : MgErr{kErrNoObject};
        }
        return kErrGeneric;
    }
    bool ExecuteSelf() override {
        AsyncRef* pending = nullptr;
        // This message has no field for options, unlike the one for properties.
        m_request.options = 0;
        m_request.caller = m_connection->context;
        m_request.classId = m_classId;
        m_request.parameters = m_params.Entries().data();
        m_request.count = static_cast<int32_t>(m_params.Entries().size());
        m_request.pending = &pending;
        TSTraceLine(TSLogLevel::kServerImportant, TSMessageName(m_header.message), "ref=0x%08x; meth=%u", m_refnum,
                    m_request.id);
        const MgErr err = ExecuteCore();
        // As for properties: the object stays alive without an owner until HasEnded takes it over.
        if (err == kErrInProgress && pending) {
            pending->userData = this;
            pending->callback = HasEnded;
            return false;
        }
        Answer(err, m_request.errorText);
        return true;
    }
    static void HasEnded(AsyncRef* pending, void* request) {
        const std::unique_ptr<ServerMethRequest> its(static_cast<ServerMethRequest*>(request));
        const auto ended = Held<AsyncRef>::Adopt(pending);
        its->Answer(ended->error, ended->errorText);
    }
    // With an error the parameters are dropped and just the error and its text are sent, so no
    // reference is noted for the client.
    void Answer(MgErr err, const std::string& text) {
        if (err) return SendErrorReply(err, text);
        // Methods that pass values of a VI may return references that programs here hold. This
        // holds for all parameters of the call alike.
        const bool areNew = m_addressee != Addressee::kVI || !IsVIMethodForValues(m_request.id);
        for (PropEntry& entry : m_params.Entries()) RetainReplyRefs(entry, areNew);
        Reply({0, kErrNone, text});
    }

    MethodRequest m_request;
};

}  // namespace

TSRequestMaker FindTSVectorRequest(uint32_t message) {
    const auto* const found = std::ranges::find(kRequests, message, [](const auto& one) { return one.message; });
    // For a message that isn't listed the search returns the end, which must not be dereferenced.
    if (found == std::end(kRequests)) return nullptr;
    // Neither lambda captures anything, so each converts to the plain function pointer that is
    // returned.
    if (found->isMethod)
        return [](ServerConnection& connection, const TSHeader& header, AutoDSHandle<> body) {
            return std::unique_ptr<TCPServerRequestHandler>(new ServerMethRequest(connection, header, std::move(body)));
        };
    return [](ServerConnection& connection, const TSHeader& header, AutoDSHandle<> body) {
        return std::unique_ptr<TCPServerRequestHandler>(new ServerPropRequest(connection, header, std::move(body)));
    };
}
