// Programs elsewhere may ask graphs, tables, lists and trees for any property or method, with any
// types where no class tells them.
#include "Fuzz.h"
#include "context/Contexts.h"
#include "controls/IOName.h"
#include "graphs/GraphOnPanel.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PropCallHelper.h"
#include "protocols/ParamVectors.h"
#include "protocols/PropertyNews.h"
#include "server/RequestTypes.h"
#include "tables/Listbox.h"
#include "tables/TableOnPanel.h"
#include "tables/Tree.h"

namespace {

// The first number of each block of properties. The tests add an offset below 36, so some ids fall
// on no property at all. The blocks at 0x18D99000 and 0x18D9901C overlap and together reach up to
// 0x18D9903F.
constexpr uint32_t kFirstIds[] = {0x2C7A800,  0x632B400,  0x632CC00,  0x632D800,  0x632E400,  0x632F000,  0x632FC00,
                                  0x6330800,  0x6331400,  0x6333800,  0x6335000,  0x6336800,  0x6338C00,  0x633B000,
                                  0x633BC00,  0x633C800,  0x633E000,  0x633EC00,  0x633F800,  0x6340400,  0x6341000,
                                  0x6341C00,  0x6342800,  0x6343400,  0x6344000,  0x6344C00,  0x6345800,  0x6346400,
                                  0x6347000,  0x6347C00,  0xF159C00,  0x18166800, 0x1EE9D000, 0x2DB0B000, 0x33AFA000,
                                  0x393E8C00, 0x57EC2C00, 0x64AFA400, 0x72583C00, 0x72584000, 0x7A90C800, 0x7F6EBC00,
                                  0x18D99000, 0x18D9901C, 0x2F3FC00,  0xE354B000};

// The same for methods, with an offset below 24.
constexpr uint32_t kFirstMethodIds[] = {0x6327400, 0x632A400, 0x6331C00, 0x6337000,  0x6337C00, 0x6341800,
                                        0x6342800, 0x6343000, 0x6348400, 0x756A3800, 0x18D99400};

class AnyPropertyFuzzThreadTest : public GraphOnPanelTest {};

// Reads and writes random properties and calls random methods on a panel full of objects. What
// matters is that nothing breaks, so errors are fine and only counted.
TEST_F(AnyPropertyFuzzThreadTest, OfAnyTypeDoesNoHarm) {
    const TDImpPtr pair = (MakeClusterTD() << GetStringTDR() << GetStringTDR()).Canonical();
    const TDImpPtr numbers = (MakeClusterTD() << GetInt32TDR() << GetInt32TDR()).Canonical();
    const TDImpPtr types[] = {GetBooleanTDR(),
                              GetInt32TDR(),
                              GetInt8TDR(),
                              GetFloat64TDR(),
                              GetStringTDR(),
                              GetPathTDR(),
                              GetVariantTDR(),
                              pair,
                              numbers,
                              GetVoidTDR(),
                              MakeArrayTD(1, GetStringTDR()),
                              MakeArrayTD(2, GetStringTDR()),
                              MakeArrayTD(1, GetInt8TDR()),
                              MakeArrayTD(2, GetInt32TDR()),
                              MakeArrayTD(1, pair),
                              MakeArrayTD(1, numbers)};
    // Count the calls that went through without an error. Without them the test would also pass if
    // everything were refused at the door.
    int32_t answered = 0, called = 0;
    Fuzz(5, [&](FuzzRandom& random) {
        // Each round builds its panel anew, so whatever the calls did to the objects of one round
        // doesn't reach the next.
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        panel = MakeFullPanel(*vi);
        static constexpr int16_t kKinds[] = {kWaveformGraph, kXYGraph, kTransposedWaveformGraph, kStripChart};
        const TDImpPtr points = MakeArrayTD(1, (MakeClusterTD() << GetFloat64TDR() << GetFloat64TDR()).Canonical());
        const int16_t kind = kKinds[random() % 4];
        // The data must fit the kind of graph: points for an XY graph, single numbers for a chart
        // and a 2D array for the other two.
        AddGraph(kind, kind == kXYGraph      ? points
                       : kind == kStripChart ? GetFloat64TDR()
                                             : MakeArrayTD(2, GetFloat64TDR()));
        SetNumPlots(graph, 3);
        const Rect outer = {10, 10, 90, 130};
        auto* const table = AddControl<TableControl>(panel, kTableControlClass, MakeArrayTD(2, GetStringTDR()), outer);
        AddTableParts(table, outer, true);
        auto* const listbox = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), outer);
        AddTableParts(listbox, outer, false);
        // The numbers sent below run from -1 to 3. With four rows those are the valid indices plus
        // one before the start.
        listbox->Data().texts.Resize(4, 1);
        auto* const columns = AddControl<Listbox>(panel, kListboxControlClass, GetInt32TDR(), outer);
        AddTableParts(columns, outer, false);
        columns->listboxFlags = BaseListbox::kHasColumns;
        columns->Data().texts.Resize(4, 3);
        auto* const name = AddControl<StdTag>(panel, kTagClass, GetTagTDR(), outer);
        AddText(name, kTextPart, outer);
        name->tagType = random() % 2 ? kTagVISA : kTagPlivexChannel;
        auto* const tree = AddControl<Tree>(panel, kTreeClass, GetStringTDR(), outer);
        AddTableParts(tree, outer, false);
        // The numbers are levels: pear and apple lie under fruit, red under apple, and corn stands
        // beside fruit.
        for (const auto& [text, level] : {std::pair{"fruit", 0}, {"pear", 1}, {"apple", 1}, {"red", 2}, {"corn", 0}})
            tree->InsertItem(tree->Items().Count(), {{text}, "", level, 0, false});
        // Graph, table and tree are listed twice, which gives each of them 2 chances in 12 where
        // the others have 1.
        BasicObject* const objects[] = {graph, x, y, table, listbox, columns, name, tree, panel, graph, table, tree};
        for (int32_t i = 0; i < 5000; i++) {
            BasicObject* const object = objects[random() % std::size(objects)];
            const int32_t objectClass = GetQXObjClass(object, 0, false);
            std::vector<uint32_t> ids;
            // Mostly a single id. Each further one comes with a chance of 1 in 8, up to four.
            do ids.push_back(kFirstIds[random() % std::size(kFirstIds)] + random() % 36);
            while (random() % 8 == 0 && ids.size() < 4);
            // A property path is laid out as its length followed by that many ids, so a vector of
            // uint32_t can be read as one.
            std::vector<uint32_t> path = {uint32_t(ids.size())};
            path.insert(path.end(), ids.begin(), ids.end());
            const auto* const whole = reinterpret_cast<const PropPath*>(path.data());
            if (!QXObjClassPropertyInfo(objectClass, ids[0], whole)) continue;  // they are told that there is none
            // May be null when the class doesn't tell the type. Half of the time a known type that
            // isn't void is used as it is, so that enough requests get past the type check and
            // reach the property itself.
            const TDImpPtr wanted = QXObjClassPropertyTD(objectClass, ids[0], whole);
            const TDImpPtr& type =
                wanted && !wanted.IsVoid() && random() % 2 ? wanted : types[random() % std::size(types)];
            // A type picked at random may still clash with the known one. Such requests are left
            // out, and arbitrary types remain only where no type is known.
            if (wanted && !ServesAs(type, wanted)) continue;
            PropRequest request(type);
            if (type.IsNumeric()) request.value.SetInt32(int32_t(random() % 5) - 1);
            random() % 2 ? request.Read(object, ids) : request.Write(object, ids);
            // The request was run as a read or a write, with even odds, and error tells how it
            // ended.
            answered += !request.error;
        }
        for (int32_t i = 0; i < 5000; i++) {
            BasicObject* const object = objects[random() % std::size(objects)];
            MethodCall call;
            call.id = kFirstMethodIds[random() % std::size(kFirstMethodIds)] + random() % 24;
            if (!QXObjClassMethodInfo(GetQXObjClass(object, 0, false), call.id)) continue;
            // The entries point to the data of these values. Each value lives on the heap of its
            // own, so it stays where it is while the vector grows, and the vector outlives the
            // call.
            std::vector<std::unique_ptr<QXLocalValue>> values;
            // At least one, because the first entry is always there to take the answer.
            std::vector<PropEntry> entries(1 + random() % 5);
            for (PropEntry& entry : entries) {
                entry.type = types[random() % std::size(types)];
                values.push_back(std::make_unique<QXLocalValue>(entry.type));
                if (entry.type.IsNumeric()) values.back()->SetInt32(int32_t(random() % 5) - 1);
                // One parameter in eight comes without any data, which a method has to cope with.
                entry.data = random() % 8 ? values.back()->data : nullptr;
            }
            entries[0].flags = PropEntry::kRead;  // the answer
            call.parameters = entries.data();
            call.count = int32_t(entries.size());
            object->Method(call);
            called += !call.error;
        }
    });
    // Low on purpose: most random requests fail, and this only shows that a fair number got to the
    // end.
    EXPECT_GT(answered, 50);
    EXPECT_GT(called, 50);
}

