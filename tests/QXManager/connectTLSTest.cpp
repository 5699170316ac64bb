#include "QXManager/connectTLS.h"

#include "NetFixture.h"
#include "TLSFixture.h"

namespace {

class TLSThreadTest : public NetThreadTest {
protected:
    static MgErr End(MgErr err, Ended* ended) { return err == kNCInProgress ? ended->Wait().err : err; }

    TestIdentity identity;
};

TEST_F(TLSThreadTest, OnlyTheRightPeerIsTalkedTo) {
    const struct {
        const char* what;
        bool trusts, verify;
        std::string host;
        MgErr expected;
    } cases[] = {
        {"trusted and named", true, true, "lab.example", 0},
        {"unknown authority", false, true, "lab.example", kTLSUntrusted},
        {"unknown authority, which the caller allows", false, false, "lab.example", 0},
        {"another name", true, true, "other.example", kTLSWrongHost},
        {"another name is never allowed", false, false, "other.example", kTLSWrongHost},
    };
    const uint32_t serverConf = identity.Configuration(true, false);
    for (const auto& c : cases) {
        const uint32_t clientConf = identity.Configuration(false, c.trusts);
        uint32_t client, server;
        Connect(&client, &server);
        Ended accepted, started;
        LongText host(c.host);
        LStrArrayHandle chain = nullptr;
        const MgErr accept = NCTLSAccept(server, serverConf, 20000, false, Ended::Done, accepted.Refcon(), nullptr);
        const MgErr start =
            NCTLSStart(client, clientConf, 20000, host.Var(), c.verify, Ended::Done, started.Refcon(), &chain);
        EXPECT_EQ(c.expected, End(start, &started)) << c.what;
        EXPECT_EQ(0, End(accept, &accepted)) << c.what;
        if (!c.expected) {
            uint8_t isSecure = 0;
            EXPECT_EQ(0, NCTLSIsSecure(client, &isSecure));
            EXPECT_TRUE(isSecure);
            EXPECT_EQ(StrOf((*identity.certificates)->elt[0]), chain ? StrOf((*chain)->elt[0]) : "none");
            EXPECT_EQ(kTLSAlreadySecure, NCTLSStart(client, clientConf, 0, nullptr, true, nullptr, 0, nullptr));
            const std::string text(100000, 'x');  // several records, read in odd pieces
            EXPECT_EQ(0, Write(client, text + "end"));
            EXPECT_EQ(text, Read(server, 100000, kNCReadStandard));
            EXPECT_EQ("e", Read(server, 1, kNCReadStandard));
            EXPECT_EQ("nd", Read(server, 2, kNCReadStandard));
        }
        NCClose(client);  // the failed one is closed already
        EXPECT_EQ("66:", Read(server, 1, kNCReadStandard)) << c.what;
        EXPECT_EQ(0, NCClose(server));
        LStrArraySetSize(&chain, 0);
        EXPECT_EQ(0, NCTLSConfDestroy(&clientConf));
    }
}

TEST_F(TLSThreadTest, WhatIsRefused) {
    uint32_t client, server, open = 0;
    Connect(&client, &server);
    const uint32_t keyless = identity.Configuration(false, false);
    EXPECT_EQ(kTLSFinalized, NCTLSConfAddCACert(keyless, &(*identity.certificates)->elt[0]));
    EXPECT_EQ(kTLSNoPrivateKey, NCTLSAccept(server, keyless, 0, false, nullptr, 0, nullptr));
    EXPECT_EQ("64:", Read(server, 1, kNCReadStandard));  // not in the clear either
    EXPECT_EQ(kErrBadArg, NCTLSStart(client, 0, 0, nullptr, true, nullptr, 0, nullptr));
    ASSERT_EQ(0, NCTLSConfCreate(&open, 0));
    EXPECT_EQ(kTLSNotFinalized, NCTLSStart(client, open, 0, nullptr, true, nullptr, 0, nullptr));
    LStrArrayHandle read = nullptr;
    EXPECT_EQ(kErrNotFound, identity.ReadCertificates("missing.pem", &read));
    const std::string one = identity.folder.Read("cert.pem");
    identity.folder.Write("three.pem", one + one + one);
    EXPECT_EQ(0, identity.ReadCertificates("three.pem", &read));
    EXPECT_EQ(3, read ? (*read)->cnt : 0);
    identity.folder.Write("none.pem", "nothing");
    EXPECT_EQ(0, identity.ReadCertificates("none.pem", &read));
    EXPECT_EQ(nullptr, read);
}

}  // namespace
