/*
 * Signs mail by DKIM and DomainKeys and checks such signatures. Signing parses the message, brings
 * the chosen fields and the body into canonical form, hashes them, signs the hash with RSA and
 * puts the new field in front of the message. DKIM hashes the body on its own and signs that hash
 * as part of its field, while DomainKeys runs header and body through one digest. Checking reads
 * the tags, takes the key from the given map or the DNS, rebuilds the same bytes and compares,
 * while a report collects JSON members up to the point where the check ends.
 */
#include "mail/dkim/DkimSigner.h"

#include <algorithm>
#include <ctime>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/RsaEngine.h"
#include "mail/dkim/DkimMessage.h"
#include "net/names/DnsQuery.h"
#include "text/ContentCoding.h"

namespace quarvel {

namespace {

using Field = DkimMessage::Field;
constexpr const char* noHeaderEnd = "Failed to find end of MIME header (double-CRLF)";
constexpr const char* ambiguous = "The header has lines that are no fields: others may see another sender or text.";

std::string without(std::string_view text, std::string_view characters) {
    std::string out(text);
    std::erase_if(out, [&](char c) { return characters.find(c) != characters.npos; });
    return out;
}
// Tag values may be folded over several lines, so blanks and line ends go before a value is
// compared, decoded or used in a name.
std::string withoutBlanks(std::string_view text) { return without(text, " \t\r\n"); }

std::string base64(const DataBuffer& bytes) {
    StringBuffer text;
    ContentCoding::encodeBase64NoCrLf(bytes.getData(), bytes.getSize(), text);
    return std::string(text.view());
}

// Of several senders, readers show the first: nobody may have signed that one.
constexpr const char* moreSenders = "There are more senders than were signed.";
size_t countSenders(const std::vector<std::string>& names) {
    return size_t(
        std::ranges::count_if(names, [](const std::string& name) { return equalIgnoringCase(name, "from"); }));
}

// A name with "256" in it gives SHA-256 and all else SHA-1, the empty name too. It refuses
// nothing, which is why addDkimSig asks isKnownAlgorithm first.
int hashOf(std::string_view algorithm) {
    return algorithm.find("256") != algorithm.npos ? HashId::sha256 : HashId::sha1;
}

// No name means SHA-1.
bool isKnownAlgorithm(const std::string& algorithm, LogBase& log) {
    const StringBuffer name(algorithm);
    if (name.isEmpty() || name.contains("256") || name.containsNoCase("sha1") || name.containsNoCase("sha-1"))
        return true;
    log.LogError("DkimAlg is not an algorithm that is known. There are rsa-sha256 and rsa-sha1.");
    log.LogDataSb("DkimAlg", name);
    return false;
}

// The fields of each name, downwards. The name is in small letters.
std::map<std::string, std::vector<const Field*>> fieldsByName(const DkimMessage& message) {
    // The pointers lead into the message's own list of fields, so the message has to outlive the
    // map and must not be parsed again meanwhile.
    std::map<std::string, std::vector<const Field*>> found;
    for (const Field& field : message.fields()) found[inSmallLetters(field.name)].push_back(&field);
    return found;
}

// One mention of a name after the other takes the fields of that name from the bottom up. Where there are fewer, a
// mention says that there is no other.
class FieldPicker {
public:
    explicit FieldPicker(const DkimMessage& message) : m_left(fieldsByName(message)) {}
    const Field* next(const std::string& name) {
        // A name that the message lacks gets an empty list here and so gives null, just like a
        // name whose fields are used up.
        std::vector<const Field*>& left = m_left[inSmallLetters(name)];
        if (left.empty()) return nullptr;
        const Field* const field = left.back();
        left.pop_back();
        return field;
    }

private:
    std::map<std::string, std::vector<const Field*>> m_left;
};

// Joins the fields in the order of the names. With "from:from" and a single From field, the first
// mention gives that field and the second adds nothing. If another From is put on top later, the
// second mention picks it up, the text changes and the signature no longer fits.
std::string dkimHeaders(const DkimMessage& message, std::string_view names, bool isRelaxed, LogBase& log) {
    FieldPicker picker(message);
    std::string out;
    for (const std::string& name : splitFieldNames(names)) {
        const Field* const field = picker.next(name);
        if (field)
            out += isRelaxed ? relaxedField(field->whole) : std::string(field->whole);
        else if (log.isVerbose())
            log.LogData("headerNotFound", name);
    }
    return out;
}

// Of n mentions of a name, the last n fields, downwards
std::string domainKeyHeaders(const DkimMessage& message, const std::vector<std::string>& names, DomainKeyForm form,
                             LogBase& log) {
    auto found = fieldsByName(message);
    std::map<std::string, size_t> mentions, next;
    for (const std::string& name : names) ++mentions[inSmallLetters(name)];
    std::string out;
    for (const std::string& name : names) {
        const std::string key = inSmallLetters(name);
        const std::vector<const Field*>& fields = found[key];
        // The first mention of a name sets the start, later ones go on from there. With three
        // fields and two mentions it starts at 3 - 2 = 1 and gives fields 1 and 2. With one field
        // and two mentions it starts at 0, and the second mention finds nothing.
        size_t& at = next.try_emplace(key, fields.size() - std::min(fields.size(), mentions[key])).first->second;
        if (at < fields.size())
            out += domainKeyField(fields[at++]->whole, form);
        else if (log.isVerbose())
            log.LogData("headerNotFound", name);
    }
    return out;
}

// Takes the digest over and finishes it, so the caller must have fed it everything before. The
// signature is set only when signing worked.
bool signHash(std::unique_ptr<Digest> digest, const DkimSettings& settings, std::string& signature, LogBase& log) {
    const rsa_key* const key = settings.privateKey ? settings.privateKey->rsaKey() : nullptr;
    if (!key) return fail(log, "Not an RSA key.");
    if (!key->isPrivate) return fail(log, "Not a private key.");
    uint8_t hash[Digest::maxDigestSize];
    const size_t size = digest->digestSize();
    digest->final(hash);
    DataBuffer bytes;
    if (!Rsa2::padAndSignHash({hash, size}, *key, RsaHalf::privateKey, bytes, {.hashId = hashOf(settings.algorithm)},
                              log))
        return false;
    // Folded as the field's other lines are
    const std::string text = base64(bytes);
    // The text follows " b=", so 3 + 68 characters make the first line as long as the later ones
    // with their blank and 70. The 344 characters of a 2048-bit signature become lines of 68, 70,
    // 70, 70 and 66. A shorter text than 68 is taken whole and the loop does not run.
    signature = text.substr(0, 68);
    for (size_t at = 68; at < text.size(); at += 70) signature.append("\r\n ").append(text, at, 70);
    return true;
}

// An empty domain only causes a warning here, and signing goes on. The two names of settings tell
// the user which of the two similar properties was meant.
void logSettings(const DkimSettings& settings, const char* setting, const char* other, LogBase& log) {
    log.LogData("hashAlgorithm", settings.algorithm);
    log.LogData("canonicalization", settings.canonicalization);
    log.LogData("domain", settings.domain);
    log.LogData("headers", settings.headers);
    log.LogData("selector", settings.selector);
    if (settings.domain.empty())
        log.LogInfo(std::string("Warning: The ") + setting + " is empty.  Make sure to set the " + setting +
                    " property (not the " + other + " property)");
}

// Both signers call this last, so that a failure before it leaves the output as it was. The
// message must not be a view into the output, which is cleared first.
void giveSigned(const std::string& field, std::string_view message, DataBuffer& out) {
    out.clear();
    out.ensureBuffer(field.size() + message.size() + 2);
    out.appendStr(field);
    out.appendStr(message);
    out.appendStr("\r\n");
}

// The field as it was before it had a signature: nothing stands behind "b=", up to the next tag.
std::string unsignedField(std::string_view field) {
    for (size_t at = field.find(':') + 1; at < field.size();) {
        // The "=" is looked for only up to the end of this tag, so a tag without one does not
        // borrow that of the next. The last tag ends with the field, so its line end counts as
        // part of the value.
        const size_t end = std::min(field.find(';', at), field.size()), equals = field.substr(0, end).find('=', at);
        // The whole name is compared, so "bh" is not taken for "b". From "a=x; b=AbC; d=y" comes
        // "a=x; b=; d=y". Blanks around the "=" and elsewhere stay, since the simple form hashes
        // them as they are.
        if (equals != field.npos && withoutBlanks(field.substr(at, equals - at)) == "b")
            return std::string(field.substr(0, equals + 1)).append(field.substr(end));
        at = end + 1;
    }
    return std::string(field);
}

// Writes members without the braces around them, which are up to the caller. It holds a reference
// to the output, which must live as long as the report.
class Report {
public:
    explicit Report(StringBuffer& out) : m_out(out) {}
    void add(const char* name, std::string_view value) {
        // No comma goes behind an opening brace or into an empty text, so the caller may hand over
        // either, or a text that already has members.
        if (!m_out.endsWith("{") && !m_out.isEmpty()) m_out.append(",");
        StringBuffer escaped(value);
        escaped.jsonEscape();
        m_out.append3("\"", name, "\":\"");
        m_out.append2(escaped, "\"");
    }
    bool verdict(bool valid) {
        add("verified", valid ? "yes" : "no");
        return valid;
    }
    // For a check that came to a result, namely no: the report gets the reason and the verdict.
    // Where the code returns through fail alone, the report stays without a verdict.
    bool refuse(const char* reason, LogBase& log) {
        log.LogError(reason);
        add("reason", reason);
        return verdict(false);
    }

private:
    StringBuffer& m_out;
};

// What both kinds of signatures say at first
struct Signature {
    // Both are views into the message text, which must stay in place while the signature is in
    // use.
    std::string_view field, tags;
    std::string algorithm, canonicalization;
    DataBuffer value;
    DkimKey fetched;
    // Points to an entry of the caller's map or to the member "fetched" of this same object. A
    // copy made after a DNS lookup would therefore still point into the first object.
    const DkimKey* key = nullptr;

