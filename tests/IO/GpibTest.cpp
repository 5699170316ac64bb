/*
 * Runs the GPIB calls against a driver library for tests, which logs what it is asked to do. Calls
 * that take time share a record: phase 1 begins the work, and phase 2 is repeated for as long as
 * the record asks to be called again. Tests check the record, the status array and the driver's
 * log, in which a missing or needless setting shows up.
 */
#include "IO/GpibBoards.h"

#include "FuzzTexts.h"
#include "IO/Instruments.h"

// Each test starts with an empty log and a zeroed record, and closes the boards at its end, so
// that no descriptor or pending read reaches the next one.
class GpibTest : public testing::Test {
protected:
    GpibTest() {
        LoadTestLibrary("libzd4882.so");
        Call("GpibClearLog");
    }
    ~GpibTest() override {
        CloseGpibBoards();
        DSDisposeHandle(m_status);
    }
    // The library is never closed here, so it stays loaded together with its log; that is why the
    // log has to be cleared for each test.
    static const char* Call(const char* name) {
        const auto function = reinterpret_cast<const char* (*)()>(dlsym(dlopen("libzd4882.so", RTLD_NOW), name));
        return function();
    }
    static std::string Log() { return Call("GpibLog"); }
    // The status is an array with a 4-byte count and then one byte for each bit: 0x4000 is bit 14
    // and thus byte 18. A call must have filled m_status before, and bit must not be 0.
    bool Has(uint16_t bit) const { return (*m_status)[4 + __builtin_ctz(bit)] != 0; }

    UHandle m_status = nullptr;
    GPIBNodeRecord record{};
};

TEST_F(GpibTest, AddressesAsUsersWriteThem) {
    struct {
        const char* text;
        // The answer is the primary address or -1. A secondary one goes into the high byte with
        // 0x60 added, so 7+3 is 0x6307. Numbers are checked before they can wrap: 4294967301 is
        // 2^32 + 5 and must not pass for 5, nor 65537 for board 1.
        int32_t answer, board, address, error;
    } const cases[] = {
        {"12:7+3", 7, 12, 0x6307, 0},  {"7+", 7, 0, 7, 0},
        {"31", -1, 0, 0xFFFF, 0},      {"32", -1, 0, 0xFFFF, 30},
        {"1000:5", -1, 0, 0xFFFF, 30}, {"5a", 5, 0, 5, 30},
        {"1:5+a", -1, 1, 0xFFFF, 30},  {"65537:5", -1, 0, 0xFFFF, 30},
        {"", -1, 0, 0xFFFF, 0},        {"2:+3", -1, 2, 0xFFFF, 0},
        {"+3", -1, 0, 0xFFFF, 30},     {"5+31", -1, 0, 0xFFFF, 30},
        {" 5", -1, 0, 0xFFFF, 30},     {"4294967301", -1, 0, 0xFFFF, 30},
    };
    for (const auto& c : cases) {
        int32_t board, error;
        uint16_t address;
        EXPECT_EQ(c.answer, ParseAddressString(LongText(c.text).Get(), &board, &address, &error)) << c.text;
        EXPECT_EQ(c.board, board) << c.text;
        EXPECT_EQ(c.address, address) << c.text;
        EXPECT_EQ(c.error, error) << c.text;
    }
    struct {
        const char* text;
        // Command 16 stands for none that was recognised, as in "si". The value is a number or the
        // code of a character: "rsv A" gives 65. Here a bad board gives error 39, and an unknown
        // command or a bad argument 38.
        int32_t board, command, address, value, error;
    } const commands[] = {
        {"3:off 5", 3, 7, 5, 0, 0},         {"cmdx", 0, 1, 0xFFFF, 0, 38},      {"12x:sic", 0, 16, 0xFFFF, 0, 39},
        {"rsv A", 0, 13, 0xFFFF, 65, 0},    {"pct", 0, 8, 0xFFFF, 0, 38},       {" 1: sre 1", 1, 15, 0xFFFF, 1, 0},
        {"pct 5+200", 0, 8, 0xFFFF, 0, 38}, {"ppc x5+2", 0, 9, 0x6205, 'x', 0}, {"si", 0, 16, 0xFFFF, 0, 38},
    };
    for (const auto& c : commands) {
        const LongText text(c.text);
        int32_t board, command, length, error;
        uint16_t address;
        int16_t value;
        const uint8_t* bytes;
        ParseMiscString(text.Get(), &board, &command, &address, &value, &bytes, &length, &error);
        EXPECT_EQ(c.board, board) << c.text;
        EXPECT_EQ(c.command, command) << c.text;
        EXPECT_EQ(c.address, address) << c.text;
        EXPECT_EQ(c.value, value) << c.text;
        EXPECT_EQ(c.error, error) << c.text;
    }
}

