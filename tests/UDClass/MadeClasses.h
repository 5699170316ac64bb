// Classes made of types, without a file:
//
//     MadeClass animal("Animal", {.data = (MakeClusterTD() << GetStringTDR()).Canonical()});
//     MadeClass dog("Dog", {.parents = {&animal}, .methods = {{"Speak.vi", &bark.vi}}});
#pragma once
#include <gtest/gtest.h>

#include "UDClass/OMUDClassMgr.h"
#include "UDClass/UDClassInst.h"
#include "linker/LinkIds.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "tdcore/Values.h"

// Builds classes in memory, and values of them, so that a test needs no class file. StartClasses
// holds the class service for as long as it lives; a MadeClass registers itself with the manager
// as the source that answers for its parents, data type, defaults, methods and history; an Inst
// owns one value of such a class. The service must be acquired before the first MadeClass is made,
// and a parent before the classes that name it, since GetParentClasses hands out the object it got
// when it was registered.
class StartClasses {
public:
    StartClasses() { EXPECT_EQ(0, GetUDClassService()->Acquire()); }
    ~StartClasses() {
        EXPECT_EQ(0, GetUDClassService()->Release());
        SetUDClassMgr(nullptr);  // the manager itself lives as long as the object manager, which may not run
    }

private:
    // As a member it is there before the constructor's body acquires the service, and goes after
    // the destructor's body has released it.
    const StartTypes m_types;
};

class MadeClass final : public ClassSource {
public:
    struct Parts {
        std::vector<MadeClass*> parents = {};
        TDImpPtr data = {};
        std::vector<ClassMethod> methods = {};
        bool isInterface = false;
        ClassVersion version = {1, 0, 0, 0};
        uint64_t context = 1;
        void (*setDefaults)(void* level) = nullptr;
        std::string genealogy = {};
        bool isNameShown = true;
        ClassWirePens pens = {};
    };
    // The context is read from parts, which is declared before m_identity and so initialized
    // first; its has been moved from by then.
    MadeClass(const char* name, Parts its) : parts(std::move(its)), m_identity(LinkId(name, parts.context)) {
        EXPECT_EQ(0, OMUDClassMgr::Get()->RegisterUDClass(*this, &object));
    }
    ~MadeClass() {
        // Gives the own reference away, so that this object holds none while the manager removes
        // the class.
        if (object) OMUDClassMgr::Get()->RemoveUDClass(std::move(object));
    }
    MadeClass(const MadeClass&) = delete;
    MadeClass& operator=(const MadeClass&) = delete;
    OMUDClass& operator*() const { return *object; }
    OMUDClass* operator->() const { return object.Get(); }

    const LinkIdentity& GetClassIdentity() const override { return m_identity; }
    std::string GetClassDisplayName() const override { return {}; }
    bool IsInterface() const override { return parts.isInterface; }
    ClassVersion GetClassVersion() const override { return parts.version; }
    MgErr GetParentClasses(std::vector<OMUDClass*>* parents) const override {
        for (const MadeClass* parent : parts.parents) parents->push_back(parent->object.Get());
        return kErrNone;
    }
    MgErr GetPrivateDataType(TDImpPtr* type) override {
        *type = parts.data ? parts.data : TDImpPtr(GetEmptyClusterTDR());
        return kErrNone;
    }
    MgErr GetPrivateDataDefaults(const TDImpPtr&, void* level) override {
        if (parts.setDefaults) parts.setDefaults(level);
        return kErrNone;
    }
    std::string GetGenealogy() const override { return parts.genealogy; }
    bool IsNameShownInProbes() const override { return parts.isNameShown; }
    ClassWirePens GetWirePens() const override { return parts.pens; }
    std::vector<ClassMethod> GetMethods() const override { return parts.methods; }

    Parts parts;
    OMUDClassRef object;

private:
    const LinkIdentity m_identity;
};

// A variable with a value of a class.
class Inst {
public:
    explicit Inst(OMUDClass& udClass) { SetToClassDefault(&value, udClass); }
    Inst() = default;
    ~Inst() { ReleaseUDClassInst(&value); }
    Inst(const Inst&) = delete;
    Inst& operator=(const Inst&) = delete;
    UDClassInst** operator&() { return &value; }
    // To be written to.
    template <class T>
    T& At(size_t offset) {
        // The value may share its record with the default of the class, and a write there would
        // change every value that shares it. A mere look through At separates the value too.
        EXPECT_EQ(0, SeparateFromDefaultDefault(&value));
        return *reinterpret_cast<T*>(static_cast<uint8_t*>(value->data) + offset);
    }
    UDClassInst* value = nullptr;
};
