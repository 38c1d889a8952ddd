// Digests and MACs.

#include "api/BinData.h"
#include "core/MethodFrame.h"
#include "crypto/cipher/api/Vedor2.h"
#include "crypto/hash/Blake2b.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/hash/Haval.h"
#include "crypto/hash/Hmac.h"
#include "crypto/hash/Poly1305.h"
#include "io/FileDataSource.h"

namespace quarvel {

// HAVAL takes its length from KeyLength, BLAKE2b its key from SecretKey.
std::unique_ptr<Digest> ClsVedor2::newDigest(LogBase& log) const {
    int id;
    if (!chosenHash(id, log)) return nullptr;
    switch (id) {
        case HashId::gost:
            log.LogError("There is no GOST digest here.");
            return nullptr;
        case HashId::haval: {
            const int bits = get_KeyLength();
            for (int length : {256, 224, 192, 160})
                if (bits >= length) return std::make_unique<Haval2>(length, get_HavalRounds());
            return std::make_unique<Haval2>(128, get_HavalRounds());
        }
        case HashId::blake2b128:
        case HashId::blake2b224:
        case HashId::blake2b256:
        case HashId::blake2b384:
        case HashId::blake2b512: {
            auto digest = std::make_unique<_qvBlake2b>();
            SecretBytes key;
            get_SecretKey(key);
            if (digest->initialize(hashLen(id), key.getData(), key.getSize())) return digest;
            log.LogError("The SecretKey is too long for BLAKE2b, which takes up to 64 bytes.");
            return nullptr;
        }
    }
    return createDigest(id);
}

static void appendDigest(Digest& digest, DataBuffer& out) {
    uint8_t bytes[Digest::maxDigestSize];
    digest.final(bytes);
    out.append(bytes, digest.digestSize());
}

bool ClsVedor2::hash(const DataBuffer& data, DataBuffer& out, LogBase& log) const {
    auto digest = newDigest(log);
    if (!digest) return false;
    digest->update(data.bytes());
    appendDigest(*digest, out);
    return true;
}

bool ClsVedor2::hashFile(const XString& path, DataBuffer& out, ProgressEvent* progress, LogBase& log) const {
    log.LogDataX("filePath", path);
    _qvFileDataSource source;
    if (!source.openDataSourceFile(path, log)) return false;
    ProgressMonitor monitor(*this, progress, source.getFileSize64(&log));
    int id;
    if (!chosenHash(id, log)) return false;
    logHashAlg(id, log);
    if (id != HashId::haval) return hashDataSource(source, out, nullptr, id, &monitor, log);
    auto digest = newDigest(log);
    uint8_t bytes[Digest::maxDigestSize];
    return digest->digestSource(source, bytes, nullptr, &monitor, log) && out.append(bytes, digest->digestSize());
}

bool ClsVedor2::HashBytes(const DataBuffer& data, DataBuffer& out) {
    MethodFrame frame(*this, "HashBytes");
    return frame.finish(hash(data, out, frame.log()));
}

bool ClsVedor2::HashBytesENC(const DataBuffer& data, XString& out) {
    MethodFrame frame(*this, "HashBytesENC");
    DataBuffer digest;
    return frame.finish(hash(data, digest, frame.log()) && encode(digest, out, frame.log()));
}

bool ClsVedor2::HashString(const XString& text, DataBuffer& out) {
    MethodFrame frame(*this, "HashString");
    DataBuffer bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) && hash(bytes, out, frame.log()));
}

bool ClsVedor2::HashStringENC(const XString& text, XString& out) {
    MethodFrame frame(*this, "HashStringENC");
    DataBuffer bytes, digest;
    return frame.finish(toBytes(text, bytes, frame.log()) && hash(bytes, digest, frame.log()) &&
                        encode(digest, out, frame.log()));
}

bool ClsVedor2::HashBdENC(ClsBinData& data, XString& out) {
    MethodFrame frame(*this, "HashBdENC");
    DataBuffer digest;
    return frame.finish(data.read([&](const DataBuffer& bytes) { return hash(bytes, digest, frame.log()); }) &&
                        encode(digest, out, frame.log()));
}

bool ClsVedor2::HashFile(const XString& path, DataBuffer& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "HashFile");
    return frame.finish(hashFile(path, out, progress, frame.log()));
}

bool ClsVedor2::HashFileENC(const XString& path, XString& out, ProgressEvent* progress) {
    MethodFrame frame(*this, "HashFileENC");
    DataBuffer digest;
    return frame.finish(hashFile(path, digest, progress, frame.log()) && encode(digest, out, frame.log()));
}

// In pieces. Each algorithm has a digest under way of its own; the three of SHA-2 share one.

std::unique_ptr<Digest>& ClsVedor2::digestUnderWay(int id) {
    return m_digests[id == HashId::sha384 || id == HashId::sha512 ? int(HashId::sha256) : id];
}

bool ClsVedor2::hashMore(bool anew, const DataBuffer& data, LogBase& log) {
    int id;
    if (!chosenHash(id, log)) return false;
    std::unique_ptr<Digest>& digest = digestUnderWay(id);
    if (anew || !digest) digest = newDigest(log);
    if (digest) digest->update(data.bytes());
    return bool(digest);
}

