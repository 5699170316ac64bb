// VIs out of files, whose controls are bound to data on the network, and viewers of their panels.
#include "AppTexts.h"
#include "bindings/DataBinding.h"
#include "data/DataManager.h"
#include "heapobjs/PropCallHelper.h"
#include "kelvast/KelvastBaseClass.h"
#include "kelvast/VelkasLibrary.h"
#include "protocols/ServedPanels.h"
#include "tdcore/FlexData.h"
#include "typedesc/TDTable.h"
#include "vi/VIDisposal.h"
#include "vi/VISet.h"

namespace {

constexpr char kSpeed[] = "kvtp://press/speed";

// Builds an array of clusters of the given type table entry and returns its flattened bytes. The
// fields go in as url, variable (only if hasVariable), mode, control, uid, so every index after
// the url is one higher for a list with variables. That is why next counts up.
std::string Flattened(int32_t type, const std::vector<SavedBinding>& bindings, bool hasVariable) {
    QXLocalValue list(LazyInitTDRTableEntry(type));
    EXPECT_EQ(0, list.SetArraySize(static_cast<int32_t>(bindings.size())));
    for (size_t i = 0; i < bindings.size(); i++) {
        const QXDataPtr one = list.Element(static_cast<int32_t>(i));
        int32_t next = 0;
        one.Element(next++).SetString(bindings[i].url);
        if (hasVariable) one.Element(next++).SetString(bindings[i].variable);
        one.Element(next++).SetInt32(static_cast<int32_t>(bindings[i].mode));
        one.Element(next++).SetInt32(bindings[i].control);
        one.Element(next++).SetInt32(static_cast<int32_t>(bindings[i].uid));
    }
    // The string copies the bytes with their exact size, zeros included, before flat frees the
    // handle on return.
    const AutoDSHandle<> flat(FlattenToNewHandle(nullptr, list.type, list.data));
    return {reinterpret_cast<const char*>(*flat.Get()), static_cast<size_t>(DSGetHandleSize(flat.Get()))};
}

std::string TextIn(const PropRequest& request) {
    std::string text;
    EXPECT_EQ(0, request.value.GetString(&text));
    return text;
}

class Publisher final : public KelvastBaseClass {  // a program elsewhere
public:
    void Write(int32_t number) {
        QxVariant value;
        EXPECT_EQ(0, value.SetContents(&number, GetInt32TDR()));
        EXPECT_EQ(0, SetFlexData(&value));
    }
};

class BoundVIsThreadTest : public ServedPanelsThreadTest {
protected:
    AppTexts texts;
    const OpenTable table;
    VelkasLibrary library;
};

TEST_F(BoundVIsThreadTest, AVIOutOfAFileFollowsWhatIsPublished) {
    // Of these two only the first is expected to become a binding: the second names control 99.
    const SavedBinding follows = {kSpeed, {}, 128 + 2, 0, 10}, damaged = {kSpeed, {}, 128 + 3, 99, 7};
    const SavedBinding variable = {"\\\\plc1\\plant\\temp", "Plant.qxlib:temp", 64 + 32 + 1, 1, 20};
    SavedMore more;
    // The two types differ in shape: 442 has a field for the variable's name and 439 has none, so
    // the flag must fit the number.
    more.blocks = {{FourCC("FPKB"), Flattened(439, {follows, damaged}, false)},
                   {FourCC("FPVB"), Flattened(442, {variable}, true)}};
    const uint32_t opened = Open("bound.vi", nullptr, more);
    VirtualInstrument& bound = *ResolveVIRef(opened)->VI();
    ASSERT_EQ(2u, BindingsOf(bound, BindingKind::kKelvast).size());
    EXPECT_EQ(follows, BindingsOf(bound, BindingKind::kKelvast)[0]->Saved());
    ASSERT_EQ(1u, BindingsOf(bound, BindingKind::kVBX).size());
    EXPECT_EQ(variable, BindingsOf(bound, BindingKind::kVBX)[0]->Saved());

    auto viewer = std::make_unique<PanelViewer>(PumpFor);
    EXPECT_NE(0u, Attach(*viewer, "bound.vi"));
    EXPECT_EQ(uint32_t{kKelvastNotConnected}, Next<FPControlStatus>(*viewer, kFPServerFPDSUpdateStatus).status);
    // The properties are asked of the object with uid 21, one above the 20 that the binding was
    // saved with.
    BasicObject* const ofVariable = HeapUIDToObj(bound.GetFPHeap(), variable.uid + 1);
    PropRequest text(GetStringTDR());
    text.Read(ofVariable, {0x633202C});
    EXPECT_EQ("Plant.qxlib:temp", TextIn(text));
    text.Write(ofVariable, {0x6332028});
    EXPECT_EQ(kErrURLOfVariable, text.error);

    ASSERT_EQ(0, bound.Execution().Go());
    // The status is set so that the loop runs at least once. It skips repeated news of no
    // connection and stops at the first other status.
    FPControlStatus told;
    told.status = kKelvastNotConnected;
    while (told.status == kKelvastNotConnected) told = Next<FPControlStatus>(*viewer, kFPServerFPDSUpdateStatus);
    EXPECT_EQ(uint32_t{kKelvastConnected}, told.status);
    EXPECT_EQ(0u, told.control);

    auto* const publisher = new Publisher;
    char url[] = "kvtp://press/speed";
    // The length is 18, without the terminating zero.
    CZDLBlobNoDispose its(url, sizeof url - 1);
    EXPECT_EQ(0, publisher->Connect(&its, 7));
    // The program isn't aborted here: it goes on until this number reaches it through the bound
    // control.
    publisher->Write(kStop);
    EXPECT_TRUE(PumpFor([&] { return bound.GetExecState() == kVIIsIdle; })) << "the program ends by what it is told";
    publisher->Release();
    viewer.reset();
    EXPECT_EQ(0, VIRefRelease(opened));
    // The VI may have gone with its reference, so bound serves only as an address until IsValidVI
    // has answered. If the VI is still there, it has to be disposed of here.
    EXPECT_TRUE(!IsValidVI(&bound) || DisposeInstrument(bound));
}

}  // namespace
