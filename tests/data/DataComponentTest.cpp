/*
 * Tests the check that InitDataComponent makes on a table of interface pointers, and the
 * comparison of class instances by CompareClassInstValues. Both work with one global wiring, which
 * GetDataComponentWiring returns by reference and WiringScope resets when a test ends. The
 * comparison test first installs its own UDClassInterface there, then passes instances whose
 * classes carry the context, name and layout that decide the result.
 */
#include "data/DataComponent.h"

#include "DebugCapture.h"
#include "UDClass/UDClassInterface.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDUtilityCompare.h"
#include "tdcore/Values.h"

namespace {

class WiringScope {  // for one test
public:
    // Assigns a fresh wiring, not the one found at the start, so scopes must not be nested: the
    // inner one would clear what the outer test had set.
    ~WiringScope() { GetDataComponentWiring() = DataComponentWiring(); }
    DataComponentWiring* operator->() { return &GetDataComponentWiring(); }
};

TEST(DataComponent, ReportsMissingInterfaces) {
    const WiringScope scope;
    DataComponentWiring wiring;
    // Setting all bits makes the pointers non-null with no objects behind them, so nothing may be
    // called through this table.
    std::memset(static_cast<void*>(&wiring), 0xFF, sizeof wiring);
    DebugCapture capture;
    EXPECT_EQ(0, InitDataComponent(wiring));
    EXPECT_TRUE(DebugCapture::Messages().empty());
    wiring.mi_Ole = nullptr;
    wiring.mi_editorInterface = nullptr;
    // Two interfaces are missing and the result is still 1: it signals failure, while the messages
    // name the interfaces.
    EXPECT_EQ(1, InitDataComponent(wiring));
    ASSERT_EQ(2u, DebugCapture::Messages().size());
    EXPECT_EQ("mi_Ole interface is required", DebugCapture::Messages()[0].text);
    EXPECT_EQ("data/datasupp", DebugCapture::Messages()[0].file);
    EXPECT_EQ("mi_editorInterface interface is required", DebugCapture::Messages()[1].text);
    EXPECT_EQ(wiring.mi_XMLData, GetDataComponentWiring().mi_XMLData);
}

class TestClass final : public TDRefCountedObj, public IUDClass {
public:
    void AddRef() const override { TDRefCountedObj::AddRef(); }
    void ReleaseRef() const override { TDRefCountedObj::ReleaseRef(); }
    TestClass(const char* name, uint64_t inContext, const TDImpPtr& type) : context(inContext), data(type) {
        m_name.Insert(std::string(name), 0);
    }
    const QualifiedName& Name() const override { return m_name; }
    const TDImpPtr& InstanceTD() const override { return GetNullTDR(); }
    bool IsValid() const override { return true; }
    bool IsPlaceholder() const override { return false; }
    bool IsAncestorOf(const IUDClass&) const override { return false; }
    uint32_t WireColor() const override { return 0; }
    UDClassInst* DefaultInst() override { return nullptr; }
    void CountDefaultInst() override {}
    const uint64_t context;
    const TDImpPtr data;

private:
    QualifiedName m_name;
};
struct TestClasses final : UDClassInterface {
    // An unusual result, so that a test can tell this call from a comparison made elsewhere.
    int32_t CompareInsts(const UDClassInst&, const UDClassInst&) override { return 77; }
    bool IsDefaultInst(const TDImpPtr&, const UDClassInst*) override { return false; }
    MgErr AppendInstText(const TDImpPtr&, const UDClassInst*, LStrHandle*) override { return kErrNotSupported; }
    // The cast holds because the tests put nothing but TestClass objects into their instances.
    uint64_t ClassContext(const IUDClass& udClass) override { return static_cast<const TestClass&>(udClass).context; }
    TDImpPtr ClassDataTD(const IUDClass& udClass) override { return static_cast<const TestClass&>(udClass).data; }
    TDImpPtr InstDataCluster(const TDImpPtr&) override { return {}; }
};

TEST(DataComponent, ComparesInstancesAcrossContexts) {
    WiringScope wiring;
    TestClasses classes;
    wiring->mi_UDClass = &classes;
    const TDImpPtr layout = (MakeClusterTD() << GetInt32TDR()).Canonical(),
                   other = (MakeClusterTD() << GetInt16TDR()).Canonical();
    const TDCountedRef<TestClass> a(new TestClass("A", 1, layout)), sameContext(new TestClass("B", 1, layout)),
        copy(new TestClass("A", 2, layout)), renamed(new TestClass("Z", 2, layout)),
        changed(new TestClass("A", 2, other));
    int32_t five = 5, six = 6;
    const auto compare = [&](TestClass& firstClass, int32_t& first, TestClass& secondClass, int32_t& second,
                             int32_t content) {
        UDClassInst x{&first, &firstClass}, y{&second, &secondClass};
        const UDClassInst *px = &x, *py = &y;
        return CompareClassInstValues({}, 0, &px, &py, content, 0, 0);
    };
    // Both classes have context 1, so the interface decides and its 77 comes back unchanged.
    EXPECT_EQ(77, compare(*a, five, *sameContext, five, 1));
    // Contexts 1 and 2 differ, but name and layout agree, so the contents are compared: 5 against
    // 5 is equal, and 5 against 6 below is negative.
    EXPECT_EQ(0, compare(*a, five, *copy, five, 1));
    EXPECT_GT(0, compare(*a, five, *copy, six, 1));
    EXPECT_GT(0, compare(*a, five, *renamed, five, 1));
    EXPECT_NE(0, compare(*a, five, *changed, five, 1));
    // With content 0 the equal fives no longer count, and the order follows the addresses of the
    // two class objects.
    EXPECT_EQ(a.Get() < copy.Get() ? -1 : 1, compare(*a, five, *copy, five, 0));
}

}  // namespace
