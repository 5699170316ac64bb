/*
 * Fills arrays of clusters with figures about panel connections, one cluster for each row. Both
 * reports gather their rows first, then size the array once, then write each cluster through a
 * Filler. The rows only point at connections, loads and observers, so the list of held connections
 * must outlive them. What ties a value to its element is the order of the calls alone.
 */
#include "protocols/PanelReports.h"

#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"
#include "protocols/PanelService.h"
#include "server/References.h"

namespace {

using Connections = std::vector<Held<FPConnection>>;

// A vector of one Held type doesn't convert to a vector of another, so each connection gets a new
// Held of the base class.
template <class T>
Connections AsBase(const std::vector<Held<T>>& all) {
    Connections base;
    for (const Held<T>& one : all) base.emplace_back(one.get());
    return base;
}
Connections AllOf(bool isServing) {
    return isServing ? AsBase(AllFPServerConnections()) : AsBase(AllFPClientConnections());
}

// A VI whose panel is viewed over a connection.
struct Viewed {
    std::string name;
    const RemoteFPObserver* observer;
};
// The end of the connection decides the cast, and so which records are read. A record without a
// VI, or whose VI has no observer for this connection, gives no entry.
std::vector<Viewed> ViewedOver(FPConnection& connection) {
    std::vector<Viewed> all;
    const auto add = [&](const std::string& name, const VirtualInstrument* vi) {
        const RemoteFPObserver* const observer = vi ? FindRemoteFPObserver(*vi, connection) : nullptr;
        if (observer) all.push_back({name, observer});
    };
    if (connection.IsServingEnd()) {
        for (const auto& record : static_cast<const FPServerConnection&>(connection).servedVIs) {
            const Held<VIRef> ref = ResolveVIRef(record->viRef);
            add(record->name, ref ? ref->TargetVI() : nullptr);
        }
    } else {
        for (const auto& record : static_cast<const FPClientConnection&>(connection).shown)
            add(record->name, record->vi);
    }
    return all;
}

// Each Put or Next moves on by one element, so the calls must follow the order of the cluster
// without a gap. Status tells the first error in setting a string or an array.
class Filler {  // fills the elements of a cluster, one after the other
public:
    explicit Filler(const QXDataPtr& cluster) : m_cluster(cluster) {}
    QXDataPtr Next() { return m_cluster.Element(m_index++); }
    void Put(const std::string& text) { Note(Next().SetString(text)); }
    void Put(uint32_t number) { Next().SetInt32(static_cast<int32_t>(number)); }
    void PutTime(uint32_t seconds) { SetTime(Next(), seconds); }
    // Writes a nested cluster: start time, interval, values. The inner Filler only counts
    // elements; Note is that of the outer one, so an array that fails shows in the Status the
    // caller reads.
    void Put(const NetLoadRecord& load, uint32_t since) {
        const uint32_t interval = std::max(GetFPProtocolGlobals().loadInterval, 1u);
        const NetLoadRecord::Series series = load.Since(since, interval);
        Filler its(Next());
        its.PutTime(series.start);
        its.Put(interval);
        QXDataPtr values = its.Next();
        constexpr uint16_t kU32 = 7;
        Note(values.SetNumericArray(kU32, series.values.data(), static_cast<int32_t>(series.values.size())));
    }
    MgErr Status() const { return m_err; }

private:
    static void SetTime(const QXDataPtr& to, uint32_t seconds) {
        ATime128 time = {};
        ATime128SetSeconds(&time, seconds);
        QXDataPtr(to).SetTimestamp(time);
    }
    void Note(MgErr err) {
        if (!m_err) m_err = err;
    }
    const QXDataPtr m_cluster;
    int32_t m_index = 0;
    MgErr m_err = kErrNone;
};

}  // namespace

// Each connection gives a row with an empty VI name for its own load, then one row for each VI
// viewed over it: with two viewed panels it takes three rows. Serving connections without
// instruments are left out.
MgErr FPGetNetLoadData(const QXDataPtr& array, uint32_t since, bool isServing) {
    struct Row {
        std::string vi;
        const FPConnection* connection;
        const NetLoad* load;
    };
    std::vector<Row> rows;
    const Connections all = AllOf(isServing);
    for (const Held<FPConnection>& one : all) {
        if (isServing && !one->NumInstruments()) continue;
        rows.push_back({{}, one.get(), &one->load});
        for (const Viewed& its : ViewedOver(*one)) rows.push_back({its.name, one.get(), &its.observer->load});
    }
    QXDataPtr to = array;
    if (!to.type.IsArray()) return kErrBadArg;
    if (const MgErr err = to.SetArraySize(static_cast<int32_t>(rows.size()))) return err;
    for (size_t i = 0; i < rows.size(); i++) {
        Filler fill(to.Element(static_cast<int32_t>(i)));
        fill.Put(rows[i].vi);
        fill.Put(rows[i].connection->peerName);
        fill.Put(rows[i].connection->peer.port);
        fill.Put(rows[i].load->sent, since);
        fill.Put(rows[i].load->received, since);
        if (fill.Status()) return fill.Status();
    }
    return kErrNone;
}

MgErr FPGetConnectionStatus(const QXDataPtr& array, bool isServing) {
    struct Row {
        Viewed viewed;
        const FPConnection* connection;
    };
    std::vector<Row> rows;
    const Connections all = AllOf(isServing);
    for (const Held<FPConnection>& one : all)
        for (const Viewed& its : ViewedOver(*one)) rows.push_back({its, one.get()});
    QXDataPtr to = array;
    if (!to.type.IsArray()) return kErrBadArg;
    if (const MgErr err = to.SetArraySize(static_cast<int32_t>(rows.size()))) return err;
    // The observer's times count on the monotonic clock, and today - now shifts them to the
    // calendar. With today 1000000 and now 500, a since of 380 becomes 999880, which is 120
    // seconds ago. Both clocks are read once, so all rows agree.
    const uint32_t now = MonotonicSeconds(), today = TimeInSecs();
    for (size_t i = 0; i < rows.size(); i++) {
        const auto& [viewed, connection] = rows[i];
        Filler fill(to.Element(static_cast<int32_t>(i)));
        fill.Put(viewed.name);
        fill.Put(connection->peerName);
        fill.Put(isServing ? static_cast<const FPServerConnection*>(connection)->user : FPUserName());
        fill.Put(connection->peer.port);
        fill.Put(viewed.observer->GetState());
        fill.PutTime(today - now + viewed.observer->since);
        fill.PutTime(today - now + viewed.observer->stateTime);
        // Without a limit, the lowest possible number of seconds marks that there is no end time.
        if (viewed.observer->controlEnds == kNoControlLimit) {
            ATime128 none = {};
            ATime128SetSeconds(&none, INT64_MIN);
            fill.Next().SetTimestamp(none);
        } else {
            fill.PutTime(today - now + viewed.observer->controlEnds);
        }
        if (fill.Status()) return fill.Status();
    }
    return kErrNone;
}
