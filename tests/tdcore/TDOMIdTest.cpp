// Object-manager ids: their bodies in every version, and how they compare.
#include <thread>

#include "DebugCapture.h"
#include "Values.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDEventRegOMId.h"
#include "tdcore/TDIVIOMId.h"
#include "tdcore/TDOMIdRefnum.h"
#include "tdcore/TDQXObjOMId.h"
#include "tdcore/TDTag.h"
#include "typedesc/Table.h"

using namespace std::string_literals;

namespace {

// The body that a refnum's record has for this id, read back as well: the id must survive.
std::string Body(const TDOMIdImpPtr& id, uint32_t version = kRunningVersion) {
    // Starts from a type of its own around the id, since the record can only be had through a type
    // that carries it.
    const TDImpPtr type = MakeEphemeralRefnumTD(id);
    DebugCapture capture;
    const std::string flat = SavedType(type, version);
    EXPECT_FALSE(capture.Has(kDWarn, "We calculated the wrong size."));
    // Only a record of the running version must read back as the same shared type; for other
    // versions the comparison is skipped.
    EXPECT_TRUE(version != kRunningVersion || LoadType(flat).IsSame(type.Canonical()));
    // The refnum's record is the last in the list, so its type code 0x70 is searched from the end.
    // Behind the body stand four more bytes, the top-level count and index, hence 2 + 4 = 6 bytes
    // less. A body that itself held the bytes 00 70 would be cut in the wrong place.
    const size_t start = flat.rfind("\0\x70"s);
    return flat.substr(start + 2, flat.size() - start - 6);
}

class TDOMIdTest : public testing::Test {
protected:
    StartTypes m_types;
};

TEST_F(TDOMIdTest, SessionBodies) {
    const auto session = [](const char* name) { return TDOMIdImpPtr(new TDIOOMIdImp(kRefnumTevrin, name)); };
    // A name is a length byte and its characters, filled up to an even size: 1 + 5 bytes for abcde
    // need no filler, 1 + 4 for abcd get a zero. A null name is written like an empty one.
    EXPECT_EQ("\0\x0B\5abcde"s, Body(session("abcde"), 0x08208003));
    EXPECT_EQ("\0\x0B\4abcd\0"s, Body(session("abcd"), 0x08208003));
    EXPECT_EQ("\0\x0B\0\0"s, Body(session(nullptr), 0x08300000));
    // At this version a word follows the name. It is 0 for an id without a tag type; in the case
    // below it is 1, with the type's index behind it.
    EXPECT_EQ("\0\x0B\4abcd\0\0\0"s, Body(session("abcd"), 0x08502032));
    // The names come class first; the tag's type stands before the refnum's.
    const TDOMIdImpPtr id = MakeEphemeralUserDefinedOMId(kRefnumUserDefined, "type", "class");
    static_cast<TDIOBaseOMIdImp&>(*id).SetTagTD(MakeUserDefinedTagTD(nullptr));
    EXPECT_EQ("\0\x14\5class\0\1\0\0\4type\0"s, Body(id, 0x08502032));
    // Twelve bytes cover the kind word, the padded class name, the word 1 and the index 0: 2 + 6 +
    // 2 + 2.
    EXPECT_EQ("\0\x14\5class\0\1\0\0"s, Body(id).substr(0, 12));
}

TEST_F(TDOMIdTest, IVISubTypesNestOnlySoDeep) {
    const TDOMIdImpPtr id(new TDIVIOMIdImp);
    auto& sessions = static_cast<TDIVIOMIdImp&>(*id);
    EXPECT_EQ(0, sessions.AddSubType(7, NewOMIdOfKind(kRefnumMenu)));
    EXPECT_EQ(0, sessions.AddSubType(-1, MakeCanonicalIOOMId(kRefnumVisa, "Instr")));
    // Each subtype is its number as a word, 7 and then FFFF for -1, followed by the body of its
    // own id. The name IVI is there although none was given.
    EXPECT_EQ("\0\x0F\3IVI\0\0\0\2\0\7\0\x09\xFF\xFF\0\x0E\5Instr\0\0"s, Body(id).substr(0, 26));
    // A null id still yields an object that can be asked, and its subtype is 0.
    EXPECT_EQ(0, IVISubTypeAt(TDOMIdImpPtr(), 3)->SubType());

    // Wraps from the inside out, so n levels make n + 1 ids. Reading takes 17 ids inside one
    // another and refuses 18.
    const auto nested = [](int levels) {
        TDOMIdImpPtr inner(new TDIVIOMIdImp);
        for (; levels; levels--) {
            const TDOMIdImpPtr outer(new TDIVIOMIdImp);
            static_cast<TDIVIOMIdImp&>(*outer).AddSubType(1, inner);
            inner = outer;
        }
        return SavedType(MakeEphemeralRefnumTD(inner));
    };
    EXPECT_TRUE(LoadType(nested(16)));
    EXPECT_FALSE(LoadType(nested(17)));
}

TEST_F(TDOMIdTest, EventRegistrations) {
    const TDOMIdImpPtr id(new TDEventRegOMIdImp);
    auto& events = static_cast<TDEventRegOMIdImp&>(*id);
    EXPECT_EQ(529u, id->Hash());
    EXPECT_EQ(0, events.AppendEvent(3, 0x01020304, GetInt32TDR()));
    EXPECT_EQ(0, events.AppendEvent(-1, 5, GetVoidTDR()));
    EXPECT_EQ(kErrBadArg, events.AppendEvent(0, 0, TDImpPtr()));
    // After the kind word comes a count of four bytes, then eight bytes for each event: the flags,
    // the code and the index of its type in the list. The count is 2, so the event refused for its
    // null type left no trace.
    const std::string body = "\0\x17\0\0\0\2\0\3\1\2\3\4\0\0\xFF\xFF\0\0\0\5\0\1"s;
    EXPECT_EQ(body, Body(id));

    const TDOMIdImpPtr other(new TDEventRegOMIdImp);
    EXPECT_EQ(64u, id->Compare(other.Get(), 0));
    // The id without events sorts before the one with two.
    EXPECT_EQ(-1, other->CompareOrder(*id));
    static_cast<TDEventRegOMIdImp&>(*other).AppendEvent(0, 0x01020304, GetInt32TDR());
    static_cast<TDEventRegOMIdImp&>(*other).AppendEvent(0, 5, GetVoidTDR());
    EXPECT_EQ(0u, id->Compare(other.Get(), 0));  // the flags make no difference to what may be wired
    EXPECT_FALSE(id->IsEqual(*other));

    // A count that the record cannot hold, and an event whose type is missing.
    const std::string flat = SavedType(MakeEphemeralRefnumTD(id));
    // Skips the kind word to reach the count. From there the second event's type index is 18 bytes
    // on: 4 for the count, 8 for the first event, 2 for flags and 4 for the code. Index 9 lies
    // outside the list.
    const size_t count = flat.find(body) + 2;
    for (const auto& [position, bytes] : {std::pair{count, "\xFF\xFF\xFF\xFF"s}, {count + 18, "\0\x09"s}})
        EXPECT_FALSE(LoadType(std::string(flat).replace(position, bytes.size(), bytes)));
}

TEST_F(TDOMIdTest, ObjectClassesOfOldVersions) {
    const auto written = [](uint16_t classId, uint32_t version) {
        HandleOutputBuf out(64);
        PersistTDData persist(version);
        TDDataWriter writer(&persist, &out, GetSwappingEndianizer());
        // The id is flattened without a type list around it, so its class word lies at offset 4,
        // behind the kind word and one more word.
        EXPECT_EQ(0, MakeEphemeralQXObjOMId(classId, TDImpPtr())->FlattenOMId(writer));
        AutoDSHandle<> bytes(out.ReleaseHandle(true));
        return (*bytes)[4] << 8 | (*bytes)[5];
    };
    EXPECT_EQ(16469, written(122, 0x08206013));
    EXPECT_EQ(122, written(122, 0x08206014));

    QualifiedName name;
    name.SetFromString("lib:Class");
    const auto read = [](const std::string& body, uint32_t version) {
        MemInputBuf in(body.data(), body.size());
        PersistTDData persist(nullptr, 0, version);
        TDDataReader reader(&persist, &in, GetSwappingEndianizer());
        return TDOMIdRead<TDQXObjOMIdImp>(ConstructEltOMId(reader));
    };
    const auto classId = [&](uint16_t stored, uint32_t version) {
        return read("\0\x08\0\0"s + static_cast<char>(stored >> 8) + static_cast<char>(stored) + "\0\0"s, version)
            ->ClassID();
    };
    // An old number is replaced once. If the two replacements ran one after the other, 16494 would
    // become 16492 and then 101.
    EXPECT_EQ(16492, classId(16494, 0x08006010));
    EXPECT_EQ(101, classId(16492, 0x08006010));
    EXPECT_EQ(16494, classId(16494, 0x08006027));
    EXPECT_EQ(122, classId(16469, 0x08206013));
    // The parts are the kind, a zero word, class 9, the word 1, the library code, the number of
    // name parts and the parts with their length bytes, 26 bytes in all. Up to version 0x08006116
    // the code is stored backwards. With 25 bytes the last letter is missing and no id results.
    const std::string named = "\0\x08\0\0\0\x09\0\1CXXQ\0\0\0\2\3lib\5Class"s;
    EXPECT_EQ(FourCC("QXXC"), read(named, 0x08006116)->LibraryCode());
    EXPECT_EQ(FourCC("CXXQ"), read(named, 0x08006117)->LibraryCode());
    EXPECT_TRUE(read(named, kRunningVersion)->ClassName() == name);
    EXPECT_FALSE(read(named.substr(0, 25), kRunningVersion));
}

TEST_F(TDOMIdTest, ObjectClassesCompare) {
    const auto compare = [](const TDOMIdImpPtr& a, const TDOMIdImpPtr& b) { return a->Compare(b.Get(), 3); };
    const auto object = [](uint16_t classId, const TDImpPtr& element = TDImpPtr()) {
        return MakeEphemeralQXObjOMId(classId, element);
    };
    const OpenTable classes;
    // The direction matters: an id without an element type meets one that has it with 16, while
    // the reverse gives 64. The library's class below follows the same pattern.
    EXPECT_EQ(16u, compare(object(9), object(9, GetInt32TDR())));
    EXPECT_EQ(64u, compare(object(9, GetInt32TDR()), object(9)));
    EXPECT_EQ(0u, compare(object(9, GetInt32TDR()), object(9, GetInt32TDR())));
    EXPECT_EQ(64u, compare(object(9, GetInt32TDR()), object(9, GetStringTDR())));
    EXPECT_EQ(64u, compare(object(9), object(10)));
    QualifiedName name;
    name.SetFromString("a");
    const TDOMIdImpPtr ofLibrary = MakeCanonicalQXObjOMIdFull(9, TDImpPtr(), FourCC("QXXC"), name);
    EXPECT_EQ(64u, compare(ofLibrary, object(9)));
    EXPECT_EQ(16u, compare(object(9), ofLibrary));
    DebugCapture capture;
    // A class number that is not recognized does not even match itself; 200 is the 0x00c8 of the
    // message.
    EXPECT_EQ(64u, compare(object(200), object(200)));
    EXPECT_TRUE(capture.Has(kDWarnInternal, "OMIdCmp: unreconginzed OMIdQXClass 0x00c8"));
}

TEST_F(TDOMIdTest, SharedIdsGoWithTheirLastUser) {
    // Leftovers of earlier tests must go first, or a later collection would take them away and
    // upset the count.
    GarbageCollectTypes();
    const uint32_t before = GetOMIdDictionary().Count();
    TDOMIdImpPtr id = MakeCanonicalIVIOMId("x");
    EXPECT_TRUE(id.IsSame(MakeCanonicalIVIOMId("x")));
    EXPECT_FALSE(id.IsSame(MakeCanonicalIVIOMId("X")));
    // Names that differ only in case make two shared ids, yet they compare as compatible.
    EXPECT_EQ(0u, id->Compare(MakeCanonicalIVIOMId("X").Get(), 0));
    // Drops the ids named X, which nobody holds any more, so that only the one in id is left above
    // the starting count.
    GarbageCollectTypes();
    EXPECT_EQ(before + 1, GetOMIdDictionary().Count());
    id.Release();
    GarbageCollectTypes();
    EXPECT_EQ(before, GetOMIdDictionary().Count());
}

TEST(TDOMIdThreadTest, ThreadsShareOneIdForEachClass) {
    // Declared before the vectors, so it is destroyed after the ids that they hold.
    const StartTypes types;
    constexpr int kThreads = 4, kClasses = 200;
    std::vector<TDOMIdImpPtr> ids[kThreads];
    std::vector<std::thread> threads;
    // Each thread fills a vector of its own, so the vectors need no lock; what the threads contend
    // for is the shared ids.
    for (auto& mine : ids)
        threads.emplace_back([&mine] {
            for (int i = 0; i < kClasses; i++) {
                const TDOMIdImpPtr inner =
                    MakeCanonicalContainerOMId(kRefnumQueue, i % 2 ? GetInt32TDR() : GetVoidTDR());
                // The number as name makes 200 different ids in each thread, and the same 200 in
                // all four. Whichever thread comes first, MakeCanonical must hand the others that
                // same object.
                const TDOMIdImpPtr id(new TDIVIOMIdImp(kRefnumIVI, std::to_string(i).c_str()));
                static_cast<TDIVIOMIdImp&>(*id).AddSubType(1, inner);
                mine.push_back(id->MakeCanonical());
            }
        });
    for (std::thread& thread : threads) thread.join();
    for (const auto& theirs : ids)
        for (int i = 0; i < kClasses; i++) EXPECT_TRUE(theirs[i].IsSame(ids[0][i])) << i;
}

}  // namespace
