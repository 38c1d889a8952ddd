// Signed and encrypted mails, as openssl sees them.

#include <gtest/gtest.h>

#include "CmsFixture.h"
#include "MailTree.h"
#include "mail/email/Email2.h"
#include "mail/mime/MimeSealing.h"

using namespace quarvel;

namespace {

class EmailSecurity : public CmsFixture {
protected:
    // The certificates carry the addresses, by which the mail's sender and recipients find theirs
    // in the store. The content has what gets damaged on the way or needs care: a blank at the end
    // of a line, a line that begins with From, and a byte above 127.
    void SetUp() override {
        CmsFixture::SetUp();
        issue("ann", "-newkey rsa:2048", "-addext subjectAltName=email:ann@example.com");
        issue("bob", "-newkey rsa:2048", "-addext subjectAltName=email:bob@example.com");
        for (const char* name : {"ann", "bob"}) store->addCertificate(load(name), log);
        mail = Email2::createNewObject(log);
        MimeMessage2 content;
        content.loadMimeText(::mail("mixed", {leaf("text/plain", "Hello,\n. \nFrom here"),
                                              leaf("application/pdf\r\nContent-Disposition: attachment", "%PDF\xFF"),
                                              leaf("message/rfc822", "Subject: x\r\n\r\nHi")}),
                             false, log);
        mail->root().takeContentsOf(content, log);
        mail->setFrom("Ann <ann@example.com>", log);
        mail->addRecipient(Email2::to, "Bob", "bob@example.com", log);
        mail->setHeaderField("Subject", "Plans", log);
        mail->setHeaderField("Disposition-Notification-To", "ann@example.com", log);
    }
    // Writes the mail for openssl, leaving out header fields whose names begin with QVX-.
    void save(Email2& sent, const std::string& name) {
        DataBuffer mime;
        sent.getMimeDb(mime, "QVX-", log);
        write(name, std::string(mime.text()));
    }

    Ref<SystemCerts> store = makeRef<SystemCerts>();
    Email2::Mail mail;
    MimeSealing how;
};

}  // namespace

TEST_F(EmailSecurity, OthersVerifyAndDecrypt) {
    // Kept to show that signing builds a new mail and leaves this one's root as it was.
    auto before = mail->root().getContentType();
    auto signedMail = mail->createMultipartSigned(how, *store, log);
    ASSERT_TRUE(signedMail);
    EXPECT_TRUE(mail->root().getContentType().equals(before));
    save(*signedMail, "signed.eml");
    // Ann's own certificate is given as the root of the chain, so openssl needs no other
    // authority.
    EXPECT_TRUE(succeeds("cms -verify -in signed.eml -CAfile ann.pem -out content.txt")) << lastOutput;
    const std::string sent = read("signed.eml"), content = read("content.txt");
    // The attachment is hidden below the signature's enclosure, so a field of the outer header
    // tells of it. The subject stays out of the signed content.
    EXPECT_NE(sent.find("X-MS-Has-Attach: yes"), std::string::npos);
    EXPECT_EQ(sent.find("Disposition-Notification-To"), std::string::npos);
    EXPECT_EQ(content.find("Subject: Plans"), std::string::npos);
    EXPECT_EQ(content.find('\xFF'), std::string::npos);  // 7-bit for the way
    // Mail servers change these.
    EXPECT_EQ(content.find(" \r\n"), std::string::npos);
    EXPECT_EQ(content.find("\nFrom "), std::string::npos);

    // Encrypts the mail that is already signed. Hence openssl has to decrypt first and verifies
    // the result afterwards.
    auto sealed = signedMail->createPkcs7Mime(how, *store, log);
    ASSERT_TRUE(sealed);
    save(*sealed, "sealed.eml");
    EXPECT_TRUE(succeeds("cms -decrypt -in sealed.eml -recip bob.pem -inkey bob.key -out opened.eml")) << lastOutput;
    EXPECT_TRUE(succeeds("cms -verify -in opened.eml -CAfile ann.pem -out again.txt")) << lastOutput;
    // Encrypting must not touch a byte of what was signed, or the signature would break.
    EXPECT_EQ(read("again.txt"), content);

    auto opaque = mail->createSignedData(how, *store, log);
    ASSERT_TRUE(opaque);
    save(*opaque, "opaque.eml");
    EXPECT_TRUE(succeeds("cms -verify -in opaque.eml -CAfile ann.pem -out opaque.txt")) << lastOutput;
    EXPECT_EQ(read("opaque.txt").size(), content.size());
}

