#pragma once

#include <string>

#include "core/Format.h"
#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/hash/Sha2.h"
#include "crypto/pk/Ed25519.h"
#include "io/SysTime.h"
#include "pki/x509/DistinguishedName.h"

// A certificate as a test wants it, also one that no honest program would make. Keys are Ed25519 and go by name.
struct TestCertificate {
    std::string subject = "CN=leaf", key = "leaf";
    std::string issuer = "CN=root", signer = "root";
    bool isCa = false;
    int pathLength = -1;
    int firstDay = -1, lastDay = 30;  // from today
    int version = 3;
    std::string dnsNames = {};                           // with commas between
    std::string subjectKeyId = {}, authorityKeyId = {};  // in hexadecimal
    uint32_t serial = 1;
    std::string purpose = {};  // the one that it is meant for

    quarvel::DataBuffer der() const;
};

namespace test_certificate {

using namespace quarvel;
using Node = Asn1::Node;

inline void keyPair(const std::string& name, uint8_t seed[32], uint8_t publicKey[32]) {
    Sha256().digestBytes(name.data(), name.size(), seed);
    ed25519KeyPairFromSeed({seed, 32}, std::span<uint8_t, 32>(publicKey, 32));
}

template <class... Parts>
Node sequence(Parts... parts) {
    Node node = Asn1::newSequence();
    (node->appendPart(std::move(parts)), ...);
    return node;
}

inline Node time(int day) {
    // One moment for all, so that a certificate that is made twice is the same.
    static const QuarvelSysTime start = [] {
        QuarvelSysTime time;
        time.getCurrentGmt();
        return time;
    }();
    QuarvelSysTime now = start;
    now.addSeconds(int64_t(day) * 86400);
    StringBuffer text;
    formatToSb(text, "%04d%02d%02d%02d%02d%02dZ", now.year, now.month, now.day, now.hour, now.minute, now.second);
    return Asn1::newString(Asn1::Tag::generalizedTime, text);
}

inline Node nameAsn(const std::string& name) {
    LogNull log;
    DataBuffer der;
    dnStringToDer(name, der, log);
    return DecodeToAsn(der.bytes(), nullptr, log);
}

inline Node extension(const char* oid, Node value) {
    LogNull log;
    DataBuffer der;
    value->EncodeToDer(der, log);
    return sequence(Asn1::newOid(oid), Asn1::newOctetString(der.bytes()));
}

inline Node extensions(const TestCertificate& plan) {
    Node list = Asn1::newSequence();
    if (plan.isCa) {
        Node constraints = sequence(Asn1::newBoolean(true));
        if (plan.pathLength >= 0) constraints->appendPart(Asn1::newInteger(uint32_t(plan.pathLength)));
        list->appendPart(extension("2.5.29.19", std::move(constraints)));
    }
    if (!plan.purpose.empty()) list->appendPart(extension("2.5.29.37", sequence(Asn1::newOid(TextView(plan.purpose)))));
    DataBuffer id;
    if (!plan.subjectKeyId.empty() && StringBuffer::hexDecodeToDb(plan.subjectKeyId, id))
        list->appendPart(extension("2.5.29.14", Asn1::newOctetString(id.bytes())));
    id.clear();
    if (!plan.authorityKeyId.empty() && StringBuffer::hexDecodeToDb(plan.authorityKeyId, id))
        list->appendPart(extension("2.5.29.35", sequence(Asn1::newContextPrimitive(0, id.bytes()))));
    Node names = Asn1::newSequence();
    for (size_t at = 0; at < plan.dnsNames.size();) {
        const std::string name = plan.dnsNames.substr(at, plan.dnsNames.find(',', at) - at);
        names->appendPart(Asn1::newContextPrimitive(2, {reinterpret_cast<const uint8_t*>(name.data()), name.size()}));
        at += name.size() + 1;
    }
    if (names->numAsnParts()) list->appendPart(extension("2.5.29.17", std::move(names)));
    return list;
}

}  // namespace test_certificate

inline quarvel::DataBuffer TestCertificate::der() const {
    using namespace test_certificate;
    LogNull log;
    uint8_t seed[32], publicKey[32], signature[64];
    const auto algorithm = [] { return sequence(Asn1::newOid("1.3.101.112")); };
    keyPair(key, seed, publicKey);
    Node body = Asn1::newSequence();
    if (version > 1) {
        Node tagged = Asn1::newContextConstructed(0);
        tagged->appendPart(Asn1::newInteger(uint32_t(version - 1)));
        body->appendPart(std::move(tagged));
    }
    body->appendPart(Asn1::newInteger(serial));
    body->appendPart(algorithm());
    body->appendPart(nameAsn(issuer));
    body->appendPart(sequence(time(firstDay), time(lastDay)));
    body->appendPart(nameAsn(subject));
    body->appendPart(sequence(algorithm(), Asn1::newBitString(publicKey)));
    if (Node list = extensions(*this); version > 2 && list->numAsnParts()) {
        Node tagged = Asn1::newContextConstructed(3);
        tagged->appendPart(std::move(list));
        body->appendPart(std::move(tagged));
    }
    DataBuffer toSign, der;
    body->EncodeToDer(toSign, log);
    keyPair(signer, seed, publicKey);
    ed25519Sign(toSign.bytes(), seed, publicKey, signature);
    sequence(std::move(body), algorithm(), Asn1::newBitString(signature))->EncodeToDer(der, log);
    return der;
}
