#include "server/Application.h"

#include <algorithm>

#include "context/QXContext.h"
#include "execsys/AppServerExec.h"
#include "heapobjs/BasicObject.h"
#include "mgcore/DebugStream.h"
#include "qxrt/References.h"
#include "server/ReferencesPriv.h"
#include "vi/VIDisposal.h"

MgErr ThisApp::VIAttrVector(VIRef&, VectorRequest&) {
    return kErrNotSupported;
}
MgErr ThisApp::AppAttrVector(uint32_t, VectorRequest&) {
    return kErrNotSupported;
}
MgErr ThisApp::VIDoMethod(VIRef&, MethodRequest&) {
    return kErrNotSupported;
}
MgErr ThisApp::AppDoMethod(uint32_t, MethodRequest&) {
    return kErrNotSupported;
}
MgErr ThisApp::ReleaseVIRef(VIRef& ref) {
    return VIRefs::ReleaseHere(ref);
}
MgErr ThisApp::VIRefTypeCast(VIRef&, CastRequest&) {
    return kErrNotSupported;
}

MgErr ThisApp::ReleaseAppRef(uint32_t refnum) {
    if (refnum == selfRefnum || refnum == UINT32_MAX) return kErrNone;
    if (!refnum) return kErrNoAppRef;
    bool wasLast = false;
    {
        RefTables& its = TheRefs();
        const RefLock lock(its.mutex);
        const auto known = its.applications.find(context);
        if (known == its.applications.end() || !std::erase(known->second.refnums, refnum)) return kErrBadArg;
        its.ForgetNumberLocked(refnum);
        wasLast = known->second.refnums.empty();
    }
    if (wasLast) NoteAppRefsGone();
    return kErrNone;
}
void ThisApp::NoteAppRefsGone() {
    PostPurgeTestSet();
}

bool ThisApp::IsSameApp(const AppRefCore& other) const {
    return other.IsLocal() && other.context == context;
}
void ThisApp::Dump(const char* title) const {
    const QXContext* const its = QXContext::Find(context);
    DbgMsg(kDPrintf) << (title ? title : "ThisApp*") << ": ThisApp=" << DbgFmtPtr(this) << ";\t\""
                     << (its ? its->GetName().c_str() : "") << "\";\tm_selfRef=" << DbgFmtHex("0x%08x", selfRefnum)
                     << ";\tnumOpenAppRefs=" << NumOpenAppRefs(*this) << ";";
}

AppServerExec* GetAppServerExec() {
    static class final : public AppServerExec {
        bool FindContext(uint32_t applicationRef, uint64_t* context) override {
            const Held<AppRefCore> application = ResolveQXAppRef(applicationRef);
            if (application) *context = application->context;
            return bool(application);
        }
        MgErr FindControlType(uint32_t controlRef, TDImpPtr* type) override {
            const Held<QXObjRef> ref = ResolveQXObjRef(controlRef);
            const BasicObject* const object = ref ? ref->GetObject() : nullptr;
            if (!object) return kErrNoObjRef;
            *type = ObjGetTDR(object);
            return *type ? kErrNone : kErrBadArg;
        }
        void FinishNativeCall(uint32_t viRef) override { VIRefFinishNativeCall(viRef); }
    } server;
    return &server;
}
