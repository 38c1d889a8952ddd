#include "xml/xmp/XmpItem.h"

#include "xml/Scan.h"

namespace quarvel {

// The elements that a packet's document may have as its root, the outer ones first.
static constexpr std::string_view rootTags[] = {"x:xmpmeta", "xmp:xmpmeta", "x:xapmeta", "rdf:RDF"};

static constexpr std::string_view newPacketStart = "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?>";
static constexpr std::string_view newPacketEnd = "<?xpacket end='w'?>";

// The document's element in a text, or an empty view.
static std::string_view findDocument(std::string_view text, LogBase& log) {
    for (std::string_view tag : rootTags) {
        std::string start = "<" + std::string(tag), end = "</" + std::string(tag) + ">";
        size_t from = text.find(start);
        while (from != notFound && from + start.size() < text.size() && !isBlank(text[from + start.size()]) &&
               text[from + start.size()] != '>')
            from = text.find(start, from + 1);
        if (from == notFound) continue;
        size_t last = text.rfind(end);
        if (last != notFound && last > from) return text.substr(from, last + end.size() - from);
        log.LogError("Failed to find " + end);
        return {};
    }
    log.LogError("Failed to find start of XMP document");
    return {};
}

ClsXml* _qvXmpItem::parseItemXml(LogBase& log) {
    if (m_xml) return m_xml.get();
    std::string_view document = findDocument(m_packet, log);
    if (document.empty()) {
        if (log.isVerbose()) log.LogData("packet", m_packet);
        return nullptr;
    }
    Ref<ClsXml> xml = ClsXml::createNewCls();
    if (!xml->loadXmlSb(StringBuffer(document), true, log)) return nullptr;
    m_xml = std::move(xml);
    return m_xml.get();
}

bool _qvXmpItem::renderToXmpPacket(std::string& out, LogBase& log) const {
    LogContextExitor context(log, "renderToXmpPacket");
    if (!m_xml) {
        out = m_packet;
        return true;
    }
    StringBuffer emitted;
    m_xml->emitXmlSb(true, emitted, log);
    std::string_view document = findDocument(emitted.view(), log);
    if (document.empty() || (m_packet.empty() && document.starts_with("<rdf:RDF"))) {
        log.LogError("Cannot render XMP packet, XML is missing x:xmpmeta");
        return false;
    }
    if (m_packet.empty()) {
        log.LogInfo("Inserting a new XMP packet...");
        if (log.isVerbose()) log.LogData("xmpXml", document);
        (out = newPacketStart) += document;
        for (int line = 0; line < 40; ++line) out.append(100, ' ') += '\n';
        out += newPacketEnd;
        return true;
    }
    std::string_view packet = m_packet, old = findDocument(packet, log);
    if (old.empty()) {
        log.LogError("Cannot render XMP packet, old XML is missing x:xmpmeta");
        return false;
    }
    size_t start = size_t(old.data() - packet.data());
    ((out = packet.substr(0, start)) += document) += packet.substr(start + old.size());
    return true;
}

}  // namespace quarvel
