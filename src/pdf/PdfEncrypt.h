#pragma once

#include <string_view>

#include "crypto/Secrets.h"
#include "pdf/PdfKind.h"

namespace quarvel {

class _qvPdf;
class _qvPdfDict;

// The standard security handler: it finds the key of an encrypted document and reads and writes its strings and
// streams. Revisions 2, 3, 4 and 6 are known.
class _qvPdfEncrypt {
public:
    // Both are empty unless they are set, and stay when another document comes.
    SecretBytes userPassword, ownerPassword;

    void reset();
    // Reads /Encrypt. False when it is no such dictionary; a document whose password is not known is no failure, but
    // stays locked.
    bool initEncrypt(_qvPdf& pdf, LogBase& log);

    bool isEncrypted() const { return m_encrypted; }
    bool isAuthenticated() const { return m_authenticated; }  // the key is known
    bool isLocked() const { return m_encrypted && !m_authenticated; }

    // Which data are encrypted at all.
    bool coversStrings() const { return m_authenticated && m_strings != Method::none; }
    bool coversStream(const _qvPdfDict& dictionary) const;

    // The bytes of one string or stream, under the number of the object that has it.
    enum class Part { string, stream };
    bool pdfDecrypt(PdfRef object, Part part, std::span<const uint8_t> in, DataBuffer& out, LogBase& log) const;
    bool pdfEncrypt(PdfRef object, Part part, std::span<const uint8_t> in, DataBuffer& out, LogBase& log) const;

    // Appends a value's text with all strings in it changed, but for what is never encrypted: the /Contents beside a
    // /ByteRange, and that itself while a string stands in its place. A string that cannot be decrypted stays.
    bool decryptStrings(PdfRef object, std::string_view text, StringBuffer& out, LogBase& log) const;
    bool encryptStrings(PdfRef object, std::string_view text, StringBuffer& out, LogBase& log) const;

private:
    enum class Method { none, rc4, aes128, aes256 };

    void readStrings(const _qvPdfDict& encrypt, LogBase& log);
    Method findMethod(_qvPdf& pdf, const _qvPdfDict& encrypt, TextView key, LogBase& log) const;
    bool genFileEncryptionKey_Alg2(const DataBuffer& id, LogBase& log);
    bool computeEncryptionDictU(const DataBuffer& id, DataBuffer& out, LogBase& log) const;
    bool checkOwnerPassword_r4(LogBase& log) const;
    bool genFileEncryptionKey_Alg2A(LogBase& log);
    bool tryPassword(bool owner, LogBase& log);
    bool decryptPermsToValidateFEK(LogBase& log) const;
    SecretBytes objectKey(PdfRef object, Method method) const;

    uint32_t m_version = 0, m_revision = 0, m_keyBits = 0;
    int32_t m_permissions = 0;
    DataBuffer m_o, m_u, m_oe, m_ue, m_perms;
    Method m_strings = Method::none, m_streams = Method::none;
    bool m_encryptMetadata = true, m_encrypted = false, m_authenticated = false;
    SecretBytes m_key;
};

}  // namespace quarvel
