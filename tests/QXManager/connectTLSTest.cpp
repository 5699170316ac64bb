/*
 * Makes TLS connections between two connected endpoints and checks which peers the client accepts
 * and which calls are refused before a handshake. The fixture has the openssl program write a key
 * and a self-signed certificate, and loads both. Configurations are created, filled and finalized
 * in that order, because a finalized one takes no more certificates and an unfinalized one can't
 * start a connection. The tests then start both ends, wait for the results through Ended, and
 * compare what the two ends read and report.
 */
#include "QXManager/connectTLS.h"

#include <cstdlib>

#include "NetFixture.h"
#include "Texts.h"

namespace {

class TLSThreadTest : public NetThreadTest {
protected:
    TLSThreadTest() {
        // The certificate signs itself, so the same one can be the server's identity and, in a
        // client's configuration, the authority that vouches for it. The messages of openssl go to
        // a file, which is shown if the command fails.
        const std::string command = "cd " + folder.Path().string() +
                                    " && openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2"
                                    " -keyout key.pem -out cert.pem -subj /CN=lab.example"
                                    " -addext subjectAltName=DNS:lab.example 2>openssl.log";
        EXPECT_EQ(0, std::system(command.c_str())) << folder.Read("openssl.log");
        EXPECT_EQ(0, ReadCertificates("cert.pem", &certificates));
        Path path = PathOf("key.pem");
        EXPECT_EQ(0, TLSReadPrivateKeyFile(path, kTLSFormatPEM, nullptr, key.Var()));
        FDestroyPath(&path);
    }
    ~TLSThreadTest() override { LStrArraySetSize(&certificates, 0); }
    Path PathOf(const std::string& name) {
        Path path = nullptr;
        EXPECT_EQ(0, FFileSystemCStrToPath((folder / name).c_str(), &path));
        return path;
    }
    MgErr ReadCertificates(const std::string& name, LStrArrayHandle* out) {
        Path path = PathOf(name);
        const MgErr err = TLSReadCertificateFile(path, kTLSFormatPEM, out);
        FDestroyPath(&path);
        return err;
    }
    uint32_t Configuration(bool hasKey, bool trusts) {
        uint32_t made = 0;
        EXPECT_EQ(0, NCTLSConfCreate(&made, 0));
        // A step that isn't asked for counts as 0, so one kind of check serves all four
        // combinations. Both additions must come before NCTLSConfFinalize, after which they are
        // refused with kTLSFinalized.
        EXPECT_EQ(0, hasKey ? NCTLSConfAddPrivateKey(&made, key.Var(), &certificates) : 0);
        EXPECT_EQ(0, trusts ? NCTLSConfAddCACert(made, &(*certificates)->elt[0]) : 0);
        EXPECT_EQ(0, NCTLSConfFinalize(&made));
        return made;
    }
    // A call that answers kNCInProgress gives its result later through Ended. Any other answer is
    // the result itself, and there is nothing to wait for.
    static MgErr End(MgErr err, Ended* ended) { return err == kNCInProgress ? ended->Wait().err : err; }

    LongText key;
    LStrArrayHandle certificates = nullptr;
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
    const uint32_t serverConf = Configuration(true, false);
    for (const auto& c : cases) {
        const uint32_t clientConf = Configuration(false, c.trusts);
        uint32_t client, server;
        Connect(&client, &server);
        Ended accepted, started;
        LongText host(c.host);
        LStrArrayHandle chain = nullptr;
        // Both ends are started before either is waited for, since a handshake needs messages from
        // both. Waiting for the server first would hold up the client that it waits for.
        const MgErr accept = NCTLSAccept(server, serverConf, 20000, false, Ended::Done, accepted.Refcon(), nullptr);
        const MgErr start =
            NCTLSStart(client, clientConf, 20000, host.Var(), c.verify, Ended::Done, started.Refcon(), &chain);
        EXPECT_EQ(c.expected, End(start, &started)) << c.what;
        // The server is expected to succeed in all five cases, as the refusal is the client's own
        // decision.
        EXPECT_EQ(0, End(accept, &accepted)) << c.what;
        if (!c.expected) {
            uint8_t isSecure = 0;
            EXPECT_EQ(0, NCTLSIsSecure(client, &isSecure));
            EXPECT_TRUE(isSecure);
            EXPECT_EQ(StrOf((*certificates)->elt[0]), chain ? StrOf((*chain)->elt[0]) : "none");
            EXPECT_EQ(kTLSAlreadySecure, NCTLSStart(client, clientConf, 0, nullptr, true, nullptr, 0, nullptr));
            // A TLS record carries at most 16384 bytes of text, so these 100003 bytes take at
            // least seven. Reads of 100000, 1 and 2 bytes then empty the stream.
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
    const uint32_t keyless = Configuration(false, false);
    EXPECT_EQ(kTLSFinalized, NCTLSConfAddCACert(keyless, &(*certificates)->elt[0]));
    EXPECT_EQ(kTLSNoPrivateKey, NCTLSAccept(server, keyless, 0, false, nullptr, 0, nullptr));
    EXPECT_EQ("64:", Read(server, 1, kNCReadStandard));  // not in the clear either
    EXPECT_EQ(kErrBadArg, NCTLSStart(client, 0, 0, nullptr, true, nullptr, 0, nullptr));
    ASSERT_EQ(0, NCTLSConfCreate(&open, 0));
    EXPECT_EQ(kTLSNotFinalized, NCTLSStart(client, open, 0, nullptr, true, nullptr, 0, nullptr));
    LStrArrayHandle read = nullptr;
    EXPECT_EQ(kErrNotFound, ReadCertificates("missing.pem", &read));
    const std::string one = folder.Read("cert.pem");
    folder.Write("three.pem", one + one + one);
    EXPECT_EQ(0, ReadCertificates("three.pem", &read));
    EXPECT_EQ(3, read ? (*read)->cnt : 0);
    folder.Write("none.pem", "nothing");
    // A file without a certificate is no error, but the handle that held three comes back null.
    EXPECT_EQ(0, ReadCertificates("none.pem", &read));
    EXPECT_EQ(nullptr, read);
}

}  // namespace
