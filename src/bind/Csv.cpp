#include "api/Csv.h"

#include "bind/base.h"

namespace quarvel {

// A table of comma-separated values: set HasColumnNames, LoadFile2, then GetCell or GetCellByName. The first row and
// the first column are 0; a line of column names is no row.
static constexpr Member members[] = {
    // True takes blanks off the ends of cells that are read. False at first.
    property<&ClsCsv::get_AutoTrim, &ClsCsv::put_AutoTrim>("AutoTrim"),
    // Whether lines that are written end with CRLF, as at first, or LF.
    property<&ClsCsv::get_Crlf, &ClsCsv::put_Crlf>("Crlf"),
    // Parts the cells. While it is not set, loading takes a comma or a semicolon, whichever the first line has more of;
    // set it before for tabs and others.
    property<&ClsCsv::get_Delimiter, &ClsCsv::put_Delimiter>("Delimiter"),
    // True, as at first, lets a cell between double quotes hold the delimiter and line ends. Delimiter = "|" turns it
    // off.
    property<&ClsCsv::get_EnableQuotes, &ClsCsv::put_EnableQuotes>("EnableQuotes"),
    // Whether a backslash makes the next character an ordinary one. False at first.
    property<&ClsCsv::get_EscapeBackslash, &ClsCsv::put_EscapeBackslash>("EscapeBackslash"),
    // Whether the first line has the names of the columns. Set it before loading; false at first.
    property<&ClsCsv::get_HasColumnNames, &ClsCsv::put_HasColumnNames>("HasColumnNames"),
    // That of the column names, else of the first row.
    property<&ClsCsv::get_NumColumns>("NumColumns"),
    property<&ClsCsv::get_NumRows>("NumRows"),
    uncommonOptions,
    // The first is 0. True also when there is none.
    method<&ClsCsv::DeleteColumn>("DeleteColumn"),
    // Letter case counts.
    method<&ClsCsv::DeleteColumnByName>("DeleteColumnByName"),
    method<&ClsCsv::DeleteRow>("DeleteRow"),
    // Gives null when there is no such row, and '' when the row is shorter.
    method<&ClsCsv::GetCell>("GetCell"),
    // As GetCell. Letter case counts in the name; null, too, when there is no such column.
    method<&ClsCsv::GetCellByName>("GetCellByName"),
    // Empty when there is none.
    method<&ClsCsv::GetColumnName>("GetColumnName"),
    // That of a column, by its name, in which letter case counts. -1: there is none.
    method<&ClsCsv::GetIndex>("GetIndex"),
    // That of one row; they may differ.
    method<&ClsCsv::GetNumCols>("GetNumCols"),
    // Text that is no UTF-8 is read as Windows-1252; LoadFile2 knows other charsets.
    method<&ClsCsv::LoadFile>("LoadFile"),
    // A byte-order mark in the file counts more than the charset.
    method<&ClsCsv::LoadFile2>("LoadFile2"),
    method<&ClsCsv::LoadFromString>("LoadFromString"),
    // The pattern has to match the whole line as it is written; "*" stands for any text.
    method<&ClsCsv::RowMatches>("RowMatches"),
    // In UTF-8.
    method<&ClsCsv::SaveFile>("SaveFile"),
    method<&ClsCsv::SaveFile2>("SaveFile2"),
    // UncommonOptions = "QuotedCells" writes all cells between double quotes.
    method<&ClsCsv::SaveToString>("SaveToString"),
    // Adds rows and cells that are missing.
    method<&ClsCsv::SetCell>("SetCell"),
    // As SetCell. False when there is no such column.
    method<&ClsCsv::SetCellByName>("SetCellByName"),
    // Adds columns that are missing, and sets HasColumnNames.
    method<&ClsCsv::SetColumnName>("SetColumnName"),
    // As texts: "10" comes before "9".
    method<&ClsCsv::SortByColumn>("SortByColumn"),
    // As texts: "10" comes before "9".
    method<&ClsCsv::SortByColumnIndex>("SortByColumnIndex"),
};

extern constinit const ClassBinding csvBinding = classBinding<ClsCsv>("Csv", members);

}  // namespace quarvel
