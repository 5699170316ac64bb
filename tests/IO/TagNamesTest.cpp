/*
 * Follows tag names from the attributes of a control to the list it shows. The first tests cover
 * the shared attribute variants and the lists that are flattened, sent and filtered. The next ones
 * put a provider with switchable behaviour behind the service: a request either gets names, is
 * told to come back, or fails, and the main loop repeats what wasn't ready. The last ones use the
 * search of the test VISA library, which can be made to hang or to find one more instrument.
 * Lists, variants and requests are shared state, which the fixtures clean up after each test.
 */
#include <cstring>

#include "ConfigFixture.h"
#include "Fuzz.h"
#include "IO/Instruments.h"
#include "IO/TagClassNames.h"
#include "IO/TagCompatibility.h"
#include "IO/TagRequests.h"
#include "IO/TagService.h"
#include "IO/TagTransfer.h"
#include "UTF8Desktop.h"
#include "context/CompNode.h"
#include "context/QXContext.h"
#include "context/UserProcTimer.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ThThread.h"
#include "mgcore/Time.h"
#include "tdcore/Above.h"
#include "tdcore/QxVariant.h"
#include "tdcore/TDTag.h"
#include "windows/MainLoop.h"

static std::string Shown(const TagNames& names) {  // "name|name|#command"
    std::string all;
    for (int32_t i = 0; i < names.Count(); i++) {
        // The pointer leads into the array's own memory, so it holds only as long as the array
        // isn't resized.
        QxVariant** const entry = &(*names.attributes)->elt[i];
        LongText name;
        // 0 counts as no command. The number is shown as signed, so 0xFFFFFFFF becomes "#-1", and
        // an entry with a command but no name leaves just "|#-1" behind the one before.
        uint32_t command = 0;
        QxVariantCStrGetStringAttr(entry, "n", name.Var());
        QxVariantCStrGetUI32Attr(entry, "id", &command);
        all += (i ? "|" : "") + (name ? name.Str() : "") + (command ? "#" + std::to_string(int32_t(command)) : "");
    }
    return all;
}

class TagVariantsTest : public testing::Test {
protected:
    ~TagVariantsTest() override { CleanupTagSupport(); }
    StartTypes m_types;
};

TEST_F(TagVariantsTest, ControlsThatWantTheSameShareIt) {
    TagVariantUser a, b, c;
    SetTagUI32Attr(a, "displayFilter", 5);
    SetTagUI32Attr(b, "displayFilter", 5);
    EXPECT_EQ(a.variantIndex, b.variantIndex);
    EXPECT_TRUE(a.refreshFilter & TagVariantUser::kAttributesChanged);
    // c takes over what a has at this moment. The filter 5 consists of the bits 4 and 1; when a
    // then clears 4, it moves to a variant of its own with 1 left, while c still sees 4. Changing
    // the shared variant in place would have changed b and c too.
    TransferTagVariant(a, c);
    SetTagFilterBits(a, 4, false);
    EXPECT_NE(a.variantIndex, b.variantIndex);
    EXPECT_TRUE(TestTagFilterBits(a, 1));
    EXPECT_FALSE(TestTagFilterBits(a, 4));
    EXPECT_TRUE(TestTagFilterBits(c, 4));
    SetTagStringAttr(a, "device", LongText("dev1").Get());
    // Both handles are the caller's to free. An attribute that was never set reads as an empty
    // text, not as an error.
    const AutoDSHandle<LStrHandle> device(GetTagStringAttr(a, "device")), none(GetTagStringAttr(b, "device"));
    EXPECT_EQ("dev1", StrOf(device.Get()));
    EXPECT_EQ("", StrOf(none.Get()));
    // b still has the index that was made first. It becomes free only when each user has released
    // its own, which is why all three are released before the next variant is made.
    const int32_t old = b.variantIndex;
    for (const TagVariantUser* each : {&a, &b, &c}) ReleaseTagVariant(each->variantIndex);
    TagVariantUser later;
    SetTagUI32Attr(later, "displayFilter", 99);
    EXPECT_EQ(old, later.variantIndex);  // the first free place

    TagInfo info, back;
    info.typeClass = TagClassStringIndex("PlivexTask");
    info.displayFilter = 0x1000;
    info.device = TagClassStringIndex("dev1");
    QxVariant variant;
    EXPECT_EQ(0, ConvertTagInfoToTagAttrVar(info, &variant));
    EXPECT_EQ(0, ConvertTagAttrVarToTagInfo(&variant, &back));
    // All bytes are compared, so a field that the conversion forgets on either way shows here
    // without a line of its own.
    EXPECT_EQ(0, std::memcmp(&info, &back, sizeof info));
    // A class without a kind of its own falls back to the general kind, while IVIOpenSessions has
    // one.
    EXPECT_EQ(uint32_t{kTagOfClass}, GetTagTypeFromClass("Gen"));
    EXPECT_EQ(uint32_t{kTagIVIOpenSessions}, GetTagTypeFromClass("IVIOpenSessions"));
}

