/*
 * Checks where the names of a tag class come from. The first test registers a class with a library
 * of its own and sends each kind of request through the general functions, which have to find the
 * driver provider for it. The second fills an IVI tag list from the configured names, the
 * instruments and the open sessions, and looks at it through changing filters. Both fixtures drop
 * the shared tag state in their destructors, so that a test doesn't see the lists of the one
 * before.
 */
#include "IO/TagDrivers.h"

#include "IO/Instruments.h"
#include "IO/TagClassNames.h"
#include "IO/TagList.h"
#include "IO/TagService.h"
#include "UTF8Desktop.h"
#include "objmgr/Cameras.h"

class TagDriversTest : public Cameras {
protected:
    ~TagDriversTest() override { CleanupTagSupport(); }
};

TEST_F(TagDriversTest, AClassHasTheLibraryOfItsKind) {
    const UTF8Desktop desktop;
    TagDriverNameProvider* const drivers = TagDriverNameProvider::Instance();
    EXPECT_FALSE(drivers->Knows(0, "Lamp")) << "it is registered later";
    SesnKindInfo info;
    info.SetLibrary(std::filesystem::path(Library()).replace_filename("lampnames.so"));
    EXPECT_EQ(0, GMDefineKindClass(MakeSesnKindId(kRefnumUserDefinedTag, "Lamp", ""), info));
    ASSERT_TRUE(drivers->Knows(0, "Lamp"));
    EXPECT_FALSE(drivers->Knows(0, "Chair"));
    EXPECT_FALSE(drivers->Knows(0, std::string(32, 'x')));
    const NameQuery query{0, "Lamp"};
    // The service has to hand out this very provider, otherwise the requests below would not reach
    // the library.
    EXPECT_EQ(drivers, GetTagService(0).Find(0, "Lamp", true).get());
    TagNames names;
    VariantArrayHandle items = nullptr;
    LStrArrayHandle texts = nullptr;
    QxVariant* answer = nullptr;
    // The codes other than 0 all differ (1, 53, 4, 7 and 5), so an answer that came from the wrong
    // function would show.
    EXPECT_EQ(0, RequestNames(query, 0, &names));
    EXPECT_EQ(1, HandleNameMenuItem(query, 0, nullptr, 9, true));
    EXPECT_EQ(0, HandleNameMenuItem(query, 0, nullptr, 8, true));
    EXPECT_EQ(53, ResolveName(query, nullptr, &texts));  // what it does not have
    EXPECT_EQ(4, GetNameMenuItems(query, 0, 0, &items));
    EXPECT_EQ(7, drivers->GetInfo(query, 0, nullptr, &answer));
    EXPECT_EQ(5, DoNameAction(query, 0, 0, nullptr, &answer));
    drivers->ReleasingIOControlNameList(query);
    EXPECT_TRUE(desktop.Rounds()) << "the engine's numbers stay as they were";
    EXPECT_TRUE(desktop.HasLetters()) << "and its texts";
}

class IVINamesTest : public InstrumentTest {
protected:
    ~IVINamesTest() override { CloseTagLists(); }
};

TEST_F(IVINamesTest, UsersNamesAreThoseOfTheirDrivers) {
    LoadTestLibrary("libiviconfig_qx.so");
    const TagListLock hold;
    const auto number = [](const char* name) { return TagClassStringIndex(name); };
    TagListFilter filter{kTagIVI, number("IviDmm")};
    TagList* const list = FindOrMakeTagList(filter, "", true);
    // The filter is applied anew at each call, so changing its fields is enough to see another
    // selection. Negative places are separators and have no entry to look up.
    const auto shown = [&] {
        EXPECT_EQ(0, list->ApplyFilter(false, filter));
        std::string names;
        for (const int32_t i : list->Visible()) names += (i < 0 ? "-" : list->entries[size_t(i)].name) + "|";
        return names;
    };
    // Rebuild tells whether the entries have changed, so the second call with nothing new gives
    // false.
    EXPECT_TRUE(list->Rebuild(filter));
    EXPECT_EQ("meter|", shown());
    EXPECT_FALSE(list->Rebuild(filter));
    filter.typeClass = number("Ex34");
    EXPECT_EQ("meter|", shown());
    filter.bits = TagListFilter::kWithInstruments;
    EXPECT_EQ("meter|-|GPIB0::7::INSTR|PXI0::1::INSTR|TCPIP0::echo::INSTR|TCPIP0::mute::INSTR|TCPIP0::slow::INSTR|",
              shown());

    RefObject* refnum = nullptr;
    // Both sessions ask for the same name. The first one coincides with the configured "meter" and
    // adds no line, the second is shown as "meter (1)" and keeps "meter" as its origin.
    EXPECT_EQ(0, VNewSesnCore(*LongText("meter"), 5, &refnum, m_ivi));
    EXPECT_EQ(0, VNewSesnCore(*LongText("meter"), 6, &refnum, m_ivi));
    EXPECT_TRUE(list->Rebuild(filter));
    filter.bits = 0;
    EXPECT_EQ("meter|meter (1)|", shown());
    EXPECT_EQ("meter", list->Find("meter (1)")->origin);
    EXPECT_EQ(nullptr, list->Find("METER"));
}