TEST_F(GpibTest, ADeviceAnswersAndTheDriverHearsOnlyWhatIsNew) {
    const LongText question("hello");
    // Mode 3 appends "\r\n" to what is sent but not to the caller's text. The device at 5 sends
    // back what it was sent, so the answer below shows both.
    EXPECT_EQ(0, TradGPIBWrite(0, 5, question.Get(), -1, 3, &m_status, &record));
    EXPECT_TRUE(Has(kGpibComplete));
    EXPECT_EQ("hello", question.Str());
    LongText answer;
    record.phase = 1;
    EXPECT_EQ(0, TradGPIBRead(0, 5, answer.Var(), -1, 0, 100, &m_status, &record));
    EXPECT_EQ(1, record.callAgain);
    for (record.phase = 2; record.callAgain;)
        EXPECT_EQ(0, TradGPIBRead(0, 5, answer.Var(), -1, 0, 100, &m_status, &record));
    EXPECT_EQ("hello\r\n", answer.Str());
    EXPECT_TRUE(Has(kGpibEnd));

    Call("GpibClearLog");
    record.phase = 0;
    EXPECT_EQ(0, TradGPIBWrite(0, 5, question.Get(), -1, 0, &m_status, &record));
    EXPECT_EQ("ibwrt", Log().substr(0, 5));  // no setting
    // A negative board is refused by the returned value, while a failure of the driver, as with
    // board 7, returns 0 and is told by the record.
    EXPECT_EQ(2, TradGPIBWrite(-1, 5, question.Get(), -1, 0, &m_status, &record));
    EXPECT_EQ(0, TradGPIBWrite(7, 5, question.Get(), -1, 0, &m_status, &record));
    EXPECT_EQ(kGpibError, record.status);
    EXPECT_EQ(0, TradGPIBTrg(0, kGpibBoardItself, &m_status, &record));
    EXPECT_EQ(30, record.error);
}

TEST_F(GpibTest, WhoNeverAnswersIsStopped) {
    GPIBNodeRecord other{};
    LongText answer, otherAnswer;
    record.phase = 1;
    EXPECT_EQ(0, TradGPIBRead(0, 9, answer.Var(), 10, 0, 100, nullptr, &record));
    for (record.phase = 2; record.callAgain;)
        EXPECT_EQ(0, TradGPIBRead(0, 9, answer.Var(), 10, 0, 100, nullptr, &record));
    EXPECT_TRUE(record.status & kGpibTimeout);
    EXPECT_EQ(nullptr, answer.Get());
    // To continue a read that was never begun must fail at once, as there is nothing that could
    // ever finish it.
    other.phase = 2;  // began nothing
    EXPECT_EQ(0, TradGPIBRead(0, 9, otherAnswer.Var(), 10, 0, 100, nullptr, &other));
    EXPECT_EQ(kGpibError, other.status);
}

TEST_F(GpibTest, AReadEndsWithItsDevice) {
    LongText answer;
    // The limit of 0 means none, so only the closing can end these reads. The second round also
    // shows that the device can be used again after it was closed.
    for (const int32_t phase : {2, 3}) {
        record.phase = 1;
        EXPECT_EQ(0, TradGPIBRead(0, 9, answer.Var(), 0, 0, 100, nullptr, &record));
        EXPECT_EQ(1, record.callAgain);
        EXPECT_EQ(0, GPIBCloseDevOrUnit(0, 9));
        record.phase = phase;
        EXPECT_EQ(0, TradGPIBRead(0, 9, answer.Var(), 0, 0, 100, nullptr, &record));
        EXPECT_EQ(0, record.callAgain);
        EXPECT_EQ(kGpibError, record.status);
        EXPECT_EQ(nullptr, answer.Get());
    }
}

TEST_F(GpibTest, AnotherRunGetsItsOwnAnswer) {
    LongText answer;
    record.phase = 1;
    EXPECT_EQ(0, TradGPIBRead(0, 9, answer.Var(), 0, 0, 100, nullptr, &record));  // and the program is aborted
    GPIBNodeRecord other{};
    EXPECT_EQ(0, TradGPIBWrite(0, 5, LongText("hello").Get(), -1, 0, nullptr, &other));
    // The same record begins again with phase 1 while its read from device 9 is still pending. It
    // must get what device 5 says and not wait for the old read.
    EXPECT_EQ(0, TradGPIBRead(0, 5, answer.Var(), 0, 0, 100, nullptr, &record));
    for (record.phase = 2; record.callAgain;)
        EXPECT_EQ(0, TradGPIBRead(0, 5, answer.Var(), 0, 0, 100, nullptr, &record));
    EXPECT_EQ("hello", answer.Str());
}

