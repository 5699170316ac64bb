// Classes of programs for tests, and who manages them.
#pragma once
#include "Texts.h"
#include "Values.h"
#include "tdcore/TDUDClassInst.h"

// Counts for a class of a program.
class CountedClass : public TDRefCountedObj, public IUDClass {
public:
    // Both base classes have these two methods. Passing them on makes references taken through the
    // interface and those taken through the object use one count.
    void AddRef() const override { TDRefCountedObj::AddRef(); }
    void ReleaseRef() const override { TDRefCountedObj::ReleaseRef(); }
};

// Two classes, "Lib:A" and its descendant "Lib:B", in context 1. Instances are counted.
class TestClass final : public CountedClass {
public:
    // The name is built from its parts, "Lib" at 0 and the class at 1, and packed for the type.
    // The type gets just name and context, no pointer to this class, so the manager must be set
    // for the type to find it.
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
    // Looks one step up only, which covers the two classes here; a grandparent would not be found.
    // The other class must be a TestClass for the cast to hold.
    bool IsAncestorOf(const IUDClass& other) const override {
        return static_cast<const TestClass&>(other).m_parent == this;
    }
    uint32_t WireColor() const override { return 0; }
    UDClassInst* DefaultInst() override { return &m_default; }
    // Uses the data pointer of the default as a counter, which Holders turns back into a number.
    // It points to nothing and must not be read through.
    void CountDefaultInst() override { m_default.data = static_cast<char*>(m_default.data) + 1; }
    intptr_t Holders() const { return reinterpret_cast<intptr_t>(m_default.data); }

private:
    // Not owned: the ancestor has to live as long as this class.
    const TestClass* m_parent;
    QualifiedName m_name;
    TDImpPtr m_type;
    // Part of the class itself, so it must not be deleted like the instances that New makes.
    UDClassInst m_default{nullptr, this};
};

// The class manager for a test. It is set globally while the object lives, so a test may have only
// one at a time. It owns both classes and counts the instances it has given out.
class TestClasses final : public IUDClassMgr {
public:
    // B needs A as its parent, which works because the member a is declared before b and so is
    // made first.
    TestClasses() : a(new TestClass("A")), b(new TestClass("B", A())) { SetUDClassMgr(this); }
    ~TestClasses() { SetUDClassMgr(nullptr); }
    TestClass* A() { return static_cast<TestClass*>(a.Get()); }
    TestClass* B() { return static_cast<TestClass*>(b.Get()); }
    // Each instance made here must go back through ReleaseInst, or live doesn't return to 0.
    UDClassInst* New(IUDClass* udClass) {
        live++;
        return new UDClassInst{nullptr, udClass};
    }

    MgErr FindClass(const QualifiedName& name, uint64_t context, Find how, UDClassPtr* found) override {
        // With inMemory false, a search among loaded classes fails with 7 while other searches
        // still find the class.
        if (how == kLoaded && !inMemory) return 7;
        for (const UDClassPtr& one : {a, b})
            if (one && context == 1 && one->Name() == name) return *found = one, 0;
        return 7;
    }
    // The default stays, as it belongs to its class, and frees nothing. Another instance is
    // deleted and reported as 16 bytes, the number that the tests expect from shrinking.
    int64_t ReleaseInst(UDClassInst* inst, bool) override {
        if (inst == inst->udClass->DefaultInst()) return 0;
        delete inst;
        live--;
        return 16;
    }
    MgErr CopyInst(const void*, void*, uint32_t, uint64_t) override { return 0; }
    MgErr ConvertInst(const UDClassInst*, IUDClass&, void*) override { return 0; }
    // Must agree with WriteInst, which writes a single letter for the class.
    size_t FlatInstSize(QXDataWriter&, const UDClassInst*, const TDImpPtr&) override { return 1; }
    MgErr WriteInst(QXDataWriter& writer, const UDClassInst* inst, const TDImpPtr&) override {
        writer.WriteUInt8(inst->udClass == b.Get() ? 'B' : 'A');
        return writer.Status();
    }
    // Makes one instance per letter: "B" gives class B and any other byte class A. The pointers
    // already in data are overwritten without a release, so the caller must have given up the old
    // values.
    MgErr ReadInsts(QXDataReader& reader, IUDClass&, uint16_t, void* data, size_t count) override {
        for (size_t i = 0; i < count; i++)
            static_cast<UDClassInst**>(data)[i] = New(reader.ReadUInt8() == 'B' ? b.Get() : a.Get());
        return reader.Status();
    }

    UDClassPtr a, b;
    int32_t live = 0;
    bool inMemory = true;  // else they must be loaded
};
