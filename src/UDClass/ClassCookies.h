// Jars of values of classes, which hosts hold by cookies: see also the public header. Any thread.
#pragma once
#include "qxrt/ClassCookies.h"
#include "tdcore/TDImpPtr.h"

class ClassJar {
public:
    ClassJar();  // throws when memory runs out
    ~ClassJar() { Close(); }
    ClassJar(const ClassJar&) = delete;
    ClassJar& operator=(const ClassJar&) = delete;
    void Close();  // its values go, and it is refused from now on
    MagicCookieJar Get() const { return m_jar; }

private:
    const MagicCookieJar m_jar;
};

// That of the functions for hosts, while the classes' service runs.
MagicCookieJar GetSafeClassJar();  // null without it
void CreateSafeClassJar();
void DisposeSafeClassJar();
// See qxrt/Hosts.h. 53 without that jar.
MgErr AddInstancesToSafeJar(UDClassInst** const* values, int32_t count, int32_t take, MagicCookie* cookies);
// The variable gets the value, which leaves the jar then, or a copy of it. The cookie becomes 0.
MgErr TakeInstanceFromSafeJar(MagicCookie* cookie, bool take, UDClassInst** value);
MgErr ReleaseSafeJarCookies(CountedCookieHandle cookies);
MgErr CheckInstanceClass(UDClassInst** value, const TDImpPtr& expected);
