#include "mail/api/Dkim.h"

#include "api/BinData.h"
#include "bind/base.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

using Dkim = ClsDkim;
using Settings = DkimSettings;

static constexpr Member members[] = {
    abortCurrent,
    heartbeatMs,
    property<&Dkim::get<Dkim::dkim, &Settings::algorithm>, &Dkim::put<Dkim::dkim, &Settings::algorithm>>("DkimAlg"),
    property<&Dkim::get<Dkim::dkim, &Settings::canonicalization>, &Dkim::put_DkimCanon>("DkimCanon"),
    property<&Dkim::get<Dkim::dkim, &Settings::domain>, &Dkim::put<Dkim::dkim, &Settings::domain>>("DkimDomain"),
    property<&Dkim::get<Dkim::dkim, &Settings::headers>, &Dkim::put<Dkim::dkim, &Settings::headers>>("DkimHeaders"),
    property<&Dkim::get<Dkim::dkim, &Settings::selector>, &Dkim::put<Dkim::dkim, &Settings::selector>>("DkimSelector"),
    property<&Dkim::get<Dkim::domainKeys, &Settings::algorithm>, &Dkim::put_DomainKeyAlg>("DomainKeyAlg"),
    property<&Dkim::get<Dkim::domainKeys, &Settings::canonicalization>,
             &Dkim::put<Dkim::domainKeys, &Settings::canonicalization>>("DomainKeyCanon"),
    property<&Dkim::get<Dkim::domainKeys, &Settings::domain>, &Dkim::put<Dkim::domainKeys, &Settings::domain>>(
        "DomainKeyDomain"),
    property<&Dkim::get<Dkim::domainKeys, &Settings::headers>, &Dkim::put<Dkim::domainKeys, &Settings::headers>>(
        "DomainKeyHeaders"),
    property<&Dkim::get<Dkim::domainKeys, &Settings::selector>, &Dkim::put<Dkim::domainKeys, &Settings::selector>>(
        "DomainKeySelector"),
    property<&Dkim::get_DkimBodyLengthCount, &Dkim::put_DkimBodyLengthCount>("DkimBodyLengthCount"),
    property<&Dkim::get_VerifyInfo>("VerifyInfo"),
    method<&Dkim::DkimSign>("DkimSign"),
    method<&Dkim::DkimVerify>("DkimVerify"),
    method<&Dkim::DomainKeySign>("DomainKeySign"),
    method<&Dkim::DomainKeyVerify>("DomainKeyVerify"),
    method<&Dkim::LoadPublicKey>("LoadPublicKey"),
    method<&Dkim::LoadPublicKeyFile>("LoadPublicKeyFile"),
    method<&Dkim::NumDkimSigs>("NumDkimSigs"),
    method<&Dkim::NumDomainKeySigs>("NumDomainKeySigs"),
    method<&Dkim::PrefetchPublicKey>("PrefetchPublicKey", withAsync),
    method<&Dkim::SetDkimPrivateKey>("SetDkimPrivateKey"),
    method<&Dkim::SetDomainKeyPrivateKey>("SetDomainKeyPrivateKey"),
};

extern constinit const ClassBinding dkimBinding = classBinding<ClsDkim>("Dkim", members, withEvents | withTaskCaller);

}  // namespace quarvel
