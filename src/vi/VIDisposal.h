// How VIs leave memory. One that nobody needs any more may go: whoever needs a VI holds it, or has its panel open, or
// it runs, or others in memory call it. UI thread only, but where a line says otherwise.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class VirtualInstrument;

// Holds a VI in memory (false), or lets it go. Any thread. The holds after that; -1: there was none to let go.
int32_t SetPurgeability(VirtualInstrument& vi, bool purgeable);
bool IsPurgeable(const VirtualInstrument& vi);  // nobody holds it

class VIHold {  // for the length of a scope
public:
    explicit VIHold(VirtualInstrument& vi) : m_vi(vi) { SetPurgeability(vi, false); }
    ~VIHold() { SetPurgeability(m_vi, true); }
    VIHold(const VIHold&) = delete;
    VIHold& operator=(const VIHold&) = delete;

private:
    VirtualInstrument& m_vi;
};

bool CanPurgeVI(const VirtualInstrument& vi);  // nobody needs it; callers don't count here
bool CloseVI(VirtualInstrument& vi);           // as TryClose of linker/CloseOperation.h
// Later, unless somebody needs it then; any thread. Until then it stays.
void PostCloseVI(VirtualInstrument& vi);

bool RunsForNobody(const VirtualInstrument& vi);  // nobody holds it, but it runs by itself
void AbortAndCloseVI(VirtualInstrument& vi);      // the latter when its run has ended

// Whoever holds them: ends their runs, and closes them with what only they kept in memory. False: some stay, because
// others call them, or their code does not end.
bool DisposeInstruments(const std::vector<VirtualInstrument*>& vis);
bool DisposeInstrument(VirtualInstrument& vi);

// Closes what nobody needs any more, neither itself nor through others that call it; in all contexts without one.
void PurgeTestSet(uint64_t context = 0);
void PostPurgeTestSet();                // later, in all of them
bool CleanUpTestSet(uint64_t context);  // disposes of all that is in a context

// For the close operation, which knows what may go.
bool IsVIInUse(const VirtualInstrument& vi);                   // runs, or is reserved for running; it or a clone
void AbortVIRuns(const std::vector<VirtualInstrument*>& vis);  // with those that call them; they end later
// Calls the clean-up procedures that programs registered for them, and frees them with all that they have. When it
// throws, because memory has run out, nothing has happened.
void FreeInstruments(const std::vector<VirtualInstrument*>& vis);
