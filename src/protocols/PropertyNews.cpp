#include "protocols/PropertyNews.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <optional>
#include <vector>

#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectRefArrays.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"
#include "protocols/ParamVectors.h"
#include "protocols/ServedVIs.h"
#include "protocols/TableNews.h"
#include "qxrt/References.h"
#include "server/Above.h"
#include "server/Application.h"
#include "server/MethodParameters.h"
#include "tables/Tree.h"
#include "tdcore/SharedTDs.h"
#include "vi/Above.h"

namespace {

enum Id { kClass, kReserved, kUid, kSubKind, kIndex };  // words of FPPropertyCall::id

// False for properties that are references: their numbers only mean something on this machine.
bool CanBeTold(const PropEntry& entry) {
    return entry.data && entry.type && !entry.type.IsRefnum() && !(entry.flags & PropEntry::kRead);
}

constexpr uint32_t kReveal = 0x632A401;

// The methods that viewers repeat: they change how the panel looks, and nothing else. All others stay with the program,
// whatever the other machine asks: they may write files or the clipboard, or give answers that only the program wants.
// New values are told by themselves.
bool IsForViewers(uint32_t method) {
    constexpr struct {
        uint32_t first, last;
    } kMethods[] = {
        {kReveal, kReveal},        // an object flashes, and comes into view before
        {0x632D400, 0x632D400},    // a label goes to its place
        {0x6331C14, 0x6331C14},    // what is being typed is taken over
        {0x6337004, 0x6337007},    // symbols in lists
        {0x6337C00, 0x6337C00},    // a header of a table; its other cells are its value
        {0x6337C06, 0x6337C06},    // likewise
        {0x6345400, 0x6345400},    // a text gets the height that it needs
        {0x18D99405, 0x18D99408},  // symbols in lists with columns
        {0x64AFA408, 0x64AFA408},  // how a pane grows
        {0x72583C01, 0x72583C01},  // a subpanel becomes empty
        {0x756A3803, 0x756A3809},  // items of trees: they come, go, are opened, sorted and shown
        {0x756A380C, 0x756A380C},  // one moves
        {0x756A380E, 0x756A380E},  // one gets another tag
        {0x756A3811, 0x756A3814},  // symbols in trees
        {0x756A3817, 0x756A3817},  // many items come
        {0x4E878C00, 0x4E878C00},  // the member that a set shows
        {0x99FB400, 0x99FB400},    // likewise
        {0x12558400, 0x12558400},  // the member that a map shows
        {0x16099400, 0x16099400},  // likewise
        {0x6354B000, 0x6354B000},  // the class of an instrument
        {0x667CB800, 0x667CB800},  // likewise
        {0x10CC2800, 0x10CC2800},  // likewise
        {0x43106C00, 0x43106C00},  // likewise
    };
    return std::any_of(std::begin(kMethods), std::end(kMethods),
                       [method](const auto& one) { return method >= one.first && method <= one.last; });
}

// A viewer in control sends back each value that changes at his place: an old one could replace what the program has
// written since.
bool SetsValue(const MethodRequest& request) {
    const MethodParameters given(request);
    const bool isOfTable = request.id == 0x6337C00 || request.id == 0x6337C06;
    return isOfTable && given.Number(1, -1) >= 0 && given.Number(2, -1) >= 0;
}

using ObjectWords = std::array<uint32_t, 5>;  // FPPropertyCall::id
ObjectWords WordsOf(const QXObjRef& ref) {
    ObjectWords words = {};
    words[kClass] = static_cast<uint32_t>(ref.GetClassId());
    words[kUid] = ref.GetObjUID();
    words[kSubKind] = static_cast<uint32_t>(ref.GetObjSubKind());
    words[kIndex] = static_cast<uint32_t>(ref.GetObjIndex());
    return words;
}

// The memory of all calls that wait for viewers.
std::atomic<size_t> gWaitingBytes;
size_t BytesOf(const FPPropertyCall& call) {
    return sizeof call + call.call.size();
}

std::shared_ptr<const FPPropertyCall> CallFor(const QXObjRef& ref, uint32_t method, const PropEntry* entries,
                                              int32_t count) {
    TCPServerPacket packet(method ? kTSObjDoMethodSend : kTSObjAttrVectorSend, 0, kTSOwnVersion);
    packet.PutLong(method);
    PutParamVector(packet, method != 0, entries, count);
    const AutoDSHandle<> bytes = packet.ReleasePacket();
    if (!bytes) return nullptr;
    const auto dispose = [](const FPPropertyCall* its) {
        gWaitingBytes -= BytesOf(*its);
        delete its;
    };
    auto call = std::make_unique<FPPropertyCall>();
    call->isFlash = method == kReveal;
    call->call.assign(*bytes + TSHeader::kSize, *bytes + DSGetHandleSize(bytes.Get()));
    const ObjectWords words = WordsOf(ref);
    std::copy(words.begin(), words.end(), call->id);
    gWaitingBytes += BytesOf(*call);
    return {call.release(), dispose};
}
void Tell(const QXObjRef& ref, uint32_t method, const PropEntry* entries, int32_t count) {
    constexpr size_t kMostWaiting = 1 << 24;
    const auto call = CallFor(ref, method, entries, count);
    if (!call) return;
    for (const auto& one : ObserversOf(*ref.GetVI())) {
        if (!one->IsActive() || !one->GetConnection()->IsServingEnd()) continue;
        auto& connection = static_cast<FPServerConnection&>(*one->GetConnection());
        // A loop that colors a table is faster than any line.
        gWaitingBytes < kMostWaiting ? connection.ExpectMessages(1) : connection.ExpectFewMessages();
        connection.PostMessage(kFPServerDoDDOAttrCall, static_cast<const RemoteFPObserver&>(*one).viKey, call);
    }
}

// The properties that programs have written, without their values. A viewer who comes later loads the panel as it was
// saved, and is told what they are now. Those of an object are in the order in which they were written first: what
// selects a plot or a cell comes before its color.
struct WrittenProperty {
    PropEntry entry;
    std::vector<uint32_t> path;  // as a PropPath; empty for none
};
struct WrittenOfObject {
    std::vector<WrittenProperty> properties;
    bool hasCells = false;  // a program has changed single cells of a table, or items of a tree
};
struct WrittenOfVI {
    std::map<ObjectWords, WrittenOfObject> ofObjects;
    std::optional<ObjectWords> focus;  // who shall get the keys: panels without a window give them to nobody
};
std::map<const VirtualInstrument*, WrittenOfVI>& AllWritten() {
    static auto& all = *new std::map<const VirtualInstrument*, WrittenOfVI>;
    return all;
}

constexpr uint32_t kKeyFocus = 0x6332002;

void NoteWritten(const QXObjRef& ref, const PropEntry& entry) {
    constexpr uint32_t kHistory = 0x6342808, kIntensityHistory = 0x6344006;
    std::vector<uint32_t> path;
    if (entry.flags & PropEntry::kHasPath && entry.path) {
        path = {uint32_t(entry.path->count)};
        path.insert(path.end(), entry.path->ids, entry.path->ids + entry.path->count);
    }
    const uint32_t id = path.empty() ? entry.id : path.back();
    if (id == kHistory || id == kIntensityHistory) return;  // charts send their points with their values
    WrittenOfVI& all = AllWritten()[ref.GetVI()];
    if (id == kKeyFocus && path.empty()) {
        if (*static_cast<const uint8_t*>(entry.data))
            all.focus = WordsOf(ref);
        else if (all.focus == WordsOf(ref))
            all.focus.reset();
        return;
    }
    WrittenOfObject& its = all.ofObjects[WordsOf(ref)];
    its.hasCells |= path.empty() && ChoosesCells(id);
    for (const WrittenProperty& one : its.properties)
        if (one.entry.id == entry.id && one.path == path) return;
    its.properties.push_back({entry, std::move(path)});
}

void PostProperties(FPServerConnection& connection, uint32_t viKey, const QXObjRef& ref,
                    const std::vector<PropEntry>& entries) {
    const auto call = entries.empty() ? nullptr : CallFor(ref, 0, entries.data(), static_cast<int32_t>(entries.size()));
    if (call) connection.PostMessage(kFPServerDoDDOAttrCall, viKey, call);
}

// Properties of an object as they are now, in the order in which a viewer is told them.
class PropertiesNow {
public:
    explicit PropertiesNow(QXObjRef& ref) : m_ref(ref) {}
    void Add(PropEntry entry) {
        auto value = std::make_unique<QXLocalValue>(entry.type);
        entry.data = value->data;
        entry.flags |= PropEntry::kRead;
        VectorRequest request;
        request.options = kLocalRequest;
        request.entries = &entry;
        request.count = 1;
        if (m_ref.owner->ObjAttrVector(m_ref, request)) return;
        entry.flags &= ~uint32_t{PropEntry::kRead};
        m_entries.push_back(entry);
        m_values.push_back(std::move(value));
    }
    void Add(WrittenProperty& one) {
        PropEntry entry = one.entry;
        if (!one.path.empty()) entry.path = reinterpret_cast<PropPath*>(one.path.data());
        Add(entry);
    }
    void Post(FPServerConnection& connection, uint32_t viKey) const {
        PostProperties(connection, viKey, m_ref, m_entries);
    }

private:
    QXObjRef& m_ref;
    std::vector<PropEntry> m_entries;
    std::vector<std::unique_ptr<QXLocalValue>> m_values;
};

// Programs choose a plot, a cursor, a scale, a bus, a plot area or a thumb by its number, and then change it.
bool ChoosesPart(const WrittenProperty& one) {
    constexpr uint32_t kAll[] = {0x6342804, 0x6343403, 0x393E8C02, 0x6343405,  0x6344C05,  0x393E8C04,
                                 0x6341C10, 0x6341C11, 0x1EE9D009, 0x393E8C16, 0x393E8C10, 0x633F803};
    return one.path.empty() && std::ranges::count(kAll, one.entry.id);
}
// Most properties of such a part have a path that leads to it.
bool IsOfPart(const WrittenProperty& one) {
    constexpr struct {
        uint32_t first, last;
    } kOthers[] = {
        {0x633F804, 0x633F806},    // the colors of a thumb
        {0x6341C00, 0x6341C02},    // the size of a plot area,
        {0x6341C05, 0x6341C0A},    // its colors,
        {0x393E8C0D, 0x393E8C0F},  // and its pictures
        {0x1EE9D00B, 0x1EE9D00B},  // whether a bus is open
        {0x393E8C17, 0x393E8C17},  // likewise
    };
    return !one.path.empty() || std::ranges::any_of(kOthers, [&one](const auto& its) {
        return one.entry.id >= its.first && one.entry.id <= its.last;
    });
}
// Adds what programs have written, for each of the parts that they can choose by a property.
void AddParts(QXObjRef& ref, WrittenProperty& choice, std::vector<WrittenProperty>& written, PropertiesNow* now) {
    const QXLocalValue number(choice.entry.type);
    // Neither a program nor another viewer hears of it.
    const auto access = [&](uint32_t flags) {
        PropEntry entry = choice.entry;
        entry.flags = flags;
        entry.data = number.data;
        PropCall call;
        call.prop = &entry;
        BasicObject* const object = WithoutTypeDef(ref.GetObject());
        if (object) object->Property(call);
        return object && !call.error;
    };
    if (!access(PropEntry::kRead)) return;
    const int32_t before = number.GetInt32();
    const auto choose = [&](int32_t part) {
        QXDataPtr(number).SetInt32(part);
        return access(0);
    };
    for (int32_t part = 0; choose(part); part++) {
        now->Add(choice);
        for (WrittenProperty& one : written)
            if (IsOfPart(one)) now->Add(one);
    }
    choose(before);
    now->Add(choice);
}

void PostItems(FPServerConnection& connection, uint32_t viKey, const QXObjRef& ref, const Tree& tree) {
    ForItems(tree, [&](uint32_t method, const PropEntry& parameter) {
        PropEntry parameters[2];  // the first one is for an answer
        parameters[0].flags = 0;
        parameters[1] = parameter;
        const auto call = CallFor(ref, method, parameters, 2);
        if (call) connection.PostMessage(kFPServerDoDDOAttrCall, viKey, call);
    });
}

// Calls a function with a reference to the object, unless it has gone.
template <class Work>
void WithObject(const VirtualInstrument& vi, const ObjectWords& words, Work work) {
    BasicObject* const object = HeapUIDToObj(vi.GetFPHeap(), words[kUid]);
    uint32_t refnum = 0;
    if (!object ||
        GetObjRefnum(object, int32_t(words[kSubKind]), int32_t(words[kIndex]), words[kClass], nullptr, &refnum))
        return;
    if (const Held<QXObjRef> ref = ResolveQXObjRef(refnum)) work(*ref);
    ReleaseServerRef(refnum);
}

}  // namespace

