#include "text/CsvGrid.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"
#include "core/LogBase.h"
#include "core/Wildcard.h"

namespace quarvel {

// Tells the text of cells from what only marks their ends. A quote does so where a cell begins, blanks aside. Elsewhere
// it is text, as other programs have it: the inch of a 12" pipe opens nothing that could swallow cells and rows.
class CsvScan {
public:
    enum Kind { mark, text, free };  // delimiters and line ends count where they are free

    CsvScan(bool quotes, bool backslash, std::string_view delimiters)
        : m_quotes(quotes), m_backslash(backslash), m_delimiters(delimiters) {}

    Kind next(char c) {
        const bool wasClosed = std::exchange(m_wasClosed, false), atStart = std::exchange(m_atStart, false);
        if (std::exchange(m_escaped, false)) return text;
        if (m_backslash && c == '\\') {
            m_escaped = true;
            return mark;
        }
        if (m_quotes && c == '"' && (m_quoted || wasClosed || atStart)) {
            m_wasClosed = m_quoted;
            m_quoted = !m_quoted;
            return wasClosed ? text : mark;  // two inside quotes are one
        }
        if (m_quoted) return text;
        m_atStart = c == '\r' || c == '\n' || m_delimiters.find(c) != m_delimiters.npos || (atStart && isBlank(c));
        return free;
    }

    bool isQuoted() const { return m_quoted; }
    bool isEscaped() const { return m_escaped; }

private:
    const bool m_quotes, m_backslash;
    const std::string_view m_delimiters;
    bool m_atStart = true, m_quoted = false, m_wasClosed = false, m_escaped = false;
};

namespace {

constexpr int maxColumn = 1000000;
constexpr int maxRow = 10000000;  // more rows than a table takes by a mistaken number

size_t countFields(std::string_view line, char delimiter, CsvScan scan) {
    auto isEnd = [&](char c) { return scan.next(c) == CsvScan::free && c == delimiter; };
    return line.empty() ? 0 : 1 + size_t(std::count_if(line.begin(), line.end(), isEnd));
}

void parseFields(std::string_view line, uint8_t delimiter, CsvScan scan, std::vector<StringBuffer>& out) {
    out.clear();
    if (line.empty()) return;
    StringBuffer* field = &out.emplace_back();
    for (char c : line) {
        const CsvScan::Kind kind = scan.next(c);
        if (kind == CsvScan::free && c == char(delimiter))
            field = &out.emplace_back();
        else if (kind != CsvScan::mark)
            field->appendChar(uint8_t(c));
    }
}

void splitRows(std::string_view text, CsvScan scan, ExtPtrArraySb& rows) {
    size_t from = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        if (scan.next(text[i]) != CsvScan::free || (text[i] != '\r' && text[i] != '\n')) continue;
        rows.appendString(text.substr(from, i - from));
        if (text.substr(i).starts_with("\r\n")) ++i;
        from = i + 1;
    }
    if (!text.empty()) rows.appendString(text.substr(from));
}

// The place of a cell in its line. False when there is none: then so many delimiters are missing.
bool findField(std::string_view line, uint8_t delimiter, CsvScan scan, size_t& index, size_t& from, size_t& end) {
    from = 0;
    for (end = 0; end < line.size(); ++end) {
        if (scan.next(line[end]) != CsvScan::free || line[end] != char(delimiter)) continue;
        if (index == 0) return true;
        --index;
        from = end + 1;
    }
    return index == 0 && !line.empty();
}

void setField(StringBuffer& line, size_t index, uint8_t delimiter, CsvScan scan, const StringBuffer& written) {
    size_t from, end;
    const bool wasEmpty = line.isEmpty();
    if (findField(line.view(), delimiter, scan, index, from, end)) {
        const StringBuffer behind(line.view().substr(end));
        line.shorten(line.getSize() - from);
        line.append2(written, behind);
    } else {
        line.appendCharN(delimiter, index);
        line.append(written);
        if (wasEmpty && line.isEmpty()) line.appendChar(delimiter);
    }
}

void removeField(StringBuffer& line, size_t index, uint8_t delimiter, CsvScan scan) {
    size_t from, end;
    const bool isFirst = index == 0;
    if (!findField(line.view(), delimiter, scan, index, from, end)) return;
    if (!isFirst)
        --from;
    else if (end < line.getSize())
        ++end;
    line.removeChunk(from, end - from);
}

}  // namespace

// Until the delimiter is set, a cell begins behind any that is usual.
CsvScan _qvGrid::scan() const {
    const std::string_view own(reinterpret_cast<const char*>(&m_delimiter), 1);
    return {enableQuotes, escapeBackslash, m_explicitDelimiter ? own : ",;\t|"};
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
    size_t commas = countFields(line.view(), ',', scan());
    size_t semicolons = countFields(line.view(), ';', scan());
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
    splitRows(text.view(), scan(), m_rows);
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
    parseFields(m_header.view(), m_delimiter, scan(), names);
    for (size_t i = 0; i < names.size(); ++i) {
        names[i].trim();
        m_columns.insert(names[i], std::make_unique<Column>(Column{int(i)}));
    }
}

const std::vector<StringBuffer>& _qvGrid::cellsOf(int row) {
    if (m_parsedRow != row) {
        parseFields(m_rows.sbAt(row)->view(), m_delimiter, scan(), m_cells);
        m_parsedRow = row;
    }
    return m_cells;
}

int _qvGrid::getNumColumns(int row) { return m_rows.sbAt(row) ? int(cellsOf(row).size()) : 0; }

const std::vector<StringBuffer>& _qvGrid::names() {
    if (!m_names) parseFields(m_header.view(), m_delimiter, scan(), m_names.emplace());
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
    CsvScan cells = scan();
    for (char c : line) cells.next(c);
    quoted = cells.isQuoted();
    escaped = cells.isEscaped();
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
    setField(line, size_t(column), m_delimiter, scan(), written);
    return true;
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
    auto remove = [&](StringBuffer& line) { removeField(line, size_t(column), m_delimiter, scan()); };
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
