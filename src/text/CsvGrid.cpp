#include "text/CsvGrid.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Wildcard.h"

namespace quarvel {

namespace {

constexpr int maxColumn = 1000000;
constexpr int maxRow = 10000000;  // more rows than a table takes by a mistaken number

constexpr auto ignore = [](char) {};

bool isLineEnd(char c) { return c == '\r' || c == '\n'; }

}  // namespace

// A quote opens a quoted stretch where the cell begins, blanks and the "=" of ="0123" aside. Elsewhere it is text, as
// other programs have it: the inch of a 12" pipe opens nothing that could swallow cells and rows. Until the delimiter
// is set, a cell may begin behind any that is usual.
template <class Take>
_qvGrid::CellEnd _qvGrid::readCell(std::string_view text, size_t at, char delimiter, bool wholeRow, Take take) const {
    const bool quotes = enableQuotes, backslash = escapeBackslash, anyDelimiter = !m_explicitDelimiter;
    enum { begins, quoted, free } state = begins;
    for (; at < text.size(); ++at) {
        const char c = text[at];
        if (state != begins && isAlnum(uint8_t(c)) && c != delimiter) {  // as most are
            take(c);
        } else if (backslash && c == '\\') {
            if (++at == text.size()) return {at, state == quoted, true};
            take(text[at]);
            if (state == begins) state = free;
        } else if (state == quoted) {
            if (c != '"')
                take(c);
            else if (text.substr(at + 1).starts_with('"'))
                take(text[++at]);
            else
                state = free;
        } else if (state == begins && quotes && c == '"') {
            state = quoted;
        } else if (wholeRow ? isLineEnd(c) : c == delimiter) {
            break;
        } else {
            take(c);
            if (c == delimiter || (anyDelimiter && (c == ',' || c == ';' || c == '\t' || c == '|')))
                state = begins;
            else if (!isBlank(c) && c != '=')
                state = free;
        }
    }
    return {at, state == quoted, false};
}

size_t _qvGrid::countFields(std::string_view line, char delimiter) const {
    size_t count = 0;
    for (size_t at = 0; !line.empty() && at <= line.size(); ++count)
        at = readCell(line, at, delimiter, false, ignore).at + 1;
    return count;
}

void _qvGrid::parseFields(std::string_view line, std::vector<StringBuffer>& out) const {
    out.clear();
    for (size_t at = 0; !line.empty() && at <= line.size();) {
        StringBuffer& field = out.emplace_back();
        at = readCell(line, at, char(m_delimiter), false, [&](char c) { field.appendChar(uint8_t(c)); }).at + 1;
    }
}

void _qvGrid::splitRows(std::string_view text) {
    for (size_t from = 0, end; !text.empty(); from = end + 1) {
        end = readCell(text, from, char(m_delimiter), true, ignore).at;
        m_rows.appendString(text.substr(from, end - from));
        if (end == text.size()) return;
        if (text.substr(end).starts_with("\r\n")) ++end;
    }
}

// The place of a cell in its line. False when there is none: then so many delimiters are missing.
bool _qvGrid::findField(std::string_view line, size_t& index, size_t& from, size_t& end) const {
    for (from = 0; !line.empty(); from = end + 1, --index) {
        end = readCell(line, from, char(m_delimiter), false, ignore).at;
        if (index == 0) return true;
        if (end == line.size()) return false;
    }
    return false;
}

void _qvGrid::clear() {
    m_header.clear();
    m_columns.removeAll();
    m_rows.removeAllObjects();
    if (std::exchange(wasNamed, false)) hasColumnNames = false;
    changed();
}

void _qvGrid::setDelimiter(uint8_t delimiter) {
    m_delimiter = delimiter;
    m_explicitDelimiter = true;
    changed();
}

void _qvGrid::chooseDelimiter(const StringBuffer& line, TextView commaMessage, TextView semicolonMessage,
                              LogBase& log) {
    size_t commas = countFields(line.view(), ',');
    size_t semicolons = countFields(line.view(), ';');
    if (commas <= 1 && semicolons <= 1) {  // none outside quotes
        commas = line.countCharOccurrences(',');
        semicolons = line.countCharOccurrences(';');
    }
    const bool comma = commas > semicolons;
    m_delimiter = comma ? ',' : ';';
    log.LogInfo(comma ? commaMessage : semicolonMessage);
}

int _qvGrid::loadCsvSb(const StringBuffer& text, uint8_t defaultDelimiter, LogBase& log) {
    LogContextExitor context(log, "loadCsvSb");
    changed();
    if (!m_explicitDelimiter) m_delimiter = defaultDelimiter;
    char delimiter = char(m_delimiter);
    log.LogData("delimiter", {&delimiter, 1});
    log.LogDataLong("explicitDelimiter", m_explicitDelimiter);
    m_rows.removeAllObjects();
    m_columns.removeAll();
    splitRows(text.view());
    log.LogDataLong("lineCount", m_rows.getSize());
    bool chosen = m_explicitDelimiter;
    if (hasColumnNames && m_rows.getSize()) {
        m_header.takeSb(*m_rows.removeAt(0));
        if (!chosen)
            chooseDelimiter(m_header, "Auto-choosing comma for delimiter.", "Auto-choosing semicolon for delimiter.",
                            log);
        chosen = true;
        mapColumns();
    }
    int trailing = 0;
    for (; m_rows.getSize() && m_rows.lastElement()->isWhitespaceOnly(); ++trailing) m_rows.popLast();
    if (trailing) log.LogDataLong("numTrailingEmptyRows", trailing);
    log.LogDataLong("numRows", m_rows.getSize());
    if (m_rows.getSize() && !chosen)
        chooseDelimiter(*m_rows.sbAt(0), "Auto-choosing comma for delimiter", "Auto-choosing semi-colon for delimiter",
                        log);
    return m_rows.getSize();
}

void _qvGrid::mapColumns() {
    m_columns.removeAll();
    std::vector<StringBuffer> names;
    parseFields(m_header.view(), names);
    for (size_t i = 0; i < names.size(); ++i) {
        names[i].trim();
        m_columns.insert(names[i], std::make_unique<Column>(Column{int(i)}));
    }
}

const std::vector<StringBuffer>& _qvGrid::cellsOf(int row) {
    if (m_parsedRow != row) {
        parseFields(m_rows.sbAt(row)->view(), m_cells);
        m_parsedRow = row;
    }
    return m_cells;
}

int _qvGrid::getNumColumns(int row) { return m_rows.sbAt(row) ? int(cellsOf(row).size()) : 0; }

const std::vector<StringBuffer>& _qvGrid::names() {
    if (!m_names) parseFields(m_header.view(), m_names.emplace());
    return *m_names;
}

bool _qvGrid::getCell(int row, int column, StringBuffer& out) {
    out.weakClear();
    if (column < 0 || !m_rows.sbAt(row)) return false;
    auto& cells = cellsOf(row);
    if (size_t(column) < cells.size()) out.append(cells[size_t(column)]);
    if (autoTrim) out.trim();
    return true;
}

bool _qvGrid::writeValue(TextView value, StringBuffer& out) const {
    std::string_view text = value;
    std::string special{char(m_delimiter), '\r', '\n'};
    // Who reads the table may have to find its delimiter first.
    if (!m_explicitDelimiter && (enableQuotes || escapeBackslash)) special += ",;";
    bool needsCare = text.find_first_of(special) != std::string_view::npos ||
                     (enableQuotes && text.find('"') != std::string_view::npos) ||
                     (escapeBackslash && text.find('\\') != std::string_view::npos);
    if (!needsCare) return out.append(text);
    if (!enableQuotes && !escapeBackslash) return false;
    if (enableQuotes) out.appendChar('"');
    for (char c : text) {
        if (escapeBackslash && (c == '\\' || (enableQuotes ? c == '"' : special.find(c) != std::string::npos)))
            out.appendChar('\\');
        else if (enableQuotes && c == '"')
            out.appendChar('"');
        out.appendChar(uint8_t(c));
    }
    return !enableQuotes || out.appendChar('"');
}

// A line that ends inside quotes, or with a lone backslash, would swallow what comes next.
bool _qvGrid::isOpen(TextView line, bool& quoted, bool& escaped) const {
    CellEnd last{};
    for (size_t at = 0; at <= line.size(); at = last.at + 1)
        last = readCell(line, at, char(m_delimiter), false, ignore);
    quoted = last.isQuoted;
    escaped = last.isEscaped;
    return quoted || escaped;
}

bool _qvGrid::writeField(StringBuffer& line, int column, const StringBuffer& written) const {
    // A row of one empty cell: a lone delimiter would be two, or text where the reader finds another delimiter. In the
    // first line the reader finds this one.
    constexpr const char* emptyCell = "\"\"";
    const bool tellsDelimiter = !m_explicitDelimiter && &line == (hasColumnNames ? &m_header : m_rows.sbAt(0));
    if (enableQuotes && line.equals(emptyCell)) line.clear();
    if (enableQuotes && line.isEmpty() && column == 0 && written.isEmpty() && !tellsDelimiter)
        return line.setString(emptyCell);
    bool quoted, escaped;
    isOpen(line, quoted, escaped);
    if (escaped) line.shorten(1);
    if (quoted) line.appendChar('"');
    size_t index = size_t(column), from, end;
    if (findField(line.view(), index, from, end)) {
        line.removeChunk(from, end - from);
        return line.insertSbAt(written, from);
    }
    line.appendCharN(m_delimiter, index);
    line.append(written);
    return !line.isEmpty() || line.appendChar(m_delimiter);
}

bool _qvGrid::setCell(int row, int column, TextView value) {
    StringBuffer written;
    if (row < 0 || column < 0 || column > maxColumn || (row > maxRow && row >= m_rows.getSize())) return false;
    if (!writeValue(value, written)) return false;
    while (m_rows.getSize() <= row) m_rows.appendString("");
    m_parsedRow = -1;
    return writeField(*m_rows.sbAt(row), column, written);
}

bool _qvGrid::getColumnName(int column, StringBuffer& out) {
    out.weakClear();
    if (column < 0 || column > maxColumn) return false;
    if (size_t(column) < names().size()) out.append(names()[size_t(column)]);
    return true;
}

bool _qvGrid::setColumnName(int column, TextView name) {
    StringBuffer written;
    if (column < 0 || column > maxColumn || !writeValue(name, written)) return false;
    writeField(m_header, column, written);
    changed();
    wasNamed |= !hasColumnNames;
    hasColumnNames = true;
    mapColumns();
    return true;
}

int _qvGrid::getColumnIndex(TextView name) const {
    const Column* column = m_columns.lookup(name);
    return column ? column->index : -1;
}

bool _qvGrid::deleteColumn(int column) {
    if (column < 0) return false;
    auto remove = [&](StringBuffer& line) {
        size_t index = size_t(column), from, end;
        if (!findField(line.view(), index, from, end)) return;
        if (column > 0)
            --from;
        else if (end < line.getSize())
            ++end;
        line.removeChunk(from, end - from);
    };
    if (hasColumnNames) {
        remove(m_header);
        mapColumns();
    }
    for (auto& row : m_rows) remove(*row);
    changed();
    return true;
}

bool _qvGrid::deleteRow(int row) {
    m_parsedRow = -1;
    return m_rows.removeAt(row) != nullptr;
}

bool _qvGrid::rowMatches(int row, TextView pattern, bool caseSensitive) const {
    StringBuffer* text = m_rows.sbAt(row);
    return text && text->matchesWildcard(pattern, caseSensitive);
}

// Equal rows keep their order.
bool _qvGrid::sortByColumn(int column, bool ascending, bool caseSensitive) {
    if (column < 0 || column > maxColumn) return false;
    struct Keyed {
        StringBuffer key, row;
    };
    const auto count = size_t(getNumRows());
    std::vector<Keyed> keyed(count);
    for (int i = 0; i < getNumRows(); ++i) {
        getCell(i, column, keyed[size_t(i)].key);
        if (!caseSensitive) keyed[size_t(i)].key.toLowerCase();
        keyed[size_t(i)].row.takeSb(*m_rows.sbAt(i));
    }
    std::stable_sort(keyed.begin(), keyed.end(), [&](const Keyed& a, const Keyed& b) {
        return ascending ? a.key.compare(b.key) < 0 : b.key.compare(a.key) < 0;
    });
    for (int i = 0; i < getNumRows(); ++i) m_rows.sbAt(i)->takeSb(keyed[size_t(i)].row);
    m_parsedRow = -1;
    return true;
}

void _qvGrid::saveCsvSb(StringBuffer& out) const {
    const char* lineEnd = crlf ? "\r\n" : "\n";
    auto write = [&](const StringBuffer& line, bool isLast) {
        bool quoted, escaped;
        const bool open = isOpen(line, quoted, escaped);
        out.append(line);
        if (open && isLast) return;  // as it came
        if (escaped) out.shorten(1);
        if (quoted) out.appendChar('"');
        out.append(lineEnd);
    };
    if (hasColumnNames) write(m_header, m_rows.getSize() == 0);
    for (int i = 0; i < m_rows.getSize(); ++i) write(*m_rows.sbAt(i), i + 1 == m_rows.getSize());
}

void _qvGrid::saveQuotedCsvSb(StringBuffer& out) {
    const char* lineEnd = crlf ? "\r\n" : "\n";
    if (hasColumnNames) out.append2(m_header, lineEnd);
    StringBuffer cell;
    for (int row = 0; row < getNumRows(); ++row) {
        for (int column = 0, count = getNumColumns(row); column < count; ++column) {
            getCell(row, column, cell);
            if (escapeBackslash) cell.replaceAllOccurrences("\\", "\\\\");
            cell.replaceAllOccurrences("\"", escapeBackslash ? "\\\"" : "\"\"");
            if (column) out.appendChar(m_delimiter);
            out.append3("\"", cell, "\"");
        }
        out.append(lineEnd);
    }
}

}  // namespace quarvel