    std::string_view tag(const char* name) const { return dkimTag(tags, name).value_or(std::string_view()); }

    // Must succeed before verifies or findObjection is called, as both follow the key pointer that
    // is set here. Members are added to the report on the way, so a later failure still shows the
    // domain and the selector.
    bool read(const DkimMessage& message, const char* fieldName, int index, const DkimKeys& keys, Report& report,
              LogBase& log) {
        const auto fields = message.named(fieldName);
        // An index for which there is no field ends without an entry in the log.
        if (index < 0 || size_t(index) >= fields.size()) return false;
        field = fields[size_t(index)]->whole;
        tags = fields[size_t(index)]->value();

        const std::string domain = withoutBlanks(tag("d")), selector = withoutBlanks(tag("s"));
        if (domain.empty()) return fail(log, std::string("No domain found in ") + fieldName + " header.");
        report.add("domain", domain);
        report.add("selector", selector);
        log.LogInfo("Checking pre-loaded public keys...");
        log.LogData("hashKey", selector + '.' + domain);
        // The map is searched by the full name, such as "tea._domainkey.example.com", with the
        // letters as the tags have them. A hit saves the DNS lookup.
        if (const auto known = keys.find(dkimKeyName(selector, domain)); known != keys.end()) {
            log.LogInfo("Using pre-loaded public key.  No DNS lookup necessary.");
            key = known->second.get();
        } else {
            log.LogInfo("Pre-loaded public key not found, DNS lookup will be used.");
            StringBuffer text;
            const bool found = fetchDkimKey(selector, domain, fetched, text, log);
            // Comes before the test of the result on purpose: fetchDkimKey fills the text before
            // it decodes it, so a key that cannot be loaded is still reported.
            if (!text.isEmpty()) report.add("publicKey", text.view());
            if (!found) return false;
            key = &fetched;
        }
        canonicalization = withoutBlanks(tag("c"));
        // Small letters let the callers compare the end of the name, like "-sha256", directly.
        algorithm = inSmallLetters(withoutBlanks(tag("a")));
        report.add("canonicalization", canonicalization.empty() ? "default" : canonicalization);
        report.add("algorithm", algorithm.empty() ? "default" : algorithm);

        const std::string text = withoutBlanks(tag("b"));
        if (text.empty()) return fail(log, std::string("No signature found in ") + fieldName + " header.");
        return ContentCoding::decodeBase64ToDb(text, value) || fail(log, "The signature is no base64 text.");
    }

