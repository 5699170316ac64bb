/*
 * Checks how clones get their numbers, from the set of free numbers up to the names of VIs. The
 * set is tried first by itself, as ranges that split and join. CloneNumbers then ties numbers to
 * call sites, and is written to bytes and read back, whole and cut short. Finally real clones take
 * numbers from their master and return them when they are deleted.
 */
#include "vi/Clones.h"

#include <gtest/gtest.h>

#include <cstring>

#include "ConfigFixture.h"
#include "context/Contexts.h"
#include "tdcore/QXData.h"

namespace {

// Writes ranges as "2-2 6- ". An end above 1000 is left out, so the expected texts don't depend on
// the largest number.
std::string Text(const FreeNumbers& numbers) {
    std::string text;
    for (const FreeNumbers::Range& range : numbers.Ranges())
        text += std::to_string(range.first) + (range.last > 1000 ? "- " : "-" + std::to_string(range.last) + " ");
    return text;
}

TEST(ClonesTest, FreeNumbersAreRangesThatJoin) {
    FreeNumbers numbers;
    for (const int32_t expected : {1, 2, 3, 4, 5}) EXPECT_EQ(expected, numbers.Take());
    // Each row starts from what the last one left, so the order matters. Giving back 2 again, or
    // 0, changes nothing; 3 joins 2-2 and 4-4 into 2-4, and 5 closes the gap to 6.
    const struct {
        int32_t number;
        const char* left;
    } given[] = {{2, "2-2 6- "}, {4, "2-2 4-4 6- "}, {2, "2-2 4-4 6- "}, {0, "2-2 4-4 6- "},
                 {3, "2-4 6- "}, {5, "2- "},         {1, "1- "}};
    for (const auto& c : given) {
        numbers.GiveBack(c.number);
        EXPECT_EQ(c.left, Text(numbers)) << c.number;
    }
    // All numbers are free again here. Taking 5 splits the range into 1-4 and 6-, 1 and 4 trim its
    // ends, and 3 removes the last of it.
    const struct {
        int32_t number;
        bool taken;
        const char* left;
    } taken[] = {{5, true, "1-4 6- "}, {5, false, "1-4 6- "}, {1, true, "2-4 6- "}, {4, true, "2-3 6- "},
                 {2, true, "3-3 6- "}, {3, true, "6- "},      {-1, false, "6- "}};
    for (const auto& c : taken) {
        EXPECT_EQ(c.taken, numbers.Take(c.number)) << c.number;
        EXPECT_EQ(c.left, Text(numbers)) << c.number;
    }
}

class CloneNumbersTest : public ConfigTest {
protected:
    static LinkIdentity Named(const char* text) {
        QualifiedName name;
        EXPECT_EQ(0, name.SetFromString(text));
        return LinkIdentity::Intern(name, 7, nullptr);
    }
    static uint32_t Take(CloneNumbers& numbers, const CloneSite& site) {
        uint32_t number = 0;
        EXPECT_EQ(0, numbers.Take(site, &number));
        return number;
    }
};

TEST_F(CloneNumbersTest, ACallKeepsTheNumberThatItsFileSays) {
    // The first two sites share a name and differ in their numbers; the third has the numbers of
    // the first under another name.
    const CloneSite first{Named("Lib.qxlib:A.vi"), 5, 1}, second{Named("Lib.qxlib:A.vi"), -3, 2},
        third{Named("B.vi"), 5, 1};
    CloneNumbers numbers;
    EXPECT_EQ(1u, Take(numbers, first));
    EXPECT_EQ(2u, Take(numbers, second));
    EXPECT_EQ(3u, Take(numbers, third));
    EXPECT_EQ(4u, Take(numbers, second));  // its caller runs twice
    numbers.GiveBack(1);
    numbers.GiveBack(9);

    char bytes[256];
    StaticOutputBuf out(bytes, sizeof bytes);
    QXDataWriter writer(&out, kRunningVersion, GetSwappingEndianizer());
    EXPECT_EQ(0, numbers.Write(writer));
    const size_t size = out.Count();
    EXPECT_EQ(0, std::memcmp("CLNM\0\0\0\3", bytes, 8));

    const auto read = [&](CloneNumbers& into, size_t length) {
        MemInputBuf in(bytes, length);
        QXDataReader reader(&in, kRunningVersion, 7, GetSwappingEndianizer());
        return into.Read(reader, 7);
    };
    // The sites come in another order than before, yet get their saved numbers. When 2 is in use,
    // the second site gets the lowest free ones, 4 and 5.
    CloneNumbers later;
    EXPECT_EQ(0, read(later, size));
    EXPECT_EQ(3u, Take(later, third));
    EXPECT_EQ(1u, Take(later, first));
    EXPECT_EQ(2u, Take(later, second));
    EXPECT_EQ(4u, Take(later, second));
    EXPECT_EQ(5u, Take(later, second));
    // A failed read must also forget what was there: the second site gets 1, not its saved 2, and
    // does so again after the next cut.
    for (size_t cut = 0; cut < size; cut++) {
        EXPECT_NE(0, read(later, cut)) << cut;
        EXPECT_EQ(1u, Take(later, second)) << cut;
    }
    bytes[3] = 'X';
    // An unknown tag is no error, but nothing is remembered from such data.
    EXPECT_EQ(0, read(later, size));
    EXPECT_EQ(1u, Take(later, second));
}

TEST_F(CloneNumbersTest, ClonesAreNamedByTheirNumber) {
    const std::unique_ptr<VirtualInstrument> master(NewTestVI("Lib.qxlib:Main.vi", 7));
    const std::string prefix = "Lib.qxlib:Main.vi:" + std::to_string(master->Identity().GetHash());
    const CloneSite site{Named("A.vi"), 1, 1}, other{Named("B.vi"), 1, 1};
    MgErr err = -1;
    // The second is cloned from a clone, yet counts on in the master's series.
    std::unique_ptr<VirtualInstrument> first(NewCloneVI(&err, *master, site)), second(NewCloneVI(&err, *first, other));
    ASSERT_EQ(0, err);
    EXPECT_EQ(prefix + "0001", GetVIDisplayName(first.get()));
    EXPECT_EQ(prefix + "0002", GetVIDisplayName(second.get()));
    EXPECT_EQ(master.get(), second->GetMasterVI());
    // Deleted in a step of its own, because reset with a new clone would make that one while the
    // old still held number 1.
    first.reset();
    first.reset(NewCloneVI(&err, *master, other));
    EXPECT_EQ(1u, first->GetCloneNumber());
    const std::unique_ptr<VirtualInstrument> control(NewTestVI("A.ctl", 7, kControlVI));
    EXPECT_EQ(nullptr, NewCloneVI(&err, *control, site));
    EXPECT_NE(0, err);
}

}  // namespace
