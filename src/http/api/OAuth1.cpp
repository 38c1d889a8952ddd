#include "http/api/OAuth1.h"

#include "core/MethodFrame.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

ClsOAuth1::ClsOAuth1() {
    m_params.change([](OAuth1Params& params) {
        params.method.setString("GET");
        params.version.setString("1.0");
        params.signatureMethod.setString("HMAC-SHA1");
    });
}

bool ClsOAuth1::AddParam(const XString& name, const XString& value) {
    MethodFrame frame(*this, "AddParam");
    return frame.finish(use([&](OAuth1Params& params) { return params.extraParams.addParam(name, value, false); }));
}

bool ClsOAuth1::RemoveParam(const XString& name) {
    MethodFrame frame(*this, "RemoveParam");
    return frame.finish(use([&](OAuth1Params& params) {
        return params.extraParams.findParam(name) >= 0 && params.extraParams.removeParam(name, true);
    }));
}

bool ClsOAuth1::GenNonce(int numBytes) {
    MethodFrame frame(*this, "GenNonce", MethodFrame::brief);
    return use([&](OAuth1Params& params) { return params.genNonce(numBytes, frame.log()); });
}

bool ClsOAuth1::GenTimestamp() {
    MethodFrame frame(*this, "GenTimestamp", MethodFrame::brief);
    return use([](OAuth1Params& params) { return params.genTimestamp(); });
}

bool ClsOAuth1::Generate() {
    MethodFrame frame(*this, "Generate");
    return frame.finish(use([&](OAuth1Params& params) { return params.oauth1_generate(frame.log()); }));
}

bool ClsOAuth1::SetRsaKey(ClsPrivateKey& key) {
    MethodFrame frame(*this, "SetRsaKey");
    DataBuffer der;
    der.setSecure(true);
    const bool success = key.getPrivateKeyDer(der, frame.log());
    use([&](OAuth1Params& params) { params.rsaKeyDer.takeDb(der); });
    return frame.finish(success);
}

}  // namespace quarvel