TEST_F(TagVariantsTest, ListsTravelBetweenMachines) {
    const TagListLock hold;
    TagListFilter filter{kTagVISA, -1, 0x2000};
    TagList* const source = FindOrMakeTagList(filter, "localhost", true);
    const int32_t task = TagClassStringIndex("Task");
    // The third entry has an empty name, so the flattened form has to cope with a text of no
    // length.
    source->entries = {{"dev1", task, 0x2001}, {"dev2", -1, 0x2000, task}, {"", -1, 0x4001}};
    const std::string message = WriteTagListFilter(filter) + FlattenTagList(*source);
    // The sum is 456. The size is fixed here because both machines have to agree on the layout,
    // byte for byte.
    EXPECT_EQ(28u + 4 + 256 + 28 + 3 * 44 + 8, message.size());
    const auto* const bytes = reinterpret_cast<const uint8_t*>(message.data());
    TagList* const list = FindOrMakeTagList(filter, "rig", true);
    // What is returned is the place behind the last byte read, here the end of the message. A
    // message that can't be read gives null instead.
    EXPECT_EQ(bytes + message.size(), StoreRemoteTagList(bytes, bytes + message.size(), "rig", true));
    ASSERT_EQ(3u, list->entries.size());
    EXPECT_EQ("dev1", list->entries[0].name);
    EXPECT_EQ(task, list->entries[1].subTypeClass);
    EXPECT_EQ(2u, list->Visible().size());

    // The cuts go from 0 to 453 in steps of 3, so the whole message of 456 bytes is never among
    // them, and each part has to be refused.
    for (size_t cut = 0; cut < message.size(); cut += 3) {
        const std::string part = message.substr(0, cut);
        const auto* const start = reinterpret_cast<const uint8_t*>(part.data());
        EXPECT_EQ(nullptr, StoreRemoteTagList(start, start + cut, "rig", true)) << cut;
    }
}

TEST_F(TagVariantsTest, FuzzedListsDoNoHarm) {
    const TagListLock hold;
    const TagListFilter filter{kTagVISA, -1, 0x2000};
    TagList* const source = FindOrMakeTagList(filter, "localhost", true);
    source->entries = {{"dev1", 1, 0x2001}, {"dev2", -1, 0x2000, 1}, {"", -1, 0x4001}};
    const std::string message = WriteTagListFilter(filter) + FlattenTagList(*source);
    Fuzz(3000, [&](FuzzRandom& random) {
        const std::string wrong = Damaged(message, random);
        // The copy has exactly the size of the message. Reading even one byte too far leaves the
        // block, which a memory checker notices, while a string has a null behind its text.
        const std::vector<uint8_t> exact(wrong.begin(), wrong.end());
        // Damage may still leave a readable message. Then the list is looked through as well,
        // since bad values might do harm only when they are used.
        if (StoreRemoteTagList(exact.data(), exact.data() + exact.size(), "rig", true))
            FindOrMakeTagList(filter, "rig", true)->Visible();
    });
}

