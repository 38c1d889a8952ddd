// A message as XML: "mime_message" with a "header" and a "body", which holds the text or a "subpart" for each part.

#include <climits>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Unicode.h"
#include "header/ParamString.h"
#include "mail/mime/MimeMessage2.h"
#include "text/ContentCoding.h"
#include "xml/TreeNode.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

constexpr char messageTag[] = "mime_message", starName[] = "__ASTERISK__";

// XML has no place for other bytes, not even escaped.
bool isXmlText(std::string_view text) {
    for (char c : text)
        if (uint8_t(c) < ' ' && c != '\t' && c != '\r' && c != '\n') return false;
    return isValidUtf8Text(text);
}

bool isAddressField(std::string_view name) {
    for (const char* one :
         {"from", "return-path", "qvx-bounce-address", "sender", "reply-to", "to", "cc", "bcc", "x-rcpt-to"})
        if (equalIgnoringCase(name, one)) return true;
    return false;
}

// Some writers keep other bytes in words that call their charset "8bit".
void decodeRawWords(StringBuffer& text) {
    if (!text.containsNoCase("?8bit?")) return;
    DataBuffer bytes;
    ContentCoding::decodeEncodedWordsRaw(text, bytes);
    text.setString(bytes.text());
}

void getText(const TreeNode& node, StringBuffer& out) {
    out.weakClear();
    node.copyDecodedContent(out);
    decodeRawWords(out);
}

const TreeNode* childNamed(const TreeNode& node, const char* name) {
    const TreeNode* child = node.getChildWithTag(name);
    return child ? child : node.getChildWithTag(std::string("*:") + name);
}

// A value cannot leave its line. Where it was folded, the blank of the next line is its own.
void appendLine(std::string_view name, StringBuffer& value, StringBuffer& out) {
    for (const char* folded : {"\r\n ", "\n "}) value.replaceAllOccurrences(folded, " ");
    value.replaceChar('\r', ' ');
    value.replaceChar('\n', ' ');
    value.trimRight();
    out.append3(name, ": ", value);
    out.appendCrlf();
}

void readAddresses(const TreeNode& field, StringBuffer& value) {
    StringBuffer name, address;
    for (const TreeNode* child = field.getFirstChild(); child; child = child->getNextSibling()) {
        const TreeNode *addressNode = childNamed(*child, "addr"), *nameNode = childNamed(*child, "name");
        if (!addressNode || !nameNode) continue;
        getText(*addressNode, address);
        getText(*nameNode, name);
        name.trim();
        if (!value.isEmpty()) value.append(", ");
        if (!name.isEmpty()) {
            value.appendChar('"');
            ParamString::appendEscaped(name.view(), value);
            value.append("\" ");
        }
        value.append3("<", address, ">");
    }
}

void readValue(const TreeNode& field, StringBuffer& value) {
    getText(field, value);
    value.trimRight();
    if (!field.attributes()) return;
    size_t position = 0;
    for (AttributeSet::Pair parameter; field.attributes()->next(position, parameter);) {
        if (parameter.value.empty()) continue;
        StringBuffer name(parameter.name);
        name.replaceAllOccurrences(starName, "*");
        value.append3("; ", name, "=\"");
        ParamString::appendEscaped(parameter.value, value);
        value.appendChar('"');
    }
}

void readHeader(const TreeNode& header, StringBuffer& out) {
    for (const TreeNode* field = header.getFirstChild(); field; field = field->getNextSibling()) {
        StringBuffer value;
        if (isAddressField(field->getTag()))
            readAddresses(*field, value);
        else
            readValue(*field, value);
        appendLine(field->getTag(), value, out);
    }
}

// The messages in a document that are not in others.
template <class Found>
void forEachMessage(const TreeNode& root, TextView tag, Found found) {
    const TreeNode* node = &root;
    while (node) node = node->tagEquals(tag) ? (found(*node), node->followingOutside(root)) : node->following(root);
}

}  // namespace

