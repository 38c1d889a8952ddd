#include "json/api/JsonArray.h"

#include "api/DateTime.h"
#include "api/StringBuilder.h"
#include "bind/jsonItems.h"
#include "json/api/JsonObject.h"

namespace quarvel {

static constexpr Member own[] = {
    property<&ClsJsonArray::get_EmitCompact, &ClsJsonArray::put_EmitCompact>("EmitCompact"),
    property<&ClsJsonArray::get_EmitCrlf, &ClsJsonArray::put_EmitCrlf>("EmitCrlf"),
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
    method<&ClsJsonArray::Clear>("Clear"),
    method<&ClsJsonArray::DateAt>("DateAt"),
    method<&ClsJsonArray::DtAt>("DtAt"),
    method<&ClsJsonArray::Emit>("Emit"),
    method<&ClsJsonArray::EmitSb>("EmitSb"),
    method<&ClsJsonArray::FindObject>("FindObject", succeedsUnlessNegative),
    method<&ClsJsonArray::FindString>("FindString", succeedsUnlessNegative),
    // Also a path. False for a text that ends inside of the array; what stands before can be read all the same.
    method<&ClsJsonArray::Load>("Load"),
    method<&ClsJsonArray::LoadSb>("LoadSb"),
    method<&ClsJsonArray::ObjectAt>("ObjectAt"),
    method<&ClsJsonArray::SetNumberAt>("SetNumberAt"),
    method<&ClsJsonArray::TypeAt>("TypeAt", succeedsUnlessNegative),
};
static constexpr auto members = together(jsonItemMembers, own);

extern constinit const ClassBinding jsonArrayBinding = classBinding<ClsJsonArray>("JsonArray", members, withTaskResult);

}  // namespace quarvel
