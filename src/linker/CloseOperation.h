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
    // The first error; the rest is closed all the same. Nothing happens in one that has joined another.
    MgErr Execute();

private:
    const bool m_isOutermost;
    bool m_isExecuted = false;
};
bool IsCloseStateBusy();  // one is under way

// Closes an item unless somebody needs it. True: it has gone; within an operation it goes later.
bool TryClose(LinkObj& object);
bool TryClose(VirtualInstrument& vi);
bool MarkAndClose(VirtualInstrument& vi);  // the same, but first its panel closes
// Whoever holds them, or has their panels open: ends their runs. One that others call stays, and so does one whose code
// does not end. others: libraries and such that go with them unless somebody needs them, and so don't keep them.
bool CloseAnyway(const std::vector<VirtualInstrument*>& vis, const std::vector<LinkObj*>& others = {});
// For a VI that is being freed, as its load has failed: closes what only it has brought into memory. Within an
// operation, which has to end after the VI.
void CloseWhatItUses(const VirtualInstrument& vi);
// What handlers of events ask for: it closes when they have ended. 2 when memory runs out.
MgErr RequestDeferredClose(LinkObj& object);
bool IsDeferredClosePending();

void ForgetClose(const LinkObj& object);  // these two leave memory in another way
void ForgetClose(const VirtualInstrument& vi);
