#pragma once

#include "core/LogBase.h"
#include "core/SecureData.h"
#include "core/XString.h"

namespace quarvel {

// A password among an object's settings, or another text that proves who logs in. It is kept enciphered.
class KeptPassword {
public:
    KeptPassword() = default;
    KeptPassword(const KeptPassword&) = default;
    KeptPassword(KeptPassword&&) = default;
    KeptPassword& operator=(const KeptPassword& other) { return *this = KeptPassword(other); }
    KeptPassword& operator=(KeptPassword&&) = default;

    void set(TextView text) {
        LogNull log;
        if (text.empty() || !m_text.setSecString(m_key, text, log)) m_text.secureClear();
    }
    // Replaces the output, which is wiped when it is freed.
    void get(XString& out) const {
        LogNull log;
        out.setSecure(true);
        out.secureClear();
        if (!isEmpty()) m_text.getSecString(m_key, out, log);
    }
    bool isEmpty() const { return m_text.isEmpty(); }
    bool equals(const KeptPassword& other) const {
        XString mine, others;
        get(mine);
        other.get(others);
        return mine.equalsX(others);
    }

private:
    mutable DataBuffer m_key;
    qvSecureString m_text;
};

}  // namespace quarvel
