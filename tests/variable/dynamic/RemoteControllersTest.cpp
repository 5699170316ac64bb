// Programs configure the I/O of another controller, whose web service is played here.
#include <cstring>
#include <functional>

#include "AppTexts.h"
#include "ConfigFixture.h"
#include "FuzzTexts.h"
#include "Texts.h"
#include "data/StartWaveforms.h"
#include "data/TDComponentService.h"
#include "execsupp/RefObjList.h"
#include "mgcore/OccurrenceManager.h"
#include "mgcore/ServiceRegistry.h"
#include "mgcore/ThThread.h"
#include "objmgr/SessionKinds.h"
#include "qxrt/DynamicVariables.h"
#include "tdcore/SharedTDs.h"
#include "tdcore/TDCluster.h"
#include "tdcore/TDOther.h"
#include "tdcore/Values.h"
#include "typedesc/DSTM.h"
#include "typedesc/Table.h"
#include "variable/Status.h"
#include "variable/URL.h"
#include "variable/VariableManager.h"
#include "variable/dynamic/IOProxy.h"
#include "variable/dynamic/RemoteConfiguration.h"
#include "wuq_shared/HttpClient.h"
#include "wuq_shared/HttpLibraries.h"
#include "wuq_shared/TextEncoding.h"

namespace {

using namespace zd::variable;
using namespace zd::variable::dynamic;

// Keeps the options, by their numbers without the kind, and lets the test answer.
const std::string kHttpCode = std::string(kUnusedHttpCode) + R"(
    #include <string.h>
    void* options[256];
    long status;
    int (*serve)(void** options, long* status);
    char headers[4096];
    void* curl_easy_init(void) { return options; }
    int zdcurl_easy_setopt(void* easy, int id, va_list args) { options[id % 10000] = va_arg(args, void*); return 0; }
    int curl_easy_perform(void* easy) { return serve(options, &status); }
    int zdcurl_easy_getinfo(void* easy, int id, va_list args) { *va_arg(args, long*) = status; return 0; }
    void curl_easy_cleanup(void* easy) {}
    void* curl_slist_append(void* list, const char* text) {
        if (!list) headers[0] = 0;
        strcat(strcat(headers, text), "\n");
        return headers;
    }
    void curl_slist_free_all(void* list) {}
)";

// What the library was asked to send, gathered from its options so that tests can compare it.
struct Request {
    std::string url, method, headers, body;
};
// The result is that of curl_easy_perform, where 0 is success; the status is the one of HTTP. {7}
// therefore means that no connection was made, while {0, 404} is an answer.
struct Reply {
    int32_t result = 0;
    long status = 200;
    std::string body = {}, headers = {};
};
// Global because the library calls a plain function, which can't carry a test along. Tests replace
// it to play other services.
std::function<Reply(const Request&)> gServe;

// Called from curl_easy_perform of the library built above. Options are found at their number
// modulo 10000, so the URL, 10002 in libcurl, is at 2.
int Serve(void** options, long* status) {
    const auto text = [&](int32_t option) {
        return std::string(options[option] ? static_cast<char*>(options[option]) : "");
    };
    // The headers aren't a real list here: the library joins them into one text with a line break
    // after each.
    Request request = {text(2), text(36), text(23), {}};
    // A method named explicitly, such as DELETE, wins. Otherwise an upload is a PUT.
    if (request.method.empty()) request.method = options[46] ? "PUT" : options[47] ? "POST" : "GET";
    if (request.method == "POST") request.body = text(15);
    using MoveProc = size_t (*)(void*, size_t, size_t, void*);
    if (request.method == "PUT") {
        char part[100];
        // Bodies of PUT are pulled in pieces of up to 100 bytes until the callback returns 0, and
        // the sum must be the size that was announced.
        while (const size_t count = reinterpret_cast<MoveProc>(options[12])(part, 1, sizeof part, options[9]))
            request.body.append(part, count);
        EXPECT_EQ(reinterpret_cast<size_t>(options[14]), request.body.size());
    }
    Reply reply = gServe(request);
    *status = reply.status;
    const auto give = [&](int32_t proc, int32_t data, std::string& bytes) {
        // A callback that takes fewer bytes than it was given refuses them. This is how a limit on
        // the size of answers takes effect.
        return reinterpret_cast<MoveProc>(options[proc])(bytes.data(), 1, bytes.size(), options[data]) == bytes.size();
    };
    // Headers go first, as in libcurl, and the body isn't offered once they were refused. 23 is
    // libcurl's code for a failed write.
    return give(79, 29, reply.headers) && give(11, 1, reply.body) ? reply.result : 23;
}

