#include "fuzz.h"
#include "text/CsvGrid.h"

// Seed: printf 'name;age\r\n"Ann ""A"" B";31\r\n"two\r\nlines";\r\n'

void quarvel::fuzz(Bytes input, unsigned choice, LogBase& log) {
    _qvGrid grid;
    grid.autoTrim = choice & 1;
    grid.hasColumnNames = choice & 2;
    grid.escapeBackslash = choice & 4;
    grid.enableQuotes = !(choice & 8);
    StringBuffer cell;
    grid.loadCsvSb(StringBuffer(textOf(input)), ',', log);
    for (int row = 0; row < grid.getNumRows(); ++row)
        for (int column = 0; column < grid.getNumColumns(row); ++column)
            require(grid.getCell(row, column, cell), "Each cell that is counted can be read.");
    if (grid.getNumRows() && grid.setCell(0, 0, textOf(input.first(input.size() / 2))))
        require(grid.getCell(0, 0, cell), "A cell that was set can be read.");
    grid.saveQuotedCsvSb(cell);
}
