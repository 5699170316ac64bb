// A certificate for "lab.example" that signed itself, made anew for each test.
#pragma once
#include <gtest/gtest.h>

#include <cstdlib>

#include "TempFolder.h"
#include "Texts.h"
#include "network/connectTLS.h"

class TestIdentity {
public:
    TestIdentity() {
        const std::string command = "cd " + folder.Path().string() +
                                    " && openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2"
                                    " -keyout key.pem -out cert.pem -subj /CN=lab.example"
                                    " -addext subjectAltName=DNS:lab.example,IP:10.1.2.3 2>openssl.log";
        EXPECT_EQ(0, std::system(command.c_str())) << folder.Read("openssl.log");
        EXPECT_EQ(0, ReadCertificates("cert.pem", &certificates));
        Path path = PathOf("key.pem");
        EXPECT_EQ(0, TLSReadPrivateKeyFile(path, kTLSFormatPEM, nullptr, key.Var()));
        FDestroyPath(&path);
    }
    ~TestIdentity() { LStrArraySetSize(&certificates, 0); }
    TestIdentity(const TestIdentity&) = delete;
    TestIdentity& operator=(const TestIdentity&) = delete;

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
        EXPECT_EQ(0, hasKey ? NCTLSConfAddPrivateKey(&made, key.Var(), &certificates) : 0);
        EXPECT_EQ(0, trusts ? NCTLSConfAddCACert(made, &(*certificates)->elt[0]) : 0);
        EXPECT_EQ(0, NCTLSConfFinalize(&made));
        return made;
    }

    TempFolder folder;
    LongText key;
    LStrArrayHandle certificates = nullptr;
};