class RemoteControllersThreadTest : public ConfigTest {
protected:
    RemoteControllersThreadTest() {
        EXPECT_EQ(0, GetThThreadService()->Acquire());
        EXPECT_EQ(0, GetOccurrenceManagerService()->Acquire());
        EXPECT_EQ(0, GetVariableService()->Acquire());
        // Connects the built library with this program. It has to be done before the first
        // request.
        m_http.Variable<int (*)(void**, long*)>("serve") = Serve;
        gServe = [this](const Request& request) { return Answer(request); };
    }
    ~RemoteControllersThreadTest() override {
        GetVariableService()->Release();
        GetOccurrenceManagerService()->Release();
        GetThThreadService()->Release();
        // The services are released before this, while the library and gServe can still answer a
        // last request. gServe is emptied at the end, as its function refers to this fixture.
        zd::pemso::UnloadHttpClientLibrary();
        gServe = nullptr;
    }

    // A controller whose service is at port 8080, and knows one variable.
    Reply Answer(const Request& request) {
        const std::string service = "http://rio1:8080/zd_variable_ioremconf/";
        // Requests to the known service are logged by their path alone, others with the whole URL,
        // so the log shows who was asked and in what order.
        log += request.method + ' ' + request.url.substr(request.url.starts_with(service) ? service.size() : 0) + '\n';
        last = request;
        // The first question goes to port 3580, and the answer names the port of the web service.
        if (request.url.starts_with("http://rio1:3580/")) return {0, 200, "http=8080\r\n"};
        // Libcurl's code for a host that can't be resolved.
        if (!request.url.starts_with(service)) return {6};
        const std::string path = request.url.substr(service.size());
        // Answers are fields that each end with a tab, and the first is a result code.
        if (path == "version") return {0, 200, "0\t1\t1\tIOVariable;77;\tx\t16777216\t"};
        if (path == "class/Variable") return {0, 200, "0\tIOVariable\t" + Base64("zd.var.io://rio1/Mod1/AI0") + '\t'};
        if (path == "ioobjectproxied") return {0, 200, "0\tsession5\t"};
        if (path == "properties/session5") return {0, 200, "0\t" + properties};
        if (path == "method/session5") return {0, 200, "0\t0\t" + method};
        if (path == "session5") return {0, 200, "0\t"};
        // A path that isn't known gives an error page without any code in it.
        return {0, 500, "<html>broken"};
    }
    static std::string Base64(const std::string& text) {
        return zd::pemso::Base64Encode({text.data(), static_cast<uint32_t>(text.size())}).CStr();
    }

    StartTypes m_types;
    StartWaveforms m_waveforms;
    std::string log, properties, method;
    Request last;
    // Both libraries exist before the constructor's body runs, which needs m_http.
    const BuiltLibrary m_tls{folder, kTlsLibrary, kTlsCode}, m_http{folder, kHttpLibrary, kHttpCode};
};

// Keeps the services for object classes acquired for as long as a test needs them. The application
// path is set before they start, and they are released in reverse order before it is reset.
struct ObjectClasses {
    ObjectClasses() {
        MGSetAppPath((BuiltFolder() + "qxrt").c_str());
        for (IServiceObject* const service : {GetTDComponentService(), GetRefObjListService(), GetObjMgrService()})
            EXPECT_EQ(0, service->Acquire());
    }
    ~ObjectClasses() {
        for (IServiceObject* const service : {GetObjMgrService(), GetRefObjListService(), GetTDComponentService()})
            service->Release();
        MGSetAppPath(nullptr);
    }
    const AppTexts texts;
};

// The record refers to its texts by their offsets from its own start, so they have to lie in the
// same block as the record.
struct Classes {
    ClassRecord record = {};
    char name[16] = "Variable", family[16] = "Remote Things";
};

