// The host of a real-time target: the line to it, and how the VIs of a context run there.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>

#include "context/Above.h"
#include "context/ContextParts.h"
#include "context/ExecBehaviors.h"
#include "context/QXContext.h"
#include "context/QXTarget.h"
#include "debugger/VIDebugger.h"
#include "execsys/DataSpace.h"
#include "linker/VILinkObj.h"
#include "mgcore/BinData.h"
#include "mgcore/DebugStream.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/Settings.h"
#include "mgcore/Time.h"
#include "network/connect.h"
#include "panel/Above.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelNotices.h"
#include "protocols/RTLines.h"
#include "protocols/RTLog.h"
#include "protocols/RTTargets.h"
#include "protocols/RemoteChannel.h"
#include "protocols/RemoteVI.h"
#include "protocols/ServedVIs.h"
#include "protocols/VIImage.h"
#include "protocols/ViewedPanels.h"
#include "tdcore/QXData.h"
#include "vi/VISet.h"
#include "windows/MainLoop.h"
#include "windows/PostWork.h"

namespace {

constexpr int32_t kConnectMs = 10000;

// What the callback leaves for ConnectTo. It lives on the stack there, so ConnectTo must not
// return while a callback may still come.
struct Connecting {
    bool hasEnded = false;
    MgErr err = kErrNone;
    uint32_t socket = 0;
};
// Waits for the connection, while other work goes on.
MgErr ConnectTo(const NCAddr& peer, uint32_t* socket) {
    constexpr int32_t kTurnMs = 5;
    Connecting its;
    const auto hasConnected = [](const NCEvt* event, uint32_t made) {
        auto* const one = reinterpret_cast<Connecting*>(event->refcon);
        one->socket = made;
        one->err = event->err;
        // Set last, as it tells the waiting loop that the socket and the error are ready.
        one->hasEnded = true;
        return 0;
    };
    MgErr err =
        NCConnectLow(nullptr, &peer, hasConnected, reinterpret_cast<uint64_t>(&its), kConnectMs, socket, 0, nullptr, 0);
    // Only a connection in progress is waited for; otherwise the result is final. The loop has no
    // limit of its own, and relies on the time given to the call above.
    if (err != kErrInProgress) return err;
    while (!its.hasEnded) WorkWhileWaiting(kTurnMs);
    *socket = its.err ? 0 : its.socket;
    return its.err;
}

// Runs the VIs of a context on the target by turning commands into messages over m_link. The link
// is empty before Init, after Uninit and when connecting failed, so the methods test it before
// use.
class RTHostExecBehavior final : public DefaultExecBehavior {
public:
    explicit RTHostExecBehavior(uint32_t port) : m_port(port) {}
    ~RTHostExecBehavior() override {
        // The context is looked up by its number, because it may have gone before its behavior.
        if (const QXContext* const context = QXContext::Find(m_context))
            if (context->Parts().binding) context->Parts().binding->SetState(kCntxtOffline);
    }

    MgErr Init(QXContext* owner, uint32_t flags) override {
        DefaultExecBehavior::Init(owner, flags);
        m_context = owner->GetNumber();
        const QXTarget* const target = FindTargetOf(m_context);
        NCAddr peer = {};
        peer.ip = target ? target->GetIPAddress() : 0;
        peer.port = static_cast<uint16_t>(m_port);
        if (!peer.ip) return kErrBadAddress;
        MgErr err = kErrNone;
        m_link = RTHostConnection::Make(peer, target->GetName(), m_context, &err);
        // Tells CloseSelf that the context depends on this line, so that losing it is reported and
        // the behavior replaced.
        if (m_link) m_link->isInUse = true;
        return err;
    }
    MgErr Uninit() override {
        if (const Held<RTHostConnection> link = std::exchange(m_link, Held<RTHostConnection>())) {
            // Cleared before closing: the user wants this end, and CloseSelf must not treat it as
            // a lost target. m_link is already empty, so calls made meanwhile find no line.
            link->isInUse = false;
            link->Close();
        }
        return kErrNone;
    }

