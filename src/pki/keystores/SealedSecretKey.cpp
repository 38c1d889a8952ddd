// Secret keys as JCEKS files have them: the key as a Java object, encrypted, within another Java object.

#include "core/LogBase.h"
#include "crypto/asn1/Asn1.h"
#include "crypto/asn1/AsnXml.h"
#include "crypto/cipher/PasswordEncryption.h"
#include "crypto/pk/EncryptedPkcs8.h"
#include "crypto/random/Random.h"
#include "pki/keystores/JavaKeyFile.h"
#include "pki/keystores/JavaObjectStream.h"

namespace quarvel {

namespace {

constexpr const char* sealAlgorithm = "PBEWithMD5AndTripleDES";
constexpr uint32_t sealRounds = 20;

using Stream = JavaObjectStream;

void writeStreamStart(ByteWriter& out) {
    out.u16(Stream::magic);
    out.u16(Stream::version);
    out.u8(Stream::object);
}

void writeClass(TextView name, uint64_t serialVersion, uint16_t numFields, ByteWriter& out) {
    out.u8(Stream::classDescription);
    writeJavaText(name, out);
    out.u64(serialVersion);
    out.u8(2);  // serializable
    out.u16(numFields);
}

void writeField(char type, TextView name, ByteWriter& out) {
    out.u8(uint8_t(type));
    writeJavaText(name, out);
}

void writeString(TextView text, ByteWriter& out) {
    out.u8(Stream::string);
    writeJavaText(text, out);
}

// Something that came before in the stream. They are counted as they come: classes, strings and objects.
void writeReference(uint32_t number, ByteWriter& out) {
    out.u8(Stream::reference);
    out.u32(0x7E0000 + number);
}

void writeLastClassEnd(ByteWriter& out) {
    out.u8(Stream::endBlock);
    out.u8(Stream::null);
}

void writeNewByteArray(std::span<const uint8_t> bytes, ByteWriter& out) {
    out.u8(Stream::array);
    writeClass("[B", 0xACF317F8060854E0, 0, out);
    writeLastClassEnd(out);
    out.prefixed32([&] { out.bytes(bytes); });
}

bool writeKeyObject(const DataBuffer& key, TextView algorithm, DataBuffer& out) {
    ByteWriter writer(out);
    writeStreamStart(writer);
    writeClass("javax.crypto.spec.SecretKeySpec", 0x5B470B66E230614D, 2, writer);
    writeField('L', "algorithm", writer);
    writeString("Ljava/lang/String;", writer);
    writeField('[', "key", writer);
    writeString("[B", writer);
    writeLastClassEnd(writer);
    writeString(algorithm, writer);
    writeNewByteArray(key.bytes(), writer);
    return writer.isComplete();
}

bool readKeyObject(const DataBuffer& object, DataBuffer& key, StringBuffer& algorithm, LogBase& log) {
    ByteReader in(object.bytes());
    ByteReader::Bytes bytes;
    uint16_t numFields = 0;
    if (!Stream::readHeader(in, log) || !Stream::readClass(in, numFields)) return false;
    if (numFields != 2) return fail(log, "Expected 2 fields.");
    StringBuffer type;
    for (const char wanted : {'L', '['}) {
        uint8_t kind = 0;
        if (!Stream::readField(in, kind) || kind != uint8_t(wanted) || !Stream::readString(in, type)) return false;
    }
    if (!in.expect({Stream::endBlock, Stream::null}) || !Stream::readString(in, algorithm) ||
        !Stream::readBytes(in, bytes))
        return false;
    return key.append(bytes);
}

struct SealParameters {
    DataBuffer salt;
    uint32_t rounds = 0;

