#pragma once

#include "core/ClsBase.h"
#include "text/CsvGrid.h"

namespace quarvel {

// A document of comma-separated values, read and edited cell by cell.
class ClsCsv final : public ClsBase {
public:
    bool toString(XString& out) override;
    size_t getHeapSize() const override { return m_grid.getHeapSize(); }

    bool get_AutoTrim() const { return m_grid.autoTrim; }
    void put_AutoTrim(bool trim) { m_grid.autoTrim = trim; }
    bool get_Crlf() const { return m_grid.crlf; }
    void put_Crlf(bool crlf) { m_grid.crlf = crlf; }
    void get_Delimiter(XString& out) const;
    void put_Delimiter(const XString& delimiter);
    bool get_EnableQuotes() const { return m_grid.enableQuotes; }
    void put_EnableQuotes(bool enable);
    bool get_EscapeBackslash() const { return m_grid.escapeBackslash; }
    void put_EscapeBackslash(bool escape);
    bool get_HasColumnNames() const { return m_grid.hasColumnNames; }
    void put_HasColumnNames(bool has) {
        m_grid.hasColumnNames = has;
        m_grid.wasNamed = false;
    }
    int get_NumColumns();
    int get_NumRows() const;

    bool DeleteColumn(int index);
    bool DeleteColumnByName(const XString& name);
    bool DeleteRow(int index);
    bool GetCell(int row, int column, XString& out);
    bool GetCellByName(int row, const XString& name, XString& out);
    void GetColumnName(int index, XString& out);
    int GetIndex(const XString& name);
    int GetNumCols(int row);
    bool LoadFile(const XString& path);
    bool LoadFile2(const XString& path, const XString& charset);
    bool LoadFromString(const XString& text);
    bool RowMatches(int row, const XString& pattern, bool caseSensitive);
    bool SaveFile(const XString& path);
    bool SaveFile2(const XString& path, const XString& charset);
    bool SaveToString(XString& out);
    bool SetCell(int row, int column, const XString& content);
    bool SetCellByName(int row, const XString& name, const XString& content);
    bool SetColumnName(int index, const XString& name);
    bool SortByColumn(const XString& name, bool ascending, bool caseSensitive);
    bool SortByColumnIndex(int index, bool ascending, bool caseSensitive);

private:
    bool findColumn(const XString& name, int& index);
    bool loadFile(const XString& path, const XString& charset, LogBase& log);
    void emit(XString& out);

    _qvGrid m_grid;
    bool m_enableQuotesExplicit = false;
};

}  // namespace quarvel
