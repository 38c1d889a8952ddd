#include "mail/imap/MimeAsText.h"

#include <algorithm>
#include <vector>

#include "core/LogBase.h"
#include "core/Unicode.h"
#include "mail/mime/MimeMessage2.h"
#include "text/EncodingConvert.h"
#include "text/HtmlHelp.h"

namespace quarvel {

namespace {

struct Piece {
    std::string_view text;
    int codePage = 0;  // 0: none is named
};

int codePageOf(const MimeMessage2& part, std::string_view body, LogBase& log) {
    const bool is7bit = asciiRun(body) == body.size();
    if (is7bit && !part.getTransferEncoding().equalsNoCase("8bit")) return 0;
    StringBuffer charset(part.getCharsetName());
    if (charset.isEmpty() && part.getContentType().equals("text/html")) _qvHtmlHelp::getCharset(body, charset);
    // Mails are ASCII around their texts, so no charset without it can be meant.
    constexpr std::string_view sample = "charset=\"a\"";
    const int codePage = charset.isEmpty() ? 0 : charsetNameToCodePageStr(charset);
    DataBuffer converted;
    if (codePage == 0 || codePage == codepage::ascii ||
        !EncodingConvert::convertWithoutLoss(codePage, sample, converted) || converted.text() != sample)
        return 0;
    log.LogDataSb("sbCharset", charset);
    return codePage;
}

// Headers and bodies. The line that parts two parts belongs to the first one.
void addPieces(std::string_view mime, int depth, std::vector<Piece>& pieces, LogBase& log) {
    const size_t empty = std::min(mime.find("\n\r\n"), mime.find("\n\n"));
    const size_t start = empty == mime.npos ? mime.size() : mime.find('\n', empty + 1) + 1;
    const std::string_view header = mime.substr(0, start), body = mime.substr(start);
    LogNull quiet;
    MimeMessage2 part;
    part.loadMimeText(header, true, quiet);
    pieces.push_back({header});
    const bool isOpened = depth < MimeMessage2::maxDepth;
    if (isOpened && part.getContentType().equals("message/rfc822")) return addPieces(body, depth + 1, pieces, log);
    if (!isOpened || !part.isMultipart() || part.getBoundary().isEmpty())
        return pieces.push_back({body, codePageOf(part, body, log)});
    const std::string delimiter = "\n--" + std::string(part.getBoundary().view());
    for (size_t at = start, end; at < mime.size(); at = end) {
        const size_t found = std::min(mime.find(delimiter, at - 1), mime.size());
        end = std::min(mime.find('\n', found + delimiter.size()), mime.size() - 1) + 1;
        addPieces(mime.substr(at, end - at), depth + 1, pieces, log);
    }
}

// The bytes of a mail and its text fall into the same pieces.
std::vector<Piece> split(std::string_view mime, LogBase& log) {
    std::vector<Piece> pieces;
    addPieces(mime, 0, pieces, log);
    // Some programs write their headers in the charset of the text.
    const auto first = std::ranges::find_if(pieces, [](const Piece& piece) { return piece.codePage != 0; });
    const int usual = first == pieces.end() || first->codePage == codepage::utf8 ? 0 : first->codePage;
    for (Piece& piece : pieces)
        if (piece.codePage == 0) piece.codePage = usual;
    return pieces;
}

}  // namespace

void mimeToText(const DataBuffer& mime, XString& out, LogBase& log) {
    DataBuffer text;
    for (const auto& [piece, codePage] : split(mime.text(), log)) {
        EncodingConvert converter;
        converter.setContinues();
        if (codePage == 0)
            converter.convertFromAnsi(codepage::utf8, piece.data(), piece.size(), text, log);
        else
            converter.EncConvert(codePage, codepage::utf8, piece.data(), piece.size(), text, log);
    }
    out.takeUtf8Db(text);
}

DataBuffer textToMime(const XString& text) {
    LogNull quiet;
    DataBuffer mime;
    for (const auto& [piece, codePage] : split(text.view(), quiet))
        if (codePage == 0 || !EncodingConvert::convertWithoutLoss(codePage, piece, mime)) mime.appendStr(piece);
    return mime;
}

}  // namespace quarvel
