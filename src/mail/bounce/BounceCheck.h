#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "mail/bounce/BouncePhrases.h"
#include "mail/email/Email2.h"

namespace quarvel {

// The phrases that a text has. All are looked for in one pass, without regard to the case of ASCII letters.
class FoundPhrases {
public:
    explicit FoundPhrases(std::string text);
    const std::string& text() const { return m_text; }

    // The first of a list; none: null
    const char* first(BounceList list) const;
    const char* firstExact(BounceList list) const;  // in its own letters

    // For each marker that counts, in order, the place behind it. False ends the walk.
    template <class Visit>
    bool forEachMarker(Visit visit) const {
        for (size_t i = 0; i < numMarkers(); ++i)
            if (const auto place = behindMarker(i); place && !visit(*place)) return false;
        return true;
    }

private:
    static size_t numMarkers();
    std::optional<size_t> behindMarker(size_t index) const;

    std::string m_text;
    std::vector<bool> m_has;  // by the phrase's number
};

// Tells bounces, automatic answers and the like from people's mail, and whom they are about.
class BounceCheck {
public:
    enum Type {
        noBounce = 0,
        hardBounce = 1,
        softBounce = 2,
        generalBounce = 3,
        senderBlocked = 5,
        autoReply = 6,
        transientStatus = 7,
        unsubscribe = 9,
        virusNotice = 10,
        suspected = 11,
        challenge = 12,
        relaySuccess = 14,
        abuseReport = 15,
    };
    static const char* describe(int type);

    BounceCheck(Email2& mail, LogBase& log) : m_mail(mail), m_log(log), m_data(std::string()) {}
    int checkEmail();

    std::string address;                                       // whom it is about
    const std::string& data() const { return m_data.text(); }  // on which the decision rests

private:
    int decided(int type, const char* rule);
    int matched(int type, const char* rule, const char* phrase);

    void prepare();
    std::string collectData();
    std::string field(const char* name) const;
    std::string fromField() const;
    std::string bodyOf(const MimeMessage2& part) const;
    std::string firstRecipientOfHeaders();

    int check();
    int checkSpecialCases1();
    int checkMultipartReport();
    int checkSpecialSubjects();
    int checkSubjectList();
    int checkFromAddrList();
    int checkSpecialCases2();
    int checkSpecialCases3();

    int checkEmailBody();
    int judgeBody();
    int judgeMarked();
    int judgeAttachedMessage();
    int judgeByTable();
    std::string candidateAt(size_t place) const;
    bool isAutoReply();

    Email2& m_mail;
    LogBase& m_log;
    std::string m_subject, m_fromAddress, m_fromName, m_plainText;
    bool m_isReport = false;
    FoundPhrases m_data;
    std::optional<std::pair<int, std::string>> m_bodyResult;  // of the data as they are
};

}  // namespace quarvel
