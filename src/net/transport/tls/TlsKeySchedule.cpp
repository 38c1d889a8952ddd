#include "net/transport/tls/TlsKeySchedule.h"

#include <cstring>

#include "core/DataBufferView.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Md5.h"
#include "crypto/hash/Sha1.h"

namespace quarvel {

namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t masterSecretSize = 48, finishedSize = 12;

Bytes bytesOf(TextView text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }

void hmac(int hashId, Bytes key, std::initializer_list<Bytes> message, uint8_t* out) {
    _qvBufferSet set;
    for (const Bytes part : message) set.add(part);
    Hmac::doHmacBufferSet(set, key.data(), key.size(), hashId, out);
}

// Both randoms, in the order that is asked for.
SecretBytes join(Bytes first, Bytes second) {
    SecretBytes out;
    out.append(first);
    out.append(second);
    return out;
}

// SSL 3.0 has its own expansion (RFC 6101, 6.1): "A", "BB", "CCC" … make the blocks different.
void ssl3Expand(Bytes secret, Bytes firstRandom, Bytes secondRandom, std::span<uint8_t> out) {
    uint8_t inner[20], block[16];
    for (size_t round = 0, at = 0; at < out.size(); ++round, at += sizeof block) {
        const std::string letters(round + 1, char('A' + round));
        _qvSha1 sha1;
        sha1.update(letters.data(), letters.size());
        sha1.update(secret);
        sha1.update(firstRandom);
        sha1.update(secondRandom);
        sha1.final(inner);
        _qvMd5 md5;
        md5.update(secret);
        md5.update(inner, sizeof inner);
        md5.final(block);
        std::memcpy(&out[at], block, std::min(sizeof block, out.size() - at));
    }
    wipeMemory(inner, sizeof inner);
    wipeMemory(block, sizeof block);
}

void ssl3TranscriptHash(int hashId, size_t padLength, TextView sender, Bytes masterSecret, const DataBuffer& transcript,
                        DataBuffer& out) {
    uint8_t pad[48], inner[20];
    const auto digest = createDigest(hashId);
    digest->update(transcript.bytes());
    digest->update(bytesOf(sender));
    digest->update(masterSecret);
    digest->update(std::memset(pad, 0x36, padLength), padLength);
    digest->final(inner);
    digest->initialize();
    digest->update(masterSecret);
    digest->update(std::memset(pad, 0x5C, padLength), padLength);
    digest->update(inner, digest->digestSize());
    digest->final(inner);
    out.append(inner, digest->digestSize());
}

}  // namespace

void prfPHash(int hashId, Bytes secret, TextView label, Bytes seed, std::span<uint8_t> out) {
    const size_t size = hashLen(hashId);
    uint8_t a[Digest::maxDigestSize], block[Digest::maxDigestSize];
    hmac(hashId, secret, {bytesOf(label), seed}, a);
    for (size_t at = 0; at < out.size(); at += size) {
        hmac(hashId, secret, {{a, size}, bytesOf(label), seed}, block);
        std::memcpy(&out[at], block, std::min(size, out.size() - at));
        hmac(hashId, secret, {{a, size}}, a);
    }
    wipeMemory(block, sizeof block);
}

void tlsPrf(TlsVersion version, int prfHash, Bytes secret, TextView label, Bytes seed, std::span<uint8_t> out) {
    if (version >= TlsVersion::tls12) return prfPHash(prfHash, secret, label, seed, out);
    // Both halves of the secret have the byte in the middle.
    const size_t half = (secret.size() + 1) / 2;
    SecretBytes other;
    other.appendCharN(0, out.size());
    prfPHash(HashId::md5, secret.first(half), label, seed, out);
    prfPHash(HashId::sha1, secret.last(half), label, seed, {other.getData(), out.size()});
    for (size_t i = 0; i < out.size(); ++i) out[i] ^= other.getData()[i];
}

