/*
 * Builds packets with the writing class, takes their bytes and either compares them with a list or
 * reads them back with the inflating class. Bytes() stands between the two: it releases the
 * packet's handle, so a packet must be finished before it. The header takes 16 bytes, which is why
 * readers start at offset 16 with a size that is 16 smaller. Other cases give the reader too few
 * bytes or types that describe very large values, and expect an error or an empty result.
 */
#include "protocols/TSPacket.h"

#include <gtest/gtest.h>

#include "../tdcore/Values.h"
#include "DebugCapture.h"
#include "protocols/ParamVectors.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDCluster.h"
#include "typedesc/ObjectClasses.h"

namespace {

constexpr uint32_t kOldPeer = 0x07008000;

std::vector<uint8_t> Bytes(TCPServerPacket& packet) {
    const AutoDSHandle<> bytes = packet.ReleasePacket();
    return bytes ? std::vector<uint8_t>(*bytes, *bytes + DSGetHandleSize(bytes.Get())) : std::vector<uint8_t>();
}

TEST(TSPacketTest, BodiesAreWrittenAsPeersReadThem) {
    TCPServerPacket packet(kTSGetVIRefReturn, 0x01020304, kOldPeer, -5);
    packet.PutPStr("ab");
    packet.Align();
    const size_t at = packet.BeginCounted();
    packet.PutStdString("c");
    packet.EndCounted(at);
    packet.PutTypeDescriptor(GetInt32TDR());
    // Four big-endian words come first: the error -5, then 13, 0x01020304 and the body's size, 17
    // = 4 + 4 + 5 + 4. Align() adds the zero after "ab". The count 5 covers the string's length
    // word and its character, but not itself.
    const std::vector<uint8_t> expected = {0xFF, 0xFF, 0xFF, 0xFB, 0, 0, 0, 13, 1, 2, 3, 4, 0,   0, 0, 17,  //
                                           2,    'a',  'b',  0,    0, 0, 0, 5,  0, 0, 0, 1, 'c',            //
                                           0,    4,    0,    3};
    EXPECT_EQ(expected, Bytes(packet));
    TCPServerPacket empty(kTSPingReturn, 0, kTSOwnVersion);
    EXPECT_EQ(16u, Bytes(empty).size());
}

TEST(TSPacketTest, TypesAndValuesReachPeersOfEveryVersion) {
    const StartTypes types;
    const TDImpPtr type = MakeArrayTD(1, GetStringTDR());
    QXLocalValue texts(type), back(type);
    ASSERT_EQ(0, texts.SetArraySize(2));
    // Element 0 stays an empty string, which must not shift the one after it.
    ASSERT_EQ(0, texts.Element(1).SetString("text"));
    for (const uint32_t version : {kOldPeer, 0x08008000u, 0x08504006u, 0x08504007u, kTSOwnVersion}) {
        TCPServerPacket packet(kTSCallSend, 0, version);
        packet.PutTypeDescriptor(type);
        packet.PutData(type, texts.data);
        packet.Align();
        const std::vector<uint8_t> bytes = Bytes(packet);
        TCPPacketInflateHelper body(bytes.data() + 16, bytes.size() - 16, version, 0);
        EXPECT_EQ(0u, body.ReadTypeDescriptor().CmpTD(type)) << version;
        body.UnFlattenData(type, back.data);
        EXPECT_EQ(0, body.Status()) << version;
        std::string text;
        EXPECT_EQ(0, back.Element(1).GetString(&text));
        EXPECT_EQ("text", text);
    }
}

TEST(TSPacketTest, NothingIsReadBeyondTheEnd) {
    const DebugCapture messages;
    const uint8_t bytes[] = {0xFF, 0xFF, 0xFF, 0xFF, 1, 2, 3};
    const auto body = [&] { return TCPPacketInflateHelper(bytes, sizeof bytes, kTSOwnVersion, 0); };
    TCPPacketInflateHelper longs = body();
    EXPECT_EQ(0xFFFFFFFFu, longs.ReadLong());
    // Three of the seven bytes are left, one too few, so the read gives 0 and sets the status.
    EXPECT_EQ(0u, longs.ReadLong());
    EXPECT_EQ(1, longs.Status());
    // Taken as lengths, the first bytes ask for 0xFFFFFFFF or 255 characters where three or six
    // are left.
    EXPECT_EQ("", body().ReadStdString());
    EXPECT_EQ("", body().ReadPStr());
    EXPECT_FALSE(body().ReadTypeDescriptor());
    EXPECT_FALSE(body().ReadPath(8).IsAPath());
    EXPECT_EQ(0u, body().ReadPart(8).ReadLong());
    EXPECT_EQ(0u, TCPPacketInflateHelper(nullptr, 0, kOldPeer, 0).ReadLong());
}

// A type of a few bytes can ask for any amount.
TEST(TSPacketTest, TypesAloneMakeNoLargeValues) {
    const StartTypes types;
    const DebugCapture messages;
    TDImpPtr numbers = GetFloat64TDR(), texts = GetStringTDR();
    // Each turn doubles the leaves: 21 turns make 2^21 of them, which is 16 MiB of numbers, while
    // the loop runs just 21 times.
    for (int32_t i = 0; i < 21; i++) numbers = (MakeClusterTD() << numbers << numbers).Canonical();
    for (int32_t i = 0; i < 21; i++) texts = (MakeClusterTD() << texts << texts).Canonical();
    const TDImpPtr bytes = MakeArrayTDWithDims(1, GetUInt8TDR());
    EXPECT_EQ(0, bytes.SetDimSize(0, 20 << 20));
    for (const TDImpPtr& type : {numbers, texts, bytes, MakeStringTD(nullptr, 20 << 20)}) {
        for (const uint32_t count : {1u, 5u}) {
            TCPServerPacket packet(kTSVIAttrVectorSend, 0, kTSOwnVersion);
            std::vector<PropEntry> entries(count);
            uint64_t anything = 0;
            for (PropEntry& entry : entries) entry.type = type, entry.data = &anything;
            PutParamVector(packet, false, entries.data(), static_cast<int32_t>(count));
            const std::vector<uint8_t> sent = Bytes(packet);
            TCPPacketInflateHelper body(sent.data() + 16, sent.size() - 16, kTSOwnVersion, 0);
            ParamVector read(false);
            // One value is accepted and five are refused with 2, so it is the sum that counts: 16
            // MiB of numbers against 80 MiB.
            EXPECT_EQ(count == 1 ? 0 : 2, read.Inflate(body, kTSVIAttrVectorSend, {})) << type.TypeCode();
        }
    }
}

TEST(TSPacketTest, TwoColorsComeAsACluster) {
    const StartTypes types;
    const DebugCapture messages;
    uint32_t colors[] = {1, 2};
    PropEntry entry;
    entry.type = (MakeClusterTD() << GetUInt32TDR() << GetUInt32TDR()).Canonical();
    entry.data = colors;
    for (const auto& [classId, pair] : {std::pair(kSplitterRefClass, 0x7A90C802u), {kSubPanelRefClass, 0x72584003}}) {
        // Of three neighbouring ids the first takes a pair of colors, and the next two must refuse
        // the same cluster.
        for (uint32_t i = 0; i < 3; i++) {
            entry.id = pair + i;
            TCPServerPacket packet(kTSObjAttrVectorSend, 0, kTSOwnVersion);
            PutParamVector(packet, false, &entry, 1);
            const std::vector<uint8_t> sent = Bytes(packet);
            TCPPacketInflateHelper body(sent.data() + 16, sent.size() - 16, kTSOwnVersion, 0);
            EXPECT_EQ(i ? kErrGeneric : kErrNone, ParamVector(false).Inflate(body, kTSObjAttrVectorSend, {classId}))
                << entry.id;
        }
    }
}

}  // namespace
