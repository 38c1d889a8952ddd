#include "text/Iso2022.h"

#include "text/CodePages.h"

namespace quarvel {

namespace {

constexpr uint8_t esc = 0x1B, shiftOut = 0x0E, shiftIn = 0x0F;

// From A1 to DF.
constexpr uint16_t fullWidthKana[] = {
    0x8142, 0x8175, 0x8176, 0x8141, 0x8145, 0x8392, 0x8340, 0x8342, 0x8344, 0x8346, 0x8348, 0x8383, 0x8385,
    0x8387, 0x8362, 0x815B, 0x8341, 0x8343, 0x8345, 0x8347, 0x8349, 0x834A, 0x834C, 0x834E, 0x8350, 0x8352,
    0x8354, 0x8356, 0x8358, 0x835A, 0x835C, 0x835E, 0x8360, 0x8363, 0x8365, 0x8367, 0x8369, 0x836A, 0x836B,
    0x836C, 0x836D, 0x836E, 0x8371, 0x8374, 0x8377, 0x837A, 0x837D, 0x837E, 0x8380, 0x8381, 0x8382, 0x8384,
    0x8386, 0x8388, 0x8389, 0x838A, 0x838B, 0x838C, 0x838D, 0x838F, 0x8393, 0x814A, 0x814B};

uint16_t toJis(uint8_t lead, uint8_t trail) {
    uint8_t base = lead < 0xA0 ? 0x70 : 0xB0;
    if (trail < 0x9F)
        return uint16_t(uint8_t(2 * (lead - base) - 1) << 8 | uint8_t(trail - (trail > 0x7F ? 0x20 : 0x1F)));
    return uint16_t(uint8_t(2 * (lead - base)) << 8 | uint8_t(trail - 0x7E));
}

uint16_t toShiftJis(uint8_t j1, uint8_t j2) {
    uint8_t lead = uint8_t(((j1 + 1) >> 1) + (j1 < 0x5F ? 0x70 : 0xB0));
    uint8_t trail = uint8_t(j1 % 2 == 0 ? j2 + 0x7E : j2 + (j2 < 0x60 ? 0x1F : 0x20));
    return uint16_t(lead << 8 | trail);
}

// The IBM extension characters have rows of their own; 0 for what is none.
uint16_t ibmExtensionToJis(uint8_t lead, uint8_t trail) {
    struct Range {
        uint8_t lead, first, last, row;
        int distance;
    };
    static constexpr Range ranges[] = {{0xFA, 0x40, 0x49, 0x7C, 0x31},  {0xFA, 0x55, 0x57, 0x7C, 0x27},
                                       {0xFA, 0x5C, 0x7E, 0x79, -0x3B}, {0xFA, 0x80, 0xBA, 0x79, -0x3C},
                                       {0xFA, 0xBB, 0xFC, 0x7A, -0x9A}, {0xFB, 0x40, 0x5B, 0x7A, 0x23},
                                       {0xFB, 0x5C, 0x7E, 0x7B, -0x3B}, {0xFB, 0x80, 0xBA, 0x7B, -0x3C},
                                       {0xFB, 0xBB, 0xFC, 0x7C, -0x9A}, {0xFC, 0x40, 0x4B, 0x7C, 0x23}};
    for (auto& range : ranges)
        if (range.lead == lead && trail >= range.first && trail <= range.last)
            return uint16_t(range.row << 8 | uint8_t(trail + range.distance));
    return 0;
}

// Writes text that is in ASCII or in pairs, and changes between them where it must.
class JisWriter {
public:
    explicit JisWriter(DataBuffer& out) : m_out(out) {}
    void pair(uint16_t code) {
        if (!m_inPairs) m_out.append("\x1B$B", 3);
        m_inPairs = true;
        m_out.appendTwoBytes(uint8_t(code >> 8), uint8_t(code));
    }
    void single(uint8_t byte) {
        finish();
        m_out.appendChar(byte);
    }
    void finish() {
        if (m_inPairs) m_out.append("\x1B(B", 3);
        m_inPairs = false;
    }

private:
    DataBuffer& m_out;
    bool m_inPairs = false;
};

}  // namespace

uint16_t Japanese::halfWidthKanaToFullWidth(uint8_t kana, uint8_t next, bool& absorbed) {
    uint16_t full = fullWidthKana[kana - 0xA1];
    uint8_t trail = uint8_t(full);
    bool hRow = kana >= 0xCA && kana <= 0xCE;
    absorbed = true;
    if (next == 0xDE && ((kana >= 0xB6 && kana <= 0xC4) || hRow || kana == 0xB3)) {
        if (full == 0x8345) return 0x8394;
        return (trail >= 0x4A && trail <= 0x67) || (trail >= 0x6E && trail <= 0x7A) ? full + 1 : full;
    }
    if (next == 0xDF && hRow) return trail >= 0x6E && trail <= 0x7A ? full + 2 : full;
    absorbed = false;
    return full;
}

void Japanese::shiftJisToIso2022(Bytes bytes, DataBuffer& out) {
    JisWriter writer(out);
    for (size_t i = 0; i < bytes.size(); ++i) {
        uint8_t b = bytes[i];
        bool last = i + 1 == bytes.size();
        uint8_t next = last ? 0 : bytes[i + 1];
        if (b >= 0xA1 && b <= 0xDF) {
            bool absorbed = false;
            uint16_t full = halfWidthKanaToFullWidth(b, next, absorbed);
            writer.pair(toJis(uint8_t(full >> 8), uint8_t(full)));
            i += absorbed;
        } else if ((b >= 0x81 && b <= 0x9F) || (b >= 0xE0 && b <= 0xFC)) {
            if (last) break;  // half a character
            ++i;
            uint16_t code = b >= 0xFA ? ibmExtensionToJis(b, next) : next >= 0x40 && next <= 0xFC ? toJis(b, next) : 0;
            if (code) {
                writer.pair(code);
            } else if (b < 0xFA) {
                writer.single(b);
                writer.single(next);
            }
        } else {
            writer.single(b);
        }
    }
    writer.finish();
}

void Japanese::iso2022ToShiftJis(Bytes bytes, DataBuffer& out) {
    bool pairs = false, kana = false, shifted = false;
    for (size_t i = 0; i < bytes.size(); ++i) {
        uint8_t b = bytes[i];
        if (b == shiftIn && shifted) {
            pairs = kana = shifted = false;
        } else if (b == esc) {
            while (i + 1 < bytes.size() && bytes[i + 1] == esc) ++i;
            uint8_t kind = i + 1 < bytes.size() ? bytes[i + 1] : 0, set = i + 2 < bytes.size() ? bytes[i + 2] : 0;
            if (kind == '$' && (set == '@' || set == 'B')) {
                pairs = true;
                kana = false;
            } else if (kind == '(' && (set == 'B' || set == 'J')) {
                pairs = kana = false;
            } else if (kind == '(' && set == 'I') {
                pairs = false;
                kana = true;
            }
            i += kind == '$' || kind == '(' ? 2 : 1;
        } else if (b == '\r' || b == '\n') {
            if (pairs) pairs = kana = false;
            out.appendChar(b);
        } else if (!pairs) {
            if (kana && b >= 0x21 && b <= 0x5F)
                out.appendChar(uint8_t(b + 0x80));
            else if (b == shiftOut)
                shifted = kana = true;
            else
                out.appendChar(b);
        } else if (i + 1 < bytes.size()) {
            uint8_t second = bytes[++i];
            size_t cell = size_t(b - 0x79) * 94 + uint8_t(second - 0x21);
            uint16_t code = b >= 0x79 && b <= 0x7C && cell < 376 ? jisIbmExtension[cell] : toShiftJis(b, second);
            out.appendTwoBytes(uint8_t(code >> 8), uint8_t(code));
        }
    }
}

void Korean::iso2022KrToEucKr(Bytes bytes, DataBuffer& out) {
    bool shifted = false;
    for (size_t i = 0; i < bytes.size(); ++i) {
        uint8_t b = bytes[i];
        if (b == esc) {
            bool designator = i + 3 < bytes.size() && bytes[i + 1] == '$' && bytes[i + 2] == ')' && bytes[i + 3] == 'C';
            if (designator) {
                i += 3;
                shifted = false;
            }
        } else if (b == shiftOut || b == shiftIn) {
            shifted = b == shiftOut;
        } else if (!shifted) {
            out.appendChar(b);
        } else if (i + 1 < bytes.size()) {
            out.appendTwoBytes(b | 0x80, bytes[++i] | 0x80);
        }
    }
}

void Korean::eucKrToIso2022Kr(Bytes bytes, bool continues, DataBuffer& out) {
    if (bytes.empty()) return;
    if (!continues) out.append("\x1B$)C", 4);
    bool shifted = continues && bytes[0] < 0x80;
    for (size_t i = 0; i < bytes.size(); ++i) {
        uint8_t b = bytes[i];
        if (b == 0x80 || b == 0xFF) continue;  // control characters that have no form of seven bits
        bool pair = b >= 0x80;
        if (pair && i + 1 == bytes.size()) break;
        if (pair != shifted) out.appendChar(pair ? shiftOut : shiftIn);
        shifted = pair;
        if (pair)
            out.appendTwoBytes(b & 0x7F, bytes[++i] & 0x7F);
        else
            out.appendChar(b);
    }
}

const char* findIso2022Delimiter(char a, char b, TextView text) {
    std::string_view all = text;
    enum { plain, pairs, kana, shifted } mode = plain;
    bool quoted = false;
    for (size_t i = 0; i < all.size(); ++i) {
        char c = all[i];
        if (c == char(esc)) {
            std::string_view set = all.substr(i + 1, 2);
            if (set == "$@" || set == "$B") mode = pairs;
            if (set == "(B" || set == "(J") mode = plain;
            if (set == "(I") mode = kana;
            if (set.size() == 2) i += 2;
        } else if (c == char(shiftOut)) {
            mode = shifted;
        } else if (c == char(shiftIn)) {
            mode = plain;
        } else if (mode == pairs) {
            if (c == '\r' || c == '\n')
                mode = plain;
            else
                ++i;
        } else if (mode == plain) {
            if (c == '"') quoted = !quoted;
            if (!quoted && (c == a || c == b)) return all.data() + i;
        }
    }
    return nullptr;
}

}  // namespace quarvel