    bool CanDownloadApp(VirtualInstrument& vi, std::string* reason) override {
        LinkObj* const object = vi.GetMasterVI()->linkObj;
        return m_link && object && ValidateItemForDownload(*object, reason) &&
               ValidateDownloadHierarchy(*object, reason);
    }
    MgErr DownloadApp(VirtualInstrument& vi) override {
        // Taken first, since the VI may be closed while the download waits for answers.
        const uint64_t context = ContextOfVI(&vi);
        if (!m_link) return kErrConnectionClosed;
        if (!CanDownloadApp(vi, nullptr)) return kErrNotExecutable;
        const MgErr err = m_link->Download(vi);
        if (err) ReportDownloadLogToContext(context);
        return err;
    }
    MgErr CheckRunCommand(VirtualInstrument& vi) override {
        if (const MgErr err = DefaultExecBehavior::CheckRunCommand(vi)) return err;
        bool isHeld = false;
        if (const MgErr err = RTTargetHoldsVI(vi, &isHeld)) return err;
        return isHeld ? MgErr{kErrNone} : kErrVINotInMemory;
    }
    // Sends the VI first when it has changed here, since the user wants to run it as he sees it. Some rather send it
    // themselves.
    MgErr RunVI(VirtualInstrument& vi, bool opensPanel) override {
        if (const MgErr err = SendWhatHasChanged(vi)) return err;
        return DefaultExecBehavior::RunVI(vi, opensPanel);
    }
    MgErr RunVIContinuously(VirtualInstrument& vi) override {
        // A VI that already runs isn't sent again; the command alone goes to the target.
        if (!(vi.GetExecState() & kVIRuns))
            if (const MgErr err = SendWhatHasChanged(vi)) return err;
        return Command(vi, kRTRunContinuously);
    }
    MgErr AbortVI(VirtualInstrument& vi, bool waits) override {
        const MgErr err = Command(vi, kRTAbort);
        // Waits only for an abort that the target accepted, as otherwise nothing would announce
        // the end.
        if (!err && waits) WaitForEnd(vi);
        return err;
    }
    MgErr PauseVI(VirtualInstrument& vi) override {
        // The debugger is shared first, and if that fails the VI isn't paused here either, so both
        // sides stay in the same state.
        const MgErr err = m_link ? m_link->ShareDebugger(vi) : MgErr{kErrConnectionClosed};
        return err ? err : DefaultExecBehavior::PauseVI(vi);
    }
    MgErr ContinueVI(VirtualInstrument& vi) override {
        const MgErr err = m_link ? m_link->ShareDebugger(vi) : MgErr{kErrConnectionClosed};
        return err ? err : DefaultExecBehavior::ContinueVI(vi);
    }
    MgErr Start(VirtualInstrument& vi) override {
        MgErr err = Command(vi, kRTRun);
        // The target has dropped the VI with older programs that used it. Here it may have been closed meanwhile.
        if (err == kErrVINotInMemory && IsValidVI(&vi) && SendsByItself()) {
            err = DownloadApp(vi);
            // Tried once more and no further: a second refusal goes to the caller.
            if (!err) err = Command(vi, kRTRun);
        }
        return err;
    }
    MgErr Resume(VirtualInstrument& vi) override { return Command(vi, kRTResume); }
    MgErr Retry(VirtualInstrument& vi) override { return Command(vi, kRTRetry); }
    MgErr ResetChecked(VirtualInstrument& vi, bool waits) override { return AbortVI(vi, waits); }
    void Reset(VirtualInstrument& vi, bool waits) override { AbortVI(vi, waits); }
    bool IsRTHostSide() const override { return true; }
    bool RunsLocally() const override { return false; }

private:
    MgErr Command(VirtualInstrument& vi, RTCommand command) {
        return m_link ? m_link->Command(vi, command) : MgErr{kErrConnectionClosed};
    }
    static bool SendsByItself() { return GetSetting("autoDeployOnVIRun"); }
    // A VI counts as unchanged while the target holds it, see RTHostConnection::Holds. When the
    // setting is off this succeeds without sending, and a VI that is missing there is noticed by
    // the command.
    MgErr SendWhatHasChanged(VirtualInstrument& vi) {
        if (!SendsByItself()) return kErrNone;
        bool isHeld = false;
        if (const MgErr err = RTTargetHoldsVI(vi, &isHeld)) return err;
        return isHeld ? MgErr{kErrNone} : DownloadApp(vi);
    }
    static void WaitForEnd(VirtualInstrument& vi) {
        constexpr uint32_t kMostMs = 10000;
        constexpr int32_t kTurnMs = 10;
        for (const uint32_t start = MilliSecs(); IsValidVI(&vi) && vi.GetExecState() & kVIRuns;) {
            // Gives up quietly after 10 s, so the VI may still be running when this returns.
            // Whether it exists is tested in each turn, because other work may close it.
            if (MilliSecs() - start > kMostMs) return;
            WorkWhileWaiting(kTurnMs);
        }
    }

