// Encoded words, the texts to replace, and what belongs to no other theme.

#include "api/StringArray.h"
#include "core/MethodFrame.h"
#include "crypto/hash/HashDispatch.h"
#include "mail/api/Email.h"
#include "text/CharsetNames.h"

namespace quarvel {

// Texts to replace

Email2::Replacements ClsEmail::replacements() const {
    Email2::Replacements texts;
    m_settings.read([&](auto& settings) {
        for (auto& pair : settings.patterns) texts.appendObject(std::make_unique<StringPair>(pair));
    });
    return texts;
}

bool ClsEmail::hasReplacePatterns() const { return get_NumReplacePatterns() > 0; }

Email2::Mail ClsEmail::cloneWithReplacements(LogBase& log) {
    CritSecExitor lock(*this);
    LogContextExitor context(log, "cloneWithReplacements");
    const Email2::Replacements texts = replacements();
    for (auto& pair : texts) {
        StringBuffer line;
        line.append3("Replacing [", pair->getKeySb(), "] with [");
        line.append2(pair->getValueSb(), "]");
        log.LogInfo(line);
    }
    return getEmail2().cloneAndReplace(texts, log);
}

void ClsEmail::getAllRecipientAddresses(ExtPtrArraySb& out) {
    CritSecExitor lock(*this);
    m_mail->getAllRecipientAddressesA(replacements(), out);
}

void ClsEmail::getSmtpReversePath(StringBuffer& out, LogBase& log) {
    CritSecExitor lock(*this);
    m_mail->getSmtpReversePath(out, log);
    Email2::applyReplacements(replacements(), out);
}

size_t ClsEmail::estimateSendSize() {
    CritSecExitor lock(*this);
    return m_mail->estimateSignedSize() * 3 / 2;  // since files grow when they are encoded
}

int ClsEmail::get_NumReplacePatterns() const {
    return m_settings.read([](auto& settings) { return int(settings.patterns.size()); });
}

bool ClsEmail::SetReplacePattern(const XString& pattern, const XString& replacement) {
    MethodFrame frame(*this, "SetReplacePattern", MethodFrame::brief);
    if (pattern.isEmpty()) return fail(frame.log(), "Pattern is empty");
    frame.log().LogDataX("pattern", pattern);
    frame.log().LogDataX("replace_string", replacement);
    m_settings.change([&](Settings& settings) {
        std::erase_if(settings.patterns, [&](auto& pair) { return pair.getKeySb().equals(pattern); });
        settings.patterns.emplace_back(pattern, replacement);
    });
    return true;
}

bool ClsEmail::readPattern(TextView method, int index, StringBuffer& (StringPair::*text)(), XString& out) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    const Email2::Replacements texts = replacements();
    if (StringPair* pair = texts.elementAt(index)) return out.takeUtf8Sb((pair->*text)());
    frame.log().LogError("No pattern at the specified index");
    frame.log().LogDataLong("index", index);
    return false;
}

bool ClsEmail::GetReplacePattern(int index, XString& out) {
    return readPattern("GetReplacePattern", index, &StringPair::getKeySb, out);
}
bool ClsEmail::GetReplaceString(int index, XString& out) {
    return readPattern("GetReplaceString", index, &StringPair::getValueSb, out);
}

bool ClsEmail::GetReplaceString2(const XString& pattern, XString& out) {
    MethodFrame frame(*this, "GetReplaceString2", MethodFrame::brief);
    if (pattern.isEmpty()) return fail(frame.log(), "Pattern is empty");
    for (auto& pair : replacements())
        if (pair->getKeySb().equals(pattern)) return out.takeUtf8Sb(pair->getValueSb());
    frame.log().LogError("Pattern not found");
    frame.log().LogDataX("pattern", pattern);
    return false;
}

// Encoded words