TEST_F(RemoteControllersThreadTest, AProgramConfiguresAnotherController) {
    const ObjectClasses registered;
    Classes classes;
    classes.record.name = offsetof(Classes, name);
    classes.record.family = offsetof(Classes, family);
    classes.record.kind = kRefnumUserDefinedTag;
    const TDOMIdImpPtr variable = MakeSesnKindId(kRefnumUserDefinedTag, classes.family, classes.name);
    SesnKindInfo info;
    info.SetLibrary("things.so");
    info.procs[kProcOpen] = "OpenThing";
    ASSERT_EQ(0, GMDefineKindClass(variable, info));
    // Lamp is derived from the class that the program asks for, and the controller has to hear of
    // it, too.
    ASSERT_EQ(0, GMDefineKindClass(MakeSesnKindId(kRefnumUserDefinedTag, classes.family, "Lamp"), info, {variable}));
    LongText tag("zd.var.io://rio1/Mod1/AI0"), leaf, resolved, name("AI0");
    uint32_t context = 0, isRemote = 0;
    ASSERT_EQ(0, zd_variable_dynamic_TagLeafClassForTag(tag.Var(), "Variable", &context, leaf.Var(), resolved.Var(),
                                                        &isRemote, &classes, nullptr));
    EXPECT_EQ("IOVariable", leaf.Str());
    EXPECT_EQ("zd.var.io://rio1/Mod1/AI0", resolved.Str());
    // The URL names another host, so it counts as remote and the questions in the log below are
    // sent: first the port, then the version, then the classes.
    EXPECT_EQ(1u, isRemote);
    EXPECT_EQ(
        "GET http://rio1:3580/Zuldan/Web%20Servers/ZD%20System%20Web%20Server/http\nGET version\nPUT class/Variable\n",
        log);
    EXPECT_NE(std::string::npos, last.body.find("Lamp;things.so;OpenThing;")) << last.body;

    log.clear();
    // The method's name contains a line break on purpose. The check of the headers expects two
    // spaces in its place, so the name stays one header line instead of starting a second.
    const VariableRemoteMethod call = {{"Qarnix", "Open\r\nx-evil: 1", 1, 1, "IOVariable", {}, nullptr}, 0, 0, 1};
    uint64_t refnum = 0;
    ASSERT_EQ(0, zd_variable_dynamic_IOVariable_TagOpenProxied(name.Var(), leaf.Var(), resolved.Var(), &call, &refnum));
    EXPECT_NE(std::string::npos, last.headers.find("x-zd-func-name: Open  x-evil: 1\n")) << last.headers;
    const auto proxy = static_cast<uint32_t>(refnum);

    DSTM types;
    uint32_t textType, parameterType;
    ASSERT_EQ(0, types.AddTD(GetStringTDR(), 0, &textType));
    const TDImpPtr parameters = (MakeClusterTD() << MakePtrToTD(GetInt32TDR()) << GetInt32TDR()).Canonical();
    ASSERT_EQ(0, types.AddTD(parameters, 0, &parameterType));
    std::string url;
    // Seen from the controller the variable is on localhost. The program needs the controller's
    // name there, so the first localhost becomes rio1 while the second, which is part of the path,
    // stays.
    LongText answer("zd.var.io://localhost/localhost/AI0");
    const uint32_t version = 16777216;
    ASSERT_EQ(0, ValueToHexText(GetStringTDR(), version, answer.Var(), &url));
    properties = url + "\t0\t";
    VariableAttributeRequest request = {0, 9, 0, textType, answer.Var(), 7, 0};
    // The & must arrive as %26, or the rest of this text would be read as another field of the
    // form.
    const LongText source("a&argc=9");
    const LStrHandle sourceText = source.Get();
    EXPECT_EQ(
        0, zd_variable_dynamic_VariableObject_TagBatchProxied(proxy, &types, 0, &sourceText, 1, &request, &call.call));
    EXPECT_EQ("zd.var.io://rio1/localhost/AI0", answer.Str());
    EXPECT_TRUE(last.body.starts_with("errStr=a%26argc=9&ignoreErrors=0&argc=1&funcName0=")) << last.body;
    // A text of length 0 has no host to replace and must come through as an empty text.
    properties = "00000000\t0\t";  // no URL
    EXPECT_EQ(
        0, zd_variable_dynamic_VariableObject_TagBatchProxied(proxy, &types, 0, &sourceText, 1, &request, &call.call));
    EXPECT_EQ("", answer.Str());
    // The field with the property's code is missing. The call fails as a whole, and the request
    // gets the same code.
    properties = url + "\t";
    EXPECT_EQ(-356006,
              zd_variable_dynamic_VariableObject_TagBatchProxied(proxy, &types, 0, nullptr, 1, &request, &call.call));
    EXPECT_EQ(-356006, request.result);

    int32_t number = 1;
    method = "0000002a\t";
    // Each entry is as wide as a pointer, which fits a cluster of a pointer and a number. The
    // answer 0000002a is written through the pointer, so number changes from 1 to 42.
    uintptr_t block[] = {reinterpret_cast<uintptr_t>(&number), 5};
    EXPECT_EQ(0,
              zd_variable_dynamic_VariableEngine_InvokeMethodProxied(proxy, 99, &call, block, &types, parameterType));
    EXPECT_EQ(42, number);
    // When it is gone programs see that in the method's own code, too, and open nothing more there.
    const auto serve = std::exchange(gServe, [](const Request&) { return Reply{7}; });
    uint32_t withCode = 0;
    ASSERT_EQ(0,
              types.AddTD((MakeClusterTD() << GetInt32TDR() << MakePtrToTD(GetInt32TDR())).Canonical(), 0, &withCode));
    int32_t code = 0;
    // Here the number comes first, and the pointer begins behind its padding, in the second entry.
    // The method's code is returned through it.
    uintptr_t failing[] = {5, reinterpret_cast<uintptr_t>(&code)};
    // Expects less than 0, as these failures have negative codes.
    EXPECT_GT(0, zd_variable_dynamic_VariableEngine_InvokeMethodProxied(proxy, 99, &call, failing, &types, withCode));
    EXPECT_GT(0, code);
    uint64_t other = 0;
    EXPECT_GT(0,
              zd_variable_dynamic_IOVariableEngine_TagOpenProxied(name.Var(), LongText("IOVariableEngine").Var(),
                                                                  LongText("zd.var.io://rio1").Var(), &call, &other));
    zd_variable_dynamic_VariableEngine_TagCloseProxied(static_cast<uint32_t>(other), &call.call);
    gServe = serve;

    EXPECT_EQ(0, zd_variable_dynamic_VariableObject_TagCloseProxied(proxy, &call.call));
    EXPECT_EQ("DELETE", last.method);
    // The first close has ended the proxy, so the second finds nothing.
    EXPECT_EQ(1, zd_variable_dynamic_VariableObject_TagCloseProxied(proxy, &call.call));
}

