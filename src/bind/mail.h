#pragma once

#include "bind/binding.h"

// The members that the classes for mails and messages share. They are those of each class, which a table names:
//
//     static constexpr auto members = together(keyMembers<ClsEmail>, sealingMembers<ClsEmail>, own);

namespace quarvel {

// Keys with which messages are opened
template <class T>
inline constexpr Member keyMembers[] = {
    // The certificates and keys of a PFX file, to open messages with that are loaded or fetched from now on.
    method<&T::AddPfxSourceData>("AddPfxSourceData"),
    // As AddPfxSourceData, from the path of a .pfx or .p12 file.
    method<&T::AddPfxSourceFile>("AddPfxSourceFile"),
    // As AddPfxSourceData, all certificates and keys of a vault.
    method<&T::UseCertVault>("UseCertVault"),
};

template <class T>
inline constexpr Member decryptMembers[] = {
    // A certificate with its private key, to open mails with that are loaded or fetched from now on.
    method<&T::SetDecryptCert>("SetDecryptCert"),
    // As SetDecryptCert, with the key apart.
    method<&T::SetDecryptCert2>("SetDecryptCert2"),
};

// How messages are signed and encrypted
template <class T>
inline constexpr Member sealingMembers[] = {
    // With OaepPadding: "sha256" at first.
    property<&T::get_OaepHash, &T::put_OaepHash>("OaepHash"),
    // With OaepPadding: the hash of its mask, "sha1" at first.
    property<&T::get_OaepMgfHash, &T::put_OaepMgfHash>("OaepMgfHash"),
    // Encrypts for RSA keys in the newer way, which old programs don't know. False at first.
    property<&T::get_OaepPadding, &T::put_OaepPadding>("OaepPadding"),
    // The cipher of encrypted messages: "aes", as at first. "3des" and "rc2" are for very old programs.
    property<&T::get_Pkcs7CryptAlg, &T::put_Pkcs7CryptAlg>("Pkcs7CryptAlg"),
    // Bits of the cipher's key: 128 at first, or 192 or 256 for "aes".
    property<&T::get_Pkcs7KeyLength, &T::put_Pkcs7KeyLength>("Pkcs7KeyLength"),
    // "PKCS1-V1_5", as at first and as all programs know it, or "RSASSA-PSS".
    property<&T::get_SigningAlg, &T::put_SigningAlg>("SigningAlg"),
    // "sha1" at first, which many programs believe no more: set "sha256".
    property<&T::get_SigningHashAlg, &T::put_SigningHashAlg>("SigningHashAlg"),
    // The certificate that vouches for another, among those that the object knows. Null when it is not there.
    method<&T::FindIssuer>("FindIssuer"),
};

}  // namespace quarvel
