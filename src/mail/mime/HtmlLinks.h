#pragma once

#include "core/PtrArray.h"

namespace quarvel {

// Finds out where the links of an HTML mail lead, however they are written.
class _qvHtml {
public:
    void setHtml(TextView html) { m_html.setString(html); }
    const StringBuffer& getHtml() const { return m_html; }

    void removeDeclarations();  // comments, too
    // Writes links plainly that hide behind escapes. Declarations go.
    void decodeAnchorTags();
    // Appends "http://host" or "https://host" for each link.
    void collectLinkDomains(ExtPtrArraySb& domains) const;
    static void decodeUrlText(StringBuffer& text);

private:
    StringBuffer m_html;
};

}  // namespace quarvel
