// Messages within the mail.

#include "core/MethodFrame.h"
#include "mail/api/Email.h"

namespace quarvel {

int ClsEmail::get_NumAttachedMessages() {
    CritSecExitor lock(*this);
    return log().isVerbose() ? getNumAttachedMessages(m_mail->root(), log()) : int(carried().messages.size());
}

// A draft may have a field with its blind recipients.
Email2::Mail ClsEmail::copyForOthers() const {
    Email2::Mail copy = m_mail->clone_v3();
    copy->removeHeaderField("Bcc");
    return copy;
}

bool ClsEmail::AttachEmail(ClsEmail& other) {
    CritSecPairExitor lock(*this, other);
    MethodFrame frame(*this, "AttachEmail");
    DataBuffer mime;
    other.copyForOthers()->getMimeDb(mime, "QVX-", frame.log());
    if (mime.isEmpty()) return frame.finish(false);
    getEmail2().attachMessage(mime.bytes(), frame.log());
    return frame.finish(true);
}

bool ClsEmail::AttachMessage(const DataBuffer& mime) {
    MethodFrame frame(*this, "AttachMessage");
    getEmail2().attachMessage(mime.bytes(), frame.log());
    return frame.finish(true);
}

Ref<ClsEmail> ClsEmail::GetAttachedMessage(int index) {
    MethodFrame frame(*this, "GetAttachedMessage");
    LogBase& log = frame.log();
    if (auto message = Email2::readInner(elementAt(carried().messages, index), getSystemCerts().get(), log))
        return wrapEmail2(std::move(message));
    log.LogError("Attached message index out of range.");
    log.LogDataLong("index", index);
    log.LogDataLong("num_attached_msgs", getNumAttachedMessages(m_mail->root(), log));
    return nullptr;
}

bool ClsEmail::GetAttachedMessageAttr(int index, const XString& fieldName, const XString& attribute, XString& out) {
    MethodFrame frame(*this, "GetAttachedMessageAttr");
    const MimeMessage2* part = elementAt(carried().messages, index);
    StringBuffer value;
    if (part && part->getHeaderFieldParam(fieldName, attribute, value) && !value.isEmpty())
        return frame.finish(out.takeUtf8Sb(value));
    frame.log().LogDataX("fieldName", fieldName);
    frame.log().LogDataX("attrName", attribute);
    return frame.finish(false);
}

bool ClsEmail::GetAttachedMessageFilename(int index, XString& out) {
    MethodFrame frame(*this, "GetAttachedMessageFilename");
    const MimeMessage2* part = elementAt(carried().messages, index);
    return frame.finish(part && out.setFromUtf8(part->getFilename()) && !out.isEmpty());
}

void ClsEmail::RemoveAttachedMessage(int index) {
    CritSecExitor lock(*this);
    getEmail2().removeAttachedMessage(index);
}

void ClsEmail::RemoveAttachedMessages() {
    CritSecExitor lock(*this);
    getEmail2().removeAttachedMessages();
}

}  // namespace quarvel
