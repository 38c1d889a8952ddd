#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "core/DataBuffer.h"
#include "crypto/pk/KeyHolder.h"

namespace quarvel {

// Signatures by DKIM (RFC 6376) and its forerunner DomainKeys (RFC 4870).

struct DkimSettings {
    std::string algorithm = {}, canonicalization = {}, domain = {}, selector = {}, headers = {};
    int64_t bodyLengthCount = 0;  // 0: the whole body
    std::shared_ptr<const _qvPublicKey> privateKey = {};
};

// A public key, with what its record in the DNS says of its use; nothing for one that came another way.
struct DkimKey {
    _qvPublicKey key = {};
    std::string record = {};
};

// Public keys by their names in the DNS; what is missing there is asked of it. A name says where the selector ends: the
// key "tea" of mail.example.com is not the key "tea.mail" of example.com.
std::string dkimKeyName(const std::string& selector, const std::string& domain);
using DkimKeys = std::map<std::string, std::shared_ptr<const DkimKey>>;

// These replace the output by the field and the message, which ends in one line end more. A failure gives nothing.
[[nodiscard]] bool addDkimSig(std::string_view message, const DkimSettings& settings, DataBuffer& out, LogBase& log);
[[nodiscard]] bool addDomainKeySig(std::string_view message, const DkimSettings& settings, DataBuffer& out,
                                   LogBase& log);

// Whether the signature of this index, from the top, is valid. The report gets members for a JSON object, as far as the
// check came.
[[nodiscard]] bool verifyDkimSignedMime(std::string_view message, int index, const DkimKeys& keys, StringBuffer& report,
                                        LogBase& log);
[[nodiscard]] bool verifyDomainKeySignedMime(std::string_view message, int index, const DkimKeys& keys,
                                             StringBuffer& report, LogBase& log);
int countDkimSignatures(std::string_view message, bool isDomainKeys);

// The key that the DNS has for a selector and a domain; the text is its "p" tag.
[[nodiscard]] bool fetchDkimKey(const std::string& selector, const std::string& domain, DkimKey& key,
                                StringBuffer& text, LogBase& log);

}  // namespace quarvel
