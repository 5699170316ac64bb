// How the VIs of a context are run, paused and stopped: what the buttons of their windows do, and what others ask for
// on behalf of the user. Each context has a behaviour; those of other machines derive from this machine's and replace
// single operations. UI thread only.
#pragma once
#include <iosfwd>  // names std::string
#include <memory>

#include "mgcore/MgTypes.h"

class QXContext;
class VirtualInstrument;

class TargetExecBehavior {
public:
    virtual ~TargetExecBehavior() = default;

    // When a context gets it, and loses it. 55: it goes on in the background.
    virtual MgErr Init(QXContext* owner, uint32_t flags) = 0;
    virtual MgErr Uninit() = 0;
    // To the machine that runs it. reason: why not; null: the errors of the context get it.
    virtual bool CanDownloadApp(VirtualInstrument& vi, std::string* reason) = 0;
    virtual MgErr DownloadApp(VirtualInstrument& vi) = 0;

    // The buttons. 1000: the state of the VI doesn't allow it; 1003: it is broken; 1035: it cannot run by itself; 53:
    // it has no debugger.
    virtual MgErr CheckRunCommand(VirtualInstrument& vi) = 0;
    // Run. A call that is suspended is run by hand.
    virtual MgErr RunVI(VirtualInstrument& vi, bool opensPanel) = 0;
    // Run again and again, or not any more. The caller of a suspended VI goes on.
    virtual MgErr RunVIContinuously(VirtualInstrument& vi) = 0;
    virtual MgErr AbortVI(VirtualInstrument& vi, bool waits) = 0;  // with all that called it
    virtual MgErr PauseVI(VirtualInstrument& vi) = 0;              // at its next node, or no more
    virtual MgErr ContinueVI(VirtualInstrument& vi) = 0;           // when it is paused

    // What they come down to.
    virtual MgErr Start(VirtualInstrument& vi) = 0;
    virtual MgErr Resume(VirtualInstrument& vi) = 0;
    virtual MgErr Retry(VirtualInstrument& vi) = 0;
    virtual MgErr ResetChecked(VirtualInstrument& vi, bool waits) = 0;  // aborts what the VI itself runs
    virtual void Reset(VirtualInstrument& vi, bool waits) = 0;

    // The machine.
    virtual bool IsEmbeddedTarget() const = 0;
    virtual bool IsRTHostSide() const = 0;
    virtual bool RunsLocally() const = 0;
    virtual bool CanExecute() const = 0;
};

class DefaultExecBehavior : public TargetExecBehavior {  // of this machine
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

class VirtualTargetExecBehavior : public DefaultExecBehavior {  // of a machine that cannot be reached: runs nothing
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

// Nobody hears any more how a run on another machine goes on: here it has ended. The VI may be gone afterwards.
void EndRunElsewhere(VirtualInstrument& vi);

TargetExecBehavior& ExecBehaviorOf(const VirtualInstrument& vi);  // that of its context; this machine's without one
// Null: as on this machine. Programs that run have been ended then, or end a little later: 55. An error leaves the
// context with that of this machine. 43: it got another one while this one waited for its machine.
MgErr SetTargetExecBehavior(QXContext& context, std::unique_ptr<TargetExecBehavior> behavior, uint32_t flags = 0);
void ResetTestSet(uint64_t context);  // ends what runs in it