TEST_F(RemoteControllersThreadTest, FailuresOfServicesHaveCodes) {
    // Two answers are played for each host, one to the question for the port and one to that for
    // the version, together with the code that must come out.
    struct Case {
        const char* host;
        Reply discovery, version;
        int32_t code;
    };
    const Reply found = {0, 200, "http=80\r\n"};
    // Each case has its own host, since a port once found is remembered by host. The number in
    // front of a body decides, even with status 500, as in case h; without one an HTTP error gives
    // -356004. Status 200 with too few fields gives -356006. In case d digits are followed by
    // other characters, so it isn't a port. Case k is one byte longer than 64 MiB and is refused.
    // The last host is in brackets, which must stay in the URL.
    const Case cases[] = {
        {"a", {7}, {}, -356005},
        {"b", {0, 200, ""}, {}, -356004},
        {"c", {0, 200, "no port\r\n"}, {}, -356031},
        {"d", {0, 200, "http=80@e\r\n"}, {}, -356031},
        {"f", found, {0, 404, "nothing"}, -356004},
        {"g", found, {0, 500, "<html>"}, -356004},
        {"h", found, {0, 500, "-356008\t"}, -356008},
        {"i", found, {0, 200, ""}, -356006},
        {"j", found, {0, 200, "0\t"}, -356006},
        {"o", found, {0, 200, "-7\r\n"}, -7},
        {"k", found, {0, 200, std::string((64 << 20) + 1, '0')}, 2},
        {"[::1:2]", found, {0, 200, "-5\t"}, -5},
    };
    for (const Case& one : cases) {
        std::string url;
        gServe = [&](const Request& request) {
            // Keeps the latest URL, so that the check at the end sees the host as it was really
            // asked.
            url = request.url;
            return url.find(":3580/") != std::string::npos ? one.discovery : one.version;
        };
        Status status;
        URL::Ptr parsed =
            ParseURL(NarrowString((std::string("zd.var.io://") + one.host + "/x").c_str()), nullptr, &status);
        ASSERT_TRUE(parsed) << one.host;
        IOObjectProxied proxy(std::move(parsed), nullptr);
        proxy.GetVersion(nullptr, &status);
        EXPECT_EQ(one.code, status.code) << one.host;
        EXPECT_TRUE(url.starts_with(std::string("http://") + one.host + ':')) << url;
    }
    // It starts again while programs use it, and its service gets another port.
    const auto version = [] {
        Status status;
        ControllerService("m", nullptr).Send(ControllerService::kGet, "version", {}, {}, nullptr, &status);
        return status.code;
    };
    int port = 80;
    gServe = [&](const Request& request) {
        if (request.url.find(":3580/") != std::string::npos)
            return Reply{0, 200, "http=" + std::to_string(port) + "\r\n"};
        // Only the current port answers; at another one no connection is made.
        return request.url.find(':' + std::to_string(port) + '/') == std::string::npos ? Reply{7}
                                                                                       : Reply{0, 200, "0\t"};
    };
    EXPECT_EQ(0, version());
    // Stays alive during the restart, so that what is known about the controller can be compared
    // before and after.
    const ControllerService open("m", nullptr);
    open.SetNegotiatedVersion(7);
    port = 81;
    // The remembered port 80 is tried and fails. That makes the service forget it, so the next
    // call asks for the port again and finds 81. The negotiated version survives both.
    EXPECT_EQ(-356005, version());
    EXPECT_EQ(7u, open.GetNegotiatedVersion());
    EXPECT_EQ(0, version());
    EXPECT_EQ(7u, open.GetNegotiatedVersion());
    // The program doesn't want to wait any more.
    uint32_t wait = 0;
    gServe = [&](const Request& request) {
        if (request.url.find(":3580/") != std::string::npos) return found;
        // Set while the request is under way, as a program would do it. 42 is libcurl's code for a
        // transfer that a callback has stopped.
        wait = 1;
        return Reply{42};
    };
    Status status;
    const ControllerService service("l", &wait);
    // Giving up is no failure: the text is empty and the code stays 0.
    EXPECT_EQ("", service.Send(ControllerService::kGet, "version", {}, {}, &wait, &status));
    EXPECT_EQ(1u, wait);
    EXPECT_EQ(0, status.code);
}