void TellViewersOfProperties(const QXObjRef& ref, const PropEntry* entries, int32_t count) {
    if (!ref.GetVI()) return;
    std::vector<PropEntry> written;
    std::copy_if(entries, entries + count, std::back_inserter(written),
                 [](const PropEntry& one) { return CanBeTold(one) && !IsValueProperty(one); });
    for (const PropEntry& one : written) NoteWritten(ref, one);
    if (!written.empty() && HasActiveObserver(ref.GetVI()))
        Tell(ref, 0, written.data(), static_cast<int32_t>(written.size()));
}
void TellNewViewerOfProperties(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey) {
    constexpr size_t kMostForObject = 3;
    const auto found = AllWritten().find(&vi);
    if (found == AllWritten().end()) return;
    connection.ExpectMessages(kMostForObject * found->second.ofObjects.size());
    for (auto& [words, written] : found->second.ofObjects)
        WithObject(vi, words, [&, &its = written](QXObjRef& ref) {
            BasicObject* const object = WithoutTypeDef(ref.GetObject());
            if (its.hasCells && ObjIsKindOf(object, kTreeClass))
                PostItems(connection, viKey, ref, *static_cast<Tree*>(object));
            PropertiesNow now(ref);
            for (WrittenProperty& one : its.properties) now.Add(one);
            now.Post(connection, viKey);
        });
}
void TellNewViewerOfParts(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey) {
    const auto found = AllWritten().find(&vi);
    if (found == AllWritten().end()) return;
    connection.ExpectMessages(found->second.ofObjects.size());
    for (auto& [words, written] : found->second.ofObjects)
        WithObject(vi, words, [&, &its = written](QXObjRef& ref) {
            BasicObject* const object = WithoutTypeDef(ref.GetObject());
            PropertiesNow now(ref);
            if (its.hasCells && ObjIsKindOf(object, kBaseTableClass))
                ForEachLook(*static_cast<BaseTable*>(object), [&now](const PropEntry& one) { now.Add(one); });
            for (WrittenProperty& one : its.properties) {
                if (ref.GetObjSubKind()) now.Add(one);  // the object is such a part itself
                if (ChoosesPart(one)) AddParts(ref, one, its.properties, &now);
            }
            now.Post(connection, viKey);
        });
}
void TellNewViewerOfKeyFocus(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey) {
    const auto found = AllWritten().find(&vi);
    if (found == AllWritten().end() || !found->second.focus) return;
    uint8_t hasFocus = 1;
    PropEntry entry;
    entry.flags = 0;
    entry.id = kKeyFocus;
    entry.type = GetBooleanTDR();
    entry.data = &hasFocus;
    WithObject(vi, *found->second.focus, [&](const QXObjRef& ref) { PostProperties(connection, viKey, ref, {entry}); });
}
void ForgetWrittenProperties(const VirtualInstrument& vi) {
    AllWritten().erase(&vi);
}
void TellViewersOfMethod(const QXObjRef& ref, const MethodRequest& request) {
    constexpr uint32_t kInsertIntoSubPanel = 0x72583C00, kRemoveFromSubPanel = 0x72583C01;
    if (ChangesItems(request.id) && ref.GetVI()) AllWritten()[ref.GetVI()].ofObjects[WordsOf(ref)].hasCells = true;
    if (!HasActiveObserver(ref.GetVI())) return;
    if (IsForViewers(request.id) && !SetsValue(request)) Tell(ref, request.id, request.parameters, request.count);
    if (request.id == kInsertIntoSubPanel || request.id == kRemoveFromSubPanel) FPServerUpdateSubPanels(*ref.GetVI());
}

