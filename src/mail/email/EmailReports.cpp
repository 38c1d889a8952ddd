// Messages within a mail, and what mail servers and readers report in it.

#include "core/LogBase.h"
#include "mail/email/EmailParts.h"

namespace quarvel {

namespace {

bool isMessage(const MimeMessage2& part) { return part.getContentType().equals("message/rfc822"); }

bool isReportPart(const MimeMessage2& part) {
    const StringBuffer& type = part.getContentType();
    return !isMessage(part) && (type.beginsWith("message/") || type.beginsWith("text/rfc822-headers"));
}

// Those in a mixed enclosure or a report belong to the mail. What is deeper belongs to them.
template <class Wanted>
void collect(MimeMessage2& part, Wanted isWanted, std::vector<MimeMessage2*>& found) {
    if (isWanted(part)) {
        found.push_back(&part);
        return;
    }
    const bool endsHere = isEnclosure(part, Enclosure::mixed) || isEnclosure(part, Enclosure::report);
    for (int i = 0; i < part.getNumParts(); ++i) {
        if (!endsHere)
            collect(*part.getPart(i), isWanted, found);
        else if (isWanted(*part.getPart(i)))
            found.push_back(part.getPart(i));
    }
}

std::vector<MimeMessage2*> reportParts(MimeMessage2& root) {
    std::vector<MimeMessage2*> found;
    collect(root, isReportPart, found);
    return found;
}

std::vector<MimeMessage2*> digestMessages(MimeMessage2& part) {
    std::vector<MimeMessage2*> found;
    for (int i = 0; isEnclosure(part, Enclosure::digest) && i < part.getNumParts(); ++i)
        if (isMessage(*part.getPart(i))) found.push_back(part.getPart(i));
    return found;
}

MimeMessage2* findFirst(MimeMessage2& part, TextView mediaType) {
    if (part.getContentType().equals(mediaType)) return &part;
    for (int i = 0; i < part.getNumParts(); ++i)
        if (MimeMessage2* found = findFirst(*part.getPart(i), mediaType)) return found;
    return nullptr;
}

bool getStatus(MimeMessage2& root, const char* noneMessage, StringBuffer& out, LogBase& log) {
    MimeMessage2* status = nullptr;
    for (const char* type : {"message/delivery-status", "message/disposition-notification", "message/feedback-report"})
        if (!status) status = findFirst(root, type);
    if (!status) return fail(log, noneMessage);
    DataBuffer body;
    if (!getBodyData(*status, body) || body.isEmpty()) return fail(log, "Delivery-status information is empty");
    out.append(body.text());
    return true;
}

// The fields about the mail and those about each recipient, as one header.
bool getStatusFields(MimeMessage2& root, const char* noneMessage, MimeHeader& out, LogBase& log) {
    StringBuffer text;
    if (!getStatus(root, noneMessage, text, log)) return false;
    text.toCRLF();
    std::string joined;
    for (char c : text.view())
        if (c != '\n' || !joined.ends_with("\n\r"))
            joined += c;
        else
            joined.pop_back();
    out.loadMimeHeaderText(joined, nullptr, 0, {}, log);
    return true;
}

}  // namespace

std::vector<MimeMessage2*> collectAttachedMessages(MimeMessage2& root) {
    std::vector<MimeMessage2*> found;
    collect(root, isMessage, found);
    return found;
}

int getNumAttachedMessages(MimeMessage2& root, LogBase& log) {
    const int count = int(collectAttachedMessages(root).size());
    if (log.isVerbose()) log.LogDataLong("numAttachedMessages", count);
    return count;
}

MimeMessage2* findAttachedMessage(MimeMessage2& root, int index) {
    return elementAt(collectAttachedMessages(root), index);
}

int getNumDigestMessages(MimeMessage2& root) { return int(digestMessages(root).size()); }
MimeMessage2* findDigestMessage(MimeMessage2& root, int index) { return elementAt(digestMessages(root), index); }

int getNumReportParts(MimeMessage2& root) { return int(reportParts(root).size()); }

bool getReportPart(MimeMessage2& root, int index, StringBuffer& out) {
    out.weakClear();
    const MimeMessage2* part = elementAt(reportParts(root), index);
    return part && out.append(part->getBodyDb().text());
}

bool getDeliveryStatusText(MimeMessage2& root, XString& out, LogBase& log) {
    StringBuffer text;
    out.clear();
    return getStatus(root, "No message/delivery-status MIME part found (3)", text, log) && out.appendUtf8(text);
}

bool getDeliveryStatusField(MimeMessage2& root, TextView name, XString& out, LogBase& log) {
    MimeHeader fields;
    StringBuffer value;
    out.clear();
    if (!getStatusFields(root, "No message/delivery-status MIME part found (1)", fields, log)) return false;
    fields.getMimeFieldUtf8(name, value);
    return !value.isEmpty() && out.appendUtf8(value);
}

bool getDsnFinalRecipients(MimeMessage2& root, ExtPtrArraySb& out, LogBase& log) {
    MimeHeader fields;
    if (!getStatusFields(root, "No message/delivery-status MIME part found (2)", fields, log)) return false;
    for (int i = 0; i < fields.getNumFields(); ++i) {
        const MimeField& field = *fields.getFieldAt(i);
        if (!field.nameEquals("Final-Recipient")) continue;
        StringBuffer address(field.value());
        address.replaceFirstOccurrence("rfc822;", "", true);
        address.trim();
        out.appendString(address);
    }
    return true;
}

}  // namespace quarvel
