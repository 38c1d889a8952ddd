#include "http/api/FeedXml.h"

#include "core/LogBase.h"
#include "io/SysTime.h"
#include "xml/api/Xml.h"

namespace quarvel {

static bool hasElement(ClsXml& xml, LogBase& log) {
    return !xml.tagEqualsUtf8("empty") || fail(log, "The text has no XML element.");
}

Ref<ClsXml> parseFeedXml(TextView text, LogBase& log) {
    auto xml = ClsXml::createNewCls();
    const StringBuffer copy(text);
    return xml->loadXmlSb(copy, true, log) && (copy.contains("<empty") || hasElement(*xml, log)) ? xml : nullptr;
}

bool loadFeedXml(ClsXml& document, TextView text, LogBase& log) {
    const Ref<ClsXml> loaded = parseFeedXml(text, log);
    if (loaded) document.takeTreeFrom(*loaded);
    return bool(loaded);
}

bool loadFeedXmlFile(ClsXml& document, TextView path, LogBase& log) {
    const auto loaded = ClsXml::createNewCls();
    if (!loaded->loadXmlFileUtf8(path, true, log) || !hasElement(*loaded, log)) return false;
    document.takeTreeFrom(*loaded);
    return true;
}

bool getFeedText(ClsXml& parent, TextView tagPath, int index, StringBuffer& out) {
    const Ref<ClsXml> found = parent.getNthChildWithTagUtf8(tagPath, index);
    if (found) found->getHtmlContentSb(out);
    return bool(found);
}

bool readFeedDate(TextView text, QuarvelSysTime& out) {
    StringBuffer trimmed(text);
    trimmed.trim();
    return !trimmed.isEmpty() && out.setFromDateText(trimmed);
}

}  // namespace quarvel
