#include "api/Csv.h"

#include "bind/base.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsCsv::get_AutoTrim, &ClsCsv::put_AutoTrim>("AutoTrim"),
    property<&ClsCsv::get_Crlf, &ClsCsv::put_Crlf>("Crlf"),
    property<&ClsCsv::get_Delimiter, &ClsCsv::put_Delimiter>("Delimiter"),
    property<&ClsCsv::get_EnableQuotes, &ClsCsv::put_EnableQuotes>("EnableQuotes"),
    property<&ClsCsv::get_EscapeBackslash, &ClsCsv::put_EscapeBackslash>("EscapeBackslash"),
    property<&ClsCsv::get_HasColumnNames, &ClsCsv::put_HasColumnNames>("HasColumnNames"),
    property<&ClsCsv::get_NumColumns>("NumColumns"),
    property<&ClsCsv::get_NumRows>("NumRows"),
    uncommonOptions,
    method<&ClsCsv::DeleteColumn>("DeleteColumn"),
    method<&ClsCsv::DeleteColumnByName>("DeleteColumnByName"),
    method<&ClsCsv::DeleteRow>("DeleteRow"),
    method<&ClsCsv::GetCell>("GetCell"),
    method<&ClsCsv::GetCellByName>("GetCellByName"),
    method<&ClsCsv::GetColumnName>("GetColumnName"),
    method<&ClsCsv::GetIndex>("GetIndex"),
    method<&ClsCsv::GetNumCols>("GetNumCols"),
    method<&ClsCsv::LoadFile>("LoadFile"),
    method<&ClsCsv::LoadFile2>("LoadFile2"),
    method<&ClsCsv::LoadFromString>("LoadFromString"),
    method<&ClsCsv::RowMatches>("RowMatches"),
    method<&ClsCsv::SaveFile>("SaveFile"),
    method<&ClsCsv::SaveFile2>("SaveFile2"),
    method<&ClsCsv::SaveToString>("SaveToString"),
    method<&ClsCsv::SetCell>("SetCell"),
    method<&ClsCsv::SetCellByName>("SetCellByName"),
    method<&ClsCsv::SetColumnName>("SetColumnName"),
    method<&ClsCsv::SortByColumn>("SortByColumn"),
    method<&ClsCsv::SortByColumnIndex>("SortByColumnIndex"),
};

extern constinit const ClassBinding csvBinding = classBinding<ClsCsv>("Csv", members);

}  // namespace quarvel
