#include "network/connectTLS.h"

#include <sys/socket.h>

#include <algorithm>

#include "NetFixture.h"
#include "TLSFixture.h"
#include "network/QXSSLAPI.h"
#include "qxrt/ExternalCode.h"

namespace {

class TLSThreadTest : public NetThreadTest {
protected:
    static MgErr End(MgErr err, Ended* ended) { return err == kErrInProgress ? ended->Wait().err : err; }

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
        {"unknown authority", false, true, "lab.example", kErrTLSUntrusted},
        {"unknown authority, which the caller allows", false, false, "lab.example", 0},
        {"trusted, by its address", true, true, "10.1.2.3", 0},
        {"another address", true, true, "10.1.2.4", kErrTLSWrongHost},
        {"another name", true, true, "other.example", kErrTLSWrongHost},
        {"another name is never allowed", false, false, "other.example", kErrTLSWrongHost},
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
            EXPECT_EQ(kErrTLSAlreadySecure, NCTLSStart(client, clientConf, 0, nullptr, true, nullptr, 0, nullptr));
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

// Instruments keep the certificates that they were made with: keys of 1024 bits, and signatures with SHA-1.
TEST_F(TLSThreadTest, DevicesWithOldCertificatesPassUnlessTheCallerChecksThem) {
    const std::string in = "cd " + identity.folder.Path().string() + " && ";
    ASSERT_EQ(0, std::system((in + "(openssl req -x509 -newkey rsa:1024 -nodes -keyout short.pem -out itself.pem"
                                   " -subj /CN=old.example && openssl req -new -key key.pem -out request.pem"
                                   " -subj /CN=old.example && openssl x509 -req -in request.pem -sha1 -CA cert.pem"
                                   " -CAkey key.pem -CAcreateserial -out sha1.pem) 2>openssl.log")
                                 .c_str()))
        << identity.folder.Read("openssl.log");
    const struct {
        const char *key, *certificate;
        bool verify;
        MgErr expected;
    } cases[] = {{"short.pem", "itself.pem", false, 0},
                 {"short.pem", "itself.pem", true, kErrTLSUntrusted},
                 {"key.pem", "sha1.pem", true, kErrTLSWeakDigest}};
    const uint32_t trusting = identity.Configuration(false, true);
    for (const auto& c : cases) {
        FILE* const device = popen((in + "exec timeout 20 openssl s_server -4 -accept 0 -naccept 1 -www -key " + c.key +
                                    " -cert " + c.certificate + " -cipher ALL:@SECLEVEL=0 2>&1")
                                       .c_str(),
                                   "r");
        ASSERT_TRUE(device);
        int port = 0;
        for (char line[200]; !port && fgets(line, sizeof line, device);) sscanf(line, "ACCEPT 0.0.0.0:%d", &port);
        const NCAddr remote = At(static_cast<uint16_t>(port));
        uint32_t client = 0;
        EXPECT_EQ(0, NCConnectSync(nullptr, &remote, 20000, &client));
        Ended started;
        const MgErr start =
            NCTLSStart(client, trusting, 20000, nullptr, c.verify, Ended::Done, started.Refcon(), nullptr);
        EXPECT_EQ(c.expected, End(start, &started)) << c.certificate << c.verify;
        NCClose(client);
        pclose(device);
    }
}

TEST_F(TLSThreadTest, WhatIsRefused) {
    uint32_t client, server, open = 0;
    Connect(&client, &server);
    const uint32_t keyless = identity.Configuration(false, false);
    EXPECT_EQ(kErrTLSFinalized, NCTLSConfAddCACert(keyless, &(*identity.certificates)->elt[0]));
    EXPECT_EQ(kErrTLSNoPrivateKey, NCTLSAccept(server, keyless, 0, false, nullptr, 0, nullptr));
    EXPECT_EQ("64:", Read(server, 1, kNCReadStandard));  // not in the clear either
    EXPECT_EQ(kErrBadArg, NCTLSStart(client, 0, 0, nullptr, true, nullptr, 0, nullptr));
    ASSERT_EQ(0, NCTLSConfCreate(&open, 0));
    EXPECT_EQ(kErrTLSNotFinalized, NCTLSStart(client, open, 0, nullptr, true, nullptr, 0, nullptr));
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

// Both ends with the default settings; the results of the client and the server.
class SecuredThreadTest : public TLSThreadTest {
protected:
    std::pair<MgErr, MgErr> Secure(uint32_t clientConf, uint32_t serverConf, bool serverVerifies) {
        Ended accepted, started;
        const MgErr accept =
            NCTLSAccept(server, serverConf, 20000, serverVerifies, Ended::Done, accepted.Refcon(), nullptr);
        const MgErr start =
            NCTLSStart(client, clientConf, 20000, nullptr, true, Ended::Done, started.Refcon(), nullptr);
        const MgErr clientResult = End(start, &started);
        return {clientResult, End(accept, &accepted)};
    }
    uint32_t client = 0, server = 0;
};

TEST_F(SecuredThreadTest, AServerCanAskWhoTheClientIs) {
    const struct {
        bool hasKey, trusts;
        MgErr expected;
    } cases[] = {{true, true, 0}, {false, true, kErrTLSUntrusted}, {true, false, kErrTLSUntrusted}};
    for (const auto& c : cases) {
        Connect(&client, &server);
        const uint32_t serverConf = identity.Configuration(true, c.trusts);
        EXPECT_EQ(c.expected, Secure(identity.Configuration(c.hasKey, true), serverConf, true).second)
            << c.hasKey << c.trusts;
        NCClose(client);
        NCClose(server);
    }
}

TEST_F(SecuredThreadTest, AWriteThatRanOutOfTimeGoesOnWithTheSameBytesOnly) {
    Connect(&client, &server);
    ASSERT_EQ(std::pair(0, 0), Secure(identity.Configuration(false, true), identity.Configuration(true, false), false));
    std::string text(20000000, '?'), received(text.size(), '?');
    for (size_t i = 0; i < text.size(); i++) text[i] = static_cast<char>(i * 7 + i / 251);
    auto size = static_cast<uint32_t>(text.size());
    ASSERT_EQ(kErrNetTimeout, NCWriteSync(client, text.data(), &size, 50));
    EXPECT_EQ(kErrConnectionAborted, Write(client, std::string(100000, 'x')));
    Ended read;
    auto wanted = static_cast<uint32_t>(text.size());
    ASSERT_EQ(kErrInProgress,
              NCRead2(server, received.data(), &wanted, 20000, Ended::Done, read.Refcon(), kNCReadStandard));
    EXPECT_EQ(0, Write(client, text.substr(size)));
    EXPECT_EQ(0, read.Wait().err);
    EXPECT_TRUE(text == received);
    EXPECT_EQ(0, NCClose(server));
    MgErr err = 0;
    for (int i = 0; i < 1000 && !err; i++) err = Write(client, "nobody is there");
    EXPECT_EQ(kErrConnectionClosed, err);
    EXPECT_EQ(0, NCClose(client));
}

TEST_F(SecuredThreadTest, PeersLearnThatNothingWasCutOff) {
    Connect(&client, &server);
    ASSERT_EQ(std::pair(0, 0), Secure(identity.Configuration(false, true), identity.Configuration(true, false), false));
    EXPECT_EQ(0, NCClose(server));
    int32_t descriptor;
    ASSERT_EQ(0, NCGetRawNetObject(client, &descriptor));
    constexpr uint8_t kAlert = 21;
    uint8_t record[100] = {};
    for (int i = 0; i < 2000 && recv(descriptor, record, sizeof record, 0) < 0; i++) ThSleep(1);
    EXPECT_EQ(kAlert, record[0]);
    EXPECT_EQ(0, NCClose(client));
}

TEST_F(SecuredThreadTest, WhatWasWrittenArrivesAlsoWhenARequestWasNeverRead) {
    Connect(&client, &server);
    ASSERT_EQ(std::pair(0, 0), Secure(identity.Configuration(false, true), identity.Configuration(true, false), false));
    EXPECT_EQ(0, Write(client, "a request that nobody reads"));
    const std::string block(1 << 20, 'x');
    size_t written = 0, received = 0;
    for (MgErr err = 0; !err;) {  // as much as the system takes
        auto size = static_cast<uint32_t>(block.size());
        err = NCWriteSync(server, block.data(), &size, 0);
        written += size;
    }
    EXPECT_EQ(0, NCClose(server));
    for (std::string got = "x"; got[0] == 'x'; received += static_cast<size_t>(std::ranges::count(got, 'x')))
        got = Read(client, 50000, kNCReadImmediate);
    EXPECT_EQ(written, received);
    EXPECT_EQ(0, NCClose(client));
}

TEST_F(TLSThreadTest, KeysWithPasswords) {
    const std::string command = "cd " + identity.folder.Path().string() +
                                " && openssl pkcs8 -topk8 -iter 1 -in key.pem -passout pass:secret -out locked.pem"
                                " && openssl pkcs8 -topk8 -iter 1 -in key.pem -passout pass:secret -outform DER"
                                " -out locked.der";
    ASSERT_EQ(0, std::system(command.c_str()));
    const struct {
        const char* file;
        TLSFileFormat format;
    } files[] = {{"locked.pem", kTLSFormatPEM}, {"locked.der", kTLSFormatDER}};
    for (const auto& file : files) {
        Path path = identity.PathOf(file.file);
        LongText right("secret"), key;
        EXPECT_NE(0, TLSReadPrivateKeyFile(path, file.format, nullptr, key.Var())) << file.file;
        for (int guess = 0; guess < 300; guess++) {
            LongText wrong(std::to_string(guess));
            ASSERT_EQ(-715059, TLSReadPrivateKeyFile(path, file.format, wrong.Var(), key.Var())) << file.file << guess;
        }
        EXPECT_FALSE(key);
        EXPECT_EQ(0, TLSReadPrivateKeyFile(path, file.format, right.Var(), key.Var())) << file.file;
        EXPECT_EQ(identity.key.Str(), key.Str()) << file.file;
        FDestroyPath(&path);
    }
}

TEST_F(TLSThreadTest, TheFirstNegativeErrorOfAQueueStays) {
    ExtLib_t* library = nullptr;
    void (*begin)() = nullptr;
    void (*set)(int library, int reason, const char* format, ...) = nullptr;
    ASSERT_EQ(0, LoadExternalLib("libssl.so.3", &library, nullptr));
    ASSERT_EQ(0, LoadExternalFunc("ERR_new", library, reinterpret_cast<ExtProc*>(&begin)));
    ASSERT_EQ(0, LoadExternalFunc("ERR_set_error", library, reinterpret_cast<ExtProc*>(&set)));
    constexpr int kSystem = 2, kPEM = 9, kX509 = 11;
    const struct {
        std::vector<std::pair<int, int>> queue;
        MgErr expected;
    } cases[] = {{{}, 0},
                 {{{kX509, 105}, {kPEM, 100}}, -715018},
                 {{{kPEM, 100}, {kX509, 105}}, -715018},
                 {{{kPEM, 100}, {kX509, 101}}, 74},
                 {{{kSystem, ECONNREFUSED}}, kErrConnectionRefused},
                 {{{kPEM, 118}}, kErrGeneric}};
    for (const auto& c : cases) {
        for (const auto& [from, reason] : c.queue) {
            begin();
            set(from, reason, nullptr);
        }
        EXPECT_EQ(c.expected, DecodeOpenSSLErrors());
    }
    UnloadExternalLib(library);
    EXPECT_STREQ("(null cert)", TLSCertSigAlgName(nullptr));
}

}  // namespace
