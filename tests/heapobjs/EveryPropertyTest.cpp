// Sample objects of all classes are asked for each property and method that these have.
#include <sstream>
#include <utility>

#include "controls/ArrayOnPanel.h"
#include "controls/Collection.h"
#include "controls/TabControl.h"
#include "graphs/GraphOnPanel.h"
#include "graphs/ScaleSettings.h"
#include "heapobjs/Cluster.h"
#include "heapobjs/FindPart.h"
#include "heapobjs/MultiCosmetic.h"
#include "heapobjs/MultiLabel.h"
#include "heapobjs/ObjectProperties.h"
#include "heapobjs/PanelState.h"
#include "heapobjs/PropCallHelper.h"
#include "panes/Splitter.h"
#include "server/RequestTypes.h"
#include "tables/Listbox.h"
#include "tables/TableOnPanel.h"
#include "tables/Tree.h"
#include "tdcore/TDCollection.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDMeasureData.h"
#include "typedesc/CompatibilityTypes.h"
#include "typedesc/ObjectClasses.h"

namespace {

// Each test builds objects and hands them to Ask, in general with a list of ids and the answers
// wanted. Ask takes the list apart and calls Answer for a property or CallMethod for a method; the
// error numbers that come back are compared as text. The objects get parts, scales and data first,
// as answers can depend on what an object has. vi, panel, graph and x come from the base fixture.
class EveryPropertyThreadTest : public GraphOnPanelTest {
protected:
    static constexpr Rect kPlace = {10, 10, 110, 210};

    void SetUp() override {
        GraphOnPanelTest::SetUp();
        // The table is fetched after the base setup and given back before the base teardown, so
        // that it is there for the whole body of a test.
        GetObjInfoTableIdx();
    }
    void TearDown() override {
        DisposeObjInfoTableIdx();
        GraphOnPanelTest::TearDown();
    }

    // Starts over with an empty panel. The new VI is made before reset deletes the old one. With
    // the old one go its panel and the controls on it, so pointers to earlier samples, graph and x
    // included, must not be used until they are set again.
    void NewPanel() {
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        panel = MakeFullPanel(*vi);
    }
    // Gives an object a stock of parts, so that properties which reach for a label, a bar or a
    // button find one. The set is the same for whatever class it is called on.
    static void AddParts(Grouper* to) {
        constexpr Rect kText = {10, 10, 25, 60};
        for (const int16_t id : {kLabelPart, kCaptionPart, kTextPart, kUnitLabelPart}) AddText(to, id, kText);
        auto* const number =
            static_cast<NumericLabel*>(AddText(to, kNumberTextPart, kText, kOneLine | kEditable, kNumericLabelClass));
        EXPECT_EQ(0, LStrFromPtr(&number->format, 2, reinterpret_cast<const uint8_t*>("%d")));
        for (const int16_t id : {kRingTextPart, kButtonTextPart}) {
            auto* const several = static_cast<MultiLabel*>(AddText(to, id, kText, kOneLine, kMultiLabelClass));
            // A count of 2 in four bytes, then each text behind its length: 4 + (1 + 3) + (1 + 2)
            // = 11 bytes. The size has to be given because the zeros in the count would end a C
            // string after one byte.
            DSSetHandleFromBytes(reinterpret_cast<UHandle*>(&several->buf), "\2\0\0\0\3off\2on", 11);
        }
        AddPart<MultiCosmetic>(to, kMultiCosmeticClass, kButtonPart, {10, 10, 50, 50});
        for (const int16_t id : {kIncrementPart, kDecrementPart, kHousingPart, kThumbPart, kThumbFillPart, kContentPart,
                                 kHorizontalBarPart, kVerticalBarPart, kColorSwatchPart, kFormatPart, kDropDownPart,
                                 kBrowsePart, kButtonGrowPart, kOverflowPart, kSplitterBarPart, kFramePart})
            AddPart<Cosmetic>(to, kCosmeticClass, id, {10, 10, 60, 60});
    }
    // Makes one control on a panel of its own, together with the parts of AddParts. The result is
    // good only until the next call, as NewPanel deletes the panel before.
    DDO* Control(int32_t heapClass, const TDImpPtr& type) {
        NewPanel();
        auto* const control = AddControl<DDO>(panel, heapClass, type, kPlace);
        AddParts(control);
        // Three classes also get a scale from 0 to 10; the others are ready here. 101 is the class
        // that the samples call ColorRamp.
        if (heapClass != kSlideClass && heapClass != kKnobClass && heapClass != 101) return control;
        Scale* const scale = AddScale(control, {0, 10, 100, 59}, kScaleFlags);
        if (heapClass == kKnobClass) scale->objFlags |= Scale::kCircular;
        EXPECT_EQ(0, SetScaleRange(scale, kForceMarkers, 0, 10));
        return control;
    }

