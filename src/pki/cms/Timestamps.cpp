#include "pki/cms/Timestamps.h"

#include "core/LogBase.h"
#include "json/api/JsonObject.h"
#include "pki/cms/Cades.h"

namespace quarvel {

bool createUnauthenticatedAttributes(const DataBuffer&, Asn1::Node& out, const _clsCades& options, const _qvIoParams&,
                                     LogBase& log) {
    LogContextExitor context(log, "createUnauthenticatedAttributes");
    out.reset();
    LogNull quiet;
    auto json = makeRef<ClsJsonObject>();
    json->loadJson(options.signingAttributes.getUtf8Sb(), quiet);
    return !json->boolOf("timestampToken.enabled", quiet) || fail(log, "Time stamps can't be checked yet.");
}

}  // namespace quarvel
