// What programs can ask about the viewers of a panel: see server/Above.h.
#include "protocols/FPObserver.h"
#include "protocols/PanelClosing.h"
#include "protocols/PanelControl.h"
#include "qxrt/Time.h"
#include "server/Above.h"

// The present time plus the distance of the moment from the present monotonic reading. With a
// reading of 5000 now, a moment of 4940 gives TimeInSecs() - 60. The terms are widened first, so
// that the difference may be negative.
static int64_t SecondsSince1904(uint32_t monotonic) {
    return int64_t{TimeInSecs()} + int64_t{monotonic} - int64_t{MonotonicSeconds()};
}

std::vector<ViewerInfo> ListPanelViewers(const VirtualInstrument& vi) {
    std::vector<ViewerInfo> all;
    for (const auto& one : ObserversOf(vi)) {
        if (!one->IsActive()) continue;
        const FPConnection& connection = *one->GetConnection();
        ViewerInfo viewer = {};
        viewer.address = connection.peerName;
        // The cast holds only for the serving end of a connection. For another end the user stays
        // as it was initialised.
        if (connection.IsServingEnd()) viewer.user = static_cast<const FPServerConnection&>(connection).user;
        viewer.connectionState = static_cast<uint16_t>(connection.GetState());
        viewer.control = one->GetState();
        viewer.hasControl = one->HasControl();
        viewer.since = SecondsSince1904(one->since);
        viewer.changed = SecondsSince1904(one->stateTime);
        // The marker for no limit isn't a time and mustn't be converted; INT64_MIN tells the
        // caller that control has no end.
        viewer.ends = one->controlEnds == kNoControlLimit ? INT64_MIN : SecondsSince1904(one->controlEnds);
        all.push_back(std::move(viewer));
    }
    return all;
}
MgErr DisconnectPanelViewer(VirtualInstrument& vi, const std::string& address, uint16_t port) {
    return FPServerCloseInstrumentForPeer(vi, address, port);
}
void TogglePanelControl(VirtualInstrument& vi, bool regain) {
    FPServerToggleControl(vi, regain);
}
