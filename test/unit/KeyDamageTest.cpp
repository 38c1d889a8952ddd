#include <gtest/gtest.h>

#include <random>

#include "core/Logger.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/AsnXml.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/PuttyKey.h"
#include "crypto/pk/SshKeyFiles.h"

using namespace quarvel;

// Cut and changed in every way, a key file is refused or read, never more. The sanitizers watch.
TEST(KeyDamage, NoFileBreaksItsReader) {
    LogNull log;
    std::vector<DataBuffer> files;
    const auto add = [&](auto write) {
        StringBuffer text;
        EXPECT_TRUE(write(text));
        files.emplace_back().appendSb(text);
    };
    for (int kind : {_qvPublicKey::ecc, _qvPublicKey::ed25519}) {
        _qvPublicKey key;
        SecretBytes der;
        if (kind == _qvPublicKey::ed25519) {
            ASSERT_TRUE(key.loadEd25519({}, std::vector<uint8_t>(32, 7), log));
        } else {
            key.initNewKey(kind);
            ASSERT_TRUE(key.eccKey()->loadEccPrivateRaw(std::vector<uint8_t>(32, 7), false, log));
            add([&](StringBuffer& out) { return key.toPrivKeyXml(out, log); });
            add([&](StringBuffer& out) { return key.toPrivKeyJwk(out, log); });
        }
        add([&](StringBuffer& out) { return writePuttyKey(key, "", "a comment", out, log); });
        add([&](StringBuffer& out) { return writeOpenSshPrivateKey(key, "", out, {}, log); });
        add([&](StringBuffer& out) { return writeOpenSshPublicKey(key, "a comment", out, log); });
        add([&](StringBuffer& out) { return writeRfc4716PublicKey(key, "a comment", out, log); });
        ASSERT_TRUE(key.toPrivKeyDer(false, der, log));
        files.emplace_back().appendDb(der);
        ASSERT_TRUE(key.toPubKeyDer(false, der, log));
        files.emplace_back().appendDb(der);
    }
    std::mt19937 random(1);
    for (const DataBuffer& file : files) {
        _qvPublicKey key;
        EXPECT_TRUE(key.loadAnyFormat(file, log));
        for (int i = 0; i < 300; ++i) {
            DataBuffer damaged(file);
            StringBuffer xml;
            if (i % 3 == 0) damaged.shorten(random() % damaged.getSize());
            for (int changes = i % 3; changes > 0; --changes)
                damaged.getData()[random() % damaged.getSize()] = uint8_t(random());
            key.loadAnyFormat(damaged, "password", log);
            der_to_xml(damaged.bytes(), xml, nullptr, log);
        }
    }
}
