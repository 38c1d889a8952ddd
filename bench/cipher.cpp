// Ciphers beside the host's own crypto, in pieces of 64 KB.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "MustHold.h"
#include "core/LogBase.h"
#include "crypto/cipher/Crypt.h"

using namespace quarvel;

namespace {

// Runs each row of a table through the library's cipher in this process and then through the same
// cipher in a Node.js child, and prints both speeds with their ratio. Both sides keep one
// schedule: twenty runs of at least 20 ms, in batches of eight pieces, of which the best counts. A
// row is the sole input of both sides, so a further cipher needs just a further row. Keys are set
// up before the clock starts, and the message stays open through all runs.
constexpr size_t pieceSize = 65536;

// The rows below fill these fields by position, so their order matters. Lengths are in bytes, as
// Node.js takes them for its buffers.
struct Measurement {
    const char* hostName;
    int id, mode, keyBytes, ivBytes;
    bool encrypting;
    double wanted;  // the least that is good enough, in times of the host's speed
};

// A wanted of 0 means that the row is printed but can't be marked as too slow, since no ratio is
// below 0.
constexpr Measurement measurements[] = {
    {"aes-128-cbc", CipherId::aes, CipherMode::cbc, 16, 16, true, 0},
    {"aes-128-cbc", CipherId::aes, CipherMode::cbc, 16, 16, false, 0.7},
    {"aes-256-cbc", CipherId::aes, CipherMode::cbc, 32, 16, false, 0.7},
    {"aes-128-ctr", CipherId::aes, CipherMode::ctr, 16, 16, true, 0.7},
    {"aes-256-ctr", CipherId::aes, CipherMode::ctr, 32, 16, true, 0.7},
    {"aes-128-gcm", CipherId::aes, CipherMode::gcm, 16, 12, true, 0.7},
    {"aes-256-gcm", CipherId::aes, CipherMode::gcm, 32, 12, false, 0.7},
    {"chacha20-poly1305", CipherId::chacha, CipherMode::aead, 32, 12, true, 0.5},
    {"chacha20-poly1305", CipherId::chacha, CipherMode::aead, 32, 12, false, 0.5},
    {"des-ede3-cbc", CipherId::des, CipherMode::cbc, 24, 8, true, 0},
    {"bf-cbc", CipherId::blowfish, CipherMode::cbc, 16, 8, true, 0},
    {"rc4", CipherId::arc4, CipherMode::cbc, 16, 0, true, 0},
};

// Bytes a second in the best of some runs.
double ours(const Measurement& m) {
    LogNull log;
    _qvSymSettings settings;
    settings.cipherMode = m.mode;
    settings.key.appendCharN(7, size_t(m.keyBytes));
    // The settings count the key in bits: 16 bytes become 128.
    settings.keyLength = m.keyBytes * 8;
    settings.ivLength = size_t(m.ivBytes);
    // The buffer gets 16 zero bytes whatever the cipher; the row's own length, such as 12 for GCM,
    // goes into ivLength.
    settings.iv.appendCharN(0, 16);
    auto cipher = createNewCrypt(m.id);
    _qvCryptContext context;
    // Called once, so that the runs measure the bulk work alone and not the key's set-up.
    cipher->beginMessage(m.encrypting, settings, context, log);
    DataBuffer in, out;
    in.appendCharN(7, pieceSize);
    double best = 0;
    for (int run = 0; run < 20; ++run) {
        using Clock = std::chrono::steady_clock;
        const auto start = Clock::now();
        double seconds = 0, bytes = 0;
        // The clock is read once for eight pieces, or 524,288 bytes, to keep its cost out of the
        // result. At 1 GB/s a batch takes about 0.52 ms, so a run ends after some 39 batches.
        for (; seconds < 0.02; seconds = std::chrono::duration<double>(Clock::now() - start).count()) {
            for (int i = 0; i < 8; ++i, bytes += pieceSize) {
                // Without this the output might pile up from piece to piece. The decrypting rows
                // get the same sevens as input, not real ciphertext; that works since nothing here
                // ends the message and asks for its padding or tag.
                out.clear();
                mustHold(m.encrypting ? cipher->encryptSegment(context, settings, in.bytes(), out, log)
                                      : cipher->decryptSegment(context, settings, in.bytes(), out, log),
                         m.hostName);
            }
        }
        best = std::max(best, bytes / seconds);
    }
    return best;
}

double hosts(const Measurement& m) {
    // The script stands between double quotes in a shell command, so it must not contain double
    // quotes, dollar signs, backquotes or backslashes. Its arguments arrive as strings, hence the
    // unary plus and the comparisons with '0' and '1'. Its 65536 must stay equal to pieceSize.
    static constexpr const char* program = R"(
        const [name, keyBytes, ivBytes, encrypting] = process.argv.slice(1);
        const crypto = require('crypto'), iv = ivBytes === '0' ? null : Buffer.alloc(+ivBytes);
        const make = encrypting === '1' ? crypto.createCipheriv : crypto.createDecipheriv;
        const cipher = make(name, Buffer.alloc(+keyBytes, 7), iv, /poly/.test(name) ? { authTagLength: 16 } : {});
        const piece = Buffer.alloc(65536, 7);
        let best = 0;
        for (let run = 0; run < 20; ++run) {
            const start = process.hrtime.bigint();
            let seconds = 0, bytes = 0;
            for (; seconds < 0.02; seconds = Number(process.hrtime.bigint() - start) / 1e9)
                for (let i = 0; i < 8; ++i, bytes += piece.length) cipher.update(piece);
            best = Math.max(best, bytes / seconds);
        }
        console.log(best);)";
    // OpenSSL 3 keeps Blowfish and RC4 in its legacy provider, which Node.js loads only with this
    // option.
    const std::string command = "node --openssl-legacy-provider -e \"" + std::string(program) + "\" " + m.hostName +
                                " " + std::to_string(m.keyBytes) + " " + std::to_string(m.ivBytes) +
                                (m.encrypting ? " 1" : " 0");
    std::FILE* run = popen(command.c_str(), "r");
    double speed = 0;
    // If Node.js is absent or rejects the cipher, no number arrives and the whole program ends
    // here.
    mustHold(run && std::fscanf(run, "%lf", &speed) == 1, "the host's cipher");
    pclose(run);
    return speed;
}

}  // namespace

int main() {
    for (const Measurement& m : measurements) {
        // The two are measured one after the other, never at once. With 900 MB/s here and 1200
        // MB/s there the ratio is 0.75, which passes a row that wants 0.7.
        const double a = ours(m), b = hosts(m), ratio = a / b;
        std::printf("%-18s %s %6.0f MB/s   host %6.0f MB/s   %5.2f times%s\n", m.hostName,
                    m.encrypting ? "encrypt" : "decrypt", a / 1e6, b / 1e6, ratio,
                    ratio < m.wanted ? "   TOO SLOW" : "");
    }
}