TEST_F(TagVariantsTest, CategoriesAreSetApart) {
    const TagListLock hold;
    TagListFilter filter{kTagFirstPlivex, -1, 0x3000};
    TagList* const list = FindOrMakeTagList(filter, "", true);
    // Sorting puts the 0x1001 entries before the 0x2001 one and ignores case within a group, so
    // "A" and "a2" come first, then a separator, then "b". The entry with 0x1000 lacks the lowest
    // bit and isn't shown, although the filter 0x3000 includes its category.
    list->entries = {{"b", -1, 0x2001}, {"A", -1, 0x1001}, {"hidden", -1, 0x1000}, {"a2", -1, 0x1001}};
    list->Sort();
    EXPECT_EQ(0, list->ApplyFilter(false, filter));
    std::string shown;
    for (const int32_t i : list->Visible()) shown += i == TagList::kSeparator ? "-" : list->entries[size_t(i)].name;
    EXPECT_EQ("Aa2-b", shown);
    bool created = true;
    // For a kind that isn't known there is no list, even when one may be made.
    filter.kind = 17;
    EXPECT_EQ(nullptr, FindOrMakeTagList(filter, "", true, &created));
    // The list remembers what each client has seen: the first call has news, the second has none.
    // Once the client is released it counts as new and gets the list again.
    EXPECT_TRUE(list->RefreshForClient("c", 1, filter));
    EXPECT_FALSE(list->RefreshForClient("c", 1, filter));
    list->ReleaseClient("c", 1);
    EXPECT_TRUE(list->RefreshForClient("c", 1, filter));
}

class TagServiceTest : public ConfigTest {
protected:
    TagServiceTest() {
        // The services are released in the opposite order at the end, after the context and the
        // tag state that use them.
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        ThRegisterStartUpThread();
        EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        MgErr err = 0;
        context = QXContext::Open(&err, "names");
        EXPECT_EQ(0, err);
        query = {context->GetNumber(), "Example"};
    }
    ~TagServiceTest() override {
        // A test may have closed the context itself and has then set the pointer to null.
        if (context) context->CloseNow();
        CleanupTagSupport();
        DisposeUserProcTimer();
        GetMainLoopService()->Release();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
    }
    // Its fields choose how it behaves at the next call, and its counters tell how often it was
    // called. The switches work in a fixed order: count, ask again, purge, throw, and only then
    // not be ready.
    struct Provider final : NameProvider {
        MgErr GetIOControlNames(const NameQuery& asked, uint32_t, TagNames* out) override {
            calls++;
            // A request for the very names that are being fetched must not lead back into this
            // method, or it would never end. It is told that they aren't ready.
            if (recurses) {
                EXPECT_EQ(kNamesNotReady, RequestTagNames(asked, 0));
            }
            if (purges) PurgeTagRequests(asked.context);
            if (throws) throw std::bad_alloc();
            // Each refusal uses up one: with 2 the first two calls are refused and the third one
            // answers. A negative number only moves further from 0, so it refuses for as long as a
            // test lasts.
            if (notReady && notReady--) return kNamesNotReady;
            EXPECT_EQ(0, VariantArraySetSize(&out->attributes, 1));
            return SetNameEntryAttributes(&(*out->attributes)->elt[0], *LongText("one"), 0, 0);
        }
        MgErr GetIOControlAttributes(const NameQuery&, LStrHandle, LStrArrayHandle*) override { return 0; }
        MgErr GetInfo(const NameQuery&, int32_t kind, const QxVariant*, QxVariant** out) override {
            const int32_t result = kind == 2 ? 6 : 0;
            if (const MgErr err = QxVariantAllocateIfNeeded(out)) return err;
            return (*out)->SetAttribute("result", &result, GetInt32TDR());
        }
        void ReleasingIOControlNameList(const NameQuery&) override { released++; }
        void ReleasingAppRef(const NameQuery&) override { gone++; }
        int calls = 0, notReady = 0, released = 0, gone = 0;
        bool recurses = false, purges = false, throws = false;
    } provider;
    // "none" means that nothing is kept for the query, and an empty text that a place exists but
    // has no names yet. The waiting loops depend on this difference. The names stay locked while
    // they are put together.
    std::string Names() {
        const auto shared = FindTagNames(query);
        if (!shared) return "none";
        AutoLockedTagNames names(shared);
        return Shown(*names.Access());
    }
    StartTypes m_types;
    QXContext* context;
    NameQuery query;
};

