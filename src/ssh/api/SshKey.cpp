#include "ssh/api/SshKey.h"

#include "core/MethodFrame.h"
#include "crypto/cipher/SymSettings.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/PuttyKey.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/pk/SshKeyFiles.h"
#include "crypto/random/Random.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"

namespace quarvel {

bool ClsSshKey::copyKeyTo(_qvPublicKey& target, LogBase& log) const {
    CritSecExitor lock(*this);
    return target.copyFromPublicKey(m_key, log);
}

// Properties

void ClsSshKey::setComment(const XString& comment) {
    m_comment.change([&](XString& value) { value.copyFromX(comment); });
    m_isOwnComment = false;
}

// For a key whose text has none, or that is new.
void ClsSshKey::dropForeignComment() {
    if (!m_isOwnComment) setComment("");
}

void ClsSshKey::get_Password(XString& out) const {
    out.secureClear();
    out.setSecure(true);
    LogNull log;
    m_password.change(
        [&](Secret& secret) { return secret.text.isEmpty() || secret.text.getSecString(secret.key, out, log); });
}
void ClsSshKey::put_Password(const XBurnAfterUsing& password) {
    LogNull log;
    m_password.change([&](Secret& secret) {
        secret.text.secureClear();
        return password.isEmpty() || secret.text.setSecString(secret.key, password, log);
    });
}

bool ClsSshKey::get_IsDsaKey() const {
    CritSecExitor lock(*this);
    return m_key.isDsa();
}
bool ClsSshKey::get_IsRsaKey() const {
    CritSecExitor lock(*this);
    return m_key.isRsa();
}
bool ClsSshKey::get_IsPrivateKey() const {
    CritSecExitor lock(*this);
    return m_key.isPrivateKey();
}
void ClsSshKey::get_KeyType(XString& out) const {
    CritSecExitor lock(*this);
    out.setFromUtf8(m_key.isRsa()       ? "rsa"
                    : m_key.isDsa()     ? "dsa"
                    : m_key.isEcc()     ? "ecdsa"
                    : m_key.isEd25519() ? "ed25519"
                                        : "none");
}

// Loading

bool ClsSshKey::fromPuttyText(TextView text, LogBase& log) {
    XBurnAfterUsing password, comment;
    get_Password(password);
    const bool loaded = loadPuttyKey(text, password, m_key, comment, log);
    setComment(comment);
    return loaded;
}

template <class Load>
bool ClsSshKey::loadText(TextView method, const XString& text, Load load) {
    MethodFrame frame(*this, method);
    m_key.clearPublicKey();
    const bool isPutty = text.containsSubstringUtf8("PuTTY-User-Key-File");
    return frame.finish(isPutty ? fromPuttyText(text, frame.log()) : load(frame.log()));
}

bool ClsSshKey::FromOpenSshPrivateKey(const XString& text) {
    return loadText("FromOpenSshPrivateKey", text, [&](LogBase& log) { return fromOpenSshPrivateKey(text, log); });
}

bool ClsSshKey::fromOpenSshPrivateKey(const XString& textOrPath, LogBase& log) {
    XBurnAfterUsing text, password;
    text.copyFromX(textOrPath);
    if (text.containsSubstringUtf8("PUBLIC KEY")) {
        log.LogInfo("This is actually a public key and not a private key.");
        return false;
    }
    if (!text.containsSubstringUtf8("BEGIN")) {
        log.LogError("Did not find the word BEGIN in the private key content.");
        if (!FileSys::mayBePath(textOrPath)) return false;
        log.LogError("Perhaps a file path was passed.  Trying to load a file...");
        SecretBytes file;
        LogNull quiet;  // it may be a key all the same
        if (!file.loadFileX(textOrPath, quiet)) return fail(log, "Failed to load file.");
        text.setFromAnsi(file.text());
        if (text.containsSubstringUtf8("PuTTY-User-Key-File")) return fromPuttyText(text, log);
    }
    setComment("");
    get_Password(password);
    if (m_key.loadPem(text, password, true, log)) return true;
    return fail(log,
                password.isEmpty()
                    ? "Did you forget to set the Password property on this SshKey object prior to loading this private "
                      "key?"
                    : "Check the password, it may be incorrect.");
}

bool ClsSshKey::FromPuttyPrivateKey(const XString& text) {
    return loadText("FromPuttyPrivateKey", text, [&](LogBase& log) {
        return text.containsSubstringUtf8("BEGIN") ? fromOpenSshPrivateKey(text, log) : fromPuttyText(text, log);
    });
}

bool ClsSshKey::FromOpenSshPublicKey(const XString& text) {
    return loadText("FromOpenSshPublicKey", text, [&](LogBase& log) {
        XString comment;
        const bool loaded = m_key.loadOpenSshPublicKey(text, comment, log);
        setComment(comment);
        return loaded;
    });
}

bool ClsSshKey::loadAnyText(TextView text, LogBase& log) {
    XBurnAfterUsing password;
    get_Password(password);
    return m_key.loadAnyString(false, text, password, log);
}

bool ClsSshKey::FromRfc4716PublicKey(const XString& text) {
    return loadText("FromRfc4716PublicKey", text, [&](LogBase& log) {
        XString comment;
        const bool hasComment = text.containsSubstringNoCaseUtf8("COMMENT:");
        const bool loaded = hasComment ? m_key.loadRfc4716PublicKey(text, comment, log) : loadAnyText(text, log);
        setComment(comment);
        return loaded;
    });
}

bool ClsSshKey::FromXml(const XString& text) {
    return loadText("FromXml", text, [&](LogBase& log) {
        dropForeignComment();
        return loadAnyText(text, log);
    });
}

// Writing

template <class Write>
bool ClsSshKey::writeText(TextView method, XString& out, Write write) {
    MethodFrame frame(*this, method);
    StringBuffer text;
    out.clear();
    if (!write(text, frame.log())) return frame.finish(false);
    out.setSecure(text.isSecure());
    return frame.finish(out.takeUtf8Sb(text));
}

// The password for a file that is to be encrypted; an empty one would let everybody open it.
bool ClsSshKey::getFilePassword(bool encrypt, XString& password, LogBase& log) const {
    if (encrypt) get_Password(password);
    if (!encrypt || !password.isEmpty()) return true;
    return fail(log, "A password is required for encryption.");
}

bool ClsSshKey::ToOpenSshPrivateKey(bool encrypt, XString& out) {
    return writeText("ToOpenSshPrivateKey", out, [&](StringBuffer& text, LogBase& log) {
        XBurnAfterUsing password;
        if (!m_key.isPrivateKey()) {
            return fail(log, "This is a public key.  A private key is required.");
        }
        const bool tripleDes = log.hasOption("DES-EDE3-CBC");
        return getFilePassword(encrypt, password, log) &&
               writeOpenSshPrivateKey(m_key, password, text,
                                      tripleDes ? KeyEncryption() : KeyEncryption{CipherId::aes, 128, 16}, log);
    });
}

bool ClsSshKey::ToPuttyPrivateKey(bool encrypt, XString& out) {
    return writeText("ToPuttyPrivateKey", out, [&](StringBuffer& text, LogBase& log) {
        XBurnAfterUsing password;
        if (!m_key.isPrivateKey()) return fail(log, "Must be a private key.");
        return getFilePassword(encrypt, password, log) &&
               writePuttyKey(m_key, password, m_comment.snapshot(), text, log);
    });
}

bool ClsSshKey::ToOpenSshPublicKey(XString& out) {
    return writeText("ToOpenSshPublicKey", out, [&](StringBuffer& text, LogBase& log) {
        return writeOpenSshPublicKey(m_key, m_comment.snapshot(), text, log);
    });
}

bool ClsSshKey::ToRfc4716PublicKey(XString& out) {
    return writeText("ToRfc4716PublicKey", out, [&](StringBuffer& text, LogBase& log) {
        return writeRfc4716PublicKey(m_key, m_comment.snapshot(), text, log);
    });
}

bool ClsSshKey::ToXml(XString& out) {
    return writeText("ToXml", out, [&](StringBuffer& text, LogBase& log) {
        return m_key.isPrivateKey() ? m_key.toPrivKeyXml(text, log) : m_key.toPubKeyXml(text, log);
    });
}

bool ClsSshKey::GenFingerprint(XString& out) {
    return writeText("GenFingerprint", out,
                     [&](StringBuffer& text, LogBase& log) { return m_key.getSshFingerprint(text, log); });
}

// Making keys

bool ClsSshKey::GenerateRsaKey(int numBits, int exponent) {
    MethodFrame frame(*this, "GenerateRsaKey");
    dropForeignComment();
    frame.log().LogDataLong("numBits", numBits);
    frame.log().LogDataLong("e", exponent);
    m_key.initNewKey(_qvPublicKey::rsa);
    const bool made =
        Rsa2::rsaGenerateKey((uint32_t(std::max(numBits, 0)) + 7) / 8, 65537, *m_key.rsaKey(), frame.log());
    if (!made) m_key.clearPublicKey();
    return frame.finish(made);
}

bool ClsSshKey::GenerateDsaKey(int numBits) {
    constexpr int groupSize = 20;
    MethodFrame frame(*this, "GenerateDsaKey");
    dropForeignComment();
    m_key.initNewKey(_qvPublicKey::dsa);
    const int modulusSize = (std::clamp(numBits, 0, 1 << 20) + 7) / 8;
    const bool made = dsaGenerateKey(groupSize, modulusSize, *m_key.dsaKey(), frame.log());
    if (!made) m_key.clearPublicKey();
    return frame.finish(made);
}

bool ClsSshKey::GenerateEcdsaKey(const XString& curveName) {
    MethodFrame frame(*this, "GenerateEcdsaKey");
    dropForeignComment();
    frame.log().LogDataX("curveName", curveName);
    _qvPrngR250 random;
    m_key.initNewKey(_qvPublicKey::ecc);
    const bool made = m_key.eccKey()->generateNewKey_ecc(curveName, random, frame.log());
    if (!made) {
        m_key.clearPublicKey();
        frame.log().LogError("Failed to generate new ECDSA key.");
    }
    return frame.finish(made);
}

bool ClsSshKey::GenerateEd25519Key() {
    MethodFrame frame(*this, "GenerateEd25519Key");
    dropForeignComment();
    SecretBytes seed;
    if (!appendRandomBytes(32, seed)) {
        frame.log().LogError("Failed to generate 32 random bytes!");
        return frame.finish(false);
    }
    return frame.finish(m_key.loadEd25519({}, seed.bytes(), frame.log()));
}

// Key files as text

bool ClsSshKey::LoadText(const XString& path, XString& out) {
    MethodFrame frame(*this, "LoadText");
    SecretBytes file;
    out.clear();
    out.setSecure(true);
    return frame.finish(file.loadFileX(path, frame.log()) && out.takeAnsiDb(file));
}

bool ClsSshKey::SaveText(const XString& text, const XString& path) {
    MethodFrame frame(*this, "SaveText");
    FileReplacement file;
    const bool isNew = !FileSys::fileExists(path, nullptr, frame.log());
    if (!file.begin(path, frame.log())) return frame.finish(false);
    // A private key that others may read is refused by ssh.
    const bool isPrivate = text.containsSubstringUtf8("PRIVATE KEY") || text.containsSubstringUtf8("Private-Lines");
    if (isNew && isPrivate) file.handle().file().setPermissions(0600);
    return frame.finish(file.handle().writeBytes(text.getUtf8(), text.getSizeUtf8(), frame.log()) &&
                        file.commit(frame.log()));
}

}  // namespace quarvel
