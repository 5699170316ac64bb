// What a control made of VIs has while its library is in memory, and the requests of programs for properties and
// methods of the library. Those are VIs, too: the program sleeps while one runs.
#pragma once
#include <deque>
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
    XCtlRequest(AppRefCore* application, uint32_t id, PropEntry* entries, int32_t count, bool isMethod)
        : AsyncRef(application), m_id(id), m_entries(entries), m_count(count), m_isMethod(isMethod) {}
    const char* GetClassName() const override { return "ProxyObjMethAsyncRef"; }
    void UserCancel() override;  // the one who waited has gone, and the entries with him
    // *isSlow: the program is told of the end only when the control shows the change. The control or its library may go
    // meanwhile.
    MgErr Run(const KeptObject& control, bool* isSlow);
    void End(MgErr err) { Finish(err, errorText); }

private:
    struct Call;
    MgErr Prepare(DIdereda& control, Call* call) const;
    MgErr PrepareProperty(DIdereda& control, Call* call) const;
    MgErr PrepareMethod(DIdereda& control, Call* call) const;
    MgErr TakeError(const QXDataPtr& cluster);
    bool IsWanted() const { return !m_isCancelled; }

    const uint32_t m_id;
    PropEntry* const m_entries;
    const int32_t m_count;
    const bool m_isMethod;
    bool m_isCancelled = false;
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
    bool isWaiting = false;                       // a call has been scheduled
    bool isCalled = false;                        // a VI of the library runs; changes have to wait
    const ObjectHeap* panelWithEvents = nullptr;  // set when events came during the call
    bool isInitialised = false;                   // the library has made the state
    const QXDataPtr* answer = nullptr;            // a new value from the facade, while the control takes it
    std::deque<Held<XCtlRequest>> requests;
    std::vector<Held<XCtlRequest>> shown;  // requests that end when the facade has been called
};

DIdereda* WithLibrary(const KeptObject& kept);                        // null when the control or its library has gone
void FillContainerState(DIdereda& control, const QXLocalValue& out);  // tells the library's VIs about the control
