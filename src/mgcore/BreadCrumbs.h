// What the UI thread is doing, from the outermost to the innermost: a report of a failure lists it. Whoever begins
// something worth knowing has one on its stack until that ends.
#pragma once
#include "mgcore/Path.h"

class StringOutput;

class DbgInfoBreadCrumb {
public:
    virtual void DumpCrumb(StringOutput& out) const = 0;  // a line
    DbgInfoBreadCrumb(const DbgInfoBreadCrumb&) = delete;
    DbgInfoBreadCrumb& operator=(const DbgInfoBreadCrumb&) = delete;

protected:
    DbgInfoBreadCrumb();  // on other threads it isn't listed
    ~DbgInfoBreadCrumb();

private:
    friend void DumpBreadCrumbs(StringOutput& out);
    DbgInfoBreadCrumb* m_outer = nullptr;
};

void DumpBreadCrumbs(StringOutput& out);  // the innermost first; nothing on other threads
// With its path, or else with a text that names it; both may be null.
void FormatBreadCrumbLine(StringOutput& out, Path path, const char* name, const char* label);
