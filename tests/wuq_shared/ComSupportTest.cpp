#include "wuq_shared/ComSupport.h"

#include <clocale>
#include <thread>

#include "wuq_shared/CZDStrBase.h"

namespace {

using NarrowStr = CZDStrBase<char, CharTraits<char>>;
using WideStr = CZDStrBase<wchar_t, CharTraits<wchar_t>>;

constexpr InterfaceId kOwn = MakeInterfaceId(1, 2, 3, 4);
constexpr InterfaceId kAsked = MakeInterfaceId(5, 6, 7, 8);
constexpr InterfaceId kRefused = MakeInterfaceId(9, 0, 0, 0);
constexpr InterfaceId kUnknown = MakeInterfaceId(10, 0, 0, 0);

class Counted : public IUnknown {
public:
    HResult QueryInterface(const InterfaceId&, void**) override { return kHResultNotImplemented; }
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }
    uint32_t references = 1;
};

struct Object {
    int data = 0;
    Counted first, second;
    int asked = 0;
};

}  // namespace

TEST(InterfaceMapTest, AnswersByItsEntries) {
    const auto refuseAll = [](void* object, const InterfaceId&, void**, uintptr_t argument) -> HResult {
        static_cast<Object*>(object)->asked += static_cast<int>(argument);
        return kHResultFail;
    };
    Object object;
    const auto offset = [&](const Counted& part) {
        return reinterpret_cast<uintptr_t>(&part) - reinterpret_cast<uintptr_t>(&object);
    };
    const InterfaceMapEntry map[] = {
        {&kOwn, offset(object.first), kMapSimple},
        {nullptr, 1, refuseAll},
        {&kAsked, offset(object.second), kMapSimple},
        {&kRefused, 10, refuseAll},
        {nullptr, 0, kMapEnd},
    };
    const struct {
        const char* what;
        InterfaceId id;
        HResult result;
        void* answer;
        int asked;
    } cases[] = {
        {"IUnknown", kIUnknownId, kHResultOK, &object.first, 0},
        {"IUnknown with another third word", {{0, 0, 0x0000C000, 0x46000000}}, kHResultOK, &object.first, 0},
        {"its own", kOwn, kHResultOK, &object.first, 0},
        {"behind an entry that refuses", kAsked, kHResultOK, &object.second, 1},
        {"refused by its entry", kRefused, kHResultFail, nullptr, 12},
        {"unknown", kUnknown, kHResultNoInterface, nullptr, 13},
    };
    for (const auto& c : cases) {
        void* out = &object;
        EXPECT_EQ(c.result, QueryInterfaceFromMap(&object, map, c.id, &out)) << c.what;
        EXPECT_EQ(c.answer, out) << c.what;
        EXPECT_EQ(c.asked, object.asked) << c.what;
    }
    EXPECT_EQ(4u, object.first.references);
    EXPECT_EQ(2u, object.second.references);
}

TEST(LockedCountThreadTest, CountsExactly) {
    uint32_t count = 0;
    const auto change = [&] {
        for (int i = 0; i < 5000; i++) {
            LockedIncrement(&count);
            LockedIncrement(&count);
            LockedDecrement(&count);
        }
    };
    std::thread other(change);
    change();
    other.join();
    EXPECT_EQ(9999u, LockedDecrement(&count));
}

TEST(CZDStrBaseTest, HoldsTextForOtherModules) {
    auto* text = new NarrowStr;
    void* same = nullptr;
    EXPECT_EQ(kHResultOK, text->QueryInterface(kIZDStrId, &same));
    EXPECT_EQ(text, same);
    EXPECT_EQ(kHResultNoInterface, text->QueryInterface(kIZDWStrId, &same));
    EXPECT_EQ(nullptr, same);
    EXPECT_EQ(kHResultOK, text->SetLength(3));
    text->GetWritableData()[1] = 'b';
    EXPECT_EQ(std::string("\0b\0", 3), std::string(text->GetData(), 3));
    EXPECT_EQ(kHResultOK, text->SetLength(0));
    EXPECT_EQ(0, text->GetLength());
    EXPECT_EQ(kHResultNoMemory, text->SetLength(-1));
    EXPECT_EQ(1u, text->Release());
    EXPECT_EQ(0u, text->Release());
}

TEST(CZDStrBaseTest, KeepsLettersWithoutALocale) {
    ASSERT_STREQ("C", std::setlocale(LC_CTYPE, nullptr));
    auto* wide = new WideStr(L"a\u03B1z");
    auto* narrow = new NarrowStr(*wide);
    EXPECT_EQ("a\u03B1z", std::string(narrow->GetData(), static_cast<size_t>(narrow->GetLength())));
    wide->Release();
    narrow->Release();
}
