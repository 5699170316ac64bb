/*
 * Puts refnum types and their values through saving, loading, conversion and comparison. Types
 * travel as records through SavedType and LoadType, values through Saved and Load, often for
 * several versions, because what is written depends on the version. The fixture holds the
 * reference list and object manager services while a test runs. The last test damages valid
 * records at random and demands that each is either refused or gives a type that survives being
 * saved again.
 */
#include "tdcore/TDOMIdRefnum.h"

#include <random>

#include "DebugCapture.h"
#include "Texts.h"
#include "Values.h"
#include "execsupp/RefObjList.h"
#include "mgcore/ServiceRegistry.h"
#include "objmgr/SessionKinds.h"
#include "tdcore/Above.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDOMIdKinds.h"
#include "tdcore/TDTag.h"
#include "tdcore/TDUtility.h"
#include "typedesc/Table.h"

using namespace std::string_literals;

namespace {

class TDOMIdRefnumTest : public testing::Test {
protected:
    TDOMIdRefnumTest() {
        EXPECT_EQ(0, GetRefObjListService()->Acquire());
        EXPECT_EQ(0, GetObjMgrService()->Acquire());
    }
    // The services are released in the reverse order of their acquisition.
    ~TDOMIdRefnumTest() override {
        GetObjMgrService()->Release();
        GetRefObjListService()->Release();
    }
    // The same type and name must give the same value each time; other tests look a session up
    // again and compare the two.
    static uint64_t Named(const TDImpPtr& type, const char* name) {
        uint64_t value = 0;
        EXPECT_EQ(0, FindTagRefnum(type, *LongText(name), &value));
        return value;
    }
    static TDImpPtr Refnum(uint16_t kind) { return NewRefnumTDOfKind(kind); }
    static TDImpPtr Task(const char* typeName, const char* className) {
        return MakeEphemeralRefnumTD(MakeEphemeralUserDefinedOMId(kRefnumUserDefinedTag, typeName, className));
    }
    // The cast is not checked. A caller must know that the type is of this class and not null,
    // which is why the last test asks IsRCRefnum first.
    static TDRCRefnumImp& RC(const TDImpPtr& type) { return static_cast<TDRCRefnumImp&>(*type); }
    // Each call returns the same static variant with new contents, so a reference kept from an
    // earlier call shows the later number.
    static QxVariant& Number(int32_t number) {
        static QxVariant data;
        EXPECT_EQ(0, data.SetContents(&number, GetInt32TDR()));
        return data;
    }
    // As a member it is built before the constructor's body and destroyed after the destructor's,
    // so the table is open whenever the services are acquired or released.
    OpenTable m_table;
};

TEST_F(TDOMIdRefnumTest, EveryKindSurvivesItsRecord) {
    const struct { uint16_t kind; const char* className; bool tag;
    } kinds[] = {
        {7, nullptr, false},  {11, "TEVRIN", false},         {14, "Instr", true},
        {15, "IVI", true},    {20, "Generic Thing", false},  {21, "Generic Tag Thing", true},
        {23, nullptr, false}, {27, "Event Callback", false}, {29, "Generic Tag Thing", true},
    };
    for (const auto& c : kinds) {
        const TDImpPtr type = Refnum(c.kind);
        EXPECT_EQ(c.tag, type.IsTagRefnum());
        // EXPECT_STREQ accepts null as equal to null alone, so a kind listed without a class name
        // must really have none and not an empty one.
        EXPECT_STREQ(c.className, IOClassName(GetOMIdPtr(type)));
        EXPECT_TRUE(LoadType(SavedType(type)).IsSame(type.Canonical())) << c.kind;
        EXPECT_EQ(0u, type.CmpTD(Refnum(c.kind))) << c.kind;
    }
}

TEST_F(TDOMIdRefnumTest, TasksAreKnownByTheirName) {
    // The name may stand as type name or as class name, and the type must still be recognized
    // after loading, when all that is left is what the record holds.
    for (const TDImpPtr& task : {Task("QUARV", "Task"), Task("", "QUARV")}) {
        EXPECT_TRUE(task.IsPlivexRefnum() && task.IsUDTagRefnum());
        const TDImpPtr read = LoadType(SavedType(task));
        EXPECT_TRUE(read.IsPlivexRefnum());
        EXPECT_TRUE(read.IsSame(task.Canonical()));
    }
    // Longer and shorter names must not match, so the whole name is compared and not its
    // beginning.
    EXPECT_FALSE(LoadType(SavedType(Task("QUARVE", "QUAR"))).IsPlivexRefnum());
    EXPECT_EQ(0x10u, MakeTagTDWithName(15, nullptr).CmpTD(Task("QUARV", "Task")));
}

TEST_F(TDOMIdRefnumTest, UserDataAreSavedInVersionsThatKnowThem) {
    const TDImpPtr type = Refnum(kRefnumTevrin);
    EXPECT_EQ(0, RC(type).SetUserData(&Number(1)));
    DebugCapture capture;
    for (const uint32_t version : {0x08508003u, 0x08602021u, 0x09002001u, kRunningVersion})
        EXPECT_TRUE(LoadType(SavedType(type, version), version).IsSame(type.Canonical())) << version;
    // There is no single limit. 0x08512000 is higher than 0x08508003 and still lacks user data, so
    // a plain "at least" test on the version would be wrong.
    for (const uint32_t version : {0x08508002u, 0x08512000u, 0x08602020u, 0x09002000u})
        EXPECT_FALSE(RC(LoadType(SavedType(type, version), version)).GetUserData()) << version;
    // Leaving the user data out for an old version is normal and must not be logged.
    EXPECT_TRUE(capture.Messages().empty());

    const TDImpPtr other = Refnum(kRefnumTevrin);
    EXPECT_EQ(0x100u, type.CmpTD(other));
    EXPECT_EQ(0x10u, type.CmpTD(other, kCmpNames));
    // The data are set separately on both types, so equality here rests on their contents.
    EXPECT_EQ(0, RC(other).SetUserData(&Number(1)));
    EXPECT_EQ(0u, type.CmpTD(other));
    EXPECT_EQ(0, type.Compare(other));
    // The types were equal just before, so the context alone now separates them, both in their
    // order and in their canonical form.
    RC(other).SetContext(8);
    EXPECT_EQ(-1, type.Compare(other));
    EXPECT_FALSE(type.Canonical().IsSame(other.Canonical()));
}

TEST_F(TDOMIdRefnumTest, UserDataMoveToTheTagType) {
    const TDImpPtr type = Refnum(kRefnumVisa);
    EXPECT_EQ(0, RC(type).SetUserData(&Number(3)));
    const TDImpPtr tag = MakeTagTDWithName(4, nullptr);
    EXPECT_EQ(0, RC(type).SetTagTD(tag));
    // The tag type that was passed in stays as it was. The user data appear in the one the refnum
    // holds, so a tag type that others use does not change.
    EXPECT_FALSE(TagUserData(tag));
    EXPECT_TRUE(TagUserData(GetRefnumDataTD(type)));
    const TDImpPtr shared = type.Canonical();
    // This must stop the test, as the next line hands the pointer on.
    ASSERT_TRUE(RC(shared).GetUserData());
    EXPECT_EQ(0, QxVariantCompare(RC(shared).GetUserData(), &Number(3)));
    EXPECT_TRUE(LoadType(SavedType(type)).IsSame(shared));
    // A refnum that is no tag refuses a tag type.
    EXPECT_EQ(kErrGeneric, RC(Refnum(kRefnumTevrin)).SetTagTD(tag));
}

TEST_F(TDOMIdRefnumTest, SavedValuesNameTheirSession) {
    // Two values: a length of 4 with its text, then a length of 0 for the refnum 0.
    const std::string names = "\0\0\0\4COM5\0\0\0\0"s;
    const std::string session = "\0\0\0\0\0\0\0\0\0\0\0\1\0\0\0\0"s;  // of a kind without a library
    // Refnums without a name are saved as four zero bytes each. Version 0x12002220 adds one byte
    // after each name, while 0x1200221F just before it and the later 0x12008004 do not.
    const struct { uint16_t kind; uint32_t version; std::string saved; } cases[] = {
        {kRefnumTevrin, kRunningVersion, std::string(8, '\0')},
        {kRefnumVisa, kRunningVersion, names},
        {kRefnumVisa, 0x06001FFF, std::string(8, '\0')},
        {kRefnumUserDefinedTag, kRunningVersion, names},
        {kRefnumUserDefinedTag, 0x12002220, "\0\0\0\4COM5\0\0\0\0\0\0"s},
        {kRefnumUserDefinedTag, 0x1200221F, names},
        {kRefnumUserDefinedTag, 0x12008004, names},
        {kRefnumUserDefinedTagFlatten, kRunningVersion, "\0\0\0\4COM5"s + session + "\0\0\0\0"s + session},
    };
    for (const auto& c : cases) {
        const TDImpPtr type = Refnum(c.kind);
        // Tags need a value that stands for a real name. Others take a plain 5, which does not
        // outlast the program: it is saved as zeros and read back as 0.
        const uint64_t values[2] = {type.IsTagRefnum() ? Named(type, "COM5") : 5, 0};
        EXPECT_EQ(c.saved, Saved(type, values, 2, c.version)) << c.kind << ' ' << c.version;
        EXPECT_EQ(c.saved.size(), FlatSize(type, values, c.version) + FlatSize(type, values + 1, c.version)) << c.kind;
        uint64_t read[2] = {9, 9};
        EXPECT_EQ(0, Load(type, c.saved, read, 2, c.version));
        // A saved name must lead back to the very refnum it came from; the starting value 9 must
        // not remain.
        EXPECT_EQ(c.saved.find("COM5") != std::string::npos ? values[0] : 0, read[0]) << c.kind;
        EXPECT_EQ(0u, read[1]);
        MemInputBuf in(c.saved.data(), c.saved.size());
        QXDataReader reader(&in, c.version, 0, GetSwappingEndianizer());
        MgErr err = 0;
        EXPECT_EQ(c.saved.size(), type.ReadData(reader, nullptr, 2, &err)) << c.kind;  // skipped whole
        EXPECT_EQ(0, err);
        // One byte too few is an error, and it must be noticed as well when the values are
        // skipped.
        EXPECT_NE(0, Load(type, c.saved.substr(0, c.saved.size() - 1), read, 2, c.version));
        EXPECT_NE(0, Load(type, c.saved.substr(0, c.saved.size() - 1), nullptr, 2, c.version));
    }
}

TEST_F(TDOMIdRefnumTest, ValuesConvert) {
    const uint64_t value = 5, port = Named(Refnum(kRefnumVisa), "COM5");
    uint64_t to = 0, refnum = 0;
    EXPECT_EQ(0, Refnum(kRefnumTevrin).CopyDataConvert(GetUInt64TDR(), &value, &to));
    EXPECT_EQ(5u, to);
    EXPECT_EQ(0, GetUInt64TDR().CopyDataConvert(Refnum(kRefnumUserDefined), &value, &refnum));
    // The number is a session, and the refnum made for it is a value of its own. Converting the
    // refnum back gives the session 5 again.
    EXPECT_NE(5u, refnum) << "it has the session";
    // Cleared so that the 5 from the first conversion cannot pass for the result of the next one.
    to = 0;
    EXPECT_EQ(0, Refnum(kRefnumUserDefined).CopyDataConvert(GetInt64TDR(), &refnum, &to));
    EXPECT_EQ(5u, to);
    Value name(GetStringTDR());
    EXPECT_EQ(0, Refnum(kRefnumVisa).CopyDataConvert(GetStringTDR(), &port, name.Data()));
    EXPECT_EQ("COM5", StrOf(name.As<LStrHandle>()));
    DebugCapture capture;
    // The same kind converts to int64 above; an int32 is refused.
    EXPECT_EQ(kErrBadArg, Refnum(kRefnumUserDefined).CopyDataConvert(GetInt32TDR(), &value, &to));
    EXPECT_EQ(kErrBadArg, Refnum(kRefnumVisa).CopyDataConvert(GetInt64TDR(), &value, &to));
    EXPECT_EQ(kErrBadArg, Refnum(kRefnumGeneric).CopyDataConvert(Refnum(kRefnumVisa), &value, &to));
}

TEST_F(TDOMIdRefnumTest, TextsNameSessionsAndNothingElse) {
    const LongText name("task");
    const LStrHandle text = name.Get();
    uint64_t session = 0;
    EXPECT_EQ(0, GetStringTDR().CopyDataConvert(Refnum(kRefnumVisa), &text, &session));
    EXPECT_EQ(Named(Refnum(kRefnumVisa), "task"), session);
    // A null handle is an empty text and gives the refnum 0, not an error.
    const LStrHandle empty = nullptr;
    EXPECT_EQ(0, GetStringTDR().CopyDataConvert(Refnum(kRefnumVisa), &empty, &session));
    EXPECT_EQ(0u, session);
    // A queue refnum has 4 bytes, so writing a 64-bit session here would spill into the second
    // element. The refused conversion must leave both alone.
    uint32_t queue[] = {1, 2};  // the second is another value
    EXPECT_EQ(kErrBadArg, GetStringTDR().CopyDataConvert(Refnum(kRefnumQueue), &text, queue));
    EXPECT_TRUE(queue[0] == 1 && queue[1] == 2);
}

TEST_F(TDOMIdRefnumTest, ClassesCompare) {
    const auto refnum = [](const char* typeName, const char* className) {
        return MakeEphemeralRefnumTD(MakeEphemeralUserDefinedOMId(kRefnumUserDefined, typeName, className));
    };
    SesnKindInfo kind;
    kind.inheritanceMode = SesnKindInfo::kStrictInheritance;
    const TDOMIdImpPtr base = MakeSesnKindId(kRefnumUserDefined, "t", "base");
    EXPECT_EQ(0, GMDefineKindClass(base, kind));
    // The base class has to be defined first, because this definition names it as a parent.
    EXPECT_EQ(0, GMDefineKindClass(MakeSesnKindId(kRefnumUserDefined, "t", "a"), kind, {base}));
    // Type and class names are compared without regard to case.
    EXPECT_EQ(0u, refnum("t", "a").CmpTD(refnum("T", "A")));
    EXPECT_EQ(256u, refnum("t", "a").CmpTD(refnum("u", "a")));
    // The result for a class and its base depends on the options: 64 without any, 16 with 0x2000.
    EXPECT_EQ(64u, refnum("t", "a").CmpTD(refnum("t", "base")));
    EXPECT_EQ(16u, refnum("t", "a").CmpTD(refnum("t", "base"), 0x2000));
    EXPECT_TRUE(refnum("FPGA Interface Dynamic", "").IsFPGAInterfaceDynamicRefnum());
    EXPECT_EQ(0x10u, Refnum(kRefnumVisa).CmpTD(GetStringTDR()));
    EXPECT_EQ(0x4000u, Refnum(kRefnumVisa).CmpTD(Refnum(kRefnumIVI)));
}

// A type read from a damaged record is as sound as any other: it can be saved, and reads back the same.
TEST_F(TDOMIdRefnumTest, DamagedRecordsAreRefusedOrMakeSense) {
    std::vector<std::string> records;
    for (uint16_t kind = 0; kind < kRefnumKinds; kind++)
        if (const TDImpPtr type = NewRefnumTDOfKind(kind)) {
            // The setters return 0 on success, so this reads: either it is no such refnum or
            // setting the data worked. The records thus carry user data and tag types wherever
            // their kind allows, which gives the damage more parts to hit.
            EXPECT_TRUE(!type.IsRCRefnum() || !RC(type).SetUserData(&Number(kind)));
            EXPECT_TRUE(!type.IsTagRefnum() || !RC(type).SetTagTD(NewUserDefinedTagTD(ShortText("tag"))));
            records.push_back(SavedType(type));
        }
    // The fixed seed makes a failure repeatable, and the number i in the messages tells which
    // round it was.
    std::mt19937 random(1);
    int sound = 0;
    DebugCapture capture;
    for (int i = 0; i < 20000; i++) {
        std::string record = records[random() % records.size()];
        // One to four changes are made. A byte is either overwritten or taken out and another put
        // in elsewhere, which shifts the fields between while the record keeps its length.
        for (uint32_t changes = random() % 4 + 1; changes; changes--) {
            const size_t at = random() % record.size();
            if (random() % 2)
                record[at] = static_cast<char>(random());
            else
                record.erase(at, 1).insert(random() % record.size(), 1, static_cast<char>(random() % 3));
        }
        const TDImpPtr type = LoadType(record);
        // Refusing a damaged record is a correct answer, so it is not counted.
        if (!type) continue;
        EXPECT_TRUE(LoadType(SavedType(type)).IsSame(type)) << i;
        // The stripped copy must rank as equal, so comparing may not depend on anything that
        // stripping removes.
        EXPECT_EQ(0, type.Compare(type.StrippedCopy())) << i;
        sound++;
    }
    // Were nearly all records refused, the checks in the loop would prove little.
    EXPECT_GT(sound, 500);
    // The capture was set up before the loop, so this covers each save in it: the size worked out
    // beforehand must match what is written, even for odd types.
    EXPECT_FALSE(capture.Has(kDWarn, "We calculated the wrong size."));
}

}  // namespace
