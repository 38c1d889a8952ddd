#include "header/ParamPieces.h"

#include <algorithm>

#include "core/LogBase.h"
#include "text/ContentCoding.h"

namespace quarvel {

void ParamPieces::add(std::string_view parameter, std::string_view value) {
    std::string_view number = parameter.substr(parameter.find('*') + 1);
    Piece piece{std::strtoul(std::string(number).c_str(), nullptr, 10), parameter.ends_with('*'), std::string(value)};
    // A second beginning is the better one.
    bool restarts = piece.number == 0 &&
                    std::any_of(m_pieces.begin(), m_pieces.end(), [](const Piece& other) { return other.number == 0; });
    if (restarts) m_pieces.clear();
    m_pieces.push_back(std::move(piece));
}

void ParamPieces::decode(StringBuffer& out, LogBase& log) {
    out.weakClear();
    if (isEmpty()) return;
    std::stable_sort(m_pieces.begin(), m_pieces.end(),
                     [](const Piece& a, const Piece& b) { return a.number < b.number; });
    // Only the first piece names a charset; pieces without "*" at the end are as they stand.
    StringBuffer encoded(m_pieces[0].isEncoded ? "" : "''"), charset;
    for (const Piece& piece : m_pieces) {
        if (piece.isEncoded)
            encoded.append(piece.text);
        else
            ContentCoding::urlEncodeRfc3986(piece.text.data(), piece.text.size(), encoded);
    }
    ContentCoding::decodeStarEncoded(encoded, "utf-8", out, charset, log);
    out.ansiToUtf8();  // what calls itself UTF-8 may not be
}

}  // namespace quarvel
