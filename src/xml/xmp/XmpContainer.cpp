#include "xml/xmp/XmpContainer.h"

#include "core/Ascii.h"
#include "io/FileSys.h"
#include "xml/xmp/Jpeg.h"
#include "xml/xmp/Tiff.h"

namespace quarvel {

static std::string trimmed(TextView text) {
    StringBuffer copy(text);
    copy.trim();
    return std::string(copy.view());
}

static bool endsWithAny(std::string_view text, std::initializer_list<std::string_view> ends) {
    for (std::string_view end : ends)
        if (text.size() >= end.size() && equalIgnoringCase(text.substr(text.size() - end.size()), end)) return true;
    return false;
}

void XmpContainer::clear() {
    m_format = Format::none;
    m_sourceFile.clear();
    m_image.clearWithDeallocate();
    m_items.clear();
    m_numPresent = 0;
}

static bool unrecognized(TextView name, LogBase& log) {
    log.LogError("Unrecognized file type");
    log.LogData("filename", name);
    return false;
}

bool XmpContainer::xmpLoadFile(TextView path, LogBase& log) {
    LogContextExitor context(log, "xmpLoadFile");
    clear();
    std::string name = trimmed(path);
    DataBuffer image;
    if (!image.loadFileUtf8(name, log)) return false;
    Format format = _qvTiff::isTiff(image.bytes()) || endsWithAny(name, {".tif", ".tiff"}) ? Format::tiff
                    : endsWithAny(name, {".jpg", ".jpeg"})                                 ? Format::jpeg
                                                                                           : Format::none;
    if (format == Format::none) return unrecognized(name, log);
    log.LogInfo(format == Format::tiff ? "Loading a TIFF file..." : "Loading a JPEG file...");
    if (!load(format, image, log)) return false;
    m_sourceFile = std::move(name);
    return true;
}

bool XmpContainer::loadFromBuffer(const DataBuffer& image, TextView fileType, LogBase& log) {
    clear();
    std::string type = trimmed(fileType);
    auto is = [&](std::string_view known) { return equalIgnoringCase(type, known); };
    Format format = _qvTiff::isTiff(image.bytes()) || is("tif") || is("tiff") ? Format::tiff
                    : is("jpg") || is("jpeg")                                 ? Format::jpeg
                                                                              : Format::none;
    if (format == Format::none) return unrecognized(type, log);
    m_image.append(image.bytes());
    return load(format, m_image, log);
}

bool XmpContainer::load(Format format, const DataBuffer& image, LogBase& log) {
    std::vector<std::string> packets;
    _qvTiff tiff;
    bool loaded = format == Format::tiff ? tiff.open(image.bytes(), log) && tiff.loadTiff(packets, log)
                                         : loadJpeg(image.bytes(), packets, log);
    for (const std::string& packet : packets) m_items.emplace_back(packet);
    for (_qvXmpItem& item : m_items) item.place = int(m_numPresent++);
    if (loaded) m_format = format;
    return loaded;
}

bool XmpContainer::write(const DataBuffer& image, DataBuffer& out, LogBase& log) {
    out.clear();
    XmpPackets packets;
    packets.present.resize(m_numPresent, {true, {}});
    for (const _qvXmpItem& item : m_items) {
        std::string packet;
        if (item.removed) continue;
        if (!item.renderToXmpPacket(packet, log)) return false;
        if (item.place >= 0)
            packets.present[size_t(item.place)] = {false, std::move(packet)};
        else
            packets.added.push_back(std::move(packet));
    }
    _qvTiff tiff;
    bool written = m_format == Format::tiff ? tiff.open(image.bytes(), log) && tiff.writeTiff(packets, out, log)
                                            : writeJpeg(image.bytes(), packets, out, log);
    if (!written) out.clear();
    return written;
}

bool XmpContainer::writeToBuffer(DataBuffer& out, LogBase& log) {
    if (m_format == Format::none) {
        log.LogError("No image is loaded.");
        return false;
    }
    log.LogDataBool("isTiff", m_format == Format::tiff);
    if (m_sourceFile.empty()) return write(m_image, out, log);
    log.LogData("xmpSourceFile", m_sourceFile);
    DataBuffer image;
    if (image.loadFileUtf8(m_sourceFile, log)) return write(image, out, log);
    log.LogError("Failed to open XMP source file.");
    return false;
}

bool XmpContainer::xmpWriteFileAndClose(TextView path, LogBase& log) {
    LogContextExitor context(log, "xmpWriteFileAndClose");
    const std::string name = trimmed(path);
    DataBuffer out;
    if (!writeToBuffer(out, log) || !FileSys::writeFileDb(name, out, log)) return false;
    if (!m_sourceFile.empty() && FileSys::isSameFile(name, m_sourceFile)) sourceIsRewritten();
    return true;
}

// Removed packets are gone from it, and new ones stand behind the others.
void XmpContainer::sourceIsRewritten() {
    m_numPresent = 0;
    for (_qvXmpItem& item : m_items) item.place = item.removed ? -1 : int(m_numPresent++);
}

_qvXmpItem* XmpContainer::itemAt(int index, LogBase& log) {
    if (index >= 0 && size_t(index) < m_items.size()) return &m_items[size_t(index)];
    log.LogError("No XMP at this index");
    log.LogDataLong("index", index);
    return nullptr;
}

ClsXml* XmpContainer::getXmlAt(int index, LogBase& log) {
    _qvXmpItem* item = itemAt(index, log);
    return item ? item->parseItemXml(log) : nullptr;
}

bool XmpContainer::markRemoved(int index, LogBase& log) {
    LogContextExitor context(log, "markRemoved");
    _qvXmpItem* item = itemAt(index, log);
    if (item) item->removed = true;
    return item;
}

void XmpContainer::markAllRemoved() {
    for (_qvXmpItem& item : m_items) item.removed = true;
}

}  // namespace quarvel
