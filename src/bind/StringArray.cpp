#include "api/StringArray.h"

#include "bind/binding.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsStringArray::get_Count>("Count"),
    property<&ClsStringArray::get_Crlf, &ClsStringArray::put_Crlf>("Crlf"),
    property<&ClsStringArray::get_Length>("Length"),
    property<&ClsStringArray::get_Trim, &ClsStringArray::put_Trim>("Trim"),
    property<&ClsStringArray::get_Unique, &ClsStringArray::put_Unique>("Unique"),
    method<&ClsStringArray::Append>("Append"),
    method<&ClsStringArray::AppendSerialized>("AppendSerialized"),
    method<&ClsStringArray::Clear>("Clear"),
    method<&ClsStringArray::Contains>("Contains"),
    method<&ClsStringArray::Find>("Find"),
    method<&ClsStringArray::FindFirstMatch>("FindFirstMatch"),
    method<&ClsStringArray::GetString>("GetString"),
    method<&ClsStringArray::GetStringLen>("GetStringLen"),
    method<&ClsStringArray::InsertAt>("InsertAt"),
    method<&ClsStringArray::LastString>("LastString"),
    method<&ClsStringArray::LoadFromFile>("LoadFromFile"),
    method<&ClsStringArray::LoadFromFile2>("LoadFromFile2"),
    method<&ClsStringArray::LoadFromText>("LoadFromText"),
    method<&ClsStringArray::Pop>("Pop"),
    method<&ClsStringArray::Prepend>("Prepend"),
    method<&ClsStringArray::Remove>("Remove"),
    method<&ClsStringArray::RemoveAt>("RemoveAt"),
    method<&ClsStringArray::ReplaceAt>("ReplaceAt"),
    method<&ClsStringArray::SaveNthToFile>("SaveNthToFile"),
    method<&ClsStringArray::SaveToFile>("SaveToFile"),
    method<&ClsStringArray::SaveToFile2>("SaveToFile2"),
    method<&ClsStringArray::SaveToText>("SaveToText"),
    method<&ClsStringArray::Serialize>("Serialize"),
    method<&ClsStringArray::Sort>("Sort"),
    method<&ClsStringArray::SplitAndAppend>("SplitAndAppend"),
    method<&ClsStringArray::Subtract>("Subtract"),
    method<&ClsStringArray::Union>("Union"),
};

extern constinit const ClassBinding stringArrayBinding =
    classBinding<ClsStringArray>("StringArray", members, withTaskResult);

}  // namespace quarvel