    // Finishes the digest and compares it with the decoded signature. The hash id must be that of
    // the digest, since it goes into the padding check.
    bool verifies(std::unique_ptr<Digest> digest, int hashId, LogBase& log) const {
        const rsa_key* const rsa = key->key.rsaKey();
        if (!rsa) return fail(log, "Not an RSA public key..");
        uint8_t hash[Digest::maxDigestSize];
        const std::span<const uint8_t> bytes(hash, digest->digestSize());
        digest->final(hash);
        log.LogDataHex("hashToVerify", bytes.data(), bytes.size());
        bool valid = false;
        // Only a call that fails leads to the second try with PSS. One that goes through is final,
        // even if it says that the signature is not valid.
        if (Rsa2::verifyHash(value.bytes(), bytes, *rsa, RsaHalf::publicKey, valid, {.hashId = hashId}, log))
            return valid;
        log.LogInfo("Retry with PSS padding...");
        return Rsa2::verifyHash(value.bytes(), bytes, *rsa, RsaHalf::publicKey, valid,
                                {.padding = RsaPadding::pss, .hashId = hashId, .mgfHash = hashId}, log) &&
               valid;
    }
};

// Why a signature that fits its mail is none all the same (RFC 6376, 3.5, 3.6.1, 6.1); nothing for one that is.
const char* findObjection(const Signature& signature, int hashId) {
    // True if the list, split at its colons, has at least one of the wanted names, whatever the
    // case of the letters.
    const auto has = [](std::string_view list, std::initializer_list<const char*> wanted) {
        const std::vector<std::string> names = splitFieldNames(list);
        return std::ranges::any_of(names, [&](const std::string& name) {
            return std::ranges::any_of(wanted, [&](const char* one) { return equalIgnoringCase(name, one); });
        });
    };
    // Gives -1 for a tag that is missing or is no plain number. More than 18 digits become the
    // largest value, because 19 digits may exceed 64 bits and std::stoll would throw.
    const auto numberOf = [&](const char* name) {
        const std::string digits = withoutBlanks(signature.tag(name));
        const bool isNumber = !digits.empty() && digits.find_first_not_of("0123456789") == digits.npos;
        return !isNumber ? -1 : digits.size() > 18 ? INT64_MAX : std::stoll(digits);
    };
    if (withoutBlanks(signature.tag("v")) != "1") return "The signature is of an unknown version.";
    // Without a "q" tag there is no objection, since DNS is the default of the standard.
    if (const std::string_view places = signature.tag("q"); !places.empty() && !has(places, {"dns/txt", "dns"}))
        return "The signature's key is not in the DNS.";
    const std::string domain = inSmallLetters(withoutBlanks(signature.tag("d"))),
                      user = inSmallLetters(withoutBlanks(signature.tag("i")));
    const std::string userDomain = user.substr(std::min(user.rfind('@') + 1, user.size()));
    const bool isSame = user.empty() || userDomain == domain;
    // The dot in front matters: "news.example.com" belongs to "example.com", but "myexample.com"
    // does not.
    if (!isSame && !userDomain.ends_with('.' + domain)) return "The signature speaks for another domain.";

    // The record is empty for a key that did not come from the DNS. It then has none of these
    // tags, and the tests on them do not apply.
    const std::string_view record = signature.key->record;
    const auto services = dkimTag(record, "s"), hashes = dkimTag(record, "h"), flags = dkimTag(record, "t"),
               version = dkimTag(record, "v");
    if (version && withoutBlanks(*version) != "DKIM1") return "The key is not for this kind of signature.";
    if (services && !has(*services, {"*", "email"})) return "The key is not for mail.";
    if (hashes && !has(*hashes, {hashId == HashId::sha256 ? "sha256" : "sha1"}))
        return "The key is not for this hash algorithm.";
    // The flag "s" demands that the domain in "i" is exactly the one in "d", so it matters only
    // where the two differ.
    if (!isSame && flags && has(*flags, {"s"})) return "The key is not for subdomains.";

    const int64_t end = numberOf("x"), start = numberOf("t");
    // An "x" that is there but is no number is refused instead of being taken for no limit. So is
    // one before the start, as with t=200 and x=100. Without a "t", start is -1 and the order is
    // not tested.
    if (!signature.tag("x").empty() && (end < 0 || (start >= 0 && end < start)))
        return "The time at which the signature expires makes no sense.";
    if (end >= 0 && end < int64_t(std::time(nullptr))) return "The signature has expired.";
    return nullptr;
}

// Fields that readers expect once, and show the first of. Who put another one above those that were signed has broken
// no signature.
std::string moreThanSigned(const DkimMessage& message, const std::vector<std::string>& signedNames) {
    // Collects names for the report and decides nothing. With "from:subject" signed and two
    // Subject fields in the message it gives "Subject", and with "from:subject:subject" nothing.
    // Names that were not signed at all are left out.
    std::string found;
    for (const char* name : {"Subject", "To", "Cc", "Reply-To", "Date", "Message-ID", "MIME-Version", "Content-Type",
                             "Content-Transfer-Encoding"}) {
        const auto mentions =
            std::ranges::count_if(signedNames, [&](auto& one) { return equalIgnoringCase(one, name); });
        if (mentions > 0 && message.named(name).size() > size_t(mentions))
            found.append(found.empty() ? "" : ":").append(name);
    }
    return found;
}

}  // namespace

// "tea" and "example.com" give "tea._domainkey.example.com". Without a selector the name begins at
// "_domainkey", with no dot in front.
std::string dkimKeyName(const std::string& selector, const std::string& domain) {
    return (selector.empty() ? "" : selector + '.') + "_domainkey." + domain;
}

bool fetchDkimKey(const std::string& selector, const std::string& domain, DkimKey& key, StringBuffer& text,
                  LogBase& log) {
    const std::string name = dkimKeyName(selector, domain);
    StringBuffer record;
    if (!domainKeyDnsLookup(name, record, log)) {
        log.LogError("Failed to DNS lookup public key.");
        log.LogData("fullDomain", name);
        return false;
    }
    log.LogDataSb("dnsText", record);
    DataBuffer bytes;
    // A missing "p" and an empty one end alike below. By the standard, an empty one means that the
    // key was revoked.
    text.setString(withoutBlanks(dkimTag(record.view(), "p").value_or(std::string_view())));
    if (text.isEmpty() || !ContentCoding::decodeBase64ToDb(text, bytes))
        return fail(log, "The DNS record has no public key.");
    // Kept because findObjection reads from it what the key may be used for.
    key.record = record.view();
    return key.key.loadAnyFormat(bytes, log) || fail(log, "Invalid public key");
}

// DKIM

bool addDkimSig(std::string_view message, const DkimSettings& given, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "addDkimSig");
    // A copy, because the list of headers may grow: "to:subject" becomes "from:to:subject", and an
    // empty list becomes "from".
    DkimSettings settings = given;
    // Without the sender nobody would take it for a signature.
    if (countSenders(splitFieldNames(settings.headers)) == 0)
        settings.headers.insert(0, splitFieldNames(settings.headers).empty() ? "from" : "from:");
    logSettings(settings, "DkimDomain", "DomainKeyDomain", log);
    if (!isKnownAlgorithm(settings.algorithm, log)) return false;
    log.LogDataInt64("maxBodyLen", settings.bodyLengthCount);
    // Must come before the cast to an unsigned number below, which would turn -1 into a huge
    // limit.
    if (settings.bodyLengthCount < 0) return fail(log, "The number of bytes of the body to sign is negative.");
    DkimMessage parsed;
    if (!parsed.parse(message)) return fail(log, noHeaderEnd);

