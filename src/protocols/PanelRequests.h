// What waits here for a viewer's answer: a program for a dialog or a menu on the viewer's screen, a call for the panel
// of its subVI. The viewer is told a number, and sends it back. On the UI thread.
#pragma once
#include <memory>

#include "mgcore/CookieManager.h"
#include "qxrt/BrowserPlugin.h"

class FPAsyncRef {
public:
    enum Kind : uint32_t { kDialog, kSubVI, kMenu, kOther };  // each message answers requests of one kind
    FPAsyncRef(Kind itsKind, uint64_t itsOwner) : kind(itsKind), owner(itsOwner) {}
    virtual ~FPAsyncRef() = default;
    FPAsyncRef(const FPAsyncRef&) = delete;
    FPAsyncRef& operator=(const FPAsyncRef&) = delete;

    virtual void Complete() = 0;                     // the answer is here, or there will be none; once
    virtual void Cancel() { m_isCancelled = true; }  // who waited has gone
    bool IsCancelled() const { return m_isCancelled; }

    const Kind kind;
    uint64_t owner;       // what it goes with
    int32_t answer = -1;  // of a dialog; negative: none

private:
    bool m_isCancelled = false;
};

class FPAsyncRefList {
public:
    FPAsyncRefList() = default;
    ~FPAsyncRefList();  // completes them
    FPAsyncRefList(const FPAsyncRefList&) = delete;
    FPAsyncRefList& operator=(const FPAsyncRefList&) = delete;

    uint32_t Add(std::unique_ptr<FPAsyncRef> request);  // its number; 0: no memory, and it has been completed
    std::unique_ptr<FPAsyncRef> Take(uint32_t cookie, FPAsyncRef::Kind kind);  // null: there is none of that kind
    std::unique_ptr<FPAsyncRef> Take(const FPAsyncRef* request);
    void CompleteAll(uint64_t owner = 0);  // 0: of all
    uint32_t Count() const;

private:
    CookieJar<FPAsyncRef*> m_jar;  // owned
};
