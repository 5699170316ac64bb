/*
 * Follows CallerDataSpace from a data space until there is no caller left, and gives the display
 * names on the way as joined text, as an array or as a debug message, with the running program
 * first and the top caller last.
 */
#include "execsupp/CallChain.h"

#include <new>

#include "execsupp/TextResults.h"
#include "execsys/DSHeader.h"
#include "execsys/EContext.h"
#include "mgcore/DebugStream.h"
#include "vi/VI.h"

std::string CallChainText(DSHeader* dataSpace) {
    std::string chain;
    for (const DSHeader* one = dataSpace; one; one = CallerDataSpace(one)) {
        const std::string name = GetVIDisplayName(one->vi);
        // One nameless program makes the whole answer empty, so that nobody takes a chain with a
        // gap for a complete one.
        if (name.empty()) return {};
        chain += (chain.empty() ? "" : "->") + name;
    }
    return chain;
}

MgErr GetCallChain(DSHeader* dataSpace, LStrArrayHandle* names, int32_t* count, uint32_t* totalLength) try {
    if (count) *count = 0;
    if (totalLength) *totalLength = 0;
    const QE* const element = GetCurrentQE();
    if (!dataSpace || !names || !element || element->owner != dataSpace) return kErrBadArg;
    int32_t depth = 0;
    for (const DSHeader* one = dataSpace; one; one = CallerDataSpace(one)) depth++;
    // The first walk only counts, because the array needs its full size before the second one
    // fills it.
    if (const MgErr err = LStrArraySetSize(names, depth)) return err;
    int32_t place = 0;
    for (const DSHeader* one = dataSpace; one; one = CallerDataSpace(one)) {
        const std::string name = GetVIDisplayName(one->vi);
        if (const MgErr err = SetText(&(**names)->elt[place++], name)) return err;
        if (totalLength) *totalLength += static_cast<uint32_t>(name.size());
    }
    // Set last: after an error count is still 0, though some names may already be there.
    if (count) *count = depth;
    return kErrNone;
} catch (const std::bad_alloc&) {
    return kErrNoMemory;
}

void DPrintfCallChain(const char* label) {
    const QE* const element = GetCurrentQE();
    if (!element) {
        DbgMsg(kDPrintf) << "DPrintfCallChain: no currentQElement!";
        return;
    }
    DbgMsg(kDPrintf) << "DPrintfCallChain: " << (label ? label : "")
                     << " qe.stage=" << DbgFmtHex("0x%08x", element->stage) << "; qe.idx=" << element->index << "   "
                     << CallChainText(element->owner).c_str();
}
