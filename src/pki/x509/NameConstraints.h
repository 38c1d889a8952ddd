#pragma once

#include "pki/x509/X509.h"

namespace quarvel {

// The names that an authority may certify: RFC 5280, 4.2.1.10. They bind everyone below it, but for authorities that
// only renewed themselves.
//
// Made for one check; the authority's certificate must outlive it.
class NameConstraints {
public:
    explicit NameConstraints(const QuarvelX509& authority);

    bool areThere() const { return m_isDamaged || !m_permitted.empty() || !m_excluded.empty(); }
    // Each name is held against each limit. No real chain comes near the end of this; a forged one could ask for hours.
    struct Work {
        size_t left = 1 << 20;
    };
    // Where the certificate has no host among its names, the common name may be one. Of a server it always is. All
    // checks for one chain share their work; when it's used up, nothing more is allowed.
    bool allow(const QuarvelX509& certificate, bool isServer, Work& work) const;

private:
    using NameKind = QuarvelX509::NameKind;
    using Name = QuarvelX509::AlternativeName;

    static bool readSubtrees(DerReader list, std::vector<Name>& out);
    bool allowName(const Name& name, Work& work) const;
    bool allowCommonName(const QuarvelX509& certificate, bool isServer, Work& work) const;

    std::vector<Name> m_permitted, m_excluded;
    bool m_isDamaged = false;
};

}  // namespace quarvel
