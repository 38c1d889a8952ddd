// Header fields, sender, recipients and date.

#include "api/DateTime.h"
#include "core/Ascii.h"
#include "core/MethodFrame.h"
#include "io/DateParser.h"
#include "mail/api/Email.h"

namespace quarvel {

namespace {

constexpr char bounceField[] = "QVX-Bounce-Address", listField[] = "QVX-FileDistList",
               receiptField[] = "QVX-ReturnReceipt", receiptToField[] = "Disposition-Notification-To",
               mailerField[] = "X-Mailer", uidlField[] = "X-UIDL";

XString trimmedText(const XString& text) {
    XString trimmed(text);
    trimmed.trim2();
    return trimmed;
}

}  // namespace

// For other classes

bool ClsEmail::getHeaderField(TextView name, StringBuffer& out) {
    CritSecExitor lock(*this);
    return m_mail->getHeaderField(name, out);
}

bool ClsEmail::hasHeaderField(TextView name) {
    CritSecExitor lock(*this);
    return m_mail->root().header().hasField(name);
}

void ClsEmail::renewMessageId(TextView before, TextView id, LogBase& log) {
    CritSecExitor lock(*this);
    StringBuffer current;
    m_mail->getHeaderField("Message-ID", current);
    if (current.equals(before)) setHeaderFieldUtf8("Message-ID", id, log);
}

void ClsEmail::setHeaderFieldUtf8(TextView name, TextView value, LogBase& log) {
    CritSecExitor lock(*this);
    Email2& mail = getEmail2();
    mail.chooseCharsetIfNecessary(value, log);
    if (trimmedText(name).equalsIgnoreCaseUsAscii("content-transfer-encoding"))
        mail.setTextTransferEncoding(value, log);
    else
        mail.setHeaderFieldEx(name, value, get_PrependHeaders(), log);
}

void ClsEmail::removeHeaderField(TextView name) {
    CritSecExitor lock(*this);
    getEmail2().removeHeaderField(name);
}

void ClsEmail::readField(TextView name, XString& out) {
    CritSecExitor lock(*this);
    StringBuffer value;
    m_mail->root().getHeaderField(name, value, log());
    out.takeUtf8Sb(value);
}

// Any fields

bool ClsEmail::get_PrependHeaders() const { return setting(&Settings::prependHeaders); }
void ClsEmail::put_PrependHeaders(bool prepend) {
    m_settings.change([&](auto& settings) { settings.prependHeaders = prepend; });
}

void ClsEmail::get_Header(XString& out) {
    MethodFrame frame(*this, "Header", MethodFrame::brief);
    StringBuffer header;
    m_mail->getHeaderText(header, frame.log());
    header.ansiToUtf8();
    out.takeUtf8Sb(header);
}

int ClsEmail::get_NumHeaderFields() {
    CritSecExitor lock(*this);
    return m_mail->root().getNumHeaderFields();
}

bool ClsEmail::AddHeaderField(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddHeaderField", MethodFrame::brief);
    setHeaderFieldUtf8(name, value, frame.log());
    return true;
}

void ClsEmail::AddHeaderField2(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddHeaderField2", MethodFrame::brief);
    const XString trimmed = trimmedText(name);
    Email2& mail = getEmail2();
    mail.chooseCharsetIfNecessary(value, frame.log());
    if (trimmed.equalsIgnoreCaseUsAscii("content-transfer-encoding"))
        mail.setTextTransferEncoding(value, frame.log());
    else
        mail.addHeaderField(trimmed, value, get_PrependHeaders(), frame.log());
}

void ClsEmail::RemoveHeaderField(const XString& name) {
    MethodFrame frame(*this, "RemoveHeaderField", MethodFrame::brief);
    removeHeaderField(name);
}

bool ClsEmail::GetHeaderField(const XString& name, XString& out) {
    MethodFrame frame(*this, "GetHeaderField", MethodFrame::brief);
    const XString trimmed = trimmedText(name);
    if (trimmed.isEmpty()) return fail(frame.log(), "Field name is missing");
    StringBuffer value;
    if (m_mail->root().getHeaderField(trimmed, value, frame.log())) return out.takeUtf8Sb(value);
    frame.log().LogError("Header field does not exist");
    frame.log().LogDataX("fieldName", trimmed);
    return false;
}

void ClsEmail::GetHeaderFieldName(int index, XString& out) {
    MethodFrame frame(*this, "GetHeaderFieldName", MethodFrame::brief);
    StringBuffer name;
    m_mail->root().getHeaderFieldName(index, name);
    out.takeUtf8Sb(name);
}

void ClsEmail::GetHeaderFieldValue(int index, XString& out) {
    MethodFrame frame(*this, "GetHeaderFieldValue", MethodFrame::brief);
    StringBuffer value;
    m_mail->root().getHeaderFieldValue(index, true, value, frame.log());
    out.takeUtf8Sb(value);
}

bool ClsEmail::GetMbHeaderField(const XString& name, const XString& charset, DataBuffer& out) {
    MethodFrame frame(*this, "GetMbHeaderField2", MethodFrame::brief);
    XString value;
    readField(name, value);
    return value.isEmpty() || (toCharset(value, charset, out), true);
}

bool ClsEmail::HasHeaderMatching(const XString& name, const XString& pattern, bool caseSensitive) {
    MethodFrame frame(*this, "HasHeaderMatching", MethodFrame::brief);
    return m_mail->root().header().fieldValueMatches(name, pattern, !caseSensitive);
}

// Fields with a member of their own

void ClsEmail::get_Subject(XString& out) {
    MethodFrame frame(*this, "Subject", MethodFrame::brief);
    readField("Subject", out);
    frame.log().LogDataX("subject", out);
    if (frame.log().isVerbose()) frame.log().LogDataHex("utf8Bytes", out.getUtf8(), out.getSizeUtf8());
}

void ClsEmail::put_Subject(const XString& text) {
    MethodFrame frame(*this, "put_Subject", MethodFrame::brief);
    getEmail2().setHeaderField("Subject", text, frame.log());
    m_mail->chooseCharsetIfNecessary(text, frame.log());
}

void ClsEmail::get_BounceAddress(XString& out) { readField(bounceField, out); }
void ClsEmail::put_BounceAddress(const XString& address) {
    CritSecExitor lock(*this);
    getEmail2().setHeaderField(bounceField, address, log());
}

void ClsEmail::get_Sender(XString& out) { readField(hasHeaderField(bounceField) ? bounceField : "Sender", out); }

void ClsEmail::get_Mailer(XString& out) { readField(mailerField, out); }
void ClsEmail::put_Mailer(const XString& name) {
    CritSecExitor lock(*this);
    getEmail2().setHeaderField(mailerField, trimmedText(name), log());
}

void ClsEmail::get_FileDistList(XString& out) { readField(listField, out); }
void ClsEmail::put_FileDistList(const XString& path) {
    CritSecExitor lock(*this);
    const XString trimmed = trimmedText(path);
    if (trimmed.isEmpty())
        getEmail2().removeHeaderField(listField);
    else
        getEmail2().setHeaderField(listField, trimmed, log());
}

bool ClsEmail::get_ReturnReceipt() {
    XString wish, receiver;
    readField(receiptField, wish);
    readField(receiptToField, receiver);
    return wish.equalsUtf8("YES") || !receiver.isEmpty();
}

void ClsEmail::put_ReturnReceipt(bool wanted) {
    CritSecExitor lock(*this);
    if (wanted) return getEmail2().setHeaderField(receiptField, "YES", log());
    getEmail2().removeHeaderField(receiptField);
    m_mail->removeHeaderField(receiptToField);
}

void ClsEmail::get_Uidl(XString& out) { readField(uidlField, out); }

bool ClsEmail::UidlEquals(ClsEmail& other) {
    CritSecPairExitor lock(*this, other);
    XString own, others;
    get_Uidl(own);
    other.get_Uidl(others);
    return !others.isEmpty() && own.equalsX(others);
}

int64_t ClsEmail::GetImapUid() {
    MethodFrame frame(*this, "GetImapUid", MethodFrame::brief);
    StringBuffer uid, isUid;
    int64_t found = -1;
    if (!getHeaderField("qvx-imap-uid", uid))
        frame.log().LogInfo("No qvx-imap-uid header field is present.");
    else if (!getHeaderField("qvx-imap-isUid", isUid))
        frame.log().LogInfo("No qvx-imap-isUid header found.");
    else if (!isUid.equalsNoCase("YES"))
        frame.log().LogInfo("This email was fetched by sequence number and therefore no UID is available.");
    else
        found = uid.int64Value();
    if (found < 0) frame.log().LogError("No IMAP UID found within email object.");
    return found;
}

// Sender

void ClsEmail::get_From(XString& out) {
    CritSecExitor lock(*this);
    StringBuffer text;
    m_mail->getFromFull(text, log());
    out.takeUtf8Sb(text);
    out.qbDecodeToUtf8();
}

void ClsEmail::put_From(const XString& text) {
    MethodFrame frame(*this, "put_From", MethodFrame::brief);
    frame.log().LogDataX("fromStr", text);
    getEmail2().setFrom(text, frame.log());
    XString decoded(text);
    decoded.qbDecodeToUtf8();
    m_mail->chooseCharsetIfNecessary(decoded, frame.log());
}

void ClsEmail::get_FromAddress(XString& out) {
    MethodFrame frame(*this, "FromAddress", MethodFrame::brief);
    StringBuffer address;
    m_mail->getFromAddress(address);
    frame.log().LogDataSb("fromAddress", address);
    out.takeUtf8Sb(address);
}

void ClsEmail::put_FromAddress(const XString& address) {
    CritSecExitor lock(*this);
    getEmail2().setFromAddress(trimmedText(address), log());
}

void ClsEmail::get_FromName(XString& out) {
    CritSecExitor lock(*this);
    StringBuffer name;
    m_mail->getFromName(name, log());
    out.takeUtf8Sb(name);
}

void ClsEmail::put_FromName(const XString& name) {
    MethodFrame frame(*this, "put_FromName", MethodFrame::brief);
    getEmail2().chooseCharsetIfNecessary(name, frame.log());
    m_mail->setFromName(trimmedText(name), frame.log());
}

void ClsEmail::get_ReplyTo(XString& out) {
    CritSecExitor lock(*this);
    StringBuffer value, text;
    _qvEmailAddress address;
    m_mail->getHeaderField("Reply-To", value);
    if (address.loadSingleEmailAddr(value, 0, log())) {
        address.displayName.qbDecodeToUtf8();
        address.emitOneAsMimeField(text, {.encodeNames = false}, log());
    }
    out.takeUtf8Sb(text);
}

void ClsEmail::put_ReplyTo(const XString& text) {
    CritSecExitor lock(*this);
    getEmail2().setReplyTo(text, log());
}

// Recipients

bool ClsEmail::addRecipient(TextView method, Email2::Kind kind, const XString& name, const XString& address) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    LogBase& log = frame.log();
    XString shownName = trimmedText(name), trimmedAddress = trimmedText(address);
    // The blind ones are in no field, so that their names need no charset, and may be anything.
    if (kind != Email2::bcc) {
        if (shownName.equalsX(trimmedAddress)) shownName.clear();
        getEmail2().chooseCharsetIfNecessary(name, log);
    }
    log.LogDataX("name", shownName);
    log.LogDataX("address", trimmedAddress);
    if (trimmedAddress.isEmpty()) return fail(log, "No Email Address was provided");
    return getEmail2().addRecipient(kind, shownName, trimmedAddress, log) || fail(log, "invalid email address");
}

