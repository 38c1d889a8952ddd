#include "api/BinData.h"
#include "core/Format.h"
#include "core/MethodFrame.h"
#include "crypto/api/Rsa.h"
#include "crypto/api/WholeText.h"
#include "pki/x509/DeviceSigning.h"

namespace quarvel {

bool ClsRsa::signHash(const DataBuffer& hash, int hashId, DataBuffer& out, LogBase& log) {
    const RsaSettings settings = rsaSettings();
    if (!m_certificate) return rsaSignHash(hash, hashId, m_key, out, settings, log);
    LogContextExitor context(log, "rsa_sign");
    if (!signWithDevice(*m_certificate, hash, out, {.pss = settings.oaepPadding || m_key.isForPss, .hashId = hashId},
                        log))
        return false;
    if (settings.littleEndian) reverseBytes(out);
    return true;
}

bool ClsRsa::signData(const XString& hashName, const DataBuffer& data, DataBuffer& out, LogBase& log) {
    int hashId;
    if (!findHashOrNone(hashName, hashId, log)) return false;
    DataBuffer hash;
    appendSignedHash(data, hashId, hash);
    return signHash(hash, hashId, out, log);
}

bool ClsRsa::SignBytes(const DataBuffer& data, const XString& hashName, DataBuffer& out) {
    MethodFrame frame(*this, "SignBytes");
    frame.log().LogDataX("hashAlgorithm", hashName);
    return frame.finish(signData(hashName, data, out, frame.log()));
}

bool ClsRsa::SignBytesENC(const DataBuffer& data, const XString& hashName, XString& out) {
    MethodFrame frame(*this, "SignBytesENC");
    frame.log().LogDataX("HashAlgorithm", hashName);
    DataBuffer signature;
    if (!signData(hashName, data, signature, frame.log()) || !encode(signature, out, frame.log()))
        return frame.finish(false);
    frame.log().LogDataX("signature", out);
    return frame.finish(true);
}

bool ClsRsa::SignString(const XString& text, const XString& hashName, DataBuffer& out) {
    MethodFrame frame(*this, "SignString");
    frame.log().LogDataX("HashAlgorithm", hashName);
    DataBuffer data;
    return frame.finish(toBytes(text, data, frame.log()) && signData(hashName, data, out, frame.log()));
}

bool ClsRsa::SignStringENC(const XString& text, const XString& hashName, XString& out) {
    MethodFrame frame(*this, "SignStringENC");
    XString charset;
    get_Charset(charset);
    frame.log().LogDataX("hashAlgorithm", hashName);
    frame.log().LogDataX("charset", charset);
    DataBuffer data, signature;
    if (!toBytes(text, data, frame.log())) return frame.finish(false);
    if (frame.log().isVerbose()) frame.log().LogDataQP("inputBytesQP", data.getData(), data.getSize());
    if (!signData(hashName, data, signature, frame.log()) || !encode(signature, out, frame.log()))
        return frame.finish(false);
    frame.log().LogDataX("signature", out);
    return frame.finish(true);
}

// Of another length it is no such digest: a text in another encoding, for example. Nobody would accept the signature.
bool ClsRsa::signGivenHash(const DataBuffer& hash, TextView hashName, DataBuffer& out, LogBase& log) {
    int hashId;
    if (!findHashOrNone(hashName, hashId, log)) return false;
    if (hashId == HashId::none || hash.getSize() == hashLen(hashId)) return signHash(hash, hashId, out, log);
    StringBuffer name, text;
    hashIdToDisplayName(hashId, name);
    formatToSb(text, "The hash has %20d bytes, but one of %20s has %20d.", hash.getSize(), name, hashLen(hashId));
    return fail(log, text);
}

bool ClsRsa::SignHash(const DataBuffer& hash, const XString& hashName, DataBuffer& out) {
    MethodFrame frame(*this, "SignHash");
    frame.log().LogDataX("HashAlgorithm", hashName);
    return frame.finish(signGivenHash(hash, hashName, out, frame.log()));
}

bool ClsRsa::SignHashENC(const XString& text, const XString& hashName, XString& out) {
    MethodFrame frame(*this, "SignHashENC");
    XString encoding;
    get_EncodingMode(encoding);
    DataBuffer hash, signature;
    if (!decodeWholeText(text, encoding, hash)) return frame.finish(fail(frame.log(), "Failed to decode the hash."));
    return frame.finish(signGivenHash(hash, hashName, signature, frame.log()) && encode(signature, out, frame.log()));
}

bool ClsRsa::SignBd(ClsBinData& data, const XString& hashName, ClsBinData& signature) {
    MethodFrame frame(*this, "SignBd");
    frame.log().LogDataX("hashAlgorithm", hashName);
    DataBuffer signedBytes;
    const bool done = signData(hashName, data.copy(), signedBytes, frame.log());
    if (!done) signedBytes.clear();
    signature.replace(signedBytes);
    return frame.finish(done);
}

bool ClsRsa::VerifyBytes(const DataBuffer& data, const XString& hashName, const DataBuffer& signature) {
    MethodFrame frame(*this, "VerifyBytes");
    frame.log().LogDataX("hashAlgorithm", hashName);
    return frame.finish(rsaVerifyData(data, signature, hashName, m_key, rsaSettings(), frame.log()));
}

bool ClsRsa::VerifyBytesENC(const DataBuffer& data, const XString& hashName, const XString& signature) {
    MethodFrame frame(*this, "VerifyBytesENC");
    frame.log().LogDataX("signature", signature);
    frame.log().LogDataX("HashAlgorithm", hashName);
    DataBuffer bytes;
    return frame.finish(decode(signature, bytes, frame.log()) &&
                        rsaVerifyData(data, bytes, hashName, m_key, rsaSettings(), frame.log()));
}

bool ClsRsa::VerifyString(const XString& text, const XString& hashName, const DataBuffer& signature) {
    MethodFrame frame(*this, "VerifyString");
    frame.log().LogDataX("hashAlgorithm", hashName);
    DataBuffer data;
    return frame.finish(toBytes(text, data, frame.log()) &&
                        rsaVerifyData(data, signature, hashName, m_key, rsaSettings(), frame.log()));
}

bool ClsRsa::VerifyStringENC(const XString& text, const XString& hashName, const XString& signature) {
    MethodFrame frame(*this, "VerifyStringENC");
    frame.log().LogDataX("signature", signature);
    frame.log().LogDataInt64("sigStrLen", int64_t(signature.getSizeUtf8()));
    frame.log().LogDataX("hashAlgorithm", hashName);
    DataBuffer data, bytes;
    if (!toBytes(text, data, frame.log())) return frame.finish(false);
    if (frame.log().isVerbose()) frame.log().LogDataQP("dataQP", data.getData(), data.getSize());
    return frame.finish(decode(signature, bytes, frame.log()) &&
                        rsaVerifyData(data, bytes, hashName, m_key, rsaSettings(), frame.log()));
}

bool ClsRsa::VerifyBd(ClsBinData& data, const XString& hashName, ClsBinData& signature) {
    return VerifyBytes(data.copy(), hashName, signature.copy());
}

bool ClsRsa::VerifyHash(const DataBuffer& hash, const XString& hashName, const DataBuffer& signature) {
    MethodFrame frame(*this, "VerifyHash");
    frame.log().LogDataX("HashAlgorithm", hashName);
    return frame.finish(rsaVerifyHash(hash, signature, hashName, m_key, rsaSettings(), frame.log()));
}

bool ClsRsa::VerifyHashENC(const XString& text, const XString& hashName, const XString& signature) {
    MethodFrame frame(*this, "VerifyHashENC");
    DataBuffer hash, bytes;
    return frame.finish(decode(text, hash, frame.log()) && decode(signature, bytes, frame.log()) &&
                        rsaVerifyHash(hash, bytes, hashName, m_key, rsaSettings(), frame.log()));
}

// Signatures that hold their data

bool ClsRsa::signRaw(const DataBuffer& data, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "openSslPadAndSign");
    log.LogDataInt64("inputNumBytes", int64_t(data.getSize()));
    if (m_certificate) {
        if (!signWithDevice(*m_certificate, data, out, {}, log)) return false;
    } else {
        if (m_key.getModulusBitLen() == 0) return fail(log, "No signature key.");
        log.LogDataLong("modulusBitlen", m_key.getModulusBitLen());
        if (!Rsa2::rsa_pad_and_sign(data.bytes(), m_key, RsaHalf::privateKey, out, log)) return false;
    }
    if (get_LittleEndian()) {
        if (log.isVerbose()) log.LogInfo("Byte swapping to produce little-endian output.");
        reverseBytes(out);
    }
    log.LogDataInt64("signatureNumBytes", int64_t(out.getSize()));
    return true;
}

