/*
 * Runs the client's side of one SSH key exchange as a state machine that sees messages but no
 * connection. begin builds our KEXINIT; after that, receive hands a server message to the step
 * that m_step names, and what is to be sent goes into answers. Both KEXINITs, the public values
 * and the shared secret are gathered in members on the way, since the exchange hash covers them.
 * takeReply does the decisive work in a fixed order: secret, hash, check of the host key, then the
 * keys of both directions. The server's NEWKEYS merely closes the exchange.
 */
#include "ssh/transport/SshKeyExchange.h"

#include <algorithm>

#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/Ed25519.h"
#include "crypto/pk/PrngEngine.h"
#include "crypto/pk/SshWire.h"
#include "crypto/random/Random.h"
#include "ssh/transport/SshHostKey.h"
#include "ssh/transport/SshMessages.h"
#include "ssh/transport/SshSessionLog.h"

namespace quarvel {

namespace {

// Limits in bits. requestGroup sends them, takeGroup holds the server's prime to them and
// computeExchangeHash hashes them, so all three must use the same numbers.
constexpr uint32_t smallestGroup = 1024, largestGroup = 8192;
constexpr uint8_t dhGexRequestOld = 30, dhGexRequest = 34, dhGexGroup = 31;

bool failSending(const char* name, LogBase& log) {
    log.LogData("Error_Sending", name);
    return false;
}

bool failUnexpected(const char* error, std::span<const uint8_t> message, LogBase& log) {
    StringBuffer type;
    sshMessageName(message.empty() ? noSshMessage : message[0], type);
    log.LogDataSb("msgType", type);
    return fail(log, error);
}

}  // namespace

// An empty sessionId marks the connection's first exchange: the offer is told so, and takeReply
// later makes this exchange's hash the session id.
SshKeyExchange::SshKeyExchange(const SshSettings& settings, TextView serverVersion, Bytes sessionId,
                               SshSessionLog& sessionLog, LogBase& log)
    : m_settings(settings),
      m_serverVersion(serverVersion),
      m_sessionLog(sessionLog),
      m_offer(settings, serverVersion, log, sessionId.empty()),
      m_sessionId(sessionId) {}

SshKeyExchange::~SshKeyExchange() = default;

// kexInit is a view of m_clientKexInit, not a copy, so it is valid no longer than this object. The
// bytes stay here because the exchange hash needs them exactly as sent.
bool SshKeyExchange::begin(Bytes& kexInit, LogBase& log) {
    if (!m_offer.build_kexInit(m_clientKexInit, log)) return false;
    kexInit = m_clientKexInit.bytes();
    return true;
}

bool SshKeyExchange::receive(Bytes message, std::vector<Message>& answers, LogBase& log) {
    const uint8_t type = message.empty() ? 0 : message[0];
    switch (m_step) {
        case Step::kexInit:
            return agree(message, answers, log);
        case Step::group:
            // The assignment yields true and its negation false, so a failed takeGroup still
            // returns false, but also leaves the hint that another connection should try the other
            // form of the request.
            return takeGroup(message, answers, log) || !(wantsOtherGexRequest = true);
        case Step::reply:
            return takeReply(message, answers, log);
        case Step::newKeys:
            if (type == SshMessage::newKeys) break;
            log.LogDataLong("received", type);
            return fail(log, "Expected newkeys message");
        default:
            return fail(log, "A message of a key exchange came out of its turn.");
    }
    m_step = Step::done;
    m_sessionLog.event("SSH Key Exchange Success.");
    log.LogInfo("SSH Key Exchange Success.");
    return true;
}

// Beginning

bool SshKeyExchange::agree(Bytes message, std::vector<Message>& answers, LogBase& log) {
    m_serverKexInit.append(message);
    if (!m_agreement.serverKex(m_offer, message, wantsCompression, m_sessionLog, log)) return false;
    const SshKexMethod& method = *m_agreement.kexMethod;
    log.updateLastJsonData("keyExchangeAlg", method.name);
    computeDhSizes(log);
    // Right for the methods that send their public value at once. requestGroup sets the step to
    // group instead, as there the server has to name the group first.
    m_step = Step::reply;
    if (method.kind == Kind::groupExchange) return requestGroup(answers, log);
    if (method.kind == Kind::curve25519) return sendCurve25519Init(answers, log);
    if (method.kind == Kind::ecdh) return sendEcDhInit(answers, log);
    if (log.isVerbose()) log.LogInfo(method.id == 14 ? "Using Oakley Group 14." : "Using Oakley Group 2.");
    return m_dh.useModpGroup(method.id, log) && sendDhInit(SshMessage::kexDhInit, "SSH_MSG_KEXDH_INIT", answers, log);
}

// As strong as the cipher, as far as the hash makes sense of it.
void SshKeyExchange::computeDhSizes(LogBase& log) {
    // The smaller strength counts: a cipher that asks for 256 bits, together with SHA-1 and its 20
    // bytes, gives min(256, 160) = 160.
    m_numBits = uint32_t(
        std::min<size_t>(size_t(m_agreement.outgoing.cipher->dhBits), 8 * hashLen(m_agreement.kexMethod->hashId)));
    // The size doubles with each further 64 bits begun: 128 bits give 512 << 1 = 1024, 160 give
    // 512 << 2 = 2048 and 256 give 512 << 3 = 4096.
    m_pbits = 512u << ((m_numBits - 1) / 64);
    if (!log.isVerbose()) return;
    log.LogDataUint32("numBits", m_numBits);
    log.LogDataUint32("pbits", m_pbits);
}

bool SshKeyExchange::requestGroup(std::vector<Message>& answers, LogBase& log) {
    // By the formula in computeDhSizes, strengths from 65 to 320 bits pass. 64 would give 512 and
    // 321 would give 16384, both outside the limits that the request names.
    if (m_pbits < smallestGroup || m_pbits > largestGroup) {
        log.LogDataUint32("pbits", m_pbits);
        return fail(log, "group bit size is out of range.");
    }
    if (log.isVerbose()) {
        log.LogInfo("Using GEX Group.");
        log.LogInfo("Sending KEX_DH_GEX_REQUEST...");
        log.LogDataUint32("pbits", m_pbits);
    }
    DataBuffer request;
    request.appendChar(m_settings.useOldGexRequest ? dhGexRequestOld : dhGexRequest);
    // computeExchangeHash repeats these conditions and this order. If only one of the two is
    // changed, the hashes of both sides differ and the server's signature fails.
    if (!m_settings.useOldGexRequest) packSshUint32(smallestGroup, request);
    packSshUint32(m_pbits, request);
    if (!m_settings.useOldGexRequest) packSshUint32(largestGroup, request);
    answers.push_back({"KEX_DH_GEX_REQUEST", std::move(request)});
    m_step = Step::group;
    return true;
}

// The server chooses the group, so whoever speaks for it could choose one that gives the secret away.
bool SshKeyExchange::takeGroup(Bytes message, std::vector<Message>& answers, LogBase& log) {
    ByteReader in(message);
    if (!in.expect({dhGexGroup}))
        return failUnexpected("Unexpected message received.  Expected KEX_DH_GEX_GROUP/KEXDH_REPLY.", message, log);
    QuarvelBignum p, g;
    if (!parseSshMpintBignum(in, p, log) || !parseSshMpintBignum(in, g, log))
        return fail(log, "Failed to parse KEX_DH_GEX_GROUP.");
    MpInt prime, generator;
    // mp_sub_d turns prime into p - 1, so the last two comparisons demand 1 < g < p - 1: with p =
    // 23, g may be 2 to 21. The powers of 1 and of p - 1 take only one or two values, which would
    // make the secret easy to guess. setPG still gets the whole p, since the subtraction works on
    // the converted number.
    if (p.bitLength() < smallestGroup || p.bitLength() > largestGroup || p.getByte(0) % 2 == 0 || !p.toMpInt(prime) ||
        !g.toMpInt(generator) || mp_sub_d(prime, 1, prime) != MP_OKAY || mp_cmp_d(generator, 1) != MP_GT ||
        mp_cmp(generator, prime) != MP_LT) {
        log.LogDataUint32("groupBits", p.bitLength());
        return fail(log, "The server's group is not safe.");
    }
    if (!m_dh.setPG(p, g)) return fail(log, "Failed to parse KEX_DH_GEX_GROUP.");
    log.LogInfo("Received GEX Group.");
    m_step = Step::reply;
    return sendDhInit(SshMessage::kexDhGexInit, "SSH2_MSG_KEX_DH_GEX_INIT", answers, log);
}

// Our part

bool SshKeyExchange::sendDhInit(uint8_t type, const char* name, std::vector<Message>& answers, LogBase& log) {
    LogContextExitor context(log, "sendDhInit");
    if (!m_dh.create_E(m_numBits * 8, log)) return failSending(name, log);
    DataBuffer init;
    init.appendChar(type);
    packSshMpint(m_dh.E, init);
    answers.push_back({name, std::move(init)});
    return true;
}

bool SshKeyExchange::sendCurve25519Init(std::vector<Message>& answers, LogBase& log) {
    LogContextExitor context(log, "sendCurve25519Init");
    if (log.isVerbose()) log.LogInfo("Using Curve25519.");
    uint8_t ours[32];
    if (!genRandomBytes(sizeof ours, m_curve25519Key, log)) return fail(log, "Failed to generate 32 random bytes.");
    if (!x25519PublicKey(m_curve25519Key.bytes(), ours)) return failSending("SSH2_MSG_KEX_ECDH_INIT", log);
    m_ourPublic.append(ours, sizeof ours);
    DataBuffer init;
    init.appendChar(SshMessage::kexDhInit);
    packSshString(m_ourPublic, init);
    answers.push_back({"SSH2_MSG_KEX_ECDH_INIT", std::move(init)});
    return true;
}

bool SshKeyExchange::sendEcDhInit(std::vector<Message>& answers, LogBase& log) {
    LogContextExitor context(log, "sendEcDhInit");
    if (log.isVerbose()) log.LogInfo("Using ECDH.");
    _qvPrngR250 random;
    if (!m_ecdhKey.generateNewKey_ecc(m_agreement.kexMethod->curve, random, log))
        return fail(log, "Failed to generate ECDH key.");
    if (!m_ecdhKey.exportPublicPoint(m_ourPublic, log)) return fail(log, "Failed to export ECDH public key.");
    DataBuffer init;
    init.appendChar(SshMessage::kexDhInit);
    packSshString(m_ourPublic, init);
    answers.push_back({"SSH2_MSG_KEX_ECDH_INIT", std::move(init)});
    return true;
}

// The server's part

bool SshKeyExchange::takeReply(Bytes message, std::vector<Message>& answers, LogBase& log) {
    const bool isGroupExchange = m_agreement.kexMethod->kind == Kind::groupExchange;
    const uint8_t expected = isGroupExchange ? SshMessage::kexDhGexReply : SshMessage::kexDhReply;
    ByteReader in(message), hostKey, signature;
    if (!in.expect({expected})) {
        StringBuffer name;
        sshMessageName(expected, name);
        log.LogDataSb("expected", name);
        return failUnexpected("Unexpected message received.", message, log);
    }
    // The reply holds the host key, the server's public value and the signature, in this order.
    // computeSecret reads the middle one from the same reader, so it must run between the other
    // two.
    if (!in.prefixed32(hostKey)) return fail(log, "Failed to parse server host key.");
    if (!computeSecret(in, log)) return false;
    if (!in.prefixed32(signature)) return fail(log, "Failed to parse server host key.");
    computeExchangeHash(hostKey.rest(), log);
    // Must come before calculateKeys, which mixes the session id into the keys. In a later
    // exchange the id is already set and stays that of the first.
    if (m_sessionId.isEmpty()) m_sessionId.appendDb(m_exchangeHash);
    if (!sshVerifyHostKey(*m_agreement.hostKeyType, hostKey.rest(), signature.rest(), m_exchangeHash.bytes(),
                          m_fingerprint, m_sessionLog, log)) {
        // The hash covers the numbers of the group request, so a server that understood them
        // differently shows up here as a bad signature. The flag is set for the other methods,
        // too.
        wantsOtherGexRequest = true;
        return false;
    }
    calculateKeys(log);
    log.LogInfo("Sending newkeys to server...");
    DataBuffer newKeys;
    newKeys.appendChar(SshMessage::newKeys);
    answers.push_back({"NEWKEYS", std::move(newKeys)});
    log.LogInfo("Expecting newkeys from server...");
    m_step = Step::newKeys;
    return true;
}

bool SshKeyExchange::computeSecret(ByteReader& in, LogBase& log) {
    const SshKexMethod& method = *m_agreement.kexMethod;
    ByteReader theirs;
    switch (method.kind) {
        case Kind::curve25519: {
            uint8_t secret[32];
            if (!in.prefixed32(theirs) || theirs.left() != sizeof secret)
                return fail(log, "Invalid server public key.");
            // The result is looked at only after the local array has been wiped, so the failing
            // way out leaves no secret on the stack either.
            const bool isSafe = x25519SharedSecret(m_curve25519Key.bytes(), theirs.rest(), secret);
            m_secret.append(secret, sizeof secret);
            wipeMemory(secret, sizeof secret);
            if (!isSafe) return fail(log, "Invalid shared secret.");
            break;
        }
        case Kind::ecdh: {
            _qvEccKey server;
            if (!in.prefixed32(theirs)) return fail(log, "Invalid server public key.");
            if (!server.loadSshPubKey(method.curve, theirs.rest(), log))
                return fail(log, "Failed to load SSH server's ECDH KEX public key.");
            if (!m_ecdhKey.sharedSecret(server, m_secret, log))
                return fail(log, "Failed to generate the ECDH shared secret.");
            break;
        }
        default:
            // Without a curve the server's value is a plain number. It goes to m_dhF, and this
            // case returns by itself, so m_serverPublic stays empty.
            if (!parseSshMpintBignum(in, m_dhF, log)) return fail(log, "Failed to parse F.");
            return (m_dh.find_K(m_dhF) && m_dh.K.appendBigEndian(m_secret)) || fail(log, "Failed to find K.");
    }
    m_serverPublic.append(theirs.rest());
    return true;
}

// Both sides must hash the same bytes, so the order and the encoding of the fields are fixed. The
// text is held in SecretBytes because the shared secret is part of it.
void SshKeyExchange::computeExchangeHash(Bytes hostKey, LogBase& log) {
    const SshKexMethod& method = *m_agreement.kexMethod;
    SecretBytes text;
    packSshStringSb(m_settings.clientIdentifier, text);
    packSshStringSb(m_serverVersion, text);
    packSshString(m_clientKexInit, text);
    packSshString(m_serverKexInit, text);
    packSshStringBytes(hostKey, text);
    if (method.kind == Kind::groupExchange) {
        if (!m_settings.useOldGexRequest) packSshUint32(smallestGroup, text);
        packSshUint32(m_pbits, text);
        if (!m_settings.useOldGexRequest) packSshUint32(largestGroup, text);
        packSshMpint(m_dh.p, text);
        packSshMpint(m_dh.g, text);
    }
    if (method.kind == Kind::curve25519 || method.kind == Kind::ecdh) {
        packSshString(m_ourPublic, text);
        packSshString(m_serverPublic, text);
    } else {
        packSshMpint(m_dh.E, text);
        packSshMpint(m_dhF, text);
    }
    // Written as a number even where a curve gave plain bytes: leading zero bytes are dropped, and
    // one is put in front if the top bit is set. calculateKey has to encode it in the same way.
    packSshMpintBytes(m_secret.bytes(), text);
    m_exchangeHash.clear();
    doHashToDb(text.getData(), text.getSize(), m_exchangeHash, method.hashId);
    if (log.isVerbose()) logHashAlg(method.hashId, log);
}

// Keys

void SshKeyExchange::calculateKey(char letter, size_t size, DataBuffer& out) const {
    // The first round hashes the secret, the exchange hash, the letter and the session id; a
    // further round replaces the last two by all the output so far. With SHA-256 a 64-byte key
    // takes two rounds, and a 16-byte key takes one, of which 16 bytes are cut off. Size 0 runs no
    // round and leaves out empty.
    SecretBytes start, text;
    packSshMpintBytes(m_secret.bytes(), start);
    start.appendDb(m_exchangeHash);
    out.setSecure(true);
    out.clear();
    while (out.getSize() < size) {
        text.clear();
        text.appendDb(start);
        if (out.isEmpty()) {
            text.appendChar(uint8_t(letter));
            text.appendDb(m_sessionId);
        } else {
            text.appendDb(out);
        }
        doHashToDb(text.getData(), text.getSize(), out, m_agreement.kexMethod->hashId);
    }
    out.shorten(out.getSize() - size);
}

void SshKeyExchange::calculateKeys(LogBase& log) {
    // These servers take no more of the key than MD5 had.
    const StringBuffer& server = m_serverVersion;
    // The blank in "2.1 " lets it match version 2.1 itself but not 2.1.1, while "2.0." matches any
    // 2.0.x.
    const bool hasHmacBug =
        server.contains("F-SECURE") && (server.contains("2.1.0") || server.contains("2.2.0") ||
                                        server.contains("2.3.0") || server.contains("2.0.") || server.contains("2.1 "));
    constexpr size_t buggyKeySize = 16;
    // The three letters stand for IV, cipher key and MAC key, in this order. The server uses the
    // same letters for the same direction, so swapping two of them leaves the sides with different
    // keys.
    const auto calculate = [&](const SshAgreement::Direction& agreed, const char* letters, SshProtection& out) {
        out.cipher = agreed.cipher;
        out.mac = agreed.mac;
        out.compression = agreed.compression;
        calculateKey(letters[0], agreed.cipher->ivSize, out.iv);
        calculateKey(letters[1], agreed.cipher->keySize, out.key);
        // The key of hmac-sha1 has 20 bytes, and 20 - 16 makes the 4 of the message. Other MACs
        // keep their full key size with these servers, too.
        const bool isShort = hasHmacBug && std::string_view(agreed.mac->name) == "hmac-sha1";
        if (isShort) log.LogInfo("Shortened HMAC key by 4 bytes for buggy server.");
        calculateKey(letters[2], isShort ? buggyKeySize : agreed.mac->keySize, out.macKey);
    };
    calculate(m_agreement.outgoing, "ACE", outgoing);
    calculate(m_agreement.incoming, "BDF", incoming);
}

}  // namespace quarvel
