// References by which programs know projects, their items and their other parts. The code that makes a reference knows
// its object, and answers requests to it. A reference whose object has gone answers kErrNoObject. On the UI thread, but
// for releasing and comparing.
#pragma once
#include "server/References.h"

class ProjRef : public ServerRef {
public:
    const Held<AppRefCore> owner;
    const int32_t classId;  // one of typedesc/ObjectClasses.h
    uint32_t refnum = 0;
    bool isForCallee = false;  // see RefsForCallee

    virtual bool HasObject() const = 0;
    virtual bool IsSameObject(const ProjRef& other) const = 0;
    virtual MgErr AccessProperty(VectorRequest& request, PropEntry& entry) = 0;
    virtual MgErr DoMethod(MethodRequest& request) = 0;
    virtual int32_t GetObjectClass() const { return classId; }  // the class may be a descendant of the reference's
    virtual Held<ProjRef> Duplicate() const { return {}; }      // null: the object can have only one reference
    virtual void Close() {}                                     // called when nobody has the reference any more

protected:
    ProjRef(AppRefCore& itsOwner, int32_t itsClass) : ServerRef(Kind::kProject), owner(&itsOwner), classId(itsClass) {}
};

// Marks references that this thread makes meanwhile as those of a program that runs inside of a request, or (off) not.
// That request waits for the program, so requests to these references don't wait until it has ended. References that
// the program gets from them are marked, too.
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
uint32_t RegisterProjRef(ProjRef& ref);         // gives the reference a number, which holds it; 0 when memory runs out
Held<ProjRef> ResolveProjRef(uint32_t refnum);  // null also when the reference's object has gone
