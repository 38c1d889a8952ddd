#include "compress/Deflate.h"
#include "crypto/random/Random.h"
#include "json/api/JsonObject.h"
#include "pki/x509/CertificateChoice.h"
#include "tokens/minidriver/CardContext.h"

namespace quarvel {

namespace {

std::string certificateFile(int index, bool exchange) {
    char name[8];
    snprintf(name, sizeof name, "%s%02x", exchange ? "kxc" : "ksc", unsigned(index) & 0xFF);
    return name;
}

// What the log says of a certificate's part.
struct PartWords {
    const char *part, *tag, *missing;
};
const PartWords& wordsFor(TextView part) {
    static constexpr PartWords words[] = {
        {"subjectdn_withtags", "appendingSubjectDN", "Cert has no subject DN"},
        {"subjectdn", "appendingSubjectDN", "Cert has no subject DN."},
        {"issuercn", "appendingSerialIssuer", "Cert has no serial number or issuer has no CN."},
        {"serial", "appendingSerial", "Cert has no serial number."},
        {"", "appendingSubjectCN", "Cert has no CN subject part."},
    };
    const StringBuffer name(part);
    return *std::find_if(std::begin(words), std::end(words) - 1,
                         [&](const PartWords& one) { return name.containsNoCase(one.part); });
}

}  // namespace

Ref<Certificate> CardContext::certificateOf(int index, bool exchange, LogBase& log) {
    const std::string file = certificateFile(index, exchange);
    if (const auto known = m_certificates.find(file); known != m_certificates.end()) return known->second;
    LogContextExitor context(log, "getCertFileUncompressed");
    DataBuffer data, der;
    constexpr size_t shortest = 128;
    if (readCardFile("mscp", file, data, log) || data.getSize() < shortest) {
        log.LogError("Failed to get the uncompressed cert file.");
        return nullptr;
    }
    constexpr uint8_t compressed[] = {1, 0};  // behind it two bytes of the length, which tell nothing new
    if (data.beginsWith(compressed, sizeof compressed)) {
        data.removeHead(4);
        if (!inflateDbToDb(data, der, DeflateForm::zlib, 0, nullptr, log)) {
            log.LogError("Failed to zlib inflate the certificate data.");
            return nullptr;
        }
    } else {
        der.takeDb(data);
    }
    auto certificate = Certificate::createFromDer(der.bytes(), log);
    if (certificate)
        m_certificates[file] = certificate;
    else
        log.LogError("Failed to cache the cert file.");
    return certificate;
}

// A certificate that holds the card must not be held by it.
Ref<Certificate> CardContext::linked(const Ref<Certificate>& certificate, int index, bool exchange) {
    auto own = Certificate::createFromX509(certificate->x509());
    own->linkScMinidriver({Ref<MinidriverSession>(this), index, exchange});
    return own;
}

bool CardContext::listCerts(TextView part, std::vector<std::string>& out, LogBase& log) {
    CritSecExitor lock(this);
    out.clear();
    uint32_t result;
    if (!readMap(result, log)) return result == CARD_FILE_NOT_FOUND;
    log.LogDataLong("numContainerMapRecords", m_map.count());
    const PartWords& words = wordsFor(part);
    for (int i = 0; i < m_map.count(); ++i) {
        if (!m_map.isValid(i)) continue;
        for (const bool exchange : {true, false}) {
            LogContextExitor context(log, "addCertToStringTable");
            const auto certificate = certificateOf(i, exchange, log);
            XString text;
            if (!certificate) continue;
            if (getCertificatePart(*certificate, part, text, log)) {
                log.LogDataX(words.tag, text);
                out.emplace_back(text.view());
            } else {
                log.LogError(words.missing);
            }
        }
    }
    return true;
}

Ref<Certificate> CardContext::getCert(int index, TextView keySpec, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "getCert");
    const auto failure = [&](TextView reason) { return (log.LogError(reason), nullptr); };
    if (!readMap(log)) return nullptr;
    StringBuffer wanted(keySpec);
    wanted.trim();
    wanted.toLowerCase();
    log.LogDataLong("keyContainerIndex", index);
    log.LogDataSb("keySpec", wanted);
    log.LogDataLong("numCmapFileRecords", m_map.count());
    const bool onlyExchange = wanted.equals("kex"), onlySignature = wanted.equals("sig");

