#include "http/api/AuthUtil.h"

#include "core/MethodFrame.h"
#include "http/auth/WalmartSignature.h"

namespace quarvel {

bool ClsAuthUtil::WalmartSignature(const XString& requestUrl, const XString& consumerId, const XString& privateKey,
                                   const XString& requestMethod, XString& out) {
    MethodFrame frame(*this, "WalmartSignature");
    StringBuffer json;
    return walmartSignature({requestUrl, consumerId, requestMethod}, privateKey, json, frame.log()) &&
           out.setFromUtf8(json);
}

}  // namespace quarvel
