#include "pki/cms/Cades.h"

#include "json/api/JsonObject.h"

namespace quarvel {

void _clsCades::put_CmsOptions(const XString& json) {
    LogNull log;
    StringBuffer text(json.getUtf8Sb());
    text.trim();
    auto options = makeRef<ClsJsonObject>();
    m_optionsJson.clear();
    if (!text.isEmpty()) {
        options->loadJson(text, log);
        options->put_EmitCompact(false);
        options->emitToSb(m_optionsJson.getUtf8SbRw(), log);
    }
    auto isTrue = [&](TextView name) {
        return options->TypeAt(options->indexOfMember(name)) == int(JsonType::boolean) && options->boolOf(name, log);
    };
    m_constructedOctets = isTrue("ConstructedOctets");
    m_canonicalizeItida = isTrue("CanonicalizeITIDA");
    m_digestData = isTrue("DigestData");
    m_validateTimestampTokens = isTrue("ValidateTimestampTokens");
    m_omitAlgorithmIdNull = isTrue("OmitAlgorithmIdNull");
}

bool _clsCades::getIncludeAlgIdNull(const LogBase& log) const {
    return !m_omitAlgorithmIdNull && !log.hasOption("OmitAlgorithmIdNull");
}

}  // namespace quarvel
