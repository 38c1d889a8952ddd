#include "mail/email/Email2.h"

#include <string>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/TextHash.h"
#include "io/DateParser.h"

namespace quarvel {

namespace {

constexpr char bounceField[] = "QVX-Bounce-Address";

StringBuffer onOneLine(TextView text) {
    StringBuffer line(text);
    line.removeCharOccurrences('\r');
    line.removeCharOccurrences('\n');
    return line;
}

// The fields whose values are kept beside them, or checked.
enum class FieldKind { other, date, from, replyTo, contentType };
FieldKind kindOf(TextView name) {
    constexpr std::pair<std::string_view, FieldKind> kinds[] = {{"date", FieldKind::date},
                                                                {"from", FieldKind::from},
                                                                {"reply-to", FieldKind::replyTo},
                                                                {"content-type", FieldKind::contentType}};
    for (auto& [known, kind] : kinds)
        if (equalIgnoringCase(name, known)) return kind;
    return FieldKind::other;
}

}  // namespace

Email2::Mail Email2::createNewObject(LogBase& log) {
    Mail mail(new Email2);
    MimeMessage2& root = mail->root();
    root.setMailMode();
    root.setHeaderField("MIME-Version", "1.0", log);
    mail->setDateNow(log);
    if (!mail->generateMessageId(log)) return nullptr;
    root.setNewContentType({.type = "text/plain"}, log);
    root.setCharsetName("us-ascii", log);
    root.setFormatFlowed(true, log);
    root.setTransferEncoding("7bit", log);
    root.setHeaderField("X-Priority", "3 (Normal)", log);
    return mail;
}

Email2::Mail Email2::clone_v3() {
    Mail copy(new Email2);
    copy->m_root = root().clone();
    copy->common = common;
    copy->m_from = m_from;
    copy->m_bounceOfFrom = m_bounceOfFrom;
    copy->m_date = m_date;
    for (Kind kind : {to, cc, bcc})
        for (auto& recipient : recipients(kind))
            copy->m_recipients[kind - 1].appendObject(std::make_unique<_qvEmailAddress>(*recipient));
    return copy;
}

size_t Email2::getHeapSize() const {
    constexpr size_t perRecipient = 200;
    size_t size = sizeof *this + m_root->getHeapSize(true);
    for (auto& list : m_recipients) size += size_t(list.getSize()) * perRecipient;
    return size;
}

// Header fields

void Email2::setHeaderFieldEx(TextView name, TextView value, bool atTop, LogBase& log) {
    if (name.empty()) return;
    noteField(name);
    const StringBuffer text = onOneLine(value);
    switch (kindOf(name)) {
        case FieldKind::date:
            return setDate(text, log);
        case FieldKind::replyTo:
            return setReplyTo(text, log);
        case FieldKind::from:
            if (text.containsChar('@')) {
                setFrom(text, log);
                return;
            }
            setFromName(text, log);
            root().setHeaderField("From", text, log);
            return;
        case FieldKind::contentType:
            root().changeHeaderField(name, text, {.atTop = atTop}, log);
            if (common.charset.getCodePage() == 0) common.charset = root().getCharset();
            return;
        case FieldKind::other:
            root().changeHeaderField(name, text, {.atTop = atTop, .allowEmpty = true}, log);
    }
}

void Email2::addHeaderField(TextView name, TextView value, bool atTop, LogBase& log) {
    const bool isOnlyOne = kindOf(name) != FieldKind::other || equalIgnoringCase(name, "Content-Transfer-Encoding") ||
                           equalIgnoringCase(name, "Content-ID");
    noteField(name);
    if (isOnlyOne)
        setHeaderFieldEx(name, value, atTop, log);
    else
        root().addHeaderField(name, onOneLine(value), log, atTop);
}

// Whoever says himself where bounces go has the last word.
void Email2::noteField(TextView name) {
    if (equalIgnoringCase(name, bounceField)) m_bounceOfFrom.clear();
}

void Email2::removeHeaderField(TextView name) {
    if (equalIgnoringCase(name, "to")) m_recipients[to - 1].removeAllObjects();
    if (equalIgnoringCase(name, "cc")) m_recipients[cc - 1].removeAllObjects();
    if (equalIgnoringCase(name, "from")) m_from.clear();
    root().removeHeaderField(name, true);
}

bool Email2::getHeaderField(TextView name, StringBuffer& out) const {
    out.weakClear();
    return root().header().getMimeFieldUtf8(name, out);
}

void Email2::getHeaderText(StringBuffer& out, LogBase& log) const {
    root().header().getMimeHeader(out, nullptr, common.charset.getCodePage(), false, log);
}

// Sender and date

_qvEmailAddress::Form Email2::addressForm() const {
    const int codePage = common.charset.getCodePage();
    return {.codePage = codePage, .useQ = readsWellAsQ(codePage)};
}

void Email2::writeFrom(LogBase& log) {
    StringBuffer value;
    m_from.emitOneAsMimeField(value, addressForm(), log);
    root().setHeaderField("From", value, log);
    // He gets what cannot be delivered, unless the program has named somebody for that.
    if (m_from.address.isEmpty()) return;
    StringBuffer bounce;
    if (getHeaderField(bounceField, bounce) && (m_bounceOfFrom.isEmpty() || !bounce.equals(m_bounceOfFrom))) return;
    root().setHeaderField(bounceField, m_from.address, log);
    getHeaderField(bounceField, m_bounceOfFrom);
}

bool Email2::setFrom(TextView text, LogBase& log) {
    _qvEmailAddress found;
    if (!found.loadSingleEmailAddr(text, 0, log)) return false;
    found.displayName.qbDecodeToUtf8();
    m_from = std::move(found);
    writeFrom(log);
    return true;
}

void Email2::setFromAddress(TextView address, LogBase& log) {
    if (address.view().find('@') == std::string_view::npos) return;
    m_from.address.setFromSbUtf8(onOneLine(address));
    writeFrom(log);
}

void Email2::setFromName(TextView name, LogBase& log) {
    m_from.displayName.setFromSbUtf8(onOneLine(name));
    writeFrom(log);
}

void Email2::getFromAddress(StringBuffer& out) const { out = onOneLine(m_from.address); }

void Email2::getFromName(StringBuffer& out, LogBase& log) {
    StringBuffer field;
    if (m_from.displayName.isEmpty() && m_from.address.isEmpty() && root().getHeaderField("From", field, log)) {
        field.chopAtFirstChar('<');
        field.trim();
        field.removeCharOccurrences('"');
        m_from.displayName.setFromSbUtf8(field);
    }
    out.setString(m_from.displayName);
}

void Email2::getFromFull(StringBuffer& out, LogBase& log) const {
    StringBuffer text;
    if (!m_from.address.isEmpty()) m_from.emitOneAsMimeField(text, {.encodeNames = false}, log);
    if (text.isEmpty()) root().header().getMimeFieldUtf8("From", text);
    out = onOneLine(text);
}

void Email2::setReplyTo(TextView text, LogBase& log) {
    _qvEmailAddress address;
    StringBuffer value;
    if (address.loadSingleEmailAddr(text, 0, log)) address.emitOneAsMimeField(value, addressForm(), log);
    root().setHeaderField("Reply-To", value, log);
}

void Email2::setDate(TextView text, LogBase& log) {
    _qvDateParser::parseRfc822Date(text, m_date, log);
    root().setHeaderField("Date", onOneLine(text), log);
}

void Email2::setDateNow(LogBase& log) {
    StringBuffer text;
    _qvDateParser::generateCurrentLocalDateRFC822(text);
    setDate(text, log);
}

void Email2::getSmtpReversePath(StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "getSmtpReversePath", log.isVerbose());
    auto take = [&](TextView source, TextView text) {
        out.setString(text);
        _qvEmailAddress named;
        if (out.containsChar('<') && out.containsChar('@') && named.loadSingleEmailAddr(text, 0, log))
            out.setString(named.address);
        out.removeCharOccurrences('<');
        out.removeCharOccurrences('>');
        out.trim();
        if (!out.isEmpty()) log.LogDataSb(source, out);
        return !out.isEmpty();
    };
    auto takeField = [&](TextView source, TextView name) {
        StringBuffer value;
        return getHeaderField(name, value) && take(source, value);
    };
    if (takeField("fromQvxBounceAddr", bounceField) || takeField("fromReturnPath", "Return-Path") ||
        take("fromAddr822", m_from.address))
        return;
    StringBuffer from;
    if (getHeaderField("From", from) && m_from.loadSingleEmailAddr(from, 0, log) &&
        take("fromMimeHeader", m_from.address))
        return;
    if (!takeField("fromReplyTo", "Reply-To") && log.isVerbose()) log.LogInfo("fromNothing");
}

