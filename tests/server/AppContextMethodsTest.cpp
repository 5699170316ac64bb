#include <gtest/gtest.h>

#include "ConfigFixture.h"
#include "DebugCapture.h"
#include "IO/TagService.h"
#include "QXManager/Images.h"
#include "context/CompNode.h"
#include "context/ContextConfig.h"
#include "context/ContextService.h"
#include "context/Contexts.h"
#include "heapobjs/PropCall.h"
#include "mgcore/MemoryManager.h"
#include "mgcore/StringUtils.h"
#include "protocols/TSListener.h"
#include "protocols/TSLog.h"
#include "qxrt/Digests.h"
#include "server/MethodCalls.h"
#include "server/MethodParameters.h"
#include "server/TargetRefs.h"
#include "server/WebServer.h"
#include "tdcore/QXDataPtr.h"
#include "tdcore/QxVariant.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDArray.h"
#include "tdcore/TDFunction.h"
#include "tdcore/Values.h"
#include "tracing/DesktopTrace.h"
#include "typedesc/TraceTypes.h"
#include "windows/Desktop.h"
#include "windows/MainLoop.h"

namespace {

class AppContextMethodsTest : public ConfigTest {
protected:
    AppContextMethodsTest() {
        EXPECT_EQ(0, GetMainLoopService()->Acquire());
        EXPECT_EQ(0, GetContextService()->Acquire());
        application = ApplicationOf(GetMainContext()->GetNumber());
    }
    ~AppContextMethodsTest() override {
        application = {};
        GetContextService()->Release();
        GetMainLoopService()->Release();
    }
    MgErr Call(uint32_t id, const std::vector<MethodParameter>& parameters) {
        CalledMethod request(id, parameters);
        return application->AppDoMethod(application->selfRefnum, request);
    }
    template <class Ask>
    std::string Text(uint32_t id, Ask ask) {
        QXLocalValue text(GetStringTDR());
        PropEntry entry;
        entry.id = id;
        entry.flags = PropEntry::kRead;
        entry.type = GetStringTDR();
        entry.data = text.data;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        const MgErr err = ask(request);
        std::string found;
        EXPECT_EQ(0, text.GetString(&found));
        return err || request.error ? "error " + std::to_string(err ? err : request.error) : found;
    }
    const StartTypes types;
    Held<AppRefCore> application;
};

TEST_F(AppContextMethodsTest, ProgramsAskWhatANameStandsFor) {
    static struct : NameProvider {
        MgErr GetIOControlNames(const NameQuery&, uint32_t, TagNames*) override { return 7; }
        MgErr GetIOControlAttributes(const NameQuery&, LStrHandle name, LStrArrayHandle* out) override {
            if (LStrHandleToStdString(name) != "rig1") return 1;
            EXPECT_EQ(0, LStrArraySetSize(out, 1));
            return StdStringToLStrHandleSafe("10.0.0.7", &(**out)->elt[0]);
        }
    } machines;
    EXPECT_EQ(0, RegisterNameProvider(application->context, "Machine", &machines));
    QXLocalValue found(MakeArrayTD(1, GetStringTDR())), kind(GetStringTDR()), name(GetStringTDR());
    EXPECT_EQ(0, kind.SetString("Machine"));
    for (const std::string known : {"rig1", "rig2"}) {
        EXPECT_EQ(0, name.SetString(known));
        const bool isKnown = known == "rig1";
        const MgErr err = Call(2092, {{found.type, found.data}, {kind.type, kind.data}, {name.type, name.data}});
        EXPECT_EQ(isKnown ? 0 : 1, err);
        std::string address;
        ASSERT_EQ(isKnown ? 1 : 0, found.ArrayElementCount());
        if (isKnown) found.Element(0).GetString(&address);
        EXPECT_EQ(isKnown ? "10.0.0.7" : "", address);
    }
}

// A program reads them again and again into the same places.
TEST_F(AppContextMethodsTest, AFailedPropertyOfTheMachineKeepsNoOldAnswer) {
    const uint32_t machine = NewTargetRef(*application);
    QXLocalValue old(GetStringTDR()), name(GetStringTDR());
    EXPECT_EQ(0, (QXDataPtr{old.type, old.data}.SetString("old")));
    PropEntry entries[2];
    for (PropEntry& entry : entries) {
        const bool isFirst = &entry == entries;
        entry.id = isFirst ? 0x5D37C00C : 0x5D37C001;
        entry.flags = PropEntry::kRead;
        entry.type = GetStringTDR();
        entry.data = isFirst ? old.data : name.data;
    }
    VectorRequest request;
    request.entries = entries;
    request.count = 2;
    request.options |= kGoOnAfterErrors;
    const DebugCapture messages;
    EXPECT_EQ(0, application->TargetAttrVector(machine, request));
    EXPECT_EQ(1028, request.error);
    EXPECT_EQ(1, request.errorIndex);
    std::string text = "?";
    EXPECT_EQ(0, (QXDataPtr{old.type, old.data}.GetString(&text)));
    EXPECT_EQ("", text);
    EXPECT_EQ(0, (QXDataPtr{name.type, name.data}.GetString(&text)));
    EXPECT_EQ("localhost", text);
    EXPECT_EQ(0, CloseTargetRef(machine));
}

TEST_F(AppContextMethodsTest, ProgramsAskForTheirMachine) {
    const uint32_t machine = NewTargetRef(*application);
    ASSERT_NE(0u, machine);
    const auto ofMachine = [&](VectorRequest& request) { return application->TargetAttrVector(machine, request); };
    const auto ofApplication = [&](VectorRequest& request) {
        return application->AppAttrVector(application->selfRefnum, request);
    };
    EXPECT_EQ("LocalHost", Text(0x5D37C000, ofMachine));
    EXPECT_EQ("localhost", Text(0x5D37C001, ofMachine));
    EXPECT_EQ("Linux x64", Text(0x5D37C005, ofMachine));
    EXPECT_EQ("Linux x64", Text(6, ofApplication));
    EXPECT_EQ("localhost", Text(139, ofApplication));
    {
        const DebugCapture messages;
        EXPECT_EQ("error 53", Text(0x5D37C003, ofMachine));
        EXPECT_TRUE(messages.Has(2, "DoQXTargetProperty : Deprecated property 0x5d37c003"));
        EXPECT_EQ("error 1028", Text(0x5D37C00C, ofMachine));
    }
    const auto known = GetContextConfig(application->context);
    const auto ofOther = [&](VectorRequest& request) {
        request.options &= ~uint32_t{kLocalRequest};
        return ofMachine(request);
    };
    EXPECT_EQ("localhost", Text(0x5D37C001, ofOther));
    ContextConfig closed = *known;
    closed.appPropertiesEnabled = false;
    SetContextConfig(application->context, closed);
    EXPECT_EQ("error 1032", Text(0x5D37C001, ofOther));
    EXPECT_EQ("localhost", Text(0x5D37C001, ofMachine));
    SetContextConfig(application->context, *known);
    EXPECT_EQ(0, CloseTargetRef(machine));
    EXPECT_EQ(1055, CloseTargetRef(machine));
    EXPECT_EQ("error 1055", Text(0x5D37C000, ofMachine));
}

TEST_F(AppContextMethodsTest, ProgramsAskForNumbers) {
    const auto access = [&](uint32_t id, uint32_t flags, int32_t value, const TDImpPtr& type = GetInt32TDR()) {
        PropEntry entry;
        entry.id = id;
        entry.flags = flags;
        entry.type = type;
        entry.data = &value;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        EXPECT_EQ(0, application->AppAttrVector(application->selfRefnum, request));
        return std::pair(request.error, value);
    };
    const auto ask = [&](uint32_t id) {
        const auto [err, value] = access(id, PropEntry::kRead, 0);
        EXPECT_EQ(0, err) << id;
        return value;
    };
    constexpr uint32_t kFormat = 137, kImages = 272, kPlacesForImages = 276, kCloneOption = 253;
    EXPECT_EQ(4, ask(kFormat));
    Put("BigSavingsFormat=binary3\n");
    EXPECT_EQ(5, ask(kFormat)) << "the form in which panels are saved";

    ASSERT_EQ(0, InitImageTable(20));
    const int32_t before = ask(kImages);
    int32_t image = 0;
    EXPECT_EQ(0, ICreateIconFamily(&image));
    EXPECT_EQ(before + 1, ask(kImages));
    EXPECT_GE(ask(kPlacesForImages), before + 1);
    IRelease(image);
    EXPECT_EQ(1, access(kCloneOption, PropEntry::kRead, 0).first);

    constexpr uint32_t kHidesAlerts = 54, kHidesQuestions = 100;
    for (const uint32_t id : {kHidesAlerts, kHidesQuestions}) {
        EXPECT_EQ(0, ask(id));
        for (const int32_t hides : {1, 0}) {
            EXPECT_EQ(0, access(id, 0, hides).first);
            EXPECT_EQ(hides, ask(id));
        }
    }

    constexpr uint32_t kNeverShrinksBuffers = 281, kUsesMasterPointerPool = 283;
    for (const int32_t on : {1, 0}) {
        for (const uint32_t id : {kNeverShrinksBuffers, kUsesMasterPointerPool}) {
            EXPECT_EQ(0, access(id, 0, on, GetBooleanTDR()).first);
            EXPECT_EQ(std::pair(MgErr{0}, on), access(id, PropEntry::kRead, 0, GetBooleanTDR()));
        }
        EXPECT_EQ(on, GetNeverShrinkBuffers());
        EXPECT_EQ(on, GetUseMasterPointerPool());
    }
}

TEST_F(AppContextMethodsTest, TextsAndPathsInTheSettingsFileCount) {
    Put("nativeUI=none\ndigestKey=mine\nserver.tcp.logFile=/logs/a.txt\nserver.web.configFile=/web/b.conf\n");
    EXPECT_EQ(43, InitNativeDesktop());

    AutoDSHandle<LStrHandle> text, key;
    EXPECT_EQ(0, StdStringToLStrHandleSafe("a", text.Var()));
    EXPECT_EQ(0, StdStringToLStrHandleSafe("mine", key.Var()));
    EXPECT_EQ(0, GetMD5Digest(text.Get(), key.Get()));
    EXPECT_EQ("\x0c\xc1\x75\xb9\xc0\xf1\xb6\xa8\x31\xc3\x99\xe2\x69\x77\x26\x61", LStrHandleToStdString(key.Get()));

    PathRef log;
    EXPECT_EQ(0, GetTCPServerService()->Acquire());
    GetTSLogFile(&log);
    EXPECT_EQ("/logs/a.txt", log.ToString());
    GetTCPServerService()->Release();

    EXPECT_EQ(0, GetWebServerService()->Acquire());
    EXPECT_EQ("/web/b.conf", GetWebServerSettings()->configFile.ToString());
    GetWebServerService()->Release();
}

TEST_F(AppContextMethodsTest, ProgramsFindFilesOfTheirMachine) {
    const std::string file = folder.Write("a1.vi", "");
    const uint32_t machine = NewTargetRef(*application);
    QXLocalValue wanted(GetPathTDR()), found(GetPathTDR()), folders(MakeArrayTD(1, GetPathTDR()).Canonical());
    EXPECT_EQ(0, PathRef("a*.vi", PathRefFormatUnix()).CopyToPath(static_cast<Path*>(wanted.data)));
    uint8_t elsewhere = 0;
    const auto find = [&] {
        CalledMethod request(0x5D37C003, {{found.type, found.data},
                                          {wanted.type, wanted.data},
                                          {GetBooleanTDR(), &elsewhere},
                                          {folders.type, folders.data}});
        return application->TargetDoMethod(machine, request);
    };
    EXPECT_EQ(7, find());
    PathRef more(folder.Path().string(), PathRefFormatUnix());
    EXPECT_EQ(0, GivePaths(folders, {&more}));
    EXPECT_EQ(0, find());
    EXPECT_EQ(file, PathRef(*static_cast<Path*>(found.data)).ToString(PathRefFormatUnix()));
    EXPECT_EQ(0, CloseTargetRef(machine));
}

TEST_F(AppContextMethodsTest, ProgramsSayWhichMachinesMayCome) {
    const uint64_t context = application->context;
    const auto write = [&](const std::vector<std::string>& texts) {
        QXLocalValue list(MakeArrayTD(1, GetStringTDR()).Canonical());
        EXPECT_EQ(0, list.SetArraySize(int32_t(texts.size())));
        for (size_t i = 0; i < texts.size(); i++) list.Element(int32_t(i)).SetString(texts[i]);
        PropEntry entry;
        entry.id = 26;
        entry.flags = 0;
        entry.type = list.type;
        entry.data = list.data;
        VectorRequest request;
        request.entries = &entry;
        request.count = 1;
        EXPECT_EQ(0, application->AppAttrVector(application->selfRefnum, request));
        return request.error;
    };
    const std::vector<std::string> usual = GetContextConfig(context)->tcpAccess, wanted = {"+*", "-10.0.0.*"};
    EXPECT_EQ(1, write({"+*", "10.0.0.1"})) << "it neither allows nor forbids";
    EXPECT_EQ(usual, GetContextConfig(context)->tcpAccess);
    EXPECT_EQ(0, write(wanted));
    EXPECT_EQ(wanted, GetContextConfig(context)->tcpAccess);
    EXPECT_NE(std::string::npos, ConfigTest::Text().find("-10.0.0.*"));
    EXPECT_EQ(0, write(usual));
    EXPECT_EQ(std::string::npos, ConfigTest::Text().find("server.tcp.access"));
}

TEST_F(AppContextMethodsTest, ProgramsMakeContexts) {
    constexpr uint32_t kNew = 2069, kRelease = 2148;
    QXLocalValue name(GetStringTDR()), settings(GetPathTDR());
    EXPECT_EQ(0, name.SetString("Bench"));
    EXPECT_EQ(0, PathRef(PathRef::kAbsolute).CopyToPath(static_cast<Path*>(settings.data))) << "it has none";
    uint32_t refnum = 0;
    int32_t options = 0;
    uint8_t noHold = 0;
    const std::vector<MethodParameter> parameters = {{GetUInt32TDR(), &refnum},
                                                     {GetStringTDR(), name.data},
                                                     {GetPathTDR(), settings.data},
                                                     {GetInt32TDR(), &options},
                                                     {GetBooleanTDR(), &noHold}};
    ASSERT_EQ(0, Call(kNew, parameters));
    const Held<AppRefCore> made = ResolveQXAppRef(refnum);
    ASSERT_TRUE(made);
    const uint64_t context = made->context;
    const uint32_t first = refnum;  // failed calls clear it
    EXPECT_TRUE(QXContext::Find(context)->IsPrivate());
    EXPECT_EQ(1426, Call(kNew, parameters));
    options = kApplyChanges_ReaderContext | kApplyChanges_NoParticipation;
    EXPECT_EQ(1, Call(kNew, parameters));
    EXPECT_EQ(0, made->ReleaseAppRef(first));
    WMainLoop(false);
    EXPECT_TRUE(QXContext::Find(context));
    application = made;
    EXPECT_EQ(0, Call(kRelease, {{GetInt32TDR(), &options}}));
    EXPECT_EQ(0, options);
    application = ApplicationOf(GetMainContextNumber());
    ASSERT_EQ(0, Call(kNew, parameters)) << "its name is free at once";
    EXPECT_FALSE(QXContext::Find(context));
    application = ResolveQXAppRef(refnum);
    ASSERT_TRUE(application);
    const uint64_t second = application->context;
    EXPECT_EQ(0, application->ReleaseAppRef(refnum));
    EXPECT_EQ(0, Call(kRelease, {{GetInt32TDR(), &options}}));
    WMainLoop(false);
    EXPECT_FALSE(QXContext::Find(second));
}

TEST_F(AppContextMethodsTest, ProgramsAskWhetherAVIFitsACall) {
    const auto pane = [](uint32_t terminals) {
        const TDImpPtr function = MakeEmptyFunctionTD();
        for (uint32_t i = 0; i < terminals; i++) {
            function.AppendEltTD(GetInt32TDR());
            AppendFunctionPtabEntry(function, 0);
        }
        return function.Canonical();
    };
    QxVariant expected, target, *const given[] = {&expected, &target};
    QXLocalValue why(GetStringTDR());
    for (const uint32_t terminals : {2, 3}) {
        EXPECT_EQ(0, expected.SetContents(static_cast<const void*>(nullptr), pane(2)));
        EXPECT_EQ(0, target.SetContents(static_cast<const void*>(nullptr), pane(terminals)));
        uint8_t fits = 2;
        EXPECT_EQ(0, Call(2392, {{},
                                 {GetBooleanTDR(), &fits},
                                 {GetStringTDR(), why.data},
                                 {GetVariantTDR(), const_cast<QxVariant**>(&given[0])},
                                 {GetVariantTDR(), const_cast<QxVariant**>(&given[1])}}));
        EXPECT_EQ(terminals == 2, fits);
    }
    std::string text;
    EXPECT_EQ(0, why.GetString(&text));
    EXPECT_EQ("The target function is incompatible, the number of terminals has changed", text);
}

TEST_F(AppContextMethodsTest, ProgramsKeepValuesWithAContext) {
    constexpr uint32_t kGet = 2139, kSet = 2140, kClear = 2141;
    QXLocalValue name(GetStringTDR());
    EXPECT_EQ(0, name.SetString("speed"));
    QxVariant* value = QxVariant::Create();
    QxVariant* answer = nullptr;
    int32_t number = 12;
    uint8_t isThere = 0;
    EXPECT_EQ(0, value->SetContents(&number, GetInt32TDR()));
    const std::vector<MethodParameter> get = {
        {GetBooleanTDR(), &isThere}, {GetStringTDR(), name.data}, {GetVariantTDR(), &answer}};
    EXPECT_EQ(1, Call(kGet, get));
    EXPECT_EQ(0, Call(kSet, {{GetBooleanTDR(), &isThere}, {GetStringTDR(), name.data}, {GetVariantTDR(), &value}}));
    EXPECT_EQ(0, Call(kGet, get));
    number = 0;
    EXPECT_TRUE(isThere && answer && !answer->GetContents(&number, GetInt32TDR()));
    EXPECT_EQ(12, number);
    EXPECT_EQ(0, Call(kClear, {{GetInt32TDR(), &number}}));
    EXPECT_EQ(1, number);
    delete answer;
    delete value;
}

TEST_F(AppContextMethodsTest, ToolsTraceAContextByItsName) {
    const TestContext context(kDebuggedWithoutRequest);
    QXLocalValue name(GetStringTDR()), json(GetStringTDR()), traces(GetTraceMasterClusterArrayTDR());
    EXPECT_EQ(0, name.SetString("This machine/" + context->GetName()));
    EXPECT_EQ(0, json.SetString(R"({"VIEvents": true})"));
    const QXLocalValue options(GetTraceOptionsTDR());
    uint8_t on = 1, is = 0;
    const MethodParameter none = {{}, nullptr}, its = {GetStringTDR(), name.data}, yes = {GetBooleanTDR(), &on};
    EXPECT_EQ(0, Call(2310, {none, {traces.type, traces.data}}));
    EXPECT_EQ(0, traces.ArrayElementCount());
    EXPECT_EQ(1, Call(2372, {none, its, yes})) << "it has never been traced";
    EXPECT_EQ(0, Call(2309, {none, its, yes, {options.type, options.data}}));
    EXPECT_EQ(0, Call(2326, {{GetBooleanTDR(), &is}, its}));
    EXPECT_EQ(1, is);
    EXPECT_EQ(0, Call(2372, {none, its, yes}));
    EXPECT_EQ(0, Call(2458, {none, its, {GetStringTDR(), json.data}}));
    EXPECT_EQ(0, Call(2310, {none, {traces.type, traces.data}}));
    ASSERT_EQ(1, traces.ArrayElementCount());
    std::string told;
    EXPECT_EQ(0, traces.Element(0).Element(0).GetString(&told));
    EXPECT_EQ(context->GetName(), told.substr(told.find('/') + 1));
    on = 0;
    EXPECT_EQ(0, Call(2309, {none, its, yes}));
    EXPECT_FALSE(KWT::IsEnabled(context));
    EXPECT_EQ(0, name.SetString("nobody"));
    EXPECT_EQ(1, Call(2309, {none, its, yes}));
}

}  // namespace
