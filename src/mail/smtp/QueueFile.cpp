#include "mail/smtp/QueueFile.h"

#include "core/Version.h"
#include "crypto/cipher/CryptAes.h"
#include "header/MimeHeader.h"
#include "io/FileReplacement.h"
#include "io/FileSys.h"
#include "io/SystemSettings.h"
#include "mail/email/Email2.h"

namespace quarvel {

namespace {

constexpr const char* versionField = "x-SPOOLQ-Version";  // the last one

// AES with 128 bits, CBC and an IV of zeros; the service wants the padding twice.
class QueueCipher {
public:
    explicit QueueCipher(TextView key) {
        m_settings.setKeyLength(128, CipherId::aes);
        m_settings.setKeyFromPassword(key);
    }

    void encrypt(TextView value, StringBuffer& out, LogBase& log) {
        if (value.empty()) return;
        SecretBytes padded;
        DataBuffer encrypted;
        padded.appendStr(value);
        const size_t count = blockSize - value.size() % blockSize;
        for (size_t i = 0; i < count; ++i) padded.appendChar(uint8_t(count));
        if (_qvCryptAes2().encryptAll(m_settings, padded, encrypted, log))
            out.appendBase64(encrypted.getData(), encrypted.getSize());
    }

    // Empty when it cannot be read
    void decrypt(const StringBuffer& value, XString& out, LogBase& log) {
        DataBuffer encrypted;
        SecretBytes text;
        out.setSecure(true);
        out.clear();
        if (value.isEmpty() || !value.decodeBinary("base64", encrypted, log) ||
            !_qvCryptAes2().decryptAll(m_settings, encrypted, text, log))
            return;
        text.unpad(CipherPadding::pkcs7, blockSize);
        out.setFromUtf8(text.text());
    }

private:
    static constexpr size_t blockSize = 16;
    _qvSymSettings m_settings;
};

bool readQueueValue(TextView name, StringBuffer& out, LogBase& log) {
    return readProductValue("quarvel", "Spoolq", name, out, log) && !out.isEmpty();
}

const char* yesNo(bool yes) { return yes ? "yes" : "no"; }

StringBuffer decimal(int number) {
    StringBuffer text;
    text.appendInt(number);
    return text;
}

}  // namespace

bool QueueFile::save(TextView mime, LogBase& log) const {
    StringBuffer directory, key;
    key.setSecure(true);
    if (!readQueueValue("QueueDir", directory, log))
        return fail(log,
                    "Quarvel Spoolq may not be installed on this computer, or your application may need administrative "
                    "privileges to access the registry.");
    log.LogDataSb("QueueDir", directory);
    if (!readQueueValue("QueueKey", key, log))
        return fail(log, "There is no queue key, and without it nothing is written.");

    QueueCipher cipher(key);
    MimeHeader header;
    auto add = [&](const char* name, TextView value) {
        header.replaceOrAddMimeField(name, value, {.allowEmpty = true}, log);
    };
    auto addGiven = [&](const char* name, TextView value) {
        if (!value.empty()) add(name, value);
    };
    auto addSecret = [&](const char* name, TextView value) {
        StringBuffer encrypted;
        cipher.encrypt(value, encrypted, log);
        add(name, encrypted);
    };
    XBurnAfterUsing password;
    smtp.password.get(password);
    add("x-sendMime", "yes");
    add("x-from", from);
    add("x-bounceAddr", bounceAddress);
    add("x-recipients", recipients);
    addSecret("x-smtpPort", decimal(smtp.port));
    addSecret("x-smtpHost", smtp.host);
    addSecret("x-smtpUsername", smtp.username);
    addSecret("x-smtpPassword", password);
    addSecret("x-smtpDomain", smtp.loginDomain);
    addSecret("x-smtpAuthMethod", smtp.authMethod);
    add("x-sendIndividual", yesNo(sendIndividual));
    add("x-startTls", yesNo(smtp.startTls));
    add("x-ssl", yesNo(smtp.ssl));
    add("x-autoGenMsgId", yesNo(autoGenMessageId));
    addGiven("x-clientIpAddr", connection.clientIpAddress);
    addGiven("x-heloHostname", smtp.heloHostname);
    addGiven("x-dsnNotify", smtp.dsnNotify);
    addGiven("x-dsnEnvid", smtp.dsnEnvid);
    addGiven("x-dsnRet", smtp.dsnRet);
    if (const auto& socks = connection.socks; socks.version != 0) {
        add("x-socksVersion", decimal(socks.version));
        add("x-socksPort", decimal(socks.port));
        addGiven("x-socksUsername", socks.username);
        if (!socks.password.isEmpty()) addSecret("x-socksPassword", socks.password);
        addGiven("x-socksHostname", socks.hostname);
    }
    if (const auto& proxy = connection.httpProxy; proxy.hasHttpProxy()) {
        add("x-httpProxyPort", decimal(proxy.port));
        addGiven("x-httpProxyAuthMethod", proxy.authMethod);
        addGiven("x-httpProxyUsername", proxy.username);
        addGiven("x-httpProxyHostname", proxy.hostname);
        if (!proxy.password.isEmpty()) addSecret("x-httpProxyPassword", proxy.password);
    }
    add(versionField, libraryVersion());

    StringBuffer fields;
    header.getMimeHeader(fields, nullptr, 0, false, log);
    fields.appendCrlf();

    // The setting may also name the file itself.
    directory.trim();
    StringBuffer path(directory);
    if (path.endsWith("/") || path.endsWith("\\") || FileSys::isDirectory(path, nullptr, log)) {
        if (!path.endsWith("/") && !path.endsWith("\\")) path.appendChar('/');
        Email2::createNewObject(log)->generateEmlFilename(path);
    }
    log.LogDataSb("SendQFilename", path);
    FileReplacement file;
    if (!file.begin(path, log) || !file.handle().writeBytes(fields.getString(), fields.getSize(), log) ||
        !file.handle().writeBytes(mime.data(), mime.size(), log) || !file.commit(log))
        return fail(log, "Failed to write EML file.");
    log.LogInfo("Successfully wrote .eml to queue directory");
    return true;
}

bool QueueFile::isOne(TextView text) {
    constexpr size_t searched = 200'000;
    return text.view().substr(0, searched).find(versionField) != std::string_view::npos;
}

bool QueueFile::load(TextView file, TextView& mime, LogBase& log) {
    constexpr size_t shortestMail = 20;
    const size_t version = file.view().find(versionField);
    const size_t lineEnd = version == std::string_view::npos ? version : file.view().find('\n', version);
    if (lineEnd == std::string_view::npos || file.size() - lineEnd - 1 < shortestMail) return false;
    mime = file.view().substr(lineEnd + 1);

    StringBuffer key;
    key.setSecure(true);
    if (!readQueueValue("QueueKey", key, log)) return fail(log, "There is no queue key to read the settings with.");
    QueueCipher cipher(key);
    MimeHeader header;
    header.loadMimeHeaderText(file.view().substr(0, lineEnd + 1), nullptr, 0, {}, log);
    auto read = [&](const char* name) {
        StringBuffer value;
        header.getMimeFieldUtf8(name, value);
        return value;
    };
    auto readText = [&](const char* name) { return XString(read(name)); };
    auto readSecret = [&](const char* name) {
        XString value;
        cipher.decrypt(read(name), value, log);
        return value;
    };
    from = read("x-from");
    recipients = read("x-recipients");
    bounceAddress = read("x-bounceAddr");
    if (bounceAddress.isEmpty()) bounceAddress = from;

    ConnectionSettings::HttpProxy& proxy = connection.httpProxy;
    proxy.hostname = readText("x-httpProxyHostname");
    const bool hasProxy = !proxy.hostname.isEmpty();
    proxy.authMethod = hasProxy ? readText("x-httpProxyAuthMethod") : XString();
    proxy.password = readSecret("x-httpProxyPassword");
    proxy.port = read("x-httpProxyPort").intValue();
    if (hasProxy) proxy.username = readText("x-httpProxyUsername");

    ConnectionSettings::Socks& socks = connection.socks;
    socks.hostname = readText("x-socksHostname");
    socks.username = readText("x-socksUsername");
    socks.password = readSecret("x-socksPassword");
    socks.port = read("x-socksPort").intValue();
    socks.version = read("x-socksVersion").intValue();

    smtp.host = StringBuffer(readSecret("x-smtpHost"));
    smtp.port = readSecret("x-smtpPort").intValue();
    smtp.username = readSecret("x-smtpUsername");
    smtp.password.set(readSecret("x-smtpPassword"));
    smtp.loginDomain = readSecret("x-smtpDomain");
    smtp.authMethod = StringBuffer(readSecret("x-smtpAuthMethod"));
    smtp.startTls = read("x-startTls").equals("yes");
    smtp.ssl = read("x-ssl").equals("yes");
    connection.clientIpAddress = readText("x-clientIpAddr");
    smtp.heloHostname = read("x-heloHostname");
    smtp.dsnNotify = read("x-dsnNotify");
    smtp.dsnEnvid = read("x-dsnEnvid");
    smtp.dsnRet = read("x-dsnRet");
    log.LogDataSb("sbHost", smtp.host);
    log.LogDataLong("sbPort", smtp.port);
    log.LogDataX("sbLogin", smtp.username);
    return true;
}

}  // namespace quarvel
