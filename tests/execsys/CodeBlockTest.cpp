#include "execsys/CodeBlock.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "ConfigFixture.h"
#include "execsys/Above.h"
#include "execsys/CodeBlocks.h"
#include "execsys/CodeRegistry.h"
#include "execsys/GencodeCallbacksRegistry.h"

using namespace std::string_literals;

namespace {

std::unique_ptr<CodeBlock> Make(const std::string& block, MgErr expected = 0) {
    MgErr err = -1;
    auto code = CodeBlock::Create({reinterpret_cast<const uint8_t*>(block.data()), block.size()}, &err);
    EXPECT_EQ(expected, err);
    return code;
}

MgErr Patch(std::string& patches, CodeBlock& code, bool on = true) {
    return PatchCode({reinterpret_cast<uint8_t*>(patches.data()), patches.size()}, code, on);
}

class CodeBlockTest : public ConfigTest {
protected:
    CodeBlockTest() { EXPECT_EQ(0, InitGencodeCallbacks()); }
};

constexpr uint32_t kSwapBlock = 17 << 16 | 5;

TEST_F(CodeBlockTest, CodeCallsTheEngineAndSharedCode) {
    // mov eax, 42; ret
    std::unique_ptr<CodeBlock> shared = Make(Block("\xB8\x2A\0\0\0\xC3\x90\x90"s, {"answer"}));
    ASSERT_TRUE(GetCodeRegistry().AddRoutine(shared));
    EXPECT_EQ(nullptr, shared);
    // mov rax, (the routine); jmp rax
    const std::string jump = "\x48\xB8"s + std::string(8, '\0') + "\xFF\xE0";
    const std::unique_ptr<CodeBlock> code = Make(Block(jump + jump, {"own", "answer"}));
    const std::string untouched(reinterpret_cast<const char*>(code->Start()), code->Size());
    std::string patches = Patches({Entry(0x3F0001, {{1, 2, 0}}), Entry(kSwapBlock, {{1, 14, 0}})}, Entry(0, {}));
    EXPECT_EQ(0, Patch(patches, *code));
    EXPECT_EQ(0, Patch(patches, *code)) << "nothing to do";
    EXPECT_EQ(42, reinterpret_cast<int32_t (*)()>(code->Start() + 64)());
    char a[] = "ab", b[] = "cd";
    reinterpret_cast<void (*)(void*, void*, uint64_t)>(code->Start() + 76)(a, b, 2);
    EXPECT_STREQ("cd", a);
    EXPECT_EQ(0, Patch(patches, *code, false));
    EXPECT_EQ(untouched, std::string(reinterpret_cast<const char*>(code->Start()), code->Size()));

    EXPECT_EQ(2u, GetCodeRegistry().AddUsage("answer"));
    GetCodeRegistry().ReleaseCodeBlockUsages(*code);
    EXPECT_EQ(0u, GetCodeRegistry().RemoveUsage("answer"));
    EXPECT_EQ(nullptr, GetCodeRegistry().GetCode("answer"));
}

TEST_F(CodeBlockTest, EveryKindOfHole) {
    const std::unique_ptr<CodeBlock> code = Make(Block("\7\0\0\0"s + std::string(36, '\0'), {}));
    const uint64_t base = reinterpret_cast<uintptr_t>(code->Start());
    const auto at = [&code](size_t offset, size_t size) {
        uint64_t value = 0;
        std::memcpy(&value, code->Start() + 64 + offset, size);
        return value;
    };
    std::string start = Entry(0x30008D, {{1, 24, 0}});
    start.replace(4, 4, 4, '\0');  // one hole for the start of the code
    std::string patches =
        Patches({Entry(0x30008D, {{2, 0, 0}, {10, 4, 0}}, 0x101), start}, Entry(16, {{24, 8, 3}, {1, 16, -1}}));
    EXPECT_EQ(0, Patch(patches, *code));
    EXPECT_EQ(7 + 0x100 - 64u, at(0, 4));
    EXPECT_EQ(static_cast<uint32_t>(base + 0x100), at(4, 4));
    EXPECT_EQ(static_cast<uint64_t>(16 + 3 - 72), at(8, 8));
    EXPECT_EQ(base + 15, at(16, 8));
    EXPECT_EQ(base, at(24, 8));
    EXPECT_EQ(0, Patch(patches, *code, false));
    EXPECT_EQ(7u, at(0, 8));
    EXPECT_EQ(0u, at(16, 8));
}

TEST_F(CodeBlockTest, RefusesWhatIsDamaged) {
    const std::string good = Block("code", {"name"});
    for (size_t size = 0; size < good.size(); size++) Make(good.substr(0, size), 22);
    std::string other = good;
    other.replace(4, 4, "wx64");
    Make(other, 22);
    Make(good);

    const std::unique_ptr<CodeBlock> code = Make(Block(std::string(16, '\1') + std::string(16, '\0'), {"own"}));
    const std::string before(reinterpret_cast<const char*>(code->Start()), code->Size());
    const std::string first = Entry(0x30008D, {{1, 0, 1}});
    for (const std::string& bad :
         {Entry(0x30008D, {{3, 0, 1}}), Entry(0x30008D, {{1, 1000, 1}}), Entry(0x3F0001, {{1, 0, 1}}),
          Entry(0x7FFF0000, {{1, 0, 1}}), Entry(0x30008D, {}, 9), Entry(0x30008C, {{1, 0, 1}})}) {
        std::string patches = Patches({first, bad}, Entry(0, {}));
        EXPECT_EQ(kErrBadArg, Patch(patches, *code));
        EXPECT_EQ(before, std::string(reinterpret_cast<const char*>(code->Start()), code->Size()))
            << "no hole is filled";
    }
    const std::string patches = Patches({first}, Entry(0, {}));
    for (size_t size = 0; size < patches.size(); size++) {
        std::string part = patches.substr(0, size);
        EXPECT_EQ(kErrBadArg, Patch(part, *code)) << size;
    }
}

}  // namespace
