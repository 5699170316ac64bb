/*
 * Checks how VIs are made, cloned, copied and taken down, and how their settings behave on the
 * way. CreateVI chooses the class by the kind, through the factory registered for it. A clone
 * shares the settings record of its master, while InitCopyOf and CopyProbeVI give the new VI a
 * record of its own; in both cases some flags pass over and others are left behind. DebugCapture
 * has to exist before the call whose report a test wants to see.
 */
#include "vi/VI.h"

#include <gtest/gtest.h>

#include <memory>

#include "DebugCapture.h"
#include "Texts.h"
#include "mgcore/PathRef.h"
#include "tdcore/QualifiedName.h"
#include "tdcore/SharedTDs.h"
#include "typedesc/InstrTypes.h"
#include "vi/AutoFlag.h"
#include "vi/VIFactory.h"
#include "vi/VIKinds.h"
#include "vi/VISettings.h"

namespace {

LinkIdentity Named(const char* text) {
    QualifiedName name;
    EXPECT_EQ(0, name.SetFromString(text));
    // 7 is just a number for a context; none is made for it here.
    return LinkIdentity::Intern(name, 7, nullptr);
}

std::unique_ptr<VirtualInstrument> Make(int16_t kind = kStandardVI, const char* name = "Lib.qxlib:Main.vi") {
    MgErr err = kErrNone;
    std::unique_ptr<VirtualInstrument> vi(CreateVI(kind, Named(name), &err));
    EXPECT_EQ(0, err);
    return vi;
}

TEST(VITest, EveryKindHasItsClass) {
    // Kinds 7 and 11 have no row, since they have no class. The letters are joined in the order of
    // the checks below, so a statechart, which is also a standard VI, gives SH.
    const struct {
        int16_t kind;
        uint32_t classCode;
        const char* is;  // Standard, Control, Method, Facade, stateChart
    } cases[] = {{0, 27, ""}, {1, 27, ""}, {2, 27, "S"},   {3, 27, ""},    {4, 27, ""},    {5, 27, ""},    {6, 27, "C"},
                 {8, 27, ""}, {9, 27, ""}, {10, 253, "S"}, {12, 27, "SF"}, {13, 27, "SM"}, {14, 322, "SH"}};
    for (const auto& c : cases) {
        const auto vi = Make(c.kind);
        ASSERT_TRUE(vi) << c.kind;
        EXPECT_EQ(c.kind, vi->GetKind());
        EXPECT_EQ(c.classCode, vi->GetClassCode()) << c.kind;
        EXPECT_EQ(c.kind == kFacadeVI, vi->IsReentrant());
        std::string is;
        if (vi->IsStandardVI()) is += 'S';
        if (vi->IsControlVI()) is += 'C';
        if (vi->IsFacadeVI()) is += 'F';
        if (vi->IsMethodVI()) is += 'M';
        if (vi->IsStatechartVI()) is += 'H';
        EXPECT_EQ(c.is, is) << c.kind;
        EXPECT_EQ(vi->IsStandardVI(), IsStandardLikeVI(vi->GetKind())) << c.kind;
    }
}

TEST(VITest, KindsWithoutAClassAreRefused) {
    DebugCapture messages;
    // 5 shows whether err is touched: kind 7 leaves it alone and 11 sets 1553, both without a
    // message. -1 is reported as 65535, which is its value in 16 bits without a sign.
    MgErr err = 5;
    EXPECT_EQ(nullptr, CreateVI(7, {}, &err));
    EXPECT_EQ(5, err);
    EXPECT_EQ(nullptr, CreateVI(11, {}, nullptr));
    EXPECT_EQ(nullptr, CreateVI(11, {}, &err));
    EXPECT_EQ(1553, err);
    EXPECT_TRUE(messages.Messages().empty());
    EXPECT_EQ(nullptr, CreateVI(-1, {}, &err));
    EXPECT_TRUE(
        messages.Has(kDWarn, "Attempting to GetFactory of 65535 with VIFactory, however it is not a valid VIType"));
}

TEST(VITest, TheLastFactoryOfAKindCounts) {
    struct Failing final : VIFactoryInterface {
        Failing() : VIFactoryInterface(15) {}
        VirtualInstrument* Create(const LinkIdentity&, MgErr* err) const override {
            *err = 2;
            return nullptr;
        }
    };
    DebugCapture messages;
    {
        // Making a factory registers it for kind 15, and the second takes the place of the first
        // with a warning. Both end with the block, and the kind then has none.
        const Failing first, second;
        EXPECT_TRUE(messages.Has(kDWarn, "Overwritting previously registered VIFactory interface15"));
        EXPECT_EQ(&second, GetFactory(15));
    }
    EXPECT_EQ(nullptr, GetFactory(15));
}

TEST(VITest, ClonesShareTheSettingsOfTheirMaster) {
    auto master = Make();
    master->flags = viCallsRunInClones | viSuspendOnCall;
    master->flags3 = vi3InTransaction;  // the user holds the mouse on its panel
    master->SetInstrState(0x480200);
    master->savedFlagsWord = 0x10002;
    master->Settings().savedVersion = 9;
    EXPECT_EQ(0, master->SetTitle(ShortText("Main")));
    EXPECT_FALSE(master->HasClones());
    // A clone takes over a part of each word: viSuspendOnCall stays and viCallsRunInClones goes,
    // 0x10002 becomes 2, and of 0x480200 only 0x200 is left, to which 0x800000 is added.
    std::unique_ptr<VirtualInstrument> first(master->Clone(1)), second(master->Clone(2)), third(master->Clone(3));
    EXPECT_TRUE(master->HasClones());
    EXPECT_FALSE(second->HasClones());
    EXPECT_EQ(master.get(), second->GetMasterVI());
    EXPECT_EQ(master.get(), master->GetMasterVI());
    EXPECT_EQ(2u, second->GetCloneNumber());
    EXPECT_EQ(viSuspendOnCall, second->flags);
    EXPECT_EQ(vi3Clone, second->flags3);
    EXPECT_EQ(2u, second->savedFlagsWord) << "its menus aren't blocked";
    EXPECT_TRUE(second->IsClone());
    EXPECT_EQ(0x800200u, second->GetInstrState());
    EXPECT_EQ("Main", StrOf(second->GetTitle()));
    EXPECT_EQ(&master->Settings(), &second->Settings());

    // Clones go from the middle and from both ends of the row, with a new one in between. As long
    // as one is left, HasClones has to say so.
    second.reset();
    third.reset();
    EXPECT_TRUE(master->HasClones());
    EXPECT_EQ(9u, master->Settings().savedVersion);
    third.reset(master->Clone(4));
    first.reset();
    EXPECT_TRUE(master->HasClones());
    // The shared settings must live as long as the last VI that uses them, and the clone that
    // remains becomes its own master.
    master.reset();  // before its clone
    EXPECT_EQ(9u, third->Settings().savedVersion);
    EXPECT_EQ(third.get(), third->GetMasterVI());
}

TEST(VITest, SomeKindsHaveMoreToThem) {
    const auto master = Make(kMethodVI);
    auto& method = static_cast<MethodVI&>(*master);
    method.signature = std::make_unique<MethodSignature>();
    method.signature->lone = 3;
    {
        const std::unique_ptr<VirtualInstrument> clone(master->Clone(1));
        // The change comes after the cloning, so the 3 in the clone shows that it has a signature
        // of its own.
        method.signature->lone = 4;
        EXPECT_EQ(3, static_cast<MethodVI&>(*clone).signature->lone);
        EXPECT_FALSE(IsSignatureValid(method));
    }
    const auto probe = Make(kProbeVI);
    auto& original = static_cast<ProbeVI&>(*probe);
    original.Settings().savedVersion = 9;
    // With null a new VI is made, with an earlier copy that one is replaced, and the original
    // itself is refused with 1. The caller has to delete the result.
    ProbeVI* copy = nullptr;
    ASSERT_EQ(0, CopyProbeVI(original, original.Identity(), &copy));
    EXPECT_EQ(9u, copy->Settings().savedVersion);
    EXPECT_NE(&original.Settings(), &copy->Settings());
    ASSERT_EQ(0, CopyProbeVI(original, original.Identity(), &copy)) << "in the place of the first";
    ProbeVI* itself = &original;
    EXPECT_EQ(1, CopyProbeVI(original, original.Identity(), &itself));
    delete copy;
}

TEST(VITest, CopiesHaveSettingsOfTheirOwn) {
    const auto source = Make(), copy = Make(kStandardVI, "Copy.vi");
    VISettingsRecord& settings = source->Settings();
    source->flags = viCallsRunInClones;
    source->flags3 = vi3DisposingVI;
    // Of 0xF the bits 0x6 are not copied, which leaves 0x9. The disposing flag stays behind too,
    // as it tells what is happening to the source.
    source->flags5 = MakeVIFlags5(0xF);
    settings.savedVersion = 9;
    SetInterfaceTypes(*source, GetInt32TDR());
    EXPECT_EQ(0, settings.types.Append(GetStringTDR()));
    EXPECT_EQ(0, settings.types.Append(TDImpPtr()));
    EXPECT_EQ(0, SetGraphTypeMapIndex(*source, 1, 2));
    // Who calls the source doesn't call the copy, so this list must not pass over.
    EXPECT_EQ(0, settings.callers.Add(copy.get()));
    EXPECT_EQ(0, copy->InitCopyOf(*source));
    const VISettingsRecord& copied = copy->Settings();
    EXPECT_EQ(viCallsRunInClones, copy->flags);
    EXPECT_EQ(VIFlags3(), copy->flags3);
    EXPECT_EQ(MakeVIFlags5(0x9), copy->flags5);
    EXPECT_EQ(9u, copied.savedVersion);
    EXPECT_EQ(GetInt32TDR().Get(), copied.conPaneType.Get());
    EXPECT_EQ(GetInt32TDR().Get(), copied.interfaceType.Get());
    // A null type takes up a place as well, so both entries count.
    EXPECT_EQ(2, copied.types.Count());
    EXPECT_EQ(2, GetGraphTypeMapIndex(*copy, 1));
    EXPECT_EQ(-1, copied.callers.Find(copy.get()));
    EXPECT_EQ("Copy.vi", GetVIDisplayName(copy.get()));
    EXPECT_EQ(copy.get(), copy->GetMasterVI());
}

TEST(VITest, CountsDoNotFallBelowZero) {
    const auto vi = Make();
    EXPECT_EQ(1u, vi->IncrementPanelUse());
    EXPECT_EQ(2u, vi->IncrementPanelUse());
    EXPECT_EQ(1u, vi->DecrementPanelUse());
    EXPECT_EQ(1u, vi->GetPanelUse());
    EXPECT_EQ(1u, vi->IncrementDIderedaCalls());
    EXPECT_EQ(0u, vi->DecrementDIderedaCalls());
    DebugCapture messages;
    // The count has no sign, so a step below 0 would give a huge number. It stays at 0 with one
    // report, and the next step up gives 1.
    EXPECT_EQ(0u, vi->DecrementDIderedaCalls());
    ASSERT_EQ(1u, messages.Messages().size());
    EXPECT_EQ(0u, messages.Messages()[0].text.find("DIdereda VI Call Counter cannot go negative[VI \"Lib"));
    EXPECT_EQ(1u, vi->IncrementDIderedaCalls());
}

TEST(VITest, OtherKindsHaveNoClones) {
    const auto vi = Make(kControlVI, "A.ctl");
    DebugCapture messages;
    EXPECT_EQ(nullptr, vi->Clone(1));
    ASSERT_EQ(1u, messages.Messages().size());
    EXPECT_EQ(0u, messages.Messages()[0].text.find("Tried to clone an unsupported VI type:[VI \"A.ctl\" (0x0000"));
}

TEST(VITest, ItsNameAndTitle) {
    const auto vi = Make();
    EXPECT_EQ("Lib.qxlib:Main.vi", GetVIDisplayName(vi.get()));
    EXPECT_EQ("", GetVIDisplayName(nullptr));
    {
        DebugCapture messages;
        {
            // The stream hands over its text when it ends, so the inner block has to close before
            // the check.
            DebugStream message("", 0, 0);
            DbgOutVI(message, nullptr);
        }
        EXPECT_TRUE(messages.Has(0, "[VI \"\" (NULL)]"));
    }
    EXPECT_EQ(nullptr, vi->GetTitle());
    // 255 is the longest text that a single length byte allows. The shorter title after it must
    // also make the handle smaller: 1 + 3 = 4 bytes for "One".
    EXPECT_EQ(0, vi->SetTitle(ShortText(std::string(255, 'x'))));
    EXPECT_EQ(0, vi->SetTitle(ShortText("One")));
    EXPECT_EQ("One", StrOf(vi->GetTitle()));
    const AutoDSHandle<> title(vi->TakeTitle());
    EXPECT_EQ(4, DSGetHandleSize(title.Get()));
    EXPECT_EQ(nullptr, vi->GetTitle());
    EXPECT_EQ(0, vi->SetTitle(nullptr));
}

TEST(VITest, GuardsChangeTheWordOfTheirType) {
    const auto vi = Make();
    {
        // The type of a guard picks the word that it changes, so flags4 stays empty. When the
        // block ends, the flag is taken back.
        AutoVIFlag3 disposing(vi.get(), vi3DisposingVI);
        AutoVIFlag7 other(vi.get(), MakeVIFlags7(1));
        EXPECT_EQ(vi3DisposingVI, vi->flags3);
        EXPECT_EQ(MakeVIFlags7(1), vi->flags7);
        EXPECT_EQ(VIFlags4(), vi->flags4);
    }
    EXPECT_EQ(VIFlags3(), vi->flags3);
}

TEST(VISettingsTest, SignaturesHaveSelectors) {
    const auto vi = Make();
    const auto guid = [](uint32_t number) { return QXGuidType{number, 0, 0, {}}; };
    DebugCapture messages;
    // Selectors 0 to 3 each have a signature, and 4 brings the one report. The four values must be
    // unharmed by it.
    for (int32_t selector = 0; selector < 5; selector++) UnsafeSetVISignature(*vi, guid(10 + selector), selector);
    EXPECT_TRUE(messages.Has(kDWarnInternal, "UnsafeSetVISignature can set only one signature at time"));
    for (uint32_t selector = 0; selector < 4; selector++)
        EXPECT_EQ(10 + selector, GetVISignature(*vi, static_cast<int32_t>(selector)).data1);
    EXPECT_EQ(1u, messages.Messages().size());
    // 5 is stored without a report, and reading with 4 or -1, neither of which names one of the
    // four, gives this value back.
    UnsafeSetVISignature(*vi, guid(20), 5);
    EXPECT_EQ(1u, messages.Messages().size());
    EXPECT_EQ(20u, GetVISignature(*vi, 4).data1);
    EXPECT_TRUE(messages.Has(kDWarnInternal, "GetVISignature can return only one signature at time"));
    EXPECT_EQ(20u, GetVISignature(*vi, -1).data1);
}

TEST(VISettingsTest, TheInlineSettingHasAFlag) {
    const auto vi = Make();
    DebugCapture messages;
    // The rows work on the same VI and the reports add up. The unknown 7 is stored as 1 and
    // reported, and it takes away the flag that 2 has set.
    const struct {
        uint32_t set, expected;
        bool flag;
        size_t reports;
    } cases[] = {{7, 1, false, 1}, {2, 2, true, 1}, {2, 2, true, 1}, {7, 1, false, 2}, {0, 0, false, 2}};
    for (const auto& c : cases) {
        SetInlineSetting(*vi, c.set);
        EXPECT_EQ(c.expected, vi->Settings().inlineSetting);
        EXPECT_EQ(c.flag, bool(vi->flags2 & vi2AlwaysInline));
        EXPECT_EQ(c.reports, messages.Messages().size());
    }
}

TEST(VISettingsTest, DiagramsHaveATypeMapIndex) {
    const auto vi = Make();
    EXPECT_EQ(-1, GetGraphTypeMapIndex(*vi, 3));
    EXPECT_EQ(0, SetGraphTypeMapIndex(*vi, 3, 5));
    EXPECT_EQ(0, SetGraphTypeMapIndex(*vi, 3, 6));
    DebugCapture messages;
    // -2 is refused, and the 6 from before stays.
    EXPECT_EQ(1, SetGraphTypeMapIndex(*vi, 3, -2));
    EXPECT_TRUE(messages.Has(kDWarn, "the type map index of the graph (uid=3) is invalid"));
    EXPECT_EQ(6, GetGraphTypeMapIndex(*vi, 3));
}

TEST(VISettingsTest, CallersKeepTheirOrder) {
    const auto a = Make(), b = Make(), c = Make();
    VIList& callers = a->Settings().callers;
    EXPECT_EQ(-1, callers.Find(b.get()));
    EXPECT_EQ(0, callers.Add(b.get()));
    EXPECT_EQ(0, callers.Add(c.get(), 0));
    // A position may equal the count, which means the end, but -1 is refused. When b goes, a moves
    // from 2 to 1; removing b again does nothing.
    EXPECT_EQ(0, callers.Add(a.get(), 2));
    EXPECT_EQ(1, callers.Add(a.get(), -1));
    EXPECT_EQ((std::vector{c.get(), b.get(), a.get()}), callers.All());
    callers.Remove(b.get());
    callers.Remove(b.get());
    EXPECT_EQ(1, callers.Find(a.get()));
}

TEST(VISettingsTest, HelpIsAPathOrADocument) {
    const auto vi = Make();
    VISettingsRecord& settings = vi->Settings();
    const AutoPath path(PathRef("/help/a.html", PathRefFormatUnix())), out(PathRef("/b", PathRefFormatUnix()));
    // Without a help path the call still succeeds and leaves out as it was.
    EXPECT_EQ(0, GetHelpPath(*vi, out));
    EXPECT_EQ("/b", PathRef(out).ToString(PathRefFormatUnix()));
    // The flag alone is no help yet; the document has to be there as well.
    settings.helpFlagB = 1;
    EXPECT_FALSE(HasHelp(*vi));
    settings.helpDocument.Reset(LongText("text").Release());
    EXPECT_TRUE(HasHelp(*vi));
    EXPECT_EQ(0, SetHelpPath(*vi, path));
    EXPECT_EQ(0, GetHelpPath(*vi, out));
    EXPECT_EQ(0, FPathCmp(path, out));
    settings.bindings1.present = true;
    DisposeLoadData(*vi);
    EXPECT_FALSE(HasHelp(*vi));
    EXPECT_FALSE(settings.bindings1.Exist());

    settings.description.Reset(LongText("text").Release());
    const std::unique_ptr<VirtualInstrument> clone(vi->Clone(1));
    DebugCapture messages;
    // The clone shares the record of its master, so the description is gone for both of them, in
    // spite of the warning.
    DisposeSharedData(*clone);
    EXPECT_TRUE(messages.Has(kDWarn, "Why is a clone disposing the shared data?!"));
    EXPECT_FALSE(settings.description);
}

TEST(VISettingsTest, LevelsOfCodeSizes) {
    // 550 is half of the first step of 1100. The step below 48000 is 12000 wide, so 47999 gives 9
    // + 11999/12000; above it each 14000 adds 1, so 62000 gives 11.
    const struct {
        uint32_t count;
        float level;
    } cases[] = {
        {0, 0}, {550, 0.5f}, {1100, 1}, {47999, 9.9999166f}, {48000, 10}, {62000, 11}, {4294967295u, 306789.95f}};
    for (const auto& c : cases) EXPECT_FLOAT_EQ(c.level, CodeSizeToLevel(c.count)) << c.count;
}

TEST(VISettingsTest, TheTypeManagerForgetsAVIThatGoes) {
    ASSERT_EQ(0, NewTypeManager());
    auto vi = Make();
    EXPECT_EQ(0, gTypeManager->NewInstrTypeRec(vi->Settings()));
    const auto other = Make();
    EXPECT_EQ(0, gTypeManager->NewInstrTypeRec(other->Settings()));
    vi.reset();
    EXPECT_TRUE(gTypeManager->HasInstrTypeRec(other->Settings()));
    // other is still there and goes after the manager, so its settings must be able to end without
    // one.
    DisposeTypeManager();
}

}  // namespace
