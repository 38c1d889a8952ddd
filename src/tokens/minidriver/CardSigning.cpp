/*
 * Signs data or a digest with a key on a smart card. scSignData chooses the key of the container,
 * hashes the data if asked to, fills a CARD_SIGNING_INFO and calls the minidriver. For RSA the
 * minidriver may call back into padForCard while it signs. That callback needs the key's size and
 * the digest, which its arguments do not tell in full, so both wait in static members of RsaTurn.
 * An RSA call must therefore be made while a turn is held, and EC keys need none.
 */
#include <chrono>
#include <thread>

#include "crypto/hash/HashChoice.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/RsaEngine.h"
#include "tokens/minidriver/CardContext.h"

namespace quarvel {

namespace {

constexpr uint32_t noPadding = 1, pkcsPadding = 2, pssPadding = 4;

struct CardHash {
    int id;
    uint32_t algorithm;
};
constexpr CardHash hashes[] = {{HashId::md2, 0x8001},    {HashId::md5, 0x8003},    {HashId::sha1, 0x8004},
                               {HashId::sha256, 0x800C}, {HashId::sha384, 0x800D}, {HashId::sha512, 0x800E}};

// One RSA signature at a time in the whole process: what pads for the minidriver is not told for whom.
class RsaTurn {
public:
    RsaTurn(int modulusBits, int hashId) {
        using namespace std::chrono;
        // A thread waits about ten seconds at most, looking every 5 ms. After that the object
        // exists without the turn, so isOurs must be asked before signing.
        const auto end = steady_clock::now() + seconds(10);
        while (s_busy.exchange(true, std::memory_order_acquire)) {
            if (steady_clock::now() > end) return;
            std::this_thread::sleep_for(milliseconds(5));
        }
        m_isOurs = true;
        s_modulusBits = uint32_t(modulusBits);
        s_hashId = hashId;
    }
    ~RsaTurn() {
        // After a timeout the values belong to another thread's signature, which would be padded
        // wrongly if they were cleared here.
        if (!m_isOurs) return;
        s_modulusBits = 0;
        // This has to come last. If the turn were given up before the size is cleared, the 0 could
        // overwrite the size that the next thread has just set.
        s_busy.store(false, std::memory_order_release);
    }
    RsaTurn(const RsaTurn&) = delete;
    RsaTurn& operator=(const RsaTurn&) = delete;
    bool isOurs() const { return m_isOurs; }

