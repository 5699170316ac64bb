// One operation for each class of type descriptor. A descriptor's Accept calls the operation of its class, the writable
// one while it may still be changed. Derive from TDVisitor and override what matters: an operation that is not
// overridden calls that of the next more general class, down to VisitTD.
#pragma once
#include "tdcore/TDImpPtr.h"
#include "tdcore/TDOMIdPtr.h"

class ITDVisitor {
public:
#define TD_VISIT(name, type, general) virtual void Visit##name(const TDRead<type>& td) = 0;
#define TD_VISIT_ID(name, type, general) virtual void Visit##name(const TDOMIdRead<type>& id) = 0;
    virtual void VisitTD(const TDRead<TDImp>& td) = 0;
    TD_VISITED(TD_VISIT, TD_VISIT_NOTHING)
    virtual void VisitOMId(const TDOMIdRead<TDOMIdImp>& id) = 0;
    TD_VISITED(TD_VISIT_NOTHING, TD_VISIT_ID)
#undef TD_VISIT
#undef TD_VISIT_ID
#define TD_VISIT(name, type, general) virtual void VisitWritable##name(const TDWrite<type>& td) = 0;
#define TD_VISIT_ID(name, type, general) virtual void VisitWritable##name(const TDOMIdWrite<type>& id) = 0;
    virtual void VisitWritableTD(const TDWrite<TDImp>& td) = 0;
    TD_VISITED(TD_VISIT, TD_VISIT_NOTHING)
    virtual void VisitWritableOMId(const TDOMIdWrite<TDOMIdImp>& id) = 0;
    TD_VISITED(TD_VISIT_NOTHING, TD_VISIT_ID)
#undef TD_VISIT
#undef TD_VISIT_ID

protected:
    ~ITDVisitor() = default;  // visitors live on the stack
};

class TDVisitor : public ITDVisitor {
public:
#define TD_VISIT(name, type, general)              \
    void Visit##name(const TDRead<type>&) override; \
    void VisitWritable##name(const TDWrite<type>&) override;
#define TD_VISIT_ID(name, type, general)               \
    void Visit##name(const TDOMIdRead<type>&) override; \
    void VisitWritable##name(const TDOMIdWrite<type>&) override;
    TD_VISITED(TD_VISIT, TD_VISIT_ID)
#undef TD_VISIT
#undef TD_VISIT_ID
    void VisitWritableTD(const TDWrite<TDImp>& td) override;
    void VisitOMId(const TDOMIdRead<TDOMIdImp>&) override {}
    void VisitWritableOMId(const TDOMIdWrite<TDOMIdImp>& id) override;

protected:
    ~TDVisitor() = default;
};

// The body of a descriptor's Accept: TD_ACCEPT(TDClusterImp, Cluster)
#define TD_ACCEPT(type, name)                                     \
    void type::Accept(ITDVisitor& visitor) {                      \
        if (IsInterned())                                         \
            visitor.Visit##name(TDRead<type>::Unchecked(this));   \
        else                                                      \
            visitor.VisitWritable##name(TDWrite<type>::Unchecked(this)); \
    }
// The same for ids.
#define TD_ACCEPT_ID(type, name)                                  \
    void type::Accept(ITDVisitor& visitor) {                      \
        if (IsCanonical())                                        \
            visitor.Visit##name(TDOMIdRead<type>::Unchecked(this)); \
        else                                                      \
            visitor.VisitWritable##name(TDOMIdWrite<type>::Unchecked(this)); \
    }