TEST_F(GpibTest, WhatABoardReadsEndsWhenItIsClosed) {
    LongText answer;
    record.phase = 1;
    EXPECT_EQ(0, TradGPIBRead(0, kGpibBoardItself, answer.Var(), 0, 0, 100, nullptr, &record));
    EXPECT_EQ(1, record.callAgain);
    EXPECT_EQ(0, GPIBCloseDevOrUnit(0, kGpibBoardItself));
    // The board is in use again before the old read is continued. That read must still end with an
    // error, and not take the late text for its own.
    const LongText text("late");
    GPIBNodeRecord other{};
    EXPECT_EQ(0, TradGPIBWrite(0, kGpibBoardItself, text.Get(), -1, 0, nullptr, &other));
    for (int i = 0; i < 3; i++) EXPECT_EQ(0, TradGPIBStatus(0, nullptr, &other));
    record.phase = 2;
    EXPECT_EQ(0, TradGPIBRead(0, kGpibBoardItself, answer.Var(), 0, 0, 100, nullptr, &record));
    EXPECT_EQ(0, record.callAgain);
    EXPECT_EQ(kGpibError, record.status);
}

TEST_F(GpibTest, SeventeenDevicesShareSixteenDescriptors) {
    const LongText text("x");
    for (uint16_t address = 1; address <= 16; address++) TradGPIBWrite(0, address, text.Get(), -1, 0, nullptr, &record);
    // Device 1 is used once more, which leaves 2 as the one unused for longest. Device 17 then
    // takes over its descriptor by a change of address, without an ibdev.
    TradGPIBWrite(0, 1, text.Get(), -1, 0, nullptr, &record);
    Call("GpibClearLog");
    TradGPIBWrite(0, 17, text.Get(), -1, 0, nullptr, &record);
    EXPECT_EQ(std::string::npos, Log().find("ibdev"));
    EXPECT_NE(std::string::npos, Log().find(" 1=17\n"));  // that of 2, which was not used for longest
    // Closing 3 frees a descriptor, so 18 gets a new one instead of taking one from another
    // device.
    EXPECT_EQ(0, GPIBCloseDevOrUnit(0, 3));
    TradGPIBWrite(0, 18, text.Get(), -1, 0, nullptr, &record);
    EXPECT_NE(std::string::npos, Log().find("ibdev 0 18"));
    EXPECT_EQ(39, GPIBCloseDevOrUnit(1000, 3));
}

TEST_F(GpibTest, TimeoutsAreThoseOfTheDriver) {
    // Each call returns the limit before it. The 2 was raised to 3, -1 changes nothing, and
    // 2000000 was cut to 1000000. The last call puts back the 10000 that the first one found.
    EXPECT_EQ(10000, SetGPIBTimeout(2));
    EXPECT_EQ(3, SetGPIBTimeout(-1));
    EXPECT_EQ(3, SetGPIBTimeout(2000000));
    EXPECT_EQ(1000000, SetGPIBTimeout(10000));

    const LongText text("x");
    // Sets a limit first, so that the change to none has to appear in the log.
    TradGPIBWrite(0, 5, text.Get(), 1000, 0, nullptr, &record);
    Call("GpibClearLog");
    TradGPIBWrite(0, 5, text.Get(), 2000000, 0, nullptr, &record);
    EXPECT_NE(std::string::npos, Log().find(" 3=0\n")) << Log();  // no limit rather than the last one
}

TEST_F(GpibTest, ListenersAreFoundWithinTheirRoom) {
    AutoDSHandle addresses(DSNewHandle(4 + 2 * 2));
    const int32_t count = 2;
    const uint16_t list[] = {3, 4};
    std::memcpy(*addresses, &count, 4);
    std::memcpy(*addresses + 4, list, 4);
    record.addresses = addresses.Get();
    record.limit = 30000;
    EXPECT_EQ(0, GPIB4882(0, &m_status, 15, &record));
    EXPECT_EQ(2, record.count);
    // The count takes the first two 16-bit places, so index 3 is the second address found.
    EXPECT_EQ(4, reinterpret_cast<uint16_t*>(*record.results)[3]);
    DSDisposeHandle(record.results);
    EXPECT_EQ(0, GPIB4882(0, &m_status, 17, &record));
    EXPECT_EQ(0, record.status);
}

