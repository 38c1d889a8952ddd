#include "pki/x509/Ocsp.h"

#include <algorithm>

#include "core/LogBase.h"
#include "crypto/asn1/AsnOid.h"
#include "crypto/asn1/DerReader.h"
#include "crypto/hash/HashDispatch.h"
#include "json/api/JsonObject.h"
#include "pki/x509/DerText.h"
#include "pki/x509/SignatureAlgorithm.h"

namespace quarvel {

namespace {

constexpr const char* basicResponseOid = "1.3.6.1.5.5.7.48.1.1";
constexpr const char* nonceOid = "1.3.6.1.5.5.7.48.1.2";
constexpr const char* ocspSigningOid = "1.3.6.1.5.5.7.3.9";

using Bytes = std::span<const uint8_t>;

// What the reply says of one certificate.
struct Answer {
    StringBuffer hashOid;
    DerElement nameHash, keyHash, serial, thisUpdate, nextUpdate, revocationTime;
    int status = ocspUnknown;
    int reason = 0;

    bool read(DerReader parts) {
        DerReader id, algorithm, revocation, tagged;
        DerElement oid, state, code;
        if (!parts.enter(DerTag::sequence, id) || !id.enter(DerTag::sequence, algorithm) ||
            !algorithm.next(DerTag::oid, oid) || !oidToDotted(oid.content, hashOid) ||
            !id.next(DerTag::octetString, nameHash) || !id.next(DerTag::octetString, keyHash) ||
            !id.next(DerTag::integer, serial) || !parts.next(state) || !parts.next(thisUpdate))
            return false;
        status = state.tag & 0x1F;
        if (status == ocspRevoked) {
            revocation = DerReader(state.content);
            if (!revocation.next(revocationTime)) return false;
            if (revocation.enter(DerTag::contextConstructed(0), tagged) && tagged.next(DerTag::enumerated, code) &&
                code.content.size() == 1)
                reason = code.content[0];
        }
        return !parts.enter(DerTag::contextConstructed(0), tagged) || tagged.next(nextUpdate);
    }
};

// A BasicOCSPResponse
struct Reply {
    DerElement signedPart, algorithm, signature, producedAt, responder;
    std::vector<Answer> answers;
    std::vector<Ref<Certificate>> certificates;
    DerReader extensions;

