#pragma once

#include "Program.h"
#include "TempFolder.h"
#include "pki/cms/Cades.h"
#include "pki/cms/Pkcs7.h"
#include "pki/x509/CertificateFile.h"

// Messages and certificates that openssl makes and judges, in a folder of their own.
class CmsFixture : public TempFolder {
protected:
    using Certificates = std::vector<quarvel::Ref<quarvel::Certificate>>;

    // What it prints, then how it ended.
    std::string openssl(const std::string& arguments) {
        return runProgram("sh -c 'cd " + folder + " && openssl " + arguments + " 2>&1; echo exit=$?'");
    }
    bool succeeds(const std::string& arguments) {
        const std::string output = openssl(arguments);
        const bool good = output.ends_with("exit=0\n");
        if (!good) lastOutput = output;
        return good;
    }

    // name.pem and name.key. Without an authority the certificate is its own.
    void issue(const std::string& name, const std::string& keyOptions = "-newkey rsa:2048",
               const std::string& options = "", const std::string& authority = "") {
        ASSERT_TRUE(succeeds("req -x509 " + keyOptions + " -nodes -subj /C=DE/ST=Hessen/O=Example/CN=" + name +
                             " -keyout " + name + ".key -out " + name + ".pem " + options +
                             (authority.empty() ? "" : " -CA " + authority + ".pem -CAkey " + authority + ".key")))
            << lastOutput;
    }
    // With its private key, where that is there.
    quarvel::Ref<quarvel::Certificate> load(const std::string& name) {
        quarvel::CertificateFile file;
        if (!file.loadFile(folder + name + ".pem", nullptr, log)) return nullptr;
        quarvel::_qvPublicKey key;
        if (const std::string pem = read(name + ".key"); !pem.empty() && key.loadPem(pem, nullptr, true, log))
            file.primary()->setPrivateKey(key, log);
        return file.primary();
    }
    quarvel::DataBuffer bytes(const std::string& name) {
        quarvel::DataBuffer data;
        EXPECT_TRUE(data.loadFileUtf8(folder + name, log)) << name;
        return data;
    }

    std::string lastOutput;
};
