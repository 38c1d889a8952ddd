// Logins by a key, and by a password after it.

#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/DsaEngine.h"
#include "crypto/pk/Ed25519.h"
#include "crypto/pk/KeyHolder.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/RsaEngine.h"
#include "crypto/pk/SshBlobs.h"
#include "crypto/pk/SshWire.h"
#include "ssh/transport/SshLogin.h"
#include "ssh/transport/SshMessages.h"
#include "ssh/transport/SshTransport.h"

namespace quarvel {

// How a key is offered, and signs.
struct SshLogin::KeyUse {
    // Null until chooseKeyUse finds a name that fits the key; if it is still null then, the key
    // cannot be used to log in.
    const char* algorithm = nullptr;
    // SHA-1 is what ssh-dss and ssh-rsa sign with. For an Ed25519 key sign does not read this
    // value.
    int hashId = HashId::sha1;
    DataBuffer blob;
};

static DataBuffer digestOf(const DataBuffer& data, int hashId) {
    DataBuffer digest;
    doHashToDb(data.getData(), data.getSize(), digest, hashId);
    return digest;
}

// Sorts the key by its kind, and an ECDSA key also by its size, into an algorithm name and the
// hash that belongs to it: 384 bits give ecdsa-sha2-nistp384 with SHA-384. An RSA key starts with
// SHA-256, which offerKey may still lower. The Ed25519 case passes over X25519 keys, as these
// agree on secrets and do not sign.
bool SshLogin::chooseKeyUse(const _qvPublicKey& key, KeyUse& use) {
    const int bits = key.isEcc() ? key.getBitLength() : 0;
    if (key.isDsa())
        use.algorithm = "ssh-dss";
    else if (key.isRsa())
        use.algorithm = "rsa-sha2-256", use.hashId = HashId::sha256;
    else if (key.isEd25519() && !key.ed25519Key()->isX25519)
        use.algorithm = "ssh-ed25519";
    else if (key.isEcc() && bits <= 256)
        use.algorithm = "ecdsa-sha2-nistp256", use.hashId = HashId::sha256;
    else if (key.isEcc() && bits <= 384)
        use.algorithm = "ecdsa-sha2-nistp384", use.hashId = HashId::sha384;
    else if (key.isEcc())
        use.algorithm = "ecdsa-sha2-nistp521", use.hashId = HashId::sha512;
    // Set ahead of the checks, so that both failures below leave it as the reason; success takes
    // it back at the end.
    failReason = unusableKey;
    if (!use.algorithm) return fail(m_log, "Must be a DSA or RSA key.");
    m_log.LogInfo(key.isDsa()       ? "Using a DSA key."
                  : key.isRsa()     ? "Using an RSA key."
                  : key.isEd25519() ? "Using an Ed25519 key."
                                    : "Using an " + std::string(use.algorithm) + " key.");
    m_log.updateLastJsonData("public_key_type", key.isDsa()       ? "dsa"
                                                : key.isRsa()     ? "rsa"
                                                : key.isEd25519() ? "ed25519"
                                                                  : use.algorithm);
    if (!keyToPublicKeyBlob(key, use.blob, m_log)) return fail(m_log, "Failed to get public key blob.");
    failReason = noFailure;
    return true;
}

// Asks whether the server would take the key. Some refuse the question and take the signature, so a refusal counts only
// where it leaves out keys.
bool SshLogin::offerKey(const XString& user, KeyUse& use) {
    constexpr const char* unsupported = "Publickey authentication not supported by the server";
    // Goes round twice at most, since ssh-rsa no longer meets the condition for another try. An
    // RSA key refused under both names still gets its signature, then with SHA-1, because use
    // keeps the name offered last.
    for (;;) {
        DataBuffer request = beginRequest(user, "publickey");
        // False makes this a mere question without a signature. sign sends the same fields with
        // true.
        packSshBool(false, request);
        packSshCString(use.algorithm, request);
        packSshString(use.blob, request);
        if (!send("USERAUTH_REQUEST (publickey)", request)) return brokeOff("Error sending public-key check");
        m_log.LogInfo("Sent public-key request.");
        const uint8_t type = receive("userAuthResponse");
        if (type == 0) return brokeOff("Error reading public key auth response.");
        if (type == SshMessage::userauthPkOk) {
            m_log.LogInfo("OK to proceed with publickey authentication.");
            return true;
        }
        if (type != SshMessage::userauthFailure)
            return refuse(protocolError, "Unable to proceed with publickey authentication.", unsupported);
        if (!parseUserAuthFailure())
            return refuse(methodNotAccepted, "Failed to parse user auth failure message.", unsupported);
        m_log.LogData("AuthList", m_refusal.list());
        // A refusal that still lists publickey is no final word on the key, so the login goes on;
        // one that leaves it out ends the attempt here.
        if (!m_refusal.allows("publickey", true)) {
            m_log.LogDataBool("PartialSuccess3", m_refusal.partialSuccess);
            return refuse(methodNotAccepted, "Authentication failed or partial success. (3)", unsupported);
        }
        // Old servers know the same key by this name alone.
        if (use.hashId == HashId::sha256 && std::string_view(use.algorithm) == "rsa-sha2-256") {
            // Name and hash must change together: use belongs to the caller, and sign takes both
            // from it. The blob can stay, as it is the same under either name.
            use.algorithm = "ssh-rsa";
            use.hashId = HashId::sha1;
            m_log.LogInfo("Offering the RSA key with SHA-1...");
            continue;
        }
        m_log.LogInfo("Proceeding with publickey authentication...");
        return true;
    }
}

// Builds the final request in two stages. The part up to the key blob is signed together with the
// session id in front of it, and then the signature is added to that same part. The server checks
// the signature against the fields it receives, so they must not change once they are copied into
// data. The session id ties the signature to this connection, so that it is worth nothing in
// another.
bool SshLogin::sign(const XString& user, const _qvPublicKey& key, const KeyUse& use, DataBuffer& request) {
    request = beginRequest(user, "publickey");
    packSshBool(true, request);
    packSshCString(use.algorithm, request);
    packSshString(use.blob, request);
    DataBuffer data, signature;
    if (const SshTransport* transport = m_connection.transport())
        packSshString(transport->sessionId(), data);
    else
        packSshCString("", data);
    data.appendDb(request);

    failReason = unusableKey;
    // DSA, RSA and ECDSA sign a digest made with use.hashId. Ed25519 gets the whole data instead,
    // because its signature scheme does the hashing itself.
    if (const dsa_key* dsa = key.dsaKey()) {
        if (!dsaSignHashSsh(digestOf(data, use.hashId).bytes(), *dsa, signature, m_log))
            return fail(m_log, "Failed to create DSA signature.");
        m_log.LogDataLong("dssSigLen", int64_t(signature.getSize()));
    } else if (const rsa_key* rsa = key.rsaKey()) {
        if (!Rsa2::padAndSignHash(digestOf(data, use.hashId).bytes(), *rsa, RsaHalf::privateKey, signature,
                                  {.hashId = use.hashId}, m_log))
            return fail(m_log, "Failed to create RSA signature.");
        m_log.LogDataLong("rsaSigLen", int64_t(signature.getSize()));
    } else if (const _qvEccKey* ecc = key.eccKey()) {
        _qvPrngR250 random;
        if (!ecc->eccSignHash_forSsh(digestOf(data, use.hashId).bytes(), random, signature, m_log))
            return fail(m_log, "Failed to create ECDSA signature.");
    } else if (const _qvEd25519* ed25519 = key.ed25519Key()) {
        uint8_t bytes[64];
        if (!ed25519Sign(data.bytes(), ed25519->privateKey.bytes(), ed25519->publicKey.bytes(), bytes))
            return fail(m_log, "Failed to create Ed25519 signature.");
        signature.append(bytes);
    }
    // Name and signature are strings of their own, and both together are again one string of the
    // request. For Ed25519 the name takes 4 + 11 bytes and the signature 4 + 64, so proof has 83
    // bytes.
    DataBuffer proof;
    packSshCString(use.algorithm, proof);
    packSshString(signature, proof);
    packSshString(proof, request);
    failReason = noFailure;
    return true;
}

bool SshLogin::sshAuthenticatePk(const XString& user, const _qvPublicKey& key, const XBurnAfterUsing* password) {
    LogContextExitor context(m_log, "sshAuthenticatePk");
    StringBuffer fingerprint;
    if (key.getSshFingerprint(fingerprint, m_log)) m_log.LogDataSb("keyFingerprint", fingerprint);
    KeyUse use;
    DataBuffer request;
    // The order matters: offerKey needs the name and the blob that chooseKeyUse fills in, and sign
    // needs the name that offerKey settled on. The first step that fails ends the login before a
    // signature is sent.
    if (!start() || !chooseKeyUse(key, use) || !offerKey(user, use) || !sign(user, key, use, request)) return false;
    if (!send("USERAUTH_REQUEST (publickey)", request)) return brokeOff("Error sending public-key with signature");
    m_log.LogInfo("Sent public-key request with signature.");
    uint8_t type;
    // A SERVICE_ACCEPT says nothing about the key, so it is passed over however often it comes. A
    // failed read gives 0 and ends the loop as well.
    while ((type = receive("userAuthResponse")) == SshMessage::serviceAccept)
        m_log.LogInfo("Received unexpected SERVICE_ACCEPT.");
    if (type == 0) return brokeOff("Error reading final public key auth response.");
    if (type == SshMessage::userauthSuccess) return succeed("Public-key authentication succeeded.", "Key is correct");
    if (type != SshMessage::userauthFailure) {
        m_log.LogDataLong("msgType", type);
        return refuse(protocolError, "Publickey authentication failed.", "Protocol error");
    }
    if (!parseUserAuthFailure())
        return refuse(protocolError, "Failed to parse user auth failure message.", "Protocol error");

    m_log.LogInfo("Authentication failed or partial success. (4)");
    m_log.LogDataBool("PartialSuccess4", m_refusal.partialSuccess);
    if (!m_refusal.partialSuccess)
        m_log.LogInfo(
            "When partial success is 0, it means you are NOT using the correct private key that corresponds to the "
            "public key installed in the SSH user account.");
    m_log.LogData("AuthList", m_refusal.list());
    // Two ways lead on to the password: partial success, where the key was accepted and the server
    // wants more, or a plain refusal with the option PubkeyOrPassword set. Both need a password
    // from the caller and a server that names this method; otherwise the login ends as refused.
    if (password && m_refusal.allows("password", true)) {
        if (m_refusal.partialSuccess) return passwordAfterKey(user, *password);
        if (m_log.hasOption("PubkeyOrPassword")) {
            m_log.LogInfo("publickey not accepted, but continuing to authenticate the password...");
            return passwordAfterKey(user, *password);
        }
    }
    return refuse(refused, "Publickey authentication failed..", "Key or username is incorrect");
}

bool SshLogin::passwordAfterKey(const XString& user, const XBurnAfterUsing& password) {
    // m_refusal is still the server's answer to the key here, so this has to be recorded before
    // the password gets an answer of its own.
    m_log.updateLastJsonData("partialAuthResult", m_refusal.partialSuccess
                                                      ? "publickey success. continue to authenticate with password..."
                                                      : "publickey failed. continue to authenticate with password...");
    m_log.LogInfo("Continuing to authenticate with the password...");
    DataBuffer request = beginRequest(user, "password");
    // False says that the password is to be checked, not changed; after true the server would
    // expect a new password as well.
    packSshBool(false, request);
    packSshStringSb(password.getUtf8Sb(), request);
    if (!send("USERAUTH_REQUEST (password)", request)) return brokeOff("Error sending login/password");
    m_log.LogInfo("Sent login/password");
    const uint8_t type = receive("userAuthResponse");
    if (type == 0) return brokeOff("Error reading PWPK user auth response.");
    constexpr const char* bothCorrect = "Key and password are both correct";
    if (type == SshMessage::userauthSuccess) return succeed("Password authentication successful..", bothCorrect);
    if (type != SshMessage::userauthFailure)
        return refuse(protocolError, "Password authentication failed.", "Protocol error");
    m_log.LogInfo("Received SSH2_MSG_USERAUTH_FAILURE response.");
    userAuthNonSuccess();
    // Where further methods are named, the server wants one of them, too.
    if (m_refusal.partialSuccess && m_refusal.methods.empty())
        return succeed(
            "Strange... SSH2_MSG_USERAUTH_FAILURE was received but the flag in the message indicates success.",
            bothCorrect);
    return refuse(refused, "Password authentication failed.", "Password is incorrect");
}

}  // namespace quarvel