    const auto find = [&](int i) -> Ref<Certificate> {
        for (const bool exchange : {false, true}) {
            if (exchange ? onlySignature : onlyExchange) continue;
            if ((onlySignature && !m_map.signatureBits(i)) || (onlyExchange && !m_map.exchangeBits(i))) continue;
            if (const auto certificate = certificateOf(i, exchange, log)) return linked(certificate, i, exchange);
        }
        return nullptr;
    };
    const auto hasKey = [&](int i) { return m_map.signatureBits(i) || m_map.exchangeBits(i); };
    if (index < 0) {
        for (int i = 0; i < m_map.count(); ++i)
            if (m_map.isValid(i) && hasKey(i))
                if (auto certificate = find(i)) return certificate;
        return failure("No key container with certificate found.");
    }
    if (index >= m_map.count()) {
        log.LogDataLong("numKeyContainers", m_map.count());
        return failure("keyContainerIndex out of range");
    }
    if (!m_map.isValid(index)) return failure("cmapfile flag indicates this is not a valid container.");
    if (!hasKey(index)) return failure("No keys in the specified key container.");
    if (onlyExchange && !m_map.exchangeBits(index)) return failure("No key-exchange key in this container.");
    if (onlySignature && !m_map.signatureBits(index)) return failure("No signature key in this container.");
    if (auto certificate = find(index)) return certificate;
    if (!onlyExchange && !onlySignature) return failure("No certificates at this container index.");
    log.LogData("certFilename", certificateFile(index, onlyExchange));
    return failure(onlyExchange ? "unable to read the kxc certificate file"
                                : "unable to read the ksc certificate file");
}

Ref<Certificate> CardContext::findCert(TextView part, TextView value, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "findCert");
    std::vector<std::string> files;
    if (!listFiles("mscp", files, log) || !readMap(log)) return nullptr;
    log.LogDataLong("numContainerMapRecords", m_map.count());
    log.LogData("sbPart", part);
    log.LogData("sbPartValue", value);
    for (int i = 0; i < m_map.count(); ++i) {
        if (!m_map.isValid(i)) continue;
        for (const bool exchange : {true, false}) {
            if (std::find(files.begin(), files.end(), certificateFile(i, exchange)) == files.end()) continue;
            const auto certificate = certificateOf(i, exchange, log);
            if (certificate && matchesCertificatePart(*certificate, part, value, log))
                return linked(certificate, i, exchange);
        }
    }
    log.LogError("Not found.");
    return nullptr;
}

bool CardContext::writeCertificate(const std::string& file, const Certificate& certificate, LogBase& log) {
    DataBuffer der, compressed, data;
    certificate.getDer(der);
    if (!deflateDbToDb(der, compressed, DeflateForm::zlib, 6, nullptr, log))
        return fail(log, "Failed to compress the certificate.");
    data.appendTwoBytes(1, 0);
    data.appendUint16LE(uint16_t(der.getSize()));
    data.appendDb(compressed);
    return writeFile("mscp", file, data, log) || fail(log, "Failed to write certificate file.");
}