bool MimeMessage2::getMimeXml(ClsXml& node, LogBase& log, const ExtPtrArray<_qvEmailAddress>* hiddenRecipients) const {
    LogContextExitor context(log, "getMimeXml");
    // Where no charset is named, a text is guessed again when it is read.
    const DataBuffer* const sent = getCodePage() == 0 ? getSentBytes() : nullptr;
    const DataBuffer& content = sent ? *sent : m_body;
    // Only a single body has an encoding, whatever the header says.
    bool isBase64 = !isMultipart() && m_transferEncoding.equalsNoCase("base64");
    bool isQuotedPrintable = !isMultipart() && m_transferEncoding.equalsNoCase("quoted-printable");
    bool isPlain = !isBase64 && !isQuotedPrintable && isXmlText(content.text());
    if (isBase64 || isQuotedPrintable || isPlain) {
        if (!m_header.mimeHeaderToXml(node, getCodePage(), hiddenRecipients, log)) return false;
    } else {
        MimeHeader header(m_header);
        header.replaceMimeFieldUtf8("Content-Transfer-Encoding", "base64", log);
        if (!header.mimeHeaderToXml(node, getCodePage(), hiddenRecipients, log)) return false;
    }
    Ref<ClsXml> body = node.newChildAtUtf8(INT_MAX, "body", nullptr);
    if (!body) return false;
    for (const Part& part : m_parts) {
        Ref<ClsXml> subpart = body->newChildAtUtf8(INT_MAX, "subpart", nullptr);
        Ref<ClsXml> message = subpart ? subpart->newChildAtUtf8(INT_MAX, messageTag, nullptr) : nullptr;
        if (!message || !part->getMimeXml(*message, log)) return false;
    }
    if (content.isEmpty()) return true;
    StringBuffer text;
    if (isPlain)
        text.append(content.text());
    else if (isQuotedPrintable)
        ContentCoding().encodeQuotedPrintable(content.getData(), content.getSize(), text);
    else
        ContentCoding().encodeBase64(content.getData(), content.getSize(), text);
    body->put_Cdata(isPlain);
    body->setContentUtf8(text);
    return true;
}

bool MimeMessage2::getMimeXmlSb(StringBuffer& out, LogBase& log) const {
    auto xml = ClsXml::createNewCls();
    xml->setTagUtf8(messageTag);
    xml->put_EmitXmlDecl(false);
    return getMimeXml(*xml, log) && xml->emitXmlSb(false, out, log);
}

MimeMessage2::Part MimeMessage2::createFromXmlNode(const TreeNode& node, bool addPreamble, int& depthLeft,
                                                   LogBase& log) {
    const TreeNode *header = childNamed(node, "header"), *body = childNamed(node, "body");
    if (!header || !body || depthLeft < 0) return nullptr;
    Part part = createNewObject();
    StringBuffer text;
    readHeader(*header, text);
    part->m_header.loadMimeHeaderText(text, nullptr, text.isValidUtf8() ? codepage::utf8 : 0, {}, log);
    part->refreshCachedFields(log);

    text.weakClear();
    if (!body->getFirstChild()) body->copyDecodedContent(text);
    for (const TreeNode* child = body->getFirstChild(); child; child = child->getNextSibling()) {
        if (!child->tagMatches("*:subpart") || !child->getFirstChild()) continue;
        if (--depthLeft < 0) return (log.LogError("The parts are nested too deeply."), nullptr);
        part->addPart(createFromXmlNode(*child->getFirstChild(), addPreamble, depthLeft, log));
        if (depthLeft < 0) return nullptr;
        ++depthLeft;
    }
    if (text.isEmpty() && part->getNumParts() > 0 && addPreamble)
        text.append("This is a multi-part message in MIME format.");

    // What was kept in its charset is so in XML, too; other text is UTF-8 there.
    bool isText = !part->isAttachment() && part->isInCharset();
    if (!isText) part->m_charset.clear();
    _qvCharset charset;
    charset.setByCodePage(codepage::utf8);
    if (part->getCodePage() == codepage::utf16 && text.contains("=00")) charset = part->m_charset;
    StringBuffer encoding(part->isMultipart() && body->isCdata() ? StringBuffer() : part->m_transferEncoding);
    part->setMimeBodyByEncoding(encoding, text, charset, isText, false, log);
    return part;
}

// None for what ends before its root does: a part of a mail would pass for the mail.
static std::unique_ptr<TreeInfo> readWhole(TextView xml, LogBase& log) {
    auto document = TreeNode::parseXml(xml, {.trimContent = false});
    if (document && document->isWhole) return document;
    log.LogError("This is no XML, or its end is missing.");
    return nullptr;
}

MimeMessage2::Part MimeMessage2::createFromXml(TextView xml, TextView rootTag, bool addPreamble, LogBase& log) {
    auto document = readWhole(xml, log);
    if (!document) return nullptr;
    const TreeNode* node = &document->root();
    if (!node->tagEquals(rootTag)) node = document->root().searchTag(nullptr, rootTag);
    int depthLeft = maxDepth;
    return node ? createFromXmlNode(*node, addPreamble, depthLeft, log) : nullptr;
}

bool MimeMessage2::loadAllFromXml(TextView xml, std::vector<Part>& messages, TextView rootTag, bool addPreamble,
                                  LogBase& log) {
    auto document = readWhole(xml, log);
    if (!document) return false;
    forEachMessage(document->root(), rootTag, [&](const TreeNode& node) {
        int depthLeft = maxDepth;
        if (Part message = createFromXmlNode(node, addPreamble, depthLeft, log)) messages.push_back(std::move(message));
    });
    return !messages.empty() || document->root().tagMatches("*:email_bundle") ||
           fail(log, "The XML has no mails in it.");
}

}  // namespace quarvel