// Recipients

void Email2::writeRecipients() const {
    LogNull quiet;
    for (auto [kind, name] : {std::pair(to, "To"), {cc, "Cc"}}) {
        if (!std::exchange(m_isNewerThanField[kind - 1], false)) continue;
        StringBuffer value;
        _qvEmailAddress::emitAsMimeField(recipients(kind), value, addressForm(), quiet);
        const MimeField* field = m_root->header().findField(name);
        m_root->setHeaderField(field ? StringBuffer(field->name()) : StringBuffer(name), value, quiet);
    }
}

bool Email2::addRecipient(Kind kind, TextView name, TextView address, LogBase&) {
    StringBuffer trimmedName = onOneLine(name), trimmedAddress = onOneLine(address);
    trimmedName.trim();
    trimmedAddress.trim();
    if (trimmedAddress.isEmpty()) return false;
    auto recipient = _qvEmailAddress::createNewObject();
    recipient->displayName.takeUtf8Sb(trimmedName);
    recipient->address.takeUtf8Sb(trimmedAddress);
    m_recipients[kind - 1].appendObject(std::move(recipient));
    m_isNewerThanField[kind - 1] = true;
    return true;
}

int Email2::addRecipientsFromList(Kind kind, TextView text, LogBase& log) {
    _qvEmailAddress::List& list = m_recipients[kind - 1];
    const int before = list.getSize();
    _qvEmailAddress::parseEmailAddressList(text, list, 0, log);
    for (int i = before; i < list.getSize(); ++i) list.elementAt(i)->displayName.qbDecodeToUtf8();
    m_isNewerThanField[kind - 1] |= list.getSize() > before;
    return list.getSize() - before;
}

