// Answers, and reports on what became of a mail.

#include "api/StringArray.h"
#include "core/MethodFrame.h"
#include "mail/api/Email.h"
#include "xml/api/Xml.h"

namespace quarvel {

namespace {

MimeMessage2& addPart(MimeMessage2& parent) {
    parent.addPart(MimeMessage2::createNewObject());
    return *parent.getPart(parent.getNumParts() - 1);
}

}  // namespace

Ref<ClsEmail> ClsEmail::CreateReply() {
    MethodFrame frame(*this, "CreateReply");
    Email2::Mail answer = getEmail2().clone_v3();
    answer->convertToReply(frame.log());
    answer->dropAttachments(frame.log());
    frame.finish(true);
    return wrapEmail2(std::move(answer));
}

Ref<ClsEmail> ClsEmail::CreateForward() {
    MethodFrame frame(*this, "CreateForward");
    Email2::Mail answer = getEmail2().clone_v3();
    answer->convertToForward(frame.log());
    frame.finish(true);
    return wrapEmail2(std::move(answer));
}

// The parts of a report (RFC 6522): a text for people, fields for programs, and the mail or its header.
Ref<ClsEmail> ClsEmail::createReport(TextView method, TextView type, const XString& explanation, const XString& xml,
                                     bool headerOnly) {
    MethodFrame frame(*this, method);
    LogBase& log = frame.log();
    auto fields = ClsXml::createNewCls();
    const bool isXml = fields->loadXmlSb(xml.getUtf8Sb(), true, log);
    if (!isXml || fields->get_NumChildren() == 0) {
        if (isXml) log.LogError("The XML has no elements with the fields of the report.");
        frame.finish(false);
        return nullptr;
    }
    auto report = MimeMessage2::createNewObject();
    report->newMultipartReport(type, log);
    report->setHeaderField("MIME-Version", "1.0", log);
    addPart(*report).setBodyFromPlainText(explanation, log);

    StringBuffer lines, content, statusType("message/");
    for (int i = 0; i < fields->get_NumChildren(); ++i) {
        content.weakClear();
        fields->getChildContentByIndexUtf8(i, content);
        lines.append3(fields->getChildTagPtr(i), ": ", content);
        lines.appendCrlf();
    }
    MimeMessage2& status = addPart(*report);
    statusType.append(type);
    status.setContentType(statusType, true, log);
    status.setBodyFromText(lines, {}, log);

    // It goes to others, as a mail that is sent.
    StringBuffer mime;
    copyForOthers()->getMimeText(mime, "QVX-", log);
    MimeMessage2& original = addPart(*report);
    if (headerOnly) {
        mime.chopAtSubstr("\r\n\r\n", false);
        original.setContentType("text/rfc822-headers", true, log);
        original.setBodyFromText(mime, {}, log);
    } else {
        original.newMessageRfc822(mime, log);
    }
    frame.finish(true);
    return wrapEmail2(Email2::createFromMimeObject(std::move(report), {}, log));
}

Ref<ClsEmail> ClsEmail::CreateDsn(const XString& explanation, const XString& xml, bool headerOnly) {
    return createReport("CreateDsn", "delivery-status", explanation, xml, headerOnly);
}

Ref<ClsEmail> ClsEmail::CreateMdn(const XString& explanation, const XString& xml, bool headerOnly) {
    return createReport("CreateMdn", "disposition-notification", explanation, xml, headerOnly);
}

// Reading reports

bool ClsEmail::IsMultipartReport() {
    CritSecExitor lock(*this);
    return m_mail->root().getContentType().equals("multipart/report");
}

bool ClsEmail::GetDeliveryStatusInfo(const XString& fieldName, XString& out) {
    MethodFrame frame(*this, "GetDeliveryStatusInfo");
    return frame.finish(getDeliveryStatusField(m_mail->root(), fieldName, out, frame.log()));
}

Ref<ClsStringArray> ClsEmail::GetDsnFinalRecipients() {
    MethodFrame frame(*this, "GetDsnFinalRecipients");
    auto list = makeRef<ClsStringArray>();
    ExtPtrArraySb addresses;
    getDsnFinalRecipients(m_mail->root(), addresses, frame.log());
    for (auto& address : addresses) list->appendUtf8(*address);
    return list;
}

int ClsEmail::get_NumReports() {
    CritSecExitor lock(*this);
    return getNumReportParts(m_mail->root());
}

bool ClsEmail::GetReport(int index, XString& out) {
    MethodFrame frame(*this, "GetReport");
    StringBuffer text;
    return frame.finish(getReportPart(m_mail->root(), index, text) && out.takeUtf8Sb(text));
}

// Digests: many messages in one

int ClsEmail::get_NumDigests() {
    CritSecExitor lock(*this);
    MimeMessage2* digest = findEnclosure(m_mail->root(), Enclosure::digest);
    return digest ? getNumDigestMessages(*digest) : 0;
}

Ref<ClsEmail> ClsEmail::GetDigest(int index) {
    MethodFrame frame(*this, "GetDigest");
    Email2::Mail mail = m_mail->getDigestMessage(index, getSystemCerts().get(), frame.log());
    return frame.finish(mail != nullptr) ? wrapEmail2(std::move(mail)) : nullptr;
}

}  // namespace quarvel
