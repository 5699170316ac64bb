#include "ConfigFixture.h"
#include "archives/ArchiveEditing.h"
#include "archives/OpenArchives.h"
#include "execsys/Above.h"
#include "execsys/CodeBlocks.h"
#include "execsys/CodeRegistry.h"
#include "execsys/GencodeCallbacksRegistry.h"
#include "mgcore/FileManager.h"
#include "mgcore/PathTexts.h"
#include "mgcore/ResFiles.h"
#include "mgcore/ResourceManager.h"
#include "qxrt/Resources.h"
#include "saveload/CodeLoading.h"
#include "saveload/LoadInstrumentSourceImpl.h"
#include "saveload/VIFileInfo.h"
#include "saveload/VersionCompatibility.h"

using namespace std::string_literals;

namespace {

class VIFileTest : public ConfigTest {
protected:
    VIFileTest() {
        GetResourceManagerService()->Acquire();
        GetArchiveService()->Acquire();
        EXPECT_EQ(0, RCreateFile(&path, 0, FourCC("QRNX"), FourCC("QXIN"), 0600));
        EXPECT_EQ(0, ROpenFile(&path, 0, &file, nullptr, nullptr));
    }
    ~VIFileTest() override {
        if (file) RCloseFile(file);
        GetArchiveService()->Release();
        GetResourceManagerService()->Release();
    }
    void Add(const char (&type)[5], const std::string& bytes, int32_t id = 0) {
        EXPECT_EQ(0, RAdd(HandleOf(bytes), file, FourCC(type), id, nullptr));
    }
    void Close() {
        EXPECT_EQ(0, RCloseFile(file));
        file = 0;
    }

