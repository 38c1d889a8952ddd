// A minidriver whose card is a piece of memory: files, keys by OpenSSL, and a PIN. It lives as long as the process, but each
// new context ends the login, and gives the PIN its three attempts back.
#define OPENSSL_API_COMPAT 0x10100000L
#include <openssl/ec.h>
#include <openssl/obj_mac.h>
#include <openssl/rsa.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

#include "CardModule.h"

// Files

static struct {
    char path[64];
    uint8_t data[4096];
    uint32_t size;
} files[40];

static int find(const char* folder, const char* name) {
    char path[64];
    snprintf(path, sizeof path, "%s/%s", folder ? folder : "", name);
    for (int i = 0; i < 40; ++i)
        if (!strcmp(files[i].path, path)) return i;
    return -1;
}
static uint32_t ReadFile(CARD_DATA* card, const char* folder, const char* name, uint32_t flags, uint8_t** data, uint32_t* size) {
    const int i = find(folder, name);
    if (flags || i < 0) return CARD_FILE_NOT_FOUND;
    *data = card->pfnCspAlloc((*size = files[i].size) + 1);
    memcpy(*data, files[i].data, *size);
    return 0;
}
static uint32_t WriteFile(CARD_DATA* card, const char* folder, const char* name, uint32_t flags, const uint8_t* data, uint32_t size) {
    const int i = find(folder, name);
    if (i < 0) return CARD_FILE_NOT_FOUND;
    if (size > sizeof files[i].data) return 0x80100023;
    memcpy(files[i].data, data, files[i].size = size);
    return (void)card, flags;
}
static uint32_t CreateFile(CARD_DATA* card, const char* folder, const char* name, uint32_t size, uint32_t access) {
    for (int i = 0; i < 40; ++i)
        if (!*files[i].path) return snprintf(files[i].path, 64, "%s/%s", folder ? folder : "", name), files[i].size = size, access != 1;
    return (void)card, 0x80100023;
}
static uint32_t DeleteFile(CARD_DATA* card, const char* folder, const char* name, uint32_t flags) {
    const int i = find(folder, name);
    return (void)card, i < 0 ? CARD_FILE_NOT_FOUND : (*files[i].path = 0, flags);
}
static uint32_t EnumFiles(CARD_DATA* card, const char* folder, char** names, uint32_t* size, uint32_t flags) {
    char* at = *names = card->pfnCspAlloc(40 * 64);
    const size_t length = folder ? strlen(folder) : 0;
    for (int i = 0; i < 40; ++i)
        if (*files[i].path && files[i].path[length] == '/' && !strncmp(files[i].path, folder ? folder : "", length))
            at = stpcpy(at, files[i].path + length + 1) + 1;
    *at++ = 0;
    return *size = (uint32_t)(at - *names), flags;
}

// Keys: for signatures, and for the exchange of keys

static struct {
    RSA* rsa;
    EC_KEY* ec;
    int curve;
} keys[16][2];
static const int curves[] = {NID_X9_62_prime256v1, NID_secp384r1, NID_secp521r1}, widths[] = {32, 48, 66};

