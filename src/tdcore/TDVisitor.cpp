// Each operation calls that of the next more general class.
#include "tdcore/ITDVisitor.h"

#include "tdcore/TDOMIdImp.h"

namespace {
// The class for each operation's name.
using KindTD = TDImp;
using KindOMId = TDOMIdImp;
// TD_VISIT gets the more general class only as a name, so these aliases let it form the type from
// that name. Names that are no other's general class leave their alias unused. KindTD and KindOMId
// are the roots, which have no entry in the list.
#define TD_KIND(name, type, general) using Kind##name [[maybe_unused]] = type;
TD_VISITED(TD_KIND, TD_KIND)
#undef TD_KIND
}  // namespace

// Passes the same object on under its more general type, step by step until an override takes it
// or VisitTD is reached. A writable visit first falls back to the reading visit of its own class,
// so a visitor that only reads needs no writable overrides.
#define TD_VISIT(name, type, general)                                                                                \
    void TDVisitor::Visit##name(const TDRead<type>& td) {                                                            \
        Visit##general(TDRead<Kind##general>::Unchecked(td.TDImpPtr::Get()));                                        \
    }                                                                                                                \
    void TDVisitor::VisitWritable##name(const TDWrite<type>& td) {                                                   \
        Visit##name(TDRead<type>::Unchecked(td.TDImpPtr::Get()));                                                    \
    }
// The same chain for ids, which ends at VisitOMId instead of VisitTD.
#define TD_VISIT_ID(name, type, general)                                                                             \
    void TDVisitor::Visit##name(const TDOMIdRead<type>& id) {                                                        \
        Visit##general(TDOMIdRead<Kind##general>::Unchecked(id.TDOMIdImpPtr::Get()));                                \
    }                                                                                                                \
    void TDVisitor::VisitWritable##name(const TDOMIdWrite<type>& id) {                                               \
        Visit##name(TDOMIdRead<type>::Unchecked(id.TDOMIdImpPtr::Get()));                                            \
    }
TD_VISITED(TD_VISIT, TD_VISIT_ID)

void TDVisitor::VisitWritableTD(const TDWrite<TDImp>& td) { VisitTD(td); }
// A root has no more general class to call, so its writable visit goes straight to the reading
// one.
void TDVisitor::VisitWritableOMId(const TDOMIdWrite<TDOMIdImp>& id) { VisitOMId(id); }
