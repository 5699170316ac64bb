/*
 * Checks the type manager's tables, in which a VI keeps its types and from which its panel heap
 * gets them by index. The fixture makes a manager and three VIs with a record each, two in context
 * 1 and one in context 2. Tests add types, look them up, copy them between contexts, remove
 * records and load a saved table from a resource file. One test looks types up on a second thread
 * while records come and go, and the last one parses the statistics of the type dictionary.
 */
#include "typedesc/InstrTypes.h"

#include <atomic>
#include <thread>

#include "DebugCapture.h"
#include "mgcore/ResFileIO.h"
#include "mgcore/ResourceManager.h"
#include "mgcore/qxresfile.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDDictionary.h"
#include "tdcore/TDVariant.h"
#include "tdcore/Values.h"
#include "typedesc/TypeText.h"

class TestVI final : public IVITypes {
public:
    explicit TestVI(uint64_t context = 1, TestVI* master = nullptr) : m_context(context), m_master(master) {}
    // A VI without a master is its own master, so callers get a VI either way and need no check
    // for null.
    IVITypes* Master() override { return m_master ? m_master : this; }
    uint32_t SavedVersion() const override { return version; }
    uint64_t Context() const override { return m_context; }
    TMTypeList* OwnTypes() override { return &types; }
    TMTypeList* LibraryTypes() override { return nullptr; }
    std::string PathText() const override { return "/a.vi"; }
    TypedHeap Panel() { return {this, FourCC("FPHP")}; }

    uint32_t version = kRunningVersion;
    TMTypeList types;

private:
    uint64_t m_context;
    TestVI* m_master;
};

class InstrTypes : public testing::Test {
protected:
    // The body runs after the members are made, so the VIs exist before their records do. It uses
    // EXPECT because GoogleTest's ASSERT macros cannot be used in a constructor.
    InstrTypes() {
        EXPECT_EQ(0, NewTypeManager());
        for (TestVI* vi : {&m_a, &m_b, &m_c}) EXPECT_EQ(0, gTypeManager->NewInstrTypeRec(*vi));
    }
    // The manager goes before the VIs it has records of, since members are destroyed only after
    // this body.
    ~InstrTypes() override { DisposeTypeManager(); }

    StartTypes m_started;
    DebugCapture m_capture;
    TestVI m_a, m_b, m_c{2};
};

TEST_F(InstrTypes, AnIndexIsAPlaceInTheTableOfItsVI) {
    uint32_t index = 0;
    EXPECT_EQ(0, gTypeManager->AddType(m_b, GetInt32TDR(), &index));
    // Indexes start at 1; 0 and anything past the end give no type.
    EXPECT_EQ(1u, index);
    EXPECT_TRUE(GetTDRFromTypeIndex(m_b.Panel(), 1).IsSame(GetInt32TDR()));
    EXPECT_FALSE(GetTDRFromTypeIndex(m_b.Panel(), 0));
    EXPECT_FALSE(GetTDRFromTypeIndex(m_b.Panel(), 2));
    EXPECT_FALSE(GetTDRFromTypeIndex(m_a.Panel(), 1));
    // No record is made for the clone, yet index 1 resolves, because the table of its master m_b
    // is used.
    TestVI clone(1, &m_b);
    EXPECT_TRUE(GetTDRFromTypeIndex(clone.Panel(), 1).IsSame(GetInt32TDR()));
    EXPECT_FALSE(GetTDRFromTypeIndex({&m_b, FourCC("BDHP")}, 1));
    EXPECT_TRUE(m_capture.Has(kDWarn, "The heap is bogus."));

    EXPECT_EQ(kErrBadArg, gTypeManager->SetType(m_b.Panel(), 1, TDImpPtr()));
    EXPECT_EQ(kErrBadArg, gTypeManager->SetType(m_b.Panel(), 2, GetStringTDR()));
    EXPECT_EQ(0, gTypeManager->ClearType(m_b.Panel(), 1));
    EXPECT_FALSE(GetTDRFromTypeIndex(m_b.Panel(), 1));
}

TEST_F(InstrTypes, OthersKeepTheirTypesWhenAVIGoes) {
    EXPECT_EQ(0, gTypeManager->AddType(m_a, GetInt32TDR(), nullptr));
    EXPECT_EQ(0, gTypeManager->AddType(m_c, GetStringTDR(), nullptr));
    EXPECT_TRUE(GetTDRFromTypeIndex(m_a.Panel(), 1));
    EXPECT_EQ(0, gTypeManager->RemoveInstrTypeRec(m_a));
    EXPECT_EQ(kErrGeneric, gTypeManager->RemoveInstrTypeRec(m_a));
    EXPECT_FALSE(GetTDRFromTypeIndex(m_a.Panel(), 1));
    // m_b shares context 1 with the VI that went and m_c has another context; neither may lose
    // anything.
    EXPECT_TRUE(gTypeManager->HasInstrTypeRec(m_b));
    EXPECT_TRUE(GetTDRFromTypeIndex(m_c.Panel(), 1).IsSame(GetStringTDR()));
}