static BIGNUM* number(const uint8_t** at, int size) {
    *at += size;
    return BN_lebin2bn(*at - size, size, NULL);
}
static uint32_t CreateContainerEx(CARD_DATA* card, uint8_t index, uint32_t flags, uint32_t spec, uint32_t size, const uint8_t* data, uint32_t pin) {
    const int isEc = spec >= 3, exchange = spec == 1 || spec >= 6, curve = isEc ? (int)(spec - 3) % 3 : 0;
    if (index >= 16 || pin != 1) return 0x80100004;
    RSA* rsa = isEc ? NULL : RSA_new();
    EC_KEY* ec = isEc ? EC_KEY_new_by_curve_name(curves[curve]) : NULL;
    if (flags == 1) {
        BIGNUM* e = BN_new();
        BN_set_word(e, 65537);
        if (isEc ? size || !EC_KEY_generate_key(ec) : !RSA_generate_key_ex(rsa, (int)size, e, NULL)) return 1;
        BN_free(e);
    } else if (isEc) {
        const char mark[] = {'E', 'C', exchange ? 'K' : 'S', (char)('2' + 2 * curve)};
        const int width = widths[curve];
        BIGNUM *x = BN_bin2bn(data + 8, width, NULL), *y = BN_bin2bn(data + 8 + width, width, NULL);
        if (memcmp(data, mark, 4) || size || !EC_KEY_set_public_key_affine_coordinates(ec, x, y)) return 1;
        if (!EC_KEY_set_private_key(ec, BN_bin2bn(data + 8 + 2 * width, width, NULL)) || !EC_KEY_check_key(ec)) return 1;
    } else {
        const uint8_t* at = data + 16;
        const int bytes = (int)size / 8;
        if (memcmp(data, exchange ? "\7\2\0\0\0\xa4\0\0RSA2" : "\7\2\0\0\0\x24\0\0RSA2", 12)) return 1;
        BIGNUM *e = number(&at, 4), *n = number(&at, bytes), *p = number(&at, bytes / 2), *q = number(&at, bytes / 2);
        BIGNUM *dP = number(&at, bytes / 2), *dQ = number(&at, bytes / 2), *inverse = number(&at, bytes / 2);
        RSA_set0_key(rsa, n, e, number(&at, bytes));
        RSA_set0_factors(rsa, p, q);
        RSA_set0_crt_params(rsa, dP, dQ, inverse);
        if (RSA_check_key(rsa) != 1) return 1;
    }
    keys[index][exchange].rsa = rsa;
    keys[index][exchange].ec = ec;
    keys[index][exchange].curve = curve;
    return (void)card, 0;
}
static uint8_t* publicKey(CARD_DATA* card, int index, int exchange, uint32_t* size) {
    const RSA* rsa = keys[index][exchange].rsa;
    const EC_KEY* ec = keys[index][exchange].ec;
    uint8_t* out = rsa || ec ? card->pfnCspAlloc(1000) : NULL;
    if (rsa) {
        const int bytes = RSA_size(rsa), bits = 8 * bytes;
        memcpy(out, exchange ? "\6\2\0\0\0\xa4\0\0RSA1" : "\6\2\0\0\0\x24\0\0RSA1", 12);
        memcpy(out + 12, &bits, 4);
        BN_bn2lebinpad(RSA_get0_e(rsa), out + 16, 4);
        BN_bn2lebinpad(RSA_get0_n(rsa), out + 20, bytes);
        *size = 20 + (uint32_t)bytes;
    } else if (ec) {
        const int curve = keys[index][exchange].curve, width = widths[curve];
        const char head[] = {'E', 'C', exchange ? 'K' : 'S', (char)('1' + 2 * curve), (char)width, 0, 0, 0};
        BIGNUM *x = BN_new(), *y = BN_new();
        EC_POINT_get_affine_coordinates(EC_KEY_get0_group(ec), EC_KEY_get0_public_key(ec), x, y, NULL);
        memcpy(out, head, 8);
        BN_bn2binpad(x, out + 8, width);
        BN_bn2binpad(y, out + 8 + width, width);
        BN_free(x);
        BN_free(y);
        *size = 8 + 2 * (uint32_t)width;
    }
    return out;
}
static uint32_t GetContainerInfo(CARD_DATA* card, uint8_t index, uint32_t flags, CONTAINER_INFO* info) {
    if (index >= 16) return 0x80100004;
    info->pbSigPublicKey = publicKey(card, index, 0, &info->cbSigPublicKey);
    info->pbKeyExPublicKey = publicKey(card, index, 1, &info->cbKeyExPublicKey);
    return flags;
}
static uint32_t DeleteContainer(CARD_DATA* card, uint8_t index, uint32_t flags) {
    for (int exchange = 0; exchange < 2; ++exchange) RSA_free(keys[index][exchange].rsa), EC_KEY_free(keys[index][exchange].ec);
    return (void)card, memset(keys[index], 0, sizeof keys[index]), flags;
}

// PINs

static char pin[16] = "1234";
static uint32_t attempts = 3, user;

static uint32_t AuthenticateEx(CARD_DATA* card, uint32_t id, uint32_t flags, const uint8_t* given, uint32_t size, uint8_t** session,
                               uint32_t* sessionSize, uint32_t* left) {
    if (id != 1 || session || sessionSize) return 0x80100004;
    if (!attempts) return CARD_PIN_BLOCKED;
    if (size == strlen(pin) && !memcmp(given, pin, size)) return (void)card, attempts = 3, user = 1, flags;
    return user = 0, *left = --attempts, CARD_WRONG_PIN;
}
static uint32_t ChangeAuthenticatorEx(CARD_DATA* card, uint32_t flags, uint32_t id, const uint8_t* old, uint32_t oldSize, uint32_t target,
                                      const uint8_t* new, uint32_t newSize, uint32_t count, uint32_t* left) {
    const uint32_t result = AuthenticateEx(card, id, 0, old, oldSize, NULL, NULL, left);
    if (result || flags != 2 || target != id || count || newSize >= sizeof pin) return result ? result : 1;
    return memcpy(pin, new, newSize), pin[newSize] = 0;
}
static uint32_t DeauthenticateEx(CARD_DATA* card, uint32_t set, uint32_t flags) { return (void)card, user = 0, set == 2 ? flags : 1; }

