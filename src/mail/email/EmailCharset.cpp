// The charset in which the texts of a mail are written.

#include "core/LogBase.h"
#include "core/Unicode.h"
#include "header/HeaderCodePage.h"
#include "mail/email/Email2.h"
#include "text/EncodingConvert.h"
#include "text/HtmlHelp.h"
#include "text/UnicodeInfo.h"

namespace quarvel {

namespace {

// Settles on one charset for all texts of a mail and makes the HTML body declare it. The choice is
// kept in common.charset, where code page 0 means that nothing is chosen yet.
// chooseCharsetIfNecessary starts with ASCII where that is enough and moves on when a later text
// doesn't fit, with utf-8 as the last resort. prepHtmlBody needs a chosen charset, so it asks for
// one if there is none, and then corrects the META tag. syncHtmlBodyCharset does the same for the
// HTML body that the mail already has, which matters after the charset has changed.
bool is7bit(TextView text) { return asciiRun(text) == text.size(); }

// The suggestion counts only if a trial shows that its code page holds the whole text. Otherwise
// utf-8 is set, so the caller gets a charset in either case.
void suggestCharset(TextView utf8, const XString& preferred, _qvCharset& out, LogBase& log) {
    UnicodeInfo info;
    info.countChars(utf8ToUtf16(utf8));
    if (!preferred.isEmpty() && log.isVerbose()) log.LogDataX("preferredCharset", preferred);
    // An empty name would be that of the system's charset.
    info.suggestCharset(out, preferred.isEmpty() ? TextView(nullptr) : TextView(preferred), utf8, log);
    if (out.getCodePage() != 0 && holdsText(out.getCodePage(), utf8)) {
        if (log.isVerbose()) log.LogDataLong("examineUnicodeChosenCharset", out.getCodePage());
        return;
    }
    if (log.isVerbose()) log.LogInfo("Choosing utf-8 as fallback for 8bit text.");
    out.setByCodePage(codepage::utf8);
}

}  // namespace

// True if ASCII text has the same bytes in this code page. The sample has brackets, braces and
// signs because national 7-bit sets put other characters in their places; utf-16 fails already at
// the letters, which take two bytes there.
bool Email2::keepsAscii(int codePage) {
    constexpr TextView sample = "Az09 {}[]\\^~$#@";
    DataBuffer converted;
    return EncodingConvert::convertWithoutLoss(codePage, sample, converted) && converted.text() == sample.view();
}

// Call this for each text before it is added. With no charset yet, "abc" gives ASCII; if a text
// with "é" follows and no charset is preferred, ASCII can't hold it and utf-8 is set. An empty
// text changes nothing.
void Email2::chooseCharsetIfNecessary(TextView utf8, LogBase& log) {
    _qvCharset& charset = common.charset;
    if (utf8.empty()) return;
    if (charset.getCodePage() == 0 && is7bit(utf8)) {
        charset.setByCodePage(codepage::ascii);
        return;
    }
    LogContextExitor context(log, "chooseCharsetIfNecessary", log.isVerbose());
    // ASCII was chosen for what there was before.
    const bool isAscii = charset.getCodePage() == codepage::ascii;
    // Only here does the preferred charset take the place of one already chosen. It still has to
    // pass the checks below, as any other would.
    if (isAscii && !is7bit(utf8) && !common.preferredCharset.isEmpty()) charset.setByName(common.preferredCharset);
    if (charset.getCodePage() == 0) {
        // The charset that the header already uses comes before a suggestion, provided that it
        // holds the text. Zero or less means that the header gives none.
        const int ofHeader = root().getHeaderCodePage();
        if (log.isVerbose() && ofHeader > 0) log.LogDataLong("cpDetectedInHeader", ofHeader);
        if (ofHeader > 0 && holdsText(ofHeader, utf8))
            charset.setByCodePage(ofHeader);
        else
            suggestCharset(utf8, common.preferredCharset, charset, log);
        return;
    }
    // For utf-8 and the wide code pages no trial conversion is made; any other must hold the new
    // text to be kept.
    if (charset.getCodePage() == codepage::utf8 || MimeMessage2::isWide(charset.getCodePage()) ||
        holdsText(charset.getCodePage(), utf8))
        return;
    if (log.isVerbose())
        log.LogInfo("Unable to convert text body to existing code page.  Choosing utf-8 for all text bodies...");
    // The charset belongs to the mail and not to one body, so this also changes it for the texts
    // added before.
    charset.setByCodePage(codepage::utf8);
}

// Changes the body in place. Only the declaration is adapted: the bytes aren't converted here, so
// the META tag names the mail's charset and not necessarily that of the buffer.
void Email2::prepHtmlBody(DataBuffer& body, LogBase& log) {
    LogContextExitor context(log, "prepHtmlBody");
    StringBuffer declared;
    _qvHtmlHelp::getCharset(body.text(), declared);
    if (!declared.isEmpty() && log.isVerbose()) log.LogDataSb("existingHtmlMetaCharset", declared);
    if (common.charset.getCodePage() == 0) chooseCharsetIfNecessary(body.text(), log);
    const int codePage = common.charset.getCodePage();
    if (log.isVerbose()) log.LogDataLong("emailCodePage", codePage);
    // Still 0 if the body is empty, since no charset is chosen for an empty text.
    if (codePage == 0) return;
    // Such a text reads the same with or without a tag, so it stays as it was given.
    if (declared.isEmpty() && is7bit(body.text()) && keepsAscii(codePage)) return;

    StringBuffer html;
    html.takeDataBuffer(body);
    _qvHtmlHelp::ensureHtmlHeadBody(html);
    // Code pages are compared, not names, so a tag with another name for the same code page is
    // left alone.
    if (charsetNameToCodePageStr(declared) != codePage) {
        if (!declared.isEmpty() && log.isVerbose())
            log.LogInfo("Replacing HTML charset META tag with charset that agrees with actual character encoding.");
        // The old tag has to go before the new one is added, or the HTML would declare two
        // charsets.
        _qvHtmlHelp::removeCharsetMeta(html, log);
        _qvHtmlHelp::addCharsetMetaTag(html, common.charset.getName(), log);
    }
    body.takeSb(html);
}

// False means that no charset is chosen or that there is no HTML body; true doesn't say that the
// body was changed.
bool Email2::syncHtmlBodyCharset(LogBase& log) {
    MimeMessage2* part = common.charset.getCodePage() != 0 ? getHtmlBodyPart(root()) : nullptr;
    if (!part) return false;
    prepHtmlBody(part->getBodyDb(), log);
    return true;
}

}  // namespace quarvel
