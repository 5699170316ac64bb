// Notes of what the UI thread is doing, from the outermost to the innermost step. Reports of failures list them. Code
// that does something worth knowing keeps one on its stack.
#pragma once
#include "mgcore/Path.h"

class StringOutput;

class DbgInfoBreadCrumb {
public:
    virtual void DumpCrumb(StringOutput& out) const = 0;  // writes one line
    DbgInfoBreadCrumb(const DbgInfoBreadCrumb&) = delete;
    DbgInfoBreadCrumb& operator=(const DbgInfoBreadCrumb&) = delete;

protected:
    DbgInfoBreadCrumb();  // not listed when another thread makes it
    ~DbgInfoBreadCrumb();

private:
    friend void DumpBreadCrumbs(StringOutput& out);
    DbgInfoBreadCrumb* m_outer = nullptr;
};

void DumpBreadCrumbs(StringOutput& out);  // the innermost first; nothing on other threads
// Writes the path, or the name without one; both may be null.
void FormatBreadCrumbLine(StringOutput& out, Path path, const char* name, const char* label);
