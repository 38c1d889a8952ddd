#pragma once

#include <string>
#include <string_view>

#include "core/LogBase.h"
#include "xmldsig/XmlSigner.h"

namespace quarvel {

// The conventions that one call follows, by its settings and by whose document it signs.
struct SigningProfile {
    SigningProfile(std::string_view document, const XmlSignerSettings& settings, LogBase& log);

    bool sortsAttributes = false;  // by their names as written
    bool isColombiaTax = false, isPeruTax = false;
    bool hasLocalTime = false;  // in XAdES
    bool hasSerialHex = false, isSerialUpperCase = true;
    bool hasCertificateOrder = false;  // of names, else the common name comes first
    int dnNamingMode = 0;
};

// Writes a signature's elements as text, indented or not.
class SignatureWriter {
public:
    std::string out;
    std::string prefix;  // with its ":"
    std::string lineEnd;
    bool isIndented = false;
    bool hasShorthand = true;  // "/>"

    void indent(size_t level) {
        if (isIndented) out.append(lineEnd).append(2 * level, ' ');
    }
    void open(std::string_view name) { out.append("<").append(prefix).append(name); }
    void close(std::string_view name) { out.append("</").append(prefix).append(name).append(">"); }
    void attribute(std::string_view name, std::string_view value);
    void optionalAttribute(std::string_view name, std::string_view value) {
        if (!value.empty()) attribute(name, value);
    }
    void closeEmpty(std::string_view name) {
        if (hasShorthand)
            out += "/>";
        else
            out += '>', close(name);
    }
    // A whole element with text
    void element(std::string_view name, std::string_view escaped) {
        open(name);
        out.append(">").append(escaped);
        close(name);
    }
};

// "<", double quotes, and an "&" that begins no reference
std::string escapeMarkup(std::string_view text);

// Its parts, and their parents in case
bool writeKeyInfo(const XmlSignerSettings& settings, const SigningProfile& profile, SignatureWriter& writer,
                  LogBase& log);
// The names of certificates as the profile has them
std::string nameText(const DistinguishedName& name, const XmlSignerSettings& settings, const SigningProfile& profile);

// Brings XAdES properties up to date: the time, and the certificates' digests and names. Compacts objects.
bool xadesSubstitute(XmlSignerSettings& settings, const SigningProfile& profile, LogBase& log);
// Whether a tree of the text has all of it: one element whose tags match. Around that of a document, other things
// stand.
bool isOneElement(std::string_view text, bool isDocument);
bool compactXml(std::string& text, bool withDeclaration, LogBase& log);

// The identifier of the signature method, and the value
std::string signatureMethodUri(const XmlSignerSettings& settings);
bool signCanonical(const XmlSignerSettings& settings, const SigningProfile& profile, TextView canonical,
                   DataBuffer& signature, LogBase& log);

}  // namespace quarvel