bool CardContext::importCert(const Certificate& certificate, int index, TextView keySpec, TextView pinId,
                             LogBase& log) {
    CritSecExitor lock(this);
    if (m_cardName.beginsWithUtf8("IDPrime MD", false)) {
        log.LogInfo("Note: To import a certificate for this type of card, first PinAuthenticate with the \"user\" PIN");
        log.LogInfo("Then also PinAuthenticate with the \"3\" Digital Signature PIN");
        log.LogInfo("and pass \"3\" to the PinID (last argument) of this method.");
    }
    log.LogDataBool("pin_authenticated", m_pinAuthenticated);
    if (!certificate.hasPrivateKey(log)) return fail(log, "Certificate does not have a private key.");
    _qvPublicKey key;
    if (!certificate.copyPrivateKeyTo(key, log))
        return fail(log, "Certificate has a private key, but it is not exportable.");
    NewKey made;
    if (!importPrivateKey(index, keySpec, key, pinId, made, log)) return false;

    // The minidriver may have written the list itself.
    if (log.hasOption("NoCmapfileCaching")) m_map.bytes.clear();
    uint32_t result;
    if (!readMap(result, log) && result != CARD_FILE_NOT_FOUND) return false;
    m_map.grow(index + 1);
    if (m_map.name(index).isEmpty() || log.hasOption("GenNewContainerGuid")) {
        StringBuffer name("{");
        if (!generateUuid(name)) return fail(log, "Failed to generate random bytes.");
        name.appendChar('}');
        m_map.setName(index, name);
    }
    m_map.setValid(index);
    if (log.hasOption("MakeDefaultContainer")) m_map.setDefault(index);
    m_map.setBits(index, made.signature, made.bits);
    if (!writeFile("mscp", "cmapfile", m_map.bytes, log)) {
        m_map.bytes.clear();  // it is not what the card has
        return fail(log, "Failed to update cmapfile.");
    }
    return writeCertificate(certificateFile(index, !made.signature), certificate, log);
}

bool CardContext::deleteCert(const Certificate& certificate, bool withKey, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "deleteCert");
    std::vector<std::string> files;
    if (!listFiles("mscp", files, log) || !readMap(log)) return false;
    const auto isSame = [&](const Certificate& other) {
        return std::ranges::equal(certificate.x509()->der(), other.x509()->der());
    };
    bool found = false, success = true;
    for (int i = 0; i < m_map.count(); ++i) {
        if (!m_map.isValid(i)) continue;
        bool foundHere = false, othersHere = false;
        for (const bool exchange : {true, false}) {
            const std::string file = certificateFile(i, exchange);
            if (std::find(files.begin(), files.end(), file) == files.end()) continue;
            const auto known = certificateOf(i, exchange, log);
            if (known && isSame(*known)) {
                log.LogInfo("Found the matching certificate.");
                foundHere = true;
                success &= deleteFile("mscp", file, log);
            } else {
                othersHere = true;
            }
        }
        if (!foundHere) continue;
        // A container may have two keys, and the other one its own certificate.
        if (othersHere) {
            if (withKey) success = fail(log, "The container stays, since it has another certificate's key, too.");
            continue;
        }
        found = true;
        m_map.clear(i);
        if (withKey) success &= deleteKeyContainer(i, log);
    }
    if (found && !writeFile("mscp", "cmapfile", m_map.bytes, log)) {
        m_map.bytes.clear();
        return fail(log, "Failed to update cmapfile.");
    }
    return success;
}

bool CardContext::reportContainers(ClsJsonObject& json, LogBase& log) {
    CritSecExitor lock(this);
    json.clearJson();
    if (!readMap(log)) return false;
    log.LogDataLong("numContainerMapRecords", m_map.count());
    for (int i = 0, entry = 0; i < m_map.count(); ++i) {
        if (!m_map.isValid(i)) continue;
        json.put_I(entry++);
        json.updateInt("containers[i].index", i, log);
        json.updateString("containers[i].guid", m_map.name(i), log);
        json.updateBool("containers[i].default", m_map.isDefault(i), log);
        json.updateInt("containers[i].sigKeySizeBits", m_map.signatureBits(i), log);
        json.updateInt("containers[i].kexKeySizeBits", m_map.exchangeBits(i), log);
        for (const bool exchange : {true, false}) {
            LogContextExitor context(log, "addCertToCspContainerMap");
            const auto certificate = certificateOf(i, exchange, log);
            if (!certificate) continue;
            const std::string above = exchange ? "containers[i].kexCert." : "containers[i].sigCert.";
            XString text;
            if (certificate->getSerialNumber(text, log)) json.updateString(above + "serialNum", text, log);
            if (certificate->getIssuerPart("CN", text, log)) json.updateString(above + "issuerCN", text, log);
            if (certificate->getSubjectPart("CN", text, log)) json.updateString(above + "subjectCN", text, log);
        }
    }
    return true;
}

}  // namespace quarvel
