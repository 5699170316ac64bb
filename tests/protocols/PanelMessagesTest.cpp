// What panels and their viewers say to each other, byte by byte.
#include "protocols/PanelMessages.h"

#include "Fuzz.h"

namespace {

// Fixed values make the header easy to find in the bytes: the key 0x01020304, the request number
// 7, the error -2 and the message number 0x1F.
FPBytes Write(uint32_t opCode, std::shared_ptr<const FPMsgContent> content, bool isDebugging = false) {
    FPMsgInfo message;
    message.opCode = opCode;
    message.viKey = 0x01020304;
    message.requestNumber = 7;
    message.error = -2;
    message.content = std::move(content);
    FPBytes bytes;
    FPAppendMessage(message, 0x1F, isDebugging, &bytes);
    return bytes;
}
// The data is what is left after the header, so bytes must hold at least kFPHeaderSize bytes or
// the subtraction wraps around.
bool Read(const FPBytes& bytes, FPMsgInfo* message, bool isDebugging = false) {
    AutoDSHandle<> data(DSNewHandle(bytes.size() - kFPHeaderSize));
    std::copy(bytes.begin() + kFPHeaderSize, bytes.end(), *data);
    return FPReadMessage(bytes.data(), std::move(data), isDebugging, message);
}
// The parts are std::string, made from literals with the suffix s, because a plain C string would
// end at its first zero byte.
FPBytes Join(std::initializer_list<std::string> parts) {
    FPBytes all;
    for (const std::string& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

TEST(PanelMessagesTest, NumbersAreBigEndianButForThoseOfTheirSender) {
    using namespace std::string_literals;
    const auto alert = std::make_shared<FPAlert>();
    alert->defaultButton = 1;
    alert->layout[0] = 2;
    alert->layout[1] = 3;
    alert->cookie = 0x0A0B0C0D;
    alert->text = "Go on?";
    alert->button = "No";
    // After 28 zero bytes comes the size of the data, 0x1E or 30: five numbers of four bytes, six
    // letters, one zero byte, and a length byte with the two letters of "No". The cookie alone is
    // in the sender's byte order, so 0x0A0B0C0D begins with 0x0D.
    const FPBytes expected = Join({
        "\x01\x02\x03\x04"s,
        "\0\0\0\x1F"s,
        "\0\0\0\x2C"s,
        "\0\0\0\x07"s,
        "\xFF\xFF\xFF\xFE"s,  //
        std::string(28, '\0'),
        "\0\0\0\x1E"s,  //
        "\0\0\0\x01"s,
        "\0\0\0\x02"s,
        "\0\0\0\x03"s,
        "\x0D\x0C\x0B\x0A"s,
        "\0\0\0\x06"s,
        "Go on?"s,
        "\0"s,
        "\2No"s,
    });
    EXPECT_EQ(expected, Write(kFPServerTwoButtonAlert, alert));

    const auto insertion = std::make_shared<FPMenuInsertion>();
    insertion->menu = insertion->cookie = 5;
    insertion->arguments[1] = 6;
    const FPBytes menu = Write(kFPServerRTMInsertMenuItem, insertion);
    // The menu and the cookie are in the sender's order, the arguments between them are
    // big-endian. These numbers travel within the header, in the bytes that were zero for the
    // alert.
    EXPECT_EQ(Join({"\5\0\0\0"s, "\0\0\0\0"s, "\0\0\0\6"s, "\0\0\0\0"s, "\5\0\0\0"s}),
              FPBytes(menu.begin() + 20, menu.begin() + 40));
}

TEST(PanelMessagesTest, ImagesOfVIsAreWholeOrRefused) {
    FPVIImageInfo info;
    info.name = "Pump.vi";
    info.kind = 2;
    info.viKey = 77;
    FPBytes image(FPVIImageInfo::kSize);
    info.Write(image.data());
    // Seven blocks, each a length of 1 and then its own index, so the last one holds 6.
    for (int i = 0; i < 7; i++) image.insert(image.end(), {0, 0, 0, 1, uint8_t(i)});
    std::vector<FPBlock> blocks;
    ASSERT_TRUE(FPFindImageBlocks(image.data(), image.size(), false, &blocks));
    EXPECT_EQ(6, *blocks[6].bytes);
    EXPECT_FALSE(FPFindImageBlocks(image.data(), image.size(), true, &blocks)) << "a debugger gets ten";
    EXPECT_FALSE(FPFindImageBlocks(image.data(), image.size() - 1, false, &blocks));
    const FPVIImageInfo read = FPVIImageInfo::Read(image.data());
    EXPECT_EQ("Pump.vi", read.name);
    EXPECT_EQ(2u, read.kind);
    EXPECT_EQ(77u, read.viKey);
}

TEST(PanelMessagesTest, FuzzedMessagesAreReadWithinTheirEnd) {
    const auto reply = std::make_shared<FPPropertyReply>();
    reply->reply = {1, 2, 3};
    reply->refs = {{1, 2, {3, 4, 5, 6, 7}, 8}};
    FPMsgInfo message;
    ASSERT_TRUE(Read(Write(kFPClientDoDDOAttrCallDone, reply), &message));
    EXPECT_EQ(8u, message.As<FPPropertyReply>().refs.at(0).third);
    EXPECT_EQ(-2, message.error);

    Fuzz(6000, [&](FuzzRandom& random) {
        const uint32_t opCode = random() % kFPOpCodes;
        const bool isDebugging = random() % 2;
        FPBytes bytes(kFPHeaderSize + random() % 700);
        // Two bytes in three are zero, which keeps many of the lengths small enough for a message
        // to be accepted.
        for (uint8_t& one : bytes) one = random() % 3 ? 0 : static_cast<uint8_t>(random());
        bytes[8] = bytes[9] = bytes[10] = 0;
        bytes[11] = static_cast<uint8_t>(opCode);
        // Refusing random bytes is fine. What has been accepted must survive being written and
        // read once more.
        if (!Read(bytes, &message, isDebugging) || !message.content) return;
        FPMsgInfo again;
        EXPECT_TRUE(Read(Write(opCode, message.content, isDebugging), &again, isDebugging)) << FPOpCodeName(opCode);
    });
}

}  // namespace