    const uint32_t m_port;
    uint64_t m_context = 0;
    Held<RTHostConnection> m_link;
};

}  // namespace

std::unique_ptr<TargetExecBehavior> MakeRTHostExecBehavior(uint32_t port) {
    return std::make_unique<RTHostExecBehavior>(port);
}

// The pointer doesn't keep the line alive. Callers that wait for an answer put it into a Held
// first. Lines that are closing are passed over, so a new line to the same target is found while
// the old one ends.
RTHostConnection* GetRTLink(uint64_t context) {
    for (const Held<Connection>& one : Connection::All()) {
        auto* const its = dynamic_cast<RTHostConnection*>(one.get());
        if (its && its->context == context && its->GetState() != Connection::kClosing &&
            its->GetState() != Connection::kClosed)
            return its;
    }
    return nullptr;
}
MgErr RTTargetHoldsVI(const VirtualInstrument& vi, bool* isHeld) {
    const RTHostConnection* const link = GetRTLink(ContextOfVI(&vi));
    *isHeld = link && link->Holds(vi);
    return link ? MgErr{kErrNone} : MgErr{kErrConnectionClosed};
}
// The target's own word comes first, then what the context is set to, then the platform of this
// machine, so the code is usable before any line exists.
uint32_t GetTargetPlatformCode(uint64_t context) {
    if (const RTHostConnection* const link = GetRTLink(context)) return link->PlatformCode();
    const uint32_t code = GetPlatformOf(context).GetCode();
    return code ? code : GetOwnPlatform().GetCode();
}

