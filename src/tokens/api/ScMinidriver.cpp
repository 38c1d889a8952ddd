#include "tokens/api/ScMinidriver.h"

#include "core/MethodFrame.h"

namespace quarvel {

bool ClsScMinidriver::failWith(TextView method, TextView reason) {
    MethodFrame frame(*this, method);
    return frame.finish(fail(frame.log(), reason));
}

bool ClsScMinidriver::failWithoutContext(TextView method) { return failWith(method, "Must first AcquireContext."); }

bool ClsScMinidriver::AcquireContext(const XString&) {
    put_VerboseLogging(true);
    return failWith("AcquireContext", "This system has no minidrivers for smart cards. Pkcs11 reaches them.");
}

bool ClsScMinidriver::DeleteContext() { return failWith("DeleteContext", "No context was acquired."); }

bool ClsScMinidriver::CardDeleteFile(const XString&, const XString&) { return failWithoutContext("CardDeleteFile"); }
bool ClsScMinidriver::EnumFiles(const XString&, ClsStringTable&) { return failWithoutContext("EnumFiles"); }
bool ClsScMinidriver::ReadFile(const XString&, const XString&, ClsBinData&) { return failWithoutContext("ReadFile"); }
bool ClsScMinidriver::WriteFile(const XString&, const XString&, ClsBinData&) { return failWithoutContext("WriteFile"); }
bool ClsScMinidriver::ListCerts(const XString&, ClsStringTable&) { return failWithoutContext("ListCerts"); }
bool ClsScMinidriver::GetCert(int, const XString&, ClsCert&) { return failWithoutContext("GetCert"); }
bool ClsScMinidriver::FindCert(const XString&, const XString&, ClsCert&) { return failWithoutContext("FindCert_scm"); }
bool ClsScMinidriver::ImportCert(ClsCert&, int, const XString&, const XString&) {
    return failWithoutContext("ImportCert");
}
bool ClsScMinidriver::DeleteCert(ClsCert&, bool) { return failWithoutContext("DeleteCert"); }
bool ClsScMinidriver::GetCspContainerMap(ClsJsonObject&) { return failWithoutContext("GetCspContainerMap"); }
bool ClsScMinidriver::GenerateKey(int, const XString&, const XString&, int, const XString&) {
    return failWithoutContext("GenerateKey");
}
bool ClsScMinidriver::ImportKey(int, const XString&, ClsPrivateKey&, const XString&) {
    return failWithoutContext("ImportKey");
}
bool ClsScMinidriver::GetContainerKeys(int, ClsPublicKey&, ClsPublicKey&) {
    return failWithoutContext("GetContainerKeys");
}
bool ClsScMinidriver::DeleteKeyContainer(int) { return failWithoutContext("DeleteKeyContainer"); }
bool ClsScMinidriver::PinDeauthenticate(const XString&) { return failWithoutContext("PinDeauthenticate"); }
bool ClsScMinidriver::SignData(int, const XString&, const XString&, ClsBinData&, ClsBinData&) {
    return failWithoutContext("SignData");
}
bool ClsScMinidriver::GetCardProperties(ClsJsonObject&) { return failWithoutContext("GetCardProperties"); }

// 0 is a PIN that was accepted, and -2 says that no card was asked.
constexpr int notAsked = -2;

int ClsScMinidriver::PinAuthenticate(const XString&, const XBurnAfterUsing&) {
    return (failWithoutContext("PinAuthenticate"), notAsked);
}
int ClsScMinidriver::PinAuthenticateHex(const XString&, const XBurnAfterUsing&) {
    return (failWithoutContext("PinAuthenticateHex"), notAsked);
}
int ClsScMinidriver::PinChange(const XString&, const XBurnAfterUsing&, const XBurnAfterUsing&) {
    return (failWithoutContext("PinChange"), notAsked);
}

}  // namespace quarvel
