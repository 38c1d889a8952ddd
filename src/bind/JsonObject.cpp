#include "json/api/JsonObject.h"

#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/Hashtable.h"
#include "api/StringBuilder.h"
#include "api/StringTable.h"
#include "bind/jsonItems.h"
#include "json/api/JsonArray.h"

namespace quarvel {

// An object in a JSON document: Load, then StringOf("buyer.name") and IntOf; UpdateString and its like write, and Emit
// gives the text (JSON.stringify knows nothing of it). Objects and arrays taken out of a document are parts of it: what
// one changes, the others see. A path leads down from here: "items[2].name" is that of the third item, and "items[i]"
// means the one whose number is in I. A name with a dot in it goes between double quotes. Letter case counts.
static constexpr Member own[] = {
    // Parts the names in a path; "." at first.
    property<&ClsJsonObject::get_DelimiterChar, &ClsJsonObject::put_DelimiterChar>("DelimiterChar"),
    // True, as at first, writes all in one line; false with line ends and indentation.
    property<&ClsJsonObject::get_EmitCompact, &ClsJsonObject::put_EmitCompact>("EmitCompact"),
    // Whether lines end with CRLF, as at first, or LF. Only for EmitCompact = false.
    property<&ClsJsonObject::get_EmitCrLf, &ClsJsonObject::put_EmitCrLf>("EmitCrLf"),
    // The number that "[i]" stands for in a path.
    property<&ClsJsonObject::get_I, &ClsJsonObject::put_I>("I"),
    // The number that "[j]" stands for in a path.
    property<&ClsJsonObject::get_J, &ClsJsonObject::put_J>("J"),
    // The number that "[k]" stands for in a path.
    property<&ClsJsonObject::get_K, &ClsJsonObject::put_K>("K"),
    // True has all names of a document that is loaded from now on in lower case.
    property<&ClsJsonObject::get_LowerCaseNames, &ClsJsonObject::put_LowerCaseNames>("LowerCaseNames"),
    // Stands before each path from now on, as in "order.buyer.".
    property<&ClsJsonObject::get_PathPrefix, &ClsJsonObject::put_PathPrefix>("PathPrefix"),
    // An empty array before the member of that index. -1, or an index behind the end, adds it as the last one. A member
    // of that name may be there already, and both are written then: Update… sets the one that there is.
    method<&ClsJsonObject::AddArrayAt>("AddArrayAt"),
    // As AddArrayAt. Later changes to the array don't show here.
    method<&ClsJsonObject::AddArrayCopyAt>("AddArrayCopyAt"),
    // As AddArrayAt.
    method<&ClsJsonObject::AddBoolAt>("AddBoolAt"),
    // As AddArrayAt.
    method<&ClsJsonObject::AddIntAt>("AddIntAt"),
    // As AddArrayAt.
    method<&ClsJsonObject::AddNullAt>("AddNullAt"),
    // As AddArrayAt. The number stands in the document as it is written here, unchecked: 1,5 makes bad JSON.
    method<&ClsJsonObject::AddNumberAt>("AddNumberAt"),
    // As AddArrayAt, an empty object.
    method<&ClsJsonObject::AddObjectAt>("AddObjectAt"),
    // As AddArrayAt. Later changes to the object don't show here.
    method<&ClsJsonObject::AddObjectCopyAt>("AddObjectCopyAt"),
    // As AddArrayAt.
    method<&ClsJsonObject::AddStringAt>("AddStringAt"),
    // Adds an empty array, and gives it, to be filled. A member of that name may be there already, and both are written
    // then: Update… sets the one that there is.
    method<&ClsJsonObject::AppendArray>("AppendArray"),
    // As AppendArray. Later changes to the array don't show here.
    method<&ClsJsonObject::AppendArrayCopy>("AppendArrayCopy"),
    // As AppendString.
    method<&ClsJsonObject::AppendBool>("AppendBool"),
    // As AppendString.
    method<&ClsJsonObject::AppendInt>("AppendInt"),
    // Adds an empty object, and gives it, to be filled.
    method<&ClsJsonObject::AppendObject>("AppendObject"),
    // Later changes to the object don't show here.
    method<&ClsJsonObject::AppendObjectCopy>("AppendObjectCopy"),
    // A member of that name may be there already, and both are written then: UpdateString sets the one that there is.
    method<&ClsJsonObject::AppendString>("AppendString"),
    // An array of these texts.
    method<&ClsJsonObject::AppendStringArray>("AppendStringArray"),
    // A part of this document. The first member is 0, the last one also -1. Gives null when it is no array.
    method<&ClsJsonObject::ArrayAt>("ArrayAt"),
    // A part of this document. Gives null when there is no array.
    method<&ClsJsonObject::ArrayOf>("ArrayOf"),
    // False for what is neither true nor the text "true", and when there is none: HasMember tells.
    method<&ClsJsonObject::BoolOf>("BoolOf"),
    // Adds the bytes of a text in base64, hex or another encoding to the data. An empty encoding takes the text itself,
    // in UTF-8.
    method<&ClsJsonObject::BytesOf>("BytesOf"),
    method<&ClsJsonObject::Clear>("Clear"),
    // A document of its own, with a copy of this object.
    method<&ClsJsonObject::Clone>("Clone"),
    // Texts such as "2024-05-06T07:08:09Z" and "Mon, 06 May 2024 07:08:09 GMT", and numbers of seconds since 1970.
    method<&ClsJsonObject::DateOf>("DateOf"),
    // By its name in this object, not by a path.
    method<&ClsJsonObject::Delete>("Delete"),
    // Removes the objects in the array at arrayPath whose value at pathInRecord matches. "*" stands for any text: where
    // a stranger sends it for an id, all go. The result is how many there were.
    method<&ClsJsonObject::DeleteRecords>("DeleteRecords"),
    // As DateOf. local gives the parts of the date in local time, else in UTC.
    method<&ClsJsonObject::DtOf>("DtOf"),
    // The text of this object. null when it was loaded from a text that was cut off.
    method<&ClsJsonObject::Emit>("Emit"),
    // As Emit, in UTF-8. Adds to the data that are there.
    method<&ClsJsonObject::EmitBd>("EmitBd"),
    // As Emit. Adds to the text that is there.
    method<&ClsJsonObject::EmitSb>("EmitSb"),
    // As Emit, with "{$name}" in texts replaced by what values has for that name, or by nothing. omitEmpty leaves out
    // members that have nothing in them.
    method<&ClsJsonObject::EmitWithSubs>("EmitWithSubs"),
    // The nearest object in here, at any depth, this one included, that has a member of that name, or null.
    method<&ClsJsonObject::FindObjectWithMember>("FindObjectWithMember"),
    // The first object in the array at arrayPath whose value at pathInRecord matches, or null. "*" stands for any text:
    // where a stranger sends it for a token, the first one fits.
    method<&ClsJsonObject::FindRecord>("FindRecord"),
    // As FindRecord, and gives that object's value at resultPath.
    method<&ClsJsonObject::FindRecordString>("FindRecordString"),
    // Keeps this object as a copy of a Firebase database: give it the name and the data of each event that its stream
    // sends. False for the events that end the stream.
    method<&ClsJsonObject::FirebaseApplyEvent>("FirebaseApplyEvent"),
    // Sets the members that jsonData has in the object at the path, and leaves the others. The path is as Firebase has
    // it: "/buyers/7".
    method<&ClsJsonObject::FirebasePatch>("FirebasePatch"),
    // Replaces what is at the path. The value "null" removes it.
    method<&ClsJsonObject::FirebasePut>("FirebasePut"),
    // The object that the whole document is, from any part of it.
    method<&ClsJsonObject::GetDocRoot>("GetDocRoot"),
    // Tells a value that is null, 0, false or '' from one that is missing.
    method<&ClsJsonObject::HasMember>("HasMember"),
    // By its name in this object. -1: there is none.
    method<&ClsJsonObject::IndexOf>("IndexOf", succeedsUnlessNegative),
    // 0 when there is none: HasMember tells. For 1.5 or 1e5 take Number(StringOf(path)). Beyond `2 ** 53`, as some ids
    // are, a number is rounded here: StringOf gives it as it is.
    method<&ClsJsonObject::IntOf>("IntOf"),
    // Whether there is a null. False when there is nothing: HasMember tells.
    method<&ClsJsonObject::IsNullOf>("IsNullOf"),
    // 1: text. 2: number. 3: object. 4: array. 5: true or false. 6: null. -1: there is none.
    method<&ClsJsonObject::JsonTypeOf>("JsonTypeOf", succeedsUnlessNegative),
    // Reads the file where the text is a path: for what strangers send take LoadSb or LoadBd. False for a text that
    // ends inside of its root; what stands before can be read all the same. True, too, for what is no JSON, which is
    // left out: look at Size. Of two members with one name the first counts, where JSON.parse takes the last. For
    // arrays there is JsonArray.
    method<&ClsJsonObject::Load>("Load"),
    // As Load, in UTF-8, never a path.
    method<&ClsJsonObject::LoadBd>("LoadBd"),
    // As Load, from a file. When it can't be read, the object is empty. Not for settings with comments, which are no
    // JSON: these get in among the values.
    method<&ClsJsonObject::LoadFile>("LoadFile"),
    // What Predefine has kept under that name, anywhere in this program.
    method<&ClsJsonObject::LoadPredefined>("LoadPredefined"),
    // As Load, never a path.
    method<&ClsJsonObject::LoadSb>("LoadSb"),
    // The first is 0, the last one also -1 for toIndex.
    method<&ClsJsonObject::MoveMember>("MoveMember"),
    // The first is 0. Gives null when there is none.
    method<&ClsJsonObject::NameAt>("NameAt"),
    // A part of this document. The first member is 0, the last one also -1. Gives null when it is no object.
    method<&ClsJsonObject::ObjectAt>("ObjectAt"),
    // A part of this document. Gives null when there is no object.
    method<&ClsJsonObject::ObjectOf>("ObjectOf"),
    // Keeps a copy of this object for LoadPredefined in all JsonObjects of this program.
    method<&ClsJsonObject::Predefine>("Predefine"),
    // By its name in this object, not by a path.
    method<&ClsJsonObject::Rename>("Rename"),
    // The first is 0.
    method<&ClsJsonObject::RenameAt>("RenameAt"),
    // As UpdateBool.
    method<&ClsJsonObject::SetBoolOf>("SetBoolOf"),
    // As UpdateInt.
    method<&ClsJsonObject::SetIntOf>("SetIntOf"),
    // As UpdateNull.
    method<&ClsJsonObject::SetNullOf>("SetNullOf"),
    // The first is 0. The number stands in the document as it is written here, but a comma becomes a point.
    method<&ClsJsonObject::SetNumberAt>("SetNumberAt"),
    // As UpdateNumber.
    method<&ClsJsonObject::SetNumberOf>("SetNumberOf"),
    // As UpdateString.
    method<&ClsJsonObject::SetStringOf>("SetStringOf"),
    // -1 when there is no array.
    method<&ClsJsonObject::SizeOfArray>("SizeOfArray", succeedsUnlessNegative),
    // Numbers come as they are written, true as "true", null as "null", arrays as JSON. Gives null for objects, and
    // when there is none.
    method<&ClsJsonObject::StringOf>("StringOf"),
    // As StringOf. Adds to the text that is there.
    method<&ClsJsonObject::StringOfSb>("StringOfSb"),
    // As JsonTypeOf. The first member is 0.
    method<&ClsJsonObject::TypeAt>("TypeAt", succeedsUnlessNegative),
    // The bytes as a text in base64, hex or another encoding.
    method<&ClsJsonObject::UpdateBd>("UpdateBd"),
    // As UpdateString.
    method<&ClsJsonObject::UpdateBool>("UpdateBool"),
    // As UpdateString. For numbers that are not whole there is UpdateNumber.
    method<&ClsJsonObject::UpdateInt>("UpdateInt"),
    // Makes what is missing on the way. An array that is there is emptied; an object stays, and the result is false.
    method<&ClsJsonObject::UpdateNewArray>("UpdateNewArray"),
    // Makes what is missing on the way. An object that is there stays as it is.
    method<&ClsJsonObject::UpdateNewObject>("UpdateNewObject"),
    // As UpdateString.
    method<&ClsJsonObject::UpdateNull>("UpdateNull"),
    // The number stands in the document as it is written here, such as "1.50", unchecked; the first comma becomes a
    // point.
    method<&ClsJsonObject::UpdateNumber>("UpdateNumber"),
    // As UpdateString.
    method<&ClsJsonObject::UpdateSb>("UpdateSb"),
    // Makes what is missing on the way; "items[9]" adds an item when there are fewer. False when the value that is
    // there is an object: Delete it first.
    method<&ClsJsonObject::UpdateString>("UpdateString"),
    // As Emit, in UTF-8.
    method<&ClsJsonObject::WriteFile>("WriteFile"),
};
static constexpr auto members = together(jsonItemMembers, own);

extern constinit const ClassBinding jsonObjectBinding =
    classBinding<ClsJsonObject>("JsonObject", members, withTaskResult);

}  // namespace quarvel