void computeMasterSecret(TlsVersion version, int prfHash, Bytes premaster, const TlsRandoms& randoms,
                         const DataBuffer* transcript, SecretBytes& out) {
    out.clear();
    out.appendCharN(0, masterSecretSize);
    const std::span<uint8_t> master(out.getData(), masterSecretSize);
    if (version == TlsVersion::ssl30) return ssl3Expand(premaster, randoms.client, randoms.server, master);
    if (!transcript)
        return tlsPrf(version, prfHash, premaster, "master secret", join(randoms.client, randoms.server).bytes(),
                      master);
    DataBuffer hash;
    if (version == TlsVersion::tls12)
        doHashToDb(transcript->getData(), transcript->getSize(), hash, prfHash);
    else
        hashTranscriptOld(version, "", out, *transcript, hash);
    tlsPrf(version, prfHash, premaster, "extended master secret", hash.bytes(), master);
}

void derive_keys(TlsVersion version, const TlsCipherSuite& suite, const SecretBytes& masterSecret,
                 const TlsRandoms& randoms, TlsKeys& client, TlsKeys& server) {
    const size_t macLength = suite.macLength(), keyLength = suite.cipher.keyLength,
                 ivLength = suite.cipher.fixedIvLength;
    SecretBytes block;
    block.appendCharN(0, 2 * (macLength + keyLength + ivLength));
    const std::span<uint8_t> keys(block.getData(), block.getSize());
    if (version == TlsVersion::ssl30)
        ssl3Expand(masterSecret.bytes(), randoms.server, randoms.client, keys);
    else
        tlsPrf(version, suite.prfHash, masterSecret.bytes(), "key expansion",
               join(randoms.server, randoms.client).bytes(), keys);
    size_t at = 0;
    auto cut = [&](size_t size, SecretBytes& first, SecretBytes& second) {
        for (SecretBytes* out : {&first, &second}) {
            out->clear();
            out->append(keys.subspan(at, size));
            at += size;
        }
    };
    cut(macLength, client.mac, server.mac);
    cut(keyLength, client.cipher, server.cipher);
    cut(ivLength, client.iv, server.iv);
}

void hashTranscriptOld(TlsVersion version, const char* ssl3Sender, const SecretBytes& masterSecret,
                       const DataBuffer& transcript, DataBuffer& out) {
    if (version == TlsVersion::ssl30) {
        ssl3TranscriptHash(HashId::md5, 48, ssl3Sender, masterSecret.bytes(), transcript, out);
        ssl3TranscriptHash(HashId::sha1, 40, ssl3Sender, masterSecret.bytes(), transcript, out);
    } else {
        doHashToDb(transcript.getData(), transcript.getSize(), out, HashId::md5);
        doHashToDb(transcript.getData(), transcript.getSize(), out, HashId::sha1);
    }
}

void calc_finished(TlsVersion version, int prfHash, TlsSide sender, const SecretBytes& masterSecret,
                   const DataBuffer& transcript, DataBuffer& out) {
    const bool client = sender == TlsSide::client;
    out.clear();
    if (version == TlsVersion::ssl30)
        return hashTranscriptOld(version, client ? "CLNT" : "SRVR", masterSecret, transcript, out);
    DataBuffer hash;
    if (version == TlsVersion::tls12)
        doHashToDb(transcript.getData(), transcript.getSize(), hash, prfHash);
    else
        hashTranscriptOld(version, "", masterSecret, transcript, hash);
    out.appendCharN(0, finishedSize);
    tlsPrf(version, prfHash, masterSecret.bytes(), client ? "client finished" : "server finished", hash.bytes(),
           {out.getData(), finishedSize});
}

// TLS 1.3

void Tls13HkdfExtract(int hashId, Bytes salt, Bytes keyMaterial, SecretBytes& out) {
    // Nothing stands for as many zeros as the digest has bytes; for a key HMAC sees no difference.
    static constexpr uint8_t zeros[Digest::maxDigestSize] = {};
    const size_t size = hashLen(hashId);
    if (keyMaterial.empty()) keyMaterial = {zeros, size};
    uint8_t key[Digest::maxDigestSize];
    hmac(hashId, salt, {keyMaterial}, key);
    out.clear();
    out.append(key, size);
    wipeMemory(key, sizeof key);
}

