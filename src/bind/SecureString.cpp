#include "api/SecureString.h"

#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

// A secret that is kept enciphered in memory. Methods of other classes take it in place of a password, such as
// SetSecurePassword and LoginSecure.
static constexpr Member members[] = {
    // Keeps a digest of the text, for HashVal and VerifyHash: "sha256" and its like. Empty, as at first: none. With
    // a name that nobody knows both fail.
    property<&ClsSecureString::get_MaintainHash, &ClsSecureString::put_MaintainHash>("MaintainHash"),
    // True refuses to append. LoadFile still replaces the text.
    property<&ClsSecureString::get_ReadOnly, &ClsSecureString::put_ReadOnly>("ReadOnly"),
    // The secret as a plain string, which JavaScript keeps in memory for as long as it likes.
    method<&ClsSecureString::Access>("Access"),
    method<&ClsSecureString::Append>("Append"),
    method<&ClsSecureString::AppendSb>("AppendSb"),
    method<&ClsSecureString::AppendSecure>("AppendSecure"),
    // In "base64", "hex" and so on: see BinData.GetEncoded. Empty without MaintainHash.
    method<&ClsSecureString::HashVal>("HashVal"),
    // Replaces the text by that of a file.
    method<&ClsSecureString::LoadFile>("LoadFile"),
    method<&ClsSecureString::SecStrEquals>("SecStrEquals"),
    // Whether this is the digest of the text. Needs MaintainHash.
    method<&ClsSecureString::VerifyHash>("VerifyHash"),
};

extern constinit const ClassBinding secureStringBinding =
    classBinding<ClsSecureString>("SecureString", members, withoutLog);

}  // namespace quarvel
