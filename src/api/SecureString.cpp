#include "api/SecureString.h"

#include "api/StringBuilder.h"
#include "core/MethodFrame.h"
#include "crypto/hash/HashChoice.h"
#include "crypto/hash/HashDispatch.h"
#include "text/Encode.h"

namespace quarvel {

namespace {

struct SecureText : XString {
    SecureText() { setSecure(true); }
};

bool areEqual(const DataBuffer& a, const DataBuffer& b) {
    return a.getSize() == b.getSize() && equalInConstantTime(a.getData(), b.getData(), a.getSize());
}

}  // namespace

bool ClsSecureString::getSecureString(XString& out, LogBase& log) {
    CritSecExitor lock(*this);
    out.setSecure(true);
    out.clear();
    return m_text.isEmpty() || m_text.getSecString(m_key, out, log);
}

bool ClsSecureString::getSecData(DataBuffer& out, LogBase& log) {
    CritSecExitor lock(*this);
    out.setSecure(true);
    out.clear();
    return m_text.isEmpty() || m_text.getSecData(m_key, out, log);
}

void ClsSecureString::updateHash(const DataBuffer& text) {
    m_hash.secureClear();
    if (!m_hashId) return;
    doHashToDb(text.getData(), text.getSize(), m_hash, m_hashId);
    wipeStack();
}

bool ClsSecureString::store(const XString& text, LogBase& log) {
    if (!m_text.setSecString(m_key, text, log)) return false;
    m_size = text.getSizeUtf8();
    SecretBytes bytes;
    bytes.appendStr(text);
    updateHash(bytes);
    return true;
}

bool ClsSecureString::appendStr(TextView text, LogBase& log) {
    CritSecExitor lock(*this);
    if (m_readOnly) {
        log.LogError("Cannot append because the secure string is marked as read-only.");
        return false;
    }
    SecureText whole;
    return getSecureString(whole, log) && whole.appendUtf8(text) && store(whole, log);
}

void ClsSecureString::get_MaintainHash(XString& out) const {
    CritSecExitor lock(*this);
    out.setFromUtf8(m_hashName);
}

void ClsSecureString::put_MaintainHash(const XString& name) {
    CritSecExitor lock(*this);
    m_hashName.setString(name);
    m_hashName.trim();
    LogNull none;
    if (m_hashName.isEmpty() || !findHashOrNone(m_hashName, m_hashId, none)) m_hashId = HashId::none;
    SecretBytes text;
    getSecData(text, none);
    updateHash(text);
}

bool ClsSecureString::Access(XString& out) {
    MethodFrame frame(*this, "Access", MethodFrame::brief);
    return getSecureString(out, frame.log());
}

bool ClsSecureString::Append(const XBurnAfterUsing& text) {
    MethodFrame frame(*this, "Append", MethodFrame::brief);
    return text.isEmpty() || appendStr(text, frame.log());
}

bool ClsSecureString::AppendSb(ClsStringBuilder& text) {
    MethodFrame frame(*this, "AppendSb", MethodFrame::brief);
    return text.read([&](const XString& content) { return content.isEmpty() || appendStr(content, frame.log()); });
}

bool ClsSecureString::AppendSecure(ClsSecureString& text) {
    CritSecPairExitor locks(*this, text);
    MethodFrame frame(*this, "AppendSecure", MethodFrame::brief);
    SecureText plain;
    return text.getSecureString(plain, frame.log()) && (plain.isEmpty() || appendStr(plain, frame.log()));
}

bool ClsSecureString::HashVal(const XString& encoding, XString& out) {
    MethodFrame frame(*this, "HashVal", MethodFrame::brief);
    int hashId;
    if (!findHashOrNone(m_hashName, hashId, frame.log())) return false;
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    return encode.encodeBinary(m_hash, out, false, frame.log());
}

bool ClsSecureString::LoadFile(const XString& path, const XString& charset) {
    MethodFrame frame(*this, "LoadFile", MethodFrame::brief);
    SecureText text;
    return frame.finish(text.loadFileCharset(path, charset, frame.log()) && store(text, frame.log()));
}

bool ClsSecureString::SecStrEquals(ClsSecureString& other) {
    CritSecPairExitor locks(*this, other);
    MethodFrame frame(*this, "SecStrEquals", MethodFrame::brief);
    SecretBytes own, others;
    return getSecData(own, frame.log()) && other.getSecData(others, frame.log()) && areEqual(own, others);
}

bool ClsSecureString::VerifyHash(const XString& hash, const XString& encoding) {
    MethodFrame frame(*this, "VerifyHash", MethodFrame::brief);
    _qvLogger& log = frame.log();
    int hashId;
    if (!findHashOrNone(m_hashName, hashId, log)) return false;
    if (!m_hashId) {
        log.LogError("MaintainHash must first be set to the name of a hash algorithm, such as sha256.");
        return false;
    }
    _clsEncode encode;
    encode.put_EncodingMode(encoding);
    SecretBytes bytes;
    if (!encode.decodeString(hash, bytes, false, log)) {
        log.LogDataX("hashVal", hash);
        log.LogDataX("encoding", encoding);
        log.LogError("Decoding failed.");
        return false;
    }
    if (areEqual(bytes, m_hash)) return true;
    log.LogError("Hashes not equal.");
    return false;
}

}  // namespace quarvel
