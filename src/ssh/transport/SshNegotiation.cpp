/*
 * Settles which algorithms an SSH connection uses. SshOffer builds our lists from the settings and
 * the server's version text, and build_kexInit() packs them into the KEXINIT message.
 * SshAgreement::serverKex() then reads the server's KEXINIT and takes, for each purpose, the first
 * name of ours that the server also has. It must be given the same offer that was sent, or the two
 * sides would choose differently.
 */
#include "ssh/transport/SshNegotiation.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "crypto/pk/SshWire.h"
#include "crypto/random/Random.h"
#include "ssh/transport/SshMessages.h"
#include "ssh/transport/SshSessionLog.h"

namespace quarvel {

namespace {

using Names = std::vector<std::string_view>;

// The names are views into the list, so its text must outlive them.
Names split(std::string_view list) {
    Names names;
    // The step drops a name and its comma, or the whole rest after the last name. "a,b" drops 2,
    // then 1. A comma at the end adds no empty name, but one in the middle, as in "a,,b", does.
    for (size_t comma; !list.empty(); list.remove_prefix(std::min(comma, list.size() - 1) + 1)) {
        comma = list.find(',');
        names.push_back(list.substr(0, comma));
    }
    return names;
}

// The first of our names that the server has anywhere.
std::string_view choose(std::string_view ours, const Names& theirs) {
    // Our order decides, as SSH lets the client's preference win. With "aes128-ctr,aes256-ctr"
    // against "AES256-CTR,aes128-ctr" the result is "aes128-ctr". The name returned is in our
    // spelling and points into our list.
    for (const std::string_view name : split(ours))
        for (const std::string_view other : theirs)
            if (equalIgnoringCase(name, other)) return name;
    // An empty name is the sign for no match that serverKex() tests for.
    return {};
}

std::string kexMethodsFor(TextView version) {
    const StringBuffer server(version);
    const auto is = [&](const char* text) { return server.contains(text); };
    // Each piece begins with a comma, so that the pieces can be put behind the list in whatever
    // order a server needs.
    static constexpr const char *group1 = ",diffie-hellman-group1-sha1", *group14 = ",diffie-hellman-group14-sha1",
                                *exchanges = ",diffie-hellman-group-exchange-sha256,diffie-hellman-group-exchange-sha1";
    std::string list =
        "curve25519-sha256@libssh.org,curve25519-sha256,ecdh-sha2-nistp256,ecdh-sha2-nistp384,ecdh-sha2-nistp521";
    if (is("Cleo") || is("Erlang") || is("wodFTPD 3") || is("SSHD-CORE-0")) return list + group14 + group1 + exchanges;
    // These servers are offered no group exchange at all; for the others just the order changes.
    if (is("7.7.1.0_openssh") && !is("7.7.1.0_openssh TDI")) return list + group14 + group1;
    if (is("SSH-2.0-EIKONA")) return list + exchanges + group1 + group14;
    return list + group14 + exchanges + group1;
}

std::string ciphersFor(const SshSettings& settings, TextView version) {
    const StringBuffer server(version);
    const std::string chacha = "chacha20-poly1305@openssh.com,";
    const std::string usual =
        "aes128-ctr,aes256-ctr,aes192-ctr,aes128-cbc,aes256-cbc,aes192-cbc,twofish256-cbc,twofish128-cbc,blowfish-cbc,"
        "3des-cbc,arcfour128,arcfour256";
    // Comes before the rules for single servers, so a forced cipher is offered even to a server
    // that has a list of its own below.
    if (!settings.forceCipher.isEmpty()) return std::string(TextView(settings.forceCipher).view());
    if (server.beginsWith("SSH-2.0-ISS_SSH"))
        return "aes256-ctr,aes256-cbc," + chacha + "aes128-ctr,aes192-ctr,aes128-cbc,aes192-cbc";
    if (server.contains("wodFTPD 2.1.4"))
        return "aes128-cbc,twofish128-cbc,blowfish-cbc,3des-cbc,arcfour128,arcfour256";
    // Without the preference the CTR ciphers are still offered, but behind the CBC ones and
    // arcfour, so they win only if the server has none of those.
    if (!settings.preferCtrCiphers)
        return chacha +
               "aes128-cbc,aes256-cbc,aes192-cbc,twofish256-cbc,twofish128-cbc,blowfish-cbc,3des-cbc,arcfour128,"
               "arcfour256,aes128-ctr,aes256-ctr,aes192-ctr";
    return server.contains("SSH-2.0-CoreFTP-0.3") ? usual : chacha + usual;
}

}  // namespace

SshOffer::SshOffer(const SshSettings& settings, TextView version, LogBase& log, bool isFirst) {
    const StringBuffer server(version);
    kexMethods = kexMethodsFor(version);
    // The setting only swaps the first two places; both types are offered either way.
    hostKeyTypes = settings.preferRsaHostKeyAlgorithm ? "ssh-rsa,ssh-dss," : "ssh-dss,ssh-rsa,";
    hostKeyTypes += "ecdsa-sha2-nistp256,rsa-sha2-256,rsa-sha2-512,ssh-ed25519,ecdsa-sha2-nistp384,ecdsa-sha2-nistp521";
    ciphers = ciphersFor(settings, version);
    macs = server.contains("SSH-2.0-CoreFTP-0.3") || server.beginsWith("SSH-2.0-ISS_SSH")
               ? "hmac-sha2-256,hmac-sha1,hmac-md5,hmac-sha2-512,hmac-ripemd160,hmac-sha1-96,none"
               : "hmac-sha1,hmac-md5,hmac-sha2-256,hmac-sha2-512,hmac-ripemd160,hmac-sha1-96,none";
    // The first server gets compression even when the settings forbid it, the last one never by
    // the settings alone.
    allowsCompression = server.contains("SSH-2.0-Unknown") ||
                        (settings.allowCompression && !server.contains("S-Filer Portal Server version 4"));
    // Our first match wins, so "none,zlib,…" means no compression unless the server does not list
    // "none". That form is for a key exchange after the first; without compressesLater "none"
    // stands alone.
    compressions = allowsCompression                      ? "zlib,zlib@openssh.com,none"
                   : settings.compressesLater && !isFirst ? "none,zlib,zlib@openssh.com"
                                                          : "none";
    // All members are set by now; what follows only writes to the log.
    if (!log.isVerbose()) return;
    log.LogData("kexPrefList", kexMethods);
    log.LogDataBool("preferRsaHostKeyAlgorithm", settings.preferRsaHostKeyAlgorithm);
    log.LogData("hostKeyPrefList", hostKeyTypes);
    log.LogData("cipherPrefList", ciphers);
    log.LogData("macPrefList", macs);
    log.LogDataBool("allowCompression", allowsCompression);
}

bool SshOffer::build_kexInit(DataBuffer& payload, LogBase& log) const {
    constexpr size_t cookieSize = 16;
    payload.clear();
    payload.appendChar(SshMessage::kexInit);
    // After a failure the payload holds an unfinished message and must not be sent.
    if (!genRandomBytes(cookieSize, payload, log)) return false;
    // The last one is none of them: it says that we know strict key exchange.
    packSshCString(kexMethods + ",kex-strict-c-v00@openssh.com", payload);
    // The order of the lists is fixed by the protocol, and the enum in serverKex() reads them in
    // the same one.
    packSshCString(hostKeyTypes, payload);
    // Each list goes out twice, for client to server and then server to client. With the two lists
    // before and the two languages after, that makes the ten that a KEXINIT has.
    for (const std::string* list : {&ciphers, &macs, &compressions})
        for (int direction = 0; direction < 2; ++direction) packSshCString(*list, payload);
    for (int direction = 0; direction < 2; ++direction) packSshCString("", payload);  // languages
    packSshBool(false, payload);                                                      // nothing was guessed
    // The protocol keeps this number for later use and wants it to be 0.
    packSshUint32(0, payload);
    return true;
}

// Fills the agreement from the server's KEXINIT and returns true only if everything was agreed.
// After false some members may be set and others not, so none should be used. wantsCompression
// tells the caller that no common compression was found.
bool SshAgreement::serverKex(const SshOffer& offer, std::span<const uint8_t> payload, bool& wantsCompression,
                             SshSessionLog& sessionLog, LogBase& log) {
    LogContextExitor context(log, "serverKex");
    wantsCompression = false;
    ByteReader in(payload);
    if (!in.expect({SshMessage::kexInit})) {
        log.LogError("Unexpected message received.  Expected KEXINIT.");
        StringBuffer type;
        sshMessageName(payload.empty() ? noSshMessage : payload[0], type);
        log.LogDataSb("msgType", type);
        // At most 1024 bytes are logged, however long the wrong message is.
        log.LogDataHex("payload", payload.data(), std::min<size_t>(payload.size(), 1024));
        return false;
    }

    // The values are the places of the lists in the message. Out is client to server, as we are
    // the client. Places 8 and 9, the languages, have no names here but must be read to reach what
    // follows them.
    enum { kex, hostKey, cipherOut, cipherIn, macOut, macIn, compressionOut, compressionIn, listCount = 10 };
    static constexpr const char* titles[] = {
        "Key Algorithms: ", "Host Key Algorithms: ", "Out Encryption: ", "In Encryption: ", "Out MAC: ",
        "In MAC: ",         "Out Compress: ",        "In Compress: "};
    static constexpr const char* tags[] = {"KeyExchangeAlgs", "HostKeyAlgs", "EncCS",  "EncSC",  "MacCS",
                                           "MacSC",           "CompCS",      "CompSC", "LangCS", "LangSC"};
    constexpr size_t cookieSize = 16;
    // These are views into the payload, which has to stay unchanged until the choices are made.
    Names theirs[listCount];
    bool isWhole = in.skip(cookieSize);
    for (int i = 0; i < listCount && isWhole; ++i) {
        ByteReader list;
        if (!(isWhole = in.prefixed32(list))) break;
        const std::string_view text(reinterpret_cast<const char*>(list.rest().data()), list.left());
        theirs[i] = split(text);
        // There are 8 titles for 10 lists, so the test keeps the languages out of the session log
        // and the index within the array.
        if (i < int(std::size(titles))) sessionLog.event(std::string(titles[i]) + std::string(text));
        LogContextExitor listContext(log, tags[i]);
        for (const std::string_view name : theirs[i]) log.LogData("algorithm", name);
    }
    bool guessed;
    // The flag is read to make sure that the message reaches beyond its lists; a shorter one is
    // refused before anything is chosen.
    if (!isWhole || !parseSshBool(in, guessed)) return fail(log, "Error in KEXINIT message from server");

    // All are chosen, so that the log tells everything that is missing.
    bool agreed = true;
    // Logs a choice, or notes the failure without returning, so the later choices still run. It
    // also resets wantsCompression, which matters for the order in chooseCompression.
    const auto settle = [&](std::string_view name, const char* tag, const char* failure) {
        if (!name.empty()) return log.LogData(tag, name);
        agreed = fail(log, failure);
        wantsCompression = false;
    };
    const auto chooseCipher = [&](int list, Direction& direction, const char* tag, const char* failure) {
        const std::string_view name = choose(offer.ciphers, theirs[list]);
        if (name.empty()) log.LogError("No matching crypt algorithms supported.");
        settle(name, tag, failure);
        direction.cipher = findSshCipher(name);
        // A missing match was reported by settle() already. What is left is a name that both sides
        // list but findSshCipher() does not know, as a forced cipher may be.
        if (name.empty() || direction.cipher) return;
        log.LogData("unrecognizedCryptAlg", name);
        agreed = fail(log, "No mutually implemented encryption algorithm is available.");
    };
    const auto chooseMac = [&](int list, Direction& direction, const char* tag, const char* failure) {
        direction.mac = &sshNoMac;
        // With this cipher the MAC lists are not compared, so having no MAC in common is then no
        // failure.
        if (direction.cipher && direction.cipher->isChaChaPoly()) return;  // it has its own
        const std::string_view name = choose(offer.macs, theirs[list]);
        if (name.empty()) log.LogError("No matching mac algorithms supported.");
        settle(name, tag, failure);
        direction.mac = findSshMac(name);
    };
    const auto chooseCompression = [&](int list, Direction& direction, const char* tag, const char* failure) {
        const std::string_view name = choose(offer.compressions, theirs[list]);
        settle(name, tag, failure);
        // Must come after settle(), which has just set it to false. A miss of the key exchange
        // method or host key type further down clears it again.
        if (name.empty()) wantsCompression = true;
        direction.compression = name == "zlib"              ? SshCompression::zlib
                                : name.starts_with("zlib@") ? SshCompression::delayedZlib
                                                            : SshCompression::none;
    };
    // The ciphers must be chosen before the MACs, since chooseMac looks at the cipher of its
    // direction.
    chooseCipher(cipherIn, incoming, "ChosenIncomingEncryption",
                 "Unable to agree upon server-to-client encryption algorithm.");
    chooseCipher(cipherOut, outgoing, "ChosenOutgoingEncryptoin",
                 "Unable to agree upon client-to-server encryption algorithm.");
    chooseMac(macIn, incoming, "ChosenIncomingMac", "Unable to agree upon server-to-client MAC algorithm.");
    chooseMac(macOut, outgoing, "ChosenOutgoingMac", "Unable to agree upon client-to-server MAC algorithm.");
    chooseCompression(compressionIn, incoming, "ChosenIncomingCompression",
                      "Unable to agree upon server-to-client compression algorithm.");
    chooseCompression(compressionOut, outgoing, "ChosenOutgoingCompression",
                      "Unable to agree upon client-to-server compression algorithm.");
    // The server's mark stands among its key exchange methods but is no method. Ours is added only
    // while packing and is not in offer.kexMethods, so choose() cannot pick either of them.
    isStrict = std::ranges::find(theirs[kex], "kex-strict-s-v00@openssh.com") != theirs[kex].end();
    const std::string_view method = choose(offer.kexMethods, theirs[kex]);
    settle(method, "ChosenKexAlgorithm", "Unable to agree upon key exchange algorithm.");
    kexMethod = findSshKexMethod(method);
    const std::string_view type = choose(offer.hostKeyTypes, theirs[hostKey]);
    settle(type, "ChosenHostKeyAlgorithm", "Unable to agree upon host key algorithm.");
    hostKeyType = findSshHostKeyType(type);
    return agreed;
}

}  // namespace quarvel
