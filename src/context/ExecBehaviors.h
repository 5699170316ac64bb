// Runs, pauses and stops the VIs of a context: for the buttons of their windows, and for code that acts for the user.
// Each context has a behavior. Those for other machines derive from that for this machine, and replace single
// operations. For the UI thread.
#pragma once
#include <iosfwd>  // for std::string
#include <memory>

#include "mgcore/MgTypes.h"

class QXContext;
class VirtualInstrument;

class TargetExecBehavior {
public:
    virtual ~TargetExecBehavior() = default;

    // Called when a context gets the behavior, and when it loses it. kErrInProgress: Init continues in the background.
    virtual MgErr Init(QXContext* owner, uint32_t flags) = 0;
    virtual MgErr Uninit() = 0;
    // Functions for sending a VI to its machine. reason: receives why that is impossible; null: the context's errors
    // get it.
    virtual bool CanDownloadApp(VirtualInstrument& vi, std::string* reason) = 0;
    virtual MgErr DownloadApp(VirtualInstrument& vi) = 0;

    // The operations of the buttons. kErrNotInThisState: the VI's state doesn't allow it; kErrNotExecutable: the VI is
    // broken; kErrVIKind: it can't run by itself; kErrNotSupported: there is no debugger.
    virtual MgErr CheckRunCommand(VirtualInstrument& vi) = 0;
    // The Run button. Runs a suspended call by hand.
    virtual MgErr RunVI(VirtualInstrument& vi, bool opensPanel) = 0;
    // The button for running repeatedly, or for ending that. For a suspended VI, continues its caller.
    virtual MgErr RunVIContinuously(VirtualInstrument& vi) = 0;
    virtual MgErr AbortVI(VirtualInstrument& vi, bool waits) = 0;  // also aborts all of its callers
    virtual MgErr PauseVI(VirtualInstrument& vi) = 0;              // pauses the VI at its next node, or cancels that
    virtual MgErr ContinueVI(VirtualInstrument& vi) = 0;           // continues a paused VI

    // The basic operations behind the buttons.
    virtual MgErr Start(VirtualInstrument& vi) = 0;
    virtual MgErr Resume(VirtualInstrument& vi) = 0;
    virtual MgErr Retry(VirtualInstrument& vi) = 0;
    virtual MgErr ResetChecked(VirtualInstrument& vi, bool waits) = 0;  // aborts the programs that the VI itself runs
    virtual void Reset(VirtualInstrument& vi, bool waits) = 0;

    // Properties of the machine.
    virtual bool IsEmbeddedTarget() const = 0;
    virtual bool IsRTHostSide() const = 0;
    virtual bool RunsLocally() const = 0;
    virtual bool CanExecute() const = 0;
};

class DefaultExecBehavior : public TargetExecBehavior {  // for this machine
public:
    MgErr Init(QXContext* owner, uint32_t flags) override;
    MgErr Uninit() override;
    bool CanDownloadApp(VirtualInstrument& vi, std::string* reason) override;
    MgErr DownloadApp(VirtualInstrument& vi) override;
    MgErr CheckRunCommand(VirtualInstrument& vi) override;
    MgErr RunVI(VirtualInstrument& vi, bool opensPanel) override;
    MgErr RunVIContinuously(VirtualInstrument& vi) override;
    MgErr AbortVI(VirtualInstrument& vi, bool waits) override;
    MgErr PauseVI(VirtualInstrument& vi) override;
    MgErr ContinueVI(VirtualInstrument& vi) override;
    MgErr Start(VirtualInstrument& vi) override;
    MgErr Resume(VirtualInstrument& vi) override;
    MgErr Retry(VirtualInstrument& vi) override;
    MgErr ResetChecked(VirtualInstrument& vi, bool waits) override;
    void Reset(VirtualInstrument& vi, bool waits) override;
    bool IsEmbeddedTarget() const override { return false; }
    bool IsRTHostSide() const override { return false; }
    bool RunsLocally() const override { return true; }
    bool CanExecute() const override { return true; }

protected:
    QXContext* m_owner = nullptr;
};

class VirtualTargetExecBehavior : public DefaultExecBehavior {  // for a machine that can't be reached; runs nothing
public:
    MgErr DownloadApp(VirtualInstrument& vi) override;
    MgErr CheckRunCommand(VirtualInstrument& vi) override;
    MgErr Start(VirtualInstrument& vi) override;
    MgErr Resume(VirtualInstrument&) override { return kErrNone; }
    void Reset(VirtualInstrument& vi, bool waits) override;
    bool IsRTHostSide() const override { return true; }
    bool RunsLocally() const override { return false; }
    bool CanExecute() const override { return false; }
};

// Ends a run on another machine for this one, after the connection is lost. The VI may be deleted by that.
void EndRunElsewhere(VirtualInstrument& vi);

// Finds the behavior of the VI's context, or else the one for this machine.
TargetExecBehavior& ExecBehaviorOf(const VirtualInstrument& vi);
// Sets the behavior of a context; null: the one for this machine. Running programs are ended, or will end a little
// later: 55. After an error, the context has the behavior for this machine. kErrCancelled: another behavior was set
// while this one was connecting.
MgErr SetTargetExecBehavior(QXContext& context, std::unique_ptr<TargetExecBehavior> behavior, uint32_t flags = 0);
void ResetTestSet(uint64_t context);  // ends all programs of the context
