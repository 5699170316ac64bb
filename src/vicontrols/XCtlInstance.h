// What a control made of VIs has while its library is in memory, and the requests of programs for properties and
// methods of the library. Those are VIs, too: the program sleeps while one runs.
#pragma once
#include <deque>
#include <functional>
#include <memory>
#include <vector>

#include "abilities/InterfaceLinkObj.h"
#include "heapobjs/KeptObjects.h"
#include "heapobjs/PropCall.h"
#include "server/GInterface.h"
#include "server/References.h"

class DIdereda;

class XCtlRequest final : public AsyncRef {
public:
    // entries: belong to the program. For a property its value, for a method the answer and the parameters.
    // waitsForLook: the request ends only when the control shows the change.
    XCtlRequest(uint32_t id, PropEntry* entries, int32_t count, bool isMethod, bool waitsForLook)
        : AsyncRef(nullptr),
          m_id(id),
          m_entries(entries),
          m_count(count),
          m_isMethod(isMethod),
          m_waitsForLook(waitsForLook) {}
    const char* GetClassName() const override { return "ProxyObjMethAsyncRef"; }
    void UserCancel() override;      // the one who waited has gone, and the entries with him
    MgErr Start(DIdereda& control);  // calls the library's VI; the request ends by itself unless this fails
    void End(MgErr err);

private:
    struct Call;
    MgErr Prepare(DIdereda& control, Call* call) const;
    MgErr PrepareProperty(DIdereda& control, Call* call) const;
    MgErr PrepareMethod(DIdereda& control, Call* call) const;
    MgErr TakeError(const QXDataPtr& cluster);
    void TakeResults(const Call& call, DIdereda* control, MgErr err);
    bool IsWanted() const { return !m_isCancelled; }

    const uint32_t m_id;
    PropEntry* const m_entries;
    const int32_t m_count;
    const bool m_isMethod, m_waitsForLook;
    bool m_isCancelled = false;
    Held<VIRef> m_running;  // by which the library's VI is called for this request
};

class XCtlInstance {
public:
    explicit XCtlInstance(XCtlInterfaceLinkObj& library) : library(library), interface(GInterface::Of(library)) {}
    ~XCtlInstance();
    XCtlInstance(const XCtlInstance&) = delete;
    XCtlInstance& operator=(const XCtlInstance&) = delete;

    XCtlInterfaceLinkObj& library;
    const std::shared_ptr<GInterface> interface;
    QXDataPtr state;  // how the control looks, in a type that the library defines
    uint32_t changes = 0;
    // The facade has to be called, perhaps only for events that wait there.
    bool isTold = false;
    bool isOperated = false;  // the user has done something in the facade since its last call began
    // By which a VI of the library is called now; all else has to wait. Null for none.
    Held<VIRef> running;
    const ObjectHeap* panelWithEvents = nullptr;  // set when events came while the facade ran
    bool isInitialised = false;                   // the library has made the state
    const QXDataPtr* answer = nullptr;            // a new value from the facade, while the control takes it
    std::deque<Held<XCtlRequest>> requests;
    std::vector<Held<XCtlRequest>> shown;  // requests that end when the facade has been called
};

// Calls a VI of the control's library: that of a reference, or any. `ended` comes on the UI thread unless this fails.
// It gets null when the control has gone, or has begun anew with its library.
using XCtlCallEnded = std::function<void(DIdereda* control, MgErr err)>;
MgErr StartXCtlCall(DIdereda& control, uint32_t viRefnum, const VICallParams& params, XCtlCallEnded ended);
MgErr StartXCtlCall(DIdereda& control, VirtualInstrument& vi, const VICallParams& params, XCtlCallEnded ended);

DIdereda* WithLibrary(const KeptObject& kept);                        // null when the control or its library has gone
void FillContainerState(DIdereda& control, const QXLocalValue& out);  // tells the library's VIs about the control