    PathRef path = P(folder / "my.vi");
    uint32_t file = 0;
};

TEST_F(VIFileTest, TellsAboutItself) {
    Add("TITL", "\5Title");
    Add("STRG", "\0\0\0\4text"s);
    Add("HLPU", "\1");
    Add("HIST", "\0\0\0\2\0\0\0\0\0\0\0\7"s);
    Add("LIBN", "\0\0\0\1\3lib"s);
    Add("FPRT", "\0\1\0\2\1\0\0\4"s);
    Add("QXSR", "\x22\x30\x80\0"s + std::string(48, '\0') + std::string(16, 'a') + std::string(12, '\0') +
                    std::string(16, 'b'));
    Close();
    PathRef archive = P(folder / "a.vpk"), inside = P(folder / "a.vpk/my.vi");
    EXPECT_EQ(0, SaveFileIntoArchive(&inside, &path, 0, nullptr));
    for (PathRef* const one : {&path, &inside}) {
        ShortText title;
        LongText description, tag("old"), version, name;
        PathRef help = path;
        Path helpPath = &help;
        bool flag = false;
        EXPECT_EQ(0, ReadVIDocumentation(one, {title, description.Var(), &helpPath, tag.Var(), nullptr, &flag}));
        EXPECT_EQ("Title", title.Str());
        EXPECT_EQ("text", description.Str());
        EXPECT_FALSE(help.IsAPath());
        EXPECT_TRUE(!tag.Get() || !(*tag.Get())->cnt);
        EXPECT_TRUE(flag);
        Rect panel;
        EXPECT_EQ(0, ReadSavedPanelValue(one, &panel));
        EXPECT_EQ(std::vector<int>({1, 2, 256, 4}),
                  std::vector<int>({panel.top, panel.left, panel.bottom, panel.right}));
        uint32_t number = 0;
        EXPECT_EQ(0, ReadVIRevision(one, &number));
        EXPECT_EQ(7u, number);
        EXPECT_EQ(0, ReadSavedVersionAndText(one, &number, version.Var()));
        EXPECT_EQ("22.3", version.Str());
        EXPECT_EQ(0, ReadVIQualifiedNameText(one, name.Var()));
        EXPECT_EQ("lib:my.vi", name.Str());
        uint8_t first[16], second[16];
        EXPECT_EQ(0, ReadVISignatures(one, &first, &second));
        EXPECT_EQ('a', first[15]);
        EXPECT_EQ('b', second[0]);
    }
}

TEST_F(VIFileTest, DamagedOnesAreRefused) {
    Add("TITL", "\5Titl");
    Add("STRG", "\0\0\0\5text"s);
    Add("HIST", "\0\0\0\3"s);
    Add("QXSR", "\x22\x30\x80"s);
    Close();
    ShortText title;
    LongText text;
    uint32_t number;
    uint8_t signature[16];
    EXPECT_EQ(42, ReadVIDocumentation(&path, {.title = title}));
    EXPECT_EQ(42, ReadVIDocumentation(&path, {.description = text.Var()}));
    EXPECT_EQ(42, ReadVIRevision(&path, &number));
    EXPECT_EQ(42, ReadSavedVersionAndText(&path, &number, nullptr));
    EXPECT_EQ(42, ReadVISignatures(&path, &signature, &signature));
    CreateArchive(&path, true);
    EXPECT_EQ(15, ReadSavedVersionAndText(&path, &number, nullptr)) << "it is no VI";
    PathRef none = P(folder / "none");
    EXPECT_NE(0, ReadVIRevision(&none, &number));
}

struct OpenFileSource final : LoadInstrumentSourceImpl {
    explicit OpenFileSource(uint32_t file) { EXPECT_EQ(0, m_res.Attach(file)); }
    ~OpenFileSource() override { m_res.Detach(); }
    MgErr QueryPreloadedData(uint32_t type, uint32_t part, void** data, bool* found) override {
        *found = ready && type == kPreloadedCode && !part;
        *data = *found ? ready.release() : nullptr;
        return kErrNone;
    }
    std::unique_ptr<CodeBlock> ready;
};

TEST_F(VIFileTest, BringsItsCode) {
    OpenFileSource source(file);
    const std::string code(16, '\x90');
    std::string own = Block(code, {"own", "first", "second"});
    own[13] = 1;  // for desktop targets
    Add("VCDD", own, 0);
    Add("VCDD", Block(code, {"first"}), 1);
    std::unique_ptr<CodeBlock> block;
    EXPECT_EQ(CodeState::kNone, LoadCodeBlock(nullptr, source, 0, &block)) << "the second is missing";
    EXPECT_EQ(nullptr, GetCodeRegistry().GetCode("first"));

    Add("VCDD", Block(code, {"second"}), 2);
    EXPECT_EQ(CodeState::kLoaded, LoadCodeBlock(nullptr, source, 0, &block));
    EXPECT_NE(nullptr, GetCodeRegistry().GetCode("second"));
    GetCodeRegistry().ReleaseCodeBlockUsages(*block);
    EXPECT_EQ(nullptr, GetCodeRegistry().GetCode("second"));

    EXPECT_EQ(CodeState::kOtherTarget, LoadCodeBlock(nullptr, source, 2, &block));
    EXPECT_EQ(CodeState::kNone, LoadCodeBlock(nullptr, source, 7, &block));
    Add("VICD", "\0\0\1\0damaged", 8);
    EXPECT_EQ(CodeState::kDamaged, LoadCodeBlock(nullptr, source, 8, &block));
    Add("VCDD", "short", 9);
    EXPECT_EQ(CodeState::kOtherProcessor, LoadCodeBlock(nullptr, source, 9, &block));

    MgErr err;
    own = Block(code, {"ready"});
    source.ready = CodeBlock::Create({reinterpret_cast<const uint8_t*>(own.data()), own.size()}, &err);
    EXPECT_EQ(CodeState::kOtherTarget, LoadCodeBlock(nullptr, source, 0, &block)) << "what is refused is freed";
    EXPECT_FALSE(block);
}

// One of them calls the engine, and the other one the first.
TEST_F(VIFileTest, SharedRoutinesReachWhatTheyCall) {
    constexpr uint32_t kSwapBlock = 17 << 16 | 5;
    EXPECT_EQ(0, InitGencodeCallbacks());
    OpenFileSource source(file);
    const std::string jump = "\x48\xB8"s + std::string(8, '\0') + "\xFF\xE0";  // mov rax, (the routine); jmp rax
    const auto jumpsTo = [](uint32_t symbol) { return Patches({Entry(symbol, {{1, 2, 0}})}, Entry(0, {})); };
    std::string own = Block(jump, {"own", "outer", "swap"});
    own[13] = 1;  // for desktop targets
    Add("VCDD", own, 0);
    Add("VCDD", WithPatches(Block(jump, {"swap"}), jumpsTo(kSwapBlock)), 2);
    Add("VCDD", WithPatches(Block(jump, {"outer", "swap"}), jumpsTo(0x3F0001)), 1);
    std::unique_ptr<CodeBlock> block;
    ASSERT_EQ(CodeState::kLoaded, LoadCodeBlock(nullptr, source, 0, &block));
    char a[] = "ab", b[] = "cd";
    GetCodeRegistry().RemoveUsage("swap");  // by the program; the other routine needs it still
    const CodeBlock* const outer = GetCodeRegistry().GetCode("outer");
    ASSERT_TRUE(outer && GetCodeRegistry().GetCode("swap"));
    reinterpret_cast<void (*)(void*, void*, uint64_t)>(const_cast<void*>(outer->Entry()))(a, b, 2);
    EXPECT_STREQ("cd", a);
    EXPECT_EQ(0u, GetCodeRegistry().RemoveUsage("outer"));
    EXPECT_FALSE(GetCodeRegistry().GetCode("outer") || GetCodeRegistry().GetCode("swap"));
}

TEST_F(VIFileTest, WhichVersionsLoad) {
    const struct {
        uint32_t saved, running;
        bool plain, forced;
    } cases[] = {
        {0x22308000, 0x22308000, true, true},   {0x17008000, 0x22308000, false, true},
        {0x16008000, 0x22308000, false, false}, {0x22008000, 0x21008000, false, false},
        {0x15008000, 0x22308000, false, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.plain, IsVersionLoadable(c.saved, c.running));
        EXPECT_EQ(c.forced, IsVersionLoadable(c.saved, c.running, true)) << std::hex << c.saved;
    }
    EXPECT_EQ(kLoadOlderVersion, SavedVersionLoadCode(0x17008000));
    EXPECT_EQ(kLoadNewerVersion, SavedVersionLoadCode(0x23008000));
    EnableBackwardCompatibleLoad(1);
    EXPECT_EQ(kLoadOk, SavedVersionLoadCode(0x17008000));
    EXPECT_EQ(1, IsBackwardCompatibleLoadEnabled());
    EnableBackwardCompatibleLoad(0x100);
    EXPECT_EQ(0, IsBackwardCompatibleLoadEnabled());
}

}  // namespace
