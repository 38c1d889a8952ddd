// Bodies: from texts, bytes and files, and back.

#include "api/BinData.h"
#include "core/Ascii.h"
#include "core/MethodFrame.h"
#include "core/Unicode.h"
#include "crypto/asn1/AsnXml.h"
#include "header/FileTypes.h"
#include "mail/mime/api/AddressedPart.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

// What is set as a body takes the place of the parts.
void removeParts(MimeMessage2& part, LogBase& log) {
    part.removeAllParts();
    if (part.isMultipart()) part.setBoundary("", log);
}

// A PKCS #7 file may come as text.
void decodePkcs7Text(DataBuffer& data, LogBase& log) {
    if (!data.is7bit()) return;
    log.LogInfo("Input file contains only 7bit bytes, perhaps this is Base64 encoded data?");
    StringBuffer text(data.text());
    text.replaceFirstOccurrence("-----BEGIN PKCS7-----", "", false);
    text.replaceFirstOccurrence("-----END PKCS7-----", "", false);
    data.clear();
    ContentCoding::decodeBase64ToDb(text, data);
    log.LogDataInt64("NumBytesAfterBase64Decoding", int64_t(data.getSize()));
}

// How to read a text file whose charset nobody names.
int guessFileCodePage(const DataBuffer& data) {
    int obvious = data.detectObviousCodePage();
    if (obvious > 0) return obvious;
    return isValidUtf8Text(data.text()) ? codepage::utf8 : legacyCodePage();
}

}  // namespace

bool ClsMime::fillFromFile(MimeMessage2& part, const XString& path, bool isAttachment, LogBase& log) {
    DataBuffer data;
    if (!data.loadFileX(path, log)) return false;
    if (data.isEmpty()) return fail(log, "File is empty.");
    std::string_view file = path.view(), extension = file.substr(file.rfind('.') + 1);
    StringBuffer type(file.find('.') == std::string_view::npos ? "application/octet-stream"
                                                               : lookupContentTypeByExt(extension));
    if (type.equals("application/x-pkcs7-mime") || type.equals("application/pkcs7-mime")) decodePkcs7Text(data, log);

    // An attachment keeps its bytes, whatever they are. A body is text, for which a charset must be found.
    const bool isText = !isAttachment && type.beginsWith("text/");
    _qvCharset charset, written;
    if (isText) {
        StringBuffer declared;
        bool isDeclared = type.equals("text/xml") && DataBuffer::findXmlEncodingValue(data.text(), declared);
        if (!isDeclared || !charset.setByName(declared)) charset = part.getCharset();
        written = charset;
        if (charset.getCodePage() == 0) {
            charset.setByCodePage(guessFileCodePage(data));
            written.setByCodePage(codepage::utf8);
        }
    }
    removeParts(part, log);
    part.setTransferEncoding(!isText ? "base64" : data.is7bit() ? "7bit" : "quoted-printable", log);
    const bool isNamed = isAttachment || !isText;
    const std::string_view name = file.substr(file.find_last_of("/\\") + 1);
    if (isNamed) part.setFilename(name, log);
    part.clearCharset(log);
    MimeMessage2::TypeFields fields;
    fields.type = type;
    fields.name = isNamed ? name : "";
    fields.boundary = fields.protocol = fields.micalg = "";
    part.setContentTypeFields(fields, log);
    if (isText) part.setCharset(written, log);
    part.setBodyBytes(data.bytes(), charset, isText, log);
    part.encodeLongLines(log);
    return true;
}

bool ClsMime::SetBodyFromFile(const XString& path) {
    MethodFrame frame(*this, "SetBodyFromFile");
    frame.log().LogDataX("path", path);
    return frame.finish(fillFromFile(*Addressed(*this, frame.log(), Addressed::newContent), path, false, frame.log()));
}

void ClsMime::SetBody(const XString& text) {
    MethodFrame frame(*this, "SetBody");
    Addressed part(*this, frame.log(), Addressed::newContent);
    part->setBodyFromXString(text);
    part->encodeLongLines(frame.log());
}

bool ClsMime::setTypedBody(TextView method, const XString& text, TextView mediaType) {
    MethodFrame frame(*this, method);
    LogBase& log = frame.log();
    Addressed part(*this, log, Addressed::newContent);
    log.LogData("existingCharset", part->getCharsetName());
    if (equalIgnoringCase(mediaType, "text/html")) log.LogDataBool("is7bit", text.is7bit());
    removeParts(*part, log);
    part->setBodyFromTypedText(text, mediaType, log);
    return frame.finish(true);
}

