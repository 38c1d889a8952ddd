#pragma once

#include <map>
#include <optional>

#include "pki/x509/Certificate.h"
#include "tokens/minidriver/CardModule.h"
#include "tokens/minidriver/ContainerMap.h"
#include "tokens/pcsc/PcscContext.h"

namespace quarvel {

class ClsJsonObject;

// A card in a reader through its minidriver, from the moment that it is acquired until it is closed. Certificates that
// come from here hold it, and the last one who does closes it. Threads share it.
//
// PINs have names: "user", "admin", "role3" to "role7" or "3" to "7"; an empty one is the user's. Keys are for
// signatures where a text begins with "s", else for the exchange of keys. Containers have the numbers 0 to 255.
class CardContext final : public MinidriverSession {
public:
    CardContext() = default;
    ~CardContext() override;

    // After a failure nothing is held, unless the card was reached and its minidriver refused it: then it is still to
    // be closed.
    bool acquire(const XString& readerName, LogBase& log);
    bool isHeld() const { return m_pcsc.has_value(); }
    // Certificates that still hold the card sign no more. False where there is nothing to close, or the minidriver
    // complains: closed it is in any case.
    bool close(LogBase& log);

    // These stay as they are once the card is acquired.
    const XString& cardName() const { return m_cardName; }
    const XString& atr() const { return m_atr; }
    int maxContainers() const { return int(m_space.dwMaxKeyContainers); }  // -1: unknown
    void logCard(LogBase& log) const;

    // Files. An empty folder is the root.
    bool readFile(TextView folder, TextView name, DataBuffer& out, LogBase& log);
    bool writeFile(TextView folder, TextView name, const DataBuffer& data, LogBase& log);
    bool deleteFile(TextView folder, TextView name, LogBase& log);
    bool listFiles(TextView folder, std::vector<std::string>& out, LogBase& log);

    // Certificates. Those that are given out know the way to their key.
    // The given part of each, as findCert of CertificateChoice.h knows it.
    bool listCerts(TextView part, std::vector<std::string>& out, LogBase& log);
    // Index -1 searches; "sig" and "kex" want the certificate of that key, other texts any.
    Ref<Certificate> getCert(int index, TextView keySpec, LogBase& log);
    Ref<Certificate> findCert(TextView part, TextView value, LogBase& log);
    bool importCert(const Certificate& certificate, int index, TextView keySpec, TextView pinId, LogBase& log);
    // True also where the card does not have it.
    bool deleteCert(const Certificate& certificate, bool withKey, LogBase& log);
    bool reportContainers(ClsJsonObject& json, LogBase& log);

    // Keys
    bool generateKey(int index, TextView keySpec, TextView keyType, int keySize, TextView pinId, LogBase& log);
    bool importKey(int index, TextView keySpec, const _qvPublicKey& key, TextView pinId, LogBase& log);
    // A key that the container lacks is left empty.
    bool getContainerKeys(int index, _qvPublicKey& signatureKey, _qvPublicKey& exchangeKey, LogBase& log);
    bool deleteKeyContainer(int index, LogBase& log);

    // PINs. The result is 0, the number of attempts that are left after a wrong one, or one of these.
    enum PinResult { pinBlocked = -1, pinNotAsked = -2, pinWrong = -3 };  // the last where nobody knows the number
    int authenticatePin(TextView pinId, std::span<const uint8_t> pin, LogBase& log);
    int changePin(TextView pinId, std::span<const uint8_t> pin, std::span<const uint8_t> newPin, LogBase& log);
    bool deauthenticatePin(TextView pinId, LogBase& log);
    bool isPinAuthenticated() const override { return m_pinAuthenticated; }
    bool mustLoginEveryTime(LogBase& log) const override;
    // A PIN of the user, or a JSON object that has one for each role: {"user": "1234", "3": "…"}
    bool multiPinAuthenticate(const XString& pins, LogBase& log) override;

    // The signature is in the usual order of bytes; that of an EC key is r and s behind each other.
    bool scSignData(int index, bool keyExchange, const DataBuffer& data, DataBuffer& signature,
                    const SignSettings& settings, LogBase& log) override;