static uint32_t SignData(CARD_DATA* card, CARD_SIGNING_INFO* info) {
    const int exchange = info->dwKeySpec == 1 || info->dwKeySpec >= 6;
    RSA* rsa = keys[info->bContainerIndex][exchange].rsa;
    EC_KEY* ec = keys[info->bContainerIndex][exchange].ec;
    if (!user) return CARD_NOT_LOGGED_IN;
    uint8_t* out = info->pbSignedData = card->pfnCspAlloc(1024);
    if (rsa) {
        uint8_t *padded = NULL, block[1024];
        uint32_t size = 0;
        const uint32_t result = card->pfnCspPadData(info, 0, &size, &padded);
        if (result) return result;
        for (uint32_t i = 0; i < size; ++i) block[i] = padded[size - 1 - i];
        card->pfnCspFree(padded);
        info->cbSignedData = (uint32_t)RSA_private_encrypt((int)size, block, out, rsa, RSA_NO_PADDING);
    } else {
        const int width = widths[keys[info->bContainerIndex][exchange].curve];
        ECDSA_SIG* made = ECDSA_do_sign(info->pbData, (int)info->cbData, ec);
        BN_bn2binpad(ECDSA_SIG_get0_r(made), out, width);
        BN_bn2binpad(ECDSA_SIG_get0_s(made), out + width, width);
        ECDSA_SIG_free(made);
        info->cbSignedData = 2 * (uint32_t)width;
    }
    for (uint32_t i = 0, j = info->cbSignedData - 1; i < j; ++i, --j) {
        const uint8_t byte = out[i];
        out[i] = out[j];
        out[j] = byte;
    }
    return 0;
}

static uint32_t QueryFreeSpace(CARD_DATA* card, uint32_t flags, CARD_FREE_SPACE_INFO* info) {
    info->dwMaxKeyContainers = 16;
    return (void)card, flags;
}
static uint32_t GetProperty(CARD_DATA* card, const char16_t* name, void* data, uint32_t room, uint32_t* size, uint32_t flags) {
    const PIN_INFO info = {6, 0, 0, 2 | 4, 4, {1, 0, 0x1E}, 0x10};
    const CARD_FREE_SPACE_INFO space = {1, 9000, ~0u, 16};
    const uint32_t set = 2, paddings = 7;
    const void* value = NULL;
    static const struct {
        const char* name;
        int index;
    } known[] = {{"Free Space", 0}, {"Card Identifier", 1}, {"PIN List", 2}, {"PIN Information", 3}, {"Algorithms", 4}, {"Padding Schemes", 5}};
    for (size_t i = 0; i < sizeof known / sizeof *known; ++i) {
        size_t at = 0;
        while (known[i].name[at] && name[at] == (char16_t)known[i].name[at]) ++at;
        if (known[i].name[at] || name[at]) continue;
        const void* values[] = {&space, "\0\1\2\3\4\5\6\7\10\11\12\13\14\15\16\17", &set, &info, flags == 1 ? u"AES\0" : u"RSA\0AES\0ECDSA\0", &paddings};
        const uint32_t sizes[] = {sizeof space, 16, 4, sizeof info, flags == 1 ? 10 : 30, 4};
        value = values[known[i].index];
        *size = sizes[known[i].index];
    }
    if (!value || *size > room) return 0x80100022;
    return (void)card, memcpy(data, value, *size), 0;
}

static uint32_t DeleteContext(CARD_DATA* card) { return (void)card, 0; }

uint32_t CardAcquireContext(CARD_DATA* card, uint32_t flags) {
    if (card->dwVersion != 6) return card->dwVersion = 6, 0x80100004;
    if (!card->cbAtr || !card->hSCardCtx || card->pwszCardName[0] != u'O') return 0x80100004;
    attempts = 3, user = 0;
    card->pfnCardDeleteContext = DeleteContext;
    card->pfnCardQueryFreeSpace = QueryFreeSpace;
    card->pfnCardReadFile = ReadFile;
    card->pfnCardWriteFile = WriteFile;
    card->pfnCardCreateFile = CreateFile;
    card->pfnCardDeleteFile = DeleteFile;
    card->pfnCardEnumFiles = EnumFiles;
    card->pfnCardCreateContainerEx = CreateContainerEx;
    card->pfnCardGetContainerInfo = GetContainerInfo;
    card->pfnCardDeleteContainer = DeleteContainer;
    card->pfnCardAuthenticateEx = AuthenticateEx;
    card->pfnCardChangeAuthenticatorEx = ChangeAuthenticatorEx;
    card->pfnCardDeauthenticateEx = DeauthenticateEx;
    card->pfnCardSignData = SignData;
    card->pfnCardGetProperty = GetProperty;
    return flags;
}
