#include "api/StringTable.h"

#include "api/StringBuilder.h"
#include "bind/binding.h"

namespace quarvel {

// A long list of strings that takes little memory. The first one is 0.
static constexpr Member members[] = {
    property<&ClsStringTable::get_Count>("Count"),
    method<&ClsStringTable::Append>("Append"),
    // Adds the lines of a file. maxLineLength is in bytes: longer lines are cut into several entries, and below 2
    // nothing is read, so give a large one.
    method<&ClsStringTable::AppendFromFile>("AppendFromFile"),
    // Adds the lines of a text.
    method<&ClsStringTable::AppendFromSb>("AppendFromSb"),
    method<&ClsStringTable::Clear>("Clear"),
    // The first entry from startIndex on that has the text in it, or -1.
    method<&ClsStringTable::FindSubstring>("FindSubstring"),
    // So many from startIndex on, one a line; all that follow for 0. Null when there is no such entry.
    method<&ClsStringTable::GetStrings>("GetStrings"),
    // The number at the beginning of an entry, 0 when there is none.
    method<&ClsStringTable::IntAt>("IntAt"),
    // One entry a line.
    method<&ClsStringTable::SaveToFile>("SaveToFile"),
    // By the characters' numbers: "10" comes before "9". Without caseSensitive, large letters count as small ones.
    method<&ClsStringTable::Sort>("Sort"),
    // Adds the parts that a character parts in a text, also empty ones. It doesn't part within double quotes with
    // exceptDoubleQuoted, nor behind a backslash with exceptEscaped; quotes and backslashes stay.
    method<&ClsStringTable::SplitAndAppend>("SplitAndAppend"),
    // Empty when there is none.
    method<&ClsStringTable::StringAt>("StringAt"),
};

extern constinit const ClassBinding stringTableBinding = classBinding<ClsStringTable>("StringTable", members);

}  // namespace quarvel