static void encodeWord(void (*encode)(std::string_view, TextView, StringBuffer&), std::string_view bytes,
                       TextView charset, XString& out) {
    StringBuffer word;
    encode(bytes, charset, word);
    out.takeUtf8Sb(word);
}

void ClsEmail::BEncodeBytes(const DataBuffer& bytes, const XString& charset, XString& out) {
    encodeWord(&Email2::bEncodeWord, bytes.text(), charset, out);
}
void ClsEmail::QEncodeBytes(const DataBuffer& bytes, const XString& charset, XString& out) {
    encodeWord(&Email2::qEncodeWord, bytes.text(), charset, out);
}
void ClsEmail::BEncodeString(const XString& text, const XString& charset, XString& out) {
    DataBuffer bytes;
    toCharset(text, charset, bytes);
    BEncodeBytes(bytes, charset, out);
}
void ClsEmail::QEncodeString(const XString& text, const XString& charset, XString& out) {
    DataBuffer bytes;
    toCharset(text, charset, bytes);
    QEncodeBytes(bytes, charset, out);
}

void ClsEmail::toCharset(const XString& text, TextView charset, DataBuffer& out) {
    const int codePage = charsetNameToCodePageStr(charset);
    if (codePage == 0 || codePage == codepage::utf8)
        out.appendStr(text);
    else
        text.getConverted(codePage, out);
}

// Others

void ClsEmail::ComputeGlobalKey2(const XString& encoding, bool fold, XString& out) {
    MethodFrame frame(*this, "ComputeGlobalKey2");
    frame.log().LogDataBool("bFold", fold);
    StringBuffer text, value;
    auto addLine = [&] {
        text.append2(value, "\r\n");
        value.weakClear();
    };
    m_mail->getHeaderField("Message-ID", value);
    addLine();
    m_mail->getHeaderField("Subject", value);
    value.trim();
    value.collapseWhitespace();
    addLine();
    m_mail->getFromAddress(value);
    value.toLowerCase();
    addLine();
    m_mail->getHeaderField("Date", value);
    value.trim();
    addLine();
    ExtPtrArraySb addresses;
    for (Email2::Kind kind : {Email2::to, Email2::cc}) m_mail->getAllRecipientAddressesOfKind(kind, {}, addresses);
    for (auto& address : addresses) address->toLowerCase();
    addresses.sortStrings(true);
    for (int i = 0; i < addresses.getSize(); ++i) text.append2(i ? "," : "", *addresses.sbAt(i));
    frame.log().LogDataSb("dataToHash", text);

    DataBuffer digest;
    doHashToDb(text.getString(), text.getSize(), digest, HashId::md5);
    if (fold) {
        const size_t half = digest.getSize() / 2;
        for (size_t i = 0; i < half; ++i) digest.getData()[i] ^= digest.byteAt(i + half);
        digest.shorten(half);
    }
    StringBuffer key;
    digest.encodeDB(encoding, key);
    out.takeUtf8Sb(key);
}

void ClsEmail::GenerateFilename(XString& out) {
    CritSecExitor lock(*this);
    StringBuffer name;
    m_mail->generateEmlFilename(name);
    out.takeUtf8Sb(name);
}

Ref<ClsStringArray> ClsEmail::GetLinkedDomains() {
    MethodFrame frame(*this, "GetLinkedDomains");
    auto list = makeRef<ClsStringArray>();
    list->put_Unique(true);
    ExtPtrArraySb domains;
    m_mail->getLinkedDomains(domains);
    for (auto& domain : domains) list->appendUtf8(*domain);
    return list;
}

void ClsEmail::UnSpamify() {
    MethodFrame frame(*this, "UnSpamify");
    getEmail2().unSpamify(frame.log());
}

void ClsEmail::RemoveAttachmentPaths() {
    MethodFrame frame(*this, "RemoveAttachmentPaths", MethodFrame::brief);
    getEmail2().stripAttachmentPaths(frame.log());
}

}  // namespace quarvel