using InstrTypesThread = InstrTypes;
TEST_F(InstrTypesThread, LookingUpDoesNotNoticeThatOtherVIsComeAndGo) {
    // An assertion is fine here, before the thread starts. Further down, returning early with the
    // thread still joinable would call std::terminate, hence EXPECT in the loop.
    ASSERT_EQ(0, gTypeManager->AddType(m_b, GetInt32TDR(), nullptr));
    std::atomic<bool> done{false};
    // Only m_b is looked up, and its own table stays unchanged meanwhile, so a wrong answer can
    // only come from the changes to the other VIs. After a failure the thread ends, and the join
    // below still returns.
    std::thread reader([&] {
        while (!done)
            if (!GetTDRFromTypeIndex(m_b.Panel(), 1).IsSame(GetInt32TDR())) return ADD_FAILURE() << "lost";
    });
    for (int i = 0; i < 2000; i++) {
        TestVI other;
        EXPECT_EQ(0, gTypeManager->NewInstrTypeRec(other));
        EXPECT_EQ(0, gTypeManager->RemoveInstrTypeRec(m_a));
        EXPECT_EQ(0, gTypeManager->NewInstrTypeRec(m_a));
    }
    // Has to come before the join, which would otherwise wait for a reader that never stops.
    done = true;
    reader.join();
}

TEST_F(InstrTypes, ACopiedTypeBelongsToTheOtherContext) {
    EXPECT_EQ(0, gTypeManager->AddType(m_a, MakeVariantTD("v", 1).Canonical(), nullptr));
    // The result is the index in the target's table, so the first copy gives 1. Source index 0
    // gives a void type at 2, while index 7, which m_a does not have, gives 0.
    EXPECT_EQ(1u, gTypeManager->CopyTypeToHeap(m_c.Panel(), m_a.Panel(), 1));
    EXPECT_EQ(2u, GetTDRFromTypeIndex(m_c.Panel(), 1).FirstContext());
    EXPECT_EQ(2u, gTypeManager->CopyTypeToHeap(m_c.Panel(), m_a.Panel(), 0));
    EXPECT_TRUE(GetTDRFromTypeIndex(m_c.Panel(), 2).IsVoid());
    EXPECT_EQ(0u, gTypeManager->CopyTypeToHeap(m_c.Panel(), m_a.Panel(), 7));
}

TEST_F(InstrTypes, AVIBringsItsTable) {
    TMTypeList saved;
    saved.Append(GetPathTDR());
    saved.Append(GetStringTDR());
    PersistTDData persist(&m_a.types, 0, kRunningVersion);  // the saved table refers to all types of the VI
    UHandle flat;
    ASSERT_EQ(0, FlattenListOfTypes(persist, saved, nullptr, &flat, false));
    QXResFile file;
    ASSERT_EQ(0, file.OpenNew(0, 0));
    ASSERT_EQ(0, file.Add(flat, FourCC("DTHP"), 0, nullptr));
    RFReader reader(&file);
    EXPECT_EQ(0, gTypeManager->LoadVIDataTypes(m_a, 0, reader));
    EXPECT_TRUE(GetTDRFromTypeIndex(m_a.Panel(), 2).IsSame(GetStringTDR()));
    // Only id 0 was stored, so there is nothing to find under id 1.
    EXPECT_EQ(15, gTypeManager->LoadVIDataTypes(m_a, 1, reader));
    // From here on only the version of the VI changes. The resource that loaded before is now
    // refused, with a different error for each of the two versions.
    m_a.version = 0x08002100;
    EXPECT_EQ(kErrGeneric, gTypeManager->LoadVIDataTypes(m_a, 0, reader));
    m_a.version = 0x08002081;
    EXPECT_EQ(1126, gTypeManager->LoadVIDataTypes(m_a, 0, reader));
    file.Close();
}

TEST_F(InstrTypes, StatisticsOfTheDictionaries) {
    const TDImpPtr one = TypeFromText("cluster { i32 \"one\" }");
    { DumpTDDictionaryStats(DbgMsg(kDPrintf)); }
    // Takes the newest message, so nothing may be logged between the dump and this line.
    const std::string& text = DebugCapture::Messages().back().text;
    const uint32_t count = GetTDDictionary().Count();
    EXPECT_NE(std::string::npos, text.find(std::to_string(count) + " items in the TD dictionary.\\n")) << text;
    uint32_t inBuckets = 0;
    size_t at = 0;
    for (uint32_t size = 1; size <= 5; size++) {
        const std::string end = " buckets with " + std::to_string(size) + " elements\\n";
        at = text.find(end, at);
        ASSERT_NE(std::string::npos, at) << text;
        // The number stands behind the last two spaces before the match: "  3 buckets with 2
        // elements" adds 6. The sum reaches the count only if no bucket holds more than 5.
        inBuckets += size * static_cast<uint32_t>(std::stoul(text.substr(text.rfind("  ", at))));
    }
    EXPECT_EQ(count, inBuckets) << text;
}