TEST_F(GpibTest, ABoardTakesChargeAndAsksWhoWantsService) {
    constexpr uint32_t kTakesCharge = 1, kEnablesRemote = 2;
    EXPECT_EQ(0, TradGPIBInit(0, 0, kTakesCharge | kEnablesRemote, &record));
    const std::string log = Log();
    // Each search begins where the last step was found, so the steps must come in this order.
    // After a miss, at is npos and the later ones fail too.
    size_t at = 0;
    for (const char* const step :
         {"ibsic 0", "ibconfig 0 11=1", "ibconfig 0 10=1", "ibconfig 0 32=0", "ibconfig 0 18=1"})
        EXPECT_NE(std::string::npos, at = log.find(step, at)) << step << " in\n" << log;

    uint16_t response = 0;
    EXPECT_EQ(0, TradGPIBSPoll(0, 5, &response, &m_status, &record));
    // Bit 0x40 of a serial poll response says that the device asked for service.
    EXPECT_EQ(0x41, response);
    EXPECT_TRUE(Has(kGpibDeviceRequests));
    EXPECT_EQ(0, TradGPIBSPoll(0, kGpibBoardItself, &response, &m_status, &record));
    EXPECT_EQ(0xFFFF, response);
    EXPECT_EQ(kGpibError, record.status);

    // Laid out like the status: a count of 16, then one byte for each bit. Only the timeout is
    // waited for, so the wait must end by its limit of 20.
    AutoDSHandle mask(DSNewHClr(4 + 16));
    (*mask)[0] = 16;
    (*mask)[4 + __builtin_ctz(kGpibTimeout)] = 1;
    record.phase = 1;
    EXPECT_EQ(0, TradGPIBWait(0, kGpibBoardItself, &response, 20, mask.Var(), &m_status, &record));
    EXPECT_EQ(1, record.callAgain);
    for (record.phase = 2; record.callAgain;)
        EXPECT_EQ(0, TradGPIBWait(0, kGpibBoardItself, &response, 20, mask.Var(), &m_status, &record));
    EXPECT_TRUE(Has(kGpibTimeout));
    // The calls below are to finish at once, not to continue a wait.
    record.phase = 0;

    struct {
        int32_t command;
        uint16_t address;
        int16_t value;
        // Compared as a whole, so any further call to the driver fails the test.
        const char* log;
        int32_t error;
    } const cases[] = {
        {15, kGpibBoardItself, 0, "ibconfig 0 11=0\n", 0},    // sre
        {13, kGpibBoardItself, 65, "ibconfig 0 33=65\n", 0},  // rsv
        {14, kGpibBoardItself, 0, "ibsic 0\nibconfig 0 11=1\n", 0},
        {10, 5, 0, "", 0},  // the driver lacks it
        {16, kGpibBoardItself, 0, "", 17},
    };
    for (const auto& c : cases) {
        Call("GpibClearLog");
        record.value = c.value;
        EXPECT_EQ(0, TradGPIBMisc(0, c.command, c.address, nullptr, nullptr, &m_status, &record));
        EXPECT_EQ(c.log, Log()) << c.command;
        EXPECT_EQ(c.error, record.error) << c.command;
    }
    Call("GpibClearLog");
    EXPECT_EQ(0, TradGPIBMisc(0, 7, 5, nullptr, nullptr, &m_status, &record));  // off
    EXPECT_EQ("ibonl 1", Log().substr(0, 7));
}

TEST_F(GpibTest, FuzzedAddressesAreWithinTheirRange) {
    constexpr std::string_view kPieces[] = {"1",   "7",   "30",  "31",  "200", "4294967301", ":",   "+", " ", "-",
                                            "off", "rsv", "pct", "ppc", "sic", "cmd",        "sre", "x", "A"};
    Fuzz(5000, [&](FuzzRandom& random) {
        const LongText text(AnyText(kPieces, 6, random));
        int32_t board, command, length, error;
        uint16_t address;
        int16_t value;
        const uint8_t* bytes = nullptr;
        ParseAddressString(text.Get(), &board, &address, &error);
        EXPECT_TRUE(board >= 0 && board < 1000) << text.Str();
        // A primary address is at most 30, and a secondary one at most 0x60 + 30 = 0x7E. This has
        // to be checked before the next call overwrites board and address.
        EXPECT_TRUE(address == 0xFFFF || ((address & 0xFF) < 31 && address >> 8 < 0x7F)) << text.Str();
        ParseMiscString(text.Get(), &board, &command, &address, &value, &bytes, &length, &error);
        const uint8_t *const begin = (*text.Get())->str, *const end = begin + (*text.Get())->cnt;
        // If bytes were found, they lie within the text itself. The length is compared with the
        // room left, so that no pointer beyond the end is formed.
        EXPECT_TRUE(!bytes || !length || (bytes >= begin && length > 0 && length <= end - bytes)) << text.Str();
    });
}
