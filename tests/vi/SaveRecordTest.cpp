/*
 * Tests how the save record of a VI is decoded, how its length and meaning depend on the version,
 * and how it is applied to a new VI. Bytes builds a record, ReadSaveRecord turns it into a
 * VISaveRecord, CreateVIOfKind makes a VI of the kind found there, and ApplySaveRecord then fills
 * the VI from the same bytes. The last tests look up the version in a resource file and feed
 * damaged records through the whole chain.
 */
#include "vi/SaveRecord.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string>

#include "DebugCapture.h"
#include "Fuzz.h"
#include "mgcore/ResFiles.h"
#include "vi/VIFactory.h"
#include "vi/VISettings.h"

namespace {

constexpr uint32_t kNew = 0x16004002;

// A record whose numbers say where they stand.
class Bytes {
public:
    // Byte i holds the value i, so a four-byte field at offset 12 reads as 0x0C0D0E0F and a wrong
    // offset is seen at once. The four places overwritten here need values that make sense for the
    // reader.
    explicit Bytes(uint32_t version) {
        for (size_t i = 0; i < 160; i++) bytes += static_cast<char>(i);
        Put(0, version, 4);
        Put(8, 0, 4);
        Put(34, kStandardVI, 2);
        Put(136, 2, 1);
    }
    // Writes the highest byte first: 0xF234 at 18 with width 2 puts F2 at 18 and 34 at 19. It
    // returns the record so that calls can be chained.
    Bytes& Put(size_t offset, uint32_t value, size_t width) {
        for (size_t i = 0; i < width; i++) bytes[offset + i] = static_cast<char>(value >> 8 * (width - 1 - i));
        return *this;
    }
    // A codeVersion of 0 lets the version in the record decide. Any other value used here takes
    // its place.
    MgErr Read(VISaveRecord* record, uint32_t codeVersion = 0) const {
        return ReadSaveRecord(bytes.data(), bytes.size(), codeVersion, record);
    }
    AutoDSHandle<> Handle() const {
        AutoDSHandle<> handle;
        EXPECT_EQ(0, DSSetHandleFromBytes(handle.Var(), bytes.data(), bytes.size()));
        return handle;
    }
    std::string bytes;
};

uint8_t FirstByte(const QXGuidType& guid) {
    uint8_t byte;
    std::memcpy(&byte, &guid, 1);
    return byte;
}

TEST(SaveRecordTest, EachFieldComesFromItsPlace) {
    VISaveRecord r;
    ASSERT_EQ(0, Bytes(kNew).Put(4, 0x800021, 4).Put(18, 0xF234, 2).Read(&r));
    EXPECT_EQ(kNew, r.savedVersion);
    // Some bits don't come through as saved: 0x800021 gives flags 0x21, the window kind 0xF234
    // loses 0x1000, and the 0x18191A1B at offset 24 loses 0x10000000.
    EXPECT_EQ(MakeVIFlags(0x21), r.flags);
    EXPECT_EQ(0x0C0D0E0Fu, r.savedFlagsWord);
    EXPECT_EQ(0, r.savedOptions);
    EXPECT_EQ(0xE234, r.windowKind);
    EXPECT_EQ(0x1617, r.hiddenButtons);
    EXPECT_EQ(0x08191A1Bu, r.instrState);
    EXPECT_EQ(0x1C1D1E1Fu, r.execState);
    EXPECT_EQ(0x2021, r.priority);
    EXPECT_EQ(kStandardVI, r.kind);
    EXPECT_EQ(0x24252627, r.execSystem);
    EXPECT_EQ(0x30313233u, r.loadTriple[2]);
    EXPECT_EQ(52, FirstByte(r.signatures[0]));
    EXPECT_EQ(0x4C4D, r.menuSetting);
    EXPECT_EQ(80, FirstByte(r.signatures[1]));
    EXPECT_EQ(120, FirstByte(r.signatures[3]));
    EXPECT_EQ(2u, r.inlineSetting);
    EXPECT_EQ(static_cast<int32_t>(0x8C8D8E8F), r.savedWord);
    EXPECT_EQ(144, r.digest[0]);
    EXPECT_EQ(159, r.digest[15]);
}

// A higher version doesn't always mean a longer record: 0x08002020 needs 68 bytes, while the lower
// 0x07006069 needs 96. The rules can't be reduced to one rising threshold for each field.
TEST(SaveRecordTest, OldVersionsSavedLess) {
    const struct {
        uint32_t version;
        size_t size;  // the smallest that will do
        bool hasMenuSetting, hasSignature1, hasInlineSetting;
    } cases[] = {{0x07002005, 68, false, false, false}, {0x07004004, 68, false, false, false},
                 {0x07004005, 78, true, false, false},  {0x07006068, 78, true, false, false},
                 {0x07006069, 96, true, true, false},   {0x08002020, 68, false, false, false},
                 {0x08002030, 78, true, false, false},  {0x08002049, 96, true, true, false},
                 {0x14008000, 137, true, true, true},   {kNew, 160, true, true, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.version);
        VISaveRecord r;
        Bytes bytes(c.version);
        bytes.bytes.resize(c.size);
        ASSERT_EQ(0, bytes.Read(&r));
        // -1 stands for a menu setting that the record doesn't have.
        EXPECT_EQ(c.hasMenuSetting ? 0x4C4D : -1, r.menuSetting);
        const QXGuidType& signature = r.signatures[1];
        // A short record has no 16 bytes at offset 80, so the comparison uses its start instead,
        // which must not match. The signature that is missing still has to be filled with
        // something other than the null GUID.
        EXPECT_EQ(c.hasSignature1, !std::memcmp(&signature, bytes.bytes.data() + (c.size >= 96 ? 80 : 0), 16));
        EXPECT_FALSE(QXGuidEqual(signature, *QXGuidNull()));
        EXPECT_EQ(c.hasInlineSetting ? 2u : 1u, r.inlineSetting);
        // One byte less than the smallest size must be refused, which proves that the size in the
        // table is the limit.
        bytes.bytes.pop_back();
        EXPECT_NE(0, bytes.Read(&r));
    }
}

// Kind 10 becomes 11 up to some version between 0x08002020 and 0x08002113. Kind 2 with 0x80000 in
// the second flags word becomes 11 at 0x08002054 but stays 2 at 0x08002055.
TEST(SaveRecordTest, OneKindHadAnotherNumber) {
    const struct {
        uint32_t version, flags2, kind, expected;
    } cases[] = {
        {0x08002020, 0, 10, 11}, {0x08002113, 0, 10, 10}, {0x08002054, 0x80000, 2, 11}, {0x08002055, 0x80000, 2, 2}};
    for (const auto& c : cases) {
        VISaveRecord r;
        ASSERT_EQ(0, Bytes(c.version).Put(8, c.flags2, 4).Put(34, c.kind, 2).Read(&r));
        EXPECT_EQ(c.expected, r.kind) << c.version;
    }
    VISaveRecord r;  // the version of the code counts
    ASSERT_EQ(0, Bytes(kNew).Put(34, 10, 2).Read(&r, 0x08002020));
    EXPECT_EQ(11, r.kind);
}

std::unique_ptr<VirtualInstrument> Load(const Bytes& bytes) {
    VISaveRecord r;
    EXPECT_EQ(0, bytes.Read(&r));
    MgErr err;
    std::unique_ptr<VirtualInstrument> vi(CreateVIOfKind(r.kind, {}, kAnyVI, &err));
    EXPECT_EQ(0, err);
    EXPECT_EQ(0, ApplySaveRecord(*vi, bytes.Handle().Get(), 0));
    // The VI keeps the whole record, not just the fields that were decoded.
    EXPECT_EQ(160, DSGetHandleSize(vi->Settings().settingsResource.Get()));
    return vi;
}

TEST(SaveRecordTest, AVITakesItsSettingsFromIt) {
    // The saved priority 6 comes out as 4, and the inline setting 2 that Bytes puts at 136 shows
    // up as vi2AlwaysInline.
    auto vi = Load(Bytes(kNew).Put(4, 0x20, 4).Put(32, 6, 2));
    EXPECT_EQ(viCallsRunInClones, vi->flags);
    EXPECT_EQ(vi2AlwaysInline, vi->flags2);
    EXPECT_EQ(4, vi->Settings().priority);
    EXPECT_EQ(0x24252627, vi->Settings().execSystem);
    EXPECT_EQ(120, FirstByte(GetVISignature(*vi, 3)));

    DebugCapture messages;
    // With 0x20000 in the flags, the saved priority 1 becomes 5 and the execution system -1,
    // whatever the record says. The state 0x208 loses the debug bit 0x200 and leaves 8.
    vi = Load(Bytes(kNew).Put(4, 0x20000, 4).Put(24, 0x208, 4).Put(32, 1, 2));
    EXPECT_TRUE(messages.Has(0, "Fixing instrState, remove viDebugCapable from subroutine VI"));
    EXPECT_EQ(8u, vi->GetInstrState());
    EXPECT_EQ(5, vi->Settings().priority);
    EXPECT_EQ(-1, vi->Settings().execSystem);
    EXPECT_EQ(MakeVIFlags2(4), Load(Bytes(kNew).Put(34, kDialogVI, 2).Put(136, 1, 1))->flags2);
}

// Kinds 0 and 2 satisfy a request for each other, but 6 doesn't satisfy one for 2 and gives error
// 1. Kinds that can't be made give 1553 even when any kind would do.
TEST(SaveRecordTest, CallersAskForTheKindThatTheyCanUse) {
    const struct {
        uint16_t kind, requested;
        int32_t made;
        MgErr err;
    } cases[] = {{0, 2, 2, 0},      {2, 0, 0, 0},           {6, 2, -1, 1},          {6, 6, 6, 0},
                 {6, kAnyVI, 6, 0}, {11, kAnyVI, -1, 1553}, {15, kAnyVI, -1, 1553}, {99, kAnyVI, -1, 1553}};
    DebugCapture messages;
    for (const auto& c : cases) {
        // Starts as an error, so a success has to write the 0 itself.
        MgErr err = -1;
        const std::unique_ptr<VirtualInstrument> vi(CreateVIOfKind(c.kind, {}, c.requested, &err));
        EXPECT_EQ(c.err, err) << c.kind;
        EXPECT_EQ(c.made, vi ? vi->GetKind() : -1) << c.kind;
    }
    EXPECT_TRUE(messages.Has(kDWarnInternal, "Bad VI type(99) in "));
}

TEST(SaveRecordTest, TheSavedVersionStandsInOneOfThreeRecords) {
    OpenResFile opened;
    QXResFile& file = *opened.operator->();
    uint32_t version = 0;
    const auto add = [&](uint32_t type, size_t offset, uint32_t size) {
        // Filler up to the offset, then the version with its highest byte first. The size passed
        // below can cut the version short.
        const std::string bytes = std::string(offset, 'x') + "\x08\x06\x01\x23";
        EXPECT_EQ(0, file.AddCopy(bytes.data(), size, type, 5, nullptr));
    };
    EXPECT_EQ(kNoSavedVersion, GetSavedVersion(5, file, &version));
    add(FourCC("QXIN"), 96, 100);
    EXPECT_EQ(kInOldRecord, GetSavedVersion(5, file, &version));
    EXPECT_EQ(0x08060123u, version);
    // A record of three bytes can't hold a version, so the search goes on to the old record.
    add(kSaveRecord, 0, 3);  // cut short
    EXPECT_EQ(kInOldRecord, GetSavedVersion(5, file, &version));
    // Cleared so that the number left from the old record can't pass for the answer of the new
    // one.
    version = 0;
    add(kObjectSaveRecord, 0, 4);
    EXPECT_EQ(kInSaveRecord, GetSavedVersion(5, file, &version));
    EXPECT_EQ(0x08060123u, version);
}

TEST(SaveRecordTest, FuzzedRecords) {
    Fuzz(2000, [](FuzzRandom& random) {
        Bytes bytes(random() % 2 ? kNew : random());
        bytes.bytes = Damaged(bytes.bytes, random);
        // Lengths run from 0 to 169, so records are both cut short and longer than the full 160
        // bytes.
        bytes.bytes.resize(random() % 170);
        // Asks for the spare capacity to be dropped, so that a read past the end isn't hidden
        // inside the string's own buffer.
        bytes.bytes.shrink_to_fit();
        VISaveRecord r;
        if (bytes.Read(&r)) return;
        MgErr err;
        const std::unique_ptr<VirtualInstrument> vi(CreateVIOfKind(r.kind, {}, kAnyVI, &err));
        EXPECT_EQ(!vi, err != 0);
        if (!vi) return;
        // Whatever ReadSaveRecord accepts has to be applicable, and the limits below hold even for
        // random field values.
        EXPECT_EQ(0, ApplySaveRecord(*vi, bytes.Handle().Get(), 0));
        EXPECT_LE(vi->Settings().priority, 5);
        EXPECT_LE(vi->Settings().inlineSetting, 2u);
    });
}

}  // namespace
