/*
 * Saves a cluster of a number and an object, applies the bytes to a control once the object's
 * class has gone, and checks that saving it again gives the same bytes.
 */
#include "protocols/RemoteValues.h"

#include "UDClass/MadeClasses.h"
#include "execsys/LoadedVI.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDUDClassInst.h"
#include "typedesc/BuiltinTypes.h"
#include "vi/FPDCODataInterface.h"

namespace {

// A viewer shows the number beside the object, and gives both back when its user changes the number.
TEST(RemoteValuesTest, ObjectsOfClassesThatAreNotHereStayWhole) {
    const StartClasses start;
    const TDImpPtr type = (MakeClusterTD() << GetInt32TDR() << GetRootUDClassInstTD()).Canonical();
    std::string sent;
    {
        // The class lives as long as this block, so that only the bytes in sent are left of it.
        MadeClass dog("Dog.qxclass", {.data = (MakeClusterTD() << GetInt64TDR()).Canonical()});
        Inst object(*dog);
        object.At<int64_t>(0) = 7;
        const QXLocalValue value(type);
        value.Element(0).SetInt32(5);
        EXPECT_EQ(0, GetRootUDClassInstTD().CopyData(&object, value.Element(1).data));
        sent = Saved(type, value.data);
    }
    LoadedVI viewed(nullptr);
    FPDCOData* const control = FPDCOData::New(type);
    ASSERT_EQ(0, viewed.vi.FPData().AddDCO(0, control));
    const auto size = static_cast<char>(sent.size());
    // The length of the value is the last of three words with the highest byte first. Just its
    // lowest byte is filled in, so sent has to stay below 256 bytes.
    const std::string bytes = std::string{0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, size} + sent;
    EXPECT_EQ(0, FPApplyOperateData(viewed.vi, reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()));
    EXPECT_EQ(5, control->operate.Element(0).GetInt32());
    EXPECT_EQ(sent, Saved(type, control->operate.data));
    control->Release();
}

}  // namespace
