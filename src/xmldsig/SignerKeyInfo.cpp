/*
 * Writes the KeyInfo element of a signature and formats the names of certificates. writeKeyInfo
 * sets up a KeyInfoWriter for one call, whose write() picks one kind of content by keyInfoType and
 * puts it between the tags. The helpers append directly to the shared writer's text, so what they
 * wrote before a failure has to be taken back there. nameText also serves signCanonical, which
 * logs the signer's name in the same form.
 */
#include "text/ContentCoding.h"
#include "xmldsig/SigningProfile.h"

namespace quarvel {

namespace {

// Holds references only, so the settings, profile, writer and log must outlive it.
class KeyInfoWriter {
public:
    KeyInfoWriter(const XmlSignerSettings& settings, const SigningProfile& profile, SignatureWriter& writer,
                  LogBase& log)
        : m_settings(settings), m_profile(profile), m_writer(writer), m_log(log) {}

    bool write() {
        const StringBuffer type(m_settings.keyInfoType);
        const auto is = [&](const char* name) { return type.equalsNoCase(name); };
        // No type or "None" is a success that writes nothing. Types are compared whole, in any
        // case.
        if (type.isEmpty() || is("None")) return true;
        // An HMAC key is a secret with no public value to show, so the element is left out and the
        // call succeeds. With neither key it fails. After this check the private key can be
        // dereferenced below.
        if (is("KeyValue") && !m_settings.privateKey)
            return !m_settings.hmacKey.isEmpty() || fail(m_log, "No private key.");
        // Taken before the indentation, so that the resize below removes the line break and the
        // open tag along with any partial content.
        const size_t start = m_writer.out.size();
        m_writer.indent(1);
        m_writer.open("KeyInfo");
        m_writer.optionalAttribute("Id", m_settings.keyInfoId);
        m_writer.out += '>';
        const bool written = is("KeyValue")            ? keyValue(*m_settings.privateKey)
                             : is("KeyName")           ? keyName()
                             : is("Custom")            ? custom()
                             : is("X509Data")          ? x509Data(false)
                             : is("X509Data+KeyValue") ? x509Data(true)
                                                       : unknown();
        m_writer.indent(1);
        m_writer.close("KeyInfo");
        if (!written) m_writer.out.resize(start);
        return written;
    }

private:
    bool unknown() {
        m_log.LogError("Unrecognized KeyInfoType");
        m_log.LogData("keyInfoType", m_settings.keyInfoType);
        return false;
    }

    bool keyName() {
        if (m_settings.keyInfoKeyName.empty())
            return fail(m_log, "The KeyInfoKeyName property needs to be set if the KeyInfoType equals \"KeyName\"");
        m_writer.indent(2);
        // element() puts its text in unchanged, so escaping is up to the caller.
        m_writer.element("KeyName", escapeMarkup(m_settings.keyInfoKeyName));
        return true;
    }

    bool custom() {
        StringBuffer text(m_settings.customKeyInfoXml);
        text.trim();
        if (text.isEmpty())
            return fail(m_log, "The CustomKeyInfoXml property needs to be set if the KeyInfoType equals \"Custom\"");
        // An XML declaration may stand only at the start of a document, so it is cut off before
        // the text goes inside KeyInfo. If its "?>" is missing, the text stays whole. The second
        // trim removes the line break that usually follows the declaration. The rest is markup and
        // is not escaped.
        const size_t end = text.beginsWithNoCase("<?xml ") ? text.view().find("?>") : std::string_view::npos;
        if (end != std::string_view::npos) text.setString(std::string(text.view().substr(end + 2)));
        text.trim();
        m_writer.out += text.view();
        return true;
    }

    // The elements of a key are in the signature's namespace, save those of EC keys, which have one of their own.
    bool keyValue(const _qvPublicKey& key) {
        StringBuffer text;
        bool done = false;
        if (const rsa_key* rsa = key.rsaKey())
            done = rsa->toRsaPublicKeyXml(text, m_log);
        else if (const dsa_key* dsa = key.dsaKey())
            done = dsaKeyToXml(*dsa, true, text, m_log);
        else if (const _qvEccKey* ecc = key.eccKey())
            done = ecc->toEccPublicKeyXmlDSig(text, m_log);
        // Also the way out for a key of none of the three kinds; nothing has been written yet.
        if (!done) return false;
        if (!key.isEcc()) {
            // Dropping all blanks works only for tags without attributes, since it would join a
            // name to its first attribute. EC keys, which carry a namespace of their own, are left
            // as they are.
            for (const char* blank : {" ", "\t", "\r", "\n"}) text.replaceAllOccurrences(blank, "");
            // Closing tags are masked first so that the next step meets only opening ones. With
            // prefix "ds:", "<P>AQ</P>" becomes "<P>AQ@/P>", then "<ds:P>AQ@/P>" and at last
            // "<ds:P>AQ</ds:P>". "@" does not occur in base64, so no value is touched.
            text.replaceAllOccurrences("</", "@/");
            text.replaceAllOccurrences("<", '<' + m_writer.prefix);
            text.replaceAllOccurrences("@/", "</" + m_writer.prefix);
        }
        m_writer.indent(2);
        m_writer.open("KeyValue");
        m_writer.out += '>';
        m_writer.indent(3);
        m_writer.out += text.view();
        m_writer.indent(2);
        m_writer.close("KeyValue");
        return true;
    }