    bool read(Bytes der, LogBase& log) {
        DerReader parts, body, list, tagged, certificateList;
        DerElement version, answer, certificate;
        if (!DerReader(der).enter(DerTag::sequence, parts) || !parts.next(DerTag::sequence, signedPart) ||
            !parts.next(DerTag::sequence, algorithm) || !parts.next(DerTag::bitString, signature) ||
            signature.content.empty())
            return false;
        body = DerReader(signedPart.content);
        if (!body.optional(DerTag::contextConstructed(0), version) || !body.next(responder) || !body.next(producedAt) ||
            !body.enter(DerTag::sequence, list))
            return false;
        while (!list.atEnd())
            if (!list.next(DerTag::sequence, answer) || !answers.emplace_back().read(DerReader(answer.content)))
                return false;
        if (body.enter(DerTag::contextConstructed(1), tagged) && !tagged.enter(DerTag::sequence, extensions))
            return false;
        if (parts.enter(DerTag::contextConstructed(0), tagged) && tagged.enter(DerTag::sequence, certificateList))
            while (certificateList.next(certificate))
                if (auto read = Certificate::createFromDer(certificate.whole, log))
                    certificates.push_back(std::move(read));
        return true;
    }
};

// The outer envelope. Gives the status, or -1.
int readEnvelope(const DataBuffer& der, DerReader& rest, LogBase& log) {
    DerElement status;
    const auto refuse = [&](const char* why) { return (log.LogError(why), -1); };
    if (der.isEmpty()) return refuse("Invalid OCSP reply (empty)");
    if (!DerReader(der.bytes()).enter(DerTag::sequence, rest)) return refuse("Invalid OCSP reply (invalid ASN.1)");
    if (!rest.next(DerTag::enumerated, status) || status.content.size() != 1)
        return refuse("Invalid OCSPResponseStatus");
    return status.content[0];
}

bool readBody(DerReader rest, StringBuffer& typeOid, DerElement& body, LogBase& log) {
    DerReader tagged, parts;
    DerElement type;
    return (rest.enter(DerTag::contextConstructed(0), tagged) && tagged.enter(DerTag::sequence, parts) &&
            parts.next(DerTag::oid, type) && oidToDotted(type.content, typeOid) &&
            parts.next(DerTag::octetString, body)) ||
           fail(log, "Failed to parse outer ASN.1");
}

// JSON

StringBuffer encoded(const DerElement& value, TextView encoding) {
    StringBuffer text;
    DataBuffer::encodeByName(encoding, value.content.data(), value.content.size(), text);
    return text;
}

void describe(const Answer& answer, size_t index, ClsJsonObject& out, LogBase& log) {
    StringBuffer prefix("response.cert["), hashName;
    prefix.appendInt(int(index));
    prefix.append("].");
    const auto add = [&](const char* name, TextView value) {
        StringBuffer path(prefix);
        path.append(name);
        out.updateString(path, value, log);
    };
    const auto addNumber = [&](const char* name, int value) {
        StringBuffer path(prefix);
        path.append(name);
        out.updateInt(path, value, log);
    };
    add("hashOid", answer.hashOid);
    if (const int hashId = hashOidToId(answer.hashOid)) {
        hashIdToName(hashId, hashName);
        add("hashAlg", hashName);
    }
    add("issuerNameHash", encoded(answer.nameHash, "base64"));
    add("issuerKeyHash", encoded(answer.keyHash, "base64"));
    add("serialNumber", encoded(answer.serial, "hex"));
    addNumber("status", answer.status);
    if (answer.status == ocspRevoked) {
        add("revocationTime", answer.revocationTime.text());
        addNumber("revocationReason", answer.reason);
    }
    add("thisUpdate", answer.thisUpdate.text());
    if (answer.nextUpdate.tag) add("nextUpdate", answer.nextUpdate.text());
}

void describe(const Reply& reply, ClsJsonObject& out, LogBase& log) {
    const bool byKey = reply.responder.tag == DerTag::contextConstructed(2);
    DerElement keyHash;
    out.updateString("response.responderIdChoice", byKey ? "KeyHash" : "Name", log);
    if (byKey && DerReader(reply.responder.content).next(DerTag::octetString, keyHash))
        out.updateString("response.responderKeyHash", encoded(keyHash, "base64"), log);
    out.updateString("response.dateTime", reply.producedAt.text(), log);
    for (size_t i = 0; i < reply.answers.size(); ++i) describe(reply.answers[i], i, out, log);
}

}  // namespace

int parseOcspReply(const DataBuffer& der, ClsJsonObject& out, ExtPtrArrayRc<Certificate>* certificates, LogBase& log) {
    LogContextExitor context(log, "parseOcspReply");
    out.clearJson();
    if (log.isVerbose() && der.getSize() < 8000) log.LogDataBase64("ocspReply", der.getData(), der.getSize());
    DerReader rest;
    const int status = readEnvelope(der, rest, log);
    if (status < 0) return -1;
    out.updateInt("responseStatus", status, log);
    if (status != 0) return status;

    StringBuffer type;
    DerElement body;
    if (!readBody(rest, type, body, log)) return -1;
    out.updateString("responseTypeOid", type, log);
    if (type.equals(basicResponseOid)) {
        Reply reply;
        out.updateString("responseTypeName", "ocspBasic", log);
        if (!reply.read(body.content, log)) {
            log.LogError("Invalid inner OCSP reply (invalid ASN.1)");
            return -1;
        }
        if (certificates) {
            log.LogDataLong("numCerts", int64_t(reply.certificates.size()));
            for (auto& certificate : reply.certificates) certificates->appendRefCounted(certificate);
        }
        describe(reply, out, log);
    }
    log.LogDataLong("retval", status);
    return status;
}

namespace {

bool hashMatches(Bytes data, const DerElement& hash, int hashId) {
    DataBuffer digest;
    doHashToDb(data.data(), data.size(), digest, hashId);
    return std::ranges::equal(digest.bytes(), hash.content);
}

bool isFor(const Answer& answer, const QuarvelX509& certificate, const QuarvelX509& issuer) {
    const int hashId = hashOidToId(answer.hashOid);
    return hashId && std::ranges::equal(answer.serial.content, certificate.serialNumber()) &&
           hashMatches(certificate.issuer().der(), answer.nameHash, hashId) &&
           hashMatches(issuer.publicKeyBits(), answer.keyHash, hashId);
}

bool isSignedBy(const Reply& reply, const Certificate& signer) {
    LogNull quiet;
    SignatureAlgorithm algorithm;
    _qvPublicKey key;
    return algorithm.load(reply.algorithm.whole) && signer.getCertPublicKey(key, quiet) &&
           algorithm.verify(reply.signedPart.whole, reply.signature.content.subspan(1), key, quiet);
}

// The issuer itself, or somebody with a certificate from it for this very purpose.
bool isSignedForIssuer(const Reply& reply, const Certificate& issuer) {
    LogNull quiet;
    if (isSignedBy(reply, issuer)) return true;
    return std::ranges::any_of(reply.certificates, [&](const Ref<Certificate>& each) {
        const QuarvelX509& responder = *each->x509();
        return responder.hasExtendedKeyUsage(ocspSigningOid) && !responder.isExpired(quiet) &&
               responder.isIssuedBy(*issuer.x509(), quiet) && isSignedBy(reply, *each) &&
               responder.verifyCertSignature(*issuer.x509(), quiet);
    });
}

// A reply that was made beforehand has no nonce.
bool isNonceOurs(const Reply& reply, Bytes nonce) {
    DerReader list = reply.extensions, parts;
    DerElement oid, critical, value, inner;
    StringBuffer dotted;
    while (!nonce.empty() && list.enter(DerTag::sequence, parts)) {
        dotted.clear();
        if (!parts.next(DerTag::oid, oid) || !oidToDotted(oid.content, dotted) || !dotted.equals(nonceOid)) continue;
        if (!parts.optional(DerTag::boolean, critical) || !parts.next(DerTag::octetString, value)) return false;
        const bool isWrapped = DerReader(value.content).next(DerTag::octetString, inner);
        return std::ranges::equal(value.content, nonce) || (isWrapped && std::ranges::equal(inner.content, nonce));
    }
    return true;
}

bool isCurrent(const Answer& answer) {
    constexpr int64_t clockDifference = 300;
    FileTime64 now, from, to;
    now.setFromCurrentTime();
    if (!readDerTime(answer.thisUpdate, from) || from.unixSeconds > now.unixSeconds + clockDifference) return false;
    return !answer.nextUpdate.tag ||
           (readDerTime(answer.nextUpdate, to) && to.unixSeconds >= now.unixSeconds - clockDifference);
}

}  // namespace

int checkOcspReply(const DataBuffer& der, const Certificate& certificate, const Certificate& issuer, Bytes nonce,
                   LogBase& log) {
    LogContextExitor context(log, "checkOcspReply");
    const auto refuse = [&](const char* why) { return (log.LogError(why), int(ocspWorthless)); };
    DerReader rest;
    StringBuffer type;
    DerElement body;
    Reply reply;
    const int status = readEnvelope(der, rest, log);
    if (status > 0) log.LogDataLong("responseStatus", status);
    if (status != 0 || !readBody(rest, type, body, log)) return ocspWorthless;
    if (!type.equals(basicResponseOid) || !reply.read(body.content, log))
        return refuse("Invalid inner OCSP reply (invalid ASN.1)");
    const auto answer = std::ranges::find_if(
        reply.answers, [&](const Answer& each) { return isFor(each, *certificate.x509(), *issuer.x509()); });
    if (answer == reply.answers.end()) return refuse("The OCSP reply is for another certificate.");
    if (!isSignedForIssuer(reply, issuer))
        return refuse(
            "The OCSP reply is signed neither by the certificate's issuer nor by a responder that it allows.");
    if (!isNonceOurs(reply, nonce)) return refuse("The OCSP reply answers another request.");
    if (!isCurrent(*answer)) return refuse("The OCSP reply is not valid now.");
    return answer->status <= ocspUnknown ? answer->status : int(ocspUnknown);
}

}  // namespace quarvel