void hkdfExpand(int hashId, Bytes key, Bytes info, std::span<uint8_t> out) {
    const size_t size = hashLen(hashId);
    uint8_t block[Digest::maxDigestSize], count = 1;
    for (size_t at = 0; at < out.size(); at += size, ++count) {
        hmac(hashId, key, {{block, at ? size : 0}, info, {&count, 1}}, block);
        std::memcpy(&out[at], block, std::min(size, out.size() - at));
    }
    wipeMemory(block, sizeof block);
}

void hkdfExpandLabel(int hashId, Bytes secret, TextView label, Bytes context, std::span<uint8_t> out) {
    DataBuffer info;
    ByteWriter writer(info);
    writer.u16(uint16_t(out.size()));
    writer.prefixed8([&] {
        writer.text("tls13 ");
        writer.text(label);
    });
    writer.prefixed8([&] { writer.bytes(context); });
    hkdfExpand(hashId, secret, info.bytes(), out);
}

namespace {

SecretBytes expand(int hashId, const SecretBytes& secret, TextView label, Bytes context, size_t size) {
    SecretBytes out;
    out.appendCharN(0, size);
    hkdfExpandLabel(hashId, secret.bytes(), label, context, {out.getData(), size});
    return out;
}

DataBuffer hashOf(int hashId, Bytes bytes) {
    DataBuffer out;
    doHashToDb(bytes.data(), bytes.size(), out, hashId);
    return out;
}

}  // namespace

Tls13Secrets::Tls13Secrets(const Tls13Secrets& other) : m_hashId(other.m_hashId) {
    m_secret.appendDb(other.m_secret);
    m_client.appendDb(other.m_client);
    m_server.appendDb(other.m_server);
}

// Each secret grows out of the one before.
void Tls13Secrets::deriveNext(Bytes keyMaterial) {
    const SecretBytes salt = expand(m_hashId, m_secret, "derived", hashOf(m_hashId, {}).bytes(), hashLen(m_hashId));
    Tls13HkdfExtract(m_hashId, salt.bytes(), keyMaterial, m_secret);
}

void Tls13Secrets::deriveTrafficSecrets(TextView clientLabel, TextView serverLabel, const DataBuffer& transcript) {
    const DataBuffer hash = hashOf(m_hashId, transcript.bytes());
    m_client = expand(m_hashId, m_secret, clientLabel, hash.bytes(), hashLen(m_hashId));
    m_server = expand(m_hashId, m_secret, serverLabel, hash.bytes(), hashLen(m_hashId));
}

void Tls13Secrets::deriveHandshakeSecret(Bytes sharedSecret, const DataBuffer& transcript) {
    Tls13HkdfExtract(m_hashId, {}, {}, m_secret);
    deriveNext(sharedSecret);
    deriveTrafficSecrets("c hs traffic", "s hs traffic", transcript);
}

void Tls13Secrets::deriveMasterSecret(const DataBuffer& transcript) {
    deriveNext({});
    deriveTrafficSecrets("c ap traffic", "s ap traffic", transcript);
}

TlsKeys Tls13Secrets::keys(TlsSide sender, const TlsCipherSuite& suite) const {
    const SecretBytes& secret = trafficSecret(sender);
    return {{}, expand(m_hashId, secret, "key", {}, suite.cipher.keyLength), expand(m_hashId, secret, "iv", {}, 12)};
}

void Tls13Secrets::calcFinished(TlsSide sender, const DataBuffer& transcript, DataBuffer& out) const {
    const size_t size = hashLen(m_hashId);
    const SecretBytes key = expand(m_hashId, trafficSecret(sender), "finished", {}, size);
    out.clear();
    Hmac::doHmacToDb(hashOf(m_hashId, transcript.bytes()).getData(), size, key.getData(), size, m_hashId, out);
}

}  // namespace quarvel
