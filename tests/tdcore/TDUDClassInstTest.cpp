#include "tdcore/TDUDClassInst.h"

#include "Texts.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/Values.h"

namespace {

std::string Packed(std::initializer_list<std::string> names) {
    std::string text;
    for (const std::string& name : names) text += static_cast<char>(name.size()) + name;
    text += '\0';
    return text;
}

// Two classes, "Lib:A" and its descendant "Lib:B", in context 1. Instances are counted.
class TestClass final : public IUDClass {
public:
    explicit TestClass(const std::string& name, const TestClass* parent = nullptr) : m_parent(parent) {
        m_name.Insert(std::string("Lib"), 0);
        m_name.Insert(name, 1);
        ShortText packed;
        QualifiedNameToPackedPStr(m_name, packed);
        m_type = MakeUDClassInstTD(0, 1, packed, nullptr);
    }
    const QualifiedName& Name() const override { return m_name; }
    const TDImpPtr& InstanceTD() const override { return m_type; }
    bool IsValid() const override { return true; }
    bool IsPlaceholder() const override { return false; }
    bool IsAncestorOf(const IUDClass& other) const override {
        return static_cast<const TestClass&>(other).m_parent == this;
    }
    uint32_t WireColor() const override { return 0; }
    UDClassInst* DefaultInst() override { return &m_default; }
    void CountDefaultInst() override { m_default.data = static_cast<char*>(m_default.data) + 1; }
    intptr_t Holders() const { return reinterpret_cast<intptr_t>(m_default.data); }

private:
    const TestClass* m_parent;
    QualifiedName m_name;
    TDImpPtr m_type;
    UDClassInst m_default{nullptr, this};
};

class TestClasses final : public IUDClassMgr {
public:
    TestClasses() : a(new TestClass("A")), b(new TestClass("B", A())) { SetUDClassMgr(this); }
    ~TestClasses() { SetUDClassMgr(nullptr); }
    TestClass* A() { return static_cast<TestClass*>(a.Get()); }
    TestClass* B() { return static_cast<TestClass*>(b.Get()); }
    UDClassInst* New(IUDClass* udClass) {
        live++;
        return new UDClassInst{nullptr, udClass};
    }

    MgErr FindClass(const QualifiedName& name, uint64_t context, Find, UDClassPtr* found) override {
        for (const UDClassPtr& one : {a, b})
            if (one && context == 1 && one->Name() == name) return *found = one, 0;
        return 7;
    }
    int64_t ReleaseInst(UDClassInst* inst, bool) override {
        if (inst == inst->udClass->DefaultInst()) return 0;
        delete inst;
        live--;
        return 16;
    }
    MgErr CopyInst(const void*, void*, uint32_t, uint64_t) override { return 0; }
    MgErr ConvertInst(const UDClassInst*, IUDClass&, void*) override { return 0; }
    size_t FlatInstSize(QXDataWriter&, const UDClassInst*, const TDImpPtr&) override { return 1; }
    MgErr WriteInst(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr&) override {
        writer.WriteUInt8(inst->udClass == b.Get() ? 'B' : 'A');
        return writer.Status();
    }
    MgErr ReadInsts(QXDataReader& reader, IUDClass&, uint16_t, void* data, size_t count) override {
        for (size_t i = 0; i < count; i++)
            static_cast<UDClassInst**>(data)[i] = New(reader.ReadUInt8() == 'B' ? b.Get() : a.Get());
        return reader.Status();
    }

    UDClassPtr a, b;
    int32_t live = 0;
};

}  // namespace

TEST(TDUDClassInst, PackedNames) {
    const struct {
        std::string packed;
        MgErr err;
        std::string name;
    } kCases[] = {
        {Packed({"Lib", "A"}), 0, "Lib:A"},
        {"Qarnix Object", 0, "Qarnix Object"},
        {"Plain", 0, "Plain"},
        {"", 74, ""},
        {std::string("\x09"
                     "ab\0",
                     4),
         74, ""},
        {std::string("\2ab\3c\0", 6), 74, "ab"},
        {std::string("\0", 1), 74, ""},
    };
    for (const auto& test : kCases) {
        QualifiedName name;
        std::string text;
        EXPECT_EQ(test.err, PackedPStrToQualifiedName(ShortText(test.packed), &name)) << test.packed;
        name.ToString(&text);
        EXPECT_EQ(test.name, text);
        ShortText back;
        if (!test.err && test.name != "Plain") {
            EXPECT_EQ(0, QualifiedNameToPackedPStr(name, back));
            EXPECT_EQ(test.packed, back.Str());
        }
    }
}

