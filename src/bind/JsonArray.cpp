#include "json/api/JsonArray.h"

#include "api/DateTime.h"
#include "api/StringBuilder.h"
#include "bind/binding.h"
#include "json/api/JsonObject.h"

namespace quarvel {

static constexpr Member members[] = {
    property<&ClsJsonArray::get_EmitCompact, &ClsJsonArray::put_EmitCompact>("EmitCompact"),
    property<&ClsJsonArray::get_EmitCrlf, &ClsJsonArray::put_EmitCrlf>("EmitCrlf"),
    property<&ClsJsonArray::get_Size>("Size"),
    method<&ClsJsonArray::AddArrayAt>("AddArrayAt"),
    method<&ClsJsonArray::AddBoolAt>("AddBoolAt"),
    method<&ClsJsonArray::AddIntAt>("AddIntAt"),
    method<&ClsJsonArray::AddNullAt>("AddNullAt"),
    method<&ClsJsonArray::AddNumberAt>("AddNumberAt"),
    method<&ClsJsonArray::AddObjectAt>("AddObjectAt"),
    method<&ClsJsonArray::AddObjectCopyAt>("AddObjectCopyAt"),
    method<&ClsJsonArray::AddStringAt>("AddStringAt"),
    method<&ClsJsonArray::AppendArrayItems>("AppendArrayItems"),
    method<&ClsJsonArray::ArrayAt>("ArrayAt"),
    method<&ClsJsonArray::BoolAt>("BoolAt"),
    method<&ClsJsonArray::Clear>("Clear"),
    method<&ClsJsonArray::DateAt>("DateAt"),
    method<&ClsJsonArray::DeleteAt>("DeleteAt"),
    method<&ClsJsonArray::DtAt>("DtAt"),
    method<&ClsJsonArray::Emit>("Emit"),
    method<&ClsJsonArray::EmitSb>("EmitSb"),
    method<&ClsJsonArray::FindObject>("FindObject"),
    method<&ClsJsonArray::FindString>("FindString"),
    method<&ClsJsonArray::IntAt>("IntAt"),
    method<&ClsJsonArray::IsNullAt>("IsNullAt"),
    method<&ClsJsonArray::Load>("Load"),
    method<&ClsJsonArray::LoadSb>("LoadSb"),
    method<&ClsJsonArray::ObjectAt>("ObjectAt"),
    method<&ClsJsonArray::SetBoolAt>("SetBoolAt"),
    method<&ClsJsonArray::SetIntAt>("SetIntAt"),
    method<&ClsJsonArray::SetNullAt>("SetNullAt"),
    method<&ClsJsonArray::SetNumberAt>("SetNumberAt"),
    method<&ClsJsonArray::SetStringAt>("SetStringAt"),
    method<&ClsJsonArray::StringAt>("StringAt"),
    method<&ClsJsonArray::Swap>("Swap"),
    method<&ClsJsonArray::TypeAt>("TypeAt"),
};

extern constinit const ClassBinding jsonArrayBinding = classBinding<ClsJsonArray>("JsonArray", members, withTaskResult);

}  // namespace quarvel
