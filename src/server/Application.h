// This application, as one of its contexts knows it. All requests to it, to its VIs and to the objects on their panels
// come through here: ThisApp decides whether they are allowed, and prepares the VI. Other files do the work of the
// properties and methods.
#pragma once
#include "server/References.h"

class ThisApp final : public AppRefCore {
public:
    explicit ThisApp(uint64_t itsContext) : AppRefCore(itsContext) {}

    MgErr OpenVIRefByName(const QualifiedName& name, OpenRequest& request) override;
    MgErr OpenVIRefByPath(Path path, OpenRequest& request) override;
    MgErr VIAttrVector(VIRef& ref, VectorRequest& request) override;
    MgErr AppAttrVector(uint32_t refnum, VectorRequest& request) override;
    MgErr VIDoMethod(VIRef& ref, MethodRequest& request) override;
    MgErr AppDoMethod(uint32_t refnum, MethodRequest& request) override;
    MgErr GetObjRef(FindObjRequest& request) override;
    MgErr ReleaseAppRef(uint32_t refnum) override;
    MgErr ReleaseVIRef(VIRef& ref) override;
    void NoteAppRefsGone() override;
    MgErr ReleaseObjRef(QXObjRef& ref) override;
    MgErr ReleaseObjRefCore(QXObjRef& ref) override;
    MgErr ObjAttrVector(QXObjRef& ref, VectorRequest& request) override;
    MgErr ObjDoMethod(QXObjRef& ref, MethodRequest& request) override;
    MgErr ObjRefTypeCast(QXObjRef& ref, CastRequest& request) override;
    MgErr VIRefTypeCast(VIRef& ref, CastRequest& request) override;
    MgErr ReleaseProjRef(uint32_t refnum, bool) override;
    MgErr ProjAttrVector(uint32_t refnum, VectorRequest& request) override;
    MgErr ProjDoMethod(uint32_t refnum, MethodRequest& request) override;
    MgErr ProjRefTypeCast(uint32_t refnum, CastRequest& request) override;
    MgErr ReleaseTargetRef(uint32_t refnum, bool) override;
    MgErr TargetAttrVector(uint32_t refnum, VectorRequest& request) override;
    MgErr TargetDoMethod(uint32_t refnum, MethodRequest& request) override;
    MgErr TargetRefTypeCast(uint32_t refnum, CastRequest& request) override;
    bool IsSameApp(const AppRefCore& other) const override;
    bool IsLocal() const override { return true; }
    void Dump(const char* title) const override;
};

void ClearAnswers(PropEntry* entries, int32_t count);  // call it when a request has failed: nobody sees half an answer
// True: the value belongs to the program, and so do references in it.
bool IsValueProperty(const PropEntry& entry);

// Whether the settings allow other machines to use the VI.
bool IsExportedVI(uint64_t context, const std::string& name, Path path);

// Whether a reference of the source type can be taken for one of the target type: the classes are the same, or the
// target's class is an ancestor of the source's.
bool TypeCastCompatible(const TDImpPtr& target, const TDImpPtr& source);
