#pragma once

#include <cstdio>
#include <string>
#include <vector>

// What Node's crypto makes of many messages, asked in one run of the program.
class CipherJudge {
public:
    // The name is Node's; texts are hexadecimal. Returns the message's number.
    size_t ask(const std::string& name, const std::string& key, const std::string& iv, const std::string& text,
               bool padding, const std::string& aad = "") {
        m_questions += name + " " + (key.empty() ? "-" : key) + " " + (iv.empty() ? "-" : iv) + " " +
                       (text.empty() ? "-" : text) + " " + (padding ? "1" : "0") + " " + (aad.empty() ? "-" : aad) +
                       "\n";
        return m_count++;
    }

    // The encrypted texts, each followed by its tag if it has one.
    std::vector<std::string> answers() const {
        static constexpr const char* program = R"(
            const crypto = require('crypto');
            for (const line of require('fs').readFileSync(process.argv[1], 'latin1').trim().split('\n')) {
                const [name, key, iv, text, padding, aad] = line.split(' ');
                const hex = (s) => Buffer.from(s === '-' ? '' : s, 'hex');
                const tagged = /gcm|poly1305/.test(name);
                const cipher = crypto.createCipheriv(name, hex(key), iv === '-' ? null : hex(iv),
                                                     tagged ? { authTagLength: 16 } : {});
                cipher.setAutoPadding(padding === '1');
                if (tagged) cipher.setAAD(hex(aad));
                const out = [cipher.update(hex(text)), cipher.final()];
                if (tagged) out.push(cipher.getAuthTag());
                console.log(Buffer.concat(out).toString('hex'));
            })";
        char path[] = "/tmp/cipher-judge-XXXXXX";
        const int file = mkstemp(path);
        std::FILE* questions = file < 0 ? nullptr : fdopen(file, "w");
        if (!questions) return {};
        std::fwrite(m_questions.data(), 1, m_questions.size(), questions);
        std::fclose(questions);
        std::FILE* run =
            popen(("node --openssl-legacy-provider -e \"" + std::string(program) + "\" " + path).c_str(), "r");
        std::vector<std::string> lines(1);
        for (int c; run && (c = std::fgetc(run)) != EOF;) c == '\n' ? lines.emplace_back() : lines.back() += char(c);
        if (run) pclose(run);
        std::remove(path);
        lines.pop_back();
        return lines;
    }

private:
    std::string m_questions;
    size_t m_count = 0;
};
