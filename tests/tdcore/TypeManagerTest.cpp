/*
 * Checks the type system as a whole: starting and stopping, the factories for each type code, and
 * the collection of types that nobody holds. A StartTypes object runs the system for the time of a
 * test. Types get into the dictionary through Canonical and stay there after their last holder is
 * gone, until a collection removes them. The tests see this in the count of the dictionary and in
 * the lines that a collection logs. Since the dictionary may still have types from before, the
 * tests collect first or compare with an earlier count.
 */
#include "tdcore/TypeManager.h"

#include <algorithm>
#include <cstdio>
#include <set>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "Values.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDDictionary.h"
#include "tdcore/TDTypeFactory.h"
#include "windows/EventQueue.h"

namespace {

TEST(TypeManagerTest, StartsAndStopsAgain) {
    // Codes that have a factory but no ready type to show, for instance because a pointer or a
    // refnum says too little without its details.
    const std::set<int> withoutPrototype{kTCBooleanU16,     kTCPtr,
                                         kTCPStr,           kTCCStr,
                                         kTCPolyVI,         kTCRefnum,
                                         kTCSubString,      kTCTag,
                                         kTCFixedPoint,     kTCComplexFixedPoint,
                                         kTCMeasureData,    kTCAlignmentMarker,
                                         kTCArrayDataPtr,   kTCTypeBlock,
                                         kTCExtData,        kTCArrayInterface,
                                         kTCInterfaceToData};
    // The second round finds what the first has left behind: a stop that forgot something would
    // show as a different list of codes.
    for (int i = 0; i < 2; i++) {
        StartTypes types;
        EXPECT_STREQ("TypeManager", GetTypeManagerService()->GetName());
        // Numbers with and without a unit share one factory, which is told the code with each
        // call.
        EXPECT_EQ(GetTypeFactory(kTCFloat64), GetTypeFactory(kTCUnitFloat64));
        std::vector<int> codes;
        for (int code = 0; code < 256; code++)
            if (GetTypeFactory(static_cast<uint16_t>(code))) codes.push_back(code);
        EXPECT_EQ(
            (std::vector<int>{0,  1,  2,  3,  4,  5,  6,  7,   8,   9,   10,  11,  12,  13,  14,  21,  22,  23,  25,
                              26, 27, 28, 29, 30, 32, 33, 48,  50,  51,  52,  53,  55,  63,  64,  65,  79,  80,  83,
                              84, 94, 95, 96, 97, 98, 99, 100, 101, 112, 115, 116, 128, 131, 132, 160, 161, 240, 242}),
            codes);
        for (const int code : codes) {
            const TDImpPtr prototype =
                GetTypeFactory(static_cast<uint16_t>(code))->Prototype(static_cast<uint16_t>(code));
            // Holds in both directions: a code in the set must have no prototype, and a code
            // outside it must have one. The prototypes are interned, so they can be shared as they
            // are.
            EXPECT_EQ(withoutPrototype.count(code), !prototype) << code;
            EXPECT_TRUE(!prototype || prototype.IsInterned()) << code;
        }
        EXPECT_TRUE(GetTypeFactory(kTCBoolean)->Prototype(kTCBoolean).IsSame(GetBooleanTDR()));
    }
    // StartTypes has ended with the loop, and factories and dictionaries must be gone with it.
    EXPECT_EQ(nullptr, GetTypeFactory(kTCBoolean));
    EXPECT_TRUE(GetRegisteredDictionaries().empty());
}

TEST(TypeManagerTest, CollectsWhatNobodyHolds) {
    StartTypes types;
    // Removes what is left from before, or the next collection would remove that too and the
    // difference of one would be wrong.
    GarbageCollectTypes();
    const uint32_t before = GetTDDictionary().Count();
    TDImpPtr held = MakeNumericTD(kTCInt32, "held").Canonical();
    { const TDImpPtr dropped = MakeNumericTD(kTCInt32, "dropped").Canonical(); }
    GarbageCollectTypes();
    // Both types were added but only the held one remains. Had it been replaced by an equal type,
    // the check below would fail, as it asks for the same object.
    EXPECT_EQ(before + 1, GetTDDictionary().Count());
    EXPECT_TRUE(held.IsSame(MakeNumericTD(kTCInt32, "held").Canonical()));
}

// Nobody disposes of a VI while a program reads texts with ever new names.
TEST(TypeManagerTest, MakingManyTypesHasThoseCollectedThatNobodyHolds) {
    StartTypes types;
    uint32_t most = 0;
    // Each name makes a new type that is dropped at once. The test doesn't call for a collection
    // itself, so the count can stay low only if making types brings one about.
    for (int i = 0; i < 150000; i++) {
        // The first 55000 types are made without an event queue, so collecting must also get going
        // when the queue appears only later.
        if (i == 55000) {  // the UI thread starts late
            ASSERT_EQ(0, InitEventQueue());
        }
        MakeNumericTD(kTCInt32, std::to_string(i).c_str()).Canonical();
        // Taken before the events of this turn are sent, so that the peak is seen and not the
        // count after a collection.
        most = std::max(most, GetTDDictionary().Count());
        WEvent event;
        while (GetNextQueuedEvent(&event)) WSendEvent(&event);
    }
    // Without any collection the count would reach at least 150000.
    EXPECT_LT(most, 70000u);
    DisposeEventQueue();
}

TEST(TypeManagerTest, NewTypesOfEachCodeNameTheirKind) {
    StartTypes types;
    PersistTDData persist(kRunningVersion);
    const struct {
        uint16_t code;
        const char* kind;
    } cases[] = {{kTCVoid, "void"},
                 {kTCInt8, "int8"},
                 {kTCUInt64, "uInt64"},
                 {kTCFloat32, "single"},
                 {kTCFloatExt, "float extended"},
                 {kTCComplex128, "complex double"},
                 {kTCBooleanU16, "Boolean U16"},
                 {kTCBoolean, "Boolean"},
                 {kTCString, "string"},
                 {kTCPath, "path"},
                 {kTCPict, "picture"},
                 {kTCCStr, "CStr"},
                 {kTCPStr, "PStr"},
                 {kTCSubString, "substring"},
                 {kTCVariant, "QX variant"},
                 {kTCComplexFixedPoint, "complex fixed point"},
                 {kTCFixedPoint, "fixed point"},
                 {kTCSet, "set collection"},
                 {kTCMap, "map collection"},
                 {kTCPtr, "pointer"},
                 {kTCPtrTo, "pointer to"},
                 {kTCFunction, "function"},
                 {kTCPolyVI, "poly VI"}};
    // Each factory gets four zero bytes as the saved record, enough for these codes to give a
    // type. The result is still writable, and MakeNew makes a second object with the same code.
    for (const auto& c : cases) {
        MemInputBuf in("\0\0\0\0", 4);
        TDDataReader reader(&persist, &in, GetSwappingEndianizer());
        MgErr err = kErrNone;
        const TDImpPtr type = GetTypeFactory(c.code)->Create(reader, c.code, &err), other = type->MakeNew();
        EXPECT_TRUE(!err && !type.IsInterned() && !type.IsSame(other));
        EXPECT_EQ(c.code, other.TypeCode());
        // Starts after the type is made, so that the first captured message is the one from Dump.
        DebugCapture capture;
        type->Dump("- ");
        EXPECT_EQ(std::string("- \ttype = ") + c.kind, DebugCapture::Messages()[0].text);
    }
}

using TypeManagerLogTest = ConfigTest;

TEST_F(TypeManagerLogTest, CollectionsAreLoggedOnRequest) {
    const int32_t on = 1, off = 0;
    // Must be written before the first collection, which reads the setting and keeps it.
    EXPECT_EQ(0, Config().Write(FourCC("Bool"), std::string("tdcore.garbageCollection.logging"), &on, true));
    StartTypes types;
    GarbageCollectTypes();  // what earlier tests have left
    { const TDImpPtr dropped = MakeArrayTD(1, MakeNumericTD(kTCInt32, "dropped").Canonical()); }
    DebugCapture capture;
    GarbageCollectTypes();
    Config().Write(FourCC("Bool"), std::string("tdcore.garbageCollection.logging"), &off, true);
    // Logs as well, although the setting is off by now. Nothing is left to drop, so its line gives
    // the count that the first one ended with.
    GarbageCollectTypes();
    ASSERT_EQ(2u, DebugCapture::Messages().size());  // the first collection has read the setting
    // Picks three counts out of a line and skips the date, the time and the other parts. They
    // start at -1, so a line that doesn't fit can't pass for zeros.
    const auto parse = [](const DebugCapture::Message& line) {
        std::vector<int> counts(3, -1);  // before, dropped by the first pass, after
        EXPECT_EQ(3, std::sscanf(line.text.c_str(),
                                 "TypeGC[%*d] %*d.%*d.%*d %*d:%*d:%*d.%*d {Flat:%*[^}]} {Dicts:%*[^ ] %d[%d%*[^]]]%d,",
                                 &counts[0], &counts[1], &counts[2]))
            << line.text;
        return counts;
    };
    const std::vector<int> first = parse(DebugCapture::Messages()[0]);
    // One collection removes all three, though the element is free only after the array, and the
    // name only after the element. For example, 53 before has to become 50 after.
    EXPECT_EQ(first[0], first[2] + 3);  // the array, its element, the element's name
    // The second collection starts from where the first ended, drops 0 and reports 0 percent.
    EXPECT_NE(std::string::npos, DebugCapture::Messages()[1].text.find("[0]" + std::to_string(first[2]) + ", 0%(0/"));
}

}  // namespace