bool ClsEmail::AddTo(const XString& name, const XString& address) {
    return addRecipient("AddTo", Email2::to, name, address);
}
bool ClsEmail::AddCC(const XString& name, const XString& address) {
    return addRecipient("AddCC", Email2::cc, name, address);
}
bool ClsEmail::AddBcc(const XString& name, const XString& address) {
    return addRecipient("AddBcc", Email2::bcc, name, address);
}

bool ClsEmail::addRecipients(TextView method, Email2::Kind kind, const XString& list) {
    MethodFrame frame(*this, method);
    LogBase& log = frame.log();
    XString addresses = trimmedText(list);
    if (!addresses.containsSubstringUtf8(",")) addresses.replaceChar(';', ',');
    log.LogDataX("addresses", addresses);
    if (addresses.isEmpty()) return frame.finish(fail(log, "No email addresses."));
    return frame.finish(getEmail2().addRecipientsFromList(kind, addresses, log) > 0 ||
                        fail(log, "No valid email addresses found."));
}

bool ClsEmail::AddMultipleTo(const XString& list) { return addRecipients("AddMultipleTo", Email2::to, list); }
bool ClsEmail::AddMultipleCC(const XString& list) { return addRecipients("AddMultipleCC", Email2::cc, list); }
bool ClsEmail::AddMultipleBcc(const XString& list) { return addRecipients("AddMultipleBcc", Email2::bcc, list); }

