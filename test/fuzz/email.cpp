#include "mail/api/Email.h"
#include "fuzz.h"

// Seeds: test/data/mail/*

void quarvel::fuzz(Bytes input, unsigned choice, LogBase&) {
    const auto mail = ClsEmail::createNewCls();
    if (!mail->SetFromMimeBytes(DataBuffer(input))) return;
    XString text;
    DataBuffer bytes;
    mail->get_EmailDateStr(text);
    mail->get_Body(text);
    for (int i = 0; i < mail->get_NumAttachments(); ++i) mail->GetAttachmentData(i, bytes);
    for (int i = 0; i < mail->get_NumAttachedMessages(); ++i) mail->GetAttachedMessage(i);
    if (choice & 1) mail->CreateReply();
    if (choice & 2) mail->CreateForward();
    if (choice & 4) mail->UnpackHtml(XString(Cage().inside.string()), "page.html", "parts");
    bytes.clear();
    if (mail->GetMimeBinary(bytes)) require(mail->SetFromMimeBytes(bytes), "What was written can be read.");
}
