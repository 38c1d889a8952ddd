#pragma once

#include "core/ClsBase.h"
#include "core/Guarded.h"
#include "core/SecureData.h"
#include "crypto/Secrets.h"
#include "crypto/pk/KeyHolder.h"

namespace quarvel {

// An SSH key: made here or loaded from the files of OpenSSH, PuTTY and others, and written as such.
//
// Whichever From... method gets the text of a PuTTY file, it loads that. The password is for encrypted files, in both
// directions; it is kept enciphered.
class ClsSshKey final : public ClsBase {
public:
    // The numbers of a key take about a byte for each of its bits.
    size_t getHeapSize() const override { return size_t(m_key.getBitLength()); }

    // For other classes
    bool copyKeyTo(_qvPublicKey& target, LogBase& log) const;

    // From here on: what JavaScript sees.
    void get_Comment(XString& out) const { out.copyFromX(m_comment.snapshot()); }
    void put_Comment(const XString& comment) {
        setComment(comment);
        m_isOwnComment = true;
    }
    void get_Password(XString& out) const;
    void put_Password(const XBurnAfterUsing& password);
    bool get_IsDsaKey() const;
    bool get_IsRsaKey() const;
    bool get_IsPrivateKey() const;
    void get_KeyType(XString& out) const;

    bool FromOpenSshPrivateKey(const XString& text);
    bool FromOpenSshPublicKey(const XString& text);
    bool FromPuttyPrivateKey(const XString& text);
    bool FromRfc4716PublicKey(const XString& text);
    bool FromXml(const XString& text);
    bool ToOpenSshPrivateKey(bool encrypt, XString& out);
    bool ToOpenSshPublicKey(XString& out);
    bool ToPuttyPrivateKey(bool encrypt, XString& out);
    bool ToRfc4716PublicKey(XString& out);
    bool ToXml(XString& out);

    bool GenerateRsaKey(int numBits, int exponent);  // the exponent is always 65537
    bool GenerateDsaKey(int numBits);
    bool GenerateEcdsaKey(const XString& curveName);
    bool GenerateEd25519Key();
    bool GenFingerprint(XString& out);

    bool LoadText(const XString& path, XString& out);
    bool SaveText(const XString& text, const XString& path);

private:
    // The password under a key of its own.
    struct Secret {
        SecretBytes key;
        qvSecureString text;
    };

    // What a key's own text says.
    void setComment(const XString& comment);
    void dropForeignComment();
    bool fromPuttyText(TextView text, LogBase& log);
    bool loadAnyText(TextView text, LogBase& log);
    bool fromOpenSshPrivateKey(const XString& text, LogBase& log);
    template <class Load>
    bool loadText(TextView method, const XString& text, Load load);
    template <class Write>
    bool writeText(TextView method, XString& out, Write write);
    bool getFilePassword(bool encrypt, XString& password, LogBase& log) const;

    _qvPublicKey m_key;
    Guarded<XString> m_comment;
    std::atomic<bool> m_isOwnComment{false};  // the program has set it
    mutable Guarded<Secret> m_password;
};

}  // namespace quarvel