    bool read(const DataBuffer& der, LogBase& log) {
        const auto asn = DecodeToAsn(der.bytes(), nullptr, log);
        const Asn1* first = asn ? asn->getAsnPart(0) : nullptr;
        const Asn1* second = asn ? asn->getAsnPart(1) : nullptr;
        if (!first || !first->isOctetString() || !first->getAsnContent(salt) || !second) return false;
        if (!second->getInteger(rounds) || rounds == 0) return fail(log, "invalid iterationCount");
        return rounds <= maxPasswordRounds || fail(log, "Too many rounds for a password.");
    }
    bool write(DataBuffer& out, LogBase& log) const {
        auto asn = Asn1::newSequence();
        asn->appendPart(Asn1::newOctetString(salt.bytes()));
        asn->appendPart(Asn1::newInteger(rounds));
        return asn->EncodeToDer(out, log);
    }
};

}  // namespace

bool JksSecretKey::sealKey(const DataBuffer& key, TextView algorithm, TextView password, LogBase& log) {
    LogContextExitor context(log, "sealKey");
    encodedParams.clear();
    encryptedContent.secureClear();
    paramsAlg.clear();
    sealAlg.clear();
    StringBuffer name(algorithm);
    name.trim();
    SecretBytes object;
    SealParameters parameters{.salt = {}, .rounds = sealRounds};
    if (!writeKeyObject(key, name, object) || !genRandomBytes(8, parameters.salt, log) ||
        !PBEWithMD5AndTripleDES_decrypt(object, encryptedContent, true, password, parameters.salt, int(sealRounds),
                                        log) ||
        !parameters.write(encodedParams, log))
        return false;
    paramsAlg.setString(sealAlgorithm);
    sealAlg.setString(sealAlgorithm);
    return true;
}

bool JksSecretKey::unsealKey(TextView password, DataBuffer& key, StringBuffer& algorithm, LogBase& log) const {
    LogContextExitor context(log, "unsealKey");
    key.secureClear();
    key.setSecure(true);
    algorithm.clear();
    StringBuffer xml;
    if (der_to_xml(encodedParams.bytes(), xml, nullptr, log)) log.LogDataSb("encodedParams", xml);
    SealParameters parameters;
    SecretBytes object;
    if (!parameters.read(encodedParams, log) || parameters.salt.getSize() != 8 ||
        !PBEWithMD5AndTripleDES_decrypt(encryptedContent, object, false, password, parameters.salt,
                                        int(parameters.rounds), log) ||
        !readKeyObject(object, key, algorithm, log)) {
        key.secureClear();
        return false;
    }
    log.LogDataSb("algorithm", algorithm);
    log.LogDataLong("unsealedKeyLen", int64_t(key.getSize()));
    return true;
}

// The entry's part of a file

bool JksSecretKey::read(ByteReader& in, LogBase& log) {
    LogContextExitor context(log, "readSecretKey");
    uint16_t numFields = 0;
    uint8_t type;
    StringBuffer name;
    ByteReader::Bytes parameters, content;
    // The sealed object's class, and the one that it extends
    if (!Stream::readHeader(in, log) || !Stream::readClass(in, numFields) || numFields != 0 ||
        !in.expect({Stream::endBlock}) || !Stream::readClass(in, numFields) || numFields != 4)
        return false;
    for (int i = 0; i < 4; ++i)
        if (!Stream::readField(in, type) ||
            !(in.expect({Stream::reference}) ? in.skip(4) : Stream::readString(in, name)))
            return false;
    if (!in.expect({Stream::endBlock, Stream::null}) || !Stream::readBytes(in, parameters)) return false;
    encodedParams.clear();
    encodedParams.append(parameters);
    if (!der_to_xml(parameters, name, nullptr, log)) return fail(log, "Error converting encoded Params DER to XML.");
    if (!Stream::readBytes(in, content)) return false;
    encryptedContent.secureClear();
    encryptedContent.append(content);
    return Stream::readString(in, paramsAlg) && Stream::readString(in, sealAlg);
}

bool JksSecretKey::write(ByteWriter& out, uint32_t, LogBase&) const {
    writeStreamStart(out);
    writeClass("com.sun.crypto.provider.SealedObjectForKeyProtector", 0xCD57CA59E730BB53, 0, out);
    out.u8(Stream::endBlock);
    writeClass("javax.crypto.SealedObject", 0x3E363DA6C3B75470, 4, out);
    writeField('[', "encodedParams", out);
    writeString("[B", out);
    writeField('[', "encryptedContent", out);
    writeReference(2, out);
    writeField('L', "paramsAlg", out);
    writeString("Ljava/lang/String;", out);
    writeField('L', "sealAlg", out);
    writeReference(3, out);
    writeLastClassEnd(out);
    writeNewByteArray(encodedParams.bytes(), out);
    out.u8(Stream::array);
    writeReference(5, out);
    out.prefixed32([&] { out.bytes(encryptedContent.bytes()); });
    writeString(paramsAlg, out);
    writeString(sealAlg, out);
    return out.isComplete();
}

}  // namespace quarvel
