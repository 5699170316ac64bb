/*
 * Tests which VIs a program depends on and which of them can be taken into their callers. The
 * fixture gives each VI a link object, and links from one to another form the graph that
 * GetVIDependencies and GetInlineCallees walk. Identities are enough for a link, so it can also
 * name a VI that doesn't exist.
 */
#include "vi/VIDependencies.h"

#include "ConfigFixture.h"
#include "context/Contexts.h"
#include "linker/VILinkObj.h"
#include "linker/VILinkRefs.h"
#include "vi/VI.h"

namespace {

class VIDependenciesTest : public ConfigTest {
protected:
    // The fixture owns the VI through a unique_ptr, so the pointer returned stays good when the
    // vector grows.
    VirtualInstrument* New(const char* name, uint16_t kind = kStandardVI) {
        vis.emplace_back(NewTestVI(name, context, kind));
        VirtualInstrument& vi = *vis.back();
        MgErr err = -1;
        CreateVILinkObj(&err, vi, kind == kControlVI ? kControlLink : kVILink, vi.Identity(), nullptr);
        EXPECT_EQ(0, err);
        return &vi;
    }
    template <uint32_t type = FourCC("VIVI")>
    static VIToVILinkRef* Link(VirtualInstrument* from, const LinkIdentity& to) {
        auto* const ref = new VIToVILinkRef(to, *from->linkObj, type, TDImpPtr());
        ref->Load(nullptr);
        return ref;
    }
    // Declared before the VIs, so that they are destroyed while the context is still there.
    TestContext context;
    std::vector<std::unique_ptr<VirtualInstrument>> vis;
};

TEST_F(VIDependenciesTest, ProgramsAskWhatAVIIsMadeOf) {
    VirtualInstrument *a = New("a.vi"), *b = New("b.vi"), *c = New("c.vi"), *named = New("named.vi");
    VirtualInstrument* const control = New("t.ctl", kControlVI);
    Link(a, b->Identity());
    Link(b, c->Identity());
    // Closes the ring a, b, c. The walk has to end all the same, and must not report a as its own
    // dependency unless the root is asked for.
    Link(c, a->Identity());
    Link<FourCC("VICC")>(b, control->Identity());
    // The name is a Pascal string whose first byte, 7, is the length of gone.vi. No VI has this
    // identity, so it counts as missing.
    Link(b, a->Identity().WithQualifiedName(QualifiedName(ConstPStr("\7gone.vi"))));
    (new VIToStaticVILinkRef(named->Identity(), *b->linkObj, TDImpPtr(), 0))->Load(nullptr);
    const struct {
        DependencyOptions options;
        const char* found;
    } cases[] = {
        {{}, "b.vi c.vi "},
        {{.deep = false}, "b.vi "},
        {{.root = true, .missing = true}, "a.vi b.vi c.vi gone.vi "},
        {{.controls = true, .standard = true}, "b.vi c.vi named.vi t.ctl "},
    };
    for (const auto& one : cases) {
        std::set<LinkIdentity> identities;
        EXPECT_EQ(0, GetVIDependencies(*a->linkObj, one.options, &identities, nullptr));
        // The names follow the order of the set, not the order in which the links were made.
        std::string names;
        for (const LinkIdentity& identity : identities) names += identity.GetDisplayString() + " ";
        EXPECT_EQ(one.found, names);
    }
    // With neither place for results given, the call fails.
    EXPECT_EQ(kErrGeneric, GetVIDependencies(*a->linkObj, {}, nullptr, nullptr));
}

TEST_F(VIDependenciesTest, CodeIsTakenInFromReentrantVIsThatNobodyDebugs) {
    VirtualInstrument *a = New("a.vi"), *b = New("b.vi"), *c = New("c.vi"), *d = New("d.vi");
    Link(a, b->Identity())->SetInlined();
    Link(b, c->Identity())->SetInlined();
    Link(c, d->Identity());
    // The search goes on through inlined callees, so c is found by way of b. It stops at d, whose
    // link isn't marked.
    EXPECT_EQ((std::vector{b, c}), GetInlineCallees(*a));
    std::vector<InlineObstacle> reasons;
    b->SetInstrState(viDebugCapable);
    EXPECT_FALSE(CanInline(*b, &reasons));
    // All obstacles are collected, not just the first.
    EXPECT_EQ((std::vector{kInlineDebugged, kInlineNotReentrant}), reasons);
    c->flags |= viHasClones;
    EXPECT_TRUE(CanInline(*c));
    EXPECT_EQ(c, GetMalleableVI(*c));
}

}  // namespace
