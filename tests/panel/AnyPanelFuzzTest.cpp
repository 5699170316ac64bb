// Panels as no editor makes them, but without a damaged byte: any objects in each other, with any values where their
// classes expect them.
#include <cstring>
#include <memory>
#include <vector>

#include "Fuzz.h"
#include "actions/MouseDispatch.h"
#include "actions/PanelClick.h"
#include "heapobjs/FPDCO.h"
#include "heapobjs/GrowRecord.h"
#include "heapobjs/HeapLoad.h"
#include "heapobjs/HeapObjSaveTable.h"
#include "heapobjs/OHExtension.h"
#include "heapobjs/ObjectDrawing.h"
#include "heapobjs/PartIds.h"
#include "mgcore/MemoryManager.h"
#include "panel/KeyFocus.h"
#include "panel/PanelOpening.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDContainer.h"
#include "typedesc/InstrTypes.h"
#include "typedesc/Table.h"
#include "vi/VIFactory.h"
#include "vi/VISettings.h"
#include "windows/EventQueue.h"
#include "windows/Input.h"
#include "windows/WindowsFixture.h"

namespace {

// Invents front panels and exercises those that load. AnyStream stands in for a file format: as
// the loader asks for elements, classes and values, it makes up answers from random numbers,
// guided by a stack of open elements and a budget that bounds the panel's size. MakeAny gives a VI
// a fixed list of types, loads such a panel into its heap and returns null if loading fails. One
// test then calls the objects directly; the other opens the panel in a window, clicks it and
// writes values. Both need the type manager before the first panel and dispose of it after the
// last.
constexpr int32_t kTypes = 24;

// Answers whatever a loader asks for.
class AnyStream final : public LoadFormat, private IAttributeList {
public:
    explicit AnyStream(FuzzRandom& numbers) : random(numbers) {}