TEST_F(TagServiceTest, WhoHasNoNamesYetIsAskedAgain) {
    // With no provider for the class the result is 8, which differs from the 2 for names that
    // aren't ready.
    EXPECT_EQ(8, RequestTagNames(query, 0));
    EXPECT_EQ(0, RegisterNameProvider(query.context, "Example", &provider));
    provider.notReady = 2;
    EXPECT_EQ(2, RequestTagNames(query, 0));
    // Asking again while the names are awaited doesn't reach the provider, so calls is still 1.
    // The main loop then makes the second call, which uses up the last refusal, and the third,
    // which gets "one".
    EXPECT_EQ(2, RequestTagNames(query, 0));
    EXPECT_EQ(1, provider.calls);
    // The limit is compared with MillisecCmp and not with <, because a 32-bit count of
    // milliseconds starts again at 0 after about 49 days.
    const uint32_t end = MilliSecs() + 20000;
    while (Names().empty() && MillisecCmp(end, MilliSecs()) > 0) WMainLoop(false);
    EXPECT_EQ("one", Names());
    EXPECT_EQ(3, provider.calls);
    PurgeTagRequests(query.context);
    EXPECT_EQ(1, provider.released);
    EXPECT_EQ("none", Names());
}

TEST_F(TagServiceTest, NobodyWaitsForNamesWhenTheApplicationEnds) {
    EXPECT_EQ(0, RegisterNameProvider(query.context, "Example", &provider));
    provider.notReady = -1;  // never
    EXPECT_EQ(2, RequestTagNames(query, 0));
    const uint32_t start = MilliSecs();
    // The main loop is told to end before the wait begins, so the wait has to notice that by
    // itself; the provider would never let it finish.
    QuitMainLoop(1);
    WaitForTagNames(query);
    EXPECT_GT(10000u, MilliSecs() - start) << "half of the usual patience";
}

TEST_F(TagServiceTest, ProvidersMayAskPurgeAndFail) {
    EXPECT_EQ(0, RegisterNameProvider(query.context, "Example", &provider));
    // A provider can't be registered for a context that doesn't exist.
    EXPECT_EQ(53, RegisterNameProvider(12345678, "Example", &provider));
    provider.recurses = true;
    // The inner request was told to wait, but the outer one still ends with the names.
    EXPECT_EQ(0, RequestTagNames(query, 0));
    provider.throws = true;
    // The exception stays within the service and counts as not being ready, so the request remains
    // and can succeed later.
    EXPECT_EQ(2, RequestTagNames(query, 0));
    provider.throws = false;
    EXPECT_EQ(0, RequestTagNames(query, 0));  // and is asked again
    provider.recurses = false;
    provider.purges = true;
    // The provider removes the request that it is answering. Its names then have no place to go,
    // and the caller gets 8 instead of a pointer to something freed.
    EXPECT_EQ(8, RequestTagNames(query, 0));
    EXPECT_EQ("none", Names());
    // The pointer is taken away first, so the destructor doesn't close the context a second time.
    // Closing tells the provider once that the context goes.
    std::exchange(context, nullptr)->CloseNow();
    EXPECT_EQ(1, provider.gone);
}

TEST_F(TagServiceTest, WhoKnowsTheNamesComparesTheDataOfTheirTypes) {
    EXPECT_EQ(0, RegisterNameProvider(query.context, "Example", &provider));
    const TDImpPtr tag = MakeUserDefinedTagTD(ShortText("Example"));
    const QxVariant data;
    uint32_t status = 0;
    // Both pieces of data belong to the context that has the provider. The second call gives 0 for
    // one of the contexts and has to fail.
    EXPECT_EQ(0, TDCallTagBaseComparisonFunc(tag, &data, &data, query.context, query.context, &status));
    EXPECT_EQ(18u, status);
    EXPECT_NE(0, TDCallTagBaseComparisonFunc(tag, &data, &data, query.context, 0, &status));
}

TEST_F(TagServiceTest, ATargetOnThisMachineHasItsInstruments) {
    const struct {
        const char *address, *askedForNames;
    } cases[] = {{"127.0.0.1", ""}, {"LocalHost:1234", ""}, {"127.0.0.9", "127.0.0.9"}};
    for (const auto& c : cases) {
        MgErr err = -1;
        QXContext* const target = OpenPxQXContextObj(&err, QXSystem::GetOrCreateSystem("", true), "Box", kMakeRealTime,
                                                     {c.address, nullptr, {}}, {});
        ASSERT_EQ(0, err);
        EXPECT_EQ(c.askedForNames, RemoteTargetName(target->GetNumber())) << c.address;
        target->ReleaseRef();
    }
}

