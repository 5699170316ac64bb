// Types for tests of what all kinds share: numbers and lists of elements. Their factories are registered while a
// TestKinds object lives.
#pragma once
#include "tdcore/TDCluster.h"
#include "tdcore/TDNumeric.h"
#include "tdcore/TDTypeFactory.h"

class TestKinds {
public:
    TestKinds() {
        ClearTypeFactories();
        RegisterNumericFactories();
        RegisterClusterFactory();
    }
    ~TestKinds() { ClearTypeFactories(); }

    static TDImpPtr Number(const char* name = "") { return MakeNumericTD(kTCInt32, name); }
    static TDImpPtr List(const std::vector<TDImpPtr>& elements, const char* name = "") {
        const TDImpPtr list = MakeClusterTD(name);
        for (const TDImpPtr& element : elements) list.AppendEltTD(element);
        return list;
    }
};