    SaveLoadErr GetAttributes(const IAttributeList** out) override { return *out = this, kSLDone; }
    // Nesting is tracked by BeginObject and EndObject alone, so the ends of bodies and arrays have
    // nothing to undo.
    SaveLoadErr EndObjectBody() override { return kSLDone; }
    SaveLoadErr EndArray() override { return kSLDone; }
    // GetInt hands out UIDs from 1 up to m_uid, so this range also hits some that name nothing
    // yet: with m_uid at 5 the result is 0 to 7, of which 0, 6 and 7 were not given out.
    SaveLoadErr ReadReferenceUID(int32_t* uid) override { return *uid = int32_t(random() % (m_uid + 3)), kSLDone; }
    // Once the budget is used up, every object is a reference, which stops the nesting. Before
    // that it is one in six.
    SaveLoadErr IsReference(bool* out) override { return *out = m_left < 0 || !UpTo(6), kSLDone; }
    SaveLoadErr ReadBool(bool* out) override { return *out = UpTo(2), kSLDone; }
    SaveLoadErr ReadTypeID(int32_t* out) override { return *out = Type(), kSLDone; }
    SaveLoadErr ReadPStr(PStr out) override { return ShortText(out, 255); }
    SaveLoadErr ReadStr31(PStr out) override { return ShortText(out, 31); }
    SaveLoadErr ReadInt64(int64_t* out) override { return *out = Number(), kSLDone; }
    SaveLoadErr ReadFloat32(float* out) override { return *out = float(Real()), kSLDone; }
    SaveLoadErr ReadFloat64(double* out) override { return *out = Real(), kSLDone; }
    SaveLoadErr ReadFloatExt(long double* out) override { return *out = Real(), kSLDone; }
    SaveLoadErr ReadColor(uint32_t* out) override { return *out = UpTo(3) ? random() & 0xFFFFFF : 0x1000000, kSLDone; }
    SaveLoadErr ReadPattern(uint8_t (&out)[8]) override {
        for (uint8_t& byte : out) byte = uint8_t(random());
        return kSLDone;
    }
    SaveLoadErr ReadRect(Rect* out) override {
        // Place() can be negative, so the rectangle may be empty or inverted: top 10 with a height
        // of -4 gives bottom 6.
        const auto top = Place(), left = Place();
        *out = {top, left, int16_t(top + Place()), int16_t(left + Place())};
        return kSLDone;
    }
    SaveLoadErr ReadLongRect(Rect32* out) override { return *out = {Place(), Place(), Place(), Place()}, kSLDone; }
    SaveLoadErr ReadPoint(Point* out) override { return *out = {Place(), Place()}, kSLDone; }
    SaveLoadErr ReadLongPoint(Point32* out) override { return *out = {Place(), Place()}, kSLDone; }
    SaveLoadErr ReadPStrList(CPStrHandle* out) override {
        std::string all(4, '\0');
        // The list starts with a four-byte count whose lowest byte comes first, then Pascal
        // strings follow. Two strings "a" and "%d" take 4 + 2 + 3 = 9 bytes. Text() stays below 40
        // bytes, so each length fits its byte.
        all[0] = char(UpTo(5));
        for (int i = 0; i < all[0]; i++) {
            const std::string text = Text();
            all += char(text.size()) + text;
        }
        *out = reinterpret_cast<CPStrHandle>(DSNewHandle(all.size()));
        std::memcpy(**out, all.data(), all.size());
        return kSLDone;
    }
    SaveLoadErr ReadLStr(LStrHandle* text) override {
        const std::string bytes = Text();
        return LStrFromPtr(text, int32_t(bytes.size()), bytes.data()) ? kSLNoMemory : kSLDone;
    }
    SaveLoadErr ReadPath(Path* path) override { return *path = FNotAPath(*path), kSLDone; }
    SaveLoadErr ReadDataSize(int32_t* size) override {
        // The text is kept so that the ReadBytes that follows can deliver exactly the size
        // announced here.
        m_text = Text();
        return *size = int32_t(m_text.size()), kSLDone;
    }
    SaveLoadErr ReadBytes(int32_t count, void* out) override {
        if (count != int32_t(m_text.size())) return kSLWrongContent;
        std::memcpy(out, m_text.data(), m_text.size());
        return kSLDone;
    }
    // Handles three cases: nothing open yet gives the root object, a tag set that knows the root
    // object tag is asking for array elements, and any other set is asking for the fields of the
    // innermost open element. An end tag is returned without opening anything, so it needs no
    // EndObject.
    SaveLoadErr BeginObject(const ISLTagSet& tags, const SLTag** tag, const IAttributeList** attributes) override {
        if (attributes) *attributes = this;
        if (m_open.empty()) return Open(tags, kRootObjectTag, tag);
        Element& now = m_open.back();
        if (tags.FindById(kRootObjectTag)->id != kEndTag) {  // within an array
            if (!now.elements) return *tag = tags.FindById(kEndTag), kSLDone;
            now.elements--;
            return Open(tags, kArrayElementTag, tag);
        }
        if (!now.isObject) {
            // The fields are drawn once, on the first request, and handed out one by one by later
            // calls.
            now.isObject = true;
            static constexpr int32_t kFirst[] = {SaveTag("objFlags"),     SaveTag("typeDesc"),  SaveTag("partID"),
                                                 SaveTag("masterPart"),   SaveTag("bounds"),    SaveTag("ddo"),
                                                 SaveTag("ddoList"),      SaveTag("partsList"), SaveTag("root"),
                                                 SaveTag("paneHierarchy")};
            // With the budget spent, the preferred fields are left out and the others become
            // rarer, one in twelve instead of one in three, so that open objects finish soon.
            const bool isSmall = m_left < 0;
            for (const int32_t id : kFirst)
                if (!isSmall && tags.FindById(id)->id != kEndTag && UpTo(12)) now.fields.push_back(id);
            // Goes through the low ids and keeps only those this tag set knows. Ids already listed
            // above are not filtered out, so a field below 640 can come twice.
            for (int32_t id = 0; id < 640; id++)
                if (tags.FindById(id)->id != kEndTag && !UpTo(isSmall ? 12 : 3)) now.fields.push_back(id);
        }
        while (now.next < now.fields.size() && tags.FindById(now.fields[now.next])->id == kEndTag) now.next++;
        if (now.next == now.fields.size()) return *tag = tags.FindById(kEndTag), kSLDone;
        return Open(tags, now.fields[now.next++], tag);
    }
    // There is no content to pass over, since it is made only when asked for.
    SaveLoadErr SkipObject(const SLTag& tag) override { return EndObject(tag); }
    // Elements left open inside the one being ended are dropped with it. The tag must belong to an
    // open element, or the loop would run past the bottom of the stack.
    SaveLoadErr EndObject(const SLTag& tag) override {
        while (m_open.back().tag != tag.id) m_open.pop_back();
        m_open.pop_back();
        return kSLDone;
    }
    bool AtEnd() const override { return m_open.empty(); }

private:
    // One open element. An array uses the count of elements still to come; an object uses its
    // drawn fields and the index of the next one.
    struct Element {
        int32_t tag, elements = 0;
        bool isObject = false;
        std::vector<int32_t> fields = {};
        size_t next = 0;
    };
    uint32_t UpTo(uint32_t end) { return random() % end; }
    // Array elements are passed over, so an object inside a ddoList answers with the tag of the
    // ddoList. That lets values and classes be chosen by the field they are for.
    int32_t Field() const {
        for (size_t i = m_open.size(); i--;)
            if (m_open[i].tag != kArrayElementTag) return m_open[i].tag;
        return kEndTag;
    }
    // Stores the id that was found rather than the one asked for, because EndObject compares with
    // the tag the loader received.
    SaveLoadErr Open(const ISLTagSet& tags, int32_t id, const SLTag** tag) {
        m_left--;
        *tag = tags.FindById(id);
        m_open.push_back({(*tag)->id});
        return kSLDone;
    }
    size_t BytesLeft() const override { return 100; }
    SaveLoadErr BeginElements(int32_t* count) override {
        *count = m_left < 0 ? 0 : int32_t(UpTo(5));
        // One time in eight the array holds one element fewer than announced, say 2 instead of 3.
        // An empty array is exempt: -1 would look to BeginObject like more elements to come.
        m_open.back().elements = *count - (*count && !UpTo(8));
        return kSLDone;
    }
    // Four times in five the previous type is repeated, so that neighbouring objects often agree
    // on their type. A new one is 0 to 25, two values more than the types MakeAny adds.
    int32_t Type() { return UpTo(5) ? m_type : m_type = int32_t(UpTo(kTypes + 2)); }
    SaveLoadErr ReadInteger(int32_t* out, uint32_t size) override {
        const int32_t tag = Field();
        if (tag == SaveTag("typeDesc")) return ReadTypeID(out);
        if (tag == SaveTag("partID") || tag == SaveTag("masterPart")) {
            *out = UpTo(4) ? int32_t(UpTo(kLastPart)) : int32_t(kFirstValuePart + UpTo(28));
            return kSLDone;
        }
        // The number is cut to the size of the field and keeps the sign that results: INT32_MAX
        // read as two bytes becomes -1, INT32_MIN becomes 0.
        const int64_t value = Number();
        *out = size == 4 ? int32_t(value) : size == 2 ? int16_t(value) : int8_t(value);
        return kSLDone;
    }
    // Seven times in twelve a small number from 0 to 11, otherwise one of the edge cases. The
    // highest power of two, 1 << 31, turns negative when read as four bytes.
    int64_t Number() {
        switch (UpTo(12)) {
            case 0:
                return -1;
            case 1:
                return int64_t(random());
            case 2:
                return int64_t{1} << UpTo(32);
            case 3:
                return UpTo(2) ? INT32_MAX : INT32_MIN;
            case 4:
                return 0;
            default:
                return UpTo(12);
        }
    }
    // Two times in three a plain value from 0 to 9.9, otherwise an extreme, an infinity or
    // not-a-number.
    double Real() {
        static constexpr double kOdd[] = {0, -1, 1e300, -1e300, __builtin_inf(), __builtin_nan(""), 1e-300};
        return UpTo(3) ? double(UpTo(100)) / 10 : kOdd[UpTo(7)];
    }
    // Mostly -4 to 55, so that objects overlap and lie where the tests click; one in fifteen is
    // any 16-bit value.
    int16_t Place() { return int16_t(UpTo(15) ? int32_t(UpTo(60)) - 4 : int32_t(random())); }
    std::string Text() {
        static const char* const kTexts[] = {"", "%d", "%.3f", "a", "one\ntwo", "%<%H:%M>T", "x;y", "\xC3\xA4\xFF"};
        if (UpTo(4)) return kTexts[UpTo(8)];
        // Up to 39 bytes, mostly of value 0 to 3. Zero bytes are among them, so callers have to
        // use the size and not look for a terminator.
        std::string text(UpTo(40), '\0');
        for (char& c : text) c = char(UpTo(3) ? UpTo(4) : random());
        return text;
    }
    // Writes a Pascal string, so the buffer needs room + 1 bytes and room must not exceed 255.
    // Only the limit of 31 ever shortens a text.
    SaveLoadErr ShortText(PStr out, uint32_t room) {
        const std::string text = Text().substr(0, room);
        out[0] = uint8_t(text.size());
        std::memcpy(out + 1, text.data(), text.size());
        return kSLDone;
    }

