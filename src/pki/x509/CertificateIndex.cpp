/*
 * Keeps certificates without duplicates and finds them by text keys. add notes each new one under
 * its serial number, names, key identifier and e-mail addresses, all leading to its position in
 * m_all, and find turns positions back into certificates. Lookups compare exactly, so both sides
 * must make their keys with the same functions.
 */
#include "pki/x509/CertificateIndex.h"

#include <algorithm>

namespace quarvel {

std::string CertificateIndex::subjectKey(const DistinguishedName& name) {
    StringBuffer key;
    dnNormalize(name, key);
    return std::string(key.view());
}

std::string CertificateIndex::serialKey(TextView hexadecimal) {
    StringBuffer key(hexadecimal);
    key.trim();
    key.toLowerCase();
    // Padding comes before the cut: "a1b" becomes "0a1b", and "00ff" becomes "ff", while "00"
    // alone stays.
    if (key.getSize() % 2) key.prepend("0");
    return std::string(key.view().substr(key.getSize() > 2 && key.beginsWith("00") ? 2 : 0));
}

std::string CertificateIndex::emailKey(TextView address) {
    StringBuffer key(address);
    key.trim();
    key.toLowerCase();
    return std::string(key.view());
}

Ref<Certificate> CertificateIndex::add(Ref<Certificate> certificate) {
    const QuarvelX509& x509 = *certificate->x509();
    // Here and in note, m_all.size() is the position that the certificate is about to get, so it
    // may be pushed only after the last note.
    const auto [there, isNew] = m_byDer.emplace(derText(x509), m_all.size());
    if (!isNew) return m_all[there->second];
    LogNull log;
    StringBuffer text;
    x509.getSerialNumber(text);
    note(Key::serial, serialKey(text));
    note(Key::issuerAndSerial, issuerAndSerialKey(subjectKey(x509.issuer()), text));
    note(Key::subject, subjectKey(x509.subject()));
    text.clear();
    if (x509.getSubjectKeyIdentifier(text, log)) note(Key::keyId, std::string(text.view()));
    text.clear();
    if (x509.subject().getPart("E", text)) note(Key::email, emailKey(text));
    for (const auto& name : x509.alternativeNames())
        if (name.kind == QuarvelX509::NameKind::email) note(Key::email, emailKey(name.value));
    m_heapSize += 3000 + 2 * x509.der().size();
    m_all.push_back(certificate);
    return certificate;
}

void CertificateIndex::find(Key key, const std::string& value, List& out) const {
    std::vector<size_t> places;
    const auto [first, last] = m_places.equal_range(char(key) + value);
    for (auto entry = first; entry != last; ++entry) places.push_back(entry->second);
    // Sorting restores the order of arrival. Duplicates arise when one address stands in both the
    // subject and the alternative names.
    std::ranges::sort(places);
    places.erase(std::unique(places.begin(), places.end()), places.end());
    for (const size_t place : places) out.push_back(m_all[place]);
}

}  // namespace quarvel
