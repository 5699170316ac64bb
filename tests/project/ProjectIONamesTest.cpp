/*
 * Checks how I/O names that a module provides reach the functions which list, resolve and handle
 * them. A made-up framework hands out one provider ID and, for it, a provider that knows two
 * lamps. The test registers the framework for the main context, then sends its queries with that
 * same context, so that registration has to come first. The provider keeps no state: its answers
 * follow from the mode, the name and the flag it is given, and the test compares the results with
 * them.
 */
#include "project/ProjectIONames.h"

#include "IO/TagService.h"
#include "InstalledProject.h"
#include "context/Above.h"
#include "context/ContextService.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "project/ComObject.h"
#include "project/PluginModel.h"
#include "project/ProjectItemWrapper.h"
#include "project/ProjectTexts.h"
#include "wuq_shared/Allocation.h"
#include "wuq_shared/InterfaceRef.h"

namespace {

// A module that knows the lamps of a project, and the framework that has it.
struct Lamps : OneFace<IqxProjectNameProvider, kIqxProjectNameProviderId> {
    HResult GetTagClasses(uint32_t* count, wchar_t*** out) override { return GiveTexts({"Lamp"}, count, out); }
    HResult GetIOControlNames(uint32_t application, const wchar_t* tagClass, const QxVariant*, uint64_t mode,
                              uint32_t* count, uint64_t context, uint64_t, wchar_t*** out, uint64_t*,
                              uint32_t* status) override {
        // The query carries only a context, so the application has to be the one that belongs to
        // it.
        EXPECT_EQ(QXContextGetThisAppRefnum(context), application);
        EXPECT_EQ("Lamp", Utf8FromWide(tagClass));
        *status = mode == NameProvider::kIfChanged ? uint32_t{NameProvider::kNamesUnchanged} : 0;
        // With kIfChanged the status says that nothing is new, and the list is left alone;
        // otherwise the status is 0 and both names are given. The umlaut shows whether the text
        // survives the ways between UTF-8 and wide characters.
        return *status ? kHResultOK : GiveTexts({"Küche", "Flur"}, count, out);
    }
    HResult GetIOControlAttributes(uint32_t, const wchar_t*, const wchar_t* name, uint64_t, uint32_t* count,
                                   wchar_t*** out) override {
        // Only one of the two names has attributes. The failure for the other is what makes
        // ResolveName answer 1 below.
        return Utf8FromWide(name) == "Küche" ? GiveTexts({"on"}, count, out) : kHResultFail;
    }
    HResult ReleasingIOControlNameList(uint32_t, const wchar_t*, uint64_t) override { return kHResultOK; }
    HResult HandleIOControlMenuItem(uint32_t, const wchar_t*, uint32_t, const wchar_t* text, int32_t, uint32_t runs,
                                    uint64_t, uint32_t* handled) override {
        // Handled needs both the flag and the right name; the call itself succeeds either way.
        return *handled = runs && Utf8FromWide(text) == "Flur", kHResultOK;
    }
    HResult ReleasingAppRef(uint32_t, const wchar_t*, uint64_t) override { return kHResultOK; }
};
struct Framework : OneFace<IpzOrvel4, kIpzOrvel4Id> {
    // One ID, all zeros, in memory from ZDMalloc.
    HResult GetProviderIDs(QXGuidType** out, uint32_t* count) override {
        *out = static_cast<QXGuidType*>(ZDMalloc(sizeof(QXGuidType)));
        return **out = {}, *count = 1, kHResultOK;
    }
    // The ID isn't looked at, and each call makes a new provider.
    HResult GetProviderByID(QXGuidType, IUnknown** out) override { return *out = NewComObject<Lamps>(), kHResultOK; }
    // This and the methods after it only answer 1 and leave their out parameters untouched.
    HResult AdviseChangeSink(IpzChangeNotify*) override { return 1; }
    HResult UnadviseChangeSink(IpzChangeNotify*) override { return 1; }
    HResult BindToItem(const CZDIM*, IUnknown**) override { return 1; }
    HResult GetProvidersForCategory(const QXGuidType*, uint32_t, QXGuidType**, uint32_t*) override { return 1; }
    HResult EnumItemRecords(IEnumZDIM**) override { return 1; }
    HResult GetProvidersForItemType(const QXGuidType*, IEnumZDIM**) override { return 1; }
    HResult BulkBindItems(IEnumZDIM*, IUnknown**, uint32_t) override { return 1; }
    HResult GetCleanupObject(IUnknown**) override { return 1; }
};

using ProjectIONamesTest = InstalledProjectTest;

TEST_F(ProjectIONamesTest, ControlsListTheNamesOfModules) {
    const InterfaceRef framework(NewComObject<Framework>());
    const uint64_t context = GetMainContextNumber();
    RegisterModuleNames(framework.Get(), context);
    const NameQuery query{context, "Lamp"};
    TagNames names, unchanged, attributes;
    EXPECT_EQ(0, RequestNames(query, NameProvider::kSearchAgain, &names));
    EXPECT_EQ((std::vector<std::string>{"Küche", "Flur"}), ListNames(names));
    // The status of the provider comes back as the result, and goes into a list of its own so that
    // the names found before stay as they are.
    EXPECT_EQ(NameProvider::kNamesUnchanged, RequestNames(query, NameProvider::kIfChanged, &unchanged));
    const AutoDSHandle<LStrHandle> kitchen(StdStringToLStrHandle("Küche")), hall(StdStringToLStrHandle("Flur"));
    EXPECT_EQ(0, ResolveName(query, kitchen.Get(), &attributes.names));
    EXPECT_EQ(std::vector<std::string>{"on"}, ListNames(attributes));
    // Flur is in the list of names but has no attributes, so it can't be resolved.
    EXPECT_EQ(1, ResolveName(query, hall.Get(), &attributes.names));
    EXPECT_EQ(1, HandleNameMenuItem(query, 0, hall.Get(), 5, true));
    // Same item and same name as before; only the last argument differs, and it reaches the
    // provider as runs.
    EXPECT_EQ(0, HandleNameMenuItem(query, 0, hall.Get(), 5, false));
}

}  // namespace
