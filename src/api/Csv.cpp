#include "api/Csv.h"

#include "core/MethodFrame.h"
#include "text/CharsetChoice.h"

namespace quarvel {

void ClsCsv::emit(XString& out) {
    out.clear();
    if (log().hasOption("QuotedCells"))
        m_grid.saveQuotedCsvSb(out.getUtf8SbRw());
    else
        m_grid.saveCsvSb(out.getUtf8SbRw());
}

bool ClsCsv::toString(XString& out) {
    CritSecExitor lock(*this);
    out.clear();
    m_grid.saveCsvSb(out.getUtf8SbRw());
    return true;
}

void ClsCsv::get_Delimiter(XString& out) const {
    char delimiter = char(m_grid.getDelimiter());
    out.setFromUtf8({&delimiter, 1});
}

// One ASCII character; anything else changes nothing.
void ClsCsv::put_Delimiter(const XString& text) {
    CritSecExitor lock(*this);
    uint8_t delimiter = text.getUtf8Sb().charAt(0);
    if (delimiter == 0 || delimiter >= 0x80) return;
    m_grid.setDelimiter(delimiter);
    if (!m_enableQuotesExplicit) m_grid.enableQuotes = delimiter != '|';
}

void ClsCsv::put_EnableQuotes(bool enable) {
    CritSecExitor lock(*this);
    m_grid.enableQuotes = enable;
    m_enableQuotesExplicit = true;
    m_grid.settingsChanged();
}

void ClsCsv::put_EscapeBackslash(bool escape) {
    CritSecExitor lock(*this);
    m_grid.escapeBackslash = escape;
    m_grid.settingsChanged();
}

int ClsCsv::get_NumColumns() {
    CritSecExitor lock(*this);
    int named = m_grid.hasColumnNames ? m_grid.getHeaderNumColumns() : 0;
    return named ? named : m_grid.getNumColumns(0);
}

int ClsCsv::get_NumRows() const {
    CritSecExitor lock(*this);
    return m_grid.getNumRows();
}

bool ClsCsv::findColumn(const XString& name, int& index) {
    index = m_grid.getColumnIndex(name);
    if (index < 0) log().LogError("Column not found.");
    return index >= 0;
}

bool ClsCsv::DeleteColumn(int index) {
    MethodFrame frame(*this, "DeleteColumn", MethodFrame::brief);
    return m_grid.deleteColumn(index);
}

bool ClsCsv::DeleteColumnByName(const XString& name) {
    MethodFrame frame(*this, "DeleteColumnByName", MethodFrame::brief);
    frame.log().LogDataX("columnName", name);
    int index;
    if (!findColumn(name, index)) return frame.finish(false);
    frame.log().LogDataLong("columnIndex", index);
    return frame.finish(m_grid.deleteColumn(index));
}

bool ClsCsv::DeleteRow(int index) {
    MethodFrame frame(*this, "DeleteRow", MethodFrame::brief);
    return m_grid.deleteRow(index);
}

bool ClsCsv::GetCell(int row, int column, XString& out) {
    MethodFrame frame(*this, "GetCell", MethodFrame::brief);
    return m_grid.getCell(row, column, out.getUtf8SbRw());
}

bool ClsCsv::GetCellByName(int row, const XString& name, XString& out) {
    MethodFrame frame(*this, "GetCellByName", MethodFrame::brief);
    int index;
    return frame.finish(findColumn(name, index) && m_grid.getCell(row, index, out.getUtf8SbRw()));
}

void ClsCsv::GetColumnName(int index, XString& out) {
    MethodFrame frame(*this, "GetColumnName", MethodFrame::brief);
    m_grid.getColumnName(index, out.getUtf8SbRw());
}

int ClsCsv::GetIndex(const XString& name) {
    MethodFrame frame(*this, "GetIndex", MethodFrame::brief);
    return m_grid.getColumnIndex(name);
}

int ClsCsv::GetNumCols(int row) {
    MethodFrame frame(*this, "GetNumCols", MethodFrame::brief);
    return m_grid.getNumColumns(row);
}

bool ClsCsv::loadFile(const XString& path, const XString& charsetName, LogBase& log) {
    m_grid.clear();
    DataBuffer bytes;
    if (!bytes.loadFileX(path, log)) return false;
    XString text;
    int detected = bytes.detectObviousCodePage();
    if (detected > 0) {
        if (!text.setFromEncoded(detected, bytes, &log)) {
            log.LogError("Failed to convert from detected code page.");
            return false;
        }
    } else if (!text.setFromEncodedByName(charsetName, bytes, &log)) {
        log.LogError("Failed to convert from charset.");
        log.LogDataX("charset", charsetName);
        return false;
    }
    m_grid.loadCsvSb(text.getUtf8Sb(), ',', log);
    return true;
}

bool ClsCsv::LoadFile(const XString& path) {
    MethodFrame frame(*this, "LoadFile");
    return frame.finish(loadFile(path, "ansi", frame.log()));
}

bool ClsCsv::LoadFile2(const XString& path, const XString& charset) {
    MethodFrame frame(*this, "LoadFile2");
    return frame.finish(loadFile(path, charset, frame.log()));
}

bool ClsCsv::LoadFromString(const XString& text) {
    MethodFrame frame(*this, "LoadFromString");
    if (frame.log().isVerbose()) frame.log().LogBracketed("csvIn", text);
    m_grid.clear();
    m_grid.loadCsvSb(text.getUtf8Sb(), ',', frame.log());
    return frame.finish(true);
}

bool ClsCsv::RowMatches(int row, const XString& pattern, bool caseSensitive) {
    MethodFrame frame(*this, "RowMatches", MethodFrame::brief);
    return m_grid.rowMatches(row, pattern, caseSensitive);
}

bool ClsCsv::SaveFile(const XString& path) {
    MethodFrame frame(*this, "SaveFile");
    XString text;
    emit(text);
    return frame.finish(text.getUtf8Sb().saveToFile(path, &frame.log()));
}

bool ClsCsv::SaveFile2(const XString& path, const XString& charset) {
    MethodFrame frame(*this, "SaveFile2");
    XString text;
    emit(text);
    return frame.finish(text.writeFile(path, charset, false, &frame.log()));
}

bool ClsCsv::SaveToString(XString& out) {
    MethodFrame frame(*this, "SaveToString");
    emit(out);
    return frame.finish(true);
}

bool ClsCsv::SetCell(int row, int column, const XString& content) {
    MethodFrame frame(*this, "SetCell", MethodFrame::brief);
    return m_grid.setCell(row, column, content);
}

bool ClsCsv::SetCellByName(int row, const XString& name, const XString& content) {
    MethodFrame frame(*this, "SetCellByName", MethodFrame::brief);
    int index;
    return findColumn(name, index) && m_grid.setCell(row, index, content);
}

bool ClsCsv::SetColumnName(int index, const XString& name) {
    MethodFrame frame(*this, "SetColumnName", MethodFrame::brief);
    return m_grid.setColumnName(index, name);
}

bool ClsCsv::SortByColumn(const XString& name, bool ascending, bool caseSensitive) {
    MethodFrame frame(*this, "SortByColumn");
    frame.log().LogDataX("columnName", name);
    frame.log().LogDataLong("bAscending", ascending);
    frame.log().LogDataLong("bCaseSensitive", caseSensitive);
    int index;
    if (!findColumn(name, index)) return frame.finish(false);
    frame.log().LogDataLong("columnIndex", index);
    return frame.finish(m_grid.sortByColumn(index, ascending, caseSensitive));
}

bool ClsCsv::SortByColumnIndex(int index, bool ascending, bool caseSensitive) {
    MethodFrame frame(*this, "SortByColumnIndex");
    frame.log().LogDataLong("index", index);
    frame.log().LogDataLong("bAscending", ascending);
    frame.log().LogDataLong("bCaseSensitive", caseSensitive);
    if (m_grid.sortByColumn(index, ascending, caseSensitive)) return frame.finish(true);
    frame.log().LogError("Invalid column index.");
    return frame.finish(false);
}

}  // namespace quarvel
