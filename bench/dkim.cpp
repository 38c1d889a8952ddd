// Signing a mail of 100 MB, beside hashing it.

#include <chrono>
#include <cstdio>
#include <string>

#include "MustHold.h"
#include "core/LogBase.h"
#include "crypto/hash/HashDispatch.h"
#include "crypto/pk/RsaEngine.h"
#include "mail/dkim/DkimSigner.h"

using namespace quarvel;

// Compares the time of signing with that of one SHA-256 pass over the same mail, for two bodies
// and both canonical forms, each as the best of seven runs. One body has numbered lines of prose
// with many blanks, the other unbroken lines of 76 characters. The key is made once, before any
// timing, and the hashing time is taken anew for each body, since their sizes differ slightly.
template <class Work>
static double best(Work work) {
    double best = 1e9;
    for (int i = 0; i < 7; ++i) {
        const auto start = std::chrono::steady_clock::now();
        work();
        best =
            std::min(best, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

int main() {
    LogNull log;
    auto key = std::make_shared<_qvPublicKey>();
    key->initNewKey(_qvPublicKey::rsa);
    mustHold(Rsa2::rsaGenerateKey(256, 65537, *key->rsaKey(), log), "a new key");
    std::string words, lines;
    // The counter makes each line different, and each ends in CRLF, as mail requires.
    for (int i = 0; words.size() < 100'000'000; ++i)
        words += "All work and no play makes Jack a dull boy, number " + std::to_string(i) + ".\r\n";
    const std::string base64(76, 'A');
    while (lines.size() < 100'000'000) lines.append(base64).append("\r\n");
    for (const auto& [name, body] : {std::pair{"text", &words}, std::pair{"base64", &lines}}) {
        const std::string mail = "From: a@example.com\r\n\r\n" + *body;
        uint8_t digest[32];
        const double hash = best([&] { doHash(mail.data(), mail.size(), digest, HashId::sha256); });
        for (const char* form : {"simple", "relaxed"}) {
            DkimSettings settings{
                .algorithm = "rsa-sha256", .canonicalization = form, .domain = "example.com", .headers = "from"};
            settings.privateKey = key;
            DataBuffer out;
            const double sign = best([&] { mustHold(addDkimSig(mail, settings, out, log), "signing"); });
            // Simple leaves the body's lines as they are, while relaxed has to look for blanks in
            // them, hence the looser limit.
            std::printf("%s, %s: %.0f ms, %.2f of hashing's time (wanted: at most %s)\n", name, form, sign, sign / hash,
                        form[0] == 's' ? "1.2" : "3");
        }
    }
}
