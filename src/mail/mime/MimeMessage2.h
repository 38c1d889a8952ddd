#pragma once

#include <memory>
#include <vector>

#include "core/DataBuffer.h"
#include "header/ContentType.h"
#include "header/MimeHeader.h"
#include "text/CharsetChoice.h"

namespace quarvel {

class MimeMessage2 {
public:
    using Part = std::unique_ptr<MimeMessage2>;
    bool loadMimeDb(DataBuffer& mime, bool headerIsUtf8, LogBase& log);
    void getMimeText(StringBuffer& out, LogBase& log) const;
    int getNumParts() const { return int(m_parts.size()); }
    MimeMessage2* getPart(int index);
    void addPart(Part part);
    Part detachPart(int index);
    MimeMessage2* findPartById(uint64_t id);
    DataBuffer& getBodyDb() { return m_body; }

private:
    uint64_t m_id = 0;
    _qvCharset m_charset;
    _qvContentType m_type;
    MimeHeader m_header;
    DataBuffer m_body, m_raw;
    std::vector<Part> m_parts;
};

}  // namespace quarvel
