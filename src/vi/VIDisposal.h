// How VIs leave memory. A VI may go when nobody needs it: when nobody holds it, its panel is closed, it doesn't run,
// and no other VI in memory calls it. UI thread only, unless a line says otherwise.
#pragma once
#include <vector>

#include "mgcore/MgTypes.h"

class VirtualInstrument;

// Holds a VI in memory (purgeable false), or releases it again. Any thread. Answers how many holds there are now; -1:
// there was none to release.
int32_t SetPurgeability(VirtualInstrument& vi, bool purgeable);
bool IsPurgeable(const VirtualInstrument& vi);  // nobody holds the VI

class VIHold {  // holds a VI for the length of a scope
public:
    explicit VIHold(VirtualInstrument& vi) : m_vi(vi) { SetPurgeability(vi, false); }
    ~VIHold() { SetPurgeability(m_vi, true); }
    VIHold(const VIHold&) = delete;
    VIHold& operator=(const VIHold&) = delete;

private:
    VirtualInstrument& m_vi;
};

bool CanPurgeVI(const VirtualInstrument& vi);  // nobody needs the VI, apart from its callers
bool CloseVI(VirtualInstrument& vi);           // see TryClose of linker/CloseOperation.h
// Closes the VI later, unless somebody needs it then. Any thread. Until then the VI stays in memory.
void PostCloseVI(VirtualInstrument& vi);

bool RunsForNobody(const VirtualInstrument& vi);  // nobody holds the VI, but it runs by itself
void CloseVIAfterRun(VirtualInstrument& vi);
void AbortAndCloseVI(VirtualInstrument& vi);
void EndRunForNobodyLater(VirtualInstrument& vi);  // one that nobody sees any more, or could end

// Ends the runs of VIs, and closes them even if they are held, with all that only they kept in memory. False: some
// stay, because others call them, or their code doesn't end.
bool DisposeInstruments(const std::vector<VirtualInstrument*>& vis);
bool DisposeInstrument(VirtualInstrument& vi);

// Closes all VIs that nobody needs, neither directly nor through their callers. Context 0: in all contexts.
void PurgeTestSet(uint64_t context = 0);
void PostPurgeTestSet();                // later, in all contexts
bool CleanUpTestSet(uint64_t context);  // disposes of everything in the context

// The following are for the close operation, which decides what may go.
bool IsVIInUse(const VirtualInstrument& vi);                   // the VI or a clone runs, or is reserved for running
void AbortVIRuns(const std::vector<VirtualInstrument*>& vis);  // also aborts their callers; the runs end later
// Calls the VIs' clean-up procedures, and frees the VIs with all that they have. If it throws, because memory has run
// out, nothing has happened.
void FreeInstruments(const std::vector<VirtualInstrument*>& vis);
