#pragma once

#include <string>
#include <vector>

#include "core/DataBuffer.h"
#include "xml/xmp/XmpItem.h"

namespace quarvel {

// An image with its XMP packets. The image itself stays in its file until it is written.
class XmpContainer {
public:
    // The image's content tells a TIFF; a JPEG is known by its name, or by the type given with its bytes.
    bool xmpLoadFile(TextView path, LogBase& log);
    bool loadFromBuffer(const DataBuffer& image, TextView fileType, LogBase& log);
    bool xmpWriteFileAndClose(TextView path, LogBase& log);  // which may be that of the image itself
    bool writeToBuffer(DataBuffer& out, LogBase& log);

    // Removed packets keep their place, and can still be read.
    int numItems() const { return int(m_items.size()); }
    ClsXml* getXmlAt(int index, LogBase& log);
    void appendItem(Ref<ClsXml> root) { m_items.emplace_back(std::move(root)); }
    bool markRemoved(int index, LogBase& log);
    void markAllRemoved();

    size_t getHeapSize() const { return m_image.getCapacity(); }

private:
    enum class Format { none, jpeg, tiff };

    void clear();
    bool load(Format format, const DataBuffer& image, LogBase& log);
    bool write(const DataBuffer& image, DataBuffer& out, LogBase& log);
    void sourceIsRewritten();
    _qvXmpItem* itemAt(int index, LogBase& log);

    Format m_format = Format::none;
    std::string m_sourceFile;
    DataBuffer m_image;  // when it came as bytes
    std::vector<_qvXmpItem> m_items;
    size_t m_numPresent = 0;  // packets in the source
};

}  // namespace quarvel