void Email2::clearRecipients(Kind kind) {
    constexpr const char* names[] = {"To", "Cc", "Bcc"};
    m_recipients[kind - 1].removeAllObjects();
    root().removeHeaderField(names[kind - 1], true);
}

bool Email2::getRecipientFull(Kind kind, int index, StringBuffer& out, LogBase& log) const {
    out.weakClear();
    const _qvEmailAddress* recipient = recipients(kind).elementAt(index);
    return recipient && recipient->emitOneAsMimeField(out, {.encodeNames = false}, log);
}

void Email2::getAllRecipientAddressesOfKind(Kind kind, const Replacements& texts, ExtPtrArraySb& out) const {
    std::unordered_set<std::string, TextHash> known;
    auto isNew = [&](const StringBuffer& address) { return known.insert(inSmallLetters(address.view())).second; };
    for (auto& address : out) isNew(*address);
    for (auto& recipient : recipients(kind)) {
        auto address = std::make_unique<StringBuffer>(recipient->address);
        applyReplacements(texts, *address);
        if (!address->isEmpty() && isNew(*address)) out.appendSb(std::move(address));
    }
}

void Email2::getAllRecipientAddressesA(const Replacements& texts, ExtPtrArraySb& out) const {
    for (Kind kind : {to, cc, bcc}) getAllRecipientAddressesOfKind(kind, texts, out);
}

// Filters ask for it.
void Email2::appendTerm(TextView name, StringBuffer& out) {
    LogNull quiet;
    StringBuffer value;
    DataBuffer body;
    if (!equalIgnoringCase(name, "body"))
        root().getHeaderField(name, value, quiet);
    else if (getBodyData(root(), body))
        value.takeDataBuffer(body);
    out.appendSb(value);
}

}  // namespace quarvel
