/*
 * Checks how replies of a service locator are judged, how text is escaped for a request, and how
 * services are looked up, published and deleted. The reply tests call the parsing and escaping
 * functions directly. The thread tests run the blocking calls against a LocatorForTests, which
 * gives prepared answers and notes the requests it got. Services registered between Acquire and
 * Release of the interface service are deleted by that Release, so the order of the requests is
 * part of what is tested.
 */
#include "network/svcloc_interface.h"

#include <gtest/gtest.h>

#include "DebugCapture.h"
#include "FuzzTexts.h"
#include "LocatorForTests.h"
#include "mgcore/Settings.h"
#include "network/NetFixture.h"

namespace {

const std::string kOK = "HTTP/1.0 200 OK\r\nServer: x\r\n\r\n";

// A reply passes with status 200, well-formed headers, a blank line and some body. Another
// readable status, such as 404, gives 1510, and a malformed or empty reply gives 1509. The body is
// filled in on failure too; without a blank line it is the whole reply.
TEST(ServiceLocatorReplyTest, OnlyWholeOnesCount) {
    const struct {
        std::string reply;
        MgErr err;
        std::string body;
    } cases[] = {
        {kOK + "Port=80\r\n", 0, "Port=80\r\n"},
        {"HTTP/1.0 404 Not found\r\n\r\nno", 1510, "no"},
        {kOK, 1509, ""},
        {"", 1509, ""},
        {"no http\r\n\r\nx", 1509, "x"},
        {"HTTP/1.0 2x0 OK\r\n\r\nx", 1509, "x"},
        {"HTTP/1.0  OK\r\n\r\nx", 1509, "x"},
        {"HTTP/1.0 200 OK\r\nno colon\r\n\r\nx", 1509, "x"},
        {"HTTP/1.0 200 OK\r\nServer: x", 1509, "HTTP/1.0 200 OK\r\nServer: x"},
    };
    for (const auto& c : cases) {
        std::string body;
        EXPECT_EQ(c.err, CheckLocatorReply(c.reply, &body)) << c.reply;
        EXPECT_EQ(c.body, body);
    }
    // The length 16 is given because of the zero byte in the middle, at which a plain C string
    // would end after six bytes.
    EXPECT_EQ("a%20b%3dc%e9%00-_.!~*'()", EscapeForURI(std::string("a b=c\xE9\0-_.!~*'()", 16)));
}

using ServiceLocatorThreadTest = NetThreadTest;

TEST_F(ServiceLocatorThreadTest, PortsOfServices) {
    // Lines without a usable number are passed over, so "port=abc" does not hide the 77 after it,
    // and keys match in either case. 70000 does not fit 16 bits, and "transport" does not count as
    // "port"; both give 1511.
    const struct {
        std::string answer;
        MgErr err;
        uint16_t port;
    } cases[] = {
        {kOK + "Port=8080\r\n", 0, 8080},           {kOK + "hello\r\nport=abc\r\nMAPPING=77", 0, 77},
        {kOK + "port=70000\r\n", 1511, 0},          {kOK + "transport=5\r\n", 1511, 0},
        {"HTTP/1.0 500 No\r\n\r\nport=5", 1510, 0}, {std::string(100000, 'x'), 1509, 0},
    };
    for (const auto& c : cases) {
        LocatorForTests locator({c.answer});
        // Starts as 9, so that the 0 expected after a failure must have been written by the call.
        uint16_t port = 9;
        EXPECT_EQ(c.err, SvcLocUtil_GetServicePortBlocking(kLoopback, "/a/b", &port, 20000)) << c.answer.substr(0, 99);
        EXPECT_EQ(c.port, port);
        EXPECT_EQ("GET a%2fb?", locator.Requests().at(0));
    }
    uint16_t port;
    // The locators of the loop are gone by now. With no time to wait the call reports a timeout,
    // with enough time the refused connection.
    EXPECT_EQ(kErrNetTimeout, SvcLocUtil_GetServicePortBlocking(kLoopback, "a", &port, 0));
    EXPECT_EQ(kErrConnectionRefused, SvcLocUtil_GetServicePortBlocking(kLoopback, "a", &port, 20000));
}

TEST_F(ServiceLocatorThreadTest, ServicesGoWithTheProcess) {
    SetSetting("serviceLocatorTimeout", 20000);
    // Tests before this one may have registered services, after which the process does not clear up at its start again.
    ASSERT_EQ(0, GetServLocInterfaceService()->Acquire());
    GetServLocInterfaceService()->Release();
    LocatorForTests locator(std::vector<std::string>(8, kOK + "done"));
    ASSERT_EQ(0, GetServLocInterfaceService()->Acquire());
    EXPECT_EQ(0, SvcLocUtil_RegisterServiceBlocking(kLoopback, "srv", 3363, 20000));
    EXPECT_EQ(0, SvcLocUtil_RemoveServiceBlocking(kLoopback, "srv", 20000, false));
    EXPECT_EQ(kErrGeneric, SvcLocUtil_RemoveServiceBlocking(kLoopback, "srv", 20000, false));
    EXPECT_EQ(0, SvcLocUtil_RegisterServiceBlocking(kLoopback, "left", 1, 20000));
    // This name is remembered without being published here. Release deletes it at the locator as
    // well, but reports nothing about it.
    EXPECT_EQ(0, ServLocRememberRegisteredServiceName("theirs"));
    const DebugCapture reports;
    GetServLocInterfaceService()->Release();
    EXPECT_TRUE(reports.Has(kDPrintf,
                            "Service \"left\" was unregistered from Service Locator during clean up. User "
                            "should have explicitly called unregister."));
    EXPECT_FALSE(reports.Has(kDPrintf,
                             "Service \"theirs\" was unregistered from Service Locator during clean up. User "
                             "should have explicitly called unregister."));
    // The last requests may still be under way when Release returns, so this waits until all eight
    // have come.
    for (int ms = 0; ms < 20000 && locator.Requests().size() < 8; ms++) ThSleep(1);
    SetSetting("serviceLocatorTimeout", 500);
    const std::vector<std::string> requests = locator.Requests();
    const std::string tree = "GET deletetree?Zuldan%2fQarnix%2fqxrt_tests%2f22.0";
    ASSERT_EQ(8u, requests.size());
    EXPECT_EQ(tree, requests[0]);
    // The published value is itself an escaped HTTP reply. Its Content-Length of 11 is the nine
    // characters of "Port=3363" and the line end.
    EXPECT_EQ(
        "GET publish?srv=HTTP%2f1.0%20200%20OK%0d%0aServer%3a%20Service%20Locator%0d%0aPragma%3a%20no-cache%0d%0a"
        "Connection%3a%20Close%0d%0aContent-Length%3a%2011%0d%0aContent-Type%3a%20text%2fhtml%0d%0a%0d%0a"
        "Port%3d3363%0d%0a",
        requests[1]);
    EXPECT_EQ("GET delete?srv", requests[2]);
    EXPECT_EQ(tree, requests[5]);
    EXPECT_EQ("GET delete?left", requests[6]);
    EXPECT_EQ("GET delete?theirs", requests[7]);
}

TEST(ServiceLocatorReplyTest, FuzzedOnesDoNoHarm) {
    const std::string sound = kOK + "Port=80\r\n";
    Fuzz(3000, [&](FuzzRandom& random) {
        const std::string reply = Rearranged(sound, "\r\n: ", random);
        std::string body;
        // An error is fine for a rearranged reply; if it is accepted, the body must be a tail of
        // it.
        EXPECT_TRUE(CheckLocatorReply(reply, &body) || reply.ends_with(body)) << reply;
        // Escaping makes at most three characters of one byte.
        EXPECT_GE(3 * reply.size(), EscapeForURI(reply).size());
    });
}

}  // namespace
