// Requests that wait here for a viewer's answer: a program waits for a dialog or menu on the viewer's screen, or a call
// for the panel of its subVI. The viewer gets a number with the request, and sends it back with the answer. On the UI
// thread.
#pragma once
#include <memory>

#include "mgcore/CookieManager.h"
#include "qxrt/BrowserPlugin.h"

class FPAsyncRef {
public:
    enum Kind : uint32_t { kDialog, kSubVI, kMenu, kOther };  // each kind of answer message serves one kind of request
    FPAsyncRef(Kind itsKind, uint64_t itsOwner) : kind(itsKind), owner(itsOwner) {}
    virtual ~FPAsyncRef() = default;
    FPAsyncRef(const FPAsyncRef&) = delete;
    FPAsyncRef& operator=(const FPAsyncRef&) = delete;

    virtual void Complete() = 0;                     // called once: the answer has come, or never will
    virtual void Cancel() { m_isCancelled = true; }  // whoever waited has gone
    bool IsCancelled() const { return m_isCancelled; }

    const Kind kind;
    uint64_t owner;       // the VI key that the request ends with
    int32_t answer = -1;  // a dialog's answer; negative: none

private:
    bool m_isCancelled = false;
};

class FPAsyncRefList {
public:
    FPAsyncRefList() = default;
    ~FPAsyncRefList();  // completes all requests
    FPAsyncRefList(const FPAsyncRefList&) = delete;
    FPAsyncRefList& operator=(const FPAsyncRefList&) = delete;

    // Answers the number; 0: without memory, and the request has been completed.
    uint32_t Add(std::unique_ptr<FPAsyncRef> request);
    // Null: no request of that kind has the number.
    std::unique_ptr<FPAsyncRef> Take(uint32_t cookie, FPAsyncRef::Kind kind);
    std::unique_ptr<FPAsyncRef> Take(const FPAsyncRef* request);
    void CompleteAll(uint64_t owner = 0);  // owner 0: the requests of all owners
    uint32_t Count() const;

private:
    CookieJar<FPAsyncRef*> m_jar;  // owns the requests
};
