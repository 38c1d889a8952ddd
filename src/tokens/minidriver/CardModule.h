#pragma once

// What a minidriver is made of: a shared library that exports CardAcquireContext and gives access to one kind of smart
// card. This is plain C, and all that its author needs.
//
// Texts that are char16_t are UTF-16, all others UTF-8, and each ends in a zero. Functions return 0 or why they failed.
// What a module gives back in memory of its own comes from pfnCspAlloc, and its caller frees it. Calls for one card
// come one at a time, from any thread.

#include <stdint.h>
#include <uchar.h>

#ifdef __cplusplus
extern "C" {
#endif

// Results that mean something to the caller. Others are logged: those of PC/SC, best.
#define CARD_FILE_NOT_FOUND 0x80100024u
#define CARD_WAS_RESET 0x80100068u      // by somebody else: the PIN is asked for again
#define CARD_NOT_LOGGED_IN 0x8010006Au  // the same
#define CARD_WRONG_PIN 0x8010006Bu
#define CARD_PIN_BLOCKED 0x8010006Cu
#define CARD_INVALID_DATA 13u  // of pfnCspPadData

// PINs: 1 is the user's, 2 the administrator's, 3 to 7 are the card's own. A set of PINs has bit 1 for PIN 1, and so
// on.

// Keys: what they are for, and their kind.
enum {
    cardKeyRsaExchange = 1,
    cardKeyRsaSignature = 2,
    cardKeyEcdsaP256 = 3,
    cardKeyEcdsaP384 = 4,
    cardKeyEcdsaP521 = 5,
    cardKeyEcdhP256 = 6,
    cardKeyEcdhP384 = 7,
    cardKeyEcdhP521 = 8
};

typedef struct CARD_FREE_SPACE_INFO {
    uint32_t dwVersion;  // 1
    uint32_t dwBytesAvailable;
    uint32_t dwKeyContainersAvailable;
    uint32_t dwMaxKeyContainers;  // these three are 0xFFFFFFFF where the card does not tell
} CARD_FREE_SPACE_INFO;

// The public keys of a container; one that it lacks has no bytes.
//
// RSA, with the numbers' lowest byte first: the bytes 06 02 00 00, the algorithm (4 bytes: 0x2400 to sign, 0xA400 to
// exchange keys), "RSA1", the modulus' size in bits (4), the public exponent (4), the modulus.
// EC: a mark (4 bytes), the size of a coordinate (4), x and y with their highest byte first. Marks are "ECS1", "ECS3"
// and "ECS5" for the signature keys of P-256, P-384 and P-521, and "ECK1", "ECK3" and "ECK5" for the others.
typedef struct CONTAINER_INFO {
    uint32_t dwVersion;  // 1
    uint32_t cbSigPublicKey;
    uint8_t* pbSigPublicKey;
    uint8_t* pbKeyExPublicKey;
    uint32_t cbKeyExPublicKey;
} CONTAINER_INFO;

typedef struct CARD_SIGNING_INFO {
    uint32_t dwVersion;  // 1
    uint32_t dwKeySpec;
    uint8_t bContainerIndex;
    uint32_t dwSigningFlags;  // 0
    // The digest that the data are: 0x8001 MD2, 0x8003 MD5, 0x8004 SHA-1, 0x800C SHA-256, 0x800D SHA-384, 0x800E
    // SHA-512, or 0.
    uint32_t aiHashAlg;
    uint32_t dwPaddingType;  // 0 for EC keys, 1 none, 2 PKCS #1 v1.5, 4 PSS
    const void* pPaddingInfo;
    const uint8_t* pbData;
    uint32_t cbData;
    // The result, with its lowest byte first. That of an EC key is r and s behind each other, turned round as a whole.
    uint32_t cbSignedData;
    uint8_t* pbSignedData;
} CARD_SIGNING_INFO;

// What pfnCardGetProperty writes, by the property's name; numbers, sets of PINs and flags alone are uint32_t.
typedef struct CARD_CAPABILITIES {  // "Capabilities"
    uint32_t dwVersion;             // 1
    uint32_t fCertificateCompression;
    uint32_t fKeyGen;
} CARD_CAPABILITIES;

typedef struct CARD_KEY_SIZES {  // "Key Sizes"
    uint32_t dwVersion;          // 1
    uint32_t dwMinimumBitlen;
    uint32_t dwDefaultBitlen;
    uint32_t dwMaximumBitlen;
    uint32_t dwIncrementalBitlen;
} CARD_KEY_SIZES;

typedef struct PIN_INFO {         // "PIN Information"
    uint32_t dwVersion;           // 6
    uint32_t PinType;             // 0 text, 1 biometric, 2 challenge and response, 3 none
    uint32_t PinPurpose;          // 0 logins, 1 signatures, 2 encryption, 3 non-repudiation, 4 administration, …
    uint32_t dwChangePermission;  // the set of PINs that may change it
    uint32_t dwUnblockPermission;
    struct {
        uint32_t dwVersion;
        uint32_t PinCachePolicyType;  // 0 normal, 1 for a time, 2 none, 3 always asked for
        uint32_t dwPinCachePolicyInfo;
    } PinCachePolicy;
    uint32_t dwFlags;
} PIN_INFO;

typedef struct CARD_DATA CARD_DATA;
struct CARD_DATA {
    // The caller's part. A module that wants another version writes it here and fails: it is called once more.
    uint32_t dwVersion;  // 7, 6 or 5
    uint32_t cbAtr;
    const uint8_t* pbAtr;  // what the card answered to its reset
    const char16_t* pwszCardName;
    int64_t hSCardCtx, hScard;  // the connection to the card, for the functions of PC/SC

    void* (*pfnCspAlloc)(uint32_t size);
    void* (*pfnCspReAlloc)(void* block, uint32_t size);
    void (*pfnCspFree)(void* block);

    // Pads what is to be signed to the length of the RSA key, lowest byte first. It may be called while pfnCardSignData
    // runs, with what that was given.
    uint32_t (*pfnCspPadData)(const CARD_SIGNING_INFO* info, uint32_t maxWidth, uint32_t* size, uint8_t** padded);
    uint32_t (*pfnCspUnpadData)(const void* info, uint32_t* size, uint8_t** data);  // always fails

    // A cache that lives as long as the context. These are there once CardAcquireContext has returned.
    void* pvCacheContext;
    uint32_t (*pfnCspCacheAddFile)(void* cache, const char16_t* tag, uint32_t flags, const uint8_t* data,
                                   uint32_t size);
    uint32_t (*pfnCspCacheLookupFile)(void* cache, const char16_t* tag, uint32_t flags, uint8_t** data, uint32_t* size);
    uint32_t (*pfnCspCacheDeleteFile)(void* cache, const char16_t* tag, uint32_t flags);

    // The module's part: what it lacks stays null. Flags are 0 where nothing else is said.
    void* pvModule;  // for the module alone

    uint32_t (*pfnCardDeleteContext)(CARD_DATA* card);
    uint32_t (*pfnCardQueryFreeSpace)(CARD_DATA* card, uint32_t flags, CARD_FREE_SPACE_INFO* info);

    // Files. A null folder is the root. Container 10 has its certificates in "kxc0a" (for its exchange key) and "ksc0a"
    // in the folder "mscp", where "cmapfile" has a record of 86 bytes for each container.
    uint32_t (*pfnCardReadFile)(CARD_DATA* card, const char* folder, const char* name, uint32_t flags, uint8_t** data,
                                uint32_t* size);
    uint32_t (*pfnCardWriteFile)(CARD_DATA* card, const char* folder, const char* name, uint32_t flags,
                                 const uint8_t* data, uint32_t size);
    // The access condition is 1: everybody reads, the user writes.
    uint32_t (*pfnCardCreateFile)(CARD_DATA* card, const char* folder, const char* name, uint32_t size,
                                  uint32_t accessCondition);
    uint32_t (*pfnCardDeleteFile)(CARD_DATA* card, const char* folder, const char* name, uint32_t flags);
    // The names behind each other, each with its zero, and an empty one.
    uint32_t (*pfnCardEnumFiles)(CARD_DATA* card, const char* folder, char** names, uint32_t* size, uint32_t flags);

    // Keys. With the flag 1 the card makes one; with 2 it takes the private key that the data have (size 0 means what
    // its curve says). That is for RSA, with the numbers' lowest byte first: 07 02 00 00, the algorithm as above,
    // "RSA2", the size in bits, the public exponent, the modulus (as many bytes as the size says), p, q, d mod p-1, d
    // mod q-1, the inverse of q (half as many each), d. For EC: "ECS2", "ECS4", "ECS6", or "ECK2" …, the size of a
    // coordinate, x, y, the private key, highest byte first.
    uint32_t (*pfnCardCreateContainer)(CARD_DATA* card, uint8_t index, uint32_t flags, uint32_t keySpec,
                                       uint32_t keySize, const uint8_t* keyData);
    uint32_t (*pfnCardCreateContainerEx)(CARD_DATA* card, uint8_t index, uint32_t flags, uint32_t keySpec,
                                         uint32_t keySize, const uint8_t* keyData, uint32_t pinId);
    uint32_t (*pfnCardGetContainerInfo)(CARD_DATA* card, uint8_t index, uint32_t flags, CONTAINER_INFO* info);
    uint32_t (*pfnCardDeleteContainer)(CARD_DATA* card, uint8_t index, uint32_t flags);

    // PINs. The first is for modules that know only the roles u"user" and u"admin". "attempts" takes how many are left.
    uint32_t (*pfnCardAuthenticatePin)(CARD_DATA* card, const char16_t* role, const uint8_t* pin, uint32_t pinSize,
                                       uint32_t* attempts);
    uint32_t (*pfnCardAuthenticateEx)(CARD_DATA* card, uint32_t pinId, uint32_t flags, const uint8_t* pin,
                                      uint32_t pinSize, uint8_t** sessionPin, uint32_t* sessionPinSize,
                                      uint32_t* attempts);
    // With the flag 2: a PIN is changed by its own old value.
    uint32_t (*pfnCardChangeAuthenticatorEx)(CARD_DATA* card, uint32_t flags, uint32_t pinId, const uint8_t* pin,
                                             uint32_t pinSize, uint32_t targetPinId, const uint8_t* newPin,
                                             uint32_t newPinSize, uint32_t retryCount, uint32_t* attempts);
    uint32_t (*pfnCardDeauthenticateEx)(CARD_DATA* card, uint32_t pinSet, uint32_t flags);

    uint32_t (*pfnCardSignData)(CARD_DATA* card, CARD_SIGNING_INFO* info);

    // Copies the property into the buffer. The flags say which one of several: a PIN, say.
    uint32_t (*pfnCardGetProperty)(CARD_DATA* card, const char16_t* name, void* data, uint32_t room, uint32_t* size,
                                   uint32_t flags);
};

// Fills the module's part for a card that is connected.
__attribute__((visibility("default"))) uint32_t CardAcquireContext(CARD_DATA* card, uint32_t flags);

#ifdef __cplusplus
}
#endif
