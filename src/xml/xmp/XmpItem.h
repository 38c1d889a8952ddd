#pragma once

#include <string>
#include <vector>

#include "xml/api/Xml.h"

namespace quarvel {

inline constexpr std::string_view xmpNamespace = "http://ns.adobe.com/xap/1.0/";

// A packet of an image: a document, with marks and blanks around it that let others change it in place.
class _qvXmpItem {
public:
    explicit _qvXmpItem(std::string_view packet) : m_packet(packet) {}
    // A new packet. Later changes of the document count.
    explicit _qvXmpItem(Ref<ClsXml> root) : m_xml(std::move(root)) {}

    // The root of the document, which is read when it is first asked for; none when there is no document.
    ClsXml* parseItemXml(LogBase& log);
    // The packet with its document as it is now.
    bool renderToXmpPacket(std::string& out, LogBase& log) const;

    bool removed = false;
    int place = -1;  // among the packets of the image in its source; none for a new one, or one that is gone from there

private:
    std::string m_packet;  // as it was read
    Ref<ClsXml> m_xml;
};

// The packets that an image is to have, for those who write it: first one for each that it has, then new ones.
struct XmpPackets {
    struct Packet {
        bool removed;
        std::string text;
    };
    std::vector<Packet> present;
    std::vector<std::string> added;
};

}  // namespace quarvel
