#include "protocols/PropertyNews.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <deque>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "QXManager/TextRecord.h"
#include "controls/TabControl.h"
#include "heapobjs/Above.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/ObjectRefArrays.h"
#include "heapobjs/TextProperties.h"
#include "protocols/FPObserver.h"
#include "protocols/PanelConnection.h"
#include "protocols/ParamVectors.h"
#include "protocols/ServedVIs.h"
#include "protocols/TableNews.h"
#include "qxrt/References.h"
#include "server/Above.h"
#include "server/Application.h"
#include "server/MethodParameters.h"
#include "tables/TableControl.h"
#include "tables/TableRows.h"
#include "tables/Tree.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDContainer.h"
#include "translation/Above.h"
#include "vi/Above.h"
#include "vicontrols/SubPanel.h"

namespace {

enum Id { kClass, kReserved, kUid, kSubKind, kIndex };  // words of FPPropertyCall::id

// False for references, whose numbers only mean something on this machine, and for values, which are told by
// themselves.
bool CanBeTold(const PropEntry& entry) {
    const bool isWritten = entry.data && entry.type && !(entry.flags & PropEntry::kRead);
    return isWritten && !entry.type.IsRefnum() && !IsValueProperty(entry);
}

// Viewers repeat these methods. All others stay with the program, whatever the other machine asks: they may write files
// or the clipboard, or give answers that only the program wants. New values are told by themselves.
bool IsForViewers(uint32_t method) {
    const PropInfo* const row = QXObjFindMethodInfoById(method);
    return row && row->flags & kMethodForViewers;
}

// A viewer in control sends back each value that changes at his place: an old one could replace what the program has
// written since. Such are the cells of a table, except its headers.
bool SetsValue(const MethodRequest& request) {
    const MethodParameters given(request);
    const bool isOfTable = request.id == kSetCell || request.id == kSetCell2;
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
ObjectWords WordsOf(const BasicObject& object) {
    ObjectWords words = {};
    words[kUid] = object.uid;
    words[kIndex] = UINT32_MAX;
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
    call->isFlash = method == kRevealMethod;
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
    for (const auto& [connection, viKey] : ViewersOf(*ref.GetVI())) {
        // A loop that colors a table is faster than any line.
        gWaitingBytes < kMostWaiting ? connection->ExpectMessages(1) : connection->ExpectFewMessages();
        connection->PostMessage(kFPServerDoDDOAttrCall, viKey, call);
    }
}

// The numbers by which programs choose a part. Plot areas come first, since their size moves the scales, and then
// scales, since they say what the places of cursors mean.
const std::vector<const PropRow*>& PartChoices() {
    static const auto all = [] {
        std::vector<const PropRow*> found;
        for (const PropRows* its = PropRows::First(); its; its = its->next)
            for (const PropRow& row : std::span(its->rows, its->count))
                if (row.flags & kPropChoosesPart) found.push_back(&row);
        std::ranges::sort(found, {}, [](const PropRow* row) {
            return std::pair(!(row->flags & kPropOfPlotArea), row->flags & kPropPartFlags);
        });
        return found;
    }();
    return all;
}
// Reads or writes the number of the chosen part. Neither a program nor a viewer hears of it. False: there is none.
bool AccessChoice(const QXObjRef& ref, const PropRow& choice, int32_t* number, uint32_t flags) {
    PropEntry entry;
    entry.flags = flags;
    entry.id = choice.first;
    entry.type = GetInt32TDR();
    entry.data = number;
    PropCall call;
    call.prop = &entry;
    BasicObject* const object = WithoutTypeDef(ref.GetObject());
    if (object) object->Property(call);
    return object && !call.error;
}

// The properties that programs have written, without their values. A viewer who comes later loads the panel as it was
// saved, and is told what they are now.
struct WrittenProperty {
    std::vector<uint32_t> path;  // ids; the last one is the property's own
    TDImpPtr type;
    int32_t turn;                                             // as its row says
    std::set<std::pair<const PropRow*, int32_t>> parts = {};  // those whose property it is; empty: the object's own
};
struct WrittenOfObject {
    std::vector<WrittenProperty> properties;
    bool hasCells = false;  // a program has changed single cells of a table, or items of a tree
    bool hasWords = false;  // a program has selected words in a text, to change them
};
struct WrittenOfVI {
    std::map<ObjectWords, WrittenOfObject> ofObjects;
    std::optional<ObjectWords> focus;  // who shall get the keys: panels without a window give them to nobody
};
std::map<const VirtualInstrument*, WrittenOfVI>& AllWritten() {
    static auto& all = *new std::map<const VirtualInstrument*, WrittenOfVI>;
    return all;
}

PropInfo RowOf(uint32_t property) {
    const PropInfo* const row = QXObjFindPropertyInfoById(property);
    return row ? *row : PropInfo();
}
// Leads the path of a property to the whole to which it belongs.
PropInfo LeadToWhole(std::vector<uint32_t>* path) {
    const bool isTextOfPart = path->size() == 2 && path->back() == kTextOfLabel;
    const PropInfo row = RowOf(isTextOfPart ? path->front() : path->back());
    if (!row.whole) return row;
    if (isTextOfPart) path->pop_back();
    path->back() = row.whole;
    return RowOf(row.whole);
}
TDImpPtr TypeOfWhole(uint32_t whole, const TDImpPtr& part) {
    uint32_t next = whole + 1;
    if (RowOf(next).whole != whole) return MakeArrayTD(1, part);
    TDWMultiContainer all = MakeClusterTD();
    for (; RowOf(next).whole == whole; next++) all << part;
    return all.Canonical();
}

void NoteWritten(const QXObjRef& ref, const PropEntry& entry) {
    std::vector<uint32_t> path = {entry.id};
    if (entry.flags & PropEntry::kHasPath && entry.path)
        path.assign(entry.path->ids, entry.path->ids + entry.path->count);
    const uint32_t id = path.back(), flags = RowOf(path.front()).flags;
    const uint32_t partFlags = flags & kPropChoosesPart ? 0 : flags & kPropPartFlags;
    WrittenOfVI& all = AllWritten()[ref.GetVI()];
    if (path.size() == 1 && id == kKeyFocusProperty) {
        if (*static_cast<const uint8_t*>(entry.data))
            all.focus = WordsOf(ref);
        else if (all.focus == WordsOf(ref))
            all.focus.reset();
        return;
    }
    WrittenOfObject& its = all.ofObjects[WordsOf(ref)];
    its.hasCells |= path.size() == 1 && ChoosesCells(id);
    its.hasWords |= id >= kSelection && id <= kSelectionEnd;
    const int32_t turn = LeadToWhole(&path).Turn();
    auto at = std::ranges::find(its.properties, path, &WrittenProperty::path);
    if (at == its.properties.end()) {
        const TDImpPtr type = path.back() == id ? entry.type : TypeOfWhole(path.back(), entry.type);
        at = std::ranges::upper_bound(its.properties, turn, {}, &WrittenProperty::turn);
        at = its.properties.insert(at, {std::move(path), type, turn});
    }
    for (const PropRow* const choice : PartChoices())
        if (int32_t part; partFlags & choice->flags && AccessChoice(ref, *choice, &part, PropEntry::kRead))
            at->parts.insert({choice, part});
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
    void Add(const WrittenProperty& one) {
        PropEntry entry;
        entry.id = one.path[0];
        entry.type = one.type;
        if (one.path.size() > 1) {
            m_paths.push_back({uint32_t(one.path.size())});
            m_paths.back().insert(m_paths.back().end(), one.path.begin(), one.path.end());
            entry.flags |= PropEntry::kHasPath;
            entry.path = reinterpret_cast<PropPath*>(m_paths.back().data());
        }
        Add(entry);
    }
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
    QXDataPtr& Give(uint32_t id, const TDImpPtr& type) {  // answers the value, for the caller to fill
        PropEntry entry;
        entry.flags = 0;
        entry.id = id;
        entry.type = type;
        m_values.push_back(std::make_unique<QXLocalValue>(type));
        entry.data = m_values.back()->data;
        m_entries.push_back(entry);
        return *m_values.back();
    }
    void Post(FPServerConnection& connection, uint32_t viKey) const {
        PostProperties(connection, viKey, m_ref, m_entries);
    }
    void TellViewers() const { TellViewersOfProperties(m_ref, m_entries.data(), int32_t(m_entries.size())); }

private:
    QXObjRef& m_ref;
    std::vector<PropEntry> m_entries;
    std::vector<std::unique_ptr<QXLocalValue>> m_values;
    std::deque<std::vector<uint32_t>> m_paths;  // as PropPaths
};

// Adds what programs have written for parts of one kind, and which of them is chosen.
void AddParts(QXObjRef& ref, const PropRow& choice, std::vector<WrittenProperty>& written, PropertiesNow* now) {
    std::set<int32_t> parts;
    for (const WrittenProperty& one : written)
        for (const auto& [by, part] : one.parts)
            if (by == &choice) parts.insert(part);
    const bool isChosen = std::ranges::any_of(
        written, [&choice](const WrittenProperty& one) { return one.path == std::vector{choice.first}; });
    int32_t before;
    if ((parts.empty() && !isChosen) || !AccessChoice(ref, choice, &before, PropEntry::kRead)) return;
    PropEntry number;
    number.id = choice.first;
    number.type = GetInt32TDR();
    for (int32_t part : parts) {
        if (!AccessChoice(ref, choice, &part, 0)) continue;  // it has gone
        now->Add(number);
        for (WrittenProperty& one : written)
            if (one.parts.contains({&choice, part})) now->Add(one);
    }
    AccessChoice(ref, choice, &before, 0);
    now->Add(number);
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

// Tells a viewer which look each word of a text has, and then which words the program has selected.
void PostWords(FPServerConnection& connection, uint32_t viKey, const VirtualInstrument& vi, const BasicObject* object) {
    const bool hasWords = ObjIsKindOf(object, kLabelClass) && !ObjIsKindOf(object, kMultiLabelClass);
    TextRecord* const text = hasWords ? static_cast<const Label*>(object)->textRec : nullptr;
    struct Run {
        int32_t font, start, end;
        uint32_t color;
    };
    std::vector<Run> runs(size_t(text ? TGetRunCount(text) : 0));
    if (runs.size() < 2) return;
    for (size_t i = 0; i < runs.size(); i++)
        TGetRun(text, int32_t(i), &runs[i].font, &runs[i].color, &runs[i].start, &runs[i].end);
    const bool hasFonts = std::ranges::any_of(runs, [&runs](const Run& one) { return one.font != runs[0].font; });
    const TDImpPtr number = GetInt32TDR(), flag = GetBooleanTDR(), color = GetUInt32TDR();
    const TDImpPtr font =
        (MakeClusterTD() << GetStringTDR() << number << flag << flag << flag << flag << color).Canonical();
    WithObject(vi, WordsOf(*object), [&](QXObjRef& ref) {
        PropertiesNow now(ref);
        const auto select = [&](int32_t start, int32_t end) {
            now.Give(kSelectionStart, number).SetInt32(start);
            now.Give(kSelectionEnd, number).SetInt32(end);
        };
        for (const Run& one : runs) {
            select(one.start, one.end);
            QXDataPtr& look = now.Give(hasFonts ? kFontOfText : kColorOfText, hasFonts ? font : color);
            FontToPropValue(one.font, one.color, hasFonts ? kWholeFont : kFontColor, look);
        }
        int32_t start, end;
        TGetSelection(text, &start, &end);
        select(start, end);
        connection.ExpectMessages(1);
        now.Post(connection, viKey);
    });
}

// Whoever moves a control moves its parts, and a tab control what lies on its pages: the outermost objects come first.
std::vector<std::pair<ObjectWords, WrittenOfObject*>> FromOutside(const VirtualInstrument& vi, WrittenOfVI& written) {
    std::vector<std::pair<ObjectWords, WrittenOfObject*>> all;
    for (auto& [words, its] : written.ofObjects) all.push_back({words, &its});
    std::ranges::stable_sort(all, {}, [&vi](const auto& one) {
        int32_t depth = 0;
        for (const BasicObject* at = HeapUIDToObj(vi.GetFPHeap(), one.first[kUid]); at; at = at->owner) depth++;
        return depth;
    });
    return all;
}

}  // namespace

void NotePropertyForViewers(const QXObjRef& ref, const PropEntry& entry) {
    const VirtualInstrument* const vi = ref.GetVI();
    if (!vi || !CanBeTold(entry)) return;
    // A program may write the text of a button or an item by a reference to that text.
    const BasicObject* const object = ref.GetObject();
    const BasicObject* const control = ObjIsKindOf(object, kMultiLabelClass) ? object->owner : nullptr;
    PropEntry texts = entry;
    texts.id = ObjIsKindOf(control, kBooleanClass) ? kTextsOfButton
               : ObjIsKindOf(control, kRingClass)  ? kNamesOfItems
                                                   : 0;
    if (entry.id != kTextOfLabel || !texts.id) return NoteWritten(ref, entry);
    texts.type = MakeArrayTD(1, entry.type);
    WithObject(*vi, WordsOf(*control), [&texts](const QXObjRef& its) { NoteWritten(its, texts); });
}
void TellViewersOfTexts(const BasicObject& object) {
    constexpr uint32_t kCaptionOfPage = 0x18044C05, kItemsOfList = kListboxIds + 9;
    // With each property, how many dimensions its array has.
    constexpr std::pair<uint32_t, uint32_t> kTexts[] = {
        {kTextOfLabel, 0},        {kCaptionOfPage, 0},         {kTextsOfButton, 1},  {kNamesOfItems, 1},
        {kItemsOfList, 1},        {kTableIds + 0xD, 1},        {kTableIds + 0xE, 1}, {kMulticolumnIds, 2},
        {kMulticolumnIds + 5, 1}, {kMulticolumnIds + 0x32, 1}, {kTreeIds, 1},        {kTreeIds + 0x40, 1}};
    const VirtualInstrument* const vi = HeapGetVI(object.heap);
    if (!vi) return;
    if (ObjIsKindOf(&object, kTabControlClass))
        for (int32_t i = 0; const BasicObject* const page = static_cast<const TabControl&>(object).PageAt(i); i++)
            TellViewersOfTexts(*page);
    WithObject(*vi, WordsOf(object), [&](QXObjRef& ref) {
        PropertiesNow now(ref);
        for (const auto& [property, dimensions] : kTexts) {
            if (!QXObjClassPropertyInfo(ref.GetClassId(), property)) continue;
            PropEntry entry;
            entry.id = property;
            entry.type = dimensions ? MakeArrayTD(dimensions, GetStringTDR()).Canonical() : GetStringTDR();
            NoteWritten(ref, entry);
            if (HasViewers(vi)) now.Add(entry);
        }
        now.TellViewers();
    });
}
void TellViewersOfProperties(const QXObjRef& ref, const PropEntry* entries, int32_t count) {
    if (!HasViewers(ref.GetVI())) return;
    std::vector<PropEntry> written;
    std::copy_if(entries, entries + count, std::back_inserter(written), CanBeTold);
    if (!written.empty()) Tell(ref, 0, written.data(), static_cast<int32_t>(written.size()));
}
void TellNewViewerOfProperties(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey) {
    constexpr size_t kMostForObject = 4;
    const auto found = AllWritten().find(&vi);
    if (found == AllWritten().end()) return;
    connection.ExpectMessages(kMostForObject * found->second.ofObjects.size());
    const auto all = FromOutside(vi, found->second);
    for (const bool isLast : {false, true})  // a control's place depends on its parts, too
        for (const auto& [words, written] : all)
            WithObject(vi, words, [&, &its = *written](QXObjRef& ref) {
                BasicObject* const object = WithoutTypeDef(ref.GetObject());
                if (ref.GetObjSubKind()) return;  // plots come with the values
                if (!isLast && its.hasCells && ObjIsKindOf(object, kTreeClass))
                    PostItems(connection, viKey, ref, *static_cast<Tree*>(object));
                PropertiesNow now(ref);
                for (WrittenProperty& one : its.properties)
                    if (one.parts.empty() && isLast == (one.turn > 0)) now.Add(one);
                now.Post(connection, viKey);
            });
}
void TellNewViewerOfParts(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey) {
    const auto found = AllWritten().find(&vi);
    if (found == AllWritten().end()) return;
    connection.ExpectMessages(found->second.ofObjects.size());
    for (const auto& [words, written] : FromOutside(vi, found->second))
        WithObject(vi, words, [&, &its = *written](QXObjRef& ref) {
            BasicObject* const object = WithoutTypeDef(ref.GetObject());
            PropertiesNow now(ref);
            if (its.hasCells && ObjIsKindOf(object, kBaseTableClass))
                ForEachLook(*static_cast<BaseTable*>(object), [&now](const PropEntry& one) { now.Add(one); });
            // The object is such a part itself. What a program has written by the graph moves the range of a scale.
            if (ref.GetObjSubKind() || ObjIsKindOf(object, kScaleClass))
                for (WrittenProperty& one : its.properties) now.Add(one);
            for (const PropRow* const choice : PartChoices()) AddParts(ref, *choice, its.properties, &now);
            now.Post(connection, viKey);
            if (!its.hasWords) return;
            const auto postWords = [&](const BasicObject* one) { PostWords(connection, viKey, vi, one); };
            postWords(object);
            if (ObjIsKindOf(object, kGrouperClass)) static_cast<Grouper*>(object)->ForEachPart(postWords);
        });
}
void TellNewViewerOfKeyFocus(FPServerConnection& connection, const VirtualInstrument& vi, uint32_t viKey) {
    const auto found = AllWritten().find(&vi);
    if (found == AllWritten().end() || !found->second.focus) return;
    uint8_t hasFocus = 1;
    PropEntry entry;
    entry.flags = 0;
    entry.id = kKeyFocusProperty;
    entry.type = GetBooleanTDR();
    entry.data = &hasFocus;
    WithObject(vi, *found->second.focus, [&](const QXObjRef& ref) { PostProperties(connection, viKey, ref, {entry}); });
}
void ForgetWrittenProperties(const VirtualInstrument& vi) {
    AllWritten().erase(&vi);
}
void TellViewersOfMethod(const QXObjRef& ref, const MethodRequest& request) {
    if (ChangesItems(request.id) && ref.GetVI()) AllWritten()[ref.GetVI()].ofObjects[WordsOf(ref)].hasCells = true;
    if (!HasViewers(ref.GetVI())) return;
    if (IsForViewers(request.id) && !SetsValue(request)) Tell(ref, request.id, request.parameters, request.count);
    if (request.id == StdSubPanel::kInsert || request.id == StdSubPanel::kRemove) FPServerUpdateSubPanels(*ref.GetVI());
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
        uint64_t flags = 0;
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
