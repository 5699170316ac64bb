// References by which programs know projects, their items and what belongs to them. What each stands for, and what it
// answers, the makers of the references know. A reference whose object has gone answers 1055. On the UI thread, but for
// releasing and comparing.
#pragma once
#include "server/References.h"

class ProjRef : public ServerRef {
public:
    const Held<AppRefCore> owner;
    const int32_t classId;  // of typedesc/ObjectClasses.h
    uint32_t refnum = 0;
    bool isForCallee = false;  // see RefsForCallee

    virtual bool HasObject() const = 0;
    virtual bool IsSameObject(const ProjRef& other) const = 0;
    virtual MgErr AccessProperty(VectorRequest& request, PropEntry& entry) = 0;
    virtual MgErr DoMethod(MethodRequest& request) = 0;
    virtual int32_t GetObjectClass() const { return classId; }  // which may be a descendant of the reference's
    virtual Held<ProjRef> Duplicate() const { return {}; }      // null: there is no other reference to it
    virtual void Close() {}                                     // nobody has it any more

protected:
    ProjRef(AppRefCore& itsOwner, int32_t itsClass) : ServerRef(Kind::kProject), owner(&itsOwner), classId(itsClass) {}
};

// References that this thread makes meanwhile are, or aren't, for a program that runs inside of a request: what it asks
// of them doesn't wait until that request has ended, which waits for the program. What it gets of them is like them.
class RefsForCallee {
public:
    explicit RefsForCallee(bool on = true);
    ~RefsForCallee();
    RefsForCallee(const RefsForCallee&) = delete;
    RefsForCallee& operator=(const RefsForCallee&) = delete;

private:
    const bool m_before;
};

bool IsProjRefClass(int32_t classId);
uint32_t RegisterProjRef(ProjRef& ref);         // gives it a number, which holds it; 0 when memory runs out
Held<ProjRef> ResolveProjRef(uint32_t refnum);  // null also when its object has gone
