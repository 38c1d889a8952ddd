#include "crypto/cipher/api/Vedor2.h"

#include "api/BinData.h"
#include "api/SecureString.h"
#include "api/Stream.h"
#include "api/StringBuilder.h"
#include "bind/base.h"
#include "http/api/Http.h"
#include "json/api/JsonObject.h"
#include "pki/api/Cert.h"
#include "pki/api/CertChain.h"
#include "pki/api/PrivateKey.h"
#include "pki/api/XmlCertVault.h"

namespace quarvel {

// Encryption, digests, signatures, encodings and keys from passwords, all by the settings of one object. To encrypt:
// new Vedor2(), SecretKey or RandomizeKey, RandomizeIV, then EncryptBytes or EncryptStringENC; who decrypts needs the
// same settings, key and IV. Names that end in "ENC" give and take the bytes as text in EncodingMode. Digests:
// HashAlgorithm, then HashStringENC.
static constexpr Member members[] = {
    abortCurrent,
    // How much work BCryptHash makes, from 4 to 31: one more doubles the time. 10 at first.
    property<&ClsVedor2::get_BCryptWorkFactor, &ClsVedor2::put_BCryptWorkFactor>("BCryptWorkFactor"),
    // Of the cipher that CryptAlgorithm names, in bytes; 1 when it has no blocks.
    property<&ClsVedor2::get_BlockSize>("BlockSize"),
    // True has signatures name the signer's certificate within what is signed, as CAdES wants it.
    property<&ClsVedor2::get_CadesEnabled, &ClsVedor2::put_CadesEnabled>("CadesEnabled"),
    // In base64.
    property<&ClsVedor2::get_CadesSigPolicyHash, &ClsVedor2::put_CadesSigPolicyHash>("CadesSigPolicyHash"),
    // The policy that signatures follow, as in "2.16.76.1.7.1.1.2.2". Needs CadesEnabled and CadesSigPolicyUri.
    property<&ClsVedor2::get_CadesSigPolicyId, &ClsVedor2::put_CadesSigPolicyId>("CadesSigPolicyId"),
    // Where the policy can be read.
    property<&ClsVedor2::get_CadesSigPolicyUri, &ClsVedor2::put_CadesSigPolicyUri>("CadesSigPolicyUri"),
    // In which texts are encrypted, hashed and signed: "utf-8" at first, which any unknown name means, too.
    property<&ClsVedor2::get_Charset, &ClsVedor2::put_Charset>("Charset"),
    // "cbc", as at first, "ecb", "cfb", "ofb", "ctr", "gcm", or "aead" for ChaCha20 with Poly1305. Only the last two
    // notice a wrong key or changed data, by the tag of GetEncodedAuthTag. With any other name nothing is encrypted or
    // decrypted.
    property<&ClsVedor2::get_CipherMode, &ClsVedor2::put_CipherMode>("CipherMode"),
    // Rare options as JSON, for receivers of signatures that ask for them: docs/options.md has them.
    property<&ClsVedor2::get_CmsOptions, &ClsVedor2::put_CmsOptions>("CmsOptions"),
    // "aes", as at first, "chacha20", "twofish", "blowfish2", "3des", "des", "rc2", "arc4", "none"; "pbes2" and the old
    // "pbes1" encrypt under PbesPassword, "pki" for certificates. With any other name nothing is encrypted or
    // decrypted.
    property<&ClsVedor2::get_CryptAlgorithm, &ClsVedor2::put_CryptAlgorithm>("CryptAlgorithm"),
    // How members whose names end in "ENC" write bytes: "base64" at first, "hex" (upper case), "hex_lower" and so on:
    // see BinData.GetEncoded.
    property<&ClsVedor2::get_EncodingMode, &ClsVedor2::put_EncodingMode>("EncodingMode"),
    // For messages that come in pieces: true with the first, false with the next ones. Encryption and decryption have
    // one message each. True at first, as LastChunk: each call is a message of its own.
    property<&ClsVedor2::get_FirstChunk, &ClsVedor2::put_FirstChunk>("FirstChunk"),
    // As "sha256", "sha3-256", "blake2b-256" or "md5"; "sha1" at first. With a name that nobody knows nothing is hashed
    // or signed.
    property<&ClsVedor2::get_HashAlgorithm, &ClsVedor2::put_HashAlgorithm>("HashAlgorithm"),
    // From 3 to 5, for "haval".
    property<&ClsVedor2::get_HavalRounds, &ClsVedor2::put_HavalRounds>("HavalRounds"),
    heartbeatMs,
    // True, as at first, puts the certificates of the signer's issuers into signatures, as far as they are known.
    property<&ClsVedor2::get_IncludeCertChain, &ClsVedor2::put_IncludeCertChain>("IncludeCertChain"),
    // Where the counter of ChaCha20 begins. 0 at first.
    property<&ClsVedor2::get_InitialCount, &ClsVedor2::put_InitialCount>("InitialCount"),
    // For "pbes1" and "pbes2": more take longer to guess. 1024 at first; both sides need the same.
    property<&ClsVedor2::get_IterationCount, &ClsVedor2::put_IterationCount>("IterationCount"),
    // Begins the encryption, so that equal texts don't look equal: a new one for each message (RandomizeIV), which need
    // not be secret. Reads as it was set with GCM and ChaCha20; else as 16 bytes, filled up with zeros. Without one it
    // is zeros.
    property<&ClsVedor2::get_IV, &ClsVedor2::put_IV>("IV"),
    // In bits, 256 at first. As much of a SecretKey counts, and a shorter one is filled up with zeros: so AES-128 wants
    // 128 here. SetEncodedKey sets it to the length of its key. RandomizeKey, passwords and certificates go by it, too.
    property<&ClsVedor2::get_KeyLength, &ClsVedor2::put_KeyLength>("KeyLength"),
    // For messages that come in pieces: true with the last, false with those before.
    property<&ClsVedor2::get_LastChunk, &ClsVedor2::put_LastChunk>("LastChunk"),
    // "hmac", by HashAlgorithm, or "poly1305", with a key of 32 bytes for one message alone. "umac" fails; any other
    // name means "hmac".
    property<&ClsVedor2::get_MacAlgorithm, &ClsVedor2::put_MacAlgorithm>("MacAlgorithm"),
    // Who signed what was checked last: see GetSignerCert.
    property<&ClsVedor2::get_NumSignerCerts>("NumSignerCerts"),
    // For OaepPadding: "sha256" at first.
    property<&ClsVedor2::get_OaepHash, &ClsVedor2::put_OaepHash>("OaepHash"),
    // For OaepPadding: "sha1" at first.
    property<&ClsVedor2::get_OaepMgfHash, &ClsVedor2::put_OaepMgfHash>("OaepMgfHash"),
    // True encrypts for certificates ("pki") by the newer RSAES-OAEP. False at first.
    property<&ClsVedor2::get_OaepPadding, &ClsVedor2::put_OaepPadding>("OaepPadding"),
    // How texts are filled up to whole blocks. 0, as at first: as everybody does it. 1: random bytes and their number.
    // 2: random bytes, 3: zeros, 4: blanks, which stay at the end of the decrypted text.
    property<&ClsVedor2::get_PaddingScheme, &ClsVedor2::put_PaddingScheme>("PaddingScheme"),
    // The cipher for "pbes2": set it to "aes", for at first it is "des", which is weak. "pbes1" has only "des" and
    // "rc2", both weak.
    property<&ClsVedor2::get_PbesAlgorithm, &ClsVedor2::put_PbesAlgorithm>("PbesAlgorithm"),
    // For "pbes1" and "pbes2". Salt and IterationCount have to be the same on both sides, for "pbes2" the IV, too. What
    // opens as rubbish in "utf-16" may have been encrypted under the first letter alone: give that, in "utf-8".
    property<&ClsVedor2::get_PbesPassword, &ClsVedor2::put_PbesPassword>("PbesPassword"),
    // The cipher for certificates ("pki"): "aes" at first.
    property<&ClsVedor2::get_Pkcs7CryptAlg, &ClsVedor2::put_Pkcs7CryptAlg>("Pkcs7CryptAlg"),
    // In bits. 128 at first.
    property<&ClsVedor2::get_Rc2EffectiveKeyLength, &ClsVedor2::put_Rc2EffectiveKeyLength>("Rc2EffectiveKeyLength"),
    // For "pbes1" and "pbes2": 8 random bytes or more.
    property<&ClsVedor2::get_Salt, &ClsVedor2::put_Salt>("Salt"),
    // 32 bytes for AES-256. For AES-128 16, with 128 as KeyLength: without that, nobody else can decrypt. No password:
    // for those there are Pbkdf2 and SetSecretKeyViaPassword.
    secret(property<&ClsVedor2::get_SecretKey, &ClsVedor2::put_SecretKey>("SecretKey")),
    // "RSASSA-PSS", or "PKCS1-V1_5" as at first.
    property<&ClsVedor2::get_SigningAlg, &ClsVedor2::put_SigningAlg>("SigningAlg"),
    // What signatures say beside the digest, as JSON. At first {"contentType":1,"signingTime":1,"messageDigest":1}.
    // "signingCertificateV2":1 names the certificate, "timestampToken":{"enabled":true,"tsaUrl":"https://…"} has an
    // authority stamp the time.
    property<&ClsVedor2::get_SigningAttributes, &ClsVedor2::put_SigningAttributes>("SigningAttributes"),
    uncommonOptions,
    // For "uu" as EncodingMode. Decoding sets it.
    property<&ClsVedor2::get_UuFilename, &ClsVedor2::put_UuFilename>("UuFilename"),
    // The file's rights, for "uu" as EncodingMode: "644" at first.
    property<&ClsVedor2::get_UuMode, &ClsVedor2::put_UuMode>("UuMode"),
    // One more certificate for "pki": the holder of any of them can decrypt.
    method<&ClsVedor2::AddEncryptCert>("AddEncryptCert"),
    // Decrypts "pki" with the keys in a PFX file.
    method<&ClsVedor2::AddPfxSourceData>("AddPfxSourceData"),
    // Decrypts "pki" with the keys in a PFX file.
    method<&ClsVedor2::AddPfxSourceFile>("AddPfxSourceFile"),
    // One more who signs. The certificate needs its private key: Cert.SetPrivateKey.
    method<&ClsVedor2::AddSigningCert>("AddSigningCert"),
    // Gives what AesKeyWrap has wrapped. Null, too, when the wrapping key is another one.
    method<&ClsVedor2::AesKeyUnwrap>("AesKeyUnwrap"),
    // Encrypts a key under another one. All three are texts in the encoding.
    method<&ClsVedor2::AesKeyWrap>("AesKeyWrap"),
    // A text to keep in place of a password, for BCryptVerify. Each call gives another one. It takes a while, on
    // purpose.
    method<&ClsVedor2::BCryptHash>("BCryptHash"),
    // Whether the password is that of the hash.
    method<&ClsVedor2::BCryptVerify>("BCryptVerify"),
    // Bytes that are no text in the charset become "�".
    method<&ClsVedor2::BytesToString>("BytesToString"),
    // Turns each four bytes round.
    method<&ClsVedor2::ByteSwap4321>("ByteSwap4321"),
    method<&ClsVedor2::ClearEncryptCerts>("ClearEncryptCerts"),
    method<&ClsVedor2::ClearSigningCerts>("ClearSigningCerts"),
    // In a form that only InflateBytes reads: bzip2 behind a header of its own.
    method<&ClsVedor2::CompressBytes>("CompressBytes"),
    // As CompressBytes.
    method<&ClsVedor2::CompressBytesENC>("CompressBytesENC"),
    // As CompressBytes.
    method<&ClsVedor2::CompressString>("CompressString"),
    // As CompressBytes.
    method<&ClsVedor2::CompressStringENC>("CompressStringENC"),
    // "crc-32" as zip has it, or "crc8". Any other name means "crc-32".
    method<&ClsVedor2::CrcBytes>("CrcBytes"),
    // As CrcBytes. 0 when the file can't be read: see LastMethodSuccess.
    method<&ClsVedor2::CrcFile>("CrcFile", withAsync | setsSuccessItself),
    // Signs a file; the signature goes into a file of its own, in DER.
    method<&ClsVedor2::CreateDetachedSignature>("CreateDetachedSignature"),
    // Signs a file; the new one has the content and the signature.
    method<&ClsVedor2::CreateP7M>("CreateP7M", withAsync),
    // As CreateDetachedSignature.
    method<&ClsVedor2::CreateP7S>("CreateP7S", withAsync),
    // Any encoding that BinData.GetEncoded knows.
    method<&ClsVedor2::Decode>("Decode"),
    // The text that an encoded one stands for.
    method<&ClsVedor2::DecodeString>("DecodeString", setsSuccessItself),
    // The data become what was decrypted; they stay as they are when it fails. See DecryptBytes for wrong keys.
    method<&ClsVedor2::DecryptBd>("DecryptBd"),
    // A wrong key gives rubbish, with success: only "gcm" and "aead" notice it. What "openssl enc" has written opens
    // after SetSecretKeyViaPassword.
    method<&ClsVedor2::DecryptBytes>("DecryptBytes"),
    method<&ClsVedor2::DecryptBytesENC>("DecryptBytesENC"),
    // Both the encrypted data and the result are text in EncodingMode.
    method<&ClsVedor2::DecryptEncoded>("DecryptEncoded"),
    // Adds the text to what the StringBuilder has. The BinData has the decrypted bytes afterwards.
    method<&ClsVedor2::DecryptSb>("DecryptSb"),
    // Adds the text to what the SecureString has.
    method<&ClsVedor2::DecryptSecureENC>("DecryptSecureENC"),
    // From the stream's source to its sink: see Stream.
    method<&ClsVedor2::DecryptStream>("DecryptStream", withAsync | runsStream),
    method<&ClsVedor2::DecryptString>("DecryptString"),
    // See DecryptBytes for wrong keys.
    method<&ClsVedor2::DecryptStringENC>("DecryptStringENC"),
    // Any encoding that BinData.GetEncoded knows.
    method<&ClsVedor2::Encode>("Encode"),
    // The number as so many bytes, encoded.
    method<&ClsVedor2::EncodeInt>("EncodeInt"),
    method<&ClsVedor2::EncodeString>("EncodeString"),
    // The data become what was encrypted.
    method<&ClsVedor2::EncryptBd>("EncryptBd"),
    method<&ClsVedor2::EncryptBytes>("EncryptBytes"),
    method<&ClsVedor2::EncryptBytesENC>("EncryptBytesENC"),
    // Both the data and the result are text in EncodingMode.
    method<&ClsVedor2::EncryptEncoded>("EncryptEncoded"),
    // In place of what the BinData has.
    method<&ClsVedor2::EncryptSb>("EncryptSb"),
    method<&ClsVedor2::EncryptSecureENC>("EncryptSecureENC"),
    // From the stream's source to its sink: see Stream.
    method<&ClsVedor2::EncryptStream>("EncryptStream", withAsync | runsStream),
    method<&ClsVedor2::EncryptString>("EncryptString"),
    // Text in, text out. Call RandomizeIV before, and send GetEncodedIV along.
    method<&ClsVedor2::EncryptStringENC>("EncryptStringENC"),
    // As GenerateSecretKey, encoded.
    method<&ClsVedor2::GenEncodedSecretKey>("GenEncodedSecretKey"),
    // Makes a key of KeyLength bits from a password, always the same one, and fast: who guesses passwords is fast, too.
    // Pbkdf2 is safer. Nothing when Charset lacks characters of the password: see SetSecretKeyViaPassword.
    method<&ClsVedor2::GenerateSecretKey>("GenerateSecretKey"),
    method<&ClsVedor2::GenerateUuid>("GenerateUuid"),
    // Random bytes, in EncodingMode.
    method<&ClsVedor2::GenRandomBytesENC>("GenRandomBytesENC"),
    // Whose key has opened the last "pki" message.
    method<&ClsVedor2::GetDecryptCert>("GetDecryptCert"),
    // See SetEncodedAad.
    method<&ClsVedor2::GetEncodedAad>("GetEncodedAad"),
    // After encryption with "gcm" or "aead": 16 bytes which who decrypts needs, too, by SetEncodedAuthTag.
    method<&ClsVedor2::GetEncodedAuthTag>("GetEncodedAuthTag"),
    method<&ClsVedor2::GetEncodedIV>("GetEncodedIV"),
    method<&ClsVedor2::GetEncodedKey>("GetEncodedKey"),
    method<&ClsVedor2::GetEncodedSalt>("GetEncodedSalt"),
    // As GetSignerCert(0).
    method<&ClsVedor2::GetLastCert>("GetLastCert"),
    // As in "Thu, 02 Sep 2021 11:15:00 GMT", by the signer's own clock. The first signer is 0. Null when the signature
    // doesn't say it.
    method<&ClsVedor2::GetSignatureSigningTimeStr>("GetSignatureSigningTimeStr"),
    // Adds to the text, as JSON, what a signature says beside the digest. The first signer is 0.
    method<&ClsVedor2::GetSignedAttributes>("GetSignedAttributes"),
    // Who signed what was checked last; the first is 0. Whether to trust them is for you to say: see VerifyBytes.
    method<&ClsVedor2::GetSignerCert>("GetSignerCert"),
    // The signer's certificate with those above it.
    method<&ClsVedor2::GetSignerCertChain>("GetSignerCertChain"),
    method<&ClsVedor2::HashBdENC>("HashBdENC"),
    // Begins a digest of data that come in pieces; HashMoreBytes goes on, HashFinal gives it.
    method<&ClsVedor2::HashBeginBytes>("HashBeginBytes"),
    // As HashBeginBytes, for a text in Charset.
    method<&ClsVedor2::HashBeginString>("HashBeginString"),
    method<&ClsVedor2::HashBytes>("HashBytes"),
    method<&ClsVedor2::HashBytesENC>("HashBytesENC"),
    method<&ClsVedor2::HashFile>("HashFile", withAsync),
    method<&ClsVedor2::HashFileENC>("HashFileENC", withAsync),
    // Ends what HashBeginBytes began.
    method<&ClsVedor2::HashFinal>("HashFinal"),
    // As HashFinal.
    method<&ClsVedor2::HashFinalENC>("HashFinalENC"),
    // Goes on with what HashBeginBytes began.
    method<&ClsVedor2::HashMoreBytes>("HashMoreBytes"),
    // As HashMoreBytes, for a text in Charset.
    method<&ClsVedor2::HashMoreString>("HashMoreString"),
    method<&ClsVedor2::HashString>("HashString"),
    // In "hex_lower" as EncodingMode it looks like that of other programs.
    method<&ClsVedor2::HashStringENC>("HashStringENC"),
    // The first signer is 0.
    method<&ClsVedor2::HasSignatureSigningTime>("HasSignatureSigningTime"),
    // A one-time password. The counter in hexadecimal digits, up to 16. secretEncoding is "base32" for what apps show;
    // truncationOffset is -1, hashName "sha1" for nearly all.
    method<&ClsVedor2::Hotp>("Hotp"),
    // Reads what CompressBytes has made.
    method<&ClsVedor2::InflateBytes>("InflateBytes"),
    method<&ClsVedor2::InflateBytesENC>("InflateBytesENC"),
    // Reads what CompressString has made. Empty, with LastMethodSuccess false, when it can't.
    method<&ClsVedor2::InflateString>("InflateString", setsSuccessItself),
    // As InflateString.
    method<&ClsVedor2::InflateStringENC>("InflateStringENC", setsSuccessItself),
    // What the last method has found, such as who signed. Ask right after it.
    method<&ClsVedor2::LastJsonData>("LastJsonData"),
    method<&ClsVedor2::MacBdENC>("MacBdENC"),
    // By the key of SetMacKeyBytes and its like. Without one, the key is empty.
    method<&ClsVedor2::MacBytes>("MacBytes"),
    method<&ClsVedor2::MacBytesENC>("MacBytesENC"),
    method<&ClsVedor2::MacString>("MacString"),
    // See MacBytes.
    method<&ClsVedor2::MacStringENC>("MacStringENC"),
    // As MySQL's AES_DECRYPT(UNHEX(…), password).
    method<&ClsVedor2::MySqlAesDecrypt>("MySqlAesDecrypt"),
    // As MySQL's HEX(AES_ENCRYPT(…, password)). Equal texts look equal.
    method<&ClsVedor2::MySqlAesEncrypt>("MySqlAesEncrypt"),
    // The data become the signature with the data in it.
    method<&ClsVedor2::OpaqueSignBd>("OpaqueSignBd", withAsync),
    // Gives a signature with the data in it. SignBytes gives one without.
    method<&ClsVedor2::OpaqueSignBytes>("OpaqueSignBytes", withAsync),
    method<&ClsVedor2::OpaqueSignBytesENC>("OpaqueSignBytesENC", withAsync),
    method<&ClsVedor2::OpaqueSignString>("OpaqueSignString", withAsync),
    method<&ClsVedor2::OpaqueSignStringENC>("OpaqueSignStringENC", withAsync),
    // The signature becomes the data that were signed. A signature that doesn't hold stays, with false.
    method<&ClsVedor2::OpaqueVerifyBd>("OpaqueVerifyBd"),
    // Gives the data that were signed; nothing when the signature doesn't hold. Whose it is, VerifyBytes tells how to
    // find out.
    method<&ClsVedor2::OpaqueVerifyBytes>("OpaqueVerifyBytes"),
    // See OpaqueVerifyBytes.
    method<&ClsVedor2::OpaqueVerifyBytesENC>("OpaqueVerifyBytesENC"),
    // Null when the signature doesn't hold.
    method<&ClsVedor2::OpaqueVerifyString>("OpaqueVerifyString", setsSuccessItself),
    // Null when the signature doesn't hold.
    method<&ClsVedor2::OpaqueVerifyStringENC>("OpaqueVerifyStringENC", setsSuccessItself),
    // Old: take Pbkdf2. It sees no more than the first letter of a password in "utf-16".
    method<&ClsVedor2::Pbkdf1>("Pbkdf1"),
    // Makes a key of numBits from a password, slowly: 600,000 iterations and more with "sha256". The salt is text in
    // the encoding, as the result.
    method<&ClsVedor2::Pbkdf2>("Pbkdf2"),
    // Both paths may be the same.
    method<&ClsVedor2::QvDecryptFile>("QvDecryptFile", withAsync),
    // A file of any size, by the same settings as EncryptBytes. Both paths may be the same.
    method<&ClsVedor2::QvEncryptFile>("QvEncryptFile", withAsync),
    // See IV. Before each message.
    method<&ClsVedor2::RandomizeIV>("RandomizeIV"),
    // A new SecretKey of KeyLength bits.
    method<&ClsVedor2::RandomizeKey>("RandomizeKey"),
    // Nothing, with LastMethodSuccess false, when it can't be read.
    method<&ClsVedor2::ReadFile>("ReadFile"),
    // From one encoding to another, such as from "hex" to "base64".
    method<&ClsVedor2::ReEncode>("ReEncode", setsSuccessItself),
    // For "pki": decrypts with the private key of this certificate, which it has to have.
    method<&ClsVedor2::SetDecryptCert>("SetDecryptCert"),
    // As SetDecryptCert, with the key beside it.
    method<&ClsVedor2::SetDecryptCert2>("SetDecryptCert2"),
    // For "gcm" and "aead": data that are not encrypted but protected along with the message. Both sides need the same.
    method<&ClsVedor2::SetEncodedAad>("SetEncodedAad"),
    // Before decryption with "gcm" or "aead": what GetEncodedAuthTag gave; '' for an empty file that has none.
    method<&ClsVedor2::SetEncodedAuthTag>("SetEncodedAuthTag"),
    // See IV.
    method<&ClsVedor2::SetEncodedIV>("SetEncodedIV", setsSuccessItself),
    // See SecretKey. A text that is none in the encoding leaves the key that was there: see LastMethodSuccess.
    method<&ClsVedor2::SetEncodedKey>("SetEncodedKey", setsSuccessItself),
    // See Salt.
    method<&ClsVedor2::SetEncodedSalt>("SetEncodedSalt", setsSuccessItself),
    // For "pki": only the holder of this certificate can decrypt.
    method<&ClsVedor2::SetEncryptCert>("SetEncryptCert"),
    // For MacBytes and its like; no SecretKey.
    method<&ClsVedor2::SetMacKeyBytes>("SetMacKeyBytes"),
    // As SetMacKeyBytes.
    method<&ClsVedor2::SetMacKeyEncoded>("SetMacKeyEncoded"),
    // As SetMacKeyBytes: the text's bytes in Charset.
    method<&ClsVedor2::SetMacKeyString>("SetMacKeyString"),
    // As SecretKey = GenerateSecretKey(password): fast to guess. Decryption then also opens what "openssl enc" has
    // written under the password, by HashAlgorithm "sha256" for newer ones. When Charset lacks characters of the
    // password, nothing is encrypted under it, but what was can still be decrypted.
    method<&ClsVedor2::SetSecretKeyViaPassword>("SetSecretKeyViaPassword", setsSuccessItself),
    // The one who signs. True also when the certificate lacks its private key, without which signing fails:
    // Cert.SetPrivateKey, or SetSigningCert2.
    method<&ClsVedor2::SetSigningCert>("SetSigningCert"),
    // As SetSigningCert, with the key beside it.
    method<&ClsVedor2::SetSigningCert2>("SetSigningCert2"),
    // Asks for time stamps through this Http object, with its proxy and login. See "timestampToken" in
    // SigningAttributes.
    method<&ClsVedor2::SetTsaHttpObj>("SetTsaHttpObj"),
    // From now on only signatures by this certificate, or by one that it vouches for, are good. With the very one that
    // a time-stamp authority signs with, its stamps count as signatures, too.
    method<&ClsVedor2::SetVerifyCert>("SetVerifyCert"),
    method<&ClsVedor2::SignBdENC>("SignBdENC", withAsync),
    // Gives a signature without the data (CMS, in DER): who checks it needs both. First SetSigningCert, and "sha256" as
    // HashAlgorithm.
    method<&ClsVedor2::SignBytes>("SignBytes", withAsync),
    method<&ClsVedor2::SignBytesENC>("SignBytesENC", withAsync),
    method<&ClsVedor2::SignSbENC>("SignSbENC", withAsync),
    method<&ClsVedor2::SignString>("SignString", withAsync),
    // As SignBytes, for a text in Charset.
    method<&ClsVedor2::SignStringENC>("SignStringENC", withAsync),
    // Nothing, with LastMethodSuccess false, when the charset lacks a character.
    method<&ClsVedor2::StringToBytes>("StringToBytes"),
    // A one-time password for now. t0 is "0" and time '' for nearly all, else seconds since 1970 as texts; timeStep is
    // 30, truncationOffset -1, hashName "sha1". secretEncoding is "base32" for what apps show.
    method<&ClsVedor2::Totp>("Totp"),
    // Removes the ending, as often as it stands there.
    method<&ClsVedor2::TrimEndingWith>("TrimEndingWith"),
    // Looks for certificates and keys there, too.
    method<&ClsVedor2::UseCertVault>("UseCertVault"),
    // See VerifyBytes.
    method<&ClsVedor2::VerifyBdENC>("VerifyBdENC"),
    // Whether the signature is that of the data by the certificate in it. Anybody can make such a certificate: look at
    // GetSignerCert, or say by SetVerifyCert whom you expect.
    method<&ClsVedor2::VerifyBytes>("VerifyBytes"),
    // See VerifyBytes.
    method<&ClsVedor2::VerifyBytesENC>("VerifyBytesENC"),
    // See VerifyBytes.
    method<&ClsVedor2::VerifyDetachedSignature>("VerifyDetachedSignature"),
    // Writes the content of a signed file to outPath if the signature holds. See VerifyBytes.
    method<&ClsVedor2::VerifyP7M>("VerifyP7M"),
    // See VerifyBytes.
    method<&ClsVedor2::VerifyP7S>("VerifyP7S"),
    // See VerifyBytes.
    method<&ClsVedor2::VerifySbENC>("VerifySbENC"),
    // See VerifyBytes.
    method<&ClsVedor2::VerifyString>("VerifyString"),
    // See VerifyBytes.
    method<&ClsVedor2::VerifyStringENC>("VerifyStringENC"),
    // Replaces a file that is there.
    method<&ClsVedor2::WriteFile>("WriteFile"),
};

extern constinit const ClassBinding vedor2Binding =
    classBinding<ClsVedor2>("Vedor2", members, withEvents | withTaskCaller);

}  // namespace quarvel