    // Anything but exactly "simple" means relaxed, the empty setting too. The one choice holds for
    // header and body.
    const bool isRelaxed = settings.canonicalization != "simple";
    const int hashId = hashOf(settings.algorithm);
    const auto bodyDigest = createDigest(hashId);
    const uint64_t count = digestBody(parsed.body(), isRelaxed ? DkimBody::relaxed : DkimBody::simple,
                                      uint64_t(settings.bodyLengthCount), *bodyDigest);
    DataBuffer bodyHash;
    // The digest writes straight into the buffer's free space, and only addToSize makes these
    // bytes count as content.
    bodyDigest->final(bodyHash.getAppendPtr(bodyDigest->digestSize()));
    bodyHash.addToSize(bodyDigest->digestSize());

    const std::string form = isRelaxed ? "relaxed" : "simple";
    // From here to "b=" this text is both signed and sent, so it must not change between hashing
    // and giveSigned. Each line end is followed by a blank, which makes the next line a
    // continuation of the field.
    std::string field = "DKIM-Signature: v=1; a=rsa-sha" + std::string(hashId == HashId::sha256 ? "256" : "1") +
                        "; c=" + form + '/' + form + "; q=dns/txt;\r\n d=" + settings.domain +
                        "; s=" + settings.selector + ";\r\n h=" + settings.headers + ";\r\n";
    // Written only if a limit was asked for. It names the bytes that were digested, not the limit:
    // 1000 asked for a body of 200 gives l=200.
    if (settings.bodyLengthCount > 0) field += " l=" + std::to_string(count) + ";\r\n";
    field += " bh=" + base64(bodyHash) + ";\r\n b=";
    log.LogData("dkimHeader", field);

