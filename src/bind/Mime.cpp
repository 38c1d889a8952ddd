#include "mail/mime/api/Mime.h"

#include "api/BinData.h"
#include "api/StringArray.h"
#include "api/StringBuilder.h"
#include "bind/mail.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

// A message in parts, as mails and some web services have it, with S/MIME signatures and encryption. For mails there is
// Email, which knows more of them. A new object is an empty part: SetBodyFromPlainText gives it a text,
// NewMultipartMixed and AppendPart make it one of many. GetPart leads to each.
static constexpr Member own[] = {
    // The line between parts. New parts get one by themselves.
    property<&ClsMime::get_Boundary, &ClsMime::put_Boundary>("Boundary"),
    // In which a text is written. The text itself stays the same.
    property<&ClsMime::get_Charset, &ClsMime::put_Charset>("Charset"),
    // Rare options for signatures, as JSON: docs/options.md has them.
    property<&ClsMime::get_CmsOptions, &ClsMime::put_CmsOptions>("CmsOptions"),
    // As in "text/plain". Setting it changes nothing else; the methods that set a body choose one themselves.
    property<&ClsMime::get_ContentType, &ClsMime::put_ContentType>("ContentType"),
    // As in "Thu, 02 Sep 2021 13:15:00 +0200", for a Date field.
    property<&ClsMime::get_CurrentDateTime>("CurrentDateTime"),
    // "attachment" or "inline". Empty: neither is said.
    property<&ClsMime::get_Disposition, &ClsMime::put_Disposition>("Disposition"),
    // How the body is written: "base64", "quoted-printable", "7bit", "8bit". The body itself stays the same.
    property<&ClsMime::get_Encoding, &ClsMime::put_Encoding>("Encoding"),
    // Makes an attachment of what has no Disposition.
    property<&ClsMime::get_Filename, &ClsMime::put_Filename>("Filename"),
    // The hash algorithm that a signed message names. Setting it sets SigningHashAlg.
    property<&ClsMime::get_Micalg, &ClsMime::put_Micalg>("Micalg"),
    // The name in the type. Filename is what programs look for first.
    property<&ClsMime::get_Name, &ClsMime::put_Name>("Name"),
    // For whom the message was encrypted, as far as the last method knows.
    property<&ClsMime::get_NumEncryptCerts>("NumEncryptCerts"),
    property<&ClsMime::get_NumHeaderFields>("NumHeaderFields"),
    property<&ClsMime::get_NumParts>("NumParts"),
    // Who has signed, after Verify, UnwrapSecurity or a signature of your own.
    property<&ClsMime::get_NumSignerCerts>("NumSignerCerts"),
    // That of a signed message, in its type.
    property<&ClsMime::get_Protocol, &ClsMime::put_Protocol>("Protocol"),
    // UnwrapSecurity leaves what it found in fields such as "X-SignaturesValid: yes". True at first.
    property<&ClsMime::get_UnwrapExtras, &ClsMime::put_UnwrapExtras>("UnwrapExtras"),
    // Writes a line in front of the parts for programs that know none.
    property<&ClsMime::get_UseMmDescription, &ClsMime::put_UseMmDescription>("UseMmDescription"),
    // Signs and encrypts with the older names of the types, as in "application/x-pkcs7-mime". True at first.
    property<&ClsMime::get_UseXPkcs7, &ClsMime::put_UseXPkcs7>("UseXPkcs7"),

    // Adds the field, with the number of bytes that the body takes now.
    method<&ClsMime::AddContentLength>("AddContentLength"),
    // A certificate with its private key, to open messages with.
    method<&ClsMime::AddDecryptCert>("AddDecryptCert"),
    // The message becomes one of two parts: what it was, readable by everybody, and the signature. The certificate
    // needs its private key. All header fields go into the signed part.
    method<&ClsMime::AddDetachedSignature>("AddDetachedSignature"),
    // As AddDetachedSignature. True leaves the header fields outside, such as Subject and To, which a mail needs there.
    method<&ClsMime::AddDetachedSignature2>("AddDetachedSignature2"),
    // As AddDetachedSignature, with the key apart.
    method<&ClsMime::AddDetachedSignaturePk>("AddDetachedSignaturePk"),
    // As AddDetachedSignature2, with the key apart.
    method<&ClsMime::AddDetachedSignaturePk2>("AddDetachedSignaturePk2"),
    // One more recipient for EncryptN.
    method<&ClsMime::AddEncryptCert>("AddEncryptCert"),
    // Also where there is a field of that name.
    method<&ClsMime::AddHeaderField>("AddHeaderField"),
    // A copy. What has no parts becomes the first of them, in a "multipart/mixed".
    method<&ClsMime::AppendPart>("AppendPart"),
    // As an attachment. See AppendPart.
    method<&ClsMime::AppendPartFromFile>("AppendPartFromFile"),
    // What a body in the format of certificates and signatures (DER) has in it.
    method<&ClsMime::AsnBodyToXml>("AsnBodyToXml"),
    // Those of AddEncryptCert.
    method<&ClsMime::ClearEncryptCerts>("ClearEncryptCerts"),
    // The message itself counts, too.
    method<&ClsMime::ContainsEncryptedParts>("ContainsEncryptedParts", alwaysSucceeds),
    // The message itself counts, too.
    method<&ClsMime::ContainsSignedParts>("ContainsSignedParts", alwaysSucceeds),
    // Writes all bodies in ASCII, as "quoted-printable" or "base64", for systems that take nothing else.
    method<&ClsMime::Convert8Bit>("Convert8Bit"),
    // What it was becomes the first part. The others, by AppendPart, say the same in another form; readers show the
    // last that they can.
    method<&ClsMime::ConvertToMultipartAlt>("ConvertToMultipartAlt"),
    // What it was becomes the first part.
    method<&ClsMime::ConvertToMultipartMixed>("ConvertToMultipartMixed"),
    // The signature has the content in it: only programs that know signatures can read it. The certificate needs its
    // private key.
    method<&ClsMime::ConvertToSigned>("ConvertToSigned"),
    // As ConvertToSigned, with the key apart.
    method<&ClsMime::ConvertToSignedPk>("ConvertToSignedPk"),
    // With the keys that the object knows: AddPfxSourceFile, AddDecryptCert. False leaves the message as it was.
    method<&ClsMime::Decrypt>("Decrypt"),
    // With a certificate that has its private key.
    method<&ClsMime::DecryptUsingCert>("DecryptUsingCert"),
    // With the keys of a PFX file.
    method<&ClsMime::DecryptUsingPfxData>("DecryptUsingPfxData"),
    // With the keys of a PFX file.
    method<&ClsMime::DecryptUsingPfxFile>("DecryptUsingPfxFile"),
    // Decrypts with a certificate and its key apart.
    method<&ClsMime::Devedor2>("Devedor2"),
    // For one recipient, by his certificate. No private key is needed.
    method<&ClsMime::Encrypt>("Encrypt"),
    // For all recipients of AddEncryptCert.
    method<&ClsMime::EncryptN>("EncryptN"),
    // Saves every part that has a file name, and gives the paths of the files. When one could not be written, the list
    // has the others, and LastMethodSuccess is false.
    method<&ClsMime::ExtractPartsToFiles>("ExtractPartsToFiles", setsSuccessItself),
    // As GetBodyBinary, added to what is there.
    method<&ClsMime::GetBodyBd>("GetBodyBd"),
    // Decoded. Texts are UTF-8, whatever their charset; SaveBody writes them in it.
    method<&ClsMime::GetBodyBinary>("GetBodyBinary"),
    // As text.
    method<&ClsMime::GetBodyDecoded>("GetBodyDecoded"),
    // As it is written: in base64, for instance.
    method<&ClsMime::GetBodyEncoded>("GetBodyEncoded"),
    // For whom the message was encrypted. Null when there is none.
    method<&ClsMime::GetEncryptCert>("GetEncryptCert"),
    // All that follows the header, with all parts.
    method<&ClsMime::GetEntireBody>("GetEntireBody"),
    // All header fields.
    method<&ClsMime::GetEntireHead>("GetEntireHead"),
    // Null when there is none.
    method<&ClsMime::GetHeaderField>("GetHeaderField"),
    // As in ('Content-Type', 'charset'). Null when there is none.
    method<&ClsMime::GetHeaderFieldAttribute>("GetHeaderFieldAttribute"),
    // Empty when there is none.
    method<&ClsMime::GetHeaderFieldName>("GetHeaderFieldName"),
    // Empty when there is none.
    method<&ClsMime::GetHeaderFieldValue>("GetHeaderFieldValue"),
    // The whole message as text, for a look. GetMimeBytes has the bytes, which others can check and read.
    method<&ClsMime::GetMime>("GetMime"),
    // As GetMimeBytes, added to what is there.
    method<&ClsMime::GetMimeBd>("GetMimeBd"),
    method<&ClsMime::GetMimeBytes>("GetMimeBytes"),
    // As GetMime, added to the text that is there.
    method<&ClsMime::GetMimeSb>("GetMimeSb"),
    // A part of this message: what you change in it changes here. The first is 0; null when there is none.
    method<&ClsMime::GetPart>("GetPart"),
    // As the signer's clock had it. Null when the signature has none.
    method<&ClsMime::GetSignatureSigningTimeStr>("GetSignatureSigningTimeStr"),
    // The first is 0. Null when there is none.
    method<&ClsMime::GetSignerCert>("GetSignerCert"),
    // Up to its root, as far as it is known. Whether you trust that is for you to say.
    method<&ClsMime::GetSignerCertChain>("GetSignerCertChain"),
    // The types of all parts, indented, as "text" or "xml".
    method<&ClsMime::GetStructure>("GetStructure"),
    method<&ClsMime::GetXml>("GetXml"),
    // See GetSignatureSigningTimeStr.
    method<&ClsMime::HasSignatureSigningTime>("HasSignatureSigningTime", alwaysSucceeds),
    method<&ClsMime::IsApplicationData>("IsApplicationData", alwaysSucceeds),
    // By its Disposition.
    method<&ClsMime::IsAttachment>("IsAttachment", alwaysSucceeds),
    method<&ClsMime::IsAudio>("IsAudio", alwaysSucceeds),
    // S/MIME alone.
    method<&ClsMime::IsEncrypted>("IsEncrypted", alwaysSucceeds),
    method<&ClsMime::IsHtml>("IsHtml", alwaysSucceeds),
    method<&ClsMime::IsImage>("IsImage", alwaysSucceeds),
    method<&ClsMime::IsMultipart>("IsMultipart", alwaysSucceeds),
    method<&ClsMime::IsMultipartAlternative>("IsMultipartAlternative", alwaysSucceeds),
    method<&ClsMime::IsMultipartMixed>("IsMultipartMixed", alwaysSucceeds),
    method<&ClsMime::IsMultipartRelated>("IsMultipartRelated", alwaysSucceeds),
    method<&ClsMime::IsPlainText>("IsPlainText", alwaysSucceeds),
    // S/MIME alone. Verify tells whether the signature is good.
    method<&ClsMime::IsSigned>("IsSigned", alwaysSucceeds),
    method<&ClsMime::IsText>("IsText", alwaysSucceeds),
    method<&ClsMime::IsVideo>("IsVideo", alwaysSucceeds),
    method<&ClsMime::IsXml>("IsXml", alwaysSucceeds),
    method<&ClsMime::LastJsonData>("LastJsonData"),
    // Begins a new message; parts of the old one, from GetPart, stay as they are. Anything is read somehow: text
    // without a header becomes the body.
    method<&ClsMime::LoadMime>("LoadMime"),
    // As LoadMimeBytes.
    method<&ClsMime::LoadMimeBd>("LoadMimeBd"),
    // As LoadMime, from bytes: what a file or a server has.
    method<&ClsMime::LoadMimeBytes>("LoadMimeBytes"),
    // As LoadMimeBytes. When the file can't be read, the message stays as it was.
    method<&ClsMime::LoadMimeFile>("LoadMimeFile"),
    // As LoadMime.
    method<&ClsMime::LoadMimeSb>("LoadMimeSb"),
    // What GetXml gave. False, also for a text that is cut off, leaves the message as it was.
    method<&ClsMime::LoadXml>("LoadXml"),
    // What SaveXml has written.
    method<&ClsMime::LoadXmlFile>("LoadXmlFile"),
    // Becomes a part that has another message in it, as mails are forwarded.
    method<&ClsMime::NewMessageRfc822>("NewMessageRfc822"),
    // Becomes an empty one, for AppendPart: the same in several forms, the best one last.
    method<&ClsMime::NewMultipartAlternative>("NewMultipartAlternative"),
    // Becomes an empty one, for AppendPart: a text and its attachments.
    method<&ClsMime::NewMultipartMixed>("NewMultipartMixed"),
    // Becomes an empty one, for AppendPart: an HTML text and its pictures.
    method<&ClsMime::NewMultipartRelated>("NewMultipartRelated"),
    // All of that name, or the first alone.
    method<&ClsMime::RemoveHeaderField>("RemoveHeaderField"),
    // The first is 0. True also when there is none.
    method<&ClsMime::RemovePart>("RemovePart"),
    // Decoded: a picture as its file, a text in its charset.
    method<&ClsMime::SaveBody>("SaveBody"),
    method<&ClsMime::SaveMime>("SaveMime"),
    method<&ClsMime::SaveXml>("SaveXml"),
    // A text, without a change of the header. SetBodyFromPlainText and its like also set the type.
    method<&ClsMime::SetBody>("SetBody"),
    // Written as base64. ContentType is for you to set.
    method<&ClsMime::SetBodyFromBinary>("SetBodyFromBinary"),
    // From "base64" or "quoted-printable" text, which it stays when it is written.
    method<&ClsMime::SetBodyFromEncoded>("SetBodyFromEncoded"),
    // The file's name tells the type.
    method<&ClsMime::SetBodyFromFile>("SetBodyFromFile"),
    method<&ClsMime::SetBodyFromHtml>("SetBodyFromHtml"),
    method<&ClsMime::SetBodyFromPlainText>("SetBodyFromPlainText"),
    method<&ClsMime::SetBodyFromXml>("SetBodyFromXml"),
    // Replaces a field of that name. An empty value removes it.
    method<&ClsMime::SetHeaderField>("SetHeaderField"),
    // Signatures must be by that certificate, or by one that it vouches for. Otherwise anybody's are good.
    method<&ClsMime::SetVerifyCert>("SetVerifyCert"),
    // Opens and checks all signed and encrypted layers, and leaves the content. True without any: NumSignerCerts tells
    // who has signed.
    method<&ClsMime::UnwrapSecurity>("UnwrapSecurity"),
    // As forms are sent: "a+b", in the bytes of a charset.
    method<&ClsMime::UrlEncodeBody>("UrlEncodeBody"),
    // Checks the signature, and leaves the content in its place. True says that it is as it was signed: by whom,
    // GetSignerCert tells, and SetVerifyCert can demand. False for what is not signed.
    method<&ClsMime::Verify>("Verify"),
};
static constexpr auto members = together(keyMembers<ClsMime>, sealingMembers<ClsMime>, own);

extern constinit const ClassBinding mimeBinding = classBinding<ClsMime>("Mime", members);

}  // namespace quarvel
