// The two ends of the line between a real-time target and its host. See protocols/RTTargets.h.
#pragma once
#include "mgcore/QXGuid.h"
#include "protocols/RTConnection.h"
#include "protocols/RTDownload.h"
#include "protocols/RTLog.h"

class FPClientConnection;
class FPServerConnection;

// What a host can ask the target to do with a VI: the same as the VI's own buttons.
enum RTCommand : uint32_t {
    kRTRun,
    kRTRunContinuously,
    kRTAbort,
    kRTResume,
    kRTRetry,
    kRTSignalActivity,
};

class RTEmbConnection final : public RTConnection {
public:
    // Takes over the socket, and answers the host's greeting. Null without memory.
    static Held<RTEmbConnection> Make(const NCAddr& peer, uint64_t context, uint32_t socket, const RTMessage& greeting);
    Held<FPServerConnection> panels;  // the host's second line, which carries panels
    const DownloadFolder& Folder() const { return m_folder; }
    bool HasKey(const uint32_t* words) const;  // whether another line belongs to the same host: only he got the key

private:
    RTEmbConnection(const NCAddr& itsPeer, uint64_t itsContext, const RTMessage& greeting);
    bool WasRestarted(const NCAddr& newcomer, const RTMessage& greeting) const;
    void CommandAction(const RTMessage& message) override;
    uint32_t MostData(uint32_t opCode) const override;
    void CloseSelf(MgErr error) override;
    void TakeItem(const RTMessage& message);
    RTMessage OpenVI(const std::vector<uint8_t>& data);
    RTMessage ShareDebugger(const RTMessage& question);
    MgErr Command(VirtualInstrument* vi, uint32_t command);
    void UnloadAll();
    MgErr UnloadUsersOf(const PathRef& file);

    QXGuidType m_key, m_start;
    DownloadFolder m_folder;
    std::vector<DownloadItem> m_offered;
    MgErr m_downloadError = kErrNone;
    std::vector<DownloadLogEntry> m_log;
    std::map<std::string, uint32_t> m_opened;  // references that keep the opened VIs in memory, by the VIs' paths
};

Held<FPServerConnection> FindHostsPanels(uint64_t context);  // null when no host is connected to the context

class RTHostConnection final : public RTConnection {
public:
    // Connects to the target, and waits for it.
    static Held<RTHostConnection> Make(const NCAddr& peer, const std::string& peerName, uint64_t context, MgErr* err);
    bool HasPanels(const FPClientConnection& line) const { return m_panels.get() == &line; }
    uint32_t PlatformCode() const { return m_platform; }

    bool isInUse = false;  // its context uses the line: when the line closes, the context goes off line

    MgErr Download(VirtualInstrument& vi);   // sends the VI, and shows its panel as it is on the target
    void FindAgain(VirtualInstrument& vi);   // does so if the target has got the same VI before, and sends nothing
    MgErr ShowPanel(VirtualInstrument& vi);  // shows a VI that the target has; the panel here gets the target's values
    bool Holds(const VirtualInstrument& vi) const;
    MgErr Command(VirtualInstrument& vi, RTCommand command);
    MgErr ShareDebugger(VirtualInstrument& vi);  // both debuggers do the same from now on: stops, steps, probes ...

private:
    RTHostConnection(const NCAddr& itsPeer, const std::string& itsPeerName, uint64_t itsContext);
    void CommandAction(const RTMessage& message) override;
    uint32_t MostData(uint32_t opCode) const override;
    void CloseSelf(MgErr error) override;
    MgErr OpenThere(VirtualInstrument& vi);
    MgErr Mirror(const RTMessage& answer);

    std::map<std::string, MD5Bytes> m_sent;  // what the target has of the files here, by their paths
    uint32_t m_platform = 0;
    Held<FPClientConnection> m_panels;
};
