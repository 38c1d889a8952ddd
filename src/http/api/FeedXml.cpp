#include "http/api/FeedXml.h"

#include "core/LogBase.h"
#include "io/SysTime.h"
#include "xml/api/Xml.h"

namespace quarvel {

Ref<ClsXml> parseFeedXml(TextView text, LogBase& log) {
    auto xml = ClsXml::createNewCls();
    const StringBuffer copy(text);
    if (!xml->loadXmlSb(copy, true, log)) return nullptr;
    if (xml->tagEqualsUtf8("empty") && !copy.contains("<empty")) {
        log.LogError("The text has no XML element.");
        return nullptr;
    }
    return xml;
}

bool loadFeedXml(ClsXml& document, TextView text, LogBase& log) {
    const Ref<ClsXml> loaded = parseFeedXml(text, log);
    if (loaded) document.takeTreeFrom(*loaded);
    return bool(loaded);
}

bool readFeedDate(TextView text, QuarvelSysTime& out) {
    StringBuffer trimmed(text);
    trimmed.trim();
    return !trimmed.isEmpty() && out.setFromDateText(false, trimmed);
}

}  // namespace quarvel