bool ClsVedor2::hashFinal(DataBuffer& out, LogBase& log) {
    int id;
    if (!chosenHash(id, log)) return false;
    std::unique_ptr<Digest>& digest = digestUnderWay(id);
    if (digest) appendDigest(*digest, out);
    digest.reset();
    return true;
}

bool ClsVedor2::HashBeginBytes(const DataBuffer& data) {
    MethodFrame frame(*this, "HashBeginBytes");
    return frame.finish(hashMore(true, data, frame.log()));
}

bool ClsVedor2::HashBeginString(const XString& text) {
    MethodFrame frame(*this, "HashBeginString");
    DataBuffer bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) && hashMore(true, bytes, frame.log()));
}

bool ClsVedor2::HashMoreBytes(const DataBuffer& data) {
    MethodFrame frame(*this, "HashMoreBytes");
    return frame.finish(hashMore(false, data, frame.log()));
}

bool ClsVedor2::HashMoreString(const XString& text) {
    MethodFrame frame(*this, "HashMoreString");
    DataBuffer bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) && hashMore(false, bytes, frame.log()));
}

bool ClsVedor2::HashFinal(DataBuffer& out) {
    MethodFrame frame(*this, "HashFinal");
    return frame.finish(hashFinal(out, frame.log()));
}

bool ClsVedor2::HashFinalENC(XString& out) {
    MethodFrame frame(*this, "HashFinalENC");
    DataBuffer digest;
    return frame.finish(hashFinal(digest, frame.log()) && encode(digest, out, frame.log()));
}

// MACs

bool ClsVedor2::mac(const DataBuffer& data, DataBuffer& out, LogBase& log) const {
    if (m_hasUnreadMacKey) return fail(log, "The key for MACs could not be read.");
    switch (setting(&Settings::macId)) {
        case MacId::poly1305: {
            if (m_macKey.getSize() != 32) return fail(log, "Poly1305 mac key must be 32 bytes (256 bits)");
            uint8_t tag[16];
            return _qvPoly1305::poly1305(m_macKey.getData(), data.getData(), data.getSize(), tag) &&
                   out.append(tag, sizeof tag);
        }
        case MacId::umac:
            return fail(log, "There is no UMAC here.");
    }
    int id;
    if (!chosenHash(id, log)) return false;
    if (id == HashId::haval || id == HashId::gost) return fail(log, "HMAC does not work with this HashAlgorithm.");
    return Hmac::doHmacToDb(data.getData(), data.getSize(), m_macKey.getData(), m_macKey.getSize(), id, out);
}

bool ClsVedor2::MacBytes(const DataBuffer& data, DataBuffer& out) {
    MethodFrame frame(*this, "MacBytes");
    return frame.finish(mac(data, out, frame.log()));
}

bool ClsVedor2::MacBytesENC(const DataBuffer& data, XString& out) {
    MethodFrame frame(*this, "MacBytesENC");
    DataBuffer tag;
    return frame.finish(mac(data, tag, frame.log()) && encode(tag, out, frame.log()));
}

bool ClsVedor2::MacString(const XString& text, DataBuffer& out) {
    MethodFrame frame(*this, "MacString");
    DataBuffer bytes;
    return frame.finish(toBytes(text, bytes, frame.log()) && mac(bytes, out, frame.log()));
}

bool ClsVedor2::MacStringENC(const XString& text, XString& out) {
    MethodFrame frame(*this, "MacStringENC");
    if (frame.log().isVerbose()) frame.log().LogData("charset", setting(&Settings::charset).getName());
    DataBuffer bytes, tag;
    return frame.finish(toBytes(text, bytes, frame.log()) && mac(bytes, tag, frame.log()) &&
                        encode(tag, out, frame.log()));
}

bool ClsVedor2::MacBdENC(ClsBinData& data, XString& out) {
    MethodFrame frame(*this, "MacBdENC");
    DataBuffer tag;
    return frame.finish(data.read([&](const DataBuffer& bytes) { return mac(bytes, tag, frame.log()); }) &&
                        encode(tag, out, frame.log()));
}

bool ClsVedor2::SetMacKeyBytes(const DataBuffer& key) {
    MethodFrame frame(*this, "SetMacKeyBytes");
    m_macKey.copyFrom(key);
    m_hasUnreadMacKey = false;
    return frame.finish(true);
}

bool ClsVedor2::SetMacKeyEncoded(const XBurnAfterUsing& key, const XString& encoding) {
    MethodFrame frame(*this, "SetMacKeyEncoded");
    m_macKey.clear();
    m_hasUnreadMacKey = !decodeNamed(key, encoding, m_macKey, frame.log());
    return frame.finish(!m_hasUnreadMacKey);
}

bool ClsVedor2::SetMacKeyString(const XBurnAfterUsing& key) {
    MethodFrame frame(*this, "SetMacKeyString");
    m_macKey.clear();
    m_hasUnreadMacKey = !toBytes(key, m_macKey, frame.log());
    return frame.finish(!m_hasUnreadMacKey);
}

}  // namespace quarvel