    // Errors of reading it, and of writing the same value back. Where no class tells the type one is found that serves.
    static std::string Answer(BasicObject* object, uint32_t id) {
        const TDImpPtr number = GetInt32TDR(), text = GetStringTDR();
        const TDImpPtr two = (MakeClusterTD() << number << number).Canonical();
        // A type known to the class is the only one tried. If there is none, or only void, the
        // nine candidates below take its place, the simple ones first.
        const TDImpPtr own = QXObjClassPropertyTD(GetQXObjClass(object), id);
        std::vector<TDImpPtr> types = {own};
        if (!own || own.IsVoid())
            types = {number,
                     text,
                     two,
                     (MakeClusterTD() << number << text).Canonical(),
                     (MakeClusterTD() << number << number << number).Canonical(),
                     (MakeClusterTD() << number << number << number << number).Canonical(),
                     MakeArrayTD(1, number),
                     MakeArrayTD(1, text),
                     MakeArrayTD(1, two)};
        std::string answer;
        // Stops at the first type that reads without an error. If the number fails but the text
        // can be read and its write gives 1029, the answer is 0/1029. When none can be read, the
        // pair of the last type stands, so the order of the candidates is part of the result.
        for (const TDImpPtr& type : types) {
            PropRequest request(type);
            request.Read(object, {id});
            const MgErr read = request.error;
            // Tried even after a failed read, as an answer has two numbers in each case, for
            // example 1058/1043. The read error was saved first because the write puts its own
            // result into the same member.
            request.Write(object, {id});
            answer = std::to_string(read) + "/" + std::to_string(request.error);
            if (!read) break;
        }
        return answer;
    }
    // expected: each answer (of a property as above, of a method without parameters behind "=") and the ids that have
    // it. Two digits stand for the end of an id that begins as the one before.
    static void Ask(const char* name, BasicObject* object, const char* expected) {
        // With 0/1029 6327800-06 632A803-05 0D 13, the first word is kept as the answer. Then
        // 6327800 to 6327806, 632A803 to 632A805, 632A80D and 632A813 are each asked and compared
        // with it.
        std::istringstream words(expected);
        // Keeps its upper digits from word to word for the two-digit form, so a list has to begin
        // with an answer followed by a full id.
        uint32_t id = 0;
        for (std::string word, answer; words >> word;) {
            if (word[0] == '=' || word.find('/') != std::string::npos) {
                answer = word;
                continue;
            }
            const size_t dash = word.find('-');
            const auto number = [&](size_t at) { return uint32_t(std::stoul(word.substr(at), nullptr, 16)); };
            // The length of the part before the dash, or of the whole word without one, tells the
            // short form: two digits replace the low byte of the id before. stoul stops at the
            // dash by itself.
            id = std::min(dash, word.size()) == 2 ? (id & ~0xFFu) | number(0) : number(0);
            // The end of a range also gives only the low byte, so a range cannot cross into the
            // next 256 ids: the lists write 632B3FF and 632B400-0B as two words.
            for (const uint32_t last = dash == std::string::npos ? id : (id & ~0xFFu) | number(dash + 1);; id++) {
                // A mismatch is noted and the loop goes on, so one run shows all wrong ids. The
                // object is the same for the whole list, and what a write or a method has changed
                // is still there for the ids behind it; reordering a list can therefore change its
                // answers.
                EXPECT_EQ(answer,
                          answer[0] == '=' ? "=" + std::to_string(CallMethod(object, id, {})) : Answer(object, id))
                    << name << " " << std::hex << id;
                // Left before the increment, so the last id is included and id stays on it for the
                // next short form. An end below the begin would run on until the 32 bits wrap
                // around.
                if (id == last) break;
            }
        }
    }
};

struct Sample {
    const char* name;
    int32_t heapClass;
    // A function and not the type itself: this lets the tables be constexpr, and the type is only
    // fetched when the test runs.
    const TDImpPtr& (*type)();
    const char* expected;
};
const TDImpPtr& RefType() {
    return GetCompatibilityTableTDR(51);
}

TEST_F(EveryPropertyThreadTest, OfControlsAnswers) {
    // 0/0 marks what can be read and written, 0/1029 what can be read but refuses the write, and =
    // stands before the result of a method. Some ids occur in several lists, such as 633B000 for
    // Numeric, Ring, Slide, Knob and ColorRamp, so a change to one of them shows in more than one
    // sample.
    static constexpr Sample kSamples[] = {
        {"Boolean", kBooleanClass, GetBooleanTDR,
         "0/1029 6327800-06 632A803-05 0D 13 6332004-05 1A-1B 22 30-35 3E 40 6333806 09 0/0 632A800-02 09 0C "
         "6332000-03 0D 0F 14 1C 1F 21 3D 3F 6333801-05 07 0A 0C 1043/1058 632A806-08 6332026 0/1058 632A80A-0B "
         "0F-12 6332007-08 20 25 36 3A-3B 53/1029 632A814-17 633201D 0/1043 633200E 3C 1/1 6332010 12 37-39 "
         "633380B 1/1029 6332011 2F 1/1058 6332027 1/1043 6332013 0/1087 6332015-18 1E 28-29 2B 2E 0/1058 633202A "
         "2C-2D "
         "0/1043 6332019 1058/91 6332023 41 1058/1 6332024 1058/1043 6332043 1043/1043 6333808 =53 6327401-08 0A-0D "
         "6331C06-07 0F 11-13 15 =1073 632A400 02-04 06-07 6331C01-04 =0 632A401 05 6327400 6331C00 05 0C 14 =1043 "
         "6331C08 0B 0D =1 6331C0E"},
        {"Numeric", kNumericClass, GetInt32TDR,
         "0/0 633B000-02 08 0B-0F 633BC01 04-09 0/1043 633B003 1E 20 1192/1192 633B004-07 0/1029 633B00A 633BC03 "
         "1/1 633B010-11 1086/1043 633B012-1D 1F 0/1054 633BC02"},
        {"String", kStringClass, GetStringTDR,
         "0/0 6345800-03 05-08 0A 0D-10 12 15 0/1029 6345804 0/1043 6345809 0B 1058/1 634580C 0/1362 6345811 "
         "0/1054 6345813-14 =0 6345400 03 =1 6345401-02"},
        {"RefNum", kRefNumClass, RefType, "1072/1072 6334400 4F806401 =1043 5E48E400"},
        {"ColorBox", kColorBoxClass, GetUInt32TDR, "0/0 6332C00-04 0/1043 6332C05 1058/1 6332C06"},
        {"Ring", kRingClass, GetInt32TDR,
         "0/0 633B000-02 08 0B-0F 633C800-05 07-08 0B-11 13-14 633E000-01 03 07-08 0/1043 633B003 1E 20 1192/1192 "
         "633B004-07 0/1029 633B00A 633C806 09 12 1/1 633B010-11 633C80A 633E004-05 1086/1043 633B012-1D 1F 0/1058 "
         "633E006"},
        {"Slide", kSlideClass, GetFloat64TDR,
         "0/0 633B000-02 08 0B-0F 633F800-06 0D-10 6340401-02 0/1043 633B003 1E 20 1192/1192 633B004-07 0/1029 "
         "633B00A 633F808 0B 6340403 1/1 633B010-11 1086/1043 633B012-1D 1F 0/1054 633F809 1054/1054 633F80A 0/1 "
         "633F80C =1043 633F400-01"},
        {"Knob", kKnobClass, GetFloat64TDR,
         "0/0 633B000-02 08 0B-0F 633F800-06 0D-10 6341001-02 0/1043 633B003 1E 20 1192/1192 633B004-07 0/1029 "
         "633B00A 633F808 0B 6341000 1/1 633B010-11 1086/1043 633B012-1D 1F 0/1054 633F809 1054/1054 633F80A 0/1 "
         "633F80C =1043 633F400-01"},
        {"Path", kPathClass, GetPathTDR,
         "1/1 6336800 06 0A 16 1/1043 6336801 0/0 6336802-04 07-09 0B-0D 0F-13 17 0/1029 6336805 14 18 1058/1 "
         "633680E 0/1054 6336815"},
        {"Picture", kPictureClass, GetStringTDR,
         "0/0 6339800-02 05-0A 0C-0D 0/1029 6339803 0/1043 6339804 1058/1 633980B =1088 6339400"},
        {"IOName", kTagClass, GetTagTDR,
         "0/0 6346400-02 05-0C 0E 12-14 16-17 1B-1E 7C86E801-08 0A 0C-0D 12-13 0/1029 6346403 0D 0F 1F 7C86E809 0E "
         "0/1043 6346404 10 7C86E800 1058/1 6346411 2/1029 6346415 18 7C86E80B 0F 1/1 6346419 7C86E810 1/0 634641A "
         "7C86E811"},
        {"Component", kActiveXContainerClass, RefType, "0/0 633A400-02 1/1058 633A403 =53 633A000-02"},
        {"ComboBox", kComboBoxClass, GetStringTDR,
         "0/0 6345800-03 05-08 0A 0D-10 15 6347000 02-04 06-07 0/1029 6345804 0/1043 6345809 0B 6347001 1058/1 "
         "634580C 6347005 0/1054 6345811 0/1362 6345812 1/1 6345813-14 =0 6345400 03 =1 6345401-02"},
        {"Waveform", kMeasurementClass, GetInt32TDR, "1048/1029 7D3D4400"},
        {"SubPanel", kSubPanelClass, GetInt32TDR,
         "0/0 6332007 72584000 02-08 0B 0E 1086/1086 6332008 0A 13 20 0/1029 633200D 12 72584009 0F 1058/1029 "
         "6332023-24 41 =1086 6331C00 02 =1319 72583C00 03 =0 72583C01 =1012 72583C02"},
        {"TimeStamp", kTimeStampClass, GetTimestampTDR, "0/0 2C7A800-08 0A 0/1029 2C7A809"},
        {"Scrollbar", kScrollbarClass, GetFloat64TDR, "0/0 66F4C000-05 07 0/1043 66F4C006"},
        {"Ternary", kTernaryClass, GetInt32TDR,
         "1054/1054 33AFA000 0/0 33AFA001 1054/1487 33AFA002-04 1054/1029 33AFA005 1/1 33AFA006"},
        {"ClassObject", kObjectRefClass, RefType, "1043/1029 250F9C00-01 =53 250F9800"},
        {"ColorRamp", 101, GetFloat64TDR,
         "0/0 633B000-02 08 0B-0F 633EC01-03 06 0/1043 633B003 1E 20 1192/1192 633B004-07 0/1029 633B00A "
         "633EC04-05 07 1/1 633B010-11 1086/1043 633B012-1D 1F"},
        {"Pipe", 317, GetInt32TDR, "0/1077 311C4C00-04 1054/1054 311C4C05"},
        {"Scene", 305, RefType,
         "1054/1054 50F27400-01 03-08 0C 1054/1029 50F27409-0B =1025 50F27000 02-03 05-06 08-0A =53 50F27001 =1054 "
         "50F27004 =0 50F27007"},
    };
    for (const Sample& sample : kSamples) {
        // Control replaces the panel on each round, so no sample shares its panel with the one
        // before.
        DDO* const control = Control(sample.heapClass, sample.type());
        Ask(sample.name, control, sample.expected);
    }
}

TEST_F(EveryPropertyThreadTest, OfGraphsAnswers) {
    // Wanted of the x scale of each graph. The z scale has the ids from 632F000 in common with it,
    // with the same answers, and differs in the block after them.
    static constexpr char kOfScales[] =
        "0/0 632F000 02-03 05-10 12-14 18 6330800 02-05 07-0B 0/1 632F001 11 6330801 0/1077 632F004 16 0/1029 "
        "632F015 1123/1123 6330806";
    static constexpr char kOfZScales[] =
        "0/0 632F000 02-03 05-10 12-14 18 6331400 02-09 0B 0/1 632F001 11 6331401 0/1077 632F004 16 0/1029 632F015 "
        "1054/1054 633140A";
    static constexpr Sample kSamples[] = {
        {"WaveformGraph", kWaveformGraph, GetFloat64TDR,
         "0/0 632B3FF 632B400-0B 0D-10 6341C00-0A 0F-12 14 19-1B 6343401-03 05 08 10 12-13 16-18 22 1/1 632B40C "
         "6343407 11 19-1C 1055/1055 632C000-16 0/1029 6341C0B-0C 15-18 6343404 06 0/1 6341C0D-0E 1054/1054 "
         "6343409-0F 14-15 1D-21 =1 6341800-01 6343000 =1088 6343001-02 =0 6341802 6343003 =1568 6343004-05 07-08 "
         "=1088 6343006"},
        {"XYGraph", kXYGraph, GetFloat64TDR,
         "0/0 632B3FF 632B400-0B 0D-10 6341C00-0A 0F-12 14 19-1B 6343401-03 05 08 10 12-13 16-18 22 2DB0B000-03 "
         "1/1 632B40C 6343407 11 19-1C 1055/1055 632C000-16 0/1029 6341C0B-0C 15-18 6343404 06 0/1 6341C0D-0E "
         "1054/1054 6343409-0F 14-15 1D-21 =1 6341800-01 6343000 =1088 6343001-02 =0 6341802 6343003 =1568 6343004-05 "
         "07-08 "
         "=1088 6343006"},
        {"WaveformChart", kStripChart, GetFloat64TDR,
         "0/0 632B3FF 632B400-0B 0D-10 6341C00-0A 0F-12 14 19-1B 6342801 04 06 13 1/1 632B40C 1055/1055 632C000-16 "
         "6342808 0/1029 6341C0B-0C 15-18 6342803 05 0/1 6341C0D-0E 0/1043 6342807 0/1054 6342809 1054/1054 "
         "634280A-12 14-18 =1 6341800-01 =1088 6342800-01 =0 6341802 6342802 =1568 6342803-04 06-07 =1088 6342805"},
        {"IntensityGraph", kIntensityGraph, GetFloat64TDR,
         "0/0 632B3FF 632B400-0B 0D-10 6341C00-0A 0F-12 14 19-1B 6344C01 03-04 08 0A-0B 10 1/1 632B40C 6344C07 "
         "0C-0F 1055/1055 632C000-16 0/1029 6341C0B-0C 15-18 6344C02 06 0/1 6341C0D-0E 6344C09 0/1077 6344C05 =1 "
         "6341800-01 =1088 6344800 =0 6341802 =1568 6344801"},
        {"IntensityChart", kIntensityStripChart, GetFloat64TDR,
         "0/0 632B3FF 632B400-0B 0D-10 6341C00-0A 0F-12 14 19-1B 6344003-05 1/1 632B40C 1055/1055 632C000-16 "
         "6344006 0/1029 6341C0B-0C 15-18 6344002 0/1 6341C0D-0E 6344007 =1 6341800-01 =1088 6343C00 =0 6341802 =1568 "
         "6343C01"},
        {"DigitalGraph", kDigitalGraph, GetFloat64TDR,
         "0/0 632B3FF 632B400-0B 0D-10 6341C00-0A 0F-12 14 19-1B 6343401-03 05 08 10 12-13 16-18 22 1EE9D000 07-08 "
         "0B 1/1 632B40C 6343407 11 19-1C 1055/1055 632C000-16 0/1029 6341C0B-0C 15-18 6343404 06 1EE9D00C 0/1 "
         "6341C0D-0E 1054/1054 6343409-0F 14-15 1D-21 0/1077 1EE9D009 =1 6341800-01 6343000 =1088 6343001-02 =0 "
         "6341802 6343003 "
         "=1568 6343004-05 07-08 =1088 6343006"},
        {"MixedSignalGraph", kMixedSignalGraph, GetFloat64TDR,
         "0/0 632B3FF 632B400-0B 0D-10 6341C00-0A 0F-12 14 19-1B 393E8C01-02 08-0B 0D-10 17 19-1A 1/1 632B40C "
         "393E8C06-07 11-12 1055/1055 632C000-16 393E8C00 0/1029 6341C0B-0C 15-18 393E8C03 05 18 0/1 6341C0D-0E "
         "0/1077 393E8C04 16 1054/1054 393E8C0C 13-15 =1 6341800-01 =1088 393E8800-01 =0 6341802 393E8802 =1568 "
         "393E8803-04 06-07 =1088 393E8805"},
    };
    for (const Sample& sample : kSamples) {
        NewPanel();
        AddGraph(kWaveformGraph, MakeArrayTD(2, sample.type()));
        // Here heapClass is not used to create the object but as its graph type: each sample
        // starts as the same waveform graph and becomes another kind through this member alone. It
        // has to be set before IsIntensityType is asked below.
        graph->graphType = int16_t(sample.heapClass);
        SetNumPlots(graph, 2);
        if (IsIntensityType(graph->graphType)) {
            Scale* const z = AddScale(graph, {0, 5, 120, 49}, kScaleFlags | Scale::kColorScale, kZScalePart);
            AddPart<Cosmetic>(z, kCosmeticClass, kColorRampPart, {0, 5, 120, 9});
            // Brings the graph's tables in step with the scale just added; only then is the third
            // entry, index 2, told which part it stands for. If ItemAt finds no such entry, the
            // table stays as it is.
            SyncScaleTables(graph);
            if (ScaleAttrEntry* const entry = ItemAt(graph->graphData->scales, 2)) entry->partID = kZScalePart;
            Ask("z scale", z, kOfZScales);
        }
        Ask(sample.name, graph, sample.expected);
        Ask("x scale", x, kOfScales);
    }
}

TEST_F(EveryPropertyThreadTest, OfTablesAnswers) {
    const TDImpPtr texts = MakeArrayTD(2, GetStringTDR());
    // The type is held by value here, as some are built for this table, such as the array of
    // texts. The table is therefore not constexpr, and it keeps its types alive through the loop.
    const struct {
        const char* name;
        int32_t heapClass;
        TDImpPtr type;
        const char* expected;
    } samples[] = {
        {"Table", kTableControlClass, texts,
         "1/1 6338000 26 0/0 6338001-0C 0F-14 16-18 1A-1C 27-31 0/1 633800D-0E 1/1043 6338015 1058/1 6338019 "
         "0/1029 633801D-25 =1 6337C00-01 06 =1088 6337C03 =53 6337C02 =0 6337C04 =1568 6337C05"},
        {"DigitalTable", kDigitalTableClass, MakeDigitalTableTD(),
         "1/1 7494C000 1F 1/1043 7494C001 0/0 7494C002-0E 12-14 20-27 0/1029 7494C016-1E =1 7494BC00 =1088 7494BC01-02 "
         "=0 "
         "7494BC03 =1568 7494BC04"},
        {"ListBox", kListboxControlClass, GetInt32TDR(),
         "0/0 6337401-07 09-0B 0D-0F 17-21 23-2A 2E-31 34-37 0/1029 6337408 10-15 2B-2D 1/1 6337416 0/1054 "
         "6337432-33 =1 6337000 =0 6337001 03 05 07 =1038 6337002 04 06"},
        {"MulticolumnListbox", kListboxControlClass, GetInt32TDR(),
         "0/0 18D99000-02 06-1B 26-31 33-38 3B-3D 0/1 18D99005 32 0/1029 18D9901C-24 1/1 18D99025 0/1054 "
         "18D99039-3A 1043/1 18D9903E-3F =0 18D99400-01 04 06 08 =1 18D99402 =1038 18D99403 05 07"},
        {"Tree", kTreeClass, GetStringTDR(),
         "0/1 756A3C00 40 0/0 756A3C01-08 0A-1A 1D-2A 35-3F 41-42 44 46-48 4B-4E 1/1 756A3C09 34 0/1029 756A3C1C "
         "2B-33 43 0/1054 756A3C49-4A =0 756A3800 02-05 07 09-0A 0D 10 12 14 16 =1136 756A3801 08 0C 0E =1 "
         "756A3806 15 17 =53 756A380B =1038 756A380F 11 13"},
    };
    for (const auto& sample : samples) {
        NewPanel();
        auto* const table = AddControl<BaseTable>(panel, sample.heapClass, sample.type, kPlace);
        AddTableParts(table, kPlace, true);
        if (sample.heapClass == kListboxControlClass) {
            auto* const list = static_cast<Listbox*>(table);
            // Both list samples have the same class, and the first letter of the name decides
            // which one gets columns. Renaming MulticolumnListbox, or adding a listbox whose name
            // begins with M, changes what is tested.
            if (sample.name[0] == 'M') list->listboxFlags = BaseListbox::kHasColumns;
            list->Data().texts.Resize(4, 3);
        }
        // One item at index 0, so that the tree is not empty when its ids are asked.
        if (sample.heapClass == kTreeClass) static_cast<Tree*>(table)->InsertItem(0, {{"pear"}, "", 0, 0, false});
        Ask(sample.name, table, sample.expected);
    }
}

TEST_F(EveryPropertyThreadTest, OfContainersAnswers) {
    // One panel for all samples: unlike in the tests before, the objects stand side by side.
    // NewPanel must not be called again further down, as the table of samples holds plain pointers
    // to them.
    NewPanel();
    const TDImpPtr number = GetInt32TDR();
    const auto add = [&](int32_t heapClass, const TDImpPtr& type) {
        auto* const control = AddControl<DDO>(panel, heapClass, type, kPlace);
        AddParts(control);
        return control;
    };
    auto* const set = AddControl<CollectionDDO>(panel, kSetClass, MakeSetTD(GetStringTDR()), {0, 0, 60, 100});
    auto* const list = AddPart<IndexArray>(set, kArrayClass, kElementPart, {16, 0, 56, 100});
    AddPart<Cosmetic>(list, kCosmeticClass, kContentPart, {16, 0, 56, 100});
    auto* const tabs = AddControl<TabControl>(panel, kTabControlClass, GetUInt32TDR(), {10, 10, 95, 190});
    constexpr Rect kRow = {10, 10, 30, 190};
    auto* const row = AddPart<TabArray>(tabs, kTabArrayClass, kTabPagePart, kRow);
    row->frontRow = kRow;
    row->objFlags |= TabArray::kOnTop;
    AddText(row, kTabCaptionPart, kRow, kOneLine);
    AddPart<Cosmetic>(row, kCosmeticClass, kTabStripPart, kRow);
    AddPart<Cosmetic>(tabs, kCosmeticClass, kContentPart, {30, 10, 95, 190});
    // The page is linked by hand in both directions: it gets the tabs as its owner and enters
    // their pageList. That list has to exist before the insertion, and the page gets a list of its
    // own for what lies on it.
    tabs->pageList = NewObjList(tabs->heap, 0);
    auto* const page = static_cast<Page*>(NewObject(tabs->heap, 0, kPageClass));
    page->owner = tabs;
    page->zPlaneList = NewObjList(tabs->heap, 0);
    EXPECT_EQ(0, ObjListInsert(&tabs->pageList, page, ObjList::kAtEnd));
    auto* const splitter = AddToPane<Splitter>(panel->GetPane(), kSplitterClass, kPlace);
    AddPart<Cosmetic>(splitter, kCosmeticClass, kSplitterBarPart, kPlace);
    // Serves three samples below, which are found among its parts: the frame, the label and the
    // number text.
    DDO* const named = add(kNumericClass, number);
    // The entries are built from top to bottom before the first of them is asked, so the array,
    // the cluster and the radio buttons are already on the panel when it is asked as the last one.
    const struct {
        const char* name;
        BasicObject* object;
        const char* expected;
    } samples[] = {
        {"Array", AddNumberArray(panel, 2, 3, 3),
         "0/0 6338C01-06 0A-0B 0D 0/1029 6338C07 0/1043 6338C08-09 1054/1029 6338C0C =0 6338800 =1568 6338801"},
        {"Cluster", add(kClusterClass, (MakeClusterTD() << number).Canonical()),
         "1054/1054 6347C01 09-0A 0/1029 6347C02-04 0/0 6347C05-07 0/1043 6347C08 =1073 6347800"},
        {"RadioButtons", add(kRadioButtonsClass, number),
         "1054/1054 6347C01 09-0A 0/1029 6347C02-04 0/0 6347C05-07 0/1043 6347C08 57EC2C00 1043/1043 57EC2C01 "
         "=1073 6347800"},
        {"Set", set,
         "1054/1029 99FB800 4E879000 0/0 99FB801 4E879001 1054/1054 99FB802-03 4E879002-03 0/1029 99FB804 4E879004 "
         "=0 99FB400 4E878C00"},
        {"Page", page,
         "0/0 632A800-02 09 0C 18044C00-01 07-0C 0/1029 632A803-05 0D 13 18044C02-04 0D 0/1077 18044C05 0/1043 "
         "18044C06 =1073 6327400 632A400 18044800-02 =0 18044803"},
        {"TabControl", tabs,
         "0/0 3E91000 24DEB400 02-06 09-0E 10-12 0/1029 3E91001 0/1077 24DEB401 07-08 1054/1054 24DEB40F =1073 "
         "3E90C00-02 24DEB000"},
        {"Decoration", FindPart(named, kFramePart), "0/0 632CC00-06 0/1029 632CC07"},
        {"Text", FindPart(named, kLabelPart),
         "0/0 632CC00-06 632D802-11 15-17 19 0/1029 632CC07 632D812-14 0/1012 632D800 1/1 632D801 1058/0 632D818 "
         "1077/1077 632D81A 1043/1043 632D81B =0 632D400"},
        {"NumericText", FindPart(named, kNumberTextPart),
         "0/0 632CC00-06 632D800 02-05 07-11 15 19 1B 632E400-03 0/1029 632CC07 632D806 12-14 1/1 632D801 0/1453 "
         "632D816 1029/1029 632D817 1058/0 632D818 1077/1077 632D81A =0 632D400"},
        {"Splitter", splitter, "0/1029 7A90C800 0/0 7A90C801-06 2/2 7A90C807"},
        {"Pane", panel->GetPane(),
         "0/1077 18166800 0/1029 18166801-03 08 0/1442 18166804 0/0 18166805-07 0A 0C 2/2 18166809 1/1 1816680B "
         "=1093 6327400 =1043 64AFA402-07 =1088 64AFA408 =0 64AFA409 0C =1 64AFA40A-0B"},
        {"ConnectorPane", NewObject(panel->heap, 0, kConnectorPaneClass),
         "0/1043 239A8400 02 0/1058 239A8401 03 1/1058 239A8404 1043/1043 239A8405 =1043 239A8000-07"},
        {"Panel", panel,
         "0/1029 6327800-06 632A803-05 0D 13 6348801-04 06-08 0/0 632A800-02 09 0C 6348805 09 1043/1058 632A806-08 "
         "0/1058 632A80A-0B 0F-12 53/1029 632A814-17 0/1077 6348800 =1093 6327400 =53 6327401-08 0A-0D 6348411-12 "
         "=1073 632A400 02-04 06-07 =0 632A401 05 634840B-0E =1 634840F-10 =1072 6348400-01 =1043 6348402-0A"},
    };
    for (const auto& sample : samples) {
        Ask(sample.name, sample.object, sample.expected);
    }
}

TEST_F(EveryPropertyThreadTest, NothingIsWrittenThroughWhatIsOnlyRead) {
    DDO* const control = Control(kNumericClass, GetInt32TDR());
    PropRequest request(GetInt32TDR());
    // A path of two ids: the first is one that the lists mark 0/1029, the second one that they
    // mark 0/0. The refusal of the first has to hold for the whole path, though the last step
    // alone could be written, and the value stays 0.
    request.Write(control, {0x6327800, 0x632CC01});
    EXPECT_EQ(1029, request.error);
    EXPECT_EQ(0, request.value.GetInt32());
}

TEST_F(EveryPropertyThreadTest, WhatHappenedStaysUntilSomebodyTakesTheAnswer) {
    constexpr uint32_t kWindowActionHappened = 0x6327804;
    DDO* const control = Control(kNumericClass, GetInt32TDR());
    const PanelStateScope happened(gPanelState.requestHappened, true);
    PropRequest request(GetBooleanTDR());
    // Takes away the place for the result, so the read must fail with 1058. It has to leave the
    // mark in the panel state alone, or the answer would be lost before anybody got it.
    void* const data = std::exchange(request.value.data, nullptr);
    request.Read(control, {kWindowActionHappened});
    EXPECT_EQ(1058, request.error);
    // Returned before the next read, which needs somewhere to store its answer.
    request.value.data = data;
    // The first read that delivers gets true and clears the mark, so the second one gets false.
    for (const bool expected : {true, false}) {
        request.Read(control, {kWindowActionHappened});
        EXPECT_EQ(expected, request.value.GetInt32());
    }
}

}  // namespace