void ClsEmail::clearRecipients(Email2::Kind kind) {
    CritSecExitor lock(*this);
    getEmail2().clearRecipients(kind);
}

void ClsEmail::ClearTo() { clearRecipients(Email2::to); }
void ClsEmail::ClearCC() { clearRecipients(Email2::cc); }
void ClsEmail::ClearBcc() { clearRecipients(Email2::bcc); }

int ClsEmail::countRecipients(Email2::Kind kind) {
    CritSecExitor lock(*this);
    return m_mail->recipients(kind).getSize();
}

int ClsEmail::get_NumTo() { return countRecipients(Email2::to); }
int ClsEmail::get_NumCC() { return countRecipients(Email2::cc); }
int ClsEmail::get_NumBcc() { return countRecipients(Email2::bcc); }

bool ClsEmail::getRecipient(TextView method, Email2::Kind kind, int index, XString& out) {
    MethodFrame frame(*this, method, MethodFrame::brief);
    StringBuffer text;
    return m_mail->getRecipientFull(kind, index, text, frame.log()) && out.takeUtf8Sb(text);
}

bool ClsEmail::GetTo(int index, XString& out) { return getRecipient("GetTo", Email2::to, index, out); }
bool ClsEmail::GetCC(int index, XString& out) { return getRecipient("GetCC", Email2::cc, index, out); }
bool ClsEmail::GetBcc(int index, XString& out) { return getRecipient("GetBcc", Email2::bcc, index, out); }

