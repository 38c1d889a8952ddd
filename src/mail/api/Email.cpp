#include "mail/api/Email.h"

#include "core/MethodFrame.h"
#include "mail/mime/MimeSealing.h"

namespace quarvel {

namespace {

Email2::Mail newMail() {
    LogNull quiet;
    Email2::Mail mail = Email2::createNewObject(quiet);
    // Without random numbers it has no id.
    return mail ? std::move(mail) : Email2::createFromMimeText("", {}, quiet);
}

}  // namespace

ClsEmail::ClsEmail(Email2::Mail mail) : m_mail(mail ? std::move(mail) : newMail()) {}

size_t ClsEmail::getHeapSize() const {
    if (!m_isMeasured) m_heapSize = m_mail->getHeapSize();
    m_isMeasured = true;
    return m_heapSize + getStoreHeapSize();
}

void ClsEmail::put_UncommonOptions(const XString& options) {
    ClsBase::put_UncommonOptions(options);
    // For all mails of the process: those that other objects make have no options.
    const bool noFormatFlowed = options.containsSubstringUtf8("NO_FORMAT_FLOWED");
    _qvContentType::setNoFormatFlowed(noFormatFlowed);
    CritSecExitor lock(*this);
    MimeMessage2& root = m_mail->root();
    if (noFormatFlowed && root.contentTypeFields().m_formatFlowed) root.setContentTypeFields({}, log());
}

void ClsEmail::Clear() {
    MethodFrame frame(*this, "Clear");
    forgetFindings();
    m_mail = newMail();
}

Ref<ClsEmail> ClsEmail::Clone() {
    MethodFrame frame(*this, "Clone");
    return cloneEmail();
}

Ref<ClsEmail> ClsEmail::cloneEmail() const {
    CritSecExitor lock(*this);
    auto copy = wrapEmail2(m_mail->clone_v3());
    copy->m_settings.change([&](Settings& settings) { settings = m_settings.snapshot(); });
    copy->put_VerboseLogging(get_VerboseLogging());
    return copy;
}

void ClsEmail::keepSettings(KeptSettings& kept) const {
    const Ref<ClsEmail> copy = cloneEmail();  // shares the contents of its parts
    copy->setSystemCerts(getSystemCerts());
    ClsBase::keepSettings(kept.keepAs(m_ofTask, copy));
}

Ref<ClsEmail> ClsEmail::asSent() {
    const Ref<ClsEmail> copy = m_ofTask.snapshot();
    return copy ? copy : Ref(this);
}

MimeSealing ClsEmail::sealing() const {
    const Settings settings = m_settings.snapshot();
    MimeSealing sealing;
    sealing.signing.pss = settings.pss;
    sealing.choose({settings.signingHash, settings.oaepHash, settings.oaepMgfHash, settings.cipher});
    sealing.envelope.keyBits = settings.keyBits;
    sealing.envelope.oaep = settings.oaep;
    return sealing;
}

}  // namespace quarvel
