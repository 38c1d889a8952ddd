/*
 * Reads a Content-Type value into separate fields and writes one from them. Parsing clears the
 * object and the caller's charset, cuts a protected copy of the text at semicolons and equals
 * signs, and turns each piece back with original() on the same ParamString. Parameters without a
 * field of their own go to m_params. Writing puts the known parameters in a fixed order and those
 * of m_params last; one switch, shared by the whole process, can keep format=flowed out.
 */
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

// Atomic, so that one thread may set it while another builds a value.
std::atomic<bool> noFormatFlowed{false};

constexpr std::string_view blanks = " \t";

std::string_view upTo(std::string_view text, std::string_view set) {
    // npos is larger than any size, so a text with none of the characters comes back whole.
    return text.substr(0, std::min(text.find_first_of(set), text.size()));
}

std::string withoutBlanks(std::string_view text) {
    std::string rest(text);
    std::erase_if(rest, [](char c) { return blanks.find(c) != npos; });
    return rest;
}

void appendParameter(TextView name, const StringBuffer& value, bool quoted, StringBuffer& out) {
    // Quotes are added where the value needs them, even if the caller wants none: micalg=sha-256
    // stays bare, but a list with a comma gets quotes.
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
    std::string_view rest = protectedText.view(), type = upTo(rest, "; \t\r");
    // The rest begins with the separator. In "text/html; charset=x" the first parameter is
    // therefore the empty text before ";", which has no "=" and is passed over.
    rest.remove_prefix(type.size());
    // Cut a second time, since original() may bring back characters that end the type.
    m_mediaType.append(upTo(protectedText.original(type), "; \t"));
    m_mediaType.toLowerCase();

    const struct {
        std::string_view name;
        StringBuffer& text;
    } lowerCased[] = {{"protocol", m_protocol},
                      {"micalg", m_micalg},
                      {"smime-type", m_smimeType},
                      {"report-type", m_reportType},
                      {"type", m_typeParam}};
    ParamPieces pieces, boundary;
    while (!rest.empty()) {
        const std::string_view parameter = upTo(rest, ";");
        // The last parameter has no semicolon after it, and removing more than is there would be
        // undefined.
        rest.remove_prefix(std::min(parameter.size() + 1, rest.size()));
        const size_t equals = parameter.find('=');
        if (equals == npos) continue;
        std::string_view written = parameter.substr(equals + 1);
        std::string name = withoutBlanks(parameter.substr(0, equals));
        // "\r\ncharset" becomes "charset". Without a line break, npos + 1 is 0 and nothing is
        // erased.
        name.erase(0, name.find_last_of("\r\n") + 1);  // what is left of a folded line
        // Blanks must go before original() runs, or those it restores would be lost as well.
        const std::string text = protectedText.original(withoutBlanks(written));

        auto known = std::find_if(std::begin(lowerCased), std::end(lowerCased),
                                  [&](auto& entry) { return equalIgnoringCase(entry.name, name); });
        if (known != std::end(lowerCased)) {
            known->text.setString(text);
            // buildValue compares m_typeParam with "text" in lower case.
            known->text.toLowerCase();
            known->text.trim();
        } else if (equalIgnoringCase(name, "boundary")) {
            // Some mail programs write blanks into it, and no quotes around it.
            written.remove_prefix(std::min(written.find_first_not_of(blanks), written.size()));
            // Cut from the written form, so that inner blanks stay: " a b " gives "a b". The first
            // boundary that isn't empty counts, whereas a later name or protocol replaces an
            // earlier one.
            if (m_boundary.isEmpty())
                m_boundary.setString(protectedText.original(written.substr(0, written.find_last_not_of(blanks) + 1)));
        } else if (equalIgnoringCase(name, "name")) {
            m_name.setString(text);
            m_name.trim();
        } else if (equalIgnoringCase(name, "charset")) {
            if (!text.empty()) charset.setByName(text);  // some scripts have none to name
        } else if (equalIgnoringCase(name.substr(0, 5), "name*")) {
            // Pieces such as "name*0" and "name*1" can be joined only after the last parameter has
            // been read.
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
    // A plain boundary wins over one in pieces.
    if (m_boundary.isEmpty()) boundary.decode(m_boundary, log);
    while (m_boundary.endsWith(" ")) m_boundary.shorten(1);  // none ends so (RFC 2046, 5.1.1)
    if (pieces.isEmpty()) return;
    pieces.decode(m_name, log);
    m_name.trim();
}

void _qvContentType::buildValue(StringBuffer& out, const _qvCharset& given, bool usAsciiDefault,
                                bool charsetOnlyForText) const {
    StringBuffer text(m_mediaType);
    // A copy, so that the us-ascii default doesn't reach the caller's object.
    _qvCharset charset(given);
    if (usAsciiDefault && charset.getCodePage() == 0 && m_mediaType.beginsWithNoCase("text") &&
        !m_mediaType.containsNoCase("rfc822-headers"))
        charset.setByName("us-ascii");
    // A multipart/related value with type="text/html" counts as text through m_typeParam.
    bool isText = m_mediaType.beginsWith("text") || m_mediaType.beginsWith("message") ||
                  m_typeParam.beginsWith("text") || m_mediaType.contains("multipart/signed");
    if (charset.getCodePage() != 0 && (isText || !charsetOnlyForText)) text.append2("; charset=", charset.getName());
    // Each parameter brings a blank before it and a semicolon after it, so the text must end in
    // ";" at every step. The last one is taken off at the end.
    text.appendChar(';');

    auto append = [&](TextView name, const StringBuffer& value, bool quoted = true) {
        if (!value.isEmpty()) appendParameter(name, value, quoted, text);
    };
    // In multipart types this parameter only helps to decide about the charset above; it isn't
    // written.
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
