#include "Bitfiles.h"
#include "IO/Instruments.h"
#include "extcode/ExternalCode.h"
#include "fpga/FpgaLibrary.h"
#include "fpga/FpgaTypes.h"
#include "mgcore/PathRef.h"
#include "mgcore/StringUtils.h"
#include "qxrt/Fpga.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDAttributes.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDOMIdRefnum.h"
#include "typedesc/DSTM.h"

namespace {

// Without the library first: it stays once it is there.
class DynamicReferenceTest : public BitfileTest {
protected:
    DynamicReferenceTest() {
        GetExternalCodeService()->Acquire();
        int32_t resource = 3;
        uint32_t reference = 9;
        if (!dlsym(RTLD_DEFAULT, "FpgaCalls") && !Library()) {
            EXPECT_EQ(-1, GetFpgaResourceIndex(&resource));
            EXPECT_EQ(-1, ReleaseFpgaResourceIndex(&resource));
            EXPECT_EQ(7, FPOpenDynamicBitfileReference(nullptr, nullptr, &reference, nullptr, -1, 1));
            EXPECT_EQ(0u, reference);
        }
        LoadTestLibrary("libZdFpgaQx.so");
        calls = reinterpret_cast<const char* (*)(int32_t, int32_t)>(dlsym(Library(), "FpgaCalls"));
        EXPECT_NE(nullptr, calls);
        calls(0, 0);
    }
    ~DynamicReferenceTest() override { GetExternalCodeService()->Release(); }
    static void* Library() { return dlopen("libZdFpgaQx.so", RTLD_NOW | RTLD_NOLOAD); }

    int32_t Open(const TestBitfile& file, int32_t run = 1, const DSTM* types = nullptr, int32_t type = -1) {
        folder.Write("a.bit", file.Xml());
        const AutoPath path(PathRef(folder / "a.bit", PathRefFormatUnix()));
        QXLocalValue device(GetStringTDR());
        EXPECT_EQ(0, device.SetString("RIO0"));
        return FPOpenDynamicBitfileReference(reinterpret_cast<LStrHandle>(device.GetHandle()), path, &reference, types,
                                             type, run);
    }
    const char* (*calls)(int32_t nextOpen, int32_t nextAdd) = nullptr;
    uint32_t reference = 0;
};

TEST_F(DynamicReferenceTest, TheLibraryLearnsOfAllRegistersAndChannels) {
    int32_t resource = 3;
    EXPECT_EQ(4, GetFpgaResourceIndex(&resource));
    EXPECT_EQ(0, ReleaseFpgaResourceIndex(&resource));

    TestBitfile file;
    EXPECT_EQ(0, Open(file, 0));
    EXPECT_EQ(77u, reference);
    EXPECT_STREQ("a.bit RIO0 00 88000001\n77: 0\n", calls(0, 0));
    file.registers = RegisterXml("a:b\\", "", "<I16><Name>x</Name></I16>");
    EXPECT_EQ(0, Open(file));
    // Size 4, I16 without a name.
    EXPECT_EQ("a.bit RIO0 00 88000000\n77: 1\nregister:a\\cb\\\\:\x04\\0\x02\\0 1800c 1\n", std::string(calls(0, 0)));
}

TEST_F(DynamicReferenceTest, WarningsComeBackAndErrorsEndIt) {
    TestBitfile file;
    calls(40000, 50000);
    EXPECT_EQ(40000, Open(file));
    calls(0, 50000);
    EXPECT_EQ(50000, Open(file));
    calls(-5, 0);
    EXPECT_EQ(-5, Open(file));
    EXPECT_EQ(0u, reference);
    calls(0, 12);
    EXPECT_EQ(12, Open(file));
    EXPECT_EQ(77u, reference) << "it is the caller's";
    file.project.clear();
    EXPECT_EQ(-61070, Open(file));
    EXPECT_EQ(1, FPOpenDynamicBitfileReference(nullptr, nullptr, &reference, nullptr, -1, 1));
    EXPECT_EQ(0, FpgaSdkDynamicBeginRead());
}

TDImpPtr Named(const char* item) {
    TDWEnum items{TDEnumImpPtr(new TDEnumImp)};
    items << item;
    return MakeEnumTD(kTCUInt16, items.Get());
}

TEST_F(DynamicReferenceTest, TheTypeOfTheWireMustFit) {
    const auto interface = [&](const char* name, const char* direction, const TDImpPtr& type) {
        const TDImpPtr control = MakeClusterTD() << Named(name) << type << Named(direction);
        const TDImpPtr all = (MakeClusterTD() << (MakeClusterTD() << control) << GetEmptyClusterTDR()).Canonical();
        const TDImpPtr refnum = GetDynamicFpgaInterfaceType().StrippedCopy();
        QxVariant data;
        EXPECT_EQ(0, data.SetContents(static_cast<const void*>(nullptr), all));
        EXPECT_EQ(0, TDWrite<TDRCRefnumImp>(refnum)->SetUserData(&data));
        return refnum.Canonical();
    };
    DSTM types;
    uint32_t index = 0;
    EXPECT_EQ(0, types.AddTD(GetDynamicFpgaInterfaceType(), 0, &index));
    EXPECT_EQ(0, types.AddTD(interface("count", "indicator", GetInt16TDR()), 0, &index));
    EXPECT_EQ(0, types.AddTD(interface("count", "control", GetInt16TDR()), 0, &index));
    EXPECT_EQ(0, types.AddTD(interface("count", "indicator", GetInt32TDR()), 0, &index));
    TestBitfile file;
    file.registers = RegisterXml("count", "", "<I16/>");
    const int32_t expected[] = {0, 0, -61251, -61251};
    for (int32_t type = 0; type < 4; type++) EXPECT_EQ(expected[type], Open(file, 1, &types, type)) << type;
    EXPECT_EQ(0, Open(file, 1, &types, -1));
}

}  // namespace