    static inline uint32_t s_modulusBits = 0;
    static inline int s_hashId = 0;

private:
    static inline std::atomic<bool> s_busy{false};
    bool m_isOurs = false;
};

// A DigestInfo with SHA-1, or the two digests of old TLS, which are signed as they are.
bool isWhole(size_t size) { return size == 35 || size == 36; }

// The size of the modulus and the digest for PSS come from RsaTurn, so this works only during a
// turn.
bool pad(const CARD_SIGNING_INFO& info, DataBuffer& out) {
    LogNull quiet;
    const std::span data(info.pbData, info.cbData);
    if (info.dwPaddingType == pssPadding)
        return pss_encode(data, RsaTurn::s_hashId, -1, RsaTurn::s_modulusBits, out, quiet);
    DataBuffer content;
    // The digests in the table have 16, 20, 32, 48 or 64 bytes, so 35 and 36 cannot be mistaken
    // for one of them. Such data get no second DigestInfo.
    if (isWhole(data.size())) {
        content.append(data);
    } else {
        const auto hash = std::find_if(std::begin(hashes), std::end(hashes),
                                       [&](const CardHash& one) { return one.algorithm == info.aiHashAlg; });
        // With no digest named the algorithm is 0, which is not in the table. Data of other sizes
        // than the two above are then refused.
        if (hash == std::end(hashes) || !Rsa2::makeDigestInfo(data, hash->id, content, quiet)) return false;
    }
    return Pkcs1_5_encode(content.bytes(), 1, RsaTurn::s_modulusBits, out, quiet);
}

}  // namespace

uint32_t CardContext::padForCard(const CARD_SIGNING_INFO* info, uint32_t, uint32_t* size, uint8_t** padded) {
    if (!info || !info->pbData || !size || !padded) return CARD_INVALID_DATA;
    // For other kinds of padding there is nothing to do, and the outputs stay untouched.
    if (info->dwPaddingType != pkcsPadding && info->dwPaddingType != pssPadding) return 0;
    try {
        DataBuffer block;
        if (!pad(*info, block)) return CARD_INVALID_DATA;
        // The encoders put the highest byte first, while minidrivers expect the lowest first.
        block.reverseBytes();
        *padded = static_cast<uint8_t*>(std::malloc(block.getSize()));
        if (!*padded) return 1;
        // The block ends with this function, so the minidriver gets a copy that outlives it.
        std::memcpy(*padded, block.getData(), block.getSize());
        *size = uint32_t(block.getSize());
        return 0;
    } catch (...) {  // the minidriver may not know what this is
        return 1;
    }
}

bool CardContext::scSignData(int index, bool keyExchange, const DataBuffer& data, DataBuffer& signature,
                             const SignSettings& settings, LogBase& log) {
    CritSecExitor lock(this);
    LogContextExitor context(log, "scSignData");
    logCard(log);
    signature.clear();
    if (!m_data.pfnCardSignData) return failWithoutContext(log);
    log.LogDataLong("containerIndex", index);
    log.LogData("keyspec", keyExchange ? "kex" : "sig");
    log.LogData("hashAlg", settings.dataHash);
    log.LogDataInt64("inDataSize", int64_t(data.getSize()));

    _qvPublicKey signatureKey, exchangeKey;
    // The keys are read first because their kind and size decide how the request is filled in.
    if (!getContainerKeys(index, signatureKey, exchangeKey, log))
        return fail(log, "Unable to get information about the key container.");
    if (signatureKey.isEmpty() && exchangeKey.isEmpty())
        return fail(log, "The key container exists but does not contain any keys.");
    // A container may hold just one of the two keys. That one is used whatever the caller asked
    // for, so from here on keyExchange tells which key really signs.
    if (!keyExchange && signatureKey.isEmpty()) {
        log.LogInfo("Warning: This key container has only a key-exchange key, so it will be used.");
        keyExchange = true;
    } else if (keyExchange && exchangeKey.isEmpty()) {
        log.LogInfo("Warning: This key container has only a signature key, so it will be used.");
        keyExchange = false;
    }
    const _qvPublicKey& key = keyExchange ? exchangeKey : signatureKey;

    DataBuffer digest;
    StringBuffer dataHash(settings.dataHash);
    dataHash.trim();
    // Without a digest's name, or with "none", the data are passed on as they are, usually because
    // they already are a digest.
    if (!dataHash.isEmpty() && !dataHash.containsNoCase("none")) {
        int id;
        if (!findHash(dataHash, id, log)) return false;
        log.LogDataLong("dataHashAlgId", id);
        doHashToDb(data.getData(), data.getSize(), digest, id);
        log.LogDataInt64("hashSize", int64_t(digest.getSize()));
    }
    const DataBuffer& toSign = digest.isEmpty() ? data : digest;

    CARD_SIGNING_INFO info{};
    info.dwVersion = 1;
    info.bContainerIndex = uint8_t(index);
    // Only the pointer is stored, so the data or the digest must stay unchanged until the
    // minidriver has returned.
    info.pbData = toSign.getData();
    info.cbData = uint32_t(toSign.getSize());
    uint32_t result = 0;
    if (key.isRsa()) {
        log.LogData("rsaPaddingHash", settings.paddingHash);
        log.LogData("rsaPaddingScheme", settings.paddingScheme);
        const StringBuffer scheme(settings.paddingScheme);
        info.dwKeySpec = keyExchange ? cardKeyRsaExchange : cardKeyRsaSignature;
        // Anything that names neither PSS nor none, an empty text included, means PKCS #1 v1.5.
        info.dwPaddingType = scheme.containsNoCase("pss")    ? pssPadding
                             : scheme.containsNoCase("none") ? noPadding
                                                             : pkcsPadding;
        int hashId;
        if (!findHashOrNone(settings.paddingHash, hashId, log)) return false;
        if (hashId == HashId::none) {
            if (info.dwPaddingType == pssPadding) return fail(log, "PSS needs the name of a digest.");
        } else {
            const auto hash = std::find_if(std::begin(hashes), std::end(hashes),
                                           [&](const CardHash& one) { return one.id == hashId; });
            if (hash == std::end(hashes)) return fail(log, "Smart cards sign no digest of this kind.");
            info.aiHashAlg = hash->algorithm;
            // Nobody would accept the signature.
            if (info.dwPaddingType != noPadding && toSign.getSize() != hashLen(hashId))
                return fail(log, "The data to sign are no digest of the kind that RsaPaddingHash names.");
        }
        // The turn lasts to the end of this block and so covers the call below, during which
        // padForCard may run.
        const RsaTurn turn(key.getBitLength(), hashId);
        if (!turn.isOurs()) {
            log.LogError("Another thread may have been busy with RSA signing on a smart card.");
            return fail(log, "Timed out in thread safety wait.");
        }
        result = call(m_data.pfnCardSignData, &info);
    } else {
        // Key kinds for P-256, P-384 and P-521 follow each other. A P-384 key that exchanges keys
        // gives 6 + 1 = 7, which is cardKeyEcdhP384. Sizes other than 256 and 384 count as P-521.
        const uint32_t size = key.getBitLength() == 256 ? 0 : key.getBitLength() == 384 ? 1 : 2;
        info.dwKeySpec = (keyExchange ? cardKeyEcdhP256 : cardKeyEcdsaP256) + size;
        result = call(m_data.pfnCardSignData, &info);
    }
    // The signature lies in memory that the module allocated and its caller must free. It is taken
    // over before the results are checked, since several of the ways out below are failures.
    const Given<uint8_t> made{info.pbSignedData, info.cbSignedData};
    if (result == CARD_INVALID_DATA) return fail(log, "An error occurred in the CspPadData callback function...");
    // The card no longer regards the user as logged in, so the flag must not claim it either.
    if (result == CARD_NOT_LOGGED_IN || result == CARD_WAS_RESET) m_pinAuthenticated = false;
    if (result) return failed(result, log);
    signature.append(made.bytes());
    // The module gives the lowest byte first. For EC keys it has turned r and s round as one
    // block, so reversing the whole brings back r followed by s.
    signature.reverseBytes();
    return !signature.isEmpty() || fail(log, "No pbSignedData and/or cbSignedData.");
}

}  // namespace quarvel
