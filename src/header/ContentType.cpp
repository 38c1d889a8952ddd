#include "header/ContentType.h"

#include <algorithm>
#include <atomic>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "header/ParamPieces.h"
#include "header/ParamString.h"
#include "text/CharsetChoice.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;

std::atomic<bool> noFormatFlowed{false};

std::string_view upTo(std::string_view text, std::string_view set, size_t from) {
    return text.substr(from, std::min(text.find_first_of(set, from), text.size()) - from);
}

void appendParameter(TextView name, const StringBuffer& value, bool quoted, StringBuffer& out) {
    quoted |= value.containsAnyOf(" \t;,=\"\\");
    out.append3(" ", name, quoted ? "=\"" : "=");
    ParamString::appendEscaped(value.view(), out);
    out.append(quoted ? "\";" : ";");
}

}  // namespace

void _qvContentType::setNoFormatFlowed(bool isOff) { noFormatFlowed = isOff; }

void _qvContentType::clear() {
    for (StringBuffer* text :
         {&m_mediaType, &m_name, &m_protocol, &m_micalg, &m_boundary, &m_smimeType, &m_typeParam, &m_reportType})
        text->clear();
    m_params.clearAllParams();
    m_formatFlowed = false;
}

void _qvContentType::parseValue(TextView value, _qvCharset& charset, LogBase& log) {
    clear();
    charset.clear();
    if (value.isNone()) return;
    ParamString protectedText;
    protectedText.setString(value, true);
    std::string_view all = protectedText.view(), type = upTo(all, "; \t\r", 0);
    m_mediaType.append(upTo(protectedText.original(type), "; \t", 0));
    m_mediaType.toLowerCase();

    std::string rest;
    std::vector<size_t> places;  // of what is no blank
    for (size_t i = std::min(all.find_first_not_of("; \t\r\n", type.size()), all.size()); i < all.size(); ++i) {
        if (all[i] == ' ' || all[i] == '\t') continue;
        rest += all[i];
        places.push_back(i);
    }
    const struct {
        std::string_view name;
        StringBuffer& text;
    } lowerCased[] = {{"protocol", m_protocol},
                      {"micalg", m_micalg},
                      {"smime-type", m_smimeType},
                      {"report-type", m_reportType},
                      {"type", m_typeParam}};
    ParamPieces pieces, boundary;
    for (size_t at = 0; at < rest.size();) {
        size_t equals = rest.find('=', at);
        if (equals == npos) break;
        std::string_view name = std::string_view(rest).substr(at, equals - at), marked = upTo(rest, ";", equals + 1);
        at = std::min(rest.find_first_not_of(';', equals + 1 + marked.size()), rest.size());
        // A word without a value before it, and what is left of a folded line.
        name.remove_prefix(std::min(name.find_last_of(";\r\n") + 1, name.size()));
        const std::string text = protectedText.original(marked);

        auto known = std::find_if(std::begin(lowerCased), std::end(lowerCased),
                                  [&](auto& entry) { return equalIgnoringCase(entry.name, name); });
        if (known != std::end(lowerCased)) {
            known->text.setString(text);
            known->text.toLowerCase();
            known->text.trim();
        } else if (equalIgnoringCase(name, "boundary")) {
            // Some mail programs write blanks into it, and no quotes around it.
            if (!m_boundary.isEmpty() || marked.empty()) continue;
            const size_t first = places[equals + 1], last = places[equals + marked.size()];
            m_boundary.setString(protectedText.original(all.substr(first, last + 1 - first)));
        } else if (equalIgnoringCase(name, "name")) {
            m_name.setString(text);
            m_name.trim();
        } else if (equalIgnoringCase(name, "charset")) {
            charset.setByName(text);
        } else if (equalIgnoringCase(name.substr(0, 5), "name*")) {
            pieces.add(name, text);
        } else if (equalIgnoringCase(name.substr(0, 9), "boundary*")) {
            boundary.add(name, text);
        } else if (equalIgnoringCase(name.substr(0, 6), "format") &&
                   equalIgnoringCase(std::string_view(text).substr(0, 6), "flowed")) {
            m_formatFlowed = true;
        } else {
            m_params.addParam(name, text, true);
        }
    }
    if (m_boundary.isEmpty()) boundary.decode(m_boundary, log);
    while (m_boundary.endsWith(" ")) m_boundary.shorten(1);  // none ends so (RFC 2046, 5.1.1)
    if (pieces.isEmpty()) return;
    pieces.decode(m_name, log);
    m_name.trim();
}

void _qvContentType::buildValue(StringBuffer& out, const _qvCharset& given, bool usAsciiDefault,
                                bool charsetOnlyForText) const {
    StringBuffer text(m_mediaType);
    _qvCharset charset(given);
    if (usAsciiDefault && charset.getCodePage() == 0 && m_mediaType.beginsWithNoCase("text") &&
        !m_mediaType.containsNoCase("rfc822-headers"))
        charset.setByName("us-ascii");
    bool isText = m_mediaType.beginsWith("text") || m_mediaType.beginsWith("message") ||
                  m_typeParam.beginsWith("text") || m_mediaType.contains("multipart/signed");
    if (charset.getCodePage() != 0 && (isText || !charsetOnlyForText)) text.append2("; charset=", charset.getName());
    text.appendChar(';');

    auto append = [&](TextView name, const StringBuffer& value, bool quoted = true) {
        if (!value.isEmpty()) appendParameter(name, value, quoted, text);
    };
    if (!m_mediaType.contains("multipart")) append("type", m_typeParam);
    if (m_mediaType.equals("multipart/report")) append("report-type", m_reportType);
    append("boundary", m_boundary);
    append("name", m_name);
    append("protocol", m_protocol);
    append("micalg", m_micalg, false);
    append("smime-type", m_smimeType, false);
    if (m_formatFlowed && !noFormatFlowed && m_mediaType.equalsNoCase("text/plain") && !text.contains("flowed"))
        text.append(" format=flowed;");
    for (const StringPair& param : m_params) appendParameter(param.getKeySb(), param.getValueSb(), true, text);

    text.trim();
    if (text.endsWith(";")) text.shorten(1);
    text.trim();
    out.appendSb(text);
}

}  // namespace quarvel
