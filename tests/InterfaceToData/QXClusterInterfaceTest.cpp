/*
 * Checks clusters through IQXCluster: copying scalars in and out by index and size, handing out
 * elements in place or as copies, and taking over a block of memory. The clusters are small and
 * lie in memory the test can look at, so a write through an element is also checked in the bytes
 * beneath it.
 */
#include "DebugCapture.h"
#include "Interfaces.h"
#include "tdcore/TDContainer.h"
#include "tdcore/Values.h"

namespace {

// The size must equal that of the element, so 4 bytes for a Float64 give 1. The string at index 3
// is no scalar and gives 1072 with a message, and index 4 lies past the end.
TEST(QXClusterInterfaceTest, ScalarElements) {
    const TDImpPtr type =
        (MakeClusterTD() << GetInt32TDR() << GetFloat64TDR() << GetFloatExtTDR() << GetStringTDR()).Canonical();
    Value cluster(type);
    const auto data = NewInterface<IQXCluster>(type, cluster.Data());
    const struct {
        uint32_t index, size;
        MgErr err;
    } cases[] = {{0, 4, 0}, {1, 8, 0}, {1, 4, 1}, {2, 10, 0}, {3, 8, 1072}, {4, 8, 1514}};
    for (const auto& c : cases) {
        const DebugCapture debug;
        const std::string value(c.size, 'x');
        // The extra byte must stay 'y', which shows that no more than the given size is written.
        std::string back(c.size + 1, 'y');
        EXPECT_EQ(c.err, data->SetScalarElement(c.index, c.size, value.data()));
        EXPECT_EQ(c.err, data->GetScalarElement(c.index, c.size, back.data()));
        EXPECT_EQ(!c.err, back == value + 'y');
        EXPECT_EQ(c.err == 1072, debug.Has(kDWarnInternal, "GetSetScalarCommon: Unable to Handle Type Code = 48"));
    }
}

TEST(QXClusterInterfaceTest, ElementsInPlace) {
    const TDImpPtr inner = (MakeClusterTD() << GetInt8TDR()).Canonical();
    const TDImpPtr type = (MakeClusterTD() << GetInt32TDR() << inner).Canonical();
    // The second number leaves room for the inner cluster behind the Int32.
    int32_t first[] = {1, 0}, second[] = {2, 0};
    const auto data = NewInterface<IQXCluster>(type, first);
    InterfaceRef<IQXData> element, again, copy;
    EXPECT_EQ(0, data->GetElement(0, false, element.Var()));
    EXPECT_EQ(0, data->GetElement(0, false, again.Var()));
    // Asking twice for an element in place gives the same object.
    EXPECT_EQ(element.Get(), again.Get());
    EXPECT_EQ(0, static_cast<IQXInt32*>(element.Get())->SetValue(5));
    EXPECT_EQ(5, first[0]);
    EXPECT_EQ(0, data->GetElement(0, true, copy.Var()));

    void* base;
    // This id adds no reference, so nothing is released for it.
    data->QueryInterface(kQXDataInterfaceBaseId, &base);
    EXPECT_EQ(0, static_cast<QXDataInterfaceBase*>(base)->SetInternalDataPtr(second));
    again.Reset();
    // After the move to other memory, elements must be read from there: 2, not 5.
    EXPECT_EQ(0, data->GetElement(0, false, again.Var()));
    EXPECT_EQ(2, static_cast<IQXInt32*>(again.Get())->GetValue());

    // The copy was taken when the value was 5 and brings that 5 into the second block.
    EXPECT_EQ(0, data->SetElement(0, copy.Get()));
    again.Reset();
    const DebugCapture debug;
    EXPECT_EQ(0, data->GetElement(0, false, again.Var()));
    EXPECT_EQ(5, static_cast<IQXInt32*>(again.Get())->GetValue());
    EXPECT_EQ(5, second[0]);
    EXPECT_EQ(1, data->SetElement(0, NewString("5").Get()));
    uint32_t seven = 7;
    EXPECT_EQ(0, data->SetElement(0, NewInterface(GetUInt32TDR(), &seven).Get())) << "its bytes serve";
    EXPECT_EQ(7, second[0]);
    again.Reset();
    // An element that is itself a cluster cannot be handed out as a copy.
    EXPECT_EQ(2, data->GetElement(1, true, again.Var()));
    EXPECT_EQ(1514, data->GetElement(2, false, again.Var()));
}

TEST(QXClusterInterfaceTest, TakesClustersOver) {
    const TDImpPtr type = (MakeClusterTD() << GetStringTDR()).Canonical();
    // The cleared block holds a null string handle, which is a valid empty string. The object
    // takes the block over, so the test frees neither it nor the text put into it.
    UPtr block = DSNewPClr(type.DataSize());
    const auto data = NewInterface<IQXCluster>(type, block, kTakeOver);
    InterfaceRef<IQXData> text;
    EXPECT_EQ(0, data->GetElement(0, false, text.Var()));
    EXPECT_EQ(0, static_cast<IQXString*>(text.Get())->SetString(NewString("hello").Get()));
}

}  // namespace
