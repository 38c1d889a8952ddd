#include "json/api/JsonArray.h"

#include "api/DateTime.h"
#include "api/StringBuilder.h"
#include "bind/jsonItems.h"
#include "json/api/JsonObject.h"

namespace quarvel {

// An array of JSON: Load, then Size and StringAt or ObjectAt, or one of a document, from JsonObject.ArrayOf. What is
// changed here changes that document. The first element is 0.
static constexpr Member own[] = {
    // True, as at first, writes all in one line; false with line ends and indentation.
    property<&ClsJsonArray::get_EmitCompact, &ClsJsonArray::put_EmitCompact>("EmitCompact"),
    // Whether lines end with CRLF, as at first, or LF. Only for EmitCompact = false.
    property<&ClsJsonArray::get_EmitCrlf, &ClsJsonArray::put_EmitCrlf>("EmitCrlf"),
    // An empty array before the element of that index. -1, or an index behind the end, adds it as the last one.
    method<&ClsJsonArray::AddArrayAt>("AddArrayAt"),
    // As AddArrayAt.
    method<&ClsJsonArray::AddBoolAt>("AddBoolAt"),
    // As AddArrayAt.
    method<&ClsJsonArray::AddIntAt>("AddIntAt"),
    // As AddArrayAt.
    method<&ClsJsonArray::AddNullAt>("AddNullAt"),
    // As AddArrayAt. The number stands in the document as it is written here, unchecked: 1,5 makes two elements.
    method<&ClsJsonArray::AddNumberAt>("AddNumberAt"),
    // As AddArrayAt, an empty object; ObjectAt gives it, to be filled.
    method<&ClsJsonArray::AddObjectAt>("AddObjectAt"),
    // As AddArrayAt. Later changes to the object don't show here.
    method<&ClsJsonArray::AddObjectCopyAt>("AddObjectCopyAt"),
    // As AddArrayAt.
    method<&ClsJsonArray::AddStringAt>("AddStringAt"),
    // Copies of all elements of the other array.
    method<&ClsJsonArray::AppendArrayItems>("AppendArrayItems"),
    // A part of this document. Gives null when it is no array.
    method<&ClsJsonArray::ArrayAt>("ArrayAt"),
    method<&ClsJsonArray::Clear>("Clear"),
    // Texts such as "2024-05-06T07:08:09Z" and "Mon, 06 May 2024 07:08:09 GMT", and numbers of seconds since 1970.
    method<&ClsJsonArray::DateAt>("DateAt"),
    // As DateAt. local gives the parts of the date in local time, else in UTC.
    method<&ClsJsonArray::DtAt>("DtAt"),
    method<&ClsJsonArray::Emit>("Emit"),
    // Adds to the text that is there.
    method<&ClsJsonArray::EmitSb>("EmitSb"),
    // The index of the first object whose member of that name matches ("*" stands for any text), or -1.
    method<&ClsJsonArray::FindObject>("FindObject", succeedsUnlessNegative),
    // The index of the first element that matches ("*" stands for any text), or -1.
    method<&ClsJsonArray::FindString>("FindString", succeedsUnlessNegative),
    // Reads the file where the text is a path: for what strangers send take LoadSb. False for a text that ends inside
    // of the array; what stands before can be read all the same.
    method<&ClsJsonArray::Load>("Load"),
    // As Load, never a path.
    method<&ClsJsonArray::LoadSb>("LoadSb"),
    // A part of this document. Gives null when it is no object.
    method<&ClsJsonArray::ObjectAt>("ObjectAt"),
    // As AddNumberAt.
    method<&ClsJsonArray::SetNumberAt>("SetNumberAt"),
    // 1: text. 2: number. 3: object. 4: array. 5: true or false. 6: null. -1: there is none.
    method<&ClsJsonArray::TypeAt>("TypeAt", succeedsUnlessNegative),
};
static constexpr auto members = together(jsonItemMembers, own);

extern constinit const ClassBinding jsonArrayBinding = classBinding<ClsJsonArray>("JsonArray", members, withTaskResult);

}  // namespace quarvel