bool ClsRsa::unsignRaw(const DataBuffer& signature, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "openSslUnsignBytes");
    DataBuffer bytes(signature.bytes());
    if (get_LittleEndian()) {
        if (log.isVerbose()) log.LogInfo("Byte swapping to little-endian.");
        reverseBytes(bytes);
    }
    return Rsa2::rsa_unsign(bytes.bytes(), m_key, RsaHalf::publicKey, out, log);
}

bool ClsRsa::OpenSslSignBytes(const DataBuffer& data, DataBuffer& out) {
    MethodFrame frame(*this, "OpenSslSignBytes");
    return frame.finish(signRaw(data, out, frame.log()));
}

bool ClsRsa::OpenSslSignBytesENC(const DataBuffer& data, XString& out) {
    MethodFrame frame(*this, "OpenSslSignBytesENC");
    DataBuffer signature;
    return frame.finish(signRaw(data, signature, frame.log()) && encode(signature, out, frame.log()));
}

bool ClsRsa::OpenSslSignString(const XString& text, DataBuffer& out) {
    MethodFrame frame(*this, "OpenSslSignString");
    DataBuffer data;
    return frame.finish(toBytes(text, data, frame.log()) && signRaw(data, out, frame.log()));
}

bool ClsRsa::OpenSslSignStringENC(const XString& text, XString& out) {
    MethodFrame frame(*this, "OpenSslSignStringENC");
    DataBuffer data, signature;
    return frame.finish(toBytes(text, data, frame.log()) && signRaw(data, signature, frame.log()) &&
                        encode(signature, out, frame.log()));
}