    void certificate(const Certificate& certificate) {
        StringBuffer text;
        DataBuffer der;
        certificate.getDer(der);
        der.encodeDB(m_settings.has("Base64CrEntity") ? "base64_crEntity" : "base64", text);
        m_writer.indent(3);
        m_writer.element("X509Certificate", text.view());
    }

    bool x509Data(bool withKeyValue) {
        if (!m_settings.certificate)
            return fail(m_log, "The SetX509Cert method needs to be called to provide a certificate for the KeyInfo.");
        const Certificate& signer = *m_settings.certificate;
        _qvPublicKey key;
        // The value comes from the certificate's public key, so no private key is needed here. It
        // becomes a sibling in front of X509Data, and if it can't be made, X509Data is written all
        // the same.
        if (withKeyValue && signer.getCertPublicKey(key, m_log)) keyValue(key);
        m_writer.indent(2);
        m_writer.open("X509Data");
        m_writer.out += '>';
        // The type is a list of words found by search, so several parts can be asked for at once;
        // they come out in the order of the code below and not in that of the setting.
        const StringBuffer type(m_settings.x509Type);
        if (type.containsNoCase("Certificate") || type.containsNoCase("CertChain")) {
            ExtPtrArrayRc<Certificate> chain;
            bool reachesRoot;
            // A chain needs the settings' store to be set. If building it fails, the signer's
            // certificate is written alone. A chain that was built is written whether or not it
            // reaches a root.
            if (type.containsNoCase("Chain") &&
                m_settings.store->buildCertChain(m_settings.certificate, true, chain, reachesRoot, m_log)) {
                for (int i = 0; i < int(chain.getSize()); ++i) certificate(*chain.elementAt(i));
            } else {
                certificate(signer);
            }
        }
        const auto name = [&](const DistinguishedName& dn) {
            StringBuffer text(nameText(dn, m_settings, m_profile));
            // The ampersand must go first, or "&lt;" would turn into "&amp;lt;". Unlike
            // escapeMarkup this changes every ampersand, because a name is plain text: "A&B; C"
            // becomes "A&amp;B; C", where escapeMarkup would take "&B;" for a reference.
            text.replaceAllOccurrences("&", "&amp;");
            text.replaceAllOccurrences("<", "&lt;");
            text.replaceAllOccurrences(">", "&gt;");
            return std::string(text.view());
        };
        if (type.containsNoCase("SubjectName")) {
            m_writer.indent(3);
            m_writer.element("X509SubjectName", name(signer.x509()->subject()));
        }
        if (type.containsNoCase("IssuerSerial")) {
            XString serial;
            // Written in decimal whatever the profile says about hexadecimal serials, as the
            // schema of XML signatures has an integer here.
            signer.getSerialDecimal(serial, m_log);
            m_writer.indent(3);
            m_writer.open("X509IssuerSerial");
            m_writer.out += '>';
            m_writer.indent(4);
            m_writer.element("X509IssuerName", name(signer.x509()->issuer()));
            m_writer.indent(4);
            m_writer.element("X509SerialNumber", serial.view());
            m_writer.indent(3);
            m_writer.close("X509IssuerSerial");
        }
        StringBuffer keyId;
        // Unlike the other words, this one must be in capitals. A certificate that yields no key
        // identifier just goes without the element.
        if (type.view().find("SKI") != std::string_view::npos && signer.x509()->getSubjectKeyIdentifier(keyId, m_log)) {
            m_writer.indent(3);
            m_writer.element("X509SKI", keyId.view());
        }
        m_writer.indent(2);
        m_writer.close("X509Data");
        return true;
    }

    const XmlSignerSettings& m_settings;
    const SigningProfile& m_profile;
    SignatureWriter& m_writer;
    LogBase& m_log;
};

}  // namespace

std::string nameText(const DistinguishedName& name, const XmlSignerSettings& settings, const SigningProfile& profile) {
    StringBuffer text;
    LogNull quiet;
    name.format(text,
                {.reversed = !settings.isCompact && !profile.hasCertificateOrder, .namingMode = profile.dnNamingMode},
                quiet);
    return std::string(text.view());
}

bool writeKeyInfo(const XmlSignerSettings& settings, const SigningProfile& profile, SignatureWriter& writer,
                  LogBase& log) {
    // When this is false, the writer's text is as it was before the call.
    return KeyInfoWriter(settings, profile, writer, log).write() || fail(log, "Failed to build KeyInfo.");
}

}  // namespace quarvel
