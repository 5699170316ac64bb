// Items leave memory together: those that somebody closes, and with them what only they kept there. Whatever else needs
// an item keeps it, with all that it uses: a hold, a run, an open panel, an item that stays.
//
//     AutoCloseOperation closing;          // one within another joins it
//     for (LinkObj* library : unloaded) TryClose(*library);
//     return closing.Execute();            // now; else at the end of the outermost scope
//
// UI thread only.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class LinkObj;
class VirtualInstrument;

class AutoCloseOperation {
public:
    AutoCloseOperation();
    ~AutoCloseOperation();
    AutoCloseOperation(const AutoCloseOperation&) = delete;
    AutoCloseOperation& operator=(const AutoCloseOperation&) = delete;
    // Closes what was asked for. The first error; the other items are closed all the same. Does nothing in an operation
    // that has joined another.
    MgErr Execute();

private:
    const bool m_isOutermost;
    bool m_isExecuted = false;
};
bool IsCloseStateBusy();  // an operation is under way

// Closes an item unless somebody needs it. True: it has gone, or within an operation will go later.
bool TryClose(LinkObj& object);
bool TryClose(VirtualInstrument& vi);
bool MarkAndClose(VirtualInstrument& vi);  // the same, but closes the panel first
// Closes VIs even if somebody holds them or has their panels open, and ends their runs. VIs that others call stay, and
// so do those whose code doesn't end. others: items such as libraries, which don't keep the VIs, and are closed with
// them unless somebody needs them.
bool CloseAnyway(const std::vector<VirtualInstrument*>& vis, const std::vector<LinkObj*>& others = {});
// Closes what only this VI has brought into memory, while it is freed because its load has failed. Call it within an
// operation that ends after the VI is gone.
void CloseWhatItUses(const VirtualInstrument& vi);
// Closes an item when the present event has been handled. Error kErrNoMemory when memory runs out.
MgErr RequestDeferredClose(LinkObj& object);
bool IsDeferredClosePending();

void ForgetClose(const LinkObj& object);  // for items that leave memory in another way; also the next
void ForgetClose(const VirtualInstrument& vi);
