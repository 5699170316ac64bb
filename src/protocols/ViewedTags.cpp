// Names of instruments on panels that run elsewhere: the other machine has the list.
#include "IO/Above.h"
#include "IO/TagRequests.h"
#include "IO/TagTransfer.h"
#include "protocols/PanelConnection.h"
#include "protocols/ViewedEvents.h"

static Held<FPClientConnection> ViewerWith(uint64_t context) {  // null when no viewer's panels are in the context
    for (const Held<FPClientConnection>& one : AllFPClientConnections())
        if (one->GetAppContext() == context) return one;
    return {};
}

std::string ViewedMachineOf(uint64_t context) {
    const Held<FPClientConnection> viewer = ViewerWith(context);
    return viewer ? viewer->peerName : std::string();
}
MgErr RequestRemoteTagNames(uint64_t context, const TagListFilter& filter) {
    const Held<FPClientConnection> viewer = ViewerWith(context);
    if (!viewer || !viewer->IsGreeted()) return kErrNotConnected;
    const std::string request = WriteTagListFilter(filter);
    auto data = std::make_shared<FPData>();
    data->bytes.assign(request.begin(), request.end());
    return viewer->PostMessage(kFPClientUpdateRemoteTagList, 0, std::move(data));
}
void TakeTagNames(const FPClientConnection& connection, const FPBytes& answer) {
    constexpr size_t kChanged = 4;  // a number in front of the list that tells whether the names have changed
    if (answer.size() < kChanged) return;
    const uint8_t* const bytes = answer.data();
    const bool haveChanged = bytes[kChanged - 1];
    StoreRemoteTagList(bytes + kChanged, bytes + answer.size(), connection.peerName, haveChanged);
    if (haveChanged) RenewTagNames(connection.peerName);
}
