#include "json/api/JsonObject.h"

#include "api/BinData.h"
#include "api/DateTime.h"
#include "api/Hashtable.h"
#include "api/StringBuilder.h"
#include "api/StringTable.h"
#include "bind/jsonItems.h"
#include "json/api/JsonArray.h"

namespace quarvel {

static constexpr Member own[] = {
    property<&ClsJsonObject::get_DelimiterChar, &ClsJsonObject::put_DelimiterChar>("DelimiterChar"),
    property<&ClsJsonObject::get_EmitCompact, &ClsJsonObject::put_EmitCompact>("EmitCompact"),
    property<&ClsJsonObject::get_EmitCrLf, &ClsJsonObject::put_EmitCrLf>("EmitCrLf"),
    property<&ClsJsonObject::get_I, &ClsJsonObject::put_I>("I"),
    property<&ClsJsonObject::get_J, &ClsJsonObject::put_J>("J"),
    property<&ClsJsonObject::get_K, &ClsJsonObject::put_K>("K"),
    property<&ClsJsonObject::get_LowerCaseNames, &ClsJsonObject::put_LowerCaseNames>("LowerCaseNames"),
    property<&ClsJsonObject::get_PathPrefix, &ClsJsonObject::put_PathPrefix>("PathPrefix"),
    method<&ClsJsonObject::AddArrayAt>("AddArrayAt"),
    method<&ClsJsonObject::AddArrayCopyAt>("AddArrayCopyAt"),
    method<&ClsJsonObject::AddBoolAt>("AddBoolAt"),
    method<&ClsJsonObject::AddIntAt>("AddIntAt"),
    method<&ClsJsonObject::AddNullAt>("AddNullAt"),
    method<&ClsJsonObject::AddNumberAt>("AddNumberAt"),
    method<&ClsJsonObject::AddObjectAt>("AddObjectAt"),
    method<&ClsJsonObject::AddObjectCopyAt>("AddObjectCopyAt"),
    method<&ClsJsonObject::AddStringAt>("AddStringAt"),
    method<&ClsJsonObject::AppendArray>("AppendArray"),
    method<&ClsJsonObject::AppendArrayCopy>("AppendArrayCopy"),
    method<&ClsJsonObject::AppendBool>("AppendBool"),
    method<&ClsJsonObject::AppendInt>("AppendInt"),
    method<&ClsJsonObject::AppendObject>("AppendObject"),
    method<&ClsJsonObject::AppendObjectCopy>("AppendObjectCopy"),
    method<&ClsJsonObject::AppendString>("AppendString"),
    method<&ClsJsonObject::AppendStringArray>("AppendStringArray"),
    method<&ClsJsonObject::ArrayAt>("ArrayAt"),
    method<&ClsJsonObject::ArrayOf>("ArrayOf"),
    method<&ClsJsonObject::BoolOf>("BoolOf"),
    method<&ClsJsonObject::BytesOf>("BytesOf"),
    method<&ClsJsonObject::Clear>("Clear"),
    method<&ClsJsonObject::Clone>("Clone"),
    method<&ClsJsonObject::DateOf>("DateOf"),
    method<&ClsJsonObject::Delete>("Delete"),
    method<&ClsJsonObject::DeleteRecords>("DeleteRecords"),
    method<&ClsJsonObject::DtOf>("DtOf"),
    method<&ClsJsonObject::Emit>("Emit"),
    method<&ClsJsonObject::EmitBd>("EmitBd"),
    method<&ClsJsonObject::EmitSb>("EmitSb"),
    method<&ClsJsonObject::EmitWithSubs>("EmitWithSubs"),
    method<&ClsJsonObject::FindObjectWithMember>("FindObjectWithMember"),
    method<&ClsJsonObject::FindRecord>("FindRecord"),
    method<&ClsJsonObject::FindRecordString>("FindRecordString"),
    method<&ClsJsonObject::FirebaseApplyEvent>("FirebaseApplyEvent"),
    method<&ClsJsonObject::FirebasePatch>("FirebasePatch"),
    method<&ClsJsonObject::FirebasePut>("FirebasePut"),
    method<&ClsJsonObject::GetDocRoot>("GetDocRoot"),
    method<&ClsJsonObject::HasMember>("HasMember"),
    method<&ClsJsonObject::IndexOf>("IndexOf", succeedsUnlessNegative),
    method<&ClsJsonObject::IntOf>("IntOf"),
    method<&ClsJsonObject::IsNullOf>("IsNullOf"),
    method<&ClsJsonObject::JsonTypeOf>("JsonTypeOf", succeedsUnlessNegative),
    // Also a path. False for a text that ends inside of its root; what stands before can be read all the same.
    method<&ClsJsonObject::Load>("Load"),
    method<&ClsJsonObject::LoadBd>("LoadBd"),
    method<&ClsJsonObject::LoadFile>("LoadFile"),
    method<&ClsJsonObject::LoadPredefined>("LoadPredefined"),
    method<&ClsJsonObject::LoadSb>("LoadSb"),
    method<&ClsJsonObject::MoveMember>("MoveMember"),
    method<&ClsJsonObject::NameAt>("NameAt"),
    method<&ClsJsonObject::ObjectAt>("ObjectAt"),
    method<&ClsJsonObject::ObjectOf>("ObjectOf"),
    method<&ClsJsonObject::Predefine>("Predefine"),
    method<&ClsJsonObject::Rename>("Rename"),
    method<&ClsJsonObject::RenameAt>("RenameAt"),
    method<&ClsJsonObject::SetBoolOf>("SetBoolOf"),
    method<&ClsJsonObject::SetIntOf>("SetIntOf"),
    method<&ClsJsonObject::SetNullOf>("SetNullOf"),
    method<&ClsJsonObject::SetNumberAt>("SetNumberAt"),
    method<&ClsJsonObject::SetNumberOf>("SetNumberOf"),
    method<&ClsJsonObject::SetStringOf>("SetStringOf"),
    method<&ClsJsonObject::SizeOfArray>("SizeOfArray", succeedsUnlessNegative),
    method<&ClsJsonObject::StringOf>("StringOf"),
    method<&ClsJsonObject::StringOfSb>("StringOfSb"),
    method<&ClsJsonObject::TypeAt>("TypeAt", succeedsUnlessNegative),
    method<&ClsJsonObject::UpdateBd>("UpdateBd"),
    method<&ClsJsonObject::UpdateBool>("UpdateBool"),
    method<&ClsJsonObject::UpdateInt>("UpdateInt"),
    method<&ClsJsonObject::UpdateNewArray>("UpdateNewArray"),
    method<&ClsJsonObject::UpdateNewObject>("UpdateNewObject"),
    method<&ClsJsonObject::UpdateNull>("UpdateNull"),
    method<&ClsJsonObject::UpdateNumber>("UpdateNumber"),
    method<&ClsJsonObject::UpdateSb>("UpdateSb"),
    method<&ClsJsonObject::UpdateString>("UpdateString"),
    method<&ClsJsonObject::WriteFile>("WriteFile"),
};
static constexpr auto members = together(jsonItemMembers, own);

extern constinit const ClassBinding jsonObjectBinding =
    classBinding<ClsJsonObject>("JsonObject", members, withTaskResult);

}  // namespace quarvel
