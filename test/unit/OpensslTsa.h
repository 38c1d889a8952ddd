#pragma once

#include <fstream>

#include "CmsFixture.h"
#include "pki/cms/TimestampClient.h"

// A time-stamp authority that is a program beside us: "openssl ts".
class OpensslTsa final : public quarvel::TimestampClient {
public:
    // tsa.pem and tsa.key are in the folder, with the extended key usage "critical,timeStamping".
    explicit OpensslTsa(const std::string& folder) : m_folder(folder) {
        std::ofstream(folder + "tsa.conf")
            << "[tsa]\nserial=" << folder
            << "serial\ncrypto_device=builtin\nsigner_digest=sha512\n"
               "default_policy=1.2.3\ndigests=sha1,sha256,sha512\naccuracy=secs:1\ness_cert_id_alg=sha256\n";
    }

    bool post(const Request& request, quarvel::DataBuffer& reply, const quarvel::_qvIoParams&,
              quarvel::LogBase& log) override {
        return request.der.saveToFileUtf8(m_folder + "query", log) && answer("reply", "", reply);
    }
    quarvel::Ref<quarvel::SystemCerts> certificates() override { return m_store; }

    // The answer to the query that is in the folder; "-token_out" gives the token alone.
    bool answer(const std::string& name, const std::string& options, quarvel::DataBuffer& out) {
        runProgram("sh -c 'cd " + m_folder + " && rm -f " + name +
                   " && openssl ts -reply -config tsa.conf -section tsa " +
                   "-queryfile query -signer tsa.pem -inkey tsa.key " + options + " -out " + name + "'");
        quarvel::LogNull log;
        out.clear();
        return out.loadFileUtf8(m_folder + name, log);
    }

private:
    const std::string m_folder;
    quarvel::Ref<quarvel::SystemCerts> m_store = quarvel::makeRef<quarvel::SystemCerts>();
};