std::string DescribeRTTarget(uint64_t context, const std::string& name) {
    constexpr int32_t kDownloadTexts = 7001, kMemory = 4;
    const Held<RTHostConnection> link(GetRTLink(context));
    RTMessage answer;
    // A target that can't be asked is described by its name alone.
    if (!link || link->Ask(RTMessage(kOpMemoryFigures), &answer)) return name;
    std::string text = GetAppIndString(kDownloadTexts, kMemory);
    const std::string values[] = {name, std::to_string(answer.words[RTMessage::kFirst]),
                                  std::to_string(answer.words[RTMessage::kSecond])};
    size_t at = 0;
    for (const std::string& value : values) {
        // The placeholders are two characters long and take the name, the free and the whole
        // memory in this order. A text with fewer of them ends the loop early.
        at = text.find('%', at);
        if (at == text.npos) break;
        text.replace(at, 2, value);
        at += value.size();  // the target's name may have such a sign
    }
    return text;
}
void ShowWhatRunsOnTarget(VirtualInstrument& vi) {
    const Held<RTHostConnection> link(GetRTLink(ContextOfVI(&vi)));
    if (link && link->Holds(vi)) link->ShowPanel(vi);
    if (!link || link->Holds(vi)) return;
    // Its program may run there since its panel was open before.
    PostWork([its = &vi] {
        // The VI may have been closed before this runs, so the pointer is tested before anything
        // reads through it. The line is looked up again for the same reason.
        const Held<RTHostConnection> now(IsValidVI(its) ? GetRTLink(ContextOfVI(its)) : nullptr);
        if (now && !now->Holds(*its)) now->FindAgain(*its);
    });
}
MgErr ResetRTTarget(uint64_t context) {
    const Held<RTHostConnection> link(GetRTLink(context));
    RTMessage answer;
    // Without a line there is nothing to reset, which counts as success. The profiler calls below
    // report a closed line instead, since their callers expect something from the target.
    return link ? link->Ask(RTMessage(kOpResetAll), &answer) : MgErr{kErrNone};
}
MgErr SwitchProfilerOfTarget(uint64_t context, bool on, bool withMemory) {
    const Held<RTHostConnection> link(GetRTLink(context));
    RTMessage answer;
    return link ? link->Ask(RTMessage(on ? kOpTurnProfileOn : kOpTurnProfileOff, withMemory), &answer)
                : MgErr{kErrConnectionClosed};
}
MgErr GetProfileOfTarget(uint64_t context, std::vector<uint8_t>* snapshot) {
    const Held<RTHostConnection> link(GetRTLink(context));
    RTMessage answer;
    // The snapshot is replaced even when the question fails, and is then empty unless the target
    // sent data with its error.
    const MgErr err = link ? link->Ask(RTMessage(kOpHQXReqProfileData), &answer) : MgErr{kErrConnectionClosed};
    *snapshot = std::move(answer.data);
    return err;
}
MgErr SendDebugPrintingToTarget(uint64_t context, bool on) {
    const Held<RTHostConnection> link(GetRTLink(context));
    RTMessage answer;
    return link ? link->Ask(RTMessage(kOpSendDebugPrinting, on), &answer) : MgErr{kErrNone};
}

// --- The line

RTHostConnection::RTHostConnection(const NCAddr& itsPeer, const std::string& itsPeerName, uint64_t itsContext)
    : RTConnection(itsPeer, itsPeerName, itsContext) {}

// Identifies this start of the machine: the number changes with each one. Zeros when it isn't known.
static QXGuidType StartOfThisMachine() {
    QXGuidType start = {};
    char text[kGuidTextSize] = {};
    if (FILE* const file = std::fopen("/proc/sys/kernel/random/boot_id", "re")) {
        if (std::fgets(text, sizeof text, file)) StringToQXGuid(text, &start);
        std::fclose(file);
    }
    return start;
}
// Opens two connections to the same port: first this line, which says hello and gets a key, then
// the one for the panels, which shows that key. The order can't change, as the second needs the
// answer of the first. On failure the answer is empty and err tells why.
Held<RTHostConnection> RTHostConnection::Make(const NCAddr& peer, const std::string& peerName, uint64_t context,
                                              MgErr* err) {
    uint32_t socket = 0, panels = 0;
    if ((*err = ConnectTo(peer, &socket))) return {};
    auto made = Held<RTHostConnection>::Adopt(new (std::nothrow) RTHostConnection(peer, peerName, context));
    *err = made ? made->Register() : MgErr{kErrNoMemory};
    if (*err) {
        // Until Open gets the socket, nothing else would close it.
        NCClose(socket);
        return {};
    }
    NCSetOption(socket, kNCOptionNoDelay, 1);
    made->Open(socket);
    made->SetGreeted();
    made->ReadOn();
    RTMessage greeting(kOpHello, kRunningVersion), answer;
    const QXGuidType start = StartOfThisMachine();
    // The 16 bytes fill the words 10 to 13. WriteHeader swaps each word and ReadHeader swaps it
    // back, so they arrive in the order they have here.
    std::memcpy(&greeting.words[10], &start, sizeof start);
    *err = made->Ask(std::move(greeting), &answer, kConnectMs);
    made->m_platform = answer.words[RTMessage::kFirst];
    QXContext* const its = QXContext::Find(context);
    // From here on each step runs only if those before succeeded, so the first error is the one
    // that is answered.
    if (!*err && !its) *err = kErrNoContext;
    if (!*err) *err = ConnectTo(peer, &panels);
    if (!*err && !made->IsOpen()) *err = kErrConnectionClosed;  // the line has closed meanwhile
    if (!*err) made->m_panels = FPClientConnection::MakeForHost(peer, peerName, *its, err);
    if (*err) {
        // The panel socket belongs to m_panels only after Connected below, so a failure before
        // that closes it here.
        if (panels) NCClose(panels);
        made->CloseNow(*err);
        return {};
    }
    RTMessage line(kOpPanelLine);
    // The four words of the key go back in the places where they came, so that the target can tell
    // to which line these panels belong.
    std::copy_n(&answer.words[10], 4, &line.words[10]);
    FPBytes header(RTMessage::kHeaderSize);
    line.WriteHeader(header.data());
    made->m_panels->Connected(panels, header);
    *err = made->m_panels->Sync();  // afterwards the target knows which line carries the panels
    if (!*err && !made->IsOpen()) *err = kErrConnectionClosed;
    made->KeepAlive();
    if (!*err) return made;
    made->CloseNow(*err);
    return {};
}