class TagScansTest : public TagServiceTest {
protected:
    TagScansTest() {
        EXPECT_EQ(0, GetRefObjListService()->Acquire());
        LoadTestLibrary("libvisa.so");
        query.tagClass = "VISA";
        attributes = QxVariant::Create();
        const uint32_t all = 0x2008;
        EXPECT_EQ(0, attributes->SetAttribute("displayFilter", &all, GetUInt32TDR()));
        query.attributes = attributes;
        // RTLD_NOLOAD gives a handle to the library that is already there and loads nothing. The
        // dlclose below gives back this handle alone, so the two pointers into the library stay
        // valid.
        void* const library = dlopen("libvisa.so", RTLD_NOW | RTLD_NOLOAD);
        searchHangs = static_cast<bool*>(dlsym(library, "visaSearchHangs"));
        newInstrument = static_cast<const char**>(dlsym(library, "visaNewInstrument"));
        dlclose(library);
    }
    // The library outlives the test, so its extra instrument has to be taken away here or the next
    // test would find it too.
    ~TagScansTest() override {
        *newInstrument = nullptr;
        QxVariantDestroy(attributes);
        VisaMgrShutdown();
        GetRefObjListService()->Release();
    }
    // The store is atomic because a search may be reading the flag on another thread.
    void LetSearchesHang(bool hang) { __atomic_store_n(searchHangs, hang, __ATOMIC_RELAXED); }
    // The main loop has to run while waiting, since it is what brings the result of a search.
    // After 20 seconds the answer is simply false.
    bool WaitForName(const std::string& name) {
        const uint32_t end = MilliSecs() + 20000;
        while (Names().find(name) == std::string::npos && MillisecCmp(end, MilliSecs()) > 0) WMainLoop(false);
        return Names().find(name) != std::string::npos;
    }
    QxVariant* attributes;
    bool* searchHangs;
    const char** newInstrument;
};

TEST_F(TagScansTest, InstrumentsThatTheLibraryFindsAndWhatIsOpen) {
    const TDImpPtr type = NewRefnumTDOfKind(kRefnumVisa);
    EXPECT_EQ(0, RequestTagNames(query, 0));
    const std::string found =
        "GPIB0::7::INSTR|PXI0::1::INSTR|TCPIP0::echo::INSTR|TCPIP0::mute::INSTR|TCPIP0::slow::INSTR";
    // The two last entries are commands without a name.
    EXPECT_EQ(found + "|#-1|#3", Names());
    // 1 says that the caller already has these names, and 0 that there were new ones.
    EXPECT_EQ(1, RequestTagNames(query, 0));  // nothing is new
    {
        const TagListLock hold;  // other machines that ask have a list of their own
        bool changed = false;
        // What is new is tracked for each client, so this one gets all five although the request
        // above has already seen them.
        const TagList* const list = TagListForClient("other", 1, {kTagVISA}, &changed);
        EXPECT_TRUE(changed);
        EXPECT_EQ(5u, list->entries.size());
    }

    RefObject *listed = nullptr, *other = nullptr;
    // The lowercase name is that of an instrument already found, so it adds no line. Only "alias"
    // is new in the list, but both count as open sessions below.
    EXPECT_EQ(0, VNewSesnCore(*LongText("pxi0::1::instr"), 11, &listed, type));
    EXPECT_EQ(0, VNewSesnCore(*LongText("alias"), 12, &other, type));
    EXPECT_EQ(0, RequestTagNames(query, 0));
    EXPECT_EQ("alias|" + found + "|#-1|#3", Names());

    LStrArrayHandle names = nullptr;
    EXPECT_EQ(0, TagCompatibility_GetOpenSessions({query.context, "VISA"}, 0, &names, nullptr));
    ASSERT_EQ(2, (*names)->cnt);
    EXPECT_EQ("alias", StrOf((*names)->elt[0]));
    LStrArraySetSize(&names, 0);
    EXPECT_EQ(0, VDisposeSesn(other));
    EXPECT_EQ(0, RequestTagNames(query, 0));
    EXPECT_EQ(found + "|#-1|#3", Names());
}