MgErr RunPropertyCall(VirtualInstrument& vi, const FPPropertyCall& call) {
    BasicObject* const object = vi.GetFPHeap() ? HeapUIDToObj(vi.GetFPHeap(), call.id[kUid]) : nullptr;
    if (!object) return kErrNoObject;
    uint32_t refnum = 0;
    const auto classId = call.id[kClass];
    MgErr err = GetObjRefnum(object, int32_t(call.id[kSubKind]), int32_t(call.id[kIndex]), classId, nullptr, &refnum);
    if (err) return err;
    if (const Held<QXObjRef> ref = ResolveQXObjRef(refnum)) {
        TCPPacketInflateHelper body(call.call.data(), call.call.size(), kTSOwnVersion, ContextOfVI(&vi));
        const uint32_t method = body.ReadLong();
        ParamVector its(method != 0);
        err = method && !IsForViewers(method)
                  ? MgErr{kErrForbidden}
                  : its.Inflate(body, method ? kTSObjDoMethodSend : kTSObjAttrVectorSend, {int32_t(classId), method});
        const auto count = static_cast<int32_t>(its.Entries().size());
        const PropInfo* const row = method ? QXObjClassMethodInfo(int32_t(classId), method) : nullptr;
        uint64_t flags = row ? row->flags : 0;
        for (int32_t i = 0; i < count && !method; i++)
            flags |= QXObjPropEltFlags(int32_t(classId), its.Entries()[size_t(i)]);
        if (!err && flags & kPropNotRemote) err = kErrForbidden;
        if (!err && method) {
            MethodRequest request;
            request.options = kLocalRequest;
            request.id = method;
            request.parameters = its.Entries().data();
            request.count = count;
            err = ref->owner->ObjDoMethod(*ref, request);
        } else if (!err) {
            VectorRequest request;
            request.options = kLocalRequest | kGoOnAfterErrors;
            request.entries = its.Entries().data();
            request.count = count;
            err = ref->owner->ObjAttrVector(*ref, request);
        }
    }
    ReleaseServerRef(refnum);
    return err;
}
