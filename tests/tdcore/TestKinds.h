// Types for tests of what all kinds share: a 32-bit number and a plain list of elements. Their factories are registered
// while a TestKinds object lives.
#pragma once
#include "tdcore/ITDVisitor.h"
#include "tdcore/TDContainer.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDTypeFactory.h"
#include "tdcore/TDUtility.h"

class TestListImp : public TDMultiContainerImp {
public:
    uint16_t TypeCode() const override { return kTCCluster; }
    TDImpPtr MakeNew() const override { return TDImpPtr(new TestListImp); }
    uint32_t DataSize(const ITargetPlatformAlignment*) const override { return 4 * NumElts(); }
    bool IsCluster() const override { return true; }
};

class TestKinds {
public:
    TestKinds() {
        ClearTypeFactories();
        RegisterNumericFactories();
        RegisterTypeFactory(kTCCluster, &m_list);
    }
    ~TestKinds() { ClearTypeFactories(); }

    static TDImpPtr Number(const char* name = "") { return MakeNumericTD(kTCInt32, name); }
    static TDImpPtr List(const std::vector<TDImpPtr>& elements, const char* name = "") {
        TDImpPtr list = Named(new TestListImp, name);
        for (const TDImpPtr& element : elements) list.AppendEltTD(element);
        return list;
    }

private:
    static TDImpPtr Named(TDImp* type, const char* name) {
        TDImpPtr reference(type);
        reference.SetName(name);
        return reference;
    }
    template <class T>
    struct Factory final : TDTypeFactory {
        TDImpPtr Create(TDDataReader&, uint16_t, MgErr*) override { return TDImpPtr(new T); }
    };
    Factory<TestListImp> m_list;
};
