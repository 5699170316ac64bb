/*
 * Checks that a numbered ability yields a signature with valid types, that a VI is compared with
 * it by terminal name, and that values become call parameters. The tests build their VIs in memory
 * through With(), which disposes of the former one, so an older pointer from it must not be used
 * again. Abilities get their types from the type manager, which the fixture starts before a test
 * and ends after the VI is gone.
 */
#include "abilities/Ability.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "abilities/AbilityTypes.h"
#include "tdcore/NamedTypes.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDFunction.h"
#include "typedesc/InstrTypes.h"
#include "typedesc/Table.h"
#include "vi/VICallParams.h"
#include "vi/VIFactory.h"
#include "vi/VISettings.h"

namespace {

class AbilityTest : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(0, table.Error());
        ASSERT_EQ(0, NewTypeManager());
    }
    void TearDown() override {
        // The VI holds the type of its pane, so it has to go while the type manager still exists.
        vi.reset();
        DisposeTypeManager();
    }
    struct Terminal {
        const char* name;
        TDImpPtr type;
        bool isOutput;
    };
    // A VI with these terminals, in this order.
    const VirtualInstrument* With(const std::vector<Terminal>& terminals) {
        const TDImpPtr pane = MakeEmptyFunctionTD();
        for (const Terminal& one : terminals) {
            EXPECT_EQ(0, pane.AppendEltTD(Named(one.type, one.name)));
            // Each element gets its entry in the same turn of the loop, so both lists keep the
            // same order; 0 stands for an input.
            EXPECT_EQ(0, AppendFunctionPtabEntry(pane, one.isOutput ? uint32_t{kPtabOutput} : 0));
        }
        vi.reset(CreateVI(kStandardVI, {}, nullptr));
        vi->Settings().conPaneType = pane.Canonical();
        return vi.get();
    }
    static std::vector<Terminal> Uninit() {
        return {{"Container State", GetAbilityTDR("entry 457"), false}, {"Display State", GetInt32TDR(), false}};
    }

    OpenTable table;
    std::unique_ptr<VirtualInstrument> vi;
};

TEST_F(AbilityTest, AllTypesOfSignaturesExist) {
    const DebugCapture log;
    for (int32_t number = 1; number <= kXCtlPropertyWrite; number++) {
        GAbility ability(number);
        ability.SetStateType(GetInt32TDR());
        ability.SetDataType(GetInt32TDR());
        ASSERT_TRUE(ability.IsValid()) << number;
        // Only parameters whose names start with "Map" may lack a valid type here, even with the
        // state and data types set.
        for (const AbilityParam& param : ability.GetSignature())
            EXPECT_TRUE(param.type.IsValid() || param.name.substr(0, 3) == "Map") << number << " " << param.name;
    }
    // The text after << is evaluated only on failure, so Messages()[0] isn't read from an empty
    // list.
    EXPECT_TRUE(log.Messages().empty()) << log.Messages()[0].text;
    const TDImpPtr term = GetAbilityTDR("Term 4");
    EXPECT_EQ(12u, term.NumElts());
    EXPECT_EQ(0, term.FindEltByName("Name"));
    EXPECT_EQ(9, term.FindEltByName("Direction"));
    EXPECT_EQ("XTD_BuildMenu.vi", GAbility(9).GetMemberFileName());
    EXPECT_STREQ("BuildPopup", GAbility(9).GetName());
    EXPECT_EQ("Data.ctt", GAbility(kXCtlData).GetMemberFileName());
    for (const int32_t number : {-1, 90}) EXPECT_FALSE(GAbility(number).IsValid());
}

TEST_F(AbilityTest, TerminalsAreFoundByNameAndEachFaultIsTold) {
    GAbility ability(kXCtlUnInit);
    EXPECT_FALSE(ability.CheckVI(With(Uninit()))) << "the type of the state isn't known yet";
    ability.SetStateType(GetInt32TDR());
    EXPECT_TRUE(ability.CheckVI(With(Uninit())));
    auto terminals = Uninit();
    std::swap(terminals[0], terminals[1]);
    EXPECT_TRUE(ability.CheckVI(With(terminals))) << "the places of the VI before don't count";

    // Gives the codes in the order they were told, and checks that CheckVI succeeds exactly when
    // it tells none.
    const auto faults = [&](const std::vector<Terminal>& its) {
        AbilityErrors errors;
        EXPECT_EQ(errors.all.empty(), ability.CheckVI(With(its), &errors));
        std::vector<MgErr> codes;
        for (const auto& one : errors.all) codes.push_back(one.code);
        return codes;
    };
    terminals[0].isOutput = true;
    EXPECT_EQ(std::vector<MgErr>({62006}), faults(terminals));
    // This terminal is still an output, yet only 62005 is expected: a wrong type hides the wrong
    // direction.
    terminals[0].type = GetInt16TDR();
    EXPECT_EQ(std::vector<MgErr>({62005}), faults(terminals));
    // After the swap the last one is "Container State"; its absence adds 62004 behind the fault
    // that remains.
    terminals.pop_back();
    EXPECT_EQ(std::vector<MgErr>({62005, 62004}), faults(terminals));
}

TEST_F(AbilityTest, AnOptionalTerminalIsThereOnlyWhenItIsAskedFor) {
    constexpr int32_t kInitialize = 45;
    GAbility without(kInitialize);
    without.SetStateType(GetInt32TDR());
    GAbility with = without;
    with.SetOptionalOutputs(true);
    std::vector<Terminal> terminals = {{"State Out", GetInt32TDR(), true}};
    EXPECT_TRUE(without.CheckVI(With(terminals)));
    // It is the same VI that With() has just made for the other ability.
    EXPECT_FALSE(with.CheckVI(vi.get()));
    terminals.push_back({"Fatal Error Out", GetAbilityTDR("Error Cluster"), true});
    EXPECT_FALSE(without.CheckVI(With(terminals)));
    EXPECT_TRUE(with.CheckVI(vi.get()));

    int32_t state = 0, error = 0;
    VICallParams params;
    EXPECT_TRUE(without.ConstructCallParams({&state, &error}, &params));
    ASSERT_EQ(1u, params.all.size());
    EXPECT_EQ("State Out", params.all[0].name);
    EXPECT_TRUE(params.all[0].isOutput);
    // The same params are filled again: two entries, not three, show that the former one was
    // replaced.
    EXPECT_TRUE(with.ConstructCallParams({&state, &error}, &params));
    EXPECT_EQ(2u, params.all.size());
    EXPECT_FALSE(with.ConstructCallParams({&state}, &params));
}

}  // namespace
