#include "tokens/api/KeyContainer.h"

#include "core/MethodFrame.h"
#include "crypto/random/Random.h"
#include "json/api/JsonObject.h"

namespace quarvel {

bool ClsKeyContainer::failWithoutProvider(TextView method, const XString& storageProvider) {
    MethodFrame frame(*this, method);
    frame.log().LogDataX("storageProvider", storageProvider);
    return frame.finish(fail(frame.log(), "Storage provider does not exist."));
}

bool ClsKeyContainer::GetStorageProviders(ClsJsonObject& json) {
    MethodFrame frame(*this, "GetStorageProviders");
    json.clearJson();
    return frame.finish(true);
}

bool ClsKeyContainer::GetKeys(const XString& storageProvider, ClsJsonObject& json) {
    json.clearJson();
    return failWithoutProvider("GetKeys", storageProvider);
}

bool ClsKeyContainer::ExportKey(const XString&, const XString& storageProvider, bool, ClsPrivateKey&) {
    return failWithoutProvider("ExportKey", storageProvider);
}

bool ClsKeyContainer::ImportKey(const XString&, const XString& storageProvider, bool, bool, ClsPrivateKey&) {
    return failWithoutProvider("ImportKey", storageProvider);
}

bool ClsKeyContainer::DeleteKey(const XString&, const XString& storageProvider) {
    return failWithoutProvider("DeleteKey", storageProvider);
}

bool ClsKeyContainer::GenerateUuid(XString& out) {
    MethodFrame frame(*this, "GenerateUuid");
    out.setFromUtf8("{");
    return frame.finish(generateUuid(out.getUtf8SbRw()) && out.appendUtf8("}"));
}

}  // namespace quarvel