    // False where the card does not even tell how much room it has.
    bool reportProperties(ClsJsonObject& json, LogBase& log);

private:
    // What the minidriver gives in memory of its own.
    template <class T>
    struct Given {
        ~Given() { std::free(data); }
        std::span<const uint8_t> bytes() const { return {reinterpret_cast<const uint8_t*>(data), data ? size : 0}; }
        T* data = nullptr;
        uint32_t size = 0;
    };

    // What a minidriver throws ends here, as the result 1.
    template <class Function, class... Args>
    static uint32_t guarded(Function* function, Args... args) {
        try {
            return function(args...);
        } catch (...) {
            return 1;
        }
    }
    template <class Function, class... Args>
    uint32_t call(Function* function, Args... args) {
        return guarded(function, &m_data, args...);
    }
    static bool failed(uint32_t result, LogBase& log);  // logs why
    static bool failWithoutContext(LogBase& log) { return fail(log, "Must first AcquireContext."); }
    static bool isContainer(int index, LogBase& log);

    bool connect(const XString& readerName, LogBase& log);
    bool callAcquire(LogBase& log);
    bool readFreeSpace(LogBase& log);

    static uint32_t addToCache(void* context, const char16_t* tag, uint32_t, const uint8_t* data, uint32_t size);
    static uint32_t findInCache(void* context, const char16_t* tag, uint32_t, uint8_t** data, uint32_t* size);
    static uint32_t dropFromCache(void* context, const char16_t* tag, uint32_t);
    static uint32_t padForCard(const CARD_SIGNING_INFO* info, uint32_t, uint32_t* size, uint8_t** padded);

    uint32_t readCardFile(TextView folder, TextView name, DataBuffer& out, LogBase& log);
    bool readMap(uint32_t& result, LogBase& log);  // unless it is known
    bool readMap(LogBase& log) {
        uint32_t result;
        return readMap(result, log);
    }
    // The certificate of a container, without a way to its key; none where it has none.
    Ref<Certificate> certificateOf(int index, bool exchange, LogBase& log);
    Ref<Certificate> linked(const Ref<Certificate>& certificate, int index, bool exchange);
    bool writeCertificate(const std::string& file, const Certificate& certificate, LogBase& log);

    struct NewKey {
        uint32_t spec = 0;
        uint32_t size = 0;  // as the minidriver wants it: 0 for EC keys
        uint32_t bits = 0;
        bool signature = false;
    };
    bool createContainer(int index, uint32_t flags, const NewKey& key, const uint8_t* keyData, TextView pinId,
                         LogBase& log);
    bool importPrivateKey(int index, TextView keySpec, const _qvPublicKey& key, TextView pinId, NewKey& made,
                          LogBase& log);

    int authenticate(uint32_t pinId, std::span<const uint8_t> pin, LogBase& log);
    bool getProperty(const char16_t* name, uint32_t flags, void* out, uint32_t& size, TextView failure, LogBase& log);
    bool reportPin(uint32_t pinId, ClsJsonObject& json, LogBase& log);

    std::optional<PcscContext> m_pcsc;
    platform::SharedLibrary m_library;
    CARD_DATA m_data{};  // all zero while no card is acquired
    XString m_cardName, m_atr;
    std::vector<uint8_t> m_atrBytes;
    static constexpr CARD_FREE_SPACE_INFO unknownSpace{1, ~0u, ~0u, ~0u};
    CARD_FREE_SPACE_INFO m_space = unknownSpace;

    std::mutex m_cacheLock;  // a minidriver may have threads
    std::map<std::u16string, std::vector<uint8_t>, std::less<>> m_cache;
    ContainerMap m_map;
    std::map<std::string, Ref<Certificate>> m_certificates;  // by their files

    std::atomic<bool> m_pinAuthenticated{false};
};

// 1 the user's, 2 the administrator's, 3 to 7; 0 for another name, which the log tells
uint32_t cardPinId(TextView name, LogBase& log);
// "user", "admin", "role3" …
std::string cardPinRole(uint32_t pinId);

}  // namespace quarvel