    std::string canonical = dkimHeaders(parsed, settings.headers, isRelaxed, log);
    std::string own = isRelaxed ? relaxedField(field) : field;
    // The signature's own field is hashed last and without its line end, which relaxedField adds.
    // In the simple form there is none to remove, as the field stops at "b=".
    if (isRelaxed) own.resize(own.size() - 2);
    canonical += own;
    auto digest = createDigest(hashId);
    digest->update(canonical.data(), canonical.size());
    std::string signature;
    if (!signHash(std::move(digest), settings, signature, log)) return false;
    giveSigned(field + signature + "\r\n", message, out);
    return true;
}

bool verifyDkimSignedMime(std::string_view message, int index, const DkimKeys& keys, StringBuffer& out, LogBase& log) {
    LogContextExitor context(log, "verifyDkimSignedMime");
    Report report(out);
    Signature signature;
    DkimMessage parsed;
    if (!parsed.parse(message)) return fail(log, noHeaderEnd);
    // Comes before the test for ambiguity, so that even a refused message has its domain and key
    // in the report.
    if (!signature.read(parsed, "DKIM-Signature", index, keys, report, log)) return false;
    if (!parsed.isUnambiguous()) return report.refuse(ambiguous, log);

    uint64_t limit = 0;
    if (const auto length = dkimTag(signature.tags, "l")) {
        const std::string digits = withoutBlanks(*length);
        if (digits.empty() || digits.size() > 18 || digits.find_first_not_of("0123456789") != digits.npos)
            return report.refuse("The body length is no number.", log);
        // At most 18 digits get here, so the number fits.
        limit = std::stoull(digits);
        log.LogData("bodyLengthCount", digits);
    }
    const auto names = dkimTag(signature.tags, "h");
    if (!names) return fail(log, "Missing DKIM-Signature 'h' sub-header.");
    report.add("signedHeaders", *names);

    const std::vector<std::string> signedNames = splitFieldNames(*names);
    const size_t numFrom = countSenders(signedNames);
    if (numFrom == 0) return report.refuse("The sender is not signed.", log);
    // With "from" signed once, a second From field is refused. With "from:from" two of them pass
    // this test, since both are in the hash.
    if (parsed.named("From").size() > numFrom) return report.refuse(moreSenders, log);
    // Only a note for the reader of the report. Unlike a surplus sender, it does not change the
    // verdict.
    if (const std::string more = moreThanSigned(parsed, signedNames); !more.empty()) report.add("moreThanSigned", more);

    const std::string& form = signature.canonicalization;
    // The part before the slash is for the header, the one behind it for the body. "relaxed" alone
    // leaves the body simple, and a missing tag makes both simple.
    const bool isRelaxed = form.starts_with("relaxed"), isBodyRelaxed = form.ends_with("/relaxed");
    const bool isSha256 = signature.algorithm.ends_with("-sha256");
    if (!isSha256 && !signature.algorithm.ends_with("-sha1")) return fail(log, "Unrecognized hash algorithm");
    const int hashId = isSha256 ? HashId::sha256 : HashId::sha1;

    const auto bodyDigest = createDigest(hashId);
    const uint64_t count =
        digestBody(parsed.body(), isBodyRelaxed ? DkimBody::relaxed : DkimBody::simple, limit, *bodyDigest);
    uint8_t bodyHash[Digest::maxDigestSize];
    bodyDigest->final(bodyHash);
    StringBuffer computed;
    ContentCoding::encodeBase64NoCrLf(bodyHash, bodyDigest->digestSize(), computed);
    log.LogDataSb("computedBodyHash", computed);
    // The steps below all run, and a later objection replaces an earlier one. If body and header
    // both fail, the report names the header.
    const char* objection = nullptr;
    if (computed.view() != withoutBlanks(signature.tag("bh"))) objection = "The body was changed.";
    // With l=500 and a body of 300 bytes, some of what was signed is missing.
    if (limit > count) objection = "The body is shorter than what was signed.";

    std::string canonical = dkimHeaders(parsed, *names, isRelaxed, log);
    std::string own = unsignedField(signature.field);
    if (isRelaxed) own = relaxedField(own);
    // If "b" was the last tag, unsignedField has already dropped the line end with its value. The
    // simple form may thus have none left, so it is tested here and not just cut off.
    if (own.ends_with("\r\n")) own.resize(own.size() - 2);
    canonical += own;
    log.LogInfo("Verifying canonicalized message...");
    auto digest = createDigest(hashId);
    digest->update(canonical.data(), canonical.size());
    if (!signature.verifies(std::move(digest), hashId, log)) objection = "The signature does not fit the header.";
    // Who checks old mail wants to know whether it was valid once, so that these come last.
    if (!objection) objection = findObjection(signature, hashId);
    return objection ? report.refuse(objection, log) : report.verdict(true);
}