TEST_F(TagScansTest, EachControlAndProgramGetsTheNames) {
    // Its attributes differ from the others, so it has names of its own, although the search is
    // the same for both.
    QxVariant others;  // tells something that the search doesn't look at
    const uint32_t all = 0x2008, number = 7;
    EXPECT_EQ(0, others.SetAttribute("displayFilter", &all, GetUInt32TDR()));
    EXPECT_EQ(0, others.SetAttribute("other", &number, GetUInt32TDR()));
    // In the second round the instrument is switched on and only the first control searches again.
    // The second one asks just for changes and must still get the new name, so a search has to
    // reach all who share it.
    for (const char* const found : {"GPIB0::7::INSTR", "USB0::new::INSTR"}) {
        query.attributes = attributes;
        EXPECT_EQ(0, RequestTagNames(query, NameProvider::kSearchAgain));
        query.attributes = &others;
        EXPECT_EQ(0, RequestTagNames(query, NameProvider::kIfChanged));
        EXPECT_NE(std::string::npos, Names().find(found));
        *newInstrument = "USB0::new::INSTR";
    }
    // The second round would get 1 if the service took the program for a control that has kept its
    // names. The list is new and empty each time, so it has to be filled each time.
    for (int round = 0; round < 2; round++) {
        TagNames names;
        EXPECT_EQ(0, RequestNames(query, NameProvider::kIfChanged, &names)) << "a program keeps none";
        EXPECT_NE(std::string::npos, Shown(names).find("USB0::new::INSTR"));
    }
}

TEST_F(TagScansTest, EachClassOfDriversHasItsNames) {
    const UTF8Desktop desktop;
    LoadTestLibrary("libiviconfig_qx.so");
    query.tagClass = "IVI";
    const uint32_t none = 0;
    EXPECT_EQ(0, attributes->SetAttribute("displayFilter", &none, GetUInt32TDR()));
    // IviDmm comes back at the end, after a class without "meter", so names kept from the previous
    // class would be noticed in either direction.
    for (const char* const driver : {"IviDmm", "IviScope", "IviDmm"}) {
        const LongText name(driver);
        const LStrHandle text = name.Get();
        EXPECT_EQ(0, attributes->SetAttribute("typeClass", &text, GetStringTDR()));
        TagNames names;
        EXPECT_EQ(0, RequestNames(query, NameProvider::kIfChanged, &names));
        EXPECT_EQ(std::string(driver) == "IviDmm", Shown(names).find("meter") != std::string::npos) << driver;
    }
    EXPECT_TRUE(desktop.HasLetters());
}

// Looking for instruments may take long, and one that hangs keeps the library.
TEST_F(TagScansTest, PanelsDontWaitForASearch) {
    LetSearchesHang(true);
    const uint32_t start = MilliSecs();
    // There are no earlier names to show, so the result is 2 at once. Two requests and twenty
    // rounds of the main loop together have to stay under four seconds while the search hangs.
    EXPECT_EQ(2, RequestTagNames(query, 0));
    for (int i = 0; i < 20; i++) WMainLoop(false);
    EXPECT_EQ(2, RequestTagNames(query, 0));
    EXPECT_GT(4000u, MilliSecs() - start);
    // Empty and not "none": the request is kept and waits for its search.
    EXPECT_EQ("", Names());
    LetSearchesHang(false);
    EXPECT_TRUE(WaitForName("GPIB0::7::INSTR"));
}

TEST_F(TagScansTest, ALongSearchFindsWhatWasSwitchedOn) {
    LoadTestLibrary("libiviconfig_qx.so");
    for (const char* const tagClass : {"VISA", "IVI"}) {
        query.tagClass = tagClass;
        *newInstrument = nullptr;
        EXPECT_EQ(0, RequestTagNames(query, 0));
        *newInstrument = "USB0::new::INSTR";
        LetSearchesHang(true);
        // Unlike a first request, this one has names from before and gives 0 with them, even
        // though the new search hasn't ended.
        EXPECT_EQ(0, RequestTagNames(query, NameProvider::kSearchAgain));
        EXPECT_EQ(std::string::npos, Names().find("USB0")) << "the last names stay meanwhile";
        LetSearchesHang(false);
        EXPECT_TRUE(WaitForName("USB0::new::INSTR")) << tagClass;
    }
}
