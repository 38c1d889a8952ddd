#include "api/StringArray.h"

#include "bind/binding.h"

namespace quarvel {

// A list of strings. The first one is 0. Methods of other classes give and take it; SaveToText or GetString bring it to
// JavaScript.
static constexpr Member members[] = {
    property<&ClsStringArray::get_Count>("Count"),
    // Which line ends there are inside of the strings, and behind them in texts and files: CRLF, as at first, or LF.
    property<&ClsStringArray::get_Crlf, &ClsStringArray::put_Crlf>("Crlf"),
    // As Count.
    property<&ClsStringArray::get_Length>("Length"),
    // True removes blanks at both ends of each string, also of those that the list has.
    property<&ClsStringArray::get_Trim, &ClsStringArray::put_Trim>("Trim"),
    // True passes over strings that the list has already. What was there twice before stays.
    property<&ClsStringArray::get_Unique, &ClsStringArray::put_Unique>("Unique"),
    method<&ClsStringArray::Append>("Append"),
    // Adds what Serialize has made.
    method<&ClsStringArray::AppendSerialized>("AppendSerialized"),
    method<&ClsStringArray::Clear>("Clear"),
    // The whole string, in the same letters.
    method<&ClsStringArray::Contains>("Contains"),
    // The place of a string from firstIndex on, in the same letters. -1: there is none.
    method<&ClsStringArray::Find>("Find"),
    // The first string from firstIndex on that fits a pattern such as "*.txt", whether letters are large or small. -1:
    // there is none.
    method<&ClsStringArray::FindFirstMatch>("FindFirstMatch"),
    // Null when there is none.
    method<&ClsStringArray::GetString>("GetString"),
    // 0 when there is none.
    method<&ClsStringArray::GetStringLen>("GetStringLen"),
    // Before the string that has this place; at the end when there is none.
    method<&ClsStringArray::InsertAt>("InsertAt"),
    // Null when the list is empty.
    method<&ClsStringArray::LastString>("LastString"),
    // Adds the lines of a file to the list. The charset is guessed: UTF-8, or what old Windows programs write.
    method<&ClsStringArray::LoadFromFile>("LoadFromFile"),
    // Adds the lines of a file to the list.
    method<&ClsStringArray::LoadFromFile2>("LoadFromFile2"),
    // Adds the lines of a text to the list.
    method<&ClsStringArray::LoadFromText>("LoadFromText"),
    // Removes the last string and gives it. Null when the list is empty.
    method<&ClsStringArray::Pop>("Pop"),
    method<&ClsStringArray::Prepend>("Prepend"),
    // All strings that are equal. True, too, when there is none.
    method<&ClsStringArray::Remove>("Remove"),
    method<&ClsStringArray::RemoveAt>("RemoveAt"),
    // Adds the string at the end when there is none at this place.
    method<&ClsStringArray::ReplaceAt>("ReplaceAt"),
    // Only that string, in UTF-8.
    method<&ClsStringArray::SaveNthToFile>("SaveNthToFile"),
    // One string a line, in UTF-8.
    method<&ClsStringArray::SaveToFile>("SaveToFile"),
    // One string a line.
    method<&ClsStringArray::SaveToFile2>("SaveToFile2"),
    // One string a line.
    method<&ClsStringArray::SaveToText>("SaveToText"),
    // One line in which strings may have any characters, for AppendSerialized.
    method<&ClsStringArray::Serialize>("Serialize"),
    // By the characters' numbers: "10" comes before "9", "Z" before "a", and "é" behind "z".
    method<&ClsStringArray::Sort>("Sort"),
    // Adds the parts that a text has between boundaries. Empty parts are left out.
    method<&ClsStringArray::SplitAndAppend>("SplitAndAppend"),
    // Removes all strings that the other list has.
    method<&ClsStringArray::Subtract>("Subtract"),
    // Adds all strings of the other list. Only with Unique those that are here already are left out.
    method<&ClsStringArray::Union>("Union"),
};

extern constinit const ClassBinding stringArrayBinding =
    classBinding<ClsStringArray>("StringArray", members, withTaskResult);

}  // namespace quarvel