bool ClsMime::SetBodyFromHtml(const XString& html) { return setTypedBody("SetBodyFromHtml", html, "text/html"); }
bool ClsMime::SetBodyFromPlainText(const XString& text) {
    return setTypedBody("SetBodyFromPlainText", text, "text/plain");
}
bool ClsMime::SetBodyFromXml(const XString& xml) { return setTypedBody("SetBodyFromXml", xml, "text/xml"); }

bool ClsMime::SetBodyFromBinary(const DataBuffer& bytes) {
    MethodFrame frame(*this, "SetBodyFromBinary");
    Addressed part(*this, frame.log(), Addressed::newContent);
    removeParts(*part, frame.log());
    part->setBodyRaw(bytes.bytes());
    part->setTransferEncoding("base64", frame.log());
    return frame.finish(true);
}

bool ClsMime::SetBodyFromEncoded(const XString& encoding, const XString& text) {
    MethodFrame frame(*this, "SetBodyFromEncoded");
    LogBase& log = frame.log();
    Addressed part(*this, log, Addressed::newContent);
    removeParts(*part, log);
    part->setTransferEncoding(encoding, log);
    bool isBase64 = equalIgnoringCase(encoding.view(), "base64");
    if (part->getContentType().isEmpty())
        part->setContentType(isBase64 ? "application/octet-stream" : "text/plain", true, log);
    // A plain text is Unicode already.
    bool isEncoded = isBase64 || equalIgnoringCase(encoding.view(), "quoted-printable");
    part->setBodyEncoded(encoding, text, isEncoded ? part->getCharset() : _qvCharset(), part->isText(), log);
    return frame.finish(true);
}

void ClsMime::UrlEncodeBody(const XString& charset) {
    MethodFrame frame(*this, "UrlEncodeBody");
    frame.log().LogDataX("charset", charset);
    Addressed(*this, frame.log())->urlEncodeBody(charset, frame.log());
}

void ClsMime::Convert8Bit() {
    MethodFrame frame(*this, "Convert8Bit");
    Addressed(*this, frame.log(), Addressed::partsToo)->convert8Bit(frame.log());
}

bool ClsMime::GetBodyBinary(DataBuffer& out) {
    MethodFrame frame(*this, "GetBodyBinary");
    Addressed(*this, frame.log())->getBodyCopy(out);
    return frame.finish(true);
}

bool ClsMime::GetBodyBd(ClsBinData& out) {
    MethodFrame frame(*this, "GetBodyBd");
    return frame.finish(out.append(Addressed(*this, frame.log())->getBodyDb()));
}

void ClsMime::GetBodyDecoded(XString& out) {
    MethodFrame frame(*this, "GetBodyDecoded");
    Addressed part(*this, frame.log());
    frame.log().LogDataSb("contentType", part->getContentType());
    StringBuffer text(part->getBodyDb().text());
    if (part->isText()) text.replaceChar(0, ' ');
    out.takeUtf8Sb(text);
}

void ClsMime::GetBodyEncoded(XString& out) {
    MethodFrame frame(*this, "GetBodyEncoded");
    Addressed part(*this, frame.log());
    StringBuffer charset, text;
    bool isUnencodedText = part->getCharsetOf8bitText(charset);
    if (isUnencodedText && !charset.equals("utf-8")) frame.log().LogDataSb("charset", charset);
    if (isUnencodedText && part->getNumParts() == 0)
        text.append(part->getBodyDb().text());  // characters, in whatever charset they are written
    else
        part->getMimeBodyEncoded2(text, frame.log());
    out.takeUtf8Sb(text);
}

void ClsMime::GetEntireBody(XString& out) {
    MethodFrame frame(*this, "GetEntireBody");
    getText(true, out, frame.log());
}

bool ClsMime::SaveBody(const XString& path) {
    MethodFrame frame(*this, "SaveBody");
    frame.log().LogDataQpSb("destPathUtf8_QP", path.getUtf8Sb());
    DataBuffer body;
    Addressed(*this, frame.log())->getFileContent(body);
    return frame.finish(body.saveToFileUtf8(path, frame.log()));
}

bool ClsMime::AsnBodyToXml(XString& out) {
    MethodFrame frame(*this, "AsnBodyToXml");
    StringBuffer xml;
    bool success = der_to_xml(Addressed(*this, frame.log())->getBodyDb().bytes(), xml, nullptr, frame.log());
    if (!success) {
        frame.log().LogError("Failed to convert MIME body from ASN.1 to XML");
        frame.log().LogInfo("Make sure body is actually ASN.1 data.");
    }
    return frame.finish(success && out.takeUtf8Sb(xml));
}

}  // namespace quarvel
