// Jars with values of classes, for which hosts hold cookies: see also the public header. Any thread.
#pragma once
#include "qxrt/ClassCookies.h"
#include "tdcore/TDImpPtr.h"

class ClassJar {
public:
    ClassJar();  // throws when memory runs out
    ~ClassJar() { Close(); }
    ClassJar(const ClassJar&) = delete;
    ClassJar& operator=(const ClassJar&) = delete;
    void Close();  // releases the values, and refuses new ones
    MagicCookieJar Get() const { return m_jar; }

private:
    const MagicCookieJar m_jar;
};

// That of the functions for hosts, while the classes' service runs.
MagicCookieJar GetSafeClassJar();  // the jar of the functions for hosts; null unless the service of classes runs
void CreateSafeClassJar();
void DisposeSafeClassJar();
// See qxrt/Hosts.h. kErrNotSupported when there is no safe jar.
MgErr AddInstancesToSafeJar(UDClassInst** const* values, int32_t count, int32_t take, MagicCookie* cookies);
// Moves the value from the jar into the variable, or copies it. The cookie becomes 0.
MgErr TakeInstanceFromSafeJar(MagicCookie* cookie, bool take, UDClassInst** value);
MgErr ReleaseSafeJarCookies(CountedCookieHandle cookies);
MgErr CheckInstanceClass(UDClassInst** value, const TDImpPtr& expected);