// DomainKeys

// The wanted fields as the message has them
static std::vector<std::string> domainKeyOrder(const DkimMessage& message, std::string_view wanted) {
    // Counts how often each name is wanted and then goes through the message from the top. With
    // "from:to:subject" wanted and a message that has Subject before From, the result is "subject"
    // and "from". Names that the message lacks drop out.
    std::map<std::string, int> left;
    for (const std::string& name : splitFieldNames(wanted)) ++left[inSmallLetters(name)];
    std::vector<std::string> ordered;
    for (const Field& field : message.fields()) {
        const std::string name = inSmallLetters(field.name);
        if (const auto found = left.find(name); found != left.end() && found->second-- > 0) ordered.push_back(name);
    }
    return ordered;
}

bool addDomainKeySig(std::string_view message, const DkimSettings& settings, DataBuffer& out, LogBase& log) {
    LogContextExitor context(log, "addDomainKeySig");
    logSettings(settings, "DomainKeyDomain", "DkimDomain", log);
    DkimMessage parsed;
    if (!parsed.parse(message)) return fail(log, noHeaderEnd);
    const auto names = domainKeyOrder(parsed, settings.headers);
    std::string list;
    for (const std::string& name : names) list.append(list.empty() ? "" : ":").append(name);
    log.LogData("OrderedHeaders", list);

    const auto form = settings.canonicalization == "simple" ? DomainKeyForm::simple : DomainKeyForm::nofws;
    const int hashId = hashOf(settings.algorithm);
    auto digest = createDigest(hashId);
    const std::string canonical = domainKeyHeaders(parsed, names, form, log);
    digest->update(canonical.data(), canonical.size());
    // Has to follow the header in the same digest, as one hash covers both. The line end it puts
    // in front of the body stands for the empty line between the two.
    digestDomainKeyBody(parsed.body(), form, *digest);
    std::string signature;
    if (!signHash(std::move(digest), settings, signature, log)) return false;
    // The signature covers none of this field, unlike in DKIM, so its text can be put together
    // after signing.
    giveSigned("DomainKey-Signature: q=dns; a=rsa-sha" + std::string(hashId == HashId::sha256 ? "256" : "1") +
                   "; c=" + settings.canonicalization + ";\r\n d=" + settings.domain + "; s=" + settings.selector +
                   ";\r\n h=" + list + ";\r\n b=" + signature + "\r\n",
               message, out);
    return true;
}