    SaveLoadErr GetInt(int32_t attribute, int32_t* out) const override {
        // Each request counts as a new object. The counter is mutable because attributes are read
        // through a const interface.
        if (attribute == kUIDAttribute) return *out = int32_t(++m_uid), kSLDone;
        return kSLNotFound;
    }
    // The value asked for is ignored. Where the table lists classes, a control is drawn first and
    // the rules below replace it by what the surrounding field expects, the last match winning.
    SaveLoadErr FindValueTag(int32_t, const SLTag* table, const SLTag** out) const override {
        // Any other table answers with its first entry, or not found when it is empty.
        if (table != kHeapClassTags) return *out = table, table->id == kEndTag ? kSLNotFound : kSLDone;
        static constexpr int32_t kControls[] = {79,  80,  81,  82,  83,  85,  86,  87,  88,  89,  91,  92,
                                                94,  95,  96,  100, 105, 148, 175, 181, 184, 194, 195, 207,
                                                223, 225, 226, 230, 231, 239, 258, 268, 305, 317, 389, 390};
        // 9 and 13 are listed twice and so come up twice as often as the others.
        static constexpr int32_t kParts[] = {9, 10, 11, 12, 13, 14, 104, 143, 200, 210, 224, 297, 149, 352, 9, 13};
        const int32_t field = Field();
        int32_t wanted = kControls[random() % std::size(kControls)];
        if (field == SaveTag("partsList") && random() % 6) wanted = kParts[random() % std::size(kParts)];
        // Only lists near the root get controllers for certain; in deeper ones the control drawn
        // above stays.
        if (field == SaveTag("ddoList") && m_open.size() < 5) wanted = kFPDCOClass;
        if (field == SaveTag("root")) wanted = kFrontPanelClass;
        if (field == kRootObjectTag) wanted = kExtensionClass;
        if (field == SaveTag("paneHierarchy") || field == SaveTag("topOrLeft") || field == SaveTag("botOrRight"))
            wanted = random() % 5 ? kPaneClass : kSplitterClass;
        if (field == SaveTag("conPane")) wanted = kConnectorPaneClass;
        if (field == SaveTag("keyMappingList")) wanted = 257;
        if (field == SaveTag("attachment")) wanted = kAttachmentClass;
        *out = FindTag(table, wanted);
        // One object in twenty gets any class of the table, whatever its field expects. The root
        // object and the root panel are exempt, so that the panel keeps its basic frame.
        if (field != kRootObjectTag && field != SaveTag("root") && !(random() % 20)) {
            uint32_t count = 0;
            while (table[count].id != kEndTag) count++;
            *out = table + random() % count;
        }
        return kSLDone;
    }

