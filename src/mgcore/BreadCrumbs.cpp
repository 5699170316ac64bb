/*
 * Links the crumbs on the UI thread's stack into a list through m_outer, headed by gInnermost:
 * constructing pushes, destroying pops, and a dump walks outwards.
 */
#include "mgcore/BreadCrumbs.h"

#include <utility>

#include "mgcore/DebugStream.h"
#include "mgcore/StringOutput.h"
#include "qxrt/Threads.h"

static DbgInfoBreadCrumb* gInnermost;  // for the UI thread only

DbgInfoBreadCrumb::DbgInfoBreadCrumb() {
    // As long as no start-up thread is known, a crumb stays unlisted without a warning.
    if (ThIsStartUpThread())
        m_outer = std::exchange(gInnermost, this);
    else if (ThGetStartUpThreadID())
        DbgMsg(kDWarnInternal) << "DbgInfoBreadCrumbs should be allocated only in the UI thread.";
}
DbgInfoBreadCrumb::~DbgInfoBreadCrumb() {
    if (!ThIsStartUpThread()) return;
    if (gInnermost != this) DbgMsg(kDWarn) << "DbgInfoBreadCrumbs deallocating out of order";
    // Out of order, the whole list is dropped, because crumbs still linked may lead to the dying
    // one; later crumbs start afresh.
    gInnermost = gInnermost == this ? m_outer : nullptr;
}

void DumpBreadCrumbs(StringOutput& out) {
    if (!ThIsStartUpThread() || !gInnermost) return;
    out.Printf("*** Dumping Bread Crumb Stack ***\n");
    for (const DbgInfoBreadCrumb* crumb = gInnermost; crumb; crumb = crumb->m_outer) crumb->DumpCrumb(out);
    out.Printf("*** End Dump ***\n");
    out.Flush();
}
void FormatBreadCrumbLine(StringOutput& out, Path path, const char* name, const char* label) {
    if (path)
        out.Printf("#** %s: \"%z\"\n", label, path);
    else if (name)
        out.Printf("#** %s: (%s)\n", label, name);
    else
        out.Printf("#   %s\n", label);
}