// Sets a VI to idle, since its program has ended on the target, or nobody reports on it any more. That includes VIs
// that others have called.
static void StandStill(VirtualInstrument& vi) {
    if (vi.GetExecState() & kVIRuns) EndRunElsewhere(vi);
    // Tested again, because ending the run may close the VI. The second step also clears states
    // other than running.
    if (IsValidVI(&vi) && vi.GetExecState()) vi.Execution().SetExecState(kVIIsIdle);
}

uint32_t RTHostConnection::MostData(uint32_t) const {
    // No op code has a limit of its own here, as a profile or a list of VIs can be long. This is
    // also the most that Enqueue sends.
    return INT32_MAX;
}

void RTHostConnection::CloseSelf(MgErr error) {
    std::string ended;
    // Emptied before anything else, so that Holds is false and commands see no panels while the
    // VIs below are brought to rest.
    const Held<FPClientConnection> panels = std::exchange(m_panels, Held<FPClientConnection>());
    if (panels) {
        for (VirtualInstrument* const vi : ForgetRemoteChannel(panels->Channel())) {
            if (!IsValidVI(vi)) continue;
            // The name is noted before StandStill, after which the VI would no longer count as
            // running. Ending one VI may close others, hence the test for each.
            if (vi->GetExecState() & kVIRuns) ended += (ended.empty() ? "" : ", ") + GetVIDisplayName(vi);
            StandStill(*vi);
        }
        panels->CloseNow(error ? error : MgErr{kErrConnectionClosed});
    }
    QXContext* const its = QXContext::Find(context);
    // Nothing is reported when the line was given up on purpose, was never fully set up, or its
    // context closes as well.
    if (!isInUse || !its || its->IsClosing()) return;
    DbgMsg(kDWarn) << "The target " << peerName.c_str() << " has gone: " << error;
    // Only VIs of the panel line get into the list, so panels can't be empty here.
    if (!ended.empty()) FPPutUpClientAlert(*panels, kTargetHasGone, ended);
    // The context must not keep a behavior whose line is closed, as every later command would
    // fail.
    SetTargetExecBehavior(*its, std::make_unique<VirtualTargetExecBehavior>());
}

void RTHostConnection::CommandAction(const RTMessage& message) {
    DbgMsg(kDWarnInternal) << "RTHostConnection: unknown op code " << message.OpCode();
    // Answered nevertheless, with no data, so that a target that asked doesn't wait until its time
    // is over.
    Answer(message, RTMessage(kOpAnswer));
}