void ClsEmail::getRecipientText(Email2::Kind kind, int index, XString _qvEmailAddress::*text, XString& out) {
    CritSecExitor lock(*this);
    const _qvEmailAddress* recipient = m_mail->recipients(kind).elementAt(index);
    out.setFromUtf8(recipient ? TextView(recipient->*text) : TextView(""));
}

void ClsEmail::GetToAddr(int index, XString& out) {
    getRecipientText(Email2::to, index, &_qvEmailAddress::address, out);
}
void ClsEmail::GetCcAddr(int index, XString& out) {
    getRecipientText(Email2::cc, index, &_qvEmailAddress::address, out);
}
void ClsEmail::GetBccAddr(int index, XString& out) {
    getRecipientText(Email2::bcc, index, &_qvEmailAddress::address, out);
}
void ClsEmail::GetCcName(int index, XString& out) {
    getRecipientText(Email2::cc, index, &_qvEmailAddress::displayName, out);
}
void ClsEmail::GetBccName(int index, XString& out) {
    getRecipientText(Email2::bcc, index, &_qvEmailAddress::displayName, out);
}
// Some mail programs put apostrophes around names.
void ClsEmail::GetToName(int index, XString& out) {
    getRecipientText(Email2::to, index, &_qvEmailAddress::displayName, out);
    std::string_view name = out.view();
    if (name.starts_with('\'')) name.remove_prefix(1);
    if (name.ends_with('\'')) name.remove_suffix(1);
    if (name.size() != out.getSizeUtf8()) out = XString(StringBuffer(name));
}

// Date

QuarvelSysTime ClsEmail::getDate(bool local) {
    CritSecExitor lock(*this);
    QuarvelSysTime date = m_mail->getDate();
    if (local)
        date.toLocalTime();
    else
        date.toGmtTime();
    _qvDateParser::repairSysTime(date);
    return date;
}

void ClsEmail::setDate(const QuarvelSysTime& date, LogBase& log) {
    log.LogDataSysTime("dateTime", date);
    StringBuffer text;
    _qvDateParser::sysTimeToRfc822(date, text);
    getEmail2().setDate(text, log);
}

void ClsEmail::get_EmailDateStr(XString& out) { getDate(false).getRfc822StringX(out); }
void ClsEmail::get_LocalDateStr(XString& out) { getDate(true).getRfc822StringX(out); }

void ClsEmail::put_EmailDateStr(const XString& rfc822) {
    MethodFrame frame(*this, "put_EmailDateStr", MethodFrame::brief);
    QuarvelSysTime date;
    if (date.setFromRfc822String(rfc822, frame.log())) setDate(date, frame.log());
}

int ClsEmail::get_NumDaysOld() {
    CritSecExitor lock(*this);
    StringBuffer date;
    m_mail->getHeaderField("Date", date);
    date.trim();
    return date.isEmpty() ? -9999 : m_mail->getDate().daysUntilNow();
}

Ref<ClsDateTime> ClsEmail::GetDt() {
    MethodFrame frame(*this, "GetDt", MethodFrame::brief);
    auto date = makeRef<ClsDateTime>();
    date->setFromSysTime(getDate(false));
    return date;
}

bool ClsEmail::SetDt(ClsDateTime& date) {
    const QuarvelSysTime time = date.getSysTime();
    MethodFrame frame(*this, "SetDt", MethodFrame::brief);
    setDate(time, frame.log());
    return true;
}

}  // namespace quarvel
