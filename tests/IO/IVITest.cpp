/*
 * Runs the IVI attribute calls, the session refnums and the camera cookies against a driver
 * library that the fixture loads beside the VISA one of its base class. Most tests bind the name
 * "meter" to session 42 with VNewSesnCore and hand the refnum on; where 42 comes back, the refnum
 * has been turned into its session on the way. Failures are looked for twice, in the returned code
 * and in the error cluster, whose source text the test has to dispose of.
 */
#include "IO/IVIDrivers.h"

#include "IO/Instruments.h"
#include "UTF8Desktop.h"
#include "tdcore/TDIVIOMId.h"

class IVITest : public InstrumentTest {
protected:
    IVITest() { LoadTestLibrary("libIviDmm.so"); }
    static TDImpPtr Type(const char* driver) { return MakeCanonicalRefnumTD(MakeCanonicalIVIOMId(driver)); }
    // Operation 0 reads into value and 1 writes from it. The driver argument holds two texts in
    // one literal, a name and, behind its null, a library pattern, so a copy that stops at the
    // first null would lose the second.
    MgErr Attribute(uint32_t operation, RefObject* refnum, void* value, uint32_t typeCode,
                    ErrorCluster* error = nullptr, const char* driver = "IviDmm\0libIviDmm.*") {
        return IVIAttribute(operation, refnum, nullptr, driver, 1, value, typeCode, error, 0, nullptr, 0,
                            0, 0);
    }
};

TEST_F(IVITest, AttributesGoThroughTheDriver) {
    const UTF8Desktop desktop;
    RefObject* refnum = nullptr;
    ASSERT_EQ(0, VNewSesnCore(*LongText("meter"), 42, &refnum, Type("IviDmm")));
    LongText text;
    EXPECT_EQ(0, Attribute(0, refnum, text.Var(), kTCString));
    EXPECT_EQ("volts", text.Str());
    double range = 2.5, read = 0;
    EXPECT_EQ(0, Attribute(1, refnum, &range, kTCFloat64));
    EXPECT_TRUE(desktop.Rounds() && desktop.HasLetters()) << "whatever the driver has done";
    EXPECT_EQ(0, Attribute(0, refnum, &read, kTCFloat64));
    EXPECT_EQ(2.5, read);
    uint8_t isTrue = 0;
    EXPECT_EQ(0, Attribute(0, refnum, &isTrue, kTCBoolean));
    EXPECT_EQ(1, isTrue);
    int32_t session = 0;
    EXPECT_EQ(0, Attribute(0, refnum, &session, kTCInt32));
    EXPECT_EQ(42, session);
    ErrorCluster error{};
    range = -1;
    EXPECT_EQ(-5, Attribute(1, refnum, &range, kTCFloat64, &error));
    EXPECT_EQ(-5, error.code);
    EXPECT_NE(std::string::npos, StrOf(error.source).find(" <ERR>\nBad range\n\nbelow 0"));
    DSDisposeHandle(reinterpret_cast<UHandle>(error.source));
    // The handle has just been disposed of, so the cluster is emptied before the next call gets
    // it.
    error = {};
    EXPECT_EQ(kViInvalidObject, Attribute(0, Instrument("PXI0::1::INSTR"), &session, kTCInt32, &error));
    EXPECT_EQ(kViInvalidObject, error.code) << "programs look there alone";
    DSDisposeHandle(reinterpret_cast<UHandle>(error.source));
}

TEST_F(IVITest, OnlyDriversWarn) {
    // The sign of a code doesn't tell a warning from an error: 5 comes back with status false, 15
    // and 7 with status true, and all three are positive.
    const struct {
        const char* driver;
        uint32_t typeCode;
        double value;
        int32_t code;
        bool isError;
    } cases[] = {{"IviDmm\0libIviDmm.*", kTCFloat64, 1e9, 5, false},
                 {"IviDmm\0libIviDmm.*", kTCInt64, 1, 15, true},  // an old driver
                 {"IviNone\0libIviNone.*", kTCFloat64, 1, 7, true}};
    for (const auto& c : cases) {
        RefObject* refnum = nullptr;
        ASSERT_EQ(0, VNewSesnCore(*LongText("meter"), 42, &refnum, Type("IviDmm")));
        ErrorCluster error{};
        double value = c.value;
        EXPECT_EQ(c.code, Attribute(1, refnum, &value, c.typeCode, &error, c.driver));
        EXPECT_EQ(c.code, error.code);
        EXPECT_EQ(c.isError, error.status != 0) << c.code;
        DSDisposeHandle(reinterpret_cast<UHandle>(error.source));
        EXPECT_EQ(0, VDisposeSesn(refnum));
    }
}

TEST_F(IVITest, ASessionOfTheClassHasOneOfTheInstrument) {
    RefObject* refnum = nullptr;
    ASSERT_EQ(0, VNewSesnCore(*LongText("meter"), 42, &refnum, Type("IviDmm")));
    uint32_t specific = 0, general = 0, other = 0, session = 0;
    types.AddTD(Type("IviDmm"), 0, &general);
    types.AddTD(Type("ex34"), 0, &specific);
    types.AddTD(Type("ex35"), 0, &other);
    // Preparing decides whether the instrument's own type fits the session: ex35 is refused with
    // 102, ex34 is accepted. After that one refnum has two numbers, and the type index picks
    // between them: 77 for ex34, 42 for the class.
    EXPECT_EQ(102, IVIPrepareDowncastSesn(refnum, &types, other, general));
    EXPECT_EQ(0, IVIPrepareDowncastSesn(refnum, &types, specific, general));
    EXPECT_EQ(0, IVICookieToSesnDSTM(refnum, &session, &types, specific));
    EXPECT_EQ(77u, session);
    EXPECT_EQ(0, IVICookieToSesnDSTM(refnum, &session, &types, general));
    EXPECT_EQ(42u, session);
    EXPECT_EQ(103, IVIPrepareDowncastSesn(nullptr, &types, specific, general));
}

TEST_F(IVITest, CamerasAreNumbersUntilTheirDriverEndsThem) {
    MagicCookie first = 0, second = 0;
    int32_t session = 0;
    // The first byte is the length, 4, and the name follows it.
    const uint8_t name[] = "\4cam0";
    // Session 0 is refused. The same name may be registered twice and gets a cookie each time, so
    // cookies tell sessions apart where names can't.
    EXPECT_EQ(1, TevrinRegisterNewSesn(name, 0, 0, &first));
    EXPECT_EQ(0, TevrinRegisterNewSesn(name, 0, 5, &first));
    EXPECT_EQ(0, TevrinRegisterNewSesn(name, 0, 6, &second));
    EXPECT_NE(first, second);
    EXPECT_EQ(0, TevrinReturnIDs(&second, &session));
    EXPECT_EQ(6, session);
    // The failed call leaves the cookie registered, as the next one still gets 5 for it.
    EXPECT_EQ(7, TevrinGetAttribute(first, "\0no such.so\0get\0set", 1, 0));
    EXPECT_EQ(0, TevrinUnRegisterSesn(&first, &session));
    EXPECT_EQ(5, session);
    EXPECT_EQ(1, TevrinUnRegisterSesn(&first, &session));
    EXPECT_EQ(0, TevrinUnRegisterSesn(&second, &session));
}
