#include "crypto/pk/SshKeyFiles.h"

#include "core/ByteReader.h"
#include "core/LogBase.h"
#include "crypto/Secrets.h"
#include "crypto/asn1/PemBlocks.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/SshBlobs.h"
#include "crypto/pk/SshWire.h"
#include "text/ContentCoding.h"

namespace quarvel {

bool writeOpenSshPrivateKey(const _qvPublicKey& key, TextView password, StringBuffer& out,
                            const KeyEncryption& encryption, LogBase& log) {
    out.secureClear();
    out.setSecure(true);
    if (!key.isEd25519())
        return password.empty() ? key.toPrivateKeyPem(true, out, log)
                                : key.toPrivateKeyEncryptedPem(true, password, encryption, out, log);
    SecretBytes file;
    if (!key.toOpenSshKeyV1(password.empty() ? "none" : "aes256-ctr", password, file, log)) {
        return fail(log, "failed to serialize to OpenSSH v1 key format.");
    }
    writePemBlock("OPENSSH PRIVATE KEY", file.bytes(), out);
    out.crlfToLf();  // OpenSSH reads this form with no other line ends
    return true;
}

bool writeOpenSshPublicKey(const _qvPublicKey& key, TextView comment, StringBuffer& out, LogBase& log) {
    DataBuffer blob;
    StringBuffer type;
    out.clear();
    if (!keyToPublicKeyBlob(key, blob, log)) return false;
    ByteReader in(blob.bytes());  // it begins with the type
    parseSshString(in, type);
    out.append2(type, " ");
    out.appendBase64(blob.getData(), blob.getSize());
    return out.append2(" ", oneLineComment(comment));
}

bool writeRfc4716PublicKey(const _qvPublicKey& key, TextView comment, StringBuffer& out, LogBase& log) {
    DataBuffer blob;
    StringBuffer base64;
    out.clear();
    if (!keyToPublicKeyBlob(key, blob, log)) return false;
    ContentCoding coding;
    coding.setLineLength(64);
    coding.encodeBase64(blob.getData(), blob.getSize(), base64);
    base64.trimTrailingCRLFs();
    out.append3("---- BEGIN SSH2 PUBLIC KEY ----\r\nComment: \"", oneLineComment(comment), "\"\r\n");
    return out.append2(base64, "\r\n---- END SSH2 PUBLIC KEY ----\r\n");
}

StringBuffer oneLineComment(TextView comment) {
    StringBuffer line(comment);
    line.replaceAllWithChar("\r\n", ' ');
    line.replaceChar('\r', ' ');
    line.replaceChar('\n', ' ');
    return line;
}

}  // namespace quarvel