bool ClsRsa::OpenSslSignBd(ClsBinData& data) {
    MethodFrame frame(*this, "OpenSslSignBd");
    DataBuffer signature;
    const bool done = signRaw(data.copy(), signature, frame.log());
    if (done) data.replace(signature);
    return frame.finish(done);
}

bool ClsRsa::OpenSslVerifyBytes(const DataBuffer& signature, DataBuffer& out) {
    MethodFrame frame(*this, "OpenSslVerifyBytes");
    return frame.finish(unsignRaw(signature, out, frame.log()));
}

bool ClsRsa::OpenSslVerifyBytesENC(const XString& signature, DataBuffer& out) {
    MethodFrame frame(*this, "OpenSslVerifyBytesENC");
    DataBuffer bytes;
    return frame.finish(decode(signature, bytes, frame.log()) && unsignRaw(bytes, out, frame.log()));
}

bool ClsRsa::OpenSslVerifyString(const DataBuffer& signature, XString& out) {
    MethodFrame frame(*this, "OpenSslVerifyString");
    DataBuffer data;
    if (!unsignRaw(signature, data, frame.log())) return frame.finish(false);
    if (data.getSize() > 0 && data.getSize() < 256) frame.log().LogDataQP("qpResult", data.getData(), data.getSize());
    return frame.finish(toText(data, out, frame.log()));
}

bool ClsRsa::OpenSslVerifyStringENC(const XString& signature, XString& out) {
    MethodFrame frame(*this, "OpenSslVerifyStringENC");
    DataBuffer bytes, data;
    return frame.finish(decode(signature, bytes, frame.log()) && unsignRaw(bytes, data, frame.log()) &&
                        toText(data, out, frame.log()));
}

bool ClsRsa::OpenSslVerifyBd(ClsBinData& data) {
    MethodFrame frame(*this, "OpenSslVerifyBd");
    DataBuffer out;
    const bool done = unsignRaw(data.copy(), out, frame.log());
    if (done) data.replace(out);
    return frame.finish(done);
}

}  // namespace quarvel
