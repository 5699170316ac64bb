#include "linker/VISignatures.h"

#include <cstring>

#include "ConfigFixture.h"
#include "context/Contexts.h"
#include "linker/VILinkObj.h"
#include "mgcore/MD5.h"
#include "vi/VIKinds.h"
#include "vi/VISet.h"
#include "vi/VISettings.h"

namespace {

class VISignaturesTest : public ConfigTest {
protected:
    // Its signatures consist of one letter each: the given one, and the same in lower case.
    VirtualInstrument& New(const char* name, char letter, Path path = nullptr) {
        QualifiedName qualified;
        EXPECT_EQ(0, qualified.SetFromString(name));
        auto* const vi = new StandardVI(LinkIdentity::Intern(qualified, context, path), kStandardVI);
        EXPECT_EQ(0, TestSetInsert(*vi));
        MgErr err = -1;
        CreateVILinkObj(&err, *vi, kVILink, vi->Identity(), nullptr);
        EXPECT_EQ(0, err);
        for (int32_t selector : {0, 1}) {
            QXGuidType signature;
            std::memset(&signature, selector ? letter + 'a' - 'A' : letter, sizeof signature);
            UnsafeSetVISignature(*vi, signature, selector);
        }
        vis.push_back(vi);
        return *vi;
    }
    static void Call(VirtualInstrument& caller, VirtualInstrument& callee) {
        EXPECT_EQ(0, caller.Settings().callees.Add(&callee));
    }
    // The letters are those of the expected signatures, in their order.
    static void Expect(const char* letters, VirtualInstrument& top, VISignatureKind kind = VISignatureKind::kFirst) {
        std::string all;
        for (const char* at = letters; *at; at++) all.append(16, *at);
        const MD5Bytes expected = MD5Of(all.data(), all.size());
        AutoDSHandle<LStrHandle> digest;
        ASSERT_EQ(0, CalcVIHierarchySignatureOfVI(&top, digest.Var(), kind));
        ASSERT_EQ(16, (*digest.Get())->cnt);
        EXPECT_EQ(0, std::memcmp((*digest.Get())->str, expected.data(), 16)) << letters;
    }
    void TearDown() override {
        for (VirtualInstrument* const vi : vis) RemoveLinkObjsOf(*vi);
    }
    TestContext context;
    std::vector<VirtualInstrument*> vis;
};

TEST_F(VISignaturesTest, CountsEachSignatureOnceWhateverTheOrder) {
    VirtualInstrument &top = New("top", 'T'), &left = New("left", 'L'), &right = New("right", 'R'),
                      &shared = New("shared", 'A'), &same = New("same", 'A'), &behind = New("behind", 'B');
    Call(top, right);
    Call(top, left);
    Call(left, shared);
    Call(right, shared);
    Call(shared, top);
    Call(left, same);
    Call(same, behind);  // not followed, since there is an A already
    Expect("ALRT", top);
    Expect("alrt", top, VISignatureKind::kSecond);
    Expect("AB", same);
}

TEST_F(VISignaturesTest, LeavesOutWhatOnlyEmulates) {
    const std::vector<std::string> emulation{"Clock.vi", "Memory.vi"}, ofMemory{"Memory.vi"};
    EXPECT_EQ(0, Config().Write(FourCC("NStV"), std::string("FPGAEmulationVIs"), &emulation, true));
    EXPECT_EQ(0, Config().Write(FourCC("NStV"), std::string("FPGAMemoryEmulationVIs"), &ofMemory, true));
    VirtualInstrument &top = New("top", 'T'), &clock = New("Clock.vi", 'C'), &below = New("below", 'B'),
                      &memory = New("Memory.vi", 'M');
    Call(top, clock);
    Call(clock, below);
    Call(top, memory);
    Expect("MT", top);
}

}  // namespace