bool verifyDomainKeySignedMime(std::string_view message, int index, const DkimKeys& keys, StringBuffer& out,
                               LogBase& log) {
    LogContextExitor context(log, "verifyDomainKeySignedMime");
    Report report(out);
    Signature signature;
    DkimMessage parsed;
    if (!parsed.parse(message)) return fail(log, noHeaderEnd);
    if (!signature.read(parsed, "DomainKey-Signature", index, keys, report, log)) return false;
    if (!parsed.isUnambiguous()) return (fail(log, ambiguous), report.verdict(false));

    std::vector<std::string> names;
    if (const auto listed = dkimTag(signature.tags, "h")) {
        report.add("signedHeaders", *listed);
        names = splitFieldNames(*listed);
    } else {
        // All that stand below the signature
        std::string all;
        bool isBelow = false;
        for (const Field& field : parsed.fields()) {
            all.append(all.empty() ? "" : ":").append(field.name);
            if (isBelow) names.emplace_back(field.name);
            // Set only after the name was taken, so the signature field that switches it on is not
            // in the list itself.
            isBelow |= equalIgnoringCase(field.name, "DomainKey-Signature");
        }
        report.add("signedHeaders", all);
    }
    // Here a signature may be about the field "Sender" alone.
    if (parsed.named("From").size() > std::max<size_t>(countSenders(names), 1))
        return (fail(log, moreSenders), report.verdict(false));
    const auto form =
        equalIgnoringCase(signature.canonicalization, "simple") ? DomainKeyForm::simple : DomainKeyForm::nofws;
    // Anything that does not end with "-sha256" means SHA-1 here, a missing tag too, where the
    // DKIM check gives up.
    const int hashId = signature.algorithm.ends_with("-sha256") ? HashId::sha256 : HashId::sha1;
    auto digest = createDigest(hashId);
    const std::string canonical = domainKeyHeaders(parsed, names, form, log);
    digest->update(canonical.data(), canonical.size());
    digestDomainKeyBody(parsed.body(), form, *digest);
    return report.verdict(signature.verifies(std::move(digest), hashId, log));
}

// The verify functions look their field up by the same names, so they accept indexes from 0 to one
// less than this number.
int countDkimSignatures(std::string_view message, bool isDomainKeys) {
    DkimMessage parsed;
    parsed.parse(message);
    return int(parsed.named(isDomainKeys ? "DomainKey-Signature" : "DKIM-Signature").size());
}

}  // namespace quarvel