    FuzzRandom& random;
    std::vector<Element> m_open;
    std::string m_text;
    mutable uint32_t m_uid = 0;
    // m_left falls by one with each opened element, so the limits set in after 1501 of them.
    int32_t m_type = 1, m_left = 1500;
};

// A null result means that loading refused the panel, which is allowed. Callers skip that round
// and count the others.
std::unique_ptr<VirtualInstrument> MakeAny(FuzzRandom& random) {
    std::unique_ptr<VirtualInstrument> vi(CreateVI(kStandardVI, {}, nullptr));
    EXPECT_EQ(0, gTypeManager->NewInstrTypeRec(vi->Settings()));
    const TDImpPtr pair = (MakeClusterTD() << GetBooleanTDR() << GetStringTDR()).Canonical();
    const TDImpPtr numbers = (MakeClusterTD() << GetFloat64TDR() << GetInt32TDR()).Canonical();
    // The length must match kTypes, which also sets the range of Type(): with fewer entries the
    // rest would be null types.
    const TDImpPtr types[kTypes] = {GetBooleanTDR(),
                                    GetInt32TDR(),
                                    GetInt16TDR(),
                                    GetTimestampTDR(),
                                    pair,
                                    GetStringTDR(),
                                    GetPathTDR(),
                                    GetVariantTDR(),
                                    GetFloat64TDR(),
                                    GetFloatExtTDR(),
                                    GetComplex128TDR(),
                                    GetUInt8TDR(),
                                    GetInt64TDR(),
                                    GetTagTDR(),
                                    GetFixedPointTDR(),
                                    GetErrorIOTDR(),
                                    MakeArrayTD(1, GetFloat64TDR()),
                                    MakeArrayTD(1, GetStringTDR()),
                                    MakeArrayTD(2, GetStringTDR()),
                                    MakeArrayTD(2, GetFloat64TDR()),
                                    MakeArrayTD(1, pair),
                                    MakeArrayTD(1, GetBooleanTDR()),
                                    numbers,
                                    MakeArrayTD(3, GetInt32TDR())};
    for (const TDImpPtr& type : types) EXPECT_EQ(0, gTypeManager->AddType(vi->Settings(), type, nullptr));
    ObjectHeap* const heap = NewObjHeap(kPanelHeap, kExtensionClass, 0);
    EXPECT_EQ(0, vi->SetFPHeap(heap));
    AnyStream stream(random);
    HeapLoad load(stream, heap, 0x22308000, nullptr);
    // The heap was made with an extension as its first object, and the load gets that one as root.
    // FindValueTag therefore answers with the extension class for the root object.
    BasicObject* root = HeapExtension(heap);
    if (load.LoadRoot(&root)) return nullptr;
    MgErr failed = 0;
    BroadcastCall(heap, [&](BasicObject* object) {
        // The broadcast goes on after an error, so the check keeps the first one and spares the
        // remaining objects.
        if (!failed) failed = object->EndLoadData(load);
    });
    if (failed) return nullptr;
    BroadcastCall(heap, [](BasicObject* object) { object->CoordinatesAreAbsolute(false); });
    return vi;
}

// Calls objects without a window: sizes, drawing, showing values, mouse events and cloning.
// Results are mostly not checked, as the point is that each call returns.
TEST(AnyPanelFuzzTest, ItsObjectsAnswer) {
    const OpenTable table;  // graphs need it
    EXPECT_EQ(0, NewTypeManager());
    int32_t loaded = 0;
    Fuzz(600, [&](FuzzRandom& random) {
        const auto vi = MakeAny(random);
        if (!vi) return;
        loaded++;
        ObjectHeap* const heap = vi->GetFPHeap();
        BroadcastCall(heap, [](BasicObject* object) {
            Rect r = {};
            object->GetRect(&r, 0);
            const Rect larger = {0, 0, 50, 70};
            object->Size(&larger, 0);
            object->Size(nullptr, kButtonPart);
            GrowRecord grow = {};
            object->PrepareGrow(0, grow);
        });
        if (BasicObject* const root = HeapExtension(heap)->root) root->Draw(nullptr, 4);
        BroadcastCall(heap, [](BasicObject* object) {
            // Objects can sit in any field, so the class is tested before the cast, and a
            // controller may lack a ddo or data.
            auto* const controller = ObjIsKindOf(object, kFPDCOClass) ? static_cast<FPDCO*>(object) : nullptr;
            void* const value = controller && controller->ddo ? controller->DataPtr(controller->ddo, 0) : nullptr;
            if (!value) return;
            // A fresh value of the same type serves as the old one; the second call shows the data
            // without any old value.
            const QXLocalValue old(controller->GetTDR());
            oDisplayVal(controller->ddo, old.data, value, 0);
            oDisplayVal(controller->ddo, nullptr, value, 0);
        });
        for (const int32_t what : {weMouseMove, weMouseDown, wePopupClick, weMouseWheel}) {
            // Five points on the diagonal from 0 to 48, within the range Place() mostly uses.
            for (int16_t at = 0; at < 60; at += 12) {
                WEvent event = {};
                event.what = what;
                event.input.where = {at, at};
                DoMouse(&event, heap, false);
            }
        }
        ObjectHeap* copy = nullptr;
        const AutoReserveScratch scratch(heap, kCloneScratch);
        // Cloning may fail; only a finished copy is disposed of.
        if (!CloneObjHeap(heap, &copy)) DisposeHeapWithData(copy);
    });
    // Guards the test itself: if nearly every panel were refused, the rounds would pass without
    // testing anything.
    EXPECT_GT(loaded, 100);
    DisposeTypeManager();
}

// All members count, also those of clusters and of what arrays have.
void FillWithNumbers(QXDataPtr value, FuzzRandom& random) {
    const TDImpPtr& type = value.type;
    if (type.IsArray() && type.NumDims() == 1) {
        // Resized to 0 to 3 elements before they are counted below. Arrays of more dimensions keep
        // their size.
        EXPECT_EQ(0, value.SetArraySize(int32_t(random() % 4)));
    }
    if (type.IsCluster() || type.IsArray()) {
        for (int64_t i = value.ArrayElementCount(); i--;) FillWithNumbers(value.Element(i), random);
    } else if (type.IsNumeric()) {
        // Half are 0 to 2, the others at least 1e9, beyond what narrow integer types can hold.
        value.SetDouble(random() % 2 ? random() % 3 : 1e9 + random());
    } else if (type.IsString()) {
        EXPECT_EQ(0, value.SetString("some text"));
    }
}

struct AnyWindowFuzzTest : WindowsFixture {};
TEST_F(AnyWindowFuzzTest, ItShows) {
    const OpenTable table;  // graphs need it
    EXPECT_EQ(0, NewTypeManager());
    ASSERT_TRUE(WStartUserInterface());
    int32_t shown = 0;
    Fuzz(60, [&](FuzzRandom& random) {
        const auto vi = MakeAny(random);
        if (!vi || !OpenFrontPanel(vi.get(), true)) return;
        shown++;
        const WindHandle window = HeapGetWindow(vi->GetFPHeap());
        Pump();
        for (int at = 5; at < 60; at += 10) Click(window, at, at, 1 + random() % 3);
        Pump();
        // The clicks may have taken the panel away, so the heap is fetched again rather than kept
        // from before.
        if (!vi->GetFPHeap()) return;
        BroadcastCall(vi->GetFPHeap(), [&](BasicObject* object) {  // a program writes to all controls
            auto* const controller = ObjIsKindOf(object, kFPDCOClass) ? static_cast<FPDCO*>(object) : nullptr;
            void* const value = controller && controller->ddo ? controller->DataPtr(controller->ddo, 0) : nullptr;
            if (!value) return;
            const QXLocalValue old(controller->GetTDR());
            // Pairs the type with the controller's own data, so the new numbers land there while
            // old.data still holds the fresh value to compare with.
            FillWithNumbers({old.type, value}, random);
            oDisplayVal(controller->ddo, old.data, value, 0);
        });
        BroadcastCall(vi->GetFPHeap(), [](BasicObject* object) { oUpdate(object, 2); });
        Pump();
    });
    EXPECT_GT(shown, 5);
    DisposeTypeManager();
}

}  // namespace
