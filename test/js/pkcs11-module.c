// A PKCS #11 module with one certificate and its key, for what real ones do rarely. MODULE_FAULT names the call that fails,
// or what a signature is that it calls a success; MODULE_CERT and MODULE_KEY are files.
#include <p11-kit/pkcs11.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

static CK_OBJECT_HANDLE key = 100;  // another one after each login
static int started, user, searching, signing, refused;
static CK_ULONG wanted;

static int faulty(const char* call) {
    const char* fault = getenv("MODULE_FAULT");
    return fault && !strcmp(fault, call);
}
#define FAIL_IF_FAULTY(call) if (faulty(call)) return CKR_DEVICE_ERROR

// It knows no threads, and whoever says that there are some is on his own.
static CK_RV Initialize(void* arguments) { return arguments ? CKR_GENERAL_ERROR : (started = 1, CKR_OK); }
static CK_RV GetInfo(CK_INFO* info) {
    if (!started) return CKR_CRYPTOKI_NOT_INITIALIZED;
    info->cryptokiVersion.major = 2;
    return CKR_OK;
}
static CK_RV GetSlotList(unsigned char withToken, CK_SLOT_ID* slots, CK_ULONG* count) {
    (void)withToken;
    *count = faulty("many") ? 300 : 3;
    for (CK_ULONG i = 0; slots && i < *count; ++i) slots[i] = i + 7;
    return CKR_OK;
}
static CK_RV GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info) {
    memset(info->slotDescription, ' ', sizeof info->slotDescription);
    memcpy(info->slotDescription, slot == 8 ? "UNAVAILABLE 2" : "Slot", slot == 8 ? 13 : 4);
    return CKR_OK;
}
static CK_RV GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info) { return (void)slot, (void)info, CKR_TOKEN_NOT_PRESENT; }
static CK_RV GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count) {
    return (void)slot, (void)list, *count = 0, CKR_OK;
}
static CK_RV GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) {
    return (void)slot, (void)type, (void)info, CKR_OK;
}
static CK_RV OpenSession(CK_SLOT_ID slot, CK_FLAGS flags, void* data, CK_NOTIFY notify, CK_SESSION_HANDLE* session) {
    (void)slot, (void)flags, (void)data, (void)notify;
    if (!started) return CKR_CRYPTOKI_NOT_INITIALIZED;
    return *session = 0, CKR_OK;  // a number like any other
}
static CK_RV CloseSession(CK_SESSION_HANDLE session) { return (void)session, user = searching = signing = 0, CKR_OK; }
static CK_RV GetSessionInfo(CK_SESSION_HANDLE session, CK_SESSION_INFO* info) {
    if (faulty("pulled")) return CKR_SESSION_HANDLE_INVALID;
    return (void)session, info->state = user ? CKS_RW_USER_FUNCTIONS : CKS_RW_PUBLIC_SESSION, CKR_OK;
}
static CK_RV Login(CK_SESSION_HANDLE session, CK_USER_TYPE type, unsigned char* pin, CK_ULONG size) {
    (void)session;
    if (size != 4 || memcmp(pin, "good", 4)) return CKR_PIN_INCORRECT;
    if (type == CKU_CONTEXT_SPECIFIC) return refused = 0, CKR_OK;
    if (user) return CKR_USER_ALREADY_LOGGED_IN;
    return user = 1, ++key, CKR_OK;
}
static CK_RV Logout(CK_SESSION_HANDLE session) { return (void)session, user = 0, CKR_OK; }
static CK_RV FindObjectsInit(CK_SESSION_HANDLE session, CK_ATTRIBUTE* pattern, CK_ULONG count) {
    (void)session;
    if (searching) return CKR_OPERATION_ACTIVE;
    wanted = *(CK_ULONG*)pattern[0].pValue == CKO_CERTIFICATE ? 1 : user && *(CK_ULONG*)pattern[1].pValue == CKK_RSA ? key : 0;
    return (void)count, searching = 1, CKR_OK;
}
static CK_RV FindObjects(CK_SESSION_HANDLE session, CK_OBJECT_HANDLE* objects, CK_ULONG max, CK_ULONG* count) {
    FAIL_IF_FAULTY("FindObjects");
    return (void)session, (void)max, objects[0] = wanted, *count = wanted != 0, CKR_OK;
}
static CK_RV FindObjectsFinal(CK_SESSION_HANDLE session) { return (void)session, searching = 0, CKR_OK; }
static CK_RV GetAttributeValue(CK_SESSION_HANDLE session, CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attribute, CK_ULONG count) {
    static unsigned char der[4096];
    (void)session, (void)count;
    if (faulty("other key") && attribute->type == CKA_MODULUS) {
        if (attribute->pValue) memset(attribute->pValue, 'M', 256);
        return attribute->ulValueLen = 256, CKR_OK;
    }
    if (object != 1 || attribute->type != CKA_VALUE) return attribute->ulValueLen = -1, CKR_ATTRIBUTE_SENSITIVE;
    FILE* file = fopen(getenv("MODULE_CERT"), "rb");
    const CK_ULONG size = fread(der, 1, sizeof der, file);
    fclose(file);
    if (attribute->pValue) memcpy(attribute->pValue, der, size);
    return attribute->ulValueLen = size, CKR_OK;
}
static CK_RV SignInit(CK_SESSION_HANDLE session, CK_MECHANISM* mechanism, CK_OBJECT_HANDLE object) {
    (void)session, (void)mechanism;
    if (signing) return CKR_OPERATION_ACTIVE;
    if (!user || object != key) return CKR_OBJECT_HANDLE_INVALID;
    return signing = refused = 1, CKR_OK;
}
static CK_RV Sign(CK_SESSION_HANDLE session, unsigned char* data, CK_ULONG size, unsigned char* out, CK_ULONG* room) {
    (void)session;
    if (!signing) return CKR_OPERATION_NOT_INITIALIZED;
    if (*room < 3000) return *room = 3000, CKR_BUFFER_TOO_SMALL;
    signing = 0;
    if (refused) return CKR_USER_NOT_LOGGED_IN;
    memset(out, 'S', 3000);
    if (faulty("no signature")) return *room = 0, CKR_OK;
    if (faulty("long signature")) return *room = 1 << 30, CKR_OK;
    if (faulty("wrong signature")) return *room = 256, CKR_OK;
    char command[1000], result[] = "/tmp/signature-XXXXXX";
    close(mkstemp(result));
    snprintf(command, sizeof command, "LD_PRELOAD= openssl pkeyutl -sign -inkey '%s' -out %s", getenv("MODULE_KEY"), result);
    FILE* file = popen(command, "w");
    fwrite(data, 1, size, file);
    pclose(file);
    file = fopen(result, "rb");
    *room = fread(out, 1, 3000, file);
    fclose(file);
    return remove(result), CKR_OK;
}

static CK_FUNCTION_LIST functions = {
    .version = {2, 40}, .C_Initialize = Initialize, .C_GetInfo = GetInfo, .C_GetSlotList = GetSlotList,
    .C_GetSlotInfo = GetSlotInfo, .C_GetTokenInfo = GetTokenInfo, .C_GetMechanismList = GetMechanismList,
    .C_GetMechanismInfo = GetMechanismInfo, .C_OpenSession = OpenSession, .C_CloseSession = CloseSession,
    .C_GetSessionInfo = GetSessionInfo, .C_Login = Login, .C_Logout = Logout, .C_FindObjectsInit = FindObjectsInit,
    .C_FindObjects = FindObjects, .C_FindObjectsFinal = FindObjectsFinal, .C_GetAttributeValue = GetAttributeValue,
    .C_SignInit = SignInit, .C_Sign = Sign,
};
CK_RV C_GetFunctionList(CK_FUNCTION_LIST** list) { return *list = &functions, CKR_OK; }
