#include "hosts/HostRequests.h"

#include <vector>

#include "execsys/EContext.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PropCall.h"
#include "hosts/HostBridge.h"
#include "server/RequestTypes.h"
#include "server/VIMethods.h"
#include "server/VIProperties.h"

namespace {

// The application or VI behind a reference. Projects and their items belong to this application.
struct Served {
    Served(HostClass of, uint32_t ref) : m_class(of), m_refnum(ref) {
        if (of == kHostVI) {
            vi = ResolveVIRef(ref);
            if (vi && vi->IsOpen()) application = vi->owner;
        } else {
            application = ApplicationForHost(of == kHostApp && ref ? ref : UINT32_MAX);
        }
    }
    MgErr Missing() const { return m_class == kHostVI ? kErrNoVIRef : kErrNoAppRef; }
    MgErr Access(VectorRequest& request) const {
        if (vi) return application->VIAttrVector(*vi, request);
        return m_class == kHostApp ? application->AppAttrVector(m_refnum, request)
                                   : application->ProjAttrVector(m_refnum, request);
    }
    MgErr Invoke(MethodRequest& request) const {
        if (vi) return application->VIDoMethod(*vi, request);
        return m_class == kHostApp ? application->AppDoMethod(m_refnum, request)
                                   : application->ProjDoMethod(m_refnum, request);
    }
    Held<VIRef> vi;
    Held<AppRefCore> application;

private:
    const HostClass m_class;
    const uint32_t m_refnum;
};

}  // namespace

MgErr AccessHostProperty(HostClass of, uint32_t ref, uint32_t property, void* value, bool reads, char* errorText) {
    if (!value) return AnswerHost(kErrBadArg, {}, errorText);
    const Served served(of, ref);
    if (!served.application) return AnswerHost(served.Missing(), {}, errorText);
    std::string text;
    const bool isHere = served.application->IsLocal(), isNow = isHere && IsUIThreadContext();
    const bool needsRootLoop = isHere && of == kHostVI && VIPropertyFlags(property) & kPropOnUIThread;
    PropEntry entry;  // must exist until the request ends, even if that is later
    const MgErr err = CallServer(needsRootLoop, &text, [&](HostAnswer& answer) -> MgErr {
        entry.flags = reads ? uint32_t{PropEntry::kRead} : 0;
        entry.id = property;
        entry.type = QXObjClassPropertyTD(of, property);
        if (!isHere && !entry.type) return kErrNoProperty;  // its value couldn't be sent
        entry.data = value;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        request.pending = isNow ? nullptr : &answer.pending;
        const MgErr failed = served.Access(request);
        answer.errorText = request.errorText;
        return failed ? failed : request.error;
    });
    return AnswerHost(err, text, errorText);
}

MgErr InvokeHostMethod(HostClass of, uint32_t ref, uint32_t method, uint32_t count, void* const* values,
                       char* errorText) {
    constexpr uint32_t kMostParameters = 64;
    if (count > kMostParameters || (count && !values)) return AnswerHost(kErrBadArg, {}, errorText);
    const Served served(of, ref);
    if (!served.application) return AnswerHost(served.Missing(), {}, errorText);
    std::string text;
    // The first parameter is the answer, even if the host ignores it.
    std::vector<PropEntry> parameters(std::max(count, 1u));
    const bool isHere = served.application->IsLocal();
    const bool needsRootLoop = isHere && of == kHostVI && VIMethodFlags(method) & kPropOnUIThread;
    // Runs at once on the UI thread. Otherwise the request would wait for its turn, while this thread waits for the
    // request.
    const bool isNow = isHere && of != kHostVI && IsUIThreadContext();
    const MgErr err = CallServer(needsRootLoop, &text, [&](HostAnswer& answer) -> MgErr {
        for (uint32_t i = 0; i < parameters.size(); i++) {
            bool isOutput = false;
            parameters[i].type = QXObjClassMethodParamTD(of, method, i, &isOutput);
            parameters[i].flags = isOutput ? uint32_t{PropEntry::kRead} : 0;
            parameters[i].id = method;
            parameters[i].data = i < count ? values[i] : nullptr;
        }
        MethodRequest request;
        request.id = method;
        request.parameters = parameters.data();
        request.count = int32_t(parameters.size());
        request.pending = isNow ? nullptr : &answer.pending;
        const MgErr failed = served.Invoke(request);
        answer.errorText = request.errorText;
        return failed;
    });
    return AnswerHost(err, text, errorText);
}
