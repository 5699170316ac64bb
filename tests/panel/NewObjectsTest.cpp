#include "panel/NewObjects.h"

#include <memory>

#include "Texts.h"
#include "actions/PanelClick.h"
#include "heapobjs/MultiLabel.h"
#include "tdcore/SharedTDs.h"
#include "vi/VIFactory.h"

namespace {

class NewObjectsTest : public testing::Test {
protected:
    std::unique_ptr<VirtualInstrument> vi{CreateVI(kStandardVI, {}, nullptr)};
    DDO* control = AddToPane<DDO>(MakePanel(*vi), kNumericClass, {100, 100, 140, 200});
};

TEST_F(NewObjectsTest, LabelsStandRoundTheirControl) {
    const struct {
        LabelPlace place;
        Point corner;  // of a label of 20 by 41 pixels
    } cases[] = {{kLabelStays, {5, 7}},           {kLabelAboveLeft, {80, 101}},   {kLabelAbove, {80, 130}},
                 {kLabelAboveRight, {80, 158}},   {kLabelRightTop, {101, 200}},   {kLabelRight, {110, 200}},
                 {kLabelRightBottom, {119, 200}}, {kLabelBelowRight, {140, 158}}, {kLabelBelow, {140, 130}},
                 {kLabelBelowLeft, {140, 101}},   {kLabelLeftBottom, {119, 59}},  {kLabelLeft, {110, 59}},
                 {kLabelLeftTop, {101, 59}},      {LabelPlace(13), {5, 7}}};
    for (const auto& c : cases) {
        control->partsList = nullptr;
        control->bounds = {100, 100, 140, 200};
        auto* const label = AddPart<Label>(control, kLabelClass, kLabelPart, {5, 7, 25, 48});
        AddPart<Cosmetic>(control, kCosmeticClass, kFramePart, control->bounds);
        PlaceLabel(label, control, c.place);
        EXPECT_EQ(c.corner.v, label->bounds.top) << c.place;
        EXPECT_EQ(c.corner.h, label->bounds.left) << c.place;
    }
}

TEST_F(NewObjectsTest, IntegersShowNoFraction) {
    auto* const text = AddPart<NumericLabel>(control, kNumericLabelClass, kNumberTextPart, {});
    EXPECT_EQ(0, SetDefaultFormat(control, GetFloat64TDR()));
    EXPECT_EQ(nullptr, text->format);
    EXPECT_EQ(0, SetDefaultFormat(control, GetInt32TDR()));
    EXPECT_EQ("%.0f", StrOf(text->format));
}

}  // namespace
