#pragma once

#include <string>
#include <vector>

#include "core/StringBuffer.h"

namespace quarvel {

class LogBase;

// A parameter that came in pieces (RFC 2231): name*0*=utf-8''...; name*1="..."
class ParamPieces {
public:
    void add(std::string_view parameter, std::string_view value);
    bool isEmpty() const { return m_pieces.empty(); }
    // Replaces the output by the whole value.
    void decode(StringBuffer& out, LogBase& log);

private:
    struct Piece {
        unsigned long number;
        bool isEncoded;
        std::string text;
    };
    std::vector<Piece> m_pieces;
};

}  // namespace quarvel
