// The language that a mail seems to be in, by its charset and the letters in it.

#include <algorithm>
#include <optional>

#include "core/MethodFrame.h"
#include "core/Unicode.h"
#include "mail/api/Email.h"
#include "text/HtmlHelp.h"
#include "text/UnicodeInfo.h"

namespace quarvel {

namespace {

using Info = UnicodeInfo;

struct Script {
    int script;
    const char* language;
};

// Of letters alike many, the first of these counts.
constexpr Script mainScripts[] = {
    {Info::vietnamese, "vietnamese"}, {Info::cyrillic, "russian"}, {Info::centralEuropean, "central"},
    {Info::japanese, "japanese"},     {Info::arabic, "arabic"},    {Info::hebrew, "hebrew"},
    {Info::greek, "greek"},           {Info::korean, "korean"},    {Info::thai, "thai"},
    {Info::chinese, "chinese"}};
constexpr const char* otherLanguages[] = {"devanagari", "bengali", "gurmukhi", "gujarati",  "oriya",
                                          "tamil",      "teluga",  "kannada",  "malayalam", "sinhala",
                                          "lao",        "tibetan", "myanmar"};

// What charsets tell. Many mails name one that they make no use of, so that most must show some letters of it.
constexpr struct {
    std::string_view names[3];  // "x*": begins so, "*x": ends so
    int script;                 // none: needs no letters
    const char* language;
} charsets[] = {{{"windows-1250", "iso-8859-2"}, Info::centralEuropean, "central"},
                {{"windows-1254", "iso-8859-9"}, -1, "turkish"},
                {{"windows-1257", "iso-8859-4"}, -1, "baltic"},
                {{"windows-1258"}, -1, "vietnamese"},
                {{"windows-1251", "iso-8859-5", "koi*"}, Info::cyrillic, "russian"},
                {{"windows-1253", "iso-8859-7"}, Info::greek, "greek"},
                {{"windows-1255", "iso-8859-8"}, Info::hebrew, "hebrew"},
                {{"windows-1256", "iso-8859-6"}, Info::arabic, "arabic"},
                {{"windows-874"}, Info::thai, "thai"},
                {{"*jis", "*jp"}, Info::japanese, "japanese"},
                {{"ks-c*", "*-kr"}, Info::korean, "korean"},
                {{"big5", "gb*", "*-cn"}, Info::chinese, "chinese"}};

bool isNamed(std::string_view charset, std::string_view name) {
    if (name.ends_with('*')) return charset.starts_with(name.substr(0, name.size() - 1));
    if (name.starts_with('*')) return charset.ends_with(name.substr(1));
    return !name.empty() && charset == name;
}

// With the number of the rule that decided, for the log
struct Guess {
    const char* language;
    int rule;
};

class LanguageGuess {
public:
    LanguageGuess(TextView subject, TextView body) {
        m_subject.countChars(utf8ToUtf16(subject));
        m_body.countChars(utf8ToUtf16(body));
    }

    std::optional<Guess> byCharset(std::string_view charset) const {
        int rule = 1;
        for (auto& one : charsets) {
            const int first = rule;
            rule += one.script < 0 ? 1 : 2;
            if (std::none_of(std::begin(one.names), std::end(one.names),
                             [&](auto name) { return isNamed(charset, name); }))
                continue;
            if (one.script < 0 || m_subject.getCount(one.script) > 0) return Guess{one.language, first};
            const uint32_t inBody = m_body.getCount(one.script);
            const bool isEnough =
                one.script == Info::centralEuropean ? inBody > 0 : 2 * inBody > m_body.getCount(Info::latin1);
            if (isEnough) return Guess{one.language, first + 1};
        }
        return {};
    }

    Guess byLetters() const {
        if (auto guess = byLettersOf(m_subject, 1, 22)) return *guess;
        return byLettersOf(m_body, 10, 31).value_or(Guess{"latin1", 40});
    }

private:
    // A few letters more or less make no difference in a long text, nor do many in either.
    static std::optional<Guess> byLettersOf(const UnicodeInfo& text, uint32_t step, int firstRule) {
        constexpr uint32_t enough = 26;
        auto weight = [&](const Script& one) {
            return std::min((text.getCount(one.script) + step - 1) / step, enough);
        };
        const Script& most = *std::max_element(std::begin(mainScripts), std::end(mainScripts),
                                               [&](auto& a, auto& b) { return weight(a) < weight(b); });
        const bool hasVietnameseMarks = text.getCount(Info::vietnamese) > step;
        if (weight(most) > 0) {
            const int place = int(&most - mainScripts);
            const bool isVietnamese = most.script == Info::centralEuropean && hasVietnameseMarks;
            return Guess{isVietnamese ? "vietnamese" : most.language,
                         place == 0 ? firstRule * 10 : firstRule + place - 1};
        }
        const int otherRule = (firstRule + 9) / 10 * 100;
        for (size_t i = 0; i < std::size(otherLanguages); ++i)
            if (text.getCount(Info::devanagari + int(i)) > 0) return Guess{otherLanguages[i], otherRule};
        if (text.getCount(Info::georgian) > 0) return Guess{"georgian", otherRule};
        return {};
    }

    UnicodeInfo m_subject, m_body;
};

}  // namespace

void ClsEmail::get_Language(XString& out) {
    MethodFrame frame(*this, "Language", MethodFrame::brief);
    StringBuffer charset(m_mail->common.charset.getName());
    charset.toLowerCase();
    charset.replaceChar('_', '-');
    frame.log().LogDataSb("charset", charset);
    for (const char* western : {"windows-1252", "iso-8859-1", "us-ascii"})
        if (charset.equals(western)) return void(out.setFromUtf8("latin1"));

    MimeMessage2& root = m_mail->root();
    StringBuffer subject, text, html;
    root.getHeaderField("Subject", subject, frame.log());
    getPlainTextBody(root, text, frame.log());
    if (getHtmlBody(root, html, frame.log())) {
        text.appendChar(' ');
        _qvHtmlHelp::stripMarkup(html);
        text.appendSb(html);
    }
    const LanguageGuess guess(subject, text);
    const Guess best = guess.byCharset(charset.view()).value_or(guess.byLetters());
    frame.log().LogDataLong("returnPoint", best.rule);
    out.setFromUtf8(best.language);
}

}  // namespace quarvel
