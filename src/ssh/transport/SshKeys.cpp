/*
 * Carries key exchanges through on a live connection, the first one as well as later ones.
 * startExchange creates m_exchange and sets m_holds; takeExchangeMessage feeds it the server's
 * messages, writes the answers and installs the keys of each direction at its own NEWKEYS. When an
 * exchange is done, m_exchanges goes up, which is what reKey and awaitFirstKeys wait for. m_lock
 * guards the state shared with other callers.
 */
#include "ssh/transport/SshMessages.h"
#include "ssh/transport/SshTransport.h"

// Key exchanges of a connection that others go on using.

namespace quarvel {

void SshTransport::getFingerprint(StringBuffer& out) const {
    std::lock_guard lock(m_lock);
    out.setString(m_fingerprint);
}

void SshTransport::getIncomingAlgorithmNames(StringBuffer& cipher, StringBuffer& mac, StringBuffer& compression) const {
    std::lock_guard lock(m_lock);
    cipher.setString(m_incomingCipher->name);
    // With ChaCha20-Poly1305 the cipher authenticates the packets itself, so its own MAC is named
    // instead of the agreed one.
    mac.setString(m_incomingCipher->isChaChaPoly() ? "poly1305" : m_incomingMac->name);
    const bool isCompressed = m_incomingCompression == SshCompression::zlib ||
                              (m_incomingCompression == SshCompression::delayedZlib && m_isLoggedIn);
    compression.setString(isCompressed ? "yes" : "no");
}

bool SshTransport::reKey(const SocketParams& io, LogBase& log) {
    LogContextExitor context(log, "reKey");
    // If an exchange is already under way, startExchange begins no second one, and the wait ends
    // when that one raises the count.
    const uint64_t before = m_exchanges;
    if (before == 0) return fail(log, "Not yet connected to an SSH server.");
    return startExchange(log) && await([=, this] { return m_exchanges > before; }, readTimeoutMs, io, log);
}

// Sends our KEXINIT, unless an exchange is under way. From now on other messages wait until it has our NEWKEYS.
bool SshTransport::startExchange(LogBase& log) {
    {
        std::lock_guard lock(m_lock);
        if (m_exchange) return true;
        auto exchange =
            std::make_unique<SshKeyExchange>(settings, m_serverVersion, m_sessionId.bytes(), sessionLog(), log);
        Bytes kexInit;
        if (!exchange->begin(kexInit, log) || !m_writer->write(kexInit, m_unsent, log)) return false;
        // Stored only once the KEXINIT is written, so a failure leaves no exchange behind that
        // would keep a later call from starting one.
        m_exchange = std::move(exchange);
        m_holds = true;
    }
    sessionLog().sent("KEXINIT");
    return flushOut(log) || fail(log, "Error sending KEXINIT message to server");
}

// As long as something comes, the server has not fallen silent: it has more time, if not for ever.
bool SshTransport::awaitFirstKeys(const SocketParams& io, LogBase& log) {
    for (uint64_t received = m_received;; received = m_received) {
        if (!mayStillSetUp(io, log)) return false;
        if (await([this] { return m_exchanges > 0; }, idleTimeoutMs, io, log)) return true;
        // Only a timeout during which something was received earns another round; other errors and
        // a silent server end the wait.
        if (!io.hasOnlyTimedOut() || m_received == received) return false;
    }
}

bool SshTransport::takeExchangeMessage(Bytes payload, LogBase& log) {
    // The server begins one: it gets our KEXINIT first.
    if (payload[0] == SshMessage::kexInit && !startExchange(log)) return false;
    SshKeyExchange* exchange;
    {
        std::lock_guard lock(m_lock);
        exchange = m_exchange.get();
    }
    if (!exchange) return fail(log, "A message of a key exchange came out of its turn.");

    std::vector<SshKeyExchange::Message> answers;
    // Runs without m_lock, so its long calculations do not hold up callers such as getFingerprint.
    const bool isRight = exchange->receive(payload, answers, log);
    {
        std::lock_guard lock(m_lock);
        // Copied before the result is looked at, so the fingerprint can be read even if the
        // signature failed.
        if (!exchange->fingerprint().isEmpty()) m_fingerprint.setString(exchange->fingerprint());
        if (!isRight) return false;
        // Strictness is settled by the first KEXINIT alone and then holds for later exchanges,
        // too. It demands that nothing came before that message.
        if (payload[0] == SshMessage::kexInit && m_exchanges == 0) {
            m_isStrict = exchange->isStrict();
            if (m_isStrict && m_received > 1) return fail(log, "The server's first message is no KEXINIT.");
        }
        for (const auto& answer : answers) {
            sessionLog().sent(answer.name);
            if (!m_writer->write(answer.payload.bytes(), m_unsent, log)) return false;
        }
        // Our NEWKEYS must be written above under the old keys before the new ones go in. hasKeys
        // stays true when the server's NEWKEYS arrives, but by then m_holds is false, so the keys
        // are not installed twice.
        if (exchange->hasKeys() && m_holds && !installOutgoing(log)) return false;
        if (exchange->step() == SshKeyExchange::Step::done) {
            if (!installIncoming(log)) return false;
            // Set once: a later exchange has a new hash, but the session keeps its first one.
            if (m_sessionId.isEmpty()) m_sessionId.appendDb(exchange->exchangeHash());
            m_exchange.reset();
            ++m_exchanges;
        }
    }
    flushOut(log);
    return true;
}

// Behind our NEWKEYS go the messages that waited for it.
bool SshTransport::installOutgoing(LogBase& log) {
    SshProtection& keys = m_exchange->outgoing;
    // Remembers what was agreed, as keys.compression may be set to none below;
    // startDelayedCompression looks here after the login.
    m_outgoingCompression = keys.compression;
    if (keys.compression == SshCompression::delayedZlib && !m_isLoggedIn) {
        log.LogInfo("Delay compression until after USERAUTH_SUCCESS");
        keys.compression = SshCompression::none;
    }
    const bool isCompressed = keys.compression != SshCompression::none;
    log.LogInfo(isCompressed ? "Outgoing compression is now zlib." : "No outgoing compression.");
    log.updateLastJsonData("outgoingCompression", isCompressed ? "zlib" : "none");
    log.LogInfo(std::string("Outgoing encryption is now ") + keys.cipher->title);
    log.updateLastJsonData("outgoingCryptAlg", keys.cipher->name);
    if (!keys.cipher->isChaChaPoly()) log.updateLastJsonData("outgoingMacAlg", keys.mac->name);
    // Moves the keys away, so whatever reads them has to stand above this line.
    if (!m_writer->install(std::move(keys), log)) return false;
    if (m_isStrict) m_writer->restartSequence();
    m_holds = false;
    for (const DataBuffer& message : std::exchange(m_held, {})) {
        if (!m_writer->write(message.bytes(), m_unsent, log)) return false;
        ++m_packed;
    }
    m_heldSize = 0;
    return true;
}

bool SshTransport::installIncoming(LogBase& log) {
    SshProtection& keys = m_exchange->incoming;
    m_incomingCipher = keys.cipher;
    m_incomingMac = keys.mac;
    m_incomingCompression = keys.compression;
    if (keys.compression == SshCompression::delayedZlib && !m_isLoggedIn) keys.compression = SshCompression::none;
    const bool isCompressed = keys.compression != SshCompression::none;
    log.LogInfo(isCompressed ? "Incoming compression is now zlib." : "No incoming compression.");
    log.updateLastJsonData("incomingCompression", isCompressed ? "zlib" : "none");
    log.updateLastJsonData("incomingCryptAlg", keys.cipher->name);
    if (keys.cipher->isChaChaPoly())
        log.LogInfo(std::string("Incoming encryption is now ") + keys.cipher->title);
    else if (keys.mac->size == 0)
        log.LogInfo("No incoming MAC???");
    else
        log.updateLastJsonData("incomingMacAlg", keys.mac->name);
    if (m_isStrict) m_reader->restartSequence();
    return m_reader->install(std::move(keys), log);
}

void SshTransport::startDelayedCompression(LogBase& log) {
    std::lock_guard lock(m_lock);
    // std::exchange sets the flag and returns its old value, so a second call does nothing. Before
    // the first exchange is done, the flag stays unset.
    if (m_exchanges == 0 || std::exchange(m_isLoggedIn, true)) return;
    if (m_incomingCompression == SshCompression::delayedZlib) m_reader->startCompression();
    if (m_outgoingCompression != SshCompression::delayedZlib) return;
    m_writer->startCompression();
    log.LogInfo("Outgoing compression is now zlib.");
}

}  // namespace quarvel
