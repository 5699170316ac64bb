// What a control that is made of VIs has while its library is in memory, and what programs want of that library through
// the control: its own properties and methods. Those are VIs, too, and the program sleeps while one runs.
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
    // The entries are the program's: of a property its value, of a method the answer and the parameters.
    XCtlRequest(AppRefCore* application, uint32_t id, PropEntry* entries, int32_t count, bool isMethod)
        : AsyncRef(application), m_id(id), m_entries(entries), m_count(count), m_isMethod(isMethod) {}
    const char* GetClassName() const override { return "ProxyObjMethAsyncRef"; }
    void UserCancel() override;  // who waited has gone, and its entries
    // *isSlow: the program is to hear of its end when the control shows it. The control or its library may go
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
    QXDataPtr state;  // how the control looks, in the library's own type
    uint32_t changes = 0;
    bool isTold = false;                          // the facade is to be called, maybe only for events that wait there
    bool isWaiting = false;                       // for its turn
    bool isCalled = false;                        // changes wait meanwhile
    const ObjectHeap* panelWithEvents = nullptr;  // that came while it was called
    bool isInitialised = false;                   // its state comes from the library
    const QXDataPtr* answer = nullptr;            // the facade's new value, while the control takes it
    std::deque<Held<XCtlRequest>> requests;
    std::vector<Held<XCtlRequest>> shown;  // end when the facade has been called
};

DIdereda* WithLibrary(const KeptObject& kept);                        // null when the control or its library has gone
void FillContainerState(DIdereda& control, const QXLocalValue& out);  // what its VIs are told of the control
