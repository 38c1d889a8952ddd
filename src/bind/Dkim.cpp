#include "mail/api/Dkim.h"

#include "api/BinData.h"
#include "bind/base.h"
#include "pki/api/PrivateKey.h"

namespace quarvel {

using Dkim = ClsDkim;
using Settings = DkimSettings;

// Signs mails for their domain, and checks such signatures: DkimSign, DkimVerify.
static constexpr Member members[] = {
    abortCurrent,
    heartbeatMs,
    // "rsa-sha256", as at first, or "rsa-sha1", which hardly anybody takes any more. With another name nothing is
    // signed.
    property<&Dkim::get<Dkim::dkim, &Settings::algorithm>, &Dkim::put<Dkim::dkim, &Settings::algorithm>>("DkimAlg"),
    // "relaxed", as at first: mail systems on the way may change blanks. Or "simple".
    property<&Dkim::get<Dkim::dkim, &Settings::canonicalization>, &Dkim::put_DkimCanon>("DkimCanon"),
    // Whose key it is: that of the sender's address. It must be set.
    property<&Dkim::get<Dkim::dkim, &Settings::domain>, &Dkim::put<Dkim::dkim, &Settings::domain>>("DkimDomain"),
    // Names of the fields to sign, separated by ":". The sender is always among them. A name that stands there once
    // more than the mail has such fields keeps others from adding one.
    property<&Dkim::get<Dkim::dkim, &Settings::headers>, &Dkim::put<Dkim::dkim, &Settings::headers>>("DkimHeaders"),
    // Under which the key's public half stands in the DNS: "tea" for tea._domainkey.example.com.
    property<&Dkim::get<Dkim::dkim, &Settings::selector>, &Dkim::put<Dkim::dkim, &Settings::selector>>("DkimSelector"),
    // There is one alone: "rsa-sha1".
    property<&Dkim::get<Dkim::domainKeys, &Settings::algorithm>, &Dkim::put_DomainKeyAlg>("DomainKeyAlg"),
    // "nofws", as at first, or "simple".
    property<&Dkim::get<Dkim::domainKeys, &Settings::canonicalization>,
             &Dkim::put<Dkim::domainKeys, &Settings::canonicalization>>("DomainKeyCanon"),
    // As DkimDomain, for DomainKeySign.
    property<&Dkim::get<Dkim::domainKeys, &Settings::domain>, &Dkim::put<Dkim::domainKeys, &Settings::domain>>(
        "DomainKeyDomain"),
    // As DkimHeaders, for DomainKeySign.
    property<&Dkim::get<Dkim::domainKeys, &Settings::headers>, &Dkim::put<Dkim::domainKeys, &Settings::headers>>(
        "DomainKeyHeaders"),
    // As DkimSelector, for DomainKeySign.
    property<&Dkim::get<Dkim::domainKeys, &Settings::selector>, &Dkim::put<Dkim::domainKeys, &Settings::selector>>(
        "DomainKeySelector"),
    // Signs so many bytes of the body alone, so that others can add to it. 0, as at first: all of it.
    property<&Dkim::get_DkimBodyLengthCount, &Dkim::put_DkimBodyLengthCount>("DkimBodyLengthCount"),
    // What the last check found, as JSON: domain, selector and so on; "verified" is "yes" or "no", and "reason" says
    // why not, as for a signature that has expired. "moreThanSigned" names fields that the mail has more often than was
    // signed: somebody may have put another subject on top.
    property<&Dkim::get_VerifyInfo>("VerifyInfo"),
    // Puts the signature in front of the mail: the bytes of RenderToMimeBytes, which then go out by MailMan.SendMimeBd.
    // SendEmail would change them. SetDkimPrivateKey comes first.
    method<&Dkim::DkimSign>("DkimSign"),
    // The first signature is 0; see NumDkimSigs. Asks the DNS for the key, unless it was loaded. True says that the
    // domain in VerifyInfo has signed: whether that is the sender's is for you to compare.
    method<&Dkim::DkimVerify>("DkimVerify"),
    // The forerunner of DkimSign, which hardly anybody checks any more.
    method<&Dkim::DomainKeySign>("DomainKeySign"),
    // As DkimVerify, for the forerunner.
    method<&Dkim::DomainKeyVerify>("DomainKeyVerify"),
    // For checks without the DNS: a key as PEM, or the "p" of a DNS record.
    method<&Dkim::LoadPublicKey>("LoadPublicKey"),
    // As LoadPublicKey, from a file.
    method<&Dkim::LoadPublicKeyFile>("LoadPublicKeyFile"),
    method<&Dkim::NumDkimSigs>("NumDkimSigs"),
    method<&Dkim::NumDomainKeySigs>("NumDomainKeySigs"),
    // Asks the DNS for a key beforehand.
    method<&Dkim::PrefetchPublicKey>("PrefetchPublicKey", withAsync),
    // An RSA key.
    method<&Dkim::SetDkimPrivateKey>("SetDkimPrivateKey"),
    // An RSA key.
    method<&Dkim::SetDomainKeyPrivateKey>("SetDomainKeyPrivateKey"),
};

extern constinit const ClassBinding dkimBinding = classBinding<ClsDkim>("Dkim", members, withEvents | withTaskCaller);

}  // namespace quarvel