// Offers paths and digests, sends the files that the target lacks, then has the VI opened. After a
// small change most files are there already, and few bytes travel.
MgErr RTHostConnection::Download(VirtualInstrument& vi) {
    const Held<RTHostConnection> held(this);
    std::vector<DownloadItem> items;
    if (const MgErr err = CollectDownload(vi, &items)) return err;
    RTMessage offer(kOpOfferItems), wanted;
    offer.data = WriteOffer(items);
    if (const MgErr err = Ask(std::move(offer), &wanted)) return err;
    // One byte answers each item, in the order of the offer; another count means that the indexes
    // below can't be trusted to match.
    if (wanted.data.size() != items.size()) return kErrBadArg;
    if (!IsValidVI(&vi)) return kErrVINotInMemory;  // closed while the target was asked
    for (size_t i = 0; i < items.size(); i++) {
        if (!wanted.data[i]) continue;
        // Until the VI has opened, it isn't certain which form of the file the target has, so
        // FindAgain must not count on the old one.
        m_sent.erase(items[i].path);
        RTMessage item(kOpItem, static_cast<uint32_t>(i));
        item.data.assign(*items[i].bytes, *items[i].bytes + DSGetHandleSize(items[i].bytes.Get()));
        // Freed once copied, so that a large program isn't held in memory twice.
        items[i].bytes.Reset();
        if (const MgErr err = Post(std::move(item))) return err;
    }
    if (const MgErr err = OpenThere(vi)) return err;  // the target tells here what it couldn't take
    // Noted only after the VI has opened, for the files that were already there too.
    for (const DownloadItem& item : items) m_sent[item.path] = item.digest;
    return kErrNone;
}
void RTHostConnection::FindAgain(VirtualInstrument& vi) {
    const Held<RTHostConnection> held(this);
    std::vector<DownloadItem> items;
    // The path is looked up first, as it costs little; collecting reads and digests all files of
    // the program.
    if (!m_sent.count(DownloadPathOf(vi)) || CollectDownload(vi, &items)) return;
    const auto isThere = [this](const DownloadItem& item) {
        const auto found = m_sent.find(item.path);
        return found != m_sent.end() && found->second == item.digest;
    };
    // One file that differs is enough to leave the VI alone: the program there would then not be
    // the one shown here.
    if (std::ranges::all_of(items, isThere)) OpenThere(vi);
}
MgErr RTHostConnection::OpenThere(VirtualInstrument& vi) {
    const std::string path = DownloadPathOf(vi);
    constexpr uint32_t kMostLoadMs = 600000;
    RTMessage open(kOpOpenVI), answer;
    open.data.assign(path.begin(), path.end());
    // The zero ends the path, so the target knows where the values begin.
    open.data.push_back(0);
    AutoDSHandle<> values;  // the program begins with what its user sees here
    if (const MgErr err = FPMakeOperateData(vi, &values, true)) return err;
    if (values) open.data.insert(open.data.end(), *values, *values + DSGetHandleSize(values.Get()));
    if (const MgErr err = Ask(std::move(open), &answer, kMostLoadMs)) return err;
    // The line may have closed during the wait, which can take up to ten minutes, and Mirror needs
    // the panels.
    if (!m_panels) return kErrConnectionClosed;
    if (const MgErr err = Mirror(answer)) return err;
    return IsValidVI(&vi) ? ShowPanel(vi) : kErrVINotInMemory;
}
MgErr RTHostConnection::ShowPanel(VirtualInstrument& vi) {
    return m_panels ? ShowOwnPanel(*m_panels, vi) : MgErr{kErrConnectionClosed};
}

