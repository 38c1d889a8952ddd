#include "api/StringTable.h"

#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsStringTable::get_Count>("Count"),
    method<&ClsStringTable::Append>("Append"),
    method<&ClsStringTable::AppendFromFile>("AppendFromFile"),
    method<&ClsStringTable::AppendFromSb>("AppendFromSb"),
    method<&ClsStringTable::Clear>("Clear"),
    method<&ClsStringTable::FindSubstring>("FindSubstring"),
    method<&ClsStringTable::GetStrings>("GetStrings"),
    method<&ClsStringTable::IntAt>("IntAt"),
    method<&ClsStringTable::SaveToFile>("SaveToFile"),
    method<&ClsStringTable::Sort>("Sort"),
    method<&ClsStringTable::SplitAndAppend>("SplitAndAppend"),
    method<&ClsStringTable::StringAt>("StringAt"),
};

extern constinit const ClassBinding stringTableBinding = classBinding<ClsStringTable>("StringTable", members);

}  // namespace quarvel