TEST_F(EmailSecurity, NeedsEveryCertificate) {
    // One recipient without a certificate, even a hidden one, makes the whole encryption fail,
    // rather than leaving him with a mail he can't read.
    mail->addRecipient(Email2::bcc, "", "carol@example.com", log);
    EXPECT_FALSE(mail->createPkcs7Mime(how, *store, log));
    // Certificates set by hand take the place of the search by address: Ann's alone is enough,
    // although neither Bob nor Carol is covered.
    mail->common.encryptCerts = {load("ann")};
    EXPECT_TRUE(mail->createPkcs7Mime(how, *store, log));
    mail->setFrom("carol@example.com", log);
    EXPECT_FALSE(mail->createMultipartSigned(how, *store, log));
    // The same holds for signing. The sender is still Carol, who has no certificate, but the one
    // that was set is used.
    mail->common.signingCert = load("bob");
    EXPECT_TRUE(mail->createMultipartSigned(how, *store, log));
}

TEST_F(EmailSecurity, PasswordsEncryptBodiesInPlace) {
    const std::string text(mail->root().getPart(0)->getBodyDb().text());
    // Looks the part up on each call, since loading the mail again replaces the tree of parts.
    auto body = [&](int index) { return std::string(mail->root().getPart(index)->getBodyDb().text()); };
    ASSERT_TRUE(mail->email_aesEncrypt("Schl\u00FCssel", log));
    // It outlives the way through MIME.
    DataBuffer mime;
    mail->getMimeDb(mime, nullptr, log);
    mail->root().loadMimeDb(mime, log);
    const std::string encrypted = body(0);
    // If padding were the only check, about one wrong password in 256 would seem right by chance,
    // so a single try would prove little. None of the 300 may succeed or change the body.
    for (int i = 0; i < 300; ++i) EXPECT_FALSE(mail->email_aesDecrypt(XString(std::to_string(i)), false, log)) << i;
    EXPECT_EQ(body(0), encrypted);
    ASSERT_TRUE(mail->email_aesDecrypt("Schl\u00FCssel", false, log));
    EXPECT_EQ(body(0), text);
    EXPECT_EQ(body(1), "%PDF\xFF");
    // This field belongs to the encrypted form and must not outlast it.
    EXPECT_FALSE(mail->root().getPart(0)->header().hasField("x-original-encoding"));
}

TEST_F(EmailSecurity, IsReadHereAsItWas) {
    // Signs first and encrypts the result, so reading has to undo two layers before it gets to the
    // parts.
    auto sealed = mail->createMultipartSigned(how, *store, log)->createPkcs7Mime(how, *store, log);
    DataBuffer mime;
    sealed->getMimeDb(mime, nullptr, log);
    auto read = Email2::createFromMimeDb(mime, {.keys = store.get()}, log);
    EXPECT_TRUE(read->common.signaturesValid() && read->common.decrypted());
    EXPECT_EQ(getNumAttachments(read->root(), log), 1);
    EXPECT_EQ(getNumAttachedMessages(read->root(), log), 1);
    StringBuffer subject;
    // The subject was written outside the sealed content, yet it has to be found on the mail after
    // both layers are removed.
    EXPECT_TRUE(read->getHeaderField("Subject", subject));
    EXPECT_EQ(subject.view(), "Plans");
}