// Goes the whole way from looking up a class to closing the proxy with answers that are partly
// damaged. Results are mostly ignored; the calls have to return and leave memory intact.
TEST_F(RemoteControllersThreadTest, FuzzedServicesDoNoHarm) {
    const ObjectClasses registered;
    Classes classes;
    classes.record.name = offsetof(Classes, name);
    classes.record.family = offsetof(Classes, family);
    classes.record.kind = kRefnumUserDefinedTag;
    DSTM types;
    uint32_t textType, parameterType;
    ASSERT_EQ(0, types.AddTD(GetStringTDR(), 0, &textType));
    ASSERT_EQ(0, types.AddTD((MakeClusterTD() << MakePtrToTD(GetInt32TDR()) << GetInt32TDR()).Canonical(), 0,
                             &parameterType));
    LongText url("zd.var.io://localhost/localhost/AI0");
    // Correct answers for properties and methods are prepared first, so that only the random
    // changes below make them wrong.
    ASSERT_EQ(0, ValueToHexText(GetStringTDR(), 16777216, url.Var(), &properties));
    properties += "\t0\t";
    method = "0000002a\t";
    uint32_t opened = 0;
    const uint32_t all = Fuzz(400, [&](FuzzRandom& random) {
        // Answer appends to the log, which would otherwise grow with each round.
        log.clear();
        gServe = [&](const Request& request) {
            Reply reply = Answer(request);
            // About one answer in four has its fields rearranged at tabs and semicolons, and one
            // in 16 gets an error status.
            if (random() % 4 == 0) reply.body = Rearranged(reply.body, "\t;", random);
            if (random() % 16 == 0) reply.status = 500;
            return reply;
        };
        LongText tag("zd.var.io://rio1/Mod1/AI0"), leaf, resolved, name("AI0"), answer("x");
        uint32_t context = 0, isRemote = 0;
        zd_variable_dynamic_TagLeafClassForTag(tag.Var(), "Variable", &context, leaf.Var(), resolved.Var(), &isRemote,
                                               &classes, nullptr);
        const VariableRemoteMethod call = {{"Qarnix", "Open", 1, 1, "IOVariable", {}, nullptr}, 0, 0, 1};
        uint64_t refnum = 0;
        // Uses a fixed class and the original URL instead of what the lookup returned, so opening
        // is tried even when the lookup failed.
        if (zd_variable_dynamic_IOVariable_TagOpenProxied(name.Var(), LongText("IOVariable").Var(), tag.Var(), &call,
                                                          &refnum))
            return;
        opened++;
        const auto proxy = static_cast<uint32_t>(refnum);
        VariableAttributeRequest request = {0, 9, 0, textType, answer.Var(), 7, 0};
        zd_variable_dynamic_VariableObject_TagBatchProxied(proxy, &types, 0, nullptr, 1, &request, &call.call);
        int32_t number = 1;
        uintptr_t block[] = {reinterpret_cast<uintptr_t>(&number), 5};
        zd_variable_dynamic_VariableEngine_InvokeMethodProxied(proxy, 99, &call, block, &types, parameterType);
        zd_variable_dynamic_VariableObject_TagCloseProxied(proxy, &call.call);
    });
    // Guards the test itself: if hardly any round got past opening, the calls behind it would go
    // untested. With 400 rounds more than 50 must succeed.
    EXPECT_LT(all / 8, opened);
}

}  // namespace
