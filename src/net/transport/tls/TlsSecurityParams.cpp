#include "net/transport/tls/TlsSecurityParams.h"

#include <cstring>

#include "core/ByteWriter.h"
#include "core/DataBufferView.h"
#include "core/Memory.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Hmac.h"
#include "crypto/random/Random.h"

namespace quarvel {

namespace {

constexpr size_t tagLength = 16, nonceLength = 12;

int modeNumber(TlsCipherMode mode) {
    return mode == TlsCipherMode::gcm    ? CipherMode::gcm
           : mode == TlsCipherMode::aead ? CipherMode::aead
                                         : CipherMode::cbc;
}

void writeHeader(TlsContentType type, TlsVersion version, ByteWriter& out) {
    out.u8(uint8_t(type));
    out.u16(uint16_t(version));
}

}  // namespace

std::unique_ptr<TlsSecurityParams> TlsSecurityParams::create(bool encrypting, TlsVersion version,
                                                             const TlsCipherSuite& suite, TlsKeys keys, LogBase& log) {
    auto params = std::make_unique<TlsSecurityParams>();
    const TlsBulkCipher& bulk = suite.cipher;
    const size_t ivLength = version == TlsVersion::tls13 ? nonceLength : bulk.fixedIvLength;
    params->m_cipher = createNewCrypt(bulk.id);
    if (!params->m_cipher || keys.cipher.getSize() != bulk.keyLength || keys.mac.getSize() != suite.macLength() ||
        keys.iv.getSize() != ivLength)
        return (fail(log, "The keys do not fit the cipher suite."), nullptr);
    params->m_version = version;
    params->m_suite = &suite;
    params->m_macKey = std::move(keys.mac);
    params->m_fixedIv = std::move(keys.iv);
    _qvSymSettings& settings = params->m_settings;
    settings.cipherMode = modeNumber(bulk.mode);
    settings.setKeyLength(bulk.keyLength * 8, bulk.id);
    settings.key = std::move(keys.cipher);
    settings.setIV(params->m_fixedIv);
    params->m_context.initIvFromSettings(params->m_cipher->blockSize, settings);
    if (!params->m_cipher->initCrypt(encrypting, settings, &params->m_context, log)) return nullptr;
    return params;
}

size_t TlsSecurityParams::explicitIvLength() const {
    return m_version >= TlsVersion::tls13 || (m_version < TlsVersion::tls11) ? 0 : m_suite->cipher.recordIvLength;
}

bool TlsSecurityParams::chainsRecords() const { return isActive() && !authenticates() && !explicitIvLength(); }

bool TlsSecurityParams::encryptRecord(TlsContentType type, TlsVersion version, Bytes data, DataBuffer& out,
                                      LogBase& log) {
    const size_t before = out.getSize();
    ByteWriter writer(out);
    uint8_t header[] = {uint8_t(type), 0, 0};
    if (isActive()) version = m_version;
    writeUInt16(false, uint16_t(version), header + 1);
    // TLS 1.3 looks like TLS 1.2 from outside, and its records like application data.
    if (isActive() && version == TlsVersion::tls13)
        writeHeader(TlsContentType::applicationData, TlsVersion::tls12, writer);
    else
        writer.bytes(header);
    bool success = true;
    writer.prefixed16([&] { success = isActive() ? encryptFragment(header, data, out, log) : out.append(data); });
    if (!success || !writer.isComplete())
        return (out.setDataSize(before), fail(log, "Failed to encrypt TLS fragment."));
    ++m_sequence;
    return true;
}

bool TlsSecurityParams::encryptFragment(Bytes header, Bytes data, DataBuffer& out, LogBase& log) {
    // What the cipher takes at once, and the end, which is copied together with what follows it.
    const size_t whole = data.size() / 64 * 64;
    m_end.clear();
    m_end.append(data.subspan(whole));
    if (m_version == TlsVersion::tls13) m_end.appendChar(header[0]);
    if (const size_t macLength = m_suite->macLength()) {
        computeRecordMac(header, data, m_end.getAppendPtr(macLength));
        m_end.addToSize(macLength);
    }
    if (m_suite->cipher.mode == TlsCipherMode::cbc) {
        const size_t block = m_suite->cipher.recordIvLength, padding = block - 1 - m_end.getSize() % block;
        m_end.appendCharN(uint8_t(padding), padding + 1);
    }

    uint8_t explicitIv[16];
    if (const size_t size = explicitIvLength()) {
        // For GCM any value will do that doesn't come twice; for CBC nobody may foresee it.
        if (authenticates())
            writeUInt64(false, m_sequence, explicitIv);
        else if (!fillRandomBytes(size, explicitIv))
            return fail(log, "Failed to generate random bytes.");
        else
            std::memcpy(m_context.chainValue, explicitIv, size);
        out.append(explicitIv, size);
    }
    if (authenticates() && !beginAead(true, header, explicitIv, whole + m_end.getSize(), log)) return false;
    return m_cipher->encryptSegment(m_context, m_settings, data.first(whole), out, log) &&
           m_cipher->encryptSegment(m_context, m_settings, m_end.bytes(), out, log) &&
           (!authenticates() || (endAead(true, log) && out.appendDb(m_settings.authTag)));
}

bool TlsSecurityParams::decryptRecord(Bytes record, TlsContentType& type, DataBuffer& out, LogBase& log) {
    const Bytes header = record.first(headerSize), fragment = record.subspan(headerSize);
    type = TlsContentType(header[0]);
    if (!isActive()) return out.append(fragment);
    const size_t before = out.getSize();
    bool success = decryptFragment(header, fragment, out, log);
    if (success && m_version == TlsVersion::tls13) {
        // The real type is the last byte that is not zero.
        size_t end = out.getSize();
        while (end > before && out.getData()[end - 1] == 0) --end;
        const uint8_t actual = end > before ? out.getData()[end - 1] : 0;
        success = actual >= 20 && actual <= 23;
        if (success) {
            type = TlsContentType(actual);
            out.setDataSize(end - 1);
        } else {
            log.LogError("Invalid TLS 1.3 actual content type.");
            log.LogDataLong("actualContentType", actual);
        }
    }
    if (!success) {
        if (out.getSize() > before) wipeMemory(out.getData() + before, out.getSize() - before);
        out.setDataSize(before);
        return false;
    }
    ++m_sequence;
    return true;
}

bool TlsSecurityParams::decryptFragment(Bytes header, Bytes fragment, DataBuffer& out, LogBase& log) {
    const size_t ivLength = explicitIvLength();
    if (fragment.size() < ivLength + m_suite->cipher.tagLength) return fail(log, "Failed to decrypt SSL/TLS record.");
    const Bytes explicitIv = fragment.first(ivLength);
    fragment = fragment.subspan(ivLength);
    if (authenticates()) {
        m_settings.authTag.clear();
        m_settings.authTag.append(fragment.last(tagLength));
        fragment = fragment.first(fragment.size() - tagLength);
        return beginAead(false, header, explicitIv.data(), fragment.size(), log) &&
               m_cipher->decryptSegment(m_context, m_settings, fragment, out, log) && endAead(false, log);
    }
    if (ivLength) std::memcpy(m_context.chainValue, explicitIv.data(), ivLength);
    const size_t start = out.getSize();
    return m_cipher->decryptSegment(m_context, m_settings, fragment, out, log) &&
           checkMacAndPadding(header, start, out, log);
}

// Nobody outside can tell wrong padding from a wrong MAC, neither by the answer nor by the time that it takes: else he
// could decrypt records by asking.
bool TlsSecurityParams::checkMacAndPadding(Bytes header, size_t start, DataBuffer& out, LogBase& log) const {
    const Bytes plain = out.bytes().subspan(start);
    const size_t macLength = m_suite->macLength();
    const bool padded = m_suite->cipher.mode == TlsCipherMode::cbc;
    if (plain.size() < macLength + padded) return fail(log, "SSL/TLS record shorter than MAC length!");
    const size_t longest = plain.size() - macLength - padded;

    size_t padding = 0;
    uint8_t wrong = 0;
    if (padded) {
        padding = plain.back();
        wrong = padding > longest;
        // SSL 3.0 says nothing of the bytes before the last.
        if (m_version > TlsVersion::ssl30)
            for (size_t i = 0; i < std::min<size_t>(plain.size(), 256); ++i)
                wrong |= uint8_t(-(i <= padding)) & (plain[plain.size() - 1 - i] ^ uint8_t(padding));
        if (wrong) padding = 0;
    }
    const size_t size = longest - padding;
    uint8_t mac[Digest::maxDigestSize];
    computeRecordMac(header, plain.first(size), mac);
    evenOutMac(size, longest);
    if (!equalInConstantTime(mac, &plain[size], macLength) || wrong) return fail(log, "Invalid MAC");
    out.setDataSize(start + size);
    return true;
}

// Digests as many blocks more as the longest text would have had.
void TlsSecurityParams::evenOutMac(size_t size, size_t longest) const {
    static constexpr uint8_t nothing[512] = {};
    const auto digest = createDigest(m_suite->macHash);
    const size_t block = digest->blockSize(), around = 13 + 1 + block / 8;
    const size_t missing = (longest + around + block - 1) / block - (size + around + block - 1) / block;
    digest->update(nothing, missing * block);
}

void TlsSecurityParams::computeRecordMac(Bytes header, Bytes data, uint8_t* out) const {
    if (m_version == TlsVersion::ssl30) return ssl3Mac(header, data, out);
    uint8_t start[13];
    writeUInt64(false, m_sequence, start);
    std::memcpy(start + 8, header.data(), 3);
    writeUInt16(false, uint16_t(data.size()), start + 11);
    _qvBufferSet message;
    message.add(start, sizeof start);
    message.add(data);
    Hmac::doHmacBufferSet(message, m_macKey.getData(), m_macKey.getSize(), m_suite->macHash, out);
}

void TlsSecurityParams::ssl3Mac(Bytes header, Bytes data, uint8_t* out) const {
    uint8_t start[11];
    writeUInt64(false, m_sequence, start);
    start[8] = header[0];
    writeUInt16(false, uint16_t(data.size()), start + 9);
    uint8_t pad[48];
    const size_t padLength = m_suite->macHash == HashId::md5 ? 48 : 40;
    const auto digest = createDigest(m_suite->macHash);
    digest->update(m_macKey.bytes());
    digest->update(std::memset(pad, 0x36, padLength), padLength);
    digest->update(start, sizeof start);
    digest->update(data);
    digest->final(out);
    digest->initialize();
    digest->update(m_macKey.bytes());
    digest->update(std::memset(pad, 0x5C, padLength), padLength);
    digest->update(out, digest->digestSize());
    digest->final(out);
}

bool TlsSecurityParams::beginAead(bool encrypting, Bytes header, const uint8_t* explicitIv, size_t textSize,
                                  LogBase& log) {
    // The nonce: four bytes of the key block and the record's own eight, or twelve and the record's number.
    uint8_t nonce[nonceLength] = {};
    std::memcpy(nonce, m_fixedIv.getData(), m_fixedIv.getSize());
    if (explicitIvLength())
        std::memcpy(nonce + 4, explicitIv, 8);
    else
        writeUInt64(false, readUInt64(false, nonce + 4) ^ m_sequence, nonce + 4);
    m_settings.setIvBytes(nonce, sizeof nonce);

    m_settings.aad.clear();
    ByteWriter aad(m_settings.aad);
    if (m_version == TlsVersion::tls13) {
        writeHeader(TlsContentType::applicationData, TlsVersion::tls12, aad);
        textSize += tagLength;
    } else {
        aad.u64(m_sequence);
        aad.bytes(header.first(3));
    }
    aad.u16(uint16_t(textSize));
    if (m_suite->isGcm())
        return encrypting ? m_cipher->gcm_encrypt_setup(m_context, m_settings, log)
                          : m_cipher->gcm_decrypt_setup(m_context, m_settings, log);
    return encrypting ? m_cipher->aead_encrypt_setup(m_context, m_settings, log)
                      : m_cipher->aead_decrypt_setup(m_context, m_settings, log);
}

bool TlsSecurityParams::endAead(bool encrypting, LogBase& log) {
    if (m_suite->isGcm())
        return encrypting ? m_cipher->gcm_encrypt_finalize(m_context, m_settings, log)
                          : m_cipher->gcm_decrypt_finalize(m_context, m_settings, log);
    return encrypting ? m_cipher->aead_encrypt_finalize(m_context, m_settings, log)
                      : m_cipher->aead_decrypt_finalize(m_context, m_settings, log);
}

}  // namespace quarvel