// A program's machine tells its viewers what the program changes, and may say anything: also of which class the object
// is.
TEST_F(AnyPropertyFuzzThreadTest, ToldToAViewerDoesNoHarm) {
    const TestContext context;
    const TDImpPtr types[] = {GetBooleanTDR(),
                              GetInt32TDR(),
                              GetInt8TDR(),
                              GetFloat64TDR(),
                              GetStringTDR(),
                              GetVariantTDR(),
                              GetUInt64TDR(),
                              MakeArrayTD(1, GetStringTDR()),
                              GetPathTDR(),
                              GetVoidTDR(),
                              MakeArrayTD(1, GetInt8TDR())};
    int32_t answered = 0;
    Fuzz(5, [&](FuzzRandom& random) {
        // This instrument gets a path as its identity, where the one in the test above has none.
        vi.reset(CreateVI(kStandardVI,
                          LinkIdentity::InitFromPath(AutoPath(PathRef("/Seen.vi", PathRefFormatUnix())), context),
                          nullptr));
        panel = MakeFullPanel(*vi);
        AddGraph(kWaveformGraph, MakeArrayTD(2, GetFloat64TDR()));
        SetNumPlots(graph, 3);
        const Rect outer = {10, 10, 90, 130};
        auto* const table = AddControl<TableControl>(panel, kTableControlClass, MakeArrayTD(2, GetStringTDR()), outer);
        AddTableParts(table, outer, true);
        const BasicObject* const objects[] = {graph, x, y, table, panel};
        for (int32_t i = 0; i < 5000; i++) {
            const BasicObject* const object = objects[random() % std::size(objects)];
            // One message in four is a method call. In the others the method number stays 0 and
            // the entries name the properties.
            const bool isMethod = random() % 4 == 0;
            const uint32_t method =
                isMethod ? kFirstMethodIds[random() % std::size(kFirstMethodIds)] + random() % 24 : 0;
            std::vector<std::unique_ptr<QXLocalValue>> values;
            std::vector<PropEntry> entries(1 + random() % 3);
            for (PropEntry& entry : entries) {
                entry.id = kFirstIds[random() % std::size(kFirstIds)] + random() % 36;
                entry.type = types[random() % std::size(types)];
                values.push_back(std::make_unique<QXLocalValue>(entry.type));
                if (entry.type.IsNumeric()) values.back()->SetInt32(int32_t(random() % 5) - 1);
                entry.data = values.back()->data;
                // One entry in eight asks for a value, and the others carry one to be set.
                entry.flags = random() % 8 ? 0 : uint32_t{PropEntry::kRead};
            }
            // The order matters: the method number goes first and the entries after it, as the
            // receiver takes them apart in that order.
            TCPServerPacket packet(isMethod ? kTSObjDoMethodSend : kTSObjAttrVectorSend, 0, kTSOwnVersion);
            packet.PutLong(method);
            PutParamVector(packet, isMethod, entries.data(), int32_t(entries.size()));
            const AutoDSHandle<> bytes = packet.ReleasePacket();
            FPPropertyCall call;
            // The call holds only what follows the header, so that is skipped here.
            call.call.assign(*bytes + TSHeader::kSize, *bytes + DSGetHandleSize(bytes.Get()));
            const int32_t own = GetQXObjClass(object, 0, false);
            // The claimed class is the object's own in a third of the calls and otherwise any
            // number below 160, so it often contradicts the object that the uid names. The fourth
            // word is usually 0 and at most 5. The last runs from -1 to 2, with -1 stored as all
            // bits set.
            const uint32_t words[] = {random() % 3 ? random() % 160 : uint32_t(own), 0, object->uid,
                                      random() % 4 ? 0 : random() % 6, random() % 4 - 1};
            std::copy(std::begin(words), std::end(words), call.id);
            // A result of 0 is success and counts as answered.
            answered += !RunPropertyCall(*vi, call);
        }
    });
    EXPECT_GT(answered, 20);
}

}  // namespace
