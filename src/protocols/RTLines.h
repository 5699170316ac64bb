// The two ends of the line between a real-time target and its host. See protocols/RTTargets.h.
#pragma once
#include "mgcore/QXGuid.h"
#include "protocols/RTConnection.h"
#include "protocols/RTDownload.h"
#include "protocols/RTLog.h"

class FPClientConnection;
class FPServerConnection;

// What a host asks the target to do with a VI: what its buttons do there.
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
    // With a socket, which belongs to the connection from now on; it answers the host's greeting. Null without memory.
    static Held<RTEmbConnection> Make(const NCAddr& peer, uint64_t context, uint32_t socket, const RTMessage& greeting);
    Held<FPServerConnection> panels;  // the host's other line
    const DownloadFolder& Folder() const { return m_folder; }
    bool HasKey(const uint32_t* words) const;  // that the host got: another line is his, too

private:
    RTEmbConnection(const NCAddr& itsPeer, uint64_t itsContext, const RTMessage& greeting);
    bool WasRestarted(const NCAddr& newcomer, const RTMessage& greeting) const;
    void CommandAction(const RTMessage& message) override;
    uint32_t MostData(uint32_t opCode) const override;
    void CloseSelf(MgErr error) override;
    void TakeItem(const RTMessage& message);
    RTMessage OpenVI(const std::string& path);
    RTMessage ShareDebugger(const RTMessage& question);
    MgErr Command(VirtualInstrument* vi, uint32_t command);
    void UnloadAll();

    QXGuidType m_key, m_start;
    DownloadFolder m_folder;
    std::vector<DownloadItem> m_offered;
    MgErr m_downloadError = kErrNone;
    std::vector<DownloadLogEntry> m_log;
    std::map<std::string, uint32_t> m_opened;  // references that keep them in memory, by their paths
};

Held<FPServerConnection> FindHostsPanels(uint64_t context);  // null unless the context has a host

class RTHostConnection final : public RTConnection {
public:
    // Waits for the target.
    static Held<RTHostConnection> Make(const NCAddr& peer, const std::string& peerName, uint64_t context, MgErr* err);
    bool HasPanels(const FPClientConnection& line) const { return m_panels.get() == &line; }
    uint32_t PlatformCode() const { return m_platform; }

    bool isInUse = false;  // by its context: that goes off line with it

    MgErr Download(VirtualInstrument& vi);   // and shows its panel as it is there
    MgErr ShowPanel(VirtualInstrument& vi);  // which the target holds: from now on it has the values of that one
    bool Holds(const VirtualInstrument& vi) const;
    MgErr Command(VirtualInstrument& vi, RTCommand command);
    MgErr ShareDebugger(VirtualInstrument& vi);  // from now on both do the same: stops, steps, probes, highlighting

private:
    RTHostConnection(const NCAddr& itsPeer, const std::string& itsPeerName, uint64_t itsContext);
    void CommandAction(const RTMessage& message) override;
    uint32_t MostData(uint32_t opCode) const override;
    void CloseSelf(MgErr error) override;
    MgErr Mirror(const RTMessage& answer);

    uint32_t m_platform = 0;
    Held<FPClientConnection> m_panels;
};
