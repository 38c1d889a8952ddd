#include "mail/api/Email.h"

#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "bind/base.h"
#include "bind/mail.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

// A mail, to write or to read. SetHtmlBody or Body, AddTo and AddFileAttachment make one, which MailMan sends;
// SetFromMimeBytes and LoadEml read one, and so do MailMan and Imap. Recipients, attachments and all else are counted
// from 0.
static constexpr Member own[] = {
    // The HTML text where there is one, else the plain text. What you set becomes the text that is there: HTML after
    // SetHtmlBody, and in a mail with both texts the plain one. A whole page (`<html>`, `<body>`) is HTML in any case.
    property<&ClsEmail::get_Body, &ClsEmail::put_Body>("Body"),
    // Who is told when the mail can't be delivered. The sender, unless you set another address here.
    property<&ClsEmail::get_BounceAddress, &ClsEmail::put_BounceAddress>("BounceAddress"),
    // In which the texts are written. The first text chooses it, and one that has other characters makes it "utf-8".
    property<&ClsEmail::get_Charset, &ClsEmail::put_Charset>("Charset"),
    // True when the mail came encrypted and could be opened.
    property<&ClsEmail::get_Decrypted>("Decrypted"),
    // The date in GMT, as in "Thu, 02 Sep 2021 11:15:00 GMT". Any zone is understood; what is no date changes nothing.
    // At first it is that of new Email(), and sending keeps it. For one that goes out later, or again:
    // mail.EmailDateStr = new Date().toUTCString().
    property<&ClsEmail::get_EmailDateStr, &ClsEmail::put_EmailDateStr>("EmailDateStr"),
    // For whom the mail was encrypted, by the certificate that opened it. Empty for others.
    property<&ClsEmail::get_EncryptedBy>("EncryptedBy"),
    // A text file with an address a line. The mail goes to all of them, and not to its own recipients: one mail for
    // each, or one for a hundred (see MailMan.SendIndividual). MIME brings none: set it again after loading.
    property<&ClsEmail::get_FileDistList, &ClsEmail::put_FileDistList>("FileDistList"),
    // Name and address, as in `Ann Smith <ann@example.com>`.
    property<&ClsEmail::get_From, &ClsEmail::put_From>("From"),
    // The address of From alone. What has no "@" changes nothing.
    property<&ClsEmail::get_FromAddress, &ClsEmail::put_FromAddress>("FromAddress"),
    // The name of From alone.
    property<&ClsEmail::get_FromName, &ClsEmail::put_FromName>("FromName"),
    // All header fields, as they are written.
    property<&ClsEmail::get_Header>("Header"),
    // A guess by the letters: "latin1" for western languages, "russian", "greek", "chinese", "japanese" and so on.
    property<&ClsEmail::get_Language>("Language"),
    // As EmailDateStr, in the time zone of this machine.
    property<&ClsEmail::get_LocalDateStr, &ClsEmail::put_LocalDateStr>("LocalDateStr"),
    // The field X-Mailer: the program that wrote the mail.
    property<&ClsEmail::get_Mailer, &ClsEmail::put_Mailer>("Mailer"),
    // Texts of different types that say the same: 2 for a mail with a plain and an HTML text.
    property<&ClsEmail::get_NumAlternatives>("NumAlternatives"),
    // Mails within the mail, as programs attach them to forward them. They are no attachments.
    property<&ClsEmail::get_NumAttachedMessages>("NumAttachedMessages"),
    // Pictures that belong to the HTML text are related items instead. 0 when IMAP fetched the header alone.
    property<&ClsEmail::get_NumAttachments>("NumAttachments"),
    property<&ClsEmail::get_NumBcc>("NumBcc"),
    property<&ClsEmail::get_NumCC>("NumCC"),
    // Below 0 for a date in the future, and -9999 without one.
    property<&ClsEmail::get_NumDaysOld>("NumDaysOld"),
    // Mails in a digest, as some mailing lists send it.
    property<&ClsEmail::get_NumDigests>("NumDigests"),
    // Those of the mail itself, not of its parts.
    property<&ClsEmail::get_NumHeaderFields>("NumHeaderFields"),
    // Pictures and style sheets of the HTML text.
    property<&ClsEmail::get_NumRelatedItems>("NumRelatedItems"),
    property<&ClsEmail::get_NumReplacePatterns>("NumReplacePatterns"),
    // Parts of a report on delivery or reading, for programs.
    property<&ClsEmail::get_NumReports>("NumReports"),
    property<&ClsEmail::get_NumTo>("NumTo"),
    // False gives a saved attachment another name where a file has its own. True at first.
    property<&ClsEmail::get_OverwriteExisting, &ClsEmail::put_OverwriteExisting>("OverwriteExisting"),
    // For texts that are no ASCII, instead of the one that is chosen. Set it before them.
    property<&ClsEmail::get_PreferredCharset, &ClsEmail::put_PreferredCharset>("PreferredCharset"),
    // Puts new header fields above the others.
    property<&ClsEmail::get_PrependHeaders, &ClsEmail::put_PrependHeaders>("PrependHeaders"),
    // True also when it could not be opened; see Decrypted.
    property<&ClsEmail::get_ReceivedEncrypted>("ReceivedEncrypted"),
    // Says nothing of the signature's worth; see SignaturesValid.
    property<&ClsEmail::get_ReceivedSigned>("ReceivedSigned"),
    // Where answers shall go, when that is not the sender.
    property<&ClsEmail::get_ReplyTo, &ClsEmail::put_ReplyTo>("ReplyTo"),
    // Asks the reader's program to confirm that the mail was seen. Most people are asked first.
    property<&ClsEmail::get_ReturnReceipt, &ClsEmail::put_ReturnReceipt>("ReturnReceipt"),
    // Sends the mail encrypted, for certificates of AddEncryptCert, or those that are known for the recipients'
    // addresses. Without one for each nothing is sent.
    property<&ClsEmail::get_SendEncrypted, &ClsEmail::put_SendEncrypted>("SendEncrypted"),
    // Setting it is setting BounceAddress.
    property<&ClsEmail::get_Sender, &ClsEmail::put_Sender>("Sender"),
    // Sends the mail signed, by the certificate of SetSigningCert, or one that is known for the sender's address.
    property<&ClsEmail::get_SendSigned, &ClsEmail::put_SendSigned>("SendSigned"),
    // The texts and files are as they were signed; false once you change one. By whom, SignedBy and
    // GetSignedByCertChain tell: anybody can make himself a certificate.
    property<&ClsEmail::get_SignaturesValid>("SignaturesValid"),
    // The signer's certificate in words, as in "Ann Smith, ann@example.com". It may be one that nobody vouches for.
    property<&ClsEmail::get_SignedBy>("SignedBy"),
    // Bytes, about. When only the header was fetched, that of the whole mail.
    property<&ClsEmail::get_Size>("Size"),
    // Of any length and in any language.
    property<&ClsEmail::get_Subject, &ClsEmail::put_Subject>("Subject"),
    // The mail's id on its POP3 server. Empty for others.
    property<&ClsEmail::get_Uidl>("Uidl"),
    uncommonOptions,

    // A recipient whom the others don't see. The name comes first, and may be empty.
    method<&ClsEmail::AddBcc>("AddBcc"),
    // The files of UnpackHtml call each other by relative paths. True at first.
    property<&ClsEmail::get_UnpackUseRelPaths, &ClsEmail::put_UnpackUseRelPaths>("UnpackUseRelPaths"),
    // An empty type is told by the file name.
    method<&ClsEmail::AddAttachmentBd>("AddAttachmentBd"),
    // To the attachment's own header.
    method<&ClsEmail::AddAttachmentHeader>("AddAttachmentHeader"),
    // The name comes first, and may be empty.
    method<&ClsEmail::AddCC>("AddCC"),
    // The type is told by the file name.
    method<&ClsEmail::AddDataAttachment>("AddDataAttachment"),
    method<&ClsEmail::AddDataAttachment2>("AddDataAttachment2"),
    // A certificate of one more recipient, for SendEncrypted. No private key is needed.
    method<&ClsEmail::AddEncryptCert>("AddEncryptCert"),
    // Gives the type that the file's name tells, as in "application/pdf", and null when the file can't be read. The
    // whole file is read at once.
    method<&ClsEmail::AddFileAttachment>("AddFileAttachment"),
    // With a type of your own, as in "application/pdf". Empty: as the name tells.
    method<&ClsEmail::AddFileAttachment2>("AddFileAttachment2"),
    // Replaces a field of that name. "Content-Transfer-Encoding" says how the texts that are there are written.
    method<&ClsEmail::AddHeaderField>("AddHeaderField"),
    // Also where there is a field of that name.
    method<&ClsEmail::AddHeaderField2>("AddHeaderField2"),
    // Beside the plain text that is there. Readers show the HTML.
    method<&ClsEmail::AddHtmlAlternativeBody>("AddHtmlAlternativeBody"),
    // An invitation, for instance: the text of an .ics file, and its method, as in "REQUEST".
    method<&ClsEmail::AddiCalendarAlternativeBody>("AddiCalendarAlternativeBody"),
    // As AddMultipleTo.
    method<&ClsEmail::AddMultipleBcc>("AddMultipleBcc"),
    // As AddMultipleTo.
    method<&ClsEmail::AddMultipleCC>("AddMultipleCC"),
    // As in `Ann <ann@example.com>, bob@example.com`. Semicolons part addresses, too.
    method<&ClsEmail::AddMultipleTo>("AddMultipleTo"),
    // Beside the HTML text that is there, for readers that show no HTML.
    method<&ClsEmail::AddPlainTextAlternativeBody>("AddPlainTextAlternativeBody"),
    // As AddRelatedFile, from bytes. The name tells the type.
    method<&ClsEmail::AddRelatedBd>("AddRelatedBd"),
    // As AddRelatedFile2, from bytes.
    method<&ClsEmail::AddRelatedBd2>("AddRelatedBd2"),
    // As AddRelatedFile, from bytes. The name tells the type.
    method<&ClsEmail::AddRelatedData>("AddRelatedData"),
    // As AddRelatedFile2, from bytes.
    method<&ClsEmail::AddRelatedData2>("AddRelatedData2"),
    // A picture for the HTML text. Gives the id by which that shows it: `<img
    // src="cid:${mail.AddRelatedFile('tea.png')}">`. Null when the file can't be read.
    method<&ClsEmail::AddRelatedFile>("AddRelatedFile"),
    // The HTML text calls it by that name: `<img src="tea.png">`. Some mail programs only know ids: AddRelatedFile is
    // the safer way.
    method<&ClsEmail::AddRelatedFile2>("AddRelatedFile2"),
    // To the item's own header.
    method<&ClsEmail::AddRelatedHeader>("AddRelatedHeader"),
    // As AddRelatedFile, from a text, such as a style sheet. The charset is as for AddStringAttachment2.
    method<&ClsEmail::AddRelatedString>("AddRelatedString"),
    // As AddRelatedFile2, from a text. The charset is as for AddStringAttachment2.
    method<&ClsEmail::AddRelatedString2>("AddRelatedString2"),
    // A text file in UTF-8.
    method<&ClsEmail::AddStringAttachment>("AddStringAttachment"),
    // A text file in a charset. "utf-8" begins with a byte-order mark, "no-bom-utf-8" does not. Fails where the charset
    // lacks a character.
    method<&ClsEmail::AddStringAttachment2>("AddStringAttachment2"),
    // The name comes first, and may be empty. Nothing checks whether the address is one.
    method<&ClsEmail::AddTo>("AddTo"),
    // Undoes AesEncrypt. False for a wrong password, and nothing changes.
    method<&ClsEmail::AesDecrypt>("AesDecrypt"),
    // Encrypts all texts and attachments with a password, but not the header. Only AesDecrypt can read them: for other
    // programs there is SendEncrypted.
    method<&ClsEmail::AesEncrypt>("AesEncrypt"),
    // To the text that Body gives. Meant for mails that you write: where others have their text in pieces, as mailing
    // lists do, some of it then stands there twice.
    method<&ClsEmail::AppendToBody>("AppendToBody"),
    // "FixRelated" puts pictures that the HTML text shows, and that came as attachments, where they belong.
    method<&ClsEmail::ApplyFixups>("ApplyFixups"),
    // For a page that shows the mail: writes its HTML text as prefix + "Email.html" and its pictures into a folder,
    // which the page calls urlPath. cleanFiles first deletes the files there that begin with the prefix.
    method<&ClsEmail::AspUnpack>("AspUnpack"),
    // As AspUnpack, but gives the HTML that goes into your page, without a file of its own.
    method<&ClsEmail::AspUnpack2>("AspUnpack2"),
    // As a mail within this one, without its blind recipients.
    method<&ClsEmail::AttachEmail>("AttachEmail"),
    // As AttachEmail, from MIME.
    method<&ClsEmail::AttachMessage>("AttachMessage"),
    // As BEncodeString, of bytes in that charset.
    method<&ClsEmail::BEncodeBytes>("BEncodeBytes"),
    // The text as header fields have it: "=?utf-8?B?…?=". Subject and names do this by themselves.
    method<&ClsEmail::BEncodeString>("BEncodeString"),
    // Begins a new mail. Replace patterns and the names of algorithms stay; SendSigned, SendEncrypted and their
    // certificates go with the old one.
    method<&ClsEmail::Clear>("Clear"),
    method<&ClsEmail::ClearBcc>("ClearBcc"),
    method<&ClsEmail::ClearCC>("ClearCC"),
    method<&ClsEmail::ClearEncryptCerts>("ClearEncryptCerts"),
    method<&ClsEmail::ClearTo>("ClearTo"),
    // With all settings. What is large is shared until one of them changes it.
    method<&ClsEmail::Clone>("Clone"),
    // A digest of id, subject, sender, date and recipients: the same for all copies of a mail, wherever they lie. The
    // encoding is "hex", "base64" and so on; fold halves its length.
    method<&ClsEmail::ComputeGlobalKey2>("ComputeGlobalKey2"),
    // Turns pictures within the HTML text ("data:" URLs), which many programs don't show, into related items.
    method<&ClsEmail::ConvertInlineImages>("ConvertInlineImages"),
    // A report that the mail could not be delivered: a text for people, and the fields for programs as XML, each an
    // element: `<r><Final-Recipient>rfc822; ann@example.com</Final-Recipient></r>`. With the whole mail, or its header.
    method<&ClsEmail::CreateDsn>("CreateDsn"),
    // A new mail with the texts and attachments, "FW: " in front of the subject, and no recipients.
    method<&ClsEmail::CreateForward>("CreateForward"),
    // As CreateDsn, a report that the mail was read.
    method<&ClsEmail::CreateMdn>("CreateMdn"),
    // A new mail to the sender, with "RE: " in front of the subject, what he wrote, and no attachments. It goes to From
    // even when there is a ReplyTo: `answer.ClearTo(); answer.AddMultipleTo(mail.ReplyTo)`.
    method<&ClsEmail::CreateReply>("CreateReply"),
    // Writes the mail as a web archive, and gives the path. An empty path: a new file in the folder for temporary ones.
    method<&ClsEmail::CreateTempMht>("CreateTempMht"),
    method<&ClsEmail::DropAttachments>("DropAttachments"),
    // The HTML text goes on calling it.
    method<&ClsEmail::DropRelatedItem>("DropRelatedItem"),
    // Attachments that came among them stay.
    method<&ClsEmail::DropRelatedItems>("DropRelatedItems"),
    method<&ClsEmail::DropSingleAttachment>("DropSingleAttachment"),
    // A name for an .eml file, which no other has.
    method<&ClsEmail::GenerateFilename>("GenerateFilename"),
    // Null when there is none.
    method<&ClsEmail::GetAlternativeBody>("GetAlternativeBody"),
    // As GetAlternativeBody, in UTF-8. Replaces what is in the BinData.
    method<&ClsEmail::GetAlternativeBodyBd>("GetAlternativeBodyBd"),
    // By its type, as in "text/html".
    method<&ClsEmail::GetAlternativeBodyByContentType>("GetAlternativeBodyByContentType"),
    method<&ClsEmail::GetAlternativeContentType>("GetAlternativeContentType"),
    // Of the part that has the text.
    method<&ClsEmail::GetAltHeaderField>("GetAltHeaderField"),
    // A mail of its own, whose changes stay there.
    method<&ClsEmail::GetAttachedMessage>("GetAttachedMessage"),
    // A parameter of a field: ('Content-Type', 'name').
    method<&ClsEmail::GetAttachedMessageAttr>("GetAttachedMessageAttr"),
    // Null when it has none.
    method<&ClsEmail::GetAttachedMessageFilename>("GetAttachedMessageFilename"),
    // A parameter of a field: ('Content-Type', 'charset').
    method<&ClsEmail::GetAttachmentAttr>("GetAttachmentAttr"),
    // As GetAttachmentData. Replaces what is in the BinData.
    method<&ClsEmail::GetAttachmentBd>("GetAttachmentBd"),
    // Empty when it has none.
    method<&ClsEmail::GetAttachmentContentID>("GetAttachmentContentID"),
    method<&ClsEmail::GetAttachmentContentType>("GetAttachmentContentType"),
    // The bytes that were sent. Empty when there is no such attachment; then LastMethodSuccess is false.
    method<&ClsEmail::GetAttachmentData>("GetAttachmentData"),
    // Strangers choose it: it may have "../" in it. SaveAttachedFile takes such care.
    method<&ClsEmail::GetAttachmentFilename>("GetAttachmentFilename"),
    // A field of the attachment's own header.
    method<&ClsEmail::GetAttachmentHeader>("GetAttachmentHeader"),
    // Bytes, and -1 when there is no such attachment.
    method<&ClsEmail::GetAttachmentSize>("GetAttachmentSize"),
    // The charset counts where neither the mail nor the text itself tells one.
    method<&ClsEmail::GetAttachmentString>("GetAttachmentString"),
    // As GetAttachmentString, with CRLF at the ends of the lines.
    method<&ClsEmail::GetAttachmentStringCrLf>("GetAttachmentStringCrLf"),
    // Name and address. Null when there is none.
    method<&ClsEmail::GetBcc>("GetBcc"),
    // Empty when there is none.
    method<&ClsEmail::GetBccAddr>("GetBccAddr"),
    // Empty when there is none.
    method<&ClsEmail::GetBccName>("GetBccName"),
    // Name and address. Null when there is none.
    method<&ClsEmail::GetCC>("GetCC"),
    // Empty when there is none.
    method<&ClsEmail::GetCcAddr>("GetCcAddr"),
    // Empty when there is none.
    method<&ClsEmail::GetCcName>("GetCcName"),
    // A field of a report on delivery, as in "Status" or "Final-Recipient".
    method<&ClsEmail::GetDeliveryStatusInfo>("GetDeliveryStatusInfo"),
    // One of the mails in a digest.
    method<&ClsEmail::GetDigest>("GetDigest"),
    // The addresses that a report on delivery is about.
    method<&ClsEmail::GetDsnFinalRecipients>("GetDsnFinalRecipients"),
    // As an object for calculations. EmailDateStr is the same as text.
    method<&ClsEmail::GetDt>("GetDt"),
    // What SetEncryptCert or AddEncryptCert was given first. Null when there is none.
    method<&ClsEmail::GetEncryptCert>("GetEncryptCert"),
    // The certificate that opened the mail.
    method<&ClsEmail::GetEncryptedByCert>("GetEncryptedByCert"),
    // The bytes of any file.
    method<&ClsEmail::GetFileContent>("GetFileContent"),
    // Null when there is none.
    method<&ClsEmail::GetHeaderField>("GetHeaderField"),
    // Empty when there is none.
    method<&ClsEmail::GetHeaderFieldName>("GetHeaderFieldName"),
    // Empty when there is none.
    method<&ClsEmail::GetHeaderFieldValue>("GetHeaderFieldValue"),
    // Null when there is none. Where a letter's HTML goes on behind a picture or a file, as Apple's program writes it,
    // this is the first piece: GetNthTextPartOfType gives all of them.
    method<&ClsEmail::GetHtmlBody>("GetHtmlBody"),
    // -1 when the mail was not fetched by IMAP.
    method<&ClsEmail::GetImapUid>("GetImapUid"),
    // Where the links of the HTML text lead, as in "https://www.example.com".
    method<&ClsEmail::GetLinkedDomains>("GetLinkedDomains"),
    // As GetHeaderField, in the bytes of a charset. Empty when there is none.
    method<&ClsEmail::GetMbHeaderField>("GetMbHeaderField"),
    // In the bytes of a charset, which the HTML then names.
    method<&ClsEmail::GetMbHtmlBody>("GetMbHtmlBody"),
    // In the bytes of a charset.
    method<&ClsEmail::GetMbPlainTextBody>("GetMbPlainTextBody"),
    // As text, for a look. To store or to send a mail take GetMimeBinary, which has the bytes.
    method<&ClsEmail::GetMime>("GetMime"),
    // As GetMimeBinary. Replaces what is in the BinData.
    method<&ClsEmail::GetMimeBd>("GetMimeBd"),
    // What an .eml file has.
    method<&ClsEmail::GetMimeBinary>("GetMimeBinary"),
    // As GetMime, added to the text that is there.
    method<&ClsEmail::GetMimeSb>("GetMimeSb"),
    // As GetNthTextPartOfType, its bytes.
    method<&ClsEmail::GetNthBinaryPartOfType>("GetNthBinaryPartOfType"),
    // Any part of a type such as "text/plain", counted from 0 wherever it is. inlineOnly takes those alone that call
    // themselves inline.
    method<&ClsEmail::GetNthTextPartOfType>("GetNthTextPartOfType"),
    // See GetNthTextPartOfType.
    method<&ClsEmail::GetNumPartsOfType>("GetNumPartsOfType"),
    // Null when there is none, as in many mails: then GetHtmlBody has the text.
    method<&ClsEmail::GetPlainTextBody>("GetPlainTextBody"),
    // A parameter of a field: ('Content-Type', 'charset').
    method<&ClsEmail::GetRelatedAttr>("GetRelatedAttr"),
    // By which the HTML text calls it: "cid:" and this.
    method<&ClsEmail::GetRelatedContentID>("GetRelatedContentID"),
    // By which the HTML text calls it when it has no id.
    method<&ClsEmail::GetRelatedContentLocation>("GetRelatedContentLocation"),
    method<&ClsEmail::GetRelatedContentType>("GetRelatedContentType"),
    // Empty when there is no such item; then LastMethodSuccess is false.
    method<&ClsEmail::GetRelatedData>("GetRelatedData"),
    method<&ClsEmail::GetRelatedFilename>("GetRelatedFilename"),
    // The charset counts where the mail tells none.
    method<&ClsEmail::GetRelatedString>("GetRelatedString"),
    // As GetRelatedString, with CRLF at the ends of the lines.
    method<&ClsEmail::GetRelatedStringCrLf>("GetRelatedStringCrLf"),
    // Of the patterns that SetReplacePattern set.
    method<&ClsEmail::GetReplacePattern>("GetReplacePattern"),
    // What comes in place of GetReplacePattern(index).
    method<&ClsEmail::GetReplaceString>("GetReplaceString"),
    // What comes in place of the pattern.
    method<&ClsEmail::GetReplaceString2>("GetReplaceString2"),
    // The text of one of the parts that NumReports counts.
    method<&ClsEmail::GetReport>("GetReport"),
    // The certificate that the mail was signed with when it came. Null when it was not.
    method<&ClsEmail::GetSignedByCert>("GetSignedByCert"),
    // Up to its root, as far as it is known. Whether you trust that is for you to say.
    method<&ClsEmail::GetSignedByCertChain>("GetSignedByCertChain"),
    // What SetSigningCert was given.
    method<&ClsEmail::GetSigningCert>("GetSigningCert"),
    // Name and address. Null when there is none.
    method<&ClsEmail::GetTo>("GetTo"),
    // Empty when there is none.
    method<&ClsEmail::GetToAddr>("GetToAddr"),
    // Empty when there is none.
    method<&ClsEmail::GetToName>("GetToName"),
    // The whole mail as XML, also its blind recipients. LoadXmlString reads it.
    method<&ClsEmail::GetXml>("GetXml"),
    // Whether a field has a value such as "*@example.com".
    method<&ClsEmail::HasHeaderMatching>("HasHeaderMatching", alwaysSucceeds),
    method<&ClsEmail::HasHtmlBody>("HasHtmlBody", alwaysSucceeds),
    // False for many mails that have HTML.
    method<&ClsEmail::HasPlainTextBody>("HasPlainTextBody", alwaysSucceeds),
    // Whether it tells of another mail's delivery or reading. Bounce knows those that don't say so.
    method<&ClsEmail::IsMultipartReport>("IsMultipartReport", alwaysSucceeds),
    // From a file, or from MIME text: for what strangers send take SetFromMimeText, which reads no file. False leaves
    // the mail as it was.
    method<&ClsEmail::LoadEml>("LoadEml"),
    // What SaveXml has written. False, also for a file that is cut off, leaves the mail as it was.
    method<&ClsEmail::LoadXml>("LoadXml"),
    // What GetXml gave. False leaves the mail as it was.
    method<&ClsEmail::LoadXmlString>("LoadXmlString"),
    // As QEncodeString, of bytes in that charset.
    method<&ClsEmail::QEncodeBytes>("QEncodeBytes"),
    // The text as header fields have it: "=?utf-8?Q?…?=". Subject and names do this by themselves.
    method<&ClsEmail::QEncodeString>("QEncodeString"),
    // Changes the numbers of those behind it.
    method<&ClsEmail::RemoveAttachedMessage>("RemoveAttachedMessage"),
    method<&ClsEmail::RemoveAttachedMessages>("RemoveAttachedMessages"),
    // Leaves "a.txt" of "C:\dir\a.txt" in the names of all attachments.
    method<&ClsEmail::RemoveAttachmentPaths>("RemoveAttachmentPaths"),
    // All of that name.
    method<&ClsEmail::RemoveHeaderField>("RemoveHeaderField"),
    // Pictures go with it, attachments stay.
    method<&ClsEmail::RemoveHtmlAlternative>("RemoveHtmlAlternative"),
    method<&ClsEmail::RemovePlainTextAlternative>("RemovePlainTextAlternative"),
    // Into a folder, which is made where it is missing. Files that are there are replaced, also those of other mails,
    // unless OverwriteExisting is false. No name leads out of the folder, and two files of one name in this mail get
    // two; afterwards GetAttachmentFilename tells the names on the disk.
    method<&ClsEmail::SaveAllAttachments>("SaveAllAttachments"),
    // As SaveAllAttachments, one alone. With OverwriteExisting it also replaces another one of this mail that has the
    // same name.
    method<&ClsEmail::SaveAttachedFile>("SaveAttachedFile"),
    // As mail programs open it.
    method<&ClsEmail::SaveEml>("SaveEml"),
    // As SaveAttachedFile. Pictures of a mail often share a name: set OverwriteExisting to false to keep all.
    method<&ClsEmail::SaveRelatedItem>("SaveRelatedItem"),
    // LoadXml reads it.
    method<&ClsEmail::SaveXml>("SaveXml"),
    // Names it in the header. The bytes stay.
    method<&ClsEmail::SetAttachmentCharset>("SetAttachmentCharset"),
    // "attachment", or "inline" for what readers should show.
    method<&ClsEmail::SetAttachmentDisposition>("SetAttachmentDisposition"),
    method<&ClsEmail::SetAttachmentFilename>("SetAttachmentFilename"),
    // A mail that is nothing but a file. The disposition is "attachment" or "inline".
    method<&ClsEmail::SetBinaryBody>("SetBinaryBody"),
    // Sets the date of the mail.
    method<&ClsEmail::SetDt>("SetDt"),
    // A mail that is nothing but an EDIFACT message. The name is that of the type, the file name that of the
    // attachment.
    method<&ClsEmail::SetEdifactBody>("SetEdifactBody"),
    // A recipient's certificate, for SendEncrypted, in place of those that were there.
    method<&ClsEmail::SetEncryptCert>("SetEncryptCert"),
    // As SetFromMimeBytes. The BinData is empty then.
    method<&ClsEmail::SetFromMimeBd>("SetFromMimeBd"),
    // What GetMimeBinary gives, or an .eml file has. Anything is read somehow: a text without a header becomes the
    // body.
    method<&ClsEmail::SetFromMimeBytes>("SetFromMimeBytes"),
    // For bytes that are all in one charset, also the header.
    method<&ClsEmail::SetFromMimeBytes2>("SetFromMimeBytes2"),
    // As SetFromMimeText.
    method<&ClsEmail::SetFromMimeSb>("SetFromMimeSb"),
    // As SetFromMimeBytes, from a string. Where the mail has bytes of another charset than UTF-8, a string has lost
    // them already.
    method<&ClsEmail::SetFromMimeText>("SetFromMimeText"),
    // As LoadXmlString.
    method<&ClsEmail::SetFromXmlText>("SetFromXmlText"),
    // In place of the text that is there. For readers without HTML add a plain text: AddPlainTextAlternativeBody.
    method<&ClsEmail::SetHtmlBody>("SetHtmlBody"),
    // From the bytes of a charset.
    method<&ClsEmail::SetMbHtmlBody>("SetMbHtmlBody"),
    // From the bytes of a charset.
    method<&ClsEmail::SetMbPlainTextBody>("SetMbPlainTextBody"),
    method<&ClsEmail::SetRelatedFilename>("SetRelatedFilename"),
    // A word that is replaced when the mail is sent, in subject, texts, text files and addresses, so that one mail
    // serves many people. The mail itself keeps it. The HTML text takes the replacement as HTML: for what others have
    // written, give it a word of its own, with `&lt;` for "<" and `&amp;` for "&".
    method<&ClsEmail::SetReplacePattern>("SetReplacePattern"),
    // A certificate with its private key, for SendSigned.
    method<&ClsEmail::SetSigningCert>("SetSigningCert"),
    // As SetSigningCert, with the key apart.
    method<&ClsEmail::SetSigningCert2>("SetSigningCert2"),
    // A text of any type, as in "text/plain".
    method<&ClsEmail::SetTextBody>("SetTextBody"),
    // Whether it is the same mail of a POP3 server. False when either has no Uidl.
    method<&ClsEmail::UidlEquals>("UidlEquals", alwaysSucceeds),
    // Writes the HTML text as a page into a folder, and its pictures into one within it.
    method<&ClsEmail::UnpackHtml>("UnpackHtml"),
    // Writes links in the HTML text plainly that hide behind escapes.
    method<&ClsEmail::UnSpamify>("UnSpamify"),
    // Puts the files of attached .zip archives in place of these. False when one can't be read, which stays; nothing
    // changes where they would take more than 1 GB.
    method<&ClsEmail::UnzipAttachments>("UnzipAttachments"),
    // Puts all attachments into one archive. An empty name: "attach.zip".
    method<&ClsEmail::ZipAttachments>("ZipAttachments"),
};
static constexpr auto members = together(keyMembers<ClsEmail>, decryptMembers<ClsEmail>, sealingMembers<ClsEmail>, own);

extern constinit const ClassBinding emailBinding = classBinding<ClsEmail>("Email", members, withTaskResult);

}  // namespace quarvel