TEST(TDUDClassInst, AnIdKnowsItsClass) {
    StartTypes types;
    const auto id = [](const char* text, uint64_t context = 1, uint16_t flags = 0) {
        return MakeUDClassInstOMId(flags, context, ShortText(text));
    };
    EXPECT_TRUE(id("X").IsSame(id("X")));
    EXPECT_FALSE(id("X").IsSame(id("X", 2)));
    EXPECT_EQ(0, CompareOMIdOrder(id("X"), id("X", 2)));
    EXPECT_EQ(~uint64_t{0}, id("Qarnix Object", 0)->GetContext());
    EXPECT_EQ(0u, id("X", 0)->GetContext());
    EXPECT_FALSE(MakeUDClassInstOMId(0, 0, nullptr));

    for (uint32_t version : {kRunningVersion, 0x08602010u, 0x08502033u}) {
        for (const char* name : {"Even", "Odd"}) {
            const TDImpPtr type = MakeUDClassInstTD(1, 5, ShortText(name), "label");
            const TDImpPtr read = LoadType(SavedType(type, version), version, 5);
            EXPECT_TRUE(read.IsSame(MakeUDClassInstTD(version > 0x08502033, 5, ShortText(name), "label"))) << version;
        }
    }
}

TEST(TDUDClassInst, ClassesCompareByAncestry) {
    StartTypes types;
    TestClasses classes;
    const TDImpPtr &a = classes.A()->InstanceTD(), &b = classes.B()->InstanceTD();
    EXPECT_TRUE(IsAncestorUDClassInstTD(a, b));
    EXPECT_FALSE(IsAncestorUDClassInstTD(b, a));
    EXPECT_FALSE(IsAncestorUDClassInstTD(a, a));
    EXPECT_EQ(0u, a.CmpTD(a));
    EXPECT_EQ(64u, a.CmpTD(b));
    EXPECT_EQ(2u, a.CmpTD(b, 0x2000));
    EXPECT_EQ(64u, b.CmpTD(a, 0x2000));
    EXPECT_EQ(0x100u, a.CmpTD(GetInt32TDR()));
}

TEST(TDUDClassInst, ValuesHoldTheClassDefaultOrTheirOwn) {
    StartTypes types;
    TestClasses classes;
    const TDImpPtr& type = classes.A()->InstanceTD();
    UDClassInst* value = nullptr;
    EXPECT_EQ(0, type->InflateDefData(&value, false, true, nullptr));
    EXPECT_EQ(classes.A()->DefaultInst(), value);
    EXPECT_EQ(1, classes.A()->Holders());
    EXPECT_EQ(0, type->ShrinkData(&value, &value + 1, false, nullptr));

    value = classes.New(classes.b.Get());  // of a descendant
    EXPECT_EQ("B", Saved(type, &value));
    EXPECT_EQ(16, type->ShrinkData(&value, &value + 1, false, nullptr));
    EXPECT_EQ(classes.A()->DefaultInst(), value);
    EXPECT_EQ(0, Load(type, "A", &value));
    EXPECT_EQ(0, type.ResetToDefaultData(&value));
    EXPECT_EQ(classes.A()->DefaultInst(), value);
    EXPECT_EQ(0, Load(type, "A", &value));
    type->DeflateData(&value, &value + 1, true, nullptr);
    EXPECT_FALSE(value);
    EXPECT_EQ(0, classes.live);
}

TEST(TDUDClassInst, WithoutTheClassThereIsNoValue) {
    StartTypes types;
    const TDImpPtr type = GetRootUDClassInstTD();
    UDClassInst* value = nullptr;
    EXPECT_EQ(7, type->InflateDefData(&value, false, true, nullptr));
    EXPECT_FALSE(value);
    EXPECT_EQ(7, Load(type, "x", &value));
    EXPECT_FALSE(type.IsValid());
    EXPECT_EQ(0, type->DeflateData(&value, &value + 1, false, nullptr));
}
