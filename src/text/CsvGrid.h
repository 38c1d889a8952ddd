#pragma once

#include <optional>
#include <vector>

#include "core/HashMap.h"
#include "core/HeapTally.h"
#include "core/PtrArray.h"

namespace quarvel {

class LogBase;

// A table of comma-separated values: a line of column names and rows of text, parsed when a cell is asked for.
//
// One rule for all: a double quote opens a quoted stretch where a cell begins, and two of them inside one are a quote;
// with backslashes on, a backslash makes the next character ordinary.
class _qvGrid {
public:
    void clear();
    int loadCsvSb(const StringBuffer& text, uint8_t defaultDelimiter, LogBase& log);
    void saveCsvSb(StringBuffer& out) const;
    void saveQuotedCsvSb(StringBuffer& out);

    int getNumRows() const { return m_rows.getSize(); }
    size_t getHeapSize() const {
        return sampledHeapSize(size_t(getNumRows()), [&](size_t i) { return heapSizeOf(*m_rows.sbAt(int(i))); });
    }
    int getNumColumns(int row);
    int getHeaderNumColumns() { return int(names().size()); }
    bool getCell(int row, int column, StringBuffer& out);
    // Writes the value so that it reads back equal; false when the settings leave no way to write it.
    bool setCell(int row, int column, TextView value);
    bool getColumnName(int column, StringBuffer& out);
    bool setColumnName(int column, TextView name);
    int getColumnIndex(TextView name) const;
    bool deleteColumn(int column);
    bool deleteRow(int row);
    bool rowMatches(int row, TextView pattern, bool caseSensitive) const;
    bool sortByColumn(int column, bool ascending, bool caseSensitive);

    void setDelimiter(uint8_t delimiter);
    uint8_t getDelimiter() const { return m_delimiter; }
    void settingsChanged() { changed(); }

    bool autoTrim = false;
    bool crlf = true;
    bool hasColumnNames = false;
    bool wasNamed = false;  // names were given to a document without them: they end with it
    bool escapeBackslash = false;
    bool enableQuotes = true;

private:
    struct Column {
        int index;
    };
    struct CellEnd {
        size_t at;
        bool isQuoted, isEscaped;  // still, where the text ends too early
    };
    template <class Take>
    CellEnd readCell(std::string_view text, size_t at, char delimiter, bool wholeRow, Take take) const;
    size_t countFields(std::string_view line, char delimiter) const;
    void parseFields(std::string_view line, std::vector<StringBuffer>& out) const;
    void splitRows(std::string_view text);
    bool findField(std::string_view line, size_t& index, size_t& from, size_t& end) const;
    bool writeValue(TextView value, StringBuffer& out) const;
    bool isOpen(TextView line, bool& quoted, bool& escaped) const;
    bool writeField(StringBuffer& line, int column, const StringBuffer& written) const;
    void chooseDelimiter(const StringBuffer& line, TextView commaMessage, TextView semicolonMessage, LogBase& log);
    void mapColumns();
    // The cells of a row, kept until another row is read or anything changes.
    const std::vector<StringBuffer>& cellsOf(int row);
    const std::vector<StringBuffer>& names();
    void changed() {
        m_parsedRow = -1;
        m_names.reset();
    }

    StringBuffer m_header;
    ObjectMap<Column> m_columns;
    ExtPtrArraySb m_rows;
    uint8_t m_delimiter = ',';
    bool m_explicitDelimiter = false;
    int m_parsedRow = -1;
    std::vector<StringBuffer> m_cells;
    std::optional<std::vector<StringBuffer>> m_names;  // of the columns
};

}  // namespace quarvel