// Connects the VIs here with those that the target has loaded. The answer is a row of records: the
// number of the target's object, its state and the name of the VI. Names that are unknown here are
// skipped.
MgErr RTHostConnection::Mirror(const RTMessage& answer) {
    MemInputBuf buffer(answer.data.data(), answer.data.size());
    BinDataReader in(&buffer, GetSwappingEndianizer());
    std::vector<VirtualInstrument*> debugged;  // VIs in which somebody has set breakpoints
    while (buffer.BytesLeft() && !in.Status()) {
        const auto ref = in.Read<uint32_t>(), state = in.Read<uint32_t>();
        std::string name;
        in.ReadLStrString(name);
        // After a failed read the name means nothing, so no VI is looked up, and the loop ends
        // with the status.
        VirtualInstrument* const vi = in.Status() ? nullptr : FPFindVIByRemoteName(context, name);
        if (!vi || !ref) continue;
        MirrorVI(*vi, ref, m_panels->Channel());
        // The low four bits are the execution state: 18 sets state 2. With 0 the state here stays
        // as it is.
        if (state & 15) vi->Execution().SetExecState(state & 15);
        if (FindVIDebugger(vi)) debugged.push_back(vi);
    }
    // Done after the loop, since sharing waits for the target, and VIs may close meanwhile. By
    // then all of them are mirrored, and ShareDebugger needs the number that mirroring sets.
    for (VirtualInstrument* const vi : debugged)
        if (IsValidVI(vi)) ShareDebugger(*vi);
    return in.Status();
}

bool RTHostConnection::Holds(const VirtualInstrument& vi) const {
    const RemoteVIObj* const object = FindRemoteVIObj(vi);
    // Knowing the VI's number isn't enough: its mirror must also be connected to the panels of
    // this very line, not to those of an earlier one.
    return object && object->ServerRef() && m_panels && object->HasObserver(&m_panels->Channel());
}
MgErr RTHostConnection::ShareDebugger(VirtualInstrument& vi) {
    const Held<RTHostConnection> held(this);
    const RemoteVIObj* const object = FindRemoteVIObj(vi);
    const std::shared_ptr<VIDebugger> debugger = GetVIDebugger(&vi);
    if (!object || !debugger || !m_panels) return kErrVINotInMemory;
    RDRChannel& channel = m_panels->Channel();
    // Already shared, so calling this before each pause costs no message.
    if (debugger->state.HasObserver(&channel)) return kErrNone;
    RTMessage question(kOpDebugger), answer;
    // The mirror is read before the question goes out and not touched again, as it may be dropped
    // during the wait.
    question.words[RTMessage::kVI] = object->ServerRef();
    question.data = FlatDebuggerState(*debugger);
    if (const MgErr err = Ask(std::move(question), &answer)) return err;
    if (!m_panels || !IsValidVI(&vi)) return kErrConnectionClosed;
    bool isOther = false;
    // The host gives up the lead first, then takes the number and the state of the target's
    // debugger. From now on it follows.
    debugger->state.SetServer(false);
    debugger->SetServerRef(answer.words[RTMessage::kFirst]);
    debugger->state.Unflatten(answer.data.data(), answer.data.size(), false, &isOther);
    // Comes last, and is what the test above looks for: an attempt that failed earlier is made
    // again next time.
    return debugger->AddObserver(&channel);
}
MgErr RTHostConnection::Command(VirtualInstrument& vi, RTCommand command) {
    const Held<RTHostConnection> held(this);
    const RemoteVIObj* const object = FindRemoteVIObj(vi);
    RTMessage question(kOpCommand, command), answer;
    question.words[RTMessage::kVI] = object ? object->ServerRef() : 0;
    // A VI that isn't mirrored has no number, and is refused without asking the target. Start
    // takes the same error as a sign to send it.
    if (!question.words[RTMessage::kVI]) return kErrVINotInMemory;
    // First the values of the panel must have arrived, so that the program finds them.
    if (command != kRTAbort && m_panels)
        if (const MgErr err = m_panels->Sync()) return err;
    const MgErr err = Ask(std::move(question), &answer);
    if (err != kErrVINotInMemory || !IsValidVI(&vi)) return err;
    // The target has a newer form of the VI: this one is idle from now on, and no longer connected.
    const std::shared_ptr<VIDebugger> debugger = FindVIDebugger(&vi);
    // Undoes what ShareDebugger did: the debugger here leads again, so breakpoints can be set
    // while the VI is apart from the target.
    if (debugger && m_panels && !debugger->RemoveObserver(&m_panels->Channel())) debugger->state.SetServer(true);
    // Afterwards Holds is false, so the next run sends the VI as it is now.
    ForgetRemoteVIObj(vi);
    StandStill(vi);
    return err;
}
