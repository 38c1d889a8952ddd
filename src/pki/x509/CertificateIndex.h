#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/TextHash.h"
#include "pki/x509/Certificate.h"

namespace quarvel {

// Certificates in the order in which they came, each once, found by what they say. It has no lock: its owner has.
class CertificateIndex {
public:
    enum class Key : char { subject = 's', keyId = 'k', email = 'e', serial = 'n', issuerAndSerial = 'i' };
    using List = std::vector<Ref<Certificate>>;

    // Gives the one that is there when the same certificate was added before.
    Ref<Certificate> add(Ref<Certificate> certificate);
    const List& all() const { return m_all; }
    size_t heapSize() const { return m_heapSize; }  // about

    // Keys are texts as the functions below make them.
    void find(Key key, const std::string& value, List& out) const;  // appends
    bool contains(const QuarvelX509& x509) const { return m_byDer.contains(derText(x509)); }

    static std::string subjectKey(const DistinguishedName& name);
    static std::string serialKey(TextView hexadecimal);  // without letter case and one leading "00"
    static std::string issuerAndSerialKey(const std::string& issuersSubjectKey, TextView hexadecimal) {
        return serialKey(hexadecimal) + ' ' + issuersSubjectKey;
    }
    static std::string emailKey(TextView address);

private:
    static std::string_view derText(const QuarvelX509& x509) {
        return {reinterpret_cast<const char*>(x509.der().data()), x509.der().size()};
    }
    void note(Key key, const std::string& value) { m_places.emplace(char(key) + value, m_all.size()); }

    List m_all;
    size_t m_heapSize = 0;
    std::unordered_multimap<std::string, size_t, TextHash> m_places;
    std::unordered_map<std::string_view, size_t, TextHash> m_byDer;  // the views are of the certificates' bytes
};

}  // namespace quarvel
