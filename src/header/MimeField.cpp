/*
 * Turns raw header text into a name and a UTF-8 value with the flags that the writing of the field
 * relies on. Both mfSetContents and mfSetContentsSb store the two texts and then run
 * setMfPostProcess, which looks the name up in a table of traits and by them decodes, unfolds and
 * trims the value. setValue skips that step and only keeps line breaks in order. The logging
 * functions send values through maskedValue, so that keys, cookies and credentials are replaced by
 * asterisks.
 */
#include "header/MimeField.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "header/HeaderCodePage.h"
#include "header/ParamString.h"
#include "text/ContentCoding.h"
#include "text/UrlObject.h"

namespace quarvel {

namespace {

constexpr auto npos = std::string_view::npos;
// The length is given because the zero byte in the literal would otherwise end the view.
constexpr std::string_view blanks = " \t\r\n", lineControls("\r\n\0", 3);

// What a field's name says of its value.
enum Trait : unsigned {
    isAddressField = 1,
    hasParameters = 2,
    isSpaced = 4,    // programs may have laid it out with blanks that mean nothing
    isVerbatim = 8,  // neither folded nor encoded
    isOneLine = 16,  // never folded
    isUrl = 32,
};

constexpr struct {
    std::string_view name;
    unsigned traits;
} knownFields[] = {
    {"to", isAddressField},
    {"from", isAddressField},
    {"cc", isAddressField},
    {"bcc", isAddressField},
    {"sender", isAddressField},
    {"reply-to", isAddressField},
    {"return-path", isAddressField},
    {"resent-from", isAddressField},
    {"resent-to", isAddressField},
    {"resent-cc", isAddressField},
    {"resent-bcc", isAddressField},
    {"qvx-bounce-address", isAddressField},
    {"content-type", hasParameters},
    {"content-disposition", hasParameters},
    {"content-location", isUrl},
    {"content-transfer-encoding", isVerbatim},
    {"received", isVerbatim | isSpaced},
    {"dkim-signature", isSpaced},
    {"domainkey-signature", isSpaced},
    {"user-agent", isOneLine},
};

bool hasLineControls(const StringBuffer& text) {
    bool found = false;
    for (char c : text.view()) found |= c == '\r' || c == '\n' || c == 0;
    return found;
}

void removeLineControls(StringBuffer& text) {
    for (char c : lineControls) text.removeCharOccurrences(uint8_t(c));
}

unsigned traitsOf(std::string_view name) {
    for (auto& field : knownFields)
        if (equalIgnoringCase(field.name, name)) return field.traits;
    return 0;
}

// Text of blanks alone gives an empty view. Without the test, substr would throw for an offset of
// npos.
std::string_view trimmed(std::string_view text) {
    size_t from = text.find_first_not_of(blanks);
    return from == npos ? std::string_view() : text.substr(from, text.find_last_not_of(blanks) + 1 - from);
}

// name*0="=?...?="; name*1="=?...?=" becomes name="=?...?==?...?=".
void joinEncodedPieces(std::string_view name, std::string& value) {
    constexpr int mostPieces = 100;
    // Pieces are looked for behind the first semicolon, so a value without one has no parameters
    // and stays as it is.
    size_t first = value.find(';'), joinedAt = npos;
    if (first == npos) return;
    std::string joined;
    for (int i = 0; i < mostPieces; ++i) {
        std::string start = std::string(name) + '*' + std::to_string(i) + "=\"";
        size_t from = findIgnoringCase(value, start, first + 1), text = from + start.size();
        size_t end = from == npos ? npos : value.find('"', text);
        // The first number that is absent, or a piece without a closing quote, ends the search;
        // later numbers stay in the value.
        if (end == npos) break;
        joined.append(value, text, end - text);
        // The piece goes with both its quotes, but its semicolon stays. From "attachment;
        // filename*0="A"; filename*1="B"" the first round leaves "attachment; ; filename*1="B"",
        // and the joined text is later inserted at offset 12, before the second semicolon.
        value.erase(from, end + 1 - from);
        if (i == 0)
            joinedAt = from;
        else if (from < joinedAt)
            joinedAt -= std::min(joinedAt - from, end + 1 - from);  // the piece may have held the first one
    }
    if (joinedAt == npos) return;
    if (value.compare(joinedAt, 2, " ;") == 0) value.erase(joinedAt, 1);
    value.insert(joinedAt, std::string(name) + "=\"" + joined + '"');
}

void appendDecoded(std::string_view text, StringBuffer& out, LogBase& log) {
    StringBuffer part(text);
    ContentCoding::QB_DecodeToUtf8(part, log);
    out.appendSb(part);
}

void appendDecodedInQuotes(std::string_view text, StringBuffer& out, LogBase& log) {
    StringBuffer part(text);
    ContentCoding::QB_DecodeToUtf8(part, log);
    ParamString::appendEscaped(part.view(), out);
}

// Text between quoted strings. A value that begins with words gets quotes: filename==?utf-8?Q?a=3B_b?=
void decodeUnquoted(std::string_view text, StringBuffer& out, LogBase& log) {
    // A "=?" behind the last "?=" cannot begin a whole word, so the loop ends there. It also ends
    // when find returns npos, which is not less than lastEnd.
    const size_t lastEnd = text.rfind("?=");
    size_t done = 0;
    for (size_t at = 0; lastEnd != npos && (at = text.find("=?", at)) < lastEnd;) {
        // Words get quotes where the last character before them that isn't blank is "=". Others
        // are left for appendDecoded, which takes all text since done in one piece.
        size_t before = at == 0 ? npos : text.find_last_not_of(blanks, at - 1);
        size_t words = before != npos && text[before] == '=' ? ContentCoding::encodedWordsAtStart(text.substr(at)) : 0;
        if (words == 0) {
            at += 2;
            continue;
        }
        // The quotes reach to the next semicolon behind the words, so text that trails them lands
        // inside too. In the example above the words start at offset 9, right after "filename=",
        // and the semicolon decoded from =3B ends up within quotes, where it separates nothing.
        size_t end = std::min(text.find(';', at + words), text.size());
        appendDecoded(text.substr(done, at - done), out, log);
        out.appendChar('"');
        appendDecodedInQuotes(trimmed(text.substr(at, end - at)), out, log);
        out.appendChar('"');
        at = done = end;
    }
    appendDecoded(text.substr(done), out, log);
}

// Decodes the words of a value with parameters. What they hold cannot leave the quotes in which they stand.
void decodeParameters(StringBuffer& value, LogBase& log) {
    // The views point into value, so the result is gathered in out and value is replaced at the
    // very end.
    std::string_view all = value.view();
    StringBuffer out;
    for (size_t at = 0; at < all.size();) {
        size_t open = std::min(all.find('"', at), all.size()), close = open + 1;
        decodeUnquoted(all.substr(at, open - at), out, log);
        if (open == all.size()) break;
        while (close < all.size() && all[close] != '"') close += all[close] == '\\' ? 2 : 1;
        // A backslash as last character makes the scan step past the end, which this undoes before
        // substr uses the offset.
        close = std::min(close, all.size());
        std::string_view quoted = all.substr(open + 1, close - open - 1);
        out.appendChar('"');
        // A string without encoded words is copied as it stands, with the backslashes it already
        // has; escaping it again would double them.
        if (hasEncodedWordMark(quoted))
            appendDecodedInQuotes(quoted, out, log);
        else
            out.append(quoted);
        // A string that was never closed stays open, and the next offset then lies past the end
        // and stops the loop.
        if (close < all.size()) out.appendChar('"');
        at = close + 1;
    }
    value.takeSb(out);
}

// A line break and the blanks around it become a break and one blank.
void refold(StringBuffer& value) {
    // "a, \r\n\t b" becomes "a,\r\n b". Several breaks in a row, or a zero byte, make one break,
    // so no blank line that would end the header can arise.
    std::string_view all = value.view();
    StringBuffer out;
    for (size_t at = 0; at < all.size();) {
        size_t end = all.find_first_of(lineControls, at);
        std::string_view line = all.substr(at, end - at);
        // For a line of blanks alone find_last_not_of gives npos, and adding 1 wraps to 0, so
        // nothing is appended.
        out.append(line.substr(0, line.find_last_not_of(" \t") + 1));
        if (end == npos) break;
        at = std::min(all.find_first_not_of(std::string_view(" \t\r\n\0", 5), end), all.size());
        out.append("\r\n ");
    }
    value.takeSb(out);
}

// Services call the fields for their keys as they like: X-Api-Key, X-Auth-Token.
bool isSecretField(std::string_view name) {
    // The ending needs no hyphen before it, but the name must be longer than the ending:
    // "X-Api-Key" matches, a bare "key" does not.
    for (std::string_view end : {"key", "token", "secret", "password"})
        if (name.size() > end.size() && equalIgnoringCase(name.substr(name.size() - end.size()), end)) return true;
    return equalIgnoringCase(name, "cookie") || equalIgnoringCase(name, "set-cookie") ||
           equalIgnoringCase(name, "set-cookie2");
}
bool isCredentialField(std::string_view name) {
    return equalIgnoringCase(name, "authorization") || equalIgnoringCase(name, "proxy-authorization");
}

// "Basic", "AWS4-HMAC-SHA256"
bool isScheme(std::string_view word) {
    // The limit and the narrow set of characters keep a piece of a secret that happens to hold a
    // blank from being logged as a scheme.
    constexpr size_t longestScheme = 24;
    return !word.empty() && word.size() <= longestScheme && std::all_of(word.begin(), word.end(), [](char c) {
        return (asciiLower(uint8_t(c)) >= 'a' && asciiLower(uint8_t(c)) <= 'z') || (c >= '0' && c <= '9') || c == '-';
    });
}

}  // namespace

// The name is trimmed here, the value at the end of setMfPostProcess, after decoding may have
// brought new blanks to its ends.
void MimeField::mfSetContents(TextView name, TextView value, const MimeControl& control, LogBase& log) {
    // Either text may be this field's own.
    StringBuffer newName(trimmed(name)), newValue(value);
    m_mfName.takeSb(newName);
    m_value.takeSb(newValue);
    setMfPostProcess(control, log);
    if (log.isVerbose()) logField(log);
}

// Splits at the first colon: "Subject: a: b" has the value "a: b". Without a colon or a name it
// returns before the field is touched.
bool MimeField::mfSetContentsSb(TextView line, const MimeControl& control, LogBase& log) {
    std::string_view all = line;
    size_t colon = all.find(':');
    std::string_view name = colon == npos ? std::string_view() : trimmed(all.substr(0, colon));
    if (name.empty()) return false;
    StringBuffer newName(name), newValue(trimmed(all.substr(colon + 1)));
    m_mfName.takeSb(newName);
    m_value.takeSb(newValue);
    setMfPostProcess(control, log);
    // A name made of zero bytes passes the test above and is emptied by setMfPostProcess, so it is
    // tested again. By then the field has been changed.
    return !m_mfName.isEmpty();
}

// Encoded words are not decoded and kind and flags stay. Line breaks are still refolded or
// removed, because a raw one would let the value begin a header line of its own.
void MimeField::setValue(TextView value) {
    StringBuffer newValue(value);
    m_value.takeSb(newValue);
    if (!hasLineControls(m_value)) return;
    if (m_fieldKind == addresses)
        refold(m_value);
    else
        removeLineControls(m_value);
}

// The order matters: the name is cleaned before its traits are looked up, and the value is decoded
// before it is searched for line breaks.
void MimeField::setMfPostProcess(const MimeControl& control, LogBase& log) {
    if (hasLineControls(m_mfName)) {
        removeLineControls(m_mfName);
        m_mfName.trim();
    }
    // "My Header" becomes "My-Header", and the traits are looked up by that name.
    if (m_mfName.containsAnyOf(" <>\"'"))
        for (char c : std::string_view(" <>\"'")) m_mfName.replaceChar(uint8_t(c), '-');

    m_allowFolding = m_allowEncoding = !control.m_httpMode;
    unsigned traits = traitsOf(m_mfName.view());
    bool isAddresses = !control.m_httpMode && traits & isAddressField;

    if (hasEncodedWordMark(m_value.view())) {
        // In HTTP mode this switches encoding on again for a value that came encoded; elsewhere it
        // is on already.
        m_allowEncoding = true;
        if (!isAddresses) {
            if (m_value.containsNoCase("name*0=")) {
                LogContextExitor context(log, "combineStarQB");
                std::string value(m_value.view());
                // "name*0=" is also found within "filename*0=", so the longer name is tried first.
                joinEncodedPieces(m_value.containsNoCase("filename*0=") ? "filename" : "name", value);
                m_value.setString(value);
            }
            if (traits & hasParameters)
                decodeParameters(m_value, log);
            else
                ContentCoding::QB_DecodeToUtf8(m_value, log);
        }
    }
    // In HTTP mode each field is plain text, whatever its traits, though the parameters of its
    // value were decoded above.
    m_fieldKind = isAddresses ? addresses : !control.m_httpMode && traits & hasParameters ? attributes : text;
    // Tested after decoding, since an encoded word can hold a line break of its own.
    bool hasBreaks = hasLineControls(m_value);
    if (hasBreaks && isAddresses) {
        m_value.trim();
        refold(m_value);
    } else if (hasBreaks) {
        removeLineControls(m_value);
        if (log.isVerbose()) log.LogData("unfoldedMimeHeader", maskedValue(m_mfName, m_value));
    }
    if (control.m_emailMode && traits & isSpaced) m_value.collapseWhitespace();
    // In HTTP mode without encoded words both flags are off already and the tabs stay.
    if (m_allowEncoding && traits & isVerbatim) {
        m_allowFolding = m_allowEncoding = false;
        m_value.replaceChar('\t', ' ');
    }
    m_isUrl = !control.m_httpMode && traits & isUrl;
    if (!control.m_httpMode && traits & (hasParameters | isUrl)) m_value.replaceChar('\t', ' ');
    if (traits & isOneLine) m_allowFolding = false;
    m_value.trim();
}

bool MimeField::holdsSecret(TextView name) { return isSecretField(trimmed(name)) || isCredentialField(trimmed(name)); }

std::string MimeField::maskedValue(TextView fieldName, TextView fieldValue) {
    std::string_view name = trimmed(fieldName), value = fieldValue;
    if (isSecretField(name)) return "***";
    if (equalIgnoringCase(name, "Location")) {
        // Leading blanks are kept, so that logLine can tell by comparison whether anything was
        // masked.
        const size_t start = std::min(value.find_first_not_of(blanks), value.size());
        return std::string(value.substr(0, start)) + QuarvelUrl::forLog(value.substr(start));
    }
    if (!isCredentialField(name)) return std::string(value);
    value = trimmed(value);
    // "Basic abc" is logged as "Basic ***", while "abc" alone gives "***".
    size_t end = value.find_first_of(blanks);
    // A word alone is the secret itself.
    return end != npos && isScheme(value.substr(0, end)) ? std::string(value.substr(0, end)) + " ***" : "***";
}

void MimeField::logField(TextView name, TextView value, LogBase& log) {
    log.LogData("mf_name", name);
    log.LogData("mf_value", maskedValue(name, value));
}

void MimeField::logLine(TextView tag, TextView line, LogBase& log) {
    std::string_view all = line;
    size_t colon = all.find(':');
    std::string_view name = all.substr(0, colon), value = colon == npos ? std::string_view() : all.substr(colon + 1);
    std::string masked = maskedValue(name, value);
    // An unmasked line is logged exactly as it came; otherwise it is built anew from the name and
    // the masked value.
    log.LogData(tag, masked == value ? std::string(all) : std::string(name) + ": " + masked);
}

}  // namespace quarvel
